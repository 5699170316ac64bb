/* Queues and notifiers, which running programs share. Both are named by refnums; obtaining an object by its name gives
 * another refnum for it, and the object lives as long as it has one. A refnum that nobody releases goes with its
 * program.
 *
 *     #include "qxrt/Types.h"
 *     DSTM* map = NULL;
 *     QxVariant* number = NULL; // the queue's elements have its type
 *     int32_t type;
 *     uint32_t queue;
 *     double level = 1.5;
 *     uint8_t lost;
 *     if (!QxVariantAllocateIfNeeded(&number) && !QxVariantSetDBL(number, 0) &&
 *         !AddTDRToDSTM(&map, QxVariantGetType(number), &type) &&
 *         !QueueObtain(NULL, &text, map, type, 1, NULL, &queue, -1, 0)) {
 *         QueueLossyEnqueue(NULL, queue, &level, &lost, 0);
 *         QueueRelease1(NULL, queue, 0, NULL, NULL, -1, NULL, 0);
 *     }
 *     DisposeDSTM(map);
 *     QxVariantDestroy(number);
 *
 * A clump that has to wait does not hold up its thread: the routine answers 0 and the clump pauses; it is made
 * ready to run when there is something for it, when its time is over, or when the refnum is released, as its
 * RelaunchData then says. Its resume state must be stored before the call. 1170 means that nothing had to wait.
 * Without a clump nothing waits: an empty object answers 1703, and a full queue 115.
 *
 * Types are given by a map of types and an index in it, below 0 for none. clump is the calling element, null outside of
 * programs, which then share queues and notifiers with the VIs of the application. Results: 1 for a refnum that is none
 * (any more) and for missing arguments; 2; and those below. Flags are bytes; only 1 is true. nodeId and primitive are
 * for traces. */
#ifndef QXRT_SYNCHRONIZATION_H
#define QXRT_SYNCHRONIZATION_H

#include "qxrt/Arrays.h"
#include "qxrt/Execution.h"

enum { kDidNotWait = 1170 }; /* an answer of functions that can wait; not an error */

typedef struct {
    uint32_t signalled; /* 1: the wait has ended */
    MagicCookie occurrence;
    MagicCookie handler;
    uint32_t unused1;
    QE* clump;
    uint32_t hasNoData; /* 1: time is over, or the refnum was released */
    uint32_t isReleased;
    CountedCookieHandle* refnums; /* for a wait for several notifiers */
    uint32_t refnum;              /* the refnum that ended the wait */
    uint32_t unused2;
    void* data; /* the place for the element */
    uint8_t nonConsuming;
    uint8_t mustWait;
    uint16_t unused3;
    uint32_t deadline; /* a time of MilliSecs(); 0: no limit */
    void* wait;        /* for the engine, between Init and Uninit */
    uint32_t sequence; /* the number of the notification */
    uint32_t primitive;
    uint32_t nodeId;
} RelaunchData;

/* procedure is called when time is over; it must call one of the Timeout routines. */
QX_EXPORT MgErr InitRelaunchData(RelaunchData* record, QE* clump, uint32_t refnum, int32_t nonConsuming,
                                 OccurProc procedure, void* data, uint32_t primitive, uint32_t nodeId);
QX_EXPORT MgErr UninitRelaunchData(RelaunchData* record);

/* Queues. Elements are moved, not copied: the caller's variable then contains another valid value. Position 2 is the
 * back, any other the front. A negative maximum or time-out means no limit. */
QX_EXPORT MgErr QueueObtain(QE* clump, const LStrHandle* name, const DSTM* types, int32_t type, int32_t create,
                            uint8_t* created, uint32_t* refnum, int32_t maximum, uint32_t nodeId);
/* force: releases all refnums of the queue. The remaining elements are moved to an array; type is that of the array. */
QX_EXPORT MgErr QueueRelease1(QE* clump, uint32_t refnum, int32_t force, void* remaining, const DSTM* types,
                              int32_t type, LStrHandle* name, uint32_t nodeId);
QX_EXPORT MgErr QueueStatus(QE* clump, uint32_t refnum, LStrHandle* name, int32_t* readers, int32_t* writers,
                            int32_t* count, int32_t* maximum, const DSTM* types, int32_t type, void* elements,
                            int32_t returnElements, uint32_t nodeId);
