/*
 * Checks how input and changes on a panel reach event structures, registrations and callback VIs,
 * and how the answers of programs come back to the panel. Tests send input or change a value, take
 * events from an EventStructure, and finish each one with Done(), which may discard what was asked
 * about. Pumping between these steps matters: it delivers input and carries out answers. The later
 * fixtures add registrations made at run time, and then user events that call VIs.
 */
#include "panel/PanelEvents.h"

#include <X11/keysym.h>
#include <mutex>
#include <thread>

#include "context/Above.h"
#include "controls/ArrayOfClusters.h"
#include "controls/ArrayOnPanel.h"
#include "controls/DefinedControl.h"
#include "controls/IOName.h"
#include "controls/Refnum.h"
#include "controls/String.h"
#include "controls/TypeDef.h"
#include "editor/AppEvents.h"
#include "events/Above.h"
#include "events/DynamicEvents.h"
#include "events/UserEvents.h"
#include "execsupp/RefObjList.h"
#include "execsupp/TextResults.h"
#include "heapobjs/Above.h"
#include "heapobjs/PropCallHelper.h"
#include "mgcore/ServiceRegistry.h"
#include "panel/EventPanel.h"
#include "panel/KeyFocus.h"
#include "panel/PanelLocks.h"
#include "panel/TextOnPanel.h"
#include "panel/WindowAreas.h"
#include "qxrt/References.h"
#include "server/References.h"
#include "tdcore/TDOMIdKinds.h"
#include "tdcore/TDRefnumImp.h"
#include "undo/Backups.h"
#include "windows/Input.h"
#include "windows/TrackingLoop.h"
#include "windows/WindowsPriv.h"

namespace {

using PanelEventsThreadTest = EventPanelTest;

TEST_F(PanelEventsThreadTest, AClickRunsTheCaseForTheNewValue) {
    // A case begins with the number that Take() returns for it, followed by its flags, the event,
    // the level at which it is heard, and the uid of the object there. Take() returns -43 if
    // nothing waits.
    EventStructure events(Header(), {{7, 0, kValueChangeEvent, kOfControl, boolean->uid}});
    ::Click(window, 25, 15);
    EXPECT_TRUE(Ends());
    // The new value has ended the program by now, but an event raised before that still waits and
    // can be handled.
    ASSERT_EQ(7, events.Take());
    const auto& event = events.Event<ValueChangedD>();
    EXPECT_EQ(Panel(), event.heap);
    EXPECT_EQ(0, *static_cast<const uint8_t*>(event.oldValue));
    EXPECT_EQ(1, *static_cast<const uint8_t*>(event.newValue));
    events.Done();
    EXPECT_EQ(-43, events.Take()) << "once";
    ::Click(window, 25, 15);
    WindowsFixture::Pump();
    EXPECT_EQ(-43, events.Take()) << "nothing runs any more";
}

TEST_F(PanelEventsThreadTest, ANewValueOfTheUserIsSomethingNewOnThePanel) {
    EventStructure events(Header(), {{8, 0, kVIRedrawEvent, kOfVI, 0}});
    ::Click(window, 25, 15);
    EXPECT_TRUE(Ends());
    for (const int32_t expected : {8, -43}) EXPECT_EQ(expected, events.HandleNext());
}

TEST_F(PanelEventsThreadTest, OfManyEventsOnlyTheNewestAreHandled) {
    // The limit stands above the lowest eight bits: 2 << 8 | 4 is 0x204, so two events are kept.
    constexpr uint32_t kAtMostTwo = 2 << 8 | 4;
    EventStructure events(Header(), {{1, kAtMostTwo, kKeyDownEvent, kOfVI, 0}});
    for (const uint32_t key : {'a', 'b', 'c', 'd'}) Send(weKey, key, 27);
    // Four keys were sent and two may stay, so the two oldest are dropped. Each of them still
    // costs one turn that handles nothing, hence two times -43 before the two that remain, and a
    // last one for the empty queue.
    for (const int32_t expected : {-43, -43, 1, 1, -43}) EXPECT_EQ(expected, events.HandleNext());
    EndProgram();
}

// Of a cluster, the elements that have changed come first.
TEST_F(PanelEventsThreadTest, AClusterTellsWhichElementsHaveChanged) {
    const TDImpPtr type = (MakeClusterTD() << GetBooleanTDR() << GetInt32TDR()).Canonical();
    auto* const panel = static_cast<SuperCluster*>(HeapExtension(Panel())->root);
    auto* const cluster = AddControl<StdCluster>(panel, kClusterClass, type, {40, 20, 90, 80});
    cluster->ddoList = NewObjList(Panel(), 0);
    uint32_t uids[2];
    for (uint32_t& uid : uids) {
        BasicObject* const element = NewObject(Panel(), 0, kNumericClass);
        element->owner = cluster;
        EXPECT_EQ(0, ObjListInsert(&cluster->ddoList, element, ObjList::kAtEnd));
        uid = element->uid;
    }
    // The number of each case tells what was heard: 1 and 2 for the elements, 3 for the cluster
    // around them.
    EventStructure events(Header(), {{1, 0, kValueChangeEvent, kOfControl, uids[0]},
                                     {2, 0, kValueChangeEvent, kOfControl, uids[1]},
                                     {3, 0, kValueChangeEvent, kOfControl, cluster->uid}});
    auto* const value = static_cast<uint8_t*>(cluster->owner->DataPtr(cluster, 0));
    // Keeps the old value. RaiseValueChange() needs it to find out which elements differ and to
    // tell what they were.
    ASSERT_EQ(0, BkUpDSObject(Panel(), cluster, 0));
    *reinterpret_cast<int32_t*>(value + type.EltOffset(1)) = 6;
    EXPECT_TRUE(RaiseValueChange(cluster));
    // Only the second element differs, so case 1 never runs. The element comes first, with its own
    // old and new value, 0 and 6, and then the cluster as case 3.
    ASSERT_EQ(2, events.Take());
    EXPECT_EQ(0, *static_cast<const int32_t*>(events.Event<ValueChangedD>().oldValue));
    EXPECT_EQ(6, *static_cast<const int32_t*>(events.Event<ValueChangedD>().newValue));
    events.Done();
    for (const int32_t expected : {3, -43}) EXPECT_EQ(expected, events.TakeAndFinish());
    EndProgram();
}

// The user enters the first element.
TEST_F(PanelEventsThreadTest, AnArrayTellsThatItWasShorter) {
    auto* const panel = static_cast<SuperCluster*>(HeapExtension(Panel())->root);
    IndexArray* const array = AddNumberArray(panel, 1, 1, 1);
    EventStructure events(Header(), {{1, 0, kValueChangeEvent, kOfControl, array->uid}});
    void* const element = array->DataPtr(array->element, 0);
    // Only the element is backed up, while the change is raised for the whole array. The event
    // therefore has to tell from this that the array had no elements before.
    ASSERT_EQ(0, BkUpDSObject(Panel(), array->element, 0));
    *static_cast<int32_t*>(element) = 5;
    EXPECT_TRUE(RaiseValueChange(array));
    ASSERT_EQ(1, events.Take());
    const auto& change = events.Event<ValueChangedD>();
    // Entering 5 into the first element of an empty array makes it one longer: from 0 elements to
    // one that holds 5.
    EXPECT_EQ(0u, (QXDataPtr{change.valueType, change.oldValue}).ArrayElementCount());
    EXPECT_EQ(5, (QXDataPtr{change.valueType, change.newValue}).Element(0).GetInt32());
    events.Done();
    EndProgram();
}

TEST_F(PanelEventsThreadTest, ANumberTellsWhatWasTypedAndTheStepFromThere) {
    constexpr Rect kPlace = {40, 20, 60, 80};
    auto* const panel = static_cast<SuperCluster*>(HeapExtension(Panel())->root);
    auto* const number = AddControl<StdNumeric>(panel, kNumericClass, GetInt32TDR(), kPlace);
    ShowNumber(number, kPlace);
    EventStructure events(Header(), {{1, 0, kValueChangeEvent, kOfControl, number->uid}});
    // The two tabs lead to the number. Typing 5 leaves a text that is not yet a value, and the
    // arrow key has to enter it before it can step.
    for (const KeySym key : {XK_Tab, XK_Tab, XK_5, XK_Up}) SendKey(window, key);
    WindowsFixture::Pump();
    // Two separate changes, then: from 0 to 5 for what was typed, and from 5 to 6 for the step.
    // One change from 0 to 6 would hide the typed value from the program.
    for (const int32_t before : {0, 5}) {
        ASSERT_EQ(1, events.Take());
        EXPECT_EQ(before, *static_cast<const int32_t*>(events.Event<ValueChangedD>().oldValue));
        EXPECT_EQ(before ? 6 : 5, *static_cast<const int32_t*>(events.Event<ValueChangedD>().newValue));
        events.Done();
    }
    EXPECT_EQ(-43, events.Take());
    EndProgram();
}

TEST_F(PanelEventsThreadTest, KeysAndTheMouseReachPanelsAndControls) {
    const uint32_t pane = static_cast<SuperCluster*>(HeapExtension(Panel())->root)->GetPane()->uid;
    // The first two cases listen to the whole VI, 3 to 6 to the control, and 7 to the pane, so
    // that one click can be heard at three levels.
    EventStructure events(Header(), {{1, 0, kKeyDownEvent, kOfVI, 0},
                                     {2, 0, kMouseDownEvent, kOfVI, 0},
                                     {3, 0, kMouseDownEvent, kOfControl, boolean->uid},
                                     {4, 0, kMouseUpEvent, kOfControl, boolean->uid},
                                     {5, 0, kMouseEnterEvent, kOfControl, boolean->uid},
                                     {6, 0, kMouseLeaveEvent, kOfControl, boolean->uid},
                                     {7, 0, kMouseDownEvent, kOfControl, pane}});
    Send(weKey, 'a', 27);
    ASSERT_EQ(1, events.Take());
    EXPECT_EQ('a', events.Event<KeyDownD>().character);
    events.Done();
    // Not each key is told of: for this one, sent without a character, no case runs.
    Send(weKey, 0, 72);
    EXPECT_EQ(-43, events.Take());

    WEvent mouse = {};
    mouse.window = window;
    const auto send = [&](int32_t what, int16_t v, int16_t h) {
        mouse.what = what;
        mouse.input.where = {v, h};
        mouse.input.character = 1;
        WSendEvent(&mouse);
    };
    // The mouse enters at 25, moves within the control at 26, and is outside at 150. The move
    // within it raises nothing, so there is one enter and one leave.
    for (const int16_t h : {25, 26, 150}) send(weMouseMove, 15, h);
    for (const int32_t expected : {5, 6, -43}) EXPECT_EQ(expected, events.TakeAndFinish());
    HeapExtension(Panel())->winFlags = kFrameMenuBar;
    Rect bar;
    ASSERT_TRUE(GetMenuBarRect(Panel(), &bar));
    send(weMouseMove, 15, 25);
    // This point is in the menu bar, thus in the window but off the panel. The control has to hear
    // that the mouse has left it all the same.
    send(weMouseMove, int16_t(bar.top + 2), int16_t(bar.right - 2));
    for (const int32_t expected : {5, 6, -43}) EXPECT_EQ(expected, events.TakeAndFinish());
    HeapExtension(Panel())->winFlags = 0;
    send(weMouseUp, 15, 30);
    ASSERT_EQ(4, events.Take());
    EXPECT_EQ(30, events.Event<MouseUpD>().where.h);
    events.Done();
    ::Click(window, 150, 60);
    ::Click(window, 25, 15);  // its value ends the program
    // The click beside the control gives 2 and 7, the one on it 2, 7 and 3: the VI hears first,
    // then the pane, then the control. The loop pumps because the clicks arrive through the window
    // system.
    for (const int32_t expected : {2, 7, 2, 7, 3})
        EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return events.TakeAndFinish() == expected; })) << expected;
    EXPECT_TRUE(Ends());
}

