// Windows and their records, for the UI thread. The public header has the functions for external code.
//
// A window's own coordinates begin at its origin: that is the place of its first pixel. X's coordinates count from that
// pixel, and the window's globalPosition is its place on the screen.
#pragma once
#include "mgcore/MgTypes.h"
#include "qxrt/Drawing.h"
#include "qxrt/Windows.h"

struct _XIC;

enum WindowStyle : uint32_t {
    kModalStyle = 0x1,
    kFloaterStyle = 0x2,
    kDecoratedStyle = 0x4,  // a floater without this has no frame
    kCloseBoxStyle = 0x8,
    kResizableStyle = 0x10,
    kMinimizableStyle = 0x20,
    kOnTopStyle = 0x80,
    kFloatingDocumentStyle = 0x200,  // for floaters, as the next
    kAttachedFloaterStyle = 0x400,   // stays on top of its document
    kFrontModalStyle = 0x1000,       // stays in front of other modal windows
    kEventHandlerStyle = 0x2000,     // has no X window and only gets events
    kOffscreenStyle = 0x4000,        // for printing: can be drawn on, but is never visible, and has no X window
    kRootStyle = 0x8000,
    kKeepParentStyle = 0x10000,
    kRenderStyle = 0x1000000,  // has a visual for OpenGL
};
constexpr uint32_t kTipStyle = kFloaterStyle | kOnTopStyle;  // for tips

enum WindowFlags : uint32_t {
    // The window is to be maximized, as it was before it was hidden; the window manager has not answered yet.
    kMaximizing = 0x4,
    kRestyling = 0x8,  // WSetStyle gives it another X window
    // The engine has minimized or restored it, and the window manager has not answered yet.
    kMinimizing = 0x10,
    kDisabled = 0x20,
    kStyleUpdate = 0x40,  // a new style is to be set before the next drawing
    kOtherStyleUpdate = 0x80,
    kDestroying = 0x100,  // WDestroy has begun; the handler may call it again
    kKept = 0x200,        // the window is destroyed, but its record is in use
};

// The way of a window. The engine or the user asks for each step; X events tell whether and when the window manager has
// taken it.
//
//                                    visible  hasAppeared  minimized
//     hidden, or just made <---+        0          0           0
//       | MapWindow            |
//     appearing ---------------+        1          0           0       the window manager may still move it
//       | HandleMapping        | HideWindow
//     shown -------------------+        1          1           0       visible: 0 while another workspace shows
//       | ^ WSetMinimized,     |
//       v | HandleState        |
//     minimized ---------------+        0          1           1       visible: 1 without a window manager
//
// WSetMinimized also takes the first two there. A window that shows can be maximized, too, and stays so while it is
// minimized. HideWindow clears `maximized`, but not `shownState`, by which MapWindow maximizes it again.
struct Wind_t {
    uint32_t visible;      // written by WSetVisibleState alone, which tells the handler
    uint32_t showPending;  // hidden, but to be shown together with the other floaters: see WShowFloaters
    uint32_t disposing;    // destroyed: gets no more events
    uint32_t deferState;   // see WSetDeferState
    uint32_t active;
    int16_t depth;
    int16_t setupDepth;
    WindowProc handler;
    void* dropTarget;
    Rect contentRect;  // its top left corner is the origin
    Rect normalRect;   // the place on the screen when it isn't maximized
    Point portOrigin;  // the origin while another image is drawn on in its place
    int32_t cursor;
    WindHandle next;  // the window behind this one
    WindHandle nextModal;
    uint32_t style;
    uint64_t refCon;
    unsigned long xWindow;  // 0: it has no X window
    // The content within the clip rectangle, in the window's own coordinates, as the next one.
    Region visibleRegion;
    Region idleRegion;
    uint32_t idleFlag;
    Point globalPosition;
    int32_t ownPort;       // an image of its own to draw on; 0: uses the shared one
    Region drawingRegion;  // the area that is being drawn; in X coordinates, as the next three
    Region clipRegion;
    Region updateClip;     // the common area of these two, during an update
    Region updateRegion;   // the area that waits to be drawn
    uint32_t assimilated;  // the X window belongs to another program
    _XIC* inputContext;
    uint32_t minimized;    // set when the engine asks for it, before the window manager answers
    uint32_t maximized;    // as the window manager tells; where it doesn't, as ChangeMaximized and GuessMaximized find
    uint32_t hasAppeared;  // HandleMapping sets it, and raises the window; who has set it before prevents that
    Rect clipRect;
    uint32_t hasClip;
    Point minimumSize;
    Point maximumSize;
    uint32_t collectsInvalidations;
    Rect collectedRect;
    uint32_t shownState;  // kNormalWindow, kMaximizedWindow: how it shows, or is to show again
    uint32_t flags;
    uint32_t holds;  // the number of scopes that keep the record
};

extern WindHandle gCurWind;  // the window whose port is current; set by ISetGPort

// Opens the display and starts everything for drawing and windows, unless that was done before. Making a window calls
// it; call it before measuring texts or screens without a window. False: there is no display, and the user has been
// told.
bool WStartUserInterface();

