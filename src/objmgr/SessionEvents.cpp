// Events that libraries report of their sessions, on their way to the programs that have registered for them.
//
// The library's data are a cluster, whose first four fields all events have. Programs get the others, with strings of
// their own in place of C texts and short strings, and values in place of their addresses.
#include <cstring>

#include "events/ProgramEvents.h"
#include "execsupp/RefObjList.h"
#include "execsupp/TextResults.h"
#include "mgcore/KeptModes.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/QXExcept.h"
#include "mgcore/Strings.h"
#include "objmgr/Sessions.h"
#include "qxrt/Errors.h"
#include "qxrt/Sessions.h"
#include "qxrt/Time.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDRefnumImp.h"

namespace {

// An event is posted under the library's number with kOfLibrary added, so event 5 goes out as
// 0x40000005. Registrations are looked up by that same number.
constexpr uint32_t kStandardFields = 4, kOfLibrary = 0x40000000;

bool IsForeignText(const TDImpPtr& type) {
    return type.TypeCode() == kTCCStr || type.TypeCode() == kTCPStr;
}
// A field that holds the address of a value appears as the value itself: the address of a double
// becomes a double. CopyField has to make the same choice, or the copied bytes would not fit the
// type.
const TDImpPtr& TypeForPrograms(const TDImpPtr& type) {
    if (IsForeignText(type)) return GetStringTDR();
    return type.TypeCode() == kTCPtrTo ? GetEltTDRFromContainer(type) : type;
}

// Field i of the library becomes field i - 4 here, and CopyFrom relies on that. A library cluster
// with just the standard fields gives a cluster without fields; an empty type means that a field
// could not be added.
TDImpPtr ConvertedType(const TDRCluster& library) {
    const TDWMultiContainer cluster = MakeClusterTD();
    for (uint32_t i = kStandardFields; i < library->NumElts(); i++)
        if (cluster.AppendEltTD(TypeForPrograms(library->EltAt(i)))) return {};
    return cluster.Canonical();
}

// An event for one refnum. It owns the block behind m_value and the strings in it, so it must
// outlive every use of the address that Value and SetHeader hand out.
class SessionEvent final : public Event {
public:
    // A cluster without fields may have size 0; asking for at least one byte lets null mean that
    // memory ran out. The block starts zeroed, so a copy that stops halfway leaves zeros and not
    // stray addresses for the destructor.
    explicit SessionEvent(const TDImpPtr& type) : m_type(type), m_value(DSNewPClr(std::max(type.DataSize(), 1u))) {}
    ~SessionEvent() override {
        if (!m_value) return;
        // The strings inside go first, as their handles are lost with the block.
        m_type.DeflateDataEx(m_value, true);
        DSDisposePtr(static_cast<UPtr>(m_value));
    }
    MgErr CopyFrom(const TDRCluster& library, const void* data) {
        if (!m_value) return kErrNoMemory;
        // Fields are copied one at a time because the two layouts differ: where the library has an
        // address, this side has a string handle or a whole value.
        for (uint32_t i = kStandardFields; i < library->NumElts(); i++) {
            const TDImpPtr& type = library->EltAt(i);
            const auto* const from = static_cast<const uint8_t*>(data) + library->EltOffset(i, nullptr);
            auto* const to = static_cast<uint8_t*>(m_value) + m_type.EltOffset(i - kStandardFields);
            if (const MgErr err = CopyField(type, from, to)) return err;
        }
        return kErrNone;
    }
    EventD& Data() override { return m_data.header; }
    std::pair<TDImpPtr, void*> Value() const override { return {m_type, m_value}; }
    void SetHeader(const EventKind& kind) {
        m_data.header.source = kind.source;
        m_data.header.type = kind.type;
        m_data.header.ref = kind.ref;
        m_data.header.time = MilliSecs();
        m_data.value = m_value;
    }

private:
    static MgErr CopyField(const TDImpPtr& type, const uint8_t* from, uint8_t* to) {
        if (!IsForeignText(type) && type.TypeCode() != kTCPtrTo) return type.CopyData(from, to);
        const uint8_t* value;
        // The address is copied out bytewise, so the field need not be aligned for a pointer.
        std::memcpy(&value, from, sizeof value);
        // A null address is no error: the field keeps the zeros it was allocated with.
        if (!value) return kErrNone;
        auto* const text = reinterpret_cast<LStrHandle*>(to);
        // The first byte of a short string is its length: the bytes 3, 'a', 'b', 'c' give "abc".
        if (type.TypeCode() == kTCPStr) return SetText(text, TextOf(value + 1, value[0]));
        if (type.TypeCode() == kTCCStr) return SetText(text, reinterpret_cast<const char*>(value));
        return TypeForPrograms(type).CopyData(value, to);
    }
    const TDImpPtr m_type;
    void* m_value;
    struct {
        EventD header;
        void* value;
    } m_data = {};
};

std::string StringOf(const LStrHandle* text) {
    return std::string(TextOf(*text));
}

// The session's refnums for which programs have registered: several names may lead to one session.
std::vector<EventKind> RegisteredKinds(EventKind kind, uint64_t session, const LStrHandle* className) {
    std::vector<EventKind> kinds;
    const RefObjList* const list = GetRefObjList(kRefObjUserDefined, *className, false);
    if (!list) return kinds;
    {
        // The lock covers just the walk over the list. IsEventRegistered is asked after its
        // release, so threads that need the list do not wait for those lookups.
        const ThReadScope hold(list->mutex);
        for (int32_t i = 0; list->objects && i < (*list->objects)->cnt; i++) {
            const auto* const object = static_cast<const RefObject*>((*list->objects)->obj[i]);
            if (RefObjFindSession(AsUserDefinedRefObject(object), session) < 0) continue;
            // The parameter serves as a template: source and type stay the same, and each match
            // overwrites the refnum before a copy is stored.
            SetRefObjValue(&kind.ref, object);
            kinds.push_back(kind);
        }
    }
    std::erase_if(kinds, [](const EventKind& one) { return !IsEventRegistered(one); });
    return kinds;
}

}  // namespace

