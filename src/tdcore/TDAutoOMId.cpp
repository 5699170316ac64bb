/*
 * Keeps, compares and saves the identifier of an Automation refnum: up to three GUIDs stored by
 * role, a static flag and a version. SetGuid and GetGuid turn a role into an index of m_guids,
 * while m_roles records which roles were set. Changes through a TDAutoOMIdImpPtr pass ChangeOMId,
 * which refuses an id that may not be written. Sorting and IsEqual look at the contents through
 * CompareOrder, whereas OMIdCmp accepts every pair. The registered factory makes the empty objects
 * that UnflattenOMId can fill.
 */
#include "tdcore/TDAutoOMId.h"

#include <cstring>
#include <new>

#include "mgcore/DebugStream.h"
#include "tdcore/ITDVisitor.h"
#include "tdcore/TD80ReadWrite.h"

namespace {

// The position in this list is the index in m_guids and also the order in which FlattenOMId
// writes, so reordering it changes the saved bytes.
constexpr int32_t kRoles[] = {kGuidTypeLib, kGuidCoClass, kGuidClass};

// Needs exactly one known role; a combination of roles gives -1.
int32_t IndexOf(int32_t role) {
    for (int32_t i = 0; i < 3; i++)
        if (kRoles[i] == role) return i;
    return -1;
}

uint32_t HashGuid(const QXGuidType& guid) {
    uint32_t hash = guid.data1 + guid.data2 + guid.data3;
    // The rotations make the position of a byte count: with the rest 0, a 1 in the first byte ends
    // as 16 (36 places in total, modulo 32), and in the last byte as 256.
    for (uint32_t i = 1; i <= 8; i++) hash = RotateLeft32(guid.data4[i - 1] + hash, i);
    return hash;
}

void DumpGuid(const char* prefix, const char* label, const QXGuidType& guid) {
    // One stream collects the whole line, since the last eight bytes are added in a loop:
    // 0x00000001-0002-0003-04.05.06.07.08.09.0a.0b.
    DebugStream line(QX_SOURCE_NAME, __LINE__, kDPrintf);
    line << prefix << label << DbgFmtNum("0x%08x", guid.data1) << '-' << DbgFmtNum("%04x", guid.data2) << '-'
         << DbgFmtNum("%04x", guid.data3) << '-';
    for (int32_t i = 0; i < 8; i++) line << (i ? "." : "") << DbgFmtNum("%02x", guid.data4[i]);
}

}  // namespace

int32_t CompareGuids(const QXGuidType& a, const QXGuidType& b) {
    const auto order = [](uint32_t x, uint32_t y) { return x < y ? -1 : int32_t{x > y}; };
    if (const int32_t first = order(a.data1, b.data1)) return first;
    if (const int32_t second = order(a.data2, b.data2)) return second;
    if (const int32_t third = order(a.data3, b.data3)) return third;
    const int32_t rest = std::memcmp(a.data4, b.data4, sizeof a.data4);
    // memcmp promises just the sign, so the result is brought to -1, 0 or 1 like the others.
    return rest < 0 ? -1 : rest > 0;
}

TD_ACCEPT_ID(TDAutoOMIdImp, AutoOMId)

const QXGuidType& TDAutoOMIdImp::GetGuid(int32_t role) const {
    const int32_t index = IndexOf(role);
    // An unknown role gives the shared null GUID instead of an error. The reference otherwise
    // leads into this object and shows later changes.
    return index < 0 ? *QXGuidNull() : m_guids[index];
}

MgErr TDAutoOMIdImp::SetGuid(int32_t role, const QXGuidType& guid) {
    const int32_t index = IndexOf(role);
    if (index < 0) return kErrBadArg;
    ClearHash();
    m_guids[index] = guid;
    // The role counts as set even if the GUID is all zeros.
    m_roles |= role;
    return kErrNone;
}

void TDAutoOMIdImp::SetStatic(bool on) {
    ClearHash();
    m_static = on;
}
void TDAutoOMIdImp::SetMajorVersion(int32_t version) {
    ClearHash();
    m_majorVersion = version;
}
void TDAutoOMIdImp::SetMinorVersion(int32_t version) {
    ClearHash();
    m_minorVersion = version;
}

