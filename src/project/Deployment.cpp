#include "project/Deployment.h"

#include <algorithm>
#include <functional>

#include "debugger/ErrorTools.h"
#include "execsupp/qxerrors.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/StringUtils.h"
#include "project/AssemblyUndeploy.h"
#include "project/ComObject.h"
#include "project/DeployDialog.h"
#include "project/DeploymentFramework.h"
#include "project/ProjectTexts.h"

namespace {

constexpr HResult kHResultDone = 1;
constexpr int32_t kMostRefreshes = 10;

struct Run {
    const DeployRequest& request;
    CPCDeployDialog& dialog;
    int32_t refreshesLeft = kMostRefreshes;
    bool isRepeated = false;  // conflicts were refreshed, so that another pass is needed
};

InterfaceRef<IqxProjectSite10> FindSite(IpzOrvel4* orvel) {
    const InterfaceRef services(QueryFor<IpzServiceProvider>(orvel, kIpzServiceProviderId));
    void* found = nullptr;
    if (!services || services->QueryService(kIqxProjectSiteId, kIqxProjectSite10Id, &found))
        return InterfaceRef<IqxProjectSite10>();
    return InterfaceRef(static_cast<IqxProjectSite10*>(found));
}

// 0: the run may go on, or another pass is needed.
HResult SolveConflicts(Run& run, const std::vector<CPocoConflict*>& conflicts, bool mayRefresh = true) {
    const bool isSilent = run.request.isSilent || gDebugSwitches.unattended;
    const auto mayStay = [](const CPocoConflict* one) { return one->TestState(); };
    const auto asksForIt = [](const CPocoConflict* one) { return one->RequiresRefresh(); };
    if (isSilent && !std::ranges::all_of(conflicts, mayStay)) return kHResultFail;
    if (mayRefresh && run.refreshesLeft && std::ranges::any_of(conflicts, asksForIt)) {
        run.refreshesLeft--;
        run.isRepeated = true;
        run.dialog.SetStatus(DeployStatus::kRefreshesConflicts, run.dialog.GetPosition());
        for (CPocoConflict* const conflict : conflicts) {
            conflict->Refresh();
            run.dialog.Step();
        }
        return kHResultOK;
    }
    return std::ranges::all_of(conflicts, mayStay) ? kHResultOK : kHResultFail;
}

std::string TextOfResult(HResult code) {
    AutoDSHandle<LStrHandle> text;
    return GetErrorText(code, nullptr, text.Var()) ? LStrHandleToStdString(text.Get()) : std::to_string(code);
}

HResult RunProcessingSteps(Run& run, CBaseDeployFramework& framework, bool* failed, bool* warned) {
    CPCDeployDialog& dialog = run.dialog;
    HResult result = kHResultOK;
    while (!result && !dialog.IsCancelled()) {
        DeployStep step;
        result = framework.DoStep(dialog.IsSilent(), &step);
        *failed |= step.hasFailed;
        *warned |= step.hasWarned;
        dialog.SetPosition(dialog.GetPosition() + 1);
        if (!step.message.empty()) dialog.Report(step.message);
        if (!step.statusText.empty() && !dialog.IsSilent()) dialog.AppendStatus(step.statusText);
        if (step.status && step.status != kHResultAborted) dialog.Report("<b>" + TextOfResult(step.status) + "</b>");
        dialog.Step();
    }
    return result < 0 ? result : dialog.CheckCancel() ? kHResultAborted : result;
}

HResult Fail(const char* where, HResult result) {
    DbgMsg(kDWarnInternal) << "Deployment failed in " << where;
    return result;
}

// Runs the preprocessing until all steps are done or the user cancels.
HResult Preprocess(Run& run, CBaseDeployFramework& framework) {
    HResult result = framework.BeginPreprocessing();
    if (result < 0) return Fail("BeginPreprocessing", result);
    while (!result) {
        if (run.dialog.CheckCancel()) return kHResultAborted;
        result = framework.DoNextPreprocessStep();
        if (result < 0) return Fail("DoNextPreprocessStep", result);
    }
    return kHResultOK;
}

HResult RunDeployment(Run& run) {
    CPCDeployDialog& dialog = run.dialog;
    const DeployRequest& request = run.request;
    const bool isEmbedded = request.isEmbedded;
    dialog.ShowStart();
    CDeploymentFramework framework;
    HResult result = framework.InitializeDeployment(static_cast<uint32_t>(request.items.size()), request.items.data(),
                                                    request.mode, request.project, request.orvel);
    if (result < 0) return result;
    if (dialog.CheckCancel()) return kHResultAborted;
    dialog.SetStatus(DeployStatus::kIsPrepared, dialog.GetPosition() + 1);
    std::vector<CPocoConflict*> conflicts;
    result = framework.CollectConflicts(&conflicts);
    if (result >= 0) result = SolveConflicts(run, conflicts);
    if (result < 0) return result;
    if (run.isRepeated) return framework.EndDeployment(0), kHResultOK;

    if (dialog.CheckCancel()) return kHResultAborted;
    dialog.SetStatus(DeployStatus::kPreprocesses, dialog.GetPosition() + 1);
    result = Preprocess(run, framework);
    if (result < 0) return result;
    if (dialog.CheckCancel()) return kHResultAborted;
    uint32_t steps = 0;
    result = framework.BeginProcessing(&steps);
    if (result < 0) return Fail("BeginProcessing", result);
    if (!steps)
        dialog.SetStatus(DeployStatus::kHasNothingToDeploy,
                         isEmbedded ? dialog.GetPosition() + 1 : dialog.GetMaximum());
    if (!isEmbedded) dialog.SetStepCount(steps);
    bool failed = false, warned = false;
    if (steps) result = RunProcessingSteps(run, framework, &failed, &warned);
    if (result < 0) return result;
    dialog.ShowFinish(failed, warned, isEmbedded);
    if (!isEmbedded) dialog.AutoClose(!failed && !warned);
    framework.EndDeployment(0);
    return failed ? kHResultFail : kHResultOK;
}

// Repeats the pass until it has refreshed no conflicts.
HResult Repeat(const DeployRequest& request, const std::function<HResult(Run&)>& pass) {
    CPCDeployDialog own(true);
    CPCDeployDialog& dialog = request.dialog ? *request.dialog : own;
    // Keeps the object alive when the project is closed meanwhile.
    const auto keepsOrvel = InterfaceRef<IpzOrvel4>::Share(request.orvel);
    if (!FindSite(request.orvel)) return kHResultFail;
    Run run{request, dialog};
    for (;;) {
        run.isRepeated = false;
        const HResult result = pass(run);
        if (result < 0 || !run.isRepeated) return result;
    }
}

}  // namespace

