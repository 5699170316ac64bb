/*
 * Turns typed data into XML text, or just counts the bytes that the text would take. The writer
 * appends to a growing handle, to a fixed buffer or, when it has neither, to nothing but its
 * running length; once m_error is set, later writes store nothing. WriteData picks a tag from the
 * type code, opens the element, has WriteBody fill it and closes it, and containers call WriteData
 * again for what they hold. Null data stands for a type without a value and is passed down the
 * same way. Returned lengths can include text that was not stored, so callers must ask for the
 * writer's error at the end.
 */
#include "data/XMLDataWriter.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdarg>
#include <cstring>

#include "InterfaceToData/ArrayInterface.h"
#include "UDClass/UDClassXML.h"
#include "data/MeasurementData.h"
#include "data/XMLDataFormat.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MGSingleton.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/NumToText.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StackLeft.h"
#include "mgcore/Strings.h"
#include "qxrt/Paths.h"
#include "tdcore/GCollection.h"
#include "tdcore/LoadValue.h"
#include "tdcore/QxVariant.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDDotNetRefnum.h"
#include "tdcore/TDFixedPoint.h"
#include "tdcore/TDMeasureData.h"
#include "tdcore/TDOMIdKinds.h"
#include "tdcore/TDQXObjOMId.h"
#include "tdcore/TDRefnumImp.h"
#include "tdcore/TDUDClassInst.h"
#include "typedesc/ObjectClassIds.h"

namespace {

constexpr uint32_t kMostText = INT32_MAX - 4;  // the most text that fits into a long string
// Slack added to each resize, so that a run of short writes doesn't resize the handle each time.
constexpr uint32_t kGrowth = 4096;
constexpr int32_t kNumberSize = 254;

// The names of elements for numbers, by their plain type codes, and for enumerations.
constexpr const char* kNumberTags[] = {nullptr, "I8",  "I16", "I32", "I64", "U8",  "U16", "U32",
                                       "U64",   "SGL", "DBL", "EXT", "CSG", "CDB", "CXT"};
// Indexed by the type code minus kTCEnumUInt8, so the order must follow the codes. The table of
// number tags is indexed by the code itself, which is why it starts with an unused entry for 0.
constexpr const char* kEnumTags[] = {"EB", "EW", "EL"};

// Builds "<Val>text</Val>\n" in a buffer, and writes it at once.
class ValLine {
public:
    ValLine() { Put("<Val>", 5); }
    void Put(const char* text, size_t count) {
        std::memcpy(m_at, text, count);
        m_at += count;
    }
    // to_chars treats 8-bit types as numbers, so an int8_t of -5 gives "-5" and not a character,
    // and the result doesn't depend on the locale.
    template <class T>
    void PutInteger(T value) {
        m_at = std::to_chars(m_at, std::end(m_text), value).ptr;
    }
    void PutNumber(const void* value, uint16_t typeCode, int32_t format) {
        m_at += NumToTextEx(value, typeCode, format, m_at, kNumberSize, '.', nullptr);
    }
    // Returns the length of the line even if the writer couldn't store it. A value of 42 gives 5 +
    // 2 + 7 = 14.
    uint32_t Write(XMLDataWriter& writer) {
        Put("</Val>\n", 7);
        const auto count = static_cast<uint32_t>(m_at - m_text);
        writer.WriteBytes(m_text, count);
        return count;
    }

private:
    // Must hold two numbers, since a complex value may be put in as two parts: 2 * 254 = 508
    // bytes, plus 5 and 7 for the tags and 4 for " +" and " i", makes 524 of the 540 bytes.
    char m_text[2 * kNumberSize + 32];
    char* m_at = m_text;
};

// The 12 bytes of an empty Val element, which stand for a missing value.
uint32_t WriteNoValue(XMLDataWriter& writer) { return ValLine().Write(writer); }

// Chooses the format for a real number. Small numbers need an exponent, or they would lose digits.
int32_t RealFormat(const void* value, uint16_t typeCode) {
    bool small;
    // The number is copied out with memcpy, which works at any address, so packed data is fine
    // too.
    if (typeCode == kTCFloat32) {
        float number;
        std::memcpy(&number, value, sizeof number);
        small = number != 0 && std::fabs(number) < 0.1f;
    } else {
        double number;
        // An extended number is converted just to choose the form. The text is later made from the
        // original value, so no digits are lost here.
        if (typeCode == kTCFloat64) std::memcpy(&number, value, sizeof number);
        else ConvertNum(typeCode, value, kNumDouble, &number);
        // 0.05 gets the exponent form, 0.25 the fixed one. Zero is excluded by the first test, and
        // NaN fails the comparison, so both get the fixed form.
        small = number != 0 && std::fabs(number) < 0.1;
    }
    const int32_t decimals = XMLDecimals(typeCode);
    return small ? ExponentForm(decimals + 1) : FixedForm(decimals);
}

// Keeps null as null. Adding an offset to null would give a pointer that no longer looks like a
// missing value to the methods further down.
const void* Behind(const void* data, size_t offset) {
    return data ? static_cast<const uint8_t*>(data) + offset : nullptr;
}

// Calls visit for each element of a set or a map.
template <class Collection, class Visit>
MgErr ForEach(const Collection& collection, Visit visit) {
    struct Iterator {
        explicit Iterator(const Collection& of) : collection(of), error(of.NewIterator(&cell)) {}
        // Disposes of the iterator on every way out, also when visit throws.
        ~Iterator() {
            if (cell) collection.DisposeIterator(&cell);
        }
        const Collection& collection;
        // Must be declared before error. Members are initialized in this order, and the
        // initializer of error has NewIterator fill in cell; the other way round, nullptr would
        // overwrite the new iterator.
        GIterator cell = nullptr;
        MgErr error;
    } iterator(collection);
    // The result tells only whether the iteration could start. If visit stops it, the result is
    // still kErrNone, so visit has to keep its own error.
    if (iterator.error) return iterator.error;
    for (collection.IterBegin(iterator.cell); !collection.IterAtEnd(iterator.cell); collection.IterNext(iterator.cell))
        if (!visit(iterator.cell)) break;
    return kErrNone;
}

}  // namespace

