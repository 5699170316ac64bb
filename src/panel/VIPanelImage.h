// Pictures of whole panels, whether or not their windows show. For the UI thread.
#pragma once
#include "qxrt/Images.h"

class BasicObject;
class VirtualInstrument;

struct PanelImageOptions {
    bool isWhole = false;  // else what the window shows
    int32_t depth = 24;    // 1, 4, 8, 24 or 32; others become 8
    // It is made as large as fits in there; 0: as the panel is.
    int32_t width = 0, height = 0;
    bool isNeverEmpty = false;  // one without a panel shows a small piece of nothing
};
// The image is the caller's. The panel is loaded when it has to be.
MgErr GetVIPanelImage(VirtualInstrument& vi, const PanelImageOptions& options, int32_t* image);
// What is drawn on now gets all of the panel, on its background in this rectangle.
void DrawPanelInto(const Rect& r, BasicObject* panel);
