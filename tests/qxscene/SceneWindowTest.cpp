/*
 * Tests real windows that show a scene, once through references as a program uses them and once
 * through the window object itself. The first test sets a scene, takes images, picks objects at
 * points and changes the state. The second finds the system's window behind the object and sends
 * it events, and reads in the test library's log what the view was told. The state and size of a
 * window settle only while events are handled, so the tests pump after changing them.
 */
#include "qxscene/SceneWindow.h"

#include "mgcore/MemoryManager.h"
#include "qxrt/ImageData.h"
#include "qxscene/SceneFixture.h"
#include "tdcore/TDArray.h"
#include "windows/Display.h"
#include "windows/EventQueue.h"
#include "windows/GLContexts.h"
#include "windows/Windows.h"
#include "windows/X11.h"

namespace {

class SceneWindowTest : public SceneFixture {
protected:
    void SetUp() override {
        SceneFixture::SetUp();
        if (GLXInitSupport()) GTEST_SKIP() << "this X server has no OpenGL";
    }
    // XSync waits until the X server has dealt with the requests sent so far and, with 0, keeps
    // the events that came. Handling these can cause new requests, hence more than one round.
    static void Pump() {
        for (int i = 0; i < 3; i++) {
            XSync(gDisplay, 0);
            WMainLoop(0, 1);
        }
    }
    // Skips the four bytes of the count and joins the next three: FF 00 00 becomes 0xFF0000.
    // Without an image it gives 0, which is neither of the colours expected below.
    static uint32_t FirstColor(const ImageData& data) {
        if (!data.image) return 0;
        const uint8_t* const pixel = *data.image + 4;
        return uint32_t{pixel[0]} << 16 | uint32_t{pixel[1]} << 8 | pixel[2];
    }
};

TEST_F(SceneWindowTest, ShowsAScene) {
    constexpr uint32_t kRoot = 0xC55E800, kState = 0xC55E80C, kGetImage = 0xC55E404, kPick = 0xC55E405;
    const uint32_t window = New(kNewWindow), object = New(kNewObject);
    ImageData image = {};
    EXPECT_EQ(0, Call(window, kGetImage, {{&image}}));
    EXPECT_EQ(FirstColor(image), 0xFF0000u);
    EXPECT_EQ(0, Write(window, kRoot, GetUInt32TDR(), object));
    // A number that is no reference is refused and must leave the scene as it is, so the next
    // image is still green.
    EXPECT_EQ(1055, Write(window, kRoot, GetUInt32TDR(), 12345u));
    EXPECT_EQ(0, Call(window, kGetImage, {{&image}}));
    EXPECT_EQ(FirstColor(image), 0x00FF00u);
    EXPECT_EQ(image.depth, 24);
    EXPECT_EQ(image.right, 200);
    IDisposeImageData(&image);

    // The result is an array of hits, and each hit is a cluster with an array of references, the
    // nodes that lead to what was hit.
    const TDImpPtr nodes = MakeArrayTD(1, GetUInt32TDR()).Canonical(),
                   picks = MakeArrayTD(1, (MakeClusterTD() << nodes).Canonical()).Canonical();
    UHandle hits = nullptr;
    int32_t point[] = {3, 0};
    EXPECT_EQ(0, Call(window, kPick, {{&hits, picks}, {point}}));
    EXPECT_FALSE(hits);
    // The point 3 missed and left the handle null. The point 2 hits twice: the first hit has no
    // nodes and the second has one.
    point[0] = 2;
    EXPECT_EQ(0, Call(window, kPick, {{&hits, picks}, {point}}));
    const QXDataPtr hit{picks, &hits};
    ASSERT_EQ(hit.ArrayElementCount(), 2);
    EXPECT_EQ(hit.Element(0).Element(0).ArrayElementCount(), 0);
    ASSERT_EQ(hit.Element(1).Element(0).ArrayElementCount(), 1);
    const auto picked = uint32_t(hit.Element(1).Element(0).Element(0).GetInt32());
    EXPECT_EQ(1, CompareSceneRefs(picked, object));
    // Picking made a new reference to the object, which has to be released like the others, so it
    // joins the fixture's list.
    refnums.push_back(picked);
    // Frees the inner arrays together with the outer one, so the reference had to be read before.
    QXDataPtr(hit).Deflate();

    uint32_t state = 0;
    // The state 3 hides the window and is kept. 7 is accepted as well but reads back as 0, and
    // since it follows 3, it must really have changed something.
    for (const uint32_t wanted : {0u, 3u, 7u}) {
        EXPECT_EQ(0, Write(window, kState, GetUInt32TDR(), wanted));
        Pump();
        EXPECT_EQ(0, Read(window, kState, GetUInt32TDR(), &state));
        EXPECT_EQ(state, wanted == 3 ? 3u : 0u);
    }
}

TEST_F(SceneWindowTest, FollowsItsEvents) {
    SceneWindow* const window = CreateSceneWindow();
    ASSERT_TRUE(window);
    WindHandle its = nullptr;
    // The object doesn't give away its system window, so this looks for the style that scene
    // windows have.
    for (WindHandle w = WFirstWindow(); w; w = WNextWindow(w))
        if (WGetStyle(w) == 0x100003C) its = w;
    ASSERT_TRUE(its);
    window->SetState(0);
    Pump();
    takeLog();
    // The content is 450 - 50 = 400 wide and 350 - 50 = 300 high, which is what the log must
    // contain.
    window->SetSize({50, 50, 350, 450});
    Pump();
    EXPECT_NE(std::string(takeLog()).find("size 400 300"), std::string::npos);

    WEvent press = {};
    press.what = weMouseDown;
    press.window = its;
    // A point is vertical first, so {10, 20} is logged as 20 10.
    press.input.where = {10, 20};
    press.input.modifiers = 0x22;
    WAbortIfTracking(its);
    // Sending the press starts a loop that follows the mouse until the button goes up, which never
    // happens here. The call that ends it must be in the queue beforehand, since WSendEvent
    // returns only after the loop.
    PostUserProcEvent(
        [](uint64_t w, uint64_t, uint64_t, uint64_t) { WAbortIfTracking(reinterpret_cast<WindHandle>(w)); },
        reinterpret_cast<uint64_t>(its), 0, 0, 0);
    WSendEvent(&press);
    // The second entry is that of a broken-off drag. A click that ends normally is logged with 2
    // and its point.
    EXPECT_EQ(std::string(takeLog()), "mouse 0 3 20 10\nmouse 3 0 0 0\n");

    press.what = weCloseBox;
    WSendEvent(&press);
    EXPECT_EQ(window->GetState(), 3u) << "it is only hidden";
    // Closing only hid the window. It goes away with the last reference, and after pumping its
    // handle is no window any more.
    window->Release();
    Pump();
    EXPECT_FALSE(WIsWindow(its));
}

}  // namespace
