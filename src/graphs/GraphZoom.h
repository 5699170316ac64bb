// Changes the ranges of a graph's scales, as the tools of its palette do.
#pragma once
#include "QXManager/Rectangles.h"

class StdGraph;

enum GraphTool : int32_t {
    kOperateTool = 0,
    kPanTool = 1,
    kZoomToRectTool = 2,
    kZoomXTool = 3,
    kZoomYTool = 4,
    kFitTool = 5,  // not a tool: fits the scales to the data, once
    kZoomInTool = 6,
    kZoomOutTool = 7,
};
bool SetGraphTool(StdGraph* graph, int32_t tool);  // false for kFitTool and for unknown numbers
// Fits all x and y scales, once. byUser: programs get events. Answers reply bits.
uint32_t FitGraphScales(StdGraph* graph, bool byUser);

// Points are in pixels. The y scales of the given plot area change, and all x scales.
MgErr ZoomGraphToRect(StdGraph* graph, Point first, Point second, int32_t plotArea);
// Zooms by a tenth of the range on each side of the point.
constexpr uint32_t kZoomsTheOtherWay = 0x2;  // a modifier key
MgErr ZoomGraphAtPoint(StdGraph* graph, Point point, uint32_t modifiers, int32_t plotArea);
MgErr ShiftGraphScales(StdGraph* graph, int32_t dh, int32_t dv, int32_t plotArea);  // dh, dv: pixels
// Drawing the new corner again removes the rectangle.
void DrawZoomFeedback(Point anchor, Point oldCorner, Point newCorner);
Point ClampPointToRect(Point point, const Rect& r, bool withEdges);

// While the mouse is held outside of a plot area, its scales scroll. They are faster when the mouse is farther away.
struct ScaleScroll {
    bool active = false;
    uint32_t nextMs = 0;  // the time of the next step, as of MilliSecs()
};
struct AutoScrollOptions {
    bool fromCentre = false, x = true, y = true, redraw = true;
};
MgErr AutoScrollScales(StdGraph* graph, int32_t plotArea, Point32 mouse, ScaleScroll* state,
                       const AutoScrollOptions& options, Point32* scrolled);
