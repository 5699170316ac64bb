// A message passes two tests: whether it is logged, and whether it is shown as an alert. With "debugging" on, every one
// is echoed too. Messages that would go nowhere cost one test.
//
// A message can be raised while another one is handled, by the code that writes it. A thread never waits for itself:
// such a message is dropped, unless it is fatal.
#include "debugger/ErrorTools.h"

#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <climits>
#include <cstdarg>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "QXManager/Alert.h"
#include "QXManager/LStrOutput.h"
#include "debugger/CrashHandler.h"
#include "debugger/LogText.h"
#include "execsys/EContext.h"
#include "mgcore/BreadCrumbs.h"
#include "mgcore/ConfigCoreTypes.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/FileLoc.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/StackChain.h"
#include "mgcore/StringOutput.h"
#include "mgcore/StringUtils.h"
#include "mgcore/ThMutex.h"
#include "qxrt/Files.h"
#include "windows/MemFullNotice.h"

DebugSwitches gDebugSwitches;

namespace {

constexpr int32_t kCrash = 5;  // a severity above those of messages
constexpr int32_t kNotSet = -1;
constexpr int32_t kLongestPrint = 4096;

int32_t Read(const int32_t& value) {
    return __atomic_load_n(&value, __ATOMIC_RELAXED);
}
void Write(int32_t* value, int32_t newValue) {
    __atomic_store_n(value, newValue, __ATOMIC_RELAXED);
}

// A number that is read without the mutex, since most messages are discarded and must not cost much time.
struct Setting {
    Setting(int32_t first) : value(first) {}
    Setting(const Setting& other) : value(other) {}
    Setting& operator=(const Setting& other) {
        Write(&value, other);
        return *this;
    }
    operator int32_t() const { return Read(value); }
    int32_t value;
};

struct DebugSettings {
    Setting warnDialog = 0;
    Setting warnDialogMultiples = 0;
    Setting warnLogging = 1;
    Setting printfLogging = 0;
    Setting abortDialog = 1;
    Setting promoteInternals = kNotSet;  // by default "debugkeys" decides
    Setting maxWarns = 100;
    Setting maxPrintfs = 10000;
    Setting maxDumps = 100000;
    std::vector<std::string> dialogSkipList;
    std::vector<std::string> logSkipList;
    std::vector<std::string> alerted;   // the places in the sources that have shown an alert
    std::unique_ptr<StringOutput> log;  // null: there is no log
};

// These objects are never destroyed, since there are messages until the process has ended.
ThMutex gDebugMutex;  // made at the first start; guards the following variables, unless their comments say otherwise
DebugSettings& gSettings =
    *new DebugSettings;  // only changed when the service starts or stops, except for its list of alerts
LStrOutput* gMirror;
std::string* gCache;  // null: nothing is collected
char gPrintBuffer[kLongestPrint + 2];
uint32_t gLinesEchoed;
constinit std::atomic<int32_t> gWarnsLogged, gPrintfsLogged, gDumpsLogged;  // read without the mutex
constinit std::atomic<bool> gAborting;
char gDebugStrings[4][256];  // formats in the user's language; empty: the built-in ones are used

enum class Inside { kNothing, kSink, kPrintf };
thread_local Inside tInside = Inside::kNothing;

class InsideScope {  // marks what the thread is doing, and holds the mutex
public:
    explicit InsideScope(Inside what) : m_hold(gDebugMutex) { tInside = what; }
    ~InsideScope() { tInside = Inside::kNothing; }
    InsideScope(const InsideScope&) = delete;
    InsideScope& operator=(const InsideScope&) = delete;

private:
    ThMutexScope m_hold;
};

const char* NameOfFile(const char* path) {
    const char* slash = strrchr(path, '/');
    return slash ? slash + 1 : path;
}

const char* VersionText() {
    return MGApp() ? MGApp()->GetVersionString() : "<NULL_MGApp_unk_vers>";
}

const char* KindName(int32_t severity) {
    static constexpr const char* kNames[] = {"DPrintf", "DDump", "DWarnInternal", "DWarn", "DAbort", "Crash"};
    return severity >= 0 && severity <= kCrash ? kNames[severity] : "Unknown";
}

bool IsWarning(int32_t severity) {
    if (severity != kDWarnInternal) return severity >= kDWarn;
    return gSettings.promoteInternals == kNotSet ? Read(gDebugSwitches.debugkeys) != 0
                                                 : gSettings.promoteInternals != 0;
}

// A message and the texts made of it. They are in fixed buffers, since the memory manager has messages, too.
struct Message {
    const char* file;
    int32_t line;
    int32_t severity;
    uint32_t hash;
    const char* text;
    char location[256];   // "file(line)"
    char shortLine[256];  // including the location
    char longLine[2176];  // without the location

