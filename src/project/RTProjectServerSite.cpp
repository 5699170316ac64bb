/*
 * Answers the calls that provider modules make on their site while libraries are deployed from a
 * built application. A module reaches the object's faces through the interface map or through
 * QueryService. Item lookups go to the project held in m_project, and path calls go to shared
 * helpers that work in the main context. Dependency queries get a manager that has nothing to
 * list, while icons and environment flags are answered with zero and success. What the site
 * doesn't support ends in kHResultNotImplemented, in most cases with a debug message.
 */
#include "project/RTProjectServerSite.h"

#include "mgcore/DebugStream.h"
#include "project/ComObject.h"
#include "project/DeploymentModel.h"
#include "project/ProjectItemWrapper.h"
#include "project/ProjectUtils.h"

namespace {
// Holds no state, so the answers are the same for whatever item is asked about. Lists are empty
// and succeed, while a request for one particular dependency item fails.
class CRTDependencyManager : public OneFace<IqxDependencyManager, kIqxDependencyManagerId> {
public:
    HResult GetDependencyItem(const CZDIM* item, IqxDependencyItem** out) override {
        if (!item || !out) return kHResultNullPointer;
        *out = nullptr;
        // An empty list is a valid answer, but a single item that doesn't exist isn't, so this is
        // an error and not kHResultOK with null.
        return kHResultBadArg;
    }
    HResult GetDependents(const CZDIM* item, uint32_t* count, IqxDependencyItem*** out) override {
        if (!item || !count) return kHResultNullPointer;
        *count = 0;
        // The count is cleared before this test, so a caller that passes no array still reads 0
        // and not an old value.
        if (!out) return kHResultNullPointer;
        *out = nullptr;
        return kHResultOK;
    }
    HResult GetDependencies(const CZDIM* item, uint32_t* count, IqxDependencyItem*** out) override {
        // Both directions are empty, so one function serves for both and keeps their null checks
        // alike.
        return GetDependents(item, count, out);
    }
};
}  // namespace

const InterfaceMapEntry* CRTProjectServerSite::GetInterfaceMap() {
    using Self = CRTProjectServerSite;
    // Older and newer ids of an interface lead to the same face, so a module may ask for either.
    // kNoMoreFaces has to stay last because it ends the list.
    static const InterfaceMapEntry map[] = {FaceOf<Self, IpzServerSite2>(kIpzServerSite2Id),
                                            FaceOf<Self, IpzServerSite2>(kIpzServerSiteId),
                                            FaceOf<Self, IpzChangeNotify2>(kIpzChangeNotifyId),
                                            FaceOf<Self, IpzChangeNotify2>(kIpzChangeNotify2Id),
                                            FaceOf<Self, IpzServiceProvider>(kIpzServiceProviderId),
                                            FaceOf<Self, IqxProjectSite11>(kIqxProjectSiteId),
                                            FaceOf<Self, IqxProjectSite11>(kIqxProjectSite10Id),
                                            FaceOf<Self, IqxDependencyService>(kIqxDependencyServiceId),
                                            FaceOf<Self, IqxProjectContextFactory>(kIqxProjectContextFactoryId),
                                            kNoMoreFaces};
    return map;
}

HResult CRTProjectServerSite::NotImplemented() {
    DbgMsg(kDWarnInternal) << "Not implemented";
    return kHResultNotImplemented;
}

HResult CRTProjectServerSite::QueryService(const InterfaceId& service, const InterfaceId& id, void** out) {
    if (!out) return kHResultNullPointer;
    // Other services are answered with 1, which is neither kHResultOK nor negative. A caller that
    // tests only for negative results has to look at its pointer too.
    return service == kIqxProjectSiteId || service == kIqxDependencyServiceId ? QueryInterface(id, out) : 1;
}

HResult CRTProjectServerSite::GetProjectItem(QXGuidType id, IqxProjectItem** out) {
    if (!out) return kHResultNullPointer;
    *out = nullptr;
    // Modules may ask while the project is being made.
    return m_project ? m_project->FindItemByGUID(id, out) : kHResultFail;
}
HResult CRTProjectServerSite::GetProjectRefnum(uint32_t* out) {
    if (!out) return kHResultNullPointer;
    *out = 0;
    // There is no number to hand out. The output is set to 0 first, so a caller that ignores the
    // result doesn't use a stray number.
    return kHResultNotImplemented;
}

// Icons aren't needed, since there is no user interface.
HResult CRTProjectServerSite::LoadIconFromFile(const wchar_t*, uint64_t* out) {
    if (!out) return kHResultNullPointer;
    *out = 0;
    return kHResultOK;
}
HResult CRTProjectServerSite::GetIconForPath(const wchar_t* path, uint64_t* out) {
    return LoadIconFromFile(path, out);
}
HResult CRTProjectServerSite::GetItemTypeIcon(QXGuidType, uint64_t* out, uint32_t) {
    if (out) *out = 0;
    return kHResultOK;
}
HResult CRTProjectServerSite::GetEnvironmentFlags(uint32_t* out) {
    if (!out) return kHResultNullPointer;
    *out = 0;
    return kHResultOK;
}

HResult CRTProjectServerSite::ResolveSitePseudoPath(const wchar_t* path, wchar_t** out) {
    // Paths are resolved in the main context, as in EnumeratePaths. Both have to use the same
    // context, or a listed folder could differ from the resolved one.
    return ResolvePseudoPathText(path, MainContextNumber(), out);
}
HResult CRTProjectServerSite::GetSymbolicRoot(wchar_t** out, uint32_t index) {
    return GetSymbolicRootText(index, out);
}
HResult CRTProjectServerSite::EnumeratePaths(const wchar_t* folder, uint32_t* count, wchar_t*** out) {
    return EnumeratePathEntries(folder, MainContextNumber(), count, out);
}

HResult CRTProjectServerSite::GetDependencyManager(IqxDependencyManager** out) {
    if (!out) return kHResultNullPointer;
    *out = NewComObject<CRTDependencyManager>();
    return kHResultOK;
}
HResult CRTProjectServerSite::CreateContext(const wchar_t*, uint64_t, uint64_t, uint64_t, uint64_t, IqxContext** out) {
    // Success comes with a null context here, so callers have to test the pointer and not just the
    // result.
    if (out) *out = nullptr;
    return kHResultOK;
}
