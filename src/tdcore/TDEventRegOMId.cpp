/*
 * Keeps the ordered list of events behind a refnum for event registration, and copies, compares,
 * hashes, saves and loads it. An event is immutable, so a change puts a new event in its place,
 * and ids can share events without affecting each other. Canonical copies take their events from a
 * dictionary, while private copies get events with types of their own. Methods that change the
 * list clear the hash first. In saved data the types are written apart from the body, which refers
 * to them by index.
 */
#include "tdcore/TDEventRegOMId.h"

#include <string>

#include "mgcore/DebugStream.h"
#include "mgcore/MGSingleton.h"
#include "tdcore/ITDVisitor.h"
#include "tdcore/TD80ReadWrite.h"
#include "tdcore/TDContainer.h"

// The saved body, behind the kind: u32 count | for each event i16 flags, u32 code, the index of its type

namespace {

// 2 bytes of flags, 4 of code and at least 2 for the index of the type. UnflattenOMId uses it to
// judge a count before it allocates.
constexpr size_t kLeastEventSize = 8;

struct EventRegOMIdInfoDictionary final : Dictionary<TDEventRegOMIdInfoImpPtr, TDEventRegOMIdInfoImp> {
    EventRegOMIdInfoDictionary() : Dictionary("EventRegOMId") {}
};

// Makes an event; null when memory runs out.
TDEventRegOMIdInfoImpPtr NewEvent(int16_t flags, uint32_t code, const TDImpPtr& type) {
    // A null type also gives a null event, so callers can pass the result of a copy that may have
    // failed and check just once.
    return TDEventRegOMIdInfoImpPtr(type ? new (std::nothrow) TDEventRegOMIdInfoImp(flags, code, type) : nullptr);
}

TDEventRegOMIdInfoImpPtr Shared(const TDEventRegOMIdInfoImp& event) {
    auto& dictionary = MGSingleton<EventRegOMIdInfoDictionary>();
    if (TDEventRegOMIdInfoImpPtr found = dictionary.Find(event)) return found;
    // The event passed in is not inserted itself, because its type may be private and still
    // change. The dictionary gets a new one built on the canonical type.
    TDEventRegOMIdInfoImpPtr copy = NewEvent(event.EventFlags(), event.EventCode(), event.EventType().Canonical());
    if (copy) dictionary.Insert(copy);
    return copy;
}

}  // namespace

uint32_t TDEventRegOMIdInfoImp::ComputeHash() const {
    // The flags are widened with their sign and moved up by 8 bits, to keep small flags and small
    // codes from cancelling out: flags 1 and code 5 give 0x105 plus the hash of the type.
    return RotateLeft32(static_cast<uint32_t>(int32_t{m_flags}), 8) + m_code + m_type->Hash();
}

bool TDEventRegOMIdInfoImp::IsEqual(const TDEventRegOMIdInfoImp& other) const {
    return m_flags == other.m_flags && m_code == other.m_code && m_type->IsEqual(*other.m_type);
}

int32_t TDEventRegOMIdInfoImp::CompareOrder(const TDEventRegOMIdInfoImp& other) const {
    // Flags have 16 bits, so their difference fits an int: at the extreme, -32768 - 32767 =
    // -65535. Codes use all 32 bits without a sign, where a subtraction could wrap, so they are
    // compared instead.
    if (m_flags != other.m_flags) return m_flags - other.m_flags;
    if (m_code != other.m_code) return m_code < other.m_code ? -1 : 1;
    return m_type.Compare(other.m_type);
}

uint32_t TDEventRegOMIdInfoImp::CompareEvents(const TDEventRegOMIdInfoImp& other, uint32_t options) const {
    // The flags are left out on purpose of this comparison, unlike in IsEqual: events that differ
    // just in flags give the result for their types.
    return m_code == other.m_code ? m_type.CmpTD(other.m_type, options) : uint32_t{kTDValueDecides};
}

TDOMIdImpPtr TDEventRegOMIdImp::Copy(bool canonical) const {
    auto* copy = new (std::nothrow) TDEventRegOMIdImp(Kind());
    const TDOMIdImpPtr id(copy);
    // Room is made beforehand so that push_back below needn't allocate, since nothing here would
    // catch an exception.
    if (!copy || copy->Reserve(Count())) return {};
    for (const TDEventRegOMIdInfoImpPtr& event : m_events) {
        copy->m_events.push_back(
            canonical ? Shared(*event)
                      : NewEvent(event->EventFlags(), event->EventCode(), event->EventType().StrippedCopy()));
        // A null event must not stay in the list, as the other methods use events without a check.
        // Leaving here releases the unfinished copy with all its events.
        if (!copy->m_events.back()) return {};
    }
    return id;
}

