// Draws digital plots. A high line is drawn at the top of the row, a low one at its bottom. A bus has both lines, which
// cross where its value changes, and its value is written between them.
#pragma once
#include "graphs/DigitalPlotTypes.h"
#include "graphs/ScaleMap.h"

enum class DigitalLevel : uint8_t {
    Low = 0,
    Floating = 1,
    Unknown = 2,
    High = 3,
    Bus = 4,
    Zero = 5,
    One = 6,
    Mixed = 7
};
constexpr bool IsLowLevel(DigitalLevel level) {
    return level == DigitalLevel::Low || level == DigitalLevel::Zero;
}
constexpr bool IsHighLevel(DigitalLevel level) {
    return level == DigitalLevel::High || level == DigitalLevel::One;
}
DigitalLevel ClassifyDigitalLevel(const uint8_t* states, int32_t count);
DigitalLevel ClassifyDigitalLevel(const DigitalSamples& samples, int32_t sample);

// The part of a plot's mBits that describes its trace.
struct DigitalLook {
    explicit DigitalLook(const PlotData& plot)
        : edges(plot.mBits >> 1 & 7), alignment(plot.mBits >> 4 & 7), trace(plot.mBits >> 7 & 7) {}
    int32_t edges;      // 0: upright edges; other values: slanted ones, for buses
    int32_t alignment;  // where a sample begins: 0 one sample before its x, 1 half a sample before, others at its x
    int32_t trace;      // thick lines: 1 the low ones, 2 the high ones, 3 all; with slanted edges 3 is dashed
};

double DigitalRowHeight(const ScaleMap& yScale);  // in pixels; 0 when rows have no height
Point32 DigitSize();                              // the size of a digit in the font of values

// Draws a bus of the graph's list in its own row.
void RenderDigitalBus(StdGraph* graph, int32_t bus, GraphTypeObject& plots);
