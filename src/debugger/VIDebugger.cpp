/*
 * Keeps at most one debugger for each VI in a locked table, and turns commands such as pausing or
 * stepping into methods for its state. Send executes a method directly, or passes it through the
 * transactions when there are several observers. When a node wants to stop, PostSingleNodeExec
 * puts it into a list and posts a UI task. TakeStop then looks at the present flags, and either
 * lets the element go on or hands the node to NodePending, which queues and shows it. Waiting
 * nodes are fired later by commands such as Continue.
 */
#include "debugger/VIDebugger.h"

#include <algorithm>
#include <map>

#include "debugger/Above.h"
#include "debugger/DebuggerEvents.h"
#include "debugger/DebuggerMethods.h"
#include "execsys/DataSpace.h"
#include "execsys/Debuggee.h"
#include "mgcore/DebugStream.h"
#include "mgcore/Lasting.h"
#include "mgcore/QXExcept.h"
#include "vi/VI.h"
#include "windows/UITasks.h"

namespace {

// The mutex protects only the map, not the debuggers in it. Shared pointers let a debugger that
// was found live on after its entry is gone.
struct AllDebuggers {
    std::mutex mutex;
    std::map<const VirtualInstrument*, std::shared_ptr<VIDebugger>> of;
};
AllDebuggers& All() {
    static Lasting<AllDebuggers> all;
    return *all;
}

}  // namespace

std::shared_ptr<VIDebugger> FindVIDebugger(const VirtualInstrument* vi) {
    AllDebuggers& all = All();
    const std::lock_guard hold(all.mutex);
    const auto found = all.of.find(vi);
    return found == all.of.end() ? nullptr : found->second;
}
// Doesn't create a debugger: a VI without one counts as not standing still.
bool StandsStill(const VirtualInstrument& vi) {
    const std::shared_ptr<VIDebugger> debugger = FindVIDebugger(&vi);
    return debugger && debugger->StandsStill();
}
std::shared_ptr<VIDebugger> GetVIDebugger(VirtualInstrument* vi) {
    if (!vi || !IsStandardLikeVI(vi->GetKind())) return nullptr;
    if (std::shared_ptr<VIDebugger> its = FindVIDebugger(vi)) return its;
    std::shared_ptr<VIDebugger> made;  // deleted again if another thread was faster
    const MgErr err = TryMgErr([&] {
        made = std::make_shared<VIDebugger>(vi, ContextOfVI(vi), true);
        // Done before the debugger enters the table, so other threads don't find it without the
        // count of its program's nodes.
        if (const DSHeader* const program = ProgramOf(vi)) made->state.SetNodeCount(program->nHiliteTableEntries);
        AllDebuggers& all = All();
        const std::lock_guard hold(all.mutex);
        // try_emplace keeps an existing entry, so threads that arrive together all get the
        // debugger that came first.
        made = all.of.try_emplace(vi, made).first->second;
    });
    if (err) DbgMsg(kDWarn) << "Failed to create DebuggerState";
    return err ? nullptr : made;
}
void ForgetVIDebugger(const VirtualInstrument* vi) {
    std::shared_ptr<VIDebugger> gone;  // destroyed after the lock is released
    AllDebuggers& all = All();
    const std::lock_guard hold(all.mutex);
    const auto found = all.of.find(vi);
    if (found == all.of.end()) return;
    gone = std::move(found->second);
    all.of.erase(found);
    // Others may still hold the debugger, so its state has to learn that the VI is going away.
    // Methods here that need the VI therefore test state.VI() for null.
    gone->state.ForgetVI();
}
VirtualInstrument* FindDebuggedVI(uint32_t id, uint64_t context) {
    const RemoteObj* const object = id ? FindRemoteObj(id, context) : nullptr;
    // The kind is compared first because the cast itself checks nothing, and an id may belong to
    // another kind of object.
    return object && object->IsKind(DebuggerState::kKind) ? static_cast<const DebuggerState*>(object)->VI() : nullptr;
}

VIDebugger::VIDebugger(VirtualInstrument* vi, uint64_t domain, bool isServer, const VIDebugger* pattern)
    : state(*this, vi, domain, isServer, pattern ? &pattern->state : nullptr) {}

// Works only on a debugger that a shared_ptr owns, since shared_from_this throws otherwise. The
// extra reference keeps the debugger alive until the method is done, even if its effects remove
// the entry from the table.
void VIDebugger::Send(const RMethod& method) {
    const auto held = shared_from_this();
    if (state.CountObservers() <= 1) return method.Execute(state);
    state.transactions.AddMethod(method);
    state.transactions.EndTransaction();
}

