// Lets several parts of the engine, and programs, handle the same signal of the system.
#include <signal.h>

#include <atomic>
#include <mutex>

#include "extcode/SystemExec.h"
#include "mgcore/DebugStream.h"
#include "qxrt/SystemExec.h"

namespace {

constexpr int kSignals = 65, kMostProcs = 6;

struct SignalProcs {
    struct sigaction before;  // the former handler; guarded by the mutex
    // The oldest first; changed under the mutex, read inside the signal handler.
    std::atomic<SignalProc> procs[kMostProcs];
};
SignalProcs gSignals[kSignals];
std::mutex gMutex;

void Dispatch(int signal) {
    for (int i = kMostProcs; i-- > 0;)
        if (const SignalProc procedure = gSignals[signal].procs[i]) procedure(signal);
}

}  // namespace

MgErr AddProdProc(int32_t signal, SignalProc procedure, int32_t add) {
    if (signal < 1 || signal >= kSignals || !procedure) return kErrBadArg;
    const std::lock_guard hold(gMutex);
    SignalProcs& all = gSignals[signal];
    int count = 0, found = kMostProcs;
    for (; count < kMostProcs && all.procs[count]; count++)
        if (found == kMostProcs && all.procs[count] == procedure) found = count;
    if (add) {
        if (count == kMostProcs) {
            DbgMsg(kDPrintf) << "AddProdProc: out of room for signal " << signal;
            return kErrBadArg;
        }
        all.procs[count] = procedure;
        struct sigaction ours = {};
        ours.sa_handler = Dispatch;
        ours.sa_flags = SA_RESTART;
        if (!count && sigaction(signal, &ours, &all.before)) {
            all.procs[0] = nullptr;
            return kErrBadArg;
        }
        return kErrNone;
    }
    if (found == kMostProcs) return kErrBadArg;
    // Restores its flags, too: the handler may expect more arguments.
    if (count == 1) sigaction(signal, &all.before, nullptr);
    for (int i = found; i < kMostProcs; i++) all.procs[i] = i + 1 < kMostProcs ? all.procs[i + 1].load() : nullptr;
    return kErrNone;
}

MgErr SetSignalHandler(int32_t signal, SignalProc procedure, int32_t add) {
    return signal == SIGALRM ? MgErr{kErrBadArg} : AddProdProc(signal, procedure, add);
}
