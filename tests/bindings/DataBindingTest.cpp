/*
 * Binds controls on panels to urls and network variables and checks how values, statuses and
 * properties travel. Most tests use two VIs in one process, a sender and a receiver: a value from
 * a control or a program is published by the sender's binding, passes through the library and ends
 * in the receiver's panel and program. Both run the same small diagram function, steered by the
 * globals below. Controls are bound before the run, and a test waits for the connection before it
 * judges what arrives. Results that come later are awaited by pumping events, never by a fixed
 * delay.
 */
#include "bindings/BindingProperties.h"

#include "AppTexts.h"
#include "actions/DragMouse.h"
#include "context/Contexts.h"
#include "context/ExecBehaviors.h"
#include "controls/DefinedControl.h"
#include "controls/Numeric.h"
#include "controls/SlideOnPanel.h"
#include "controls/String.h"
#include "controls/TabPages.h"
#include "graphs/ChartHistories.h"
#include "graphs/Graph.h"
#include "heapobjs/Blinking.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/GiveToProgram.h"
#include "heapobjs/LabelEditing.h"
#include "heapobjs/MultiCosmetic.h"
#include "heapobjs/MultiLabel.h"
#include "heapobjs/PropCallHelper.h"
#include "kelvast/KelvastBaseClass.h"
#include "kelvast/VelkasLibrary.h"
#include "mgcore/ConfigCoreTypes.h"
#include "mgcore/ConfigManager.h"
#include "panes/Pane.h"
#include "qxrt/PanelData.h"
#include "tdcore/TDArray.h"
#include "undo/Transactions.h"
#include "variable/TaggerForTests.h"
#include "variable/VariableManager.h"
#include "vi/FPDCODataInterface.h"
#include "vi/VISet.h"

