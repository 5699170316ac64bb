// Makes X windows, and tells the window manager their purpose, their owners, and their order on the screen.
#include <X11/Xatom.h>

#include <string>

#include "QXManager/ColorPixels.h"
#include "QXManager/support.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/StringUtils.h"
#include "mgcore/Strings.h"
#include "windows/Display.h"
#include "windows/GLContexts.h"
#include "windows/WindowsPriv.h"
#include "windows/X11.h"

namespace {

// Creates the X windows behind the program's windows, and writes the properties from which a
// window manager works out their title, size limits, owner, layer and kind. WCreateHostWindow
// leads through the helpers and answers with a window that isn't mapped yet, so the properties are
// there when the window manager first meets it. The helpers share the open display, the atoms and
// gWM, whose topLevel is the group leader and the owner of frameless windows. The functions after
// it change or read single properties, or deal with windows inside of others.
constexpr long kEventMask = KeyPressMask | KeyReleaseMask | ButtonPressMask | ButtonReleaseMask | EnterWindowMask |
                            LeaveWindowMask | PointerMotionMask | ExposureMask | VisibilityChangeMask |
                            StructureNotifyMask | SubstructureNotifyMask | FocusChangeMask | PropertyChangeMask;

bool IsFrameless(uint32_t style) {  // the window manager ignores such windows
    return style & kFloaterStyle && !(style & kDecoratedStyle);
}

// The window that the window manager knows; the same one when it has gone.
unsigned long FrameAround(unsigned long xWindow) {
    const IgnoreXErrors ignore;
    unsigned long at = xWindow;
    // Window managers put this property on the windows they manage, so the climb ends at the first
    // one that has it. With window 30 inside 20 inside 10 inside the root, the answer is 20 if 20
    // has the property, and 10 if none has it.
    while (!XProperty(at, gAtoms.wmState).count) {
        ::Window root = 0, parent = 0, *children = nullptr;
        unsigned count = 0;
        if (!XQueryTree(gDisplay, at, &root, &parent, &children, &count)) return xWindow;
        if (children) XFree(children);
        if (parent == root) break;
        at = parent;
    }
    return at;
}

// Both windows are set when a dialog is put between two others: it belongs to the one behind, and
// the one in front then belongs to it. Zero means that there is no such window.
struct Owner {
    unsigned long window = 0;  // the window that this one stays in front of
    unsigned long behind = 0;  // the window that stays in front of this one
    bool isDialog = false;
};
// Frameless windows belong to the top-level window. A window made behind a modal one joins that
// one's chain of owners. Another modal window belongs to the dialog parent, or else to the active
// document. A plain window with nothing modal in front gets no owner.
Owner FindOwner(uint32_t style, WindHandle behind) {
    Owner owner;
    WindHandle active = WActiveDocWind(0);
    // While the user is in the host's own fields, a dialog still has to stay in front of them.
    if (const WindHandle next = active ? nullptr : NextForKeys(); next && (*next)->assimilated) active = next;
    const unsigned long activeX = active ? FrameOf(**active) : 0;
    if (IsFrameless(style)) {
        owner.window = gWM.topLevel;
    } else if (behind && (*behind)->style & kModalStyle && (*behind)->xWindow) {
        owner.behind = (*behind)->xWindow;
        if (!(style & kModalStyle)) return owner;
        ::Window next = 0;
        XGetTransientForHint(gDisplay, owner.behind, &next);
        const WindHandle visible = WWindowBehind(behind, true);
        // The new dialog takes over the owner of the one in front. If C belongs to A, and B is
        // made behind C, B gets A here and WCreateHostWindow then makes C belong to B. When C had
        // no owner, the window behind it is taken, then the active document.
        owner.window = next ? next : visible && (*visible)->xWindow ? FrameOf(**visible) : activeX;
        owner.isDialog = true;
    } else if (style & kModalStyle) {
        owner.window = gWM.dialogParent ? FrameAround(gWM.dialogParent) : activeX;
        owner.isDialog = owner.window != 0;
    }
    return owner;
}

// Versions that differ only after their last dot share a class: "23.1.4" gives "Qarnix64-2023.1".
// A version without a dot stays whole.
std::string ClassName() {
    const char* const version = MGApp() ? MGApp()->GetVersionString() : "";
    std::string name = std::string("Qarnix64-20") + (version ? version : "");
    if (const size_t dot = name.rfind('.'); dot != std::string::npos) name.resize(dot);
    return name;
}

void SetHints(unsigned long window, const Rect& global, uint32_t style) {
    XWMHints hints = {};
    // While there is no top-level window, the flag for the group stays out, and the zero in
    // window_group is ignored.
    hints.flags = InputHint | StateHint | (gWM.topLevel ? WindowGroupHint : 0);
    hints.input = 0;  // the engine takes the focus itself when the window manager offers it
    hints.initial_state = NormalState;
    hints.window_group = gWM.topLevel;
    XSetWMHints(gDisplay, window, &hints);

    XSizeHints size = {};
    size.flags = PPosition | PSize | PBaseSize | PWinGravity | PMinSize;
    size.x = global.left;
    size.y = global.top;
    size.width = global.right - global.left;
    size.height = global.bottom - global.top;
    // The requested position then means the top left corner of the frame, not of the contents.
    // WCreateHostWindow subtracts the frame's offsets to suit this.
    size.win_gravity = NorthWestGravity;
    if (style & kResizableStyle) {
        size.min_width = size.base_width = 34;
        size.min_height = size.base_height = 47;
    } else {
        // Equal smallest and largest sizes tell the window manager that the user can't resize the
        // window: one of 300 by 200 gets 300 by 200 for both.
        size.flags |= PMaxSize;
        size.min_width = size.max_width = size.base_width = size.width;
        size.min_height = size.max_height = size.base_height = size.height;
    }
    XSetWMNormalHints(gDisplay, window, &size);

    static std::string className;
    className = ClassName();
    char instance[] = "qarnix";
    XClassHint names = {instance, className.data()};
    XSetClassHint(gDisplay, window, &names);
}

void SetXTitle(unsigned long window, ConstPStr title) {
    // A Pascal string starts with its length and needs no zero at the end, so it is copied before
    // C functions read it.
    const std::string text(reinterpret_cast<const char*>(title) + 1, title[0]);
    XStoreName(gDisplay, window, text.c_str());
    XSetIconName(gDisplay, window, text.c_str());
    std::string name = text;
    if (!IsLocaleUTF8()) {
        std::wstring characters;
        SystemToWString(text, &characters);
        name = WStringToUTF8(characters);
    }
    // The length byte allows at most 255 bytes, so a long title may be cut in the middle of a
    // character. Such bytes aren't valid UTF-8 and must not get into this property.
    if (ValidateUTF8(name.data(), name.size()) != kInvalidUTF8)
        XChangeProperty(gDisplay, window, gAtoms.netName, gAtoms.utf8String, 8, PropModeReplace,
                        reinterpret_cast<const uint8_t*>(name.data()), static_cast<int>(name.size()));
    else
        XDeleteProperty(gDisplay, window, gAtoms.netName);  // else the old title would stay
}

unsigned long ColormapFor(Visual* visual) {
    const int screen = DefaultScreen(gDisplay);
    if (!visual || visual == DefaultVisual(gDisplay, screen)) return DGetColormap();
    // X refuses a window whose colormap was made for another visual, so the default one won't do
    // here. The new one is kept without a note of its visual: later calls must pass the same
    // visual or the default one.
    if (!gWM.colormap) gWM.colormap = XCreateColormap(gDisplay, RootWindow(gDisplay, screen), visual, AllocNone);
    return gWM.colormap;
}

}  // namespace

