// Asks the user for the fixed-point format of a digital plot's values. For the UI thread.
#pragma once
#include "graphs/GraphData.h"

bool FixedPointFormatDialog(PlotData* plot);  // false: cancelled, and the plot is unchanged
struct FixedPointLimits {
    double minimum, maximum, delta;
};
FixedPointLimits LimitsOfFixedPoint(bool isSigned, int32_t wordLength, int32_t integerLength);
