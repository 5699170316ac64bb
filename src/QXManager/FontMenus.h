// The menus of font families, sizes and styles: they show what the selected text has, and say what to change. For the
// UI thread.
#pragma once
#include "QXManager/Fonts.h"

class BaseMenu;
struct TextRecord;

// What all of the selected text has in common.
struct FontMenuSummary {
    bool isOneFont, hasName, hasSize, hasWeight;
    int32_t family, sizeItem;  // which items are marked, from 0; -1: none
    uint8_t name[256];         // of the first font, as the next two
    int32_t size, weight;
    uint32_t styles;  // FontStyle bits that all of it has
};

// Fills the menus and marks their items; each menu may be null, and so may out. The families go behind the font menu's
// fixed items. Without a text the font counts; with neither (-1) nothing is marked.
MgErr TSetupFontMenus(BaseMenu* fonts, int32_t fixedItems, BaseMenu* sizes, BaseMenu* styles, TextRecord* text,
                      int32_t font, FontMenuSummary* out);
// The user's choice as a font and what to take from it (FontChangeBits), for TSetFont. The font is the caller's to
// dispose of.
MgErr TProcessMenus(BaseMenu* fonts, BaseMenu* sizes, BaseMenu* styles, int32_t menuID, int32_t item, int32_t* font,
                    uint16_t* change);
