// Charts show the last of the values that their program has written: see ChartHistories.h. New ones are drawn beside
// those that show already. On a strip chart these move to the left by whole pixels, together with the range of the x
// scale; a scope chart begins again at its left end, and a sweep chart writes over what it showed before.
#pragma once
#include "QXManager/Rectangles.h"
#include "tdcore/QXDataPtr.h"

class StdGraph;

struct ChartPicture;  // what shows now; a chart's own

struct ChartDrawing {
    Rect all, inner;  // the common rectangle of the plot areas, and without its frame
    uint32_t areas;   // PlotAreaDrawing
    bool isRedrawn;   // else there may be new values
    bool mayFitScales;
};
uint32_t DrawChart(StdGraph* chart, const ChartDrawing& how);  // reply bits
void ForgetChartPicture(StdGraph* chart);                      // all of it is drawn the next time
void DisposeChartPicture(StdGraph* chart);
bool ScrollsThroughPixmap(const StdGraph* chart);
bool PlaceChartPixmap(const StdGraph* chart, Rect* bounds);  // from those of the plot areas; false: there is no room

QXDataPtr LastValueOfPlot(StdGraph* graph, int32_t plot);  // of a chart's value, for its digital displays; null data:
                                                           // none
