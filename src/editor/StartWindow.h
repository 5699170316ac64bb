// The picture with a few lines that the user sees while the application starts, and later when he asks about it. For
// the UI thread.
#pragma once
#include <string>

void ShowStartWindow();  // does nothing without a display, or without its picture
void CloseStartWindow();
// Shows a message on the start window, as the next function does. 1: the application starts; 7: modules of projects are
// loaded.
void UpdateLaunchMessage(int32_t number);
void ShowLaunchDocument(const std::string& name);  // the document that is being opened

// Shows the picture until the user has seen it. A built application may have a VI for that: see Documents.h.
void ShowAboutBox();
