// Windows of programs: where they go when these run, their buttons, and panels that open for calls.
#include "heapobjs/Above.h"
#include "panel/WindowState.h"

#include <deque>

#include "AppTexts.h"
#include "DebugCapture.h"
#include "QXManager/ImageFiles.h"
#include "TempFolder.h"
#include "context/Contexts.h"
#include "controls/String.h"
#include "debugger/ErrorTools.h"
#include "debugger/VIDebugger.h"
#include "editor/WindowList.h"
#include "events/Above.h"
#include "execsys/CodeProcs.h"
#include "execsys/SuspendingVI.h"
#include "heapobjs/Invalidation.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/PanelImages.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/PropCall.h"
#include "mgcore/PathTexts.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/Settings.h"
#include "panel/AbortButton.h"
#include "panel/EventPanel.h"
#include "panel/PanelLocks.h"
#include "panel/PanelOpening.h"
#include "panel/PanelUnloading.h"
#include "panel/TextOnPanel.h"
#include "panel/Toolbar.h"
#include "panel/UpdateQueue.h"
#include "panel/VIPanelImage.h"
#include "panel/WindowAreas.h"
#include "panel/WindowDrawing.h"
#include "panes/Pane.h"
#include "panes/PaneHierarchy.h"
#include "qxrt/ImageData.h"
#include "qxrt/References.h"
#include "server/References.h"
#include "server/VIProperties.h"
#include "typedesc/TDTable.h"
#include "typedesc/Table.h"
#include "vi/Notifications.h"
#include "vi/VIDisposal.h"
#include "vi/VISet.h"
#include "windows/TipStrips.h"
#include "windows/Windows.h"

namespace {

// Tests start with an idle program whose panel has no window yet. They open it with Open(), and
// end a run by setting the control or by aborting it.
class WindowStateThreadTest : public PanelProgramsTest {  // the program runs until its control is true
protected:
    void SetUp() override {
        ASSERT_NO_FATAL_FAILURE(PanelProgramsTest::SetUp());
        context = std::make_unique<TestContext>();
        // While the control is false the diagram returns its own state negated, which keeps the
        // program running without ending it. The control is read anew at each visit, so a value
        // written from outside ends the run.
        const Diagram untilItIsTrue = [](DSHeader* own, QE*, int64_t state) -> int64_t {
            uint8_t isTrue = 0;
            ReadDCOTransferData(own, 0, &isTrue, kReadAlways, nullptr, nullptr);
            return isTrue ? kEndOfDiagram : -state;
        };
        // The context comes first because the program is made in it. The panel needs the program's
        // VI, and the test set gets the VI last, when it is complete.
        program = std::make_unique<LoadedVI>(untilItIsTrue, std::vector<Terminal>{{GetBooleanTDR(), false}},
                                             std::vector<LoadedVI*>{}, VIFlags(), "Program.vi", *context);
        program->Init();
        MakeFullPanel(program->vi);
        HeapExtension(Heap())->pBounds = {0, 0, 120, 260};
        ASSERT_EQ(0, TestSetInsert(program->vi));
    }
    // Takes down in the reverse order: the program goes before the context it was made in. It can
    // be null here if the base class failed to set up, since SetUp() returns early then.
    void TearDown() override {
        if (program) TestSetRemove(program->vi);
        program.reset();
        context.reset();
        PanelProgramsTest::TearDown();
    }
    // Pumps before it asks for the window, so that the events which the opening has caused are
    // handled by the time a test goes on.
    WindHandle Open() {
        EXPECT_TRUE(OpenFrontPanel(&program->vi, true));
        WindowsFixture::Pump();
        return HeapGetWindow(Heap());
    }
    bool Runs() const { return program->vi.Execution().IsRunning(); }
    // Aborting or setting the control only asks for the end. This one handles events until the VI
    // is idle, while Runs() looks at the present moment.
    bool Ends() const {
        return WindowsFixture::PumpUntil([&] { return program->vi.GetExecState() == kVIIsIdle; });
    }
    std::unique_ptr<TestContext> context;
    // Asked for anew at each use, not kept, because the VI can lose its heap during a test, as it
    // does when a closed panel is unloaded after its run.
    ObjectHeap* Heap() const { return program->vi.GetFPHeap(); }
    static Rect Place(WindHandle window) {
        Rect r;
        WGetContentRect(window, &r);
        return r;
    }
    // The release is in the queue before the press is sent, because whoever handles the press may
    // follow the mouse until it is let go and would otherwise wait for good. If nobody follows it,
    // the pump at the end takes the release out of the queue.
    void Press(WindHandle window, Point where) {
        WEvent up = {};
        up.what = weMouseUp;
        up.window = window;
        up.input.where = where;
        PostEventToQueue(up, false);
        WEvent down = up;
        down.what = weMouseDown;
        down.input.character = 1;
        WSendEvent(&down);
        WindowsFixture::Pump();  // what nobody has followed
    }
};

TEST_F(WindowStateThreadTest, APanelThatOpensWithoutBeingActivatedLeavesTheKeys) {
    const WindHandle window = Open();
    const std::unique_ptr<VirtualInstrument> other(CreateVI(kStandardVI, {}, nullptr));
    MakeFullPanel(*other, {0, 0, 60, 90});
    SetPurgeability(*other, false);  // this test has it
    // The order matters: the first pass must leave the keys with the window of the program, and
    // the second one then takes them away. The other panel is closed after each pass, so it opens
    // afresh.
    for (const bool activates : {false, true}) {
        ASSERT_EQ(0, SetPanelWindowState(*other, kPanelNormal, activates, nullptr));
        WindowsFixture::Pump();
        const WindHandle second = HeapGetWindow(other->GetFPHeap());
        EXPECT_TRUE(WIsVisible(second));
        Window focus;
        int revert;
        // The focus is asked for twice, from the X server and from the window manager's own
        // record, as the two could disagree.
        XGetInputFocus(gDisplay, &focus, &revert);
        EXPECT_EQ(WGetXWindow(activates ? second : window), focus);
        EXPECT_EQ(activates ? second : window, WGetFocusWindow());
        ClosePanel(other->GetFPHeap());
        WindowsFixture::Pump();
    }
}

TEST_F(WindowStateThreadTest, APanelClosedDuringAModalCallTakesInputAgain) {
    Open();
    {
        // The panel closes inside this scope, and its use is counted again after the scope has
        // ended. A count of 0 then shows that neither the window nor the suspended input still
        // holds the panel.
        const AutoSuspendAllNonModalInput suspended;
        EXPECT_EQ(1u, program->vi.GetPanelUse());
        ClosePanel(Heap());
    }
    EXPECT_EQ(0u, program->vi.GetPanelUse());
}

TEST_F(WindowStateThreadTest, PanelsOfATargetOpenWhenTheirProgramsAreRun) {
    const MagicCookie notifier = OpenPanelsOfRuns();
    // Nothing may open by the notifier alone, so events are pumped once before the program starts.
    // After that the window comes through the event queue, which is why the test waits for it.
    WindowsFixture::Pump();
    EXPECT_FALSE(HeapGetWindow(Heap()));
    ASSERT_EQ(0, program->vi.Execution().Go());
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return HeapGetWindow(Heap()) != nullptr; }));
    program->vi.Execution().Abort();
    EXPECT_TRUE(Ends());
    EXPECT_EQ(0, DestroyNotifier(notifier));
}