// Calls WSetup, and WRestore at the end of the scope.
class WSetupScope {
public:
    explicit WSetupScope(WindHandle window) { WSetup(window, &m_save); }
    ~WSetupScope() { WRestore(&m_save); }
    WSetupScope(const WSetupScope&) = delete;
    WSetupScope& operator=(const WSetupScope&) = delete;

private:
    WSetupSave m_save;
};

// Keeps a window's record while handlers run, since they may destroy the window. Check IsGone before using the window
// afterwards.
class HeldWindow {
public:
    // The window may be null, but no special value such as kCurrentWindow.
    explicit HeldWindow(WindHandle window) : m_window(window) {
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

// The real window for a special value such as kCurrentWindow. Null for null, or, with a report, the application's
// window.
WindHandle WRealWind(WindHandle window, bool complain = false);

int32_t WGetDepth(WindHandle window);  // null: that of the screen
unsigned long WGetXWindow(WindHandle window);
bool WIsAssimilated(WindHandle window);
void WSetEnabled(WindHandle window, bool on);
WindHandle WFindWindowForXWindow(unsigned long xWindow);
WindHandle WFirstDocWindow();  // floaters don't count
WindHandle WWindowInFront(WindHandle window, bool visibleOnly);
WindHandle WWindowBehind(WindHandle window, bool visibleOnly);
bool WGetFrontModal(WindHandle* out);  // whether a modal window is visible; out may be null
// Sets a cursor for all windows, in place of their own; 0: no longer. Answers the previous one.
int32_t WSetCursorAll(int32_t cursor);
void WForgetCursor(int32_t cursor);         // call it before the cursor's disposal: its windows get the arrow
constexpr uint32_t kDoubleClickTime = 500;  // ms

// Defers a window's events. Earlier input is kept elsewhere; state 2 drops keys and clicks.
MgErr WSetDeferState(WindHandle window, uint32_t state);
bool WGetDeferState(WindHandle window);

WindHandle WGetFocusWindow();       // the window with the focus, or null
void WSetFocus(WindHandle window);  // null: no window has the focus
void WSendCloseBox(WindHandle window);

Rect WRectToPort(WindHandle window, const Rect* r);  // from the window's coordinates; null window: from those of X
Rect WRectFromPort(WindHandle window, const Rect* r);
Point WPtToPort(WindHandle window, const Point* p);
void WSetPortOriginRect(WindHandle window, Point origin);  // sets portOrigin in the record
void WUpdateVisibleRegion(WindHandle window);              // computes it from the content and the clip rectangle
void WSetClipRgn(Region region);                           // the region has the window's coordinates; for window ports

// While this is on, invalid areas are only joined into one rectangle, which is invalidated at the end.
void WCollectInvals(WindHandle window, bool on);
void WStyleUpdate(WindHandle window, bool request);  // requests weHeapUpdateWindowStyle before the next drawing
bool WUpdateAll();                                   // false when no window was invalid
// Flashes a rectangle to show the user a place. The flash closes in on it, unless it has more pixels than areaLimit.
void WFlashRect(WindHandle window, const Rect* r, uint32_t color, int32_t areaLimit);
// Sets the region that the mouse must enter (into), or else leave, before its moves are reported.
void WSetIdleRgn(WindHandle window, Region region, uint32_t into);

// The window's place on the screen when it isn't maximized.
void WGetNormalRect(WindHandle window, Rect* out);
void WSetNormalRect(WindHandle window, const Rect* r);
bool WIsMaximized(WindHandle window);
bool WIsMinimized(WindHandle window);
void WSetMaximized(WindHandle window, bool on);
void WSetMinimized(WindHandle window, bool on);

int32_t WRootLevelDepth();  // the number of nested loops

// Find a screen's index, which counts from 1. kErrBadArg: there is no such screen.
MgErr WScreenIndexOfPoint(Point p, int16_t* screen);
MgErr WScreenIndexOfWindow(WindHandle window, int16_t* screen);
void WGetScreenResolution(Point* out);             // in dots per inch
bool WGetFrameRect(WindHandle window, Rect* out);  // the place on the screen, with the window manager's frame

// The edges that a resized window keeps: panels near the far edges of the screen grow towards the near ones. 0: the
// window lies against the far edge.
void WEdgeAnchors(uint32_t* vertical, uint32_t* horizontal, WindHandle window);
void WAnchoredGlobalPoint(Point* out, uint32_t vertical, uint32_t horizontal, WindHandle window, Point size);

// Call these before and after dialogs of other libraries.
void WNativeDialogSetup();
void WNativeDialogRestore();

// Makes a visible window inside that of another program. 0 when that program's window is gone.
unsigned long WCreateChildWindow(unsigned long xParent, uint32_t width, uint32_t height);
void WDestroyChildWindow(unsigned long xWindow);
// Asks the window's program to draw it again.
void WTellToRedraw(unsigned long xWindow, uint32_t width, uint32_t height);

// Sets a window of another program as the owner of the next modal windows.
void WSetParentWindowForDialogs(unsigned long xWindow);
void WUnsetParentWindowForDialogs(unsigned long xWindow);  // does nothing if another one was set since
