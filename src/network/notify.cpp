/*
 * Watches sockets with epoll on a thread of its own and reports to one callback when they become
 * readable or writable or when their time has come. StartNotify registers a socket under its
 * cookie, ModifyNotify says what to wait for, NotifyAt sets a time, and StopNotify forgets the
 * socket. A condition is reported once and must then be asked for again. The callers and the
 * thread share gEvt, whose mutex is released before the callback runs. InitNotify must succeed
 * before sockets are registered, and UninitNotify ends the thread before it frees the data.
 */
#include "network/notify.h"

#include <sys/epoll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstring>
#include <limits>
#include <new>
#include <set>
#include <unordered_map>
#include <utility>
#include <vector>

#include "mgcore/AutoDescriptor.h"
#include "mgcore/AwaitMemory.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QuietLock.h"
#include "mgcore/Settings.h"
#include "mgcore/ThEvent.h"
#include "mgcore/ThMutex.h"
#include "mgcore/ThThread.h"
#include "mgcore/Time.h"
#include "qxrt/Errors.h"
#include "qxrt/Network.h"

namespace {

// The largest value, so that comparisons need no special case: a real time is earlier than it.
constexpr int64_t kNever = std::numeric_limits<int64_t>::max();
constexpr uint32_t kMostSockets = 1024;  // one less can be registered
constexpr int32_t kPatienceMs = 5000;
// Limited, since nothing can wake the thread after the host has closed all descriptors.
constexpr int64_t kLongestSleepMs = 1000;
// Cookies have 32 bits, so none of them can equal this 64-bit value.
constexpr uint64_t kWakeUp = ~uint64_t{0};  // stands in the place of a cookie

// State of one socket. armed can contain more than wanted, because a condition that is no longer
// wanted is not withdrawn from the system at once. If dueMs is not kNever, times holds the
// matching pair.
struct Watched {
    int descriptor;
    uint32_t wanted = 0;     // the conditions that are to be reported
    uint32_t armed = 0;      // the conditions for which the system was asked
    bool isKnown = false;    // the system knows the socket
    int64_t dueMs = kNever;
};

struct SocketMonitor {
    explicit SocketMonitor(NotifyProc proc) : proc(proc) {}

    const NotifyProc proc;
    uint32_t limit = kMostSockets;
    int epoll = -1, wakeUp = -1;
    ThThread thread = nullptr;
    ThEvent exited = nullptr;
    // Atomic, since the thread reads it without the mutex.
    std::atomic<bool> running{true};

    ThMutex mutex = nullptr;  // named "Net Xfer"; guards the fields below; lock it after the connection mutex
    std::unordered_map<uint32_t, Watched> sockets;
    // Sorted by time, so the first entry is the next one due. The cookie in the pair lets several
    // sockets have the same time.
    std::set<std::pair<int64_t, uint32_t>> times;
    int64_t sleepsUntil = 0;  // when the present sleep will end; 0 while the thread is awake

    // Also cleans up after an InitNotify that failed halfway. It must not run while the thread
    // does.
    ~SocketMonitor() {
        if (epoll >= 0) close(epoll);
        if (wakeUp >= 0) close(wakeUp);
        if (exited) ThEventDestroy(exited);
        ThMutexDestroy(mutex);
    }
    MgErr Open();
    void OpenAgain();
    // Several calls before the thread reads add up in the eventfd, and a single read clears them.
    void WakeUp() const {
        const uint64_t one = 1;
        if (write(wakeUp, &one, sizeof one) < 0)
            DbgMsg(kDWarn) << "There is something wrong with function: write(gEvt.wakeupEvt, \"w\", 1) in notify.cpp";
    }
    MgErr ArmLocked(uint32_t cookie, Watched& socket);
    int32_t MsToSleep();
    void Report(uint32_t cookie, uint32_t systemEvents);
    std::vector<uint32_t> TakeTimes(int64_t untilMs);
};
SocketMonitor* gEvt;

MgErr SocketMonitor::Open() {
    epoll = WithHighNumber(epoll_create1(EPOLL_CLOEXEC), OwnFile::kSockets);
    wakeUp = WithHighNumber(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK), OwnFile::kSocketsWake);
    epoll_event event = {};
    // Without EPOLLONESHOT, unlike the sockets: the wake-up stays registered and is reported until
    // NetLoop has read it.
    event.events = EPOLLIN;
    event.data.u64 = kWakeUp;
    if (epoll >= 0 && wakeUp >= 0 && !epoll_ctl(epoll, EPOLL_CTL_ADD, wakeUp, &event)) return kErrNone;
    const int systemError = errno;
    DbgMsg(kDWarn) << "InitNotify: epoll: err = " << systemError << ": " << strerror(systemError);
    return kErrNoMemory;
}

