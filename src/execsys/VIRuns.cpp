#include "execsys/VIRuns.h"

#include <algorithm>
#include <cstdlib>
#include <iterator>

#include "execsys/CleanupProcs.h"
#include "execsys/Clumps.h"
#include "execsys/EContext.h"
#include "execsys/ExecSystem.h"
#include "execsys/PanelTransfer.h"
#include "mgcore/DebugStream.h"
#include "mgcore/ThMutex.h"
#include "vi/Notifications.h"
#include "vi/VI.h"
#include "vi/VISettings.h"
#include "windows/MainLoop.h"

namespace {

enum Stage : uint32_t {
    kStartOfRun = 0,
    kCodeRuns = 3,
    kCodeReturns = 4,
    kEndOfRun = 6,
    kRunDiagram = 15,
    kGiveBackMemory = 17,
    kReturn = 18,
    kAbandon = 19
};
enum Answer : int64_t { kStops = 0, kGoesOn = 1, kIsAbandoned = 2, kRunsDiagram = 3, kReturns = 4 };
constexpr int64_t kRunsCode = 1, kComesBack = 2;  // states of the first procedure

constexpr uint32_t kIdle = 1, kRunning = 2;  // of the run state
constexpr uint32_t kCannotStart =
    1 << 0 | 1 << 2 | 1 << 4 | 1 << 6 | 1 << 8 | 1 << 14 | 1 << 15;  // a bit for each state

void SetRunState(VirtualInstrument& vi, bool runs) {
    const uint32_t before = vi.GetExecState();
    vi.SetExecState(runs ? (before & ~kIdle) | kRunning : (before & ~kRunning) | kIdle);
    BroadcastNotification({kVIExecStateIsChanged});
    if (!runs) BroadcastNotification({kVIExecStateSetVIIdle});
}

// On the UI thread.
void RunEnded(uint64_t header, uint64_t, uint64_t, uint64_t) {
    auto* const program = reinterpret_cast<DSHeader*>(header);
    bool wasAborted;
    {
        const ThMutexScope lock(program->entryMutex);
        wasAborted = program->topQE.rAction;
    }
    if (wasAborted) CallResetCleanupProcs(program->dataSpace);
    CallCleanupProcs(program->dataSpace);
    {
        const ThMutexScope lock(program->entryMutex);
        program->topQE.callState = kNotCalling;
        program->topQE.rAction = 0;
    }
    SetRunState(*program->vi, false);
}

int64_t EndRun(DSHeader* program, QE* element) {
    if (element != &program->topQE) {
        element->callState = kNotCalling;
        element->rAction = 0;
        program->finishPending = 0;
    } else if (PostUserProcEvent(RunEnded, reinterpret_cast<uintptr_t>(program), 0, 0, 0)) {
        DbgMsg(kDWarn) << "The end of a program cannot be told";
    }
    return kStops;
}

int64_t StartRun(DSHeader* program, QE* element) {
    element->stage = kEndOfRun;
    {
        const ThMutexScope lock(program->entryMutex);
        if (!element->rAction) {
            if (element == &program->auxQE) program->finishPending = 1;
            element->callState = kEntryRunning;
            element->savedState = kComesBack;
            element->codeOwner = program;
            element->returnContext = element->context;
            return kRunsCode;
        }
    }
    return EndRun(program, element);
}

int64_t NoCompiledCode(DSHeader* program, QE* element, int64_t) {
    DbgMsg(kDWarn) << "A program without compiled code was started";
    element->stage = kEndOfRun;
    return EndRun(program, element);
}

int32_t PrepareStart(DSHeader* program) {
    QE& element = program->topQE;
    element.stage = kStartOfRun;
    element.resumeState = element.savedState = kComesBack;
    element.codeOwner = program;
    element.runQueue = RunQFromIndex(RunQIndexFor(program->priority, program->execSystem));
    return 0;
}

}  // namespace

void FreeCProcs::operator()(CProcs* code) const {
    std::free(code);
}

CProcsPtr VINormalInitCProcsHelper(int32_t runProcs) {
    if (runProcs < 1) {
        DbgMsg(kDWarn) << "invalid nRunProcs";
        runProcs = 1;
    }
    CProcsPtr code(
        static_cast<CProcs*>(std::calloc(1, sizeof(CProcs) + static_cast<size_t>(runProcs - 1) * sizeof(RunProc))));
    if (!code) return nullptr;
    code->operations[0] = reinterpret_cast<void*>(NormalVIRunProc);
    code->operations[4] = reinterpret_cast<void*>(NormalVIDisposeProc);
    code->operations[kInitCode] = reinterpret_cast<void*>(NormalVIInitProc);
    code->operations[kPrepareStart] = reinterpret_cast<void*>(PrepareStart);
    code->runProcs[0] = NoCompiledCode;
    return code;
}

int64_t NormalVIRunProc(DSHeader* program, QE* element) {
    switch (element->stage) {
        case kStartOfRun:
            return StartRun(program, element);
        case kEndOfRun:
            return EndRun(program, element);
        case kRunDiagram:
            return kRunsDiagram;
        case kGiveBackMemory:
        case kReturn:
            return kReturns;
        case kAbandon:
            return kIsAbandoned;
        case kCodeRuns:
            DbgMsg(kDWarn) << "NormalVIRunProc kcProcRunningStage";
            break;
        case kCodeReturns:
            DbgMsg(kDWarn) << "NormalVIRunProc kcProcReturnStage";
            break;
        default:
            DbgMsg(kDWarnInternal) << "VINormalCRoutine: Unknown stage";
    }
    return kStops;
}

MgErr RunVI(DSHeader* program) {
    VirtualInstrument& vi = *program->vi;
    const uint32_t state = vi.GetExecState() & 15;
    if (kCannotStart >> state & 1 || !program->isInitialised) {
        DbgMsg(kDWarn) << "LocalGoRights: " << GetVIDisplayName(&vi).c_str()
                       << " can not be run. eState=" << DbgFmtHex("0x%08x", state);
        return kErrCannotRun;
    }
    if (const MgErr err = StartThreadsFor(program->priority, program->execSystem)) return err;
    SetRunState(vi, true);
    const auto err = static_cast<MgErr>(StartTopLevelElement(program, program->priority, true));
    if (err) SetRunState(vi, false);
    return err;
}
