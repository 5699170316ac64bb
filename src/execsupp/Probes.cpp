// Slots: two words for each. The first says where the value lies: an offset in the memory of the instance, or with the
// top bit in that which instances share; with the next one the place holds an address. The second is the value's type
// index.
#include "execsupp/Probes.h"

#include <algorithm>
#include <atomic>
#include <deque>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <vector>

#include "context/ContextService.h"
#include "context/QXContext.h"
#include "data/ArrayRoutines.h"
#include "execsupp/Above.h"
#include "execsys/Above.h"
#include "execsys/Clumps.h"
#include "execsys/DataSpace.h"
#include "execsys/Debuggee.h"
#include "execsys/EContext.h"
#include "execsys/ExecSystem.h"
#include "execsys/PanelTransfer.h"
#include "execsys/Parameters.h"
#include "execsys/Reservations.h"
#include "execsys/Resets.h"
#include "execsys/VIRuns.h"
#include "mgcore/DebugStream.h"
#include "mgcore/Lasting.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/StringUtils.h"
#include "mgcore/ThMutex.h"
#include "qxrt/Errors.h"
#include "qxrt/Probes.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/Slices.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDContainerRefnum.h"
#include "tdutils/tdprint/TDPrint.h"
#include "typedesc/DSTM.h"
#include "vi/Above.h"
#include "vi/VI.h"
#include "vi/VIDisposal.h"
#include "vi/VISettings.h"
#include "windows/EventQueue.h"
#include "windows/MemFullNotice.h"
#include "windows/UITasks.h"

namespace {

// Can be moved but not copied, so no two of them dispose the same memory. A second value is made
// with CopyFrom, which can answer an error.
struct Value {  // owns the memory of the value
    QXDataPtr its;
    Value() = default;
    Value(Value&& other) noexcept : its(std::exchange(other.its, {})) {}
    // The old value goes to the other object, which disposes it at its own end.
    Value& operator=(Value&& other) noexcept {
        std::swap(its, other.its);
        return *this;
    }
    ~Value() {
        if (its.data) its.Dispose();
    }
    // Copies a value. Views of arrays and strings become whole ones.
    MgErr CopyFrom(const QXDataPtr& source) {
        const TDImpPtr type = IsSliceTDR(source.type) ? GetNonSliceTDR(source.type) : source.type;
        // Memory of the same type is used again. Otherwise the new memory is allocated first, so
        // that a failure there leaves the old value as it was.
        if (!its.data || its.type.Get() != type.Get()) {
            Value fresh;
            fresh.its.type = type;
            if (const MgErr err = fresh.its.Allocate()) return err;
            *this = std::move(fresh);
        }
        return its.CopyFrom(source);
    }
};

// One probe VI at one place of a probed program. Threads hold it by shared_ptr, so it can outlive
// its entry in the list; isGone then tells them to leave the VI alone.
struct Probe {
    VirtualInstrument* vi;
    // A slot above 0 means a probe of that value; otherwise the probe belongs to the node, and
    // IsAt is false for it.
    int32_t node, slot;
    // True for a standard VI, which is run with the value; false for a probe window, which shows
    // it.
    bool isCustom;
    // Set by TakeAnswer and cleared by TakeProbeResult, both under the mutex of the ProbedProgram.
    bool asksForPause = false;
    // For the window of a probe: the latest value, until the UI thread shows it.
    Value latest;
    // True while a ShowLatest is under way, so that further values only replace latest. Both are
    // guarded by the mutex of the ProbedProgram.
    bool isPosted = false;
    // Programs hold this while they use the probe's VI, but not while they wait for the UI thread.
    std::mutex use;
    bool isGone = false;

    // With first 5 and count 3 the slots 5 to 7 are meant: 7 - 5 is below 3, 8 - 5 isn't.
    bool IsAt(const ProbedValues& values) const {
        return slot > 0 && slot >= values.first && slot - values.first < values.count;
    }
    DSHeader* Program() const {
        DataSpace* const space = vi->Execution().DataBlock();
        return space ? space->Header() : nullptr;
    }
};

// Hangs in the header of a data space. It is made for the first probe or when values are to be
// kept, and UnhookAllProbes deletes it. UnHookProbe leaves it in place even when the list becomes
// empty, so threads that have fetched the pointer can go on using it.
class ProbedProgram {
public:
    explicit ProbedProgram(DataSpace& program) : space(program) {}
    DataSpace& space;
    // Guards what follows; mutexes of the probes' entries are taken after it.
    std::mutex mutex;
    std::deque<std::shared_ptr<Probe>> probes;  // the newest one first
    std::vector<Value> kept;                    // the last value of each slot; empty: nothing is kept

