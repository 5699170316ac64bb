// There are no queues and notifiers yet.
#include "sync/SyncObjects.h"

MgErr QueueStatus(uint64_t, uint32_t, LStrHandle*, int32_t*) {
    return kErrBadArg;
}
MgErr NotifierStatus(uint64_t, uint32_t, LStrHandle*, int32_t*) {
    return kErrBadArg;
}
