// What isn't built yet.
#include "project/ProjectRefsPriv.h"
#include "project/ProjectServerSite.h"
#include "project/ProjectUtils.h"

MgErr MakeCopyOperation(const ItemMethodCall&) {
    return kErrNotServed;
}

// No real-time devices, no dialog for a new name, no signatures of names of instruments.
HResult CProjectServerSite::GetRTPluginDevices(uint32_t*, RTDeviceRecord**) {
    return kHResultFail;
}
HResult CProjectServerSite::RenameItem(const CZDIM*) {
    return kHResultFail;
}
HResult CProjectServerSite::GetIOSignatureText(IUnknown*, wchar_t**) {
    return kHResultFail;
}
HResult CProjectServerSite::GetShellWindowService(IUnknown** out) {
    if (out) *out = nullptr;
    return kHResultNoInterface;
}