    // Hands out shared copies, so that the mutex is free before a probe is used: UpdateProbe takes
    // this same mutex again.
    std::vector<std::shared_ptr<Probe>> At(const ProbedValues& values) {
        std::vector<std::shared_ptr<Probe>> found;
        const std::lock_guard hold(mutex);
        std::copy_if(probes.begin(), probes.end(), std::back_inserter(found),
                     [&](const auto& probe) { return probe->IsAt(values); });
        return found;
    }
};

// For all programs together: the data space to which each probe VI is attached.
struct Attached {
    std::mutex mutex;
    std::map<const VirtualInstrument*, DataSpace*> to;
    std::set<const VirtualInstrument*> leaving;  // custom probes that leave when their run has ended
    // The size of to, kept apart so that GetProbedDataSpace can see without the mutex that nothing
    // is attached.
    std::atomic<size_t> count{0};
};
Attached& AllAttached() {
    static Lasting<Attached> all;
    return *all;
}

// The place in the data space for its ProbedProgram, which nothing else uses.
std::atomic_ref<uint64_t> ProbesIn(const DSHeader* program) {
    return std::atomic_ref(const_cast<DSHeader*>(program)->reserved576[0]);
}
ProbedProgram* ProbesOf(const DSHeader* program) {
    // Pairs with the store in NeedProbesOf: whoever sees the pointer also sees the finished object
    // behind it.
    return reinterpret_cast<ProbedProgram*>(ProbesIn(program).load(std::memory_order_acquire));
}
ProbedProgram* NeedProbesOf(DataSpace& space) {  // makes it when there is none; on the UI thread
    ProbedProgram* all = ProbesOf(space.Header());
    // Looking and storing are two steps, so two threads could each make one. Staying on the UI
    // thread prevents that.
    if (!all) {
        all = new ProbedProgram(space);
        ProbesIn(space.Header()) = reinterpret_cast<uintptr_t>(all);
    }
    return all;
}

// Entry 0 counts although ValueOfSlot refuses it: a count of 4 stands for slots 1 to 3.
int32_t CountSlots(const DSHeader* program) {
    return program->infoPtr4 ? static_cast<int32_t>(program->infoWord3) : 0;
}
// Finds the value of a slot. Null data: the slot has no value.
QXDataPtr ValueOfSlot(DSHeader* program, int32_t slot) {
    // The lower 30 bits are the offset: 0xC0000010 means shared memory, an address in that place,
    // and offset 16.
    constexpr uint32_t kIsShared = 1u << 31, kIsAddress = 1 << 30;
    if (slot < 1 || slot >= CountSlots(program)) return {};
    const auto* const words = static_cast<const uint32_t*>(program->infoPtr4) + 2 * slot;
    const DSTM& types = *program->typeMap;
    const uint32_t table = words[1] & DSTM::kSecondTable, position = words[1] & ~DSTM::kSecondTable;
    // A first word of 0 marks a slot without a value. The type's position must lie within the
    // table that its top part selects before Get is asked for it.
    if (!words[0] || position >= (table ? types.SecondCount() : types.Count())) return {};
    const TDImpPtr& type = types.Get(words[1]).type;
    const uint32_t offset = words[0] & ~(kIsShared | kIsAddress);
    // Where the place holds an address, room is needed for the address and not for the value.
    const auto size = static_cast<uint32_t>(words[0] & kIsAddress ? sizeof(void*) : type.DataSize());
    const bool isShared = words[0] & kIsShared;
    if (!type || (!isShared && !program->dataSpace->Holds(offset, size))) return {};
    uint8_t* place =
        isShared ? DSOffsetToPtr(program, static_cast<int32_t>(offset)) : reinterpret_cast<uint8_t*>(program) + offset;
    // The address may be null, which the caller gets as a slot without a value. The result points
    // into the program's memory and doesn't own it.
    if (words[0] & kIsAddress) place = *reinterpret_cast<uint8_t**>(place);
    return {type, place};
}

void ReportError(MgErr err, const DSHeader* program) {
    // Errors can come up on the threads of running programs, so the notice is posted as an event
    // instead of being shown from here.
    const UserProc tell = [](uint64_t, uint64_t, uint64_t, uint64_t) { MMShowMemFullInfo(kMemFullProbe); };
    if (err == kErrNoMemory)
        PostUserProcEvent(tell, 0, 0, 0, 0, true);
    else
        DbgMsg(kDWarn) << "Error in function UpdateProbe(); err=" << err << " with probe ["
                       << GetVIDisplayName(program->vi).c_str() << "]";
}
// On false the callers drop the value: a window keeps what it shows, and a custom probe isn't run.
bool IsSound(const QXDataPtr& value, const Probe& probe) {
    if (CheckMMGuardBytes(value.data, value.type)) return true;
    DbgMsg(kDWarn) << "Memory corruption detected at probe: " << GetVIDisplayName(probe.vi).c_str();
    return false;
}

// Shows the latest value in the window of a probe, on the UI thread.
void ShowLatest(VirtualInstrument* vi, uint64_t, uint64_t) {
    // The probe may have been unhooked since the posting, so vi serves only as a key until it is
    // found in the list.
    DataSpace* const probed = GetProbedDataSpace(*vi);
    ProbedProgram* const all = probed ? ProbesOf(probed->Header()) : nullptr;
    if (!all) return;
    Value value;
    {
        const std::lock_guard hold(all->mutex);
        const auto probe =
            std::find_if(all->probes.begin(), all->probes.end(), [vi](const auto& its) { return its->vi == vi; });
        if (probe == all->probes.end()) return;
        // Taking the value and clearing isPosted belong together under the mutex: a value stored
        // later finds isPosted false and posts again.
        value = std::move((*probe)->latest);
        (*probe)->isPosted = false;
    }
    if (!value.its.data) return;
    const RefnumConversionContext names(DataSpaceContext(probed->Header()));
    if (const MgErr err = ShowProbedValue(*vi, value.its)) ReportError(err, probed->Header());
}

// Gives the window of a probe its next value, but only while nobody edits or runs it.
void UpdateProbe(ProbedProgram& all, Probe& probe, const QXDataPtr& value) {
    bool isPosted;
    MgErr err;
    {
        // Taken before the mutex of the ProbedProgram. UnHookProbe doesn't hold both at once: it
        // lets go of that mutex before it waits for use.
        const std::lock_guard inUse(probe.use);
        if (probe.isGone || !value.data || probe.vi->GetExecState() != kVIIsIdle || !IsSound(value, probe)) return;
        const std::lock_guard hold(all.mutex);
        err = probe.latest.CopyFrom(value);
        // If 1, 2 and 3 arrive before ShowLatest runs, the first posts it, the others only replace
        // latest, and the window gets 3.
        isPosted = std::exchange(probe.isPosted, !err);
    }
    // Posting may have to wait for the UI thread, which may be closing the probe.
    if (!err && !isPosted) err = PostUITask(ShowLatest, probe.vi);
    if (err) ReportError(err, all.space.Header());
}

// Gives an element back. True for the last one, who lets it go on.
bool ReleaseProbeHit(QE* element) {
    // fetch_sub answers the count before the subtraction. As it is one atomic step, only one of
    // several threads that end together gets true.
    return ProbesLeftFor(element).fetch_sub(1) == 1;
}

// Stores the value as if it was typed into the control.
MgErr GiveValue(DSHeader* program, const FPDCOInfo& control, const QXDataPtr& value) {
    // Two copies are made: the first turns views into whole arrays and strings, the second has the
    // type of the control.
    Value whole;
    if (const MgErr err = whole.CopyFrom(value)) return err;
    MgErr err = kErrNone;
    QXLocalValue its(DCOValueType(program, control), &err);
    if (!err) err = its.CopyFrom(whole.its);
    return err ? err : WriteDCOTransferData(program, control.index, its.data, kWriteForBoth, nullptr, nullptr, false);
}

// Runs the probe with the value. The element, if there is one, waits for the probe. False: it cannot run.
bool RunCustomProbe(Probe& probe, const QXDataPtr& value, QE* element) {
    // Held until the probe is started, so UnHookProbe can't mark it gone halfway. After true,
    // CustomProbeHasRun gives the element back; after false, the caller has to.
    const std::lock_guard inUse(probe.use);
    DSHeader* const program = probe.isGone ? nullptr : probe.Program();
    const ParamTable* const table = program ? program->paramTable : nullptr;
    if (!table || !value.data || !IsSound(value, probe)) return false;
    const FPDCOInfo* const control = ControlOfTerminal(program, ProbeValueTerminal(table->count));
    if (!control) return false;
    {
        const ThMutexScope lock(program->entryMutex);
        // There is room for one waiting element only, so a probe that is busy or already has one
        // is refused.
        if (program->waitingForRunEnd || program->topQE.callState) return false;
        program->topQE.callState = kStarted;  // keeps others from starting it
        program->waitingForRunEnd = element;
    }
    // kStarted keeps the probe to this thread, so the value is written without entryMutex, and
    // before the start. On failure both marks are taken back, or the probe would go on counting as
    // busy.
    if (const MgErr err = GiveValue(program, *control, value)) {
        const ThMutexScope lock(program->entryMutex);
        program->topQE.callState = kNotCalling;
        program->waitingForRunEnd = nullptr;
        ReportError(err, program);
        return false;
    }
    StartTopLevelElement(program, program->priority, true);
    return true;
}

// A probe that still runs for an earlier value takes the next one when it has ended.
bool WaitForBusyProbe(const std::vector<std::shared_ptr<Probe>>& probes, QE* element) {
    // One busy probe is enough: the element waits for it alone, and ProbeAtSlots returns before
    // any probe has got the value.
    for (const auto& probe : probes) {
        const std::lock_guard inUse(probe->use);
        const bool mayBeBusy = probe->isCustom && probe->slot > 0 && !probe->isGone;
        DSHeader* const program = mayBeBusy ? probe->Program() : nullptr;
        if (!program) continue;
        const ThMutexScope lock(program->entryMutex);
        if (program->topQE.callState != kEntryRunning || program->waitingForRunEnd) continue;
        // By this stage TakeAnswer knows that the element only waits for its turn. Stage and count
        // must be set before entryMutex is released, as CustomProbeHasRun may take the element
        // right after.
        element->stage = kProbePoint;
        ProbesLeftFor(element) = 1;
        program->waitingForRunEnd = element;
        return true;
    }
    return false;
}

// While a probe is reserved nobody else runs it or takes it out of memory.
void ReserveProbe(VirtualInstrument& probe, bool on) {
    // A reservation made by HookProbe has to be dropped once: by HookProbe itself after a failure,
    // by LetProbeGo, or at the end of a run that was still going on.
    SetPurgeability(probe, !on);
    ReserveUnreserveDS(probe.Execution().DataBlock(), on);
    ReserveUnreserveVI(&probe, on);
}
void LetProbeGo(VirtualInstrument& probe) {
    DSHeader* const program = probe.Execution().DataBlock()->Header();
    bool runs;
    {
        // CustomProbeHasRun asks WantsToLeave and clears callState under the same mutex. So either
        // the run is still seen here and its end drops the reservation, or it is over and this
        // function does.
        const ThMutexScope lock(program->entryMutex);
        runs = program->topQE.callState != kNotCalling;
        if (runs) {
            Attached& attached = AllAttached();
            const std::lock_guard hold(attached.mutex);
            attached.leaving.insert(&probe);
        }
    }
    if (runs)
        AbortRun(program);
    else
        ReserveProbe(probe, false);
}
bool WantsToLeave(const VirtualInstrument* probe) {
    Attached& attached = AllAttached();
    const std::lock_guard hold(attached.mutex);
    // Asking also removes the entry, so that one run's end acts on it.
    return attached.leaving.erase(probe) != 0;
}

void MarkNode(DSHeader* program, int32_t node, int32_t slot, bool on) {
    if (!node) return;
    // Probes of values and probes of the node itself have different bits; only the latter also
    // change the highlight entry.
    Debuggee::ChangeNodeByte(program, node, NodeByte::kProbes, slot > 0 ? kProbeOfValue : kProbeOfNode, on);
    if (slot < 1) Debuggee::ChangeHiliteEntry(program, node, kNodeHasProbe, on);
}

}  // namespace

