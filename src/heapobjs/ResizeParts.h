// Places the parts that follow another part, after this has changed its place or size: see HowGrow.
// gPanelState.lastRect has the other part's previous bounds. For the UI thread.
#pragma once
#include "QXManager/Rectangles.h"
#include "heapobjs/Part.h"

// With a rectangle, gives it to the main part, and the others follow that. Without one, places the parts that follow
// those with this id. Answers a MgErr, or another code from a part.
uint32_t ResizeDDOParts(Grouper* grouper, const Rect* r, int32_t partID);

inline int16_t PinnedAdd16(int32_t a, int32_t b) {
    return Pinned(int64_t{a} + b);
}
// Places a rectangle whose reference changes from oldRef to newRef. True when its place or size changes.
bool AdjustRectForResize(const Rect& oldRef, const Rect& newRef, const Rect& r, Rect* out, uint32_t howGrow);
// The edges that a part follows if it keeps its distance. That depends on its place.
uint32_t KeepAwayFlags(const Part* part, const Rect& ref, const Rect& other);
uint32_t MoveOrSizePart(Part* part, const Rect& from, const Rect& to, int32_t changedPart);
uint32_t CentrePart(Part* part, const Rect& on);
bool AdjustKeepAway(Grouper* grouper, Part* part);  // moves a part back that has grown towards its target
// Resizes the main part in place of a part that follows its edges, after that part was resized. Answers the id of the
// part that has changed in the end; 0 on failure.
int32_t AdjustMaster(Grouper* grouper, int32_t partID);

int32_t ScaleCoordinate(int32_t oldExtent, int32_t newExtent, int32_t value);  // keeps the proportion
void SwapTextRecords(Part* a, Part* b);                                        // for two labels
Rect UnionOfPartRects(const Grouper* grouper);                                 // only of visible parts
