// Engines name their top windows in a property of the root window, the last that has started first. Who has a document
// for one writes the path into a property of its window, and waits until it has been taken. Another property tells
// which application it is, and of which version.
#include "windows/LaunchDocuments.h"

#include <X11/Xatom.h>

#include <algorithm>
#include <cstring>
#include <utility>

#include "mgcore/FileManager.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "qxrt/Threads.h"
#include "windows/Display.h"
#include "windows/WindowsPriv.h"
#include "windows/X11.h"

namespace {

constexpr const char* kEngineProperty = "_QXRT_TOP_LEV";
constexpr const char* kDocumentProperty = "_QXRT_OPEN_VI";
constexpr const char* kNameProperty = "_QXRT_APP_NAME";
constexpr size_t kLongestPath = 1024;  // as much as is read

// Nobody else changes a property while this lives.
struct ServerGrab {
    ServerGrab() { XGrabServer(gDisplay); }
    ~ServerGrab() {
        XUngrabServer(gDisplay);
        XFlush(gDisplay);
    }
    ServerGrab(const ServerGrab&) = delete;
    ServerGrab& operator=(const ServerGrab&) = delete;
};

bool Exists(Window window) {
    XWindowAttributes attributes;
    return XGetWindowAttributes(gDisplay, window, &attributes);
}

// Another application has programs of its own, and none for our documents. Another version may not load them.
std::string OwnName() {
    return MGApp() ? std::string(MGApp()->GetAppName()) + ' ' + MGApp()->GetVersionString() : "";
}
bool IsSameApplication(Window engine, bool mayBeOld) {
    const XProperty name(engine, XInternAtom(gDisplay, kNameProperty, 0));
    if (name.format != 8 || !name.count) return mayBeOld;  // old ones don't tell
    return OwnName() == std::string(reinterpret_cast<const char*>(name.data), name.count);
}

// Others may have documents for the engine at the same time: each waits until the property is free.
bool HandOver(Window engine, unsigned long property, const std::string& path) {
    constexpr int32_t kTurns = 100;
    constexpr uint32_t kTurnMs = 30;
    if (path.empty() || path.size() > kLongestPath) return false;
    bool isThere = false;
    for (int32_t i = 0; i <= kTurns; i++) {
        {
            const ServerGrab grab;
            const XProperty now(engine, property);
            if (isThere && (now.count != path.size() || memcmp(now.data, path.data(), path.size())))
                return Exists(engine);                                                // or it has ended without it
            if (isThere && i == kTurns) XDeleteProperty(gDisplay, engine, property);  // it is opened here
            if (!isThere && !now.count && i < kTurns) {
                XChangeProperty(gDisplay, engine, property, XA_STRING, 8, PropModeReplace,
                                reinterpret_cast<const unsigned char*>(path.data()), static_cast<int>(path.size()));
                isThere = true;
            }
        }
        if (i < kTurns) ThSleep(kTurnMs);
    }
    return false;
}

bool HandOverAll(std::vector<std::string>* paths) {
    const XProperty named(DefaultRootWindow(gDisplay), XInternAtom(gDisplay, kEngineProperty, 0), XA_WINDOW);
    Window engine = 0;
    for (unsigned long i = 0; named.format == 32 && i < named.count && !engine; i++)
        if (Exists(named.At(i)) && IsSameApplication(named.At(i), !i)) engine = named.At(i);
    if (!engine) return false;
    const unsigned long property = XInternAtom(gDisplay, kDocumentProperty, 0);
    const auto kept = std::find_if(paths->begin(), paths->end(),
                                   [&](const std::string& path) { return !HandOver(engine, property, path); });
    paths->erase(paths->begin(), kept);
    return paths->empty();
}

}  // namespace

MgErr PostOpenDocument(const PathRef& path, uint16_t mode, uint64_t context) {
    constexpr int32_t kNoProgress = -2;
    WEvent event = {};
    event.what = weOpenDoc;
    event.window = kApplicationWindow;
    event.type = 1;
    Path copy = nullptr;
    if (const MgErr err = path.CopyToPath(&copy)) return err;
    event.data[0] = reinterpret_cast<uint64_t>(copy);
    event.data[1] = uint64_t{static_cast<uint32_t>(kNoProgress)} << 32 | mode;
    event.data[2] = context;
    const MgErr err = PostEventToQueue(event, false, LoopKind::kRoot);
    if (err) FDestroyPath(&copy);
    return err;
}
void DropDocument(WEvent* event) {
    if (event->what != weOpenDoc) return;
    Path path = reinterpret_cast<Path>(std::exchange(event->data[0], 0));
    FDestroyPath(&path);
}

bool HandOverDocuments(std::vector<std::string>* paths) {
    const bool wasOpen = gDisplay;
    if (WOpenDisplay()) return false;
    const XErrorHandler handler = XSetErrorHandler([](Display*, XErrorEvent*) { return 0; });  // the engine may end
    const bool taken = HandOverAll(paths);
    XSync(gDisplay, 0);
    XSetErrorHandler(handler);
    if (!wasOpen) WCloseDisplay();
    return taken;
}

void AnnounceEngine() {
    const std::string name = OwnName();
    XChangeProperty(gDisplay, gWM.topLevel, XInternAtom(gDisplay, kNameProperty, 0), XA_STRING, 8, PropModeReplace,
                    reinterpret_cast<const unsigned char*>(name.data()), static_cast<int>(name.size()));
    constexpr size_t kMostEngines = 32;
    const IgnoreXErrors ignore;  // others may have ended
    const ServerGrab grab;
    const unsigned long root = DefaultRootWindow(gDisplay), property = XInternAtom(gDisplay, kEngineProperty, 0);
    std::vector<unsigned long> engines = {gWM.topLevel};
    const XProperty others(root, property, XA_WINDOW);
    for (unsigned long i = 0; others.format == 32 && i < others.count && engines.size() < kMostEngines; i++)
        if (others.At(i) != gWM.topLevel && Exists(others.At(i))) engines.push_back(others.At(i));
    SetXProperty(root, property, XA_WINDOW, engines.data(), static_cast<int32_t>(engines.size()));
}

bool TakeHandedDocument(unsigned long window, unsigned long property) {
    if (window != gWM.topLevel || property != XInternAtom(gDisplay, kDocumentProperty, 0)) return false;
    const XProperty text(window, property, XA_STRING, true);
    if (text.format != 8 || !text.count) return true;
    const std::string path(reinterpret_cast<const char*>(text.data), text.count);
    TryMgErr([&] { return PostOpenDocument(PathRef(path, PathRefFormatUnix()), 0); });
    return true;
}
