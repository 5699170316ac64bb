#include "panelmenus/WindowMenus.h"

#include <unordered_map>

#include "QXManager/TextRecord.h"
#include "actions/Requests.h"
#include "heapobjs/Above.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/EventContexts.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/LabelEditing.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/Selection.h"
#include "heapobjs/SuperCluster.h"
#include "menus/BaseMenu.h"
#include "menus/MenuItems.h"
#include "panel/KeyFocus.h"
#include "panel/KeyMap.h"
#include "panel/ObjectClipboard.h"
#include "panel/PanelEvents.h"
#include "panel/PanelLog.h"
#include "panel/Retrieval.h"
#include "panel/Toolbar.h"
#include "panel/UsersPlace.h"
#include "panel/VIWindows.h"
#include "panel/WindowAreas.h"
#include "panelmenus/Above.h"
#include "panelmenus/AppMenus.h"
#include "panelmenus/MenuTrees.h"
#include "panelmenus/RunTimeMenus.h"
#include "tdcore/TDUtilityCompare.h"
#include "vi/Above.h"
#include "vi/FPDCODataInterface.h"
#include "vi/VI.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"
#include "windows/TrackingLoop.h"
#include "windows/Windows.h"

namespace {

auto& Bars() {
    static auto& bars = *new std::unordered_map<const ObjectHeap*, MenuLink>;
    return bars;
}

// Commands for a panel or its VI. Items of menus have their numbers; all other numbers are commands of the application.

struct Target {
    ObjectHeap* heap;
    VirtualInstrument* vi;
    WindHandle window;
};

bool HasRun(const VirtualInstrument& vi) {
    const VITypes kind = vi.GetKind();
    return kind != kGlobalVI && kind != kControlVI;
}
// False when a viewer elsewhere controls the panel, or it shows a record of its log.
bool MayChangeValues(const Target& target) {
    return !IsRetrieving(*target.vi) && !IsControlledElsewhere(target.vi);
}
// A VI without the Run button can't be started by a command either. But it can be resumed, since callers of a suspended
// VI would wait for ever.
bool MayRun(const Target& target) {
    const bool mayBegin = MayStartForUser(*target.vi) && !(target.vi->hiddenButtons & kNoRunButton);
    const bool isSuspended = target.vi->GetExecState() == kVIRunsTopLevel;
    return HasRun(*target.vi) && (mayBegin || isSuspended) && MayChangeValues(target);
}
bool MayStop(const Target& target) {
    return HasRun(*target.vi) && target.vi->Execution().IsRunning() && !(target.vi->hiddenButtons & kNoAbortButton);
}
bool HasSelectedText(const Target& target) {
    const BasicObject* const focus = FindKeyNavigationOwner(target.heap);
    const Label* const text = focus ? EditedLabel(focus->heap) : nullptr;
    return text && text->textRec && TGetSelection(text->textRec, nullptr, nullptr);
}
// Cut, Copy and Paste work on the cells of tables. The Delete key doesn't.
bool IsInTable(const Target& target) {
    const BasicObject* const focus = FindKeyNavigationOwner(target.heap);
    return ObjIsKindOf(focus, kTableControlClass) || ObjIsKindOf(focus, kDigitalTableClass);
}
bool MayDelete(const Target& target) {
    return HasSelectedText(target) && PartIsOperable(FindKeyNavigationOwner(target.heap));
}
bool MayCut(const Target& target) {
    return MayDelete(target) || IsInTable(target);
}
bool MayPaste(const Target& target) {
    return CanPaste(target.heap) || IsInTable(target);
}
// True when objects are selected in a panel that is being edited.
bool CopiesObjects(const Target& target) {
    const bool isEdited = HeapTakesAllInput(target.heap) && target.vi->GetKind() != kClipboardVI;
    return isEdited && !FindKeyNavigationOwner(target.heap) && HeapSelectionCount(target.heap);
}
bool MayCopy(const Target& target) {
    return HasSelectedText(target) || IsInTable(target) || CopiesObjects(target);
}
bool MayMaximize(const Target& target) {
    return WGetStyle(target.window) & kResizableStyle;
}
bool IsMaximized(const Target& target) {
    return WIsMaximized(target.window);
}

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
    if (CopiesObjects(target)) {
        CopySelectionToClipboard(target.heap, kCopyCommand);
        return;
    }
    GiveKey(target, vkCopy);
}
void Paste(const Target& target) {
    GiveKey(target, vkPaste);
}
void Delete(const Target& target) {
    GiveKey(target, vkDelete);
}
void Run(const Target& target) {
    const ObjWatcher panel(HeapExtension(target.heap));
    FinishKeyFocusEdit(target.heap);  // gives the typed text to the program first
    if (!panel || CheckHierarchyLogPaths(*target.vi, true)) return;
    if (panel && MayRun(target)) RunForUser(*target.vi, false);
}
void Stop(const Target& target) {
    AbortForUser(*target.vi);
}
void ResetValues(const Target& target) {
    const ObjWatcher panel(HeapExtension(target.heap));
    FinishKeyFocusEdit(target.heap);
    if (panel && !ResetValuesElsewhere(*target.vi)) RevertPanelToDefaults(target.heap, true);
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
    bool (*isChecked)(const Target& target) = nullptr;
} kCommands[] = {
    {667, MayCut, Cut},
    {668, MayCopy, Copy},
    {669, MayPaste, Paste},
    {670, MayDelete, Delete},
    {735, MayRun, Run},
    {737, MayStop, Stop},
    {743, MayChangeValues, ResetValues},
    {791, MayMaximize, Maximize, IsMaximized},
};

