// Decides which data a graph can show and how they become plots, by the type of the data and the kind of graph.
#pragma once
#include "tdcore/TDImpPtr.h"

// "Clusters" in these comments: an array of clusters of one element, since arrays can't have arrays as elements.
enum PlotDataKind : int32_t {
    kNotPlottable = 0,
    kChartValue = 1,           // charts: one new point
    kChartValues = 2,          // a cluster of numbers: one for each plot
    kValueArray = 3,           // waveform graphs: numbers
    kValueArrays = 4,          // clusters of numbers
    kValueRows = 5,            // an array of two dimensions
    kXYPoints = 6,             // XY graphs: {x, y}
    kXYPointArrays = 7,        // clusters of those
    kXYArrays = 8,             // {array of x, array of y}
    kXYArrayPairs = 9,         // an array of those
    kComplexXYPlot = 10,       // complex numbers
    kMultiComplexXYPlot = 11,  // clusters of them
    kSteppedArray = 12,        // {x0, dx, numbers}
    kSteppedArrays = 13,       // an array of those
    kSteppedValueArrays = 14,  // {x0, dx, clusters of numbers}
    kSteppedRows = 15,         // {x0, dx, array of two dimensions}
    kIntensityChartRows = 16,
    kChartArray = 17,  // several new points
    kChartClusters = 18,
    kIntensityRows = 19,
    kChartRows = 20,
    kWaveform = 21,
    kWaveforms = 22,
    kChartWaveform = 23,
    kChartWaveforms = 24,
    kMagPhase = 26,  // mixed-signal graphs: {x0, dx, magnitudes, phases}
    kMagPhases = 27,
    kMagPhasePoints = 28,  // {x, magnitude, phase}
    kMagPhasePointArrays = 29,
    kPackedDigital = 30,  // digital and mixed-signal graphs: {x0, dx, bytes, bytes of a sample}
    kPackedDigitals = 31,
    kMaskedDigital = 32,  // {kPackedDigital, lines of each plot}
    kMaskedDigitals = 33,
    kDigitalTable = 34,
    kDigitalTables = 35,
    kDigitalWaveform = 36,
    kDigitalWaveforms = 37,
    kPicture = 38,
    kVariantPlots = 39,  // any data in a variant, whose type isn't known here
    kPlotGroup = 40,     // each element is classified by itself
};

// graphType: a GraphType. *type becomes that of the plotted element. checkMembers: every element of a mixed-signal
// graph's cluster must be something that it can show.
int32_t ClassifyPlotData(int32_t graphType, TDImpPtr* type, bool checkMembers = false);

// True for real numbers and integers, also with units, but not for enumerations and fixed-point numbers.
bool IsPlottableNumber(const TDImpPtr& type);
bool IsNumericArrayOfDims(const TDImpPtr& type, uint32_t dimensions);
bool IsTimestampArray(const TDImpPtr& type);
// True when each of the first count elements is a plottable number or a time stamp. Below 0: their types don't matter.
bool IsPointCluster(const TDImpPtr& cluster, int32_t count);
bool IsNumericCluster(const TDImpPtr& cluster, int32_t count);  // as IsPointCluster, but without time stamps
