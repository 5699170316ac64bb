// Queues and notifiers. So far only what others ask of them.
#pragma once
#include "mgcore/MgTypes.h"

// The name and the number of elements, or of waiting nodes. 1: no such refnum; 1491, 1492: it has been released.
MgErr QueueStatus(uint64_t context, uint32_t refnum, LStrHandle* name, int32_t* count);
MgErr NotifierStatus(uint64_t context, uint32_t refnum, LStrHandle* name, int32_t* count);
