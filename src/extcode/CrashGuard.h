// Calls that may crash without ending the process: the first one into a library that somebody has added. Nothing
// depends on it yet. For one thread at a time.
#pragma once
#include "mgcore/MgTypes.h"

// The call's own result, or kErrExternalException after an exception or a crash. Then the library stays loaded, and
// isn't to be called again: nobody knows what it was doing.
MgErr CallGuarded(MgErr (*call)(void* data), void* data);
