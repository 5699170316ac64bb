// In the toolbar of a panel that is edited: the font of the text that the user is editing, or of new ones. A click
// opens the dialog for that. For the UI thread.
#pragma once
#include "heapobjs/Above.h"  // ShowNewTextStyle

void DrawTextStyleRing(ObjectHeap* heap, const Rect& band);
bool TextStyleRingMouseDown(ObjectHeap* heap, const Rect& band, const WEvent& event);
void InvalidateTextStyleRing(ObjectHeap* heap);  // another text is being edited there, or none