uint32_t TDAutoOMIdImp::ComputeHash() const {
    uint32_t hash = TDOMIdImp::ComputeHash() + m_static + m_majorVersion + m_minorVersion;
    for (const QXGuidType& guid : m_guids) hash += HashGuid(guid);  // unset ones count as 0
    return hash;
}

bool TDAutoOMIdImp::IsEqual(const TDOMIdImp& other) const {
    // The kind is checked first because CompareOrder casts without a check.
    return this == &other || (other.IsAutoOMId() && !CompareOrder(other));
}

// Identifiers sort in descending order.
int32_t TDAutoOMIdImp::CompareOrder(const TDOMIdImp& other) const {
    const auto& theirs = static_cast<const TDAutoOMIdImp&>(other);
    const auto order = [](int32_t a, int32_t b) { return a < b ? -1 : int32_t{a > b}; };
    if (const int32_t first = order(m_static, theirs.m_static)) return first;
    if (const int32_t major = order(m_majorVersion, theirs.m_majorVersion)) return major;
    if (const int32_t minor = order(m_minorVersion, theirs.m_minorVersion)) return minor;
    // The arguments are swapped to reverse the order: with data1 of 5 here and 9 there, this
    // compares 9 with 5 and gives 1, so this id sorts later.
    if (const int32_t guid = CompareGuids(theirs.GetGuid(kGuidClass), GetGuid(kGuidClass))) return guid;
    // Separates a CoClass that was never set from one set to zeros, which the GUID comparison
    // alone would take as equal.
    if (const int32_t set = order(HasGuid(kGuidCoClass), theirs.HasGuid(kGuidCoClass))) return set;
    if (const int32_t guid = CompareGuids(theirs.GetGuid(kGuidCoClass), GetGuid(kGuidCoClass))) return guid;
    return CompareGuids(theirs.GetGuid(kGuidTypeLib), GetGuid(kGuidTypeLib));
}

// Automation doesn't exist on this platform. References to its objects, in programs of other platforms, can all replace
// each other.
uint32_t TDAutoOMIdImp::OMIdCmp(const TDOMIdImp&, uint32_t) const {
    return 0;
}

TDOMIdImpPtr TDAutoOMIdImp::Copy(bool) const {
    const TDOMIdImpPtr id(new (std::nothrow) TDAutoOMIdImp);
    if (!id) return {};
    auto& copy = static_cast<TDAutoOMIdImp&>(*id);
    // The roles have to go along with the GUIDs, or the copy would hold GUIDs that it doesn't
    // report as set.
    copy.m_static = m_static;
    copy.m_roles = m_roles;
    std::memcpy(copy.m_guids, m_guids, sizeof m_guids);
    copy.m_majorVersion = m_majorVersion;
    copy.m_minorVersion = m_minorVersion;
    return id;
}

// Behind the kind: u8 static | u8 identifiers | for each i32 role and the identifier, its numbers and then 8 bytes | of
// a static one i32 major and i32 minor version

MgErr TDAutoOMIdImp::FlatOMIdSize(size_t* size, TDDataWriter& writer) const {
    // A GUID takes 4 bytes for its role and 16 for itself. A static id with two GUIDs adds 2 + 40
    // + 8 = 50 bytes to the size of the base part.
    if (const MgErr err = TDOMIdImp::FlatOMIdSize(size, writer)) return err;
    *size += 2 + 20 * GuidCount() + (m_static ? 8 : 0);
    return kErrNone;
}

MgErr TDAutoOMIdImp::FlattenOMId(TDDataWriter& writer) const {
    if (const MgErr err = TDOMIdImp::FlattenOMId(writer)) return err;
    writer.WriteUInt8(m_static);
    // The reader loops by this count, so it must match the number of roles written below.
    writer.WriteUInt8(static_cast<uint8_t>(GuidCount()));
    for (int32_t role : kRoles) {
        if (!HasGuid(role)) continue;
        const QXGuidType& guid = GetGuid(role);
        writer.WriteInt32(role);
        writer.WriteUInt32(guid.data1);
        writer.WriteUInt16(guid.data2);
        writer.WriteUInt16(guid.data3);
        writer.WriteBytes(guid.data4, sizeof guid.data4);
    }
    // A dynamic id doesn't save its version numbers. The reader decides by the same flag whether
    // they follow.
    if (m_static) {
        writer.WriteInt32(m_majorVersion);
        writer.WriteInt32(m_minorVersion);
    }
    return writer.Status();
}

