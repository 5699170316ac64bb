// Zeros for memory that may never be used.
#pragma once
#include <cstddef>

// As memset does it, but whole pages of large blocks go back to the system, which gives empty ones when they are
// touched. For memory of the heap.
void ClearMemory(void* bytes, size_t size);
