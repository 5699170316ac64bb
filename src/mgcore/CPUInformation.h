// The processors of this machine.
#pragma once
#include "mgcore/MgTypes.h"

// Loads libzdCPULib.so from the folder of the application path. The engine does not run without it: a failure ends the
// process.
void LoadCPUInfoLibrary();
void UnloadCPUInfoLibrary();

uint32_t GetCurrentProcessorID(uint8_t kind);  // only while the library is loaded