TEST_F(WindowStateThreadTest, AProgramsWindowGoesWhereItWasToldTo) {
    OHExtension& panel = *HeapExtension(Heap());
    // Place and size are stored apart and each has a flag of its own. Without the flags the four
    // numbers below would not have to count.
    panel.pRuntimeType = kRunAtPlace;
    panel.pUseStoredPos = panel.pUseStoredSize = 1;
    panel.pRuntimeLeft = 40;
    panel.pRuntimeTop = 30;
    panel.pRuntimeWidth = 160;
    panel.pRuntimeHeight = 90;
    const WindHandle window = Open();
    ASSERT_EQ(0, program->vi.Execution().Go());
    // The stored place is that of the window with its frame, while Place() gives the content. The
    // frame's offsets are therefore added: left is 40 + shell.left and top is 30 + shell.top.
    const Rect shell = [&] {
        Rect r;
        WGetShellRect(WGetStyle(window), &r);
        return r;
    }();
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return Place(window).left == 40 + shell.left; }));
    const Rect place = Place(window);
    EXPECT_EQ(30 + shell.top, place.top);
    EXPECT_EQ(160, RectWidth(&place));
    EXPECT_EQ(90, RectHeight(&place));
    EXPECT_EQ(90, RectHeight(&panel.pBounds)) << "the panel follows its window";
    program->vi.Execution().Abort();
    EXPECT_TRUE(Ends());

    // Opened again without a run and with kRunAsItIs, the panel keeps the 160 columns that the run
    // gave it. The 200 is there to show that the stored width is no longer used.
    ClosePanel(Heap());
    panel.pRuntimeType = kRunAsItIs;
    panel.pRuntimeWidth = 200;
    const Rect again = Place(Open());
    EXPECT_EQ(160, RectWidth(&again));
}

