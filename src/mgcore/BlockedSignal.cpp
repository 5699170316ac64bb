#include "mgcore/BlockedSignal.h"

#include <cerrno>
#include <ctime>

BlockedSignal::BlockedSignal(int signal) {
    sigemptyset(&m_signal);
    sigaddset(&m_signal, signal);
    pthread_sigmask(SIG_BLOCK, &m_signal, &m_before);
}
BlockedSignal::~BlockedSignal() {
    const int error = errno;
    const timespec now = {};
    while (sigtimedwait(&m_signal, nullptr, &now) > 0) {
    }
    pthread_sigmask(SIG_SETMASK, &m_before, nullptr);
    errno = error;
}
