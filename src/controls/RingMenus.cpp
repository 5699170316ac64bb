/*
 * Builds the pop-up menu for a ring, runs it and reports which item was picked. RingPopUp takes a
 * menu of pictures when the ring has pictures and a list of texts otherwise, disables items, may
 * append one for other values, and shows the menu against a part of the ring. Items count from 0
 * in the ring but from 1 in the menu, so numbers shift by one on the way in and out. The ring's
 * value isn't set here; the caller gets only a number.
 */
#include "controls/RingMenus.h"

#include <algorithm>
#include <string>
#include <utility>

#include "QXManager/TextRecord.h"
#include "controls/Ring.h"
#include "glyphs/Glyphs.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/MultiCosmetic.h"
#include "heapobjs/MultiLabel.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectQueries.h"
#include "menus/IconMenu.h"
#include "menus/MenuItems.h"
#include "menus/SlideListMenu.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/StringUtils.h"
#include "panel/PanelEvents.h"

// The text of a menu item: line breaks and tabs become spaces. start: what the name begins with.
static std::string OnOneLine(const uint8_t* text, int32_t length, std::string start = {}) {
    // The length byte of a Pascal string holds no more than 255. The start counts toward it, so
    // after "__" 253 bytes remain.
    constexpr size_t kLongest = 255;
    std::string name = std::move(start);
    const size_t whole = name.size() + size_t(length);
    for (int32_t i = 0; i < length && name.size() < kLongest; i++) {
        // The '\r' of the pair has already given the space.
        if (text[i] == '\n' && i > 0 && text[i - 1] == '\r') continue;
        name += text[i] == '\t' || text[i] == '\n' || text[i] == '\r' ? ' ' : char(text[i]);
    }
    // Steps back over UTF-8 continuation bytes (10xxxxxx), then drops the lead byte, too. An ASCII
    // character at the end stays.
    if (whole > kLongest) {  // a character must not be cut in pieces
        while ((name.back() & 0xC0) == 0x80) name.pop_back();
        if (uint8_t(name.back()) >= 0xC0) name.pop_back();
    }
    return name;
}
// The name of the new item begins with "__", so that the menu shows the rest as it is.
static MgErr AppendItem(BaseMenu* menu, const uint8_t* text, int32_t length, bool checked) {
    BaseMenuItem* item = nullptr;
    if (MgErr err = NewListMenuItem(&item, AsPStr(OnOneLine(text, length, "__")), 0, nullptr, nullptr, 0, 0, checked))
        return err;
    return MenuInsertItem(menu, item, kLastMenuItem);
}
MgErr AppendTextItem(BaseMenu* menu, std::string_view text, bool checked) {
    const auto length = int32_t(std::min<size_t>(text.size(), INT32_MAX));
    return AppendItem(menu, reinterpret_cast<const uint8_t*>(text.data()), length, checked);
}

static MgErr NewItemMenu(BaseMenu** menu, bool slides) {
    constexpr int32_t kRingMenu = 154;
    return slides ? NewSlideListMenu(menu, nullptr, kRingMenu) : NewListMenu(menu, nullptr, kRingMenu);
}
// Null without texts or when an item fails, never a partial menu. The caller disposes of the
// result. With -1 for checked no item gets a mark.
BaseMenu* BuildRingMenu(CPStrHandle texts, int32_t count, int32_t checked, bool slides) {
    BaseMenu* menu = nullptr;
    if (!texts || NewItemMenu(&menu, slides)) return nullptr;
    const uint8_t* text = (*texts)->str;
    count = std::min(count, (*texts)->cnt);
    // The texts lie packed, each behind its length byte: after "Off" (3, O, f, f) the next one
    // starts 4 bytes on.
    for (int32_t i = 0; i < count; i++, text += text[0] + 1) {
        if (!AppendItem(menu, text + 1, text[0], i == checked)) continue;
        DisposeMenu(menu);
        return nullptr;
    }
    return menu;
}

