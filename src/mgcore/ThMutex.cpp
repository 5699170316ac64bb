#include "mgcore/ThMutex.h"

#include <pthread.h>

#include <new>

#include "mgcore/DebugStream.h"

struct ThMutexRec {
    pthread_mutex_t mutex = PTHREAD_MUTEX_INITIALIZER;
    uint32_t tag = FourCC("Mutx");
};

MgErr ThMutexCreate(ThMutex* out, const char*) {
    *out = new (std::nothrow) ThMutexRec;
    return *out ? kErrNone : kErrNoMemory;
}

void ThMutexDestroy(ThMutex mutex) {
    if (!mutex) return;
    if (mutex->tag != FourCC("Mutx")) {
        DbgMsg(kDWarn) << "bad mutex verifier in ThMutexDestroy";
        return;
    }
    if (pthread_mutex_destroy(&mutex->mutex)) DbgMsg(kDWarn) << "DestroyPlatformMutex failed";
    mutex->tag = 0;
    delete mutex;
}

void ThMutexAcquire(ThMutex mutex) {
    if (mutex && pthread_mutex_lock(&mutex->mutex)) DbgMsg(kDAbort) << "PlatformMutex acquire failed";
}

void ThMutexRelease(ThMutex mutex) {
    if (mutex && pthread_mutex_unlock(&mutex->mutex)) DbgMsg(kDAbort) << "PlatformMutex release failed";
}
