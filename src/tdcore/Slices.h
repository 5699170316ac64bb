// Slices: views of arrays and strings that compiled code passes on in place of copies. The data are the value of a
// sub-array or sub-string type: an address, then a SubArrayDim for each dimension.
#pragma once
#include "qxrt/DataCopy.h"
#include "tdcore/TDImpPtr.h"

bool IsSliceableTDR(const TDImpPtr& type);
bool IsSliceTDR(const TDImpPtr& type);
TDImpPtr GetSliceTDR(const TDImpPtr& type);     // the type of slices of such values
TDImpPtr GetNonSliceTDR(const TDImpPtr& type);  // the type of the values that such slices view

// Makes a slice of the whole array or string in a handle, which may be null.
void MakeSliceFromHandle(const TDImpPtr& type, SliceRec* slice, UHandle value);
// Moves to the next element of a slice, row by row. False at the end; then the position is the first element again.
bool AdvanceSliceIndex(int64_t* counters, const SliceRec& slice, int32_t nDims, int64_t* offset);
// Copies elements into the viewed memory. kErrBadArg when the sizes differ.
MgErr CopyArrayToSlice(const TDImpPtr& type, const SliceRec& slice, UHandle value);

class SliceIterationFunctor {
public:
    virtual int32_t operator()(void* element) = 0;
    virtual ~SliceIterationFunctor() = default;
};
MgErr ForEachSliceElement(const TDImpPtr& type, const SliceRec& slice, SliceIterationFunctor& functor);
