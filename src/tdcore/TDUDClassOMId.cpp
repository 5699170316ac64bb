/*
 * Identifies the type of a class instance by the packed name of its class, a context and one flag
 * bit, and hashes, compares, reads and writes that identity. MakeUDClassInstOMId fills a new id
 * and returns its canonical form. The name is held twice, as packed bytes for hashing, equality
 * and saving, and as a QualifiedName for lookups and printing; SetPackedName derives the second
 * from the first. OMIdCmp and SavedName also look up the loaded class, so that a class whose name
 * has changed is still matched and is saved under its current name.
 */
#include <cstring>
#include <new>

#include "mgcore/DebugStream.h"
#include "mgcore/Strings.h"
#include "tdcore/ITDVisitor.h"
#include "tdcore/TD80ReadWrite.h"
#include "tdcore/TDUDClassInst.h"
#include "tdcore/TDUtility.h"

namespace {

constexpr char kRootClass[] = "Qarnix Object";
// Changes of the saved form.
constexpr uint32_t kFirstWithFlags = 0x08502034, kFirstWithoutReserved = 0x08602011;

bool IsRootName(ConstPStr name) {
    return name[0] == sizeof kRootClass - 1 && !std::memcmp(name + 1, kRootClass, sizeof kRootClass - 1);
}

size_t PaddedSize(ConstPStr name) {
    // Length byte and text together, rounded up to an even size: length 7 gives 8, length 4 gives
    // 6, an empty name 2.
    return (size_t{name[0]} + 2) & ~size_t{1};
}

}  // namespace

// Not owned here. While it is null, FindUDClass answers kErrNotFound.
static IUDClassMgr* gClassMgr;
void SetUDClassMgr(IUDClassMgr* manager) {
    gClassMgr = manager;
}
IUDClassMgr* GetUDClassMgr() {
    return gClassMgr;
}
MgErr FindUDClass(const QualifiedName& name, uint64_t context, IUDClassMgr::Find how, UDClassPtr* found) {
    return gClassMgr ? gClassMgr->FindClass(name, context, how, found) : MgErr{kErrNotFound};
}

// A nested name is a string of strings with a zero byte at the end. The parts "Lib" and "A" are
// the bytes 7, 3, L, i, b, 1, A, 0: the walk goes from offset 1 to 5 to 7, where it must meet the
// final zero exactly. After an error, name may hold the parts inserted so far.
MgErr PackedPStrToQualifiedName(ConstPStr packed, QualifiedName* name) {
    name->Clear();
    if (!packed || !packed[0]) return kErrPastEnd;
    const uint8_t *at = packed + 1, *last = packed + packed[0];
    // A last byte other than zero marks a single plain name, which is inserted whole.
    if (*last || IsRootName(packed)) return name->Insert(packed, 0);
    while (at < last) {
        // A part may reach up to the final zero byte but not beyond it, or its length would lead
        // past the string.
        if (at + 1 + *at > last) return kErrPastEnd;
        if (const MgErr err = name->Insert(at, name->Size())) return err;
        at += 1 + *at;
    }
    return at == last && name->Size() ? kErrNone : kErrPastEnd;
}

// Needs room for 256 bytes in packed. After an error packed is an empty string, which SavedName
// relies on when it falls back to the stored name.
MgErr QualifiedNameToPackedPStr(const QualifiedName& name, PStr packed) {
    packed[0] = 0;
    size_t size = 0;
    const bool plain = name.Size() == 1 && name[0] == kRootClass;
    for (int32_t i = 0; i < name.Size(); i++) size += name[i].size() + 1;
    // Each part costs its length plus one byte. The final zero adds one more, so 254 is the most
    // that still fits a length byte of 255.
    if (!size || size > 254) {
        DbgMsg(kDWarnInternal) << "Cannot build PStr Hack from QualifiedName";
        return kErrPastEnd;
    }
    // The root class is written without inner lengths and final zero; PackedPStrToQualifiedName
    // reads that form back as one plain name.
    if (plain) {
        CToPStr(kRootClass, packed);
        return kErrNone;
    }
    uint8_t* to = packed + 1;
    for (int32_t i = 0; i < name.Size(); i++) {
        *to++ = static_cast<uint8_t>(name[i].size());
        std::memcpy(to, name[i].data(), name[i].size());
        to += name[i].size();
    }
    *to = 0;
    packed[0] = static_cast<uint8_t>(size + 1);
    return kErrNone;
}

TD_ACCEPT_ID(TDUDClassInstOMIdImp, UDClassInstOMId)