const char* XMLObjectRefnumType(const TDImpPtr& type) {
    // The order matters, since a strict reference to a VI is also a reference to a VI.
    return type.QXObjRefnumQuery1()      ? "Application"
           : type.QXObjRefnumQuery5()    ? "Control"
           : type.QXObjRefnumQuery3()    ? "VI"
           : type.QXObjRefnumOMIdQuery() ? "StrictVI"
           : type.QXObjRefnumQuery6()    ? "StrictControl"
           : type.QXObjRefnumQuery7()    ? "Project"
           : type.QXObjRefnumQuery8()    ? "Scene"
                                         : "QX Object";
}

// ---- The text

XMLDataWriter::XMLDataWriter(UHandle text)
    : m_capacity(static_cast<uint32_t>(std::min<int64_t>(DSGetHandleSize(text), kMostText))),
      m_text(text ? *text : nullptr),
      m_handle(text) {}
// Writes into memory of a fixed size. There is no handle to grow, so text that doesn't fit ends in
// kErrPastEnd. With a null pointer the writer only counts.
XMLDataWriter::XMLDataWriter(void* text, uint32_t size)
    : m_capacity(text ? size : 0), m_text(static_cast<uint8_t*>(text)) {}
// Leaves the first four bytes of the handle for the string's count. The writer doesn't fill them
// in; FlattenToXML does that once the length is known.
XMLDataWriter::XMLDataWriter(LongString text)
    : m_text(*text.handle + sizeof(int32_t)), m_handle(text.handle), m_offset(sizeof(int32_t)) {}

// An error is merely logged here, so it must be read through Error() while the writer still
// exists.
XMLDataWriter::~XMLDataWriter() {
    if (m_error) DbgMsg(kDPrintf) << "XMLDataWriter finished with " << m_error << " error";
}

// Makes room for count more bytes, or sets m_error and returns false. It changes neither the
// length nor the text already written.
bool XMLDataWriter::_Reserve(uint32_t count) {
    if (m_error) return false;
    // Written as a subtraction because m_length + count could wrap around. m_length never exceeds
    // kMostText, so the difference can't.
    if (count > kMostText - m_length) {
        m_error = kErrNoMemory;
        return false;
    }
    const uint32_t needed = m_length + count;
    // Without text there is nothing to grow, but the limit above still applies, so counting fails
    // for a text that would be too long to write.
    if (!m_text || needed <= m_capacity) return true;
    if (!m_handle) {
        m_error = kErrPastEnd;
        return false;
    }
    // A long string grows by half, to keep the number of copies low for large texts; other handles
    // get just what is needed plus the slack. A long string that needs 10000 bytes gets room for
    // 15000 + 4096 = 19096, in a handle of 19100 bytes.
    const uint32_t room = m_offset ? std::min(needed + needed / 2, kMostText) : needed;
    if ((m_error = DSSetHandleSize(m_handle, size_t{m_offset} + room + kGrowth))) return false;
    // Resizing may move the block, so the pointer has to be fetched again.
    m_text = *m_handle + m_offset;
    // The handle may be larger than the capacity noted here. The cap keeps the text within what
    // the count of a long string can express.
    m_capacity = std::min(room + kGrowth, kMostText);
    return true;
}

// Inlined, so that text of a constant length is copied without a call.
[[gnu::always_inline]] inline void XMLDataWriter::Put(const char* text, uint32_t count) {
    // The quick path for text that fits. Counting, a full buffer and an earlier error all go to
    // _Reserve, which tells them apart.
    const bool hasRoom = m_text && !m_error && count <= m_capacity - m_length;
    if (!hasRoom && !_Reserve(count)) return;
    if (m_text) std::memcpy(m_text + m_length, text, count);
    m_length += count;
}

// Stores all of the bytes or none. Returns 0 on an error, unlike most of the other methods, which
// return the length that they meant to write.
uint32_t XMLDataWriter::WriteBytes(const void* bytes, uint32_t count) {
    if (!_Reserve(count)) return 0;
    // The test of count lets callers pass a null pointer along with a length of 0.
    if (m_text && count) std::memcpy(m_text + m_length, bytes, count);
    m_length += count;
    return count;
}

uint32_t XMLDataWriter::WriteFormatted(const char* format, ...) {
    char text[256];
    va_list args;
    va_start(args, format);
    const int32_t length = SPrintfv(text, sizeof text, format, static_cast<int32_t>(StrLen(format)), args);
    va_end(args);
    // SPrintfv may report a failure or more than the buffer holds. Clamping the length to 0..256
    // keeps WriteBytes from reading outside of text. The result isn't escaped.
    return WriteBytes(text, static_cast<uint32_t>(std::clamp<int32_t>(length, 0, sizeof text)));
}

