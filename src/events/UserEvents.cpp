/*
 * Creates, posts and destroys user events, which programs name by refnums from a cookie jar that
 * must be created first. The jar maps a refnum to a shared record of the data type and to the
 * context that owns it. Calls acquire the refnum while they use it, so a Destroy on another thread
 * can't free the record under them. A posted event copies its value and holds its own reference to
 * the record, so it may outlive the refnum. Notifier events get a record of their own, without the
 * jar.
 */
#include "events/UserEvents.h"

#include <atomic>
#include <new>

#include "events/ProgramEvents.h"
#include "execsys/ExecContext.h"
#include "execsys/LeakReport.h"
#include "mgcore/CookieManager.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/StringUtils.h"
#include "objmgr/RefnumPredicates.h"
#include "qxrt/Errors.h"
#include "qxrt/Events.h"
#include "qxrt/Time.h"
#include "tdcore/TDDataType.h"
#include "tdcore/TDOMIdImp.h"
#include "tracing/TracingEnvoy.h"
#include "typedesc/DSTM.h"

namespace {

// Shared by the refnum and the events that were posted.
struct UserEventInfo {
    explicit UserEventInfo(const TDImpPtr& dataType) : type(dataType) {}
    void Release() {
        if (!--users) delete this;
    }
    const TDImpPtr type;
    // Starts at 1 for the maker; in UserEventCreate the jar takes that reference over.
    std::atomic<uint32_t> users{1};
    std::atomic<bool> isDestroyed{false};
};
struct UserEventRefnum {
    UserEventInfo* info;
    uint64_t context;  // the context of the program that made it
};
RefCountedCookieJar<UserEventRefnum> gUserEvents;  // never destroyed: libraries may post while the engine ends

class UserEvent final : public Event {
public:
    UserEvent(uint32_t refnum, UserEventInfo* info, uint32_t options, uint32_t source = kSourceUserEvent) : m_data{} {
        info->users++;
        m_data.header.source = source;
        m_data.header.type = kUserEventCode;
        m_data.header.ref = refnum;
        m_data.header.options = options;
        m_data.header.time = MilliSecs();
        m_data.info = info;
    }
    // The type is needed to take the value apart, so info is released last. The value is null when
    // CopyValue didn't run or found no memory.
    ~UserEvent() override {
        if (m_data.value) {
            m_data.info->type.DeflateDataEx(m_data.value, true);
            DSDisposePtr(static_cast<UPtr>(m_data.value));
        }
        m_data.info->Release();
    }
    MgErr CopyValue(const void* value, const TDImpPtr& valueType) {
        const TDImpPtr& type = m_data.info->type;
        // One byte at least: a type of size 0 still gets a block, and null is left to mean lack of
        // memory.
        m_data.value = DSNewPClr(std::max(type.DataSize(), 1u));
        if (!m_data.value) return kErrNoMemory;
        // Programs may post a view of an array or of a text.
        const bool isView = valueType && (valueType.IsSubArray() || valueType.IsSubString());
        return isView ? valueType.CopyDataConvert(type, value, m_data.value) : type.CopyData(value, m_data.value);
    }
    EventD& Data() override { return m_data.header; }
    std::pair<TDImpPtr, void*> Value() const override { return {m_data.info->type, m_data.value}; }

private:
    struct {
        EventD header;
        void* value;
        UserEventInfo* info;
    } m_data;
};

MgErr Post(uint32_t refnum, UserEventInfo* info, const void* data, uint32_t options, const TDImpPtr& type = {}) try {
    // With nobody registered the post counts as a success, and no value is copied.
    if (!IsEventRegistered({kSourceUserEvent, kUserEventCode, 0, refnum})) return kErrNone;
    const auto event = std::make_shared<UserEvent>(refnum, info, options);
    if (const MgErr err = event->CopyValue(data, type)) return err;
    OccurEvent(event);
    return kErrNone;
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

// Keeps a refnum valid as long as this object lives.
class Acquired {
public:
    explicit Acquired(uint32_t refnum) : m_refnum(refnum), m_isLive(gUserEvents.AcquireCookie(refnum, &m_event)) {}
    ~Acquired() {
        if (m_isLive) Release();
    }
    Acquired(const Acquired&) = delete;
    Acquired& operator=(const Acquired&) = delete;
    void Release() {
        // An answer of 1 means that this was the last reference; then the jar's reference to info
        // goes too. m_event is a copy, so it can be read after the cookie is gone.
        if (gUserEvents.ReleaseCookie(m_refnum) == 1) m_event.info->Release();
    }
    explicit operator bool() const { return m_isLive; }
    const UserEventRefnum* operator->() const { return &m_event; }

private:
    const uint32_t m_refnum;
    // Must stand before m_isLive: members are initialised in this order, and AcquireCookie fills
    // m_event while m_isLive is initialised. The other way round, the braces would wipe the
    // result.
    UserEventRefnum m_event = {};
    const bool m_isLive;
};

// context: 0 destroys an event of any.
MgErr Destroy(uint32_t refnum, uint64_t context, DSHeader* program, uint32_t nodeId);
// The thread may be running a program of another context meanwhile.
void DestroyWithProgram(void* refnum) {
    Destroy(static_cast<uint32_t>(reinterpret_cast<uintptr_t>(refnum)), 0, nullptr, 0);
}
const LeakKind kUserEventKind(DestroyWithProgram, 11, "User Event");
// The refnum itself travels in the pointer, so nothing is allocated. RTSetCleanupProc gets the
// same value for adding and for removing.
void* ArgumentOf(uint32_t refnum) {
    return reinterpret_cast<void*>(uintptr_t{refnum});
}

MgErr Destroy(uint32_t refnum, uint64_t context, DSHeader* program, uint32_t nodeId) {
    Acquired event(refnum);
    if (!event) return kErrNone;
    if (context && context != event->context) return kErrEventOfOtherContext;
    RTSetCleanupProc(DestroyWithProgram, ArgumentOf(refnum), kCleanRemove);
    TraceUserEvent(program, KWT::kUserEventDestroyed, refnum, nodeId);
    // Of several calls at once only the first finds false, so the creation reference goes once.
    // With no other users the count runs from 1 to 2 in Acquired, to 1 here and to 0 in the
    // destructor, which releases info.
    if (!event->info->isDestroyed.exchange(true)) event.Release();  // releases the reference from UserEventCreate
    return kErrNone;
}

}  // namespace

void TraceUserEvent(DSHeader* program, uint32_t kind, uint32_t refnum, uint32_t nodeId) {
    if (program) RaiseTraceEvent(KWT::Trace_UserEventEvent, &QXTracer::TraceUserEvent, program, kind, refnum, nodeId);
}

MgErr CreateUserEventJar() {
    if (!gUserEvents.IsValid())
        if (const MgErr err = gUserEvents.Create()) return err;
    // The order of the tests matters: found is filled only when GetCookieInfo returns 0. A live
    // refnum of another context isn't accepted either.
    return RegisterIsARefnumFunction(kRefnumUserEvent, [](int64_t context, int64_t refnum, int64_t) -> int64_t {
        UserEventRefnum found;
        return !gUserEvents.GetCookieInfo(static_cast<MagicCookie>(refnum), &found) &&
               found.context == static_cast<uint64_t>(context);
    });
}

// Context 0 makes Destroy take refnums of any context. The jar itself stays.
void DestroyUserEvents() {
    CookieList list;
    if (!gUserEvents.GetCookieList(&list))
        for (int32_t i = 0; i < list.count; i++) Destroy(CookieListGetAt(&list, i), 0, nullptr, 0);
    CookieListDispose(&list);
}

uint32_t UserEventCreate(DSHeader* program, const DSTM* types, uint32_t type, uint32_t nodeId) {
    // Views don't last, so events have the type that is viewed.
    const TDImpPtr dataType = types ? NonSubTD(types->Get(type).type) : TDImpPtr();
    auto* const info = dataType ? new (std::nothrow) UserEventInfo(dataType) : nullptr;
    if (!info) return 0;
    const uint32_t refnum = gUserEvents.NewCookie({info, CurrentAppContext()});
    if (!refnum) {
        info->Release();
        return 0;
    }
    // If the program doesn't destroy the event, this cleanup does; Destroy takes the entry away
    // again.
    RTSetCleanupProc(DestroyWithProgram, ArgumentOf(refnum), kCleanOnIdle);
    TraceUserEvent(program, KWT::kUserEventCreated, refnum, nodeId);
    return refnum;
}

MgErr UserEventPost(DSHeader* program, uint32_t refnum, const DSTM* types, uint32_t type, void* data, uint32_t order,
                    uint32_t nodeId) {
    const Acquired event(refnum);
    if (!event || !data) return kErrBadArg;
    if (event->context != CurrentAppContext()) return kErrEventOfOtherContext;
    TraceUserEvent(program, KWT::kUserEventPosted, refnum, nodeId);
    // Order 0 puts the event ahead of others; any other order sets no option.
    return Post(refnum, event->info, data, order ? 0 : uint32_t{kAheadOfOthers},
                types ? types->Get(type).type : TDImpPtr());
}

MgErr RaiseNotifierEvent(uint32_t refnum, const TDImpPtr& type, const void* notification) try {
    const auto release = [](UserEventInfo* its) { its->Release(); };  // the event has a reference of its own
    // The count goes from 1 to 2 when the event is made and drops by one on return, which leaves
    // info to the event. If make_shared throws, this pointer frees it.
    const std::unique_ptr<UserEventInfo, decltype(release)> info(new UserEventInfo(type), release);
    const auto event = std::make_shared<UserEvent>(refnum, info.get(), 0, kSourceNotifier);
    if (const MgErr err = event->CopyValue(notification, type)) return err;
    OccurEvent(event);
    return kErrNone;
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

MgErr PostQXUserEvent(uint32_t refnum, void* data) {
    const Acquired event(refnum);
    // No context is compared here, unlike in UserEventPost. The data must have the event's own
    // type, since Post gets no type to convert from.
    return event && data ? Post(refnum, event->info, data, 0) : MgErr{kErrBadArg};
}

MgErr PostTextToUserEvent(uint32_t refnum, const std::string& text) {
    const Acquired event(refnum);
    const AutoDSHandle<LStrHandle> data(StdStringToLStrHandle(text));
    // The data of a string is its handle, so Post needs the address of a variable that holds it.
    const LStrHandle value = data.Get();
    if (!value) return kErrNoMemory;
    return event && event->info->type.IsString() ? Post(refnum, event->info, &value, 0) : MgErr{kErrBadArg};
}

MgErr UserEventDestroy(DSHeader* program, uint32_t refnum, uint32_t nodeId) {
    return Destroy(refnum, CurrentAppContext(), program, nodeId);
}
