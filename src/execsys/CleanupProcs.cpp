/*
 * Keeps procedures that close what programs have left open, and calls them when a program ends or
 * is aborted, a VI leaves memory, or the engine ends. Unless it is for the engine's end or a
 * clump's abort, a registration by running code climbs to the top of the callers and is filed
 * under the VI found there. Procedures for the abort of a clump have a map of their own. Entries
 * are taken out under the manager's mutex but called after its release, so a procedure may itself
 * register or remove others. Without a manager, registering and calling do nothing.
 */
#include "execsys/CleanupProcs.h"

#include <algorithm>
#include <map>
#include <new>
#include <set>
#include <tuple>
#include <vector>

#include "execsys/DataSpace.h"
#include "execsys/EContext.h"
#include "execsys/LeakReport.h"
#include "mgcore/DebugStream.h"
#include "qxrt/Errors.h"
#include "tracing/TracingEnvoy.h"

namespace {

using AnyProc = void (*)();
// A function pointer survives a cast to another function type and back, but must be called through
// its own type. CleanupEntry::Call casts it back.
template <class F>
AnyProc Any(F* procedure) {
    return reinterpret_cast<AnyProc>(procedure);
}

struct CleanupEntry {
    AnyProc procedure;
    void* argument;
    VirtualInstrument* vi;  // the procedure is called when this VI ends; null: when the engine ends
    DataSpace* dataSpace;   // the data space that has registered the procedure
    DataSpace* root;        // the data space at the top of its callers
    int32_t mode;
    const VirtualInstrument* opener = nullptr;  // only for comparisons

    // Procedure and argument come first, so that Remove finds all entries for both side by side.
    // root, mode and opener don't count: registering the same four values again keeps the first
    // entry with its first mode.
    bool operator<(const CleanupEntry& other) const {
        const auto key = [](const CleanupEntry& e) {
            return std::tuple(reinterpret_cast<uintptr_t>(e.procedure), e.argument, e.vi, e.dataSpace);
        };
        return key(*this) < key(other);
    }
    // An entry for which this and EndsWithReset are both false, such as one for kCleanOnExit,
    // stays until its VI leaves memory or the engine ends.
    bool EndsWithProgram() const {
        return mode == kCleanOnIdle || mode == kCleanOnIdleOfCaller || mode == kCleanOnIdleWithVI;
    }
    bool EndsWithReset() const { return mode == kCleanOnReset || mode == kCleanOnResetOfCaller; }
    // The mode tells which signature the procedure has, so it must be the mode with which the
    // procedure was registered.
    void Call() const {
        if (mode == kCleanOnIdleWithVI)
            reinterpret_cast<void (*)(void*, VirtualInstrument*)>(procedure)(argument, vi);
        else
            reinterpret_cast<CleanupProc>(procedure)(argument);
    }
};

class CleanupProcManager {
public:
    MgErr Init() { return ThMutexCreate(&m_mutex, "CleanupProcManager::mutex_"); }
    // The mutex is null when Init has failed.
    ~CleanupProcManager() {
        if (m_mutex) ThMutexDestroy(m_mutex);
    }

