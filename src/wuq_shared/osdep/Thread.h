// A thread whose work a derived class defines. It runs with all signals blocked. The derived class must call
// JoinAndReset in its destructor, as the base class doesn't wait.
#pragma once
#include <cstddef>

#include "wuq_shared/osdep/Synchronization.h"

namespace zd::pemso::osdep {

class Thread {
public:
    Thread() = default;
    virtual ~Thread() = default;
    Thread(const Thread&) = delete;
    Thread& operator=(const Thread&) = delete;

    // Starts the thread, and joins an earlier one first. stackSize 0 means the system's default. After a failure, which
    // throws PosixError, there is nothing to join.
    void Start(const char* name, size_t stackSize = 0);
    void Start(size_t stackSize = 0) { Start(nullptr, stackSize); }
    void Join();  // returns at once on the thread itself, and when there is nothing to join
    void JoinAndReset() { Join(); }

    static void Yield();
    // Names the calling thread. Names of more than 15 bytes lose their middle.
    static void SetThreadName(const char* name);

protected:
    virtual int32_t Run() = 0;  // returns the thread's exit value

private:
    struct StartRecord;
    static void* Main(void* record);

    pthread_t m_thread{};
    bool m_joined = true;  // also true when the thread was never started
    Mutex m_joinMutex;
    Mutex m_runMutex;  // held while the thread is made, and while it runs
};

}  // namespace zd::pemso::osdep
