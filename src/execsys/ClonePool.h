// Reentrant programs run several calls at a time, each in a clone: an instance with values of its own. Either each call
// in the code has its clone, or all calls share a pool of them.
#pragma once
#include <memory>
#include <vector>

#include "execsys/DSHeader.h"

struct CloneSite;

class ProgramClone {
public:
    // Like another instance, and with clones of its own where that one's calls have them. Null and an error when it
    // fails.
    static std::unique_ptr<ProgramClone> Make(MgErr* err, DataSpace* like, const CloneSite& site);
    ~ProgramClone();
    // How many Make makes, with those of the calls. The count ends at most + 1.
    static uint32_t CountLike(const DataSpace* like, uint32_t most);
    DataSpace* Space() const { return m_space.get(); }
    // For each call of a program that has a clone of its own and none yet. withTheirs: also for the calls of the
    // clones, which may have come before what they call.
    static MgErr MakeForCalls(DSHeader* caller, std::vector<std::unique_ptr<ProgramClone>>* clones, bool withTheirs);
    static MgErr MakeForCallsOf(const std::vector<std::unique_ptr<ProgramClone>>& clones);

private:
    ProgramClone();
    std::vector<std::unique_ptr<ProgramClone>> m_callees;
    std::unique_ptr<VirtualInstrument> m_vi;
    std::unique_ptr<DataSpace> m_space;
};

// No thread stands still for a clone: who finds none waits in the pool until one comes back, or until the UI thread has
// made more.
class ClonePool {
public:
    explicit ClonePool(DataSpace* master);  // empty
    ~ClonePool();                           // nobody uses a clone any more
    ClonePool(const ClonePool&) = delete;
    ClonePool& operator=(const ClonePool&) = delete;

    MgErr Fill(uint32_t count);                                         // so many more; on the UI thread
    MgErr CloneCallees();                                               // those that came after the clones; as well
    const std::vector<DataSpace*>& Clones() const { return m_spaces; }  // as well

    // Null: the caller goes on in a clone later, or its error has been reported.
    DSHeader* Claim(QE* caller);
    void Release(DSHeader* clone);
    bool EndWait(QE* caller);  // false when it does not wait here

private:
    static void Refill(uint64_t pool, uint64_t, uint64_t, uint64_t);
    bool IsTooDeep(const QE& caller) const;
    DSHeader* TakeFreeLocked();
    void ReportNoClone(QE* caller) const;

    DataSpace* const m_master;
    std::vector<std::unique_ptr<ProgramClone>> m_clones;
    std::vector<DataSpace*> m_spaces;
    std::atomic<DSHeader*> m_last{nullptr};  // given back last, for the next who comes
    std::atomic<bool> m_waits{false};        // whether somebody does
    ThMutex m_mutex = nullptr;               // guards what follows; a run queue's comes after it
    std::vector<DSHeader*> m_free;
    std::vector<QE*> m_waiting;  // in the order of their calls
    bool m_isRefilling = false;
};

// Where a clone goes back to. Null for one that has a caller of its own, though its master may have a pool.
inline ClonePool* PoolOfClone(const DSHeader* clone) {
    return clone->poolOfClone;
}

// For a reentrant program whose calls share clones. 1: it has a pool already.
MgErr AllocateClonePool(DataSpace* master);
