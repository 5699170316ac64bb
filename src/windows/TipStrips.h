// The one tip: a few words in a little window beside what they explain. For the UI thread only.
#pragma once
#include "qxrt/Windows.h"

constexpr int32_t kTipTimer = -2;  // of the application's window

// At the rectangle, which is global; it tells the owner of clicks. 2: it cannot be shown.
MgErr WShowTipStrip(WindHandle owner, ConstPStr text, const Rect* r, uint32_t font, uint32_t textStyle, int16_t margin);
// Beside the target, without covering what is to be kept clear; that may be null. Time-out -1: until it is hidden.
MgErr WShowHelpTip(WindHandle owner, ConstPStr text, const Rect* target, const Rect* clear, uint32_t timeoutMs);
void WUpdateTipStripText(ConstPStr text);
void WMeasureTipStripText(Point* size, ConstPStr text, uint32_t font);
bool WMenuBarState();     // hides it; whether there was one
bool WGetManagerState();  // whether one shows
bool WTipStripIsHelp();
WindHandle WTipStripOwner();  // null: none shows
