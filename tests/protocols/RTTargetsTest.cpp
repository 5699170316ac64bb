// Programs on another machine: a second engine, which this process becomes before it starts its own. Both have the same
// functions at the same places, so the code of the test's VIs runs there, too.
#include "heapobjs/Above.h"
#include "protocols/RTTargets.h"

#include <poll.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/wait.h>

#include <filesystem>
#include <optional>

#include "AppTexts.h"
#include "Fuzz.h"
#include "XServer.h"
#include "context/ContextParts.h"
#include "context/ContextService.h"
#include "context/ExecBehaviors.h"
#include "context/UserProcTimer.h"
#include "data/PanelBytes.h"
#include "debugger/ErrorTools.h"
#include "debugger/VIDebugger.h"
#include "dialogs/DialogService.h"
#include "events/Above.h"
#include "events/EventRecords.h"
#include "execsupp/TextResults.h"
#include "execsys/LoadingPrograms.h"
#include "execsys/PostedProcedures.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/Label.h"
#include "heapobjs/LabelEditing.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/SuperCluster.h"
#include "mgcore/Settings.h"
#include "mgcore/StringUtils.h"
#include "menus/MenuItems.h"
#include "network/connect.h"
#include "panel/Above.h"
#include "panel/EventPanel.h"
#include "panel/PanelLocks.h"
#include "panel/PanelOpening.h"
#include "panel/UpdateQueue.h"
#include "panel/VIWindows.h"
#include "panelmenus/Above.h"
#include "panelmenus/MenuPrimitives.h"
#include "panelmenus/RunTimeMenus.h"
#include "protocols/AskedQuestion.h"
#include "protocols/FPObserver.h"
#include "protocols/PanelConnection.h"
#include "protocols/PanelService.h"
#include "protocols/RTLines.h"
#include "protocols/RTLog.h"
#include "protocols/Relay.h"
#include "protocols/RemoteVI.h"
#include "protocols/ServedVIs.h"
#include "qxrt/Occurrences.h"
#include "qxrt/References.h"
#include "qxrt/Statecharts.h"
#include "saveload/SavedVI.h"
#include "server/Above.h"
#include "server/MethodCalls.h"
#include "server/StatechartSessions.h"
#include "server/WebServer.h"
#include "typedesc/Table.h"
#include "vi/Above.h"
#include "vi/FPDCODataInterface.h"
#include "vi/VIDisposal.h"
#include "vi/VIFactory.h"
#include "vicontrols/SubPanel.h"
#include "windows/Input.h"
#include "windows/WindowManager.h"
#include "windows/WindowsFixture.h"