    void MakeTexts() {
        snprintf(location, sizeof location, "%s(%d)", file, line);
        snprintf(longLine, sizeof longLine, "%s 0x%08X: %s", KindName(severity), hash, text);
        LogText(shortLine, sizeof shortLine) << location << " : " << longLine;
    }
    bool Contains(const std::vector<std::string>& entries) const {  // looks into the short line
        return std::any_of(entries.begin(), entries.end(), [&](const std::string& entry) {
            return !entry.empty() && strcasestr(shortLine, entry.c_str());
        });
    }
};

// --- The two tests of a message

bool MayBeLogged(int32_t severity) {
    if (severity < kDPrintf || severity > kCrash) return false;
    if (severity >= kDAbort) return true;
    if (severity == kDDump) return gDumpsLogged < gSettings.maxDumps;
    if (IsWarning(severity)) return gSettings.warnLogging && gWarnsLogged < gSettings.maxWarns;
    return gSettings.printfLogging && gPrintfsLogged < gSettings.maxPrintfs;
}

bool MayBeShown(int32_t severity) {
    if (Read(gDebugSwitches.unattended)) return false;
    if (severity == kDAbort) return gSettings.abortDialog;
    return IsWarning(severity) && severity <= kDWarn && gSettings.warnDialog;
}

bool IsShown(const Message& message) {
    if (!MayBeShown(message.severity)) return false;
    if (message.severity == kDAbort) return true;
    if (message.Contains(gSettings.dialogSkipList)) return false;
    return gSettings.warnDialogMultiples || !message.Contains(gSettings.alerted);
}

// --- Logging and showing a message

void LogStack(StringOutput& log) {
    StackChainFS<36> stack;
    stack.Record(3);
    for (uint64_t i = 0; i < stack.Count(); i++) {
        LogTextBuffer<512> line;
        AppendLogFrame(line, stack.Addresses()[i]);
        log.Printf("%s", line.Begin());
    }
}

bool Log(const Message& message) {
    const bool skipped = message.severity < kDAbort && message.Contains(gSettings.logSkipList);
    if (!gSettings.log || !MayBeLogged(message.severity) || skipped) return false;
    StringOutput& log = *gSettings.log;
    if (IsWarning(message.severity)) {
        LogTextBuffer<64> time;
        char context[256];
        if (message.severity < kDAbort) FollowLogZone();
        AppendLogTime(time, true);
        DescribeExecContext(context, sizeof context);
        log.Printf("%s", "\n<DEBUG_OUTPUT>");
        for (const char* line : {time.Begin(), message.longLine, message.shortLine, static_cast<const char*>(context)})
            log.Printf("\n%s", line);
        log.Printf("%s", "\n</DEBUG_OUTPUT>\n\n");
        LogStack(log);
        gWarnsLogged++;
    } else {
        log.Printf("%s\n", message.text);
        (message.severity == kDDump ? gDumpsLogged : gPrintfsLogged)++;
    }
    log.Flush();
    return true;
}

// Loses text that doesn't fit. Otherwise a stopped terminal, or a pipe that isn't being read, would stop all threads
// that have messages.
void WriteToTerminal(std::string_view text) {
    constexpr int kMostMs = 100;
    static bool isStopped;
    for (size_t count; !text.empty(); text.remove_prefix(count)) {
        pollfd terminal = {STDERR_FILENO, POLLOUT, 0};
        isStopped = !poll(&terminal, 1, isStopped ? 0 : kMostMs);
        if (isStopped) return;
        count = std::min(text.size(), size_t{PIPE_BUF});  // a pipe that is ready has at least this much room
        fwrite(text.data(), 1, count, stderr);
    }
}

void PrintEchoed(const char* line) {
    if (gMirror) gMirror->Printf("%s", line);
    WriteToTerminal(line);
    gLinesEchoed++;
}

void Echo(const Message& message) {
    char context[256];
    LogTextBuffer<4096> line;
    line << (IsWarning(message.severity) ? message.shortLine : message.text);
    if (message.severity > kDPrintf) {
        DescribeExecContext(context, sizeof context);
        line << " " << context;
    }
    PrintEchoed((line << "\n").Begin());
}

void Alert(const Message& message) {
    const char* format = gDebugStrings[message.severity == kDAbort ? 3 : 2];
    uint8_t text[256];
    PPrintf(text,
            !*format ? "Internal Warning 0x%08lx : %s \"%s\", line %ld\nQarnix version %s\n"
                       "For assistance in resolving this problem, please contact Zuldan Support."
                     : format,
            message.hash, "", NameOfFile(message.file), message.line, VersionText());
    WAlert(text, 1);
    if (!IsWarning(message.severity)) return;
    if (gDebugSwitches.debugkeys) fprintf(stderr, "%s\n", message.text);
    if (std::find(gSettings.alerted.begin(), gSettings.alerted.end(), message.location) == gSettings.alerted.end())
        gSettings.alerted.push_back(message.location);
}

[[noreturn]] void Abort() {
    gAborting = true;
    abort();
}

}  // namespace