TEST_F(WindowStateThreadTest, AButtonEntersWhatWasTyped) {
    program->vi.windowFlags = kFrameStatePanel;
    auto* const panel = static_cast<SuperCluster*>(HeapExtension(Heap())->root);
    auto* const text = AddControl<StdString>(panel, kStringClass, GetStringTDR(), {40, 10, 60, 100});
    AddText(text, kTextPart, {40, 10, 60, 100});
    const WindHandle window = Open();
    Rect toolbar, band;
    ASSERT_TRUE(GetStatePanelRect(Heap(), &toolbar, &band));
    // Buttons are found by their distance from the band. This column, 15, has the button that
    // enters text, and the press below must fail as long as nothing has been typed.
    const Point button = {int16_t(band.top + 10), int16_t(band.left + 15)};
    WEvent press = {};
    press.what = weMouseDown;
    press.window = window;
    press.input.where = button;
    EXPECT_FALSE(ToolbarMouseDown(Heap(), press));
    // The string control covers rows 40 to 60 of the panel, but a click counts from the top of the
    // window. The toolbar lies above row 0, so with a top of -24 the panel's row 50 is the
    // window's row 74.
    Click(window, 20, 50 - toolbar.top);
    WindowsFixture::Pump();
    SendKey(window, XK_a);
    WindowsFixture::Pump();
    const auto value = [&] {
        const auto its = *static_cast<const LStrHandle*>(text->owner->DataPtr(text, 0));
        return its ? StrOf(its) : std::string();
    };
    // Typed text stays in the editor until it is entered, so the control's data is still empty
    // here.
    EXPECT_EQ("", value());
    ToolbarHover(Heap(), press);
    ShowToolbarTip(Heap());
    EXPECT_EQ(window, WTipStripOwner());
    // The release has to be queued first, since ToolbarMouseDown() follows the mouse until the
    // button is let go. It returns true when a button has taken the press.
    WEvent up = press;
    up.what = weMouseUp;
    PostEventToQueue(up, false);
    EXPECT_TRUE(ToolbarMouseDown(Heap(), press));
    EXPECT_EQ("a", value());
    EXPECT_EQ(nullptr, WTipStripOwner()) << "the button's tip has gone with it";
    EXPECT_FALSE(ToolbarMouseDown(Heap(), press)) << "it has gone";
}

TEST_F(WindowStateThreadTest, APauseButtonIsThereForWhatCanBeDebugged) {
    program->vi.windowFlags = kFrameStatePanel;
    const WindHandle window = Open();
    Rect toolbar, band;
    ASSERT_TRUE(GetStatePanelRect(Heap(), &toolbar, &band));
    const Point pause = {int16_t(band.top + 10), int16_t(band.left + 130)};
    // The VI cannot be debugged yet, so a press at this place must not create a debugger.
    Press(window, pause);
    EXPECT_FALSE(FindVIDebugger(&program->vi));
    // State, code information and highlight table together make the VI one that can be debugged.
    // They are changed directly, so the toolbar has to be told before it can offer the pause
    // button.
    program->vi.SetInstrState(viDebugCapable);
    GetDSCodeInfo(program->Get())[30] = 4;
    (*program)->nHiliteTableEntries = 4;
    InvalidateToolbar(Heap());
    Press(window, pause);
    const std::shared_ptr<VIDebugger> debugger = FindVIDebugger(&program->vi);
    ASSERT_TRUE(debugger);
    EXPECT_TRUE(debugger->IsPaused());
    // Without the frame flag the toolbar would go, and with it the means to resume. It has to stay
    // while the debugger stands still, and goes some events after the press that lets the program
    // go on.
    program->vi.windowFlags = 0;  // but that which stands still can be told to go on
    SetVIWindowState(Heap(), kRefreshLook);
    EXPECT_TRUE(GetStatePanelRect(Heap(), &toolbar));
    Press(window, pause);
    EXPECT_FALSE(debugger->StandsStill());
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return !GetStatePanelRect(Heap(), &toolbar); }));
}

TEST_F(WindowStateThreadTest, TheButtonsAboveThePanelRunAndStopIt) {
    program->vi.windowFlags = kFrameStatePanel;
    const WindHandle window = Open();
    Rect toolbar, band;
    ASSERT_TRUE(GetStatePanelRect(Heap(), &toolbar, &band));
    EXPECT_EQ(0, HeapExtension(Heap())->pBounds.top) << "the panel has its own coordinates";
    // Columns from the left of the band: 60 is the run button and 110 the abort button. The one at
    // 83, used below and in other tests, runs the program again and again.
    const Point run = {int16_t(band.top + 10), int16_t(band.left + 60)}, abort = {run.v, int16_t(band.left + 110)};
    // An idle program has nothing to abort, and a second press on run further down must not stop
    // or disturb the run that is on.
    Press(window, abort);
    EXPECT_FALSE(Runs());
    Press(window, run);
    EXPECT_TRUE(Runs());
    Press(window, run);
    EXPECT_TRUE(Runs());
    Press(window, abort);
    EXPECT_TRUE(Ends());
    // With this flag the VI is operated from elsewhere, so neither run button may start it. The
    // flag is taken back below before the buttons are used again.
    program->vi.flags7 |= vi7ShowsRemoteVI;
    for (const int column : {60, 83}) {
        Press(window, {run.v, int16_t(band.left + column)});
        EXPECT_FALSE(Runs()) << "somebody else operates it";
    }
    InvalidateToolbar(Heap());
    WindowsFixture::Pump();
    EXPECT_EQ(0xA0A0A0u, WindowsFixture::PixelAt(window, 88, 12)) << "and both buttons are grey";
    program->vi.flags7 &= ~vi7ShowsRemoteVI;
    // The place of the hidden button is pressed all the same and must do nothing. So the program
    // still runs, and the test has to abort it by itself.
    program->vi.hiddenButtons = kNoAbortButton;
    Press(window, run);
    Press(window, abort);
    WindowsFixture::Pump();
    EXPECT_TRUE(Runs()) << "there is no such button";
    program->vi.Execution().Abort();
    EXPECT_TRUE(Ends());
}