namespace {

// The number that a user types to end the programs below. Tests set it as four bytes, highest
// first: 0, 0, 0, 42.
constexpr int32_t kStop = 42;

void AddMenu(uint64_t vi, uint64_t, uint64_t, uint64_t) {
    MenuChange insertion{MenuChange::kInsertion, kAfterMenuTag};
    insertion.count = 1;
    // The length is given because the text begins with zero bytes, at which a plain C string would
    // end. After two zeros come the length 4 with "More" and the length 1 with "m", the tag by
    // which a test finds the item again.
    insertion.items.assign("\0\0\4More\1m", 9);
    ApplyMenuChange(*reinterpret_cast<VirtualInstrument*>(vi), insertion);
}
// Counts on its panel until somebody says stop, and has a menu of its own.
int64_t Counts(DSHeader* program, QE* element, int64_t state) {
    if (state != kDiagram) return LoadedVI::Run(program, element, state);
    // One count per process, shared by all VIs that are saved with Counts. It goes on from run to
    // run, so the menu is added once, before the first number.
    static int32_t count;
    if (!count) PostUserProcEvent(AddMenu, reinterpret_cast<uintptr_t>(program->vi), 0, 0, 0);
    int32_t wanted = 0;
    ReadDCOTransferData(program, 0, &wanted, kReadAlways, nullptr, nullptr);
    QXLocalValue text(GetStringTDR());
    // The process number shows where the code ran: the tests compare it with their own.
    text.SetString(wanted == kStop ? "stopped by " + std::to_string(getpid()) : std::to_string(++count));
    WriteDCOTransferData(program, 1, text.data, kWriteFromDiagramAlways, nullptr, nullptr, 0);
    // A negative state asks for another turn in the same state, so the diagram counts once per
    // turn. rAction is looked at too, or the program couldn't be aborted.
    return wanted == kStop || element->rAction ? kEndOfDiagram : -state;
}

// A statechart that enters a state, and waits until its host lets it go on.
constexpr char kChart[] = "00000001-0000-0000-0000-000000000000";
int64_t WaitsForItsHost(DSHeader* program, QE* element, int64_t state) {
    constexpr int64_t kWaits = kDiagram + 1;
    if (state != kDiagram && state != kWaits) return LoadedVI::Run(program, element, state);
    // Set by the occurrence's handler and read by the diagram, which may be on different threads.
    static std::atomic<bool> goesOn;
    const bool hasWaited = state == kWaits;
    if (!hasWaited) {
        // The first byte is 1 and the others are 0, the same instance that kChart writes as text.
        // The host names it that way when it fires.
        static constexpr uint8_t kInstance[16] = {1};
        const uint32_t itself = RefOfPanelObject(program->vi, 0);
        uint32_t wait;
        MagicCookie occurrence = 0;
        // The call hands out the occurrence that the host's message will set off. It is made in
        // the first state alone; the later turns, in kWaits, just look at goesOn.
        SCDbgNotify(&itself, kInstance, 7, 1, &wait, &occurrence);
        OnOccurrence(AllocOccurHdlr(
                         occurrence, [](void*) { goesOn = true; }, nullptr),
                     1);
    }
    QXLocalValue text(GetStringTDR());
    text.SetString(goesOn ? "goes on" : "waits");
    WriteDCOTransferData(program, 1, text.data, kWriteFromDiagramAlways, nullptr, nullptr, 0);
    return goesOn || element->rAction ? kEndOfDiagram : -kWaits;
}

// Waits on the target's own thread of the user interface for something that never comes, and can't be ended.
int64_t NeverEnds(DSHeader* program, QE* element, int64_t state) {
    if (state != kDiagram) return LoadedVI::Run(program, element, state);
    QXLocalValue text(GetStringTDR());
    text.SetString("waits");
    WriteDCOTransferData(program, 1, text.data, kWriteFromDiagramAlways, nullptr, nullptr, 0);
    // The procedure loops for good, but handles other work in between, so the target still answers
    // its host while this program is stuck.
    RegisterExecPostedProc(0, [](PostedProcBlock*) -> uint32_t {
        for (;;) WorkWhileWaiting(5);
    });
    // Static, as the posted procedure and the handler use the block after this function has
    // returned.
    static PostedProcBlock block = {};
    block.caller = element;
    block.done = AllocOccur();
    // This handler would queue the element again once done occurs. As the procedure doesn't
    // return, that moment doesn't come.
    block.waitHandler = AllocOccurHdlr(
        block.done, [](void* waits) { EnQRunQ(static_cast<QE*>(waits)); }, element);
    ExecPostedProcRecPost(program, &block, 0, INT32_MIN);
    return 0;
}

// Shows the panel of a VI, as a call does, until its user says stop. alone: begins when nobody sees its own panel any
// more.
template <bool alone>
int64_t Prompts(DSHeader* program, QE* element, int64_t state) {
    constexpr int64_t kPrompts = kDiagram + 1;
    constexpr uint8_t kShowsAndCloses = 3;
    if (state != kDiagram && state != kPrompts) return LoadedVI::Run(program, element, state);
    if (alone && state == kDiagram && !element->rAction) {
        // At the start nobody sees the panel yet, which looks the same as when its user has closed
        // it. So the program waits until it was seen once and is seen no more; -kDiagram repeats
        // this first state.
        static bool wasSeen;
        const bool isSeen = GetFirstRemoteFPObserver(program->vi);
        wasSeen |= isSeen;
        if (!wasSeen || isSeen) return -kDiagram;
    }
    DSHeader* const prompt =
        FPFindVIByRemoteName(ContextOfVI(program->vi), "prompt.vi")->Execution().DataBlock()->Header();
    static QE call;
    call.owner = program;
    // The prompt has a caller during each turn and none between turns. ShowForCall and CallEnded
    // both find it set, and nothing is left pointing to the call when the program has ended.
    prompt->caller = &call;
    if (state == kDiagram) {
        ServePanelsOfPrograms();
        prompt->callOptions = 0;  // as for a panel that somebody sees already
        GetFrontPanelExec()->ShowForCall(prompt, kShowsAndCloses);
    }
    int32_t wanted = 0;
    ReadDCOTransferData(program, 0, &wanted, kReadAlways, nullptr, nullptr);
    // Stop is also looked at in the first turn, so a control that still holds 42 from an earlier
    // run closes the prompt at once.
    const bool isOver = wanted == kStop || element->rAction;
    if (isOver) GetFrontPanelExec()->CallEnded(prompt, prompt->callOptions);
    prompt->caller = nullptr;
    return isOver ? kEndOfDiagram : -kPrompts;
}

// Opens the panel of another VI by a reference, and closes it when its user says stop.
int64_t OpensAPanel(DSHeader* program, QE* element, int64_t state) {
    constexpr int64_t kWaits = kDiagram + 1;
    if (state != kDiagram && state != kWaits) return LoadedVI::Run(program, element, state);
    VirtualInstrument& opened = *FPFindVIByRemoteName(ContextOfVI(program->vi), "prompt.vi");
    // Done in the first state alone. The later turns come back in kWaits, so a panel that its user
    // closes isn't opened again, unlike that of a call.
    if (state == kDiagram) ShowDynamicPanelToViewer(opened, true, program->vi);
    int32_t wanted = 0;
    ReadDCOTransferData(program, 0, &wanted, kReadAlways, nullptr, nullptr);
    const bool isOver = wanted == kStop || element->rAction;
    if (isOver) ShowDynamicPanelToViewer(opened, false, program->vi);
    return isOver ? kEndOfDiagram : -kWaits;
}

// Called in both processes, each for its own copy of the panel: by ShowsInner on the target and by
// the test here. The same steps give both copies the same objects, so what the target says of its
// subpanel fits the one here.
StdSubPanel* AddSubPanel(const VirtualInstrument& vi) {  // as if the panel had been saved with one
    const Rect place = {10, 10, 90, 160};
    auto* const panel = static_cast<SuperCluster*>(HeapExtension(vi.GetFPHeap())->root);
    auto* const made = AddToPane<StdSubPanel>(panel->GetPane(), kSubPanelClass, place);
    AddPart<Cosmetic>(made, kCosmeticClass, kContentPart, place);
    return made;
}
constexpr uint32_t kNumber = 11;  // the UID of the control

void GiveKeysToNumber(const VirtualInstrument& vi) {  // as the panel's program does
    uint32_t refnum = 0;
    uint8_t yes = 1;
    PropEntry focus;
    focus.flags = 0;
    focus.id = 0x6332002;
    focus.type = GetBooleanTDR();
    focus.data = &yes;
    GetObjRefnum(HeapUIDToObj(vi.GetFPHeap(), kNumber), 0, -1, 0, nullptr, &refnum);
    // This tells those who see the panel and changes nothing else. The refnum is needed just for
    // this and is released right after.
    TellViewersOfProperties(*ResolveQXObjRef(refnum), &focus, 1);
    ReleaseServerRef(refnum);
}
// Shows another VI in a subpanel while its control says 1, and tells the number on the other panel, and whether it shows.
constexpr int32_t kShows = 1, kShowsNone = 2;
int64_t ShowsInner(DSHeader* program, QE* element, int64_t state) {
    if (state != kDiagram) return LoadedVI::Run(program, element, state);
    // The number of the turn before. A change is posted when it differs, so holding 1 shows the VI
    // once. From 0 to 1 it is inserted, and from 1 to 2 or to 42 it is removed.
    static int32_t before;
    static std::atomic<bool> isShown;
    int32_t wanted = 0;
    ReadDCOTransferData(program, 0, &wanted, kReadAlways, nullptr, nullptr);
    const VirtualInstrument* const inner = FPFindVIByRemoteName(ContextOfVI(program->vi), "inner.vi");
    // Panels are changed by the main loop, not by the thread of the diagram. The function can't
    // capture anything, so the VIs and the wish travel as its numbers.
    const auto change = [](uint64_t around, uint64_t other, uint64_t shows, uint64_t) {
        static StdSubPanel* const subPanel = AddSubPanel(*reinterpret_cast<VirtualInstrument*>(around));
        static bool hasGivenKeys;
        // Once per process, so a test can tell whether later insertions give the keys again by
        // mistake.
        if (!std::exchange(hasGivenKeys, true)) GiveKeysToNumber(*reinterpret_cast<VirtualInstrument*>(other));
        CalledMethod method(shows ? 0x72583C00 : 0x72583C01, {{}});
        uint32_t refnum = 0;
        GetObjRefnum(subPanel, 0, -1, 0, nullptr, &refnum);
        // The target's own subpanel changes first, then the viewers hear of the method. isShown
        // follows last, so the word " inside" means that they have been told.
        shows ? void(subPanel->Insert(*reinterpret_cast<VirtualInstrument*>(other))) : subPanel->Remove();
        TellViewersOfMethod(*ResolveQXObjRef(refnum), method);
        ReleaseServerRef(refnum);
        isShown = shows != 0;
    };
    if (std::exchange(before, wanted) != wanted)
        PostUserProcEvent(change, reinterpret_cast<uintptr_t>(program->vi), reinterpret_cast<uintptr_t>(inner),
                          wanted == kShows, 0);
    QXLocalValue text(GetStringTDR());
    // Read straight from the other VI's control, so a number typed there shows up here: 3 gives "3
    // inside" while it is shown, else "3".
    text.SetString(std::to_string(inner->FPData().GetDCORecord(0)->operate.GetInt32()) + (isShown ? " inside" : ""));
    WriteDCOTransferData(program, 1, text.data, kWriteFromDiagramAlways, nullptr, nullptr, 0);
    return wanted == kStop || element->rAction ? kEndOfDiagram : -state;
}

// Tells on its panel what its user does to the control, and asks him whether it may end. The panel may close at the
// second try.
int64_t HearsItsUser(DSHeader* program, QE* element, int64_t state) {
    constexpr int64_t kHasAnswer = kDiagram + 1;
    if (state != kDiagram && state != kHasAnswer) return LoadedVI::Run(program, element, state);
    // Both outlive the turns: events from the first turn until the end or the question, question
    // from then until its answer. At most one of them exists at a time.
    static std::unique_ptr<EventStructure> events;
    static std::unique_ptr<AskedQuestion> question;
    const auto tell = [program](const std::string& what) {
        QXLocalValue text(GetStringTDR());
        text.SetString(what);
        WriteDCOTransferData(program, 1, text.data, kWriteFromDiagramAlways, nullptr, nullptr, 0);
    };
    // Here the user has answered. Ask was given this state to come back to.
    if (state == kHasAnswer) {
        tell(std::string(question->isYes ? "yes" : "no") + " to " + std::to_string(getpid()));
        question.reset();
        return kEndOfDiagram;
    }
    // The first number of each case is what Take returns. The first two cases lock the panel until
    // Done, so the user can't go ahead of the program; the question whether to close doesn't.
    if (!events)
        events = std::make_unique<EventStructure>(
            program, std::vector<KnownCase>{{6, kLocksPanel, kValueChangeEvent, kOfControl, kNumber},
                                            {7, kLocksPanel, kMouseDownQuestion, kOfControl, kNumber},
                                            {8, 0, kPanelCloseQuestion, kOfVI, 0}});
    const int32_t which = events->Take();
    if (which == 6) {
        // The value is copied before Done, after which the event's data isn't to be used.
        const int32_t value = *static_cast<const int32_t*>(events->Event<ValueChangedD>().newValue);
        events->Done();
        tell("value " + std::to_string(value));
        if (value == kStop) {
            // The registrations go before the question is asked, so no further event of the panel
            // waits for a program that is busy asking.
            events.reset();
            question = std::make_unique<AskedQuestion>("Enough?");
            return question->Ask(program, element, kHasAnswer);
        }
    }
    if (which == 7) {
        auto& event = events->Event<MouseEventD>();
        // A click at h = 1 is discarded. Both get v = 30, which travels back with the answer, so
        // the host can tell the changed event from the one it raised.
        const bool discards = event.where.h == 1;
        event.where.v = 30;
        events->Done(discards);
        tell("click " + std::to_string(event.where.h));
    }
    // The first try is discarded and sets mayClose, so the second goes through. Closing doesn't
    // end the program, which takes its next turn.
    if (which == 8) {
        static bool mayClose;
        events->Done(!mayClose);
        tell(mayClose ? "closes" : "stays open");
        mayClose = true;
    }
    if (!element->rAction) return -state;
    // An aborted program also gives up its events, or the next run would find the old structure.
    events.reset();
    return kEndOfDiagram;
}

struct SecondProcess {
    SecondProcess() {
        // The pipe is made before the fork, so both have it, and each then closes the end it
        // doesn't use. With the writing end in the child alone, a read here ends when the child
        // does. In the child pid is 0, and it goes on from here like the parent.
        EXPECT_EQ(0, pipe(toParent));
        pid = fork();
        // The child dies with the test's process, even when that crashes and no destructor runs.
        if (!pid) prctl(PR_SET_PDEATHSIG, SIGKILL);
        close(pid ? toParent[1] : toParent[0]);
    }
    ~SecondProcess() {
        Kill();
        close(toParent[0]);
    }
    void Kill() {
        // 0 is the child itself, and -1 says that the process has been killed already. Passed on
        // to kill, 0 would mean the whole process group and -1 all processes that may be
        // signalled.
        if (pid <= 0) return;
        kill(pid, SIGKILL);
        // Without this the process would stay as a zombie, whose number still counts as in use.
        waitpid(pid, nullptr, 0);
        pid = -1;
    }
    int toParent[2];
    pid_t pid;
};

TEST(DownloadFolderTest, TheNextTargetRemovesThatOfAKilledOne) {
    const AppTexts texts;
    char file[256] = {};
    SecondProcess target;
    // The child stores a file, tells its path, and then stays alive without doing anything. It
    // leaves through _exit, so it doesn't go on with the tests.
    if (!target.pid) {
        DownloadFolder folder;
        const std::vector<uint8_t> bytes = {1, 2, 3};
        DownloadItem item;
        item.path = "home/me/a.vi";
        item.digest = MD5Of(bytes.data(), bytes.size());
        if (folder.Store(item, bytes)) _exit(1);
        const std::string text = folder.Locate(item.path).ToString(PathRefFormatUnix());
        if (write(target.toParent[1], text.c_str(), text.size()) > 0) pause();
        _exit(1);
    }
    // Blocks until the file is stored. One byte less than the array holds is read, so the path
    // still ends with a zero.
    ASSERT_LT(0, read(target.toParent[0], file, sizeof file - 1));
    DownloadFolder::RemoveThoseOfTheDead();
    EXPECT_TRUE(std::filesystem::exists(file)) << "it lives";
    target.Kill();
    DownloadFolder::RemoveThoseOfTheDead();
    // From home/me/a.vi in the folder, three parents lead to the download folder itself, so
    // nothing of it may be left.
    EXPECT_FALSE(std::filesystem::exists(std::filesystem::path(file).parent_path().parent_path().parent_path()))
        << file;
}

// SecondProcess is the first base, so the fork comes before the engine of the other base starts
// and each process starts its own. It is also destroyed last: the target stays alive until the
// engine here has shut down.
class RTTargetsTest : private SecondProcess, public LoadingProgramsThreadTest {
protected:
    // Both processes run this, with the same services in the same order. The child ends up in
    // BeTarget and doesn't return to the test; the parent waits for its port.
    RTTargetsTest() {
        texts.emplace();
        EXPECT_TRUE(pid ? StartXServer() : !unsetenv("DISPLAY")) << "the target has no screen";
        EXPECT_EQ(0, GetWindowManagerService()->Acquire());
        EXPECT_EQ(0, GetContextService()->Acquire());
        EXPECT_EQ(0, GetConnectionManagerService()->Acquire());
        EXPECT_EQ(0, GetFPProtocolService()->Acquire());
        EXPECT_EQ(0, GetDialogService()->Acquire());
        if (!pid) BeTarget();
        // Waits up to 20 seconds, so a target that fails to start is reported before the read.
        pollfd ready = {toParent[0], POLLIN, 0};
        EXPECT_EQ(1, poll(&ready, 1, 20000));
        EXPECT_EQ(ssize_t{sizeof port}, read(toParent[0], &port, sizeof port));
    }
    ~RTTargetsTest() override {
        // As a rule the context goes first, while the services of its line are still up. With
        // endsOnline it is released after the panel protocol, so that service has to stop while
        // the line exists, but still before the connection manager.
        if (target && !endsOnline) target->ReleaseRef();
        // The condition is false three times, so the loop turns three times and handles what the
        // release has posted. The same happens again before the contexts' service goes.
        PumpFor([turns = 0]() mutable { return ++turns > 3; });
        GetDialogService()->Release();
        GetFPProtocolService()->Release();
        if (target && endsOnline) target->ReleaseRef();
        GetConnectionManagerService()->Release();
        PumpFor([turns = 0]() mutable { return ++turns > 3; });
        GetContextService()->Release();
        GetWindowManagerService()->Release();
    }
    [[noreturn]] void BeTarget() {
        const MgErr err = StartRTTarget(QXContextGetDefault(), 0, &port);
        // The number goes through the pipe as raw bytes, which fits as both ends are the same
        // program. Only a target that listens already writes it, so the parent can connect at
        // once.
        if (err || write(toParent[1], &port, sizeof port) < 0) _exit(1);
        _exit(RunMainLoop());  // until it is killed
    }
    static void PumpOnce() {
        // The loop works on its queue until it reaches this call, so one turn ends even when
        // nothing else comes.
        PostUserProcEvent([](uint64_t, uint64_t, uint64_t, uint64_t) { QuitMainLoop(1); }, 0, 0, 0, 0);
        RunMainLoop();
    }
    template <class Condition>
    static bool PumpFor(Condition condition) {  // the loop ends each time, and windows lose what comes to them then
        // The condition is asked before each turn, so one that holds already costs none. It is
        // kept by value, so a counter in it starts anew with each call.
        for (const uint32_t start = MilliSecs(); !condition(); PumpOnce())
            if (MilliSecs() - start > 20000) return false;
        return true;
    }
    // Makes the context without connecting. The port is a parameter as the host can also go
    // through a relay.
    void MakeTarget(uint16_t itsPort) {
        MgErr err = -1;
        const std::string address = "127.0.0.1:" + std::to_string(itsPort);
        target = OpenPxQXContextObj(&err, QXSystem::GetOrCreateSystem("", true), "Box", kMakeRealTime,
                                    {address, nullptr, {}}, {});
        ASSERT_EQ(0, err);
    }
    void GoOnline() {
        ASSERT_NO_FATAL_FAILURE(MakeTarget(port));
        ASSERT_EQ(0, FindTargetOf(target->GetNumber())->GoOnline(target->GetNumber(), true));
        EXPECT_EQ(uint32_t{kCntxtHostSide}, BindingState());
    }
    // The caller has to give the refnum back with VIRefRelease. Several tests do so early to let
    // the VI leave memory while its program runs on.
    Held<VIRef> OpenThere(const char* name) {
        OpenRequest request;
        request.open = kOpenTrusted;
        EXPECT_EQ(0, ApplicationOf(target->GetNumber())->OpenVIRefByPath(AutoPath(P(folder / name)), request));
        return request.ref;
    }
    uint32_t BindingState() const { return target->Parts().binding->GetState(); }
    // A stopped process keeps its connections but answers nothing. SIGKILL ends it nonetheless, so
    // KillTarget works afterwards.
    void StopTarget() const { kill(pid, SIGSTOP); }
    void KillTarget() { Kill(); }

