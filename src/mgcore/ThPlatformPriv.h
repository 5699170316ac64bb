// Sets up the system's locks and conditions in the way that the application needs.
#pragma once
#include <pthread.h>
#include <time.h>

#include "mgcore/MgTypes.h"

// On real-time targets, and before the application has said what it is, locks and conditions inherit priorities. Answer
// 0 or kErrNoMemory.
MgErr InitPosixMutex(pthread_mutex_t* mutex);
MgErr InitPosixCondition(pthread_cond_t* condition);  // its waits use the monotonic clock

timespec DeadlineIn(int64_t ms);