TEST_F(WindowStateThreadTest, WhatOthersCallInClonesCanBeRunBesideThem) {
    program->vi.windowFlags = kFrameStatePanel;
    const WindHandle window = Open();
    Rect toolbar, band;
    ASSERT_TRUE(GetStatePanelRect(Heap(), &toolbar, &band));
    const Point run = {int16_t(band.top + 10), int16_t(band.left + 60)}, again = {run.v, int16_t(band.left + 83)};
    VIExecutionInterface& execution = program->vi.Execution();
    // Reserved as if a caller had it. A VI that is not reentrant has one data space, which belongs
    // to that caller, so the run button is of no use.
    execution.VIIsReserved(false);
    Press(window, run);
    EXPECT_FALSE(Runs()) << "it is for its callers";
    execution.VIIsReservedClear();
    // The flag is changed between two reservations, not during one, so the second reservation is
    // already that of a reentrant VI. Now a run of its own can go on beside the callers.
    program->vi.flags |= viReentrant;
    execution.VIIsReserved(false);
    Press(window, run);
    EXPECT_TRUE(Runs());
    // Pressed during a run, this button does not start another one but turns on free running for
    // the one that is there.
    Press(window, again);
    EXPECT_TRUE(execution.GetFreeRun());
    execution.Abort();
    // Ends() would wait for an idle VI, but the reservation is still held here. The test therefore
    // waits for the end of the run, gives the reservation back and then expects the idle state.
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return !Runs(); }));
    execution.VIIsReservedClear();
    EXPECT_EQ(uint32_t{kVIIsIdle}, program->vi.GetExecState());
}

// Another program handles an event of the panel, or never does. A dialog has closed by then.
TEST_F(WindowStateThreadTest, NobodyHoldsAPanelWhoseProgramHasEnded) {
    for (const bool isClosed : {false, true}) {
        Open();
        ASSERT_EQ(0, program->vi.Execution().Go());
        // This lock stands for a handler that has not answered yet, and drawing is deferred as
        // well. Neither pumping nor closing the panel may lift the lock; the end of the program
        // does.
        const uint64_t lock = LockPanelForEvent(Heap());
        DeferPanelDrawing(Heap(), true);
        if (isClosed) ClosePanel(Heap());
        WindowsFixture::Pump();
        EXPECT_TRUE(IsPanelLocked(Heap()));
        program->vi.Execution().Abort();
        EXPECT_TRUE(Ends());
        EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return !IsPanelLocked(Heap()); })) << isClosed;
        EXPECT_FALSE(PanelDrawingSuspended(Heap())) << isClosed;
        // The late answer comes for a lock that has been lifted already, and must be accepted
        // without harm to the next pass.
        UnlockPanelOfEvent(lock);
    }
}

TEST_F(WindowStateThreadTest, AButtonsTipGoesWithTheMouse) {
    program->vi.windowFlags = kFrameStatePanel;
    const WindHandle window = Open();
    Rect toolbar, band;
    ASSERT_TRUE(GetStatePanelRect(Heap(), &toolbar, &band));
    const auto send = [&](int32_t what, Point where) {
        WEvent event = {};
        event.what = what;
        event.window = window;
        event.input.where = where;
        event.input.globalWhere = {230, 310};  // far from the tip
        // The timer event is sent by hand instead of waiting for it. A move over the button starts
        // the wait, and this event ends it and shows the tip.
        if (what == weTimer) event.timer = kToolbarTipTimer;
        WSendEvent(&event);
    };
    const Point run = {int16_t(band.top + 10), int16_t(band.left + 60)};
    // Moving on to the panel and leaving the window altogether are different events, and each has
    // to take the tip away.
    for (const int32_t leaves : {weMouseMove, weLeaveWindow}) {
        send(weMouseMove, run);
        send(weTimer, {});
        EXPECT_EQ(window, WTipStripOwner());
        send(leaves, {60, 60});
        EXPECT_EQ(nullptr, WTipStripOwner()) << leaves;
    }
    // Here the press comes while the tip is still waiting for its timer. WKillTimer() returning 0
    // afterwards says that there was no timer left to stop, so no tip can follow the click.
    send(weMouseMove, run);
    Press(window, run);
    program->vi.Execution().Abort();
    EXPECT_TRUE(Ends());
    EXPECT_EQ(0u, WKillTimer(window, kToolbarTipTimer)) << "who clicks knows the button";
}