// Attaches a probe window or a custom probe to a node or slot. A VI is attached to one place at a
// time, which lets the other functions find a probe by its VI alone.
MgErr HookProbe(VirtualInstrument& probe, DataSpace& probed, int32_t node, int32_t slot) {
    const bool isCustom = probe.GetKind() == kStandardVI;
    if ((!isCustom && probe.GetKind() != kProbeVI) || GetProbedDataSpace(probe)) return kErrBadArg;
    if (!probed.Header()->isInitialised) return kErrBadArg;
    const DataSpace* const own = isCustom ? probe.Execution().DataBlock() : nullptr;
    // A custom probe is run with the values, so it needs a data space of its own and must be idle.
    if (isCustom && (!own || own == &probed || probe.GetExecState() != kVIIsIdle)) return kErrBadArg;
    if (isCustom) {
        ReserveProbe(probe, true);
        StartThreadsFor(own->Header()->priority, own->Header()->execSystem);
    }
    // The VI is entered in to first and in the list last. Programs look for probes in the list, so
    // one that they find there already counts as attached.
    const MgErr err = TryMgErr([&] {
        ProbedProgram& all = *NeedProbesOf(probed);
        auto record = std::make_shared<Probe>();
        record->vi = &probe;
        record->node = node;
        record->slot = slot;
        record->isCustom = isCustom;
        {
            Attached& attached = AllAttached();
            const std::lock_guard hold(attached.mutex);
            attached.to[&probe] = &probed;
            attached.count = attached.to.size();
        }
        const std::lock_guard hold(all.mutex);
        all.probes.push_front(std::move(record));
    });
    if (err) {
        // Entering the list was the last step, so UnHookProbe finds no record now and at most
        // clears the entry in to. It doesn't drop the reservation then, which is why that is done
        // here.
        UnHookProbe(probe);
        if (isCustom) ReserveProbe(probe, false);
        return err;
    }
    if (!(probed.Header()->vi->GetInstrState() & viRunning)) MarkNode(probed.Header(), node, slot, true);
    return kErrNone;
}

