// Somebody uses a program in one way or another when its file is replaced, and others want to use it, too.
#include <thread>

#include "XServer.h"
#include "editor/OpenInstrument.h"
#include "execsys/DataSpace.h"
#include "execsys/LoadingPrograms.h"
#include "execsys/ProxyCaller.h"
#include "panel/PanelOpening.h"
#include "panel/UpdateQueue.h"
#include "qxrt/References.h"
#include "saveload/SavedVI.h"
#include "server/CallVI.h"
#include "server/MethodCalls.h"
#include "windows/WindowsFixture.h"

namespace {

std::atomic<bool> gEnds;
std::atomic<int32_t> gVersion;  // of the program that has run last; 0 when none has

// Body of the program that is replaced, compiled once for each version. In kDiagram it notes its
// version, sleeps for a millisecond and returns -state to be run again, until gEnds or rAction is
// set. Since gVersion is written on each pass, a test can clear it and see from its return that
// the program still runs.
template <int32_t version>
int64_t Pumps(DSHeader* program, QE* element, int64_t state) {
    if (state != kDiagram) return LoadedVI::Run(program, element, state);
    gVersion = version;
    ThSleep(1);
    return gEnds || element->rAction ? kEndOfDiagram : -state;
}
// Calls another program in two steps. In kDiagram it sets the call site, the state to resume in
// and the callee, and returns 1. When it is resumed in kDiagram + 1 the call is over and the
// diagram ends.
int64_t CallsPump(DSHeader* program, QE* element, int64_t state) {
    if (state != kDiagram) return state == kDiagram + 1 ? kEndOfDiagram : LoadedVI::Run(program, element, state);
    // Static, because the element keeps a pointer to the call site after this function has
    // returned.
    static ParamTable call = [] {
        ParamTable one{};
        one.tag = ParamTable::kTag;
        one.site.number = 1;
        return one;
    }();
    element->callSite = &call.site;
    element->savedState = kDiagram + 1;
    element->codeOwner = (*reinterpret_cast<DataSpace**>(program->dataSpace->Value(kCallee)))->Header();
    return 1;
}

// Sets up the user interface and writes two callers of pump.vi, which itself is saved by the test.
// The callers' files stay the same while the callee's file changes under them. The context is
// closed before the window manager service is released.
class UsedProgramsThreadTest : public LoadingProgramsThreadTest {
protected:
    UsedProgramsThreadTest() {
        EXPECT_TRUE(StartXServer());
        EXPECT_EQ(0, GetWindowManagerService()->Acquire());
        EXPECT_TRUE(WStartUserInterface());
        ServePanelsOfPrograms();
        for (const char* name : {"user.vi", "other.vi"})
            SaveVI<CallsPump>(folder, name, 1, "pump.vi", 0, true, false, {.runsWhereCalled = true});
    }
    ~UsedProgramsThreadTest() override {
        CloseContext();
        GetWindowManagerService()->Release();
    }
    template <int32_t version>
    void SavePump(bool isReentrant) {
        // Takes the old name away first, so that saving creates a new file. The result is ignored,
        // as there may be no file yet. The signature differs with the version, which makes the
        // panels differ, too.
        unlink((folder / "pump.vi").c_str());
        SaveVI<Pumps<version>>(folder, "pump.vi", version, nullptr, 0, true, false,
                               {.signature = {version}, .runsWhereCalled = true, .isReentrant = isReentrant});
    }
    // Keeps the main loop turning while it waits, since much of what is awaited happens there. The
    // difference is unsigned and survives a wrap of the clock: from 0xFFFFFFF0 to 0x10 it is 32
    // ms. After 10 seconds it gives up.
    static bool Until(const std::function<bool()>& is) {
        for (const uint32_t start = MilliSecs(); !is();) {
            if (MilliSecs() - start > 10000) return false;
            WMainLoop(false);
        }
        return true;
    }
    VirtualInstrument* Find(const char* name) {
        return FindVIByIdentity(LinkId(name, *context, (folder / name).c_str()));
    }
    MgErr Open(const char* name, uint32_t options, std::vector<uint32_t>* refs) {
        OpenRequest request;
        request.open = options;
        const MgErr err = ApplicationOf(*context)->OpenVIRefByPath(AutoPath(P(folder / name)), request);
        // Only a successful open adds a refnum, so Release never meets one that wasn't given out.
        if (!err) refs->push_back(request.ref->refnum);
        return err;
    }
    // Without atEnd the call doesn't wait for the program's end. With it, a pending call returns
    // no error at once, and the callback stores the final error later, so atEnd must live until
    // then. If nothing is pending, atEnd stays untouched.
    static MgErr Run(uint32_t refnum, MgErr* atEnd = nullptr) {
        const Held<VIRef> ref = ResolveVIRef(refnum);
        uint8_t waits = atEnd != nullptr;
        AsyncRef* pending = nullptr;
        CalledMethod run(1003, {{}, {GetBooleanTDR(), &waits}});
        run.pending = &pending;
        const MgErr err = ref->owner->VIDoMethod(*ref, run);
        if (!pending) return err;
        pending->userData = atEnd;
        pending->callback = [](AsyncRef* ended, void* told) {
            *static_cast<MgErr*>(told) = Held<AsyncRef>::Adopt(ended)->error;
        };
        return kErrNone;
    }
    static void Release(std::vector<uint32_t>* refs) {
        // The exchange empties the list before the refnums are released, so the same vector can be
        // filled again in the next round.
        for (const uint32_t refnum : std::exchange(*refs, {})) EXPECT_EQ(0, VIRefRelease(refnum));
    }
    VirtualInstrument* OpenForUser(uint64_t flags) {
        VirtualInstrument* vi = nullptr;
        EXPECT_EQ(0, OpenInstrument(*context, P(folder / "pump.vi"), &vi, kLoadOpensPanel | kLoadQuietly | flags));
        return vi;
    }
    StartTypes types;
};

TEST_F(UsedProgramsThreadTest, WhoUsesOneGoesOnAndThenTheNewFileRuns) {
    // Marks a result that hasn't come yet. It differs from 0, which is the result expected at the
    // end.
    constexpr MgErr kGoesOn = -1;
    std::vector<uint32_t> its, others;
    VirtualInstrument* shown = nullptr;
    std::thread host;
    std::atomic<MgErr> ofHost;
    MgErr ofRun;
    const auto hold = [&](const char* name, uint32_t options = 0) {
        EXPECT_EQ(0, Open(name, options, &its));
        return its.back();
    };
    const auto call = [&] {
        // Set before the thread starts, so the later wait can't mistake an old 0 for the end of
        // this call. The reference is resolved in the capture, still on this thread; the call
        // itself blocks the other one while this one runs the main loop.
        ofHost = kGoesOn;
        host = std::thread([&, ref = ResolveVIRef(hold("pump.vi", kOpenReserve))] {
            const VIRefCall one(*ref);
            ofHost = one.Caller()->Call();
        });
    };
    // Each case names a way to use version 1, whether that makes it run, and what others get
    // afterwards when they run pump.vi, reserve it, or run other.vi, which calls it. "held", for
    // example, expects 1013, 0 and 0.
    const struct {
        const char* use;
        std::function<void()> begin;
        bool runs;
        // What others are answered. 1013: the panel in the file is that of the new version.
        MgErr run, reserve, runCaller;
        bool isReentrant = false;
    } kCases[] = {
        {"held", [&] { hold("pump.vi"); }, false, 1013, 0, 0},
        {"runs", [&] { Run(hold("pump.vi")); }, true, 1000, 1000, 1003},
        {"awaited", [&] { Run(hold("pump.vi"), &(ofRun = kGoesOn)); }, true, 1000, 1000, 1003},
        {"reserved", [&] { hold("pump.vi", kOpenReserve); }, false, 1013, 0, 0},
        {"called by a host", call, true, 1013, 0, 0},
        {"may be called", [&] { hold("user.vi"); }, false, 1013, 0, 0},
        {"called", [&] { Run(hold("user.vi")); }, true, 1013, 0, 0},
        {"shows", [&] { shown = OpenForUser(0); }, false, 0, 1000, 1003},
        {"shows and runs", [&] { shown = OpenForUser(kLoadRuns); }, true, 1000, 1000, 1003},
        {"runs beside calls", [&] { hold("user.vi"), Run(its[0]), shown = OpenForUser(kLoadRuns); }, true, 1000, 0, 0,
         true},
    };
    for (const auto& [use, begin, runs, run, reserve, runCaller, isReentrant] : kCases) {
        SCOPED_TRACE(use);
        SavePump<1>(isReentrant);
        gEnds = false;
        gVersion = ofRun = 0;
        ofHost = 0;
        begin();
        // The bool is compared as a number: 1 means version 1 is running, 0 that nothing has run.
        EXPECT_TRUE(Until([&] { return gVersion == runs; }));

        SavePump<2>(isReentrant);
        ASSERT_EQ(0, Open("pump.vi", 0, &others));
        EXPECT_EQ(run, Run(others[0]));
        EXPECT_EQ(reserve, Open("pump.vi", kOpenReserve, &others));
        ASSERT_EQ(0, Open("other.vi", 0, &others));
        EXPECT_EQ(runCaller, Run(others.back()));
        Release(&others);
        // Gives a wrongly ended program time to stop before gVersion is cleared. Otherwise a last
        // pass could pass for one that goes on.
        for (int i = 0; i < 20; i++) WMainLoop(false);
        gVersion = 0;
        EXPECT_TRUE(Until([&] { return gVersion == runs; })) << "others have ended it";

        if (shown) {
            WSendCloseBox(HeapGetWindow(std::exchange(shown, nullptr)->GetFPHeap()));
            // The program may already be unloaded, so a missing one counts as not running.
            const auto runsByItself = [&] { return Find("pump.vi") && Find("pump.vi")->GetExecState() & kVIRuns; };
            EXPECT_TRUE(Until([&] { return !runsByItself(); })) << "nobody could end it any more";
        }
        gEnds = true;
        // Cases that began no awaited run or host call have 0 in both and pass at once.
        EXPECT_TRUE(Until([&] { return ofRun != kGoesOn && ofHost != kGoesOn; }));
        EXPECT_EQ(0, ofRun);
        EXPECT_EQ(0, ofHost);
        if (host.joinable()) host.join();
        Release(&its);
        // The new file is loaded only after the old program has left memory, so this has to come
        // before the next open. gEnds is still true then, and version 2 makes a single pass, which
        // is enough to set gVersion to 2.
        ASSERT_TRUE(Until([&] { return !Find("pump.vi") && !Find("user.vi") && !Find("other.vi"); }));
        hold("pump.vi");
        EXPECT_EQ(0, Run(its[0]));
        EXPECT_TRUE(Until([] { return gVersion == 2; }));
        Release(&its);
        ASSERT_TRUE(Until([&] { return !Find("pump.vi"); }));
    }
}

}  // namespace
