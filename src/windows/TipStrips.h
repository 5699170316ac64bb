// The tip: a small window with a short explanation. There is only one at a time. For the UI thread.
#pragma once
#include "qxrt/Windows.h"

// Shows a tip at the rectangle, which has screen coordinates. The owner gets the clicks on the tip. textStyle:
// TextFlags. kErrNoMemory: the tip can't be shown.
MgErr WShowTipStrip(WindHandle owner, const uint8_t* text, int32_t length, const Rect* r, int32_t font,
                    uint32_t textStyle, int16_t margin);
// Shows a tip beside the target. `clear`: an area that it must not cover, or null. Time-out -1: shows it until it is
// hidden.
MgErr WShowHelpTip(WindHandle owner, const uint8_t* text, int32_t length, const Rect* target, const Rect* clear,
                   uint32_t timeoutMs);
void WUpdateTipStripText(const uint8_t* text, int32_t length);
void WMeasureTipStripText(Point* size, const uint8_t* text, int32_t length, int32_t font);

bool WMenuBarState();     // hides the tip; whether there was one
bool WGetManagerState();  // whether a tip shows
bool WTipStripIsHelp();
WindHandle WTipStripOwner();  // null when no tip shows, as the next one
WindHandle WTipStripWindow();

// Sets functions to call when the tip is hidden, and when its time is over. Either may be null.
void WSetTipStripHooks(void (*hidden)(), void (*expired)());

constexpr int32_t kTipTimer = -2;  // a timer of the application's window
void TipTimerFired();
