/*
 * Container refnums keep their element type in their id, so reading, setting and comparing that
 * type all go through the id. The data value kind adds one flag to hashing, comparison, copying
 * and saving, and the object kind compares classes instead of elements. The makers build an id
 * first, wrap it in a writable refnum, and intern the result with Canonical where a shared type is
 * wanted. The only changing state outside the types is a conversion context for each thread, which
 * named refnums use when they turn values into text.
 */
#include "tdcore/TDContainerRefnum.h"

#include "tdcore/Above.h"
#include "tdcore/ITDVisitor.h"
#include "tdcore/TD80ReadWrite.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDDataType.h"
#include "tdcore/TDOMIdKinds.h"
#include "tdcore/TDOMIdRefnum.h"
#include "tdcore/TDQXObjOMId.h"

TD_ACCEPT(TDContainerRefnumImp, ContainerRefnum)
bool TDContainerRefnumImp::IsValid() const { return OMId() && OMId()->IsValid(); }
const TDImpPtr& TDContainerRefnumImp::ElementTD() const { return ElementTDOf(OMId()); }

// The hash is dropped before the id changes, since a stale one could keep this refnum from
// matching an equal type. Answers kErrGeneric if PrivateOMId gives no id, or one of a class
// without an element.
MgErr TDContainerRefnumImp::SetElementTD(const TDImpPtr& element) {
    ClearHash();
    TDOMIdImp* id = PrivateOMId();
    if (!id || !TDContainerOMIdBaseImp::IsKind(*id)) return kErrGeneric;
    return static_cast<TDContainerOMIdBaseImp*>(id)->SetElementTD(element);
}

// Compares the element types as if both belonged to one context, since classes of different contexts differ.
static uint32_t CompareInContext(const TDImpPtr& element, const TDImpPtr& other, uint32_t options) {
    // The caller has already found a difference. With equal contexts the context can't be its
    // cause, so the difference stands.
    if (element->GetContext() == other->GetContext()) return kTDRefnumKindsDiffer;
    const TDImpPtr copy = other.StrippedCopy();
    // The context is changed in a copy, because the other type may be shared.
    copy.SetContextAll(element->GetContext());
    // Interned types are equal only as the same object, so the copy is interned before the
    // comparison.
    return element.CmpTD(copy.Canonical(), options);
}

// Answers 0 for no difference. A refnum without an id accepts any other refnum here, and a shared
// id needs no look at the elements.
uint32_t TDContainerRefnumImp::CmpOMId(const TDRefnumImp& other, uint32_t options) const {
    if (!OMId() || OMId().IsSame(other.OMId())) return 0;
    const TDImpPtr &mine = ElementTD(), &theirs = ElementTDOf(other.OMId());
    // Two different ids that both lack an element type still count as different.
    if (!mine || !theirs) return kTDRefnumKindsDiffer;
    // Whatever the caller asked for, a typedef alone must not make two element types differ.
    options = (options & ~uint32_t{kCmpTypedefIsDifferent}) | kCmpTypedefAloneIsFine;
    uint32_t result = mine.CmpTD(theirs, options);
    if (mine.IsUDClassInst() && theirs.IsUDClassInst()) {
        // Data value references pass on the detailed result for class instances. The other kinds
        // reduce it to equal or different below.
        if (IsDataValueRefnum()) return result;
        if (result & 0x10) result = CompareInContext(mine, theirs, options);
    }
    // A partial match of the elements, even a convertible one, becomes a plain difference.
    return result ? uint32_t{kTDRefnumKindsDiffer} : 0;
}

const TDImpPtr& RefnumEltTD(const TDImpPtr& type) {
    return type.IsContainerRefnum() ? ElementTDOf(GetOMIdPtr(type)) : GetNullTDR();
}
MgErr SetRefnumEltTD(const TDImpPtr& type, const TDImpPtr& element) {
    // The wrapper is null for a type of another kind or one that isn't writable, which gives
    // kErrGeneric.
    const TDWrite<TDContainerRefnumImp> refnum(type);
    return refnum ? refnum->SetElementTD(element) : MgErr{kErrGeneric};
}

static thread_local uint64_t gConversionContext;
uint64_t GetRefnumConversionContext() { return gConversionContext; }
// Scopes can nest: with 5 set inside 3, the inner destructor brings back 3. They must end in
// reverse order and on the thread that made them.
RefnumConversionContext::RefnumConversionContext(uint64_t context) : m_before(gConversionContext) {
    gConversionContext = context;
}
RefnumConversionContext::~RefnumConversionContext() { gConversionContext = m_before; }

// The kinds.

