// Describes how the user can resize an object: which of its parts grows, and how far. The object fills it in, and each
// of its owners may narrow it.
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
    Rect newBounds;  // the new place in the window's coordinates; set by the resize
    Rect deltas;     // by how much the edges are to move; afterwards, by how much they have
    BasicObject* growPart;
    Rect handlesArea;  // empty when the object can't grow
    int16_t minHeight, minWidth, maxHeight, maxWidth;
    int16_t verticalStep, horizontalStep;
    uint32_t growable;  // 0: the object can't grow
    int16_t handle;     // the dragged grab handle; -1 for none
    uint16_t modifiers;
};

// Functions for PrepareGrow and GrowLimits.
void GrabHandlesPreventGrowing(GrowRecord& grow);
void GrabHandlesPreventGrowingExceptLabels(const BasicObject* object, GrowRecord& grow);
// Sets the least size. The rectangle's size is a minimum, too, unless it is null.
void MinSizeFromRect(GrowRecord& grow, const Rect* r, int16_t width, int16_t height);
// Makes the width change by whole pixels.
void SetDiscreteHorizontalGrow(GrowRecord& grow);
void SetDiscreteGrow(GrowRecord& grow);
// Lets the part with this id grow. True when another one grew before.
bool SetDefaultGrowPart(BasicObject* object, GrowRecord& grow, int32_t partID);
bool GrowPartIs(const BasicObject* object, const BasicObject* growPart, int32_t partID);
// Asks the object's owners for their limits. 1 for an outermost object, 0 when passUp is false.
uint32_t PassGrowInfoToOwner(BasicObject* object, uint32_t options, GrowRecord& grow, bool passUp);

// The edges that move. Without any of these bits, the right and the lower edge do.
enum GrowDirection : uint32_t {
    kGrowLeftEdge = 0x10,
    kGrowWidthAround = 0x30,
    kGrowTopEdge = 0x40,
    kGrowHeightAround = 0xC0,
};
// Moves the object's edges by the record's deltas, as far as the record allows. The deltas become (0, 0, height, width)
// of the actual change. The output may be the object's rectangle.
void SizeObjectRect(Rect* out, const Rect& object, GrowRecord& grow, uint32_t direction);
// Gives the object its new place and size, and redraws it. For a control, the rectangle is that of its main part.
// Answers reply bits.
uint32_t GrowObject(BasicObject* object, const Rect& r);
