// Tells whether objects are visible, and whether they can be operated. A running program may hide or disable a control,
// in addition to the saved state; runTime says whether that counts, too. For the UI thread.
#pragma once
#include "heapobjs/BasicObject.h"

class Annex;

enum HiddenState : uint32_t { kObjShows = 0, kHiddenByProgram = 1, kSavedHidden = 2 };
enum DisabledState : uint32_t { kObjEnabled = 0, kObjIsDisabled = 1, kObjIsGreyed = 2 };

uint32_t ObjHiddenState(const BasicObject* object, bool runTime);
bool ObjIsHidden(const BasicObject* object, bool runTime);
uint32_t ObjDisabledState(const BasicObject* object, bool runTime);
bool ObjIsDisabled(const BasicObject* object, bool runTime);
// Whether the object or an owner is greyed, up to the subpanels that show the object's panel.
bool ObjOrOwnerIsGreyed(const BasicObject* object, bool runTime);

// Whether the key is Tab, forward or back, and the control is one that Tab passes over.
bool TabPassesOver(const BasicObject* control, uint16_t key);

// Finds the annex with the program's settings; null when these don't apply.
Annex* ObjRuntimeAnnex(const BasicObject* object);
