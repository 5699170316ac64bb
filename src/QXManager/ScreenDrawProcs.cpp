// Drawing with the X library, and into pictures that are being recorded. Each call records itself in a picture. Nothing
// is drawn while the pen has no colour, but lines still move the pen.
#include <algorithm>
#include <cstddef>
#include <new>
#include <utility>
#include <vector>

#include "QXManager/DrawProcs.h"
#include "QXManager/FarShapes.h"
#include "QXManager/Images.h"
#include "QXManager/Pens.h"
#include "QXManager/Pixels.h"
#include "QXManager/Rectangles.h"
#include "QXManager/SmoothLines.h"
#include "QXManager/qxpict.h"
#include "mgcore/DebugStream.h"
#include "windows/Display.h"
#include "windows/X11.h"

namespace {

// The drawing code changes this after its recording check, so a call that goes into a picture
// leaves it as it was. Point32 is filled as {v, h}, vertical first, while most calls take h first.
Point32 gPenLoc;  // place of the pen, in port coordinates

bool Given(const void* argument) {
    if (argument) return true;
    DbgMsg(kDWarn) << "bad parameter";
    return false;
}

// Hands the opcode and the arguments, in the given order, to the picture and returns true if one
// is being recorded. Callers stop on true, apart from DSetOrigin.
template <class... T>
bool Recorded(int32_t opcode, T... arguments) {
    if (gPort.recording) IRecord(opcode, arguments...);
    return gPort.recording;
}

// Records a shape if a picture is being recorded. True when it is to be drawn instead.
template <class... T>
bool Drawn(int32_t opcode, const Rect* r, T... arguments) {
    // The order matters: a null rectangle is turned away before it can be recorded, and a shape is
    // recorded before the pen is looked at, so a hidden pen does not keep it out of the picture.
    return Given(r) && !Recorded(opcode, r, arguments...) && !IsPenHidden();
}

// X sends widths and heights as unsigned 16-bit values. A negative size, as an over-inset
// rectangle gives, becomes 0 here instead of wrapping round to a huge one; 70000 becomes 65535.
unsigned short Size(int32_t value) {
    return static_cast<unsigned short>(std::clamp(value, 0, 0xFFFF));
}
// Port coordinates less the origin give those of the drawable: h 130 with originH 100 is x 30. The
// subtraction is done in 64 bits because the difference of two 32-bit values may not fit into 32.
XPoint ToX(Point32 p) {
    return {Pinned(int64_t{p.h} - gPort.originH), Pinned(int64_t{p.v} - gPort.originV)};
}
XPoint ToX(Point p) {
    return ToX(Point32{p.v, p.h});
}
// Adds as unsigned, so a sum that is too large wraps round instead of being a signed overflow,
// which C++ leaves undefined. The offsets come h first, but the point is built v first.
Point32 Moved(Point32 p, int32_t dh, int32_t dv) {
    return {static_cast<int32_t>(uint32_t(p.v) + uint32_t(dv)), static_cast<int32_t>(uint32_t(p.h) + uint32_t(dh))};
}
// Angles as X takes them: it counts from three o'clock, counter-clockwise, and its 16 bits hold one turn and a half.
short Start(int32_t degrees) {
    // Callers count degrees clockwise from twelve o'clock. So 0 gives 90 * 64 = 5760, 90 gives 0
    // and 270 gives -11520. The remainder keeps the result between -17216 and 28736, which fits a
    // short.
    return static_cast<short>((90 - degrees % 360) * 64);
}
// The sign turns because X counts the other way: a quarter turn of 90 gives -5760. More than a
// full turn is cut to one, so the largest value is 23040 either way.
short Extent(int32_t degrees) {
    return static_cast<short>(-std::clamp(degrees, -360, 360) * 64);
}

// Turns points into those of X. Null when there are too many. Valid until the next call.
template <class P>
XPoint* MapPoints(const P* points, size_t count) {
    // Kept between calls and grown when needed, so a further call with the same point type
    // overwrites the earlier result. Use the points before mapping others, and from one thread.
    static std::vector<XPoint> buffer;
    try {
        if (buffer.size() < count) buffer.resize(count);
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
    for (size_t i = 0; i < count; i++) buffer[i] = ToX(points[i]);
    return buffer.data();
}

// Turns points into those of X, if it takes them in one request. If some are too far away or there are too many, all go
// into the shape instead, and the result is null. It is also null when memory runs out.
template <class P>
XPoint* MapNearPoints(const P* points, size_t count, FarShape* shape) try {
    constexpr size_t kMostPoints = 16000;
    // Tests the 64-bit distance before anything is narrowed. An x of 100000 does not fit the 16
    // bits of an XPoint, and pulling such an end nearer would change the slope of the line.
    const auto isNear = [shape](const P& p) {
        return shape->IsNear(int64_t{p.h} - gPort.originH, int64_t{p.v} - gPort.originV);
    };
    if (count <= kMostPoints && std::all_of(points, points + count, isNear)) return MapPoints(points, count);
    shape->Reserve(count);
    for (size_t i = 0; i < count; i++)
        shape->Add(int64_t{points[i].h} - gPort.originH, int64_t{points[i].v} - gPort.originV);
    return nullptr;
} catch (const std::bad_alloc&) {
    return nullptr;
}

template <class P>
void DrawLines(GC gc, const P* points, size_t count) {
    FarShape shape;
    if (XPoint* mapped = MapNearPoints(points, count, &shape)) {
        XDrawLines(gDisplay, gPort.drawable, gc, mapped, int(count), CoordModeOrigin);
    } else {
        shape.DrawLines(gc);
    }
}

// A thin line from a point to itself draws that pixel, which XDrawLines leaves out.
void DrawLine(GC gc, const Point32& from, const Point32& to) {
    const Point32 ends[] = {from, to};
    FarShape shape;
    if (const XPoint* const mapped = MapNearPoints(ends, 2, &shape)) {
        XDrawLine(gDisplay, gPort.drawable, gc, mapped[0].x, mapped[0].y, mapped[1].x, mapped[1].y);
    } else {
        shape.DrawLines(gc);
    }
}

// last is the index of the final point, not a count, so last + 1 points are read. Recording comes
// before the range check, and so a negative last still reaches the picture.
template <class P>
void PolyLine(int32_t opcode, const P* points, int32_t last) {
    if (!Given(points) || Recorded(opcode, last, points) || last < 0) return;
    const Point32 end = {points[last].v, points[last].h};
    if (IsPenHidden()) {
        gPenLoc = end;
        return;
    }
    if (last < 1) return;
    if (GC gc = CurrentPenGC()) DrawLines(gc, points, size_t(last) + 1);
    // The pen ends at the last point even if no GC could be had and nothing was drawn.
    gPenLoc = end;
}

// Returns false for null points, a recording, a hidden pen or fewer than two points. The callers
// then take the plain polyline, which gives the warning, makes the record or moves the pen.
template <class P>
bool SmoothPolyLine(const P* points, int32_t last) {
    if (!points || gPort.recording || IsPenHidden() || last < 1) return false;
    GC gc = CurrentPenGC();
    if (!gc) return false;
    std::vector<Point32> mapped;
    // Takes the origin off but stays in 32 bits, so the points are not forced into the 16 bits of
    // an XPoint.
    for (int32_t i = 0; i <= last; i++)
        mapped.push_back(Moved({points[i].v, points[i].h}, -gPort.originH, -gPort.originV));
    if (!DrawSmoothLines(gc, mapped.data(), last)) return false;
    gPenLoc = {points[last].v, points[last].h};
    return true;
}

// Fills the polygon through points 0 to last, and leaves the pen where it is. A single point
// encloses nothing and is skipped, though it is still recorded.
template <class P>
void PaintPoly(int32_t opcode, const P* points, int32_t last, int32_t shape) {
    if (!Given(points) || Recorded(opcode, last, shape, points) || IsPenHidden() || last < 1) return;
    GC gc = CurrentPenGC();
    if (!gc) return;
    // Convex lets the server use a faster fill, but its result is undefined if the outline is not
    // convex. Any value other than 0 and 1 gets Complex, which also allows edges that cross.
    const int hint = shape == 0 ? Convex : shape == 1 ? Nonconvex : Complex;
    FarShape far;
    if (XPoint* mapped = MapNearPoints(points, size_t(last) + 1, &far)) {
        XFillPolygon(gDisplay, gPort.drawable, gc, mapped, last + 1, hint, CoordModeOrigin);
    } else {
        far.Fill(gc, hint);
    }
}

// X centres a wide line on its path, so the path moves in by half the pen to keep the stroke
// inside. With a pen of 3, a side from 10 to 20 becomes 11 to 19. DFrameRect then draws its edges
// at 11 and 18, and the strokes cover pixels 10 to 19.
Rect InsetByPen(const Rect* r) {
    int32_t width;
    CurrentPenGC(&width);
    Rect mapped = DMapRectToOS(r);
    DInsetRect(&mapped, width >> 1, width >> 1);
    return mapped;
}

void FrameArc(const Rect& r, int32_t start, int32_t arc) {
    const Rect m = DMapRectToOS(&r);
    GC gc = CurrentPenGC();
    if (!gc || !arc || DEmptyRect(&m)) return;
    // An X outline reaches one pixel further than the width and height it is given, hence the - 1:
    // a box 10 pixels wide is passed as 9.
    XDrawArc(gDisplay, gPort.drawable, gc, m.left, m.top, Size(m.right - m.left - 1), Size(m.bottom - m.top - 1),
             Start(start), Extent(arc));
}
void PaintArc(const Rect& r, int32_t start, int32_t arc) {
    Rect m = DMapRectToOS(&r);
    // Insetting comes before the test for emptiness, so a rectangle of two pixels or fewer in
    // either direction paints nothing.
    DInsetRect(&m, 1, 1);
    GC gc = CurrentPenGC();
    if (!gc || DEmptyRect(&m)) return;
    XFillArc(gDisplay, gPort.drawable, gc, m.left, m.top, Size(m.right - m.left), Size(m.bottom - m.top), Start(start),
             Extent(arc));
}

// An arc for one corner; start and extent are angles of X.
XArc Corner(int32_t x, int32_t y, int32_t width, int32_t height, int32_t start, int32_t extent) {
    return {Pinned(x),
            Pinned(y),
            Size(width),
            Size(height),
            static_cast<short>(start * 64),
            static_cast<short>(extent * 64)};
}

// std::clamp needs its lower bound to be no greater than the upper one, so callers must have
// turned away empty rectangles first. Afterwards the corner ellipses are no larger than the
// rectangle itself.
void LimitCorners(const Rect& r, int32_t* w, int32_t* h) {
    *w = std::clamp(*w, 0, r.right - r.left);
    *h = std::clamp(*h, 0, r.bottom - r.top);
}

// w and h are the full width and height of the corner ellipses, so the straight sides begin half
// of that, a and b, away from the corners. With m from 0 to 100 and w 20, the top side runs from
// 10 to 89.
void FrameRoundRect(const Rect& r, int32_t w, int32_t h) {
    const Rect m = InsetByPen(&r);
    GC gc = CurrentPenGC();
    if (!gc || DEmptyRect(&m)) return;
    LimitCorners(m, &w, &h);
    const int32_t a = w >> 1, b = h >> 1;
    const short left = m.left, top = m.top, right = Pinned(m.right - 1), bottom = Pinned(m.bottom - 1);
    XSegment sides[] = {
        {Pinned(left + a), top, Pinned(right - a), top},
        {right, Pinned(top + b), right, Pinned(bottom - b)},
        {Pinned(right - a), bottom, Pinned(left + a), bottom},
        {left, Pinned(bottom - b), left, Pinned(top + b)},
    };
    // A quarter turn for each corner: top left, top right, bottom left, bottom right. The angles
    // are already those of X, so they do not pass through Start and Extent.
    XArc corners[] = {
        Corner(left + 1, top + 1, w, h, 90, 90),
        Corner(m.right - w - 2, top + 1, w, h, 90, -90),
        Corner(left + 1, m.bottom - h - 2, w, h, -180, 90),
        Corner(m.right - w - 2, m.bottom - h - 2, w, h, -90, 90),
    };
    XDrawSegments(gDisplay, gPort.drawable, gc, sides, 4);
    // If w and h are both 0, the four sides meet and form a plain rectangle, and there is no arc
    // to draw.
    if (w && h) XDrawArcs(gDisplay, gPort.drawable, gc, corners, 4);
}

// Fills three bars, one below the other, and then a quarter ellipse in each corner. The middle bar
// has the full width; the upper and lower ones leave room for the corners.
void PaintRoundRect(const Rect& r, int32_t w, int32_t h) {
    const Rect m = InsetByPen(&r);
    GC gc = CurrentPenGC();
    if (!gc || DEmptyRect(&m)) return;
    LimitCorners(m, &w, &h);
    const int32_t a = w >> 1, b = h >> 1;
    // Adding the odd bit makes up for what the shift dropped, so the middle is the full width less
    // twice a. For a width of 100 and w 21, a is 10 and the middle is 80.
    const int32_t middleWidth = m.right - m.left - w + (w & 1), middleHeight = m.bottom - m.top - h + (h & 1);
    const int32_t low = m.top + b + std::max(middleHeight, 0);
    XRectangle bars[] = {
        {Pinned(m.left + a), m.top, Size(middleWidth), Size(b)},
        {m.left, Pinned(m.top + b), Size(m.right - m.left), Size(middleHeight)},
        {Pinned(m.left + a), Pinned(low), Size(middleWidth), Size(m.bottom - low)},
    };
    // An even size makes the box one pixel larger and starts it one earlier, so that it ends at
    // the same edge as an odd one. With m.right 100, w 20 and w 21 both give a top right box at 79
    // that is 21 wide.
    const bool oddWidth = w & 1, oddHeight = h & 1;
    XArc corners[] = {
        Corner(m.left - 1, m.top - 1, w + 1, h + 1, 90, 90),
        Corner(m.right - w - !oddWidth, m.top - 1, w + !oddWidth, h + 1, 90, -90),
        Corner(m.left - 1, m.bottom - h - !oddHeight, w + 1, h + !oddHeight, -180, 90),
        Corner(m.right - w - 1, m.bottom - h - 1, w + 1, h + 1, -90, 90),
    };
    XFillRectangles(gDisplay, gPort.drawable, gc, bars, 3);
    if (w && h) XFillArcs(gDisplay, gPort.drawable, gc, corners, 4);
}

// Selects the normal pen for a while, in the fore or back colour of the pen that it replaces.
class NormPenScope {
public:
    // The member pointer chooses which of the two colours to use. The state must be read before
    // Select, since that puts another pen in place of the current one.
    explicit NormPenScope(uint32_t PenState::*color, uint32_t bwColor) {
        DGetPenState(kCurrentPen, kPenFore | kPenBack, &m_state);
        DSavePen(&m_saved);
        Select(color, bwColor);
    }
    ~NormPenScope() { DRestorePen(&m_saved); }
    // A copy would restore the saved pen a second time.
    NormPenScope(const NormPenScope&) = delete;
    NormPenScope& operator=(const NormPenScope&) = delete;
    // Takes the colours from the state read at the start, so a second call still uses those of the
    // replaced pen and not of the normal pen selected in between.
    void Select(uint32_t PenState::*color, uint32_t bwColor) { DSelectNormPen(m_state.*color, bwColor); }

private:
    PenState m_state = {};
    PenSel m_saved;
};

// Holds no data of its own: it works on gPort, gPenLoc and the current pen. Most drawing methods
// first offer the call to the picture, then look at the pen, and then map port coordinates to
// those of X.
class ScreenDrawProcs final : public DrawProcs {
public:
    void DDrawImage(int32_t image, const Rect* source, const Rect* destination, uint64_t colors, uint64_t bwColors,
                    int32_t mask) override {
        IScreenDrawImage(image, source, destination, colors, bwColors, mask);
    }
    void DDrawPixels(const PixelBlock& block, const uint8_t* mask, bool alpha, const Rect* destination, uint32_t fore,
                     uint32_t back, KeptPixmap* kept) override {
        IScreenDrawPixels(block, mask, alpha, destination, fore, back, kept);
    }
    int32_t DGetDepth() override { return HasImage() ? gPort.depth : 0; }
    int32_t DIsBW() override { return gPort.mono; }
    // Windows count unless the port is printing, and pixmaps count as well; for other kinds the
    // answer is 0.
    int32_t DDrawsPixels() override {
        return HasImage() && (gPort.kind == kWindowImage ? !gPort.printing : gPort.kind == kPixmapImage);
    }
    // Returns 1 with the bounds filled in. For a window it returns 0 and leaves out untouched, so
    // look at the result before using the rectangle.
    int32_t DGetDrawableRect(Rect* out) override {
        if (gPort.kind != kWindowImage) return *out = gPort.bounds, 1;
        DbgMsg(kDWarn) << "gQXDrawable's imageType is not allowed";
        return 0;
    }
    void DFlush() override {
        if (gDisplay) XFlush(gDisplay);
    }

    void DSelectNormPen(uint32_t color, uint32_t bwColor) override { ScreenSelectNormPen(color, bwColor); }
    void DSelectPen(int32_t pen, uint32_t bwFore, uint32_t bwBack) override { ScreenSelectPen(pen, bwFore, bwBack); }

    void DDrawTextInRect(const Rect* r, uint32_t flags, const uint8_t* text, int32_t length, int32_t font,
                         uint64_t colors, uint64_t highlight) override {
        ScreenDrawTextInRect(r, flags, text, length, font, colors, highlight);
    }
    void DDrawTextRec(TextRecord* text, int32_t barStyle) override { ScreenDrawTextRec(text, barStyle); }
    void DHiliteRect(const Rect* r, uint64_t colors, uint64_t bwColors) override { DInvertRect(r, colors, bwColors); }

    // A picture gets the new clip as a record, and the other kinds, except windows, have it put on
    // the current pen. Nothing happens here for a window; DSetClipRgn handles that case itself.
    void DClipChanged() override {
        if (gPort.kind == kPictureImage) {
            IRecord(22, &gPort.clip);
        } else if (gPort.kind != kWindowImage) {
            ClipCurrentPen();
        }
    }
    void DGetClip(Rect* out) override { *out = gPort.clip; }

    void DSetOrigin(PackedPoint packed) override {
        const Point origin = UnpackPoint(packed);
        // The result is ignored on purpose: unlike a pen move, a new origin is both recorded and
        // put into force at once.
        Recorded(42, int32_t{origin.h}, int32_t{origin.v});
        gPort.originH = origin.h;
        gPort.originV = origin.v;
    }
    void DGetOrigin(Point* out) override {
        if (Given(out)) *out = {static_cast<int16_t>(gPort.originV), static_cast<int16_t>(gPort.originH)};
    }
    void DSetBaseOrigin(PackedPoint packed) override {
        const Point origin = UnpackPoint(packed);
        gPort.baseOriginH = origin.h;
        gPort.baseOriginV = origin.v;
    }
    void DGetBaseOrigin(Point* out) override {
        if (Given(out)) *out = {static_cast<int16_t>(gPort.baseOriginV), static_cast<int16_t>(gPort.baseOriginH)};
    }

    void DGetPenLoc(Point* out) override {
        if (Given(out)) Point32ToPoint(&gPenLoc, out);
    }
    void DMove(int32_t dh, int32_t dv) override {
        if (!Recorded(5, dh, dv)) gPenLoc = Moved(gPenLoc, dh, dv);
    }
    void DMoveTo(int32_t h, int32_t v) override {
        if (!Recorded(6, h, v)) gPenLoc = {v, h};
    }
    // The pen moves to the pixel even when it is hidden and nothing is drawn.
    void DSetPixel(int32_t h, int32_t v) override {
        if (Recorded(4, h, v)) return;
        gPenLoc = {v, h};
        const XPoint p = ToX(gPenLoc);
        if (GC gc = VisibleGC()) XDrawPoint(gDisplay, gPort.drawable, gc, p.x, p.y);
    }
    void DLine(int32_t dh, int32_t dv) override {
        if (!Recorded(7, dh, dv)) LineTo(Moved(gPenLoc, dh, dv));
    }
    void DLineTo(int32_t h, int32_t v) override {
        if (!Recorded(8, h, v)) LineTo({v, h});
    }
    void DMHLine(int32_t dh, int32_t dv, int32_t verticalFirst) override {
        const Point32 end = Moved(gPenLoc, dh, dv);
        DMHLineTo(end.h, end.v, verticalFirst);
    }
    // Goes to the end by one horizontal and one vertical line. From h 10, v 20 to h 50, v 80, the
    // corner is at h 10, v 80 with verticalFirst and at h 50, v 20 without. If the ends already
    // share a row or column, one line is enough.
    void DMHLineTo(int32_t h, int32_t v, int32_t verticalFirst) override {
        if (Recorded(34, h, v, verticalFirst)) return;
        if (h != gPenLoc.h && v != gPenLoc.v) LineTo(verticalFirst ? Point32{v, gPenLoc.h} : Point32{gPenLoc.v, h});
        LineTo({v, h});
    }
    void DPolyLine(const Point* points, int32_t last) override { PolyLine(16, points, last); }
    void DPolyLine32(const Point32* points, int32_t last) override { PolyLine(49, points, last); }
    void DSmoothPolyLine(const Point* points, int32_t last) override {
        if (!SmoothPolyLine(points, last)) DPolyLine(points, last);
    }
    void DSmoothPolyLine32(const Point32* points, int32_t last) override {
        if (!SmoothPolyLine(points, last)) DPolyLine32(points, last);
    }
    void DPaintPoly(const Point* points, int32_t last, int32_t shape) override { PaintPoly(17, points, last, shape); }
    void DPaintPoly32(const Point32* points, int32_t last, int32_t shape) override {
        PaintPoly(50, points, last, shape);
    }

    void DFrameRect(const Rect* r) override {
        // Recording happens inside Drawn, so an empty rectangle still goes into the picture though
        // it is not drawn here.
        if (!Drawn(9, r) || DEmptyRect(r)) return;
        const Rect m = InsetByPen(r);
        if (GC gc = CurrentPenGC()) {
            XDrawRectangle(gDisplay, gPort.drawable, gc, m.left, m.top, Size(m.right - m.left - 1),
                           Size(m.bottom - m.top - 1));
        } else {
            DbgMsg(kDWarn) << "X HostFrameRect with no pen?";
        }
    }
    void DPaintRect(const Rect* r) override {
        if (!Drawn(10, r)) return;
        // Warns when both directions are reversed, but does not stop; the emptiness test on the
        // mapped rectangle below decides whether to fill.
        if (r->right < r->left && r->bottom < r->top) DbgMsg(kDWarn) << "Bad rect in HostPaintRect";
        const Rect m = DMapRectToOS(r);
        GC gc = CurrentPenGC();
        if (gc && !DEmptyRect(&m))
            XFillRectangle(gDisplay, gPort.drawable, gc, m.left, m.top, Size(m.right - m.left), Size(m.bottom - m.top));
    }
    void DFrameRoundRect(const Rect* r, int32_t w, int32_t h) override {
        if (Drawn(24, r, w, h)) FrameRoundRect(*r, w, h);
    }
    void DPaintRoundRect(const Rect* r, int32_t w, int32_t h) override {
        if (Drawn(25, r, w, h)) PaintRoundRect(*r, w, h);
    }
    // Fills with the current pen and then draws the frame in its back colour. Both use a rectangle
    // two pixels shorter at the right and bottom. The picture gets opcode 25 with the unshortened
    // rectangle, as from DPaintRoundRect.
    void DPaintFramedRoundRect(const Rect* r, int32_t w, int32_t h) override {
        if (!Drawn(25, r, w, h)) return;
        const Rect shorter = Shortened(*r, 2);
        PaintRoundRect(shorter, w, h);
        NormPenScope pen(&PenState::back, 0);
        // Asked again because the normal pen is now selected, and the answer from Drawn was about
        // the pen before it.
        if (!IsPenHidden()) FrameRoundRect(shorter, w, h);
    }

    void DFrameOval(const Rect* r) override {
        if (Drawn(11, r)) FrameArc(*r, 0, 360);
    }
    void DPaintOval(const Rect* r) override {
        if (Drawn(12, r)) PaintArc(*r, 0, 360);
    }
    void DPaintFramedOval(const Rect* r) override {
        if (!Drawn(12, r)) return;
        const Rect shorter = Shortened(*r, 4);
        PaintArc(shorter, 0, 360);
        NormPenScope pen(&PenState::back, 0);
        if (!IsPenHidden()) FrameArc(shorter, 0, 360);
    }
    void DFrameArc(const Rect* r, int32_t start, int32_t arc) override {
        if (Drawn(13, r, start, arc)) FrameArc(*r, start, arc);
    }
    void DPaintArc(const Rect* r, int32_t start, int32_t arc) override {
        if (Drawn(14, r, start, arc)) PaintArc(*r, start, arc);
    }
    // Angles 0 to 180 run clockwise from the top, which makes this the right half. It is filled in
    // the back colour first, as the fill would otherwise cover the outline drawn in the fore
    // colour.
    void DPaintHalfOval(const Rect* r) override {
        if (!Drawn(14, r, 0, 180)) return;
        NormPenScope pen(&PenState::back, 0xFFFFFF);
        PaintArc(*r, 0, 180);
        pen.Select(&PenState::fore, 0);
        FrameArc(*r, 0, 180);
        // The straight side that closes the half runs down the middle: from 10 to 31 it is at 10 +
        // 21 / 2 = 20. It must be drawn while the scope still holds the fore colour, and the pen
        // stays at its lower end.
        const int32_t middle = r->left + (r->right - r->left) / 2;
        gPenLoc = {r->top, middle};
        LineTo({r->bottom - 1, middle});
    }

private:
    static bool HasImage() {
        if (!gPort.image) DbgMsg(kDWarn) << " no image";
        return gPort.image != 0;
    }
    static GC VisibleGC() { return IsPenHidden() ? nullptr : CurrentPenGC(); }
    // The pen moves first and whether or not it is visible; the exchange keeps its old place as
    // the start of the line.
    static void LineTo(Point32 end) {
        const Point32 start = std::exchange(gPenLoc, end);
        if (GC gc = VisibleGC()) DrawLine(gc, start, end);
    }
    static Rect Shortened(Rect r, int32_t by) {
        r.bottom = Pinned(r.bottom - by);
        r.right = Pinned(r.right - by);
        return r;
    }
} gScreen;

}  // namespace

DrawProcs& gScreenDrawProcs = gScreen;

void DGetClipRgn(Region region) {
    if (!region) {
        DbgMsg(kDWarn) << "Bad rgn";
    } else if (gPort.clipRegion) {
        // Combining a region with itself gives a copy, so the caller's region is filled in and the
        // port keeps its own.
        DCombineRgn(region, gPort.clipRegion, gPort.clipRegion, 1);
    } else {
        DSetEmptyRgn(region);
    }
}
// Keeps a copy, so the region remains the caller's. The port holds both the exact region and its
// bounding box in clip, and both must be up to date before the pen or the picture is told.
void DSetClipRgn(Region region) {
    if (!Given(region)) return;
    if (!gPort.image) {
        DbgMsg(kDWarn) << " no image";
        return;
    }
    if (!gPort.clipRegion) gPort.clipRegion = DRectRgn(nullptr);
    DCombineRgn(gPort.clipRegion, region, region, 1);
    DGetRgnBox(region, &gPort.clip);
    if (gPort.kind == kWindowImage) {
        // Called directly because the screen's DClipChanged does nothing for a window.
        ClipCurrentPen();
    } else {
        DClipChanged();
    }
}

// Draws each point as a few upright bars.
static void PrintPoints(const uint8_t* pattern, int32_t count, const Point* points) {
    for (int column = 0; column < 5; column++) {
        for (int row = 0, end; row < 5; row = end + 1) {
            // Finds the end of a run of set bits, so that neighbours become one bar. For 0xD8 the
            // runs are rows 0 to 1 and 3 to 4, giving two bars; a clear bit gives an empty run and
            // no bar.
            for (end = row; end < 5 && pattern[column] & 0x80 >> end;) end++;
            for (int32_t i = 0; end > row && i < count; i++) {
                // The 5 by 5 pattern is centred on the point, so columns and rows 0 to 4 lie at
                // offsets -2 to 2.
                const int32_t left = points[i].h + column - 2, top = points[i].v - 2;
                const Rect bar = {Pinned(top + row), Pinned(left), Pinned(top + end), Pinned(left + 1)};
                DPaintRect(&bar);
            }
        }
    }
    DMoveTo(points[count - 1].h, points[count - 1].v);
}
// bounds must be given and is recorded, but it does not limit the drawing here. The pen ends at
// the last point.
void DPolyPattern(const uint8_t* pattern, int32_t count, const Point* points, const Rect* bounds) {
    if (Recorded(35, pattern, count, points, bounds)) return;
    if (!pattern || !points || !bounds) {
        DbgMsg(kDWarn) << "Invalid arguments to dpolypattern";
        return;
    }
    if (count < 1) return;
    if (gPort.kind == kPrintPageImage) return PrintPoints(pattern, count, points);
    gPenLoc = {points[count - 1].v, points[count - 1].h};
    GC gc = IsPenHidden() ? nullptr : CurrentPenGC();
    if (!gc) return;
    // Sends one request for each set bit, with all points moved by that bit's offset. Bit 7 is
    // column 1, row 2, and so lies one pixel left of the point in the same row.
    for (int bit = 0; bit < 25; bit++) {
        const int column = bit / 5, row = bit % 5;
        if (!(pattern[column] & 0x80 >> row)) continue;
        // Mapped afresh for each bit, because the loop below writes the shifted points over the
        // mapped ones.
        XPoint* mapped = MapPoints(points, size_t(count));
        if (!mapped) return;
        for (int32_t i = 0; i < count; i++)
            mapped[i] = {Pinned(mapped[i].x + column - 2), Pinned(mapped[i].y + row - 2)};
        XDrawPoints(gDisplay, gPort.drawable, gc, mapped, count, CoordModeOrigin);
    }
}

// Makes the region the clip of the pen's GC and then fills a rectangle from its bounding box, so
// that just the pixels of the region are touched.
void DPaintRgn(Region region) {
    if (!Given(region) || Recorded(27, region) || IsPenHidden()) return;
    int32_t width;
    GC gc = CurrentPenGC(&width);
    Region mapped = gc ? DMapRegionToOS(region) : nullptr;
    if (!mapped) return;
    const bool isWindow = gPort.kind == kWindowImage;  // the clip of a window is in X coordinates
    const Region seen = isWindow ? gPort.windowClip : gPort.clipRegion ? DMapRegionToOS(gPort.clipRegion) : nullptr;
    // XSetRegion replaces the clip that the GC had, so the port's own clip must first be cut into
    // the region or the fill would go beyond it.
    if (seen) DCombineRgn(mapped, mapped, seen, 0);
    // The window's clip belongs to the port and must stay, while the other one is a mapped copy
    // made above.
    if (seen && !isWindow) DDestroyRgn(seen);
    XSetRegion(gDisplay, gc, mapped);
    Rect box;
    DGetRgnBox(mapped, &box);
    const int32_t d = width / 2;
    XFillRectangle(gDisplay, gPort.drawable, gc, box.left + d, box.top + d, Size(box.right - box.left - d),
                   Size(box.bottom - box.top - d));
    DDestroyRgn(mapped);
    // The GC is used again for later drawing, so its usual clip has to be put back. The region can
    // go before that, since XSetRegion does not keep it.
    DSetGCClip(gc);
}
void DFrameRgn(Region region) {
    if (!Given(region) || Recorded(26, region) || IsPenHidden()) return;
    Region edge = DRectRgn(nullptr);
    if (!edge) return;
    // Works on a copy because DInsetRgn changes its argument and the region is the caller's.
    DCombineRgn(edge, region, region, 1);
    DInsetRgn(edge, 1, 1);
    // Taking the inset region away from the whole leaves a rim one pixel wide. DPaintRgn then
    // paints it without a second record, since this point is not reached while recording.
    DCombineRgn(edge, region, edge, 2);
    DPaintRgn(edge);
    DDestroyRgn(edge);
}
