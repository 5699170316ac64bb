/* A program with a window of its own, in which a panel shows as in a page of a browser. Pages of servers that nobody
 * trusts get none, and their VIs don't even come into memory. */
#include <X11/Xlib.h>
#include <libgen.h>
#include <limits.h>
#include <stdio.h>
#include <sys/stat.h>

#include "check.h"
#include "display.h"
#include "qxrt/BrowserPlugin.h"
#include "qxrt/Client.h"
#include "qxrt/Main.h"

/* Main makes a home folder with the plugin's settings and a configuration, starts a display and
   the engine, and hands over to UseBrowser. That function takes one PluginInstance through a
   refusal, a panel that shows, its closing, a second panel, and the end of the page around it.
   Show and Close post an event with the instance between calls of NPThreadFunc, and the results
   are then read from the instance's fields. CountWindowsIn asks the X server itself whether the
   page has a window inside. */
static Display* gDisplay;

/* Counts direct children only. The server's list of them belongs to the caller and is freed here. */
static unsigned CountWindowsIn(Window page) {
    Window root, parent, *children = NULL;
    unsigned count = 0;
    XQueryTree(gDisplay, page, &root, &parent, &children, &count);
    XFree(children);
    return count;
}

/* The event carries the instance's address as a number, so the instance has to outlive the call;
   error and status are read from it afterwards. */
static void Show(PluginInstance* panel) { /* or hear why not */
    NPThreadFunc(panel, 0);
    PostUserEvent((WindHandle)-2, kCreatePluginPanel, (uint64_t)panel, 0, 0, 0, 0, 0, 0, -1, 0, 0, 0);
    NPThreadFunc(panel, 1);
    NPThreadFunc(panel, 3);
}

static void Close(PluginInstance* panel) { /* which is free after this */
    NPThreadFunc(panel, 0);
    PostUserEvent((WindHandle)-2, kClosePluginPanel, (uint64_t)panel, 0, 0, 0, 0, 0, 0, -1, 0, 0, 0);
    NPThreadFunc(panel, 1);
    NPThreadFunc(panel, 3);
}

static int UseBrowser(const char* vi) {
    char evil[] = "evil.example", lab[] = "LAB7";
    const Window page = XCreateSimpleWindow(gDisplay, DefaultRootWindow(gDisplay), 0, 0, 600, 400, 0, 0, 0);
    BrowserWindow window = {.window = (void*)page, .width = 600, .height = 400};
    PluginInstance panel = {.browserWindow = &window, .viName = "counter.vi", .server = evil};
    panel.flags = kPluginMakesWindow | kPluginOwnsInstance | kPluginRunsHere | kPluginLoadsFromPath;
    XMapWindow(gDisplay, page);
    /* Waits until the server has created the page, as a request from another connection could
       otherwise name a window that doesn't exist yet. */
    XSync(gDisplay, False);
    CHECK(!FTextToPath(vi, (int32_t)strlen(vi), &panel.localPath));

    Show(&panel);
    /* evil.example isn't among the TrustedServers that main writes, so error 43 is expected, and a
       page without a window. */
    CHECK(panel.error == 43 && panel.status == kPluginClosed && !CountWindowsIn(page));
    /* The settings say lab7 and the server is LAB7: the case of the letters must not matter. */
    panel.server = lab;
    /* Clears what the refusal left, so that the next checks see only the results of the second
       attempt. */
    panel.error = panel.status = 0;
    Show(&panel);
    CHECK(!panel.error && panel.status == kPluginShows && panel.isPanelShown);
    CHECK(CountWindowsIn(page) == 1);
    /* The command in PICTURE runs while the panel is on the page, before Close takes it away. */
    if (getenv("PICTURE")) system(getenv("PICTURE"));
    Close(&panel);
    CHECK(!CountWindowsIn(page) && !panel.childWindow && !panel.isPanelShown);
    panel.flags &= ~kPluginMakesWindow; /* which VIs of this machine have in any case */
    Show(&panel);
    CHECK(panel.status == kPluginShows && panel.childWindow && CountWindowsIn(page) == 1);

    /* This time the page goes without a call of Close, and the engine has to notice it by itself.
       The loop reads status as volatile, since it changes outside this function; if it never does,
       the alarm ends the process. */
    XDestroyWindow(gDisplay, page);
    XSync(gDisplay, False);
    while (*(volatile uint32_t*)&panel.status != kPluginClosed) usleep(1000);
    FDisposePath(panel.localPath);
    return 0;
}

int main(int count, char** words) {
    char vi[PATH_MAX], file[PATH_MAX], folder[PATH_MAX], home[] = "/tmp/qxrt-browser-XXXXXX", own[PATH_MAX];
    snprintf(folder, sizeof folder, "%s", words[0]);
    snprintf(file, sizeof file, "%s/../../examples/counter.vi", dirname(folder));
    if (!realpath(file, vi)) return perror(file), count;
    alarm(60); /* which ends it with another code */
    /* mkdtemp fills in the XXXXXX of home. HOME has to point there before the engine starts, so
       that it finds these settings and not those of the user. */
    CHECK(mkdtemp(home) && !setenv("HOME", home, 1));
    snprintf(own, sizeof own, "%s/zuldix", home);
    CHECK(!mkdir(own, 0755));
    strcat(own, "/Qarnix Data");
    CHECK(!mkdir(own, 0755));
    strcat(own, "/QXBrowserPlugin.ini");
    FILE* settings = fopen(own, "w");
    CHECK(settings);
    fputs("[QXRT]\nAllowBrowserToRunVIsLocally=True\nTrustedServers=\"other:lab7\"\n", settings);
    fclose(settings);
    snprintf(file, sizeof file, "%s/engine.conf", home);
    settings = fopen(file, "w");
    CHECK(settings);
    fputs("[QXRT]\nunattended=True\n", settings); /* nobody answers questions */
    fclose(settings);

    StartDisplay();
    gDisplay = XOpenDisplay(NULL);
    CHECK(gDisplay);
    QXClientRef client = NULL;
    CHECK(!InitQXClient2(&client, kGenericClient, NULL, file));
    const int failed = UseBrowser(vi);
    UninitQXClient(client);
    return failed;
}
