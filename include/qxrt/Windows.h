/* Windows, for the user-interface thread only.
 *
 *     int32_t OnEvent(WEvent* event, uint64_t refCon, struct Wind_t* window) { return 0; } // drawing, keys, ...
 *     Rect r;
 *     DSetRect(&r, 100, 100, 400, 300);
 *     const WindHandle window = WCreate(0, (ConstPStr) "\4Pump", OnEvent, &r, 0, 1, 0);
 *
 * Where a function takes a window, it also takes one of the names below. A window has coordinates of its own: its first
 * pixel has those of its origin, which WSetOrigin changes to scroll. What is called global counts from the screen's
 * corner. */
#ifndef QXRT_WINDOWS_H
#define QXRT_WINDOWS_H

#include "qxrt/Rectangles.h"

struct Wind_t;
typedef struct Wind_t** WindHandle;
#define kCurrentWindow ((WindHandle)(intptr_t)-1)     /* that is drawn on now */
#define kApplicationWindow ((WindHandle)(intptr_t)-2) /* only gets events */
#define kEveryWindow ((WindHandle)(intptr_t)-3)       /* visible ones; for WInvalRect and WUpdate */

/* What an event says depends on its code. */
typedef struct { /* of the mouse and of keys */
    Point where, globalWhere;
    uint32_t modifiers;
    WindHandle target;  /* the window under the mouse */
    uint32_t character; /* of the mouse: 1 its left button, 2 the right one, 3 the middle one */
    uint16_t virtualKey, scanCode;
    int32_t wheelAxis;
    float wheelDelta; /* 1 for a step away from the user; with axis 1 to the right */
} InputEvent;
typedef struct {           /* of a new size, and of minimizing and restoring */
    uint32_t programmatic; /* the engine asked for it, not the user */
    int32_t previousState;
    int32_t widthChange, heightChange;
    uint32_t maximized;
} SizeEvent;
typedef struct WEvent {
    int32_t what;
    uint32_t reserved;
    WindHandle window;
    int32_t nestLevel; /* of the call at which it was posted; -1 any */
    int32_t type;      /* 1 for those that the engine makes */
    union {
        uint64_t data[9]; /* of a call: the function, its four arguments, and what defers it */
        InputEvent input;
        SizeEvent size;
        Rect rect; /* to be drawn, in the window's coordinates */
        WindHandle other;
        int32_t timer;
    };
} WEvent;
typedef int32_t (*WindowProc)(WEvent* event, uint64_t refCon, struct Wind_t* window);

/* Null when it cannot be had. The rectangle is global and without the frame. unused: anything. xWindow: one of somebody
 * else's to live in, or 0. */
QX_EXPORT WindHandle WCreateEx(uint32_t style, ConstPStr title, WindowProc handler, const Rect* r, uint64_t unused,
                               uint32_t show, uint64_t refCon, unsigned long xWindow);
QX_EXPORT WindHandle WCreate(uint32_t style, ConstPStr title, WindowProc handler, const Rect* r, uint64_t unused,
                             uint32_t show, uint64_t refCon);
QX_EXPORT void WDestroy(WindHandle window); /* its memory stays until the event that is being handled has ended */

QX_EXPORT void WShow(WindHandle window); /* and activates it */
QX_EXPORT void WShowEx(WindHandle window, uint32_t activate);
QX_EXPORT void WHide(WindHandle window);
QX_EXPORT void WBringToFront(WindHandle window); /* and shows it */
QX_EXPORT void WActivate(WindHandle window, uint32_t on);
QX_EXPORT int32_t WIsVisible(WindHandle window);
QX_EXPORT int32_t WIsActive(WindHandle window);
QX_EXPORT int32_t WIsWindow(WindHandle window); /* whether there still is such a one */
QX_EXPORT MgErr WSetStyle(WindHandle window, uint32_t style, int64_t parent, uint32_t keepVisible);
QX_EXPORT uint32_t WGetStyle(WindHandle window);
QX_EXPORT void WSetTitle(WindHandle window, ConstPStr title);
QX_EXPORT void WGetTitle(WindHandle window, PStr title); /* room for 256 bytes */
QX_EXPORT uint64_t WGetRefCon(WindHandle window);
QX_EXPORT void WSetRefCon(WindHandle window, uint64_t refCon);
QX_EXPORT WindowProc WGetHandler(WindHandle window);
QX_EXPORT void WSetHandler(WindHandle window, WindowProc handler);

/* From the front to the back. */
QX_EXPORT WindHandle WFirstWindow(void);
QX_EXPORT WindHandle WNextWindow(WindHandle window);
QX_EXPORT WindHandle WActiveDocWind(uint64_t unused); /* or null */

/* Everything that draws on a window does it between these two; they nest. Null: on nothing. */
typedef struct {
    WindHandle previous;
    Point origin;
    Rect clip;
    Point previousOrigin;
} WSetupSave;
QX_EXPORT void WSetup(WindHandle window, WSetupSave* save);
QX_EXPORT void WRestore(const WSetupSave* save);