void DBDebugSink(const char* file, int32_t line, int32_t severity, uint32_t hash, const char* text, void*) {
    if (!Read(gDebugSwitches.debugging) && !MayBeLogged(severity) && !MayBeShown(severity)) return;
    if (tInside != Inside::kNothing) {
        // A message that a host's format causes within DBPrintf doesn't end the process.
        if (severity < kDAbort || tInside == Inside::kPrintf) return;
        fprintf(stderr, "%s(%d): %s\n", file, line, text);
        Abort();
    }
    InsideScope inside(Inside::kSink);
    Message message{file, line, severity, hash, text, "", "", ""};
    message.MakeTexts();
    const bool logged = Log(message);
    if (Read(gDebugSwitches.debugging)) Echo(message);
    if (gCache && (severity == kDWarnInternal || severity == kDWarn)) gCache->append(message.shortLine).append("\n");
    if (logged && IsWarning(severity)) DumpBreadCrumbs(*gSettings.log);
    if (IsShown(message)) Alert(message);
    if (severity < kDAbort) return;
    if (!Read(gDebugSwitches.debugging)) fprintf(stderr, "%s\n", message.text);  // otherwise it has been echoed already
    Abort();
}

bool DebugTracesAreRead() {
    const DebugOutputProc sink = GetDebugOutputProc();
    if (sink == DBDebugSink) return gDebugSwitches.debugging || MayBeLogged(kDPrintf);
    return sink != nullptr;
}

// --- Printing, and reports of fatal errors

uint32_t DBPrintf(const char* format, ...) {
    if (gAborting || !gDebugSwitches.debugging || tInside != Inside::kNothing) return 0;
    InsideScope inside(Inside::kPrintf);
    va_list args;
    va_start(args, format);
    int32_t length = SPrintfv(gPrintBuffer, kLongestPrint, format, static_cast<int32_t>(StrLen(format)), args);
    va_end(args);
    length = std::clamp(length, 0, kLongestPrint);
    gPrintBuffer[length] = '\n';
    gPrintBuffer[length + 1] = 0;
    PrintEchoed(gPrintBuffer);
    return gLinesEchoed;
}

#define CONTACT "\n\nPlease write down this text and what you did before, and contact support."

[[noreturn]] static void Die(const char* report, const char* rcs) {
    AppendToFailureLog(report, rcs ? rcs : "unspecified");
    fprintf(stderr, "%s\n", report);
    StopHere("From Die");
    Abort();
}

void DBAssert(const char* file, int32_t line, const char* condition, const char* rcs) {
    MMShowMemFullInfo(kMemFullInGeneral);
    const char* format = gDebugStrings[1];
    char report[256];
    SPrintfN(report, sizeof report, !*format ? "Failure %s: \"%s\" line %ld" CONTACT : format,
             condition ? condition : "", NameOfFile(file), line, VersionText());
    Die(report, rcs);
}

