#include "UDClass/FlatClassData.h"

#include "UDClass/OMUDClassMgr.h"
#include "UDClass/ReadClassData.h"
#include "UDClass/UDClassInst.h"
#include "mgcore/DebugStream.h"
#include "mgcore/StringUtils.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDUDClassInst.h"
#include "tdcore/TDUtilityCompare.h"

namespace {

constexpr MgErr kErrInconsistent = 42, kErrCorrupt = 1403, kErrTooLarge = 1726;

// The level's data, or null where they are those of the class.
const void* ChangedLevel(const OMUDClass& udClass, const UDClassInst& inst) {
    if (udClass.LevelIndex() < 0 || IsDefaultDefault(&inst) || !udClass.LevelTD().IsValid()) return nullptr;
    const auto offset = size_t(udClass.LevelOffset());
    const void *mine = ValueAt(inst.data, offset),
               *usual = ValueAt(const_cast<OMUDClass&>(udClass).DefaultInst()->data, offset);
    return CompareDataTDR(udClass.LevelTD(), mine, usual, 0, 1) ? mine : nullptr;
}

void WriteVersion(QXDataWriter& writer, const ClassVersion& version) {
    for (const uint16_t part : {version.major, version.minor, version.fix, version.build}) writer.WriteUInt16(part);
}

MgErr WriteBlocks(QXDataWriter& writer, const OMUDClass& udClass, const UDClassInst& inst) {
    if (udClass.IsRoot()) return kErrNone;
    if (const MgErr err = WriteBlocks(writer, *udClass.GetParentClass(), inst)) return err;
    const void* const level = ChangedLevel(udClass, inst);
    const size_t size = level ? udClass.LevelTD().FlatDataSize(writer, level) : 0;
    if (size > 0x7FFFFFFF) return kErrTooLarge;
    writer.WriteInt32(int32_t(size));
    MgErr err = writer.Status();
    if (size) udClass.LevelTD().WriteData(writer, level, 1, &err);
    return err ? err : writer.Status();
}

OMUDClassRef ClassToWrite(const UDClassInst* inst, const TDImpPtr& type) {
    if (inst) return OMUDClassRef(&ClassOf(*inst));
    const TDUDClassInstOMIdRef id(GetOMIdPtr(type));
    OMUDClassRef found;
    if (id) OMUDClassMgr::Get()->FindUDClassByName(id->ClassName(), id->GetContext(), IUDClassMgr::kLoaded, &found);
    return found;
}

}  // namespace

MgErr FlattenUDClassData(QXDataWriter& writer, const UDClassInst* inst, const TDImpPtr& type) {
    const OMUDClassRef udClass = ClassToWrite(inst, type);
    if (!udClass) {
        DbgMsg(kDWarn) << "Cannot flatten data... user defined class is not loaded.";
        return kErrInconsistent;
    }
    if (const LStrHandle kept = inst ? GetPlaceholderFlatData(*inst) : nullptr) {
        writer.WriteBytes((*kept)->str, size_t((*kept)->cnt));
        return writer.Status();
    }
    const bool isDefault = IsDefaultDefault(inst);
    const uint32_t levels = isDefault ? uint32_t{!udClass->IsRoot()} : udClass->CountLevels();
    writer.WriteUInt32(levels);
    if (!levels) return writer.Status();
    uint8_t name[256];
    if (const MgErr err = QualifiedNameToPackedPStr(udClass->Name(), name)) return err;
    writer.WritePStr(name, 4);
    if (isDefault) {
        WriteVersion(writer, {});
        return writer.Status();
    }
    if (levels == 1 && udClass->Version().IsNone()) return kErrPastEnd;  // it would be read as the default
    for (const OMUDClass* at = udClass.Get(); !at->IsRoot(); at = at->GetParentClass())
        WriteVersion(writer, at->Version());
    return WriteBlocks(writer, *udClass, *inst);
}

size_t FlatUDClassSize(QXDataWriter& writer, const UDClassInst* inst, const TDImpPtr& type) {
    if (const LStrHandle kept = inst ? GetPlaceholderFlatData(*inst) : nullptr) return size_t((*kept)->cnt);
    const OMUDClassRef udClass = ClassToWrite(inst, type);
    uint8_t name[256];
    if (!udClass || udClass->IsRoot() || QualifiedNameToPackedPStr(udClass->Name(), name)) return 4;
    size_t size = 4 + ((size_t{name[0]} + 4) & ~size_t{3});
    if (IsDefaultDefault(inst)) return size + 8;
    for (const OMUDClass* at = udClass.Get(); !at->IsRoot(); at = at->GetParentClass()) {
        const void* const level = ChangedLevel(*at, *inst);
        size += 12 + (level ? at->LevelTD().FlatDataSize(writer, level) : 0);
    }
    return size;
}

MgErr CopyFlatUDClassLevels(UDClassReader& reader, QXDataWriter* writer, uint32_t levels) {
    for (uint32_t i = 0; i < levels; i++) {
        const ClassVersion version = reader.ReadVersion();
        if (const MgErr err = reader.Status()) return err;
        if (writer) WriteVersion(*writer, version);
        if (levels == 1 && version.IsNone()) return writer ? writer->Status() : kErrNone;
    }
    std::string bytes;
    for (uint32_t i = 0; i < levels; i++) {
        const int32_t size = reader.ReadLevelSize();
        if (size < 0) return kErrCorrupt;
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

    uint32_t ReadNumLevels() override {
        const uint32_t levels = m_reader.ReadUInt32();
        if (levels > m_reader.BytesLeft() / 8 && !m_reader.Status()) m_reader.SetStatus(kErrCorrupt);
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
        return size < 0 || size_t(size) > m_reader.BytesLeft() ? -1 : size;
    }
    size_t ReadLevelData(const TDImpPtr& type, void* data) override {
        const size_t before = m_reader.BytesLeft();
        MgErr err = kErrNone;
        type.ReadData(m_reader, data, 1, &err);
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
