/*
 * Runs array kernels over operands whose elements are dense, treating their dimensions as one flat
 * run. Each entry point picks its kernel by index, counts the elements, and only then sizes or
 * locates the results and calls the kernel. With no elements the kernel isn't called, but array
 * results still get their sizes. Views keep raw pointers into operand blocks, so a result that
 * shares such a block must not be resized before the kernel has read it.
 */
#include "execsupp/ArrayKernelCalls.h"

#include <algorithm>

#include "kernels/KernelTables.h"
#include "qxrt/Arrays.h"
#include "tdcore/TDDataManager.h"

static constexpr uint32_t kFlagTypeCode = 1;  // the type code of bytes

namespace {

// The elements of an operand, or of two operands as far as both go.
struct Extent {
    int32_t nDims;
    const SliceRec* view;
    const SliceRec* other;  // null for a single operand
    int32_t count;
};

bool Holds(UHandle array, int32_t dataOffset, const SliceRec* view) {
    return array && view && *array + dataOffset == view->data;
}

void* PlaceIn(UHandle array, int32_t dataOffset, const Extent& extent) {
    const auto sizes = reinterpret_cast<int32_t*>(*array);
    for (int32_t i = 0; i < extent.nDims; i++) {
        const SliceRec* other = extent.other ? extent.other : extent.view;
        // Vectors may differ in length: sizes 5 and 3 give 3. With more dimensions
        // ArrayBinaryKernel has already required equal sizes, so the minimum changes nothing.
        sizes[i] = static_cast<int32_t>(std::min(extent.view->dims[i].size, other->dims[i].size));
    }
    return *array + dataOffset;
}

MgErr SizeResult(const Extent& extent, uint32_t typeCode, int32_t dataOffset, UHandle* array, void** data) {
    // The block may move, so PlaceIn reads the handle only afterwards.
    if (const MgErr err = NumericArrayResizeNoInit(static_cast<int32_t>(typeCode), extent.nDims, array, extent.count))
        return err;
    *data = PlaceIn(*array, dataOffset, extent);
    return kErrNone;
}

// Gives the result its size. A result that holds the elements of an operand keeps its block.
MgErr SizeUnlessInPlace(const Extent& extent, uint32_t typeCode, int32_t dataOffset, UHandle* array, void** data) {
    // The view points into this block, and a resize could move it before the kernel reads. The
    // block has room already, since the result has no more elements than the view: with 5 elements
    // in place and 3 in the other operand, the size becomes 3 and the block stays.
    if (!Holds(*array, dataOffset, extent.view) && !Holds(*array, dataOffset, extent.other))
        return SizeResult(extent, typeCode, dataOffset, array, data);
    *data = PlaceIn(*array, dataOffset, extent);
    return kErrNone;
}

}  // namespace

// Counts the elements. False unless they lie one after the other and a kernel can count them.
static bool CountDense(int32_t nDims, const SliceRec* view, int32_t elementSize, int32_t* count) {
    *count = 1;
    // A single element; the dims aren't read.
    if (nDims == 0) return true;
    if (!IsContiguousSubArray(view->dims, nDims, elementSize)) return false;
    int32_t overflow = 0;
    const int64_t elements = NSubArrayElts(nDims, view->dims, &overflow);
    // Kernels count in int32_t: 65536 by 65536 elements make 4294967296, so they are refused.
    if (overflow || elements < 0 || elements > INT32_MAX) return false;
    *count = static_cast<int32_t>(elements);
    return true;
}

static MgErr PlaceBinaryResult(const Extent& extent, uint32_t typeCode, int32_t dataOffset, void* result, bool resize,
                               void** data) {
    *data = nullptr;
    if (!result) return kErrNone;
    if (resize) return SizeUnlessInPlace(extent, typeCode, dataOffset, static_cast<UHandle*>(result), data);
    const auto run = static_cast<KernelResultRun*>(result);
    *data = run->data;
    // The caller provides the room for the elements. With other numbers of dimensions the length
    // is left alone.
    if (extent.nDims == 1) run->length = extent.count;
    return kErrNone;
}

