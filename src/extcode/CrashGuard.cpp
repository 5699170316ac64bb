#include "extcode/CrashGuard.h"

#include <pthread.h>

#include <csetjmp>
#include <csignal>
#include <iterator>

#include "extcode/LibraryExceptions.h"
#include "mgcore/KeptModes.h"
#include "qxrt/Errors.h"

static constexpr int kSignals[] = {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGABRT};
static struct sigaction gFormer[std::size(kSignals)];
static pthread_t gThread;  // the thread that makes the guarded call
static sigjmp_buf gBack;

// Called by a signal. If another thread has crashed, the former handlers are restored: the crash then happens again,
// and goes to them.
static void Leave(int signal) {
    if (pthread_equal(pthread_self(), gThread)) siglongjmp(gBack, 1);
    for (size_t i = 0; i < std::size(kSignals); i++)
        if (kSignals[i] == signal) sigaction(signal, &gFormer[i], nullptr);
}

namespace {

struct Guard {
    Guard() {
        gThread = pthread_self();
        struct sigaction action {};
        action.sa_handler = Leave;
        action.sa_flags = SA_ONSTACK;
        for (size_t i = 0; i < std::size(kSignals); i++) sigaction(kSignals[i], &action, &gFormer[i]);
    }
    ~Guard() {
        for (size_t i = 0; i < std::size(kSignals); i++) sigaction(kSignals[i], &gFormer[i], nullptr);
    }
    Guard(const Guard&) = delete;
    Guard& operator=(const Guard&) = delete;
};

}  // namespace

MgErr CallGuarded(MgErr (*call)(void* data), void* data) {
    const KeptModes kept;
    try {
        const Guard guard;
        return sigsetjmp(gBack, 1) ? MgErr{kErrExternalException} : call(data);
    } catch (...) {
        return kErrExternalException;
    }
}
