/*
 * Creates, finds and closes contexts. A context lives in two places: the list for the UI thread,
 * and a cookie jar whose cookie is its number and whose copy of flags, search key and refusal
 * other threads may read, so a change to these must reach both. Make registers a context step by
 * step and undoes everything on failure. Releasing the last reference, or ending the last method,
 * posts an event that closes the context by number if it is still unused. Observers may close the
 * context during a notification, so code after one must not touch the object unchecked.
 */
#include "context/QXContext.h"

#include <algorithm>
#include <utility>

#include "context/Above.h"
#include "context/BoundFile.h"
#include "context/ContextConfig.h"
#include "context/ContextParts.h"
#include "context/ExecBehaviors.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/CookieManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "mgcore/Strings.h"
#include "tdutils/Above.h"
#include "tracing/DesktopTrace.h"
#include "vi/TagDataTable.h"
#include "vi/VI.h"
#include "vi/VIDisposal.h"
#include "windows/EventQueue.h"

namespace {

constexpr uint32_t kPrivateSearchKey = 0xAAAAAAAA;  // atomic contexts have keys above this one

// A context with the data that any thread may ask for. The list of contexts is for the UI thread.
struct Known {
    QXContext* context;
    uint32_t flags, searchKey;
    bool refusesReferences;
};
CookieJar<Known> gContexts;
// The range check matters because cookies have 32 bits: without it, 0x100000005 would be cut to 5
// and find another context. The jar is invalid while there are no contexts.
bool FindKnown(uint64_t number, Known* known) {
    return number && number <= UINT32_MAX && gContexts.IsValid() &&
           !gContexts.GetCookieInfo(static_cast<MagicCookie>(number), known);
}
// The vector is never destroyed, so it can still be used while the program's static objects go
// away.
std::vector<QXContext*>& Contexts() {
    static auto& contexts = *new std::vector<QXContext*>;
    return contexts;
}

// Runs in the constructor, before the new context is in the list, so the context doesn't meet its
// own key.
uint32_t SearchKeyFor(uint32_t flags) {
    if (flags & kUserPriorityContext) return 0;
    if (!(flags & kAtomicContext)) return flags & kPrivateContext ? kPrivateSearchKey : 0;
    // Takes the lowest free key: if 0xAAAAAAAB is in use, the next atomic context gets 0xAAAAAAAC.
    // Keys of deleted contexts are free again.
    uint32_t key = kPrivateSearchKey + 1;
    const auto isUsed = [&key](const QXContext* context) { return context->GetSearchKey() == key; };
    while (std::any_of(Contexts().begin(), Contexts().end(), isUsed)) key++;
    return key;
}

// Runs later from the event queue. The context may have closed or be in use again by then, so it
// is looked up by number and checked anew.
void CloseUnused(uint64_t number, uint64_t, uint64_t, uint64_t) {
    QXContext* const context = QXContext::Find(number);
    if (context && !context->IsUsed() && !ClosesAfterLoad(number)) context->CloseNow();
}

}  // namespace

// Each test sees the flags that the earlier ones left. A non-private context with both
// kAtomicContext and kUserPriorityContext loses the first in the second test and the other in the
// third.
uint32_t CheckContextFlags(uint32_t flags) {
    const auto drop = [&flags](uint32_t flag, int32_t severity, const char* why) {
        DbgMsg(severity) << why;
        flags &= ~flag;
    };
    if (flags & kPrivateButAllowSaveChanges && !(flags & kPrivateContext))
        drop(kPrivateButAllowSaveChanges, kDWarn,
             "Non-private context constructed with kPrivateButAllowSaveChanges, which is illegal. Removing "
             "kPrivateButAllowSaveChanges flag.");
    if (flags & kUserPriorityContext && flags & kAtomicContext)
        drop(kAtomicContext, kDWarn,
             "Context constructed with kUserPriorityContext and kAtomicContext flags, which are contradictary. "
             "Defaulting to kUserPriorityContext.");
    if (flags & kUserPriorityContext && !(flags & kPrivateContext))
        drop(kUserPriorityContext, kDWarnInternal,
             "Non-private context constructed with kUserPriorityContext, which is illegal. Removing "
             "kUserPriorityContext flag.");
    if (flags & kApplyChanges_ReaderContext && flags & kApplyChanges_NoParticipation)
        drop(kApplyChanges_ReaderContext, kDWarnInternal,
             "Context constructed with kApplyChanges_NoParticipation and kApplyChanges_ReaderContext, which are "
             "contradictory. Defaulting to kApplyChanges_NoParticipation");
    return flags;
}

