// The elements of real-time FIFOs. All memory is there from the start. Who holds a FIFO's lock runs at the priority of
// those that wait for it.
#include "sync/FIFOLibrary.h"

#include <pthread.h>

#include <algorithm>
#include <cstring>
#include <ctime>
#include <memory>
#include <new>

namespace {

constexpr MgErr kInstanceIsGone = -2206;

struct FIFO {
    FIFO(uint32_t depth, uint32_t slotBytes)
        : depth(depth),
          slotBytes(slotBytes),
          slots(new uint8_t[size_t{depth} * slotBytes]()),
          sizes(new uint32_t[depth]()) {
        pthread_mutexattr_t inherits;
        pthread_mutexattr_init(&inherits);
        pthread_mutexattr_setprotocol(&inherits, PTHREAD_PRIO_INHERIT);
        pthread_mutex_init(&mutex, &inherits);
        pthread_mutexattr_destroy(&inherits);
        pthread_condattr_t monotonic;
        pthread_condattr_init(&monotonic);
        pthread_condattr_setclock(&monotonic, CLOCK_MONOTONIC);
        pthread_cond_init(&changed, &monotonic);
        pthread_condattr_destroy(&monotonic);
    }
    ~FIFO() {
        pthread_cond_destroy(&changed);
        pthread_mutex_destroy(&mutex);
    }
    void WakeWaiting() {
        if (waiting) pthread_cond_broadcast(&changed);
    }
    uint8_t* Slot(uint32_t i) { return slots.get() + size_t{i} * slotBytes; }

    const uint32_t depth, slotBytes;
    const std::unique_ptr<uint8_t[]> slots;
    const std::unique_ptr<uint32_t[]> sizes;  // of what is in the slots
    pthread_mutex_t mutex;                    // guards what follows, and the instances
    pthread_cond_t changed;
    uint32_t first = 0, count = 0, waiting = 0;
};
struct Instance {
    FIFO* fifo;
    bool ends = false;  // its refnum was deleted
};

template <class T>
T* From(uint64_t handle) {
    return reinterpret_cast<T*>(static_cast<uintptr_t>(handle));
}
uint64_t HandleOf(const void* object) {
    return reinterpret_cast<uintptr_t>(object);
}

struct Hold {
    explicit Hold(FIFO* fifo) : mutex(&fifo->mutex) { pthread_mutex_lock(mutex); }
    ~Hold() { pthread_mutex_unlock(mutex); }
    Hold(const Hold&) = delete;
    Hold& operator=(const Hold&) = delete;
    pthread_mutex_t* const mutex;
};

// With the lock, until the condition holds, the time is over, or the instance ends.
template <class Condition>
bool WaitFor(const Instance& instance, int32_t waitMs, Condition isReady) {
    FIFO* const fifo = instance.fifo;
    if (isReady() || !waitMs) return isReady();
    timespec end = {};
    clock_gettime(CLOCK_MONOTONIC, &end);
    end.tv_sec += waitMs / 1000;
    end.tv_nsec += waitMs % 1000 * 1000000L;
    if (end.tv_nsec >= 1000000000L) {
        end.tv_sec++;
        end.tv_nsec -= 1000000000L;
    }
    fifo->waiting++;
    while (!isReady() && !instance.ends) {
        if (waitMs < 0)
            pthread_cond_wait(&fifo->changed, &fifo->mutex);
        else if (pthread_cond_timedwait(&fifo->changed, &fifo->mutex, &end))
            break;
    }
    fifo->waiting--;
    return isReady();
}

}  // namespace

#define LIBRARY_EXPORT extern "C" __attribute__((visibility("default")))

LIBRARY_EXPORT FIFOHandle CreateCVESPRIL(uint32_t depth, uint32_t slotBytes, uint16_t, uint16_t) {
    try {
        return depth && slotBytes ? HandleOf(new FIFO(depth, slotBytes)) : 0;
    } catch (const std::bad_alloc&) {
        return 0;
    }
}
LIBRARY_EXPORT void DestroyCVESPRIL(FIFOHandle fifo, LStrHandle) {
    delete From<FIFO>(fifo);
}
LIBRARY_EXPORT FIFOInstance CreateCVESPRILInstance(FIFOHandle fifo) {
    return fifo ? HandleOf(new (std::nothrow) Instance{From<FIFO>(fifo)}) : 0;
}
LIBRARY_EXPORT void DestroyCVESPRILInstance(FIFOInstance instance) {
    delete From<Instance>(instance);
}
LIBRARY_EXPORT void DestroyHintCVESPRILInstance(FIFOInstance handle) {
    Instance* const instance = From<Instance>(handle);
    const Hold hold(instance->fifo);
    instance->ends = true;
    instance->fifo->WakeWaiting();
}
LIBRARY_EXPORT void ResetCallbackCVESPRIL(uint64_t, uint64_t, uint64_t, uint64_t, uint64_t, uint64_t) {}
LIBRARY_EXPORT void UnreserveCallbackCVESPRIL(uint64_t, uint64_t, uint64_t, uint64_t, uint64_t, uint64_t) {}

LIBRARY_EXPORT MgErr ReadCVESPRIL(FIFOInstance handle, void* data, uint32_t* bytes, int32_t waitMs, uint8_t* noTransfer,
                                  uint64_t, uint64_t, uint64_t) {
    const Instance& instance = *From<Instance>(handle);
    FIFO& fifo = *instance.fifo;
    const Hold hold(&fifo);
    *noTransfer = 1;
    if (!WaitFor(instance, waitMs, [&fifo] { return fifo.count != 0; }))
        return instance.ends ? kInstanceIsGone : MgErr{kErrNone};
    *bytes = std::min(*bytes, fifo.sizes[fifo.first]);
    if (*bytes) std::memcpy(data, fifo.Slot(fifo.first), *bytes);
    fifo.first = (fifo.first + 1) % fifo.depth;
    fifo.count--;
    *noTransfer = 0;
    fifo.WakeWaiting();
    return kErrNone;
}
LIBRARY_EXPORT MgErr ReadCVESPRILWithTimestamp(FIFOInstance instance, void* data, uint32_t* bytes, int32_t waitMs,
                                               uint8_t* noTransfer, uint64_t a, uint64_t b, uint64_t c) {
    return ReadCVESPRIL(instance, data, bytes, waitMs, noTransfer, a, b, c);
}

LIBRARY_EXPORT MgErr WriteCVESPRILWithTimestamp(FIFOInstance handle, const void* data, uint32_t bytes, int32_t waitMs,
                                                uint8_t* noTransfer, uint64_t, uint64_t, uint64_t) {
    const Instance& instance = *From<Instance>(handle);
    FIFO& fifo = *instance.fifo;
    const bool overwrites = *noTransfer;
    *noTransfer = 1;
    if (bytes > fifo.slotBytes) return kErrBadArg;
    const Hold hold(&fifo);
    if (!WaitFor(instance, waitMs, [&fifo] { return fifo.count < fifo.depth; })) {
        if (instance.ends) return kInstanceIsGone;
        if (!overwrites) return kErrNone;
        fifo.first = (fifo.first + 1) % fifo.depth;
        fifo.count--;
    }
    const uint32_t slot = static_cast<uint32_t>((uint64_t{fifo.first} + fifo.count) % fifo.depth);
    if (bytes) std::memcpy(fifo.Slot(slot), data, bytes);
    fifo.sizes[slot] = bytes;
    fifo.count++;
    *noTransfer = 0;
    fifo.WakeWaiting();
    return kErrNone;
}
