// What the user sees while the application starts, and what tells him about it later: a picture with a few lines. For
// the UI thread.
#pragma once
#include <string>

void ShowStartWindow();  // nothing happens without a display, or its picture
void CloseStartWindow();
void UpdateLaunchMessage(int32_t number);  // 1: the start; 7: the modules of projects. On the start window, as the next
void ShowLaunchDocument(const std::string& name);  // which is being opened

// Until the user has seen it. A built application may have a VI for that: see Documents.h.
void ShowAboutBox();