ConstPStr TDUDClassInstOMIdImp::PackedName() const {
    return m_packed.empty() ? nullptr : reinterpret_cast<ConstPStr>(m_packed.data());
}

// Keeps the packed bytes even when they can't be parsed and an error is returned. Null clears both
// forms of the name and also returns an error. If memory runs out, the old name stays.
MgErr TDUDClassInstOMIdImp::SetPackedName(ConstPStr name) {
    ClearHash();
    try {
        m_packed = name ? std::string(reinterpret_cast<const char*>(name), size_t{name[0]} + 1) : std::string();
    } catch (const std::bad_alloc&) {
        return kErrNoMemory;
    }
    return PackedPStrToQualifiedName(name, &m_name);
}

void TDUDClassInstOMIdImp::SetClassFlags(uint16_t flags) {
    ClearHash();
    // Bits other than bit 0 are logged and dropped: 3 is stored as 1.
    if (flags & ~1) DbgMsg(kDWarnInternal) << "A flag was used that wasn't part of kALL_USED_FLAGS_MASK";
    m_classFlags = flags & 1;
}

void TDUDClassInstOMIdImp::SetContext(uint64_t context) {
    ClearHash();
    m_context = context;
}

TDOMIdImpPtr TDUDClassInstOMIdImp::Copy(bool) const {
    try {
        auto* copy = new TDUDClassInstOMIdImp(m_context);
        // The reference takes the object before the strings are copied, so it is not lost if one
        // of those copies throws.
        const TDOMIdImpPtr id(copy);
        copy->m_classFlags = m_classFlags;
        copy->m_packed = m_packed;
        copy->m_name = m_name;
        return id;
    } catch (const std::bad_alloc&) {
        return {};
    }
}

uint32_t TDUDClassInstOMIdImp::ComputeHash() const {
    const uint32_t name = PackedName() ? HashPStr(PackedName()) : 0;
    // Uses the same fields as IsEqual, so equal ids have equal hashes. Contexts that differ only
    // in their upper 32 bits share a hash, and IsEqual tells them apart.
    return TDOMIdImp::ComputeHash() + m_classFlags + static_cast<uint32_t>(m_context) + name;
}

bool TDUDClassInstOMIdImp::IsEqual(const TDOMIdImp& other) const {
    if (this == &other) return true;
    if (!other.IsUDClassInstOMId()) return false;
    const auto& theirs = static_cast<const TDUDClassInstOMIdImp&>(other);
    return m_classFlags == theirs.m_classFlags && m_context == theirs.m_context && m_packed == theirs.m_packed;
}

// The caller must pass an id of the same kind, as the cast is unchecked. Flags decide first, then
// an id without a name precedes one with a name, then the names decide. The context takes no part.
int32_t TDUDClassInstOMIdImp::CompareOrder(const TDOMIdImp& other) const {
    const auto& theirs = static_cast<const TDUDClassInstOMIdImp&>(other);
    if (const int32_t flags = int32_t{m_classFlags} - int32_t{theirs.m_classFlags}) return flags;
    const ConstPStr name = PackedName(), theirName = theirs.PackedName();
    if (!name != !theirName) return name ? 1 : -1;
    if (name)
        if (const int32_t order = PStrCmp(name, theirName)) return order;
    return m_name.Compare(theirs.m_name);
}

// The cheap answers come first; classes are looked up only if names or contexts differ. With equal
// names in different contexts, kElsewhere still requires that the class of this id is loaded.
uint32_t TDUDClassInstOMIdImp::OMIdCmp(const TDOMIdImp& other, uint32_t mode) const {
    constexpr uint32_t kSame = 0, kAncestor = 2, kElsewhere = 16, kUnrelated = 64;
    const auto& theirs = static_cast<const TDUDClassInstOMIdImp&>(other);
    const bool ancestors = (mode & 3) == 3, sameName = m_name == theirs.m_name;
    const bool sameContext =
        m_context == theirs.m_context || m_context == kAnyContext || theirs.m_context == kAnyContext;
    if (sameContext && sameName) return kSame;
    if (sameContext && !ancestors) return kUnrelated;
    UDClassPtr mine, found;
    if (Find(IUDClassMgr::kLoaded, &mine)) return kUnrelated;
    if (sameName) return kElsewhere;
    // If one of two matching contexts is kAnyContext, the lookup uses the other: 5 and kAnyContext
    // give 5. For contexts that don't match, their name is looked up in the context of this id.
    const uint64_t context = sameContext && theirs.m_context != kAnyContext ? theirs.m_context : m_context;
    if (!ancestors || FindUDClass(theirs.m_name, context, IUDClassMgr::kLoaded, &found)) return kUnrelated;
    if (sameContext && mine.IsSame(found)) return kSame;  // one of the types has a former name of the class
    if (sameContext) return mine->IsAncestorOf(*found) ? kAncestor : kUnrelated;
    return mine.IsSame(found) || mine->IsAncestorOf(*found) ? kElsewhere : kUnrelated;
}

