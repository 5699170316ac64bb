/*
 * Presses and releases the mouse on open panels and checks how a control is followed until the
 * button is up, while a program runs, panels close or change, and other windows want attention.
 * Clicks go through the X server and are handled when the test pumps events; a control that has
 * been turned on gives its program the value that ends it, so Ends tells that a click has counted.
 * Procs posted with PostUserProcEvent do their work in the middle of tracking, and a defer proc
 * that answers true holds them back. A panel in a transaction or locked for an event makes clicks
 * wait.
 */
#include "actions/Tracking.h"

#include <functional>
#include <new>

#include "QXManager/TextRecordPriv.h"
#include "controls/String.h"
#include "dialogs/ModalLoop.h"
#include "editor/AppEvents.h"
#include "events/Above.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/EventContexts.h"
#include "panel/BooleansOnPanel.h"
#include "panel/EventPanel.h"
#include "panel/PanelLocks.h"
#include "panel/TextOnPanel.h"
#include "undo/Transactions.h"
#include "windows/TrackingLoop.h"

namespace {

// A button that a press and its release turn on: the control of a program's terminal 0.
struct Button final : DDO {
    uint8_t isOn;
    int32_t presses;

    uint32_t Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) override {
        if (!at || !DPtInRect(PackPoint(tool.where), &bounds)) return 0;
        InitDoitRec(at, this, FourCC("DDO "), kObjectItself, 0);
        // Names the control to be followed and where the press was. Tools other than the press
        // tool are swallowed, so they start no tracking.
        record.track = {heap, this, tool.where, 0};
        return tool.kind == kPressTool ? kTrackAction : kSwallowedAction;
    }
    uint32_t Doit(DoitStep, uint32_t action, ActionRecord& record) override {
        if (action != kTrackAction) return 0;
        presses += record.event.what == weMouseDown;
        // Tracking goes on for as long as the reply is kReplyTrackOn. An abort answers 0 and
        // leaves isOn and the program's value as they were.
        if (record.event.what != weMouseUp) return record.event.what == weAbortTrack ? 0 : uint32_t{kReplyTrackOn};
        // The place of the release decides: outside the bounds it writes false, and the program
        // goes on waiting.
        isOn = DPtInRect(PackPoint(record.where), &bounds) != 0;
        DSHeader* const program = HeapGetVI(heap)->Program()->space->Header();
        EXPECT_EQ(0, WriteDCOTransferData(program, 0, &isOn, kWriteFromPanel, nullptr, nullptr, false));
        return kReplyValueChanged;
    }
};
constexpr int32_t kButtonClass = 400;
HeapClassRegistration<Button> gButtonClass(kButtonClass, "Test Button", kDDOClass, "DDO ");

using TrackingThreadTest = RunningPanelTest;

TEST_F(TrackingThreadTest, AControlFollowsTheMouseUntilTheButtonIsUp) {
    auto* const button = AddToPane<Button>(MakePanel(program->vi), kButtonClass, {10, 20, 30, 80});
    const WindHandle window = Open();
    ASSERT_EQ(0, program->vi.Execution().Go());
    Click(window, 5, 5);  // beside it
    SendButton(window, ButtonPress, 25, 15);
    // Rects are top, left, bottom, right, so {10, 20, 30, 80} holds x 25, y 15, but y 50 lies
    // below its bottom of 30.
    SendButton(window, ButtonRelease, 25, 50);  // let go elsewhere
    WindowsFixture::Pump();
    EXPECT_FALSE(button->isOn);
    EXPECT_TRUE(Runs());

    Click(window, 25, 15);
    EXPECT_TRUE(Ends());
    EXPECT_TRUE(button->isOn);
}

