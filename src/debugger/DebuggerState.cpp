/*
 * Holds what the debugger knows about one VI: its debug flags, a byte of flags for each node, the
 * queue of pending nodes and the subVI call in progress. The methods of DebuggerMethods.cpp change
 * it, on the server and on mirrors, but only the server starts queued elements or lets them go on.
 * m_mutex guards these data. Methods change or copy them under the lock and release it before they
 * call the program, look up other VIs or broadcast, so that such a call can come back to this
 * object.
 */
#include "debugger/DebuggerState.h"

#include <algorithm>

#include "debugger/DebuggerEvents.h"
#include "debugger/VIDebugger.h"
#include "execsys/DataSpace.h"
#include "execsys/Debuggee.h"
#include "mgcore/BinData.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "vi/VI.h"

// Flatten writes the node bytes as they are, so both ends of a connection must agree on these
// bits.
static_assert((kNodeProbe8 | kNodeProbe16) == 24);

// A pattern passes on its flags and node flags, but neither its queue nor its current call.
DebuggerState::DebuggerState(VIDebugger& owner, VirtualInstrument* vi, uint64_t domain, bool isServer,
                             const DebuggerState* pattern)
    : RemoteObj(domain, isServer), transactions(this, domain, ServerRef()), m_owner(owner), m_vi(vi) {
    if (!pattern) return;
    const std::lock_guard hold(pattern->m_mutex);
    m_flags = pattern->m_flags;
    m_nodes = pattern->m_nodes;
}

// Gives the caller a share in the VIDebugger. A shared_ptr must already own it, or
// shared_from_this throws.
std::shared_ptr<const void> DebuggerState::Hold() const {
    return m_owner.shared_from_this();
}
void DebuggerState::SetServerRef(uint32_t ref) {
    RemoteObj::SetServerRef(ref);
    transactions.SetServerRef(ref);
    // A mirror that loses its server can't learn any more when its nodes are fired, so it forgets
    // them.
    if (!ref && !IsServer()) ClearPendingQueue();
}
void DebuggerState::CommitTransaction(const RTransaction& transaction) {
    if (transaction.serverRef)
        transaction.Deliver();
    else
        NotifyObservers(transaction);
}
void DebuggerState::ForgetVI() {
    m_vi = nullptr;
}
// Null after ForgetVI, and while the VI has no data space.
DSHeader* DebuggerState::Program() const {
    DataSpace* const space = m_vi ? m_vi->Execution().DataBlock() : nullptr;
    return space ? space->Header() : nullptr;
}

uint32_t DebuggerState::GetDebugState() const {
    const std::lock_guard hold(m_mutex);
    return m_flags;
}
// The caller must hold m_mutex. Element 0 stands for no node, so a table of 4 elements describes
// nodes 1 to 3. Other indexes, negative ones too, answer 0.
uint8_t DebuggerState::FlagsOfLocked(int32_t node) const {
    return node > 0 && static_cast<size_t>(node) < m_nodes.size() ? m_nodes[static_cast<size_t>(node)] : uint8_t{0};
}
uint8_t DebuggerState::NodeFlagsOf(int32_t node) const {
    const std::lock_guard hold(m_mutex);
    return FlagsOfLocked(node);
}
bool DebuggerState::HasProbe8(int32_t node) const {
    return NodeFlagsOf(node) & kNodeProbe8;
}
bool DebuggerState::HasProbe16(int32_t node) const {
    return NodeFlagsOf(node) & kNodeProbe16;
}
bool DebuggerState::HasProbeMark(int32_t node) const {
    return NodeFlagsOf(node) & kProbeMarks;
}
bool DebuggerState::IsStopNode(int32_t node) const {
    return NodeFlagsOf(node) & kNodeStops;
}
bool DebuggerState::AnyProbeMark() const {
    const std::lock_guard hold(m_mutex);
    // The test of the size keeps begin() + 1 valid when the table is empty.
    return m_nodes.size() > 1 &&
           std::any_of(m_nodes.begin() + 1, m_nodes.end(), [](uint8_t flags) { return flags & kProbeMarks; });
}
// The count includes the unused element 0, and a negative count empties the table. The flags are
// cleared even if the count stays the same, and so is the current call, because it holds a node
// index.
MgErr DebuggerState::SetNodeCount(int32_t count) {
    const std::lock_guard hold(m_mutex);
    m_call = {};
    return TryMgErr([&] { m_nodes.assign(static_cast<size_t>(std::max(count, 0)), 0); });
}

