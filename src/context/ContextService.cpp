/*
 * Opens the fixed set of contexts when the engine starts, and closes all contexts when it ends.
 * Initialize opens them on the local node in the order of kWellKnown and notes their numbers in
 * gWellKnown; ShutdownContexts undoes this, also after a start that failed halfway. Other code
 * gets a context by looking up its number anew, and so gets null once it is closed.
 * OpenAppInstanceFromConfig adds private contexts next to a parent, and shutdown closes those that
 * are left.
 */
#include "context/ContextService.h"

#include <algorithm>
#include <atomic>
#include <iterator>

#include "context/Above.h"
#include "context/BoundFile.h"
#include "context/ContextParts.h"
#include "context/TargetFolders.h"
#include "context/UserProcTimer.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/ServiceRegistry.h"
#include "vi/VI.h"
#include "vi/VIDisposal.h"
#include "vi/VISet.h"

namespace {

constexpr int32_t kContextNames = 10052;  // a resource with the names; 1 is that of the application's context
// The index is the WellKnownContext value, so both orders must agree. The first name only serves
// when the resource has no text.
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
// This compares only the counts; a swapped order would go unnoticed.
static_assert(std::size(kWellKnown) == kWellKnownContexts);

// Atomic, since any thread may ask for the main number. 0 means not open.
std::atomic<uint64_t> gWellKnown[kWellKnownContexts];
QXSystem::Ptr gRemotePanels;

// Closes the VIs of all contexts together, since they may call each other.
void CloseAllVIs() {
    // The list is complete before anything is closed, so no iterator is at work while VIs
    // disappear.
    std::vector<VirtualInstrument*> all;
    for (const QXContext* const context : QXContext::All())
        for (TopDownTestSetIterator each(context->GetNumber()); VirtualInstrument* const vi = each.Next();)
            if (!vi->IsClone()) all.push_back(vi);
    if (!all.empty() && !DisposeInstruments(all)) DbgMsg(kDWarn) << "Failed to close all the VIs during shutdown";
}

void ShutdownContexts() {
    CloseAllVIs();
    // A copy, so that closing contexts can't disturb the loop.
    const std::vector<QXContext*> others = QXContext::All();
    for (QXContext* const context : others) {
        if (std::find(std::begin(gWellKnown), std::end(gWellKnown), context->GetNumber()) != std::end(gWellKnown))
            continue;
        DebugStream message(QX_SOURCE_NAME, __LINE__, kDPrintf);
        DbgFmtQXContext(message << "Failed to Release ", context->GetNumber());
        context->CloseNow();
    }
    // The test comes before the decrement, so i runs from 8 down to 0 and the unsigned value
    // doesn't wrap inside the loop.
    for (uint32_t i = kWellKnownContexts; i--;) {  // the application's context is closed last
        if (QXContext* const context = QXContext::Find(gWellKnown[i])) context->CloseNow();
        // Cleared only after closing, so the context's number can still be asked for while it
        // closes.
        gWellKnown[i] = 0;
    }
    gRemotePanels.reset();
    CloseLocalHost();
    DisposeTargetClasses();
}

// Sends the commands for opening and making documents to the context in which the user works.
void RouteDocumentCommands() {
    for (const WellKnownContext one : {kEditorContext, kPlugInContext, kDialogContext}) {
        // The result is used without a check, so this must run after these contexts have been
        // opened.
        MenuRoutes& routes = GetWellKnownContext(one)->Parts().routes;
        for (const int32_t command : {632, 634, 633}) routes.SetCommandRoute(command, 0);
        for (const int32_t menu : {60, 61}) routes.SetMenuRoute(menu, 0);
    }
}

class Context_Service final : public RefcountedServiceObject_T<Context_Service> {
    const char* GetName() const override { return "Context"; }
    MgErr Initialize() override {
        MgErr err = InitTargetDir();
        const CompNode::Ptr local = err ? nullptr : OpenLocalHostObj();
        // No node and no error code is taken as a lack of memory.
        if (!err && !local) err = kErrNoMemory;
        for (uint32_t i = 0; i < kWellKnownContexts && !err; i++) {
            ContextRequest request;
            // Only the main context gets a name from the resources and the application's own
            // settings.
            if (i == kMainContext) {
                request.name = GetAppIndString(kContextNames, 1);
                request.settings = HoldSettings(CfgGetConfigManager());
            }
            if (request.name.empty()) request.name = kWellKnown[i].name;
            request.flags = kWellKnown[i].flags;
            const QXContext* const context = local->OpenQXContextObj(&err, request);
            // Noted at once, so that ShutdownContexts finds this context if a later one fails to
            // open.
            if (context) gWellKnown[i] = context->GetNumber();
        }
        if (!err)
            err = TryMgErr([] {
                gRemotePanels = QXSystem::GetOrCreateSystem("QX Remote Panels", false);
                RouteDocumentCommands();
            });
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
uint64_t GetMainContextNumber() {
    return gWellKnown[kMainContext];
}
uint64_t QXContextGetDefault() {
    const uint64_t project = ContextOfCurrentProject();
    return project ? project : GetMainContextNumber();
}

// A context that nobody uses any more closes a little later, or here, where somebody wants its name.
static bool IsNameUsed(const QXContext& parent, const std::string& name) {
    QXContext* const former = parent.Parts().node->FindContext(name);
    if (!former) return false;
    // The parent counts as used in any case, because the new context is opened through it
    // afterwards.
    if (former == &parent || former->IsUsed() || ClosesAfterLoad(former->GetNumber())) return true;
    for (const VirtualInstrument* vi = former->firstVI; vi; vi = vi->inSet.next)
        if (vi->GetExecState() > kVIIsIdle) return true;  // the program that asks may be one of them
    // From here on former must not be used. The question thus has an effect: an idle context of
    // that name is gone.
    former->CloseNow();
    return false;
}
QXContext* OpenAppInstanceFromConfig(MgErr* err, const QXContext* parent, const std::string& name, const PathRef& file,
                                     uint32_t flags) {
    *err = parent && parent->Parts().node ? kErrNone : kErrBadArg;
    if (*err) return nullptr;
    ContextRequest request;
    request.name = name;
    request.flags = flags | kPrivateContext;
    request.mustBeNew = true;
    // A clone, so the new context has a binding object of its own.
    request.binding = parent->Parts().binding->Clone();
    ConfigManager* settings = nullptr;
    if (file.IsAPath()) *err = CfgOpenConfigFile(AutoPath(file), &settings);
    if (*err) return nullptr;
    request.settings = HoldSettings(settings);
    // request.settings holds the settings from here on, so this reference can go and the pointer
    // still serves for reading "url".
    if (settings) settings->Release();
    if (settings && name.empty()) {
        const MgErr failed = settings->Read(FourCC("NStr"), std::string("url"), &request.name);
        // A file without "url" is no failure: the name stays empty and a unique one is made below.
        if (failed && failed != kErrNoSetting) *err = failed;
    }
    if (*err) return nullptr;
    if (request.name.empty()) request.name = MakeUniqueContextName();
    // Comes after the other checks, since it may close an idle context, which would be pointless
    // if the settings couldn't be read.
    if (IsNameUsed(*parent, request.name)) *err = kErrNameUsed;
    QXContext* const context = *err ? nullptr : parent->Parts().node->OpenQXContextObj(err, request);
    if (context) SetBoundFile(context->GetNumber(), GetBoundFile(parent->GetNumber()));
    return context;
}

// A flag, not a count: after two starts, one end clears it.
MgErr DeploymentStarts(uint64_t context) {
    const QXContext* const found = QXContext::Find(context);
    if (found) found->Parts().isDeploying = true;
    return found ? kErrNone : MgErr{kErrNoContext};
}
MgErr DeploymentEnds(uint64_t context) {
    const QXContext* const found = QXContext::Find(context);
    if (!found) return kErrNoContext;
    // An end without a start is only logged, and the call still succeeds.
    if (!found->Parts().isDeploying) DbgMsg(kDWarn) << "Ending deployment that was never started!";
    found->Parts().isDeploying = false;
    return kErrNone;
}
