// The state of a thread that runs programs. Its words are read by other threads, which ask it to pause or to end.
#pragma once
#include <atomic>
#include <cstddef>

#include "execsys/RunQueue.h"

struct alignas(64) EContext {
    static constexpr uint32_t kTag = 0x58544345;  // "ECTX"

    uint32_t tag = kTag;
    RunQ* queue = nullptr;
    uint32_t queueIndex = 0;
    int32_t execSystem = 0;
    QE* currentElement = nullptr;
    QE* subroutineCaller = nullptr;        // whose call runs here; the thread runs nothing else meanwhile
    std::atomic<int32_t> breakCounter{0};  // 40: 0 asks the running code to give control back
    uint32_t reserved44 = 0;
    ThThread thread = nullptr;
    std::atomic<uint32_t> threadActive{0};
    std::atomic<uint32_t> executing{0};
    uint32_t observed = 0;  // see ObservedBits
    int32_t priority = 0;
    uint32_t threadGroup = 0;
    bool owesBreak = false;                      // 76: it was asked within a subroutine: the caller lets go for it
    std::atomic<const DSHeader*> code{nullptr};  // whose run procedure is on this thread's stack
    QE* synchronousTarget = nullptr;             // 88: the runner ends with it; changed under the queue's mutex
    int32_t errorWord = 0;                       // 96: of compiled code, for its error report
    uint32_t yieldsAll = 0;
    std::atomic<DSHeader*> observedProgram{nullptr};  // 104: as its observers know, see ExecObservers.h
    QE* externalCall = nullptr;
    std::atomic<uint32_t> threadStarted{0};
    uint32_t handlesOS = 1;  // its waits serve the user interface
    ThEvent wakeEvent = nullptr;
    uint32_t dequeueKey = 0;                        // only takes elements of data spaces with it; 0 for all
    enum Rest : uint32_t { kBusy, kIdle, kComes };  // idle: it waits for work; comes: it was woken and has yet to look
    std::atomic<Rest> rest{kBusy};                  // 140: changed under the queue's mutex
    QE* observedElement = nullptr;
    std::atomic<uint32_t> pauseWord{0};  // 1 while it calls or returns without a lock
    std::atomic<uint32_t> resetFlag{0};  // while programs are being aborted
    std::atomic<uint32_t> active{1};     // 0 ends its runner
    uint32_t stopRequested = 0;
    EContext* parent = nullptr;
    void* l1Block = nullptr;  // 176: scratch memory for the elements that run here; compiled code makes it on demand

    bool SynchronousRunEnded() const {
        return synchronousTarget && !synchronousTarget->callState && !synchronousTarget->rAction;
    }
};
static_assert(sizeof(EContext) == 192 && offsetof(EContext, breakCounter) == 40 && offsetof(EContext, errorWord) == 96);
static_assert(offsetof(EContext, l1Block) == 176);

void* NewL1CacheBlock();  // 32 KB, or null; the context's thread frees what it finds in l1Block when it ends

EContext* GetCurrentEContext();                     // null on a thread that runs no programs
void DescribeExecContext(char* text, size_t size);  // for reports, what the thread executes: "[ExecSys:..."
void SetCurrentEContext(EContext* context);
QE* GetCurrentQE();
bool IsUIThreadContext();
