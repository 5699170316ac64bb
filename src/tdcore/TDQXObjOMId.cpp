/*
 * Describes a reference to an object by its class id, an optional element type for strict
 * references, and, for classes that a library defines, a code and a qualified name. Reading and
 * writing translate class ids and codes between versions, so the fields in memory hold the current
 * numbering. The container base handles the element type, and its part comes first in the body.
 * Comparison branches on whether the class ids match and then weighs strictness, names and element
 * types. Ids that are made canonical are hashed and compared by all these fields, so the setters
 * clear the remembered hash.
 */
#include "tdcore/TDQXObjOMId.h"

#include "mgcore/DebugStream.h"
#include "tdcore/Above.h"
#include "tdcore/ITDVisitor.h"
#include "tdcore/TD80ReadWrite.h"
#include "typedesc/ObjectClasses.h"

// The body, after that of containers: u16 class id | u16 whether a library defines the class | its code, four
// characters | its qualified name

namespace {

constexpr uint32_t kLastWithoutClass122 = 0x08206013;
constexpr uint16_t kClass122Then = 16469;
constexpr uint32_t kFirstWithNames = 0x08002127;
constexpr uint32_t kFirstWithCodesInOrder = 0x08006117;

template <size_t N>
bool IsAnyOf(uint16_t classId, const int32_t (&ancestors)[N]) {
    for (const int32_t ancestor : ancestors)
        if (QXObjClassIsA(classId, ancestor)) return true;
    return false;
}

// Earlier data can't hold class 122, so 16469 is written instead. ClassIdFromVersion turns it back
// into 122 for the same versions.
uint16_t ClassIdForVersion(uint16_t classId, uint32_t version) {
    return classId == 122 && version <= kLastWithoutClass122 ? kClass122Then : classId;
}

uint16_t ClassIdFromVersion(uint16_t classId, uint32_t version) {
    // The first match is final: a stored 16494 becomes 16492 and must not go on to the last row,
    // which would make it 101.
    constexpr struct { uint16_t stored, classId; } kRenumbered[] = {{16493, 2}, {16494, 16492}, {16492, 101}};
    // Both limits are exclusive. Ids without a row in this range still go through the rule for 122
    // below.
    if (version > 0x08006008 && version < 0x08006027)
        for (const auto& row : kRenumbered)
            if (row.stored == classId) return row.classId;
    return classId == kClass122Then && version <= kLastWithoutClass122 ? 122 : classId;
}

}  // namespace

TDQXObjOMIdImp::TDQXObjOMIdImp(uint16_t classId, const TDImpPtr& element, uint32_t libraryCode,
                               const QualifiedName& name)
    : TDOMIdCopies(kRefnumQXObj, element), m_classId(classId), m_libraryCode(libraryCode), m_name(name) {}

TDOMIdImpPtr TDQXObjOMIdImp::Copy(bool canonical) const {
    // The element is left null here and handed over to WithHeldTD, which also gets the canonical
    // flag.
    return WithHeldTD(new (std::nothrow) TDQXObjOMIdImp(m_classId, TDImpPtr(), m_libraryCode, m_name), canonical);
}

uint32_t TDQXObjOMIdImp::ComputeHash() const {
    // Only the size of the name counts, so names of equal size give the same hash and IsEqual has
    // to tell them apart.
    return TDContainerOMIdBaseImp::ComputeHash() + m_classId + m_libraryCode + static_cast<uint32_t>(m_name.Size());
}

bool TDQXObjOMIdImp::IsEqual(const TDOMIdImp& other) const {
    if (this == &other) return true;
    if (!TDContainerOMIdBaseImp::IsEqual(other)) return false;
    const auto& theirs = static_cast<const TDQXObjOMIdImp&>(other);
    return m_classId == theirs.m_classId && m_libraryCode == theirs.m_libraryCode && m_name == theirs.m_name;
}

TD_ACCEPT_ID(TDQXObjOMIdImp, QXObjOMId)

MgErr TDQXObjOMIdImp::FlatOMIdSize(size_t* size, TDDataWriter& writer) const {
    if (const MgErr err = TDContainerOMIdBaseImp::FlatOMIdSize(size, writer)) return err;
    *size += 4;
    // Must add up to what FlattenOMId writes: 4 bytes for the class id and the library mark, then
    // 4 for the code and the name itself. A name that flattens to 20 bytes makes 28 in all.
    if (m_name.Size()) *size += 4 + m_name.FlatSize(writer.GetVersion());
    return kErrNone;
}

MgErr TDQXObjOMIdImp::FlattenOMId(TDDataWriter& writer) const {
    if (const MgErr err = TDContainerOMIdBaseImp::FlattenOMId(writer)) return err;
    writer.WriteUInt16(ClassIdForVersion(m_classId, writer.GetVersion()));
    writer.WriteUInt16(m_name.Size() ? 1 : 0);
    // Without a name the library code is not written, so it is lost even when it is set.
    if (!m_name.Size()) return writer.Status();
    writer.WriteFourCC(m_libraryCode);
    return m_name.Flatten(writer);
}

