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

// The descriptor that ends the main loop's sleep, since the loop must wait for the display as well. gSignalled tells
// whether it was written to already. It stays open when the service ends, since other threads may be signalling at that
// moment.
struct WakeFile {
    std::atomic<int> number{-1};
    ~WakeFile() {
        if (const int open = number.exchange(-1); open >= 0) close(open);
    }
    // Opens the descriptor, or replaces it under the same number: a forked process needs its own, and so does one whose
    // host has closed all descriptors.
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

// For the UI thread, except gQuitRequested.
bool gRunning;
bool gWasSignalled;  // a signal has come, and nobody has looked for work since
std::atomic<bool> gQuitRequested{false};
// The main loop has ended. Until its next start, windows get no events, but posted calls are still delivered.
bool gQuitIsOver;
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

// Delivers the events that are in the queue now, and does other pending work. False when there was nothing to do.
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

// Handles one event of the display, or else draws the windows that need it.
enum class EventStep { kNothing, kDrew, kTookEvent };
EventStep StepEvents() {
    if (gDisplay && DisplayFile() < 0) return EventStep::kNothing;  // the server has gone
    const NestingScope nesting;
    if (gDesktopHandler) gDesktopHandler();
    if (TakeXEvent()) return EventStep::kTookEvent;
    return WUpdateAll() ? EventStep::kDrew : EventStep::kNothing;
}

void ForgetSignals() {
    gWasSignalled = true;
    uint64_t count;
    gSignalled = false;
    // The signal isn't written yet, and will end the next wait.
    if (read(gWakeFile.number, &count, sizeof count) < 0) return;
}

class ManagerInterface final : public IQXManagerMinimal {
    void WakeMainLoop() override { SignalBGTask(); }
    MgErr WaitForEvent(ThEvent event) override {
        constexpr int32_t kServiceMs = 30;
        if (!IsUIThreadContext()) return ThEventWait(event);
        return ThEventWaitWithProc(
            event, [](void*) { WMainLoop(0, 1); }, kServiceMs, nullptr);
    }
    // A due timer counts, since timers show the new values of programs: a program on this thread pauses for them.
    bool HasWindowEvent() override { return LoopsMustEnd() || MsToNextTimer() == 0 || WEventAvail(); }
    void ProcessOSEvents() override { WMainLoop(0, 1); }
};

class MainLoop_Service final : public RefcountedServiceObject_T<MainLoop_Service> {
    const char* GetName() const override { return "BGAppTaskControl"; }
    MgErr Initialize() override {
        static ManagerInterface manager;
        gSignalled = gQuitRequested = gQuitIsOver = false;  // clears requests from after the last end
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

// A turn of the main loop. Work that fails for lack of memory is skipped. Windows are drawn again a little later, so
// that one that never gets enough memory stops neither the others nor the programs.
static void LoopStep() {
    constexpr int32_t kPauseMs = 50;  // meanwhile, memory may be freed
    constexpr uint32_t kDrawsAnewMs = 500;
    static uint32_t drawsAnewAt;  // the MilliSecs() tick for drawing the windows again; 0: no need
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
    if (code || !gQuitRequested) gExitCode = code;  // a later request must not hide the first error code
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
    if (write(file, &one, sizeof one) < 0) return;  // fails only when the counter is full, which also wakes the loop
}
bool DoPostedWork() {
    if (gSignalled) ForgetSignals();
    return (gWasSignalled || CountQueuedEvents() || MsToNextTimer() == 0) && WorkStep();
}
// Sleeps until a signal, an event of the display, or a timer. Looks again soon when events are held back.
static void Sleep(int32_t mostMs) {
    if (gSignalled) return ForgetSignals();
    if (MGApp() && MGApp()->HasPendingNetworkWork()) return;
    if (CountQueuedEvents()) mostMs = std::min(mostMs, kPollWait);
    if (const int32_t timer = MsToNextTimer(); timer >= 0) mostMs = std::min(mostMs, timer);
    static BriefWatch watch;  // a program that has got an answer usually sends the next request at once
    const auto isSignalled = [](const void*) { return gSignalled.load(std::memory_order_relaxed); };
    if (mostMs && watch.IsWorthIt() && watch.For(isSignalled, nullptr)) return ForgetSignals();
    pollfd files[] = {{gWakeFile.number, POLLIN, 0}, {DisplayFile(), POLLIN, 0}};
    if (poll(files, 2, mostMs) <= 0 || !files[0].revents) return;
    if (files[0].revents & POLLNVAL) gWakeFile.Open();
    ForgetSignals();
}
void WaitForWork(int32_t mostMs) {
    if (!gSignalled && gDisplay && XPending(gDisplay)) return;  // XPending also sends the buffered drawing
    Sleep(mostMs);
}

// Handles the exposures alone. All other events stay in the X library's queue, in their order.
static void TakeExposures() {
    const auto isExposure = [](Display*, XEvent* event, XPointer) -> int { return event->type == Expose; };
    for (XEvent event; XCheckIfEvent(gDisplay, &event, isExposure, nullptr);) {
        const XExposeEvent& area = event.xexpose;
        WExposeRect(area.window, area.x, area.y, area.width, area.height);
    }
}
// Throws nothing: callers rely on the state of their stack.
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
