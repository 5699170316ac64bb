// Three-way comparison of two values of one type.
#pragma once
#include "tdcore/TDImpPtr.h"

// Below 0: a comes first. Ordering asks variants and collections for a total order. Flat lets values without handles be
// compared as bytes: enough for equality, no order by value. RawNumerics compares numbers as bytes.
int32_t CompareData(const TDImpPtr& type, uint8_t reserved, const void* a, const void* b, int32_t ordering,
                    int32_t flat, int32_t rawNumerics);
inline int32_t CompareDataTDR(const TDImpPtr& type, const void* a, const void* b, int32_t ordering, int32_t flat) {
    return CompareData(type, 0, a, b, ordering, flat, 0);
}

// Lets another component compare the values of a type code, or of those that the predicate accepts. At start-up only.
using CompareProc = int32_t (*)(const TDImpPtr& type, uint8_t reserved, const void* a, const void* b, int32_t ordering,
                                int32_t flat, int32_t rawNumerics);
MgErr RegisterCompareProc(int16_t typeCode, bool (*predicate)(const TDImpPtr& type), CompareProc procedure);
