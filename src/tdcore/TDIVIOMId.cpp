/*
 * Extends a session id with an ordered list of sub-types, each a number paired with an id of its
 * own. Reading and adding build sub-types around ephemeral ids, while a canonical copy takes its
 * sub-types from a dictionary that shares them. Hash, equality, saved size and saving start with
 * the base class and then go through the list in order, so the same sub-types in another order
 * make a different id. Changes to the list clear the cached hash first.
 */
#include "tdcore/TDIVIOMId.h"

#include <string>

#include "mgcore/DebugStream.h"
#include "mgcore/MGSingleton.h"
#include "tdcore/ITDVisitor.h"
#include "tdcore/TD80ReadWrite.h"

// The saved body, behind that of sessions: i16 count | for each sub-type i16 number, and an id with its kind and body

namespace {

struct IVISubTypeDictionary final : Dictionary<TDIVISubTypeImpPtr, TDIVISubTypeImp> {
    IVISubTypeDictionary() : Dictionary("IVISubType") {}
};

// Makes a sub-type. Null for a null id, and when memory runs out.
TDIVISubTypeImpPtr NewSubType(int16_t subType, const TDOMIdImpPtr& id) {
    return TDIVISubTypeImpPtr(id ? new (std::nothrow) TDIVISubTypeImp(subType, id) : nullptr);
}

}  // namespace

// The number is sign-extended and the sum wraps: number -1 with an id hash of 10 gives 9. The id
// must not be null, here and in the methods below.
uint32_t TDIVISubTypeImp::ComputeHash() const { return static_cast<uint32_t>(int32_t{m_subType}) + m_id->Hash(); }
bool TDIVISubTypeImp::IsEqual(const TDIVISubTypeImp& other) const {
    return m_subType == other.m_subType && m_id->IsEqual(*other.m_id);
}
int32_t TDIVISubTypeImp::CompareOrder(const TDIVISubTypeImp& other) const {
    // Both numbers are widened to int before the subtraction, so even 32767 - (-32768) = 65535
    // doesn't overflow.
    return m_subType != other.m_subType ? m_subType - other.m_subType : CompareOMIdOrder(m_id, other.m_id);
}
MgErr TDIVISubTypeImp::FlattenOMId(TDDataWriter& writer) const {
    writer.WriteInt16(m_subType);
    return m_id->FlattenOMId(writer);
}
void TDIVISubTypeImp::Dump(const char* prefix) const {
    DbgMsg(kDPrintf) << prefix << "IVI subtype = " << m_subType;
    m_id->Dump((std::string(prefix) + "\t").c_str());
}

TDOMIdImpPtr TDIVIOMIdImp::Copy(bool canonical) const {
    auto* copy = new (std::nothrow) TDIVIOMIdImp(Kind(), ClassName());
    const TDOMIdImpPtr id = WithHeldTD(copy, canonical);
    if (!id) return {};
    for (const TDIVISubTypeImpPtr& subType : m_subTypes) {
        // A canonical copy may only hold shared sub-types; any other copy gets new ones, with
        // ephemeral ids.
        copy->m_subTypes.push_back(canonical ? MakeCanonicalIVISubType(subType->SubType(), subType->OMId())
                                             : NewSubType(subType->SubType(), subType->OMId()->MakeEphemeral()));
        // A null entry would break the other methods, which use entries without a test, so the
        // whole copy is given up.
        if (!copy->m_subTypes.back()) return {};
    }
    return id;
}

uint32_t TDIVIOMIdImp::ComputeHash() const {
    uint32_t hash = TDIOBaseOMIdImp::ComputeHash();
    // Rotating by the position makes the order count. From a base of 0, sub-type hashes 1 and 2
    // give 2 and then 16; in reverse order they give 4 and then 20.
    for (uint32_t i = 0; i < SubTypeCount(); i++) hash = RotateLeft32(hash + m_subTypes[i]->ComputeHash(), i + 1);
    return hash;
}

