// Changes the arrays behind the controls of a panel, when the user inserts or deletes elements. The type is that of the
// whole array. Positions, deltas and sizes have an entry for each dimension, the outermost first.
#pragma once
#include "tdcore/TDImpPtr.h"

struct IQXArray;

// Inserts elements at the positions, or removes them: positive deltas insert, negative ones remove. The first delta
// other than 0 decides which; deltas with the other sign become 0. Positions out of range and deltas that remove too
// much are adjusted, also in the caller's arrays. fill: the value of new elements; null for the type's default.
// kErrNoMemory: too many elements for the type, or no memory. When a new element can't be made, it is left empty, and
// that error is returned.
MgErr AdjustArray(const TDImpPtr& type, UHandle* array, int32_t* positions, int32_t* deltas,
                  const void* fill = nullptr);
MgErr AdjustArrayInterface(const TDImpPtr& type, IQXArray** array, int32_t* positions, int32_t* deltas,
                           const void* fill = nullptr);

// Changes the number of dimensions. New dimensions come first, with size 1, or 0 in an empty array. When dimensions are
// removed, the last ones stay, with as many elements as they have.
MgErr AdjustArrayDims(const TDImpPtr& type, void* value, uint32_t oldDims, uint32_t newDims);

// Copies an array over a part of another one of the same type. 1, and no change, when it doesn't fit there.
// copyOptions: those of TDImpPtr::CopyData.
MgErr ReplaceArraySubset(const TDImpPtr& type, UHandle array, const int32_t* positions, UHandle source,
                         uint32_t copyOptions = 0);
MgErr ReplaceArrayInterfaceSubset(const TDImpPtr& type, IQXArray* array, const int32_t* positions, IQXArray* source,
                                  uint32_t copyOptions = 0);
