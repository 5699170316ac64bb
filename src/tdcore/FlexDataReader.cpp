// Reads flex data, which may come from any peer: every read is checked against the end of the buffer, and nesting is
// limited.
#include <algorithm>
#include <cstring>
#include <memory>
#include <utility>
#include <vector>

#include "mgcore/DebugStream.h"
#include "mgcore/FloatingPointSupport.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "qxrt/Paths.h"
#include "tdcore/FlexCodes.h"
#include "tdcore/FlexData.h"
#include "tdcore/FlexRow.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/QxVariant.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDDataType.h"
#include "tdcore/TDFixedPoint.h"
#include "tdcore/TDMeasureData.h"
#include "tdcore/TDNumeric.h"
#include "tdcore/TDString.h"
#include "wuq_shared/CharsetConversion.h"
#include "wuq_shared/FlexElements.h"

IFlexImageFlattener* GetFlexImageFlattener();

namespace {

// The budget grows with the buffer: 100 bytes allow 1000 + 100 * 64 = 7400 reads. Nested arrays
// whose elements take no bytes would otherwise keep the reader busy for as long as their sizes
// claim.
constexpr int64_t kMostReadsPerByte = 64, kReadsForNothing = 1000;  // real values need less than ten

// A position in a buffer. Reading past the end gives zeros, and makes all later reads fail. The same happens when a few
// bytes of data claim very many values without bytes of their own.
struct Cursor {
    const uint8_t* at;
    const uint8_t* start;
    const uint8_t* end;
    int64_t* reads;  // how many reads all cursors of the buffer may still do
    bool failed = false;