QXContext::QXContext(const std::string& name, uint32_t flags)
    : m_name(name), m_flags(flags), m_searchKey(SearchKeyFor(flags)) {
    CToPStr(m_name.c_str(), m_shortName);
}
ContextParts::ContextParts(uint64_t context) : routes(context) {}
ContextParts::~ContextParts() = default;

// Also cleans up after a Make that stopped halfway, when m_parts may be null and m_number 0.
QXContext::~QXContext() {
    if (CompNode* const node = m_parts ? m_parts->node.get() : nullptr) {
        if (QXTarget* const target = node->GetTarget()) target->UnregisterContext(m_number);
        std::erase(node->m_contexts, this);
    }
    ForgetContextConfig(m_number);
    SetBoundFile(m_number, nullptr);
    std::erase(Contexts(), this);
    if (m_number) gContexts.DisposeCookie(static_cast<MagicCookie>(m_number));
    // The last context takes the jar with it; Make creates a new one when needed.
    if (Contexts().empty()) gContexts.Dispose();
    // Comes last because the parts hold a reference that keeps the node alive, and the node is
    // used above.
    delete m_parts;
}

// Returns null exactly when *err is set. The node may be null; the context then belongs to none.
QXContext* QXContext::Make(MgErr* err, const ContextRequest& request, CompNode* node) {
    *err = request.name.empty() ? kErrNoContextName : MgErr{kErrNone};
    if (!*err && !gContexts.IsValid()) *err = gContexts.Create();
    if (*err) return nullptr;
    QXContext* context = nullptr;
    *err = TryMgErr([&]() -> MgErr {
        // Space is reserved first so that the push_back calls below can't fail for lack of memory
        // once the context exists.
        Contexts().reserve(Contexts().size() + 1);
        if (node) node->m_contexts.reserve(node->m_contexts.size() + 1);
        context = new QXContext(request.name, CheckContextFlags(request.flags));
        Contexts().push_back(context);
        // The number must exist before the steps below, which pass it to the parts, the binding,
        // the target and the configuration.
        context->m_number = gContexts.NewCookie({context, context->m_flags, context->m_searchKey, false});
        if (!context->m_number) return kErrNoMemory;
        ContextParts& parts = *(context->m_parts = new ContextParts(context->m_number));
        parts.settings = request.settings;
        parts.openId = request.openId;
        parts.binding = request.binding;
        if (!parts.binding) {
            const QXTarget* const target = node ? node->GetTarget() : nullptr;
            parts.binding = std::make_shared<LocalHostBinding>(target ? target->GetSettings()
                                                                      : HoldSettings(CfgGetConfigManager()));
        }
        parts.binding->SetContext(context->m_number);
        if (node) {
            parts.node = node->shared_from_this();
            node->m_contexts.push_back(context);
            if (QXTarget* const target = node->GetTarget()) target->RegisterContext(context->m_number);
        }
        LoadConfigEntries(context->m_number, request.settings.get());
        QXTarget* const target = node ? node->GetTarget() : nullptr;
        const MgErr failed = target ? SetTargetExecBehavior(*context, target->CreateExecBehavior()) : kErrNone;
        // A behavior that is still connecting in the background counts as success.
        return failed == kErrInProgress ? MgErr{kErrNone} : failed;
    });
    if (!*err) {
        WatchTagsOf(*context);
        StartDebugServerIfEnabled(context->m_number);
        return context;
    }
    // Takes the behavior away while the context still exists. context is null if the failure came
    // before its construction.
    if (context) SetTargetExecBehavior(*context, nullptr);
    delete context;
    return nullptr;
}
// The name must be free on the local host only; contexts of other nodes may have the same one.
QXContext* QXContext::Open(MgErr* err, const std::string& name, uint32_t flags) {
    ContextRequest request;
    request.name = name;
    request.flags = flags;
    request.mustBeNew = true;
    const CompNode::Ptr node = GetLocalHost();
    *err = FindByName(name) ? kErrNameUsed : MgErr{kErrNone};
    if (*err) return nullptr;
    return node ? node->OpenQXContextObj(err, request) : Make(err, request, nullptr);
}

QXContext* QXContext::Find(uint64_t number) {
    Known known;
    return FindKnown(number, &known) ? known.context : nullptr;
}
QXContext* QXContext::FindByName(const std::string& name) {
    const CompNode::Ptr node = GetLocalHost();
    // A closing context is skipped, so its name can be used again before it is gone.
    for (QXContext* const context : All())
        if (context->m_name == name && context->m_parts->node == node && !context->m_isClosing) return context;
    return nullptr;
}
const std::vector<QXContext*>& QXContext::All() {
    return Contexts();
}

