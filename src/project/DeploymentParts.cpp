/*
 * Takes a deployment through phases: Prepare starts a copy operation, BeginProcessing starts the
 * main phase, DoNextProcessStep reports one step per call, and EndDeployment closes it. Both
 * wrappers share m_operation and m_root, which BeginOperation fills. Deploying one by one, the
 * copy operation does its work in the main phase. For assemblies it runs in the preprocessing
 * phase, and the deployment service takes over only when all those steps succeeded. Negative
 * results are failures; 1 says that no step is left.
 */
#include "project/DeploymentParts.h"

#include <unordered_set>

#include "mgcore/ResourceManager.h"
#include "mgcore/StringUtils.h"
#include "project/ComObject.h"
#include "project/ProjectTexts.h"

constexpr HResult kHResultDone = 1;

// Walks depth first with a stack of its own instead of recursion, parents before children. With A
// over B and C, and B over D, the result is A, B, D, C. A null node gives an empty list.
std::vector<CPocoItem*> FlattenNodes(CPocoItem* node) {
    std::vector<CPocoItem*> found, waiting;  // waiting: the last item is visited next
    std::unordered_set<const CPocoItem*> known;
    if (node) waiting.push_back(node);
    while (!waiting.empty()) {
        CPocoItem* const next = waiting.back();
        waiting.pop_back();
        // A node with two parents can be waiting twice. The first visit decides its place, and a
        // cycle ends here.
        if (!known.insert(next).second) continue;
        found.push_back(next);
        const std::vector<CPocoItem*>& children = next->GetChildren();
        // Added in reverse, so that the first child is at the back and is visited next.
        waiting.insert(waiting.end(), children.rbegin(), children.rend());
    }
    return found;
}

CDeploymentBase::CDeploymentBase(IUnknown* observer, IpzOrvel4* orvel, std::vector<ItemIdentifier> items)
    : m_observer(InterfaceRef<IUnknown>::Share(observer)),
      m_orvel(InterfaceRef<IpzOrvel4>::Share(orvel)),
      m_items(std::move(items)) {}

HResult CDeploymentBase::BeginOperation(std::vector<CopyExpert> experts, IUnknown* context) {
    CopyFramework framework;
    if (const HResult result = LoadCopyFramework(m_orvel.Get(), experts, &framework); result < 0) return result;
    // The experts are moved away here, so LoadCopyFramework has to read them before.
    m_operation =
        std::make_shared<CPocoManager>(std::move(framework), m_observer.Get(), m_orvel.Get(),
                                       std::make_shared<std::vector<CopyExpert>>(std::move(experts)), context);
    return m_operation->Begin(&m_root);
}

HResult CDeploymentBase::CollectConflicts(std::vector<CPocoConflict*>* out) {
    if (!m_operation) return kHResultNullPointer;
    // Only the first call asks the operation. The flag, not the size of the list, decides, so an
    // empty list isn't fetched again.
    if (!std::exchange(m_hasConflicts, true)) m_operation->GetConflicts(&m_conflicts);
    *out = m_conflicts;
    return kHResultOK;
}

// Deploying items one by one.

HResult CRTDeploymentWrapper::Prepare() {
    InterfaceRef<IqxProjectDeployContext> context;
    std::vector<CopyExpert> experts;
    HResult result = NewProjectDeployContext(m_items.data(), static_cast<uint32_t>(m_items.size()), context.Var());
    if (result >= 0) result = CollectDeploymentExperts(m_orvel.Get(), &experts);
    return result < 0 ? result : BeginOperation(std::move(experts), context.Get());
}
HResult CRTDeploymentWrapper::BeginProcessing(uint32_t* steps) {
    if (!m_operation || !m_root) return kHResultNullPointer;
    return m_operation->StartCopy(FlattenNodes(m_root), steps);
}
// The destructor calls this again with false, so Finish has to accept a second call, even after a
// cancel.
HResult CRTDeploymentWrapper::EndDeployment(bool isCancelled) {
    if (!m_operation) return kHResultNullPointer;
    m_operation->Finish(isCancelled);
    return kHResultOK;
}

