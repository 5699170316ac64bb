/*
 * Answers one yes-or-no setting from the configuration, with a default that depends on the
 * application. While the service runs, a global pointer leads to the loaded settings; Initialize
 * creates them and Uninitialize frees them. Before and after that, readers get the default, so
 * they need not wait for the service.
 */
#include "mgcore/HardWaitBehavior.h"

#include "mgcore/CfgSettings.h"
#include "mgcore/ConfigCoreTypes.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/ServiceRegistry.h"

namespace {

int32_t Default() {
    // Without an application object this is 0, not time-critical.
    return MGApp() && MGApp()->IsRealTime();
}

class HardWaitBehaviorCfgData final : public CfgSettingsData {
public:
    int32_t Count() const override { return 1; }
    CfgData* GetCfgData(int32_t id) override {
        if (id == 0) return &timeCritical;
        DbgMsg(kDWarn) << "HardWaitBehaviorCfgData::GetCfgData(): Invalid access of preference data ID: " << id;
        return nullptr;
    }
    // This default is computed once, when the object is made, while GetHardWaitTimeCritical asks
    // anew whenever there are no settings.
    CfgData_T<int32_t, FourCC("Bool")> timeCritical{"HardWaitTimeCritical", Default()};
};

CfgSettings_T<HardWaitBehaviorCfgData>* gSettings;  // null unless the service runs

class HardWaitBehavior_Service final : public RefcountedServiceObject_T<HardWaitBehavior_Service> {
    const char* GetName() const override { return "HardWaitBehavior"; }
    void GetDependencies(IServiceDependencyList& list) override {
        list.Add(GetConfigManagerService());
        list.Add(GetConfigCoreTypesService());
    }
    MgErr Initialize() override {
        gSettings = new CfgSettings_T<HardWaitBehaviorCfgData>("HardWaitBehaviorSettings");
        gSettings->Load(nullptr, nullptr, 0);  // a missing setting is no failure
        return kErrNone;
    }
    MgErr Uninitialize() override {
        delete gSettings;
        // Sends later readers to Default() instead of the freed object.
        gSettings = nullptr;
        return kErrNone;
    }
};

}  // namespace

IServiceObject* GetHardWaitBehaviorService() {
    return HardWaitBehavior_Service::Instance();
}

bool GetHardWaitTimeCritical() {
    return gSettings ? gSettings->Data()->timeCritical.Value() : Default();
}