// Whoever installs the engine may have a picture and a tip of his own for it.
TEST_F(WindowStateThreadTest, TheAbortButtonNamesItsVI) {
    const AppTexts texts;
    const TempFolder folder;
    program->vi.windowFlags = kFrameStatePanel;
    const WindHandle window = Open();
    EXPECT_EQ("Abort Program.vi", GetRunStateTitle(program->vi));
    EXPECT_EQ(0, AlternateResetImage(program->vi));

    MGSetAppPath((folder / "engine").c_str());
    SetSetting("StatePanel.TestAlternateResetButton", 1);
    EXPECT_EQ(0, AlternateResetImage(program->vi)) << "nobody has one";
    // The settings file and the picture lie in a folder beside the application path set above. The
    // %s in the tip is where the VI's name goes.
    std::filesystem::create_directory(folder / "oskvaneassets");
    folder.Write("oskvaneassets/oskvane.ini",
                 "[testRT]\nAlternateResetTipStripString=\"Reset %s now\"\n"
                 "AlternateResetImageFileName=reset.png\n");
    constexpr uint8_t kPixels[4] = {};
    // Four pixels with index 0 and a palette of one colour make a picture of 2 by 2 that is blue
    // throughout, so a single pixel in the toolbar can prove that it was drawn.
    constexpr uint32_t kBlue[] = {0x0000FF};
    std::string picture;
    ASSERT_EQ(0, WritePNG(&picture, -1, 2, 2, 8, kPixels, kBlue, 1));
    folder.Write("oskvaneassets/reset.png", picture);
    SetSetting("StatePanel.TestAlternateResetButton", 0);
    EXPECT_EQ(0, AlternateResetImage(program->vi));
    // The same question gave 0 just before. The picture is given out only with this step in place,
    // which lasts to the end of the test.
    const HostStep step(program->Get());
    EXPECT_NE(0, AlternateResetImage(program->vi));
    EXPECT_EQ("Reset Program.vi now", GetRunStateTitle(program->vi));
    ASSERT_EQ(0, program->vi.Execution().Go());  // else it is grey
    InvalidateToolbar(Heap());
    WindowsFixture::Pump();
    Rect toolbar, band;
    ASSERT_TRUE(GetStatePanelRect(Heap(), &toolbar, &band));
    EXPECT_EQ(0x0000FFu, WindowsFixture::PixelAt(window, 110, 10));
    program->vi.Execution().Abort();
    EXPECT_TRUE(Ends());
    // The setting and the application path belong to the process, not to the fixture, so they are
    // put back for the tests that follow.
    SetSetting("StatePanel.TestAlternateResetButton", 0);
    MGSetAppPath(nullptr);
}

TEST_F(WindowStateThreadTest, TheRunButtonTellsWhyAProgramIsBroken) {
    const AppTexts texts;
    program->vi.windowFlags = kFrameStatePanel;
    const WindHandle window = Open();
    Rect toolbar, band;
    ASSERT_TRUE(GetStatePanelRect(Heap(), &toolbar, &band));
    // Without any execution state the VI counts as broken, and a press on the run button explains
    // why instead of starting it.
    program->vi.SetExecState(0);
    DebugCapture messages;
    // Unattended, the alert becomes a warning in the debug output, which the capture made before
    // can find. Otherwise it would stay open and wait for somebody to answer. The switch is global
    // and is turned off right after the press.
    gDebugSwitches.unattended = 1;
    Press(window, {int16_t(band.top + 10), int16_t(band.left + 60)});
    gDebugSwitches.unattended = 0;
    EXPECT_TRUE(messages.Has(kDWarn,
                             "gUnattended: (There is something else wrong with it (0x0).): "
                             "Should not be putting up OneButtonAlertStd"));
    program->vi.SetExecState(kVIIsIdle);
}

// A dialog: its panel shows as long as its caller waits for it.
TEST_F(WindowStateThreadTest, APanelOpensForTheCallAndClosesAfterIt) {
    program->vi.windowFlags = kFrameStatePanel;
    program->vi.flags |= viShowsWhenCalled | viClosesAfterCall;
    // The flags have changed after the program was initialised, so its data block has to be given
    // the options anew.
    ApplyVIOptions(program->vi.Execution().DataBlock()->Header());
    // The first visit makes the call and names kDiagram + 1 as the state to go on with. At that
    // state the diagram has nothing more to do and ends.
    const Diagram calls = [](DSHeader* own, QE* element, int64_t state) -> int64_t {
        if (state != kDiagram) return kEndOfDiagram;
        Call(own, element, 0, kDiagram + 1);
        constexpr uint32_t kHasOptions = 1;
        LoadedVI::NodeOf(own, 0).table.site.flags = kHasOptions;
        return 1;
    };
    LoadedVI caller(calls, {}, {program.get()}, {}, "Caller.vi");
    caller.Init({program.get()});
    ServePanelsOfPrograms();
    DSHeader* const called = program->vi.Execution().DataBlock()->Header();
    HeapExtension(Heap())->pRuntimeType = kRunCentered;
    Rect middle = {};
    // The first call ends by its control, the second by the abort button, and the third has its
    // panel placed beforehand. The point {40, 20} is top and left, so 20 is the expected left
    // side.
    for (const int32_t call : {0, 1, 2}) {
        const bool isAborted = call == 1, isPlaced = call == 2;
        if (isPlaced) PlaceClosedPanel(Heap(), {40, 20});
        const uint8_t isFalse = 0, isTrue = 1;
        // The control keeps its value between calls. If the true of an earlier call were left, the
        // program would end at once and its panel might not be seen.
        EXPECT_EQ(0, WriteQXGlobal(called, 0, &isFalse, nullptr, nullptr));
        ASSERT_EQ(0, caller.vi.Execution().Go());
        const auto shows = [&] { return HeapGetWindow(Heap()) && WIsVisible(HeapGetWindow(Heap())); };
        ASSERT_TRUE(WindowsFixture::PumpUntil(shows));
        Rect place = Place(HeapGetWindow(Heap()));
        if (call == 0) middle = place;
        EXPECT_EQ(isPlaced ? 20 : middle.left, place.left) << "each call begins there";
        // The move must not last. Without it, a panel that merely stayed where it was would pass
        // as one that is centred again for the next call.
        DOffsetRect(&place, 50, 0);  // the user moves it
        WSize(HeapGetWindow(Heap()), &place, 0, 0);
        WSendCloseBox(HeapGetWindow(Heap()));
        ASSERT_TRUE(shows()) << "nobody else could answer";
        if (isAborted) {
            // The window shows before the program has begun to run, and an abort pressed that
            // early would find nothing to stop. So the test waits for the data space to run first.
            EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return program->vi.GetExecState() & kVIDataSpaceRuns; }));
            Rect toolbar, band;
            ASSERT_TRUE(GetStatePanelRect(Heap(), &toolbar, &band));
            Press(HeapGetWindow(Heap()), {int16_t(band.top + 10), int16_t(band.left + 110)});
        } else {
            EXPECT_EQ(0, WriteQXGlobal(called, 0, &isTrue, nullptr, nullptr));
        }
        EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return caller.vi.GetExecState() == kVIIsIdle; })) << isAborted;
        // The caller can be idle before the window has gone, because closing it is left to the
        // event queue. Hence the second wait.
        EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return !HeapGetWindow(Heap()); })) << isAborted;
    }
}

