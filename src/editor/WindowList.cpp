/*
 * Lists the windows that belong to a VI, sorts them, and fills the windows menu from such a list.
 * VIOf leads from a window to its VI by way of the window's heap. RebuildWindowsMenu puts the
 * heap's pointer into each menu item, and ActivateWindowOfMenu reads it back when an item is
 * chosen, checking it first, as the heap may be gone by then. Separately,
 * AutoSuspendAllNonModalInput defers the events of panels for as long as the object lives.
 */
#include "editor/WindowList.h"

#include <algorithm>
#include <string>

#include "heapobjs/OHExtension.h"
#include "menus/MenuItems.h"
#include "mgcore/DebugStream.h"
#include "mgcore/PathRef.h"
#include "mgcore/StringUtils.h"
#include "panel/VIWindows.h"
#include "panelmenus/AppMenus.h"
#include "panelmenus/MenuTrees.h"
#include "qxrt/Strings.h"
#include "vi/VI.h"
#include "vi/VISet.h"
#include "windows/Windows.h"

namespace {

VirtualInstrument* VIOf(WindHandle window) {
    ObjectHeap* const heap = WIsWindow(window) ? HeapFromWindow(window) : nullptr;
    return heap ? HeapGetVI(heap) : nullptr;
}
// Without any kinds the filter lets everything pass, whichever way exclude is set.
bool Accepts(const WindowFilter& filter, uint32_t kind) {
    const bool isListed = std::find(filter.kinds.begin(), filter.kinds.end(), kind) != filter.kinds.end();
    return filter.exclude ? !isListed : filter.kinds.empty() || isListed;
}

// kAsListed gives an empty text for every window, so they compare as equal and keep their order. A
// window without a VI has a title but no other text.
std::string TextOf(WindHandle window, QXWindowList::Key key) {
    VirtualInstrument* const vi = VIOf(window);
    if (key == QXWindowList::kByTitle) {
        uint8_t title[256] = {};
        if (WIsWindow(window)) WGetTitle(window, title);
        return PStrToStdString(title);
    }
    if (!vi || key == QXWindowList::kAsListed) return {};
    if (key == QXWindowList::kByVIName) return GetVIDisplayName(vi);
    const PathRef path(vi->Identity().GetPath());
    return key == QXWindowList::kByPath ? path.ToString() : path.ElementName();
}
int32_t Compare(const std::string& a, const std::string& b) {
    return PStrCaseCmp(AsPStr(a), AsPStr(b));
}

// The items of the menu are written and read under this type, so both sides must use the same one.
constexpr uint32_t kWindowData = FourCC("OHnd");

}  // namespace

// A window that is listed already keeps its first entry, even if it comes again with another kind.
void QXWindowList::AddWindow(WindHandle window, uint32_t kind, const WindowFilter& filter) {
    const auto isSame = [=](const Window& other) { return other.window == window; };
    if (Accepts(filter, kind) && std::none_of(m_windows.begin(), m_windows.end(), isSame))
        m_windows.push_back({window, kind});
}
void QXWindowList::Rebuild(const WindowFilter& filter) {
    m_windows.clear();
    for (WindHandle window = WFirstWindow(); window; window = WNextWindow(window)) {
        const bool isSeen = WIsVisible(window) || WIsMinimized(window);
        if (isSeen && VIOf(window)) AddWindow(window, kPanelWindow, filter);
    }
}
// Keys must come without gaps or repeats, and kByStacking must stand alone: title, kNoKey, path is
// refused. A refused call leaves the list unchanged.
bool QXWindowList::Sort(Key primary, Key secondary, Key tertiary, bool reverse) {
    const bool hasStacking = primary == kByStacking || secondary == kByStacking || tertiary == kByStacking;
    const bool isTwice = primary == secondary || primary == tertiary || (secondary == tertiary && secondary != kNoKey);
    const bool hasGap = secondary == kNoKey && tertiary != kNoKey;
    if (primary == kNoKey || isTwice || hasGap || (hasStacking && secondary != kNoKey)) {
        DbgMsg(kDWarnInternal) << "Invalid sort specified: primary: " << int32_t{primary}
                               << " secondary: " << int32_t{secondary} << " tertiary: " << int32_t{tertiary};
        return false;
    }
    std::vector<WindHandle> stacked;
    for (WindHandle window = WFirstWindow(); hasStacking && window; window = WNextWindow(window))
        stacked.push_back(window);
    struct Entry {
        Window window;
        ptrdiff_t place;
        std::string texts[3];
    };
    std::vector<Entry> entries;
    for (const Window& w : m_windows) {  // titles come from the X server: each is asked for only once
        const auto text = [&](Key key) { return hasStacking || key == kNoKey ? "" : TextOf(w.window, key); };
        // A window that is no longer open isn't found in stacked and gets the place behind the
        // last one.
        entries.push_back({w,
                           std::find(stacked.begin(), stacked.end(), w.window) - stacked.begin(),
                           {text(primary), text(secondary), text(tertiary)}});
    }
    std::stable_sort(entries.begin(), entries.end(), [=](const Entry& first, const Entry& second) {
        // Reversing swaps the operands instead of negating the result, as equal entries must
        // compare false both ways. They keep their listed order even in reverse.
        const Entry &a = reverse ? second : first, &b = reverse ? first : second;
        if (hasStacking) return a.place < b.place;
        for (size_t i = 0; i < std::size(a.texts); i++)
            if (const int32_t order = Compare(a.texts[i], b.texts[i])) return order < 0;
        return false;
    });
    std::transform(entries.begin(), entries.end(), m_windows.begin(), [](const Entry& entry) { return entry.window; });
    return true;
}

