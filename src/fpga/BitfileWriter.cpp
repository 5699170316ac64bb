// Writes XML bitfiles of version 3.
#include <charconv>

#include "FixedPoint/FXP.h"
#include "archives/PseudoPaths.h"
#include "fpga/BitfileParser.h"
#include "fpga/BitfileRecords.h"
#include "fpga/OldBitfile.h"
#include "libraries/ProjectXMLFormat.h"
#include "mgcore/PathRef.h"
#include "tdcore/QualifiedName.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDFixedPoint.h"
#include "wuq_shared/Exception.h"
#include "wuq_shared/TextEncoding.h"
#include "wuq_shared/XMLWriter.h"

// to_chars gives the shortest text that reads back as the same double, with a point in every
// locale. Such a text has at most 24 characters, so the buffer suffices and the result needs no
// check. No NUL is written; the returned end pointer sets the length.
std::string BitfileRealText(double value) {
    char text[32];
    return {text, std::to_chars(text, text + sizeof text, value).ptr};
}

namespace {

std::string Base64Text(std::string_view bytes) {
    using namespace zd::pemso;
    const NarrowString text = Base64Encode(ConstBuffer(bytes.data(), bytes.data() + bytes.size()));
    return {text.CStr(), text.Length()};
}
// The reverse of ParseBitfileColors: the highest byte goes first, so 0x00FF8010 is stored as 00 FF
// 80 10 before the Base64 step.
std::string ColorText(const std::vector<uint32_t>& colors) {
    std::string bytes;
    for (const uint32_t color : colors)
        for (int shift = 24; shift >= 0; shift -= 8) bytes += static_cast<char>(color >> shift);
    return Base64Text(bytes);
}

struct TypeName {
    uint16_t code;
    const char* name;
};
// WriteType searches this table from the front and refuses a type code that is not in it. Arrays
// and subarrays share one element name. An enum of 64 bits has the code of U64 here and gets its
// name in WriteType.
constexpr TypeName kTypeNames[] = {{kTCInt8, "I8"},          {kTCInt16, "I16"},          {kTCInt32, "I32"},
                                   {kTCInt64, "I64"},        {kTCUInt8, "U8"},           {kTCUInt16, "U16"},
                                   {kTCUInt32, "U32"},       {kTCUInt64, "U64"},         {kTCFloat32, "SGL"},
                                   {kTCBoolean, "Boolean"},  {kTCString, "String"},      {kTCFixedPoint, "FXP"},
                                   {kTCEnumUInt8, "EnumU8"}, {kTCEnumUInt16, "EnumU16"}, {kTCEnumUInt32, "EnumU32"},
                                   {kTCCluster, "Cluster"},  {kTCArray, "Array"},        {kTCSubArray, "Array"}};

// Builds one document and is then used up: Write sends the elements through m_xml into m_out, and
// Finish takes the text from there. A second Write would append to the same buffer.
class Writer {
public:
    Writer(const BitfileAll& all, const std::string& path)
        : m_all(all), m_folder(PathRef(path, PathRefFormatUnix()).Parent()), m_out(0), m_xml(m_out) {}

