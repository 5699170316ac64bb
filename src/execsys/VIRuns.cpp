/*
 * Takes programs through their runs as a state machine: a QE holds the stage, and NormalVIRunProc
 * does that stage's work and returns a state that says how to go on. PrepareStart sets the first
 * stage, StartRun enters the code, and EndRun posts RunEnded, with which the UI thread cleans up
 * and starts the next turn or ends the run. Errors climb from caller to caller until they reach a
 * top-level element, and CallEnded then aborts the run on the UI thread. The program's entryMutex
 * guards the start of a run against an abort. CProcs tables hold the operations through which
 * programs are reached.
 */
#include "execsys/VIRuns.h"

#include <cstdlib>
#include <cstring>

#include "debugger/PendingNode.h"
#include "execsys/Above.h"
#include "execsys/CallSteps.h"
#include "execsys/CallerPriority.h"
#include "execsys/CleanupProcs.h"
#include "execsys/ClonePool.h"
#include "execsys/Clumps.h"
#include "execsys/CodeBlock.h"
#include "execsys/DataSpace.h"
#include "execsys/Debuggee.h"
#include "execsys/EContext.h"
#include "execsys/ExecObservers.h"
#include "execsys/ExecSystem.h"
#include "execsys/PanelTransfer.h"
#include "execsys/Parameters.h"
#include "execsys/ProxyCaller.h"
#include "execsys/Reservations.h"
#include "execsys/Resets.h"
#include "execsys/SuspendedCalls.h"
#include "mgcore/DebugStream.h"
#include "mgcore/Settings.h"
#include "mgcore/ThMutex.h"
#include "qxrt/Errors.h"
#include "vi/BadVI.h"
#include "vi/FPDCODataInterface.h"
#include "vi/VI.h"
#include "vi/VISettings.h"
#include "windows/MainLoop.h"