namespace {

constexpr const char kLevel[] = "kvtp://plant/level";
// The access is a set of bits: kBoth is kPublish | kSubscribe, 1 | 2 = 3.
constexpr uint32_t kPublish = 1, kSubscribe = 2, kBoth = 3;

std::atomic<bool> gEnds;
std::atomic<const DSHeader*> gWriter;  // null as soon as it has written gWritten
// A plain double is enough: it is set before gWriter, and the program reads it only between seeing
// itself in gWriter and clearing that. The atomic orders the two threads.
double gWritten;

// The diagram of both stations. It compares itself with gWriter so that only the addressed program
// writes. The write comes before the look at gEnds, so a value already handed over still goes out
// in the step that ends the run.
int64_t WritesUntilItEnds(DSHeader* program, QE*, int64_t state) {
    if (gWriter == program) {
        WriteDCOTransferData(program, 0, &gWritten, kWriteFromDiagram, nullptr, nullptr, false);
        gWriter = nullptr;
    }
    return gEnds ? kEndOfDiagram : -state;
}

// A running VI with a number.
struct Station {
    Station(const char* name, uint64_t context)
        : program(std::make_unique<LoadedVI>(WritesUntilItEnds, std::vector<Terminal>{{GetFloat64TDR(), false}},
                                             std::vector<LoadedVI*>(), VIFlags(), name, context)),
          panel(MakeFullPanel(program->vi)) {
        program->Init();
        GetFPDCOInfo(program->Get(), 0)->copyProcIdx = 4;
        EXPECT_EQ(0, program->vi.FPData().Init(program->vi));
        EXPECT_EQ(0, TestSetInsert(program->vi));
    }
    // The panel's copy of the value. InProgram reads the program's own copy, and the two can
    // differ for a while, so tests check them separately.
    double Shown() const { return *static_cast<double*>(program->vi.FPData().GetOperateDataPtr(0)); }
    double InProgram() const {
        double value = 0;
        ReadDCOTransferData(program->Get(), 0, &value, kReadAlways, nullptr, nullptr);
        return value;
    }
    WindHandle Open() const {
        EXPECT_TRUE(OpenFrontPanel(&program->vi, true));
        WindowsFixture::Pump();
        return HeapGetWindow(panel->heap);
    }
    // Declared before panel because members are initialised in this order and the panel is made
    // from program->vi.
    std::unique_ptr<LoadedVI> program;
    SuperCluster* panel;
};

class DataBindingThreadTest : public SlideOnPanelTest {
protected:
    void SetUp() override {
        ASSERT_NO_FATAL_FAILURE(SlideOnPanelTest::SetUp());
        EXPECT_EQ(0, GetConfigManagerService()->Acquire());
        EXPECT_EQ(0, GetConfigCoreTypesService()->Acquire());
        SetPause(50);
        // Needed for each test: EndRuns of the test before leaves gEnds true, and a program
        // started then would end in its first step.
        gEnds = false;
        gWriter = nullptr;
        context = std::make_unique<TestContext>();
        sender = std::make_unique<Station>("Sender.vi", *context);
        receiver = std::make_unique<Station>("Receiver.vi", *context);
    }
    // The order matters: programs end while their stations still exist, stations go before the
    // context they were made in, and the services are released in the reverse order of SetUp.
    void TearDown() override {
        EndRuns();
        sender.reset();
        receiver.reset();
        context.reset();
        GetConfigCoreTypesService()->Release();
        GetConfigManagerService()->Release();
        SlideOnPanelTest::TearDown();
    }
    static void SetPause(int32_t ms) {  // before a failed connection is tried again; 0: it isn't
        EXPECT_EQ(0, CfgGetConfigManager()->Write(FourCC("I32 "), std::string("kelvastReconnectPeriodMs"), &ms, true));
    }
    // A test may have reset its station already, so an empty pointer counts as not running.
    static bool Runs(const std::unique_ptr<Station>& one) { return one && one->program->vi.Execution().IsRunning(); }
    // Leaves gEnds true. A test that runs a program afterwards must set it to false first. The
    // last Pump handles events still waiting after the runs have ended.
    void EndRuns() {
        gEnds = true;
        EXPECT_TRUE(WindowsFixture::PumpUntil([this] { return !Runs(sender) && !Runs(receiver); }));
        WindowsFixture::Pump();
    }
    static void Run(const Station& station) { ASSERT_EQ(0, station.program->vi.Execution().Go()); }
    // The program must be running, since only its diagram clears gWriter; otherwise the loop never
    // ends. The value is stored before the pointer because the program may read it as soon as the
    // pointer is set. No events are pumped while this waits.
    static void WriteInProgram(const Station& station, double value) {
        gWritten = value;
        gWriter = station.program->Get();
        while (gWriter) ThSleep(1);
    }
    // Both stations need a Kelvast binding before this is called, since StatusOf takes the first
    // one of each.
    void RunConnected() const {
        Run(*sender);
        Run(*receiver);
        ASSERT_TRUE(WindowsFixture::PumpUntil(
            [&] { return StatusOf(*sender) == kKelvastConnected && StatusOf(*receiver) == kKelvastConnected; }));
    }
    template <class T>
    static T* Controller(T* control) {  // it shares the value with the VI
        EXPECT_EQ(0, static_cast<FPDCO*>(control->owner)->ShareData());
        return control;
    }
    static StdSlide* Slide(const Station& station) { return Controller(AddSlide(station.panel, GetFloat64TDR(), 0)); }
    static void Bind(BasicObject* control, uint32_t access, const char* url = kLevel) {
        EXPECT_EQ(0, BindControl(control, BindingKind::kKelvast, url, access, true));
    }
    // Enters a value without the mouse: it is put in the control's data first, and GiveToProgram
    // then hands on what it finds there.
    static void Enter(StdSlide* slide, double value) {
        *static_cast<double*>(slide->owner->DataPtr(slide, 0)) = value;
        GiveToProgram(static_cast<FPDCO*>(slide->owner));
    }
    // Looks at the first Kelvast binding only, and there must be one: an empty list has no element
    // 0.
    static uint32_t StatusOf(const Station& station) {
        uint32_t status = 0;
        std::string text;
        EXPECT_EQ(0, BindingsOf(station.program->vi, BindingKind::kKelvast)[0]->GetStatus(&status, &text));
        return status;
    }

