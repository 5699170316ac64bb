// Screens, and the frames that the window manager puts around windows. The frames are measured on visible windows, and
// remembered in the settings for the next start.
#include <dlfcn.h>

#include <algorithm>
#include <iterator>
#include <map>
#include <vector>

#include "QXManager/Rectangles.h"
#include "mgcore/ConfigManager.h"
#include "windows/Display.h"
#include "windows/WindowsPriv.h"
#include "windows/X11.h"

namespace {

std::vector<Rect> gScreens;  // filled when it is first needed

// The X extension for several screens. Its library is loaded at run time, since some machines lack it.
struct ScreenInfo {
    // The fields must keep the library's layout, since the query answers an array of these
    // records.
    int number;
    short x, y, width, height;
};
void QueryScreens() {
    void* const library = dlopen("libXinerama.so.1", RTLD_NOW | RTLD_LOCAL);
    if (!library) return;
    const auto isActive = reinterpret_cast<int (*)(Display*)>(dlsym(library, "XineramaIsActive"));
    const auto query = reinterpret_cast<ScreenInfo* (*)(Display*, int*)>(dlsym(library, "XineramaQueryScreens"));
    int count = 0;
    // If a function is missing or the extension is inactive, the list stays null and the count 0,
    // so no screen is added and the caller falls back to the whole display.
    ScreenInfo* const list = isActive && query && isActive(gDisplay) ? query(gDisplay, &count) : nullptr;
    for (int i = 0; i < count; i++) {
        Rect r;
        DSetRect(&r, list[i].x, list[i].y, list[i].x + list[i].width, list[i].y + list[i].height);
        gScreens.push_back(r);
    }
    if (list) XFree(list);  // the library stays loaded, since closing the display calls it
}

// Fills the list on the first call that finds a user interface, and answers the same vector from
// then on. Without one the vector is empty, so callers must cope with no screens.
const std::vector<Rect>& Screens() {
    if (!gScreens.empty() || !WStartUserInterface()) return gScreens;
    QueryScreens();
    const int screen = DefaultScreen(gDisplay);
    // Without an answer from the extension, the whole display counts as one screen.
    if (gScreens.empty())
        gScreens.push_back({0, 0, static_cast<int16_t>(DisplayHeight(gDisplay, screen)),
                            static_cast<int16_t>(DisplayWidth(gDisplay, screen))});
    return gScreens;
}

// What is known of the frame for windows with or without a title. The insets are four widths in
// the order top, left, bottom, right, not a position.
struct Frame {
    const char* setting;
    Rect insets;
    // Also set by a measurement, after which the settings are no longer consulted.
    bool isLoaded;
    const Rect* first;  // of the kind of window that was measured first: the next start begins with it, too
};
constexpr Frame kUsualFrames[] = {{"xwmShellRect.NoTitle", {1, 1, 1, 1}, false, nullptr},
                                  {"xwmShellRect.Title", {24, 5, 5, 5}, false, nullptr}};
Frame gFrames[] = {kUsualFrames[0], kUsualFrames[1]};

Frame& FrameOf(uint32_t style) {
    return gFrames[style & kDecoratedStyle ? 1 : 0];
}

// Window managers give other frames to windows of a fixed size, and to floaters.
std::map<uint32_t, Rect> gMeasured;
// The key for measurements: styles that differ only in other bits share one. This is finer than
// FrameOf, which knows just two cases.
uint32_t KindOf(uint32_t style) {
    return style & (kDecoratedStyle | kResizableStyle | kFloaterStyle | kOnTopStyle);
}

}  // namespace

void ForgetScreens() {
    gScreens.clear();
}
// Both must be reset together, since the frames' first pointers lead into the map's entries.
void ForgetFrames() {
    gMeasured.clear();
    std::copy(std::begin(kUsualFrames), std::end(kUsualFrames), gFrames);
}

