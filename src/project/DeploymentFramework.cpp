#include "project/DeploymentFramework.h"

#include <algorithm>

#include "mgcore/DebugStream.h"
#include "mgcore/ResourceManager.h"
#include "project/AssemblyUndeploy.h"
#include "project/ComObject.h"
#include "project/DependencyManager.h"
#include "project/ProjectTexts.h"
#include "project/Providers.h"
#include "wuq_shared/osdep/WideStr.h"

constexpr HResult kHResultDone = 1;

static void TellProviders(IpzOrvel4* orvel, HResult (IqxAssemblyDeployment::*what)()) {
    VisitProviders(orvel, [what](HResult result, IUnknown* provider, const QXGuidType&) {
        const InterfaceRef its(QueryFor<IqxAssemblyDeployment>(provider, kIqxAssemblyDeploymentId));
        return result >= 0 && (!its || (its.Get()->*what)() >= 0);
    });
}
void BeginAssemblyDeployment(IpzOrvel4* orvel) {
    TellProviders(orvel, &IqxAssemblyDeployment::BeginAssemblyDeployment);
}
void EndAssemblyDeployment(IpzOrvel4* orvel) {
    TellProviders(orvel, &IqxAssemblyDeployment::EndAssemblyDeployment);
}

// The functions that modules call.

HResult CBaseDeployFramework::QueryInterface(const InterfaceId& id, void** out) {
    if (!out) return kHResultNullPointer;
    *out = nullptr;
    if (!IsIUnknownId(id) && id != kIqxDeploymentFrameworkId) return kHResultNoInterface;
    *out = static_cast<IqxDeploymentFramework*>(this);
    AddRef();
    return kHResultOK;
}
uint32_t CBaseDeployFramework::Release() {
    const uint32_t count = --m_count;
    if (!count && m_endsByRelease) delete this;
    return count;
}
HResult CBaseDeployFramework::GetConflictWrappers(uint32_t* count, IqxPocoConflictWrapper*** out) {
    if (!count || !out) return kHResultNullPointer;
    std::vector<CPocoConflict*> conflicts;
    CollectConflicts(&conflicts);
    InterfaceList<IqxPocoConflictWrapper> wrappers;
    for (CPocoConflict* const one : conflicts) wrappers.emplace_back(NewPocoConflictWrapper(one));
    return GiveInterfaces(std::move(wrappers), count, out);
}
HResult CBaseDeployFramework::GetItemWrappers(uint32_t* count, IqxPocoItemWrapper*** out) {
    if (!count || !out) return kHResultNullPointer;
    InterfaceList<IqxPocoItemWrapper> wrappers;
    for (CPocoItem* const one : GetRootItems()) wrappers.emplace_back(NewPocoItemWrapper(one));
    return GiveInterfaces(std::move(wrappers), count, out);
}
HResult CBaseDeployFramework::GetItemWrapper(CZDIM item, IqxPocoItemWrapper** out) {
    if (!out) return kHResultNullPointer;
    *out = NewPocoItemWrapper(FindItem(item));
    return kHResultOK;
}
HResult CBaseDeployFramework::DoNextProcessStep(HResult* status, wchar_t** message, wchar_t** statusText,
                                                uint32_t silent, uint32_t* failed, uint32_t* warned) {
    DeployStep step;
    const HResult result = DoStep(silent != 0, &step);
    if (status) *status = step.status;
    if (message) GiveWideStr(step.message, message);
    if (statusText && !step.statusText.empty()) GiveWideStr(step.statusText, statusText);
    if (failed) *failed = step.hasFailed;
    if (warned) *warned = step.hasWarned;
    return result;
}

// Deploying items.

static void ShowOnlyWhatGoesAlike(IpzOrvel4* orvel) {
    const InterfaceRef services(QueryFor<IpzServiceProvider>(orvel, kIpzServiceProviderId));
    void* found = nullptr;
    if (!services || services->QueryService(kIqxDependencyServiceId, kIqxDependencyServiceId, &found) || !found) return;
    InterfaceRef<IqxDependencyManager> manager;
    if (InterfaceRef(static_cast<IqxDependencyService*>(found))->GetDependencyManager(manager.Var()) < 0) return;
    const InterfaceRef newer(QueryFor<IqxDependencyManager2>(manager.Get(), kIqxDependencyManager2Id));
    if (newer) newer->SetFilterMode(0);
}

