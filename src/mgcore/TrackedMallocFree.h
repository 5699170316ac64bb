// The allocator behind the library's operator new and delete.
#pragma once
#include "mgcore/MgTypes.h"

void* TrackedMalloc(size_t size);  // null when memory runs out
void TrackedFree(void* p);         // reports a damaged block, and frees it all the same

class IServiceObject;
IServiceObject* GetTrackedMallocFreeService();
