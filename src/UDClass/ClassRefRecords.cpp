#include "UDClass/ClassRefRecords.h"

#include "linker/LinkObj.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "tdcore/QXData.h"
#include "tdcore/QualifiedName.h"

static LinkIdentity ReadRecordIdentity(QXDataReader& reader, const LinkObj& refer) {
    QualifiedName name;
    AutoPath path;
    if (const MgErr err = name.Unflatten(reader)) reader.SetStatus(err);
    reader.ReadPath(path.Var());
    return reader.Status() ? LinkIdentity() : LinkIdentity::Intern(name, refer.GetIdentity().GetContext(), path.Get());
}
// Refuses a count that is larger than the data can hold.
static uint32_t ReadCount(QXDataReader& reader, size_t leastSize) {
    const uint32_t count = reader.ReadUInt32();
    return reader.CheckCount(count, leastSize) ? count : 0;
}

// The beginning of every reference, which names the item and the path of the class | padding to 4 | 4 u16 version |
// bool: the refer is a member | bool: it may use the item | u8 mode | i32 size, and a type | u32 relations: an identity
// and a bool each | bool | u32 classes: an identity and u32 parents, an identity each
MgErr UDClassVIAPISaveInfo::Read(QXDataReader& reader, const LinkObj& refer) {
    if (const MgErr err = LinkSaveInfo::Read(reader, refer)) return err;
    return TryMgErr([&]() -> MgErr {
        reader.Align(4);
        for (uint16_t* part : {&version.major, &version.minor, &version.fix, &version.build})
            *part = reader.ReadUInt16();
        reader.ReadBytes(nullptr, 2);  // skipped: the linker asks the class for these two
        mode = static_cast<Mode>(reader.ReadUInt8());
        const int32_t size = reader.ReadInt32();
        if (const MgErr err = reader.Status()) return err;
        if (size < 0 || size_t(size) > reader.BytesLeft()) return kErrBadFlattened;
        std::string bytes(size_t(size), '\0');
        reader.ReadBytes(bytes.data(), bytes.size());
        if (!bytes.empty()) {
            MemInputBuf in(bytes.data(), bytes.size());
            QXDataReader own(&in, reader.GetVersion(), refer.GetIdentity().GetContext(), GetSwappingEndianizer());
            type = own.ReadTD();
        }
        if (!VersionShouldMutateToCurrent(reader.GetVersion(), 0x16002019)) {
            for (uint32_t left = ReadCount(reader, 5); left && !reader.Status(); left--) {
                const LinkIdentity udClass = ReadRecordIdentity(reader, refer);
                relations.push_back({udClass, reader.ReadBool() != 0});
            }
            isChain = reader.ReadBool();
        }
        if (!VersionShouldMutateToCurrent(reader.GetVersion(), 0x20002092))
            for (uint32_t left = ReadCount(reader, 8); left && !reader.Status(); left--) {
                AncestryAssumptions::Parents& entry = hierarchy.emplace_back();
                entry.udClass = ReadRecordIdentity(reader, refer);
                for (uint32_t parents = ReadCount(reader, 4); parents && !reader.Status(); parents--)
                    entry.parents.push_back(ReadRecordIdentity(reader, refer));
            }
        return reader.Status();
    });
}

// The record above | padding to 4 | i32 count | i32 each
MgErr UDClassHeapAPISaveInfo::Read(QXDataReader& reader, const LinkObj& refer) {
    if (const MgErr err = UDClassVIAPISaveInfo::Read(reader, refer)) return err;
    return TryMgErr([&]() -> MgErr {
        reader.Align(4);
        const int32_t count = reader.ReadInt32();
        if (count < 0 || !reader.CheckCount(size_t(count), 4)) return kErrPastEnd;
        objects.resize(size_t(count));
        for (int32_t& uid : objects) uid = reader.ReadInt32();
        return reader.Status();
    });
}
