/*
 * Manages the registrations by which programs get events while they run. A refnum in
 * gRegistrations stands for a record of entries and the id of an event queue. DynEventAllocRegInfo
 * makes both, and DynEventRegister goes through the entries, takes over the caller's values and
 * has Changes apply what was collected in one call. Free takes the refnum out of the jar first,
 * then destroys the queue, tells libraries and gives the record to the list of ended
 * registrations. The jar must exist before the first registration, and EventService creates and
 * disposes it.
 */
#include "events/DynamicEvents.h"

#include <algorithm>
#include <cstring>
#include <mutex>
#include <new>
#include <utility>
#include <vector>

#include "context/Above.h"
#include "events/Above.h"
#include "events/EventCallbacks.h"
#include "events/ProgramEventsPriv.h"
#include "events/UserEvents.h"
#include "execsys/DSHeader.h"
#include "execsys/LeakReport.h"
#include "execsys/UIThreadCall.h"
#include "mgcore/CookieManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ServiceRegistry.h"
#include "objmgr/RefnumPredicates.h"
#include "objmgr/Sessions.h"
#include "qxrt/Errors.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDRefnumImp.h"
#include "tracing/DesktopTrace.h"
#include "typedesc/DSTM.h"
#include "vi/VI.h"

namespace {

struct Registration {
    DynEventRegInfo** record;
    uint32_t queue;
};
CookieJar<Registration> gRegistrations;

// The refnum itself travels in the pointer, so there is nothing to free, and setting and removing
// a cleanup name the same argument.
void* ArgumentOf(uint32_t refnum) {
    return reinterpret_cast<void*>(uintptr_t{refnum});
}
void FreeWithProgram(void* argument) {
    const uint32_t refnum = static_cast<uint32_t>(reinterpret_cast<uintptr_t>(argument));
    DynEventFreeRegInfo(nullptr, 1, &refnum, 1, 0, 0);
}
const LeakKind kRegistrationKind(FreeWithProgram, 10, "Dynamic Event");

// Indexes below first mean that the entry has no such type: value types count from 1, parameter
// types from 0.
TDImpPtr TypeAt(const DynEventEntry& entry, int32_t index, int32_t first) {
    return entry.types && index >= first ? entry.types->Get(static_cast<uint32_t>(index)).type : TDImpPtr();
}

// Without a type the pointer is merely cleared, as it then holds a refnum and no memory. With one,
// the data inside the value is released before the block that holds it.
void DropValue(const TDImpPtr& type, void** value) {
    if (*value && type) {
        type.DeflateDataEx(*value, true);
        DSDisposePtr(static_cast<UPtr>(*value));
    }
    *value = nullptr;
}

// Replaces the caller's value by our own copy, or by null when that fails.
MgErr CopyValue(const TDImpPtr& type, void** value) {
    // The caller's pointer leaves the entry at once, so whichever return follows, the entry holds
    // our copy or null and DisposeRecord can't free memory of the caller.
    const void* const given = std::exchange(*value, nullptr);
    if (!given) return kErrNoMemory;
    void* copy = DSNewPClr(std::max(type.DataSize(), 1u));
    if (!copy) return kErrBadArg;
    if (const MgErr err = type.CopyData(given, copy)) {
        // The copy may be half made; the block was allocated cleared, so what wasn't reached is
        // still null when the rest is released.
        DropValue(type, &copy);
        return err;
    }
    *value = copy;
    return kErrNone;
}

// Visits the refnums in a value, with their types. Answers the first error, but visits all of them.
template <class Visit>
MgErr ForEachRefnum(const TDImpPtr& type, const void* value, const Visit& visit) {
    MgErr first = kErrNone;
    const auto note = [&first](MgErr err) {
        if (!first) first = err;
    };
    if (const TDRead<TDArrayImp> array(type); array) {
        if (array->NumDims() != 1) {
            DbgMsg(kDWarn) << "bad event reg array dims";
            return kErrBadArg;
        }
        UHandle handle;
        std::memcpy(&handle, value, sizeof handle);
        // A null handle is an empty array. Otherwise the block starts with the number of elements.
        const int32_t count = handle ? *reinterpret_cast<const int32_t*>(*handle) : 0;
        const uint8_t* element = ArrayElts(type, handle);
        for (int32_t i = 0; i < count; i++, element += array->Elt().DataSize())
            note(ForEachRefnum(array->Elt(), element, visit));
    } else if (const TDRCluster cluster(type); cluster) {
        for (uint32_t i = 0; i < cluster->NumElts(); i++)
            note(ForEachRefnum(cluster->EltAt(i), ValueAt(value, cluster->EltOffset(i, nullptr)), visit));
    } else if (type.TypeCode() == kTCRefnum) {
        uint64_t ref = 0;
        // A refnum may be narrower than 64 bits. The bytes that aren't copied stay zero, so on a
        // little-endian machine one of four bytes keeps its value.
        std::memcpy(&ref, value, std::min<size_t>(type.DataSize(), sizeof ref));
        return visit(type, ref);
    } else {
        DbgMsg(kDWarn) << "bad event reginfo";
        return kErrBadArg;
    }
    return first;
}

// Collects what a registration changes, and makes all of it in one step: a refnum may have moved from one entry to
// another, and whoever raises its event meanwhile must find it.
class Changes {
public:
    // caller: the VI that registers.
    Changes(VirtualInstrument* caller, uint32_t queue) : m_caller(caller), m_queue(queue) {}
    // For the refnums in a value of the entry.
    MgErr Add(DynEventEntry& entry, const void* value, bool on) try {
        const auto add = [&](const TDImpPtr&, uint64_t ref) {
            // Keeps a pointer to the entry but the refnum by value. So the record must stay in
            // place until Make has run, while the value that was read may be freed right after
            // Add.
            m_refs.push_back({&entry, ref, on});
            return MgErr{kErrNone};
        };
        // Without a type the pointer's bits are the single refnum; with one, the pointer leads to
        // a value that may hold many.
        return entry.typeOfValue ? ForEachRefnum(entry.typeOfValue, value, add)
                                 : add(TDImpPtr(), reinterpret_cast<uintptr_t>(value));
    } catch (const std::bad_alloc&) {
        return kErrNoMemory;
    }
    // Answers the first error of a refnum that is to be on, or off; the other changes are made all the same.
    MgErr Make(bool on) {
        // What goes off comes before what goes on. When a refnum moves from entry 1 to entry 0,
        // the entries yield on, then off; here that becomes off, then on, so the batch doesn't end
        // with the removal. Within both groups the order stays.
        std::stable_partition(m_refs.begin(), m_refs.end(), [](const Ref& one) { return !one.on; });
        const auto make = [this, on]() -> MgErr {
            try {
                std::vector<EventRegistration> all;
                MgErr first = kErrNone;
                for (const Ref& one : m_refs) {
                    const MgErr err = Find(one, &all);
                    // When registering, a failure to take off an old source isn't reported, for
                    // instance because its control has gone; when unregistering, it is.
                    if (!first && one.on == on) first = err;
                    if (!err || !one.on) continue;
                    DbgMsg(kDPrintf) << "DynEventRegister err=" << err;
                    // The record shouldn't keep a single refnum that wasn't put on. A typed value
                    // stays, since other refnums in it may have been registered and DisposeRecord
                    // has to free it.
                    if (!one.entry->typeOfValue) one.entry->value = nullptr;
                }
                const MgErr err = ChangeEventRegistrations(all);
                return err ? err : first;
            } catch (const std::bad_alloc&) {
                // Caught inside the function, so that no exception has to pass through
                // CallOnUIThread.
                return kErrNoMemory;
            }
        };
        // VIs and panels are removed on the UI thread, so they stay there until the registration is complete.
        const bool isOfPanel = std::any_of(m_refs.begin(), m_refs.end(), [](const Ref& one) {
            return one.entry->source == kSourceInterface && one.entry->flags & (kOfVI | kOfControl);
        });
        return isOfPanel ? CallOnUIThread(make) : make();
    }

private:
    static constexpr uint32_t kLocksPanel = 1, kCallsBack = 2;
    struct Ref {
        DynEventEntry* entry;
        uint64_t ref;
        bool on;
    };