// Answers 0 when there is no render format or no window. The rectangle must not be empty, since X
// refuses a width or height of zero.
unsigned long WCreateHostWindow(const Rect& global, ConstPStr title, uint32_t style, WindHandle behind) {
    GLWindowFormat render;
    if (style & kRenderStyle) {
        if (!GetGLWindowFormat(&render)) return 0;
        DbgMsg(kDPrintf) << "Building render window with render params";
    }
    const IgnoreXErrors ignore;
    Rect frame = {};
    if (!IsFrameless(style)) WGetShellRect(style, &frame);
    const int screen = DefaultScreen(gDisplay);
    XVisualInfo sought = {}, *visual;
    sought.visualid = gVisualFormat.id;
    int count = 0;
    visual = XGetVisualInfo(gDisplay, VisualIDMask, &sought, &count);
    XSetWindowAttributes attributes = {};
    attributes.background_pixel = WhitePixel(gDisplay, screen);
    // By default the border is copied from the parent, which X refuses when the depths differ. So
    // it needs a value here.
    attributes.border_pixel = BlackPixel(gDisplay, screen);
    attributes.bit_gravity = NorthWestGravity;
    attributes.event_mask = kEventMask;
    attributes.override_redirect = IsFrameless(style);
    attributes.save_under = (style & kModalStyle) && (style & kFloaterStyle);
    Visual* const shown = render.visual ? static_cast<Visual*>(render.visual)
                          : count       ? visual->visual
                                        : DefaultVisual(gDisplay, screen);
    attributes.colormap = render.visual ? render.colormap : ColormapFor(shown);
    const unsigned long mask =
        CWBackPixel | CWBorderPixel | CWBitGravity | CWEventMask | CWOverrideRedirect | CWSaveUnder | CWColormap;
    const unsigned long window = XCreateWindow(
        gDisplay, RootWindow(gDisplay, screen), global.left - frame.left, global.top - frame.top,
        static_cast<unsigned>(global.right - global.left), static_cast<unsigned>(global.bottom - global.top), 0,
        render.visual ? render.depth : gVisualFormat.depth, InputOutput, shown, mask, &attributes);
    // Xlib allocated the list, but the Visual that it points to belongs to the display and stays
    // valid.
    if (visual) XFree(visual);
    if (!window) return 0;
    SetXTitle(window, title ? title : reinterpret_cast<ConstPStr>("\12Untitled 1"));
    SetHints(window, global, style);
    SetWindowIcon(window);
    // Without the first, a window manager can only cut the program's connection to close the
    // window. The second makes it offer the focus, which the zero for input in SetHints depends
    // on.
    Atom protocols[] = {gAtoms.wmDeleteWindow, gAtoms.wmTakeFocus};
    XSetWMProtocols(gDisplay, window, protocols, 2);
    if (!gWM.topLevel) return window;

    SetXProperty(window, gAtoms.wmClientLeader, XA_WINDOW, &gWM.topLevel, 1);
    const Owner owner = FindOwner(style, behind);
    if (owner.window) XSetTransientForHint(gDisplay, window, owner.window);
    WSetWindowLayer(window, style);
    // The order counts: a modal floater is announced as a utility window, even when it has an
    // owner.
    const unsigned long type = style & (kOnTopStyle | kFloaterStyle) ? gAtoms.netTypeUtility
                               : owner.isDialog                      ? gAtoms.netTypeDialog
                                                                     : gAtoms.netTypeNormal;
    if (gAtoms.netWindowType && type) SetXProperty(window, gAtoms.netWindowType, XA_ATOM, &type, 1);
    // Has to follow FindOwner, which reads the hint that this call replaces.
    if (owner.behind) XSetTransientForHint(gDisplay, owner.behind, window);
    if (!(style & kDecoratedStyle)) {
        // The first number says that only the field for decorations counts. That field is the
        // third, and 0 there means none.
        const unsigned long noDecoration[5] = {2, 0, 0, 0, 0};
        SetXProperty(window, gAtoms.motifHints, gAtoms.motifHints, noDecoration, 5);
    }
    return window;
}

