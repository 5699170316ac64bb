/*
 * Gives object-manager ids their default behaviour, compares and orders them, and keeps both the
 * table of factories and the dictionary of interned ids. A saved id is rebuilt by
 * ConstructEltOMId, which reads the kind, gets a blank id from that kind's factory and lets the id
 * read its own body. Factories must therefore be registered before ids are read. A finished
 * private id reaches the dictionary through MakeCanonical and InternOMId, and from then on its
 * cached hash is used.
 */
#include "tdcore/TDOMIdImp.h"

#include <typeinfo>

#include "mgcore/DebugStream.h"
#include "mgcore/MGSingleton.h"
#include "tdcore/TD80ReadWrite.h"

namespace {

struct OMIdDictionary final : Dictionary<TDOMIdImpPtr, TDOMIdImp> {
    OMIdDictionary() : Dictionary("OMId") {}
};

// Indexed by kind, 0 to 39. Static storage starts as null, which stands for a kind without a
// factory.
TDOMIdFactory* gFactories[kRefnumKinds];

// Kinds that are unknown up to the given version.
constexpr struct {
    uint16_t kind;
    uint32_t lastWithout;
} kLaterKinds[] = {
    {kRefnumPythonObject, 0x21008000},
    {kRefnumMATLABSession, 0x20008000},
    {kRefnumPythonSession, 0x17008000},
    {kRefnumKVRFFile, 0x08008005},
};
// Up to this version a data value reference is written as a queue.
constexpr uint32_t kLastWithoutDataValue = 0x08208002;

}  // namespace

uint32_t TDOMIdImp::Hash() const {
    uint32_t hash;
    return IsCanonical() && HasValidHash(&hash) ? hash : CacheHash(ComputeHash());
}
// The braces make the product unsigned. Two plain uint16_t operands would become int, and 65535 *
// 65535 overflows that.
uint32_t TDOMIdImp::ComputeHash() const { return uint32_t{m_kind} * m_kind; }

MgErr TDOMIdImp::FlatOMIdSize(size_t* size, TDDataWriter&) const {
    *size = 2;
    return kErrNone;
}


// Ids of one kind nearly always have the same class, but callers may make an id with any kind.
static bool SameClass(const TDOMIdImp& a, const TDOMIdImp& b) { return a.Kind() == b.Kind() && typeid(a) == typeid(b); }

bool TDOMIdImp::IsEqual(const TDOMIdImp& other) const { return SameClass(*this, other); }
uint64_t TDOMIdImp::GetContext() const { return 0; }
void TDOMIdImp::SetContext(uint64_t) { ClearHash(); }
bool TDOMIdImp::HasContext() const { return false; }

uint32_t TDOMIdImp::InvalidateHash(bool) {
    ClearHash();
    return 0;
}

MgErr TDOMIdImp::FlattenReferencedTypes(TDDataWriter&) const { return kErrNone; }

MgErr TDOMIdImp::FlattenOMId(TDDataWriter& writer) const {
    const uint32_t version = writer.GetVersion();
    for (const auto& row : kLaterKinds) {
        // The bound is inclusive: a kRefnumPythonObject id fails for version 0x21008000 and is
        // written for 0x21008001. The check precedes the first write, so a refused id leaves
        // nothing in the output.
        if (m_kind != row.kind || version > row.lastWithout) continue;
        DbgMsg(kDWarnInternal) << "Writing type that did not exist in previous version";
        return kErrGeneric;
    }
    // The swap works because both kinds are container ids with the same body. Such an id reads
    // back as a queue.
    const bool asQueue = m_kind == kRefnumDataValue && version <= kLastWithoutDataValue;
    writer.WriteUInt16(asQueue ? uint16_t{kRefnumQueue} : m_kind);
    return writer.Status();
}

MgErr TDOMIdImp::UnflattenOMId(TDDataReader&) { return kErrNone; }
bool TDOMIdImp::IsValid() const { return true; }
int32_t TDOMIdImp::CompareOrder(const TDOMIdImp&) const { return 0; }
int32_t TDOMIdImp::ForEachHeldType(TDVisitProc, void*, TDDescendProc) { return 0; }
void TDOMIdImp::Dump(const char*) const {}

