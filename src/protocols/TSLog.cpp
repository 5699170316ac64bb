/*
 * Formats messages and writes them to the debug output and, while one is open, to a log file. One
 * shared record holds the state: its mutex covers the path and the file, while two atomic flags
 * let TSTraces turn messages away without taking the lock. Functions whose names end in Locked
 * expect the caller to hold that mutex, which can't be locked twice by one thread.
 */
#include "protocols/TSLog.h"

#include <atomic>
#include <cstdarg>
#include <cstdio>
#include <ctime>
#include <memory>
#include <mutex>

#include "mgcore/DebugStream.h"

namespace {

struct CloseFile {
    void operator()(std::FILE* file) const { std::fclose(file); }
};
struct Log {
    std::mutex mutex;  // guards the path and the file
    PathRef path;
    std::unique_ptr<std::FILE, CloseFile> file;
    std::atomic<bool> hasFile{false}, diagnoses{false};
};
Log& TheLog() {
    // Allocated and not deleted, so that code which runs while the program exits can still log.
    static Log& log = *new Log;
    return log;
}

// Indexed by TSLogLevel, so the order must be that of the enumeration.
constexpr const char* kDirections[] = {"CLIENT:", "client:", "SERVER:", "server:"};
constexpr TSLogLevel kOfSwitches = TSLogLevel::kServerImportant;

void WriteLocked(Log& log, TSLogLevel level, const char* caption, const char* text) {
    char now[32];
    const std::time_t seconds = std::time(nullptr);
    std::tm local = {};
    localtime_r(&seconds, &local);
    std::strftime(now, sizeof now, "%Y.%m.%d - %H:%M:%S", &local);
    const char* const direction = log.diagnoses ? kDirections[static_cast<size_t>(level)] : "";
    DbgMsg(kDPrintf) << now << direction << " ## " << caption << "\n\t" << text << "\n";
    if (!log.file) return;
    std::fprintf(log.file.get(), "%s; %s ## %s\n\t\t%s\n", now, direction, caption, text);
    // Flushed after each message, so that a crash of the application doesn't lose lines already
    // written.
    std::fflush(log.file.get());
}

MgErr SwitchLocked(Log& log, bool on, const char* caption) {
    if (on == bool(log.file)) return kErrNone;
    if (!on) {
        // This line must be written before the file closes, or it would reach only the debug
        // output.
        WriteLocked(log, kOfSwitches, caption, "Turning off logging.");
        log.hasFile = false;
        // Closed by hand, because the deleter would drop the result. Releasing the pointer first
        // keeps the deleter from closing the file a second time.
        return std::fclose(log.file.release()) ? MgErr{kErrIO} : MgErr{kErrNone};
    }
    if (!log.path.IsAPath()) {
        DbgMsg(kDWarn) << "Could not create log file: NULL logPath";
        return kErrBadArg;
    }
    // "w" empties an existing file; "e" keeps the descriptor from passing to programs started with
    // exec.
    log.file.reset(std::fopen(log.path.ToString(PathRefFormatUnix()).c_str(), "we"));
    if (!log.file) {
        DbgMsg(kDWarn) << "Could not create log file at \"" << log.path.ToString().c_str() << "\"";
        return kErrIO;
    }
    log.hasFile = true;
    WriteLocked(log, kOfSwitches, caption, "Turning on logging.");
    return kErrNone;
}

}  // namespace

bool TSDiagnoses() {
    return TheLog().diagnoses;
}
void SetTSDiagnoses(bool on) {
    TheLog().diagnoses = on;
}
bool TSTraces(TSLogLevel level) {
    const Log& log = TheLog();
    return log.diagnoses || (log.hasFile && level == TSLogLevel::kServerImportant);
}

void TSTraceLine(TSLogLevel level, const char* caption, const char* format, ...) {
    // Asked before formatting, so that unwanted messages cost little. The file may be closed
    // between this check and the lock, which is why WriteLocked looks at it again. Texts are cut
    // at 511 bytes.
    if (!TSTraces(level)) return;
    char text[512];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    Log& log = TheLog();
    const std::lock_guard lock(log.mutex);
    WriteLocked(log, level, caption, text);
}

MgErr SwitchTSLogFile(bool on, const char* caption) {
    Log& log = TheLog();
    const std::lock_guard lock(log.mutex);
    return SwitchLocked(log, on, caption);
}
MgErr SetTSLogPath(const PathRef& path, const char* caption) {
    if (!path.IsAPath()) return kErrBadArg;
    Log& log = TheLog();
    const std::lock_guard lock(log.mutex);
    if (log.file) {
        // The same path leaves the open file alone, since opening it again would empty it.
        if (path.Compare(log.path, PathRef::kExact)) return kErrNone;
        WriteLocked(log, kOfSwitches, caption, ("Setting log file path to \"" + path.ToString() + "\"").c_str());
        SwitchLocked(log, false, caption);
        log.path = path;
        // If the new file can't be opened, logging stays off, but the new path is kept for the
        // next attempt.
        return SwitchLocked(log, true, caption);
    }
    log.path = path;
    return kErrNone;
}
bool GetTSLogFile(PathRef* path) {
    Log& log = TheLog();
    const std::lock_guard lock(log.mutex);
    if (path) *path = log.path;
    return bool(log.file);
}
