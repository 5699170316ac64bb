#include "UDClass/UDClassXML.h"

#include <algorithm>

#include "UDClass/OMUDClassMgr.h"
#include "UDClass/UDClassInst.h"
#include "data/XMLDataReader.h"
#include "data/XMLDataWriter.h"
#include "mgcore/StringUtils.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDUDClassInst.h"
#include "tdcore/TDUtilityCompare.h"

static constexpr MgErr kErrOtherClass = 1400, kErrCorrupt = 1403;

//     <Object> <Name>..</Name> <NumLevels>2</NumLevels> <Class>Shapes.qxlib:Circle.qxclass</Class>
//     <Version>1.0.0.3</Version> <Version>1.0.0.0</Version>           its own, then those of the classes above it
//     <Cluster>..</Cluster> <Cluster>..</Cluster> </Object>           the data: of the root-most class first
//
// A cluster without a name has the defaults of the class. Otherwise it is as in FlatClassData.h.

static uint32_t WriteVersion(XMLDataWriter* writer, const ClassVersion& version) {
    std::string text = "<Version>";
    for (const uint16_t part : {version.major, version.minor, version.fix}) text += std::to_string(part) + ".";
    return XMLWriteOrCountText(writer, (text + std::to_string(version.build) + "</Version>\n").c_str());
}

static uint32_t WriteLevels(XMLDataWriter* writer, const OMUDClass& udClass, const UDClassInst& inst) {
    if (udClass.IsRoot()) return 0;
    uint32_t length = WriteLevels(writer, *udClass.GetParentClass(), inst);
    const auto offset = size_t(udClass.LevelOffset());
    const void* const data = ValueAt(inst.data, offset);
    const void* const usual = ValueAt(const_cast<OMUDClass&>(udClass).DefaultInst()->data, offset);
    const bool isUsual =
        udClass.IsPlaceholder() || udClass.LevelIndex() < 0 || !CompareDataTDR(udClass.LevelTD(), data, usual, 0, 1);
    if (isUsual) return length + XMLWriteOrCountText(writer, "<Cluster>\n</Cluster>\n");
    const TDImpPtr named = udClass.LevelTD().WritableCluster();
    if (named) named.SetName(udClass.Identity().GetName().substr(0, 255));
    XMLDataWriter counter;
    return length + (writer ? writer : &counter)->WriteData(named.Canonical(), data, false);
}

uint32_t WriteUDClassDataXML(XMLDataWriter* writer, ConstPStr label, const void* data, uint32_t) {
    uint32_t length = XMLWriteOrCountText(writer, "<Object>\n<Name>") + XMLWriteOrCountPStr(writer, label) +
                      XMLWriteOrCountText(writer, "</Name>\n");
    if (data && writer && !OMUDClassMgr::Get()) writer->SetError(kErrNotSupported);
    const UDClassInst* const inst = data && OMUDClassMgr::Get() ? *static_cast<UDClassInst* const*>(data) : nullptr;
    if (inst) {
        const OMUDClass& udClass = ClassOf(*inst);
        const bool isDefault = IsDefaultDefault(inst);
        const uint32_t levels = isDefault ? uint32_t{!udClass.IsRoot()} : udClass.CountLevels();
        length += XMLWriteOrCountText(writer, ("<NumLevels>" + std::to_string(levels) + "</NumLevels>\n").c_str());
        if (levels) {
            uint8_t name[256];
            StdStringToPStr(udClass.Identity().GetDisplayString(), name);
            length += XMLWriteOrCountText(writer, "<Class>") + XMLWriteOrCountPStr(writer, name) +
                      XMLWriteOrCountText(writer, "</Class>\n");
        }
        for (const OMUDClass* at = &udClass; !isDefault && !at->IsRoot(); at = at->GetParentClass())
            length += WriteVersion(writer, at->Version());
        if (levels && isDefault) length += WriteVersion(writer, {});
        if (!isDefault) length += WriteLevels(writer, udClass, *inst);
    }
    return length + XMLWriteOrCountText(writer, "</Object>\n");
}

// The elements of a level are found by their names, whatever the version.
static MgErr ReadLevels(XMLDataReader& reader, const OMUDClass& udClass, UDClassInst** value) {
    if (udClass.IsRoot()) return kErrNone;
    if (const MgErr err = ReadLevels(reader, *udClass.GetParentClass(), value)) return err;
    if (const MgErr err = SeparateFromDefaultDefault(value)) return err;
    return reader.ReadClusterByName(udClass.LevelTD(), ValueAt((*value)->data, size_t(udClass.LevelOffset())), nullptr);
}

MgErr ReadUDClassDataXML(XMLDataReader& reader, const TDImpPtr& type, void* data) {
    const TDUDClassInstOMIdRef id(GetOMIdPtr(type));
    OMUDClassMgr* const manager = OMUDClassMgr::Get();
    auto** const value = static_cast<UDClassInst**>(data);
    OMUDClassRef expected, udClass;
    if (!manager || !id || !value) return kErrNotSupported;
    if (const MgErr err = manager->FindUDClassByName(id->ClassName(), id->GetContext(), IUDClassMgr::kLoad, &expected))
        return err;
    SetToClassDefault(value, *expected);
    const uint32_t levels = XMLReadNumLevelsElement(reader);
    if (reader.GetError()) return reader.GetError();
    if (!levels) return expected->IsRoot() ? MgErr{kErrNone} : kErrOtherClass;

    uint8_t text[256];
    XMLReadClassElement(reader, text);
    QualifiedName name;
    if (const MgErr err = reader.GetError() ? reader.GetError() : name.SetFromString(PStrToStdString(text))) return err;
    const uint64_t context = reader.GetContext() ? reader.GetContext() : id->GetContext();
    if (manager->FindUDClassByName(name, context == ~uint64_t{0} ? 0 : context, IUDClassMgr::kLoaded, &udClass))
        return kErrNotInstantiable;
    if (const MgErr err = udClass->CheckInstantiable()) return err;
    if (!udClass.IsSame(expected) && !udClass->IsDescendantOf(*expected)) return kErrOtherClass;
    const uint32_t known = udClass->CountLevels();
    bool isDefault = false;
    for (uint32_t i = 0; i < levels; i++) {
        uint16_t parts[4];
        if (const MgErr err = XMLReadVersionElement(reader, parts)) return err;
        isDefault = levels == 1 && ClassVersion{parts[0], parts[1], parts[2], parts[3]}.IsNone();
        if (i >= known) return kErrCorrupt;
    }
    SetToClassDefault(value, *udClass);
    if (isDefault) return kErrNone;
    const MgErr err = levels == known ? ReadLevels(reader, *udClass, value) : kErrCorrupt;
    if (err) SetToClassDefault(value, *udClass);
    return err;
}
