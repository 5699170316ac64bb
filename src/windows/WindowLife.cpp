// Makes, shows, hides and destroys windows. The record of a destroyed window is freed only when its weWMDestroy comes
// out of the queue, since a handler may still be using it.
#include <X11/Xatom.h>

#include <vector>

#include "QXManager/Images.h"
#include "menus/Menus.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "qxrt/Errors.h"
#include "qxrt/HostWindows.h"
#include "qxrt/Time.h"
#include "windows/Background.h"
#include "windows/Display.h"
#include "windows/Input.h"
#include "windows/TrackingLoop.h"
#include "windows/WindowsPriv.h"
#include "windows/X11.h"

namespace {

constexpr Point kLeastSize = {47, 34}, kLargestSize = {30000, 30000};
constexpr uint32_t kNoPreviousStyle = 0x2000000;  // stands for a previous style of 0

// Destroyed windows whose records are still in use.
std::vector<WindHandle> gKept;

// Keeps a window's handler from getting events, except that of its end: other code may destroy the window meanwhile.
class WithoutNotices {
public:
    // The caller must keep the window's record.
    explicit WithoutNotices(WindHandle window) : m_window(window), m_handler((*window)->handler), m_outer(gInnermost) {
        (*window)->handler = nullptr;
        gInnermost = this;
    }
    ~WithoutNotices() {
        gInnermost = m_outer;
        if (!(*m_window)->disposing) (*m_window)->handler = m_handler;
    }
    WithoutNotices(const WithoutNotices&) = delete;
    WithoutNotices& operator=(const WithoutNotices&) = delete;
    static void End(WindHandle window) {
        for (const WithoutNotices* at = gInnermost; at; at = at->m_outer)
            if (at->m_window == window) (*window)->handler = at->m_handler;
    }

private:
    const WindHandle m_window;
    const WindowProc m_handler;
    WithoutNotices* const m_outer;
    static WithoutNotices* gInnermost;
};
WithoutNotices* WithoutNotices::gInnermost;

int16_t Width(const Rect& r) {
    return static_cast<int16_t>(r.right - r.left);
}
int16_t Height(const Rect& r) {
    return static_cast<int16_t>(r.bottom - r.top);
}

bool OtherStyleUpdateWaits(WindHandle window) {
    for (WindHandle at = gWM.first; at; at = (*at)->next)
        if (at != window && (*at)->flags & kOtherStyleUpdate) return true;
    return false;
}

// The place and size of another program's X window, without its border, and its bits per pixel.
bool GetForeignRect(unsigned long xWindow, Rect* out, unsigned* depth) {
    const IgnoreXErrors ignore;
    ::Window root, child;
    int x, y, left, top;
    unsigned width, height, border;
    if (!XGetGeometry(gDisplay, xWindow, &root, &x, &y, &width, &height, &border, depth) ||
        !XTranslateCoordinates(gDisplay, xWindow, root, 0, 0, &left, &top, &child))
        return false;
    DSetRect(out, left, top, left + static_cast<int>(width), top + static_cast<int>(height));
    return true;
}

void MakeXWindow(WindHandle window, ConstPStr title, Rect global, WindHandle behind, unsigned long adopted) {
    Wind_t& w = **window;
    w.contentRect = {0, 0, Height(global), Width(global)};
    w.globalPosition = {global.top, global.left};
    w.normalRect = global;
    w.xWindow = adopted ? adopted : WCreateHostWindow(global, title, w.style, behind);
    if (!w.xWindow) return;
    w.assimilated = adopted != 0;
    if (const unsigned long cursor = HostCursor(w)) XDefineCursor(gDisplay, w.xWindow, cursor);
    CreateInputContext(w);
    if (!adopted) return;
    gAdoptedWindows++;
    WListenToXWindow(adopted);
    WInvalRect(window, nullptr);
    WAssimilatedWindowAttached(window, adopted);
}

void DestroyXWindow(unsigned long xWindow) {
    const IgnoreXErrors ignore;
    XDestroyWindow(gDisplay, xWindow);
    XFlush(gDisplay);
}

void DestroyRegion(Region& region) {
    if (region) DDestroyRgn(region);
    region = nullptr;
}

// Gives the focus back to a panel after a floater was shown. Tips and menus never take it. A click that is still to be
// handled may be older than they are, and the server refuses older requests.
void GiveFocusBack(const Wind_t& w, ::Window focus, int revert) {
    XWindowAttributes attributes;
    if (w.style & kFloaterStyle && w.style & kDecoratedStyle && focus > 1 &&
        XGetWindowAttributes(gDisplay, w.xWindow, &attributes) && attributes.map_state == IsViewable)
        XSetInputFocus(gDisplay, focus, revert, CurrentTime);
}

void AskForActivation(const Wind_t& w) {
    // Window managers may refuse other senders while the user works with another application.
    constexpr unsigned long kAsPager = 2;
    if (gAtoms.netActiveWindow) SendToRoot(w.xWindow, gAtoms.netActiveWindow, {kAsPager, CurrentTime, 0, 0, 0}, true);
}

uint32_t gLastShownMs;  // when the window manager was last asked to show a window

void MapWindow(WindHandle window) {
    Wind_t& w = **window;
    const IgnoreXErrors ignore;
    ::Window focus;
    int revert;
    XGetInputFocus(gDisplay, &focus, &revert);
    gWM.foreignFocus = focus > 1 && !WFindWindowForXWindow(focus) ? focus : 0;
    const bool wasMaximized = w.shownState == kMaximizedWindow;
    if (w.shownState == kMinimizedWindow) w.minimized = 1;
    if (w.hasAppeared && IsMappedIcon(w.xWindow)) AskForActivation(w);
    XMapWindow(gDisplay, w.xWindow);
    if (!gAtoms.winLayer && w.style & kAttachedFloaterStyle && !gWM.floatersHidden) WSetWindowLayer(w.xWindow, w.style);
    XSync(gDisplay, 0);
    gLastShownMs = MilliSecs();
    GiveFocusBack(w, focus, revert);
    if (wasMaximized) {
        w.flags |= kMaximizing;
        ChangeMaximized(window, true);
    }
    WInvalRect(window, nullptr);
}

// Window managers show new windows late, and would do so after a window was hidden again.
void AwaitAppearance(const Wind_t& w) {
    constexpr uint32_t kMostMs = 200;  // on another workspace it doesn't appear
    const uint32_t pastMs = MilliSecs() - gLastShownMs;
    XEvent mapped;
    if (pastMs < kMostMs) WaitForEvent(w.xWindow, MapNotify, static_cast<int32_t>(kMostMs - pastMs), &mapped);
}

// Drops the remaining events of a window that was hidden, but for releases of buttons: they end what a press has begun,
// such as the grab of the mouse.
void DropEventsUntilUnmapped(unsigned long xWindow) {
    constexpr long kMask = KeyPressMask | KeyReleaseMask | ButtonPressMask | EnterWindowMask | LeaveWindowMask |
                           PointerMotionMask | ExposureMask | VisibilityChangeMask | StructureNotifyMask;
    XEvent event;
    while (XCheckWindowEvent(gDisplay, xWindow, kMask, &event))
        if (event.type == UnmapNotify) break;
}

// Gives the focus to another window after the one that had it is gone. Only without a window manager, which does that
// otherwise.
void FocusNextWindow() {
    if (!IsNobodys(XFocus()) || HasWindowManager()) return;
    if (const WindHandle next = NextForKeys()) FocusXWindow(**next);  // it becomes active when X reports the focus
}

// While modal windows are open, the one in front has the keys; the last one gives them back to the window that had them
// before, unless the user has clicked another one. A modal window hands them on before it goes: window managers hear of
// its end later, and then offer them to a window that may have closed, too.
void HandKeysOn(WindHandle window) {
    const WindHandle user = WFindWindowForXWindow(XFocus());
    WindHandle next = gWM.frontModal;
    while (next && !IsDocument(**next)) next = (*next)->nextModal;  // menus don't take them
    if (!next) next = gWM.afterModal;
    const bool isFree = user ? user == window : !IsElsewhere();
    if (isFree && next && next != window && (*next)->visible) FocusXWindow(**next);
}

void HideWindow(WindHandle window) {
    Wind_t& w = **window;
    const bool isModal = IsModalShown(window) && IsDocument(w);
    PopModal(window);
    if (isModal && !(w.flags & kRestyling)) HandKeysOn(window);
    // A maximized window has its own size while it is hidden: window managers restore it later to the one in which it
    // appears.
    const bool getsOwnSize = w.maximized && gSupportsNetState && !(w.flags & kRestyling);
    const Rect own = w.normalRect;
    const HeldWindow held(window);
    if (w.visible && !w.hasAppeared && !w.assimilated) AwaitAppearance(w);
    w.minimized = w.maximized = w.hasAppeared = 0;
    if (w.xWindow) {
        const IgnoreXErrors ignore;
        XWithdrawWindow(gDisplay, w.xWindow, DefaultScreen(gDisplay));
        XSync(gDisplay, 0);
        DropEventsUntilUnmapped(w.xWindow);
    }
    WSetVisibleState(window, false);
    if (getsOwnSize && !held.IsGone()) WSize(window, &own, 0, 0);
    if (gDisplay) XSync(gDisplay, 0);
}

void ShowCore(WindHandle window, bool activate, uint32_t previousStyle) {
    window = WRealWind(window, true);
    if (!window) return;
    Wind_t& w = **window;
    if (w.style == kEventHandlerStyle) {
        DbgMsg(kDWarn) << "A window that only gets events cannot be shown.";
        return;
    }
    const bool modalityChanged = previousStyle && (previousStyle ^ w.style) & kModalStyle;
    if (w.visible && !modalityChanged) return;
    const bool modalContext = gWM.frontModal || w.style & kModalStyle;
    const WindHandle active = modalContext ? WActiveDocWind(0) : nullptr;
    const bool otherWasActive = active && active != window;
    const HeldWindow held(window);
    if (otherWasActive) SendNotice(weDiscardDeferredEvents, active);
    if (!held.IsGone() && !IsFloaterOfGroup(w)) WShowFloaters(gWM.floatersHidden, modalContext);
    if (held.IsGone()) return;
    if (otherWasActive && IsFloaterOfGroup(w) && IsDocument(w))
        w.showPending = 1;
    else
        WSetVisible(window, true, activate, previousStyle);
}

}  // namespace

