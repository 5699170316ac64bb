// Pictures and pages of whole panels: all objects show, also those that the window doesn't, and no scroll bars. Only
// panels that aren't split have such a picture. For the UI thread.
#pragma once
#include "qxrt/Rectangles.h"

class ObjectHeap;
class Pane;

// The area of the panel with all its objects, in the panel's coordinates; empty when it is split.
Rect GetWholePaneRect(const ObjectHeap* heap);
extern const Pane* gWholePane;  // is being drawn as a whole; null: none is
