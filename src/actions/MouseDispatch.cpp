#include "actions/MouseDispatch.h"

#include "actions/Above.h"
#include "actions/Grabbing.h"
#include "actions/Requests.h"
#include "actions/Tracking.h"
#include "heapobjs/Above.h"
#include "heapobjs/EventContexts.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/Selection.h"
#include "mgcore/Settings.h"
#include "panel/KeyFocus.h"
#include "panel/PanelEvents.h"
#include "panel/PanelLocks.h"
#include "panel/UsersPlace.h"
#include "panelmenus/ShortcutMenus.h"
#include "undo/Transactions.h"
#include "vi/Above.h"
#include "windows/EventQueue.h"

static bool SuppressesPopUps() {
    return GetSetting("suppressPopups");
}
// The kind of an event, as objects see it. Events without a pressed button have odd kinds.
static int32_t ToolKindOf(WEvent* event) {
    switch (event->what) {
        case weMouseDown:
            return kPressTool;
        case wePopupClick:
            if (!SuppressesPopUps()) return kPopUpTool;
            event->what = weMouseDown;
            return kPressTool;
        case weMouseWheel:
            return kWheelTool;
        default:
            return kOtherTool;
    }
}
static void PrepareMouseTool(ObjectHeap* heap, WEvent* event, ActionRecord& record) {
    ToolRecord& tool = gPanelState.tool;
    tool = {ToolKindOf(event), event->input.where, event->input.modifiers};
    record.event = *event;
    record.heap = heap;
    record.where = tool.where;
    if (tool.kind == kOtherTool)
        record.rect = {tool.where.v, tool.where.h, int16_t(tool.where.v + 1), int16_t(tool.where.h + 1)};
    if (tool.kind == kPopUpTool) {
        record.popUp.level = 1;
        record.popUp.menuID = -1;
        record.popUp.itemID = -2;
    }
    if (tool.kind != kWheelTool) return;
    constexpr int32_t kHorizontalAxis = 1;
    const auto steps = int32_t(event->input.wheelDelta);
    (event->input.wheelAxis == kHorizontalAxis ? record.scroll.horizontal : record.scroll.vertical) = steps;
}

// Selects the object for which a shortcut menu opens. A click elsewhere deselects everything.
static void SelectForMenu(ObjectHeap* heap, uint32_t action, const ActionRecord& record) {
    const bool opensMenu = action == kPopUpAction || action == kLegendMenuAction || action == kCursorLegendMenuAction ||
                           action == kAnnotationMenuAction;
    const ObjWatcher root(HeapExtension(heap)->root);
    if (action == kPopUpAction) FinishKeyFocusEdit(heap);
    if (!root) return;
    if (opensMenu && !HeapSelectionCount(heap)) return;
    if (action == kTrackAction && record.track.object && record.track.object->owner &&
        ObjClassId(record.track.object->owner) == kPaneClass)
        return;
    if (opensMenu && record.popUp.object && ObjSelect(record.popUp.object, true, false)) return;
    HideHeapSelectionFrames(heap);
    EmptyHeapSelection(heap);
}

namespace {

struct Click {
    ObjectHeap* heap;
    DoitStep path;
    uint32_t action;
    ActionRecord& record;
    const UsersPlace& before;
};

}  // namespace

static void DoAndTell(const Click& click, uint32_t toldAction = kButtonAction) {
    const ObjWatcher root(HeapExtension(click.heap)->root);
    // What the wheel changes in a cluster or an array goes into the value that the program has written last.
    if (!ShowNewestValue(ClickedObject(click.path))) return;
    const uint32_t reply = HeapDoitEx(click.heap, click.path, click.action, click.record);
    if (root) DlgDispatchEvent(click.heap, click.path, reply, &click.record, toldAction);
}
// Accepts the text that the user was typing, before carrying out the action. That may run a program.
static void DoAfterEdit(const Click& click, uint32_t toldAction = kButtonAction) {
    const ObjWatcher root(HeapExtension(click.heap)->root), clicked(ClickedObject(click.path));
    FinishKeyFocusEdit(click.heap);
    if (root && clicked) DoAndTell(click, toldAction);
}
// The user goes on where he was, unless another control has taken the keys, or somebody else the panel.
static void GoOnTyping(const Click& click) {
    const BasicObject* const control = click.before.Control();
    if (control && !FocusOf(HeapGetTop(control->heap)) && !IsControlledElsewhere(HeapGetVI(control->heap)))
        click.before.Return();
}
static void DoBesideEdit(const Click& click) {
    DoAfterEdit(click);
    GoOnTyping(click);
}
static void DoColorAction(const Click& click) {
    constexpr uint32_t kBothColors = 0x50000, kUnset = 0xE2E2E2;
    click.record.colors = {kBothColors, kUnset, kUnset};
    const ObjWatcher root(HeapExtension(click.heap)->root);
    DoAfterEdit(click, kColorAction);
    VirtualInstrument* const vi = root ? HeapGetVI(click.heap) : nullptr;
    if (vi) EndTransaction(vi);
}
static void DoScroll(const Click& click) {
    ObjOperationScope operation(ObjIsKindOf(ClickedObject(click.path), kScrollbarClass) ? nullptr : click.heap);
    DoAndTell(click, kScrollAction);
}