HResult CDeploymentFramework::InitializeDeployment(uint32_t count, const CZDIM* items, uint32_t mode,
                                                   IUnknown* observer, IpzOrvel4* orvel) {
    if (!orvel || (count && !items)) return kHResultNullPointer;
    m_orvel = InterfaceRef<IpzOrvel4>::Share(orvel);
    std::vector<ItemIdentifier> ordinary, assemblies;
    for (uint32_t i = 0; i < count; i++)
        (IsAssemblyDeployable(orvel, items[i]) ? assemblies : ordinary).emplace_back(items[i]);
    if (mode == kOnlyAssemblies) ordinary.clear();
    if (!assemblies.empty()) {
        BeginAssemblyDeployment(orvel);
        m_hasBegun = true;
    }
    ShowOnlyWhatGoesAlike(orvel);
    if (!ordinary.empty()) {  // an error here isn't lost: processing fails, too
        m_ordinary.its = std::make_unique<CRTDeploymentWrapper>(observer, orvel, std::move(ordinary));
        m_ordinary.its->Prepare();
    }
    if (assemblies.empty()) return kHResultOK;
    m_assemblies.its = std::make_unique<CAssemblyDeploymentWrapper>(observer, orvel, std::move(assemblies), mode);
    return m_assemblies.its->Prepare();
}
CDeploymentFramework::~CDeploymentFramework() {
    CDeploymentFramework::EndDeployment(m_ordinary.processes || m_assemblies.processes);
    if (m_hasBegun) EndAssemblyDeployment(m_orvel.Get());
    m_assemblies.its.reset();
    m_ordinary.its.reset();
}

HResult CDeploymentFramework::BeginPreprocessing() {
    HResult result = kHResultOK;
    for (Part* const part : {&m_ordinary, &m_assemblies}) {
        if (!part->its) continue;
        result = part->its->BeginPreprocessing();
        if (result < 0) return result;
        part->preprocesses = true;
    }
    return result;
}
HResult CDeploymentFramework::DoNextPreprocessStep() {
    Part* const part = m_ordinary.preprocesses ? &m_ordinary : m_assemblies.preprocesses ? &m_assemblies : nullptr;
    if (!part) return kHResultDone;
    const HResult result = part->its->DoNextPreprocessStep();
    if (result < 0) return result;
    if (result == kHResultDone) part->preprocesses = false;
    return m_ordinary.preprocesses || m_assemblies.preprocesses ? kHResultOK : kHResultDone;
}
HResult CDeploymentFramework::BeginProcessing(uint32_t* steps) {
    HResult result = kHResultOK;
    uint32_t total = 0;
    for (Part* const part : {&m_ordinary, &m_assemblies}) {
        if (!part->its) continue;
        uint32_t its = 0;
        result = part->its->BeginProcessing(&its);
        if (result < 0) return result;
        total += its;
        part->processes = true;
    }
    if (steps) *steps = total;
    return result;
}
HResult CDeploymentFramework::DoStep(bool isSilent, DeployStep* step) {
    Part* const part = m_ordinary.processes ? &m_ordinary : m_assemblies.processes ? &m_assemblies : nullptr;
    if (!part) return kHResultDone;
    const HResult result = part->its->DoNextProcessStep(isSilent, step);
    if (result < 0) m_ordinary.processes = m_assemblies.processes = false;
    if (result < 0) return result;
    if (result == kHResultDone) part->processes = false;
    return m_ordinary.processes || m_assemblies.processes ? kHResultOK : kHResultDone;
}
HResult CDeploymentFramework::EndDeployment(uint32_t isCancelled) {
    if (m_ordinary.its) m_ordinary.its->EndDeployment(isCancelled != 0);
    if (!m_assemblies.its) return kHResultOK;
    const HResult result = static_cast<const CAssemblyDeploymentWrapper&>(*m_assemblies.its).CompleteAssemblies();
    m_assemblies.its->EndDeployment(isCancelled != 0);
    return result;
}

HResult CDeploymentFramework::CollectConflicts(std::vector<CPocoConflict*>* out) {
    HResult result = kHResultOK;
    for (const Part* const part : {&m_ordinary, &m_assemblies}) {
        std::vector<CPocoConflict*> its;
        if (!part->its) continue;
        result = part->its->CollectConflicts(&its);
        if (result < 0) return result;
        out->insert(out->end(), its.begin(), its.end());
    }
    return result;
}
std::vector<CPocoItem*> CDeploymentFramework::GetRootItems() {
    std::vector<CPocoItem*> roots;
    for (const Part* const part : {&m_assemblies, &m_ordinary})
        if (part->its && part->its->GetOperation()) roots.push_back(part->its->GetOperation()->GetTopItem());
    return roots;
}
CPocoItem* CDeploymentFramework::FindItem(const CZDIM& identity) {
    for (const Part* const part : {&m_assemblies, &m_ordinary})
        if (CPocoManager* const operation = part->its ? part->its->GetOperation() : nullptr)
            if (CPocoItem* const found = operation->FindItem(identity)) return found;
    return nullptr;
}

// Taking items from machines.

