// A node's record, 8 bytes: 0 state | 1 reached | 4 probes | 5 flags | 6 reports
#include "execsys/Debuggee.h"

#include <algorithm>
#include <mutex>
#include <vector>

#include "debugger/VIDebugger.h"
#include "execsys/CodeProcs.h"
#include "execsys/DataSpace.h"
#include "execsys/EContext.h"
#include "execsys/Parameters.h"
#include "execsys/VIRuns.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ThMutex.h"
#include "typedesc/DSTM.h"
#include "vi/VI.h"
#include "windows/UITasks.h"

namespace {

// Holds the records of one program instance's nodes. NeedTable makes it and publishes it in
// DSHeader::hiliteTable, and DisposeNodes takes it out and deletes it. Compiled code reaches the
// same bytes through the RecordsCell, so the handle's block must stay where it is while the table
// is published.
class NodeTable {
public:
    // The values of NodeByte are offsets into a record, so they must stay below this size.
    static constexpr size_t kRecordSize = 8;
    // Null when memory runs out, or when the compiler's description is damaged.
    static NodeTable* Make(DSHeader* program);
    ~NodeTable() { DSDisposeHandle(m_handle); }
    NodeTable(const NodeTable&) = delete;
    NodeTable& operator=(const NodeTable&) = delete;