uint32_t TDOMIdImp::OMIdCmp(const TDOMIdImp&, uint32_t) const {
    DbgMsg(kDWarnInternal) << "OMIdCmp: unrecognized OMIdKind " << DbgFmtNum("0x%04x", m_kind);
    return kTDValueDecides;
}

uint32_t TDOMIdImp::Compare(const TDOMIdImp* other, uint32_t mode) const {
    return other && SameClass(*this, *other) ? OMIdCmp(*other, mode) : uint32_t{kTDRefnumKindsDiffer};
}

int32_t CompareOMIdOrder(const TDOMIdImpPtr& a, const TDOMIdImpPtr& b) {
    if (a.IsSame(b)) return 0;
    if (!a || !b) return a ? 1 : -1;
    if (a->Kind() != b->Kind()) return int32_t{a->Kind()} - int32_t{b->Kind()};
    if (SameClass(*a, *b)) return a->CompareOrder(*b);
    // CompareOrder casts to its own class, so ids of one kind but different classes are ordered by
    // class instead. The answer of before() may change between runs, so this order must not be
    // saved.
    return typeid(*a).before(typeid(*b)) ? -1 : 1;
}

const TDOMIdImpPtr& GetEmptyOMId() {
    static const TDOMIdImpPtr empty;
    return empty;
}

uint32_t CompareOMIds(const TDOMIdImpPtr& id, const TDOMIdImpPtr& other, uint32_t mode) {
    return id ? id->Compare(other.Get(), mode) : 256;
}

void RegisterOMIdFactory(int16_t kind, TDOMIdFactory* factory) {
    if (kind < 0 || kind >= kRefnumKinds) {
        DbgMsg(kDWarn) << "Registering an invalid OMId factory";
        return;
    }
    if (gFactories[kind] && gFactories[kind] != factory) DbgMsg(kDWarn) << "Reregistering a OMId factory";
    // The newer factory replaces the older one even after the warning.
    gFactories[kind] = factory;
}

TDOMIdFactory* GetOMIdFactory(uint16_t kind) { return kind < kRefnumKinds ? gFactories[kind] : nullptr; }

TDOMIdImpPtr NewOMIdOfKind(uint16_t kind) {
    TDOMIdFactory* factory = GetOMIdFactory(kind);
    return factory ? factory->NewOMId(kind, 0) : TDOMIdImpPtr();
}

TDOMIdImpPtr ConstructEltOMId(TDDataReader& reader) {
    const TDDataReader::OMIdScope scope(reader);
    // Ids can hold types that hold ids again, so damaged data could otherwise recurse until the
    // stack runs out.
    if (scope.Depth() > kMostNestedOMIds) return {};
    const uint16_t kind = reader.ReadUInt16();
    if (reader.Status()) return {};
    TDOMIdFactory* factory = GetOMIdFactory(kind);
    if (!factory) {
        DbgMsg(kDWarnInternal) << "ConstructEltOMId(): omid kind " << static_cast<int16_t>(kind) << " is invalid.";
        return {};
    }
    const TDOMIdImpPtr id = factory->NewOMId(kind, reader.GetContext());
    // An id whose body could not be read completely is dropped, so callers never get a half-filled
    // one.
    return id && !id->UnflattenOMId(reader) && !reader.Status() ? id : TDOMIdImpPtr();
}

ITDDictionary& GetOMIdDictionary() { return MGSingleton<OMIdDictionary>(); }

TDOMIdImpPtr InternOMId(const TDOMIdImp& id, TDOMIdImpPtr (*make)(const TDOMIdImp& id)) {
    OMIdDictionary& dictionary = MGSingleton<OMIdDictionary>();
    if (TDOMIdImpPtr found = dictionary.Find(id)) return found;
    TDOMIdImpPtr copy = make(id);
    if (!copy) return {};
    // Marked before Insert, so that the dictionary holds no writable id. A later change would no
    // longer fit the hash under which it was stored.
    copy->MarkCanonical();
    dictionary.Insert(copy);
    return copy;
}
