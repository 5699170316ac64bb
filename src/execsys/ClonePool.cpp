/*
 * Builds clones of reentrant programs and shares them among calls. ProgramClone::Make builds a VI,
 * a data space and, recursively, the clones for its calls; ClonePool::Fill puts such clones into a
 * pool. Claim and Release pass a clone through m_last without a lock where they can, and otherwise
 * use the free list and the waiting callers under the mutex. A caller that finds no clone waits
 * while Refill makes more on the UI thread. It leaves the waiting list with a clone, by an abort,
 * or with an error when Refill fails.
 */
#include "execsys/ClonePool.h"

#include <algorithm>
#include <new>

#include "execsys/Clumps.h"
#include "execsys/CodeProcs.h"
#include "execsys/DataSpace.h"
#include "execsys/PanelTransfer.h"
#include "execsys/PostedProcedures.h"
#include "execsys/Priorities.h"
#include "execsys/Reservations.h"
#include "execsys/SubVICalls.h"
#include "execsys/VIRuns.h"
#include "linker/DSLinkRefs.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "mgcore/Settings.h"
#include "mgcore/ThMutex.h"
#include "vi/Clones.h"
#include "vi/FPDCODataInterface.h"
#include "vi/VI.h"
#include "windows/MainLoop.h"

// The number of clones doubles with each level when each VI calls the next one twice. Such programs are refused before
// they take all memory.
static constexpr uint32_t kMostClones = 250000;
// The constructor and destructor keep the count, so a clone that Make gives up halfway is taken
// off again.
static uint32_t gClones;  // used on the UI thread

ProgramClone::ProgramClone() {
    gClones++;
}
ProgramClone::~ProgramClone() {
    gClones--;
    if (m_space) DataSpaceLinkRef::ReleaseClone(*m_space);
    // There is no VI when Make failed early. If no posted procedure keeps the VI, the members are
    // simply destroyed.
    if (!m_vi || !IsKeptByPostedProc(*m_vi)) return;
    // The members stand in the same order as in ProgramClone. They are destroyed in reverse: the
    // data space, then its VI, then the clones for its calls.
    struct Parts {
        std::vector<std::unique_ptr<ProgramClone>> callees;
        std::unique_ptr<VirtualInstrument> vi;
        std::unique_ptr<DataSpace> space;
    };
    // Moving the unique_ptr doesn't move the VI, so this reference stays good after m_vi has been
    // emptied.
    const VirtualInstrument& vi = *m_vi;
    // The allocation may throw, and no exception may leave a destructor.
    TryMgErr([&] {
        const auto parts = std::make_shared<Parts>();
        *parts = {std::move(m_callees), std::move(m_vi), std::move(m_space)};
        KeepForPostedProc(vi, parts);
    });
}

// Counts the instance itself and the clones below it. With two cloned calls that call nothing, the
// result is 3. With most = 2 the first call is counted with 1 left and the second with 0 left,
// which gives 3, or most + 1, and ends the count.
uint32_t ProgramClone::CountLike(const DataSpace* like, uint32_t most) {
    uint32_t count = 1;
    for (const SubVICall& call : SubVICallsOf(like->Header()))
        if (count <= most && call.dataSpace && call.dataSpace->IsClone())
            count += CountLike(call.dataSpace, most - count);
    return count;
}

// The master's own values are those of its last run.
static MgErr TakeDefaults(DSHeader* clone, DSHeader* master) {
    // Type and description of each control come from the master, the saved value from the clone's
    // VI, and the value is written into the clone's data. Controls without a saved record are
    // skipped.
    for (int32_t i = 0; const FPDCOInfo* const control = GetFPDCOInfo(master, i); i++) {
        const FPDCOData* const saved = clone->vi->FPData().GetDCORecord(i);
        if (!saved) continue;
        QXDataPtr value{DCOValueType(master, *control), DCODefaultData(clone, *control)};
        if (const MgErr err = value.CopyFrom(saved->defaultValue)) return err;
    }
    return kErrNone;
}

