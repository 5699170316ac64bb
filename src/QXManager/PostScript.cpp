// Drawing on pages: shapes, lines and pens become PostScript. A pen's colour, dashes and width are written only when
// they differ from those that the page has already.
#include <algorithm>
#include <cmath>
#include <cstring>
#include <iterator>

#include "QXManager/Colors.h"
#include "QXManager/DrawProcs.h"
#include "QXManager/ImagesPriv.h"
#include "QXManager/Pens.h"
#include "QXManager/PostScriptPriv.h"
#include "mgcore/DebugStream.h"

namespace {

constexpr uint32_t kWhite = 0xFFFFFF;

// The pen's place in port coordinates. It is kept here, not on the page, since each line is
// written as a path of its own with its own start.
Point32 gPenLoc;

bool Given(const void* argument) {
    if (argument) return true;
    DbgMsg(kDWarn) << "bad parameter";
    return false;
}

// The normal pen, number 1, is one wide, and so is a pen whose state can't be read. Other pens may
// answer 0.
int32_t PenWidth() {
    PenState state = {};
    PenSel current;
    DSavePen(&current);
    if (current.pen == 1 || DGetPenState(kCurrentPen, kPenWidth, &state)) return 1;
    return state.width;
}

// --- Pens

void WriteColorArray(std::string* out, uint32_t color, const char* end) {
    DResolveColor(&color);
    char text[40];
    // Hundredths, rounded down: 255 gives 100 and 128 gives 50, so 0xFF8000 is written as [1.00
    // 0.50 0.00].
    const auto part = [=](int shift) { return (color >> shift & 0xFF) * 100 / 255; };
    // Writes exactly four characters for values from 0 to 100.
    const auto digits = [](uint32_t hundredths, char* to) {
        *to++ = char('0' + hundredths / 100);
        *to++ = '.';
        *to++ = char('0' + hundredths / 10 % 10);
        *to++ = char('0' + hundredths % 10);
        return to;
    };
    char* next = text;
    *next++ = '[';
    next = digits(part(16), next);
    *next++ = ' ';
    next = digits(part(8), next);
    *next++ = ' ';
    next = digits(part(0), next);
    *next++ = ']';
    out->append(text, size_t(next - text)).append(end);
}

std::string PatternText(const PenState& pen, bool transparent) {
    static constexpr struct {
        const char* name;
        uint8_t bytes[8];
    } kNamed[] = {
        {"graypatd", {0xAA, 0x55, 0xAA, 0x55, 0xAA, 0x55, 0xAA, 0x55}},
        {"ltgraypatd", {0x88, 0x22, 0x88, 0x22, 0x88, 0x22, 0x88, 0x22}},
        {"dkgraypatd", {0x77, 0xDD, 0x77, 0xDD, 0x77, 0xDD, 0x77, 0xDD}},
        {"diag44patd", {0xF0, 0xE1, 0xC3, 0x87, 0x0F, 0x1E, 0x3C, 0x78}},
        {"diag22patd", {0xCC, 0x99, 0x33, 0x66, 0xCC, 0x99, 0x33, 0x66}},
        {"diag53patd", {0xF1, 0xE3, 0xC7, 0x8F, 0x1F, 0x3E, 0x7C, 0xF8}},
        {"diagX53patd", {0x09, 0x12, 0x24, 0x48, 0x90, 0x21, 0x42, 0x84}},
        {"selectpatd", {0x33, 0x55, 0xAA, 0xCC, 0x33, 0x55, 0xAA, 0xCC}},
    };
    std::string text;
    WriteColorArray(&text, pen.fore, "");
    WriteColorArray(&text, pen.back, " ");
    text += transparent ? "false " : "true ";
    // All eight rows must match. The same checkerboard starting with 0x55 has no name and is
    // written as <55AA55AA55AA55AA>.
    for (const auto& named : kNamed)
        if (!memcmp(named.bytes, pen.pattern, sizeof named.bytes)) return text += named.name;
    text += '<';
    for (const uint8_t byte : pen.pattern)
        for (const int digit : {byte >> 4, byte & 15}) text += "0123456789ABCDEF"[digit];
    return text += '>';
}

// Each letter stands for a length, drawn and skipped in turn: c is 1, d 3, e 4 and f 2, times the
// scale. With scale 1, style 3 gives "[1 3 4 3] 0 setdash". An empty array makes a solid line.
// Unknown styles write nothing.
void WriteDashes(uint32_t style) {
    static constexpr const char* kLengths[] = {"", "ee", "fc", "cded", "cdcded"};
    if (style >= std::size(kLengths)) return;
    const float k = PSLineWidthScale();
    const auto length = [k](char code) {
        const float parts = code == 'c' ? 1 : code == 'd' ? 3 : code == 'e' ? 4 : 2;
        // Rounded up, so that a small scale never makes a length 0: with 0.3, c is still 1.
        return static_cast<int32_t>(std::ceil(parts * k));
    };
    gPSText << '[';
    for (const char* code = kLengths[style]; *code; code++) {
        if (code != kLengths[style]) gPSText << ' ';
        gPSText << length(*code);
    }
    // Dashes get butt caps, because round ones would reach into the gaps. Solid lines get round
    // caps.
    gPSText << "] 0 setdash " << (style ? "0 setlinecap " : "1 setlinecap ");
}

// Writes what differs from the pen that the page has.
void WritePen(uint32_t color, uint32_t dashes, int32_t tenthsOfWidth) {
    // Resolved before the comparison, as gPS.color holds the resolved colour that was written
    // last.
    DResolveColor(&color);
    // hasPen is false when the pen of the page is unknown, as after grestore. Then everything is
    // written.
    const bool all = !gPS.hasPen;
    const bool newColor = all || gPS.color != color, newDashes = all || gPS.dashes != dashes;
    const bool newWidth = all || gPS.tenthsOfWidth != tenthsOfWidth;
    if (newColor) gPSText << PSColorOperator(color);
    if (newDashes) WriteDashes(dashes);
    if (newWidth) gPSText.Fixed(tenthsOfWidth / 10.0, 1) << " setlinewidth ";
    if (newColor || newDashes || newWidth) gPSText << '\n';
    gPS.hasPen = true;
    gPS.color = color;
    gPS.dashes = dashes;
    gPS.tenthsOfWidth = tenthsOfWidth;
}
int32_t TenthsOfWidth(int32_t width) {
    constexpr int32_t kThinLine = 2;  // the same at any resolution
    // With scale 1, width 3 gives 30 and is written as 3.0. Width 0 gives 2, a line of 0.2.
    return width ? static_cast<int32_t>(std::lround(width * 10 * PSLineWidthScale())) : kThinLine;
}

// --- Shapes

struct Edges {
    double left, top, right, bottom;
};
// PostScript strokes to both sides of the path. Moving the path in by half the pen keeps a frame
// inside its rectangle: from 10 to 20 with width 2, the path runs from 11 to 19.
Edges InsetBy(const Rect& r, double inset) {
    return {r.left + inset, r.top + inset, r.right - inset, r.bottom - inset};
}
// Leaves a blank after each number, so that an operator or another number can follow directly.
PSText& Pair(double h, double v, int decimals = 2) {
    gPSText.Fixed(h, decimals) << ' ';
    return gPSText.Fixed(v, decimals) << ' ';
}
PSText& Sides(const Rect& r) {
    return gPSText << r.left << ' ' << r.top << ' ' << r.right << ' ' << r.bottom << ' ';
}
// Fills the whole rectangle, so other shapes must set a clip before it.
void FillPattern(const Rect& r) {
    Sides(r) << gPS.pattern << " fillpat";
}

// Draws clockwise from the left side, below the top left corner: a curve for each corner and a
// line between each two. A patterned fill uses the outline as a clip and fills the rectangle
// through it.
void RoundRect(const Rect& r, int32_t ovalWidth, int32_t ovalHeight, bool fill) {
    PSUpdateClip();
    const auto [left, top, right, bottom] = InsetBy(r, fill ? 0.5 : PenWidth() / 2.0);
    // The ovals can't be larger than the rectangle or smaller than 0, or the corners would cross.
    const double w = std::max(std::min(double(ovalWidth), std::trunc(right - left)), 0.0);
    const double h = std::max(std::min(double(ovalHeight), std::trunc(bottom - top)), 0.0);
    // rh and rv are where a corner ends, dh and dv where its control points lie, measured from the
    // sides. An oval width of 20 gives 10 and 4, close to a quarter of an ellipse.
    const double rh = w / 2, rv = h / 2, dh = w / 5, dv = h / 5;
    const bool patterned = fill && !gPS.pattern.empty();
    // A clip can only be undone by grestore, so each patterned shape stands between gsave and
    // grestore.
    if (patterned) gPSText << "gsave ";
    gPSText << "newpath ";
    Pair(left, top + rv) << "moveto\n";
    // Takes the two control points and the end; the curve starts where the path has got to.
    const auto corner = [](double h1, double v1, double h2, double v2, double h3, double v3) {
        Pair(h1, v1);
        Pair(h2, v2);
        Pair(h3, v3) << "curveto";
    };
    // The blank is written first, inside the argument, because "curveto" before it ends without
    // one.
    const auto lineTo = [](double toH, double toV) { Pair((gPSText << ' ', toH), toV) << "lineto\n"; };
    corner(left, top + dv, left + dh, top, left + rh, top);
    lineTo(right - rh, top);
    corner(right - dh, top, right, top + dv, right, top + rv);
    lineTo(right, bottom - rv);
    corner(right, bottom - dv, right - dh, bottom, right - rh, bottom);
    lineTo(left + rh, bottom);
    corner(left + dh, bottom, left, bottom - dv, left, bottom - rv);
    if (patterned) {
        gPSText << "\nclosepath clip ";
        FillPattern(r);
        gPSText << " grestore\n";
    } else {
        gPSText << (fill ? "\nclosepath fill\n" : "\nclosepath stroke\n");
    }
}

// Centre and radii of the oval in a rectangle. For frames they belong to the middle of the pen:
// from 0 to 10 with width 2, the centre is 5 and the radius 4.
struct Ellipse {
    Ellipse(const Rect& r, bool fill) {
        const auto [left, top, right, bottom] = InsetBy(r, fill ? 0 : PenWidth() / 2.0);
        radiusH = (right - left) / 2;
        radiusV = (bottom - top) / 2;
        h = left + radiusH;
        v = top + radiusV;
    }
    double h, v, radiusH, radiusV;
};

// Writes centre, radii and the angles 0 to 360 as operands of the page's procedures. Only fills
// take the pattern; a frame is drawn in the pen's colour.
void Oval(const Rect& r, bool fill) {
    PSUpdateClip();
    const Ellipse oval(r, fill);
    const bool patterned = fill && !gPS.pattern.empty();
    if (patterned) gPSText << "gsave ";
    Pair(oval.h, oval.v);
    Pair(oval.radiusH, oval.radiusV) << "0 360 ";
    if (patterned) {
        gPSText << "ovalClip\n";
        FillPattern(r);
        gPSText << " grestore\n";
    } else {
        gPSText << (fill ? "ovalFill\n" : "arcStroke\n");
    }
}

void Arc(const Rect& r, int32_t start, int32_t arc, bool fill) {
    PSUpdateClip();
    const Ellipse oval(r, fill);
    // Unlike ovals and round rectangles, framed arcs take the pattern too.
    const bool patterned = !gPS.pattern.empty();
    // Angles are counted from the top here, but from the right in PostScript: start 0 with arc 90
    // becomes -90 to 0. The sums wrap around rather than overflow.
    const int32_t from = int32_t(uint32_t(start) - 90), to = int32_t(uint32_t(from) + uint32_t(arc));
    if (patterned) gPSText << "gsave ";
    // A filling procedure finds the centre on the stack twice.
    Pair(oval.h, oval.v) << (fill ? "2 copy " : "");
    Pair(oval.radiusH, oval.radiusV) << from << ' ' << to << ' ';
    if (!patterned) {
        // A negative arc runs the other way, which needs arcn: arc would go on to the end angle
        // the long way round.
        gPSText << (arc < 0 ? "arcn" : "arc") << (fill ? "Fill\n" : "Stroke\n");
        return;
    }
    if (fill) {
        gPSText << (arc < 0 ? "arcnFillClip\n" : "arcFillClip\n");
    } else {
        // A pattern can't be stroked, so the clip is made from the stroke's area, for which half
        // the pen's width and the direction are passed.
        gPSText.Fixed(PenWidth() / 2.0, 2) << (arc < 0 ? " true arcStrokeClip\n" : " false arcStrokeClip\n");
    }
    FillPattern(r);
    gPSText << "\ngrestore\n";
}

// --- Lines

void LineTo(Point32 end) {
    const Point32 start = gPenLoc;
    // The pen moves even when it is hidden; only the drawing is left out.
    gPenLoc = end;
    if (IsPenHidden()) return;
    PSUpdateClip();
    const bool isSlanted = start.h != end.h && start.v != end.v;  // then it is solid, as the lines of polygons are
    if (!gPS.pattern.empty() && !isSlanted) {  // draws a bar as wide as the pen: the pattern needs an area to fill
        // From 10,20 to 30,20 with width 3, the bar runs from 9,19 to 32,22: it extends past the
        // ends by the pen, as the line itself would.
        const int32_t width = std::max(PenWidth(), 1), h = std::min(start.h, end.h) - width / 2,
                      v = std::min(start.v, end.v) - width / 2;
        gPSText << h << ' ' << v << ' ' << h + std::abs(end.h - start.h) + width << ' '
                << v + std::abs(end.v - start.v) + width << ' ' << gPS.pattern << " fillpat\n";
        return;
    }
    // Odd widths are moved by half a unit, so that the edges fall on whole ones: width 1 at 10
    // covers 10 to 11, and width 2 without the shift covers 9 to 11.
    const double half = PenWidth() % 2 * 0.5;
    gPSText << "newpath ";
    Pair(start.h + half, start.v + half, 1) << "moveto ";
    Pair(end.h + half, end.v + half, 1) << "lineto stroke\n";
}

// True when p can be left out of a horizontal or vertical run. A line that turns back keeps its
// turning point: of 0, 9, 5 the 9 isn't between the others.
bool LiesBetween(Point32 p, Point32 before, Point32 after) {
    const auto within = [](int32_t x, int32_t a, int32_t b) { return x >= std::min(a, b) && x <= std::max(a, b); };
    return (before.h == p.h && p.h == after.h && within(p.v, before.v, after.v)) ||
           (before.v == p.v && p.v == after.v && within(p.h, before.h, after.h));
}

// Writes the first point, then an array with a small array for each further point that is needed,
// then the procedure. `last` is the index of the last point, so there is one point more. Points
// and Point32s both work, since coordinates are taken by name.
template <class P>
void Poly(const P* points, int32_t last, bool fill) {
    const auto at = [points](int32_t i) { return Point32{points[i].v, points[i].h}; };
    // A single line goes through LineTo, which can draw it with a pattern. This moves gPenLoc,
    // which is why PaintPoly restores it.
    if (last == 1) {
        gPenLoc = at(0);
        return LineTo(at(1));
    }
    PSUpdateClip();
    constexpr int kLongestLine = 220;
    const bool patterned = fill && !gPS.pattern.empty();
    if (patterned) gPSText << "gsave ";
    Point32 written = at(0);
    gPSText << written.h << ' ' << written.v << '[';
    int length = 0;
    for (int32_t i = 1; i <= last; i++) {
        const Point32 p = at(i);
        // Compared with the last point written, not the one before, so a long straight run shrinks
        // to its ends. The last point is always written, and the test for it also keeps i + 1
        // within the array.
        if (i < last && LiesBetween(p, written, at(i + 1))) continue;
        // One point takes at most 26 characters: a line break, two brackets, a blank and two
        // numbers of up to 11. Took then tells the text where the point ended.
        char* const start = gPSText.Room(60);
        char* to = start;
        // Breaks the text between points once a line has passed the limit, so lines can be
        // somewhat longer than that.
        if (length > kLongestLine) *to++ = '\n';
        if (length > kLongestLine) length = 0;
        *to++ = '[';
        to = PSText::AddNumber(to, p.h);
        *to++ = ' ';
        to = PSText::AddNumber(to, p.v);
        *to++ = ']';
        gPSText.Took(to);
        length += int(to - start);
        written = p;
    }
    if (!patterned) {
        gPSText << (fill ? "] paintPoly\n" : "] polyLine\n");
        return;
    }
    // Starts inside out, so that the first point sets all four sides.
    Rect32 box = {INT32_MAX, INT32_MAX, INT32_MIN, INT32_MIN};
    for (int32_t i = 0; i <= last; i++) {
        const Point32 p = at(i);
        box = {std::min(box.top, p.v), std::min(box.left, p.h), std::max(box.bottom, p.v), std::max(box.right, p.h)};
    }
    gPSText << "] clipPoly\n"
            << box.left << ' ' << box.top << ' ' << box.right << ' ' << box.bottom << ' ' << gPS.pattern
            << " fillpat grestore\n";
}
template <class P>
void PolyLine(const P* points, int32_t last) {
    if (!Given(points) || last < 1) return;
    constexpr int32_t kLongestArray = 65535;  // longest array that printers take
    // Neighbouring pieces share a point, so the line has no gap: with last 70000 the first piece
    // goes from 0 to 65535, the second from there on for 4465 more.
    for (int32_t from = 0; from < last && !IsPenHidden(); from += kLongestArray)
        Poly(points + from, std::min(last - from, kLongestArray), false);
    // The pen ends at the last point even if it is hidden and nothing was drawn.
    gPenLoc = {points[last].v, points[last].h};
}
template <class P>
void PaintPoly(const P* points, int32_t last) {
    if (!Given(points) || last < 1 || IsPenHidden()) return;
    // Painting leaves the pen where it was, unlike PolyLine.
    const Point32 loc = gPenLoc;
    Poly(points, last, true);
    gPenLoc = loc;
}

// Turns drawing calls into text in gPSText. What the page has already, its pen and clip, is
// remembered in gPS, and origin, clip and depth come from gPort. So text that changes the graphics
// state must be matched by a change in gPS, or later calls will leave out something that the page
// needs.
class PostScriptDrawProcs final : public DrawProcs {
public:
    void DSelectNormPen(uint32_t color, uint32_t bwColor) override {
        NoteNormPen(color, bwColor);
        gPS.pattern.clear();
        // With kNoColor the pen is noted but the page keeps its own. The normal pen is solid, one
        // wide and without a pattern.
        if (color != kNoColor) WritePen(DIsBW() ? bwColor : color, 0, TenthsOfWidth(1));
    }
    void DSelectPen(int32_t pen, uint32_t bwFore, uint32_t bwBack) override {
        PenSel current;
        DSavePen(&current);
        // The normal pen has only a colour, so selecting the current pen again goes the simpler
        // way.
        if (pen == kCurrentPen && current.pen == 1) return DSelectNormPen(current.color, current.color);
        PenState state = {};
        // NotePen has to come first: the state is then read from the current pen.
        if (!NotePen(pen, bwFore, bwBack) || DGetPenState(kCurrentPen, kPenAll, &state)) {
            DbgMsg(kDWarnInternal) << "";
            // The page may have any pen now, so the next WritePen writes all of it.
            gPS.hasPen = false;
            return;
        }
        // Eight full rows show the fore colour alone, for which an empty pattern stands. The
        // shapes then use plain fill.
        const bool solid = std::all_of(state.pattern, std::end(state.pattern), [](uint8_t row) { return row == 0xFF; });
        gPS.pattern = solid ? std::string() : PatternText(state, IsPenTransparent());
        WritePen(state.fore, state.style, TenthsOfWidth(state.width));
    }

