// Windows and their records, for the UI thread only; what external code may call stands in the public header.
//
// A window has its own coordinates: its first pixel has those of its origin. X counts from that pixel, and the screen
// from the global position.
#pragma once
#include "mgcore/MgTypes.h"
#include "qxrt/Drawing.h"
#include "qxrt/Windows.h"

struct WEvent;
struct _XIC;
using WindowProc = int32_t (*)(WEvent* event, uint64_t refCon, Wind_t* window);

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
};

extern WindHandle gCurWind;  // whose port is current; ISetGPort sets it

int32_t WGetDepth(WindHandle window);  // null: of the screen
unsigned long WGetXWindow(WindHandle window);
uint32_t WGetStyle(WindHandle window);

void WSetPortOriginRect(WindHandle window, Point origin);  // the record's portOrigin
void WUpdateVisibleRegion(WindHandle window);              // from its content and clip rectangles
void WSetClipRgn(Region region);                           // in the window's coordinates; for window ports
