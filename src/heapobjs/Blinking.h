// Objects that blink are drawn as usual and highlighted in turn. For the UI thread.
#pragma once
#include "heapobjs/BasicObject.h"

// Starts or ends an object's blinking. Elements of arrays never blink.
void SetObjBlink(BasicObject* object, bool on);
bool ObjIsBlinking(const BasicObject* object);
void PanelMayBlink(ObjectHeap* heap);  // call it for a panel that was loaded or opened
// The state in which to draw an object: kDrawAll becomes the highlighted state while a blinking object is highlighted.
// See heapobjs/ObjectDrawing.h.
int32_t ObjBlinkDrawState(const BasicObject* object, int32_t state);

struct BlinkColors {
    uint32_t fore, back;  // the colours of highlighted objects
};
BlinkColors GetBlinkColors();
