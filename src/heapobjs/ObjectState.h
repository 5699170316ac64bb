// Whether objects show, and whether they can be operated. While its program runs, a control may be hidden or disabled
// by the program, beside what was saved; runTime says whether that counts, too. For the UI thread.
#pragma once
#include "heapobjs/BasicObject.h"

class Annex;

enum HiddenState : uint32_t { kObjShows = 0, kHiddenByProgram = 1, kSavedHidden = 2 };
enum DisabledState : uint32_t { kObjEnabled = 0, kObjIsDisabled = 1, kObjIsGreyed = 2 };

uint32_t ObjHiddenState(const BasicObject* object, bool runTime);
bool ObjIsHidden(const BasicObject* object, bool runTime);
uint32_t ObjDisabledState(const BasicObject* object, bool runTime);
bool ObjIsDisabled(const BasicObject* object, bool runTime);
bool ObjOrOwnerIsGreyed(const BasicObject* object, bool runTime);  // or a subpanel that shows its panel

Annex* ObjRuntimeAnnex(const BasicObject* object);  // null when the program has no say
