// The places and sizes of windows, and whether they are maximized or minimized. The engine asks the window manager for
// a change. The windows learn the actual result from the notifications that follow.
#include <algorithm>
#include <vector>

#include "mgcore/ConfigManager.h"
#include "mgcore/DebugStream.h"
#include "qxrt/Threads.h"
#include "windows/Display.h"
#include "windows/WindowsPriv.h"
#include "windows/X11.h"

namespace {

constexpr unsigned long kWinMaximized = 12;  // both directions; a value for _WIN_STATE
constexpr int32_t kMaximizedInset = 2;

int32_t Width(const Rect& r) {
    return r.right - r.left;
}
int32_t Height(const Rect& r) {
    return r.bottom - r.top;
}

// The difference between the place that a window is given and where its content appears: some window managers put the
// frame at that place, among them all that know _NET_WM_STATE, and others the content.
Point MoveCorrection(uint32_t style) {
    int32_t isBroken = 1;
    const bool isSet = !CfgGetDefault(FourCC("Bool"), "brokenWM.move", &isBroken);
    Rect frame;
    WGetShellRect(style, &frame);
    const Point byFrame = {frame.top, frame.left};
    const Point byDifference = {static_cast<int16_t>(frame.top - frame.bottom),
                                static_cast<int16_t>(frame.left - frame.right)};
    // The frame of a window without a title bar is only guessed until one has shown: there may be none.
    const bool hasFrameThere = frame.bottom > 2 || (gSupportsNetState && style & kDecoratedStyle);
    if (isBroken) return hasFrameThere ? byFrame : byDifference;
    if (isSet) return {};
    if ((gAtoms.motifClients && frame.top >= 24 && frame.bottom > 3) ||
        (gAtoms.olNone && frame.top >= 25 && frame.bottom == 5))
        return byFrame;
    return frame.bottom > 2 ? Point{} : byDifference;
}

std::vector<unsigned long> gFreed;  // windows of a fixed size that may be maximized now
bool IsIn(const std::vector<unsigned long>& windows, unsigned long xWindow) {
    return std::find(windows.begin(), windows.end(), xWindow) != windows.end();
}
void FixSize(const Wind_t& w, const Rect& r) {
    std::erase(gFreed, w.xWindow);
    XSizeHints hints = {};
    hints.flags = PPosition | PSize | PMinSize | PMaxSize | PBaseSize | PWinGravity;
    hints.x = r.left;
    hints.y = r.top;
    hints.width = hints.min_width = hints.max_width = hints.base_width = Width(r);
    hints.height = hints.min_height = hints.max_height = hints.base_height = Height(r);
    hints.win_gravity = NorthWestGravity;
    XSetWMNormalHints(gDisplay, w.xWindow, &hints);
}
// Lets a window of a fixed size be resized, since window managers don't maximize it otherwise. WSize and FixNormalSize
// fix the size again.
void FreeSize(const Wind_t& w) {
    XSizeHints hints;
    long supplied;
    if (!XGetWMNormalHints(gDisplay, w.xWindow, &hints, &supplied)) return;
    if (!IsIn(gFreed, w.xWindow)) gFreed.push_back(w.xWindow);
    hints.flags &= ~(PMinSize | PMaxSize | PBaseSize);
    XSetWMNormalHints(gDisplay, w.xWindow, &hints);
}

void NotifySizeChange(WindHandle window, int32_t width, int32_t height, bool maximized, bool programmatic) {
    Wind_t& w = **window;
    const int32_t dw = width - Width(w.contentRect), dh = height - Height(w.contentRect);
    if (!dw && !dh && !(maximized && w.flags & kRestyling)) return;
    DSetRect(&w.contentRect, w.contentRect.left, w.contentRect.top, w.contentRect.left + width,
             w.contentRect.top + height);
    const HeldWindow held(window);
    const ValueScope<uint32_t> invalidatesAtOnce(w.collectsInvalidations, 0, w.collectsInvalidations);
    WUpdateVisibleRegion(window);
    WEvent event = MakeEvent(weWindSize, window);
    event.size = {programmatic, static_cast<int32_t>(w.shownState), dw, dh, maximized};
    WDispatchEvent(&event);
}

// Invalidates the area that a window has gained. The server's exposure may have been handled before the window knew its
// new size.
void InvalidateWhatIsNew(WindHandle window, const Rect& before) {
    const Rect now = (*window)->contentRect;
    Rect right = now, bottom = now;
    right.left = static_cast<int16_t>(now.left + Width(before));
    bottom.top = static_cast<int16_t>(now.top + Height(before));
    if (right.left < right.right) WInvalRect(window, &right);
    if (bottom.top < bottom.bottom) WInvalRect(window, &bottom);
}

// Whether it lies in a larger window of a host, which decides about its place.
bool IsWithinHost(const Wind_t& w) {
    return FrameOf(w) != w.xWindow;
}

void TakeOffFrame(uint32_t style, Rect* screen) {
    Rect frame;
    WGetShellRect(style, &frame);
    screen->top = static_cast<int16_t>(screen->top + frame.top);
    screen->left = static_cast<int16_t>(screen->left + frame.left);
    screen->bottom = static_cast<int16_t>(screen->bottom - frame.bottom);
    screen->right = static_cast<int16_t>(screen->right - frame.right);
    DInsetRect(screen, kMaximizedInset, kMaximizedInset);
}
void GetMaximizedRect(WindHandle window, Rect* out) {
    Rect content;
    Point centre;
    WGetContentRect(window, &content);
    RectCentroid(&content, &centre);
    WGetScreenRect(centre, out);
    TakeOffFrame((*window)->style, out);
}

bool HasMaximizedState(unsigned long xWindow) {
    const XProperty states(xWindow, gAtoms.netState);
    return states.Has(gAtoms.netMaximizedVert) || states.Has(gAtoms.netMaximizedHorz);
}

// Guesses from a window's size whether it is maximized, for window managers that don't tell.
void GuessMaximized(WindHandle window) {
    Wind_t& w = **window;
    Rect content, full;
    WGetContentRect(window, &content);
    WGetScreenRect({content.top, content.left}, &full);
    TakeOffFrame(w.style, &full);
    if (!w.visible && DEqualRect(&content, &full)) return;  // it was maximized before it was hidden
    Rect smaller = content, larger = content;
    DInsetRect(&smaller, 32, 64);
    DInsetRect(&larger, -32, -64);
    if (DRectInRect(&smaller, &full)) w.maximized = DRectInRect(&full, &larger) != 0;
}

}  // namespace

