/*
 * Brings up and takes down what programs need to run, as one service, and describes the calling
 * thread's context as text. Initialize starts the parts one after another and, at the first error,
 * goes through the same teardown as a normal end.
 */
#include <cstdio>
#include <string>

#include "execsys/Above.h"
#include "execsys/CleanupProcs.h"
#include "execsys/DSHeader.h"
#include "execsys/EContext.h"
#include "execsys/ExecSystem.h"
#include "execsys/GencodeCallbacksRegistry.h"
#include "execsys/ThreadChecks.h"
#include "execsys/UIThreadTime.h"
#include "mgcore/ServiceRegistry.h"
#include "vi/VI.h"

void DescribeExecContext(char* text, size_t size) {
    const EContext* const context = GetCurrentEContext();
    if (!context) {
        std::snprintf(text, size, "[ExecSys:none]");
        return;
    }
    const QE* const element = context->currentElement;
    const std::string what = !IsInExec()       ? "; NOT InExec"
                             : !element        ? "; NULL ec->curElem"
                             : !element->owner ? "; NULL qe->dsPtr?"
                                               : "; Executing:\"" + DbgStringVI(element->owner->vi) + "\"";
    std::snprintf(text, size, "[ExecSys:%x%s]", static_cast<uint32_t>(context->execSystem), what.c_str());
}

namespace {
class Execution_Service final : public RefcountedServiceObject_T<Execution_Service> {
    const char* GetName() const override { return "Execution"; }
    MgErr Initialize() override {
        // A failure is kept as well: a later start returns the same error without registering
        // again.
        static const MgErr callbacks = InitGencodeCallbacks();  // registered once; they stay registered
        MgErr err = callbacks;
        if (!err) err = InitCleanupProcManager();
        if (!err) err = InitExecSystem();
        if (err) {
            Uninitialize();
            return err;
        }
        EnableThreadCheck(true);
        return kErrNone;
    }
    MgErr Uninitialize() override {
        // Programs must have finished before the cleanup procs run, and their manager goes last.
        // This also follows a failed start, so each call must cope with a part that never started.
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
