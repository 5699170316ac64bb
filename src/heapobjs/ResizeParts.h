// How the parts of an object follow one that has changed its place or size: see HowGrow. gPanelState.lastRect is where
// that one was before. For the UI thread.
#pragma once
#include "QXManager/Rectangles.h"
#include "heapobjs/Part.h"

// With a rectangle: the main part follows it, and the others follow that one. Without: the parts that are attached to
// those with this id follow them. MgErr or another answer of a part.
uint32_t ResizeDDOParts(Grouper* grouper, const Rect* r, int32_t partID);

inline int16_t PinnedAdd16(int32_t a, int32_t b) {
    return Pinned(int64_t{a} + b);
}
// Where something gets whose reference changes from one rectangle to another. Whether that is another place.
bool AdjustRectForResize(const Rect& oldRef, const Rect& newRef, const Rect& r, Rect* out, uint32_t howGrow);
// A part that keeps its distance chooses by its place which edges it follows.
uint32_t KeepAwayFlags(const Part* part, const Rect& ref, const Rect& other);
uint32_t MoveOrSizePart(Part* part, const Rect& from, const Rect& to, int32_t changedPart);
uint32_t CentrePart(Part* part, const Rect& on);
bool AdjustKeepAway(Grouper* grouper, Part* part);  // a part that grew towards its target goes back
// A part that follows the main one with its edges has been resized: that one is, instead. The id of the part that has
// changed in the end; 0 when it failed.
int32_t AdjustMaster(Grouper* grouper, int32_t partID);

int32_t ScaleCoordinate(int32_t oldExtent, int32_t newExtent, int32_t value);  // to the same proportion
void SwapTextRecords(Part* a, Part* b);                                        // of two labels
Rect UnionOfPartRects(const Grouper* grouper);                                 // of those that show