    AppTexts texts;
    // TearDown resets the stations before members are destroyed, so the library outlives the
    // bindings that use it.
    VelkasLibrary library;
    std::unique_ptr<TestContext> context;
    std::unique_ptr<Station> sender, receiver;
};

TEST_F(DataBindingThreadTest, AGaugeFollowsASlideInAnotherVI) {
    StdSlide* const slide = Slide(*sender);
    Bind(slide, kPublish);
    StdSlide* const gauge = Slide(*receiver);
    Bind(gauge, kSubscribe);
    const auto addSign = [](StdSlide* control) {
        auto* const sign =
            AddPart<BigMultiCosmetic>(control, kBigMultiCosmeticClass, kKelvastSignPart, {5, 84, 17, 96});
        // Three pictures give the sign an index from 0 to 2. The test expects 1 while connected
        // and 2 after a failure.
        for (int32_t i = 0; i < 3; i++) EXPECT_EQ(0, sign->InsertPicture(0));
        return sign;
    };
    const BigMultiCosmetic *const signOfSlide = addSign(slide), *const sign = addSign(gauge);
    DefineOnPanel(gauge);
    const WindHandle window = sender->Open();
    receiver->Open();
    Run(*sender);
    Run(*receiver);
    ASSERT_TRUE(WindowsFixture::PumpUntil([&] { return StatusOf(*receiver) == kKelvastConnected; }));
    EXPECT_EQ(1, sign->index);
    // The wait above was for the receiver alone, so the sender's sign may change a little later
    // and has to be awaited.
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return signOfSlide->index == 1; }));
    Drag(window, {85, 60}, {30, 60});
    const double dragged = sender->Shown();
    EXPECT_GT(dragged, 1);
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return receiver->Shown() == dragged; })) << receiver->Shown();
    // No further wait: once the panel shows the value, the program must have it too.
    EXPECT_EQ(dragged, receiver->InProgram());

    // What changes while the connection is gone comes when it is back.
    int16_t at = 30;
    for (const uint32_t status : {kKelvastFailed, kKelvastNotConnected}) {  // a library tells of it by either
        const double before = receiver->Shown();
        // Set before the failure is told. Otherwise the next attempt, 50 ms later, could connect
        // again before the test has seen the status.
        library.Behave().connects = false;
        library.Tell(kLevel, status, kHResultFail, "The plant is closed");
        ASSERT_TRUE(WindowsFixture::PumpUntil([&] { return StatusOf(*sender) == status && sign->index == 2; }));
        EXPECT_EQ("The plant is closed", BindingTip(sign));
        Drag(window, {at, 60}, {int16_t(at + 20), 60});
        at += 20;
        EXPECT_NE(before, sender->Shown());
        // The sender has moved on, but the receiver keeps the old value while nothing can pass.
        EXPECT_EQ(before, receiver->Shown());
        // Nothing is entered again after this. The next attempt connects, and the value set
        // meanwhile has to follow by itself.
        library.Behave().connects = true;
        EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return receiver->Shown() == sender->Shown(); })) << status;
        EXPECT_EQ(uint32_t{kKelvastConnected}, StatusOf(*receiver));
    }

    EndRuns();
    EXPECT_EQ(kKelvastNotConnected, StatusOf(*sender));
}

TEST_F(DataBindingThreadTest, ItConnectsAgainWhenItsLibraryHasTriedInVain) {
    Bind(Slide(*sender), kPublish);
    Bind(Slide(*receiver), kSubscribe);
    SetPause(0);
    ASSERT_NO_FATAL_FAILURE(RunConnected());
    // The pause becomes 50 only when both are connected, so a binding has to use the setting that
    // holds when the connection fails, not the one from its start.
    SetPause(50);
    // The first status says that the library is still trying, the second that it has given up.
    // Only then must the binding connect by itself.
    for (const uint32_t status : {kKelvastReconnecting, kKelvastFailed}) {
        library.Tell(kLevel, status);
        ASSERT_TRUE(WindowsFixture::PumpUntil([&] { return StatusOf(*receiver) == status; }));
    }
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return StatusOf(*receiver) == kKelvastConnected; }));
}

