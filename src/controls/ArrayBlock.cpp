/*
 * Changes a block of an array's elements in place: keeps just the block, removes it, or puts
 * another array there. These operations read the current sizes, work out for each dimension how
 * many lines to add or drop, and leave that to ResizeArrayAt, which checks the resulting size
 * before it touches the array. Replacing then copies the new elements over the block, which by
 * then has their size.
 */
#include "controls/ArrayBlock.h"

#include <algorithm>

#include "heapobjs/ObjectData.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/TDArray.h"

std::vector<int32_t> ArraySizes(const QXDataPtr& array) {
    std::vector<int32_t> sizes(size_t(std::max(ArrayNumDims(array.type), 0)));
    if (const UHandle handle = array.GetHandle()) {
        const auto* const from = reinterpret_cast<const int32_t*>(*handle);
        std::transform(from, from + sizes.size(), sizes.begin(), [](int32_t size) { return std::max(size, 0); });
    }
    return sizes;
}

// Resizes one dimension after the other, first those that shrink: else a row that becomes a column would be a huge
// table meanwhile.
MgErr ResizeArrayAt(const QXDataPtr& array, const std::vector<int32_t>& at, const std::vector<int32_t>& by,
                    double given) {
    constexpr int64_t kMostEmpty = 1 << 26;
    const std::vector<int32_t> sizes = ArraySizes(array);
    double before = 1, after = 1;
    for (size_t i = 0; i < by.size(); i++) {
        before *= sizes[i];
        after *= double(sizes[i]) + by[i];
    }
    // Doubles, since a product of sizes can exceed an integer. With 10000 rows of 1 column, 9999
    // more columns and 10000 given elements, 99,980,000 would stay empty, above the limit of
    // 67,108,864.
    if (after - before - given > kMostEmpty) return kErrNoMemory;
    for (const bool grows : {false, true}) {
        for (size_t i = 0; i < by.size(); i++) {
            if (!by[i] || (by[i] > 0) != grows) continue;
            std::vector<int32_t> place = at, more(by.size());
            more[i] = by[i];
            if (const MgErr err = AdjustArray(array.type, static_cast<UHandle*>(array.data), place.data(), more.data()))
                return err;
        }
    }
    return kErrNone;
}

MgErr KeepArrayBlock(const QXDataPtr& array, const ArrayBlock& block) {
    const std::vector<int32_t> sizes = ArraySizes(array);
    std::vector<int32_t> end(sizes.size()), behind(sizes.size()), before(sizes.size());
    for (size_t i = 0; i < sizes.size(); i++) {
        end[i] = block.start[i] + block.count[i];
        behind[i] = end[i] - sizes[i];
        before[i] = -block.start[i];
    }
    // The end goes first, while the indices still hold: of 10 elements with start 2 and count 3,
    // five go at 5, then two at 0.
    const MgErr err = ResizeArrayAt(array, end, behind);
    return err ? err : ResizeArrayAt(array, std::vector<int32_t>(sizes.size()), before);
}
MgErr RemoveArrayBlock(const QXDataPtr& array, const ArrayBlock& block) {
    const std::vector<int32_t> sizes = ArraySizes(array);
    const bool isAll = block.count == sizes;
    std::vector<int32_t> fewer(sizes.size());
    // A dimension that the block spans wholly is left alone: {2, 6} of {4, 6} drops two rows. For
    // the whole array that would remove nothing, hence isAll.
    for (size_t i = 0; i < fewer.size(); i++)
        if (isAll || block.count[i] != sizes[i]) fewer[i] = -block.count[i];
    return ResizeArrayAt(array, block.start, fewer);
}
MgErr ReplaceArrayBlock(const QXDataPtr& array, const ArrayBlock& block, const QXDataPtr& by) {
    const std::vector<int32_t> others = ArraySizes(by);
    std::vector<int32_t> more(others.size());
    double given = 1;
    for (size_t i = 0; i < more.size(); i++) {
        more[i] = others[i] - block.count[i];
        given *= others[i];
    }
    // With start 4, count 5 and two new elements, three go at 4 and the other two are overwritten
    // below.
    if (const MgErr err = ResizeArrayAt(array, block.start, more, given)) return err;
    if (!by.GetHandle() || !array.GetHandle()) return kErrNone;
    return ReplaceArraySubset(array.type, array.GetHandle(), block.start.data(), by.GetHandle());
}
