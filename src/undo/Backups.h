// Keeps values for undo before they change. For the UI thread.
#pragma once
#include <vector>

#include "mgcore/MgTypes.h"

class BasicObject;
class ObjectHeap;
struct QXDataPtr;

// Call this before each change of an object's value. data: 0 for the value on the panel, 1 for the default value.
MgErr BkUpDSObject(ObjectHeap* heap, BasicObject* object, int32_t data, int32_t recipeExtra = 0);
// The same for an element that an array doesn't have yet. It is about to get more elements in each dimension, with the
// value newElement.
MgErr BkUpBeforeGrowth(BasicObject* element, const std::vector<int32_t>& more, const void* newElement);
// Copies the value from before the last change that can be undone; the caller disposes of it. kErrBadArg: there is
// none.
MgErr GetBkUpData(ObjectHeap* heap, BasicObject* object, QXDataPtr* out);
