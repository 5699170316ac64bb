/*
 * Gives the windows of panels the look, place and size for a run, and puts back those for editing.
 * Notifications about the run state are handled later, through PostWork, in FollowRunState, which
 * keeps kHasRunLook and calls SetVIWindowState. That turns away changes that can't be made now and
 * passes the rest to ApplyLook, which gets frame and style from ComputeWindowLook, then sets
 * style, place, origin and panel bounds in this order. The flags in DocWndRec hold what has to
 * outlast a single change; gChangesUnderWay keeps changes from nesting.
 */
#include "panel/WindowState.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <utility>
#include <vector>

#include "debugger/VIDebugger.h"
#include "execsys/EContext.h"
#include "execsys/VIExecution.h"
#include "heapobjs/Above.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectQueries.h"
#include "mgcore/DebugStream.h"
#include "panel/PanelEvents.h"
#include "panel/PanelLocks.h"
#include "panel/PanelOpening.h"
#include "panel/PanelUnloading.h"
#include "panel/Toolbar.h"
#include "panel/VIWindows.h"
#include "panel/WindowAreas.h"
#include "panel/WindowDrawing.h"
#include "panes/Pane.h"
#include "panes/PaneHierarchy.h"
#include "panes/PaneSizing.h"
#include "vi/BadVI.h"
#include "vi/Notifications.h"
#include "vi/VI.h"
#include "vi/VISet.h"
#include "windows/MainLoop.h"
#include "windows/PostWork.h"
#include "windows/Windows.h"

// Once true, StyleOf also takes the modal bits from windows that are opened later, so they can't
// cover a suspended program either.
bool gNoneIsModal;

