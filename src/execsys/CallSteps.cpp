#include "execsys/CallSteps.h"

#include <algorithm>

#include "execsys/CodeProcs.h"
#include "execsys/DataSpace.h"
#include "execsys/Debuggee.h"
#include "execsys/PanelTransfer.h"
#include "execsys/Parameters.h"
#include "execsys/SelectiveDeallocation.h"
#include "execsys/SuspendedCalls.h"
#include "execsys/VIRuns.h"
#include "mgcore/DebugStream.h"
#include "mgcore/ThMutex.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/Slices.h"
#include "vi/VI.h"
#include "vi/VISet.h"
#include "windows/MainLoop.h"
#include "windows/PostWork.h"

namespace {

// Flags of a node that calls a program.
enum SiteFlags : uint32_t {
    kSiteIsOpenedWith = 1 << 19,
    kSiteClosesAfter = 1 << 22,
    kSiteShowsIfClosed = 1 << 23,  // closes the panel again after the call
    kSiteIsModal = 1 << 24,
    kSiteSuspends = 1 << 28,
    kSiteKeepsFocus = 1 << 29,
    kSiteGivesBackMemory = 1 << 30,
    kSiteShowsPanel = 1u << 31,
    kSiteIsNew = 1 << 21,
};
// Options for the panel of the called program.
enum PanelOptions : uint8_t {
    kShows = 0x1,
    kCloses = 0x2,
    kUpdatesPanel = 0x4,
    kKeepsFocus = 0x8,
    kOpensWith = 0x10,
    kIsModal = 0x20,
    kOnlyIfClosed = 0x40,
    kIsCompleted = 0x80,  // not for the call: the steps after the program's run are due
};

uint8_t OptionsOf(uint32_t flags, uint8_t ofVI) {
    const auto bit = [flags](uint32_t flag, uint8_t option) { return flags & flag ? option : uint8_t{0}; };
    uint8_t options = static_cast<uint8_t>((ofVI & ~kUpdatesPanel) | bit(kSiteShowsPanel, kShows));
    options |=
        options & kShows ? bit(kSiteClosesAfter, kCloses) : bit(kSiteShowsIfClosed, kOnlyIfClosed | kCloses | kShows);
    return options | bit(kSiteKeepsFocus, kKeepsFocus) | bit(kSiteIsOpenedWith, kOpensWith) |
           bit(kSiteIsModal, kIsModal);
}

// Applies the options of the calling node and of the VI. True when the panel wants to see the values first.
bool ApplyCallOptions(DSHeader* program) {
    const QE* const caller = program->caller;
    CallSite* const site = caller ? caller->callSite : nullptr;
    const uint32_t flags = site ? site->flags : 0;
    const auto& [shows, panel, suspends] = program->viOptions;
    if (!(flags & 0xFFFF)) {
        program->showsWrites = 1;
        program->callOptions = program->suspendsCall = 0;
    } else {
        constexpr uint8_t kByCaller = 2;
        const uint8_t needs = std::atomic_ref(program->needsPanelService).fetch_and(uint8_t(~kByCaller));
        if (!(needs & ~kByCaller) && !(flags >> 16)) {
            program->showsWrites = program->callOptions = program->suspendsCall = 0;
        } else {
            program->callOptions = OptionsOf(flags, panel);
            program->suspendsCall = flags & kSiteSuspends || suspends;
            if (program->suspendsCall) program->callOptions |= kShows | kCloses;
            program->showsWrites = shows || flags & (kSiteShowsPanel | kSiteSuspends | kSiteShowsIfClosed) ||
                                   program->callOptions & kShows || program->suspendsCall;
            Debuggee::EnterSubVI(program);
            if (flags & kSiteGivesBackMemory) FlagAnxiousDeallocVarProc(program);
        }
        site->flags &= ~kSiteIsNew;
    }
    program->recoveryRequested = 0;
    return panel & kUpdatesPanel;
}

bool HasPanelInput(DSHeader* program) {
    const ControlIndices controls = ControlsOf(program, kReadOnEntry);
    return std::any_of(controls.begin(), controls.end(), [program](uint32_t index) {
        return GetTransferBuffer(program, *GetFPDCOInfo(program, static_cast<int32_t>(index)))->pendingForPanel;
    });
}

// Copies a slice, which a terminal with storage is given, to an array for the panel.
MgErr ShowSlice(DSHeader* program, const FPDCOInfo& control, const void* slice) {
    const TDImpPtr& type = DCOValueType(program, control);
    MgErr err = kErrNone;
    QXLocalValue whole(type, &err);
    if (!err) err = GetSliceTDR(type).CopyDataConvert(type, slice, whole.data);
    return err ? err : CopyToOperate(program, control.index, whole.data, kWriteFromDiagram, false);
}

// Gives the value of a control's terminal to the panel.
MgErr ShowValue(DSHeader* program, uint32_t index) {
    const FPDCOInfo& control = *GetFPDCOInfo(program, static_cast<int32_t>(index));
    const void* const value = control.paramSlot
                                  ? *reinterpret_cast<void**>(reinterpret_cast<uint8_t*>(program) + control.paramSlot)
                                  : nullptr;
    if (!value) return kErrNone;
    const MgErr err = control.storageOffset ? ShowSlice(program, control, value)
                                            : CopyToOperate(program, control.index, value, kWriteFromDiagram, false);
    if (err) ReportRunError(program, -control.index, err, program->vi);
    return err;
}

MgErr ShowEntryValues(DSHeader* program, bool onlyAlways) {
    for (const uint32_t index : ControlsOf(program, kShownOnEntry))
        if (const MgErr err = ShowValue(program, index)) return err;
    if (onlyAlways) return kErrNone;
    constexpr uint8_t kIsGivenByOthers = 8;
    for (const uint32_t index : ControlsOf(program, kServicedOnEntry)) {
        const FPDCOInfo& control = *GetFPDCOInfo(program, static_cast<int32_t>(index));
        if (!program->showsWrites && !control.alwaysService)
            GetTransferBuffer(program, control)->pendingForDiagram = 0;
        else if (__atomic_load_n(&control.bindKind, __ATOMIC_RELAXED) & kIsGivenByOthers)
            continue;
        else if (const MgErr err = ShowValue(program, index))
            return err;
    }
    return kErrNone;
}

// Lets the panel do its step of a call, on the UI thread. Does nothing when the call has ended or been aborted
// meanwhile.
void PanelStep(uint64_t header, uint64_t callCount, uint64_t state, uint64_t options) {
    auto* const program = reinterpret_cast<DSHeader*>(header);
    auto waits = static_cast<uint8_t>(state);
    if (program->callCount != callCount || !program->entryQE.callState.compare_exchange_strong(waits, kEntryRunning))
        return;
    if (IFrontPanelExec* const panels = GetFrontPanelExec()) {
        if (state == kWaits3)
            panels->ShowForCall(program, static_cast<uint8_t>(options));
        else if (options & kIsCompleted)
            panels->RunCompleted(program);
        else
            panels->CallEnded(program, static_cast<uint8_t>(options));
    }
    EnQRunQ(&program->entryQE);
}

bool PostPanelStep(DSHeader* program, CallState state, uint8_t options) {
    // An abort may let the entry go on at once, but can't end the program before.
    const ThMutexScope lock(program->entryMutex);
    program->entryQE.callState = state;
    if (!PostUserProcEvent(PanelStep, reinterpret_cast<uintptr_t>(program), program->callCount, state, options))
        return true;
    program->entryQE.callState = kEntryRunning;
    return false;
}

// Ends an aborted call. The panel that was opened for it closes: a modal one would keep the user from all others.
// Nobody waits for that, since the aborted program may be freed at once.
int64_t AbandonCall(const DSHeader* program) {
    if (!program->panelWasShown) return kIsAbandoned;
    PostWork([vi = program->vi, options = program->callOptions] {
        IFrontPanelExec* const panels = GetFrontPanelExec();
        DataSpace* const space = IsValidVI(vi) ? vi->Execution().DataBlock() : nullptr;
        if (panels && space) panels->CallEnded(space->Header(), options);
    });
    return kIsAbandoned;
}

}  // namespace

