/*
 * Renders controls into a 120 by 90 pixmap and judges them by single pixels, mostly by comparing
 * places within one picture rather than by exact colours. Request builds a grey, opaque request,
 * RMRenderControl either draws it or answers a question about it, and At reads a pixel back, where
 * white means nothing was drawn. The scale factor, the wire frame switch and gPort.depth are
 * shared state outside the request, so tests that change them put them back.
 */
#include "QXManager/RenderControl.h"

#include <cmath>

#include "QXManager/PixmapFixture.h"

namespace {

constexpr uint32_t kDome = 0, kWell = 7, kPlate = 8, kCell = 13, kFill = 27;

struct RenderControlTest : PixmapFixture<120, 90> {
    static RenderRequest Request(uint32_t model, const Rect& r, uint32_t flags = 0) {
        RenderRequest request = {};
        request.drawRect = request.controlRect = r;
        request.color = 0x808080;
        request.ambientColor = 0x171717;
        request.alpha = 255;
        request.model = model;
        request.flags = flags;
        return request;
    }
    // Takes h before v, the reverse of Hit. It fetches a one pixel image for each call and masks
    // off anything above 24 bits of colour.
    static uint32_t At(int h, int v) {
        XImage* const image = XGetImage(gDisplay, gPort.drawable, h, v, 1, 1, AllPlanes, ZPixmap);
        const auto pixel = static_cast<uint32_t>(XGetPixel(image, 0, 0) & 0xFFFFFF);
        XDestroyImage(image);
        return pixel;
    }
    // The request is taken by value, so the caller's copy never holds hitPoint, a pointer to a
    // local that is gone after the return.
    static int32_t Hit(RenderRequest request, int16_t v, int16_t h) {
        const Point p = {v, h};
        request.hitPoint = &p;
        return RMRenderControl(&request);
    }
};
constexpr Rect kBox = {10, 10, 70, 90};

TEST_F(RenderControlTest, BodiesAreLitFromAboveAndLeft) {
    RenderRequest request = Request(kDome, kBox);
    EXPECT_EQ(1, RMRenderControl(&request));
    // The low byte is enough to compare brightness here, as the requested colours are grey.
    EXPECT_GT(At(32, 25) & 0xFF, At(68, 55) & 0xFF);
    EXPECT_EQ(0xFFFFFFu, At(11, 11)) << "a corner";
    EXPECT_EQ(1, Hit(request, 40, 50));
    // This point is within the rectangle but outside the rounded body, so hits follow the shape.
    EXPECT_EQ(0, Hit(request, 11, 11));
    EXPECT_EQ(0, Hit(request, 80, 50));
    request.mode = kRenderShadow;
    // The same point now answers 2, which tells a shadow from a body.
    EXPECT_EQ(2, Hit(request, 40, 50));
    EXPECT_GT(RMFlushCache(), 0);
    EXPECT_EQ(0, RMFlushCache());
}

TEST_F(RenderControlTest, DevelopersSeeTheEdgesAlone) {
    const auto countBare = [] {
        RenderRequest request = Request(kDome, kBox, kRenderSoftEdge);
        // Without this, the solid picture of an earlier round would hide the gaps being counted.
        Clear();
        EXPECT_EQ(1, RMRenderControl(&request));
        EXPECT_EQ(1, Hit(request, 40, 50));
        int32_t bare = 0;
        for (int h = 30; h < 70; h++) bare += At(h, 41) == 0xFFFFFF;
        return bare;
    };
    EXPECT_EQ(0, countBare());
    RMToggleWireFrame();
    EXPECT_GT(countBare(), 5);
    // The call toggles, so it needs a partner; otherwise the last count and later tests would see
    // wire frames.
    RMToggleWireFrame();
    EXPECT_EQ(0, countBare());
}

TEST_F(RenderControlTest, QuestionsDrawNothing) {
    // The rectangle is empty, as only the flag's question is asked: alpha 255 answers 0 and alpha
    // 200 answers 1.
    RenderRequest request = Request(kDome, {}, kRenderIsTranslucent);
    EXPECT_EQ(0, RMRenderControl(&request));
    request.alpha = 200;
    EXPECT_EQ(1, RMRenderControl(&request));
    request = Request(45, kBox);
    EXPECT_EQ(0, RMRenderControl(&request)) << "no such model";
    EXPECT_EQ(0xFFFFFFu, At(50, 40));
}

// However large it is, and whatever part of it is drawn, a frame keeps its width.
TEST_F(RenderControlTest, FramesAreStretchedFromTheirMiddle) {
    RenderRequest request = Request(kPlate, kBox, kRenderTray);
    RMRenderControl(&request);
    const uint32_t inside = At(50, 40), leftEdge = At(10, 40), bottomEdge = At(50, 69);
    EXPECT_EQ(inside, At(20, 20));
    EXPECT_NE(inside, leftEdge);
    EXPECT_NE(inside, bottomEdge);
    EXPECT_NEAR(0x80, int(inside & 0xFF), 0x20) << "its own colour, less what would shine";
    Clear();
    // Only drawRect shrinks. As controlRect stays the same, the edges must fall where they did in
    // the full picture, and column 50 must stay white.
    request.drawRect = {60, 10, 70, 30};
    RMRenderControl(&request);
    EXPECT_EQ(leftEdge, At(10, 62));
    EXPECT_EQ(bottomEdge, At(28, 69));
    EXPECT_EQ(0xFFFFFFu, At(50, 69));
}

TEST_F(RenderControlTest, FramesAreWiderInEnlargedPictures) {
    const auto width = [](double scale) {
        // Setting returns the previous factor, which serves both to restore it and to check that
        // the new one was stored.
        const double before = RMSetScaleFactor(scale);
        RenderRequest request = Request(kPlate, kBox, kRenderTray);
        RMRenderControl(&request);
        EXPECT_EQ(scale, RMSetScaleFactor(before));
        int h = 10;
        while (At(h, 40) != At(50, 40)) h++;
        // Counts the columns from the left edge at 10 up to the first with the colour of the
        // middle.
        return h - 10;
    };
    const int usual = width(1);
    EXPECT_NEAR(4 * usual, width(4), 1);
    // Repeated after the scale of 4, so that a cached wide frame would be noticed if it were
    // reused.
    EXPECT_EQ(usual, width(1)) << "what is kept is so wide, too";
}

TEST_F(RenderControlTest, FillsKeepTheirColorInEnlargedPictures) {
    const auto color = [](double scale) {
        const double before = RMSetScaleFactor(scale);
        RenderRequest request = Request(kFill, kBox, kRenderTray);
        RMRenderControl(&request);
        RMSetScaleFactor(before);
        return At(50, 40);
    };
    const uint32_t usual = color(1);
    for (const double scale : {2.0, 1.5, 4.0}) EXPECT_EQ(usual, color(scale)) << scale;
}

// Pictures may say anything.
TEST_F(RenderControlTest, ScalesAreKeptAsGivenAndUsedWithSense) {
    DebugCapture log;
    // A huge, a negative, an undefined and a merely large factor all have to let the control be
    // drawn.
    for (const double scale : {1e300, -1.0, std::nan(""), 150.0}) {
        const double before = RMSetScaleFactor(scale);
        RenderRequest request = Request(kCell, kBox, kRenderTray | kRenderTiles);
        EXPECT_EQ(1, RMRenderControl(&request));
        RMSetScaleFactor(before);
    }
    RMSetScaleFactor(150);
    // Gives back 150 unchanged, so any limit applies when drawing, not when storing; this also
    // leaves the factor at 1.
    EXPECT_EQ(150, RMSetScaleFactor(1));
}

TEST_F(RenderControlTest, FewColorsAreMixed) {
    gPort.depth = 8;  // of what is drawn on, as far as the renderer knows
    RenderRequest request = Request(kPlate, kBox, kRenderTray);
    request.controlRect = request.drawRect = {10, 10, 30, 30};
    RMRenderControl(&request);
    gPort.depth = gVisualFormat.depth;
    int32_t sum = 0, count = 0;
    for (int v = 15; v < 25; v++) {
        for (int h = 15; h < 25; h++, count++) {
            const int32_t blue = int32_t(At(h, v) & 0xFF);
            // 255 / 5 = 51, so a channel has six levels from 0 to 255.
            EXPECT_EQ(0, blue % 51) << blue;
            sum += blue;
        }
    }
    // 0x80 is 128, between the levels 102 and 153, so no single pixel can show it; about half of
    // each must average out near it.
    EXPECT_NEAR(0x80, sum / count, 0x18);
}

TEST_F(RenderControlTest, CellsAreRepeatedFromBelowWithAGap) {
    RenderRequest request = Request(kCell, kBox, kRenderTray | kRenderTiles);
    RMRenderControl(&request);
    // The period is 11: ten rows of cell, then one bare row, counted up from row 69. The gaps fall
    // on rows 59, 48, 37, 26 and 15, which leaves the topmost cell cut to five rows.
    for (int v = 69; v >= 10; v--) EXPECT_EQ((69 - v) % 11 == 10, At(50, v) == 0xFFFFFF) << v;
}

TEST_F(RenderControlTest, EmbossingKeepsTheGround) {
    const Rect all = {0, 0, 90, 120};
    DSelectNormPen(0x3366CC, 0);
    DPaintRect(&all);
    RenderRequest request = Request(kWell, kBox, kRenderTray);
    request.mode = kRenderEmboss;
    request.color = 0x7F7F7F;
    request.specularColor = 0x545454;
    request.ambientColor = 0x090909;
    RMRenderControl(&request);
    // The flat middle must leave the ground exactly as painted, so embossing only darkens or
    // lightens what is there, at the edges. The next checks use the blue byte, 0xCC in the ground,
    // which has room to move both ways.
    EXPECT_EQ(0x3366CCu, At(50, 40));
    EXPECT_LT(At(50, 10) & 0xFF, 0xCCu) << "the upper edge lies in the shade";
    EXPECT_GT(At(50, 69) & 0xFF, 0xCCu);
}

}  // namespace