// Programs go on while the mouse is held.
TEST_F(TrackingThreadTest, APanelMayCloseUnderTheMouse) {
    AddToPane<Button>(MakePanel(program->vi), kButtonClass, {10, 20, 30, 80});
    const WindHandle window = Open();
    SendButton(window, ButtonPress, 25, 15);
    // Posted after the press and without a defer proc, so it runs during the pump below, in which
    // the held button is followed.
    PostUserProcEvent(
        [](uint64_t vi, uint64_t, uint64_t, uint64_t) { reinterpret_cast<VirtualInstrument*>(vi)->SetFPHeap(nullptr); },
        reinterpret_cast<uint64_t>(&program->vi), 0, 0, 0);
    WindowsFixture::Pump();
    EXPECT_EQ(nullptr, program->vi.GetFPHeap());
    EXPECT_FALSE(WIsTracking());
}

// Whoever changes it may have a dialog open, which lets others handle their events.
TEST_F(TrackingThreadTest, AClickWaitsWhileItsPanelIsBeingChanged) {
    auto* const button = AddToPane<Button>(MakePanel(program->vi), kButtonClass, {10, 20, 30, 80});
    const WindHandle window = Open();
    // Set by hand, as if a transaction were open. Both clicks must be kept, not just the latest,
    // hence two presses further down.
    program->vi.flags3 |= vi3InTransaction;
    Click(window, 25, 15);
    Click(window, 25, 15);
    WindowsFixture::Pump();
    EXPECT_FALSE(button->isOn);
    program->vi.flags3 &= ~vi3InTransaction;
    // The clicks aren't handled at the moment the flag is cleared, so this pumps until both have
    // been replayed and the mouse is free.
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return button->presses == 2 && !WIsTracking(); })) << "the mouse is up";
    EXPECT_TRUE(button->isOn);
}

// The next panel may get the memory of one that has gone.
TEST_F(TrackingThreadTest, AWaitingClickIsForItsOwnPanelOnly) {
    AddToPane<Button>(MakePanel(program->vi), kButtonClass, {10, 20, 30, 80});
    const WindHandle window = Open();
    program->vi.flags3 |= vi3InTransaction;
    Click(window, 25, 15);
    WindowsFixture::Pump();
    // Takes the panel away while its click still waits. The next one has the same bounds, so a
    // click that was matched by place or by address would land on it.
    program->vi.SetFPHeap(nullptr);
    auto* const next = AddToPane<Button>(MakePanel(program->vi), kButtonClass, {10, 20, 30, 80});
    Open();
    WindowsFixture::Pump();
    EXPECT_EQ(0, next->presses);
}

TEST_F(TrackingThreadTest, AnActionThatThrowsLetsGoOfTheMouse) {
    struct Thrower final : DDO {
        uint32_t Doit(DoitStep, uint32_t, ActionRecord&) override { throw std::bad_alloc(); }
    };
    constexpr int32_t kThrowerClass = 393;
    static HeapClassRegistration<Thrower> throwerClass(kThrowerClass, "Test Thrower", kDDOClass, "DDO ");
    auto* const thrower = AddToPane<Thrower>(MakePanel(program->vi), kThrowerClass, {10, 20, 30, 80});
    Open();
    // TrackControl is called directly, without a window event, so the test must supply the
    // context, the path and the record that a press would have brought.
    NewDoEventContext context;
    ASSERT_TRUE(ObjBuildDoitPath(thrower));
    ActionRecord record;
    record.event.what = weMouseDown;
    record.track = {thrower->heap, thrower, {}, 0};
    EXPECT_THROW(TrackControl(thrower->heap, context.First(), record), std::bad_alloc);
    // The tracking window must be cleared on the way out of the exception, or the mouse would stay
    // with a control that is no longer followed.
    EXPECT_FALSE(WTrackingWindow());
}

