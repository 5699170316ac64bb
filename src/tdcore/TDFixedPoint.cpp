/*
 * Implements a numeric type whose values are 64-bit words read as binary fixed-point numbers, with
 * an optional overflow status byte behind the word. A type holds its word length, integer word
 * length, flags and a range; whatever changes these finishes in RangeChanged, which recomputes the
 * cached bounds and scale that Coerce and the conversions use. Conversions turn the source into an
 * FXP, which Store rounds and saturates to the destination's format. Types and values are also
 * saved and loaded, in layouts that depend on the data version. The complex variant places two
 * such parts one after the other and inherits the format handling.
 */
#include "tdcore/TDFixedPoint.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <string>

#include "mgcore/DebugStream.h"
#include "mgcore/Numerics.h"
#include "mgcore/PinnedInteger.h"
#include "tdcore/ITDVisitor.h"
#include "tdcore/LoadValue.h"
#include "tdcore/StaticTDR.h"
#include "tdcore/TD80ReadWrite.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDNumeric.h"
#include "tdcore/TDOMIdImp.h"
#include "tdcore/TDTypeFactory.h"

namespace {

constexpr uint32_t kFirstWithFixedPoint = 0x08208003;  // earlier data contain doubles instead
constexpr uint32_t kFirstWithOverflow = 0x08508003;    // earlier data contain no status
// Flags, word length and integer word length take 2 + 2 + 4 bytes, and the three range numbers 16
// bytes apiece: 8 + 48 = 56. Change it together with WriteTDBody and WriteFXP.
constexpr size_t kBodySize = 56;
// The status byte follows directly after the 8-byte word.
constexpr size_t kStatusOffset = 8;

// Format that the constructors below give to new types. It is shared by the whole process and
// accessed without a lock.
struct {
    int32_t wordLength = 1, integerWordLength = 0;
    bool isSigned = false;
} gDefault;

// The cast is unchecked, so the caller must first know that the type is a fixed-point one.
const TDFixedPointImp& FixedPoint(const TDImp& type) { return static_cast<const TDFixedPointImp&>(type); }

// Gives null, after a warning, for a type whose values carry no status, so callers test the result
// before writing.
uint8_t* StatusPtr(const TDImpPtr& type, void* value) {
    if (type.IsFixedPoint() && FixedPoint(*type).IncludesOverflow())
        return static_cast<uint8_t*>(value) + kStatusOffset;
    DbgMsg(kDWarnInternal) << "Getting pointer to non-existent status";
    return nullptr;
}
// Bit 0 alone is the status; other bits cause a warning and are dropped.
bool StatusBit(uint8_t status) {
    if (status > 1) DbgMsg(kDWarnInternal) << "Reserved status bits set: " << static_cast<uint32_t>(status);
    return status & 1;
}

// A saved fixed-point number: u16 signed | u16 word length | i32 integer word length | u64 bits.
void WriteFXP(TDDataWriter& writer, const FXP& number) {
    writer.WriteUInt16(number.IsSigned());
    writer.WriteUInt16(static_cast<uint16_t>(number.WordLength()));
    writer.WriteInt32(number.IntegerWordLength());
    writer.WriteUInt64(number.Bits());
}
// Accepts integer word lengths from -most to most, both included. The 64-bit parameters let
// callers pass lengths of any narrower type unchanged.
bool IsFormat(int64_t wordLength, int64_t integerWordLength, int64_t most) {
    return wordLength >= 1 && wordLength <= FXP::kMaxWordLength && integerWordLength >= -most &&
           integerWordLength <= most;
}
// Reads all 16 bytes before judging the format, so that the reader stands at the next number even
// if this one is rejected and replaced by a default FXP.
FXP ReadFXP(TDDataReader& reader) {
    const bool isSigned = reader.ReadUInt16() != 0;
    const int32_t wordLength = reader.ReadUInt16(), integerWordLength = reader.ReadInt32();
    const uint64_t bits = reader.ReadUInt64();
    if (!IsFormat(wordLength, integerWordLength, FXP::kMaxIntegerWordLength)) return FXP();
    return FXP(bits, wordLength, integerWordLength, isSigned);
}

// Converts an extended number, whose 64 bits suffice for the largest fixed-point numbers; those of a double don't.
FXP FromExtended(long double number) {
    const auto rounded = static_cast<double>(number);
    // A double suffices if it equals the number. Infinities, NaN and numbers that become 0 or
    // infinite as doubles also go this way, because frexp below needs a finite, nonzero number.
    if (rounded == number || !std::isfinite(rounded) || rounded == 0) return FXP::FromDouble(rounded);
    int exponent;
    const long double fraction = std::frexp(std::fabs(number), &exponent);
    // The fraction lies in [0.5, 1), so scaling it by 2^64 sets the top bit and uses the full
    // word. For 2^60 + 1, the exponent is 61 and the bits are (2^60 + 1) * 8; their value is bits
    // * 2^(61 - 64), the number itself.
    const FXP magnitude(static_cast<uint64_t>(std::ldexp(fraction, 64)), 64, exponent, false);
    return number < 0 ? magnitude.Minimized().Negate() : magnitude;
}
long double ToExtended(const FXP& value) {
    const long double bits =
        value.IsSigned() ? static_cast<long double>(value.SignedBits()) : static_cast<long double>(value.Bits());
    // The lowest bit weighs 2^(integer word length - word length). With lengths 4 and 2, the bits
    // 0101 mean 5 * 2^-2 = 1.25.
    return std::ldexp(bits, value.IntegerWordLength() - value.WordLength());
}

// Converts a value of any number type. False for types without a single value.
bool ToFXP(const TDImpPtr& type, const void* data, FXP* value) {
    if (type.IsFixedPoint()) {
        if (type.IsComplex()) return false;
        *value = FixedPoint(*type).ValueOf(Load<uint64_t>(data));
        return true;
    }
    // Anything that is neither fixed point nor a basic number is refused before its data are read.
    if (!type.IsBasicNumeric()) return false;
    const uint16_t code = PlainNumericCode(type.TypeCode());
    if (type->IsInteger()) {
        uint64_t word = 0;
        // An integer is a fixed-point number without fraction bits, so both lengths equal its
        // width. ConvertNum widens it to 64 bits first, by sign or by zeros according to the type.
        const auto bits = static_cast<int32_t>(type.NumBits());
        ConvertNum(code, data, type.IsSigned() ? kTCInt64 : kTCUInt64, &word);
        *value = FXP(word, bits, bits, type.IsSigned());
    } else {
        // Other numbers go through the extended type, so that a source with more precision than a
        // double is not rounded on the way.
        long double number = 0;
        ConvertNum(code, data, kTCFloatExt, &number);
        *value = FromExtended(number);
    }
    return true;
}

}  // namespace

