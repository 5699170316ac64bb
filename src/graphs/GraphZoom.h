// Other ranges for the scales of a graph, as the tools of its palette give them.
#pragma once
#include "QXManager/Rectangles.h"

class StdGraph;

enum GraphTool : int32_t {
    kOperateTool = 0,
    kPanTool = 1,
    kZoomToRectTool = 2,
    kZoomXTool = 3,
    kZoomYTool = 4,
    kFitTool = 5,  // no tool: the scales fit the data, once
    kZoomInTool = 6,
    kZoomOutTool = 7,
};
bool SetGraphTool(StdGraph* graph, int32_t tool);       // false for kFitTool, and for what is none
uint32_t FitGraphScales(StdGraph* graph, bool byUser);  // all x and y scales, once; reply bits. Programs hear of users

// Points are pixels. plotArea: whose y scales change; the x scales are those of all.
MgErr ZoomGraphToRect(StdGraph* graph, Point first, Point second, int32_t plotArea);
// By a tenth of what lies on each side of the point.
constexpr uint32_t kZoomsTheOtherWay = 0x2;  // a modifier
MgErr ZoomGraphAtPoint(StdGraph* graph, Point point, uint32_t modifiers, int32_t plotArea);
MgErr ShiftGraphScales(StdGraph* graph, int32_t dh, int32_t dv, int32_t plotArea);  // as many pixels of values
void DrawZoomFeedback(Point anchor, Point oldCorner, Point newCorner);              // drawing it again removes it
Point ClampPointToRect(Point point, const Rect& r, bool withEdges);

// While the mouse is held outside a plot area its scales move, the faster the further away it is.
struct ScaleScroll {
    bool active = false;
    uint32_t nextMs = 0;  // a MilliSecs() tick
};
struct AutoScrollOptions {
    bool fromCentre = false, x = true, y = true, redraw = true;
};
MgErr AutoScrollScales(StdGraph* graph, int32_t plotArea, Point32 mouse, ScaleScroll* state,
                       const AutoScrollOptions& options, Point32* scrolled);
