#include "appcore/Main.h"

#include <fcntl.h>
#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <cstring>
#include <exception>
#include <filesystem>
#include <string>
#include <utility>
#include <vector>

#include "BIMG/BIMGBoundFile.h"
#include "BIMG/BIMGLoader.h"
#include "appcore/AppTrailer.h"
#include "appcore/EngineCore.h"
#include "appcore/LibraryClient.h"
#include "appcore/QXMGAppInterface.h"
#include "archives/DefaultPaths.h"
#include "context/AppState.h"
#include "context/ContextConfig.h"
#include "context/ContextService.h"
#include "debugger/ErrorTools.h"
#include "dialogs/Alerts.h"
#include "dialogs/FileDialog.h"
#include "editor/AppEvents.h"
#include "editor/BuiltApplication.h"
#include "editor/Documents.h"
#include "editor/OpenInstrument.h"
#include "editor/Quit.h"
#include "editor/StartWindow.h"
#include "execsys/CodeBlock.h"
#include "execsys/CodeMemory.h"
#include "linker/LoadState.h"
#include "mgcore/BlockedSignal.h"
#include "mgcore/CommandLine.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/HandlesAtEnd.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/PathRef.h"
#include "mgcore/ProcessLocations.h"
#include "mgcore/QXExcept.h"
#include "mgcore/Settings.h"
#include "mgcore/TrackedMallocFree.h"
#include "panelmenus/Above.h"
#include "project/Project.h"
#include "qxrt/Files.h"
#include "qxrt/Main.h"
#include "vi/VISet.h"
#include "windows/Display.h"
#include "windows/LaunchDocuments.h"
#include "windows/MainLoop.h"
#include "windows/PostWork.h"
#include "windows/Windows.h"

static std::atomic<EngineState> gState{EngineState::kAbsent};

EngineState GetEngineState() {
    return gState;
}

static MgErr CheckCodeMemory() {
    constexpr size_t kSize = 1024;
    uint8_t* const code = NewCodeMemory(kSize);
    if (!code) {
        fputs(
            "Qarnix cannot make memory pages executable in order to run VI code.\n"
            "This is likely caused by a security policy of the system.\n",
            stderr);
        return kErrNoMemory;
    }
    FreeCodeMemory(code, kSize);
    return kErrNone;
}

// Checks the free space for temporary files, when a setting asks for it. The user hears of it before anything is
// opened.
static MgErr CheckTempSpace() {
    constexpr int32_t kTexts = 29370, kTooLittle = 1, kLittle = 2, kUnknown = 3;
    if (!GetSetting(kCheckTempSpace)) return kErrNone;
    const int32_t leastKB = GetSetting("abortMin"), warnedKB = GetSetting("warnMin");
    const AutoPath folder{PathRef()};
    double total = 0, available = 0;
    const bool isKnown = !GetAppFolder(kTempFolder, folder) && !FMGetVolInfo(folder, &total, &available);
    const auto tell = [&](int32_t text, int32_t limit) {
        std::string message = GetPathMessage(kTexts, text, PathRef(folder));
        if (const size_t at = message.find("%d"); at != std::string::npos)
            message.replace(at, 2, std::to_string(limit));
        OneButtonAlertStd(message, "", "");
    };
    if (!isKnown) {
        tell(kUnknown, 0);
    } else if (leastKB * 1024.0 > available) {
        tell(kTooLittle, leastKB);
        return kErrDiskFull;
    } else if (warnedKB * 1024.0 > available) {
        tell(kLittle, warnedKB);
    }
    return kErrNone;
}

