#include "context/QXContext.h"
#include "execsys/AppServerExec.h"
#include "mgcore/ConfigManager.h"
#include "qxrt/Contexts.h"

static constexpr MgErr kErrNoContext = 1424;

static MgErr FindApplication(uint32_t application) {
    uint64_t context = 0;
    return GetAppServerExec()->FindContext(application, &context) && QXContext::Find(context) ? kErrNone
                                                                                              : kErrNoContext;
}

ConstPStr QXContextGetName(uint64_t context) {
    const QXContext* const found = QXContext::Find(context);
    return found ? found->GetShortName() : nullptr;
}
int32_t IsBuildContext(uint64_t) {
    return 0;
}

MgErr TargetAppGetConfigSettings(uint32_t application, uint32_t type, ConstPStr name, void* value) {
    if (const MgErr err = FindApplication(application)) return err;
    ConfigManager* const settings = CfgGetConfigManager();
    return settings ? settings->Read(type, name, value) : MgErr{kCfgNotFound};
}
MgErr TargetAppSetConfigSettings(uint32_t application, uint32_t type, ConstPStr name, const void* value,
                                 int32_t memoryOnly) {
    if (!name || !name[0]) return kErrBadArg;
    if (const MgErr err = FindApplication(application)) return err;
    ConfigManager* const settings = CfgGetConfigManager();
    return settings ? settings->Write(type, name, value, memoryOnly != 0) : MgErr{kErrNotFound};
}

static MgErr TextOfTarget(uint32_t application, const LStrHandle* out) {
    if (!out) return kErrBadArg;
    const MgErr err = FindApplication(application);
    return err ? err : MgErr{kErrNotSupported};
}
MgErr TargetURL(uint32_t application, LStrHandle* url) {
    return TextOfTarget(application, url);
}
MgErr TargetModelName(uint32_t application, LStrHandle* name) {
    return TextOfTarget(application, name);
}

MgErr TargetGetPPSymbol() {
    return kErrNotSupported;
}
int32_t TargetIfdefinedPPSymbol() {
    return 0;
}
int32_t GetComputingDeviceConfig() {
    return 0;
}