    // Checks no range: callers pass nodes that HasNode accepts, and InitNodes has checked the
    // positions against the number of records. Without positions, the flags of node 3 are at 8 * 3
    // + 5 = 29; if m_positions[3] is 1, they are at 8 * 1 + 5 = 13.
    uint8_t& At(int32_t node, NodeByte which) const {
        const uint32_t record = m_positions.empty() ? uint32_t(node) : m_positions[size_t(node)];
        return (*m_handle)[kRecordSize * record + size_t(which)];
    }
    UHandle Records() const { return m_handle; }

private:
    NodeTable() = default;
    UHandle m_handle = nullptr;
    // The index of each node's record; empty: the records are in the order of the nodes.
    std::vector<uint32_t> m_positions;
};

// Words of the compiler's description of the code, see CodeProcs.cpp.
enum CodeInfoWord : uint32_t {
    // Each value is an index into the array that GetDSCodeInfo answers. The words with Item in
    // their names hold an index in the type map, the others a count or a yes or no.
    kNodes = 0,
    kHasProbes = 4,
    kProbesItem = 5,
    kRecords = 30,
    kRecordsItem = 31,  // a cell for the handle and the address of the records
    kFirstNodes = 42,   // the nodes with which a run begins
    kFirstNodesItem = 44,
    kPositionsItem = 45,
};
// 0x64: the marks that CheckNode takes away when the program comes to a node that it reports as a
// stop. Breakpoints and the marks of probes aren't among them, so they work again at the next
// pass.
constexpr uint8_t kOnceFlags = kNodeStopsOnce | kNodeIsPaused | kNodeIsEntered;
constexpr uint8_t kPauseFlags = kNodeStops | kNodeIsShown;
// Bits of CallSite::flags. SetOpenFPWhenSteppedIn sets the first three before a call, and StepInto
// sets the last one.
constexpr uint32_t kSiteStepsInto = 1 << 23, kSiteIsOpenedWith = 1 << 19, kSiteIsModal = 1 << 24,
                   kSiteIsStepped = 1 << 21;

std::mutex gTables;  // held while a table is made or disposed of

// Relaxed is enough, because a mark stands for itself and no other data is read on the strength of
// it. The atomic access is needed since other threads change marks while programs run.
uint8_t Load(const uint8_t& byte) {
    return __atomic_load_n(&byte, __ATOMIC_RELAXED);
}

// The number of entries counts the unused entry 0: with 5 entries, the nodes are 1 to 4.
bool HasNode(const DSHeader* program, int32_t node) {
    return program && node >= 1 && node < program->nHiliteTableEntries;
}
std::atomic_ref<void*> TableIn(const DSHeader* program) {
    return std::atomic_ref(const_cast<DSHeader*>(program)->hiliteTable);
}
// Acquire goes with the release store in NeedTable: a thread that sees the table also sees its
// handle and positions filled in.
NodeTable* TableOf(const DSHeader* program) {
    return program ? static_cast<NodeTable*>(TableIn(program).load(std::memory_order_acquire)) : nullptr;
}
// A missing table reads like a table full of zeros, so callers needn't ask first whether there is
// one.
uint8_t Ask(const DSHeader* program, int32_t node, NodeByte which) {
    const NodeTable* const table = TableOf(program);
    return table && HasNode(program, node) ? Load(table->At(node, which)) : uint8_t{0};
}

// The contents of a cell in the data space, through which compiled code finds the records.
struct RecordsCell {
    UHandle handle;
    uint8_t* records;
};
// Null when the description gives the cell no place, or places it in the shared block: the records
// belong to one instance, so their address can't lie in memory that several instances share.
RecordsCell* CellOf(DSHeader* program) {
    const uint32_t* const info = GetDSCodeInfo(program);
    const uint32_t offset =
        info ? DSItemOffset(program, info[kRecordsItem], sizeof(RecordsCell), alignof(RecordsCell)) : 0;
    return offset && !(info[kRecordsItem] & DSTM::kSecondTable)
               ? reinterpret_cast<RecordsCell*>(reinterpret_cast<uint8_t*>(program) + offset)
               : nullptr;
}
// Empty when the count or the item is 0, or when the item has no fitting place. The size is
// computed in 64 bits, because a count of 0x40000000 times 4 would wrap to 0 in 32 bits and pass
// as a tiny list.
std::span<const uint32_t> Words(const DSHeader* program, uint32_t item, uint32_t count) {
    const uint32_t offset =
        count && item ? DSItemOffset(program, item, count * uint64_t{sizeof(uint32_t)}, alignof(uint32_t)) : 0;
    if (!offset) return {};
    const uint8_t* const block =
        item & DSTM::kSecondTable ? program->viInvariantDataSpacePtr : reinterpret_cast<const uint8_t*>(program);
    return {reinterpret_cast<const uint32_t*>(block + offset), count};
}

// Makes the table at the first mark. The first look takes no lock, so it stays cheap once the
// table exists. Null when the program has no nodes or the table can't be made; callers then drop
// the mark.
NodeTable* NeedTable(DSHeader* program) {
    if (NodeTable* const table = TableOf(program)) return table;
    // Fewer than 2 entries means that there is at most entry 0, which is no node.
    if (!program || program->nHiliteTableEntries < 2) return nullptr;
    const std::lock_guard hold(gTables);
    // Another thread may have made the table while this one waited for the lock; a second one
    // would replace it and lose its marks.
    if (NodeTable* const table = TableOf(program)) return table;
    NodeTable* const table = NodeTable::Make(program);
    if (!table) return nullptr;
    if (RecordsCell* const cell = CellOf(program)) {
        cell->handle = table->Records();
        // The handle goes in first and the address last, with release, so that code which finds
        // the address finds a finished block behind it.
        __atomic_store_n(&cell->records, *table->Records(), __ATOMIC_RELEASE);
    }
    TableIn(program).store(table, std::memory_order_release);
    // An atomic OR, because the same byte also holds kRunsDebugCode, which must survive.
    std::atomic_ref(program->hasHiliteTable).fetch_or(Debuggee::kHasTable);
    return table;
}

// Atomic, so that two threads that change different bits of one byte don't undo each other's work.
// Clearing 0x04 in 0x47 leaves 0x43.
void Change(uint8_t& byte, uint8_t mask, bool set) {
    if (set)
        __atomic_or_fetch(&byte, mask, __ATOMIC_RELAXED);
    else
        __atomic_and_fetch(&byte, uint8_t(~mask), __ATOMIC_RELAXED);
}

// A caller whose owner is the program itself counts as none. This also keeps the walk up the
// callers in CheckNode from circling on one program.
const QE* CallerOf(const DSHeader* program) {  // null when the program runs without a caller
    const ThMutexScope lock(program->entryMutex);
    const QE* const caller = program->caller;
    return caller && caller->owner != program ? caller : nullptr;
}
int32_t NumberOf(const QE& caller) {
    return caller.callSite ? caller.callSite->number : 0;
}

// Follows the tables through cloneLink and ends at null or at an entry without the tag. The first
// table with the number wins.
CallSite* FindCallSite(const DSHeader* program, uint32_t number) {
    for (ParamTable* table = program ? program->paramTable : nullptr; table && table->tag == ParamTable::kTag;
         table = static_cast<ParamTable*>(table->site.cloneLink))
        if (static_cast<uint32_t>(table->site.number) == number) return &table->site;
    return nullptr;
}

// Tells the caller's debugger of a call, or of its end. On the UI thread.
void TellOfCall(VirtualInstrument* caller, uint64_t calleeId, uint64_t numberAndActive) {
    // Looks the debugger up again, as it may have been closed between the posting and this task.
    if (const std::shared_ptr<VIDebugger> debugger = GetVIDebugger(caller))
        debugger->SubVICall(numberAndActive & 1, static_cast<uint32_t>(numberAndActive >> 1),
                            static_cast<uint32_t>(calleeId));
}
// Does nothing unless the called program has a debugger and the caller has a VI. A failed posting
// is only logged: the call itself goes on.
void PostCall(const DSHeader* program, const QE& caller, int32_t number, bool isActive) {
    const std::shared_ptr<VIDebugger> callee = GetVIDebugger(program->vi);
    if (!callee || !caller.owner->vi) return;
    // Packs two values into one task argument: number 5 with an active call gives 11, from which
    // TellOfCall gets back 11 >> 1 = 5 and 11 & 1 = 1. Widening before the shift keeps the
    // number's top bit.
    const uint64_t numberAndActive = uint64_t{static_cast<uint32_t>(number)} << 1 | uint64_t{isActive};
    if (PostUITask(TellOfCall, caller.owner->vi, callee->Id(), numberAndActive))
        DbgMsg(kDWarn) << "A call cannot be told to the debugger";
}

NodeTable* NodeTable::Make(DSHeader* program) {
    const uint32_t* const info = GetDSCodeInfo(program);
    if (!info) return nullptr;
    NodeTable* table = nullptr;
    // Copying the positions can throw; TryMgErr turns that into an error, and the unique_ptr frees
    // the half-made table.
    const MgErr err = TryMgErr([&] {
        std::unique_ptr<NodeTable> made(new NodeTable);
        const auto nodes = static_cast<uint32_t>(program->nHiliteTableEntries);
        const std::span<const uint32_t> positions = Words(program, info[kPositionsItem], nodes);
        made->m_positions.assign(positions.begin(), positions.end());
        constexpr size_t kAlignment = 64;
        // Sized by the number of records, not of nodes: with positions, several nodes can share a
        // record. InitNodes has limited the number to 1 << 24, so the size stays within 128 MB.
        const size_t size = kRecordSize * info[kRecords];
        made->m_handle = info[kPositionsItem] ? DSNewAlignedHClr(size, kAlignment, 0) : DSNewHClr(size);
        if (made->m_handle) table = made.release();
    });
    if (err || !table) DbgMsg(kDWarn) << "There is no memory for a debugger";
    return table;
}

}  // namespace

