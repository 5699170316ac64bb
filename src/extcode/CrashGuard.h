// Makes calls that may crash without ending the process. This is for the first call of a library that users have added,
// before anything depends on it. Only one thread at a time may use it.
#pragma once
#include "mgcore/MgTypes.h"

// Answers the call's own result, or kErrExternalException after an exception or a crash. The library then stays loaded,
// but must not be called again, since its state is unknown.
MgErr CallGuarded(MgErr (*call)(void* data), void* data);
