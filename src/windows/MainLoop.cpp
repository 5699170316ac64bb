#include "windows/MainLoop.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <utility>

#include "mgcore/AutoDescriptor.h"
#include "mgcore/BriefWatch.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/OccurrenceManager.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/ThEvent.h"
#include "qxrt/Time.h"
#include "windows/Above.h"
#include "windows/Display.h"
#include "windows/MemFullNotice.h"
#include "windows/UITasks.h"
#include "windows/WindowsPriv.h"
#include "windows/X11.h"

namespace {

constexpr int32_t kIdleWait = 100, kPollWait = 5;  // ms

// What ends the main loop's sleep: a descriptor, so that it can wait for the display as well. Who finds the flag set
// need not write to it again.
// It stays open when the service ends, since other threads may just be signalling.
struct WakeFile {
    std::atomic<int> number{-1};
    ~WakeFile() {
        if (const int open = number.exchange(-1); open >= 0) close(open);
    }
    // A forked process gets one of its own under the same number, and so does one whose host has closed all there were.
    bool Open() {
        const int made = WithHighNumber(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK), OwnFile::kMainLoopWake), old = number;
        if (made < 0) return false;
        if (old < 0 || made == old) {
            number = made;
            return true;
        }
        const bool isOpen = dup3(made, old, O_CLOEXEC) >= 0;
        close(made);
        return isOpen;
    }
} gWakeFile;
std::atomic<bool> gSignalled{false};

void (*gDispatch)(const WEvent& event);
void (*gDesktopHandler)();

// On the UI thread alone, but for the request.
bool gRunning;
bool gWasSignalled;  // and nobody has looked for work since
std::atomic<bool> gQuitRequested{false};
bool
    gQuitIsOver;  // it has ended the loop. Until the next one, windows get no events; what is posted is still delivered
std::atomic<int32_t> gExitCode{0};
bool gNestedLoopEnds;
uint32_t gNesting;

bool LoopsMustEnd() {
    return gQuitRequested && !gQuitIsOver;
}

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
    gWasSignalled = false;
    WCheckTimers();
    WEvent event;
    for (int32_t left = CountQueuedEvents(); left > 0 && GetNextQueuedEvent(&event); left--) {
        Deliver(event);
        didSomething = true;
    }
    if (MemFullPending()) MMShowMemFullInfo(kMemFullInGeneral);
    OccServiceCurrentThread();
    if (MGApp()) MGApp()->DoPendingNetworkWork();
    constexpr int32_t kTasksAtATime = 4;
    didSomething |= RunUITasks(kTasksAtATime) != 0;
    return RunUIPrograms() || didSomething;
}

// One event of the display, or else what its windows have to draw.
enum class EventStep { kNothing, kDrew, kTookEvent };
EventStep StepEvents() {
    if (gDisplay && DisplayFile() < 0) return EventStep::kNothing;  // its server has gone
    const NestingScope nesting;
    if (gDesktopHandler) gDesktopHandler();
    if (TakeXEvent()) return EventStep::kTookEvent;
    return WUpdateAll() ? EventStep::kDrew : EventStep::kNothing;
}

void ForgetSignals() {
    gWasSignalled = true;
    uint64_t count;
    gSignalled = false;
    if (read(gWakeFile.number, &count, sizeof count) < 0) return;  // it was not written to yet; that ends the next wait
}

class ManagerInterface final : public IQXManagerMinimal {
    void WakeMainLoop() override { SignalBGTask(); }
    MgErr WaitForEvent(ThEvent event) override {
        constexpr int32_t kServiceMs = 30;
        if (!IsUIThreadContext()) return ThEventWait(event);
        return ThEventWaitWithProc(
            event, [](void*) { WMainLoop(0, 1); }, kServiceMs, nullptr);
    }
    // Timers show what programs write: those on this thread let them.
    bool HasWindowEvent() override { return LoopsMustEnd() || MsToNextTimer() == 0 || WEventAvail(); }
    void ProcessOSEvents() override { WMainLoop(0, 1); }
};

