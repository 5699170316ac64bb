#include "context/AppState.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <cstdio>
#include <mutex>
#include <string>

#include "archives/DefaultPaths.h"
#include "debugger/LogText.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "mgcore/Settings.h"
#include "qxrt/Strings.h"

namespace {

constexpr int32_t kNoResponse = 2;
struct {
    std::atomic<uint32_t> state;
    bool hasResponse;  // for the UI thread, as the next one
    int32_t response = kNoResponse;
} gQuit;

std::mutex gLogMutex;  // guards the log and the next two variables
bool gLogHasBegun;
bool gWritesLog;

std::string LogPath() {
    PathRef path;
    if (CfgGetDefault(FourCC("Path"), "statusLogPath", &path) || !path.IsOfRootKind(PathRef::kAbsolute)) {
        AutoPath folder(PathRef(PathRef::kAbsolute));
        if (GetAppFolder(kTempFolder, folder)) return {};
        path = PathRef(folder.Get()).Append("QXStatus.txt");
    }
    return path.ToString(PathRefFormatUnix());
}

// Creates the log as a new file, or fails: other users may know the name, and be able to write to the folder.
int OpenLog(const std::string& path) {
    if (gLogHasBegun) return OpenOwnLog(path.c_str(), true);
    gLogHasBegun = true;
    struct stat info;
    if (!lstat(path.c_str(), &info) && S_ISREG(info.st_mode) && info.st_uid == geteuid())
        rename(path.c_str(), (path + ".bk").c_str());
    return open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW | O_CLOEXEC, 0644);
}

}  // namespace

uint32_t GetAppQuitState() {
    return gQuit.state;
}
void SetAppQuitState(uint32_t state) {
    if (gQuit.state.exchange(state) == state) return;
    gQuit.hasResponse = false;
    gQuit.response = kNoResponse;
}

bool QXQuitTimeUserResponseForRunningVIs(int32_t* response, bool set) {
    if (!response) {
        DbgMsg(kDWarnInternal) << "userResponse parm can not be NULL When calling QXQuitTimeUserResponseForRunningVIs";
        return false;
    }
    if (set && !gQuit.state) {
        DbgMsg(kDWarnInternal) << "QXQuitTimeUserResponseForRunningVIs should only be called when QX is quitting";
        return false;
    }
    if (set) {
        gQuit.response = *response;
        gQuit.hasResponse = true;
    } else if (gQuit.state && gQuit.hasResponse) {
        *response = gQuit.response;
    } else {
        return false;
    }
    return true;
}

static std::atomic<uint32_t> gStartFlags;
uint32_t GetAppStartFlags() {
    return gStartFlags;
}
void SetAppStartFlags(uint32_t flags) {
    gStartFlags = flags;
}

bool IsRTTarget() {
    int32_t isTarget = 0;
    CfgGetDefault(FourCC("Bool"), "RTMode", &isTarget);
    return isTarget;
}

void WriteStatusMessage(const char* format, ...) {
    constexpr int32_t kLongest = 1000;
    char text[kLongest + 1];
    va_list args;
    va_start(args, format);
    text[SPrintfv(text, kLongest, format, static_cast<int32_t>(__builtin_strlen(format)), args)] = 0;
    va_end(args);
    DbgMsg(kDPrintf) << text;

    const std::lock_guard hold(gLogMutex);
    if (!gLogHasBegun) {
        gWritesLog = GetSetting("writeToStatusLogFile") != 0;
    }
    if (!gWritesLog) return void(gLogHasBegun = true);
    TryMgErr([&] {
        const std::string path = LogPath();
        const int file = path.empty() ? -1 : OpenLog(path);
        if (file < 0) return;
        LogTextBuffer<kLongest + 2> line;
        WriteLogText(file, line << text << "\n");
        close(file);
    });
}
