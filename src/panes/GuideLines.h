// Where panels are edited, lines through the edges of the object that follows its pane's size show it. For the UI
// thread.
#pragma once
#include "qxrt/Rectangles.h"

class Pane;

bool GetGuidedRect(const Pane* pane, Rect* r);  // of that object, in its own coordinates; false: there are no lines
void DrawGuideLines(const Pane* pane);          // in those coordinates
// They are to be drawn again, or no more. Without a rectangle: where the object is now.
void InvalGrowObjLines(Pane* pane, const Rect* r = nullptr);