void WSetGlobalPos(WindHandle window, int32_t h, int32_t v, bool programmatic) {
    Wind_t& w = **window;
    if (w.globalPosition.h == h && w.globalPosition.v == v) return;
    w.globalPosition = {static_cast<int16_t>(v), static_cast<int16_t>(h)};
    WEvent event = MakeEvent(weWindMove, window);
    event.size.programmatic = programmatic;
    WDispatchEvent(&event);
}

void WSize(WindHandle window, const Rect* global, uint32_t, uint32_t maximized) {
    window = WRealWind(window);
    if (!window || !(*window)->xWindow) return;
    Wind_t& w = **window;
    const HeldWindow held(window);
    Rect r = *global;
    if (IsWithinHost(w)) DOffsetRect(&r, w.globalPosition.h - r.left, w.globalPosition.v - r.top);
    const int32_t width = Width(r), height = Height(r);
    if (width <= 0 || height <= 0) return;
    const IgnoreXErrors ignore;
    XSync(gDisplay, 0);
    if (!(w.style & kResizableStyle)) FixSize(w, r);
    const bool sizes = width != Width(w.contentRect) || height != Height(w.contentRect);
    const bool moves = r.left != w.globalPosition.h || r.top != w.globalPosition.v;
    if (moves) {
        const bool isFramed = w.style & kDecoratedStyle || !(w.style & kFloaterStyle);
        const Point correction = isFramed ? MoveCorrection(w.style) : Point{};
        XMoveResizeWindow(gDisplay, w.xWindow, r.left - correction.h, r.top - correction.v,
                          static_cast<unsigned>(width), static_cast<unsigned>(height));
    } else if (sizes) {
        XResizeWindow(gDisplay, w.xWindow, static_cast<unsigned>(width), static_cast<unsigned>(height));
    }
    XSync(gDisplay, 0);
    Rect before;
    WGetContentRect(window, &before);
    // Without a window manager a window in its own place isn't maximized, however large its program makes it.
    const bool isOwn = !gSupportsNetState && !gSupportsWinState && DEqualRect(&before, &w.normalRect);
    if ((!w.visible || w.minimized || isOwn) && !maximized) {  // a hidden one may be maximized when it shows
        if (sizes || (gSupportsNetState && !w.minimized))
            w.normalRect = r;
        else if (moves)  // it may still be so large from before
            DOffsetRect(&w.normalRect, r.left - w.normalRect.left, r.top - w.normalRect.top);
    }
    if (gCurWind == window) WSetPort(window);
    WSetGlobalPos(window, r.left, r.top, true);
    if (!held.IsGone()) NotifySizeChange(window, width, height, maximized != 0, true);
}
void WMove(WindHandle window, int16_t h, int16_t v) {
    Rect r;
    WGetContentRect(window, &r);
    DOffsetRect(&r, h - r.left, v - r.top);
    WSize(window, &r, 0, 0);
}

