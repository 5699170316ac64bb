// Locks; see also the public header.
#pragma once
#include "mgcore/MgTypes.h"
#include "qxrt/Threads.h"

// Holds a mutex until the end of the scope.
class ThMutexScope {
public:
    explicit ThMutexScope(ThMutex mutex) : m_mutex(mutex) { ThMutexAcquire(mutex); }
    ~ThMutexScope() { ThMutexRelease(m_mutex); }
    // A copy would release the same mutex a second time.
    ThMutexScope(const ThMutexScope&) = delete;
    ThMutexScope& operator=(const ThMutexScope&) = delete;

private:
    ThMutex m_mutex;
};

// Holds a reader-writer lock for reading until the end of the scope; other readers may hold it
// meanwhile. A null lock gives a warning at both ends and holds nothing.
class ThReadScope {
public:
    explicit ThReadScope(ThReaderWriterMutex mutex) : m_mutex(mutex) { ThReaderWriterMutexAcquireReadLock(mutex); }
    ~ThReadScope() { ThReaderWriterMutexReleaseReadLock(m_mutex); }
    ThReadScope(const ThReadScope&) = delete;
    ThReadScope& operator=(const ThReadScope&) = delete;

private:
    ThReaderWriterMutex m_mutex;
};

// Like ThReadScope, but for writing, so it keeps out readers and other writers until the scope
// ends.
class ThWriteScope {
public:
    explicit ThWriteScope(ThReaderWriterMutex mutex) : m_mutex(mutex) { ThReaderWriterMutexAcquireWriteLock(mutex); }
    ~ThWriteScope() { ThReaderWriterMutexReleaseWriteLock(m_mutex); }
    ThWriteScope(const ThWriteScope&) = delete;
    ThWriteScope& operator=(const ThWriteScope&) = delete;

private:
    ThReaderWriterMutex m_mutex;
};

class IServiceObject;
IServiceObject* GetThMutexService();
