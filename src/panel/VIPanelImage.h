// Pictures of whole panels, whether or not their windows show. For the UI thread.
#pragma once
#include "qxrt/Images.h"

class BasicObject;
class ObjectHeap;
class VirtualInstrument;

struct PanelImageOptions {
    bool isWhole = false;  // false: only the part that the window shows
    int32_t depth = 24;    // bits: 1, 4, 8, 24 or 32; other values become 8
    // The largest size of the image, which keeps its proportions; 0: the panel's own size.
    int32_t width = 0, height = 0;
    bool isNeverEmpty = false;  // for VIs without a panel, makes a small empty image
};
// Makes an image, which belongs to the caller. Loads the panel if necessary.
MgErr GetVIPanelImage(VirtualInstrument& vi, const PanelImageOptions& options, int32_t* image);
// The part of a panel to draw, in the coordinates of its window: all of it, or what the window or the subpanel shows.
Rect GetPanelArea(const ObjectHeap* heap, bool isWhole);
// Draws such a part, with its background, into that rectangle of the current window or image.
void DrawPanelInto(const Rect& r, BasicObject* panel, bool isWhole);
