/*
 * Puts a DIdereda on a real panel and plays the VIs of its library with diagrams written here, to
 * see when they are called and what becomes of their answers. A new value, size or event leads to
 * a call of the facade, whose answer may go back into the control's data. The diagrams leave what
 * they saw in atomics, and the tests pump the main loop until these change. A test loads the
 * library, ties the control to it and opens the panel, in varying order. The last two tests only
 * load controls from bytes.
 */
#include "heapobjs/Above.h"
#include "vicontrols/DIdereda.h"

#include <X11/keysym.h>

#include "AppTexts.h"
#include "TempFolder.h"
#include "Texts.h"
#include "abilities/AbilityTypes.h"
#include "abilities/InterfaceLinkObj.h"
#include "actions/RunningPanel.h"
#include "controls/Refnum.h"
#include "events/Above.h"
#include "execsys/UIThreadCall.h"
#include "heapobjs/Cosmetic.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/HeapLoad.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/PropCall.h"
#include "libraries/LibraryLoading.h"
#include "linker/HeapLinkRefs.h"
#include "linker/SavedLinks.h"
#include "linker/VILinkObj.h"
#include "menus/Menus.h"
#include "mgcore/ResFiles.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/StringUtils.h"
#include "objmgr/ObjectManager.h"
#include "panel/PanelEvents.h"
#include "panel/PanelOpening.h"
#include "panelmenus/MenuDefinitions.h"
#include "panelmenus/MenuRefs.h"
#include "panelmenus/RunTimeMenus.h"
#include "panes/Pane.h"
#include "protocols/PanelViewer.h"
#include "protocols/ServedVIs.h"
#include "qxrt/Resources.h"
#include "saveload/HeapStream.h"
#include "server/CalledVIs.h"
#include "tdcore/NamedTypes.h"
#include "tdcore/QXData.h"
#include "tdcore/QxVariant.h"
#include "tdcore/TDQXObjOMId.h"
#include "tdcore/TDRefnumImp.h"
#include "typedesc/Table.h"
#include "vi/VIDisposal.h"
#include "vi/VIFactory.h"
#include "vi/VIState.h"
#include "vicontrols/XCtlInstance.h"
#include "windows/MainLoop.h"

namespace {

// The diagrams write these on other threads while the test reads them as it pumps, hence the
// atomics. gSeen and gState hold the value and the state that the facade was last given.
std::atomic<int32_t> gCalls, gSeen, gState;
std::atomic<uint32_t> gQueue;  // of which each call takes one event

// There are two places because one test lets the facades of two controls wait at the same time.
std::atomic<const VirtualInstrument*> gPatient[2];  // the facades that wait for their users
std::atomic<bool> gWaits[2];

// The facade of a knob that goes up to 10. Its state counts the calls.
int64_t UpTo10(DSHeader* program, QE*, int64_t state) {
    // While gPatient names this facade, it reports in gWaits that it was called and gives up its
    // turn before it touches its terminals, so gCalls and gSeen stay as they were. Once the test
    // has cleared gPatient, the next turn goes on to the end with the value that the call was
    // given.
    for (int i = 0; i < 2; i++) {
        if (program->vi != gPatient[i]) continue;
        gWaits[i] = true;
        ThSleep(1);
        return -state;  // gives control back
    }
    struct Action {
        uint8_t state, data;
        UHandle name;
    };
    // The numbers are places in the list of terminals that SetUp hands over: 0 to 2 go in, 3 to 5
    // come out.
    const int32_t value = gSeen = Param<int32_t>(program, 1);
    gState = Param<int32_t>(program, 0);
    Param<int32_t>(program, 3) = gState + 1;
    Param<int32_t>(program, 4) = std::min(value, 10);
    // The first part says that the state has changed, the second that the data has. 25 gives 10
    // and true, so the control takes the 10; 7 gives 7 and false.
    Param<Action>(program, 5) = {1, value > 10, nullptr};
    EventQueue* const queue = gQueue ? FindEventQueue(gQueue) : nullptr;
    // Takes one event at most, so four events that wait need four calls.
    if (queue && queue->Look(true).data) queue->Done();
    // Counted last, so that a test which sees the new count also finds gSeen and gState of the
    // same call.
    gCalls++;
    return kEndOfDiagram;
}

std::atomic<int32_t> gVersion;                         // the first two numbers
int64_t BeginAt100(DSHeader* program, QE*, int64_t) {  // or where it was saved
    const QXDataPtr version{GetAbilityTDR("entry 916"), &Param<uint8_t>(program, 0)};
    // Puts two numbers into one: 1 and 2 give 102.
    gVersion = 100 * version.Element(0).GetInt32() + version.Element(1).GetInt32();
    const QxVariant* const saved = Param<QxVariant*>(program, 1);
    int32_t& state = Param<int32_t>(program, 3);
    // The order matters, since a null pointer must not be asked whether it is empty. Null, an
    // empty variant and one that can't be read as a number all lead to 100.
    if (!saved || saved->IsEmpty() || saved->GetContents(&state, GetInt32TDR())) state = 100;
    return kEndOfDiagram;
}

std::atomic<int32_t> gLast;
std::atomic<XCtlInterfaceLinkObj*> gGoes{nullptr};  // while it is told that a control ends
int64_t NoteLast(DSHeader* program, QE*, int64_t) {
    // The exchange empties gGoes, so the library is removed once, however often this diagram is
    // called.
    if (XCtlInterfaceLinkObj* const library = gGoes.exchange(nullptr)) {
        // The library is handled on the UI thread, so the diagram has the removal done there and
        // waits for it. gLast is written afterwards, so whoever sees it change knows that the
        // library has gone.
        EXPECT_EQ(0, CallOnUIThread([library] {
                      library->Remove();
                      return kErrNone;
                  }));
    }
    gLast = Param<int32_t>(program, 0);
    return kEndOfDiagram;
}

class DIderedaThreadTest : public PanelProgramsTest {
protected:
    void SetUp() override {
        // A failed ASSERT in the base leaves only the base's own SetUp. Without this check the
        // lines below would work on a half-made fixture.
        ASSERT_NO_FATAL_FAILURE(PanelProgramsTest::SetUp());
        ASSERT_EQ(0, InitCleanupProcManager());
        gCalls = gSeen = 0;
        context = std::make_unique<TestContext>();
        for (auto& [type, file] : types) {
            type.reset(CreateVI(kControlVI, Id(file), nullptr));
            type->Settings().conPaneType = GetInt32TDR();
            MgErr err;
            // The link object lets the library find the type in memory by its identity.
            CreateVILinkObj(&err, *type, kControlLink, type->Identity(), nullptr);
        }
        const TDImpPtr number = GetInt32TDR();
        // With viCallsRunInClones a control gets a clone of the facade, and facade->vi stays the
        // master. Tests reach the clone by SubPanelGetVI, and ask the master whether anything
        // still runs.
        facade = std::make_unique<CalledVI>(
            UpTo10, *context, viCallsRunInClones, "Knob.qxxc:Facade.vit",
            std::vector<Terminal>{{Named(number, "Display State In"), false},
                                  {Named(number, "Data In"), false},
                                  {Named(GetAbilityTDR("entry 457"), "Container State"), false},
                                  {Named(number, "Display State Out"), true},
                                  {Named(number, "Data Out"), true},
                                  {Named(GetAbilityTDR("entry 474"), "Action"), true}});
        // A Rect is top, left, bottom, right, so the facade is 40 high and 60 wide. Its panel gets
        // one control for each of its terminals.
        SuperCluster* const its = MakeFullPanel(facade->vi, {0, 0, 40, 60});
        for (const TDImpPtr& type : facade->vi.Settings().conPaneType.AsMultiContainer()->Elts())
            AddControl<DDO>(its, kDDOClass, type, {});
        init = std::make_unique<CalledVI>(
            BeginAt100, *context, VIFlags(), "Knob.qxxc:Init.vit",
            std::vector<Terminal>{{Named(GetAbilityTDR("entry 916"), "Previous Version"), false},
                                  {Named(GetVariantTDR(), "Previous State"), false},
                                  {Named(GetAbilityTDR("entry 457"), "Container State"), false},
                                  {Named(number, "Current State"), true}});
        uninit = std::make_unique<CalledVI>(
            NoteLast, *context, VIFlags(), "Knob.qxxc:UnInit.vit",
            std::vector<Terminal>{{Named(number, "Display State"), false},
                                  {Named(GetAbilityTDR("entry 457"), "Container State"), false}});
        vi.reset(CreateVI(kStandardVI, LinkId("User.vi", *context), nullptr));
        vi->Settings().savedVersion = kRunningVersion;
        panel = MakeFullPanel(*vi);
        // The control is 50 high and 80 wide, and its content part lies 3 inside the frame on each
        // side. Sizes in the tests are reckoned from these numbers.
        control = AddControl<DIdereda>(panel, kDIderedaClass, number, {10, 10, 60, 90});
        AddPart<Cosmetic>(control, kCosmeticClass, kFramePart, {10, 10, 60, 90});
        AddPart<Cosmetic>(control, kCosmeticClass, kContentPart, {13, 13, 57, 87});
    }
    void TearDown() override {
        // The panel goes first, so that its control ends while the library and its VIs are still
        // there. The loop then runs until neither facade nor init is in use, since a diagram that
        // still ran would lose the VI under it.
        vi.reset();
        WindowsFixture::PumpUntil([&] { return !IsVIInUse(facade->vi) && !IsVIInUse(init->vi); });
        WindowsFixture::Pump();
        gPatient[0] = gPatient[1] = nullptr;
        // Tests that have removed the library themselves leave null here.
        if (library) library->Remove();
        facade.reset();
        init.reset();
        uninit.reset();
        for (auto& [type, file] : types) {
            if (type) RemoveLinkObjsOf(*type);
            type.reset();
        }
        context.reset();
        DisposeCleanupProcManager();
        PanelProgramsTest::TearDown();
    }
    LinkIdentity Id(const char* file) const { return LinkId((std::string("Knob.qxxc:") + file).c_str(), *context); }
    void LoadLibrary(const std::string& more = {}) {
        std::string text = "<?xml version='1.0' encoding='UTF-8'?>\n<DIdereda QXVersion=\"22308000\">\n";
        // The names are those of the VIs that SetUp has made; Data and State end in .ctt, the
        // others in .vit. No files are written for them, so the library has to find them in
        // memory.
        for (const char* const role : {"Data", "State", "Facade", "Init", "UnInit"}) {
            const std::string file = role + std::string(*role == 'D' || *role == 'S' ? ".ctt" : ".vit");
            text += "<Item Name=\"" + file + "\" Type=\"Ability VI\" URL=\"../" + file +
                    "\"><Property Name=\"ZD.XItem.Name\" Type=\"Str\">" + role + "</Property></Item>\n";
        }
        folder.Write("Knob.qxxc", text + more + "</DIdereda>");
        const LinkIdentity identity = LinkId("Knob.qxxc", *context, (folder / "Knob.qxxc").c_str());
        LoadState load(identity, kLoadSearchesNot);
        MgErr err;
        library = AsXCtlLibrary(LoadQXLibraryFile(&err, identity, load));
        ASSERT_EQ(0, err);
        ASSERT_TRUE(library);
        // No control uses the library yet, and the fixture has just a plain pointer to it, so it
        // must not be given up.
        library->SetPurgeability(false);
        ASSERT_FALSE(library->IsBroken());
        ASSERT_EQ(&facade->vi, library->GetAbilityVI(kXCtlFacade));
    }
    // As the panel's file says it.
    void LinkControl() {
        // Writes the link in its saved form and reads it back. It names the file of the library
        // and, by its uid, the control, and reading it is enough to give the control its instance.
        // Other tests take the shorter way over SetLibrary.
        MgErr err;
        LinkObj* const links = CreateHeapLinkObj(&err, *vi, kPanelLink, vi->Identity(), nullptr);
        ASSERT_EQ(0, err);
        SavedLinks saved(1);
        saved.Add("XCXI", "Knob.qxxc", 0, {}, (folder / "Knob.qxxc").c_str());
        for (const uint32_t word : {1u, control->uid}) saved.writer.WriteUInt32(word);
        for (int i = 0; i < 4; i++) saved.writer.WriteUInt16(1);
        saved.writer.WriteUInt32(0);
        EXPECT_EQ(0, saved.Read(*links));
        EXPECT_TRUE(control->instance);
    }
    void Open() {
        ASSERT_TRUE(OpenFrontPanel(vi.get(), true));
        WindowsFixture::Pump();
    }
    bool HasCalled() const {  // the facade, for the first time
        // The count goes up within the diagram, before the control has dealt with the answer, so
        // the call has to be over as well before a test goes on.
        return WindowsFixture::PumpUntil([&] { return gCalls == 1 && !control->instance->running; });
    }
    // Makes the facade wait for its user.
    void Wait() { Wait(control, 0); }
    void Wait(DIdereda* its, int number, int32_t value = 7) {
        // Cleared before the value is sent, because the facade may reach its waiting place at
        // once. The value is what starts the call.
        gWaits[number] = false;
        gPatient[number] = SubPanelGetVI(its);
        its->TakeValue(GetInt32TDR(), &value);
        ASSERT_TRUE(WindowsFixture::PumpUntil([number] { return gWaits[number].load(); }));
    }
    // As a program that reads a property, which the library doesn't have.
    MgErr Ask(DIdereda* asked, const VirtualInstrument* program) {
        AsyncRef* pending = nullptr;
        std::string text;
        // -1 means that there is no answer yet. If AskLibrary sets pending, the answer comes later
        // through the callback, which has no captures, so the address of the member travels in
        // userData. The callback also releases the reference.
        answer = -1;
        const MgErr err = asked->AskLibrary(program, 0x80000000, &property, 1, false, &pending, &text);
        if (!pending) return err;
        pending->userData = &answer;
        pending->callback = [](AsyncRef* its, void* result) {
            *static_cast<MgErr*>(result) = its->error;
            its->Release();
        };
        return err;
    }
    // Reads the data in the control's owner, so it tells what the panel holds and not what the
    // facade shows.
    int32_t Value() const { return *static_cast<const int32_t*>(control->owner->DataPtr(control, 0)); }
    void Enter(int32_t value) { control->TakeValue(GetInt32TDR(), &value); }

