// Handles the display's events, one at a time, so that other work gets its turn between them.
#include <poll.h>

#include <deque>
#include <utility>

#include "mgcore/DebugStream.h"
#include "qxrt/Time.h"
#include "windows/Above.h"
#include "windows/Display.h"
#include "windows/Input.h"
#include "windows/MainLoop.h"
#include "windows/TrackingLoop.h"
#include "windows/WindowsPriv.h"
#include "windows/X11.h"

namespace {

// Whether a modal window keeps a window from getting clicks. Windows that always stay on top still get them.
bool IsBlocked(unsigned long xWindow, bool allowsOnTop) {
    if (!gWM.frontModal || (*gWM.frontModal)->xWindow == xWindow) return false;
    const WindHandle window = WFindWindowForXWindow(xWindow);
    return !allowsOnTop || !window || !((*window)->style & kOnTopStyle);
}

void HandleCrossing(const XCrossingEvent& crossing, bool enters) {
    const WindHandle window = WFindWindowForXWindow(crossing.window);
    if (!window) return;
    const HeldWindow held(window);
    WEvent event = MakeEvent(enters ? weEnterWindow : weLeaveWindow, window);
    event.input.where = {static_cast<int16_t>(crossing.y + (*window)->contentRect.top),
                         static_cast<int16_t>(crossing.x + (*window)->contentRect.left)};
    event.input.globalWhere = event.input.where;
    WLocalToGlobal(window, &event.input.globalWhere);
    event.input.modifiers = WXStateToModifiers(crossing.state);
    event.input.target = window;
    WEvent move = event;
    WDispatchEvent(&event);
    if (!enters || held.IsGone()) return;
    move.what = weMouseMove;
    WDispatchEvent(&move);
}

// Asks the server for a new window's place, which nobody reports without a window manager. There is no frame then.
void TakeGlobalPosition(WindHandle window) {
    const IgnoreXErrors ignore;
    ::Window child;
    int x, y;
    if (XTranslateCoordinates(gDisplay, (*window)->xWindow, DefaultRootWindow(gDisplay), 0, 0, &x, &y, &child))
        WSetGlobalPos(window, x, y);
}

void HandleMapping(unsigned long xWindow, bool isMapped, bool tracking) {
    const WindHandle window = WFindWindowForXWindow(xWindow);
    if (!window) return;
    const HeldWindow held(window);
    XEvent again;
    if (!isMapped && !tracking) isMapped = XCheckTypedWindowEvent(gDisplay, xWindow, MapNotify, &again);
    WSetVisibleState(window, isMapped && !((*window)->minimized && IsMappedIcon(xWindow)));
    if (!isMapped || held.IsGone()) return;
    TakeGlobalPosition(window);
    if (held.IsGone()) return;
    Wind_t& w = **window;
    if (!w.hasAppeared) {
        w.hasAppeared = 1;
        const bool isBehind = gWM.frontModal && gWM.frontModal != window;
        if (!isBehind && !w.minimized) WRaise(window, false);  // raising a minimized window would restore it
    }
    if (w.style & kModalStyle && w.style & kDecoratedStyle) WSetFocus(window);
}

void HandleExpose(unsigned long xWindow, int x, int y, int width, int height) {
    const WindHandle window = WExposeRect(xWindow, x, y, width, height);
    if (window && WIsTracking()) WUpdate(window);  // restores the area under a dragged object at once
}

void PrintXEvent(const XEvent& event) {
    if (!gWM.printsXEvents || event.type == MotionNotify || event.type == PropertyNotify) return;
    DbgMsg(kDPrintf) << "XEvent (" << event.type << ") win=" << event.xany.window << " ("
                     << WFindWindowForXWindow(event.xany.window) << ")" << (WIsTracking() ? " [tracking]" : "");
}

// Handles the events that are the same with and without tracking.
void HandleCommonXEvent(XEvent* event, bool tracking) {
    if (ContinueTransfer(*event)) return;
    switch (event->type) {
        case FocusIn:
        case FocusOut:
            if (event->xfocus.mode != NotifyGrab && event->xfocus.mode != NotifyUngrab &&
                event->xfocus.detail != NotifyPointer && event->xfocus.detail != NotifyInferior)
                WHandleFocus(event->type == FocusIn, event->xfocus.window, tracking);
            break;
        case Expose:
            HandleExpose(event->xexpose.window, event->xexpose.x, event->xexpose.y, event->xexpose.width,
                         event->xexpose.height);
            break;
        case GraphicsExpose:
            HandleExpose(event->xgraphicsexpose.drawable, event->xgraphicsexpose.x, event->xgraphicsexpose.y,
                         event->xgraphicsexpose.width, event->xgraphicsexpose.height);
            break;
        case UnmapNotify:
            HandleMapping(event->xunmap.window, false, tracking);
            break;
        case MapNotify:
            HandleMapping(event->xmap.window, true, tracking);
            break;
        case ConfigureNotify:
            WHandleConfigureNotify(event);
            break;
        case DestroyNotify:  // the host has destroyed the window around it
            if (const WindHandle window = WFindWindowForXWindow(event->xdestroywindow.window))
                if ((*window)->assimilated) WSendCloseBox(window);
            break;
        case SelectionClear:
            WHandleSelectionClear(event->xselectionclear.selection);
            break;
        case SelectionRequest:
            WHandleSelectionRequest(event);
            break;
        case ClientMessage:
            WHandleClientMessage(event);
            break;
        case MappingNotify:
            WHandleMappingNotify(event);
            break;
        case PropertyNotify:
            WHandlePropertyNotify(event);
            break;
        default:
            break;
    }
}

// The button whose press a modal window has kept from another one, which doesn't get the release either.
unsigned gBlockedButton;

void HandleXEvent(XEvent* event) {
    WEvent scratch;
    switch (event->type) {
        case KeyPress:
            WHandleKeyPress(event, &scratch, false);
            break;
        case KeyRelease:
            WHandleKeyRelease(event, &scratch, false);
            break;
        case ButtonPress:
            NoteUserTime(event->xbutton.time);
            gBlockedButton = IsBlocked(event->xbutton.window, true) ? event->xbutton.button : 0;
            if (gBlockedButton) {
                WBeep();
                WBringToFront(gWM.frontModal);
                // When a panel in a host's window is clicked, the window manager gives the keys to that.
                const WindHandle clicked = WFindWindowForXWindow(event->xbutton.window), modal = gWM.frontModal;
                if (modal && clicked && (*clicked)->assimilated) FocusClicked(**modal, event->xbutton.time);
                FetchModal();
            } else {
                WHandleButton(event, nullptr);
            }
            break;
        case ButtonRelease:
            NoteUserTime(event->xbutton.time);
            // Forgets it, since a menu may take the next press, whose release ends the grab of the pointer.
            if (event->xbutton.button != std::exchange(gBlockedButton, 0)) WHandleButton(event, nullptr);
            break;
        case MotionNotify:
            if (!IsBlocked(event->xmotion.window, false)) WHandleButton(event, nullptr);
            break;
        case EnterNotify:
        case LeaveNotify:
            HandleCrossing(event->xcrossing, event->type == EnterNotify);
            break;
        case VisibilityNotify:
            GiveWantedKeys(event->xvisibility.window);
            if (event->xvisibility.state == VisibilityUnobscured)
                WMoveToFront(WFindWindowForXWindow(event->xvisibility.window));
            break;
        default:
            HandleCommonXEvent(event, false);
    }
}

// Takes the next event. False when there is none. *isFiltered: the input method has used it, or the key is still held.
bool NextXEvent(XEvent* event, bool* isFiltered) {
    if (!gDisplay || !XPending(gDisplay)) return false;
    XNextEvent(gDisplay, event);
    const IgnoreXErrors ignore;
    const bool isKey = event->type == KeyPress || event->type == KeyRelease;
    // Input methods may give the events back late, when a release and its repetition are no longer side by side.
    *isFiltered = IsAutoRepeat(*event) || ((!isKey || InputMethodAnswers()) && XFilterEvent(event, 0));
    if (!*isFiltered) PrintXEvent(*event);
    return true;
}

// Whether a move of the mouse can be skipped. Posted work follows each event, and may take long. So when many events
// wait, only the last of several moves counts: otherwise, a click would be handled seconds late.
bool IsOvertaken(const XEvent& event) {
    constexpr int kMostWaiting = 5;
    if (event.type != MotionNotify || XEventsQueued(gDisplay, QueuedAfterReading) <= kMostWaiting) return false;
    XEvent next;
    XPeekEvent(gDisplay, &next);
    return next.type == MotionNotify && next.xmotion.window == event.xmotion.window;
}

}  // namespace

