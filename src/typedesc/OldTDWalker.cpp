/*
 * Walks an old type record field by field, checks that each field fits, and can swap its words and
 * longs in place between native and standard order. A table maps each type code to a string of
 * field letters, which Record interprets; tags and refnums have methods of their own because their
 * layout varies with kind and version. The methods share a cursor, a start for padding and an end,
 * which a nested record narrows and then restores. A failure sticks and ends the loops. When a
 * list is set, elements are noted and stepped over instead of entered.
 */
#include "typedesc/OldTDWalker.h"

#include <cstring>

#include "mgcore/DebugStream.h"
#include "tdcore/TDKinds.h"
#include "tdcore/TDOMIdImp.h"
#include "tdcore/TDTag.h"

namespace {

// w u16 | l u32 | c u16, how often fields behind a * occur | x text | t text without padding | u unit: u16 base, i16
// exponent | e record | n record, which conversion leaves alone when the count is 0 | s u32 length class of a text |
// g tag | v variant | b 32 bytes | r refnum id | p the times of a function: records of polymorphic VIs
constexpr struct {
    uint8_t first, last;  // type codes
    // A star applies to the one letter after it and uses the latest c. With a count of 2, "c*le"
    // reads the count, two longs and one element. An empty string is a known code without fields.
    const char* fields;
} kBodies[] = {
    {kTCVoid, kTCComplexExt, ""},
    {kTCEnumUInt8, kTCEnumUInt32, "c*t"},
    {kTCUnitFloat32, kTCUnitComplexExt, "c*u"},
    {kTCBooleanU16, kTCBoolean, ""},
    {kTCString, kTCString, "s"},
    {0x31, 0x31, "w"},  // a string of old versions
    {kTCPath, kTCPict, "s"},
    {kTCCStr, kTCPStr, ""},
    {kTCTag, kTCTag, "g"},
    {kTCSubString, kTCSubString, "s"},
    {kTCArray, kTCArrayDataPtr, "c*le"},
    {kTCSubArray, kTCSubArray, "c*le"},
    {kTCArrayInterface, kTCArrayInterface, "c*le"},
    {kTCCluster, kTCCluster, "c*e"},
    {0x52, 0x52, "c*e"},  // a cluster of old versions
    {kTCVariant, kTCVariant, "v"},
    {kTCMeasureData, kTCMeasureData, "we"},
    {kTCComplexFixedPoint, kTCFixedPoint, "b"},
    {kTCBlock, kTCBlock, "l"},
    {kTCTypeBlock, kTCVoidBlock, "e"},
    {kTCAlignedBlock, kTCAlignedBlock, "lw"},
    {kTCRepeatedBlock, kTCRepeatedBlock, "cn"},
    {kTCRefnum, kTCRefnum, "r"},
    {kTCSet, kTCSet, "we"},
    {kTCMap, kTCMap, "wee"},
    {kTCPtr, kTCPtr, ""},
    {kTCPtrTo, kTCPtrTo, "e"},
    {kTCExtData, kTCExtData, "w"},
    {kTCInterfaceToData, kTCInterfaceToData, ""},
    {kTCFunction, kTCFunction, "cw*w*ep"},
    {kTCTypedefPrefix, kTCTypedefPrefix, "lxe"},
    {kTCPolyVI, kTCPolyVI, "l"},
};

constexpr struct Fields {  // the fields by type code; null for an unknown code
    const char* of[256] = {};
    // Built at compile time, so a lookup is a plain index for any byte. The ranges include their
    // last code.
    constexpr Fields() {
        for (const auto& body : kBodies)
            for (uint32_t code = body.first; code <= body.last; code++) of[code] = body.fields;
    }
} kFields;

// Class 122 is written as 0x4055 for versions before kFirstWithClass122. Reading maps 0x4055 back
// to 122 for every version.
constexpr uint16_t kClassApplication = 1, kClass122 = 122, kClass122Then = 0x4055;
constexpr uint32_t kFirstWithClass122 = 0x08206014;

uint8_t* Writable(const uint8_t* at) { return const_cast<uint8_t*>(at); }  // callers that convert own the record

}  // namespace

// Does not check the bounds or move the cursor, so callers test Left() first. The result is in
// native order whatever the order of the record.
uint16_t OldTDWalker::Peek() const {
    const uint16_t value = OldTDWord(m_at);
    return IsStandard() ? __builtin_bswap16(value) : value;
}

// Takes a native value and stores it in the target order. Without a conversion it writes nothing.
void OldTDWalker::Put(const uint8_t* at, uint16_t value) const {
    if (!m_converts) return;
    if (m_order == kToStandard) value = __builtin_bswap16(value);
    std::memcpy(Writable(at), &value, sizeof value);
}

