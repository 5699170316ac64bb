// Calls of the system that can't be interrupted: its resolver asks a name server that is lost for minutes. They run on
// a thread of their own, which is left to itself when the engine ends meanwhile.
#pragma once
#include <cstdint>
#include <functional>

// False: the engine ends. The call may go on then: all that it touches must be its own.
bool WaitForSystem(std::function<void()> call);

void StopSystemWaits();  // nobody waits any more, until AllowSystemWaits
void AllowSystemWaits();

// Runs it on a thread of its own, for who can't wait for ever. False: it didn't end in that time and goes on by itself.
bool EndsWithin(int32_t mostMs, std::function<void()> call);

void StayInMemory();  // for ever: a thread that is left to itself will come back to the engine's code
