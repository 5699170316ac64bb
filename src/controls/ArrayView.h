// What an array has besides its value.
#pragma once
#include <cstdint>
#include <memory>
#include <vector>

#include "tdcore/QXDataPtr.h"

constexpr int32_t kMostCellPixels = 16000;  // that all cells need together, in each direction

struct ArrayView {
    std::vector<int32_t> first;  // the indices in the first cell, the outermost dimension first
    std::vector<int32_t> selectionStart, selectionEnd;
    std::unique_ptr<QXLocalValue> defaultElement;  // the value of new elements
    std::unique_ptr<QXLocalValue> unplaced;        // gets what is written where there can't be one
    std::vector<int64_t> menuPlace = {};           // of the element that its menu was opened for
    // Of the element that an action is for. That can take long, as when it opens a menu, and programs scroll meanwhile.
    std::vector<int64_t> actionPlace = {};
};
