// Arrays of numbers on a panel.
#pragma once
#include "controls/Array.h"
#include "controls/NumberEditing.h"
#include "controls/Numeric.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/MultiLabel.h"
#include "heapobjs/PanelImages.h"
#include "panel/TextOnPanel.h"
#include "tdcore/TDArray.h"

constexpr int kArrayCellWidth = 40, kArrayCellHeight = 20;

// Such a control or part, which has been made, with a frame and a text.
inline StdNumeric* ShowNumber(StdNumeric* number, Rect place) {
    number->typeDesc = AddTypeToVI(number->heap, GetInt32TDR());
    // One pixel on each side is left for the frame, so the text is 2 pixels lower than its number.
    DInsetRect(&place, 1, 1);
    auto* const label =
        static_cast<NumericLabel*>(AddText(number, kNumberTextPart, place, kOneLine | kEditable, kNumericLabelClass));
    EXPECT_EQ(0, LStrFromPtr(&label->format, 2, reinterpret_cast<const uint8_t*>("%d")));
    // The frame takes the bounds of the number, since the place has been made smaller for the
    // text.
    AddPart<Cosmetic>(number, kCosmeticClass, kFramePart, number->bounds)->image = GetPanelImage(301);
    // This comes last, when the parts and the format are there.
    EXPECT_EQ(0, number->InspectState());
    return number;
}
// The element of an array, or with a part's id a part of it.
inline StdNumeric* AddNumberTo(IndexArray* array, int16_t partID, int16_t order, Rect place) {
    StdNumeric* number;
    // With 0 the number becomes the element: the array owns it, it replaces the former one, and
    // the order isn't used.
    if (partID) {
        number = AddPart<StdNumeric>(array, kNumericClass, partID, place);
        number->partOrder = order;
    } else {
        number = static_cast<StdNumeric*>(NewObject(array->heap, 0, kNumericClass));
        number->owner = array;
        number->bounds = place;
        array->element = number;
    }
    return ShowNumber(number, place);
}

// At (10, 10), with index displays at its left, cells from (10, 50) on, and bars behind them.
inline IndexArray* AddNumberArray(SuperCluster* panel, int32_t dimensions, int16_t rows, int16_t columns) {
    constexpr int kWidth = kArrayCellWidth, kHeight = kArrayCellHeight;
    // Two rows and two columns end at 10 + 2 * 20 = 50 and 50 + 2 * 40 = 130. The array itself
    // reaches 12 pixels further in both directions, which is where the bars go.
    const int16_t bottom = int16_t(10 + rows * kHeight), right = int16_t(50 + columns * kWidth);
    const Rect cells = {10, 50, bottom, right};
    const TDImpPtr type = MakeArrayTD(uint32_t(dimensions), GetInt32TDR());
    auto* const array =
        AddControl<IndexArray>(panel, kArrayClass, type, {10, 10, int16_t(bottom + 12), int16_t(right + 12)});
    // One display for each dimension, each 20 pixels below the one before. The order tells which
    // dimension it is for.
    for (int16_t i = 0; i < dimensions; i++) {
        const auto top = int16_t(10 + i * kHeight);
        AddNumberTo(array, kIndexDisplayPart, i, {top, 10, int16_t(top + kHeight), 45});
    }
    AddPart<Cosmetic>(array, kCosmeticClass, kVerticalBarPart, {10, right, bottom, int16_t(right + 12)});
    AddPart<Cosmetic>(array, kCosmeticClass, kHorizontalBarPart, {bottom, 50, int16_t(bottom + 12), right});
    Part* const content = AddPart<Cosmetic>(array, kCosmeticClass, kContentPart, cells);
    // The cells follow the frame on all four sides, so whatever changes the size of the frame
    // changes theirs too.
    content->masterPart = kFramePart;
    content->howGrow = kStretchLeft | kStretchRight | kStretchTop | kStretchBottom;
    AddPart<Cosmetic>(array, kCosmeticClass, kFramePart, cells)->image = GetPanelImage(301);
    AddNumberTo(array, 0, 0, {10, 50, 10 + kHeight, 50 + kWidth});
    // Rows and columns are counted from 0 here: three rows and one column give {2, 0}.
    array->lastCell = {int16_t(rows - 1), int16_t(columns - 1)};
    return array;
}
