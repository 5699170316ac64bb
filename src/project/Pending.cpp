// What isn't built yet.
#include "project/ProjectServerSite.h"
#include "project/ProjectUtils.h"

// No real-time devices.
HResult CProjectServerSite::GetRTPluginDevices(uint32_t*, RTDeviceRecord**) {
    return kHResultFail;
}
