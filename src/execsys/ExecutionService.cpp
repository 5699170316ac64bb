#include "execsys/CleanupProcs.h"
#include "execsys/ElementRunner.h"
#include "execsys/ExecSystem.h"
#include "gencode/GDataGenDispatchTable.h"
#include "gencode/GencodeCallbacksRegistry.h"
#include "mgcore/ServiceRegistry.h"

namespace {
class Execution_Service final : public RefcountedServiceObject_T<Execution_Service> {
    const char* GetName() const override { return "Execution"; }
    MgErr Initialize() override {
        static const MgErr callbacks = InitGencodeCallbacks();  // they stay
        InstallGeneratedDispatch();
        MgErr err = callbacks;
        if (!err) err = InitCleanupProcManager();
        if (!err) err = InitExecSystem();
        if (err)
            Uninitialize();
        else
            EnableThreadCheck(true);
        return err;
    }
    MgErr Uninitialize() override {
        FinishExec();
        CallCleanupProcs(nullptr);
        DisposeCleanupProcManager();
        return kErrNone;
    }
};
}  // namespace

IServiceObject* GetExecutionService() {
    return Execution_Service::Instance();
}
