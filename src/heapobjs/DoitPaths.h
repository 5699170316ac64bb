// Builds the path from a panel's root to an object, for actions that don't begin with a click. For the UI thread.
#pragma once
#include "heapobjs/Actions.h"

struct DoitPathOptions {
    bool* hidden = nullptr;  // receives whether any object on the way is hidden; the next: disabled
    bool* disabled = nullptr;
    bool includeSubPanels = false;  // begins at the panel that shows this one
};
// Writes the way to the object into the path of the current event. False: there is no way.
bool ObjBuildDoitPath(BasicObject* object, const DoitPathOptions& options = {});
// Adds the steps to an object, and its own step to the child. Answers the position for the child's step, or false when
// there is no way.
DoitStep AddToDoitPath(DoitStep at, BasicObject* object, BasicObject* child, const DoitPathOptions& options);
// Whether the path leads to the object with the focus, or to one around it.
bool DoitPathsMatch(const ObjectHeap* heap, DoitStep path);

BasicObject* FindDCOOwner(BasicObject* object);  // the data controller to which an object belongs, or null
bool PartIsOperable(const BasicObject* part);    // whether the user may change the part; false for indicators
int32_t ObjDisplayStateCode(uint32_t flags);     // 1 to 4 for visible objects, 5 for hidden ones

// Makes a control's value its default value, or the other way round.
MgErr MakeCurValueDefault(BasicObject* control, bool makeDefault);
bool DefaultValueReplaceable(const BasicObject* control);
