/*
 * Edits arrays in place, as blocks that hold one 32-bit size per dimension, padding up to the
 * alignment of the elements, and then the elements with the last dimension contiguous. ArrayShape
 * computes the layout, and IsWhole checks a block against it before its elements are touched.
 * AdjustArray first settles the request and the new sizes, then lets Gaps move the elements and
 * find the places to release or fill. The interface variants look up the handle and pass it on to
 * the functions for plain arrays.
 */
#include "heapobjs/ObjectData.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "InterfaceToData/ArrayInterface.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "tdcore/TDArray.h"

namespace {

constexpr int64_t kMostBytes = INT32_MAX;

// Holds a reference to the element type, not a copy, so a shape is for use within one call.
// Elements that are flat can be copied as bytes and need no release.
struct ArrayShape {
    explicit ArrayShape(const TDImpPtr& type)
        : element(GetEltTDRFromContainer(type)),
          nDims(type.NumDims()),
          elementSize(element.DataSize()),
          isFlat(!element.ShapeCode()) {}
    // Three sizes take 12 bytes; elements that need an alignment of 8 then start at 16.
    int64_t HeaderSize(uint32_t dims) const { return element.AlignOffset(4 * dims); }
    // The size of the whole block; -1 when that is too large.
    int64_t Bytes(const int32_t* sizes, uint32_t dims) const {
        int64_t bytes = elementSize;
        if (std::any_of(sizes, sizes + dims, [](int32_t size) { return size < 0; })) return -1;
        // Comes before the multiplication, so that an empty array is just its header, however
        // large its other sizes are. Sizes {2, 3} with elements of 8 bytes give 48 bytes and a
        // header of 8, so 56.
        if (std::find(sizes, sizes + dims, 0) != sizes + dims) return HeaderSize(dims);
        for (uint32_t i = 0; i < dims; i++)
            if (__builtin_mul_overflow(bytes, int64_t{sizes[i]}, &bytes)) return -1;
        return bytes > kMostBytes - HeaderSize(dims) ? -1 : bytes + HeaderSize(dims);
    }
    const TDImpPtr& element;
    const uint32_t nDims;
    const int64_t elementSize;
    const bool isFlat;
};

int32_t* SizesOf(UHandle array) {
    return reinterpret_cast<int32_t*>(*array);
}
// Whether the block is as large as its sizes say. An empty array may end right behind its sizes.
bool IsWhole(const ArrayShape& shape, UHandle array) {
    const int64_t room = DSGetHandleSize(array);
    // The sizes can't be read before it is known that the block contains them.
    if (room < 4 * int64_t{shape.nDims}) return false;
    const int64_t bytes = shape.Bytes(SizesOf(array), shape.nDims);
    return bytes == shape.HeaderSize(shape.nDims) || (bytes > 0 && bytes <= room);
}

// Opens and closes gaps in an array: `count` indices at `position`, in each dimension. The array must have elements
// with and without the gaps.
class Gaps {
public:
    Gaps() = default;
    // Works from the last dimension outwards, since the step of each dimension is the product of
    // those further in. Inserting one column into sizes {2, 3} with elements of 4 bytes gives
    // steps of 4 within a row, and rows of 12 bytes without the gap and 16 with it. At least one
    // delta must differ from 0, or m_innermost wraps around below.
    Gaps(const ArrayShape& shape, const int32_t* sizes, const int32_t* positions, const int32_t* deltas) {
        m_dims.resize(shape.nDims);
        int64_t closed = shape.elementSize, open = closed;
        for (uint32_t i = shape.nDims; i-- > 0;) {
            // The larger array is the old one when removing and the new one when inserting. Size 5
            // with delta -2 gives size 3 and count 2; with delta 2, it gives size 5 and count 2.
            const int64_t count = std::abs(int64_t{deltas[i]}), size = sizes[i] - (deltas[i] < 0 ? count : 0);
            m_dims[i] = {size, positions[i], count, closed, open};
            if (count && !m_innermost) m_innermost = i + 1;
            closed *= size;
            open *= size + count;
        }
        m_innermost--;
    }
    // Moves the elements apart, the last ones first, since all of them move up.
    void Open(uint8_t* elements) const { Open(0, elements, elements); }
    void Close(uint8_t* elements) const { Close(0, elements, elements); }  // moves the first elements first
    // Calls visit(first, bytes) for each run of elements in the gaps of an array with open gaps.
    template <class Visit>
    void ForEach(uint8_t* elements, Visit visit) const {
        ForEach(0, elements, visit);
    }

private:
    struct Dim {
        int64_t size, position, count;  // size: without the gap
        int64_t closed, open;           // bytes from one index to the next, without and with gaps
    };
    void Open(uint32_t i, const uint8_t* from, uint8_t* to) const {
        const Dim& dim = m_dims[i];
        if (i == m_innermost) {
            // Further in there are no gaps, so both steps are equal here and each side of the gap
            // moves as one run. The part behind the gap goes first, because the part before it may
            // move onto its old place.
            std::memmove(to + (dim.position + dim.count) * dim.open, from + dim.position * dim.closed,
                         static_cast<size_t>((dim.size - dim.position) * dim.closed));
            std::memmove(to, from, static_cast<size_t>(dim.position * dim.closed));
            return;
        }
        for (int64_t k = dim.size; k-- > 0;)
            Open(i + 1, from + k * dim.closed, to + (k < dim.position ? k : k + dim.count) * dim.open);
    }
    void Close(uint32_t i, const uint8_t* from, uint8_t* to) const {
        const Dim& dim = m_dims[i];
        if (i == m_innermost) {
            std::memmove(to, from, static_cast<size_t>(dim.position * dim.closed));
            std::memmove(to + dim.position * dim.closed, from + (dim.position + dim.count) * dim.open,
                         static_cast<size_t>((dim.size - dim.position) * dim.closed));
            return;
        }
        // The reverse of Open: elements move down, so the lowest index goes first and overwrites
        // only what has been moved already or lies in a gap.
        for (int64_t k = 0; k < dim.size; k++)
            Close(i + 1, from + (k < dim.position ? k : k + dim.count) * dim.open, to + k * dim.closed);
    }
    template <class Visit>
    void ForEach(uint32_t i, uint8_t* at, Visit& visit) const {
        const Dim& dim = m_dims[i];
        // A gap in this dimension is one run, including all that lies further in. The loop below
        // enters just the kept indices, so no element is visited twice. In the example of the
        // constructor, with the column at position 1, the runs are bytes 4 to 7 and 20 to 23.
        if (dim.count && dim.open) visit(at + dim.position * dim.open, dim.count * dim.open);
        if (i == m_innermost) return;
        for (int64_t k = 0; k < dim.size; k++)
            ForEach(i + 1, at + (k < dim.position ? k : k + dim.count) * dim.open, visit);
    }

