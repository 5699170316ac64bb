/*
 * Brings the questions of controls to the provider of their class and holds the answers for
 * readers. RequestTagNames finds or makes a shared request; Ask puts it to the provider through
 * RequestNames and swaps the answer into the names that FindTagNames hands out. When the provider
 * isn't ready, a timer leads to AskAgain and so back to Ask. The list of requests has no lock of
 * its own. When a context goes, its requests must be purged before its providers are removed,
 * since the purge tells those providers.
 */
#include "IO/TagRequests.h"

#include <algorithm>
#include <vector>

#include "IO/Above.h"
#include "IO/TagCompatibility.h"
#include "IO/TagService.h"
#include "IO/TagTransfer.h"
#include "context/Above.h"
#include "context/QXContext.h"
#include "context/UserProcTimer.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "mgcore/Settings.h"
#include "mgcore/Time.h"
#include "windows/MainLoop.h"

TagNames* LockedTagNames::Lock() {
    m_mutex.lock();
    return &m_names;
}
// With a wrong key the mutex stays locked, and the next Lock waits until somebody unlocks with the
// right one.
void LockedTagNames::Unlock(const TagNames* key) {
    if (key == &m_names)
        m_mutex.unlock();
    else
        DbgMsg(kDWarnInternal) << "Doesn't have correct key to Unlock";
}
AutoLockedTagNames::~AutoLockedTagNames() {
    if (m_key) m_target->Unlock(m_key);
}
// The mutex isn't recursive, so a second Lock on this thread could hang. A second call answers
// null instead, and the first lock stays until the destructor.
const TagNames* AutoLockedTagNames::Access() {
    if (m_key) {
        DbgMsg(kDWarnInternal) << "Already Locked!!!";
        return nullptr;
    }
    return m_key = m_target ? m_target->Lock() : nullptr;
}

// A request. Callers keep it alive while its provider runs: the context may go meanwhile.
struct TagRequest {
    ~TagRequest() { QxVariantDestroy(attributes); }
    uint64_t context;
    std::string tagClass;
    QxVariant* attributes = nullptr;  // a copy that belongs to the request
    // Timers carry this number instead of a pointer, so one that fires after a purge just finds
    // nothing.
    uint64_t number;
    // Shared with readers, who may keep it after the request has been purged.
    const std::shared_ptr<LockedTagNames> names = std::make_shared<LockedTagNames>();
    uint32_t askedMs = 0;   // when somebody asked, as MilliSecs tells it
    bool isPosted = false;  // the request will ask again by itself;
    bool hasNames = false;  // the names of the last answer stay valid
    bool isAsking = false;
    bool isPurged = false;
    NameQuery Query() const { return {context, tagClass, attributes, true, number}; }
};
static std::vector<std::shared_ptr<TagRequest>>& Requests() {
    static auto* const requests = new std::vector<std::shared_ptr<TagRequest>>;
    return *requests;
}

// QxVariantCompare answers 0 for equal attributes. The number in the query isn't compared.
static std::shared_ptr<TagRequest> Find(const NameQuery& query) {
    for (const auto& request : Requests())
        if (request->context == query.context && request->tagClass == query.tagClass &&
            !QxVariantCompare(request->attributes, query.attributes))
            return request;
    return nullptr;
}

class ContextWatch final : public CntxtObserver {
public:
    bool WantsNotification(ContextNews kind) const override {
        return kind == kObserverRemoved || kind == kContextGoes || kind == kVIIsDisposed;
    }
    void Notify(const CntxtNotification& news) override {
        if (news.kind == kObserverInstalled) return;
        const QXContext* const context = QXContext::Find(news.context);
        // True when the VI is both first and last, so the only one of its context. With the
        // setting off and two VIs in a context, disposing of one purges nothing.
        const bool isLast = context && context->firstVI == news.vi && context->lastVI == news.vi;
        if (news.kind != kVIIsDisposed || GetSetting("GarbageCollectionAtVIClose") || isLast || !context)
            PurgeTagRequests(news.context);
        // Comes after the purge, which must still find the providers in the table to tell them.
        if (news.kind != kVIIsDisposed) GetTagService(news.context).Remove(news.context);
    }
};
void WatchTagsOf(QXContext& context) {
    static auto& watch = *new ContextWatch;
    context.InstallACntxtObserver(&watch);
}

// Answers null when the attributes can't be copied or the context is gone. The request joins the
// list only after both checks, so a failure leaves nothing there.
static std::shared_ptr<TagRequest> Make(const NameQuery& query) {
    static uint64_t number;
    const auto request = std::make_shared<TagRequest>();
    request->context = query.context;
    request->tagClass = query.tagClass;
    request->number = ++number;
    if (query.attributes && QxVariantCopy(query.attributes, &request->attributes)) return nullptr;
    if (!QXContext::Find(query.context)) return nullptr;
    Requests().push_back(request);
    return request;
}

