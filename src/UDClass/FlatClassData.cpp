/*
 * Writes values of classes in their flat form, computes the size of that form, and supplies the
 * pieces of it to the code that reads values. A value goes out as the kept bytes of a placeholder,
 * as a bare zero, as a short mark for the default, or as a head followed by one block for each
 * level. FlatUDClassSize takes the same decisions as FlattenUDClassData, so a change to the format
 * has to be made in both. For reading, UDClassReader_Bin puts a binary stream behind the
 * UDClassReader interface.
 */
#include "UDClass/FlatClassData.h"

#include <cstring>

#include "UDClass/ClassTypes.h"
#include "UDClass/ReadClassData.h"
#include "UDClass/UDClassInst.h"
#include "mgcore/DataBuffers.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/StringUtils.h"
#include "qxrt/Errors.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDUDClassInst.h"
#include "tdcore/TDUtilityCompare.h"

const void* ChangedLevel(const OMUDClass& udClass, const UDClassInst& inst) {
    // The result is also null when there is nothing to compare: the class adds no data, the value
    // is the default itself, or the type of the level isn't valid.
    if (udClass.LevelIndex() < 0 || IsDefaultDefault(&inst) || !udClass.IsLevelValid()) return nullptr;
    const auto offset = size_t(udClass.LevelOffset());
    const void *mine = ValueAt(inst.data, offset),
               *usual = ValueAt(const_cast<OMUDClass&>(udClass).DefaultInst()->data, offset);
    return CompareDataTDR(udClass.LevelTD(), mine, usual, 0, 1) ? mine : nullptr;
}

namespace {

void WriteVersion(QXDataWriter& writer, const ClassVersion& version) {
    for (const uint16_t part : {version.major, version.minor, version.fix, version.build}) writer.WriteUInt16(part);
}

// Calls itself for the parent class before it writes its own block, which puts the root-most level
// first. The root ends the recursion and has no block.
MgErr WriteBlocks(QXDataWriter& writer, const OMUDClass& udClass, const UDClassInst& inst) {
    if (udClass.IsRoot()) return kErrNone;
    if (const MgErr err = WriteBlocks(writer, *udClass.GetParentClass(), inst)) return err;
    const void* const level = ChangedLevel(udClass, inst);
    // The size precedes the data, so it is computed beforehand and has to agree with what
    // WriteData then writes. A size of 0 tells the reader to take the defaults, and a size above
    // 0x7FFFFFFF doesn't fit the signed field.
    const size_t size = level ? udClass.LevelTD().FlatDataSize(writer, level) : 0;
    if (size > 0x7FFFFFFF) return kErrClassDataTooLarge;
    writer.WriteInt32(int32_t(size));
    MgErr err = writer.Status();
    if (size) udClass.LevelTD().WriteData(writer, level, 1, &err);
    return err ? err : writer.Status();
}

// Writes the part that all values of the class have in common, unless they are the default.
void WriteHead(QXDataWriter& writer, const OMUDClass& udClass, const std::string& packedName) {
    writer.WriteUInt32(udClass.CountLevels());
    writer.WritePStrString(packedName, 4);
    // Versions go from the class upwards, the blocks the other way. For a class B below A, the
    // order is: 2, the name of B, version of B, version of A, block of A, block of B.
    for (const OMUDClass* at = &udClass; !at->IsRoot(); at = at->GetParentClass()) WriteVersion(writer, at->Version());
}

// The class of the value, or of the type without a value. found keeps it alive if necessary.
const OMUDClass* ClassToWrite(const UDClassInst* inst, const TDImpPtr& type, OMUDClassRef* found) {
    if (inst) return &ClassOf(*inst);
    *found = FindClassOfType(type);
    return found->Get();
}

}  // namespace