    void DSetPixel(int32_t h, int32_t v) override {
        gPenLoc = {v, h};
        if (IsPenHidden()) return;
        PSUpdateClip();
        // Strokes a tiny square around the pixel's middle, for h 10 from 10.48 to 10.52, so that
        // the pen's width makes the dot.
        gPSText << h << ".48 " << v << ".48 " << h << ".52 " << v << ".52 rect stroke  %SetPixel\n";
    }
    void DMove(int32_t dh, int32_t dv) override { gPenLoc = Moved(dh, dv); }
    void DMoveTo(int32_t h, int32_t v) override { gPenLoc = {v, h}; }
    void DLine(int32_t dh, int32_t dv) override { LineTo(Moved(dh, dv)); }
    void DLineTo(int32_t h, int32_t v) override { LineTo({v, h}); }
    void DMHLine(int32_t dh, int32_t dv, int32_t verticalFirst) override {
        const Point32 end = Moved(dh, dv);
        DMHLineTo(end.h, end.v, verticalFirst);
    }
    void DMHLineTo(int32_t h, int32_t v, int32_t verticalFirst) override {
        // Goes by way of a corner unless the points share a row or column. From 0,0 to 5,8 with
        // the vertical part first, it draws to 0,8 and then to 5,8.
        if (h != gPenLoc.h && v != gPenLoc.v) LineTo(verticalFirst ? Point32{v, gPenLoc.h} : Point32{gPenLoc.v, h});
        LineTo({v, h});
    }
    void DPolyLine(const Point* points, int32_t last) override { PolyLine(points, last); }
    void DPolyLine32(const Point32* points, int32_t last) override { PolyLine(points, last); }
    void DPaintPoly(const Point* points, int32_t last, int32_t) override { PaintPoly(points, last); }
    void DPaintPoly32(const Point32* points, int32_t last, int32_t) override { PaintPoly(points, last); }

