// Asks the manager of the installed engines whether programs of older versions may be loaded. That manager is a
// separate library, which may be missing.
#pragma once
#include "mgcore/MgTypes.h"

// -1 without the library. *on is unchanged if the library lacks the function.
int32_t RTMIsBackwardCompatibleLoadEnabled(uint8_t* on);
int32_t RTMSetBackwardCompatibleLoadEnabled(bool on);
