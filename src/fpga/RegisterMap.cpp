/*
 * Reads the registers of a bitfile into RegisterInfo records and converts between the forms in
 * which a register's type is stored: flattened bytes, XML elements and type descriptors.
 * ReadRegisterMap sends each element of the list through one RegisterReader. That reader prefers
 * the flattened bytes, falls back on the XML description, and lets sub controls without a type of
 * their own take it from their register. Types made from XML are flattened again, within a limit
 * that the whole bitfile shares, so the same reader has to be used for the entire list.
 */
#include "fpga/RegisterMap.h"

#include <array>

#include "fpga/BitfileParser.h"
#include "libraries/ProjectXMLFormat.h"
#include "mgcore/Endianizer.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathRef.h"
#include "qxrt/Errors.h"
#include "qxrt/Files.h"
#include "qxrt/PseudoPaths.h"
#include "tdcore/QXData.h"
#include "tdcore/QxVariant.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDFixedPoint.h"

namespace {

// Limits against damaged files: a few words can describe a type of any size. Real registers are far smaller. A register
// without a type counts as one bit. The second limit is for the sum over a bitfile.
constexpr uint64_t kMostBits = uint64_t{1} << 23, kMostBitsOfAll = 8 * kMostBits;

// Estimates the size of a type without building a value of it. A cluster counts one bit more than
// its elements, so even a cluster without any has a size. An array of 4 clusters with two U8 each
// gives 4 * (1 + 8 + 8) = 68.
uint64_t CountBits(const TDImpPtr& type) {
    if (type.IsArrayBase()) {
        // The count stays below 2^32 through the cast, and the next lines multiply it only when
        // the element has at most 2^26 bits. The product is then below 2^58 and fits.
        const uint64_t count = static_cast<uint32_t>(TDArrayBaseImp::Limit(DimSizeCode(type)));
        const uint64_t bits = CountBits(GetEltTDRFromContainer(type));
        // An element that is too large by itself is returned as it is, which already exceeds both
        // limits, even if the array is empty.
        return bits > kMostBitsOfAll ? bits : count * bits;
    }
    if (!type.IsCluster()) return type.IsNumeric() ? std::max(type.NumBits(), 1u) : 1;
    uint64_t bits = 1;
    for (uint32_t i = 0; i < type.NumElts(); i++) bits += CountBits(GetEltTDR(type, i));
    return bits;
}

// For elements that must wrap exactly one other, such as the element type of an array. None or
// several is an error that carries the element's name.
const BitfileElement& OnlyChild(const BitfileElement& element) {
    if (element.children.size() != 1) ThrowMgErr(kErrBadBitfileValue, element.name.c_str());
    return *element.children.front();
}
// Refuses an empty list, so enumerations without items and clusters without elements aren't
// accepted.
const std::vector<std::unique_ptr<BitfileElement>>& SomeChildren(const BitfileElement& element) {
    if (element.children.empty()) ThrowMgErr(kErrBadBitfileValue, element.name.c_str());
    return element.children;
}

struct NumberName {
    std::string_view name;
    uint16_t code;
};
constexpr NumberName kNumbers[] = {{"I8", kTCInt8},     {"U8", kTCUInt8},   {"I16", kTCInt16}, {"U16", kTCUInt16},
                                   {"I32", kTCInt32},   {"U32", kTCUInt32}, {"I64", kTCInt64}, {"U64", kTCUInt64},
                                   {"SGL", kTCFloat32}, {"DBL", kTCFloat64}};
constexpr NumberName kEnumerations[] = {
    {"EnumU8", kTCUInt8}, {"EnumU16", kTCUInt16}, {"EnumU32", kTCUInt32}, {"EnumU64", kTCUInt64}};
template <size_t kCount>
uint16_t FindNumber(const NumberName (&table)[kCount], std::string_view name) {
    // The comparison is that of SameName, the same as for the other kinds in ReadBitfileDatatype.
    for (const NumberName& one : table)
        if (SameName(one.name, name)) return one.code;
    // Zero means that the name isn't in the table, which lets callers test the code directly.
    return 0;
}

}  // namespace

