// Inserts elements into arrays and deletes them, in any dimension.
//
// A dimension cuts an array into blocks, one for each combination of the indices before it. In a block lie, for each
// index of the dimension, "inner" elements.
#include <algorithm>
#include <cstring>

#include "data/ArrayRoutines.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDDataType.h"
#include "typedesc/DSTM.h"

#undef QX_SOURCE_NAME
#define QX_SOURCE_NAME "data/datasupp"

namespace {

// A missing type map or a negative index gives the null type. The routines below then skip their
// check of the element size.
const TDImpPtr& ArrayType(const DSTM* types, int32_t index) {
    return types && index >= 0 ? DSTMGetTD(*types, static_cast<uint32_t>(index))->type : GetNullTDR();
}
// True for arrays of fixed or bounded size: their blocks never change, and places without an element have default
// values.
bool KeepsRoom(const TDImpPtr& array) {
    return array.IsArrayBase() && DimSizeCode(array) != TDArrayBaseImp::kVariable;
}

// For sizes {2, 3, 4} and dimension 1, outer is 2, size is 3 and inner is 4: two blocks of 3 * 4
// elements each.
struct Blocks {
    size_t outer, inner;
    int32_t size;
};
MgErr CutIntoBlocks(UHandle array, int32_t nDims, int32_t dimension, size_t header, size_t each, Blocks* blocks) {
    const int32_t* sizes = ArraySizes(array);
    size_t count;
    // The total isn't used, but counting it first refuses sizes whose product is too large.
    // Callers can then multiply outer, size and inner without checks.
    if (const MgErr err = CountArrayElts(nDims, sizes, header, each, &count)) return err;
    blocks->size = sizes[dimension];
    if (const MgErr err = CountArrayElts(dimension, sizes, header, each, &blocks->outer)) return err;
    return CountArrayElts(nDims - dimension - 1, sizes + dimension + 1, header, each, &blocks->inner);
}

}  // namespace

// Elements whose ShapeCode is 0 need no release and are left alone. Otherwise the bytes must hold
// valid elements, because each is deflated.
void ReleaseElts(const TDImpPtr& element, uint8_t* first, size_t count) {
    if (!element.ShapeCode()) return;
    const size_t each = element.DataSize();
    for (size_t i = 0; i < count; i++) element.DeflateDataEx(first + i * each, true);
}

// The first "used" places hold old elements, which are released before they are overwritten. The
// bytes in the places behind them are not released, so a caller must not hide live elements there.
MgErr MakeDefaultElts(const TDImpPtr& element, uint8_t* first, size_t count, size_t used) {
    const size_t each = element.DataSize();
    for (size_t i = 0; i < count; i++) {
        uint8_t* place = first + i * each;
        if (i < used) element.DeflateDataEx(place, true);
        if (const MgErr err = element.InflateDefData(place, false, true)) {
            // The place that failed is released along with the ones already made, so the caller
            // has nothing to clean up among them.
            ReleaseElts(element, first, i + 1);
            return err;
        }
    }
    return kErrNone;
}

