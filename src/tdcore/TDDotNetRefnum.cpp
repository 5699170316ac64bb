/*
 * Identifies a .NET refnum type by a class name and an application context, and copies, hashes,
 * compares and saves that identity. Names enter through SetType, which Copy and UnflattenOMId use
 * too, so a stored name has no assembly version. Code that changes the id clears its hash first.
 * FlatOMIdSize, FlattenOMId and UnflattenOMId have to agree byte for byte on two layouts, chosen
 * by the version of the data. The refnum type leaves comparison to its id and uses the id's
 * context to decide whether a copied reference survives.
 */
#include "tdcore/TDDotNetRefnum.h"

#include <algorithm>
#include <cstring>

#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "tdcore/ITDVisitor.h"
#include "tdcore/TD80ReadWrite.h"

TD_ACCEPT_ID(TDDotNetOMIdImp, DotNetOMId)
TD_ACCEPT(TDDotNetRefnumImp, DotNetRefnum)

void TDDotNetOMIdImp::SetContext(uint64_t context) {
    if (!context) {
        DbgMsg(kDWarnInternal) << "Cannot set a .NET OMId to a NULL Context";
        return;
    }
    // The context is part of the hash, so a hash computed earlier would no longer fit.
    ClearHash();
    m_context = context;
}

MgErr TDDotNetOMIdImp::SetType(const DNTypeName* type) {
    return TryMgErr([&] {
        std::unique_ptr<DNTypeName> copy;
        if (type) {
            // The copy is complete before anything changes: if memory runs out here, the old name
            // and hash stay. It also lets the argument point at the name this id holds now.
            copy = std::make_unique<DNTypeName>(*type);
            copy->ClearVersion();
        }
        ClearHash();
        m_type = std::move(copy);
    });
}
MgErr TDDotNetOMIdImp::SetType(const std::string& type, const std::string& assembly) {
    return TryMgErr([&] {
        DNTypeName name;
        const MgErr err = DNTypeName::Create(type, assembly, &name);
        // When the two texts don't make a name, the error goes back and the present type stays.
        return err ? err : SetType(&name);
    });
}

TDOMIdImpPtr TDDotNetOMIdImp::Copy(bool) const {
    auto* const copy = new (std::nothrow) TDDotNetOMIdImp(m_context);
    // The reference takes the new object before SetType runs, so a failure there frees it. The
    // flag for canonical copies is ignored, since a name and a context hold no types that would
    // need sharing.
    const TDOMIdImpPtr id(copy);
    return copy && !copy->SetType(Type()) ? id : TDOMIdImpPtr();
}

uint32_t TDDotNetOMIdImp::ComputeHash() const {
    // Only the low half of the context counts here. Ids whose contexts differ just in the upper
    // half get the same hash, and IsEqual tells them apart.
    return TDOMIdImp::ComputeHash() + static_cast<uint32_t>(m_context) + (m_type ? m_type->Hash() : 0);
}

bool TDDotNetOMIdImp::IsEqual(const TDOMIdImp& other) const {
    if (this == &other) return true;
    if (!other.IsDotNetOMId()) return false;
    const auto& theirs = static_cast<const TDDotNetOMIdImp&>(other);
    // The negations turn both pointers into truth values: one id with a class and one without are
    // unequal, and past this line both have a name or neither has.
    if (m_context != theirs.m_context || !m_type != !theirs.m_type) return false;
    return !m_type || m_type->Matches(*theirs.m_type, true);
}

int32_t TDDotNetOMIdImp::CompareOrder(const TDOMIdImp& other) const {
    // The cast is unchecked, so the other id must be a .NET one. Ids without a class come before
    // those with one, and the context plays no part in the order.
    const auto& theirs = static_cast<const TDDotNetOMIdImp&>(other);
    if (!m_type != !theirs.m_type) return m_type ? 1 : -1;
    return m_type ? m_type->Compare(*theirs.m_type) : 0;
}

uint32_t TDDotNetOMIdImp::OMIdCmp(const TDOMIdImp& other, uint32_t mode) const {
    // The context is compared before the class, so the same class in two contexts still gives 64.
    if (m_context != other.GetContext()) return kTDValueDecides;
    if (IsEqual(other)) return 0;
    // The mode is a set of bits: 3 contains the bit 2 and gives 16 for another class, while 1
    // lacks it and gives 64.
    return mode & 2 ? kTDConverts : kTDValueDecides;
}

void TDDotNetOMIdImp::Dump(const char* prefix) const {
    DbgMsg(kDPrintf) << prefix << "type name = '" << (m_type ? m_type->QualifiedName().c_str() : "") << "'";
    DbgMsg(kDPrintf) << prefix << "context = " << DbgFmtNum("0x%llx", m_context);
}

// Behind the kind: u32 whether a class is named | its qualified name, a long text. In old versions: u8 whether a class
// is named | u8 3 for both names, or 0 | the assembly's name | the class's, both short texts padded to 2.
static constexpr uint32_t kFirstWithQualifiedName = 0x08104009;
static constexpr uint32_t kNamePadding = 2;

static size_t PaddedSize(const std::string& name) {
    // A length byte and at most 255 characters, rounded up to an even size: 4 characters take (4 +
    // 2) & ~1 = 6 bytes, 5 also take 6, an empty name takes 2, and 300 characters are cut to 255
    // and take 256.
    return (std::min<size_t>(name.size(), 255) + kNamePadding) & ~size_t{1};
}

