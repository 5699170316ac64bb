#include "server/SerialRequests.h"

#include <atomic>
#include <deque>
#include <map>
#include <mutex>
#include <utility>

#include "editor/Above.h"
#include "execsys/DSHeader.h"
#include "execsys/DataSpace.h"
#include "execsys/ProxyCaller.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"

namespace {

class SerialRef : public AsyncRef {
public:
    using AsyncRef::AsyncRef;
    virtual MgErr Run() = 0;  // answers the error of the request, whose text goes into errorText
    void UserCancel() override {
        m_isCancelled = true;
        if (std::exchange(callback, nullptr)) Release();  // for the program that waited
    }
    bool IsCancelled() const { return m_isCancelled; }

private:
    bool m_isCancelled = false;
};
template <class Request>
class WaitingRequest final : public SerialRef {
public:
    WaitingRequest(AppRefCore* application, const Request& request, const std::function<MgErr(Request&)>& run)
        : SerialRef(application), m_request(request), m_run(run) {
        m_request.pending = nullptr;  // nobody waits for requests that it begins
        m_request.errorText.clear();
    }
    const char* GetClassName() const override { return "SerializedRequest"; }
    MgErr Run() override {
        const MgErr err = m_run(m_request);
        errorText = m_request.errorText;
        if constexpr (std::is_same_v<Request, VectorRequest>) {
            errorIndex = m_request.errorIndex;
            if (!err) return m_request.error;  // the request went on after its first error
        }
        return err;
    }

private:
    Request m_request;
    const std::function<MgErr(Request&)> m_run;
};

std::atomic<int32_t> gDepth;          // the number of serial requests under way; other threads only read it
const ProxyCaller* gCallBeforeFirst;  // the call for which the UI thread waited already when the first of them began

// Programs that others have started meanwhile, with the program at the top of the starter's callers. Either may have
// gone: these pointers are only for comparisons.
struct StartedPrograms {
    std::mutex mutex;  // taken last: no other lock is taken under it
    std::map<const DSHeader*, const DSHeader*> starters;
};
StartedPrograms& Started() {
    static auto& started = *new StartedPrograms;
    return started;
}

class SerialScope {
public:
    SerialScope() {
        if (!gDepth++) gCallBeforeFirst = ProxyCaller::InnermostOfUIThread();
    }
    ~SerialScope() {
        if (--gDepth) return;
        StartedPrograms& its = Started();
        const std::lock_guard lock(its.mutex);
        its.starters.clear();
    }
    SerialScope(const SerialScope&) = delete;
    SerialScope& operator=(const SerialScope&) = delete;
};
std::deque<Held<SerialRef>>& Waiting() {
    static auto& waiting = *new std::deque<Held<SerialRef>>;
    return waiting;
}

void RunWaiting() {
    while (!gDepth && !Waiting().empty()) {
        const Held<SerialRef> next = std::move(Waiting().front());
        Waiting().pop_front();
        if (next->IsCancelled()) continue;
        MgErr err = kErrNone;
        const MgErr thrown = TryMgErr([&] {
            const SerialScope scope;
            err = next->Run();
        });
        if (err == kErrInProgress) {
            DbgMsg(kDWarnInternal) << "SerializeMethAsyncRef::Finish : Unable to handle ncInProgress here";
            err = kErrGeneric;
        }
        next->Finish(thrown ? thrown : err, next->errorText);
    }
}

template <class Request>
MgErr InTurn(AppRefCore& application, bool isSerial, Request& request, const std::function<MgErr(Request&)>& run) {
    if (!isSerial) return run(request);
    // A caller that can't wait has to be answered now.
    if (gDepth && request.pending && !(request.options & kAskedFromInside)) {
        auto waiting = Held<SerialRef>::Adopt(new WaitingRequest<Request>(&application, request, run));
        waiting->AddRef();  // for the program that waits
        *request.pending = waiting.get();
        Waiting().push_back(std::move(waiting));
        return kErrInProgress;
    }
    MgErr err = kErrNone;
    const MgErr thrown = TryMgErr([&] {
        const SerialScope scope;
        err = run(request);
    });
    RunWaiting();
    return thrown ? thrown : err;
}

}  // namespace

MgErr RunInTurn(AppRefCore& application, bool isSerial, MethodRequest& request,
                const std::function<MgErr(MethodRequest&)>& run) {
    return InTurn(application, isSerial, request, run);
}
MgErr RunInTurn(AppRefCore& application, bool isSerial, VectorRequest& request,
                const std::function<MgErr(VectorRequest&)>& run) {
    return InTurn(application, isSerial, request, run);
}
bool IsRequestUnderWay() {
    return gDepth > 0;
}
size_t CountWaitingRequests() {
    return Waiting().size();
}

static const DSHeader* TopOfCallers(const DSHeader* program) {
    while (const DSHeader* const caller = CallerDataSpace(program)) program = caller;
    return program;
}
static bool IsCalledOnUIThread(const DSHeader* top) {
    const ProxyCaller* call = ProxyCaller::InnermostOfUIThread();
    for (; call && call != gCallBeforeFirst; call = call->OuterOfUIThread())
        if (call->Space()->Header() == top) return true;
    return false;
}
bool IsCalledByRequest(const DSHeader* program) {
    if (!gDepth) return false;
    const DSHeader* top = TopOfCallers(program);
    StartedPrograms& its = Started();
    const std::lock_guard lock(its.mutex);
    // The count ends the search when programs have started each other.
    for (size_t left = its.starters.size(); !IsCalledOnUIThread(top); left--) {
        const auto found = its.starters.find(top);
        if (!left || found == its.starters.end()) return false;
        top = found->second;
    }
    return true;
}
MgErr NoteStart(const DSHeader* program, const DSHeader* starter) {
    if (!gDepth || !program || !starter) return kErrNone;
    return TryMgErr([&] {
        StartedPrograms& its = Started();
        const std::lock_guard lock(its.mutex);
        if (gDepth) its.starters[program] = TopOfCallers(starter);  // otherwise the entry would stay for ever
        return kErrNone;
    });
}
