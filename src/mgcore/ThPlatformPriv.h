// The system's locks and conditions, as the application needs them.
#pragma once
#include <pthread.h>
#include <time.h>

#include "mgcore/MgTypes.h"

// On real-time targets, and while nobody has said what the application is, locks and conditions pass on priorities.
// 0, or 2.
MgErr InitPosixMutex(pthread_mutex_t* mutex);
MgErr InitPosixCondition(pthread_cond_t* condition);  // waits by the monotonic clock

timespec DeadlineIn(int64_t ms);
