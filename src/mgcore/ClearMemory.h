// Clears memory that may never be used.
#pragma once
#include <cstddef>

// Does the same as memset with 0. Whole pages of large blocks go back to the system, which gives empty ones when they
// are touched. For memory of the heap.
void ClearMemory(void* bytes, size_t size);
