/*
 * Holds signals back for the length of a scope and then restores the earlier state, for one thread
 * by its mask or for the process by its SIGPIPE handler.
 */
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
    // Pending signals are taken without waiting; unblocking first would deliver them.
    while (sigtimedwait(&m_signal, nullptr, &now) > 0) {
    }
    pthread_sigmask(SIG_SETMASK, &m_before, nullptr);
    errno = error;
}

static void PassOver(int) {}
static bool BrokenPipesHave(void (*handler)(int)) {
    struct sigaction action;
    return !sigaction(SIGPIPE, nullptr, &action) && action.sa_handler == handler;
}

HarmlessBrokenPipes::HarmlessBrokenPipes() : m_isOurs(BrokenPipesHave(SIG_DFL)) {
    if (m_isOurs) signal(SIGPIPE, PassOver);
}
HarmlessBrokenPipes::~HarmlessBrokenPipes() {
    if (m_isOurs && BrokenPipesHave(PassOver)) signal(SIGPIPE, SIG_DFL);
}