TEST_F(TrackingThreadTest, AWindowMayCloseUnderTheMouseWhileItsPanelStays) {
    auto* const button = AddToPane<Button>(MakePanel(program->vi), kButtonClass, {10, 20, 30, 80});
    SendButton(Open(), ButtonPress, 25, 15);
    // ClosePanel shuts the window but leaves the heap with the VI, so button may still be read at
    // the end.
    PostUserProcEvent(
        [](uint64_t heap, uint64_t, uint64_t, uint64_t) { ClosePanel(reinterpret_cast<ObjectHeap*>(heap)); },
        reinterpret_cast<uint64_t>(button->heap), 0, 0, 0);
    WindowsFixture::Pump();
    EXPECT_FALSE(WTrackingWindow());
    EXPECT_FALSE(button->isOn);
}

using TrackedEventsThreadTest = EventPanelTest;

TEST_F(TrackedEventsThreadTest, ProgramsHearWhatHappensWhileAControlFollowsTheMouse) {
    boolean->objFlags |= StdBool::kOnRelease;
    // The numbers 1 and 2 are the cases that TakeAndFinish answers, so the takes below check the
    // order as well: first the press, then the release. The third take finds neither.
    EventStructure events(
        Header(), {{1, 0, kMouseDownEvent, kOfControl, boolean->uid}, {2, 0, kMouseUpEvent, kOfControl, boolean->uid}});
    Click(window, 25, 15);
    EXPECT_TRUE(Ends()) << "it is true now";
    EXPECT_EQ(1, events.TakeAndFinish());
    EXPECT_EQ(2, events.TakeAndFinish());
    EXPECT_EQ(-43, events.TakeAndFinish());
}

TEST_F(TrackedEventsThreadTest, WhatWaitsComesBeforeWhatTheUserDidAfterIt) {
    boolean->objFlags |= StdBool::kOnRelease;
    EventStructure events(Header(), {{1, 0, kKeyDownEvent, kOfVI, 0}, {2, 0, kMouseUpEvent, kOfControl, boolean->uid}});
    // A UserProc is a plain function pointer, so the lambda can't capture and gets the test
    // through its first argument.
    const UserProc typeAndLetGo = [](uint64_t test, uint64_t, uint64_t, uint64_t) {
        const auto& its = *reinterpret_cast<TrackedEventsThreadTest*>(test);
        WEvent key = {};
        key.what = weKey;
        key.window = its.window;
        key.input.virtualKey = 27;
        // The key is put among the waiting events before the release is sent, so the program must
        // get case 1 before case 2.
        PushHeldEvent(its.Panel(), key);  // as when a program has just given the panel back
        SendButton(its.window, ButtonRelease, 25, 15);
    };
    const DeferProc untilItIsHeld = [](uint64_t, uint64_t, uint64_t, uint64_t) { return !WIsTracking(); };
    // Posted before the press, but held back until tracking has begun. Run any earlier, it would
    // let go of a button that isn't down yet.
    PostUserProcEvent(typeAndLetGo, reinterpret_cast<uintptr_t>(this), 0, 0, 0, false, untilItIsHeld);
    InstallAppEvents();  // what waits does so until nothing is tracked
    SendButton(window, ButtonPress, 25, 15);
    EXPECT_TRUE(Ends());
    RemoveAppEvents();
    EXPECT_EQ(1, events.TakeAndFinish());
    EXPECT_EQ(2, events.TakeAndFinish());
}

