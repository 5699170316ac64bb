// How much room the panes of a panel need, and how it is shared out. For the UI thread.
#pragma once
#include "heapobjs/BasicObject.h"

// a splitter bar is being moved: areas don't keep their sizes
extern bool gBarIsMoving;

class Pane;

struct SizeLimits {
    Point minimum = {}, maximum = {INT16_MAX, INT16_MAX};
};
// The limits of a pane, or of everything that a splitter bar divides. keepsSizing: areas that keep their size can't
// change it.
SizeLimits PaneHierCalcSizeRestrictions(BasicObject* object, bool keepsSizing);
BasicObject* GetPaneGrowObject(const Pane* pane);  // the object that follows the pane's size; null for none
// The least size that the program has set, with room for the bars, or what the panes need when that is more.
Point LeastPanelSize(ObjectHeap* heap, const SizeLimits& limits);
void UpdatePanelWindowLimits(ObjectHeap* heap);  // limits what the user can make of the window

void ResizePanelWindow(ObjectHeap* heap, int32_t wider, int32_t higher);  // the window's corner stays

// Shows or hides the bars of the panel that depend on whether its program runs. Call it before the window opens, too.
void UpdatePanelScrollbars(ObjectHeap* heap);