uint16_t OldTDWalker::Word() {
    if (Left() < 2) {
        Fail();
        return 0;
    }
    // The value is read before it is overwritten, and it is returned in native order, so callers
    // can use it as a count in both directions.
    const uint16_t value = Peek();
    Put(m_at, value);
    m_at += 2;
    return value;
}

uint32_t OldTDWalker::Long() {
    if (Left() < 4) {
        Fail();
        return 0;
    }
    uint32_t value = OldTDLong(m_at);
    const uint32_t other = __builtin_bswap32(value);
    // Both directions store the swapped bytes; only the result depends on the order. Standard
    // bytes 00 00 00 05 are stored as 05 00 00 00 and give 5.
    if (m_converts) std::memcpy(Writable(m_at), &other, sizeof other);
    m_at += 4;
    return IsStandard() ? other : value;
}

void OldTDWalker::Skip(size_t count) {
    if (Left() < count)
        Fail();
    else
        m_at += count;
}
void OldTDWalker::Text() {
    if (Left())
        Skip(size_t{1} + *m_at);
    else
        Fail();
}
void OldTDWalker::Pad() {
    // Evenness is counted from the start of the record, not from the address. A text of 4
    // characters takes 5 bytes and gets one more.
    if ((m_at - m_start) & 1) Skip(1);
}
void OldTDWalker::PaddedText() {
    Text();
    Pad();
}

bool OldTDWalker::Walk(const uint8_t* record, const uint8_t* limit) {
    Record(record, limit);
    return !m_failed;
}

// An identifier on its own has no size word, so its size is measured by walking it. It is 0 after
// a failure.
bool OldTDWalker::WalkOMId(const uint8_t* id, const uint8_t* limit, size_t* size) {
    m_at = m_start = id;
    m_end = limit;
    Refnum(0, true);
    *size = m_failed ? 0 : static_cast<size_t>(m_at - id);
    return !m_failed;
}

bool OldTDWalker::List(const uint8_t* record, const uint8_t* limit, Body* body) {
    m_list = body;
    return Walk(record, limit);
}

bool OldTDWalker::ListOMId(const uint8_t* id, const uint8_t* limit, Body* body) {
    size_t size;
    m_list = body;
    return WalkOMId(id, limit, &size);
}

bool OldTDWalker::EltFits() const {
    // A record is at least a size word and a type word, has an even size, and must end within what
    // is left of its container.
    if (Left() < 4) return false;
    const uint16_t size = Peek();
    return size >= 4 && !(size & 1) && size <= Left();
}

void OldTDWalker::Record(const uint8_t* record, const uint8_t* limit) {
    const uint8_t *outerStart = m_start, *outerEnd = m_end;
    m_start = m_at = record;
    m_end = limit;
    if (!EltFits() || m_depth == kMostNestedOldTDs) return Fail();
    // The size must be taken before Word rewrites it. From here on, fields are held to the
    // record's own end and cannot run into its neighbour.
    m_end = record + Peek();
    m_depth++;
    const uint8_t* end = m_end;
    // A record with an unknown code stays unchanged.
    const uint8_t code = record[IsStandard() ? 3 : 2];
    // The code is the low byte of the second word, so its place depends on the order. The lookup
    // comes before the first Word call because that one already writes.
    const char* field = kFields.of[code];
    if (!field) {
        ReportOldTDCode(code);
        return Fail();
    }
    Word();
    const uint16_t typeWord = Word();
    if (m_converts && code == kTCArrayInterface) DbgMsg(kDWarnInternal) << "TDStandardize : ???";
    uint16_t count = 0;
    for (; *field && !m_failed; field++) {
        uint32_t times = 1;
        // A count of 0 skips the field. For a function with a count of 3, "cw*w*ep" reads the
        // count, a word, three words, three elements and the times.
        if (*field == '*') {
            times = count;
            field++;
        }
        for (; times && !m_failed; times--) {
            switch (*field) {
                case 'c': count = Word(); break;
                case 'w': Word(); break;
                case 'l': Long(); break;
                case 't': Text(); break;
                case 'x': PaddedText(); break;
                case 'u': Word(), Word(); break;
                case 'b': Skip(32); break;
                case 'e': Elt(); break;
                case 'n': OptionalElt(!count); break;
                case 's':
                    if (m_version >= kOldTDStringKinds) Long();
                    break;
                case 'v':
                    if (m_version < kOldTDPlainVariants) Skip(2);
                    break;
                case 'g': Tag(); break;
                case 'r': Refnum(typeWord, false); break;
                case 'p':
                    if (m_list) m_list->tail = m_at;
                    // At most two records of 8 bytes are passed over, and their bytes are not
                    // converted.
                    for (int i = 0; i < 2 && (typeWord & 0x0800) && Left() >= 8 && m_at[2] == kTCPolyVI; i++) Skip(8);
                    break;
            }
        }
    }
    // The texts of an enum are padded only here, as a group: "On" and "Off" take 3 + 4 bytes and
    // one of padding.
    Pad();
    if (m_list) m_list->end = m_at;
    m_depth--;
    // What follows the fields, such as a name, is stepped over unconverted.
    m_at = end;
    m_start = outerStart;
    m_end = outerEnd;
}

