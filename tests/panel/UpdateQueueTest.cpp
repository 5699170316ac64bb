/*
 * Runs small programs against panels and checks that the newest value a program wrote gets to its
 * control, whatever comes between: hidden or closed windows, lack of memory, clicks, typing,
 * property requests or the end of the program. WriteDCOTransferData leaves a value in the transfer
 * buffer, and it reaches the panel's operate data and the control's text when events are pumped or
 * ProcessUpdateQueue is called. Many tests don't run the diagram but set showsWrites and write by
 * themselves, so that the value is surely still waiting when the step under test begins.
 */
#include "controls/DefinedControl.h"
#include "heapobjs/Above.h"
#include "heapobjs/GiveToProgram.h"
#include "panel/UpdateQueue.h"

#include <algorithm>

#include "AppTexts.h"
#include "DebugCapture.h"
#include "actions/MouseDispatch.h"
#include "actions/Requests.h"
#include "actions/RunningPanel.h"
#include "actions/TrackingPriv.h"
#include "controls/ArrayOnPanel.h"
#include "controls/Boolean.h"
#include "controls/DataRanges.h"
#include "controls/Numeric.h"
#include "controls/Scrollbar.h"
#include "controls/String.h"
#include "controls/TabControl.h"
#include "debugger/ErrorTools.h"
#include "execsupp/TextResults.h"
#include "execsys/LoadedVI.h"
#include "execsys/Programs.h"
#include "heapobjs/ClusterPane.h"
#include "heapobjs/DragRecord.h"
#include "heapobjs/KeptObjects.h"
#include "heapobjs/MultiCosmetic.h"
#include "heapobjs/MultiLabel.h"
#include "heapobjs/ObjTrees.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/PropCallHelper.h"
#include "heapobjs/TrackedObject.h"
#include "panel/DragData.h"
#include "panel/KeyMap.h"
#include "panel/PanelOfVI.h"
#include "panel/PanelOpening.h"
#include "panel/PanelUnloading.h"
#include "panel/TextOnPanel.h"
#include "panel/VIPanelImage.h"
#include "panel/WhileMenuIsOpen.h"
#include "panelmenus/MenuDefinitions.h"
#include "tables/Listbox.h"
#include "tables/TableOnPanel.h"
#include "tables/Tree.h"
#include "vi/FPDCODataInterface.h"
#include "vi/Notifications.h"
#include "windows/Input.h"

namespace {

// Diagrams read it while tests change it, hence atomic. INT32_MAX keeps a diagram going, and 0
// ends it at its next step.
std::atomic<int32_t> gLast;

// Counts as fast as it can.
int64_t CountsTo(DSHeader* program, QE*, int64_t state) {
    // The number lives in the program's data space, so it outlasts the single step. It is raised
    // before it is compared: with gLast at 3 the program writes 1, 2 and 3, and with 0 it still
    // writes 1. The negated state asks for another step.
    auto& number = *reinterpret_cast<int32_t*>(program->dataSpace->Value(LoadedVI::kOwnNumber));
    number++;
    EXPECT_EQ(0, WriteDCOTransferData(program, 0, &number, kWriteFromDiagram, nullptr, nullptr, false));
    return number < gLast ? -state : kEndOfDiagram;
}

class UpdateQueueThreadTest : public PanelProgramsTest {
protected:
    void SetUp() override {
        ASSERT_NO_FATAL_FAILURE(PanelProgramsTest::SetUp());
        // Tests leave other values in this global.
        gLast = INT32_MAX;
    }
    // Makes a program with a single int32 indicator and loads its panel. The FPDCO info is filled
    // in after Init, and the panel's types are set before FPData and the panel itself are.
    void Load(Diagram diagram) {
        program = std::make_unique<LoadedVI>(diagram, std::vector<Terminal>{{GetInt32TDR(), true}});
        program->Init();
        GetFPDCOInfo(program->Get(), 0)->copyProcIdx = 3;
        SetPanelTypes(program->vi, {GetInt32TDR()});
        EXPECT_EQ(0, program->vi.FPData().Init(program->vi));
        LoadPanelOf(program->vi, 1);
    }
    // Reads the text of the label, not the operate data, so it tells what the panel has taken up
    // so far and may lag behind the program. An empty text gives 0.
    int32_t Shown() const {
        const auto* const text = static_cast<NumericLabel*>(HeapUIDToObj(program->vi.GetFPHeap(), 12));
        return std::atoi(std::string(TextOf(text->GetText())).c_str());
    }
    // Counts the dark dots where the number is drawn. Shown proves that the label has the text,
    // and this proves that it was drawn into the window.
    int32_t DarkPixels() const {
        const WindHandle window = HeapGetWindow(program->vi.GetFPHeap());
        int32_t dark = 0;
        for (int y = 10; y < 30; y++)
            for (int x = 10; x < 110; x++) dark += (WindowsFixture::PixelAt(window, x, y) & 0xFF) < 0x60;
        return dark;
    }
};

TEST_F(UpdateQueueThreadTest, ANumberInAWindowCountsWithItsRunningProgram) {
    Load(CountsTo);
    ASSERT_TRUE(OpenFrontPanel(&program->vi, true));
    WindowsFixture::Pump();
    ASSERT_EQ(0, program->vi.Execution().Go());
    // Each turn waits for a number above the one seen last, so the display must change three
    // times. A single update would not do.
    for (int32_t turn = 0, before = 0; turn < 3; turn++, before = Shown())
        ASSERT_TRUE(WindowsFixture::PumpUntil([&] { return Shown() > before; })) << before;
    WindowsFixture::Pump();
    EXPECT_GT(DarkPixels(), 5);

    // Closed, it isn't told; when it opens again, it has the last value.
    ClosePanel(program->vi.GetFPHeap());
    WindowsFixture::Pump();
    const int32_t closed = Shown();
    // The program writes once more and stops, while its panel is closed. The label must still have
    // the old text when the program is idle.
    gLast = 0;
    ASSERT_TRUE(WindowsFixture::PumpUntil([&] { return program->vi.GetExecState() == kVIIsIdle; }));
    EXPECT_EQ(closed, Shown());
    // The program's own counter says what the last value was. The operate data must have it as
    // soon as the panel has opened, but the label is not checked before events have been handled.
    const int32_t last = *reinterpret_cast<int32_t*>(program->space->Value(LoadedVI::kOwnNumber));
    ASSERT_TRUE(OpenFrontPanel(&program->vi, true));
    EXPECT_EQ(last, *static_cast<int32_t*>(program->vi.FPData().GetOperateDataPtr(0)));
    WindowsFixture::Pump();
    EXPECT_EQ(last, Shown());
}

// As other machines send them. The panel would draw into the window that was drawn last.
TEST_F(UpdateQueueThreadTest, AValueWaitsUntilItsHiddenPanelShows) {
    Load(CountsTo);
    ASSERT_TRUE(OpenFrontPanel(&program->vi, true));
    WindowsFixture::Pump();
    const WindHandle window = HeapGetWindow(program->vi.GetFPHeap());
    const int32_t before = Shown();
    WHide(window);
    // The program has not been started, so nothing but this line changes the value.
    // DisplayOperateDataNow must leave the label alone while the window is hidden, and showing the
    // window must bring the value without another request.
    program->vi.FPData().GetDCORecord(0)->operate.SetInt32(before + 7);
    DisplayOperateDataNow(program->vi, 0);
    EXPECT_EQ(before, Shown());
    WShow(window);
    WindowsFixture::Pump();
    EXPECT_EQ(before + 7, Shown());
}

TEST_F(UpdateQueueThreadTest, APanelGoesOnAfterALackOfMemory) {
    struct Fails final : INotificationEventHandler {
        int32_t left = 0;
        void HandleEvent(const NotificationEvent&) override {
            // Throws as many times as left says, then stays at 0 and lets events pass.
            if (left && left--) throw std::bad_alloc();
        }
    };
    constexpr NotificationKind kValues[] = {kDCOExecValueChanged};
    const auto fails = std::make_shared<Fails>();
    const MagicCookie notifier = CreateNotifier(fails, kValues);
    DebugCapture capture;
    Load(CountsTo);
    ASSERT_TRUE(OpenFrontPanel(&program->vi, true));
    WindowsFixture::Pump();
    // Set once the panel is open, so that all three failures fall into the run and none into the
    // opening.
    fails->left = 3;
    ASSERT_EQ(0, program->vi.Execution().Go());
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return !fails->left; }));
    const int32_t before = Shown();
    // After the last failure the number must still go up, so the exceptions have not stopped the
    // updates.
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return Shown() > before; }));
    EXPECT_EQ(0, DestroyNotifier(notifier));
}

