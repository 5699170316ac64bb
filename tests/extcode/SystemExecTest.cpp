#include "extcode/SystemExec.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <pthread.h>
#include <sched.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <chrono>
#include <csignal>
#include <thread>

#include "TempFolder.h"
#include "Texts.h"
#include "mgcore/PathRef.h"
#include "qxrt/SystemExec.h"
#include "qxrt/Threads.h"

namespace {

void TakeAllChildren(int) {
    const int before = errno;
    while (waitpid(-1, nullptr, WNOHANG) > 0) {
    }
    errno = before;
}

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
        {"exec >/dev/null 2>&1; sleep 0.05; test $(wc -c) = 300000", large, "", "", 0},
        {"exec 3<&0 >/dev/null 2>&1; sleep 1000 <&3 &", large, "", "", 0},  // nor does what it leaves running
        {"kill -9 $$", "", "", "", 137},
        {"echo 'a  b' >&2", "", "", "a  b\n", 0},
    };
    // Whoever starts the engine may have it ignore the ends of children, or ask for all of them.
    for (const sighandler_t ofChildren : {SIG_DFL, SIG_IGN, sighandler_t{TakeAllChildren}}) {
        const auto before = std::signal(SIGCHLD, ofChildren);
        for (const auto& c : cases) {
            SystemCommandResult result;
            int32_t process = 0;
            EXPECT_EQ(0, SystemExec({c.command, "", c.input}, &result, &process)) << c.command;
            EXPECT_LT(0, process);
            SystemExecAbortProc(&process);
            EXPECT_TRUE(c.output == result.output) << c.command;
            EXPECT_TRUE(c.errors == result.errors) << c.command;
            EXPECT_EQ(c.exitCode, result.exitCode) << c.command;
        }
        std::signal(SIGCHLD, before);
    }
    // What a command leaves running may go on reading when its shell has ended, on a busy computer after a while.
    SystemCommandResult result;
    EXPECT_EQ(0,
              SystemExec({"exec 3<&0 >/dev/null 2>&1; { sleep 0.3; cat <&3 >left; } &", folder / "", large}, &result));
    for (int i = 0; i < 1000 && folder.Read("left").size() < large.size(); i++)
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    EXPECT_TRUE(large == folder.Read("left"));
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
    const std::string waits = "for i in $(seq 300); do [ -e go ] && break; sleep 0.01; done";
    SystemCommand command{waits + "; [ -e go ] || touch late; touch done & ", folder.Path(), {}, false};
    EXPECT_EQ(0, SystemExec(command, &result));
    EXPECT_EQ("", result.output);
    folder.Write("go", "");
    for (int i = 0; i < 2000 && !std::filesystem::exists(folder / "done"); i++) ThSleep(5);
    EXPECT_EQ(2, folder.Count()) << "none of it was waited for";

    // Its children end with it. One that has left it keeps its outputs, and isn't waited for.
    for (const sighandler_t ofChildren : {SIG_DFL, SIG_IGN}) {
        const auto before = std::signal(SIGCHLD, ofChildren);
        const std::string left = "setsid sh -c 'while sleep 0.01; do [ -e go ] || exit; echo x; done' & ";
        for (const std::string& text : {std::string("sleep 60 & sleep 60"), left + "sleep 60", left + "exit 137"}) {
            int32_t process = 0;
            std::thread killer([&process] {
                while (!__atomic_load_n(&process, __ATOMIC_ACQUIRE)) ThSleep(1);
                ThSleep(100);
                SystemExecAbortProc(&process);
            });
            EXPECT_EQ(0, SystemExec({text, folder.Path()}, &result, &process));
            killer.join();
            EXPECT_EQ(137, result.exitCode);
        }
        std::signal(SIGCHLD, before);
    }
}

TEST(SystemExecTest, AnAbortAlsoEndsACommandThatIsJustStarting) {
    const std::string folder(100000, 'x');  // takes a while to be made a part of the command
    for (int i = 0; i < 10; i++) {
        SystemCommandResult result;
        int32_t process = -1;  // 0 as soon as the call has begun
        std::thread killer([&] {
            while (__atomic_load_n(&process, __ATOMIC_ACQUIRE) < 0) std::this_thread::yield();
            SystemExecAbortProc(&process);
        });
        EXPECT_EQ(0, SystemExec({"sleep 5", folder}, &result, &process));
        killer.join();
        ASSERT_EQ(137, result.exitCode) << i;
    }
}

