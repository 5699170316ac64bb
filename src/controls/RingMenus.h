// The menus of rings, from which the user chooses an item. For the UI thread.
#pragma once
#include <string_view>

#include "qxrt/Strings.h"

class BaseMenu;
class StdRing;

// A menu of the first texts, with a check mark at one of them (-1: none). Null when there is no memory.
BaseMenu* BuildRingMenu(CPStrHandle texts, int32_t count, int32_t checked, bool slides);
// Adds a text as it is, but with spaces for line breaks.
MgErr AppendTextItem(BaseMenu* menu, std::string_view text, bool checked);
// Opens the menu, and answers the number of the chosen item from 0; count: the user wants to type another value; -1:
// nothing. The ring may have gone meanwhile.
int32_t RingPopUp(StdRing* ring, int32_t count, int32_t checked, bool fromArrow);
