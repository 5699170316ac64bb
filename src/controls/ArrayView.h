// What an array has besides its value.
#pragma once
#include <cstdint>
#include <memory>
#include <vector>

#include "tdcore/QXDataPtr.h"

constexpr int32_t kMostCellPixels = 16000;  // the most that all cells may need together, in each direction

struct ArrayView {
    std::vector<int32_t> first;  // the indices in the first cell, the outermost dimension first
    std::vector<int32_t> selectionStart, selectionEnd;
    std::unique_ptr<QXLocalValue> defaultElement;  // the value of new elements
    std::unique_ptr<QXLocalValue> unplaced;        // takes what is written where there is no element
    std::vector<int64_t> menuPlace = {};           // indices of the element for which the menu was opened
    // Indices of the element that an action is for. Actions can take long, as when they open a menu, and programs may
    // scroll the array meanwhile.
    std::vector<int64_t> actionPlace = {};
};