bool FindTarget(ObjectHeap* heap, Target* out) {
    *out = {heap, heap ? HeapGetVI(heap) : nullptr, heap ? HeapGetWindow(heap) : nullptr};
    return out->vi && out->window;
}

}  // namespace

static void TellOfDefaults(const SuperCluster* panel, bool byUser) {
    const ObjWatcher lives(panel);  // a program may close the panel
    for (int32_t i = 0; lives && panel->ddoList && i < panel->ddoList->count; i++) {
        const BasicObject* const object = panel->ddoList->At(i);
        const auto* const controller = ObjIsKindOf(object, kFPDCOClass) ? static_cast<const FPDCO*>(object) : nullptr;
        FPDCOData* const data = controller && controller->ddo ? controller->data : nullptr;
        if (!data || !data->hasOld) continue;
        if (byUser && CompareDataTDR(data->Type(), data->old.data, data->operate.data, 0, 0))
            RaiseValueChange(controller->ddo);
        else
            data->hasOld = false;
    }
}
uint32_t RevertPanelToDefaults(ObjectHeap* heap, bool byUser) {
    constexpr uint32_t kRevertToDefaults = 42;
    BasicObject* const root = HeapExtension(heap)->root;
    if (!ObjIsKindOf(root, kFrontPanelClass)) return kReplyFailed;
    const ObjWatcher panel(root);
    FinishKeyFocusEdit(heap);
    if (!panel) return kReplyFailed;
    NewDoEventContext context;
    InitDoitRec(context.First(), root, FourCC("FPSC"), kObjectItself, 0);
    ActionRecord record;
    record.heap = heap;
    const uint32_t reply = HeapDoitEx(heap, context.First(), kRevertToDefaults, record);
    if (!panel) return reply;
    ResetPictureViews(heap);  // else the new pictures may lie out of sight
    TellOfDefaults(static_cast<const SuperCluster*>(root), byUser);
    return reply;
}

BaseMenu* GetHeapMenuBar(const ObjectHeap* heap) {
    constexpr int32_t kHiddenBar = 4;  // a bar that isn't shown; only its keys work
    const auto found = Bars().find(heap);
    if (found != Bars().end()) return found->second.Get();
    VirtualInstrument* const vi = heap && heap->kind == kPanelHeap ? HeapGetVI(heap) : nullptr;
    if (!vi || HeapGetTop(const_cast<ObjectHeap*>(heap)) != heap) return nullptr;
    BaseMenu* const own = UsesRunTimeMenu(*vi) ? GetVIRunTimeMenu(vi) : nullptr;
    if (own) return own;
    return MenuMgrGetMenu(HeapExtension(heap)->winFlags & kFrameMenuBar ? int32_t{kDefaultMenuBar} : kHiddenBar);
}
void SetHeapMenuBar(ObjectHeap* heap, BaseMenu* bar) {
    if (bar)
        Bars()[heap] = bar;
    else
        Bars().erase(heap);
}