    OpenTable table;
    TempFolder folder;
    std::unique_ptr<TestContext> context;
    std::pair<std::unique_ptr<VirtualInstrument>, const char*> types[2] = {{nullptr, "Data.ctt"},
                                                                           {nullptr, "State.ctt"}};
    std::unique_ptr<CalledVI> facade, init, uninit;
    XCtlInterfaceLinkObj* library = nullptr;
    std::unique_ptr<VirtualInstrument> vi;
    SuperCluster* panel = nullptr;
    DIdereda* control = nullptr;
    PropEntry property;
    MgErr answer = -1;
};

TEST_F(DIderedaThreadTest, TheFacadeShowsAndDecidesWhatTheValueIs) {
    ASSERT_NO_FATAL_FAILURE(LoadLibrary());
    ASSERT_NO_FATAL_FAILURE(LinkControl());
    Open();
    ASSERT_TRUE(HasCalled());
    const VirtualInstrument* const shown = SubPanelGetVI(control);
    ASSERT_TRUE(shown);
    EXPECT_NE(&facade->vi, shown) << "each control has its own";
    EXPECT_EQ(control, HeapGetHost(shown->GetFPHeap()));

    // Init has begun the state at 100, which the first call of the facade was given and raised to
    // 101.
    EXPECT_EQ(100, gState);

    Enter(7);
    ASSERT_TRUE(WindowsFixture::PumpUntil([] { return gSeen == 7; }));
    EXPECT_EQ(101, gState);
    Enter(25);
    // The facade was given 25 and answers 10, with the mark that the data has changed.
    ASSERT_TRUE(WindowsFixture::PumpUntil([&] { return Value() == 10; }));
    const int32_t calls = gCalls;
    WindowsFixture::Pump();
    EXPECT_EQ(calls, gCalls) << "its own answer is no news";
    const int32_t wider = calls + 1;
    uint32_t queue = 0;  // of the facade's program
    ASSERT_EQ(0, AllocEventQueue(0, &queue));
    const EventRegistration sizes{queue, InterfaceEvent(EventsOfPanel(shown->GetFPHeap()), kPanelResizeEvent), true};
    ASSERT_EQ(0, ChangeEventRegistrations({&sizes, 1}));
    // The height grows from 50 to 60 and the width from 80 to 110. This has to bring one call of
    // the facade and an event in the queue that stands for its program.
    const Rect larger = {10, 10, 70, 120};
    control->Size(&larger, 0);
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return gCalls == wider; }));
    const auto* const sized = static_cast<const PanelSizedD*>(FindEventQueue(queue)->Look(false).data);
    ASSERT_TRUE(sized);
    EXPECT_EQ(kPanelResizeEvent, sized->type);
    DestroyEventQueue(queue);
    // Going from running to idle is the end of a run, and the facade is told of it by one more
    // call.
    vi->SetExecState(kVIRuns);
    vi->Execution().SetVIIdle();
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return gCalls == wider + 1; })) << "a run has ended";
}

