/*
 * Adds up how long the calls of each program take and how much memory they use, and packs the
 * figures of a context into a byte snapshot. Threads that run programs measure laps: ProfileStart
 * and ProfileVICall end one lap, and ProfileVIExit turns the laps into one finished call, which it
 * merges into the program's record and into the caller's row for it. Times in progress are atomic,
 * while finished figures are under each record's mutex. SetProfilingState makes or resets the
 * records before it lists the context as profiled, and GatherSnapshotData refuses contexts that
 * aren't listed.
 */
#include "tracing/VIProfiler.h"

#include <algorithm>
#include <ctime>
#include <memory>
#include <mutex>
#include <set>

#include "execsys/DataSpace.h"
#include "execsys/ProgramMemory.h"
#include "mgcore/BinData.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "qxrt/Time.h"
#include "tdcore/QualifiedName.h"
#include "tdcore/TDFunction.h"
#include "tracing/TraceObserver.h"
#include "vi/FPDCODataInterface.h"
#include "vi/VI.h"
#include "vi/VISet.h"
#include "vi/VISettings.h"

// The programs of pooled clones each keep their times in progress here, but their finished calls
// go to the record that StatsOf picks. So the two halves of a record may serve different programs.
struct DSProfile {
    std::atomic<int64_t> running{0}, called{0};  // nanoseconds of the present call
    // The time that the panel has taken since the last call; the index is a ProfileSlot.
    std::atomic<int64_t> panel[kHandlingMouse + 1] = {};
    std::mutex mutex;  // guards the rest
    ProfileStats stats;
    struct Callee {
        // May outlast the VI, so WriteProgram checks it with IsValidVI before it reads names
        // through it.
        VirtualInstrument* vi;  // never a clone
        ProfileStats stats = {};
    };
    std::vector<Callee> callees;
    struct Reference {  // a node that calls a VI through a reference
        uint32_t node;
        ProfileStats stats = {};
    };
    std::vector<Reference> references;
};

