/*
 * Keeps a menu bar for each heap and carries out the commands in it that concern a panel or its
 * VI. A click goes through TrackWindowMenuBar and ends in HandleMenuSelection, which looks the
 * item's number up in kCommands; UpdateMenusForWindow uses the same table to enable and check the
 * items. A number that isn't in the table gives 0, which leaves the command to the caller. Some
 * steps can close the panel, so watchers guard what is used after them.
 */
#include "panel/WindowMenus.h"

#include <unordered_map>

#include "actions/EventContexts.h"
#include "actions/Requests.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/SuperCluster.h"
#include "menus/MenuItems.h"
#include "panel/KeyFocus.h"
#include "panel/VIWindows.h"
#include "panel/WindowAreas.h"
#include "vi/VI.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"
#include "windows/Windows.h"

namespace {

auto& Bars() {
    // Allocated and not deleted, so that no links are released while the process exits. The key is
    // the heap's address: set the bar to null before the heap is disposed of, or a later heap at
    // that address would find it.
    static auto& bars = *new std::unordered_map<const ObjectHeap*, MenuLink>;
    return bars;
}

// Commands that concern a panel or its VI. Menus have them as the numbers of their items; others are the application's.

struct Target {
    ObjectHeap* heap;
    VirtualInstrument* vi;
    WindHandle window;
};

bool Always(const Target&) {
    return true;
}
bool HasRun(const VirtualInstrument& vi) {
    const VITypes kind = vi.GetKind();
    return kind != kGlobalVI && kind != kControlVI;
}
bool MayRun(const Target& target) {
    const uint32_t state = target.vi->GetExecState();
    // Compared as whole values, not as bits: a state with a further bit set disables the command.
    return HasRun(*target.vi) && (state == kVIIsIdle || state == kVIRunsTopLevel);
}
bool MayStop(const Target& target) {
    return HasRun(*target.vi) && target.vi->Execution().IsRunning();
}
bool EditsText(const Target& target) {
    return HeapExtension(target.heap)->editObject;
}
bool MayMaximize(const Target& target) {
    return WGetStyle(target.window) & kResizableStyle;
}
bool IsMaximized(const Target& target) {
    return WIsMaximized(target.window);
}

// The clipboard commands take the way of a key press, so that one handler serves the menu and the
// keyboard.
void GiveKey(const Target& target, uint16_t virtualKey) {
    WEvent key = {};
    key.what = weKey;
    key.window = target.window;
    key.input.virtualKey = virtualKey;
    HandlePanelKey(key, target.heap);
}
void Cut(const Target& target) {
    GiveKey(target, vkCut);
}
void Copy(const Target& target) {
    GiveKey(target, vkCopy);
}
void Paste(const Target& target) {
    GiveKey(target, vkPaste);
}
void Run(const Target& target) {
    // Ending the edit can run code that closes the panel or changes its state. So the panel is
    // checked first, and then MayRun once more, although the caller has just asked it.
    const ObjWatcher panel(HeapExtension(target.heap));
    FinishKeyFocusEdit(target.heap);  // the program gets what was typed
    if (panel && MayRun(target)) target.vi->Execution().Go();
}
void Stop(const Target& target) {
    target.vi->Execution().Abort();
}
void ResetValues(const Target& target) {
    RevertPanelToDefaults(target.heap);
}
void Maximize(const Target& target) {
    const int32_t state = WIsMaximized(target.window) ? kNormalWindow : kMaximizedWindow;
    WBringToFront(target.window);
    WSetWindowState(target.window, state, 1);
}

constexpr struct MenuCommand {
    uint64_t number;
    bool (*isEnabled)(const Target& target);
    void (*carryOut)(const Target& target);
    // Null means that the item has no check mark to update.
    bool (*isChecked)(const Target& target) = nullptr;
} kCommands[] = {
    {667, EditsText, Cut},
    {668, EditsText, Copy},
    {669, EditsText, Paste},
    {735, MayRun, Run},
    {737, MayStop, Stop},
    {743, Always, ResetValues},
    {791, MayMaximize, Maximize, IsMaximized},
};

// Commands use vi and window without tests of their own, so they may be called just after this has
// returned true.
bool FindTarget(ObjectHeap* heap, Target* out) {
    *out = {heap, heap ? HeapGetVI(heap) : nullptr, heap ? HeapGetWindow(heap) : nullptr};
    return out->vi && out->window;
}

}  // namespace