void FetchModal() {
    if (!gWM.frontModal || gWM.wantsKeys != (*gWM.frontModal)->xWindow) return;
    const XProperty here(DefaultRootWindow(gDisplay), XInternAtom(gDisplay, "_NET_CURRENT_DESKTOP", 0));
    if (here.format == 32 && here.count)
        SendToRoot(gWM.wantsKeys, XInternAtom(gDisplay, "_NET_WM_DESKTOP", 0), {here.At(0), 1, 0, 0, 0}, true);
}

bool WaitForEvent(unsigned long xWindow, int type, int32_t mostMs, XEvent* event) {
    const uint32_t start = MilliSecs();
    while (!XCheckTypedWindowEvent(gDisplay, xWindow, type, event)) {
        const int32_t left = mostMs - static_cast<int32_t>(MilliSecs() - start);
        if (left <= 0) return false;
        XFlush(gDisplay);
        pollfd input = {DisplayFile(), POLLIN, 0};
        poll(&input, 1, left);
    }
    return true;
}
bool TakeXEvent() {
    XEvent event;
    bool isFiltered;
    do {
        if (!NextXEvent(&event, &isFiltered)) return false;
    } while (IsOvertaken(event));
    if (!isFiltered) HandleXEvent(&event);
    return true;
}

// Tracking. During tracking, the tracker fetches the events of the mouse and the keys itself.

