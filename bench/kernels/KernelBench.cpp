// Compares kernels with simple loops, which are compiled with all optimisations for the kernels' own instruction set,
// and with copying as many bytes as the kernel writes.
#include <cstring>
#include <vector>

#include "Bench.h"
#include "kernels/KernelTables.h"

#define PLAIN __attribute__((noinline, optimize("O3"), target("sse4.1")))

template <class T, class Op>
PLAIN static void Loop(const T* x, const T* y, T* to, int32_t count, Op op) {
    for (int32_t i = 0; i < count; i++) to[i] = op(x[i], y[i]);
}

constexpr int32_t kInCache = 1000, kInMemory = 20000000;

// Arrays with the alignment that they have in handles: elements start 8 or 4 bytes after a multiple of 16.
template <class T>
static T* Numbers(int32_t which) {
    static std::vector<T> numbers[3];
    if (numbers[which].empty()) {
        numbers[which].resize(kInMemory + 16);
        for (size_t i = 0; i < numbers[which].size(); i++) numbers[which][i] = static_cast<T>((i * 7 + which) % 100);
    }
    return numbers[which].data() + 8 / sizeof(T);
}

template <class T, class Op>
static void Arithmetic(Bench& bench, int32_t index, int32_t count, Op op) {
    const KernelTableEntry& entry = GetArithmeticKernelTable()[index];
    const int32_t times = kInMemory / count;
    T *x = Numbers<T>(0), *y = Numbers<T>(1), *to = Numbers<T>(2);
    bench.Ours([=, &entry] {
        for (int32_t i = 0; i < times; i++) entry.arithmetic(x, y, to, nullptr, count, &entry);
    });
    bench.Against("a plain loop", [=] {
        for (int32_t i = 0; i < times; i++) Loop(x, y, to, count, op);
    });
    bench.Against("memcpy", [=] {
        for (int32_t i = 0; i < times; i++) {
            std::memcpy(to, x, count * sizeof(T));
            Keep(to);
        }
    });
}

BENCH(KernelAddDoubles, "sums of 1000 pairs of doubles, 20000 times") {
    Arithmetic<double>(bench, 9, kInCache, [](double x, double y) { return x + y; });
}
BENCH(KernelAddDoublesInMemory, "sums of 20 million pairs of doubles") {
    Arithmetic<double>(bench, 9, kInMemory, [](double x, double y) { return x + y; });
}
BENCH(KernelAddBytes, "sums of 1000 pairs of bytes, 20000 times") {
    Arithmetic<uint8_t>(bench, 4, kInCache, [](uint8_t x, uint8_t y) { return static_cast<uint8_t>(x + y); });
}
BENCH(KernelMaximumOfFloats, "the greater of 1000 pairs of floats, 20000 times") {
    Arithmetic<float>(bench, 108, kInCache, [](float x, float y) { return y != y ? x : x > y ? x : y; });
}
BENCH(KernelAddFewDoubles, "sums of 5 pairs of doubles, 4 million times") {
    Arithmetic<double>(bench, 9, 5, [](double x, double y) { return x + y; });
}

PLAIN static double SumLoop(const double* x, int32_t count) {
    double sum = 0;
    for (int32_t i = 0; i < count; i++) sum += x[i];
    return sum;
}
BENCH(KernelSumOfDoubles, "the sum of 1000 doubles, 20000 times") {
    bench.Ours([] {
        double sum;
        for (int32_t i = 0; i < 20000; i++) GetReduceKernelTable()[9].array(Numbers<double>(0), &sum, kInCache);
    });
    bench.Against("a plain loop", [] {
        for (int32_t i = 0; i < 20000; i++) Keep(SumLoop(Numbers<double>(0), kInCache));
    });
}

PLAIN static void ConvertLoop(const double* x, int16_t* to, int32_t count) {
    for (int32_t i = 0; i < count; i++) {
        const double limited = x[i] < 32767 ? x[i] : 32767;
        to[i] = static_cast<int16_t>(__builtin_rint(limited > -32768 ? limited : -32768));
    }
}
BENCH(KernelDoublesToInt16, "1000 doubles made 16-bit integers, 20000 times") {
    bench.Ours([] {
        for (int32_t i = 0; i < 20000; i++)
            GetConvertKernelTable()[2].array(Numbers<double>(0), Numbers<int16_t>(1), kInCache);
    });
    bench.Against("a plain loop", [] {
        for (int32_t i = 0; i < 20000; i++) ConvertLoop(Numbers<double>(0), Numbers<int16_t>(1), kInCache);
    });
}

template <class T>
PLAIN static void RangeLoop(const T* x, T lower, T upper, T* to, uint8_t* inRange, int32_t count) {
    for (int32_t i = 0; i < count; i++) {
        inRange[i] = x[i] >= lower && x[i] <= upper;
        to[i] = x[i] < lower ? lower : x[i] > upper ? upper : x[i];
    }
}
template <class T>
static void Range(Bench& bench, int32_t index) {
    static const T kLower = 20, kUpper = 70;
    bench.Ours([=] {
        for (int32_t i = 0; i < 20000; i++)
            GetRangeKernelTable()[index].range(Numbers<T>(0), &kLower, &kUpper, Numbers<T>(1), Numbers<uint8_t>(2),
                                               kInCache, true, true);
    });
    bench.Against("a plain loop", [] {
        for (int32_t i = 0; i < 20000; i++)
            RangeLoop(Numbers<T>(0), kLower, kUpper, Numbers<T>(1), Numbers<uint8_t>(2), kInCache);
    });
}
BENCH(KernelRangeOfDoubles, "1000 doubles tested and coerced, 20000 times") {
    Range<double>(bench, 23);
}
BENCH(KernelRangeOfInt16, "1000 16-bit integers tested and coerced, 20000 times") {
    Range<int16_t>(bench, 16);
}
