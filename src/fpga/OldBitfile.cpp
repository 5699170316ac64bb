/*
 * Reads bitfiles saved as flattened binary data and rewrites them as version 30 XML.
 * FPGAReadPreVersion1Bitfile calls ReadOldBitfile, which unflattens an outer envelope, picks a
 * layout by its version number, unflattens the inner data with that layout's type and passes it to
 * ConvertOldBitfile. The converters look elements up by name through OldBitfileValue, which points
 * into the unflattened data, so that data has to outlive them. Problems are thrown and become an
 * error code only at the entry point.
 */
#include "fpga/OldBitfile.h"

#include <cstring>

#include "fpga/BitfileParser.h"
#include "fpga/BitfileRecords.h"
#include "libraries/ProjectXMLFormat.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/Endianizer.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathRef.h"
#include "mgcore/StringUtils.h"
#include "qxrt/Bitfiles.h"
#include "tdcore/QXData.h"
#include "tdcore/QxVariant.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDCluster.h"

OldBitfileValue OldBitfileValue::operator[](const char* element) const {
    const int32_t index = m_value.type.FindEltByName(element);
    // An element that the layout lacks gives an empty value instead of an error, and Elements and
    // Bytes turn that into empty results.
    if (index < 0 || !m_value.data) return OldBitfileValue({});
    const auto at = static_cast<uint32_t>(index);
    return OldBitfileValue({GetEltTDR(m_value.type, at), ValueAt(m_value.data, m_value.type.EltOffset(at))});
}
std::vector<OldBitfileValue> OldBitfileValue::Elements() const {
    std::vector<OldBitfileValue> all;
    const int64_t count = m_value.type.IsArray() && m_value.data ? m_value.ArrayElementCount() : 0;
    for (int32_t i = 0; i < count; i++) all.emplace_back(m_value.Element(i));
    return all;
}
std::string OldBitfileValue::Bytes() const {
    const UHandle handle = m_value.data ? m_value.GetHandle() : nullptr;
    if (!handle) return {};
    // The handle begins with a 32-bit byte count, so bytes after an embedded NUL are kept too.
    int32_t count;
    std::memcpy(&count, *handle, sizeof count);
    return {reinterpret_cast<const char*>(*handle) + sizeof count, static_cast<size_t>(count)};
}
std::string OldBitfileValue::Text() const {
    std::string text = Bytes();
    // Bytes that are not valid UTF-8 are taken to be in the system's encoding and converted.
    if (ValidateUTF8(text.data(), text.size()) == kInvalidUTF8) {
        std::wstring wide;
        SystemToWString(text, &wide);
        text = WStringToUTF8(wide);
    }
    // XML 1.0 allows no characters below the blank but tab, line feed and carriage return. The
    // test c >= 0 spares the bytes of multi-byte UTF-8 characters, which are negative where char
    // is signed: 0xC3 is -61.
    for (char& c : text)
        if (c >= 0 && c < ' ' && c != '\t' && c != '\n' && c != '\r') c = ' ';
    return text;
}
std::vector<uint32_t> OldBitfileValue::Numbers() const {
    std::vector<uint32_t> numbers;
    for (const OldBitfileValue& element : Elements()) numbers.push_back(element.Number());
    return numbers;
}
std::vector<std::string> OldBitfileValue::Texts() const {
    std::vector<std::string> texts;
    for (const OldBitfileValue& element : Elements()) texts.push_back(element.Text());
    return texts;
}