static void DoClick(const Click& click) {
    const int32_t tool = gPanelState.tool.kind;
    switch (click.action) {
        case kNoAction:
        case kSwallowedAction:
            if (tool == kPressTool) CommitHeapKeyFocus(HeapGetTop(click.heap));
            if (click.action && tool & 1) DbgMsg(kDWarnInternal) << "idle event returned ignore";
            break;
        case kIdleAction:
            ApplyIdleResult(click.heap, click.record);
            break;
        case kPopUpAction:
            // What an item has changed may lie where the text was.
            if (!ShowShortcutMenu(click.heap, click.path, click.record)) GoOnTyping(click);
            break;
        case kColorAction:
            DoColorAction(click);
            break;
        case kGrabAction:
            GrabObjects(click.heap, click.record);
            break;
        case kTrackAction: {
            const bool scrolls =
                click.record.track.object && ScrollsBesideText(click.path, click.record, click.before.Control());
            TrackControl(click.heap, click.path, click.record);
            if (scrolls) GoOnTyping(click);  // a list in another element of an array has ended the edit
            break;
        }
        case kEventAction:
            TrackTextSelection(click.heap, click.path, click.record);
            break;
        case kWheelAction:
            if (IsControlledElsewhere(HeapGetVI(click.heap))) break;  // the wheel only scrolls there
            [[fallthrough]];
        case kButtonAction:
            DoAfterEdit(click);
            break;
        case kPopUpClickAction: {
            // A combo box lists its items beside its own text.
            const BasicObject* const clicked = ClickedObject(click.path);
            FocusOf(clicked->heap) == clicked ? DoAndTell(click) : DoBesideEdit(click);
            break;
        }
        case kLegendMenuAction:
        case kCursorLegendMenuAction:
        case kAnnotationMenuAction:
        case kLinkAction:
            DoAndTell(click);
            break;
        case kScrollAction:
            DoScroll(click);
            break;
        case kPlainAction:
            click.path->object->Doit(click.path, click.action, click.record);
            break;
        default:
            break;
    }
}

uint32_t DoMouse(WEvent* event, ObjectHeap* heap, bool eventsOnly) {
    const OHExtension* extension = HeapExtension(heap);
    if (!extension || !extension->root) return kNoAction;
    const ObjWatcher root(extension->root);  // programs get the event, and may close the panel
    if (event->what != weMouseDownRepost && RaisePanelMouseEvents(heap, *event)) return kSwallowedAction;
    if (!root) return kNoAction;
    WEvent seen = *event;
    seen.what = CodeBeforeQuestion(event->what);
    if (event->what == weMouseMove) seen.what = weMouseIdle;
    if (event->what == weMouseDownRepost) seen.what = weMouseDown;
    const PanelStateScope tool(gPanelState.tool);
    ActionRecord record;
    PrepareMouseTool(heap, &seen, record);
    const UsersPlace before(heap);  // a click into another element of an array takes over what was typed there
    NewDoEventContext context;
    uint32_t action;
    {
        ObjOperationScope operation(heap);
        action = extension->root->Mouse(gPanelState.tool, context.First(), record);
        const WEvent& last = gPanelState.lastEvent;
        const bool rests = seen.what == weMouseIdle && last.input.where.h == seen.input.where.h &&
                           last.input.where.v == seen.input.where.v;
        if (!rests) gPanelState.lastEvent = seen;
        if (root && gPanelState.tool.kind == kPopUpTool) SelectForMenu(heap, action, record);
    }
    if (!root) return action;  // a menu ends the current edit, which may close the panel
    if (event->what != weMouseDownRepost && RaiseControlMouseEvents(heap, context.First(), *event)) return action;
    if (!root || eventsOnly || DlgDispatchMouseEvent(heap, context.First(), seen, action)) return action;
    const PressScope press(heap, *event);
    DoClick({heap, context.First(), action, record, before});
    return action;
}
