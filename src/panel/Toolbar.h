// The band with the buttons that run, pause and stop a program, above its panel. Where it lies: panel/WindowAreas.h.
// For the UI thread.
#pragma once
#include "qxrt/Windows.h"

class ObjectHeap;

bool ToolbarWorksWhileHeld(ObjectHeap* heap, Point where);  // a button there stops a program that holds its panel
void DrawToolbar(ObjectHeap* heap, const Rect& toolbar);
void DrawIconPane(ObjectHeap* heap, const Rect& pane, const Rect& icon);  // beside it, with the VI's icon
bool ToolbarMouseDown(ObjectHeap* heap, const WEvent& event);             // until the button is up
