/*
 * Times QSort against std::sort on 100000 integers that are random, in order or all equal. Each
 * timed body sorts its own copy of the keys, so that no run meets keys already sorted by an
 * earlier one; the copying is part of each figure.
 */
#include <algorithm>
#include <cstring>
#include <random>
#include <vector>

#include "Bench.h"
#include "mgcore/Sorting.h"

namespace {

constexpr int32_t kCount = 100000;

// Two comparisons give -1, 0 or 1 without overflow: for -2147483648 and 1 a subtraction would not
// fit in 32 bits.
int32_t CompareI32(const void* a, const void* b) {
    int32_t x, y;
    std::memcpy(&x, a, sizeof x);
    std::memcpy(&y, b, sizeof y);
    return (x > y) - (x < y);
}

// The fair alternative calls the same comparison function; the other one knows the type, and has it inline.
void Race(Bench& bench, const std::vector<int32_t>& keys) {
    // As the pointer is volatile, it is read at run time, and the compiler can't put CompareI32
    // inline in the sorts.
    static CompareProc volatile compare = CompareI32;
    bench.Ours([=] {
        std::vector<int32_t> copy = keys;
        QSort(copy.data(), kCount, sizeof(int32_t), compare);
        Keep(copy[0]);
    });
    bench.Against("std::sort, callback", [=] {
        std::vector<int32_t> copy = keys;
        const CompareProc call = compare;
        std::sort(copy.begin(), copy.end(), [call](const int32_t& a, const int32_t& b) { return call(&a, &b) < 0; });
        Keep(copy[0]);
    });
    bench.Against("std::sort, inline", [=] {
        std::vector<int32_t> copy = keys;
        std::sort(copy.begin(), copy.end());
        Keep(copy[0]);
    });
}

std::vector<int32_t> Keys(int32_t (*key)(int32_t i)) {
    std::vector<int32_t> keys(kCount);
    for (int32_t i = 0; i < kCount; i++) keys[static_cast<size_t>(i)] = key(i);
    return keys;
}

}  // namespace

BENCH(QSortRandom, "100000 random integers") {
    // Static, so that the lambda needs no capture and still converts to the function pointer that
    // Keys takes.
    static std::mt19937 random(1);
    Race(bench, Keys([](int32_t) { return static_cast<int32_t>(random()); }));
}
BENCH(QSortSorted, "100000 integers in order") { Race(bench, Keys([](int32_t i) { return i; })); }
BENCH(QSortEqual, "100000 equal integers") { Race(bench, Keys([](int32_t) { return 7; })); }
