// The common part of all refnums, the comparison of their types, the conversion of their values, and the simple kinds.
#include <cstring>
#include <string>
#include <typeinfo>

#include "mgcore/DebugStream.h"
#include "tdcore/Above.h"
#include "tdcore/ITDVisitor.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TD80ReadWrite.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDContainerRefnum.h"
#include "tdcore/TDEventRegOMId.h"
#include "tdcore/TDIVIOMId.h"
#include "tdcore/TDOMIdKinds.h"
#include "tdcore/TDOMIdRefnum.h"
#include "tdcore/TDQXObjOMId.h"
#include "tdcore/TDSimpleRefnums.h"
#include "tdcore/TDString.h"
#include "tdcore/TDTypeFactory.h"
#include "tdcore/TDUDClassInst.h"

namespace {

constexpr size_t kValueSize = 4;
constexpr uint32_t kLastWithoutValues = 0x06001FFF;  // values of refnums in such data are dropped

// Indexed by refnum kind; an entry is null until RegisterRefnumFactory fills it.
TDRefnumFactory* gFactories[kRefnumKinds];

// Null for a type that isn't a refnum, so callers test the result instead of the type code.
const TDRefnumImp* AsRefnum(const TDImpPtr& type) {
    return type.IsRefnum() ? static_cast<const TDRefnumImp*>(type.Get()) : nullptr;
}

}  // namespace

// The id's hash is part of the sum, so whatever changes the id must also clear the hash cached
// here.
uint32_t TDRefnumImp::ComputeHash() const { return TDImp::ComputeHash() + (m_id ? m_id->Hash() : 0); }

// Adds to *size, so the caller's running total is kept. If the id can't tell its size, *size stays
// as it was.
MgErr TDRefnumImp::FlatTDSize(size_t* size, TDDataWriter& writer, int32_t* index) const {
    if (m_id) {
        size_t own = 0;
        if (const MgErr err = m_id->FlatOMIdSize(&own, writer)) return err;
        *size += own;
    }
    return TDImp::FlatTDSize(size, writer, index);
}

bool TDRefnumImp::IsEqual(const TDImp& other) const {
    if (this == &other) return true;
    // The classes must match exactly before the cast, since the base comparison doesn't look at
    // the id.
    if (!TDImp::IsEqual(other) || typeid(*this) != typeid(other)) return false;
    const TDOMIdImpPtr& theirs = static_cast<const TDRefnumImp&>(other).m_id;
    // IsSame settles both a shared id and two null ids; an id against null is unequal.
    return m_id.IsSame(theirs) || (m_id && theirs && m_id->IsEqual(*theirs));
}

void TDRefnumImp::MemberCheckOut(TDImp& target) const {
    TDImp::MemberCheckOut(target);
    if (!m_id) return;
    // The writable copy gets an id of its own, so that changes to it don't reach the canonical id
    // that other descriptors share. A failure to make or set that id abandons the whole copy.
    const TDOMIdImpPtr own = m_id->MakeEphemeral();
    if (!own || static_cast<TDRefnumImp&>(target).SetOMId(own)) AbandonCopy();
}

void TDRefnumImp::MemberCheckIn(TDImp& target) const {
    TDImp::MemberCheckIn(target);
    if (!m_id) return;
    // The reverse of MemberCheckOut: the target gets the canonical id in place of a private one.
    const TDOMIdImpPtr shared = m_id->MakeCanonical();
    if (!shared || static_cast<TDRefnumImp&>(target).SetOMId(shared)) AbandonCopy();
}

bool TDRefnumImp::UnEphemeralizeTD(bool queryOnly) {
    const bool before = TDImp::UnEphemeralizeTD(queryOnly);
    // A query must not change anything, so it looks at the current id; otherwise PrivateOMId first
    // replaces a shared id. The call on the id stands before the || so that it also runs when the
    // base has already reported true.
    TDOMIdImp* id = queryOnly ? m_id.Get() : PrivateOMId();
    return (id && id->InvalidateHash(queryOnly)) || before;
}

