/*
 * Fills the family, size and style menus from the fonts of a text and turns a chosen item back
 * into a font. TSetupFontMenus has Summarize fold the fonts of the selected runs into one Summary;
 * the fill functions read it, and those for families and sizes note the marked item in it.
 * TProcessMenus doesn't see that summary but relies on the layout that filling leaves: the size
 * menu ends with Smaller and Larger, and the style menu follows kStyleItems. So the menus must be
 * filled before a choice is processed.
 */
#include "QXManager/FontMenus.h"

#include <algorithm>
#include <string>
#include <vector>

#include "QXManager/FontsPriv.h"
#include "QXManager/TextRecord.h"
#include "menus/MenuItems.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "windows/Input.h"

namespace {

enum StyleItem : int32_t { kPlainItem = 1, kBoldItem = 2 };
// The order of the rows is the order in the menu, and TProcessMenus takes row item - 1. Plain and
// Bold must stay first to agree with StyleItem; their style is 0 because they stand for weights.
constexpr struct {
    int32_t text;  // number of the item's text among the application's texts
    const char* name;
    uint16_t style;
} kStyleItems[] = {{7, "Plain", 0},
                   {8, "Bold", 0},
                   {9, "Italic", kItalic},
                   {10, "Underline", kUnderline},
                   {12, "Strikeout", kStrikeout},
                   {11, "Outline", kOutline}};
constexpr int32_t kSmallerText = 5, kLargerText = 6;

struct Summary : FontMenuSummary {
    uint16_t anyStyles = 0, applicable = kPublicStyles;
    int32_t font = -1;  // the first font of the selection

