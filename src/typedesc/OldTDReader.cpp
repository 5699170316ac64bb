// Reads old type records of all versions. Fields that a version doesn't have yet get their default value, and kinds of
// types that were replaced become their successors.
#include <algorithm>
#include <cstring>
#include <string>

#include "mgcore/DebugStream.h"
#include "mgcore/Strings.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TD80ReadWrite.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDAutoOMId.h"
#include "tdcore/TDDotNetRefnum.h"
#include "tdcore/TDEventRegOMId.h"
#include "tdcore/TDFunction.h"
#include "tdcore/TDMeasureData.h"
#include "tdcore/TDNumeric.h"
#include "tdcore/TDNumericImp.h"
#include "tdcore/TDOMIdKinds.h"
#include "tdcore/TDOther.h"
#include "tdcore/TDQXObjOMId.h"
#include "tdcore/TDRefnumImp.h"
#include "tdcore/TDString.h"
#include "tdcore/TDTag.h"
#include "tdcore/TDTypeFactory.h"
#include "tdcore/TDUDClassInst.h"
#include "typedesc/Above.h"
#include "typedesc/ObjectClasses.h"
#include "typedesc/OldTD.h"
#include "typedesc/OldTDWalker.h"

namespace {

// Before this version, every dimension that isn't variable has a fixed size.
constexpr uint32_t kFirstWithFixedBits = 0x04502008;
// From this version on, kTCBooleanU16 stands for the 16-bit boolean; in older records the same
// code gives the plain one.
constexpr uint32_t kFirstWithBooleanBytes = 0x04502004;

// The first byte is the length, so a text has at most 255 characters and needs no zero at its end.
std::string TextAt(const uint8_t* text) {
    return {reinterpret_cast<const char*>(text + 1), *text};
}
// Skips the padding too. Packed lists of names have none and are stepped through with 1 + the
// length instead.
const uint8_t* BehindText(const uint8_t* text) {
    return text + PaddedTextSize(*text);
}

// The label of a record, which would begin at `at`; null when the record has none.
ConstPStr LabelAt(const uint8_t* record, const uint8_t* at) {
    // The length byte and the text must both fit: with 5 bytes left, a length of 4 is accepted and
    // 5 isn't. A label that doesn't fit counts as none, and the type is read without a name.
    const uint8_t* end = record + OldTDWord(record);
    return (OldTDWord(record + 2) & kOldTDNamed) && at < end && *at && *at < end - at ? at : nullptr;
}

// Reads a record, or the id of a refnum. An OldTDWalker must have checked it.
class OldTDReader {
public:
    OldTDReader(uint32_t version, uint64_t context) : m_version(version), m_context(context) {}
    TDImpPtr Read(const uint8_t* record) const;  // the answer is writable
    // body: the walker's list for the id, or for the refnum's record.
    TDOMIdImpPtr ReadOMId(const uint8_t* id, const uint8_t* end, uint16_t typeWord,
                          const OldTDWalker::Body& body) const;

private:
    using Body = OldTDWalker::Body;
    TDImpPtr New(const uint8_t* record, const Body& body) const;
    TDImpPtr NewByFactory(uint16_t code, const uint8_t* bytes, size_t size) const;
    TDImpPtr Number(const uint8_t* record) const;
    TDImpPtr FixedPoint(const uint8_t* record) const;
    TDImpPtr Text(const uint8_t* record) const;
    TDImpPtr Tag(const uint8_t* record) const;
    TDImpPtr Array(const uint8_t* record, const Body& body) const;
    TDImpPtr Measurement(const uint8_t* record) const;
    TDImpPtr Function(const uint8_t* record, const Body& body) const;
    TDImpPtr Refnum(const uint8_t* record, const Body& body) const;
    TDImpPtr WithElt(const TDImpPtr& type, const Body& body) const;
    TDImpPtr WithElts(const TDImpPtr& type, const Body& body, size_t count) const;
    bool ReadAttributes(const uint8_t* record, const uint8_t* inner, const Body& body, const TDImpPtr& type) const;

    std::string SessionClass(const uint8_t* id, const uint8_t* end) const;
    void ReadAutomation(const uint8_t* id, TDAutoOMIdImp& automation) const;
    MgErr ReadObject(const uint8_t* id, const Body& body, TDQXObjOMIdImp& object) const;
    MgErr ReadEvents(const uint8_t* id, const Body& body, TDEventRegOMIdImp& events) const;
    MgErr ReadClassInst(const uint8_t* id, const uint8_t* end, TDOMIdImp& instance) const;