TEST_F(DataBindingThreadTest, AChartShowsEachValueAsAPoint) {
    auto* const chart = AddControl<StdGraph>(receiver->panel, kGraphClass, GetFloat64TDR(), {0, 0, 100, 100});
    chart->graphType = kStripChart;
    EXPECT_EQ(0, MakeOwnChartRecord(chart));  // as when it is loaded
    Bind(Controller(chart), kSubscribe);
    Bind(Slide(*sender), kBoth);
    ASSERT_NO_FATAL_FAILURE(RunConnected());
    std::vector<double> published;
    const QXLocalValue points(MakeArrayTD(1, GetFloat64TDR()));
    // The second 5 is there because an unchanged value must still add a point to the chart.
    for (double value : {3.0, 5.0, 5.0}) {
        published.push_back(value);
        BindingsOf(sender->program->vi, BindingKind::kKelvast)[0]->Publish({GetFloat64TDR(), &value});
        EXPECT_TRUE(WindowsFixture::PumpUntil([&] {
            EXPECT_EQ(0, ReadChartHistory(chart, points));
            const size_t count = size_t(points.ArrayElementCount());
            // With fewer points than published values, the start of the comparison below would lie
            // before the array.
            if (count < published.size()) return false;
            const auto* const end = static_cast<const double*>(points.ArrayElementPtr().data) + count;
            // Compares only the last points, since the history may hold earlier ones. With 3 and 5
            // published and four points in the chart, points 2 and 3 are compared.
            return std::equal(published.begin(), published.end(), end - published.size());
        })) << value;
    }
}

TEST_F(DataBindingThreadTest, WhatTheUserTypesStaysWhileValuesArrive) {
    auto* const number = AddControl<StdNumeric>(sender->panel, kNumericClass, GetFloat64TDR(), {10, 10, 30, 110});
    auto* const label = static_cast<NumericLabel*>(
        AddText(number, kNumberTextPart, {12, 12, 28, 93}, kWrapWords | kEditable, kNumericLabelClass));
    EXPECT_EQ(0, LStrFromPtr(&label->format, 2, reinterpret_cast<const uint8_t*>("%g")));
    Bind(Controller(number), kBoth);
    Bind(Slide(*receiver), kBoth);
    window = sender->Open();
    ASSERT_NO_FATAL_FAILURE(RunConnected());
    ClickAt(50, 20);
    Key(XK_Home);
    Key(XK_1);
    double seven = 7;
    BindingsOf(receiver->program->vi, BindingKind::kKelvast)[0]->Publish({GetFloat64TDR(), &seven});
    // The 7 reaches the program although the user is in the middle of typing. Only the text being
    // edited must stay as it is.
    ASSERT_TRUE(WindowsFixture::PumpUntil([&] { return sender->InProgram() == seven; }));
    Key(XK_2);
    // Home and 1 turn 0.000000 into 10.000000, and the 2 goes in after the 1. Had the 7 replaced
    // the text, the result would be another.
    EXPECT_EQ("120.000000", StrOf(label->GetText()));
    // Return ends the typing, and only now does the typed number replace the 7 and go out to the
    // receiver.
    Key(XK_Return);
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return receiver->Shown() == 120; })) << receiver->Shown();
}

// The text belongs to a control on the page, and not to the tab control.
TEST_F(DataBindingThreadTest, APageTurnsWhileTheUserTypesOnIt) {
    constexpr Rect kContent = {0, 0, 95, 190}, kText = {10, 10, 30, 110};
    TabControl* const tabs = AddTabPages(sender->panel, GetFloat64TDR(), kContent);
    auto* const text = AddControl<StdString>(sender->panel, kStringClass, GetStringTDR(), kText);
    AddText(text, kTextPart, kText);
    // What moves to the page is the text's owner, not the text itself. It has to leave the pane's
    // list, get the page as its owner and enter the page's list, or the two would disagree about
    // where it belongs.
    EXPECT_TRUE(ObjListRemove(sender->panel->GetPane()->zPlaneList, text->owner));
    text->owner->owner = tabs->PageAt(0);
    EXPECT_EQ(0, ObjListInsert(&tabs->PageAt(0)->zPlaneList, text->owner, ObjList::kAtEnd));
    Bind(Controller(tabs), kSubscribe);
    Bind(Slide(*receiver), kBoth);
    window = sender->Open();
    ASSERT_NO_FATAL_FAILURE(RunConnected());
    ClickAt(50, 20);
    Key(XK_1);
    ASSERT_NE(nullptr, EditedLabel(tabs->heap));
    // The tab control's value is the index of its page, from 0, so 1 turns away from page 0, where
    // the text is.
    double second = 1;
    BindingsOf(receiver->program->vi, BindingKind::kKelvast)[0]->Publish({GetFloat64TDR(), &second});
    ASSERT_TRUE(WindowsFixture::PumpUntil([&] { return sender->InProgram() == second; }));
    // Turning the page ends the typing, because the edited text is no longer in view. The next
    // line checks that what was typed is kept in the control and not lost.
    EXPECT_EQ(nullptr, EditedLabel(tabs->heap));
    EXPECT_EQ("1", StrOf(*static_cast<LStrHandle*>(text->owner->DataPtr(text, 0))));
}