namespace {

constexpr uint32_t kWholeStyle = kDecoratedStyle | kCloseBoxStyle | kResizableStyle | kMinimizableStyle;
enum DocWndFlags : uint32_t {
    kWasMaximized = 0x10,
    kKeepsWindowState = 0x80,
    kHasRunLook = 0x100,  // the window has followed the start of the program
    // The panel's own wish and the host's have separate bits, so taking back one doesn't show a
    // bar that the other still hides.
    kHidesMenuBar = 0x200,
    kHostHidesMenuBar = 0x400,
    kHostHidesToolbar = 0x800,
    kIsPlaced = 0x1000,  // a program has placed the closed panel
};

int32_t gChangesUnderWay;

DocWndRec* WindowRecord(const ObjectHeap* heap) {
    const OHExtension* const extension = HeapExtension(heap);
    return extension && extension->volatileFields ? &extension->volatileFields->window : nullptr;
}
Rect Grown(const Rect& r, const Rect& margins, int32_t sign) {
    const auto at = [](int32_t value) { return int16_t(std::clamp(value, -INT16_MAX, int32_t{INT16_MAX})); };
    return {at(r.top - sign * margins.top), at(r.left - sign * margins.left), at(r.bottom + sign * margins.bottom),
            at(r.right + sign * margins.right)};
}
Rect ShellOf(uint32_t style) {
    Rect shell;
    WGetShellRect(style, &shell);
    return shell;
}
Point MiddleOf(const Rect& r) {
    return {int16_t((r.top + r.bottom) / 2), int16_t((r.left + r.right) / 2)};
}
Rect CenteredOn(const Rect& screen, const Rect& r, const Rect& shell) {
    // The whole frame is centered, not the content. On a screen from 0 to 1000, a content 400 high
    // with a shell of 30 above and 10 below makes a frame of 440; it starts at 280, so the
    // content's top is 310.
    const Rect frame = Grown(r, shell, 1);
    const Point middle = MiddleOf(screen);
    const int32_t top = middle.v - RectHeight(&frame) / 2 + shell.top,
                  left = middle.h - RectWidth(&frame) / 2 + shell.left;
    return {int16_t(top), int16_t(left), int16_t(top + RectHeight(&r)), int16_t(left + RectWidth(&r))};
}
// The screen with that number, or else the one where the user works.
Rect ScreenForRun(int32_t monitor) {
    Rect screen;
    int32_t depth;
    if (monitor >= 1 && monitor <= WScreenCount() && !WGetScreenInfo(int16_t(monitor), &screen, &depth)) return screen;
    Rect front = {};
    WGetScreenInfo(1, &front, nullptr);  // when there is no window
    if (const WindHandle window = WActiveDocWind(0)) WGetContentRect(window, &front);
    WGetScreenRect(MiddleOf(front), &screen);
    return screen;
}

void SaveEdittimeState(DocWndRec* record) {
    Rect place;
    const bool isMaximized = WIsMaximized(record->mWind);
    // A maximized or minimized window has a normal place to return to, and that one is saved; its
    // present rectangle isn't the one the user chose.
    if (isMaximized || WIsMinimized(record->mWind))
        WGetNormalRect(record->mWind, &place);
    else
        WGetContentRect(record->mWind, &place);
    record->mFlags = isMaximized ? record->mFlags | kWasMaximized : record->mFlags & ~uint32_t{kWasMaximized};
    record->mEdittimePos = {place.top, place.left};
    record->mEdittimeWidth = RectWidth(&place);
    record->mEdittimeHeight = RectHeight(&place);
}

void ResetPaneOrigins(ObjectHeap* heap) {
    PaneHWGetAllPanes panes;
    panes.Walk(heap);
    const bool resetsAll = HeapExtension(heap)->scrollOrigin;
    for (Pane* const pane : panes.found)
        if ((resetsAll || pane->paneScrollOrigin) && (pane->origin.v || pane->origin.h))
            ScrollPane(pane, pane->origin.v, pane->origin.h, kScrollAnywhere);
}

// Moves the rectangle from its screen to the one with that number, or else to the first one.
Rect OnScreen(int32_t monitor, Rect r) {
    Rect from, to;
    WGetScreenRect(MiddleOf(r), &from);
    const bool isThere = monitor >= 1 && monitor <= WScreenCount();
    if (!WGetScreenInfo(int16_t(isThere ? monitor : 1), &to, nullptr) && !DEqualRect(&from, &to))
        DMapRect(&r, &from, &to);
    return r;
}

// The window's place on the screen while its program runs. now: its present place, including its toolbar and menu bar.
Rect PlaceForRun(const OHExtension& panel, const WindowLook& look, Rect now) {
    const auto type = static_cast<RunTimePosition>(panel.pRuntimeType);
    if (type == kRunAsItIs) return now;
    if (type == kRunMaximized || type == kRunMinimized) return OnScreen(panel.pRuntimeMonitor, now);
    if (type != kRunCentered && type != kRunAtPlace) {
        DbgMsg(kDWarn) << "Invalid runtime position type.  Using last saved.";
        return now;
    }
    if (panel.pUseStoredSize && panel.pRuntimeWidth > 0 && panel.pRuntimeHeight > 0) {
        // The stored size is that of the content, so the frame is added after the minimum is
        // applied: a stored width of 300 with a minimum of 400 gives a content of 400. The size
        // has to be settled before centering, which depends on it.
        const int32_t width = std::max<int32_t>(panel.pRuntimeWidth, panel.minPanelSize.h);
        const int32_t height = std::max<int32_t>(panel.pRuntimeHeight, panel.minPanelSize.v);
        const FrameSize size = ContentToWindowSize(look.frame, {int16_t(height), int16_t(width)}, true);
        now.right = int16_t(std::min(now.left + size.width, INT16_MAX));
        now.bottom = int16_t(std::min(now.top + size.height, INT16_MAX));
    }
    const Rect shell = ShellOf(look.style);
    if (type == kRunCentered) return CenteredOn(ScreenForRun(panel.pRuntimeMonitor), now, shell);
    if (!panel.pUseStoredPos) return now;
    // The stored position is that of the window's outer corner: a stored top of 100 with a shell
    // of 30 puts the rectangle's top at 130.
    DOffsetRect(&now, int16_t(panel.pRuntimeLeft + shell.left - now.left),
                int16_t(panel.pRuntimeTop + shell.top - now.top));
    Rect screen;
    WGetScreenRect({now.top, now.left}, &screen);
    if (!DSectRect(&now, &screen, nullptr)) {  // the one for which the place was chosen is missing
        // Shrunk by the shell, so that the title bar and borders come onto the screen, too. A
        // window that overlaps the screen even partly keeps its place.
        screen = Grown(screen, shell, -1);
        PinRectInRect(&screen, &now);
    }
    return now;
}

// Sets the look and place of an open window. Scrolling, resizing and layout can run code that
// closes it, so lives and held are asked between the stages; a new step that may do so needs such
// a test after it.
void ApplyLook(ObjectHeap* heap, DocWndRec* record, WindowStateChange change) {
    OHExtension* const panel = HeapExtension(heap);
    const WindHandle window = record->mWind;
    const HeldWindow held(window);
    const ObjWatcher lives(panel);
    const bool isNew = change == kEnterRunLook;
    const auto type = static_cast<RunTimePosition>(panel->pRuntimeType);
    // Has to come before the window is made normal, or kWasMaximized would get lost. With
    // kRunAsItIs nothing is saved, and so no place is put back on leaving the run look.
    if (isNew && type != kRunAsItIs) SaveEdittimeState(record);
    if (isNew && WIsMaximized(window) && type != kRunAsItIs && type != kRunMaximized)
        WSetWindowState(window, kNormalWindow, 0);
    if (isNew) ResetPaneOrigins(heap);
    if (!lives || held.IsGone()) return;

    const WindowLook look = ComputeWindowLook(heap);

    const Rect before = panel->pBounds, whole = ContentToWindowRect(look.frame, before, true);
    // The content stays where it is, so the window's top moves by this much.
    const int32_t lower = ContentToWindowRect(panel->winFlags, before, true).top - whole.top;
    panel->winFlags = look.frame;
    Rect place;
    WGetContentRect(window, &place);
    const Rect was = place;
    if (WGetStyle(window) != look.style) WSetStyle(window, look.style, 0, 1);
    if (!WIsMaximized(window)) {
        place = {int16_t(place.top - lower), place.left, int16_t(place.top - lower + RectHeight(&whole)),
                 int16_t(place.left + RectWidth(&whole))};
        if (isNew) place = PlaceForRun(*panel, look, place);

        if (change == kLeaveRunLook && type != kRunAsItIs && record->mEdittimeWidth && record->mEdittimeHeight) {
            const Point at = record->mEdittimePos;
            place = {at.v, at.h, int16_t(at.v + record->mEdittimeHeight), int16_t(at.h + record->mEdittimeWidth)};
        }
        Rect screen, next;
        WGetScreenRect({place.top, place.left}, &screen);
        WGetScreenRect({place.top, int16_t(place.right - 1)}, &next);  // it may hang over from a higher one
        // The higher of the two screens counts: with tops of 0 on the left and -300 on the right,
        // a window at -100 may stay, while one at -400 is pinned.
        if (place.top < std::min(screen.top, next.top)) PinRectToScreen(look.style, &place);
        if (std::memcmp(&place, &was, sizeof place)) WSize(window, &place, 0, 0);
    }
    if (!lives || held.IsGone()) return;
    // The corner gets the frame's coordinates, so the content keeps its own: with a content top of
    // 0 and a toolbar of 24, the window starts at -24.
    WSetOrigin(window, {whole.top, whole.left});
    SetHeapPanelBounds(heap, HeapWindowRect(heap));
    if (!lives || held.IsGone()) return;
    UpdatePanelWindowLimits(heap);
    const bool wasMaximized = change == kLeaveRunLook && record->mFlags & kWasMaximized;
    // These states come last, so that the normal place set above is what the window returns to
    // from them.
    if (isNew && type == kRunMaximized) MaximizeOnScreenForRun(heap);
    if (wasMaximized) WSetWindowState(window, kMaximizedWindow, 0);
    if (isNew && type == kRunMinimized) WSetWindowState(window, kMinimizedWindow, 0);
    if (!held.IsGone()) WInvalRect(window, nullptr);
}

// The VI can be gone or have lost its panel by the time this runs, so both are looked up again.
void ChangeLater(VirtualInstrument* vi, WindowStateChange change) {
    PostWork([vi, change] {
        if (IsValidVI(vi) && vi->GetFPHeap()) SetVIWindowState(vi->GetFPHeap(), change);
    });
}

uint32_t StyleOf(const VirtualInstrument& vi) {
    return gNoneIsModal ? vi.windowKind & ~uint32_t{kModalStyle | kFrontModalStyle} : vi.windowKind;
}
// Makes all modal windows normal ones. Otherwise they could cover the buttons of a suspended program, for which their
// own program may be waiting.
void EndModality() {
    if (std::exchange(gNoneIsModal, true)) return;
    std::vector<WindHandle> modal;
    for (WindHandle window = WFirstWindow(); window; window = WNextWindow(window)) {
        const ObjectHeap* const heap = WGetStyle(window) & kModalStyle ? HeapFromWindow(window) : nullptr;
        const VirtualInstrument* const vi = heap ? HeapGetVI(heap) : nullptr;
        if (vi && IsStandardLikeVI(vi->GetKind())) modal.push_back(window);
    }
    // Collected first, since a change of style can alter the list of windows or close one of them.
    for (const WindHandle window : modal)
        if (WIsWindow(window)) WSetStyle(window, WGetStyle(window) & ~uint32_t{kModalStyle | kFrontModalStyle}, 0, 1);
}

// Adjusts an open window to the state of its program.
void FollowRunState(VirtualInstrument& vi) {
    ObjectHeap* const heap = vi.GetFPHeap();
    if (!heap) return;
    if (!FPHeapHasEventHandling(heap)) EndPanelLocks(heap);
    const ObjWatcher lives(HeapExtension(heap));
    // Neither 0 nor kVIIsIdle alone counts as running.
    const bool runs = vi.GetExecState() & ~uint32_t{kVIIsIdle};
    if (!runs) DeferPanelDrawing(heap, false);  // an aborted program can't end that any more
    if (!runs && lives) RenewPanelAfterRun(vi);
    DocWndRec* const record = lives ? WindowRecord(heap) : nullptr;
    if (!record || !record->mWind) return;
    if (vi.GetExecState() == kVIRunsTopLevel) EndModality();
    const bool begins = runs && !(record->mFlags & kHasRunLook);
    // Set before the look changes, so that further notifications of the same run don't enter it
    // again and undo what the user has moved. The end of a run clears the flag and at most
    // refreshes the frame; kLeaveRunLook isn't requested here.
    record->mFlags = runs ? record->mFlags | kHasRunLook : record->mFlags & ~uint32_t{kHasRunLook};
    if (begins)
        SetVIWindowState(heap, kEnterRunLook);
    else if (ComputeWindowLook(heap).frame != HeapExtension(heap)->winFlags)  // the buttons come or go
        SetVIWindowState(heap, kRefreshLook);
    if (!lives) return;
    InvalidateToolbar(heap);
    FireVIRedrawForNav();
    FireVIRedraw(heap);
}

class RunStateListener final : public INotificationEventHandler {
    void HandleEvent(const NotificationEvent& event) override {
        // Handled later, since the state is just being changed. Of closed panels only the end of the run matters: what
        // the program has left there would still be so in the next run.
        ObjectHeap* const heap = event.vi && IsUIThreadContext() ? event.vi->GetFPHeap() : nullptr;
        if (heap && (HeapGetWindow(heap) || !(event.vi->GetExecState() & ~uint32_t{kVIIsIdle})))
            PostWork([vi = event.vi] {
                if (IsValidVI(vi)) FollowRunState(*vi);
            });
    }
};

class PanelsOfRuns final : public INotificationEventHandler {
    void HandleEvent(const NotificationEvent& event) override {
        const uint32_t* const states = static_cast<const VINotificationEvent&>(event).numbers;
        const bool isSuspended = states[1] == kVIRunsTopLevel || states[1] == kVIIsSuspended;
        const bool mayOpen = !(event.vi->flags & MakeVIFlags(0x1));
        // True when the kVIRuns bit is new: going from idle to running opens the panel, while a
        // further change with the bit already set doesn't.
        if (states[1] & ~states[0] & kVIRuns && !isSuspended && mayOpen)
            PostWork([vi = event.vi] {
                if (IsValidVI(vi) && vi->GetExecState() & kVIRuns) OpenFrontPanel(vi, true);
            });
    }
};

}  // namespace