    std::vector<Dim> m_dims;
    uint32_t m_innermost = 0;  // the last dimension with a gap
};

// Gives new elements their value. They are zeros before that, so releasing them is harmless.
MgErr Fill(const ArrayShape& shape, uint8_t* first, int64_t size, const void* fill) {
    // Without a fill value, flat elements keep their zeros.
    if (!fill && shape.isFlat) return kErrNone;
    for (uint8_t* at = first; at < first + size; at += shape.elementSize) {
        if (fill && shape.isFlat) {
            std::memcpy(at, fill, static_cast<size_t>(shape.elementSize));
        } else if (const MgErr err =
                       fill ? shape.element.CopyData(fill, at) : shape.element.InflateDefData(at, false, false)) {
            return err;
        }
    }
    return kErrNone;
}

void Release(const ArrayShape& shape, uint8_t* first, int64_t size) {
    if (shape.isFlat) return;
    for (uint8_t* at = first; at < first + size; at += shape.elementSize) shape.element.DeflateDataEx(at, true);
}

// Adjusts positions and deltas to what is possible. Answers 1 for inserting, -1 for removing, 0 for neither.
int32_t Settle(const ArrayShape& shape, const int32_t* sizes, int32_t* positions, int32_t* deltas) {
    int32_t mode = 0;
    bool isAny = false;
    for (uint32_t i = 0; i < shape.nDims; i++) {
        if (!mode && deltas[i]) mode = deltas[i] > 0 ? 1 : -1;
        // The position is settled before the delta, whose limit depends on it. With size 5,
        // position 3 and delta -4, two elements remain to be removed, so the delta becomes -2.
        // Deltas {1, -2} become {1, 0}, since the first one chose inserting.
        positions[i] = std::clamp(positions[i], 0, sizes[i]);
        deltas[i] = mode < 0 ? std::clamp(deltas[i], positions[i] - sizes[i], 0) : std::max(deltas[i], 0);
        isAny |= deltas[i] != 0;
    }
    return isAny ? mode : 0;
}

MgErr Replace(const ArrayShape& shape, const int32_t* sizes, const int32_t* sourceSizes, const int32_t* positions,
              uint8_t* to, const uint8_t* from, uint32_t options) {
    // Counts through the rows of the source: the elements of its last dimension are contiguous in both arrays.
    const uint32_t last = shape.nDims - 1;
    std::vector<int32_t> at(shape.nDims);
    const int64_t row = sourceSizes[last] * shape.elementSize;
    for (;;) {
        int64_t index = 0;
        // With sizes {4, 5}, positions {1, 2} and the source's second row, the index is (1 + 1) *
        // 5 + 2 = 12.
        for (uint32_t i = 0; i <= last; i++) index = index * sizes[i] + positions[i] + at[i];
        uint8_t* const place = to + index * shape.elementSize;
        // An error ends the copying at once; elements copied before it stay replaced.
        if (shape.isFlat)
            std::memmove(place, from, static_cast<size_t>(row));
        else
            for (int64_t offset = 0; offset < row; offset += shape.elementSize)
                if (const MgErr err = shape.element.CopyData(from + offset, place + offset, options)) return err;
        from += row;
        // Counts up like an odometer: a dimension that reaches its end returns to 0 and carries
        // outwards. When the outermost one wraps, i is 0 and all rows are done. An array with one
        // dimension has a single row.
        uint32_t i = last;
        while (i > 0 && ++at[i - 1] == sourceSizes[i - 1]) at[--i] = 0;
        if (!i) return kErrNone;
    }
}

// The handle may be unset after an error, so callers must check the result first.
MgErr HandleOf(IQXArray* array, const char* caller, UHandle** handle) {
    if (!array) return kErrBadArg;
    const HResult result = FindArrayHandle(array, handle);
    if (result >= 0) return kErrNone;
    DbgMsg(kDWarnInternal) << caller << " : We can currently only handle CQXArray interface types";
    return HResultToMgErr(result);
}

}  // namespace