    // The calls give the order of the elements in the file. Each Open needs its Close, since the
    // nesting comes from nothing else.
    std::string Write(std::string_view bitstream) {
        Open("Bitfile");
        Put("BitfileVersion", "3.0");
        Open("Documentation");
        Put("BuildSpecVersion", "");
        Put("BuildSpecDescription", "");
        Close();
        const BitfileInfo& info = m_all.info;
        Put("SignatureRegister", HexText(info.signatureRegister));
        Put("SignatureGuids", HexText(info.signatureGuids));
        Put("SignatureNames", HexText(info.signatureNames));
        Put("TimeStamp", info.timeStamp);
        Put("CompilationStatus", info.compilationStatus);
        Put("BitstreamVersion", info.bitstreamVersion);
        WriteVI();
        Open("Project");
        Put("TargetClass", m_all.project.targetClass);
        Put("AutoRunWhenDownloaded", m_all.project.autoRunWhenDownloaded);
        // The single blank is a placeholder: Finish searches for this element with exactly one
        // blank in it and puts the compilation results before the blank.
        Put("CompilationResultsTree", " ");
        Put("MultipleUserClocks", m_all.project.multipleUserClocks);
        Close();
        Put("ClientData", "");
        Put("Bitstream", Base64Text(bitstream));
        Close();
        return Finish();
    }

private:
    void Open(const char* name) { m_xml.WriteStartElement(name); }
    void Close() { m_xml.WriteEndElement(); }
    void Put(const char* name, const std::string& text) {
        Open(name);
        // An empty text writes no value at all, only the element.
        if (!text.empty()) m_xml.WriteValue(text.c_str());
        Close();
    }
    // Without this overload a string literal would go to the bool one, because a pointer converts
    // to bool more readily than to std::string, and the element would say "true".
    void Put(const char* name, const char* text) { Put(name, std::string(text)); }
    void Put(const char* name, bool value) { Put(name, value ? "true" : "false"); }
    void Put(const char* name, uint32_t value) { Put(name, std::to_string(value)); }
    void Put(const char* name, int32_t value) { Put(name, std::to_string(value)); }

    void WriteVI() {
        // The paths must be collected before the first WriteType, which searches them for every
        // type with a typedef. A typedef may be named by a later register than the one whose type
        // uses it, so this needs a loop of its own.
        for (const RegisterInfo& one : m_all.vi.registers) {
            if (one.typeDefinition.hasTypedef) m_definitions.push_back(one.typeDefinition.path);
            for (const SubControlInfo& control : one.subControls)
                if (control.typeDefinition.hasTypedef) m_definitions.push_back(control.typeDefinition.path);
        }
        Open("VI");
        Put("Name", m_all.vi.name);
        Open("RegisterList");
        for (const RegisterInfo& one : m_all.vi.registers) WriteRegister(one);
        Close();
        const BitfileIcon& icon = m_all.vi.icon;
        Open("Icon");
        Put("ImageType", icon.imageType);
        Put("ImageDepth", icon.imageDepth);
        Put("Image", Base64Text(icon.image));
        Put("Mask", Base64Text(icon.mask));
        Put("Colors", ColorText(icon.colors));
        Open("Rectangle");
        Put("Left", int32_t{icon.left});
        Put("Top", int32_t{icon.top});
        Put("Right", int32_t{icon.right});
        Put("Bottom", int32_t{icon.bottom});
        Close();
        Close();
        Close();
    }