// The first byte of the string is its length, so the text starts at the second byte and can
// contain zeros.
uint32_t XMLDataWriter::WritePStr(ConstPStr text) { return text ? WriteEscaped(text + 1, *text) : 0; }
uint32_t XMLDataWriter::WriteCStr(const char* text) {
    return text ? WriteEscaped(text, static_cast<int32_t>(StrLen(text))) : 0;
}

// Copies whole runs of plain characters and puts an entity between them. Returns the length after
// escaping: "a<b" gives 1 + 4 + 1 = 6. Quotes stay as they are, which is fine between tags but not
// within an attribute.
uint32_t XMLDataWriter::WriteEscaped(const void* bytes, int32_t count) {
    if (count <= 0) return 0;
    const auto* at = static_cast<const char*>(bytes);
    const char* const end = at + count;
    uint64_t length = 0;
    for (const char* run = at;; at++) {
        // The end is tested before the character is read, so the byte behind the text is never
        // touched. Reaching the end falls through, to flush the last run.
        if (at < end && *at != '<' && *at != '>' && *at != '&') continue;
        if (at > run) Put(run, static_cast<uint32_t>(at - run));
        length += static_cast<uint64_t>(at - run);
        if (at == end) return static_cast<uint32_t>(length);
        const char* const entity = *at == '<' ? "&lt;" : *at == '>' ? "&gt;" : "&amp;";
        Put(entity, StrLen(entity));
        length += StrLen(entity);
        // The next run starts behind the escaped character, so that the character itself isn't
        // copied as well.
        run = at + 1;
    }
}

// Writes the Name element even without a label, as an empty one, so each element opened here has
// the same shape. Needs a Close with the same tag.
void XMLDataWriter::Open(const char* tag, ConstPStr label) {
    Put("<");
    Put(tag, StrLen(tag));
    Put(">\n<Name>");
    if (label && *label) WritePStr(label);
    Put("</Name>\n");
}
void XMLDataWriter::Close(const char* tag) {
    Put("</");
    Put(tag, StrLen(tag));
    Put(">\n");
}
// Writes an element on a line of its own, without a name: "Sign" and "Signed" give
// <Sign>Signed</Sign>. Close adds the end of the line.
void XMLDataWriter::OpenLine(const char* tag, const char* text) {
    Put("<");
    Put(tag, StrLen(tag));
    Put(">");
    Put(text, StrLen(text));
    Close(tag);
}

// ---- Lines with a single value

template <class T>
uint32_t XMLDataWriter::WriteInteger(const T* data) {
    ValLine line;
    if (data) line.PutInteger(Load<T>(data));
    return line.Write(*this);
}
uint32_t XMLDataWriter::WriteI8(const int8_t* data) { return WriteInteger(data); }
uint32_t XMLDataWriter::WriteU8(const uint8_t* data) { return WriteInteger(data); }
uint32_t XMLDataWriter::WriteI16(const int16_t* data) { return WriteInteger(data); }
uint32_t XMLDataWriter::WriteU16(const uint16_t* data) { return WriteInteger(data); }
uint32_t XMLDataWriter::WriteI32(const int32_t* data) { return WriteInteger(data); }
uint32_t XMLDataWriter::WriteU32(const uint32_t* data) { return WriteInteger(data); }
uint32_t XMLDataWriter::WriteI64(const int64_t* data) { return WriteInteger(data); }
uint32_t XMLDataWriter::WriteU64(const uint64_t* data) { return WriteInteger(data); }
uint32_t XMLDataWriter::WriteBoolean(const uint8_t* data) {
    // Every nonzero byte counts as true and is written as 1.
    const uint8_t value = data && *data;
    return WriteInteger(data ? &value : nullptr);
}
uint32_t XMLDataWriter::WriteDimSize(int32_t size) {
    char text[48] = "<Dimsize>";
    // 9 is the length of the opening tag, and 11 that of the closing tag with its line end. A size
    // of 3 gives 9 + 1 + 11 = 21 bytes; the longest, with 11 characters, gives 31 of the 48.
    char* const end = std::to_chars(text + 9, std::end(text), size).ptr;
    std::memcpy(end, "</Dimsize>\n", 11);
    const auto count = static_cast<uint32_t>(end + 11 - text);
    WriteBytes(text, count);
    return count;
}
uint32_t XMLDataWriter::WriteNumElts(int32_t count) {
    char text[48] = "<NumElts>";
    char* const end = std::to_chars(text + 9, std::end(text), count).ptr;
    std::memcpy(end, "</NumElts>\n", 11);
    const auto length = static_cast<uint32_t>(end + 11 - text);
    WriteBytes(text, length);
    return length;
}

uint32_t XMLDataWriter::WriteReal(const void* data, uint16_t typeCode) {
    ValLine line;
    if (data) line.PutNumber(data, typeCode, RealFormat(data, typeCode));
    return line.Write(*this);
}
uint32_t XMLDataWriter::WriteSGL(const void* data) { return WriteReal(data, kTCFloat32); }
uint32_t XMLDataWriter::WriteDBL(const void* data) { return WriteReal(data, kTCFloat64); }
uint32_t XMLDataWriter::WriteEXT(const void* data) { return WriteReal(data, kTCFloatExt); }