namespace {

// Makes a type record from 16-bit words; empty for damaged ones.
BitfileBytes FlattenOldType(const OldBitfileValue& words) {
    std::string record;
    for (const uint32_t word : words.Numbers()) {
        // High byte first, and only the low 16 bits count: the word 0x0053 adds 00 53.
        record += static_cast<char>(word >> 8);
        record += static_cast<char>(word);
    }
    AutoDSHandle<> typeString(DSNewHandle(sizeof(int32_t) + record.size()));
    if (!typeString) throw std::bad_alloc();
    // This count is in bytes, not in words.
    const auto count = static_cast<int32_t>(record.size());
    std::memcpy(*typeString.Get(), &count, sizeof count);
    std::memcpy(*typeString.Get() + sizeof count, record.data(), record.size());
    QxVariant* variant = nullptr;
    AutoDSHandle<LStrHandle> flat;
    // The order matters: flattening runs only if the conversion reported no error, and the handle
    // is looked at only after flattening did the same.
    const bool isSound = !TypeStringToQxVariant(typeString.Get(), &variant) &&
                         !QxVariantFlattenExp(variant, flat.Var(), GetRunningVersion()) && flat;
    // Deleted before the test so that the early return does not leak it; delete accepts null.
    delete variant;
    if (!isSound) return {};
    return {reinterpret_cast<const char*>((*flat.Get())->str), static_cast<size_t>((*flat.Get())->cnt)};
}
// Layouts up to k04 keep a type as an array of words that must be rebuilt; later ones hold the
// flattened bytes ready to use.
BitfileBytes ConvertType(BitfileLayout layout, const OldBitfileValue& control) {
    return layout <= BitfileLayout::k04 ? FlattenOldType(control["Type Descriptor (Full)"])
                                        : control["FlattenedType"].Bytes();
}
TypedefRef ConvertTypedef(const OldBitfileValue& definition) {
    TypedefRef made;
    made.hasTypedef = definition["Typedef"].IsTrue();
    const QXDataPtr value = definition["Path"].Value();
    // The data is null if the element is missing, so it is tested before a path is read from it.
    const PathRef path(value.data ? *static_cast<const Path*>(value.data) : nullptr);
    if (path.IsAPath()) made.path = path.ToString();
    return made;
}

SubControlInfo ConvertSubControl(BitfileLayout layout, const OldBitfileValue& control) {
    SubControlInfo made;
    made.name = control["Name"].Text();
    made.flattenedType = ConvertType(layout, control);
    const OldBitfileValue place = control["Cluster Information"];
    made.nameHierarchy = place["Name Hierarchy"].Texts();
    made.itemOrder = place["Item Order"].Numbers();
    made.typeDefinition = ConvertTypedef(control["Typedef"]);
    return made;
}
RegisterInfo ConvertControl(BitfileLayout layout, const OldBitfileValue& control) {
    RegisterInfo made;
    made.name = control["Name"].Text();
    made.hidden = control["Hidden"].IsTrue();
    made.indicator = control["Indicator"].IsTrue();
    made.flattenedType = ConvertType(layout, control);
    const OldBitfileValue grouping = control["Grouping"];
    made.grouped = grouping["Grouped"].IsTrue();
    made.groupNames = grouping["Member Names"].Texts();
    made.groupIds = grouping["Member IDs"].Numbers();
    made.offset = control["Address"].Number();
    made.sizeInBits = control["Size"].Number();
    made.registerClass = control["Class"].Number();
    made.internal = control["Internal"].IsTrue();
    made.typeDefinition = ConvertTypedef(control["Typedef"]);
    made.id = control["ID"].Number();
    made.bidirectional = control["Bidirectional"].IsTrue();
    made.synchronous = control["Synchronous"].IsTrue();
    made.mechanicalAction = static_cast<uint8_t>(control["Mechanical Action"].Number());
    // Each item is a cluster around an inner element with the same name as the array, hence the
    // second lookup.
    for (const OldBitfileValue& one : control["Sub Controls"].Elements())
        made.subControls.push_back(ConvertSubControl(layout, one["Sub Controls"]));
    return made;
}

// Adds a register that later bitfiles list. Compilers of the first three layouts knew its place without a list.
void AppendDiagramResetRegister(std::vector<RegisterInfo>* registers, const std::string& targetClass) {
    std::string model;  // the usual target
    CfgGetDefault(FourCC("NStr"), "FPGADefaultTargetModel", &model);
    RegisterInfo reset;
    reset.name = "DiagramReset";
    reset.internal = reset.bidirectional = true;
    reset.sizeInBits = 32;
    // An empty model is tested first, or an empty target class would match it. With a model M,
    // class M_Stock gets 258, class M gets 32766 and others 32764.
    reset.offset = model.empty()                             ? 32764
                   : SameName(targetClass, model + "_Stock") ? 258
                   : SameName(targetClass, model)            ? 32766
                                                             : 32764;
    registers->push_back(std::move(reset));
}

BitfileIcon ConvertIcon(const OldBitfileValue& image) {
    BitfileIcon made;
    made.imageType = static_cast<int32_t>(image["image type"].Number());
    made.imageDepth = static_cast<int32_t>(image["image depth"].Number());
    made.image = image["image"].Bytes();
    made.mask = image["mask"].Bytes();
    made.colors = image["colors"].Numbers();
    const OldBitfileValue corners = image["Rectangle"];
    // Number gives an unsigned value, and the narrowing brings negative corners back: 0xFFFFFFFF
    // becomes -1.
    made.left = static_cast<int16_t>(corners["left"].Number());
    made.top = static_cast<int16_t>(corners["top"].Number());
    made.right = static_cast<int16_t>(corners["right"].Number());
    made.bottom = static_cast<int16_t>(corners["bottom"].Number());
    return made;
}

// Reads one flattened value. The flags are those of the reader.
void ReadFlat(const std::string& bytes, uint32_t flags, const QXDataPtr& value) {
    if (!value.data) throw std::bad_alloc();
    MemInputBuf in(bytes.data(), bytes.size());
    QXDataReader reader(&in, kOldBitfileData, 0, GetSwappingEndianizer(), flags);
    reader.ReadData(value.type, value.data, 1);
    // The reader reports errors through its status, so the value must not be used before this
    // check.
    if (const MgErr err = reader.Status()) ThrowMgErr(err, "old bitfile");
}

}  // namespace