MagicCookie OpenPanelsOfRuns() {
    static constexpr NotificationKind kKinds[] = {kVIExecStateIsChanged};
    return CreateNotifier(std::make_shared<PanelsOfRuns>(), kKinds);
}

WindowLook ComputeWindowLook(const ObjectHeap* heap) {
    const VirtualInstrument* const vi = HeapGetVI(heap);
    const OHExtension& panel = *HeapExtension(heap);
    // Other kinds keep the frame they have, and without a VI the window gets the full style.
    if (!vi || !IsStandardLikeVI(vi->GetKind())) return {panel.winFlags, vi ? vi->windowKind : kWholeStyle};
    constexpr uint16_t kOfPrograms = kFrameIconPane | kFrameStatePanel | kFrameMenuBar;
    // A broken VI always has its toolbar, which tells about the errors.
    uint16_t frame = vi->windowFlags & kOfPrograms;
    const DocWndRec* const record = WindowRecord(heap);
    if (record && record->mFlags & (kHidesMenuBar | kHostHidesMenuBar)) frame &= ~uint16_t{kFrameMenuBar};
    // So does a VI that is suspended or paused, or that shows its log, since the user continues it by the buttons.
    const std::shared_ptr<VIDebugger> debugger = FindVIDebugger(vi);
    const bool standsStill = vi->GetExecState() == kVIRunsTopLevel || (debugger && debugger->StandsStill());
    if (standsStill || vi->GetInstrState() & viShowsLoggedData || IsVIBad(*vi, kAnyBadReason))
        frame |= kFrameStatePanel;
    // Comes after the reasons to force the toolbar, so the host's wish wins over them.
    if (record && record->mFlags & kHostHidesToolbar) frame &= ~uint16_t{kFrameStatePanel};
    // The icon pane goes with the menu bar: flags 0x1C with a hidden menu bar end as 0x8.
    if (!(frame & kFrameMenuBar)) frame &= ~uint16_t{kFrameIconPane};
    return {frame, StyleOf(*vi)};
}

