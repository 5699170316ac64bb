// Vectorised loops of compiled code want their arrays aligned, dense, and with a multiple of so many elements. The
// blocker hands them out in blocks. An array that is as the loop wants it is used where it lies; another one goes
// through a buffer:
//
//     for (n = PrepareBlocks(&parameters, most); n; n = IterateBlocks(&parameters)) {
//         ... n elements of each operand, from its outputPtr on ...
//     }
//
// The last count includes copies of the last elements as padding. The loop has ended when there is no next block: only
// then are all results in their arrays.
#pragma once
#include "mgcore/MgTypes.h"

// Compiled code builds these records.
struct ArrayParameter {
    uint8_t* outputPtr;   // where the current block is; the blocker stores it
    void* inputArrayPtr;  // a handle variable, or a StridedArray
    uint32_t elementSize;
    uint8_t is_arrayHandle;  // a one-dimensional array; one that is output alone is made by the blocker
    uint8_t is_input;
    uint8_t is_output;     // neither: memory for the loop's own use
    uint8_t is_writeable;  // padding may go into the spare room behind a handle's elements
};
struct StridedArray {
    uint8_t* first;
    uint64_t count;
    int64_t stride;  // bytes
};
struct BlockingParameters {
    ArrayParameter* arrayParameters;
    void* blockMemory;              // kBlockMemoryBytes, the caller's
    uint32_t elementsPerIteration;  // every count is a multiple of it
    uint32_t alignment;             // of every block; a power of two
    uint32_t numberOfParameters;
    MgErr prepareError;              // why PrepareBlocks answered 0; 0 when there is nothing to do
    uint8_t limitIterationsToCache;  // arrays that are used in place come in blocks as well
    uint8_t unused1, unused2, unused3;
};
static_assert(sizeof(ArrayParameter) == 24 && sizeof(BlockingParameters) == 40);
constexpr size_t kBlockMemoryBytes = 32768;

uint32_t PrepareBlocks(BlockingParameters* parameters, int32_t mostElements);
uint32_t IterateBlocks(BlockingParameters* parameters);
void DumpBlockingParameters(const BlockingParameters* parameters);
void PaddingFill(const void* element, uint32_t elementSize, void* destination,
                 uint32_t count);  // copies of one element
