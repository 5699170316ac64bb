// Draws the windows of panels, and sets the mouse cursor over them. For the UI thread.
#pragma once
#include "qxrt/Windows.h"

class ObjectHeap;

void DrawPanelWindow(const WEvent& event, ObjectHeap* heap);  // draws what weWindDraw says is out of date
// Keeps what a panel's window shows as it is, while a program changes much at once.
void DeferPanelDrawing(ObjectHeap* heap, bool defers);
void SetPanelCursor(WEvent* event, ObjectHeap* heap);  // for the object under the mouse
void ResetPanelCursor(ObjectHeap* heap);
void HighlightPanelWindow(ObjectHeap* heap);  // flashes the window, so that the user finds it
