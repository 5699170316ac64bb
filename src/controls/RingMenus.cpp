#include "controls/RingMenus.h"

#include <algorithm>
#include <string>

#include "QXManager/TextRecord.h"
#include "controls/Ring.h"
#include "editor/osupport.h"
#include "glyphs/Glyphs.h"
#include "heapobjs/MultiCosmetic.h"
#include "heapobjs/MultiLabel.h"
#include "menus/MenuItems.h"
#include "menus/SlideListMenu.h"
#include "mgcore/ResourceManager.h"
#include "panel/CoordSystems.h"

// "__" lets the rest of a name be as it is. What breaks lines becomes a space.
static MgErr AppendItem(BaseMenu* menu, const uint8_t* text, int32_t length, bool checked, uint32_t picture) {
    constexpr int32_t kLongest = 255;
    uint8_t name[kLongest + 1] = {2, '_', '_'};
    for (int32_t i = 0; i < length && name[0] < kLongest; i++) {
        if (text[i] == '\n' && i > 0 && text[i - 1] == '\r') continue;
        name[++name[0]] = text[i] == '\t' || text[i] == '\n' || text[i] == '\r' ? uint8_t{' '} : text[i];
    }
    while (length + 2 > kLongest && (name[name[0]] & 0xC0) == 0x80) name[0]--;  // no piece of a character
    BaseMenuItem* item = nullptr;
    if (MgErr err = NewListMenuItem(&item, name, 0, nullptr, nullptr, 0, 0, checked)) return err;
    if (picture) item->SetMark(picture);
    return MenuInsertItem(menu, item, kLastMenuItem);
}

MgErr AppendTextItem(BaseMenu* menu, std::string_view text, bool checked) {
    const auto length = int32_t(std::min<size_t>(text.size(), INT32_MAX));
    return AppendItem(menu, reinterpret_cast<const uint8_t*>(text.data()), length, checked, 0);
}

static MgErr NewItemMenu(BaseMenu** menu, bool slides) {
    constexpr int32_t kRingMenu = 154;
    return slides ? NewSlideListMenu(menu, nullptr, kRingMenu, false) : NewListMenu(menu, nullptr, kRingMenu);
}
BaseMenu* BuildRingMenu(CPStrHandle texts, int32_t count, int32_t checked, bool slides) {
    BaseMenu* menu = nullptr;
    if (!texts || NewItemMenu(&menu, slides)) return nullptr;
    const uint8_t* text = (*texts)->str;
    count = std::min(count, (*texts)->cnt);
    for (int32_t i = 0; i < count; i++, text += text[0] + 1) {
        if (!AppendItem(menu, text + 1, text[0], i == checked, 0)) continue;
        DisposeMenu(menu);
        return nullptr;
    }
    return menu;
}

// With their texts beside them, when there are any.
static BaseMenu* BuildPictMenu(const MultiCosmetic* pictures, const MultiLabel* texts, int32_t count) {
    BaseMenu* menu = nullptr;
    if (NewItemMenu(&menu, false)) return nullptr;
    int32_t size = 0;
    for (int32_t i = 0; i < std::min(count, pictures->count); i++) {
        ConstPStr const text = texts && i < texts->TextCount() ? CPStrIndex(texts->buf, i) : nullptr;
        const int32_t length = text ? text[0] : 0;
        if (AppendItem(menu, text ? text + 1 : nullptr, length, false, uint32_t(pictures->entries[i].image))) break;
        const Rect& place = pictures->entries[i].bounds;
        size = std::max(size, int32_t{std::max(RectWidth(&place), RectHeight(&place))});
    }
    MenuSetIconSize(menu, uint32_t(std::clamp(size, 16, 128)));
    return menu;
}

// The usual look of rings: their list slides out of it.
static bool HasMenuFrame(const Part* content) {
    constexpr int32_t kMenuFrame = 277;
    return ObjIsKindOf(content, kMultiCosmeticClass) &&
           static_cast<const Cosmetic*>(content)->image == GetGlyphImage(kMenuFrame);
}

int32_t RingPopUp(StdRing* ring, int32_t count, int32_t checked, bool fromArrow) {
    constexpr int32_t kNone = -1, kMenuTexts = 34184, kOtherItem = 1;
    const MultiCosmetic* const pictures = ring->ItemPictures();
    const MultiLabel* const text = ring->ItemText();
    const Part* const content = FindPart(ring, kContentPart);
    BaseMenu* const menu = pictures
                               ? BuildPictMenu(pictures, text, count)
                               : BuildRingMenu(text->buf, count, fromArrow ? kNone : checked, HasMenuFrame(content));
    if (!menu) return kNone;
    for (int32_t i = 0; i < MenuCountItems(menu); i++)
        if (ring->RingItemDisabled(i)) MenuDisableItem(menu, i + 1);
    if (ring->objFlags & StdRing::kTakesOtherValues) {
        const std::string other = GetAppIndString(kMenuTexts, kOtherItem);
        AppendItem(menu, reinterpret_cast<const uint8_t*>(other.data()), int32_t(other.size()),
                   checked == StdRing::kOtherValue, 0);
    }
    if (text && text->textRec) MenuSetFont(menu, TGetFont(text->textRec));
    const Part* const arrow = fromArrow ? FindPart(ring, kSecondaryTextPart) : nullptr;
    const Part* const anchor = arrow ? arrow : content ? content : FindPart(ring, kMainPart);
    Rect place = anchor ? anchor->bounds : ring->bounds;
    MenuSetMinWidth(menu, RectWidth(&place));
    int32_t menuID = 0, chosen = 0;
    {
        const ObjCoordSystemScope port(ring);
        MenuPopUpInRect(menu, &place, &menuID, &chosen, fromArrow ? kMenuBelow : kMenuAtCorner,
                        std::max(checked + 1, 1), true);
    }
    DisposeMenu(menu);
    return chosen - 1;
}
