// The allocator behind the library's operator new and delete.
#pragma once
#include "mgcore/MgTypes.h"

void* TrackedMalloc(size_t size);  // null when memory runs out
void TrackedFree(void* p);         // reports a damaged block, and frees it all the same

// For a process that is the engine's own. What is freed stays with it, as much as the C library keeps once it has
// adapted to the largest blocks. On the threads that run programs it gives back all else, and each array costs fresh
// pages.
void KeepFreedMemory();

class IServiceObject;
IServiceObject* GetTrackedMallocFreeService();