namespace {

std::atomic<uint32_t> gContextsProfiled{0};
std::atomic<bool> gWithMemory{false};
std::mutex gProfiledMutex;  // guards Profiled(): programs get their memory on any thread
std::set<uint64_t>& Profiled() {
    static auto& contexts = *new std::set<uint64_t>;
    return contexts;
}

int64_t Now() {
    timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    return int64_t{now.tv_sec} * 1000000000 + now.tv_nsec;
}

// The program that runs on this thread, and since when.
thread_local struct {
    DSProfile* profile;
    // Has a meaning only while profile isn't null.
    int64_t since;
    uint32_t session;  // if the profiler was switched off since, the entry is out of date
} tRunning;
std::atomic<uint32_t> gSession{0};

// Forgets an entry of an earlier session: its start lies before the pause, and the whole pause
// would count as running time. The exchange stores the new session at once, so an entry is cleared
// just once.
DSProfile* Running() {
    const uint32_t session = gSession.load(std::memory_order_relaxed);
    return std::exchange(tRunning.session, session) == session ? tRunning.profile : tRunning.profile = nullptr;
}
void Lap(DSProfile* next) {  // adds up the time until now; next: what runs from now on, or null
    DSProfile* const last = Running();
    tRunning.profile = next;
    if (!last && !next) return;  // saves reading the clock, which costs most here
    const int64_t now = Now();
    if (last) last->running.fetch_add(now - tRunning.since, std::memory_order_relaxed);
    tRunning.since = now;
}
// Takes the time that threads have added up, and resets it; mostly it is 0.
int64_t Take(std::atomic<int64_t>& sum) {
    // The plain load spares the dearer exchange. Time that is added after a load that saw 0 isn't
    // lost, but stays for the next Take.
    return sum.load(std::memory_order_relaxed) ? sum.exchange(0, std::memory_order_relaxed) : 0;
}

// The record for a program. Clones that callers share use that of their master.
DSProfile* StatsOf(const DSHeader* program) {
    const VirtualInstrument* const vi = program->vi;
    if (!vi || !vi->IsClone() || !(vi->GetMasterVI()->flags & viUsesClonePool)) return program->profile;
    // The first program of the master has the record for all its pooled clones. Without a data
    // block the answer is null, which ProfileVIExit has to expect.
    const DataSpace* const space = vi->GetMasterVI()->Execution().DataBlock();
    return space ? space->Header()->profile.load() : nullptr;
}

// Adds an empty row if the node has none. The reference holds only until the list grows, and for a
// record that threads share the mutex must be held.
ProfileStats& StatsOfNode(DSProfile& caller, uint32_t node) {
    for (DSProfile::Reference& reference : caller.references)
        if (reference.node == node) return reference.stats;
    return caller.references.emplace_back(node).stats;
}
ProfileStats& StatsOfCallee(DSProfile& caller, VirtualInstrument* vi) {
    for (DSProfile::Callee& callee : caller.callees)
        if (callee.vi == vi) return callee.stats;
    return caller.callees.emplace_back(vi).stats;
}
// The record for a call. The linker knows all callees except methods of classes that were loaded later.
ProfileStats& StatsOfCall(DSProfile& caller, VirtualInstrument* vi, uint32_t node) {
    // AllocDSProfile has listed the linked callees in advance, so a VI that isn't found here is
    // either a method, which gets a row of its own from now on, or was called through a reference
    // and is counted by its node.
    for (DSProfile::Callee& callee : caller.callees)
        if (callee.vi == vi) return callee.stats;
    const bool isMethod = FunctionFirstDynamicInput(vi->Settings().interfaceType) != 0xFFFF;
    return isMethod ? caller.callees.emplace_back(vi).stats : StatsOfNode(caller, node);
}

template <class Visit>
void ForEachProgram(uint64_t context, Visit visit) {
    for (TestSetIterator all(context); VirtualInstrument* const vi = all.Next();) {
        // A clone gets no visit of its own. The programs of other VIs are reached from the first
        // one through nextParallel.
        const DataSpace* const space = vi->IsClone() ? nullptr : vi->Execution().DataBlock();
        for (DSHeader* program = space ? space->Header() : nullptr; program; program = program->nextParallel)
            visit(program);
    }
}

double Seconds(int64_t ns) {
    return static_cast<double>(ns) / 1e9;
}

class SnapshotWriter {
public:
    // The memory switch is copied once, because it decides how many numbers a row has. If it
    // changed halfway, the rows of one snapshot would differ in length.
    SnapshotWriter() : m_buffer(4096), m_out(&m_buffer, GetSwappingEndianizer()), m_withMemory(gWithMemory) {}
    void Write(const std::vector<VirtualInstrument*>& vis) {
        m_out.Write(uint32_t{0});
        m_out.Write(TimeInSecs());
        m_out.WriteUInt8(m_withMemory);
        m_out.Write(static_cast<int32_t>(vis.size()));
        for (VirtualInstrument* const vi : vis) {
            m_out.Write(static_cast<int16_t>(vi->GetKind()));
            WriteNames(*vi);
            if (vi->GetKind() == kGlobalVI)
                WriteVariables(*vi);
            else
                WriteProgram(*vi);
        }
    }
    std::vector<uint8_t> Take() {
        const UHandle bytes = m_buffer.ReleaseHandle(false);
        return bytes ? std::vector<uint8_t>(*bytes, *bytes + m_buffer.Count()) : std::vector<uint8_t>();
    }

private:
    void WriteName(const std::string& name) {
        m_out.Write(static_cast<uint32_t>(name.size()));
        m_out.WriteBytes(name.data(), name.size());
    }
    void WriteNames(const VirtualInstrument& vi) {
        WriteName(vi.Identity().GetDisplayString());
        m_out.WritePStrString(GetVIDisplayName(&vi), 1);
    }
    void WriteStats(const ProfileStats& stats) {
        for (const int64_t ns : stats.ns) m_out.WriteFloat64(Seconds(ns));
        for (const auto& figures : {stats.bytes, stats.blocks})
            for (int i = 0; i < 3 && m_withMemory; i++) m_out.Write(static_cast<uint32_t>(figures[i]));
        m_out.Write(static_cast<int32_t>(stats.count));
        // The average covers own time only, without callees: 6,000,000 ns in 3 calls give 0.002 s.
        // No calls give 0 instead of a division by zero.
        m_out.WriteFloat64(stats.count ? Seconds(stats.ns[kOwnTime]) / stats.count : 0);
    }
    void WriteProgram(const VirtualInstrument& vi) {
        DSProfile sum;
        const DataSpace* const space = vi.Execution().DataBlock();
        const bool sharesClones = bool(vi.flags & viUsesClonePool);
        // Pooled clones have put their calls into the first program's record, so the walk ends
        // after it. Otherwise each parallel program has its own record, and all are merged.
        for (DSHeader* one = space ? space->Header() : nullptr; one; one = sharesClones ? nullptr : one->nextParallel) {
            DSProfile* const its = one->profile;
            if (!its) continue;
            const std::lock_guard hold(its->mutex);
            MergeProfileStats(its->stats, &sum.stats, m_withMemory, false);
            // StatsOfCallee runs before the merge looks at the count, so a linked callee that was
            // never called still gets a row of zeros.
            for (const DSProfile::Callee& callee : its->callees)
                MergeProfileStats(callee.stats, &StatsOfCallee(sum, callee.vi), m_withMemory, false);
            for (const DSProfile::Reference& reference : its->references)
                MergeProfileStats(reference.stats, &StatsOfNode(sum, reference.node), m_withMemory, false);
        }
        // Must come before the number of rows is written, which has to match the rows that follow.
        std::erase_if(sum.callees, [](const DSProfile::Callee& one) { return !IsValidVI(one.vi); });
        WriteStats(sum.stats);
        m_out.Write(static_cast<int32_t>(sum.callees.size() + sum.references.size()));
        for (const DSProfile::Callee& callee : sum.callees) {
            m_out.Write(int16_t{0});
            WriteStats(callee.stats);
            WriteNames(*callee.vi);
            m_out.Write(int32_t{0});
        }
        // Counts from 1 again for each VI, in the order in which the nodes were met.
        int32_t number = 0;
        for (const DSProfile::Reference& reference : sum.references) {
            const std::string name = "Call By Ref.#" + std::to_string(++number);
            m_out.Write(int16_t{1});
            WriteStats(reference.stats);
            WriteName(name);
            m_out.WritePStrString(name, 1);
            m_out.Write(reference.node);
        }
    }
    void WriteVariables(const VirtualInstrument& vi) {  // there are no figures: reads aren't counted
        const int32_t count = std::max(vi.FPData().GetCount(), 0);
        WriteStats({});
        m_out.Write(count);
        for (int32_t i = 0; i < count; i++) {
            m_out.Write(int16_t{2});
            WriteStats({});
            m_out.Write(i);
        }
    }