TEST_F(DIderedaThreadTest, ItsFacadeKeepsItsLeastSizeInASmallWindow) {
    // The least height is 30 and the least width 40.
    HeapExtension(facade->vi.GetFPHeap())->minPanelSize = {30, 40};
    ASSERT_NO_FATAL_FAILURE(LoadLibrary());
    ASSERT_NO_FATAL_FAILURE(LinkControl());
    Part* const content = FindPart(control, kContentPart);
    content->masterPart = kFramePart;
    // With these four flags the content follows the frame on each side, so the facade would shrink
    // along with the control.
    content->howGrow = kStretchLeft | kStretchRight | kStretchTop | kStretchBottom;
    Pane* const pane = panel->GetPane();
    pane->paneFlags |= Pane::kKeepsTop | Pane::kKeepsLeft;
    pane->growObj = control;
    Open();
    ASSERT_TRUE(HasCalled());
    XSizeHints limits = {};
    long supplied;
    ASSERT_TRUE(XGetWMNormalHints(gDisplay, WGetXWindow(HeapGetWindow(vi->GetFPHeap())), &limits, &supplied));
    // The control's 80 may shrink to the facade's 40 with 3 on both sides, which is 46, so the
    // width of 200 may fall to 166. In height this is 100 - 50 + 36 = 86.
    EXPECT_EQ(200 - 80 + 46, limits.min_width);
    EXPECT_EQ(100 - 50 + 36, limits.min_height);
    const Rect small = {0, 0, 20, 40};  // no window manager need heed the limits
    pane->Size(&small, 0);
    const Rect shown = HeapExtension(SubPanelGetVIHeap(control))->pBounds;
    // The pane is now 20 high, less than the facade's least height, and the facade must not follow
    // it.
    EXPECT_EQ(30, RectHeight(&shown));
    EXPECT_EQ(40, RectWidth(&shown));
}

TEST_F(DIderedaThreadTest, ItsFacadeHearsOfValuesThatComeWhileItsWindowIsHidden) {
    ASSERT_NO_FATAL_FAILURE(LoadLibrary());
    ASSERT_NO_FATAL_FAILURE(LinkControl());
    Open();
    ASSERT_TRUE(HasCalled());
    WHide(HeapGetWindow(vi->GetFPHeap()));
    void* const value = control->owner->DataPtr(control, 0);
    *static_cast<int32_t*>(value) = 7;
    // The value is written straight into the data and then shown, without TakeValue. Nothing needs
    // drawing in a hidden window, but the facade must be called all the same.
    oDisplayVal(control->owner, nullptr, value, 0);
    EXPECT_TRUE(WindowsFixture::PumpUntil([] { return gSeen == 7; }));
}

// What the user does with the mouse may be all that there is: nothing in the facade changes by it.
TEST_F(DIderedaThreadTest, ItsFacadeIsCalledForTheEventsThatItWaitsFor) {
    ASSERT_NO_FATAL_FAILURE(LoadLibrary());
    ASSERT_NO_FATAL_FAILURE(LinkControl());
    Open();
    ASSERT_TRUE(HasCalled());
    uint32_t queue = 0;  // of the facade's program
    ASSERT_EQ(0, AllocEventQueue(0, &queue));
    const EventSource shown = EventsOfPanel(SubPanelGetVI(control)->GetFPHeap());
    // The mouse down is a question, and the panel waits for its answer. If nobody called the
    // facade, the question would stay in the queue and the user could do nothing more.
    const EventRegistration registrations[] = {{queue, InterfaceEvent(shown, kMouseMoveEvent), true},
                                               {queue, InterfaceEvent(shown, kMouseDownQuestion), true, 0, true}};
    ASSERT_EQ(0, ChangeEventRegistrations(registrations));
    vi->SetExecState(kVIRuns);
    const WindHandle window = HeapGetWindow(vi->GetFPHeap());
    int32_t calls = gCalls;
    WEvent move = {};
    move.what = weMouseMove;
    move.window = window;
    // A Point has the vertical first: 30 down and 50 across is the same spot that Click gets as
    // 50, 30 further down, inside the content part.
    move.input.where = {30, 50};
    WSendEvent(&move);
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return gCalls > calls; }));
    while (FindEventQueue(queue)->Look(true).data) FindEventQueue(queue)->Done();

    // Calls that are still on their way end here, so that a change of the count taken next is due
    // to the click.
    WindowsFixture::Pump();
    calls = gCalls;
    Click(window, 50, 30);
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return gCalls > calls; })) << "and the panel would stay locked";
    while (FindEventQueue(queue)->Look(true).data) FindEventQueue(queue)->Done(false, true);
    WindowsFixture::Pump();
    vi->SetExecState(kVIIsIdle);
    DestroyEventQueue(queue);
}

TEST_F(DIderedaThreadTest, ItsFacadeIsCalledUntilItHasTakenAllEvents) {
    ASSERT_NO_FATAL_FAILURE(LoadLibrary());
    ASSERT_NO_FATAL_FAILURE(LinkControl());
    Open();
    ASSERT_TRUE(HasCalled());
    uint32_t queue = 0;
    ASSERT_EQ(0, AllocEventQueue(0, &queue));
    const EventSource shown = EventsOfPanel(SubPanelGetVI(control)->GetFPHeap());
    const EventRegistration registrations[] = {{queue, InterfaceEvent(shown, kMouseMoveEvent), true},
                                               {queue, InterfaceEvent(shown, kFacadeDataChangeEvent), true}};
    ASSERT_EQ(0, ChangeEventRegistrations(registrations));
    // From now on UpTo10 takes one event from this queue in each call.
    gQueue = queue;
    // Opening has brought one call, and the four events take one each: 1 + 4 = 5.
    for (int16_t i = 0; i < 4; i++) EXPECT_TRUE(RaiseEvent<MouseMoveD>(shown, kMouseMoveEvent, Point{i, i}));
    EXPECT_TRUE(WindowsFixture::PumpUntil([] { return gCalls == 5; }));
    EXPECT_FALSE(FindEventQueue(queue)->Look(false).data);
    WindowsFixture::Pump();
    // An empty queue must not lead to another call, or the facade would be called without end.
    EXPECT_EQ(5, gCalls);
    Enter(3);
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return gSeen == 3 && !control->instance->running; }));
    WindowsFixture::Pump();
    // The new value also raises a data change event, which this queue is registered for. The call
    // that shows the value takes the event too, so both together cost one call, 5 + 1 = 6.
    EXPECT_EQ(6, gCalls);
    gQueue = 0;
    DestroyEventQueue(queue);
}

