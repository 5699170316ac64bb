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

/* Plain mutual exclusion; not recursive. A null mutex does nothing. */
QX_EXPORT MgErr ThMutexCreate(ThMutex* out, const char* name);
QX_EXPORT void ThMutexDestroy(ThMutex mutex);
QX_EXPORT void ThMutexAcquire(ThMutex mutex);
QX_EXPORT void ThMutexRelease(ThMutex mutex);

/* Many readers or one writer. */
QX_EXPORT MgErr ThReaderWriterMutexCreate(ThReaderWriterMutex* out);
QX_EXPORT void ThReaderWriterMutexDestroy(ThReaderWriterMutex mutex);
QX_EXPORT int32_t ThReaderWriterMutexAcquireReadLock(ThReaderWriterMutex mutex); /* 0, or the system's error */
QX_EXPORT int32_t ThReaderWriterMutexReleaseReadLock(ThReaderWriterMutex mutex);
QX_EXPORT void ThReaderWriterMutexAcquireWriteLock(ThReaderWriterMutex mutex);
QX_EXPORT int32_t ThReaderWriterMutexReleaseWriteLock(ThReaderWriterMutex mutex);

/* A signal that ends exactly one wait, now or later; signals do not add up. */
QX_EXPORT MgErr ThEventCreate(ThEvent* out, const char* name, int32_t initiallySignalled);
QX_EXPORT void ThEventDestroy(ThEvent event);
QX_EXPORT int32_t ThEventSignal(ThEvent event); /* 1, or 0 when it was signalled already */
QX_EXPORT int32_t ThEventReset(ThEvent event);  /* 1 when it was signalled */
QX_EXPORT MgErr ThEventWait(ThEvent event);
QX_EXPORT MgErr ThEventWaitWithTimeout(ThEvent event,
                                       int32_t timeoutMs); /* 123 when time runs out; below 0: no limit */
/* Calls proc at once, and then every periodMs until the event is signalled. */
QX_EXPORT MgErr ThEventWaitWithProc(ThEvent event, void (*proc)(void* arg), int32_t periodMs, void* arg);

/* Waits until a MilliSecs() time that may be moved meanwhile; 0 is never reached. The time stays set. */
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

/* Threads of the engine. Destroying one waits for its end. A thread made elsewhere is adopted by
 * ThPseudoThreadCreate, which it calls itself; destroying that one only forgets it. */
QX_EXPORT MgErr ThThreadCreate(ThThread* out, ThThreadProc entry, void* arg, const char* name);
QX_EXPORT MgErr ThPseudoThreadCreate(ThThread* out);
QX_EXPORT void ThThreadDestroy(ThThread thread);
QX_EXPORT int32_t ThThreadActive(ThThread thread);      /* whether it still runs */
QX_EXPORT ThThread ThGetCurrentThreadRec(void);         /* null for a thread that the engine does not know */
QX_EXPORT uint32_t ThThreadGetIndex(ThThread thread);   /* below 2048; 2048 for an unknown thread; null: the caller */

QX_EXPORT MgErr ThThreadSetPriority(ThThread thread, int32_t priorityClass);
QX_EXPORT int32_t ThThreadGetPriority(ThThread thread);
/* What the five classes mean to the system: the priority in the low 16 bits, the policy above. Null is skipped. */
QX_EXPORT void ThThreadGetNativePriorityInfo(uint32_t* background, uint32_t* normal, uint32_t* high,
                                             uint32_t* veryHigh, uint32_t* timeCritical);
/* For each class whether it really is above the one before it. */
QX_EXPORT void ThThreadGetDistinctPriorityClasses(uint8_t out[kThPriorityClasses]);

/* One value of the caller's own per thread, with a tag that says whose it is. The getter returns the tag. */
QX_EXPORT void ThThreadSetTaggedData(ThThread thread, void* value, uint32_t tag);
QX_EXPORT uint32_t ThThreadGetTaggedData(ThThread thread, void** valueOut);
/* Where the thread's pthread_t stands, or null. extraOut is always 0. */
QX_EXPORT void ThThreadGetSysThreadRef(ThThread thread, const void** refOut, uint32_t* extraOut);

/* The thread on which the engine was started; it is the user interface's. */
QX_EXPORT void ThRegisterStartUpThread(void);
QX_EXPORT uint64_t ThGetStartUpThreadID(void); /* its pthread_t; 0 before it is registered */
QX_EXPORT int32_t ThIsStartUpThread(void);
QX_EXPORT int32_t ThFreeSysUIThread(void);     /* waits for its end; 1 when the caller may not */

QX_EXPORT void ThSleep(uint32_t ms);
QX_EXPORT uint32_t ThSleepUntil(uint32_t dueMs, uint32_t nowMs); /* MilliSecs() times; returns the time it is then */

#endif