TEST_F(DataBindingThreadTest, AnOlderValueFromTheNetworkReplacesNoNewerOne) {
    StdSlide* const slide = Slide(*sender);
    Bind(slide, kBoth);
    Bind(Slide(*receiver), kBoth);
    ASSERT_NO_FATAL_FAILURE(RunConnected());
    // Publishes from the receiver's side and returns when the value has come to the sender, but
    // pumps no events, so a test can act before the sender's panel has dealt with it.
    const auto comes = [&](double value) {
        BindingsOf(receiver->program->vi, BindingKind::kKelvast)[0]->Publish({GetFloat64TDR(), &value});
        library.Tell("", 0);  // by now the value has come
    };
    const auto expectEverywhere = [&](double value) {
        EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return receiver->Shown() == value; })) << receiver->Shown();
        // Gives a late older value the chance to do harm: without this Pump the sender could be
        // checked before that value is handled.
        WindowsFixture::Pump();
        EXPECT_EQ(value, sender->Shown());
        EXPECT_EQ(value, sender->InProgram());
    };
    // No events are pumped between these two lines, so the 7 has come but still waits when the 3
    // is entered. The 3 is newer and must win on both sides.
    comes(7);
    Enter(slide, 3);
    expectEverywhere(3);

    // The same race, with the program as the source of the newer value instead of the user.
    comes(8);
    WriteInProgram(*sender, 4);
    expectEverywhere(4);

    // While the connection is to come, the user's value waits.
    library.Behave().connects = false;
    // The 9 comes once after the connection and once before it. The bool counts as 0 or 1, so the
    // user's value is 5 in the first round and 6 in the second, and the second can't pass on what
    // the first has left.
    for (const bool comesFirst : {false, true}) {
        DataBinding& binding = *BindingsOf(sender->program->vi, BindingKind::kKelvast)[0];
        // Stopping and starting gives a connection that is still to come. As the library doesn't
        // connect by itself now, it comes exactly when Tell says so below.
        binding.Stop();
        binding.Start();
        Enter(slide, 5 + comesFirst);
        if (comesFirst) comes(9);
        library.Tell(kLevel, kKelvastConnected);
        if (!comesFirst) comes(9);
        expectEverywhere(5 + comesFirst);
    }
}

// A machine may do anything with a value that its user has given up long ago.
TEST_F(DataBindingThreadTest, ARefusedValueIsNotWrittenWithTheNextConnection) {
    StdSlide* const slide = Slide(*sender);
    Bind(slide, kBoth);
    Bind(Slide(*receiver), kBoth);
    ASSERT_NO_FATAL_FAILURE(RunConnected());
    Enter(slide, 3);
    ASSERT_TRUE(WindowsFixture::PumpUntil([&] { return receiver->Shown() == 3; }));
    // From here the library answers each write with this error, so the 5 below is refused.
    library.Behave().writeResult = MakeKelvastHResult(1101);
    Enter(slide, 5);
    // Writes succeed again before the connection returns. If the binding sent the 5 once more, it
    // would get through and the test would see it.
    library.Behave().writeResult = 0;
    for (const uint32_t status : {kKelvastReconnecting, kKelvastConnected}) library.Tell(kLevel, status);
    // The first Pump lets the sender react to the new connection, Tell waits for what that may
    // have sent, and the second Pump brings it to the receiver's panel.
    WindowsFixture::Pump();
    library.Tell("", 0);  // by now a value would have come
    WindowsFixture::Pump();
    EXPECT_EQ(3, receiver->Shown());
}

