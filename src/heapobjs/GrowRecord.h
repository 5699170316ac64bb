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

// These are for PrepareGrow and GrowLimits.
void GrabHandlesPreventGrowing(GrowRecord& grow);
void GrabHandlesPreventGrowingExceptLabels(const BasicObject* object, GrowRecord& grow);
void MinSizeFromRect(GrowRecord& grow, const Rect* r, int16_t width, int16_t height);  // r: at least that, or null
void SetDiscreteHorizontalGrow(GrowRecord& grow);                                      // by whole pixels
void SetDiscreteGrow(GrowRecord& grow);
bool SetDefaultGrowPart(BasicObject* object, GrowRecord& grow, int32_t partID);  // whether it is another one now
bool GrowPartIs(const BasicObject* object, const BasicObject* growPart, int32_t partID);
// What the object's owners have to say: 1 at the outermost, 0 when they aren't to be asked.
uint32_t PassGrowInfoToOwner(BasicObject* object, uint32_t options, GrowRecord& grow, bool passUp);

// Which edges move: without any of these the right and the lower one.
enum GrowDirection : uint32_t {
    kGrowLeftEdge = 0x10,
    kGrowWidthAround = 0x30,
    kGrowTopEdge = 0x40,
    kGrowHeightAround = 0xC0,
};
// Moves the object's edges by the record's deltas, as far as it allows. The deltas become (0, 0, height, width) of what
// was granted. The output may be the rectangle itself.
void SizeObjectRect(Rect* out, const Rect& object, GrowRecord& grow, uint32_t direction);
// Gives the object its new place and size, and has it drawn there. Of a control it is its main part's. Reply bits.
uint32_t GrowObject(BasicObject* object, const Rect& r);
