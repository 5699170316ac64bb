#include "mgcore/StackLeft.h"

#include <pthread.h>

#include <algorithm>
#include <cstdint>

namespace {

struct Stack {
    Stack() {
        pthread_attr_t attributes;
        void* end = nullptr;
        if (pthread_getattr_np(pthread_self(), &attributes)) return;
        pthread_attr_getstack(&attributes, &end, &size);
        pthread_attr_destroy(&attributes);
        lowest = reinterpret_cast<uintptr_t>(end);
    }
    size_t Left(uintptr_t here) const { return here > lowest && here - lowest <= size ? here - lowest : 0; }
    uintptr_t lowest = 0;
    size_t size = 0;
};
thread_local const Stack tStack;

}  // namespace

size_t StackBytesLeft() { return tStack.Left(reinterpret_cast<uintptr_t>(__builtin_frame_address(0))); }

bool IsStackShort(size_t wanted) {
    constexpr size_t kReserve = 256 * 1024;  // the reserve is a quarter of a small stack
    const Stack& stack = tStack;
    const size_t left = stack.Left(reinterpret_cast<uintptr_t>(__builtin_frame_address(0)));
    return left && left < std::min(kReserve, stack.size / 4) + wanted;
}
