// Marks areas of panels for drawing. Rectangles have the coordinates of the object that is being updated, which oUpdate
// sets, or else those of the panel's root. For the UI thread.
#pragma once
#include "heapobjs/OHExtension.h"  // InvalObj

void InvalFrame(ObjectHeap* heap, const Rect* r, int16_t width);  // marks only a strip along the rectangle's inside
// Marks the difference between two rectangles that have the anchor as a corner, while the user draws a rectangle.
void InvalRectDelta(ObjectHeap* heap, Point anchor, Point oldCorner, Point newCorner);
constexpr uint32_t kPanelDrawingWaits = 0x4000000;   // a flag of the panel's root: see DeferPanelDrawing
bool PanelDrawingSuspended(const ObjectHeap* heap);  // also true while a panel that shows this one is suspended