uint8_t Debuggee::GetNodeByte(const DSHeader* program, int32_t node, NodeByte which) {
    return Ask(program, node, which);
}
void Debuggee::SetNodeByte(DSHeader* program, int32_t node, NodeByte which, uint8_t value) {
    // Writing 0 doesn't make a table, since a missing one already reads as 0.
    NodeTable* const table = !HasNode(program, node) ? nullptr : value ? NeedTable(program) : TableOf(program);
    if (table) __atomic_store_n(&table->At(node, which), value, __ATOMIC_RELAXED);
}
void Debuggee::ChangeNodeByte(DSHeader* program, int32_t node, NodeByte which, uint8_t mask, bool set) {
    constexpr int32_t kAll = -1;
    if (node != kAll && !HasNode(program, node)) return;
    // As in SetNodeByte, clearing marks doesn't make a table.
    NodeTable* const table = set ? NeedTable(program) : TableOf(program);
    if (!table) return;
    // For all nodes of a program with 5 entries this gives 1 to 4; entry 0 is left out.
    const int32_t first = node == kAll ? 1 : node, last = node == kAll ? program->nHiliteTableEntries - 1 : node;
    for (int32_t i = first; i <= last; i++) Change(table->At(i, which), mask, set);
    // Holds for node 1 as well as for all nodes. A change at another single node leaves the
    // panel's service as it is.
    if (first == 1) UpdatePanelService(program);
}