struct LaunchDocument {
    PathRef path;
    uint16_t mode;
};
// Relative paths are completed at once: an engine that takes the documents has another working folder.
static bool ReadDocument(const char* word, PathRef* path) {
    const MgErr err = TryMgErr([&] { *path = WithFolder(PathRef(word, PathRefFormatCommandLine())); });
    if (err) DbgMsg(kDPrintf) << "couldn't convert arg \"" << word << "\" to file path";
    return !err;
}
// Finds the documents among the words of the command line that are for the engine.
static std::vector<LaunchDocument> ReadLaunchDocuments(bool* handsOver) {
    constexpr uint16_t kNewMode = 8;
    std::vector<LaunchDocument> documents;
    int32_t count = 0;
    char** words = nullptr;
    GetAppArgs(&count, &words);
    const auto is = [&](int32_t i, std::initializer_list<const char*> options) {
        for (const char* const option : options)
            if (!strcmp(words[i], option)) return true;
        return false;
    };
    const auto add = [&](const char* word, uint16_t mode) {
        PathRef path;
        if (ReadDocument(word, &path)) documents.push_back({path, mode});
    };
    for (int32_t i = 1; i < count && !is(i, {"--"}); i++) {
        if (!*words[i] || IsManagerOption(words[i], &i)) continue;
        const bool hasValue = i + 1 < count;
        if (is(i, {"-launch"}))
            *handsOver = true;
        else if (is(i, {"-display", "-visual"}) || (hasValue && is(i, {"-lang", "/lang", "-env", "/env"})))
            i++;
        else if (hasValue && is(i, {"-n", "/n"}))
            add(words[++i], kNewMode);
        else
            add(words[i], 0);
    }
    return documents;
}
// Reads the documents to open. When the command line asks for it, an engine that runs on this display already takes
// them.
static MgErr TakeLaunchDocuments(std::vector<LaunchDocument>* documents) {
    bool handsOver = false;
    *documents = ReadLaunchDocuments(&handsOver);
    if (handsOver) {
        std::vector<std::string> paths;
        for (const LaunchDocument& document : *documents) paths.push_back(document.path.ToString(PathRefFormatUnix()));
        if (HandOverDocuments(&paths)) return kErrCancelled;
        documents->erase(documents->begin(), documents->end() - static_cast<long>(paths.size()));
    }
    return kErrNone;
}

// The file of a built application, which has programs in it.
static std::string gProgramFile;
static uint32_t gTrailerFlags;
static MgErr gOwnError;
static uint32_t gOwnFile;  // 0 unless it is open as a resource file
static std::shared_ptr<BIMGLoader> gOwnImage;
static void BindToOwnFile(const PathRef& file, uint64_t context) {
    if (gTrailerFlags & kHasBuiltImage) {
        SetBoundFile(context, std::make_shared<BIMGBoundFile>(file, context, gTrailerFlags));
    } else if (!ROpenFile(AutoPath(file), 1, &gOwnFile, nullptr, nullptr)) {
        SetBoundFile(context, std::make_shared<RsrcFileBoundFile>(gOwnFile, gTrailerFlags, file));
    }
}
static void OpenOwnPrograms() {
    PathRef file(gProgramFile, PathRefFormatUnix());
    std::string whyNot;
    bool isOpening = false;
    gOwnError = TryMgErr([&]() -> MgErr {
        const uint64_t context = GetMainContext()->GetNumber();
        BindToOwnFile(file, context);
        isOpening = !(gTrailerFlags & kHasBuiltImage);
        if (isOpening) return OpenTopLevelVIs(file, context, 0);
        const MgErr err = LoadOwnImage(file, context, &gOwnImage, &whyNot);
        if (err && gOwnImage) file = gOwnImage->GetFileAtFault();
        isOpening = !err;
        const uint64_t waits = WaitsForDebugger(context) ? uint64_t{kLoadRunsNot} : 0;
        return err ? err : LoadItemsInBIMGEXE(*gOwnImage, kLoadOpensPanel | kLoadLooksAgain | kLoadByUser | waits);
    });
    // Those who open a program tell all other errors themselves.
    if (gOwnError && !whyNot.empty())
        ErrDialogStd(gOwnError, whyNot + "\n\n" + file.ToString());
    else if (gOwnError && (!isOpening || gOwnError == kErrNotFound))
        ErrDialog(gOwnError, &file);
    if (gOwnError && !isOpening) NotifyHiddenProgramEnded();  // a part of the image may be in memory
}

