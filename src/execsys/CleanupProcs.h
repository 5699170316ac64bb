// Procedures that clean up behind programs which leave something open.
#pragma once
#include <cstdint>

enum CleanupMode : int32_t {
    kCleanupRemove = 0,  // takes back what was registered with this argument
    kCleanOnIdle = 2,    // called when the top-level VI of the caller has run
};
using CleanupProc = int32_t (*)(uintptr_t argument);
int32_t RTSetCleanupProc(CleanupProc proc, uintptr_t argument, int32_t mode);
