/*
 * Appends a tab-separated line to a text log for each phase of loading that is reported to it. The
 * service opens the log in Initialize and closes it in Uninitialize. The pointer to the log is
 * also the switch: while it is null, a report returns at once.
 */
#include "debugger/LoadTraceLog.h"

#include <memory>

#include "mgcore/DebugStream.h"
#include "mgcore/FileLoc.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/Settings.h"
#include "mgcore/StringOutput.h"
#include "qxrt/Time.h"

static std::unique_ptr<StringOutputFile> gLog;

void LoadTraceLogPhase(const char* phase, const char* file) {
    if (!gLog) return;
    gLog->Printf("File:\t%s\tPhase:\t%s\tTimestamp:\t%d\n", file, phase, static_cast<int>(MilliSecs()));
    gLog->Flush();  // for whoever looks while a VI doesn't finish loading
}

namespace {

class LoadTracerService final : public RefcountedServiceObject_T<LoadTracerService> {
    const char* GetName() const override { return "LoadTracer"; }
    MgErr Initialize() override {
        if (!GetSetting("dumpLoadLog")) return kErrNone;
        // A missing place for the log isn't an error of the service. It leaves gLog null, and
        // reports are dropped.
        const std::unique_ptr<FileLoc> location(NewFileLoc(kFileLocLog, "LoadTrace.txt", false));
        if (!location) return kErrNone;
        DbgMsg(kDPrintf) << "Writing File Load Timing Log to " << location->GetPath();
        gLog.reset(StringOutputFile::New(*location));
        if (gLog) gLog->Open(StringOutput::kTruncate);
        return kErrNone;
    }
    MgErr Uninitialize() override {
        gLog.reset();
        return kErrNone;
    }
};

}  // namespace

IServiceObject* GetLoadTracerService() {
    return LoadTracerService::Instance();
}
