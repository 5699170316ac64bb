/*
 * Tests a panel control that shows a 3D scene, with a test library in place of the real renderer
 * that paints one plain colour and logs its calls. The fixture loads that library, puts a control
 * and its display part on a panel, and hands scene references to the control. The tests then judge
 * by the window's pixels, by the log, by properties read back and by the parts list. The last test
 * builds a saved panel byte by byte and loads it, to see the view's settings arrive. Events must
 * be pumped before pixels are read, and the log emptied before the action it is to show.
 */
#include "qxscene/SceneGraph.h"

#include "AppTexts.h"
#include "IO/Instruments.h"
#include "actions/DragMouse.h"
#include "context/Contexts.h"
#include "controls/Refnum.h"
#include "heapobjs/HeapLoad.h"
#include "heapobjs/ObjTrees.h"
#include "heapobjs/PropCallHelper.h"
#include "heapobjs/SaveTags.h"
#include "panel/TextOnPanel.h"
#include "qxrt/ImageData.h"
#include "qxrt/References.h"
#include "qxscene/SceneLibrary.h"
#include "qxscene/SceneRefs.h"
#include "saveload/HeapStream.h"
#include "windows/GLContexts.h"

namespace {

class SceneGraphTest : public TextOnPanelTest {
protected:
    static constexpr uint32_t kRed = 0xFF0000, kGreen = 0x00FF00;  // of a view without a scene, and with one

    void SetUp() override {
        LoadTestLibrary("libQXSceneGraph.so");
        // RTLD_NOLOAD only yields a handle to a library that is already in the process, so the log
        // read here is that of the copy loaded by the line above.
        takeLog = reinterpret_cast<const char* (*)()>(
            dlsym(dlopen("libQXSceneGraph.so", RTLD_NOW | RTLD_NOLOAD), "TakeSceneLog"));
        ASSERT_TRUE(takeLog);
        ScnShutdown();  // who asked for scenes before the library was loaded was told that there are none
        // A fatal failure in the base class only returns from that function. The macro makes this
        // one return, too, instead of going on with a half-made panel.
        ASSERT_NO_FATAL_FAILURE(TextOnPanelTest::SetUp());
        // A result other than zero means that OpenGL can't be used. GoogleTest runs TearDown after
        // a skip as well, so what was set up so far is still taken down.
        if (GLXInitSupport()) GTEST_SKIP() << "this X server has no OpenGL";
    }
    void TearDown() override {
        TextOnPanelTest::TearDown();
        // Comes after the panel is gone, since its views belong to the scene library until then.
        // The next test starts from a library that is shut down, as SetUp wants it.
        ScnShutdown();
    }
    // The control and its display part get the same place. A Rect is top, left, bottom, right, so
    // the default is 100 wide and 60 high, and the point (50, 30) is its middle.
    SceneGraph* AddScene(const Rect& place = {0, 0, 60, 100}) {
        auto* const control = AddControl<SceneGraph>(panel, 305, GetUInt32TDR(), place);
        display = AddPart<SceneGraphDisplayPart>(control, 352, kScenePart, place);
        return control;
    }
    // Does what a running program does: the reference goes into the control's data as well as to
    // the display, so that a later repaint from the data finds the same value. Pumping lets the
    // painting happen before a test reads pixels.
    void Show(SceneGraph* control, uint32_t refnum) {
        *static_cast<uint32_t*>(control->owner->DataPtr(control, 0)) = refnum;
        control->DisplayVal(nullptr, &refnum, 0);
        WindowsFixture::Pump();
    }
    uint32_t At(int x, int y) const { return WindowsFixture::PixelAt(window, x, y); }

