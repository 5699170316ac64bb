// The way from a panel's root to one of its objects, for actions that no click brings there. For the UI thread.
#pragma once
#include "heapobjs/Actions.h"

class Part;

// Writes it into the current event's path. False: there is none. hidden, disabled: whether anything on the way is; both
// may be null.
bool ObjBuildDoitPath(BasicObject* object, bool* hidden, bool* disabled, bool targetIsValue = false,
                      bool includeSubPanels = false);
bool ObjBuildDoitPathAny(BasicObject* object, bool* hidden, bool* disabled);  // of pages of tab controls, too
BasicObject* FindDCOOwner(BasicObject* object);  // the data controller that an object belongs to; null for none

bool PartIsOperable(const BasicObject* part);  // whether the user may change it; an indicator not