// Behind the kind: u16 flags | u32 0, in old versions | the packed name, padded to an even size

void TDUDClassInstOMIdImp::SavedName(PStr packed) const {
    packed[0] = 0;
    if (!PackedName()) return;
    UDClassPtr found;
    // The current name of a loaded class replaces the stored one if it differs and can be packed.
    // In all other cases the stored bytes are used.
    if (!Find(IUDClassMgr::kLoaded, &found) && !(found->Name() == m_name) &&
        !QualifiedNameToPackedPStr(found->Name(), packed))
        return;
    std::memcpy(packed, m_packed.data(), m_packed.size());
}

MgErr TDUDClassInstOMIdImp::FlatOMIdSize(size_t* size, TDDataWriter& writer) const {
    if (const MgErr err = TDOMIdImp::FlatOMIdSize(size, writer)) return err;
    uint8_t name[256];
    // Size and contents both come from SavedName, so the class must not be renamed or unloaded
    // between FlatOMIdSize and FlattenOMId.
    SavedName(name);
    *size += 2 + PaddedSize(name) + (writer.GetVersion() < kFirstWithoutReserved ? 4 : 0);
    return kErrNone;
}

MgErr TDUDClassInstOMIdImp::FlattenOMId(TDDataWriter& writer) const {
    if (const MgErr err = TDOMIdImp::FlattenOMId(writer)) return err;
    // Old versions still get the two bytes, but as zero.
    writer.WriteUInt16(writer.GetVersion() < kFirstWithFlags ? uint16_t{0} : m_classFlags);
    if (writer.GetVersion() < kFirstWithoutReserved) writer.WriteUInt32(0);
    uint8_t name[256];
    SavedName(name);
    writer.WritePStr(name, 2);
    return writer.Status();
}

MgErr TDUDClassInstOMIdImp::UnflattenOMId(TDDataReader& reader) {
    ClearHash();
    m_classFlags = reader.ReadUInt16() & 1;
    // The context is not part of the saved form; it is that of the reader.
    m_context = reader.GetContext();
    if (reader.GetVersion() < kFirstWithoutReserved) reader.ReadUInt32();
    uint8_t name[256];
    reader.ReadPStr(name, 2);
    // The buffer has no initial value, so it is looked at only after the reader reports success.
    if (const MgErr err = reader.Status()) return err;
    // An invalid name gives a type whose class is never found.
    const MgErr err = SetPackedName(name[0] ? name : nullptr);
    return err == kErrNoMemory ? err : MgErr{kErrNone};
}

void TDUDClassInstOMIdImp::Dump(const char* prefix) const {
    DbgMsg(kDPrintf) << prefix << "flags = " << DbgFmtNum("0x%04x", m_classFlags);
    DbgMsg(kDPrintf) << prefix << "class name = '" << m_name << "'";
    DbgMsg(kDPrintf) << prefix << "context = " << DbgFmtNum("0x%llx", m_context);
}

TDOMIdImpPtr MakeUDClassInstOMId(uint16_t flags, uint64_t context, ConstPStr packedName) {
    auto* id = new (std::nothrow) TDUDClassInstOMIdImp(context);
    // Takes the object at once, so that the early returns below release it.
    const TDOMIdImpPtr reference(id);
    if (!id) return {};
    id->SetClassFlags(flags);
    if (const MgErr err = id->SetPackedName(packedName)) {
        DbgMsg(kDWarnInternal) << "Failed to construct a TDUDClassInstOMIdImp.  Error " << err;
        return {};
    }
    // The root class belongs to no particular context, so 0 becomes the wildcard that OMIdCmp
    // matches with each context. The name can't be null here, since SetPackedName has refused
    // that.
    if (!context && IsRootName(packedName)) id->SetContext(TDUDClassInstOMIdImp::kAnyContext);
    // Comes last because the hash and equality depend on the fields set above.
    return id->MakeCanonical();
}

const QualifiedName& GetTDQualifiedName(const TDOMIdImpPtr& id) {
    const TDUDClassInstOMIdRef classId(id);
    return classId ? classId->ClassName() : QualifiedName::Empty();
}