class MainLoop_Service final : public RefcountedServiceObject_T<MainLoop_Service> {
    const char* GetName() const override { return "BGAppTaskControl"; }
    MgErr Initialize() override {
        static ManagerInterface manager;
        gSignalled = gQuitRequested = gQuitIsOver = false;  // whatever others have said since the last end
        const MgErr err = gWakeFile.Open() ? InitEventQueue() : MgErr{kErrNoMemory};
        if (err)
            Uninitialize();
        else
            SetExecInterfaces(&manager);
        return err;
    }
    MgErr Uninitialize() override {
        SetExecInterfaces(nullptr);
        DisposeEventQueue();
        gQuitRequested = gQuitIsOver = false;
        return kErrNone;
    }
};

}  // namespace

IServiceObject* GetMainLoopService() {
    return MainLoop_Service::Instance();
}

template <class Work>
static bool HasMemoryFor(Work work) {
    try {
        work();
        return true;
    } catch (...) {
        QXExcept caught(kErrNone, "", __FILE__, __LINE__);
        if (GetExceptionInCatch(caught, __FILE__, __LINE__).GetErrorCode() != kErrNoMemory) throw;
        DbgMsg(kDWarn) << "There was not enough memory for the user interface";
        return false;
    }
}

// What there is no memory for stays undone, but for windows, which are drawn anew a little later: one that never gets
// enough must keep neither the others from being drawn nor programs from their turn.
static void LoopStep() {
    constexpr int32_t kPauseMs = 50;  // others may free some
    constexpr uint32_t kDrawsAnewMs = 500;
    static uint32_t drawsAnewAt;  // a MilliSecs() tick; 0: nothing to draw anew
    EventStep step = EventStep::kNothing;
    bool worked = false;
    bool hadMemory = HasMemoryFor([&] {
        if (drawsAnewAt && MillisecCmp(MilliSecs(), drawsAnewAt) >= 0) {
            WInvalRect(kEveryWindow, nullptr);
            drawsAnewAt = 0;
        }
        step = StepEvents();
    });
    if (!gQuitRequested) hadMemory &= HasMemoryFor([&] { worked = WorkStep(); });
    if (!hadMemory) {
        if (!drawsAnewAt) drawsAnewAt = (MilliSecs() + kDrawsAnewMs) | 1;
        ThSleep(kPauseMs);
    } else if (!worked && step == EventStep::kNothing && !gQuitRequested) {
        WaitForWork(kIdleWait);
    }
}

int32_t RunMainLoop() {
    if (gRunning) {
        DbgMsg(kDWarnInternal) << "Already running!";
        return gExitCode;
    }
    const ValueScope running(gRunning, true, false);
    if (std::exchange(gQuitIsOver, false)) gQuitRequested = false;
    while (!gQuitRequested) LoopStep();
    gQuitIsOver = true;
    return gExitCode;
}
void QuitMainLoop(int32_t code) {
    if (code || !gQuitRequested) gExitCode = code;  // who quits now doesn't hide why the loop ends already
    gQuitRequested = true;
    SignalBGTask();
}
void DeliverWhatIsPosted() {
    const NestingScope nesting;
    WEvent event;
    for (int32_t left = CountQueuedEvents(); left > 0 && GetNextQueuedEvent(&event); left--) Deliver(event);
}
bool IsQuitRequested() {
    return gQuitRequested;
}