std::vector<PendingNodeRef> DebuggerState::Pending() const {
    const std::lock_guard hold(m_mutex);
    return m_pending;
}
PendingNodeRef DebuggerState::FirstPending() const {
    const std::lock_guard hold(m_mutex);
    return m_pending.empty() ? PendingNodeRef() : m_pending.front();
}

static bool IsHilited(const PendingNodeRef& pending, int32_t node) {
    return pending->words.debugFlags & kNodeReport && static_cast<int32_t>(pending->words.nodeIdx) == node;
}
bool DebuggerState::IsHilitePending(int32_t node) const {
    const std::lock_guard hold(m_mutex);
    return std::any_of(m_pending.begin(), m_pending.end(),
                       [node](const PendingNodeRef& its) { return IsHilited(its, node); });
}
// Searches from the end of the queue and clears the report bit of the node it finds, which stays
// in the queue. If two entries show node 5, the first call answers the later one, the next call
// the earlier one, and a third call nothing.
PendingNodeRef DebuggerState::TakeHilitePending(int32_t node) {
    const std::lock_guard hold(m_mutex);
    const auto found = std::find_if(m_pending.rbegin(), m_pending.rend(),
                                    [node](const PendingNodeRef& its) { return IsHilited(its, node); });
    if (found == m_pending.rend()) return {};
    (*found)->ClearReportBit();
    return *found;
}
void DebuggerState::ClearHilitePending() {
    const std::lock_guard hold(m_mutex);
    for (const PendingNodeRef& node : m_pending) node->ClearReportBit();
}
// Only the first queued entry that shows this node decides, even if later ones show it too.
bool DebuggerState::IsNodeAtOwnIndex(int32_t node) const {
    const std::lock_guard hold(m_mutex);
    const auto found = std::find_if(m_pending.begin(), m_pending.end(), [node](const PendingNodeRef& its) {
        return static_cast<int32_t>(its->words.nodeIdx) == node;
    });
    return found != m_pending.end() && static_cast<int32_t>((*found)->words.firstIdx) == node;
}
// A step index of -1 collects the whole queue. Any other collects at most one element: if the
// entries end at 7, 9 and 9, then 9 answers just the second.
std::vector<int32_t> DebuggerState::CollectPendingQEIndexes(int32_t stepIdx) const {
    std::vector<int32_t> found;
    const std::lock_guard hold(m_mutex);
    for (const PendingNodeRef& node : m_pending) {
        if (stepIdx != -1 && static_cast<int32_t>(node->words.rangeEnd) != stepIdx) continue;
        found.push_back(static_cast<int32_t>(node->words.qeIndex));
        if (stepIdx != -1) break;
    }
    return found;
}
// A record can start at one node and be shown at another, so the flags of both are combined.
uint8_t DebuggerState::FlagsAt(const PendingNode& node) const {
    const auto first = static_cast<int32_t>(node.words.firstIdx), shown = static_cast<int32_t>(node.words.nodeIdx);
    const std::lock_guard hold(m_mutex);
    return FlagsOfLocked(first) | FlagsOfLocked(shown);
}
void DebuggerState::ClearPendingQueue() {
    std::vector<PendingNodeRef> all;
    {
        const std::lock_guard hold(m_mutex);
        // Swapping empties the queue at once, so the elements can be let go on without the lock,
        // and nobody else can fire them from this queue.
        all.swap(m_pending);
    }
    // A mirror gets a null program here and merely forgets its entries.
    DSHeader* const program = IsServer() ? Program() : nullptr;
    for (const PendingNodeRef& node : all)
        if (QE* const element = program ? QEFromIdx(program, node->words.qeIndex) : nullptr) Debuggee::LetGoOn(element);
}