TEST_F(PanelEventsThreadTest, ClicksThatChangeNothingReachControlsInTypeDefinitions) {
    DefineOnPanel(boolean);
    EventStructure events(Header(), {{1, 0, kMouseDownEvent, kOfControl, boolean->uid}});
    for (const uint32_t state : {kObjIndicator, kObjDisabled}) {
        // The state is set on the control and on its owner alike. Neither an indicator nor a
        // disabled control changes its value, but a program still hears of the click.
        boolean->objFlags = boolean->owner->objFlags = state;
        ::Click(window, 25, 15);
        EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return events.TakeAndFinish() == 1; })) << state;
    }
    auto* const panel = static_cast<SuperCluster*>(HeapExtension(Panel())->root);
    const TDImpPtr type = (MakeClusterTD() << GetBooleanTDR()).Canonical();
    const IndexArray* const array = AddArrayOfClusters(panel, type, {40, 60, 80, 100}, 1);
    DefineOnPanel(static_cast<FPDCO*>(array->owner)->ddo);
    // Disabling the controller of the array silences what is in it: the click lands on an element,
    // but only the array's case 2 runs.
    array->owner->objFlags = kObjDisabled;
    EventStructure ofArray(Header(), {{2, 0, kMouseDownEvent, kOfControl, array->uid},
                                      {3, 0, kMouseDownEvent, kOfControl, array->element->uid}});
    ::Click(window, 80, 60);
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return ofArray.TakeAndFinish() == 2; }));
    EXPECT_EQ(-43, ofArray.TakeAndFinish()) << "what is in a disabled control hears nothing";
    EndProgram();
}

TEST_F(PanelEventsThreadTest, TheLabelOfATypeDefinitionBelongsToTheControlInIt) {
    DefineOnPanel(boolean);
    auto* const definition = static_cast<TypeDef*>(boolean->owner);
    AddText(definition, kLabelPart, {30, 20, 45, 80});
    // The label ends at 45, below the control, so the definition has to reach that far for the
    // click at row 38 to fall within it.
    definition->bounds.bottom = 45;
    EventStructure events(
        Header(), {{1, 0, kMouseDownEvent, kOfControl, boolean->uid}, {2, 0, kMouseUpEvent, kOfControl, boolean->uid}});
    ::Click(window, 40, 38);
    WindowsFixture::Pump();
    for (const int32_t expected : {1, 2, -43}) EXPECT_EQ(expected, events.TakeAndFinish());
    EndProgram();
}

TEST_F(PanelEventsThreadTest, AProgramKeepsItsPanelOpen) {
    const std::vector<KnownCase> cases = {{9, kLocksPanel, kPanelCloseQuestion, kOfVI, 0}};
    // Both structures have the same case. A question goes to one of them at a time, and the next
    // is asked only if the one before lets it pass.
    EventStructure first(Header(), cases), second(Header(), cases);
    Send(weCloseBox);
    EXPECT_TRUE(IsPanelLocked(Panel()));
    EXPECT_EQ(-43, second.Take()) << "one after the other";
    ASSERT_EQ(9, first.Take());
    // The first one discards the close. That settles it: the second is never asked, the window
    // stays, and the panel is unlocked once the answer has been handled.
    first.Done(true);
    WindowsFixture::Pump();
    EXPECT_EQ(-43, second.Take());
    EXPECT_TRUE(WIsWindow(window));
    EXPECT_FALSE(IsPanelLocked(Panel()));

    Send(weCloseBox);
    for (EventStructure* const one : {&first, &second}) {
        ASSERT_EQ(9, one->Take());
        // Now both let it pass, and the window has to stay until the second answer has been
        // handled, not just the first.
        EXPECT_TRUE(WIsWindow(window));
        one->Done();
        WindowsFixture::Pump();
    }
    EXPECT_FALSE(WIsWindow(window));
    EndProgram();
}