    // Strokes in the pen's colour even if it has a pattern, as frames of ovals do.
    void DFrameRect(const Rect* r) override {
        if (!Drawn(r)) return;
        const auto [left, top, right, bottom] = InsetBy(*r, PenWidth() / 2.0);
        Pair(left, top);
        Pair(right, bottom) << "rect stroke\n";
    }
    void DPaintRect(const Rect* r) override {
        if (!Drawn(r)) return;
        if (gPS.pattern.empty()) {
            Sides(*r) << "rect fill\n";
        } else {
            FillPattern(*r);
            gPSText << '\n';
        }
    }
    void DFrameRoundRect(const Rect* r, int32_t w, int32_t h) override {
        if (Drawn(r)) RoundRect(*r, w, h, false);
    }
    void DPaintRoundRect(const Rect* r, int32_t w, int32_t h) override {
        if (Drawn(r)) RoundRect(*r, w, h, true);
    }
    void DPaintFramedRoundRect(const Rect* r, int32_t w, int32_t h) override {
        // The fill comes first, or it would cover the inner part of the frame.
        DPaintRoundRect(r, w, h);
        FrameInBackColor([=, this] { DFrameRoundRect(r, w, h); });
    }
    void DFrameOval(const Rect* r) override {
        if (Drawn(r)) Oval(*r, false);
    }
    void DPaintOval(const Rect* r) override {
        if (Drawn(r)) Oval(*r, true);
    }
    void DPaintFramedOval(const Rect* r) override {
        DPaintOval(r);
        FrameInBackColor([=, this] { DFrameOval(r); });
    }
    // From the top by way of the right side to the bottom: the right half.
    void DPaintHalfOval(const Rect* r) override { DPaintArc(r, 0, 180); }
    void DFrameArc(const Rect* r, int32_t start, int32_t arc) override {
        if (Drawn(r)) Arc(*r, start, arc, false);
    }
    void DPaintArc(const Rect* r, int32_t start, int32_t arc) override {
        if (Drawn(r)) Arc(*r, start, arc, true);
    }