int32_t Debuggee::CountProbe16Nodes(const DSHeader* program) {
    int32_t count = 0;
    for (int32_t i = 1; HasNode(program, i); i++) count += (Ask(program, i, NodeByte::kFlags) & kNodeProbe16) != 0;
    return count;
}
// Replaces the whole flags byte, so breakpoints and other marks of the target are cleared too. A
// source without a table, or with fewer nodes, gives 0 for the nodes that it lacks.
void Debuggee::CopyProbeMarks(DSHeader* program, const DSHeader* source) {
    for (int32_t i = 1; HasNode(program, i); i++)
        SetNodeByte(program, i, NodeByte::kFlags,
                    Ask(source, i, NodeByte::kFlags) & uint8_t{kNodeProbe8 | kNodeProbe16});
}
void Debuggee::SetHiliteTable(DSHeader* program, std::span<const uint8_t> flags) {
    if (!program) return;
    if (flags.size() != static_cast<size_t>(program->nHiliteTableEntries)) {
        DbgMsg(kDWarn) << "dsp->nHiliteTableEntries == nNodes";
        return;
    }
    // Entry 0 of the flags is skipped, as it belongs to no node. SetNodeByte doesn't update the
    // panel's service, so that is done once after the loop.
    for (size_t i = 1; i < flags.size(); i++) SetNodeByte(program, int32_t(i), NodeByte::kFlags, flags[i]);
    UpdatePanelService(program);
}

