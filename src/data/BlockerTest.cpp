// Lets hosts test the array blocker: it runs a loop over the host's arrays, whose results the host checks.
#include <algorithm>
#include <cstring>

#include "data/ArrayBlocker.h"
#include "execsupp/RegisteredBlocks.h"
#include "mgcore/MemoryManager.h"
#include "qxrt/Arrays.h"

namespace {

// The host's mode modulo kTests picks one of these, so mode 7 runs kBackwards (7 % 5 = 2). kTests
// has to stay one above the last test.
enum Test { kHandles = 0, kStrided = 1, kBackwards = 2, kWideB = 3, kNoScratch = 4, kTests = 5 };
constexpr uint32_t kAlignment = 16;

// Gives as many elements as fill 32 bytes, for example 8 of size 4. Size 8 takes the last return,
// and so do sizes that RunElements refuses later.
uint32_t ElementsPerIteration(int32_t elementSize) {
    switch (elementSize) {
        case 1:
            return 32;
        case 2:
            return 16;
        case 4:
            return 8;
        case 16:
            return 2;
    }
    return 4;
}

struct Operands {
    uint8_t *a, *b, *c, *out, *scratch;
};

// The loop's work: a += b, scratch = b, out = scratch + c. bStep: how many numbers of b correspond to one of a; the
// first one is used.
template <class T>
void Run(const Operands& operands, size_t numbers, size_t bStep) {
    const auto at = [](uint8_t* block, size_t i) { return reinterpret_cast<T*>(block) + i; };
    for (size_t i = 0; i < numbers; i++) {
        // b is read before a is written, so scratch and out get the old number even if both blocks
        // share memory. Sums of the unsigned types wrap around: in bytes, 200 + 100 gives 44.
        const T b = *at(operands.b, i * bStep);
        *at(operands.a, i) = static_cast<T>(*at(operands.a, i) + b);
        // Without scratch, c isn't read, and out gets the sum that was just stored in a.
        if (operands.scratch) {
            *at(operands.scratch, i) = b;
            *at(operands.out, i) = static_cast<T>(b + *at(operands.c, i));
        } else {
            *at(operands.out, i) = *at(operands.a, i);
        }
    }
}
// Picks the number type by the element size. An element of 16 bytes is added as two doubles, hence
// the doubled count. False for a size without a number type, such as 3.
bool RunElements(const Operands& operands, size_t count, int32_t elementSize, bool wideB) {
    switch (elementSize) {
        case 1:
            Run<uint8_t>(operands, count, wideB ? 2 : 1);
            return true;
        case 2:
            Run<uint16_t>(operands, count, wideB ? 2 : 1);
            return true;
        case 4:
            Run<uint32_t>(operands, count, wideB ? 2 : 1);
            return true;
        case 8:
            Run<double>(operands, count, wideB ? 2 : 1);
            return true;
        case 16:
            Run<double>(operands, 2 * count, 1);
            return true;
    }
    return false;
}

int32_t CountOf(UHandle array) {
    return array ? *reinterpret_cast<int32_t*>(*array) : 0;
}
// Elements begin at byte 8 for sizes from 8 on, otherwise at byte 4, right behind the count. A
// backwards run begins at the last element and has a negative stride: 5 elements of size 4 begin
// at byte 4 + 4 * 4 = 20, with stride -4. A null or empty array gives a null run of length 0.
StridedArray Strided(UHandle array, int32_t count, int32_t elementSize, bool backwards) {
    if (!array || !count) return {nullptr, 0, elementSize};
    uint8_t* first = *array + (elementSize >= 8 ? 8 : 4);
    if (!backwards) return {first, static_cast<uint64_t>(count), elementSize};
    return {first + int64_t{count - 1} * elementSize, static_cast<uint64_t>(count), -elementSize};
}

}  // namespace

