// Queues and notifiers as the rest of the engine sees them; programs use the functions of the public header.
#pragma once
#include "qxrt/Synchronization.h"

class IServiceObject;
IServiceObject* GetQueuesAndNotifiersService();

// The name and the number of elements, or of waiting nodes. 1: no such refnum; 1491, 1492: of another application
// context.
MgErr GetQueueStatus(uint64_t context, uint32_t refnum, LStrHandle* name, int32_t* count);
MgErr GetNotifierStatus(uint64_t context, uint32_t refnum, LStrHandle* name, int32_t* count);
bool IsAQueueRefnum(uint64_t context, uint32_t refnum);
bool IsANotifierRefnum(uint64_t context, uint32_t refnum);

// Forms for compiled code that answer 1703 instead of waiting when the time-out is 0.
MgErr QueueFetchNoWait(QE* clump, uint32_t refnum, void* element, int32_t timeoutMs, RelaunchData* record,
                       int32_t nonConsuming);
MgErr NotifierWaitNoWait(QE* clump, uint32_t refnum, void* notification, int32_t timeoutMs, RelaunchData* record,
                         int32_t nonConsuming, int32_t ignorePrevious, uint32_t* lastSeen);
MgErr NotifierWaitWithHistNoWait(QE* clump, uint32_t refnum, void* notification, int32_t timeoutMs,
                                 RelaunchData* record, int32_t nonConsuming, int32_t ignorePrevious,
                                 SeqCountMap** lastSeen);