    void Add(int32_t other) {
        uint8_t otherName[256];
        int16_t otherSize, otherWeight;
        uint16_t otherStyle;
        TGetFontInfo(other, otherName, &otherSize, &otherStyle, &otherWeight);
        // The first font sets the values, and later fonts can only take the has... flags away.
        if (font < 0) {
            font = other;
            PStrCpy(name, otherName);
            size = otherSize;
            weight = otherWeight;
            styles = kPublicStyles;
            isOneFont = hasName = hasSize = hasWeight = true;
        }
        isOneFont &= font == other;
        hasName &= PStrEqual(name, otherName) != 0;
        hasSize &= size == otherSize;
        hasWeight &= weight == otherWeight;
        // For one italic and underlined font and one underlined font, styles keeps the underline
        // alone, while anyStyles has both bits.
        styles &= otherStyle;
        anyStyles |= otherStyle & kPublicStyles;
        applicable &= TGetApplicableStyles(other);
    }
};
Summary Summarize(TextRecord* text, int32_t font) {
    Summary all = {};
    all.family = all.sizeItem = -1;
    int32_t start = 0, end = 0;
    const bool hasRuns = text && TGetSelection(text, &start, &end) && TGetRunCount(text);
    for (int32_t i = 0; hasRuns && i < TGetRunCount(text); i++) {
        int32_t runFont, from, to;
        TGetRun(text, i, &runFont, nullptr, &from, &to);
        // A run that merely touches the selection doesn't count: the run 5 to 10 is outside the
        // selection 10 to 12. An insertion point between two runs meets neither, and the text's
        // own font is used below.
        if (from < end && to > start) all.Add(runFont);
    }
    if (text && all.font < 0) font = TGetFont(text);
    if (all.font < 0 && font >= 0) all.Add(font);
    // Without a font the flags stay false, so nothing gets marked; size and applicable styles
    // still have usable values.
    if (all.font < 0) {
        constexpr int32_t kStandardSize = 12;
        all.size = kStandardSize;
        all.applicable = TGetApplicableStyles(gStandardFonts.application);
    }
    return all;
}

MgErr Append(BaseMenu* menu, ConstPStr name, int32_t behind = kLastMenuItem) {
    BaseMenuItem* item;
    const MgErr err = NewListMenuItem(&item, name);
    return err ? err : MenuInsertItem(menu, item, behind);
}
// Adds a font's name as it is: the two characters in front of it keep the menu from taking it for markup.
MgErr AppendName(BaseMenu* menu, ConstPStr name, int32_t behind) {
    // This is a Pascal string: the length 2, then the two characters.
    uint8_t marked[256] = {2, '_', '_'};
    PStrCat(marked, name);
    return Append(menu, marked, behind);
}

MgErr FillFontMenu(BaseMenu* menu, int32_t fixedItems, Summary* all) {
    const AutoDSHandle<CPStrHandle> families(reinterpret_cast<CPStrHandle>(DSNewHClr(sizeof(int32_t))));
    if (!families) return kErrNoMemory;
    // The menu may have fewer items than the caller says; positions below would then point behind
    // its end.
    fixedItems = std::min(fixedItems, MenuCountItems(menu));
    const int32_t count = TGetFontFamilies(families.Get());
    while (MenuCountItems(menu) > fixedItems) MenuDeleteItem(menu, kLastMenuItem);  // families of the last time
    for (int32_t i = 0; i < count; i++) {
        uint8_t family[256];
        PStrCpy(family, CPStrIndex(families.Get(), i));
        // Items count from 1. With two fixed items, the first family is item 3 and goes in behind
        // item 2.
        const int32_t position = fixedItems + i + 1;
        if (const MgErr err = AppendName(menu, family, position - 1)) return err;
        if (all->hasName && PStrEqual(family, all->name)) {
            MenuCheckItem(menu, position, true);
            all->family = i;
        }
        // Greys out a family that lacks the present size, weight and slant. With several fonts
        // there is no single one to compare with.
        if (all->isOneFont && !FamilyHasFontLike(family, all->font)) MenuDisableItem(menu, position);
    }
    return kErrNone;
}

MgErr FillSizeMenu(BaseMenu* menu, Summary* all) {
    MenuDeleteAllItems(menu);
    // Sizes belong to one family, so a mixed selection gets just Smaller and Larger.
    if (all->isOneFont) {
        const AutoDSHandle<CPStrHandle> sizes(reinterpret_cast<CPStrHandle>(DSNewHClr(sizeof(int32_t))));
        if (!sizes) return kErrNoMemory;
        const int32_t count = TGetFontSizes(all->font, sizes.Get());
        uint8_t present[256];
        CToPStr(std::to_string(all->size).c_str(), present);
        for (int32_t i = 0; i < count; i++) {
            uint8_t size[256];
            PStrCpy(size, CPStrIndex(sizes.Get(), i));
            if (const MgErr err = Append(menu, size)) return err;
            // The texts are compared, so a family of free size, listed as "0", doesn't get its
            // present size marked.
            if (!all->hasSize || !PStrEqual(size, present)) continue;
            MenuCheckItem(menu, i + 1, true);
            all->sizeItem = i;
        }
    }
    if (MenuCountItems(menu)) MenuInsertSeparator(menu, kLastMenuItem);
    MenuShortcut key;
    // These two must come last and in this order, as TProcessMenus knows them by their distance
    // from the end.
    for (const auto& [number, name, character] :
         {std::tuple{kSmallerText, "Smaller", '-'}, {kLargerText, "Larger", '='}}) {
        uint8_t text[256];
        GetMenuText(number, name, text);
        if (const MgErr err = Append(menu, text)) return err;
        MakeShortcut(&key, vkAscii, static_cast<uint8_t>(character), kMenuModifier);
        MenuSetItemShortcut(menu, MenuCountItems(menu), &key);
    }
    MakeShortcut(&key, vkAscii, '+', kMenuModifier);  // the same item for keyboards that have "+" without shift
    MenuGetItem(menu, MenuCountItems(menu))->SetData(&key, sizeof key, FourCC("MKey"));
    return kErrNone;
}

MgErr FillStyleMenu(BaseMenu* menu, const Summary& all) {
    MenuDeleteAllItems(menu);
    for (const auto& row : kStyleItems) {
        uint8_t text[256];
        GetMenuText(row.text, row.name, text);
        if (const MgErr err = Append(menu, text)) return err;
        const int32_t position = MenuCountItems(menu);
        // Plain needs a common weight of 0 and no style in any of the fonts. Bold needs a common
        // weight of 1 or more. The other items need their style in the whole selection.
        const bool isMarked = position == kPlainItem  ? !all.anyStyles && all.hasWeight && !all.weight
                              : position == kBoldItem ? all.hasWeight && all.weight >= 1
                                                      : (all.styles & row.style) != 0;
        MenuCheckItem(menu, position, isMarked);
        // Plain and Bold have no style bit and so stay enabled.
        if (row.style && !(all.applicable & row.style)) MenuDisableItem(menu, position);
    }
    return kErrNone;
}

}  // namespace

