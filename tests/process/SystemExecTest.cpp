#include "process/SystemExec.h"

#include <gtest/gtest.h>

#include <thread>

#include "TempFolder.h"
#include "Texts.h"
#include "qxrt/SystemExec.h"
#include "qxrt/Threads.h"

namespace {

TEST(SystemExecTest, ExchangesAllData) {
    const std::string large(300000, 'x');
    const TempFolder folder;
    const struct {
        std::string command, input, output, errors;
        int32_t exitCode;
    } cases[] = {
        {"exit 3", "", "", "", 3},
        {"cat", large, large, "", 0},
        {"tee /dev/stderr", large, large, large, 0},
        {"true", large, "", "", 0},  // does not read it
        {"head -c 5", large, "xxxxx", "", 0},
        {"kill -9 $$", "", "", "", 137},
        {"echo 'a  b' >&2", "", "", "a  b\n", 0},
    };
    for (const auto& c : cases) {
        SystemCommandResult result;
        int32_t process = 0;
        EXPECT_EQ(0, SystemExec({c.command, "", c.input}, &result, &process)) << c.command;
        EXPECT_LT(0, process);
        EXPECT_TRUE(c.output == result.output) << c.command;
        EXPECT_TRUE(c.errors == result.errors) << c.command;
        EXPECT_EQ(c.exitCode, result.exitCode) << c.command;
    }
}

TEST(SystemExecTest, RunsInAFolderWhateverItsName) {
    const TempFolder folder;
    const std::string strange = folder / "it's $(touch bad) \"here\"";
    std::filesystem::create_directory(strange);
    SystemCommandResult result;
    EXPECT_EQ(0, SystemExec({"pwd; ls", strange}, &result));
    EXPECT_EQ(strange + "\n", result.output);
    EXPECT_EQ(0, SystemExec({"echo still", folder / "none"}, &result));
    EXPECT_EQ(strange + "\nstill\n", result.output);
}

TEST(SystemExecTest, TheBackgroundAndItsEnd) {
    const TempFolder folder;
    SystemCommandResult result;
    SystemCommand command{"sleep 0.05; echo x > done & ", folder.Path(), {}, false};
    EXPECT_EQ(0, SystemExec(command, &result));
    EXPECT_EQ("", result.output);
    for (int i = 0; i < 2000 && folder.Count() < 1; i++) ThSleep(5);
    EXPECT_EQ(1, folder.Count());

    // Its children end with it.
    int32_t process = 0;
    std::thread killer([&process] {
        while (!__atomic_load_n(&process, __ATOMIC_ACQUIRE)) ThSleep(1);
        ThSleep(20);
        SystemExecAbortProc(&process);
    });
    EXPECT_EQ(0, SystemExec({"sleep 60 & sleep 60"}, &result, &process));
    killer.join();
    EXPECT_EQ(137, result.exitCode);
}

TEST(SystemExecTest, ForPrograms) {
    const LongText command("cat; exit 2"), input("in");
    LongText output, errors;
    int32_t exitCode = 0;
    EXPECT_EQ(0, SystemExec_Wrapper(command.Get(), nullptr, input.Get(), 0, output.Var(), errors.Var(), nullptr,
                                    nullptr, &exitCode, nullptr));
    EXPECT_EQ("in", output.Str());
    EXPECT_EQ(2, exitCode);
}

}  // namespace
