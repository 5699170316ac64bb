#include "mgcore/StackLeft.h"

#include <pthread.h>

#include <cstdint>

size_t StackBytesLeft() {
    thread_local uintptr_t lowest = 0;
    if (!lowest) {
        pthread_attr_t attributes;
        void* end = nullptr;
        size_t size = 0;
        if (pthread_getattr_np(pthread_self(), &attributes) == 0) {
            pthread_attr_getstack(&attributes, &end, &size);
            pthread_attr_destroy(&attributes);
        }
        lowest = reinterpret_cast<uintptr_t>(end);
    }
    const auto here = reinterpret_cast<uintptr_t>(__builtin_frame_address(0));
    return lowest && here > lowest ? here - lowest : 0;
}
