// Holds a mutex until the end of the scope. Messages of the thread are sent after it has been released.
#pragma once
#include "mgcore/ThMutex.h"

// Holds messages of the thread back while it exists. The end of the outermost one sends them. Receivers of messages may
// call the engine, so none may be sent while a lock is held.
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
    DbgPostpone m_postpone;  // declared first, so that it ends after the lock
    ThMutexScope m_lock;
};