    // Builds one change and resolves its source. A change to on is dropped on an error, while one
    // to off is passed on even then, with its refnum and a source without panel and UID, so that
    // objects which have gone don't keep their registrations from being removed.
    MgErr Find(const Ref& its, std::vector<EventRegistration>* all) const {
        const DynEventEntry& entry = *its.entry;
        EventRegistration change{m_queue,
                                 {entry.source, entry.type, entry.flags, its.ref},
                                 its.on,
                                 its.ref,
                                 (entry.options & kLocksPanel) != 0};
        // Other sources need no lookup, as the change already carries their refnum. The callback
        // matters just for putting on.
        MgErr err = entry.source == kSourceInterface ? FindSource(entry, &change) : MgErr{kErrNone};
        if (!err && its.on) err = MakeCallback(entry, &change.callback);
        if (err && !its.on) change.kind = InterfaceEvent({nullptr, 0, entry.flags}, entry.type);
        if (!err || !its.on) all->push_back(std::move(change));
        return err;
    }
    MgErr FindSource(const DynEventEntry& entry, EventRegistration* change) const {
        const auto ref = static_cast<uint32_t>(change->ref);
        uint32_t uid = 0;
        VirtualInstrument* vi = nullptr;
        ObjectHeap* panel = nullptr;
        if (entry.flags & kOfVI) {
            const bool isCaller = ref == kThisOne;
            // A reference with a UID means a control, so it is refused here, just as one without a
            // UID is refused for kOfControl below. The caller can stand in only if there is one.
            if (isCaller ? !m_caller : (!FindPanelObject(ref, &vi, &uid) || uid)) return kErrNoVIRef;
            if (isCaller) vi = m_caller;
            // The placeholder is replaced by a real reference, so that the registration doesn't
            // depend on who made it.
            change->ref = isCaller ? RefOfPanelObject(vi, 0) : ref;
        } else if (entry.flags & kOfControl) {
            if (!FindPanelObject(ref, &vi, &uid) || !uid) return kErrNoObject;
        } else if (entry.flags & kOfApplication) {
            if (ref == kThisOne)
                change->ref = QXContextGetThisAppRefnum(ContextOfVI(m_caller));
            else if (!ContextOfAppRefnum(ref))
                return kErrNoAppRef;
        }
        // Putting on needs a panel that is ready for events. For taking off, a panel is enough,
        // whatever error came with it.
        if (vi)
            if (const MgErr err = FindRunningPanel(vi, &panel); err && (change->on || !panel)) return err;
        // Needs the UI thread; Make goes there whenever an entry of this source has kOfVI or
        // kOfControl.
        if (uid) uid = ControlInTypeDef(panel, uid);
        change->kind = InterfaceEvent({panel, uid, entry.flags}, entry.type);
        return kErrNone;
    }
    // Makes the callback for a VI that is called for the events.
    static MgErr MakeCallback(const DynEventEntry& entry, std::shared_ptr<EventCallback>* callback) {
        VirtualInstrument* vi;
        uint32_t uid;
        // No callback VI is fine unless the entry's options ask for one.
        if (!entry.callback) return entry.options & kCallsBack ? kErrNoVIRef : MgErr{kErrNone};
        if (!FindPanelObject(entry.callback, &vi, &uid) || uid) return kErrNoVIRef;
        MgErr err = kErrNone;
        *callback = EventCallback::Make(&err, vi, entry.typeOfParameter, entry.parameter);
        return err;
    }
    static constexpr uint32_t kThisOne = 0xFFFFFFFF;  // stands for the calling VI, or its application