// Called when all documents have been opened. If none were named, the user chooses some. Without a user there is
// nothing to do, except for a target, which waits for its host, and a server, whose VIs other machines open.
static void EndLaunch(bool asks) {
    CloseStartWindow();
    if (IsRTTarget()) return;
    const bool isServer = GetListenerPort(GetMainContextNumber());
    if (asks && isServer && (gDebugSwitches.unattended || !WStartUserInterface())) return;
    if (asks && !WStartUserInterface()) {
        fputs("Qarnix has nothing to run: no VI is named, and nobody can choose one.\n", stderr);
        gOwnError = kErrBadArg;
    } else if (asks && !gDebugSwitches.unattended) {
        constexpr uint32_t kOpen = 634;
        DoAppMenuCommand(0, 0, kOpen, nullptr);
        return void(PostWork([] { EndLaunch(false); }, LoopKind::kRoot));
    }
    LeaveDocumentsToUser();
    SetEndsWithLastPanel(true);
    for (const QXContext* const context : QXContext::All())
        if (context->firstVI) return;
    PostQuitRequest();
}

void LoadProviders(bool isWanted) {
    int32_t loads = isWanted;
    CfgGetDefault(FourCC("Bool"), "loadProvidersInRunTimeEngine", &loads);
    if (!loads || GetSetting("skipAllLaunchVIs")) return;
    UpdateLaunchMessage(7);
    if (const MgErr err = TryMgErr([] { return CProject::OpenDefaultProject(); }))
        DbgMsg(kDWarn) << "The default project cannot be made: " << err;
}

static MgErr LiveAndEnd(bool isTopLevel, void (*started)(MgErr err)) {
    MgErr err = CheckCodeMemory();
    if (!err) err = CheckTempSpace();
    std::vector<LaunchDocument> documents;
    if (!err && isTopLevel) err = TakeLaunchDocuments(&documents);
    if (!err && isTopLevel && !IsRTTarget() && IsDisplayNamed() && !WStartUserInterface()) {
        fputs("Qarnix ends. Without DISPLAY, programs run without their panels.\n", stderr);
        err = kErrGeneric;
    }
    if (!err) {
        if (isTopLevel && !(gTrailerFlags & kHasPrograms) && !IsRTTarget() && !gDebugSwitches.unattended)
            ShowStartWindow();
        UpdateLaunchMessage(1);
        InstallAppEvents();
        if (!GetSetting("skipAllLaunchVIs"))
            PostWork([] { CallAutoLaunchVIs(GetMainContextNumber()); }, LoopKind::kRoot);
        LoadProviders(false);
        if (isTopLevel) {
            if (gTrailerFlags & kHasPrograms) PostWork(OpenOwnPrograms, LoopKind::kRoot);
            for (const LaunchDocument& document : documents) PostOpenDocument(document.path, document.mode);
            const bool asks = documents.empty() && !(gTrailerFlags & kHasPrograms);
            PostWork([asks] { EndLaunch(asks); }, LoopKind::kRoot);
        }
        gState = EngineState::kRuns;
        if (started) started(kErrNone);
        constexpr uint32_t kMostMsForHosts = 5000, kMostMsAlone = 60000;  // hosts wait for 10 s
        const MgErr end = RunMainLoop();  // 1 when the connection to the display is lost
        if (end) EndProgramsWithin(end == kHostHasGone ? kMostMsForHosts : kMostMsAlone);
        gState = EngineState::kEnding;
        EndClients();
        DeliverWhatIsPosted();
        SaveSettings();
        SaveRecentFolders();
        err = TakeDocumentError();
        if (!err) err = std::exchange(gOwnError, kErrNone);
        if (!err && end != kHostHasGone) err = end;
        SetEndsWithLastPanel(false);
        gOwnImage.reset();
        RemoveAppEvents();
    } else if (started) {
        started(err);
    }
    return err;
}

int32_t RunEngine(int32_t count, char** words, const char* prefPath, void (*started)(MgErr err)) {
    EngineState absent = EngineState::kAbsent;
    if (!gState.compare_exchange_strong(absent, EngineState::kStarting)) {
        if (started) started(kErrGeneric);
        return kErrGeneric;
    }
    OpenMissingStreams();
    const HarmlessBrokenPipes brokenPipes;
    const BlockedSignal fullFile(SIGXFSZ);  // sent when a file may not grow further, as with "ulimit -f"
    const bool isTopLevel = GetQXMGAppInterface()->IsTopLevel();
    MgErr err = kErrNone;
    const MgErr thrown = TryMgErr([&] {
        err = StartEngineCore(count, words, prefPath);
        if (err) {
            if (err == kErrNoMemory && isTopLevel)
                fputs("Qarnix cannot start: no memory is left, or no thread for this user (see \"ulimit -a\").\n",
                      stderr);
            if (started) started(err);
            return;
        }
        err = LiveAndEnd(isTopLevel, started);
    });
    if (!err) err = thrown;
    if (const QXContext* const main = GetMainContext()) SetBoundFile(main->GetNumber(), nullptr);
    if (gOwnFile) RCloseFile(std::exchange(gOwnFile, 0));
    if (isTopLevel) gKeepsHandlesAtEnd = true;
    TryMgErr([] { StopEngineCore(); });
    SetAppQuitState(0);
    gState = EngineState::kAbsent;
    return err;
}