// Its facade's program has put the item there.
TEST_F(DIderedaThreadTest, ItTellsOfItemsThatAreChosenInItsFacade) {
    const AppTexts texts;
    ShutDownQXMenuMgr();  // other tests have menus without texts
    ASSERT_NO_FATAL_FAILURE(LoadLibrary());
    ASSERT_NO_FATAL_FAILURE(LinkControl());
    Open();
    ASSERT_TRUE(HasCalled());
    uint32_t ofFacade = 0, ofPanel = 0;
    ASSERT_EQ(0, AllocEventQueue(0, &ofFacade));
    ASSERT_EQ(0, AllocEventQueue(0, &ofPanel));
    const EventSource shown = EventsOfPanel(SubPanelGetVI(control)->GetFPHeap());
    // The question about the menu goes to the facade's queue first and, when that has answered, to
    // the panel's. The choice is then told to the panel's queue as an event of the control.
    const EventRegistration registrations[] = {
        {ofFacade, InterfaceEvent(shown, kShortcutMenuActivationQuestion), true},
        {ofPanel, InterfaceEvent(EventsOfPanel(vi->GetFPHeap()), kShortcutMenuActivationQuestion), true},
        {ofPanel, InterfaceEvent(EventsOfControl(control), kAppShortcutMenuSelectionEvent), true}};
    ASSERT_EQ(0, ChangeEventRegistrations(registrations));
    // Pumps until the queue has an event and begins to handle it, so the caller has to end it with
    // Done. The result is null if none comes in time.
    const auto next = [](uint32_t queue) {
        const EventD* event = nullptr;
        WindowsFixture::PumpUntil([&] { return (event = FindEventQueue(queue)->Look(true).data) != nullptr; });
        return event;
    };
    const WindHandle window = HeapGetWindow(vi->GetFPHeap());
    vi->SetExecState(kVIRuns);
    Click(window, 50, 30, 3);
    const auto* const asked = static_cast<const PopUpActivationD*>(next(ofFacade));
    ASSERT_TRUE(asked);
    MenuRef* const menu = ResolveMenuRef(asked->menu);
    ASSERT_TRUE(menu);
    MenuTags tags(menu->GetMenu(true));
    ProgramMenuItem item = {0, "Start again", "START", kItemEnabled};
    // Place 0 puts the item before all others, where the Home key will find it.
    int32_t behind = 0;
    EXPECT_EQ(0, menu->Insert(menu->GetMenu(true), &tags, &item, &behind));
    const auto choose = [](uint64_t its, uint64_t, uint64_t, uint64_t) {
        for (const KeySym key : {XK_Home, XK_Return}) SendKey(reinterpret_cast<WindHandle>(its), key);
    };
    // The open menu will hold up the test, so the keys are posted beforehand, and the last
    // function keeps them back while no menu is open. Home goes to the first item and Return
    // chooses it.
    PostUserProcEvent(choose, reinterpret_cast<uint64_t>(window), 0, 0, 0, false,
                      [](uint64_t, uint64_t, uint64_t, uint64_t) { return !IsMenuTracked(); });
    // The panel's program is asked only after this answer.
    FindEventQueue(ofFacade)->Done(false, true);
    const EventD* const askedNext = next(ofPanel);
    ASSERT_TRUE(askedNext && askedNext->type == kShortcutMenuActivationQuestion);
    FindEventQueue(ofPanel)->Done(false, true);
    const auto* const told = static_cast<const PopUpSelectedD*>(next(ofPanel));
    ASSERT_TRUE(told);
    EXPECT_EQ("START", StrOf(told->tag.Get()));
    FindEventQueue(ofPanel)->Done();  // it would outlive the memory that it has
    vi->SetExecState(kVIIsIdle);
    FindEventQueue(ofPanel)->Done();  // an event that is still handled stays, and would outlive the memory manager
    DestroyEventQueue(ofPanel);
    DestroyEventQueue(ofFacade);
    CleanUpRTMenus();
    ShutDownQXMenuMgr();
}

// Wherever in its facade the click was.
TEST_F(DIderedaThreadTest, ItsShortcutMenuIsThatOfAControl) {
    const AppTexts texts;
    ShutDownQXMenuMgr();  // other tests have menus without texts
    ASSERT_NO_FATAL_FAILURE(LoadLibrary());
    ASSERT_NO_FATAL_FAILURE(LinkControl());
    facade->vi.windowFlags |= kNoShortcutMenus;  // of what it is made of
    Open();
    // The first item of the menu sets the control back to 0, so it needs another value before;
    // otherwise the check below would hold without any choice.
    Enter(7);
    ASSERT_TRUE(WindowsFixture::PumpUntil([] { return gSeen == 7; }));
    const WindHandle window = HeapGetWindow(vi->GetFPHeap());
    vi->SetExecState(kVIRuns);
    const auto reinitialize = [](uint64_t its, uint64_t, uint64_t, uint64_t) {
        for (const KeySym key : {XK_Home, XK_Return}) SendKey(reinterpret_cast<WindHandle>(its), key);
    };
    // Posted before the click, because the test doesn't go on while the menu is open.
    PostUserProcEvent(reinitialize, reinterpret_cast<uint64_t>(window), 0, 0, 0, false,
                      [](uint64_t, uint64_t, uint64_t, uint64_t) { return !IsMenuTracked(); });
    Click(window, 50, 30, 3);
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return Value() == 0 && gSeen == 0; }));
    vi->SetExecState(kVIIsIdle);
    CleanUpRTMenus();
    ShutDownQXMenuMgr();
}

TEST_F(DIderedaThreadTest, ItWorksOnAPanelInASubPanel) {
    ASSERT_NO_FATAL_FAILURE(LoadLibrary());
    control->SetLibrary(library);
    // The fixture owns vi, so the sub panel must not dispose of it when it lets it go.
    SetPurgeability(*vi, false);
    const std::unique_ptr<VirtualInstrument> outer(CreateVI(kStandardVI, LinkId("Outer.vi", *context), nullptr));
    const Rect place = {0, 0, 90, 180};
    auto* const group = AddToPane<Grouper>(MakeFullPanel(*outer)->GetPane(), kGrouperClass, place);
    auto* const subPanel = AddPart<StdSubPanel>(group, kSubPanelClass, 0, place);
    AddPart<Cosmetic>(subPanel, kCosmeticClass, kContentPart, place);
    ASSERT_TRUE(OpenFrontPanel(outer.get(), true));
    WindowsFixture::Pump();
    // The panel of vi has no window of its own. Being shown in outer has to be enough for the
    // facade to be called.
    EXPECT_EQ(0, subPanel->Insert(*vi));
    EXPECT_TRUE(WindowsFixture::PumpUntil([] { return gCalls == 1; }));
    // The facade sits in the control, the control on vi and vi in outer, and they all share the
    // window of outer.
    EXPECT_EQ(HeapGetWindow(outer->GetFPHeap()), HeapGetWindow(SubPanelGetVIHeap(control)));
    subPanel->Remove();
    WindowsFixture::Pump();
}

TEST_F(DIderedaThreadTest, ItLooksAsItWasSaved) {
    ASSERT_NO_FATAL_FAILURE(LoadLibrary());
    QxVariant look;
    const int32_t state = 55;
    // The look is saved as a flattened variant in a string. This one holds 55, which BeginAt100
    // reads back instead of starting at 100.
    ASSERT_EQ(0, look.SetContents(&state, GetInt32TDR()));
    HandleOutputBuf out{64};
    QXDataWriter writer(&out, kRunningVersion, GetSwappingEndianizer());
    QxVariantFlattenInternal(&look, writer);
    const AutoDSHandle<> flat(out.ReleaseHandle(true));
    ASSERT_EQ(0, LStrFromPtr(&control->xCtlState, int32_t(DSGetHandleSize(flat.Get())), *flat));
    // Set before the control meets its library. Init must be given the version saved with the
    // control, 1 and 2, which makes 102; the library's own would give 700 or more.
    control->savedVersion[1] = 2;
    library->version[0] = 7;
    control->SetLibrary(library);
    Open();
    ASSERT_TRUE(HasCalled());
    EXPECT_EQ(55, gState);
    EXPECT_EQ(102, gVersion) << "the library may have to convert what it saved then";
}

TEST_F(DIderedaThreadTest, ItsLibraryMayGoWhileItIsToldOfTheEnd) {
    ASSERT_NO_FATAL_FAILURE(LoadLibrary());
    control->SetLibrary(library);
    Open();
    ASSERT_TRUE(HasCalled());
    // States begin at 100 and grow, so anything but 0 shows that the library's last diagram has
    // run.
    gLast = 0;
    // The pointer goes over to NoteLast, and the null that is left tells TearDown not to remove
    // the library again.
    gGoes = std::exchange(library, nullptr);
    control->SetLibrary(nullptr);
    EXPECT_TRUE(WindowsFixture::PumpUntil([] { return gLast != 0; }));
    WindowsFixture::Pump();
}