MgErr TDIVIOMIdImp::FlatOMIdSize(size_t* size, TDDataWriter& writer) const {
    if (const MgErr err = TDIOBaseOMIdImp::FlatOMIdSize(size, writer)) return err;
    *size += 2;
    // The terms must match what FlattenOMId writes: 2 bytes for the count, then for each sub-type
    // 2 for its number plus its id. Two ids of 10 bytes add 26 in all.
    for (const TDIVISubTypeImpPtr& subType : m_subTypes) {
        size_t own = 0;
        if (const MgErr err = subType->OMId()->FlatOMIdSize(&own, writer)) return err;
        *size += 2 + own;
    }
    return kErrNone;
}

bool TDIVIOMIdImp::IsEqual(const TDOMIdImp& other) const {
    if (this == &other) return true;
    if (!TDIOBaseOMIdImp::IsEqual(other)) return false;
    const auto& theirs = static_cast<const TDIVIOMIdImp&>(other).m_subTypes;
    if (m_subTypes.size() != theirs.size()) return false;
    // The pointer test spares the deep comparison when both lists hold the same shared sub-type.
    for (size_t i = 0; i < theirs.size(); i++)
        if (!m_subTypes[i].IsSame(theirs[i]) && !m_subTypes[i]->IsEqual(*theirs[i])) return false;
    return true;
}

TD_ACCEPT_ID(TDIVIOMIdImp, IVIOMId)

MgErr TDIVIOMIdImp::FlattenReferencedTypes(TDDataWriter& writer) const {
    if (const MgErr err = TDIOBaseOMIdImp::FlattenReferencedTypes(writer)) return err;
    for (const TDIVISubTypeImpPtr& subType : m_subTypes)
        if (const MgErr err = subType->OMId()->FlattenReferencedTypes(writer)) return err;
    return kErrNone;
}

MgErr TDIVIOMIdImp::FlattenOMId(TDDataWriter& writer) const {
    if (const MgErr err = TDIOBaseOMIdImp::FlattenOMId(writer)) return err;
    // The cast loses nothing, since AddSubType refuses to go beyond INT16_MAX entries.
    writer.WriteInt16(static_cast<int16_t>(SubTypeCount()));
    for (const TDIVISubTypeImpPtr& subType : m_subTypes)
        if (const MgErr err = subType->FlattenOMId(writer)) return err;
    return writer.Status();
}

MgErr TDIVIOMIdImp::UnflattenOMId(TDDataReader& reader) {
    // Without this, reading into a used id would append to its old sub-types.
    ClearSubTypes();
    if (const MgErr err = TDIOBaseOMIdImp::UnflattenOMId(reader)) return err;
    // A count of zero or below reads no sub-types. After an error in the loop, those already added
    // stay in the list.
    for (int16_t left = reader.ReadInt16(); left > 0; left--) {
        const int16_t subType = reader.ReadInt16();
        const TDOMIdImpPtr id = ConstructEltOMId(reader);
        if (!id) return kErrNoMemory;
        if (const MgErr err = AddSubType(subType, id)) return err;
    }
    return reader.Status();
}

int32_t TDIVIOMIdImp::CompareOrder(const TDOMIdImp& other) const {
    const auto& theirs = static_cast<const TDIVIOMIdImp&>(other).m_subTypes;
    // The shorter list comes first, whatever it contains: a single sub-type 9 precedes the pair 1,
    // 2.
    if (m_subTypes.size() != theirs.size()) return m_subTypes.size() < theirs.size() ? -1 : 1;
    for (size_t i = 0; i < theirs.size(); i++)
        if (const int32_t order = m_subTypes[i]->CompareOrder(*theirs[i])) return order;
    return 0;
}

