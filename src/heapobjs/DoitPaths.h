// The way from a panel's root to one of its objects, for actions that no click brings there. For the UI thread.
#pragma once
#include "heapobjs/Actions.h"

struct DoitPathOptions {
    bool* hidden = nullptr;  // gets whether anything on the way is, as the next
    bool* disabled = nullptr;
    bool includeSubPanels = false;  // begins at the panel that shows this one
};
// Writes it into the path of the current event. False: there is none.
bool ObjBuildDoitPath(BasicObject* object, const DoitPathOptions& options = {});
// The steps of what an object is in, and its own as the owner of the child. The step for the child; false when there is
// no way to it.
DoitStep AddToDoitPath(DoitStep at, BasicObject* object, BasicObject* child, const DoitPathOptions& options);
bool DoitPathsMatch(const ObjectHeap* heap, DoitStep path);  // leads to what has the key focus, or to what contains it

BasicObject* FindDCOOwner(BasicObject* object);  // the data controller that an object belongs to; null for none
bool PartIsOperable(const BasicObject* part);    // whether the user may change it; an indicator not
int32_t ObjDisplayStateCode(uint32_t flags);     // 1 to 4 while it shows, 5 hidden

// Of a control: what it shows becomes its default value, or the other way round.
MgErr MakeCurValueDefault(BasicObject* control, bool makeDefault);
bool DefaultValueReplaceable(const BasicObject* control);
