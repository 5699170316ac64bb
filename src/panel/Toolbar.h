// The toolbar above a panel, with the buttons that run and stop its program. See panel/WindowAreas.h for its place. For
// the UI thread.
#pragma once
#include "qxrt/Windows.h"

class ObjectHeap;
class VirtualInstrument;

// The bits of VirtualInstrument::hiddenButtons, as files have them.
enum HiddenButtons : uint16_t {
    kNoRunButton = 0x1,
    kNoPauseButton = 0x8,
    kNoFreeRunButton = 0x20,
    kNoAbortButton = 0x80,
    kNoCompletionItems = 0x100,  // hides menu items: printing and logging after runs can't be changed
};

bool ToolbarWorksWhileHeld(ObjectHeap* heap, Point where);  // true for buttons that stop a program holding its panel
void DrawToolbarGround(const Rect& area);
void DrawToolbar(ObjectHeap* heap, const Rect& toolbar);
void DrawIconPane(ObjectHeap* heap, const Rect& pane, const Rect& icon);  // beside the toolbar, with the VI's icon
// Handles a press until the button is released.
bool ToolbarMouseDown(ObjectHeap* heap, const WEvent& event);

// Whether its user can start it: the VI is idle, or reserved only by callers that have clones of their own.
bool MayStartForUser(const VirtualInstrument& vi);
// Run or stop a VI for its user. When that is up to another machine, and can't be, he is told why.
void RunForUser(VirtualInstrument& vi, bool repeatedly);
void AbortForUser(VirtualInstrument& vi);

// The mouse is over the toolbar, with no button pressed: after a while a tip tells what the tool button does.
void ToolbarHover(ObjectHeap* heap, const WEvent& event);
void ToolbarLeave(ObjectHeap* heap, const WEvent& event);  // the mouse has left the toolbar
constexpr int32_t kToolbarTipTimer = 7;                    // a timer of the panel's window
void ShowToolbarTip(ObjectHeap* heap);