WindHandle NextForKeys() {
    const WindHandle active = WActiveDocWind(0);
    if (active && (*active)->visible && (*active)->xWindow) return active;
    for (const uint32_t floats : {uint32_t{0}, uint32_t{kFloaterStyle}})
        for (WindHandle at = gWM.first; at; at = (*at)->next)
            if (IsDocument(**at) && (*at)->visible && (*at)->xWindow && ((*at)->style & kFloaterStyle) == floats)
                return at;
    return nullptr;
}
// Whether a window is minimized, but still mapped: desktops with previews do that. Mapping such a window again does
// nothing.
bool IsMappedIcon(unsigned long xWindow) {
    XWindowAttributes attributes;
    if (!gAtoms.netActiveWindow || !XGetWindowAttributes(gDisplay, xWindow, &attributes) ||
        attributes.map_state == IsUnmapped)
        return false;
    ::Window root = 0, parent = 0, *children = nullptr;
    unsigned count;
    if (XQueryTree(gDisplay, xWindow, &root, &parent, &children, &count) && children) XFree(children);
    if (parent == root) return false;  // the window manager has crashed, and the server has mapped the window again
    const XProperty state(xWindow, gAtoms.wmState, gAtoms.wmState);
    return state.format == 32 && state.count && state.At(0) == IconicState;
}
unsigned long XFocus() {
    ::Window focus = 0;
    int revert;
    XGetInputFocus(gDisplay, &focus, &revert);
    return focus;
}
bool IsNobodys(unsigned long focus) {
    return !focus || focus == PointerRoot || focus == DefaultRootWindow(gDisplay);
}
bool HasWindowManager() {
    XWindowAttributes root;
    return XGetWindowAttributes(gDisplay, DefaultRootWindow(gDisplay), &root) &&
           root.all_event_masks & SubstructureRedirectMask;
}

