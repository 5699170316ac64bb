// Where the process and its libraries lie on disk.
#pragma once
#include "mgcore/MgTypes.h"

constexpr size_t kProcessPathSize = 4096;

// The file of the loaded library that holds the address: 1 and its path in out (kProcessPathSize bytes), or 0 when no
// library holds it.
int32_t GetSharedLibPath(char* out, const void* address);

// The file of the application that runs: a program's own, recorded before the engine starts, or in a host what
// MGGetAppPath() says. Null records none.
void SetProgramFile(const char* path);
const char* GetProgramFile();
