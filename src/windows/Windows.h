// Windows and their records, for the UI thread only; what external code may call stands in the public header.
//
// A window has its own coordinates: its first pixel has those of its origin. X counts from that pixel, and the screen
// from the global position.
#pragma once
#include "mgcore/MgTypes.h"
#include "qxrt/Drawing.h"
#include "qxrt/Windows.h"

struct _XIC;

enum WindowStyle : uint32_t {
    kModalStyle = 0x1,
    kFloaterStyle = 0x2,
    kDecoratedStyle = 0x4,  // a floater without it has no frame
    kCloseBoxStyle = 0x8,
    kResizableStyle = 0x10,
    kMinimizableStyle = 0x20,
    kOnTopStyle = 0x80,
    kFloatingDocumentStyle = 0x200,  // of floaters, as the next
    kAttachedFloaterStyle = 0x400,   // stays on top of its document
    kFrontModalStyle = 0x1000,       // in front of the other modal ones
    kEventHandlerStyle = 0x2000,     // has no X window and only gets events
    kOffscreenStyle = 0x4000,        // for printing: drawn on though it is never on the screen; has no X window
    kRootStyle = 0x8000,
    kKeepParentStyle = 0x10000,
    kRenderStyle = 0x1000000,  // on a visual for OpenGL
};
constexpr uint32_t kTipStyle = kFloaterStyle | kOnTopStyle;  // of strips of text

enum WindowFlags : uint32_t {
    kMaximizing = 0x4,  // it was so when it was hidden, and the window manager has not answered yet
    kRestyling = 0x8,
    kMinimizing = 0x10,  // or restoring it: the engine asked for it, and has no answer yet
    kDisabled = 0x20,
    kStyleUpdate = 0x40,  // asked for, before the next drawing
    kOtherStyleUpdate = 0x80,
    kDestroying = 0x100,  // WDestroy has begun; its handler may ask for it again
    kKept = 0x200,        // it is gone, but its record is in use
};

struct Wind_t {
    uint32_t visible;
    uint32_t showPending;
    uint32_t disposing;
    uint32_t deferState;
    uint32_t active;
    int16_t depth;
    int16_t setupDepth;
    WindowProc handler;
    void* dropTarget;
    Rect contentRect;  // its top left is the origin
    Rect normalRect;   // on the screen, when it is not maximized
    Point portOrigin;  // while something else is drawn on in its place
    int32_t cursor;
    WindHandle next;  // the one behind
    WindHandle nextModal;
    uint32_t style;
    uint64_t refCon;
    unsigned long xWindow;  // 0: none
    Region visibleRegion;   // the content within the clip rectangle; in its own coordinates, as the next
    Region idleRegion;
    uint32_t idleFlag;
    Point globalPosition;
    int32_t ownPort;       // an image; 0: it is drawn on through the shared one
    Region drawingRegion;  // what is being updated; in X coordinates, as the others
    Region clipRegion;
    Region updateClip;     // what the two have in common, during an update
    Region updateRegion;   // waits for an update
    uint32_t assimilated;  // the X window is somebody else's
    _XIC* inputContext;
    uint32_t minimized;
    uint32_t maximized;
    uint32_t mappedOnce;
    Rect clipRect;
    uint32_t hasClip;
    Point minimumSize;
    Point maximumSize;
    uint32_t collectsInvalidations;
    Rect collectedRect;
    uint32_t windowState;
    uint32_t flags;
    uint32_t holds;  // scopes that keep its record
};

extern WindHandle gCurWind;  // whose port is current; ISetGPort sets it

// Opens the display, with all that drawing and windows need, unless that has happened. Making a window does this;
// whoever measures texts or screens before that calls it first. False: there is no display, which the user was told.
bool WStartUserInterface();

// The bracket of WSetup and WRestore, which an exception closes too.
class WSetupScope {
public:
    explicit WSetupScope(WindHandle window) { WSetup(window, &m_save); }
    ~WSetupScope() { WRestore(&m_save); }
    WSetupScope(const WSetupScope&) = delete;
    WSetupScope& operator=(const WSetupScope&) = delete;

private:
    WSetupSave m_save;
};

// Keeps a window's record while handlers run, for they may destroy the window. Whoever needs the window afterwards asks
// whether it is gone.
class HeldWindow {
public:
    explicit HeldWindow(WindHandle window) : m_window(window) {  // or null, but no name
        if (m_window) (*m_window)->holds++;
    }
    HeldWindow(HeldWindow&& other) noexcept : m_window(other.m_window) { other.m_window = nullptr; }
    ~HeldWindow();
    HeldWindow(const HeldWindow&) = delete;
    HeldWindow& operator=(const HeldWindow&) = delete;
    bool IsGone() const { return !m_window || (*m_window)->disposing; }
    WindHandle Get() const { return m_window; }

private:
    WindHandle m_window;
};

