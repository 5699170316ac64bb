// Catches exceptions of libraries that programs call. The C++ run time can't unwind the frames of compiled code:
// without this, such an exception would end the process.
#pragma once
#include "mgcore/MgTypes.h"

using IsCompiledCode = bool(const void* address);

// Answers the call's own result, or kErrExternalException after an exception. The library's objects on the stack have
// then been destroyed, and have released their locks. If that isn't possible, the process ends, as it would without the
// engine.
MgErr CallCatchingAll(MgErr (*call)(void* data), void* data, IsCompiledCode* isProgram);
// Call it for each loaded library; it includes others that share the library's C++ run time.
void WatchExceptionsOf(void* library);
void UnwatchExceptions();