namespace {

constexpr int64_t kRunsCode = 1, kComesBack = 2;  // states of the first run procedure

// Marks a run as over. An abort may have marked elements that the program never came to.
void SetNotCalling(DSHeader* program) {
    {
        // StartRun reads rAction under the same mutex. A mark left over from this run would make
        // the next one end before its code begins.
        const ThMutexScope lock(program->entryMutex);
        program->topQE.callState = kNotCalling;
        program->topQE.rAction = program->entryQE.rAction = 0;
    }
    ClearResetMarks(program);
}

// Starts the next turn of a continuous run. The data space is released and reserved in between, because its callees may
// have changed.
void RunAgain(DSHeader* program) {
    SetNotCalling(program);
    // restart is 1 just while the reservation is given up and taken back, and 0 again before the
    // element starts.
    program->topQE.restart = 1;
    ReserveUnreserveDS(program->dataSpace, false);
    ReserveUnreserveDS(program->dataSpace, true);
    program->topQE.restart = 0;
    StartTopLevelElement(program, program->priority, true);
}

// Shows the last values of controls at the end of a run: hidden controls are not told of each value.
void ShowLastValues(DSHeader* program) {
    constexpr uint8_t kHidden = 1;
    IFrontPanelExec* const panels = GetFrontPanelExec();
    for (int32_t i = 0; const FPDCOInfo* const control = panels ? GetFPDCOInfo(program, i) : nullptr; i++) {
        const TransferBuffer& buffer = *GetTransferBuffer(program, *control);
        bool isOld;
        {
            // The answer is copied out so that ScheduleDisplayUpdate is called without the
            // buffer's mutex.
            const ThMutexScope lock(buffer.mutex);
            isOld = buffer.pendingForPanel && buffer.opFlags & kHidden;
        }
        if (isOld) panels->ScheduleDisplayUpdate(program, i);
    }
}

// The program whose run has ended because there was no more memory: its values are freed when no other program may call
// it. For the UI thread, as RunEnded.
const DSHeader* gNeedsMemory;

void RunEnded(uint64_t header, uint64_t, uint64_t, uint64_t) {
    auto* const program = reinterpret_cast<DSHeader*>(header);
    VIExecutionInterface& execution = program->vi->Execution();
    bool wasAborted;
    {
        const ThMutexScope lock(program->entryMutex);
        // Read at the start, because SetNotCalling clears rAction and the steps below still need
        // to know about the abort.
        wasAborted = program->topQE.rAction;
    }
    ShowLastValues(program);
    if (wasAborted) CallResetCleanupProcs(program->dataSpace);
    CallCleanupProcs(program->dataSpace);
    if (gNeedsMemory == program) {
        gNeedsMemory = nullptr;
        // A count of 1 is this run's own reservation. With 2, another program may still call this
        // one, and its values stay.
        if (program->reservationCount == 1) program->dataSpace->Shrink(false);
    }
    IFrontPanelExec* const panels = GetFrontPanelExec();
    if (panels && program->viOptions[0] && !wasAborted) panels->RunCompleted(program);
    // Between turns EndRights isn't called, so the run hasn't ended for the VI. An abort, or a VI
    // that has become bad, breaks the series.
    if (execution.GetFreeRun() && !wasAborted && !IsVIBad(*program->vi, kAnyBadReason)) return RunAgain(program);
    SetNotCalling(program);
    execution.EndRights();
}

// Ends the run of a program whose call has failed: nobody can mend the program and let it go on.
void CallEnded(uint64_t header, uint64_t vi, uint64_t sourceAndError, uint64_t callCount) {
    auto* const program = reinterpret_cast<DSHeader*>(header);
    auto* const failed = reinterpret_cast<VirtualInstrument*>(vi);
    const auto err = static_cast<MgErr>(sourceAndError);
    DbgMsg(kDWarn) << "Error " << err << " in " << GetVIDisplayName(failed).c_str() << " at "
                   << static_cast<int32_t>(sourceAndError >> 32);
    // Tells how far callCount has moved since the error was posted; unsigned arithmetic keeps this
    // right when the count wraps. Example: posted at 7. If it is still 7, the error is told and
    // the run aborted; at 8 the run is only aborted; at 9 the event is too old and does nothing.
    const uint32_t later = program->callCount - static_cast<uint32_t>(callCount);
    if (program->proxyCaller) {
        if (!later) EndProxyCall(program, err);
        return;
    }
    // Noted before the abort, for RunEnded to find when it handles the end of the same program.
    if (!later && err == kErrNoMemory) gNeedsMemory = program;
    if (!later) CallGoHooks(failed);
    if (!later && err != kErrMissingClass) TellWhyRunEnds(*program->vi, *failed, err);  // told with the class's name
    if (later <= 1) program->vi->Execution().Abort();
}

// Only the run of topQE is ended by the UI thread, and its callState stays as it is until
// SetNotCalling. Other elements are finished here at once, which also takes back the finishPending
// that StartRun set for auxQE.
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
    // Set before the code runs: when the code comes back, NormalVIRunProc finds this stage and
    // ends the run.
    element->stage = kEndOfRun;
    MgErr err = kErrNone;
    {
        const ThMutexScope lock(program->entryMutex);
        // The test and the change of callState share one lock, so an abort that takes it comes
        // either before the code, which then doesn't start, or after the element is marked as
        // running.
        if (!element->rAction) {
            if (element == &program->auxQE)
                program->finishPending = 1;
            else
                err = UseOwnValues(program);
            if (!err) {
                element->callState = kEntryRunning;
                element->savedState = kComesBack;
                element->codeOwner = program;
                element->returnContext = element->context;
                TellObservers<&ExecutionObserver::OnVIRunBegin>(element, program);
                return kRunsCode;
            }
        }
    }
    // Posts CallEnded before EndRun posts RunEnded. After an abort err is still kErrNone, and
    // nothing is reported.
    if (err) ReportTopLevelError(program, 0, err, program->vi);
    return EndRun(program, element);
}

// The run procedure of a program that was not compiled, or whose code was not loaded.
int64_t NoCompiledCode(DSHeader* program, QE* element, int64_t) {
    if (element->owner == program) {
        element->stage = kEndOfRun;
        ReportTopLevelError(program, 0, kErrNotExecutable, program->vi);
        return EndRun(program, element);
    }
    // The program was called by another one.
    element->codeOwner = element->owner;
    element->resumeState = element->savedState;
    QE* const outer = element->context->subroutineCaller;
    const bool waitsOutside = outer && outer != element;
    // If another element called this context as a subroutine, that element waits for the abort,
    // and this one returns the caller's state to get back to it. Otherwise this element itself
    // waits, and stops. The values are read before WaitForAbort, since an abort may act on the
    // element afterwards.
    const int64_t state = waitsOutside ? element->resumeState : int64_t{kStops};
    DSHeader* const caller = element->owner;
    const int32_t source = element->callSite ? element->callSite->number : 0;
    WaitForAbort(waitsOutside ? outer : element, waitsOutside, {caller, source, kErrNotExecutable, program->vi});
    return state;
}