    std::optional<AppTexts> texts;
    StartTypes types;
    OpenTable table;
    uint16_t port = 0;
    QXContext* target = nullptr;
    bool endsOnline = false;
};

TEST_F(RTTargetsTest, AContextIsOnlineAsLongAsItsMachineIsThere) {
    ASSERT_NO_FATAL_FAILURE(GoOnline());
    EXPECT_TRUE(GetRTLink(target->GetNumber()));
    // The name has a percent sign, which would spoil the description if it were used as a format.
    EXPECT_EQ(0, target->SetName("50% duty"));
    const std::string description = FindTargetOf(target->GetNumber())->GetDescription(target->GetNumber());
    EXPECT_EQ(0u, description.find("50% duty: ")) << description;
    EXPECT_EQ(std::string::npos, description.find("%d")) << description;
    EXPECT_EQ(55, FindTargetOf(target->GetNumber())->GoOnline(target->GetNumber(), true)) << "it is so";
    // Right after GoOffline the target must welcome the host again, though it serves one at a
    // time. Five rounds in a row leave it no time to notice late that the line has ended.
    for (int i = 0; i < 5; i++) {
        EXPECT_EQ(0, FindTargetOf(target->GetNumber())->GoOffline(target->GetNumber()));
        EXPECT_EQ(uint32_t{kCntxtOffline}, BindingState());
        EXPECT_EQ(0, FindTargetOf(target->GetNumber())->GoOnline(target->GetNumber(), true)) << "at once";
    }
    KillTarget();
    // Nobody asks the target anything here: the host has to notice by itself that the line has
    // closed.
    EXPECT_TRUE(PumpFor([&] { return BindingState() == kCntxtOffline; }));
    EXPECT_EQ(nullptr, GetRTLink(target->GetNumber()));
}

TEST_F(RTTargetsTest, TheHostLetsAStatechartGoOn) {
    SaveVI<WaitsForItsHost>(folder, "chart.vi", 1, nullptr, 0, true);
    ASSERT_NO_FATAL_FAILURE(GoOnline());
    const Held<VIRef> opened = OpenThere("chart.vi");
    ASSERT_TRUE(opened);
    VirtualInstrument& vi = *opened->VI();
    // GetString gives 0 when it succeeds, hence the negation. The text is read from the host's
    // copy of the indicator, which follows the target's.
    const auto shows = [&vi](const std::string& wanted) {
        return PumpFor([&] {
            std::string text;
            return !vi.FPData().GetDCORecord(1)->operate.GetString(&text) && text == wanted;
        });
    };
    ASSERT_EQ(0, ExecBehaviorOf(vi).RunVI(vi, false));
    EXPECT_TRUE(shows("waits"));
    RTMessage fire(kStatechartFire), answer;
    fire.data.assign(kChart, kChart + sizeof kChart - 1);
    // The message names the instance but no VI yet, so it is refused. The same message works once
    // kVI holds the number by which the target knows this VI.
    EXPECT_EQ(1004, GetRTLink(target->GetNumber())->Ask(fire, &answer)) << "of which VI?";
    fire.words[RTMessage::kVI] = FindRemoteVIObj(vi)->ServerRef();
    EXPECT_EQ(0, GetRTLink(target->GetNumber())->Ask(fire, &answer));
    EXPECT_TRUE(shows("goes on"));
    EXPECT_TRUE(PumpFor([&] { return vi.GetExecState() == kVIIsIdle; }));
}

TEST_F(RTTargetsTest, AProgramIsSentRunsThereAndShowsHere) {
    SaveVI<LoadedVI::Run>(folder, "part.vi", 1, nullptr, 0, true);
    SaveVI<Counts>(folder, "count.vi", 1, "part.vi", 0, true);
    ASSERT_NO_FATAL_FAILURE(GoOnline());
    // It has one host: whoever else asks is sent away, and that is all.
    NCAddr address = {};
    ASSERT_EQ(0, StrToNCAddrWithPort(AsPStr("127.0.0.1"), port, &address));
    MgErr refusal = 0;
    // A second connection from this same process is a stranger to the target. The rest of the test
    // goes on over the first line, which shows that the attempt hasn't disturbed it.
    EXPECT_FALSE(RTHostConnection::Make(address, "again", QXContextGetDefault(), &refusal));
    EXPECT_EQ(1443, refusal);
    const Held<VIRef> opened = OpenThere("count.vi");
    ASSERT_TRUE(opened);
    VirtualInstrument& vi = *opened->VI();
    TargetExecBehavior& machine = ExecBehaviorOf(vi);
    EXPECT_EQ(1004, machine.CheckRunCommand(vi)) << "it isn't there yet";
    // Opening a VI doesn't send it. With this setting off, a run fails like the check before it;
    // with it on, RunVI sends the program first and then starts it.
    SetSetting("autoDeployOnVIRun", 0);
    EXPECT_EQ(1004, machine.RunVI(vi, false));
    SetSetting("autoDeployOnVIRun", 1);
    ASSERT_EQ(0, machine.RunVI(vi, false));
    EXPECT_TRUE(vi.GetExecState() & kVIRuns);
    const auto indicator = [&vi] {
        std::string text;
        EXPECT_EQ(0, vi.FPData().GetDCORecord(1)->operate.GetString(&text));
        return text;
    };
    // More than 10, so that a steady flow of values is seen and not just a first one.
    EXPECT_TRUE(PumpFor([&] { return std::atoi(indicator().c_str()) > 10; })) << indicator();

    // Its debugger is that of the target, too.
    EXPECT_EQ(0, machine.PauseVI(vi));
    ASSERT_EQ(0, GetRTLink(target->GetNumber())->ShareDebugger(vi));
    EXPECT_TRUE(GetVIDebugger(&vi)->StandsStill());
    EXPECT_FALSE(GetVIDebugger(&vi)->state.IsServer());
    EXPECT_EQ(0, machine.ContinueVI(vi));
    EXPECT_FALSE(GetVIDebugger(&vi)->StandsStill());

    // part.vi is neither opened nor run by the test. It is here because count.vi needs it, and its
    // state comes from the target.
    VirtualInstrument* const part = FPFindVIByRemoteName(target->GetNumber(), "part.vi");
    ASSERT_TRUE(part);
    EXPECT_TRUE(PumpFor([&] { return bool(part->GetExecState() & kVIIsReserved); }))
        << "it is reserved by its caller there";
    std::vector<uint8_t> profile;
    // Gives 1 while the profiler is off and 0 once it is on.
    EXPECT_EQ(1, GetProfileOfTarget(target->GetNumber(), &profile));
    EXPECT_EQ(0, SwitchProfilerOfTarget(target->GetNumber(), true, false));
    EXPECT_EQ(0, GetProfileOfTarget(target->GetNumber(), &profile));
    EXPECT_NE(std::string::npos, std::string(profile.begin(), profile.end()).find("count.vi"));

    const uint8_t stop[] = {0, 0, 0, kStop};
    EXPECT_EQ(0, SetControlFromBytes(vi.Execution().DataBlock()->Header(), 0, stop, sizeof stop, kRunningVersion));
    EXPECT_TRUE(PumpFor([&] { return indicator().find("stopped by ") == 0; }));
    EXPECT_NE("stopped by " + std::to_string(getpid()), indicator());
    EXPECT_TRUE(PumpFor([&] { return vi.GetExecState() == kVIIsIdle; }));

    // A program here runs it, and aborts it.
    int ends = 0;
    // The function is called when the VI becomes idle on the host, so ends counts the runs that
    // have ended as the host sees them.
    EXPECT_EQ(0, SetCleanupProcForVI(
                     &vi, [](void* count) { ++*static_cast<int*>(count); }, &ends, kCleanOnIdle));
    // The control still holds 42 from the run before. Without this the new run would stop in its
    // first turn.
    const uint8_t go[] = {0, 0, 0, 1};
    EXPECT_EQ(0, SetControlFromBytes(vi.Execution().DataBlock()->Header(), 0, go, sizeof go, kRunningVersion));
    EXPECT_EQ(0, vi.Execution().Go());
    EXPECT_TRUE(PumpFor([&] { return std::atoi(indicator().c_str()) > 0; }));
    EXPECT_EQ(0, ends);
    EXPECT_EQ(0, vi.Execution().Abort());
    EXPECT_TRUE(PumpFor([&] { return vi.GetExecState() == kVIIsIdle; }));
    // Exactly one: the abort here and the target's report that the VI is idle must not both count
    // as an end.
    EXPECT_EQ(1, ends);

    // Without the line nothing runs as far as the host knows, nor what the program has called.
    EXPECT_EQ(0, vi.Execution().Go());
    // Waits until the called VI is reserved as well, or its idle state below would prove nothing.
    EXPECT_TRUE(PumpFor([&] { return bool(part->GetExecState() & kVIIsReserved); }));
    FindTargetOf(target->GetNumber())->GoOffline(target->GetNumber());
    for (VirtualInstrument* const each : {&vi, part})
        EXPECT_TRUE(PumpFor([&] { return each->GetExecState() == kVIIsIdle; })) << each->GetExecState();
    EXPECT_EQ(0, VIRefRelease(opened->refnum));
}

void LoopUntil(std::function<bool()> isOver) {  // asks it again while the main loop is at work
    // Look is a plain function without captures, so its state is static. Hence calls of LoopUntil
    // can't be nested.
    static struct {
        std::function<bool()> isOver;
        uint32_t start;
    } its;
    its = {std::move(isOver), MilliSecs()};
    struct Turn {
        static void Look(uint64_t, uint64_t, uint64_t, uint64_t) {
            if (!its.isOver) return;
            // The next look is posted before isOver is asked, so looks go on when isOver itself
            // runs a loop. One is therefore still pending at the end; it finds isOver null and
            // does nothing.
            PostUserProcAfterDelay(20, Look, 0, 0);
            // After 20 seconds the loop ends without a word, so callers check their condition once
            // more.
            if (!its.isOver() && MilliSecs() - its.start < 20000) return;
            its.isOver = nullptr;
            QuitMainLoop(1);
        }
    };
    PostUserProcAfterDelay(1, Turn::Look, 0, 0);
    RunMainLoop();
}
void PressReturn(WindHandle window) {
    WEvent event = {};
    event.what = weKey;
    event.window = window;
    event.input.virtualKey = vkReturn;
    WSendEvent(&event);
}

// The panel of HearsItsUser, as its user has it here.
struct HearingPanel {
    VirtualInstrument& vi;
    ObjectHeap* Heap() const { return vi.GetFPHeap(); }  // null until the VI has run
    EventSource Control() const { return {Heap(), kNumber, kOfControl}; }

