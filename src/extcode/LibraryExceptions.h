// Exceptions of libraries that programs call. Compiled code tells the C++ run time nothing of its frames, so that what
// a library throws finds no way over it to anybody who could catch it: the run time would end the process.
#pragma once
#include "mgcore/MgTypes.h"

using IsCompiledCode = bool(const void* address);

// The call's own result, or 1097. The library's objects on the stack have ended then, and given back their locks. Where
// they could not, the process ends as it does without the engine.
MgErr CallCatchingAll(MgErr (*call)(void* data), void* data, IsCompiledCode* isProgram);
void WatchExceptionsOf(void* library);  // and of those that share its C++ run time; for each that is loaded
void UnwatchExceptions();