WindHandle WCreateEx(uint32_t style, ConstPStr title, WindowProc handler, const Rect* r, uint64_t, uint32_t show,
                     uint64_t refCon, unsigned long xWindow) {
    const bool onlyGetsEvents = style == kEventHandlerStyle;
    if (!onlyGetsEvents && !WStartUserInterface()) return nullptr;
    Rect global = r && !DEmptyRect(r) ? *r : Rect{0, 0, 5, 5};
    unsigned depth = unsigned(gVisualFormat.depth);
    if (xWindow && !GetForeignRect(xWindow, &global, &depth)) return nullptr;  // the window has been closed
    const auto window = reinterpret_cast<WindHandle>(DSNewHClr(sizeof(Wind_t)));
    if (!window) return nullptr;
    const HeldWindow held(window);
    Wind_t& w = **window;
    w.handler = handler;
    w.refCon = refCon;
    w.cursor = -1;
    w.style = style;
    const bool isOffscreen = style == kOffscreenStyle;
    const WindHandle behind = isOffscreen ? nullptr : WFrontWindowOfLayer(style);
    if (!isOffscreen) InsertWindow(window, behind);
    if (onlyGetsEvents) return window;

    StopCycler();
    w.idleRegion = DRectRgn(nullptr);
    w.contentRect = {0, 0, Height(global), Width(global)};
    w.depth = static_cast<int16_t>(depth);
    w.minimumSize = kLeastSize;
    w.maximumSize = kLargestSize;
    if (!isOffscreen) MakeXWindow(window, title, global, behind, xWindow);
    WUpdateVisibleRegion(window);
    SendNotice(weWindCreate, window);
    if (held.IsGone()) return nullptr;  // the handler has destroyed the window
    if (!show) return window;
    if (gWM.frontModal && (style & (kFloaterStyle | kModalStyle | kOnTopStyle)) == kFloaterStyle)
        w.showPending = 1;
    else
        WShowEx(window, !(style & kOnTopStyle) && !OtherStyleUpdateWaits(window));
    return held.IsGone() ? nullptr : window;
}
WindHandle WCreate(uint32_t style, ConstPStr title, WindowProc handler, const Rect* r, uint64_t unused, uint32_t show,
                   uint64_t refCon) {
    return WCreateEx(style, title, handler, r, unused, show, refCon, 0);
}