// Decides from the node's marks whether to report it, parks the element, and hands a description
// to the debugger. An element also parks when the node is merely shown; the debugger learns from
// stops whether the program is to stay there.
bool Debuggee::CheckNode(DSHeader* program, QE* element, const ProbeRecord& at) {
    // The quick way out for nodes without marks, before the debugger is looked up.
    const uint8_t flags = Ask(program, at.node, NodeByte::kFlags);
    if (!flags) return false;
    const std::shared_ptr<VIDebugger> debugger = GetVIDebugger(program->vi);
    if (!debugger) return false;

    const bool isPlain = at.flags & kNodeKind0, isWatched = at.flags & kNodeKind2 && !isPlain;
    uint8_t requests = 0, reported = 0;
    if (isWatched) {
        // A watched node doesn't stop. A request to stop once is turned into kNodeIsEntered, and
        // the node is reported only while the execution is shown.
        if (flags & (kNodeStopsOnce | kNodeProbe8 | kNodeIsPaused)) {
            ChangeHiliteEntry(program, at.node, kNodeStopsOnce, false);
            ChangeHiliteEntry(program, at.node, kNodeIsEntered, true);
        }
        if (!(flags & kNodeIsShown)) return false;
    } else {
        // 0x7C takes the bits from kNodeStopsOnce to kNodeIsEntered; 0x3C leaves out
        // kNodeIsEntered, so that this mark alone has no effect at a node that isn't plain.
        // kNodeHasProbe is in neither, so a node with just 0x80 is passed.
        const uint8_t wanted = isPlain ? 0x7C : 0x3C;
        requests = flags & wanted;
        if (!requests && !(flags & kPauseFlags)) return false;
        // A breakpoint hides the other reasons: flags 0x05 give requests 0x04 but are reported as
        // 0x01. Clearing the once marks afterwards leaves 0x01 in the record.
        reported = flags & kNodeStops ? uint8_t{kNodeStops} : flags & 0x7C;
        if (requests || flags & kNodeStops) ChangeHiliteEntry(program, at.node, kOnceFlags, false);
    }
    // kNodeIsShown alone gives a report without a stop.
    const bool stops = requests || (!isWatched && flags & kNodeStops);
    // For a single node, next isn't a node but the offset of a call site, see StepInto. So node 7
    // is followed by 8 there, and by next elsewhere, unless that is 0.
    const uint32_t behind = at.flags & kNodeSingle || !at.next ? uint32_t(at.node) + 1 : at.next;
    const NodeDebugDesc node = {{}, uint32_t(at.source), at.flags, uint32_t(at.node), at.next};

    PendingNodeRef pending;
    const MgErr err = TryMgErr([&] {
        std::vector<std::pair<uint32_t, uint32_t>> chain;
        // Goes from the direct caller outwards. A caller without a debugger gets the id 0 but
        // keeps its place in the chain.
        for (const QE* caller = CallerOf(program); caller; caller = CallerOf(caller->owner)) {
            const std::shared_ptr<VIDebugger> its = GetVIDebugger(caller->owner->vi);
            chain.emplace_back(its ? its->Id() : 0, NumberOf(*caller));
        }
        const auto [id, number] = chain.empty() ? std::pair<uint32_t, uint32_t>{} : chain.front();
        pending = new PendingNode(program->vi, element->index, reported, flags, stops && !isWatched ? behind : 0, node,
                                  id, number);
        pending->callChain = std::move(chain);
    });
    if (err) return false;  // the program runs on

    SetNodeByte(program, at.node, NodeByte::kIsReached, 1);  // LeaveNode reports when the program goes on
    // Must come before the posting: the debugger can call Start before PostSingleNodeExec returns,
    // and LetGoOn refuses an element that isn't parked.
    NodeCheckOf(element) = kIsParked;
    if (!debugger->PostSingleNodeExec(std::move(pending), stops, requests != 0)) return true;
    uint8_t parked = kIsParked;
    // The posting failed, so the element takes itself back and runs on. If the exchange fails,
    // LetGoOn has already queued the element, and the answer must be true, or it would run twice.
    return !NodeCheckOf(element).compare_exchange_strong(parked, kChecksNode);
}

bool Debuggee::LetGoOn(QE* element) {
    uint8_t parked = kIsParked;
    // The exchange lets one caller win, so that an element isn't queued twice when Start and an
    // abort meet.
    if (!NodeCheckOf(element).compare_exchange_strong(parked, kChecksNode)) return false;
    EnQOnRunQ(element->context->queue, element);
    return true;
}
MgErr Debuggee::Start(DSHeader* program, uint32_t qeIndex) {
    QE* const element = program ? QEFromIdx(program, qeIndex) : nullptr;
    if (element && LetGoOn(element)) return kErrNone;
    DbgMsg(kDPrintf) << "Debuggee::Start Invalid qeIndex = " << qeIndex;
    return kErrBadArg;
}

// The node's number is also the number of its call site. Opening the panel and being modal are
// handed down: without force, they are set only if the site that called this program has the same
// bit.
void Debuggee::SetOpenFPWhenSteppedIn(DSHeader* program, int32_t node, bool force) {
    CallSite* const site = FindCallSite(program, static_cast<uint32_t>(node));
    if (!site) return;
    const QE* const caller = CallerOf(program);
    const uint32_t outer = caller && caller->callSite ? caller->callSite->flags : 0;
    site->flags |= kSiteStepsInto;
    if (Ask(program, node, NodeByte::kFlags) & kNodeIsShown && (force || outer & kSiteIsOpenedWith))
        site->flags |= kSiteIsOpenedWith;
    if (Ask(program, node, NodeByte::kProbes) & kKeepsValues && (force || outer & kSiteIsModal))
        site->flags |= kSiteIsModal;
}

