/*
 * Opens and closes the engine's one connection to the X server and records what the rest of the
 * drawing code needs: the visual's layout and the pixmap depths on offer. WOpenDisplay reads the
 * command line, connects, installs the handlers for a lost server and then examines the visual; if
 * that fails, WCloseDisplay undoes it all. When the server goes away later, the main loop is told
 * to quit, while gDisplay stays set until it is closed.
 */
#include "windows/Display.h"

#include <bit>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <optional>
#include <vector>

#include "QXManager/Alert.h"
#include "QXManager/ColorPixels.h"
#include "mgcore/BlockedSignal.h"
#include "mgcore/CommandLine.h"
#include "mgcore/DebugStream.h"
#include "mgcore/Settings.h"
#include "windows/MainLoop.h"
#include "windows/X11.h"

_XDisplay* gDisplay;
VisualFormat gVisualFormat;

namespace {

std::vector<int32_t> gPixmapDepths;
bool gServerIsGone;

// The handler for other connections. For the engine's connection, it would end the process.
XIOErrorHandler gOtherHandler;
int HandleIOError(Display* display) {
    // Returning lets the X library go on to the display's exit handler, which is HandleLostServer
    // for the engine's connection.
    return display == gDisplay || !gOtherHandler ? 0 : gOtherHandler(display);
}
void HandleLostServer(Display* display, void*) {  // called again and again by the X library
    // Requests are dropped at each call, but the report and the quitting happen once for each
    // connection.
    DropRequests(display);
    if (gServerIsGone) return;
    gServerIsGone = true;
    DbgMsg(kDWarn) << "The X server has gone away.";
    std::fputs("The X server has gone away.\n", stderr);
    QuitMainLoop(1);
}

struct Options {
    const char* display = nullptr;
    unsigned long visual = 0;  // 0: the screen's default
};

Options ReadOptions() {
    Options options;
    int32_t count = 0;
    char** words = nullptr;
    GetAppArgs(&count, &words);
    // An option in last place has no value and is ignored. The value is skipped as well, so it is
    // never taken for an option itself.
    for (int32_t i = 1; i + 1 < count; i++) {
        if (!strcmp(words[i], "-display")) {
            options.display = words[++i];
            setenv("DISPLAY", options.display, 1);
        } else if (!strcmp(words[i], "-visual")) {
            // Base 0 accepts 0x21 as well as 33. Text that isn't a number gives 0, and so the
            // default visual.
            options.visual = strtoul(words[++i], nullptr, 0);
        }
    }
    return options;
}

bool FindVisual(unsigned long wanted, XVisualInfo* found) {
    const int screen = DefaultScreen(gDisplay);
    XVisualInfo sought = {};
    sought.screen = screen;
    int count = 0;
    XVisualInfo* visuals = XGetVisualInfo(gDisplay, VisualScreenMask, &sought, &count);
    const auto find = [&](unsigned long id) {
        for (int i = 0; i < count; i++) {
            if (visuals[i].visualid != id) continue;
            *found = visuals[i];
            return true;
        }
        return false;
    };
    bool ok = wanted && find(wanted);
    if (!ok) {
        if (wanted) fprintf(stderr, "Unable to find visual ID 0x%lx; using default\n", wanted);
        ok = find(XVisualIDFromVisual(DefaultVisual(gDisplay, screen)));
    }
    if (visuals) XFree(visuals);
    if (!ok) DbgMsg(kDWarn) << "WOpenDisplay: no visual";
    return ok;
}

void Alert(const char* text) {
    // The first byte holds the length, so the text may have at most 255 bytes.
    uint8_t words[256];
    words[0] = static_cast<uint8_t>(strlen(text));
    memcpy(words + 1, text, words[0]);
    WAlert(words, 0);
}

bool ReadPixmapFormats() {
    int depthCount = 0, formatCount = 0;
    int* depths = XListDepths(gDisplay, DefaultScreen(gDisplay), &depthCount);
    XPixmapFormatValues* formats = XListPixmapFormats(gDisplay, &formatCount);
    gPixmapDepths.clear();
    for (int i = 0; i < formatCount; i++) {
        // If the server lists no depths for the screen, every format's depth is accepted.
        bool offered = !depths;
        for (int j = 0; j < depthCount; j++) offered |= depths[j] == formats[i].depth;
        if (offered) gPixmapDepths.push_back(formats[i].depth);
        if (formats[i].depth == gVisualFormat.depth) gVisualFormat.bitsPerPixel = formats[i].bits_per_pixel;
    }
    if (depths) XFree(depths);
    if (formats) XFree(formats);
    if (gPixmapDepths.empty()) DbgMsg(kDWarn) << "WOpenDisplay: no pixmap format";
    return !gPixmapDepths.empty();
}

bool ReadVisual(const XVisualInfo& visual) {
    gVisualFormat = {};
    gVisualFormat.id = static_cast<uint32_t>(visual.visualid);
    // The depth must be known before the formats are read, as it selects the bits per pixel.
    gVisualFormat.depth = visual.depth;
    if (!ReadPixmapFormats()) return false;
    switch (visual.depth) {
        case 1:
        case 8:
            return true;
        case 15:
        case 16: {
            const unsigned long masks[] = {visual.red_mask, visual.green_mask, visual.blue_mask};
            for (int i = 0; i < 3; i++)
                WComputeColorShift(static_cast<uint32_t>(masks[i]), &gVisualFormat.channels[i].lost,
                                   &gVisualFormat.channels[i].shift);
            return true;
        }
        case 24:
        case 32:
            // Just two layouts pass: red, green, blue as 0xFF0000, 0xFF00, 0xFF, or the same with
            // red and blue exchanged.
            gVisualFormat.redLow = visual.red_mask == 0xFF;
            if (visual.green_mask != 0xFF00 || visual.red_mask != (gVisualFormat.redLow ? 0xFF : 0xFF0000) ||
                visual.blue_mask != (gVisualFormat.redLow ? 0xFF0000 : 0xFF)) {
                Alert("Qarnix does not support this X Visual color mask.");
                return false;
            }
            if (gVisualFormat.bitsPerPixel == 24 || gVisualFormat.bitsPerPixel == 32) return true;
            DbgMsg(kDWarn) << "WOpenDisplay: " << gVisualFormat.bitsPerPixel << " bits per pixel";
            return false;
        default:
            Alert("Qarnix does not support the current display depth.");
            return false;
    }
}

// Exists while the display is open, as writing to a connection whose server has gone raises
// SIGPIPE.
std::optional<HarmlessBrokenPipes> gBrokenPipes;

}  // namespace

