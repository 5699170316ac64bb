/*
 * Opens the panels of VIs in windows on an X display and checks the size, place, look and end of
 * those windows. A test that needs another size, place or frame changes the VI from MakeVI before
 * it calls OpenFrontPanel, because the window takes them when it opens. HeapGetWindow then gives
 * the window, and Pump has to run before pixels are read. The origin in the heap's extension
 * carries the place of a window from ClosePanel to the next OpenFrontPanel.
 */
#include "panel/PanelOpening.h"

#include <memory>

#include "DebugCapture.h"
#include "QXManager/Fonts.h"
#include "QXManager/TextRecord.h"
#include "heapobjs/HeapLoad.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/Label.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/SuperCluster.h"
#include "mgcore/StringUtils.h"
#include "panel/WindowAreas.h"
#include "saveload/HeapStream.h"
#include "vi/VIFactory.h"
#include "windows/WindowsFixture.h"

namespace {

struct PanelOpeningTest : WindowsFixture {
    void SetUp() override {
        WindowsFixture::SetUp();
        ASSERT_TRUE(WStartUserInterface());  // texts are loaded with their fonts
    }
    // A panel with a text at (20, 10) of a panel that begins at (10, 5).
    static std::unique_ptr<VirtualInstrument> MakeVI(VITypes kind = kStandardVI) {
        std::unique_ptr<VirtualInstrument> vi(CreateVI(kind, {}, nullptr));
        ObjectHeap* heap = NewObjHeap(kPanelHeap, kExtensionClass, 0);
        EXPECT_EQ(0, vi->SetFPHeap(heap));
        HeapStream out;
        out.Object(kRootObjectTag, kLabelClass, 1).Shorts(SaveTag("bounds"), {10, 20, 42, 122});
        out.Open(SaveTag("textRec"), {{kClassAttribute, 1}}).Int(2, 0).Value(3, "hello");
        out.Shorts(4, {10, 20, 42, 122}).Value(5, HeapStream::Number(0xFFFFFF)).Close(SaveTag("textRec"));
        const std::string bytes = out.Close(kRootObjectTag).Bytes();
        EXPECT_EQ(0, LoadHeap(heap, kBinary2, bytes.data(), bytes.size(), 0x22308000, nullptr));
        // Top, left, bottom, right: the panel is 200 wide and 100 high. Less its corner (5, 10),
        // the text's bounds {10, 20, 42, 122} become {5, 10, 37, 112} in the window, which is
        // where the tests look for dark pixels.
        HeapExtension(heap)->pBounds = {5, 10, 105, 210};
        return vi;
    }
    // Looks at the lowest byte of a pixel only, which is enough to tell dark text from a light
    // ground: 0xE2 of the panel's grey isn't counted. The right and bottom edges of r are left
    // out.
    static int DarkPixels(WindHandle window, Rect r) {
        int dark = 0;
        for (int y = r.top; y < r.bottom; y++)
            for (int x = r.left; x < r.right; x++) dark += (PixelAt(window, x, y) & 0xFF) < 0x60;
        return dark;
    }
};

TEST_F(PanelOpeningTest, APanelDrawsItselfInItsWindowUntilThatIsClosed) {
    const auto vi = MakeVI();
    ASSERT_TRUE(OpenFrontPanel(vi.get(), true));
    const WindHandle window = HeapGetWindow(vi->GetFPHeap());
    ASSERT_TRUE(WIsVisible(window));
    Pump();
    Rect content;
    WGetRect(window, &content);
    EXPECT_EQ(5, content.top);
    EXPECT_EQ(10, content.left);
    EXPECT_EQ(200, RectWidth(&content));
    // This point is right of the text and below it, so it shows the bare ground of the panel.
    EXPECT_EQ(0xE2E2E2u, PixelAt(window, 190, 90));
    EXPECT_GT(DarkPixels(window, {5, 10, 37, 112}), 20) << "the text";

    EXPECT_TRUE(OpenFrontPanel(vi.get(), true));
    EXPECT_EQ(window, HeapGetWindow(vi->GetFPHeap())) << "it has one";
    WSendCloseBox(window);
    // The panel has let go of its window before events are handled; whether the window itself is
    // gone is asked only after Pump.
    EXPECT_EQ(nullptr, HeapGetWindow(vi->GetFPHeap()));
    Pump();
    EXPECT_FALSE(WIsWindow(window));
    // A closed panel can be opened again, and with false it gets a window that stays hidden.
    EXPECT_TRUE(OpenFrontPanel(vi.get(), false));
    EXPECT_FALSE(WIsVisible(HeapGetWindow(vi->GetFPHeap())));
}

// Its program may have worked on it meanwhile.
TEST_F(PanelOpeningTest, APanelThatWasLoadedBeforeTheDisplayCameOpensOnIt) {
    GetWindowManagerService()->Release();
    ASSERT_EQ(0, GetWindowManagerService()->Acquire());
    setenv("DISPLAY", ":none", 1);
    const auto vi = MakeVI();
    const int32_t font = TNewFont(AsPStr("App Font"), 13, 0, 0);
    // The text gets its new font while there is no display, and the test's own hold on the font
    // ends right after. The text must still be drawn with it once a display is there.
    TSetFont(static_cast<Label*>(HeapExtension(vi->GetFPHeap())->root)->textRec, font, kChangeAll, false);
    TDisposeFont(font);
    // This failure must leave the panel fit for another try, as the same VI is opened below.
    EXPECT_FALSE(OpenFrontPanel(vi.get(), true));
    ASSERT_TRUE(StartXServer());
    // Tries again until the opening succeeds, since the new server may not be reached at the first
    // attempt.
    ASSERT_TRUE(PumpUntil([&] { return OpenFrontPanel(vi.get(), true); }));
    Pump();
    EXPECT_GT(DarkPixels(HeapGetWindow(vi->GetFPHeap()), {5, 10, 37, 112}), 20) << "the text";
}

TEST_F(PanelOpeningTest, AWindowOpensWhereItWasClosed) {
    const auto vi = MakeVI();
    ObjectHeap* const heap = vi->GetFPHeap();
    // A reference, so it shows what each ClosePanel stores. A Point begins with v: {110, 100}
    // means 110 down and 100 across.
    const Point& kept = HeapExtension(heap)->origin;
    HeapExtension(heap)->origin = {110, 100};  // as saved
    // One round would not show a drift that adds up: if the frame's width were added at each
    // closing, the place would move further every time.
    for (int i = 0; i < 3; i++) {
        ASSERT_TRUE(OpenFrontPanel(vi.get(), true));
        Pump();
        ClosePanel(heap);
        EXPECT_EQ(100, kept.h) << "wherever the desktop puts it";
        EXPECT_EQ(110, kept.v);
    }
    for (const int16_t step : {40, 7}) {
        // This has to be a copy, as kept changes when the panel is closed. The steps take h from
        // 100 to 60 and then to 53, and v from 110 to 70 and then to 63.
        const Point was = kept;
        ASSERT_TRUE(OpenFrontPanel(vi.get(), true));
        Pump();
        Rect before;
        WGetContentRect(HeapGetWindow(heap), &before);
        // Moves the window from where it really is, which need not be the kept origin. Only the
        // distance moved may show up in the origin.
        WMove(HeapGetWindow(heap), int16_t(before.left - step), int16_t(before.top - step));
        ClosePanel(heap);
        EXPECT_EQ(was.h - step, kept.h);
        EXPECT_EQ(was.v - step, kept.v);
    }
}

TEST_F(PanelOpeningTest, APanelWithoutFrameOpensInTheCorner) {
    for (const uint32_t frame : {0u, uint32_t{kDecoratedStyle}}) {  // which only a window manager would draw
        const auto vi = MakeVI();
        // Replaces the one style bit and leaves the other bits of windowKind as they were.
        vi->windowKind = uint16_t((vi->windowKind & ~kDecoratedStyle) | frame);
        HeapExtension(vi->GetFPHeap())->origin = {0, 0};
        ASSERT_TRUE(OpenFrontPanel(vi.get(), true));
        Pump();
        Rect place;
        WGetContentRect(HeapGetWindow(vi->GetFPHeap()), &place);
        EXPECT_EQ(0, place.left) << frame;
        EXPECT_EQ(0, place.top) << frame;
        EXPECT_EQ(0, HeapExtension(vi->GetFPHeap())->origin.h);
        EXPECT_EQ(0, HeapExtension(vi->GetFPHeap())->origin.v);
    }
}

TEST_F(PanelOpeningTest, AWindowGoesWithItsPanel) {
    auto vi = MakeVI();
    ASSERT_TRUE(OpenFrontPanel(vi.get(), true));
    // The handle is fetched first, because the heap can't be asked for it once the VI is gone.
    const WindHandle window = HeapGetWindow(vi->GetFPHeap());
    vi.reset();
    Pump();
    EXPECT_FALSE(WIsWindow(window));
}

TEST_F(PanelOpeningTest, ANewWindowHasRoomForItsButtons) {
    const auto vi = MakeVI();
    vi->windowFlags = kFrameMenuBar | kFrameStatePanel | kFrameIconPane;
    // With empty bounds the panel asks for no width of its own, so the width checked below comes
    // from what the toolbar needs.
    HeapExtension(vi->GetFPHeap())->pBounds = {};
    ASSERT_TRUE(OpenFrontPanel(vi.get(), true));
    Rect toolbar, pane, icon;
    ASSERT_TRUE(GetStatePanelRect(vi->GetFPHeap(), &toolbar));
    EXPECT_GE(RectWidth(&toolbar), 140);
    ASSERT_TRUE(GetIconPaneRect(vi->GetFPHeap(), &pane, &icon));
    Pump();
    const WindHandle window = HeapGetWindow(vi->GetFPHeap());
    // The toolbar starts at the window's left edge and the icon pane at its top edge. Their
    // differences therefore give the icon pane's x and the toolbar's y in the window, and the
    // pixels compared are the top left ones of both areas.
    const int icons = pane.left - toolbar.left, buttons = toolbar.top - pane.top;  // from the window's corner
    EXPECT_EQ(PixelAt(window, 0, buttons), PixelAt(window, icons, 0)) << "the icon has the same ground";
}

TEST_F(PanelOpeningTest, AWindowKeepsItsSizeNearTheEdge) {
    Rect screen, place;
    WGetScreenRect({0, 0}, &screen);
    const auto vi = MakeVI();
    HeapExtension(vi->GetFPHeap())->pBounds = {0, 0, 150, 200};
    // From here a panel of 200 by 150 reaches 70 beyond the right edge of the screen and 20 below
    // its bottom. It must be neither shrunk nor moved to fit.
    HeapExtension(vi->GetFPHeap())->origin = {int16_t(screen.bottom - 130), int16_t(screen.right - 130)};
    ASSERT_TRUE(OpenFrontPanel(vi.get(), true));
    WGetContentRect(HeapGetWindow(vi->GetFPHeap()), &place);
    EXPECT_EQ(200, RectWidth(&place));
    EXPECT_EQ(150, RectHeight(&place));
    EXPECT_EQ(screen.right - 130, place.left);
    EXPECT_EQ(screen.bottom - 130, place.top);
}

// Whatever sizes a file says.
TEST_F(PanelOpeningTest, AWindowIsNeitherEmptyNorLargerThanTheScreen) {
    Rect screen;
    WGetScreenRect({0, 0}, &screen);
    // The first is 65535 wide, more than int16_t holds; the second is a single pixel; the third
    // ends before it begins, with a width of -9.
    for (const Rect panel : {Rect{-32768, -32768, 32767, 32767}, Rect{0, 0, 1, 1}, Rect{9, 9, 0, 0}}) {
        const auto vi = MakeVI();
        HeapExtension(vi->GetFPHeap())->pBounds = panel;
        ASSERT_TRUE(OpenFrontPanel(vi.get(), true));
        Rect place;
        WGetContentRect(HeapGetWindow(vi->GetFPHeap()), &place);
        EXPECT_GE(RectWidth(&place), 64);
        EXPECT_GE(RectHeight(&place), 64);
        EXPECT_LE(RectWidth(&place), screen.right);
        EXPECT_LE(RectHeight(&place), screen.bottom);
    }
}

TEST_F(PanelOpeningTest, AProxyHasNoWindow) {
    // MakeVI isn't used here, so the test gives this VI no panel heap. OpenFrontPanel has to
    // refuse it with false.
    const std::unique_ptr<VirtualInstrument> vi(CreateVI(kPxCallerVI, {}, nullptr));
    ASSERT_NE(nullptr, vi);
    DebugCapture messages;
    EXPECT_FALSE(OpenFrontPanel(vi.get(), true));
}

}  // namespace