void VIDebugger::ChangeNodeFlag(int32_t node, uint8_t flags, bool set) {
    const auto held = shared_from_this();
    Send(NumbersMethod(kChangeUserBreakPoints, static_cast<uint32_t>(node), flags, set));
    VirtualInstrument* const vi = state.VI();
    // Only the probe bits are passed on to the clones; breakpoints and the other flags stay with
    // this VI. If flags is kNodeStops | kNodeProbe8, the clones get just kNodeProbe8.
    const auto probes = static_cast<uint8_t>(flags & (kNodeProbe8 | kNodeProbe16));
    if (!probes || !vi || !vi->HasClones()) return;
    for (VirtualInstrument* clone = vi->NextClone(); clone; clone = clone->NextClone())
        if (const std::shared_ptr<VIDebugger> its = GetVIDebugger(clone)) its->ChangeNodeFlag(node, probes, set);
}
int32_t VIDebugger::RemoveAllProbes() {
    // Counted before the flags are cleared, since nothing would be left to count afterwards. Only
    // this VI's program is counted, though the change also reaches the clones.
    const int32_t count = Debuggee::CountProbe16Nodes(ProgramOf(state.VI()));
    ChangeNodeFlag(-1, kNodeProbe8 | kNodeProbe16, false);
    return count;
}
void VIDebugger::SetOpenFPWhenSteppedIn(int32_t subVINode, bool isHierarchic) {
    Send(NumbersMethod(::kSetOpenFPWhenSteppedIn, static_cast<uint32_t>(subVINode), isHierarchic));
}
void VIDebugger::SetTmpBreakPtAtCallerNIdx() {
    Send(NumbersMethod(::kSetTmpBreakPtAtCallerNIdx));
}

void VIDebugger::SetSingleStep(bool on) {
    const auto held = shared_from_this();
    // Declared after "held" and therefore destroyed before it, so the state still exists when the
    // bracket ends. The other methods with a bracket keep this order, too.
    const TxBracket together(state.transactions, kVIUpdateSStepMaskRTxID);
    Send(NumbersMethod(kChangeDebugState, DbgState_Stepping, on));
    ChangeNodeFlag(-1, kNodeStops, on);
}
// Pausing includes stepping, and Resume takes back both. SetSingleStep opens its own bracket
// inside this one.
void VIDebugger::Pause() {
    const auto held = shared_from_this();
    const TxBracket together(state.transactions, kSetVIPausedRTxID);
    Send(NumbersMethod(kChangeDebugState, DbgState_Paused, true));
    SetSingleStep(true);
}
void VIDebugger::Resume() {
    const auto held = shared_from_this();
    const TxBracket together(state.transactions, kSetVIUnPausedRTxID);
    Send(NumbersMethod(kChangeDebugState, DbgState_Paused, false));
    SetSingleStep(false);
}
void VIDebugger::Continue() {
    const auto held = shared_from_this();
    const TxBracket together(state.transactions, kSetVIOnRTxID);
    // Has to be read before Resume, which turns stepping off.
    const bool wasStepping = IsStepping();
    Resume();
    // Without stepping, there is nothing more to announce or to fire.
    if (!wasStepping) return;
    BroadcastNotification(DebuggerEvent(IsHiliting() ? kStartHiliting : kRemoveHiliteVI, state.VI()));
    FireAllPending();
}
void VIDebugger::StartHilitingMode() {
    Send(NumbersMethod(kChangeDebugState, DbgState_Hiliting, true));
}
void VIDebugger::EndHiliting() {
    if (!IsHiliting()) return;
    const auto held = shared_from_this();
    Send(NumbersMethod(kChangeDebugState, DbgState_Hiliting, false));
    ChangeNodeFlag(-1, kNodeIsShown, false);
    // While the VI is being stepped, its waiting nodes must go on waiting, so they are fired only
    // if showing the execution was the last reason to hold them.
    if (IsStepping()) return;
    BroadcastNotification(DebuggerEvent(kHiliteOff, state.VI()));
    FireAllPending();
}
void VIDebugger::RunHasEnded() {
    const auto held = shared_from_this();
    // Comes before the queue is cleared, because firing takes the waiting nodes from that queue.
    if (StandsStill()) Continue();
    state.ClearPendingQueue();
}

void VIDebugger::FirePending(int32_t stepIdx) {
    const auto held = shared_from_this();
    Send(FireMethod(state.CollectPendingQEIndexes(stepIdx)));
    // -1 stands for all waiting nodes, and only then is the last one announced.
    if (stepIdx == -1) BroadcastNotification(DebuggerEvent(kLastPendingNodeFired, state.VI()));
}
void VIDebugger::FireNode(const PendingNode& node) {
    Send(FireMethod({static_cast<int32_t>(node.words.qeIndex)}));
}

