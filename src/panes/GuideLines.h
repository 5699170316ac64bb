// Where panels are edited, lines through the edges of one object show that it follows its pane's size. For the UI
// thread.
#pragma once
#include "qxrt/Rectangles.h"

class Pane;

bool GetGuidedRect(const Pane* pane, Rect* r);  // of that object, in its own coordinates; false: there are no lines
void DrawGuideLines(const Pane* pane);          // in the coordinates of GetGuidedRect
// Has the lines around a rectangle drawn again, or taken away. Without a rectangle: where the object is now.
void InvalGrowObjLines(Pane* pane, const Rect* r = nullptr);