// Works in two stages: whatever can fail comes first, while the sizes and the old elements are
// still untouched, and then the elements are moved, which can't fail. After an error the array may
// have a larger block, but its old contents.
MgErr InsertDefDataIntoArray(UHandle* array, const DSTM* types, int32_t arrayIndex, int32_t nDims, int32_t elementSize,
                             int32_t headerSize, int32_t dimension, int32_t position, int32_t count) {
    // The header must have room for one 4-byte size per dimension.
    if (!array || count < 1 || position < 0 || elementSize < 0 || nDims < 1 || headerSize / 4 < nDims)
        return kErrBadArg;
    if (dimension < 0 || dimension >= nDims) return kErrBadArg;
    const TDImpPtr& type = ArrayType(types, arrayIndex);
    const TDImpPtr& element = GetEltTDRFromContainer(type);
    const size_t header = headerSize, each = elementSize;
    if (element && element.DataSize() != each) return kErrBadArg;

    // Stands for a null array. With one dimension it is a single block of size 0. With more, the
    // other sizes are 0, so there are no blocks and no elements to add, and only the size of this
    // dimension grows.
    Blocks blocks{size_t{nDims == 1}, size_t{nDims == 1}, 0};
    if (*array)
        if (const MgErr err = CutIntoBlocks(*array, nDims, dimension, header, each, &blocks)) return err;
    // A position equal to the size is allowed and appends.
    if (position > blocks.size) return kErrBadArg;
    if (blocks.size > INT32_MAX - count) return kErrNoMemory;
    const size_t before = blocks.outer * blocks.size * blocks.inner;
    size_t added, room, bytes;
    if (__builtin_mul_overflow(blocks.outer * blocks.inner, size_t(count), &added) ||
        __builtin_add_overflow(before, added, &room))
        return kErrNoMemory;
    if (!*array) room = count;
    const bool keepsRoom = KeepsRoom(type);
    if (nDims == 1 && !keepsRoom) room = RoundUpArrayEltNum(room, each);
    // The limit of a quarter of the address range also keeps the addition of the header below from
    // overflowing.
    if (__builtin_mul_overflow(room, each, &bytes) || bytes > SIZE_MAX / 4) return kErrNoMemory;
    bytes += header;

    // New elements are zeros, also instances of classes: compiled code stores over them. Others are first made behind
    // the old ones, where a failure does no harm, and then moved to their places.
    const bool zeros = !element.ShapeCode() || (!HoldsBoundedSizes(element) && !keepsRoom);
    const AutoDSPtr<> defaults(zeros || !added ? nullptr : DSNewPtr(added * each));
    if (!zeros && added && !defaults) return kErrNoMemory;
    const size_t oldBytes = *array ? static_cast<size_t>(DSGetHandleSize(*array)) : 0;
    // An array that keeps its room must not shrink, even if its elements need less than its block.
    if (keepsRoom) bytes = std::max(bytes, oldBytes);
    if (const MgErr err = ArrayAllocator().SetHSzOrNewHClr(array, bytes)) return err;
    // Taken only after the resizing, which may move the block.
    uint8_t* elements = **array + header;
    if (defaults) {
        uint8_t* behind = elements + before * each;
        // In an array that keeps its room, the places behind the elements already hold default
        // values, which must be released first. With 10 places, 6 elements and 3 new ones, 10 - 6
        // = 4 places are in use, so all 3 are released before they are made anew.
        const size_t slots = keepsRoom && oldBytes > header ? (oldBytes - header) / each : 0;
        if (const MgErr err = MakeDefaultElts(element, behind, added, slots - std::min(slots, before))) return err;
        // From here on the copies own the data. The bytes left behind the old elements are
        // overwritten without a release.
        std::memcpy(defaults.Get(), behind, added * each);
    }

    const size_t front = position * blocks.inner * each, gap = count * blocks.inner * each;
    const size_t block = blocks.size * blocks.inner * each;
    // Goes from the last block to the first, because each block moves up by i gaps and would
    // otherwise overwrite blocks not yet moved. For sizes {2, 3} and one new index at position 1,
    // the second block moves first: its old places 4 and 5 go to 6 and 7, the new element gets
    // place 5, and 3 goes to 4. In the first block 1 and 2 then go to 2 and 3, and the new element
    // gets place 1.
    for (size_t i = blocks.outer; i-- > 0;) {
        uint8_t *from = elements + i * block, *to = elements + i * (block + gap);
        // The part behind the position has to move first, since the gap and the front part may be
        // written over its old place.
        std::memmove(to + front + gap, from + front, block - front);
        if (defaults)
            std::memcpy(to + front, defaults.Get() + i * gap, gap);
        else
            std::memset(to + front, 0, gap);
        std::memmove(to, from, front);
    }
    ArraySizes(*array)[dimension] += count;
    return kErrNone;
}

namespace {

// The work of one call of DeleteFromArray.
class Deletion {
public:
    // In place, elements are moved as bytes and take the data they own with them. Otherwise the
    // source stays whole, so elements that own data must be copied deeply.
    Deletion(const TDImpPtr& element, size_t each, bool inPlace)
        : m_element(element), m_each(each), m_inPlace(inPlace), m_deep(element.ShapeCode() && !inPlace) {}

