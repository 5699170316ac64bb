// Charts that show each row of values as a column of colours.
#pragma once
#include "QXManager/Rectangles.h"
#include "graphs/ChartHistories.h"

// Draws the columns between two values of the x scale, moved to the right by shift pixels, and the grid over them.
MgErr DrawIntensityColumns(StdGraph* chart, const ChartHistory& history, double from, double to, int32_t shift,
                           const Rect& clip);
// Fits the y and z scales, if they are set to fit.
MgErr FitIntensityChart(StdGraph* chart, const ChartHistory& history);
