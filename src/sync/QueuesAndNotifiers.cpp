// A queue is a buffer with two lists of clumps: readers that wait for elements, and writers that wait for room. A
// notifier has room for one element, which every send replaces. Locks are taken in this order: the factory's, the
// object's, that of all sends. A writer waits only while the queue is full, or while another writer that was woken
// hasn't run yet. The program of that one may end before it runs: so a reader that waits for an element wakes the next
// writer.
#include <algorithm>
#include <atomic>
#include <map>
#include <memory>
#include <new>
#include <optional>
#include <string>
#include <type_traits>
#include <utility>
#include <vector>

#include "context/ContextService.h"
#include "events/ProgramEvents.h"
#include "events/UserEvents.h"
#include "execsys/DSHeader.h"
#include "execsys/ExecContext.h"
#include "execsys/LeakReport.h"
#include "mgcore/CookieManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/StringUtils.h"
#include "mgcore/ThMutex.h"
#include "objmgr/RefnumPredicates.h"
#include "qxrt/Errors.h"
#include "sync/ElementBuffer.h"
#include "sync/SendNumbers.h"
#include "sync/SyncObjects.h"
#include "sync/SyncTraces.h"
#include "sync/Waiters.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDOMIdImp.h"
#include "typedesc/DSTM.h"

// Lets a wait with history keep a separate number for each notifier. A new entry holds 0, which
// counts as nothing seen. It has to be a container like std::map, whose entries keep their
// addresses while others are added: the address of one is handed to Fetch.
struct SeqCountMap {
    std::map<uint32_t, uint32_t> lastSeen;  // the number of the last notification that was seen, by refnum
    size_t room = 1000;                     // when there are so many, those of notifiers that have gone are dropped
};

namespace {

// Hosts have no context. They share queues and notifiers with the VIs of the application.
uint64_t OrMain(uint64_t context) {
    return context ? context : GetMainContextNumber();
}
uint64_t ContextOf(const QE* clump) {
    return OrMain(clump ? DataSpaceContext(clump->owner) : 0);
}

// A queue or a notifier. Units are recycled and never freed: a thread that finds one by its refnum may lock it at any
// time, and then sees in refnums whether it is still the same object.
class MechUnit {
public:
    // Turns the unit into a new object, or into an unused one when Retire passes an empty name and
    // a null type. The buffer is destroyed and built again because its type and limits are const
    // members; this also frees the elements. The name comes first, since copying it can throw and
    // must not leave a destroyed buffer behind. Refnums, waiting lists and the cookie count are
    // left alone.
    void Become(uint64_t newContext, const std::string& newName, const TDImpPtr& type, int32_t maximum, bool lossy) {
        const ThMutexScope lock(mutex);
        name = newName;
        context = newContext;
        std::destroy_at(&buffer);
        std::construct_at(&buffer, type, maximum, lossy);
        lastSequence = 0;
    }
    // Searches from both ends: some programs obtain an object in a loop and release none, and then use the first
    // refnums and the last ones.
    auto Find(uint32_t refnum) const {
        for (auto first = refnums.begin(), last = refnums.end(); first != last; ++first) {
            if (*first == refnum) return first;
            if (*--last == refnum) return last;
            // With three refnums, the second round checks the middle one from both sides and stops
            // here. Going on would move first past last, and the loop would miss its end.
            if (first == last) break;
        }
        return refnums.end();
    }
    bool Has(uint32_t refnum) const { return Find(refnum) != refnums.end(); }

    ThMutex mutex = nullptr;  // guards the fields below
    uint64_t context = 0;
    std::string name;
    CircularQXDataBuffer buffer{GetNullTDR(), 1, false};
    SynchRec readers, writers;
    std::deque<uint32_t> refnums;  // all open refnums of the object
    uint64_t lastSequence = 0;     // the number of a notifier's last send
    // Counts the unit's refnums that still exist in the jar. It can be higher than refnums.size(),
    // since a closed refnum lives on in the jar while a Use holds it. The thread that brings it to
    // 0 retires the unit.
    std::atomic<int32_t> cookies{0};
    MechUnit* nextFree = nullptr;  // the next unused unit; guarded by the factory's mutex
};

// Holds all queues or all notifiers: the jar leads from refnums to units, m_names from names to
// units, and m_free chains the unused ones. An operation looks up its unit, locks the unit's mutex
// and then calls Check, because the object may have been closed in between. Reads and writes that
// have a record answer kDidNotWait when they finish at once; otherwise StartWait takes the record
// over.
class MechFactory {
public:
    MechFactory(bool isNotifier, CleanupProc cleanup) : m_isNotifier(isNotifier), m_cleanup(cleanup) {}
    MgErr Init();
    void ReleaseAll();

    // nodeId, here and below: only for traces.
    MgErr BuildMech(QE* clump, const LStrHandle* name, const TDImpPtr& type, bool create, uint8_t* created,
                    uint32_t* refnum, int32_t maximum, uint32_t nodeId);
    MgErr ReleaseMech(QE* clump, uint32_t refnum, bool force, const TDImpPtr& type, void* remaining, LStrHandle* name,
                      bool isCleanup, uint32_t nodeId = 0);
    MgErr InsertMech(QE* clump, uint32_t refnum, bool atBack, void* element, RelaunchData* record, int32_t timeoutMs,
                     bool lossy, bool* overflowed);
    MgErr FetchMech(QE* clump, uint32_t refnum, void* element, RelaunchData* record, int32_t timeoutMs, bool parks,
                    bool ignorePrevious, uint32_t* lastSeen);
    MgErr WaitMany(QE* clump, const uint32_t* refnums, int32_t count, int32_t timeoutMs, const TDImpPtr& arrayType,
                   UHandle* notifications, RelaunchData* record, bool ignorePrevious, uint32_t* lastSeen,
                   SeqCountMap* map, CountedCookieHandle* waitList, std::vector<uint32_t>* out);
    MgErr FlushMech(QE* clump, uint32_t refnum, const TDImpPtr& type, void* value, uint32_t nodeId);
    struct Status {
        int32_t readers = 0, writers = 0, count = 0, maximum = -1;
    };
    MgErr GetStatusOfMech(uint64_t context, uint32_t refnum, LStrHandle* name, Status* status, const TDImpPtr& type,
                          void* value, bool copies);
    MgErr TimeOut(uint32_t refnum, MagicCookie occurrence, bool reader);
    MgErr GetRefnums(uint32_t refnum, std::vector<uint32_t>* all);  // the open refnums of the same object
    bool IsOpen(uint32_t refnum) const { return m_jar.IsACookie(refnum); }
    uint32_t TraceKind(SyncTraceKind kind) const { return m_isNotifier ? kind.ofNotifier : kind.ofQueue; }
    void TraceRead(QE* clump, uint32_t refnum, const RelaunchData& record, SyncOutcome outcome) const {
        TraceSync(clump, TraceKindOfRead(record, m_isNotifier), refnum, record.nodeId, outcome);
    }

private:
    // Keeps an object usable while it is needed, even if it is released meanwhile.
    class Use {
    public:
        // A refnum of 0, or one that the jar doesn't know, gives null, so callers test Get()
        // before they use the unit.
        Use(MechFactory& factory, uint32_t refnum) : m_factory(factory), m_refnum(refnum) {
            if (!refnum || !factory.m_jar.AcquireCookie(refnum, &m_unit)) m_unit = nullptr;
        }
        // This may drop the last reference and so retire the unit, which locks the unit's mutex
        // and then the factory's. A Use must therefore be declared before the lock scopes of a
        // method, so that it is destroyed after them.
        ~Use() {
            if (m_unit) m_factory.DropCookie(m_refnum, m_unit);
        }
        Use(const Use&) = delete;
        Use& operator=(const Use&) = delete;
        MechUnit* Get() const { return m_unit; }
        MechUnit* operator->() const { return m_unit; }

