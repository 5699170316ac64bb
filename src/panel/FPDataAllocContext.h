// Data that objects have beside their value, such as the range of a number or the items of a ring. For the UI thread.
#pragma once
#include "heapobjs/BasicObject.h"

// Makes the data that an object, and the objects in it, still lack. kErrNoMemory when memory ran out.
MgErr AllocObjectData(BasicObject* object);
