// The library's own operator new and delete, whose blocks can carry guards. They belong to the library alone, which has
// its own C++ run time. Tests and benchmarks share their run time with others, and sanitizers bring operators of their
// own.
#include <new>

#include "mgcore/TrackedMallocFree.h"

void* operator new(size_t size) {
    if (void* p = TrackedMalloc(size ? size : 1)) return p;
    throw std::bad_alloc();
}
void* operator new[](size_t size) {
    return operator new(size);
}
void* operator new(size_t size, const std::nothrow_t&) noexcept {
    return TrackedMalloc(size ? size : 1);
}
void* operator new[](size_t size, const std::nothrow_t&) noexcept {
    return TrackedMalloc(size ? size : 1);
}
void operator delete(void* p) noexcept {
    TrackedFree(p);
}
void operator delete[](void* p) noexcept {
    TrackedFree(p);
}
void operator delete(void* p, size_t) noexcept {
    TrackedFree(p);
}
void operator delete[](void* p, size_t) noexcept {
    TrackedFree(p);
}
void operator delete(void* p, const std::nothrow_t&) noexcept {
    TrackedFree(p);
}
void operator delete[](void* p, const std::nothrow_t&) noexcept {
    TrackedFree(p);
}
