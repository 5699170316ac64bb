// Three-way comparison of two values of one type.
#pragma once
#include "tdcore/TDImpPtr.h"

// Below 0: a comes first. ordering: variants and collections are compared in a total order. flat: values without
// handles may be compared as bytes, which suffices for equality, but gives no order by value. rawNumerics: compares
// numbers as bytes.
int32_t CompareData(const TDImpPtr& type, uint8_t reserved, const void* a, const void* b, int32_t ordering,
                    int32_t flat, int32_t rawNumerics);
inline int32_t CompareDataTDR(const TDImpPtr& type, const void* a, const void* b, int32_t ordering, int32_t flat) {
    return CompareData(type, 0, a, b, ordering, flat, 0);
}

// Lets another component compare the values of a type code, or those that a predicate accepts. Call it only at
// start-up.
using CompareProc = int32_t (*)(const TDImpPtr& type, uint8_t reserved, const void* a, const void* b, int32_t ordering,
                                int32_t flat, int32_t rawNumerics);
MgErr RegisterCompareProc(int16_t typeCode, bool (*predicate)(const TDImpPtr& type), CompareProc procedure);
