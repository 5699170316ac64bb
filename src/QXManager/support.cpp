// Not here yet: the locale with its decimal separator, and the constant strings and paths.
#include "QXManager/support.h"

#include "mgcore/Random.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/Strings.h"
#include "mgcore/X87.h"

namespace {
class SupportManager_Service final : public RefcountedServiceObject_T<SupportManager_Service> {
    const char* GetName() const override { return "SupportManager"; }
    MgErr Initialize() override {
        X87Reset();
        SetDecimalPointChar('.');
        return RandomGenSeed();
    }
    MgErr Uninitialize() override { return RandomGenShutdown(); }
};
}  // namespace

IServiceObject* GetSupportManagerService() { return SupportManager_Service::Instance(); }
