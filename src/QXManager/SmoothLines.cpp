/*
 * Draws lines with soft edges by turning them into triangles, which XRender lays over the port in
 * one go in the context's colour; thin level and upright parts are left to plain X.
 * DrawSmoothLines makes all its checks before it draws anything, so a caller that gets false can
 * draw the whole line in another way. AddLine, AddDashes and AddJoin only collect triangles. Both
 * public functions reach the port through a PortPicture, which carries the clip and frees its
 * picture at the end.
 */
#include "QXManager/SmoothLines.h"

#include <X11/extensions/Xrender.h>  // must be first: it needs the macros that our wrapper removes
#include <dlfcn.h>

#include <algorithm>
#include <cmath>
#include <numeric>
#include <vector>

#include "QXManager/Pens.h"
#include "QXManager/Port.h"
#include "windows/Display.h"
#include "windows/X11.h"

namespace {

#define RENDER_FUNCTIONS(F)        \
    F(XRenderQueryExtension)       \
    F(XRenderFindVisualFormat)     \
    F(XRenderFindStandardFormat)   \
    F(XRenderCreatePicture)        \
    F(XRenderSetPictureClipRegion) \
    F(XRenderCreateSolidFill)      \
    F(XRenderCompositeTriangles)   \
    F(XRenderFillRectangle)        \
    F(XRenderFreePicture)
struct RenderLibrary {
#define F(name) decltype(&::name) name;
    RENDER_FUNCTIONS(F)
#undef F
};

// The search runs once, at the first call, and a failure is remembered as well.
const RenderLibrary* Library() {
    static RenderLibrary functions;
    static const bool complete = [] {
        void* library = dlopen("libXrender.so.1", RTLD_NOW);
        bool found = library != nullptr;
#define F(name)                                                                                    \
    functions.name = found ? reinterpret_cast<decltype(&::name)>(dlsym(library, #name)) : nullptr; \
    found &= functions.name != nullptr;
        RENDER_FUNCTIONS(F)
#undef F
        return found;
    }();
    return complete ? &functions : nullptr;
}

// The library, if the port has the display's own pixels; null for other ports, and when X lacks the extension.
const RenderLibrary* LibraryForPort() {
    int event, error;
    // The picture below takes the format of the default visual, which must have the depth of the
    // drawable. From 24 bits on, each channel has 8 bits, as the colour sums here expect.
    const bool isUsual = gPort.depth >= 24 && gPort.depth == DefaultDepth(gDisplay, DefaultScreen(gDisplay));
    const RenderLibrary* const render = isUsual ? Library() : nullptr;
    // The library belongs to this machine but the extension to the X server, so having one doesn't
    // mean having the other.
    return render && render->XRenderQueryExtension(gDisplay, &event, &error) ? render : nullptr;
}

class PortPicture {  // a picture of X for the current port, with its clip
public:
    explicit PortPicture(const RenderLibrary& render) : m_render(render) {
        const int screen = DefaultScreen(gDisplay);
        const XRenderPictFormat* format = render.XRenderFindVisualFormat(gDisplay, DefaultVisual(gDisplay, screen));
        // Leaves m_picture at 0, which callers must test for.
        if (!format) return;
        m_picture = render.XRenderCreatePicture(gDisplay, gPort.drawable, format, 0, nullptr);
        if (gPort.kind == kWindowImage) {
            if (gPort.windowClip) render.XRenderSetPictureClipRegion(gDisplay, m_picture, gPort.windowClip);
        } else if (Region clip = gPort.clipRegion ? DMapRegionToOS(gPort.clipRegion) : nullptr) {
            // The rectangles of the region go into the request, so the region can be destroyed
            // right after.
            render.XRenderSetPictureClipRegion(gDisplay, m_picture, clip);
            DDestroyRgn(clip);
        }
    }
    ~PortPicture() {
        if (m_picture) m_render.XRenderFreePicture(gDisplay, m_picture);
    }
    PortPicture(const PortPicture&) = delete;
    PortPicture& operator=(const PortPicture&) = delete;
    Picture Get() const { return m_picture; }  // 0: there is none

private:
    const RenderLibrary& m_render;
    Picture m_picture = 0;
};

// Fixed-point numbers of X have 16 bits for whole pixels, with the sign, so coordinates must stay
// well below 32768. DrawSmoothLines tests that first.
XPointFixed At(Point32 p, double h, double v) {  // the centre of a pixel lies half a pixel further
    return {XDoubleToFixed(p.h + 0.5 + h), XDoubleToFixed(p.v + 0.5 + v)};
}

// True for two equal points as well.
bool IsLevelOrUpright(Point32 from, Point32 to) {
    return from.h == to.h || from.v == to.v;
}
struct Way {  // the way from one point to another, in pixels
    Way(Point32 from, Point32 to)
        : h(double(to.h) - from.h), v(double(to.v) - from.v), length(std::hypot(h, v)), angle(std::atan2(v, h)) {}
    // The order matters: length and angle are computed from h and v, which must be set before
    // them.
    double h, v, length, angle;
};
double Length(const Point32* points, int32_t last) {
    double length = 0;
    for (int32_t i = 0; i < last; i++) length += Way(points[i], points[i + 1]).length;
    return length;
}
// The part of the way from one distance to another.
void AddLine(std::vector<XTriangle>* out, Point32 from, const Way& way, double begin, double end, double width) {
    const double alongH = way.h / way.length, alongV = way.v / way.length;
    const auto corner = [&](double along, double across) {
        // The direction across is the one along, turned by a quarter. On a way to the right, 10
        // long and 1.5 wide, the corners lie 0.75 below and above the start and the end.
        return At(from, alongH * along - alongV * across, alongV * along + alongH * across);
    };
    const XPointFixed a = corner(begin, width / 2), b = corner(begin, -width / 2), c = corner(end, -width / 2),
                      d = corner(end, width / 2);
    out->push_back({a, b, c});
    out->push_back({a, c, d});
}
struct Dashes {
    Dashes() : lengths(CurrentPenDashes(&count)), all(std::accumulate(lengths, lengths + count, 0.0)) {}
    // Stands before lengths, whose initializer fills it in.
    int count;  // 0: a solid line
    const char* const lengths;
    const double all;
};
// gone: how much of the dashes lies before this way. True when the last one of them goes on here.
bool AddDashes(std::vector<XTriangle>* out, Point32 from, const Way& way, const Dashes& dashes, double gone,
               double width) {
    bool goesOn = false;
    // The pattern starts as far before the way as has been used up. With a dash of 4, a gap of 2
    // and 5 gone, the dash from -5 to -1 is skipped, the gap ends at 1, and dashes follow from 1
    // to 5 and from 7 on, cut at the end of the way.
    double begin = -gone, end;
    for (int i = 0; begin < way.length; i = (i + 1) % dashes.count, begin = end) {
        end = begin + dashes.lengths[i];
        // Entries with odd numbers are gaps, and what ends at 0 or before lies on earlier ways.
        if (i % 2 || end <= 0) continue;
        AddLine(out, from, way, std::max(begin, 0.0), std::min(end, way.length), width);
        // This dash began before the bend, so the bend needs a join.
        goesOn |= begin < 0;
    }
    return goesOn;
}
// Closes the gap at the outer side of a bend in a broad line, by a part of a disc.
void AddJoin(std::vector<XTriangle>* out, Point32 at, double before, double after, double width) {
    constexpr double kHalfTurn = 3.14159265358979323846, kSeen = 0.05, kOff = 0.25;  // the last two in pixels
    // Brings the turn into half a circle either way: from 170 to -170 degrees it is 20, not -340.
    const double turn = std::remainder(after - before, 2 * kHalfTurn), radius = width / 2;
    if (std::abs(turn) * radius < kSeen) return;
    // As many steps as keep the chords within kOff of the arc. A radius of 5.25 allows about 35
    // degrees a step, so a right angle takes 3 triangles.
    const int steps = int(std::ceil(std::abs(turn) / (2 * std::acos(1 - kOff / radius))));
    // The outer side is opposite to the turn. A line that goes right and then down turns by +90
    // degrees, as v grows downwards; the arc starts at -90, straight up, and ends at 0, to the
    // right.
    const double first = before + (turn > 0 ? -kHalfTurn / 2 : kHalfTurn / 2);
    const auto rim = [&](int step) {
        const double angle = first + turn * step / steps;
        return At(at, radius * std::cos(angle), radius * std::sin(angle));
    };
    for (int i = 0; i < steps; i++) out->push_back({At(at, 0, 0), rim(i), rim(i + 1)});
}

}  // namespace

// There are last + 1 points. Without a slanted part, which includes a single point, the answer is
// false.
bool DrawSmoothLines(_XGC* gc, const Point32* points, int32_t last) {
    constexpr int32_t kFarthest = 30000;      // largest coordinate that the library takes
    constexpr double kLongestDashed = 20000;  // in pixels; the dashes of dense noise take long, and can't be told apart
    XGCValues values;
    const RenderLibrary* const render = LibraryForPort();
    if (!render ||
        !XGetGCValues(gDisplay, gc, GCForeground | GCFunction | GCFillStyle | GCLineStyle | GCLineWidth, &values) ||
        values.function != GXcopy || values.fill_style != FillSolid ||
        std::any_of(points, points + last + 1,
                    [](Point32 p) { return std::abs(p.h) > kFarthest || std::abs(p.v) > kFarthest; }))
        return false;
    int32_t slanting = 0;
    while (slanting < last && IsLevelOrUpright(points[slanting], points[slanting + 1])) slanting++;
    if (slanting == last) return false;  // there is nothing to smooth
    const PortPicture picture(*render);
    // With a format for the mask, XRender first gathers all triangles into one coverage and paints
    // that once. Otherwise joins and neighbouring triangles would blend twice where they meet.
    const XRenderPictFormat* const coverage = render->XRenderFindStandardFormat(gDisplay, PictStandardA8);
    if (!picture.Get() || !coverage) return false;

    const Dashes dashes;
    if (dashes.count && Length(points, last) > kLongestDashed) return false;
    std::vector<XTriangle> triangles;
    // A width of 0 is X's thinnest line and counts as 1. The extra half pixel makes up for what
    // the soft edges take away: a thin line is 1.5 wide.
    const double width = std::max(values.line_width, 1) + 0.5;
    double angle = 0, gone = 0;
    for (int32_t i = 0, drawn = 0; i < last; i++) {
        const Point32 from = points[i], to = points[i + 1];
        const Way way(from, to);
        // Such a way has no direction, and AddLine would divide by zero.
        if (way.length == 0) continue;
        // False for the first way that is drawn, which has no bend before it.
        bool goesOn = drawn++;
        if (values.line_width <= 1 && IsLevelOrUpright(from, to)) {
            // Starts X's pattern where the previous way left off.
            if (dashes.count) XSetDashes(gDisplay, gc, int(gone), dashes.lengths, dashes.count);
            XDrawLine(gDisplay, gPort.drawable, gc, from.h, from.v, to.h, to.v);
        } else if (dashes.count) {
            // Replaces the value from above: a bend within a gap must stay open.
            goesOn = AddDashes(&triangles, from, way, dashes, gone, width);
        } else {
            AddLine(&triangles, from, way, 0, way.length, width);
        }
        if (goesOn && values.line_width > 1) AddJoin(&triangles, from, angle, way.angle, width);
        angle = way.angle;
        // The place within the pattern: a pattern of 6 after a way of 20 goes on at 2.
        if (dashes.count) gone = std::fmod(gone + way.length, dashes.all);
    }
    // The shifted start would otherwise stay in the context for whoever draws with it next.
    if (dashes.count) XSetDashes(gDisplay, gc, 0, dashes.lengths, dashes.count);
    const auto channel = [&](const int which) {
        // With red in the low byte the shifts are 0, 8 and 16, otherwise 16, 8 and 0.
        const int shift = gVisualFormat.redLow ? 8 * which : 16 - 8 * which;
        return static_cast<unsigned short>((values.foreground >> shift & 0xFF) * 0x101);
    };
    const XRenderColor color = {channel(0), channel(1), channel(2), 0xFFFF};
    const Picture ink = render->XRenderCreateSolidFill(gDisplay, &color);
    render->XRenderCompositeTriangles(gDisplay, PictOpOver, ink, picture.Get(), coverage, 0, 0, triangles.data(),
                                      int(triangles.size()));
    render->XRenderFreePicture(gDisplay, ink);
    return true;
}

bool DrawTransparentRect(const Rect& r, uint32_t color, uint8_t alpha) {
    // LibraryForPort asks the display for its depth, so there must be one.
    const RenderLibrary* const render = gDisplay && gPort.drawable ? LibraryForPort() : nullptr;
    if (!render) return false;
    const PortPicture picture(*render);
    if (!picture.Get()) return false;
    const auto part = [alpha](uint32_t channel) {
        // XRender expects channels that are already multiplied by the alpha. A full channel at
        // alpha 128 gives 65535 * 128 / 255 = 0x8080, the same as the alpha itself.
        return static_cast<unsigned short>((channel & 0xFF) * 0x101 * alpha / 255);
    };
    const XRenderColor ink = {part(color >> 16), part(color >> 8), part(color),
                              static_cast<unsigned short>(alpha * 0x101)};
    const Rect mapped = DMapRectToOS(&r);
    render->XRenderFillRectangle(gDisplay, PictOpOver, picture.Get(), &ink, mapped.left, mapped.top,
                                 unsigned(RectWidth(&mapped)), unsigned(RectHeight(&mapped)));
    return true;
}