// A valve that has closed must not seem open because there was no memory at that moment.
TEST_F(UpdateQueueThreadTest, TheLastValueIsShownOnceThereIsMemory) {
    struct Fails final : INotificationEventHandler {
        int32_t calls = 0;
        void HandleEvent(const NotificationEvent&) override {
            // The first two calls fail and the third gets through.
            if (++calls < 3) throw std::bad_alloc();
        }
    };
    constexpr NotificationKind kValues[] = {kDCOExecValueChanged};
    const auto fails = std::make_shared<Fails>();
    DebugCapture capture;
    // The program writes 1 and ends, so no later value can make up for a lost one. The update
    // itself has to be tried again until it succeeds.
    gLast = 0;
    Load(CountsTo);
    ASSERT_TRUE(OpenFrontPanel(&program->vi, true));
    WindowsFixture::Pump();
    // Made after the panel has opened, so that calls during the opening are not counted among the
    // three.
    const MagicCookie notifier = CreateNotifier(fails, kValues);
    ASSERT_EQ(0, program->vi.Execution().Go());
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return fails->calls == 3; }));
    EXPECT_EQ(1, Shown());
    EXPECT_EQ(0, DestroyNotifier(notifier));
}

// New values are shown together, some milliseconds later.
TEST_F(UpdateQueueThreadTest, WhoeverAsksForAControlsTextGetsTheNewest) {
    Load(CountsTo);
    ASSERT_TRUE(OpenFrontPanel(&program->vi, true));
    WindowsFixture::Pump();
    program->Get()->showsWrites = 1;
    const int32_t number = 41;
    // No events are handled between this write and the request below, so the text can't be 41
    // unless the request brings the waiting value over first.
    ASSERT_EQ(0, WriteDCOTransferData(program->Get(), 0, &number, kWriteFromDiagram, nullptr, nullptr, false));
    PropRequest text(GetStringTDR());
    text.Read(HeapUIDToObj(program->vi.GetFPHeap(), 12), {0x632D800});
    std::string shown;
    EXPECT_EQ(0, text.value.GetString(&shown));
    EXPECT_EQ("41", shown);
}