void OldTDWalker::Elt() {
    // Without a list, the element is walked at once. With one, only its start is kept, and its
    // fields are neither checked nor converted.
    if (!m_list) return Record(m_at, m_end);
    if (!EltFits()) return Fail();
    m_list->elts.push_back(m_at);
    Skip(Peek());
}

// kept: the conversion leaves the element in its order.
void OldTDWalker::OptionalElt(bool kept) {
    // Outside native order a kept element is passed over by going to the end of the record.
    // Otherwise an element that is absent or does not fit is no error, and the cursor stays.
    if (kept && m_order != kNative)
        m_at = m_end;
    else if (EltFits())
        Elt();
}

void OldTDWalker::Tag() {
    if (m_version < kOldTDStringKinds) return;
    Long();
    if (m_version < kOldTDTagTypes) return;
    // In these versions the type word keeps its bytes through a conversion. Word swaps it all the
    // same, so the stored bytes are put back afterwards.
    const bool kept = m_version <= 0x07006053 || (m_version >= 0x08002014 && m_version <= 0x08002046);
    const uint8_t* at = m_at;
    const uint16_t stored = Left() >= 2 ? OldTDWord(at) : uint16_t{0};
    const uint16_t type = Word();
    if (kept && m_converts) std::memcpy(Writable(at), &stored, sizeof stored);
    if (type == kTagUserDefined && m_version >= kOldTDTagTexts && Left()) PaddedText();
}

void OldTDWalker::Refnum(uint16_t typeWord, bool alone) {
    const uint16_t kind = Word();
    switch (kind) {
        case kRefnumDataLog:
        case kRefnumNotifier:
        case kRefnumQueue:
        case kRefnumUserEvent: OptionalElt(alone); break;
        case kRefnumDataValue:
        case kRefnumFIFO: OptionalElt(true); break;
        case 6:
        case 10:
        case kRefnumTevrin:
        case kRefnumVisa:
        case kRefnumIVI:
        case kRefnumCallback:
            if (Left()) PaddedText();
            break;
        case kRefnumUserDefined:
        case kRefnumUserDefinedTag:
        case kRefnumUserDefinedTagFlatten:
            // Older versions leave out the first of the two texts when the type word has flag
            // 0x0100.
            if (m_version >= kOldTDTwoClassNames || !(typeWord & 0x0100)) PaddedText();
            PaddedText();
            break;
        case kRefnumAuto: Automation(); break;
        case kRefnumQXObj: ObjectRefnum(); break;
        case kRefnumEventReg: EventRegistration(); break;
        case kRefnumDotNet:
            // Bits 8 and 9 each announce one text: 0x0300 means two texts, 0x0200 only one.
            for (uint32_t texts = Word() >> 8 & 3; texts; texts >>= 1)
                if (texts & 1) PaddedText();
            break;
        case kRefnumUDClassInst: {
            const uint8_t* flags = m_at;
            Word();
            // Older records get their flags cleared on the way to native order. This comes after
            // Word, which would otherwise write the old flags over the zero.
            if (m_order == kToNative && m_version <= 0x08006038 && !m_failed) Put(flags, 0);
            Skip(4);
            PaddedText();
            break;
        }
        default:
            // A kind below kRefnumNone that is not listed has no further fields.
            if (kind >= kRefnumNone) Fail();
    }
}

// u8 number of following bytes | u8 0x10 when the class is fixed, else 1 | identifiers: u16 role, u16 0, GUID |
// versions, i32 each
void OldTDWalker::Automation() {
    const size_t length = Left() ? *m_at : 0;
    if (!length || Left() < 1 + length) return Fail();
    const uint8_t* end = m_at + 1 + length;
    if (m_order != kNative && length >= 16 && !HasLostAutomationClass(m_version)) {
        // After the second byte come identifiers of 20 bytes, so the remainder is the room for
        // versions: 0, 4 or 8 bytes. A length of 49 leaves 48, which is two identifiers and two
        // versions.
        const size_t versions = (length - 1) % 20;
        if (versions % 4 || versions > 8) {
            DbgMsg(kDWarn) << "Bad OMID Len in OleStandardize";
            return Fail();
        }
        // Each identifier is swapped as two longs and two words. Its last 8 bytes are single bytes
        // and keep their order.
        Skip(2);
        while (m_at + versions < end) Long(), Long(), Word(), Word(), Skip(8);
        while (m_at < end) Long();
    }
    m_at = end;
    Pad();
}

