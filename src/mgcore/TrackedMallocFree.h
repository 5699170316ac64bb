// The allocator behind the library's operator new and delete.
#pragma once
#include "mgcore/MgTypes.h"

void* TrackedMalloc(size_t size);  // null when memory runs out
void TrackedFree(void* p);         // reports a damaged block, and frees it nevertheless

// For processes that belong to the engine: keeps some freed memory in the process. On threads that run programs, the C
// library returns everything above 128 KB to the system, and fetching those pages again takes far longer than using an
// array.
void KeepFreedMemory();

class IServiceObject;
IServiceObject* GetTrackedMallocFreeService();