// The records of types to which the id refers stand before the refnum's record.
MgErr TDRefnumImp::FlattenTD(TDDataWriter& writer, int32_t* index) const {
    if (m_id)
        if (const MgErr err = m_id->FlattenReferencedTypes(writer)) return err;
    return TDImp::FlattenTD(writer, index);
}

MgErr TDRefnumImp::WriteTDBody(TDDataWriter& writer) const { return m_id ? m_id->FlattenOMId(writer) : kErrGeneric; }

// The id must exist before the body is read, because its class knows the format; the factories
// therefore build descriptors with a default id. The hash is cleared first, as reading changes the
// id.
MgErr TDRefnumImp::ReadTDBody(TDDataReader& reader) {
    ClearHash();
    return m_id ? m_id->UnflattenOMId(reader) : kErrGeneric;
}

uint32_t TDRefnumImp::DataSize(const ITargetPlatformAlignment*) const { return kValueSize; }
// A descriptor without an id reports kRefnumNone, and so is invalid.
bool TDRefnumImp::IsValid() const { return RefnumKind() < kRefnumNone; }
bool TDRefnumImp::IsFixedSize() const { return !IsTagRefnum() && !IsUDClassInst(); }
size_t TDRefnumImp::FlatDataSize(QXDataWriter&, const void*) const { return kValueSize; }

// Values are saved as 32-bit numbers.
size_t TDRefnumImp::ReadData(QXDataReader& reader, void* data, size_t count, MgErr* status) const {
    // The numbers are read even when they will be dropped, so that the reader moves past them and
    // the returned count is right. For old data with a count of 3, the 12 bytes at data are then
    // zeroed; data may be null.
    const size_t consumed = GetUInt32TDR()->ReadData(reader, data, count, status);
    if (data && reader.GetVersion() <= kLastWithoutValues) std::memset(data, 0, count * kValueSize);
    return consumed;
}
size_t TDRefnumImp::WriteData(QXDataWriter& writer, const void* data, size_t count, MgErr* status) const {
    return GetUInt32TDR()->WriteData(writer, data, count, status);
}

MgErr TDRefnumImp::CopyData(const void* source, void* destination, uint32_t, uint64_t) const {
    // Copies the 4-byte reference, not the object that it refers to; the two places may overlap.
    std::memmove(destination, source, kValueSize);
    return kErrNone;
}

TD_ACCEPT(TDRefnumImp, Refnum)

void TDRefnumImp::DumpFields(const char* prefix) const {
    if (m_id) m_id->Dump(prefix);
    TDImp::Dump(prefix);
}
void TDRefnumImp::Dump(const char* prefix) const { DumpFields(prefix); }
// Indents by one more tab and calls the virtual DumpFields, so a class that adds fields overrides
// only that method and keeps the heading.
void TDRefnumImp::DumpKind(const char* prefix, const char* text) const {
    const std::string inner = std::string(prefix) + "\t";
    DbgMsg(kDPrintf) << inner.c_str() << "type = " << text;
    DumpFields(inner.c_str());
}

// The other type must be a refnum already, as the cast isn't checked. Kinds order first: kind 3
// against kind 5 gives -2, and the ids aren't looked at. Widening to 32 bits keeps the difference
// of two 16-bit kinds from wrapping.
int32_t TDRefnumImp::Compare(const TDImp& other) const {
    const auto& theirs = static_cast<const TDRefnumImp&>(other);
    const int32_t order = int32_t{RefnumKind()} - int32_t{theirs.RefnumKind()};
    return order ? order : CompareOMIdOrder(m_id, theirs.m_id);
}