// *node is written only if a caller is found; otherwise it keeps its former value.
VirtualInstrument* DebuggerState::GetCallerOfFirstPending(int32_t* node) const {
    const PendingNodeRef first = FirstPending();
    VirtualInstrument* const caller = first ? FindDebuggedVI(first->words.callerId, Domain()) : nullptr;
    if (caller) *node = static_cast<int32_t>(first->words.callerNodeIdx);
    return caller;
}
// The chain keeps its length: a caller that can't be found gives an entry with a null VI.
std::vector<DebuggerState::Call> DebuggerState::GetCallChainOfFirstPending() const {
    std::vector<Call> calls;
    if (const PendingNodeRef first = FirstPending())
        for (const auto& [id, node] : first->callChain)
            calls.push_back({FindDebuggedVI(id, Domain()), static_cast<int32_t>(node)});
    return calls;
}
VirtualInstrument* DebuggerState::GetSubVICallInfo(int32_t* node) const {
    uint32_t its, calleeId;
    {
        const std::lock_guard hold(m_mutex);
        its = m_call.node;
        calleeId = m_call.calleeId;
    }
    // A node or callee of 0 means that no call is in progress, which is how SubVICall records the
    // end of one.
    VirtualInstrument* const callee = its && calleeId ? FindDebuggedVI(calleeId, Domain()) : nullptr;
    if (callee) *node = static_cast<int32_t>(its);
    return callee;
}

// A node of -1 means all nodes, but element 0 is never touched. The table here keeps only some of
// the flags, whereas the program gets them all. Clearing 8 in a byte of 24 leaves 16.
void DebuggerState::ChangeUserBreakPoints(int32_t node, uint8_t flags, bool set) {
    constexpr int32_t kAll = -1;
    constexpr uint8_t kKept = kNodeStops | kNodeIsShown | kProbeMarks;  // only the program has the other flags
    const auto mask = static_cast<uint8_t>(flags & kKept);
    {
        const std::lock_guard hold(m_mutex);
        for (size_t i = 1; i < m_nodes.size(); i++)
            if (node == kAll || i == static_cast<size_t>(node))
                m_nodes[i] = static_cast<uint8_t>(set ? m_nodes[i] | mask : m_nodes[i] & ~mask);
    }
    if (DSHeader* const program = Program()) Debuggee::ChangeHiliteEntry(program, node, flags, set);
}

// The notification is sent only when the paused flag really changes, so pausing twice reports one
// pause.
void DebuggerState::ChangeDebugState(uint32_t flags, bool set) {
    uint32_t old, now;
    {
        const std::lock_guard hold(m_mutex);
        old = m_flags;
        now = m_flags = set ? old | flags : old & ~flags;
    }
    // The report bits are still needed for stepping, so turning off hiliting clears them only when
    // stepping is off as well.
    if (!set && flags & DbgState_Hiliting && !(now & DbgState_Stepping)) ClearHilitePending();
    if ((old ^ now) & DbgState_Paused)
        BroadcastNotification(DebuggerEvent(now & DbgState_Paused ? kVIPaused : kVIUnpaused, m_vi));
}
// Unlike ChangeDebugState, this neither notifies anyone nor clears report bits.
void DebuggerState::SetFlagsQuietly(uint32_t flags, bool set) {
    const std::lock_guard hold(m_mutex);
    m_flags = set ? m_flags | flags : m_flags & ~flags;
}

// Each index is looked up and erased under its own short lock, and the server starts the element
// after that. An index that isn't queued is logged and not started.
void DebuggerState::Fire(std::span<const int32_t> qeIndexes) {
    for (const int32_t index : qeIndexes) {
        bool isThere;
        {
            const std::lock_guard hold(m_mutex);
            const auto found = std::find_if(m_pending.begin(), m_pending.end(), [index](const PendingNodeRef& its) {
                return static_cast<int32_t>(its->words.qeIndex) == index;
            });
            isThere = found != m_pending.end();
            if (isThere) m_pending.erase(found);
        }
        if (!isThere)
            DbgMsg(kDPrintf) << "DebuggerState::Fire : Can not find qeIndex to fire" << index;
        else if (IsServer())
            Debuggee::Start(Program(), static_cast<uint32_t>(index));
    }
}

