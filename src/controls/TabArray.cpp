// The row of tabs of a tab control.
#include <algorithm>
#include <cstdlib>

#include "QXManager/Fonts.h"
#include "QXManager/Images.h"
#include "QXManager/TextRecord.h"
#include "controls/RingMenus.h"
#include "controls/TabControl.h"
#include "heapobjs/Actions.h"
#include "heapobjs/Animations.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/HeapLoad.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/Invalidation.h"
#include "heapobjs/Label.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/ObjectState.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/ResizeParts.h"
#include "heapobjs/TrackedObject.h"
#include "menus/MenuItems.h"
#include "panel/PanelLocks.h"
#include "qxrt/Images.h"
#include "qxrt/Time.h"
#include "windows/ClipScope.h"
#include "windows/EventQueue.h"

// Lays out, draws and operates a row of tabs along one side of a tab control's pages. The place of
// the row is frontRow, and Layout works out the places of the tabs from it again for drawing, hit
// tests and the menu, so they aren't stored. One strip part, one caption part and one images part
// serve as patterns that DrawTab fits to a tab in turn. Code that changes frontRow has to keep the
// arrows with it, and FitParts then brings the bounds of the row and its control up to date. Mouse
// decides what a press means, and Doit carries it out by selecting a page in the owner.
static HeapClassRegistration<TabArray> gClass(kTabArrayClass, "Tab Array", kDDOClass, "DDO ");

static const SaveField kFields[] = {
    Saved<&TabArray::tabWidth>("tabWidth", kSaveInt32),
    Saved<&TabArray::tdOffset>("tdOffset", kSaveInt32),
    Saved<&TabArray::frontRow>("frontRow", kSaveRect),
    Saved<&TabArray::tInset>("tInset", kSavePoint),
    Saved<&TabArray::tabArrayFirstTab>("tabArrayFirstTab", kSaveInt32),
    Saved<&TabArray::tabArrayFg>("tabArrayFg", kSaveColor),
    Saved<&TabArray::tabArrayBg>("tabArrayBg", kSaveColor),
    SavedByClass("tabArrayTabInfoArray"),
};
const HeapObjSaveTable& TabArray::SaveTable() const {
    static const HeapObjSaveTable table(kFields, &DDO::Table());
    return table;
}
// The elements are skipped rather than kept, but they must still be read past, so that the reader
// stands at the next field afterwards. The count is needed just for the call.
SaveLoadErr TabArray::LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) {
    if (tag.id != SaveTag("tabArrayTabInfoArray")) return DDO::LoadObjectData(load, tag, field);
    int32_t count;  // the same data as in the pages' records
    if (const SaveLoadErr err = load.reader.BeginArray(&count)) return err;
    return load.SkipElements();
}
TabControl* TabArray::Owner() const {
    return ObjIsKindOf(owner, kTabControlClass) ? static_cast<TabControl*>(owner) : nullptr;
}
// frontRow is a field and not a part, so it has to be moved by hand. A reply other than zero from
// the base class leaves it where it was.
uint32_t TabArray::OffsetBy(Point offset) {
    const uint32_t reply = DDO::OffsetBy(offset);
    if (!reply) DOffsetRect(&frontRow, offset.h, offset.v);
    return reply;
}
// The row stays at its side of the frame, and becomes as much longer as that side.
uint32_t TabArray::Size(const Rect* r, int32_t changedPart) {
    const Part* const frame = FindPart(this, kFramePart);
    // This must be a copy, because DDO::Size changes the frame's bounds, and the differences below
    // compare the two states.
    const Rect old = frame ? frame->bounds : bounds;
    const uint32_t reply = DDO::Size(r, changedPart);
    if (r && !frame) return reply;  // sizing the parts has led here already
    const Rect& now = frame ? frame->bounds : bounds;
    const int32_t top = now.top - old.top, left = now.left - old.left, bottom = now.bottom - old.bottom,
                  right = now.right - old.right;
    // Both long edges of the row move by this one amount, which keeps its thickness. The ends
    // follow the two neighbouring sides. If a frame below a top row grows from right 200 to 260,
    // across is 0 and only frontRow.right changes, by 60. If its top moves by 5, the row's top and
    // bottom both move by 5.
    const int32_t across = objFlags & kOnTop ? top : objFlags & kAtLeft ? left : objFlags & kAtBottom ? bottom : right;
    const bool isLevel = objFlags & kLevel;
    frontRow = {PinnedAdd16(frontRow.top, isLevel ? across : top), PinnedAdd16(frontRow.left, isLevel ? left : across),
                PinnedAdd16(frontRow.bottom, isLevel ? across : bottom),
                PinnedAdd16(frontRow.right, isLevel ? right : across)};
    if (top || left || bottom || right) PlaceArrows();
    return reply;
}

// The places of tabs.