std::unique_ptr<ProgramClone> ProgramClone::Make(MgErr* err, DataSpace* like, const CloneSite& site) try {
    // The limit is checked before anything is made. With 249990 clones there is room for 10, so a
    // program that needs 11 is refused. The minimum keeps the subtraction from wrapping below
    // zero.
    const uint32_t room = kMostClones - std::min(gClones, kMostClones);
    *err = CountLike(like, room) > room ? kErrNoMemory : kErrNone;
    if (*err) return nullptr;
    std::unique_ptr<ProgramClone> clone(new ProgramClone);
    clone->m_vi.reset(NewCloneVI(err, *like->Header()->vi, site));
    if (*err) return nullptr;
    // The data space is made from the master even when like is itself a clone. From like come the
    // calls and which of them have their own clones.
    clone->m_space = DataSpace::Clone(err, like->Master(), true, clone->m_vi.get());
    if (!*err) *err = TakeDefaults(clone->m_space->Header(), like->Master()->Header());
    if (*err) return nullptr;
    const SubVICalls calls = SubVICallsOf(like->Header());
    SubVICall* own = SubVICallsOf(clone->m_space->Header()).first;
    for (const SubVICall& call : calls) {
        *own = call;
        // The copied entry still points to the clone that belongs to like. It gets a clone of its
        // own here; other calls go on sharing their data space.
        if (call.dataSpace && call.dataSpace->IsClone()) {
            clone->m_callees.push_back(Make(err, call.dataSpace, SiteOfCall(*clone->m_vi, call.callSite)));
            if (*err) return nullptr;
            own->dataSpace = clone->m_callees.back()->Space();
        }
        own++;
    }
    DataSpaceLinkRef::BindClone(*clone->m_space);
    *err = InitDataSpace(clone->m_space.get());
    if (*err) return nullptr;
    SetPriority(clone->m_space->Header(), clone->m_space->Header()->priority);
    return clone;
} catch (const std::bad_alloc&) {
    *err = kErrNoMemory;
    return nullptr;
}

ClonePool::ClonePool(DataSpace* master) : m_master(master) {
    // A constructor can't return an error, so it throws; AllocateClonePool turns that into
    // kErrNoMemory.
    if (ThMutexCreate(&m_mutex, "ClonePool")) throw std::bad_alloc();
}
ClonePool::~ClonePool() {
    // A posted Refill holds a bare pointer to this pool and must not run after it is gone. Events
    // for other pools stay in the queue.
    FlushQueuedEvents(
        [](const WEvent& event, uint64_t pool) {
            return event.what == weUserProc && event.data[0] == reinterpret_cast<uintptr_t>(Refill) &&
                   event.data[1] == pool;
        },
        reinterpret_cast<uintptr_t>(this));
    ThMutexDestroy(m_mutex);
}

