// Having parts of panels drawn again. Rectangles have the coordinates of the object that is being updated (oUpdate sees
// to that), or else those of the panel's root. For the UI thread.
#pragma once
#include "heapobjs/OHExtension.h"  // InvalObj

void InvalFrame(ObjectHeap* heap, const Rect* r, int16_t width);  // only a strip along the inside
// A rectangle that the user draws from the anchor: what changes when its other corner moves.
void InvalRectDelta(ObjectHeap* heap, Point anchor, Point oldCorner, Point newCorner);
bool PanelDrawingSuspended(const ObjectHeap* heap);  // of it or of a panel that shows it