TEST_F(DataBindingThreadTest, OnlyTheMachineThatRunsAProgramConnectsItsControls) {
    Bind(Slide(*sender), kBoth);
    for (const bool isElsewhere : {true, false}) {
        // An empty pointer stands for no special behaviour, so in the second round the VI runs on
        // this machine.
        auto machine = isElsewhere ? std::make_unique<VirtualTargetExecBehavior>() : nullptr;
        EXPECT_EQ(0, SetTargetExecBehavior(*context->operator->(), std::move(machine)));
        VirtualInstrument& vi = sender->program->vi;
        // No program is started here. The state is only set, and FollowRuns makes the bindings act
        // on it.
        vi.SetExecState(kVIRuns);  // as the other machine tells
        FollowRuns(vi);
        EXPECT_EQ(!isElsewhere, BindingsOf(vi, BindingKind::kKelvast)[0]->HasStarted());
        vi.SetExecState(kVIIsIdle);
        FollowRuns(vi);
        EXPECT_EQ(0, SetTargetExecBehavior(*context->operator->(), nullptr));
    }
}

// Nobody sees the panels. The last value goes out though the program ends with it.
TEST_F(DataBindingThreadTest, ValuesOfProgramsArePublished) {
    Bind(Slide(*sender), kPublish);
    Bind(Slide(*receiver), kSubscribe);
    for (const Station* const one : {sender.get(), receiver.get()}) Run(*one);
    ASSERT_TRUE(WindowsFixture::PumpUntil([&] { return StatusOf(*receiver) == kKelvastConnected; }));
    // The receiver is away while both values are written, so it can't get them as they are
    // published.
    receiver->program->vi.Execution().Abort();
    ASSERT_TRUE(WindowsFixture::PumpUntil([&] { return !Runs(receiver); }));
    WriteInProgram(*sender, 3);
    ASSERT_TRUE(WindowsFixture::PumpUntil([&] { return sender->Shown() == 3; }));
    // Unlike the 3, this value isn't awaited: the program is told to end right after writing it,
    // and it must go out all the same.
    WriteInProgram(*sender, 4.5);
    gEnds = true;
    ASSERT_TRUE(WindowsFixture::PumpUntil([&] { return !Runs(sender); }));
    WindowsFixture::Pump();
    // Without this the receiver's program would end in its first step.
    gEnds = false;
    Run(*receiver);
    // The value was published before this run began, so the new connection has to bring the last
    // one.
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return receiver->InProgram() == 4.5; })) << receiver->InProgram();
    EXPECT_EQ(4.5, receiver->Shown());
}

TEST_F(DataBindingThreadTest, AVIMayGoWhileItsNewsIsOnTheWay) {
    Bind(Slide(*sender), kPublish);
    Bind(Slide(*receiver), kSubscribe);
    Run(*sender);
    Run(*receiver);
    ASSERT_TRUE(WindowsFixture::PumpUntil([&] { return StatusOf(*receiver) == kKelvastConnected; }));
    EndRuns();
    FollowRuns(sender->program->vi);
    // The runs are over, so the bindings are started by hand. This gives connections without a
    // program that would have to end before its VI can go.
    for (const Station* const one : {sender.get(), receiver.get()})
        for (const BindingPtr& binding : BindingsOf(one->program->vi, BindingKind::kKelvast)) binding->Start();
    const double value = 5;
    BindingsOf(sender->program->vi, BindingKind::kKelvast)[0]->Publish({GetFloat64TDR(), const_cast<double*>(&value)});
    library.Tell(kLevel, kKelvastFailed, kHResultFail, "too late");
    // The value and the failure were sent without pumping, so their news may still wait for a VI
    // that no longer exists when Pump handles it.
    receiver.reset();
    WindowsFixture::Pump();
    // Only the sender's connection is left, so the receiver's has gone with its VI.
    EXPECT_EQ(1, library.Function<decltype(VelkasConnections)>("VelkasConnections")());
}

