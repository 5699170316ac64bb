// Makes calls of the system that can't be interrupted: its resolver asks a lost name server for minutes. They run on a
// thread of their own, which is abandoned when the engine ends meanwhile.
#pragma once
#include <cstdint>
#include <functional>

// False: the engine ends, or so many milliseconds are over (-1: no limit). The call may continue: so it must own
// everything that it uses.
bool WaitForSystem(std::function<void()> call, int32_t mostMs = -1);

void StopSystemWaits();  // ends all waits, and refuses new ones until AllowSystemWaits
void AllowSystemWaits();

// Makes the call on a thread of its own, with a time limit. False: the call is still running, and continues by itself.
bool EndsWithin(int32_t mostMs, std::function<void()> call);

void StayInMemory();  // keeps the engine's library loaded for ever, since an abandoned thread returns to its code
