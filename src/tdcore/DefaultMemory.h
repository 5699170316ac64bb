// Limits the memory for default values. Bounded texts and arrays have room for their longest value from the start, and
// a damaged type of a few bytes may contain millions of them.
#pragma once
#include "tdcore/QXData.h"

// While one exists, all texts and arrays that the thread makes count together.
class DefaultMemory {
public:
    DefaultMemory() {
        if (!s_nesting++) s_taken = 0;
    }
    ~DefaultMemory() { s_nesting--; }
    DefaultMemory(const DefaultMemory&) = delete;

    // False when the limit is reached, which no sensible program does.
    static bool Take(size_t bytes) {
        constexpr size_t kMost = 4 * kMostMemoryForNothing;
        if (!s_nesting) return true;
        if (s_taken > kMost) return false;
        s_taken += bytes;
        return true;
    }

private:
    inline static thread_local uint32_t s_nesting = 0;
    inline static thread_local size_t s_taken = 0;
};