// The nearest screen, since windows may hang over the edge of all, and screens needn't fill the display.
void WGetScreenRect(Point p, Rect* out) {
    // Horizontal plus vertical distance, and 0 inside. Right and bottom lie just outside a
    // rectangle, hence the 1: for a screen from 0 to 1920, 1919 gives 0, 1920 gives 1 and 1930
    // gives 11. Of equally near screens the first is taken.
    const auto distance = [p](const Rect& r) {
        return std::max({r.left - p.h, p.h - r.right + 1, 0}) + std::max({r.top - p.v, p.v - r.bottom + 1, 0});
    };
    const std::vector<Rect>& screens = Screens();
    const auto nearest = std::min_element(screens.begin(), screens.end(),
                                          [&](const Rect& a, const Rect& b) { return distance(a) < distance(b); });
    *out = nearest == screens.end() ? Rect{} : *nearest;
}
MgErr WGetScreenInfo(int16_t screen, Rect* r, int32_t* depth) {
    const std::vector<Rect>& screens = Screens();
    // Screens count from 1, and 0 means the first one, too: 0 and 1 give index 0, and 2 gives
    // index 1. Negative numbers are refused below, as is every number when the list is empty.
    const size_t index = screen > 0 ? static_cast<size_t>(screen - 1) : 0;
    if (screen < 0 || index >= screens.size()) return kErrBadArg;
    if (r) *r = screens[index];
    if (depth) *depth = DefaultDepth(gDisplay, DefaultScreen(gDisplay));
    return kErrNone;
}
int32_t WScreenCount() {
    return static_cast<int32_t>(Screens().size());
}
// Looks up the centre of the nearest screen instead of the point itself, so a point outside all
// screens still gets a number. The number starts at 1, as WGetScreenInfo takes it. It fails when
// there are no screens.
MgErr WScreenIndexOfPoint(Point p, int16_t* screen) {
    Rect r;
    WGetScreenRect(p, &r);
    Point centre;
    RectCentroid(&r, &centre);
    const std::vector<Rect>& screens = Screens();
    for (size_t i = 0; i < screens.size(); i++) {
        if (!DPtInRect(PackPoint(centre), &screens[i])) continue;
        *screen = static_cast<int16_t>(i + 1);
        return kErrNone;
    }
    return kErrBadArg;
}
MgErr WScreenIndexOfWindow(WindHandle window, int16_t* screen) {
    const Wind_t* w = WindowRecord(window);
    if (!w) return kErrBadArg;
    // A minimized window is judged by its normal rectangle instead of its current content.
    Rect r = w->normalRect;
    if (!w->minimized) WGetContentRect(window, &r);
    Point centre;
    RectCentroid(&r, &centre);
    return WScreenIndexOfPoint(centre, screen);
}
void WGetScreenResolution(Point* out) {
    *out = {};
    if (!WStartUserInterface()) return;
    const int screen = DefaultScreen(gDisplay);
    // Rounds to whole dots per inch: 1080 pixels on 286 mm give 95.9, and so 96. A display that
    // reports no size in millimetres gives 0.
    const auto perInch = [](int pixels, int millimetres) {
        return static_cast<int16_t>(millimetres > 0 ? double(pixels) / millimetres * 25.4 + 0.5 : 0);
    };
    *out = {perInch(DisplayHeight(gDisplay, screen), DisplayHeightMM(gDisplay, screen)),
            perInch(DisplayWidth(gDisplay, screen), DisplayWidthMM(gDisplay, screen))};
}

// The width of a window's frame. The settings contain top and left, and the sums of opposite sides.
void WGetShellRect(uint32_t style, Rect* out) {
    // A measurement of this very kind of window comes first, then the record for titled or
    // untitled windows, which takes its insets from the settings once, and keeps the usual ones if
    // that fails.
    if (const auto measured = gMeasured.find(KindOf(style)); measured != gMeasured.end()) {
        *out = measured->second;
        return;
    }
    Frame& frame = FrameOf(style);
    if (!frame.isLoaded && gDisplay && !HasWindowManager()) return void(*out = {});  // one may start later
    Rect stored;
    if (!frame.isLoaded && !CfgGetDefault(FourCC("Rect"), frame.setting, &stored))
        frame.insets = {stored.top, stored.left, static_cast<int16_t>(stored.bottom - stored.top),
                        static_cast<int16_t>(stored.right - stored.left)};
    frame.isLoaded = true;
    *out = frame.insets;
}
// Keeps a new measurement for its kind of window. Only the kind measured first also updates the
// shared record and the settings, so that other kinds don't overwrite them in turn.
void StoreShellInsets(uint32_t style, const Rect& insets) {
    Rect& measured = gMeasured[KindOf(style)];
    measured = insets;
    Frame& frame = FrameOf(style);
    // The pointer stays valid as other kinds are added, since a std::map doesn't move its entries.
    if (!frame.first) frame.first = &measured;
    if (frame.first != &measured) return;
    const bool differs = frame.isLoaded && !DEqualRect(&frame.insets, &insets);
    frame.isLoaded = true;
    frame.insets = insets;
    // Saves only a change from insets known before. Insets that add up to 4, such as 1 on each
    // side, are used but not saved.
    if (!differs || insets.top + insets.left + insets.bottom + insets.right == 4) return;
    // Insets of 24, 5, 5, 5 are stored as 24, 5, 29, 10; WGetShellRect subtracts top and left
    // again when it reads them.
    const Rect stored = {insets.top, insets.left, static_cast<int16_t>(insets.top + insets.bottom),
                         static_cast<int16_t>(insets.left + insets.right)};
    uint8_t name[64];
    CToPStr(frame.setting, name);
    CfgWrite(FourCC("Rect"), name, &stored);
}