// A program suggests a name, and gives the keys to the empty text at once.
TEST_F(UpdateQueueThreadTest, WhatTheUserTypesTakesThePlaceOfTheNewestValue) {
    program = std::make_unique<LoadedVI>(CountsTo, std::vector<Terminal>{{GetStringTDR(), true}});
    program->Init();
    GetFPDCOInfo(program->Get(), 0)->copyProcIdx = 7;
    const Rect place = {10, 20, 30, 120};
    auto* const text = AddControl<StdString>(MakeFullPanel(program->vi), kStringClass, GetStringTDR(), place);
    AddText(text, kTextPart, place);
    EXPECT_EQ(0, static_cast<FPDCO*>(text->owner)->ShareData());
    ASSERT_TRUE(OpenFrontPanel(&program->vi, true));
    WindowsFixture::Pump();
    program->Get()->showsWrites = 1;
    LongText suggested("P1001");
    const LStrHandle name = suggested.Get();
    // The suggestion is still waiting when the text gets the keys. If it came later, or were not
    // selected, the first key would be added to "P1001" or be overwritten by it, where the user
    // expects "a" alone.
    ASSERT_EQ(0, WriteDCOTransferData(program->Get(), 0, &name, kWriteFromDiagram, nullptr, nullptr, false));
    PropRequest hasKeys(GetBooleanTDR());
    *static_cast<uint8_t*>(hasKeys.value.data) = true;
    hasKeys.Write(text, {0x6332002});
    ProcessUpdateQueue(program->Get());  // before the user has found the first key
    SendKey(HeapGetWindow(text->heap), XK_a);
    WindowsFixture::Pump();
    FinishKeyFocusEdit(text->heap);
    EXPECT_EQ("a", StrOf(*static_cast<LStrHandle*>(text->owner->DataPtr(text, 0))));
}

// What comes from a program just before the user's click, or before it ends his typing.
TEST_F(UpdateQueueThreadTest, WhatTheUserChangesGoesIntoTheNewestValue) {
    // A program writes a cluster as a whole, while the user changes one field of it. The program's
    // mark goes into the second text, and the user acts on the first text, the button or the
    // number. Afterwards both must be there: neither side may put back the old state of the
    // other's fields.
    const TDImpPtr fields =
        (MakeClusterTD() << GetStringTDR() << GetStringTDR() << GetBooleanTDR() << GetInt32TDR()).Canonical();
    const TDImpPtr table = MakeArrayTD(2, GetStringTDR());
    program = std::make_unique<LoadedVI>(CountsTo, std::vector<Terminal>{{fields, true}, {table, true}});
    program->Init();
    SuperCluster* const panel = MakeFullPanel(program->vi);
    const Rect upper = {10, 20, 30, 150}, lower = {40, 20, 90, 120};
    auto* const cluster = AddControl<StdCluster>(panel, kClusterClass, fields, upper);
    AddPart<Cosmetic>(cluster, kCosmeticClass, kContentPart, upper);
    Pane* const pane = GivePane(cluster, upper);
    StdString* texts[2];
    // The controls go into ddoList in the order of the cluster's fields: text, text, button,
    // number. Field 1 is therefore texts[1].
    for (StdString*& text : texts) {
        text = AddToPane<StdString>(pane, kStringClass, {0, 0, 20, 100});
        text->typeDesc = AddTypeToVI(panel->heap, GetStringTDR());
        AddText(text, kTextPart, text->bounds);
        EXPECT_EQ(0, ObjListInsert(&cluster->ddoList, text, ObjList::kAtEnd));
    }
    auto* const button = AddToPane<StdBool>(pane, kBooleanClass, {0, 105, 20, 125});
    button->typeDesc = AddTypeToVI(panel->heap, GetBooleanTDR());
    AddPart<MultiCosmetic>(button, kMultiCosmeticClass, kButtonPart, button->bounds);
    EXPECT_EQ(0, ObjListInsert(&cluster->ddoList, button, ObjList::kAtEnd));
    KeyMap(panel->heap).bind({vkF12, 0, 0}, button, KeyAction::Toggle);
    constexpr Rect kNumber = {0, 126, 20, 130};
    StdNumeric* const number = ShowNumber(AddToPane<StdNumeric>(pane, kNumericClass, kNumber), kNumber);
    number->mouseWheelSupport = 3;
    EXPECT_EQ(0, ObjListInsert(&cluster->ddoList, number, ObjList::kAtEnd));
    auto* const cells = AddControl<TableControl>(panel, kTableControlClass, table, lower);
    AddTableParts(cells, lower, true);
    // Comes after all fields are in the list, and before the panel opens.
    for (DDO* const control : {static_cast<DDO*>(cluster), static_cast<DDO*>(cells)})
        EXPECT_EQ(0, static_cast<FPDCO*>(control->owner)->ShareData());
    ASSERT_TRUE(OpenFrontPanel(&program->vi, true));
    WindowsFixture::Pump();
    program->Get()->showsWrites = 1;
    // Nothing is pumped here, so the value is still waiting when the user's action follows.
    const auto write = [&](int32_t control, const QXDataPtr& value) {
        EXPECT_EQ(
            0, WriteDCOTransferData(program->Get(), control, value.data, kWriteFromDiagram, nullptr, nullptr, false));
    };
    const WindHandle window = HeapGetWindow(panel->heap);
    const auto textIn = [](BasicObject* text) {
        return StrOf(*static_cast<LStrHandle*>(text->owner->DataPtr(text, 0)));
    };

    QXLocalValue all(fields);
    const auto writeText = [&](const std::string& text) {
        // The other fields are never set, so each write also puts the button back to false and the
        // number to 0. That is why the key case expects 1: a toggle of the old value, true since
        // the click, would give 0.
        EXPECT_EQ(0, all.Element(1).SetString(text));
        write(0, all);
    };
    const AppTexts menuTexts;
    ShutDownQXMenuMgr();  // other tests have menus without texts
    // Runs while the menu is open: a still newer value arrives, then Home and Return choose the
    // first entry. The result must have "menu" and not "before the menu".
    const std::function<void()> reinitialize = [&] {
        writeText("menu");
        for (const KeySym key : {XK_Home, XK_Return}) SendKey(window, key);
    };
    const struct {
        const char* way;
        std::function<void()> change;
        uint8_t isPressed;
        int32_t number;
    } changes[] = {
        {"click", [&] { Click(window, 135, 20); }, 1, 0},
        {"key", [&] { SendKey(window, XK_F12); }, 1, 0},
        {"wheel",
         [&] {
             WEvent wheel = {};
             wheel.window = window;
             // The vertical position comes first. The pane begins at (10, 20), so the number, from
             // 126 to 130 in it, lies between 146 and 150 in the window. In the same way the
             // button lies between 125 and 145, where the clicks at 135 hit it.
             wheel.input.where = {20, 148};
             wheel.input.wheelDelta = 1;
             for (const int32_t what : {weMouseMove, weMouseWheel}) {
                 wheel.what = what;
                 DoMouse(&wheel, panel->heap, false);
             }
         },
         0, 1},
        {"menu",
         [&] {
             writeText("before the menu");
             WhileMenuIsOpen(reinitialize);
             Click(window, 135, 20, 3);
         },
         0, 0},
        {"drop",
         [&] {
             DragData data;
             EXPECT_EQ(0, data.AddText("dropped"));
             DragRecord drag = {&data, button, texts[0], true};
             NewDoEventContext context;
             // Must succeed before the drop is sent, since the drop follows the path that begins
             // at context.First().
             EXPECT_TRUE(ObjBuildDoitPath(texts[0]));
             SendToDropTarget(panel->heap, KeptPath(context.First()), kGrabAction, drag, {}, {5, 5});
             // The loop below doesn't look at the first text, so the dropped text is checked here.
             EXPECT_EQ("dropped", textIn(texts[0]));
         },
         0, 0},
    };
    // Every turn writes first and acts at once, and events are handled after both.
    for (const auto& one : changes) {
        writeText(one.way);
        one.change();
        WindowsFixture::Pump();
        EXPECT_EQ(one.way, textIn(texts[1]));
        EXPECT_EQ(one.isPressed, *static_cast<uint8_t*>(button->owner->DataPtr(button, 0))) << one.way;
        EXPECT_EQ(one.number, *static_cast<int32_t*>(number->owner->DataPtr(number, 0))) << one.way;
    }
    ShutDownQXMenuMgr();

    // Typing ends either by a direct call or by the Enter key of the keypad, and both must keep
    // the program's new fields.
    const std::function<void()> ends[] = {[&] { FinishKeyFocusEdit(panel->heap); },
                                          [&] { SendKey(window, XK_KP_Enter), WindowsFixture::Pump(); }};
    for (size_t way = 0; way < std::size(ends); way++) {
        PropRequest hasKeys(GetBooleanTDR());
        *static_cast<uint8_t*>(hasKeys.value.data) = true;
        hasKeys.Write(texts[0], {0x6332002});
        SendKey(window, XK_a);
        WindowsFixture::Pump();
        const std::string newest = "done " + std::to_string(way);
        EXPECT_EQ(0, all.Element(1).SetString(newest));
        // Arrives after the user has typed but before the typing ends. The text must then go into
        // this cluster: "a" in field 0 beside "done 0", or "done 1" in the second turn.
        write(0, all);
        ends[way]();
        EXPECT_EQ("a", textIn(texts[0]));
        EXPECT_EQ(newest, textIn(texts[1]));
    }

    QXLocalValue rows(table);
    ASSERT_EQ(0, rows.SetArraySize2D(2, 2));
    // Rows come one after the other, so in a table of two columns element 3 is cell {1, 1}, as 1 *
    // 2 + 1 = 3.
    EXPECT_EQ(0, rows.Element(3).SetString("done"));
    cells->EditCell({0, 0});
    SendKey(window, XK_b);
    WindowsFixture::Pump();
    // The user's "b" in cell {0, 0} is not finished when the whole new table arrives. Nothing but
    // the request for another position follows before the checks, so that request has to save the
    // "b" into the new table, not into the old one.
    write(1, rows);
    PropRequest position((MakeClusterTD() << GetInt32TDR() << GetInt32TDR()).Canonical());
    position.value.Element(0).SetInt32(1);
    position.Write(cells, {0x06338009});
    EXPECT_EQ("b", cells->CellText({0, 0}));
    EXPECT_EQ("done", cells->CellText({1, 1}));
}

