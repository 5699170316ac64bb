// Objects that blink are drawn as usual and highlighted in turn. For the UI thread.
#pragma once
#include "heapobjs/BasicObject.h"

// Elements of arrays never blink.
void SetObjBlink(BasicObject* object, bool on);
bool ObjIsBlinking(const BasicObject* object);
void PanelMayBlink(ObjectHeap* heap);  // it has been loaded or opened, with what was blinking
// The state to draw with: of an object that blinks kDrawAll is the one whose turn it is. See heapobjs/ObjectDrawing.h.
int32_t ObjBlinkDrawState(const BasicObject* object, int32_t state);

struct BlinkColors {
    uint32_t fore, back;  // of what is highlighted
};
BlinkColors GetBlinkColors();
