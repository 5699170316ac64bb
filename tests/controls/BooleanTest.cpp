/*
 * Presses one Boolean control and looks at the byte behind it, at the reply bits and at whether a
 * program that waits for it ends. The fixture builds the control with one face part on a panel
 * that a program runs. Presses then come either as real clicks on the window, which must be pumped
 * before they count, or through Send, which hands hand-made events straight to Doit. The later
 * tests send messages down the control's tree instead, with two part classes that resize
 * themselves or close the panel in answer.
 */
#include "controls/Boolean.h"

#include "actions/RunningPanel.h"
#include "controls/DefinedControl.h"
#include "heapobjs/EventContexts.h"
#include "heapobjs/MultiCosmetic.h"
#include "heapobjs/MultiLabel.h"
#include "heapobjs/TrackedObject.h"
#include "panel/PanelUnloading.h"
#include "panel/TextOnPanel.h"
#include "windows/TrackingLoop.h"

namespace {

constexpr int32_t kResizingClass = 403;
// Answers whatever message it gets by moving its right edge and reporting a new size. A test that
// sets neither field expects a reply of exactly kReplyResized, so new heap objects have to start
// with zeros in them.
class ResizingPart final : public Part {
public:
    uint32_t Message(int32_t, ObjMessage&) override {
        bounds.right = int16_t(bounds.right + wider);
        return kReplyResized | also;
    }
    int16_t wider;
    uint32_t also;  // what it answers besides
};
constexpr int32_t kClosingClass = 394;
class ClosingPart final : public Part {  // a program that hears of the message unloads the panel
public:
    uint32_t Message(int32_t code, ObjMessage&) override {
        if (code != 21) return 0;
        // The part lies in the heap that goes away here. Nothing after this call may touch a
        // member, so the reply is made of constants alone.
        DisposeHeapAndWindows(heap);
        return kReplyResized | kReplyValueChanged;
    }
};
const HeapClassRegistration<ClosingPart> gClosingClass(kClosingClass, "Closing", kPartClass, "COSM");
const HeapClassRegistration<ResizingPart> gResizingClass(kResizingClass, "Resizing", kPartClass, "COSM");

// A program that waits for the one Boolean of its panel, which lies at (20, 10) to (80, 30).
class BooleanThreadTest : public RunningPanelTest {
protected:
    void SetUp() override {
        RunningPanelTest::SetUp();
        // The order is top, left, bottom, right, so this is 20 high and 60 wide. Click takes x
        // before y, while a Point such as {15, 25} has the row first.
        const Rect place = {10, 20, 30, 80};
        boolean = AddControl<StdBool>(MakeFullPanel(program->vi), kBooleanClass, GetBooleanTDR(), place);
        face = AddPart<MultiCosmetic>(boolean, kMultiCosmeticClass, kButtonPart, place);
        window = Open();
    }
    // Reads the stored byte from the owner's data and not what is drawn, so a press counts only
    // once it was written there.
    bool Value() const { return *static_cast<uint8_t*>(boolean->owner->DataPtr(boolean, 0)) != 0; }
    // Builds the path that an event takes, first the control and then its face, and starts
    // tracking on it without the window or its queue. Since the path is fixed, the control gets
    // the event wherever the point lies. The reply comes back for tests that look at its bits.
    uint32_t Send(int32_t event, Point where) {
        NewDoEventContext context;
        const DoitStep at = context.First();
        InitDoitRec(at, boolean, FourCC("DDO "), kPartByIndex, 0);
        InitDoitRec(at.Next(), face, FourCC("COSM"), kObjectItself, 0);
        ActionRecord record;
        record.event.what = event;
        record.where = where;
        return boolean->Doit(at, kTrackAction, record);
    }