// Its limit is the control's state.
std::atomic<uint32_t> gAsksItself{0};
std::atomic<bool> gIsSilent{false}, gIsAsked{false};  // the device that it asks for that
int64_t ReadLimit(DSHeader* program, QE*, int64_t state) {
    // Plays a device that doesn't answer: the read stays unfinished, turn after turn, while the
    // flag is set.
    if (gIsSilent) {
        gIsAsked = true;
        ThSleep(1);
        return -state;
    }
    // The refnum is that of the control being read. It can't answer before this diagram ends, and
    // the diagram waits for the answer, so the control has to refuse at once with 1000. The
    // exchange makes this happen a single time.
    if (const uint32_t refnum = gAsksItself.exchange(0)) {
        EXPECT_EQ(1000, CallOnUIThread([&]() -> MgErr {
                      const Held<QXObjRef> ref = ResolveQXObjRef(refnum);
                      int32_t limit = 0;
                      PropEntry entry;
                      entry.id = 0x80000000;
                      entry.flags = PropEntry::kRead;
                      entry.type = GetInt32TDR();
                      entry.data = &limit;
                      AsyncRef* pending = nullptr;
                      VectorRequest request;
                      request.program = program->vi;
                      request.pending = &pending;
                      request.entries = &entry;
                      request.count = 1;
                      const MgErr err = ref->owner->ObjAttrVector(*ref, request);
                      // An error may come as the result or within the request, and either will do.
                      return err ? err : request.error;
                  }))
            << "it waits for this answer already";
    }
    // The value and the new state are both the state that came in, so a read changes nothing.
    Param<int32_t>(program, 2) = Param<int32_t>(program, 3) = Param<int32_t>(program, 0);
    return kEndOfDiagram;
}
// Written straight into the memory of a terminal, so its fields must lie as those of the type
// "error IO" do.
struct ErrorCluster {
    uint8_t status;
    int32_t code;
    LStrHandle source;
};
int64_t WriteLimit(DSHeader* program, QE*, int64_t) {
    // The value is terminal 5, since the void terminal in the list keeps place 2. A negative limit
    // gives the error 5000 and is written as the new state nonetheless.
    const int32_t limit = Param<int32_t>(program, 5);
    Param<int32_t>(program, 3) = limit;
    Param<ErrorCluster>(program, 4) = {limit < 0, 5000, nullptr};
    return kEndOfDiagram;
}
int64_t Raise(DSHeader* program, QE*, int64_t) {  // by a number, which it doubles
    // With 4, the number comes back as 8 while the state grows by the 4 itself.
    Param<int32_t>(program, 4) = 2 * Param<int32_t>(program, 5);
    Param<int32_t>(program, 2) = Param<int32_t>(program, 0) + Param<int32_t>(program, 5);
    return kEndOfDiagram;
}

TEST_F(DIderedaThreadTest, ProgramsUseWhatItsLibraryOffers) {
    const TDImpPtr number = GetInt32TDR(), container = Named(GetAbilityTDR("entry 457"), "Container State"),
                   error = Named(GetAbilityTDR("error IO"), "error out"), in = Named(number, "Display State In"),
                   out = Named(number, "Display State Out"), value = Named(number, "Value");
    CalledVI read(ReadLimit, *context, {}, "Knob.qxxc:Read.vi",
                  {{in, false}, {container, false}, {value, true}, {out, true}, {error, true}});
    CalledVI write(
        WriteLimit, *context, {}, "Knob.qxxc:Write.vi",
        {{in, false}, {container, false}, {GetVoidTDR(), false}, {out, true}, {error, true}, {value, false}});
    auto* const method = new MethodVI(LinkId("Knob.qxxc:Raise.vi", *context));
    method->signature = std::make_unique<MethodSignature>();
    // Each pair is an input and an output, with -1 for none: the state goes in at 0 and out at 2,
    // the container in at 1, the errors out at 3 and in at 6, and the number in at 5 and out at 4.
    // These five pairs give the five parameters that are checked below.
    method->signature->pairs = {{0, 2}, {1, -1}, {-1, 3}, {6, -1}, {5, 4}};
    CalledVI raise(Raise, *context, {}, "Knob.qxxc:Raise.vi",
                   {{in, false},
                    {container, false},
                    {out, true},
                    {error, true},
                    {number, true},
                    {number, false},
                    {Named(GetAbilityTDR("error IO"), "error in (no error)"), false}},
                   method);
    for (CalledVI* const accessor : {&read, &write}) {
        // A canonical type may be shared with others, so the code is set on a copy, which is then
        // made canonical itself.
        const TDImpPtr pane = accessor->vi.Settings().conPaneType.StrippedCopy();
        SetFunctionPaneInfo(pane, PaneCode::Make(4812, 0));
        accessor->vi.Settings().conPaneType = pane.Canonical();
    }
    const auto item = [](const char* name, const char* type) {
        return "<Item Name=\"" + std::string(name) + "\" Type=\"" + type + "\" URL=\"../" + name + "\"/>\n";
    };
    // The folder makes one property of the two accessors in it, while Raise.vi stands outside and
    // becomes a method.
    ASSERT_NO_FATAL_FAILURE(LoadLibrary("<Item Name=\"Limit\" Type=\"Property Folder\" URL=\"/Limit\">" +
                                        item("Read.vi", "Property VI") + item("Write.vi", "Property VI") + "</Item>\n" +
                                        item("Raise.vi", "Method VI")));
    ASSERT_NO_FATAL_FAILURE(LinkControl());

    XCtlInterfaceLinkObj::ClassInfo info;
    // The method gets its name from this title and not from the name of its file.
    EXPECT_EQ(0, raise.vi.SetTitle(ShortText("Raise it")));
    ASSERT_EQ(0, library->BuildClassInfo(&info));
    EXPECT_EQ("Knob", info.fileName);
    ASSERT_TRUE(info.properties.size() == 1 && info.methods.size() == 1);
    EXPECT_EQ("Limit", info.properties[0].longName);
    EXPECT_EQ("/Limit", info.properties[0].path.ToString());
    EXPECT_EQ(&read.vi, info.properties[0].reads);
    EXPECT_EQ(&write.vi, info.properties[0].writes);
    EXPECT_EQ("Raise it", info.methods[0].name);
    EXPECT_EQ(-1, info.methods[0].returnTerminal);
    ASSERT_EQ(5u, info.methods[0].parameters.size());
    EXPECT_EQ("Display State In", info.methods[0].parameters[0].name);
    EXPECT_EQ("error out", info.methods[0].parameters[2].name);

    // The library's members are numbered from here, properties and methods apart, so Limit and
    // Raise both have this number.
    constexpr uint32_t kFirst = 0x80000000;
    uint32_t refnum = 0;
    ASSERT_EQ(0, GetObjRefnum(control, 0, -1, 0, nullptr, &refnum));
    const Held<QXObjRef> ref = ResolveQXObjRef(refnum);
    int32_t limits[3] = {0, 7, 0};
    // A single request reads, writes and reads again; flags of 0 make the middle entry the write.
    // The entries have to be done in their order, or the last read would miss the 7.
    PropEntry entries[3];
    for (int i = 0; i < 3; i++) {
        entries[i].id = kFirst;
        entries[i].flags = i == 1 ? 0 : uint32_t{PropEntry::kRead};
        entries[i].type = number;
        entries[i].data = &limits[i];
    }
    // Static, because the callback has no captures through which it could reach locals.
    static MgErr ended;
    static int32_t failed;
    const auto begin = [&](int32_t count, const VirtualInstrument* program) {
        AsyncRef* pending = nullptr;
        VectorRequest request;
        request.program = program;
        request.entries = entries;
        request.count = count;
        request.pending = &pending;
        ended = -1;
        failed = 0;
        // 55 says that the answer comes later. The callback is put in right after that, before the
        // loop is pumped again.
        ASSERT_EQ(55, ref->owner->ObjAttrVector(*ref, request));
        pending->callback = [](AsyncRef* its, void*) {
            ended = its->error;
            failed = its->errorIndex;
            its->Release();
        };
    };
    const auto ask = [&](int32_t count) {
        begin(count, nullptr);
        ASSERT_TRUE(WindowsFixture::PumpUntil([] { return ended != -1; }));
    };
    gAsksItself = refnum;
    ask(3);  // its panel is closed
    EXPECT_EQ(0, ended);
    EXPECT_EQ(100, limits[0]) << "a new one";
    EXPECT_EQ(7, limits[2]);
    Open();
    limits[1] = 8;
    // After the write the facade is given state 8 and answers 9, and only then is the last entry
    // read. So 9 comes back, though 8 was written.
    ask(3);
    EXPECT_EQ(8, gState) << "the facade has shown it";
    EXPECT_EQ(9, limits[2]) << "which counts its calls there";
    limits[1] = -1;
    ask(3);
    EXPECT_EQ(5000, ended);
    // The entries are counted from 1 here, so 2 is the write. The read behind it doesn't take
    // place, and its 9 from before becomes 0.
    EXPECT_EQ(2, failed);
    EXPECT_EQ(0, limits[2]);

    int32_t by = 4;
    PropEntry parameters[2];
    parameters[1].type = number;
    parameters[1].data = &by;
    // The method has five parameters, but the program passes just the number; the state, the
    // container and the errors are not its business. The same variable takes the result.
    MethodRequest request;
    request.id = kFirst;
    request.parameters = parameters;
    request.count = 2;
    // Without pending in the request the call itself waits, so the result is 0 and not 55.
    EXPECT_EQ(0, ref->owner->ObjDoMethod(*ref, request)) << "a host waits";
    EXPECT_EQ(8, by);
    ask(1);
    // The failed write has left the state alone, and that was at least 9. The method adds 4, which
    // makes 13, and calls of the facade in between may have raised it further.
    EXPECT_LE(13, limits[0]);

    static std::atomic<bool> runs;
    // A program without an end: each turn sets runs, sleeps and gives back control, until it is
    // aborted.
    const Diagram waits = [](DSHeader*, QE*, int64_t state) { return runs = true, ThSleep(1), -state; };
    CalledVI aborted(waits, *context, {}, "Aborted.vi", {});
    ASSERT_EQ(0, aborted.vi.Execution().Go());
    ASSERT_TRUE(WindowsFixture::PumpUntil([] { return runs.load(); }));
    gIsSilent = true;
    // The read is asked for by this program. When the program is aborted the read has to end with
    // it, although ReadLimit still gets no answer from its device.
    begin(1, &aborted.vi);
    ASSERT_TRUE(WindowsFixture::PumpUntil([] { return gIsAsked.load(); }));
    aborted.vi.Execution().Abort();
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return !control->instance->running; })) << "the next run would wait";
    gIsSilent = false;
    ask(1);
    EXPECT_EQ(0, ended);
    // The library has one method, so the number after it belongs to none.
    request.id = kFirst + 1;
    EXPECT_EQ(1058, ref->owner->ObjDoMethod(*ref, request));
    LongText name;
    // This number is not one of the library's, so the control answers by itself and at once,
    // without pending.
    entries[0].id = 0x6327803;
    entries[0].type = GetStringTDR();
    entries[0].data = name.Var();
    VectorRequest own;
    own.entries = entries;
    own.count = 1;
    EXPECT_EQ(0, ref->owner->ObjAttrVector(*ref, own));
    EXPECT_EQ("Knob", name.Str());
    const auto cast = [&](const char* className) {
        constexpr uint16_t kControl = 6;
        QualifiedName its;
        its.SetFromString(className);
        CastRequest to;
        // The type asks for a control of the named class. Without its library the control no
        // longer passes even for the class that it had.
        to.target = MakeCanonicalRefnumTD(MakeCanonicalQXObjOMIdFull(kControl, {}, FourCC("QXXC"), its));
        return ref->owner->ObjRefTypeCast(*ref, to);
    };
    EXPECT_EQ(0, cast("Knob.qxxc:Knob"));
    EXPECT_EQ(1057, cast("Slide.qxxc:Slide")) << "programs tell controls apart that way";
    control->SetLibrary(nullptr);
    EXPECT_EQ(1057, cast("Knob.qxxc:Knob"));
    // read is a local VI and goes when the test ends, so nothing may refer to it by then.
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return !VIHasReferences(read.vi); }));
    EXPECT_EQ(1058, ref->owner->ObjDoMethod(*ref, request)) << "it keeps only its place";
}

