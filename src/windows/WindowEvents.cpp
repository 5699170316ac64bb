// Sends events to the windows' handlers, through WSendEvent. Also handles the focus, and the messages of the window
// manager.
#include <X11/Xatom.h>

#include <algorithm>
#include <cstdio>
#include <string>
#include <vector>

#include "mgcore/DebugStream.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/OccurrenceManager.h"
#include "qxrt/Threads.h"
#include "qxrt/Time.h"
#include "windows/Display.h"
#include "windows/Input.h"
#include "windows/MainLoop.h"
#include "windows/TrackingLoop.h"
#include "windows/UITasks.h"
#include "windows/WindowsPriv.h"
#include "windows/X11.h"

namespace {

const char* EventName(int32_t code) {
    switch (code) {
#define EVENT(number, name) \
    case number:            \
        return #name;
        QX_WINDOW_EVENTS(EVENT)
#undef EVENT
        default:
            return "Custom WEvent";
    }
}

bool IsInput(int32_t what) {  // events that deferred windows don't get
    constexpr int32_t kCodes[] = {weMouseDown, weMouseUp, weKey, weKeyRepeat, weKeyUp, weCloseBox, wePopupClick};
    return std::find(std::begin(kCodes), std::end(kCodes), what) != std::end(kCodes);
}
bool ComesWhileQuitting(int32_t what) {
    return what == weTerminateApp || what == weWindDestroy || what == weWMDestroy;
}

struct Cycler {  // the windows through which Control and Tab lead
    std::vector<WindHandle> windows;
    int32_t index = -1;  // -1: not active
} gCycler;

void FillCycler() {
    gCycler.windows.clear();
    for (WindHandle at = gWM.first; at; at = (*at)->next)
        if (IsDocument(**at) && (*at)->visible && (*at)->xWindow && !(*at)->assimilated) gCycler.windows.push_back(at);
}
// Activate another window. False when there is none.
bool CycleForward() {
    auto& windows = gCycler.windows;
    if (gCycler.index < 0) {
        FillCycler();
        const auto start = std::find(windows.begin(), windows.end(), WActiveDocWind(0));
        gCycler.index = start == windows.end() ? -1 : static_cast<int32_t>(start - windows.begin());
    }
    if (windows.size() < 2) return false;
    gCycler.index = (gCycler.index + 1) % static_cast<int32_t>(windows.size());
    WActivate(windows[static_cast<size_t>(gCycler.index)], 1);
    return true;
}
bool CycleBack() {
    FillCycler();
    if (gCycler.windows.size() < 2) return false;
    if (gCycler.windows.back() != WActiveDocWind(0)) WActivate(gCycler.windows.back(), 1);
    return true;
}

bool gChangesFocus;

// Whether the user works with another application. Windows of this engine are recognised by their leader.
bool IsUserAway() {
    const XProperty active(DefaultRootWindow(gDisplay), gAtoms.netActiveWindow);
    if (!active.count || active.format != 32) return false;
    const unsigned long xWindow = active.At(0);
    if (WFindWindowForXWindow(xWindow)) return false;
    const IgnoreXErrors ignore;
    XWindowAttributes its;
    // It is none, or a window that has gone, for a moment when a dialog closes or the user goes to the next window.
    if (!xWindow || !XGetWindowAttributes(gDisplay, xWindow, &its)) return gWM.floatersHidden;
    const XProperty leader(xWindow, gAtoms.wmClientLeader);
    if (leader.count && leader.format == 32 && leader.At(0) == gWM.topLevel) return false;
    for (WindHandle at = gWM.first; at; at = (*at)->next)
        if ((*at)->assimilated && FrameOf(**at) == xWindow) return false;
    gWM.foreignFocus = xWindow;
    return true;
}

// Hides the floaters while the user works with other applications, so that they don't lie on top of those.
void HideFloaters(bool hides) {
    if (hides == gWM.floatersHidden) return;
    gWM.floatersHidden = hides;
    WAppSuspend(hides);
}

}  // namespace

WEvent MakeEvent(int32_t what, WindHandle window) {
    WEvent event = {};
    event.what = what;
    event.window = window;
    return event;
}
int32_t SendNotice(int32_t what, WindHandle window) {
    WEvent event = MakeEvent(what, window);
    return WSendEvent(&event);
}

