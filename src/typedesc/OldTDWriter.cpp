// Writes types as old records, in the layout of a given version.
#include <cstring>
#include <new>
#include <string>

#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "tdcore/QXData.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDAutoOMId.h"
#include "tdcore/TDDotNetRefnum.h"
#include "tdcore/TDEventRegOMId.h"
#include "tdcore/TDFixedPoint.h"
#include "tdcore/TDFunction.h"
#include "tdcore/TDMeasureData.h"
#include "tdcore/TDNumericImp.h"
#include "tdcore/TDOMIdKinds.h"
#include "tdcore/TDOther.h"
#include "tdcore/TDQXObjOMId.h"
#include "tdcore/TDRefnumImp.h"
#include "tdcore/TDString.h"
#include "tdcore/TDTag.h"
#include "tdcore/TDUDClassInst.h"
#include "typedesc/Above.h"
#include "typedesc/ObjectClasses.h"
#include "typedesc/OldTD.h"
#include "typedesc/OldTDWalker.h"

namespace {

// Appends a record to a byte vector in a single pass from front to back. Record writes the frame
// of a type, Body and its helpers write what the type code calls for, and Record is called again
// for the types within. Sizes aren't known in advance: Begin leaves room for one and EndAt fills
// it in later. An error only sets m_failed, which is never reset, and Write looks at it at the
// end, so bytes that are still written after an error don't matter.
class OldTDWriter {
public:
    OldTDWriter(uint32_t version, uint32_t options, std::vector<uint8_t>* record)
        : m_version(version), m_options(options), m_bytes(*record) {}
    // The size is tested once more here because Record tests it only on entry: texts or numbers
    // written later can still take the record beyond 65535 bytes.
    bool Write(const TDImpPtr& type) {
        Record(type);
        return !m_failed && m_bytes.size() <= kLargestOldTD;
    }

private:
    // Appends the first two bytes of the value as they lie in memory, which relies on a
    // little-endian machine. Higher bits are dropped silently. So a count above 65535 must either
    // be checked, or come with at least one byte per item, so that the size limit rejects the
    // record.
    void Word(uint32_t value) { Append(&value, 2); }
    void Long(uint32_t value) { Append(&value, 4); }
    void Append(const void* bytes, size_t size) {
        const auto* first = static_cast<const uint8_t*>(bytes);
        m_bytes.insert(m_bytes.end(), first, first + size);
    }
    void Double(const FXP& value) {
        const double number = value.ToDouble();
        Append(&number, sizeof number);
    }
    void Text(const void* bytes, size_t length) {  // writes up to 255 bytes, without padding
        // A longer text is cut, not refused: of 300 bytes the first 255 are kept.
        length = length < 255 ? length : 255;
        m_bytes.push_back(static_cast<uint8_t>(length));
        Append(bytes, length);
    }
    void Pad() {  // records begin at even offsets
        if (m_bytes.size() & 1) m_bytes.push_back(0);
    }
    void PaddedText(const void* bytes, size_t length) {
        Text(bytes, length);
        Pad();
    }
    // A null text is written like an empty one: a zero length byte and, when it stood at an even
    // offset, one byte of padding.
    void PaddedText(ConstPStr text) { text ? PaddedText(text + 1, *text) : PaddedText("", 0); }
    void PaddedText(const char* text) { text ? PaddedText(text, std::strlen(text)) : PaddedText("", 0); }
    // Returns an offset and not a pointer, because the vector may move its bytes as it grows.
    size_t Begin() {  // begins a record, whose size EndAt stores
        Word(0);
        return m_bytes.size() - 2;
    }
    // The size counts from the size word itself up to the current end. A second call for the same
    // start replaces the first size. Sizes above 65535 lose their high bits here, but Write
    // rejects such a record anyway, since the vector never shrinks while writing.
    void EndAt(size_t start) {
        const size_t size = m_bytes.size() - start;
        std::memcpy(&m_bytes[start], &size, 2);
    }

    void Record(const TDImpPtr& type);
    void Body(const TDImpPtr& type, uint16_t code);
    // In memory this is 04 00 00 00: a size word of 4 and a type word of 0, and thus a whole
    // record without body or label.
    void VoidRecord() { Long(4); }
    void Numeric(const TDBasicNumericImp& number);
    void FixedPoint(const TDFixedPointImp& number);
    void Array(const TDArrayBaseImp& array);
    void Elts(const TDImpPtr& type);
    void Function(const TDImpPtr& type);
    void OMId(const TDOMIdImpPtr& id);
    void Container(const TDImpPtr& element);
    void Automation(const TDAutoOMIdImp& id);
    void DotNet(const DNTypeName* type);
    void Object(const TDQXObjOMIdImp& id);
    void Events(const TDEventRegOMIdImp& id);
    void ClassInst(const TDOMIdImp& id);

