#include "panel/WindowMenus.h"

#include <unordered_map>

#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "menus/MenuItems.h"
#include "panel/KeyFocus.h"
#include "panel/WindowAreas.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"
#include "windows/Windows.h"

static auto& Bars() {
    static auto& bars = *new std::unordered_map<const ObjectHeap*, MenuLink>;
    return bars;
}
BaseMenu* GetHeapMenuBar(const ObjectHeap* heap) {
    const auto found = Bars().find(heap);
    return found == Bars().end() ? nullptr : found->second.Get();
}
void SetHeapMenuBar(ObjectHeap* heap, BaseMenu* bar) {
    if (bar)
        Bars()[heap] = bar;
    else
        Bars().erase(heap);
}

int32_t UpdateMenusForWindow(WindHandle) {
    return 1;
}

// Keys that move in a text are for who has the focus.
static bool IsForFocus(const WEvent& key, const ObjectHeap* heap) {
    const uint16_t code = key.input.virtualKey;
    return HeapExtension(heap)->keyFocus && ((code >= vkUp && code <= vkRight) || code == vkHome || code == vkEnd);
}
bool TranslateMenuKey(WEvent* key, ObjectHeap* heap) {
    BaseMenu* const bar = GetHeapMenuBar(heap);
    if (!bar || IsForFocus(*key, heap)) return false;
    Rect place;
    const bool shows = GetMenuBarRect(heap, &place);
    const HeapPortScope port(heap);
    return MenuTranslateShortcut(bar, key, shows ? &place : nullptr);
}

int32_t TrackWindowMenuBar(const WEvent* event, ObjectHeap* heap) {
    BaseMenu* const bar = GetHeapMenuBar(heap);
    Rect place;
    if (!bar || !GetMenuBarRect(heap, &place)) return 0;
    const ObjWatcher panel(HeapExtension(heap));
    FinishKeyFocusEdit(heap);
    WEvent selection = {};
    selection.what = weMenuSelect;
    selection.window = event->window;
    MenuEvent& chosen = MenuEventOf(selection);
    int32_t item = 0;
    uint64_t command = 0;
    {
        const HeapPortScope port(heap);
        if (!panel || !MenuBarSelect(bar, &place, event->input.where, event, &chosen.menuID, &item, &command)) return 0;
    }
    chosen.item = item;
    chosen.command = static_cast<uint32_t>(command);
    return panel ? HandleMenuSelection(selection, heap) : 0;
}

int32_t HandleMenuSelection(const WEvent&, ObjectHeap*) {
    return 0;
}