static MgErr Ask(const std::shared_ptr<TagRequest>& request, uint32_t mode);
static void AskAgain(uint64_t number, uint64_t, uint64_t, uint64_t) {
    const auto found = std::find_if(Requests().begin(), Requests().end(),
                                    [number](const auto& request) { return request->number == number; });
    if (found == Requests().end()) return;  // the request was purged
    const std::shared_ptr<TagRequest> request = *found;
    // Cleared before Ask, which sets it again when the provider still isn't ready.
    request->isPosted = false;
    const MgErr reply = Ask(request, NameProvider::kIfChanged);
    DbgMsg(kDPrintf) << "IO::Reply = " << reply << " when requested names from Posted Proc";
}

// Locks the names just for the comparison: the lock ends with this function, before Ask takes it
// for the swap.
static bool HasOtherNames(const TagRequest& request, const TagNames& names) {
    AutoLockedTagNames before(request.names);
    return ListNames(*before.Access()) != ListNames(names);
}
static MgErr Ask(const std::shared_ptr<TagRequest>& request, uint32_t mode) {
    constexpr uint32_t kPauseMs = 250;
    if (request->isAsking) return NameProvider::kNamesNotReady;  // the provider runs programs, which may ask, too
    struct Asking {
        explicit Asking(TagRequest& theRequest) : request(theRequest) { request.isAsking = true; }
        ~Asking() { request.isAsking = false; }
        TagRequest& request;
    } asking(*request);
    TagNames names;
    MgErr reply = kErrNone;
    bool areOthers = false;
    const MgErr thrown = TryMgErr([&] {
        reply = RequestNames(request->Query(), mode, &names);
        areOthers = !reply && HasOtherNames(*request, names);
    });
    // The context may have gone while the provider ran. Then no timer is posted and the answer is
    // dropped.
    if (request->isPurged) return NameProvider::kNoProvider;
    if (thrown) return thrown;  // otherwise an error 2 would mean "not ready"
    if (reply == NameProvider::kNamesNotReady) {
        // PostUserProcAfterDelay answers 0 when the timer is set. If that fails, isPosted is false
        // and the next RequestTagNames asks the provider directly.
        request->isPosted = !PostUserProcAfterDelay(kPauseMs, AskAgain, request->number);
        return request->hasNames ? kErrNone : reply;
    }
    if (reply) return reply;
    TagNames* const key = request->names->Lock();
    key->Swap(names);
    request->names->Unlock(key);
    request->hasNames = true;
    if (areOthers) ShowWhichNamesAreKnown();
    return kErrNone;
}

MgErr RequestTagNames(const NameQuery& query, uint32_t mode) {
    std::shared_ptr<TagRequest> request;
    if (TryMgErr([&] {
            request = Find(query);
            if (!request) request = Make(query);
        }) ||
        !request) {
        DbgMsg(kDWarnInternal) << "No IOName Provider Found";
        return NameProvider::kNoProvider;
    }
    // While a timer is pending the provider isn't asked, whatever the mode: the caller gets the
    // earlier names or "not ready".
    if (!request->isPosted) {
        // AskAgain leaves this time alone, so repeats don't prolong a wait. Asked at 1000 ms and
        // repeated at 1250 and 1500, WaitForTagNames still gives up at 21000.
        request->askedMs = MilliSecs();
        return Ask(request, mode);
    }
    return request->hasNames ? kErrNone : MgErr{NameProvider::kNamesNotReady};
}

// Returns at once when no timer is pending. It doesn't tell whether names came, so the caller has
// to look for them afterwards.
void WaitForTagNames(const NameQuery& query) {
    constexpr uint32_t kMostMs = 20000;  // a library that hangs searches for ever
    constexpr int32_t kTurnMs = 10;
    const std::shared_ptr<TagRequest> request = Find(query);
    while (request && request->isPosted && !request->isPurged && !IsQuitRequested() &&
           MilliSecs() - request->askedMs < kMostMs)
        WorkWhileWaiting(kTurnMs);
}

std::shared_ptr<LockedTagNames> FindTagNames(const NameQuery& query) {
    const std::shared_ptr<TagRequest> request = Find(query);
    return request ? request->names : nullptr;
}

void RenewTagNames(const std::string& machine) {
    const auto requests = Requests();  // a copy: controls that are drawn again may ask for other names
    for (const auto& request : requests)
        if (IsCompatibilityTagClass(request->tagClass) && RemoteTargetName(request->context) == machine)
            Ask(request, NameProvider::kIfChanged);
}

// The requests leave the list before a provider is called, so code that the provider runs can't
// find them. The pointers in purged keep them alive for the calls.
void PurgeTagRequests(uint64_t context) {
    std::vector<std::shared_ptr<TagRequest>> purged;
    auto& requests = Requests();
    const auto stays = [context](const auto& request) { return request->context != context; };
    const auto from = std::stable_partition(requests.begin(), requests.end(), stays);
    purged.assign(from, requests.end());
    requests.erase(from, requests.end());
    for (const auto& request : purged) {
        // Seen by an Ask of this request that is still running further up the stack, and by
        // WaitForTagNames.
        request->isPurged = true;
        if (const auto provider = GetTagService(context).Find(context, request->tagClass, false))
            provider->ReleasingIOControlNameList(request->Query());
    }
}
void CloseTagRequests() {
    while (!Requests().empty()) PurgeTagRequests(Requests().front()->context);
}
