// Panels of an application in the windows of a host: see qxrt/HostWindows.h. For the UI thread.
#pragma once
#include <cstdint>

void ForgetAppServices(uint64_t context);  // its services end
