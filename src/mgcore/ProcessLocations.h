// Finds the files of the process and of its libraries.
#pragma once
#include "mgcore/MgTypes.h"

constexpr size_t kProcessPathSize = 4096;

// Finds the loaded library that contains the address: 1 with its path in out (kProcessPathSize bytes), or 0.
int32_t GetSharedLibPath(char* out, const void* address);

// The application's own file: the one that a program has set before the engine starts, or in a host MGGetAppPath().
// Null removes it.
void SetProgramFile(const char* path);
const char* GetProgramFile();