TEST_F(DataBindingThreadTest, ControlsFollowNetworkVariables) {
    const TaggerForTests tagger;
    ASSERT_EQ(0, GetVariableService()->Acquire());
    const auto bind = [](BasicObject* control) {
        EXPECT_EQ(0, BindControl(control, BindingKind::kVBX, "\\\\plc1\\plant\\temp", kBoth, true));
        return control;
    };
    // Returns a condition instead of an answer, so that it can be handed to PumpUntil or, with ()
    // after it, checked at once. It compares the text alone and ignores the status.
    const auto is = [](const Station& station, const char* expected) {
        return [&station, expected] {
            uint32_t status = 0;
            std::string text;
            BindingsOf(station.program->vi, BindingKind::kVBX)[0]->GetStatus(&status, &text);
            return text == expected;
        };
    };
    StdSlide* const slide = Slide(*sender);
    bind(slide);
    StdSlide* const gauge = Slide(*receiver);
    bind(gauge);
    DefineOnPanel(gauge);
    EXPECT_TRUE(is(*receiver, "No status. url:\n\\\\plc1\\plant\\temp")());
    const WindHandle from = sender->Open();
    receiver->Open();
    Run(*sender);
    Run(*receiver);
    ASSERT_TRUE(WindowsFixture::PumpUntil(is(*receiver, "Connected to:\n\\\\plc1\\plant\\temp")));
    ASSERT_TRUE(WindowsFixture::PumpUntil(is(*sender, "Connected to:\n\\\\plc1\\plant\\temp")));
    Drag(from, {85, 60}, {30, 60});
    EXPECT_GT(sender->Shown(), 1);
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return receiver->Shown() == sender->Shown(); })) << receiver->Shown();

    // An alarm makes the control blink if that is wanted.
    PropRequest blinks(GetBooleanTDR());
    *static_cast<uint8_t*>(blinks.value.data) = 1;
    blinks.Write(gauge, {0x633202E});
    EXPECT_EQ(0, blinks.error);
    // With this number the test calls the same entry points as the variable library would, and so
    // can bring about alarms and failures itself.
    const uint32_t binding = tagger.bindingOf("\\\\plc1\\plant\\temp");
    constexpr uint32_t kAlarm = 0x20000000, kBad = 0x2;
    // One call carries both bits: the alarm makes the gauge blink, as was just allowed, and the
    // bad quality shows in the status text.
    EXPECT_EQ(0, OnVBXQualityUpdate(binding, kAlarm | kBad));
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return ObjIsBlinking(gauge); }));
    EXPECT_TRUE(is(*receiver, "Bad Quality for:\n\\\\plc1\\plant\\temp")());
    EXPECT_EQ(0, OnVBXQualityUpdate(binding, 0));
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return !ObjIsBlinking(gauge); }));
    // Bytes that don't make up a value must be refused with an error.
    const uint8_t garbage[] = {9, 0, 0, 0, 1, 2, 3};
    EXPECT_NE(0, OnVBXDataUpdate(binding, garbage, garbage + sizeof garbage));
    constexpr uint32_t kAccessDenied = 0x80070005;
    // The system's code for denied access is shown as the product's own error: 0x44d is 4 * 256 +
    // 4 * 16 + 13 = 1101.
    EXPECT_EQ(0, OnVBXStatusUpdate(binding, kKelvastFailed, kAccessDenied));
    EXPECT_TRUE(WindowsFixture::PumpUntil(is(*receiver, "Error 0x0000044d connecting to:\n\\\\plc1\\plant\\temp")))
        << "error 1101";

    // The library is started once for all that use it, whatever runs.
    const uint32_t starts = tagger.counts().starts;
    EndRuns();
    gEnds = false;
    Run(*sender);
    ASSERT_TRUE(WindowsFixture::PumpUntil(is(*sender, "Connected to:\n\\\\plc1\\plant\\temp")));
    EXPECT_STREQ("Network", zd::variable::VariableManager::Instance().GetVarType("Network")->GetName());
    EXPECT_EQ(starts, tagger.counts().starts);
    EndRuns();
    EXPECT_EQ(0, GetVariableService()->Release());
}

TEST_F(DataBindingThreadTest, OneOfSeveralBindingsChangesDuringARun) {
    constexpr const char kValve[] = "kvtp://plant/valve";
    StdSlide* const slide = Slide(*sender);
    Bind(slide, kPublish);
    // A second binding put straight into the VI, with a uid of its own, so the change below has to
    // pick the right one of two.
    const SavedBinding other = {kLevel, {}, 128 + kPublish, 5, 99};
    ReplaceBinding(sender->program->vi, BindingKind::kKelvast, other.uid, &other);
    Bind(Slide(*receiver), kSubscribe, kValve);
    Run(*sender);
    Run(*receiver);
    ASSERT_TRUE(WindowsFixture::PumpUntil([&] { return StatusOf(*sender) == kKelvastConnected; }));
    // Binds the slide to another url while its program runs. The receiver listens only there, so
    // it gets the 3 only if the new binding connects without a new run.
    Bind(slide, kPublish, kValve);
    *static_cast<double*>(slide->owner->DataPtr(slide, 0)) = 3;
    GiveToProgram(static_cast<FPDCO*>(slide->owner));
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return receiver->Shown() == 3; })) << receiver->Shown();
}

