/*
 * Starts, names and joins a pthread that runs the virtual Run. Start hands the new thread a heap
 * record, which Main frees before Run begins. m_runMutex holds Main back until Start has stored
 * the thread's id and state, and m_joinMutex lets one caller join while others wait.
 */
#include "wuq_shared/osdep/Thread.h"

#include <sched.h>
#include <sys/prctl.h>

#include <algorithm>
#include <csignal>
#include <memory>
#include <string>

#include "wuq_shared/Exception.h"
#include "wuq_shared/osdep/Clock.h"

namespace zd::pemso::osdep {

struct Thread::StartRecord {
    Thread* thread;
    std::string name;
};

namespace {

class Attributes {
public:
    Attributes() { pthread_attr_init(&m_attributes); }
    ~Attributes() { pthread_attr_destroy(&m_attributes); }
    Attributes(const Attributes&) = delete;
    Attributes& operator=(const Attributes&) = delete;
    const pthread_attr_t* Get() const { return &m_attributes; }

    // Size 0 keeps the default, but gives 262144 bytes on a real-time kernel. Otherwise the guard
    // area is added, because glibc takes it out of the stack size. A sum that would overflow
    // leaves it out.
    int SetStackSize(size_t size) {
        constexpr size_t kRealTimeStack = 262144;
        if (!size) return IsRealTimeKernel() ? pthread_attr_setstacksize(&m_attributes, kRealTimeStack) : 0;
        size_t guard = 0;
        if (pthread_attr_getguardsize(&m_attributes, &guard) || guard > SIZE_MAX - size) guard = 0;
        return pthread_attr_setstacksize(&m_attributes, size + guard);
    }

private:
    pthread_attr_t m_attributes;
};

}  // namespace

void Thread::Start(const char* name, size_t stackSize) {
    Join();
    const MutexScope running(m_runMutex);
    Attributes attributes;
    if (const int error = attributes.SetStackSize(stackSize)) ZDThrow(PosixError(error));
    auto record = std::make_unique<StartRecord>(StartRecord{this, name ? name : ""});
    if (const int error = pthread_create(&m_thread, attributes.Get(), Main, record.get())) ZDThrow(PosixError(error));
    // The new thread owns the record now and may already have freed it. This only drops the
    // pointer.
    record.release();
    m_joined = false;
}

void* Thread::Main(void* argument) {
    std::unique_ptr<StartRecord> record(static_cast<StartRecord*>(argument));
    Thread* thread = record->thread;
    if (!record->name.empty()) SetThreadName(record->name.c_str());
    record.reset();
    const MutexScope running(thread->m_runMutex);  // waits until Start has returned
    sigset_t all;
    sigfillset(&all);
    pthread_sigmask(SIG_SETMASK, &all, nullptr);
    return reinterpret_cast<void*>(static_cast<intptr_t>(thread->Run()));
}

void Thread::Join() {
    if (pthread_equal(m_thread, pthread_self())) return;  // another thread may hold the mutex, and wait for this one
    const MutexScope joining(m_joinMutex);
    // A second caller gets here after the first has joined. Joining the same thread twice is
    // undefined.
    if (m_joined) return;
    pthread_join(m_thread, nullptr);
    m_joined = true;
}

void Thread::Yield() {
    sched_yield();
}

void Thread::SetThreadName(const char* name) {
    constexpr size_t kLongest = 15, kEnds = 6;
    std::string shown = name;
    // The kernel keeps 15 bytes of a name: 6 + 3 + 6. "background loader" becomes
    // "backgr...loader".
    if (shown.size() > kLongest) shown.replace(kEnds, shown.size() - 2 * kEnds, "...");
    std::replace(shown.begin(), shown.end(), ' ', '_');
    prctl(PR_SET_NAME, shown.c_str());
}

}  // namespace zd::pemso::osdep
