// What new objects of panels begin with: the place of their label, and the format of numbers. For the UI thread.
#pragma once
#include "heapobjs/Part.h"

// Round its owner, clockwise from the upper left corner: above it, to the right, below, to the left.
enum LabelPlace : int32_t {
    kLabelStays = 0,
    kLabelAboveLeft = 1,
    kLabelAbove = 2,
    kLabelAboveRight = 3,
    kLabelRightTop = 4,
    kLabelRight = 5,
    kLabelRightBottom = 6,
    kLabelBelowRight = 7,
    kLabelBelow = 8,
    kLabelBelowLeft = 9,
    kLabelLeftBottom = 10,
    kLabelLeft = 11,
    kLabelLeftTop = 12,
};
void PlaceLabel(Part* label, BasicObject* owner, LabelPlace place);

// Of a number's text, for a value of the type.
MgErr SetDefaultFormat(BasicObject* numeric, const TDImpPtr& type);
