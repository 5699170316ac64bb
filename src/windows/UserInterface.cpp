// Starts the user interface when the first window is made: the display, drawing, and the exchange with the window
// manager. Only the windows without an X window exist from the start of the engine.
#include <X11/Xatom.h>

#include <cstddef>
#include <cstring>

#include "QXManager/Alert.h"
#include "QXManager/Images.h"
#include "QXManager/Pens.h"
#include "QXManager/SystemColors.h"
#include "QXManager/TextRecord.h"
#include "QXManager/support.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/Settings.h"
#include "qxrt/Strings.h"
#include "qxrt/Threads.h"
#include "qxrt/Time.h"
#include "windows/Desktop.h"
#include "windows/Display.h"
#include "windows/GLContexts.h"
#include "windows/LaunchDocuments.h"
#include "windows/MainLoop.h"
#include "windows/PostWork.h"
#include "windows/WindowManager.h"
#include "windows/WindowsPriv.h"
#include "windows/X11.h"

Atoms gAtoms;
bool gSupportsNetState, gSupportsWinState;
int32_t gAdoptedWindows;

namespace {

constexpr int32_t kImageTableSize = 350;

constexpr const char* kAtomNames[] = {
    "WM_DELETE_WINDOW", "WM_TAKE_FOCUS", "WM_PROTOCOLS", "WM_STATE", "WM_CLIENT_LEADER", "_MOTIF_WM_HINTS",
    "_NET_WM_STATE", "_NET_WM_STATE_MAXIMIZED_VERT", "_NET_WM_STATE_MAXIMIZED_HORZ", "_NET_WM_STATE_STAYS_ON_TOP",
    "_NET_WM_STATE_ABOVE", "_NET_WM_STATE_SKIP_TASKBAR", "_NET_WM_NAME", "FOREGROUND", "BACKGROUND", "CLIPBOARD",
    "TEXT", "COMPOUND_TEXT", "UTF8_STRING", "TARGETS", "INCR", "_NET_WM_ICON", "_NET_WM_USER_TIME",
    // Atoms that are used only if another program has made them.
    "_MOTIF_WM_ALL_CLIENTS", "_OL_NONE", "ENLIGHTENMENT_COMMS", "_WIN_PROTOCOLS", "_WIN_STATE", "_WIN_LAYER",
    "_NET_SUPPORTED", "_NET_ACTIVE_WINDOW", "_NET_WM_WINDOW_TYPE", "_NET_WM_WINDOW_TYPE_UTILITY",
    "_NET_WM_WINDOW_TYPE_DIALOG", "_NET_WM_WINDOW_TYPE_NORMAL", "_NET_FRAME_EXTENTS"};
constexpr int kOwnAtoms = 23, kAllAtoms = static_cast<int>(sizeof kAtomNames / sizeof *kAtomNames);
static_assert(sizeof(Atoms) == kAllAtoms * sizeof(Atom) && offsetof(Atoms, motifClients) == kOwnAtoms * sizeof(Atom));

void InternAtoms() {
    Atom atoms[kAllAtoms] = {};
    char** const names = const_cast<char**>(kAtomNames);
    XInternAtoms(gDisplay, names, kOwnAtoms, 0, atoms);
    XInternAtoms(gDisplay, names + kOwnAtoms, kAllAtoms - kOwnAtoms, 1, atoms + kOwnAtoms);
    memcpy(&gAtoms, atoms, sizeof gAtoms);
}

void DetectProtocols() {
    gSupportsNetState = RootLists(gAtoms.netSupported, gAtoms.netState);
    gSupportsWinState = RootLists(gAtoms.winProtocols, gAtoms.winState);
    if (!gSupportsNetState && gSupportsWinState && gAtoms.enlightenment &&
        XProperty(DefaultRootWindow(gDisplay), gAtoms.enlightenment).count)
        gSupportsWinState = false;  // it claims support, but doesn't work
    DbgMsg(kDPrintf) << "XDetectWMProtocols: supportsNetState " << int32_t{gSupportsNetState} << ", supportsWinState "
                     << int32_t{gSupportsWinState};
}

int32_t gIgnoreScopes;
// A host has destroyed a window that the engine draws in. What was made for it fails later, too, when it is used or
// freed.
bool gHasLostAdopted;
unsigned long gLastIgnored;  // the last request of an IgnoreXErrors scope, whose errors may come later
// gHostHandler is null if the previous one was the X library's own, which ends the process.
XErrorHandler gPreviousHandler, gHostHandler;

bool gLacksMemory;  // the server has run out of memory for a pixmap

int HandleXError(Display* display, XErrorEvent* error) {
    if (display == gDisplay) {
        constexpr int kCreatePixmap = 53;
        if (error->error_code == BadAlloc && error->request_code == kCreatePixmap && !gLacksMemory) {
            gLacksMemory = true;
            PostWork([] { WInvalRect(kEveryWindow, nullptr); });
        }
        constexpr int kSetInputFocus = 42;  // the server refuses it for a window that is no longer visible
        const bool isAboutGone = error->error_code == BadWindow || error->error_code == BadDrawable ||
                                 error->error_code == BadGC ||  // a context that couldn't be made for it
                                 (error->error_code == BadMatch && error->request_code == kSetInputFocus);
        if (isAboutGone && gAdoptedWindows) gHasLostAdopted = true;
        if (isAboutGone && (gIgnoreScopes || gAdoptedWindows || error->serial <= gLastIgnored)) return 0;
        const bool isAboutItsParts =
            error->error_code == BadGC || error->error_code == BadPixmap || error->error_code >= FirstExtensionError;
        if (gHasLostAdopted && isAboutItsParts) return 0;
        constexpr int kChangeWindowAttributes = 2;  // the host gets the button presses in its window itself
        if (gAdoptedWindows && error->error_code == BadAccess && error->request_code == kChangeWindowAttributes)
            return 0;
        // A server without memory reports an error for each drawing on a missing pixmap. These must not fill the disk.
        constexpr uint32_t kMostTold = 200;
        static uint32_t told;
        if (told >= kMostTold && !gHostHandler) return 0;
        told++;
        StopHere("X error\n");
    }
    if (gHostHandler) return gHostHandler(display, error);
    char text[200];
    XGetErrorText(display, error->error_code, text, sizeof text);
    DbgMsg(kDWarn) << "X error: " << text << ", request " << int32_t{error->request_code} << "."
                   << int32_t{error->minor_code} << ", resource " << error->resourceid;
    return 0;  // the request had no effect; programs continue
}

// Makes the top window, by which other programs and later engines recognise the engine's windows.
void MakeTopLevel() {
    uint8_t title[256];  // desktops group the engine's windows under this title
    CToPStr(MGApp() && *MGApp()->GetAppName() ? MGApp()->GetAppName() : "Qarnix", title);
    gWM.topLevel = WCreateHostWindow({10, 10, 30, 30}, title, 0x2C, nullptr);
    SetXProperty(gWM.topLevel, gAtoms.wmClientLeader, XA_WINDOW, &gWM.topLevel, 1);
    AnnounceEngine();
}

void ReadSettings() {
    int32_t synchronous = 0;
    if (!CfgGetDefault(FourCC("Bool"), "synchronize", &synchronous)) XSynchronize(gDisplay, synchronous);
    gWM.hidesFloaters = GetSetting("XShowHideFloaters");
    gWM.floatersFloat = GetSetting("XFloatersFloat");
}

int32_t HandleManagerEvent(WEvent* event, uint64_t, Wind_t*) {
    if (event->what == weWMDestroy) DestroyInternals(event->other);
    return 0;
}
void Dispatch(const WEvent& event) {
    WEvent copy = event;
    WDispatchEvent(&copy);
    DropDocument(&copy);  // nobody gets events while the application ends
}

enum class Interface { kStopped, kReady, kAwaitsDisplay, kFailed, kRunning } gState;

// Looks for a display that was missing, once in a second: the X library may print each time why there is none.
bool HasDisplayCome() {
    static uint32_t lookedAt;
    if (MilliSecs() - lookedAt < 1000) return false;
    lookedAt = MilliSecs();
    Display* const display = XOpenDisplay(nullptr);
    if (display) WOpenDisplay();  // before this connection ends: a server may begin anew when its last client goes
    if (display) XCloseDisplay(display);
    return display;
}

void CloseUserInterface(bool isEnd) {
    if (gState != Interface::kRunning) return UninitImageMgr();  // images can be made without a display
    gLacksMemory = false;
    UninitNativeDesktop();
    DisposeTip();
    ForgetSelections();
    TMgrFinish();
    if (gWM.port) IRelease(gWM.port);
    gWM.port = 0;
    if (isEnd) UninitImageMgr();  // the caller of a start that fails may have made images
    DrawMgrExit();
    CloseInputMethod();
    if (gWM.topLevel) XDestroyWindow(gDisplay, gWM.topLevel);
    GLXReleaseSupport();
    XSync(gDisplay, 0);
    XSetErrorHandler(gPreviousHandler);
    gPreviousHandler = gHostHandler = nullptr;
    gLastIgnored = 0;
    gHasLostAdopted = false;
    WCloseDisplay();
    ForgetScreens();
    ForgetFrames();
    gAtoms = {};
    gSupportsNetState = gSupportsWinState = false;
}

class WindowManager_Service final : public RefcountedServiceObject_T<WindowManager_Service> {
    const char* GetName() const override { return "WindowManager"; }
    void GetDependencies(IServiceDependencyList& list) override { list.Add(GetMainLoopService()); }
    MgErr Initialize() override {
        gWM = {};
        gWM.events = WCreateEx(kEventHandlerStyle, nullptr, HandleManagerEvent, nullptr, 0, 0, 0, 0);
        gWM.application = WCreateEx(kEventHandlerStyle, nullptr, nullptr, nullptr, 0, 0, 0, 0);
        const MgErr err = gWM.events && gWM.application ? InitTimers() : MgErr{kErrNoMemory};
        if (err) {
            Uninitialize();
            return err;
        }
        gState = Interface::kReady;
        SetEventDispatcher(Dispatch);
        return kErrNone;
    }
    MgErr Uninitialize() override {
        DestroyAllWindows();
        SetEventDispatcher(nullptr);
        CloseUserInterface(true);
        gState = Interface::kStopped;
        DSDisposeHandle(reinterpret_cast<UHandle>(gWM.application));
        DSDisposeHandle(reinterpret_cast<UHandle>(gWM.events));
        DisposeTimers();
        gWM = {};
        return kErrNone;
    }
};

}  // namespace