// Affects types constructed afterwards; existing ones keep their format. The lengths are not
// checked here, so an unusable pair shows up later, in IsValid of the types made from it.
void SetFixedPointDefaults(int32_t wordLength, int32_t integerWordLength, bool isSigned) {
    gDefault = {wordLength, integerWordLength, isSigned};
}

TDFixedPointImp::TDFixedPointImp() { SetEncoding(gDefault.isSigned, gDefault.wordLength, gDefault.integerWordLength); }
TDFixedPointImp::TDFixedPointImp(const TDNameImpPtr& name, const TDTypedefImpPtr& typedefAttr)
    : TDNumericImp(name, typedefAttr) {
    SetEncoding(gDefault.isSigned, gDefault.wordLength, gDefault.integerWordLength);
}

// A failed allocation gives a null pointer instead of an exception.
TDImpPtr TDFixedPointImp::MakeNew() const { return TDImpPtr(new (std::nothrow) TDFixedPointImp); }
TD_ACCEPT(TDFixedPointImp, FixedPoint)

bool TDFixedPointImp::HasUsableFormat() const {
    // IsFormat checks a symmetric span, here kMinIntegerWordLength to its negative; the second
    // test then applies the real upper limit.
    return IsFormat(m_wordLength, m_integerWordLength, -kMinIntegerWordLength) &&
           m_integerWordLength <= kMaxIntegerWordLength;
}

// Reads a word in this type's format. An unusable format yields a default FXP, since the lengths
// could not be given to the constructor.
FXP TDFixedPointImp::ValueOf(uint64_t word) const {
    return HasUsableFormat() ? FXP(word, m_wordLength, m_integerWordLength, IsSigned()) : FXP();
}

// Must run after each change to the flags, the lengths or the range, because the hash, m_lowest,
// m_highest and m_scale derive from them.
void TDFixedPointImp::RangeChanged() {
    ClearHash();
    // Equal numbers then have equal hashes.
    for (FXP* number : {&m_min, &m_max, &m_delta}) *number = number->Minimized();
    // With an unusable format these zeros stay, and a zero scale keeps ConvertFrom off its fast
    // path.
    m_lowest = m_highest = 0;
    m_scale = 0;
    if (!HasUsableFormat()) return;
    const auto word = [this](const FXP& end, QuantizationMode inward) {
        return end.Convert(m_wordLength, m_integerWordLength, IsSigned(), kSaturate, inward).Bits();
    };
    // The ends are rounded inward so that no word between them lies outside the range. In a format
    // of whole numbers, a range of 0.5 to 9.5 gives the words 1 to 9.
    m_lowest = word(m_min, QuantizationMode::RoundTowardPosInf);
    m_highest = word(m_max, QuantizationMode::RoundTowardNegInf);
    // Whole numbers of up to 52 bits are exact as doubles, and scaling by a power of two is exact, too.
    const double scale = std::ldexp(1.0, -LsbExponent());
    // A scale of 0 switches the fast path off. Types with a status need the general path, which
    // detects saturation, and a scale that is infinite, zero or subnormal cannot be used for exact
    // scaling.
    if (m_wordLength <= 52 && std::isnormal(scale) && !IncludesOverflow()) m_scale = scale;
}

// The sign flag decides how the bounds are converted to words, so replacing the flags calls for
// new cached values.
void TDFixedPointImp::SetEncodingFlags(uint16_t flags) {
    m_flags = flags;
    RangeChanged();
}

void TDFixedPointImp::SetEncoding(bool isSigned, int32_t wordLength, int32_t integerWordLength,
                                  int32_t fractionLength) {
    // One length may be left to be derived from the fraction length: integer word length 8 and
    // fraction length 4 give word length 12, and word length 16 with fraction length 4 gives
    // integer word length 12. If neither is, the fraction length is ignored.
    if (wordLength == kDeriveWordLength)
        wordLength = integerWordLength + fractionLength;
    else if (integerWordLength == kDeriveIntegerWordLength)
        integerWordLength = wordLength - fractionLength;
    m_flags = static_cast<uint16_t>(isSigned ? m_flags | kSigned : m_flags & ~kSigned);
    m_wordLength = static_cast<uint16_t>(wordLength);
    m_integerWordLength = integerWordLength;
    // The limits of the encoding depend on the sign flag and both lengths, so they are taken after
    // those are set. The range becomes the full range of the format.
    m_min = EncodingMin();
    m_max = EncodingMax();
    m_delta = EncodingDelta();
    RangeChanged();
}

// Leaves the flags alone. Callers that change the sign must do so first, because RangeChanged
// converts the ends with the current sign.
void TDFixedPointImp::SetRange(int32_t wordLength, int32_t integerWordLength, const FXP& minimum, const FXP& maximum,
                               const FXP& delta) {
    m_wordLength = static_cast<uint16_t>(wordLength);
    m_integerWordLength = integerWordLength;
    m_min = minimum;
    m_max = maximum;
    m_delta = delta;
    RangeChanged();
}

// FXP's Compare gives 0 for equal numbers, hence the negations.
bool TDFixedPointImp::HasFullRange() const {
    return !m_min.Compare(EncodingMin()) && !m_max.Compare(EncodingMax()) && !m_delta.Compare(EncodingDelta());
}