MgErr FlattenUDClassData(QXDataWriter& writer, const UDClassInst* inst, const TDImpPtr& type) {
    OMUDClassRef found;
    const OMUDClass* const udClass = ClassToWrite(inst, type, &found);
    if (!udClass) {
        DbgMsg(kDWarn) << "Cannot flatten data... user defined class is not loaded.";
        return kErrGeneric;
    }
    if (const LStrHandle kept = inst ? GetPlaceholderFlatData(*inst) : nullptr) {
        // the byte order of unknown data can't be changed
        if (!writer.GetEndianizer()->IsSwapping()) return kErrNotInstantiable;
        writer.WriteBytes((*kept)->str, size_t((*kept)->cnt));
        return writer.Status();
    }
    if (udClass->IsRoot()) {
        // The level count alone makes up the whole value.
        writer.WriteUInt32(0);
    } else if (IsDefaultDefault(inst)) {
        writer.WriteUInt32(1);
        writer.WritePStrString(udClass->PackedName(), 4);
        // An empty version marks the default, and no blocks follow it.
        WriteVersion(writer, {});
    } else {
        if (udClass->FlatHead().empty()) return kErrPastEnd;  // otherwise it would be read as the default
        // MakeFlatHead uses the swapping endianizer, so the ready bytes suit only a writer that
        // swaps too. For other writers the same head is written anew in their byte order.
        if (writer.GetEndianizer()->IsSwapping())
            writer.WriteBytes(udClass->FlatHead().data(), udClass->FlatHead().size());
        else
            WriteHead(writer, *udClass, udClass->PackedName());
        return WriteBlocks(writer, *udClass, *inst);
    }
    return writer.Status();
}

std::string MakeFlatHead(const OMUDClass& udClass, const std::string& packedName) {
    // A single level without a version would give the same bytes as the mark for the default. The
    // empty result makes FlattenUDClassData refuse such a value.
    if (udClass.CountLevels() == 1 && udClass.Version().IsNone()) return {};
    HandleOutputBuf out(64);
    QXDataWriter writer(&out, kRunningVersion, GetSwappingEndianizer());
    WriteHead(writer, udClass, packedName);
    const AutoDSHandle<> bytes(out.ReleaseHandle(true));
    return bytes ? std::string(reinterpret_cast<const char*>(*bytes), size_t(DSGetHandleSize(bytes.Get())))
                 : std::string();
}

size_t FlatUDClassSize(QXDataWriter& writer, const UDClassInst* inst, const TDImpPtr& type) {
    if (const LStrHandle kept = inst ? GetPlaceholderFlatData(*inst) : nullptr) return size_t((*kept)->cnt);
    OMUDClassRef found;
    const OMUDClass* const udClass = ClassToWrite(inst, type, &found);
    // The level count takes 4 bytes. The same number is returned when the class isn't in memory,
    // although FlattenUDClassData then fails.
    if (!udClass || udClass->IsRoot()) return 4;
    // The name has a length byte in front and is padded to 4. A name of 5 characters takes 6
    // bytes, padded to (5 + 4) & ~3 = 8, so with the level count the sum is 12.
    size_t size = 4 + ((udClass->PackedName().size() + 4) & ~size_t{3});
    // The 8 bytes are the empty version, which makes 20 in the example. A null value has to leave
    // here as well, because the loop below dereferences inst.
    if (IsDefaultDefault(inst)) return size + 8;
    for (const OMUDClass* at = udClass; !at->IsRoot(); at = at->GetParentClass()) {
        const void* const level = ChangedLevel(*at, *inst);
        // Each level has 8 bytes of version and 4 of block size, even when its data are the
        // defaults.
        size += 12 + (level ? at->LevelTD().FlatDataSize(writer, level) : 0);
    }
    return size;
}

