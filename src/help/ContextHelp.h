// A window that explains what the mouse points at. For the UI thread.
#pragma once
#include "heapobjs/Actions.h"

void ShowContextHelp(bool on);
bool IsContextHelpShown();
void LockContextHelp(bool on);  // it keeps showing what it shows
bool IsContextHelpLocked();
