/*
 * Handles the events of a panel's window and passes them to the code for the mouse, keys, menus,
 * sizes and closing. PanelWindowProc lets input wait while HoldPanelInput says so and gives other
 * events to HandleNow, which sends what it has no case for to HandleNotice. Later,
 * weProcessDeferredEvents makes HandleHeldInput take the waiting events out and give them to
 * HandleNow. Programs and dialogs that run meanwhile may end the panel, so several handlers keep
 * an ObjWatcher and test it before going on. The chain of InUseScope objects tells CloseWindow
 * whether another event of the panel is still being handled.
 */
#include "panel/PanelWindow.h"

#include <algorithm>

#include "actions/MouseDispatch.h"
#include "heapobjs/Above.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/Selection.h"
#include "heapobjs/SuperCluster.h"
#include "mgcore/DebugStream.h"
#include "panel/Above.h"
#include "panel/KeyFocus.h"
#include "panel/KeyMap.h"
#include "panel/ObjectTips.h"
#include "panel/PanelCursors.h"
#include "panel/PanelEvents.h"
#include "panel/PanelKeys.h"
#include "panel/PanelLocks.h"
#include "panel/PanelOpening.h"
#include "panel/Retrieval.h"
#include "panel/Toolbar.h"
#include "panel/VIWindows.h"
#include "panel/WindowAreas.h"
#include "panel/WindowDrawing.h"
#include "panelmenus/WindowMenus.h"
#include "qxrt/Dialogs.h"
#include "tracing/VIProfiler.h"
#include "vi/Above.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"
#include "windows/PostWork.h"
#include "windows/TipStrips.h"
#include "windows/Windows.h"

