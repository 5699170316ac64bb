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

typedef struct {  /* the room for a panel as browsers describe it */
    void* window; /* the number of the X11 window */
    int32_t x, y;
    uint32_t width, height;
    uint16_t clip[4];
    void* platform; /* unused */
    uint32_t kind;
} BrowserWindow;

enum PluginStatus { kPluginShows = 0, kPluginLoads = 2, kPluginClosed = 3 };
enum PluginFlags {
    kPluginMakesWindow = 1,   /* shows the panel in a new child window; otherwise in the browser's own window */
    kPluginOwnsInstance = 4,  /* the instance belongs to its maker, not to the engine */
    kPluginTakesControl = 8,  /* takes control of the panel as soon as it is shown */
    kPluginRunsHere = 16,     /* the VI runs on this machine */
    kPluginLoadsFromPath = 32 /* loads the VI from its path, and searches nowhere else */
};
enum { kCreatePluginPanel = 38, kClosePluginPanel = 39 }; /* for PostUserEvent, with the instance */

typedef struct {
    BrowserWindow* browserWindow;
    ThEvent event;
    uint32_t status, error; /* NPGetRemotePanelErrorString gives the error's text */
    char viName[256];
    char* errorText; /* the server's reason for ending the connection, or null; released by kClosePluginPanel */
    Path localPath;
    uint32_t flags;
    char* server;
    uint32_t port;
    uint8_t reserved;
    unsigned long childWindow; /* this field and the following ones are for the engine */
    uint32_t isPanelShown;
    float progress; /* how much of the panel has arrived, in percent */
    uint32_t total; /* the size of the panel in bytes */
    uint32_t loadsFromPath;
    void* context;
    uint64_t creatorValue;
    uint32_t* creatorPointer;
} PluginInstance;

/* Handles the instance's event: operation 0 makes it, 1 waits for it, 2 signals it and 3 destroys it. Others set
 * error 1. */
QX_EXPORT void NPThreadFunc(PluginInstance* instance, uint32_t operation);
QX_EXPORT void GetPluginCompatVers(uint32_t* engine, uint32_t* oldest); /* packed: 0x22308000 is 22.3; may be null */
/* Copies the text of an error, at most 255 bytes and a NUL, and answers its length. */
QX_EXPORT int32_t NPGetRemotePanelErrorString(int32_t error, char* text);
/* Opens a VI of this machine for a server, if the user trusts that server. 1: an argument is missing. */
QX_EXPORT MgErr PostCreateNewPluginClient(LStrHandle viName, LStrHandle server, uint32_t port, uint32_t flags,
                                          LStrHandle localPath);
QX_EXPORT void FPBrowserPluginDrawForPrinting(PluginInstance* instance); /* draws the panel again before it returns */
/* Cancels a request for a remote panel, when nobody waits for it any more. */
QX_EXPORT void KillFPAsyncRef(FPAsyncRef* request);

#ifdef __cplusplus
}
#endif
#endif