    StdBool* boolean = nullptr;
    MultiCosmetic* face = nullptr;
    WindHandle window = nullptr;
};

TEST_F(BooleanThreadTest, AClickEndsAProgramThatWaitsForIt) {
    ASSERT_EQ(0, program->vi.Execution().Go());
    ::Click(window, 5, 5);
    // The name lies above the button, in rows 0 to 9. The control's top has to move up to 0 as
    // well, or the click at y = 5 would miss the control altogether and prove nothing about its
    // name.
    AddPart<Cosmetic>(boolean, kCosmeticClass, kLabelPart, {0, 20, 9, 80});
    boolean->bounds.top = 0;
    ::Click(window, 25, 5);  // its name
    WindowsFixture::Pump();
    EXPECT_FALSE(WIsTracking());
    EXPECT_TRUE(Runs());
    EXPECT_FALSE(Value());
    ::Click(window, 25, 15);
    EXPECT_TRUE(Ends());
    EXPECT_TRUE(Value());
}

TEST_F(BooleanThreadTest, ItsActionSaysWhenAClickChangesTheValue) {
    // Both are in row 15. Column 25 is within 20 to 80, and column 90 is past the right edge.
    constexpr Point kInside = {15, 25}, kOutside = {15, 90};
    const struct {
        uint32_t action;
        Point released;
        bool whileDown, afterwards;
    } cases[] = {
        {0, kInside, true, true},
        {StdBool::kOnRelease, kInside, false, true},
        {StdBool::kOnRelease, kOutside, false, false},
        {StdBool::kBackOnRelease, kInside, true, false},
        {StdBool::kBackOnRelease | StdBool::kLatches, kInside, true, true},
    };
    for (const auto& c : cases) {
        boolean->objFlags = c.action;
        *static_cast<uint8_t*>(boolean->owner->DataPtr(boolean, 0)) = 0;
        const uint32_t reply = Send(weMouseDown, kInside);
        EXPECT_EQ(c.whileDown, Value()) << c.action;
        // Without an action flag the press itself changes the value and there is nothing left to
        // track. The other modes go on until the release, so only they get a move and a button up
        // below.
        EXPECT_EQ(c.action != 0, (reply & kReplyTrackOn) != 0) << c.action;
        EXPECT_EQ(c.action != 0, IsBoolTracked(boolean));
        if (c.action) {
            EXPECT_TRUE(Send(weMouseMove, c.released) & kReplyTrackOn);
            EXPECT_FALSE(Send(weMouseUp, c.released) & kReplyTrackOn);
        }
        EXPECT_EQ(c.afterwards, Value()) << c.action;
        // Leaves no tracked control to the next case, even when an expectation above has failed.
        SetTrackedObj(nullptr);
    }
}

// A latched Boolean whose program is in use keeps its value on a second press, as nobody has read
// the first one. When the program is not in use it switches like any other: on, off, on.
TEST_F(BooleanThreadTest, ALatchedOneStaysPressedUntilItsProgramReadsIt) {
    for (const uint32_t how : {0u, uint32_t{StdBool::kOnRelease}, uint32_t{StdBool::kBackOnRelease}}) {
        boolean->objFlags = how | StdBool::kLatches;
        for (const bool isInUse : {false, true}) {
            // The first round takes a reservation away and the second gives it back, so the count
            // is the same again for the next mode.
            program->vi.Execution().IncDecReservedCount(isInUse ? 1 : -1);
            *static_cast<uint8_t*>(boolean->owner->DataPtr(boolean, 0)) = 0;
            for (const bool value : {true, isInUse, true}) {
                uint32_t reply = Send(weMouseDown, {15, 25});
                // In the modes that track, the release decides, so its reply replaces that of the
                // press.
                if (reply & kReplyTrackOn) reply = Send(weMouseUp, {15, 25});
                SetTrackedObj(nullptr);
                EXPECT_TRUE(reply & kReplyValueChanged) << "events tell of each press";
                EXPECT_EQ(value, Value()) << how << isInUse;
            }
        }
    }
}
ALSO_WITH_TYPE_DEFS(BooleanThreadTest, ALatchedOneStaysPressedUntilItsProgramReadsIt);

TEST_F(BooleanThreadTest, QuickClicksPressALatchedOneOnceWhenTheProgramHasEnded) {
    for (const uint32_t how : {0u, uint32_t{StdBool::kOnRelease}, uint32_t{StdBool::kBackOnRelease}}) {
        for (const int clicks : {2, 3, 4}) {
            boolean->objFlags = how | StdBool::kLatches;
            *static_cast<uint8_t*>(boolean->owner->DataPtr(boolean, 0)) = 0;
            ::Click(window, 150, 60);
            // The clicks are all sent before the one Pump. Mere switching would end at off after 2
            // or 4 of them, so the even counts are what shows that the burst counts as one press.
            for (int i = 0; i < clicks; i++) ::Click(window, 25, 15);
            WindowsFixture::Pump();
            EXPECT_TRUE(Value()) << how << clicks;
        }
        program->vi.Execution().IncDecReservedCount(1);
        ::Click(window, 150, 60);
        // Setting the byte to 0 plays the program that reads the latch between two presses. Each
        // click then has to turn it on anew.
        for (int i = 0; i < 4; i++) {
            *static_cast<uint8_t*>(boolean->owner->DataPtr(boolean, 0)) = 0;
            ::Click(window, 25, 15);
            WindowsFixture::Pump();
            EXPECT_TRUE(Value()) << how << " a program that takes each press gets all";
        }
        program->vi.Execution().IncDecReservedCount(-1);
        boolean->objFlags = how;
        *static_cast<uint8_t*>(boolean->owner->DataPtr(boolean, 0)) = 0;
        // Without the latch two clicks cancel each other: 0, 1, 0.
        for (int i = 0; i < 2; i++) ::Click(window, 25, 15);
        WindowsFixture::Pump();
        EXPECT_FALSE(Value()) << how << " others change with each click";
    }
}

TEST_F(BooleanThreadTest, DisabledAndIndicatingOnesTakeNoClicks) {
    for (const uint32_t flag : {kObjDisabled, kObjGreyed, kObjIndicator, kObjHidden}) {
        boolean->objFlags = flag;
        ::Click(window, 25, 15);
        WindowsFixture::Pump();
        EXPECT_FALSE(Value()) << flag;
    }
}

// The part would answer anything with kReplyResized, so a reply of 0 proves that message 60 never
// got to it, while 140 is passed on and its answer comes back.
TEST_F(BooleanThreadTest, MessagesForWholeControlsDontReachTheirParts) {
    AddPart<ResizingPart>(boolean, kResizingClass, kThirdButtonPart, {15, 40, 25, 60});
    ObjMessage message;
    EXPECT_EQ(0u, boolean->Message(60, message));
    EXPECT_EQ(uint32_t{kReplyResized}, boolean->Message(140, message));
}

TEST_F(BooleanThreadTest, WhatLiesBesideAPartMakesRoomWhenAMessageWidensIt) {
    // The part's right edge goes from 100 to 130. What is tied to that edge moves by the same 30,
    // from 105 to 135 on its left and from 125 to 155 on its right, and the control's own bounds
    // must grow to 155 to hold it.
    auto* const wide = AddPart<ResizingPart>(boolean, kResizingClass, kThirdButtonPart, {10, 90, 20, 100});
    auto* const beside = AddPart<Cosmetic>(boolean, kCosmeticClass, kLabelPart, {10, 105, 20, 125});
    wide->wider = 30;
    beside->masterPart = kThirdButtonPart;
    beside->howGrow = kMoveWithRight;
    ObjMessage message;
    boolean->owner->Message(21, message);  // as its panel does
    EXPECT_EQ(135, beside->bounds.left);
    EXPECT_EQ(155, boolean->bounds.right);
}

TEST_F(BooleanThreadTest, ReleasedOverTheTextBesideItAButtonIsPressedToo) {
    auto* const text = AddPart<Part>(boolean, kPartClass, kButtonTextPart, {10, 85, 30, 120});
    boolean->objFlags = StdBool::kOnRelease;
    // The hidden text comes first, because a release over it leaves the value off and the second
    // round can start from there.
    for (const bool isShown : {false, true}) {
        text->objFlags = isShown ? 0 : uint32_t{kObjHidden};
        Send(weMouseDown, {15, 25});
        Send(weMouseMove, {15, 100});
        Send(weMouseUp, {15, 100});
        EXPECT_EQ(isShown, Value());
    }
}

TEST_F(BooleanThreadTest, AClickOnTheNameOfTheOtherValueSwitches) {
    AddText(boolean, kTrueLabelPart, {10, 85, 18, 120});
    AddText(boolean, kFalseLabelPart, {22, 85, 30, 120});
    // The names end at column 120, so the control must reach that far for a click at x = 100 to
    // find them.
    boolean->bounds.right = 120;
    constexpr int kOn = 14, kOff = 26;
    for (const uint32_t how : {0u, uint32_t{StdBool::kOnRelease}}) {
        boolean->objFlags = how;
        // The repeated names and the first kOff are clicks on the value that is already there,
        // which must change nothing. The last one leaves it off for the check below.
        for (const int y : {kOff, kOn, kOn, kOff, kOn, kOff}) {
            ::Click(window, 100, y);
            WindowsFixture::Pump();
            EXPECT_EQ(y == kOn, Value()) << how;
        }
    }
    Send(weMouseDown, {15, 25});  // who leaves the button for its names doesn't want to press it
    Send(weMouseUp, {14, 100});
    EXPECT_FALSE(Value());
}

TEST_F(BooleanThreadTest, AValueThatAMessageChangesReachesTheProgram) {
    AddPart<ResizingPart>(boolean, kResizingClass, kThirdButtonPart, {15, 40, 25, 60})->also = kReplyValueChanged;
    ASSERT_EQ(0, program->vi.Execution().Go());
    *static_cast<uint8_t*>(boolean->owner->DataPtr(boolean, 0)) = 1;
    ObjMessage message;
    // The byte was written behind the control's back. Only the part's kReplyValueChanged, carried
    // up through this message, tells the waiting program of it.
    boolean->owner->Message(21, message);
    EXPECT_TRUE(Ends());
}

TEST_F(BooleanThreadTest, ThePanelMayGoWhileItsPartsGetAMessage) {
    AddPart<ClosingPart>(boolean, kClosingClass, kThirdButtonPart, {15, 40, 25, 60});
    ObjMessage message;
    // The part unloads the panel while its owners are still passing the message on. They have to
    // return its reply without going back to objects that are gone, and from here on the test must
    // not use the control either.
    EXPECT_TRUE(boolean->owner->Message(21, message) & kReplyResized);
    EXPECT_FALSE(program->vi.GetFPHeap());
}

// It would stay on when the release wrote the opposite of what is there.
TEST_F(BooleanThreadTest, AButtonGoesBackWhateverTheProgramWroteMeanwhile) {
    boolean->objFlags = StdBool::kBackOnRelease;
    auto* const value = static_cast<uint8_t*>(boolean->owner->DataPtr(boolean, 0));
    Send(weMouseDown, {15, 25});
    *value = 0;
    Send(weMouseUp, {15, 25});
    EXPECT_FALSE(Value());
}

TEST_F(BooleanThreadTest, TheButtonGrowsAndShrinksWithTheTextInIt) {
    auto* const text = AddPart<MultiLabel>(boolean, kMultiLabelClass, kButtonTextPart, {15, 10, 25, 90});
    text->masterPart = kButtonPart;
    text->howGrow = 15;
    text->objFlags = 0x10;
    boolean->MinButSize = {20, 60};
    const auto sizeOf = [](const Part* part) {
        return std::pair(part->bounds.bottom - part->bounds.top, part->bounds.right - part->bounds.left);
    };
    boolean->Size(nullptr, kButtonTextPart);
    // The text is 10 by 80 and the smallest button 20 by 60. Across, the text decides and gets 8
    // more, which makes 88; down, the minimum of 20 is enough.
    EXPECT_EQ(std::pair(20, 88), sizeOf(face));
    EXPECT_EQ(std::pair(10, 80), sizeOf(text));

    // Its new font is smaller: the button has the user's size again.
    AddPart<ResizingPart>(boolean, kResizingClass, kThirdButtonPart, {15, 40, 25, 60});
    // The text is now 20 wide. Even with those 8 more it needs only 28, so the minimum of 60
    // decides. The added part is there to answer the message with kReplyResized, which makes the
    // control lay itself out again.
    text->bounds = {15, 40, 25, 60};
    ObjMessage message;
    boolean->Message(21, message);
    EXPECT_EQ(std::pair(20, 60), sizeOf(face));
}

TEST_F(BooleanThreadTest, NothingRefersToAnObjectThatIsDisposedOf) {
    OHExtension* const extension = HeapExtension(boolean->heap);
    auto* const other = AddPart<StdBool>(boolean, kBooleanClass, 0, {});
    extension->selection = NewObjList(boolean->heap, 0);
    ASSERT_EQ(0, ObjListInsert(&extension->selection, other, 0));
    extension->keyFocus = extension->editObject = other;
    SetTrackedObj(other);
    // The object is taken from its owner's list by hand, so that the control keeps no pointer to
    // it. The selection, both focus fields and the tracking are left for DisposeObject to clear.
    ASSERT_TRUE(ObjListRemove(boolean->partsList, other));
    ASSERT_EQ(0, DisposeObject(other));
    EXPECT_EQ(0, extension->selection->count);
    EXPECT_EQ(nullptr, extension->keyFocus);
    EXPECT_EQ(nullptr, extension->editObject);
    EXPECT_FALSE(IsBoolTracked(other));
}

}  // namespace