int32_t PrepareStart(DSHeader* program) {
    QE& element = program->topQE;
    // The order decides: a program with calleeOfProxy begins as a proxy call even when its VI is a
    // custom probe.
    element.stage = program->calleeOfProxy               ? kStartOfProxyCall
                    : IsAttachedCustomProbe(program->vi) ? kStartOfProbe
                                                         : kStartOfRun;
    element.resumeState = element.savedState = kComesBack;
    element.codeOwner = program;
    element.runQueue = RunQFromIndex(RunQIndexFor(program->priority, program->execSystem));
    return 0;
}

// At the stages of a node savedState holds the address of a record, not a state. LeaveNode sets it
// to 0, so no one may ask for the record after that.
const ProbeRecord& RecordOf(const QE* element) {
    return *reinterpret_cast<const ProbeRecord*>(element->savedState);
}

int64_t LeaveNode(DSHeader* program, QE* element) {
    const ProbeRecord& record = RecordOf(element);
    // The record names two places to go on. With state 12 and abortedState 40, a marked element
    // resumes at 40, any other at 12.
    element->resumeState = element->rAction ? record.abortedState : record.state;
    element->savedState = 0;
    element->stage = kCodeReturns;
    NodeCheckOf(element) = kNoNodeCheck;
    if (Debuggee::HasNodeTable(program)) {
        Debuggee::LeaveNode(program, record);
        Debuggee::ChangeHiliteEntry(program, record.node, kNodeIsPaused, false);
    }
    return element->resumeState;
}

// True when the caller at the top wants no program below it to stop.
bool RunsThrough(const DSHeader* program) {
    constexpr uint32_t kNeverStops = 0x100000;
    // Climbs until the calling element belongs to the program itself, as topQE does. If A calls B
    // and B calls C, the walk from C ends at A, and A's flags decide. A program without a
    // paramTable counts as one that may stop.
    for (const QE* caller; (caller = program->caller) && caller->owner != program;) program = caller->owner;
    return program->paramTable && program->paramTable->site.flags & kNeverStops;
}
int64_t AskDebugger(DSHeader* program, QE* element) {
    const ProbeRecord& record = RecordOf(element);
    if (!Debuggee::HasNodeTable(program) || element->rAction || RunsThrough(program))
        return LeaveNode(program, element);
    Debuggee::StepInto(program, record);
    // Set before CheckNode, which may make the element wait; it then comes back at this stage, and
    // NormalVIRunProc calls LeaveNode. Without a wait, LeaveNode follows at once.
    element->stage = kAfterNodeCheck;
    return Debuggee::CheckNode(program, element, record) ? int64_t{kStops} : LeaveNode(program, element);
}

int64_t AfterProbes(DSHeader* program, QE* element) {
    if (element->callState == kProbeWantsPause) {
        // The pause has been noticed, so callState gets back the value it has for this kind of
        // element; otherwise the next visit would mark the node as paused again.
        element->callState = element == &program->entryQE ? kEntryRunning : kNotCalling;
        Debuggee::ChangeHiliteEntry(program, RecordOf(element).node, kNodeIsPaused, true);
    }
    return AskDebugger(program, element);
}
int64_t AtProbePoint(DSHeader* program, QE* element) {
    const ProbeRecord& record = RecordOf(element);
    if (Debuggee::HasNodeTable(program)) {
        const bool isPlain = record.flags & kNodeKind0, isWatched = record.flags & kNodeKind2;
        // Picks the probes that matter here; kNodeKind0 wins when both flags are set. Example: a
        // node with kNodeKind2 alone whose byte holds just kProbeOfNode has no wanted bit, so no
        // probe runs and the debugger is asked directly.
        const uint8_t wanted = isPlain     ? uint8_t{kProbeOfNode}
                               : isWatched ? uint8_t{kProbeOfValue | kKeepsValues}
                                           : uint8_t{kProbeOfValue | kKeepsValues | kProbeOfNode};
        NodeCheckOf(element) = kChecksNode;
        Debuggee::ReachNode(program, record);
        const uint8_t probes = Debuggee::GetNodeByte(program, record.node, NodeByte::kProbes);
        if (probes & wanted) {
            element->stage = kAfterProbes;
            const ProbedValues values{record.source, static_cast<int32_t>(record.flags & kNodeIdMask), record.node,
                                      (probes & kKeepsValues) != 0};
            return ProbeAtSlots(program, element, values) ? int64_t{kStops} : AfterProbes(program, element);
        }
    }
    return AskDebugger(program, element);
}

