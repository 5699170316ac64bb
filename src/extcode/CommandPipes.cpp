// Pipes to commands and to other programs. Running programs use them by their descriptors.
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <sys/wait.h>

#include <algorithm>
#include <cerrno>
#include <mutex>
#include <set>
#include <utility>
#include <vector>

#include "extcode/SystemExecPriv.h"
#include "mgcore/BlockedSignal.h"
#include "mgcore/DebugStream.h"
#include "mgcore/FileManager.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"
#include "qxrt/SystemExec.h"

namespace {

constexpr size_t kLongestText = 2047;  // the length of a command or a path

std::mutex gMutex;
// Descriptors that have, or have had, a writer: when nothing can be read from them, they are at their end. A named pipe
// that nobody has opened yet gives no data either. Guarded by the mutex.
std::set<int32_t> gConnected;
std::vector<pid_t> gCommands;  // running or ended commands whose end hasn't been collected; guarded by the mutex

void AskForEndedLocked() {
    std::erase_if(gCommands, [](pid_t command) { return waitpid(command, nullptr, WNOHANG); });
}

MgErr Connect(int32_t end) {
    return TryMgErr([&] {
        const std::lock_guard hold(gMutex);
        gConnected.insert(end);
    });
}
void Disconnect(int32_t end) {
    const std::lock_guard hold(gMutex);
    gConnected.erase(end);
    AskForEndedLocked();
}

MgErr OpenCommand(LStrHandle command, int32_t mode, bool wantsErrors, int32_t ends[3], int32_t* process) {
    const std::string text = LStrHandleToStdString(command);
    if (text.size() > kLongestText) return kErrBadArg;
    Pipe pipes[3];
    for (Pipe& one : pipes)
        if (!one.Open()) return ErrnoToMgErr(-1);
    int* const ours[] = {mode == kWriteToCommand ? nullptr : &pipes[1].read,
                         mode == kReadFromCommand ? nullptr : &pipes[0].write, wantsErrors ? &pipes[2].read : nullptr};
    // If nobody reads an output, the command gets /dev/null: writing to a pipe without a reader would end it.
    const bool isUnread[] = {false, !ours[0], !ours[2]};
    for (int i = 1; i < 3; i++) {
        if (!isUnread[i]) continue;
        Pipe::Close(&pipes[i].write);
        if ((pipes[i].write = open("/dev/null", O_WRONLY | O_CLOEXEC)) < 0) return ErrnoToMgErr(-1);
    }
    const std::lock_guard hold(gMutex);
    AskForEndedLocked();
    gCommands.reserve(gCommands.size() + 1);
    std::set<int32_t> connected;
    for (const int* end : ours)
        if (end) connected.insert(*end);
    const pid_t id = StartCommand(text, pipes);
    if (id < 0) return ErrnoToMgErr(-1);
    gCommands.push_back(id);
    gConnected.merge(connected);
    *process = id;
    for (int i = 0; i < 3; i++)
        if (ours[i]) ends[i] = std::exchange(*ours[i], -1);
    return kErrNone;
}

}  // namespace

void OpenSysCommandPipe_Unix(LStrHandle command, int32_t mode, uint8_t wantsErrors, int32_t* readEnd, int32_t* writeEnd,
                             int32_t* errorEnd, int32_t* process, MgErr* error) {
    int32_t ends[] = {-1, -1, -1};
    *error = TryMgErr([&] { return OpenCommand(command, mode, wantsErrors, ends, process); });
    *readEnd = ends[0];
    *writeEnd = ends[1];
    *errorEnd = ends[2];
}

void OpenPipe_Unix(Path path, int32_t write, int32_t* end, MgErr* error) {
    *end = -1;
    std::string name = write ? "/tmp/pipe.w" : "/tmp/pipe.r";
    if (FIsAPath(path)) {
        char* text = nullptr;
        if ((*error = FPathToCStrPtr(path, &text))) return;
        const AutoDSPtr<char> owner(text);
        if (std::string_view(text).size() > kLongestText) {
            *error = kErrBadArg;
            return;
        }
        name = text;
    }
    if (mkfifo(name.c_str(), 0666) && errno != EEXIST)
        DbgMsg(kDPrintf) << "Can't mkfifo() for [" << name.c_str() << "]";
    *end = open(name.c_str(), (write ? O_WRONLY : O_RDONLY) | O_NONBLOCK | O_CLOEXEC);
    *error = *end < 0 ? ErrnoToMgErr(-1) : MgErr{kErrNone};
    if (*error)
        DbgMsg(kDPrintf) << "Failed to open pipe [" << name.c_str() << "]";
    else
        Disconnect(*end);
}

void ReadFromPipe_Unix(int32_t end, uint32_t length, LStrHandle* data, uint32_t* count, uint8_t* ended, MgErr* error) {
    constexpr int kAtOnce = 1 << 16;
    *count = 0;
    *ended = end < 0;
    *error = end < 0 ? kErrBadArg : kErrNone;
    if (end < 0) return;
    pollfd ready = {end, POLLIN, 0};
    int there = 0;
    if (length && poll(&ready, 1, 0) > 0) {
        if (ioctl(end, FIONREAD, &there) || there <= 0) there = kAtOnce;  // at the end of the data, or not a pipe
        there = static_cast<int>(std::min<uint32_t>(length, static_cast<uint32_t>(there)));
    }
    *error = DSSetHandleSizeOrNewHandle(reinterpret_cast<UHandle*>(data), sizeof(int32_t) + static_cast<size_t>(there));
    if (*error) return;
    (**data)->cnt = 0;
    if (!there) return;
    const ssize_t got = read(end, (**data)->str, static_cast<size_t>(there));
    if (got < 0 && errno != EAGAIN && errno != EINTR) *error = ErrnoToMgErr(-1);
    if (got > 0 || (got < 0 && errno == EAGAIN)) *error = Connect(end);
    if (!got) {
        const std::lock_guard hold(gMutex);
        *ended = gConnected.contains(end);
    }
    *count = got > 0 ? static_cast<uint32_t>(got) : 0;
    (**data)->cnt = static_cast<int32_t>(*count);
}

void WriteToPipe_Unix(int32_t end, LStrHandle* data, uint32_t* count, MgErr* error) {
    *count = 0;
    *error = end < 0 ? kErrBadArg : kErrNone;
    if (end < 0 || !*data) return;
    const BlockedSignal brokenPipe(SIGPIPE);  // the command may have ended, and writing would raise SIGPIPE
    const auto length = static_cast<uint32_t>((**data)->cnt);
    ssize_t written;
    do {  // a signal ends a write early
        written = write(end, (**data)->str + *count, length - *count);
        if (written > 0) *count += static_cast<uint32_t>(written);
    } while (*count < length && (written > 0 || (written < 0 && errno == EINTR)));
    if (written < 0 && !*count) *error = ErrnoToMgErr(-1);  // a reader may go when it has read enough
}

void ClosePipe_Unix(int32_t end, MgErr* error) {
    *error = kErrBadArg;
    if (end < 0) return;
    Disconnect(end);  // before close, since the number may then belong to another file
    *error = close(end) ? ErrnoToMgErr(-1) : MgErr{kErrNone};
}