TEST_F(PanelEventsThreadTest, AProgramDecidesAboutNewWindows) {
    EventStructure events(Header(), {{5, 0, kWindowOpenedQuestion, kOfApplication, 0}});
    for (const bool isRefused : {true, false}) {
        // Each round needs a window that is new, since the question is asked when one opens.
        ClosePanel(Panel());
        ASSERT_TRUE(OpenFrontPanel(&program->vi, true));
        const WindHandle opened = HeapGetWindow(Panel());
        // The window exists already but stays hidden while the program thinks about it. If it
        // refuses, the window goes without having been seen; if not, the same window is shown.
        EXPECT_FALSE(WIsVisible(opened));
        ASSERT_EQ(5, events.Take());
        events.Done(isRefused);
        WindowsFixture::Pump();
        EXPECT_EQ(isRefused ? nullptr : opened, HeapGetWindow(Panel()));
        EXPECT_EQ(!isRefused, WIsWindow(opened) && WIsVisible(opened));
    }
    EndProgram();
}

// An event structure that ends answers nothing, and a panel that has gone cannot be closed.
TEST_F(PanelEventsThreadTest, QuestionsMayStayWithoutAnswer) {
    const std::vector<KnownCase> cases = {{9, kLocksPanel, kPanelCloseQuestion, kOfVI, 0}};
    {
        EventStructure events(Header(), cases);
        Send(weCloseBox);
        // The structure is destroyed with its case still open. The close is then given up: the
        // window stays and the panel is unlocked.
        ASSERT_EQ(9, events.Take());
    }
    WindowsFixture::Pump();
    EXPECT_TRUE(WIsWindow(window));
    EXPECT_FALSE(IsPanelLocked(Panel()));
    EventStructure events(Header(), cases);
    Send(weCloseBox);
    ASSERT_EQ(9, events.Take());
    // Takes the panel away between question and answer. Done() and the loop after it have to
    // manage without it.
    program->vi.SetFPHeap(nullptr);
    events.Done();
    WindowsFixture::Pump();
    EndProgram();
}

TEST_F(PanelEventsThreadTest, AProgramChangesKeysAndClicks) {
    // For both keys and clicks there is a question, which the program may change or discard, and
    // then the event that tells what became of it.
    EventStructure events(Header(), {{1, kLocksPanel, kKeyDownQuestion, kOfVI, 0},
                                     {2, 0, kKeyDownEvent, kOfVI, 0},
                                     {3, kLocksPanel, kMouseDownQuestion, kOfControl, boolean->uid},
                                     {4, 0, kMouseDownEvent, kOfControl, boolean->uid}});
    constexpr uint16_t kCharacter = 27, kOfTwoBytes = 29, kOfMoreBytes = 30, kReturn = 55;
    for (const auto& [letter, kind] :
         {std::pair(uint32_t{'a'}, kCharacter), {0xB6C3, kOfTwoBytes}, {0xAC82E2, kOfMoreBytes}}) {
        Send(weKey, letter, kind);
        ASSERT_EQ(1, events.Take()) << kind;
        // The answer is written into the data of the question, and the event that follows carries
        // the new character.
        events.Event<KeyDownD>().character = 'b';
        events.Done();
        WindowsFixture::Pump();
        ASSERT_EQ(2, events.Take());
        EXPECT_EQ('b', events.Event<KeyDownD>().character);
        // The replacement has one byte, whatever the original had, so its kind has to change as
        // well. Keeping that of a letter with several bytes would make the b be read wrongly.
        EXPECT_EQ(0, events.Event<KeyDownD>().virtualKey) << "a letter of one byte";
        events.Done();
    }
    Send(weKey, '\r', kReturn);  // is the same afterwards
    EXPECT_EQ(1, events.TakeAndFinish());
    WindowsFixture::Pump();
    ASSERT_EQ(2, events.Take());
    EXPECT_EQ('\r', events.Event<KeyDownD>().character);
    events.Done();

    ::Click(window, 25, 15);
    WindowsFixture::Pump();
    ASSERT_EQ(3, events.Take());
    // Discards the click: no mouse-down event follows, and the value stays, so the program still
    // runs.
    events.Done(true);
    WindowsFixture::Pump();
    EXPECT_EQ(-43, events.Take());
    EXPECT_TRUE(Runs()) << "it was not pressed";
    ::Click(window, 25, 15);
    WindowsFixture::Pump();
    // The second click is let through. It presses the control, which ends the program, and its
    // mouse-down event can still be taken after that.
    EXPECT_EQ(3, events.TakeAndFinish());
    EXPECT_TRUE(Ends());
    EXPECT_EQ(4, events.TakeAndFinish());
}

// The panel doesn't wait for the answer.
TEST_F(PanelEventsThreadTest, AClickMayBeAnsweredAfterItsRelease) {
    EventStructure events(Header(), {{1, 0, kMouseDownQuestion, kOfControl, boolean->uid},
                                     {2, 0, kMouseUpEvent, kOfControl, boolean->uid}});
    // The control takes its new value only on release. This loop sees press and release before the
    // answer is given, so the release has to be kept for the late click.
    boolean->objFlags |= StdBool::kOnRelease;
    ::Click(window, 25, 15);
    WindowsFixture::Pump();
    EXPECT_EQ(1, events.TakeAndFinish());
    EXPECT_TRUE(Ends());
    EXPECT_EQ(2, events.TakeAndFinish());
    EXPECT_EQ(-43, events.Take()) << "it was released once";
}

// Nor does the click wait for ever for what locks the panel by then, and the key stays behind it.
TEST_F(PanelEventsThreadTest, AClickAnsweredLateComesBeforeWhatWasTypedAfterIt) {
    EventStructure events(Header(), {{1, 0, kMouseDownQuestion, kOfControl, boolean->uid},
                                     {2, kLocksPanel, kKeyDownQuestion, kOfVI, 0},
                                     {3, 0, kMouseDownEvent, kOfControl, boolean->uid},
                                     {4, 0, kKeyDownEvent, kOfVI, 0}});
    boolean->objFlags |= StdBool::kOnRelease;
    InstallAppEvents();  // most answers wait while something is tracked
    ::Click(window, 25, 15);
    ::SendKey(window, XK_a);
    WindowsFixture::Pump();
    // The answers come from a second thread, because this one is busy pumping in Ends(). A
    // negative result means that nothing waits yet; SignalBGTask() then wakes the loop so that it
    // goes on.
    std::thread other([&] {
        for (const int32_t expected : {1, 2, 3}) {
            int32_t which;
            while ((which = events.TakeAndFinish()) < 0) SignalBGTask();
            EXPECT_EQ(expected, which);
        }
    });
    EXPECT_TRUE(Ends());
    // The thread uses the event structure, so it has to be finished before that goes out of scope.
    other.join();
    RemoveAppEvents();
}