// Removes a window from the list after its handler has got its last event.
static void LeaveWindows(WindHandle window) {
    Wind_t& w = **window;
    WEvent last = MakeEvent(weWMDestroy, gWM.events);
    last.other = window;
    PostEventToQueue(last, false);
    w.disposing = 1;
    w.handler = nullptr;
    PopModal(window);
    if (w.style != kOffscreenStyle) RemoveWindow(window);
    StopCycler();
    w.refCon = 0;
    DisposeInputContext(w);
    if (gXLastMouseEvent.window == window) gXLastMouseEvent = MakeEvent(weMouseIdle, gWM.events);
    if (gXLastMouseEvent.input.target == window) gXLastMouseEvent.input.target = nullptr;
    for (WindHandle* remembered : {&gWM.afterModal, &gWM.ignoresFocus})
        if (*remembered == window) *remembered = nullptr;
}

void WDestroy(WindHandle window) {
    window = WRealWind(window);
    if (!window || (*window)->disposing || (*window)->flags & kDestroying) return;
    Wind_t& w = **window;
    w.flags |= kDestroying;
    WithoutNotices::End(window);
    const HeldWindow held(window);
    const struct Last {
        WindHandle window;
        ~Last() { LeaveWindows(window); }
    } last = {window};
    if (WTrackingWindow() == window) {
        DbgMsg(kDWarnInternal) << "WDestroy called on tracking window.";
        WAbortTracking();
    }
    if (w.xWindow && ((w.visible && WIsMaximized(window)) || (w.minimized && w.maximized))) {
        const Rect normal = w.normalRect;
        w.minimized = 0;
        WSize(window, &normal, 0, 0);
    }
    WReleaseLeftover();
    if (w.xWindow && !w.assimilated) WHide(window);
    SendNotice(weWindDestroy, window);
}