TEST_F(UpdateQueueThreadTest, PicturesOfPanelsThatWereNeverOpenHaveTheNewestValues) {
    ServePanelsOfPrograms();
    Load(CountsTo);
    // The program writes 1, 2 and 3 and ends, all without a window. The label must show 3 after
    // the picture has been made.
    gLast = 3;
    ASSERT_EQ(0, program->vi.Execution().Go());
    ASSERT_TRUE(WindowsFixture::PumpUntil([&] { return program->vi.GetExecState() == kVIIsIdle; }));
    int32_t image = 0;
    EXPECT_EQ(0, GetVIPanelImage(program->vi, {}, &image));
    EXPECT_EQ(3, Shown());
    // The picture belongs to the caller, who has to release it.
    IRelease(image);
}

TEST_F(UpdateQueueThreadTest, NewLimitsChangeTheNewestValue) {
    Load(CountsTo);
    ASSERT_TRUE(OpenFrontPanel(&program->vi, true));
    WindowsFixture::Pump();
    auto* const control = static_cast<StdNumeric*>(HeapUIDToObj(program->vi.GetFPHeap(), 11));
    control->partID = 0;  // no part of another control
    ASSERT_EQ(0, control->MakeRange());
    control->dsw |= kLowersToMost;
    auto* const shown = static_cast<int32_t*>(control->owner->DataPtr(control, 0));
    *shown = 60;
    // The panel still has 60 while 41 is waiting. A maximum of 50 would lower 60 to 50 and report
    // a changed value. With 41 taken over first there is nothing to lower, so the reply must not
    // say that the value changed, and 41 stays.
    program->Get()->showsWrites = 1;
    const int32_t newest = 41;
    ASSERT_EQ(0, WriteDCOTransferData(program->Get(), 0, &newest, kWriteFromDiagram, nullptr, nullptr, false));
    PropRequest maximum(GetInt32TDR());
    maximum.value.SetInt32(50);
    EXPECT_FALSE(maximum.Write(control, {0x633B006}) & kReplyValueChanged);
    EXPECT_EQ(0, maximum.error);
    EXPECT_EQ(41, *shown);
}