// While the user holds the mouse, too: the answer comes where the mouse is followed.
TEST_F(PanelEventsThreadTest, QuestionsAreAnsweredWhileTheMouseIsHeld) {
    EventStructure events(Header(), {{1, kLocksPanel, kKeyDownQuestion, kOfVI, 0}, {2, 0, kKeyDownEvent, kOfVI, 0}});
    // Runs on the UI thread while the mouse is held, and puts a key on the panel as input that
    // waits.
    const UserProc type = [](uint64_t test, uint64_t, uint64_t, uint64_t) {
        EXPECT_TRUE(WIsTracking());
        auto& its = *reinterpret_cast<PanelEventsThreadTest*>(test);
        WEvent key = {};
        key.what = weKey;
        key.window = its.window;
        key.input.virtualKey = 27;
        PushHeldEvent(its.Panel(), key);
    };
    // Releases the mouse, and is posted only when both the question and the event for the key have
    // been handled. If answers had to wait for the release, neither side could go on.
    const UserProc letGo = [](uint64_t test, uint64_t, uint64_t, uint64_t) {
        EXPECT_TRUE(WIsTracking());
        SendButton(reinterpret_cast<PanelEventsThreadTest*>(test)->window, ButtonRelease, 25, 15);
    };
    const auto self = reinterpret_cast<uintptr_t>(this);
    boolean->objFlags |= StdBool::kOnRelease;
    std::thread other([&] {
        for (const int32_t expected : {1, 2})
            while (events.TakeAndFinish() != expected) SignalBGTask();  // there is always work
        PostUserProcEvent(letGo, self, 0, 0, 0);
    });
    SendButton(window, ButtonPress, 25, 15);
    // Holds the posted call back as long as it returns true, thus until the press has started the
    // tracking.
    const DeferProc untilItIsHeld = [](uint64_t, uint64_t, uint64_t, uint64_t) { return !WIsTracking(); };
    PostUserProcEvent(type, self, 0, 0, 0, false, untilItIsHeld);
    EXPECT_TRUE(Ends());
    other.join();
}

TEST_F(PanelEventsThreadTest, AProgramGivesAKeyToAnotherControl) {
    constexpr uint16_t kReturn = 55;
    EventStructure events(Header(), {{1, kLocksPanel, kKeyDownQuestion, kOfVI, 0}});
    Send(weKey, '\r', kReturn);
    ASSERT_EQ(1, events.Take());
    EXPECT_EQ(0u, events.Event<KeyDownD>().focus);
    events.Event<KeyDownD>().focus = 12345;  // is no control: nobody gets it
    events.Done();
    WindowsFixture::Pump();
    EXPECT_TRUE(Runs());
    Send(weKey, '\r', kReturn);
    ASSERT_EQ(1, events.Take());
    // Focus 0 meant that no control had the keys. With the reference of the control written there,
    // Return presses it, which ends the program.
    events.Event<KeyDownD>().focus = RefOfPanelObject(&program->vi, boolean->uid);
    events.Done();
    EXPECT_TRUE(Ends()) << "it was pressed";
}

TEST_F(PanelEventsThreadTest, AGivenKeyArrivesAlsoWhenTheControlIsAskedAfterwards) {
    constexpr uint16_t kReturn = 55;
    auto* const panel = static_cast<SuperCluster*>(HeapExtension(Panel())->root);
    auto* const other = AddControl<StdBool>(panel, kBooleanClass, GetBooleanTDR(), {40, 20, 60, 80});
    ASSERT_EQ(0, SetKeyFocus(Panel(), other, 0, nullptr));
    EventStructure events(Header(), {{1, kLocksPanel, kKeyDownQuestion, kOfVI, 0},
                                     {2, kLocksPanel, kKeyDownQuestion, kOfControl, boolean->uid}});
    Send(weKey, '\r', kReturn);
    ASSERT_EQ(1, events.Take());
    events.Event<KeyDownD>().focus = RefOfPanelObject(&program->vi, boolean->uid);
    events.Done();
    // The key first asks the VI, which gives it to the control, and then that control's own
    // question is raised. The new target has to survive this second round.
    ASSERT_TRUE(WindowsFixture::PumpUntil([&] { return events.Take() == 2; }));
    events.Done();
    EXPECT_TRUE(Ends());
    // Giving away one key doesn't move the focus: later keys still go to the other control.
    EXPECT_EQ(other, HeapExtension(Panel())->keyFocus);
}

TEST_F(PanelEventsThreadTest, KeysInANameAreThoseOfItsReference) {
    constexpr Rect kPlace = {40, 20, 60, 80};
    constexpr uint32_t kHasKeys = 0x6332002;
    RegisterRefnumFactories();
    // The service is acquired for this test alone, and released again at its end.
    ASSERT_EQ(0, GetRefObjListService()->Acquire());
    auto* const panel = static_cast<SuperCluster*>(HeapExtension(Panel())->root);
    auto* const device = AddControl<StdRefNum>(panel, kRefNumClass, NewRefnumTDOfKind(kRefnumVisa).Canonical(), kPlace);
    // The text is typed into a name inside the reference control. Events and properties name the
    // outer control, and the checks below make sure that the inner one doesn't show.
    auto* const name = AddPart<StdTag>(device, kTagClass, kRefnumNamePart, kPlace);
    name->selLabFlags = StdTag::kAllowsOtherNames;
    AddText(name, kTextPart, kPlace);
    ::Click(window, 50, 50);
    WindowsFixture::Pump();
    PropRequest hasKeys(GetBooleanTDR());
    hasKeys.Read(device, {kHasKeys});
    EXPECT_TRUE(*static_cast<uint8_t*>(hasKeys.value.data));
    const uint32_t ref = RefOfPanelObject(&program->vi, device->uid);
    {
        EventStructure events(Header(), {{1, 0, kKeyDownEvent, kOfControl, device->uid}});
        Send(weKey, 'a', 27);
        ASSERT_EQ(1, events.Take());
        EXPECT_EQ(ref, events.Event<KeyDownD>().focus);
        events.Done();
    }
    *static_cast<uint8_t*>(hasKeys.value.data) = false;
    hasKeys.Write(device, {kHasKeys});
    // Taking the property away also ends the typing that was under way, so nobody has the focus.
    EXPECT_EQ(nullptr, HeapExtension(Panel())->keyFocus);

    EventStructure events(Header(), {{1, kLocksPanel, kKeyDownQuestion, kOfVI, 0}});
    Send(weKey, 'b', 27);
    ASSERT_EQ(1, events.Take());
    events.Event<KeyDownD>().focus = ref;
    events.Done();
    WindowsFixture::Pump();
    // What is typed becomes the value only when the edit is finished, so this has to come before
    // the name is read. The copied name belongs to the test, and the handle wrapper disposes of
    // it.
    FinishKeyFocusEdit(Panel());
    const AutoDSHandle<LStrHandle> typed(device->CopyName(device->owner->DataPtr(device, 0)));
    EXPECT_EQ("b", StrOf(typed.Get())) << "a program gives it a key";
    EndProgram();
    GetRefObjListService()->Release();
}

// Else the next letter would take the place of the whole text.
TEST_F(PanelEventsThreadTest, TypingGoesOnAfterAKeyThatAProgramGivesToAnotherControl) {
    constexpr Rect kPlaces[] = {{40, 20, 60, 80}, {70, 20, 90, 80}};
    StdString* texts[2];
    for (int i = 0; i < 2; i++) {
        auto* const panel = static_cast<SuperCluster*>(HeapExtension(Panel())->root);
        texts[i] = AddControl<StdString>(panel, kStringClass, GetStringTDR(), kPlaces[i]);
        AddText(texts[i], kTextPart, kPlaces[i]);
    }
    ::Click(window, 50, 50);
    WindowsFixture::Pump();
    EventStructure events(Header(), {{1, kLocksPanel, kKeyDownQuestion, kOfVI, 0}});
    // The 1 goes to the second text in the middle of the typing. The first one has to end up with
    // abc, which means that its insertion point was still there when c arrived.
    for (const char letter : {'a', 'b', '1', 'c'}) {
        Send(weKey, uint32_t(letter), 27);
        ASSERT_EQ(1, events.Take());
        if (letter == '1') events.Event<KeyDownD>().focus = RefOfPanelObject(&program->vi, texts[1]->uid);
        events.Done();
        WindowsFixture::Pump();
    }
    FinishKeyFocusEdit(Panel());
    const auto typed = [&](int i) { return StrOf(*static_cast<LStrHandle*>(texts[i]->owner->DataPtr(texts[i], 0))); };
    EXPECT_EQ("abc", typed(0));
    EXPECT_EQ("1", typed(1));
    EndProgram();
}