IServiceObject* GetWindowManagerService() {
    return WindowManager_Service::Instance();
}

bool WStartUserInterface() {
    const bool isLate = gState == Interface::kAwaitsDisplay;
    if (isLate ? !HasDisplayCome() : gState != Interface::kReady)
        return gState == Interface::kRunning && DisplayFile() >= 0;
    gState = Interface::kFailed;  // so that the user is told only once
    if (WOpenDisplay()) {
        // That of this machine may start after the engine. To look for another machine's may take minutes.
        if (!isLate && *XDisplayName(nullptr) == ':') gState = Interface::kAwaitsDisplay;
        return false;
    }
    gState = Interface::kRunning;
    gPreviousHandler = XSetErrorHandler(nullptr);
    const XErrorHandler standard = XSetErrorHandler(HandleXError);
    gHostHandler = gPreviousHandler == standard ? nullptr : gPreviousHandler;
    const char* problem = "The display cannot be used: memory is full.";
    const MgErr err = TryMgErr([&]() -> MgErr {
        InternAtoms();
        ReadSettings();
        if (UsesFontSets()) OpenInputMethod();
        DetectProtocols();
        // Its size changes with the screens, and its properties tell of the active window.
        XSelectInput(gDisplay, DefaultRootWindow(gDisplay), StructureNotifyMask | PropertyChangeMask);
        DrawMgrInit();
        if (!TMgrInit()) {
            problem = "No font can be opened. Too many files may be open (ulimit -n), or no fonts are installed.";
            return kErrNotFound;
        }
        const MgErr noTable = InitImageTable(kImageTableSize);
        return noTable ? noTable : ICreateWindowImage(&gWM.port, nullptr);
    });
    if (err) {
        uint8_t text[256];
        CToPStr(problem, text);
        WAlert(text, 0);
        CloseUserInterface(false);
        gState = Interface::kFailed;
        return false;
    }
    MakeTopLevel();
    if (!InitNativeDesktop()) AdaptSystemColors();
    return true;
}
void StartFonts() {
    if (gState == Interface::kReady && IsDisplayNamed() && ThIsStartUpThread()) WStartUserInterface();
}