    // Sets where removed elements go: into a variable for a single element, or into an array that is prepared for all.
    void TakeOne(UHandle* variable) {
        // A byte move would lose the old value of the variable, so it is released first. A deep
        // copy gets the old value as its destination instead.
        Release(reinterpret_cast<uint8_t*>(variable), m_deep ? 0 : 1);
        m_taken = reinterpret_cast<uint8_t*>(variable);
        m_takenCount = 1;
    }
    // Makes room for all removed elements and writes the sizes. What happens to old elements
    // depends on how new ones arrive: byte moves need them released, while deep copies need
    // inflated elements to copy into.
    MgErr TakeArray(UHandle* array, size_t header, int32_t nDims, const int32_t* sizes, bool keepsRoom) {
        size_t count, before = 0;
        if (const MgErr err = CountArrayElts(nDims, sizes, header, m_each, &count)) return err;
        if (*array)
            if (const MgErr err = CountArrayElts(nDims, ArraySizes(*array), header, m_each, &before)) return err;
        const size_t bytes = header + count * m_each;
        if (keepsRoom && *array) {
            // The block of such an array isn't enlarged; one that is too small is an error.
            if (static_cast<size_t>(DSGetHandleSize(*array)) < bytes) return kErrNoMemory;
            if (!m_deep) Release(**array + header, count);
        } else if (m_deep) {
            if (const MgErr err = SetArraySzAndInflateNewEltTD(m_element, nDims, array, static_cast<int64_t>(count)))
                return err;
        } else {
            if (*array) Release(**array + header, before);
            if (const MgErr err = ArrayAllocator().SetHSzOrNewHClr(array, bytes)) return err;
        }
        // There may be no handle if there are no elements. Nothing is handed out then, as
        // m_takenCount stays 0.
        if (!*array) return kErrNone;
        std::memcpy(**array, sizes, 4 * nDims);
        m_taken = **array + header;
        m_takenCount = count;
        return kErrNone;
    }
    // Removes `count` elements, and hands out the first ones, as many as there is room for.
    MgErr Remove(uint8_t* first, size_t count, size_t taken) {
        // m_takenCount runs down over all blocks, so a variable for one element gets just the very
        // first. If 3 elements are deleted in place from a one-dimensional array, the first goes
        // to the variable and the other 2 are released. With no destination set, the count is 0
        // from the start.
        taken = std::min(taken, m_takenCount);
        m_takenCount -= taken;
        if (const MgErr err = Pass(first, &m_taken, taken)) return err;
        // Only in place does the array give up its elements. A separate source keeps the removed
        // ones and goes on owning them.
        if (m_inPlace) Release(first + taken * m_each, count - taken);
        return kErrNone;
    }
    MgErr Pass(const uint8_t* from, uint8_t** to, size_t count) const {
        // Returns before using the destination, which is null when there is nothing to receive.
        if (!count) return kErrNone;
        if (!m_deep) {
            // In place the source and the destination may overlap, which memmove allows. The
            // destination pointer then moves on, so that successive calls pack the elements
            // closely.
            std::memmove(*to, from, count * m_each);
            *to += count * m_each;
            return kErrNone;
        }
        for (; count; count--, from += m_each, *to += m_each)
            if (const MgErr err = m_element.CopyData(from, *to)) return err;
        return kErrNone;
    }

private:
    void Release(uint8_t* first, size_t count) const { ReleaseElts(m_element, first, count); }