// The chosen tab is larger than its place, and lies over the frame of its page.
static constexpr int32_t kOverlap = 2;
// The thickness of the frame's line in pixels: 2 for a frame whose image is of the rendered kind,
// otherwise 1, also when there is no frame or it has no image.
static int32_t WidthOfFrame(const TabArray* tabs) {
    constexpr uint32_t kRenderedLook = 2;
    const Part* const frame = FindPart(tabs, kFramePart);
    const int32_t image = ObjIsKindOf(frame, kCosmeticClass) ? static_cast<const Cosmetic*>(frame)->image : 0;
    return image && IQueryProcImage(image) == kRenderedLook ? 2 : 1;
}
// Towards the page the tab grows by just the width of the frame, so that it covers that line and
// nothing of the page. At the other three sides it grows by kOverlap. With a row on top and a
// frame of width 1, a tab from left 10 to 60 and top 0 to 20 becomes left 8 to 62 and top -2 to
// 21.
Rect TabArray::PlaceOfChosen(const Rect& tab) const {
    const int32_t onPage = WidthOfFrame(this);
    const auto by = [&](uint32_t sideOfRow) { return (objFlags & kSides) == sideOfRow ? onPage : kOverlap; };
    return {PinnedAdd16(tab.top, -by(kAtBottom)), PinnedAdd16(tab.left, -by(kAtRight)),
            PinnedAdd16(tab.bottom, by(kOnTop)), PinnedAdd16(tab.right, by(kAtLeft))};
}
// Leaves kOverlap free at both ends of the row, so that the first or last tab can grow by that
// much when chosen and still lie within frontRow.
Rect TabArray::RoomForTabs() const {
    Rect room = frontRow;
    if (objFlags & kLevel)
        DInsetRect(&room, kOverlap, 0);
    else
        DInsetRect(&room, 0, kOverlap);
    return room;
}