    VirtualInstrument* const m_caller;
    const uint32_t m_queue;
    std::vector<Ref> m_refs;
};

// Registers an entry. *stop is an error that ends the whole registration.
MgErr Register(Changes& changes, DynEventEntry& entry, MgErr* stop) {
    const TDImpPtr valueType = TypeAt(entry, entry.valueType, 1), parameterType = TypeAt(entry, entry.parameterType, 0);
    // A typed value is taken off even if the pointer is the same, because the refnums inside may
    // differ. A plain refnum that hasn't changed can stay on.
    if (entry.previous && (valueType || entry.previous != entry.value)) {
        changes.Add(entry, entry.previous, false);
        // This has to come before typeOfValue is replaced, since the old value is released by its
        // old type. If both pointers are equal, the value is still needed as the source of the
        // copy below.
        if (valueType && entry.previous != entry.value) DropValue(entry.typeOfValue, &entry.previous);
    }
    if (valueType) {
        entry.typeOfValue = valueType;
        *stop = CopyValue(valueType, &entry.value);
        DropValue(valueType, &entry.previous);  // the same value was registered again: this was our copy
    }
    // All values are copied or cleared, whatever has failed, so that everything left in the entry is ours to free.
    if (parameterType && !entry.keepsParameter) {
        // The type is kept with the parameter because DisposeRecord needs it to release the copy.
        entry.typeOfParameter = parameterType;
        const MgErr err = CopyValue(parameterType, &entry.parameter);
        if (!*stop) *stop = err;
    }
    if (entry.text) {
        const size_t size = std::strlen(entry.text) + 1;
        auto* const copy = reinterpret_cast<char*>(DSNewPtr(size));
        if (copy) std::memcpy(copy, entry.text, size);
        // The entry gives up the caller's text even when there is no memory for the copy; it is
        // null then.
        entry.text = copy;
        if (!copy && !*stop) *stop = kErrNoMemory;
    }
    // Nothing is put on after an error that stops the registration, or for an entry without a
    // value.
    return *stop || !entry.value ? *stop : changes.Add(entry, entry.value, true);
}

// Clears an entry that the registration hasn't reached: values from the caller are not ours to free.
void ForgetGiven(DynEventEntry& entry) {
    if (entry.previous && entry.previous != entry.value) entry.value = nullptr;
    // A parameter that is kept is our copy from an earlier registration, so it stays for
    // DisposeRecord.
    if (!entry.keepsParameter) entry.parameter = nullptr;
    entry.text = nullptr;
}

void DisposeRecord(DynEventRegInfo** record) {
    for (int32_t i = 0; i < (*record)->count; i++) {
        DynEventEntry& entry = (*record)->entries[i];
        // Both fields may hold the same pointer, which must be freed once.
        if (entry.previous != entry.value) DropValue(entry.typeOfValue, &entry.previous);
        DropValue(entry.typeOfValue, &entry.value);
        DropValue(entry.typeOfParameter, &entry.parameter);
        if (entry.text) DSDisposePtr(reinterpret_cast<UPtr>(entry.text));
        if (entry.block) DSDisposePtr(static_cast<UPtr>(entry.block));
        // The record is freed as plain memory without destructors, so the references to the types
        // have to be given up by assignment.
        entry.typeOfValue = entry.typeOfParameter = TDImpPtr();
    }
    DSDisposeHandle(reinterpret_cast<UHandle>(record));
}

// The records of registrations that have ended. An event structure of another program may still read such a record
// while it handles an event, so the record goes only when another registration ends after that.
class EndedRegistrations {
public:
    void Add(const Registration& one) {
        const std::lock_guard hold(m_mutex);
        m_all.push_back(one);
    }
    void DisposeUnused(bool all = false) {
        // The records are moved out under the lock and disposed after it, so that other threads
        // don't wait while values are released.
        std::vector<Registration> unused;
        {
            const std::lock_guard hold(m_mutex);
            const auto kept = std::partition(m_all.begin(), m_all.end(),
                                             [all](const Registration& one) { return !all && IsHandled(one.queue); });
            unused.assign(kept, m_all.end());
            m_all.erase(kept, m_all.end());
        }
        for (const Registration& one : unused) DisposeRecord(one.record);
    }

private:
    // Takes the queue's mutex while DisposeUnused holds m_mutex. Code that holds a queue's mutex
    // must therefore not call into this class, or two threads could block each other.
    static bool IsHandled(uint32_t id) {
        EventQueue* const queue = FindEventQueue(id);
        if (!queue) return false;
        const std::lock_guard hold(EventQueues::Mutex(*queue));
        return EventQueues::IsHandled(*queue);
    }
    std::mutex m_mutex;
    std::vector<Registration> m_all;
};
EndedRegistrations& Ended() {
    // Created on first use and not deleted, so it can still be used while static objects are
    // destroyed.
    static auto& ended = *new EndedRegistrations;
    return ended;
}

// Tells libraries that report events of their sessions that this registration has ended.
MgErr TellLibraries(const Registration& its, uint64_t argument) {
    // Keeps the lower 29 bits of an event's type: 0xE0000005 becomes 5.
    constexpr uint32_t kCodeOfLibrary = 0x1FFFFFFF;
    MgErr first = kErrNone;
    for (int32_t i = 0; i < (*its.record)->count; i++) {
        const DynEventEntry& entry = (*its.record)->entries[i];
        // Passes over entries of other sources and those without a typed value, where there are no
        // refnums to go through.
        if (!OMIsGenericKind(static_cast<uint16_t>(entry.source)) || !entry.value || !entry.typeOfValue) continue;
        ForEachRefnum(entry.typeOfValue, entry.value, [&](const TDImpPtr& type, uint64_t ref) {
            const MgErr err = OMFreeEventReg(GetOMIdPtr(type), ref, entry.type & kCodeOfLibrary, argument);
            // Noted here because the errors come from several entries. What ForEachRefnum itself
            // finds wrong with a value isn't reported.
            if (!first) first = err;
            return err;
        });
    }
    return first;
}

MgErr Free(uint32_t refnum, uint64_t argument = 0) {
    Registration its = {};
    if (!refnum) return kErrNoObject;
    // Without this, the cleanup would run later for a refnum that no longer stands for anything.
    RTSetCleanupProc(FreeWithProgram, ArgumentOf(refnum), kCleanRemove);
    // Fills its and makes the refnum invalid in one step, so of two calls for the same refnum one
    // goes on and the other ends here.
    if (gRegistrations.DisposeCookie(refnum, &its)) return kErrBadArg;
    DestroyEventQueue(its.queue);  // also removes the registrations for the queue
    const MgErr err = TryMgErr([&] { return TellLibraries(its, argument); });
    if (TryMgErr([&] { Ended().Add(its); })) DisposeRecord(its.record);
    TryMgErr([] { Ended().DisposeUnused(); });  // else it is done the next time
    return err;
}

class EventService final : public RefcountedServiceObject_T<EventService> {
    const char* GetName() const override { return "EventService"; }
    MgErr Initialize() override {
        MgErr err = CreateDynamicEventJar();
        if (!err) err = CreateUserEventJar();
        return err;
    }
    MgErr Uninitialize() override {
        // Registrations go first, while their queues can still be found; the queues that are left
        // follow, and user events go last.
        DisposeDynamicEventJar();
        DisposeEventQueues();  // events hold on to the objects that they come from
        DestroyUserEvents();
        return kErrNone;
    }
};

}  // namespace

