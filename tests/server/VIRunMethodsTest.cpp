// Programs run VIs that lie in files, and close the references to them sooner or later.
#include <filesystem>

#include "AppTexts.h"
#include "execsys/LoadingPrograms.h"
#include "saveload/SavedVI.h"
#include "server/CalledVIs.h"
#include "server/MethodCalls.h"
#include "tdcore/TDContainerRefnum.h"
#include "tdcore/TDOMIdImp.h"
#include "vi/Above.h"
#include "windows/PostedWork.h"

namespace {

// Lets the waiting programs end. It is atomic because a test sets it while an execution thread
// reads it.
std::atomic<bool> gGoesOn;
// Only the diagram is replaced; the other states go to LoadedVI::Run. Each pass adds one to gDone
// and answers -state, by which it is called again, until gGoesOn is set or an abort shows in
// rAction.
int64_t Waits(DSHeader* program, QE* element, int64_t state) {
    if (state != kDiagram) return LoadedVI::Run(program, element, state);
    gDone++;
    ThSleep(1);
    return gGoesOn || element->rAction ? kEndOfDiagram : -state;
}

class VIRunMethodsThreadTest : public LoadingProgramsThreadTest, protected PostedWork {
protected:
    VIRunMethodsThreadTest() {
        gGoesOn = false;
        SaveVI<Waits>(folder, "a.vi", 1, nullptr, 0, true);
    }
    // Delivers what is still posted while the members and the base classes are there to receive
    // it.
    ~VIRunMethodsThreadTest() override { Pump(); }
    // Answers 0 if no reference was made, so an expected failure can be told from a refnum that
    // must be released.
    uint32_t Open(const char* name, MgErr expected = kErrNone, uint32_t options = 0) {
        OpenRequest request;
        request.open = options;
        const AutoPath path(P(folder / name));
        EXPECT_EQ(expected, ApplicationOf(*context)->OpenVIRefByPath(path, request));
        return request.ref ? request.ref->refnum : 0;
    }
    // Looks the VI up by the identity of its path, so it turns false once the VI has been
    // unloaded, not when its run ends.
    bool IsInMemory(const char* name = "a.vi") const {
        return FindVIByIdentity(LinkIdentity::InitFromPath(AutoPath(P(folder / name)), *context)) != nullptr;
    }
    // Goes on when the VI runs.
    static void Run(uint32_t refnum, uint8_t waits, uint8_t closesRef, AsyncRef** pending = nullptr) {
        const Held<VIRef> ref = ResolveVIRef(refnum);
        // After the empty place for the answer come the two choices: whether the caller waits for
        // the end, and whether the run takes over the reference and closes it.
        CalledMethod request(1003, {{}, {GetBooleanTDR(), &waits}, {GetBooleanTDR(), &closesRef}});
        request.pending = pending;
        // For a caller that waits, 55 says that the run goes on and that pending will tell its
        // end; otherwise 0 comes back as soon as it is started.
        EXPECT_EQ(waits ? 55 : 0, ref->owner->VIDoMethod(*ref, request));
        EXPECT_TRUE(PumpUntil([] { return gDone > 0; }));
    }
    StartTypes types;
};

// Otherwise it would go on for ever, and nobody could see or stop it.
TEST_F(VIRunMethodsThreadTest, ARunWithoutAWindowEndsWithTheLastReference) {
    // Two references to one VI: the first release must leave the run alone, the second must end
    // it. As gGoesOn stays false, only an abort can get the VI out of memory.
    const uint32_t refnum = Open("a.vi"), other = Open("a.vi");
    Run(refnum, false, false);
    EXPECT_EQ(0, VIRefRelease(refnum));
    Pump();
    EXPECT_TRUE(ResolveVIRef(other)->VI()->Execution().IsRunning());
    EXPECT_EQ(0, VIRefRelease(other));
    EXPECT_TRUE(PumpUntil([&] { return !IsInMemory(); }));
}

TEST_F(VIRunMethodsThreadTest, AWorkerThatItsLauncherAlsoCallsWorksOnWithoutAReference) {
    SaveVI<Waits>(folder, "worker.vi", 1, nullptr, 0, true, false, {.isReentrant = true});
    SaveVI<Waits>(folder, "launcher.vi", 1, "worker.vi", 0, true);
    // The launcher is reserved but never run. As it calls worker.vi, this reservation is what
    // keeps the worker going after its own reference is closed.
    const uint32_t launcher = Open("launcher.vi", kErrNone, kOpenReserve), worker = Open("worker.vi");
    Run(worker, false, false);
    EXPECT_EQ(0, VIRefRelease(worker));
    // Counting starts anew, so that more than two passes show that the worker goes on after the
    // release.
    gDone = 0;
    EXPECT_TRUE(PumpUntil([] { return gDone > 2; })) << "it was aborted";
    const uint32_t passing = Open("worker.vi");  // is closed just after the launcher's end was noticed
    EXPECT_EQ(0, VIRefRelease(launcher));
    PostVIRefRelease(passing);
    EXPECT_TRUE(PumpUntil([&] { return !IsInMemory("worker.vi"); })) << "nobody can end it any more";
}

TEST_F(VIRunMethodsThreadTest, ARunMayKeepItsReference) {
    const uint32_t refnum = Open("a.vi");
    // Here the run owns the reference: it stays valid while the diagram waits and goes when the
    // run has ended. That is why no VIRefRelease follows.
    Run(refnum, false, true);
    for (int i = 0; i < 5; i++) Pump();
    EXPECT_TRUE(ResolveVIRef(refnum));
    gGoesOn = true;
    EXPECT_TRUE(PumpUntil([&] { return !IsInMemory(); }));
    EXPECT_FALSE(ResolveVIRef(refnum));
}

TEST_F(VIRunMethodsThreadTest, WhoWaitsHearsThatTheReferenceWasClosed) {
    const uint32_t refnum = Open("a.vi"), other = Open("a.vi");
    AsyncRef* pending = nullptr;
    Run(refnum, true, false, &pending);
    MgErr error = kErrNone;
    pending->userData = &error;
    // Adopting the run takes over the reference to it that the caller got through pending, and
    // gives it back when the expression ends.
    pending->callback = [](AsyncRef* run, void* told) {
        *static_cast<MgErr*>(told) = Held<AsyncRef>::Adopt(run)->error;
    };
    EXPECT_EQ(0, VIRefRelease(refnum));
    EXPECT_TRUE(PumpUntil([&] { return error; }));
    // The other reference is still open, so the error comes from closing the one that was waited
    // on, not from closing the last.
    EXPECT_EQ(1039, error);
    EXPECT_EQ(0, VIRefRelease(other));
}

TEST_F(VIRunMethodsThreadTest, TheTextSaysWhyAVIDoesNotStart) {
    const AppTexts texts;
    // part.vi is never saved, so caller.vi can be opened but not run.
    SaveVI<Waits>(folder, "caller.vi", 1, "part.vi", 0, true);
    gGoesOn = true;
    const uint32_t refs[] = {Open("caller.vi"), Open("a.vi")};
    Run(refs[1], false, false);
    // Tries to run the VI, checks the code and hands back the text that the method left in the
    // request.
    const auto why = [](uint32_t refnum, MgErr err) {
        const Held<VIRef> ref = ResolveVIRef(refnum);
        uint8_t waits = false;
        CalledMethod run(1003, {{}, {GetBooleanTDR(), &waits}});
        EXPECT_EQ(err, ref->owner->VIDoMethod(*ref, run));
        return run.errorText;
    };
    EXPECT_EQ("The VI " + (folder / "caller.vi") +
                  " cannot be used.\nThe VI part.vi, which caller.vi calls, is missing.",
              why(refs[0], 1003));
    const std::string isInUse = "The VI " + (folder / "a.vi") + " is already running, or reserved for calls.";
    EXPECT_EQ(isInUse, why(refs[1], 1000));
    OpenRequest forCalls;
    forCalls.open = kOpenReserve;
    EXPECT_EQ(1000, ApplicationOf(*context)->OpenVIRefByPath(AutoPath(P(folder / "a.vi")), forCalls));
    // Opening with a reservation fails for the same reason as running, and puts that reason after
    // a line of its own.
    EXPECT_EQ("The VI " + (folder / "a.vi") + " cannot be used.\n" + isInUse, forCalls.errorText);
    gGoesOn = false;
    for (const uint32_t refnum : refs) EXPECT_EQ(0, VIRefRelease(refnum));
}

// Unlike Waits it doesn't look at rAction, so a test that leaves gGoesOn false relies on the abort
// taking effect between two passes.
int64_t WaitsInClone(DSHeader*, QE*, int64_t state) {
    gDone++;
    ThSleep(1);
    return gGoesOn ? kEndOfDiagram : -state;
}
using RunsOfClonesThreadTest = CallsThreadTest;
TEST_F(RunsOfClonesThreadTest, MemoryOfAReferenceStaysUntilItsRunHasEnded) {
    for (const bool knowsItself : {false, true}) {  // others may run the clone by the reference that it has told them
        gGoesOn = false;
        gDone = 0;
        CalledVI endless(WaitsInClone, *context, viHasClones);
        ASSERT_EQ(0, MakeEmptyPanel(endless.vi, 0));
        const uint32_t refnum = Open(endless, kOpenForCalls);
        const Held<VIRef> ref = ResolveVIRef(refnum);
        uint32_t runner = refnum;
        // The second round runs the clone by the reference that it would get for itself, while the
        // one that was opened is the one to be closed.
        if (knowsItself) {
            ASSERT_EQ(0, QXObjGetThisVIRef(ref->TargetVI(), &runner));
        }
        uint8_t waits = false;
        CalledMethod run(1003, {{}, {GetBooleanTDR(), &waits}});
        ASSERT_EQ(0, ref->owner->VIDoMethod(*ResolveVIRef(runner), run));
        EXPECT_TRUE(PumpUntil([] { return gDone > 0; }));
        // While the clone runs, its reservation can't be taken back.
        EXPECT_EQ(1027, ref->SetReservation(VIRef::kNotReserved));
        EXPECT_EQ(0, VIRefRelease(refnum));
        EXPECT_TRUE(PumpUntil([&] { return !VIHasReferences(endless.vi); })) << "the run is aborted";
    }
}

uint32_t gLent;
const DSTM* gLentTypes;
int64_t OpensForOther(DSHeader*, QE*, int64_t) {
    // Ties the reference to the running program, as if it had opened it: when this program ends,
    // its cleanup would close gLent.
    RTSetCleanupProcForVIRefs(gLentTypes, 0, &gLent);
    // The other program goes on adding ones to the same counter, so a jump far beyond its count
    // marks that this one has run.
    gDone = 100000;
    return kEndOfDiagram;
}
TEST_F(RunsOfClonesThreadTest, AReferenceCanBeLentToAnotherRun) {
    const StartTypes start;
    DSTM types;
    ASSERT_EQ(0, types.AddTD(MakeQXObjRefnumTDWithType(2, {}, "").Canonical(), 0, nullptr));
    gLentTypes = &types;
    gGoesOn = false;
    CalledVI user(WaitsInClone, *context, {}, "User.vi", {}), opener(OpensForOther, *context, {}, "Opener.vi", {});
    ASSERT_EQ(0, MakeEmptyPanel(user.vi, 0));
    gLent = Open(opener, 0);
    const uint32_t refnum = Open(user, 0);
    ASSERT_EQ(0, user.vi.Execution().Go());
    EXPECT_TRUE(PumpUntil([] { return gDone > 0; }));
    ASSERT_EQ(0, opener.vi.Execution().Go());
    while (gDone < 100000) ThSleep(1);  // its end isn't delivered yet
    // Hands gLent over to the run of User.vi. This must come before the end of Opener.vi is
    // delivered, whose cleanup would close the reference; so the loop above sleeps and does not
    // pump.
    CalledMethod lend(1148, {{}, {GetUInt32TDR(), &gLent}});
    const Held<VIRef> ref = ResolveVIRef(refnum);
    EXPECT_EQ(0, ref->owner->VIDoMethod(*ref, lend));
    EXPECT_TRUE(PumpUntil([&] { return opener.vi.GetExecState() == kVIIsIdle; }));
    // The opener is idle and its cleanup is over, yet the reference lives. It goes only when the
    // borrower ends, which gGoesOn now allows.
    EXPECT_TRUE(ResolveVIRef(gLent));
    gGoesOn = true;
    EXPECT_TRUE(PumpUntil([&] { return !ResolveVIRef(gLent); }));
    EXPECT_EQ(0, VIRefRelease(refnum));
}

TEST_F(VIRunMethodsThreadTest, AnotherFileOfTheSameNameIsNotTakenForIt) {
    std::filesystem::create_directory(folder / "b");
    std::filesystem::copy(folder / "a.vi", folder / "b/a.vi");
    const uint32_t refnum = Open("a.vi");
    // The copy is refused only while the first a.vi is in memory. Once its last reference is
    // released, the same path opens below.
    Open("b/a.vi", 1445);
    EXPECT_EQ(0, VIRefRelease(refnum));
    EXPECT_EQ(0, VIRefRelease(Open("b/a.vi")));
}

}  // namespace