TEST_F(TrackedEventsThreadTest, AClickElsewhereWhileAReleaseWaitsIsNotLost) {
    boolean->objFlags |= StdBool::kOnRelease;
    const Rect place = {10, 20, 30, 80};
    // A second VI with its own window and a Boolean at the same place. It lacks kOnRelease, and
    // its value is read directly at the end, since no program waits for it.
    const std::unique_ptr<VirtualInstrument> vi(CreateVI(kStandardVI, {}, nullptr));
    auto* const other = AddControl<StdBool>(MakeFullPanel(*vi), kBooleanClass, GetBooleanTDR(), place);
    AddPart<MultiCosmetic>(other, kMultiCosmeticClass, kButtonPart, place);
    OpenFrontPanel(vi.get(), true);
    WindowsFixture::Pump();

    // The procs can't capture, so what they share is static. It is filled in anew before they are
    // posted.
    static ObjectHeap* locked;
    static WindHandle windows[2];
    static uint64_t lock;
    locked = Panel();
    windows[0] = window;
    windows[1] = HeapGetWindow(vi->GetFPHeap());
    const UserProc letGo = [](uint64_t, uint64_t, uint64_t, uint64_t) {
        // The lock comes before the release, so the first control's release has to wait while the
        // click goes to the other window.
        lock = LockPanelForEvent(locked);
        SendButton(windows[0], ButtonRelease, 25, 15);
        Click(windows[1], 25, 15);
        // Waits until the server has processed the release and the click, so both are on their way
        // before the unlock is posted.
        XSync(gDisplay, 0);
        // The unlock is a proc of its own, for a later turn; done here at once, it would leave the
        // release nothing to wait for.
        const UserProc unlock = [](uint64_t, uint64_t, uint64_t, uint64_t) { UnlockPanelOfEvent(lock); };
        PostUserProcEvent(unlock, 0, 0, 0, 0);
    };
    const DeferProc untilItIsHeld = [](uint64_t, uint64_t, uint64_t, uint64_t) { return !WIsTracking(); };
    PostUserProcEvent(letGo, 0, 0, 0, 0, false, untilItIsHeld);
    InstallAppEvents();
    SendButton(window, ButtonPress, 25, 15);
    EXPECT_TRUE(Ends()) << "the first one has got its release";
    WindowsFixture::Pump();
    RemoveAppEvents();
    EXPECT_TRUE(*static_cast<uint8_t*>(other->owner->DataPtr(other, 0)));
}

// It may be the one that stops a machine.
TEST_F(TrackedEventsThreadTest, AClickCountsAlthoughItsProgramWorksForLong) {
    boolean->objFlags |= StdBool::kOnRelease;
    static ObjectHeap* locked;
    static WindHandle itsWindow;
    static uint64_t lock;
    locked = Panel();
    itsWindow = window;
    const UserProc letGo = [](uint64_t, uint64_t, uint64_t, uint64_t) {
        lock = LockPanelForEvent(locked);
        SendButton(itsWindow, ButtonRelease, 25, 15);
    };
    const DeferProc untilItIsHeld = [](uint64_t, uint64_t, uint64_t, uint64_t) { return !WIsTracking(); };
    // Nothing unlocks the panel this time until the checks are over. The release must therefore
    // reach the program while the lock is still held, and the check of IsPanelLocked makes sure of
    // that.
    PostUserProcEvent(letGo, 0, 0, 0, 0, false, untilItIsHeld);
    SendButton(window, ButtonPress, 25, 15);
    EXPECT_TRUE(Ends());
    EXPECT_FALSE(WIsTracking());
    EXPECT_TRUE(IsPanelLocked(Panel()));
    UnlockPanelOfEvent(lock);
}

