// The menus of rings, from which the user chooses an item. For the UI thread.
#pragma once
#include <string_view>

#include "qxrt/Strings.h"

class BaseMenu;
class StdRing;

// Of the first so many texts, with a check mark at one of them (-1: none). Null when there is no memory.
BaseMenu* BuildRingMenu(CPStrHandle texts, int32_t count, int32_t checked, bool slides);
// With a text as it is, but for what breaks lines.
MgErr AppendTextItem(BaseMenu* menu, std::string_view text, bool checked);
// The item that was chosen, from 0: count is that for other values, -1: none. The ring may have gone meanwhile.
int32_t RingPopUp(StdRing* ring, int32_t count, int32_t checked, bool fromArrow);