// Starts behind the kind, which FlattenOMId writes through the base class. GUIDs already present
// are not cleared, so the object should be new.
MgErr TDAutoOMIdImp::UnflattenOMId(TDDataReader& reader) {
    ClearHash();
    m_static = reader.ReadUInt8();
    for (uint8_t left = reader.ReadUInt8(); left; left--) {
        const int32_t role = reader.ReadInt32();
        QXGuidType guid{};
        guid.data1 = reader.ReadUInt32();
        guid.data2 = reader.ReadUInt16();
        guid.data3 = reader.ReadUInt16();
        reader.ReadBytes(guid.data4, sizeof guid.data4);
        // Checked first so that a partly read GUID isn't stored. SetGuid then refuses unknown
        // roles, which ends the read with kErrBadArg; a repeated role keeps its last GUID.
        if (const MgErr err = reader.Status()) return err;
        if (const MgErr err = SetGuid(role, guid)) return err;
    }
    if (m_static) {
        m_majorVersion = reader.ReadInt32();
        m_minorVersion = reader.ReadInt32();
    }
    return reader.Status();
}

void TDAutoOMIdImp::Dump(const char* prefix) const {
    DbgMsg(kDPrintf) << prefix << "refnum type = " << (m_static ? "static" : "dynamic");
    if (HasGuid(kGuidCoClass)) DumpGuid(prefix, "CoClassCLSID = ", GetGuid(kGuidCoClass));
    if (HasGuid(kGuidClass)) DumpGuid(prefix, "ClassGUID = ", GetGuid(kGuidClass));
    if (HasGuid(kGuidTypeLib)) DumpGuid(prefix, "TypeLibCLSID = ", GetGuid(kGuidTypeLib));
    DbgMsg(kDPrintf) << prefix << "major version = " << m_majorVersion;
    DbgMsg(kDPrintf) << prefix << "minor version = " << m_minorVersion;
}

// Runs a change on an id, if the id may be changed.
template <class Change>
static MgErr ChangeOMId(const TDOMIdImpPtr& id, Change change) {
    // Tests as false when the id can't be changed; the change is then not run and the caller gets
    // kErrGeneric.
    const TDOMIdWrite<TDAutoOMIdImp> writable(id);
    return writable ? change(*writable) : MgErr{kErrGeneric};
}

MgErr TDAutoOMIdImpPtr::SetStatic(bool on) const {
    // The setter returns nothing, so the comma supplies the success code that ChangeOMId passes
    // on.
    return ChangeOMId(*this, [on](TDAutoOMIdImp& id) { return id.SetStatic(on), MgErr{kErrNone}; });
}
MgErr TDAutoOMIdImpPtr::SetMajorVersion(int32_t version) const {
    return ChangeOMId(*this, [version](TDAutoOMIdImp& id) { return id.SetMajorVersion(version), MgErr{kErrNone}; });
}
MgErr TDAutoOMIdImpPtr::SetMinorVersion(int32_t version) const {
    return ChangeOMId(*this, [version](TDAutoOMIdImp& id) { return id.SetMinorVersion(version), MgErr{kErrNone}; });
}
MgErr TDAutoOMIdImpPtr::SetGuid(int32_t role, const QXGuidType& guid) const {
    // Errors of the inner SetGuid reach the caller. Capturing by reference is enough because the
    // change runs before ChangeOMId returns.
    return ChangeOMId(*this, [&](TDAutoOMIdImp& id) { return id.SetGuid(role, guid); });
}

void RegisterAutoOMIdFactory() {
    struct Factory final : TDOMIdFactory {
        TDOMIdImpPtr NewOMId(uint16_t, uint64_t) override { return TDOMIdImpPtr(new (std::nothrow) TDAutoOMIdImp); }
    };
    // Static because the registry is given its address, which must outlive this call.
    static Factory factory;
    // A factory that is already registered for this kind stays, so repeated calls have no effect.
    if (!GetOMIdFactory(kRefnumAuto)) RegisterOMIdFactory(kRefnumAuto, &factory);
}