int32_t DBMgErr(const char* file, int32_t line, MgErr err, const char* text, const char* rcs) {
    if (!err) return 0;
    MMShowMemFullInfo(kMemFullInGeneral);
    const char* format = gDebugStrings[0];
    char report[256];
    SPrintfN(report, sizeof report, !*format ? "Error #%ld: %s \"%s\" line %ld" CONTACT : format, err, text ? text : "",
             NameOfFile(file), line, VersionText());
    Die(report, rcs);
}

const char* GetDbgCache(int32_t stop) {
    static std::string result;
    if (tInside != Inside::kNothing) return "";
    InsideScope inside(Inside::kSink);
    result.clear();
    if (stop) {
        delete gCache;
        gCache = nullptr;
    } else if (gCache) {
        result.swap(*gCache);
    } else {
        gCache = new (std::nothrow) std::string;
    }
    return result.c_str();
}

LStrOutput* GetDebugPrintMirror() {
    return gMirror;
}

int32_t UsingZDER(void) {
    return 0;
}

// --- The log file

namespace {

// The log file. One whose path the user has set is opened like any other file. One with a name that others can guess
// must be the user's own.
class DebugLog final : public StringOutputBase {
public:
    static std::unique_ptr<DebugLog> Open(const char* path, bool guessable) {
        const int file = guessable ? OpenOwnLog(path, false) : -1;
        FILE* stream = guessable ? (file < 0 ? nullptr : fdopen(file, "w")) : fopen(path, "we");
        if (!stream) return nullptr;
        return std::unique_ptr<DebugLog>(new DebugLog(stream));
    }
    ~DebugLog() override { fclose(m_stream); }
    void Open(int32_t) override {}
    void Flush() override { fflush(m_stream); }

private:
    explicit DebugLog(FILE* stream) : m_stream(stream) {}
    void VPrintData(const char* format, va_list args) override {
        const int32_t length = SPrintfv(m_text, sizeof m_text, format, static_cast<int32_t>(strlen(format)), args);
        fwrite(m_text, 1, static_cast<size_t>(length), m_stream);
    }