// When a suspended program is run by hand, the abort of that run doesn't abort the call.
static bool IsCallAborted(DSHeader* program) {
    if (!program->entryQE.rAction) return false;
    const ThMutexScope lock(program->entryMutex);
    return !program->abortedFromOutside;
}

int64_t PrepareCall(DSHeader* program) {
    QE& entry = program->entryQE;
    IFrontPanelExec* const panels = GetFrontPanelExec();
    const bool isAborted = IsCallAborted(program);
    switch (entry.stage) {
        case kCallOptions:
            if ((ApplyCallOptions(program) || HasPanelInput(program)) && panels) {
                entry.stage = kCallValues;
                if (!panels->UpdateForCall(program, &entry)) return kStops;
            }
            [[fallthrough]];
        case kCallValues:
        case kShowValues: {
            const bool isAll = entry.stage != kShowValues;
            if (!program->mayRunTopLevel) DbgMsg(kDPrintf) << "subroutine not to run top level";
            if (ShowEntryValues(program, !isAll)) {
                entry.stage = kAbandon;
                return kIsAbandoned;
            }
            if (!isAll) return kGoesOn;
            [[fallthrough]];
        }
        case kCallShowsPanel: {
            if (isAborted) return kIsAbandoned;
            if (!panels || (!program->callOptions && !program->suspendsCall)) return kGoesOn;
            const uint8_t options = program->callOptions;
            program->callOptions &=
                static_cast<uint8_t>(program->panelFollowsCalls && entry.stage != kCallShowsPanel ? 0x30 : 0x72);
            entry.stage = kCallSuspends;
            return PostPanelStep(program, kWaits3, options) ? kStops : kGoesOn;
        }
        case kCallSuspends:
            if (isAborted) return AbandonCall(program);
            return program->suspendsCall && SuspendCall(program) ? kStops : kGoesOn;
        default:  // kPanelFollowsCall
            if (entry.rAction) return AbandonCall(program);
            entry.stage = kRunDiagram;
            if (!panels || (!program->panelFollowsCalls && !program->panelWasShown)) return kRunsDiagram;
            return PostPanelStep(program, kWaits4, program->callOptions) ? kStops : kRunsDiagram;
    }
}

bool CompleteCall(DSHeader* program) {
    const QE* const caller = program->caller;
    const bool isCalled = caller && caller->owner != program;
    if (!isCalled || !program->viOptions[0] || program->entryQE.rAction || !GetFrontPanelExec()) return false;
    program->entryQE.stage = kReturn;
    return PostPanelStep(program, kWaits4, kIsCompleted);
}

void GiveBackMemory(DSHeader* program) {
    constexpr uint8_t kShrinks = 1 | 2, kOnce = 1, kIsPaused = 2;
    const std::atomic_ref requests(program->panelRequests);  // the debugger changes them meanwhile
    if (!requests) return;
    Debuggee::LeaveSubVI(program);
    requests.fetch_and(uint8_t(~kIsPaused));
    const QE* const caller = program->caller;
    if (caller && caller->callSite) caller->callSite->flags &= ~kCallSiteWaits;
    if (program->entryQE.rAction || !program->dataSpace) return;
    if (program->recovery == kFreesLargeValues) FreeLargeValues(program);
    if (!(program->recovery & kShrinks)) return;
    program->dataSpace->Shrink(false);
    program->recoveryRequested = 1;
    program->recovery &= static_cast<uint8_t>(~kOnce);
}
