/*
 * Runs the main loop on the test's own thread and checks in which order posted procedures, work,
 * events and programs are served, and with which code the loop ends. What is posted appends
 * letters to a shared string and may call QuitMainLoop, whose argument RunMainLoop returns, so a
 * test compares both once the loop is back. The fixture holds the main loop service for the length
 * of a test. Tests that release it in between acquire it again, as the destructor releases it once
 * more.
 */
#include "windows/MainLoop.h"

#include <unistd.h>

#include <atomic>
#include <memory>
#include <string>
#include <thread>

#include "DebugCapture.h"
#include "execsys/Programs.h"
#include "windows/PostWork.h"

namespace {

// Has no lock: whatever appends to it runs inside the main loop, on the thread that also reads it.
std::string gOrder;

// A nonzero second argument is the exit code: 'c' with 7 appends c and ends the loop with 7, while
// 0 lets it go on.
void Note(uint64_t letter, uint64_t quits, uint64_t, uint64_t) {
    gOrder += static_cast<char>(letter);
    if (quits) QuitMainLoop(static_cast<int32_t>(quits));
}

class MainLoopThreadTest : public ExecSystemThreadTest {
protected:
    MainLoopThreadTest() {
        EXPECT_EQ(0, GetMainLoopService()->Acquire());
        gOrder.clear();
    }
    ~MainLoopThreadTest() override {
        FinishExec();
        // The dispatcher is a global setting, so it is taken back before the next test.
        SetEventDispatcher(nullptr);
        GetMainLoopService()->Release();
    }
};

TEST_F(MainLoopThreadTest, RunsWhatOtherThreadsPost) {
    std::thread poster([] {
        for (const char letter : {'a', 'b', 'c'}) {
            ThSleep(5);
            // The last letter alone carries a code. Were the loop to end earlier, "abc" would be
            // incomplete.
            PostUserProcEvent(Note, static_cast<uint64_t>(letter), letter == 'c' ? 7 : 0, 0, 0);
        }
    });
    EXPECT_EQ(7, RunMainLoop());
    poster.join();
    EXPECT_EQ("abc", gOrder);
    EXPECT_EQ(0u, LoopNesting());
}

TEST_F(MainLoopThreadTest, PostedWorkIsFreedWhetherItIsDoneOrNot) {
    const auto needed = std::make_shared<int32_t>(7);
    std::thread([&needed] {
        // The unique_ptr makes the closure movable only, so PostWork has to take it over without a
        // copy.
        auto work = [needed, own = std::make_unique<std::string>("a")] {  // which can't be copied
            gOrder += *own;
            QuitMainLoop(*needed);
        };
        EXPECT_EQ(0, PostWork(std::move(work)));
    }).join();
    // One reference is held here and one by the queued closure. The closure it was moved from
    // holds none.
    EXPECT_EQ(2, needed.use_count());
    EXPECT_EQ(7, RunMainLoop());
    EXPECT_EQ("a", gOrder);
    EXPECT_EQ(1, needed.use_count());
    EXPECT_EQ(0, PostWork([] { gOrder += "left"; }));
    // Work that still waits is dropped with the service. While it is released PostWork fails, and
    // must free the closure it was given, which brings the count back to 1.
    GetMainLoopService()->Release();
    EXPECT_EQ(kErrNoMemory, PostWork([needed] { gOrder += "b"; }));
    EXPECT_EQ(1, needed.use_count());
    EXPECT_EQ(0, GetMainLoopService()->Acquire());
    // Shows that "left" did not survive into the newly acquired service.
    WMainLoop(0, 1);
    EXPECT_EQ("a", gOrder);
}

TEST_F(MainLoopThreadTest, ALackOfMemoryEndsNoLoop) {
    DebugCapture capture;
    const auto fail = [](uint64_t, uint64_t, uint64_t, uint64_t) { throw std::bad_alloc(); };
    EXPECT_EQ(0, PostUserProcEvent(fail, 0, 0, 0, 0));
    // Comes after the procedure that throws, so the 7 arrives only if the loop outlives the
    // exception.
    EXPECT_EQ(0, PostUserProcEvent(Note, 'a', 7, 0, 0));
    EXPECT_EQ(7, RunMainLoop());
    EXPECT_EQ("a", gOrder);
    EXPECT_EQ(0u, LoopNesting());
}

// As of a panel with a picture that is too large.
TEST_F(MainLoopThreadTest, ProgramsGoOnWhileAWindowNeverGetsItsMemory) {
    DebugCapture capture;
    WRegisterXDesktopEventHandler([] { throw std::bad_alloc(); });
    EXPECT_EQ(0, PostUserProcEvent(Note, 'a', 7, 0, 0));
    // Should the failing handler starve the queue, RunMainLoop would never return. The alarm's
    // signal then ends the process after 60 seconds instead of letting it hang.
    alarm(60);
    EXPECT_EQ(7, RunMainLoop());
    alarm(0);
    WRegisterXDesktopEventHandler(nullptr);
    EXPECT_EQ("a", gOrder);
}

TEST_F(MainLoopThreadTest, ThreadsMayPostWhileTheEngineEnds) {
    std::atomic<bool> ends{false};
    std::thread poster([&ends] {
        while (!ends) PostUserProcEvent([](uint64_t, uint64_t, uint64_t, uint64_t) {}, 0, 0, 0, 0, true);
    });
    // Each turn takes the service down and up again while the other thread keeps posting, so posts
    // fall before, into and after the gap.
    for (int32_t i = 0; i < 300; i++) {
        GetMainLoopService()->Release();
        EXPECT_EQ(0, GetMainLoopService()->Acquire());
    }
    ends = true;
    poster.join();
}

TEST_F(MainLoopThreadTest, RunsProgramsOfTheUserInterface) {
    Start();
    Program program({[](DSHeader*, QE*, int64_t state) -> int64_t {
        // Gives back the negated next state, from -1 for state 0 to -4 for state 3, so the program
        // is resumed several times before it ends the loop at state 4.
        if (state < 4) return -(state + 1);
        EXPECT_TRUE(IsUIThreadContext());
        QuitMainLoop(3);
        return 0;
    }});
    std::thread starter([&program] {
        ThSleep(10);
        // Queued by a foreign thread, yet the program has to run in the context of the user
        // interface.
        EnqPrRunQ(0, &program->topQE);
    });
    EXPECT_EQ(3, RunMainLoop());
    starter.join();
}

TEST_F(MainLoopThreadTest, EqualEventsComeOnce) {
    static int32_t delivered;
    delivered = 0;
    SetEventDispatcher([](const WEvent& event) {
        EXPECT_EQ(kApplicationWindow, event.window);
        delivered++;
    });
    const WEvent timer = {weTimer, 0, 0, 0, 0, {}};
    WEvent user = {weUser, 0, 0, 0, 0, {1}};
    // With true an event that equals a waiting one is dropped. Of the two timers one stays, the
    // user events differ in data[0] and both stay, and the last timer is posted with false: 1 + 2
    // + 1 = 4. Flushing the user events leaves two timers to deliver.
    EXPECT_EQ(0, PostEventToQueue(timer, true));
    EXPECT_EQ(0, PostEventToQueue(timer, true));
    EXPECT_EQ(0, PostEventToQueue(user, true));
    user.data[0] = 2;
    EXPECT_EQ(0, PostEventToQueue(user, true));
    EXPECT_EQ(0, PostEventToQueue(timer, false));
    EXPECT_EQ(4, CountQueuedEvents());
    EXPECT_EQ(2u,
              FlushQueuedEvents(
                  [](const WEvent& event, uint64_t code) { return event.what == static_cast<int32_t>(code); }, weUser));
    WMainLoop(0, 1);
    EXPECT_EQ(2, delivered);
}

TEST_F(MainLoopThreadTest, EventsCanBeHeldBack) {
    static bool isReady;
    isReady = false;
    // The last procedure holds the event back for as long as it returns true.
    PostUserProcEvent(Note, 'a', 0, 0, 0, false, [](uint64_t, uint64_t, uint64_t, uint64_t) { return !isReady; });
    PostUserProcEvent(Note, 'b', 0, 0, 0);
    WEvent event;
    // Takes 'b' out without running it, past the 'a' that is held back, so gOrder stays empty in
    // the loop that follows.
    ASSERT_TRUE(GetNextQueuedEvent(&event));
    EXPECT_EQ(uint64_t{'b'}, event.data[1]);
    EXPECT_FALSE(GetNextQueuedEvent(&event));
    WMainLoop(0, 1);
    EXPECT_EQ("", gOrder);
    isReady = true;
    // Lets 'a' through but not 'c', which was posted for the root loop. 'c' stays queued and runs
    // once the filter is gone.
    SetEventQueueFilter([](const WEvent&, uint32_t mask) { return (mask & 0x7FFF) < 2; });
    PostUserProcEvent(Note, 'c', 0, 0, 0, false, nullptr, LoopKind::kRoot);
    WMainLoop(0, 1);
    EXPECT_EQ("a", gOrder);
    SetEventQueueFilter(nullptr);
    WMainLoop(0, 1);
    EXPECT_EQ("ac", gOrder);
}

}  // namespace
