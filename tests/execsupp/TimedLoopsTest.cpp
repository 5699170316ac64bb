/*
 * Checks the calls behind timed loops, which are passed on to a library loaded at run time.
 * Without that library they answer -823. With it, loads and unloads are counted, and the library's
 * log shows which of its functions were called and in what order. The last test needs no library:
 * it checks what one turn's node hands to the next.
 */
#include "execsupp/TimedLoops.h"

#include <dlfcn.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <thread>

#include "TestApp.h"
#include "Texts.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/Strings.h"

namespace {

TEST(TimedLoopsTest, WithoutTheirLibraryTheyReportIt) {
    TimedLoopNode node = {};
    TimedLoopAlarm alarm = {};
    EXPECT_EQ(-823, ScheduleWait(&node, 0, 0, 0, 0, 0));
    ErrorCluster error = {};
    // This call reports in two ways: by its result and by the error cluster, whose source text
    // then belongs to the caller and is disposed of below.
    EXPECT_EQ(7, TimedLoopReserveUnreserveProc(nullptr, &alarm, &error, 100, 1, nullptr, nullptr, 0, 1));
    EXPECT_EQ(1, error.status);
    EXPECT_EQ(-823, error.code);
    EXPECT_EQ("Loading tlsched_library", StrOf(error.source));
    EXPECT_EQ(-823, TimedLoopActivateAlarm(&alarm, &node, 0, 0, 0));
    DSDisposeHandle(reinterpret_cast<UHandle>(error.source));
}

class TimedLoopsThreadTest : public testing::Test {
protected:
    void SetUp() override {
        const std::filesystem::path own = std::filesystem::read_symlink("/proc/self/exe").parent_path();
        const std::filesystem::path inOwn = own / "tests/libqxalarms.so",
                                    above = own.parent_path() / "tests/libqxalarms.so";
        // The tests may lie in a folder below the executable or beside the executable's own
        // folder, so both places are tried.
        const std::string file = std::filesystem::exists(inOwn) ? inOwn : above;
        MGSetAppPath(file.c_str());  // the library lies beside it
        // The fixture's own handle keeps the library in memory after the tested code has unloaded
        // it, so the log functions can still be called then.
        library = dlopen(file.c_str(), RTLD_NOW);
        ASSERT_TRUE(library) << dlerror();
    }
    void TearDown() override {
        // TearDown also runs when the assertion in SetUp has failed, and then there is no handle
        // to close.
        if (library) dlclose(library);
        MGSetAppPath(nullptr);
    }
    const TestApp application;
    void* library = nullptr;
    const LongText name{"Loop"}, source{"clock"}, ticks{"1"};
};

TEST_F(TimedLoopsThreadTest, TheirLibraryServesOneProgramAfterTheOther) {
    const auto log = reinterpret_cast<const char* (*)()>(dlsym(library, "AlarmsLog"));
    const auto clear = reinterpret_cast<void (*)()>(dlsym(library, "AlarmsClearLog"));
    for (int run = 0; run < 2; run++) {
        clear();
        EXPECT_EQ(0, TimedLoopLoadLibrary());
        // A second load finds the library there and returns 1, but it counts too, so two unloads
        // are needed.
        EXPECT_EQ(1, TimedLoopLoadLibrary());
        TimedLoopAlarm alarm = {};
        TimedLoopNode node = {};
        ErrorCluster error = {};
        const auto reserve = [&](int32_t on) {
            return TimedLoopReserveUnreserveProc(name.Get(), &alarm, &error, 100, 3, source.Get(), ticks.Get(), 0, on);
        };
        EXPECT_EQ(0, reserve(1));
        EXPECT_EQ(7, alarm.reference);
        EXPECT_EQ(0, TimedLoopActivateAlarm(&alarm, &node, 0, 0, 0));
        EXPECT_EQ(0, ScheduleWait(&node, 0, 5, 0, 0, 0));
        EXPECT_EQ(0, TimedLoopAbortAlarm(0, 0, 0, 0, 0, 0));
        EXPECT_EQ(0, TimedLoopDeActivateAlarm(alarm.reference, &node));
        EXPECT_EQ(0, reserve(0));
        // After the first unload the library still answers; after the second the call gets -823
        // again.
        for (const int32_t after : {0, -823}) {
            EXPECT_EQ(0, TimedLoopUnloadLibrary(0, 0, 0, 0, 0, 0));
            EXPECT_EQ(after, TimedLoopAbortAlarm(0, 0, 0, 0, 0, 0));
        }
        EXPECT_EQ(0, error.status);
        // The second "abort" comes from the call between the two unloads, so "hold free" belongs
        // to the last unload. The final call reaches nothing and leaves no entry.
        EXPECT_STREQ("ticks new:3Loop activate wait abort deactivate no-ticks delete abort hold free ", log());
    }
}

TEST_F(TimedLoopsThreadTest, SeveralProgramsStartAndEndAtOnce) {
    const auto program = [this] {
        for (int run = 0; run < 50; run++) {
            // The result is 0 or 1, depending on whether the other thread has the library loaded
            // at that moment.
            EXPECT_LE(0, TimedLoopLoadLibrary());
            TimedLoopAlarm alarm = {};
            ErrorCluster error = {};
            const LongText noSuchSource("9");  // refused by whoever has the library
            TimedLoopReserveUnreserveProc(name.Get(), &alarm, &error, 100, 3, source.Get(), noSuchSource.Get(), 0, 1);
            EXPECT_EQ(-817, error.code);
            EXPECT_EQ(TimedLoopAlarm::kNoSource, alarm.reference) << "there is nothing to dispose of";
            DSDisposeHandle(reinterpret_cast<UHandle>(error.source));
            TimedLoopUnloadLibrary(0, 0, 0, 0, 0, 0);
        }
    };
    std::thread first(program), second(program);
    first.join();
    second.join();
}

TEST(TimedLoopsTest, ATurnTakesWhatTheLastOneLeft) {
    TimedLoopNode first = {}, next = {};
    first.period[1] = 100;
    first.turns[0] = 3;
    first.error.status = 1;
    first.error.code = 42;
    CToLHStr("Loop", &first.error.source);
    // With 0 as the last argument the period stays behind while turns and error are handed on;
    // with 1, further down, the period of 100 arrives as well.
    EXPECT_EQ(0, DataNodeSpecialCopy(&first, &next, 0));
    EXPECT_EQ(0u, next.period[1]);
    EXPECT_EQ(3u, next.turns[0]);
    EXPECT_EQ("Loop", StrOf(next.error.source));
    first.error.status = 0;
    first.error.code = 0;
    EXPECT_EQ(0, DataNodeSpecialCopy(&first, &next, 1));
    EXPECT_EQ(100u, next.period[1]);
    EXPECT_EQ(0, next.error.code);
    // Once status and code are 0 the text is emptied too, although the first node still holds
    // "Loop".
    EXPECT_EQ("", StrOf(next.error.source));
    // Both nodes have a handle of their own, so both are disposed of.
    DSDisposeHandle(reinterpret_cast<UHandle>(first.error.source));
    DSDisposeHandle(reinterpret_cast<UHandle>(next.error.source));
}

}  // namespace