// A click that has waited for the program comes before the panel shows what that wrote at its end.
TEST_F(UpdateQueueThreadTest, StepsBeginAtTheNewestValue) {
    Load(CountsTo);
    ASSERT_TRUE(OpenFrontPanel(&program->vi, true));
    WindowsFixture::Pump();
    BasicObject* const control = HeapUIDToObj(program->vi.GetFPHeap(), 11);
    control->objFlags &= ~uint32_t{kObjIndicator};
    PropRequest hasKeys(GetBooleanTDR());
    *static_cast<uint8_t*>(hasKeys.value.data) = true;
    hasKeys.Write(control, {0x6332002});  // and selects the number, whose last digit steps
    auto* const controller = static_cast<FPDCO*>(control->owner);
    // The scrollbar borrows the controller and type of the number, so both controls work on the
    // same value. The controller knows one control at a time, and each step below puts in the one
    // that it tests.
    auto* const bar = static_cast<StdScroll*>(NewObject(control->heap, 0, kScrollbarClass));
    bar->owner = controller;
    bar->typeDesc = controller->typeDesc;
    bar->scrollbarInc = 1;
    program->Get()->showsWrites = 1;
    const auto step = [&](BasicObject* one, uint32_t action) {
        controller->ddo = one;
        const int32_t newest = 41;
        // Still waiting when the step comes. The result is 41 + 1 = 42 if the step begins at the
        // newest value, and something else if it begins at what the panel showed.
        ASSERT_EQ(0, WriteDCOTransferData(program->Get(), 0, &newest, kWriteFromDiagram, nullptr, nullptr, false));
        NewDoEventContext context;
        ASSERT_TRUE(ObjBuildDoitPath(one));
        ActionRecord record;
        record.event.what = weKey;
        // The key is for the scrollbar, which gets the record as an event. The number is told by
        // its action to step up.
        record.event.input.virtualKey = vkDown;
        HeapDoitEx(one->heap, context.First(), action, record);
        EXPECT_EQ(42, *static_cast<int32_t*>(controller->DataPtr(one, 0)));
    };
    step(control, kStepUpAction);
    step(bar, kEventAction);
    // The controller gets its own control back before the scrollbar goes, or it would keep a
    // pointer to a disposed object.
    controller->ddo = control;
    DisposeObjectTree(bar);
}

// The last of three items or pages was shown, and the program has just chosen another one.
TEST_F(UpdateQueueThreadTest, WhatGoesDoesNotTakeTheNewestChoiceAway) {
    Load(CountsTo);
    ASSERT_TRUE(OpenFrontPanel(&program->vi, true));
    WindowsFixture::Pump();
    ObjectHeap* const heap = program->vi.GetFPHeap();
    auto* const controller = static_cast<FPDCO*>(HeapUIDToObj(heap, 10));
    BasicObject* const number = controller->ddo;
    auto* const shown = static_cast<int32_t*>(controller->DataPtr(number, 0));
    program->Get()->showsWrites = 1;
    // Lends the controller of the number to another control, so that the list and the tabs can be
    // tested on the same int32 value.
    const auto put = [&](DDO* control) {
        control->owner = controller;
        control->typeDesc = controller->typeDesc;
        controller->ddo = control;
    };
    // The panel has index 2, the last of three, while the program's choice is still waiting. Each
    // request below takes index 2 away. If it looked at the old value, it would move the choice
    // and overwrite the new one.
    const auto choose = [&](int32_t newest) {
        *shown = 2;
        EXPECT_EQ(0, WriteDCOTransferData(program->Get(), 0, &newest, kWriteFromDiagram, nullptr, nullptr, false));
    };
    auto* const list = static_cast<Listbox*>(NewObject(heap, 0, kListboxControlClass));
    put(list);
    list->Data().texts.Resize(3, 1);
    choose(1);
    PropRequest items(MakeArrayTD(1, GetStringTDR())), disabled(GetInt32ArrayTDR()), isVisible(GetBooleanTDR());
    ASSERT_EQ(0, TextsToArray({"a", "b"}, items.value));
    // Two items remain of three, so index 2 is gone but the program's 1 is still valid.
    items.Write(list, {0x06337409});
    EXPECT_EQ(1, *shown);
    // The request before has cut the list to two items, and the next one needs the third again.
    list->Data().texts.Resize(3, 1);
    choose(1);
    constexpr int32_t kLast[] = {2};
    ASSERT_EQ(0, disabled.value.SetNumericArray(kTCInt32, kLast, 1));
    disabled.Write(list, {0x0633740B});
    EXPECT_EQ(1, *shown);
    choose(1);
    PropRequest symbols(GetInt32ArrayTDR());
    // The symbol -1 makes the third item a line, which can't be chosen.
    constexpr int32_t kLineAtEnd[] = {0, 0, -1};
    ASSERT_EQ(0, symbols.value.SetNumericArray(kTCInt32, kLineAtEnd, 3));
    symbols.Write(list, {0x0633740A});
    EXPECT_EQ(1, *shown);

    auto* const tabs = static_cast<TabControl*>(NewObject(heap, 0, kTabControlClass));
    put(tabs);
    tabs->pageList = NewObjList(heap, 0);
    for (int32_t i = 0; i < 3; i++) {
        BasicObject* const page = NewObject(heap, 0, kPageClass);
        page->owner = tabs;
        ASSERT_EQ(0, ObjListInsert(&tabs->pageList, page, ObjList::kAtEnd));
    }
    choose(0);
    isVisible.Write(tabs->PageAt(2), {0x18044C01});  // as false
    EXPECT_EQ(0, *shown);
    // The codes are joined by OR, so the result is 0 if none of the four requests failed.
    EXPECT_EQ(0, items.error | disabled.error | symbols.error | isVisible.error);
    // Again the controller must let go of the borrowed controls before they are disposed of.
    controller->ddo = number;
    DisposeObjectTree(list);
    DisposeObjectTree(tabs);
}

