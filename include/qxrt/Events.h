/* Events of applications, VIs and controls, and those that programs make themselves.
 *
 *     double level = 1.5; // the event has this type
 *     if (PostQXUserEvent(refnum, &level)) puts("The event has gone.");
 *
 * A program's event structure waits on an occurrence that is raised for each event. It chooses a queue, takes its
 * event, runs a case, and says when it is done; until then the event stays where it is. */
#ifndef QXRT_EVENTS_H
#define QXRT_EVENTS_H

#include "qxrt/Arrays.h"
#include "qxrt/Execution.h"

#ifdef __cplusplus
extern "C" {
#endif

/* Converts an event to the number by which programs know it, an item of the enumeration "Event Type"; 0 for events
 * that programs don't get. */
QX_EXPORT void EventToEventTypeEnum(int32_t event, uint32_t* type);

/* User events, which carry data of one type. A refnum that isn't destroyed ends with its program; events that were
 * posted before are still delivered. UserEventPost answers 1 for a refnum that is no user event, and 1500 for one of
 * another application context. first: 0 puts the event in front of others. */
QX_EXPORT uint32_t UserEventCreate(DSHeader* program, const DSTM* types, uint32_t type, uint32_t nodeId);
QX_EXPORT MgErr UserEventPost(DSHeader* program, uint32_t refnum, const DSTM* types, uint32_t type, void* data,
                              uint32_t first, uint32_t nodeId);
QX_EXPORT MgErr UserEventDestroy(DSHeader* program, uint32_t refnum, uint32_t nodeId);
QX_EXPORT MgErr PostQXUserEvent(uint32_t refnum, void* data); /* for external code, on any thread */

/* Events for which a program registers while it runs. The layout of the record is fixed by compiled code. */
typedef struct DynEventRegInfo DynEventRegInfo;
QX_EXPORT DynEventRegInfo** DynEventAllocRegInfo(int32_t count, uint32_t creation, uint32_t* refnum);
QX_EXPORT MgErr DynEventRegister(DSHeader* program, uint32_t refnum, DynEventRegInfo** record, uint32_t on,
                                 uint32_t nodeId);
QX_EXPORT MgErr DynEventFreeRegInfo(DSHeader* program, int32_t count, const uint32_t* refnums, uint32_t release,
                                    uint64_t object, uint32_t nodeId);
/* Replaces the refnums of an event structure by the incoming ones; their queues now signal the occurrence. */
QX_EXPORT void DynEventCheckRegInfo(int32_t count, const uint32_t* incoming, uint32_t* refnums, MagicCookie occurrence);
QX_EXPORT void DynEventAllocGUIDInfo(void);

/* Event structures. */
typedef struct EventNodeInfo EventNodeInfo;     /* the cases, as the compiler describes them */
typedef struct EventNodeRecord EventNodeRecord; /* the state of the event that the node is handling */
QX_EXPORT MgErr EventNodeRTInit(DSHeader* program, const EventNodeInfo* info, uint32_t* queue,
                                uint32_t* processingQueue, int32_t start);
/* Tells which registration has the oldest event: its position, from 1; 0 for the node's own queue, and when there is
 * no event. */
QX_EXPORT int32_t GetPendingEventRTInfo(uint32_t* queue, int32_t count, const uint32_t* refnums,
                                        DynEventRegInfo*** record, uint32_t* type, uint32_t* source, uint32_t* flags,
                                        uint64_t* ref);
/* Gives the number of the case for the next event, or for the time-out; -43 when no case is to run. */
QX_EXPORT int32_t GetEventRTData(DSHeader* program, const EventNodeInfo* info, uint32_t queue, EventNodeRecord* record,
                                 uint32_t dynamic, MagicCookie timer, uint64_t hasTimeout, uint32_t nodeId);
QX_EXPORT int32_t EventNodeDoneProcessing(uint32_t queue, void* event, int32_t* state, uint32_t unused,
                                          uint32_t discard, uint64_t waiter, uint32_t skipProcedure, DSHeader* program,
                                          uint32_t node1, uint32_t node2);
/* Removes waiting events of certain types and refnums, which may be given by a value. Only events older than the
 * given time are removed, or of any age for 0, and never the newest few. 1055 for an unknown refnum. */
QX_EXPORT MgErr FlushEventQueue(uint32_t unused, int32_t count, const uint32_t* refnums, uint32_t queue,
                                const void* value, uint32_t typeCode, const DSTM* types, uint32_t type, uint32_t before,
                                int32_t keep, uint32_t* flushed);

/* For tools that watch events. Each call gives, for every event structure, its name; the events that have left its
 * queues since the last call, as lines of text (number, queue, time, reference, name, source and data, separated by
 * tabs); and the waiting events, as a table with the same seven columns. The occurrence is raised when there is more
 * to read; null or 0 ends the recording. names: an array of strings. data: an array of clusters, each with an array
 * of strings and an array of two dimensions. next: the number of the next event. options: 1 also reports time-outs.
 * version: 2. */
QX_EXPORT MgErr GetQXEventQueueDebugData(const MagicCookie* occurrence, UHandle* names, UHandle* data, uint32_t* next,
                                         uint32_t options, int32_t version);

#ifdef __cplusplus
}
#endif

#endif