// Programs take their time, and people go on: in the next field, and then in another window.
TEST_F(PanelEventsThreadTest, WhatWasTypedBeforeAnotherWindowGotTheKeysArrives) {
    constexpr Rect kPlace = {40, 20, 60, 80};
    auto* const panel = static_cast<SuperCluster*>(HeapExtension(Panel())->root);
    auto* const text = AddControl<StdString>(panel, kStringClass, GetStringTDR(), kPlace);
    Label* const label = AddText(text, kTextPart, kPlace);
    EventStructure events(Header(), {{1, kLocksPanel, kKeyDownEvent, kOfVI, 0}});
    for (const std::string typed : {"abc", "def"}) {
        const bool comesBack = typed == "def";
        // Selects the whole text, so that the first letter of each round replaces what the round
        // before has left.
        SelectTextRange(label, 0, INT_MAX);
        for (const char letter : typed) Send(weKey, uint32_t(letter), 27);
        // All letters have been sent, but not one has been answered when the window loses the
        // keys. In the second round it gets them back before the answers come.
        WSetFocus(nullptr);
        if (comesBack) WSetFocus(window);
        // Each key locks the panel until it has been handled, so the letters come one by one:
        // finish one, pump, and the next is there.
        for (size_t i = 0; i < typed.size(); i++) {
            EXPECT_EQ(1, events.TakeAndFinish());
            WindowsFixture::Pump();
        }
        EXPECT_EQ(comesBack ? text : nullptr, FocusOf(Panel())) << "who is there goes on typing";
        FinishKeyFocusEdit(Panel());
        EXPECT_EQ(typed, StrOf(*static_cast<LStrHandle*>(text->owner->DataPtr(text, 0))));
    }
    SelectTextRange(label, 0, INT_MAX);
    for (const uint32_t letter : {'g', 'h'}) Send(weKey, letter, 27);
    WSetFocus(nullptr);
    // The g is already with the program, while the h still waits behind the lock. Discarding what
    // is deferred takes only the h, so the text becomes g.
    Send(weDiscardDeferredEvents);
    EXPECT_EQ(1, events.TakeAndFinish());
    WindowsFixture::Pump();
    EXPECT_EQ("g", StrOf(*static_cast<LStrHandle*>(text->owner->DataPtr(text, 0)))) << "a dialog takes only the rest";
    EndProgram();
}

TEST_F(PanelEventsThreadTest, InputWaitsWhileThePanelIsLocked) {
    EventStructure events(Header(), {{1, kLocksPanel, kKeyDownEvent, kOfVI, 0}, {2, 0, kKeyUpEvent, kOfVI, 0}});
    // The first key locks the panel. Its release and the second key are held back until that event
    // is done, and have to come in the order in which they were sent.
    Send(weKey, 'a', 27);
    Send(weKeyUp, 'a', 27);
    Send(weKey, 'b', 27);
    ASSERT_EQ(1, events.Take());
    WindowsFixture::Pump();
    events.Done();
    // Done() alone brings nothing new: the lock is lifted, and the waiting input sent on, only
    // when the loop runs.
    EXPECT_EQ(-43, events.Take());
    WindowsFixture::Pump();
    EXPECT_EQ(2, events.TakeAndFinish());
    ASSERT_EQ(1, events.Take());
    EXPECT_EQ('b', events.Event<KeyDownD>().character);
    // Stops with an event still in its case. The panel may not stay locked for a program that will
    // never finish it.
    events.Stop();
    WindowsFixture::Pump();
    EXPECT_FALSE(IsPanelLocked(Panel()));
    EndProgram();
}

TEST_F(PanelEventsThreadTest, AHeldKeyEndsWithItsReleaseHoweverLongTheProgramWorks) {
    const struct {
        uint32_t character;
        uint16_t key;
        // All repeats arrive while the program is still at the first press. Those of the arrow key
        // are dropped, so it stops with its release: 1, 3. A letter is text and loses nothing: 1,
        // 2, 2, 3.
        std::vector<int32_t> told;
    } kKeys[] = {{0, vkDown, {1, 3}}, {'a', vkAscii, {1, 2, 2, 3}}};
    EventStructure events(Header(), {{1, kLocksPanel, kKeyDownEvent, kOfVI, 0},
                                     {2, kLocksPanel, kKeyRepeatEvent, kOfVI, 0},
                                     {3, 0, kKeyUpEvent, kOfVI, 0}});
    for (const auto& one : kKeys) {
        for (const int32_t what : {weKey, weKeyRepeat, weKeyRepeat, weKeyUp}) Send(what, one.character, one.key);
        for (const int32_t told : one.told) {
            EXPECT_EQ(told, events.TakeAndFinish()) << one.key;
            WindowsFixture::Pump();
        }
    }
    events.Stop();
    EndProgram();
}

// The program goes on with something else, and its user with the panel.
TEST_F(PanelEventsThreadTest, FlushedEventsLetThePanelGo) {
    EventStructure events(Header(), {{1, kLocksPanel, kKeyDownEvent, kOfVI, 0}});
    Send(weKey, 'a', 27);
    EXPECT_TRUE(IsPanelLocked(Panel()));
    uint32_t flushed = 0;
    const uint32_t queues[] = {events.queue};
    // The filter accepts everything, so the one waiting key is flushed and counted. The lock that
    // it held on the panel has to go with it, though no case ever ran.
    EXPECT_EQ(0, FlushEvents(
                     queues, [](uint32_t, uint32_t, uint64_t) { return true; }, &flushed));
    EXPECT_EQ(1u, flushed);
    WindowsFixture::Pump();
    EXPECT_FALSE(IsPanelLocked(Panel()));
    events.Stop();
    EndProgram();
}

TEST_F(PanelEventsThreadTest, NobodyWaitsForAPanelThatHasGone) {
    EventStructure events(Header(), {{7, 0, kValueChangeEvent, kOfControl, boolean->uid}});
    // Taken while the panel is there and asked about again after it has gone. The registration of
    // the control may then no longer count, or somebody would wait for an answer.
    const EventSource source = EventsOfControl(boolean);
    EXPECT_TRUE(IsEventRegistered(source, kValueChangeEvent));
    program->vi.SetFPHeap(nullptr);
    EXPECT_FALSE(IsEventRegistered(source, kValueChangeEvent));
    EndProgram();
}

// What waits and what has been, for whoever watches.
TEST_F(PanelEventsThreadTest, AreShownToWhoWatches) {
    MagicCookie watcher = AllocOccur();
    UHandle names = nullptr, data = nullptr;
    uint32_t next = 0;
    const auto look = [&] { return GetQXEventQueueDebugData(&watcher, &names, &data, &next, 0, 2); };
    const auto count = [](UHandle array) { return *reinterpret_cast<const int32_t*>(*array); };
    struct Data {
        UHandle lines, table;
    };
    // Goes through the handle at each use, because every look may replace what it refers to. The
    // elements start 8 bytes into the array, behind the count and its padding.
    const auto& its = [&]() -> const Data& { return *reinterpret_cast<const Data*>(*data + 8); };
    EventStructure events(Header(), {{1, 0, kKeyDownEvent, kOfVI, 0}});
    EXPECT_EQ(1, GetQXEventQueueDebugData(&watcher, &names, &data, &next, 0, 1));
    ASSERT_EQ(0, look());
    for (int i = 0; i < 3; i++) Send(weKey, 'a', 27);
    EXPECT_EQ(1, events.TakeAndFinish());
    ASSERT_EQ(0, look());
    ASSERT_EQ(1, count(names));
    EXPECT_EQ(1, count(its().lines));
    // Three keys were sent and one was handled: one line tells of that one, and 3 - 1 = 2 are left
    // in the table of those that wait.
    EXPECT_EQ(2, count(its().table));
    const LStrHandle line = *reinterpret_cast<const LStrHandle*>(*its().lines + 8);
    // The line begins with the running number of its event and that of the queue. next has gone
    // past all three keys, so next - 3 is the first of them. Six tabs make seven columns.
    EXPECT_EQ(0u, TextOf(line).find(std::to_string(next - 3) + "\t" + std::to_string(events.queue) + "\t"));
    EXPECT_EQ(6, std::count((*line)->str, (*line)->str + (*line)->cnt, '\t'));
    events.Stop();
    ASSERT_EQ(0, look());
    EXPECT_EQ(1, count(names)) << "its end, too";
    EXPECT_EQ(2, count(its().lines));
    DeallocOccur(watcher);
    // Without a watcher the same call gives no names at all.
    watcher = 0;
    ASSERT_EQ(0, look());
    EXPECT_EQ(0, count(names));
    DSDisposeHandle(names);
    DSDisposeHandle(data);
    EndProgram();
}