TEST_F(UpdateQueueThreadTest, ALineInATreeDoesNotTakeTheNewestChoiceAway) {
    program = std::make_unique<LoadedVI>(CountsTo, std::vector<Terminal>{{GetStringTDR(), true}});
    program->Init();
    const Rect place = {10, 20, 80, 120};
    auto* const tree = AddControl<Tree>(MakeFullPanel(program->vi), kTreeClass, GetStringTDR(), place);
    AddTableParts(tree, place, false);
    // Inserting at the current count appends, so "a" gets row 0 and "b" row 1.
    for (const char* const tag : {"a", "b"}) tree->InsertItem(tree->Items().Count(), {{tag}, tag, 0, 0, false});
    EXPECT_EQ(0, static_cast<FPDCO*>(tree->owner)->ShareData());
    ASSERT_TRUE(OpenFrontPanel(&program->vi, true));
    WindowsFixture::Pump();
    QXDataPtr shown = {GetStringTDR(), tree->owner->DataPtr(tree, 0)};
    // The panel has "a" selected while the program's "b" is waiting. Turning row 0 into a line
    // takes "a" out of the selection, and that must not wipe out "b".
    ASSERT_EQ(0, shown.SetString("a"));
    program->Get()->showsWrites = 1;
    LongText newest("b");
    const LStrHandle chosen = newest.Get();
    ASSERT_EQ(0, WriteDCOTransferData(program->Get(), 0, &chosen, kWriteFromDiagram, nullptr, nullptr, false));
    tree->activeCell = {0, 0};
    PropRequest symbol(GetInt32TDR());
    symbol.value.SetInt32(-1);
    symbol.Write(tree, {0x756A3C12});
    EXPECT_EQ(0, symbol.error);
    EXPECT_EQ(std::vector<std::string>{"b"}, tree->SelectedTags());
}

// Its file has gone, say. Else nobody would know why the program waits.
TEST_F(UpdateQueueThreadTest, TheUserHearsOnceOfAPanelThatCannotBeShownForItsCall) {
    constexpr uint8_t kShows = 1;
    const AppTexts texts;
    ServePanelsOfPrograms();
    LoadedVI called(CountsTo);
    gDebugSwitches.unattended = 1;  // alerts go to the log
    const DebugCapture log;
    // This program has no panel that could be shown. Both calls must be let go on, but the second
    // without another alert, so the count below is 1 and not 2.
    for (int call = 0; call < 2; call++) {
        called.Get()->suspendsCall = 1;
        GetFrontPanelExec()->ShowForCall(called.Get(), kShows);
        WindowsFixture::Pump();
        EXPECT_FALSE(called.Get()->suspendsCall) << "nobody could let it go on";
    }
    gDebugSwitches.unattended = 0;
    EXPECT_EQ(1, std::ranges::count_if(log.Messages(), [](const DebugCapture::Message& message) {
                  return message.text.find("Should not be putting up") != message.text.npos;
              }));
}

// Raised each time the diagram has begun to wait, so that a test knows when it may end that wait.
std::atomic<int32_t> gWaits;

// Goes through two states. The first writes 7, asks to be resumed once the panel is up to date,
// and returns 0 to wait. The second, entered when the wait is over, counts the end in gDone.
int64_t WaitsForPanel(DSHeader* program, QE* element, int64_t state) {
    if (state != kDiagram) {
        gDone++;
        return kEndOfDiagram;
    }
    const int32_t number = 7;
    EXPECT_EQ(0, WriteDCOTransferData(program, 0, &number, kWriteFromDiagram, nullptr, nullptr, false));
    // Set before the update is queued, since the panel may resume the program at once, even before
    // QueueUpdate has returned here.
    element->resumeState = kDiagram + 1;
    QueueUpdate(program, 0, element->index, kUQSynchronize);
    // Comes after QueueUpdate, so whoever sees the new count can rely on the update having been
    // queued.
    gWaits++;
    return 0;
}

// However its wait ends, a program never stands still for ever.
TEST_F(UpdateQueueThreadTest, WhoeverWaitsForThePanelGoesOn) {
    Load(WaitsForPanel);
    // Takes the number of all runs so far, not of the last one. A second resumption of the same
    // wait would make the count too high.
    const auto runs = [&](int32_t times) {
        EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return program->vi.GetExecState() == kVIIsIdle; }));
        EXPECT_EQ(times, gDone);
    };
    ASSERT_EQ(0, program->vi.Execution().Go());
    runs(1);  // its panel has never been open
    ASSERT_TRUE(OpenFrontPanel(&program->vi, true));
    WindowsFixture::Pump();
    ASSERT_EQ(0, program->vi.Execution().Go());
    runs(2);
    EXPECT_EQ(7, Shown()) << "it is shown by then";

    // Starts the program and sleeps without handling events, so the panel can't end the wait by
    // itself. The limit makes a program that never gets there fail in the checks, where it would
    // otherwise hang the test.
    const auto waits = [&] {
        const int32_t before = gWaits;
        ASSERT_EQ(0, program->vi.Execution().Go());
        for (int32_t ms = 0; before == gWaits && ms < 20000; ms++) ThSleep(1);
    };
    waits();
    // Throwing away the queue must resume the program that waits in it, though its update is never
    // carried out.
    DiscardUpdateQueue(program->Get());
    runs(3);
    waits();
    // The diagram waits with the entry element, so that element's index names the update to
    // cancel.
    CancelUpdate(program->Get(), 0, program->Get()->entryQE.index, kUQSynchronize);
    runs(4);
    DebugCapture messages;
    // No element of this program has the index 1000. The request must end in a warning and not in
    // an access outside the elements.
    QueueUpdate(program->Get(), 0, 1000, kUQSynchronize);
    WindowsFixture::Pump();
    EXPECT_TRUE(messages.Has(kDWarn, "bad QE Index in kUQSynchronize branch"));
}

