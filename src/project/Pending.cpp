// What isn't built yet.
#include "project/ProjectRefsPriv.h"
#include "project/ProjectServerSite.h"
#include "project/ProjectUtils.h"

MgErr MakeCopyOperation(const ItemMethodCall&) {
    return kErrNotServed;
}

// Deployment, and who depends on whom.
HResult CProjectServerSite::DeployItemsDefault(uint32_t, const CZDIM*, uint32_t) {
    return kHResultFail;
}
HResult CProjectServerSite::UndeployItems(uint32_t, const CZDIM*, uint32_t) {
    return kHResultFail;
}
HResult CProjectServerSite::DeployItems(uint32_t, const CZDIM*, uint32_t, uint32_t) {
    return kHResultFail;
}
HResult CProjectServerSite::CreateDeploymentFramework(uint32_t, const CZDIM*, uint32_t, IUnknown*, IUnknown*,
                                                      IqxDeploymentFramework**) {
    return kHResultFail;
}
HResult CProjectServerSite::CollectCredentials(uint32_t, void*) {
    return 1;
}

// No real-time devices, no signatures of names of instruments.
HResult CProjectServerSite::GetRTPluginDevices(uint32_t*, RTDeviceRecord**) {
    return kHResultFail;
}
HResult CProjectServerSite::GetIOSignatureText(IUnknown* object, wchar_t**) {
    return object ? kHResultFail : kHResultNullPointer;
}
