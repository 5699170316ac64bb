// Link information of old versions is refused: only files with code for this engine are read.
#include "linker/LinkSaveInfo.h"

#include <algorithm>
#include <string>

#include "BIMG/ConsolidationReader.h"
#include "linker/FileLocator.h"
#include "linker/LinkRef.h"
#include "mgcore/DebugStream.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "tdcore/QXData.h"
#include "tdcore/QualifiedName.h"

static constexpr uint32_t kOldestVersion = 0x10008000;

// The saved name may leave out names that it shares with the refer. levels: 0: it has left out none; 1: all of the
// refer's names; each further level is one name less.
static MgErr MakeNameAbsolute(uint32_t levels, const QualifiedName& refer, QualifiedName* name) {
    if (!levels) return kErrNone;
    const auto size = static_cast<uint32_t>(refer.Size());
    if (levels > size) {
        DbgMsg(kDWarnInternal) << "ConvertRelativeLinkRefNameToAbsolute: *relativeNameEncoding > "
                                  "referName.NumElts(), refer = "
                               << refer;
        levels = size;
    }
    return levels ? name->PrependNames(refer, static_cast<int32_t>(levels) - 1) : kErrNone;
}

PathRef MakePathAbsolute(const PathRef& path, const LinkObj& refer) {
    if (!path.IsOfRootKind(PathRef::kRelative) || !FIsAPath(refer.GetIdentity().GetPath())) return RealPath(path);
    PathRef joined(refer.GetIdentity().GetPath());
    joined.Append(path);
    return joined;
}

MgErr ReadGuid(QXDataReader& reader, QXGuidType* id) {
    char text[kGuidTextSize] = {};
    reader.ReadBytes(text, sizeof text - 1);
    const MgErr err = reader.Status();
    return err ? err : StringToQXGuid(text, id);
}

bool IsRedundant(const LinkObj& refer, const LinkIdentity& refee, uint32_t type) {
    if (!FindHeldLinkRef(refer, refee, type)) return false;
    DbgMsg(kDWarnInternal) << "Purging redundant " << DbgFmtQuadChar(type) << " reference from " << refer.GetIdentity()
                           << " to " << refee;
    return true;
}

// u32 number of names, each a length byte and the name | padding to 2 | flattened path | u32 levels. In the image of an
// application the number of an identity takes the place of all that.
MgErr LinkSaveInfo::Read(QXDataReader& reader, const LinkObj& refer, bool keepsBareName) {
    if (reader.GetVersion() < kOldestVersion) return kErrPastEnd;
    if (reader.GetKind() == QXConsolidationReader::kKind) {
        auto& image = static_cast<QXConsolidationReader&>(reader);
        if (image.IsConsolidated()) {
            refee = image.ReadIdentity();
            if (const MgErr err = reader.Status()) return err;
            return refee.IsNull() ? kErrPastEnd : kErrNone;
        }
    }
    return TryMgErr([&]() -> MgErr {
        QualifiedName name;
        AutoPath path;
        reader.Align(4);
        if (const MgErr err = name.Unflatten(reader)) return err;
        reader.Align(2);
        reader.ReadPath(path.Var());
        const uint32_t levels = reader.ReadUInt32();
        if (const MgErr err = reader.Status()) return err;
        const LinkIdentity& from = refer.GetIdentity();
        if (const MgErr err = MakeNameAbsolute(levels, from.GetQualifiedName(), &name)) return err;
        const PathRef saved(path);
        const AutoPath absolute(keepsBareName && saved.Depth() == 1 ? saved : MakePathAbsolute(saved, refer));
        refee = LinkIdentity::Intern(name, from.GetContext(), path ? absolute.Get() : nullptr);
        return refee.IsNull() ? kErrNoMemory : kErrNone;
    });
}

// From 14.0 on it begins with u8: the state of the refee's scope in 2 bits, and 6 bits of its library's version; or
// 0xFF. After 0xFF, and in older versions, follow u32 state | 4 u16 version | 12 bytes stamp. This engine finds out all
// that from the refee.
static void SkipRefeeInfo(QXDataReader& reader) {
    if (!VersionShouldMutateToCurrent(reader.GetVersion(), 0x14006113) && reader.ReadUInt8() != 0xFF) return;
    reader.ReadBytes(nullptr, 24);
}

MgErr TypedLinkSaveInfo::Read(QXDataReader& reader, const LinkObj& refer) {
    if (const MgErr err = LinkSaveInfo::Read(reader, refer)) return err;
    type = reader.ReadTD();
    SkipRefeeInfo(reader);
    if (!VersionShouldMutateToCurrent(reader.GetVersion(), 0x12006116)) flags = reader.ReadUInt32();
    return reader.Status();
}

// i32 count, then as many numbers; none for a negative count.
static MgErr ReadOffsets(QXDataReader& reader, std::vector<int32_t>* offsets) {
    return TryMgErr([&]() -> MgErr {
        const int32_t count = reader.ReadInt32();
        if (const MgErr err = reader.Status()) return err;
        if (count <= 0) return kErrNone;
        if (static_cast<size_t>(count) > reader.BytesLeft() / 4) return kErrPastEnd;
        offsets->resize(static_cast<size_t>(count));
        for (int32_t& offset : *offsets) offset = reader.ReadInt32();
        return reader.Status();
    });
}

MgErr OffsetLinkSaveInfo::Read(QXDataReader& reader, const LinkObj& refer) {
    const MgErr err = TypedLinkSaveInfo::Read(reader, refer);
    return err ? err : ReadOffsets(reader, &offsets);
}

MgErr DSToDSLinkSaveInfo::Read(QXDataReader& reader, const LinkObj& refer) {
    const MgErr err = OffsetLinkSaveInfo::Read(reader, refer);
    return err ? err : ReadOffsets(reader, &cloneOffsets);
}

MgErr DSToCINLinkSaveInfo::Read(QXDataReader& reader, const LinkObj& refer) {
    if (const MgErr err = OffsetLinkSaveInfo::Read(reader, refer)) return err;
    reader.ReadBool();
    return reader.Status();
}

MgErr VIToVILinkSaveInfo::Read(QXDataReader& reader, const LinkObj& refer, uint32_t refType) {
    if (const MgErr err = TypedLinkSaveInfo::Read(reader, refer)) return err;
    if (refType != FourCC("VIVI")) return kErrNone;
    isInlined = reader.ReadBool();
    QXGuidType signature;  // the signature of the inlined code
    return isInlined ? ReadGuid(reader, &signature) : reader.Status();
}

MgErr StaticLinkSaveInfo::Read(QXDataReader& reader, const LinkObj& refer) {
    if (const MgErr err = TypedLinkSaveInfo::Read(reader, refer)) return err;
    staticFlags = reader.ReadUInt32();
    return reader.Status();
}

MgErr ExtFuncLinkSaveInfo::Read(QXDataReader& reader, const LinkObj& refer) {
    if (const MgErr err = LinkSaveInfo::Read(reader, refer, true)) return err;
    if (const MgErr err = ReadOffsets(reader, &offsets)) return err;
    return TryMgErr([&]() -> MgErr {
        reader.ReadPStrString(function, 2);
        hasMarks = reader.ReadUInt8() != 0;
        isD = reader.ReadUInt8() != 0;
        if (reader.GetVersion() > 0x11006018) reader.ReadBool();
        return reader.Status();
    });
}