// The text for an event in the log.
static std::string DumpOf(const WEvent& event) {
    uint8_t title[256] = {};
    WGetTitle(event.window, title);
    char text[400];
    snprintf(text, sizeof text, "[WEvent:: who: [Wind\"%.*s\" w=%p os=0x%lx]\n\twhat: %s (%d)\n\tdata:\n", title[0],
             title + 1, static_cast<void*>(event.window), (*event.window)->xWindow, EventName(event.what), event.what);
    std::string all = text;
    const bool isKey = event.what >= weKey && event.what <= weKeyUp,
               isMouse = (event.what >= weMouseDown && event.what <= weMouseIdle) || event.what == wePopupClick ||
                         event.what == weEnterWindow || event.what == weLeaveWindow || event.what == weMouseWheel;
    if (isKey || isMouse) {
        const InputEvent& in = event.input;
        snprintf(text, sizeof text,
                 "\tlwhere: (%d, %d), gwhere: (%d, %d)\n\t%s: %u, vKey: %u, scancode: %u, mods: ", in.where.h,
                 in.where.v, in.globalWhere.h, in.globalWhere.v, isKey ? "char" : "button", in.character, in.virtualKey,
                 in.scanCode);
        all += text;
        constexpr char kModifiers[] = "OSLDCMANFRldtmr";
        for (int bit = 0; kModifiers[bit]; bit++)
            if (in.modifiers >> bit & 1) (all += kModifiers[bit]) += '|';
    } else {
        for (int i = 0; i < 5; i++) all += (snprintf(text, sizeof text, "\t0x%lx", event.data[i]), text);
    }
    return all + "]";
}

int32_t WSendEvent(WEvent* event) {
    if (event->what == weUserProc) {
        const uint64_t* const data = event->data;
        reinterpret_cast<UserProc>(data[0])(data[1], data[2], data[3], data[4]);
        return 0;
    }
    if (event->what == weTerminateProxyRootLoop) {
        if (IsInNestedRootLoop() && LoopNesting() == 1) WQuitNestedMainLoop();
        return 0;
    }
    const WindHandle window = event->window = WRealWind(event->window, true);
    if (!window) return 0;
    const HeldWindow held(window);
    Wind_t& w = **window;
    if (w.deferState == 2 && IsInput(event->what)) return 0;
    if (w.disposing) {
        DbgMsg(kDWarnInternal) << "WSendEvent to disposing window. event:" << DumpOf(*event).c_str();
        return 0;
    }
    if (KeepForTracker(*event) || (IsQuitRequested() && !ComesWhileQuitting(event->what)) || !w.handler) return 0;
    if (event->what <= 0 || !w.xWindow) return w.handler(event, w.refCon, &w);
    const WSetupScope setup(window);
    return w.handler(event, w.refCon, &w);
}
void WDispatchEvent(WEvent* event) {
    const WindHandle window = event->window = WRealWind(event->window);
    const HeldWindow held(window);
    if (event->what != weUserProc) {
        if (!window || (*window)->disposing) return;
        if ((event->what == weMouseDown || event->what == wePopupClick) && (*window)->style != kTipStyle)
            WSetFocus(window);
        if (FilterCycleKey(*event) || held.IsGone()) return;
    }
    WSendEvent(event);
}

// The focus.

WindHandle WGetFocusWindow() {
    return gWM.focus;
}
void WSetFocus(WindHandle window) {
    if (window != gWM.focus && (!window || !(*window)->disposing)) WForceSetFocus(window);
}
void WForceSetFocus(WindHandle window) {
    if (gChangesFocus) {
        DbgMsg(kDPrintf) << "Got a reentrant call to WForceSetFocus. Curr: " << gWM.focus << ", to: " << window;
        return;
    }
    const ValueScope changing(gChangesFocus, true, false);
    const WindHandle previous = gWM.focus;
    const HeldWindow held(window), heldPrevious(previous);
    if (previous && previous != window) {
        gWM.focus = nullptr;
        if (!(*previous)->disposing) {
            WEvent lost = MakeEvent(weKillFocus, previous);
            lost.other = window;
            WSendEvent(&lost);
        }
    }
    if (window && (*window)->disposing) window = nullptr;
    if (window) {
        WEvent got = MakeEvent(weSetFocus, window);
        got.other = gWM.focus;
        WSendEvent(&got);
        if (held.IsGone()) window = nullptr;
    }
    if (gWM.printsXEvents) DbgMsg(kDPrintf) << "DoSetFocus: w=" << window;
    gWM.focus = window;
}