MgErr TSetupFontMenus(BaseMenu* fonts, int32_t fixedItems, BaseMenu* sizes, BaseMenu* styles, TextRecord* text,
                      int32_t font, FontMenuSummary* out) {
    Summary all = Summarize(text, font);
    for (BaseMenu* const menu : {sizes, styles}) MenuSetEnabled(menu, all.font >= 0);
    // The fill functions write the marked items into the summary, so it is copied to out after
    // them. The copy is made on an error too.
    MgErr err = fonts ? FillFontMenu(fonts, fixedItems, &all) : MgErr{kErrNone};
    if (!err && sizes) err = FillSizeMenu(sizes, &all);
    if (!err && styles) err = FillStyleMenu(styles, all);
    if (out) *out = all;
    return err;
}

MgErr TProcessMenus(BaseMenu* fonts, BaseMenu* sizes, BaseMenu* styles, int32_t menuID, int32_t item, int32_t* font,
                    uint16_t* change) {
    // The application font is just the carrier for the chosen value; change tells the caller which
    // part of the new font counts.
    const int32_t base = gStandardFonts.application;
    const auto is = [&](const BaseMenu* menu) {
        return menu && MenuGetID(menu) == menuID && item >= 1 && item <= MenuCountItems(menu);
    };
    uint8_t name[256] = {};
    if (is(fonts)) {
        MenuGetItemText(fonts, item, name);
        *change = kChangeName;
        *font = TModifyFont(base, name, 0, 0, 0, kChangeName);
    } else if (is(sizes)) {
        const int32_t fromEnd = MenuCountItems(sizes) - item;  // 0 larger, 1 smaller
        MenuGetItemText(sizes, item, name);
        const std::string digits(reinterpret_cast<const char*>(name) + 1, name[0]);
        // Smaller and Larger make a font of size 1, the step, and change says whether to add or
        // subtract it.
        const int32_t size = fromEnd > 1 ? std::atoi(digits.c_str()) : 1;
        *change = fromEnd > 1 ? kChangeSize : fromEnd ? kSubtractSize : kAddSize;
        *font = TModifyFont(base, nullptr, static_cast<int16_t>(size), 0, 0, kChangeSize);
    } else if (is(styles) && item == kPlainItem) {
        *change = kChangeStyle | kChangeWeight;
        *font = TModifyFont(base, nullptr, 0, 0, 0, *change);
    } else if (is(styles) && item == kBoldItem) {
        // Bold works as a switch: choosing the marked item takes the weight back to 0.
        const int16_t weight = MenuGetItem(styles, item)->IsChecked() ? int16_t{0} : kBoldWeight;
        *change = kChangeWeight;
        *font = TModifyFont(base, nullptr, 0, 0, weight, kChangeWeight);
    } else if (is(styles)) {
        *change = kAddStyle | kToggleStyle;
        *font = TModifyFont(base, nullptr, 0, kStyleItems[item - 1].style, 0, kChangeStyle);
    } else {
        // The caller disposes of the font in this case too, so it gets a reference of its own.
        DbgMsg(kDPrintf) << "No font menu has id " << menuID << " and item " << item << ".";
        *change = 0;
        *font = TRetainFont(base);
    }
    return kErrNone;
}