CUndeployFramework::CUndeployFramework(const std::vector<std::string>& names,
                                       const std::vector<ItemIdentifier>& targets, IUnknown* observer, IpzOrvel4* orvel)
    : m_orvel(InterfaceRef<IpzOrvel4>::Share(orvel)) {
    BeginAssemblyDeployment(orvel);
    NewAssemblyUndeployContext(m_context.Var());
    std::vector<const wchar_t*> texts;
    std::vector<std::unique_ptr<WideStrHolder>> holders;
    for (const std::string& name : names) {
        holders.push_back(std::make_unique<WideStrHolder>());
        holders.back()->Attach(NewWideStr(name), true);
        texts.push_back(holders.back()->Get());
    }
    // Records that borrow names and arrays from the identifiers.
    const std::vector<CZDIM> records(targets.begin(), targets.end());
    m_connected = m_context->AddAssemblies(static_cast<uint32_t>(texts.size()), texts.data(), records.data(), orvel);
    std::vector<ItemIdentifier> known;
    for (const ItemIdentifier& target : targets) {
        const auto isIt = [&](const ItemIdentifier& one) { return !CompareItemIdentifiers(one, target); };
        if (std::any_of(known.begin(), known.end(), isIt)) continue;
        known.push_back(target);
        Host host;
        m_context->GetEndPoint(&target, host.endPoint.Var());
        if (host.endPoint && host.endPoint->Lock() < 0)
            DbgMsg(kDWarnInternal) << "Unable to acquire the lock for the endpoint";
        m_hosts.push_back(std::move(host));
    }
    std::vector<CopyExpert> experts;
    CopyFramework framework;
    if (CollectUndeploymentRecords(orvel, &experts) < 0 || LoadCopyFramework(orvel, experts, &framework) < 0) return;
    m_operation =
        std::make_shared<CPocoManager>(std::move(framework), observer, orvel,
                                       std::make_shared<std::vector<CopyExpert>>(std::move(experts)), m_context.Get());
    m_operation->Begin(&m_root);
}
CUndeployFramework::~CUndeployFramework() {
    CUndeployFramework::EndDeployment(0);
    EndAssemblyDeployment(m_orvel.Get());
}

HResult CUndeployFramework::BeginPreprocessing() {
    if (!m_operation || !m_root) return kHResultNullPointer;
    uint32_t steps = 0;
    return m_operation->StartCopy(FlattenNodes(m_root), &steps);
}
HResult CUndeployFramework::DoNextPreprocessStep() {
    CPocoItem* current = nullptr;
    std::vector<CopyReportEntry> ignored;
    if (!m_operation) return kHResultNullPointer;
    if (m_operation->GetCurrentItem(&current)) return kHResultDone;
    const HResult result = m_operation->TakeReport(&ignored);
    if (result < 0) m_operation->Finish(true);
    return result < 0 ? result : m_operation->GetCurrentItem(&current) ? kHResultDone : result;
}
HResult CUndeployFramework::BeginProcessing(uint32_t* steps) {
    uint32_t total = 0;
    if (steps) *steps = 0;
    if (m_connected < 0) return m_connected;
    for (Host& host : m_hosts) {
        if (!host.endPoint) return kHResultFail;
        if (const HResult result = host.endPoint->GetStepCount(&host.stepsLeft)) return result;
        total += host.stepsLeft;
    }
    if (steps) *steps = total;
    return kHResultOK;
}
HResult CUndeployFramework::DoStep(bool, DeployStep* step) {
    constexpr int32_t kTexts = 760, kRemoves = 21;
    const auto hasSteps = [](const Host& host) { return host.stepsLeft != 0; };
    const auto host = std::find_if(m_hosts.begin(), m_hosts.end(), hasSteps);
    if (host == m_hosts.end()) return kHResultDone;
    if (!host->endPoint) return kHResultFail;
    wchar_t* text = nullptr;
    const HResult result = host->endPoint->DoNextStep(&step->status, &text);
    step->message = GetAppIndString(kTexts, kRemoves) + TakeWideStr(text);
    step->hasFailed = result < 0 || step->status < 0;
    step->hasWarned = result >= 0 && step->status > 0;
    if (result) return result;
    host->stepsLeft--;
    return std::any_of(host, m_hosts.end(), hasSteps) ? kHResultOK : kHResultDone;
}
HResult CUndeployFramework::EndDeployment(uint32_t) {
    for (const Host& host : std::exchange(m_hosts, {}))
        if (host.endPoint && host.endPoint->Unlock() < 0) DbgMsg(kDWarnInternal) << "Unable to unlock for the endpoint";
    m_context->ReleaseEndPoints();
    return kHResultOK;
}

HResult CUndeployFramework::CollectConflicts(std::vector<CPocoConflict*>* out) {
    if (!m_operation) return kHResultNullPointer;
    if (!std::exchange(m_hasConflicts, true)) m_operation->GetConflicts(&m_conflicts);
    *out = m_conflicts;
    return kHResultOK;
}
std::vector<CPocoItem*> CUndeployFramework::GetRootItems() {
    return m_operation ? std::vector<CPocoItem*>{m_operation->GetTopItem()} : std::vector<CPocoItem*>();
}
CPocoItem* CUndeployFramework::FindItem(const CZDIM& identity) {
    return m_operation ? m_operation->FindItem(identity) : nullptr;
}