void FocusXWindow(const Wind_t& w, unsigned long time) {
    const IgnoreXErrors ignore;
    XWindowAttributes attributes;
    gWM.wantsKeys = 0;
    if (!w.xWindow || !XGetWindowAttributes(gDisplay, w.xWindow, &attributes)) return;
    if (attributes.map_state != IsViewable) {
        gWM.wantsKeys = w.xWindow;
        return;
    }
    if (w.assimilated) {
        ListenToKeys(w.xWindow, true);
        // Some hosts only notice when their own window gets the focus, not when one inside of it does. Their fields
        // would have no keys after a dialog.
        const WindHandle user = WFindWindowForXWindow(XFocus());
        const ::Window frame = FrameOf(w);
        if (user && FrameOf(**user) != frame) XSetInputFocus(gDisplay, frame, RevertToParent, time);
    }
    XSetInputFocus(gDisplay, w.xWindow, RevertToParent, time);
    FocusInputContext(w, true);
    XSync(gDisplay, 0);  // the window may be destroyed meanwhile
    if (w.assimilated && XFocus() != w.xWindow) ListenToKeys(w.xWindow, false);  // the server has refused it
}
// The server tells its time with each changed property. 0: the server has gone.
static unsigned long ServerTime() {
    XChangeProperty(gDisplay, gWM.topLevel, gAtoms.netUserTime, XA_CARDINAL, 32, PropModeAppend, nullptr, 0);
    XSync(gDisplay, 0);
    const auto isAnswer = [](Display*, XEvent* event, XPointer) -> int {
        return event->type == PropertyNotify && event->xproperty.window == gWM.topLevel &&
               event->xproperty.atom == gAtoms.netUserTime;
    };
    XEvent answer;
    return XCheckIfEvent(gDisplay, &answer, isAnswer, nullptr) ? answer.xproperty.time : 0;
}
// For clicks in a host's window. The window manager offers their keys to the host, which may take them later than the
// engine, but with the time of the click: the server refuses that when the focus has a newer one. It refuses the
// engine's requests, too, when the user has gone on since.
void FocusClicked(const Wind_t& w, unsigned long time) {
    if (XFocus() != w.xWindow) FocusXWindow(w, time);
    while (ServerTime() == time) continue;  // less than a millisecond: the server refuses times that are still to come
    const IgnoreXErrors ignore;
    XSetInputFocus(gDisplay, w.xWindow, RevertToParent, time + 1);
}

// Whether the window with the focus is visible to the user. The engine's own windows count as visible.
static bool IsInUse(::Window focus) {
    if (WFindWindowForXWindow(focus)) return true;
    if (!gAtoms.netActiveWindow) return !IsNobodys(focus);
    const XProperty active(DefaultRootWindow(gDisplay), gAtoms.netActiveWindow);
    // A window manager that tells of the active window has had none yet.
    if (!active.type && !RootLists(gAtoms.netSupported, gAtoms.netActiveWindow)) return !IsNobodys(focus);
    const IgnoreXErrors ignore;
    XWindowAttributes its;
    return active.format == 32 && active.count && active.At(0) && XGetWindowAttributes(gDisplay, active.At(0), &its) &&
           its.map_state == IsViewable;
}
bool IsElsewhere() {
    const ::Window focus = XFocus();
    return !WFindWindowForXWindow(focus) && IsInUse(focus);
}
void PostAfter(uint32_t delayMs, UserProc function, uint64_t argument) {
    const DeferProc isEarly = [](uint64_t, uint64_t dueMs, uint64_t, uint64_t) {
        return MillisecCmp(MilliSecs(), static_cast<uint32_t>(dueMs)) < 0;
    };
    PostUserProcEvent(function, argument, MilliSecs() + delayMs, 0, 0, false, isEarly);
}

