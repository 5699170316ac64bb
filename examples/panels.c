/* Shows the panels of two VIs beside each other in a window of its own, below a line for text: panels VI VI */
#define _XOPEN_SOURCE 700 /* for realpath, also with -std=c11 */
#include <X11/Xlib.h>
#include <X11/Xutil.h>
#include <limits.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

#include "qxrt/Client.h"
#include "qxrt/Hosts.h"

enum { kLine = 40 }; /* the height of the line */

static MgErr ShowPanel(const QXHostFunctions* qx, const char* name, uint64_t window, uint32_t* vi, char* text) {
    char path[PATH_MAX];
    uint8_t waits = 0;
    void* const in[] = {NULL, &window};
    void* const run[] = {NULL, &waits};
    if (!realpath(name, path)) return snprintf(text, 256, "There is no file %s.", name), 7;
    MgErr err = qx->OpenVIRef(0, path, 0, 0, vi, NULL, NULL, text);
    if (!err) err = qx->InvokeVIMethod(*vi, kQXOpenPanelInWindow, 2, in, text);
    return err ? err : qx->InvokeVIMethod(*vi, kQXRunVI, 2, run, text);
}

/* Until the user closes the window. */
static void Work(Display* display, Window top, const Window* places, Atom closes) {
    char line[100] = "";
    for (XEvent event;;) {
        XNextEvent(display, &event);
        size_t length = strlen(line);
        char letter;
        if (event.type == ClientMessage && (Atom)event.xclient.data.l[0] == closes) return;
        /* A panel may have the keys. Not all window managers take them from it when something else is clicked. */
        if (event.type == ButtonPress) XSetInputFocus(display, top, RevertToParent, event.xbutton.time);
        if (event.type == KeyPress && XLookupString(&event.xkey, &letter, 1, NULL, NULL) == 1) {
            if (letter == '\b' && length) line[--length] = 0;
            if (letter >= ' ' && length + 1 < sizeof line) line[length++] = letter;
        }
        if (event.type == ConfigureNotify) {
            const int width = event.xconfigure.width / 2, height = event.xconfigure.height - kLine;
            for (int i = 0; i < 2 && width > 0 && height > 0; i++)
                XMoveResizeWindow(display, places[i], i * width, kLine, (unsigned)width, (unsigned)height);
        }
        XClearArea(display, top, 0, 0, 0, kLine, 0);
        XDrawString(display, top, DefaultGC(display, 0), 10, 25, line, (int)length);
    }
}

int main(int argc, char** argv) {
    const QXHostFunctions* const qx = GetCInterfaceFunctionTable();
    Display* const display = XOpenDisplay(NULL);
    QXClientRef client;
    uint32_t vis[2] = {0, 0};
    char text[256] = "";
    if (argc != 3 || !display) return fputs("usage: panels VI VI, on a display\n", stderr), 2;
    MgErr err = InitQXClient(&client, kGenericClient, NULL);
    if (err) return fprintf(stderr, "The engine did not start: error %d\n", err), 1;

    const Window top = XCreateSimpleWindow(display, DefaultRootWindow(display), 0, 0, 1200, 600, 0, 0, 0xDDDDDD);
    Atom closes = XInternAtom(display, "WM_DELETE_WINDOW", 0);
    Window places[2];
    XStoreName(display, top, "Two panels");
    XSetWMProtocols(display, top, &closes, 1);
    XSelectInput(display, top, KeyPressMask | ButtonPressMask | ExposureMask | StructureNotifyMask);
    for (int i = 0; i < 2; i++) {
        places[i] = XCreateSimpleWindow(display, top, i * 600, kLine, 600, 600 - kLine, 0, 0, 0xFFFFFF);
        XMapWindow(display, places[i]);
    }
    XMapWindow(display, top);
    XSync(display, 0); /* the engine has a connection of its own, and needs the windows */
    for (int i = 0; i < 2 && !err; i++) err = ShowPanel(qx, argv[1 + i], places[i], &vis[i], text);
    if (err) fprintf(stderr, "error %d: %s\n", err, text);
    if (!err) Work(display, top, places, closes);

    XDestroyWindow(display, top); /* closes the panels, too */
    XSync(display, 0);
    for (int i = 0; i < 2; i++)
        if (vis[i]) qx->CloseVIRef(&vis[i]);
    const MgErr stopped = UninitQXClient(client);
    XCloseDisplay(display);
    return err || stopped;
}