// The element's own name is the kind of type, and its children hold the details. Arrays and
// clusters call this function again for their parts. Errors are thrown, and ReadType decides which
// of them matter.
TDImpPtr ReadBitfileDatatype(BitfileParser& parser, const BitfileElement& element) {
    const std::string& kind = element.name;
    const BitfileElement* const label = parser.FindOptional("Name", &element);
    const char* const name = label ? label->text.c_str() : "";
    const auto find = [&](const char* child) -> const BitfileElement& { return parser.Find(child, &element); };
    if (const uint16_t code = FindNumber(kNumbers, kind)) return MakeNumericTD(code, name);
    if (SameName(kind, "Boolean")) return MakeBooleanTD(name);
    if (SameName(kind, "String")) return MakeStringTD(name);
    if (SameName(kind, "FXP")) {
        const TDWFixedPoint type = MakeFixedPointTD(name);
        if (!type) throw std::bad_alloc();
        const bool isSigned = ParseBitfileBool(find("Signed").text);
        const uint32_t bits = ParseWholeUnsigned(find("WordLength").text);
        const uint32_t integerBits = ParseWholeUnsigned(find("IntegerWordLength").text);
        const bool includesOverflow = ParseBitfileBool(find("IncludeOverflowStatus").text);
        type->SetEncoding(isSigned, static_cast<uint16_t>(bits), static_cast<int16_t>(integerBits));
        // The flags are read after SetEncoding, so that they belong to the new encoding. Only the
        // bit for the overflow status is changed, and the others stay.
        const uint16_t flags = type->EncodingFlags();
        type->SetEncodingFlags(static_cast<uint16_t>(includesOverflow ? flags | TDFixedPointImp::kIncludeOverflow
                                                                      : flags & ~TDFixedPointImp::kIncludeOverflow));
        return type;
    }
    if (const uint16_t code = FindNumber(kEnumerations, kind)) {
        const TDEnumImpPtr items(new TDEnumImp);
        // The items are appended in the order of the file.
        for (const auto& item : SomeChildren(find("StringList")))
            if (const MgErr err = items->AppendItem(item->text.data(), item->text.size())) ThrowMgErr(err, name);
        const TDImpPtr type = MakeNumericTD(code, name);
        type.SetEnum(items);
        return type;
    }
    if (SameName(kind, "Array")) {
        const uint32_t size = ParseWholeUnsigned(find("Size").text);
        // The element type is read first, as the array is built around it. The dimension gets its
        // fixed size afterwards.
        const TDImpPtr type = MakeArrayTDWithDims(1, ReadBitfileDatatype(parser, OnlyChild(find("Type"))), name);
        if (const MgErr err = type.SetDimSize(0, TDArrayBaseImp::Fixed(static_cast<int32_t>(size))))
            ThrowMgErr(err, name);
        return type;
    }
    if (SameName(kind, "Cluster")) {
        const TDWMultiContainer type = MakeClusterTD(name);
        for (const auto& child : SomeChildren(find("TypeList")))
            if (const MgErr err = type.AppendEltTD(ReadBitfileDatatype(parser, *child))) ThrowMgErr(err, name);
        return type;
    }
    ThrowMgErr(kErrNotSupported, kind.c_str());
}

// The bytes are a flattened variant, of which only the type is of interest. A version of 0 stands
// for the running one. The output is set in every case, to the null type after an error.
MgErr ReadFlattenedTypeBytes(const BitfileBytes& bytes, TDImpPtr* type, uint32_t version) {
    MemInputBuf in(bytes.data(), bytes.size());
    QXDataReader reader(&in, version ? version : kRunningVersion, 0, GetSwappingEndianizer());
    QxVariant* variant = nullptr;
    const MgErr err = QxVariantReadFlattened(reader, &variant);
    *type = variant && !err ? variant->Type() : GetNullTDR();
    // The type has been taken out before the variant goes away. After a failure the pointer may
    // still be null, which delete allows.
    delete variant;
    // Reading without an error but also without a type counts as a failure, so callers that get
    // kErrNone have a type to work with.
    return err ? err : *type ? kErrNone : kErrGeneric;
}

// The reverse of ReadFlattenedTypeBytes: wraps the type in a variant without a value and flattens
// that. The bytes are replaced only on success and when there is text, so otherwise the caller
// keeps what it had.
MgErr FlattenTypeToBytes(const TDImpPtr& type, BitfileBytes* bytes) {
    QxVariant variant;
    if (const MgErr err = variant.SetContents(static_cast<const void*>(nullptr), type)) return err;
    AutoDSHandle<LStrHandle> text;
    const MgErr err = QxVariantFlattenExp(&variant, text.Var(), kRunningVersion);
    if (!err && text && (*text.Get())->cnt > 0)
        bytes->assign(reinterpret_cast<const char*>((*text.Get())->str), static_cast<size_t>((*text.Get())->cnt));
    return err;
}