// The user goes on there at once.
TEST_F(TrackedEventsThreadTest, AClickIsOverWhenItsProgramOpensADialog) {
    boolean->objFlags |= StdBool::kOnRelease;
    static TrackedEventsThreadTest* its;
    static WindHandle dialog;
    static uint64_t lock;
    static int turns;
    its = this;
    // A static keeps its value if the test is repeated in one process, so the count starts again
    // here.
    turns = 0;
    const UserProc letGo = [](uint64_t, uint64_t, uint64_t, uint64_t) {
        constexpr Rect kPlace = {200, 200, 260, 300};
        lock = LockPanelForEvent(its->Panel());
        // The modal window is there before the release is sent, and the panel stays locked, so the
        // release has both in its way.
        dialog = WCreateEx(kModalStyle | kDecoratedStyle, nullptr, nullptr, &kPlace, 0, 1, 0, 0);
        SendButton(its->window, ButtonRelease, 25, 15);
        // Counts turns of the event loop by posting itself again while the control is tracked. It
        // is static so that it can name itself without a capture. The limit of 1000 keeps it from
        // going on for ever if tracking doesn't end.
        static const UserProc count = [](uint64_t, uint64_t, uint64_t, uint64_t) {
            if (WIsTracking() && ++turns < 1000) PostUserProcEvent(count, 0, 0, 0, 0);
        };
        count(0, 0, 0, 0);
    };
    const DeferProc untilItIsHeld = [](uint64_t, uint64_t, uint64_t, uint64_t) { return !WIsTracking(); };
    PostUserProcEvent(letGo, 0, 0, 0, 0, false, untilItIsHeld);
    SendButton(window, ButtonPress, 25, 15);
    EXPECT_TRUE(Ends());
    // The release mustn't wait out some long delay: tracking has to be over in fewer than 20
    // turns.
    EXPECT_GT(20, turns);
    WDestroy(dialog);
    UnlockPanelOfEvent(lock);
}

TEST_F(TrackedEventsThreadTest, AScrollBarOfATextIsLetGoAfterAClickThatWaited) {
    constexpr Rect kPlace = {40, 10, 90, 94};
    auto* const text = AddControl<StdString>(static_cast<SuperCluster*>(HeapExtension(Panel())->root), kStringClass,
                                             GetStringTDR(), kPlace);
    TextRecord* const record = AddText(text, kTextPart, kPlace, kWrapWords | kEditable | kVerticalBar)->textRec;
    // Twenty line ends give more text than the field can show, so there is something to scroll.
    const std::string lines(20, '\n');
    LStrFromPtr(static_cast<LStrHandle*>(text->owner->DataPtr(text, 0)), int32_t(lines.size()),
                reinterpret_cast<const uint8_t*>(lines.data()));
    // The string was written straight into the control's data, so the control has to be told to
    // take it up.
    oUpdate(text, 0);
    WindowsFixture::Pump();
    const int before = record->content.top;
    const uint64_t lock = LockPanelForEvent(Panel());
    // The field ends at right 94 and bottom 90, so x 85, y 82 is 9 pixels from its right edge and
    // 8 from its bottom: the lower end of the vertical bar. Press and release both wait for the
    // unlock.
    Click(window, 85, 82);
    WindowsFixture::Pump();
    UnlockPanelOfEvent(lock);
    WindowsFixture::Pump();
    EXPECT_FALSE(WIsTracking());
    const int once = record->content.top;
    // Scrolling down moves the content up, so its top gets smaller with each click that counts.
    EXPECT_GT(before, once) << "it has scrolled";

    const uint64_t again = LockPanelForEvent(Panel());
    Click(window, 85, 82);
    WindowsFixture::Pump();
    constexpr Rect kOther = {200, 200, 260, 300};
    const WindHandle other = WCreateEx(kDecoratedStyle, nullptr, nullptr, &kOther, 0, 1, 0, 0);
    // Another window has the focus by the time the click is replayed. The bar must still scroll
    // once more and be let go.
    WSetFocus(other);  // the user doesn't wait
    UnlockPanelOfEvent(again);
    WindowsFixture::Pump();
    EXPECT_FALSE(WIsTracking());
    EXPECT_GT(once, record->content.top);
    WDestroy(other);
    // Nothing here clicks the Boolean for which the program waits, so it has to be ended by hand.
    EndProgram();
}

TEST_F(TrackedEventsThreadTest, KeysStayBehindAClickThatWaits) {
    EventStructure events(Header(), {{1, 0, kKeyDownEvent, kOfVI, 0}});
    program->vi.flags3 |= vi3InTransaction;
    Click(window, 25, 15);
    SendKey(window, XK_a);
    WindowsFixture::Pump();
    // The key isn't for the control, but it came after a click that still waits, so the program
    // mustn't hear of it yet.
    EXPECT_EQ(-43, events.TakeAndFinish());
    program->vi.flags3 &= ~vi3InTransaction;
    // With the flag cleared, the click turns the Boolean on, and that ends the program.
    EXPECT_TRUE(Ends());
}