unsigned long FrameOf(const Wind_t& w) {
    return w.assimilated ? FrameAround(w.xWindow) : w.xWindow;
}

// X gives a key to the window under the mouse when that lies inside of the one with the focus. So a panel in the host's
// window listens only while it has the focus itself: otherwise it would get what is typed into the host's own fields.
constexpr long kKeyMask = KeyPressMask | KeyReleaseMask;
void ListenToKeys(unsigned long xWindow, bool listens) {
    const IgnoreXErrors ignore;
    XWindowAttributes now = {};
    if (!XGetWindowAttributes(gDisplay, xWindow, &now)) return;
    // XSelectInput replaces this client's whole mask, so the other bits have to be passed again.
    XSelectInput(gDisplay, xWindow, listens ? now.your_event_mask | kKeyMask : now.your_event_mask & ~kKeyMask);
}

void WListenToXWindow(unsigned long xWindow) {
    const IgnoreXErrors ignore;
    const auto queue = [&](int type) {  // queues an event that the server won't send again
        XEvent event = {};
        event.type = type;
        event.xmap.display = gDisplay;
        event.xmap.event = event.xmap.window = xWindow;  // the same place as in xdestroywindow
        XPutBackEvent(gDisplay, &event);
    };
    XWindowAttributes now = {};
    if (!XGetWindowAttributes(gDisplay, xWindow, &now)) return queue(DestroyNotify);
    const long wanted = (now.your_event_mask | kEventMask) & (XFocus() == xWindow ? ~0L : ~kKeyMask);
    // A refused request changes nothing, so asking for all events at once could leave the window
    // without any. This call secures the others first, since X grants button presses to only one
    // client at a time.
    XSelectInput(gDisplay, xWindow, wanted & ~ButtonPressMask);
    XSelectInput(gDisplay, xWindow, wanted);  // the server refuses this when another client gets the button presses
    // The window may have been destroyed before XSelectInput.
    if (!XGetWindowAttributes(gDisplay, xWindow, &now)) return queue(DestroyNotify);
    if (now.map_state != IsUnmapped) queue(MapNotify);
}