uint32_t RevertPanelToDefaults(ObjectHeap* heap) {
    constexpr uint32_t kRevertToDefaults = 42;
    BasicObject* const root = HeapExtension(heap)->root;
    if (!ObjIsKindOf(root, kFrontPanelClass)) return kReplyFailed;
    const ObjWatcher panel(root);
    // What was typed has to be taken over before the reset; afterwards it would replace a default
    // value again.
    FinishKeyFocusEdit(heap);
    if (!panel) return kReplyFailed;
    NewDoEventContext context;
    InitDoitRec(context.First(), root, FourCC("FPSC"), kObjectItself, 0);
    ActionRecord record;
    record.heap = heap;
    return HeapDoitEx(heap, context.First(), kRevertToDefaults, record);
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

int32_t UpdateMenusForWindow(WindHandle window) {
    ObjectHeap* const heap = HeapFromWindow(window ? window : WActiveDocWind(0));
    BaseMenu* const bar = heap ? GetHeapMenuBar(heap) : nullptr;
    Target target;
    if (!bar || !FindTarget(heap, &target)) return 1;  // there is nothing to be done
    for (const MenuCommand& command : kCommands) {
        BaseMenu* menu = nullptr;
        const int32_t position = MenuFindItemByID(bar, command.number, true, &menu);
        // 0 means that this bar doesn't have the command; otherwise the position counts within the
        // menu returned.
        if (!position) continue;
        command.isEnabled(target) ? MenuEnableItem(menu, position) : MenuDisableItem(menu, position);
        if (command.isChecked) MenuCheckItem(menu, position, command.isChecked(target));
    }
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
    // Shortcuts also work when the window shows no bar; there is then just no place to pass.
    return MenuTranslateShortcut(bar, key, shows ? &place : nullptr);
}

int32_t TrackWindowMenuBar(const WEvent* event, ObjectHeap* heap) {
    BaseMenu* const bar = GetHeapMenuBar(heap);
    Rect place;
    if (!bar || !GetMenuBarRect(heap, &place)) return 0;
    const ObjWatcher panel(HeapExtension(heap));
    WEvent selection = {};
    selection.what = weMenuSelect;
    selection.window = event->window;
    MenuEvent& chosen = MenuEventOf(selection);
    int32_t item = 0;
    uint64_t command = 0;
    {
        // The port is restored before the command runs, since that may close the window.
        const HeapPortScope port(heap);
        if (!MenuBarSelect(bar, &place, event->input.where, event, &chosen.menuID, &item, &command)) return 0;
    }
    chosen.item = item;
    chosen.command = static_cast<uint32_t>(command);
    return panel ? HandleMenuSelection(selection, heap) : 0;
}

int32_t HandleMenuSelection(const WEvent& selection, ObjectHeap* heap) {
    Target target;
    if ((selection.what != weMenuSelect && selection.what != wePostFilterMenuSelect) || !FindTarget(heap, &target))
        return 0;
    const uint32_t number = MenuEventOf(const_cast<WEvent&>(selection)).command;
    for (const MenuCommand& command : kCommands) {
        if (command.number != number) continue;
        RememberMenuLaunchVI(nullptr);
        // Tested again, as the state may have changed since the menu was updated. A disabled
        // command still counts as handled, so the caller doesn't look further for it.
        if (command.isEnabled(target)) command.carryOut(target);
        return 1;
    }
    return 0;
}