TEST_F(WindowStateThreadTest, WhatACallerChangesOnAPanelGoesWithItsRun) {
    const TempFolder folder;
    // The VI needs a real file of its own: a heap can be dropped from memory if it can be read
    // from there again. The resource manager is acquired for this and released at the end.
    const AutoPath path(P(folder / "Program.vi"));
    ASSERT_EQ(0, GetResourceManagerService()->Acquire());
    ASSERT_EQ(0, RCreateFile(path, 0, FourCC("QRNX"), FourCC("QXIN"), 0600));
    program->vi.SetIdentity(LinkIdentity::InitFromPath(path, *context));
    program->vi.SetInstrState(program->vi.GetInstrState() | viIsClosed);  // its file has the panel
    const Diagram calls = [](DSHeader* own, QE* element, int64_t state) -> int64_t {
        return state == kDiagram ? Call(own, element, 0, kDiagram + 1) : int64_t{kEndOfDiagram};
    };
    LoadedVI caller(calls, {}, {program.get()}, {}, "Caller.vi");
    caller.Init({program.get()});
    Open();
    ASSERT_EQ(0, caller.vi.Execution().Go());
    // The window has gone but the call still runs, so the heap, with whatever the caller changed
    // on it, must stay. Trying to dispose of it now has to fail and leave it in place.
    ClosePanel(Heap());
    EXPECT_FALSE(DisposeHeapIfIdle(program->vi)) << "its reference has gone";
    EXPECT_TRUE(Heap());
    const uint8_t isTrue = 1;
    EXPECT_EQ(0, WriteQXGlobal(program->vi.Execution().DataBlock()->Header(), 0, &isTrue, nullptr, nullptr));
    // Setting the control ends the call, and the heap is unloaded after it without being asked for
    // again.
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return !Heap(); }));
    EXPECT_EQ(kVIIsIdle, caller.vi.GetExecState());
    EXPECT_EQ(0, GetResourceManagerService()->Release());
}

// The panel of an aborted call may close only when the next call has begun, which finds it open.
TEST_F(WindowStateThreadTest, APanelThatHasClosedSinceItsCallBeganIsOpenForTheCallOnly) {
    constexpr uint8_t kShowsAndCloses = 0x3;
    ServePanelsOfPrograms();
    DSHeader* const called = program->vi.Execution().DataBlock()->Header();
    // The options are cleared first, so what CallEnded() is given below is what the header holds
    // after ShowForCall(), and not something left from before.
    called->callOptions = 0;  // as for a panel that is open
    GetFrontPanelExec()->ShowForCall(called, kShowsAndCloses);
    EXPECT_TRUE(HeapGetWindow(Heap()));
    GetFrontPanelExec()->CallEnded(called, called->callOptions);
    EXPECT_FALSE(HeapGetWindow(Heap()));
}

