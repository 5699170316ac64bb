/* What a user does with examples/counter. In an application of its own he types where it goes on counting, presses its
 * button, and it ends. Where a host has called it, he closes its window, and the call ends. Where another VI calls it,
 * its panel shows the count, too. */
#include <X11/Xlib.h>
#include <X11/Xutil.h>
#include <X11/keysym.h>
#include <libgen.h>
#include <limits.h>
#include <pthread.h>
#include <stdio.h>

#include "display.h"
#include "qxrt/Hosts.h"
#include "qxrt/Main.h"

/* Main runs counter.vi in three ways: as an application, as a VI that a host calls with its panel,
   and as a VI that report.vi calls. In the first two a second thread plays the user: it waits for
   the panel's window and sends it X events, while the main thread is inside the call that runs the
   VI. Main sets gVI, gDisplay and qx before the first of these threads starts, and joins each
   thread before the next step. CountForReport has to come last, since it shortens gVI. */
enum { kIdle = 1, kRunning = 2, kAborted = 1039 };
enum { kPanelHeight = 250 }; /* above it the window has a bar with buttons */

static const QXHostFunctions* qx;
static char gVI[PATH_MAX];
static Display* gDisplay;

static Window WaitForPanel(void) {
    XEvent event;
    char* title = NULL;
    while (!title || !strstr(title, "counter")) {
        XFree(title);
        /* A title is dropped before the next event is read, so the one that ends the loop belongs
           to the window of the last event, which is returned. */
        title = NULL;
        XNextEvent(gDisplay, &event);
        if (event.type == MapNotify) XFetchName(gDisplay, event.xmap.window, &title);
    }
    XFree(title);
    return event.xmap.window;
}

/* The start window may have gone before its title is read. */
static int Forget(Display* display, XErrorEvent* error) {
    (void)display;
    (void)error;
    return 0;
}

/* The panel lies at the bottom of the window, so y is counted from 250 above the lower edge: in a
   window 300 high, y = 25 becomes 300 - 250 + 25 = 75. */
static void Click(Window window, int x, int y) { /* in the panel */
    XWindowAttributes its;
    XEvent event = {0};
    XGetWindowAttributes(gDisplay, window, &its);
    event.xbutton.window = window;
    event.xbutton.button = Button1;
    event.xbutton.x = x;
    event.xbutton.y = its.height - kPanelHeight + y;
    /* ButtonRelease is the number after ButtonPress, so the loop sends one of each. The state
       changes in between because a release reports the button as still held. */
    for (event.type = ButtonPress; event.type <= ButtonRelease; event.type++) {
        /* With an empty event mask the X server delivers the event to the client that created the
           window, whatever that client has selected. */
        XSendEvent(gDisplay, window, False, 0, &event);
        event.xbutton.state = Button1Mask;
    }
    XFlush(gDisplay);
}

static void Press(Window window, KeySym key) {
    XEvent event = {0};
    event.xkey.window = window;
    event.xkey.keycode = XKeysymToKeycode(gDisplay, key);
    for (event.type = KeyPress; event.type <= KeyRelease; event.type++) XSendEvent(gDisplay, window, False, 0, &event);
    XFlush(gDisplay);
}

/* Sends the message with which a window manager asks a window to close, so the program can act on
   it, unlike XDestroyWindow. */
static void Close(Window window) {
    XEvent event = {0};
    event.xclient.type = ClientMessage;
    event.xclient.window = window;
    event.xclient.message_type = XInternAtom(gDisplay, "WM_PROTOCOLS", False);
    event.xclient.format = 32;
    event.xclient.data.l[0] = (long)XInternAtom(gDisplay, "WM_DELETE_WINDOW", False);
    XSendEvent(gDisplay, window, False, 0, &event);
    XFlush(gDisplay);
}

/* A failed query leaves 0, which is none of the states above, so loops that wait for a state just
   go on. */
static uint32_t StateOf(uint32_t vi) {
    uint32_t state = 0;
    qx->GetVIProperty(vi, kQXVIState, &state, NULL);
    return state;
}

/* Gives -1 if the control can't be read or its value isn't 4 bytes long, so the loop that waits
   for 7000 goes on then, too. */
static int32_t Count(uint32_t vi) { /* as its panel shows it */
    LStrHandle name = NULL, flat = NULL;
    void* const values[] = {&flat, &name};
    int32_t count = -1;
    qx->LStrFromPtr(&name, 5, "Count");
    if (!qx->InvokeVIMethod(vi, kQXGetControl, 2, values, NULL) && flat && (*flat)->cnt == 4) {
        const uint8_t* const bytes = (*flat)->str; /* the highest first */
        /* The bytes 0, 0, 0x1B, 0x58 give 0x1B58 = 7000. */
        count = (int32_t)((uint32_t)bytes[0] << 24 | bytes[1] << 16 | bytes[2] << 8 | bytes[3]);
    }
    qx->DSDisposeHandle((UHandle)name);
    qx->DSDisposeHandle((UHandle)flat);
    return count;
}

