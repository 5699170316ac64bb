// Draws digital plots: a line at the top of the row while the line is high, at its bottom while it is low, and for a
// bus both, which cross where its value changes, with the value between them.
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

// What mBits of a plot say of its trace.
struct DigitalLook {
    explicit DigitalLook(const PlotData& plot)
        : edges(plot.mBits >> 1 & 7), alignment(plot.mBits >> 4 & 7), trace(plot.mBits >> 7 & 7) {}
    int32_t edges;      // 0: upright, others slanted, for buses
    int32_t alignment;  // where a sample begins: 0 one sample earlier, 1 half of one, others at its x
    int32_t trace;      // 1 low lines are thick, 2 high ones, 3 all, or dashed
};

double DigitalRowHeight(const ScaleMap& yScale);  // in pixels; 0 when there is none
Point32 DigitSize();                              // of a digit in the font of values

// A bus of the graph's list, in its own row.
void RenderDigitalBus(StdGraph* graph, int32_t bus, GraphTypeObject& plots);
