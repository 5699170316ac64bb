// Shows panels of an application in the windows of a host: see qxrt/HostWindows.h. For the UI thread.
#pragma once
#include <cstdint>

void ForgetAppServices(uint64_t context);  // call it when the context's services end