MgErr WSetMinMaxSize(WindHandle window, const Point* minimum, const Point* maximum) {
    window = WRealWind(window);
    if (!window) return kErrBadArg;
    Wind_t& w = **window;
    if (!w.xWindow || w.assimilated || !(w.style & kResizableStyle)) {
        if (minimum) w.minimumSize = *minimum;
        if (maximum) w.maximumSize = *maximum;
        return kErrNone;
    }
    XSizeHints hints;
    long supplied;
    if (!XGetWMNormalHints(gDisplay, w.xWindow, &hints, &supplied)) return kErrBadArg;
    if (minimum) {
        w.minimumSize = *minimum;
        hints.min_width = minimum->h;
        hints.min_height = minimum->v;
        hints.flags |= PMinSize;
    }
    if (maximum) {
        w.maximumSize = *maximum;
        hints.max_width = maximum->h;
        hints.max_height = maximum->v;
        hints.flags |= PMaxSize;
    }
    XSetWMNormalHints(gDisplay, w.xWindow, &hints);
    Rect r;
    WGetContentRect(window, &r);
    const auto limited = [](int32_t length, int16_t least, int16_t most) {
        return std::max<int32_t>(std::min<int32_t>(length, most), least);
    };
    const int32_t width = limited(Width(r), w.minimumSize.h, w.maximumSize.h);
    const int32_t height = limited(Height(r), w.minimumSize.v, w.maximumSize.v);
    if (width == Width(r) && height == Height(r)) return kErrNone;
    DSetRect(&r, r.left, r.top, r.left + width, r.top + height);
    WSize(window, &r, 0, 0);
    return kErrNone;
}

void WGetNormalRect(WindHandle window, Rect* out) {
    const Wind_t* w = WindowRecord(window);
    if (w && WIsMaximized(window))
        *out = w->normalRect;
    else
        WGetContentRect(window, out);
}
void WSetNormalRect(WindHandle window, const Rect* r) {
    if (Wind_t* w = WindowRecord(window)) w->normalRect = *r;
}

bool WIsMaximized(WindHandle window) {
    window = WRealWind(window);
    if (!window || !(*window)->xWindow) return false;
    if (!gSupportsNetState && !gSupportsWinState) GuessMaximized(window);
    return !(*window)->minimized && (*window)->maximized;
}
bool WIsMinimized(WindHandle window) {
    const Wind_t* w = WindowRecord(window);
    return w && w->minimized;
}