// --- An application of its own

static std::string NameOf(const char* program) {
    constexpr size_t kLongest = 1024;
    if (strlen(program) > kLongest) return "qarnix";
    const char* const slash = strrchr(program, '/');
    return slash ? slash + 1 : program;
}

// Finds the file of a program. Its name is as the user has typed it: a path from the working folder, or a single word
// that the shell has looked up. The word may be the name of a link, while the working folder has another file of that
// name.
static std::string FileOf(const char* program) {
    char running[kProcessPathSize];
    uint32_t flags;
    const bool isWord = !strchr(program, '/') && !FAppCStr(running, sizeof running);
    if (isWord && (NameOf(running) == program || !ReadAppTrailer(running, &flags))) return running;
    std::error_code failed;
    const std::string file = std::filesystem::canonical(program, failed);
    return !failed ? file : isWord ? running : program;
}

// Writes a message to the log when nobody catches an exception.
class TerminateScope {
public:
    TerminateScope() : m_previous(std::set_terminate(Report)) {}
    ~TerminateScope() {
        if (std::get_terminate() == Report) std::set_terminate(m_previous);
    }
    TerminateScope(const TerminateScope&) = delete;
    TerminateScope& operator=(const TerminateScope&) = delete;

private:
    [[noreturn]] static void Report() {
        std::set_terminate(std::abort);  // reports may throw, too
        DbgMsg(kDAbort) << "Terminate was called!";
        std::abort();
    }
    const std::terminate_handler m_previous;
};

void OpenMissingStreams() {
    for (int stream = 0; stream <= STDERR_FILENO; stream++) {
        if (fcntl(stream, F_GETFD) >= 0) continue;
        const int opened = open("/dev/null", O_RDWR);  // without O_CLOEXEC: commands need these streams as well
        if (opened > STDERR_FILENO) close(opened);     // a thread of the host has opened the missing stream meanwhile
    }
}

int32_t QXRTMain(const char* program, int32_t count, char** words) {
    // The running engine keeps the settings of those who started it.
    if (gState != EngineState::kAbsent) return kErrGeneric;
    const TerminateScope terminates;
    KeepFreedMemory();
    std::vector<char*> own(words, words + (words && count > 0 ? count : 0));
    gDebugSwitches.unattended = 0;
    for (size_t i = 1; i < own.size(); i++) {
        if (strcmp(own[i], "-unattended")) continue;
        own.erase(own.begin() + static_cast<long>(i));
        gDebugSwitches.unattended = 1;
        break;
    }
    gProgramFile = program ? FileOf(program) : "";
    SetProgramFile(gProgramFile.c_str());
    ReadAppTrailer(gProgramFile.c_str(), &gTrailerFlags);  // most programs have no trailer
    const std::string name = own.empty() ? "qxrt" : NameOf(own[0]);
    SetApplication(name.empty() ? "qxrt" : name.c_str(), program && !own.empty(), gTrailerFlags & kHasPrograms);
    own.push_back(nullptr);
    SetAllArgsToUser(gTrailerFlags & kAllWordsToUser);
    SetAppStartFlags(gTrailerFlags);
    const int32_t code = RunEngine(static_cast<int32_t>(own.size()) - 1, own.data(), nullptr);
    gTrailerFlags = 0;
    SetAppStartFlags(0);
    SetAllArgsToUser(false);
    SetApplication("qxrt", false, false);
    SetProgramFile(nullptr);
    gDebugSwitches.unattended = 0;
    return code & 0xFF ? code : code ? kErrGeneric : 0;  // the process ends with the low 8 bits of this
}
