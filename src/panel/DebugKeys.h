// Keys for the engine's developers: Control, Shift and D, and within a moment the key of a command. The setting
// "debugkeys" switches them on. For the UI thread.
#pragma once
#include "qxrt/Windows.h"

bool HandleDebugKey(const WEvent& key);  // false: it goes on to the panel
bool DebugKeysArmed();                   // the next key is a command, and none for menus