    HandleOutputBuf m_buffer;
    BinDataWriter m_out;
    const bool m_withMemory;
};

}  // namespace

void MergeProfileStats(const ProfileStats& from, ProfileStats* into, bool withMemory, bool sums) {
    // An empty record would bring in 0 as its shortest call. For the same reason an empty target
    // is overwritten below instead of merged.
    if (!from.count) return;
    if (!into->count) {
        *into = from;
        return;
    }
    // All slots before kShortestCall are sums. Slot 4 has no name and stays 0.
    for (uint32_t i = 0; i < kShortestCall; i++) into->ns[i] += from.ns[i];
    into->ns[kShortestCall] = std::min(into->ns[kShortestCall], from.ns[kShortestCall]);
    into->ns[kLongestCall] = std::max(into->ns[kLongestCall], from.ns[kLongestCall]);
    const auto merge = [&](const uint64_t(&its)[3], uint64_t(&all)[3]) {
        if (sums) {
            for (int i = 0; i < 3; i++) all[i] += its[i];
            return;
        }
        // Weighted by calls, so into->count must still be the old one here: 1 call with 400 bytes
        // merged into 3 calls with an average of 200 gives (400 + 600) / 4 = 250.
        all[0] = (from.count * its[0] + into->count * all[0]) / (uint64_t{from.count} + into->count);
        all[1] = std::min(all[1], its[1]);
        all[2] = std::max(all[2], its[2]);
    };
    if (withMemory) {
        merge(from.bytes, into->bytes);
        merge(from.blocks, into->blocks);
    }
    into->count += from.count;
}

