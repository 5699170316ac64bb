/*
 * Moves and copies panel objects with the mouse and checks where they end up: in their own panel,
 * in another one, outside a subpanel or in a dialog. GrabObjects follows the mouse itself and
 * returns when the button is up. So a test sends the press, then queues the moves and the release
 * or posts a procedure that releases later, and only then calls it. The press lies on empty ground
 * and the record names the object, so what counts is the way {v, h} from kPress.
 */
#include "actions/Grabbing.h"

#include "AppTexts.h"
#include "actions/DragMouse.h"
#include "controls/Array.h"
#include "controls/Boolean.h"
#include "dialogs/Dialogs.h"
#include "heapobjs/MultiCosmetic.h"
#include "heapobjs/RectText.h"
#include "heapobjs/Selection.h"
#include "mgcore/MGAppInterface.h"
#include "panel/KeyFocus.h"
#include "tables/OlderTables.h"
#include "tables/TableOnPanel.h"
#include "tables/Tree.h"
#include "tdcore/TDArray.h"
#include "undo/Transactions.h"
#include "vi/VIDisposal.h"
#include "vicontrols/SubPanel.h"

namespace {

TEST(GrabHasMovedTest, AClickIsNoMove) {
    const uint32_t now = MilliSecs();
    EXPECT_TRUE(GrabHasMoved(now, false, {0, 0})) << "it was selected";
    // The distance is measured straight: 16 * 16 + 12 * 12 = 400 is 20 pixels and still a click,
    // while 13 across makes 425 and is a move. After 301 ms no distance is needed.
    EXPECT_FALSE(GrabHasMoved(now, true, {16, 12})) << "20 pixels";
    EXPECT_TRUE(GrabHasMoved(now, true, {16, 13}));
    EXPECT_TRUE(GrabHasMoved(now - 301, true, {0, 0}));
}

class GrabbingThreadTest : public TextOnPanelTest {
protected:
    void SetUp() override {
        ASSERT_NO_FATAL_FAILURE(TextOnPanelTest::SetUp());
        HeapExtension(vi->GetFPHeap())->selection = NewObjList(vi->GetFPHeap(), 0);
        control = AddControl<StdBool>(panel, kBooleanClass, GetBooleanTDR(), {60, 60, 80, 100});
        AddPart<MultiCosmetic>(control, kMultiCosmeticClass, kButtonPart, {60, 60, 80, 100});
        decoration = AddToPane<Cosmetic>(panel->GetPane(), kCosmeticClass, {40, 60, 50, 80});
        Open();
    }
    // The press is on nothing: only the way counts.
    static constexpr Point kPress = {85, 150};
    // Leaves the button down, so the caller must see to a release. The global position starts as
    // the one in the window and is converted in place.
    ActionRecord PressFor(BasicObject* object) const {
        SendMouse(window, ButtonPress, kPress.h, kPress.v);
        WindowsFixture::Pump();
        ActionRecord record;
        record.event.what = weMouseDown;
        record.event.input.where = record.event.input.globalWhere = kPress;
        WLocalToGlobal(window, &record.event.input.globalWhere);
        record.grab.object = object;
        return record;
    }
    uint32_t Grab(BasicObject* object, Point by, uint32_t options = 0, uint32_t limits = 0) {
        ActionRecord record = PressFor(object);
        record.options = options;
        record.grab.options = limits;
        // Goes 5 up and 3 across, so a grab along an axis takes the vertical one, whatever the way
        // to the release is.
        SendMouse(window, MotionNotify, kPress.h + 3, kPress.v - 5);
        SendMouse(window, ButtonRelease, kPress.h + by.h, kPress.v + by.v);
        // Waits until the server has handled the events sent so far, so that GrabObjects finds
        // them when it starts.
        XSync(gDisplay, 0);
        const uint32_t reply = GrabObjects(vi->GetFPHeap(), record);
        WindowsFixture::Pump();
        return reply;
    }
    static DDO* ControlAt(const SuperCluster* panel, int32_t index) {
        return index < panel->ElementCount() ? static_cast<DDO*>(static_cast<FPDCO*>(panel->ddoList->At(index))->ddo)
                                             : nullptr;
    }
    // The copy may come before or behind the original, so this takes the one of the first two that
    // isn't the control. It is of use only with two elements on the panel.
    DDO* Copy() const { return ControlAt(panel, ControlAt(panel, 0) == control ? 1 : 0); }
    // From the press to a point in another window.
    Point WayTo(WindHandle there, Point where) const {
        // Goes through global coordinates, as the two windows have different origins, and
        // subtracts the press, which Grab adds again.
        WLocalToGlobal(there, &where);
        WGlobalToLocal(window, &where);
        return {int16_t(where.v - kPress.v), int16_t(where.h - kPress.h)};
    }
    static uint8_t& ValueOf(DDO* boolean) { return *static_cast<uint8_t*>(boolean->owner->DataPtr(boolean, 0)); }