    uint32_t m_version, m_options;
    std::vector<uint8_t>& m_bytes;
    uint32_t m_depth = 0;
    bool m_failed = false;
};

// Writes the size, type word, body and label of a type. With a type definition this gives two
// nested records: the outer one has the prefix, the time stamp, the last part of the definition's
// name, the inner record and the label.
void OldTDWriter::Record(const TDImpPtr& type) {
    const bool wrapped = type.HasTypedef() && !(m_options & kOldTDNoTypedefs);
    // A type definition costs two levels because it makes two nested records. So 128 of them
    // within each other reach the limit of 256, and one more level fails.
    const uint32_t levels = wrapped ? 2 : 1;
    // Types share their parts, but records repeat them. So writing ends as soon as the record is too large.
    if (m_failed || !type || m_bytes.size() > kLargestOldTD || m_depth + levels > kMostNestedOldTDs) {
        m_failed = true;
        return;
    }
    m_depth += levels;
    // The saved code can differ from that of the type, for example when a view is written as a
    // plain array. That is why Body gets the code as an argument and doesn't ask the type for it
    // again.
    uint16_t code = type.TypeCode();
    if (code == kTCSubArray && (m_options & kOldTDNoViews)) code = kTCArray;
    if (code == kTCSubString && (m_options & kOldTDNoViews)) code = kTCString;
    if (code == kTCBoolean && m_version < 0x04502004) code = kTCBooleanU16;
    if (code == kTCFixedPoint && (m_options & kOldTDForData)) code = kTCFloat64;

    uint16_t label = (type.HasName() ? kOldTDNamed : 0) | (type.GetFlag3() ? kOldTDFlag3 : 0);
    const size_t start = Begin();
    size_t inner = start;
    if (wrapped) {
        const TDTypedefImp& typedefAttr = *type.GetTypedef();
        const std::string& name = typedefAttr.Name().Last();
        Word(kTCTypedefPrefix | label);
        Long(typedefAttr.TimeStamp());
        PaddedText(name.data(), name.size());
        inner = Begin();
        // The label stands behind the inner record, so only the outer type word may announce it.
        label = 0;
    }
    // The bit 0x0200 has two uses: it marks ephemeral types and holds the flag of a Boolean.
    // Functions replace it with their own five bits, 0x1F00, which don't touch the label bits
    // 0x4000 and 0x8000.
    uint16_t flags = type->Flags() & kTDEphemeral || (type.IsBoolean() && GetBooleanFlag(type)) ? kOldTDEphemeral : 0;
    if (type.IsFunction()) flags = FunctionFlags(type) & 0x1F00;
    Word(code | flags | label);
    Body(type, code);
    Pad();
    // The inner size has to be set before the label is written, and the outer one after it.
    // Without a type definition both offsets are the same, and the second call corrects the first:
    // for a Boolean with the label "ab" the size is 4 at first, and then 8 with the padded text.
    EndAt(inner);
    if (type.HasName()) PaddedText(type.GetName());
    EndAt(start);
    m_depth -= levels;
}

void OldTDWriter::Body(const TDImpPtr& type, uint16_t code) {
    switch (code) {
        case kTCVoid:
        case kTCBooleanU16:
        case kTCBoolean:
        case kTCCStr:
        case kTCPStr:
        case kTCPtr:
        case kTCInterfaceToData:
        // Fixed-point types written with kOldTDForData also arrive here. They must leave without a
        // body, since their type word no longer announces a fixed-point one.
        case kTCFloat64:
            break;
        case kTCString:
        case kTCPath:
        case kTCPict:
        case kTCSubString:
            if (m_version >= kOldTDStringKinds) Long(StringKind(type));
            break;
        // Each field has a version test of its own. For 0x05000000 the text kind is written, but
        // neither the tag type nor a class name.
        case kTCTag:
            if (m_version >= kOldTDStringKinds) Long(StringKind(type));
            if (m_version >= kOldTDTagTypes) Word(TagType(type));
            if (type.IsUserDefinedTag() && m_version >= kOldTDTagTexts) PaddedText(TagClassName(type));
            break;
        case kTCArray:
        case kTCArrayDataPtr:
        case kTCSubArray:
        case kTCArrayInterface:
            Array(static_cast<const TDArrayBaseImp&>(*type));
            break;
        case kTCCluster:
        case kTCMap:
            Word(type.NumElts());
            Elts(type);
            break;
        // A set has the layout of a cluster with one element: the count 1, then the record of the
        // element.
        case kTCSet:
            Word(1);
            Record(GetEltTDRFromContainer(type));
            break;
        case kTCVariant:
            if (m_version < kOldTDPlainVariants) Word(1);
            break;
        case kTCMeasureData:
            Word(MeasureDataKind(type));
            Record(MeasureElementTD(type));
            break;
        case kTCComplexFixedPoint:
        case kTCFixedPoint:
            FixedPoint(static_cast<const TDFixedPointImp&>(*type));
            break;
        case kTCBlock:
            Long(type.BlockSize());
            break;
        case kTCAlignedBlock:
            Long(type.BlockSize());
            Word(type.BlockAlignment());
            break;
        case kTCRepeatedBlock:
            // The size limit can't catch a count that is too large for the word, because the
            // element is written just once, whatever the count is.
            if (type.RepeatCount() > UINT16_MAX) m_failed = true;
            Word(type.RepeatCount());
            [[fallthrough]];
        case kTCTypeBlock:
        case kTCVoidBlock:
        case kTCPtrTo:
            // A reader expects a record in this place, so a block without an element type gets a
            // void one.
            if (const TDImpPtr& element = GetEltTDRFromContainer(type))
                Record(element);
            else
                VoidRecord();
            break;
        case kTCRefnum:
            OMId(GetOMIdPtr(type));
            break;
        case kTCExtData:
            Word(type.IsOleVariant() ? 1 : type.IsIDispatch() ? 2 : 3);
            break;
        case kTCFunction:
            Function(type);
            break;
        case kTCPolyVI:
            Long(PolyVITimeStamp(type));
            break;
        default:
            if (type.IsBasicNumeric()) return Numeric(static_cast<const TDBasicNumericImp&>(*type));
            DbgMsg(kDWarn) << "Flattening unsupported type";
            m_failed = true;
    }
}

// Relies on the order of the type codes: plain numbers up to kTCComplexExt, then enums up to
// kTCEnumUInt32, then numbers with units. Plain ones have no body. The attribute is used without a
// test, so the type must have the one that its code calls for.
void OldTDWriter::Numeric(const TDBasicNumericImp& number) {
    if (number.TypeCode() <= kTCComplexExt) return;
    if (number.TypeCode() <= kTCEnumUInt32) {
        const TDEnumImp& items = *number.EnumAttr();
        // The count needs no range check: each item takes at least its length byte, so 65536 items
        // already exceed the largest record. The items aren't padded one by one. "On" and "Off"
        // take 3 + 4 = 7 bytes, and Record adds a single byte behind them.
        Word(items.NumItems());
        for (uint32_t i = 0; i < items.NumItems(); i++) Text(items.ItemName(i) + 1, *items.ItemName(i));
        return;
    }
    Word(number.UnitsAttr()->NumUnits());
    for (const auto& [unit, exponent] : number.UnitsAttr()->Units()) {
        Word(static_cast<uint16_t>(unit));
        Word(static_cast<uint16_t>(exponent));
    }
}

// The body always takes 2 + 2 + 4 + 3 * 8 = 32 bytes, which makes a record of 36 bytes without a
// label.
void OldTDWriter::FixedPoint(const TDFixedPointImp& number) {
    Word(number.EncodingFlags());
    Word(number.NumBits());
    Long(static_cast<uint32_t>(number.IntegerWordLength()));
    Double(number.RangeMin());
    Double(number.RangeMax());
    Double(number.RangeDelta());
}

// Dimensions are stored as they are, including the code for a variable size. A fixed array of 3 by
// 4 gives the words and longs 2, 3, 4, and then the record of its element.
void OldTDWriter::Array(const TDArrayBaseImp& array) {
    if (array.NumDims() > UINT16_MAX) m_failed = true;
    Word(array.NumDims());
    for (const int32_t size : array.Dims()) Long(static_cast<uint32_t>(size));
    Record(array.Elt());
}

void OldTDWriter::Elts(const TDImpPtr& type) {
    for (uint32_t i = 0; i < type.NumElts() && !m_failed; i++) Record(GetEltTDR(type, i));
}

void OldTDWriter::Function(const TDImpPtr& type) {
    const uint32_t terminals = type.NumElts();
    Word(terminals);
    Word(FunctionPaneInfo(type).Raw());
    // One word for each terminal, in the order of the records that follow. The mask depends on the
    // version that will read them.
    for (uint32_t i = 0; i < terminals; i++) Word(MaskFunctionPtabEntry(FunctionPtabEntry(type, i), m_version));
    Elts(type);
    if (!(FunctionFlags(type) & kFunctionHasTimestamp)) return;
    uint32_t times[2];
    FunctionTimestamp(type, &times[0], &times[1]);
    // Each time gets a small record of its own with 2 + 2 + 4 = 8 bytes. The number of terminals
    // written above doesn't include these two.
    for (const uint32_t time : times) {
        Word(8);
        Word(kTCPolyVI);
        Long(time);
    }
}

// Writes the id of a refnum: u16 kind, and the data of this kind.

void OldTDWriter::OMId(const TDOMIdImpPtr& id) {
    if (!id) {
        m_failed = true;
        return;
    }
    Word(id->Kind());
    if (id->IsBasicOMId()) return;
    // This test has to come before the one for containers: object refnums hold an element too, but
    // need their class id and, in newer versions, flags in front of it.
    if (id->IsQXObjOMId()) return Object(static_cast<const TDQXObjOMIdImp&>(*id));
    if (id->IsContainerBaseOMId()) return Container(ElementTDOf(id));
    if (id->IsUserDefinedOMId()) {
        PaddedText(OMIdTypeName(id));
        return PaddedText(IOClassName(id));
    }
    if (id->IsIVIOMId() &&
        m_version >= kOldTDIVINames) {  // the name is inside of a text, with room for sub-types at the end
        const char* name = IOClassName(id) ? IOClassName(id) : "";
        // The outer length counts the inner length byte, the name and the final zero. A name of 7
        // bytes gives 9, 7, the name, 0. The limit is 253 because 253 + 2 is the largest value of
        // the outer byte. Older versions go on to the tests below instead.
        const size_t length = std::strlen(name) < 253 ? std::strlen(name) : 253;
        m_bytes.push_back(static_cast<uint8_t>(length + 2));
        Text(name, length);
        m_bytes.push_back(0);
        return;
    }
    if (id->IsIOBaseOMId()) return PaddedText(IOClassName(id));
    if (id->IsAutoOMId()) return Automation(static_cast<const TDAutoOMIdImp&>(*id));
    if (id->IsEventRegOMId()) return Events(static_cast<const TDEventRegOMIdImp&>(*id));
    if (id->IsUDClassInstOMId()) return ClassInst(*id);
    if (id->IsDotNetOMId()) return DotNet(static_cast<const TDDotNetOMIdImp&>(*id).Type());
    DbgMsg(kDWarn) << "Flattening unsupported refnum kind " << id->Kind();
    m_failed = true;
}

// A missing element is a void record in versions before kOldTDObjectFlags, and takes no bytes at
// all since then. Object calls this only for those older versions, so it always gets a record.
void OldTDWriter::Container(const TDImpPtr& element) {
    if (element)
        Record(element);
    else if (m_version < kOldTDObjectFlags)
        VoidRecord();
}

void OldTDWriter::Automation(const TDAutoOMIdImp& id) {
    const size_t start = m_bytes.size();
    // Room for two bytes that are known only at the end: the size, and the mark for static
    // refnums.
    Word(0);
    for (const int32_t role : {kGuidCoClass, kGuidClass, kGuidTypeLib}) {
        if (!id.HasGuid(role)) continue;
        Long(static_cast<uint32_t>(role));
        Append(&id.GetGuid(role), sizeof(QXGuidType));
    }
    // A version number of -1 means that there is none, and it is left out.
    for (const int32_t version : {id.MajorVersion(), id.MinorVersion()})
        if (version != -1) Long(static_cast<uint32_t>(version));
    // The size doesn't count its own byte. One GUID of 16 bytes and both version numbers give 2 +
    // 20 + 8 = 30 bytes, so 29 is stored. With all three GUIDs it is 69, which still fits.
    m_bytes[start] = static_cast<uint8_t>(m_bytes.size() - start - 1);
    m_bytes[start + 1] = id.IsStatic() ? 0x10 : 1;
}

void OldTDWriter::DotNet(const DNTypeName* type) {
    Word(type ? kOldTDDotNetClass : 1);
    if (!type) return;
    PaddedText(type->Assembly().FullName().c_str());
    PaddedText(type->TypeName().c_str());
}

void OldTDWriter::Object(const TDQXObjOMIdImp& id) {
    const TDImpPtr& element = id.GetElementTD();
    Word(id.ClassID());
    if (m_version < kOldTDObjectFlags) {
        // Classes that can have data get a record even when there is no element; the others get a
        // zero word.
        if (element || QXObjClassHasData(id.ClassID()))
            Container(element);
        else
            Word(0);
        return;
    }
    const QualifiedName& name = id.ClassName();
    // Bit 1 announces the element and bit 2 the class name. Without either, the id ends after this
    // word.
    Word((element ? 1 : 0) | (name.Size() ? 2 : 0));
    if (element) Record(element);
    if (!name.Size()) return;
    // The library code counts as the first text. A name with the parts "Lib" and "Cls" gives the
    // count 3 and 5 + 4 + 4 = 13 bytes, which the single Pad at the end makes 14.
    Long(static_cast<uint32_t>(name.Size() + 1));
    const uint32_t library = m_version < 0x08006117 ? __builtin_bswap32(id.LibraryCode()) : id.LibraryCode();
    Text(&library, sizeof library);
    for (int32_t i = 0; i < name.Size(); i++) Text(name[i].data(), name[i].size());
    Pad();
}

void OldTDWriter::Events(const TDEventRegOMIdImp& id) {
    const size_t start = Begin();
    Word(id.Count());
    for (uint32_t i = 0; i < id.Count() && !m_failed; i++) {
        const TDEventRegOMIdInfoImp& event = *id.EventAt(i);
        // The 8 counts this word, the flags and the code, 2 + 2 + 4. The record of the event's
        // type follows and isn't included, but the size at the start of the list covers it.
        Word(8);
        Word(static_cast<uint16_t>(event.EventFlags()));
        Long(event.EventCode());
        Record(event.EventType());
    }
    EndAt(start);
}

void OldTDWriter::ClassInst(const TDOMIdImp& id) {
    const auto& instance = static_cast<const TDUDClassInstOMIdImp&>(id);
    uint8_t name[256];
    instance.SavedName(name);
    Word(instance.ClassFlags());
    const uint64_t context = instance.GetContext();
    // A refnum that fits any context has no context id to ask for, so 0xFFFFFFFF is written in its
    // place.
    Long(context == TDUDClassInstOMIdImp::kAnyContext ? UINT32_MAX : QXContextGetId(context));
    PaddedText(name);
}

}  // namespace