// Uses the same fields as IsEqual, so that equal types get equal hashes. Both halves of the 64
// bits are added, which lets the upper bits of a long number count too.
uint32_t TDFixedPointImp::ComputeHash() const {
    uint32_t hash = TDImp::ComputeHash() + m_flags + m_wordLength + static_cast<uint32_t>(m_integerWordLength);
    for (const FXP* number : {&m_min, &m_max, &m_delta})
        hash += static_cast<uint32_t>(number->Bits()) + static_cast<uint32_t>(number->Bits() >> 32);
    return hash;
}

bool TDFixedPointImp::IsEqual(const TDImp& other) const {
    if (this == &other) return true;
    if (!TDImp::IsEqual(other)) return false;
    // This cast relies on the base comparison having turned away other kinds of type.
    const TDFixedPointImp& theirs = FixedPoint(other);
    return m_flags == theirs.m_flags && m_wordLength == theirs.m_wordLength &&
           m_integerWordLength == theirs.m_integerWordLength && !m_min.Compare(theirs.m_min) &&
           !m_max.Compare(theirs.m_max) && !m_delta.Compare(theirs.m_delta);
}

void TDFixedPointImp::CopyFormat(TDFixedPointImp& target) const {
    // The flags go first, since SetRange recomputes the target's cached bounds from them.
    target.m_flags = m_flags;
    target.SetRange(m_wordLength, m_integerWordLength, m_min, m_max, m_delta);
}
void TDFixedPointImp::MemberCheckOut(TDImp& target) const {
    TDImp::MemberCheckOut(target);
    CopyFormat(static_cast<TDFixedPointImp&>(target));
}
void TDFixedPointImp::MemberCheckIn(TDImp& target) const {
    TDImp::MemberCheckIn(target);
    CopyFormat(static_cast<TDFixedPointImp&>(target));
}

// Saved body: u16 flags | u16 word length | i32 integer word length | range minimum, maximum, delta.

MgErr TDFixedPointImp::FlatTDSize(size_t* size, TDDataWriter& writer, int32_t* index) const {
    // The condition must match the one in WriteTDBody, or the announced size and the bytes written
    // would differ.
    if (writer.GetVersion() >= kFirstWithFixedPoint) *size += kBodySize;
    return TDImp::FlatTDSize(size, writer, index);
}

MgErr TDFixedPointImp::WriteTDBody(TDDataWriter& writer) const {
    // For these versions no body is written at all, just as FlatTDSize counts none.
    if (writer.GetVersion() < kFirstWithFixedPoint) return writer.Status();
    // Versions without a status get the type without the overflow flag, in step with WriteData,
    // which then leaves the status bytes out.
    writer.WriteUInt16(writer.GetVersion() < kFirstWithOverflow ? m_flags & ~kIncludeOverflow : m_flags);
    writer.WriteUInt16(m_wordLength);
    writer.WriteInt32(m_integerWordLength);
    for (const FXP* number : {&m_min, &m_max, &m_delta}) WriteFXP(writer, *number);
    return writer.Status();
}

MgErr TDFixedPointImp::ReadTDBody(TDDataReader& reader) {
    constexpr uint16_t kKept = 0xF8F0, kRangeAsNumbers = 0x10;
    const uint16_t flags = reader.ReadUInt16();
    // Kept bits come from the file, while the form of the range is replaced: whatever form is read
    // below, WriteTDBody writes numbers that carry their own format.
    m_flags =
        (flags & kKept & ~kRangeMask) | kRangeAsNumbers | 0x0301;  // the range is always saved in this form
    m_wordLength = reader.ReadUInt16();
    m_integerWordLength = reader.ReadInt32();
    // Defaults for a range form that neither branch below knows; nothing more is read in that
    // case.
    m_min = m_max = m_delta = FXP();
    if (!(flags & kRangeMask)) {
        m_min = FXP::FromDouble(reader.ReadFloat64());
        m_max = FXP::FromDouble(reader.ReadFloat64());
        m_delta = FXP::FromDouble(reader.ReadFloat64());
        // A double can round the maximum up past the format. The largest unsigned 64-bit number,
        // 2^64 - 1, becomes 2^64 and is brought back here.
        if (m_max.Compare(EncodingMax()) > 0) m_max = EncodingMax();
    } else if ((flags & kRangeMask) == kRangeAsNumbers) {
        // Here the three numbers are bare words in the type's own format; otherwise they carry a
        // format of their own, as WriteFXP writes it.
        if (!(flags & kBodyVersionMask) && m_wordLength <= FXP::kMaxWordLength) {
            m_min = ValueOf(reader.ReadUInt64());
            m_max = ValueOf(reader.ReadUInt64());
            // Read before the format is tested, so that the reader advances in any case. The step
            // is a positive size and is therefore taken as unsigned, even in a signed type.
            const uint64_t delta = reader.ReadUInt64();
            if (HasUsableFormat()) m_delta = FXP(delta, m_wordLength, m_integerWordLength, false);
        } else {
            m_min = ReadFXP(reader);
            m_max = ReadFXP(reader);
            m_delta = ReadFXP(reader);
        }
    }
    // Runs before the errors are looked at, so the cached values match the fields even when
    // reading failed. A reader error takes precedence over an unusable format.
    RangeChanged();
    if (const MgErr err = reader.Status()) return err;
    return HasUsableFormat() ? kErrNone : kErrGeneric;
}

bool TDFixedPointImp::IsValid() const {
    if (!m_wordLength) DbgMsg(kDWarnInternal) << "Can't have 0 significant bits!";
    return HasUsableFormat();
}

