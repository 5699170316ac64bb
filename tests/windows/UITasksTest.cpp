#include "windows/UITasks.h"

#include <atomic>
#include <string>
#include <thread>

#include "execsys/Programs.h"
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
    auto* const x = reinterpret_cast<VirtualInstrument*>(&gRan);
    auto* const y = reinterpret_cast<VirtualInstrument*>(&gPosted);
    PostUITask(Note, x, 'a');
    PostUITask(Note, y, 'b');
    PostUITask(Note, x, 'c');
    PostUITask([](VirtualInstrument*, uint64_t, uint64_t) { PostUITask(Note, nullptr, 'e'); }, nullptr);
    PostUITask(Note, nullptr, 'd');
    RemoveVITasks(x);
    EXPECT_EQ(4, RunUITasks(100));
    EXPECT_EQ("bde", gRan);
    EXPECT_FALSE(HasUITasks());
}

TEST_F(UITasksThreadTest, WhoPostsTooManyWaits) {
    std::thread poster([] {
        for (; gPosted < 200; gPosted++) PostUITask(Note, nullptr, 'x');
    });
    while (gPosted < 64) ThSleep(1);
    ThSleep(20);
    EXPECT_EQ(64, gPosted);
    EXPECT_EQ(0, PostUITask(Note, nullptr, 'u')) << "this thread alone makes room";
    WMainLoop(false);
    while (gRan.size() < 150) WMainLoop(false);
    LimitUITasks(false);  // nobody serves the rest
    poster.join();
    RunUITasks(1000);
    EXPECT_EQ(201u, gRan.size());
}

}  // namespace