// Runs a probe, a program that shows values of another one: it runs once for each value, and the other program waits.
int64_t StartProbe(DSHeader* program, QE* element) {
    constexpr uint32_t kGivesAll = 0xFFFF;
    {
        const ThMutexScope lock(program->entryMutex);
        // Set for both outcomes. A probe that is aborted, or can't take its values, ends below
        // with the same CustomProbeHasRun call that this stage makes after a real run.
        element->stage = kEndOfProbe;
        if (!element->rAction && !UseOwnValues(program)) {
            program->paramTable->site.flags = kGivesAll;
            element->callSite = &program->paramTable->site;
            element->callState = kEntryRunning;
            element->returnContext = element->context;
            element->savedState = kComesBack;
            element->codeOwner = program;
            return kRunsCode;
        }
    }
    CustomProbeHasRun(program);
    return kStops;
}

int64_t ReportAndGoOn(DSHeader* program, QE* element) {
    const auto& record = *reinterpret_cast<const ProbeRecord*>(element->savedState);
    // In this stage abortedState carries an error, not a state. Example: with abortedState 0 and
    // errorWord 5, error 5 is reported.
    const MgErr err = record.abortedState ? record.abortedState : element->context->errorWord;
    const int64_t state = record.state;
    const int32_t source = record.source;
    if (!program->isSubroutine) {  // the program goes on when the run has been aborted
        element->resumeState = state;
        WaitForAbort(element, false, {program, source, err, program->vi});
        return kStops;
    }
    // A subroutine doesn't stop itself: the element that called it is marked as waiting, and the
    // code goes on at the record's state to return there.
    if (QE* const outer = element->context->subroutineCaller) outer->callState = kCallerWaitsForClone;
    ReportRunError(program, source, err, program->vi);
    return state;
}

}  // namespace

// The table comes from malloc in VINormalInitCProcsHelper, so it must go back with free.
void FreeCProcs::operator()(CProcs* code) const {
    std::free(code);
}

CProcsPtr NewCProcs(int32_t runProcs) {
    CProcs* code = nullptr;
    VINormalInitCProcsHelper(&code, runProcs);
    return CProcsPtr(code);
}

CProcsPtr NewCProcs(const CodeBlock& code) {
    // Released from its owner because init may free this table and put a larger one, or null, into
    // holder. A unique_ptr would then free the old address a second time.
    CProcs* holder = NewCProcs(1).release();
    if (!holder) return nullptr;
    const auto init = reinterpret_cast<void (*)(CProcs**)>(reinterpret_cast<uintptr_t>(code.Entry()));
    init(&holder);  // asks the engine for more room, and enters the code's operations
    // Entered after init, since VINormalInitCProcsHelper wipes the whole table.
    if (holder) holder->operations[kInitCProcs] = reinterpret_cast<void*>(init);
    return CProcsPtr(holder);
}

