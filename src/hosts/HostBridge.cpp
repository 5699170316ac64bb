#include "hosts/HostBridge.h"

#include <condition_variable>
#include <cstring>
#include <map>
#include <mutex>

#include "execsupp/qxerrors.h"
#include "execsys/EContext.h"
#include "hosts/HostTypes.h"
#include "hosts/HostVIs.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "mgcore/QuietLock.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/Strings.h"
#include "qxrt/References.h"
#include "windows/MainLoop.h"

namespace {

struct Waiting {
    const std::function<MgErr(HostAnswer&)>& request;
    std::string errorText;
    AsyncRef* pending = nullptr;  // the asynchronous work that the request waits for
    MgErr err = kErrNone;
    bool hasEnded = false;
};
struct Bridge {
    std::mutex mutex;  // guards the other members
    std::condition_variable changed;
    bool isOpen = false;
    uint64_t last = 0;
    // Requests by their numbers. If a request ends after its caller has gone, it isn't found here.
    std::map<uint64_t, Waiting*> waiting;
};
Bridge& TheBridge() {
    static Bridge& bridge = *new Bridge;  // never destroyed, since threads of a host may run while the process ends
    return bridge;
}

void End(uint64_t number, MgErr err, std::string errorText) {
    Bridge& bridge = TheBridge();
    const std::lock_guard lock(bridge.mutex);
    const auto found = bridge.waiting.find(number);
    if (found == bridge.waiting.end()) return;
    Waiting& its = *found->second;
    bridge.waiting.erase(found);
    its.err = err;
    its.errorText.swap(errorText);
    its.hasEnded = true;
    bridge.changed.notify_all();
}
// Gives up a request when the engine ends. It must not write its results, since their memory belongs to the caller.
void GiveUp(uint64_t number) {
    AsyncRef* pending = nullptr;
    {
        Bridge& bridge = TheBridge();
        const std::lock_guard lock(bridge.mutex);
        const auto found = bridge.waiting.find(number);
        if (found != bridge.waiting.end()) pending = found->second->pending;
    }
    if (pending) KillQXObjAsyncRef(pending);
    End(number, kErrGeneric, {});
}
void PendingHasEnded(AsyncRef* request, void* number) {
    const auto ended = Held<AsyncRef>::Adopt(request);
    std::string text;
    TryMgErr([&] { text = ended->errorText; });  // a caller still gets the error if there is no memory for its text
    End(reinterpret_cast<uintptr_t>(number), ended->error, std::move(text));
}
void Run(uint64_t number, uint64_t, uint64_t, uint64_t) {
    const std::function<MgErr(HostAnswer&)>* request;
    {
        Bridge& bridge = TheBridge();
        const std::lock_guard lock(bridge.mutex);
        const auto found = bridge.waiting.find(number);
        if (found == bridge.waiting.end()) return;
        request = &found->second->request;  // valid, since the caller still waits
    }
    HostAnswer answer;
    MgErr err = kErrNone;
    const MgErr thrown = TryMgErr([&] { err = (*request)(answer); });
    if (!thrown && err == kErrInProgress && answer.pending) {
        answer.pending->userData = reinterpret_cast<void*>(uintptr_t{number});
        answer.pending->callback = PendingHasEnded;
        bool isWaited;
        {
            Bridge& bridge = TheBridge();
            const std::lock_guard lock(bridge.mutex);
            const auto found = bridge.waiting.find(number);
            isWaited = found != bridge.waiting.end();
            if (isWaited) found->second->pending = answer.pending;
        }
        if (!isWaited) KillQXObjAsyncRef(answer.pending);
        return;
    }
    End(number, thrown ? thrown : err, std::move(answer.errorText));
}

}  // namespace

MgErr AskServer(bool needsRootLoop, std::string* errorText, const std::function<MgErr(HostAnswer&)>& request) {
    Bridge& bridge = TheBridge();
    const bool isUIThread = IsUIThreadContext();
    if (isUIThread && needsRootLoop && !WIsAtRootLevel()) {
        DbgMsg(kDWarn) << "CIntCallServerInUserThread : Call would have deadlocked because of rootloop so failed "
                          "instead.";
        return kErrGeneric;
    }
    Waiting its{request, {}};
    uint64_t number;
    {
        const std::lock_guard lock(bridge.mutex);
        if (!bridge.isOpen) return kErrGeneric;
        number = ++bridge.last;
        if (const MgErr err = TryMgErr([&] { bridge.waiting[number] = &its; })) return err;
    }
    if (isUIThread) {
        const MgErr err = TryMgErr([&] {
            Run(number, 0, 0, 0);
            RunLoopUntil(its.hasEnded);
        });
        GiveUp(number);  // needed if the application quits
        if (err) return err;
    } else {
        const LoopKind loop = needsRootLoop ? LoopKind::kRoot : LoopKind::kAny;
        if (const MgErr err = PostUserProcEvent(Run, number, 0, 0, 0, false, nullptr, loop)) End(number, err, {});
        std::unique_lock lock(bridge.mutex);
        bridge.changed.wait(lock, [&] { return its.hasEnded; });
    }
    if (errorText) errorText->swap(its.errorText);
    return its.err;
}

Held<AppRefCore> ApplicationForHost(uint32_t refnum) {
    const DbgPostpone postpone;
    const std::lock_guard lock(TheBridge().mutex);  // keeps the engine meanwhile
    return TheBridge().isOpen ? ResolveQXAppRef(refnum) : Held<AppRefCore>();
}

MgErr AnswerHost(MgErr err, const std::string& errorText, char* text) {
    if (!err || !text) return err;
    const DbgPostpone postpone;  // ends after the lock: whoever hears a message may ask for the text of an error, too
    const std::lock_guard lock(TheBridge().mutex);  // keeps the engine, whose memory and files the texts need
    if (!TheBridge().isOpen) {
        std::strcpy(text, "The engine has ended, or InitQXClient hasn't started it.");
        return err;
    }
    uint8_t usual[256] = {};
    if (errorText.empty()) GetErrorTextOrUnspecified(err, usual);
    const size_t length = errorText.empty() ? usual[0] : MBCutLength(errorText.data(), errorText.size(), 255);
    std::memcpy(text, errorText.empty() ? reinterpret_cast<const char*>(usual + 1) : errorText.data(), length);
    text[length] = 0;
    return err;
}

namespace {

class HostService final : public RefcountedServiceObject_T<HostService> {
    const char* GetName() const override { return "Hosts"; }
    MgErr Initialize() override {
        const std::lock_guard lock(TheBridge().mutex);
        TheBridge().isOpen = true;
        return kErrNone;
    }
    // Runs on the UI thread, so nobody else can answer the callers that still wait.
    MgErr Uninitialize() override {
        Bridge& bridge = TheBridge();
        std::vector<uint64_t> left;
        {
            const std::lock_guard lock(bridge.mutex);
            bridge.isOpen = false;
            for (const auto& one : bridge.waiting) left.push_back(one.first);
        }
        for (const uint64_t number : left) GiveUp(number);
        CloseHostVIs();
        ForgetHostTypes();
        return kErrNone;
    }
};

}  // namespace

IServiceObject* GetHostService() {
    return HostService::Instance();
}