bool IsDisplayNamed() {
    return *XDisplayName(ReadOptions().display);
}
int32_t WOpenDisplay() {
    if (gDisplay) return 0;
    const Options options = ReadOptions();
    // This has to come before the connection is opened.
    if (GetSetting("EnableXThreads")) XInitThreads();
    gDisplay = XOpenDisplay(options.display);
    if (!gDisplay) {
        const char* const name = XDisplayName(options.display);  // the name that was tried
        // Only a missing name is passed over in silence; a named display that can't be opened is
        // reported even when unattended.
        if (!*name && GetSetting("unattended")) return 1;        // nobody looks for panels
        char text[200] = "Panels are not shown, as DISPLAY names no display.";
        if (*name)
            snprintf(text, sizeof text, "Panels are not shown, as the display \"%.99s\" cannot be opened.", name);
        Alert(text);
        return 1;
    }
    gServerIsGone = false;
    gBrokenPipes.emplace();
    gOtherHandler = XSetIOErrorHandler(HandleIOError);
    XSetIOErrorExitHandler(gDisplay, HandleLostServer, nullptr);
    XVisualInfo visual;
    if (FindVisual(options.visual, &visual) && ReadVisual(visual)) {
        DInitColormap();
        return 0;
    }
    WCloseDisplay();
    return 1;
}

void WCloseDisplay() {
    if (gDisplay) {
        // The handlers are still in place here, because closing talks to the server and may find
        // it gone. HandleIOError also needs gDisplay unchanged to recognise the connection.
        XCloseDisplay(gDisplay);
        XSetIOErrorHandler(gOtherHandler);
        gBrokenPipes.reset();
    }
    gDisplay = nullptr;
    gVisualFormat = {};
    gPixmapDepths.clear();
}

int DisplayFile() {
    // A lost connection gives -1 as well, although gDisplay is still set.
    return gDisplay && !gServerIsGone ? ConnectionNumber(gDisplay) : -1;
}
size_t MostRequestBytes() {
    constexpr long kHeadWords = 16;  // the longest head of a request
    if (!gDisplay) return 0;
    const long extended = XExtendedMaxRequestSize(gDisplay);
    // Both limits are in words of 4 bytes, and the extended one is 0 when the server lacks big
    // requests. A limit of 65535 words gives 4 * (65535 - 16) = 262076 bytes.
    return 4 * static_cast<size_t>((extended ? extended : XMaxRequestSize(gDisplay)) - kHeadWords);
}

bool WHasPixmapDepth(int32_t depth) {
    for (int32_t offered : gPixmapDepths)
        if (offered == depth) return true;
    return false;
}

void WComputeColorShift(uint32_t mask, int32_t* lost, int32_t* shift) {
    *shift = std::countr_zero(mask);
    // For the green mask 0x07E0, shift is 5 and width 11 - 5 = 6, so 2 of 8 bits are lost. For the
    // red mask 0xF800, shift is 11 and width 5, so 3 are lost. Other widths get 2, too, and are
    // logged.
    const int32_t width = mask ? std::bit_width(mask) - *shift : 0;
    *lost = width == 5 ? 3 : 2;
    if (width != 5 && width != 6) DbgMsg(kDWarn) << "shift= " << *shift << ", divisor= " << *lost;
}
