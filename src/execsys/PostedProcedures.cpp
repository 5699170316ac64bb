#include "execsys/PostedProcedures.h"

#include <algorithm>
#include <atomic>
#include <mutex>
#include <new>
#include <set>
#include <utility>
#include <vector>

#include "execsys/DSHeader.h"
#include "execsys/EContext.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "vi/VI.h"
#include "vi/VIDisposal.h"
#include "windows/MainLoop.h"
#include "windows/TrackingLoop.h"

struct PostedProcRecord {
    ExecPostedProc procedure;
    PostedProcBlock* block;
    const DSHeader* program;  // null once it has gone
    uint32_t callCount;       // any call or return since then means that the caller does not wait any more
};

namespace {

std::atomic<ExecPostedProc> gProcedures[kPostedProcs];

// Those that somebody waits for.
std::mutex gMutex;
std::vector<PostedProcRecord*>& Pending() {
    static auto& pending = *new std::vector<PostedProcRecord*>;
    return pending;
}

void Free(PostedProcRecord* record) {
    {
        const std::lock_guard hold(gMutex);
        std::erase(Pending(), record);
    }
    delete record;
}

// A procedure that runs on the UI thread just now. It may open a loop in which the program is aborted, and somebody
// closes its VI. What the procedure reads and writes lies in the program's memory: that stays until the procedure is
// over.
class AtWork {
public:
    explicit AtWork(DSHeader* program) : m_outer(std::exchange(gInnermost, this)) {
        TryMgErr([&] {
            for (; program && program->vi; program = CallerDataSpace(program)) m_vis.push_back(program->vi);
        });
    }
    ~AtWork() {
        gInnermost = m_outer;
        for (VirtualInstrument* const vi : m_toClose)
            if (!IsVIInUse(*vi)) PostCloseVI(*vi);
    }
    AtWork(const AtWork&) = delete;
    AtWork& operator=(const AtWork&) = delete;
    static bool Keeps(const VirtualInstrument& vi) {
        bool keeps = false;
        for (AtWork* one = gInnermost; one; one = one->m_outer)
            for (VirtualInstrument* const its : one->m_vis)
                if (its == &vi || its->GetMasterVI() == &vi)
                    keeps = true, TryMgErr([&] { one->m_toClose.insert(its); });
        return keeps;
    }

private:
    std::vector<VirtualInstrument*> m_vis;   // the program's and those of its callers
    std::set<VirtualInstrument*> m_toClose;  // somebody has asked for them, mostly to close them
    AtWork* const m_outer;
    static AtWork* gInnermost;
};
AtWork* AtWork::gInnermost;

void Run(uint64_t argument, uint64_t, uint64_t, uint64_t) {
    auto* const record = reinterpret_cast<PostedProcRecord*>(argument);
    if (!PostedProcRecIsValid(record)) return Free(record);
    const AtWork atWork(record->block->caller ? record->block->caller->owner : nullptr);
    if (!record->procedure(record->block)) PostedProcRecFire(record);
}

// On the UI thread, unless the operation has to wait for a loop to end, or the user holds the mouse.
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
            OnOccurrence(block->waitHandler, 0);  // also when it has ended meanwhile
        return result;
    }
    // Armed before, because the caller may go on at any time after that.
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
        const std::lock_guard hold(gMutex);  // the block may go with its program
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