    std::string Answer() const {
        std::string text;
        EXPECT_EQ(0, vi.FPData().GetDCORecord(1)->operate.GetString(&text));
        return text;
    }
    void Change(int32_t now) const {
        // Just the last of the four bytes is set, which is enough for values from 0 to 255.
        const uint8_t value[] = {0, 0, 0, uint8_t(now)};
        const int32_t before = vi.FPData().GetDCORecord(0)->operate.GetInt32();
        EXPECT_EQ(0, SetControlFromBytes(vi.Execution().DataBlock()->Header(), 0, value, 4, kRunningVersion));
        // Setting the bytes isn't an event for the program. The old value was read first, as the
        // event carries both.
        EXPECT_TRUE(RaiseEvent<ValueChangedD>(Control(), kValueChangeEvent, &before, &now, GetInt32TDR()));
    }
    // The program asks. The user presses Return; first is called when he sees the question, and true ends it all.
    void Finish(std::function<void()> first, const std::function<bool()>& isOver) const {
        // Whatever becomes active in place of this window is taken for the question.
        const WindHandle before = WActiveDocWind(0);
        Change(kStop);
        LoopUntil([&] {
            const WindHandle window = WActiveDocWind(0);
            // With no new window there is nothing to answer, so the end is looked for. A question
            // that is up comes first: at its first sight first is called and dropped, and each
            // later look presses Return until the window has gone.
            if (!window || window == before) return isOver();
            if (const auto now = std::exchange(first, nullptr)) return now(), false;
            PressReturn(window);
            return false;
        });
    }
    void Close(const std::function<bool()>& isOver) const {
        WEvent event = {};
        event.what = weCloseBox;
        event.window = HeapGetWindow(Heap());
        // The first look sends the click on the close box from inside the loop, and clearing
        // window marks it as sent. The later looks ask for the end.
        LoopUntil([&] { return event.window ? WSendEvent(&event), event.window = nullptr, false : isOver(); });
    }
};

TEST_F(RTTargetsTest, AProgramThereHearsItsUserHereAndAsksHim) {
    SaveVI<HearsItsUser>(folder, "hears.vi", 1, nullptr, 0, true);
    ASSERT_NO_FATAL_FAILURE(GoOnline());
    const Held<VIRef> opened = OpenThere("hears.vi");
    ASSERT_TRUE(opened);
    VirtualInstrument& vi = *opened->VI();
    const HearingPanel panel{vi};
    ASSERT_EQ(0, ExecBehaviorOf(vi).RunVI(vi, true));
    // The registrations arrive from the target after the start. An event raised earlier would
    // reach nobody.
    for (const uint32_t event : {uint32_t{kValueChangeEvent}, uint32_t{kMouseDownQuestion}})
        ASSERT_TRUE(PumpFor([&] { return IsEventRegistered(panel.Control(), event); }));
    for (int32_t i = 1; i <= 5; i++) {
        panel.Change(i);
        // No turn of the loop lies in between: the panel has to be locked at once, before the
        // target can have heard of the change.
        EXPECT_TRUE(IsPanelLocked(panel.Heap()));
        EXPECT_TRUE(PumpFor([&] { return panel.Answer() == "value " + std::to_string(i); })) << panel.Answer();
        EXPECT_TRUE(PumpFor([&] { return !IsPanelLocked(panel.Heap()); }));
    }

    struct Click final : FilterEventData {
        explicit Click(int* itsCount) : count(itsCount) {}
        // Gets the event as the program has left it. A sum shows both how often this is called and
        // with which value.
        void CarryOut(EventD& answer) override { *count += static_cast<MouseEventD&>(answer).where.v; }
        int* const count;
    };
    int count = 0;
    // Raised with v = 3. The click at h = 1 is refused and adds nothing, and the one at h = 2 adds
    // the program's 30, so 30 in all is right; 3, 33 or 60 would each show a different mistake.
    for (const int16_t h : {int16_t{1}, int16_t{2}}) {  // the program refuses the first one
        EXPECT_TRUE(RaiseQuestion<MouseEventD>(
            panel.Control(), kMouseDownQuestion, [&] { return std::make_unique<Click>(&count); }, Point{3, h}, 1u, 0u));
        EXPECT_TRUE(PumpFor([&] { return panel.Answer() == "click " + std::to_string(h); })) << panel.Answer();
    }
    EXPECT_TRUE(PumpFor([&] { return count != 0; }));
    EXPECT_EQ(30, count) << "as the program has changed it";

    ASSERT_TRUE(PumpFor([&] { return IsEventRegistered({panel.Heap(), 0, kOfVI}, kPanelCloseQuestion); }));
    // The end is the program's reply on its indicator, and after it the panel must still be there.
    // The second try needs both the reply and the closed panel.
    panel.Close([&] { return panel.Answer() == "stays open"; });
    EXPECT_TRUE(IsPanelOpen(vi)) << panel.Answer();
    panel.Close([&] { return panel.Answer() == "closes" && !IsPanelOpen(vi); });
    EXPECT_FALSE(IsPanelOpen(vi)) << panel.Answer();
    EXPECT_TRUE(OpenFrontPanel(&vi, true));
    EXPECT_TRUE(vi.GetExecState() & kVIRuns) << "it has gone on there";

    // With nothing to do at first sight of the question, Return is pressed at the second look.
    panel.Finish(nullptr, [&] { return panel.Answer().find(" to ") != std::string::npos; });
    EXPECT_EQ(0u, panel.Answer().find("yes to ")) << panel.Answer();
    EXPECT_NE("yes to " + std::to_string(getpid()), panel.Answer());
    EXPECT_TRUE(PumpFor([&] { return vi.GetExecState() == kVIIsIdle; }));
    EXPECT_EQ(0, VIRefRelease(opened->refnum));
}

TEST_F(RTTargetsTest, AProgramIsUpdatedWhileItRunsAndOthersGoOn) {
    const auto save = [&](const char* name, uint8_t version) {
        SaveVI<Counts>(folder, name, version, nullptr, 0, true);
    };
    save("oven.vi", 1);
    save("pump.vi", 1);
    ASSERT_NO_FATAL_FAILURE(GoOnline());
    const Held<VIRef> pump = OpenThere("pump.vi"), old = OpenThere("oven.vi");
    for (const Held<VIRef>& one : {pump, old}) {
        ASSERT_TRUE(one);
        ASSERT_EQ(0, ExecBehaviorOf(*one->VI()).RunVI(*one->VI(), true));
        EXPECT_TRUE(PumpFor([&] { return std::atoi(HearingPanel{*one->VI()}.Answer().c_str()) > 0; }));
    }
    // Static, as pump.vi still runs when the test is over, and the function may be called with
    // this address during the cleanup. It is set to 0 for a repeated test.
    static int ends;
    ends = 0;
    const auto count = [](void* its) { ++*static_cast<int*>(its); };
    EXPECT_EQ(0, SetCleanupProcForVI(pump->VI(), count, &ends, kCleanOnIdle));
    // Both the reference and the panel have to go before the VI leaves the host's memory. Then the
    // next OpenThere reads the file again and finds version 2.
    EXPECT_EQ(0, VIRefRelease(old->refnum));
    const auto hasLeft = [&] { return !FPFindVIByRemoteName(target->GetNumber(), "oven.vi"); };
    HearingPanel{*old->VI()}.Close(hasLeft);
    ASSERT_TRUE(hasLeft());
    std::filesystem::remove(folder / "oven.vi");
    save("oven.vi", 2);

    const Held<VIRef> updated = OpenThere("oven.vi");
    ASSERT_TRUE(updated);
    VirtualInstrument& vi = *updated->VI();
    // Stop is typed before the new version starts, so its very first turn ends it. A text that
    // begins with "stopped by" can't come from the old one, whose control was never set to 42.
    const uint8_t typed[] = {0, 0, 0, kStop};
    EXPECT_EQ(0, SetControlFromBytes(vi.Execution().DataBlock()->Header(), 0, typed, sizeof typed, kRunningVersion));
    EXPECT_EQ(0, ExecBehaviorOf(vi).RunVI(vi, false));
    EXPECT_TRUE(PumpFor([&] { return !HearingPanel{vi}.Answer().find("stopped by "); })) << HearingPanel{vi}.Answer();
    // The update must not have ended the other program, not even for a moment.
    EXPECT_EQ(0, ends);
    EXPECT_TRUE(pump->VI()->GetExecState() & kVIRuns);
    for (const Held<VIRef>& one : {pump, updated}) EXPECT_EQ(0, VIRefRelease(one->refnum));
}

TEST_F(RTTargetsTest, AProgramThatDoesNotEndIsNotTakenForTheNewerOne) {
    SaveVI<NeverEnds>(folder, "oven.vi", 1, nullptr, 0, true);
    ASSERT_NO_FATAL_FAILURE(GoOnline());
    const auto hasLeft = [&] { return !FPFindVIByRemoteName(target->GetNumber(), "oven.vi"); };
    // The first round starts version 1, which gets stuck. The other two have version 2 from the
    // same path, and both runs fail with 1000, as the old program can't be removed. The third
    // round shows that the refusal isn't forgotten after the first attempt.
    for (int i = 0; i < 3; i++) {
        const Held<VIRef> opened = OpenThere("oven.vi");
        ASSERT_TRUE(opened);
        VirtualInstrument& vi = *opened->VI();
        ASSERT_TRUE(OpenFrontPanel(&vi, true));
        PumpFor([turns = 0]() mutable { return ++turns > 3; });
        // Even with the panel open, the link must not take this VI for the one that the target has
        // under the same name.
        EXPECT_FALSE(GetRTLink(target->GetNumber())->Holds(vi)) << i;
        EXPECT_EQ(i ? 1000 : 0, ExecBehaviorOf(vi).RunVI(vi, true)) << i;
        EXPECT_TRUE(i || PumpFor([&] { return HearingPanel{vi}.Answer() == "waits"; }));
        EXPECT_EQ(0, VIRefRelease(opened->refnum));
        HearingPanel{vi}.Close(hasLeft);
        // The VI has to be out of memory here before its file is replaced, or the next round would
        // still use version 1.
        ASSERT_TRUE(hasLeft());
        if (i) continue;
        std::filesystem::remove(folder / "oven.vi");
        SaveVI<Counts>(folder, "oven.vi", 2, nullptr, 0, true);
    }
}

TEST_F(RTTargetsTest, APromptClosesWithItsCall) {
    SaveVI<LoadedVI::Run>(folder, "prompt.vi", 1, nullptr, 0, true);
    SaveVI<Prompts<false>>(folder, "asks.vi", 1, "prompt.vi", 0, true);
    ASSERT_NO_FATAL_FAILURE(GoOnline());
    const Held<VIRef> opened = OpenThere("asks.vi");
    ASSERT_TRUE(opened);
    VirtualInstrument &vi = *opened->VI(), &prompt = *FPFindVIByRemoteName(target->GetNumber(), "prompt.vi");
    // The call ends in two ways: its user answers, or the line goes. The second one comes last, as
    // the target is offline after it.
    for (const bool isAnswered : {true, false}) {
        ASSERT_EQ(0, ExecBehaviorOf(vi).RunVI(vi, true));
        EXPECT_TRUE(PumpFor([&] { return IsPanelOpen(prompt); }));
        const uint8_t answer[] = {0, 0, 0, kStop};
        if (isAnswered)
            SetControlFromBytes(vi.Execution().DataBlock()->Header(), 0, answer, sizeof answer, kRunningVersion);
        else
            FindTargetOf(target->GetNumber())->GoOffline(target->GetNumber());
        EXPECT_TRUE(PumpFor([&] { return !IsPanelOpen(prompt); })) << isAnswered;
        // Just the prompt closes. The caller's own panel stays.
        EXPECT_TRUE(IsPanelOpen(vi));
        EXPECT_TRUE(PumpFor([&] { return vi.GetExecState() == kVIIsIdle; }));
        // Takes the stop back, or a following run would end in its first turn.
        const uint8_t none[] = {0, 0, 0, 0};
        SetControlFromBytes(vi.Execution().DataBlock()->Header(), 0, none, sizeof none, kRunningVersion);
    }
    EXPECT_EQ(0, VIRefRelease(opened->refnum));
}

TEST_F(RTTargetsTest, WhatAProgramOpensShowsAlsoWhenItsUserHasClosedItBefore) {
    SaveVI<LoadedVI::Run>(folder, "prompt.vi", 1, nullptr, 0, true);
    SaveVI<Prompts<false>>(folder, "asks.vi", 1, "prompt.vi", 0, true);
    SaveVI<OpensAPanel>(folder, "opens.vi", 1, "prompt.vi", 0, true);
    ASSERT_NO_FATAL_FAILURE(GoOnline());
    for (const char* const name : {"asks.vi", "opens.vi"}) {
        const Held<VIRef> opened = OpenThere(name);
        ASSERT_TRUE(opened);
        VirtualInstrument &vi = *opened->VI(), &prompt = *FPFindVIByRemoteName(target->GetNumber(), "prompt.vi");
        // Sends the program without running it, so that the target has the prompt and can note who
        // sees its panel before anything is called.
        ASSERT_EQ(0, ExecBehaviorOf(vi).DownloadApp(vi));
        ASSERT_TRUE(OpenFrontPanel(&prompt, true));
        // The target has to know of the open panel before it closes, as this test is about what it
        // remembers of a closed one.
        ASSERT_TRUE(PumpFor([&] { return VIHasRemoteFPObserver(&prompt); })) << name;
        HearingPanel{prompt}.Close([&] { return !IsPanelOpen(prompt); });
        ASSERT_EQ(0, ExecBehaviorOf(vi).RunVI(vi, false));
        EXPECT_TRUE(PumpFor([&] { return IsPanelOpen(prompt); })) << name;
        // asks.vi shows the prompt as a call, which waits for an answer, so closing it brings it
        // back. opens.vi just opens the panel and doesn't wait, so that isn't tried.
        const bool isAwaited = name == std::string("asks.vi");
        if (isAwaited) HearingPanel{prompt}.Close([&] { return IsPanelOpen(prompt); });
        EXPECT_TRUE(IsPanelOpen(prompt)) << "it comes back until it is answered";
        const uint8_t stop[] = {0, 0, 0, kStop};
        SetControlFromBytes(vi.Execution().DataBlock()->Header(), 0, stop, sizeof stop, kRunningVersion);
        EXPECT_TRUE(PumpFor([&] { return vi.GetExecState() == kVIIsIdle && !IsPanelOpen(prompt); })) << name;
        EXPECT_EQ(0, VIRefRelease(opened->refnum));
    }
}

// A panel leaves its window for a subpanel, and comes back. Its user goes on operating the program.
TEST_F(RTTargetsTest, SubPanelsShowVIsThatAreFollowedAlready) {
    SaveVI<Counts>(folder, "inner.vi", 1, nullptr, 0, true);
    SaveVI<ShowsInner>(folder, "around.vi", 1, nullptr, 0, true);
    ASSERT_NO_FATAL_FAILURE(GoOnline());
    const Held<VIRef> opened = OpenThere("around.vi"), first = OpenThere("inner.vi");
    ASSERT_TRUE(opened && first);
    VirtualInstrument &vi = *opened->VI(), *inner = first->VI();
    // The flag opens the panel along with the run. So around.vi gets a window and inner.vi has
    // none in the first round below.
    for (VirtualInstrument* const each : {inner, &vi})
        ASSERT_EQ(0, ExecBehaviorOf(*each).RunVI(*each, each == &vi));
    const StdSubPanel* const subPanel = AddSubPanel(vi);
    const auto type = [](const VirtualInstrument& into, int32_t number) {
        const uint8_t value[] = {0, 0, 0, uint8_t(number)};
        SetControlFromBytes(into.Execution().DataBlock()->Header(), 0, value, sizeof value, kRunningVersion);
    };
    int32_t number = 0;
    // Each call types a number that wasn't used before, so the answer can't be an old text. It
    // passes from the panel here to inner.vi on the target, and back through the indicator of
    // around.vi, for instance as "1 inside".
    const auto isHeard = [&](const char* where) {
        type(*inner, ++number);
        return PumpFor([&] { return HearingPanel{vi}.Answer() == std::to_string(number) + where; });
    };
    // Without a window first, then twice with one: the panel moves into the subpanel each time,
    // and a window comes back only where there was one.
    for (const bool hasWindow : {false, true, true}) {
        EXPECT_TRUE(!hasWindow || OpenFrontPanel(inner, true));
        type(vi, kShows);
        EXPECT_TRUE(PumpFor([&] { return SubPanelGetVI(subPanel) == inner && SubPanelGetVIHeap(subPanel); }));
        EXPECT_TRUE(isHeard(" inside")) << hasWindow;
        EXPECT_TRUE(!hasWindow || !VIPanelHasKeyFocus(inner)) << "the program has given it the keys once, not again";
        type(vi, kShowsNone);
        EXPECT_TRUE(PumpFor([&] { return !SubPanelGetVI(subPanel) && IsPanelOpen(*inner) == hasWindow; })) << hasWindow;
        EXPECT_TRUE(isHeard("")) << hasWindow;
    }

    // The window stays while nobody sees the subpanel.
    ClosePanel(vi.GetFPHeap());
    type(vi, kShows);
    EXPECT_TRUE(isHeard(" inside"));
    // Waits for what the target has sent. Otherwise the check below could pass just because the
    // news hasn't come yet.
    EXPECT_EQ(0, AllFPClientConnections()[0]->Sync());
    EXPECT_TRUE(IsPanelOpen(*inner) && !SubPanelGetVI(subPanel));
    EXPECT_TRUE(OpenFrontPanel(&vi, true));
    type(vi, kShowsNone);
    EXPECT_TRUE(isHeard(""));

    // It also stays while its user types. When he has closed it, a copy shows, as the VI isn't in memory any more.
    EXPECT_TRUE(OpenFrontPanel(inner, true));
    auto* const control = static_cast<Grouper*>(HeapUIDToObj(inner->GetFPHeap(), kNumber));
    // With text selected in its control, inner.vi counts as being typed into, so its panel isn't
    // taken away from the user.
    SelectTextRange(static_cast<Label*>(FindPart(control, kNumberTextPart)), 0, INT_MAX);
    type(vi, kShows);
    EXPECT_TRUE(isHeard(" inside"));
    EXPECT_EQ(0, AllFPClientConnections()[0]->Sync());
    ASSERT_FALSE(SubPanelGetVI(subPanel));
    // The last reference and the window go, so inner.vi leaves memory. The target still shows it,
    // so the subpanel gets something to show in its place.
    EXPECT_EQ(0, VIRefRelease(first->refnum));
    const auto hasLeft = [&] { return !FPFindVIByRemoteName(target->GetNumber(), "inner.vi"); };
    HearingPanel{*inner}.Close(hasLeft);
    ASSERT_TRUE(hasLeft());
    EXPECT_TRUE(PumpFor([&] { return SubPanelGetVI(subPanel) != nullptr; }));
    const Held<VIRef> again = OpenThere("inner.vi");
    ASSERT_TRUE(again);
    // The VI opened now is a new object, so the old pointer must not be used any longer. The
    // subpanel changes from the copy to this one.
    inner = again->VI();
    EXPECT_TRUE(OpenFrontPanel(inner, true));
    EXPECT_TRUE(PumpFor([&] { return SubPanelGetVI(subPanel) == inner && VIHasRemoteFPObserver(inner); }));
    EXPECT_TRUE(isHeard(" inside"));

    type(vi, kStop);
    EXPECT_TRUE(PumpFor([&] { return !SubPanelGetVI(subPanel) && IsPanelOpen(*inner); })) << "as after runs here";
    EXPECT_TRUE(PumpFor([&] { return vi.GetExecState() == kVIIsIdle; }));
    for (const Held<VIRef>& one : {opened, again}) EXPECT_EQ(0, VIRefRelease(one->refnum));
}

TEST_F(RTTargetsTest, WhoOpensAProgramAgainSeesThatItRuns) {
    SaveVI<Counts>(folder, "count.vi", 1, nullptr, 0, true);
    ASSERT_NO_FATAL_FAILURE(GoOnline());
    const Held<VIRef> first = OpenThere("count.vi");
    ASSERT_TRUE(first);
    ASSERT_EQ(0, ExecBehaviorOf(*first->VI()).RunVI(*first->VI(), true));
    const HearingPanel before{*first->VI()};
    EXPECT_TRUE(PumpFor([&] { return std::atoi(before.Answer().c_str()) > 0; }));
    // The test gives up its reference and the panel but stops nothing: the program counts on at
    // the target while the host knows nothing of it.
    EXPECT_EQ(0, VIRefRelease(first->refnum));
    const auto hasLeft = [&] { return !FPFindVIByRemoteName(target->GetNumber(), "count.vi"); };
    before.Close(hasLeft);
    ASSERT_TRUE(hasLeft());

    const Held<VIRef> again = OpenThere("count.vi");
    ASSERT_TRUE(again);
    VirtualInstrument& vi = *again->VI();
    ASSERT_TRUE(OpenFrontPanel(&vi, true));
    // Nobody runs the VI here this time. Both the state and the numbers have to come from the
    // target, as soon as the panel is open.
    EXPECT_TRUE(
        PumpFor([&] { return vi.GetExecState() & kVIRuns && std::atoi(HearingPanel{vi}.Answer().c_str()) > 0; }));
    BaseMenu* owner = nullptr;
    EXPECT_TRUE(MenuFindItemByTag(GetVIRunTimeMenu(&vi), AsPStr("m"), true, &owner)) << "its menu is there, too";
    EXPECT_EQ(0, VIRefRelease(again->refnum));
}

// Whatever its program still does there.
TEST_F(RTTargetsTest, AProgramLeavesTheHostWhenNobodyThereNeedsIt) {
    for (const char* const name : {"once.vi", "again.vi", "run.vi", "turns.vi"})
        SaveVI<Counts>(folder, name, 1, nullptr, 0, true);
    ASSERT_NO_FATAL_FAILURE(GoOnline());
    const auto hasLeft = [&](const char* name) { return !FPFindVIByRemoteName(target->GetNumber(), name); };
    for (const char* const name : {"once.vi", "again.vi"}) {
        const Held<VIRef> opened = OpenThere(name);
        ASSERT_TRUE(opened);
        VirtualInstrument& vi = *opened->VI();
        // again.vi runs continuously and once.vi a single time; either must leave the host when
        // its panel closes, with its program still at work.
        const bool isAgain = name[0] == 'a';
        ASSERT_TRUE(OpenFrontPanel(&vi, true));
        ASSERT_EQ(0, isAgain ? ExecBehaviorOf(vi).RunVIContinuously(vi) : ExecBehaviorOf(vi).RunVI(vi, true));
        const HearingPanel panel{vi};
        EXPECT_TRUE(PumpFor([&] { return std::atoi(panel.Answer().c_str()) > 0; }));
        EXPECT_TRUE(PumpFor([&] { return vi.Execution().GetFreeRun() == isAgain; }));
        EXPECT_EQ(0, VIRefRelease(opened->refnum));
        panel.Close([&] { return hasLeft(name); });
        EXPECT_TRUE(hasLeft(name)) << name;
    }
    for (const char* const name : {"run.vi", "turns.vi"}) {  // a program here runs it by a reference
        const Held<VIRef> opened = OpenThere(name);
        ASSERT_TRUE(opened);
        VirtualInstrument& vi = *opened->VI();
        // With 0 the call doesn't wait for the end of the run, so the test can go on while the VI
        // runs.
        uint8_t waits = 0;
        CalledMethod run(1003, {{}, {GetBooleanTDR(), &waits}});
        EXPECT_EQ(0, opened->owner->VIDoMethod(*opened, run));
        EXPECT_TRUE(PumpFor([&] { return vi.GetExecState() & kVIRuns; }));
        if (name[0] == 't') {
            EXPECT_EQ(0, ExecBehaviorOf(vi).RunVIContinuously(vi));
            EXPECT_TRUE(PumpFor([&] { return vi.Execution().GetFreeRun(); }));
            // Under a continuous run each stop is followed by a new start, which finds 42 again.
            // So the VI keeps running although the text says that it has stopped.
            const uint8_t stop[] = {0, 0, 0, kStop};
            EXPECT_EQ(0, SetControlFromBytes(vi.Execution().DataBlock()->Header(), 0, stop, 4, kRunningVersion));
            EXPECT_TRUE(PumpFor([&] { return HearingPanel{vi}.Answer().find("stopped") == 0; })) << "and again";
        }
        // No panel was opened for these two, so the reference alone has kept them here.
        EXPECT_EQ(0, VIRefRelease(opened->refnum));
        EXPECT_TRUE(PumpFor([&] { return hasLeft(name); })) << name;
    }
}

TEST_F(RTTargetsTest, APromptAlsoReachesWhoHasClosedThePanelOfItsProgram) {
    SaveVI<LoadedVI::Run>(folder, "prompt.vi", 1, nullptr, 0, true);
    SaveVI<Prompts<true>>(folder, "asks.vi", 1, "prompt.vi", 0, true);
    ASSERT_NO_FATAL_FAILURE(GoOnline());
    const Held<VIRef> opened = OpenThere("asks.vi");
    ASSERT_TRUE(opened);
    VirtualInstrument& vi = *opened->VI();
    ASSERT_EQ(0, ExecBehaviorOf(vi).RunVI(vi, true));
    // The target has to see this viewer first. Prompts<true> waits for a panel that was seen and
    // is seen no more, and would otherwise wait on.
    ASSERT_TRUE(PumpFor([&] { return VIHasRemoteFPObserver(&vi); }));
    EXPECT_EQ(0, VIRefRelease(opened->refnum));
    const auto find = [&](const char* name) { return FPFindVIByRemoteName(target->GetNumber(), name); };
    HearingPanel{vi}.Close([&] { return !find("asks.vi"); });
    ASSERT_FALSE(find("asks.vi"));
    EXPECT_TRUE(PumpFor([&] {
        // Neither VI is left here, so the prompt can't open from memory. The target sends its
        // panel, which appears under this name.
        const VirtualInstrument* const sent = find("qxfpp0.vi");  // the prompt has left memory here, too
        return sent && IsPanelOpen(*sent);
    }));
}

// While the user has its question, or while it handles what he did.
TEST_F(RTTargetsTest, ATargetMayGoAtAnyTimeAndComeBack) {
    SaveVI<HearsItsUser>(folder, "hears.vi", 1, nullptr, 0, true);
    ASSERT_NO_FATAL_FAILURE(GoOnline());
    const Held<VIRef> opened = OpenThere("hears.vi");
    ASSERT_TRUE(opened);
    VirtualInstrument& vi = *opened->VI();
    const HearingPanel panel{vi};
    QXTarget* const its = FindTargetOf(target->GetNumber());
    // Three traces of a run that the host has to remove by itself when the line goes: the state,
    // the lock of the panel and the registered events.
    const auto hasEnded = [&] {
        return vi.GetExecState() == kVIIsIdle && !IsPanelLocked(panel.Heap()) &&
               !IsEventRegistered(panel.Control(), kValueChangeEvent);
    };
    for (int i = 0; i < 2; i++) {
        ASSERT_EQ(0, ExecBehaviorOf(vi).RunVI(vi, false));
        ASSERT_TRUE(PumpFor([&] { return IsEventRegistered(panel.Control(), kValueChangeEvent); }));
        // 3 in the first round and 4 in the second, so a text left over from the first can't pass
        // for an answer.
        panel.Change(3 + i);
        EXPECT_TRUE(PumpFor([&] { return panel.Answer() == "value " + std::to_string(3 + i); })) << panel.Answer();
        EXPECT_TRUE(PumpFor([&] { return !IsPanelLocked(panel.Heap()); }));
        // The line is cut when the question is on the screen, before anyone presses Return. The
        // run must end here although no answer can reach the program.
        panel.Finish([&] { EXPECT_EQ(0, its->GoOffline(target->GetNumber())); }, hasEnded);
        EXPECT_TRUE(hasEnded()) << vi.GetExecState();
        ASSERT_EQ(0, its->GoOnline(target->GetNumber(), true));
    }
    ASSERT_EQ(0, ExecBehaviorOf(vi).RunVI(vi, false));
    ASSERT_TRUE(PumpFor([&] { return IsEventRegistered(panel.Control(), kValueChangeEvent); }));
    // The stopped target can't handle the change, so the lock is still held when the process is
    // killed. Without the host's own cleanup the panel would stay locked.
    StopTarget();
    panel.Change(5);
    EXPECT_TRUE(IsPanelLocked(panel.Heap()));
    KillTarget();
    EXPECT_TRUE(PumpFor(hasEnded)) << vi.GetExecState();
    EXPECT_EQ(uint32_t{kCntxtOffline}, BindingState());
    EXPECT_EQ(0, VIRefRelease(opened->refnum));
}

TEST_F(RTTargetsTest, ItsUserIsToldOnlyOfATargetThatWasLost) {
    SaveVI<Counts>(folder, "count.vi", 1, nullptr, 0, true);
    ASSERT_NO_FATAL_FAILURE(GoOnline());
    const Held<VIRef> opened = OpenThere("count.vi");
    ASSERT_TRUE(opened);
    VirtualInstrument& vi = *opened->VI();
    QXTarget* const its = FindTargetOf(target->GetNumber());
    // The loss comes second, as a killed target can't be used again.
    for (const bool isLost : {false, true}) {
        ASSERT_EQ(0, ExecBehaviorOf(vi).RunVI(vi, true));
        const WindHandle panel = HeapGetWindow(vi.GetFPHeap());
        int alerts = 0, turns = 0;
        isLost ? KillTarget() : void(its->GoOffline(target->GetNumber()));
        LoopUntil([&] {
            const WindHandle window = WActiveDocWind(0);
            // A window other than the panel is the alert. It is counted and dismissed with Return,
            // and may come up again after that.
            if (window && window != panel) return alerts++, PressReturn(window), false;
            // Ten more looks after the VI is idle, so an alert that comes late is counted too.
            return vi.GetExecState() == kVIIsIdle && ++turns > 10;
        });
        EXPECT_EQ(isLost, alerts > 0);
        // Leaving on purpose allows the host back in at once. With the process gone nobody
        // listens, which gives 63.
        EXPECT_EQ(isLost ? 63 : 0, its->GoOnline(target->GetNumber(), true));
    }
    EXPECT_EQ(0, VIRefRelease(opened->refnum));
}

TEST_F(RTTargetsTest, PanelsAreDrawnWhileTheTargetIsSilent) {
    SaveVI<Counts>(folder, "count.vi", 1, nullptr, 0, true);
    ASSERT_NO_FATAL_FAILURE(GoOnline());
    const Held<VIRef> opened = OpenThere("count.vi");
    ASSERT_TRUE(opened);
    VirtualInstrument& vi = *opened->VI();
    ASSERT_EQ(0, ExecBehaviorOf(vi).RunVI(vi, true));
    ASSERT_TRUE(IsPanelOpen(vi));
    static struct {
        std::function<void()> answer;
        WindHandle window;
        uint32_t shown, start;
        bool isCleared, isDrawn;
        // A point near the lower left corner, 5 pixels from either edge.
        uint32_t Pixel() const { return WindowsFixture::PixelAt(window, 5, RectHeight(&(*window)->contentRect) - 5); }
    } its;
    // Killing the target is what ends the call of AbortVI below, which waits for an answer that
    // doesn't come.
    its = {[this] { KillTarget(); }, HeapGetWindow(vi.GetFPHeap()), 0, 0, false, false};
    ASSERT_TRUE(PumpFor([] { return (its.shown = its.Pixel()) != 0xFFFFFF; }));
    StopTarget();
    struct Turn {
        static void Look(uint64_t, uint64_t, uint64_t, uint64_t) {
            if (!std::exchange(its.isCleared, true)) {
                // A width and height of 0 clear the whole window, and the last 1 asks for an
                // expose event. The panel shows again only if that event is handled, which has to
                // happen while AbortVI waits.
                XClearArea(gDisplay, WGetXWindow(its.window), 0, 0, 0, 0, 1);
                EXPECT_NE(its.shown, its.Pixel());
            }
            its.isDrawn = its.Pixel() == its.shown;
            // Once the panel is drawn, or after 10 seconds without success, the target is killed.
            // Otherwise the test would be stuck in AbortVI.
            if (its.isDrawn || MilliSecs() - its.start > 10000) return its.answer();
            PostUserProcAfterDelay(20, Look, 0, 0);
        }
    };
    its.start = MilliSecs();
    // Posted before AbortVI, as nothing after that call runs until the line is gone.
    PostUserProcAfterDelay(20, Turn::Look, 0, 0);
    EXPECT_EQ(66, ExecBehaviorOf(vi).AbortVI(vi, false));
    EXPECT_TRUE(its.isDrawn);
    EXPECT_EQ(0, VIRefRelease(opened->refnum));
}

TEST_F(RTTargetsTest, TheHostMayEndWhileProgramsRunThere) {
    SaveVI<Counts>(folder, "count.vi", 1, nullptr, 0, true);
    ASSERT_NO_FATAL_FAILURE(GoOnline());
    const Held<VIRef> opened = OpenThere("count.vi");
    ASSERT_TRUE(opened);
    EXPECT_EQ(0, opened->VI()->Execution().Go());
    EXPECT_TRUE(opened->VI()->GetExecState() & kVIRuns);
    EXPECT_EQ(0, VIRefRelease(opened->refnum));
    // The destructor then stops the panel protocol before it releases the context, with the
    // program still running at the target.
    endsOnline = true;
}

// Takes the messages on the line apart and changes some of the answers.
class OtherAnswers {
public:
    // The first 0 to 7 messages pass unchanged, so that many lines get beyond their welcome. The
    // own generator keeps the test's sequence free of how many messages happen to come.
    explicit OtherAnswers(FuzzRandom& random) : m_random(random()), m_whole(random() % 8) {}
    bool operator()(size_t line, std::string* bytes) {
        if (line) return false;  // that of the panels
        // What has come is moved to m_came, and bytes is filled again with whole messages. A
        // message that isn't complete stays behind for the next call, as messages needn't arrive
        // in one piece.
        m_came += std::exchange(*bytes, std::string());
        for (bool isOver = false; m_came.size() >= RTMessage::kHeaderSize;) {
            RTMessage message = RTMessage::ReadHeader(reinterpret_cast<const uint8_t*>(m_came.data()));
            const size_t size = RTMessage::kHeaderSize + message.words[RTMessage::kDataSize];
            if (m_came.size() < size) break;
            message.data.assign(m_came.begin() + RTMessage::kHeaderSize, m_came.begin() + size);
            m_came.erase(0, size);
            if (m_whole)
                m_whole--;
            else if (m_random() % 2)
                isOver = Change(&message);
            const size_t before = bytes->size();
            bytes->resize(before + RTMessage::kHeaderSize);
            message.WriteHeader(reinterpret_cast<uint8_t*>(bytes->data() + before));
            bytes->append(message.data.begin(), message.data.end());
            // Stops after this message. Whatever has come behind it isn't passed on by this call.
            if (isOver) return true;
        }
        return false;
    }

private:
    // Half of the numbers are below 16, so they may hit real counts, kinds and errors; the others
    // can be anything.
    uint32_t AnyNumber() { return m_random() % 2 ? m_random() % 16 : m_random(); }
    bool Change(RTMessage* message) {
        RTBytes& data = message->data;
        switch (m_random() % 6) {
            case 0:
            case 1:
                message->words[m_random() % 2 ? RTMessage::kFirst : RTMessage::kError] = AnyNumber();
                return false;
            case 2:
                // From nothing up to 8 bytes more than there were: 4 bytes become 0 to 12.
                data.resize(m_random() % (data.size() + 9));
                return false;
            case 3:  // a long list perhaps, in place of a short one
                // Adds up to 11 numbers, each as four bytes with the highest first, as in the
                // protocol: 258 becomes 0, 0, 1, 2.
                for (uint32_t left = m_random() % 12; left; left--)
                    for (const uint32_t number = AnyNumber(); const int shift : {24, 16, 8, 0})
                        data.push_back(static_cast<uint8_t>(number >> shift));
                return false;
            case 4:
                message->words[m_random() % 25] = AnyNumber();
                return true;  // it may answer another question
            default:
                if (data.empty()) return false;
                const std::string damaged = Damaged(std::string(data.begin(), data.end()), m_random);
                data.assign(damaged.begin(), damaged.end());
                return false;
        }
    }