void ShowMenuBar(ObjectHeap* heap, bool show) {
    DocWndRec* const record = WindowRecord(heap);
    if (!record) return;
    record->mFlags = show ? record->mFlags & ~uint32_t{kHidesMenuBar} : record->mFlags | kHidesMenuBar;
    SetVIWindowState(heap, kRefreshLook);
}

void SetHiddenByHost(ObjectHeap* heap, bool menuBar, bool toolbar) {
    // Needs a heap with a window record. It changes the flags alone; an open window follows at the
    // next SetVIWindowState.
    uint32_t& flags = WindowRecord(heap)->mFlags;
    flags &= ~uint32_t{kHostHidesMenuBar | kHostHidesToolbar};
    flags |= (menuBar ? uint32_t{kHostHidesMenuBar} : 0) | (toolbar ? uint32_t{kHostHidesToolbar} : 0);
}

void SetVIWindowState(ObjectHeap* heap, WindowStateChange change) {
    DocWndRec* const record = WindowRecord(heap);
    VirtualInstrument* const vi = HeapGetVI(heap);
    if (!record || !record->mWind || !vi || vi->GetKind() == kUnsupportedVI || record->mFlags & kKeepsWindowState)
        return;
    if (gChangesUnderWay) {
        // Entering and leaving the run look are made up for later, as they can move the window; a
        // refresh is dropped.
        if (change != kRefreshLook) ChangeLater(vi, change);
        return;
    }
    const bool isAsItIs = HeapExtension(heap)->pRuntimeType == kRunAsItIs;
    // A minimized window keeps its look and place, except when leaving the run look has an
    // edit-time place to put back.
    if (WIsMinimized(record->mWind) && (change != kLeaveRunLook || isAsItIs)) {
        WStyleUpdate(record->mWind, true);
        return;
    }
    gChangesUnderWay++;
    ApplyLook(heap, record, change);
    gChangesUnderWay--;
}