int32_t TDRefnumImp::VisitElts(TDVisitProc visit, void* argument, TDDescendProc descend, TDImpPtr* replacement) {
    int32_t result;
    if (!VisitSelf(visit, argument, descend, replacement, &result) || !m_id) return result;
    const TDOMIdImpPtr id(PrivateOMId());  // a copy, since the visitor may change this descriptor
    const int32_t inner = id ? id->ForEachHeldType(visit, argument, descend) : 0;
    // A result of -1 from the held types becomes 0, so it doesn't reach the caller; other results
    // pass through unchanged.
    return inner == -1 ? 0 : inner;
}

uint64_t TDRefnumImp::GetContext() const { return m_id ? m_id->GetContext() : 0; }
bool TDRefnumImp::HasContext() const { return m_id && m_id->HasContext(); }
void TDRefnumImp::SetContext(uint64_t context) {
    // The context is stored in the id, whose hash is part of this one.
    ClearHash();
    if (TDOMIdImp* id = PrivateOMId()) id->SetContext(context);
}

MgErr TDRefnumImp::SetOMId(const TDOMIdImpPtr& id) {
    ClearHash();
    // The kinds are compared only when both ids exist, so a null id can be set, and a descriptor
    // without an id takes one of any kind.
    if (id && m_id && id->Kind() != m_id->Kind()) {
        DbgMsg(kDWarnInternal) << "Can't replace an OMId with one of a different refnum kind.";
        return kErrBadArg;
    }
    m_id = id;
    return kErrNone;
}

// Copies only a canonical id of a descriptor that isn't interned; in the other cases the current
// id is returned as it is. When the copy fails, the result is null and the old id stays in place,
// so callers must test it.
TDOMIdImp* TDRefnumImp::PrivateOMId() {
    if (!m_id || IsInterned() || !m_id->IsCanonical()) return m_id.Get();
    const TDOMIdImpPtr copy = m_id->MakeEphemeral();
    if (copy) m_id = copy;
    return copy.Get();
}

uint32_t TDRefnumImp::CmpTD(const TDImp& other, uint32_t options, uint32_t) const {
    const uint16_t code = other.TypeCode();
    if (IsTagRefnum() && (code == kTCString || code == kTCSubString)) return kTDConverts;
    if (code != kTCRefnum) return kTDDifferent;
    const auto& theirs = static_cast<const TDRefnumImp&>(other);
    const uint16_t mine = RefnumKind(), their = theirs.RefnumKind();
    // Only equal kinds get to CmpOMId, which may therefore cast the other refnum to its own class.
    if (mine == their) return CmpOMId(theirs, options);
    // These tests depend on their order. Tag refnums and class instances are sorted out first, so
    // they don't match even a generic refnum. Two different kinds, neither of them generic, end at
    // the third test.
    if (IsTagRefnum() || theirs.IsTagRefnum()) return kTDRefnumKindsDiffer;
    if (mine == kRefnumUDClassInst || their == kRefnumUDClassInst) return kTDDifferent;
    if (mine != kRefnumGeneric && their != kRefnumGeneric) return kTDRefnumKindsDiffer;
    // Exactly one side is generic here, since the kinds differ and the test above let them
    // through; this picks the other one.
    const TDRefnumImp& specific = mine == kRefnumGeneric ? theirs : *this;
    return specific.IsDataLogRefnum() && !specific.IsValid() ? kTDRefnumKindsDiffer : kTDTypedefsDiffer;
}
// Kinds that don't override this have nothing more to compare: equal kinds are enough.
uint32_t TDRefnumImp::CmpOMId(const TDRefnumImp&, uint32_t) const { return 0; }

// Logs the type codes and leaves the destination untouched.
static MgErr RefuseConversion(const TDImpPtr& destination) {
    DbgMsg(kDWarn) << "CopyDataConvert tcDst=0x" << DbgFmtNum("%x", destination.TypeCode()) << ", tcSrc=0x"
                   << DbgFmtNum("%x", uint32_t{kTCRefnum});
    return kErrBadArg;
}

