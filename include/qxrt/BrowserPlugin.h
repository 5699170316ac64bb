/* Panels in windows of a browser, or of any other X11 program. The engine runs in its process.
 *
 *     char server[] = "lab7";
 *     BrowserWindow window = {0};
 *     window.window = (void*)0x2400001; // its number in X11
 *     window.width = window.height = 400;
 *     PluginInstance panel = {0};
 *     panel.browserWindow = &window;
 *     strcpy(panel.viName, "Pump.vi");
 *     panel.server = server;
 *     panel.port = 8000;
 *     panel.flags = kPluginMakesWindow | kPluginOwnsInstance;
 *     NPThreadFunc(&panel, 0);
 *     PostUserEvent((WindHandle)-2, kCreatePluginPanel, (uint64_t)&panel, 0, 0, 0, 0, 0, 0, -1, 0, 0, 0);
 *     NPThreadFunc(&panel, 1); // until the panel has been asked for
 *
 * Whenever the status or the error changes, the window gets an Expose event. The instance and the window's record stay
 * until the status is kPluginClosed. The panel closes with the window that it is in, or when its owner posts
 * kClosePluginPanel, also while it is still on its way. Then they stay until the instance's event is signalled.
 */
#ifndef QXRT_BROWSERPLUGIN_H
#define QXRT_BROWSERPLUGIN_H

#include "qxrt/Main.h"
#include "qxrt/Paths.h"
#include "qxrt/Strings.h"
#include "qxrt/Threads.h"

#ifdef __cplusplus
class FPAsyncRef;
extern "C" {
#else
typedef struct FPAsyncRef FPAsyncRef;
#endif

typedef struct {  /* as browsers describe the room for a panel */
    void* window; /* of X11 */
    int32_t x, y;
    uint32_t width, height;
    uint16_t clip[4];
    void* platform; /* not used */
    uint32_t kind;
} BrowserWindow;

enum PluginStatus { kPluginShows = 0, kPluginLoads = 2, kPluginClosed = 3 };
enum PluginFlags {
    kPluginMakesWindow = 1,   /* a child of the browser's, for the panel; else it takes that one */
    kPluginOwnsInstance = 4,  /* who has made it, not the engine */
    kPluginTakesControl = 8,  /* of the panel, as soon as it shows */
    kPluginRunsHere = 16,     /* a VI of this machine */
    kPluginLoadsFromPath = 32 /* and from no other place */
};
enum { kCreatePluginPanel = 38, kClosePluginPanel = 39 }; /* for PostUserEvent, with the instance */

typedef struct {
    BrowserWindow* browserWindow;
    ThEvent event;
    uint32_t status, error; /* NPGetRemotePanelErrorString has texts for it */
    char viName[256];
    char* errorText; /* why the server has ended the connection; null for none. It goes with kClosePluginPanel */
    Path localPath;
    uint32_t flags;
    char* server;
    uint32_t port;
    uint8_t reserved;
    unsigned long childWindow; /* these are the engine's */
    uint32_t isPanelShown;
    float progress; /* of its way here, in percent */
    uint32_t total; /* bytes */
    uint32_t loadsFromPath;
    void* context;
    uint64_t creatorValue;
    uint32_t* creatorPointer;
} PluginInstance;

/* 0 makes its event, 1 waits for it, 2 signals and 3 destroys it. Others: error 1. */
QX_EXPORT void NPThreadFunc(PluginInstance* instance, uint32_t operation);
QX_EXPORT void GetPluginCompatVers(uint32_t* engine, uint32_t* oldest); /* packed: 0x22308000 is 22.3; may be null */
/* At most 255 bytes and a NUL, and how many. */
QX_EXPORT int32_t NPGetRemotePanelErrorString(int32_t error, char* text);
/* Opens a VI of this machine on behalf of a server, if the user trusts that. 1: something is missing. */
QX_EXPORT MgErr PostCreateNewPluginClient(LStrHandle viName, LStrHandle server, uint32_t port, uint32_t flags,
                                          LStrHandle localPath);
QX_EXPORT void FPBrowserPluginDrawForPrinting(PluginInstance* instance); /* anew, before it returns */
QX_EXPORT void KillFPAsyncRef(FPAsyncRef* request);                      /* of panels elsewhere; who waited has gone */

#ifdef __cplusplus
}
#endif
#endif