namespace {

struct Tracking {
    WindHandle window = nullptr;  // null: nothing is being tracked
    bool isModeless = false;
    uint64_t number = 0;
    enum { kRuns, kAbortRequested, kAborted } state = kRuns;
    bool leavesPresses = false;
    std::deque<WEvent> kept;  // events that other code has sent to the window
    int32_t inARow = 0;       // the number of X events since the last posted work
} gTracking;

// Lets programs for the UI thread run although one of them is waiting here.
class OutOfExecScope {
public:
    OutOfExecScope() : m_isUI(IsUIThreadContext()), m_before(m_isUI && ChangeInExec(false)) {}
    ~OutOfExecScope() {
        if (m_isUI) ChangeInExec(m_before);
    }
    OutOfExecScope(const OutOfExecScope&) = delete;
    OutOfExecScope& operator=(const OutOfExecScope&) = delete;

private:
    bool m_isUI, m_before;
};

bool IsPressNext() {
    if (!gDisplay || !XPending(gDisplay)) return false;
    XEvent next;
    XPeekEvent(gDisplay, &next);
    return next.type == ButtonPress;
}

bool IsClick(const WEvent& event, uint64_t) {
    return event.what == weMouseDown || event.what == wePopupClick || event.what == weMouseDownRepost;
}

void MakeIdle(WEvent* event) {
    *event = gXLastMouseEvent;
    event->what = weMouseIdle;
    event->window = gTracking.window;
    event->input.where = event->input.globalWhere;
    WGlobalToLocal(event->window, &event->input.where);
}

// Handles an X event during tracking. True when *out has an event for the tracker.
bool TrackXEvent(XEvent* xEvent, WEvent* out) {
    switch (xEvent->type) {
        case KeyPress:
            if (!WHandleKeyPress(xEvent, out, true)) return false;
            return !TrackerHasEvents() || !KeepForTracker(*out);  // comes after the other characters of the same key
        case KeyRelease:
            return WHandleKeyRelease(xEvent, out, true);
        case MotionNotify:
            if (XEventsQueued(gDisplay, QueuedAlready)) {  // only the last of several moves counts
                XEvent next;
                XPeekEvent(gDisplay, &next);
                if (next.type == MotionNotify) return false;
            }
            return WHandleButton(xEvent, out);
        case ButtonPress:
        case ButtonRelease:  // other buttons don't affect the tracking
            NoteUserTime(xEvent->xbutton.time);
            return !WIsOfOtherButton(*xEvent) && WHandleButton(xEvent, out);
        case EnterNotify:
        case LeaveNotify: {
            const XCrossingEvent& crossing = xEvent->xcrossing;
            const WindHandle window = WFindWindowForXWindow(crossing.window);
            if (crossing.mode != NotifyNormal || !window) return false;
            Point global = {static_cast<int16_t>(crossing.y_root), static_cast<int16_t>(crossing.x_root)};
            gXLastMouseEvent.input.globalWhere = global;
            gXLastMouseEvent.input.modifiers = WXStateToModifiers(crossing.state);
            SetLastMousePoint(global);
            MakeIdle(out);
            out->input.target = window;
            return true;
        }
        default:
            HandleCommonXEvent(xEvent, true);
            return false;
    }
}

}  // namespace

WindHandle WTrackingWindow() {
    return gTracking.window;
}
bool WIsTracking() {
    return gTracking.window && gTracking.state == Tracking::kRuns;
}
uint64_t WTrackingNumber() {
    return WIsTracking() ? gTracking.number : 0;
}
bool TrackerHasEvents() {
    return !gTracking.kept.empty();
}
int32_t WRootLevelDepth() {
    return static_cast<int32_t>(LoopNesting()) + (gTracking.window && !gTracking.isModeless) + gWM.nativeDialogs;
}