    Cursor(const uint8_t* first, const uint8_t* last, int64_t* readsLeft)
        : at(first), start(first), end(last), reads(readsLeft) {}
    int64_t Left() const { return end - at; }
    // Answers the start of the next size bytes and moves behind them, or null without moving. A
    // size of zero gives a pointer, not null, so callers can tell an empty text from a failure. A
    // negative size, as from a damaged count, fails like one that is too large. Each success costs
    // one read of the shared budget.
    const uint8_t* Take(int64_t size) {
        if (failed || size < 0 || size > Left() || --*reads < 0) {
            failed = true;
            return nullptr;
        }
        at += size;
        return at - size;
    }
    template <class T>
    T Get() {
        T value{};
        if (const uint8_t* bytes = Take(sizeof value)) std::memcpy(&value, bytes, sizeof value);
        return value;
    }
    void ToEven() {
        // Parity is counted from the start of this cursor, not from the address. At the very end
        // nothing is taken, so a missing last pad byte is no failure.
        if ((at - start) & 1) Take(at < end);
    }
    // Answers a cursor for the part behind a 32-bit length that counts itself, and moves behind that part.
    Cursor Sub() {
        const uint8_t* from = at;
        const auto length = Get<int32_t>();
        // A length of 10 includes its own 4 bytes: this cursor moves on by 6, and the inner one
        // covers just these 6. A length below 4 makes the size negative, which Take refuses, and
        // then both cursors have failed.
        Take(int64_t{length} - 4);
        Cursor inner(failed || length < 4 ? end : from + 4, failed ? end : at, reads);
        inner.failed = failed || length < 4;
        failed = inner.failed;
        return inner;
    }
};

struct Mode {
    bool even = true;  // one-byte values are padded to two bytes
    bool lossless = false;
    int depth = 0;
    bool arrayElement = false;    // a variant as an array element is written like its value
    bool inArrayElement = false;  // a variant within such a value has one more code
    // The two array flags fall back to false, because they hold for one level only. Whoever needs
    // them sets them again after this call.
    Mode In(bool evenElement) const { return {evenElement, lossless, depth + 1}; }
};

int16_t ReadMarker(Cursor value);
MgErr ReadIntoVariant(Cursor& content, QxVariant* variant, Mode mode);

// Reads the attributes in front of a value, and stores them in the owner if there is one. Answers the flavor of
// measurement data, or 0.
int16_t ReadAttributes(Cursor& cursor, QxVariant* owner, int depth) {
    int16_t flavor = 0;
    for (;;) {
        // Works on a copy, so that the type code behind the last attribute stays unread for the
        // caller. The top three bits of the tag decide: zero means a type code and ends the loop,
        // 0x8000 is a lone word to skip, 0x4000 starts an entry with a length, and anything else
        // is damage.
        Cursor peek = cursor;
        const auto tag = peek.Get<uint16_t>();
        if (peek.failed || !(tag & 0xE000)) return flavor;
        if ((tag & 0xE000) == 0x8000) {
            cursor = peek;
            continue;
        }
        if ((tag & 0xE000) != 0x4000 || depth > kMostFlexNesting) {
            cursor.failed = true;
            return 0;
        }
        Cursor entry = peek.Sub();
        // From here on the cursor stands behind the whole entry, whatever is found inside it. That
        // is why an entry with another tag or an unreadable name can simply be skipped with
        // continue.
        cursor.at = peek.at;
        cursor.failed = peek.failed;
        if (peek.failed) return 0;
        if (tag != kFlexAttribute || entry.Get<uint16_t>() != kFlexAttributeName) continue;
        Cursor name = entry.Sub();
        if (name.Get<uint16_t>() != kFlexString) continue;
        const auto count = name.Get<int32_t>();
        const uint8_t* text = name.Take(count);
        if (!text) continue;
        const std::string key(reinterpret_cast<const char*>(text), static_cast<size_t>(count));
        // ReadMarker gets a copy of the cursor, so entry still stands before the value, which is
        // read once more below when there is an owner.
        if (key == kMeasureMarkerName) flavor = ReadMarker(entry);
        if (!owner || key.empty()) continue;
        QxVariant value;
        // The data of the variant type is a pointer to a QxVariant, so SetAttribute is given the
        // address of such a pointer.
        const QxVariant* held = &value;
        if (ReadIntoVariant(entry, &value, {true, false, depth + 1}) ||
            owner->SetAttribute(key, &held, GetVariantTDR())) {
            cursor.failed = true;
            return 0;
        }
    }
}

// The type for a code without further fields; null for other codes.
TDImpPtr ScalarType(uint16_t code) {
    switch (code) {
        case kFlexVoid:
        case kFlexEmpty: return GetVoidTDR();
        case kFlexI8: return GetInt8TDR();
        case kFlexU8: return GetUInt8TDR();
        case kFlexBool: return GetBooleanTDR();
        case kFlexI16: return GetInt16TDR();
        case kFlexU16: return GetUInt16TDR();
        case kFlexBoolU16: return GetBooleanTDR();
        case kFlexI32:
        case 0x0303:
        case 0x0304:
        case 0x0306:
        case 0x0307: return GetInt32TDR();
        case kFlexU32: return GetUInt32TDR();
        case kFlexSGL: return GetFloat32TDR();
        case kFlexI64: return GetInt64TDR();
        case kFlexU64: return GetUInt64TDR();
        case kFlexDBL:
        case 0x0404:
        case 0x0405:
        case 0x0406: return GetFloat64TDR();
        case kFlexCSG: return GetComplex64TDR();
        case kFlexEXT: return GetFloatExtTDR();
        case kFlexCDB: return GetComplex128TDR();
        case kFlexCXT: return GetComplexExtTDR();
        case kFlexTimestamp: return GetTimestampTDR();
        // These four share a type but not a byte form: 16 bare bytes, a count of bytes, or a count
        // of 16-bit units. ReadScalar therefore goes by the code and not by the type.
        case kFlexBytes16:
        case kFlexString:
        case kFlexText:
        case kFlexWideText: return GetStringTDR();
        case kFlexPict: return GetPictTDR();
        case kFlexPath: return GetPathTDR();
        case kFlexVariant: return GetVariantTDR();
        // Without a library for images this is null, which makes Describe fail, and with it the
        // whole read.
        case kFlexImage: return GetFlexImageFlattener() ? GetFlexImageFlattener()->GetVisionImageType() : TDImpPtr();
        default:
            if (code >> 8 == kFlexArray >> 8) DbgMsg(kDWarn) << "Can't handle other special types.";
            return {};
    }
}

bool ReadFXP(Cursor& cursor, FXP* number) {
    const bool isSigned = cursor.Get<uint8_t>() != 0;
    cursor.Take(1);
    const auto wordLength = cursor.Get<uint16_t>();
    const auto integerWordLength = cursor.Get<int32_t>();
    // The number is widened before std::abs, since the smallest 32-bit integer has no positive
    // counterpart in 32 bits. A word length of zero has to be refused here because the shifts
    // below would then be by 64 bits, which C++ leaves undefined.
    if (!wordLength || wordLength > FXP::kMaxWordLength ||
        std::abs(int64_t{integerWordLength}) > FXP::kMaxIntegerWordLength)
        return false;
    const int32_t width = FlexWordLengthToBytes(wordLength);
    uint64_t bits = 0;
    if (const uint8_t* bytes = cursor.Take(width)) std::memcpy(&bits, bytes, static_cast<size_t>(width));
    cursor.ToEven();
    const int unused = 64 - wordLength;
    // Clears or sign-extends the bits above the word length. With 12 bits, unused is 52: the left
    // shift brings bit 11 to the top, and the right shift brings it back, copying it downwards for
    // a signed number. So 0xFFF becomes -1 when signed and 4095 when unsigned.
    bits = isSigned ? static_cast<uint64_t>(static_cast<int64_t>(bits << unused) >> unused) : bits << unused >> unused;
    *number = FXP(bits, wordLength, integerWordLength, isSigned);
    return !cursor.failed;
}

TDImpPtr ReadFixedPointType(Cursor& cursor, bool withRange) {
    const bool isSigned = cursor.Get<uint8_t>() != 0, hasStatus = cursor.Get<uint8_t>() != 0;
    const auto wordLength = cursor.Get<uint16_t>();
    const auto integerWordLength = cursor.Get<int32_t>();
    // A buffer that ends too early yields zeros, which the checks below would report as an invalid
    // word length.
    if (cursor.failed) return {};
    if (integerWordLength >= 32768) {
        DbgMsg(kDWarnInternal)
            << "Received fixed point flex data packet with integer word length which doesn't fit in 16 bits.  Value: "
            << integerWordLength;
        return {};
    }
    if (!wordLength || wordLength > FXP::kMaxWordLength || integerWordLength < TDFixedPointImp::kMinIntegerWordLength ||
        integerWordLength > TDFixedPointImp::kMaxIntegerWordLength) {
        DbgMsg(kDWarnInternal) << "Received fixed point flex data packet with invalid word length ("
                               << static_cast<int32_t>(wordLength) << ") or integer word length (" << integerWordLength
                               << ").";
        return {};
    }
    const TDWFixedPoint type = MakeFixedPointTD();
    if (!type) return {};
    type->SetEncoding(isSigned, wordLength, integerWordLength);
    if (hasStatus) type->SetEncodingFlags(type->EncodingFlags() | TDFixedPointImp::kIncludeOverflow);
    if (withRange) {
        FXP least, most, delta;
        // Each of the three numbers carries its own sign, word length and integer word length in
        // front of its bits, apart from those of the type.
        if (!ReadFXP(cursor, &least) || !ReadFXP(cursor, &most) || !ReadFXP(cursor, &delta)) return {};
        type->SetRange(wordLength, integerWordLength, least, most, delta);
    }
    return type.Canonical();
}

// A type description. It is read once for all values that it describes.
struct Described {
    // Needed beside the type because codes with the same type may differ in their bytes: a boolean
    // has one byte for kFlexBool, but two for kFlexBoolU16.
    uint16_t code = 0;
    int16_t nDims = 0;
    TDImpPtr type;
    std::vector<Described> elements;  // those of a cluster, or the single one of an array
    int64_t least = 0;                // the least number of bytes of a value
};

// A lower bound that lets ReadArray refuse impossible counts before it makes room for them. Texts,
// variants and images begin with a 32-bit count or length, and a path with two 16-bit numbers,
// hence 4. Extended numbers take 16 bytes here but 10 in memory, so their type's size would not
// do. A bound may be too low, but must not be too high, or valid arrays would be refused.
int64_t LeastSize(uint16_t code, const TDImpPtr& type) {
    switch (code) {
        case kFlexString:
        case kFlexText:
        case kFlexPict:
        case kFlexWideText:
        case kFlexPath:
        case kFlexVariant:
        case kFlexImage:
        case kFlexEmpty: return 4;
        case kFlexEXT:
        case kFlexBytes16: return 16;
        case kFlexCXT: return 32;
        case kFlexFixedPoint:
        case kFlexFixedPointWithRange: return FlexWordLengthToBytes(static_cast<uint16_t>(type.NumBits()));
        default: return static_cast<int64_t>(type.DataSize());
    }
}

// Reads one description and, by recursion, those nested in it; types and least sizes are put
// together from the inside out. A cluster of an I32 and a string needs at least 4 + 4 = 8 bytes.
// Answers false for damage, for too deep nesting and for codes without a type. Attributes are
// passed over here except for the flavor.
bool Describe(Cursor& cursor, int depth, Described* described) {
    if (depth > kMostFlexNesting) return false;
    const int16_t flavor = ReadAttributes(cursor, nullptr, depth);
    const uint16_t code = described->code = cursor.Get<uint16_t>();
    if (cursor.failed) return false;
    if (code == kFlexCluster) {
        const auto count = cursor.Get<int16_t>();
        // Each element has at least a length and a code.
        if (count < 0 || int64_t{count} * 6 > cursor.Left()) return false;
        described->elements.resize(static_cast<size_t>(count));
        TDWMultiContainer cluster = MakeClusterTD();
        for (Described& one : described->elements) {
            // Each element gets a cursor of its own, so it can't read into the next one, and the
            // outer cursor goes on at the right place even if the element leaves bytes unread.
            Cursor element = cursor.Sub();
            if (!Describe(element, depth + 1, &one) || cursor.failed || cluster.AppendEltTD(one.type)) return false;
            described->least += one.least;
        }
        // A marker in front turns the cluster into measurement data. The described elements stay
        // as they are, and ReadData matches them with the parts of that type. If no type can be
        // made for the flavor, the plain cluster remains.
        const TDImpPtr measure = flavor ? MakeMeasureDataTD(flavor).Canonical() : TDImpPtr();
        described->type = measure ? measure : cluster.Canonical();
    } else if (code == kFlexArray) {
        described->nDims = cursor.Get<int16_t>();
        Cursor element = cursor.Sub();
        if (described->nDims < 0 || static_cast<uint32_t>(described->nDims) > kMostFlexDims) {
            DbgMsg(kDWarn) << "QxVariantUnFlattenHelper: nDims too large.";
            return false;
        }
        described->elements.resize(1);
        if (!Describe(element, depth + 1, &described->elements[0]) || cursor.failed) return false;
        described->type = MakeArrayTD(static_cast<uint32_t>(described->nDims), described->elements[0].type);
        // An array may be empty, and then has only its sizes: two dimensions need at least 8
        // bytes. Without dimensions there are no sizes, so the element's own bound counts.
        described->least = described->nDims ? 4 * described->nDims : described->elements[0].least;
    } else {
        const bool withRange = code == kFlexFixedPointWithRange;
        described->type =
            withRange || code == kFlexFixedPoint ? ReadFixedPointType(cursor, withRange) : ScalarType(code);
        if (described->type) described->least = LeastSize(code, described->type);
    }
    return static_cast<bool>(described->type);
}

// Reads the flavor from a marker's value: a cluster of a text and a 16-bit number.
int16_t ReadMarker(Cursor value) {
    if (value.Get<uint16_t>() != kFlexCluster || value.Get<int16_t>() != 2) return 0;
    Cursor text = value.Sub(), number = value.Sub();
    if (text.Get<uint16_t>() != kFlexString || number.Get<uint16_t>() != kFlexI16) return 0;
    // The two descriptions are behind us, and the data follow: the text, then the number at an
    // even offset. A text of 5 bytes puts the flavor 4 + 5 + 1 = 10 bytes further on. The text
    // itself isn't looked at.
    value.Take(value.Get<int32_t>());
    value.ToEven();
    const auto flavor = value.Get<int16_t>();
    return value.failed ? int16_t{0} : flavor;
}

MgErr SetText(void* place, const void* bytes, int64_t count) {
    const SubStringRec view{static_cast<const uint8_t*>(bytes), static_cast<int32_t>(count), 1};
    return CopySString(&view, static_cast<LStrHandle*>(place));
}

MgErr ReadPath(Cursor& data, Path* path) {
    constexpr uint16_t kNotAPath = 2;
    const auto kind = data.Get<uint16_t>();
    const auto count = data.Get<int16_t>();
    *path = kind == kNotAPath ? FNotAPath(*path) : FEmptyPath(*path);
    if (!*path) return kErrNoMemory;
    if (kind != kNotAPath) FSetPathType(*path, kind);
    for (int i = 0; i < count && !data.failed; i++) {
        // The copy peeks at the length byte, so that a single Take covers it and the characters: a
        // name of 3 characters takes 4 bytes. Names of something that is not a path are skipped,
        // but must still be consumed.
        Cursor name = data;
        const uint8_t* text = data.Take(1 + name.Get<uint8_t>());
        if (text && kind != kNotAPath)  // an empty name is a step up, also from the root
            if (const MgErr err = (*path)->AppendName({reinterpret_cast<const char*>(text + 1), text[0]})) return err;
    }
    // Running out of bytes is not reported here; ReadData checks data.failed after each value.
    data.ToEven();
    return kErrNone;
}

MgErr ReadData(const Described& described, Cursor& data, const TDImpPtr& type, uint8_t* place, Mode mode);

// Reads a variant with its own length.
MgErr ReadVariant(Cursor& data, QxVariant** slot, Mode mode) {
    // From here data stands behind the variant, so nothing that happens inside can shift the
    // values that follow.
    Cursor content = data.Sub();
    if (data.failed) return kErrGeneric;
    QxVariant* fresh = QxVariant::Create();
    if (!fresh) return kErrNoMemory;
    std::unique_ptr<QxVariant> owner(fresh);
    // The lambda takes its cursor by value, so it can look past the attributes to the code without
    // moving content.
    const auto isEmpty = [&](Cursor value) {
        ReadAttributes(value, nullptr, mode.depth);
        return value.Get<uint16_t>() == kFlexEmpty;
    };
    Cursor element = content;
    // An empty variant has one more code and length.
    if (mode.arrayElement && element.Get<uint16_t>() == kFlexVariant) {
        element = element.Sub();
        // Content moves inwards only for an empty variant. Otherwise the extra code remains in
        // front, and ReadIntoVariant reads it as a variant within this one.
        if (isEmpty(element)) content = element;
    }
    if (isEmpty(content)) {
        ReadAttributes(content, fresh, mode.depth);
    } else {
        Mode inside = mode.In(true);
        inside.inArrayElement = mode.arrayElement;
        if (const MgErr err = ReadIntoVariant(content, fresh, inside)) return err;
        // Leftover bytes are reported but are no error.
        if (content.at != content.end) DbgMsg(kDWarn) << "UnFlattenFromVIFlexDataWorker: screwed up on a variant!!!";
        if (fresh->Type().IsVariant() &&
            (!mode.lossless || mode.inArrayElement))  // a variant that holds only a variant is replaced by that
            owner.reset(std::exchange(*static_cast<QxVariant**>(fresh->Data()), nullptr));
    }
    // The old variant is deleted only after everything has been read, so an error leaves the slot
    // as it was. An empty variant is stored as null.
    delete *slot;
    *slot = owner && !owner->IsEmpty() ? owner.release() : nullptr;
    return kErrNone;
}

// Reads a scalar of the given code; place has room for a value of that type.
MgErr ReadScalar(uint16_t code, Cursor& data, uint8_t* place, Mode mode) {
    // Reads by the stream's code. Numbers may come out as zero when the data end early, without an
    // error from here; the caller has to look at data.failed. Cases that return skip the padding
    // at the end, either because their size is even or because they pad for themselves.
    switch (code) {
        case kFlexVoid: return kErrNone;
        case kFlexEmpty: data.Take(4); return kErrNone;
        case kFlexBool: *place = data.Get<uint8_t>() != 0; break;
        case kFlexBoolU16: *place = data.Get<int16_t>() != 0; return kErrNone;
        case kFlexEXT:
        case kFlexCXT:
            // Each part takes 16 bytes in the data and 10 in memory, so the imaginary part of a
            // complex number goes to place + 10.
            for (int part = 0; part < (code == kFlexCXT ? 2 : 1); part++)
                if (const uint8_t* stored = data.Take(16)) UnflattenExtended(stored, place + 10 * part);
            return kErrNone;
        case kFlexBytes16: {
            const uint8_t* bytes = data.Take(16);
            return bytes ? SetText(place, bytes, 16) : kErrGeneric;
        }
        case kFlexString:
        case kFlexText:
        case kFlexPict: {
            const auto count = data.Get<int32_t>();
            const uint8_t* bytes = data.Take(count);
            if (!bytes) return kErrGeneric;
            data.ToEven();
            return SetText(place, bytes, count);
        }
        case kFlexWideText: {
            // The count is in units of two bytes. Multiplying in 64 bits keeps a huge count from
            // wrapping round to a small size, and a negative one stays negative, so that Take
            // refuses it.
            const int64_t size = int64_t{data.Get<int32_t>()} * 2;
            const uint8_t* bytes = data.Take(size);
            if (!bytes) return kErrGeneric;
            if (!size) return SetText(place, nullptr, 0);
            std::vector<wchar_t> wide(static_cast<size_t>(size / 2));
            const wchar_t* end = zd::pemso::Utf16LeToWide(bytes, bytes + size, wide.data(), wide.data() + wide.size());
            if (!end) return kErrGeneric;
            // Four bytes for each wide character are enough for UTF-8, whatever the character: 3
            // of them get room for 12 bytes. The real length is known only after the conversion.
            std::string text(static_cast<size_t>(end - wide.data()) * 4, 0);
            char* textEnd = text.data() + text.size();
            const size_t length = zd::pemso::ConvertToNarrow(wide.data(), end, "UTF-8", text.data(), &textEnd);
            return SetText(place, text.data(), static_cast<int64_t>(length));
        }
        case kFlexPath: return ReadPath(data, reinterpret_cast<Path*>(place));
        case kFlexVariant: return ReadVariant(data, reinterpret_cast<QxVariant**>(place), mode);
        case kFlexImage: {
            const auto count = data.Get<int32_t>();
            const uint8_t* bytes = data.Take(count);
            data.ToEven();
            if (!bytes || !GetFlexImageFlattener()) return kErrGeneric;
            return GetFlexImageFlattener()->UnflattenVisionImage(place, bytes, static_cast<uint32_t>(count));
        }
        default: {
            // The remaining codes have the same form in the data as in memory, so their bytes are
            // copied as they are.
            const auto size = static_cast<int64_t>(ScalarType(code).DataSize());
            if (const uint8_t* bytes = data.Take(size)) std::memcpy(place, bytes, static_cast<size_t>(size));
            break;
        }
    }
    // Only the one-byte codes 0x0100 to 0x0102 are padded, and only when mode.even is set. Three
    // U8 values in a cluster take 6 bytes; in an array they take 3, and ReadArray adds one pad
    // byte behind the last.
    if (mode.even && (code >> 8) == 1) data.ToEven();
    return kErrNone;
}

MgErr ReadFixedPoint(Cursor& data, const TDImpPtr& type, uint8_t* place, Mode mode) {
    const auto bits = static_cast<uint16_t>(type.NumBits());
    const int32_t width = FlexWordLengthToBytes(bits);
    uint64_t word = 0;
    if (const uint8_t* bytes = data.Take(width)) std::memcpy(&word, bytes, static_cast<size_t>(width));
    const int unused = 64 - bits;
    word = type.IsSigned() ? static_cast<uint64_t>(static_cast<int64_t>(word << unused) >> unused)
                           : word << unused >> unused;
    // In memory the number fills 8 bytes whatever its word length, and the overflow flag is the
    // ninth. In the data it has only as many bytes as its word length needs.
    std::memcpy(place, &word, sizeof word);
    if (static_cast<const TDFixedPointImp&>(*type).IncludesOverflow()) place[8] = data.Get<uint8_t>() != 0;
    if (mode.even) data.ToEven();
    return kErrNone;
}

// Reads the sizes, checks them, makes the block, then fills it: in one go where the bytes already
// have the form of the elements, otherwise one by one. The order matters, since the element count
// is compared with the bytes that are left before any memory is taken for it.
MgErr ReadArray(const Described& described, Cursor& data, const TDImpPtr& type, UHandle* array, Mode mode) {
    const int32_t nDims = described.nDims;
    const Described& element = described.elements[0];
    if (nDims != ArrayNumDims(type)) return kErrGeneric;
    // Describe has refused more than kMostFlexDims dimensions, so the sizes fit.
    int32_t sizes[kMostFlexDims];
    for (int i = 0; i < nDims; i++) sizes[i] = data.Get<int32_t>();
    const TDImpPtr& elementType = GetEltTDRFromContainer(type);
    size_t count = 0;
    if (data.failed || elementType.IsBooleanU16() ||
        !static_cast<const TDArrayBaseImp&>(*type).CountElts(sizes, &count))
        return kErrGeneric;
    const size_t size = elementType.DataSize();
    // Elements with a size in memory have at least one byte.
    const int64_t least = std::max<int64_t>(element.least, size ? 1 : 0);
    // For 2 by 3 doubles the count is 6 and least is 8. With 40 bytes left, 40 / 8 = 5 is too few,
    // so the array is refused. Dividing avoids a product that could overflow.
    if (least && count > static_cast<size_t>(data.Left() / least)) return kErrGeneric;
    // Tells 0 by 5 from 0 by 0. Neither has elements, but only the first has a size worth keeping,
    // and so sets the last argument below. The handle may still be null afterwards, hence the test
    // before the sizes are copied.
    const bool anySize = std::any_of(sizes, sizes + nDims, [](int32_t size) { return size != 0; });
    if (const MgErr err = SetArraySizeFromTDPtr(type, array, count, !count && nDims > 1 && anySize)) return err;
    if (*array) std::memcpy(**array, sizes, static_cast<size_t>(nDims) * sizeof *sizes);

    // When the elements have exactly the array's element type, whole rows are read at once.
    uint8_t* place = ArrayElts(type, *array);
    const FlexRow row(elementType);
    const bool fixedPoint = elementType.TypeCode() == kTCFixedPoint;
    const bool same = count && (row.IsFlat() || fixedPoint) && !elementType.CmpTD(element.type);
    if (same && row.IsFlat()) {
        // All elements together cost a single read of the budget, so large numeric arrays don't
        // use it up.
        const uint8_t* bytes = data.Take(static_cast<int64_t>(count) * row.ElementSize());
        if (!bytes) return kErrGeneric;
        row.Read(bytes, place, static_cast<int64_t>(count));
    } else if (size) {
        // Elements in an array are packed without pad bytes, hence false; one ToEven behind the
        // last of them makes up for it.
        Mode inside = mode.In(false);
        inside.arrayElement = true;
        for (size_t i = 0; i < count; i++, place += size) {
            const MgErr err = same ? ReadFixedPoint(data, elementType, place, inside)
                                   : ReadData(element, data, elementType, place, inside);
            if (err) return err;
        }
    }
    data.ToEven();
    return data.failed ? kErrGeneric : kErrNone;
}

// Reads the data of a described value into a default value of the type.
MgErr ReadData(const Described& described, Cursor& data, const TDImpPtr& type, uint8_t* place, Mode mode) {
    // Every call costs a read, even for a value without bytes such as an empty cluster. Otherwise
    // a huge number of such values would be free.
    if (mode.depth > kMostFlexNesting || --*data.reads < 0) return kErrGeneric;
    const uint16_t code = described.code;
    MgErr err;
    if (code == kFlexCluster) {
        const TDImpPtr cluster = type.IsMeasureData() ? MeasureElementTD(type) : type;
        // The expected cluster must have the same number of elements as the data. Their types may
        // differ, as each is converted on its own in the recursive call.
        if (!cluster.IsCluster() || described.elements.size() != cluster.NumElts()) return kErrGeneric;
        for (uint32_t i = 0; i < cluster.NumElts(); i++)
            if ((err = ReadData(described.elements[i], data, GetEltTDR(cluster, i), place + cluster.EltOffset(i),
                                mode.In(true))))
                return err;
        return kErrNone;
    }
    if (code == kFlexArray) {
        if (!type.IsArray()) return kErrGeneric;
        const auto& array = static_cast<const TDArrayBaseImp&>(*type);
        if (!array.NumDims() || array.DimSizeCode() == TDArrayBaseImp::kVariable)
            return ReadArray(described, data, type, reinterpret_cast<UHandle*>(place), mode);
        // Fixed and bounded arrays keep their block. They take as many elements as fit from an array of any size.
        const TDImpPtr anySize = MakeArrayTD(array.NumDims(), array.Elt());
        // MakeArrayTD gives the same element type without limits on the sizes, so ReadArray can
        // take whatever the data claim; the conversion then fits the result into the block.
        const QXLocalValue value(anySize, &err);
        if (!err) err = ReadArray(described, data, anySize, static_cast<UHandle*>(value.data), mode);
        return err ? err : anySize.CopyDataConvert(type, value.data, place);
    }
    const bool fixedPoint = code == kFlexFixedPoint || code == kFlexFixedPointWithRange;
    const TDImpPtr& stored = described.type;
    const auto read = [&](uint8_t* to) {
        return fixedPoint ? ReadFixedPoint(data, stored, to, mode) : ReadScalar(code, data, to, mode);
    };
    // Reads straight into place when the types are the same, or when the wanted type has the
    // stored numeric code underneath. Fixed point is left out of the second case, because its code
    // alone doesn't tell the word length, and so are types of bounded size.
    if (stored.IsSame(type) ||
        (!fixedPoint && !HasBoundedSize(type) && PlainNumericCode(type.TypeCode()) == stored.TypeCode())) {
        err = read(place);
    } else {  // the caller expects another type
        const QXLocalValue value(stored, &err);
        // The temporary needs a valid default value first, because the readers replace what they
        // find in place: ReadVariant deletes the old variant, for instance.
        if (!err) err = stored.InflateDefData(value.data, false, true);
        if (!err) err = read(static_cast<uint8_t*>(value.data));
        if (!err && !data.failed) err = stored.CopyDataConvert(type, value.data, place);
    }
    // This is where a short read becomes an error, as several readers answer kErrNone after one.
    return err ? err : data.failed ? MgErr{kErrGeneric} : MgErr{kErrNone};
}

// Reads a value into a new block, and moves behind it. The caller releases the block, even after an error.
MgErr ReadValue(Cursor& cursor, Cursor* values, const TDImpPtr& expected, QxVariant* owner, Mode mode, TDImpPtr* type,
                void** data) {
    if (owner) {
        // The attributes are read twice: here from a copy into the owner, then by Describe, which
        // needs the flavor and moves the real cursor past them.
        Cursor attributes = cursor;
        ReadAttributes(attributes, owner, mode.depth);
        if (attributes.failed) return kErrGeneric;
    }
    Described described;
    if (!Describe(cursor, mode.depth, &described) || cursor.failed) return kErrGeneric;
    // The expected type is used only if the data have the same kind of container. For a scalar the
    // type of the data wins: an I32 stays an I32 although a double was expected.
    const bool asExpected = described.code == kFlexCluster ? expected.IsCluster() || expected.IsMeasureData()
                                                           : described.code == kFlexArray && expected.IsArray();
    *type = asExpected ? expected : described.type;
    // Without data only the type is answered. For a type without size, such as void, *data stays
    // null, which is no error.
    if (!data || !type->DataSize()) return kErrNone;
    *data = DSNewPClr(type->DataSize());
    if (!*data) return kErrNoMemory;
    if (const MgErr err = type->InflateDefData(*data, false, true)) return err;
    // The data follow the description in the same buffer unless they have a cursor of their own.
    return ReadData(described, values ? *values : cursor, *type, static_cast<uint8_t*>(*data), mode);
}

void Dispose(const TDImpPtr& type, void* data) {
    if (!data) return;
    // What the value refers to is released first, while the block that holds the references still
    // exists.
    type.DeflateDataEx(data, true);
    DSDisposePtr(static_cast<UPtr>(data));
}

// Reads a value and its attributes into the variant.
MgErr ReadIntoVariant(Cursor& content, QxVariant* variant, Mode mode) {
    TDImpPtr type;
    void* data = nullptr;
    MgErr err = ReadValue(content, nullptr, {}, variant, mode, &type, &data);
    if (!err) {
        QxVariant::SetOptions options;
        // ReadValue has already put the attributes into this variant, and setting the contents
        // must not drop them again.
        options.keepAttributes = true;
        options.swap = true;
        err = variant->SetContents(data, type, options);
    }
    // Also runs after an error, since ReadValue may have left a partly filled block.
    Dispose(type, data);
    return err;
}

// Callers get one error for all kinds of damage.
MgErr OutcomeOf(MgErr err) { return !err || err == kErrNoMemory ? err : kErrGeneric; }

// The part of the buffer that its own length covers, which may be less than the caller has.
Cursor Framed(const void* buffer, int64_t length, int64_t* reads) {
    const auto* bytes = static_cast<const uint8_t*>(buffer);
    *reads = kReadsForNothing + length * kMostReadsPerByte;
    Cursor cursor(bytes, bytes + length, reads);
    // The stated length counts itself, and the smaller length wins: 20 in a buffer of 50 bytes
    // ends the cursor at 20, and 50 in a buffer of 20 does so, too. A buffer shorter than 4 bytes
    // gives 0 here and fails.
    const auto framed = cursor.Get<int32_t>();
    if (framed < 4)
        cursor.failed = true;
    else
        cursor.end = bytes + std::min<int64_t>(framed, length);
    return cursor;
}

}  // namespace