TEST_F(DIderedaThreadTest, ANewOneIsAsLargeAsItsLibrarySaysOrItsFacade) {
    Point size;
    ASSERT_NO_FATAL_FAILURE(LoadLibrary());
    // The library names no size, so that of the facade in memory counts.
    EXPECT_EQ(0, GetInitialDropSize(*library, &size));
    EXPECT_EQ(40, size.v);
    EXPECT_EQ(60, size.h);

    // The file of one that is not in memory.
    ASSERT_EQ(0, GetResourceManagerService()->Acquire());
    PathRef path(folder / "Saved.vit", PathRefFormatUnix());
    uint32_t file = 0;
    ASSERT_EQ(0, RCreateFile(&path, 0, FourCC("QRNX"), FourCC("QXIN"), 0600));
    ASSERT_EQ(0, ROpenFile(&path, 0, &file, nullptr, nullptr));
    // Holds four 16-bit numbers with the high byte first: 1, 1, 7 and 9, which is octal 11. Taken
    // as a Rect they are 7 - 1 = 6 high and 9 - 1 = 8 wide.
    EXPECT_EQ(0, RAdd(HandleOf(std::string("\0\1\0\1\0\7\0\11", 8)), file, FourCC("FPRT"), 0, nullptr));
    EXPECT_EQ(0, RCloseFile(file));
    LinkRef* const member = library->FindAbilityItem(kXCtlFacade)->member;
    // Parts the link from the facade in memory and points it to the file, so the size has to be
    // read there while the VI itself stays unloaded.
    EXPECT_EQ(0, member->Patch(nullptr));
    EXPECT_EQ(0, member->UpdateName(LinkId("Knob.qxxc:Saved.vit", *context, (folder / "Saved.vit").c_str())));
    EXPECT_FALSE(library->GetAbilityVI(kXCtlFacade));
    EXPECT_EQ(0, GetInitialDropSize(*library, &size));
    EXPECT_EQ(6, size.v);
    EXPECT_EQ(8, size.h);
    EXPECT_EQ(0, GetResourceManagerService()->Release());

    // The upper 16 bits are the height and the lower ones the width. A size that the library names
    // goes before that of its facade.
    library->root.GetBag()->SetInt("ZD.XItem.InitialDropSize", 30 << 16 | 50, true);
    EXPECT_EQ(0, GetInitialDropSize(*library, &size));
    EXPECT_EQ(30, size.v);
    EXPECT_EQ(50, size.h);
}

TEST_F(DIderedaThreadTest, ReferencesToItHaveAClassWhileItsLibraryIsThere) {
    ASSERT_EQ(0, GetObjMgrService()->Acquire());
    constexpr uint16_t kControl = 6;
    QualifiedName name;
    ASSERT_EQ(0, name.SetFromString("Knob.qxxc:Knob"));
    const TDOMIdImpPtr knob = MakeCanonicalQXObjOMIdFull(kControl, {}, FourCC("QXXC"), name),
                       any = MakeCanonicalQXObjOMId(kControl, {});
    EXPECT_FALSE(OMLookupClass(knob));
    ASSERT_NO_FATAL_FAILURE(LoadLibrary());
    // Loading the library has made the class known, as a child of the one for any control.
    // Removing it at the end takes the class away again.
    EXPECT_EQ("Knob", OMLookupClass(knob)->Names().dataName);
    EXPECT_EQ(OMLookupClass(any), OMLookupClass(knob)->FirstParentClass());

    MgErr err;
    LinkObj* const links = CreateHeapLinkObj(&err, *vi, kPanelLink, vi->Identity(), nullptr);
    SavedLinks saved(1);
    // This link has another code than the one in LinkControl, and it is the one that
    // FindXCtlRefForRefnum finds for the control. Asking with a class code that doesn't fit finds
    // nothing.
    saved.Add("HXCI", "Knob.qxxc", 0, {}, (folder / "Knob.qxxc").c_str());
    for (const uint32_t word : {1u, control->uid}) saved.writer.WriteUInt32(word);
    for (int i = 0; i < 4; i++) saved.writer.WriteUInt16(1);
    saved.writer.WriteUInt32(0);
    EXPECT_EQ(0, saved.Read(*links));
    const HeapLinkRef* const ref = FindXCtlRefForRefnum(*control, FourCC("QXXC"));
    ASSERT_TRUE(ref);
    EXPECT_EQ(library, ref->GetRefee());
    EXPECT_EQ(ref, FindXCtlHeapRef(*control, true));
    EXPECT_FALSE(FindXCtlRefForRefnum(*control, FourCC("XNDI")));

    std::exchange(library, nullptr)->Remove();
    EXPECT_FALSE(OMLookupClass(knob));
    EXPECT_EQ(0, GetObjMgrService()->Release());
}

TEST_F(DIderedaThreadTest, AFacadeThatCannotBeCalledIsNotTriedForEver) {
    ASSERT_NO_FATAL_FAILURE(LoadLibrary());
    control->SetLibrary(library);
    ASSERT_TRUE(OpenFrontPanel(vi.get(), true));
    // Nothing has been pumped yet, so the call of the facade is still to come when one of the
    // types that it needs goes away.
    RemoveLinkObjsOf(*types[1].first);
    types[1].first.reset();
    // If the control asked for the call again after each failure, the loop would not come to rest
    // here.
    WindowsFixture::Pump();
    EXPECT_EQ(0, gCalls);
}

