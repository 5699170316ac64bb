// From the values of plots to the points that are drawn. Of a long waveform only the least and the largest value in
// each column of pixels are kept, which draws the same picture.
#pragma once
#include "graphs/PlotPoints.h"
#include "graphs/ScaleMap.h"
#include "tdcore/TDImpPtr.h"

// Numbers, or time stamps, where they lie: one every stride bytes.
struct ValueRun {
    const uint8_t* first = nullptr;
    ptrdiff_t stride = 0;
    int32_t typeCode = 0;  // as the functions of ScaleMap take it

    const uint8_t* At(int64_t index) const { return first + index * stride; }
    double Value(int64_t index) const {  // 0 for a type that can't be plotted
        double value;
        Read(index, 1, &value);
        return value;
    }
    void Read(int64_t index, int32_t count, double* out) const;
};
int32_t PlotTypeCode(const TDImpPtr& type);  // 0 for such a type

// They fill the mapped points of the plot. kErrUnusable: there is no room for them, or they have no values.
MgErr MapWaveformPlot(const ScaleMap& xScale, const ScaleMap& yScale, PlotData* plot, const ValueRun& values,
                      int32_t count, double origin, double step);
MgErr DecimatePlot(const ScaleMap& xScale, const ScaleMap& yScale, PlotData* plot, const ValueRun& values,
                   int32_t count, double origin, double step);  // the x scale is linear
MgErr MapXYPlot(const ScaleMap& xScale, const ScaleMap& yScale, PlotData* plot, const ValueRun& xValues,
                const ValueRun& yValues, int32_t count);
// Those that follow each other; with a rectangle, all in the same pixel of it.
MgErr RemoveDuplicatePoints(PlotData* plot, const Rect32* clip = nullptr);

// Sets the range to that of the values, or widens it when one was found before. Values that are not finite don't count;
// with positiveOnly, neither do those that are not above 0.
void FindMinMax(const ValueRun& values, int64_t count, double* minimum, double* maximum, bool* found,
                bool positiveOnly = false);
// Limits the samples at *start + i * increment to those between the ends of a scale and the next ones beyond. Answers
// how many were left out at the front.
int32_t ClipSampledSeries(double firstEnd, double lastEnd, double* start, int32_t* count, double increment);

// Copies, for points on a printed page. isSet: that already has the resolution of the printer.
void ScaleMapsForPrinter(ScaleMap* xScale, ScaleMap* yScale, bool isSet = false);