// Starts again after the host has closed all descriptors. Threads that wait for a socket then find that it has gone.
void SocketMonitor::OpenAgain() {
    std::vector<uint32_t> cookies;
    {
        const ThMutexScope lock(mutex);
        if (Open()) return;
        for (auto& [cookie, socket] : sockets) {
            // The new epoll instance knows none of the sockets, so the next arming must add them
            // instead of modifying them.
            socket.isKnown = false;
            socket.armed = 0;
            AwaitMemory([&] { cookies.push_back(cookie); });
        }
    }
    // Done after the lock has ended, because Report locks the mutex itself. EPOLLERR counts as
    // readable and writable, so whichever of these is wanted gets reported.
    for (const uint32_t cookie : cookies) Report(cookie, EPOLLERR);
}

// Makes at most one system call. None when the system already watches for more than is wanted; Report drops the rest.
MgErr SocketMonitor::ArmLocked(uint32_t cookie, Watched& socket) {
    // If reading is wanted while reading and writing are armed, nothing is done. If both are
    // wanted and reading is armed, the system is asked for both.
    if (!(socket.wanted & ~socket.armed)) return kErrNone;
    epoll_event event = {};
    // EPOLLONESHOT makes the system stop watching the socket after one event until it is armed
    // again. A ready socket that nobody reads yet thus doesn't wake the thread over and over.
    event.events = EPOLLONESHOT | (socket.wanted & kNotifyReadable ? EPOLLIN | EPOLLRDHUP : 0u) |
                   (socket.wanted & kNotifyWritable ? EPOLLOUT : 0u);
    event.data.u64 = cookie;
    if (epoll_ctl(epoll, socket.isKnown ? EPOLL_CTL_MOD : EPOLL_CTL_ADD, socket.descriptor, &event)) {
        const int systemError = errno;
        DbgMsg(kDWarn) << "ModifyNotify: epoll_ctl: sysErr = " << systemError << ", \"" << strerror(systemError)
                       << "\"";
        return kErrNoMemory;
    }
    socket.isKnown = true;
    // Set only after success, so that a failed call is made again the next time.
    socket.armed = socket.wanted;
    return kErrNone;
}

// Also notes the next due time in sleepsUntil, by which NotifyAt decides whether to wake the
// thread. With a time at 5000 and the clock at 4700 the result is 300; a time that has passed
// gives 0, and no time at all gives 1000.
int32_t SocketMonitor::MsToSleep() {
    const ThMutexScope lock(mutex);
    sleepsUntil = times.empty() ? kNever : times.begin()->first;
    return static_cast<int32_t>(std::clamp<int64_t>(sleepsUntil - MonotonicMs(), 0, kLongestSleepMs));
}

void SocketMonitor::Report(uint32_t cookie, uint32_t systemEvents) {
    uint32_t events = 0;
    {
        const ThMutexScope lock(mutex);
        const auto found = sockets.find(cookie);
        // StopNotify may have removed the socket after epoll_wait returned its event.
        if (found == sockets.end()) return;
        Watched& socket = found->second;
        // An error or hang-up counts as both conditions, so that a waiting read or write is tried
        // and meets the error itself.
        const bool isBroken = systemEvents & (EPOLLERR | EPOLLHUP);
        if (isBroken || systemEvents & (EPOLLIN | EPOLLRDHUP)) events |= kNotifyReadable;
        if (isBroken || systemEvents & EPOLLOUT) events |= kNotifyWritable;
        events &= socket.wanted;
        // If both conditions are wanted and EPOLLOUT arrives, writable is reported and readable
        // stays wanted. The event has disarmed the socket, so armed becomes 0 and ArmLocked asks
        // again for readable alone.
        socket.wanted &= ~events;
        socket.armed = 0;
        ArmLocked(cookie, socket);
    }
    // Called without the mutex, because the connection mutex has to be locked before this one. The
    // callback must therefore expect a cookie that was stopped a moment ago.
    if (events) proc(cookie, events);
}

