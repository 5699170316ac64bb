// What the rest of the panel's code asks of objects: above all their parts, by their roles.
#pragma once
#include "heapobjs/Part.h"

constexpr int32_t kHighestOrder = 0x7FFFFFFF, kEveryOrder = -1;

// Null when there is none. Part id 0 is the part behind the others that follows none: the object's main one.
Part* FindPart(const BasicObject* object, int32_t partID, int32_t partOrder = 0);
// 1 when at least one part has changed. kEveryOrder: all with that id.
bool ShowHidePart(BasicObject* object, int32_t partID, bool show, int32_t partOrder = kEveryOrder, bool redraw = true);
bool PartIsHidden(const BasicObject* object, int32_t partID);  // all with that id are, or there is none
void GetPartRect(BasicObject* object, int32_t partID, Rect* out, int32_t selector);  // unchanged without the part
bool HasAttachedPart(const Grouper* owner, int32_t partID);                          // whether a part follows it
int32_t CountParts(const BasicObject* object, bool deep);  // of a plain grouper; deep: in groupers within it too

// The smallest size that a part may get, so that what follows it keeps its place. corner: the one that is dragged, with
// bit 1 a lower one, with bit 2 one on the right.
PackedPoint MinSizeForAttachedParts(const Grouper* owner, const Part* resized, const Rect& proposed, int32_t corner);

// A numeric's text makes room for its radix before that shows, and takes its room before it hides.
void ShiftTextForRadix(Grouper* numeric, const Part* radix, int32_t textPart);
// The item list of a combo box, or the button that opens one. Whether anything has changed.
bool ShowHideComboParts(Grouper* combo, bool showsList);