void TDFixedPointImp::Dump(const char* prefix) const {
    const std::string inner = std::string(prefix) + "\t";
    // The complex type prints its own type line before calling this method.
    if (!IsComplex()) DbgMsg(kDPrintf) << inner.c_str() << "type = fixed point";
    DbgMsg(kDPrintf) << inner.c_str() << "flags = " << static_cast<int32_t>(m_flags);
    DbgMsg(kDPrintf) << inner.c_str() << "word length = " << static_cast<int32_t>(m_wordLength);
    DbgMsg(kDPrintf) << inner.c_str() << "integer word length = " << m_integerWordLength;
    DbgMsg(kDPrintf) << inner.c_str() << "range min = " << DbgFmtNum("%f", m_min.ToDouble());
    DbgMsg(kDPrintf) << inner.c_str() << "range max = " << DbgFmtNum("%f", m_max.ToDouble());
    DbgMsg(kDPrintf) << inner.c_str() << "range delta = " << DbgFmtNum("%f", m_delta.ToDouble());
    TDImp::Dump(inner.c_str());
}

// A result of 0 means that nothing needs converting. Real and complex types differ even under
// kCmpFormatsMayDiffer, because that test comes later.
uint32_t TDFixedPointImp::CmpTD(const TDImp& other, uint32_t options, uint32_t) const {
    if (!other.IsFixedPoint()) {
        // A plain real number without units can be converted; anything else that is not fixed
        // point counts as different.
        if (!other.IsNumeric() || other.IsComplex() || other.HasUnits()) return kTDDifferent;
        return options & kCmpTellLosses ? (kTDConverts | kTDLoses) : kTDConverts;
    }
    const TDFixedPointImp& theirs = FixedPoint(other);
    if (IsComplex() != other.IsComplex()) return kTDDifferent;
    if (options & kCmpFormatsMayDiffer) return 0;
    if (options & kCmpTellLosses) {
        // Asks whether this type can hold the other's values unchanged: the lowest bits weigh the
        // same, the highest bit and the range reach at least as far, and both have a status or
        // neither has.
        const bool keeps = LsbExponent() == theirs.LsbExponent() && MsbExponent() >= theirs.MsbExponent() &&
                           m_min.Compare(theirs.m_min) <= 0 && m_max.Compare(theirs.m_max) >= 0 &&
                           IncludesOverflow() == theirs.IncludesOverflow();
        return keeps ? 0 : (kTDConverts | kTDLoses);
    }
    const bool same = m_wordLength == theirs.m_wordLength && m_integerWordLength == theirs.m_integerWordLength &&
                      IsSigned() == theirs.IsSigned() && IncludesOverflow() == theirs.IncludesOverflow() &&
                      !m_min.Compare(theirs.m_min) && !m_max.Compare(theirs.m_max) && !m_delta.Compare(theirs.m_delta);
    return same ? 0 : uint32_t{kTDConverts};
}

// Orders types by word length, integer word length, minimum, maximum, step and finally flags. The
// other type must be fixed point. The flags are 16 bits wide, so their difference cannot overflow.
int32_t TDFixedPointImp::Compare(const TDImp& other) const {
    const TDFixedPointImp& theirs = FixedPoint(other);
    if (m_wordLength != theirs.m_wordLength) return m_wordLength < theirs.m_wordLength ? -1 : 1;
    if (m_integerWordLength != theirs.m_integerWordLength)
        return m_integerWordLength < theirs.m_integerWordLength ? -1 : 1;
    if (const int32_t order = m_min.Compare(theirs.m_min)) return order;
    if (const int32_t order = m_max.Compare(theirs.m_max)) return order;
    if (const int32_t order = m_delta.Compare(theirs.m_delta)) return order;
    return m_flags - theirs.m_flags;
}

// Values.

uint32_t TDFixedPointImp::DataSize(const ITargetPlatformAlignment* layout) const {
    // 8 bytes for the word, or 9 with the status, before alignment. Arrays step by this size, so
    // it includes any padding.
    return AlignOffset(IncludesOverflow() ? kStatusOffset + 1 : kStatusOffset, layout);
}

// Makes any word valid for this type: bits above the word length are replaced by copies of the
// sign or by zeros, then the result is held to the range.
uint64_t TDFixedPointImp::Coerce(uint64_t word) const {
    if (!HasUsableFormat()) return 0;
    // A usable format has 1 to 64 bits, which keeps the shift between 0 and 63. With word length
    // 4, the shift is 60, and the word 0xF becomes -1 if signed and 15 if not.
    const int unused = 64 - m_wordLength;
    if (IsSigned()) {
        const int64_t value = static_cast<int64_t>(word << unused) >> unused;
        return static_cast<uint64_t>(
            std::max(std::min(value, static_cast<int64_t>(m_highest)), static_cast<int64_t>(m_lowest)));
    }
    // The lower bound is applied last and wins if the bounds cross. Whole numbers in a range of
    // 0.2 to 0.8 have the bounds 1 and 0, for which std::clamp would be undefined.
    return std::max(std::min(word << unused >> unused, m_highest), m_lowest);
}

MgErr TDFixedPointImp::InflateDefData(void* data, bool initialised, bool clear,
                                      HandleAllocationInterface* allocator) const {
    const MgErr err = TDImp::InflateDefData(data, initialised, clear, allocator);
    if (err || initialised) return err;
    // The default is the valid word nearest to zero, not always zero itself: a range of 5 to 10
    // gives 5.
    const uint64_t word = Coerce(clear ? 0 : Load<uint64_t>(data));
    std::memcpy(data, &word, sizeof word);
    return kErrNone;
}
MgErr TDFixedPointImp::ResetToDefaultData(void* data) const { return InflateDefData(data, false, true, nullptr); }
// Writes plain zeros whatever the range is, unlike ResetToDefaultData, which coerces the word.
void TDFixedPointImp::SetZero(void* data) const {
    std::memset(data, 0, IncludesOverflow() ? kStatusOffset + 1 : kStatusOffset);
}

MgErr TDFixedPointImp::CopyData(const void* source, void* destination, uint32_t, uint64_t) const {
    // Copies word, status and padding; memmove permits the two places to overlap.
    std::memmove(destination, source, DataSize(nullptr));
    return kErrNone;
}