    private:
        MechFactory& m_factory;
        const uint32_t m_refnum;
        MechUnit* m_unit = nullptr;
    };
    // Locks a unit without a reference, which is safe since units are recycled and never freed. refnums tells whether
    // the object is still open.
    class Look {
    public:
        // Takes no reference, so the unit may already serve another object when its mutex is
        // acquired. Its refnums then don't contain this one, and Check refuses it.
        Look(MechFactory& factory, uint32_t refnum) {
            if (!refnum || factory.m_jar.GetCookieInfo(refnum, &m_unit)) m_unit = nullptr;
        }
        MechUnit* Get() const { return m_unit; }
        MechUnit* operator->() const { return m_unit; }

    private:
        MechUnit* m_unit = nullptr;
    };
    using NameKey = std::pair<uint64_t, std::string>;

    // Call it with the unit's mutex held. The refnum is tested before the context: a closed refnum
    // yields kErrBadArg, and an open one of another application context yields the error that fits
    // the kind of object.
    MgErr Check(const MechUnit& unit, uint32_t refnum, uint64_t context) const {
        if (!unit.Has(refnum)) return kErrBadArg;
        return unit.context == context ? MgErr{kErrNone}
               : m_isNotifier          ? kErrNotifierOfOtherContext
                                       : kErrQueueOfOtherContext;
    }
    uint32_t NewCookie(MechUnit* unit);
    void DropCookie(uint32_t refnum, MechUnit* unit) {
        // Only a call for which ReleaseCookie answers 1 lowers the unit's count, so several uses
        // of one refnum lower it just once. Retire runs when the last refnum of the unit has left
        // the jar.
        if (m_jar.ReleaseCookie(refnum) == 1 && --unit->cookies == 0) Retire(unit);
    }
    void Retire(MechUnit* unit) {  // call it without locks; frees the elements
        // Become releases the unit's mutex before m_mutex is taken, so the order of locks isn't
        // reversed. The unit joins the free list only after its elements have gone.
        unit->Become(0, {}, GetNullTDR(), 1, false);
        const ThMutexScope lock(m_mutex);
        unit->nextFree = std::exchange(m_free, unit);
    }
    MechUnit* TakeFreeLocked() {  // answers a new unit when none is free, or null when memory runs out
        if (MechUnit* const unit = m_free) {
            m_free = unit->nextFree;
            return unit;
        }
        auto unit = std::make_unique<MechUnit>();
        // If the mutex can't be made, the unique_ptr deletes the unit, which no other thread has
        // seen yet.
        return ThMutexCreate(&unit->mutex, "mechUnit") ? nullptr : unit.release();
    }
    MgErr GetAll(MechUnit& unit, const TDImpPtr& type, void* value, bool keep) const;
    MgErr FetchTop(MechUnit& unit, uint32_t refnum, void* element, RelaunchData* record, bool ignorePrevious,
                   uint32_t* lastSeen);

