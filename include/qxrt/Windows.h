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
#define kCurrentWindow ((WindHandle)(intptr_t)-1)     /* the window on which is drawn now */
#define kApplicationWindow ((WindHandle)(intptr_t)-2) /* gets only events */
#define kEveryWindow ((WindHandle)(intptr_t)-3)       /* all visible windows; for WInvalRect and WUpdate */

/* The data of an event; they depend on its code. */
typedef struct { /* for the mouse and for keys */
    Point where, globalWhere;
    uint32_t modifiers;
    WindHandle target;  /* the window under the mouse */
    uint32_t character; /* for the mouse: 1 left, 2 right, 3 middle button */
    uint16_t virtualKey, scanCode;
    int32_t wheelAxis;
    float wheelDelta; /* 1 for a step away from the user, or with axis 1 to the right */
} InputEvent;
typedef struct {           /* when a window is resized, minimized or restored */
    uint32_t programmatic; /* 1: by the engine, not by the user */
    int32_t previousState;
    int32_t widthChange, heightChange;
    uint32_t maximized;
} SizeEvent;
typedef struct WEvent {
    int32_t what;
    uint32_t reserved;
    WindHandle window;
    int32_t nestLevel; /* the level of the call that posted it; -1 any */
    int32_t type;      /* 1 for events that the engine makes */
    union {
        uint64_t data[9]; /* for a call: the function, its four arguments, and what delays it */
        InputEvent input;
        SizeEvent size;
        Rect rect; /* the area to draw, in the window's coordinates */
        WindHandle other;
        int32_t timer;
    };
} WEvent;
typedef int32_t (*WindowProc)(WEvent* event, uint64_t refCon, struct Wind_t* window);

/* Makes a window; null after an error. r is global and without the frame. unused: any value. xWindow: a window of
 * another program that will contain this one, or 0. */
QX_EXPORT WindHandle WCreateEx(uint32_t style, ConstPStr title, WindowProc handler, const Rect* r, uint64_t unused,
                               uint32_t show, uint64_t refCon, unsigned long xWindow);
QX_EXPORT WindHandle WCreate(uint32_t style, ConstPStr title, WindowProc handler, const Rect* r, uint64_t unused,
                             uint32_t show, uint64_t refCon);
QX_EXPORT void WDestroy(WindHandle window); /* the memory is kept until the present event has been handled */

QX_EXPORT void WShow(WindHandle window); /* also activates the window */
QX_EXPORT void WShowEx(WindHandle window, uint32_t activate);
QX_EXPORT void WHide(WindHandle window);
QX_EXPORT void WBringToFront(WindHandle window); /* also shows the window */
QX_EXPORT void WActivate(WindHandle window, uint32_t on);
QX_EXPORT int32_t WIsVisible(WindHandle window);
QX_EXPORT int32_t WIsActive(WindHandle window);
QX_EXPORT int32_t WIsWindow(WindHandle window); /* whether the window still exists */
QX_EXPORT MgErr WSetStyle(WindHandle window, uint32_t style, int64_t parent, uint32_t keepVisible);
QX_EXPORT uint32_t WGetStyle(WindHandle window);
QX_EXPORT void WSetTitle(WindHandle window, ConstPStr title);
QX_EXPORT void WGetTitle(WindHandle window, PStr title); /* room for 256 bytes */
QX_EXPORT uint64_t WGetRefCon(WindHandle window);
QX_EXPORT void WSetRefCon(WindHandle window, uint64_t refCon);
QX_EXPORT WindowProc WGetHandler(WindHandle window);
QX_EXPORT void WSetHandler(WindHandle window, WindowProc handler);

/* The windows from front to back. */
QX_EXPORT WindHandle WFirstWindow(void);
QX_EXPORT WindHandle WNextWindow(WindHandle window);
QX_EXPORT WindHandle WActiveDocWind(uint64_t unused); /* may be null */

/* Drawing on a window happens between these two calls, which may be nested. Null draws nowhere. */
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
    uint16_t hasClip; /* 0: there was no clip */
} WClipSave;

/* The clip region of the current port, in its own coordinates. Null removes the clip. save gets the old one; it may
 * be null. */
QX_EXPORT void WSetClipRect(const Rect* r, WClipSave* save);
QX_EXPORT void WLimitClip(const Rect* r, WClipSave* save); /* keeps only the part within the present clip */
QX_EXPORT void WRestoreClip(const WClipSave* save);
QX_EXPORT void WGetClipRect(WClipSave* out);
QX_EXPORT void WSetClipRectQX(const Rect* r, WClipSave* save); /* this one and the next use the port's coordinates */
QX_EXPORT void WLimitClipRect(const Rect* r, WClipSave* save);

