#include "extcode/SystemExec.h"

#include <fcntl.h>
#include <poll.h>
#include <sched.h>
#include <spawn.h>
#include <sys/eventfd.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <iterator>
#include <mutex>
#include <new>
#include <utility>

#include "extcode/SystemExecPriv.h"
#include "mgcore/BlockedSignal.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"
#include "qxrt/SystemExec.h"

extern char** environ;

// Starts a command in a process group of its own, so that its children can be ended with it. It inherits no other open
// files of the engine.
pid_t StartCommand(const std::string& text, const Pipe* pipes, int exitCode) {
    constexpr int kExitCode = 3;
    posix_spawn_file_actions_t files;
    posix_spawnattr_t attributes;
    posix_spawn_file_actions_init(&files);
    posix_spawnattr_init(&attributes);
    sigset_t none, all;
    sigemptyset(&none);
    sigfillset(&all);
    // A command with the real-time priority of the program's thread would block the processor, so it gets the normal
    // policy.
    const int policy = sched_getscheduler(0) & ~SCHED_RESET_ON_FORK;
    const int newPolicy = policy == SCHED_FIFO || policy == SCHED_RR ? POSIX_SPAWN_SETSCHEDULER : 0;
    posix_spawnattr_setflags(&attributes, static_cast<short>(POSIX_SPAWN_SETPGROUP | POSIX_SPAWN_SETSIGMASK |
                                                             POSIX_SPAWN_SETSIGDEF | newPolicy));
    posix_spawnattr_setsigmask(&attributes, &none);
    posix_spawnattr_setsigdefault(&attributes, &all);
    if (pipes) {
        posix_spawn_file_actions_adddup2(&files, pipes[0].read, 0);
        posix_spawn_file_actions_adddup2(&files, pipes[1].write, 1);
        posix_spawn_file_actions_adddup2(&files, pipes[2].write, 2);
    } else {
        posix_spawn_file_actions_addopen(&files, 0, "/dev/null", O_RDONLY, 0);
    }
    if (exitCode >= 0) posix_spawn_file_actions_adddup2(&files, exitCode, kExitCode);
    posix_spawn_file_actions_addclosefrom_np(&files, exitCode >= 0 ? kExitCode + 1 : kExitCode);
    char shell[] = "sh", option[] = "-c";
    // The exit code is written by an outer shell. It hides the messages about signals, and keeps the command among its
    // own arguments, where "pkill -f" finds it, too.
    char tells[] =
        "trap : HUP INT QUIT USR1 USR2 ALRM TERM; exec 4>&2 2>/dev/null; (exec /bin/sh -c \"$0\" sh 2>&4 3>&- 4>&-); "
        "echo $? >&3";
    std::string command = text;
    char* const plain[] = {shell, option, command.data(), nullptr};
    char* const telling[] = {shell, option, tells, command.data(), nullptr};
    char* const* const arguments = exitCode >= 0 ? telling : plain;
    pid_t process = 0;
    const int error = posix_spawn(&process, "/bin/sh", &files, &attributes, arguments, environ);
    posix_spawn_file_actions_destroy(&files);
    posix_spawnattr_destroy(&attributes);
    if (error) DbgMsg(kDPrintf) << "cannot start a command, errno=" << error;
    if (error) errno = error;
    return error ? -1 : process;
}

namespace {

bool HasEnded(pid_t process) {
    siginfo_t info = {};
    if (waitid(P_PID, static_cast<id_t>(process), &info, WEXITED | WNOHANG | WNOWAIT)) return errno == ECHILD;
    return info.si_pid;
}

constexpr int32_t kUnknownExitCode = -1;  // another thread has collected the ends of all child processes

// True if the exit codes of commands may be lost: the parent process may have made this one ignore the end of its
// children, or a handler of the host may collect it first.
bool ExitCodesMayBeLost() {
    struct sigaction now = {};
    return !sigaction(SIGCHLD, nullptr, &now) && (now.sa_handler != SIG_DFL || now.sa_flags & SA_NOCLDWAIT);
}
int32_t ReadExitCode(int end) {
    std::string text;
    char c;
    for (ssize_t count; (count = read(end, &c, 1)) > 0 || (count < 0 && errno == EINTR);)
        if (count > 0) text += c;
    return text.empty() ? 128 + SIGKILL : std::atoi(text.c_str());
}
bool WasKilled(pid_t process, int exitCode) {
    if (exitCode >= 0) {  // closed without writing a code
        pollfd end = {exitCode, POLLIN, 0};
        return poll(&end, 1, 0) > 0 && !(end.revents & POLLIN);
    }
    siginfo_t info = {};
    return !waitid(P_PID, static_cast<id_t>(process), &info, WEXITED | WNOHANG | WNOWAIT) && info.si_pid &&
           info.si_code == CLD_KILLED && info.si_status == SIGKILL;
}

// A command that is being started, or whose outputs are being read. While it starts, and when only processes that it
// has started keep its outputs open, there is no process to kill, and an abort must be signalled here.
std::mutex gWaitedMutex;
struct Waited* gWaited;  // guarded by gWaitedMutex
struct Waited {
    explicit Waited(int32_t* number) : callersNumber(number), aborted(eventfd(0, EFD_CLOEXEC)) {
        const std::lock_guard lock(gWaitedMutex);
        if (callersNumber) __atomic_store_n(callersNumber, 0, __ATOMIC_RELEASE);
        next = std::exchange(gWaited, this);
    }
    ~Waited() {
        const std::lock_guard lock(gWaitedMutex);
        Waited** place = &gWaited;
        while (*place != this) place = &(*place)->next;
        *place = next;
        if (aborted >= 0) close(aborted);
    }
    Waited(const Waited&) = delete;
    Waited& operator=(const Waited&) = delete;