    const bool m_isNotifier;
    const CleanupProc m_cleanup;
    RefCountedCookieJar<MechUnit*> m_jar;
    ThMutex m_mutex = nullptr;      // guards the names, and obtaining and releasing
    ThMutex m_sendMutex = nullptr;  // sends take effect in the order of their numbers
    // One sequence for all notifiers. Units store the 64-bit number and callers a 32-bit form made
    // by Keep, which Whole turns back for comparisons.
    SendNumbers m_sends;
    // Points to units without counting them. ReleaseMech therefore removes an entry under m_mutex
    // before it drops the object's last refnum.
    std::map<NameKey, MechUnit*> m_names;
    MechUnit* m_free = nullptr;
};

MgErr MechFactory::Init() {
    MgErr err = m_jar.Create();
    if (!err) err = ThMutexCreate(&m_mutex, "mechFactory");
    if (!err) err = ThMutexCreate(&m_sendMutex, "notifierSends");
    return err;
}

void MechFactory::ReleaseAll() {
    CookieList open = {};
    m_jar.GetCookieList(&open);
    // Works on a list made beforehand, since each release changes the jar. If another thread
    // closes a refnum meanwhile, ReleaseMech just answers kErrBadArg for it. The null clump makes
    // it accept refnums of all contexts.
    for (int32_t i = 0; i < CookieListCount(&open); i++)
        ReleaseMech(nullptr, CookieListGetAt(&open, i), false, GetNullTDR(), nullptr, nullptr, true);
    CookieListDispose(&open);
}

uint32_t MechFactory::NewCookie(MechUnit* unit) {
    // Counts before the cookie exists, so that the count covers a cookie from its first moment. On
    // failure this is taken back without Retire, and BuildMech undoes the rest.
    unit->cookies++;
    const uint32_t refnum = m_jar.NewCookie(unit);
    if (!refnum) unit->cookies--;
    return refnum;
}

// Opens an object by its name or makes a new one, and gives each successful call a refnum of its
// own. The factory's mutex is held from the search until the object is complete, so two threads
// that obtain the same new name share one object. The type must match that of an existing object.
// The maximum matters only for a new one: above 0 it is a limit, below 0 there is none, and 0 is
// refused.
MgErr MechFactory::BuildMech(QE* clump, const LStrHandle* nameVar, const TDImpPtr& type, bool create, uint8_t* created,
                             uint32_t* refnumOut, int32_t maximum, uint32_t nodeId) {
    uint32_t refnum = 0;
    SyncOutcome outcome = SyncOutcome::kExisting;
    if (created) *created = 0;
    if (refnumOut) *refnumOut = 0;
    {
        const ThMutexScope lock(m_mutex);
        const uint64_t context = ContextOf(clump);
        const std::string name = nameVar && *nameVar ? LStrHandleToStdString(*nameVar) : std::string();
        // Names belong to a context: the same name in two contexts stands for two objects. A
        // missing or empty name finds nothing, so the call then makes an unnamed object, or fails
        // if create is false.
        const auto known = name.empty() ? m_names.end() : m_names.find({context, name});
        if (known != m_names.end()) {
            MechUnit& unit = *known->second;
            const ThMutexScope unitLock(unit.mutex);
            if (unit.buffer.Type().CmpTD(type)) return kErrWrongElementType;
            // The place in the list is made before the cookie. The other way round, a push_back
            // that throws would leave a cookie that nobody releases. The 0 can't be mistaken for a
            // caller's refnum, as Use and Look reject 0.
            unit.refnums.push_back(0);
            refnum = NewCookie(&unit);
            if (refnum)
                unit.refnums.back() = refnum;
            else
                unit.refnums.pop_back();
            if (!refnum) return kErrNoMemory;
        } else {
            if (!create) {
                TraceSync(clump, TraceKind(kTraceObtain), 0, nodeId, SyncOutcome::kNotFound);
                return kErrNoSuchName;
            }
            outcome = SyncOutcome::kCreated;
            if (!type) return kErrBadArg;
            if (!maximum) return kErrEmptyQueue;
            // Until release() below, each way out puts the unit back into the free list. m_mutex
            // is still held then, because unit is destroyed before that lock's scope ends.
            const auto giveBack = [this](MechUnit* unused) { unused->nextFree = std::exchange(m_free, unused); };
            std::unique_ptr<MechUnit, decltype(giveBack)> unit(TakeFreeLocked(), giveBack);
            if (!unit) return kErrNoMemory;
            // A notifier is a lossy buffer with a maximum of 1, so a second send replaces the
            // first instead of finding the buffer full.
            unit->Become(context, name, type, maximum, m_isNotifier);
            {
                const ThMutexScope unitLock(unit->mutex);
                unit->refnums.assign(1, 0);  // reserves the room for the refnum
            }
            if (!name.empty()) m_names[{context, name}] = unit.get();
            refnum = NewCookie(unit.get());
            if (!refnum) {
                // For an object without a name this erases nothing, since empty names are never
                // entered.
                m_names.erase({context, name});
                return kErrNoMemory;
            }
            // Nobody else knows the new refnum yet, but threads with an outdated refnum of this
            // recycled unit may be searching the list.
            const ThMutexScope unitLock(unit->mutex);
            unit->refnums.back() = refnum;
            unit.release();  // the cookie owns it now
            if (created) *created = 1;
        }
    }
    // Ties the refnum to the program, so that it is released even if the program doesn't do so. A
    // call without a clump has no program for this.
    if (clump) RTSetCleanupProc(m_cleanup, reinterpret_cast<void*>(uintptr_t{refnum}), kCleanOnIdle);
    if (refnumOut) *refnumOut = refnum;
    if (IsTracing()) {
        if (nameVar && *nameVar)
            RaiseTraceEvent(KWT::SetString, &QXTracer::TraceQueueNotifierName, ContextOf(clump), *nameVar, refnum);
        TraceSync(clump, TraceKind(kTraceObtain), refnum, nodeId, outcome);
    }
    return kErrNone;
}

// Puts all elements into an array, or the notification into the value. Without a notification that gets its default
// value.
MgErr MechFactory::GetAll(MechUnit& unit, const TDImpPtr& type, void* value, bool keep) const {
    // For a queue, value is an array. For a notifier, keep decides between copying and taking the
    // notification, and having none is no error.
    if (!m_isNotifier) return unit.buffer.GetAll(type, static_cast<UHandle*>(value), keep);
    const MgErr err = unit.buffer.TakeFront(value, keep);
    if (err != kErrBufferEmpty) return err;
    return value ? unit.buffer.Type().ResetToDefaultData(value) : kErrNone;
}

// Closes one refnum, or with force all refnums of the object. The object ends when no open refnum
// is left; its elements then move into remaining, or are dropped if that is null. While other
// refnums stay open, remaining only gets a copy. Waiting clumps are woken under the locks, but
// cookies are dropped after them, because that may retire the unit, which takes both mutexes.
MgErr MechFactory::ReleaseMech(QE* clump, uint32_t refnum, bool force, const TDImpPtr& type, void* remaining,
                               LStrHandle* name, bool isCleanup, uint32_t nodeId) {
    const Use unit(*this, refnum);
    if (!unit.Get()) return kErrBadArg;
    std::vector<uint32_t> closed;
    MgErr err;
    bool isGone;
    uint64_t context;
    {
        const ThMutexScope lock(m_mutex);
        const ThMutexScope unitLock(unit->mutex);
        context = unit->context;
        // Without a clump the unit's context is compared with itself, so that cleanups and the end
        // of the engine can close refnums of all contexts.
        if ((err = Check(*unit.Get(), refnum, clump ? ContextOf(clump) : context))) return err;
        // A name that can't be copied doesn't stop the release. Its error is returned at the end,
        // unless one from GetAll replaces it.
        if (name) err = StdStringToLStrHandleSafe(unit->name, name);
        if (force)
            closed.assign(unit->refnums.begin(), unit->refnums.end());
        else
            closed.push_back(refnum);
        // With refnums 5 and 6, closing 5 doesn't end the object. Closing 6 afterwards does, and
        // so does a forced release through either of them.
        const bool ends = closed.size() == unit->refnums.size();
        if (ends || remaining) {
            const MgErr getErr = GetAll(*unit.Get(), type, remaining, !ends);
            if (getErr) err = getErr;
        }
        // Elements that didn't fit into memory stay, and the caller has the only refnum to them.
        isGone = ends && !unit->buffer.Count();
        if (isGone) {
            unit->refnums.clear();
        } else if (ends) {
            // If a forced release through 6 can't deliver the elements of an object with refnums
            // 5, 6 and 7, closed becomes 5 and 7, and 6 stays open. An unforced release of the
            // last refnum then closes nothing, and the caller can try again.
            std::erase(closed, refnum);
            unit->refnums.assign(1, refnum);
        } else {
            unit->refnums.erase(unit->Find(refnum));
        }
        // A clump in WaitMany stands in the reader lists of several notifiers, which the mutex of
        // this one doesn't cover. m_sendMutex is common to all of them. A clump at a queue stands
        // in one list only, so null is passed for queues.
        const ThMutexScope sends(m_isNotifier ? m_sendMutex : nullptr);
        unit->writers.WakeAll(SynchRec::kReleased, refnum, !ends);
        unit->readers.WakeAll(SynchRec::kReleased, refnum, !ends);
        // This happens under m_mutex, so BuildMech either finds the object while it is still open
        // or doesn't find the name at all. An object that keeps its elements keeps its name, too.
        if (isGone && !unit->name.empty()) m_names.erase({unit->context, unit->name});
    }
    const SyncOutcome outcome = isGone ? SyncOutcome::kDestroyed : SyncOutcome::kReleased;
    // The Use above still holds a reference to refnum, so the unit can't be retired during this
    // loop, even when all its refnums are in the list.
    for (const uint32_t one : closed) {
        // An explicit release takes back what BuildMech registered. Otherwise the cleanup would
        // run later for a refnum that is closed already.
        if (!isCleanup) RTSetCleanupProc(m_cleanup, reinterpret_cast<void*>(uintptr_t{one}), kCleanRemove);
        TraceSync(clump, TraceKind(kTraceRelease), one, nodeId, outcome);
        RaiseTraceEvent(KWT::SetString, &QXTracer::TraceQueueNotifierName, context, LStrHandle(), one);
        DropCookie(one, unit.Get());
    }
    return err;
}

// Gives the element to a waiting reader if it can, or else stores it, or else lets the clump wait
// for room. Storing swaps the element, so afterwards the caller's variable holds another valid
// value. Without a record the call never waits, and success is kErrNone; with a record, success
// without a wait is kDidNotWait.
MgErr MechFactory::InsertMech(QE* clump, uint32_t refnum, bool atBack, void* element, RelaunchData* record,
                              int32_t timeoutMs, bool lossy, bool* overflowed) {
    const Look unit(*this, refnum);
    if (!unit.Get() || !element) return kErrBadArg;
    const ThMutexScope lock(unit->mutex);
    if (const MgErr err = Check(*unit.Get(), refnum, ContextOf(clump))) return err;
    // After a wait has begun, the record belongs to the thread that ends it. The answer tells the caller so.
    const MgErr done = record ? MgErr{kDidNotWait} : MgErr{kErrNone};
    CircularQXDataBuffer& buffer = unit->buffer;
    if (m_isNotifier) {
        const ThMutexScope sends(m_sendMutex);
        // Number and delivery happen under one lock for all notifiers. Otherwise send 8 of one
        // notifier could be seen before send 7 of another, and a clump that waits for both and
        // remembers 8 would take 7 for an old one.
        unit->lastSequence = m_sends.Next();
        const uint32_t kept = m_sends.Keep(unit->lastSequence);
        if (unit->readers.HandOff(buffer.Type(), element, kept, refnum, &unit->refnums)) return done;
    } else if (!buffer.Count() && unit->readers.HandOff(buffer.Type(), element, 0, refnum, nullptr)) {
        // Readers are served directly only while the buffer is empty, or this element would
        // overtake older ones. Writers can still be waiting then, if one that was woken ended
        // before it ran, so the next one gets its turn.
        unit->writers.WakeOne(refnum);
        return done;
    }
    // In a notifier that already holds a notification, this swaps the new one in, and the caller's
    // variable receives the old one.
    const MgErr err = buffer.Add(element, atBack, lossy, overflowed);
    // Only kErrBufferFull can lead to a wait. Other errors, such as missing memory, go back to the
    // caller, and so does a full buffer when there is no record or no clump.
    if (err != kErrBufferFull || !record || !clump) return err ? err : done;
    // The record is completed and traced before StartWait, because afterwards another thread may
    // end the wait and use it.
    record->mustWait = 1;
    TraceSync(clump, TraceKindOfWrite(*record), refnum, record->nodeId, SyncOutcome::kWaits);
    SynchRec* const writers = &unit->writers;
    return StartWait(record, {&writers, 1}, timeoutMs);
}

// Takes or copies the first element, or else lets the record wait. Call it under the object's lock.
MgErr MechFactory::FetchTop(MechUnit& unit, uint32_t refnum, void* element, RelaunchData* record, bool ignorePrevious,
                            uint32_t* lastSeen) {
    // A remembered 0 means that nothing was seen. If the last send had number 7 and 7 is
    // remembered, the notification was seen; after send 8 this is false again. Queues pass null
    // and so never skip an element here.
    const bool wasSeen = lastSeen && *lastSeen && unit.lastSequence <= m_sends.Whole(*lastSeen);
    const bool isThere = unit.buffer.Count() && !ignorePrevious && !wasSeen;
    record->mustWait = !isThere;
    // Updated even when the notification is passed over. With ignorePrevious the current one thus
    // counts as seen, and a later call with this number doesn't deliver it.
    if (lastSeen && unit.buffer.Count()) *lastSeen = m_sends.Keep(unit.lastSequence);
    if (!isThere) return kErrNone;
    // A non-consuming read copies. Otherwise the values are swapped, and the slot keeps what
    // element held before.
    const MgErr err = unit.buffer.TakeFront(element, record->nonConsuming != 0);
    // Looking at an element makes no room: a writer that is woken in vain would lose its place and its time-out.
    if (!record->nonConsuming) unit.writers.WakeOne(refnum);
    return err;
}

// Answers kDidNotWait when an element was delivered, kErrNothingThere when there is none and no
// wait may begin, and otherwise what StartWait says. Without a clump there is never a wait. If
// parks is false, a time-out of 0 rules it out as well; if it is true, StartWait handles that
// time-out.
MgErr MechFactory::FetchMech(QE* clump, uint32_t refnum, void* element, RelaunchData* record, int32_t timeoutMs,
                             bool parks, bool ignorePrevious, uint32_t* lastSeen) {
    const Look unit(*this, refnum);
    if (!unit.Get()) return kErrBadArg;
    const ThMutexScope lock(unit->mutex);
    if (const MgErr err = Check(*unit.Get(), refnum, ContextOf(clump))) return err;
    if (const MgErr err = FetchTop(*unit.Get(), refnum, element, record, ignorePrevious, lastSeen)) return err;
    if (!record->mustWait) return kDidNotWait;
    if (!clump || (!parks && !timeoutMs)) {
        // FetchTop has set mustWait. It is cleared again, since no wait begins.
        record->mustWait = 0;
        TraceRead(clump, refnum, *record, SyncOutcome::kReadEnded);
        return kErrNothingThere;
    }
    TraceRead(clump, refnum, *record, SyncOutcome::kWaits);
    SynchRec* const readers = &unit->readers;
    const MgErr err = StartWait(record, {&readers, 1}, timeoutMs);
    // Say a queue with room for one is full, and writers W1 and W2 wait. Taking the element wakes
    // W1, but its program ends. The next reader finds the queue empty, joins the list and wakes
    // W2, whose element can then reach it through HandOff. Without this line both would go on
    // waiting.
    unit->writers.WakeOne(refnum);
    return err;
}

// Copies the notifications of those notifiers that have a new one, or lets the clump wait at all
// of them. The units are locked together, so that no send can slip in between looking at them and
// joining their lists. If one refnum fails, the whole call fails: no notification is delivered, no
// number is stored as seen, and out lists the refnums that failed.
MgErr MechFactory::WaitMany(QE* clump, const uint32_t* refnums, int32_t count, int32_t timeoutMs,
                            const TDImpPtr& arrayType, UHandle* notifications, RelaunchData* record,
                            bool ignorePrevious, uint32_t* lastSeen, SeqCountMap* map, CountedCookieHandle* waitList,
                            std::vector<uint32_t>* out) {
    // The record is marked as non-consuming, so FetchTop copies, and each notification stays there
    // for other waits.
    ResetRelaunchData(record, clump, 0, true, record->data, waitList);
    const TDImpPtr& element = notifications ? GetEltTDRFromContainer(arrayType) : GetNullTDR();
    // Declared before the locks, so that references are dropped after unlocking: dropping one may
    // retire a unit, which locks its mutex. Entry i belongs to refnums[i], even when that is
    // unknown and gives a null unit.
    std::vector<std::unique_ptr<Use>> uses;
    // Each unit once, in the order of their addresses, so that two such calls never wait for each other.
    std::vector<MechUnit*> units;
    for (int32_t i = 0; i < count; i++) {
        uses.push_back(std::make_unique<Use>(*this, refnums[i]));
        if (uses.back()->Get()) units.push_back(uses.back()->Get());
    }
    std::sort(units.begin(), units.end());
    // The same notifier may be listed twice, or through two of its refnums. Without this step its
    // mutex would be acquired twice, and the record would enter its list twice.
    units.erase(std::unique(units.begin(), units.end()), units.end());
    struct Locks {
        explicit Locks(const std::vector<MechUnit*>& units) : units(units) {
            for (const MechUnit* unit : units) ThMutexAcquire(unit->mutex);
        }
        ~Locks() {
            for (const MechUnit* unit : units) ThMutexRelease(unit->mutex);
        }
        const std::vector<MechUnit*>& units;
    } const locks(units);

    const auto setSize = [&](size_t size) -> MgErr {
        if (!notifications) return kErrNone;
        const MgErr err = SetArraySizeFromTDPtr(arrayType, notifications, size);
        if (!err && *notifications) *reinterpret_cast<int32_t*>(**notifications) = static_cast<int32_t>(size);
        return err;
    };
    // The old contents go first. Then room for all refnums is made, so that missing memory shows
    // before anything has been fetched. Later the array is cut to the number of notifications
    // delivered.
    if (const MgErr err = setSize(0)) return err;
    if (const MgErr err = setSize(static_cast<size_t>(std::max(count, 0)))) return err;
    MgErr result = kErrNone;
    std::vector<uint32_t> failed;
    std::vector<std::pair<uint32_t, uint32_t>> seen;
    const uint32_t before = lastSeen ? *lastSeen : 0;
    uint32_t newest = before;
    for (int32_t i = 0; i < count; i++) {
        MechUnit* const unit = uses[static_cast<size_t>(i)]->Get();
        // With a map, each notifier is compared with its own number, and one not met before starts
        // with 0. Without a map one number stands for all of them, which works because all sends
        // share one sequence.
        uint32_t sequence = map ? map->lastSeen[refnums[i]] : before;
        MgErr err = unit ? Check(*unit, refnums[i], ContextOf(clump)) : MgErr{kErrBadArg};
        // Delivered values are packed. If only the second and third of three notifiers have
        // something new, their values go to places 0 and 1, and out holds their refnums in the
        // same order.
        uint8_t* const place = notifications && *notifications
                                   ? ArrayElts(arrayType, *notifications) + out->size() * element.DataSize()
                                   : nullptr;
        if (!err && notifications && !ServeAs(unit->buffer.Type(), element)) err = kErrWrongElementType;
        if (!err) err = FetchTop(*unit, refnums[i], place, record, ignorePrevious, &sequence);
        if (err) {
            // The loop goes on after an error, so that failed names each refnum with a problem and
            // not just the first. The last error is the one returned.
            result = err;
            failed.push_back(refnums[i]);
            continue;
        }
        seen.emplace_back(refnums[i], sequence);
        // Whole numbers are compared, since the 32-bit forms need not be in order. newest ends as
        // the highest among the old value and those of the notifiers.
        if (sequence && (!newest || m_sends.Whole(sequence) > m_sends.Whole(newest))) newest = sequence;
        // A waiting record needs a refnum by which NotifierTimeout can find a unit; the last one
        // that has to wait remains. The store is atomic because a late time-out may read the field
        // at the same moment.
        if (record->mustWait)
            __atomic_store_n(&record->refnum, refnums[i], __ATOMIC_RELAXED);
        else
            out->push_back(refnums[i]);
    }
    // After an error the array is emptied, even if some values were copied into it already.
    const size_t delivered = result ? 0 : out->size();
    if (const MgErr err = setSize(delivered)) return err;
    record->signalled = result || delivered;
    record->mustWait = !record->signalled;
    if (result) {
        out->swap(failed);
        return result;
    }
    // These are written before StartWait, which may let the clump continue elsewhere and use them.
    if (lastSeen) *lastSeen = newest;
    if (map)
        for (const auto& [refnum, sequence] : seen) map->lastSeen[refnum] = sequence;
    record->sequence = newest;
    TraceSync(clump, TraceKindOfWaitMany(*record), 0, record->nodeId,
              delivered ? SyncOutcome::kDone : SyncOutcome::kWaits);
    if (delivered) return kDidNotWait;
    if (!clump) return kErrNothingThere;
    // The one record joins the reader lists of all units, so that a send to any of them can end
    // the wait.
    std::vector<SynchRec*> lists;
    for (MechUnit* unit : units) lists.push_back(&unit->readers);
    return StartWait(record, lists, timeoutMs);
}

// Serves queues that are flushed and notifications that are cancelled. The elements move into
// value, or are dropped when it is null. All writers are woken rather than one, since a flush can
// make room for many elements.
MgErr MechFactory::FlushMech(QE* clump, uint32_t refnum, const TDImpPtr& type, void* value, uint32_t nodeId) {
    const Use unit(*this, refnum);
    if (!unit.Get()) return kErrBadArg;
    const ThMutexScope lock(unit->mutex);
    if (const MgErr err = Check(*unit.Get(), refnum, ContextOf(clump))) return err;
    const MgErr err = GetAll(*unit.Get(), type, value, false);
    unit->writers.WakeAll(SynchRec::kFlushed, refnum, false);
    TraceSync(clump, TraceKind(kTraceFlush), refnum, nodeId, SyncOutcome::kFlushed);
    return err;
}

// Answers the counts and, if value is given, the elements: a copy when copies is set, otherwise
// the default value of the type. The old name is disposed before the refnum is checked, so it is
// gone after an error as well. Status keeps its former contents then.
MgErr MechFactory::GetStatusOfMech(uint64_t context, uint32_t refnum, LStrHandle* name, Status* status,
                                   const TDImpPtr& type, void* value, bool copies) {
    if (name) DSDisposeHandleVar(reinterpret_cast<UHandle*>(name));
    const Use unit(*this, refnum);
    if (!unit.Get()) return kErrBadArg;
    const ThMutexScope lock(unit->mutex);
    if (const MgErr err = Check(*unit.Get(), refnum, context)) return err;
    if (name)
        if (const MgErr err = StdStringToLStrHandleSafe(unit->name, name)) return err;
    *status = {unit->readers.Count(), unit->writers.Count(), unit->buffer.Count(), unit->buffer.Maximum()};
    if (!value) return kErrNone;
    return copies ? GetAll(*unit.Get(), type, value, true) : type.ResetToDefaultData(value);
}

// Ends a wait whose time is over. It takes the same two locks as a release does for waking, since
// a reader may stand in the lists of several notifiers. The answer is kErrNone for a refnum that
// the jar knows, whether or not the wait was still there.
MgErr MechFactory::TimeOut(uint32_t refnum, MagicCookie occurrence, bool reader) {
    const Use unit(*this, refnum);
    if (!unit.Get()) return kErrBadArg;
    const ThMutexScope lock(unit->mutex);
    const ThMutexScope sends(m_isNotifier ? m_sendMutex : nullptr);
    (reader ? unit->readers : unit->writers).TimeOut(occurrence, refnum);
    return kErrNone;
}

// Leaves the list as it was if the refnum has been closed. The result is a copy: some of its
// refnums may be closed by the time the caller uses them.
MgErr MechFactory::GetRefnums(uint32_t refnum, std::vector<uint32_t>* all) {
    const Look unit(*this, refnum);
    if (!unit.Get()) return kErrBadArg;
    const ThMutexScope lock(unit->mutex);
    if (unit->Has(refnum)) all->assign(unit->refnums.begin(), unit->refnums.end());
    return kErrNone;
}

// They exist from the first start on, since threads of libraries may use them while the engine ends.
MechFactory *gQueues, *gNotifiers;

// The refnum itself is passed in place of a pointer. The last argument marks a cleanup call, so
// that ReleaseMech doesn't remove the registration through which it was called.
void ReleaseQueue(void* refnum) {
    if (gQueues)
        gQueues->ReleaseMech(nullptr, static_cast<uint32_t>(reinterpret_cast<uintptr_t>(refnum)), false, GetNullTDR(),
                             nullptr, nullptr, true);
}
void ReleaseNotifier(void* refnum) {
    if (gNotifiers)
        gNotifiers->ReleaseMech(nullptr, static_cast<uint32_t>(reinterpret_cast<uintptr_t>(refnum)), false,
                                GetNullTDR(), nullptr, nullptr, true);
}
const LeakKind kQueueKind(ReleaseQueue, 13, "Queue"), kNotifierKind(ReleaseNotifier, 14, "Notifier");

template <bool (*kIsOne)(uint64_t, uint32_t)>
MgErr RegisterPredicate(int32_t kind) {
    // The predicate is a template argument, so the lambda needs no captures and carries no state.
    return RegisterIsARefnumFunction(kind, [](int64_t context, int64_t refnum, int64_t) -> int64_t {
        return kIsOne(static_cast<uint64_t>(context), static_cast<uint32_t>(refnum));
    });
}

class QueuesAndNotifiersService final : public RefcountedServiceObject_T<QueuesAndNotifiersService> {
    const char* GetName() const override { return "QueuesAndNotifiers"; }
    MgErr Initialize() override {
        MgErr err = Make(&gNotifiers, true, ReleaseNotifier);
        if (!err) err = Make(&gQueues, false, ReleaseQueue);
        if (!err) err = RegisterPredicate<IsAQueueRefnum>(kRefnumQueue);
        if (!err) err = RegisterPredicate<IsANotifierRefnum>(kRefnumNotifier);
        return err;
    }
    MgErr Uninitialize() override {
        // Closes the objects but keeps the factories; a later Initialize finds them and goes on
        // with them.
        for (MechFactory* const factory : {gQueues, gNotifiers})
            if (factory) factory->ReleaseAll();
        return kErrNone;
    }
    static MgErr Make(MechFactory** factory, bool isNotifier, CleanupProc cleanup) {
        if (*factory) return kErrNone;
        std::unique_ptr<MechFactory> made(new (std::nothrow) MechFactory(isNotifier, cleanup));
        const MgErr err = made ? made->Init() : MgErr{kErrNoMemory};
        // Published only after Init has succeeded, so that With never finds a factory without its
        // mutexes.
        if (!err) *factory = made.release();
        return err;
    }
};

// Runs an operation on queues or notifiers. Exceptions become its answer.
template <class F>
MgErr With(MechFactory*& factory, F operation) {
    if (!factory) {
        DbgMsg(kDWarn) << (&factory == &gQueues ? "queuemechfactory not initialized. Why?"
                                                : "notifiermechfactory not initialized. Why?");
        return kErrGeneric;
    }
    // When an operation throws, its scopes release their locks and references before the error is
    // returned.
    try {
        return operation(*factory);
    } catch (const std::bad_alloc&) {
        return kErrNoMemory;
    }
}

// Called by a time-out, which may come late, when the clump is running again.
uint32_t RefnumOf(const RelaunchData* record) {
    return __atomic_load_n(&record->refnum, __ATOMIC_RELAXED);
}

void TraceStatus(QE* clump, uint32_t kind, uint32_t refnum, uint32_t nodeId, MgErr err,
                 const MechFactory::Status& status) {
    if (!IsTracing() || err) return;
    const int32_t counts[] = {status.readers, status.writers, status.count, status.maximum};
    TraceSync(clump, kind, refnum, nodeId, SyncOutcome::kStatus, reinterpret_cast<const uint32_t*>(counts));
}

template <class T>
void Store(T* out, const T& value) {
    if (out) *out = value;
}

// The common path of reads from queues and notifiers: it prepares the record, calls FetchMech, and
// traces a read that was done at once. After a wait has begun the record may belong to another
// thread, so it is read again only for kDidNotWait.
MgErr Fetch(MechFactory*& factory, QE* clump, uint32_t refnum, void* element, int32_t timeoutMs, RelaunchData* record,
            int32_t nonConsuming, bool parks, bool ignorePrevious, uint32_t* lastSeen) {
    if (!record) return kErrBadArg;
    ResetRelaunchData(record, clump, refnum, nonConsuming != 0, element, nullptr);
    return With(factory, [&](MechFactory& f) {
        const MgErr err = f.FetchMech(clump, refnum, element, record, timeoutMs, parks, ignorePrevious, lastSeen);
        if (err == kDidNotWait) f.TraceRead(clump, refnum, *record, SyncOutcome::kDone);
        return err;
    });
}

// Makes room for all refnums before the wait begins: the one that ends it comes later.
MgErr ReserveRefnums(int32_t count, CountedCookieHandle* out) {
    if (!out) return kErrNone;
    count = std::max(count, 0);
    // Three refnums take (3 + 2) * 4 = 20 bytes: four for the count, twelve for the refnums and
    // four to spare. Even a count of 0 leaves room for one refnum.
    const size_t size = (static_cast<size_t>(count) + 2) * sizeof(uint32_t);
    if (!*out) *out = reinterpret_cast<CountedCookieHandle>(DSNewHClr(size));
    if (!*out || DSSetHSzClr(reinterpret_cast<UHandle>(*out), size)) return kErrNoMemory;
    (**out)->cnt = std::min((**out)->cnt, count);  // an earlier wait may have had more
    return kErrNone;
}
void StoreRefnums(const std::vector<uint32_t>& refnums, CountedCookieHandle* out) {
    // The list is empty when a wait has begun. Returning here then matters, because the clump may
    // already run again and use this handle.
    if (!out || refnums.empty()) return;
    (**out)->cnt = static_cast<int32_t>(refnums.size());
    std::copy(refnums.begin(), refnums.end(), (**out)->cookies);
}

MgErr MakeMap(SeqCountMap** map) {
    if (!map) return kErrGeneric;
    if (!*map) *map = new (std::nothrow) SeqCountMap;
    if (!*map) return kErrNoMemory;
    auto& [lastSeen, room] = **map;
    // Call this before the address of an entry is taken, as it may erase entries. If 200 of 1000
    // notifiers are still open, the next clearing comes at 1400 entries, so it stays rare even
    // when many remain open.
    if (gNotifiers && lastSeen.size() >= room) {  // programs may wait for a new notifier each time
        std::erase_if(lastSeen, [](const auto& one) { return !gNotifiers->IsOpen(one.first); });
        room = 2 * lastSeen.size() + 1000;
    }
    return kErrNone;
}

// Callers pass either lastSeen or map, and null for the other. When the call ends without a wait,
// refnumsOut receives the refnums that delivered something or, after an error, those that failed.
MgErr WaitManyFor(QE* clump, const uint32_t* refnums, int32_t count, int32_t timeoutMs, const DSTM* types, int32_t type,
                  UHandle* notifications, RelaunchData* record, bool ignorePrevious, uint32_t* lastSeen,
                  SeqCountMap* map, CountedCookieHandle* waitList, CountedCookieHandle* refnumsOut) {
    if (!record || (!refnums && count > 0)) return kErrBadArg;
    return With(gNotifiers, [&](MechFactory& f) {
        std::vector<uint32_t> out;
        if (const MgErr err = ReserveRefnums(count, refnumsOut)) return err;
        const MgErr err = f.WaitMany(clump, refnums, count, timeoutMs, TypeAt(types, type), notifications, record,
                                     ignorePrevious, lastSeen, map, waitList, &out);
        StoreRefnums(out, refnumsOut);
        return err;
    });
}

}  // namespace