static void* UseApplication(void* unused) {
    const Window window = WaitForPanel();
    uint32_t vi = 0;
    while (qx->OpenVIRef(0, gVI, 0, 0, &vi, NULL, NULL, NULL) || StateOf(vi) != kRunning) usleep(1000);
    Click(window, 220, 25);
    /* The keysyms of digits equal their ASCII codes, so the characters can be used as they are. */
    for (const char* digit = "7000"; *digit; digit++) Press(window, (KeySym)*digit);
    Press(window, XK_KP_Enter);
    while (Count(vi) < 7000) usleep(1000);
    /* The count has reached 7000 by now, which shows that the typed number was taken over before
       the button is pressed. */
    Click(window, 365, 25);
    while (StateOf(vi) != kIdle) usleep(1000);
    qx->CloseVIRef(&vi);
    WQuit();
    return unused;
}

static void* CloseItsWindow(void* unused) {
    Close(WaitForPanel());
    return unused;
}

/* Each step runs only if those before it succeeded. The results of the two closing calls are
   dropped, so that main sees the error of the call itself, which has to be kAborted. */
static MgErr CallWithPanel(void) {
    QXClientRef client = NULL;
    QXHostParameter* values;
    QXHostType pane;
    uint32_t vi = 0;
    MgErr err = qx->InitQXClient(&client, kGenericClient, NULL);
    if (!err) err = qx->OpenVIRef(0, gVI, 0, 0, &vi, &values, &pane, NULL);
    if (!err) err = qx->CallVI(vi, kQXCallShowsPanel, NULL, NULL);
    qx->CloseVIRef(&vi);
    qx->UninitQXClient(client);
    return err;
}

static int32_t CountForReport(void) { /* which lets it count to ten */
    char file[PATH_MAX + 12], text[256] = "";
    QXClientRef client = NULL;
    QXHostParameter* values;
    QXHostType pane;
    uint32_t counter = 0, report = 0;
    /* dirname cuts gVI itself down to its folder, so no step after this one can open counter.vi by
       that path. */
    snprintf(file, sizeof file, "%s/report.vi", dirname(gVI));
    MgErr err = qx->InitQXClient(&client, kGenericClient, NULL);
    if (!err) err = qx->OpenVIRef(0, file, 0, 0, &report, &values, &pane, text);
    /* This reference is opened by name alone once report.vi is open, and held until after the
       call, so that the panel's count can still be read then. */
    if (!err) err = qx->OpenVIRefByName(0, "counter.vi", 0, 0, &counter, NULL, NULL, text);
    if (!err) err = qx->CallVI(report, 0, NULL, text);
    if (err) printf("report.vi: %d %s\n", err, text);
    const int32_t count = Count(counter);
    qx->CloseVIRef(&counter);
    qx->CloseVIRef(&report);
    qx->UninitQXClient(client);
    return count;
}

int main(int count, char** words) {
    pthread_t user;
    char *own[] = {words[0], gVI}, file[PATH_MAX], folder[PATH_MAX];
    /* dirname may change its argument, and words[0] is needed again for QXRTMain, so it works on a
       copy. */
    snprintf(folder, sizeof folder, "%s", words[0]);
    snprintf(file, sizeof file, "%s/../../examples/counter.vi", dirname(folder));
    if (!realpath(file, gVI)) return perror(file), count;
    alarm(60); /* which ends it with another code */
    StartDisplay();
    gDisplay = XOpenDisplay(NULL);
    if (!gDisplay) return puts("no display"), 1;
    /* Xlib's default handler would end the process at the first error. */
    XSetErrorHandler(Forget);
    /* The root window reports MapNotify for its children only after this, so it comes before any
       panel can open. */
    XSelectInput(gDisplay, DefaultRootWindow(gDisplay), SubstructureNotifyMask);
    qx = GetCInterfaceFunctionTable();

    /* The user has to exist before QXRTMain, which keeps this thread until the application ends. */
    if (pthread_create(&user, NULL, UseApplication, NULL)) return 1;
    const int32_t ended = QXRTMain(words[0], 2, own);
    pthread_join(user, NULL);
    if (ended) return printf("the application ends with %d\n", ended), 1;

    if (pthread_create(&user, NULL, CloseItsWindow, NULL)) return 1;
    const MgErr err = CallWithPanel();
    pthread_join(user, NULL);
    if (err != kAborted) return printf("the call without a window ends with %d\n", err), 1;

    const int32_t shown = CountForReport();
    if (shown != 10) return printf("the called panel shows %d\n", shown), 1;
    return 0;
}