void WSetMaximized(WindHandle window, bool on) {
    window = WRealWind(window);
    if (!window || !(*window)->xWindow || WIsMaximized(window) == on) return;
    const HeldWindow held(window);
    if (!(*window)->visible) WSetVisible(window, true, true);
    if (!held.IsGone()) ChangeMaximized(window, on);
}
// Maximizes or restores a visible window.
void ChangeMaximized(WindHandle window, bool on) {
    Wind_t& w = **window;
    Rect before, full;
    WGetNormalRect(window, &before);
    GetMaximizedRect(window, &full);
    const Rect normal = w.normalRect;
    const bool keepsNormal = w.flags & kMaximizing;
    if (on && !keepsNormal) w.normalRect = before;
    if (gSupportsNetState || gSupportsWinState) {
        if (on && !(w.style & kResizableStyle)) FreeSize(w);
        if (gSupportsNetState) {
            SendToRoot(w.xWindow, gAtoms.netState, {on, gAtoms.netMaximizedHorz, gAtoms.netMaximizedVert, 0, 0}, true);
        } else {
            w.shownState = on ? kMaximizedWindow : kNormalWindow;
            SendToRoot(w.xWindow, gAtoms.winState, {kWinMaximized, on ? kWinMaximized : 0, 0, 0, 0}, true);
        }
        if (!on) WSize(window, &normal, 0, 0);
        return;
    }
    w.shownState = on ? kMaximizedWindow : kNormalWindow;
    const HeldWindow held(window);
    WSize(window, on ? &full : &normal, 0, on);
    w.maximized = on;
}
// Restores the size of a window that was hidden while it was maximized, since the window manager has forgotten that
// size.
static void GiveNormalSizeBack(WindHandle window) {
    Wind_t& w = **window;
    if (w.visible || w.minimized || w.shownState != kMaximizedWindow) return;
    const Rect normal = w.normalRect;
    w.shownState = kNormalWindow;
    WSize(window, &normal, 0, 0);
}

void WSetMinimized(WindHandle window, bool on) {
    window = WRealWind(window);
    if (!window) return;
    Wind_t& w = **window;
    if (!(w.style & kMinimizableStyle) || !w.xWindow || on == (w.minimized != 0)) return;
    if (on) {
        const HeldWindow held(window);
        GiveNormalSizeBack(window);
        if (held.IsGone()) return;
        if (w.visible && !WIsMaximized(window)) WGetContentRect(window, &w.normalRect);
        w.minimized = 1;
        w.hasAppeared = 1;  // else the notification of its first appearance, which may still come, would restore it
        if (!w.visible) XMapWindow(gDisplay, w.xWindow);
        w.flags |= kMinimizing;
        XIconifyWindow(gDisplay, w.xWindow, DefaultScreen(gDisplay));
        return;
    }
    w.minimized = 0;
    w.flags |= kMinimizing;
    const HeldWindow held(window);
    WSetMaximized(window, false);
    if (held.IsGone()) return;
    w.shownState = kNormalWindow;  // else WSetVisible would maximize it again
    WSetVisible(window, true, true);
}

int32_t WGetWindowState(WindHandle window) {
    const Wind_t* w = WindowRecord(window);
    if (!w) return kHiddenWindow;
    if (WIsMaximized(window)) return kMaximizedWindow;
    return w->minimized ? kMinimizedWindow : w->visible ? kNormalWindow : kHiddenWindow;
}
void WSetWindowState(WindHandle window, int32_t state, uint32_t activate) {
    window = WRealWind(window);
    const bool shows = state == kNormalWindow || state == kMaximizedWindow;
    if (!window || (!(activate && shows) && state == WGetWindowState(window))) return;
    if (state == kHiddenWindow) return WHide(window);
    if (state == kMinimizedWindow) return WSetMinimized(window, true);
    if (!shows) return;
    const WindHandle active = WActiveDocWind(0);
    const HeldWindow held(window), heldActive(active);
    Wind_t& w = **window;
    const bool appears = !w.visible;  // such a window comes to the front by itself, and is offered the keys
    if (w.minimized && state == kNormalWindow) {
        WSetMinimized(window, false);
    } else if (appears && !w.minimized) {
        if (state == kNormalWindow) GiveNormalSizeBack(window);
        if (!held.IsGone()) WShowEx(window, activate);
    } else if (w.minimized && !appears && !HasWindowManager()) {
        w.minimized = 0;  // nobody has taken it off the screen
    }
    if (!held.IsGone()) WSetMaximized(window, state == kMaximizedWindow);
    if (held.IsGone()) return;
    if (!activate && !heldActive.IsGone()) {
        if (appears) gWM.ignoresFocus = window;
        WBringToFront(active);
    } else if (activate && !appears && window != active && (!gWM.frontModal || gWM.frontModal == window)) {
        WBringToFront(window);
    }
}