/* Windows draw when they get weWindDraw; the clip is then the area that needs drawing. */
QX_EXPORT void WInvalRect(WindHandle window, const Rect* r); /* null: the whole window */
QX_EXPORT void WUpdate(WindHandle window);                   /* draws invalid areas at once */
/* Whether a part of it needs drawing; in port coordinates. */
QX_EXPORT int32_t WNeedsDraw(const Rect* r);

QX_EXPORT void WGetRect(WindHandle window, Rect* out); /* the content, in the window's own coordinates */
QX_EXPORT void WGetOrigin(WindHandle window, Point* out);
QX_EXPORT void WSetOrigin(WindHandle window, Point origin);
QX_EXPORT void WGetContentRect(WindHandle window, Rect* out); /* in global coordinates */
QX_EXPORT void WGlobalToLocal(WindHandle window, Point* p);
QX_EXPORT void WLocalToGlobal(WindHandle window, Point* p);
/* Also moves the window. */
QX_EXPORT void WSize(WindHandle window, const Rect* global, uint32_t unused, uint32_t maximized);
QX_EXPORT void WMove(WindHandle window, int16_t h, int16_t v);
QX_EXPORT MgErr WSetMinMaxSize(WindHandle window, const Point* minimum, const Point* maximum); /* null: unchanged */

enum { kNormalWindow = 0, kHiddenWindow = 1, kMinimizedWindow = 2, kMaximizedWindow = 3 };
QX_EXPORT int32_t WGetWindowState(WindHandle window);
QX_EXPORT void WSetWindowState(WindHandle window, int32_t state, uint32_t activate);

/* The screen that contains a point or is nearest to it, or information about one of the screens, which count from 1.
 * Outputs may be null. */
QX_EXPORT void WGetScreenRect(Point p, Rect* out);
QX_EXPORT MgErr WGetScreenInfo(int16_t screen, Rect* r, int32_t* depth); /* 1: no such screen */
QX_EXPORT int32_t WScreenCount(void);
/* The space that a window manager needs around windows of this style, on each side. */
QX_EXPORT void WGetShellRect(uint32_t style, Rect* out);

QX_EXPORT WEvent gXLastMouseEvent; /* the last event of the mouse */

QX_EXPORT int32_t WSendEvent(WEvent* event); /* handles the event at once; answers what the window's handler answers */
QX_EXPORT int32_t WEventAvail(void);         /* whether anything waits for the main loop */
QX_EXPORT int32_t WIsAtRootLevel(void);      /* no loop runs inside another */

/* For code on the user-interface thread that has to wait: handles events and other work until WQuitNestedMainLoop is
 * called, or with wait 0 as long as there are events. takesEvents 0: doesn't handle the display's events. */
QX_EXPORT uint32_t WMainLoop(int32_t wait, int32_t takesEvents);
QX_EXPORT void WQuitNestedMainLoop(void);
/* Sets a function that is called each time before the display's events are read; there is one for the process. */
QX_EXPORT void WRegisterXDesktopEventHandler(void (*handler)(void));
QX_EXPORT void WUnregisterXDesktopEventHandler(void);

/* Tracking: code that handles a press of a mouse button can get the following events here until the button is
 * released. Other windows keep working. */
/* Modeless: in the window with the keyboard focus; 0: it counts as a nested loop. */
QX_EXPORT void WStartTrack(uint32_t modeless);
/* Gives the next event of the mouse or the keys; weMouseIdle after a time-out, and weAbortTrack when tracking must
 * end. timeoutMs -1: no limit. */
QX_EXPORT void WGetTrackEvent(WEvent* event, uint32_t timeoutMs);
QX_EXPORT void WAbortIfTracking(WindHandle window); /* ends tracking in this window */
QX_EXPORT void WEndTrack(void);

/* Timers. A timer fires once, as weTimer with its number. Starting a running timer changes nothing and answers 0.
 * Number -1 stands for any timer. Timers of the application window may be started on any thread. */
QX_EXPORT uint32_t WStartTimer(WindHandle window, uint32_t periodMs, int32_t timer);
QX_EXPORT uint32_t WKillTimer(WindHandle window, int32_t timer); /* 0: it wasn't running */

QX_EXPORT void WBeep(void);

/* Reads or changes a setting of the user interface. 8: programs show their windows; 9: tips are shown; 5: converts a
 * connection's number to its descriptor; 6: the number of the calling thread. */
QX_EXPORT MgErr GetManagerLong(uint32_t* value, uint32_t selector);

#endif
