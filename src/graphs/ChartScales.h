// How the scales of charts follow their values: the x scale so that the newest ones show, and others to what there is
// when they fit. For the UI thread.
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

// What the x scale shows, in ascending order.
struct XRange {
    explicit XRange(const Scale* x) : lower(x->map.LowerEnd()), upper(x->map.UpperEnd()) {}
    double Width() const { return upper - lower; }
    bool IsGood() const { return Width() > 0 && std::isfinite(Width()); }
    double lower, upper;
};

struct ChartMove {
    bool isNewRange = false;  // nothing of the picture is where it was
    int32_t pixels = 0;       // else it has moved to the left by so many
};

// The newest value shows when one has come, unless the user scrolls. fits: the range may also become that of all
// values.
ChartMove XScaleFollows(const StdGraph* chart, Scale* x, const ChartHistory& history, const ChartHistory::Span& span,
                        bool fits, bool isNew);
MgErr FitYAndZScales(StdGraph* chart, const ChartHistory& history, const XRange& range);  // to what the x scale shows
// A chart that has just been loaded or copied shows the newest entries, as far as there are any.
void ResetChartScales(StdGraph* chart, Scale* x, const ChartHistory& history);
void FitChart(StdGraph* chart);  // the scales that fit, to all that it has kept
bool GetChartXRange(const StdGraph* chart, double* first, double* last);  // of all that it has kept; false: nothing

// The picture of a strip chart moves by whole pixels, its range by whole values. So that samples stay where they were
// drawn, everything is drawn where the range would begin on a pixel; that is less than a pixel away.
class RangeOnPixels {  // as long as it lives
public:
    RangeOnPixels(const StdGraph* chart, Scale* x);
    ~RangeOnPixels();
    RangeOnPixels(const RangeOnPixels&) = delete;
    RangeOnPixels& operator=(const RangeOnPixels&) = delete;

private:
    ScaleMap& m_map;
    const double m_minimum, m_maximum, m_start;
};
