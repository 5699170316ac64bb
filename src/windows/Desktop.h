// Loads a library for the user's desktop, if the engine's folder has one: "xqxgnome.so" and the like. It provides the
// desktop's colours and its dialog for choosing colours. For the UI thread. The public header has the functions that
// open pages.
#pragma once
#include "qxrt/Desktop.h"

// Loads the library. Call it when the display is open. kErrNotFound: there is no such library; kErrCancelled: the user
// has switched it off.
MgErr InitNativeDesktop();
void UninitNativeDesktop();

// Lets the user choose a colour. 0: chosen; 1: there is no such dialog; others: cancelled. title may be null.
int32_t NativeColorPicker(const char* title, uint32_t color, uint32_t* chosen);
// Gets the desktop's colours and measures. 1: the library is missing, and nothing has changed.
int32_t NativeSystemUISettings(uint32_t* colors, int32_t* metrics, uint32_t argument);
