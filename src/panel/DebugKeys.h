// Keys for the engine's developers: Control, Shift and D, and within a moment the key of a command. The setting
// "debugkeys" switches them on. For the UI thread.
#pragma once
#include "qxrt/Windows.h"

bool HandleDebugKey(const WEvent& key);  // false: the key is for the panel
bool DebugKeysArmed();                   // true: the next key is a command, and not for menus