TEST_F(DIderedaThreadTest, NobodyWaitsForAFacadeThatHasGone) {
    Open();
    ASSERT_NO_FATAL_FAILURE(LoadLibrary());
    control->SetLibrary(library);
    ASSERT_TRUE(HasCalled());
    Enter(3);
    // The facade leaves the control while the call for 3 may be on its way, and the loop must not
    // wait for that answer. The facade that ShowFacade brings is then given the same 3.
    control->Remove();
    WindowsFixture::Pump();
    control->ShowFacade();
    EXPECT_TRUE(WindowsFixture::PumpUntil([] { return gSeen == 3; }));
}

TEST_F(DIderedaThreadTest, AFacadeThatWaitsEndsWithItsPanelOrItsLibrary) {
    ASSERT_NO_FATAL_FAILURE(LoadLibrary());
    control->SetLibrary(library);
    Open();
    ASSERT_TRUE(HasCalled());
    ClosePanel(vi->GetFPHeap());
    // With the panel closed this must not lead to a call. It is made up for when the panel opens
    // again, which takes gCalls from 1 to 2.
    control->TellFacade(DIdereda::kNewRun);
    WindowsFixture::Pump();
    EXPECT_EQ(1, gCalls) << "it would wait, and nobody could end it";
    Open();
    EXPECT_TRUE(WindowsFixture::PumpUntil([] { return gCalls == 2; }));

    ASSERT_NO_FATAL_FAILURE(Wait());
    EXPECT_FALSE(IsInNestedRootLoop()) << "the application may end meanwhile";
    // Nobody in particular asks, so the question waits behind the call that is under way. The
    // facade's own VI would wait for the end of its own call, so it is refused at once.
    EXPECT_EQ(55, Ask(control, nullptr));
    EXPECT_EQ(1000, Ask(control, SubPanelGetVI(control))) << "it would wait for itself";
    EXPECT_EQ(55, Ask(control, nullptr));
    // Closing ends the facade although it would go on waiting, and the questions behind it are
    // answered with an error instead of being left open.
    ClosePanel(vi->GetFPHeap());
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return answer == 1058; })) << "whoever has waited goes on";
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return !IsVIInUse(facade->vi); }));
    // The old clone has gone, but a new one may get its address and would then wait as well.
    gPatient[0] = nullptr;
    Open();
    // The facade that waited had not got as far as gSeen, so this 7 comes from the one after it
    // and the value has not been lost.
    EXPECT_TRUE(WindowsFixture::PumpUntil([] { return gSeen == 7; })) << "it has another one";
    ASSERT_NO_FATAL_FAILURE(Wait());
    control->SetLibrary(nullptr);
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return !IsVIInUse(facade->vi); }));
}

// The program's own window is closed, as on most servers, or has never been open.
TEST_F(DIderedaThreadTest, ItsFacadeGoesOnForViewersOnOtherMachines) {
    EXPECT_EQ(0, GetConnectionManagerService()->Acquire());
    EXPECT_EQ(0, GetFPProtocolService()->Acquire());
    WebServerSettings settings = *GetWebServerSettings();
    settings.tcpTexts = {"c+*"};
    SetWebServerSettings(std::move(settings));
    ASSERT_NO_FATAL_FAILURE(LoadLibrary());
    control->SetLibrary(library);
    SetPurgeability(*vi, false);  // this test has it
    // In the first round the panel has no window at all; in the second it has one, which is closed
    // after the viewer has come.
    for (const bool hadWindow : {false, true}) {
        if (hadWindow) Open();
        PanelViewer viewer([](const auto& condition) { return WindowsFixture::PumpUntil(condition); });
        viewer.Greet();
        ServedVI served;
        ASSERT_EQ(0, FPServerOpenRef(*viewer.connection, *vi, 0, &served));
        // The viewer confirms the download and reads on until the state arrives, so that it is
        // being served before the window closes and the value changes.
        viewer.Send(kFPClientDownloadVIAck, served.record->viRef);
        EXPECT_EQ(kFPServerSetVIState, viewer.ReadUntil(kFPServerSetVIState).opCode);
        if (hadWindow) ClosePanel(vi->GetFPHeap());
        // The flag counts as 0 or 1, so the rounds send 6 and 7, and what was seen in the first
        // can't pass for the answer of the second.
        Enter(6 + hadWindow);
        EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return gSeen == 6 + hadWindow; }));
        ASSERT_NO_FATAL_FAILURE(Wait());
        // The viewer was the last to see the panel, so the facade that waits has to end now.
        viewer.HangUp();
        EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return !IsVIInUse(facade->vi); })) << "nobody sees it any more";
        gPatient[0] = nullptr;
    }
    GetFPProtocolService()->Release();
    GetConnectionManagerService()->Release();
    WindowsFixture::Pump();
}

TEST_F(DIderedaThreadTest, ItKeepsTheValueThatComesWhileItsFacadeRuns) {
    ASSERT_NO_FATAL_FAILURE(LoadLibrary());
    control->SetLibrary(library);
    Open();
    ASSERT_TRUE(HasCalled());
    // Each time the facade is busy with 25, which it will answer with 10, when 3 arrives. The 3
    // wins for an indicator and for a control that nobody touches; if the user is operating the
    // facade, its answer of 10 wins.
    const struct {
        bool isIndicator, isOperated;
        int32_t value;
    } cases[] = {{true, false, 3}, {false, false, 3}, {false, true, 10}};
    for (const auto& [isIndicator, isOperated, value] : cases) {
        control->SetIndicator(isIndicator);
        ASSERT_NO_FATAL_FAILURE(Wait(control, 0, 25));  // becomes 10
        const int32_t calls = gCalls;
        if (isOperated) EventComesToPanel(SubPanelGetVIHeap(control));
        Enter(3);
        gPatient[0] = nullptr;
        // Two calls are due: the one that waited comes to its end, and another one shows the
        // facade the value that has won.
        EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return gCalls >= calls + 2 && !control->instance->running; }));
        EXPECT_EQ(value, gSeen);
        EXPECT_EQ(value, Value());
    }
}

TEST_F(DIderedaThreadTest, AFacadeThatWaitsHoldsUpNoOtherControl) {
    ASSERT_NO_FATAL_FAILURE(LoadLibrary());
    control->SetLibrary(library);
    Open();
    ASSERT_TRUE(HasCalled());
    ASSERT_NO_FATAL_FAILURE(Wait());
    auto* const other = AddControl<DIdereda>(panel, kDIderedaClass, GetInt32TDR(), {10, 100, 60, 180});
    AddPart<Cosmetic>(other, kCosmeticClass, kContentPart, {13, 103, 57, 177});
    other->SetLibrary(library);
    const int32_t value = 8;
    other->TakeValue(GetInt32TDR(), &value);
    EXPECT_TRUE(WindowsFixture::PumpUntil([] { return gSeen == 8; }));
    // control's facade may wait for other, since other doesn't wait for it. The answer comes while
    // control is still busy, and it is 1058 because the library has no such property.
    EXPECT_EQ(55, Ask(other, SubPanelGetVI(control)));
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return answer == 1058; }));
    ASSERT_NO_FATAL_FAILURE(Wait(other, 1));
    // Now the facade of control waits for that of other. A question in the other direction would
    // close the circle and neither would ever end, so it gets 1000.
    EXPECT_EQ(55, Ask(other, SubPanelGetVI(control)));
    EXPECT_EQ(1000, Ask(control, SubPanelGetVI(other))) << "they would wait for each other";
}

