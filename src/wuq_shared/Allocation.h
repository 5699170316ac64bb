// The shared library's memory comes from malloc. When memory runs out, these functions throw std::bad_alloc.
#pragma once
#include <cstddef>

void* ZDMalloc(size_t size);
void* ZDRealloc(void* block, size_t size);  // after a failure the block is still the caller's
void ZDFree(void* block);                   // null is ignored
