/*
 * Checks that serial requests run one at a time: one sent while another runs is queued, and its
 * sender hears the answer later through an AsyncRef. The first fixture sends numbered requests and
 * records in order and answers what ran and what was told. The second sends them from the main
 * loop while programs call methods through the global nodes gOpens and gRuns, whose results the
 * tests then read. The tests share these nodes, so the fixture resets them before a test and frees
 * their occurrences after it.
 */
#include "server/SerialRequests.h"

#include <cstring>

#include "editor/AppEvents.h"
#include "heapobjs/HeapClasses.h"
#include "heapobjs/ObjectHeap.h"
#include "qxrt/Occurrences.h"
#include "qxrt/PropertyNodes.h"
#include "server/CallVI.h"
#include "server/CalledVIs.h"

namespace {

class SerialRequestsThreadTest : public CallsThreadTest {
protected:
    // Notes its number; before that it may send others.
    MgErr Send(uint32_t number, bool isSerial, bool waits, const std::function<void()>& inside = {}) {
        MethodRequest request;
        request.id = number;
        AsyncRef* pending = nullptr;
        if (waits) request.pending = &pending;
        // The capture is by copy because a queued request runs after this Send has returned. The
        // function therefore works on the request that it is handed, not on the local one.
        const MgErr err = RunInTurn(*application, isSerial, request, [=, this](MethodRequest& its) {
            if (inside) inside();
            order.push_back(its.id);
            its.errorText = "text";
            return its.id == 9 ? MgErr{9} : MgErr{kErrNone};
        });
        // A pending reference means that the request was queued. There is still time to set the
        // callback, since the queue waits for the request that is running now.
        if (pending) {
            EXPECT_EQ(55, err);
            pending->userData = this;
            pending->callback = [](AsyncRef* ended, void* self) {
                // Adopting the reference gives it up when the callback ends, so last must not be
                // used after the answer has come.
                const auto its = Held<AsyncRef>::Adopt(ended);
                static_cast<SerialRequestsThreadTest*>(self)->answers += std::to_string(its->error) + its->errorText;
            };
            last = pending;
        }
        return err;
    }
    const Held<AppRefCore> application = ApplicationOf(*context);
    std::vector<uint32_t> order;
    std::string answers;
    AsyncRef* last = nullptr;
};

TEST_F(SerialRequestsThreadTest, OneInsideOfAnotherWaitsUntilThatHasEnded) {
    // Request 1 finds nothing running and goes at once. Inside it 2 and 9 are queued, while 4 and
    // 5 run on the spot and note their numbers before 1 does. When 1 has ended, 2 runs and queues
    // 3 behind 9, which gives 4, 5, 1, 2, 9, 3. The three queued ones are answered in that order,
    // the second with error 9.
    EXPECT_EQ(0, Send(1, true, true, [&] {
                  EXPECT_EQ(55, Send(2, true, true, [&] { EXPECT_EQ(55, Send(3, true, true)); }));
                  EXPECT_EQ(55, Send(9, true, true));
                  EXPECT_EQ(0, Send(4, false, true)) << "it disturbs nobody";
                  EXPECT_EQ(0, Send(5, true, false)) << "who sends it can't wait";
                  EXPECT_EQ(2u, CountWaitingRequests());
              }));
    EXPECT_EQ((std::vector<uint32_t>{4, 5, 1, 2, 9, 3}), order);
    EXPECT_EQ("0text9text0text", answers);
    EXPECT_EQ(0u, CountWaitingRequests());
}

// Runs the function from within the main loop, by posting its address as a number. The loop is
// left after the function has returned, so the reference stays valid for as long as it is used.
void CallInMainLoop(const std::function<void()>& function) {
    const auto call = [](uint64_t its, uint64_t, uint64_t, uint64_t) {
        (*reinterpret_cast<const std::function<void()>*>(its))();
        QuitMainLoop(1);  // not before: the function has loops of its own
    };
    EXPECT_EQ(0, PostUserProcEvent(call, reinterpret_cast<uintptr_t>(&function), 0, 0, 0));
    RunMainLoop();
}

// Programs that send one method each, and end when that has been answered.
MethodNode gOpens, gRuns;
// Sends the node's method in two steps. The first posts the call with an occurrence whose handler
// puts the element back in the run queue, and returns 0 if it was posted. If not, it goes straight
// on to the second step, which raises gDone.
template <MethodNode* kNode>
int64_t SendMethod(DSHeader* program, QE* element, int64_t state) {
    constexpr int64_t kWhenDone = kDiagram + 1;
    if (state == kWhenDone) {
        gDone++;
        return kEndOfDiagram;
    }
    // Set before posting, because the answer can put the element back in the queue before the post
    // has returned.
    element->resumeState = kWhenDone;
    PostedProcBlock& posted = kNode->call.posted;
    posted.caller = element;
    posted.done = AllocOccur();
    posted.waitHandler = AllocOccurHdlr(
        posted.done, [](void* waiting) { EnQRunQ(static_cast<QE*>(waiting)); }, element);
    kNode->program = program;
    constexpr auto kInMainLoop = int32_t(LoopKind::kRootForCode);
    return ExecPostedProcRecPost(program, &posted, kMethodNodeProc, INT32_MIN | kInMainLoop) ? 0 : kWhenDone;
}
uint32_t gCalled;
// Starts the call in its first step and then polls until gDone says that the called program has
// had its answer. If it ended sooner, the request could end too, and the test would prove nothing.
int64_t StartAndWait(DSHeader*, QE*, int64_t state) {
    GetCurrentEContext()->breakCounter = 0;  // the user interface gets its turns
    if (state != kDiagram) return gDone ? kEndOfDiagram : (ThSleep(1), -state);
    DataSpace* call = nullptr;
    EXPECT_EQ(0, VIRefPrepNativeAsyncCall(gCalled, &call));
    EXPECT_EQ(0, VIRefStartAsyncCall(gCalled, call, nullptr));
    return -(kDiagram + 1);
}

class CallsInRequestsThreadTest : public SerialRequestsThreadTest {
protected:
    CallsInRequestsThreadTest() {
        // An earlier test may have left pointers here that its destructor has already freed.
        // Without the reset they would be freed twice.
        gOpens = gRuns = {};
        gOpens.classId = 1;
        gOpens.refnum = kImplicitRefnum;
        gOpens.method = 2067;
        InstallAppEvents();
    }
    ~CallsInRequestsThreadTest() override {
        RemoveAppEvents();
        for (const MethodNode* const node : {&gOpens, &gRuns}) {
            if (node->call.posted.waitHandler) DeallocOccurHdlr(node->call.posted.waitHandler);
            if (node->call.posted.done) DeallocOccur(node->call.posted.done);
        }
    }
    // The program sends gOpens, or another one that it starts.
    void CallInRequest(CalledVI& program) {
        const uint32_t refnum = Open(program, 0);
        // The error in gOpens shows that the program's method was carried out while request 1 was
        // still running, though request 2, sent from the same place, has to queue.
        const auto request = [&] {
            EXPECT_EQ(0, CallVIRef(refnum, 0, {}));
            EXPECT_NE(0, gOpens.call.code) << "it names no project";
            EXPECT_EQ(55, Send(2, true, true)) << "others wait as ever";
        };
        CallInMainLoop([&] { EXPECT_EQ(0, Send(1, true, true, request)); });
        EXPECT_EQ((std::vector<uint32_t>{1, 2}), order);
        VIRefRelease(refnum);
    }
};

// It would wait for ever: the request waits for its end, and the main loop for that of the request.
TEST_F(CallsInRequestsThreadTest, TheProgramIsAnsweredAtOnce) {
    CalledVI program(SendMethod<&gOpens>, *context, {}, "Opens.vi");
    CallInRequest(program);
}
TEST_F(CallsInRequestsThreadTest, SoIsOneThatItRuns) {
    CalledVI program(SendMethod<&gOpens>, *context, {}, "Opens.vi");
    EXPECT_EQ(0, program.vi.SetFPHeap(NewObjHeap(kPanelHeap, kExtensionClass, 0)));
    CalledVI starter(SendMethod<&gRuns>, *context, {}, "Runs.vi");
    uint8_t waits = true;
    NodeParameter parameters[2] = {};
    const TDImpPtr boolean = GetBooleanTDR();
    // Copies the bytes of the pointer, which adds no owner, so boolean has to stay alive until the
    // call is over.
    memcpy(&parameters[1].type, &boolean, sizeof parameters[1].type);
    parameters[1].data = &waits;
    const DSHeader* const header = ProgramOf(&program.vi);
    // The called program runs under its own priority and execution system, so threads for these
    // must be there first.
    EXPECT_EQ(0, StartThreadsFor(header->priority, header->execSystem));
    gRuns.classId = 2;
    gRuns.refnum = Open(program, 0);
    gRuns.method = 1003;
    gRuns.count = 2;
    gRuns.parameters = parameters;
    CallInRequest(starter);
    EXPECT_EQ(0, gRuns.call.code);
    VIRefRelease(gRuns.refnum);
}
TEST_F(CallsInRequestsThreadTest, SoIsOneThatItCallsWithoutWaiting) {
    CalledVI program(SendMethod<&gOpens>, *context, viHasClones, "Opens.vi");
    CalledVI starter(StartAndWait, *context, {}, "Starts.vi");
    gCalled = Open(program, kOpenCallAndForget, program.vi.Settings().conPaneType);
    CallInRequest(starter);
    VIRefRelease(gCalled);
    // The program is a local and must not be destroyed while the call still refers to it.
    EXPECT_TRUE(PumpUntil([&] { return !VIHasReferences(program.vi); })) << "the call may still be ending";
}

TEST_F(SerialRequestsThreadTest, ACancelledOneDoesNotRun) {
    // Killing the queued request takes it out before its turn: 2 is missing from order, and its
    // callback isn't called.
    EXPECT_EQ(0, Send(1, true, true, [&] {
                  EXPECT_EQ(55, Send(2, true, true));
                  EXPECT_EQ(0, KillQXObjAsyncRef(last));
              }));
    EXPECT_EQ((std::vector<uint32_t>{1}), order);
    EXPECT_EQ("", answers);
}

TEST_F(SerialRequestsThreadTest, WhoWaitsHearsWhichPropertyFailed) {
    struct End {
        MgErr error;
        int32_t index;
    } end = {};
    // The queued function returns no error but leaves 1055 and 3 in the request. Both must reach
    // the AsyncRef, so the request's own error counts as well.
    EXPECT_EQ(0, Send(1, true, true, [&] {
                  AsyncRef* pending = nullptr;
                  VectorRequest request;
                  request.pending = &pending;
                  EXPECT_EQ(55, RunInTurn(*application, true, request, [](VectorRequest& its) {
                                its.error = 1055;
                                its.errorIndex = 3;
                                return MgErr{kErrNone};
                            }));
                  pending->userData = &end;
                  pending->callback = [](AsyncRef* ended, void* userData) {
                      const auto its = Held<AsyncRef>::Adopt(ended);
                      *static_cast<End*>(userData) = {its->error, its->errorIndex};
                  };
              }));
    EXPECT_EQ(1055, end.error);
    EXPECT_EQ(3, end.index);
}

}  // namespace
