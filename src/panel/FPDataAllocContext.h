// What objects keep beside their value, as the range of a number or the items of a ring. For the UI thread.
#pragma once
#include "heapobjs/BasicObject.h"

// Has the object, and what lies in it, make what it lacks of that. 2 when memory ran out.
MgErr AllocObjectData(BasicObject* object);
