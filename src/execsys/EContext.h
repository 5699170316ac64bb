// The state of a thread that runs programs. Other threads read its words, and ask the thread through them to pause or
// to end.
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
    // The caller of the subroutine that runs here; the thread runs nothing else meanwhile.
    QE* subroutineCaller = nullptr;
    std::atomic<int32_t> breakCounter{0};  // 40: 0 asks the running code to give control back
    uint32_t reserved44 = 0;
    ThThread thread = nullptr;
    std::atomic<uint32_t> threadActive{0};
    std::atomic<uint32_t> executing{0};
    uint32_t observed = 0;  // see ObservedBits
    int32_t priority = 0;
    uint32_t threadGroup = 0;
    // 76: a break was asked for within a subroutine: the caller gives control back for it.
    bool owesBreak = false;
    std::atomic<const DSHeader*> code{nullptr};  // the program whose run procedure is on this thread's stack
    // 88: the runner ends with this element; changed under the queue's mutex.
    QE* synchronousTarget = nullptr;
    int32_t errorWord = 0;  // 96: written by compiled code, for its error report
    uint32_t yieldsAll = 0;
    // 104: the program that the observers believe to run here, see ExecObservers.h.
    std::atomic<DSHeader*> observedProgram{nullptr};
    QE* externalCall = nullptr;
    std::atomic<uint32_t> threadStarted{0};
    uint32_t handlesOS = 1;  // waits of this thread serve the user interface
    ThEvent wakeEvent = nullptr;
    uint32_t dequeueKey = 0;                        // not 0: takes only elements of data spaces with this key
    enum Rest : uint32_t { kBusy, kIdle, kComes };  // kIdle: waits for work; kComes: was woken and has yet to look
    std::atomic<Rest> rest{kBusy};                  // 140: changed under the queue's mutex
    QE* observedElement = nullptr;
    std::atomic<uint32_t> pauseWord{0};  // 1 during a call or a return without a lock
    std::atomic<uint32_t> resetFlag{0};  // set while programs are being aborted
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

void* NewL1CacheBlock();  // 32 KB, or null; the thread frees the block in l1Block when it ends

EContext* GetCurrentEContext();                     // null on a thread that runs no programs
void DescribeExecContext(char* text, size_t size);  // describes in reports what the thread executes: "[ExecSys:..."
void SetCurrentEContext(EContext* context);
QE* GetCurrentQE();
bool IsUIThreadContext();
