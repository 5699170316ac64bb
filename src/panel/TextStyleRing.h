// The font button in the toolbar of a panel that is edited. It shows the font of the text that the user is editing, or
// else of new texts, and opens a dialog to change it. For the UI thread.
#pragma once
#include "heapobjs/Above.h"  // ShowNewTextStyle

void DrawTextStyleRing(ObjectHeap* heap, const Rect& band);
bool TextStyleRingMouseDown(ObjectHeap* heap, const Rect& band, const WEvent& event);
void InvalidateTextStyleRing(ObjectHeap* heap);  // called when the editing of a text begins or ends
