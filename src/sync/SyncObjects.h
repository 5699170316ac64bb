// Functions on queues and notifiers for the rest of the engine. The functions for programs are in the public header.
#pragma once
#include "qxrt/Synchronization.h"

class IServiceObject;
IServiceObject* GetQueuesAndNotifiersService();

// Tells the name, and the number of elements or of waiting nodes. kErrBadArg: unknown refnum; kErrQueueOfOtherContext,
// kErrNotifierOfOtherContext: it belongs to another application context.
MgErr GetQueueStatus(uint64_t context, uint32_t refnum, LStrHandle* name, int32_t* count);
MgErr GetNotifierStatus(uint64_t context, uint32_t refnum, LStrHandle* name, int32_t* count);
bool IsAQueueRefnum(uint64_t context, uint32_t refnum);
bool IsANotifierRefnum(uint64_t context, uint32_t refnum);

// Forms for compiled code. With a time-out of 0 they answer kErrNothingThere instead of waiting.
MgErr QueueFetchNoWait(QE* clump, uint32_t refnum, void* element, int32_t timeoutMs, RelaunchData* record,
                       int32_t nonConsuming);
MgErr NotifierWaitNoWait(QE* clump, uint32_t refnum, void* notification, int32_t timeoutMs, RelaunchData* record,
                         int32_t nonConsuming, int32_t ignorePrevious, uint32_t* lastSeen);
MgErr NotifierWaitWithHistNoWait(QE* clump, uint32_t refnum, void* notification, int32_t timeoutMs,
                                 RelaunchData* record, int32_t nonConsuming, int32_t ignorePrevious,
                                 SeqCountMap** lastSeen);