    // Elements of a std::set keep their address until they are erased, so the index by VI can
    // point to them. A duplicate is in the index already.
    void Add(const CleanupEntry& entry) {
        const ThMutexScope lock(m_mutex);
        const auto [place, isNew] = m_entries.insert(entry);
        if (isNew && entry.vi) m_byVI[entry.vi].insert(&*place);
    }
    // Removes the entries for this procedure and argument under all VIs and data spaces. True when
    // there was at least one.
    bool Remove(AnyProc procedure, void* argument) {
        const ThMutexScope lock(m_mutex);
        bool found = false;
        // The null VI and data space sort before all others, so the search starts at the first
        // entry with this procedure and argument.
        for (auto at = m_entries.lower_bound({procedure, argument, nullptr, nullptr, nullptr, 0});
             at != m_entries.end() && at->procedure == procedure && at->argument == argument; found = true)
            at = Erase(at);
        return found;
    }
    // Takes the entries for the end of a program, or for its abort (reset); all entries when topLevel is null.
    std::vector<CleanupEntry> Take(DataSpace* topLevel, bool reset) {
        const ThMutexScope lock(m_mutex);
        std::vector<CleanupEntry> taken;
        if (!topLevel) {
            taken.assign(m_entries.begin(), m_entries.end());
            m_entries.clear();
            m_byVI.clear();
            return taken;
        }
        const auto ofVI = m_byVI.find(topLevel->Header()->vi);
        if (ofVI == m_byVI.end()) return taken;
        // An entry without a root comes from SetCleanupProcForVI and fits each run of the VI. The
        // others must have been registered under this very data space: a clone with the same VI
        // pointer isn't enough, the root decides.
        for (const CleanupEntry* entry : ofVI->second)
            if ((reset ? entry->EndsWithReset() : entry->EndsWithProgram()) &&
                (!entry->root || entry->root == topLevel))
                taken.push_back(*entry);
        // Erasing waits until the loop above is over, since Erase changes the set that it walks
        // through and may remove that set from the index.
        for (const CleanupEntry& entry : taken) Erase(m_entries.find(entry));
        return taken;
    }
    // Takes the entries of the VI whatever their mode and root, since nothing may refer to it
    // later.
    std::vector<CleanupEntry> TakeOfVI(VirtualInstrument* vi) {
        const ThMutexScope lock(m_mutex);
        std::vector<CleanupEntry> taken;
        const auto ofVI = m_byVI.find(vi);
        if (ofVI == m_byVI.end()) return taken;
        for (const CleanupEntry* entry : ofVI->second) taken.push_back(*entry);
        for (const CleanupEntry& entry : taken) Erase(m_entries.find(entry));
        return taken;
    }
    // Sets the procedure for the abort of a clump. False when that is being aborted: an abort marks a clump before it
    // takes the procedure.
    bool SetOfClump(QE* element, CleanupProc procedure, void* argument) {
        const ThMutexScope lock(m_mutex);
        // The mark is read under the mutex that TakeOfClumps also needs. So either the abort finds
        // the procedure stored here, or its mark is seen here and nothing is stored.
        const bool isAborted = element->rAction != 0;
        // A clump has one procedure at most: a new one replaces the old one, and a null one
        // removes it.
        if (procedure && !isAborted)
            m_ofClumps[{element->owner, element}] = {procedure, argument};
        else
            m_ofClumps.erase({element->owner, element});
        return !isAborted;
    }
    std::vector<std::pair<CleanupProc, void*>> TakeOfClumps(const DSHeader* header) {
        const ThMutexScope lock(m_mutex);
        std::vector<std::pair<CleanupProc, void*>> taken;
        // The header is the first part of the key and a null element sorts first, so the entries
        // of one program form a single range that begins here.
        const auto first = m_ofClumps.lower_bound({header, nullptr});
        auto end = first;
        for (; end != m_ofClumps.end() && end->first.first == header; ++end) taken.push_back(end->second);
        m_ofClumps.erase(first, end);
        return taken;
    }
    size_t Count() {
        const ThMutexScope lock(m_mutex);
        return m_entries.size();
    }

private:
    using Entries = std::set<CleanupEntry>;
    // The pointer must leave the index before the element it points to is freed. A VI without
    // entries leaves the index too. Entries without a VI aren't found there.
    Entries::iterator Erase(Entries::iterator at) {
        if (const auto ofVI = m_byVI.find(at->vi); ofVI != m_byVI.end()) {
            ofVI->second.erase(&*at);
            if (ofVI->second.empty()) m_byVI.erase(ofVI);
        }
        return m_entries.erase(at);
    }

    ThMutex m_mutex = nullptr;
    Entries m_entries;
    // Points into m_entries, and has just the entries with a VI. Both change together under the
    // mutex.
    std::map<VirtualInstrument*, std::set<const CleanupEntry*>> m_byVI;
    std::map<std::pair<const DSHeader*, QE*>, std::pair<CleanupProc, void*>> m_ofClumps;
};
CleanupProcManager* gManager;  // exists while programs may run

// Registers for the program that runs on this thread. The result is 0 also where nothing is
// registered, as when no element runs.
int32_t Register(AnyProc procedure, void* argument, int32_t mode) {
    QE* const element = GetCurrentQE();
    if (!element) {
        DbgMsg(kDWarn) << "NULL curElem in RTSetCleanupProc";
        return 0;
    }
    // On kErrAborted the procedure has not been kept, so the clump must close its things itself.
    if (mode == kCleanOnClumpAbort)
        return gManager->SetOfClump(element, reinterpret_cast<CleanupProc>(procedure), argument) ? MgErr{kErrNone}
                                                                                                 : kErrAborted;
    DSHeader* const header = element->owner;
    constexpr int32_t kCallNow = 7;  // meant for runs of clones with a key of their own, which don't exist
    if (mode == kCallNow) return 0;
    if (mode == kCleanOnExit) {
        // Without a VI the entry stays out of the index, so the end of a program doesn't take it.
        gManager->Add({procedure, argument, nullptr, header->dataSpace, header->dataSpace, mode});
        return 0;
    }
    DataSpace* const root = TopLevelDataSpace(header);
    if (!root) return 0;
    VirtualInstrument* const vi = root->Header()->vi;
    // These modes matter to a called program. When the VI at the top is the program's own, nothing
    // is registered.
    const bool onlyForCallers = mode == kCleanOnIdleOfCaller || mode == kCleanOnResetOfCaller;
    if (onlyForCallers && vi == header->vi) return 0;
    gManager->Add({procedure, argument, vi, header->dataSpace, root, mode, header->vi});
    return 0;
}

// Procedures for aborts come first: those for the end may free what both use.
void CallAll(const std::vector<CleanupEntry>& entries) {
    // Within each pass the order follows the set's keys or the addresses of entries, not the order
    // of registration, so procedures must not depend on each other's order.
    for (const bool isAbort : {true, false})
        for (const CleanupEntry& entry : entries)
            if (entry.EndsWithReset() == isAbort) entry.Call();
}

}  // namespace