// Pictures stand in a square, unless the ring tells the number of columns. A few fit into one row.
static int32_t ColumnsOf(const StdRing* ring, int32_t count) {
    constexpr int32_t kMostInOneRow = 5;
    if (ring->cols > 0 || count <= kMostInOneRow) return std::max(ring->cols > 0 ? ring->cols : count, 1);
    // The smallest square that holds all: 12 pictures get 4 columns, since 3 * 3 is too few.
    int32_t columns = 2;
    while (columns * columns < count) columns++;
    return columns;
}
static BaseMenu* BuildPictMenu(const StdRing* ring, int32_t count, int32_t checked) {
    constexpr int32_t kPictMenu = 156;
    const MultiCosmetic* const pictures = ring->ItemPictures();
    const MultiLabel* const texts = ring->ItemText();
    count = std::min(count, pictures->count);
    BaseMenu* menu = nullptr;
    if (NewIconMenu(&menu, nullptr, kPictMenu, ColumnsOf(ring, count))) return nullptr;
    int32_t size = 0;
    const bool haveColors = pictures->IsKindOf(kBigMultiCosmeticClass);
    for (int32_t i = 0; i < count; i++) {
        ConstPStr const text = texts && i < texts->TextCount() ? CPStrIndex(texts->buf, i) : nullptr;
        const MultiCosmetic::Entry& picture = pictures->entries[i];
        const std::string name = text && text[0] ? OnOneLine(text + 1, text[0]) : std::string();
        BaseMenuItem* item = nullptr;
        // Unlike in the list of texts, a failure here keeps the items made so far.
        if (NewIconMenuItem(&item, AsPStr(name), uint64_t(i) + 1, picture.image)) break;
        auto* const icon = static_cast<IconMenuItem*>(item);
        // All pictures may share one shape.
        const Rect& shape = DEmptyRect(&picture.bounds) ? pictures->bounds : picture.bounds;
        icon->pictureShape = shape;
        if (haveColors) {
            icon->fore = picture.fgColor;
            icon->back = picture.bgColor;
        }
        if (MenuInsertItem(menu, item, kLastMenuItem)) break;
        if (i == checked) MenuCheckItem(menu, i + 1, true);
        size = std::max(size, int32_t{std::max(RectWidth(&shape), RectHeight(&shape))});
    }
    // The longest side of any picture sets the size for all, within limits: 200 becomes 128, and
    // an empty menu gets 16.
    MenuSetIconSize(menu, uint32_t(std::clamp(size, 16, 128)));
    return menu;
}

// With the usual look of rings the list slides out of the ring.
static bool HasMenuFrame(const Part* content) {
    constexpr int32_t kMenuFrame = 277;
    return ObjIsKindOf(content, kMultiCosmeticClass) &&
           static_cast<const Cosmetic*>(content)->image == GetGlyphImage(kMenuFrame);
}

// Returns the item's place from 0, or -1 when none was chosen. The item for other values comes
// last, so with 3 texts it returns 3. A ring without pictures must have a text part.
int32_t RingPopUp(StdRing* ring, int32_t count, int32_t checked, bool fromArrow) {
    constexpr int32_t kNone = -1, kMenuTexts = 34184, kOtherItem = 1;
    const MultiCosmetic* const pictures = ring->ItemPictures();
    const MultiLabel* const text = ring->ItemText();
    const Part* const content = FindPart(ring, kContentPart);
    BaseMenu* const menu = pictures
                               ? BuildPictMenu(ring, count, checked)
                               : BuildRingMenu(text->buf, count, fromArrow ? kNone : checked, HasMenuFrame(content));
    if (!menu) return kNone;
    // This must run before the item for other values is added: RingItemDisabled treats places
    // beyond the end as the last item, so a disabled last item would disable that one, too.
    for (int32_t i = 0; i < MenuCountItems(menu); i++)
        if (ring->RingItemDisabled(i)) MenuDisableItem(menu, i + 1);
    if (ring->objFlags & StdRing::kTakesOtherValues && !pictures) {
        const std::string other = GetAppIndString(kMenuTexts, kOtherItem);
        AppendTextItem(menu, other, checked == StdRing::kOtherValue);
    }
    if (text && text->textRec) MenuSetFont(menu, TGetFont(text->textRec));
    const Part* const arrow = fromArrow ? FindPart(ring, kSecondaryTextPart) : nullptr;
    const Part* const anchor = arrow ? arrow : content ? content : FindPart(ring, kMainPart);
    Rect place = anchor ? anchor->bounds : ring->bounds;
    MenuSetMinWidth(menu, RectWidth(&place));
    // The ring may be deleted while the menu is open, so it is touched afterwards only if this
    // still holds.
    const ObjWatcher lives(ring);
    // The function refers to local variables, so the menu must be disposed of before they go.
    menu->isWanted = [&] { return lives && ObjOnShownTabPages(ring); };
    int32_t menuID = 0, chosen = 0;
    {
        // The place is in the ring's coordinates. The block ends this scope before the event below
        // is raised.
        const ObjCoordSystemScope port(ring);
        MenuPopUpInRect(menu, &place, &menuID, &chosen, fromArrow ? kMenuBelow : kMenuAtCorner, checked + 1, true);
    }
    DisposeMenu(menu);
    if (!menuID && !chosen && lives) RaiseControlNotifyEvent(ring->heap, ring, kControlNotification2);
    // Without a choice 0 becomes -1, which is kNone.
    return chosen - 1;
}
