/*
 * Draws into a small pixmap through the drawing calls, reads the pixels back from the X server and
 * compares them with sets built by hand. Most tests follow one path: set the pen, clip or origin
 * in the global port, draw, take the set of pixels in one color, and clear before the next shape.
 * Points and pixels are held vertical first, while DMoveTo and DLineTo take the horizontal
 * coordinate first. The last tests open displays of fewer colors, or need no display at all.
 */
#include <cstring>
#include <random>
#include <set>

#include "ConfigFixture.h"
#include "PixmapFixture.h"
#include "QXManager/ColorPixels.h"
#include "QXManager/Shapes.h"
#include "mgcore/MemoryManager.h"

namespace {

constexpr uint32_t kWhite = 0xFFFFFF, kRed = 0xFF0000;
using Pixels = std::set<std::pair<int, int>>;  // v, h

constexpr int kSize = 40;

struct DrawingTest : PixmapFixture<kSize, kSize> {
    // The pixels of a colour, in X coordinates.
    static Pixels Drawn(uint32_t color = 0) {
        Pixels found;
        // The server handles requests in order, so the image holds what was drawn before this
        // call. It is a copy that has to be destroyed here. Bits above the low 24 are masked off
        // before a pixel is compared.
        XImage* image = XGetImage(gDisplay, gPort.drawable, 0, 0, kSize, kSize, AllPlanes, ZPixmap);
        for (int v = 0; v < kSize; v++)
            for (int h = 0; h < kSize; h++)
                if ((XGetPixel(image, h, v) & kWhite) == color) found.insert({v, h});
        XDestroyImage(image);
        return found;
    }
    // Bottom and right are excluded, as in a Rect: Box(3, 2, 4, 9) is row 3, columns 2 to 8.
    static Pixels Box(int top, int left, int bottom, int right) {
        Pixels pixels;
        for (int v = top; v < bottom; v++)
            for (int h = left; h < right; h++) pixels.insert({v, h});
        return pixels;
    }
    // An outline one pixel thick, lying inside the given bounds.
    static Pixels Frame(int top, int left, int bottom, int right) {
        Pixels pixels = Box(top, left, bottom, right);
        for (const auto& inner : Box(top + 1, left + 1, bottom - 1, right - 1)) pixels.erase(inner);
        return pixels;
    }
    static std::pair<int, int> PenLoc() {
        Point p;
        DGetPenLoc(&p);
        return {p.v, p.h};
    }
};

TEST_F(DrawingTest, RectanglesFollowTheOrigin) {
    // An empty rectangle is an ordinary case and is passed over silently; an inverted one or a
    // null pointer draws nothing either but leaves a warning.
    const Rect r = {5, 10, 15, 30}, none = {5, 10, 15, 10}, inverted = {15, 30, 5, 10};
    DPaintRect(&r);
    EXPECT_EQ(Box(5, 10, 15, 30), Drawn());
    Clear();
    // The origin is the point shown at the top left of the port, so the same rectangle now lands 5
    // rows higher and 10 columns further left, at 0, 0.
    DSetOrigin(PackPoint({5, 10}));
    DFrameRect(&r);
    EXPECT_EQ(Frame(0, 0, 10, 20), Drawn());
    Clear();
    DebugCapture capture;
    DPaintRect(&none);
    EXPECT_TRUE(DebugCapture::Messages().empty());
    DPaintRect(&inverted);
    DPaintRect(nullptr);
    EXPECT_TRUE(capture.Has(kDWarn, "Bad rect in HostPaintRect"));
    EXPECT_TRUE(capture.Has(kDWarn, "bad parameter"));
    EXPECT_EQ(Pixels(), Drawn());
}

TEST_F(DrawingTest, LinesMoveThePen) {
    DMoveTo(2, 3);
    // A line includes its end pixel: from column 2 to 8 it covers 7 pixels, which is why the box
    // ends at 9.
    DLineTo(8, 3);
    EXPECT_EQ(Box(3, 2, 4, 9), Drawn());
    EXPECT_EQ(std::pair(3, 8), PenLoc());
    Clear();
    DMoveTo(0, 0);
    // With 1 as the last argument the vertical leg comes first: down column 0 to row 20, then
    // along that row to column 10.
    DMHLineTo(10, 20, 1);
    Pixels corner = Box(0, 0, 21, 1);
    corner.merge(Box(20, 0, 21, 11));
    EXPECT_EQ(corner, Drawn());
    Clear();
    DMoveTo(2, 3);
    DLineTo(2, 3);
    EXPECT_EQ(Box(3, 2, 4, 3), Drawn());
    Clear();
    // The count passed to DPolyLine is the index of the last point, so 2 goes with three points.
    // The line starts at the first of them, not at the pen, and a count of 0 doesn't even move the
    // pen.
    const Point points[] = {{0, 0}, {0, 5}, {5, 5}};
    DMoveTo(1, 1);
    DPolyLine(points, 0);
    EXPECT_EQ(Pixels(), Drawn());
    EXPECT_EQ(std::pair(1, 1), PenLoc());
    DPolyLine(points, 2);
    Pixels bent = Box(0, 0, 1, 6);
    bent.merge(Box(0, 5, 6, 6));
    EXPECT_EQ(bent, Drawn());
    EXPECT_EQ(std::pair(5, 5), PenLoc());
}

TEST_F(DrawingTest, ShapesMayReachFarBeyondThePort) {
    // Coordinates in X requests have 16 bits, so these shapes can't be sent as they are. The line
    // falls 200000 rows over 400000 columns and passes through 0, 0, so in the port it has to be
    // at row h / 2. One pixel for a column is expected, and 0.6 allows for rounding either way.
    DMoveTo(-100000, -50000);
    DLineTo(300000, 150000);
    Pixels line;
    for (int h = 0; h < kSize; h++) line.insert({h / 2, h});
    const Pixels drawn = Drawn();
    EXPECT_EQ(line.size(), drawn.size());
    for (const auto& [v, h] : drawn) EXPECT_NEAR(h / 2.0, v, 0.6) << h;
    Clear();
    const Point32 around[] = {{-90000, -90000}, {-90000, 90000}, {90000, 90000}, {90000, -90000}};
    DPaintPoly32(around, 3, 2);
    EXPECT_EQ(Box(0, 0, kSize, kSize), Drawn());
    Clear();
    // Only the left edge, at column 20, crosses the port; it must stay exactly there when the far
    // corners are brought into range.
    const Point32 half[] = {{-90000, 20}, {-90000, 90000}, {90000, 90000}, {90000, 20}};
    DPaintPoly32(half, 3, 0);
    EXPECT_EQ(Box(0, 20, kSize, kSize), Drawn());
    Clear();
    DMoveTo(5, 7);
    // The vertical leg shows in column 5 from row 7 down, while the horizontal one lies far below
    // the port.
    DMHLineTo(70000, 90000, 1);
    EXPECT_EQ(Box(7, 5, kSize, 6), Drawn());
}

// Whatever a damaged panel says of its size: the server refuses nothing, and nothing is overrun.
TEST_F(DrawingTest, AnyCoordinatesAreHarmless) {
    // Static, so that the handler needs no capture and converts to a plain function pointer. It is
    // set to 0 on entry because it outlives the test.
    static int errors;
    errors = 0;
    const XErrorHandler before = XSetErrorHandler([](Display*, XErrorEvent*) { return ++errors; });
    constexpr int kEdges[] = {INT16_MIN, -32767, -20000, -1, 0, 1, 7, 20, 39, 300, 16383, 32766, INT16_MAX};
    // A fixed seed gives the same sequence in each run, so a failure can be repeated.
    std::mt19937 random(5);
    const auto any = [&] { return int16_t(kEdges[random() % std::size(kEdges)]); };
    const DebugCapture messages;
    for (int i = 0; i < 3000; i++) {
        const Rect r = {any(), any(), any(), any()};
        const int a = any(), b = any();
        const uint32_t flags = uint32_t(random()) & 0xF0FF00;
        if (i % 50 == 0) DSetOrigin(PackPoint({any(), any()}));
        DMoveTo(a, b);
        DLineTo(r.left, r.top);
        DMHLineTo(b, a, i & 1);
        DFrameRect(&r);
        DPaintRect(&r);
        DFrameRoundRect(&r, a, b);
        DPaintRoundRect(&r, a, b);
        DFrameOval(&r);
        DPaintOval(&r);
        DPaintHalfOval(&r);
        DFrameArc(&r, a, b);
        DPaintArc(&r, a, b);
        DInvertRect(&r, 0, 0);
        const Point corners[] = {{any(), any()}, {any(), any()}, {any(), any()}, {any(), any()}};
        DPolyLine(corners, 3);
        DPaintPoly(corners, 3, i % 3);
        DrawRect(&r, 0x808080, 0xFFFFFF, flags, a % 9, 0);
        DrawOval(&r, 0x808080, 0xFFFFFF, flags, a % 9, 0);
        DrawRndRect(&r, 0x808080, 0xFFFFFF, flags, a % 9, 0);
        DrawOblong(&r, 0x808080, 0xFFFFFF, flags, a % 9, 0);
        DrawTri(&r, 0x808080, 0xFFFFFF, flags & ~0xF0000u, kUpShape);
    }
    // Errors arrive some time after the request that caused them. Waiting for the server here
    // brings the late ones to the counting handler before the old one is put back.
    XSync(gDisplay, 0);
    XSetErrorHandler(before);
    EXPECT_EQ(0, errors);
}

TEST_F(DrawingTest, ShapesMayHaveAnyNumberOfPoints) {
    // The message counts 4300000 points although one less is passed, because the argument is the
    // index of the last point.
    std::vector<Point> points(4300000);  // more than a request holds
    for (size_t i = 0; i < points.size(); i++) points[i] = {int16_t(i % 2 * 9), int16_t(i % 3 * 9)};
    DebugCapture capture;
    DPaintPoly(points.data(), int32_t(points.size()) - 1, 2);
    EXPECT_TRUE(capture.Has(kDWarn, "A polygon has too many points for the display: 4300000"));
    points.resize(40000);
    DPolyLine(points.data(), 39999);
    EXPECT_TRUE(Drawn().contains({0, 0}) && Drawn().contains({9, 18}));
    // A triangle whose three corners are repeated thousands of times: 0, 0, then the top right,
    // then the bottom right. Row 2, column 5 lies inside it, above the diagonal.
    std::fill(points.begin(), points.end(), Point{0, 0});
    std::fill(points.begin() + 20000, points.begin() + 30000, Point{0, 10});
    std::fill(points.begin() + 30000, points.end(), Point{10, 10});
    Clear();
    DPaintPoly(points.data(), 39999, 2);
    EXPECT_TRUE(Drawn().contains({2, 5})) << "many points on the same pixel";
}

TEST_F(DrawingTest, PointsAsPatterns) {
    // One byte is one row with the leftmost pixel in the highest bit, so the bits set are at 0, 0,
    // then 2, 2 and 4, 4. The pattern is centered on the point: for 10, 10 it starts at 8, 8. Here
    // the count is the number of points, not the last index.
    const uint8_t pattern[] = {0x80, 0, 0x20, 0, 0x08};  // from the top left to the bottom right
    const Point points[] = {{10, 10}, {20, 30}};
    const Rect bounds = {8, 8, 23, 33};
    DPolyPattern(pattern, 2, points, &bounds);
    EXPECT_EQ((Pixels{{8, 8}, {10, 10}, {12, 12}, {18, 28}, {20, 30}, {22, 32}}), Drawn());
    EXPECT_EQ(std::pair(20, 30), PenLoc());
}

TEST_F(DrawingTest, BoxesInTheColorsOfTheDesktop) {
    const Rect r = {5, 5, 15, 15};
    DDrawStdBox(&r, false);
    EXPECT_EQ(Pixels(), Drawn());
    DDrawStdBox(&r, true);
    EXPECT_EQ(Frame(5, 5, 15, 15), Drawn());
    EXPECT_EQ(Box(6, 6, 14, 14), Drawn(0xCCCCCC));
    DPaintFramedRect(&r, 0x0000FF, kRed);
    EXPECT_EQ(Frame(5, 5, 15, 15), Drawn(0x0000FF));
    EXPECT_EQ(Box(6, 6, 14, 14), Drawn(kRed));
}

TEST_F(DrawingTest, WithoutColorOnlyThePenMoves) {
    const Rect r = {0, 0, 20, 20};
    DSelectNormPen(kNoColor, 0);
    DLineTo(9, 9);
    DPaintRect(&r);
    DFrameOval(&r);
    EXPECT_EQ(Pixels(), Drawn());
    EXPECT_EQ(std::pair(9, 9), PenLoc());
    // The color before is there again, also after a printer had the pen.
    DSelectNormPen(kRed, 0);
    // Red was the color before none was chosen, and the pen is reset in between. Selecting red
    // must still take effect: if it were passed over as unchanged, the rectangle below would be
    // missing.
    NoteNormPen(kRed, 0);
    DResetCurPen();
    DSelectNormPen(kNoColor, 0);
    DSelectNormPen(kRed, 0);
    DPaintRect(&r);
    EXPECT_EQ(Box(0, 0, 20, 20), Drawn(kRed));
}

TEST_F(DrawingTest, RoundShapesAreFilledAndInside) {
    const Rect r = {4, 4, 24, 34};
    const struct {
        const char* what;
        void (*draw)(const Rect*);
        bool filled;
    } cases[] = {
        {"oval", DPaintOval, true},
        {"oval frame", DFrameOval, false},
        {"rounded", [](const Rect* rect) { DPaintRoundRect(rect, 8, 8); }, true},
        {"pill", [](const Rect* rect) { DPaintRoundRect(rect, 30, 10); }, true},
        {"rounded frame", [](const Rect* rect) { DFrameRoundRect(rect, 8, 8); }, false},
        {"corners too large", [](const Rect* rect) { DPaintRoundRect(rect, 49, 60); }, true},
        {"frame of these", [](const Rect* rect) { DFrameRoundRect(rect, 49, 60); }, false},
    };
    for (const auto& c : cases) {
        Clear();
        c.draw(&r);
        const Pixels drawn = Drawn();
        const Pixels inside = Box(4, 4, 24, 34);
        EXPECT_FALSE(drawn.empty()) << c.what;
        for (const auto& pixel : drawn)
            EXPECT_TRUE(inside.contains(pixel)) << c.what << ' ' << pixel.first << ' ' << pixel.second;
        // The corner pixel must stay empty even where the corners asked for, 49 by 60, exceed the
        // rectangle of 30 by 20. The pixel at 14, 19 is the middle and tells filled shapes from
        // frames.
        EXPECT_FALSE(drawn.contains({4, 4})) << c.what;
        EXPECT_EQ(c.filled, drawn.contains({14, 19})) << c.what;
    }
}

TEST_F(DrawingTest, ArcsGoClockwiseFromTheTop) {
    const Rect r = {0, 0, 40, 40};
    // The arguments are the start and the extent in degrees. A quarter from the top fills the
    // upper right, where row 10, column 30 lies.
    DPaintArc(&r, 0, 90);
    Pixels drawn = Drawn();
    EXPECT_TRUE(drawn.contains({10, 30}));
    EXPECT_FALSE(drawn.contains({30, 30}) || drawn.contains({10, 10}) || drawn.contains({30, 10}));
    Clear();
    // 1080 is three full turns, so as a start it equals 0; as an extent it gives the whole circle.
    DPaintArc(&r, 1080, 90);  // programs that turn something count on
    EXPECT_EQ(drawn, Drawn());
    Clear();
    DPaintArc(&r, 0, 1080);
    EXPECT_TRUE(Drawn().contains({10, 10}));
    Clear();
    DFrameArc(&r, 0, 0);
    EXPECT_EQ(Pixels(), Drawn());
}

TEST_F(DrawingTest, PolygonsAndRegions) {
    const Point square[] = {{10, 10}, {10, 20}, {20, 20}, {20, 10}};
    DPaintPoly(square, 3, 0);
    EXPECT_EQ(Box(10, 10, 20, 20), Drawn());
    Clear();
    const Rect r = {5, 5, 15, 15}, other = {20, 20, 22, 30};
    Region region = DRectRgn(&r), second = DRectRgn(&other);
    DFrameRgn(region);
    EXPECT_EQ(Frame(5, 5, 15, 15), Drawn());
    Clear();
    // Operation 3 is the union, and the result may replace one of its own operands.
    DCombineRgn(region, region, second, 3);
    DPaintRgn(region);
    Pixels both = Box(5, 5, 15, 15);
    both.merge(Box(20, 20, 22, 30));
    EXPECT_EQ(both, Drawn());
    Clear();
    DSetClipRgn(region);
    DPaintRect(&gPort.bounds);
    EXPECT_EQ(both, Drawn());
    Clear();
    DSetClip(&other);
    DPaintRgn(region);
    EXPECT_EQ(Box(20, 20, 22, 30), Drawn()) << "no more than the port shows";
    DDestroyRgn(region);
    DDestroyRgn(second);
}

TEST_F(DrawingTest, TheClipHoldsForEveryPen) {
    const Rect clip = {0, 0, 10, 10};
    DSetClip(&clip);
    DPaintRect(&gPort.bounds);
    EXPECT_EQ(Box(0, 0, 10, 10), Drawn());
    // The pen changes after the clip was set, and the clip must still hold for it.
    DSelectNormPen(kRed, kRed);
    DPaintRect(&gPort.bounds);
    EXPECT_EQ(Box(0, 0, 10, 10), Drawn(kRed));
    Rect now;
    DGetClip(&now);
    EXPECT_TRUE(DEqualRect(&clip, &now));
}

TEST_F(DrawingTest, PensHaveWidthPatternAndMode) {
    // The mask given to DNewPen selects the fields that count. The striped pen therefore ignores
    // the width of 3 and the wide one the pattern. 0xF0 in each row sets the left four of eight
    // columns.
    PenState state = {kRed, kWhite, {0xF0, 0xF0, 0xF0, 0xF0, 0xF0, 0xF0, 0xF0, 0xF0}, 3, 0, 0, 0, 0};
    const Rect r = {0, 0, 8, 16}, framed = {10, 10, 30, 30};
    const int32_t striped = DNewPen(-1, kPenFore | kPenPattern, &state);
    DSelectPen(striped, 0, kWhite);
    DPaintRect(&r);
    Pixels stripes = Box(0, 0, 8, 4);
    stripes.merge(Box(0, 8, 8, 12));
    EXPECT_EQ(stripes, Drawn(kRed));
    Clear();
    const int32_t wide = DNewPen(-1, kPenFore | kPenWidth, &state);
    DSelectPen(wide, 0, kWhite);
    DFrameRect(&framed);
    // The wide frame grows inward: two rows of 3 by 20 and two sides of 14 by 3 make 204 pixels.
    EXPECT_EQ(Box(10, 10, 13, 30).size() * 2 + Box(13, 10, 27, 13).size() * 2, Drawn(kRed).size());
    EXPECT_TRUE(Drawn(kRed).contains({10, 10}));
    Clear();
    state.fore = 0;
    // A plain xor of white with the pixel 0 would change nothing. Black has to appear at the first
    // rectangle and vanish at the second, so the mode must work with the difference from the
    // background.
    state.mode = 2;  // xor: twice is nothing
    EXPECT_EQ(0, DSetPenState(wide, kPenFore | kPenMode, &state));
    DSelectPen(wide, 0, kWhite);
    DPaintRect(&r);
    EXPECT_EQ(Box(0, 0, 8, 16), Drawn());
    DPaintRect(&r);
    EXPECT_EQ(Pixels(), Drawn());
}

TEST_F(DrawingTest, BroadSmoothLinesAreClosedWhereTheyBend) {
    PenState state = {};
    state.width = 9;
    const int32_t pen = DNewPen(-1, kPenFore | kPenWidth, &state);
    // The bend is at row 10. Half the width is 4.5, so a round join reaches up to about row 5.5;
    // one cut flat would end near row 8 and miss row 7, and a pointed one would reach about row 0
    // and cover row 3.
    const Point roof[] = {{30, 10}, {10, 20}, {30, 30}};
    DSelectPen(pen, 0, kWhite);
    DSmoothPolyLine(roof, 2);
    const Pixels drawn = Drawn();
    EXPECT_TRUE(drawn.contains({7, 20}));
    EXPECT_FALSE(drawn.contains({3, 20}));
}

TEST_F(DrawingTest, SmoothLinesHaveDashes) {
    PenState state = {};
    state.style = 1;  // 4 pixels are drawn, then 4 are left out
    const Point way[] = {{10, 4}, {10, 10}, {30, 30}};
    for (const uint16_t width : {0, 5}) {
        SCOPED_TRACE(width);
        Clear();
        state.width = width;
        DSelectPen(DNewPen(-1, kPenFore | kPenWidth | kPenStyle, &state), 0, kWhite);
        DSmoothPolyLine(way, 2);
        // Edge pixels are neither black nor white, so whether a place is drawn is judged by its
        // not being white.
        const Pixels empty = Drawn(kWhite);
        EXPECT_GT(size_t{kSize * kSize} - 10, empty.size() + Drawn().size()) << "edges are soft";
        // The dashes run on around the bend, which comes after 6 pixels. Row 13, column 13 is 6 +
        // 3 * 1.41 = 10.2 along the way, in the dash from 8 to 12; 16, 16 is at 14.5, in the gap
        // behind it.
        const struct {
            int v, h;
            bool isDrawn;
        } cases[] = {{10, 5, true}, {10, 9, false}, {13, 13, true}, {16, 16, false}, {18, 18, true}, {21, 21, false}};
        for (const auto& [v, h, isDrawn] : cases) EXPECT_EQ(isDrawn, !empty.contains({v, h})) << v << "," << h;
    }

    Clear();
    std::vector<Point32> noise;
    for (int32_t i = 0; i < 2000; i++) noise.push_back({5 + i % 2 * 20, 5 + i % 7});
    DSmoothPolyLine32(noise.data(), int32_t(noise.size()) - 1);
    // Black and white together fill the port, so no pixel has a color in between.
    EXPECT_EQ(size_t{kSize} * kSize, Drawn(kWhite).size() + Drawn().size())
        << "its dashes aren't smoothed: that takes long";
}

TEST_F(DrawingTest, BlackAndWhitePortsReplaceColors) {
    const Rect r = {0, 0, 5, 5};
    const PenState red = {kRed, kWhite, {}, 0, 0, 0, 0, 0};
    const int32_t pen = DNewPen(-1, kPenFore, &red);
    // The port replaces the color, not the pen: selected again after mono is off, the same pen
    // draws red.
    gPort.mono = true;
    DSelectPen(pen, 0, kWhite);
    DPaintRect(&r);
    EXPECT_EQ(Box(0, 0, 5, 5), Drawn());
    gPort.mono = false;
    DSelectPen(pen, 0, kWhite);
    DPaintRect(&r);
    EXPECT_EQ(Box(0, 0, 5, 5), Drawn(kRed));
}

TEST_F(DrawingTest, ManyColorsInTurn) {
    for (uint32_t i = 0; i < 300; i++) {
        const Rect r = {static_cast<int16_t>(i / 40), static_cast<int16_t>(i % 40), static_cast<int16_t>(i / 40 + 1),
                        static_cast<int16_t>(i % 40 + 1)};
        DSelectNormPen(i * 0x010307, 0);
        DPaintRect(&r);
    }
    // From i = 254 on the product needs more than 24 bits, so what is expected is the color of its
    // low 24.
    for (uint32_t i = 0; i < 300; i++)
        EXPECT_TRUE(Drawn(i * 0x010307 & kWhite).contains({int(i / 40), int(i % 40)})) << i;
}

// More than contexts are kept for, so that they are dropped and made again.
TEST_F(DrawingTest, AllColorsOfThePalette) {
    AutoDSHandle palette(DSNewHClr(442 * 4 + 4));
    // The inverse of the palette's index: 180 / 36 * 51 = 255 for red, with green and blue 0. The
    // array has one leading word, and then each index has two, hence the offset of 4 + index * 8.
    const auto color = [](int index) {
        return uint32_t(index / 36 * 51) << 16 | uint32_t(index / 6 % 6 * 51) << 8 | uint32_t(index % 6 * 51);
    };
    for (int index = 0; index < 216; index++) {
        const uint32_t words[] = {color(index), color(index)};
        memcpy(*palette.Get() + 4 + index * 8, words, sizeof words);
    }
    EXPECT_EQ(1, DSetAppColors(nullptr, palette.Get(), nullptr));
    ASSERT_EQ(0, DSetAppColors(palette.Get(), palette.Get(), nullptr));
    for (int pass = 0; pass < 2; pass++) {
        Clear();
        for (int index = 0; index < 216; index++) {
            DSelectNormPen(color(index), 0);
            DSetPixel(index % 36, index / 36);
        }
        for (int index = 0; index < 216; index++)
            EXPECT_TRUE(Drawn(color(index)).contains({index / 36, index % 36})) << index;
    }
    // The palette belongs to the local handle, so the global must not keep pointing to it after
    // the test.
    gAppPalette = nullptr;
}

TEST_F(DrawingTest, NoPortRefuses) {
    DrawPort port = gPort;
    // An empty port has no kind that can be drawn to, so painting warns. A hidden window further
    // down is a normal state and stays silent. DSetDrawProcs follows each change because the calls
    // in use depend on the port.
    gPort = {};
    DSetDrawProcs();
    {
        DebugCapture capture;
        DPaintRect(&port.bounds);
        EXPECT_TRUE(capture.Has(kDWarn, "gQXDrawable's imageType is not allowed"));
        EXPECT_TRUE(DDrawsPixels());
        gPort.image = 2;
        gPort.kind = kWindowImage;
        gPort.hidden = true;
        DSetDrawProcs();
        DebugCapture::Messages().clear();
        DPaintRect(&port.bounds);
        EXPECT_TRUE(DebugCapture::Messages().empty());
    }
    // Put back before the pixels are read, since Drawn takes its drawable from gPort.
    gPort = port;
    EXPECT_EQ(Pixels(), Drawn());
}

// Displays of 8 bits have pixels for the palette's colours alone, those of 16 for nearly all.
using ShallowDisplayTest = ConfigTest;
TEST_F(ShallowDisplayTest, ApproximatesColors) {
    // The tolerance follows from the colors at hand. With 16 bits a component loses up to 3 bits,
    // which is at most 7. The large palette has steps of 51, so the nearest is at most 26 away;
    // the small one is coarser.
    constexpr struct {
        int screen, depth;
        bool isLarge;  // the palette
        bool isOwn;    // the colormap: the server's has no room for all these colours
        int near;
    } kCases[] = {{1, 16, true, false, 7}, {2, 8, true, true, 26}, {2, 8, false, false, 32}};
    for (const auto& c : kCases) {
        SCOPED_TRACE(testing::Message() << c.screen << ' ' << c.isLarge);
        ASSERT_TRUE(StartXServer(c.screen));
        const int32_t isLarge = c.isLarge;
        // Written before the display is opened, because the palette is chosen then.
        ASSERT_EQ(0, Config().Write(FourCC("Bool"), std::string("largePalette"), &isLarge, true));
        ASSERT_EQ(0, WOpenDisplay());
        EXPECT_EQ(c.depth, gVisualFormat.depth);
        EXPECT_TRUE(WHasPixmapDepth(gVisualFormat.depth));
        EXPECT_EQ(c.isOwn, DGetColormap() != DefaultColormap(gDisplay, c.screen));
        for (uint32_t color : {0u, 0xFFFFFFu, 0xFF0000u, 0x336699u, 0x808080u, 0x00CC30u}) {
            // Asks the colormap what the pixel really shows. Its components have 16 bits, so the
            // upper 8 are compared.
            XColor cell = {};
            cell.pixel = DColorToXColor(color);
            XQueryColor(gDisplay, DGetColormap(), &cell);
            EXPECT_NEAR(cell.red >> 8, color >> 16, c.near) << std::hex << color;
            EXPECT_NEAR(cell.green >> 8, color >> 8 & 0xFF, c.near) << std::hex << color;
            EXPECT_NEAR(cell.blue >> 8, color & 0xFF, c.near) << std::hex << color;
        }
        WCloseDisplay();
    }
    gDisplayColors = {};
}

TEST(PensTest, NeedNoDisplay) {
    EXPECT_EQ(0, DNewPen(1, 0, nullptr));  // before there is a normal pen
    DrawMgrInit();
    DebugCapture capture;
    const int32_t first = DNewPen(-1, 0, nullptr);
    DDestroyPen(first);
    // A destroyed pen's number is given out again. The pens after it are made from the first, so
    // pen 25 has its white background.
    EXPECT_EQ(first, DNewPen(-1, 0, nullptr));
    for (int32_t pen = first + 1; pen <= 25; pen++) EXPECT_EQ(pen, DNewPen(first, 0, nullptr));
    PenState state;
    ASSERT_EQ(0, DGetPenState(25, kPenAll, &state));
    EXPECT_EQ(kWhite, state.back);
    EXPECT_EQ(0, DSetPenState(25, kPenAll, &state));
    // Pen 1 can't be changed and pen 99 doesn't exist; both calls return 18.
    EXPECT_EQ(18, DSetPenState(1, kPenAll, &state));
    EXPECT_EQ(18, DGetPenState(99, kPenAll, &state));
    uint8_t pattern[8] = {0x01};
    // Source and result are the same array, so rotation must not overwrite rows it still has to
    // read. A quarter turn clockwise takes the top right pixel to the bottom right: bit 0x01 moves
    // from row 0 to row 7.
    DRotatePattern(pattern, pattern);
    EXPECT_EQ(0x01, pattern[7]);
    EXPECT_EQ(0, pattern[0]);
    DrawMgrExit();
}

TEST(DisplayTest, ComponentShifts) {
    DebugCapture capture;
    const struct {
        uint32_t mask;
        int32_t shift, lost;
    } cases[] = {{0xF800, 11, 3}, {0x7E0, 5, 2}, {0x1F, 0, 3}, {0, 32, 2}};
    // The shift is the position of the mask's lowest bit, and lost is 8 minus its width: 0x7E0
    // starts at bit 5 and has 6 bits, so 2 are lost. An empty mask gives 32 and a warning.
    for (const auto& c : cases) {
        int32_t lost, shift;
        WComputeColorShift(c.mask, &lost, &shift);
        EXPECT_EQ(c.shift, shift);
        EXPECT_EQ(c.lost, lost);
    }
    EXPECT_TRUE(capture.Has(kDWarn, "shift= 32, divisor= 2"));
}

}  // namespace