    void WriteRegister(const RegisterInfo& one) {
        constexpr const char* kActions[] = {"Switch When Pressed", "Switch When Released", "Switch Until Released",
                                            "Latch When Pressed",  "Latch When Released",  "Latch Until Released"};
        Open("Register");
        Put("Name", one.name);
        Put("Hidden", one.hidden);
        Put("Indicator", one.indicator);
        Open("Datatype");
        WriteType(TypeOf(one));
        Close();
        Put("FlattenedType", HexText(one.flattenedType));
        Open("Grouping");
        // Names and IDs belong together by index. Fewer IDs than names throws, while surplus IDs
        // are ignored. A register that is not grouped still gets an empty Grouping element.
        for (size_t i = 0; one.grouped && i < one.groupNames.size(); i++) {
            if (i >= one.groupIds.size()) ZDThrow(zd::pemso::exception::OutOfRange());
            Open("Member");
            Put("Name", one.groupNames[i]);
            Put("ID", one.groupIds[i]);
            Close();
        }
        Close();
        Put("Offset", one.offset);
        Put("SizeInBits", one.sizeInBits);
        Put("Class", one.registerClass);
        Put("Internal", one.internal);
        WriteTypedef(one.typeDefinition);
        Put("ID", one.id);
        Put("Bidirectional", one.bidirectional);
        Put("Synchronous", one.synchronous);
        // The number is an index into kActions: 0 gives "Switch When Pressed", 5 the last text,
        // and from 6 on it is "Invalid value".
        Put("MechanicalAction",
            one.mechanicalAction < std::size(kActions) ? kActions[one.mechanicalAction] : "Invalid value");
        Put("AccessMayTimeout", one.accessMayTimeout);
        Put("RegisterNode", one.registerNode);
        Open("SubControlList");
        for (const SubControlInfo& control : one.subControls) {
            Open("SubControl");
            Put("Name", control.name);
            Put("FlattenedType", HexText(control.flattenedType));
            Open("ClusterInformation");
            Open("NameHierarchy");
            for (const std::string& name : control.nameHierarchy) Put("Name", name);
            Close();
            Open("ItemOrder");
            for (const uint32_t item : control.itemOrder) Put("Item", item);
            Close();
            Close();
            WriteTypedef(control.typeDefinition);
            Close();
        }
        Close();
        Close();
    }
    // Writes both path elements in any case. The relative one stays empty when there is no path,
    // when the conversion fails, or when its result is neither relative nor a pseudo path.
    void WriteTypedef(const TypedefRef& definition) {
        Put("TypedefPath", definition.path);
        const AutoPath path(PathRef(definition.path, PathRefFormatDisplay())), folder(m_folder);
        const bool isMoved = !definition.path.empty() && PathToPseudoOrRelPath(path, folder, 0, nullptr);
        // This must come after the call above, so that it takes what the conversion left in path
        // and not the path as it was given.
        const PathRef made(path.Get());
        Put("TypedefRelativePath",
            isMoved && (made.IsOfRootKind(PathRef::kRelative) || PathIsPseudoPath(path, 0)) ? made.ToString() : "");
    }

    // The type of a register; internal registers have a fixed one.
    static TDImpPtr TypeOf(const RegisterInfo& one) {
        // Other registers bring their type as flattened bytes. An error in them is thrown with the
        // register's name, so that the message tells which one is broken.
        if (!one.internal) {
            TDImpPtr type;
            if (const MgErr err = ReadFlattenedTypeBytes(one.flattenedType, &type, kOldBitfileData))
                ThrowMgErr(err, one.name.c_str());
            return type;
        }
        // An internal register gets its type from its size alone. One bit is a Boolean, and 8, 16
        // or 32 bits are an unsigned number. Other sizes become a fixed array: 96 bits are three
        // U32, while 40 bits, no multiple of 32, are 40 Booleans. Zero bits throw.
        switch (const uint32_t bits = one.sizeInBits) {
            case 0:
                ThrowMgErr(kErrBadArg, one.name.c_str());
            case 1:
                return MakeBooleanTD();
            case 8:
                return MakeNumericTD(kTCUInt8);
            case 16:
                return MakeNumericTD(kTCUInt16);
            case 32:
                return MakeNumericTD(kTCUInt32);
            default: {
                const TDImpPtr type = MakeArrayTDWithDims(1, bits % 32 ? GetBooleanTDR() : GetUInt32TDR());
                type.SetDimSize(0, TDArrayBaseImp::Fixed(static_cast<int32_t>(bits % 32 ? bits : bits / 32)));
                return type;
            }
        }
    }