MgErr TDQXObjOMIdImp::UnflattenOMId(TDDataReader& reader) {
    if (const MgErr err = TDContainerOMIdBaseImp::UnflattenOMId(reader)) return err;
    const uint32_t version = reader.GetVersion();
    m_classId = ClassIdFromVersion(reader.ReadUInt16(), version);
    // Reset before the early return, so that an object used again doesn't keep the library class
    // it had before.
    m_libraryCode = 0;
    m_name.Clear();
    // The version is tested first because data from before names have no library mark; reading one
    // would take two bytes of whatever follows.
    if (version < kFirstWithNames || !reader.ReadUInt16()) return reader.Status();
    m_libraryCode = reader.ReadFourCC();
    const bool reversed = m_libraryCode == FourCC("CXXQ") || m_libraryCode == FourCC("IDNX");
    // Only these two codes were stored backwards, and only in earlier data: CXXQ becomes QXXC.
    // Other codes, and later data, are taken as they are.
    if (reversed && version < kFirstWithCodesInOrder) m_libraryCode = __builtin_bswap32(m_libraryCode);
    return m_name.Unflatten(reader);
}

int32_t TDQXObjOMIdImp::CompareOrder(const TDOMIdImp& other) const {
    const auto& theirs = static_cast<const TDQXObjOMIdImp&>(other);
    // Both ids are widened from 16 to 32 bits, so the difference can't overflow. The library codes
    // below use all 32 bits and are compared with < and > instead.
    if (m_classId != theirs.m_classId) return int32_t{m_classId} - int32_t{theirs.m_classId};
    if (const int32_t order = TDContainerOMIdBaseImp::CompareOrder(other)) return order;
    if (const int32_t order = m_name.Compare(theirs.m_name)) return order;
    return m_libraryCode < theirs.m_libraryCode ? -1 : m_libraryCode > theirs.m_libraryCode;
}

bool TDQXObjOMIdImp::IsKindOfClass2() const { return QXObjClassIsA(m_classId, 2); }
bool TDQXObjOMIdImp::IsKindOfClass91() const { return QXObjClassIsA(m_classId, 91); }
bool TDQXObjOMIdImp::IsStrictFunctionType() const { return GetElementTD().IsFunction() && IsKindOfClass2(); }
// A reference is strict if it has an element type that isn't void and its class is a heap object.
bool TDQXObjOMIdImp::IsStrictType() const {
    return GetElementTD() && !GetElementTD().IsVoid() && ClassAllowsStrictType();
}
bool TDQXObjOMIdImp::ClassAllowsStrictType() const {
    return QXObjClassIsHeapObject(m_classId);
}
bool TDQXObjOMIdImp::IsKindOfClassGroup1() const {
    // One matching ancestor is enough, so classes derived from a listed one belong to the group
    // too.
    return IsAnyOf(m_classId, {73, 74, 93, 96, 94, 99, 98, 97, 82, 133, 81});
}
bool TDQXObjOMIdImp::IsKindOfClassGroup2() const { return IsAnyOf(m_classId, {104, 112, 84, 111}); }

void TDQXObjOMIdImp::Dump(const char* prefix) const {
    DbgMsg(kDPrintf) << prefix << "class ID = " << m_classId;
    TDContainerOMIdBaseImp::Dump(prefix);
}

// Comparison. kTDConverts: a reference of this class can be used where the other class is expected; kTDValueDecides: it
// can't; kTDPaneDiffers: the strict types differ.

uint32_t TDQXObjOMIdImp::OMIdCmp(const TDOMIdImp& other, uint32_t mode) const {
    const auto& theirs = static_cast<const TDQXObjOMIdImp&>(other);
    return m_classId == theirs.m_classId ? CompareSameClass(theirs, mode) : CompareOtherClass(theirs, mode);
}

