/*
 * Reads and writes properties of a panel and its pane and calls their methods, then checks the
 * answers against the objects, the window's pixels or the order in the pane. A property goes
 * through a PropRequest, which is made with the type of the value and keeps the value and the
 * error of the last Read or Write. Methods go through CallMethod, which returns the error and
 * takes its arguments as pointers to typed data. Objects travel as refnums, which ResolveQXObjRef
 * turns back into objects for comparison. The VI, its window and the three booleans come from the
 * base fixture.
 */
#include <cstring>

#include "context/Contexts.h"
#include "heapobjs/Above.h"
#include "heapobjs/Invalidation.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/PanelImages.h"
#include "heapobjs/PropCallHelper.h"
#include "heapobjs/Selection.h"
#include "heapobjs/SuperCluster.h"
#include "panel/BooleansOnPanel.h"
#include "panel/KeyFocus.h"
#include "panel/WindowAreas.h"
#include "panel/WindowPicture.h"
#include "panel/WindowState.h"
#include "server/References.h"
#include "tdcore/TDArray.h"
#include "typedesc/ObjectClasses.h"

namespace {

// The type given to PropRequest must suit the ID: the lists of controls, decorations, objects and
// panes are read as arrays of 32-bit refnums, kFocus as a single refnum, kDefers and kMenuBar as
// booleans.
constexpr uint32_t kControls = 0x6348801, kDecorations = 0x6348802, kObjects = 0x6348803, kDefers = 0x6348805,
                   kPanes = 0x6348806, kFocus = 0x6348808, kMenuBar = 0x6348809;

class PanelPropertiesTest : public BooleansOnPanelTest {
protected:
    void SetUp() override {
        // A fatal failure in the base's SetUp only returns from that function. Without this macro
        // the next line would go on to use a VI that may not be there.
        ASSERT_NO_FATAL_FAILURE(BooleansOnPanelTest::SetUp());
        panel = static_cast<SuperCluster*>(HeapExtension(vi->GetFPHeap())->root);
    }
    // Reads a property that holds an array of refnums and resolves each one, in the order given.
    // Without a second argument the panel is asked.
    std::vector<BasicObject*> List(uint32_t id, BasicObject* of = nullptr) const {
        PropRequest request(GetInt32ArrayTDR());
        request.Read(of ? of : panel, {id});
        EXPECT_EQ(0, request.error);
        std::vector<BasicObject*> found;
        for (int32_t i = 0; i < request.value.ArrayElementCount(); i++)
            found.push_back(ResolveQXObjRef(uint32_t(request.value.Element(i).GetInt32()))->GetObject());
        return found;
    }
    SuperCluster* panel = nullptr;
};

TEST_F(PanelPropertiesTest, ItsObjectsAreListed) {
    using Objects = std::vector<BasicObject*>;
    Pane* const pane = panel->GetPane();
    auto* const line = AddToPane<Cosmetic>(pane, kCosmeticClass, {0, 0, 5, 5});
    auto* const group = AddToPane<Grouper>(pane, kGrouperClass);
    auto* const inGroup = AddPart<Cosmetic>(group, kCosmeticClass, 0, {0, 0, 5, 5});
    // Each list must match in order as well as in content. The line inside the group counts as a
    // decoration like the one outside, while the group itself is in none of these lists.
    EXPECT_EQ(Objects({booleans[0], booleans[1], booleans[2]}), List(kControls));
    EXPECT_EQ(Objects({line, inGroup}), List(kDecorations));
    EXPECT_EQ(Objects({booleans[0], booleans[1], booleans[2], line, inGroup}), List(kObjects));
    EXPECT_EQ(Objects({pane}), List(kPanes));
    // The pane has an ID of its own for its controls; the tests below use it to see their order.
    EXPECT_EQ(Objects({booleans[0], booleans[1], booleans[2]}), List(0x18166801, pane));
    PropRequest request(GetInt32ArrayTDR());
    request.Write(panel, {kControls});
    EXPECT_EQ(kErrReadOnly, request.error);
}

TEST_F(PanelPropertiesTest, APaneHasAPictureBehindItsObjects) {
    constexpr uint32_t kPicture = 0x1816680B;
    const TDImpPtr bytes = MakeArrayTD(1, GetUInt8TDR()), colors = MakeArrayTD(1, GetUInt32TDR());
    const TDImpPtr edges =
        (MakeClusterTD() << GetInt16TDR() << GetInt16TDR() << GetInt16TDR() << GetInt16TDR()).Canonical();
    PropRequest picture(
        (MakeClusterTD() << GetInt32TDR() << GetInt32TDR() << bytes << bytes << colors << edges).Canonical());
    Pane* const pane = panel->GetPane();
    pane->bounds = {0, 0, 100, 200};
    // Reading first fills the whole cluster, so only the elements that matter need to be changed
    // below.
    picture.Read(pane, {kPicture});
    EXPECT_EQ(0, picture.error);
    // The pixels are 2 rows of 3, with 3 bytes each and no padding, which makes 18 bytes. The 24
    // bits per pixel and the edges, bottom 2 and right 3, have to agree with that.
    ASSERT_EQ(0, picture.value.Element(2).SetArraySize(2 * 3 * 3));
    for (int32_t i = 0; i < 18; i += 3) picture.value.Element(2).Element(i).SetInt32(0xFF);  // red
    picture.value.Element(1).SetInt32(24);
    picture.value.Element(5).Element(2).SetInt32(2);
    picture.value.Element(5).Element(3).SetInt32(3);
    EXPECT_EQ(kReplyRedrawn, picture.Write(pane, {kPicture}));
    ASSERT_EQ(0, picture.error);
    WindowsFixture::Pump();
    // The middle of the pane, which is 200 wide and 100 high.
    EXPECT_EQ(0xFF0000u, WindowsFixture::PixelAt(window, 100, 50));
    picture.Read(pane, {kPicture});
    EXPECT_EQ(0, picture.error);
    EXPECT_EQ(18, picture.value.Element(2).ArrayElementCount());
    // A picture with nothing in it takes the old one away: the pane's image goes back to 0.
    picture.value.InitDefault();
    picture.Write(pane, {kPicture});
    EXPECT_EQ(0, pane->image);
}

TEST_F(PanelPropertiesTest, MethodsOfPanesOrderAndScaleTheirObjects) {
    enum Method : uint32_t { kSetScaling = 0x64AFA408, kGetScaling, kReorder = 0x64AFA40C };
    using Objects = std::vector<BasicObject*>;
    Pane* const pane = panel->GetPane();
    const QXLocalValue refnums(GetInt32ArrayTDR());
    ASSERT_EQ(0, QXDataPtr(refnums).SetArraySize(1));
    uint32_t refnum = 0;
    int32_t number = 0;
    const auto run = [&](uint32_t id, const QXDataPtr& first, const QXDataPtr& second) {
        return CallMethod(pane, id, {{}, first, second});
    };
    // Both point at the local variables, so setting number or refnum changes the next call's
    // arguments, and kGetScaling writes its answers there.
    const QXDataPtr mode{GetInt32TDR(), &number}, object{GetUInt32TDR(), &refnum};
    // As the checks below show, how is 0 for the front, 1 for a step forward, 2 for a step back
    // and 3 for the very back. Index 0 of the pane's list is the front. Note that each call leaves
    // its object's refnum and its number behind in the shared variables.
    const auto reorder = [&](BasicObject* moved, int32_t how) {
        EXPECT_EQ(0, GetObjRefnum(moved, 0, -1, 0, nullptr, &refnum));
        refnums.Element(0).SetInt32(int32_t(refnum));
        number = how;
        return run(kReorder, refnums, mode);
    };
    // Starting from 0, 1, 2, moving the last to the front gives 2, 0, 1. A step back then gives 0,
    // 2, 1, and a further step for the one at the back changes nothing but is no error.
    EXPECT_EQ(0, reorder(booleans[2], 0));
    EXPECT_EQ(Objects({booleans[2], booleans[0], booleans[1]}), List(0x18166801, pane));
    EXPECT_EQ(0, reorder(booleans[2], 2));
    EXPECT_EQ(0, reorder(booleans[1], 2)) << "it is at the back";
    EXPECT_EQ(Objects({booleans[0], booleans[2], booleans[1]}), List(0x18166801, pane));
    BasicObject* const attachment = AddToPane<Cosmetic>(pane, kAttachmentClass);
    const ObjList* const order = pane->zPlaneList;
    for (const bool isInFront : {false, true}) {
        EXPECT_EQ(0, reorder(attachment, isInFront ? 0 : 3));
        // Here a boolean is next to the attachment and is told to step past it. The attachment
        // must keep its place at the end of the list.
        EXPECT_EQ(0, reorder(booleans[isInFront ? 0 : 1], isInFront ? 1 : 2));
        EXPECT_EQ(attachment, order->At(isInFront ? 0 : order->count - 1)) << "it doesn't count as a step";
    }
    EXPECT_EQ(1742, reorder(panel, 0)) << "is on no pane";

    number = 2;
    // refnum still names the panel from the last reorder. Mode 2 needs an object of this pane, so
    // the call fails until refnum is that of a boolean.
    EXPECT_EQ(1742, run(kSetScaling, mode, object));
    ASSERT_EQ(0, GetObjRefnum(booleans[1], 0, -1, 0, nullptr, &refnum));
    EXPECT_EQ(0, run(kSetScaling, mode, object));
    const uint32_t wanted = refnum;
    // Cleared so that the values checked next can only come from kGetScaling.
    number = refnum = 0;
    EXPECT_EQ(0, run(kGetScaling, mode, object));
    EXPECT_EQ(2, number);
    EXPECT_EQ(wanted, refnum);
    number = 1;
    // Mode 1 does without an object, and the one set before is forgotten: the refnum read back is
    // 0.
    EXPECT_EQ(0, run(kSetScaling, mode, {}));
    EXPECT_EQ(0, run(kGetScaling, mode, object));
    EXPECT_EQ(1, number);
    EXPECT_EQ(0u, refnum);
}

TEST_F(PanelPropertiesTest, MethodsOfPanelsReorderWhatIsSelected) {
    constexpr uint32_t kToTop = 0x634840B, kUp = 0x634840D, kOwnReference = 0x6327400;
    using Objects = std::vector<BasicObject*>;
    // The selection needs a list in the panel's own heap before anything can be selected.
    HeapExtension(panel->heap)->selection = NewObjList(panel->heap, 0);
    ASSERT_EQ(0, SelectObjInHeap(panel->heap, booleans[2], false));
    // These methods take no arguments and work on the selection: 0, 1, 2 becomes 0, 2, 1 by one
    // step up, and then 2, 0, 1.
    EXPECT_EQ(0, CallMethod(panel, kUp, {}));
    EXPECT_EQ(Objects({booleans[0], booleans[2], booleans[1]}), List(0x18166801, panel->GetPane()));
    EXPECT_EQ(0, CallMethod(panel, kToTop, {}));
    EXPECT_EQ(Objects({booleans[2], booleans[0], booleans[1]}), List(0x18166801, panel->GetPane()));

    uint32_t refnum = 0;
    // The info table is held just for the call and given back afterwards; the refnum must still
    // resolve after that.
    GetObjInfoTableIdx();
    EXPECT_EQ(0, CallMethod(booleans[1], kOwnReference, {{GetUInt32TDR(), &refnum}}));
    DisposeObjInfoTableIdx();
    ASSERT_NE(0u, refnum);
    EXPECT_EQ(booleans[1], ResolveQXObjRef(refnum)->GetObject());
}

TEST_F(PanelPropertiesTest, UpdatesWaitUntilTheyMayBeShown) {
    auto* const bar = AddToPane<Cosmetic>(panel->GetPane(), kCosmeticClass, {5, 80, 25, 100});
    bar->image = GetPanelImage(346);
    PropRequest defers(GetBooleanTDR());
    *static_cast<uint8_t*>(defers.value.data) = true;
    defers.Write(panel, {kDefers});
    // Deferring twice and allowing once must end the deferral, so it is a switch and not a count.
    defers.Write(panel, {kDefers});
    EXPECT_TRUE(PanelDrawingSuspended(panel->heap));
    const std::vector<uint32_t> before = PictureOf(window);
    bar->fgColor = 0xFF0000;
    // The change is asked to be drawn while drawing is suspended, so the picture stays the same.
    // It must appear when the deferral ends, with no further oUpdate.
    oUpdate(bar, 0);
    EXPECT_EQ(before, PictureOf(window));
    *static_cast<uint8_t*>(defers.value.data) = false;
    defers.Write(panel, {kDefers});
    EXPECT_FALSE(PanelDrawingSuspended(panel->heap));
    EXPECT_NE(before, PictureOf(window));

    *static_cast<uint8_t*>(defers.value.data) = true;
    defers.Write(panel, {kDefers});
    ShowRunState(*vi);
    EXPECT_FALSE(PanelDrawingSuspended(panel->heap)) << "the end of a program ends that, too";
}

TEST_F(PanelPropertiesTest, AClosedPanelTellsWhetherItWillShowItsMenuBar) {
    vi->windowFlags = kFrameMenuBar;
    // There is no window now to ask, so the wish has to be kept with the VI and read back from
    // there.
    ClosePanel(panel->heap);
    PropRequest menuBar(GetBooleanTDR());
    uint8_t& shows = *static_cast<uint8_t*>(menuBar.value.data);
    for (const uint8_t wanted : {1, 0, 1}) {
        shows = wanted;
        menuBar.Write(panel, {kMenuBar});
        // Set to the opposite, so a Read that leaves the value alone would be noticed.
        shows = !wanted;
        menuBar.Read(panel, {kMenuBar});
        EXPECT_EQ(wanted, shows);
    }
}

TEST_F(PanelPropertiesTest, TheControlWithTheFocusIsKnown) {
    PropRequest focus(GetUInt32TDR());
    // Any value but 0 will do: with no focus, Read must overwrite it with 0 and report no error.
    focus.value.SetInt32(7);
    focus.Read(panel, {kFocus});
    EXPECT_EQ(0, focus.error);
    EXPECT_EQ(0, focus.value.GetInt32());
    ASSERT_EQ(0, SetKeyFocus(panel->heap, booleans[1], 0, nullptr));
    focus.Read(panel, {kFocus});
    EXPECT_EQ(booleans[1], ResolveQXObjRef(uint32_t(focus.value.GetInt32()))->GetObject());
}

}  // namespace