void ShowRunState(VirtualInstrument& vi) {
    // Registered by the first call and kept for all VIs after that. The present state is followed
    // directly, since no event may come for it.
    static const MagicCookie notifier = [] {
        static constexpr NotificationKind kKinds[] = {
            kVIExecStateIsChanged, kVIExecStateReserved,  kVIExecStateClearReserved,
            kVIExecStateIsFreeRun, kVIExecStateSetVIIdle, kVIPaused,
            kVIUnpaused,           kLastPendingNodeFired};
        return CreateNotifier(std::make_shared<RunStateListener>(), kKinds);
    }();
    if (notifier) FollowRunState(vi);
}
void ForgetRunLook(ObjectHeap* heap) {
    // Takes two calls for a panel that a program has placed: the first removes kIsPlaced and
    // leaves kHasRunLook alone, so that the place for runs doesn't replace the program's.
    // Otherwise kHasRunLook goes, and a running program enters its look anew.
    if (DocWndRec* const record = WindowRecord(heap))
        record->mFlags &= ~uint32_t{record->mFlags & kIsPlaced ? kIsPlaced : kHasRunLook};
}
void PlaceClosedPanel(ObjectHeap* heap, Point corner) {
    HeapExtension(heap)->origin = corner;
    if (DocWndRec* const record = WindowRecord(heap)) record->mFlags |= kIsPlaced;
}

