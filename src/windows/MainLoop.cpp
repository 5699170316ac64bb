#include "windows/MainLoop.h"

#include <atomic>

#include "execsys/ElementRunner.h"
#include "execsys/ExecInterfaces.h"
#include "mgcore/DebugStream.h"
#include "mgcore/OccurrenceManager.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/ThEvent.h"

namespace {

constexpr int32_t kIdleWait = 100, kPollWait = 5;  // ms

ThEvent gWork;  // while the service runs
void (*gDispatch)(const WEvent& event);

// On the UI thread alone, but for the request.
bool gRunning;
std::atomic<bool> gQuitRequested{false};
std::atomic<int32_t> gExitCode{0};
bool gNestedLoopEnds;
uint32_t gNesting;

struct NestingScope {
    NestingScope() { gNesting++; }
    ~NestingScope() { gNesting--; }
};

void Deliver(const WEvent& event) {
    if (event.what == weUserProc)
        reinterpret_cast<UserProc>(event.data[0])(event.data[1], event.data[2], event.data[3], event.data[4]);
    else if (gDispatch)
        gDispatch(event);
}

// What was posted before it began; what comes meanwhile waits for the next time. False when there was nothing to do.
bool WorkStep() {
    const NestingScope nesting;
    bool didSomething = false;
    WEvent event;
    for (int32_t left = CountQueuedEvents(); left > 0 && GetNextQueuedEvent(&event); left--) {
        Deliver(event);
        didSomething = true;
    }
    OccServiceCurrentThread();
    EContext* const context = GetCurrentEContext();
    if (!context || IsInExec()) return didSomething;
    didSomething |= context->queue->queued != 0;
    RunElements(context, false);
    return didSomething;
}

// Events that are held back are asked again soon.
void WaitForWork() {
    ThEventWaitWithTimeout(gWork, CountQueuedEvents() ? kPollWait : kIdleWait);
}

class ManagerInterface final : public IQXManagerMinimal {
    ThEvent BackgroundTaskEvent() override { return gWork; }
    MgErr WaitForEvent(ThEvent event) override { return ThEventWait(event); }
    bool HasWindowEvent() override { return CountQueuedEvents() != 0; }
    void ProcessOSEvents() override {}
};

class MainLoop_Service final : public RefcountedServiceObject_T<MainLoop_Service> {
    const char* GetName() const override { return "BGAppTaskControl"; }
    MgErr Initialize() override {
        static ManagerInterface manager;
        MgErr err = ThEventCreate(&gWork, "mainLoopWork", 0);
        if (!err) err = InitEventQueue();
        if (err)
            Uninitialize();
        else
            SetExecInterfaces(&manager);
        return err;
    }
    MgErr Uninitialize() override {
        SetExecInterfaces(nullptr);
        DisposeEventQueue();
        if (gWork) ThEventDestroy(gWork);
        gWork = nullptr;
        return kErrNone;
    }
};

}  // namespace

IServiceObject* GetMainLoopService() {
    return MainLoop_Service::Instance();
}

int32_t RunMainLoop() {
    if (gRunning) {
        DbgMsg(kDWarnInternal) << "Already running!";
        return gExitCode;
    }
    gRunning = true;
    while (!gQuitRequested)
        if (!WorkStep() && !gQuitRequested) WaitForWork();
    gRunning = false;
    gQuitRequested = false;
    return gExitCode;
}
void QuitMainLoop(int32_t code) {
    gExitCode = code;
    gQuitRequested = true;
    SignalBGTask();
}
bool IsQuitRequested() {
    return gQuitRequested;
}

int32_t WMainLoop(bool wait) {
    const NestingScope nesting;
    while (!gQuitRequested && !gNestedLoopEnds) {
        if (WorkStep()) continue;
        if (!wait) break;
        if (!gNestedLoopEnds) WaitForWork();
    }
    gNestedLoopEnds = false;
    return 0;
}
void WQuitNestedMainLoop() {
    gNestedLoopEnds = true;
}
uint32_t LoopNesting() {
    return gNesting;
}

void SignalBGTask() {
    if (gWork) ThEventSignal(gWork);
}
void SetEventDispatcher(void (*dispatch)(const WEvent& event)) {
    gDispatch = dispatch;
}