    // Selects the layout of the records and the meaning of some codes and kinds.
    uint32_t m_version;
    // May be 0, in which case ReadClassInst takes the context from the number in the record.
    uint64_t m_context;
};

// Builds the type from the record inside of a type definition, and then adds what the wrapping
// record says. The methods for containers come back here for their elements. A failure at any
// depth gives a null type, which the containers refuse, so the whole type becomes null.
TDImpPtr OldTDReader::Read(const uint8_t* record) const {
    const uint8_t* inner = SkipTypedefPrefix(record);
    Body body;
    // The list holds pointers into the record, which must stay unchanged while it is read.
    if (!OldTDWalker(m_version).List(inner, inner + OldTDWord(inner), &body)) return {};
    const TDImpPtr type = New(inner, body);
    return type && type.DataSize() <= kMostValueSize && ReadAttributes(record, inner, body, type) ? type : TDImpPtr();
}

// For a type definition, record is the wrapping one and inner the one within; otherwise they are
// the same.
bool OldTDReader::ReadAttributes(const uint8_t* record, const uint8_t* inner, const Body& body,
                                 const TDImpPtr& type) const {
    const uint16_t word = OldTDWord(record + 2);
    // Both flags are cleared first, since the new type may have them from its making, and then
    // follow the record alone. One comes from the wrapping record, the other from the inner one.
    uint32_t flags = type->Flags() & ~uint32_t{kTDFlag3 | kTDEphemeral};
    if (word & kOldTDFlag3) flags |= kTDFlag3;
    if (!type.IsFunction() && (OldTDWord(inner + 2) & kOldTDEphemeral)) flags |= kTDEphemeral;
    type->SetFlags(flags);
    ConstPStr name = LabelAt(inner, body.end);
    if (record != inner) {
        // The qualified name of the definition begins at byte 8, behind a 32-bit field at byte 4.
        const TDTypedefImpPtr typedefAttr = MakeTypedefAttr(QualifiedName(record + 8), OldTDLong(record + 4));
        if (!typedefAttr || type.SetTypedefAttr(typedefAttr)) return false;
        const uint8_t* wrapped = BehindText(record + 8);
        // The wrapping record's own label lies behind the wrapped record, and it wins over the
        // inner label. Without one, the inner label stays.
        if (ConstPStr outer = LabelAt(record, wrapped + OldTDWord(wrapped))) name = outer;
    }
    return !name || !type.SetName(name);
}

TDImpPtr OldTDReader::New(const uint8_t* record, const Body& body) const {
    // Only the low byte of the type word is the code. Flags, such as 0x0100, are in the high byte.
    const uint16_t code = record[2];
    switch (code) {
        case kTCBooleanU16:
            return m_version < kFirstWithBooleanBytes ? MakeBooleanTD() : MakeBooleanU16TD();
        // Becomes an ordinary string; no further field of the record is read.
        case 0x31:
            return MakeStringTD();
        case kTCString:
        case kTCPath:
        case kTCPict:
        case kTCSubString:
            return Text(record);
        case kTCTag:
            return Tag(record);
        case kTCArray:
        case kTCArrayDataPtr:
        case kTCSubArray:
        case kTCArrayInterface:
            return Array(record, body);
        case kTCMeasureData:
            return Measurement(record);
        case kTCFixedPoint:
            return FixedPoint(record);
        case kTCCluster:
        case kTCMap:
            return WithElts(NewByFactory(code, nullptr, 0), body, body.elts.size());
        case kTCTypeBlock:
        case kTCVoidBlock:
        case kTCPtrTo:
        case kTCSet:
            return WithElt(NewByFactory(code, nullptr, 0), body);
        case kTCBlock:
        case kTCAlignedBlock: {
            const TDImpPtr block = NewByFactory(code, nullptr, 0);
            const MgErr err = block.SetBlockSize(OldTDLong(record + 4));
            // Only aligned blocks have the alignment at byte 8, so it isn't read for the others.
            return err || (code == kTCAlignedBlock && block.SetBlockAlignment(OldTDWord(record + 8))) ? TDImpPtr()
                                                                                                      : block;
        }
        case kTCRepeatedBlock: {
            const TDImpPtr block = WithElt(NewByFactory(code, nullptr, 0), body);
            return block.SetRepeatCount(OldTDWord(record + 4)) ? TDImpPtr() : block;
        }
        case kTCRefnum:
            return Refnum(record, body);
        case kTCFunction:
            return Function(record, body);
        case kTCPolyVI:
            return TDImpPtr(new (std::nothrow) TDPolyVIImp(OldTDLong(record + 4)));
        case kTCExtData: {
            // Older versions had no kinds of external data under this code, so the field at byte 4
            // isn't looked at.
            if (m_version < kOldTDPlainVariants) return NewByFactory(kTCVariant, nullptr, 0);
            // The factory reads the high byte first, but the record is in native order: 0x0102
            // lies there as 02 01 and is handed over as 01 02.
            const uint8_t kind[2] = {record[5], record[4]};
            return NewByFactory(code, kind, sizeof kind);
        }
        case 0x52:
        case kTCComplexFixedPoint:
        case kTCInterfaceToData:
            ReportOldTDCode(code);
            return {};  // such records are written, but can't be read
        default:
            // Enumerations and numbers with units have codes of their own, which PlainNumericCode
            // maps to a plain number. Code 0 is excluded, as it would pass the comparison too.
            return PlainNumericCode(code) <= kTCComplexExt && code ? Number(record) : NewByFactory(code, nullptr, 0);
    }
}

// Makes a type by the factory of its kind, from the bytes of the record that the factory needs.
TDImpPtr OldTDReader::NewByFactory(uint16_t code, const uint8_t* bytes, size_t size) const {
    TDTypeFactory* factory = GetTypeFactory(code);
    if (!factory) {
        ReportOldTDCode(code);
        return {};
    }
    MemInputBuf in(bytes, size);
    TDDataReader reader(&in, kRunningVersion, m_context, GetSwappingEndianizer());
    MgErr err = kErrNone;
    const TDImpPtr type = factory->Create(reader, code, &err);
    // A stream that ended too early counts as a failure even if the factory reported none.
    return err || reader.Status() ? TDImpPtr() : type;
}

// Gives null when the type takes no single element or the record lists none. The element is
// interned before it is stored.
TDImpPtr OldTDReader::WithElt(const TDImpPtr& type, const Body& body) const {
    const TDWSingleContainer container(type);
    if (!container || body.elts.empty()) return {};
    const TDImpPtr element = Read(body.elts[0]).Canonical();
    return element && !container->SetEltTD(element) ? type : TDImpPtr();
}

// The list must have at least count entries. Clusters and maps pass its size, while functions pass
// the number of terminals in their record.
TDImpPtr OldTDReader::WithElts(const TDImpPtr& type, const Body& body, size_t count) const {
    if (type.ReserveElts(static_cast<uint32_t>(count))) return {};
    for (size_t i = 0; i < count; i++) {
        const TDImpPtr element = Read(body.elts[i]).Canonical();
        if (!element || type.AppendEltTD(element)) return {};
    }
    return type;
}

// Header | for enumerations u16 number of items, and their names | for units u16 number, and for each the base unit and
// its exponent
TDImpPtr OldTDReader::Number(const uint8_t* record) const {
    const uint16_t code = record[2];
    const TDImpPtr type = MakeNumericTD(PlainNumericCode(code));
    // Plain numbers have no fields behind the header, so they are complete here.
    if (!type || code <= kTCComplexExt) return type;
    const uint16_t count = OldTDWord(record + 4);
    const uint8_t* at = record + 6;
    if (code <= kTCEnumUInt32) {
        const TDEnumImpPtr items(new (std::nothrow) TDEnumImp);
        if (!items || items->Reserve(count)) return {};
        // The names are packed without padding: "On" takes 3 bytes and "Off" 4.
        for (uint32_t i = 0; i < count; i++, at += 1 + *at)
            if (items->AppendPStr(at)) return {};
        return type.SetEnum(items) ? TDImpPtr() : type;
    }
    const TDUnitsImpPtr units(new (std::nothrow) TDUnitsImp);
    if (!units) return {};
    for (uint32_t i = 0; i < count; i++, at += 4) {
        const auto exponent = static_cast<int16_t>(OldTDWord(at + 2));
        // Only a lack of memory ends the reading. Another refusal of a unit is passed over, and
        // the next one follows 4 bytes further.
        if (units->SetUnit(static_cast<int16_t>(OldTDWord(at)), exponent) == kErrNoMemory) return {};
    }
    return type.SetUnits(units) ? TDImpPtr() : type;
}

// u16 flags | u16 word length | i32 integer word length | f64 minimum | f64 maximum | f64 resolution. The last three
// are as in saved records if the flags say that the range is in doubles.
TDImpPtr OldTDReader::FixedPoint(const uint8_t* record) const {
    // The fields take 2 + 2 + 4 + 3 * 8 = 32 bytes.
    uint8_t bytes[32];
    std::memcpy(bytes, record + 4, sizeof bytes);
    // Clears the bits 0x30 of the flags before the type reads them. This is done in the copy, so
    // that the record stays as it is.
    bytes[0] &= 0xCF;
    MemInputBuf in(bytes, sizeof bytes);
    // These bytes come straight from the record, so they are read in native order, unlike those
    // for NewByFactory.
    TDDataReader reader(&in, kRunningVersion, 0, GetNativeEndianizer());
    const TDImpPtr type = NewByFactory(kTCFixedPoint, nullptr, 0);
    return type && !type->ReadTDBody(reader) ? type : TDImpPtr();
}

TDImpPtr OldTDReader::Text(const uint8_t* record) const {
    const TDImpPtr type = NewByFactory(record[2], nullptr, 0);
    // Older records have no such field, and the type keeps the kind that the factory gave it.
    if (type && m_version >= kOldTDStringKinds) SetStringKind(type, static_cast<int32_t>(OldTDLong(record + 4)));
    return type;
}

// u32 length class | u16 type of the tag | class name of a user-defined tag
TDImpPtr OldTDReader::Tag(const uint8_t* record) const {
    // The values for versions without these fields: a length class of 0xFFFFFFFF and tag type 1,
    // both with the high byte first as the factory expects.
    uint8_t start[6] = {0xFF, 0xFF, 0xFF, 0xFF, 0, 1};
    if (m_version >= kOldTDStringKinds)
        for (int i = 0; i < 4; i++) start[i] = record[7 - i];
    if (m_version >= kOldTDTagTypes) {
        // The two bytes change places, like those of the length class above.
        start[4] = record[9];
        start[5] = record[8];
    }
    const TDImpPtr type = NewByFactory(kTCTag, start, sizeof start);
    const size_t size = OldTDWord(record);
    // The size is compared with 10 before 10 is subtracted, because the difference is unsigned. In
    // a record of 16 bytes, the name may have up to 5 characters.
    const bool hasText = type.IsUserDefinedTag() && !VersionShouldMutateToCurrent(m_version, 0x13006055) && size > 10 &&
                         record[10] < size - 10;
    // An empty name is no error; the tag then stays without a class name.
    return hasText && record[10] && SetTagClassName(type, record + 10) ? TDImpPtr() : type;
}

TDImpPtr OldTDReader::Array(const uint8_t* record, const Body& body) const {
    const TDImpPtr type = WithElt(NewByFactory(record[2], nullptr, 0), body);
    const TDWrite<TDArrayBaseImp> array(type);
    if (!array) return {};
    std::vector<int32_t> dims(OldTDWord(record + 4));
    for (size_t i = 0; i < dims.size(); i++) {
        const uint32_t size = OldTDLong(record + 6 + 4 * i);
        // The top bit marks a fixed size, which old records imply: 5 becomes 0x80000005. A size of
        // 0xFFFFFFFF has the bit already and doesn't change.
        dims[i] = static_cast<int32_t>(m_version < kFirstWithFixedBits ? size | 0x80000000 : size);
    }
    if (!dims.empty()) array->SetDims(std::move(dims));  // otherwise it has one dimension, as in saved records
    // This can only be judged when both the element and the dimensions are set.
    return array->CapacityFits() ? type : TDImpPtr();
}

// The flavor determines the layout of values. The cluster in the record only tells it to external code.
TDImpPtr OldTDReader::Measurement(const uint8_t* record) const {
    auto flavor = static_cast<int16_t>(OldTDWord(record + 4));
    // Besides the versions up to 0x07004033, a short run from 0x08002014 to 0x08002023 used the
    // old flavor in this way. In other versions the flavor is kept as it is.
    const bool beforeTimestamps = m_version <= 0x07004033 || (m_version >= 0x08002014 && m_version <= 0x08002023);
    if (flavor == kMDTOldFloat64Waveform && beforeTimestamps) flavor = kMDTFloat64Waveform;
    const TDImpPtr type = MakeMeasureDataTD(flavor);
    if (!type) DbgMsg(kDWarnInternal) << "ConstructEltTD(): MDT flavor " << int32_t{flavor} << " is invalid.";
    return type;
}

// u16 terminals | u16 pattern | u16 use of each terminal | types of the terminals | two time stamps, if flag 0x0800 is
// set
TDImpPtr OldTDReader::Function(const uint8_t* record, const Body& body) const {
    const uint16_t count = OldTDWord(record + 4);
    const TDImpPtr type = WithElts(NewByFactory(kTCFunction, nullptr, 0), body, count);
    if (!type) return {};
    // Other bits of the type word, such as the one for a label, aren't flags of functions.
    const uint16_t flags = OldTDWord(record + 2) & 0x1F00;
    SetFunctionPaneInfo(type, PaneCode(OldTDWord(record + 6)));
    SetFunctionFlags(type, flags);
    for (size_t i = 0; i < count; i++)
        if (AppendFunctionPtabEntry(type, MaskFunctionPtabEntry(OldTDWord(record + 8 + 2 * i), m_version))) return {};
    if (!(flags & kFunctionHasTimestamp)) return type;
    // Each stamp has 8 bytes, of which the second four are used: a tail of 16 bytes gives the
    // numbers at its offsets 4 and 12. Stamps that the record lacks stay 0. The array has room for
    // two, so the tail mustn't hold more.
    uint32_t values[2] = {};
    for (size_t i = 0; i < static_cast<size_t>(body.end - body.tail) / 8; i++)
        values[i] = OldTDLong(body.tail + 8 * i + 4);
    SetFunctionTimestamp(type, values[0], values[1]);
    return type;
}

// Refnums.

TDImpPtr OldTDReader::Refnum(const uint8_t* record, const Body& body) const {
    const uint16_t kind = OldTDWord(record + 4);
    const TDOMIdImpPtr id = ReadOMId(record + 4, record + OldTDWord(record), OldTDWord(record + 2), body);
    if (!id || !GetRefnumFactory(id->Kind())) {
        DbgMsg(kDWarnInternal) << "ConstructEltTD(): refnum kind " << static_cast<int16_t>(kind) << " is invalid.";
        return {};
    }
    // Whether the type stays ephemeral is decided later by ReadAttributes, from the flag in the
    // record.
    return MakeEphemeralRefnumTD(id);
}

// Lets the factory make an empty id of the right kind and then fills it with the fields of that
// kind. Null for an unknown kind, for one whose fields can't be read here, and after an error.
TDOMIdImpPtr OldTDReader::ReadOMId(const uint8_t* at, const uint8_t* end, uint16_t typeWord, const Body& body) const {
    uint16_t kind = OldTDWord(at);
    // The numbers 6 and 10 had another meaning in old versions, so they must be replaced before
    // the factory is chosen.
    if (kind == 6 && m_version < 0x06002000) kind = kRefnumVisa;
    if (kind == 10 && m_version < kOldTDIVINames) kind = kRefnumIVI;
    TDOMIdFactory* factory = GetOMIdFactory(kind);
    const TDOMIdImpPtr id = factory ? factory->NewOMId(kind, m_context) : TDOMIdImpPtr();
    if (!id) return {};
    MgErr err = kErrNone;
    if (id->IsQXObjOMId()) {
        err = ReadObject(at, body, static_cast<TDQXObjOMIdImp&>(*id));
    } else if (id->IsContainerBaseOMId()) {
        // Older versions always had a record here: void means that there is no type.
        const bool none =
            body.elts.empty() || (m_version < kOldTDObjectFlags && SkipTypedefPrefix(body.elts[0])[2] == kTCVoid);
        if (!none) err = static_cast<TDContainerOMIdBaseImp&>(*id).SetElementTD(Read(body.elts[0]).Canonical());
    } else if (id->IsUserDefinedOMId()) {
        // Older records with the flag 0x0100 have only the class name, which then stands where the
        // type name would be. ConvertOldOMIdToTDOMId has no type word and passes 0, so two names
        // are expected there.
        const bool both = m_version >= kOldTDTwoClassNames || !(typeWord & 0x0100);
        std::string typeName = both ? TextAt(at + 2) : "";
        if (typeName == "ZDACQ") typeName = "QUARV";  // the former name for tasks
        auto& userDefined = static_cast<TDUserDefinedOMIdImp&>(*id);
        err = userDefined.SetTypeName(typeName.c_str());
        if (!err) err = userDefined.SetClassName(TextAt(both ? BehindText(at + 2) : at + 2).c_str());
    } else if (id->IsIOBaseOMId()) {
        err = static_cast<TDIOBaseOMIdImp&>(*id).SetClassName(SessionClass(at, end).c_str());
    } else if (id->IsAutoOMId()) {
        ReadAutomation(at, static_cast<TDAutoOMIdImp&>(*id));
    } else if (id->IsEventRegOMId()) {
        err = ReadEvents(at, body, static_cast<TDEventRegOMIdImp&>(*id));
    } else if (id->IsUDClassInstOMId()) {
        err = ReadClassInst(at, end, *id);
    } else if (id->IsDotNetOMId()) {
        // The text of the assembly comes first, and the one of the type behind its padding. Both
        // are read only if all the bits for them are set.
        const uint8_t* const assembly = at + 4;
        if ((OldTDWord(at + 2) & kOldTDDotNetTexts) == kOldTDDotNetTexts)
            err = static_cast<TDDotNetOMIdImp&>(*id).SetType(TextAt(BehindText(assembly)), TextAt(assembly));
    } else if (!id->IsBasicOMId()) {
        return {};
    }
    return err ? TDOMIdImpPtr() : id;
}

// The class name of a session. IVI sessions have it inside of another text.
std::string OldTDReader::SessionClass(const uint8_t* id, const uint8_t* end) const {
    if (end - id < 4) return "";
    std::string name = TextAt(id + 2);
    if (OldTDWord(id) == kRefnumIVI && m_version >= kOldTDIVINames) {
        // The outer text begins with the length of the inner one: an outer text of the bytes 4, A,
        // B, C, D, X gives "ABCD". What follows the inner text is dropped.
        const size_t length = name.empty() ? 0 : static_cast<uint8_t>(name[0]);
        return length < name.size() ? name.substr(1, length) : "";
    }
    return name == "PLIVEX" && m_version < 0x06502042 ? "KALDRO" : name;
}

// Byte 2 counts the bytes from byte 3 on, which holds the static mark. With a count of 29, there
// are 28 bytes behind the mark: one entry of 20 bytes, and 8 for the two version numbers.
void OldTDReader::ReadAutomation(const uint8_t* id, TDAutoOMIdImp& automation) const {
    const uint8_t *at = id + 4, *end = id + 3 + id[2];
    // These versions didn't keep the class properly, so nothing is taken over, not even the static
    // mark.
    if (id[2] >= 16 && HasLostAutomationClass(m_version)) return;
    automation.SetStatic(id[3] == 0x10);
    for (; end - at >= 20; at += 20) {
        QXGuidType guid;
        // Copied, because the GUID may lie at an address that isn't aligned for its type.
        std::memcpy(&guid, at + 4, sizeof guid);
        automation.SetGuid(OldTDWord(at), guid);  // an unknown role is ignored
    }
    // Less than 20 bytes are left here. With 4 to 7 of them, there is a major version only.
    if (end - at >= 4) automation.SetMajorVersion(static_cast<int32_t>(OldTDLong(at)));
    if (end - at >= 8) automation.SetMinorVersion(static_cast<int32_t>(OldTDLong(at + 4)));
}

// The class id comes first, as it decides whether the element in the record counts. The optional
// tail has a 32-bit number of items: first a library code with the length byte 4, then the parts
// of the class name.
MgErr OldTDReader::ReadObject(const uint8_t* id, const Body& body, TDQXObjOMIdImp& object) const {
    const uint16_t classId = OldTDWord(id + 2);
    object.SetClassID(classId == 45 && m_version < 0x08002126 ? 41 : classId);
    // Asks for the id as it was stored, which may differ from the one in the record. An element of
    // a class without data is ignored, and void means that there is none.
    const bool hasData = QXObjClassHasData(object.ClassID());
    if (!body.elts.empty() && hasData && SkipTypedefPrefix(body.elts[0])[2] != kTCVoid)
        if (const MgErr err = object.SetElementTD(Read(body.elts[0]).Canonical())) return err;
    if (!body.tail) return kErrNone;
    const uint32_t count = OldTDLong(body.tail);
    // Count 1: a code without a name.
    if (count < 2 || body.tail[4] != 4) return count == 1 ? kErrNone : kErrBadFlattened;
    uint32_t code = OldTDLong(body.tail + 5);
    // Older versions stored the code in the opposite byte order.
    if (m_version < 0x08006117) code = __builtin_bswap32(code);
    object.SetLibraryCode(code);
    QualifiedName className;
    const uint8_t* name = body.tail + 9;
    // The count includes the code, so a count of 3 means two names. Each is added at the end,
    // which keeps their order.
    for (uint32_t i = 1; i < count; i++, name += 1 + *name)
        if (const MgErr err = className.Insert(name, className.Size())) return err;
    return object.SetClassName(className);
}

// An event has 8 bytes with its numbers, followed directly by the record of its type. The next
// event therefore begins where that record ends, which is found by the record's size word.
MgErr OldTDReader::ReadEvents(const uint8_t* id, const Body& body, TDEventRegOMIdImp& events) const {
    const uint16_t count = OldTDWord(id + 4);
    const uint8_t* event = id + 6;
    if (const MgErr err = events.Reserve(count)) return err;
    for (uint32_t i = 0; i < count; i++) {  // the last event may have no type
        // Without a record, the event gets the void type.
        const TDImpPtr type = i < body.elts.size() ? Read(body.elts[i]).Canonical() : GetVoidTDR();
        if (const MgErr err =
                events.AppendEvent(static_cast<int16_t>(OldTDWord(event + 2)), OldTDLong(event + 4), type))
            return err;
        if (i < body.elts.size()) event = body.elts[i] + OldTDWord(body.elts[i]);
    }
    return kErrNone;
}

// u16 flags | u32 number of the context, for readers without one | packed class name. Old saved types have the same
// fields only once.
MgErr OldTDReader::ReadClassInst(const uint8_t* id, const uint8_t* end, TDOMIdImp& instance) const {
    constexpr uint32_t kVersionWithTheseFields = 0x08502034;
    static constexpr uint8_t kOldRoot[] =
        "\x0B"
        "Flow Object",
                             kRoot[] = "\0\0\0\0\0\0\x0DQarnix Object";
    // The root class had another name before this version. The prepared bytes then stand in for
    // the whole record: six zeros for the flags and the context, and the present name with its
    // length of 13.
    const bool oldRoot = m_version < 0x08006022 && !PStrCmp(id + 8, kOldRoot);
    MemInputBuf in(oldRoot ? kRoot : id + 2, oldRoot ? sizeof kRoot : end - id - 2);
    // The context of the caller goes first; the number in the record is used only without one.
    TDDataReader reader(&in, kVersionWithTheseFields, m_context ? m_context : QXContextFromId(OldTDLong(id + 4)),
                        GetNativeEndianizer());
    if (const MgErr err = instance.UnflattenOMId(reader)) return err;
    // The root class is common to all contexts, so its id mustn't be tied to the one that was just
    // read.
    if (!PStrCmp(oldRoot ? kRoot + 6 : id + 8, kRoot + 6)) instance.SetContext(TDUDClassInstOMIdImp::kAnyContext);
    return kErrNone;
}

}  // namespace