uint32_t XMLDataWriter::WriteComplex(const void* data, uint16_t typeCode) {
    ValLine line;
    if (!data) return line.Write(*this);
    // The code of a complex type lies three above that of its parts, as CSG (12) and SGL (9) show
    // in the table of tags.
    const auto part = static_cast<uint16_t>(typeCode - 3);
    const void* const imaginary = Behind(data, static_cast<size_t>(NumTypeSize(part)));
    const int32_t format = RealFormat(data, part), second = RealFormat(imaginary, part);
    // One call can format both parts only with one format. For 0.05 + 2i the real part needs the
    // exponent form and the imaginary part the fixed one, so they are written one by one, in the
    // same layout.
    if (format == second) {
        line.PutNumber(data, typeCode, format);
    } else {
        line.PutNumber(data, part, format);
        line.Put(" +", 2);  // also before a negative number
        line.PutNumber(imaginary, part, second);
        line.Put(" i", 2);
    }
    return line.Write(*this);
}
uint32_t XMLDataWriter::WriteCSG(const void* data) { return WriteComplex(data, kTCComplex64); }
uint32_t XMLDataWriter::WriteCDB(const void* data) { return WriteComplex(data, kTCComplex128); }
uint32_t XMLDataWriter::WriteCXT(const void* data) { return WriteComplex(data, kTCComplexExt); }

template <class T>
uint32_t XMLDataWriter::WriteEnum(const TDImpPtr& type, const T* data) {
    uint32_t length = 0;
    const TDEnumImpPtr items = type.GetEnum();
    // The choices come before the value, which is written as a plain number and isn't checked
    // against them. A type without items gives just the value.
    for (uint32_t i = 0; items && i < items->NumItems(); i++) {
        constexpr char kOpen[] = "<Choice>", kClose[] = "</Choice>\n";
        Put(kOpen);
        // The 2 takes off the terminating zeros that sizeof includes. An item "Off" gives 9 + 11 -
        // 2 + 3 = 21.
        length += sizeof kOpen + sizeof kClose - 2 + WritePStr(items->ItemName(i));
        Put(kClose);
    }
    return length + WriteInteger(data);
}
uint32_t XMLDataWriter::WriteEnumU8(const TDImpPtr& type, const uint8_t* data) { return WriteEnum(type, data); }
uint32_t XMLDataWriter::WriteEnumU16(const TDImpPtr& type, const uint16_t* data) { return WriteEnum(type, data); }
uint32_t XMLDataWriter::WriteEnumU32(const TDImpPtr& type, const uint32_t* data) { return WriteEnum(type, data); }

uint32_t XMLDataWriter::WritePath(const void* data) {
    const Path path = data ? Load<Path>(data) : nullptr;
    if (!path) return WriteNoValue(*this);
    if (FIsAPathOfType(path, kNotAPathType)) {  // a fixed text, not the one in the user's language
        ValLine line;
        // The angle brackets are already entities, since ValLine copies its text without escaping.
        line.Put("&lt;Not A Path&gt;", 18);
        return line.Write(*this);
    }
    AutoDSHandle<LStrHandle> text;
    // A path that can't be converted fails the whole text instead of being written as an empty
    // one, which would look like a null path.
    if (const MgErr err = FPathToDSString(path, text.Var())) {
        SetError(err);
        return 0;
    }
    return WriteString(text.Var());
}

uint32_t XMLDataWriter::WriteString(const LStrHandle* data) {
    const LStrHandle text = data ? Load<LStrHandle>(data) : nullptr;
    // A null handle and an empty string give the same line, so a reader can't tell them apart.
    if (!text || (*text)->cnt <= 0) return WriteNoValue(*this);
    Put("<Val>");
    const uint32_t length = WriteEscaped((*text)->str, (*text)->cnt);
    Put("</Val>\n");
    // 12 is the length of both tags with the line end. The length before it is the escaped one.
    return length + 12;
}
uint32_t XMLDataWriter::WriteRawString(const LStrHandle* data) {
    const LStrHandle text = data ? Load<LStrHandle>(data) : nullptr;
    if (!text || (*text)->cnt <= 0) return WriteNoValue(*this);
    Put("<Val>");
    // The bytes are copied without escaping, so 5 bytes of text give 17 in all, whatever they
    // contain.
    WriteBytes((*text)->str, static_cast<uint32_t>((*text)->cnt));
    Put("</Val>\n");
    return static_cast<uint32_t>((*text)->cnt) + 12;
}

// ---- Elements

uint32_t XMLDataWriter::WriteData(const TDImpPtr& type, const void* data, bool classIds) {
    // The result is the growth of m_length, which covers nested elements at any depth without
    // adding up their results. After an error it stays at what was stored until then.
    const uint32_t start = m_length;
    uint16_t code = type.TypeCode();
    // The low four bits of a unit code are used as the code of the plain number, both for the tag
    // below and for WriteBody.
    if (code >= kTCUnitFloat32 && code <= kTCUnitComplexExt) code &= 15;  // units aren't written
    const ConstPStr label = type.GetName();
    // Stays for types that no branch below handles. WriteBody writes nothing for them, so such an
    // element has just its name.
    const char* tag = "Default";
    if (code >= kTCInt8 && code <= kTCComplexExt) tag = kNumberTags[code];
    else if (code >= kTCEnumUInt8 && code <= kTCEnumUInt32) tag = kEnumTags[code - kTCEnumUInt8];
    else if (code == kTCBoolean) tag = "Boolean";
    else if (code == kTCString || code == kTCPict) tag = "String";
    else if (code == kTCPath) tag = "Path";
    else if (code == kTCTag) tag = "DAQChannel";
    else if (code == kTCArray) tag = "Array";
    else if (code == kTCCluster) tag = "Cluster";
    else if (code == kTCVariant) tag = "QxVariant";
    else if (code == kTCSet) tag = "Set";
    else if (code == kTCMap) tag = "Map";
    else if (code == kTCArrayInterface) tag = "ArrayInterface";
    else if (code == kTCFixedPoint) return WriteFixedPoint(type, data);
    else if (code == kTCMeasureData) {
        WriteMeasureData(type, data, classIds);
        return m_length - start;
    } else if (code == kTCRefnum) {
        // Class instances, like fixed-point numbers and measure data, write their own tags, so
        // they return before the common Open and Close. Without data, only the name of the class
        // can be written.
        if (type.IsUDClassInst()) {
            if (data)
                WriteClassInstance(label, data);
            else
                WriteClass(type);
            return m_length - start;
        }
        tag = "Refnum";
    }
    Open(tag, label);
    WriteBody(type, code, data, classIds);
    Close(tag);
    return m_length - start;
}