    const TDImpPtr& m_element;
    const size_t m_each;
    const bool m_inPlace, m_deep;  // m_deep: elements are copied with all data that they own
    uint8_t* m_taken = nullptr;
    size_t m_takenCount = 0;
};

// Makes the array for deleted elements empty when a deletion removes nothing. One that keeps its
// room gets only zero sizes and holds on to its elements; otherwise the elements and the handle
// are released.
void ReleaseDeleted(const TDImpPtr& element, UHandle* array, size_t header, int32_t nDims, bool keepsRoom) {
    if (!*array) return;
    if (keepsRoom) {
        std::memset(**array, 0, 4 * nDims);
        return;
    }
    size_t count;
    if (element.ShapeCode() && !CountArrayElts(nDims, ArraySizes(*array), header, element.DataSize(), &count))
        ReleaseElts(element, **array + header, count);
    ArrayAllocator().DisposeHandle(*array);
    *array = nullptr;
}

// Ends a deletion in place, by shortening the block or clearing the places behind the kept elements.
MgErr CloseGap(const TDImpPtr& element, UHandle* array, int32_t nDims, size_t header, size_t each, size_t kept,
               size_t before, bool keepsRoom) {
    if (keepsRoom) {
        uint8_t* behind = **array + header + kept * each;
        std::memset(behind, 0, (before - kept) * each);  // the elements there have moved
        // The count of used places is 0 because the old elements have been moved away or released;
        // releasing them here would free their data twice.
        return element.ShapeCode() ? MakeDefaultElts(element, behind, before - kept, 0) : MgErr{kErrNone};
    }
    // While AnySize finds a size, the handle stays, even without elements, because its header
    // still holds the sizes. Otherwise the caller's variable is set to null before the handle is
    // disposed of.
    if (AnySize(nDims, ArraySizes(*array))) return ArrayAllocator().SetHandleSize(*array, header + kept * each);
    const UHandle old = *array;
    *array = nullptr;
    return ArrayAllocator().DisposeHandle(old);
}

}  // namespace