uint32_t TDEventRegOMIdImp::ComputeHash() const {
    // The rotation depends on the position, so the same events in another order tend to get
    // another hash, in line with IsEqual, for which the order counts.
    uint32_t hash = TDOMIdImp::ComputeHash();
    // The cached hashes of the events can't be used: the types in a private id may change.
    for (uint32_t i = 0; i < Count(); i++) hash = RotateLeft32(hash + m_events[i]->ComputeHash(), i + 1);
    return hash;
}

MgErr TDEventRegOMIdImp::FlatOMIdSize(size_t* size, TDDataWriter& writer) const {
    if (const MgErr err = TDOMIdImp::FlatOMIdSize(size, writer)) return err;
    *size += 4;
    // After the 4 bytes of the count, an event takes 6 for flags and code, and SizeHeldTD adds the
    // share of its type. This has to match what FlattenOMId writes.
    for (const TDEventRegOMIdInfoImpPtr& event : m_events) {
        *size += 6;
        if (const MgErr err = SizeHeldTD(event->EventType(), writer, size)) return err;
    }
    return kErrNone;
}

bool TDEventRegOMIdImp::IsEqual(const TDOMIdImp& other) const {
    if (this == &other) return true;
    // The cast below relies on the base class to turn away ids of another kind.
    if (!TDOMIdImp::IsEqual(other)) return false;
    const auto& theirs = static_cast<const TDEventRegOMIdImp&>(other).m_events;
    if (m_events.size() != theirs.size()) return false;
    for (size_t i = 0; i < theirs.size(); i++)
        if (!m_events[i].IsSame(theirs[i]) && !m_events[i]->IsEqual(*theirs[i])) return false;
    return true;
}

TD_ACCEPT_ID(TDEventRegOMIdImp, EventRegOMId)

MgErr TDEventRegOMIdImp::FlattenReferencedTypes(TDDataWriter& writer) const {
    // FlattenTD wants a place for the index, but it isn't kept: FlattenOMId has WriteEltIndex
    // write the index of the same type into the body.
    int32_t index;
    for (const TDEventRegOMIdInfoImpPtr& event : m_events)
        if (const MgErr err = event->EventType().FlattenTD(writer, &index)) return err;
    return kErrNone;
}

MgErr TDEventRegOMIdImp::FlattenOMId(TDDataWriter& writer) const {
    if (const MgErr err = TDOMIdImp::FlattenOMId(writer)) return err;
    writer.WriteUInt32(Count());
    for (const TDEventRegOMIdInfoImpPtr& event : m_events) {
        writer.WriteInt16(event->EventFlags());
        writer.WriteUInt32(event->EventCode());
        TDImp::WriteEltIndex(*event->EventType(), writer);
    }
    return writer.Status();
}

MgErr TDEventRegOMIdImp::UnflattenOMId(TDDataReader& reader) {
    // The former events are gone even if reading fails, and events read before an error stay in
    // the list, so after a failure the contents are neither the old nor the saved ones.
    Clear();
    const uint32_t count = reader.ReadUInt32();
    if (const MgErr err = reader.Status()) return err;
    // Dividing avoids the overflow that count * 8 could have. With 100 bytes left at most 12
    // events can follow, so a count of 13 is refused before memory is reserved for it.
    if (count > reader.BytesLeft() / kLeastEventSize) return kErrGeneric;
    if (const MgErr err = Reserve(count)) return err;
    for (uint32_t i = 0; i < count; i++) {
        const int16_t flags = reader.ReadInt16();
        const uint32_t code = reader.ReadUInt32();
        const TDImpPtr type = reader.ReadEltTD();
        if (reader.Status() || !type) return kErrGeneric;
        if (const MgErr err = AppendEvent(flags, code, type)) return err;
    }
    return kErrNone;
}

int32_t TDEventRegOMIdImp::CompareOrder(const TDOMIdImp& other) const {
    const auto& theirs = static_cast<const TDEventRegOMIdImp&>(other).m_events;
    // A shorter list comes first whatever it contains; the loop runs only on lists of equal
    // length, and the first pair that differs decides.
    if (m_events.size() != theirs.size()) return m_events.size() < theirs.size() ? -1 : 1;
    for (size_t i = 0; i < theirs.size(); i++)
        if (const int32_t order = m_events[i]->CompareOrder(*theirs[i])) return order;
    return 0;
}