// Gives the focus to a window that wanted it before it was visible: window managers may show windows late, and some
// don't offer them the focus.
void GiveWantedKeys(unsigned long xWindow) {
    if (gWM.wantsKeys != xWindow) return;
    gWM.wantsKeys = 0;
    const WindHandle window = WFindWindowForXWindow(xWindow);
    if (!window || gWM.focus != window) return;
    if (!IsElsewhere()) return FocusXWindow(**window);
    constexpr uint32_t kOfferMs = 500;  // most desktops offer the focus to a new window anyway
    PostAfter(
        kOfferMs,
        [](uint64_t its, uint64_t, uint64_t, uint64_t) {
            const WindHandle refused = WFindWindowForXWindow(its);
            if (refused && (*refused)->active && IsElsewhere()) WActivateForFocus(refused, false);
        },
        xWindow);
}

// Needed since X reports the loss of the focus only to a window that really had it.
static void DeactivateOthers(WindHandle window) {
    std::vector<HeldWindow> others;
    for (WindHandle at = gWM.first; at; at = (*at)->next)
        if (at != window && (*at)->active && IsDocument(**at)) others.emplace_back(at);
    for (const HeldWindow& other : others)
        if (!other.IsGone()) WSetActive(other.Get(), false);
}
bool WActivateForFocus(WindHandle window, bool active) {
    Wind_t& w = **window;
    if (active && !w.visible) return false;
    if (active && gWM.frontModal && gWM.frontModal != window && IsDocument(w) && !(w.style & kModalStyle)) {
        gWM.afterModal = window;
        WBringToFront(gWM.frontModal);
        return false;
    }
    const HeldWindow held(window);
    if (active && IsDocument(w)) DeactivateOthers(window);
    if (held.IsGone()) return false;
    WSetActive(window, IsDocument(w) ? active : w.visible != 0);
    if (held.IsGone()) return false;
    if (!active) {
        FocusInputContext(w, false);
        return true;
    }
    WRaise(window, true);
    FocusInputContext(w, true);
    WSetFocus(window);
    return !held.IsGone();
}

// Whether the user presses the mouse on this window, and not on one that lies above it.
static bool IsPressed(const Wind_t& w) {
    const IgnoreXErrors ignore;
    ::Window at = DefaultRootWindow(gDisplay), root, child;
    int rootX, rootY, x, y;
    unsigned state = 0;
    while (at != w.xWindow && XQueryPointer(gDisplay, at, &root, &child, &rootX, &rootY, &x, &y, &state) && child)
        at = child;
    return at == w.xWindow && state & (Button1Mask | Button2Mask | Button3Mask);
}

void NoteActiveWindow() {
    if (gWM.hidesFloaters) HideFloaters(IsUserAway());
}
void WHandleFocus(bool in, unsigned long xWindow, bool tracking) {
    const WindHandle window = WFindWindowForXWindow(xWindow);
    if (!window) return;
    const bool isInHost = (*window)->assimilated;
    const ::Window focus = isInHost ? XFocus() : xWindow;
    const bool isHosts = !in && isInHost && !WFindWindowForXWindow(focus);
    // The window manager offers the keys to the host at each click, also when the panel is clicked that has them.
    if (isHosts && IsPressed(**window)) return FocusXWindow(**window);
    if (isInHost) ListenToKeys(xWindow, focus == xWindow);
    if (in && !tracking && WIsTracking() && WTrackingWindow() != window) WAbortTracking();
    // An open menu would stay above the other application's windows.
    if (!in && tracking && IsElsewhere()) WAbortTracking();
    WActivateForFocus(window, in);
    // What was typed is taken over when the user goes on in the host's own fields.
    if (isHosts) WSetFocus(nullptr);
    if (!in) return;
    HideFloaters(false);
    NoteFocusForClipboard();
}

// Takes the focus when the window manager offers it. The server refuses when the focus has moved since. If it moved to
// a window that is gone, nobody would have it, so the engine takes it then.
static void TakeFocus(WindHandle window, unsigned long time) {
    const Wind_t& w = **window;
    FocusXWindow(w, time);
    const ::Window focus = XFocus();
    if (!IsInUse(focus)) FocusXWindow(w);
    // A minimized window may have kept the focus.
    if (focus == w.xWindow && !w.active) WActivateForFocus(window, true);
}

