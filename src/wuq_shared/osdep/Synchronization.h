// Counters, locks and events of the shared library, which needs them before the engine's own threads exist. On a
// real-time kernel a thread that holds a mutex inherits the priority of threads that wait for it.
#pragma once
#include <pthread.h>

#include <cstdint>

namespace zd::pemso::osdep {

class AtomicCounter {
public:
    explicit AtomicCounter(uint32_t value = 0) : m_value(value) {}
    uint32_t Get() const { return __atomic_load_n(&m_value, __ATOMIC_SEQ_CST); }
    void Set(uint32_t value) { __atomic_store_n(&m_value, value, __ATOMIC_SEQ_CST); }
    bool IsAbove(int32_t n) const { return n < static_cast<int32_t>(Get()); }
    bool IsAtLeast(int32_t n) const { return n <= static_cast<int32_t>(Get()); }

private:
    friend uint32_t AtomicIncrement32(AtomicCounter& counter);
    friend uint32_t AtomicDecrement32(AtomicCounter& counter);
    uint32_t m_value;
};
// Both return the new value, which may wrap round.
inline uint32_t AtomicIncrement32(AtomicCounter& counter) {
    return __atomic_add_fetch(&counter.m_value, 1, __ATOMIC_SEQ_CST);
}
inline uint32_t AtomicDecrement32(AtomicCounter& counter) {
    return __atomic_sub_fetch(&counter.m_value, 1, __ATOMIC_SEQ_CST);
}

// A recursive mutex: its owner may lock it again, and has to unlock it as often. Unlocking by another thread does
// nothing.
class Mutex {
public:
    Mutex();
    ~Mutex();
    Mutex(const Mutex&) = delete;
    Mutex& operator=(const Mutex&) = delete;
    void Lock();
    void Unlock();
    bool TryLock();

private:
    void Entered();
    pthread_mutex_t m_mutex;
    pthread_t m_owner{};  // threads compare themselves with the owner
    int32_t m_depth = 0;  // how often the owner has locked it
};

class MutexScope {
public:
    explicit MutexScope(Mutex& mutex) : m_mutex(mutex) { m_mutex.Lock(); }
    ~MutexScope() { m_mutex.Unlock(); }
    MutexScope(const MutexScope&) = delete;
    MutexScope& operator=(const MutexScope&) = delete;

private:
    Mutex& m_mutex;
};

// When it is set, it ends one wait, or with manual reset all waits from then on.
class Event {
public:
    explicit Event(bool manualReset = false, bool signaled = false);
    ~Event();
    Event(const Event&) = delete;
    Event& operator=(const Event&) = delete;
    void Set();
    void Wait();

private:
    pthread_mutex_t m_mutex = PTHREAD_MUTEX_INITIALIZER;
    pthread_cond_t m_condition = PTHREAD_COND_INITIALIZER;
    const bool m_manualReset;
    bool m_signaled;
};

// Allows many readers or one writer. As soon as a writer waits, new readers have to wait. The writer may lock it
// exclusively again, but never shared.
class ReadWriteLock {
public:
    void LockShared();
    void UnlockShared();
    void LockExclusive();
    void UnlockExclusive();

private:
    Event m_wake;  // set when the last reader has left and a writer waits
    AtomicCounter m_readers;
    Mutex m_writer;
    AtomicCounter m_writers;
};

class SharedScope {
public:
    explicit SharedScope(ReadWriteLock& lock) : m_lock(lock) { m_lock.LockShared(); }
    ~SharedScope() { m_lock.UnlockShared(); }
    SharedScope(const SharedScope&) = delete;
    SharedScope& operator=(const SharedScope&) = delete;

private:
    ReadWriteLock& m_lock;
};

class ExclusiveScope {
public:
    explicit ExclusiveScope(ReadWriteLock& lock) : m_lock(lock) { m_lock.LockExclusive(); }
    ~ExclusiveScope() { m_lock.UnlockExclusive(); }
    ExclusiveScope(const ExclusiveScope&) = delete;
    ExclusiveScope& operator=(const ExclusiveScope&) = delete;

private:
    ReadWriteLock& m_lock;
};

}  // namespace zd::pemso::osdep
