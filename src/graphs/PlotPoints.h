// The points of plots, in pixels of the panel.
#pragma once
#include "QXManager/Rectangles.h"
#include "graphs/GraphData.h"

MgErr SetPointCount(PlotData* plot, int32_t count);  // after a failure the points are unchanged
// Removes the points within straight runs. Gaps stay, and so do the points beside them.
MgErr CompactPointList(PlotData* plot);

// Notes that a pixel has a point, and answers what its byte was before. map: a byte for each pixel of the rectangle,
// row by row, 0 at first. Always 0 for points outside.
uint8_t MarkPixelDrawn(uint8_t* map, const Point32& point, const Rect32& r);
void FramePolyline(const Rect& r);