// u16 class | u16 flags | with flag 1 the type of the object's data | with flag 2 i32 count and texts without padding:
// the code of the library that defines the class, and the qualified class name. Older versions: u16 class | the type,
// or u16 0 without one
void OldTDWalker::ObjectRefnum() {
    const uint8_t* classAt = m_at;
    const uint16_t classId = Word();
    if (m_failed) return;
    // Word has already stored the converted class, so a mapped number has to overwrite it
    // afterwards.
    if (m_order == kToNative && classId == kClass122Then) Put(classAt, kClass122);
    if (m_order == kToStandard && classId == kClass122 && m_version < kFirstWithClass122) Put(classAt, kClass122Then);
    if (classId == kClassApplication) {
        if (Left()) Skip(2);
        return;
    }
    bool hasFlags;
    const uint16_t flags = ObjectFlags(&hasFlags);
    if (!hasFlags || (flags & 1)) {
        // A value below 4 cannot be the size of a record, so it marks a missing type and is
        // skipped.
        if (Left() >= 2 && Peek() < 4) Skip(2);
        OptionalElt(false);
    }
    if (flags & 2) {
        if (m_list) m_list->tail = m_at;
        for (uint32_t texts = Long(); texts && !m_failed; texts--) Text();
        Pad();
    }
}

// Reads the flags of an object refnum. Some versions saved them in native order, and some records mix the two layouts.
uint16_t OldTDWalker::ObjectFlags(bool* has) {
    *has = m_version >= kOldTDObjectFlags;
    if (Left() < 2) {
        *has = false;
        return 0;
    }
    const uint16_t stored = OldTDWord(m_at), swapped = __builtin_bswap16(stored);
    const bool unsure = m_version >= 0x08002124 && m_version <= 0x08002142;
    uint16_t flags = stored;
    if (IsStandard()) {
        const bool wide = m_version >= 0x08002082 && m_version < 0x08002124;
        // Flags are below 4 and record sizes are not, which tells the two layouts apart. In the
        // wide versions a zero word counts as flags only if the long starting there is also below
        // 4, or too few bytes are left for one.
        const bool plain = wide ? !stored && (Left() < 4 || __builtin_bswap32(OldTDLong(m_at)) < 4) : swapped < 4;
        *has = plain || (*has && !(unsure && stored >= 4));
        // The byte that is set shows the order: 00 03 loads as 0x0300 and is swapped to 3, while
        // 03 00 was saved in native order and already loads as 3.
        if (stored & 0xFF00) flags = swapped;
    } else if (unsure && stored >= 256) {
        flags = swapped;
        if (flags > 3) DbgMsg(kDWarn) << "unknown flags (0x" << DbgFmtNum("%x", flags) << ") in QXObjClassFlags";
    }
    // The cursor stays in place here, so the caller reads the same word again as the start of the
    // type.
    if (!*has) return 0;
    Put(m_at, flags);
    m_at += 2;
    return flags;
}

// u16 number of bytes from here on | u16 events | for each event: u16 8, u16 source, u32 code, the type of its data
void OldTDWalker::EventRegistration() {
    const uint8_t* start = m_at;
    const size_t size = Word();
    // The size counts its own word, so 4 is the least: the size and a count of 0 events.
    if (size < 4 || m_failed || size > static_cast<size_t>(m_end - start)) return Fail();
    const uint8_t* outerEnd = m_end;
    m_end = start + size;
    for (uint32_t events = Word(); events && !m_failed; events--) {
        Word(), Word(), Long();
        // The type of an event's data may be missing at the end of the block. The narrowed m_end
        // keeps this test from seeing the bytes after it.
        if (Left()) Elt();
    }
    m_at = start + size;
    m_end = outerEnd;
}

// Expects a record in native order that has already been walked, since nothing is checked here. A
// prefix has 8 bytes before its text, so a name of 5 characters puts the inner record at 14.
// Nested prefixes are skipped too.
const uint8_t* SkipTypedefPrefix(const uint8_t* record) {
    while (record[2] == kTCTypedefPrefix) record += 8 + PaddedTextSize(record[8]);
    return record;
}

// Only logs the code; Record makes the walk fail itself.
void ReportOldTDCode(int32_t typeCode) {
    DbgMsg(kDWarnInternal) << "ConstructEltTD(): type code " << typeCode << " is invalid.";
}