// The first node with probe marks goes to the front, where FirstPending finds it; other nodes go
// to the end. If A and B have no marks but C and D have, the order of arrival A, B, C, D gives the
// queue C, A, B, D. A duplicate is queued too, after which a warning is logged.
void DebuggerState::EnQPendingNode(const PendingNodeRef& node) {
    const auto hasProbes = [](const PendingNodeRef& its) { return its->words.debugFlags & kProbeMarks; };
    bool isDouble;
    {
        const std::lock_guard hold(m_mutex);
        isDouble = std::any_of(m_pending.begin(), m_pending.end(),
                               [&](const PendingNodeRef& its) { return its->words.qeIndex == node->words.qeIndex; });
        const bool isFirst = hasProbes(node) && std::none_of(m_pending.begin(), m_pending.end(), hasProbes);
        m_pending.insert(isFirst ? m_pending.begin() : m_pending.end(), node);
    }
    if (isDouble) DbgMsg(kDWarn) << "duplicate qeIndex in Pending Queue";
}

void DebuggerState::ShowBreakNodeIdx(uint32_t object, bool isNode) {
    BroadcastNotification(DebuggerEvent(kShowBreakObj, m_vi, object, isNode));
}
// A method that came from another machine passes -1 as lastNode, since the previous node isn't
// sent.
void DebuggerState::StartHiliting(int32_t lastNode, int32_t node) {
    BroadcastNotification(
        DebuggerEvent(kStartHiliting, m_vi, static_cast<uint32_t>(lastNode), static_cast<uint32_t>(node)));
}
void DebuggerState::SetTmpBreakPtAtCallerNIdx() {
    // Has a value only if a caller is found, and is read only in that case.
    int32_t node;
    VirtualInstrument* const caller = GetCallerOfFirstPending(&node);
    DataSpace* const space = caller && caller->GetKind() != kPxCallerVI ? caller->Execution().DataBlock() : nullptr;
    // The flag goes straight into the caller's program. The node table of the caller's own
    // DebuggerState doesn't show it.
    if (space) Debuggee::ChangeHiliteEntry(space->Header(), node, kNodeStopsOnce, true);
}
void DebuggerState::SubVICall(bool isActive, uint32_t node, uint32_t calleeId) {
    {
        const std::lock_guard hold(m_mutex);
        m_call = {isActive ? node : 0, isActive ? calleeId : 0};
    }
    BroadcastNotification(DebuggerEvent(::kSubVICall, m_vi, isActive, node, calleeId));
}
void DebuggerState::SetOpenFPWhenSteppedIn(int32_t node, bool isHierarchic) {
    if (DSHeader* const program = Program()) Debuggee::SetOpenFPWhenSteppedIn(program, node, isHierarchic);
}

// Runs Flatten on a buffer that only counts, so the size follows the format by itself. It holds
// only as long as the state doesn't change, because the lock is released between this call and the
// real Flatten.
size_t DebuggerState::FlattenedSize() const {
    PreflightOutputBuf counts;
    BinDataWriter out(&counts, GetSwappingEndianizer());
    Flatten(out);
    return counts.Count();
}
// Unflatten reads the same order, so change both together. The current subVI call isn't written.
void DebuggerState::Flatten(BinDataWriter& out) const {
    const std::lock_guard hold(m_mutex);
    out.Write(m_flags);
    out.Write(static_cast<int32_t>(m_nodes.size()));
    out.WriteBytes(m_nodes.data(), m_nodes.size());
    out.Write(static_cast<int32_t>(m_pending.size()));
    for (const PendingNodeRef& node : m_pending) WritePendingNode(out, *node);
}

// True when a flag has changed.
bool DebuggerState::TakeNodesLocked(std::span<const uint8_t> nodes, bool merge) {
    // An empty table means that the sender has nothing to say about nodes, so the present flags
    // stay.
    if (nodes.empty() || std::equal(nodes.begin(), nodes.end(), m_nodes.begin(), m_nodes.end())) return false;
    if (!m_nodes.empty() && nodes.size() != m_nodes.size()) {
        DbgMsg(kDWarn) << "There is mismatch of number of nodes";
        // With different counts the indexes can't be matched, so this table keeps its size and
        // loses all its flags.
        std::fill(m_nodes.begin(), m_nodes.end(), 0);
    } else if (merge && !m_nodes.empty()) {
        // Merging only adds probe marks. Breakpoints of the other side aren't taken over, and no
        // mark is removed.
        for (size_t i = 1; i < nodes.size(); i++) m_nodes[i] |= nodes[i] & kProbeMarks;
    } else {
        m_nodes.assign(nodes.begin(), nodes.end());
    }
    return true;
}

