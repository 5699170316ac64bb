// Array kernels: one operation on whole runs of numbers, in 16-byte vectors. Compiled code stores table and index, so
// an entry, once given, keeps its place for ever. A combination that is not listed has no kernel.
//
// Every kernel returns 0, allocates nothing and keeps no state; a count of 0 or below computes nothing. Data may lie at
// any address. A result may be the very array of an operand, or lie apart from it. They need a processor with SSE4.1:
// whoever lets compiled code call them has looked (execsys/CPUFeatures.h).
#pragma once
#include "mgcore/MgTypes.h"

struct KernelTableEntry;

// All are addresses: of the first element of an array, or of a single value.
using ArithmeticKernel = MgErr (*)(const void* x, const void* y, void* result, void* second, int32_t count,
                                   const KernelTableEntry* entry);
using RangeKernel = MgErr (*)(const void* source, const void* lower, const void* upper, void* coerced, uint8_t* inRange,
                              int32_t count, bool includeUpper, bool includeLower);
using ArrayKernel = MgErr (*)(const void* source, void* result, int32_t count);

// Compiled code knows this layout.
struct KernelTableEntry {
    union {
        ArithmeticKernel arithmetic;
        RangeKernel range;
        ArrayKernel array;  // unary, reduction and conversion
    };
    uint32_t typeCode;    // the type of the elements that are read
    uint32_t secondCode;  // arithmetic: a KernelShape; conversion: the type code of the result; else 0
};
static_assert(sizeof(KernelTableEntry) == 16);

enum KernelShape : uint32_t { kScalarWithArray = 1, kArrayWithScalar = 2, kArrayWithArray = 3 };

// Type codes are listed in their order within each operation; those of all integers and reals are 1 to 10.
//
// Arithmetic: for each operation the entries with two arrays, then those with a single y, then those with a single x.
//   0 add, 30 subtract: all | 60 multiply: I16 I32 SGL DBL | 72 divide: SGL DBL
//   78 minimum, 102 maximum, 126 both (the maximum goes to the first result): I16 U8 I8 I32 U16 U32 SGL DBL
// Integers wrap. Of two values that compare equal, minimum and maximum take y; a NaN gives way to a number.
const KernelTableEntry* GetArithmeticKernelTable();
// 0 coerce into the limits, 8 test, 16 both; each for I16 U8 I8 I32 U16 U32 SGL DBL. Flags are 0 or 1. Limits in the
// wrong order are exchanged for coercing, while no element is in range. A NaN is never in range and becomes the lower
// limit.
const KernelTableEntry* GetRangeKernelTable();
// 0 increment, 10 decrement: all | 20 square: I16 I32 SGL DBL | 24 square root, 26 reciprocal: SGL DBL
const KernelTableEntry* GetUnaryKernelTable();
// 0 sum: all | 10 product: I16 I32 SGL DBL. The result is one number; that of no elements is 0 or 1.
const KernelTableEntry* GetReduceKernelTable();
// DBL to SGL I32 I16 I8 U16 U8 | SGL to DBL I32 I16 I8 U16 U8 | I32, I16, I8, U16, U8 to DBL SGL
// Rounds ties to even and saturates. NaN becomes the greatest integer; but from SGL to I32 the least.
const KernelTableEntry* GetConvertKernelTable();