    const char* (*takeLog)() = nullptr;
    SceneGraphDisplayPart* display = nullptr;
};

TEST_F(SceneGraphTest, ShowsTheSceneOfItsValueAndLetsTheMouseTurnIt) {
    SceneGraph* const control = AddScene();
    Open();
    EXPECT_EQ(kRed, At(50, 30));
    const TestContext context;
    const Held<AppRefCore> application = ApplicationOf(context);
    uint32_t refnum = 0;
    ASSERT_EQ(0, NewSceneNodeRefnum(*application, ScnCreateNode(SceneNode::kObject), &refnum));
    Show(control, refnum);
    EXPECT_EQ(kGreen, At(50, 30));
    // A program may have changed the scene, and writes the same reference once more.
    PropRequest value(GetUInt32TDR());
    value.value.SetInt32(int32_t(refnum));
    // Paints over the window behind the control's back. Green can then return only if the next
    // write repaints, although the reference it brings is the one already shown.
    XFillRectangle(gDisplay, WGetXWindow(window), DefaultGC(gDisplay, DefaultScreen(gDisplay)), 0, 0, 100, 60);
    EXPECT_NE(kGreen, At(50, 30));
    value.Write(control, {0x6332012});
    EXPECT_EQ(0, value.error);
    WindowsFixture::Pump();
    EXPECT_EQ(kGreen, At(50, 30));
    // No reference has this number. It must be told apart from zero, which does take the scene
    // away, as the next call shows.
    Show(control, refnum + 1000);
    EXPECT_EQ(kGreen, At(50, 30)) << "a stale reference changes nothing";
    Show(control, 0);
    EXPECT_EQ(kRed, At(50, 30));
    ProjRefRelease(refnum);

    PropRequest mode(GetUInt16TDR());
    mode.value.SetInt32(1);
    // Taking the log empties it, so what the earlier steps left there can't be mistaken for an
    // effect of the click.
    takeLog();
    ClickAt(20, 10);
    EXPECT_STREQ(takeLog(), "") << "until it may be turned";
    // The reply tells the caller that the control looks different now, while the error stays zero.
    // From here on the view takes the mouse.
    EXPECT_EQ(kReplyLookChanged, mode.Write(control, {0x50F27404}));
    EXPECT_EQ(0, mode.error);
    takeLog();
    ClickAt(20, 10);
    // The control sits in the panel's corner, so the point clicked reaches the view unchanged: one
    // entry for the press and one for the release.
    EXPECT_STREQ(takeLog(), "mouse 0 0 20 10\nmouse 2 0 20 10\n");

    auto* const copy = static_cast<SceneGraphDisplayPart*>(CopyObjectTree(display->heap, display));
    ASSERT_TRUE(copy && copy->View());
    // Starts as zero, so that a Get which writes nothing can't pass for the mode 1 set above.
    uint16_t itsMode = 0;
    copy->View()->Get(SceneView::kMouseMode, &itsMode, sizeof itsMode);
    EXPECT_EQ(itsMode, 1) << "a copy can be turned, too";
    // The copy was never put into a parts list, so nothing else would dispose of it.
    DisposeObjectTree(copy);
}

// When the control's owner is a reference control, it only tells the type of what is referred to
// and needs no view. Attached has to look at the owner and exchange the display part for a plain
// one, or back again.
TEST_F(SceneGraphTest, ShowsNoSceneAsTheTypeOfAReference) {
    const AppTexts templates;
    constexpr Rect kPlace = {20, 30, 80, 130};
    SceneGraph* const control = AddScene(kPlace);
    Open();
    auto* const reference = AddControl<StdRefNum>(panel, kRefNumClass, GetUInt32TDR(), kPlace);
    // The real owner is kept for the last round, which puts it back before the panel is taken
    // down.
    BasicObject* const itsOwner = std::exchange(control->owner, reference);
    // The second round changes nothing about the owner and shows that attaching again is harmless.
    // The third shows that the scene part comes back.
    for (const bool isType : {true, true, false}) {
        control->owner = isType ? reference : itsOwner;
        EXPECT_EQ(0u, control->Attached());
        // Still one part: the other kind takes the place of the old one instead of being added to
        // it, and the next lines check that it keeps the part number and the bounds.
        ASSERT_EQ(1, control->partsList->count);
        const auto* const area = static_cast<const Part*>(control->partsList->At(0));
        EXPECT_EQ(isType ? 9 : 352, ObjClassId(area));
        EXPECT_EQ(kScenePart, area->partID);
        EXPECT_TRUE(DEqualRect(&kPlace, &area->bounds));
        EXPECT_EQ(isType, !control->Display());
        ImageData image = {};
        // Without a display there is nothing to take an image of, and the method says so with
        // 1054. The image is disposed of in either case, as it is empty when the call fails.
        EXPECT_EQ(isType ? 1054 : 0, CallMethod(control, 0x50F27004, {{{}, &image}}));
        IDisposeImageData(&image);
    }
}

TEST_F(SceneGraphTest, AnswersForItsViewAndItsArea) {
    SceneGraph* const control = AddScene({20, 30, 80, 130});
    Open();
    PropRequest number(GetInt32TDR());
    number.Read(control, {0x50F2740A});
    // The place is 20, 30, 80, 130, so the left side is 30 and the width below is 130 - 30 = 100.
    EXPECT_EQ(number.value.GetInt32(), 30);
    number.Read(control, {0x50F27407});
    EXPECT_EQ(number.value.GetInt32(), 100);
    PropRequest redraws(GetBooleanTDR());
    redraws.Read(control, {0x50F2740C});
    EXPECT_TRUE(*static_cast<uint8_t*>(redraws.value.data));
    *static_cast<uint8_t*>(redraws.value.data) = 0;
    redraws.Write(control, {0x50F2740C});
    *static_cast<uint8_t*>(redraws.value.data) = 1;
    // The buffer was set to 1 after the write, so a zero can only come from this read.
    redraws.Read(control, {0x50F2740C});
    EXPECT_FALSE(*static_cast<uint8_t*>(redraws.value.data)) << "what was written";

    ImageData image = {};
    EXPECT_EQ(0, CallMethod(control, 0x50F27004, {{{}, &image}}));
    ASSERT_TRUE(image.image);
    EXPECT_EQ(image.right - image.left, 100);
    // The pixels follow a count of four bytes, so bytes 4 and 5 are the red and green of the first
    // pixel. FF and 00 are the red of a view without a scene.
    EXPECT_EQ((*image.image)[4], 0xFF);
    EXPECT_EQ((*image.image)[5], 0);
    IDisposeImageData(&image);

    takeLog();
    const Rect larger = {20, 30, 120, 230};
    // The new bounds are 230 - 30 = 200 wide and 120 - 20 = 100 high, and the view must hear of
    // them in that order.
    display->Size(&larger, 0);
    EXPECT_NE(std::string(takeLog()).find("200 100"), std::string::npos);
}

// Saves only some settings of a view and expects exactly these after loading. What the stream
// leaves out has to stay unset, as the first matrix does.
TEST_F(SceneGraphTest, KeepsTheViewOfItsFile) {
    HeapStream out;
    // Each Object or Array stays open until its Close, so the calls nest as the objects do: root,
    // front panel, its list, the control, its parts list and the part. The numbers at the end are
    // the objects' identities in the stream and must differ.
    out.Object(kRootObjectTag, kExtensionClass, 1).Object(SaveTag("root"), kFrontPanelClass, 2);
    out.Array(SaveTag("ddoList"), 1).Object(kArrayElementTag, kFPDCOClass, 10).Object(SaveTag("ddo"), 305, 11);
    out.Shorts(SaveTag("bounds"), {0, 0, 50, 50}).Array(SaveTag("partsList"), 1).Object(kArrayElementTag, 352, 12);
    out.Int(SaveTag("partID"), kScenePart).Shorts(SaveTag("bounds"), {0, 0, 50, 50}).Open(SaveTag("sceneView"));
    out.Array(1, 16);
    // The elements are the bits of floats: 0x40000000 is 2.0. Only element 3 has a value, which
    // GetElement(3, 0) has to find, so a matrix read with its rows and columns exchanged would
    // fail.
    for (int i = 0; i < 16; i++) out.Int(kArrayElementTag, i == 3 ? 0x40000000 : 0);
    // Field 3 is the mouse mode as a whole number. Field 5 is the scale, again as float bits:
    // 0x40400000 is 1.5 times 2, so 3.0.
    out.Close(1).Int(3, 2).Int(5, 0x40400000);
    // The closing tags come in the reverse order of the opening ones.
    out.Close(SaveTag("sceneView")).Close(kArrayElementTag).Close(SaveTag("partsList")).Close(SaveTag("ddo"));
    out.Close(kArrayElementTag).Close(SaveTag("ddoList")).Close(SaveTag("root")).Close(kRootObjectTag);
    ObjectHeap* const heap = NewObjHeap(kPanelHeap, kExtensionClass, 0);
    // The VI gets the heap before it is filled, so the objects belong to a VI while they are
    // loaded.
    ASSERT_EQ(0, vi->SetFPHeap(heap));
    ASSERT_EQ(0, LoadHeap(heap, kBinary2, out.Bytes().data(), out.Bytes().size(), 0x22308000, nullptr));
    auto* const root = static_cast<SuperCluster*>(HeapExtension(heap)->root);
    auto* const control = static_cast<SceneGraph*>(static_cast<FPDCO*>(root->ddoList->At(0))->ddo);
    auto* const part = static_cast<SceneGraphDisplayPart*>(control->partsList->At(0));
    ASSERT_TRUE(part->View());
    uint16_t mode = 0;
    part->View()->Get(SceneView::kMouseMode, &mode, sizeof mode);
    EXPECT_EQ(mode, 2);
    float scale = 0;
    part->View()->Get(SceneView::kScale, &scale, sizeof scale);
    EXPECT_EQ(scale, 3);
    const ScnOwned<SceneMatrix> matrix(part->View()->GetMatrix(SceneView::kSecondMatrix));
    ASSERT_TRUE(matrix);
    EXPECT_EQ(matrix->GetElement(3, 0), 2);
    EXPECT_FALSE(part->View()->GetMatrix(SceneView::kFirstMatrix));
}

}  // namespace