AutoSuspendAllNonModalInput::AutoSuspendAllNonModalInput() {
    for (WindHandle window = WFirstWindow(); window; window = WNextWindow(window)) {
        VirtualInstrument* const vi = WGetStyle(window) & kModalStyle ? nullptr : VIOf(window);
        if (!vi || !IsValidVI(vi)) continue;
        m_suspended.push_back(vi);
        DeferPanelEvents(vi);
    }
}
AutoSuspendAllNonModalInput::~AutoSuspendAllNonModalInput() {
    // Goes through the VIs that were deferred, not the windows open now, as windows may have come
    // or gone since.
    for (VirtualInstrument* const vi : m_suspended)
        if (IsValidVI(vi)) EndDeferPanelEvents(vi);
}

// The menu of windows.

static std::string ShortTitle(const VirtualInstrument& vi) {
    constexpr size_t kLongest = 68;
    std::string title = BuildVIWindowTitle(vi);
    if (title.size() <= kLongest) return title;
    // 65 bytes and the three dots make 68. A last character that isn't ASCII is taken off below,
    // even a whole one: if it has two bytes, 63 bytes and the dots remain.
    title.resize(kLongest - 3);
    while (!title.empty() && (title.back() & 0xC0) == 0x80) title.pop_back();  // doesn't cut a character in pieces
    if (!title.empty() && title.back() & 0x80) title.pop_back();
    return title + "...";
}
void RebuildWindowsMenu() {
    constexpr uint64_t kFullSize = 791;
    const MenuTreeLock lock;
    BaseMenu* const menu = MenuMgrGetMenu(kWindowsMenu);
    const AsPStr tag(GetRTMReservedTag(kWindowsTag));
    // The group of the last build marks the place. If it starts at 5, behind is 4, and after the
    // group is deleted three new items go in behind 4, 5 and 6. Without a group they follow the
    // kFullSize item, or else the end of the menu.
    int32_t behind = MenuFindItemByTag(menu, tag, false) - 1;
    if (behind >= 0)
        MenuDeleteGroup(menu, behind + 1);
    else
        behind = MenuFindItem(menu, kFullSize) ? MenuFindItem(menu, kFullSize) : MenuCountItems(menu);
    QXWindowList list;
    list.Rebuild();
    list.Sort(QXWindowList::kByStacking);
    int32_t count = 0;
    for (const QXWindowList::Window& entry : list.Windows()) {
        // Rebuild has taken only windows for which VIOf finds a VI, so there is no check here.
        VirtualInstrument* const vi = VIOf(entry.window);
        ObjectHeap* const heap = vi->GetFPHeap();
        BaseMenuItem* item = nullptr;
        if (NewListMenuItem(&item, nullptr, 0, nullptr, &heap, sizeof heap, kWindowData)) break;
        AsListMenuItem(item)->SetName(AsPStr(ShortTitle(*vi)), 0);
        item->SetChecked(entry.window == WActiveDocWind(0));
        if (MenuInsertItem(menu, item, behind + count)) break;
        count++;
    }
    // Done after a failure too, so that the next build finds the items made so far by their tag.
    if (count) MenuGroupItems(menu, behind + 1, count, tag);
}
bool ActivateWindowOfMenu(int32_t position) {
    ObjectHeap* heap = nullptr;
    BaseMenu* const menu = MenuMgrGetMenu(kWindowsMenu);
    // False means that the position holds no item of this list. An item whose window is gone still
    // gives true.
    if (position < 1 || position > MenuCountItems(menu) ||
        MenuGetItemData(menu, position, &heap, sizeof heap, kWindowData) != int32_t{sizeof heap})
        return false;
    const WindHandle window = IsValidObjHeap(heap) ? HeapGetWindow(heap) : nullptr;
    if (!window) {
        DbgMsg(kDWarnInternal) << "Stale heap stored in menu item.";
        return true;
    }
    WBringToFront(window);
    // Asked again, as the window may be gone after WBringToFront.
    if (WIsWindow(window)) WActivate(window, 1);
    return true;
}