// Whether a later notification about the window's place or size is waiting.
static bool IsOvertaken(const XConfigureEvent& configured) {
    struct Search {
        ::Window window;
        bool isFound;
    } search = {configured.window, false};
    const auto look = [](Display*, XEvent* next, XPointer argument) -> int {
        auto* const its = reinterpret_cast<Search*>(argument);
        its->isFound |= next->type == ConfigureNotify && next->xconfigure.window == its->window;
        return 0;  // leaves all events in the queue
    };
    XEvent none;
    XCheckIfEvent(gDisplay, &none, look, reinterpret_cast<XPointer>(&search));
    return search.isFound;
}

// Called when the size of the root window has changed: screens can be added and removed while the engine runs.
static void TakeNewScreens(const XConfigureEvent& whole) {
    Screen* const screen = DefaultScreenOfDisplay(gDisplay);  // the X library doesn't update it
    screen->width = whole.width;
    screen->height = whole.height;
    ForgetScreens();
}

// Handles the notification of a window's new place and size. Skips outdated ones, since each costs several requests,
// and a remote display would fall behind while the user drags a window.
void WHandleConfigureNotify(XEvent* event) {
    const XConfigureEvent& configured = event->xconfigure;
    if (configured.window == DefaultRootWindow(gDisplay)) return TakeNewScreens(configured);
    const WindHandle window = WFindWindowForXWindow(configured.window);
    if (!window || IsOvertaken(configured)) return;
    const HeldWindow held(window);
    Wind_t& w = **window;
    const IgnoreXErrors ignore;
    ::Window child;
    int x, y;
    if (!XTranslateCoordinates(gDisplay, w.xWindow, DefaultRootWindow(gDisplay), 0, 0, &x, &y, &child)) return;
    if (gWM.printsXEvents)
        DbgMsg(kDPrintf) << "Xconfigure: sent=" << configured.send_event << " " << configured.width << "x"
                         << configured.height << "+" << x << "+" << y;
    // The window manager takes the frame off a hidden window, and puts the content where the frame began.
    if (w.visible || w.minimized || w.assimilated) WSetGlobalPos(window, x, y);
    if (held.IsGone()) return;
    Rect screen;
    WGetScreenRect({static_cast<int16_t>(y + configured.height / 2), static_cast<int16_t>(x + configured.width / 2)},
                   &screen);
    const bool isLarge = x < screen.left + 50 && y < screen.top + 50 && configured.width >= Width(screen) - 49 &&
                         configured.height >= Height(screen) - 199;
    if (gSupportsNetState) {
        // The window's handler needs the new state together with the new size, but some window managers change the size
        // first, so the notification of the state may come later. A maximized window that appears has its own size
        // first, of which the handler needn't hear.
        const bool grows = w.flags & kMaximizing && !isLarge;
        w.maximized = HasMaximizedState(w.xWindow);
        for (int i = 0; i < 2 && (grows || isLarge != (w.maximized != 0)); i++) {
            ThSleep(25);
            w.maximized = HasMaximizedState(w.xWindow);
        }
        if (grows && IsOvertaken(configured)) return;
    }
    // Doesn't measure maximized windows, which may lack a part of the frame, nor a host's window around a panel. The
    // window may have been maximized during the measuring.
    Rect frame;
    if (w.visible && !IsWithinHost(w) && !w.maximized && !isLarge && !WGetFrameExtents(w.xWindow, &frame, nullptr) &&
        !HasMaximizedState(w.xWindow))
        StoreShellInsets(w.style, frame);
    // A nearly full-screen window may be about to be maximized.
    if (w.visible && !w.maximized && !w.minimized && !isLarge)
        DSetRect(&w.normalRect, x, y, x + configured.width, y + configured.height);
    const Rect before = w.contentRect;
    NotifySizeChange(window, configured.width, configured.height, w.maximized != 0, false);
    if (held.IsGone()) return;
    InvalidateWhatIsNew(window, before);
    if (w.visible) w.shownState = w.maximized ? kMaximizedWindow : kNormalWindow;
    w.flags &= ~kMaximizing;
    PlaceInputContext(w);
}