static void UpdateCommands(const Target& target, BaseMenu* bar) {
    for (const MenuCommand& command : kCommands) {
        BaseMenu* menu = nullptr;
        const int32_t position = MenuFindItemByID(bar, command.number, true, &menu);
        if (!position) continue;
        command.isEnabled(target) ? MenuEnableItem(menu, position) : MenuDisableItem(menu, position);
        if (command.isChecked) MenuCheckItem(menu, position, command.isChecked(target));
    }
}
int32_t UpdateMenusForWindow(WindHandle window) {
    ObjectHeap* const heap = HeapFromWindow(window);
    BaseMenu* const bar = heap ? GetHeapMenuBar(heap) : nullptr;
    Target target;
    if (!bar || !FindTarget(heap, &target)) return 1;  // there is nothing to update
    if (IsVIMenuTrackingBlocked(target.vi)) return 0;
    const MenuTreeLock lock;
    const bool isOwn = IsRunTimeMenu(bar);  // the items of the program's bar follow the application's
    BaseMenu* const updated = isOwn ? MenuMgrGetMenu(kDefaultMenuBar) : bar;
    UpdateAppCommands(heap, updated);
    UpdateCommands(target, updated);
    if (isOwn) RefreshVIRunTimeMenu(target.vi);
    // Where a program's menu names items that the application doesn't offer, the separators around them are left.
    for (const auto& title : bar->items)
        if (title) MenuHideSeparators(title->GetSubMenu());
    return 1;
}

// True for keys that move in a text when a control has the focus.
static bool IsForFocus(const WEvent& key, const ObjectHeap* heap) {
    const uint16_t code = key.input.virtualKey;
    return HeapExtension(heap)->keyFocus && ((code >= vkUp && code <= vkRight) || code == vkHome || code == vkEnd);
}
// Answers the underlined letter of a menu's title if it is pressed with Alt and Control is the key for shortcuts; 0:
// the key opens no menu. A control that has this key gets it instead.
static uint32_t FindTitleKey(const WEvent& key, ObjectHeap* heap, const BaseMenu* bar) {
    const uint32_t held = key.input.modifiers & (kAltModifier | kControlModifier | kShiftModifier);
    if (held != kAltModifier || !WUsesControlAsMeta() || !bar->IsBar()) return 0;
    const uint32_t letter = static_cast<const ListMenu*>(bar)->MnemonicOf(key.input);
    return letter && !KeyMap(heap).targetForEvent(key) ? letter : 0;
}
// The key for context help works on every panel, even if a program's menu lacks the item.
static bool TranslateHelpKey(WEvent* key) {
    constexpr uint32_t kContextHelp = 793;
    WEvent command = *key;
    if (!MenuTranslateShortcut(MenuMgrGetMenu(kDefaultMenuBar), &command) || command.what != weMenuSelect ||
        MenuEventOf(command).command != kContextHelp)
        return false;
    *key = command;
    return true;
}
// A program that gets a choice has got the typed text before; shortcuts leave the user in it. Commands of the
// application may be for that text.
static void FinishTextForProgram(const MenuEvent& chosen, ObjectHeap* heap, bool byShortcut) {
    BaseMenu* const menu = chosen.menuID ? MenuMgrGetMenu(chosen.menuID) : nullptr;
    BaseMenu* appMenu = nullptr;
    int32_t position = 0;
    if (!menu || !IsRunTimeMenu(menu) || RTMMapToAppItem(menu, int32_t(chosen.item), &appMenu, &position)) return;
    const UsersPlace user(heap);
    FinishKeyFocusEdit(heap);
    if (byShortcut) user.Return(true);
}
bool TranslateMenuKey(WEvent* key, ObjectHeap* heap, bool mayAsk) {
    BaseMenu* const bar = GetHeapMenuBar(heap);
    if (!bar || IsForFocus(*key, heap) || IsVIMenuTrackingBlocked(HeapGetVI(heap))) return false;
    Rect place;
    const bool shows = GetMenuBarRect(heap, &place);
    if (const uint32_t letter = shows ? FindTitleKey(*key, heap, bar) : 0) {
        key->input.virtualKey = vkPopupMenuBar;
        key->input.character = letter;
    }
    const WEvent pressed = *key;
    const bool opens = shows && pressed.input.virtualKey == vkPopupMenuBar;
    const ObjWatcher panel(HeapExtension(heap));
    if (!opens || !mayAsk || !AskForMenuActivation(heap, pressed)) {
        const HeapPortScope port(heap);
        if (!MenuTranslateShortcut(bar, key, shows ? &place : nullptr) &&
            !(IsRunTimeMenu(bar) && TranslateHelpKey(key)))
            return false;
        const bool isChosen = key->what == weMenuSelect;
        if (opens || !mayAsk || !isChosen || !AskForMenuActivation(heap, pressed)) {
            if (isChosen && panel) FinishTextForProgram(MenuEventOf(*key), heap, !opens);
            return true;
        }
    }
    key->what = kNoEvent;
    return true;
}

