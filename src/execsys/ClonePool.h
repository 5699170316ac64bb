// Reentrant programs run several calls at a time, each in a clone: an instance with values of its own. Either each call
// in the code has its own clone, or all calls share a pool of clones.
#pragma once
#include <memory>
#include <vector>

#include "execsys/DSHeader.h"

struct CloneSite;

class ProgramClone {
public:
    // Makes a clone like another instance. Calls in its code get clones of their own where the other instance's calls
    // have them. Null and an error when it fails.
    static std::unique_ptr<ProgramClone> Make(MgErr* err, DataSpace* like, const CloneSite& site);
    ~ProgramClone();
    // How many clones Make would make, including those for calls. Stops counting at most + 1.
    static uint32_t CountLike(const DataSpace* like, uint32_t most);
    DataSpace* Space() const { return m_space.get(); }
    // Makes the missing clones for the calls of a program that are to have one of their own. withTheirs: also for the
    // calls of these clones, which may be older than the called programs.
    static MgErr MakeForCalls(DSHeader* caller, std::vector<std::unique_ptr<ProgramClone>>* clones, bool withTheirs);
    static MgErr MakeForCallsOf(const std::vector<std::unique_ptr<ProgramClone>>& clones);
    // Asks about each of these clones, and those for their calls, until the answer is true.
    static bool Any(const std::vector<std::unique_ptr<ProgramClone>>& clones, bool (*ask)(VirtualInstrument& clone));

private:
    ProgramClone();
    std::vector<std::unique_ptr<ProgramClone>> m_callees;
    std::unique_ptr<VirtualInstrument> m_vi;
    std::unique_ptr<DataSpace> m_space;
};

// A pool of clones, for which no thread stands still: a caller that finds none waits in the pool until one comes back,
// or until the UI thread has made more.
class ClonePool {
public:
    explicit ClonePool(DataSpace* master);  // the new pool is empty
    ~ClonePool();                           // call it when no clone is in use any more
    ClonePool(const ClonePool&) = delete;
    ClonePool& operator=(const ClonePool&) = delete;

    MgErr Fill(uint32_t count);  // adds so many clones; on the UI thread
    // Makes clones of programs that are newer than the pool's clones; on the UI thread.
    MgErr CloneCallees();
    const std::vector<DataSpace*>& Clones() const { return m_spaces; }  // on the UI thread
    bool Any(bool (*ask)(VirtualInstrument& clone)) const { return ProgramClone::Any(m_clones, ask); }

    // Takes a clone for a call. Null: the caller goes on in a clone later, or its error has been reported.
    DSHeader* Claim(QE* caller);
    void Release(DSHeader* clone);
    bool EndWait(QE* caller);  // false when the caller doesn't wait here

private:
    static void Refill(uint64_t pool, uint64_t, uint64_t, uint64_t);
    bool IsTooDeep(const QE& caller) const;
    DSHeader* TakeFreeLocked();
    void ReportNoClone(QE* caller) const;

    DataSpace* const m_master;
    std::vector<std::unique_ptr<ProgramClone>> m_clones;
    std::vector<DataSpace*> m_spaces;
    std::atomic<DSHeader*> m_last{nullptr};  // the clone that came back last, for the next caller
    std::atomic<bool> m_waits{false};        // whether callers wait
    ThMutex m_mutex = nullptr;               // guards the members below; is taken before the mutex of a run queue
    std::vector<DSHeader*> m_free;
    std::vector<QE*> m_waiting;  // in the order of their calls
    bool m_isRefilling = false;
};

// The pool to which a clone goes back. Null for a clone that belongs to one call, though its master may have a pool.
inline ClonePool* PoolOfClone(const DSHeader* clone) {
    return clone->poolOfClone;
}

// Makes the pool for a reentrant program whose calls share clones. kErrBadArg: the program has a pool already.
MgErr AllocateClonePool(DataSpace* master);
