/*
 * Connects the engine with the user's desktop in two independent ways. A native library, chosen by
 * configuration or by marks on the X server, is loaded into one global record, through which the
 * colour dialog and the desktop's settings are called; without it, both answer 1. Web pages
 * instead go through a temporary HTML file that xdg-open shows.
 */
#include "windows/Desktop.h"

#include <fcntl.h>
#include <signal.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>
#include <iterator>
#include <string>
#include <utility>

#include "extcode/ExternalCode.h"
#include "extcode/SystemExec.h"
#include "mgcore/CommandLine.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "windows/Display.h"
#include "windows/X11.h"

namespace {

using InitProc = MgErr (*)(int32_t argc, char** argv);
using UninitProc = int32_t (*)();
using ColorPickerProc = int32_t (*)(const char* title, uint32_t color, uint32_t* chosen, const char* text);
using SettingsProc = int32_t (*)(uint32_t* colors, int32_t* metrics, uint32_t argument);

struct NativeModule {
    ExtLib_t* library = nullptr;
    InitProc init = nullptr;
    UninitProc uninit = nullptr;  // these functions may be missing
    ColorPickerProc pickColor = nullptr;
    SettingsProc settings = nullptr;
};
NativeModule gModule;
bool gIsDone;

template <class T>
MgErr Find(const char* name, ExtLib_t* library, T* function) {
    return LoadExternalFunc(name, library, reinterpret_cast<ExtProc*>(function));
}

void UnloadNativeModule() {
    constexpr int32_t kStays = 43;  // the library is still in use
    // The record is emptied first, so from here on the colour dialog and the settings answer 1
    // instead of calling into a library that is going away.
    const NativeModule old = std::exchange(gModule, {});
    if (old.uninit && old.uninit() == kStays) return;
    if (old.library) UnloadExternalLib(old.library);
}

MgErr LoadNativeModule(const char* kind) {
    if (MgErr err = LoadLibFromResDir((std::string("xqx") + kind + ".so").c_str(), &gModule.library)) return err;
    // Init and uninit are required: without either, the library is unloaded again. The results of
    // the two lookups after them are ignored, as a library may lack these functions.
    MgErr err = Find("_XNativeInit", gModule.library, &gModule.init);
    if (!err) err = Find("_XNativeUninit", gModule.library, &gModule.uninit);
    if (!err) {
        Find("_XNativeColorPicker", gModule.library, &gModule.pickColor);
        Find("_XNativeSystemUISettings", gModule.library, &gModule.settings);
        int32_t count = 0;
        char** words = nullptr;
        GetAppArgs(&count, &words);
        err = gModule.init(count, words);
        if (!err) DbgMsg(kDPrintf) << "Loaded native " << kind << " library";
    }
    // This also follows a failed init, so the library's uninit runs then, too, if it was found.
    if (err) UnloadNativeModule();
    return err;
}

// Restores the default signal handlers: a crash in the library then ends the process without a report that blames the
// engine.
class PlainSignals {
public:
    PlainSignals() {
        struct sigaction plain = {};
        plain.sa_handler = SIG_DFL;
        sigfillset(&plain.sa_mask);
        // Each earlier action is stored at the index of its signal, where the destructor finds it
        // again.
        for (size_t i = 0; i < std::size(kSignals); i++) sigaction(kSignals[i], &plain, &m_before[i]);
    }
    ~PlainSignals() {
        for (size_t i = 0; i < std::size(kSignals); i++) sigaction(kSignals[i], &m_before[i], nullptr);
    }
    PlainSignals(const PlainSignals&) = delete;
    PlainSignals& operator=(const PlainSignals&) = delete;

private:
    static constexpr int kSignals[] = {SIGBUS, SIGFPE, SIGILL, SIGSEGV, SIGXCPU, SIGXFSZ, SIGABRT};
    struct sigaction m_before[std::size(kSignals)];
};

const char* RunningDesktop() {
    // The order decides when several marks exist: a server with both the first and the last counts
    // as gnome2. XInternAtom gets 1 as its last argument, so it only looks for the atom and
    // doesn't create the mark that it asks about.
    constexpr struct {
        const char *atom, *kind;
    } kMarks[] = {{"NAUTILUS_DESKTOP_WINDOW_ID", "gnome2"}, {"KWM_RUNNING", "kde4"}, {"GNOME_WM_PROPERTIES", "gnome"}};
    for (const auto& mark : kMarks)
        if (gDisplay && XInternAtom(gDisplay, mark.atom, 1)) return mark.kind;
    return "";
}

// Makes a page that redirects to the URL. Desktops open files more reliably than URLs, and no shell sees the URL that
// way.
std::string RedirectPage(const char* url) {
    std::string page = "<html>\n<head>\n<title>Redirect</title>\n<meta http-equiv=\"refresh\" content=\"0; url=";
    for (; *url; url++) {
        // The URL stands inside a quoted attribute, so a quotation mark must not end it. For
        // example, a?b=1&c=2 becomes a?b=1&amp;c=2, which the browser turns back when it reads the
        // page.
        const char* const reference = *url == '"'   ? "&quot;"
                                      : *url == '&' ? "&amp;"
                                      : *url == '<' ? "&lt;"
                                      : *url == '>' ? "&gt;"
                                                    : nullptr;
        reference ? page += reference : page += *url;
    }
    return page + "\">\n</head>\n<body>\nRedirecting...\n</body>\n</html>\n";
}

MgErr RunForBrowser(const std::string& command, bool wait, int32_t severity) {
    SystemCommandResult result;
    if (!SystemExec({command, "", {}, wait}, &result) && !result.exitCode) return kErrNone;
    DbgMsg(severity) << "WWWOpenURLInBrowser: " << command.c_str() << " failed with return code " << result.exitCode;
    return kErrNotSupported;
}

}  // namespace