MgErr TDRefnumImp::CopyDataConvertCore(const TDImpPtr& destinationType, const void* source, void* destination,
                                       uint32_t) const {
    const TDRefnumImp* refnum = AsRefnum(destinationType);
    // A destination that isn't a refnum counts as kind 0; the flags below tell which of those are
    // still allowed.
    const uint16_t mine = RefnumKind(), theirs = refnum ? refnum->RefnumKind() : uint16_t{0};
    const uint16_t code = destinationType.TypeCode();
    const bool toName = IsTagRefnum() && (code == kTCString || code == kTCTag);
    const bool toWide = code == kTCInt64 || code == kTCUInt64 || code == kTCPtr;
    const bool toNarrow = code == kTCInt32 || code == kTCUInt32;
    // Different kinds pass only from a generic refnum, or when the destination is a name or an
    // integer. A queue refnum to a file refnum stops here, for example, while a queue refnum to a
    // 32-bit integer goes on.
    if (mine != theirs && mine != kRefnumGeneric && !toName && !toWide && !toNarrow) {
        DbgMsg(kDWarn) << "CopyDataConvert refkind=" << DbgFmtNum("0x%08x", theirs) << ", refkindSrc="
                       << DbgFmtNum("0x%08x", mine);
        return kErrBadArg;
    }
    if (toName)
        return CopyRefnumName(*this, source, static_cast<LStrHandle*>(destination), StringKind(destinationType));
    // User-defined refnums give their session instead of their own bits, so they must be handled
    // before the general refusal of 64-bit destinations.
    if (toWide && IsUserDefinedRefnum()) return SessionOfRefnum(source, static_cast<uint64_t*>(destination));
    if (toWide && !IsTevrinRefnum()) return RefuseConversion(destinationType);
    // Values of RC refnums take 8 bytes, which a 32-bit integer can't hold.
    if (toNarrow && IsRCRefnum()) return RefuseConversion(destinationType);
    if (refnum) {
        // An instance of a class is an object itself, and can't be replaced by the value of another refnum.
        if (refnum->IsRCRefnum() != IsRCRefnum() || refnum->IsUDClassInst() != IsUDClassInst())
            return RefuseConversion(destinationType);
    } else if (!toWide && !toNarrow) {
        // Reached by a generic refnum, which passed the test of kinds, when the destination is
        // neither a refnum nor one of the integers above.
        DbgMsg(kDWarn) << "CopyDataConvert tcDst=" << DbgFmtNum("0x%08x", code) << ", tcSrc="
                       << DbgFmtNum("0x%08x", uint32_t{kTCRefnum});
        return kErrBadArg;
    }
    std::memmove(destination, source, toWide || IsRCRefnum() || IsUDClassInst() ? 8 : kValueSize);
    return kErrNone;
}

TD_ACCEPT(TDSimpleRefnumImp, SimpleRefnum)
#define TD_SIMPLE_REFNUM(name, text) TD_ACCEPT(TD##name##RefnumImp, name##Refnum)
TD_SIMPLE_REFNUMS(TD_SIMPLE_REFNUM)
#undef TD_SIMPLE_REFNUM

TDImpPtr MakeNewMenuRefnumTD() { return NewRefnumTDOfKind(kRefnumMenu); }

// The kinds.

void RegisterRefnumFactory(uint16_t kind, TDRefnumFactory* factory) {
    // The kind is an index into the table, so it is checked before use.
    if (kind >= kRefnumKinds) {
        DbgMsg(kDWarn) << "Registering an invalid refnum factory";
        return;
    }
    // Registering the same factory again is silent; a different one causes a warning but still
    // replaces the old one.
    if (gFactories[kind] && gFactories[kind] != factory) DbgMsg(kDWarn) << "Reregistering a refnum factory";
    gFactories[kind] = factory;
}

