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
 *
 * Types are given by a map of types and an index in it, below 0 for none. clump is the calling element, null outside of
 * programs. Results: 1 for a refnum that is none (any more) and for missing arguments; 2; and those below. Flags are
 * bytes; only 1 is true. nodeId and primitive are for traces. */
#ifndef QXRT_SYNCHRONIZATION_H
#define QXRT_SYNCHRONIZATION_H

#include "qxrt/Arrays.h"
#include "qxrt/Execution.h"

enum { kDidNotWait = 1170 }; /* an answer of functions that may wait, and no error */

typedef struct {
    uint32_t signalled; /* 1 when the wait is over */
    MagicCookie occurrence;
    MagicCookie handler;
    uint32_t unused1;
    QE* clump;
    uint32_t hasNoData; /* 1: the time is over, or the refnum was released */
    uint32_t isReleased;
    CountedCookieHandle* refnums; /* of a wait for several notifiers */
    uint32_t refnum;              /* through which it ended */
    uint32_t unused2;
    void* data; /* where the element goes */
    uint8_t nonConsuming;
    uint8_t mustWait;
    uint16_t unused3;
    uint32_t deadline; /* a MilliSecs() time, 0 for none */
    void* wait; /* the engine's, from Init to Uninit */
    uint32_t sequence; /* of the notification */
    uint32_t primitive;
    uint32_t nodeId;
} RelaunchData;

/* procedure is called when the time is over; it calls one of the Timeout routines. */
QX_EXPORT MgErr InitRelaunchData(RelaunchData* record, QE* clump, uint32_t refnum, int32_t nonConsuming,
                                 OccurProc procedure, void* data, uint32_t primitive, uint32_t nodeId);
QX_EXPORT MgErr UninitRelaunchData(RelaunchData* record);

/* Elements are handed over: the caller's variable then holds another valid value. Position 2 is the back, any other the
 * front. A negative maximum or time-out stands for none. */
QX_EXPORT MgErr QueueObtain(QE* clump, const LStrHandle* name, const DSTM* types, int32_t type, int32_t create,
                            uint8_t* created, uint32_t* refnum, int32_t maximum, uint32_t nodeId);
/* force releases all refnums of the queue. What is left in it goes into an array; "type" is the array's. */
QX_EXPORT MgErr QueueRelease1(QE* clump, uint32_t refnum, int32_t force, void* remaining, const DSTM* types,
                              int32_t type, LStrHandle* name, uint32_t nodeId);
QX_EXPORT MgErr QueueStatus(QE* clump, uint32_t refnum, LStrHandle* name, int32_t* readers, int32_t* writers,
                            int32_t* count, int32_t* maximum, const DSTM* types, int32_t type, void* elements,
                            int32_t returnElements, uint32_t nodeId);
QX_EXPORT MgErr QueueEnqueue(QE* clump, uint32_t refnum, int32_t position, void* element, int32_t timeoutMs,
                             RelaunchData* record);
/* Never waits: a full queue loses its oldest element to the caller's variable. */
QX_EXPORT MgErr QueueLossyEnqueue(QE* clump, uint32_t refnum, void* element, uint8_t* overflowed, uint32_t nodeId);
QX_EXPORT MgErr QueuePreview(QE* clump, uint32_t refnum, void* element, int32_t timeoutMs, RelaunchData* record,
                             int32_t nonConsuming);
QX_EXPORT MgErr QueueDequeue(QE* clump, uint32_t refnum, void* element, int32_t timeoutMs, RelaunchData* record,
                             int32_t nonConsuming);
QX_EXPORT MgErr QueueFlush(QE* clump, uint32_t refnum, const DSTM* types, int32_t type, void* remaining,
                           uint32_t nodeId);
QX_EXPORT MgErr QueueTimeoutRead(RelaunchData* record);
QX_EXPORT MgErr QueueTimeoutWrite(RelaunchData* record);

/* A notifier has one notification at most, which the next one replaces. Who waits gets one that is newer than what it
 * saw last: a sequence number, 0 for nothing, or a map of them by refnum that the routines make. */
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
/* For the first of several notifiers. What was there already comes as an array of notifications and one of their
 * refnums; on a failure the latter has those that failed. */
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
/* After a wait for several: for each of the others. */
QX_EXPORT MgErr NotifierSpecialTimeoutForMultiple(uint32_t refnum, MagicCookie occurrence);

#endif