// Finds the text between two marks; false unless both are there, in this order.
static bool FindSpan(const std::string& text, const std::string& mark, std::string* span) {
    const size_t begin = text.find('<' + mark + '>'), end = text.find("</" + mark + '>');
    if (begin == std::string::npos || end == std::string::npos || end < begin) return false;
    // Skips the mark with its two brackets. For "<err>disk</err>", begin is 0, first is 5 and end
    // is 9, which leaves the 4 characters of "disk". Only the first span of a mark is found.
    const size_t first = begin + mark.size() + 2;
    *span = text.substr(first, end - first);
    return true;
}

HResult CRTDeploymentWrapper::DoNextProcessStep(bool isSilent, DeployStep* step) {
    constexpr int32_t kTexts = 760, kDeploys = 2, kHasFailed = 3;
    if (!m_operation) return kHResultNullPointer;
    step->hasFailed = false;
    CPocoItem* item = nullptr;
    // Nothing is left to do: the message in the step isn't touched.
    if (m_operation->GetCurrentItem(&item)) return kHResultDone;
    step->message = GetAppIndString(kTexts, kDeploys) + "\n";
    StdStringReplaceFirst(&step->message, "%s", item ? item->GetName() : std::string());
    std::vector<CopyReportEntry> messages;
    const HResult result = m_operation->TakeReport(&messages);
    std::string all, span;
    // Joined before the search, so a span may open in one entry and close in another. Texts "a"
    // and "b" give "a;b".
    for (const CopyReportEntry& message : messages) all += (&message == messages.data() ? "" : ";") + message.text;
    if (FindSpan(all, "std", &span)) step->message += span;
    if (FindSpan(all, "err", &span)) {
        step->message += "<b>" + span + "</b>";
        step->hasFailed = true;
    }
    if (FindSpan(all, "wrn", &span)) {
        step->message += "<b>" + span + "</b>";
        step->hasWarned = true;
    }
    if (FindSpan(all, "rsc", &span)) step->statusText = span;
    if (result < 0) {
        step->hasFailed = true;
        if (messages.empty()) step->message += "<b>" + GetAppIndString(kTexts, kHasFailed) + "</b>";
        // A silent caller gets the error itself. Otherwise the failure shows only in hasFailed,
        // and kHResultDone ends the run.
        return isSilent ? result : kHResultDone;
    }
    // Looks ahead after the report was taken: the last step already gives kHResultDone, so its
    // message must still be shown.
    return m_operation->GetCurrentItem(&item) ? kHResultDone : kHResultOK;
}

// Deploying items as assemblies.

CAssemblyDeploymentWrapper::CAssemblyDeploymentWrapper(IUnknown* observer, IpzOrvel4* orvel,
                                                       std::vector<ItemIdentifier> items, uint32_t mode)
    : CDeploymentBase(observer, orvel, std::move(items)), m_mode(mode) {
    // A constructor can't return an error: if a call here fails, m_deployment stays null and
    // Prepare gives kHResultFail.
    const InterfaceRef services(QueryFor<IpzServiceProvider>(orvel, kIpzServiceProviderId));
    void* found = nullptr;
    if (services && !services->QueryService(kIqxProjectAssemblyServiceId, kIqxProjectAssemblyServiceId, &found) &&
        found)
        InterfaceRef(static_cast<IqxProjectAssemblyService*>(found))->CreateAssemblyDeployment(m_deployment.Var());
}

InterfaceList<IqxAssemblyObject> CAssemblyDeploymentWrapper::GetAssemblies() const {
    uint32_t count = 0;
    IqxAssemblyObject** list = nullptr;
    // Without a context, or on failure, the list is empty and the callers' loops do nothing.
    if (!m_context || m_context->GetAssemblies(&count, &list) < 0) return {};
    return TakeInterfaces(list, count);
}
HResult CAssemblyDeploymentWrapper::CompleteAssemblies() const {
    // Skips assemblies with a state other than 0 and stops at the first failure, unlike the
    // destructor, which completes them all and ignores the results.
    for (const InterfaceRef<IqxAssemblyObject>& one : GetAssemblies())
        if (one && !one->GetState())
            if (const HResult result = one->Complete(nullptr); result < 0) return result;
    return kHResultOK;
}
CAssemblyDeploymentWrapper::~CAssemblyDeploymentWrapper() {
    CAssemblyDeploymentWrapper::EndDeployment(false);
    for (const InterfaceRef<IqxAssemblyObject>& one : GetAssemblies()) {
        if (!one) continue;
        one->Complete(nullptr);
        one->CleanUp();
    }
    // Comes last, since GetAssemblies asks this context for the list.
    if (m_context) m_context->End();
}