// What it moves for as long as it is held may be what the question is about.
using HeldButtonThreadTest = BooleansOnPanelTest;
TEST_F(HeldButtonThreadTest, GoesBackWhenTheUserIsAskedSomething) {
    booleans[0]->objFlags |= StdBool::kBackOnRelease;
    // The procs get this by its address, so it must live until the pump below has returned. Values
    // is handed over as a function, because they can't capture the test.
    struct Question {
        std::function<std::string()> values;
        std::string before, meanwhile;
        ModalLoop loop;
    } question = {[this] { return Values(); }, {}, {}, {}};
    const auto answer = [](uint64_t its, uint64_t, uint64_t, uint64_t) {
        auto* const asked = reinterpret_cast<Question*>(its);
        asked->meanwhile = asked->values();
        asked->loop.End();
    };
    // The plus turns the lambda into a plain function pointer. As a static constant it can be used
    // in ask without a capture, and so ask can be posted too.
    static constexpr auto kAnswer = +answer;
    const auto ask = [](uint64_t its, uint64_t, uint64_t, uint64_t) {
        auto* const asked = reinterpret_cast<Question*>(its);
        asked->before = asked->values();
        // Must be posted before Run, which returns only after End: the answer comes from inside
        // the loop.
        PostUserProcEvent(kAnswer, its, 0, 0, 0);
        asked->loop.Run();
    };
    SendButton(window, ButtonPress, 30, 15);
    PostUserProcEvent(ask, reinterpret_cast<uint64_t>(&question), 0, 0, 0);
    WindowsFixture::Pump();
    EXPECT_EQ("100", question.before);
    // The button is never released in this test. The first Boolean goes from "100" back to "000"
    // because a modal loop has begun.
    EXPECT_EQ("000", question.meanwhile);
    EXPECT_EQ("000", Values());
    EXPECT_FALSE(WIsTracking());
}
TEST_F(HeldButtonThreadTest, StaysDownWhateverOtherButtonsDo) {
    booleans[0]->objFlags |= StdBool::kBackOnRelease;
    SendButton(window, ButtonPress, 30, 15);
    XEvent event = {};
    // The fields are in Xlib's order: time 2000, x 30, y 15, and a state that says button 1 is
    // down. The type and the button stay 0 here and are set for each event sent.
    event.xbutton = {0, 0, 0, gDisplay, WGetXWindow(window), 0, 0, 2000, 30, 15, 0, 0, Button1Mask, 0, 1};
    for (const unsigned other : {Button2, Button3})
        for (const int type : {ButtonPress, ButtonRelease}) {
            event.type = type;
            event.xbutton.button = other;
            XSendEvent(gDisplay, event.xbutton.window, 0, 0, &event);
        }
    std::string held;
    // The proc below gets the address of this object, so it has to be a named variable that
    // outlives the pump.
    std::function<void()> letGo = [&] {
        held = Values();
        SendButton(window, ButtonRelease, 30, 15);
    };
    // The defer proc holds letGo back while Xlib still has events to be read, so the presses and
    // releases of buttons 2 and 3 are taken from the queue before held is noted.
    PostUserProcEvent(
        [](uint64_t call, uint64_t, uint64_t, uint64_t) { (*reinterpret_cast<std::function<void()>*>(call))(); },
        reinterpret_cast<uint64_t>(&letGo), 0, 0, 0, false,
        [](uint64_t, uint64_t, uint64_t, uint64_t) { return XPending(gDisplay) > 0; });
    WindowsFixture::Pump();
    // The first Boolean was still on after the other buttons, and went back with the release of
    // button 1.
    EXPECT_EQ("100", held);
    EXPECT_EQ("000", Values());
}

}  // namespace
