// The one tip: a few words in a little window beside what they explain. For the UI thread only.
#pragma once
#include "qxrt/Windows.h"

// At the rectangle, which is global. The owner gets the clicks. textStyle: TextFlags. 2: it cannot be shown.
MgErr WShowTipStrip(WindHandle owner, const uint8_t* text, int32_t length, const Rect* r, int32_t font,
                    uint32_t textStyle, int16_t margin);
// Beside the target, without covering what is to be kept clear; that may be null. Time-out -1: until it is hidden.
MgErr WShowHelpTip(WindHandle owner, const uint8_t* text, int32_t length, const Rect* target, const Rect* clear,
                   uint32_t timeoutMs);
void WUpdateTipStripText(const uint8_t* text, int32_t length);
void WMeasureTipStripText(Point* size, const uint8_t* text, int32_t length, int32_t font);

bool WMenuBarState();     // hides it; whether there was one
bool WGetManagerState();  // whether one shows
bool WTipStripIsHelp();
WindHandle WTipStripOwner();  // these two null when none shows
WindHandle WTipStripWindow();

// Called when it is hidden, and when its time is over; either may be null.
void WSetTipStripHooks(void (*hidden)(), void (*expired)());

constexpr int32_t kTipTimer = -2;  // of the application's window
void TipTimerFired();