namespace {

int32_t HandleNow(WEvent* event, ObjectHeap* heap);

// Marks a panel whose event is being handled. Meanwhile a menu, a dialog or a control that follows the mouse may let
// other events come.
class InUseScope {
public:
    // The scopes form a chain on the stack: each points to the one around it, and its destructor
    // puts that one back. So they must end in the reverse order of their start, as local objects
    // do. The heap is compared as a pointer and not read, so a scope may outlive its panel.
    explicit InUseScope(const ObjectHeap* heap) : m_panel(heap), m_outer(s_innermost) { s_innermost = this; }
    ~InUseScope() { s_innermost = m_outer; }
    InUseScope(const InUseScope&) = delete;
    InUseScope& operator=(const InUseScope&) = delete;
    static int32_t Count(const ObjectHeap* heap) {  // how many events of the panel are being handled
        int32_t count = 0;
        for (const InUseScope* at = s_innermost; at; at = at->m_outer) count += at->m_panel == heap;
        return count;
    }

private:
    const ObjectHeap* const m_panel;
    const InUseScope* const m_outer;
    static inline const InUseScope* s_innermost;
};

bool IsIn(const Rect& area, const WEvent& event) {
    return DPtInRect(PackPoint(event.input.where), &area);
}

// The mouse.

int32_t HandleClick(WEvent* event, ObjectHeap* heap) {
    Rect area, icon;
    // ClickOnViewedPanel is asked first, and a click that it takes does not reach DoMouse. After
    // that the areas are tried in turn: panel or icon pane, menu bar, toolbar.
    if (PointInHeap(heap, event->input.where) && ClickOnViewedPanel(heap, event->input.where)) return 1;
    if (PointInHeap(heap, event->input.where) || (GetIconPaneRect(heap, &area, &icon) && IsIn(area, *event))) {
        DoMouse(event, heap, false);
        return 1;
    }
    if (GetMenuBarRect(heap, &area) && IsIn(area, *event)) return TrackWindowMenuBar(event, heap);
    // Below the menu bar test the toolbar is what remains, and a pop-up click must not press its
    // buttons.
    if (event->what == wePopupClick) {
        WBeep();
        return 0;
    }
    return GetStatePanelRect(heap, &area) && IsIn(area, *event) && ToolbarMouseDown(heap, *event);
}

// True when the mouse has come from the tip over the window, or has gone there.
bool IsTipStripEnterLeave(const WEvent& event) {
    const WindHandle tip = WTipStripWindow();
    if (!tip || WTipStripOwner() != event.window || !WIsActive(event.window)) return false;
    // The tip's place is in global coordinates, so it is compared with globalWhere and not with
    // where.
    Rect place;
    WGetContentRect(tip, &place);
    return DPtInRect(PackPoint(event.input.globalWhere), &place);
}
int32_t EnterOrLeave(const WEvent& event, ObjectHeap* heap) {
    // Without this test, moving onto the tip and back would tell the program of a leave and an
    // enter, and the toolbar that the mouse has gone.
    if (IsTipStripEnterLeave(event)) return 0;
    const bool enters = event.what == weEnterWindow;
    const ObjWatcher panel(HeapExtension(heap));
    if (!enters) ToolbarLeave(heap, event);
    RaiseWindowEnterLeave(heap, enters);
    if (panel && !enters && WGetManagerState() && WTipStripOwner() == event.window) WMenuBarState();
    return 0;
}

// Sizes.

// Moves windows back whose coordinates would leave no room for the frame.
void KeepOriginInRange(WindHandle window) {
    constexpr int32_t kFarthest = 32172;
    Rect r;
    WGetRect(window, &r);
    // How far to shift so that both edges lie within -32172 to 32172. A top of -32500 gives 328, a
    // bottom of 32400 gives -228. The upper or left edge is looked at first, so it wins when both
    // are out of range. The limit stays 595 below 32767, the largest int16_t.
    const auto correction = [](int32_t first, int32_t last) {
        return first < -kFarthest ? -kFarthest - first : std::min(kFarthest - last, 0);
    };
    const int32_t down = correction(r.top, r.bottom), right = correction(r.left, r.right);
    if (!down && !right) return;
    WSetOrigin(window, {int16_t(r.top + down), int16_t(r.left + right)});
    WInvalRect(window, nullptr);
}
void FollowWindowSize(const WEvent& event, ObjectHeap* heap) {
    KeepOriginInRange(event.window);
    // Comes after the origin has been corrected, so that the bounds are read from where the window
    // ends up.
    SetHeapPanelBounds(heap, HeapWindowRect(heap));
    if (HasPanelNotice(heap)) WInvalRect(event.window, nullptr);  // the notice has moved with the size
}

// How far a window has moved just before it got another size by its left or upper edge. Later events have nothing to do
// with that.
Point gMovedBy;
void FollowMove(const WEvent& event, ObjectHeap* heap) {
    // KeepPanelPosition may change the origin in the extension. The difference between the values
    // before and after it is the move.
    const Point before = HeapExtension(heap)->origin;
    KeepPanelPosition(heap, !event.size.programmatic && !(*event.window)->hasAppeared);
    const Point now = HeapExtension(heap)->origin;
    gMovedBy = {int16_t(now.v - before.v), int16_t(now.h - before.h)};
    // The posted work runs after the size event that belongs to this move, which can still read
    // the value. A later resize by the right or lower edge then finds zero.
    PostWork([] { gMovedBy = {}; });
}

// Tells the host of the window about its new size, and the program, unless it has set the size itself.
void TellOfSize(ObjectHeap* heap, const WEvent& event) {
    const bool isSize = event.what == weWindSize, isMinimized = event.what == weWindMinimize;
    const bool isMaximized = isSize && event.size.maximized;
    // Telling the host may end the panel, so this is tested before the heap is used again.
    const ObjWatcher lives(HeapExtension(heap));
    TellHostOfWindow(heap, isMinimized   ? HostedState::kMinimized
                           : isMaximized ? HostedState::kMaximized
                                         : HostedState::kNormal);
    // A minimize or restore that a program has caused ends here. A weWindSize goes on to the event
    // whoever caused it.
    if (!lives || !FPHeapHasEventHandling(heap) || (!isSize && event.size.programmatic)) return;
    const EventSource panel = EventsOfPanel(heap);
    if (!IsEventRegistered(panel, kPanelResizeEvent)) return;
    Rect now;
    WGetContentRect(event.window, &now);
    // before starts as a copy of now, and stays equal to it when the window is minimized or
    // restored.
    Rect before = now = WindowToContentRect(HeapExtension(heap)->winFlags, now, true);
    if (isSize) {
        before.right = int16_t(now.right - event.size.widthChange);
        before.bottom = int16_t(now.bottom - event.size.heightChange);
        // Takes the move back too. When the left edge goes from 100 to 80 and the right edge stays
        // at 300, widthChange is 20 and gMovedBy.h is -20: before shrinks from 80..300 to 80..280
        // and then shifts to 100..300.
        DOffsetRect(&before, int16_t(-gMovedBy.h), int16_t(-gMovedBy.v));
    }
    const PanelChange change = isMinimized   ? PanelChange::kMinimized
                               : isMaximized ? PanelChange::kMaximized
                                             : PanelChange::kSized;
    RaiseEvent<PanelSizedD>(panel, kPanelResizeEvent, before, now, change, event.size.previousState);
}

// Adjusts panels after the desktop has changed the look of scroll bars.
void ScrollBarsHaveChanged(ObjectHeap* heap) {
    BasicObject* const root = HeapExtension(heap)->root;
    if (!ObjIsKindOf(root, kFrontPanelClass)) return;
    const ObjOperationScope operation(heap);
    // Asked for before the scroll bars change, while the objects still have their old sizes.
    oUpdate(root, 0);
    ObjTraversal walk = {ObjTraversal::kBefore, [](BasicObject* object, ObjTraversal&, ObjTraversal::Options) {
                             object->UpdateSystemScrollbarSize();
                             return uint32_t{0};
                         }};
    oTraverse(root, walk);
}

// Closing.

int32_t CloseWindow(const WEvent& event, ObjectHeap* heap) {
    const ObjWatcher panel(HeapExtension(heap));
    const bool programKnows = event.what != weCloseBox || HearsOfClosing(heap);  // it may have been asked already
    if (!programKnows && OnlyPanelAnswers(heap)) {
        WBeep();
        return 1;
    }
    if (event.what == weCloseBox) {
        // Ending the edit, the dialogs of EndRetrieval and StopForClosing may each let the panel
        // go, so panel is tested after each of them.
        FinishKeyFocusEdit(heap);
        if (panel && HeapGetVI(heap)) EndRetrieval(*HeapGetVI(heap));
        if (!panel || !StopForClosing(heap) || !panel) return 1;
        // This close event is counted too, so 1 means that nothing else is going on. While the
        // handler of a click is still running further out on the stack the count is 2, and the
        // panel must stay: that handler may use the heap again when it continues.
        if (const int32_t count = InUseScope::Count(heap); count > 1) {
            DbgMsg(kDPrintf) << "A panel stays open, since " << count - 1 << " of its events are being handled";
            return 1;
        }
    }
    const bool hasEvents = FPHeapHasEventHandling(heap);
    if (hasEvents && event.what == weCloseBox) {
        const auto hold = [&] {
            WEvent close = event;
            close.what = wePostFilterCloseBox;
            return std::make_unique<HeldWindowEvent>(heap, close);
        };
        // True means that the closing is not to go on now. The held copy carries it on after the
        // program's answer.
        if (RaiseQuestion<FPClosingD>(EventsOfPanel(heap), kPanelCloseQuestion, hold)) return 1;
    }
    // Viewers are only asked about when nothing else keeps the panel open.
    VirtualInstrument* const vi = panel ? HeapGetVI(heap) : nullptr;
    // vi is null when the panel went during the question. panel is tested after the viewers have
    // been asked about, since it may have gone during that as well.
    if ((vi && !MayClosePanelForViewers(*vi)) || !panel) return 1;
    if (hasEvents) RaiseEvent<FPClosingD>(EventsOfPanel(heap), kPanelCloseEvent);
    if (panel) ClosePanelFromCloseBox(heap, programKnows);
    return 1;
}

// Redraws the button that Return presses: it has a ring only in the window where the user is.
void RedrawDefaultButton(ObjectHeap* heap) {
    if (BasicObject* const button = KeyMap(heap).lookupTarget({vkReturn})) oUpdate(button, 0);
    // An object may show another panel, which can have a button of its own for Return. The
    // function calls itself for such panels, to whatever depth they are nested.
    BroadcastCall(heap, [](BasicObject* object) {
        if (ObjectHeap* const inner = PanelShownIn(object)) RedrawDefaultButton(inner);
    });
}
void Activate(ObjectHeap* heap, bool isActive) {
    const ObjWatcher panel(HeapExtension(heap));
    RedrawDefaultButton(heap);
    if (!isActive) {
        ResetPanelCursor(heap);
        if (WTipStripOwner() == HeapGetWindow(heap)) WMenuBarState();
    } else {
        PlaceHelpWindowForDialog(HeapGetWindow(heap));
    }
    if (VirtualInstrument* const vi = HeapGetVI(heap)) RaiseVIActivation(vi, isActive);
}

// Handles messages of the window's frame, the desktop and the engine.
int32_t HandleNotice(WEvent* event, ObjectHeap* heap) {
    // The answer is 0 for moves, sizes, activation and focus even though work is done for them:
    // the panel follows these events and does not use them up.
    switch (event->what) {
        case weWindDraw:
            DrawPanelWindow(*event, heap);
            return 1;
        case weTimer:
            if (event->timer == kSelectionTimer) MoveSelectionFrames(heap);
            if (event->timer == kToolbarTipTimer) ShowToolbarTip(heap);
            if (event->timer == kObjectTipTimer) ShowObjectTip(heap);
            if (event->timer == kObjectTipEndTimer) EndObjectTip();
            return 1;
        case weWindShow:
            TellHostOfWindow(heap, HostedState::kNormal);
            return 0;
        case weWindMove:
            FollowMove(*event, heap);
            return 0;
        case weWindSize:
        case weWindMinimize:
        case weWindRestore: {
            const ObjWatcher panel(HeapExtension(heap));
            // The new bounds are set before host and program are told, so they find them in place.
            // Being told may end the panel, hence the second test before FireVIScroll.
            if (event->what == weWindSize) FollowWindowSize(*event, heap);
            if (panel) TellOfSize(heap, *event);
            if (panel && event->what == weWindSize && HeapGetVI(heap)) FireVIScroll(HeapGetVI(heap), true);
            return 0;
        }
        case weWindActivate:
        case weWindDeactivate:
            Activate(heap, event->what == weWindActivate);
            return 0;
        case weKillFocus:
            FinishKeyFocusEdit(heap);
            return 0;
        case weSetFocus:
            ResetPanelCursor(heap);
            return 0;
        case weHeapUpdateWindowStyle:
            ScrollBarsHaveChanged(heap);
            return 0;
        case weWindDestroy:  // comes whoever destroys the window
            // PanelWindowIsGone stays last because earlier steps still work with the heap:
            // DropRetrieval, for one, asks it for its VI to close the log.
            DiscardHeldEvents(heap);
            SetHeapMenuBar(heap, nullptr);
            DropRetrieval(heap);
            ForgetContextHelp(heap);
            PanelWindowIsGone(heap);
            return 1;
        default:
            return 0;
    }
}

int32_t HandleNow(WEvent* event, ObjectHeap* heap) {
    // An answer other than 0 means that the filter has dealt with the event, and nothing below
    // sees it.
    if (const int32_t answer = DlgFilterVIEvents(event, heap)) return answer;
    switch (event->what) {
        case weMouseDown:
        case weMouseDownRepost:
        case wePopupClick: {
            const ProfilePanelTime measured(HeapGetVI(heap), kHandlingMouse);
            // With kClicksDisabled set, the click is swallowed: the answer 1 counts it as handled.
            return (*event->window)->flags & kClicksDisabled ? 1 : HandleClick(event, heap);
        }
        case weMouseWheel:
        case weMouseUp:
        case wePostFilterMouseDown:
        case wePostFilterPopupClick:
            // Clicks that come back from a program's filter go straight to the objects here,
            // without another try of menu bar or toolbar. Outside the panel nothing happens, yet
            // the event counts as handled.
            if (PointInHeap(heap, event->input.where)) DoMouse(event, heap, false);
            return 1;
        case weMouseMove:
        case weMouseIdle:
            SetPanelCursor(event, heap);
            return 1;
        case weEnterWindow:
        case weLeaveWindow:
            return EnterOrLeave(*event, heap);
        case weKey:
        case weKeyRepeat:
        case weKeyUp:
        case wePostFilterControlKey:
        case wePostFilterControlKeyRepeat:
        case wePostFilterVIKey:
        case wePostFilterVIKeyRepeat:
        case wePostFilterKeyActivateMenu:
            return HandleWindowKey(event, heap);
        case weMenuInit:
            return UpdateMenusForWindow(event->window);
        case weMenuSelect:
        case wePostFilterMenuSelect:
            return HandleMenuSelection(*event, heap);
        case wePostFilterMouseActivateMenu:
            return TrackWindowMenuBar(event, heap);
        case weCloseBox:
        case wePostFilterCloseBox:
            return CloseWindow(*event, heap);
        default:
            return HandleNotice(event, heap);
    }
}

bool IsRepeatedStep(const WEvent& event) {
    const uint16_t key = event.input.virtualKey;
    // The range test needs the codes of the arrow keys to lie side by side from vkUp to vkRight.
    return event.what == weKeyRepeat && ((key >= vkUp && key <= vkRight) || key == vkPageUp || key == vkPageDown);
}
// Handles what has waited for a program. Steps that a held key has repeated meanwhile count once, and not at all when
// it is up by now: they would go on long after its release.
int32_t HandleHeldInput(ObjectHeap* heap) {
    const ObjWatcher panel(HeapExtension(heap));
    int32_t answer = 0;
    bool isFirst = true;  // only the mouse has moved
    for (WEvent held; panel && PopHeldEvent(heap, &held);) {
        // Drops a repeated step while something waits behind it. Of three waiting repeats of the
        // down arrow the last is handled; with the key's release behind them, none is. The first
        // other event ends this, apart from mouse moves, and steps after it are handled one by
        // one.
        if (isFirst && IsRepeatedStep(held) && HasHeldEvent(heap)) continue;
        isFirst = isFirst && (held.what == weMouseMove || held.what == weMouseIdle);
        // Goes past PanelWindowProc, so the event isn't held again and InUseScope counts the whole
        // loop as one event.
        answer = HandleNow(&held, heap);
    }
    return answer;
}

}  // namespace

int32_t PanelWindowProc(WEvent* event, uint64_t refCon, Wind_t*) {
    auto* const heap = reinterpret_cast<ObjectHeap*>(refCon);
    if (!heap || event->what == weWindCreate) return 0;  // a new window has no place yet
    const InUseScope inUse(heap);
    // A mouse-down on the frame is handled at once, even while other input of the panel has to
    // wait.
    const bool isFrameClick = event->what == weMouseDown && IsFrameAreaHit(*event, heap);
    if (!isFrameClick && HoldPanelInput(heap, *event)) return 0;
    return event->what == weProcessDeferredEvents ? HandleHeldInput(heap) : HandleNow(event, heap);
}