namespace {

void HandleState(WindHandle window, unsigned long state) {
    const HeldWindow held(window);
    Wind_t& w = **window;
    const bool wasMinimized = w.minimized;
    if (state == NormalState) w.minimized = 0;
    if (state == IconicState) w.minimized = 1;
    if (w.minimized) {
        WSetVisibleState(window, false);
    } else {
        const IgnoreXErrors ignore;
        XWindowAttributes attributes;
        if (XGetWindowAttributes(gDisplay, w.xWindow, &attributes) && attributes.map_state == IsViewable)
            WSetVisibleState(window, true);
    }
    if (held.IsGone()) return;
    if (wasMinimized && w.visible) WInvalRect(window, nullptr);  // some desktops never unmap it, and ask for no drawing
    const uint32_t now = w.minimized ? kMinimizedWindow : w.maximized ? kMaximizedWindow : kNormalWindow;
    const bool isRestored = wasMinimized && !w.minimized && w.shownState != kMaximizedWindow;
    const uint32_t before = isRestored ? uint32_t{kMinimizedWindow} : w.shownState;
    if (now != before && (w.visible || before != kMaximizedWindow)) {
        WEvent event = MakeEvent(w.minimized ? weWindMinimize : weWindRestore, window);
        event.size.programmatic = (w.flags & (kMaximizing | kMinimizing)) != 0;
        event.size.previousState = static_cast<int32_t>(before);
        WSendEvent(&event);
        if (w.visible) w.shownState = now;  // kMinimizedWindow: the handler has shown it again at once
    }
    w.flags &= ~kMinimizing;
}

// Fixes the size of a panel again after the user has restored it from being maximized.
void FixNormalSize(uint64_t xWindow, uint64_t, uint64_t, uint64_t) {
    const WindHandle window = WFindWindowForXWindow(xWindow);
    if (!window || !IsIn(gFreed, xWindow)) return;
    if (!(*window)->visible || (*window)->minimized || (*window)->maximized) return;
    const IgnoreXErrors ignore;
    Rect r;
    WGetContentRect(window, &r);
    FixSize(**window, r);
}

}  // namespace

void WHandlePropertyNotify(XEvent* event) {
    const XPropertyEvent& changed = event->xproperty;
    constexpr uint32_t kArrivesMs = 500;
    if (changed.state != PropertyNewValue || TakeHandedDocument(changed.window, changed.atom)) return;
    if (gAtoms.netActiveWindow && changed.atom == gAtoms.netActiveWindow) return NoteActiveWindow();
    if (changed.atom == XInternAtom(gDisplay, "XIM_SERVERS", 0)) return NoteInputMethods();
    const WindHandle window = WFindWindowForXWindow(changed.window);
    if (!window) return;
    Wind_t& w = **window;
    const IgnoreXErrors ignore;
    if (changed.atom == gAtoms.netState) {
        w.maximized = HasMaximizedState(w.xWindow);
        if (!w.maximized && IsIn(gFreed, w.xWindow)) PostAfter(kArrivesMs, FixNormalSize, w.xWindow);
    } else if (changed.atom == gAtoms.wmState) {
        const XProperty state(w.xWindow, changed.atom, gAtoms.wmState);
        if (state.count && state.format == 32) HandleState(window, state.At(0));
    } else if (gAtoms.winState && changed.atom == gAtoms.winState) {
        const XProperty state(w.xWindow, changed.atom);
        if (state.count && state.format == 32) w.maximized = (state.At(0) & kWinMaximized) != 0;
    } else {
        return;
    }
    if (gWM.printsXEvents) DbgMsg(kDPrintf) << "state change of window " << window;
}