// The order matters: the probe leaves the list, so that no thread finds it any more, then its use
// is waited for, and then the VI stops counting as attached. For a VI that isn't attached nothing
// happens.
void UnHookProbe(VirtualInstrument& probe) {
    DataSpace* const probed = GetProbedDataSpace(probe);
    ProbedProgram* const all = probed ? ProbesOf(probed->Header()) : nullptr;
    std::shared_ptr<Probe> gone;
    bool isNodeFree = true;
    if (all) {
        const std::lock_guard hold(all->mutex);
        const auto found =
            std::find_if(all->probes.begin(), all->probes.end(), [&](const auto& its) { return its->vi == &probe; });
        if (found != all->probes.end()) {
            gone = *found;
            all->probes.erase(found);
            // Looked up after the erase, so only other probes count: the mark stays while one of
            // them is at the same node.
            isNodeFree = std::none_of(all->probes.begin(), all->probes.end(),
                                      [&](const auto& its) { return its->node == gone->node; });
        }
    }
    if (gone) {
        // Waits for a thread that got the record from At and is using the VI. Later ones see
        // isGone and turn away.
        const std::lock_guard inUse(gone->use);
        gone->isGone = true;
    }
    if (probed) {  // whatever was started until now has run as a probe
        Attached& attached = AllAttached();
        const std::lock_guard hold(attached.mutex);
        attached.to.erase(&probe);
        attached.count = attached.to.size();
    }
    if (!gone) return;
    if (isNodeFree) MarkNode(probed->Header(), gone->node, gone->slot, false);
    if (gone->isCustom) LetProbeGo(probe);
}