typedef struct {
    Rect clip;
    uint16_t hasClip; /* 0: nothing was clipped */
} WClipSave;

/* The clip of what is drawn on now, in its own coordinates. A rectangle of null clips nothing. What was there before
 * goes to the save record, which may be null. */
QX_EXPORT void WSetClipRect(const Rect* r, WClipSave* save);
QX_EXPORT void WLimitClip(const Rect* r, WClipSave* save); /* to what lies in the present clip too */
QX_EXPORT void WRestoreClip(const WClipSave* save);
QX_EXPORT void WGetClipRect(WClipSave* out);
QX_EXPORT void WSetClipRectQX(const Rect* r, WClipSave* save); /* these two take the port's coordinates */
QX_EXPORT void WLimitClipRect(const Rect* r, WClipSave* save);

/* Windows draw when they get weWindDraw, clipped to what is out of date. */
QX_EXPORT void WInvalRect(WindHandle window, const Rect* r); /* null: all of it */
QX_EXPORT void WUpdate(WindHandle window);                   /* draws that now */
QX_EXPORT int32_t WNeedsDraw(const Rect* r);                 /* whether any of it is to be drawn; port coordinates */

QX_EXPORT void WGetRect(WindHandle window, Rect* out); /* its content, in its own coordinates */
QX_EXPORT void WGetOrigin(WindHandle window, Point* out);
QX_EXPORT void WSetOrigin(WindHandle window, Point origin);
QX_EXPORT void WGetContentRect(WindHandle window, Rect* out); /* global */
QX_EXPORT void WGlobalToLocal(WindHandle window, Point* p);
QX_EXPORT void WLocalToGlobal(WindHandle window, Point* p);
QX_EXPORT void WSize(WindHandle window, const Rect* global, uint32_t unused, uint32_t maximized); /* and moves it */
QX_EXPORT void WMove(WindHandle window, int16_t h, int16_t v);
QX_EXPORT MgErr WSetMinMaxSize(WindHandle window, const Point* minimum, const Point* maximum); /* null: as it is */

enum { kNormalWindow = 0, kHiddenWindow = 1, kMinimizedWindow = 2, kMaximizedWindow = 3 };
QX_EXPORT int32_t WGetWindowState(WindHandle window);
QX_EXPORT void WSetWindowState(WindHandle window, int32_t state, uint32_t activate);

/* The screen that holds a point, or all of them; null: only ask for the other. Screens count from 1. */
QX_EXPORT void WGetScreenRect(Point p, Rect* out);
QX_EXPORT MgErr WGetScreenInfo(int16_t screen, Rect* r, int32_t* depth); /* 1: there is none */
QX_EXPORT int32_t WScreenCount(void);
/* What a window manager puts around windows of this style, on each side. */
QX_EXPORT void WGetShellRect(uint32_t style, Rect* out);

QX_EXPORT WEvent gXLastMouseEvent; /* the last one of the mouse */

QX_EXPORT int32_t WSendEvent(WEvent* event); /* handles it at once; what its window's handler answers */
QX_EXPORT int32_t WEventAvail(void);         /* whether anything waits for the main loop */
QX_EXPORT int32_t WIsAtRootLevel(void);      /* no loop runs inside another */

/* For code on the user-interface thread that has to wait: serves windows and whatever else is to be done until
 * WQuitNestedMainLoop, or for wait 0 as long as there are events. Without the display's events it does the rest. */
QX_EXPORT uint32_t WMainLoop(int32_t wait, int32_t takesEvents);
QX_EXPORT void WQuitNestedMainLoop(void);
/* Called each time before the display's events are looked at; one for the process. */
QX_EXPORT void WRegisterXDesktopEventHandler(void (*handler)(void));
QX_EXPORT void WUnregisterXDesktopEventHandler(void);

/* Who handles a press of the mouse asks here for what comes next, until the button goes up; others live on meanwhile.
 */
QX_EXPORT void WStartTrack(uint32_t modeless); /* in the window that has the keys; 0: it counts as a loop in a loop */
/* The next of the mouse and the keys; weMouseIdle when the time is over, and weAbortTrack when tracking has to end. A
 * time of -1 has no end. */
QX_EXPORT void WGetTrackEvent(WEvent* event, uint32_t timeoutMs);
QX_EXPORT void WAbortIfTracking(WindHandle window); /* in this one */
QX_EXPORT void WEndTrack(void);

/* A timer fires once, as weTimer with its number. Starting one that runs already changes nothing and answers 0. Number
 * -1 stands for any. The application's timers may be started from every thread. */
QX_EXPORT uint32_t WStartTimer(WindHandle window, uint32_t periodMs, int32_t timer);
QX_EXPORT uint32_t WKillTimer(WindHandle window, int32_t timer); /* 0: it didn't run */

QX_EXPORT void WBeep(void);

/* Reads or changes one of the user interface's settings. 8: whether programs show their windows; 9: whether tips show;
 * 5: a connection's number becomes its descriptor; 6: the number of the calling thread. */
QX_EXPORT MgErr GetManagerLong(uint32_t* value, uint32_t selector);

#endif