void CenterOnItsScreen(WindHandle window) {
    Rect place, screen;
    WGetContentRect(window, &place);
    const Rect shell = ShellOf(WGetStyle(window));
    // The middle of the frame picks the screen, so a window across two screens goes to the one
    // that has its middle.
    WGetScreenRect(MiddleOf(Grown(place, shell, 1)), &screen);
    const Rect centered = CenteredOn(screen, place, shell);
    WSize(window, &centered, 0, 0);
}
void MaximizeOnScreenForRun(ObjectHeap* heap) {
    const WindHandle window = HeapGetWindow(heap);
    const int16_t wanted = HeapExtension(heap)->pRuntimeMonitor;
    if (wanted >= 1 && wanted <= WScreenCount() && wanted != ScreenOfWindow(window)) {
        // A maximized window has to be normal before it can move to another screen. Without a
        // valid number it is maximized where it is.
        if (WIsMaximized(window)) WSetWindowState(window, kNormalWindow, 0);
        Rect place;
        WGetContentRect(window, &place);
        place = OnScreen(wanted, place);
        WSize(window, &place, 0, 0);
    }
    if (!WIsMaximized(window)) WSetWindowState(window, kMaximizedWindow, 0);
}
int16_t ScreenOfWindow(WindHandle window) {
    int16_t screen = 1;
    WScreenIndexOfWindow(window, &screen);
    return screen;
}
