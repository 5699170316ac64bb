// The functions that the compiled code of event structures calls.
#include <cstring>
#include <new>
#include <utility>

#include "context/Above.h"
#include "events/Above.h"
#include "events/DynamicEvents.h"
#include "events/EventInspector.h"
#include "events/ProgramEventsPriv.h"
#include "execsys/DSHeader.h"
#include "mgcore/MemoryManager.h"
#include "qxrt/Errors.h"
#include "qxrt/Time.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDDataType.h"
#include "tracing/TracingEnvoy.h"
#include "typedesc/DSTM.h"
#include "vi/VI.h"

// A case of an event structure, in 12 words; some of them are for the compiler alone.
struct EventCase {
    // GetEventRTData returns this number when the case is the one to run.
    int32_t index;
    // In options, bit 0 locks the panel for events of the case, bit 2 turns its limit on, and bits
    // 8 to 15 hold the limit. With 0x304 the newest three waiting events of a kind are handled.
    uint32_t referenceKind, options;
    // A case fits an event when source, type and flags are all equal. uid counts only if flags
    // contain kOfControl; UIDOf gives 0 otherwise.
    uint32_t source, type, flags, uid;
    uint32_t unused[3];
    uint32_t isDynamic;
    uint32_t unused2;
};
static_assert(sizeof(EventCase) == 48);
// The cases run on past the one declared element, and count tells how many there are. Read them
// through the handle: a copy of the struct would hold just the first.
struct EventCases {
    int32_t count, reserved;
    EventCase cases[1];
};
// wakeUp becomes an observer of the node's queue and must not be 0. The address of the struct
// matters too: with the program it tells whether a queue still belongs to this node.
struct EventNodeInfo {
    MagicCookie wakeUp;
    uint32_t reserved;
    EventCases** cases;
};
// The places of event and count are fixed: 8 unused bytes, a pointer of 8 and 36 more unused bytes
// put count at 52.
struct EventNodeRecord {
    uint64_t unused;
    EventD* event;
    uint8_t unused2[36];
    int32_t count;
};
static_assert(offsetof(EventNodeRecord, event) == 8 && offsetof(EventNodeRecord, count) == 52);

namespace {

// Stands for nothing to handle yet as well as for an event that no case takes. Bad arguments give
// -1 instead.
constexpr int32_t kNoCase = -43;
constexpr uint32_t kLimited = 4;  // an option: when so many events of a kind wait, only the newest are handled

bool HasCases(const EventNodeInfo* info) {
    return info && info->cases && !DSCheckHandle(reinterpret_cast<UHandle>(info->cases));
}

uint32_t UIDOf(const EventCase& one) {  // the control whose events the case handles; 0 for none
    return one.flags & kOfControl ? one.uid : 0;
}

// Answers whether a value names an event: by its type, its refnum, or both.
class Wanted {
public:
    Wanted(uint32_t type, uint64_t ref) : m_type(type), m_ref(static_cast<uint32_t>(ref)) {}
    // Clusters and arrays hand their parts back to this method until a number or a refnum is left.
    // A number is compared with the event type alone, a refnum with the reference alone; other
    // types match nothing.
    bool IsIn(const TDImpPtr& type, const void* value) const {
        uint32_t word = 0;
        // Copies at most 4 bytes, from an address that need not be aligned. A shorter number fills
        // only part of the zeroed word.
        std::memcpy(&word, value, std::min<size_t>(type.DataSize(), sizeof word));
        if (const TDRCluster cluster(type); cluster) return IsInCluster(*cluster.Get(), value);
        if (const TDRead<TDArrayBaseImp> array(type); array && type.IsArrayOrSubArray())
            return array->NumDims() == 1 && IsInArray(array->Elt(), type, value);
        if (type.TypeCode() == kTCRefnum) return word == m_ref;
        return type.IsInteger() && word == m_type;
    }

private:
    // Brings arrays and subarrays into one form: a first element and a distance in bytes. In a
    // whole array the distance is the element size; a subarray of 4-byte numbers with a stride of
    // 8 takes every second one.
    bool IsInArray(const TDImpPtr& element, const TDImpPtr& type, const void* value) const {
        struct {
            const uint8_t* first = nullptr;
            SubArrayDim dim = {};
        } view;
        if (type.IsSubArray()) {
            std::memcpy(&view, value, sizeof view);
        } else {
            UHandle handle;
            std::memcpy(&handle, value, sizeof handle);
            // A null handle is an empty array: the view keeps its size of 0, and nothing matches.
            if (handle)
                view = {ArrayElts(type, handle), {*reinterpret_cast<const int32_t*>(*handle), element.DataSize()}};
        }
        for (int64_t i = 0; i < view.dim.size; i++)
            if (IsIn(element, view.first + i * view.dim.stride)) return true;
        return false;
    }
    // When the cluster has types and refnums, one of each must be right.
    bool IsInCluster(const TDClusterImp& cluster, const void* value) const {
        // Index 0 is for types, index 1 for refnums. has tells which of them the cluster contains,
        // found which of them fit the event.
        bool has[2] = {}, found[2] = {};
        for (uint32_t i = 0; i < cluster.NumElts(); i++) {
            const TDImpPtr& element = cluster.EltAt(i);
            const TDRead<TDArrayBaseImp> array(element);
            // An array counts as what its elements are, so a list of types beside a single refnum
            // still needs a match in both.
            const TDImpPtr& one = array ? array->Elt() : element;
            const bool isRefnum = one.TypeCode() == kTCRefnum;
            has[isRefnum] |= isRefnum || one.IsInteger();
            found[isRefnum] |= IsIn(element, ValueAt(value, cluster.EltOffset(i, nullptr)));
        }
        // A cluster of type 5 and refnum 7 takes just events of type 5 from reference 7. When it
        // has refnums alone, one that fits is enough.
        return has[0] && has[1] ? found[0] && found[1] : found[0] || found[1];
    }
    const uint32_t m_type, m_ref;
};

// The type code is enough for a number or a refnum: compiled code need not give the type then.
bool IsWanted(uint32_t typeCode, const TDImpPtr& type, const void* value, uint32_t eventType, uint64_t ref) {
    if (typeCode == kTCRefnum) {
        uint32_t word;
        std::memcpy(&word, value, sizeof word);
        return word == static_cast<uint32_t>(ref);
    }
    // For these codes the caller's type is needed, as the code doesn't tell what the parts are.
    // Without it the answer is false, and the event isn't wanted.
    const bool hasParts = !typeCode || typeCode == kTCCluster || typeCode == kTCArray || typeCode == kTCSubArray;
    const TDImpPtr& its = hasParts ? type : GetScalarTDRByTypeCode(static_cast<uint16_t>(typeCode));
    return its && Wanted(eventType, ref).IsIn(its, value);
}

// event: null for a time-out.
void TraceEvent(DSHeader* program, uint32_t kind, const EventD* event) {
    if (!program) return;
    const KWT::TracedEvent its =
        event ? KWT::TracedEvent{event->type, event->uid, static_cast<uint32_t>(event->ref)} : KWT::TracedEvent();
    RaiseTraceEvent(KWT::Trace_EvtStructEvent, &QXTracer::TraceEventStructure, program, kind, event ? &its : nullptr);
}

}  // namespace

