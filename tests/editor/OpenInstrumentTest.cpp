/*
 * Checks what happens to programs from opening to leaving memory: when they run, whose window
 * keeps them, what the user is told and what is printed. Each test saves small VIs into the
 * fixture's folder with SaveVI, opens them by path and turns the main loop until the expected
 * state is reached. The programs run the functions Counts and Pumps, which talk to the tests
 * through the atomics gRuns and gStops. These are shared by the tests, so the fixture resets them
 * first.
 */
#include "editor/OpenInstrument.h"

#include "AppTexts.h"
#include "DebugCapture.h"
#include "QXManager/PrintManager.h"
#include "QXManager/PrintSettings.h"
#include "XServer.h"
#include "debugger/AlertLog.h"
#include "editor/ProgressProc.h"
#include "events/EventRecords.h"
#include "execsys/DataSpace.h"
#include "execsys/LoadingPrograms.h"
#include "execsys/PanelTransfer.h"
#include "heapobjs/OHExtension.h"
#include "panel/PanelEvents.h"
#include "panel/PanelOpening.h"
#include "panel/UpdateQueue.h"
#include "qxrt/References.h"
#include "saveload/SavedVI.h"
#include "server/MethodCalls.h"
#include "server/References.h"
#include "vi/Above.h"
#include "windows/WindowsFixture.h"