// Takes the code apart from the type, because WriteData has already removed the unit from it; the
// type itself would still report the unit code. All branches must cope with null data.
void XMLDataWriter::WriteBody(const TDImpPtr& type, uint16_t code, const void* data, bool classIds) {
    switch (code) {
        case kTCInt8: WriteI8(static_cast<const int8_t*>(data)); break;
        case kTCInt16: WriteI16(static_cast<const int16_t*>(data)); break;
        case kTCInt32: WriteI32(static_cast<const int32_t*>(data)); break;
        case kTCInt64: WriteI64(static_cast<const int64_t*>(data)); break;
        case kTCUInt8: WriteU8(static_cast<const uint8_t*>(data)); break;
        case kTCUInt16: WriteU16(static_cast<const uint16_t*>(data)); break;
        case kTCUInt32: WriteU32(static_cast<const uint32_t*>(data)); break;
        case kTCUInt64: WriteU64(static_cast<const uint64_t*>(data)); break;
        case kTCFloat32: WriteSGL(data); break;
        case kTCFloat64: WriteDBL(data); break;
        case kTCFloatExt: WriteEXT(data); break;
        case kTCComplex64: WriteCSG(data); break;
        case kTCComplex128: WriteCDB(data); break;
        case kTCComplexExt: WriteCXT(data); break;
        case kTCEnumUInt8: WriteEnumU8(type, static_cast<const uint8_t*>(data)); break;
        case kTCEnumUInt16: WriteEnumU16(type, static_cast<const uint16_t*>(data)); break;
        case kTCEnumUInt32: WriteEnumU32(type, static_cast<const uint32_t*>(data)); break;
        case kTCBoolean: WriteBoolean(static_cast<const uint8_t*>(data)); break;
        case kTCString:
        case kTCTag: WriteString(static_cast<const LStrHandle*>(data)); break;
        case kTCPict: WriteRawString(static_cast<const LStrHandle*>(data)); break;
        case kTCPath: WritePath(data); break;
        case kTCArray: _WriteArray(type, static_cast<const UHandle*>(data), classIds); break;
        case kTCCluster: WriteCluster(type, data, classIds); break;
        case kTCVariant: WriteVariant(static_cast<const QxVariant* const*>(data), classIds); break;
        case kTCRefnum:
            WriteRefnumInfo(type, classIds);
            // Comes after the information on the refnum, which is written even without data.
            WriteRefnumValue(type, data);
            break;
        case kTCSet: WriteSet(type, data, classIds); break;
        case kTCMap: WriteMap(type, data, classIds); break;
        case kTCArrayInterface: _WriteArrayInterface(type, data ? Load<IUnknown*>(data) : nullptr, classIds); break;
        default: break;
    }
}

void XMLDataWriter::_WriteArray(const TDImpPtr& type, const UHandle* data, bool classIds) {
    const uint32_t nDims = type.NumDims();
    const TDImpPtr& element = GetEltTDRFromContainer(type);
    const UHandle array = data ? Load<UHandle>(data) : nullptr;
    const int32_t* const sizes = array ? reinterpret_cast<const int32_t*>(*array) : nullptr;
    int32_t overflow = 0;
    // Multiplies the sizes of all dimensions, so 2 by 3 gives 6. If the product overflows, nothing
    // of the array can be walked, and the text fails as a whole.
    const int64_t count = sizes ? NArrayElts(static_cast<int32_t>(nDims), sizes, &overflow) : 0;
    if (overflow) return SetError(kErrPastEnd);
    // An empty array still has one element, without a value, which tells the type.
    for (uint32_t i = 0; i < nDims; i++) WriteDimSize(count > 0 ? sizes[i] : 0);
    // A 0 by 5 array ends here too: both of its sizes are written as 0, followed by one element
    // without a value.
    if (count <= 0) {
        WriteData(element, nullptr, classIds);
        return;
    }
    // The elements follow the sizes, at the next offset that suits their alignment. With two
    // dimensions the sizes take 8 bytes, so doubles start at offset 8 and go on in steps of 8. The
    // pointer holds only as long as the array's handle isn't resized meanwhile.
    const uint8_t* at = *array + element.AlignOffset(4 * nDims);
    const uint32_t step = element.DataSize();
    for (int64_t i = 0; i < count && !m_error; i++, at += step) WriteData(element, at, classIds);
}

void XMLDataWriter::_WriteArrayInterface(const TDImpPtr& type, IUnknown* array, bool classIds) {
    // A missing array is logged but is no error: the element keeps its tags and name, and the rest
    // of the text is still written.
    if (!array) {
        DbgMsg(kDWarnInternal) << "XMLDataWriter::_WriteArrayInterface : no array";
        return;
    }
    // Arrays of the engine are written whole. Those that others provide have no handle, and are left out.
    UHandle* handle = nullptr;
    if (FindArrayHandle(array, &handle) < 0) {
        DbgMsg(kDWarnInternal) << "XMLDataWriter::_WriteArrayInterface : ap was not a CQXArray";
        return;
    }
    _WriteArray(type, handle, classIds);
}

