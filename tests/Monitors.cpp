/*
 * Starts an X server once per process and divides its screen into the two monitors of Monitors.h.
 * DISPLAY has to be set before SetMonitors runs, because XOpenDisplay(nullptr) takes the name from
 * there. Both steps sit in static variables, so later calls return the first outcome.
 */
#include "Monitors.h"

#include <dlfcn.h>

#include <cstdlib>
#include <string>

#include "XServer.h"
#include "windows/X11.h"

// As libXrandr has it, which comes with openbox, but without its header.
struct MonitorInfo {
    Atom name;
    int isMain, isAutomatic, outputCount, x, y, width, height, widthMM, heightMM;
    unsigned long* outputs;
};

static bool SetMonitors() {
    void* const library = dlopen("libXrandr.so.2", RTLD_NOW | RTLD_LOCAL);
    Display* const display = library ? XOpenDisplay(nullptr) : nullptr;
    if (!display) return false;
    const auto get = reinterpret_cast<MonitorInfo* (*)(Display*, Window, int, int*)>(dlsym(library, "XRRGetMonitors"));
    const auto set = reinterpret_cast<void (*)(Display*, Window, MonitorInfo*)>(dlsym(library, "XRRSetMonitor"));
    int count = 0;
    MonitorInfo* const whole = get(display, DefaultRootWindow(display), 1, &count);
    const auto add = [&](const char* name, const Rect& r, bool isMain) {
        // The monitor that the server has at first goes when another one takes its output.
        const int width = r.right - r.left, height = r.bottom - r.top;
        const Atom atom = XInternAtom(display, name, 0);
        // isMain also serves as the number of outputs: the main monitor takes the only one, the
        // small one has none.
        MonitorInfo one = {atom, isMain, 0, isMain, r.left, r.top, width, height, 300, 200, whole->outputs};
        set(display, DefaultRootWindow(display), &one);
    };
    if (count == 1) {
        add("main", kMainMonitor, true);
        add("small", kSmallMonitor, false);
    }
    // Not before both monitors are added, for they use its list of outputs.
    if (whole) XFree(whole);
    XCloseDisplay(display);
    return count == 1;
}

bool StartMonitors() {
    // Just large enough for both: the main monitor ends at 1100 across and 600 down.
    static const XServer server("1100x600x24");
    if (server.number.empty()) return false;
    setenv("DISPLAY", (":" + server.number).c_str(), 1);
    static const bool isSet = SetMonitors();
    return isSet;
}
