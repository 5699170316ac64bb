#include "server/SerialRequests.h"

#include "editor/AppEvents.h"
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
        const MgErr err = RunInTurn(*application, isSerial, request, [=, this](MethodRequest& its) {
            if (inside) inside();
            order.push_back(its.id);
            its.errorText = "text";
            return its.id == 9 ? MgErr{9} : MgErr{kErrNone};
        });
        if (pending) {
            EXPECT_EQ(55, err);
            pending->userData = this;
            pending->callback = [](AsyncRef* ended, void* self) {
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

void CallInMainLoop(const std::function<void()>& function) {
    const auto call = [](uint64_t its, uint64_t, uint64_t, uint64_t) {
        (*reinterpret_cast<const std::function<void()>*>(its))();
    };
    EXPECT_EQ(0, PostUserProcEvent(call, reinterpret_cast<uintptr_t>(&function), 0, 0, 0));
    PostedWork::Pump();
}

MethodNode gNode;
int64_t OpenNoProject(DSHeader* program, QE* element, int64_t state) {
    constexpr int64_t kWhenDone = kDiagram + 1;
    if (state == kWhenDone) return kEndOfDiagram;
    element->resumeState = kWhenDone;
    PostedProcBlock& posted = gNode.call.posted;
    posted.caller = element;
    posted.done = AllocOccur();
    posted.waitHandler = AllocOccurHdlr(
        posted.done, [](void* waiting) { EnQRunQ(static_cast<QE*>(waiting)); }, element);
    gNode.program = program;
    constexpr auto kInMainLoop = int32_t(LoopKind::kRootForCode);
    return ExecPostedProcRecPost(program, &posted, kMethodNodeProc, INT32_MIN | kInMainLoop) ? 0 : kWhenDone;
}
// It would wait for ever: the request waits for its end, and the main loop for that of the request.
TEST_F(SerialRequestsThreadTest, AProgramThatARequestCallsIsAnsweredAtOnce) {
    gNode = {};
    gNode.classId = 1;
    gNode.refnum = kImplicitRefnum;
    gNode.method = 2067;
    CalledVI program(OpenNoProject, *context, {}, "Opens.vi");
    const uint32_t refnum = Open(program, 0);
    const auto request = [&] {
        EXPECT_EQ(0, CallVIRef(refnum, 0, {}));
        EXPECT_NE(0, gNode.call.code) << "it names no project";
        EXPECT_EQ(55, Send(2, true, true)) << "others wait as ever";
    };
    InstallAppEvents();
    CallInMainLoop([&] { EXPECT_EQ(0, Send(1, true, true, request)); });
    RemoveAppEvents();
    EXPECT_EQ((std::vector<uint32_t>{1, 2}), order);
    VIRefRelease(refnum);
    DeallocOccurHdlr(gNode.call.posted.waitHandler);
    DeallocOccur(gNode.call.posted.done);
}

TEST_F(SerialRequestsThreadTest, ACancelledOneDoesNotRun) {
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