uint32_t TDQXObjOMIdImp::CompareSameClass(const TDQXObjOMIdImp& other, uint32_t mode) const {
    constexpr uint32_t kFunctionOptions =
        kCmpTypedefAloneIsFine | kCmpTerminalsOnly | kCmpIgnoreThralls | kCmpIgnoreHeldTypes;
    constexpr uint32_t kModeNamesBelow = 32;
    // For a class without data neither the name nor the element type is looked at: two such
    // references are the same.
    if (!QXObjClassHasData(m_classId)) return 0;
    const TDImpPtr &mine = GetElementTD(), &theirs = other.GetElementTD();
    if (IsKindOfClass2()) {
        const bool strict = IsStrictFunctionType(), otherStrict = other.IsStrictFunctionType();
        // Two strict function references differ only if their functions do. If just one side is
        // strict, a strict value converts to a loose one not at all, and a loose one against a
        // strict other gives kTDConverts.
        if (strict && otherStrict) return mine.CmpTD(theirs, kFunctionOptions) ? uint32_t{kTDPaneDiffers} : 0;
        return strict ? kTDValueDecides : otherStrict ? uint32_t{kTDConverts} : 0;
    }
    if (!QXObjClassExists(m_classId)) {
        DbgMsg(kDWarnInternal) << "OMIdCmp: unreconginzed OMIdQXClass " << DbgFmtNum("0x%04x", m_classId);
        return kTDValueDecides;
    }
    if (m_name.Size() && !(m_name == other.m_name)) return kTDValueDecides;
    // At this point the names are equal or this one is empty, so the sizes differ only when other
    // alone has a name.
    const uint32_t result = m_name.Size() == other.m_name.Size() ? 0 : uint32_t{kTDConverts};
    const bool strict = IsStrictType(), otherStrict = other.IsStrictType();
    if (!strict || !otherStrict) return strict ? kTDValueDecides : otherStrict ? kTDConverts : result;
    // The first pass settles whether the element types fit at all. The second also compares names
    // below, and a difference there only lowers the result to kTDConverts; mode bit 32 drops the
    // typedef allowance from it.
    if (mine.CmpTD(theirs, kCmpTypedefAloneIsFine)) return kTDValueDecides;
    const uint32_t options =
        mode & kModeNamesBelow ? uint32_t{kCmpNamesBelow} : kCmpNamesBelow | kCmpTypedefAloneIsFine;
    return mine.CmpTD(theirs, options) ? kTDConverts : result;
}

uint32_t TDQXObjOMIdImp::CompareOtherClass(const TDQXObjOMIdImp& other, uint32_t mode) const {
    constexpr uint32_t kModeClasses = 1, kModeParents = 2;
    // Both bits must be set before different classes can match: mode 3 goes on, while mode 1 or 2
    // alone ends here.
    if ((mode & (kModeClasses | kModeParents)) != (kModeClasses | kModeParents)) return kTDValueDecides;
    const TDOMIdImpPtr mine(const_cast<TDQXObjOMIdImp*>(this)), theirs(const_cast<TDQXObjOMIdImp*>(&other));
    if (RefnumServesAs(mine, theirs)) return kTDConverts;
    // If the classes don't serve directly, the parents are tried, but only for two strict
    // references with equal element types. A parent that can't be found ends the comparison with
    // kTDValueDecides.
    if (!IsStrictType() || !other.IsStrictType() || GetElementTD().CmpTD(other.GetElementTD())) return kTDValueDecides;
    TDOMIdImpPtr parent, otherParent;
    if (OMGetParentId(mine, &parent) || OMGetParentId(theirs, &otherParent)) return kTDValueDecides;
    return RefnumServesAs(parent, otherParent) ? kTDConverts : kTDValueDecides;
}

void TDQXObjOMIdImp::SetClassID(uint16_t classId) {
    // The class id, the library code and the size of the name go into the hash, so each setter
    // clears it before the change.
    ClearHash();
    m_classId = classId;
}
void TDQXObjOMIdImp::SetLibraryCode(uint32_t code) {
    ClearHash();
    m_libraryCode = code;
}
MgErr TDQXObjOMIdImp::SetClassName(const QualifiedName& name) {
    ClearHash();
    return m_name.Assign(name);
}

void RegisterQXObjOMIdFactory() {
    static TDOMIdFactoryOf<TDQXObjOMIdImp> factory;  // the kind stands in for the class id until that has been read
    RegisterOMIdFactory(kRefnumQXObj, &factory);
}

// The id is not made canonical and has no library class. The result is null when memory runs out.
TDOMIdImpPtr MakeEphemeralQXObjOMId(uint16_t classId, const TDImpPtr& element) {
    return TDOMIdImpPtr(new (std::nothrow) TDQXObjOMIdImp(classId, element));
}
TDOMIdImpPtr MakeCanonicalQXObjOMId(uint16_t classId, const TDImpPtr& element) {
    return MakeCanonicalQXObjOMIdFull(classId, element, 0, QualifiedName::Empty());
}
TDOMIdImpPtr MakeCanonicalQXObjOMIdFull(uint16_t classId, const TDImpPtr& element, uint32_t libraryCode,
                                        const QualifiedName& name) {
    const TDOMIdImpPtr id(new (std::nothrow) TDQXObjOMIdImp(classId, element, libraryCode, name));
    // A failed allocation comes back as null and is never asked for its canonical form.
    return id ? id->MakeCanonical() : id;
}
uint16_t QXObjClassIDOf(const TDOMIdImpPtr& id) {
    const TDOMIdRead<TDQXObjOMIdImp> object(id);
    // 0 if the id can't be read as this kind.
    return object ? object->ClassID() : uint16_t{0};
}