// Writes the elements in the order of the type. Without data each one gets null, so the text still
// shows the full structure; with data each is found at its own offset, which includes any padding.
void XMLDataWriter::WriteCluster(const TDImpPtr& type, const void* data, bool classIds) {
    const uint32_t count = type.NumElts();
    WriteNumElts(static_cast<int32_t>(count));
    for (uint32_t i = 0; i < count && !m_error; i++)
        WriteData(GetEltTDR(type, i), Behind(data, data ? type.EltOffset(i) : 0), classIds);
}

void XMLDataWriter::WriteVariant(const QxVariant* const* data, bool classIds) {
    const QxVariant* const variant = data ? Load<const QxVariant*>(data) : nullptr;
    // Variants can hold variants, and how deep they go depends on the data and not on the type.
    // Each level passes through here on its way back to WriteData, so this check ends the
    // recursion before the stack runs out.
    if (IsStackShort()) return SetError(kErrNoMemory);
    const bool withAttributes = m_options & kWithAttributes;
    if (variant) {
        // A variant without a type is written with the void type, so it still gets an element.
        WriteData(variant->Type() ? variant->Type() : GetVoidTDR(), variant->Data(), classIds);
        if (withAttributes && !m_error) m_error = _WriteAttributes(variant, classIds);
    } else if (withAttributes) {
        // A null variant leaves a trace only if attributes are asked for; otherwise nothing is
        // written between the tags.
        WriteData(GetVoidTDR(), nullptr, classIds);
    }
}

MgErr XMLDataWriter::_WriteAttributes(const QxVariant* variant, bool classIds) {
    if (!variant) return kErrBadArg;
    if (!variant->GetAttributeCount()) return kErrNone;
    Put("<Attributes>\n");
    for (const auto& [name, value] : variant->GetAttributes()) {
        // Entries without a name or a value are left out. If that applies to all of them, the
        // Attributes element is written empty.
        if (name.empty() || !value) continue;
        Put("<Name>");
        WriteEscaped(name.data(), static_cast<int32_t>(name.size()));
        Put("</Name>\n");
        // WriteVariant expects a pointer to the variant's pointer, hence the address. Each
        // attribute is a variant of its own, and can have attributes in turn.
        WriteData(GetVariantTDR(), &value, classIds);
    }
    Put("</Attributes>\n");
    return m_error;
}

void XMLDataWriter::WriteMeasureData(const TDImpPtr& type, const void* data, bool classIds) {
    // The lookup comes before any output, so an unknown kind leaves no opened element behind.
    const IMDTBase* const kind = GetMDTClass(MeasureDataKind(type));
    if (!kind) return SetError(kErrGeneric);
    Open(kind->GetName(), type.GetName());
    // The data is passed on unchanged, as that of the element type, which gives a complete element
    // nested in the one for the kind.
    WriteData(MeasureElementTD(type), data, classIds);
    Close(kind->GetName());
}

void XMLDataWriter::WriteSet(const TDImpPtr& type, const void* data, bool classIds) {
    // Unlike an array, a set without data gets neither a count nor a sample element. A null set,
    // in contrast, is written as an empty one with a count of 0.
    if (!data) return;
    const GSet* const set = Load<const GSet*>(data);
    WriteNumElts(set ? static_cast<int32_t>(set->Size()) : 0);
    if (!set) return;
    const TDImpPtr& element = GetEltTDRFromContainer(type);
    const MgErr err = ForEach(*set, [&](GIterator at) {
        WriteData(element, set->IterElement(at), classIds);
        // Ends the iteration once the writer has failed. ForEach reports no error then, so the one
        // in m_error stays as it is.
        return !m_error;
    });
    if (err) SetError(err);
}

void XMLDataWriter::WriteMap(const TDImpPtr& type, const void* data, bool classIds) {
    if (!data) return;
    const GMap* const map = Load<const GMap*>(data);
    WriteNumElts(map ? static_cast<int32_t>(map->Size()) : 0);
    if (!map) return;
    const MgErr err = ForEach(*map, [&](GIterator at) {
        Put("<KeyValPair>\n");
        // Element 0 of a map's type is the key and element 1 the value. Both are written as full
        // elements, in this order, within one pair.
        WriteData(GetEltTDR(type, 0), map->IterKey(at), classIds);
        WriteData(GetEltTDR(type, 1), map->IterValue(at), classIds);
        Put("</KeyValPair>\n");
        return !m_error;
    });
    if (err) SetError(err);
}

// ---- Fixed-point numbers

