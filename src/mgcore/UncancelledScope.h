// A host may cancel its threads (pthread_cancel) while they are in a call. Others hold what such a call has on its
// stack, so the thread ends before one begins, not in the middle.
#pragma once
#include <pthread.h>

class UncancelledScope {
public:
    UncancelledScope() {
        pthread_testcancel();
        pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, &m_before);
    }
    ~UncancelledScope() { pthread_setcancelstate(m_before, nullptr); }
    UncancelledScope(const UncancelledScope&) = delete;
    UncancelledScope& operator=(const UncancelledScope&) = delete;

private:
    int m_before;
};
