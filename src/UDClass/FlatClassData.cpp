#include "UDClass/FlatClassData.h"

#include <algorithm>

#include "UDClass/MutationHistory.h"
#include "UDClass/OMUDClassMgr.h"
#include "UDClass/UDClassInst.h"
#include "mgcore/DataBuffers.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDUDClassInst.h"
#include "tdcore/TDUtilityCompare.h"

namespace {

constexpr MgErr kErrInconsistent = 42, kErrOtherClass = 1400, kErrNewer = 1401, kErrOlder = 1402, kErrCorrupt = 1403,
                kErrTooLarge = 1726, kErrCancelled = 43;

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

namespace {

class InstReader {
public:
    InstReader(QXDataReader& reader, OMUDClass& expected)
        : m_reader(reader), m_expected(expected), m_inText(reader.GetFlags() & QXDataReader::kUnflattenFromString) {}

    MgErr Read(UDClassInst** value) {
        if (value) SetToClassDefault(value, m_expected);
        const uint32_t levels = m_reader.ReadUInt32();
        if (const MgErr err = m_reader.Status()) return err;
        if (!levels) return !value || m_expected.IsRoot() ? MgErr{kErrNone} : kErrOtherClass;
        std::string name;
        m_reader.ReadPStrString(name, 4);
        if (const MgErr err = m_reader.Status()) return err;
        if (name.empty() || levels > m_reader.BytesLeft() / 8) return kErrCorrupt;
        if (!value) return CopyLevels(levels, nullptr);
        if (const MgErr err = FindClass(name)) return err;
        if (m_class->IsPlaceholder()) return Keep(name, levels, value);
        if (m_class.Get() != &m_expected && !m_class->IsDescendantOf(m_expected)) return kErrOtherClass;
        const MgErr err = ReadLevels(levels, value);
        if (err && err != kErrCancelled && *value) SetToClassDefault(value, *m_class);
        return err;
    }

private:
    MgErr FindClass(const std::string& packed) {
        std::string text(1, char(packed.size()));
        text += packed;
        QualifiedName name;
        if (PackedPStrToQualifiedName(reinterpret_cast<ConstPStr>(text.data()), &name)) return kErrCorrupt;
        const auto how = m_inText ? IUDClassMgr::kLoaded : IUDClassMgr::kLoad;
        if (!m_class || !(m_class->Name() == name)) {
            const uint64_t context = m_reader.GetContext() ? m_reader.GetContext() : m_expected.Context();
            const MgErr err =
                OMUDClassMgr::Get()->FindUDClassByName(name, context == ~uint64_t{0} ? 0 : context, how, &m_class);
            if (err) return err == kErrNotFound ? kErrNotInstantiable : err;
        }
        return m_inText ? m_class->CheckInstantiable() : MgErr{kErrNone};
    }

    ClassVersion ReadVersion() {
        ClassVersion version;
        for (uint16_t* part : {&version.major, &version.minor, &version.fix, &version.build})
            *part = m_reader.ReadUInt16();
        return version;
    }

    // The size of a block; -1 for one that cannot be.
    int32_t ReadSize() {
        const int32_t size = m_reader.ReadInt32();
        return size < 0 || size_t(size) > m_reader.BytesLeft() ? -1 : size;
    }

    // Without a writer they are skipped.
    MgErr CopyLevels(uint32_t levels, QXDataWriter* writer) {
        for (uint32_t i = 0; i < levels; i++) {
            const ClassVersion version = ReadVersion();
            if (writer) WriteVersion(*writer, version);
            if (levels == 1 && version.IsNone()) return m_reader.Status();
        }
        std::string bytes;
        for (uint32_t i = 0; i < levels; i++) {
            const int32_t size = ReadSize();
            if (size < 0) return kErrCorrupt;
            bytes.resize(writer ? size_t(size) : 0);
            m_reader.ReadBytes(writer ? bytes.data() : nullptr, size_t(size));
            if (writer) writer->WriteInt32(size), writer->WriteBytes(bytes.data(), bytes.size());
            if (const MgErr err = m_reader.Status()) return err;
        }
        return kErrNone;
    }