uint32_t QXContext::TotalRefCnt() const {
    return m_references + m_methods + CountApplicationRefs(m_number);
}
// After false, the caller must not call EndMethod, as nothing was counted.
bool QXContext::BeginMethod() {
    if (!m_refusesReferences) m_methods++;
    return !m_refusesReferences;
}
// The test for 0 keeps the count from wrapping around. Closing is left to an event, so the object
// outlives this call.
void QXContext::EndMethod() {
    if (m_methods && !--m_methods) PostPurgeContext(m_number);
}
void QXContext::TakeNoPartInChanges() {
    const uint32_t flags = (m_flags & ~uint32_t{kApplyChanges_ReaderContext}) | kApplyChanges_NoParticipation;
    // The store is atomic because other threads may read the flags. The copy in the jar follows,
    // since GetContextFlags answers from there.
    __atomic_store_n(&m_flags, flags, __ATOMIC_RELAXED);
    gContexts.SetCookieInfo(static_cast<MagicCookie>(m_number), {this, m_flags, m_searchKey, m_refusesReferences});
}
// Nothing sets this back: once a context refuses references, it does so until it is deleted.
void QXContext::RefuseReferences() {
    m_refusesReferences = true;
    gContexts.SetCookieInfo(static_cast<MagicCookie>(m_number), {this, m_flags, m_searchKey, true});
}
void PostPurgeContext(uint64_t number) {
    PostUserProcEvent(CloseUnused, number, 0, 0, 0, true);
}
// Returns the references left. That can be 0 for a context that stays open because it is still in
// use. Further calls at 0 don't lower the count.
uint32_t QXContext::ReleaseRef() {
    if (m_references) m_references--;
    if (m_references || m_isClosing || IsUsed()) return m_references;
    RefuseReferences();
    // After CloseNow the object is deleted, so the result is a constant and not the member.
    if (PostUserProcEvent(CloseUnused, m_number, 0, 0, 0, true)) CloseNow();  // the event queue is closed already
    return 0;
}

// Deletes the object. The order counts: new references are refused first, and observers hear of
// the end while the context can still be found by its number.
void QXContext::CloseNow() {
    if (m_isClosing) return;
    // Stops a second call that comes from one of the steps below, such as an observer that closes
    // the context.
    m_isClosing = true;
    RefuseReferences();
    CloseServerOf(m_number);
    CleanUpTestSet(m_number);
    // VIs that are still loaded are only reported; closing goes on.
    if (firstVI) {
        DebugStream message(QX_SOURCE_NAME, __LINE__, kDWarn);
        DbgFmtQXContext(message << "During destruction, VIs still loaded in context ", m_number);
    }
    SetTargetExecBehavior(*this, nullptr);
    NotifyObservers(kContextGoes);
    KWT::DestroyState(m_number);
    ReleaseDVRStores(m_number);
    // Copied because the member is gone after the delete.
    const uint64_t number = m_number;
    delete this;
    ForgetApplication(number);
}

MgErr QXContext::SetName(const std::string& name) {
    if (name == m_name) return kErrNone;
    // Names are unique within a node. Closing contexts count here too, unlike in FindByName.
    const auto hasIt = [&](const QXContext* one) { return one->m_name == name && one->m_parts->node == m_parts->node; };
    if (name.empty() || std::any_of(All().begin(), All().end(), hasIt)) return kErrBadArg;
    const std::string old = std::exchange(m_name, name);
    CToPStr(m_name.c_str(), m_shortName);
    NameDefaultService(m_number);
    // Observers see the new name in the context and get the old one with the news.
    NotifyObservers(kContextRenamed, nullptr, &old);
    return kErrNone;
}

MgErr QXContext::InstallACntxtObserver(CntxtObserver* observer) {
    if (!observer || HasCntxtObserver(observer)) return kErrBadArg;
    const MgErr err = TryMgErr([&] {
        m_observers.push_back(observer);
        observer->Notify({kObserverInstalled, m_number, nullptr, nullptr});
    });
    // An observer that fails on its first notification is taken out again, without being told.
    if (err) {
        DbgMsg(kDWarn) << "Error installing an observer = " << err;
        RemoveACntxtObserver(observer, false);
    }
    return err;
}