// The window that a name stands for; null for null, or the application's window after reporting it.
WindHandle WRealWind(WindHandle window, bool complain = false);

int32_t WGetDepth(WindHandle window);  // null: of the screen
unsigned long WGetXWindow(WindHandle window);
bool WIsAssimilated(WindHandle window);
void WSetEnabled(WindHandle window, bool on);
WindHandle WFindWindowForXWindow(unsigned long xWindow);
WindHandle WFirstDocWindow();  // which floaters are not
WindHandle WWindowInFront(WindHandle window, bool visibleOnly);
WindHandle WWindowBehind(WindHandle window, bool visibleOnly);
bool WGetFrontModal(WindHandle* out);  // whether a modal window shows; out may be null
int32_t WSetCursorAll(
    int32_t cursor);                 // an image over every window, in place of its own; 0: no longer. The previous one
void WForgetCursor(int32_t cursor);  // it goes: windows that have it get the arrow
constexpr uint32_t kDoubleClickTime = 500;  // ms

// Input that came before a window was deferred waits elsewhere; state 2 drops keys and clicks.
MgErr WSetDeferState(WindHandle window, uint32_t state);
bool WGetDeferState(WindHandle window);

WindHandle WGetFocusWindow();       // that gets the keys; or null
void WSetFocus(WindHandle window);  // null: none
void WSendCloseBox(WindHandle window);

Rect WRectToPort(WindHandle window, const Rect* r);  // null: of X
Rect WRectFromPort(WindHandle window, const Rect* r);
Point WPtToPort(WindHandle window, const Point* p);
void WSetPortOriginRect(WindHandle window, Point origin);  // the record's portOrigin
void WUpdateVisibleRegion(WindHandle window);              // from its content and clip rectangles
void WSetClipRgn(Region region);                           // in the window's coordinates; for window ports

// While this is on, what is invalidated only makes one rectangle grow, which is invalidated at the end.
void WCollectInvals(WindHandle window, bool on);
void WStyleUpdate(WindHandle window, bool request);  // before its next drawing it gets weHeapUpdateWindowStyle
bool WUpdateAll();                                   // false: nothing was out of date
// Shows the user where something is: flashes the rectangle, which closes in on it unless it has more pixels than that.
void WFlashRect(WindHandle window, const Rect* r, uint32_t color, int32_t areaLimit);
// Whether the mouse has to move into the region, or out of it, before its moves wake anybody.
void WSetIdleRgn(WindHandle window, Region region, uint32_t into);

// The place on the screen that a window has when it is not maximized.
void WGetNormalRect(WindHandle window, Rect* out);
void WSetNormalRect(WindHandle window, const Rect* r);
bool WIsMaximized(WindHandle window);
bool WIsMinimized(WindHandle window);
void WSetMaximized(WindHandle window, bool on);
void WSetMinimized(WindHandle window, bool on);

int32_t WRootLevelDepth();  // how many loops run inside each other

// Screens count from 1. 1: there is none.
MgErr WScreenIndexOfPoint(Point p, int16_t* screen);
MgErr WScreenIndexOfWindow(WindHandle window, int16_t* screen);
void WGetScreenResolution(Point* out);             // dots per inch
bool WGetFrameRect(WindHandle window, Rect* out);  // on the screen, with what the window manager puts around it

// Where a window of a new size belongs that is to keep its place: panels near the far edges of the screen grow towards
// the near ones. 0: it lies against the far edge.
void WEdgeAnchors(uint32_t* vertical, uint32_t* horizontal, WindHandle window);
void WAnchoredGlobalPoint(Point* out, uint32_t vertical, uint32_t horizontal, WindHandle window, Point size);

// Around dialogs that other code runs.
void WNativeDialogSetup();
void WNativeDialogRestore();

// Within the window of another program: one for the engine, which shows; 0 when the other one has gone.
unsigned long WCreateChildWindow(unsigned long xParent, uint32_t width, uint32_t height);
void WDestroyChildWindow(unsigned long xWindow);
void WTellToRedraw(unsigned long xWindow, uint32_t width, uint32_t height);  // its program, whatever it last drew

// Of somebody else, for which the next modal windows are made.
void WSetParentWindowForDialogs(unsigned long xWindow);
void WUnsetParentWindowForDialogs(unsigned long xWindow);  // unless another one was set since