// Fills the table in holder with the engine's operations, making or replacing it when the number
// of run procedures changes. Example: for a table with 3, -1 keeps 3, while 0 is logged and
// becomes 1. CProcs has room for one, so 3 need two more RunProc. When malloc fails, holder is
// left null and the result is null.
void* VINormalInitCProcsHelper(CProcs** holder, int32_t runProcs) {
    constexpr int32_t kKeepsCount = -1;
    CProcs*& code = *holder;
    const auto has = code ? static_cast<int32_t>(reinterpret_cast<intptr_t>(code->operations[kRunProcCount])) : 0;
    if (runProcs < 1 && runProcs != kKeepsCount) DbgMsg(kDWarn) << "invalid nRunProcs";
    if (runProcs < 1) runProcs = runProcs == kKeepsCount && has ? has : 1;
    const size_t size = sizeof(CProcs) + static_cast<size_t>(runProcs - 1) * sizeof(RunProc);
    if (has != runProcs) {
        std::free(code);
        code = static_cast<CProcs*>(std::malloc(size));
        if (!code) return nullptr;
    }
    // A kept table is wiped as well, so callers enter operations of their own afterwards. Run
    // procedures beyond the first stay null until then.
    std::memset(code, 0, size);
    code->operations[0] = reinterpret_cast<void*>(NormalVIRunProc);
    code->operations[kRetryCall] = reinterpret_cast<void*>(PrepareRetry);
    code->operations[kResumeCall] = reinterpret_cast<void*>(PrepareResume);
    code->operations[kDisposeCode] = reinterpret_cast<void*>(NormalVIDisposeProc);
    code->operations[kInitCode] = reinterpret_cast<void*>(NormalVIInitProc);
    code->operations[kLoadCode] = reinterpret_cast<void*>(NormalVILoadProc);
    code->operations[kReportError] = reinterpret_cast<void*>(ReportRunError);
    code->operations[kForgetPanelInput] = reinterpret_cast<void*>(ForgetPanelInput);
    code->operations[kPrepareStart] = reinterpret_cast<void*>(PrepareStart);
    code->operations[kRunProcCount] = reinterpret_cast<void*>(intptr_t{runProcs});
    code->runProcs[0] = NoCompiledCode;
    return reinterpret_cast<void*>(code->runProcs[0]);
}

MgErr NormalVILoadProc(DSHeader* program) {
    MgErr result = kErrNone;
    for (int32_t i = 0; const FPDCOInfo* const control = GetFPDCOInfo(program, i); i++) {
        const uint8_t* const value = reinterpret_cast<uint8_t*>(program) + control->dataOffset;
        const MgErr err = control->dataOffset ? CopyToOperate(program, i, value, kWriteForBoth, false) : kErrNone;
        // The first error is kept, but the remaining controls still get their values. A dataOffset
        // of 0 means that there is nothing to copy.
        if (!result) result = err;
    }
    ForgetPanelInput(program);
    // With the setting off, the loop ends at its first test. Controls without a record in the
    // panel are passed over.
    for (int32_t i = 0; GetSetting("readAllOpDataInLoadProc") && GetFPDCOInfo(program, i); i++)
        if (FPDCOData* const shown = program->vi ? program->vi->FPData().GetDCORecord(i) : nullptr)
            ReadDCOTransferData(program, i, shown->operate.data, kReadForPanel, nullptr, nullptr);
    return result;
}

