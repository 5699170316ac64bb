// What a panel's window shows, and the pointer over it. For the UI thread.
#pragma once
#include "qxrt/Windows.h"

class ObjectHeap;

void DrawPanelWindow(const WEvent& event, ObjectHeap* heap);  // what weWindDraw says is out of date
void SetPanelCursor(WEvent* event, ObjectHeap* heap);         // for where the mouse has moved, or rests
void ResetPanelCursor(ObjectHeap* heap);
void HighlightPanelWindow(ObjectHeap* heap);  // flashes it, for the user to find it