int32_t TrackWindowMenuBar(const WEvent* event, ObjectHeap* heap) {
    BaseMenu* const bar = GetHeapMenuBar(heap);
    Rect place;
    if (!bar || !GetMenuBarRect(heap, &place)) return 0;
    if (!UpdateMenusForWindow(event->window)) {
        WBeep();
        return 0;
    }
    if (event->what != wePostFilterMouseActivateMenu && AskForMenuActivation(heap, *event)) return 1;
    // The button may be up by now.
    const bool isReleased = event->what == wePostFilterMouseActivateMenu && !WIsHeldDown(*event);
    const ObjWatcher panel(HeapExtension(heap));
    WEvent selection = {};
    selection.what = weMenuSelect;
    selection.window = event->window;
    MenuEvent& chosen = MenuEventOf(selection);
    int32_t item = 0;
    uint64_t command = 0;
    {
        const HeapPortScope port(heap);
        if (!MenuBarSelect(bar, &place, event->input.where, &chosen.menuID, &item, &command, isReleased)) return 0;
    }
    chosen.item = item;
    chosen.command = static_cast<uint32_t>(command);
    if (panel) FinishTextForProgram(chosen, heap, false);
    return panel ? HandleMenuSelection(selection, heap) : 0;
}

// Tells programs of a choice first. True: nothing is left to do. If a program's item stands for an item of the
// application, the choice becomes that item.
static bool IsForProgram(const Target& target, MenuEvent* chosen) {
    BaseMenu* const menu = chosen->menuID ? MenuMgrGetMenu(chosen->menuID) : nullptr;
    const auto position = int32_t(chosen->item);
    if (!menu || !position) return false;
    BaseMenu* appMenu = nullptr;
    int32_t appPosition = 0;
    const bool isAppItem = !IsRunTimeMenu(menu) || RTMMapToAppItem(menu, position, &appMenu, &appPosition);
    if (!isAppItem && IsControlledElsewhere(target.vi)) return true;  // somebody else operates the program
    if (HandleRunTimeMenuSelection(target.vi, menu, position, isAppItem) || !isAppItem) return true;
    if (appMenu) {
        chosen->menuID = MenuGetID(appMenu);
        chosen->item = appPosition;
        chosen->command = uint32_t(MenuGetItemIDAt(appMenu, 0, appPosition));
    }
    return false;
}

static int32_t DoCommand(const Target& target, const MenuEvent& chosen) {
    RememberMenuLaunchVI(nullptr);
    for (const MenuCommand& command : kCommands) {
        if (command.number != chosen.command) continue;
        if (command.isEnabled(target)) command.carryOut(target);
        return 1;
    }
    return DoAppMenuCommand(chosen.menuID, int32_t(chosen.item), chosen.command, target.heap);
}
int32_t HandleMenuSelection(const WEvent& selection, ObjectHeap* heap) {
    Target target;
    if ((selection.what != weMenuSelect && selection.what != wePostFilterMenuSelect) || !FindTarget(heap, &target))
        return 0;
    MenuEvent chosen = MenuEventOf(const_cast<WEvent&>(selection));
    if (selection.what == weMenuSelect && IsForProgram(target, &chosen)) return 1;
    const ObjWatcher panel(HeapExtension(heap));
    const int32_t answer = DoCommand(target, chosen);
    if (answer && panel) TellOfAppMenuChoice(target.vi, chosen);
    return answer;
}