// Floaters leave the focus to the panels. When the window with the focus is gone, some window managers offer it only to
// a floater, which may be hidden by then: the engine then gives it to a panel.
static void KeepKeysInUse() {
    // The user works on in another application, and the offer was for a panel that was hidden right after it opened.
    if (gWM.foreignFocus && XFocus() == gWM.foreignFocus && IsElsewhere()) return;
    const WindHandle user = WFindWindowForXWindow(XFocus()), next = NextForKeys();
    if ((!user || !(*user)->visible) && next) FocusXWindow(**next);
}

void WHandleClientMessage(XEvent* event) {
    const XClientMessageEvent& message = event->xclient;
    if (message.message_type != gAtoms.wmProtocols || message.format != 32) return;
    const auto protocol = static_cast<unsigned long>(message.data.l[0]);
    if (protocol == gAtoms.wmDeleteWindow && message.window == gWM.topLevel) return QuitMainLoop(0);
    const WindHandle window = WFindWindowForXWindow(message.window);
    if (!window) return;
    Wind_t& w = **window;
    if (protocol == gAtoms.wmDeleteWindow) {
        if (!(w.style & kCloseBoxStyle)) return;
        if (gWM.frontModal && gWM.frontModal != window && !(w.style & kOnTopStyle)) {
            WBeep();  // the modal window must be closed first
            WBringToFront(gWM.frontModal);
            return FetchModal();
        }
        WEvent close = MakeEvent(weCloseBox, window);
        WDispatchEvent(&close);
    } else if (protocol == gAtoms.wmTakeFocus) {
        if (!w.visible || (!IsDocument(w) && gWM.focus != window)) return KeepKeysInUse();
        if (gWM.ignoresFocus == window) {
            gWM.ignoresFocus = nullptr;
            return;
        }
        TakeFocus(window, static_cast<unsigned long>(message.data.l[1]));
    }
}

namespace {

// Whether X has an event to handle. Moves of the mouse don't count unless a window waits for them.
bool HasXEvent() {
    XEvent event;
    while (gDisplay && XEventsQueued(gDisplay, QueuedAfterReading)) {
        XPeekEvent(gDisplay, &event);
        const WindHandle window = event.type == MotionNotify ? WFindWindowForXWindow(event.xmotion.window) : nullptr;
        if (!window) return true;
        const Wind_t& w = **window;
        const Point p = {static_cast<int16_t>(event.xmotion.y + w.contentRect.top),
                         static_cast<int16_t>(event.xmotion.x + w.contentRect.left)};
        const bool isInside = w.idleRegion && XPointInRegion(w.idleRegion, p.h, p.v);
        if (isInside == (w.idleFlag == 1)) return true;
        XNextEvent(gDisplay, &event);
        XFilterEvent(&event, 0);
    }
    return false;
}

}  // namespace

int32_t WEventAvail() {
    OccServiceCurrentThread();  // its handlers may post events
    const bool hasWork = HasUITasks() || (MGApp() && MGApp()->HasPendingNetworkWork());
    if (CanDeliverQueuedEvent() || hasWork || TrackerHasEvents() || !MsToNextTimer()) return 1;
    for (WindHandle at = gWM.first; at; at = (*at)->next)
        if ((*at)->visible && (*at)->updateRegion) return 1;
    return HasXEvent();
}

// Ends the walk through the windows with Control and Tab.

void StopCycler() {
    gCycler.windows.clear();
    gCycler.index = -1;
}
bool FilterCycleKey(const WEvent& event) {
    if (gWM.frontModal) return false;
    switch (event.what) {
        case weKey:
        case weKeyRepeat:
            if (event.input.character == '\t' && event.input.modifiers & kMenuModifier) {
                return event.input.modifiers & kShiftModifier ? CycleBack() : CycleForward();
            }
            if (!(event.input.modifiers & kMenuModifier)) StopCycler();
            return false;
        case weKeyUp:
            if (event.input.virtualKey == vkCtrl) StopCycler();
            return false;
        case weMouseDown:
        case weCloseBox:
        case weAppSuspend:
        case weAppResume:
        case wePopupClick:
        case weMenuSelect:
        case weMenuKey:
        case weParentChanged:
        case weWindMaximize:
        case weNonClientMouseDown:
            StopCycler();
            return false;
        default:
            return false;
    }
}