MgErr UnFlattenFromVIFlexData(TDImpPtr* type, void** data, const void* buffer, int64_t length,
                              const FlexReadOptions& options) {
    if (!type || !buffer) return kErrBadArg;
    return TryMgErr([&] {
        // The cursors and all copies of them point to these budgets, which therefore have to
        // outlive them. Separate data get a budget of their own.
        int64_t reads, valueReads;
        Cursor cursor = Framed(buffer, length, &reads);
        if (cursor.failed) return MgErr{kErrGeneric};
        Cursor values = cursor;
        if (options.values) {  // a length of their own stands in front
            // Framed expects the length at the start, so pointer and length both go back by the 4
            // bytes that valuesLength does not count. The caller must have those 4 bytes in front
            // of options.values.
            values = Framed(static_cast<const uint8_t*>(options.values) - 4, options.valuesLength + 4, &valueReads);
            if (values.failed) return MgErr{kErrGeneric};
        }
        TDImpPtr read;
        void* block = nullptr;
        MgErr err = ReadValue(cursor, options.values ? &values : nullptr, options.expected, options.owner,
                              {true, options.lossless, 0}, &read, data ? &block : nullptr);
        // A non-null *data is the caller's block and stays at its address. After SwapBlock our
        // block holds the caller's old value, which Dispose below releases. If the types differ,
        // the caller's value is untouched and the newly read one is released.
        if (!err && data && *data) {  // the caller's block only takes a value of its own type
            if (type->CmpTD(read))
                err = kErrGeneric;
            else if (block)
                SwapBlock(*data, block, read.DataSize());
        } else if (!err) {
            *type = read;
            // The caller now owns the block; the null left behind makes Dispose do nothing.
            if (data) *data = std::exchange(block, nullptr);
        }
        Dispose(read, block);
        return OutcomeOf(err);
    });
}

MgErr ReadFlexIntoVariant(const void* bytes, int64_t length, QxVariant* variant) {
    if (!bytes) return kErrBadArg;
    // The old value is given up before anything is read, so it does not come back after an error.
    if (const MgErr err = variant->SetToVoid()) return err;
    return TryMgErr([&] {
        int64_t reads;
        Cursor cursor = Framed(bytes, length, &reads);
        return cursor.failed ? MgErr{kErrGeneric} : OutcomeOf(ReadIntoVariant(cursor, variant, {true, false, 0}));
    });
}
