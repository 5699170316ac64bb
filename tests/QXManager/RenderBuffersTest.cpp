/*
 * Sends small RGBA pictures to the display through IMesaBuffer and IDrawRenderBuffer and checks
 * what arrives, by Shown or by reading the pixels back. The operation decides whether alpha masks,
 * blends or is ignored, and in which direction pixels travel. A RenderBuffer record passed along
 * can hold on to a pixmap between writes, which a separate call with kFreeKeptPixmaps releases.
 */
#include "QXManager/RenderBuffers.h"

#include "ImagesFixture.h"

namespace {

using RenderBuffersTest = ImagesFixture;

// Bottom row first: transparent, green; red, half blue.
constexpr uint8_t kPixels[16] = {9, 9, 9, 0, 0, 255, 0, 255, 255, 0, 0, 255, 0, 0, 255, 128};

TEST_F(RenderBuffersTest, GoToThePortAndComeBack) {
    uint8_t pixels[16];
    memcpy(pixels, kPixels, sizeof pixels);
    const Rect r = {1, 1, 3, 3};
    ASSERT_EQ(kErrNone, IMesaBuffer(&r, pixels, kWriteMasked, 8, nullptr));
    // Masking draws the half blue pixel in full; only the one with alpha 0 is left out.
    EXPECT_EQ("....\n.rb.\n..g.\n....\n", Shown(4, 4));
    Paint({0, 0, 40, 40}, 0);
    ASSERT_EQ(kErrNone, IMesaBuffer(&r, pixels, kWriteBlended, 8, nullptr));
    uint8_t read[16] = {};
    ASSERT_EQ(kErrNone, IMesaBuffer(&r, read, kReadBuffer, 8, nullptr));
    // Blue over black gives 255 * 128 / 255 = 128. Alpha is read back as 0.
    const uint8_t expected[16] = {0, 0, 0, 0, 0, 255, 0, 0, 255, 0, 0, 0, 0, 0, 128, 0};
    EXPECT_EQ(0, memcmp(expected, read, 16));

    const Rect clip = {2, 1, 3, 2};  // only the pixel at the bottom left
    WSetClipRect(&clip, nullptr);
    ASSERT_EQ(kErrNone, IMesaBuffer(&r, pixels, kWriteBuffer, 8, nullptr));
    ASSERT_EQ(kErrNone, IMesaBuffer(&r, read, kReadNative, 8, nullptr));
    EXPECT_EQ(9, read[0]);
    EXPECT_EQ(0, read[12 + 1]);
    // The 128 left by blending, not 255, shows that the clip held back this write, while the read
    // still reached outside it.
    EXPECT_EQ(128, read[12]);  // blue comes first
}

TEST_F(RenderBuffersTest, AreKeptForTheNextWriteOfTheirSize) {
    uint8_t pixels[16];
    memcpy(pixels, kPixels, sizeof pixels);
    RenderBuffer record = {};
    Rect r = {0, 0, 2, 2};
    ASSERT_EQ(kErrNone, IDrawRenderBuffer(&r, pixels, kWriteMasked, &record));
    // With the source cleared, the second picture can only come from the pixmap kept in the
    // record, drawn at another place of the same size.
    memset(pixels, 0, sizeof pixels);
    r = {0, 2, 2, 4};
    ASSERT_EQ(kErrNone, IDrawRenderBuffer(&r, pixels, kWriteMasked, &record));
    EXPECT_EQ("rbrb\n.g.g\n", Shown(4, 2));
    ASSERT_EQ(kErrNone, IDrawRenderBuffer(&r, pixels, kFreeKeptPixmaps, &record));
    EXPECT_EQ(0u, record.keptPixmap);
}

// Panels have many, and the display may be far away.
TEST_F(RenderBuffersTest, WaitForTheDisplayOnlyToReadItsPixels) {
    static int32_t answers;
    static unsigned long last;
    // Xlib runs this after each of its protocol functions. The last processed request number moves
    // on only when something arrives from the server, so a change means an answer was read. It has
    // to be a plain function pointer, hence the statics instead of captures.
    const auto count = [](Display* display) -> int {
        const unsigned long before = std::exchange(last, LastKnownRequestProcessed(display));
        answers += before != last;
        return 0;
    };
    uint8_t pixels[16];
    memcpy(pixels, kPixels, sizeof pixels);
    const Rect r = {0, 0, 2, 2};
    RenderBuffer record = {};
    const auto answersTo = [&](int32_t operation, RenderBuffer* kept) {
        // Collects outstanding answers first, so that they are not counted for the call under
        // test.
        XSync(gDisplay, 0);
        last = LastKnownRequestProcessed(gDisplay);
        answers = 0;
        XSetAfterFunction(gDisplay, count);
        EXPECT_EQ(kErrNone, IMesaBuffer(&r, pixels, operation, 8, kept));
        XSetAfterFunction(gDisplay, nullptr);
        return answers;
    };
    EXPECT_EQ(0, answersTo(kWriteMasked, &record));
    EXPECT_EQ(0, answersTo(kWriteMasked, &record)) << "it is kept";
    // Blending needs the pixels underneath, which takes one round trip.
    EXPECT_EQ(1, answersTo(kWriteBlended, nullptr));
}

TEST_F(RenderBuffersTest, FramesAreDrawnAloneAroundOneColour) {
    std::vector<uint8_t> pixels(5 * 5 * 4);
    for (size_t i = 0; i < 25; i++) {  // blue, with other colours within and green in the middle
        const size_t h = i % 5, v = i / 5;
        const bool edge = h == 0 || h == 4 || v == 0 || v == 4;
        // The offset picks the channel: 2 blue for the edge, 1 green for the middle, 0 red for the
        // rest.
        pixels[4 * i + (edge ? 2 : h == 2 && v == 2 ? 1 : 0)] = 255;
        pixels[4 * i + 3] = 255;
    }
    const Rect r = {0, 0, 5, 5};
    RenderBuffer record = {1, 1, 1, 0, 0, 0, 0};
    ASSERT_EQ(kErrNone, IDrawRenderBuffer(&r, pixels.data(), kWriteBuffer, &record));
    EXPECT_EQ("bbbbb\nb...b\nb...b\nb...b\nbbbbb\n", Shown(5, 5));
    // Now the inside is filled too, with the colour of the middle pixel alone; red never shows.
    record.flags = 2;
    ASSERT_EQ(kErrNone, IDrawRenderBuffer(&r, pixels.data(), kWriteBuffer, &record));
    EXPECT_EQ("bbbbb\nbgggb\nbgggb\nbgggb\nbbbbb\n", Shown(5, 5));
}

}  // namespace