    void DDrawTextInRect(const Rect* r, uint32_t flags, const uint8_t* text, int32_t length, int32_t font,
                         uint64_t colors, uint64_t highlight) override {
        ScreenDrawTextInRect(r, flags, text, length, font, colors, highlight);
    }
    void DDrawTextRec(TextRecord* text, int32_t barStyle) override { ScreenDrawTextRec(text, barStyle); }
    void DDrawImage(int32_t image, const Rect* source, const Rect* destination, uint64_t colors, uint64_t bwColors,
                    int32_t mask) override {
        IScreenDrawImage(image, source, destination, colors, bwColors, mask);
    }
    void DDrawPixels(const PixelBlock& block, const uint8_t* mask, bool alpha, const Rect* destination, uint32_t fore,
                     uint32_t back, KeptPixmap*) override {
        // The whole block is copied, with the mask passed as a block of one bit and the same size.
        // The records for kept pixmaps aren't used, since no host pixmap is made here.
        const PixelArea all = {0, 0, block.width, block.height};
        PSCopyImage(block, all, {mask, block.width, block.height, 1}, all, alpha, *destination,
                    IColorForDisplay(fore, 0, true), IColorForDisplay(back, kWhite, false));
    }
    void DHiliteRect(const Rect*, uint64_t, uint64_t) override {}

