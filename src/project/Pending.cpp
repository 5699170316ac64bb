// What isn't built yet.
#include "project/ProjectServerSite.h"
#include "project/ProjectUtils.h"

// No real-time devices, no signatures of names of instruments.
HResult CProjectServerSite::GetRTPluginDevices(uint32_t*, RTDeviceRecord**) {
    return kHResultFail;
}
HResult CProjectServerSite::GetIOSignatureText(IUnknown* object, wchar_t**) {
    return object ? kHResultFail : kHResultNullPointer;
}