size_t TDFixedPointImp::FlatDataSize(QXDataWriter& writer, const void*) const {
    // Doubles and words both take 8 bytes, so only the status changes the size. Padding in memory
    // is not saved, which is why this differs from DataSize.
    return IncludesOverflow() && writer.GetVersion() >= kFirstWithOverflow ? 9 : 8;
}

size_t TDFixedPointImp::ReadData(QXDataReader& reader, void* data, size_t count, MgErr* status) const {
    const bool areReal = reader.GetVersion() < kFirstWithFixedPoint;
    const bool hasStatus = IncludesOverflow() && reader.GetVersion() >= kFirstWithOverflow;
    // Saved elements and elements in memory have different strides: stored counts bytes in the
    // file, size counts bytes in memory.
    const size_t stored = hasStatus ? 9 : 8, size = DataSize(nullptr);
    const uint8_t* bytes = nullptr;
    if (!*status) {
        // The count is checked against the data before count * stored bytes are requested.
        if (reader.CheckCount(count, stored) && count) bytes = reader.GetBytes(count * stored);
        *status = reader.Status();
    }
    // Without a destination the elements are just skipped, and their size is still returned.
    if (!data) return bytes ? count * stored : 0;
    auto* values = static_cast<uint8_t*>(data);
    // After an error, the destination is zeroed so that the caller does not see uninitialised
    // values.
    if (!bytes) {
        std::memset(values, 0, count * size);
        return 0;
    }
    for (size_t i = 0; i < count; i++, values += size, bytes += stored) {
        uint64_t word;
        reader.GetEndianizer()->CopyRun(bytes, &word, 1, 8);
        // The 8 bytes are a double in this case. ConvertFrom rounds it to the type and sets the
        // status where there is one, so the steps below are skipped.
        if (areReal) {
            ConvertFrom(GetFloat64TDR(), &word, values, 0);
            continue;
        }
        // Saved words may lie outside the range or have stray upper bits, so they are coerced like
        // any other raw word.
        word = Coerce(word);
        std::memcpy(values, &word, sizeof word);
        // Data from before the status existed count as not overflowed.
        if (IncludesOverflow()) values[kStatusOffset] = hasStatus ? bytes[8] & 1 : 0;
    }
    return count * stored;
}

size_t TDFixedPointImp::WriteData(QXDataWriter& writer, const void* data, size_t count, MgErr* status) const {
    if (*status) return 0;
    const size_t start = writer.BytesWritten(), size = DataSize(nullptr);
    const bool hasStatus = IncludesOverflow() && writer.GetVersion() >= kFirstWithOverflow;
    const auto* values = static_cast<const uint8_t*>(data);
    // Null data stand for count zero elements: the pointer then stays null instead of advancing.
    // The loop ends at the first error of the writer.
    for (size_t i = 0; i < count && !writer.Status(); i++, values += values ? size : 0) {
        const uint64_t word = values ? Load<uint64_t>(values) : 0;
        if (writer.GetVersion() < kFirstWithFixedPoint)
            writer.WriteFloat64(ValueOf(word).ToDouble());
        else
            writer.WriteUInt64(word);
        if (hasStatus) writer.WriteUInt8(values ? values[kStatusOffset] & 1 : 0);
    }
    *status = writer.Status();
    return writer.BytesWritten() - start;
}

int32_t TDFixedPointImp::CompareValues(const void* a, const void* b) const {
    // An overflowed value sorts after one that did not overflow, whatever their words are.
    if (IncludesOverflow()) {
        const auto status = [](const void* value) { return static_cast<const uint8_t*>(value)[kStatusOffset] & 1; };
        if (status(a) != status(b)) return status(a) ? 1 : -1;
    }
    const uint64_t first = Load<uint64_t>(a), second = Load<uint64_t>(b);
    if (first == second) return 0;
    // Both words share one format, so their order as integers is their order as numbers. In a
    // signed type this needs words whose sign is extended to 64 bits, as Coerce leaves them.
    const bool less = IsSigned() ? static_cast<int64_t>(first) < static_cast<int64_t>(second) : first < second;
    return less ? -1 : 1;
}

// Position of the first decimal digit: 250 gives 2 and 0.05 gives -2. Null data and zero give 0,
// as zero has no logarithm.
int32_t TDFixedPointImp::DecimalExponent(const void* data) const {
    const double value = data ? ValueOf(Load<uint64_t>(data)).ToDouble() : 0;
    return value == 0 ? 0 : static_cast<int32_t>(std::floor(std::log10(std::fabs(value))));
}
uint32_t TDFixedPointImp::SignificantDigits() const {
    return HasUsableFormat() ? static_cast<uint32_t>(FXP::DecimalDigitsNeeded(m_wordLength, m_integerWordLength)) : 0;
}

// Conversion.

// Rounds a number to this type. The status tells an overflow, unless the options prevent that.
bool TDFixedPointImp::Store(const FXP& value, bool overflowed, uint32_t options, void* destination) const {
    bool saturated = false;
    uint64_t word = 0;
    // An unusable format stores the word 0 and reports no saturation.
    if (HasUsableFormat())
        word = value
                   .Convert(m_wordLength, m_integerWordLength, IsSigned(), kSaturate, QuantizationMode::RoundHalfEven,
                            &m_min, &m_max, &saturated)
                   .Bits();
    std::memcpy(destination, &word, sizeof word);
    // An overflow already marked in the source is passed on in any case; kConvertIgnoreOverflow
    // suppresses just the one caused by this conversion.
    if (IncludesOverflow())
        static_cast<uint8_t*>(destination)[kStatusOffset] =
            overflowed || (saturated && !(options & kConvertIgnoreOverflow));
    return true;
}

