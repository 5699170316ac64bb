/*
 * Measures adding one float array to another through the blocker, which hands a vector loop its
 * operands in portions, against a plain loop over single floats. PrepareBlocks delivers the first
 * portion and IterateBlocks the following ones, until one returns 0. The three benchmarks vary the
 * length and the alignment while the total stays near 4 million additions.
 */
#include <vector>

#include "Bench.h"
#include "data/ArrayBlocker.h"

// Compiled code works on vectors of 4 floats, two at a time.
typedef float Vector __attribute__((vector_size(16)));

// 16 floats more than the longest count, so that a start shifted by misalignment stays inside.
static std::vector<float> gA(4000016), gB(4000016);

static void Add(size_t count, size_t misalignment, Bench& bench, const char* against) {
    static uint8_t memory[kBlockMemoryBytes] __attribute__((aligned(64)));
    bench.Ours([=] {
        // Division rounds down: 1000 floats are added 4000 times, 1003 floats 3988 times, and
        // 4000000 once.
        for (size_t i = 0; i < 4000000 / count; i++) {
            StridedArray a = {reinterpret_cast<uint8_t*>(gA.data() + misalignment), count, 4};
            StridedArray b = {reinterpret_cast<uint8_t*>(gB.data() + misalignment), count, 4};
            ArrayParameter operands[] = {{nullptr, &a, 4, false, true, true, false},
                                         {nullptr, &b, 4, false, true, false, false}};
            // Both operands use the same scratch memory. Their flags differ only in the sixth
            // field, which is true for a, the one that the loop writes.
            BlockingParameters parameters = {operands, memory, 8, 16, 2, 0, 0, 0, 0, 0};
            for (uint32_t n = PrepareBlocks(&parameters, INT32_MAX); n; n = IterateBlocks(&parameters)) {
                // The pointers are fetched again for each portion, since the blocker may set them
                // differently each time.
                const auto x = reinterpret_cast<Vector*>(operands[0].outputPtr),
                           y = reinterpret_cast<Vector*>(operands[1].outputPtr);
                // n counts floats, so n / 4 vectors cover them only if n is a multiple of 4; the
                // loop relies on the blocker for that and handles no rest.
                for (uint32_t k = 0; k < n / 4; k++) x[k] += y[k];
            }
        }
    });
    bench.Against(against, [=] {
        for (size_t i = 0; i < 4000000 / count; i++) {
            float *x = gA.data() + misalignment, *y = gB.data() + misalignment;
            for (size_t k = 0; k < count; k++) x[k] += y[k];
            Keep(x);
        }
    });
}

BENCH(BlockerAligned, "1000 floats that are as the loop wants them, added 4000 times") {
    Add(1000, 0, bench, "a loop over single floats");
}
BENCH(BlockerMisaligned, "1003 floats at odd places, added 4000 times") {
    // A shift of one float is 4 bytes, which a vector of 16 bytes does not divide.
    Add(1003, 1, bench, "a loop over single floats");
}
BENCH(BlockerLong, "4 million floats at odd places") {
    Add(4000000, 1, bench, "a loop over single floats");
}