void Debuggee::ReachNode(DSHeader* program, const ProbeRecord& at) {
    if (!Ask(program, at.node, NodeByte::kReports)) return;
    // One request gives one report: the mark is cleared here, and kIsReached makes LeaveNode tell
    // the debugger.
    SetNodeByte(program, at.node, NodeByte::kReports, 0);
    SetNodeByte(program, at.node, NodeByte::kIsReached, 1);
}
void Debuggee::StepInto(DSHeader* program, const ProbeRecord& at) {
    const bool isWatched = at.flags & kNodeKind2 && !(at.flags & kNodeKind0);
    // Takes single nodes that aren't watched, and only when the following node is marked to stop
    // or be shown: for node 7, node 8 is asked. Past the last node Ask answers 0, and nothing
    // happens.
    if (!(at.flags & kNodeSingle) || isWatched || !(Ask(program, at.node + 1, NodeByte::kFlags) & kPauseFlags)) return;
    DataSpace* const space = program->dataSpace;
    // Here next is an offset from the header. It must lead to a whole, aligned CallSite in this
    // instance's own block before it is written to.
    if (!space || !space->Holds(at.next, sizeof(CallSite)) || at.next % alignof(CallSite)) return;
    reinterpret_cast<CallSite*>(reinterpret_cast<uint8_t*>(program) + at.next)->flags |= kSiteIsStepped;
}
void Debuggee::LeaveNode(DSHeader* program, const ProbeRecord& at) {
    if (!Ask(program, at.node, NodeByte::kIsReached)) return;
    // Cleared before the debugger is looked up, so the mark doesn't linger when there is none.
    SetNodeByte(program, at.node, NodeByte::kIsReached, 0);
    if (const std::shared_ptr<VIDebugger> debugger = GetVIDebugger(program->vi))
        debugger->PostSingleNodeExecComplete(static_cast<uint32_t>(at.node));
}

// Marks the nodes where a stepped-into program is to stop, then tells the caller's debugger of the
// call if the calling node is marked or the program stops at node 1.
void Debuggee::EnterSubVI(DSHeader* program) {
    const QE* const caller = CallerOf(program);
    if (!caller || !caller->callSite) return;
    const int32_t number = caller->callSite->number;
    bool stops = Ask(caller->owner, number, NodeByte::kFlags) & kPauseFlags;
    if (program->nHiliteTableEntries && caller->callSite->flags & kSiteStepsInto) {
        const uint32_t* const info = GetDSCodeInfo(program);
        const std::span<const uint32_t> first =
            info ? Words(program, info[kFirstNodesItem], info[kFirstNodes]) : std::span<const uint32_t>{};
        // Node 1 gets kNodeIsEntered, which CheckNode heeds at plain nodes; the other first nodes
        // stop once. Without a list, node 1 stops once instead.
        for (const uint32_t node : first)
            ChangeHiliteEntry(program, static_cast<int32_t>(node), node == 1 ? kNodeIsEntered : kNodeStopsOnce, true);
        if (first.empty()) ChangeHiliteEntry(program, 1, kNodeStopsOnce, true);
        stops |= (Ask(program, 1, NodeByte::kFlags) & kNodeStops) != 0;
    }
    if (!stops) return;
    // Remembers that the call deserves a report; LeaveSubVI looks at this bit to report the end,
    // even if the marks have been cleared meanwhile.
    std::atomic_ref(program->panelRequests).fetch_or(2);
    PostCall(program, *caller, number, true);
}
void Debuggee::LeaveSubVI(DSHeader* program) {
    const QE* const caller = CallerOf(program);
    if (!caller) return;
    const bool stopsHere = Ask(program, 1, NodeByte::kFlags) & kNodeStops;
    const int32_t number = program->mayRunTopLevel ? NumberOf(*caller) : 0;
    // The caller's number is passed on if the call was noted on entry, or if either end is marked
    // now. A program that stops at node 1 but has no usable number reports its end with number 0.
    const bool isKnown = number && (std::atomic_ref(program->panelRequests) & 2 || stopsHere ||
                                    Ask(caller->owner, number, NodeByte::kFlags) & kPauseFlags);
    if (isKnown || stopsHere) PostCall(program, *caller, isKnown ? number : 0, false);
}

