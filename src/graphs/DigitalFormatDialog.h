// Asks the user how the values of a digital plot are fixed-point numbers. For the UI thread.
#pragma once
#include "graphs/GraphData.h"

bool FixedPointFormatDialog(PlotData* plot);  // false: cancelled, and the plot is as it was
struct FixedPointLimits {
    double minimum, maximum, delta;
};
FixedPointLimits LimitsOfFixedPoint(bool isSigned, int32_t wordLength, int32_t integerLength);