// A second call changes nothing. The manager is published when its mutex exists. gManager has no
// lock of its own, so create and dispose it while no other thread uses these functions.
MgErr InitCleanupProcManager() {
    if (gManager) return kErrNone;
    auto* manager = new (std::nothrow) CleanupProcManager;
    const MgErr err = manager ? manager->Init() : MgErr{kErrNoMemory};
    if (err)
        delete manager;
    else
        gManager = manager;
    return err;
}
void DisposeCleanupProcManager() {
    delete gManager;
    gManager = nullptr;
}

// Climbs until a program is called by its own topQE or auxQE. If A runs at the top and calls B,
// which calls C, the way from C goes over B to A's data space. Each caller is read under the mutex
// of its program, and just one such mutex is held at a time.
DataSpace* TopLevelDataSpace(DSHeader* header) {
    for (;;) {
        const QE* caller;
        {
            const ThMutexScope lock(header->entryMutex);
            caller = header->caller;
        }
        if (!caller) return nullptr;
        if (caller == &header->topQE || caller == &header->auxQE) return header->dataSpace;
        header = caller->owner;
    }
}

// For kCleanRemove the result is 1 when something was removed and 0 otherwise; for other modes it
// is an error code.
int32_t RTSetCleanupProc(CleanupProc procedure, void* argument, int32_t mode) try {
    if (!gManager) return 0;
    if (mode == kCleanRemove) return gManager->Remove(Any(procedure), argument);
    if (mode == kCleanOnIdleWithVI) {
        DbgMsg(kDWarnInternal) << "RTSetCleanupProc shouldn't be called with mode == kCleanOnIdleWithVI";
        return 0;
    }
    // An unknown mode is logged but still goes on to Register.
    if (mode < 0 || mode > kCleanOnIdleWithVI) DbgMsg(kDWarnInternal) << "Unrecognized cleanup mode";
    return Register(Any(procedure), argument, mode);
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

// Refuses modes other than kCleanOnIdleWithVI and kCleanRemove, since for those Call would pass
// the argument without the VI.
int32_t RTSetCleanupProcWithVI(void (*procedure)(void* argument, VirtualInstrument* vi), void* argument,
                               int32_t mode) try {
    if (!gManager) return 0;
    if (mode == kCleanRemove) return gManager->Remove(Any(procedure), argument);
    if (mode == kCleanOnIdleWithVI) return Register(Any(procedure), argument, mode);
    DbgMsg(kDWarnInternal) << "RTSetCleanupProcWithVI shouldn't be called with mode != kCleanOnIdleWithVI";
    return 0;
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

// Needs no running program. The entry has no data space and no root, so the first fitting end or
// abort of the VI takes it. kCleanRemove ignores the VI and removes the procedure and argument
// everywhere.
MgErr SetCleanupProcForVI(VirtualInstrument* vi, CleanupProc procedure, void* argument, int32_t mode) try {
    if (!gManager || mode == kCleanOnClumpAbort) return kErrNone;
    if (mode == kCleanRemove)
        gManager->Remove(Any(procedure), argument);
    else
        gManager->Add({Any(procedure), argument, vi, nullptr, nullptr, mode});
    return kErrNone;
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

void CallCleanupProcs(DataSpace* topLevel) {
    if (!gManager) return;
    const std::vector<CleanupEntry> entries = gManager->Take(topLevel, false);
    // The report comes before the calls, while the arguments still refer to open things. Count
    // leaves out the entries just taken.
    if (topLevel && (ReportsLeaks() || IsTracing())) {
        std::vector<LeftOpen> leaks;
        for (const CleanupEntry& entry : entries)
            leaks.push_back({reinterpret_cast<const void*>(entry.procedure), entry.argument, entry.opener});
        ReportCleanupLeaks(*topLevel->Header()->vi, leaks, gManager->Count());
    }
    CallAll(entries);
}
void CallResetCleanupProcs(DataSpace* topLevel) {
    // Take would hand out all entries for a null data space, so null is stopped here.
    if (gManager && topLevel) CallAll(gManager->Take(topLevel, true));
}
void CallCleanupProcsOfVI(VirtualInstrument* vi) {
    if (gManager) CallAll(gManager->TakeOfVI(vi));
}
void CallClumpCleanupProcs(const DSHeader* header) {
    if (!gManager) return;
    for (const auto& [procedure, argument] : gManager->TakeOfClumps(header)) procedure(argument);
}
// Drops the procedures without calling them. The map is keyed by the header's address, and a later
// program at the same address would otherwise inherit them.
void ForgetClumpCleanupProcs(const DSHeader* header) {
    if (gManager) gManager->TakeOfClumps(header);
}
// Procedures for the abort of clumps are not counted.
size_t CountCleanupProcs() {
    return gManager ? gManager->Count() : 0;
}