// Registrations that a program makes while it runs.
class PanelRegistrationsThreadTest : public EventPanelTest {
protected:
    // Registrations need the event service, which each test acquires after the base has set up and
    // releases before it tears down. A release that fails shows in TearDown.
    void SetUp() override {
        EventPanelTest::SetUp();
        ASSERT_EQ(0, GetEventService()->Acquire());
    }
    void TearDown() override {
        EXPECT_EQ(0, GetEventService()->Release());
        EventPanelTest::TearDown();
    }
    // Registers one event and returns the number of the registration, also where an error is
    // expected. With a callback that VI is called; with 0 the events wait for a structure that
    // passes the number to Take().
    uint32_t Register(uint32_t ref, uint32_t type, uint32_t flags, MgErr expected = 0, uint32_t callback = 0,
                      uint32_t source = kSourceInterface) {
        uint32_t registration = 0;
        DynEventRegInfo** const record = DynEventAllocRegInfo(1, 0, &registration);
        DynEventEntry& entry = (*record)->entries[0];
        entry.type = type;
        entry.source = source;
        entry.flags = flags;
        entry.parameterType = -1;
        entry.callback = callback;
        entry.value = reinterpret_cast<void*>(uintptr_t{ref});
        EXPECT_EQ(expected, DynEventRegister(Header(), registration, record, 1, 0));
        return registration;
    }
    static void Free(uint32_t registration) { EXPECT_EQ(0, DynEventFreeRegInfo(nullptr, 1, &registration, 0, 0, 0)); }
};

TEST_F(PanelRegistrationsThreadTest, LeadToControlsAndVIs) {
    constexpr uint32_t kThisVI = 0xFFFFFFFF;
    // With a 1 as their last field, these cases name no object. They run for whatever the
    // registration given to Take() refers to.
    EventStructure events(Header(), {{1, 0, kKeyDownEvent, kOfVI, 0, kSourceInterface, 1},
                                     {2, 0, kValueChangeEvent, kOfControl, 0, kSourceInterface, 1}});
    const uint32_t ofVI = Register(kThisVI, kKeyDownEvent, kOfVI);
    const uint32_t control = RefOfPanelObject(&program->vi, boolean->uid);
    const uint32_t ofControl = Register(control, kValueChangeEvent, kOfControl);
    // A reference to nothing is refused, with a different code for a control, a VI and an
    // application.
    Register(12345, kValueChangeEvent, kOfControl, 1055);
    Register(12345, kKeyDownEvent, kOfVI, 1026);
    Register(12345, kAppInstanceCloseEvent, kOfApplication, 1025);
    Send(weKey, 'a', 27);
    ASSERT_EQ(1, events.Take(ofVI));
    EXPECT_EQ(RefOfPanelObject(&program->vi, 0), events.Event<KeyDownD>().ref);
    events.Done();
    Free(ofVI);
    Send(weKey, 'a', 27);
    ::Click(window, 25, 15);
    EXPECT_TRUE(Ends());
    ASSERT_EQ(2, events.Take(ofControl));
    EXPECT_EQ(control, events.Event<ValueChangedD>().ref);
    events.Done();
    // The same reference was accepted above, but the program has ended since, and now it is
    // refused with 1027.
    Register(control, kValueChangeEvent, kOfControl, 1027);
}

// Whoever has registered for a type definition hears of the control in it, and knows that by the type definition.
TEST_F(PanelRegistrationsThreadTest, LeadIntoTypeDefinitions) {
    const Rect place = {40, 20, 60, 80};
    auto* const panel = static_cast<SuperCluster*>(HeapExtension(Panel())->root);
    auto* const definition = AddControl<TypeDef>(panel, kTypeDefClass, GetBooleanTDR(), place);
    auto* const inner = AddPart<StdBool>(definition, kBooleanClass, kTypeDefControlPart, place);
    const uint32_t ref = RefOfPanelObject(&program->vi, definition->uid);
    // One case listens through the registration and one to the inner control directly. The
    // notification is raised once, for the inner control, and has to reach both.
    EventStructure events(Header(), {{1, 0, kControlNotification1, kOfControl, 0, kSourceInterface, 1},
                                     {2, 0, kControlNotification1, kOfControl, inner->uid}});
    const uint32_t registration = Register(ref, kControlNotification1, kOfControl);
    WindowsFixture::Pump();
    EXPECT_TRUE(RaiseControlNotifyEvent(Panel(), inner, kControlNotification1));
    ASSERT_EQ(2, events.Take());
    // Even the case that names the inner control gets the reference of the type definition around
    // it.
    EXPECT_EQ(ref, events.Event<PlainEventD>().ref);
    events.Done();
    ASSERT_EQ(1, events.Take(registration));
    EXPECT_EQ(ref, events.Event<PlainEventD>().ref);
    events.Done();
    Free(registration);
    EndProgram();
}

// A program may have closed its reference by the time when it registers for something else.
TEST_F(PanelRegistrationsThreadTest, EndWithReferencesThatAreClosed) {
    OpenRequest open;
    ASSERT_EQ(0, OpenVIRefCore(program->vi, open));
    uint32_t registration = Register(open.ref->refnum, kKeyDownEvent, kOfVI);
    // Passes the number of the existing registration, so that the next call changes that one
    // instead of making another.
    DynEventRegInfo** const record = DynEventAllocRegInfo(1, 0, &registration);
    DynEventEntry& entry = (*record)->entries[0];
    EXPECT_EQ(0, VIRefRelease(open.ref->refnum));
    EXPECT_TRUE(IsEventRegistered(EventsOfPanel(Panel()), kKeyDownEvent));
    // Moves the old reference to previous and leaves the new value empty, which asks to end the
    // registration. This has to work although the reference itself was released above.
    entry.previous = std::exchange(entry.value, nullptr);
    EXPECT_EQ(0, DynEventRegister(Header(), registration, record, 1, 0));
    EXPECT_FALSE(IsEventRegistered(EventsOfPanel(Panel()), kKeyDownEvent));
    Free(registration);
    EndProgram();
}

// Events of an application are for the programs in it.
TEST_F(PanelRegistrationsThreadTest, LeadToTheirApplication) {
    const uint32_t own = QXContextGetThisAppRefnum(ContextOfVI(&program->vi));
    constexpr uint32_t kThisApplication = 0xFFFFFFFF;
    const uint32_t registration = Register(kThisApplication, kAppInstanceCloseEvent, kOfApplication);
    EventStructure events(Header(), {{3, 0, kAppInstanceCloseEvent, kOfApplication, 0}});
    // Returns whether anybody hears the event. It is raised for one application, so a number that
    // belongs to another finds no listener.
    const auto raise = [](uint32_t application) {
        const auto event =
            std::make_shared<EventOf<AppCloseD>>(MakeEventD(EventSource(), kAppInstanceCloseEvent), uint8_t{0});
        event->Data().ref = application;
        return OccurEvent(event);
    };
    EXPECT_FALSE(raise(12345));
    EXPECT_TRUE(raise(own));
    ASSERT_EQ(3, events.Take());
    EXPECT_EQ(own, events.Event<AppCloseD>().ref);
    events.Done();
    // The registration has received the same event, and here it is only looked at in its queue.
    EXPECT_EQ(own, QueueOfRegistration(registration)->Look(false).ref);
    Free(registration);
    EndProgram();
}