// Finds the file of a typedef. The absolute path wins if there is a file, else the relative one is
// used, starting at the folder of the bitfile: with the bitfile /p/b and the relative path t/c the
// result is /p/t/c. If there is no relative path, the absolute one is kept even without a file.
TypedefRef ResolveTypedefRef(const std::string& path, const std::string& relativePath, const std::string& bitfile) {
    if (path.empty() && relativePath.empty()) return {};
    const auto toPath = [](std::string_view text) {
        AutoPath made;
        if (const MgErr err = FTextToPath(text.data(), static_cast<int32_t>(text.size()), made.Var()))
            ThrowMgErr(err, std::string(text).c_str());
        return PathRef(made.Get());
    };
    std::string used = path;
    const PathRef absolute = toPath(path);
    const std::string_view relative = TrimBlanks(relativePath);
    // Text in XML may consist of line breaks and tabs only, which counts as no path.
    if (relative.find_first_not_of(" \r\n\t") != relative.npos && !absolute.IsFile()) {
        const AutoPath found(toPath(relative));
        const bool isPseudo = PathIsPseudoPath(found, 0);
        if (isPseudo) PseudoPathToPath(found, nullptr);
        // This must come after the conversion, which changes the path in place. A former pseudo
        // path is complete by then and isn't appended to the bitfile's folder.
        const PathRef there(found.Get());
        used = (isPseudo ? there : toPath(bitfile).Parent().Append(there)).ToString();
    }
    TypedefRef made;
    made.path = TrimBlanks(used);
    // A path of nothing but white space becomes empty, and hasTypedef then is false.
    if (made.path.find_first_not_of(" \r\n\t") == made.path.npos) made.path.clear();
    made.hasTypedef = !made.path.empty();
    return made;
}

namespace {

// Holds what has to last from one register to the next, which is mainly the number of bits that
// may still be flattened.
class RegisterReader {
public:
    explicit RegisterReader(BitfileParser& parser) : m_parser(parser) {}

    RegisterInfo Read(const BitfileElement& element) {
        // Text, Bool and Number look in this element, so it has to be set before the first of them
        // is called.
        m_element = &element;
        RegisterInfo made;
        made.name = Text("Name");
        made.hidden = Bool("Hidden");
        made.indicator = Bool("Indicator");
        made.internal = Bool("Internal");
        // ReadType looks at the internal flag and fills in the flattened bytes, so it has to
        // follow the flag above. The type itself isn't kept in the record and only serves the sub
        // controls below.
        const TDImpPtr type = ReadType(&made);
        // Both lists grow together, so a name and its ID share an index.
        for (const auto& member : m_parser.Find("Grouping", m_element).children) {
            made.groupNames.push_back(m_parser.GetText("Name", member.get()));
            made.groupIds.push_back(ParseBitfileUnsigned(m_parser.GetText("ID", member.get())));
        }
        made.grouped = !made.groupNames.empty();
        made.offset = Number("Offset");
        made.sizeInBits = Number("SizeInBits");
        made.registerClass = Number("Class");
        made.typeDefinition = ReadTypedef(element);
        made.id = Number("ID");
        made.bidirectional = Bool("Bidirectional");
        made.synchronous = Bool("Synchronous");
        made.mechanicalAction = static_cast<uint8_t>(Number("MechanicalAction"));
        for (const auto& control : m_parser.Find("SubControlList", m_element).children)
            made.subControls.push_back(ReadSubControl(*control, made.name, type));
        made.accessMayTimeout = Bool("AccessMayTimeout");
        made.registerNode = Bool("RegisterNode");
        return made;
    }

private:
    const std::string& Text(const char* name) { return m_parser.GetText(name, m_element); }
    bool Bool(const char* name) { return ParseBitfileBool(Text(name)); }
    uint32_t Number(const char* name) { return ParseBitfileUnsigned(Text(name)); }