MgErr ArrayBinaryKernel(int32_t nDims, int32_t elementSize, int32_t dataOffset, int32_t index, const void* x,
                        const void* y, void* result1, void* result2, uint32_t resize) {
    const KernelTableEntry& entry = GetArithmeticKernelTable()[index];
    const auto xView = entry.secondCode == kScalarWithArray ? nullptr : static_cast<const SliceRec*>(x);
    const auto yView = entry.secondCode == kArrayWithScalar ? nullptr : static_cast<const SliceRec*>(y);
    // A single value sets no limit: with an array of 7 elements the minimum is 7.
    int32_t xCount = INT32_MAX, yCount = INT32_MAX;
    if (xView && !CountDense(nDims, xView, elementSize, &xCount)) return kErrNotSupported;
    if (yView && !CountDense(nDims, yView, elementSize, &yCount)) return kErrNotSupported;
    // Equal counts aren't enough: 2 by 3 and 3 by 2 both have 6 elements, but a flat run would
    // pair the wrong ones.
    if (xView && yView && nDims > 1)
        for (int32_t i = 0; i < nDims; i++)
            if (xView->dims[i].size != yView->dims[i].size) return kErrNotSupported;

    // secondCode marks at most one operand as a single value, so at least one view is left to give
    // the sizes.
    const Extent extent = {nDims, xView ? xView : yView, xView ? yView : nullptr, std::min(xCount, yCount)};
    const void* first = xView ? xView->data : x;
    const void* second = yView ? yView->data : y;
    void *to1, *to2;
    if (const MgErr err = PlaceBinaryResult(extent, entry.typeCode, dataOffset, result1, resize & 1, &to1)) return err;
    if (const MgErr err = PlaceBinaryResult(extent, entry.typeCode, dataOffset, result2, resize & 2, &to2)) return err;
    return extent.count == 0 ? kErrNone : entry.arithmetic(first, second, to1, to2, extent.count, &entry);
}

MgErr ArrayUnaryKernel(int32_t nDims, int32_t elementSize, int32_t dataOffset, int32_t index, int32_t resize,
                       const SliceRec* source, void* result) {
    const KernelTableEntry& entry = GetUnaryKernelTable()[index];
    Extent extent = {nDims, source, nullptr, 0};
    if (!CountDense(nDims, source, elementSize, &extent.count)) return kErrNotSupported;
    void* data;
    // The caller's place must have room for all elements; no length is reported back.
    if (!resize)
        data = *static_cast<void**>(result);
    else if (const MgErr err =
                 SizeUnlessInPlace(extent, entry.typeCode, dataOffset, static_cast<UHandle*>(result), &data))
        return err;
    return extent.count == 0 ? kErrNone : entry.array(source->data, data, extent.count);
}

MgErr ArrayReduceKernel(int32_t nDims, int32_t elementSize, int32_t index, const SliceRec* source, void* result) {
    int32_t count;
    if (!CountDense(nDims, source, elementSize, &count)) return kErrNotSupported;
    // An empty source leaves the result as it was, so the caller must have stored the answer for
    // that case.
    return count == 0 ? kErrNone : GetReduceKernelTable()[index].array(source->data, result, count);
}

MgErr ArrayCompareKernel(int32_t nDims, int32_t elementSize, int32_t coercedOffset, int32_t inRangeOffset,
                         int32_t index, const SliceRec* source, const void* lower, const void* upper, UHandle* coerced,
                         UHandle* inRange, int32_t includeUpper, int32_t includeLower) {
    const KernelTableEntry& entry = GetRangeKernelTable()[index];
    Extent extent = {nDims, source, nullptr, 0};
    if (!CountDense(nDims, source, elementSize, &extent.count)) return kErrNotSupported;
    void *flags = nullptr, *values = nullptr;
    // A flag is a byte whatever the source holds, hence the type code of its own. The coerced
    // array has the kernel's type and may keep the block of the source.
    if (inRange)
        if (const MgErr err = SizeResult(extent, kFlagTypeCode, inRangeOffset, inRange, &flags)) return err;
    if (coerced)
        if (const MgErr err = SizeUnlessInPlace(extent, entry.typeCode, coercedOffset, coerced, &values)) return err;
    if (extent.count == 0) return kErrNone;
    return entry.range(source->data, lower, upper, values, static_cast<uint8_t*>(flags), extent.count,
                       includeUpper != 0, includeLower != 0);
}

MgErr ArrayConvertKernel(int32_t nDims, int32_t elementSize, int32_t dataOffset, int32_t index, const SliceRec* source,
                         UHandle* result) {
    const KernelTableEntry& entry = GetConvertKernelTable()[index];
    Extent extent = {nDims, source, nullptr, 0};
    if (!CountDense(nDims, source, elementSize, &extent.count)) return kErrNotSupported;
    void* data;
    // In this table secondCode is the type of the result, not the kind of operands as in
    // ArrayBinaryKernel. elementSize belongs to the source, dataOffset to the result.
    if (const MgErr err = SizeResult(extent, entry.secondCode, dataOffset, result, &data)) return err;
    return extent.count == 0 ? kErrNone : entry.array(source->data, data, extent.count);
}
