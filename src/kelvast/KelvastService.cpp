#include "kelvast/KelvastService.h"

#include "kelvast/DiagramVelkas.h"
#include "mgcore/ServiceRegistry.h"

namespace {

class Kelvast_Service final : public RefcountedServiceObject_T<Kelvast_Service> {
    const char* GetName() const override { return "Kelvast"; }
    MgErr Initialize() override {
        if (const MgErr err = KelvastInit()) return err;
        InitTrevano();
        return kErrNone;
    }
    MgErr Uninitialize() override {
        KelvastUninit();
        UninitTrevano();
        return kErrNone;
    }
};

}  // namespace

IServiceObject* GetKelvastService() {
    return Kelvast_Service::Instance();
}
