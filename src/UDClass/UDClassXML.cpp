/*
 * Writes an instance of a class as an Object element, reads such an element into an instance, and
 * finds the nearest class that two class types share. The writing functions add up lengths with or
 * without a writer, so counting and writing take the same path. Reading looks up the class that
 * the type names, then lets UnflattenUDClassData fetch the pieces through UDClassReader_XML, a
 * thin layer over the XMLDataReader. Both directions need the class manager.
 */
#include "UDClass/UDClassXML.h"

#include "UDClass/OMUDClassMgr.h"
#include "UDClass/ReadClassData.h"
#include "UDClass/UDClassInst.h"
#include "data/XMLDataReader.h"
#include "data/XMLDataWriter.h"
#include "mgcore/StringUtils.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDUDClassInst.h"
#include "tdcore/TDUtilityCompare.h"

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

// Calls itself for the parent before it writes its own cluster, which puts the root-most class
// first; the root class ends the recursion and adds nothing.
static uint32_t WriteLevels(XMLDataWriter* writer, const OMUDClass& udClass, const UDClassInst& inst) {
    if (udClass.IsRoot()) return 0;
    uint32_t length = WriteLevels(writer, *udClass.GetParentClass(), inst);
    const auto offset = size_t(udClass.LevelOffset());
    const void* const data = ValueAt(inst.data, offset);
    const void* const usual = ValueAt(const_cast<OMUDClass&>(udClass).DefaultInst()->data, offset);
    // CompareDataTDR answers zero for equal data, hence the negation. A placeholder or a class
    // with a negative level index isn't compared and gets the empty cluster too.
    const bool isUsual =
        udClass.IsPlaceholder() || udClass.LevelIndex() < 0 || !CompareDataTDR(udClass.LevelTD(), data, usual, 0, 1);
    if (isUsual) return length + XMLWriteOrCountText(writer, "<Cluster>\n</Cluster>\n");
    const TDImpPtr named = udClass.LevelTD().WritableCluster();
    // The name marks the cluster as holding data, since a nameless one means defaults. It is cut
    // to 255 characters, the most that a length byte can hold.
    if (named) named.SetName(udClass.Identity().GetName().substr(0, 255));
    XMLDataWriter counter;
    return length + (writer ? writer : &counter)->WriteData(named.Canonical(), data, false);
}

uint32_t WriteUDClassDataXML(XMLDataWriter* writer, ConstPStr label, const void* data, uint32_t) {
    uint32_t length = XMLWriteOrCountText(writer, "<Object>\n<Name>") + XMLWriteOrCountPStr(writer, label) +
                      XMLWriteOrCountText(writer, "</Name>\n");
    // An instance can't be described without the class manager. The element is then written with
    // its name alone, and the writer keeps the error.
    if (data && writer && !OMUDClassMgr::Get()) writer->SetError(kErrNotSupported);
    const UDClassInst* const inst = data && OMUDClassMgr::Get() ? *static_cast<UDClassInst* const*>(data) : nullptr;
    if (inst) {
        const OMUDClass& udClass = ClassOf(*inst);
        const bool isDefault = IsDefaultDefault(inst);
        // A default instance of a class below the root counts as one level, whatever its depth,
        // and gets one empty version and no clusters. One of the root class has 0 levels, and so
        // neither class name nor version.
        const uint32_t levels = isDefault ? uint32_t{!udClass.IsRoot()} : udClass.CountLevels();
        length += XMLWriteOrCountText(writer, ("<NumLevels>" + std::to_string(levels) + "</NumLevels>\n").c_str());
        if (levels) {
            uint8_t name[256];
            StdStringToPStr(udClass.Identity().GetDisplayString(), name);
            length += XMLWriteOrCountText(writer, "<Class>") + XMLWriteOrCountPStr(writer, name) +
                      XMLWriteOrCountText(writer, "</Class>\n");
        }
        // Goes from the class upwards, the opposite of WriteLevels, so the first version belongs
        // to the last cluster.
        for (const OMUDClass* at = &udClass; !isDefault && !at->IsRoot(); at = at->GetParentClass())
            length += WriteVersion(writer, at->Version());
        if (levels && isDefault) length += WriteVersion(writer, {});
        if (!isDefault) length += WriteLevels(writer, udClass, *inst);
    }
    return length + XMLWriteOrCountText(writer, "</Object>\n");
}