uint32_t TDIVIOMIdImp::OMIdCmp(const TDOMIdImp& other, uint32_t mode) const {
    const auto& session = static_cast<const TDIVIOMIdImp&>(other);
    if (!SameClassName(session)) return kTDValueDecides;
    // Tags are ignored only when bit 4 is set and bit 1 is clear: modes 4 and 6 answer 0, modes 0
    // and 5 compare them. The sub-types play no part.
    return (mode & 5) == 4 ? 0 : CompareTags(session);
}

void TDIVIOMIdImp::Dump(const char* prefix) const {
    const std::string inner = std::string(prefix) + "\t";
    DbgMsg(kDPrintf) << prefix << "number of elements = " << SubTypeCount();
    for (uint32_t i = 0; i < SubTypeCount(); i++) {
        DbgMsg(kDPrintf) << prefix << "\telement " << i << " = {";
        m_subTypes[i]->Dump(inner.c_str());
        DbgMsg(kDPrintf) << prefix << "\t\t}";
    }
    TDIOBaseOMIdImp::Dump(prefix);
}

const TDIVISubTypeImpPtr& TDIVIOMIdImp::SubTypeAt(uint32_t index) const {
    // The result is a reference, so the null answer needs an object that outlives the call. A
    // reference to an entry holds only until the list changes.
    static const TDIVISubTypeImpPtr none;
    return index < SubTypeCount() ? m_subTypes[index] : none;
}

MgErr TDIVIOMIdImp::AddSubType(int16_t subType, const TDOMIdImpPtr& id) {
    ClearHash();
    if (!id) return kErrBadArg;
    if (SubTypeCount() == INT16_MAX) return kErrGeneric;  // the limit of the saved count
    const TDIVISubTypeImpPtr copy = NewSubType(subType, id->MakeEphemeral());
    if (!copy) return kErrNoMemory;
    try {
        // If the list can't grow, it stays as it was and the new sub-type is released; callers get
        // an error code instead of an exception.
        m_subTypes.push_back(copy);
        return kErrNone;
    } catch (const std::bad_alloc&) {
        return kErrNoMemory;
    }
}

void TDIVIOMIdImp::ClearSubTypes() {
    ClearHash();
    m_subTypes.clear();
}

ITDDictionary& GetIVISubTypeDictionary() { return MGSingleton<IVISubTypeDictionary>(); }

void RegisterIVIOMIdFactory() {
    // Registration passes the address, so the factory must outlive this call.
    static TDOMIdFactoryOf<TDIVIOMIdImp> factory;
    RegisterOMIdFactory(kRefnumIVI, &factory);
}

TDOMIdImpPtr MakeCanonicalIVIOMId(const char* className) {
    const TDOMIdImpPtr id(new (std::nothrow) TDIVIOMIdImp(kRefnumIVI, className ? className : "IVI"));
    return id ? id->MakeCanonical() : id;
}

TDIVISubTypeImpPtr MakeCanonicalIVISubType(int16_t subType, const TDOMIdImpPtr& id) {
    // The id is made canonical before the insertion, so that a shared sub-type doesn't hold the
    // caller's private id. A null id gives null, and nothing is inserted.
    TDIVISubTypeImpPtr shared = NewSubType(subType, id ? id->MakeCanonical() : id);
    if (shared) MGSingleton<IVISubTypeDictionary>().Insert(shared);
    return shared;
}

TDIVISubTypeImpPtr IVISubTypeAt(const TDOMIdImpPtr& id, uint32_t index) {
    const TDOMIdRead<TDIVIOMIdImp> sessions(id);
    const TDIVISubTypeImpPtr found = sessions ? sessions->SubTypeAt(index) : TDIVISubTypeImpPtr();
    // Reached with null for an id of another kind as well as for an index past the end. The
    // substitute comes from the dictionary, too, and can itself be null when memory runs out.
    return found ? found : MakeCanonicalIVISubType(0, MakeCanonicalBasicOMId(kRefnumGeneric));
}
