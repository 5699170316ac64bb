// Holds a mutex until the end of the scope; messages of its thread go out when it is free again.
#pragma once
#include "mgcore/ThMutex.h"

// While one lives, the messages of its thread wait; the end of the outermost one sends them. Whoever hears a message
// may call the engine, so none goes out while a lock is held.
class DbgPostpone {
public:
    DbgPostpone();
    ~DbgPostpone();
    DbgPostpone(const DbgPostpone&) = delete;
    DbgPostpone& operator=(const DbgPostpone&) = delete;
};

class QuietLock {
public:
    explicit QuietLock(ThMutex mutex) : m_lock(mutex) {}

private:
    DbgPostpone m_postpone;  // ends after the lock
    ThMutexScope m_lock;
};