IServiceObject* GetQueuesAndNotifiersService() {
    return QueuesAndNotifiersService::Instance();
}

// Asks for a context instead of a clump, where 0 stands for the main one. The count must not be
// null; after an error from the factory it becomes 0, the initial value of the status.
MgErr GetQueueStatus(uint64_t context, uint32_t refnum, LStrHandle* name, int32_t* count) {
    if (!gQueues) return kErrBadArg;
    MechFactory::Status status;
    const MgErr err = gQueues->GetStatusOfMech(OrMain(context), refnum, name, &status, GetNullTDR(), nullptr, false);
    *count = status.count;
    return err;
}
// Here the count is the number of clumps that wait, not that of notifications.
MgErr GetNotifierStatus(uint64_t context, uint32_t refnum, LStrHandle* name, int32_t* count) {
    if (!gNotifiers) return kErrBadArg;
    MechFactory::Status status;
    const MgErr err = gNotifiers->GetStatusOfMech(OrMain(context), refnum, name, &status, GetNullTDR(), nullptr, false);
    *count = status.readers;
    return err;
}
// True only for a refnum that is open and belongs to this context. That is what GetStatusOfMech
// checks before it answers the counts, and no name or elements are copied.
bool IsAQueueRefnum(uint64_t context, uint32_t refnum) {
    int32_t count;
    return !GetQueueStatus(context, refnum, nullptr, &count);
}
bool IsANotifierRefnum(uint64_t context, uint32_t refnum) {
    int32_t count;
    return !GetNotifierStatus(context, refnum, nullptr, &count);
}