// On success the vector holds just the one record; after a returned error it is empty. Earlier
// content is lost in both cases.
MgErr WriteOldTDRecord(const TDImpPtr& type, uint32_t version, uint32_t options, std::vector<uint8_t>* record) {
    record->clear();
    if (!type) return kErrBadArg;
    try {
        if (OldTDWriter(version, options, record).Write(type)) return kErrNone;
    } catch (const std::bad_alloc&) {
        record->clear();
        return kErrNoMemory;
    }
    // The size tells this failure from the others, so the vector may be cleared only after this
    // test.
    if (record->size() > kLargestOldTD)
        DbgMsg(kDWarnInternal) << "Can't flatten this type descriptor.  It would be too big!";
    record->clear();
    return kErrBadArg;
}

// Writes the whole record only to measure it, so this costs as much as a conversion. 0 means
// failure and can't be mistaken for a size, since even a void record has 4 bytes.
uint32_t CalcOldTDSize(const TDImpPtr& type, uint32_t version) {
    std::vector<uint8_t> record;
    return WriteOldTDRecord(type, version, 0, &record) ? 0 : static_cast<uint32_t>(record.size());
}

// The block belongs to the caller. Null can mean that the type couldn't be written or that there
// was no memory for the block.
UPtr ConvertTDRToOldTD(const TDImpPtr& type, uint32_t version) {
    std::vector<uint8_t> record;
    if (WriteOldTDRecord(type, version, 0, &record)) return nullptr;
    const UPtr block = DSNewPtr(record.size());
    if (block) std::memcpy(block, record.data(), record.size());
    return block;
}

// Nothing is copied on an error, so the buffer then keeps its content. kErrPastEnd doesn't tell
// the size needed; CalcOldTDSize gives it for the same type and version.
MgErr FlattenTDRToOldTD(void* buffer, size_t size, const TDImpPtr& type, uint32_t version) {
    std::vector<uint8_t> record;
    if (const MgErr err = WriteOldTDRecord(type, version, 0, &record)) return err;
    if (record.size() > size) return kErrPastEnd;
    std::memcpy(buffer, record.data(), record.size());
    return kErrNone;
}
