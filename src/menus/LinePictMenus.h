// Menus whose items are pictures, such as line styles. For the UI thread.
#pragma once
#include <functional>

#include "menus/Menus.h"

// Draws an item into the rectangle; items count from 1.
using MenuPicture = std::function<void(int32_t item, const Rect& r, uint32_t color)>;
MgErr NewPictureMenu(BaseMenu** out, int32_t menuID, int32_t items, int32_t width, const MenuPicture& picture);

// Item n stands for line style or width n - 1; see PenState.
MgErr NewLineStylePictMenu(int32_t menuID, BaseMenu** out);
MgErr NewLineWidthPictMenu(int32_t menuID, BaseMenu** out);