// Excludes shadows: the outermost window may be larger than the visible frame, and window managers place windows by the
// latter.
static void TakeOffShadows(unsigned long xWindow, Rect* insets, Point* position) {
    if (!gAtoms.netFrameExtents) return;
    const XProperty shown(xWindow, gAtoms.netFrameExtents);  // left, right, top, bottom
    if (shown.format != 32 || shown.count != 4) return;
    const auto at = [&](unsigned long side) { return static_cast<int>(shown.At(side)); };
    // Must come before the insets are replaced, since it needs the measured ones. With 30 measured
    // on the left and 5 announced, the shadow takes 25, and a position of 100 becomes 125.
    position->h = static_cast<int16_t>(position->h + insets->left - at(0));
    position->v = static_cast<int16_t>(position->v + insets->top - at(2));
    DSetRect(insets, at(0), at(2), at(1), at(3));
}
// Measures the frame between a window and the outermost window around it. 26: the server can't tell.
MgErr WGetFrameExtents(unsigned long xWindow, Rect* insets, Point* position) {
    // Windows may vanish between these requests, and Xlib's default error handler would end the
    // program. Here the failed requests end in kErrNoWindow instead.
    const IgnoreXErrors ignore;
    struct Geometry {
        int x, y;
        unsigned width, height, border;
    };
    const auto get = [](::Window window, Geometry* out) {
        ::Window root;
        unsigned depth;
        return XGetGeometry(gDisplay, window, &root, &out->x, &out->y, &out->width, &out->height, &out->border,
                            &depth) != 0;
    };
    Geometry own, outer;
    if (!get(xWindow, &own)) return kErrNoWindow;
    int x = 0, y = 0;
    ::Window at = xWindow;
    // Climbs to the child of the root window, adding up where the window's content begins within
    // each parent. The loop ends before the outermost window's own place is added, and leaves its
    // geometry in outer.
    for (;;) {
        ::Window root, parent, *children = nullptr;
        unsigned count;
        if (!XQueryTree(gDisplay, at, &root, &parent, &children, &count)) return kErrNoWindow;
        if (children) XFree(children);
        if (!get(at, &outer)) return kErrNoWindow;
        if (!parent || parent == root) break;
        x += outer.x + static_cast<int>(outer.border);
        y += outer.y + static_cast<int>(outer.border);
        at = parent;
    }
    const int border = static_cast<int>(outer.border);
    // Without a window around it, only the window's own border counts. Otherwise the right and
    // bottom are what remains: an outer width of 810 without a border, around 800 at x 5, leaves
    // 5.
    if (at == xWindow)
        DSetRect(insets, border, border, border, border);
    else
        DSetRect(insets, border + x, border + y,
                 static_cast<int>(outer.width) + border - static_cast<int>(own.width) - x,
                 static_cast<int>(outer.height) + border - static_cast<int>(own.height) - y);
    Point place = {static_cast<int16_t>(outer.y), static_cast<int16_t>(outer.x)};
    if (at != xWindow) TakeOffShadows(xWindow, insets, &place);
    // Window managers put a window into its frame before they give that its size.
    if (std::min({insets->top, insets->left, insets->bottom, insets->right}) < 0) return kErrNoWindow;
    if (position) *position = place;
    return kErrNone;
}
bool WGetFrameRect(WindHandle window, Rect* out) {
    const Wind_t* w = WindowRecord(window);
    Rect insets;
    Point position;
    *out = {};
    // Any error from the measurement answers false, with the rectangle left empty.
    if (!w || !w->xWindow || WGetFrameExtents(w->xWindow, &insets, &position)) return false;
    // Adds the insets to the recorded content size, since the outermost window's size may include
    // shadows.
    DSetRect(out, position.h, position.v, position.h + insets.left + insets.right + RectWidth(&w->contentRect),
             position.v + insets.top + insets.bottom + RectHeight(&w->contentRect));
    return true;
}

// Tells which edges a window should keep when its size changes: 1 for top or left, 0 for bottom or
// right. WAnchoredGlobalPoint takes these flags.
void WEdgeAnchors(uint32_t* vertical, uint32_t* horizontal, WindHandle window) {
    constexpr float kNear = 0.1f;
    if (!vertical || !horizontal) return;
    Rect content, screen;
    WGetContentRect(window, &content);
    WGetScreenRect({content.top, content.left}, &screen);
    // A tenth of the screen counts as near. On a screen from 0 to 1000, a window from 300 to 950
    // is near the bottom only and gives 0; one from 50 to 950 is near both, and the top wins with
    // 1.
    const auto dv = static_cast<int32_t>(static_cast<float>(RectHeight(&screen)) * kNear);
    const auto dh = static_cast<int32_t>(static_cast<float>(RectWidth(&screen)) * kNear);
    *vertical = content.top <= screen.top + dv || content.bottom <= screen.bottom - dv;
    *horizontal = content.left <= screen.left + dh || content.right <= screen.right - dh;
}
// Finds the top left corner for the new size, so that the anchored edges stay in place: with a
// bottom at 950 and a new height of 200, the top becomes 750.
void WAnchoredGlobalPoint(Point* out, uint32_t vertical, uint32_t horizontal, WindHandle window, Point size) {
    Rect content;
    WGetContentRect(window, &content);
    *out = {static_cast<int16_t>(vertical ? content.top : content.bottom - size.v),
            static_cast<int16_t>(horizontal ? content.left : content.right - size.h)};
}