IgnoreXErrors::IgnoreXErrors() {
    gIgnoreScopes++;
}
IgnoreXErrors::~IgnoreXErrors() {
    gIgnoreScopes--;
    if (gDisplay) gLastIgnored = NextRequest(gDisplay) - 1;
}

bool WIsPixmapLost(unsigned long pixmap) {
    if (!gLacksMemory || !pixmap) return false;
    const IgnoreXErrors ignore;
    ::Window root;
    int x, y;
    unsigned width, height, border, depth;
    return !XGetGeometry(gDisplay, pixmap, &root, &x, &y, &width, &height, &border, &depth);
}

bool RootLists(unsigned long property, unsigned long wanted) {
    return property && wanted && XProperty(DefaultRootWindow(gDisplay), property).Has(wanted);
}
XProperty::XProperty(unsigned long window, unsigned long name, unsigned long wanted, bool deletes, long words) {
    unsigned long left;
    if (XGetWindowProperty(gDisplay, window, name, 0, words, deletes, wanted, &type, &format, &count, &left, &data) ||
        (wanted && type != wanted))
        count = 0;
}
XProperty::~XProperty() {
    if (data) XFree(data);
}
bool XProperty::Has(unsigned long value) const {
    for (unsigned long i = 0; i < count && format == 32; i++)
        if (At(i) == value) return true;
    return false;
}
void SetXProperty(unsigned long window, unsigned long name, unsigned long type, const unsigned long* values,
                  int32_t count) {
    XChangeProperty(gDisplay, window, name, type, 32, PropModeReplace, reinterpret_cast<const unsigned char*>(values),
                    count);
}
void SendToRoot(unsigned long window, unsigned long type, const unsigned long (&data)[5], bool redirect) {
    XEvent event = {};
    event.xclient.type = ClientMessage;
    event.xclient.window = window;
    event.xclient.message_type = type;
    event.xclient.format = 32;
    for (int i = 0; i < 5; i++) event.xclient.data.l[i] = static_cast<long>(data[i]);
    XSendEvent(gDisplay, DefaultRootWindow(gDisplay), 0,
               SubstructureNotifyMask | (redirect ? SubstructureRedirectMask : 0), &event);
    XFlush(gDisplay);
}