TEST_F(DataBindingThreadTest, ProgramsSeeAndChangeBindings) {
    StdSlide* const slide = Slide(*sender);
    // Strings go in by SetString and other values byte by byte, so the C++ type must be as large
    // as the given one: hence uint8_t{0} for a Boolean.
    const auto write = [&](uint32_t id, const TDImpPtr& type, auto value) {
        PropRequest request(type);
        if constexpr (std::is_convertible_v<decltype(value), std::string>)
            request.value.SetString(value);
        else
            std::memcpy(request.value.data, &value, sizeof value);
        request.Write(slide, {id});
        return request.error;
    };
    const auto number = [&](uint32_t id) {
        PropRequest request(GetInt32TDR());
        request.Read(slide, {id});
        return request.value.GetInt32();
    };
    // The error isn't looked at. A control without such a binding gives an empty text, and the
    // checks below rely on that.
    const auto url = [&](uint32_t id) {
        PropRequest request(GetStringTDR());
        request.Read(slide, {id});
        std::string text;
        request.value.GetString(&text);
        return text;
    };
    EXPECT_EQ(kErrNotBound, write(0x6332015, GetStringTDR(), "kvtp://a/b"));
    EXPECT_EQ("", url(0x6332015));
    EXPECT_EQ(kErrMissingParameter, BindControl(slide, BindingKind::kKelvast, "", 1, true));
    // A part of a control can't be bound, only the control itself.
    EXPECT_EQ(kErrControlKind, BindControl(FindPart(slide, kThumbPart), BindingKind::kKelvast, kLevel, 1, true));
    Bind(slide, kPublish);
    EXPECT_EQ(0, write(0x6332015, GetStringTDR(), "kvtp://a/b"));
    EXPECT_EQ("kvtp://a/b", url(0x6332015));
    // Access goes from 1 to 3, so 4 is refused, and the next line checks that the old value has
    // stayed.
    EXPECT_EQ(kErrBadArg, write(0x6332016, GetInt32TDR(), 4));
    EXPECT_EQ(1, number(0x6332016));
    EXPECT_EQ(0, write(0x6332016, GetInt32TDR(), 3));
    EXPECT_EQ(3, number(0x6332016));
    EXPECT_EQ(0, write(0x6332017, GetBooleanTDR(), uint8_t{0}));
    EXPECT_FALSE(BindingsOf(sender->program->vi, BindingKind::kKelvast)[0]->IsEnabled());
    ASSERT_EQ(0, BeginTransaction(&sender->program->vi, 55, nullptr, kSingle));
    EXPECT_EQ(0, write(0x6332015, GetStringTDR(), "kvtp://c/d"));
    EXPECT_EQ(0, write(0x6332015, GetStringTDR(), "kvtp://c/d"));
    EndTransaction(&sender->program->vi);
    EXPECT_EQ(0, UndoRedo(&sender->program->vi, kUndo));
    EXPECT_EQ("kvtp://a/b", url(0x6332015));
    EXPECT_EQ(0, UndoRedo(&sender->program->vi, kRedo));
    EXPECT_EQ("kvtp://c/d", url(0x6332015));

    // A control has one binding at most.
    EXPECT_EQ(0, BindControl(slide, BindingKind::kVBX, "\\\\plc1\\plant\\temp", 2, true));
    // Binding to a variable has removed the url binding, so the old property is empty while the
    // one for variables gives the new path.
    EXPECT_EQ("", url(0x6332015));
    EXPECT_EQ("\\\\plc1\\plant\\temp", url(0x6332028));
    EXPECT_EQ(1, number(0x633202D));
    EXPECT_EQ(0, write(0x633202E, GetBooleanTDR(), uint8_t{1}));
    // Still the 2 given when the control was bound: changing the blinking must not touch the
    // access.
    EXPECT_EQ(2, number(0x6332029));
    EXPECT_EQ(0, UnbindControl(slide, BindingKind::kVBX));
    EXPECT_EQ(kErrNotBound, UnbindControl(slide, BindingKind::kVBX));
}

}  // namespace