MgErr QXContext::RemoveACntxtObserver(CntxtObserver* observer, bool notify) {
    // The observer is out of the list before it is notified, so it stays removed even if Notify
    // fails.
    if (!std::erase(m_observers, observer)) return kErrBadArg;
    if (!notify) return kErrNone;
    return TryMgErr([&] { observer->Notify({kObserverRemoved, m_number, nullptr, nullptr}); });
}

bool QXContext::HasCntxtObserver(const CntxtObserver* observer) const {
    return std::find(m_observers.begin(), m_observers.end(), observer) != m_observers.end();
}

void QXContext::NotifyObservers(ContextNews kind, VirtualInstrument* vi, const std::string* oldName) {
    const uint64_t number = m_number;
    // A copy, since observers may install or remove others meanwhile. One that is added during the
    // loop doesn't get this news.
    const std::vector<CntxtObserver*> observers = m_observers;
    for (CntxtObserver* const observer : observers) {
        if (!HasCntxtObserver(observer)) continue;  // an earlier observer has removed this one
        // Done before the call and for suspended observers too, so none is left in the list of a
        // context that goes.
        if (kind == kContextGoes) std::erase(m_observers, observer);
        if (observer->isSuspended || !observer->WantsNotification(kind)) continue;
        const MgErr err = TryMgErr([&] { observer->Notify({kind, number, vi, oldName}); });
        if (err) DbgMsg(kDWarn) << "Observer seem to mis behave " << err;
        // Must come before the next use of a member, as the object may be deleted. The number was
        // copied for this.
        if (!Find(number)) return;  // the observer has closed the context
    }
    // Stays the last step, because it may delete the object.
    if (kind != kContextGoes) ReleaseWhenUnused(kind);
}

// Gives up one reference by itself, at most once per context: when the last VI has gone, or when
// no VI is running, depending on the flags. An empty list counts as idle.
void QXContext::ReleaseWhenUnused(ContextNews kind) {
    if (m_wasReleased || m_refusesReferences) return;
    const auto isIdle = [](const VirtualInstrument* first) {
        for (const VirtualInstrument* vi = first; vi; vi = vi->inSet.next)
            if (vi->GetExecState() != kVIIsIdle) return false;
        return true;
    };
    if (!(kind == kVIGoes && !firstVI && m_flags & kAutoReleaseWhenEmpty) &&
        !(m_flags & kAutoReleaseWhenIdle && isIdle(firstVI)))
        return;
    // Set before ReleaseRef, which deletes the object if the event queue is closed.
    m_wasReleased = true;
    if (m_flags & kAutoReleaseNoMoreAppRefs) RefuseReferences();
    ReleaseRef();
}

uint64_t QXContextFromId(uint32_t id) {
    return QXContext::Find(id) ? id : 0;
}
uint32_t QXContextGetId(uint64_t context) {
    return QXContext::Find(context) ? static_cast<uint32_t>(context) : 0;
}
std::string ContextNameText(uint64_t context) {
    const QXContext* const found = QXContext::Find(context);
    return found ? found->GetName() : std::string();
}
// Can be called from any thread. 0 for an unknown context, which is also the key of ordinary
// shared ones.
uint32_t ContextSearchKey(uint64_t context) {
    Known known;
    return FindKnown(context, &known) ? known.searchKey : 0;
}

void NotifyContext(uint64_t context, ContextNews kind, VirtualInstrument* vi) {
    if (QXContext* const found = QXContext::Find(context)) found->NotifyObservers(kind, vi);
}
bool ContextTakesReferences(uint64_t context) {
    Known known;
    return FindKnown(context, &known) && !known.refusesReferences;
}
uint32_t GetContextFlags(uint64_t context) {
    Known known;
    return FindKnown(context, &known) ? known.flags : 0;
}

DebugStream& DbgFmtQXContext(DebugStream& stream, uint64_t context) {
    const QXContext* const found = QXContext::Find(context);
    if (!found) return stream << "[QXContext \"\" (NULL)]";
    return stream << "[QXContext \"" << found->GetName().c_str() << "\" (" << DbgFmtPtr(found) << ")]";
}

std::string MakeUniqueContextName(const std::string& prefix) {
    static uint32_t last;
    std::string name;
    do {
        // The counter is shared by all prefixes and goes back to 1 after INT32_MAX. If the first
        // call has "A" and the next "B", they get 1 and 2; numbers in use on the local host are
        // skipped.
        last = last < INT32_MAX ? last + 1 : 1;
        name = prefix + " Untitled  " + std::to_string(last);
    } while (QXContext::FindByName(name));
    return name;
}
