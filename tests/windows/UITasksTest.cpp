/*
 * Posts tasks to the thread of the user interface and checks their order, their removal with a VI,
 * the limit on how many may wait, and that running programs give way to them. The tasks append to
 * a shared string when the test's thread runs them, by RunUITasks or through the main loop. The
 * fixture acquires the loop's service before it starts execution and ends them in reverse.
 */
#include "windows/UITasks.h"

#include <atomic>
#include <string>
#include <thread>

#include "execsys/ElementRunner.h"
#include "execsys/Programs.h"
#include "mgcore/Time.h"
#include "windows/MainLoop.h"

namespace {

std::string gRan;
std::atomic<int32_t> gPosted;

void Note(VirtualInstrument*, uint64_t letter, uint64_t) {
    gRan += static_cast<char>(letter);
}

class UITasksThreadTest : public ExecSystemThreadTest {
protected:
    UITasksThreadTest() {
        EXPECT_EQ(0, GetMainLoopService()->Acquire());
        gRan.clear();
        gPosted = 0;
        Start();
    }
    ~UITasksThreadTest() override {
        FinishExec();
        GetMainLoopService()->Release();
    }
};

TEST_F(UITasksThreadTest, RunInOrderAndGoWithTheirVI) {
    // The addresses merely tell two VIs apart. Note doesn't look at its VI, so they need not point
    // to real ones.
    auto* const x = reinterpret_cast<VirtualInstrument*>(&gRan);
    auto* const y = reinterpret_cast<VirtualInstrument*>(&gPosted);
    PostUITask(Note, x, 'a');
    PostUITask(Note, y, 'b');
    PostUITask(Note, x, 'c');
    // Posts 'e' while the queue is being worked off. It goes behind 'd' and still runs in the same
    // call: b, this task, d and e make 4.
    PostUITask([](VirtualInstrument*, uint64_t, uint64_t) { PostUITask(Note, nullptr, 'e'); }, nullptr);
    PostUITask(Note, nullptr, 'd');
    RemoveVITasks(x);
    EXPECT_EQ(4, RunUITasks(100));
    EXPECT_EQ("bde", gRan);
    EXPECT_FALSE(HasUITasks());
}

TEST_F(UITasksThreadTest, WhoPostsTooManyWaits) {
    std::thread poster([] {
        // Counts a task after the post has returned, so 64 means that the 65th call is waiting.
        for (; gPosted < 200; gPosted++) PostUITask(Note, nullptr, 'x');
    });
    while (gPosted < 64) ThSleep(1);
    ThSleep(20);
    EXPECT_EQ(64, gPosted);
    // The thread that empties the queue must not wait for room, or nobody would ever make any.
    EXPECT_EQ(0, PostUITask(Note, nullptr, 'u')) << "this thread alone makes room";
    WMainLoop(false);
    while (gRan.size() < 150) WMainLoop(false);
    // Without this the poster could still be waiting for room, and the join would never end.
    LimitUITasks(false);  // nobody serves the rest
    poster.join();
    RunUITasks(1000);
    // 200 tasks of the poster and one of this thread.
    EXPECT_EQ(201u, gRan.size());
}

TEST_F(UITasksThreadTest, ProgramsOfTheUIThreadLetThemRun) {
    // Gives its state back negated to be run again, until the task has run or 10 seconds have
    // passed, so a failure can't keep it going for ever.
    const RunProc untilItRan = [](DSHeader*, QE*, int64_t state) -> int64_t {
        static const uint32_t start = MilliSecs();
        constexpr uint32_t kMostMs = 10000;
        if (gRan.empty() && MilliSecs() - start < kMostMs) return -state;
        gDone++;
        return 0;
    };
    Program busy({untilItRan}, 1, 0);
    EnQRunQ(&busy->topQE);
    std::thread poster([] { PostUITask(Note, nullptr, 'x'); });
    RunElements(GetCurrentEContext(), false);
    // The run ends because a task waits, with the program unfinished. The turns of the main loop
    // below then serve both.
    EXPECT_EQ(0, gDone) << "it lets go before it ends";
    poster.join();
    for (int32_t i = 0; i < 100 && !gDone; i++) WMainLoop(false);
    EXPECT_EQ("x", gRan);
    EXPECT_EQ(1, gDone);
}

}  // namespace
