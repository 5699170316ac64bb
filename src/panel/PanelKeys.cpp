#include "panel/PanelKeys.h"

#include "heapobjs/Above.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "mgcore/Settings.h"
#include "panel/Above.h"
#include "panel/DebugKeys.h"
#include "panel/KeyMap.h"
#include "panel/PanelEvents.h"
#include "panel/Retrieval.h"
#include "panelmenus/Above.h"
#include "panelmenus/AppMenus.h"
#include "panelmenus/WindowMenus.h"
#include "vi/Above.h"
#include "vi/VI.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"
#include "windows/Windows.h"

static struct {
    KeyboardHandlerProc handler;
    int32_t mode;
    uint32_t reference;
} gHook;

int32_t SetKeyboardHandlerProc(int32_t operation, KeyboardHandlerProc handler, int32_t mode, uint32_t reference) {
    if (operation == 0) return std::exchange(gHook.handler, nullptr) ? 0 : 1;
    if (operation != 1) return 0;
    if (gHook.handler) return 1;
    gHook = {handler, mode, reference};
    return 0;
}
// Asks the host's handler, if it wants to hear of keys at this time: before the panel takes them, or after that.
static int32_t AskHost(const WEvent& key, bool isBefore) {
    if (!gHook.handler || (gHook.mode != 0) != isBefore) return 0;
    const InputEvent& input = key.input;
    const KeyboardHookRecord record = {
        key.what,        key.window,      PackPoint(input.where), PackPoint(input.globalWhere),
        input.modifiers, input.character, input.virtualKey,       input.scanCode};
    return gHook.handler(&record, gHook.reference);
}

static bool IsModifierKey(uint16_t key) {
    return key >= vkShift && key <= vkNum;
}

// Tells a key that begins a new line from one that ends the text. Enter ends it; Return begins a line, and ends the text
// with Option. With kReturnKeyAction both end it, and begin a line with Option. With Shift they always begin one.
static void ChooseEnterOrNewLine(WEvent* key) {
    InputEvent& input = key->input;
    if (input.virtualKey != vkReturn && input.virtualKey != vkEnter) return;
    const bool hasOption = input.modifiers & kOptionModifier;
    const bool isEnter = !(input.modifiers & kShiftModifier) &&
                         (GetSetting(kReturnKeyAction) ? !hasOption : hasOption || input.virtualKey == vkEnter);
    input.virtualKey = isEnter ? vkEnter : vkAscii;
    if (!isEnter) input.character = '\n';
}

// The help key opens context help. F1 opens the help of a VI that runs, or else the engine's contents.
static bool OpensHelp(const InputEvent& key, ObjectHeap* heap) {
    enum Command : uint32_t { kContextHelp = 793, kContents = 795, kOfVI = 799 };
    if (key.virtualKey == vkHelp) return DoAppMenuCommand(kHelpMenu, 0, kContextHelp, heap);
    const uint32_t held = key.modifiers & ~uint32_t{kCapsLockModifier};
    if (key.virtualKey != vkF1 || held || key.character || GetSetting(kLimitCommands)) return false;
    VirtualInstrument* const vi = HeapGetVI(heap);
    const bool hasOwn = vi && vi->Execution().IsRunning() && VIHasOnlineHelp(*vi);
    return DoAppMenuCommand(kHelpMenu, 0, hasOwn ? kOfVI : kContents, heap);
}

// F10 opens the menu bar, unless a program listens to the panel's keys and may use it.
static bool OpensMenuBar(const WEvent& key, ObjectHeap* heap) {
    constexpr uint32_t kModifiers = kShiftModifier | kControlModifier | kAltModifier;
    if (key.input.virtualKey != vkF10 || key.input.modifiers & kModifiers || IsKeyDownRegistered(heap)) return false;
    WEvent opening = key;
    opening.input.virtualKey = vkPopupMenuBar;
    opening.input.character = 0;
    const ObjWatcher panel(HeapExtension(heap));
    if (!TranslateMenuKey(&opening, heap, true)) return false;
    if (panel) HandleMenuSelection(opening, heap);
    return true;
}

// Offers menu shortcuts to the document in front when one of its palettes has the key.
static int32_t OfferToDocument(const WEvent& key) {
    const bool isPalette = (WGetStyle(key.window) & (kFloaterStyle | kFloatingDocumentStyle)) == kFloaterStyle;
    if (!isPalette || !(key.input.modifiers & kMenuModifier)) return 0;
    WEvent offered = key;
    offered.window = WActiveDocWind(0);
    return offered.window && offered.window != key.window ? WSendEvent(&offered) : 0;
}

int32_t HandleWindowKey(WEvent* event, ObjectHeap* heap) {
    const ObjWatcher panel(HeapExtension(heap));
    const GivenKeyScope focus(*event, heap);
    if (!focus.Reaches()) return 0;
    // Only for new keys, not for those that programs have let pass.
    if (const int32_t answer = IsKey(*event) ? AskHost(*event, true) : 0; answer || !panel) return answer;
    const bool isNew = event->what != wePostFilterKeyActivateMenu;
    const bool operates = !IsControlledElsewhere(HeapGetVI(heap));
    if (isNew && operates && (RaiseKeyEvents(heap, *event) || !panel)) return 0;
    if (event->what == weKeyUp) return 0;
    event->what = isNew ? CodeBeforeQuestion(event->what) : int32_t{weKey};
    if (event->what == weKey && !DebugKeysArmed() && TranslateMenuKey(event, heap, isNew))
        return panel ? HandleMenuSelection(*event, heap) : 1;
    if (const int32_t answer = panel ? OfferToDocument(*event) : 0) return answer;
    if (!panel) return 0;
    if (IsModifierKey(event->input.virtualKey)) return AskHost(*event, false);
    const RecordKey record = RetrievalKey(heap, *event);
    if (record == RecordKey::kTaken) return 1;
    if (HandleDebugKey(*event)) return 1;
    WEvent key = *event;
    if (!KeyMap(heap).targetForEvent(key)) ChooseEnterOrNewLine(&key);  // Return may be bound to a control
    if (operates && record != RecordKey::kRefused && HandlePanelKey(key, heap)) return 1;
    const int32_t answer = AskHost(*event, false);
    if (answer || !panel || event->what != weKey) return answer;  // a key that is held opens them once
    return OpensHelp(event->input, heap) || OpensMenuBar(*event, heap);
}