// No other thread may use the program's probes by now, because the object with their mutex is
// deleted at the end.
void UnhookAllProbes(DSHeader* program) {
    ProbedProgram* const all = ProbesOf(program);
    if (!all) return;
    // UnHookProbe removes the entry, which brings the loop to its end. It locks the mutex itself,
    // so the mutex can't be held here.
    while (!all->probes.empty()) {
        VirtualInstrument& probe = *all->probes.front()->vi;
        UnHookProbe(probe);
        PostCloseVI(probe);
    }
    // Cleared before the delete, so that ProbesOf doesn't hand out a deleted object.
    ProbesIn(program) = 0;
    delete all;
}

DataSpace* GetProbedDataSpace(const VirtualInstrument& probe) {
    Attached& attached = AllAttached();
    if (!attached.count) return nullptr;
    const std::lock_guard hold(attached.mutex);
    const auto found = attached.to.find(&probe);
    return found == attached.to.end() ? nullptr : found->second;
}
bool IsProbeVIListed(const VirtualInstrument& probe) {
    return probe.GetKind() == kProbeVI && GetProbedDataSpace(probe);
}
bool IsAttachedCustomProbe(const VirtualInstrument* vi) {
    return vi && vi->GetKind() == kStandardVI && GetProbedDataSpace(*vi);
}