// A program whose panel is open may go at any time.
TEST_F(UpdateQueueThreadTest, UpdatesGoWithTheirProgram) {
    Load(CountsTo);
    ASSERT_TRUE(OpenFrontPanel(&program->vi, true));
    int32_t number = 1;
    program->Get()->showsWrites = 1;
    EXPECT_EQ(0, WriteDCOTransferData(program->Get(), 0, &number, kWriteFromDiagram, nullptr, nullptr, false));
    EXPECT_EQ(0, QueueUpdate(program->Get(), 0, 0, kUQPanelUpdate));
    // Both updates are still queued, as no events were handled since. The pumps that follow, with
    // a pause for whatever comes with a delay, must not touch the program that has gone.
    program.reset();
    WindowsFixture::Pump();
    ThSleep(20);
    WindowsFixture::Pump();
}

// Who hears of a value may end its program: while the panel opens, and while updates are carried out.
TEST_F(UpdateQueueThreadTest, WhoHearsOfAValueMayEndTheProgram) {
    // Keeps a reference to the fixture's own pointer, so the handler destroys the program while
    // the code that called it is still at work on it.
    struct Ender final : INotificationEventHandler {
        std::unique_ptr<LoadedVI>& program;
        explicit Ender(std::unique_ptr<LoadedVI>& one) : program(one) {}
        void HandleEvent(const NotificationEvent&) override { program.reset(); }
    };
    for (const bool opens : {true, false}) {
        Load(CountsTo);
        ASSERT_TRUE(OpenFrontPanel(&program->vi, true));
        WindowsFixture::Pump();
        // With the panel closed, the waiting value is taken over when it opens again, so the
        // handler runs inside OpenFrontPanel. In the other turn it runs inside ProcessUpdateQueue.
        if (opens) ClosePanel(program->vi.GetFPHeap());
        program->Get()->showsWrites = 1;
        const int32_t number = 1;
        EXPECT_EQ(0, WriteDCOTransferData(program->Get(), 0, &number, kWriteFromDiagram, nullptr, nullptr, false));
        EXPECT_EQ(0, QueueUpdate(program->Get(), 0, 0, kUQValueChanged));
        // A second update stands behind the first. When the handler has ended the program, the
        // loop over the queue must not go on to it.
        EXPECT_EQ(0, QueueUpdate(program->Get(), 0, 0, kUQPanelUpdate));
        const NotificationKind kinds[] = {kDCOExecValueChanged};
        // Made last, so that the first opening, which the test needs, can't end the program.
        const MagicCookie notifier = CreateNotifier(std::make_shared<Ender>(program), kinds);
        if (opens)
            EXPECT_FALSE(OpenFrontPanel(&program->vi, true));
        else
            ProcessUpdateQueue(program->Get());
        EXPECT_EQ(nullptr, program);
        EXPECT_EQ(0, DestroyNotifier(notifier));
        WindowsFixture::Pump();
    }
}

TEST_F(UpdateQueueThreadTest, AValueThatCameWhileThePanelClosedIsThereWhenItOpens) {
    Load(CountsTo);
    ASSERT_TRUE(OpenFrontPanel(&program->vi, true));
    WindowsFixture::Pump();
    program->Get()->showsWrites = 1;
    const int32_t number = 42;
    EXPECT_EQ(0, WriteDCOTransferData(program->Get(), 0, &number, kWriteFromDiagram, nullptr, nullptr, false));
    ClosePanel(program->vi.GetFPHeap());
    // The queue is worked off while there is no open panel to take the value, and it must not
    // count as delivered. The label is checked right after the opening, without handling events.
    ProcessUpdateQueue(program->Get());
    ASSERT_TRUE(OpenFrontPanel(&program->vi, true));
    EXPECT_EQ(42, Shown());
}

// The panel couldn't take it, or had no memory to remember it.
TEST_F(UpdateQueueThreadTest, AValueThatIsMissedDoesNotHoldBackTheNext) {
    Load(CountsTo);
    ASSERT_TRUE(OpenFrontPanel(&program->vi, true));
    WindowsFixture::Pump();
    program->Get()->showsWrites = 1;
    // A reference into the program's own info, so that a changed index acts on the next transfer.
    uint8_t& copy = GetFPDCOInfo(program->Get(), 0)->copyProcIdx;
    for (const int32_t number : {5, 6}) {
        EXPECT_EQ(0, WriteDCOTransferData(program->Get(), 0, &number, kWriteFromDiagram, nullptr, nullptr, false));
        // For 5 the index is replaced by 99 during the update, and for 6 by itself, which changes
        // nothing. The good index is put back after each turn. If the failed 5 left the buffer
        // marked as still waiting for the panel, 6 would not be announced.
        const uint8_t good = std::exchange(copy, number == 5 ? uint8_t{99} : copy);
        ProcessUpdateQueue(program->Get());
        copy = good;
    }
    EXPECT_EQ(6, Shown());
}