// Gives null also for a label without a text record, so callers that get a label may use its
// textRec without a test of their own.
static Label* CaptionPart(const TabArray* tabs) {
    Part* const part = FindPart(tabs, kTabCaptionPart);
    return ObjIsKindOf(part, kLabelClass) && static_cast<Label*>(part)->textRec ? static_cast<Label*>(part) : nullptr;
}
// Measures in the caption's font without changing the caption. The font variant got here has to be
// disposed of after measuring. Without a caption the size is zero, and tabs then consist of
// margins and images.
static Point32 SizeOfText(const Label* caption, const std::string& text, bool isUTF16 = false) {
    Point32 size = {};
    if (!caption) return size;
    const int32_t font = TGetFontVariant(TGetFont(caption->textRec), isUTF16);
    TMeasureText(reinterpret_cast<const uint8_t*>(text.data()), int32_t(text.size()), font, &size);
    TDisposeFont(font);
    return size;
}
static Point32 SizeOfCaption(const Label* caption, const PageInfo& page) {
    return SizeOfText(caption, page.caption, page.flags & PageInfo::kUTF16);
}
static int32_t SideMargin(const TabArray* tabs, const Label* caption) {
    constexpr int32_t kLeast = 10;
    return std::max(kLeast, SizeOfText(caption, "Wg").v * tabs->tInset.h / 100);
}
// Images lie in a part of the row, one for each page.
const MultiCosmetic::Entry* TabArray::ImageOf(int32_t page) const {
    constexpr uint32_t kShowsImages = kImagesOnly | kImageBehind | kImageBefore;
    const Part* const part = objFlags & kShowsImages ? FindPart(this, kTabImagesPart) : nullptr;
    if (!ObjIsKindOf(part, kMultiCosmeticClass) && !ObjIsKindOf(part, kBigMultiCosmeticClass)) return nullptr;
    const auto* const images = static_cast<const MultiCosmetic*>(part);
    return page >= 0 && page < images->count && images->entries[page].image ? &images->entries[page] : nullptr;
}
// The gap between a caption and its image. Tabs of the same length take it from their margins.
static constexpr int32_t kGap = 4;
// The length along the row, whatever its direction. A text of 40 with an image of 16 before it and
// margins of 10 needs 40 + 16 + 20 + 4 = 80. The page must be valid and the row must have an
// owner, which Layout sees to before it calls.
int32_t TabArray::LengthOf(int32_t page) const {
    const Label* const caption = CaptionPart(this);
    const MultiCosmetic::Entry* const image = ImageOf(page);
    const int32_t margins = 2 * SideMargin(this, caption);
    const int32_t ofImage = !image ? 0 : objFlags & kLevel ? RectWidth(&image->bounds) : RectHeight(&image->bounds);
    if (objFlags & kImagesOnly) return ofImage + margins;
    const int32_t ofText = SizeOfCaption(caption, (*Owner()->pages)[size_t(page)]).h;
    const bool hasGap = objFlags & (kImageBehind | kImageBefore) && !(objFlags & kWidestTab);
    return ofText + ofImage + margins + (hasGap ? kGap : 0);
}
// The page must have an image, so callers test ImageOf first. The distance along the tab is
// counted in reading direction: in a level tab that begins at 100, with a margin of 10 and a
// caption of 40, an image behind the caption begins at 100 + 10 + 40 + 4 = 154. Across the row the
// image is centred.
Rect TabArray::PlaceOfImage(const Rect& tab, int32_t page) const {
    const Rect& image = ImageOf(page)->bounds;
    const Label* const caption = CaptionPart(this);
    const bool isLevel = objFlags & kLevel;
    int32_t along = SideMargin(this, caption);
    if (objFlags & kImageBehind) along += SizeOfCaption(caption, (*Owner()->pages)[size_t(page)]).h + kGap;
    const int32_t width = RectWidth(&image), height = RectHeight(&image);
    const int32_t left = isLevel ? tab.left + along : (tab.left + tab.right - width) / 2;
    const int32_t top = isLevel              ? (tab.top + tab.bottom - height) / 2
                        : objFlags & kAtLeft ? tab.bottom - along - height  // captions read upwards there
                                             : tab.top + along;
    return {int16_t(top), int16_t(left), PinnedAdd16(top, height), PinnedAdd16(left, width)};
}
// Places tabs side by side from the row's beginning, and shares the spare room among them.
void TabArray::PlaceRow(std::vector<Tab>& tabs, size_t from, size_t to, int32_t end, int32_t spare) const {
    const bool isLevel = objFlags & kLevel;
    const Rect room = RoomForTabs();
    int32_t at = isLevel ? room.left : room.top;
    for (size_t i = from; i < to; i++) {
        // Dividing what is left by the tabs that are left loses no pixel to rounding: 5 spare
        // pixels among 3 tabs are given out as 1, 2 and 2.
        const int32_t share = spare / int32_t(to - i);
        spare -= share;
        Rect& place = tabs[i].place;
        // The length must be read before the next statement overwrites the place with the whole
        // row.
        const int32_t next = std::min(at + (isLevel ? place.right : place.bottom) + share, end);
        place = frontRow;
        (isLevel ? place.left : place.top) = int16_t(at);
        (isLevel ? place.right : place.bottom) = int16_t(next);
        at = next;
    }
}
// One arrow is measured for both. Together with the inset of RoomForTabs, the 1 taken off makes
// the tabs end one pixel before the arrows: in a row that ends at 200 with arrows 16 long, the
// tabs end at 198 - 31 = 167, and PlaceArrows puts the first arrow at 168.
int32_t TabArray::LengthOfArrows() const {
    const Part* const arrow = FindPart(this, kIncrementPart);
    return arrow ? 2 * (objFlags & kLevel ? RectWidth(&arrow->bounds) : RectHeight(&arrow->bounds)) - 1 : 0;
}
// Gives one entry for each page that isn't hidden, in page order, and for the current page even if
// it is. There are three outcomes: all tabs fit in one row, they are broken into several rows, or
// some go without room and arrows are needed. It isn't a pure query: it also updates
// tabArrayFirstTab, from which the next layout starts. Without an owner the result is empty.
std::vector<TabArray::Tab> TabArray::Layout() {
    std::vector<Tab> tabs;
    TabControl* const control = Owner();
    if (!control) return tabs;
    const std::vector<PageInfo>& pages = control->Pages();
    const int32_t current = control->CurrentPage();
    const bool isLevel = objFlags & kLevel;
    const Rect whole = RoomForTabs();
    const int32_t room = isLevel ? RectWidth(&whole) : RectHeight(&whole), end = isLevel ? whole.right : whole.bottom;
    int32_t longest = 0;
    size_t selected = 0;
    for (size_t i = 0; i < pages.size(); i++) {
        if (pages[i].flags & PageInfo::kHidden && int32_t(i) != current) continue;
        // From here on tabs are counted by their index among the entries, which differs from the
        // page number as soon as a hidden page has been left out. If no page is current, the first
        // entry takes the part of the selected one.
        if (int32_t(i) == current) selected = tabs.size();
        // At least 1, so that a tab with room isn't taken for one without. The upper limit keeps
        // lengths within the 16 bits of a rectangle's sides.
        const int32_t length = std::clamp(objFlags & kFixedTabs ? tabWidth : LengthOf(int32_t(i)), 1, INT16_MAX / 2);
        longest = std::max(longest, length);
        // The length goes into both right and bottom, so PlaceRow finds it for level and for
        // upright rows.
        tabs.push_back({int32_t(i), {0, 0, int16_t(length), int16_t(length)}});
    }
    if (tabs.empty()) return tabs;
    int64_t all = 0;
    for (Tab& tab : tabs) {
        if (objFlags & kWidestTab) tab.place.bottom = tab.place.right = int16_t(longest);
        all += tab.place.right;
    }
    if (all <= room) {
        tabArrayFirstTab = 0;
        PlaceRow(tabs, 0, tabs.size(), end, objFlags & kFillsRow ? room - int32_t(all) : 0);
        return tabs;
    }
    if (objFlags & kSeveralRows) {  // the row with the selected tab lies next to the page
        std::vector<size_t> starts = {0};
        int32_t left = room;
        for (size_t i = 0; i < tabs.size(); i++) {
            // A row takes at least one tab, even one longer than the room, because a break can't
            // come at the row's own first tab. With a room of 100, lengths of 40, 50 and 30 leave
            // 60, then 10, so the third tab starts a new row.
            if (i > starts.back() && tabs[i].place.right > left) starts.push_back(i), left = room;
            left -= tabs[i].place.right;
        }
        const size_t rows = starts.size();
        // upper_bound finds the first row that starts after the selected tab, so the row before
        // that one contains it.
        const size_t front = size_t(std::upper_bound(starts.begin(), starts.end(), selected) - starts.begin()) - 1;
        const int32_t thick = isLevel ? RectHeight(&frontRow) : RectWidth(&frontRow);
        const int32_t away = objFlags & (kOnTop | kAtLeft) ? -thick : thick;
        // An end mark, so that starts[row + 1] holds for the last row, too.
        starts.push_back(tabs.size());
        for (size_t row = 0; row < rows; row++) {
            int32_t spare = room;
            for (size_t i = starts[row]; i < starts[row + 1]; i++) spare -= tabs[i].place.right;
            PlaceRow(tabs, starts[row], starts[row + 1], end, std::max(spare, 0));
            // The rows change places in a cycle, which brings the front one to distance 0 and
            // keeps their sequence. Of three rows with row 1 in front, rows 0, 1 and 2 get the
            // distances 2, 0 and 1.
            const int32_t by = int32_t((row + rows - front) % rows) * away;
            for (size_t i = starts[row]; i < starts[row + 1]; i++)
                DOffsetRect(&tabs[i].place, isLevel ? 0 : by, isLevel ? by : 0);
        }
        return tabs;
    }
    // As many tabs show as have room beside the arrows, among them the selected one.
    const int32_t arrows = tabs.size() > 1 ? LengthOfArrows() : 0;
    int32_t space = room - arrows - tabs[selected].place.right;
    size_t first = selected, last = selected;
    // Takes up the room for a tab if there is enough, so a call that succeeds changes space. The
    // order of the three loops below matters: first back to the tab that began the row last time,
    // so that the row doesn't jump when another visible tab is chosen, then forwards, and then
    // further back to fill room left over at the end of the tabs.
    const auto takes = [&](size_t i) {
        if (tabs[i].place.right > space) return false;
        space -= tabs[i].place.right;
        return true;
    };
    while (first > size_t(std::max(tabArrayFirstTab, 0)) && takes(first - 1)) first--;
    while (last + 1 < tabs.size() && takes(last + 1)) last++;
    while (first > 0 && takes(first - 1)) first--;
    // This is an index among the entries of this layout, not a page number.
    tabArrayFirstTab = int32_t(first);
    PlaceRow(tabs, first, last + 1, end - arrows, objFlags & kFillsRow ? std::max(space, 0) : 0);
    // An empty place marks a tab without room. HasArrows, the drawing and the hit tests rely on
    // it.
    for (size_t i = 0; i < tabs.size(); i++)
        if (i < first || i > last) tabs[i].place = {};
    if (space > 0 && last + 1 < tabs.size()) {  // the beginning of the next tab shows, too
        const Rect& before = tabs[last].place;
        Tab& next = tabs[last + 1];
        // The place runs on to the end of the room, under the arrows. They are drawn after this
        // tab and tested before it, so they win there.
        next.place = whole;
        (isLevel ? next.place.left : next.place.top) = isLevel ? before.right : before.bottom;
        next.isCutOff = true;
    }
    return tabs;
}
static bool HasArrows(const std::vector<TabArray::Tab>& tabs) {  // some tabs have no room
    return std::any_of(tabs.begin(), tabs.end(),
                       [](const TabArray::Tab& tab) { return tab.isCutOff || DEmptyRect(&tab.place); });
}
static bool IsOnArrow(const TabArray* row, const std::vector<TabArray::Tab>& tabs, Point p) {
    if (!HasArrows(tabs)) return false;
    for (const int32_t id : {kIncrementPart, kDecrementPart}) {
        const Part* const arrow = FindPart(row, id);
        if (arrow && DPtInRect(PackPoint(p), &arrow->bounds)) return true;
    }
    return false;
}