    // Between these two calls, coordinates have another size.
    void DBeginResolution(int32_t horizontal, int32_t vertical) override {
        // A page has 72 units to the inch, so at 300 each coordinate counts for 72 / 300 = 0.24
        // units.
        gPSText << "gsave 72 " << horizontal << " div 72 " << vertical << " div scale % set res\n";
        PenSel pen;
        DSavePen(&pen);
        // Saved here since grestore will bring back the page's old state, and gPS and gPort must
        // then agree with it again. Scopes can be nested.
        gPS.scopes.push_back({gPS.hasClip, gPS.clip, pen, gPort.originH, gPort.originV});
        WriteOutPenAgain();
    }
    void DEndResolution() override {
        // An end without a beginning writes nothing, so that gsave and grestore stay balanced.
        if (gPS.scopes.empty()) return;
        // A copy, because pop_back destroys the entry.
        const PSState::Scope outer = gPS.scopes.back();
        gPS.scopes.pop_back();
        gPSText << "grestore % restore res\n";
        gPort.originH = outer.originH;
        gPort.originV = outer.originV;
        gPS.hasClip = outer.hasClip;
        gPS.clip = outer.clip;
        // What the page has after grestore isn't compared: the pen is selected again and written
        // in full.
        gPS.hasPen = false;
        DRestorePen(&outer.pen);
        WriteOutPenAgain();
    }