    FuzzRandom m_random;
    uint32_t m_whole;
    std::string m_came;
};

TEST_F(RTTargetsTest, FuzzedAnswersDoNoHarm) {
    SaveVI<LoadedVI::Run>(folder, "part.vi", 1, nullptr, 0, true);
    SaveVI<Counts>(folder, "count.vi", 1, "part.vi", 0, true);
    gDebugSwitches.unattended = 1;  // the host's user would be told of each line that ends
    // This relay lives just long enough to provide a port. The context keeps that one address, and
    // each round starts its own relay there.
    const uint16_t relayed = Relay(port, nullptr).port;
    ASSERT_NO_FATAL_FAILURE(MakeTarget(relayed));
    const uint64_t context = target->GetNumber();
    OpenRequest request;
    request.open = kOpenTrusted;
    ASSERT_EQ(0, ApplicationOf(context)->OpenVIRefByPath(AutoPath(P(folder / "count.vi")), request));
    VirtualInstrument& vi = *request.ref->VI();
    uint32_t runs = 0;
    const uint32_t all = Fuzz(20, [&](FuzzRandom& random) {
        const Relay relay(port, OtherAnswers(random), relayed);
        // The result isn't checked, as the welcome itself may be damaged. The steps below have to
        // cope with a context that is offline.
        FindTargetOf(context)->GoOnline(context, true);
        for (uint32_t left = random() % 8 + 1; left; left--) {
            std::vector<uint8_t> profile;
            TargetExecBehavior& machine = ExecBehaviorOf(vi);
            // The numbers 7 to 9 also lead to RunVI, so it takes three steps in ten.
            switch (random() % 10) {
                case 0:
                    machine.PauseVI(vi);
                    machine.ContinueVI(vi);
                    break;
                case 1:
                    machine.AbortVI(vi, false);
                    break;
                case 2:
                    FindTargetOf(context)->GetDescription(context);
                    break;
                case 3:
                    SwitchProfilerOfTarget(context, random() % 2, random() % 2);
                    GetProfileOfTarget(context, &profile);
                    break;
                case 4:
                    ReportDownloadLogToContext(context);
                    break;
                case 5:
                    ResetRTTarget(context);
                    break;
                case 6:
                    for (int i = 0; i < 5; i++) PumpOnce();
                    break;
                default:
                    runs += !machine.RunVI(vi, random() % 2);
                    break;
            }
        }
        // The link and the state of the context must agree: both say that it is online, or neither
        // does. They may differ for a moment, so the test waits for it.
        const auto isKnown = [&] { return (GetRTLink(context) != nullptr) == (BindingState() == kCntxtHostSide); };
        EXPECT_TRUE(PumpFor(isKnown)) << "whether it is on line";
        FindTargetOf(context)->GoOffline(context);
        // However the answers were changed, the VI may not be left as running once the line is
        // gone.
        EXPECT_TRUE(PumpFor([&] { return vi.GetExecState() == kVIIsIdle; })) << vi.GetExecState();
    });
    gDebugSwitches.unattended = 0;
    // With 20 rounds at least 6 runs must have started, or the changed answers have tested little
    // more than refusals.
    EXPECT_LT(all / 4, runs);
    EXPECT_EQ(0, VIRefRelease(request.ref->refnum));
}

}  // namespace