// Answers the number of bytes used, or 0 for malformed data. Everything is parsed before the state
// is touched, so a failure leaves it as it was.
size_t DebuggerState::Unflatten(const uint8_t* bytes, size_t size, bool merge, bool* changed) {
    constexpr size_t kLeastPendingNode = 60;
    *changed = false;
    MemInputBuf buffer(bytes, size);
    BinDataReader in(&buffer, GetSwappingEndianizer());
    const auto flags = in.Read<uint32_t>();
    const int32_t nodeCount = std::max(in.Read<int32_t>(), 0);
    const uint8_t* const nodes = in.GetBytes(static_cast<size_t>(nodeCount));
    const int32_t pendingCount = std::max(in.Read<int32_t>(), 0);
    // Limits the count by the size of the smallest record before the loop starts: 200 bytes can
    // hold at most 3 records.
    if (in.Status() || static_cast<size_t>(pendingCount) > buffer.BytesLeft() / kLeastPendingNode) return 0;
    // The new records wait in this list while the debug flags are applied, so that
    // ClearHilitePending can't clear their report bits.
    std::vector<PendingNodeRef> pending;
    for (int32_t i = 0; i < pendingCount; i++) {
        PendingNodeRef node = ReadPendingNode(in);
        if (!node) return 0;
        pending.push_back(std::move(node));
    }

    for (const uint32_t one : {DbgState_Hiliting, DbgState_Stepping, DbgState_Paused})
        if ((GetDebugState() ^ flags) & one) ChangeDebugState(one, flags & one);
    std::vector<uint8_t> all;
    size_t old;
    {
        const std::lock_guard hold(m_mutex);
        *changed = TakeNodesLocked({nodes, static_cast<size_t>(nodeCount)}, merge);
        all = m_nodes;
        old = m_pending.size();
    }
    if (DSHeader* const program = *changed ? Program() : nullptr) Debuggee::SetHiliteTable(program, all);
    if (old) {
        DbgMsg(kDWarn) << "PendingNode List is not empty = " << old << " count";
        // On the server this lets the old elements go on; replacing the list alone would leave
        // them waiting.
        ClearPendingQueue();
    }
    const std::lock_guard hold(m_mutex);
    m_pending = std::move(pending);
    return buffer.Position();
}

// Takes over the probe flags of another state with the same number of nodes. False means that the
// counts differ or that no probe flag does.
bool DebuggerState::MergeNodeFlags(const DebuggerState& other, bool replace, NodeReport report) {
    std::vector<uint8_t> its;
    {
        // The other state's flags are copied first, so that the two locks are never held together.
        // Otherwise two states that merge from each other could deadlock.
        const std::lock_guard hold(other.m_mutex);
        its = other.m_nodes;
    }
    struct Change {
        int32_t node;
        uint8_t flag;
        bool set;
    };
    std::vector<Change> changes;
    std::vector<uint8_t> all;
    {
        const std::lock_guard hold(m_mutex);
        if (its.size() != m_nodes.size()) {
            DbgMsg(kDWarn) << "m_nNodes != rhs->m_nNodes";
            return false;
        }
        for (size_t i = 1; i < its.size(); i++)
            for (const uint8_t flag : {kNodeProbe16, kNodeProbe8})
                if ((its[i] ^ m_nodes[i]) & flag) changes.push_back({int32_t(i), flag, (its[i] & flag) != 0});
        if (changes.empty()) return false;
        // Without a report the whole bytes are replaced, including flags that aren't probes. With
        // one, only the probe flags change.
        if (!report && replace) m_nodes = its;
        // Flags that the other state lacks are removed only when replacing. If a node has 8 here
        // and 16 there, it ends with 16 when replacing and with 24 otherwise.
        for (const auto& [node, flag, set] : changes) {
            uint8_t& flags = m_nodes[static_cast<size_t>(node)];
            if (set)
                flags |= flag;
            else if (replace)
                flags &= static_cast<uint8_t>(~flag);
        }
        all = m_nodes;
        m_call = {};
    }
    // Reports just the changes that were applied, after the lock is released.
    for (const auto& [node, flag, set] : changes)
        if (report && (set || replace)) report(m_vi, node, set, flag == kNodeProbe16);
    if (DSHeader* const program = Program()) Debuggee::SetHiliteTable(program, all);
    return true;
}