// The strip of tabs may be hidden alone: the row as a whole has the frame, too.
bool TabArray::ShowsTabs() const {
    const Part* const strip = FindPart(this, kTabStripPart);
    return !IsHidden() && (!strip || !strip->IsHidden());
}
// The frame part stays as it is, since the page needs it without tabs as well. For the same reason
// hiding doesn't set the hidden flag of the row itself, while showing clears it. The area is
// marked before and after, because the parts may cover different places then.
void TabArray::ShowTabs(bool show) {
    BasicObject* const shown = owner ? owner : this;
    oUpdate(shown, 0);
    if (show) objFlags &= ~uint32_t{kObjHidden};
    ForEachPart([show](BasicObject* object) {
        const int32_t id = object->IsKindOf(kPartClass) ? static_cast<const Part*>(object)->partID : 0;
        if (id != kFramePart) object->objFlags = show ? object->objFlags & ~kObjHidden : object->objFlags | kObjHidden;
    });
    if (show) FitThickness();  // hidden tabs didn't follow the fonts
    oUpdate(shown, 0);
}
// Finds the tabs that show, and fits the parts for tabs and arrows around them: a control is drawn and takes clicks
// only as far as its parts reach.
std::vector<TabArray::Tab> TabArray::FitParts(bool marks) {
    std::vector<Tab> tabs = ShowsTabs() ? Layout() : std::vector<Tab>();
    const bool hasArrows = HasArrows(tabs);
    Rect all = hasArrows ? frontRow : Rect{};
    for (const Tab& tab : tabs) {
        Rect place = tab.place;
        if (DEmptyRect(&place)) continue;
        if (tab.page == Owner()->CurrentPage()) place = PlaceOfChosen(place);
        DUnionRect(&place, &all);
    }
    for (const int32_t id : {kIncrementPart, kDecrementPart})
        if (Part* const arrow = FindPart(this, id))
            arrow->objFlags = hasArrows ? arrow->objFlags & ~kObjHidden : arrow->objFlags | kObjHidden;
    Part* const area = tabs.empty() ? nullptr : FindPart(this, kTabEditPart);
    if (!area || DEqualRect(&area->bounds, &all)) return tabs;
    const Rect before = area->bounds;
    area->Size(&all, 0);
    if (DEqualRect(&area->bounds, &before)) return tabs;  // a damaged part can't be resized: it would be drawn for ever
    // Both rectangles are marked, as tabs may have left the old one and appeared in the new one.
    if (marks) {
        InvalObj(heap, &before);
        InvalObj(heap, &all);
    }
    bounds = UnionOfPartRects(this);
    // A type definition around the control takes its clicks.
    for (BasicObject* at = Owner(); ObjIsKindOf(at, kTabControlClass) || ObjIsKindOf(at, kTypeDefClass);
         at = at->owner) {
        auto* const control = static_cast<DDO*>(at);
        control->bounds = UnionOfPartRects(control);
    }
    return tabs;
}
// Gives the page, or -1 both for an arrow and for a point beside the tabs. Arrows are tested first
// because the place of a cut-off tab reaches under them.
int32_t TabArray::TabAt(Point p) {
    const std::vector<Tab> tabs = Layout();
    if (IsOnArrow(this, tabs, p)) return -1;
    for (const Tab& tab : tabs)
        if (DPtInRect(PackPoint(p), &tab.place)) return tab.page;
    return -1;
}

