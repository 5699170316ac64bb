// Charts that show each row of values as a column of colours.
#pragma once
#include "QXManager/Rectangles.h"
#include "graphs/ChartHistories.h"

// Those between two values of the x scale, moved so many pixels to the right, and the grid over them.
MgErr DrawIntensityColumns(StdGraph* chart, const ChartHistory& history, double from, double to, int32_t shift,
                           const Rect& clip);
MgErr FitIntensityChart(StdGraph* chart, const ChartHistory& history);  // its y and z scales, those that fit