// Puts the stop into the list before the task is posted, since the task may run at once and looks
// there. After an error the node isn't in the list, so no task will deal with it.
MgErr VIDebugger::PostSingleNodeExec(PendingNodeRef node, bool stops, bool pauses) {
    const MgErr err = TryMgErr([&] {
        const std::lock_guard hold(m_mutex);
        m_stops.push_back({node, stops, pauses});
    });
    if (err) return err;
    if (!PostUITask(TakeStop, state.VI())) return kErrNone;
    DbgMsg(kDWarn) << "StronglyOrderedUIThreadEventQueue::EventQueue::M_Queue is NULL";
    const std::lock_guard hold(m_mutex);
    // Searches for this very record, since other threads may have added stops behind it meanwhile.
    std::erase_if(m_stops, [&](const Stop& stop) { return stop.node == node; });
    return kErrNoMemory;
}
// Each task takes one stop, the oldest. The debugger is looked up again, since it may have been
// forgotten after the posting. The lock ends before the stop is handled, so that others can post
// meanwhile.
void VIDebugger::TakeStop(VirtualInstrument* vi, uint64_t, uint64_t) {
    const std::shared_ptr<VIDebugger> debugger = FindVIDebugger(vi);
    if (!debugger) return;
    Stop stop;
    {
        const std::lock_guard hold(debugger->m_mutex);
        if (debugger->m_stops.empty()) return;
        stop = std::move(debugger->m_stops.front());
        debugger->m_stops.erase(debugger->m_stops.begin());
    }
    // The element may run again after an abort.
    DSHeader* const program = ProgramOf(vi);
    QE* const element = program ? QEFromIdx(program, stop.node->words.qeIndex) : nullptr;
    if (!element || NodeCheckOf(element) != kIsParked) return;
    // Breakpoints may have been removed meanwhile. Then the element must not wait, since nobody would let it go on.
    PendingNode& node = *stop.node;
    const uint8_t now = Debuggee::GetNodeByte(program, static_cast<int32_t>(node.words.firstIdx), NodeByte::kFlags);
    // Without this bit NodePending neither sends probe values nor starts the display for the node.
    if (!(now & kNodeIsShown)) node.ClearReportBit();
    // A pause holds in any case, while a breakpoint must still be set. If it was removed and the
    // node is no longer shown either, both conditions below fail and the element goes on.
    stop.stops = stop.pauses || (stop.stops && now & kNodeStops);
    if (stop.stops || node.words.debugFlags & kNodeReport)
        debugger->NodePending(stop.node, stop.stops, stop.pauses);
    else
        Debuggee::LetGoOn(element);
}
// The task gets the VI and the node's number, not the debugger, which may be gone when the task
// runs.
MgErr VIDebugger::PostSingleNodeExecComplete(uint32_t node) {
    return PostUITask(
        [](VirtualInstrument* vi, uint64_t its, uint64_t) {
            if (const std::shared_ptr<VIDebugger> debugger = FindVIDebugger(vi))
                debugger->SingleNodeExecComplete(static_cast<uint32_t>(its));
        },
        state.VI(), node);
}

void VIDebugger::NodePending(const PendingNodeRef& node, bool stops, bool pauses) {
    constexpr uint32_t kShowsObject = kNodeProbe8 | kNodeIsPaused;
    const auto held = shared_from_this();
    const TxBracket together(state.transactions, kExecDebugEventRTxID);
    const PendingNode::Words& words = node->words;
    if (words.debugFlags & kNodeReport && state.VI())
        SendAutoProbeValues(*state.VI(), int32_t(words.nodeCode), int32_t(words.nodeId));
    // The node is queued first, so that it is already among the waiting ones when the messages
    // about stopping and showing arrive.
    Send(EnQPendingNodeMethod(node));
    if (stops) {
        if (pauses)
            Pause();
        else
            SetSingleStep(true);
        if (words.debugFlags & kShowsObject) Send(NumbersMethod(::kShowBreakNodeIdx, words.reportedEnd));
        // May follow the message above for the same node; this one also carries the mode bits.
        if (words.modeBits) Send(NumbersMethod(::kShowBreakNodeIdx, words.reportedEnd, words.modeBits));
    }
    if (words.debugFlags & kNodeReport) Send(NumbersMethod(kStartHilitingMethod, words.nodeIdx, words.firstIdx));
}
void VIDebugger::SingleNodeExecComplete(uint32_t node) {
    BroadcastNotification(DebuggerEvent(kSingleNodeExecComplete, state.VI(), node));
}
void VIDebugger::SubVICall(bool isActive, uint32_t node, uint32_t calleeId) {
    Send(NumbersMethod(kSubVICallMethod, isActive, node, calleeId));
}

void VIDebugger::SetServerRef(uint32_t ref) {
    // A different reference causes just a warning and is still taken over. 0 clears the old one
    // without a warning.
    if (ref && state.ServerRef() && ref != state.ServerRef()) DbgMsg(kDWarn) << "ServerRef Mismatch";
    state.SetServerRef(ref);
}
