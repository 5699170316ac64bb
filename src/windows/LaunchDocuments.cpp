// Hands documents to a running engine. The engine that was started last names its top window in a property of the root
// window. Another process writes a document's path into a property of that window, and waits until it is removed.
#include "windows/LaunchDocuments.h"

#include <X11/Xatom.h>

#include <algorithm>
#include <cstring>
#include <utility>

#include "mgcore/FileManager.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "qxrt/Threads.h"
#include "windows/Display.h"
#include "windows/WindowsPriv.h"
#include "windows/X11.h"

namespace {

constexpr const char* kEngineProperty = "_QXRT_TOP_LEV";
constexpr const char* kDocumentProperty = "_QXRT_OPEN_VI";
constexpr size_t kLongestPath = 1024;  // longer paths can't be read

// Keeps other programs from changing properties in this scope.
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

// Hands over one path. Other processes may be doing the same, so it first waits until the property is free.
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
                return Exists(engine);  // false: the engine has ended without opening it
            if (isThere && i == kTurns) XDeleteProperty(gDisplay, engine, property);  // this process opens it instead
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
    if (named.format != 32 || !named.count) return false;
    const Window engine = named.At(0);
    if (!Exists(engine)) return false;  // the engine has ended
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
    // Errors are ignored, since the engine may end meanwhile.
    const XErrorHandler handler = XSetErrorHandler([](Display*, XErrorEvent*) { return 0; });
    const bool taken = HandOverAll(paths);
    XSync(gDisplay, 0);
    XSetErrorHandler(handler);
    if (!wasOpen) WCloseDisplay();
    return taken;
}

void AnnounceEngine() {
    SetXProperty(DefaultRootWindow(gDisplay), XInternAtom(gDisplay, kEngineProperty, 0), XA_WINDOW, &gWM.topLevel, 1);
}
void WithdrawEngine() {
    if (DisplayFile() < 0) return;
    const unsigned long root = DefaultRootWindow(gDisplay), property = XInternAtom(gDisplay, kEngineProperty, 0);
    if (XProperty(root, property, XA_WINDOW).Has(gWM.topLevel)) XDeleteProperty(gDisplay, root, property);
}

bool TakeHandedDocument(unsigned long window, unsigned long property) {
    if (window != gWM.topLevel || property != XInternAtom(gDisplay, kDocumentProperty, 0)) return false;
    const XProperty text(window, property, XA_STRING, true);
    if (text.format != 8 || !text.count) return true;
    const std::string path(reinterpret_cast<const char*>(text.data), text.count);
    TryMgErr([&] { return PostOpenDocument(PathRef(path, PathRefFormatUnix()), 0); });
    return true;
}
