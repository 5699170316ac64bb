// The band with the buttons that run and stop a program, above its panel. Where it lies: panel/WindowAreas.h. For the
// UI thread.
#pragma once
#include "qxrt/Windows.h"

class ObjectHeap;

// VirtualInstrument::hiddenButtons, as saved.
enum HiddenButtons : uint16_t {
    kNoRunButton = 0x1,
    kNoPauseButton = 0x8,
    kNoFreeRunButton = 0x20,
    kNoAbortButton = 0x80,
    kNoCompletionItems = 0x100,  // in the menu: what is printed and logged stays as it is
};

bool ToolbarWorksWhileHeld(ObjectHeap* heap, Point where);  // a button there stops a program that holds its panel
void DrawToolbarGround(const Rect& area);
void DrawToolbar(ObjectHeap* heap, const Rect& toolbar);
void DrawIconPane(ObjectHeap* heap, const Rect& pane, const Rect& icon);  // beside it, with the VI's icon
bool ToolbarMouseDown(ObjectHeap* heap, const WEvent& event);             // until the button is up

// The mouse is over it, without a button pressed: after a while a tip says what the button does.
void ToolbarHover(ObjectHeap* heap, const WEvent& event);
void ToolbarLeave(ObjectHeap* heap, const WEvent& event);  // it no longer is
constexpr int32_t kToolbarTipTimer = 7;                    // of the panel's window
void ShowToolbarTip(ObjectHeap* heap);