TDImpPtr ConvertOldTDToTDR(const void* record, uint64_t context, uint32_t version, size_t available) {
    const auto* start = static_cast<const uint8_t*>(record);
    // The whole record is checked before anything is read, since the reader follows sizes and
    // counts without testing them all again. Limiting the size also keeps the end pointer valid
    // when available is SIZE_MAX.
    if (!record || !OldTDWalker(version).Walk(start, start + std::min(available, kLargestOldTD))) return {};
    try {
        return OldTDReader(version, context).Read(start).Canonical();
    } catch (const std::bad_alloc&) {
        return {};
    }
}

// Reads an id that stands alone, without the record of a refnum around it.
TDOMIdImpPtr ConvertOldOMIdToTDOMId(const void* id, size_t available, uint64_t context, uint32_t version) {
    const auto* start = static_cast<const uint8_t*>(id);
    const size_t size = OldOMIdSize(id, available, version);
    // The size is 0 for a damaged id, so ListOMId below only gets ids that have passed this test.
    if (!size) return {};
    try {
        OldTDWalker::Body body;
        OldTDWalker(version).ListOMId(start, start + size, &body);
        const TDOMIdImpPtr read = OldTDReader(version, context).ReadOMId(start, start + size, 0, body);
        return read ? read->MakeCanonical() : read;
    } catch (const std::bad_alloc&) {
        return {};
    }
}