HeldWindow::~HeldWindow() {
    if (!m_window) return;
    (*m_window)->holds--;
    FreeWhenUnused(m_window);
}
void FreeWhenUnused(WindHandle window) {
    Wind_t& w = **window;
    if (!(w.flags & kKept) || w.setupDepth > 0 || w.holds) return;
    w.flags &= ~kKept;
    std::erase(gKept, window);
    WEvent again = MakeEvent(weWMDestroy, gWM.events);
    again.other = window;
    PostEventToQueue(again, false);
}

// Frees a window's record, when its weWMDestroy comes out of the queue.
void DestroyInternals(WindHandle window) {
    Wind_t& w = **window;
    if (w.setupDepth > 0 || w.holds) {
        w.flags |= kKept;
        gKept.push_back(window);
        return;
    }
    FlushQueuedEvents(
        [](const WEvent& event, uint64_t gone) { return reinterpret_cast<uint64_t>(event.window) == gone; },
        reinterpret_cast<uint64_t>(window));
    WReleaseLeftover();
    if (gCurWind == window) {
        DbgMsg(kDWarnInternal) << "Destroying internals on setup window." << window;
        WSetPort(nullptr);
    }
    ISetImageWindow(gWM.port, nullptr);
    if (gWindowBehindImage.window == window) gWindowBehindImage = {};
    for (Region* region :
         {&w.idleRegion, &w.visibleRegion, &w.drawingRegion, &w.clipRegion, &w.updateClip, &w.updateRegion})
        DestroyRegion(*region);
    if (w.assimilated) {
        const IgnoreXErrors late;
        gAdoptedWindows--;
        if (gDisplay) XClearArea(gDisplay, w.xWindow, 0, 0, 0, 0, 1);  // else its last picture would stay with the host
        WAssimilatedWindowDetached(window);
    } else if (w.xWindow && gDisplay)
        DestroyXWindow(w.xWindow);
    while (WKillTimer(window, -1)) continue;
    w = {};
    DSDisposeHandle(reinterpret_cast<UHandle>(window));
    if (gWM.focus != window) return;
    gWM.focus = nullptr;
    WForceSetFocus(WActiveDocWind(0));
}

// Destroys all windows when the engine ends. Takes the remaining events out of the queue itself, since the main loop
// has ended.
void DestroyAllWindows() {
    WSetPort(nullptr);
    gWM.leftOver = nullptr;
    while (gWM.first && (*gWM.first)->style != kEventHandlerStyle) {
        const WindHandle window = gWM.first;
        (*window)->setupDepth = 0;
        WDestroy(window);
        // The engine may be ending inside the handler for this window's end.
        if (gWM.first == window) RemoveWindow(window);
    }
    while (!gKept.empty()) {
        const WindHandle window = gKept.back();
        gKept.pop_back();
        (*window)->setupDepth = 0;
        if (!(*window)->holds) DestroyInternals(window);
    }
    for (WEvent event; GetNextQueuedEvent(&event);) {
        if (event.what != weWMDestroy || event.window != gWM.events) continue;
        (*event.other)->setupDepth = 0;
        DestroyInternals(event.other);
    }
}

void WShow(WindHandle window) {
    ShowCore(window, true, 0);
}
void WShowEx(WindHandle window, uint32_t activate) {
    ShowCore(window, activate != 0, 0);
}
void WShowBehind(WindHandle window) {
    window = WRealWind(window);
    if (!window || !(*window)->xWindow) return;
    constexpr unsigned long kNever = 0;  // no input has led to this, so the window manager gives it no focus
    SetXProperty((*window)->xWindow, gAtoms.netUserTime, XA_CARDINAL, &kNever, 1);
    const HeldWindow held(window);
    ShowCore(window, false, 0);
    if (held.IsGone()) return;
    (*window)->hasAppeared = 1;  // new windows are raised once they show
    const IgnoreXErrors ignore;
    XLowerWindow(gDisplay, (*window)->xWindow);
}
void WHide(WindHandle window) {
    window = WRealWind(window);
    if (!window) return;
    const HeldWindow held(window);
    const bool hadFocus = (*window)->xWindow && XFocus() == (*window)->xWindow, wasInUse = gWM.focus == window;
    WSetVisible(window, false, true);
    (*window)->showPending = 0;
    if (!((*window)->style & kFloaterStyle)) WShowFloaters(gWM.floatersHidden, gWM.frontModal);
    if (hadFocus) return FocusNextWindow();
    // It may have gone before it got the focus: then X has nothing to report to the window that still has it.
    const WindHandle user = wasInUse ? WFindWindowForXWindow(XFocus()) : nullptr;
    if (user && !gWM.focus) WActivateForFocus(user, true);
}