// Splits the cases in two. Those of the application are registered at once; those of the panel go
// to StartEventsOfPanel, which can wait for a panel that isn't loaded. After an error some
// registrations may remain, and the caller removes them by destroying the queue.
static MgErr RegisterCases(const DSHeader* program, const EventCases& cases, uint32_t queue) try {
    constexpr uint32_t kForRegistrations = 1, kLocksPanel = 1;
    EventsOfPanel ofPanel{queue, program ? program->vi : nullptr, {}};
    std::vector<EventRegistration> ofApplication;
    const uint32_t application = program ? QXContextGetThisAppRefnum(ContextOfVI(program->vi)) : 0;
    for (int32_t i = 0; i < cases.count; i++) {
        const EventCase& one = cases.cases[i];
        // A time-out doesn't come through a queue. GetEventRTData makes its record on the spot, so
        // there is nothing to register for.
        if (one.type == kTimeoutEvent || one.referenceKind == kForRegistrations) continue;
        if (one.source != kSourceInterface) continue;
        // The panel is still null here. RegisterForPanel fills in the panel and the reference when
        // it knows them.
        const EventKind kind = InterfaceEvent({nullptr, UIDOf(one), one.flags}, one.type);
        const bool isOfApplication = one.flags & kOfApplication;
        (isOfApplication ? ofApplication : ofPanel.events)
            .push_back({queue, kind, true, isOfApplication ? application : 0, (one.options & kLocksPanel) != 0});
    }
    const MgErr err = ofApplication.empty() ? MgErr{kErrNone} : ChangeEventRegistrations(ofApplication);
    return err || !ofPanel.vi || ofPanel.events.empty() ? err : StartEventsOfPanel(std::move(ofPanel));
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

// An aborted program doesn't stop its event structures itself.
static void EndWithProgram(void* queue) {
    DestroyEventQueue(static_cast<uint32_t>(reinterpret_cast<uintptr_t>(queue)), true);
}
static void ForgetWaiterOfProgram(void* cell) {
    ForgetWaiter(static_cast<QE**>(cell));
}
// Setting and removing the cleanup procedure both build their argument here, so the two are equal.
static void* ArgumentOf(uint32_t queue) {
    return reinterpret_cast<void*>(uintptr_t{queue});
}

// With start, makes the queue and registers its cases; without it, finishes the event in progress
// and ends the queue. Either way *queue is 0 when no queue is left.
MgErr EventNodeRTInit(DSHeader* program, const EventNodeInfo* info, uint32_t* queue, uint32_t* processingQueue,
                      int32_t start) {
    if (!HasCases(info) || !info->wakeUp || !queue) return kErrBadArg;
    if (start) {
        MgErr err = AllocEventQueue(info->wakeUp, queue);
        if (err) return err;
        NoteEventNode(*queue, program, info);
        err = RegisterCases(program, **info->cases, *queue);
        // The id is cleared before the queue is destroyed, so the caller keeps no id of a queue
        // that has ended. Destroying it also removes the registrations that were made before the
        // error.
        if (err)
            DestroyEventQueue(std::exchange(*queue, 0u), true);
        else
            RTSetCleanupProc(EndWithProgram, ArgumentOf(*queue), kCleanOnIdle);
        return err;
    }
    if (processingQueue) {
        EventQueue* const processing = *processingQueue ? FindEventQueue(*processingQueue) : nullptr;
        // Passes no waiter and doesn't count as an answer, so nothing is posted to the UI thread
        // and the take simply ends.
        if (processing) processing->Done(true, false, nullptr, program);
        *processingQueue = 0;
    }
    // Ids are used again after a queue has ended. The check keeps this node from destroying a
    // queue that belongs to another one by now.
    if (IsEventQueueOf(*queue, program, info)) {
        // The cleanup procedure goes first; left in place, it could later end a new queue with the
        // same id.
        RTSetCleanupProc(EndWithProgram, ArgumentOf(*queue), kCleanRemove);
        NoteEventNode(*queue, nullptr, nullptr);
        DestroyEventQueue(*queue);
    }
    *queue = 0;
    return kErrNone;
}

// Finds the event that is due first among the own queue and those of the registrations. Returns 0
// for the own queue, or the place of the registration counted from 1, and then *queue and *record
// belong to that one. Without an event the type is 0.
int32_t GetPendingEventRTInfo(uint32_t* queue, int32_t count, const uint32_t* refnums, DynEventRegInfo*** record,
                              uint32_t* type, uint32_t* source, uint32_t* flags, uint64_t* ref) {
    EventQueue* chosen = FindEventQueue(*queue);
    // The own queue is only looked at. GetEventRTData takes its event later, while an event of a
    // registration is already taken when this function returns.
    EventQueue::Front first = chosen ? chosen->Look(false) : EventQueue::Front();
    bool isTaken = false;
    int32_t position = 0;
    const uint32_t own = *queue;
    for (int32_t i = 0; i < count; i++) {
        uint32_t id;
        DynEventRegInfo** its;
        EventQueue* const one = QueueOfRegistration(refnums[i], &id, &its);
        if (one && AreEventsWatched()) NoteReaderOfQueue(id, own);
        // The take keeps the entry in its queue while the fronts are compared, even if another
        // program that shares the queue finishes it.
        const EventQueue::Front front = one ? one->Look(true) : EventQueue::Front();
        if (!front.data) continue;
        // Another program has just ended the registration: the queue may have a new owner.
        if (QueueOfRegistration(refnums[i]) != one) {
            one->GiveBack();
            continue;
        }
        // Events marked as ahead win over others; among equals the lower sequence wins. If the own
        // queue has 9 and the second registration has 7, the result is 2, unless just 9 is marked.
        const bool isAhead = front.data->options & kAheadOfOthers;
        const bool wins = !first.data || (isAhead != ((first.data->options & kAheadOfOthers) != 0)
                                              ? isAhead
                                              : MillisecCmp(front.data->sequence, first.data->sequence) < 0);
        EventQueue* const loser = wins ? chosen : one;
        // The own queue was not taken, so it gets nothing back when it loses. Otherwise the loser
        // must be given back, or its front would stay taken.
        if (!wins || isTaken) loser->GiveBack();
        if (!wins) continue;
        first = front;
        chosen = one;
        isTaken = true;
        position = i + 1;
        *queue = id;
        *record = its;
    }
    *type = first.data ? first.data->type : 0;
    *source = first.data ? first.data->source : 0;
    *flags = first.data ? first.data->flags : 1;
    *ref = first.ref;
    return position;
}

// Fetches the event into the record and returns the index of the first case that fits it.
int32_t GetEventRTData(DSHeader* program, const EventNodeInfo* info, uint32_t id, EventNodeRecord* record,
                       uint32_t dynamic, MagicCookie timer, uint64_t hasTimeout, uint32_t) {
    EventQueue* const queue = FindEventQueue(id);
    if (!record || !queue || !HasCases(info)) return -1;
    // Returns the earlier take before the next one, so that the queue's number of handlers doesn't
    // grow with each call.
    if (record->count > 0 && !dynamic) queue->GiveBack();
    // GetPendingEventRTInfo has already taken a dynamic event. Another Look would add a second
    // handler that nobody takes off again.
    const EventQueue::Front front = dynamic ? EventQueues::Taken(*queue) : queue->Look(true);
    // With an empty queue there must be a time-out to go on. A timer of 0 counts as run out.
    if (!front.data && (!hasTimeout || (timer && !HandlerTimedOut(timer)))) return kNoCase;
    EventD timeout = {};
    timeout.flags = kOfApplication;
    timeout.type = kTimeoutEvent;
    const EventD& event = front.data ? *front.data : timeout;
    // Null for a time-out, which is how EventNodeDoneProcessing recognizes one.
    record->event = front.data;
    if (dynamic && front.data && program) queue->NoteTaker(program);
    // The queue has events of the own panel alone, which may have left memory since: closing is the last of them.
    for (int32_t i = 0; i < (*info->cases)->count; i++) {
        const EventCase& one = (*info->cases)->cases[i];
        if (one.type != event.type || one.source != event.source || one.flags != event.flags) continue;
        if (!front.data) {
            if (IsTracing()) TraceEvent(program, KWT::kEventFetched, nullptr);
            return one.index;
        }
        // The own panel and a registration can deliver the same kind of event. Each case takes it
        // from one of the two ways only.
        if ((one.isDynamic != 0) != (dynamic != 0)) continue;
        if (!dynamic && event.heap && UIDOf(one) != event.uid) continue;
        const int32_t limit = one.options >> 8 & 0xFF;
        // With a limit of 2 and three events alike, the front has two behind it and is passed
        // over. It stays in the record and in front until it is done. Questions are exempt, since
        // they need an answer.
        if (!dynamic && !IsQuestion(event) && one.options & kLimited && limit && queue->HasLikeFront(limit)) {
            queue->MarkFront(true);
            return kNoCase;
        }
        if (IsTracing()) TraceEvent(program, KWT::kEventFetched, front.data);
        return one.index;
    }
    if (front.data) queue->MarkFront(false);
    return kNoCase;
}

int32_t EventNodeDoneProcessing(uint32_t id, void* event, int32_t* state, uint32_t, uint32_t discard, uint64_t waiter,
                                uint32_t skipProcedure, DSHeader* program, uint32_t, uint32_t) {
    const auto* const data = static_cast<const EventD*>(event);
    if (IsTracing()) TraceEvent(program, KWT::kEventHandled, data);
    if (!data) {
        if (id && state && *state >= 0) RecordTimeout(id);
        return 0;
    }
    EventQueue* const queue = FindEventQueue(id);
    if (!queue) return 0;
    // Comes before Done, which may release the entry and the event data with it.
    if (!skipProcedure && data->callback) data->callback(data->callbackArgument);
    // Set before Done stores the waiter in the queue, so that a program that ends early can still
    // have it forgotten.
    if (waiter && program) RTSetCleanupProc(ForgetWaiterOfProgram, reinterpret_cast<void*>(waiter), kCleanOnIdle);
    queue->Done(discard != 0, program && IsQuestion(*data), reinterpret_cast<QE**>(waiter), program);
    return 0;
}

// Goes on after an unknown refnum: the other queues are flushed, and the error is returned at the
// end.
MgErr FlushEventQueue(uint32_t, int32_t count, const uint32_t* refnums, uint32_t queue, const void* value,
                      uint32_t typeCode, const DSTM* types, uint32_t type, uint32_t before, int32_t keep,
                      uint32_t* flushed) try {
    std::vector<uint32_t> queues;
    if (queue) queues.push_back(queue);
    MgErr err = queue || (count > 0 && refnums) ? kErrNone : MgErr{kErrNoObject};
    for (int32_t i = 0; refnums && i < count; i++) {
        uint32_t id;
        if (QueueOfRegistration(refnums[i], &id))
            queues.push_back(id);
        else
            err = kErrNoObject;
    }
    const TDImpPtr valueType = value && types ? types->Get(type).type : TDImpPtr();
    uint32_t count2 = 0;
    // keep is tested last, so it counts just events that pass the other tests. FlushEvents goes
    // from the newest to the oldest: with keep 2 and five that fit, the two newest stay and three
    // are flushed. A keep of 0 or less spares none.
    const auto test = [&](uint32_t eventType, uint32_t time, uint64_t ref) {
        if (before && MillisecCmp(time, before) >= 0) return false;
        if (value && !IsWanted(typeCode, valueType, value, eventType, ref)) return false;
        return keep <= 0 || !keep--;
    };
    const MgErr result = FlushEvents(queues, test, &count2);
    // Adds to the caller's number rather than setting it.
    if (flushed) *flushed += count2;
    return err ? err : result;
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}