uint32_t XMLDataWriter::WriteFixedPoint(const TDImpPtr& type, const void* data) {
    const uint32_t start = m_length;
    Open("FXP", type.GetName());
    const bool isSigned = type.IsSigned();
    const uint32_t wordLength = type.NumBits();
    // Signed, since a fixed-point format can have a negative integer length, when even its highest
    // bit lies behind the binary point.
    const auto integerLength = static_cast<int16_t>(type.IntegerWordLength());
    const auto lengths = [&] {
        // to_chars adds no terminating zero, so each use below sets it. The longest number has 10
        // digits and fits.
        char text[16];
        *std::to_chars(text, std::end(text), wordLength).ptr = 0;
        OpenLine("WordLength", text);
        *std::to_chars(text, std::end(text), integerLength).ptr = 0;
        OpenLine("IntegerLength", text);
    };
    lengths();
    OpenLine("Sign", isSigned ? "Signed" : "Unsigned");
    // Without data the element ends after the format: the range and the delta are left out along
    // with the value.
    if (data) {
        // Converts a number that describes the type's range to the type's own format.
        const auto bits = [&](const FXP& number, bool asSigned) {
            // Saturating keeps a limit that lies just outside of the format at the nearest end of
            // the range, where wrapping could turn it into a number of the other sign.
            return number
                .Convert(static_cast<int32_t>(wordLength), integerLength, asSigned, kSaturate,
                         QuantizationMode::RoundHalfEven)
                .Bits();
        };
        // Writes the raw bits, not the scaled number: with 8 bits, 4 of them for the integer, 1.5
        // is 1.5 * 16 = 24, or 0x0000000000000018. Negative numbers get a minus sign and their
        // magnitude, so -5 is -0x0000000000000005. Negating as unsigned is defined even for the
        // lowest value.
        const auto number = [&](const char* tag, uint64_t value, bool withSign) {
            const bool negative = withSign && isSigned && static_cast<int64_t>(value) < 0;
            char text[24];
            snprintf(text, sizeof text, negative ? "-0x%016llx" : "0x%016llx",
                     static_cast<unsigned long long>(negative ? -value : value));
            OpenLine(tag, text);
        };
        // All 64 bits are read whatever the word length is, so the test for a negative number
        // relies on the sign being extended to the top bit.
        number("Val", Load<uint64_t>(data), true);
        number("Minimum", bits(type.RangeMin(), isSigned), true);
        number("Maximum", bits(type.RangeMax(), isSigned), false);
        Put("<Delta>\n");
        lengths();
        // Converted as unsigned, because the step is positive and may need the top bit: a signed
        // format of one bit holds just -1 and 0, and would lose a step of 1.
        number("Val", bits(type.RangeDelta(), false), false);
        Close("Delta");
    }
    Close("FXP");
    return m_length - start;
}

// ---- Refnums

uint32_t XMLDataWriter::WriteClassInstance(ConstPStr label, const void* data) {
    // Hands over this writer, so the class's text goes on in the same place and shares its length
    // and error, and passes the options along.
    return WriteUDClassDataXML(this, label, data, m_options);
}

// Writes a class without a value. It tells readers the type of an empty array in a variant.
void XMLDataWriter::WriteClass(const TDImpPtr& type) {
    std::string name;
    Open("Object", type.GetName());
    // ToString returns an error code, so the lines are written on success. If the name can't be
    // had, the element stays empty apart from its label.
    if (!GetTDQualifiedName(GetOMIdPtr(type)).ToString(&name)) {
        OpenLine("NumLevels", "1");
        Put("<Class>");
        WriteEscaped(name.data(), static_cast<int32_t>(name.size()));
        Put("</Class>\n");
    }
    Close("Object");
}

uint32_t XMLDataWriter::WriteRefnumInfo(const TDImpPtr& type, bool classIds) {
    const uint32_t start = m_length;
    const uint16_t kind = RefnumKindOf(type);
    // The kind is used as an index below, so one beyond the table must be caught first.
    if (kind >= kXMLRefnumKinds) {
        OpenLine("RefKind", "Unknown");
        return m_length - start;
    }
    OpenLine("RefKind", kXMLRefnumKindNames[kind]);
    if (type.IsUDRefnum()) {
        const TDOMIdRead<TDUserDefinedOMIdImp> id(GetOMIdPtr(type));
        // A missing type name gives an empty RefType, so the line is there for each user-defined
        // refnum.
        OpenLine("RefType", id && id->TypeName() ? id->TypeName() : "");
    } else if (type.IsQXObjRefnum()) {
        OpenLine("RefType", XMLObjectRefnumType(type));
        const char* const classId = classIds ? ObjectClassIdText(type.OMIdKind()) : nullptr;
        // Written only if the caller asked for class ids and the kind has one.
        if (classId && *classId) OpenLine("RefClsIdStr", classId);
    } else if (const TDOMIdRead<TDDotNetOMIdImp> id(GetOMIdPtr(type)); id && id->Type()) {
        Put("<DotNetType>\n");
        OpenLine("Name", id->Type()->TypeName().c_str());
        Close("DotNetType");
    }
    return m_length - start;
}

uint32_t XMLDataWriter::WriteRefnumValue(const TDImpPtr& type, const void* data) {
    const uint16_t kind = RefnumKindOf(type);
    ValLine line;
    if (!data || kind >= kXMLRefnumKinds) return line.Write(*this);
    if (XMLRefnumHasName(kind)) {
        AutoDSHandle<LStrHandle> name;
        const MgErr err = type.CopyDataConvert(GetStringTDR(), data, name.Var());
        // Running out of memory fails the whole text. Any other failed conversion just leaves this
        // refnum with an empty value, through the last line.
        if (err == kErrNoMemory) SetError(err);
        if (!err) return WriteRawString(name.Var());
    } else {
        char text[16];
        // A session's value means nothing outside of the process.
        const int32_t length = snprintf(text, sizeof text, "0x%08x", type.IsRCRefnum() ? 0 : Load<uint32_t>(data));
        // "0x" and eight digits make 10 characters, so a value of 0x1a2b becomes 0x00001a2b.
        line.Put(text, static_cast<size_t>(length));
    }
    return line.Write(*this);
}

// ---- Whole texts

