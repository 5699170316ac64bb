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
    int32_t length;  // of one-dimensional operands the routine stores it
};

// Of two vectors the shorter one decides. Each bit of resize, 1 and 2, tells that the result is an array; else it is a
// KernelResultRun. result2 may be null.
MgErr ArrayBinaryKernel(int32_t nDims, int32_t elementSize, int32_t dataOffset, int32_t index, const void* x,
                        const void* y, void* result1, void* result2, uint32_t resize);
// Without resize the result is the address of a pointer to its place.
MgErr ArrayUnaryKernel(int32_t nDims, int32_t elementSize, int32_t dataOffset, int32_t index, int32_t resize,
                       const SliceRec* source, void* result);
MgErr ArrayReduceKernel(int32_t nDims, int32_t elementSize, int32_t index, const SliceRec* source, void* result);
// Either array may be null, when the kernel does not make it.
MgErr ArrayCompareKernel(int32_t nDims, int32_t elementSize, int32_t coercedOffset, int32_t inRangeOffset,
                         int32_t index, const SliceRec* source, const void* lower, const void* upper, UHandle* coerced,
                         UHandle* inRange, int32_t includeUpper, int32_t includeLower);
MgErr ArrayConvertKernel(int32_t nDims, int32_t elementSize, int32_t dataOffset, int32_t index, const SliceRec* source,
                         UHandle* result);