// The side of the pages where the row lies, and how thick it is there.

void TabArray::SetFlags(uint32_t flags) {
    if (flags == objFlags) return;
    oUpdate(owner ? owner : this, 0);
    objFlags = flags;
    oUpdate(owner ? owner : this, 0);
}
// The height comes first in a Point. The size is zero for a page that has no tab or whose tab has
// no room.
Point TabArray::SizeOfTab(int32_t page) {
    for (const Tab& tab : Layout())
        if (tab.page == page) return {int16_t(RectHeight(&tab.place)), int16_t(RectWidth(&tab.place))};
    return {};
}
// The edge next to the page stays, and the opposite one moves. A line of text 14 high, an image 16
// thick and a tInset.v of 20 give 16 for the contents and 2 for the margin, which is raised to 4:
// 16 + 2 * 4 = 24. Rows with fixed tabs keep their thickness, but their arrows and the label are
// still placed anew.
void TabArray::FitThickness() {
    const Label* const caption = CaptionPart(this);
    const bool isLevel = objFlags & kLevel;
    const Point32 letter = SizeOfText(caption, "Wg");
    int32_t thick = letter.v;
    for (int32_t i = 0; Owner() && i < Owner()->PageCount(); i++)
        if (const MultiCosmetic::Entry* const image = ImageOf(i))
            thick = std::max(thick, isLevel ? RectHeight(&image->bounds) : RectWidth(&image->bounds));
    constexpr int32_t kLeastMargin = 4;
    thick += 2 * std::max(kLeastMargin, letter.v * tInset.v / 100);
    if (objFlags & kFixedTabs) thick = isLevel ? RectHeight(&frontRow) : RectWidth(&frontRow);
    const uint32_t side = objFlags & kSides;
    Rect row = frontRow;
    if (side == kOnTop)
        row.top = PinnedAdd16(row.bottom, -thick);
    else if (side == kAtLeft)
        row.left = PinnedAdd16(row.right, -thick);
    else if (side == kAtBottom)
        row.bottom = PinnedAdd16(row.top, thick);
    else
        row.right = PinnedAdd16(row.left, thick);
    frontRow = row;
    PlaceArrows();
    Part* const name = Owner() ? FindPart(owner, kLabelPart) : nullptr;
    Rect unused;
    // The control's label is moved only if it touches the new row. For a row on top its bottom
    // edge then lies at the top of the row.
    if (!name || !DSectRect(&name->bounds, &row, &unused)) return;
    const Rect& from = name->bounds;  // the label goes to the other side of the row
    const int32_t down = side == kOnTop ? row.top - from.bottom : side == kAtBottom ? row.bottom - from.top : 0;
    const int32_t right = side == kAtLeft ? row.left - from.right : side == kAtRight ? row.right - from.left : 0;
    name->OffsetBy({int16_t(down), int16_t(right)});
}
// The base class handles the message first, so the captions are measured with the fonts that are
// set by then. Hidden tabs are left for ShowTabs to fit.
uint32_t TabArray::Message(int32_t code, ObjMessage& message) {
    const uint32_t reply = DDO::Message(code, message);
    if (code == kFontsMessage && !(reply & kReplyEndsMessage) && ShowsTabs()) FitThickness();
    return reply;
}
// The arrows stand at the end of the row, the one that goes forwards last.
void TabArray::PlaceArrows() {
    const bool isLevel = objFlags & kLevel;
    int32_t end = isLevel ? frontRow.right : frontRow.bottom;
    for (const int32_t id : {kIncrementPart, kDecrementPart}) {
        Part* const arrow = FindPart(this, id);
        if (!arrow) continue;
        const int32_t size = isLevel ? RectWidth(&arrow->bounds) : RectHeight(&arrow->bounds);
        Rect place = frontRow;
        (isLevel ? place.right : place.bottom) = int16_t(end);
        (isLevel ? place.left : place.top) = PinnedAdd16(end, -size);
        end -= size;
        arrow->Size(&place, 0);
    }
}
// Puts the row along the full side of the content part. Nothing happens without such a part, or if
// the row is at that side already.
void TabArray::MoveTo(uint32_t side) {
    const Part* const content = Owner() ? FindPart(Owner(), kContentPart) : nullptr;
    if (!content || (objFlags & kSides) == side) return;
    oUpdate(owner, 0);
    const Rect& page = content->bounds;
    const bool wasLevel = objFlags & kLevel;
    // Must be read before the flags change, as they decide which dimension of frontRow is the
    // thickness.
    const int32_t thick = wasLevel ? RectHeight(&frontRow) : RectWidth(&frontRow);
    objFlags = (objFlags & ~uint32_t{kSides}) | side;
    // Between a level and an upright row the arrows are turned as well. This comes before
    // FitThickness, because PlaceArrows takes their length along the new direction.
    for (const int32_t id : {kIncrementPart, kDecrementPart})
        if (Part* const arrow = FindPart(this, id); arrow && wasLevel != bool(objFlags & kLevel))
            DRotateRect(&arrow->bounds);
    Rect row = page;
    if (side == kOnTop)
        row.bottom = page.top, row.top = PinnedAdd16(page.top, -thick);
    else if (side == kAtLeft)
        row.right = page.left, row.left = PinnedAdd16(page.left, -thick);
    else if (side == kAtBottom)
        row.top = page.bottom, row.bottom = PinnedAdd16(page.bottom, thick);
    else
        row.left = page.right, row.right = PinnedAdd16(page.right, thick);
    frontRow = row;
    if (Label* const caption = CaptionPart(this)) {
        const uint32_t turned = side == kAtLeft    ? uint32_t{kRotatedText2}
                                : side == kAtRight ? uint32_t{kRotatedText1}
                                                   : 0u;
        const uint32_t before = TGetFlags(caption->textRec);
        // Turns the caption's place along with its text.
        if (!(before & kRotatedText) != !turned) DRotateRect(&caption->bounds);
        TSetFlags(caption->textRec, (before & ~uint32_t{kRotatedText}) | turned, false);
    }
    FitThickness();
    bounds = frontRow;
    oUpdate(owner, 0);
}