// A script would keep the processor for itself.
TEST(SystemExecTest, CommandsOfTimeCriticalProgramsHaveTheUsualPriority) {
    std::thread program([] {
        const sched_param lowest = {1};
        if (pthread_setschedparam(pthread_self(), SCHED_FIFO, &lowest)) return;  // the system admits none
        for (const bool waits : {true, false}) {
            SystemCommandResult result;
            const TempFolder folder;
            EXPECT_EQ(0, SystemExec({"sh -c 'ps -o cls= $$ >new'; mv new class", folder.Path(), {}, waits}, &result));
            for (int i = 0; i < 1000 && !std::filesystem::exists(folder / "class"); i++) ThSleep(5);
            EXPECT_NE(std::string::npos, folder.Read("class").find("TS"));
        }
    });
    program.join();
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

struct CommandPipe {
    int32_t in = 0, out = 0, errors = 0, process = 0;
    MgErr err = 0;
    CommandPipe(const std::string& command, int32_t mode, bool wantsErrors = false) {
        OpenSysCommandPipe_Unix(LongText(command.c_str()).Get(), mode, wantsErrors, &in, &out, &errors, &process, &err);
    }
    ~CommandPipe() {
        for (int32_t end : {in, out, errors})
            if (end >= 0) Close(&end);
    }
    static MgErr Close(int32_t* end) {
        MgErr closed;
        ClosePipe_Unix(std::exchange(*end, -1), &closed);
        return closed;
    }
    static std::string ReadAll(int32_t end) {
        std::string all;
        LongText data;
        for (uint8_t ended = 0; !ended;) {
            uint32_t count;
            MgErr error;
            ReadFromPipe_Unix(end, 100000, data.Var(), &count, &ended, &error);
            EXPECT_EQ(0, error);
            EXPECT_EQ(count, data.Str().size());
            all += data.Str();
            if (!count) ThSleep(1);
        }
        return all;
    }
    static uint32_t Write(int32_t end, const std::string& text, MgErr* error) {
        LongText data(text.c_str());
        uint32_t count;
        WriteToPipe_Unix(end, data.Var(), &count, error);
        return count;
    }
};

TEST(CommandPipesTest, ProgramsTalkToCommands) {
    const std::string large(300000, 'x');
    MgErr error;
    CommandPipe both("cat; echo end >&2", kReadAndWrite, true);
    ASSERT_EQ(0, both.err);
    std::thread writer([&] {
        MgErr written;
        EXPECT_EQ(large.size(), CommandPipe::Write(both.out, large, &written));
        EXPECT_EQ(0, CommandPipe::Close(&both.out));
    });
    EXPECT_TRUE(large == CommandPipe::ReadAll(both.in));
    writer.join();
    EXPECT_EQ("end\n", CommandPipe::ReadAll(both.errors));

    CommandPipe gone("exec <&-; echo x", kReadAndWrite);
    EXPECT_EQ("x\n", CommandPipe::ReadAll(gone.in));
    EXPECT_EQ(0u, CommandPipe::Write(gone.out, "unread", &error)) << "and this process lives on";
    EXPECT_NE(0, error);

    CommandPipe warns("sleep 0.1; echo unread >&2; echo x", kReadFromCommand);
    EXPECT_EQ("x\n", CommandPipe::ReadAll(warns.in)) << "its warnings go nowhere, and it goes on";
    CommandPipe first("head -c 1", kWriteToCommand);
    EXPECT_GT(large.size(), CommandPipe::Write(first.out, large, &error));
    EXPECT_EQ(0, error) << "it has read enough";
    CommandPipe reads("true", kReadFromCommand), writes("true", kWriteToCommand), refused(std::string(2048, 'x'), 2);
    EXPECT_TRUE(reads.in >= 0 && reads.out == -1 && reads.errors == -1);
    EXPECT_TRUE(writes.in == -1 && writes.out >= 0 && writes.errors == -1);
    EXPECT_TRUE(refused.err == 1 && refused.in == -1 && refused.out == -1);
    int32_t none = -1;
    EXPECT_EQ(1, CommandPipe::Close(&none));
}

TEST(CommandPipesTest, SignalsDontCutWhatIsWritten) {
    const auto before = std::signal(SIGUSR1, [](int) {});
    CommandPipe counts("sleep 0.1; wc -c", kReadAndWrite);
    std::atomic<bool> isWritten = false;
    std::thread signals([&isWritten, program = pthread_self()] {
        for (; !isWritten; ThSleep(1)) pthread_kill(program, SIGUSR1);
    });
    MgErr error;
    EXPECT_EQ(300000u, CommandPipe::Write(counts.out, std::string(300000, 'x'), &error));
    isWritten = true;
    signals.join();
    EXPECT_EQ(0, CommandPipe::Close(&counts.out));
    EXPECT_EQ("300000\n", CommandPipe::ReadAll(counts.in));
    std::signal(SIGUSR1, before);
}

TEST(CommandPipesTest, NamedPipes) {
    const TempFolder folder;
    PathRef path(folder / "pipe", PathRefFormatUnix());
    int32_t read, write;
    MgErr error;
    OpenPipe_Unix(&path, 1, &write, &error);
    EXPECT_NE(0, error) << "nobody reads";
    EXPECT_EQ(-1, write);
    OpenPipe_Unix(&path, 0, &read, &error);
    ASSERT_EQ(0, error) << "it was there already";
    LongText data;
    uint32_t count;
    uint8_t ended;
    ReadFromPipe_Unix(read, 10, data.Var(), &count, &ended, &error);
    EXPECT_TRUE(!count && !ended && !error) << "somebody may still write";
    OpenPipe_Unix(&path, 1, &write, &error);
    ASSERT_EQ(0, error);
    EXPECT_EQ(5u, CommandPipe::Write(write, "words", &error));
    ReadFromPipe_Unix(read, 3, data.Var(), &count, &ended, &error);
    EXPECT_EQ("wor", data.Str());
    EXPECT_EQ(0, CommandPipe::Close(&write));
    EXPECT_EQ("ds", CommandPipe::ReadAll(read));
    EXPECT_EQ(0, CommandPipe::Close(&read));
}

std::string gSignals;
template <char name>
void NoteSignal(int32_t) {
    gSignals += name;
}

TEST(SignalProcsTest, SeveralHearOfASignal) {
    struct sigaction before = {};
    before.sa_sigaction = [](int, siginfo_t* info, void*) { gSignals += info ? 'i' : 'n'; };
    before.sa_flags = SA_SIGINFO;
    sigaction(SIGUSR1, &before, nullptr);
    gSignals.clear();
    EXPECT_EQ(0, SetSignalHandler(SIGUSR1, NoteSignal<'a'>, 1));
    EXPECT_EQ(0, SetSignalHandler(SIGUSR1, NoteSignal<'b'>, 1));
    raise(SIGUSR1);
    EXPECT_EQ("ba", gSignals);
    EXPECT_EQ(1, SetSignalHandler(SIGUSR1, NoteSignal<'c'>, 0));
    EXPECT_EQ(0, SetSignalHandler(SIGUSR1, NoteSignal<'a'>, 0));
    for (int i = 0; i < 5; i++) EXPECT_EQ(0, SetSignalHandler(SIGUSR1, NoteSignal<'b'>, 1));
    EXPECT_EQ(1, SetSignalHandler(SIGUSR1, NoteSignal<'b'>, 1)) << "six at most";
    for (int i = 0; i < 6; i++) EXPECT_EQ(0, SetSignalHandler(SIGUSR1, NoteSignal<'b'>, 0));
    gSignals.clear();
    raise(SIGUSR1);
    EXPECT_EQ("i", gSignals) << "as it was before";
    signal(SIGUSR1, SIG_DFL);
    for (const int32_t signal : {-1, 0, SIGALRM, SIGKILL, 65})
        EXPECT_EQ(1, SetSignalHandler(signal, NoteSignal<'a'>, 1));
}

}  // namespace
