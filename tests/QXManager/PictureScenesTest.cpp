/*
 * Puts scenes together as strings of bytes, has RMRenderScene draw them with OpenGL and compares
 * the pixels that come out. Op makes one operation with its payload, Box several, and a scene is
 * their concatenation, which Drawn renders over white and returns as letters. Colours, lists and
 * the picture itself last from one scene to the next, so the order of the calls within a test
 * matters. They end with ForgetPictureScenes, which has to come before OpenGL support is released.
 */
#include "QXManager/PictureScenes.h"

#include <bit>
#include <initializer_list>

#include "ImagesFixture.h"
#include "windows/GLContexts.h"

// Drivers are unloaded at the end, and with them what they know of their memory.
extern "C" __attribute__((weak)) void __lsan_disable();
// Weak symbols are null when the leak checker isn't linked in, which is why Drawn tests both
// before it calls them.
extern "C" __attribute__((weak)) void __lsan_enable();

namespace {

using namespace std::string_literals;

std::string Number(uint32_t value) {
    std::string bytes;
    for (int shift = 24; shift >= 0; shift -= 8) bytes += static_cast<char>(value >> shift);
    return bytes;
}
// Floats travel as their IEEE bits, the highest byte first: 1 becomes 3F 80 00 00.
std::string Numbers(std::initializer_list<float> values) {
    std::string bytes;
    for (const float value : values) bytes += Number(std::bit_cast<uint32_t>(value));
    return bytes;
}
// A zero byte, the code in one byte, the size of the payload in four, then the payload. Op(3) is
// thus 00 03 00 00 00 00.
std::string Op(int code, const std::string& payload = {}) {
    return "\0"s + static_cast<char>(code) + Number(static_cast<uint32_t>(payload.size())) + payload;
}
// Between two corners; the whole is from -1 to 1, upwards.
std::string Box(float left, float bottom, float right, float top) {
    return Op(2, "\0\7"s) + Op(1, Numbers({left, bottom, 0})) + Op(1, Numbers({right, bottom, 0})) +
           Op(1, Numbers({right, top, 0})) + Op(1, Numbers({left, top, 0})) + Op(3);
}
const std::string kBlue = "\0\0\xFF\xFF"s, kRed = "\xFF\0\0\xFF"s, kGreen = "\0\xFF\0\xFF"s;

struct PictureScenesTest : ImagesFixture {
    void SetUp() override {
        ImagesFixture::SetUp();
        if (GLXInitSupport()) GTEST_SKIP() << "this X server has no OpenGL";
    }
    void TearDown() override {
        ForgetPictureScenes();
        GLXReleaseSupport();
        ImagesFixture::TearDown();
    }
    std::string Drawn(const std::string& scene, const Rect& r = {0, 0, 4, 4}) const {
        // The field that is returned is a row and a column larger than the usual 4 by 4, so that
        // drawing beyond the rectangle would show.
        Paint({0, 0, kSize, kSize}, 0xFFFFFF);
        if (__lsan_disable) __lsan_disable();
        RMRenderScene(reinterpret_cast<const uint8_t*>(scene.data()), int32_t(scene.size()), r);
        if (__lsan_enable) __lsan_enable();
        return Shown(5, 5);
    }
};

TEST_F(PictureScenesTest, AreDrawnOnWhatTheOnesBeforeHaveSet) {
    const std::string blueGround = Op(23, Numbers({0, 0, 1, 1})) + Op(24, "\3"s);
    // The list is only recorded here, so the first picture is plain blue. Its box reaches from -1
    // to 0 and from 0 to 1, the upper left quarter.
    const std::string list = Op(11, Number(7) + "\0"s) + Op(18, kRed) + Box(-1, 0, 0, 1) + Op(12);
    EXPECT_EQ("bbbb.\nbbbb.\nbbbb.\nbbbb.\n.....\n", Drawn(blueGround + list));
    const std::string called = "rrbb.\nrrbb.\nbbbb.\nbbbb.\n.....\n";
    EXPECT_EQ(called, Drawn(Op(24, "\1"s) + Op(13, Number(7))));
    DebugCapture capture;
    // Drawn has painted white, yet the former picture comes back. Had the clearing behind
    // operation 30 been done, it would all be blue.
    EXPECT_EQ(called, Drawn(Op(30) + Op(24, "\1"s)));  // the rest isn't carried out
    EXPECT_TRUE(capture.Has(3, "Unknown opcode in RMRenderScene"));
}

TEST_F(PictureScenesTest, ArraysAreUsedWhenTheyAreWhole) {
    // The triangle is larger than the view from -1 to 1 and covers it whole, so one pixel tells
    // enough. Green comes from the array, red from operation 18 when the array has too few
    // colours, and blue is the ground when the faces are bad: corner 3 of 0 to 2, or a count
    // beyond the data.
    const std::string corners = Number(3) + Numbers({-1, -1, 0, 3, -1, 0, -1, 3, 0}), none = Number(0);
    const std::string colors = Number(3) + kGreen + kGreen + kGreen;
    const auto face = [](uint32_t last) { return Number(1) + Number(0) + Number(1) + Number(last); };
    const std::string ground = Op(23, Numbers({0, 0, 1, 1})) + Op(24, "\3"s) + Op(18, kRed);
    const struct {
        std::string colors, faces;
        char shown;
    } cases[] = {{colors, face(2), 'g'},
                 {none, face(2), 'r'},
                 {Number(1) + kGreen, face(2), 'r'},
                 {colors, face(3), 'b'},
                 {colors, Number(0x7FFFFFFF), 'b'},
                 {colors, Number(0x80000000), 'b'}};
    for (const auto& c : cases)
        EXPECT_EQ(c.shown, Drawn(ground + Op(14, corners + none + c.colors + none + none + c.faces))[0]) << c.shown;
}

TEST_F(PictureScenesTest, ListsThatCallEachOtherComeToAnEnd) {
    // List 1 carries 16 MB and then calls itself twice, so the work would double with each level
    // if nothing bounded it.
    const std::string none = Number(0), large = Number(1 << 24) + std::string(1 << 24, '\0');
    const std::string work = Op(14, none + none + none + none + large + none), again = Op(13, Number(1));
    const std::string ground = Op(23, Numbers({0, 0, 1, 1})) + Op(24, "\3"s);
    EXPECT_EQ('b', Drawn(ground + Op(11, Number(1) + "\0"s) + work + again + again + Op(12) + again)[0]);
}

}  // namespace