TD_ACCEPT(TDDataLogRefnumImp, DataLogRefnum)
TD_ACCEPT(TDNotifierRefnumImp, NotifierRefnum)
TD_ACCEPT(TDQueueRefnumImp, QueueRefnum)
TD_ACCEPT(TDDataValueRefnumImp, DataValueRefnum)
TD_ACCEPT(TDUserEventRefnumImp, UserEventRefnum)
TD_ACCEPT(TDQXObjRefnumImp, QXObjRefnum)
TD_ACCEPT(TDFIFORefnumImp, FIFORefnum)

void RegisterContainerRefnumFactories() {
    RegisterRefnumKind<TDDataLogRefnumImp>();
    RegisterRefnumKind<TDNotifierRefnumImp>();
    RegisterRefnumKind<TDQueueRefnumImp>();
    RegisterRefnumKind<TDDataValueRefnumImp>();
    RegisterRefnumKind<TDUserEventRefnumImp>();
    RegisterRefnumKind<TDQXObjRefnumImp>();
    RegisterRefnumKind<TDFIFORefnumImp>();
}

// Changes this refnum itself and leaves the result parameter alone. True only if the record was
// converted and stored again.
bool TDDataLogRefnumImp::ConvertBooleanKind(TDImpPtr*, bool toOld) {
    if (!ElementTD()) return false;
    // A writable record is converted as a copy, so that a failure leaves the one in the id as it
    // was.
    TDImpPtr record = ShareOrCopyTD(ElementTD());
    return ConvertBooleanStyleInPlace(record, toOld) && SetElementTD(record) == kErrNone;
}

MgErr TDNamedSyncRefnumImp::CopyDataConvertCore(const TDImpPtr& destinationType, const void* source, void* destination,
                                                uint32_t options) const {
    // Only a probe with a string as destination gets the object's name. Other conversions, those
    // to strings without kConvertProbe included, take the usual path.
    if (!(options & kConvertProbe) || !destinationType.IsString())
        return TDContainerRefnumImp::CopyDataConvertCore(destinationType, source, destination, options);
    return RefnumToDisplayText(TDImpPtr(const_cast<TDNamedSyncRefnumImp*>(this)), *static_cast<const uint32_t*>(source),
                               gConversionContext, static_cast<LStrHandle*>(destination), false);
}

// Data value references.

static bool SavesExternal(uint32_t version) { return !VersionShouldMutateToCurrent(version, 0x11002195); }

// IsEqual looks at the flag too. Adding it here gives types that differ only in the flag different
// hashes.
uint32_t TDDataValueRefnumImp::ComputeHash() const { return TDContainerRefnumImp::ComputeHash() + m_external; }

MgErr TDDataValueRefnumImp::FlatTDSize(size_t* size, TDDataWriter& writer, int32_t* index) const {
    // This byte must be counted under the same version test that WriteTDBody and ReadTDBody use,
    // or sizes and later fields would shift by one.
    if (SavesExternal(writer.GetVersion())) *size += 1;
    return TDContainerRefnumImp::FlatTDSize(size, writer, index);
}

bool TDDataValueRefnumImp::IsEqual(const TDImp& other) const {
    return TDContainerRefnumImp::IsEqual(other) &&
           m_external == static_cast<const TDDataValueRefnumImp&>(other).m_external;
}

void TDDataValueRefnumImp::MemberCheckOut(TDImp& target) const {
    TDContainerRefnumImp::MemberCheckOut(target);
    static_cast<TDDataValueRefnumImp&>(target).m_external = m_external;
}
void TDDataValueRefnumImp::MemberCheckIn(TDImp& target) const {
    TDContainerRefnumImp::MemberCheckIn(target);
    static_cast<TDDataValueRefnumImp&>(target).m_external = m_external;
}

MgErr TDDataValueRefnumImp::WriteTDBody(TDDataWriter& writer) const {
    if (const MgErr err = TDContainerRefnumImp::WriteTDBody(writer)) return err;
    if (SavesExternal(writer.GetVersion())) writer.WriteUInt8(m_external);
    return writer.Status();
}

MgErr TDDataValueRefnumImp::ReadTDBody(TDDataReader& reader) {
    if (const MgErr err = TDContainerRefnumImp::ReadTDBody(reader)) return err;
    // The version test comes first, so that no byte is consumed from records that lack it. Only 1
    // means external: a byte of 2 reads as false.
    m_external = SavesExternal(reader.GetVersion()) && reader.ReadUInt8() == 1;
    return reader.Status();
}

void TDDataValueRefnumImp::Dump(const char* prefix) const {
    DumpKind(prefix, m_external ? "External Data Value refnum" : kText);
}

// The other type may be of any kind, so the kind is checked before the cast. A mismatch adds
// kTDDifferent and keeps the bits that the base class found.
uint32_t TDDataValueRefnumImp::CmpTD(const TDImp& other, uint32_t options, uint32_t bits) const {
    const uint32_t result = TDContainerRefnumImp::CmpTD(other, options, bits);
    const bool same =
        other.IsDataValueRefnum() && m_external == static_cast<const TDDataValueRefnumImp&>(other).m_external;
    return same ? result : result | kTDDifferent;
}