    // Writes one element named after the type, with name and typedef first and then the parts that
    // its kind needs. It calls itself for the elements of clusters and arrays, so the XML nests as
    // deep as the type does.
    void WriteType(const TDImpPtr& type) {
        const TypeName* known = std::begin(kTypeNames);
        while (known != std::end(kTypeNames) && known->code != type.TypeCode()) known++;
        // A type without an element name ends the whole writing; as the XML is only returned at
        // the end, the caller never gets half a file.
        if (known == std::end(kTypeNames)) ThrowMgErr(kErrBadArg, "type of a register");
        const bool isEnum = type.HasEnum();
        // The table knows code kTCUInt64 only as "U64", so the enum of that size is told apart
        // here.
        Open(isEnum && known->code == kTCUInt64 ? "EnumU64" : known->name);
        std::string name;
        type.CopyName(&name);
        Put("Name", name);
        WriteTypeDefinition(type);
        if (const TDRFixedPoint number(type); number) {
            Put("Signed", number->IsSigned());
            Put("WordLength", number->NumBits());
            Put("IntegerWordLength", number->IntegerWordLength());
            // The three limits go through BitfileRealText, so reading them gives the same doubles
            // again.
            Put("Minimum", BitfileRealText(number->MinAsDouble()));
            Put("Maximum", BitfileRealText(number->MaxAsDouble()));
            Put("Delta", BitfileRealText(number->RangeDelta().ToDouble()));
            Put("IncludeOverflowStatus", number->IncludesOverflow());
        } else if (isEnum) {
            const TDEnumImpPtr items = type.GetEnum();
            Open("StringList");
            for (uint32_t i = 0; i < items->NumItems(); i++) {
                // An item name is a Pascal string: its first byte holds the length and the
                // characters follow without a NUL. The length is therefore passed on, and the text
                // begins at byte 1.
                const ConstPStr item = items->ItemName(i);
                Put("String", std::string(reinterpret_cast<const char*>(item) + 1, *item));
            }
            Close();
        } else if (type.IsCluster()) {
            Open("TypeList");
            for (uint32_t i = 0; i < type.NumElts(); i++) WriteType(GetEltTDR(type, i));
            Close();
        } else if (type.IsArrayBase()) {
            Put("Size", static_cast<uint32_t>(TDArrayBaseImp::Limit(type.DimSize(0))));
            Open("Type");
            WriteType(GetEltTDRFromContainer(type));
            Close();
        }
        Close();
    }
    // Writes the definition of a type that one of the registers names.
    void WriteTypeDefinition(const TDImpPtr& type) {
        if (!type.HasTypedef()) return;
        // Only the last part of the qualified name is compared, with the file name at the end of
        // each collected path. The first path that fits wins, and without one no Typedef element
        // is written.
        const std::string& name = type.GetTypedef()->Name().Last();
        if (name.empty()) return;
        for (const std::string& path : m_definitions) {
            if (!SameName(PathRef(path, PathRefFormatDisplay()).ElementName(), name)) continue;
            Open("Typedef");
            Put("Name", name);
            Put("AbsolutePath", path);
            Close();
            return;
        }
    }

    // The compilation results are XML themselves.
    std::string Finish() {
        // kEnd begins with the blank that Write put into the element, so kBegin and kEnd together
        // match the placeholder exactly.
        constexpr std::string_view kBegin = "<CompilationResultsTree>", kEnd = " </CompilationResultsTree>",
                                   kDeclaration = "<?xml version=\"1.0\" encoding=\"utf-8\" standalone=\"yes\"?>";
        std::string text(reinterpret_cast<const char*>(m_out.GetBuffer().Data()), m_out.GetBuffer().Size());
        const size_t at = text.find(std::string(kBegin) + std::string(kEnd));
        // Both the placeholder and the declaration at the very beginning must be there as
        // expected, as the steps below replace text by position.
        if (at == text.npos || text.compare(0, kDeclaration.size(), kDeclaration)) ThrowMgErr(kErrBadArg, "XML");
        // The results go in as they are; sent through m_xml, their angle brackets would be
        // escaped. This happens before the declaration is replaced, because that changes the
        // length of the text and would make the position wrong.
        text.insert(at + kBegin.size(), m_all.project.compilationResults);
        return text.replace(0, kDeclaration.size(), "<?xml version=\"1.0\"?>\n");
    }

    // Only a reference, so the records must outlive the writer.
    const BitfileAll& m_all;
    const PathRef m_folder;  // the folder of the bitfile
    // Typedef paths of registers and subcontrols, filled by WriteVI; duplicates do no harm, since
    // the first match is used.
    std::vector<std::string> m_definitions;
    // Must stay declared before m_xml, which is constructed with a reference to it.
    zd::pemso::MemBufferOutputBuffer m_out;
    zd::pemso::XMLWriter m_xml;
};

}  // namespace

std::string WriteBitfileVersion30Xml(const BitfileAll& all, std::string_view bitstream, const std::string& path) {
    return Writer(all, path).Write(bitstream);
}