    FILE* m_stream;
    char m_text[4096];
};

// The path of a log. run: "cur" for this run, "log" for the previous one.
std::string LogPath(const char* run) {
    const char* user = getenv("USER");
    if (!user) user = getenv("LOGNAME");
    std::string name = MGApp() ? NameOfFile(MGApp()->GetAppName()) : "<NULL_MGApp_unk_fname>";
    name.append("_").append(VersionText()).append("_").append(user ? user : std::to_string(getuid())).append("_");
    std::replace(name.begin(), name.end(), '/', '_');
    name.resize(std::min(name.size(), size_t{248}));
    const std::unique_ptr<FileLoc> place(NewFileLoc(kFileLocLog, (name + run + ".txt").c_str(), false));
    return place ? place->GetPath() : "";
}

std::unique_ptr<StringOutput> OpenLog() {
    const std::string current = LogPath("cur");
    rename(current.c_str(), LogPath("log").c_str());
    PathRef chosen;
    const bool isChosen = !CfgGetDefault(FourCC("Path"), "DWarnLogPath", &chosen);
    std::unique_ptr<StringOutput> log =
        DebugLog::Open(isChosen ? chosen.ToString().c_str() : current.c_str(), !isChosen);
    if (!log) return nullptr;

    int32_t toFile = 0;
    CfgGetDefault(FourCC("Bool"), "DPrintfToFile", &toFile);
    PathRef folder;
    if (toFile && !FAppPath(&folder)) {
        auto second = DebugLog::Open(folder.Append("dprintf.txt").ToString().c_str(), false);
        log.reset(new StringOutputFork(log.release(), second.release(), true));
    }
    LogTextBuffer<2048> header;
    AppendLogHeader(header, nullptr, nullptr);
    log->Printf("%s\n\n", header.Begin());
    log->Flush();
    return log;
}

void ReadSettings(DebugSettings* settings) {
    const struct {
        CfgTypeOf<int32_t> type;
        const char* name;
        int32_t* value;
    } kKeys[] = {
        {FourCC("Bool"), "DWarnDialog", &settings->warnDialog.value},
        {FourCC("Bool"), "DWarnDialogMultiples", &settings->warnDialogMultiples.value},
        {FourCC("Bool"), "DWarnLogging", &settings->warnLogging.value},
        {FourCC("Bool"), "DPrintfLogging", &settings->printfLogging.value},
        {FourCC("Bool"), "DAbortDialog", &settings->abortDialog.value},
        {FourCC("Bool"), "promoteDWarnInternals", &settings->promoteInternals.value},
        {FourCC("I32 "), "MaxDWarnsLogged", &settings->maxWarns.value},
        {FourCC("I32 "), "MaxDPrintfsLogged", &settings->maxPrintfs.value},
        {FourCC("I32 "), "MaxDDumpsLogged", &settings->maxDumps.value},
    };
    for (const auto& row : kKeys) CfgGetDefault(row.type, row.name, row.value);
    CfgGetDefault(FourCC("NStV"), "DebugDlgSkipList", &settings->dialogSkipList);
    CfgGetDefault(FourCC("NStV"), "DebugLogSkipList", &settings->logSkipList);
}

class DBG_Service final : public RefcountedServiceObject_T<DBG_Service> {
    const char* GetName() const override { return "DBG"; }
    MgErr Initialize() override {
        InstallCrashHandler();
        return TryMgErr([] {
            DebugSettings settings;
            ReadSettings(&settings);
            settings.log = OpenLog();
            if (!gDebugMutex)
                if (const MgErr err = ThMutexCreate(&gDebugMutex, nullptr)) return err;
            InsideScope inside(Inside::kSink);
            gSettings = std::move(settings);
            gWarnsLogged = gPrintfsLogged = gDumpsLogged = 0;
            gMirror = new LStrOutput;
            return MgErr{kErrNone};
        });
    }
    MgErr Uninitialize() override {
        {
            InsideScope inside(Inside::kSink);
            gSettings = {};
            delete gMirror;
            gMirror = nullptr;
        }
        RemoveCrashHandler();
        return kErrNone;
    }
};

class DebugStringsService final : public RefcountedServiceObject_T<DebugStringsService> {
    const char* GetName() const override { return "DbgStrings"; }
    MgErr Initialize() override {
        uint8_t text[256];
        for (int32_t i = 0; i < 4; i++) {  // texts that the application doesn't have stay built-in
            if (MGApp() && !MGApp()->GetAppString(84 + i, text, nullptr)) PToCStr(text, gDebugStrings[i]);
        }
        return kErrNone;
    }
    MgErr Uninitialize() override {
        memset(gDebugStrings, 0, sizeof gDebugStrings);
        return kErrNone;
    }
};

}  // namespace

void ReadDebugSwitches() {
    DebugSwitches read = {0, 0, gDebugSwitches.unattended};  // the command line may have set it
    CfgGetDefault(FourCC("Bool"), "debugging", &read.debugging);
    CfgGetDefault(FourCC("Bool"), "debugkeys", &read.debugkeys);
    CfgGetDefault(FourCC("Bool"), "unattended", &read.unattended);
    Write(&gDebugSwitches.debugging, read.debugging);  // threads of the last run may still have messages
    Write(&gDebugSwitches.debugkeys, read.debugkeys);
    Write(&gDebugSwitches.unattended, read.unattended);
}

int32_t* GetMessageSwitch(MessageSwitch which) {
    Setting* const switches[] = {&gSettings.warnLogging, &gSettings.printfLogging, &gSettings.warnDialog,
                                 &gSettings.warnDialogMultiples};
    return &switches[size_t(which)]->value;
}

MgErr GetLogFilePath(Path path) {
    if (!path) return kErrBadArg;
    return TryMgErr([&] { *path = PathRef(LogPath("log"), PathRefFormatUnix()); });
}

MgErr CreateLogFileInWorkingFolder(const char* name, File* file) {
    PathRef path;
    Path variable = &path;
    if (FCurrentDirPath(&variable) || path.AppendName(name)) return kErrNoMemory;
    return FCreateAlways(file, &path, FGetDefPerm(0666), kOpenReadWrite, kDenyNeither, nullptr);
}

IServiceObject* GetDBGService() {
    return DBG_Service::Instance();
}

IServiceObject* GetDebugStringsService() {
    return DebugStringsService::Instance();
}