std::vector<uint32_t> SocketMonitor::TakeTimes(int64_t untilMs) {
    std::vector<uint32_t> due;
    const ThMutexScope lock(mutex);
    // Marks the thread as awake: NotifyAt then needs no wake-up, as MsToSleep will look at the
    // times again before the next sleep.
    sleepsUntil = 0;
    while (!times.empty() && times.begin()->first <= untilMs) {
        AwaitMemory([&] { due.push_back(times.begin()->second); });
        // Relies on each entry in times having its socket, which StopNotify maintains by removing
        // both. Resetting dueMs allows a new time to be set.
        sockets.at(due.back()).dueMs = kNever;
        times.erase(times.begin());
    }
    return due;
}

void* NetLoop(void* argument) {
    SocketMonitor& monitor = *static_cast<SocketMonitor*>(argument);
    ThThreadSetPriority(ThGetCurrentThreadRec(), kThVeryHigh);
    epoll_event events[kMostSockets];  // enough for all sockets: every ready socket is handled before times are
    while (monitor.running) {
        // A time is over only after the sockets were checked once more: the process may have been stopped, and data
        // that came meanwhile count.
        const int32_t mostMs = monitor.MsToSleep();
        const int64_t askedMs = MonotonicMs();
        const int count = epoll_wait(monitor.epoll, events, std::size(events), mostMs);
        if (!monitor.running) break;
        if (count < 0 && errno == EINTR) continue;
        if (count < 0) {
            const int systemError = errno;
            DbgMsg(kDWarn) << "NetLoop: epoll_wait: sysErr = " << systemError << ", \"" << strerror(systemError)
                           << "\"";
            if (systemError == EBADF) monitor.OpenAgain();
            // Keeps a lasting error from turning the loop into a busy one. The negative count
            // skips the events below, but times are still handled.
            ThSleep(10);
        }
        // Uses the clock from before the wait. If the wait began at 1000 and a time is due at
        // 1300, it isn't taken on waking; the next round polls the sockets without sleeping,
        // begins at 1300 or later, and takes it.
        const std::vector<uint32_t> due = monitor.TakeTimes(askedMs);
        for (int i = 0; i < count; i++) {
            uint64_t times;
            if (events[i].data.u64 != kWakeUp)
                monitor.Report(static_cast<uint32_t>(events[i].data.u64), events[i].events);
            else if (read(monitor.wakeUp, &times, sizeof times) < 0)
                DbgMsg(kDWarn)
                    << "There is something wrong with function: read(gEvt.evtList[0], &ch, 1) in notify.cpp";
        }
        for (const uint32_t cookie : due) monitor.proc(cookie, kNotifyTime);
    }
    // Must remain the last use of the monitor, which UninitNotify may delete after the signal.
    ThEventSignal(monitor.exited);
    return nullptr;
}

}  // namespace

MgErr InitNotify(NotifyProc proc) {
    gEvt = new (std::nothrow) SocketMonitor(proc);
    if (!gEvt) return kErrNoMemory;
    // Capped at the size of the event array in NetLoop.
    gEvt->limit = std::min(static_cast<uint32_t>(GetSetting("Max_Sockets")), kMostSockets);
    MgErr err = ThMutexCreate(&gEvt->mutex, "Net Xfer");
    if (!err) err = ThEventCreate(&gEvt->exited, "Net Exit", 0);
    if (!err) err = gEvt->Open();
    // Started last, since the thread uses the mutex, the event and the descriptors at once.
    if (!err) err = ThThreadCreate(&gEvt->thread, NetLoop, gEvt, "QX_Socket_Mon");
    if (err) UninitNotify();
    return err;
}

