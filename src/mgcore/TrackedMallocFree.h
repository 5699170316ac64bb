// The allocator behind the library's operator new and delete.
#pragma once
#include "mgcore/MgTypes.h"

void* TrackedMalloc(size_t size);  // null when memory runs out
void TrackedFree(void* p);         // reports a damaged block, and frees it all the same

// For a process that is the engine's own: a part of what is freed stays with it. On the threads that run programs the C
// library gives back all above 128 KB, and fetching those pages again takes far longer than using the array.
void KeepFreedMemory();

class IServiceObject;
IServiceObject* GetTrackedMallocFreeService();