namespace {

std::atomic<int32_t> gRuns;
std::atomic<bool> gStops;  // the program ends by itself
// Only the diagram itself is replaced; the other states take the usual way through LoadedVI::Run.
// The diagram ends in one step, so gRuns is the number of runs.
int64_t Counts(DSHeader* program, QE* element, int64_t state) {
    if (state != kDiagram) return LoadedVI::Run(program, element, state);
    gRuns++;
    return kEndOfDiagram;
}

class OpenInstrumentThreadTest : public LoadingProgramsThreadTest {
protected:
    OpenInstrumentThreadTest() {
        gRuns = 0;
        gStops = false;
        EXPECT_TRUE(StartXServer());
        EXPECT_EQ(0, GetWindowManagerService()->Acquire());
        EXPECT_TRUE(WStartUserInterface());
        ServePanelsOfPrograms();
    }
    // The programs may still have windows, so their context closes before the window manager is
    // released.
    ~OpenInstrumentThreadTest() override {
        CloseContext();
        GetWindowManagerService()->Release();
    }
    LinkIdentity Id(const char* name) { return LinkId(name, *context, (folder / name).c_str()); }
    // kLoadSearchesNot is added to each call, so a file that is missing isn't looked for
    // elsewhere.
    MgErr Open(const char* name, VirtualInstrument** vi, uint64_t flags) {
        return OpenInstrument(*context, P(folder / name), vi, flags | kLoadSearchesNot);
    }
    // Sets bits in one byte of the saved record and clears none. Without RChanged the file would
    // close without the new byte.
    void SetFlags(const char* name, int at, char bits) {
        uint32_t file = 0;
        PathRef path = P(folder / name);
        UHandle record = nullptr;
        ASSERT_EQ(0, ROpenFile(&path, 0, &file, nullptr, nullptr));
        ASSERT_EQ(0, RGet(file, FourCC("QXSR"), 0, &record));
        (*record)[at] |= uint8_t(bits);
        RChanged(record);
        ASSERT_EQ(0, RCloseFile(file));
    }
    // The condition is tested before each turn of the loop, so nothing is pumped if it holds
    // already. After ten seconds it gives up and returns false, and a test fails instead of
    // hanging.
    static bool Until(const std::function<bool()>& is) {
        for (const uint32_t start = MilliSecs(); !is();) {
            if (MilliSecs() - start > 10000) return false;
            WMainLoop(false);
        }
        return true;
    }
    StartTypes types;
};

TEST_F(OpenInstrumentThreadTest, AProgramWithoutAWindowGoesWhenItHasRun) {
    SaveVI<Counts>(folder, "a.vi", 1, nullptr, 0, true, true);
    // The same file is opened again and again, and each round needs its own run and the VI gone
    // from memory, so a program left over from one round is noticed in that round.
    for (int32_t i = 1; i <= 20; i++) {
        VirtualInstrument* vi = nullptr;
        ASSERT_EQ(0, Open("a.vi", &vi, kLoadQuietly));
        ASSERT_TRUE(Until([&] { return gRuns == i && !FindVIByIdentity(Id("a.vi")); })) << i;
    }
}

// The negated state brings it back to the same place, so the program keeps running without
// blocking its thread until gStops is set. An element with an rAction goes the usual way instead.
int64_t Pumps(DSHeader* program, QE* element, int64_t state) {
    if (state != kDiagram || element->rAction) return LoadedVI::Run(program, element, state);
    return gStops ? kEndOfDiagram : -state;
}
// It calls a VI whose panel shows, too.
TEST_F(OpenInstrumentThreadTest, AClosedWindowEndsItsProgramAndNoOther) {
    SaveVI<Counts>(folder, "gauge.vi", 2, nullptr, 0, true);
    SaveVI<Pumps>(folder, "pump.vi", 1, "gauge.vi", 0, true, true, {.runsWhereCalled = true});
    const auto isThere = [&] { return FindVIByIdentity(Id("pump.vi")) != nullptr; };
    VirtualInstrument *gauge = nullptr, *pump = nullptr;
    enum WhoKnows { kNobody, kHolderOfReference, kProgram };
    // With nobody else involved the close box ends the program. A holder of a reference or a
    // program that handles the event itself keeps it running until one of them ends it. The round
    // of kProgram has to be the last, because gStops stays true after it and would end pump.vi in
    // any later round.
    for (const WhoKnows who : {kNobody, kHolderOfReference, kProgram}) {
        ASSERT_EQ(0, Open("pump.vi", &pump, kLoadOpensPanel));
        ASSERT_EQ(0, Open("gauge.vi", &gauge, kLoadOpensPanel));
        ASSERT_TRUE(pump->Execution().IsRunning());
        ObjectHeap* const panel = pump->GetFPHeap();
        uint32_t queue = 0;
        ASSERT_EQ(0, AllocEventQueue(0, &queue));
        // The event is registered in all three rounds, but the last value is true only for
        // kProgram. So a registration alone doesn't keep the window.
        const EventRegistration closing{queue, InterfaceEvent(EventsOfPanel(panel), kPanelCloseEvent), who == kProgram};
        ASSERT_EQ(0, ChangeEventRegistrations({&closing, 1}));
        if (who == kHolderOfReference) SetPurgeability(*pump, false);
        pump->Execution().SetFreeRun(true);
        WSendCloseBox(HeapGetWindow(panel));
        if (who != kNobody) {
            // Fifty turns give a wrong ending the time to happen before the check that the program
            // still runs.
            for (int i = 0; i < 50; i++) WMainLoop(false);
            ASSERT_TRUE(isThere() && pump->Execution().IsRunning()) << who;
            if (who == kHolderOfReference) {
                SetPurgeability(*pump, true);
                AbortAndCloseVI(*pump);
            } else {
                gStops = true;
            }
        }
        EXPECT_TRUE(Until([&] { return !isThere(); })) << who;
        DestroyEventQueue(queue);
        // The called VI must be the very same object and keep its panel, although its caller has
        // gone.
        ASSERT_EQ(gauge, FindVIByIdentity(Id("gauge.vi"))) << who;
        EXPECT_TRUE(IsPanelOpen(*gauge));
    }
}

class StartedProgramThreadTest : public OpenInstrumentThreadTest {  // by another one, which also shows its panel
protected:
    // Opens pump.vi by reference, shows its panel and runs it by method 1003. With waits set the
    // call comes back with 55 and leaves the unfinished run in pending; without it the result is 0
    // and the program goes on alone.
    void Start(uint8_t waits) {
        SaveVI<Pumps>(folder, "pump.vi", 1, nullptr, 0, true);
        OpenRequest request;
        const AutoPath path(P(folder / "pump.vi"));
        ASSERT_EQ(0, ApplicationOf(*context)->OpenVIRefByPath(path, request));
        refnum = request.ref->refnum;
        pump = request.ref->VI();
        ASSERT_TRUE(OpenFrontPanel(pump, true));
        CalledMethod run(1003, {{}, {GetBooleanTDR(), &waits}});
        run.pending = &pending;
        ASSERT_EQ(waits ? 55 : 0, request.ref->owner->VIDoMethod(*request.ref, run));
    }
    bool HasGone() {
        return Until([this] { return !FindVIByIdentity(Id("pump.vi")); });
    }
    uint32_t refnum = 0;
    VirtualInstrument* pump = nullptr;
    AsyncRef* pending = nullptr;
};

// A menu of programs ends when it has started one.
TEST_F(StartedProgramThreadTest, ItGoesOnWithoutTheReferenceWhileItShows) {
    Start(false);
    EXPECT_EQ(0, VIRefRelease(refnum));
    // Nothing is left to be told of the program's end, so only its window and its run keep it.
    EXPECT_FALSE(ProgramOf(pump)->topQE.rAction);
    ClosePanel(pump->GetFPHeap());  // as a program does before it ends
    pump->Execution().Abort();
    EXPECT_TRUE(HasGone());
}

TEST_F(StartedProgramThreadTest, ItsWindowStaysWhileTheOtherOneWaits) {
    Start(true);
    // The callback takes over the run's reference and drops it at once, since the temporary holder
    // dies at the end of the statement.
    pending->callback = [](AsyncRef* run, void*) { Held<AsyncRef>::Adopt(run); };
    WSendCloseBox(HeapGetWindow(pump->GetFPHeap()));
    ASSERT_TRUE(IsPanelOpen(*pump)) << "nobody else could end it";
    // The same click that did nothing before closes the window now, because the run is over and
    // the reference has been given back.
    pump->Execution().Abort();
    EXPECT_TRUE(Until([this] { return !pump->Execution().IsRunning(); }));
    EXPECT_EQ(0, VIRefRelease(refnum));
    WSendCloseBox(HeapGetWindow(pump->GetFPHeap()));
    EXPECT_TRUE(HasGone());
}

// What isn't there, or has no place of its own, keeps the others from nothing.
TEST_F(OpenInstrumentThreadTest, SomeStartWithTheApplication) {
    SaveVI<Counts>(folder, "a.vi", 1, nullptr, 0, true, true);
    SaveVI<Counts>(folder, "b.vi", 1, nullptr, 0, true, true);
    // Four bytes with the number of paths, highest byte first, then the paths one after the other.
    std::string list("\0\0\0\4", 4);
    for (const PathRef& path :
         {P(folder / "a.vi"), PathRef(PathRef::kRelative).Append("a.vi"), P(folder / "none.vi"), P(folder / "b.vi")}) {
        const AutoPath its(path);
        // The first call only measures, the second one writes into the string of that size.
        std::string bytes(size_t(FFlattenPath(its, nullptr)), '\0');
        FFlattenPath(its, reinterpret_cast<uint8_t*>(bytes.data()));
        list += bytes;
        // Each path starts at a multiple of 4: a list of 25 bytes grows to 28, the new ones being
        // zero.
        list.resize((list.size() + 3) & ~size_t{3});
    }
    const DebugCapture ignored;
    const AppTexts texts;
    // A reference to the application's own field, so creating the file in memory puts it in place
    // of the file with the texts. The old number is kept in ofTexts.
    uint32_t& file = static_cast<TestApp&>(*MGApp()).resFile;
    const uint32_t ofTexts = file;
    ASSERT_EQ(0, RCreateMemFile(&file, 0, 0));
    ASSERT_EQ(0, RAdd(HandleOf(list), file, FourCC("PTH#"), 200, nullptr));
    CallAutoLaunchVIs(*context);
    // Two of the four paths can start, and b.vi comes after both that can't.
    EXPECT_TRUE(Until([] { return gRuns == 2; }));
    // The file with the texts is back in its place before the other one closes.
    ASSERT_EQ(0, RCloseFile(std::exchange(file, ofTexts)));
}

// Only a.vi is opened by the test; b.vi comes into memory as the VI that it calls, and the bit in
// its file is what opens its window. The single run is that of a.vi.
TEST_F(OpenInstrumentThreadTest, PanelsOpenWithTheirVIs) {
    SaveVI<Counts>(folder, "a.vi", 1, "b.vi", 0, true, true);
    SaveVI<Counts>(folder, "b.vi", 1, nullptr, 0, true);
    SetFlags("b.vi", 6, 0x04);  // whenever it is loaded
    const auto hasWindow = [](const VirtualInstrument* vi) {
        return vi->GetFPHeap() && HeapGetWindow(vi->GetFPHeap());
    };
    VirtualInstrument *vi = nullptr, *same = nullptr;
    ASSERT_EQ(0, Open("a.vi", &vi, kLoadQuietly | kLoadOpensPanel));
    const VirtualInstrument* const b = FindVIByIdentity(Id("b.vi"));
    ASSERT_TRUE(vi && b);
    EXPECT_TRUE(hasWindow(vi));
    EXPECT_TRUE(hasWindow(b));
    EXPECT_TRUE(Until([] { return gRuns == 1; }));
    const PathRef name(PathRef::kRelative);
    // A bare name is enough for a VI that is in memory already.
    EXPECT_EQ(0, OpenInstrument(*context, PathRef(name).Append("a.vi"), &same, kLoadQuietly | kLoadRunsNot));
    EXPECT_EQ(vi, same);
    EXPECT_EQ(7, OpenInstrument(*context, PathRef(name).Append("none.vi"), &same, kLoadQuietly));
    // It pointed to a.vi from the call before, so a failed call has to clear it.
    EXPECT_FALSE(same);
}

// Two files with the same name can't be in one context together. Opening the same path twice gives
// the same VI, but the copy from the other folder fails with 1445, and the loaded one isn't handed
// out in its place.
TEST_F(OpenInstrumentThreadTest, NoOtherProgramOpensThanTheChosenFile) {
    std::filesystem::create_directories(folder / "other");
    SaveVI<Counts>(folder, "a.vi", 1, nullptr, 0, true);
    std::filesystem::copy(folder / "a.vi", folder / "other/a.vi");
    VirtualInstrument *vi = nullptr, *same = nullptr, *other = nullptr;
    ASSERT_EQ(0, Open("a.vi", &vi, kLoadQuietly | kLoadOpensPanel));
    EXPECT_EQ(0, Open("a.vi", &same, kLoadQuietly | kLoadOpensPanel));
    EXPECT_EQ(vi, same);
    EXPECT_EQ(1445, Open("other/a.vi", &other, kLoadQuietly | kLoadOpensPanel));
    EXPECT_FALSE(other);
}

TEST_F(OpenInstrumentThreadTest, TheUserHearsOfAPanelThatCannotOpen) {
    const AppTexts texts;
    SaveVI<Counts>(folder, "a.vi", 1, nullptr, 0, true);
    VirtualInstrument* vi = nullptr;
    ASSERT_EQ(0, Open("a.vi", &vi, kLoadQuietly));
    SaveVI<Counts>(folder, "b.vi", 1, nullptr, FourCC("FPHb"), true);
    // The VI is in memory without its panel, and its file is now replaced by one that has none.
    // The panel is first wanted in the next call, which still returns 0 because the VI itself is
    // there.
    std::filesystem::rename(folder / "b.vi", folder / "a.vi");
    const AlertLog alerts;
    EXPECT_EQ(0, Open("a.vi", &vi, kLoadOpensPanel));
    EXPECT_TRUE(alerts.Has());
}

TEST_F(OpenInstrumentThreadTest, TheSearchIsOverWhenTheUserHearsWhatIsMissing) {
    const AppTexts texts;
    SaveVI<Counts>(folder, "a.vi", 1, "gone.vi", 0, true, true);
    const AlertLog alerts;
    struct {
        const AlertLog& alerts;
        bool isOver;
    } seen{alerts, false};
    const auto step = [](void* data, LoadStep its, const LinkIdentity&, const PathRef&) {
        auto& now = *static_cast<decltype(seen)*>(data);
        // Once set it stays set, and it is set only if the end of the load is reported before any
        // alert has come up.
        now.isOver |= its == kLoadEnds && !now.alerts.Has();
        return int32_t{kNothingStops};
    };
    ASSERT_TRUE(InstallProgressProc(step, &seen));
    VirtualInstrument* vi = nullptr;
    EXPECT_EQ(0, Open("a.vi", &vi, kLoadOpensPanel));
    EXPECT_TRUE(seen.isOver);
    EXPECT_TRUE(alerts.Has("gone.vi"));
    // The procedure holds the address of seen, which ends with this test.
    RemoveProgressProc();
}

TEST_F(OpenInstrumentThreadTest, TheUserHearsThatATemplateIsOpenAlready) {
    const AppTexts texts;
    SaveVI<Counts>(folder, "a.vi", 1, nullptr, 0, true);
    // The flag is set only after the first opening, so the first round has to be silent and the
    // second one isn't. Each round has a log of its own.
    for (const bool isAgain : {false, true}) {
        VirtualInstrument* vi = nullptr;
        const AlertLog alerts;
        EXPECT_EQ(0, Open("a.vi", &vi, kLoadOpensPanel));
        vi->flags7 |= vi7TemplateCopy;
        EXPECT_EQ(isAgain, alerts.Has());
    }
}

TEST_F(OpenInstrumentThreadTest, TheUserHearsOfALostPanelThatACallWouldShow) {
    constexpr uint8_t kShows = 0x1;
    const AppTexts texts;
    SaveVI<Counts>(folder, "dialog.vi", 1, nullptr, 0, true);
    SaveVI<Counts>(folder, "bare.vi", 1, nullptr, FourCC("FPHb"), true);  // was built without a panel
    VirtualInstrument *dialog = nullptr, *bare = nullptr;
    ASSERT_EQ(0, Open("dialog.vi", &dialog, kLoadQuietly));
    ASSERT_EQ(0, Open("bare.vi", &bare, kLoadQuietly));
    // The holds keep both VIs in memory while the file of one is taken away.
    const VIHold holds[] = {VIHold(*dialog), VIHold(*bare)};
    std::filesystem::remove(folder / "dialog.vi");
    const auto tells = [](const VirtualInstrument* vi) {
        const AlertLog alerts;
        GetFrontPanelExec()->ShowForCall(vi->Execution().DataBlock()->Header(), kShows);
        // The alert may come from the main loop rather than from the call itself, so the loop gets
        // three turns before the log is read.
        for (int i = 0; i < 3; i++) WMainLoop(false);
        return alerts.Has();
    };
    // The panel of dialog.vi was there when it was saved and can't be read any more, which is told
    // once. bare.vi never had one, so nothing is lost and nothing is told.
    EXPECT_TRUE(tells(dialog));
    EXPECT_FALSE(tells(dialog)) << "not again at each call";
    EXPECT_FALSE(tells(bare));
}

TEST_F(OpenInstrumentThreadTest, PrintsInPlaceOfRunning) {
    const AppTexts texts;
    // The output of the print command goes into a file, where the test can read it.
    const std::string command = "cat > " + (folder / "document.ps"), usual = "lpr";
    PrintConfig().command.SetValue(&command);
    SaveVI<Counts>(folder, "a.vi", 1, nullptr, 0, true, true);
    VirtualInstrument* vi = nullptr;
    EXPECT_EQ(0, Open("a.vi", &vi, kLoadQuietly | kLoadOpensPanel | kLoadPrints));
    // The setting is shared with other tests, so it is put back before ASSERT_TRUE can leave this
    // one.
    PrintConfig().command.SetValue(&usual);
    ASSERT_TRUE(vi);
    EXPECT_FALSE(vi->Execution().IsRunning());
    EXPECT_NE(std::string::npos, folder.Read("document.ps").find("showpage"));
}
TEST_F(OpenInstrumentThreadTest, PrintsAfterARunAsItsFileSays) {
    const AppTexts texts;
    const std::string command = "cat > " + (folder / "document.ps"), usual = "lpr";
    PrintConfig().command.SetValue(&command);
    std::string print(sizeof(PrintRecord), '\0');
    // The last of the field's four bytes, which makes it 1 with the highest byte first.
    print[offsetof(PrintRecord, landscape) + 3] = 1;
    SaveVI<Counts>(folder, "a.vi", 1, nullptr, 0, true, true, {.blocks = {{FourCC("PRT "), print}}});
    constexpr char kPrintsAtCompletion = '\x80';
    SetFlags("a.vi", 26, kPrintsAtCompletion);
    VirtualInstrument* vi = nullptr;
    EXPECT_EQ(0, Open("a.vi", &vi, kLoadQuietly));
    // It has no window, so it leaves memory after its run, and the page has been printed by then.
    EXPECT_TRUE(Until([&] { return !FindVIByIdentity(Id("a.vi")); }));
    PrintConfig().command.SetValue(&usual);
    // This matrix swaps the two axes and moves both by 36: the point (100, 0) comes to (36, 136).
    EXPECT_NE(std::string::npos, folder.Read("document.ps").find("[0 1 1 0 36 36] concat")) << "across the page";
}

}  // namespace