    StdBool* control = nullptr;
    Cosmetic* decoration = nullptr;
};

TEST_F(GrabbingThreadTest, SelectedObjectsMoveTogether) {
    ObjectHeap* const heap = vi->GetFPHeap();
    ASSERT_EQ(0u, AddToHeapSelection(heap, decoration));
    ASSERT_EQ(0u, AddToHeapSelection(heap, control));
    // Only the control is grabbed, but the decoration is selected too and goes the same way: top
    // 60 - 30 = 30 and 40 - 30 = 10. A single undo brings both back.
    EXPECT_EQ(0u, Grab(control, {-30, -40}));
    EXPECT_EQ("30 20 50 60", ::Text(control->bounds));
    EXPECT_EQ("10 20 20 40", ::Text(decoration->bounds));
    EXPECT_EQ(0, UndoRedo(vi.get(), kUndo));
    EXPECT_EQ("60 60 80 100", ::Text(control->bounds));
    EXPECT_EQ("40 60 50 80", ::Text(decoration->bounds));
    EXPECT_EQ(0, UndoRedo(vi.get(), kRedo));
    EXPECT_EQ("30 20 50 60", ::Text(control->bounds));

    // The release is 50 across and only 5 up, but the first move has chosen the vertical axis: the
    // tops go from 10 to 5 and from 30 to 25, and the left sides stay at 20.
    EXPECT_EQ(0u, Grab(decoration, {-5, 50}, kGrabAlongAxis));
    EXPECT_EQ("5 20 15 40", ::Text(decoration->bounds)) << "the mouse went up first";
    EXPECT_EQ("25 20 45 60", ::Text(control->bounds));
}

TEST_F(GrabbingThreadTest, OutlinesShowWhereTheObjectsWouldLie) {
    static WindHandle its;
    static int32_t looks;
    // The move below is 30 up and 40 to the left, which puts the outline at 30 20 50 60. The two
    // pixels lie just outside its top and left edges. These variables are static because the
    // procedures can have no captures.
    static const auto isSeen = [] {
        return !WindowsFixture::PixelAt(its, 40, 29) && !WindowsFixture::PixelAt(its, 19, 40);
    };
    static bool wasSeen;
    its = window;
    looks = wasSeen = false;
    EXPECT_FALSE(isSeen());
    const UserProc letGo = [](uint64_t, uint64_t, uint64_t, uint64_t) {
        wasSeen = isSeen();
        SendMouse(its, ButtonRelease, kPress.h, kPress.v);
    };
    // Puts the release off while it returns true. The limit of 1000 looks lets the test fail
    // instead of hanging when no outline appears.
    const DeferProc untilItIsSeen = [](uint64_t, uint64_t, uint64_t, uint64_t) { return !isSeen() && ++looks < 1000; };
    const ActionRecord record = PressFor(control);
    PostUserProcEvent(letGo, 0, 0, 0, 0, false, untilItIsSeen);
    SendMouse(window, MotionNotify, 110, 55);
    XSync(gDisplay, 0);
    EXPECT_EQ(0u, GrabObjects(vi->GetFPHeap(), record));
    WindowsFixture::Pump();
    EXPECT_TRUE(wasSeen);
    EXPECT_FALSE(isSeen());
    EXPECT_EQ("60 60 80 100", ::Text(control->bounds)) << "the mouse came back";
}

TEST_F(GrabbingThreadTest, ThePaneScrollsWhenTheMouseLeavesIt) {
    static Pane* pane;
    static WindHandle its;
    static int32_t looks;
    pane = panel->GetPane();
    pane->paneFlags |= Pane::kHasVerticalBar;
    // Gives the pane something below its visible part to scroll to.
    AddToPane<Cosmetic>(pane, kCosmeticClass, {300, 60, 310, 80});
    its = window;
    looks = 0;
    const UserProc letGo = [](uint64_t, uint64_t, uint64_t, uint64_t) {
        SendMouse(its, ButtonRelease, kPress.h, kPress.v);
    };
    const DeferProc untilItHasScrolled = [](uint64_t, uint64_t, uint64_t, uint64_t) {
        return !pane->origin.v && ++looks < 1000;
    };
    const ActionRecord record = PressFor(decoration);
    PostUserProcEvent(letGo, 0, 0, 0, 0, false, untilItHasScrolled);
    SendMouse(window, MotionNotify, 100, 110);
    XSync(gDisplay, 0);
    EXPECT_EQ(0u, GrabObjects(vi->GetFPHeap(), record));
    WindowsFixture::Pump();
    // Scrolling down makes the origin negative.
    EXPECT_GT(0, pane->origin.v);
}

TEST_F(GrabbingThreadTest, CopiesHaveTheValue) {
    ValueOf(control) = true;
    // The limit wins over the wish to copy: there is no new object, and the control isn't moved
    // instead either.
    EXPECT_EQ(0u, Grab(control, {-50, -50}, kGrabCopies, kGrabNeverCopies));
    EXPECT_EQ(1, panel->ElementCount());
    EXPECT_EQ(0u, Grab(control, {-50, -50}, kGrabCopies));
    // The first pass checks the fresh copy, then undoes and redoes it; the second checks the
    // redone one, which must have the same place and value. The copy is looked up anew in each
    // pass, since the undo has removed it.
    for (const bool isFirst : {true, false}) {
        ASSERT_EQ(2, panel->ElementCount());
        DDO* const copy = Copy();
        EXPECT_EQ("10 10 30 50", ::Text(copy->bounds));
        EXPECT_TRUE(ValueOf(copy));
        EXPECT_EQ("60 60 80 100", ::Text(control->bounds));
        if (!isFirst) break;
        EXPECT_EQ(0, UndoRedo(vi.get(), kUndo));
        EXPECT_EQ(1, panel->ElementCount());
        EXPECT_EQ(control, ControlAt(panel, 0));
        EXPECT_EQ(0, UndoRedo(vi.get(), kRedo));
    }
}

TEST_F(GrabbingThreadTest, CopiesOfArraysHaveTheirElements) {
    const TDImpPtr type = MakeArrayTD(1, GetInt32TDR());
    const Rect place = {60, 110, 80, 140};
    auto* const array = AddControl<IndexArray>(panel, kArrayClass, type, place);
    AddPart<Cosmetic>(array, kCosmeticClass, kContentPart, place);
    const int32_t numbers[] = {5, 6, 7};
    ASSERT_EQ(0, (QXDataPtr{type, array->owner->DataPtr(array, 0)}.SetNumericArray(kTCInt32, numbers, 3)));
    EXPECT_EQ(0u, Grab(array, {-50, -50}, kGrabCopies));
    // These are the control, the array and the copy, in an order the test doesn't rely on.
    ASSERT_EQ(3, panel->ElementCount());
    DDO* copy = nullptr;
    for (int32_t i = 0; i < 3; i++)
        if (DDO* const one = ControlAt(panel, i); one != array && one != control) copy = one;
    const QXDataPtr value{ObjGetTDR(copy), copy->owner->DataPtr(copy, 0)};
    ASSERT_EQ(3, value.ArrayElementCount());
    for (int32_t i = 0; i < 3; i++) EXPECT_EQ(numbers[i], value.Element(i).GetInt32());
}

TEST_F(GrabbingThreadTest, AnotherPanelGetsCopies) {
    const std::unique_ptr<VirtualInstrument> other(CreateVI(kStandardVI, {}, nullptr));
    SuperCluster* const its = MakeFullPanel(*other);
    ASSERT_TRUE(OpenFrontPanel(other.get(), true));
    const WindHandle there = HeapGetWindow(other->GetFPHeap());
    WMove(there, 500, 400);
    WindowsFixture::Pump();
    const Point by = WayTo(there, {55, 60});
    EXPECT_EQ(0u, Grab(control, by, 0, kGrabKeepsPanel));
    EXPECT_EQ(0, its->ElementCount());
    EXPECT_EQ(0u, Grab(control, by));
    ASSERT_EQ(1, its->ElementCount());
    // The press was 85 - 60 = 25 below the top of the control, and the drop at 55 keeps that
    // distance: 55 - 25 = 30. The original stays, as another panel gets a copy and not the object.
    EXPECT_EQ(30, ControlAt(its, 0)->bounds.top);
    EXPECT_EQ("60 60 80 100", ::Text(control->bounds));
}

TEST_F(GrabbingThreadTest, APanelInASubPanelKeepsWhatIsMovedInIt) {
    const std::unique_ptr<VirtualInstrument> other(CreateVI(kStandardVI, {}, nullptr));
    SetPurgeability(*other, false);  // this test has it
    SuperCluster* const its = MakeFullPanel(*other, {0, 0, 45, 85});
    ObjectHeap* const inner = other->GetFPHeap();
    HeapExtension(inner)->selection = NewObjList(inner, 0);
    auto* const lamp = AddControl<StdBool>(its, kBooleanClass, GetBooleanTDR(), {20, 5, 30, 25});
    const Rect place = {50, 110, 95, 195};
    auto* const group = AddToPane<Grouper>(panel->GetPane(), kGrouperClass, place);
    auto* const subPanel = AddPart<StdSubPanel>(group, kSubPanelClass, 0, place);
    AddPart<Cosmetic>(subPanel, kCosmeticClass, kContentPart, place);
    ASSERT_EQ(0, subPanel->Insert(*other));
    WindowsFixture::Pump();

    EXPECT_EQ(0u, Grab(lamp, {-10, 20}));
    EXPECT_EQ("10 25 20 45", ::Text(lamp->bounds));
    EXPECT_EQ(its, FocusOf(inner));
    // Each heap has its own focus: the inner one is on its panel, the outer one on the subpanel
    // around it.
    EXPECT_EQ(subPanel, FocusOf(panel->heap));
    Key(XK_Tab);
    EXPECT_EQ(lamp, FocusOf(inner)) << "the first control there";

    for (const uint32_t limits : {uint32_t{kGrabKeepsPanel}, 0u}) {
        // The press lies in the subpanel, and 100 to the left of it is the outer panel. The lamp
        // itself stays in both rounds; only without the limit does the outer panel gain an object.
        EXPECT_EQ(0u, Grab(lamp, {0, -100}, 0, limits));
        EXPECT_EQ("10 25 20 45", ::Text(lamp->bounds));
        EXPECT_EQ(limits ? 1 : 2, panel->ElementCount()) << "the panel around it gets a copy";
    }
    DDO* const copy = Copy();
    ASSERT_TRUE(copy);
    // In the window the lamp lies at 50 + 10 = 60 and 110 + 25 = 135, and 135 - 100 = 35 is the
    // left side of the copy.
    EXPECT_EQ("60 35 70 55", ::Text(copy->bounds));
    // Must come before the end of the test, which destroys the VI shown in there.
    subPanel->Remove();
}

TEST_F(GrabbingThreadTest, TheNameInATableDoesntStaySelected) {
    auto* const table = AddControl<DDO>(panel, kOlderTableClass, GetStringTDR(), {10, 110, 50, 190});
    for (const int16_t partID : {kTextPart, kLabelPart}) {
        Label* const text = AddText(table, partID, {10, 110, 30, 190});
        EXPECT_EQ(0u, Grab(text, {}));
        EXPECT_EQ(partID == kLabelPart, HeapSelectionContains(panel->heap, text));
    }
}

TEST_F(GrabbingThreadTest, ADialogGetsThemInItsTree) {
    static bool isOpen;
    static std::vector<uint32_t> told;
    const AppTexts texts;
    // Allows a drop only when the test says so and notes each action the dialog is told of. It has
    // no captures, hence the static variables.
    const DialogProc take = [](WEvent* event, ObjectHeap*, void*) {
        if (event->what == weDlgAllowDrop) return int32_t(isOpen);
        if (event->what == weDlgDoit) told.push_back(ItemEventOf(*event).action);
        return 0;
    };
    ObjectHeap* const dialog = DlgLoad(MGApp()->GetAppResFile(), 1800, nullptr, kDecoratedStyle, take, nullptr);
    ASSERT_TRUE(dialog);
    const Rect place = {0, 0, 80, 100};
    auto* const tree = AddControl<Tree>(DialogRoot(dialog), kTreeClass, GetStringTDR(), place);
    // Puts the tree in front of what the dialog already has there, so that the drop meets it
    // first.
    ObjListBringToFront(DialogRoot(dialog)->GetPane()->zPlaneList, tree->owner);
    AddTableParts(tree, place, false);
    const WindHandle there = HeapGetWindow(dialog);
    WMove(there, 500, 400);
    WBringToFront(there);
    WindowsFixture::Pump();
    const Point by = WayTo(there, {30, 40});
    for (const bool allows : {false, true}) {
        isOpen = allows;
        // Cleared in each round, so that an action from the round before can't pass for a new one.
        told.clear();
        EXPECT_EQ(0u, Grab(control, by));
        EXPECT_EQ(allows, !told.empty() && told.back() == kGrabAction);
    }
    EXPECT_FALSE(GrabRuns());

    HeapExtension(dialog)->selection = NewObjList(dialog, 0);
    told.clear();
    ActionRecord record;
    record.grab.object = tree;
    WLocalToGlobal(there, &record.event.input.globalWhere);
    // The record's position in the window is {0, 0}, and the button goes up at that same place, so
    // there is no way at all. The dialog must hear of the grab nevertheless.
    SendMouse(there, ButtonRelease, 0, 0);
    XSync(gDisplay, 0);
    EXPECT_EQ(0u, GrabObjects(dialog, record));
    EXPECT_TRUE(!told.empty() && told.back() == kGrabAction) << "its own objects, which nobody moved";
    DlgUnload(dialog);
}

}  // namespace