// --- While programs run

bool IsProfilerOn() {
    return gContextsProfiled.load(std::memory_order_relaxed);
}
void ProfileStart(const QE* element) {
    // Acquire goes with the store in AllocDSProfile: a thread that sees the record also sees its
    // list of callees.
    Lap(element ? element->owner->profile.load(std::memory_order_acquire) : nullptr);
}
void ProfileVICall(DSHeader* program) {
    // Ends the lap before the sums are cleared. In the other order, time from before the call
    // could land in it.
    ProfileStart(nullptr);
    DSProfile* const own = program->profile;
    if (!own) return;
    Take(own->running);
    Take(own->called);
}
void ProfileVIExit(DSHeader* program, uint32_t node) {
    DSProfile* const own = program->profile;
    DSProfile* const stats = own ? StatsOf(program) : nullptr;
    DSProfile* const runs = Running();
    // Must come before the sums are taken, so that the last lap of this program is in them. If
    // another program runs on this thread, its time is added up and it simply goes on.
    Lap(runs == own ? nullptr : runs);
    if (!stats) return;
    ProfileStats call;
    call.count = 1;
    call.ns[kOwnCode] = call.ns[kOwnTime] = Take(own->running);
    // With 5 ms of running, 2 ms of drawing and 3 ms in callees, own time becomes 7 ms and whole
    // time 10 ms.
    for (uint32_t slot = kShowingValues; slot <= kHandlingMouse; slot++)
        call.ns[kOwnTime] += call.ns[slot] = Take(own->panel[slot]);
    call.ns[kCalledTime] = Take(own->called);
    call.ns[kWholeTime] = call.ns[kOwnTime] + call.ns[kCalledTime];
    call.ns[kShortestCall] = call.ns[kLongestCall] = call.ns[kOwnTime];
    const bool withMemory = gWithMemory;
    if (withMemory && program->dataSpace) {
        const ProgramMemory memory = GetProgramMemory(*program->dataSpace, true);
        // For a single call the average, the least and the most are the same. They part when calls
        // are merged.
        std::fill_n(call.bytes, 3, memory.Total());
        std::fill_n(call.blocks, 3, memory.blocks);
    }
    {
        // Released before the caller's record is locked: a pooled clone that calls another clone
        // of its master shares one record with it, and a thread can't lock a std::mutex twice.
        const std::lock_guard hold(stats->mutex);
        MergeProfileStats(call, &stats->stats, withMemory, false);
    }
    const DSHeader* const caller = program->caller.load()->owner;
    if (caller == program) return;  // a run that no VI has called
    // Goes to the caller's own program and not to a shared record, since the caller's
    // ProfileVIExit takes it from there.
    if (DSProfile* const its = caller->profile) its->called.fetch_add(call.ns[kWholeTime], std::memory_order_relaxed);
    DSProfile* const its = StatsOf(caller);
    if (!its) return;
    const std::lock_guard hold(its->mutex);
    // A new row needs memory. If that fails, the error is dropped, and the call is only missing
    // from the caller's rows.
    TryMgErr([&] { MergeProfileStats(call, &StatsOfCall(*its, program->vi->GetMasterVI(), node), withMemory, false); });
}

void ProfilePanelTime::Begin() {
    m_since = Now();
}
void ProfilePanelTime::End() {
    const DataSpace* const space = IsValidVI(m_vi) ? m_vi->Execution().DataBlock() : nullptr;
    // The time goes to the VI's first program and counts with the next of its calls that ends.
    if (DSProfile* const its = space ? space->Header()->profile.load() : nullptr) its->panel[m_slot] += Now() - m_since;
}

// --- On and off