MgErr QueueObtain(QE* clump, const LStrHandle* name, const DSTM* types, int32_t type, int32_t create, uint8_t* created,
                  uint32_t* refnum, int32_t maximum, uint32_t nodeId) {
    return With(gQueues, [&](MechFactory& f) {
        // Only the low byte of create is looked at, and only 1 counts as true: 0x101 does, 2
        // doesn't. The flags force, returnElements and ignorePrevious are read in the same way
        // below.
        return f.BuildMech(clump, name, TypeAt(types, type), (create & 0xFF) == 1, created, refnum, maximum, nodeId);
    });
}
MgErr QueueRelease1(QE* clump, uint32_t refnum, int32_t force, void* remaining, const DSTM* types, int32_t type,
                    LStrHandle* name, uint32_t nodeId) {
    return With(gQueues, [&](MechFactory& f) {
        return f.ReleaseMech(clump, refnum, (force & 0xFF) == 1, TypeAt(types, type), remaining, name, false, nodeId);
    });
}
MgErr QueueStatus(QE* clump, uint32_t refnum, LStrHandle* name, int32_t* readers, int32_t* writers, int32_t* count,
                  int32_t* maximum, const DSTM* types, int32_t type, void* elements, int32_t returnElements,
                  uint32_t nodeId) {
    MechFactory::Status status;
    const MgErr err = With(gQueues, [&](MechFactory& f) {
        return f.GetStatusOfMech(ContextOf(clump), refnum, name, &status, TypeAt(types, type), elements,
                                 (returnElements & 0xFF) == 1);
    });
    TraceStatus(clump, kTraceStatus.ofQueue, refnum, nodeId, err, status);
    // These are written after an error as well: the counts are then 0 and the maximum is -1.
    Store(readers, status.readers);
    Store(writers, status.writers);
    Store(count, status.count);
    Store(maximum, status.maximum);
    return err;
}
MgErr QueueEnqueue(QE* clump, uint32_t refnum, int32_t position, void* element, int32_t timeoutMs,
                   RelaunchData* record) {
    constexpr int32_t kBack = 2;
    if (!record) return kErrBadArg;
    ResetRelaunchData(record, clump, refnum, false, element, nullptr);
    const MgErr err = With(gQueues, [&](MechFactory& f) {
        // Positions other than kBack add the element at the front. The call isn't lossy, so a full
        // queue makes the clump wait.
        return f.InsertMech(clump, refnum, position == kBack, element, record, timeoutMs, false, nullptr);
    });
    // Only kDidNotWait leaves the record with the caller, so it isn't read after other answers.
    if (err == kDidNotWait) TraceSync(clump, TraceKindOfWrite(*record), refnum, record->nodeId, SyncOutcome::kDone);
    return err;
}
// Never waits, since it passes no record. A full queue swaps its front element into the caller's
// variable and sets overflowed, while a queue without a limit grows instead.
MgErr QueueLossyEnqueue(QE* clump, uint32_t refnum, void* element, uint8_t* overflowed, uint32_t nodeId) {
    bool isFull = false;
    const MgErr err = With(
        gQueues, [&](MechFactory& f) { return f.InsertMech(clump, refnum, true, element, nullptr, 0, true, &isFull); });
    Store(overflowed, static_cast<uint8_t>(isFull));
    if (!err)
        TraceSync(clump, kTraceLossyEnqueue, refnum, nodeId, isFull ? SyncOutcome::kOverflowed : SyncOutcome::kDone);
    return err;
}
MgErr QueuePreview(QE* clump, uint32_t refnum, void* element, int32_t timeoutMs, RelaunchData* record,
                   int32_t nonConsuming) {
    // nonConsuming decides whether the element stays in the queue. The name of the function
    // doesn't: QueueDequeue makes the same call.
    return Fetch(gQueues, clump, refnum, element, timeoutMs, record, nonConsuming, true, false, nullptr);
}
MgErr QueueDequeue(QE* clump, uint32_t refnum, void* element, int32_t timeoutMs, RelaunchData* record,
                   int32_t nonConsuming) {
    return Fetch(gQueues, clump, refnum, element, timeoutMs, record, nonConsuming, true, false, nullptr);
}
MgErr QueueFlush(QE* clump, uint32_t refnum, const DSTM* types, int32_t type, void* remaining, uint32_t nodeId) {
    return With(gQueues,
                [&](MechFactory& f) { return f.FlushMech(clump, refnum, TypeAt(types, type), remaining, nodeId); });
}
MgErr QueueTimeoutRead(RelaunchData* record) {
    // The last argument picks the list: true for readers, and false for writers as in
    // QueueTimeoutWrite.
    return With(gQueues, [&](MechFactory& f) { return f.TimeOut(RefnumOf(record), record->occurrence, true); });
}
MgErr QueueTimeoutWrite(RelaunchData* record) {
    return With(gQueues, [&](MechFactory& f) { return f.TimeOut(RefnumOf(record), record->occurrence, false); });
}

