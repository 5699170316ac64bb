/*
 * Checks that procedures registered by number run on the UI thread when programs ask for them. A
 * Caller posts its block with ExecPostedProcRecPost; if that reports a pending call, its code
 * returns 0 and the occurrence in the block queues it again later. After two posts it calls
 * QuitMainLoop, which ends the RunMainLoop that the test is in. The fixture registers procedure 0,
 * which is finished when it returns, and procedure 1, which is finished only when a later event
 * fires its record. The procedures find their counters by casting the block they are given.
 */
#include "execsys/PostedProcedures.h"

#include "execsys/NestedRuns.h"
#include "execsys/Programs.h"
#include "execsys/UIThreadTime.h"
#include "windows/MainLoop.h"

namespace {

// A program that has a procedure carried out twice and then ends the main loop.
struct Caller {
    // The head must stay the first member: the procedures receive a pointer to it and cast that
    // back to the whole block to reach the counters.
    struct {
        PostedProcBlock head = {};
        int32_t calls = 0, wrongThreads = 0;
        PostedProcRecord* later = nullptr;
    } block;
    int32_t number = 0, loop = 0, left = 2, waits = 0;
    Program program;

    explicit Caller(int32_t number, int32_t loop = 0) : number(number), loop(loop), program({Code}) {
        // The run procedure gets only the header, so this is how Code finds its Caller again.
        program->infoPtr4 = this;
        block.head.caller = &program->topQE;
        block.head.done = AllocOccur();
        // When the procedure is done, the handler puts the program's top element back on its run
        // queue, and Code is entered again.
        block.head.waitHandler = AllocOccurHdlr(
            block.head.done, [](void* element) { EnQRunQ(static_cast<QE*>(element)); }, &program->topQE);
    }
    ~Caller() {
        DeallocOccurHdlr(block.head.waitHandler);
        DeallocOccur(block.head.done);
    }
    static int64_t Code(DSHeader* header, QE* element, int64_t) {
        auto* const me = static_cast<Caller*>(header->infoPtr4);
        while (me->left) {
            // The count and the resume state are set before the post, because the procedure may
            // end and queue this element again before the post has returned.
            me->left--;
            element->resumeState = 1;
            // Zero means there is nothing to wait for, so the loop goes on at once. Otherwise the
            // code must return, and the handler brings it back.
            if (!ExecPostedProcRecPost(header, &me->block.head, me->number, me->loop)) continue;
            return 0;
        }
        QuitMainLoop(1);
        return 0;
    }
};
using Block = decltype(Caller::block);

class PostedProceduresThreadTest : public ExecSystemThreadTest {
protected:
    PostedProceduresThreadTest() {
        EXPECT_EQ(0, GetMainLoopService()->Acquire());
        // Finished on return. It also counts the calls that came on a thread other than that of
        // the UI.
        RegisterExecPostedProc(0, [](PostedProcBlock* block) -> uint32_t {
            auto* const mine = reinterpret_cast<Block*>(block);
            mine->calls++;
            mine->wrongThreads += !IsUIThreadContext();
            return 0;
        });
        RegisterExecPostedProc(1, [](PostedProcBlock* block) -> uint32_t {  // ends later
            reinterpret_cast<Block*>(block)->calls++;
            // The record is fired from the main loop, after the procedure has returned, so the
            // caller stays suspended in between.
            PostUserProcEvent([](uint64_t record, uint64_t, uint64_t,
                                 uint64_t) { PostedProcRecFire(reinterpret_cast<PostedProcRecord*>(record)); },
                              reinterpret_cast<uintptr_t>(block->record), 0, 0, 0);
            return 5;
        });
        Start();
    }
    ~PostedProceduresThreadTest() override {
        FinishExec();
        GetMainLoopService()->Release();
    }
};

TEST_F(PostedProceduresThreadTest, RunOnTheUIThread) {
    ASSERT_EQ(0, StartThreadsFor(1, 1));
    for (const int32_t number : {0, 1})
        for (const int32_t loop : {0, 8, INT32_MIN, INT32_MIN + 9})
            for (const bool onUIThread : {false, true}) {
                Caller caller(number, loop);
                // Run queue 0 is the one that the UI thread serves; otherwise the program starts
                // on the queue of its own system. Both ways must end in calls on the UI thread.
                onUIThread ? EnqPrRunQ(0, &caller.program->topQE) : EnQRunQ(&caller.program->topQE);
                EXPECT_EQ(1, RunMainLoop());
                EXPECT_EQ(2, caller.block.calls) << number << loop << onUIThread;
                EXPECT_EQ(0, caller.block.wrongThreads);
            }
}

// As a dialog does it.
TEST_F(PostedProceduresThreadTest, OthersRunOnTheUIThreadWhileOneWaitsThere) {
    static Program* gOther;
    // Registering number 0 again replaces the procedure of the fixture.
    RegisterExecPostedProc(0, [](PostedProcBlock* block) -> uint32_t {
        auto* const mine = reinterpret_cast<Block*>(block);
        // The procedure runs twice, so it compares with the count at its start: the other program
        // takes it from 0 to 1 in the first call and from 1 to 2 in the second.
        const int32_t done = gDone, calls = ++mine->calls;
        EnqPrRunQ(0, &(*gOther)->topQE);
        // At most 100 turns, so that a program that is never run gives a failed check and not an
        // endless loop.
        for (int32_t i = 0; i < 100 && gDone == done; i++) WMainLoop(false);
        EXPECT_EQ(done + 1, gDone);
        EXPECT_EQ(calls, mine->calls) << "it was begun again";
        // The nested loop has run another element on this thread, yet the caller must be the
        // current one again.
        EXPECT_EQ(mine->head.caller, GetCurrentQE());
        return 0;
    });
    Program other({[](DSHeader*, QE*, int64_t) -> int64_t {
                      gDone++;
                      return 0;
                  }},
                  1, 0);
    gOther = &other;
    Caller caller(0);
    EnqPrRunQ(0, &caller.program->topQE);
    EXPECT_EQ(1, RunMainLoop());
    EXPECT_EQ(2, caller.block.calls);
}

TEST_F(PostedProceduresThreadTest, ASynchronousRunMayEndInADialog) {
    const RunProc code = [](DSHeader* header, QE* element, int64_t state) -> int64_t {
        if (state == 2) {
            gDone++;
            element->callState = kNotCalling;
            return 0;
        }
        // The first pass only posts an event and returns unfinished. State 2 is reached from the
        // loop inside that event, and sets kNotCalling to end the run that SynchGo waits for.
        element->resumeState = 2;
        PostUserProcEvent(
            [](uint64_t program, uint64_t, uint64_t, uint64_t) {
                // The event comes while the thread is still in SynchGo. The flag is cleared so
                // that the nested loop may run elements, and put back for the code around it.
                const bool wasInExec = ChangeInExec(false);
                EnqPrRunQ(0, &reinterpret_cast<DSHeader*>(program)->auxQE);
                for (int32_t i = 0; i < 100 && !gDone; i++) WMainLoop(false);
                EXPECT_EQ(1, gDone);
                ChangeInExec(wasInExec);
            },
            reinterpret_cast<uintptr_t>(header), 0, 0, 0);
        return 0;
    };
    Program program({code}, 1, 0);
    // Marks the auxiliary element as started by hand, as the test calls SynchGo directly.
    program->auxQE.callState = kStarted;
    EXPECT_EQ(0, SynchGo(GetCurrentEContext(), program.Get(), true));
    EXPECT_FALSE(IsInExec());
}

TEST_F(PostedProceduresThreadTest, NothingHappensForWhoHasGone) {
    Caller aborted(0, INT32_MIN), gone(0, INT32_MIN);
    DSHeader* const header = aborted.program.Get();
    EXPECT_EQ(1u, ExecPostedProcRecPost(header, &aborted.block.head, 0, INT32_MIN));
    EXPECT_EQ(1u, ExecPostedProcRecPost(gone.program.Get(), &gone.block.head, 0, INT32_MIN));
    // The post was made under the old call count. With a new one it belongs to a call that is
    // over, so its procedure must not run.
    header->callCount++;
    // The other way to go: the posts of this program are dropped by name of its header.
    ForgetPostedProcs(gone.program.Get());
    // Ends the loop with 2, which tells it from the 1 of a Caller that went on after all.
    PostUserProcEvent([](uint64_t, uint64_t, uint64_t, uint64_t) { QuitMainLoop(2); }, 0, 0, 0, 0);
    EXPECT_EQ(2, RunMainLoop());
    EXPECT_EQ(0, aborted.block.calls + gone.block.calls);
    // Valid numbers lie below kPostedProcs. For this one the post gives 0, so a caller would not
    // wait for a procedure that cannot come.
    EXPECT_EQ(0u, ExecPostedProcRecPost(header, &aborted.block.head, kPostedProcs, 0)) << "there is none";
    EXPECT_EQ(kErrBadArg, RegisterExecPostedProc(kPostedProcs, [](PostedProcBlock*) { return 0u; }));
}

}  // namespace