// Several event structures may read one registration: each handles an event once, and a question has one answer.
TEST_F(PanelRegistrationsThreadTest, AreShared) {
    const uint32_t registration = Register(0xFFFFFFFF, kPanelCloseQuestion, kOfVI);
    const std::vector<KnownCase> cases = {{9, 0, kPanelCloseQuestion, kOfVI, 0, kSourceInterface, 1}};
    EventStructure first(Header(), cases), second(Header(), cases);
    // In the first round one structure discards and the other doesn't: the close is refused, even
    // though the last answer would allow it. In the second both let it pass, and the window
    // closes.
    for (const bool discards : {true, false}) {
        Send(weCloseBox);
        ASSERT_EQ(9, first.Take(registration));
        ASSERT_EQ(9, second.Take(registration));
        first.Done(discards);
        WindowsFixture::Pump();
        // Has answered already and may not get the same question again while the other one still
        // works on it.
        EXPECT_EQ(-43, first.Take(registration)) << "once";
        EXPECT_TRUE(WIsWindow(window));
        second.Done();
        if (!discards) Free(registration);  // the answer is on its way
        WindowsFixture::Pump();
        EXPECT_EQ(discards, WIsWindow(window));
    }
    EndProgram();
}

// Others go on with what they share with a program that was aborted.
int64_t RunOn(DSHeader*, QE*, int64_t state) {
    // Any diagram here that is to stop returns kEndOfDiagram. This one hands back its state
    // instead, so it runs until the test aborts it.
    return -state;
}
TEST_F(PanelRegistrationsThreadTest, AreLeftByProgramsThatAreAborted) {
    DSTM types;
    uint32_t number = 0;
    types.AddTD(GetInt32TDR(), 0, &number);
    const uint32_t event = UserEventCreate(nullptr, &types, number, 0);
    const uint32_t registration = Register(event, kUserEventCode, 0, 0, 0, kSourceUserEvent);
    const std::vector<KnownCase> cases = {{4, 0, kUserEventCode, 0, 0, kSourceUserEvent, 1}};
    LoadedVI other(RunOn);
    other.Init();
    ASSERT_EQ(0, other.vi.Execution().Go());
    EventStructure survives(Header(), cases);
    for (int32_t i = 0; i < 3; i++) EXPECT_EQ(0, PostQXUserEvent(event, &i));
    {
        EventStructure aborted(other.vi.Execution().DataBlock()->Header(), cases);
        ASSERT_EQ(4, aborted.Take(registration));
        // Destroys the queue in the middle of a case. The number is then cleared, so that the
        // structure doesn't destroy it a second time when it goes out of scope.
        DestroyEventQueue(aborted.queue, true);  // as at the end of its program
        aborted.queue = 0;
    }
    // The registration has to go on serving the structure that is left, and not wait for the one
    // that never finished its event.
    for (int32_t i = 1; i < 3; i++) {
        ASSERT_EQ(4, survives.Take(registration)) << i;
        survives.Done();
    }
    other.vi.Execution().Abort();
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return other.vi.GetExecState() == kVIIsIdle; }));
    Free(registration);
    UserEventDestroy(nullptr, event, 0);
    EndProgram();
}

// A VI that is called for clicks: it discards them, or makes double ones of them.
bool gDiscards;
int32_t gCalls;
int64_t AnswerClick(DSHeader* program, QE*, int64_t) {
    gCalls++;
    // The first terminal is an output, and tells whether the click is to be discarded.
    Param<uint8_t>(program, 0) = gDiscards;
    return kEndOfDiagram;
}
TEST_F(PanelRegistrationsThreadTest, CallVIs) {
    const TDImpPtr nothing = GetVoidTDR();
    const TDImpPtr common = (MakeClusterTD() << GetUInt32TDR() << GetUInt32TDR() << GetUInt32TDR()).Canonical();
    LoadedVI callback(AnswerClick, {{GetBooleanTDR(), true},
                                    {nothing, true},
                                    {nothing, true},
                                    {nothing, true},
                                    {nothing, false},
                                    {nothing, false},
                                    {GetUInt32TDR(), false},
                                    {common, false}});
    callback.Init();
    const uint32_t registration = Register(RefOfPanelObject(&program->vi, boolean->uid), kMouseDownQuestion, kOfControl,
                                           0, RefOfPanelObject(&callback.vi, 0));
    gDiscards = true;
    gCalls = 0;
    ::Click(window, 25, 15);
    EXPECT_TRUE(WindowsFixture::PumpUntil([] { return gCalls == 1; }));
    WindowsFixture::Pump();
    // The VI was called once and discarded the click, so the control wasn't pressed.
    EXPECT_TRUE(Runs());
    // Somebody else is asked nevertheless, and has the last word.
    EventStructure events(Header(), {{5, 0, kMouseDownQuestion, kOfControl, boolean->uid}});
    ::Click(window, 25, 15);
    // The VI still wants to discard, but the structure lets the click pass and its answer counts:
    // the control is pressed and the program ends. The VI was asked as well, hence two calls.
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return events.TakeAndFinish() == 5; }));
    EXPECT_TRUE(Ends());
    EXPECT_EQ(2, gCalls);
    Free(registration);
    WindowsFixture::Pump();
}

// Posting a user event calls the VI on the program's own thread, with the event's data and the registration's
// parameter.
class UserEventCallbacksThreadTest : public PanelRegistrationsThreadTest {
protected:
    void SetUp() override {
        PanelRegistrationsThreadTest::SetUp();
        // Diagrams are plain functions without access to the test, so what they need is kept in
        // static members and set anew for each test.
        s_types = &types;
        types.AddTD(GetVoidTDR(), 0, &number);
        // Overwrites the number of the empty type before it, so that number stands for the
        // integer, which is the type of the events and of the parameter.
        types.AddTD(GetInt32TDR(), 0, &number);
        for (uint32_t& event : s_events) event = UserEventCreate(nullptr, &types, number, 0);
        s_got.clear();
    }
    // The order matters: registrations and events go first, so that no new call begins, then the
    // loop finishes what was posted, and only then are the VIs destroyed.
    void TearDown() override {
        for (const uint32_t registration : m_registrations) Free(registration);
        for (const uint32_t event : s_events) UserEventDestroy(nullptr, event, 0);
        WindowsFixture::Pump();
        m_callbacks.clear();
        EndProgram();
        PanelRegistrationsThreadTest::TearDown();
    }
    void Call(Diagram diagram, uint32_t event, VIFlags flags = {}) {
        const TDImpPtr nothing = GetVoidTDR(), value = GetInt32TDR();
        // The first four terminals are outputs. Diagrams read the parameter of the registration at
        // index 4 and the value of the event at index 5.
        const std::vector<Terminal> terminals{{nothing, true}, {nothing, true}, {nothing, true},
                                              {nothing, true}, {value, false},  {value, false}};
        m_callbacks.push_back(std::make_unique<LoadedVI>(diagram, terminals, std::vector<LoadedVI*>(), flags));
        m_callbacks.back()->Init();
        DynEventRegInfo** const record = DynEventAllocRegInfo(1, 0, &m_registrations.emplace_back());
        // PostsAgain adds this to the value, so that a noted 103 proves that both the parameter
        // and the value 3 have arrived.
        int32_t parameter = 100;
        DynEventEntry& entry = (*record)->entries[0];
        entry.type = kUserEventCode;
        entry.source = kSourceUserEvent;
        entry.types = &types;
        entry.parameterType = static_cast<int32_t>(number);
        entry.parameter = &parameter;
        entry.callback = RefOfPanelObject(&m_callbacks.back()->vi, 0);
        entry.value = reinterpret_cast<void*>(uintptr_t{event});
        ASSERT_EQ(0, DynEventRegister(Header(), m_registrations.back(), record, 1, 0));
    }
    // Posts in the name of a program, which then waits for the VIs that are called. PostsValue
    // posts without one.
    static void Post(DSHeader* program, uint32_t event, int32_t value) {
        EXPECT_EQ(0, UserEventPost(program, event, s_types, 1, &value, 1, 0));
    }
    static void Note(int32_t value) {
        // Diagrams may run on several threads at once, so the list is only extended under the
        // lock.
        const std::lock_guard hold(s_mutex);
        s_got.push_back(value);
    }
    // Notes the value, and posts the next one as the given event.
    template <int next>
    static int64_t PostsAgain(DSHeader* program, QE*, int64_t) {
        const int32_t value = Param<int32_t>(program, 5);
        Note(value + Param<int32_t>(program, 4));
        Post(program, s_events[next], value + 1);
        return kEndOfDiagram;
    }
    static int64_t PostsFirst(DSHeader* program, QE*, int64_t) {
        Post(program, s_events[0], 0);
        return kEndOfDiagram;
    }
    static void PostsValue(uint64_t value, uint64_t, uint64_t, uint64_t) {
        auto number = static_cast<int32_t>(value);
        EXPECT_EQ(0, PostQXUserEvent(s_events[0], &number));
    }
    static void Run(std::initializer_list<LoadedVI*> programs) {
        // Starts all of them before it waits for the first, so that they really run side by side.
        for (LoadedVI* const program : programs) ASSERT_EQ(0, program->vi.Execution().Go());
        for (LoadedVI* const program : programs) EXPECT_TRUE(Idles(*program));
    }
    static bool Idles(const LoadedVI& program) {
        return WindowsFixture::PumpUntil([&] { return program.vi.GetExecState() == kVIIsIdle; });
    }