int32_t TDDataValueRefnumImp::Compare(const TDImp& other) const {
    if (const int32_t order = TDContainerRefnumImp::Compare(other)) return order;
    if (!other.IsDataValueRefnum()) return 1;
    // Sorts types without the flag first: false against true gives 0 - 1 = -1.
    return int32_t{m_external} - int32_t{static_cast<const TDDataValueRefnumImp&>(other).m_external};
}

bool TDImpPtr::IsExternalDataValueRefnum() const {
    const TDRead<TDDataValueRefnumImp> refnum(*this);
    return refnum && refnum->IsExternal();
}

// Objects.

static constexpr uint16_t kClassObject = 3;

TDOMIdImpPtr TDQXObjRefnumImp::DefaultOMId() { return MakeEphemeralQXObjOMId(kClassObject, TDImpPtr()); }

// Compares classes through CmpClassOMId; the element comparison of the base class isn't used. The
// options then adjust the result in a fixed order.
uint32_t TDQXObjRefnumImp::CmpOMId(const TDRefnumImp& other, uint32_t options) const {
    uint32_t result = CmpClassOMId(*this, other, options);
    // What a variant holds is also an object of all classes above its own.
    if (result == kTDValueDecides && options & kCmpOfValues && !ElementTD() && RefnumServesAs(other.OMId(), OMId()))
        result = kTDConverts;
    // This must come before the step for collections: with both options set, kTDConverts is
    // already gone there and isn't turned into kTDServes.
    if (options & kCmpNarrowerIsFine) result &= ~kTDConverts;
    if ((options & kCmpInCollection) && (result & kTDConverts)) result ^= kTDConverts | kTDServes;
    return result;
}

uint16_t TDImpPtr::OMIdKind() const { return QXObjClassIDOf(GetOMIdPtr(*this)); }

// Makers.

TDImpPtr MakeContainerRefnumTDW(uint16_t kind, const TDImpPtr& element) {
    // When memory runs out, new gives null instead of throwing, and the makers report that as a
    // null type.
    return MakeEphemeralRefnumTD(TDOMIdImpPtr(new (std::nothrow) TDContainerOMIdImp(kind, element)));
}
TDImpPtr MakeDataLogRefnumTDW(const TDImpPtr& record) { return MakeContainerRefnumTDW(kRefnumDataLog, record); }
TDImpPtr MakeDataLogRefnumTD(const TDImpPtr& record) { return MakeDataLogRefnumTDW(record).Canonical(); }
TDImpPtr MakeUserEventRefnumTD(const TDImpPtr& eventData) {
    return MakeContainerRefnumTDW(kRefnumUserEvent, eventData).Canonical();
}
TDImpPtr MakeQXObjRefnumTDW(uint16_t classId) { return MakeQXObjRefnumTDWithType(classId, TDImpPtr(), nullptr); }
TDImpPtr MakeQXObjRefnumTD() { return MakeQXObjRefnumTDW(kClassObject).Canonical(); }
TDImpPtr MakeQXObjRefnumTDWithType(uint16_t classId, const TDImpPtr& type, const char* name) {
    // A void type is stored as no type at all, so that both ways of saying "none" give the same
    // id.
    const TDImpPtr refnum = MakeEphemeralRefnumTD(MakeEphemeralQXObjOMId(classId, type.IsVoid() ? TDImpPtr() : type));
    // A null or empty name leaves the refnum unnamed. If setting the name fails, the whole refnum
    // is given up, so no caller gets one without the name it asked for.
    return refnum && name && *name && refnum.SetName(name) ? TDImpPtr() : refnum;
}

TDRead<TDQXObjRefnumImp> CanonicalQXObjRefnumTDR(const TDImpPtr& type) {
    return TDRead<TDQXObjRefnumImp>(type.IsQXObjRefnum() ? type.Canonical() : TDImpPtr());
}
TDWrite<TDDataLogRefnumImp> WritableDataLogRefnumCopy(const TDImpPtr& type) {
    // The copy is new, so changes to it don't reach the type passed in.
    return TDWrite<TDDataLogRefnumImp>(type.IsDataLogRefnum() ? type.StrippedCopy() : TDImpPtr());
}
TDOMIdRead<TDOMIdImp> GetOMIdTDR(const TDImpPtr& type) { return TDOMIdRead<TDOMIdImp>(GetOMIdPtr(type)); }
TDOMIdWrite<TDOMIdImp> GetOMIdTDW(const TDImpPtr& type) { return TDOMIdWrite<TDOMIdImp>(GetOMIdPtr(type)); }