void WSetVisible(WindHandle window, bool visible, bool activate, uint32_t previousStyle) {
    window = WRealWind(window);
    if (!window) return;
    Wind_t& w = **window;
    if (!visible) return HideWindow(window);
    if (!w.xWindow) return;
    w.showPending = 0;
    const HeldWindow held(window);
    if (w.style & kModalStyle && !gWM.frontModal) gWM.afterModal = WindowWithKeys();
    MapWindow(window);  // window managers may give it the keys at once
    if (held.IsGone()) return;
    if (previousStyle & kModalStyle && IsModalShown(window)) return;
    if (w.style & kModalStyle) {
        PushModal(window);
        if (!(w.style & kFloaterStyle)) WRaise(gWM.frontModal, false);
    } else {
        PopModal(window);
        // Who opens a panel from a dialog goes on there when the dialog has closed.
        if (activate && gWM.frontModal && IsDocument(w)) gWM.afterModal = window;
    }
    if (gWM.frontModal && (*gWM.frontModal)->style & kFrontModalStyle &&
        !((w.style | previousStyle) & kFrontModalStyle))
        activate = false;
    WSetVisibleState(window, true);
    if (activate && !held.IsGone()) WActivate(window, 1);
    if (activate && !held.IsGone()) SendMenuActivationEvent(window, 0, 0, false, nullptr);
}

void WSetVisibleState(WindHandle window, bool visible) {
    Wind_t& w = **window;
    const HeldWindow held(window);
    if (visible != (w.visible != 0)) {
        WReleaseLeftover();
        const ValueScope<uint32_t> whileItLearns(w.visible, 1, visible);
        if (w.disposing) {
            DbgMsg(kDWarnInternal) << "Attempting to send weWindShow/Hide to a window that's been disposed!";
        } else {
            if (!visible && gWM.focus == window) {
                const WindHandle next = IsDocument(w) ? nullptr : WActiveDocWind(0);
                WSetFocus(next == window ? nullptr : next);
            }
            SendNotice(visible ? weWindShow : weWindHide, window);
        }
    }
    if (held.IsGone()) return;
    if (gCurWind == window) WSetPort(window);  // a hidden window can't be drawn on
    if (visible && w.style & kModalStyle && !IsModalShown(window)) PushModal(window);
    if (!visible || (!IsDocument(w) && !(w.style & kModalStyle))) WSetActive(window, visible);
}

void WSetActive(WindHandle window, bool active) {
    Wind_t& w = **window;
    if (active == (w.active != 0) || w.disposing) return;
    WEvent event = MakeEvent(active ? weWindActivate : weWindDeactivate, window);
    event.type = 1;
    const HeldWindow held(window);
    WSendEvent(&event);
    w.active = active;
}
void WActivate(WindHandle window, uint32_t on) {
    window = WRealWind(window);
    if (!window) return;
    if (!on) return WSetActive(window, false);
    if (!(*window)->visible) return;
    WindHandle modal = gWM.frontModal;
    // Open menus have the focus, but don't count here.
    while (modal && !IsDocument(**modal)) modal = (*modal)->nextModal;
    // The modal window keeps the focus.
    if (modal && modal != window && IsDocument(**window)) {
        WRaise(window, false);
        return;
    }
    const HeldWindow held(window);
    const WindHandle active = WActiveDocWind(0);
    if (active && active != window && IsDocument(**window)) WSetActive(active, false);
    if (!held.IsGone()) WSetActive(window, true);
    if (!held.IsGone()) WSetFocus(window);
    if (held.IsGone()) return;
    if (const WindHandle raised = WRaise(window, false)) FocusXWindow(**raised);
}
void WSendCloseBox(WindHandle window) {
    SendNotice(weCloseBox, window);
}