// Drawing.

void TabArray::Invalidate(int32_t mode) {
    if (!IsHidden()) FitParts(true);
    DDO::Invalidate(mode);
}

// Parts of these classes expect a pointer to the number of a look as the first argument of Draw.
// Others are given null.
static bool HasLooks(const BasicObject* part) {
    return part->IsKindOf(kMultiCosmeticClass) || part->IsKindOf(kBigMultiCosmeticClass);
}
// Writes into the shared part and doesn't restore it, so the colors have to be set again before
// each use for another page. The row needs an owner, and the page must exist.
void TabArray::UseColorsOf(int32_t page, Cosmetic* part) const {
    const PageInfo& its = (*Owner()->pages)[size_t(page)];
    const bool hasOwn = objFlags & kOwnColors;
    part->fgColor = hasOwn ? its.textColor : tabArrayFg;
    part->bgColor = hasOwn ? its.backColor : tabArrayBg;
}
// Draws the frame around the page that shows, and behind it.
void TabArray::DrawFrame(Cosmetic* frame, int32_t colorsOf, int32_t mode) {
    const int32_t current = Owner() ? Owner()->CurrentPage() : -1;
    int16_t look = 0;
    if (current >= 0 && size_t(current) < Owner()->Pages().size()) {
        UseColorsOf(colorsOf, frame);
        const uint32_t flags = Owner()->Pages()[size_t(current)].flags;
        look = flags & PageInfo::kHidden ? 2 : flags & PageInfo::kGreyed ? 1 : 0;
    }
    frame->Draw(HasLooks(frame) ? &look : nullptr, mode);
}
// Draws the frame around the rows, at which the farthest row lies.
void TabArray::DrawFrameOfRows(const Tab& farthest, int32_t mode) {
    Part* const part = FindPart(this, kFramePart);
    if (!ObjIsKindOf(part, kCosmeticClass)) return;
    const int32_t width = WidthOfFrame(this);
    const Rect before = part->bounds;
    part->bounds = RoomForTabs();
    if (objFlags & kOnTop)
        part->bounds.top = PinnedAdd16(farthest.place.bottom, -width);
    else if (objFlags & kAtLeft)
        part->bounds.left = PinnedAdd16(farthest.place.right, -width);
    else if (objFlags & kAtBottom)
        part->bounds.bottom = PinnedAdd16(farthest.place.top, width);
    else
        part->bounds.right = PinnedAdd16(farthest.place.left, width);
    DrawFrame(static_cast<Cosmetic*>(part), farthest.page, mode);
    part->bounds = before;
}
// Draws the face, then the caption, the image and last the grey over all of them. The strip and
// caption parts get their bounds back afterwards, since they stand for the other tabs, too.
void TabArray::DrawTab(const Tab& tab, int32_t mode) {
    const TabControl* const control = Owner();
    const PageInfo& page = (*control->pages)[size_t(tab.page)];
    const bool isSelected = tab.page == control->CurrentPage(), isGreyed = page.flags & PageInfo::kGreyed;
    const int32_t side = objFlags & kOnTop ? 0 : objFlags & kAtLeft ? 1 : objFlags & kAtBottom ? 2 : 3;
    constexpr int32_t kLooks = 6;
    const Rect place = isSelected ? PlaceOfChosen(tab.place) : tab.place;
    Part* const part = FindPart(this, kTabStripPart);
    if (auto* const face = ObjIsKindOf(part, kCosmeticClass) ? static_cast<Cosmetic*>(part) : nullptr) {
        const Rect before = face->bounds;
        face->bounds = place;
        UseColorsOf(tab.page, face);
        constexpr int32_t kHiddenLook = 4;  // for a hidden page that shows all the same
        const bool isHidden = isSelected && page.flags & PageInfo::kHidden;
        // Six looks belong to a side, in the order top, left, bottom, right. Within them 0 is
        // selected and 1 is not, 2 and 3 are the same for greyed pages, and 4 is the selected
        // hidden page. A greyed tab that isn't selected, in a row at the bottom, has 2 * 6 + 2 + 1
        // = 15.
        int16_t look = int16_t(side * kLooks + (isHidden ? kHiddenLook : (isGreyed ? 2 : 0) + !isSelected));
        face->Draw(HasLooks(face) ? &look : nullptr, mode);
        face->bounds = before;
    }
    const MultiCosmetic::Entry* const image = ImageOf(tab.page);
    if (Label* const caption = objFlags & kImagesOnly ? nullptr : CaptionPart(this)) {
        const Rect before = caption->bounds;
        const int32_t margin = SideMargin(this, caption) - kGap;  // texts have margins of their own
        const bool isLevel = objFlags & kLevel;
        Rect inner = tab.place;
        DInsetRect(&inner, isLevel ? margin : 1, isLevel ? 1 : margin);
        if (image) {  // the caption gets the room that the image leaves; at the left it reads upwards
            const bool isBefore = objFlags & kImageBefore, isFirst = isBefore != (side == 1);
            const int32_t room = (isLevel ? RectWidth(&image->bounds) : RectHeight(&image->bounds)) + kGap;
            // The edge is a reference into inner, so the next line narrows the caption's room on
            // the side of the image.
            int16_t& edge = isLevel ? isFirst ? inner.left : inner.right : isFirst ? inner.top : inner.bottom;
            edge = PinnedAdd16(edge, isFirst ? room : -room);
        }
        caption->Size(&inner, 0);
        caption->SetText(reinterpret_cast<const uint8_t*>(page.caption.data()), int32_t(page.caption.size()));
        // The page decides whether its text is UTF-16, so the font is set again for each caption.
        // The part may still have the variant for the tab drawn before.
        const int32_t font = TGetFontVariant(TGetFont(caption->textRec), page.flags & PageInfo::kUTF16);
        TSetRangeFont(caption->textRec, font, 0, INT32_MAX, kChangeUTF16, false);
        TDisposeFont(font);
        caption->Draw(nullptr, mode);
        caption->Size(&before, 0);
    }
    if (image) {
        const Rect place = PlaceOfImage(tab.place, tab.page);
        const uint64_t colors = image->fgColor | uint64_t{image->bgColor} << 32;
        // Keeps the image within a tab that is cut off or shorter than its contents.
        const ClipScope clip(tab.place);
        IDraw(image->image, nullptr, &place, colors, colors);
        ALAddAnimationToList(static_cast<Cosmetic*>(FindPart(this, kTabImagesPart)));
    }
    if (isGreyed) PaintRectOrGreyOut(tab.place, GetObjCanvasColor(this, kCanvasColor), true);
}
// An arrow has looks for being held, and for leading to no page. In an upright row these may be others.
void TabArray::DrawArrow(BasicObject* arrow, int32_t mode) {
    if (!HasLooks(arrow)) return DrawPart(this, nullptr, arrow, mode);
    constexpr int16_t kLooks = 3, kHeld = 1, kLeadsNowhere = 2;
    const auto* const looks = static_cast<const MultiCosmetic*>(arrow);
    const bool leads = NextPage(looks->partID == kIncrementPart ? 1 : -1, false) != Owner()->CurrentPage();
    int16_t look = !leads ? kLeadsNowhere : GetTrackedObj() == arrow ? kHeld : int16_t{0};
    if (!(objFlags & kLevel) && looks->count > kLooks) look += kLooks;
    DrawPart(this, &look, arrow, mode);
}
// The order gives the overlaps: the farthest row, the frame behind the nearer rows, those rows,
// the page's frame with the arrows, and finally the selected tab, which has to cover the frame's
// line. Parts with other IDs aren't drawn here, as they serve DrawTab as patterns.
void TabArray::Draw(void*, int32_t mode) {
    if (ObjIsHidden(this, true) && !gPanelState.drawEverything) return;
    // The elements of an array may have different pages, and the parts fit each in turn: marks would never end.
    const std::vector<Tab> tabs = FitParts(!FindOwningArray(this));
    const int32_t current = Owner() ? Owner()->CurrentPage() : -1;
    const auto rowOf = [&](const Tab& tab) {  // the distance from the page; 0 for the row with the selected tab
        if (!(objFlags & kSeveralRows)) return 0;
        return std::abs(objFlags & kLevel ? tab.place.top - frontRow.top : tab.place.left - frontRow.left);
    };
    int32_t farthest = 0;
    for (const Tab& tab : tabs) farthest = std::max(farthest, rowOf(tab));
    const auto drawAll = [&](bool selected, bool isFarthest) {  // the selected tab lies over its neighbours
        const Tab* last = nullptr;
        for (const Tab& tab : tabs) {
            // With a single row each distance is 0 and so is farthest. The first pass then draws
            // the unselected tabs, the second finds none, and the last call has to ask for the
            // farthest row to get the selected one.
            if ((tab.page == current) != selected || (rowOf(tab) == farthest) != isFarthest) continue;
            if (!DEmptyRect(&tab.place)) DrawTab(*(last = &tab), mode);
        }
        return last;
    };
    const Tab* const last = drawAll(false, true);
    if (last && farthest) DrawFrameOfRows(*last, mode);
    drawAll(false, false);
    ForEachPartFromBack([&](BasicObject* object) {
        const int32_t id = object->IsKindOf(kPartClass) ? static_cast<const Part*>(object)->partID : 0;
        const bool isArrow = id == kIncrementPart || id == kDecrementPart;
        if (id == kFramePart && object->IsKindOf(kCosmeticClass))
            DrawFrame(static_cast<Cosmetic*>(object), current, mode);
        else if (id == kFramePart)
            DrawPart(this, nullptr, object, mode);
        else if (isArrow && HasArrows(tabs))
            DrawArrow(object, mode);
    });
    drawAll(true, !farthest);
}

