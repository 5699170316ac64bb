// Reads and writes in the background of a session. The library writes into memory that belongs to the transfer. The
// memory stays until the transfer has finished or the session is closed, even when the program has gone.
#pragma once
#include <list>
#include <memory>
#include <mutex>
#include <vector>

#include "IO/VisaLibrary.h"
#include "mgcore/MemoryManager.h"

struct VisaTransfer {
    const void* owner = nullptr;  // the record of the node that waits; null: nobody waits any more
    bool isRead = false;
    AutoDSHandle<LStrHandle> data{};
    bool isStarted = false;  // false: the library had no room yet
    ViJobId job = 0;
    bool isDone = false;
    ViStatus status = 0;  // valid, as the next fields, when the transfer is done
    uint32_t returned = 0;
};

class VisaTransfers {
public:
    // Answers kViInProgress when the library has no room now. Then call it again.
    ViStatus Start(ViSession session, const void* owner, bool isRead, AutoDSHandle<LStrHandle> data);
    ViStatus StartAgain(ViSession session, const void* owner);
    // Takes finished transfers from the library, and waits for the owner's. 0: it has finished, or there is none.
    ViStatus Wait(ViSession session, const void* owner, uint32_t timeoutMs);
    void Stop(ViSession session, const void* owner, MgErr* status);
    bool Take(const void* owner, VisaTransfer* finished);  // false while the transfer is under way
    bool Has(const void* owner);
    void Forget(const void* owner);  // a running transfer keeps its memory

    // Call it when the session stays open and nobody waits any more. Running transfers are stopped, and keep their
    // memory until the library has gone, since some instruments write late.
    static void LeaveToLibrary(ViSession session, const std::shared_ptr<VisaTransfers>& transfers);
    static void FreeThoseLeft();

private:
    struct Completion {
        ViJobId job;
        ViStatus status;
        uint32_t returned;
    };
    VisaTransfer* FindLocked(const void* owner);
    ViStatus Begin(ViSession session, const void* owner);
    void Note(ViSession event, const void* owner);
    void FinishLocked(const Completion& completion, VisaTransfer& transfer);

    std::mutex m_mutex;  // guards the fields below; not held while the library works
    std::list<VisaTransfer> m_transfers;
    std::vector<Completion> m_early;  // finished transfers whose number isn't known yet
    bool m_hasQueue = false;          // the session tells which transfers have finished
    std::shared_ptr<VisaTransfers> m_nextLeft;
};
