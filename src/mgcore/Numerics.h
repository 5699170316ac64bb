// Numeric type codes and conversions; the functions for everybody stand in the public header.
#pragma once
#include "qxrt/Numerics.h"

inline bool IsIntegerType(int32_t code) { return NumTypeClass(code) <= kNumClassUnsigned; }
uint64_t LoadInteger(int32_t code, const void* value);  // sign- or zero-extended; code must be an integer type
// Converts so many values in a row as ConvertNum does. Source and destination must not overlap.
void ConvertNumRun(int32_t srcCode, const void* src, int32_t dstCode, void* dst, size_t count);