    void Started(pid_t id) {
        const std::lock_guard lock(gWaitedMutex);
        process = id;
        if (callersNumber) __atomic_store_n(callersNumber, id, __ATOMIC_RELEASE);
        if (IsAborted()) kill(-id, SIGKILL);
    }
    bool IsAborted() const {
        pollfd one = {aborted, POLLIN, 0};
        return poll(&one, 1, 0) > 0;
    }
    int32_t* const callersNumber;  // where the caller gets the number of the process; may be null
    pid_t process = 0;
    const int aborted;
    Waited* next;
};

MgErr Append(std::string_view more, std::string* text) {
    if (more.size() > size_t{INT32_MAX} - text->size()) return kErrNoMemory;
    return TryMgErr([&] { text->append(more); });
}

// Writes the input and collects both outputs until the command has closed them. A command that writes to files closes
// its outputs long before it has read the whole input; processes that it leaves behind may go on reading, or keep the
// input open without reading it. After a kill, remaining processes may keep the outputs open for ever, so these aren't
// waited for. If there is more output than memory or a text can hold, the rest is read and dropped, so that the command
// can finish its work.
MgErr Exchange(const Waited& command, int exitCode, Pipe* pipes, std::string_view input, SystemCommandResult* result) {
    const pid_t process = command.process;
    constexpr int kAskAgainMs = 50, kPatienceMs = 3000;  // patience: on a busy computer the reader may need some time
    Pipe itself;
    if (exitCode < 0) itself.read = static_cast<int>(syscall(SYS_pidfd_open, process, 0));
    int end = exitCode < 0 ? itself.read : exitCode;  // readable when the command has ended
    const bool tellsEnd = end >= 0;
    int unreadMs = 0;
    char buffer[1 << 16];  // the capacity of a pipe
    MgErr err = kErrNone;
    fcntl(pipes[0].write, F_SETFL, O_NONBLOCK);
    for (;;) {
        const bool hasOutputs = pipes[1].read >= 0 || pipes[2].read >= 0;
        if (!hasOutputs && input.empty()) return err;
        if (input.empty()) Pipe::Close(&pipes[0].write);
        const bool wasKilled = command.IsAborted() || WasKilled(process, exitCode);
        pollfd ends[] = {{pipes[0].write, POLLOUT, 0},
                         {pipes[1].read, POLLIN, 0},
                         {pipes[2].read, POLLIN, 0},
                         {end, POLLIN, 0},
                         {command.aborted, POLLIN, 0}};
        const int ready = poll(ends, std::size(ends), wasKilled ? 0 : hasOutputs && tellsEnd ? -1 : kAskAgainMs);
        if (ready < 0 && errno == EINTR) continue;
        if (ready < 0) return err;
        if (ends[3].revents) end = -1;
        if (!ready && !hasOutputs && HasEnded(process) && (unreadMs += kAskAgainMs) >= kPatienceMs) return err;
        if (ends[0].revents && !wasKilled) {
            const ssize_t count = write(pipes[0].write, input.data(), input.size());
            if (count > 0) {
                input.remove_prefix(static_cast<size_t>(count));
                unreadMs = 0;
            } else if (errno != EINTR && errno != EAGAIN) {
                input = {};  // the command doesn't read its input
            }
        }
        for (int i = 1; i < 3; i++) {
            if (!ends[i].revents) continue;
            const ssize_t count = read(pipes[i].read, buffer, sizeof buffer);
            std::string& text = i == 1 ? result->output : result->errors;
            if (count > 0 && !err)
                err = Append({buffer, static_cast<size_t>(count)}, &text);
            else if (count > 0)
                std::string().swap(text);
            else if (!count || errno != EINTR)
                Pipe::Close(&pipes[i].read);
        }
        if (wasKilled) return err;
    }
}

void TrimForBackground(std::string* text) {
    const auto trim = [text] { text->erase(text->find_last_not_of(" \t\n\v\f\r") + 1); };
    trim();
    if (text->ends_with('&') && !text->ends_with("&&")) text->pop_back();
}

}  // namespace