MgErr NotifierObtain(QE* clump, const LStrHandle* name, const DSTM* types, int32_t type, int32_t create,
                     uint8_t* created, uint32_t* refnum, uint32_t nodeId) {
    return With(gNotifiers, [&](MechFactory& f) {
        // With a maximum of 1, only the latest notification is kept.
        return f.BuildMech(clump, name, TypeAt(types, type), (create & 0xFF) == 1, created, refnum, 1, nodeId);
    });
}
MgErr NotifierRelease1(QE* clump, uint32_t refnum, int32_t force, void* remaining, const DSTM* types, int32_t type,
                       LStrHandle* name, uint32_t nodeId) {
    return With(gNotifiers, [&](MechFactory& f) {
        return f.ReleaseMech(clump, refnum, (force & 0xFF) == 1, TypeAt(types, type), remaining, name, false, nodeId);
    });
}
MgErr NotifierStatus(QE* clump, uint32_t refnum, LStrHandle* name, int32_t* waiting, const DSTM* types, int32_t type,
                     void* notification, uint32_t nodeId) {
    MechFactory::Status status;
    const MgErr err = With(gNotifiers, [&](MechFactory& f) {
        return f.GetStatusOfMech(ContextOf(clump), refnum, name, &status, TypeAt(types, type), notification, true);
    });
    TraceStatus(clump, kTraceStatus.ofNotifier, refnum, nodeId, err, {status.readers, status.writers, 0, 0});
    Store(waiting, status.readers);
    return err;
}
// Sends to the waiting clumps, and then raises an event for each refnum of the notifier for which
// one is registered. The copy for the events is made before InsertMech, because that may swap the
// value away. If copying fails, the notification is sent all the same, and kErrNoMemory reports
// the missing events.
MgErr NotifierSend(QE* clump, uint32_t refnum, void* notification, const DSTM* types, int32_t type, uint32_t nodeId) {
    // Event structures may wait for the notifier, too, each by its own refnum. Sending takes the value away.
    std::vector<uint32_t> awaited;
    if (types && type >= 0 && notification && MayBeRegistered(kSourceNotifier, kUserEventCode))
        With(gNotifiers, [&](MechFactory& f) { return f.GetRefnums(refnum, &awaited); });
    // GetRefnums has released the notifier's lock by now, so the event code is called without it,
    // here and at the end.
    std::erase_if(awaited, [](uint32_t one) { return !IsEventRegistered({kSourceNotifier, kUserEventCode, 0, one}); });
    // types is used only if awaited has an entry, which implies that types and type passed the
    // test above.
    const TDImpPtr sent = awaited.empty() ? TDImpPtr() : types->Get(static_cast<uint32_t>(type)).type;
    MgErr copyErr = kErrNone;
    std::optional<QXLocalValue> copy;
    if (sent) {
        copy.emplace(sent, &copyErr);
        if (!copyErr) copyErr = sent.CopyData(notification, copy->data);
    }
    const MgErr err = With(gNotifiers, [&](MechFactory& f) {
        return f.InsertMech(clump, refnum, true, notification, nullptr, 0, true, nullptr);
    });
    if (!err) TraceSync(clump, kTraceSend, refnum, nodeId, SyncOutcome::kDone);
    if (err || !sent) return err;
    // The first failure ends the loop, so the remaining refnums get no event, although the send
    // itself has taken effect.
    for (const uint32_t one : awaited)
        if (copyErr || (copyErr = RaiseNotifierEvent(one, sent, copy->data))) return kErrNoMemory;
    return kErrNone;
}
MgErr NotifierWait(QE* clump, uint32_t refnum, void* notification, int32_t timeoutMs, RelaunchData* record,
                   int32_t nonConsuming, int32_t ignorePrevious, uint32_t* lastSeen) {
    if (!lastSeen) return kErrBadArg;
    return Fetch(gNotifiers, clump, refnum, notification, timeoutMs, record, nonConsuming, true,
                 (ignorePrevious & 0xFF) == 1, lastSeen);
}
MgErr NotifierWaitWithHist(QE* clump, uint32_t refnum, void* notification, int32_t timeoutMs, RelaunchData* record,
                           int32_t nonConsuming, int32_t ignorePrevious, SeqCountMap** lastSeen) {
    if (const MgErr err = MakeMap(lastSeen)) return err;
    // The map is written under the object's lock, since the clump may continue at any time after a wait has begun.
    return With(gNotifiers, [&](MechFactory&) {
        // The outer With is there for the map: making a new entry can run out of memory before
        // Fetch enters its own With.
        return Fetch(gNotifiers, clump, refnum, notification, timeoutMs, record, nonConsuming, true,
                     (ignorePrevious & 0xFF) == 1, &(*lastSeen)->lastSeen[refnum]);
    });
}
MgErr NotifierWaitMany(QE* clump, const uint32_t* refnums, int32_t count, int32_t timeoutMs, const DSTM* types,
                       int32_t type, UHandle* notifications, RelaunchData* record, int32_t ignorePrevious,
                       uint32_t* lastSeen, CountedCookieHandle* waitList, CountedCookieHandle* refnumsOut) {
    if (!lastSeen) return kErrNoMemory;
    return WaitManyFor(clump, refnums, count, timeoutMs, types, type, notifications, record,
                       (ignorePrevious & 0xFF) == 1, lastSeen, nullptr, waitList, refnumsOut);
}
MgErr NotifierWaitManyWithHist(QE* clump, const uint32_t* refnums, int32_t count, int32_t timeoutMs, const DSTM* types,
                               int32_t type, UHandle* notifications, RelaunchData* record, int32_t ignorePrevious,
                               SeqCountMap** lastSeen, CountedCookieHandle* waitList, CountedCookieHandle* refnumsOut) {
    if (const MgErr err = MakeMap(lastSeen)) return err;
    // Each notifier has its own number here. A notification with number 7 is still new after
    // number 8 of another notifier was seen, whereas with the single number of NotifierWaitMany it
    // would count as seen.
    return WaitManyFor(clump, refnums, count, timeoutMs, types, type, notifications, record,
                       (ignorePrevious & 0xFF) == 1, nullptr, *lastSeen, waitList, refnumsOut);
}
MgErr SetSeqNumIntoSeqCountMap(uint32_t refnum, uint32_t sequence, SeqCountMap** map) try {
    // Changes an existing map only. Without one the number is dropped, and the answer is still
    // kErrNone.
    if (map && *map) (*map)->lastSeen[refnum] = sequence;
    return kErrNone;
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}
MgErr UninitSeqCountMap(SeqCountMap** map) {
    // The caller's pointer becomes null, so a second call does nothing, and a later wait with
    // history starts a new map.
    if (map) delete std::exchange(*map, nullptr);
    return kErrNone;
}
MgErr NotifierCancel(QE* clump, uint32_t refnum, const DSTM* types, int32_t type, void* cancelled, uint32_t nodeId) {
    // cancelled receives the notification, or the default value if there was none. The sequence
    // isn't reset, so numbers that callers remember stay comparable with those of later sends.
    return With(gNotifiers,
                [&](MechFactory& f) { return f.FlushMech(clump, refnum, TypeAt(types, type), cancelled, nodeId); });
}
MgErr NotifierTimeout(RelaunchData* record) {
    // After a wait at several notifiers has begun, the record names just one of them, and the
    // occurrence is passed along to identify the wait.
    return NotifierSpecialTimeoutForMultiple(RefnumOf(record), record->occurrence);
}
MgErr NotifierSpecialTimeoutForMultiple(uint32_t refnum, MagicCookie occurrence) {
    return With(gNotifiers, [&](MechFactory& f) { return f.TimeOut(refnum, occurrence, true); });
}

