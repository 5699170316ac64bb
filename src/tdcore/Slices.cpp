/*
 * Makes slices of arrays and strings, copies values into them and visits their elements. Elements
 * works out from the type how many dimensions there are and where the first element lies, and
 * MakeSliceFromHandle combines that with a handle's sizes. CopyArrayToSlice and
 * ForEachSliceElement walk the slice with AdvanceSliceIndex; they ask IsEmpty first, because their
 * loops handle an element before they look for the end.
 */
#include "tdcore/Slices.h"

#include <algorithm>
#include <vector>

#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDDataManager.h"
#include "tdcore/TDDataType.h"
#include "tdcore/TDSubString.h"

namespace {

// The layout of the elements in a value of which slices can be made.
struct Elements {
    explicit Elements(const TDImpPtr& type) {
        const TDImpPtr whole = GetNonSliceTDR(type);
        if (whole.IsArray()) {
            nDims = ArrayNumDims(whole);
            element = GetEltTDRFromContainer(whole);
            // The elements follow one 4-byte size per dimension: three sizes take 12 bytes, so
            // elements aligned to 8 start at 16. Strings keep the defaults below, one size and
            // then bytes from offset 4.
            offset = element.AlignOffset(static_cast<uint32_t>(4 * nDims));
        } else if (!whole.IsStringBase()) {
            DbgMsg(kDWarn) << "nonSliceTDR should be an Array or String";
        }
    }
    int32_t nDims = 1;
    TDImpPtr element = GetInt8TDR();
    uint32_t offset = 4;
};

bool IsEmpty(const SliceRec& slice, int32_t nDims) {
    return std::any_of(slice.dims, slice.dims + nDims, [](const SubArrayDim& dim) { return dim.size == 0; });
}

}  // namespace

bool IsSliceableTDR(const TDImpPtr& type) {
    return type.IsArrayInterface() ? false : type.IsArrayOrSubArray() || type.IsStringOrSubString() || type.IsTag();
}
bool IsSliceTDR(const TDImpPtr& type) { return type.IsSubArrayOrSubString(); }

TDImpPtr GetSliceTDR(const TDImpPtr& type) {
    if (IsSliceTDR(type)) return type;
    if (type.IsArray()) return MakeSubArrayTDFromArrayBase(type);
    if (type.IsString()) return MakeSubStringLike(type);
    if (type.IsTag()) return GetSubStringTDR();
    DbgMsg(kDAbort) << "The type should be sliceable! type code " << type.TypeCode();
    return type;
}
TDImpPtr GetNonSliceTDR(const TDImpPtr& type) { return NonSubTD(type); }

void MakeSliceFromHandle(const TDImpPtr& type, SliceRec* slice, UHandle value) {
    const Elements elements(type);
    // The slice holds the address of the block, not the handle, so it is stale once the block
    // moves or is freed.
    slice->data = value ? *value + elements.offset : nullptr;
    if (value)
        LayOutRows(reinterpret_cast<const int32_t*>(*value), elements.nDims, elements.element.DataSize(), slice->dims);
    else
        std::fill_n(slice->dims, elements.nDims, SubArrayDim{});
}

// Counters and offset must start at 0. In a 2 by 3 slice with strides 24 and 8, the step from (0,
// 2) at offset 16 goes to 24, back by 3 * 8 to 0, and then forward by 24 to (1, 0).
bool AdvanceSliceIndex(int64_t* counters, const SliceRec& slice, int32_t nDims, int64_t* offset) {
    for (int32_t i = nDims; i-- > 0;) {
        *offset += slice.dims[i].stride;
        if (++counters[i] < slice.dims[i].size) return true;
        *offset -= slice.dims[i].size * slice.dims[i].stride;
        counters[i] = 0;
    }
    return false;
}

MgErr CopyArrayToSlice(const TDImpPtr& type, const SliceRec& slice, UHandle value) {
    if (!value) return kErrNone;
    const Elements elements(type);
    const auto* sizes = reinterpret_cast<const int32_t*>(*value);
    for (int32_t i = 0; i < elements.nDims; i++) {
        if (sizes[i] == slice.dims[i].size) continue;
        DbgMsg(kDWarn) << "Copying from an Array with dimension " << i << " of size " << sizes[i]
                       << " to a slice of size " << slice.dims[i].size;
        return kErrBadArg;
    }
    if (IsEmpty(slice, elements.nDims)) return kErrNone;
    return TryMgErr([&] {
        std::vector<int64_t> counters(static_cast<size_t>(elements.nDims));
        int64_t offset = 0;
        const uint8_t* source = *value + elements.offset;
        do {
            // The array is packed, so source moves by the element size, while the slice goes by
            // its strides. After an error, the elements before it stay copied.
            if (const MgErr err = elements.element.CopyData(source, slice.data + offset)) return err;
            source += elements.element.DataSize();
        } while (AdvanceSliceIndex(counters.data(), slice, elements.nDims, &offset));
        return MgErr{kErrNone};
    });
}

MgErr ForEachSliceElement(const TDImpPtr& type, const SliceRec& slice, SliceIterationFunctor& functor) {
    const Elements elements(type);
    if (IsEmpty(slice, elements.nDims)) return kErrNone;
    try {
        std::vector<int64_t> counters(static_cast<size_t>(elements.nDims));
        int64_t offset = 0;
        do functor(slice.data + offset);
        while (AdvanceSliceIndex(counters.data(), slice, elements.nDims, &offset));
    } catch (const std::exception&) {
        // An exception from the functor ends the walk here too, with the earlier elements already
        // visited.
        return kErrNoMemory;
    }
    return kErrNone;
}
