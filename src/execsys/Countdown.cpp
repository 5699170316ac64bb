#include "execsys/Countdown.h"

#include <csignal>

#include "mgcore/DebugStream.h"
#include "mgcore/HardWaitBehavior.h"
#include "mgcore/OccurrenceManager.h"
#include "mgcore/Settings.h"
#include "mgcore/ThEvent.h"
#include "mgcore/ThMutex.h"
#include "qxrt/Application.h"

namespace {

constexpr int32_t kUsualInterval = 55;

ThThread gThread;
ThEvent gStop, gDone;
ThMutex gHookMutex;
void (*gHook)();
std::atomic<uint32_t> gCount{0};
bool gIgnoresAlarm;
std::atomic<std::atomic<int32_t>*> gSecondCounter{nullptr};

template <class T>
void CountDown(std::atomic<T>& counter) {
    T value = counter.load(std::memory_order_relaxed);
    while (value > 0 && !counter.compare_exchange_weak(value, value - 1)) {
    }
}

void* CountdownMain(void* interval) {
    ThThreadSetPriority(ThGetCurrentThreadRec(), GetHardWaitTimeCritical() ? kThVeryHigh : kThTimeCritical);
    const auto ms = static_cast<int32_t>(reinterpret_cast<intptr_t>(interval));
    while (ThEventWaitWithTimeout(gStop, ms) == kErrTimeout) {
        CountDown(gCount);
        if (std::atomic<int32_t>* second = gSecondCounter) CountDown(*second);
        const ThMutexScope lock(gHookMutex);
        if (gHook) gHook();
    }
    ThEventSignal(gDone);
    return nullptr;
}

}  // namespace

MgErr CDMgrInit() {
    if (gThread) return kErrNone;
    int32_t interval = GetSetting("CDIntervalTicks");
    if (interval < 0) interval = kUsualInterval;
    MgErr err = ThMutexCreate(&gHookMutex, "countdownHook");
    if (!err) err = ThEventCreate(&gStop, "countdownStop", 0);
    if (!err) err = ThEventCreate(&gDone, "countdownDone", 0);
    if (!err)
        err = ThThreadCreate(&gThread, CountdownMain, reinterpret_cast<void*>(intptr_t{interval}), "QX_Countdown");
    if (err) {
        CDMgrFinish();
        return err;
    }
    // When interrupts come too fast to be served, running code is asked to give control back.
    OccSetNearlyFullHook([] { CDSetCount(0); });
    // An alarm without a handler would end the application. A host may have set the alarm for that very purpose.
    struct sigaction alarm;
    gIgnoresAlarm = MGGetIsTopLevel(nullptr) && !sigaction(SIGALRM, nullptr, &alarm) && alarm.sa_handler == SIG_DFL;
    if (gIgnoresAlarm) signal(SIGALRM, SIG_IGN);
    return kErrNone;
}

void CDMgrFinish() {
    OccSetNearlyFullHook(nullptr);
    struct sigaction alarm;  // the host may have set a handler since
    if (gIgnoresAlarm && !sigaction(SIGALRM, nullptr, &alarm) && alarm.sa_handler == SIG_IGN) signal(SIGALRM, SIG_DFL);
    gIgnoresAlarm = false;
    if (gThread) {
        constexpr int32_t kUsuallyEnough = 100 * kUsualInterval;
        ThEventSignal(gStop);
        if (ThEventWaitWithTimeout(gDone, kUsuallyEnough)) DbgMsg(kDPrintf) << "CDMgrFinish: countdown thread stalled";
        ThThreadDestroy(gThread);  // waits for the thread to end: its hook uses memory that is freed next
    }
    if (gStop) ThEventDestroy(gStop);
    if (gDone) ThEventDestroy(gDone);
    ThMutexDestroy(gHookMutex);
    gThread = nullptr;
    gStop = gDone = nullptr;
    gHookMutex = nullptr;
    gHook = nullptr;
    gSecondCounter = nullptr;
    gCount = 0;
}

void CDSetTickHook(void (*hook)()) {
    const ThMutexScope lock(gHookMutex);
    gHook = hook;
}
uint32_t CDGetCount() {
    return gCount.load(std::memory_order_relaxed);
}
void CDSetCount(uint32_t count) {
    gCount.store(count, std::memory_order_relaxed);
    std::atomic<int32_t>* const second = gSecondCounter;
    if (!count && second) second->store(0, std::memory_order_relaxed);
}
void CDSetSecondCounter(std::atomic<int32_t>* counter) {
    gSecondCounter = counter;
}