QX_EXPORT MgErr QueueEnqueue(QE* clump, uint32_t refnum, int32_t position, void* element, int32_t timeoutMs,
                             RelaunchData* record);
/* Never waits: when the queue is full, its oldest element is moved to the caller's variable. */
QX_EXPORT MgErr QueueLossyEnqueue(QE* clump, uint32_t refnum, void* element, uint8_t* overflowed, uint32_t nodeId);
QX_EXPORT MgErr QueuePreview(QE* clump, uint32_t refnum, void* element, int32_t timeoutMs, RelaunchData* record,
                             int32_t nonConsuming);
QX_EXPORT MgErr QueueDequeue(QE* clump, uint32_t refnum, void* element, int32_t timeoutMs, RelaunchData* record,
                             int32_t nonConsuming);
QX_EXPORT MgErr QueueFlush(QE* clump, uint32_t refnum, const DSTM* types, int32_t type, void* remaining,
                           uint32_t nodeId);
QX_EXPORT MgErr QueueTimeoutRead(RelaunchData* record);
QX_EXPORT MgErr QueueTimeoutWrite(RelaunchData* record);

/* A notifier holds at most one notification, which the next one replaces. A waiting clump gets a notification that
 * is newer than the last one it has seen. That is given by a sequence number, 0 for none, or by a map that has these
 * numbers for several refnums; the routines make the map. */
typedef struct SeqCountMap SeqCountMap;
QX_EXPORT MgErr NotifierObtain(QE* clump, const LStrHandle* name, const DSTM* types, int32_t type, int32_t create,
                               uint8_t* created, uint32_t* refnum, uint32_t nodeId);
QX_EXPORT MgErr NotifierRelease1(QE* clump, uint32_t refnum, int32_t force, void* remaining, const DSTM* types,
                                 int32_t type, LStrHandle* name, uint32_t nodeId);
QX_EXPORT MgErr NotifierStatus(QE* clump, uint32_t refnum, LStrHandle* name, int32_t* waiting, const DSTM* types,
                               int32_t type, void* notification, uint32_t nodeId);
QX_EXPORT MgErr NotifierSend(QE* clump, uint32_t refnum, void* notification, const DSTM* types, int32_t type,
                             uint32_t nodeId);
QX_EXPORT MgErr NotifierWait(QE* clump, uint32_t refnum, void* notification, int32_t timeoutMs, RelaunchData* record,
                             int32_t nonConsuming, int32_t ignorePrevious, uint32_t* lastSeen);
QX_EXPORT MgErr NotifierWaitWithHist(QE* clump, uint32_t refnum, void* notification, int32_t timeoutMs,
                                     RelaunchData* record, int32_t nonConsuming, int32_t ignorePrevious,
                                     SeqCountMap** lastSeen);
/* Waits for the first of several notifiers. Notifications that exist already are given as an array, and their
 * refnums in refnumsOut; after an error that has the refnums that failed. */
QX_EXPORT MgErr NotifierWaitMany(QE* clump, const uint32_t* refnums, int32_t count, int32_t timeoutMs,
                                 const DSTM* types, int32_t type, UHandle* notifications, RelaunchData* record,
                                 int32_t ignorePrevious, uint32_t* lastSeen, CountedCookieHandle* waitList,
                                 CountedCookieHandle* refnumsOut);
QX_EXPORT MgErr NotifierWaitManyWithHist(QE* clump, const uint32_t* refnums, int32_t count, int32_t timeoutMs,
                                         const DSTM* types, int32_t type, UHandle* notifications, RelaunchData* record,
                                         int32_t ignorePrevious, SeqCountMap** lastSeen, CountedCookieHandle* waitList,
                                         CountedCookieHandle* refnumsOut);
QX_EXPORT MgErr SetSeqNumIntoSeqCountMap(uint32_t refnum, uint32_t sequence, SeqCountMap** map);
QX_EXPORT MgErr UninitSeqCountMap(SeqCountMap** map);
QX_EXPORT MgErr NotifierCancel(QE* clump, uint32_t refnum, const DSTM* types, int32_t type, void* cancelled,
                               uint32_t nodeId);
QX_EXPORT MgErr NotifierTimeout(RelaunchData* record);
/* After a wait for several notifiers, call it for each of the others. */
QX_EXPORT MgErr NotifierSpecialTimeoutForMultiple(uint32_t refnum, MagicCookie occurrence);

#endif