// VIs may call each other in a circle or share callers; seen makes the search visit each one once.
// False for a VI seen before loses nothing, since a true ends the whole search.
static bool IsCalledFromCustomProbe(const VirtualInstrument& vi, std::vector<const VirtualInstrument*>& seen) {
    if (IsAttachedCustomProbe(&vi)) return true;
    if (std::find(seen.begin(), seen.end(), &vi) != seen.end()) return false;
    seen.push_back(&vi);
    const auto& callers = vi.Settings().callers.All();
    return std::any_of(callers.begin(), callers.end(),
                       [&](const VirtualInstrument* caller) { return IsCalledFromCustomProbe(*caller, seen); });
}
bool IsCalledFromCustomProbe(const VirtualInstrument& vi) {
    std::vector<const VirtualInstrument*> seen;
    return AllAttached().count && IsCalledFromCustomProbe(vi, seen);
}

// True means that the element has to wait and is queued again by the last probe to end. False
// means that the caller goes on with it.
bool ProbeAtSlots(DSHeader* program, QE* element, const ProbedValues& values) {
    ProbedProgram* const all = ProbesOf(program);
    if (!all || (values.count < 1 && !values.node)) return false;
    std::vector<std::shared_ptr<Probe>> probes;
    // When memory runs out here, the program goes on without its probes.
    if (TryMgErr([&] { probes = all->At(values); })) return false;
    if (WaitForBusyProbe(probes, element)) return true;
    if (values.isKept) {
        // In a table of 10 entries, first 0 and count 3 keep slots 1 and 2.
        const int32_t end = std::min(values.first + std::max(values.count, 0), CountSlots(program));
        for (int32_t slot = std::max(values.first, 1); slot < end; slot++) {
            const QXDataPtr value = ValueOfSlot(program, slot);
            // DisableAfterProbes may have emptied kept since the last slot, so its size is looked
            // at under the mutex each time.
            const std::lock_guard hold(all->mutex);
            if (value.data && static_cast<size_t>(slot) < all->kept.size())
                all->kept[static_cast<size_t>(slot)].CopyFrom(value);
        }
    }
    // This thread holds the element as well, so that it doesn't go on elsewhere before this function is done.
    ProbesLeftFor(element) = 1 + static_cast<uint32_t>(std::count_if(probes.begin(), probes.end(),
                                                                     [](const auto& its) { return its->isCustom; }));
    // With one window and two custom probes the count begins at 3. A custom probe that can't run
    // gives its share back here, one that runs does so in CustomProbeHasRun. Windows have no
    // share, as the element doesn't wait for them.
    for (const auto& probe : probes) {
        const QXDataPtr value = ValueOfSlot(program, probe->slot);
        if (!probe->isCustom)
            UpdateProbe(*all, *probe, value);
        else if (!RunCustomProbe(*probe, value, element))
            ReleaseProbeHit(element);
    }
    // If the custom probes have already ended, this is the last share: none of them has queued the
    // element, and it goes on here. Otherwise the last of them queues it, and this thread must
    // leave it alone.
    return !ReleaseProbeHit(element);
}

// Passes the answer of a probe on to the program whose element has waited for it.
static void TakeAnswer(DSHeader* probe, QE* waiting) {
    const ParamTable& table = *probe->paramTable;
    const FPDCOInfo* const control = ControlOfTerminal(probe, ProbePauseTerminal(table.count));
    const auto* const answer = control ? static_cast<const uint8_t*>(OwnValue(probe, *control)) : nullptr;
    // Without a control at that terminal the probe can't ask for a pause. An element at
    // kProbePoint has only waited for its turn, so this answer isn't meant for it.
    if (!answer || !*answer || waiting->stage == kProbePoint) return;
    // The element learns that a pause is wanted, and the probe's record keeps who wants it until
    // TakeProbeResult asks.
    waiting->callState = kProbeWantsPause;
    if (ProbedProgram* const all = ProbesOf(waiting->owner)) {
        const std::lock_guard hold(all->mutex);
        for (const auto& its : all->probes)
            if (its->vi == probe->vi) its->asksForPause = true;
    }
}
void CustomProbeHasRun(DSHeader* probe) {
    VirtualInstrument* const vi = probe->vi;
    QE *answered, *late;
    {
        const ThMutexScope lock(probe->entryMutex);
        answered = std::exchange(probe->waitingForRunEnd, nullptr);
    }
    // Called without entryMutex, because TakeAnswer takes the mutex of a ProbedProgram, which
    // comes first in the order of locking.
    if (answered) TakeAnswer(probe, answered);
    bool leaves;
    {
        const ThMutexScope lock(probe->entryMutex);
        probe->topQE.rAction = 0;
        // Takes along an element that WaitForBusyProbe has left since the first look. It must
        // happen in the same locked part that clears callState, or an element could stay behind
        // with no run to wake it.
        late = std::exchange(probe->waitingForRunEnd, nullptr);
        leaves = WantsToLeave(vi);
        probe->topQE.callState = kNotCalling;
    }
    // A probe that isn't reserved any more may have gone.
    const auto release = [](VirtualInstrument* its, uint64_t, uint64_t) { ReserveProbe(*its, false); };
    if (leaves && PostUITask(release, vi)) DbgMsg(kDWarn) << "A probe stays reserved";
    // An element from WaitForBusyProbe has a count of 1 and is queued at once; one with several
    // custom probes waits for the last of them.
    for (QE* const element : {answered, late})
        if (element && ReleaseProbeHit(element)) EnQOnRunQ(element->context->queue, element);
}