bool TDFixedPointImp::ConvertFrom(const TDImpPtr& sourceType, const void* source, void* destination,
                                  uint32_t options) const {
    // Fast path for doubles. With 8 fraction bits the scale is 256, so 1.5 becomes the word 384.
    // It is limited to types without a status, as none is written here.
    if (m_scale != 0 && sourceType.BasicNumericCode() == kTCFloat64) {
        const double scaled = Load<double>(source) * m_scale;
        // NaN is unequal to itself and goes on to the general path.
        if (scaled == scaled) {
            const double lowest = static_cast<double>(static_cast<int64_t>(m_lowest));
            const double highest = static_cast<double>(static_cast<int64_t>(m_highest));
            // The bounds are applied while the number is still a double, so infinities and huge
            // numbers end at a bound before they are turned into an integer.
            const auto word = PinnedInteger<int64_t>(std::max(std::min(scaled, highest), lowest));
            std::memcpy(destination, &word, sizeof word);
            return true;
        }
    }
    FXP value;
    if (!ToFXP(sourceType, source, &value)) return false;
    // ToFXP carries the number alone, so the source's status is fetched separately and handed to
    // Store.
    const bool overflowed = sourceType.IsFixedPoint() && FixedPoint(*sourceType).IncludesOverflow() &&
                            (static_cast<const uint8_t*>(source)[kStatusOffset] & 1);
    return Store(value, overflowed, options, destination);
}

bool TDFixedPointImp::ConvertTo(const void* source, const TDImpPtr& destinationType, void* destination,
                                uint32_t options) const {
    // Between two fixed-point types the destination does the work, as it knows its own range and
    // status.
    if (destinationType.IsFixedPoint())
        return !destinationType.IsComplex() &&
               FixedPoint(*destinationType)
                   .ConvertFrom(TDImpPtr(const_cast<TDFixedPointImp*>(this)), source, destination, options);
    if (!destinationType.IsBasicNumeric()) return false;
    const uint16_t code = PlainNumericCode(destinationType.TypeCode());
    const FXP value = ValueOf(Load<uint64_t>(source));
    // Saturates instead of wrapping and rounds halves to even: in an unsigned 8-bit integer, 300
    // becomes 255, 2.5 becomes 2 and 3.5 becomes 4.
    if (destinationType->IsInteger()) {
        const auto bits = static_cast<int32_t>(destinationType.NumBits());
        const uint64_t word =
            value.Convert(bits, bits, destinationType.IsSigned(), kSaturate, QuantizationMode::RoundHalfEven).Bits();
        std::memcpy(destination, &word, static_cast<size_t>(bits / 8));
    } else if (code == kTCFloatExt || code == kTCComplexExt) {  // the imaginary part becomes 0
        const long double number = ToExtended(value);
        ConvertNum(kTCFloatExt, &number, code, destination);
    } else {
        const double number = value.ToDouble();
        ConvertNum(kTCFloat64, &number, code, destination);
    }
    return true;
}

MgErr TDFixedPointImp::CopyDataConvertCore(const TDImpPtr& destinationType, const void* source, void* destination,
                                           uint32_t options) const {
    if (destinationType.HasEnum()) {  // its items limit the value
        int64_t whole = 0;
        ConvertTo(source, GetInt64TDR(), &whole, options);
        return GetInt64TDR().CopyDataConvert(destinationType, &whole, destination);
    }
    // Tries this type's own conversion first and asks the destination type only if that one
    // refuses.
    if (destinationType.IsNumeric() &&
        (ConvertTo(source, destinationType, destination, options) ||
         destinationType.ConvertFrom(TDImpPtr(const_cast<TDFixedPointImp*>(this)), source, destination, options)))
        return kErrNone;
    DbgMsg(kDWarn) << "CopyDataConvert (from FXPDT) tcDst=" << DbgFmtNum("0x%04x", destinationType.TypeCode())
                   << ", tcSrc=" << DbgFmtNum("0x%04x", TypeCode());
    return kErrBadArg;
}

// Choosing a format.

bool TDFixedPointImp::CopyAttributesFrom(const TDImpPtr& source, uint32_t mask) {
    constexpr uint32_t kRepresentation = 4;
    if ((mask & kRepresentation) && source.IsNumeric()) {
        // Another fixed-point type hands over its entire format, range and flags included.
        if (source.IsFixedPoint()) {
            FixedPoint(*source).CopyFormat(*this);
            TDNumericImp::CopyAttributesFrom(source, mask);
            return true;
        }
        const auto& number = static_cast<const TDNumericImp&>(*source);
        // Wider numbers are capped at the longest word. A floating-point source has no fixed
        // binary point, so it gets half the bits for the integer part: a 64-bit double leads to
        // word length 64 and integer word length 32.
        const auto bits = static_cast<int32_t>(std::min(number.ComponentBits(), uint32_t{FXP::kMaxWordLength}));
        SetEncoding(number.IsSigned(), bits, source->IsFloatingPoint() ? bits / 2 : number.IntegerWordLength());
    }
    return TDNumericImp::CopyAttributesFrom(source, mask);
}

// Gives the type the value's own format and a range that consists of this one value, with the step
// of the format.
bool TDFixedPointImp::SetFromValue(const IFixedPointLimits* limits, const FXP& value) {
    auto wordLength = static_cast<uint16_t>(value.WordLength());
    auto integerWordLength =
        static_cast<int16_t>(std::clamp(value.IntegerWordLength(), int32_t{INT16_MIN}, int32_t{INT16_MAX}));
    FXP fitted = value;
    // The value is rounded only if the lengths had to change; otherwise it already fits exactly.
    if (ValidateFixedPointLengths(limits, &wordLength, &integerWordLength))
        fitted =
            value.Convert(wordLength, integerWordLength, value.IsSigned(), kSaturate, QuantizationMode::RoundHalfEven);
    // Of the old flags just the overflow one survives. They must be set before SetRange, which
    // reads the sign.
    m_flags = static_cast<uint16_t>(kNewFlags | (value.IsSigned() ? kSigned : 0) | (m_flags & kIncludeOverflow));
    SetRange(wordLength, integerWordLength, fitted, fitted, fitted.DeltaOfFormat());
    return true;
}