// Finds the class, the event and the registered refnums before it converts anything, so an event
// that no program has registered for costs little; it ends with kErrBadArg.
MgErr OMEventFired2(uint64_t session, uint16_t kind, const LStrHandle* className, const LStrHandle* tagName,
                    uint32_t event, const void* data) {
    if (!session || !className || !*className || !tagName || !*tagName || !OMIsGenericKind(kind)) return kErrBadArg;
    return TryMgErr([&]() -> MgErr {
        const OMClass* const omClass = FindGenericClass(MakeSesnKindId(kind, StringOf(className), StringOf(tagName)));
        if (!omClass) return kErrNoRefnumClass;
        const TDCountedRef<OMEvent> known = omClass->FindEvent(event);
        if (!known) return kErrGeneric;
        const TDRCluster library(static_cast<const OMRCGenEvent&>(*known).DataType());
        if (!library) return kErrNoMemory;
        const std::vector<EventKind> kinds = RegisteredKinds({kind, event | kOfLibrary, 0, 0}, session, className);
        if (kinds.empty()) return kErrBadArg;
        // With just the standard fields CopyFrom reads nothing from data, so null is accepted
        // then.
        if (!data && library->NumElts() > kStandardFields) return kErrBadArg;
        const TDImpPtr type = ConvertedType(library);
        if (!type) return kErrNoMemory;
        for (const EventKind& eventKind : kinds) {
            // Each refnum gets an event with its own copy of the data, as the header carries the
            // refnum. When a copy fails, the events of the earlier refnums have already been
            // posted.
            const auto posted = std::make_shared<SessionEvent>(type);
            if (posted->CopyFrom(library, data)) return kErrNoMemory;
            posted->SetHeader(eventKind);
            OccurEvent(posted);
        }
        return kErrNone;
    });
}

MgErr OMEventFired(uint64_t session, const LStrHandle* className, const LStrHandle* tagName, uint32_t event,
                   const void* data) {
    return OMEventFired2(session, kRefnumUserDefinedTag, className, tagName, event, data);
}

// An id without a class of its own falls back to the record of its kind. A kind that names no such
// function has nothing to release, which counts as success.
MgErr OMFreeEventReg(const TDOMIdImpPtr& id, uint64_t refnum, uint32_t event, uint64_t argument) {
    using FreeProc = MgErr(uint64_t refnum, uint32_t event, uint64_t argument);
    if (!id || !OMIsGenericId(id)) return kErrBadArg;
    const OMRCGenTypeProps* const props = FindSesnProps(id);
    FreeProc* free;
    if (!props) return kErrNoClassMgr;
    if (const MgErr err = props->Resolve(kProcEventFree, &free)) return err;
    const KeptModes kept;
    return free ? TryMgErr([&] { return free(refnum, event, argument); }) : MgErr{kErrNone};
}

// Does nothing: events reach their queues at once.
MgErr OMFlushPendingEvents(const char* name, uint16_t kind, const LStrHandle* className, const LStrHandle* tagName) {
    const bool isComplete = name && className && *className && tagName && *tagName && OMIsGenericKind(kind);
    return isComplete ? kErrNone : MgErr{kErrBadArg};
}

MgErr OMGetClassPropListIds() {
    return kErrNotSupported;
}
