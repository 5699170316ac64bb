// A block of an array's elements, as the user selects one: in each dimension `count` elements from `start` on.
#pragma once
#include <vector>

#include "qxrt/MgTypes.h"

struct QXDataPtr;

struct ArrayBlock {
    std::vector<int32_t> start, count;  // both within the array
};
std::vector<int32_t> ArraySizes(const QXDataPtr& array);  // the size of each dimension; all 0 for an empty array

// Inserts so many lines at a place in each dimension, or removes them when `by` is negative. given: how many elements
// the caller will put into them. Error kErrNoMemory when far more would stay empty, as when a long row meets many
// columns.
MgErr ResizeArrayAt(const QXDataPtr& array, const std::vector<int32_t>& at, const std::vector<int32_t>& by,
                    double given = 0);

MgErr KeepArrayBlock(const QXDataPtr& array, const ArrayBlock& block);  // removes all elements outside the block
// Removes the lines that the block is part of: for whole rows, for example, the rows, but no columns.
MgErr RemoveArrayBlock(const QXDataPtr& array, const ArrayBlock& block);
// Replaces the block by another array of the same type. What lies beside the block makes room.
MgErr ReplaceArrayBlock(const QXDataPtr& array, const ArrayBlock& block, const QXDataPtr& by);
