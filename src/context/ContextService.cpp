#include "context/ContextService.h"

#include <algorithm>
#include <iterator>

#include "context/UserProcTimer.h"
#include "mgcore/DebugStream.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/ServiceRegistry.h"
#include "vi/VI.h"
#include "vi/VIDisposal.h"
#include "vi/VISet.h"

namespace {

constexpr int32_t kContextNames = 10052;  // of the resource file: 1 is the application's
constexpr struct {
    const char* name;
    uint32_t flags;
} kWellKnown[] = {
    {"Main Application Instance", 0},   {"ZD.QX.NoVIs", kPrivateContext | kPrivateButAllowSaveChanges},
    {"ZD.QX.Editor", kPrivateContext},  {"ZD.QX.AutoLaunch", kPrivateContext},
    {"ZD.QX.PlugIN", kPrivateContext},  {"ZD.QX.Dialog", kPrivateContext},
    {"ZD.QX.ClipVI", kPrivateContext},  {"ZD.QX.NewCtl", kPrivateContext},
    {"ZD.QX.CCallVI", kPrivateContext},
};
static_assert(std::size(kWellKnown) == kWellKnownContexts);

uint64_t gWellKnown[kWellKnownContexts];

// VIs of one context may call those of another, so all of them go together.
void CloseAllVIs() {
    std::vector<VirtualInstrument*> all;
    for (const QXContext* const context : QXContext::All())
        for (TopDownTestSetIterator each(context->GetNumber()); VirtualInstrument* const vi = each.Next();)
            if (!vi->IsClone()) all.push_back(vi);
    if (!all.empty() && !DisposeInstruments(all)) DbgMsg(kDWarn) << "Failed to close all the VIs during shutdown";
}

void ShutdownContexts() {
    CloseAllVIs();
    const std::vector<QXContext*> others = QXContext::All();
    for (QXContext* const context : others) {
        if (std::find(std::begin(gWellKnown), std::end(gWellKnown), context->GetNumber()) != std::end(gWellKnown))
            continue;
        DebugStream message(QX_SOURCE_NAME, __LINE__, kDPrintf);
        DbgFmtQXContext(message << "Failed to Release ", context->GetNumber());
        context->CloseNow();
    }
    for (uint32_t i = kWellKnownContexts; i--;) {  // the application's goes last
        if (QXContext* const context = QXContext::Find(gWellKnown[i])) context->CloseNow();
        gWellKnown[i] = 0;
    }
}

class Context_Service final : public RefcountedServiceObject_T<Context_Service> {
    const char* GetName() const override { return "Context"; }
    MgErr Initialize() override {
        MgErr err = kErrNone;
        for (uint32_t i = 0; i < kWellKnownContexts && !err; i++) {
            std::string name = i == kMainContext ? GetAppIndString(kContextNames, 1) : "";
            if (name.empty()) name = kWellKnown[i].name;
            const QXContext* const context = QXContext::Open(&err, name, kWellKnown[i].flags);
            if (context) gWellKnown[i] = context->GetNumber();
        }
        if (err) ShutdownContexts();
        return err;
    }
    MgErr Uninitialize() override {
        ShutdownContexts();
        DisposeUserProcTimer();
        return kErrNone;
    }
};

}  // namespace

IServiceObject* GetContextService() {
    return Context_Service::Instance();
}
QXContext* GetWellKnownContext(WellKnownContext which) {
    return QXContext::Find(gWellKnown[which]);
}