uint32_t TDEventRegOMIdImp::OMIdCmp(const TDOMIdImp& other, uint32_t mode) const {
    constexpr uint32_t kModeDetails = 2;
    const auto& theirs = static_cast<const TDEventRegOMIdImp&>(other).m_events;
    if (m_events.size() != theirs.size()) return kTDValueDecides;
    // The first pass looks for events that don't correspond at all, and has to cover the whole
    // list before details matter. If event 0 differs just in details and event 1 has another code,
    // the answer is 64 and not the milder result for event 0.
    for (size_t i = 0; i < theirs.size(); i++)
        if (m_events[i]->CompareEvents(*theirs[i], kCmpIgnoreHeldTypes | kCmpTypedefAloneIsFine))
            return kTDValueDecides;
    // Without this bit the details are not examined, and the ids count as matching. With it, the
    // first event with a nonzero result decides.
    if (mode & kModeDetails)
        for (size_t i = 0; i < theirs.size(); i++)
            if (const uint32_t result = m_events[i]->CompareEvents(*theirs[i], mode)) return result;
    return 0;
}

int32_t TDEventRegOMIdImp::ForEachHeldType(TDVisitProc visit, void* argument, TDDescendProc descend) {
    // The count is read again in each round, because a visitor may shorten the list.
    for (uint32_t i = 0; i < Count(); i++) {
        const TDEventRegOMIdInfoImpPtr event = m_events[i];  // a copy, since the visitor may change this id
        TDImpPtr other;
        const int32_t result = event->EventType()->VisitElts(visit, argument, descend, &other);
        // The visitor's replacement is stored before the result is looked at, so it takes effect
        // even if the visitor stops the walk. A canonical id is shared and therefore keeps its
        // type.
        if (other && !IsCanonical()) SetEvent(i, event->EventFlags(), event->EventCode(), other);
        // -1 ends the walk early but is reported as 0, so callers can't confuse it with a result
        // of the visitor.
        if (result) return result == -1 ? 0 : result;
    }
    return 0;
}

void TDEventRegOMIdImp::Dump(const char* prefix) const {
    const std::string inner = std::string(prefix) + "\t";
    DbgMsg(kDPrintf) << prefix << "number of elements = " << Count();
    for (uint32_t i = 0; i < Count(); i++) {
        DbgMsg(kDPrintf) << prefix << "\telement " << i << " = {";
        DbgMsg(kDPrintf) << inner.c_str() << "\tevent code = " << DbgFmtNum("0x%08x", m_events[i]->EventCode());
        // Without the cast to an unsigned type, negative flags would be widened with their sign,
        // and -1 would print as 0xffffffff instead of 0xffff.
        DbgMsg(kDPrintf) << inner.c_str() << "\tevent flags = "
                         << DbgFmtNum("0x%04x", static_cast<uint16_t>(m_events[i]->EventFlags()));
        m_events[i]->EventType()->Dump(inner.c_str());
        DbgMsg(kDPrintf) << prefix << "\t\t}";
    }
}

const TDEventRegOMIdInfoImpPtr& TDEventRegOMIdImp::EventAt(uint32_t index) const {
    // The method returns a reference, so an index past the end needs a null object that outlives
    // the call. A reference to a real event lasts until the list is changed.
    static const TDEventRegOMIdInfoImpPtr none;
    return index < Count() ? m_events[index] : none;
}

MgErr TDEventRegOMIdImp::Reserve(uint32_t count) {
    try {
        m_events.reserve(count);
        return kErrNone;
    } catch (const std::exception&) {
        return kErrNoMemory;
    }
}

MgErr TDEventRegOMIdImp::AppendEvent(int16_t flags, uint32_t code, const TDImpPtr& type) {
    ClearHash();
    if (!type) return kErrBadArg;
    // If the type can't be copied, it arrives at NewEvent as null, and this too is reported as a
    // lack of memory.
    const TDEventRegOMIdInfoImpPtr event = NewEvent(flags, code, ShareOrCopyTD(type));
    if (!event) return kErrNoMemory;
    try {
        // Without an earlier Reserve this may allocate. If it throws, the vector is unchanged and
        // the new event is released.
        m_events.push_back(event);
        return kErrNone;
    } catch (const std::bad_alloc&) {
        return kErrNoMemory;
    }
}

MgErr TDEventRegOMIdImp::SetEvent(uint32_t index, int16_t flags, uint32_t code, const TDImpPtr& type) {
    ClearHash();
    if (!type || index >= Count()) return kErrBadArg;
    // Events are shared between ids, so the old one isn't edited; other holders keep it as it was.
    // The list changes only after the new event exists.
    const TDEventRegOMIdInfoImpPtr event = NewEvent(flags, code, ShareOrCopyTD(type));
    if (!event) return kErrNoMemory;
    m_events[index] = event;
    return kErrNone;
}

void TDEventRegOMIdImp::Clear() {
    ClearHash();
    m_events.clear();
}

ITDDictionary& GetEventRegOMIdInfoDictionary() { return MGSingleton<EventRegOMIdInfoDictionary>(); }

void RegisterEventRegOMIdFactory() {
    static TDOMIdFactoryOf<TDEventRegOMIdImp> factory;
    RegisterOMIdFactory(kRefnumEventReg, &factory);
}