static MgErr AllocDSProfile(DSHeader* program) {
    if (program->profile || !program->vi) return kErrNone;
    VirtualInstrument& master = *program->vi->GetMasterVI();
    if (!IsStandardLikeVI(master.GetKind())) return kErrNone;
    return TryMgErr([&] {
        // Stored in the program only when the list is complete, since threads may use the record
        // from then on. Until then a failure frees it.
        auto made = std::make_unique<DSProfile>();
        for (VirtualInstrument* const callee : master.Settings().callees.All())
            if (IsStandardLikeVI(callee->GetKind())) made->callees.push_back({callee->GetMasterVI(), {}});
        program->profile = made.release();
    });
}
void FreeDSProfile(DSHeader* program) {
    delete program->profile.exchange(nullptr);
}
MgErr InitAllocProfStats(DSHeader* program) {
    // IsProfilerOn comes first, so that programs made while nothing is profiled don't take the
    // mutex in IsProfiling.
    const bool isProfiled = program && program->vi && IsProfilerOn() && IsProfiling(ContextOfVI(program->vi));
    return isProfiled ? AllocDSProfile(program) : MgErr{kErrNone};
}

bool IsProfiling(uint64_t context) {
    const std::lock_guard hold(gProfiledMutex);
    return Profiled().count(context);
}
// Switches profiling. Records are never freed here, since threads may be using them; the next profile resets them.
MgErr SetProfilingState(uint64_t context, bool on, bool withMemory) {
    // Also takes effect if the context is profiled already, and for all contexts, since they share
    // the flag.
    if (on) gWithMemory = withMemory;
    if (on == IsProfiling(context)) return kErrNone;
    if (!on) {
        {
            const std::lock_guard hold(gProfiledMutex);
            Profiled().erase(context);
        }
        gContextsProfiled--;
        if (!IsProfilerOn()) TraceObserver::Instance().Detach(TraceObserver::kProfiler);
        return kErrNone;
    }
    // Only the first context begins a session. With others still profiled, the entries of the
    // threads are valid and must stay.
    if (!IsProfilerOn()) gSession++;
    MgErr err = IsProfilerOn() ? MgErr{kErrNone} : TraceObserver::Instance().Attach(TraceObserver::kProfiler);
    ForEachProgram(context, [&](DSHeader* program) {
        // A record from an earlier profile is used again: linked callees keep their rows with
        // zeros, but the rows of references go, as they are made by calls.
        if (DSProfile* const old = program->profile) {
            const std::lock_guard hold(old->mutex);
            old->running = old->called = 0;
            for (std::atomic<int64_t>& time : old->panel) time = 0;
            old->stats = {};
            for (DSProfile::Callee& callee : old->callees) callee.stats = {};
            old->references.clear();
        } else if (!err) {
            err = AllocDSProfile(program);
        }
    });
    if (!err) {
        const std::lock_guard hold(gProfiledMutex);
        err = TryMgErr([&] { Profiled().insert(context); });
    }
    if (err) {
        // Other contexts may still need the observer. Records made before the failure stay with
        // their programs.
        if (!IsProfilerOn()) TraceObserver::Instance().Detach(TraceObserver::kProfiler);
        return err;
    }
    gContextsProfiled++;
    return kErrNone;
}

MgErr GatherSnapshotData(uint64_t context, std::vector<uint8_t>* snapshot) {
    if (!IsProfiling(context)) {
        DbgMsg(kDPrintf) << "GatherSnapshotData: the profiler is off";
        return kErrBadArg;
    }
    std::vector<VirtualInstrument*> vis;
    for (TestSetIterator all(context); VirtualInstrument* const vi = all.Next();) {
        const DataSpace* const space = vi->Execution().DataBlock();
        // A global VI needs no record, since only its variables are listed.
        if (!vi->IsClone() && (vi->GetKind() == kGlobalVI || (space && space->Header()->profile))) vis.push_back(vi);
    }
    SnapshotWriter out;
    out.Write(vis);
    *snapshot = out.Take();
    // Even a snapshot without VIs has its header, so no bytes at all mean that the buffer failed.
    return snapshot->empty() ? MgErr{kErrNoMemory} : MgErr{kErrNone};
}