// Clones come into use one by one, so after an error those made before it stay in the pool.
MgErr ClonePool::Fill(uint32_t count) try {
    for (uint32_t i = 0; i < count; i++) {
        MgErr err = kErrNone;
        // Numbers start at 1: in a pool of 3, the next clone gets number 4.
        const CloneSite site{m_master->Header()->vi->Identity(), 0, static_cast<int32_t>(m_clones.size() + 1)};
        m_clones.push_back(ProgramClone::Make(&err, m_master, site));
        // A failed Make has left a null pointer at the end of m_clones.
        if (err) {
            m_clones.pop_back();
            return err;
        }
        DataSpace* const space = m_clones.back()->Space();
        space->Header()->poolOfClone = this;
        SetPriority(space->Header(), m_master->Header()->priority);
        m_spaces.push_back(space);
        {
            const ThMutexScope lock(m_mutex);
            // m_free gets room for as many clones as m_clones can hold. Other threads use it
            // meanwhile, hence the lock.
            m_free.reserve(m_clones.capacity());  // Release then needs no memory
        }
        // This must come before Release, which may give the clone to a waiting caller at once.
        if (m_master->Header()->IsReserved()) ReserveUnreserveCloneDS(space, true);
        Release(space->Header());
    }
    return kErrNone;
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

MgErr ClonePool::CloneCallees() {
    return ProgramClone::MakeForCallsOf(m_clones);
}

// Counts the clones of this master among the callers. With a limit of 2, the third one found ends
// the walk, and AllowDeepRecursion then decides.
bool ClonePool::IsTooDeep(const QE& caller) const {
    const int32_t deepest = GetSetting("DeepestAllowableRecursion");
    int32_t depth = 0;
    for (const QE* one = &caller; one;) {
        const DSHeader* const program = one->owner;
        if (program->parallelOwner == m_master && ++depth > deepest) {
            int32_t isAllowed = 0;  // the setting also counts when it changes while programs run
            CfgGetDefault(FourCC("Bool"), "AllowDeepRecursion", &isAllowed);
            return !isAllowed;
        }
        const QE* const next = program->caller;
        // The walk ends at a program without a caller, or one called by an element of its own, as
        // at the top level.
        one = next == one || !next || next->owner == program ? nullptr : next;
    }
    return false;
}

// The caller holds m_mutex. The clone that came back last is taken first.
DSHeader* ClonePool::TakeFreeLocked() {
    if (m_free.empty()) return nullptr;
    DSHeader* const clone = m_free.back();
    m_free.pop_back();
    return clone;
}

DSHeader* ClonePool::Claim(QE* caller) {
    if (DSHeader* const clone = m_last.exchange(nullptr)) return clone;
    {
        const ThMutexScope lock(m_mutex);
        if (DSHeader* const clone = TakeFreeLocked()) return clone;
    }
    bool waits = false;
    // The depth is checked without the lock, as it walks the callers and may read the
    // configuration. A clone may come back during that time, so the free list is looked at again
    // afterwards.
    if (!IsTooDeep(*caller)) {
        const ThMutexScope lock(m_mutex);
        if (DSHeader* const clone = TakeFreeLocked()) return clone;
        // One posted Refill serves all who wait. PostUserProcEvent returns an error code, so the
        // flag is set when posting succeeded.
        if (!m_isRefilling) m_isRefilling = !PostUserProcEvent(Refill, reinterpret_cast<uintptr_t>(this), 0, 0, 0);
        waits = m_isRefilling;
        if (waits) {
            m_waiting.push_back(caller);
            // The order matters: first the caller is in the list, then m_waits is set, then m_last
            // is looked at. Release stores into m_last first and looks at m_waits afterwards, so
            // at least one side sees the other.
            m_waits = true;
            // A clone that came back meanwhile without the lock may have missed the waiting caller.
            if (DSHeader* const clone = m_last.exchange(nullptr)) {
                // The mutex has been held since the push, so the last caller in the list is still
                // this one.
                m_waiting.pop_back();
                m_waits = !m_waiting.empty();
                return clone;
            }
        }
    }
    // The recursion is too deep, or Refill couldn't be posted.
    if (!waits) ReportNoClone(caller);
    return nullptr;
}

void ClonePool::Release(DSHeader* clone) {
    DSHeader* none = nullptr;
    if (!m_waits && m_last.compare_exchange_strong(none, clone)) {
        // A caller may have begun to wait since the first look, so the clone is taken back for it.
        // Null means that another caller has already claimed the clone.
        clone = m_waits ? m_last.exchange(nullptr) : nullptr;
        if (!clone) return;
    }
    const ThMutexScope lock(m_mutex);
    // The first caller in line gets the clone. EnterWaited is false for an aborted caller, and
    // then the next one is tried. After it returns true the clone belongs to its new caller.
    while (!m_waiting.empty()) {
        QE* const next = m_waiting.front();
        m_waiting.erase(m_waiting.begin());
        m_waits = !m_waiting.empty();
        if (EnterWaited(clone, next)) return;
    }
    // Needs no memory, thanks to the room reserved in Fill.
    m_free.push_back(clone);
}

void ClonePool::ReportNoClone(QE* caller) const {
    DSHeader* const program = caller->owner;
    const int32_t source = caller->callSite ? caller->callSite->number : 0;
    WaitForAbort(caller, false, {program, source, kErrNoClone, m_master->Header()->vi});
}

// Serves aborted callers. Release and this method take callers out under the same mutex, so just
// one of them lets a caller go on.
bool ClonePool::EndWait(QE* caller) {
    {
        const ThMutexScope lock(m_mutex);
        if (!caller->rAction || !std::erase(m_waiting, caller)) return false;
        m_waits = !m_waiting.empty();
    }
    GoOn(caller);
    return true;
}

// Goes round until nobody waits, since more callers may come during Fill. m_isRefilling stays set
// until then, so that they don't post another event.
void ClonePool::Refill(uint64_t argument, uint64_t, uint64_t, uint64_t) {
    auto* const pool = reinterpret_cast<ClonePool*>(argument);
    for (;;) {
        uint32_t wanted;
        {
            const ThMutexScope lock(pool->m_mutex);
            wanted = static_cast<uint32_t>(pool->m_waiting.size());
            pool->m_isRefilling = wanted != 0;
            if (!wanted) return;
        }
        // Fill passes each new clone to Release, which serves the waiting callers. If clones came
        // back from other calls meanwhile, the surplus goes to later calls.
        const MgErr err = pool->Fill(wanted);
        if (!err) continue;
        std::vector<QE*> failed;
        {
            const ThMutexScope lock(pool->m_mutex);
            // The failed callers leave the list under the lock, so that neither Release nor
            // EndWait can let them go on as well. Their errors are reported without the lock.
            failed.swap(pool->m_waiting);
            pool->m_waits = false;
            pool->m_isRefilling = false;
        }
        for (QE* const caller : failed) pool->ReportNoClone(caller);
        return;
    }
}

MgErr AllocateClonePool(DataSpace* master) try {
    constexpr int32_t kMost = 100;
    DSHeader* const program = master->Header();
    if (master->IsClone() || program->clonePool) {
        DbgMsg(kDWarn) << (master->IsClone() ? "Only Real VIs can allocate a clone pool."
                                             : "Already have a clone pool.");
        return kErrBadArg;
    }
    const int32_t first = GetSetting("initialClonePoolSize");
    std::unique_ptr<ClonePool> pool(new ClonePool(master));
    // A negative setting gives 1 clone, and 250 gives 100. With 0 the pool starts empty, and the
    // first call has to wait for Refill.
    if (const MgErr err = pool->Fill(first < 0 ? 1 : static_cast<uint32_t>(std::min(first, kMost)))) return err;
    // The header gets the pool after Fill has succeeded; on an error the unique_ptr deletes the
    // pool with the clones made so far.
    program->clonePool = pool.release();
    return kErrNone;
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}
