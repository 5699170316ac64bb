// What can be said of an object that the user wants to resize: which of its parts grows, and how far. The object fills
// it in, and each of its owners may narrow it.
#pragma once
#include "heapobjs/BasicObject.h"

struct GrowRecord {
    enum Modifiers : uint16_t {
        kDiscreteHorizontal = 0x1,
        kDiscreteVertical = 0x2,
        kKeepAspect = 0x8,
        kNoVertical = 0x10,
        kNoHorizontal = 0x20,
    };
    Rect newBounds;  // in the window's coordinates, after it was resized
    Rect deltas;     // by which the edges are to move, and then have
    BasicObject* growPart;
    Rect handlesArea;  // empty when it cannot grow
    int16_t minHeight, minWidth, maxHeight, maxWidth;
    int16_t verticalStep, horizontalStep;
    uint32_t growable;  // 0: not at all
    int16_t handle;     // the grab handle that is dragged; -1 for none
    uint16_t modifiers;
};

void GrabHandlesPreventGrowing(GrowRecord& grow);
// What the object's owners have to say: 1 at the outermost, 0 when they aren't to be asked.
uint32_t PassGrowInfoToOwner(BasicObject* object, uint32_t options, GrowRecord& grow, bool passUp);