// The mutex guards the list and not the runs, so a probe in the result may have ended by the time
// the caller looks.
std::vector<DSHeader*> ListProbesAtWork(DSHeader* program) {
    std::vector<DSHeader*> working;
    ProbedProgram* const all = ProbesOf(program);
    if (!all) return working;
    const std::lock_guard hold(all->mutex);
    for (const auto& probe : all->probes)
        if (DSHeader* const its = probe->isCustom ? probe->Program() : nullptr; its && its->topQE.callState)
            working.push_back(its);
    return working;
}

MgErr EnableAfterProbes(VirtualInstrument& probed) {
    DataSpace* const space = probed.Execution().DataBlock();
    if (!space) return kErrBadArg;
    DSHeader* const program = space->Header();
    // Begins with nothing kept, so that after a failure below both the values and the mark are
    // off.
    DisableAfterProbes(probed);
    // A negative count would turn into a huge size in the cast below.
    if (static_cast<int32_t>(program->infoWord3) < 0) return kErrBadArg;
    const MgErr err = TryMgErr([&] {
        // Allocated before the mutex is taken, so that running programs don't wait for it. The
        // values are empty until ProbeAtSlots fills them.
        std::vector<Value> values(static_cast<size_t>(CountSlots(program)));
        ProbedProgram& all = *NeedProbesOf(*space);
        const std::lock_guard hold(all.mutex);
        all.kept = std::move(values);
    });
    if (err) {
        DbgMsg(kDWarnInternal) << "Could not allocate After Probes offset ... out of memory";
        return err;
    }
    Debuggee::ChangeNodeByte(program, -1, NodeByte::kProbes, kKeepsValues, true);
    return kErrNone;
}
void KeepValuesIfWanted(VirtualInstrument& vi) {
    const bool isWanted = vi.GetInstrState() & viKeepsValues || vi.flags3 & vi3IsDebuggedElsewhere;
    // If enabling fails, viKeepsValues is taken out of the VI's state, which then doesn't promise
    // values that nobody keeps. A VI without slots is left as it is.
    if (isWanted && CountSlots(vi.Execution().DataBlock()->Header()) && EnableAfterProbes(vi))
        vi.SetInstrState(vi.GetInstrState() & ~viKeepsValues);
}
void DisableAfterProbes(VirtualInstrument& probed) {
    DataSpace* const space = probed.Execution().DataBlock();
    if (!space) {
        DbgMsg(kDWarnInternal) << "Bad DSHeader passed to DisableAfterProbes";
        return;
    }
    DSHeader* const program = space->Header();
    Debuggee::ChangeNodeByte(program, -1, NodeByte::kProbes, kKeepsValues, false);
    ProbedProgram* const all = ProbesOf(program);
    if (!all) return;
    // Declared before the lock and so destroyed after it: the values are disposed when the mutex
    // is free again.
    std::vector<Value> gone;
    const std::lock_guard hold(all->mutex);
    gone.swap(all->kept);
}

