// A library for the user's desktop, when the engine's folder has one: "xqxgnome.so" and the like. It gives its colours
// and its dialog for them. For the UI thread; what opens pages stands in the public header.
#pragma once
#include "qxrt/Desktop.h"

MgErr InitNativeDesktop();  // once the display is open. 7: there is no such library; 43: the user wants none
void UninitNativeDesktop();

// 0: the user has chosen a color; 1: there is no such dialog; else the user has cancelled. title may be null.
int32_t NativeColorPicker(const char* title, uint32_t color, uint32_t* chosen);
int32_t NativeSystemUISettings(uint32_t* colors, int32_t* metrics, uint32_t argument);  // 1: nobody changes them
