/*
 * Wraps the start and stop of the path model in a service object. Start-up settles the locale
 * first, derives the multibyte switch from it, and only then runs PathRef::Init, whose error
 * becomes the service's own.
 */
#include "mgcore/PathManager.h"

#include <clocale>
#include <cstring>

#include "mgcore/MemoryManager.h"
#include "mgcore/PathRef.h"
#include "mgcore/PathRefPriv.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/StringUtilsLocaleCache.h"
#include "mgcore/TrackedMallocFree.h"
#include "mgcore/UnixUserUtil.h"

namespace {
class PathManager_Service final : public RefcountedServiceObject_T<PathManager_Service> {
    const char* GetName() const override { return "PathManager"; }
    void GetDependencies(IServiceDependencyList& list) override {
        list.Add(GetTrackedMallocFreeService());
        list.Add(GetMemoryManagerService());
        list.Add(GetUnixUserUtilService());
    }
    MgErr Initialize() override {
        setlocale(LC_CTYPE, "");  // the host decides about the rest, such as the decimal point
        UseUsualCases();
        const char* locale = setlocale(LC_CTYPE, nullptr);
        // A null answer, "C" or "POSIX" leaves the switch off, so that PathCharLength counts
        // single bytes; "ja_JP.SJIS" would turn it on.
        gMultibytePaths = locale && strcmp(locale, "C") && strcmp(locale, "POSIX");
        return PathRef::Init();
    }
    MgErr Uninitialize() override { return PathRef::Uninit(); }
};
}  // namespace

IServiceObject* GetPathManagerService() {
    return PathManager_Service::Instance();
}
