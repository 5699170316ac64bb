/*
 * Checks what an abort does to elements that wait in a program's line, to its clumps and to reads
 * under way. RemQEVIEntry takes an element, or with null the whole program, out of its entry; when
 * it returns the program, the queue mutex is held and the caller must release it. The first test
 * has no execution threads and carries out each step by hand with RunElements and
 * ProcessResetList. The others start threads and shift the moment of the abort from round to
 * round, to meet the code in different places.
 */
#include "execsys/Resets.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "execsupp/FileRefNums.h"
#include "execsys/CleanupProcs.h"
#include "execsys/ElementRunner.h"
#include "execsys/Programs.h"
#include "mgcore/FilesForTests.h"

namespace {

// The entry is a view of the header that begins at its entryMutex, not a separate object.
VIEntry* EntryOf(const Program& program) {
    return reinterpret_cast<VIEntry*>(&program->entryMutex);
}
int64_t Counts(DSHeader*, QE*, int64_t) {
    gDone++;
    return 0;
}

class ResetsThreadTest : public ExecSystemThreadTest {
protected:
    ResetsThreadTest() { EXPECT_EQ(0, InitCleanupProcManager()); }
    ~ResetsThreadTest() override { DisposeCleanupProcManager(); }
};

TEST_F(ResetsThreadTest, OneThatWaitsGoesOnAndTheCallEnds) {
    // With no threads nothing runs behind the test's back, so the counts after each step are
    // exact.
    Start("execThreadsPerQueue=0\n");
    Program callee({Counts}, 1, -1, 2), caller({Counts}), waiting({Counts}), late({Counts});
    EContext* const context = GetCurrentEContext();
    for (const Program* program : {&caller, &waiting, &late}) (*program)->topQE.context = context;
    // The caller gets the callee. The next one finds it taken, gets null and stays in line.
    EXPECT_EQ(callee.Get(), EnterDS(callee.Get(), &caller->topQE));
    EXPECT_EQ(nullptr, EnterDS(callee.Get(), &waiting->topQE));
    const auto run = [context] { RunElements(context, false); };
    context->currentElement = nullptr;

    // Taking out one that only waits ends no call, hence null. The second try must not queue it
    // again: one run afterwards counts 1, not 2.
    EXPECT_EQ(nullptr, RemQEVIEntry(&waiting->topQE, EntryOf(callee)));
    EXPECT_EQ(nullptr, RemQEVIEntry(&waiting->topQE, EntryOf(callee)));
    run();
    EXPECT_EQ(1, gDone);
    EXPECT_TRUE(ProcessResetList());

    // The caller holds the callee, so this begins a reset of it and returns with the queue mutex
    // held.
    EXPECT_EQ(callee.Get(), RemQEVIEntry(&caller->topQE, EntryOf(callee)));
    ThMutexRelease(callee->queueMutex);
    // The reset is under way already, so a second abort has nothing to begin.
    EXPECT_EQ(nullptr, RemQEVIEntry(nullptr, EntryOf(callee)));
    EXPECT_EQ(1, callee.Clump(1)->rAction);
    callee.Clump(1)->callState = kWaits3;
    // The waiting clump is made to run, but the reset stays pending. It is finished only by the
    // pass after ReleaseDS below.
    EXPECT_FALSE(ProcessResetList());
    EXPECT_TRUE(IsResetPending());
    run();
    EXPECT_EQ(2, gDone);  // the clump

    // Marked for a reset before it enters, so it must not get the callee.
    late->topQE.rAction = 1;
    EXPECT_EQ(nullptr, EnterDS(callee.Get(), &late->topQE));
    context->breakCounter = 1;
    EXPECT_EQ(reinterpret_cast<intptr_t>(&caller->topQE), ReleaseDS(callee.Get()));
    context->currentElement = nullptr;
    EXPECT_EQ(0, callee.Clump(1)->rAction);
    // The reset belongs to the call that has ended. A wait that begins after the release is
    // another call's and must be left as it is.
    callee->entryQE.callState = kWaits3;  // for the panel of the next call
    EXPECT_TRUE(ProcessResetList());
    EXPECT_EQ(kWaits3, callee->entryQE.callState);
    callee->entryQE.callState = kNotCalling;
    run();
    EXPECT_EQ(3, gDone);
    EXPECT_FALSE(IsResetPending());
}

// Whether the abort comes before, while or after a clump begins to wait, the clump goes on.
struct Waiter {
    // Static, because the run procedure and the cleanup procedure have no object to find them by.
    static MagicCookie occurrence, handler;
    static QE* clump;
    static int64_t Run(DSHeader*, QE* element, int64_t state) {
        if (state == 2) {
            gDone++;
            return 0;
        }
        // Set before waiting for the occurrence, since the handler may put the element on a queue
        // at once.
        element->resumeState = 2;
        OnOccurrence(handler, 1);
        // If the cleanup procedure could not be set, no abort will fire the handler. It is fired
        // here, or the clump would wait forever.
        if (RTSetCleanupProc([](void*) { FireOccurHdlr(handler); }, nullptr, kCleanOnClumpAbort))
            FireOccurHdlr(handler);
        return 0;
    }
};
MagicCookie Waiter::occurrence, Waiter::handler;
QE* Waiter::clump;

TEST_F(ResetsThreadTest, AClumpThatWaitsIsWoken) {
    Start();
    ASSERT_EQ(0, StartThreadsFor(1, 1));
    Waiter::occurrence = AllocOccur();
    Waiter::handler = AllocOccurHdlr(
        Waiter::occurrence, [](void*) { EnQRunQ(Waiter::clump); }, nullptr);
    for (int32_t i = 1; i <= 200 && !HasFailure(); i++) {
        Program program({Waiter::Run}, 1, 1, 1);
        Waiter::clump = program.Clump(0);
        EnQRunQ(Waiter::clump);
        // Reading an atomic keeps the empty loop from being optimized away. It delays the abort by
        // 0 to 24500 turns; round 3, for example, spins 1500 times.
        const std::atomic<int32_t> none{0};
        for (int32_t spin = i % 50 * 500; spin > none; spin--) continue;
        EXPECT_EQ(program.Get(), RemQEVIEntry(nullptr, EntryOf(program)));
        ThMutexRelease(program->queueMutex);
        // The program is destroyed at the end of the round, so its clump must have ended first.
        WaitFor(i);
    }
    // The threads are stopped before the handler and its occurrence go, as they may still use
    // them.
    FinishExec();
    DeallocOccurHdlr(Waiter::handler);
    DeallocOccur(Waiter::occurrence);
}

// As the line of a machine that is off for a while.
struct PipeReader {
    static MagicCookie pipe;
    static std::atomic<int32_t> bytes;
    // False when the file cannot be had or the read fails, as it does for the aborted reader.
    static bool GetsByte() {
        const OpenFile file(pipe);
        char byte;
        return file && !FMRead(file.Get(), 1, nullptr, &byte);
    }
    static int64_t Run(DSHeader*, QE*, int64_t) {
        // Added before gDone, so that whoever has seen the new gDone also sees the byte.
        bytes += GetsByte();
        gDone++;
        return 0;
    }
};
MagicCookie PipeReader::pipe;
std::atomic<int32_t> PipeReader::bytes;

TEST_F(ResetsThreadTest, OfTwoThatReadASilentPipeOnlyTheAbortedOneStops) {
    Start();
    ASSERT_EQ(0, StartThreadsFor(1, 1));
    // A second system with its own thread, so that both programs can block in a read at the same
    // time.
    ASSERT_EQ(0, StartThreadsFor(1, 2));
    ASSERT_EQ(0, GetFileIOService()->Acquire());
    const TempFolder folder;
    ASSERT_EQ(0, mkfifo((folder / "pipe").c_str(), 0600));
    // Opened for reading and writing, a pipe always has a writer, so a read blocks and does not
    // meet the end of the file. The open for reading below finds that writer and does not block
    // either.
    const int other = open((folder / "pipe").c_str(), O_RDWR);  // so that it never ends
    ASSERT_EQ(0, FPOpenFilePrim(AutoPath(P(folder / "pipe")), kFileOpen, kOpenReadOnly, &PipeReader::pipe, 0));
    PipeReader::bytes = 0;
    for (int32_t i = 1; i <= 50 && !HasFailure(); i++) {
        const Program first({PipeReader::Run}, 1, 1, 1), second({PipeReader::Run}, 1, 2, 1);
        EnQRunQ(first.Clump(0));
        EnQRunQ(second.Clump(0));
        usleep(i % 10 * 100);
        // Odd rounds abort the first and even rounds the second, after 0 to 900 microseconds.
        const Program& aborted = i % 2 ? first : second;
        EXPECT_EQ(aborted.Get(), RemQEVIEntry(nullptr, EntryOf(aborted)));
        ThMutexRelease(aborted->queueMutex);
        // Two readers end in each round. In round 3 the aborted one brings the count to 5, and the
        // other one to 6 once it has its byte.
        WaitFor(2 * i - 1);
        EXPECT_EQ(1, write(other, "x", 1));
        WaitFor(2 * i);
        EXPECT_EQ(i, PipeReader::bytes);
    }
    EXPECT_EQ(0, RTFPClose(PipeReader::pipe));
    FinishExec();
    close(other);
    EXPECT_EQ(0, GetFileIOService()->Release());
}

TEST_F(ResetsThreadTest, CallsTakeTheirLocksMeanwhile) {
    Start();
    BeginExecReset();
    // The flag is set on the context of the thread that resets, and only between the two calls.
    EXPECT_EQ(1u, GetCurrentEContext()->resetFlag);
    EndExecReset();
    EXPECT_EQ(0u, GetCurrentEContext()->resetFlag);
}

}  // namespace
