#include "mgcore/ServiceRegistry.h"

#include <atomic>

namespace {

// Its address tells the threads apart.
thread_local char gThreadMarker;

}  // namespace

MgErr RefcountedServiceObject::Acquire() {
    std::atomic_ref<uint32_t> state(m_state);
    std::atomic_ref<const void*> initThread(m_initThread);
    if (std::atomic_ref(m_count).fetch_add(1) == 0) {
        // Publishes the result, and wakes those who wait for it, even when Initialize throws.
        struct Finish {
            std::atomic_ref<uint32_t>& state;
            ~Finish() {
                state.store(kDone);
                state.notify_all();
            }
        } finish{state};
        initThread.store(&gThreadMarker);
        state.store(kRunning);
        m_result = Initialize();
        return m_result;
    }
    for (uint32_t seen; (seen = state.load()) != kDone; state.wait(seen)) {
        if (initThread.load() == &gThreadMarker) return kErrGeneric;
    }
    return m_result;
}

bool RefcountedServiceObject::ReleaseLast(MgErr* result) {
    if (std::atomic_ref(m_count).fetch_sub(1) != 1) return false;
    *result = Uninitialize();
    return true;
}