void ConvertOldBitfile(BitfileLayout layout, const OldBitfileValue& bitfile, BitfileAll* all) {
    const bool isFirst = layout == BitfileLayout::k03, isLast = layout == BitfileLayout::kLast;
    const OldBitfileValue head = bitfile["Bitfile"], vi = bitfile["VI"], project = bitfile["Project"];
    BitfileInfo& info = all->info;
    // The first layout has one signature, which fills all three fields. The last has element names
    // without blanks, and the layouts between have names of their own.
    info.signatureRegister = head[isFirst ? "Signature" : isLast ? "SignatureRegister" : "FPGA Signature"].Bytes();
    info.signatureGuids = head[isFirst ? "Signature" : isLast ? "SignatureGuids" : "Signature (Guids)"].Bytes();
    info.signatureNames = head[isFirst ? "Signature" : isLast ? "SignatureNames" : "Signature (Names)"].Bytes();
    info.timeStamp = head[isLast ? "TimeStamp" : "Time Stamp"].Text();
    info.compilationStatus = head[isLast ? "CompileStatus" : "Advanced Compile Status"].Text();
    all->project.targetClass = project[isLast ? "TargetClass" : "Target Class"].Text();
    all->project.autoRunWhenDownloaded =
        project[isLast ? "AutoRunWhenDownloaded?" : "AutoRun when downloaded?"].IsTrue();
    // Only the last layout has these as elements of their own; for the others they are picked out
    // of the provider data.
    if (isLast) {
        info.bitstreamVersion = head["BitstreamVersion"].Number();
        all->project.compilationResults = project["CompilationResults"].Text();
        all->project.multipleUserClocks = project["MultipleUserClocks"].IsTrue();
    } else {
        ApplyProviderData(project["Provider Data Array"], &info.bitstreamVersion, &all->project.multipleUserClocks,
                          &all->project.compilationResults);
    }
    all->vi.name = vi["Name"].Text();
    // The controls are found by place, as the second element of the VI cluster, so each layout's
    // type must keep them there.
    for (const OldBitfileValue& control : OldBitfileValue(vi.Value().Element(1)).Elements())
        all->vi.registers.push_back(ConvertControl(layout, control));
    // Must come after the target class has been read, since that decides the register's offset.
    if (layout <= BitfileLayout::k05) AppendDiagramResetRegister(&all->vi.registers, all->project.targetClass);
    all->vi.icon = ConvertIcon(isLast ? vi["Icon"] : vi["Icon"]["Color256"]);
}

std::string ReadOldBitfile(const std::string& path) {
    const std::string file = ReadWholeBitfile(path);
    // The lookups through outer read from this value, down to the bitstream in the last step, so
    // it must live until the XML is written.
    QXLocalValue envelope(GetBitfileEnvelopeTDR());
    ReadFlat(file, QXDataReader::kUnflattenFromString, envelope);
    const OldBitfileValue outer(envelope);

    constexpr uint32_t kNewest = 7;
    const uint32_t version = outer["Version"].Number();
    // Without the upper limit the cast below could give a layout that does not exist.
    if (!version || version > kNewest) ThrowMgErr(kErrBadArg, "version of an old bitfile");
    // Versions 1 to 3 share the first layout and each later one has its own: 3 gives 0, 4 gives 1
    // and 7 gives 4.
    const auto layout = static_cast<BitfileLayout>(version <= 3 ? 0 : version - 3);
    QXLocalValue bitfile(GetOldBitfileTDR(layout));
    // The element XML holds flattened data as well, in the layout just chosen.
    ReadFlat(outer["XML"].Bytes(), 0, bitfile);
    BitfileAll all;
    ConvertOldBitfile(layout, OldBitfileValue(bitfile), &all);
    return WriteBitfileVersion30Xml(all, outer["Bitstream"].Bytes(), path);
}

MgErr FPGAReadPreVersion1Bitfile(LStrHandle path, LStrHandle text) {
    if (!path || !text) return kErrBadArg;
    return TryBitfile([&] {
        const std::string xml =
            ReadOldBitfile({reinterpret_cast<const char*>((*path)->str), static_cast<size_t>((*path)->cnt)});
        // The length field of the result is a signed 32-bit number, so longer text is refused
        // before the handle is touched.
        if (xml.size() > INT32_MAX) ThrowMgErr(kErrNoMemory, "text");
        // Resizing may move the block, so *text is read anew afterwards. The count is set only
        // once there is room for the bytes.
        if (const MgErr err = DSSetHandleSize(reinterpret_cast<UHandle>(text), sizeof(int32_t) + xml.size()))
            ThrowMgErr(err, "text");
        (*text)->cnt = static_cast<int32_t>(xml.size());
        std::memcpy((*text)->str, xml.data(), xml.size());
    });
}
