#include "wuq_shared/Allocation.h"

#include <cstdlib>
#include <new>

void* ZDMalloc(size_t size) {
    void* block = std::malloc(size);
    if (!block) throw std::bad_alloc();
    return block;
}

void* ZDRealloc(void* block, size_t size) {
    void* resized = std::realloc(block, size);
    if (!resized && size) throw std::bad_alloc();
    return resized;
}

void ZDFree(void* block) {
    std::free(block);
}