IServiceObject* GetEventService() {
    return EventService::Instance();
}

MgErr CreateDynamicEventJar() {
    // One test serves both kinds of refnums, as registrations and callbacks share the jar.
    const IsARefnumFunction isOne = [](int64_t, int64_t refnum, int64_t) -> int64_t {
        return gRegistrations.IsACookie(static_cast<MagicCookie>(refnum));
    };
    MgErr err = gRegistrations.Create();
    if (!err) err = RegisterIsARefnumFunction(kRefnumEventReg, isOne);
    return err ? err : RegisterIsARefnumFunction(kRefnumCallback, isOne);
}

void DisposeDynamicEventJar() {
    CookieList list;
    // The list is taken beforehand, because Free removes cookies from the jar during the loop.
    if (!gRegistrations.GetCookieList(&list))
        for (int32_t i = 0; i < list.count; i++) Free(CookieListGetAt(&list, i));
    CookieListDispose(&list);
    // Now records go even if their queue is still being handled.
    TryMgErr([] { Ended().DisposeUnused(true); });
    gRegistrations.Dispose();
}

// For an invalid refnum, *id and *record stay untouched. A null result can also come with both of
// them set, when the queue has gone but the refnum hasn't.
EventQueue* QueueOfRegistration(uint32_t refnum, uint32_t* id, DynEventRegInfo*** record) {
    Registration found;
    if (gRegistrations.GetCookieInfo(refnum, &found)) return nullptr;
    if (id) *id = found.queue;
    if (record) *record = found.record;
    return FindEventQueue(found.queue);
}