// Copies or moves what is kept into the result and hands removed elements to "deleted" if wanted.
// The source and the result may be the same array. If they differ, the caller must have given the
// result enough room, and the source keeps its contents.
MgErr DeleteFromArray(UHandle* source, int32_t sourceIndex, UHandle* result, uint32_t packedDims, int32_t elementSize,
                      int32_t headerSize, int32_t dimension, int32_t start, int32_t length, int32_t deletedHeader,
                      UHandle* deleted, const DSTM* types, int32_t outputIndex) {
    // The upper half holds the dimensions of the source, the lower half those of the deleted part:
    // 0x00020001 means a two-dimensional array from which a one-dimensional part is taken.
    const auto nDims = static_cast<int32_t>(packedDims >> 16), deletedDims = static_cast<int32_t>(packedDims & 0xFFFF);
    if (!result || elementSize < 0 || nDims < 1 || headerSize / 4 < nDims || dimension < 0 || dimension >= nDims)
        return kErrBadArg;
    const TDImpPtr& element = GetEltTDRFromContainer(ArrayType(types, sourceIndex));
    const size_t header = headerSize, each = elementSize;
    if (element && element.DataSize() != each) return kErrBadArg;
    // Zero dimensions for the deleted part mean that "deleted" is a variable for one element, not
    // an array.
    const bool takesOne = deleted && !deletedDims, takesArray = deleted && deletedDims && deletedHeader;
    if (takesArray && ((deletedDims != nDims && deletedDims != nDims - 1) || deletedHeader / 4 < deletedDims))
        return kErrBadArg;
    // The variable for a single element gets a default value even though the call fails, if its
    // type has a ShapeCode other than 0.
    const auto nothingToTake = [&] {
        if (takesOne && element.ShapeCode()) MakeDefaultElts(element, reinterpret_cast<uint8_t*>(deleted), 1, 1);
        return MgErr{kErrBadArg};
    };
    if (!source || !*source || !**source || !*ArraySizes(*source)) return nothingToTake();

    Blocks blocks;
    if (const MgErr err = CutIntoBlocks(*source, nDims, dimension, header, each, &blocks)) return err;
    // The range is cut to the array, in 64 bits so that start + length can't overflow. With size
    // 5, a start of -1 and a length of 3 give end 2 and remove 2 indices from 0 on; a start of 4
    // with the same length removes 1.
    const int64_t end = std::min<int64_t>(int64_t{start} + length, blocks.size);
    const auto removed = static_cast<int32_t>(std::max<int64_t>(end - std::max(start, 0), 0));
    const int32_t first = removed ? std::max(start, 0) : 0;
    if (!removed && takesOne) return nothingToTake();

    // Two variables that hold the same handle count as in place too.
    const bool inPlace = result == source || *result == *source, keepsRoom = KeepsRoom(ArrayType(types, outputIndex));
    const size_t before = blocks.outer * blocks.size * blocks.inner,
                 kept = blocks.outer * (blocks.size - removed) * blocks.inner;
    // A null result is accepted only if nothing is kept, because no handle is made for it.
    if (!inPlace && (kept || *result)) {
        const size_t room = *result ? static_cast<size_t>(DSGetHandleSize(*result)) : 0;
        if (room < header + kept * each) {
            const uint8_t* place = *result ? **result + header : nullptr;
            DbgMsg(kDWarn) << "ADelete: wild pointer: a=" << static_cast<const void*>(place)
                           << ", e=" << static_cast<const void*>(*result ? **result + room : nullptr)
                           << ", outputArrayPtr=" << static_cast<const void*>(place + kept * each);
            return kErrBadArg;
        }
    }

    Deletion deletion(element, each, inPlace);
    int32_t taken = removed;  // how many indices of the dimension are handed out
    if (takesOne) {
        deletion.TakeOne(deleted);
    } else if (takesArray && removed) {
        AutoDSPtr<int32_t> sizes(reinterpret_cast<int32_t*>(DSNewPtr(4 * nDims)));
        if (!sizes) return kErrNoMemory;
        std::memcpy(sizes.Get(), **source, 4 * nDims);
        // The deleted part has the sizes of the source except in this dimension. They are copied
        // now, as an in-place deletion changes the header of the source further down.
        sizes.Get()[dimension] = removed;
        if (deletedDims < nDims) {
            // A part with one dimension less holds a single index, and the dimension drops out of
            // its sizes. If 2 indices of dimension 1 are removed from sizes {4, 5, 6}, {4, 2, 6}
            // becomes {4, 6}, and just the first index is handed out.
            taken = 1;
            std::memmove(sizes.Get() + dimension, sizes.Get() + dimension + 1, 4 * (nDims - dimension - 1));
        }
        if (const MgErr err = deletion.TakeArray(deleted, deletedHeader, deletedDims, sizes.Get(), keepsRoom))
            return err;
    } else if (takesArray) {
        ReleaseDeleted(element, deleted, deletedHeader, deletedDims, keepsRoom);
    }

    if (!inPlace && *result) {
        // Old elements of the result behind the new end no longer belong to anybody, and are released.
        size_t old;
        if (!keepsRoom && element.ShapeCode() && !CountArrayElts(nDims, ArraySizes(*result), header, each, &old)) {
            // The old sizes are read before they are overwritten below, and limited to what the
            // block can hold. Places before the new end need no release here, since the copying
            // writes to them.
            old = std::min(old, (static_cast<size_t>(DSGetHandleSize(*result)) - header) / each);
            if (old > kept) ReleaseElts(element, **result + header + kept * each, old - kept);
        }
        std::memcpy(**result, **source, 4 * nDims);
    }
    // In place this changes the source as well. The loop below isn't affected, as it uses the
    // block measures taken before.
    if (*result) ArraySizes(*result)[dimension] -= removed;

    const size_t front = first * blocks.inner, gap = removed * blocks.inner, block = blocks.size * blocks.inner;
    uint8_t *from = **source + header, *to = *result ? **result + header : nullptr;
    // Elements are packed from the front, so the destination never passes the source. Deleting
    // index 1 of dimension 1 from sizes {2, 3} sends places 0, 2, 3 and 5 to 0, 1, 2 and 3.
    for (size_t i = 0; i < blocks.outer; i++, from += block * each) {
        if (const MgErr err = deletion.Pass(from, &to, front)) return err;
        // Must come before the rest of the block moves, which may overwrite the removed elements
        // in place.
        if (const MgErr err = deletion.Remove(from + front * each, gap, taken * blocks.inner)) return err;
        if (const MgErr err = deletion.Pass(from + (front + gap) * each, &to, block - front - gap)) return err;
    }
    if (!inPlace) return kErrNone;
    const MgErr err = CloseGap(element, result, nDims, header, each, kept, before, keepsRoom);
    // If the handle was disposed of and the source is another variable with the same handle, it
    // must become null too.
    if (!*result) *source = nullptr;
    return err;
}