void UninitNotify() {
    if (gEvt && gEvt->thread) {
        DbgMsg(kDPrintf) << "Shutting down net loop thread";
        gEvt->running = false;
        {
            // Keeps OpenAgain from replacing the wake-up descriptor during the write. running is
            // already false, so the woken thread leaves its loop.
            const ThMutexScope lock(gEvt->mutex);
            gEvt->WakeUp();
        }
        if (ThEventWaitWithTimeout(gEvt->exited, kPatienceMs)) {
            DbgMsg(kDWarn) << "Event loop not responding, continuing...";
            return;  // the thread is still running, and needs its data
        }
        ThThreadDestroy(gEvt->thread);
    }
    delete std::exchange(gEvt, nullptr);
}

bool IsNotifyThread() {
    return gEvt && gEvt->thread && ThGetCurrentThreadRec() == gEvt->thread;
}

MgErr StartNotify(int descriptor, uint32_t cookie) {
    const QuietLock lock(gEvt->mutex);
    // The wake-up descriptor takes one place. With a limit of 1024 the 1023rd socket is accepted
    // and the next one refused.
    if (gEvt->sockets.size() + 1 >= gEvt->limit) {
        DbgMsg(kDWarn) << "StartNotify: too many open sockets";
        return kErrTooManySockets;
    }
    // The system isn't asked for anything yet; the first ModifyNotify that wants a condition adds
    // the socket to epoll.
    gEvt->sockets.insert_or_assign(cookie, Watched{descriptor});
    return kErrNone;
}

uint32_t MostSockets() {
    return gEvt->limit;
}

// Must be called while the descriptor is still open, since its number could otherwise belong to
// another file by the time it is removed from epoll. An unknown cookie is ignored.
void StopNotify(uint32_t cookie) {
    const ThMutexScope lock(gEvt->mutex);
    const auto found = gEvt->sockets.find(cookie);
    if (found == gEvt->sockets.end()) return;
    const Watched& socket = found->second;
    if (socket.isKnown) epoll_ctl(gEvt->epoll, EPOLL_CTL_DEL, socket.descriptor, nullptr);
    if (socket.dueMs != kNever) gEvt->times.erase({socket.dueMs, cookie});
    gEvt->sockets.erase(found);
}

MgErr ModifyNotify(uint32_t cookie, NotifyOp operation) {
    const ThMutexScope lock(gEvt->mutex);
    const auto found = gEvt->sockets.find(cookie);
    if (found == gEvt->sockets.end()) return kErrNone;
    Watched& socket = found->second;
    switch (operation) {
        case kWatchReadable: socket.wanted |= kNotifyReadable; break;
        case kWatchWritable: socket.wanted |= kNotifyWritable; break;
        // The system may go on watching for the condition. If it then occurs, Report drops it
        // because it is not wanted.
        case kIgnoreReadable: socket.wanted &= ~kNotifyReadable; break;
        case kIgnoreWritable: socket.wanted &= ~kNotifyWritable; break;
    }
    // Needs no wake-up, because epoll_ctl also affects a wait that is already in progress.
    return gEvt->ArmLocked(cookie, socket);
}

void NotifyAt(uint32_t cookie, int64_t dueMs) {
    const ThMutexScope lock(gEvt->mutex);
    const auto found = gEvt->sockets.find(cookie);
    // A time can only be moved forward: with 5000 set, 7000 is ignored and 4000 replaces it. After
    // it was reported, a new one can be set freely.
    if (found == gEvt->sockets.end() || found->second.dueMs <= dueMs) return;
    // The old pair must go before dueMs changes, since it is found by that value.
    if (found->second.dueMs != kNever) gEvt->times.erase({found->second.dueMs, cookie});
    found->second.dueMs = dueMs;
    AwaitMemory([&] { gEvt->times.insert({dueMs, cookie}); });
    // If the thread sleeps until 5000, a time of 4000 wakes it and one of 6000 doesn't.
    if (dueMs < gEvt->sleepsUntil) {
        gEvt->sleepsUntil = 0;  // the thread has been woken, and needs no second call
        gEvt->WakeUp();
    }
}