MgErr CopyFlatUDClassLevels(UDClassReader& reader, QXDataWriter* writer, uint32_t levels) {
    for (uint32_t i = 0; i < levels; i++) {
        const ClassVersion version = reader.ReadVersion();
        if (const MgErr err = reader.Status()) return err;
        if (writer) WriteVersion(*writer, version);
        // One level without a version is the default of a class, so there are no blocks to copy.
        if (levels == 1 && version.IsNone()) return writer ? writer->Status() : kErrNone;
    }
    std::string bytes;
    for (uint32_t i = 0; i < levels; i++) {
        const int32_t size = reader.ReadLevelSize();
        if (size < 0) return kErrDamagedClassData;
        // Without a writer the buffer stays empty, and the null pointer makes the reader pass over
        // the bytes.
        bytes.resize(writer ? size_t(size) : 0);
        reader.ReadBytes(writer ? bytes.data() : nullptr, size_t(size));
        if (const MgErr err = reader.Status()) return err;
        if (writer) writer->WriteInt32(size), writer->WriteBytes(bytes.data(), bytes.size());
    }
    return writer ? writer->Status() : kErrNone;
}

namespace {

class UDClassReader_Bin final : public UDClassReader {
public:
    explicit UDClassReader_Bin(QXDataReader& reader) : m_reader(reader) {}

    // Compares the coming bytes with the head and consumes them only when they are equal. After
    // false the reader stands where it was, so the head can still be read piece by piece.
    bool TakeFlatHead(const std::string& head) override {
        MgErr err = kErrNone;
        size_t got = 0;
        // An empty head must not count as found, since comparing no bytes would succeed.
        if (head.empty() || !m_reader.GetEndianizer()->IsSwapping() || m_reader.Status()) return false;
        const uint8_t* const next = m_reader.GetInputBuf()->GetBytes(head.size(), &err, &got, true);
        if (err || got < head.size() || std::memcmp(next, head.data(), head.size())) return false;
        m_reader.ReadBytes(nullptr, head.size());
        return true;
    }
    uint32_t ReadNumLevels() override {
        const uint32_t levels = m_reader.ReadUInt32();
        // Each level needs at least the 8 bytes of its version, so with 100 bytes left a count
        // above 12 must be damaged. The count is returned all the same; callers have to look at
        // Status before they use it.
        if (levels > m_reader.BytesLeft() / 8 && !m_reader.Status()) m_reader.SetStatus(kErrDamagedClassData);
        return levels;
    }
    void ReadClassNameText(std::string* text) override { m_reader.ReadPStrString(*text, 4); }
    MgErr ReadQualifiedName(const std::string& text, QualifiedName* name) const override {
        uint8_t packed[256];
        StdStringToPStr(text, packed);
        return PackedPStrToQualifiedName(packed, name);
    }
    ClassVersion ReadVersion() override {
        ClassVersion version;
        for (uint16_t* part : {&version.major, &version.minor, &version.fix, &version.build})
            *part = m_reader.ReadUInt16();
        return version;
    }
    int32_t ReadLevelSize() override {
        const int32_t size = m_reader.ReadInt32();
        // A negative size and one that goes beyond the remaining bytes both become -1, so callers
        // need a single check, and no buffer is made for a damaged size.
        return size < 0 || size_t(size) > m_reader.BytesLeft() ? -1 : size;
    }
    size_t ReadLevelData(const TDImpPtr& type, void* data) override {
        const size_t before = m_reader.BytesLeft();
        MgErr err = kErrNone;
        type.ReadData(m_reader, data, 1, &err);
        // Passes an error of the type on to the reader, where Status finds it, but keeps an
        // earlier one.
        if (err && !m_reader.Status()) m_reader.SetStatus(err);
        return before - m_reader.BytesLeft();
    }
    void ReadBytes(void* data, size_t count) override { m_reader.ReadBytes(data, count); }
    MgErr Status() const override { return m_reader.Status(); }
    uint64_t Context() const override { return m_reader.GetContext(); }
    uint32_t FormatVersion() const override { return m_reader.GetVersion(); }
    bool ReadsForProgram() const override { return m_reader.GetFlags() & QXDataReader::kUnflattenFromString; }
    bool RejectsPlaceholders() const override { return false; }

private:
    QXDataReader& m_reader;
};

}  // namespace

MgErr UnflattenUDClassData(QXDataReader& reader, OMUDClass& expected, UDClassInst** values, size_t count, bool store) {
    const QXNestScope nested(reader);
    UDClassReader_Bin pieces(reader);
    return UnflattenUDClassData(pieces, expected, values, count, store);
}
