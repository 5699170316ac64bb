/*
 * Tries out calls that are started through a VI reference and not waited for. A call is prepared,
 * which yields its data space, and then started with a table of values. It is then either
 * forgotten, or its data space is fetched with ACBRTryJoin and given back with ACBRReturnJoinedDS.
 * The tests mostly watch what happens when the reference is released before, during or after a
 * call. The main thread has to keep pumping meanwhile, so they wait in loops on a condition.
 */
#include "server/AsyncCalls.h"

#include <functional>
#include <thread>

#include "DebugCapture.h"
#include "execsys/Parameters.h"
#include "execsys/PostedProcedures.h"
#include "server/CalledVIs.h"
#include "vi/VIDisposal.h"

namespace {

class AsyncCallsThreadTest : public CallsThreadTest {
protected:
    // With the number as its input.
    static MgErr Call(uint32_t refnum, int32_t number) {
        // The entries lie right behind the table, which is given to the call as one block with a
        // count of 2: the input first, then the result, whose place stays empty.
        struct {
            ParamTable table = {};
            ParamTable::Entry entries[2] = {};
        } values;
        values.table.count = 2;
        // Points to this function's own parameter, so the value must have been taken by the time
        // the start returns.
        values.entries[0].data = &number;
        DataSpace* call;
        const MgErr err = VIRefPrepNativeAsyncCall(refnum, &call);
        return err ? err : VIRefStartAsyncCall(refnum, call, &values.table);
    }
    struct Collector {
        // The handler is made in the body, since it needs the occurrence that is made here first.
        // The destructor takes them away the other way round.
        Collector() : waiter{AllocOccur(), 0, UINT32_MAX, 0, 0} {
            waiter.handler = AllocOccurHdlr(
                waiter.occurrence, [](void* self) { static_cast<Collector*>(self)->fired++; }, this);
        }
        ~Collector() {
            DeallocOccurHdlr(waiter.handler);
            DeallocOccur(waiter.occurrence);
        }
        JoinWaiter waiter;
        int32_t fired = 0;
    };
};

TEST_F(AsyncCallsThreadTest, ForgottenCallsRunOnTheirOwnAndOutliveTheReference) {
    CalledVI twice(Twice, *context, viHasClones);
    const TDImpPtr& type = twice.vi.Settings().conPaneType;
    const uint32_t refnum = Open(twice, kOpenCallAndForget, type);
    ASSERT_NE(0u, refnum);
    constexpr int32_t kThreads = 4, kCalls = 50;
    std::atomic<int32_t> started{0};
    std::vector<std::thread> threads;
    for (int32_t i = 0; i < kThreads; i++)
        threads.emplace_back([&] {
            // Counts just the starts that succeed, so the wait for 4 * 50 = 200 also shows that
            // none was refused.
            for (int32_t call = 0; call < kCalls; call++)
                if (!Call(refnum, call)) started++;
        });
    // The main loop has to go on while the threads start their calls; joining them first would
    // hold it up.
    EXPECT_TRUE(PumpUntil([&] { return started == kThreads * kCalls; })) << started;
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(0, VIRefRelease(refnum));
    EXPECT_EQ(1026, Call(refnum, 1));
    // The number is invalid at once, as the 1026 shows, yet calls may still be running. The VI
    // stays referenced until the last has ended, and then all 200 are counted.
    EXPECT_TRUE(PumpUntil([&] { return !VIHasReferences(twice.vi); }));
    EXPECT_EQ(kThreads * kCalls, gDone);
    EXPECT_EQ(kVIIsIdle, twice.vi.GetExecState());
}

// Nobody could stop it later.
TEST_F(AsyncCallsThreadTest, ACallThatIsJustBeginningEndsWithItsReference) {
    // Goes on for as long as nobody aborts it, by giving back control with the same state. If the
    // release missed such a call, the wait below would time out.
    const auto untilAborted = [](DSHeader*, QE* element, int64_t state) {
        return element->rAction ? int64_t{kEndOfDiagram} : -state;
    };
    CalledVI goesOn(untilAborted, *context, viHasClones);
    for (int32_t round = 0; round < 20; round++) {
        const uint32_t refnum = Open(goesOn, kOpenCallAndCollect, goesOn.vi.Settings().conPaneType);
        std::thread caller([refnum] { Call(refnum, 1); });
        // Each round yields once more than the one before, from 0 to 19 times, so that the release
        // meets the other thread at different points of its start.
        for (int32_t i = round; i > 0; i--) std::this_thread::yield();
        EXPECT_EQ(0, VIRefRelease(refnum));
        ASSERT_TRUE(PumpUntil([&] { return !VIHasReferences(goesOn.vi); })) << round;
        caller.join();
    }
}

// What a procedure works with lies in the clone that the program runs in, which goes with the reference.
PostedProcBlock gPosted;
// The registered procedure is a plain function without captures, so the test's work reaches it
// through this global.
std::function<void()> gWork;
// Runs in two steps. The first posts the procedure and leaves the element waiting; the second,
// entered with kWhenDone once the element is queued again, removes the cleanup and ends.
int64_t PostsWork(DSHeader* program, QE* element, int64_t state) {
    constexpr int32_t kNumber = 15;
    constexpr int64_t kWhenDone = kDiagram + 1;
    if (state == kWhenDone) {
        RTSetCleanupProc(nullptr, nullptr, kCleanOnClumpAbort);
        return kEndOfDiagram;
    }
    RegisterExecPostedProc(kNumber, [](PostedProcBlock*) { return gWork(), 0u; });
    gPosted.caller = element;
    // Set before posting, since the procedure may be done before this function returns.
    element->resumeState = kWhenDone;
    const CleanupProc goOn = [](void* handler) {
        FireOccurHdlr(static_cast<MagicCookie>(reinterpret_cast<uintptr_t>(handler)));
    };
    // If the clump is aborted while it waits, this fires the handler that queues the element
    // again, so that it can still reach its second step. The handler's number travels inside the
    // pointer.
    RTSetCleanupProc(goOn, reinterpret_cast<void*>(uintptr_t{gPosted.waitHandler}), kCleanOnClumpAbort);
    return ExecPostedProcRecPost(program, &gPosted, kNumber, 0) ? 0 : kWhenDone;
}
TEST_F(AsyncCallsThreadTest, AClonesMemoryStaysWhileAProcedureWorksForIt) {
    CalledVI posts(PostsWork, *context, viHasClones);
    const uint32_t refnum = Open(posts, kOpenCallAndCollect, posts.vi.Settings().conPaneType);
    gPosted.done = AllocOccur();
    gPosted.waitHandler = AllocOccurHdlr(
        gPosted.done, [](void*) { EnQRunQ(gPosted.caller); }, nullptr);
    const auto loopUntil = [](const auto& condition) {  // one inside of the other; nobody quits one
        // Gives up after ten seconds. The unsigned difference stays right even if the clock wraps
        // round in between.
        for (const uint32_t start = MilliSecs(); !condition() && MilliSecs() - start < 10000; ThSleep(1)) {
            OccServiceCurrentThread();
            WMainLoop(0, 1);
        }
        return condition();
    };
    bool hasWorked = false;
    gWork = [&] {
        // Taken before the release. Reading through it after all references have gone is the point
        // of the test: the clone must still be there while the procedure runs.
        const DSHeader* const program = gPosted.caller->owner;
        EXPECT_EQ(0, VIRefRelease(refnum));
        EXPECT_TRUE(loopUntil([&] { return !VIHasReferences(posts.vi); }));
        EXPECT_EQ(&posts.vi, program->vi->GetMasterVI());
        EXPECT_TRUE(IsVIInUse(posts.vi));
        hasWorked = true;
    };
    EXPECT_EQ(0, Call(refnum, 1));
    EXPECT_TRUE(loopUntil([&] { return hasWorked; }));
    Pump();  // then the VI may close
    EXPECT_FALSE(IsVIInUse(posts.vi));
    DeallocOccurHdlr(gPosted.waitHandler);
    DeallocOccur(gPosted.done);
}

TEST_F(AsyncCallsThreadTest, ResultsWaitUntilTheyAreCollected) {
    CalledVI twice(Twice, *context, viHasClones);
    const TDImpPtr& type = twice.vi.Settings().conPaneType;
    // The plain reference was opened for neither kind of call, so joining gives 1577 and starting
    // gives 1576.
    const uint32_t refnum = Open(twice, kOpenCallAndCollect, type), plain = Open(twice, 0);
    Collector collector;
    DataSpace* call;
    EXPECT_EQ(1577, ACBRTryJoin(plain, &call, &collector.waiter, nullptr));
    EXPECT_EQ(1576, Call(plain, 1));
    // A deadline that has already passed gives 123 at once, whereas 55 means that the waiter is to
    // try again later.
    collector.waiter.deadlineMs = MilliSecs() - 5;
    EXPECT_EQ(123, ACBRTryJoin(refnum, &call, &collector.waiter, nullptr));
    collector.waiter.deadlineMs = UINT32_MAX;
    EXPECT_EQ(0, Occur(collector.waiter.occurrence));  // as when a call ends just before the wait has begun
    EXPECT_EQ(55, ACBRTryJoin(refnum, &call, &collector.waiter, nullptr));
    // Also sets the count back to 0, so that the wait below needs a fresh signal from a finished
    // call.
    EXPECT_EQ(1, std::exchange(collector.fired, 0));
    EXPECT_EQ(55, ACBRTryJoin(refnum, &call, &collector.waiter, nullptr));

    for (const int32_t number : {3, 4}) EXPECT_EQ(0, Call(refnum, number));
    EXPECT_TRUE(PumpUntil([&] {
        OccServiceCurrentThread();
        return collector.fired > 0;
    })) << "nobody is told";
    int32_t sum = 0;
    for (int32_t i = 0; i < 2; i++) {
        MgErr err;
        EXPECT_TRUE(PumpUntil([&] {
            OccServiceCurrentThread();
            err = ACBRTryJoin(refnum, &call, &collector.waiter, nullptr);
            return err != 55;
        }));
        ASSERT_EQ(0, err);
        // The result lies in the call's own data space and can be read until that is given back.
        // The sum is 6 + 8 = 14, whichever call ends first.
        sum += *static_cast<int32_t*>(call->Header()->proxyCaller->Value(1));
        // The second result is kept on purpose: it holds the reference after its release, until it
        // is given back below.
        if (i) break;
        EXPECT_EQ(0, ACBRReturnJoinedDS(refnum, call));
    }
    EXPECT_EQ(14, sum);
    MethodRequest abort;
    abort.id = 1004;
    const Held<VIRef> ref = ResolveVIRef(refnum), other = ResolveVIRef(plain);
    EXPECT_EQ(0, ref->owner->VIDoMethod(*ref, abort)) << "its calls have ended";
    EXPECT_EQ(1000, other->owner->VIDoMethod(*other, abort));
    EXPECT_EQ(0, VIRefRelease(refnum));
    Pump();
    EXPECT_TRUE(ResolveVIRef(refnum)) << "somebody still reads results";
    EXPECT_EQ(0, ACBRReturnJoinedDS(refnum, call));
    EXPECT_EQ(0, VIRefRelease(plain));

    // Its end aborts what is under way, and nothing begins any more.
    const uint32_t closing = Open(twice, kOpenCallAndCollect, type);
    DataSpace* late;
    // Prepared but not yet started when the reference is released. The reference therefore still
    // exists and joining gives 1039, while the late start is refused with 1026 and lets go of it.
    ASSERT_EQ(0, VIRefPrepNativeAsyncCall(closing, &late));
    EXPECT_EQ(0, VIRefRelease(closing));
    Pump();
    EXPECT_EQ(1039, ACBRTryJoin(closing, &call, &collector.waiter, nullptr));
    EXPECT_EQ(1026, VIRefStartAsyncCall(closing, late, nullptr));
    EXPECT_TRUE(PumpUntil([&] { return !VIHasReferences(twice.vi); }));
    DebugCapture capture;
    EXPECT_EQ(1026, ACBRTryJoin(refnum, &call, &collector.waiter, nullptr));
}

}  // namespace