// The buttons of a VI that stands still in a call run it by hand, and let its caller go on.
TEST_F(WindowStateThreadTest, ASuspendedCallHasButtons) {
    // Static because a diagram is a function without captures, and atomic because programs may run
    // in another thread than the test. It is set to 0 here since a repeated test would find the
    // old count.
    static std::atomic<int32_t> runs;
    runs = 0;
    const Diagram counts = [](DSHeader*, QE*, int64_t) -> int64_t { return runs++, kEndOfDiagram; };
    LoadedVI callee(counts, {{GetBooleanTDR(), false}}, {}, {}, "Callee.vi", *context);
    MakeSuspending(callee, {});
    callee.Init();
    MakeFullPanel(callee.vi);
    ASSERT_EQ(0, TestSetInsert(callee.vi));
    ObjectHeap* const heap = callee.vi.GetFPHeap();
    HeapExtension(heap)->pBounds = {0, 0, 120, 260};
    callee.vi.windowFlags = kFrameStatePanel;
    // Both flags hide run buttons on an ordinary panel. A suspended VI could not be operated
    // without them, so the presses below have to work in spite of this.
    callee.vi.hiddenButtons = kNoRunButton | kNoFreeRunButton;  // here they show nevertheless
    const Diagram calls = [](DSHeader* own, QE* element, int64_t state) -> int64_t {
        if (state != kDiagram) return kEndOfDiagram;
        Call(own, element, 0, kDiagram + 1);
        LoadedVI::NodeOf(own, 0).table.site.flags = 1;
        return 1;
    };
    LoadedVI caller(calls, {}, {&callee}, {}, "Caller.vi");
    caller.Init({&callee});
    ServePanelsOfPrograms();
    // The global is set to false for this test and gets its old value back at the end, as the
    // suspended call changes it.
    const PanelStateScope<bool> asAtFirst(gNoneIsModal, false);
    program->vi.windowKind |= kModalStyle;
    const WindHandle modal = Open();
    EXPECT_TRUE(WGetStyle(modal) & kModalStyle);
    ASSERT_EQ(0, caller.vi.Execution().Go());
    // A callee that stands still reports this state, before its first run by hand and again after
    // each one.
    const auto isSuspended = [&] { return callee.vi.GetExecState() == kVIRunsTopLevel; };
    ASSERT_TRUE(WindowsFixture::PumpUntil(isSuspended));
    const WindHandle window = HeapGetWindow(heap);
    ASSERT_TRUE(window && WIsVisible(window));
    // A modal window would keep input from the suspended panel, so the style is taken from the
    // window that is open, and windows opened later do not get it either.
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return !(WGetStyle(modal) & kModalStyle); })) << "it hid them";
    EXPECT_FALSE(ComputeWindowLook(Heap()).style & kModalStyle) << "the next ones hide them no more";
    ClosePanel(Heap());
    WSetFocus(window);  // as a click does
    ASSERT_TRUE(WindowsFixture::PumpUntil([&] { return WGetFocusWindow() == window; }));
    Rect toolbar, band;
    ASSERT_TRUE(GetStatePanelRect(heap, &toolbar, &band));
    const Point run = {int16_t(band.top + 10), int16_t(band.left + 60)}, goesOn = {run.v, int16_t(band.left + 83)};
    // Each press runs the diagram once and then suspends it again. Waiting for both the count and
    // the state makes sure that the second press does not come during the first run.
    for (int32_t i = 1; i <= 2; i++) {
        Press(window, run);
        ASSERT_TRUE(WindowsFixture::PumpUntil([&] { return runs == i && isSuspended(); }));
    }
    // At column 83, where other panels have the button for running on and on, this one returns to
    // the caller. The count stays at 2, so going on does not run the diagram once more.
    Press(window, goesOn);
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return caller.vi.GetExecState() == kVIIsIdle; }));
    EXPECT_EQ(nullptr, HeapGetWindow(heap)) << "it was open for the call only";
    EXPECT_EQ(2, runs);
    // The callee is a local of this test, so it has to leave the set before it is destroyed.
    TestSetRemove(callee.vi);
}

// Whether or not its window shows.
TEST_F(WindowStateThreadTest, APanelBecomesAPicture) {
    auto* const box = AddControl<StdBool>(static_cast<SuperCluster*>(HeapExtension(Heap())->root), kBooleanClass,
                                          GetBooleanTDR(), {10, 20, 50, 100});
    auto* const face = AddPart<Cosmetic>(box, kCosmeticClass, kFramePart, {10, 20, 50, 100});
    face->image = GetPanelImage(346);  // a plain area
    face->bgColor = face->fgColor = 0x0000FF;
    // Reads one pixel of the picture. Pixels begin 4 bytes into the data and take 3 bytes each, in
    // rows without padding: row 30, column 60 of a picture 260 wide is at 4 + 3 * (30 * 260 + 60)
    // = 23584. Image and copy are both released.
    const auto colorAt = [&](const PanelImageOptions& options, int32_t v, int32_t h) {
        int32_t image = 0;
        EXPECT_EQ(0, GetVIPanelImage(program->vi, options, &image));
        ImageData data = {};
        EXPECT_EQ(0, IImageToImageData(image, 24, &data));
        const uint8_t* const pixel = *data.image + 4 + 3 * (v * (data.right - data.left) + h);
        const uint32_t color = uint32_t(pixel[0] << 16 | pixel[1] << 8 | pixel[2]);
        IDisposeImageData(&data);
        IRelease(image);
        return color;
    };
    EXPECT_EQ(0x0000FFu, colorAt({}, 30, 60));
    EXPECT_NE(0x0000FFu, colorAt({}, 80, 60));
    PanelImageOptions half;
    // Half of the panel's 260 columns, and the height shrinks with it. Panel point 30, 60 is now
    // at 15, 30, while 30, 60 shows the panel's 60, 120, which is below the box.
    half.width = 130;
    EXPECT_EQ(0x0000FFu, colorAt(half, 15, 30));
    EXPECT_NE(0x0000FFu, colorAt(half, 30, 60));
    Open();
    EXPECT_EQ(0x0000FFu, colorAt({}, 30, 60));

    // The window shows another part of the panel.
    Pane* const pane = GetHeapRootPane(Heap());
    // The content moves up by 300 rows, which takes the box out of the window.
    SetPaneOrigin(pane, {-300, 0});
    PanelImageOptions whole;
    whole.isWhole = true;
    const Rect area = GetPanelArea(Heap(), true);
    // The box's top goes from 10 to -290, and a margin of 10 makes the area begin at -300. In the
    // whole picture the box thus covers rows 10 to 50, and row 30 meets it.
    EXPECT_EQ(10 - 300 - 10, area.top) << "with a margin";
    EXPECT_EQ(0x0000FFu, colorAt(whole, 30, 60 - area.left));
    EXPECT_NE(0x0000FFu, colorAt({}, 30, 60));
}

