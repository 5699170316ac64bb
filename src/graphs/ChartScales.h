// How the scales of charts follow the values: the x scale shows the newest ones, and the others are fitted to the
// visible values. For the UI thread.
#pragma once
#include <cmath>

#include "graphs/ChartHistories.h"
#include "graphs/Graph.h"
#include "graphs/Scale.h"

inline bool IsSweep(const StdGraph* chart) {
    return chart->graphType == kSweepChart || chart->graphType == kIntensitySweepChart;
}
inline bool IsStrip(const StdGraph* chart) {
    return chart->graphType == kStripChart || chart->graphType == kIntensityStripChart;
}

// The range of the x scale, in ascending order.
struct XRange {
    explicit XRange(const Scale* x) : lower(x->map.LowerEnd()), upper(x->map.UpperEnd()) {}
    double Width() const { return upper - lower; }
    bool IsGood() const { return Width() > 0 && std::isfinite(Width()); }
    double lower, upper;
};

struct ChartMove {
    bool isNewRange = false;  // the whole picture must be drawn again
    int32_t pixels = 0;       // otherwise: the picture has moved to the left by so many pixels
};

// Moves the range so that a new value shows, unless the user is scrolling. fits: the range may also be fitted to all
// values.
ChartMove XScaleFollows(const StdGraph* chart, Scale* x, const ChartHistory& history, const ChartHistory::Span& span,
                        bool fits, bool isNew);
// Fits them to the values in the range of the x scale.
MgErr FitYAndZScales(StdGraph* chart, const ChartHistory& history, const XRange& range);
// Shows the newest entries of a chart that has just been loaded or copied.
void ResetChartScales(StdGraph* chart, Scale* x, const ChartHistory& history);
void FitChart(StdGraph* chart);  // fits scales to the whole history, if they are set to fit
// The x values of the whole history; false when it is empty.
bool GetChartXRange(const StdGraph* chart, double* first, double* last);

// The picture of a strip chart moves by whole pixels, but its range by whole values. So that samples stay where they
// were drawn, this class moves the range by less than a pixel, so that it begins on a pixel.
class RangeOnPixels {  // the destructor moves the range back
public:
    RangeOnPixels(const StdGraph* chart, Scale* x);
    ~RangeOnPixels();
    RangeOnPixels(const RangeOnPixels&) = delete;
    RangeOnPixels& operator=(const RangeOnPixels&) = delete;

private:
    ScaleMap& m_map;
    const double m_minimum, m_maximum, m_start;
};