// Answers null on failure. A valid *refnum is reused when creation is 0 and the count is the same;
// with another count the call fails and leaves it alone. When creation isn't 0, the old
// registration is freed and a new one made.
DynEventRegInfo** DynEventAllocRegInfo(int32_t count, uint32_t creation, uint32_t* refnum) {
    constexpr int32_t kMostEntries = 1 << 20;
    if (!refnum || count < 0 || count > kMostEntries) return nullptr;
    if (Registration existing; *refnum && !gRegistrations.GetCookieInfo(*refnum, &existing)) {
        if (!creation) return (*existing.record)->count == count ? existing.record : nullptr;
        Free(*refnum);
    }
    *refnum = 0;
    uint32_t queue;
    if (AllocEventQueue(0, &queue)) return nullptr;
    // The fixed part of the record plus the entries, with room for at least one: a count of 0
    // takes as much as a count of 1.
    const size_t size =
        offsetof(DynEventRegInfo, entries) + static_cast<size_t>(std::max(count, 1)) * sizeof(DynEventEntry);
    // Cleared memory stands in for constructors: pointers and types in the entries start as null,
    // as Register and DisposeRecord expect.
    auto* const record = reinterpret_cast<DynEventRegInfo**>(DSNewHClr(size));
    if (record) {
        (*record)->queue = queue;
        (*record)->creation = creation;
        (*record)->count = count;
        *refnum = gRegistrations.NewCookie({record, queue});
        if (*refnum) {
            // From now on the registration ends with the program unless Free is called earlier.
            RTSetCleanupProc(FreeWithProgram, ArgumentOf(*refnum), kCleanOnIdle);
            return record;
        }
        DSDisposeHandle(reinterpret_cast<UHandle>(record));
    }
    DestroyEventQueue(queue);
    return nullptr;
}