namespace {

class UDClassReader_XML final : public UDClassReader {
public:
    explicit UDClassReader_XML(XMLDataReader& reader) : m_reader(reader) {}

    uint32_t ReadNumLevels() override { return XMLReadNumLevelsElement(m_reader); }
    void ReadClassNameText(std::string* text) override {
        uint8_t name[256] = {};
        XMLReadClassElement(m_reader, name);
        *text = PStrToStdString(name);
    }
    MgErr ReadQualifiedName(const std::string& text, QualifiedName* name) const override {
        return name->SetFromString(text);
    }
    ClassVersion ReadVersion() override {
        uint16_t parts[4] = {};
        XMLReadVersionElement(m_reader, parts);
        return {parts[0], parts[1], parts[2], parts[3]};
    }
    int32_t ReadLevelSize() override {
        const uint32_t length = m_reader.ElementLength();
        // A length beyond INT32_MAX doesn't fit the signed answer; -1 stands for it.
        return length > INT32_MAX ? -1 : int32_t(length);
    }
    // XML lists elements by name.
    size_t ReadLevelData(const TDImpPtr& type, void* data) override {
        // The answer is what the reader consumed: 500 left before and 420 after give 80.
        const size_t before = m_reader.Left();
        m_reader.ReadClusterByName(type, data, nullptr);
        return before - m_reader.Left();
    }
    void ReadBytes(void*, size_t count) override { m_reader.Skip(uint32_t(count)); }
    MgErr Status() const override { return m_reader.GetError(); }
    uint64_t Context() const override { return m_reader.GetContext(); }
    uint32_t FormatVersion() const override { return m_reader.GetVersion(); }
    bool ReadsForProgram() const override { return true; }
    bool RejectsPlaceholders() const override { return true; }

private:
    XMLDataReader& m_reader;
};

}  // namespace

// Fails for a type that isn't a class instance, so after success the id of the type can be used
// without another test, as ReadUDClassDataXML does.
static MgErr FindClass(const TDImpPtr& type, OMUDClassRef* found) {
    const TDUDClassInstOMIdRef id(GetOMIdPtr(type));
    if (!OMUDClassMgr::Get() || !id) return kErrNotSupported;
    return OMUDClassMgr::Get()->FindUDClassByName(id->ClassName(), id->GetContext(), IUDClassMgr::kLoad, found);
}

TDImpPtr CommonUDClassInstTD(const TDImpPtr& a, const TDImpPtr& b) {
    OMUDClassRef first, second;
    if (a.IsSame(b) || FindClass(a, &first) || FindClass(b, &second)) return a;
    const OMUDClass* common = &*first;
    // Climbs from the first class until it meets the second or a class above it. With Circle and
    // Square both below Shape, it goes from Circle to Shape and stops, as Square descends from
    // Shape.
    while (common != &*second && !second->IsDescendantOf(*common) && common->GetParentClass())
        common = common->GetParentClass();
    return common == &*first ? a : common->InstanceTD();
}

MgErr ReadUDClassDataXML(XMLDataReader& reader, const TDImpPtr& type, void* data) {
    OMUDClassRef expected;
    // Tests data first, so that no class is looked up when there is nowhere to put the value.
    if (const MgErr err = data ? FindClass(type, &expected) : MgErr{kErrNotSupported}) return err;
    UDClassReader_XML pieces(reader);
    const bool isPlain = !(TDUDClassInstOMIdRef(GetOMIdPtr(type))->ClassFlags() & 1);
    return UnflattenUDClassData(pieces, *expected, static_cast<UDClassInst**>(data), 1, isPlain);
}
