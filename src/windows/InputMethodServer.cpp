// Input methods of desktops run in a process of their own. The X library waits for its answers without a limit: so one
// that hangs, or is stopped, is asked here first, in the way in which the library begins.
#include <X11/Xatom.h>
#include <poll.h>

#include <algorithm>
#include <string>
#include <string_view>

#include "qxrt/Time.h"
#include "windows/Display.h"
#include "windows/WindowsPriv.h"
#include "windows/X11.h"

static unsigned long gAskingWindow;  // the answers come there, also late ones
static bool gIsSilent;
static uint32_t gAskAgainMs;  // a MilliSecs() tick; of one that is silent

unsigned long FindInputMethodServer(const char* modifiers) {
    constexpr std::string_view kMark = "@im=";
    const std::string_view given = modifiers ? modifiers : "";
    const size_t at = given.find(kMark);
    std::string name(at == given.npos ? "" : given.substr(at + kMark.size()));
    name.resize(std::min(name.size(), name.find('@')));
    const XProperty servers(DefaultRootWindow(gDisplay), XInternAtom(gDisplay, "XIM_SERVERS", 0));
    for (unsigned long i = 0; servers.format == 32 && i < servers.count; i++) {
        char* const known = XGetAtomName(gDisplay, servers.At(i));
        const bool isWanted = known && (name.empty() || known == "@server=" + name);
        if (known) XFree(known);
        if (isWanted && XGetSelectionOwner(gDisplay, servers.At(i))) return servers.At(i);
    }
    return 0;
}

// uim's messages all come through one property. The X library may wait for ever when several of them meet there, as
// those do that say what is being composed.
bool InputMethodMustBeBrief(unsigned long server) {
    char* const name = server ? XGetAtomName(gDisplay, server) : nullptr;
    const bool isIt = name && std::string_view(name) == "@server=uim";
    if (name) XFree(name);
    return isIt;
}

bool InputMethodAnswers(unsigned long server) {
    constexpr int32_t kMostMs = 250, kPauseMs = 5000;
    if (!server) return true;
    if (!gAskingWindow) gAskingWindow = XCreateSimpleWindow(gDisplay, DefaultRootWindow(gDisplay), 0, 0, 1, 1, 0, 0, 0);
    XEvent answer;
    const auto hasAnswered = [&answer] {
        return XCheckTypedWindowEvent(gDisplay, gAskingWindow, SelectionNotify, &answer) != 0;
    };
    if (gIsSilent && MillisecCmp(MilliSecs(), gAskAgainMs) < 0 && !hasAnswered()) return false;
    const Atom question = XInternAtom(gDisplay, "LOCALES", 0);
    XConvertSelection(gDisplay, server, question, question, gAskingWindow, CurrentTime);
    const uint32_t start = MilliSecs();
    for (gIsSilent = false; !hasAnswered();) {
        const int32_t left = kMostMs - static_cast<int32_t>(MilliSecs() - start);
        gIsSilent = left <= 0;
        if (gIsSilent) break;
        XFlush(gDisplay);
        pollfd input = {DisplayFile(), POLLIN, 0};
        poll(&input, 1, left);
    }
    gAskAgainMs = MilliSecs() + kPauseMs;
    return !gIsSilent;
}

void ForgetInputMethodServer() {
    if (gAskingWindow) XDestroyWindow(gDisplay, gAskingWindow);
    gAskingWindow = 0;
    gIsSilent = false;
}