TEST_F(DIderedaThreadTest, ItShowsWithinSubpanels) {
    ASSERT_NO_FATAL_FAILURE(LoadLibrary());
    control->SetLibrary(library);
    SetPurgeability(*vi, false);  // this test has it
    const std::unique_ptr<VirtualInstrument> around(CreateVI(kStandardVI, LinkId("Around.vi", *context), nullptr));
    const Rect place = {10, 10, 60, 90};
    auto* const group = AddToPane<Grouper>(MakeFullPanel(*around)->GetPane(), kGrouperClass, place);
    auto* const subPanel = AddPart<StdSubPanel>(group, kSubPanelClass, 0, place);
    AddPart<Cosmetic>(subPanel, kCosmeticClass, kContentPart, place);
    ASSERT_TRUE(OpenFrontPanel(around.get(), true));
    ASSERT_EQ(0, subPanel->Insert(*vi));
    EXPECT_TRUE(WindowsFixture::PumpUntil([] { return gCalls == 1; }));
    EXPECT_TRUE(SubPanelGetVI(control));
    ASSERT_NO_FATAL_FAILURE(Wait());
    // With the panel around it closed, vi isn't seen any more, so its facade has to end although
    // vi itself was not closed.
    ClosePanel(around->GetFPHeap());
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return !IsVIInUse(facade->vi); }));
    gPatient[0] = nullptr;
    ASSERT_TRUE(OpenFrontPanel(around.get(), true));
    // Opening the outer panel alone is enough to bring a new facade, which is given the 7 that the
    // last one did not get to show.
    EXPECT_TRUE(WindowsFixture::PumpUntil([] { return gSeen == 7; }));
    subPanel->Remove();
    WindowsFixture::Pump();
}

TEST_F(DIderedaThreadTest, LibraryAndPanelMayGoInAnyOrder) {
    Open();
    ASSERT_NO_FATAL_FAILURE(LoadLibrary());
    control->SetLibrary(library);  // while it is open
    ASSERT_TRUE(HasCalled());
    Enter(3);
    // The library leaves while the call for 3 may still be under way. The control keeps the 3 and
    // shows it to the new facade when the library is back.
    control->SetLibrary(nullptr);
    WindowsFixture::Pump();
    EXPECT_FALSE(SubPanelGetVI(control));
    EXPECT_EQ(3, Value());
    EXPECT_LT(100, gLast) << "the library has heard of its end";
    control->SetLibrary(library);
    ASSERT_TRUE(WindowsFixture::PumpUntil([] { return gSeen == 3; }));
    Enter(4);
    // The panel goes right after a new value, so the loop has to cope with what is left of that
    // call without the control.
    vi.reset();
    WindowsFixture::Pump();
}

TEST_F(DIderedaThreadTest, ANewOneBelongsToItsLibrary) {
    ASSERT_NO_FATAL_FAILURE(LoadLibrary());
    MgErr err;
    CreateHeapLinkObj(&err, *vi, kPanelLink, vi->Identity(), nullptr);
    ASSERT_EQ(0, err);
    Open();
    auto* const made = static_cast<DIdereda*>(NewObject(panel->heap, 0, kDIderedaClass));
    // The point is the middle. A facade of 40 by 60 with 3 on each side is 46 by 66, so the
    // control reaches from 50 - 23 = 27 to 73 and from 140 - 33 = 107 to 173.
    ASSERT_EQ(0, made->InitFromClass(*library, {50, 140}));
    EXPECT_EQ(library, &made->instance->library);
    const Rect frame = {27, 107, 73, 173};  // around a facade of 40 by 60
    EXPECT_TRUE(DEqualRect(&frame, &made->bounds));
    ASSERT_EQ(1u, panel->GetPane()->AdoptAndAttach(made, ObjList::kAtEnd));
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return made->viRefnum && gCalls; }));
    EXPECT_EQ(0, *static_cast<const int32_t*>(made->owner->DataPtr(made, 0)));

    // Removing the library takes the instance away from the control, which itself stays on its
    // panel.
    std::exchange(library, nullptr)->Remove();
    EXPECT_EQ(nullptr, made->instance);
}

// The library is on the program's machine.
TEST_F(DIderedaThreadTest, ViewersSeeTheFacadeThatTheProgramsMachineSends) {
    Open();
    const WindHandle window = HeapGetWindow(vi->GetFPHeap());
    // 13 across is the left edge of the content part, so the frame shows at this point until a
    // facade covers it.
    const uint32_t missing = WindowsFixture::PixelAt(window, 13, 30);  // the frame of what is in its place
    std::unique_ptr<VirtualInstrument> sent(CreateVI(kStandardVI, LinkId("Sent.vi", *context), nullptr));
    MakeFullPanel(*sent, {0, 0, 40, 60});
    SetPurgeability(*sent, false);
    // No library is loaded in this test; the control works as a sub panel for a VI that comes from
    // elsewhere.
    ASSERT_EQ(0, control->Insert(*sent));
    WindowsFixture::Pump();
    EXPECT_NE(missing, WindowsFixture::PixelAt(window, 13, 30));
    control->Remove();
    WindowsFixture::Pump();
    EXPECT_EQ(missing, WindowsFixture::PixelAt(window, 13, 30));
}

TEST_F(DIderedaThreadTest, AFacadeCanBeLoadedAgain) {
    ASSERT_NO_FATAL_FAILURE(LoadLibrary());
    Open();
    const WindHandle window = HeapGetWindow(vi->GetFPHeap());
    const uint32_t missing = WindowsFixture::PixelAt(window, 13, 30);  // the frame of what is in its place
    control->SetLibrary(library);
    ASSERT_TRUE(HasCalled());
    WindowsFixture::Pump();
    EXPECT_NE(missing, WindowsFixture::PixelAt(window, 13, 30));
    const uint32_t before = control->viRefnum;
    vi->SetInstrState(vi->GetInstrState() | viPanelIsEdited);
    ActionRecord record;
    // 1317 is the item that loads the facade again. It makes a new VI, which shows in another
    // refnum and in one more call.
    record.popUp = {{}, 0, -1, kItemChosen, 0, 1317, nullptr};
    control->InternalPopUp(record);
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return gCalls == 2; }));
    EXPECT_NE(before, control->viRefnum);
    // The state outlives the old facade: its one call answered 101, and the new facade goes on
    // from there and not from 100.
    EXPECT_EQ(101, gState) << "it looks as before";
}

TEST(DIderedaLoadTest, ItKnowsTheVersionThatItsLookWasSavedWith) {
    // The length is given because the text begins with a zero byte. It holds four 16-bit numbers
    // with the high byte first: 7, 6, 5 and 4.
    const std::string numbers("\0\7\0\6\0\5\0\4", 8);
    // An older file has one number, which becomes the first of the four. A libVersion of 7 bytes
    // is too short and counts as missing, and without any field the version is 1, 0, 0, 0.
    const struct {
        HeapStream field;
        uint16_t version[4];
    } cases[] = {{HeapStream().Value(SaveTag("libVersion"), numbers), {7, 6, 5, 4}},
                 {HeapStream().Int(SaveTag("version"), 3), {3, 0, 0, 0}},  // in older files
                 {HeapStream().Value(SaveTag("libVersion"), numbers.substr(0, 7)), {1, 0, 0, 0}},
                 {HeapStream(), {1, 0, 0, 0}}};
    for (const auto& [field, version] : cases) {
        ObjectHeap* const heap = NewObjHeap(kPanelHeap, kExtensionClass, 0);
        // Makes a heap whose root is the control, with the one field under test inside it.
        const std::string bytes = HeapStream().Open(kRootObjectTag, {{kClassAttribute, kDIderedaClass}}).Bytes() +
                                  field.Bytes() + HeapStream().Close(kRootObjectTag).Bytes();
        EXPECT_EQ(0, LoadHeap(heap, kBinary2, bytes.data(), bytes.size(), 0x22308000, nullptr));
        const auto* const loaded = static_cast<const DIdereda*>(HeapExtension(heap)->root);
        EXPECT_TRUE(std::ranges::equal(version, loaded->savedVersion)) << loaded->savedVersion[0];
        DisposeHeapWithData(heap);
    }
}

// In the newest form a type is told by its distance from the one before.
TEST(DIderedaLoadTest, TypesBehindThatOfItsStateAreRight) {
    ObjectHeap* const heap = NewObjHeap(kPanelHeap, kExtensionClass, 0);
    HeapStream out;
    // typeDesc follows stateTD and is counted from it, so a reader that passed over stateTD would
    // get the wrong type, although the test looks at typeDesc alone.
    out.Open(kRootObjectTag, {{kClassAttribute, kDIderedaClass}}).Int(SaveTag("stateTD"), 4);
    const std::string bytes = out.Int(SaveTag("typeDesc"), 2).Close(kRootObjectTag).Bytes() + HeapStream::Number(0);
    EXPECT_EQ(0, LoadHeap(heap, kBinary3, bytes.data(), bytes.size(), 0x22308000, nullptr));
    EXPECT_EQ(8u, static_cast<DDO*>(HeapExtension(heap)->root)->typeDesc);
    DisposeHeapWithData(heap);
}

}  // namespace