// Window managers keep the floaters above the panels. Without one, a panel is put below them: they would flicker if
// they were raised again after it.
static void RaiseXWindow(const Wind_t& w) {
    std::vector<::Window> order;  // from the front
    const bool isPanel = !(w.style & (kFloaterStyle | kModalStyle)) && !w.assimilated;
    for (WindHandle at = gWM.first; at && isPanel && gWM.floatersFloat; at = (*at)->next)
        if ((*at)->style & kFloaterStyle && (*at)->xWindow && !(*at)->assimilated) order.push_back((*at)->xWindow);
    if (!order.empty() && HasWindowManager()) order.clear();
    order.push_back(w.xWindow);
    XRaiseWindow(gDisplay, order[0]);
    XRestackWindows(gDisplay, order.data(), static_cast<int>(order.size()));
}

// Brings a window to the front; while a modal window is open, that one instead. Answers the window in front.
WindHandle WRaise(WindHandle window, bool floaterOnly) {
    Wind_t& w = **window;
    if (floaterOnly && !(w.style & kFloaterStyle)) return nullptr;
    WindHandle raised = window;
    if (!floaterOnly && !IsFloaterOfGroup(w) && gWM.frontModal &&
        ((*gWM.frontModal)->visible || (*gWM.frontModal)->minimized))
        raised = gWM.frontModal;
    WMoveToFront(raised);
    const Wind_t& top = **raised;
    if (!top.xWindow) return raised;
    const IgnoreXErrors ignore;
    if (!gAtoms.winLayer && !IsDocument(top)) WSetWindowLayer(top.xWindow, top.style);
    RaiseXWindow(top);
    if (top.visible || top.minimized) XMapWindow(gDisplay, top.xWindow);
    return raised;
}

void WBringToFront(WindHandle window) {
    window = WRealWind(window);
    if (!window || (*window)->assimilated || !(*window)->xWindow) return;
    const WindHandle raised = WRaise(window, false);
    const HeldWindow held(window), heldRaised(raised);
    if (IsDocument(**window)) WSetFocus(raised);
    if (const HeldWindow& shown = (*window)->visible ? heldRaised : held; !shown.IsGone()) WShow(shown.Get());
    // A modal window that is shown only now is in front of the previous one.
    const HeldWindow& top = !held.IsGone() && gWM.frontModal == window ? held : heldRaised;
    if (top.IsGone() || !IsDocument(**top.Get())) return;
    if (IsElsewhere()) return;
    FocusXWindow(**top.Get());
    // A dialog may just have closed, after which the window manager is about to choose another one.
    if (!gWM.wantsKeys) AskForActivation(**top.Get());
    WActivateForFocus(top.Get(), true);
}

// Shows or hides the floaters. hide: the user works with another application. Floating panels stay then, below its
// windows, when no other panel is left by which he could come back. forward: a modal window is open, so only floaters
// that always stay on top are shown.
void WShowFloaters(bool hide, bool forward) {
    std::vector<HeldWindow> floaters;
    bool anyVisible = false, anyPending = false, leadsBack = false;
    for (WindHandle at = gWM.first; at; at = (*at)->next) {
        const Wind_t& w = **at;
        anyVisible |= w.visible != 0;
        leadsBack |= IsDocument(w) && !IsFloaterOfGroup(w) && (w.visible || w.minimized);
        if (!(w.style & kFloaterStyle) || w.style & kModalStyle || w.disposing) continue;
        anyPending |= IsDocument(w) && w.showPending;
        floaters.emplace_back(at);
    }
    if (!anyVisible && !anyPending) return;
    const bool isBackwards = !hide && !forward;
    for (size_t i = 0; i < floaters.size(); i++) {
        const HeldWindow& floater = floaters[isBackwards ? floaters.size() - 1 - i : i];
        if (floater.IsGone()) continue;
        const WindHandle window = floater.Get();
        Wind_t& w = **window;
        const bool isGrouped = IsFloaterOfGroup(w), stays = !hide || (IsDocument(w) && !leadsBack);
        const bool isWanted = stays && (!forward || w.style & kOnTopStyle);
        if (isGrouped && isWanted && !w.visible && w.showPending) {
            w.showPending = 0;
            hide ? WShowBehind(window) : WSetVisible(window, true, false);  // he goes on where he works
        } else if (isGrouped && !isWanted && w.visible && (hide || !(w.style & kOnTopStyle))) {
            WSetVisible(window, false, false);
            w.showPending = 1;
        }
        if (w.xWindow && (!isGrouped || (w.visible && IsDocument(w))))
            WSetWindowLayer(w.xWindow, hide ? w.style & ~kFloaterStyle : w.style);
    }
}

