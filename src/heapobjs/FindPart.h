// Finds the parts of objects by their roles, and answers common questions about them.
#pragma once
#include "heapobjs/Part.h"

constexpr int32_t kHighestOrder = 0x7FFFFFFF, kEveryOrder = -1;

// Null when there is none. partID 0 finds the object's main part: the last one that follows no other.
Part* FindPart(const BasicObject* object, int32_t partID, int32_t partOrder = 0);
// Shows or hides a part; 1 when any part has changed. kEveryOrder: all parts with that id.
bool ShowHidePart(BasicObject* object, int32_t partID, bool show, int32_t partOrder = kEveryOrder, bool redraw = true);
// True when all parts with that id are hidden, or there is none.
bool PartIsHidden(const BasicObject* object, int32_t partID);
// Gets a part's rectangle. Leaves *out unchanged when there is no such part.
void GetPartRect(BasicObject* object, int32_t partID, Rect* out, int32_t selector);
bool HasAttachedPart(const Grouper* owner, int32_t partID);  // whether any part follows it
// Counts the parts of a plain grouper; deep: also those of groupers inside.
int32_t CountParts(const BasicObject* object, bool deep);

// The smallest size that a part may get without others, which follow it, losing their places. corner: the corner that
// the user drags; bit 1: a lower one, bit 2: one on the right.
PackedPoint MinSizeForAttachedParts(const Grouper* owner, const Part* resized, const Rect& proposed, int32_t corner);

// Makes room for the radix in a numeric's text before the radix is shown, and takes that room back before it is hidden.
void ShiftTextForRadix(Grouper* numeric, const Part* radix, int32_t textPart);
// Shows the item list of a combo box, or else the button that opens it. True when anything has changed.
bool ShowHideComboParts(Grouper* combo, bool showsList);