MgErr FlatXMLSize(const TDImpPtr& type, const void* data, uint32_t* size, uint32_t options, bool classIds) {
    return TryMgErr([&] {
        // A writer without text runs through the same code as a real one but stores nothing, so
        // the size matches what would be written with the same options.
        XMLDataWriter writer;
        writer.SetOptions(options);
        *size = writer.WriteData(type, data, classIds);
        // The size has been set by now even if this is an error, and means something only with
        // kErrNone.
        return writer.Error();
    });
}

MgErr FlattenToXML(LStrHandle* text, const TDImpPtr& type, const void* data, uint32_t options, bool classIds) {
    uint32_t size;
    // Without a place for the text, the call just finds out whether the data can be written.
    if (!text) return FlatXMLSize(type, data, &size, options, classIds);
    // The text is written once, into another handle. Finding out its size first would format all numbers twice.
    AutoDSHandle<> written(DSNewHandle(sizeof(int32_t)));
    if (!written) return kErrNoMemory;
    const MgErr err = TryMgErr([&] {
        XMLDataWriter writer(XMLDataWriter::LongString{written.Get()});
        writer.SetOptions(options);
        size = writer.WriteData(type, data, classIds);
        return writer.Error();
    });
    // Returning here leaves the caller's string untouched, as the text so far is in a handle of
    // its own.
    if (err) return err;
    // Cuts off the slack from growing: 100 bytes of text leave a handle of 104.
    if (const MgErr failed = DSSetHandleSize(written.Get(), sizeof(int32_t) + size)) return failed;
    // Goes through the handle again, since the resize may have moved the block.
    reinterpret_cast<LStr*>(*written)->cnt = static_cast<int32_t>(size);
    // The caller's handle stays the same and gets the new contents, so other references to it
    // remain good; the old contents are freed with the local handle. A null string instead takes
    // over the local handle, and the caller then owns it.
    if (*text) return DSSwapHandles(reinterpret_cast<UHandle>(*text), written.Get());
    *text = reinterpret_cast<LStrHandle>(written.Release());
    return kErrNone;
}

XMLDataInterface* GetXMLDataInterface() { return &MGSingleton<XMLDataInterface>(); }

// ---- Single parts

namespace {

// Runs the same write either on the given writer or, if there is none, on one that only counts.
// The options apply to the counting writer alone; a given writer keeps its own, so both must agree
// for the lengths to match.
template <class Write>
uint32_t WriteOrCount(XMLDataWriter* writer, uint32_t options, Write write) {
    if (writer) return write(*writer);
    XMLDataWriter counter;
    counter.SetOptions(options);
    return write(counter);
}

}  // namespace

// The text is copied without escaping, so this is meant for markup. The count is simply its
// length.
uint32_t XMLWriteOrCountText(XMLDataWriter* writer, const char* text) {
    return writer ? writer->WriteBytes(text, StrLen(text)) : StrLen(text);
}
uint32_t XMLWriteOrCountPStr(XMLDataWriter* writer, ConstPStr text) {
    return WriteOrCount(writer, 0, [&](XMLDataWriter& w) { return w.WritePStr(text); });
}
uint32_t XMLWriteOrCountLStr(XMLDataWriter* writer, const LStrHandle* text) {
    // Checks both the pointer and the handle behind it, since the count is read through both.
    if (!text || !*text) return 0;
    return WriteOrCount(writer, 0, [&](XMLDataWriter& w) { return w.WriteEscaped((**text)->str, (**text)->cnt); });
}
uint32_t XMLWriteOrCountU32(XMLDataWriter* writer, uint32_t value) {
    return WriteOrCount(writer, 0, [&](XMLDataWriter& w) { return w.WriteFormatted("%u", value); });
}
// Widening keeps the value, so the digits are the same as for 16 bits.
uint32_t XMLWriteOrCountU16(XMLDataWriter* writer, uint16_t value) { return XMLWriteOrCountU32(writer, value); }
uint32_t XMLWriteOrCountI16(XMLDataWriter* writer, int16_t value) {
    return WriteOrCount(writer, 0, [&](XMLDataWriter& w) { return w.WriteFormatted("%d", value); });
}
uint32_t XMLWriteOrCountData(XMLDataWriter* writer, const TDImpPtr& type, const void* data, uint32_t options) {
    // Without a type there is nothing to write, not even an empty element.
    if (!type) return 0;
    return WriteOrCount(writer, options, [&](XMLDataWriter& w) { return w.WriteData(type, data, false); });
}
// Options of 0 do for counting, since WriteFixedPoint doesn't look at them.
uint32_t XMLWriteOrCountFixedPoint(XMLDataWriter* writer, const TDImpPtr& type, const void* data) {
    return WriteOrCount(writer, 0, [&](XMLDataWriter& w) { return w.WriteFixedPoint(type, data); });
}
uint32_t XMLWriteOrCountRefnumValue(XMLDataWriter* writer, const TDImpPtr& type, const void* data) {
    return WriteOrCount(writer, 0, [&](XMLDataWriter& w) { return w.WriteRefnumValue(type, data); });
}
uint32_t XMLWriteOrCountRefnumInfo(XMLDataWriter* writer, const TDImpPtr& type, bool classIds) {
    return WriteOrCount(writer, 0, [&](XMLDataWriter& w) { return w.WriteRefnumInfo(type, classIds); });
}
// The length that WriteEscaped would add, found without storing anything: "a&b" gives 1 + 5 + 1 =
// 7. A count of 0 or less gives 0.
uint32_t XMLEscapedLength(const void* bytes, int32_t count) { return XMLDataWriter().WriteEscaped(bytes, count); }
