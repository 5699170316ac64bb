// Calls of the system that can't be interrupted: its resolver asks a name server that is lost for minutes. They run on
// a thread of their own, which is left to itself when the engine ends meanwhile.
#pragma once
#include <functional>

// False: the engine ends. The call may go on then: all that it touches must be its own.
bool WaitForSystem(std::function<void()> call);

void StopSystemWaits();  // nobody waits any more, until AllowSystemWaits
void AllowSystemWaits();