void WAppSuspend(bool suspended) {
    StopCycler();
    if (suspended) WSetFocus(nullptr);
    SendNotice(suspended ? weAppSuspend : weAppResume, gWM.application);
    WShowFloaters(suspended, gWM.frontModal);
}

// Changes a window's style. The window gets a new X window, since X sets most of the style when a window is made.
MgErr WSetStyle(WindHandle window, uint32_t style, int64_t, uint32_t keepVisible) {
    window = WRealWind(window);
    if (!window) return kErrBadArg;
    Wind_t& w = **window;
    const uint32_t previous = w.style;
    if (w.assimilated || style == previous) return kErrNone;
    if (w.ownPort || gWM.updating || !w.xWindow) return kErrBadArg;
    if (!((style ^ previous) & ~kCloseBoxStyle)) {
        w.style = style;
        return kErrNone;
    }
    if (style == kEventHandlerStyle || style == kOffscreenStyle) {
        DbgMsg(kDWarn) << "Host window should not be created for this window type.";
        return kErrBadArg;
    }
    uint8_t title[256];
    WGetTitle(window, title);
    Rect global;
    if (gSupportsNetState || gSupportsWinState)
        WGetNormalRect(window, &global);  // a maximized window grows when it appears, as after it was hidden
    else
        WGetContentRect(window, &global);
    const unsigned long old = w.xWindow;
    const unsigned long fresh = WCreateHostWindow(global, title, style, WFrontWindowOfLayer(style));
    if (!fresh) return kErrCannotDraw;
    const HeldWindow held(window);
    const struct Restyling {
        Wind_t& w;
        unsigned long replaced;
        ~Restyling() {
            if (replaced != w.xWindow) DestroyXWindow(replaced);
            w.flags &= ~kRestyling;
        }
    } restyling = {w, old};
    w.flags |= kRestyling;
    WReleaseLeftover();
    if (WTrackingWindow() == window) WAbortTracking();
    const bool wasVisible = w.visible, wasActive = w.active, wasPending = w.showPending;
    const bool wasMaximized = w.maximized, wasMinimized = w.minimized;
    const bool isSetUp = gCurWind == window;
    if (isSetUp) WSetPort(nullptr);
    {
        const WithoutNotices silent(window);
        WSetVisible(window, false, false);
        if (held.IsGone()) {
            DestroyXWindow(fresh);
            return kErrNone;
        }
        DisposeInputContext(w);
        w.xWindow = fresh;
        w.style = style;
        RemoveWindow(window);
        InsertWindow(window, WFrontWindowOfLayer(style));
        if (const unsigned long cursor = HostCursor(w)) XDefineCursor(gDisplay, fresh, cursor);
        CreateInputContext(w);
    }
    if (isSetUp && !held.IsGone()) WSetPort(window);
    if (!held.IsGone()) SendNotice(weWindReplaced, window);
    if (held.IsGone()) return kErrNone;
    w.maximized = wasMaximized;
    w.minimized = wasMinimized;
    WUpdateVisibleRegion(window);
    const bool becameModal = style & kModalStyle && !(previous & kModalStyle);
    if (wasVisible || (becameModal && !keepVisible) || (wasPending && !(style & kFloaterStyle)))
        ShowCore(window, wasActive && !OtherStyleUpdateWaits(window), previous ? previous : kNoPreviousStyle);
    return kErrNone;
}