MgErr DynEventRegister(DSHeader* program, uint32_t refnum, DynEventRegInfo** record, uint32_t on, uint32_t nodeId) try {
    if (!record || !FindEventQueue((*record)->queue)) return kErrNoObject;
    Changes changes(program ? program->vi : nullptr, (*record)->queue);
    MgErr first = kErrNone, stop = kErrNone;
    for (int32_t i = 0; i < (*record)->count; i++) {
        DynEventEntry& entry = (*record)->entries[i];
        MgErr err = kErrNone;
        // After such an error the loop still goes on, so that the remaining entries let go of the
        // caller's values.
        if (stop)
            ForgetGiven(entry);
        else if (on)
            err = Register(changes, entry, &stop);
        else if (entry.value)
            err = changes.Add(entry, entry.value, false);
        if (!first) first = err;
    }
    // Runs even after an error, so that what was collected takes effect. Its own error takes
    // precedence over those of the entries.
    if (const MgErr err = changes.Make(on != 0)) first = err;
    if (!first) TraceUserEvent(program, KWT::kEventsRegistered, refnum, nodeId);
    return first;
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

MgErr DynEventFreeRegInfo(DSHeader* program, int32_t count, const uint32_t* refnums, uint32_t, uint64_t argument,
                          uint32_t nodeId) {
    MgErr first = kErrNone;
    for (int32_t i = 0; i < count; i++) {
        // Traced beforehand, while the refnum still stands for the registration.
        TraceUserEvent(program, KWT::kEventsUnregistered, refnums[i], nodeId);
        // An error doesn't end the loop: the other refnums are freed too, and the first error is
        // answered.
        const MgErr err = Free(refnums[i], argument);
        if (!first) first = err;
    }
    return first;
}

void DynEventCheckRegInfo(int32_t count, const uint32_t* incoming, uint32_t* refnums, MagicCookie occurrence) {
    if (std::equal(incoming, incoming + std::max(count, 0), refnums)) return;
    // Old queues are let go before new ones are observed. When A, B becomes B, A, a single loop
    // would observe B in the first place and drop it again in the second.
    for (int32_t i = 0; i < count; i++)
        if (EventQueue* const before = incoming[i] != refnums[i] ? QueueOfRegistration(refnums[i]) : nullptr)
            before->Unobserve(occurrence);
    // The registration may only have moved to another place.
    for (int32_t i = 0; i < count; i++) {
        // Places that didn't change are observed again as well: when A, A becomes A, 0, the loop
        // above has dropped A for the second place although the first still needs it.
        EventQueue* const now = QueueOfRegistration(incoming[i]);
        refnums[i] = now ? incoming[i] : 0;
        if (now) now->Observe(occurrence);
    }
}

void DynEventAllocGUIDInfo() {}
