#include "execsys/PostedProcedures.h"

#include <algorithm>
#include <atomic>
#include <mutex>
#include <new>
#include <utility>
#include <vector>

#include "execsys/DSHeader.h"
#include "execsys/EContext.h"
#include "mgcore/DebugStream.h"
#include "mgcore/Lasting.h"
#include "mgcore/QXExcept.h"
#include "vi/VI.h"
#include "vi/VIDisposal.h"
#include "vi/VISet.h"
#include "windows/MainLoop.h"
#include "windows/TrackingLoop.h"

struct PostedProcRecord {
    ExecPostedProc procedure;
    PostedProcBlock* block;
    const DSHeader* program;  // null when the program has gone
    uint32_t callCount;       // a different count means that the caller doesn't wait any more
};

namespace {

std::atomic<ExecPostedProc> gProcedures[kPostedProcs];

// The records of procedures for which callers wait, and their mutex.
std::mutex gMutex;
std::vector<PostedProcRecord*>& Pending() {
    static Lasting<std::vector<PostedProcRecord*>> pending;
    return *pending;
}

void Free(PostedProcRecord* record) {
    {
        const std::lock_guard hold(gMutex);
        std::erase(Pending(), record);
    }
    delete record;
}

// A procedure that runs on the UI thread just now. It may open a loop in which the program is aborted, and its VI
// closed. The procedure uses the program's memory, or its callers': that stays until the procedure is over.
class AtWork {
public:
    explicit AtWork(DSHeader* program) : m_first(Kept().size()) {
        TryMgErr([&] {
            for (; program && program->vi; program = CallerDataSpace(program))
                Kept().push_back({program->vi, program->vi->GetMasterVI(), false, {}});
        });
    }
    ~AtWork() {
        while (Kept().size() > m_first) {
            const KeptVI one = std::move(Kept().back());
            Kept().pop_back();
            if (one.isWanted && IsValidVI(one.master) && !IsVIInUse(*one.master)) PostCloseVI(*one.master);
        }
    }
    AtWork(const AtWork&) = delete;
    AtWork& operator=(const AtWork&) = delete;
    static bool Keeps(const VirtualInstrument& vi) {
        bool keeps = false;
        for (KeptVI& one : Kept())
            if (one.vi == &vi || one.master == &vi) keeps = one.isWanted = true;
        return keeps;
    }
    static void Keep(const VirtualInstrument& vi, std::shared_ptr<void> memory) {
        const auto first = std::ranges::find(Kept(), &vi, &KeptVI::vi);
        if (first != Kept().end()) first->memory = std::move(memory);
    }

private:
    struct KeptVI {
        const VirtualInstrument* vi;   // the program's VI, or a caller's; only for comparisons, since a clone may go
        VirtualInstrument* master;     // the VI itself unless it is a clone
        bool isWanted;                 // other code has asked for the VI, mostly to close it
        std::shared_ptr<void> memory;  // memory that would have been freed meanwhile
    };
    static std::vector<KeptVI>& Kept() {  // the VIs of all procedures at work, of which one may run inside of another
        static Lasting<std::vector<KeptVI>> all;
        return *all;
    }
    const size_t m_first;
};

void Run(uint64_t argument, uint64_t, uint64_t, uint64_t) {
    auto* const record = reinterpret_cast<PostedProcRecord*>(argument);
    if (!PostedProcRecIsValid(record)) return Free(record);
    const AtWork atWork(record->block->caller ? record->block->caller->owner : nullptr);
    if (!record->procedure(record->block)) PostedProcRecFire(record);
}

// True on the UI thread, unless the operation has to wait for a loop to end, or the user holds the mouse.
bool MayRunNow(const QE* caller, int32_t loop) {
    const auto kind = static_cast<LoopKind>(loop);
    const bool needsRoot =
        kind == LoopKind::kRoot || kind == LoopKind::kRootNotTracking || kind == LoopKind::kRootForCode;
    return loop >= 0 && IsUIThreadContext() && !WIsTracking() && GetCurrentQE() == caller &&
           !(needsRoot && LoopNesting() > 1);
}

}  // namespace

MgErr RegisterExecPostedProc(int32_t number, ExecPostedProc procedure) {
    if (!procedure) DbgMsg(kDWarnInternal) << "RegisterExecPostedProc : fnPtr should not be NULL";
    if (!procedure || number < 0 || number >= kPostedProcs) return kErrBadArg;
    gProcedures[number] = procedure;
    return kErrNone;
}

uint32_t ExecPostedProcRecPost(DSHeader* program, PostedProcBlock* block, int32_t number, int32_t loop) {
    const ExecPostedProc procedure = number >= 0 && number < kPostedProcs ? gProcedures[number].load() : nullptr;
    if (!procedure) {
        DbgMsg(kDWarn) << "GetExecPostedProcFromSelector : Unabled to map whichProc (" << number
                       << ") to ExecPostedProc";
        return 0;
    }
    auto* const record = new (std::nothrow) PostedProcRecord{procedure, block, program, program->callCount};
    block->record = record;
    if (!record) {
        DbgMsg(kDWarn) << "There is no memory for a posted procedure";
        return 0;
    }
    try {
        const std::lock_guard hold(gMutex);
        Pending().push_back(record);
    } catch (const std::bad_alloc&) {
        delete record;
        return 0;
    }
    if (MayRunNow(block->caller, loop)) {
        const uint32_t result = procedure(block);
        if (!result)
            Free(record);
        else
            OnOccurrence(block->waitHandler, 0);  // sets the wait, which may have ended meanwhile
        return result;
    }
    // The wait is set first, because the caller may go on at any time after the event.
    OnOccurrence(block->waitHandler, 1);
    const auto loopKind = static_cast<LoopKind>(loop & INT32_MAX);
    if (const MgErr err =
            PostUserProcEvent(Run, reinterpret_cast<uintptr_t>(record), 0, 0, 0, false, nullptr, loopKind)) {
        DbgMsg(kDWarn) << "A procedure cannot be posted: " << err;
        CancelOnOccur(block->waitHandler);
        Free(record);
        return 0;
    }
    return 1;
}

bool IsKeptByPostedProc(const VirtualInstrument& vi) {
    return IsUIThreadContext() && AtWork::Keeps(vi);
}
void KeepForPostedProc(const VirtualInstrument& vi, std::shared_ptr<void> memory) {
    AtWork::Keep(vi, std::move(memory));
}

static bool IsValidLocked(const PostedProcRecord& record) {
    return record.program && record.program->callCount == record.callCount;
}
bool PostedProcRecIsValid(const PostedProcRecord* record) {
    const std::lock_guard hold(gMutex);
    return IsValidLocked(*record);
}

void PostedProcRecFire(PostedProcRecord* record) {
    MagicCookie done = 0;
    {
        const std::lock_guard hold(gMutex);  // the block may go with its program meanwhile
        if (IsValidLocked(*record)) done = record->block->done;
    }
    const MgErr err = done ? Occur(done) : MgErr{kErrNone};
    if (err) DbgMsg(kDWarn) << "PostedProc's Occur failed. Error: " << err;
    Free(record);
}

void ForgetPostedProcs(const DSHeader* program) {
    const std::lock_guard hold(gMutex);
    for (PostedProcRecord* const record : Pending())
        if (record->program == program) record->program = nullptr;
}
