// How much room the panes of a panel need, and how it is shared out. For the UI thread.
#pragma once
#include "heapobjs/BasicObject.h"

// While a splitter bar moves: areas don't keep their sizes.
extern bool gBarIsMoving;

class Pane;

struct SizeLimits {
    Point minimum = {}, maximum = {INT16_MAX, INT16_MAX};
};
// Of a pane, or of all that a splitter bar divides. keepsSizing: areas that keep their size can't change it.
SizeLimits PaneHierCalcSizeRestrictions(BasicObject* object, bool keepsSizing);
BasicObject* GetPaneGrowObject(const Pane* pane);  // the control that follows its size; null for none
// What the program has set, with room for the bars that show, or what the panes need when that is more.
Point LeastPanelSize(ObjectHeap* heap, const SizeLimits& limits);
void UpdatePanelWindowLimits(ObjectHeap* heap);  // of what the user can make of it

void ResizePanelWindow(ObjectHeap* heap, int32_t wider, int32_t higher);  // an open one, with its corner in its place

// Those of its panel's windows that show and hide with the run of its program; before the window opens, too.
void UpdatePanelScrollbars(ObjectHeap* heap);
