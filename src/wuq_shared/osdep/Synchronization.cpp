/*
 * Builds a recursive mutex, an event and a readers-writer lock on pthreads. The lock counts
 * readers and writers in atomics. Its writer mutex admits one writer at a time and is also where
 * held-up readers wait.
 */
#include "wuq_shared/osdep/Synchronization.h"

#include "wuq_shared/osdep/Clock.h"

namespace zd::pemso::osdep {

Mutex::Mutex() {
    pthread_mutexattr_t attributes;
    pthread_mutexattr_init(&attributes);
    pthread_mutexattr_settype(&attributes, PTHREAD_MUTEX_RECURSIVE);
    if (IsRealTimeKernel()) pthread_mutexattr_setprotocol(&attributes, PTHREAD_PRIO_INHERIT);
    pthread_mutex_init(&m_mutex, &attributes);
    pthread_mutexattr_destroy(&attributes);
}

Mutex::~Mutex() {
    pthread_mutex_destroy(&m_mutex);
}
void Mutex::Entered() {
    __atomic_store_n(&m_owner, pthread_self(), __ATOMIC_RELAXED);
    m_depth++;
}

void Mutex::Lock() {
    pthread_mutex_lock(&m_mutex);
    Entered();
}

bool Mutex::TryLock() {
    if (pthread_mutex_trylock(&m_mutex)) return false;
    Entered();
    return true;
}

void Mutex::Unlock() {
    // Relaxed order is enough: a thread finds its own id here only if it stored it itself.
    if (__atomic_load_n(&m_owner, __ATOMIC_RELAXED) != pthread_self()) return;
    if (!--m_depth) __atomic_store_n(&m_owner, pthread_t{}, __ATOMIC_RELAXED);
    pthread_mutex_unlock(&m_mutex);
}

Event::Event(bool manualReset, bool signaled) : m_manualReset(manualReset), m_signaled(signaled) {}

Event::~Event() {
    pthread_cond_destroy(&m_condition);
    pthread_mutex_destroy(&m_mutex);
}

void Event::Set() {
    pthread_mutex_lock(&m_mutex);
    m_signaled = true;
    if (m_manualReset)
        pthread_cond_broadcast(&m_condition);
    else
        pthread_cond_signal(&m_condition);
    pthread_mutex_unlock(&m_mutex);
}

void Event::Wait() {
    pthread_mutex_lock(&m_mutex);
    while (!m_signaled) pthread_cond_wait(&m_condition, &m_mutex);
    // Uses up the signal, so one Set ends one wait. Several calls of Set before a wait count as
    // one.
    if (!m_manualReset) m_signaled = false;
    pthread_mutex_unlock(&m_mutex);
}

void ReadWriteLock::LockShared() {
    // Readers announce themselves before they look for writers, and writers do the reverse. With
    // sequentially consistent counters at least one of the two sees the other.
    AtomicIncrement32(m_readers);
    while (m_writers.IsAtLeast(1)) {
        UnlockShared();
        m_writer.Lock();  // waits until the writer has finished
        m_writer.Unlock();
        AtomicIncrement32(m_readers);
    }
}

void ReadWriteLock::UnlockShared() {
    if (!AtomicDecrement32(m_readers) && m_writers.IsAtLeast(1)) m_wake.Set();
}

void ReadWriteLock::LockExclusive() {
    m_writer.Lock();
    AtomicIncrement32(m_writers);
    while (m_readers.Get()) m_wake.Wait();
}

void ReadWriteLock::UnlockExclusive() {
    // Comes before the unlock, so that a reader released by the mutex finds no writer left.
    AtomicDecrement32(m_writers);
    m_writer.Unlock();
}

}  // namespace zd::pemso::osdep