// Also the check for page numbers out of range, such as the -1 that stands for no page. A page
// barred from choice can still be chosen while the heap takes all input.
static bool CanBeChosen(TabControl* control, int32_t page) {
    const std::vector<PageInfo>& pages = control->Pages();
    return page >= 0 && size_t(page) < pages.size() &&
           (HeapTakesAllInput(control->heap) || !(pages[size_t(page)].flags & PageInfo::kNoChoice));
}
// Gives the current page if no other can be chosen in that direction, which DrawArrow uses to tell
// that an arrow leads nowhere. Without a control the result is -1.
int32_t TabArray::NextPage(int32_t step, bool wrap) {
    TabControl* const control = Owner();
    const int32_t current = control ? control->CurrentPage() : -1, count = control ? control->PageCount() : 0;
    for (int32_t i = 1; i < count; i++) {
        int32_t page = current + i * step;
        if (!wrap && (page < 0 || page >= count)) break;
        // The second remainder makes negative numbers positive: one step back from page 0 of 4
        // gives -1, then 3.
        page = (page % count + count) % count;
        if (CanBeChosen(control, page)) return page;
    }
    return current;
}

// The menu has all tabs, also those without room in the row.
int32_t TabArray::ChooseFromMenu(const Part* arrow) {
    constexpr int32_t kTabMenu = 154;
    TabControl* const control = Owner();
    const int32_t current = control->CurrentPage();
    BaseMenu* menu = nullptr;
    if (!arrow || NewListMenu(&menu, nullptr, kTabMenu)) return current;
    std::vector<int32_t> pages;
    for (const Tab& tab : Layout()) {
        const std::string& caption = control->Pages()[size_t(tab.page)].caption;
        // A failure ends the list before the page is noted, which keeps items and pages in step.
        if (AppendTextItem(menu, caption, tab.page == current)) break;
        pages.push_back(tab.page);
        if (!CanBeChosen(control, tab.page)) MenuDisableItem(menu, int32_t(pages.size()));
    }
    const auto now = std::find(pages.begin(), pages.end(), current);
    int32_t menuID = 0, chosen = 0;
    {
        const ObjCoordSystemScope port(this);
        MenuPopUpInRect(menu, &arrow->bounds, &menuID, &chosen, kMenuBelow, int32_t(now - pages.begin()) + 1, true);
    }
    DisposeMenu(menu);
    return chosen > 0 && size_t(chosen) <= pages.size() ? pages[size_t(chosen) - 1] : current;
}