TDRefnumFactory* GetRefnumFactory(uint16_t kind) { return kind < kRefnumKinds ? gFactories[kind] : nullptr; }

namespace {

class TDRefnumsFactory final : public TDTypeFactory {  // reads the kind of refnum, and calls the factory of that kind
public:
    TDImpPtr Create(TDDataReader& reader, uint16_t, MgErr* error) override {
        const uint16_t kind = reader.ReadUInt16();
        // The status is checked before the kind is used, as a failed read gives no meaningful
        // kind.
        if ((*error = reader.Status())) return {};
        // This kind is built straight from the reader, without a look into the table.
        if (kind == kRefnumUserDefinedTag) return NewUserDefinedTagRefnum(reader);
        TDRefnumFactory* factory = GetRefnumFactory(kind);
        // The null id makes the factory choose the default id of the kind, which ReadTDBody needs
        // to read into.
        if (factory) return factory->NewTD(TDOMIdImpPtr(), reader.GetContext());
        DbgMsg(kDWarnInternal) << "ConstructEltTD(): refnum kind " << static_cast<int16_t>(kind) << " is invalid.";
        *error = kErrGeneric;
        return {};
    }
};

}  // namespace

// The registries keep plain pointers, so the factory is static and outlives the call.
void RegisterRefnumFactories() {
    static TDRefnumsFactory refnums;
    RegisterTypeFactory(kTCRefnum, &refnums);
    RegisterBasicOMIdFactories();
    RegisterIVIOMIdFactory();
    RegisterEventRegOMIdFactory();
    RegisterQXObjOMIdFactory();
    RegisterOMIdRefnumFactories();
    RegisterUDClassInstFactory();
    RegisterContainerRefnumFactories();
// Each entry of the list gets its factory here and its Accept method above, so a new simple kind
// needs no further line in either place.
#define TD_SIMPLE_REFNUM(name, text) RegisterRefnumKind<TD##name##RefnumImp>();
    TD_SIMPLE_REFNUMS(TD_SIMPLE_REFNUM)
#undef TD_SIMPLE_REFNUM
}

TDImpPtr NewRefnumTDOfKind(uint16_t kind) {
    TDRefnumFactory* factory = GetRefnumFactory(kind);
    return factory ? factory->NewTD(TDOMIdImpPtr(), 0) : TDImpPtr();
}
uint16_t RefnumKindOf(const TDImpPtr& type) {
    const TDRefnumImp* refnum = AsRefnum(type);
    return refnum ? refnum->RefnumKind() : uint16_t{kRefnumNone};
}
// The reference points into the descriptor: it must not outlive the type, and it shows the new id
// after SetOMId.
const TDOMIdImpPtr& GetOMIdPtr(const TDImpPtr& type) {
    const TDRefnumImp* refnum = AsRefnum(type);
    return refnum ? refnum->OMId() : GetEmptyOMId();
}
// Fails with kErrGeneric when the type can't be opened for writing as a refnum, and with
// kErrBadArg from SetOMId when the id is of another kind.
MgErr SetOMIdOf(const TDImpPtr& type, const TDOMIdImpPtr& id) {
    const TDWrite<TDRefnumImp> refnum(type);
    return refnum ? refnum->SetOMId(id) : MgErr{kErrGeneric};
}

TDImpPtr MakeEphemeralRefnumTD(const TDOMIdImpPtr& id) {
    if (!id) return {};
    // The id's own kind selects the class of the descriptor, so the two agree from the start.
    if (TDRefnumFactory* factory = GetRefnumFactory(id->Kind())) return factory->NewTD(id, 0);
    DbgMsg(kDWarnInternal) << "TDWRefnum(): for omid kind " << id->Kind() << " is unimplemented";
    return {};
}
TDImpPtr MakeCanonicalRefnumTD(const TDOMIdImpPtr& id) { return MakeEphemeralRefnumTD(id).Canonical(); }