// Returns false and leaves this type unchanged if the source has no single numeric value.
bool TDFixedPointImp::AdaptToValue(const IFixedPointLimits* limits, const TDImpPtr& sourceType, const void* data) {
    FXP value;
    return ToFXP(sourceType, data, &value) && SetFromValue(limits, value);
}

// Chooses a format that covers the range at the given step, then makes range and step agree with
// that format. A step that is zero or negative is refused before anything changes.
bool TDFixedPointImp::FitRange(FXP minimum, FXP maximum, FXP delta, const IFixedPointLimits* limits, uint32_t options) {
    if (delta.IsZero() || delta.IsNegative()) return false;
    if (options & kRefineDelta) {
        for (const FXP* end : {&minimum, &maximum}) {
            // Zero is a multiple of any step and so asks for no finer one.
            if (end->IsZero()) continue;
            const FXP shortest = end->Minimized();
            const bool whole = shortest.IntegerWordLength() >= shortest.WordLength();
            // A whole end such as 12, binary 1100, proposes the weight of its lowest set bit, 4;
            // an end such as 2.75 proposes its fraction, 0.75. The smallest proposal replaces the
            // step if it is finer.
            const FXP candidate = whole ? shortest.DeltaOfFormat() : end->Abs().FractionalPart().Minimized();
            if (candidate.Compare(delta) < 0) delta = candidate;
        }
    }
    bool isSigned;
    int32_t wordLength, integerWordLength;
    FXP::FormatForRange(minimum, maximum, delta, &isSigned, &wordLength, &integerWordLength, &minimum, &maximum,
                        &delta);
    // In this mode the lengths are brought within the limits. If that changes them, the range
    // becomes the full one of the new format. Otherwise the lengths stay as computed and may be
    // unusable.
    if (options & kQuiet) {
        auto wl = static_cast<uint16_t>(std::min(wordLength, int32_t{UINT16_MAX}));
        auto iwl = static_cast<int16_t>(std::clamp(integerWordLength, int32_t{INT16_MIN}, int32_t{INT16_MAX}));
        ValidateAndTightenLengths(limits, isSigned, &wl, &iwl, &minimum, &maximum, &delta);
        wordLength = wl;
        integerWordLength = iwl;
    }
    // Sign and lengths are stored now because EncodingMin, EncodingMax and EncodingDelta below
    // depend on them.
    m_flags = static_cast<uint16_t>(isSigned ? m_flags | kSigned : m_flags & ~kSigned);
    m_wordLength = static_cast<uint16_t>(std::min(wordLength, int32_t{UINT16_MAX}));
    m_integerWordLength = integerWordLength;
    if (HasUsableFormat()) {
        // Rounding the minimum down and the maximum up keeps the requested range covered: with
        // whole-number steps, 0.3 to 2.6 becomes 0 to 3.
        if (options & kRoundOutward) {
            minimum = minimum.Convert(wordLength, integerWordLength, isSigned, kSaturate,
                                      QuantizationMode::RoundTowardNegInf);
            maximum = maximum.Convert(wordLength, integerWordLength, isSigned, kSaturate,
                                      QuantizationMode::RoundTowardPosInf);
            delta = EncodingDelta();
        }
        // Moves a value to the format's limit if it lies beyond it, on the side named by sign: -1
        // for below, 1 for above. This relies on Compare returning exactly -1, 0 or 1.
        const auto limit = [options](FXP& value, const FXP& end, int32_t sign, const char* message) {
            if (value.Compare(end) != sign) return;
            if (!(options & kQuiet)) DbgMsg(kDWarnInternal) << message;
            value = end;
        };
        limit(minimum, EncodingMin(), -1, "Desired min is less than actual min!");
        limit(maximum, EncodingMax(), 1, "Desired max is greater than actual max!");
        limit(delta, EncodingDelta(), -1, "Desired delta is less than actual delta!");
    }
    // The result true means that the step was acceptable; whether the format is usable is for
    // IsValid to tell.
    SetRange(m_wordLength, m_integerWordLength, minimum, maximum, delta);
    return true;
}

// Clamps both lengths in place. The result tells whether something changed, not whether the
// lengths were valid: word length 0 becomes 1 and gives true.
bool ValidateFixedPointLengths(const IFixedPointLimits* limits, uint16_t* wordLength, int16_t* integerWordLength) {
    // The limit is itself held to at least 1, which keeps the bounds of the next clamp in order.
    // Without limits, the longest word of FXP applies.
    const int32_t most =
        limits ? std::clamp(limits->MaxWordLength(*wordLength, *integerWordLength), 1, FXP::kMaxWordLength)
               : FXP::kMaxWordLength;
    const auto wl = static_cast<uint16_t>(std::clamp<int32_t>(*wordLength, 1, most));
    const auto iwl = static_cast<int16_t>(std::clamp<int32_t>(
        *integerWordLength, TDFixedPointImp::kMinIntegerWordLength, TDFixedPointImp::kMaxIntegerWordLength));
    const bool changed = wl != *wordLength || iwl != *integerWordLength;
    *wordLength = wl;
    *integerWordLength = iwl;
    return changed;
}

// Leaves the range untouched while the lengths are within limits. Once they change, the old range
// may no longer fit, so it is replaced by the full range of the new format.
bool ValidateAndTightenLengths(const IFixedPointLimits* limits, bool isSigned, uint16_t* wordLength,
                               int16_t* integerWordLength, FXP* rangeMin, FXP* rangeMax, FXP* delta) {
    if (!wordLength || !integerWordLength || !rangeMin || !rangeMax || !delta)
        DbgMsg(kDWarnInternal) << "All ValidateAndTightenLengths pointer args must be valid! "
                               << (wordLength ? " " : "!") << "wl " << (integerWordLength ? " " : "!") << "iwl "
                               << (rangeMin ? " " : "!") << "rangeMin " << (rangeMax ? " " : "!") << "rangeMax "
                               << (delta ? " " : "!") << "delta ";
    // Both lengths are required; a null range pointer is skipped further down.
    if (!wordLength || !integerWordLength || !ValidateFixedPointLengths(limits, wordLength, integerWordLength))
        return false;
    // Serves only as a carrier of the format, so its bits do not matter.
    const FXP format(0, *wordLength, *integerWordLength, isSigned);
    if (rangeMin) *rangeMin = format.MinOfFormat();
    if (rangeMax) *rangeMax = format.MaxOfFormat();
    if (delta) *delta = format.DeltaOfFormat();
    return true;
}

