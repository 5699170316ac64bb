/* Threads, locks and events. Times are in milliseconds. What a Create function makes, its Destroy function ends; a
 * failed one answers 2 (no memory) and sets the variable to null. Names are for people who look at the process.
 *
 *     void* Work(void* done) {
 *         ThEventSignal((ThEvent)done);
 *         return NULL;
 *     }
 *     ThEvent done;
 *     ThThread thread;
 *     if (!ThEventCreate(&done, "done", 0) && !ThThreadCreate(&thread, Work, done, "worker")) {
 *         ThEventWait(done);
 *         ThThreadDestroy(thread);
 *     }
 *     ThEventDestroy(done);
 */
#ifndef QXRT_THREADS_H
#define QXRT_THREADS_H

#include "qxrt/MgTypes.h"

typedef struct ThMutexRec* ThMutex;
typedef struct ThReaderWriterMutexRec* ThReaderWriterMutex;
typedef struct ThEventRec* ThEvent;
typedef struct ThTmoEventRec* ThTmoEvent;
typedef struct ThThreadRec* ThThread;

/* Simple mutual exclusion; not recursive. Functions do nothing for a null mutex. */
QX_EXPORT MgErr ThMutexCreate(ThMutex* out, const char* name);
QX_EXPORT void ThMutexDestroy(ThMutex mutex);
QX_EXPORT void ThMutexAcquire(ThMutex mutex);
QX_EXPORT void ThMutexRelease(ThMutex mutex);

/* A lock for many readers or one writer. */
QX_EXPORT MgErr ThReaderWriterMutexCreate(ThReaderWriterMutex* out);
QX_EXPORT void ThReaderWriterMutexDestroy(ThReaderWriterMutex mutex);
QX_EXPORT int32_t ThReaderWriterMutexAcquireReadLock(ThReaderWriterMutex mutex); /* answers 0, or the system's error */
QX_EXPORT int32_t ThReaderWriterMutexReleaseReadLock(ThReaderWriterMutex mutex);
QX_EXPORT void ThReaderWriterMutexAcquireWriteLock(ThReaderWriterMutex mutex);
QX_EXPORT int32_t ThReaderWriterMutexReleaseWriteLock(ThReaderWriterMutex mutex);

/* An event that ends exactly one wait, now or later; signals don't accumulate. */
QX_EXPORT MgErr ThEventCreate(ThEvent* out, const char* name, int32_t initiallySignalled);
QX_EXPORT void ThEventDestroy(ThEvent event);
QX_EXPORT int32_t ThEventSignal(ThEvent event); /* 1; 0 when it was already signalled */
QX_EXPORT int32_t ThEventReset(ThEvent event);  /* 1 when it was signalled */
QX_EXPORT MgErr ThEventWait(ThEvent event);
QX_EXPORT MgErr ThEventWaitWithTimeout(ThEvent event,
                                       int32_t timeoutMs); /* 123 after a time-out; below 0: no limit */
/* Calls proc at once, and then every periodMs until the event is signalled. */
QX_EXPORT MgErr ThEventWaitWithProc(ThEvent event, void (*proc)(void* arg), int32_t periodMs, void* arg);

/* Events with a time, which may be changed while a thread waits for it; 0 never comes. The time is kept after the
 * wait. */
QX_EXPORT MgErr ThTmoEventCreate(ThTmoEvent* out, const char* name);
QX_EXPORT void ThTmoEventDestroy(ThTmoEvent event);
QX_EXPORT void ThTmoEventChangeTmo(ThTmoEvent event, uint32_t dueMs);
QX_EXPORT void ThTmoEventWait(ThTmoEvent event);

typedef void* (*ThThreadProc)(void* arg);

enum { /* priority classes */
    kThBackground = 0,
    kThNormal = 1,
    kThHigh = 2,
    kThVeryHigh = 3,
    kThTimeCritical = 4,
    kThPriorityClasses = 5
};

/* Threads of the engine. Destroying one waits for its end. A thread that was made elsewhere calls
 * ThPseudoThreadCreate to be known to the engine; destroying that record doesn't end the thread. */
QX_EXPORT MgErr ThThreadCreate(ThThread* out, ThThreadProc entry, void* arg, const char* name);
QX_EXPORT MgErr ThPseudoThreadCreate(ThThread* out);
QX_EXPORT void ThThreadDestroy(ThThread thread);
QX_EXPORT int32_t ThThreadActive(ThThread thread);      /* whether it still runs */
QX_EXPORT ThThread ThGetCurrentThreadRec(void);         /* null for a thread that the engine does not know */
/* Below 2048; 2048 for an unknown thread. null: the calling thread. */
QX_EXPORT uint32_t ThThreadGetIndex(ThThread thread);

QX_EXPORT MgErr ThThreadSetPriority(ThThread thread, int32_t priorityClass);
QX_EXPORT int32_t ThThreadGetPriority(ThThread thread);
/* The priorities of the five classes in the system: the priority in the low 16 bits, the policy above. Null pointers
 * are skipped. */
QX_EXPORT void ThThreadGetNativePriorityInfo(uint32_t* background, uint32_t* normal, uint32_t* high,
                                             uint32_t* veryHigh, uint32_t* timeCritical);
/* For each class: whether its priority is really higher than that of the class before it. */
QX_EXPORT void ThThreadGetDistinctPriorityClasses(uint8_t out[kThPriorityClasses]);

/* Stores one value for each thread, with a tag that identifies its owner. The second function returns the tag. */
QX_EXPORT void ThThreadSetTaggedData(ThThread thread, void* value, uint32_t tag);
QX_EXPORT uint32_t ThThreadGetTaggedData(ThThread thread, void** valueOut);
/* Gives the address of the thread's pthread_t, or null. *extraOut is always 0. */
QX_EXPORT void ThThreadGetSysThreadRef(ThThread thread, const void** refOut, uint32_t* extraOut);

/* The thread on which the engine was started, which is that of the user interface. */
QX_EXPORT void ThRegisterStartUpThread(void);
QX_EXPORT uint64_t ThGetStartUpThreadID(void); /* the pthread_t; 0 before the thread is registered */
QX_EXPORT int32_t ThIsStartUpThread(void);
QX_EXPORT int32_t ThFreeSysUIThread(void);     /* waits for the thread's end; 1 when the caller isn't allowed to wait */

QX_EXPORT void ThSleep(uint32_t ms);
/* Takes times of MilliSecs(); returns the time afterwards. */
QX_EXPORT uint32_t ThSleepUntil(uint32_t dueMs, uint32_t nowMs);

#endif
