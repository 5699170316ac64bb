// The points of plots, in pixels of the panel.
#pragma once
#include "QXManager/Rectangles.h"
#include "graphs/GraphData.h"

MgErr SetPointCount(PlotData* plot, int32_t count);  // on a failure the points stay as they were
// Leaves out the points within straight runs. Gaps stay, with the points beside them.
MgErr CompactPointList(PlotData* plot);

// Tells which pixels have a point already: a byte for each pixel of the rectangle, row by row, 0 at first. Answers what
// the byte was; of points outside always 0.
uint8_t MarkPixelDrawn(uint8_t* map, const Point32& point, const Rect32& r);
void FramePolyline(const Rect& r);
