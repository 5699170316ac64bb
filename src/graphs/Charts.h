// Charts show the last values that their program has written: see ChartHistories.h. New values are drawn beside those
// on the screen. A strip chart moves these to the left by whole pixels, together with the range of the x scale; a scope
// chart begins again at its left end, and a sweep chart writes over the old values.
#pragma once
#include "QXManager/Rectangles.h"
#include "tdcore/QXDataPtr.h"

class StdGraph;

struct ChartPicture;  // what a chart has drawn on the screen

struct ChartDrawing {
    Rect all, inner;  // the rectangle around all plot areas, with and without its frame
    uint32_t areas;   // PlotAreaDrawing
    bool isRedrawn;   // false: there may be new values
    bool mayFitScales;
};
uint32_t DrawChart(StdGraph* chart, const ChartDrawing& how);  // answers reply bits
void ChartScalesFollow(StdGraph* chart);                      // for one that isn't drawn: its scales follow new entries
void ForgetChartPicture(const StdGraph* chart);                // the next drawing paints the whole chart
void DisposeChartPicture(StdGraph* chart);
bool ScrollsThroughPixmap(const StdGraph* chart);
// bounds: has the bounds of the plot areas at first. False when there is no room.
bool PlaceChartPixmap(const StdGraph* chart, Rect* bounds);

// The last value of a chart's plot, for its digital display. Without a value its data are null. It may lie in the
// chart's history, and lasts until somebody makes a ChartHistory again.
QXDataPtr LastValueOfPlot(StdGraph* graph, int32_t plot);