// visit runs with the mutex held. It must not call what takes that mutex again, such as ProbeOne,
// nor keep the pointer, because a later value may replace what it points to.
bool VisitKeptValue(DataSpace& probed, int32_t slot, void (*visit)(const QXDataPtr& value, void* data), void* data) {
    ProbedProgram* const all = ProbesOf(probed.Header());
    if (!all || slot < 1) return false;
    const std::lock_guard hold(all->mutex);
    if (static_cast<size_t>(slot) >= all->kept.size() || !all->kept[static_cast<size_t>(slot)].its.data) return false;
    visit(all->kept[static_cast<size_t>(slot)].its, data);
    return true;
}
// Gives a kept value to one attached probe. True means that the probe and the value were found,
// not that the probe could show it.
bool ProbeOne(DataSpace& probed, int32_t slot, VirtualInstrument& probe) {
    DSHeader* const program = probed.Header();
    ProbedProgram* const all = ProbesOf(program);
    if (!all || slot < 1) return false;
    std::shared_ptr<Probe> record;
    Value value;
    MgErr err = kErrNone;
    {
        const std::lock_guard hold(all->mutex);
        const auto found =
            std::find_if(all->probes.begin(), all->probes.end(), [&](const auto& its) { return its->vi == &probe; });
        // Doesn't own the memory, which a running program may overwrite once the mutex is free;
        // hence the copy into value.
        const QXDataPtr kept =
            static_cast<size_t>(slot) < all->kept.size() ? all->kept[static_cast<size_t>(slot)].its : QXDataPtr();
        if (found == all->probes.end() || !kept.data) return false;
        record = *found;
        err = value.CopyFrom(kept);
    }
    if (err)
        ReportError(err, program);
    else if (record->isCustom)
        RunCustomProbe(*record, value.its, nullptr);
    else
        UpdateProbe(*all, *record, value.its);
    return true;
}

void ResetProbeDisplay(VirtualInstrument& probe) {
    DataSpace* const space = probe.Execution().DataBlock();
    IFrontPanelExec* const panels = GetFrontPanelExec();
    if (!space || !panels) return;
    for (int32_t i = 0; const FPDCOInfo* const control = GetFPDCOInfo(space->Header(), i); i++) {
        TransferBuffer& buffer = *GetTransferBuffer(space->Header(), *control);
        {
            // The flags are set before the update is scheduled, and the mutex is free again by
            // then.
            const ThMutexScope lock(buffer.mutex);
            buffer.pendingForPanel = 1;
            buffer.updateRequested = 0;
        }
        panels->ScheduleDisplayUpdate(space->Header(), i);
    }
}

bool TakeProbeResult(DataSpace& probed, int32_t slot) {
    ProbedProgram* const all = ProbesOf(probed.Header());
    if (!all) return false;
    const std::lock_guard hold(all->mutex);
    const auto found = std::find_if(all->probes.begin(), all->probes.end(),
                                    [slot](const auto& its) { return its->slot == slot && its->asksForPause; });
    // Each wish is answered once. If two probes at the slot ask for a pause, the next call finds
    // the second.
    return found != all->probes.end() && std::exchange((*found)->asksForPause, false);
}

// Panes with 2 or 12 terminals are accepted. Others bring a warning and the type of the first
// terminal, or a null type when there is none.
TDImpPtr GetVIProbeType(const VirtualInstrument& probe) {
    const TDImpPtr& pane = probe.Settings().conPaneType;
    const auto count = static_cast<int32_t>(pane ? pane.NumElts() : 0);
    if (count == 2 || count == 12) return GetEltTDR(pane, static_cast<uint32_t>(ProbeValueTerminal(count)));
    DbgMsg(kDWarn) << "GetVIProbeType: invalid probe connector pane with " << count << " connections.";
    return count ? GetEltTDR(pane, 0) : TDImpPtr();
}

// Prints for attached custom probes and for VIs in the editor's context. For others, null
// included, text receives a message and the answer is kErrVIKind, unless storing the message
// fails. Behind that test probe isn't null.
MgErr GetToProbeString(const VirtualInstrument* probe, const DSTM* types, uint32_t index, const void* data,
                       uint32_t maximum, LStrHandle* text) {
    constexpr int32_t kNotAllowedText = 100;
    const QXContext* const editor = GetWellKnownContext(kEditorContext);
    if (!IsAttachedCustomProbe(probe) && !(probe && editor && ContextOfVI(probe) == editor->GetNumber())) {
        const MgErr err = StdStringToLStrHandleSafe(GetAppStrResource(kNotAllowedText), text);
        return err ? err : kErrVIKind;
    }
    std::string printed;
    if (!maximum) return kErrBadArg;
    const TDPrint* const printer = TDPrint::GetSingletonInstance();
    if (!printer) return kErrGeneric;
    DataSpace* const probed = GetProbedDataSpace(*probe);
    // An attached probe prints in the context of the probed program, another VI in its own.
    const RefnumConversionContext names(probed ? DataSpaceContext(probed->Header()) : ContextOfVI(probe));
    const MgErr err = printer->ConvertToString(types->Get(index).type, data, &printed, maximum);
    return err ? err : StdStringToLStrHandleSafe(printed, text);
}
