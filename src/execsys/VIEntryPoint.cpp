/*
 * Lends callers to threads from a stock: m_callers owns them, m_free lists those not in use. A
 * thread that finds none free posts one Grow to the UI thread and waits on m_changed until Add,
 * Release or Close wakes it. An error from Add stays in m_error until GrowTo or one Reserve takes
 * it.
 */
#include "execsys/VIEntryPoint.h"

#include <new>
#include <utility>

#include "execsys/EContext.h"
#include "qxrt/Errors.h"
#include "windows/MainLoop.h"

std::unique_ptr<VIEntryPoint> VIEntryPoint::Make(MgErr* err, VirtualInstrument* vi, uint32_t reference) {
    std::unique_ptr<VIEntryPoint> entry(new (std::nothrow) VIEntryPoint(vi, reference));
    *err = entry ? kErrNone : MgErr{kErrNoMemory};
    if (!entry) return nullptr;
    entry->Grow();
    *err = entry->m_error;
    return *err ? nullptr : std::move(entry);
}

// A Grow that Reserve posted may still be queued with this address, and must not run afterwards.
VIEntryPoint::~VIEntryPoint() {
    FlushQueuedEvents(
        [](const WEvent& event, uint64_t entry) { return event.what == weUserProc && event.data[1] == entry; },
        reinterpret_cast<uintptr_t>(this));
}

void VIEntryPoint::Grow() {
    // The sum is rounded down to an even number: 0 callers get 2 more, 3 get 4, 6 get 8.
    Add((m_callers.size() + 2) & ~size_t{1});
}
MgErr VIEntryPoint::GrowTo(int32_t count) {
    if (count > CountCallers()) Add(static_cast<size_t>(count - CountCallers()));
    const std::lock_guard hold(m_mutex);
    return std::exchange(m_error, kErrNone);
}
void VIEntryPoint::Add(size_t count) {
    MgErr err = kErrNone;
    const size_t all = m_callers.size() + count;
    for (size_t i = 0; i < count && !err; i++) {
        // Made without the lock, so that other threads can take and give back callers meanwhile.
        std::unique_ptr<ProxyCaller> caller = ProxyCaller::Make(&err, m_vi, false, m_reference);
        for (int32_t terminal = 0; caller && terminal < caller->Terminals(); terminal++)
            caller->SetGiven(terminal, true);
        const std::lock_guard hold(m_mutex);
        try {
            m_free.reserve(all);  // Release then needs no memory
            if (!err) m_callers.push_back(std::move(caller));
            if (!err) m_free.push_back(m_callers.back().get());
        } catch (const std::bad_alloc&) {
            err = kErrNoMemory;
        }
    }
    {
        const std::lock_guard hold(m_mutex);
        m_error = err;
        m_isGrowing = false;
    }
    m_changed.notify_all();
}

MgErr VIEntryPoint::Reserve(ProxyCaller** caller) {
    *caller = nullptr;
    std::unique_lock lock(m_mutex);
    while (m_free.empty() && !m_error && !m_isClosing) {
        // The UI thread can't wait for an event that it must handle itself. Add locks the mutex,
        // so it is let go first.
        if (IsUIThreadContext()) {
            lock.unlock();
            Grow();
            lock.lock();
            continue;
        }
        if (!m_isGrowing) {
            const UserProc grow = [](uint64_t entry, uint64_t, uint64_t, uint64_t) {
                reinterpret_cast<VIEntryPoint*>(entry)->Grow();
            };
            // The mutex is held until m_isGrowing is set, so Add can't clear the flag too early.
            if (const MgErr err = PostUserProcEvent(grow, reinterpret_cast<uintptr_t>(this), 0, 0, 0)) return err;
            m_isGrowing = true;
        }
        m_changed.wait(lock);
    }
    // Comes before the look at the stock: after Close even a free caller isn't given out.
    if (m_isClosing) return kErrUnspecified;
    if (m_free.empty()) return std::exchange(m_error, kErrNone);  // the next call tries again
    *caller = m_free.back();
    m_free.pop_back();
    return kErrNone;
}

void VIEntryPoint::Release(ProxyCaller* caller) {
    {
        const std::lock_guard hold(m_mutex);
        m_free.push_back(caller);
    }
    m_changed.notify_one();
}

void VIEntryPoint::AbortCalls() {
    // The number of callers may grow meanwhile.
    for (size_t i = 0; i < m_callers.size(); i++) m_callers[i]->Abort();
}

void VIEntryPoint::Close() {
    {
        const std::lock_guard hold(m_mutex);
        m_isClosing = true;
    }
    m_changed.notify_all();
}
