// Blocks pthread_cancel during a call. A host may cancel its threads at any time, but other threads use data on the
// stack of such a call. The thread then ends before its next call.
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