std::string QuotedForShell(std::string_view text) {
    std::string quoted = "'";
    for (const char c : text) quoted += c == '\'' ? std::string("'\\''") : std::string(1, c);
    return quoted + "'";
}

std::string UnlessItLasts(const std::string& command, int32_t seconds) {
    return "trap 'exit 0' USR1\n(" + command + ") >/dev/null 2>&1 &\nstarted=$!\n(sleep " + std::to_string(seconds) +
           "; kill -USR1 $$) >/dev/null 2>&1 &\nclock=$!\nwait $started\nstatus=$?\nkill $clock\nexit $status";
}

MgErr SystemExec(const SystemCommand& command, SystemCommandResult* result, int32_t* process) {
    Waited waited(process);  // first of all: an abort may come at any time
    std::string text = command.text;
    if (!command.wait) {
        TrimForBackground(&text);
        // For all lines of the command, which may end with a backslash.
        text = "{ :\n" + text + "\n\n} >/dev/null 2>/dev/null &";
    }
    if (!command.folder.empty()) text = "cd " + QuotedForShell(command.folder) + " 2>/dev/null\n" + text;
    Pipe pipes[3];
    for (Pipe& one : pipes)
        if (command.wait && !one.Open()) return kErrGeneric;
    Pipe exitCode;
    if (command.wait && ExitCodesMayBeLost() && !exitCode.Open()) return kErrGeneric;
    const pid_t id = StartCommand(text, command.wait ? pipes : nullptr, exitCode.write);
    if (id < 0) return kErrGeneric;
    waited.Started(id);
    MgErr err = kErrNone;
    if (command.wait) {
        Pipe::Close(&pipes[0].read);
        Pipe::Close(&pipes[1].write);
        Pipe::Close(&pipes[2].write);
        Pipe::Close(&exitCode.write);
        const BlockedSignal brokenPipe(SIGPIPE);  // the command may have ended, and writing would raise SIGPIPE
        err = Exchange(waited, exitCode.read, pipes, command.input, result);
        Pipe::Close(&pipes[0].write);  // the command may be waiting for the end of its input
    }
    int status = 0;
    pid_t ended;
    while ((ended = waitpid(id, &status, 0)) < 0 && errno == EINTR) {
    }
    result->exitCode = exitCode.read >= 0          ? ReadExitCode(exitCode.read)
                       : ended < 0 && command.wait ? kUnknownExitCode
                       : WIFSIGNALED(status)       ? 128 + WTERMSIG(status)
                                                   : WEXITSTATUS(status);
    return err;
}

MgErr SystemExec_Unix(LStrHandle command, LStrHandle input, uint32_t, const uint8_t* wait, LStrHandle* output,
                      LStrHandle* errors, int32_t* exitCode, Path* folder, int32_t* process) try {
    SystemCommand run;
    run.text = LStrHandleToStdString(command);
    run.wait = !wait || *wait;
    const std::string text = LStrHandleToStdString(input);
    run.input = text;
    if (folder && FIsAbsPath(*folder)) {
        char* name = nullptr;
        if (const MgErr err = FPathToCStrPtr(*folder, &name)) return err;
        const AutoDSPtr<char> owner(name);
        run.folder = name;
    }
    SystemCommandResult result;
    MgErr err = SystemExec(run, &result, process);
    if (exitCode) *exitCode = result.exitCode;
    if (!err && output) err = StdStringToLStrHandleSafe(result.output, output);
    if (!err && errors) err = StdStringToLStrHandleSafe(result.errors, errors);
    return err;
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

MgErr SystemExec_Wrapper(LStrHandle command, Path* folder, LStrHandle input, uint32_t leastOutput, LStrHandle* output,
                         LStrHandle* errors, const uint8_t* wait, void*, int32_t* exitCode, int32_t* process) {
    return SystemExec_Unix(command, input, leastOutput, wait, output, errors, exitCode, folder, process);
}

MgErr SystemExecAbortProc(const int32_t* process) {
    if (!process) return kErrNone;
    const std::lock_guard lock(gWaitedMutex);
    const pid_t id = __atomic_load_n(process, __ATOMIC_ACQUIRE);
    if (id > 0) kill(-id, SIGKILL);
    for (const Waited* one = gWaited; one; one = one->next)
        if (one->callersNumber == process || (id > 0 && one->process == id)) eventfd_write(one->aborted, 1);
    return kErrNone;
}
