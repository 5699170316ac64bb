#include "mgcore/HardWaitBehavior.h"

#include "mgcore/ConfigCoreTypes.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/ServiceRegistry.h"

namespace {

enum : int32_t { kNotSet = -1 };
int32_t gHardWaitTimeCritical = kNotSet;  // set while the service runs

int32_t Default() {
    return MGApp() && MGApp()->IsRealTime();
}

class HardWaitBehavior_Service final : public RefcountedServiceObject_T<HardWaitBehavior_Service> {
    const char* GetName() const override { return "HardWaitBehavior"; }
    void GetDependencies(IServiceDependencyList& list) override {
        list.Add(GetConfigManagerService());
        list.Add(GetConfigCoreTypesService());
    }
    MgErr Initialize() override {
        int32_t value = Default();
        CfgGetDefault(FourCC("Bool"), "HardWaitTimeCritical", &value);
        gHardWaitTimeCritical = value != 0;
        return kErrNone;
    }
    MgErr Uninitialize() override {
        gHardWaitTimeCritical = kNotSet;
        return kErrNone;
    }
};

}  // namespace

IServiceObject* GetHardWaitBehaviorService() {
    return HardWaitBehavior_Service::Instance();
}

bool GetHardWaitTimeCritical() {
    return gHardWaitTimeCritical == kNotSet ? Default() : gHardWaitTimeCritical;
}