void WStartTracking(WindHandle window, bool modeless) {
    if (gTracking.window) {
        DbgMsg(kDPrintf) << "Attempted to start nested tracking loop on: " << window
                         << ". Aborting current tracking loop on window: " << gTracking.window << ".";
        return WAbortTracking();
    }
    window = window ? WRealWind(window) : gWM.focus ? gWM.focus : gCurWind;
    if (!window) {
        DbgMsg(kDWarnInternal) << "Attempted to start tracking loop on a NULL window.";
        return;
    }
    if ((*window)->disposing)
        DbgMsg(kDWarnInternal) << "Trying to start tracking loop on a window that's being destroyed.";
    static uint64_t begun;
    gTracking = {};
    gTracking.window = window;
    gTracking.isModeless = modeless;
    gTracking.number = ++begun;
    FlushQueuedEvents(IsClick, 0);
}
void WStartTrack(uint32_t modeless) {
    WStartTracking(nullptr, modeless != 0);
}
void WAbortTracking() {
    if (gTracking.window && gTracking.state == Tracking::kRuns) gTracking.state = Tracking::kAbortRequested;
}
void WAbortIfTracking(WindHandle window) {
    if (gTracking.window && gTracking.window == WRealWind(window)) WAbortTracking();
}
void WLeavePresses() {
    gTracking.leavesPresses = true;
}
void WEndTrack() {
    gTracking = {};
    SignalBGTask();  // for the work that has come meanwhile
}

TrackingPause::TrackingPause() : m_tracked(gTracking.window) {
    if (m_tracked.IsGone()) return;
    gTracking = {};
    WKeepPointer(nullptr);
}
TrackingPause::~TrackingPause() {
    if (!m_tracked.Get()) return;
    gTracking = {};
    if (m_tracked.IsGone()) return;
    gTracking.window = m_tracked.Get();
    WAbortTracking();
}

void WGetTrackEvent(WEvent* event, uint32_t timeoutMs) {
    constexpr uint32_t kNoTimeout = 0xFFFFFFFF;
    constexpr int32_t kIdleMs = 20, kMostInARow = 3;
    if (!event) {
        DbgMsg(kDWarn) << "Bad event argument passed to WGetTrackEvent";
        return;
    }
    *event = MakeEvent(weAbortTrack, gTracking.window);
    if (!gTracking.window) {
        DbgMsg(kDPrintf) << "Unable to get track event because tracking loop not started.";
        return;
    }
    if (gTracking.state == Tracking::kAborted) DbgMsg(kDWarn) << "weAbort not being paid attention to";
    const uint32_t start = MilliSecs();
    const OutOfExecScope programsGoOn;
    for (;;) {
        if (gTracking.state == Tracking::kRuns && gTracking.inARow >= kMostInARow) {
            gTracking.inARow = 0;
            DoPostedWork();  // even if the mouse never rests
        }
        if (gTracking.state != Tracking::kRuns || !gTracking.window || IsQuitRequested()) {
            gTracking.state = Tracking::kAborted;
            *event = MakeEvent(weAbortTrack, gTracking.window);
            break;
        }
        if (!gTracking.kept.empty()) {
            *event = gTracking.kept.front();
            gTracking.kept.pop_front();
            break;
        }
        XEvent xEvent;
        bool isFiltered;
        // The press and all events behind it stay in the queue.
        const bool isForLater = gTracking.leavesPresses && IsPressNext();
        if (!isForLater && NextXEvent(&xEvent, &isFiltered)) {
            gTracking.inARow++;
            if (!isFiltered && TrackXEvent(&xEvent, event)) break;
            continue;
        }
        gTracking.inARow = 0;
        const bool worked = DoPostedWork() || WUpdateAll();
        const uint32_t past = MilliSecs() - start;
        // Without this limit, work might never end.
        if (worked && (timeoutMs == kNoTimeout || past < timeoutMs)) continue;
        if (gTracking.state != Tracking::kRuns) continue;  // the window may have been destroyed
        if (timeoutMs != kNoTimeout && past >= timeoutMs) {
            MakeIdle(event);
            SetLastMousePoint(event->input.globalWhere);
            break;
        }
        const uint32_t left = timeoutMs == kNoTimeout ? kIdleMs : timeoutMs - past;
        const int32_t waitMs = left < kIdleMs ? static_cast<int32_t>(left) : kIdleMs;
        isForLater ? WorkWhileWaiting(waitMs) : WaitForWork(waitMs);
    }
}

// Keeps an event that other code sends to the tracked window, for the tracker.
bool KeepForTracker(const WEvent& event) {
    if (!WIsTracking() || event.window != gTracking.window) return false;
    switch (event.what) {
        case weMouseDown:
        case weMouseUp:
        case weMouseMove:
        case weMouseIdle:
        case weKey:
        case wePopupClick:
        case weMouseWheel:
            gTracking.kept.push_back(event);
            return true;
        default:
            return false;
    }
}