// Accepts the compiler's numbers only if every node leads to a record inside the table, because At
// doesn't check. Otherwise the count becomes 0, which makes HasNode refuse all nodes and NeedTable
// make no table.
void Debuggee::InitNodes(DSHeader* program, const uint32_t* codeInfo) {
    constexpr uint32_t kMost = 1 << 24;
    const uint32_t nodes = codeInfo[kNodes], records = codeInfo[kRecords];
    const std::span<const uint32_t> positions = Words(program, codeInfo[kPositionsItem], std::min(nodes, kMost));
    // Without positions, node i uses record i, so there must be at least as many records as nodes.
    // With them, 10 nodes can do with 6 records if no position is above 5.
    const bool fits = positions.empty()
                          ? nodes <= records
                          : std::all_of(positions.begin(), positions.end(), [&](uint32_t i) { return i < records; });
    program->nHiliteTableEntries =
        fits && nodes && nodes <= kMost && records <= kMost ? static_cast<int32_t>(nodes) : 0;
    if (nodes && !program->nHiliteTableEntries)
        DbgMsg(kDWarn) << "inconsistant number of hiliteTableEntries " << nodes << " , " << records;
    if (const std::shared_ptr<VIDebugger> debugger = FindVIDebugger(program->vi))
        debugger->state.SetNodeCount(program->nHiliteTableEntries);
}
void Debuggee::DisposeNodes(DSHeader* program) {
    // Keeps NeedTable from making a table while this one is taken down.
    const std::lock_guard hold(gTables);
    auto* const table = static_cast<NodeTable*>(TableIn(program).exchange(nullptr));
    if (!table) return;
    std::atomic_ref(program->hasHiliteTable).fetch_and(uint8_t(~kHasTable));
    // The cell is emptied before the records are freed, so that code which looks there afterwards
    // doesn't find the old address.
    if (RecordsCell* const cell = CellOf(program)) *cell = {};
    delete table;
}
// Keeps the table if the program is reserved or any node has one of the four bytes set. kState
// isn't asked, so it alone doesn't keep the table.
void Debuggee::DisposeUnusedNodes(DSHeader* program) {
    const NodeTable* const table = TableOf(program);
    if (!table || program->IsReserved()) return;
    for (int32_t i = 1; i < program->nHiliteTableEntries; i++)
        for (const NodeByte which : {NodeByte::kIsReached, NodeByte::kProbes, NodeByte::kFlags, NodeByte::kReports})
            if (Ask(program, i, which)) return;
    DisposeNodes(program);
    UpdatePanelService(program);
}
Debuggee::TableSizes Debuggee::GetTableSizes(const DSHeader* program) {
    const uint32_t* const info = GetDSCodeInfo(program);
    const auto size = [&](CodeInfoWord has, CodeInfoWord item) {
        // Asking for 0 bytes with alignment 1 just tests whether the item has a place; the real
        // size then comes from its type.
        const bool isThere = info && info[has] && DSItemOffset(program, info[item], 0, 1);
        return isThere ? program->typeMap->Get(info[item]).type.DataSize() : 0;
    };
    return {size(kRecords, kRecordsItem), size(kHasProbes, kProbesItem)};
}

VirtualInstrument* GetCallerForStepOut(const DSHeader* program, int32_t* node) {
    const QE* const caller = program ? CallerOf(program) : nullptr;
    if (node) *node = caller ? NumberOf(*caller) : 0;
    return caller ? caller->owner->vi : nullptr;
}
// Adds bits and leaves those already set.
void SetPTabCallFlags(DSHeader* program, uint32_t number, uint32_t flags) {
    if (CallSite* const site = FindCallSite(program, number)) site->flags |= flags;
}