// Tells the window manager whether the window stays above others.
void WSetWindowLayer(unsigned long xWindow, uint32_t style) {
    if (!gWM.floatersFloat) return;
    const IgnoreXErrors ignore;
    const bool isAbove = style & (kFloaterStyle | kOnTopStyle);
    // The style for on top wins when both bits are set: 6, against 5 for a plain floater and 4 for
    // the rest.
    const unsigned long layer = style & kOnTopStyle ? 6 : isAbove ? 5 : 4;
    const unsigned long skip = style & kFloatingDocumentStyle ? 0 : gAtoms.netSkipTaskbar;
    // The window manager reads this property when the window gets mapped. For a window that it
    // already manages, it expects the messages below instead.
    if (isAbove) {
        const unsigned long states[] = {gAtoms.netStaysOnTop, gAtoms.netAbove, skip};
        SetXProperty(xWindow, gAtoms.netState, XA_ATOM, states, skip ? 3 : 2);
    }
    // The leading 1 or 0 adds or removes the states, so this also takes back an earlier place
    // above others.
    if (gSupportsNetState) {
        // One message can change at most two states.
        SendToRoot(xWindow, gAtoms.netState, {isAbove, gAtoms.netStaysOnTop, gAtoms.netAbove, 0, 0}, true);
        if (skip) SendToRoot(xWindow, gAtoms.netState, {isAbove, skip, 0, 0, 0}, true);
    }
    if (!gAtoms.winLayer) return;
    XWindowAttributes attributes;
    if (!XGetWindowAttributes(gDisplay, xWindow, &attributes)) return;
    if (attributes.map_state != IsViewable) return SetXProperty(xWindow, gAtoms.winLayer, XA_CARDINAL, &layer, 1);
    SendToRoot(xWindow, gAtoms.winLayer, {layer, 0, 0, 0, 0}, false);
    if (gWM.foreignFocus) XRaiseWindow(gDisplay, gWM.foreignFocus);
}

void WSetTitle(WindHandle window, ConstPStr title) {
    const Wind_t* w = WindowRecord(window);
    if (!w)
        DbgMsg(kDWarn) << "Attempted to set window title for NULL window.";
    else if (w->xWindow)
        SetXTitle(w->xWindow, title);
}
// No title is kept in the window's record: it is read back from X, as SetXTitle stored it in the
// locale's encoding. Windows for the root and for event handlers have fixed names instead.
void WGetTitle(WindHandle window, PStr title) {
    const WindHandle real = WRealWind(window);
    const char* name = nullptr;
    if (!real) {
        DbgMsg(kDWarn) << "Attempted to get window title for NULL window.";
        name = "<NULL>";
    } else if ((*real)->style & kRootStyle) {
        name = "RootWindow";
    } else if ((*real)->style & kEventHandlerStyle) {
        name = real == gWM.events ? "WindowManager" : real == gWM.application ? "AppWindow" : "Event handler";
    }
    char* stored = nullptr;
    if (!name && (*real)->xWindow) XFetchName(gDisplay, (*real)->xWindow, &stored);
    CToPStr(name ? name : stored ? stored : "", title);
    if (stored) XFree(stored);
}

unsigned long WCreateChildWindow(unsigned long xParent, uint32_t width, uint32_t height) {
    if (!gDisplay) return 0;
    const IgnoreXErrors ignore;
    XWindowAttributes parent = {};
    // XCreateWindow hands out a number even when the parent is gone, and the error comes later.
    // Asking for the parent first allows an honest 0.
    if (!XGetWindowAttributes(gDisplay, xParent, &parent)) return 0;
    XSetWindowAttributes wanted = {};
    wanted.background_pixel = WhitePixel(gDisplay, DefaultScreen(gDisplay));
    const unsigned long made = XCreateWindow(gDisplay, xParent, 0, 0, std::max(width, 1u), std::max(height, 1u), 0,
                                             CopyFromParent, InputOutput, CopyFromParent, CWBackPixel, &wanted);
    XMapWindow(gDisplay, made);
    return made;
}
void WDestroyChildWindow(unsigned long xWindow) {
    const IgnoreXErrors ignore;
    XDestroyWindow(gDisplay, xWindow);
    XSync(gDisplay, 0);  // whoever hears of the window's end must not find it on the screen
}
void WTellToRedraw(unsigned long xWindow, uint32_t width, uint32_t height) {
    if (!gDisplay) return;
    const IgnoreXErrors ignore;
    XEvent event = {};
    event.xexpose.type = Expose;
    event.xexpose.send_event = 1;
    event.xexpose.display = gDisplay;
    event.xexpose.window = xWindow;
    event.xexpose.width = static_cast<int>(width);
    event.xexpose.height = static_cast<int>(height);
    XSendEvent(gDisplay, xWindow, 1, ExposureMask, &event);
    // Without this the request could wait in Xlib's buffer until the program next talks to the
    // server.
    XFlush(gDisplay);
}