    // Nothing to do: PSUpdateClip compares the clips before each shape.
    void DClipChanged() override {}
    void DGetClip(Rect* out) override { *out = gPort.clip; }
    int32_t DGetDrawableRect(Rect* out) override { return *out = gPort.bounds, 1; }
    void DSetOrigin(PackedPoint packed) override {
        const Point origin = UnpackPoint(packed);
        const int32_t dh = gPort.originH - origin.h, dv = gPort.originV - origin.v;
        if (dh || dv) {
            // The page moves by the difference from the old origin: from 0 to 10 it writes "-10 0
            // translate".
            gPSText << dh << ' ' << dv << " translate   % DSetOrigin(" << origin.h << ", " << origin.v << ")\n";
            // The clip on the page stays in place, so its numbers change the other way: with the
            // new origin 10, a left edge of 0 becomes 10.
            DOffsetRect(&gPS.clip, -dh, -dv);
        }
        gPort.originH = origin.h;
        gPort.originV = origin.v;
    }
    void DGetOrigin(Point* out) override {
        if (Given(out)) *out = {int16_t(gPort.originV), int16_t(gPort.originH)};
    }
    // Only noted; it moves nothing on the page.
    void DSetBaseOrigin(PackedPoint packed) override {
        const Point origin = UnpackPoint(packed);
        gPort.baseOriginH = origin.h;
        gPort.baseOriginV = origin.v;
    }
    void DGetBaseOrigin(Point* out) override {
        if (Given(out)) *out = {int16_t(gPort.baseOriginV), int16_t(gPort.baseOriginH)};
    }
    void DGetPenLoc(Point* out) override {
        if (Given(out)) Point32ToPoint(&gPenLoc, out);
    }
    int32_t DGetDepth() override { return gPort.depth; }
    int32_t DIsBW() override { return gPort.depth == 1; }
    int32_t DDrawsPixels() override { return 0; }
    void DFlush() override {}

private:
    // Wraps around instead of overflowing. Point32 has v first.
    static Point32 Moved(int32_t dh, int32_t dv) {
        return {int32_t(uint32_t(gPenLoc.v) + uint32_t(dv)), int32_t(uint32_t(gPenLoc.h) + uint32_t(dh))};
    }
    // To be asked before each shape in a rectangle: besides testing whether there is anything to
    // draw, it brings the page's clip up to date.
    static bool Drawn(const Rect* r) {
        if (!Given(r) || IsPenHidden() || DEmptyRect(r)) return false;
        PSUpdateClip();
        return true;
    }
    template <class F>
    void FrameInBackColor(F frame) {
        PenState state = {};
        // Read before the normal pen is selected, which would replace the state. Without a back
        // colour there is no frame.
        if (DGetPenState(kCurrentPen, kPenBack, &state)) return;
        const PenScope pen;
        DSelectNormPen(state.back, 0);
        frame();
    }
    void WriteOutPenAgain() {  // the new graphics state needs the pen again, since widths differ
        // Makes WritePen write colour, dashes and width even if they are the same as before.
        gPS.hasPen = false;
        PenSel current;
        DSavePen(&current);
        if (current.pen == 1) return DSelectNormPen(current.color, current.color);
        PenState state = {};
        // With no pen selected nothing is written, and the next selection writes it in full.
        if (current.pen && !DGetPenState(kCurrentPen, kPenFore | kPenBack, &state))
            DSelectPen(kCurrentPen, state.fore, state.back);
    }
} gPostScript;

}  // namespace