    static inline const DSTM* s_types;
    static inline uint32_t s_events[2];
    static inline std::mutex s_mutex;
    static inline std::vector<int32_t> s_got;
    static inline std::atomic<bool> s_runs;
    DSTM types;
    uint32_t number = 0;

private:
    // Held by pointer, so that a VI keeps its address when another one is added.
    std::vector<std::unique_ptr<LoadedVI>> m_callbacks;
    std::vector<uint32_t> m_registrations;
};

TEST_F(UserEventCallbacksThreadTest, MayCauseTheirEventAgainButNotWithoutEnd) {
    Call(PostsAgain<0>, s_events[0], viReentrant);
    LoadedVI poster(PostsFirst);
    poster.Init();
    Run({&poster});
    // Each call posts the event again from within itself, so the calls nest. They end after 20,
    // with values 0 to 19, noted as 100 to 119, instead of going on until the stack is used up.
    ASSERT_EQ(20u, s_got.size());
    for (int32_t i = 0; i < 20; i++) EXPECT_EQ(100 + i, s_got[static_cast<size_t>(i)]);
}

// Each would wait for its own end.
TEST_F(UserEventCallbacksThreadTest, AreNotCalledWithinThemselves) {
    Call(PostsAgain<1>, s_events[0]);
    Call(PostsAgain<0>, s_events[1]);
    LoadedVI poster(PostsFirst);
    poster.Init();
    Run({&poster});
    // The first VI posts the second event, and its VI posts the first one again. The first VI is
    // still waiting at that point, so the chain ends there with 0 and 1 noted.
    EXPECT_EQ((std::vector<int32_t>{100, 101}), s_got);
}

TEST_F(UserEventCallbacksThreadTest, TakeTurnsWhenProgramsPostAtOnce) {
    Call(
        [](DSHeader* program, QE*, int64_t) -> int64_t {
            // Makes the calls long enough to overlap: three programs post at nearly the same time
            // to a VI that can do only one at once.
            ThSleep(1);
            Note(Param<int32_t>(program, 5));
            return kEndOfDiagram;
        },
        s_events[0]);
    LoadedVI a(PostsFirst), b(PostsFirst), c(PostsFirst);
    for (LoadedVI* const one : {&a, &b, &c}) one->Init();
    for (size_t round = 1; round <= 20; round++) {
        Run({&a, &b, &c});
        // No call may be lost: three for each round, so 60 after the last.
        ASSERT_EQ(3 * round, s_got.size());
    }
}

// As when the user presses a second key while the VI works on the first one.
TEST_F(UserEventCallbacksThreadTest, TakeTurnsOnTheThreadOfTheUser) {
    Call(
        [](DSHeader* program, QE*, int64_t state) -> int64_t {
            // Keeps the first call going until s_runs is set, so that the other events arrive
            // while the VI is at work.
            if (!s_runs) return -state;
            Note(Param<int32_t>(program, 5));
            return kEndOfDiagram;
        },
        s_events[0]);
    s_runs = false;
    for (const uint64_t value : {1, 2, 3}) PostUserProcEvent(PostsValue, value, 0, 0, 0);
    // Posted behind the three values, so it is reached only if the loop goes on while the first
    // call is unfinished.
    PostUserProcEvent([](uint64_t, uint64_t, uint64_t, uint64_t) { s_runs = true; }, 0, 0, 0, 0);
    EXPECT_TRUE(WindowsFixture::PumpUntil([] { return s_got.size() == 3; }));
}

// A program may have opened a dialog there, in whose loop the events of others are handled.
TEST_F(UserEventCallbacksThreadTest, DoNotEndWithAProgramInWhoseLoopTheyAreCalled) {
    Call(
        [](DSHeader* program, QE*, int64_t) -> int64_t {
            Note(Param<int32_t>(program, 5));
            return kEndOfDiagram;
        },
        s_events[0]);
    LoadedVI dialog([](DSHeader* program, QE* element, int64_t) -> int64_t {
        EXPECT_TRUE(IsUIThreadContext());
        for (const uint64_t value : {1, 2}) {
            PostUserProcEvent(PostsValue, value, 0, 0, 0);
            // Handles the value just posted, so the VI is called beneath this diagram, on its
            // thread.
            WMainLoop(0, 1);
            // Aborts the program that runs the loop, and rAction tells it so. The second value is
            // handled with that abort pending, and its call still has to be completed, as it
            // belongs to somebody else.
            program->vi->Execution().Abort();
            EXPECT_TRUE(element->rAction);
        }
        return kEndOfDiagram;
    });
    // Has the diagram run on the UI thread, where it can run the loop itself.
    dialog.vi.Settings().execSystem = 0;
    dialog.Init();
    Run({&dialog});
    EXPECT_EQ((std::vector<int32_t>{1, 2}), s_got);
}

TEST_F(UserEventCallbacksThreadTest, EndWithTheProgramThatWaitsForThem) {
    Call(
        [](DSHeader*, QE*, int64_t state) -> int64_t {  // without end
            s_runs = true;
            return -state;
        },
        s_events[0]);
    LoadedVI poster(PostsFirst);
    poster.Init();
    for (int round = 0; round < 20; round++) {
        const bool isUnderWay = round % 2;  // else the call may just begin
        s_runs = false;
        ASSERT_EQ(0, poster.vi.Execution().Go());
        // Odd rounds wait until the VI has begun, so that the abort meets a call under way. Even
        // rounds abort at once, before or while it starts.
        EXPECT_TRUE(WindowsFixture::PumpUntil([isUnderWay] { return s_runs || !isUnderWay; }));
        EXPECT_EQ(0, poster.vi.Execution().Abort());
        // The VI never ends by itself, so the program can become idle only if its abort also ends
        // the call it waits for.
        ASSERT_TRUE(Idles(poster));
    }
}

}  // namespace