// A damaged file: what the panel takes for a number, its program has as something longer, or as a text.
TEST_F(UpdateQueueThreadTest, ValuesStayOnTheirSideWhenPanelAndProgramDisagreeAboutTheirType) {
    // Three 64-bit numbers take 24 bytes, where the panel has room for an int32 of 4. A copy in
    // either direction would go past the value or take a number for a text handle.
    const TDImpPtr row = (MakeClusterTD() << GetUInt64TDR() << GetUInt64TDR() << GetUInt64TDR()).Canonical();
    for (const TDImpPtr& type : {row, GetStringTDR()}) {
        program = std::make_unique<LoadedVI>(CountsTo, std::vector<Terminal>{{type, false}});
        program->Init();
        GetFPDCOInfo(program->Get(), 0)->copyProcIdx = type.IsString() ? 7 : 6;
        SetPanelTypes(program->vi, {GetInt32TDR()});
        EXPECT_EQ(0, program->vi.FPData().Init(program->vi));
        ObjectHeap* const panel = LoadPanelOf(program->vi, 1);
        ASSERT_TRUE(OpenFrontPanel(&program->vi, true));
        WindowsFixture::Pump();
        auto* const controller = static_cast<FPDCO*>(HeapUIDToObj(panel, 10));
        // With types that disagree, the controller gives out no data at all, so controls can't
        // read or change the program's value through it.
        EXPECT_EQ(nullptr, controller->DataPtr(controller->ddo, 0));
        TransferBuffer* const buffer = GetTransferBuffer(program->Get(), *GetFPDCOInfo(program->Get(), 0));
        buffer->pendingForDiagram = 0;
        // Says that the user changed the value. The buffer must not be marked, or the program
        // would take over the panel's number as its own type.
        DCOCheckReply(controller, kReplyValueChanged);
        EXPECT_FALSE(buffer->pendingForDiagram);
        // The other direction: showing the program's value must do without a copy into the panel's
        // smaller one.
        DisplayOperateDataNow(program->vi, 0);
        WindowsFixture::Pump();
    }
}

// gPresses counts the reads that found the button true. gStays is passed on with each read and
// says whether the button is to stay down after it.
std::atomic<int32_t> gPresses, gStays;

// Reads the button again and again until gLast is 0, and reports each read together with the value
// it got. That report is what lets a latched button go back.
int64_t ReadsButton(DSHeader* program, QE*, int64_t state) {
    uint8_t isTrue = 0;
    ReadDCOTransferData(program, 0, &isTrue, kReadAlways, nullptr, nullptr);
    TransferBuffer* const buffer = GetTransferBuffer(program, *GetFPDCOInfo(program, 0));
    LatchedBoolTxDataHasBeenRead(program, 0, buffer, nullptr, 0, isTrue, gStays);
    gPresses += isTrue;
    return gLast ? -state : kEndOfDiagram;
}

TEST_F(UpdateQueueThreadTest, LatchedButtonsGoBackWhenTheyHaveBeenRead) {
    program = std::make_unique<LoadedVI>(ReadsButton, std::vector<Terminal>{{GetBooleanTDR(), false}});
    program->Init();
    GetFPDCOInfo(program->Get(), 0)->copyProcIdx = 1;
    const Rect place = {10, 20, 30, 80};
    auto* const button = AddControl<StdBool>(MakeFullPanel(program->vi), kBooleanClass, GetBooleanTDR(), place);
    AddPart<MultiCosmetic>(button, kMultiCosmeticClass, kButtonPart, place);
    EXPECT_EQ(0, static_cast<FPDCO*>(GetOwningFPDCO(button))->ShareData());
    ASSERT_TRUE(OpenFrontPanel(&program->vi, true));
    WindowsFixture::Pump();
    const WindHandle window = HeapGetWindow(program->vi.GetFPHeap());
    const auto isDown = [&] { return *static_cast<uint8_t*>(program->vi.FPData().GetOperateDataPtr(0)) != 0; };
    // Asks for a read that saw the press as well, so a button that never went down doesn't pass.
    const auto goesUp = [&] { return WindowsFixture::PumpUntil([&] { return gPresses && !isDown(); }); };
    gPresses = gStays = 0;
    ASSERT_EQ(0, program->vi.Execution().Go());
    button->objFlags |= StdBool::kLatches;
    Click(window, 25, 15);
    EXPECT_TRUE(goesUp());
    // The press was read as true exactly once: the first read has put the value back for those
    // that follow.
    EXPECT_EQ(1, gPresses);

    gStays = 1;  // as long as it is pressed
    gPresses = 0;
    // Tracking the button stands for a mouse button held down on it. The press itself is written
    // into the operate data and the transfer buffer by hand.
    SetTrackedObj(button);
    const uint8_t isTrue = *static_cast<uint8_t*>(program->vi.FPData().GetOperateDataPtr(0)) = 1;
    EXPECT_EQ(0, WriteDCOTransferData(program->Get(), 0, &isTrue, kWriteFromPanel, nullptr, nullptr, false));
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return gPresses > 3; }));
    gLast = 0;  // it reads no more
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return program->vi.GetExecState() == kVIIsIdle; }));
    // The program has ended, but the button is still held and must stay down. Once tracking ends
    // it has to go up by itself, with no further read to cause it.
    EXPECT_TRUE(isDown());
    SetTrackedObj(nullptr);
    EXPECT_TRUE(goesUp());

    // The program closes the panel at the press, and has the next one only when it opens again.
    gPresses = 0;
    gLast = INT32_MAX;
    SetTrackedObj(button);
    EXPECT_EQ(0, WriteDCOTransferData(program->Get(), 0, &isTrue, kWriteFromPanel, nullptr, nullptr, false));
    ASSERT_EQ(0, program->vi.Execution().Go());
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return gPresses > 3; }));
    gLast = 0;
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return program->vi.GetExecState() == kVIIsIdle; }));
    // The panel goes while the press is still in the transfer buffer, and there is no button left
    // that could take it back.
    DisposeHeapAndWindows(program->vi.GetFPHeap(), &program->vi);
    // 2 is neither true nor false, so a 0 afterwards proves that the read has written a value, and
    // that the old press is gone.
    uint8_t now = 2;
    EXPECT_EQ(0, ReadDCOTransferData(program->Get(), 0, &now, kReadAlways, nullptr, nullptr));
    EXPECT_EQ(0, now);
}
ALSO_WITH_TYPE_DEFS(UpdateQueueThreadTest, LatchedButtonsGoBackWhenTheyHaveBeenRead);

}  // namespace
