// Reads and writes of a session that programs don't wait for. The library writes into memory of the transfer, which
// stays until it has finished or the session is closed, whatever becomes of the program.
#pragma once
#include <list>
#include <mutex>
#include <vector>

#include "IO/VisaLibrary.h"
#include "mgcore/MemoryManager.h"

struct VisaTransfer {
    const void* owner = nullptr;  // whoever waits for it: the record of a node; null: nobody any more
    bool isRead = false;
    AutoDSHandle<LStrHandle> data{};
    bool isStarted = false;  // the library had no room before
    ViJobId job = 0;
    bool isDone = false;
    ViStatus status = 0;  // when it is done, here and below
    uint32_t returned = 0;
};

class VisaTransfers {
public:
    // Answers kViInProgress when the library has no room now: Start may be called again.
    ViStatus Start(ViSession session, const void* owner, bool isRead, AutoDSHandle<LStrHandle> data);
    ViStatus StartAgain(ViSession session, const void* owner);
    // Takes what has finished from the library, and waits for the owner's. 0: it has finished, or there is none.
    ViStatus Wait(ViSession session, const void* owner, uint32_t timeoutMs);
    void Stop(ViSession session, const void* owner, MgErr* status);
    bool Take(const void* owner, VisaTransfer* finished);  // false while it is under way
    bool Has(const void* owner);
    void Forget(const void* owner);  // what still runs keeps its memory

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

    std::mutex m_mutex;  // guards what follows; free while the library works
    std::list<VisaTransfer> m_transfers;
    std::vector<Completion> m_early;  // of transfers whose number is not known yet
    bool m_hasQueue = false;          // the session tells what has finished
};