// A press on a tab shows its page. An arrow shows the next page that can be chosen, or with the right button a menu.

uint32_t TabArray::Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) {
    const TabControl* const control = Owner();
    if (!at || IsHidden() || !control || tool.kind == kHitTestTool) return DDO::Mouse(tool, at, record);
    const std::vector<Tab> tabs = ShowsTabs() ? Layout() : std::vector<Tab>();
    const auto contains = [&](const Rect& r) { return DPtInRect(PackPoint(tool.where), &r); };
    const bool isOnArrow = IsOnArrow(this, tabs, tool.where);
    const bool isOnTab = std::any_of(tabs.begin(), tabs.end(), [&](const Tab& tab) { return contains(tab.place); });
    if (tool.kind == kPopUpTool && !isOnArrow) return DDO::Mouse(tool, at, record);
    if (!isOnTab && !isOnArrow) return 0;
    EndAtControl(at, this);
    if (tool.kind & 1) {
        record.cursor = 0;
        return kIdleAction;
    }
    const bool isOperable = HeapTakesAllInput(heap) || (PartIsOperable(owner) && !ObjIsDisabled(owner, true));
    if (tool.kind == kPopUpTool && isOperable) return kButtonAction;
    if (tool.kind != kPressTool || !isOperable) return kSwallowedAction;
    record.track = {heap, this, tool.where, 0};
    return kTrackAction;
}
// Called for the press, then repeatedly while an arrow is held, and for the release. A reply with
// kReplyTrackOn keeps the tracking going. A press on a tab answers without it, so the later calls
// concern arrows.
uint32_t TabArray::Doit(DoitStep at, uint32_t action, ActionRecord& record) {
    TabControl* const control = Owner();
    if (at && at->part == kObjectItself && action == kButtonAction && control) {
        // The row may be gone by the time the menu closes, so the watcher is asked before control
        // is used again.
        const ObjWatcher self(this);
        const int32_t chosen = ChooseFromMenu(FindPart(this, kIncrementPart));
        return self && CanBeChosen(control, chosen) ? control->SelectPage(chosen) : 0;
    }
    if (!at || at->part != kObjectItself || action != kTrackAction || !control) return DDO::Doit(at, action, record);
    // An arrow that is held goes on to further pages, the first time after a while.
    constexpr uint32_t kFirstRepeatMs = 1280, kRepeatMs = 384;
    // Kept between the calls of one press, and shared by all rows.
    static uint32_t dueMs;
    const bool isPress = record.event.what == weMouseDown;
    if (record.event.what == weMouseUp || record.event.what == weAbortTrack) {
        BasicObject* const held = GetTrackedObj();
        // The tracked object is cleared before the arrow is marked, so that it is redrawn without
        // its held look.
        SetTrackedObj(nullptr);
        if (held && held->owner == this) oUpdate(held, 0);
        return 0;
    }
    int32_t page = isPress ? TabAt(record.where) : -1;
    // Mouse starts tracking on a tab or an arrow only, so a press that hits no tab is on an arrow.
    const bool isArrow = page < 0;
    // The signed difference stays right when the clock passes its 32-bit end: with dueMs at 100
    // and the clock at 0xFFFFFF00 it is -356, so the arrow still waits.
    if (!isPress && (int32_t(MilliSecs() - dueMs) < 0 || IsReleaseHeld(HeapGetTop(heap)))) return kReplyTrackOn;
    if (isArrow) {
        Part* const up = FindPart(this, kIncrementPart);
        // The point where the press began decides the direction, so it doesn't change if the
        // pointer wanders off the arrow.
        const bool isUp = up && DPtInRect(PackPoint(record.track.where), &up->bounds);
        page = NextPage(isUp ? 1 : -1, false);
        if (isPress) SetTrackedObj(isUp ? up : FindPart(this, kDecrementPart));
        dueMs = MilliSecs() + (isPress ? kFirstRepeatMs : kRepeatMs);
    }
    const uint32_t reply = CanBeChosen(control, page) ? control->SelectPage(page) : 0;
    return isArrow ? reply | kReplyTrackOn : reply;
}