DrawProcs& gPSDrawProcs = gPostScript;

std::string PSColorOperator(uint32_t color) {
    DResolveColor(&color);
    // Black and white, the commonest colours, get the shorter operator.
    if (!color) return "0 setgray ";
    if (color == kWhite) return "1 setgray ";
    std::string text;
    for (const int shift : {16, 8, 0}) {
        // 255 gives 10000 and 128 gives 5020, written as 1.0000 and 0.5020.
        const uint32_t parts = ((color >> shift & 0xFF) * 10000 * 2 + 255) / 510;  // in ten-thousandths, rounded
        // Adding 10000 keeps the leading zeros: 39 becomes 10039, of which "0039" is used.
        const std::string digits = std::to_string(10000 + parts % 10000);
        text += char('0' + parts / 10000);
        text += '.';
        text += digits.substr(1) + ' ';
    }
    return text + "setrgbcolor ";
}

// Brings the page's clip to that of the port. It has to be called before the text of a shape, as
// it ends up in the same stream, and it writes nothing when the clip is the same.
void PSUpdateClip() {
    const Rect& wanted = gPort.clip;
    const Rect& now = gPS.clip;
    if (gPS.hasClip && DEqualRect(&wanted, &now)) return;
    // The clip operator can only make the clip smaller. A rectangle inside the present one can be
    // added directly; for others initclip must first undo it.
    const bool isInside = gPS.hasClip && wanted.left >= now.left && wanted.top >= now.top &&
                          wanted.right <= now.right && wanted.bottom <= now.bottom;
    if (!isInside) gPSText << "initclip ";
    gPS.hasClip = true;
    gPS.clip = wanted;
    if (DEmptyRect(&wanted)) {  // as a path, it would let through all that touches it
        gPSText << "newpath clip\n";
        return;
    }
    int32_t horizontal, vertical;
    IGetResolution(&vertical, &horizontal, kPresentResolution);
    // From 72 units to the inch to those of the present resolution: at 300, an edge at 36 becomes
    // 150.
    const auto scaled = [](int32_t edge, int32_t resolution) { return edge * resolution / 72; };
    gPSText << scaled(wanted.left, horizontal) << ' ' << scaled(wanted.top, vertical) << ' '
            << scaled(wanted.right, horizontal) << ' ' << scaled(wanted.bottom, vertical) << " rect clip\n";
}
