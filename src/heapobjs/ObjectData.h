// Changes the arrays behind the controls of a panel: elements come and go where the user types and cuts. The type is
// that of the whole array. Positions, deltas and sizes have an entry for each dimension, the outermost first.
#pragma once
#include "tdcore/TDImpPtr.h"

struct IQXArray;

// Inserts elements at the positions, or removes them: a positive delta inserts so many, a negative one removes them.
// The first delta that is not 0 decides for all of them; those that it rules out become 0. Positions out of range and
// deltas that remove too much are adjusted; the caller finds them as they were used. fill: the value of new elements;
// null for the type's default. 2: too many elements for the type, or no memory. When a new element cannot be made it
// is left empty, and that error is returned.
MgErr AdjustArray(const TDImpPtr& type, UHandle* array, int32_t* positions, int32_t* deltas,
                  const void* fill = nullptr);
MgErr AdjustArrayInterface(const TDImpPtr& type, IQXArray** array, int32_t* positions, int32_t* deltas,
                           const void* fill = nullptr);

// Another number of dimensions. Added ones come first, with size 1; without elements all are 0. Of fewer dimensions the
// last sizes stay, with as many elements as those have.
MgErr AdjustArrayDims(const TDImpPtr& type, void* value, uint32_t oldDims, uint32_t newDims);

// Copies an array over a part of another one that has the same type. 1, and nothing is copied, unless it fits there.
// copyOptions: those of TDImpPtr::CopyData.
MgErr ReplaceArraySubset(const TDImpPtr& type, UHandle array, const int32_t* positions, UHandle source,
                         uint32_t copyOptions = 0);
MgErr ReplaceArrayInterfaceSubset(const TDImpPtr& type, IQXArray* array, const int32_t* positions, IQXArray* source,
                                  uint32_t copyOptions = 0);