MgErr TDDotNetOMIdImp::FlatOMIdSize(size_t* size, TDDataWriter& writer) const {
    if (const MgErr err = TDOMIdImp::FlatOMIdSize(size, writer)) return err;
    // The new layout has 4 bytes for the flag and, with a class, 4 for the length and then the
    // text. The old one has two single bytes and the two padded names. A change in FlattenOMId has
    // to be repeated here.
    if (writer.GetVersion() >= kFirstWithQualifiedName)
        *size += 4 + (m_type ? 4 + m_type->QualifiedName().size() : 0);
    else
        *size += 2 + (m_type ? PaddedSize(m_type->Assembly().FullName()) + PaddedSize(m_type->TypeName()) : 0);
    return kErrNone;
}

MgErr TDDotNetOMIdImp::FlattenOMId(TDDataWriter& writer) const {
    if (const MgErr err = TDOMIdImp::FlattenOMId(writer)) return err;
    if (writer.GetVersion() >= kFirstWithQualifiedName) {
        writer.WriteUInt32(m_type ? 1 : 0);
        if (m_type) writer.WriteLStrString(m_type->QualifiedName());
        return writer.Status();
    }
    writer.WriteUInt8(m_type ? 1 : 0);
    // The bits announce the names that follow, 1 for the assembly and 2 for the class, and
    // UnflattenOMId tests them one by one.
    writer.WriteUInt8(m_type ? 3 : 0);
    if (m_type) {
        writer.WritePStrString(m_type->Assembly().FullName(), kNamePadding);
        writer.WritePStrString(m_type->TypeName(), kNamePadding);
    }
    return writer.Status();
}

MgErr TDDotNetOMIdImp::UnflattenOMId(TDDataReader& reader) {
    return TryMgErr([&]() -> MgErr {
        ClearHash();
        // The old class goes before anything is read, so an id whose data turns out bad stands for
        // any class, not for its former one.
        m_type.reset();
        DNTypeName type;
        if (reader.GetVersion() >= kFirstWithQualifiedName) {
            if (!(reader.ReadUInt32() & 1)) return reader.Status();
            std::string name;
            reader.ReadLStrString(name);
            // The status is checked before parsing, so a text cut short by the end of the data is
            // not taken for a name.
            if (const MgErr err = reader.Status()) return err;
            if (const MgErr err = DNTypeName::Parse(name, &type)) return err;
            return SetType(&type);
        }
        // The first byte is passed over, as the second one already tells which names are there.
        reader.ReadUInt8();
        const uint8_t parts = reader.ReadUInt8();
        std::string assembly, name;
        if (parts & 1) reader.ReadPStrString(assembly, kNamePadding);
        if (parts & 2) reader.ReadPStrString(name, kNamePadding);
        if (const MgErr err = reader.Status()) return err;
        // The assembly is saved first, but SetType takes the class first. An assembly without a
        // class is read and then dropped, which leaves an id for any class.
        return parts & 2 ? SetType(name, assembly) : MgErr{kErrNone};
    });
}

TDImpPtr TDDotNetRefnumImp::MakeNew() const {
    return TDImpPtr(new (std::nothrow) TDDotNetRefnumImp(OMId()));
}

MgErr TDDotNetRefnumImp::CopyData(const void* source, void* destination, uint32_t options, uint64_t context) const {
    // A context of 0 on either side counts as unknown, and the reference is then copied as usual.
    // Only two known and different contexts lead to the zeroed destination, and that still counts
    // as success.
    if (!GetContext() || !context || context == GetContext())
        return TDRefnumImp::CopyData(source, destination, options, context);
    std::memset(destination, 0, DataSize(nullptr));
    return kErrNone;
}

uint32_t TDDotNetRefnumImp::CmpOMId(const TDRefnumImp& other, uint32_t options) const {
    if (!OMId() || !other.OMId()) return kTDDifferent;
    // Each of the three options is enough to skip the comparison of ids, but a missing id has
    // already made the types different.
    if (options & (kCmpAsSaved | kCmpTypedefAloneIsFine | kCmpSkipIds) || OMId().IsSame(other.OMId())) return 0;
    return CompareOMIds(OMId(), other.OMId(), options & kCmpTellLosses ? 3 : 1);
}

void RegisterDotNetRefnumFactory() {
    // Types without a context get one later, with the program to which they belong.
    struct IdFactory final : TDOMIdFactory {
        TDOMIdImpPtr NewOMId(uint16_t, uint64_t context) override {
            return TDOMIdImpPtr(new (std::nothrow) TDDotNetOMIdImp(context));
        }
    };
    struct Factory final : TDRefnumFactory {
        TDImpPtr NewTD(const TDOMIdImpPtr& id, uint64_t context) override {
            // A given id is used as it is, and the context then has no effect; it only goes into
            // an id made here. If that id can't be allocated, the result is null.
            const TDOMIdImpPtr own = id ? id : TDOMIdImpPtr(new (std::nothrow) TDDotNetOMIdImp(context));
            return own ? TDImpPtr(new (std::nothrow) TDDotNetRefnumImp(own)) : TDImpPtr();
        }
    };
    // The registry is given addresses, so the factories are static and outlive this call.
    static IdFactory ids;
    static Factory types;
    RegisterOMIdFactory(kRefnumDotNet, &ids);
    RegisterRefnumFactory(kRefnumDotNet, &types);
}

DotNetData MayContainDotNetData(const TDImpPtr& type) {
    DotNetData answer = kNoDotNetData;
    type.Traverse(
        [&](const TDImpPtr& node) -> int32_t {
            if (node.IsDotNetRefnum()) answer = kHasDotNetData;
            // A variant can raise the answer from 0 to 1 but not lower a 2. A cluster with a
            // variant and then a .NET refnum goes from 1 to 2, and the nonzero result then ends
            // the walk.
            if (!answer && node.TypeCode() == kTCVariant) answer = kMaybeDotNetData;
            return answer == kHasDotNetData;
        },
        [](const TDImpPtr& node) { return !node.IsRefnum() && !node.IsFunction(); });
    return answer;
}