static void RunLoop(bool wait, bool takesEvents, const bool& hasEnded) {
    while (!LoopsMustEnd() && !hasEnded) {
        const EventStep step = takesEvents ? StepEvents() : EventStep::kNothing;
        if (LoopsMustEnd()) break;
        const bool worked = WorkStep();
        if (step == EventStep::kTookEvent) continue;
        if (!wait) break;
        if (!worked && step == EventStep::kNothing && !hasEnded) WaitForWork(kIdleWait);
    }
}
uint32_t WMainLoop(int32_t wait, int32_t takesEvents) {
    RunLoop(wait, takesEvents, gNestedLoopEnds);
    gNestedLoopEnds = false;
    return 0;
}
void RunLoopUntil(const bool& hasEnded) {
    RunLoop(true, true, hasEnded);
}
void WRegisterXDesktopEventHandler(void (*handler)()) {
    gDesktopHandler = handler;
}
void WUnregisterXDesktopEventHandler() {
    gDesktopHandler = nullptr;
}
void WQuitNestedMainLoop() {
    gNestedLoopEnds = true;
}
uint32_t LoopNesting() {
    return gNesting;
}

static std::atomic<int32_t> gRootLoops;
NestedRootLoop::NestedRootLoop()
    : m_nesting(std::exchange(gNesting, 0)), m_dialogs(std::exchange(gWM.nativeDialogs, 0)) {
    gRootLoops++;
    WSetup(nullptr, &m_setup);
}
NestedRootLoop::~NestedRootLoop() {
    WRestore(&m_setup);
    gRootLoops--;
    gNesting = m_nesting;
    gWM.nativeDialogs = m_dialogs;
}
int32_t NestedRootLoops() {
    return gRootLoops.load(std::memory_order_relaxed);
}

void SignalBGTask() {
    const uint64_t one = 1;
    const int file = gWakeFile.number;
    if (file < 0 || gSignalled.exchange(true)) return;
    if (write(file, &one, sizeof one) < 0) return;  // only when there are too many already
}
bool DoPostedWork() {
    if (gSignalled) ForgetSignals();
    return (gWasSignalled || CountQueuedEvents() || MsToNextTimer() == 0) && WorkStep();
}
// Events that are held back are asked again soon.
static void Sleep(int32_t mostMs) {
    if (gSignalled) return ForgetSignals();
    if (MGApp() && MGApp()->HasPendingNetworkWork()) return;
    if (CountQueuedEvents()) mostMs = std::min(mostMs, kPollWait);
    if (const int32_t timer = MsToNextTimer(); timer >= 0) mostMs = std::min(mostMs, timer);
    static BriefWatch watch;  // a program that got an answer mostly has the next question
    const auto isSignalled = [](const void*) { return gSignalled.load(std::memory_order_relaxed); };
    if (mostMs && watch.IsWorthIt() && watch.For(isSignalled, nullptr)) return ForgetSignals();
    pollfd files[] = {{gWakeFile.number, POLLIN, 0}, {DisplayFile(), POLLIN, 0}};
    if (poll(files, 2, mostMs) <= 0 || !files[0].revents) return;
    if (files[0].revents & POLLNVAL) gWakeFile.Open();
    ForgetSignals();
}
void WaitForWork(int32_t mostMs) {
    if (!gSignalled && gDisplay && XPending(gDisplay)) return;  // this also sends what was drawn
    Sleep(mostMs);
}

// All other events stay in the queue of the X library, in their order.
static void TakeExposures() {
    const auto isExposure = [](Display*, XEvent* event, XPointer) -> int { return event->type == Expose; };
    for (XEvent event; XCheckIfEvent(gDisplay, &event, isExposure, nullptr);) {
        const XExposeEvent& area = event.xexpose;
        WExposeRect(area.window, area.x, area.y, area.width, area.height);
    }
}
// It throws nothing: others know what lies on the stack of who waits.
void WorkWhileWaiting(int32_t mostMs) {
    bool worked = false;
    const MgErr err = TryMgErr([&] {
        worked = DoPostedWork();
        if (!gDisplay || DisplayFile() < 0) return;
        const NestingScope nesting;
        TakeExposures();
        worked |= WUpdateAll();
    });
    if (err) DbgMsg(kDWarn) << "Work that was done while somebody waits ended with " << err;
    if (!worked) Sleep(mostMs);
}
void SetEventDispatcher(void (*dispatch)(const WEvent& event)) {
    gDispatch = dispatch;
}
