// Plain mutual exclusion; not recursive.
#pragma once
#include "mgcore/MgTypes.h"

struct ThMutexRec;
using ThMutex = ThMutexRec*;

MgErr ThMutexCreate(ThMutex* out, const char* name);  // 0, or 2 with *out null; the name is not kept
void ThMutexDestroy(ThMutex mutex);                   // null does nothing, here and below
void ThMutexAcquire(ThMutex mutex);
void ThMutexRelease(ThMutex mutex);

// Holds a mutex until the end of the scope.
class ThMutexScope {
public:
    explicit ThMutexScope(ThMutex mutex) : m_mutex(mutex) { ThMutexAcquire(mutex); }
    ~ThMutexScope() { ThMutexRelease(m_mutex); }
    ThMutexScope(const ThMutexScope&) = delete;
    ThMutexScope& operator=(const ThMutexScope&) = delete;

private:
    ThMutex m_mutex;
};

class IServiceObject;
IServiceObject* GetThMutexService();