// Complex numbers.

TDImpPtr TDComplexFixedPointImp::MakeNew() const { return TDImpPtr(new (std::nothrow) TDComplexFixedPointImp); }
// Both parts are laid out like a real value, each with its own status, so the second part begins
// at the aligned size of the first.
uint32_t TDComplexFixedPointImp::ImaginaryOffset(const ITargetPlatformAlignment* layout) const {
    return AlignOffset(IncludesOverflow() ? kStatusOffset + 1 : kStatusOffset, layout);
}
uint32_t TDComplexFixedPointImp::DataSize(const ITargetPlatformAlignment* layout) const {
    return AlignOffset(ImaginaryOffset(layout) + (IncludesOverflow() ? kStatusOffset + 1 : kStatusOffset), layout);
}
void TDComplexFixedPointImp::SetZero(void* data) const { std::memset(data, 0, DataSize(nullptr)); }

// The base method coerces the real part at offset 0, and the imaginary word is brought into the
// range here.
MgErr TDComplexFixedPointImp::InflateDefData(void* data, bool initialised, bool clear,
                                             HandleAllocationInterface* allocator) const {
    const MgErr err = TDFixedPointImp::InflateDefData(data, initialised, clear, allocator);
    if (err || initialised) return err;
    uint8_t* imaginary = static_cast<uint8_t*>(data) + ImaginaryOffset(nullptr);
    const uint64_t word = Coerce(Load<uint64_t>(imaginary));
    std::memcpy(imaginary, &word, sizeof word);
    return kErrNone;
}

// Equals the size in memory, unlike the packed size of the real type.
size_t TDComplexFixedPointImp::FlatDataSize(QXDataWriter&, const void*) const { return DataSize(nullptr); }
// After an earlier error the values are zeroed and nothing is read. Otherwise the general TDImp
// method is used, bypassing the word-by-word reading of the real type.
size_t TDComplexFixedPointImp::ReadData(QXDataReader& reader, void* data, size_t count, MgErr* status) const {
    if (*status && data) std::memset(data, 0, count * DataSize(nullptr));
    return *status ? 0 : TDImp::ReadData(reader, data, count, status);
}
size_t TDComplexFixedPointImp::WriteData(QXDataWriter& writer, const void* data, size_t count, MgErr* status) const {
    return *status ? 0 : TDImp::WriteData(writer, data, count, status);
}

MgErr TDComplexFixedPointImp::CopyDataConvertCore(const TDImpPtr& destinationType, const void* source,
                                                  void* destination, uint32_t) const {
    // Only a type with the same format and range is accepted, so the values can be copied as they
    // are.
    if (!CmpTD(*destinationType, 0, 0)) return CopyData(source, destination, 0, 0);
    DbgMsg(kDWarnInternal) << "complex fixed point does not support CopyDataConvertCore";
    return kErrBadArg;
}

void TDComplexFixedPointImp::Dump(const char* prefix) const {
    DbgMsg(kDPrintf) << prefix << "\ttype = complex fixed point";
    TDFixedPointImp::Dump(prefix);
}

uint32_t TDComplexFixedPointImp::CmpTD(const TDImp& other, uint32_t options, uint32_t bits) const {
    // Two complex fixed-point types are compared by format, just like real ones.
    if (other.TypeCode() == kTCComplexFixedPoint) return TDFixedPointImp::CmpTD(other, options, bits);
    return other.IsNumeric() && other.IsComplex() && !other.HasUnits() ? 0x10 : uint32_t{kTDDifferent};
}

int32_t TDComplexFixedPointImp::CompareValues(const void*, const void*) const {
    DbgMsg(kDWarnInternal) << "complex fixed point does not support comparison";
    // Complex numbers have no order, so this 0 does not mean that the values are equal.
    return 0;
}

// Makers, and the status of values.

void RegisterFixedPointFactories() {
    // The registry is given pointers to these factories, so they are static and outlive the call.
    static TDSimpleFactory<TDFixedPointImp> real;
    static TDSimpleFactory<TDComplexFixedPointImp> complex;
    RegisterTypeFactory(kTCFixedPoint, &real);
    RegisterTypeFactory(kTCComplexFixedPoint, &complex);
}

// A null or empty name leaves the type unnamed. If the allocation fails, the wrapper is made from
// a null pointer.
TDWFixedPoint MakeFixedPointTD(const char* name) {
    const TDImpPtr type(new (std::nothrow) TDFixedPointImp);
    if (type && name && *name) type.SetName(name);
    return TDWFixedPoint(type);
}

const TDImpPtr& GetFixedPointTDR() {
    static StaticTDR holder;
    // The shared type takes its format from the defaults in force when it is made.
    return holder.Get([] { return MakeFixedPointTD().Canonical(); });
}

// Asking a type without a status quietly gives false, while the two functions below log a warning.
// For a complex value, this is the status of the real part.
bool GetFixedPointOverflow(const TDImpPtr& type, const void* value) {
    if (!type.IsFixedPoint() || !FixedPoint(*type).IncludesOverflow()) return false;
    return StatusBit(static_cast<const uint8_t*>(value)[kStatusOffset]);
}
void SetFixedPointOverflow(const TDImpPtr& type, void* value, bool on) {
    if (uint8_t* status = StatusPtr(type, value)) *status = on;
}
bool ToggleFixedPointOverflow(const TDImpPtr& type, void* value) {
    // Returns the new status, or false if the type has none. Reserved bits are cleared on the way,
    // since only bit 0 is read back.
    uint8_t* status = StatusPtr(type, value);
    if (!status) return false;
    *status = !StatusBit(*status);
    return *status;
}