// Modes 1000 to 1002 work on registered blocks. There, result points to a block pointer, and a and
// b aren't arrays: a is a plain number in mode 1000, and both point to numbers in mode 1001. So
// these modes must return before the result byte is cleared.
int32_t BlockerTest(int32_t mode, void* result, UHandle a, UHandle b, UHandle c, UHandle* output, int32_t elementSize) {
    switch (mode) {
        case 1000:
            NewRegisteredBlock(static_cast<void**>(result), static_cast<int32_t>(reinterpret_cast<intptr_t>(a)));
            return 0;
        case 1001:
            return CheckRegisteredBlock(*static_cast<void**>(result), *reinterpret_cast<int32_t*>(a),
                                        *reinterpret_cast<int32_t*>(b));
        case 1002:
            return UnregisterBlock(*static_cast<void**>(result));
    }
    // The byte is cleared first, so that it reads 0 after each early return below.
    if (!result) return 0;
    *static_cast<uint8_t*>(result) = 0;
    // A negative mode would give a negative remainder, which matches no test.
    if (elementSize < 1 || mode < 0) return 1;

    const int32_t test = mode % kTests;
    const auto size = static_cast<uint32_t>(elementSize);
    const bool strided = test == kStrided || test == kBackwards, backwards = test == kBackwards;
    const uint32_t bSize = test != kWideB ? size : size == 16 ? 8 : 2 * size;
    const int32_t common = std::min({CountOf(a), CountOf(b), CountOf(c)});
    StridedArray runs[] = {Strided(a, common, elementSize, backwards),
                           Strided(b, common, elementSize, backwards),
                           Strided(c, strided ? common : CountOf(c), elementSize, backwards),
                           {}};
    // A backwards run needs the address of the last output element, so the output must have its
    // final size before the run is described. For 7 elements of size 4 that takes 4 + 28 = 32
    // bytes.
    if (backwards) {
        const uint32_t header = size >= 8 ? 8 : 4;
        const size_t bytes = header + size_t(common) * size;
        if (*output ? DSSetAlignedHandleSize(*output, bytes, kAlignment, header) != kErrNone
                    : !(*output = DSNewAlignedHandle(bytes, kAlignment, header)))
            return kErrNoMemory;
        *reinterpret_cast<int32_t*>(**output) = common;
        runs[3] = Strided(*output, common, elementSize, true);
    }
    const auto operand = [&](UHandle* handle, StridedArray* run, uint32_t each, bool isInput, bool isOutput) {
        return ArrayParameter{nullptr, run ? static_cast<void*>(run) : handle, each, run == nullptr, isInput, isOutput,
                              false};
    };
    // The order matters: the loop below finds the blocks by index, and scratch is last so that a
    // count of 4 leaves it out.
    ArrayParameter operands[] = {
        operand(&a, strided ? &runs[0] : nullptr, size, true, true),
        operand(&b, strided ? &runs[1] : nullptr, bSize, true, false),
        operand(&c, test == kNoScratch ? nullptr : &runs[2], size, true, true),
        operand(output, backwards ? &runs[3] : nullptr, size, backwards, true),
        {nullptr, nullptr, size, false, false, false, false},
    };
    // The parameters point to this memory, the operands and the runs, so all of them have to live
    // until the last IterateBlocks.
    alignas(64) uint8_t memory[kBlockMemoryBytes];
    BlockingParameters parameters = {};
    parameters.arrayParameters = operands;
    parameters.blockMemory = memory;
    parameters.elementsPerIteration = ElementsPerIteration(elementSize) * (test == kWideB ? 2 : 1);
    parameters.alignment = kAlignment;
    parameters.numberOfParameters = test == kNoScratch ? 4 : 5;

    bool any = false, aligned = true;
    // n is the number of elements in the current blocks, and 0 ends the loop. The block pointers
    // are read again after each call.
    for (uint32_t n = PrepareBlocks(&parameters, INT32_MAX); n; n = IterateBlocks(&parameters)) {
        any = true;
        for (uint32_t i = 0; i < parameters.numberOfParameters; i++)
            aligned &= reinterpret_cast<uintptr_t>(operands[i].outputPtr) % kAlignment == 0;
        const Operands blocks = {operands[0].outputPtr, operands[1].outputPtr, operands[2].outputPtr,
                                 operands[3].outputPtr, operands[4].outputPtr};
        // An unsupported size is noticed only here, once there is a block to run.
        if (!RunElements(blocks, n, elementSize, test == kWideB)) return 1;
    }
    *static_cast<uint8_t*>(result) = any && aligned;
    return 0;
}