// A damaged program can ask for anything with values of any type.
TEST_F(WindowStateThreadTest, NoRequestHarmsWithValuesOfOtherTypes) {
    const OpenTable table;
    ASSERT_EQ(0, table.Error());
    // Counted before any request, so that contexts which requests have opened can be told from
    // those that were there and closed at the end.
    const size_t contexts = QXContext::All().size();
    constexpr int32_t kArrayOfStrings = 908, kImageData = 169;
    const TDImpPtr types[] = {GetInt32TDR(),   GetBooleanTDR(),
                              GetStringTDR(),  GetPathTDR(),
                              GetVariantTDR(), LazyInitTDRTableEntry(kArrayOfStrings),
                              GetFloat64TDR(), LazyInitTDRTableEntry(kImageData)};
    for (const bool isOpen : {false, true}) {
        if (isOpen) Open();
        OpenRequest open;
        ASSERT_EQ(0, OpenVIRefCore(program->vi, open));
        // The number decides who is asked. Methods below 2000 go to the VI and the others to the
        // application; properties below 290 go to the application and the others to the VI.
        constexpr uint32_t kOfApplications = 2000, kLastOfApplications = 290;
        // Makes one request with default values of the given type, whatever the request expects.
        // Its answer is not looked at: an error is as good as success, as long as the process
        // survives.
        const auto ask = [&](uint32_t id, const TDImpPtr& type, bool isMethod, bool writes) {
            constexpr int32_t kParameters = 6;
            // A deque does not move its elements when it grows, so the data pointers that earlier
            // entries have taken stay valid until the request is done.
            std::deque<QXLocalValue> values;
            PropEntry entries[kParameters];
            for (PropEntry& entry : entries) {
                values.emplace_back(type);
                ASSERT_EQ(0, values.back().InitDefault());
                entry.flags = writes ? 0 : uint32_t{PropEntry::kRead};
                entry.id = id;
                entry.type = type;
                entry.data = values.back().data;
            }
            if (isMethod) {
                MethodRequest request;
                request.id = id;
                request.parameters = entries;
                // Methods get six values of the type, while a property below gets the first entry
                // alone.
                request.count = kParameters;
                if (id < kOfApplications)
                    open.ref->owner->VIDoMethod(*open.ref, request);
                else
                    open.ref->owner->AppDoMethod(UINT32_MAX, request);
            } else {
                VectorRequest request;
                request.entries = entries;
                request.count = 1;
                if (id < kLastOfApplications)
                    open.ref->owner->AppAttrVector(UINT32_MAX, request);
                else
                    open.ref->owner->VIAttrVector(*open.ref, request);
            }
        };
        constexpr uint32_t kMakeProject = 2101;                                // which would stay
        constexpr uint32_t kOpenRecentFile = 2096, kOpenRecentProject = 2132;  // and tell the user of one that has gone
        constexpr uint32_t kClosePanel = 1061, kCloseByProperty = 534, kWindowState = 608;
        for (const TDImpPtr& type : types) {
            // Known methods and numbers that may belong to none are asked for alike. Closing the
            // panel is passed over, so that the second pass keeps the window it is about.
            for (uint32_t id = 1000; id < 1204; id++)
                if (id != kClosePanel) ask(id, type, true, false);
            for (uint32_t id = 500; id < 711; id++)
                for (const bool writes : {false, true})
                    if (!writes || (id != kCloseByProperty && id != kWindowState)) ask(id, type, false, writes);
            // The application's properties are read but not written, since what is written there
            // would outlast this test.
            for (uint32_t id = 0; id < kLastOfApplications; id++) ask(id, type, false, false);
            for (uint32_t id = kOfApplications; id < 2480; id++)
                if (id != kMakeProject && id != kOpenRecentFile && id != kOpenRecentProject) ask(id, type, true, false);
            // Requests may leave work in the event queue. It is done after each type, while the VI
            // and its reference still exist.
            WindowsFixture::Pump();
        }
        // Each pass opens a reference of its own and gives it back here.
        VIRefRelease(open.ref->refnum);
    }
    while (QXContext::All().size() > contexts) QXContext::All().back()->CloseNow();  // some requests open one
}

}  // namespace
