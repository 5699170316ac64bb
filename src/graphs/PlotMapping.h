// Maps the values of plots to the points that are drawn. Of a long waveform only the least and the largest value in
// each column of pixels are kept, which gives the same picture.
#pragma once
#include "graphs/PlotPoints.h"
#include "graphs/ScaleMap.h"
#include "tdcore/TDImpPtr.h"

// Numbers or time stamps in memory, with stride bytes from one to the next.
struct ValueRun {
    const uint8_t* first = nullptr;
    ptrdiff_t stride = 0;
    int32_t typeCode = 0;  // as for the functions of ScaleMap

    const uint8_t* At(int64_t index) const { return first + index * stride; }
    double Value(int64_t index) const {  // 0 for a type that can't be plotted
        double value;
        Read(index, 1, &value);
        return value;
    }
    void Read(int64_t index, int32_t count, double* out) const;
};
int32_t PlotTypeCode(const TDImpPtr& type);  // 0 for a type that can't be plotted

// These functions fill the mapped points of the plot. kErrUnusable: there is no memory for the points, or there are no
// values.
MgErr MapWaveformPlot(const ScaleMap& xScale, const ScaleMap& yScale, PlotData* plot, const ValueRun& values,
                      int32_t count, double origin, double step);
MgErr DecimatePlot(const ScaleMap& xScale, const ScaleMap& yScale, PlotData* plot, const ValueRun& values,
                   int32_t count, double origin, double step);  // only for a linear x scale
MgErr MapXYPlot(const ScaleMap& xScale, const ScaleMap& yScale, PlotData* plot, const ValueRun& xValues,
                const ValueRun& yValues, int32_t count);
// Removes points that equal the one before; with a rectangle, it keeps one point for each pixel in it.
MgErr RemoveDuplicatePoints(PlotData* plot, const Rect32* clip = nullptr);

// Sets the range to that of the values, or widens the range when one was found before. Infinite values and NaN don't
// count; with positiveOnly, neither do 0 and below.
void FindMinMax(const ValueRun& values, int64_t count, double* minimum, double* maximum, bool* found,
                bool positiveOnly = false);
// Limits the samples at *start + i * increment to those between the ends of a scale, and one more on either side.
// Answers the number of samples that were dropped at the front.
int32_t ClipSampledSeries(double firstEnd, double lastEnd, double* start, int32_t* count, double increment);

// Changes copies of the scales' maps for mapping points to a printed page. isSet: the port has the printer's resolution
// already.
void ScaleMapsForPrinter(ScaleMap* xScale, ScaleMap* yScale, bool isSet = false);