HResult DeployProjectItems(const DeployRequest& request) {
    return Repeat(request, [](Run& run) {
        // Providers find the dialog at the site of an open project.
        const InterfaceRef site(QueryFor<IqxProjectSite9>(FindSite(run.request.orvel).Get(), kIqxProjectSite9Id));
        const DeployDialogSite attached(run.dialog);
        InterfaceRef<IUnknown> before;
        if (site) {
            if (site->GetAttachedObject(before.Var())) before.Reset();
            site->SetAttachedObject(attached.Get());
        }
        const HResult result = RunDeployment(run);
        if (site) site->SetAttachedObject(before.Get());
        return result;
    });
}

// Taking items from machines.

namespace {

struct Undeployed {
    std::vector<std::string> names;
    std::vector<ItemIdentifier> targets;
};

bool StaysThere(IpzOrvel4* orvel, const CZDIM& target, const CZDIM& item) {
    InterfaceRef<IUnknown> face;
    if (orvel->BindToItem(&target, face.Var()) < 0) return false;
    const InterfaceRef filter(QueryFor<IqxTargetActionFilter>(face.Get(), kIqxTargetActionFilterId));
    return filter && !filter->CheckUndeploy(&item);
}

HResult FindTargets(const DeployRequest& request, Undeployed* out) {
    for (const ItemIdentifier& item : request.items) {
        InterfaceRef<IqxProjectItem> its, target;
        ItemIdentifier machine;
        if (const HResult result = FindItemForIM(request.orvel, item, its.Var())) return result;
        const bool isBelow = its->GetTarget(target.Var()) >= 0 && target;
        const HResult named = (isBelow ? target : its)->GetIM(&machine);
        if (named < 0 || (!isBelow && !IsTargetIM(request.orvel, machine))) {
            DbgMsg(kDWarn) << "Trying to undeploy something that doesn't belong to a target!";
            return kHResultFail;
        }
        if (StaysThere(request.orvel, machine, item)) continue;
        wchar_t* name = nullptr;
        if (GetAssemblyItemPath(request.orvel, &item, &name) < 0) its->GetName(&name);
        out->names.push_back(TakeWideStr(name));
        out->targets.push_back(machine);
    }
    return kHResultOK;
}

HResult RunUndeployment(Run& run) {
    CPCDeployDialog& dialog = run.dialog;
    const DeployRequest& request = run.request;
    dialog.SetStatus(DeployStatus::kBegins, dialog.GetPosition() + 1);
    Undeployed items;
    HResult result = FindTargets(request, &items);
    if (result < 0) return result;
    CUndeployFramework framework(items.names, items.targets, request.project, request.orvel);
    if (dialog.CheckCancel()) return kHResultAborted;
    dialog.SetStatus(DeployStatus::kIsPrepared, dialog.GetPosition() + 1);
    std::vector<CPocoConflict*> conflicts;
    result = framework.CollectConflicts(&conflicts);
    if (result >= 0) result = SolveConflicts(run, conflicts, !request.isSilent);
    if (result < 0 || run.isRepeated) return result;

    if (Preprocess(run, framework) == kHResultAborted) return kHResultAborted;  // other failures don't end the run
    uint32_t steps = 0;
    result = framework.BeginProcessing(&steps);
    if (result < 0) return result;
    const bool isEmbedded = request.isEmbedded;
    if (!steps)
        dialog.SetStatus(DeployStatus::kHasNothingToUndeploy,
                         isEmbedded ? dialog.GetPosition() + 1 : dialog.GetMaximum());
    if (!isEmbedded) dialog.SetMaximum(dialog.GetPosition() + steps + 1);
    bool failed = false, warned = false;
    if (steps) {
        result = RunProcessingSteps(run, framework, &failed, &warned);
        if (result < 0) return result;
        dialog.SetStatus(failed ? DeployStatus::kUndeployFailed : DeployStatus::kUndeployed,
                         isEmbedded ? dialog.GetPosition() : dialog.GetMaximum());
    }
    if (!isEmbedded) dialog.AutoClose(!failed);
    framework.EndDeployment(1);
    return failed ? kHResultFail : kHResultOK;
}

}  // namespace

// Providers hear twice that assemblies are coming or going, once for the whole and once for each pass: they have always
// been told so.
HResult UndeployProjectItems(const DeployRequest& request) {
    const auto orvel = InterfaceRef<IpzOrvel4>::Share(request.orvel);
    BeginAssemblyDeployment(orvel.Get());
    const HResult result = Repeat(request, RunUndeployment);
    EndAssemblyDeployment(orvel.Get());
    return result;
}
