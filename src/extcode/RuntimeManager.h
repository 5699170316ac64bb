// What the manager of the installed engines says of loading programs that are older than this one. It is a library of
// its own, which need not be there.
#pragma once
#include "mgcore/MgTypes.h"

// -1 without the library. One that doesn't know leaves *on as it is.
int32_t RTMIsBackwardCompatibleLoadEnabled(uint8_t* on);
int32_t RTMSetBackwardCompatibleLoadEnabled(bool on);