    MgErr Keep(const std::string& name, uint32_t levels, UDClassInst** value) {
        LStrOutputBuf out(64);
        QXDataWriter writer(&out, m_reader.GetVersion(), GetSwappingEndianizer());
        writer.WriteUInt32(levels);
        writer.WritePStrString(name, 4);
        if (const MgErr err = CopyLevels(levels, &writer)) return err;
        if (const MgErr err = writer.Status()) return err;
        SetToClassDefault(value, *m_class);
        return SetPlaceholderFlatData(value, out.ReleaseHandle(true));
    }

    MgErr ReadLevels(uint32_t levels, UDClassInst** value) {
        const OMUDClass* at = m_class.Get();
        m_versions.clear();
        for (uint32_t i = 0; i < levels; i++) {
            const ClassVersion version = ReadVersion();
            if (const MgErr err = m_reader.Status()) return err;
            if (levels == 1 && version.IsNone()) {
                SetToClassDefault(value, *m_class);
                return kErrNone;
            }
            if (at->IsRoot()) return kErrCorrupt;
            m_versions.push_back(version);
            at = at->GetParentClass();
        }
        if (!at->IsRoot()) return kErrCorrupt;
        SetToClassDefault(value, *m_class);
        return ReadBlocks(*m_class, 0, value);
    }

    MgErr ReadBlocks(const OMUDClass& udClass, size_t level, UDClassInst** value) {
        if (udClass.IsRoot()) return kErrNone;
        if (const MgErr err = ReadBlocks(*udClass.GetParentClass(), level + 1, value)) return err;
        const ClassVersion version = m_versions[level];
        const int32_t size = ReadSize();
        if (const MgErr err = m_reader.Status()) return err;
        const bool isOld = !(version == udClass.Version());
        if (size < 0 || (size && udClass.LevelIndex() < 0 && !isOld)) return kErrCorrupt;
        if (!size) return kErrNone;
        if (udClass.LevelIndex() < 0) {  // it has no data any more
            m_reader.ReadBytes(nullptr, size_t(size));
            return m_reader.Status();
        }
        if (const MgErr err = SeparateFromDefaultDefault(value)) return err;
        const size_t before = m_reader.BytesLeft();
        MgErr err = kErrNone;
        void* const data = ValueAt((*value)->data, size_t(udClass.LevelOffset()));
        if (isOld) {
            const std::shared_ptr<const MutationHistory> history = udClass.GetHistory();
            err = history ? history->ReadOldData(m_reader, version, udClass.Version(), udClass.LevelTD(), data)
                          : (version < udClass.Version() ? kErrOlder : kErrNewer);
            if (err == kErrOlder || err == kErrNewer) return err;
        } else {
            udClass.LevelTD().ReadData(m_reader, data, 1, &err);
        }
        if (!err) err = m_reader.Status();
        if (err) return err == kErrCancelled ? err : kErrCorrupt;
        return before - m_reader.BytesLeft() == size_t(size) ? MgErr{kErrNone} : kErrCorrupt;
    }

    QXDataReader& m_reader;
    OMUDClass& m_expected;
    const bool m_inText;                   // that a program has: it names what is in memory
    OMUDClassRef m_class;                  // of the last value
    std::vector<ClassVersion> m_versions;  // of its levels, its own first
};

}  // namespace

MgErr UnflattenUDClassData(QXDataReader& reader, OMUDClass& expected, UDClassInst** values, size_t count) {
    InstReader each(reader, expected);
    for (size_t i = 0; i < count; i++) {
        const QXNestScope nested(reader);
        MgErr err = reader.Status();
        if (!err) err = each.Read(values ? &values[i] : nullptr);
        if (err) return err == kErrPastEnd ? kErrCorrupt : err;
    }
    return kErrNone;
}