HResult CAssemblyDeploymentWrapper::Prepare() {
    if (!m_deployment) return kHResultFail;
    const auto given = static_cast<uint32_t>(m_items.size());
    // Only the newer interface takes m_mode; with the older one the mode has no effect.
    const InterfaceRef newer(
        QueryFor<IqxAssemblyDeploymentWrapper2>(m_deployment.Get(), kIqxAssemblyDeploymentWrapper2Id));
    InterfaceRef<IUnknown> context;
    uint32_t count = 0;
    CZDIM* items = nullptr;
    HResult result = newer ? newer->ExpandWithMode(given, m_items.data(), m_mode, context.Var(), &count, &items)
                           : m_deployment->Expand(given, m_items.data(), context.Var(), &count, &items);
    if (result < 0) return result;
    // From here on m_items holds the expanded list, which may differ in length from the given one.
    m_items.clear();
    for (uint32_t i = 0; items && i < count; i++) {
        m_items.emplace_back(items[i]);
        // Frees what the element holds; the call to free below gives back only the array.
        ItemIdentifier::Clear(&items[i]);
    }
    std::free(items);
    // m_root came from the operation dropped here, so both go together. With an empty list they
    // stay null, and the later phases find nothing to do.
    m_operation.reset();
    m_root = nullptr;
    if (m_items.empty()) return kHResultOK;
    m_context.Reset(QueryFor<IqxAssemblyDeployContext>(context.Get(), kIqxAssemblyDeployContextId));
    if (!m_context) return kHResultNoInterface;
    std::vector<CopyExpert> experts;
    result = CollectAssemblyExperts(m_orvel.Get(), &experts);
    return result < 0 ? result : BeginOperation(std::move(experts), m_context.Get());
}
HResult CAssemblyDeploymentWrapper::BeginPreprocessing() {
    return m_operation ? m_operation->StartCopy(FlattenNodes(m_root), &m_stepCount) : kHResultOK;
}
HResult CAssemblyDeploymentWrapper::DoNextPreprocessStep() {
    CPocoItem* current = nullptr;
    std::vector<CopyReportEntry> ignored;
    if (!m_operation || m_operation->GetCurrentItem(&current)) return kHResultDone;
    // A failed step cancels the operation and isn't counted, so m_stepsDone stays below
    // m_stepCount.
    if (const HResult result = m_operation->TakeReport(&ignored); result < 0) {
        m_operation->Finish(true);
        return result;
    }
    m_stepsDone++;
    return kHResultOK;
}
HResult CAssemblyDeploymentWrapper::BeginProcessing(uint32_t* steps) {
    *steps = 0;
    if (!m_deployment || !m_operation || !m_root || m_items.empty()) return kHResultOK;
    // With 5 steps and 4 done, the copy is finished as cancelled, the service isn't started and
    // steps stays 0. A count of 0 is treated alike.
    const bool isComplete = m_stepCount && m_stepsDone == m_stepCount;
    m_operation->Finish(!isComplete);
    return isComplete ? m_deployment->BeginProcessing(steps) : kHResultOK;
}
HResult CAssemblyDeploymentWrapper::DoNextProcessStep(bool, DeployStep* step) {
    if (!m_deployment || !m_operation) return kHResultDone;
    wchar_t* message = nullptr;
    const HResult result = m_deployment->DoNextStep(&step->status, &message);
    step->message = TakeWideStr(message);
    // A failure rules out a warning: result 0 with status 1 warns, while a negative result with
    // status 1 only fails.
    step->hasFailed = result < 0 || step->status < 0;
    step->hasWarned = result >= 0 && step->status > 0;
    return result;
}
HResult CAssemblyDeploymentWrapper::EndDeployment(bool isCancelled) {
    return m_deployment && m_operation ? m_deployment->EndDeployment(isCancelled) : kHResultOK;
}