// Forms for compiled code, which don't wait when the time-out is 0.
MgErr QueueFetchNoWait(QE* clump, uint32_t refnum, void* element, int32_t timeoutMs, RelaunchData* record,
                       int32_t nonConsuming) {
    // Because parks is false, an empty queue answers kErrNothingThere at once for a time-out of 0.
    // With other time-outs this waits like QueueDequeue.
    return Fetch(gQueues, clump, refnum, element, timeoutMs, record, nonConsuming, false, false, nullptr);
}
MgErr NotifierWaitNoWait(QE* clump, uint32_t refnum, void* notification, int32_t timeoutMs, RelaunchData* record,
                         int32_t nonConsuming, int32_t ignorePrevious, uint32_t* lastSeen) {
    if (!lastSeen) return kErrBadArg;
    return Fetch(gNotifiers, clump, refnum, notification, timeoutMs, record, nonConsuming, false,
                 (ignorePrevious & 0xFF) == 1, lastSeen);
}
MgErr NotifierWaitWithHistNoWait(QE* clump, uint32_t refnum, void* notification, int32_t timeoutMs,
                                 RelaunchData* record, int32_t nonConsuming, int32_t ignorePrevious,
                                 SeqCountMap** lastSeen) {
    if (const MgErr err = MakeMap(lastSeen)) return err;
    return With(gNotifiers, [&](MechFactory&) {
        // The entry in the map can change even when the answer is kErrNothingThere: a notification
        // that ignorePrevious passes over is recorded as seen.
        return Fetch(gNotifiers, clump, refnum, notification, timeoutMs, record, nonConsuming, false,
                     (ignorePrevious & 0xFF) == 1, &(*lastSeen)->lastSeen[refnum]);
    });
}
