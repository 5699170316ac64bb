// The line from point to point of a plot, as its interpolation says.
#pragma once
#include <vector>

#include "graphs/ScaleMap.h"

enum PlotInterpolation : uint8_t {
    kPointsOnly = 0,
    kVerticalFirst = 1,
    kStraight = 2,
    kHorizontalFirst = 3,
    kStepInMiddleOfX = 4,
    kStepInMiddleOfY = 5,
};
constexpr bool HasSteps(uint8_t interp) {
    return interp != kPointsOnly && interp != kStraight && interp <= kStepInMiddleOfY;
}
inline bool IsGap(const Point32& point) {
    return point.v == gapMarker || point.h == gapMarker;
}
int32_t RunLengthToGap(const Point32* points, int32_t count);
// Appends the corners of the line through points 0 to count - 1. The points before and behind these, if there are any,
// affect where steps lie.
void AppendRun(std::vector<Point32>* out, const Point32* points, int32_t count, uint8_t interp, bool backward = false);

// While it lives, a white plot is drawn black on paper.
class PrintPlotColour {
public:
    explicit PrintPlotColour(uint32_t* color);
    ~PrintPlotColour();
    PrintPlotColour(const PrintPlotColour&) = delete;
    PrintPlotColour& operator=(const PrintPlotColour&) = delete;

private:
    uint32_t* const m_color;
    const uint32_t m_saved;
};

// While it lives and the port is a printed page, pixels have the size of the printer's. Plots are mapped for this size.
class PrinterResolution {
public:
    PrinterResolution();
    ~PrinterResolution();
    PrinterResolution(const PrinterResolution&) = delete;
    PrinterResolution& operator=(const PrinterResolution&) = delete;

private:
    const bool m_isSet;
};

void SelectPlotPen(uint32_t color, int32_t width, int32_t style);  // the pen is solid, and fills by winding
