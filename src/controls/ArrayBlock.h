// A block of an array's elements, as the user selects one: from `start` so many in each dimension.
#pragma once
#include <vector>

#include "qxrt/MgTypes.h"

struct QXDataPtr;

struct ArrayBlock {
    std::vector<int32_t> start, count;  // within the array
};
std::vector<int32_t> ArraySizes(const QXDataPtr& array);  // of its dimensions; all 0 for an empty one

// So many lines more at that place, or fewer, in each dimension. given: how many elements will come into them; 2 when
// far more would stay empty, as when a long row meets many columns.
MgErr ResizeArrayAt(const QXDataPtr& array, const std::vector<int32_t>& at, const std::vector<int32_t>& by,
                    double given = 0);

MgErr KeepArrayBlock(const QXDataPtr& array, const ArrayBlock& block);  // all others go
// The array loses the lines that the block is part of; of whole rows, for example, no columns.
MgErr RemoveArrayBlock(const QXDataPtr& array, const ArrayBlock& block);
// By another array of the same type. What lies beside the block makes room.
MgErr ReplaceArrayBlock(const QXDataPtr& array, const ArrayBlock& block, const QXDataPtr& by);
