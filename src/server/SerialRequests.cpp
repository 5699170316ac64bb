#include "server/SerialRequests.h"

#include <deque>

#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"

namespace {

class SerialRef final : public AsyncRef {
public:
    SerialRef(AppRefCore* application, const MethodRequest& request, const std::function<MgErr(MethodRequest&)>& run)
        : AsyncRef(application), m_request(request), m_run(run) {
        m_request.pending = nullptr;  // nobody waits for what it begins
        m_request.errorText.clear();
    }
    const char* GetClassName() const override { return "SerializedRequest"; }
    MgErr Run() {  // its text is errorText
        const MgErr err = m_run(m_request);
        errorText = m_request.errorText;
        return err;
    }
    void UserCancel() override {
        AsyncRef::UserCancel();
        m_isCancelled = true;
    }
    bool IsCancelled() const { return m_isCancelled; }

private:
    MethodRequest m_request;
    const std::function<MgErr(MethodRequest&)> m_run;
    bool m_isCancelled = false;
};

int32_t gDepth;  // of serial requests that are under way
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
        gDepth++;
        const MgErr thrown = TryMgErr([&] { err = next->Run(); });
        gDepth--;
        if (err == kErrInProgress) {
            DbgMsg(kDWarnInternal) << "SerializeMethAsyncRef::Finish : Unable to handle ncInProgress here";
            err = kErrGeneric;
        }
        next->Finish(thrown ? thrown : err, next->errorText);
    }
}

}  // namespace

MgErr RunInTurn(AppRefCore& application, bool isSerial, MethodRequest& request,
                const std::function<MgErr(MethodRequest&)>& run) {
    if (!isSerial) return run(request);
    // Who can't wait has to be answered now.
    if (gDepth && request.pending) {
        auto waiting = Held<SerialRef>::Adopt(new SerialRef(&application, request, run));
        waiting->AddRef();  // for who waits
        *request.pending = waiting.get();
        Waiting().push_back(std::move(waiting));
        return kErrInProgress;
    }
    gDepth++;
    MgErr err = kErrNone;
    const MgErr thrown = TryMgErr([&] { err = run(request); });
    gDepth--;
    RunWaiting();
    return thrown ? thrown : err;
}
size_t CountWaitingRequests() {
    return Waiting().size();
}