MgErr InitNativeDesktop() {
    if (gIsDone) return kErrNone;
    std::string kind;
    CfgGetDefault(FourCC("NStr"), "nativeUI", &kind);
    if (kind == "none") return kErrCancelled;
    if (kind == "auto") kind.clear();
    if (kind.find('/') != std::string::npos) return kErrNotFound;  // the library must be in the engine's folder
    const PlainSignals scope;
    // Only an empty or "auto" setting gets here without a name. A name, configured or detected, is
    // the only one tried; the list below serves when no mark was found, and ends at the first
    // library that loads.
    if (kind.empty()) kind = RunningDesktop();
    MgErr err = kErrNotFound;
    if (!kind.empty()) {
        err = LoadNativeModule(kind.c_str());
        if (err) DbgMsg(kDPrintf) << "Couldn't load native UI library " << kind.c_str();
    } else {
        for (const char* one : {"gnome2", "gnome", "kde4", "kde3"})
            if (!(err = LoadNativeModule(one))) break;
    }
    // Set after a failure, too: later calls then return kErrNone without another search until
    // UninitNativeDesktop. The early returns above leave it unset, so the configuration is read
    // again next time.
    gIsDone = true;
    return err ? MgErr{kErrNotFound} : MgErr{kErrNone};
}
void UninitNativeDesktop() {
    UnloadNativeModule();
    gIsDone = false;
}

int32_t NativeColorPicker(const char* title, uint32_t color, uint32_t* chosen) {
    return gModule.pickColor ? gModule.pickColor(title ? title : "", color, chosen, "") : 1;
}
int32_t NativeSystemUISettings(uint32_t* colors, int32_t* metrics, uint32_t argument) {
    return gModule.settings ? gModule.settings(colors, metrics, argument) : 1;
}

MgErr WWWOpenURLInBrowser(const char* url) {
    constexpr int kSuffix = 5;
    if (!url) return kErrBadArg;
    char file[] = "/tmp/.qxhelpbounce.XXXXXX.html";
    // The suffix length covers ".html", so the six X before it are replaced and the name keeps its
    // file type. The file is created anew, and programs started later don't inherit its
    // descriptor.
    const int opened = mkostemps(file, kSuffix, O_CLOEXEC);
    if (opened < 0) return kErrNoPermission;
    return TryMgErr([&]() -> MgErr {
        const std::string page = RedirectPage(url);
        // A short write counts as a failure. The file is closed in either case, since close comes
        // first in the condition below.
        const bool isWritten = write(opened, page.data(), page.size()) == ssize_t(page.size());
        if (close(opened) || !isWritten) {
            unlink(file);
            return kErrIO;
        }
        // Without a desktop, xdg-open runs as long as the browser that it has started.
        constexpr int32_t kLongestStart = 1;
        const std::string open = UnlessItLasts(std::string("exec xdg-open file://") + file, kLongestStart);
        if (MgErr err = RunForBrowser(open, true, kDWarn)) return err;
        // The browser may read the page only after xdg-open has returned, so the file stays for a
        // minute. Nobody waits for this command.
        return RunForBrowser(std::string("sleep 60 && rm -f ") + file, false, kDWarnInternal);
    });
}
