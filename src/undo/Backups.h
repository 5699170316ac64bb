// What undo needs to know of a value before it changes. For the UI thread.
#pragma once
#include "mgcore/MgTypes.h"

class BasicObject;
class ObjectHeap;
struct QXDataPtr;

// To be called before each change of an object's value. data: 0 the one that is shown, 1 the default one.
MgErr BkUpDSObject(ObjectHeap* heap, BasicObject* object, int32_t data, int32_t recipeExtra = 0);
MgErr BkUpBeforeGrowth(BasicObject* array);  // the same for one that gets the element that is about to change
// What the value was before the last change that can be undone. A new value, the caller's to dispose of; 1 for none.
MgErr GetBkUpData(ObjectHeap* heap, BasicObject* object, QXDataPtr* out);
