// The menus of font families, sizes and styles: they show the fonts of the selected text, and change them. For the UI
// thread.
#pragma once
#include "QXManager/Fonts.h"

class BaseMenu;
struct TextRecord;

// What all of the selected text has in common.
struct FontMenuSummary {
    bool isOneFont, hasName, hasSize, hasWeight;
    int32_t family, sizeItem;  // the marked items, from 0; -1: none
    uint8_t name[256];         // name of the first font in the text; size and weight are also its
    int32_t size, weight;
    uint32_t styles;  // the FontStyle bits that all of the text has
};

// Fills the menus and marks their items; each menu may be null, and so may out. The families go behind the font menu's
// fixed items. The marks are for the text, or for the font when text is null; with neither (font -1) nothing is marked.
MgErr TSetupFontMenus(BaseMenu* fonts, int32_t fixedItems, BaseMenu* sizes, BaseMenu* styles, TextRecord* text,
                      int32_t font, FontMenuSummary* out);
// Turns the user's choice into a font and FontChangeBits, which say what to take from it: the arguments of TSetFont.
// The caller disposes of the font.
MgErr TProcessMenus(BaseMenu* fonts, BaseMenu* sizes, BaseMenu* styles, int32_t menuID, int32_t item, int32_t* font,
                    uint16_t* change);
