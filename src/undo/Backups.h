// What undo needs to know of a value before it changes. For the UI thread.
#pragma once
#include <vector>

#include "mgcore/MgTypes.h"

class BasicObject;
class ObjectHeap;
struct QXDataPtr;

// To be called before each change of an object's value. data: 0 the one that is shown, 1 the default one.
MgErr BkUpDSObject(ObjectHeap* heap, BasicObject* object, int32_t data, int32_t recipeExtra = 0);
// The same of an array's element that isn't there yet. So many are about to come in each dimension, with that value.
MgErr BkUpBeforeGrowth(BasicObject* element, const std::vector<int32_t>& more, const void* newElement);
// What the value was before the last change that can be undone. A new value, the caller's to dispose of; 1 for none.
MgErr GetBkUpData(ObjectHeap* heap, BasicObject* object, QXDataPtr* out);
