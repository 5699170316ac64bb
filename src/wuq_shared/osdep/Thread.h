// A thread whose body a derived class supplies. It runs with every signal blocked. The derived class calls JoinAndReset
// in its destructor: the base does not wait.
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

    // A stack of 0 bytes is the system's default. A thread that it had before is joined first. Failures throw
    // PosixError and leave nothing to join.
    void Start(const char* name, size_t stackSize = 0);
    void Start(size_t stackSize = 0) { Start(nullptr, stackSize); }
    void Join();  // returns at once on the thread itself, when it was joined already and when it never started
    void JoinAndReset() { Join(); }

    static void Yield();
    // Names the calling thread; of a name of more than 15 bytes the middle is left out.
    static void SetThreadName(const char* name);

protected:
    virtual int32_t Run() = 0;  // its result is the thread's exit value

private:
    struct StartRecord;
    static void* Main(void* record);

    pthread_t m_thread{};
    bool m_joined = true;  // or never started
    Mutex m_joinMutex;
    Mutex m_runMutex;  // held while the thread is made, and by its body
};

}  // namespace zd::pemso::osdep
