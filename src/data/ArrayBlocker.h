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

// The record of an operand, made by compiled code.
struct ArrayParameter {
    uint8_t* outputPtr;   // the current block; set by the blocker
    void* inputArrayPtr;  // the address of a handle variable, or a StridedArray
    uint32_t elementSize;
    uint8_t is_arrayHandle;  // a handle with one dimension; the blocker makes it if it is only an output
    uint8_t is_input;
    uint8_t is_output;     // neither input nor output: memory for the loop's own use
    uint8_t is_writeable;  // padding may be written into the spare room behind a handle's elements
};
struct StridedArray {
    uint8_t* first;
    uint64_t count;
    int64_t stride;  // bytes from one element to the next
};
struct BlockingParameters {
    ArrayParameter* arrayParameters;
    void* blockMemory;              // kBlockMemoryBytes, owned by the caller
    uint32_t elementsPerIteration;  // all counts are multiples of it
    uint32_t alignment;             // the alignment of every block; a power of two
    uint32_t numberOfParameters;
    MgErr prepareError;              // why PrepareBlocks answered 0; itself 0 when there are no elements
    uint8_t limitIterationsToCache;  // also divides arrays that are used in place into blocks
    uint8_t unused1, unused2, unused3;
};
static_assert(sizeof(ArrayParameter) == 24 && sizeof(BlockingParameters) == 40);
constexpr size_t kBlockMemoryBytes = 32768;

uint32_t PrepareBlocks(BlockingParameters* parameters, int32_t mostElements);
uint32_t IterateBlocks(BlockingParameters* parameters);
void DumpBlockingParameters(const BlockingParameters* parameters);
void PaddingFill(const void* element, uint32_t elementSize, void* destination,
                 uint32_t count);  // fills it with copies of the element