    // Null when the words describe no type, which is no error.
    TDImpPtr ReadType(RegisterInfo* made) {
        const std::string& text = Text("FlattenedType");
        // An internal register may come without a type, and then its XML description isn't looked
        // at either.
        if (made->internal && text.empty()) return {};
        // The bytes are kept even when no type can be read from them, unless Flatten replaces them
        // further down.
        made->flattenedType = ParseHexBytes(text);
        TDImpPtr type;
        // A void type says nothing about the register, so it leads to the XML description just
        // like an error.
        if (!ReadFlattenedTypeBytes(made->flattenedType, &type) && !type.IsVoid()) return type;
        const BitfileElement* const described = m_parser.FindOptional("Datatype", m_element);
        if (!described || described->children.size() != 1) return {};
        try {
            type = ReadBitfileDatatype(m_parser, *described->children.front()).Canonical();
        } catch (const QXExcept& caught) {
            // A description that can't be understood costs the register its type but doesn't stop
            // the reading of the bitfile. Lack of memory isn't the fault of the description and is
            // passed on.
            if (caught.GetErrorCode() == kErrNoMemory) throw;
            return {};
        }
        // A type over the limit is dropped altogether, so sub controls can't take parts of it. One
        // that only exceeds what is left for the bitfile is still returned, just not flattened.
        if (CountBits(type) > kMostBits) return {};
        Flatten(type, &made->flattenedType);
        return type;
    }
    // Replaces the bytes only while the type fits both limits, and otherwise leaves them alone.
    // The sum allows 8 * 8388608 = 67108864 bits, so eight types of the largest size use it up.
    void Flatten(const TDImpPtr& type, BitfileBytes* bytes) {
        const uint64_t bits = CountBits(type);
        if (bits > kMostBits || bits > m_bitsLeft) return;
        m_bitsLeft -= bits;
        FlattenTypeToBytes(type, bytes);
    }
    // Takes the element as a parameter, because it serves sub controls as well as registers, and
    // m_element is always the register.
    TypedefRef ReadTypedef(const BitfileElement& element) {
        const std::string& path = m_parser.GetText("TypedefPath", &element);
        const BitfileElement* const relative = m_parser.FindOptional("TypedefRelativePath", &element);
        return ResolveTypedefRef(path, relative ? relative->text : std::string(), m_parser.GetPath());
    }
    SubControlInfo ReadSubControl(const BitfileElement& element, const std::string& registerName,
                                  const TDImpPtr& type) {
        SubControlInfo made;
        made.name = m_parser.GetText("Name", &element);
        made.flattenedType = ParseHexBytes(m_parser.GetText("FlattenedType", &element));
        made.typeDefinition = ReadTypedef(element);
        for (const auto& name : m_parser.Find("ClusterInformation/NameHierarchy", &element).children)
            made.nameHierarchy.push_back(name->text);
        for (const auto& item : m_parser.Find("ClusterInformation/ItemOrder", &element).children)
            made.itemOrder.push_back(ParseBitfileUnsigned(item->text));
        TDImpPtr own;
        // A sub control with a readable type of its own keeps its bytes and takes nothing from the
        // register.
        if (!ReadFlattenedTypeBytes(made.flattenedType, &own) && !own.IsVoid()) return made;
        // The hierarchy has to begin with the register's name, or its names wouldn't lead through
        // the register's type.
        if (!made.nameHierarchy.empty() && SameName(made.nameHierarchy.front(), registerName)) {
            own = type;
            // Starts at 1, since the first name is the register itself. The names Reg, A, B lead
            // to element B of cluster A, and Reg alone gives the whole type. A step into something
            // that isn't a cluster gives null and ends the walk, as does a register without a
            // type.
            for (size_t i = 1; i < made.nameHierarchy.size() && own; i++)
                own = own.IsCluster() ? GetEltTDR(own, own.FindEltByName(made.nameHierarchy[i].c_str())) : TDImpPtr();
            if (own) Flatten(own, &made.flattenedType);
        }
        return made;
    }

    BitfileParser& m_parser;
    // Not owned: it points into the parser's tree and changes with each call of Read.
    const BitfileElement* m_element = nullptr;
    // Goes down with each type that Flatten accepts, from registers and sub controls alike, and is
    // never refilled.
    uint64_t m_bitsLeft = kMostBitsOfAll;
};

}  // namespace

// Appends to the vector in the order of the file. When a register can't be read, the exception
// goes to the caller, and the registers before it stay in the vector.
void ReadRegisterMap(BitfileParser& parser, std::vector<RegisterInfo>* registers) {
    RegisterReader reader(parser);
    const BitfileElement& list = parser.Find("Bitfile/VI/RegisterList");
    registers->reserve(list.children.size());
    for (const auto& element : list.children) registers->push_back(reader.Read(*element));
}