MgErr AdjustArray(const TDImpPtr& type, UHandle* array, int32_t* positions, int32_t* deltas, const void* fill) try {
    const ArrayShape shape(type);
    if (!shape.nDims || !shape.element) return kErrBadArg;
    const int64_t header = shape.HeaderSize(shape.nDims);
    const int32_t code = DimSizeCode(type);
    const bool isBounded = code != -1;
    // For the code -1 this gives INT32_MAX, so the limit counts only together with isBounded.
    const int64_t most = code & INT32_MAX;  // 0: no limit
    // A bounded array always has room for its maximum, and the unused elements there may own data.
    const int64_t reserved = isBounded ? header + most * shape.elementSize : header;
    // A null handle stands for an empty array: the cleared block has size 0 in each dimension.
    if (!*array) {
        *array = DSNewHClr(static_cast<size_t>(reserved));
        if (!*array) return kErrNoMemory;
    }
    if (!IsWhole(shape, *array)) return kErrBadArg;

    // Points into the block, which may move when it is resized. What depends on the old sizes is
    // therefore computed before that.
    const int32_t* const sizes = SizesOf(*array);
    const int32_t mode = Settle(shape, sizes, positions, deltas);
    if (!mode) return kErrNone;
    std::vector<int32_t> wanted(sizes, sizes + shape.nDims);
    for (uint32_t i = 0; i < shape.nDims; i++)
        if (__builtin_add_overflow(wanted[i], deltas[i], &wanted[i])) return kErrNoMemory;
    const int64_t bytes = shape.Bytes(wanted.data(), shape.nDims);
    // The limit applies to the elements of all dimensions together: with a maximum of 10, sizes
    // {3, 4} are refused. The divisor is at least 1 for elements without bytes.
    if (bytes < 0 || (isBounded && most && (bytes - header) / std::max<int64_t>(shape.elementSize, 1) > most))
        return kErrNoMemory;

    const int64_t oldBytes = shape.Bytes(sizes, shape.nDims), room = DSGetHandleSize(*array);
    const bool hasGaps = oldBytes > header && bytes > header;  // otherwise, all elements are inserted, or removed
    const auto forEachGap = [&](const Gaps& gaps, auto visit) {
        uint8_t* const elements = **array + header;
        if (hasGaps)
            gaps.ForEach(elements, visit);
        else if (const int64_t all = std::max(oldBytes, bytes) - header)
            visit(elements, all);
    };
    const Gaps gaps = hasGaps ? Gaps(shape, sizes, positions, deltas) : Gaps();
    if (mode < 0) {
        // Elements are released while they are still in their places; Close then overwrites them.
        forEachGap(gaps, [&](uint8_t* first, int64_t size) { Release(shape, first, size); });
        if (hasGaps) gaps.Close(**array + header);
        // The elements were moved away from there.
        if (isBounded) std::memset(**array + bytes, 0, static_cast<size_t>(oldBytes - bytes));
        std::copy(wanted.begin(), wanted.end(), SizesOf(*array));
        // A bounded array keeps its room. An empty one may end before the padding of its header,
        // so that bytes is more than room; it isn't enlarged for that.
        return isBounded || bytes > room ? MgErr{kErrNone} : DSSetHandleSize(*array, static_cast<size_t>(bytes));
    }
    if (const int64_t whole = std::max(bytes, reserved); whole > room) {
        if (const MgErr err = DSSetHandleSize(*array, static_cast<size_t>(whole))) return err;
        // The added room must be zeros, since the next step may release unused elements there.
        if (isBounded) std::memset(**array + room, 0, static_cast<size_t>(whole - room));
    }
    // Open and the clearing of the gaps will overwrite these unused elements, so what they own
    // goes first.
    if (isBounded) Release(shape, **array + oldBytes, bytes - oldBytes);
    if (hasGaps) gaps.Open(**array + header);
    std::copy(wanted.begin(), wanted.end(), SizesOf(*array));
    // All gaps are cleared before the first element is filled. If Fill fails, the elements not yet
    // made are then zeros and can be released like others.
    forEachGap(gaps, [](uint8_t* first, int64_t size) { std::memset(first, 0, static_cast<size_t>(size)); });
    MgErr err = kErrNone;
    forEachGap(gaps, [&](uint8_t* first, int64_t size) {
        if (!err) err = Fill(shape, first, size, fill);
    });
    return err;
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

MgErr AdjustArrayInterface(const TDImpPtr& type, IQXArray** array, int32_t* positions, int32_t* deltas,
                           const void* fill) {
    UHandle* handle;
    // A null interface is an error here, while AdjustArray makes a new array for a null handle.
    const MgErr err = HandleOf(*array, "AdjustArrayInterface", &handle);
    return err ? err : AdjustArray(type, handle, positions, deltas, fill);
}

// The value is a handle or an interface pointer, depending on the type. The numbers of dimensions
// come from the arguments, not from the type.
MgErr AdjustArrayDims(const TDImpPtr& type, void* value, uint32_t oldDims, uint32_t newDims) try {
    UHandle* array = static_cast<UHandle*>(value);
    if (type.IsArrayInterface())
        if (const MgErr err = HandleOf(*static_cast<IQXArray**>(value), "AdjustArrayDims", &array)) return err;
    if (!oldDims || !newDims) return kErrBadArg;
    if (!*array) return kErrNone;
    const ArrayShape shape(type);
    const int64_t oldHeader = shape.HeaderSize(oldDims), newHeader = shape.HeaderSize(newDims);
    const int64_t room = DSGetHandleSize(*array);
    if (room < oldHeader) return kErrBadArg;
    std::vector<int32_t> sizes(SizesOf(*array), SizesOf(*array) + oldDims);
    const int64_t oldBytes = shape.Bytes(sizes.data(), oldDims);
    if (oldBytes < 0) return kErrNoMemory;
    if (oldBytes > room) return kErrBadArg;
    const bool isEmpty = std::find(sizes.begin(), sizes.end(), 0) != sizes.end();
    if (newDims > oldDims)
        sizes.insert(sizes.begin(), newDims - oldDims, isEmpty ? 0 : 1);
    else
        sizes.erase(sizes.begin(), sizes.begin() + (oldDims - newDims));
    // Without this, {0, 4} reduced to one dimension would become {4} and claim elements that don't
    // exist.
    if (isEmpty && newDims <= oldDims) std::fill(sizes.begin(), sizes.end(), 0);
    const int64_t newBytes = shape.Bytes(sizes.data(), newDims);
    if (newBytes < 0) return kErrNoMemory;

    // From {2, 3, 4} to two dimensions, {3, 4} remains: 12 of the 24 elements are kept.
    const int64_t kept = newBytes - newHeader;
    // Releases the elements that don't fit into the remaining sizes.
    Release(shape, **array + oldHeader + kept, oldBytes - oldHeader - kept);
    // The block grows before the elements move and shrinks after it. With elements of 4 bytes, {3}
    // takes 16 bytes and {1, 3} takes 20.
    if (newBytes > room)
        if (const MgErr err = DSSetHandleSize(*array, static_cast<size_t>(newBytes))) return err;
    // The old and new places may overlap. The sizes follow afterwards, because a longer list of
    // them would overwrite the first elements.
    std::memmove(**array + newHeader, **array + oldHeader, static_cast<size_t>(kept));
    std::copy(sizes.begin(), sizes.end(), SizesOf(*array));
    return newBytes < room ? DSSetHandleSize(*array, static_cast<size_t>(newBytes)) : MgErr{kErrNone};
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

MgErr ReplaceArraySubset(const TDImpPtr& type, UHandle array, const int32_t* positions, UHandle source,
                         uint32_t copyOptions) try {
    const ArrayShape shape(type);
    if (!shape.nDims || !shape.element) return kErrBadArg;
    if (!source) return kErrNone;
    if (!array || !IsWhole(shape, array) || !IsWhole(shape, source)) return kErrBadArg;
    const int32_t *const sizes = SizesOf(array), *const sourceSizes = SizesOf(source);
    bool isEmpty = false;
    for (uint32_t i = 0; i < shape.nDims; i++) {
        // Added in 64 bits, so that a large position can't overflow and seem to fit.
        if (positions[i] < 0 || int64_t{positions[i]} + sourceSizes[i] > sizes[i]) return kErrBadArg;
        isEmpty |= !sourceSizes[i];
    }
    // Replace copies a row before it looks at the outer sizes, so it must not get an empty source.
    if (isEmpty) return kErrNone;
    const int64_t header = shape.HeaderSize(shape.nDims);
    return Replace(shape, sizes, sourceSizes, positions, *array + header, *source + header, copyOptions);
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

MgErr ReplaceArrayInterfaceSubset(const TDImpPtr& type, IQXArray* array, const int32_t* positions, IQXArray* source,
                                  uint32_t copyOptions) {
    UHandle *handle, *sourceHandle;
    MgErr err = HandleOf(array, "ReplaceArrayInterfaceSubset", &handle);
    // Both handles are found before anything is changed.
    if (!err) err = HandleOf(source, "ReplaceArrayInterfaceSubset", &sourceHandle);
    return err ? err : ReplaceArraySubset(type, *handle, positions, *sourceHandle, copyOptions);
}
