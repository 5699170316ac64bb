// Where the process and its libraries lie on disk.
#pragma once
#include "mgcore/MgTypes.h"

constexpr size_t kProcessPathSize = 4096;

// The file of the loaded library that holds the address: 1 and its path in out (kProcessPathSize bytes), or 0 when no
// library holds it.
int32_t GetSharedLibPath(char* out, const void* address);