int64_t NormalVIRunProc(DSHeader* program, QE* element) {
    switch (element->stage) {
        case kStartOfRun:
            return StartRun(program, element);
        case kEndOfRun:
            TellObservers<&ExecutionObserver::OnVIRunEnd>(element, program);
            return EndRun(program, element);
        case kStartOfProxyCall:
        case kEndOfProxyCall:
            return ProxyStep(program, element);
        case kCallOptions:
        case kCallValues:
        case kCallShowsPanel:
        case kCallSuspends:
        case kPanelFollowsCall:
        case kShowValues:
            return PrepareCall(program);
        case kRunDiagram:
            return kRunsDiagram;
        case kGiveBackMemory:
            // True means that the call isn't through yet and the element stops here. Otherwise the
            // memory is given back in the same step.
            if (CompleteCall(program)) return kStops;
            [[fallthrough]];
        case kReturn:
            GiveBackMemory(program);
            return kReturns;
        case kAbandon:
            return kIsAbandoned;
        case kProbePoint:
            return AtProbePoint(program, element);
        case kAfterProbes:
            return AfterProbes(program, element);
        case kNodeCheck:
            return AskDebugger(program, element);
        case kAfterNodeCheck:
            return LeaveNode(program, element);
        case kStartOfProbe:
            return StartProbe(program, element);
        case kEndOfProbe:
            CustomProbeHasRun(program);
            return kStops;
        case kReportAndGoOn:
            return ReportAndGoOn(program, element);
        // While compiled code runs or is about to go on, the element shouldn't come here; the
        // stage is logged and the element stops.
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

static void PostCallEnded(DSHeader* program, int32_t source, MgErr err, VirtualInstrument* vi) {
    // Packs two numbers into one argument, which CallEnded takes apart: source 3 and error 7 give
    // 0x300000007. The cast to 32 bits keeps a negative error from overwriting the source.
    const uint64_t sourceAndError = uint64_t{static_cast<uint32_t>(source)} << 32 | static_cast<uint32_t>(err);
    if (PostUserProcEvent(CallEnded, reinterpret_cast<uintptr_t>(program), reinterpret_cast<uintptr_t>(vi),
                          sourceAndError, program->callCount))
        DbgMsg(kDWarn) << "Error " << err << " in " << GetVIDisplayName(vi).c_str() << " cannot be told";
}
void ReportTopLevelError(DSHeader* program, int32_t source, MgErr err, VirtualInstrument* vi) {
    // kErrMissingClass posts nothing, so it doesn't end the run from here. EndRunOfCallers posts
    // it all the same.
    if (err != kErrMissingClass) PostCallEnded(program, source, err, vi);
}
void EndRunOfCallers(DSHeader* program, int32_t source, MgErr err) {
    // Kept before the climb, which changes program: the event names the VI that failed, but goes
    // to the program at the top. If the chain of callers breaks off, nothing is posted.
    VirtualInstrument* const vi = program->vi;
    const QE* caller = program->caller;
    for (; caller && caller != &program->topQE && caller != &program->auxQE; caller = program->caller)
        program = caller->owner;
    if (caller) PostCallEnded(program, source, err, vi);
}

void WaitForAbort(QE* element, bool isOutside, const RunError& error) {
    const ThMutexScope lock(error.program->entryMutex);  // an abort can't end the program before the error is reported
    element->callState = isOutside ? kCallerWaitsForClone : kWaitsForCloneRun;
    ReportRunError(error.program, error.source, error.err, error.vi);
}

void ReportRunError(DSHeader* program, int32_t source, MgErr err, VirtualInstrument* vi) {
    using Report = void(DSHeader*, int32_t, MgErr, VirtualInstrument*);
    // Climbs one caller at a time. A caller with a report operation of its own takes over, and the
    // climb ends; where the operation is this function, the loop goes on instead of calling
    // itself. Without a caller the error is dropped.
    for (;;) {
        const QE* const caller = program->caller;
        if (!caller) return;
        if (caller == &program->topQE || caller == &program->auxQE)
            return ReportTopLevelError(program, source, err, vi);
        program = caller->owner;
        Report* const report = CodeOperationOf<Report>(program, kReportError);
        if (report && report != ReportRunError) return report(program, source, err, vi);
    }
}

MgErr InitDataSpace(DataSpace* dataSpace) {
    DSHeader* const program = dataSpace->Header();
    if (!program->vi) {
        DbgMsg(kDWarn) << "InitDataSpace: no ds/vi!";
        return kErrBadArg;
    }
    // The tag shows that the entry has been made, so it isn't made twice.
    MgErr err = program->entryTag == DSHeader::kEntryTag ? kErrNone : InitVIEntry(program);
    if (!err) err = DSSetUpRunQueue(program);
    if (const auto load = err ? nullptr : CodeOperationOf<MgErr(DSHeader*)>(program, kLoadCode)) err = load(program);
    if (err) return err;
    // Set only when all steps have succeeded, so after a failure the VI isn't given this data
    // space.
    program->vi->Execution().SetDataBlock(dataSpace);
    if (!program->vi->IsClone()) {  // callees have at least the priority of this program, which may be that of a caller
        program->vi->Execution().UpdatePriority();
        for (VirtualInstrument* const callee : program->vi->Settings().callees.All())
            FollowCallerPriority(*callee, *program->vi);
    }
    KeepValuesIfWanted(*program->vi);
    return kErrNone;
}

void DisposeVIDataSpace(DSHeader* program) {
    // Without the tag no entry was set up, and there is nothing to take down.
    if (program->entryTag != DSHeader::kEntryTag) return;
    WaitUntilUnobserved(program);
    UnhookAllProbes(program);
    delete program->clonePool;
    ForgetClumpCleanupProcs(program);
    // RunEnded and CallEnded events carry the address of the header. Those still in the queue must
    // go, or they would use the program after its end.
    FlushQueuedEvents(
        [](const WEvent& event, uint64_t header) { return event.what == weUserProc && event.data[1] == header; },
        reinterpret_cast<uintptr_t>(program));
    if (const auto dispose = CodeOperationOf<void(DSHeader*)>(program, kDisposeCode); dispose && program->isInitialised)
        dispose(program);
    DisposeVIEntry(program);
    VIExecutionInterface& execution = program->vi->Execution();
    // The VI may have another data space by now, which must stay.
    if (execution.DataBlock() == program->dataSpace) execution.SetDataBlock(nullptr);
}
