// Compiled code runs array kernels through these. They answer 53 for an operand whose elements do not follow each other
// without gaps, and for more elements than a kernel can count: compiled code then takes its general path, so nothing
// has been written. Tables and indices are those of kernels/KernelTables.h; nothing tests an index.
//
// An operand that is an array is a view (SliceRec), a single value its address. Results are addresses of handle
// variables; data offsets tell where the elements of their arrays start. A result whose elements are those of an
// operand stays where it is. No dimensions: one element.
#pragma once
#include "qxrt/DataCopy.h"

// A result of ArrayBinaryKernel whose place is given.
struct KernelResultRun {
    void* data;
    int32_t length;  // stored by the routine when the operands have one dimension
};

// The result of two vectors is as long as the shorter one. Bits 1 and 2 of resize tell that result1 and result2 are
// arrays; without its bit a result is a KernelResultRun. result2 may be null.
MgErr ArrayBinaryKernel(int32_t nDims, int32_t elementSize, int32_t dataOffset, int32_t index, const void* x,
                        const void* y, void* result1, void* result2, uint32_t resize);
// When resize is 0, result is the address of a pointer to the place for the elements.
MgErr ArrayUnaryKernel(int32_t nDims, int32_t elementSize, int32_t dataOffset, int32_t index, int32_t resize,
                       const SliceRec* source, void* result);
MgErr ArrayReduceKernel(int32_t nDims, int32_t elementSize, int32_t index, const SliceRec* source, void* result);
// coerced or inRange may be null when the kernel doesn't make that array.
MgErr ArrayCompareKernel(int32_t nDims, int32_t elementSize, int32_t coercedOffset, int32_t inRangeOffset,
                         int32_t index, const SliceRec* source, const void* lower, const void* upper, UHandle* coerced,
                         UHandle* inRange, int32_t includeUpper, int32_t includeLower);
MgErr ArrayConvertKernel(int32_t nDims, int32_t elementSize, int32_t dataOffset, int32_t index, const SliceRec* source,
                         UHandle* result);
