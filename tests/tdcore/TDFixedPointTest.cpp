/*
 * Exercises fixed-point types from both sides: the values, which are scaled integers with an
 * optional overflow status, and the formats, which consist of sign, word length, integer word
 * length and a range. Values are converted to and from other numbers, saved and loaded for new and
 * old versions, and checked for rounding and saturation. Formats are fitted to ranges or values,
 * compared, and reloaded from intact and damaged records.
 */
#include "tdcore/TDFixedPoint.h"

#include <cmath>

#include "DebugCapture.h"
#include "Values.h"
#include "tdcore/TD80ReadWrite.h"
#include "tdcore/TDNumeric.h"

using namespace std::string_literals;

namespace {

// The number of fraction bits is wordLength minus integerWordLength, so one step is
// 2^(integerWordLength - wordLength). The flag is added to those already set, and before
// Canonical(), as it is part of the type.
TDImpPtr Format(bool isSigned, int32_t wordLength, int32_t integerWordLength, bool overflow = false) {
    const TDWFixedPoint type = MakeFixedPointTD();
    type->SetEncoding(isSigned, wordLength, integerWordLength);
    if (overflow) type->SetEncodingFlags(type->EncodingFlags() | TDFixedPointImp::kIncludeOverflow);
    return type.Canonical();
}

TEST(TDFixedPointTest, ConvertsRoundsAndSaturates) {
    // Signed 16 bits with 8 integer bits have steps of 1/256, so 1e9 is held at 32767/256 =
    // 127.99609375. Unsigned 8 bits with 7 have steps of 0.5: 0.25 and 0.75 lie half way and go to
    // the even step, 0 and 1. With 8 bits and 12 integer bits a step is 16, so 100 becomes 6 * 16
    // = 96. NaN becomes 0.
    const struct {
        TDImpPtr type;
        double value, result;
    } cases[] = {
        {Format(true, 16, 8), 1.5, 1.5},
        {Format(true, 16, 8), 1e9, 127.99609375},
        {Format(true, 16, 8), -1e9, -128},
        {Format(false, 8, 7), 0.25, 0},
        {Format(false, 8, 7), 0.75, 1},
        {Format(false, 8, 7), 0.375, 0.5},
        {Format(false, 8, 8), -3, 0},
        {Format(true, 64, 32), -0.5, -0.5},
        {Format(true, 8, 12), 100, 96},
        {Format(true, 16, 8), std::nan(""), 0},
        {Format(true, 16, 8), INFINITY, 127.99609375},
        {Format(true, 16, 8, true), 1e9, 127.99609375},
    };
    for (const auto& c : cases) {
        Value value(c.type);
        double back = 7;
        EXPECT_EQ(0, GetFloat64TDR().CopyDataConvert(c.type, &c.value, value.Data()));
        EXPECT_EQ(0, c.type.CopyDataConvert(GetFloat64TDR(), value.Data(), &back));
        EXPECT_EQ(c.result, back) << c.value;
        // Only the type with an overflow status has 16-byte values, and its one case saturates.
        // For the others the answer is false even where the value did not fit.
        EXPECT_EQ(c.type.DataSize() == 16, GetFixedPointOverflow(c.type, value.Data()));
    }
}

TEST(TDFixedPointTest, ValuesAndTypesComeBack) {
    StartTypes types;
    const TDImpPtr type = Format(true, 12, 4, true);
    Value value(type), read(type);
    const double number = -1.25;
    type.ConvertFrom(GetFloat64TDR(), &number, value.Data());
    const std::string saved = Saved(type, value.Data());
    // With 8 fraction bits, -1.25 is -320, or 0xFEC0. It is saved as a sign-extended 64-bit
    // number, high byte first, followed by one byte for the overflow status.
    EXPECT_EQ("\xFF\xFF\xFF\xFF\xFF\xFF\xFE\xC0\0"s, saved);
    EXPECT_EQ(9u, FlatSize(type, value.Data()));
    EXPECT_EQ(0, Load(type, saved, read.Data()));
    EXPECT_EQ(0, type.CompareValues(value.Data(), read.Data()));
    EXPECT_EQ(0, Load(type, "\0\0\0\0\0\0\x0F\xFF\1"s, read.Data()));  // only the low bits count
    // The low 12 bits of 0x0FFF are all set, which is -1 in a signed 12-bit format; the bits above
    // are replaced by the sign. The last byte sets the overflow status.
    EXPECT_EQ(-1, read.As<int64_t>());
    EXPECT_TRUE(GetFixedPointOverflow(type, read.Data()));
    // Old data are real numbers.
    const std::string old = Saved(type, value.Data(), 1, 0x08208002);
    EXPECT_EQ("\xBF\xF4\0\0\0\0\0\0"s, old);
    EXPECT_EQ(0, Load(type, old, read.Data(), 1, 0x08208002));
    EXPECT_EQ(0, type.CompareValues(value.Data(), read.Data()));

    // The running version brings back the same type and 0x08208002 turns it into a 64-bit float.
    // The version between gives neither of the two.
    for (const uint32_t version : {kRunningVersion, 0x08508002u, 0x08208002u}) {
        PersistTDData persist(version);
        UHandle flat = nullptr;
        TDImpPtr back;
        ASSERT_EQ(0, FlattenOneType(persist, type, &flat));
        ASSERT_EQ(0, UnFlattenOneType(persist, flat, &back));
        DSDisposeHandle(flat);
        EXPECT_EQ(version == kRunningVersion, back.IsSame(type));
        EXPECT_EQ(version == 0x08208002u, back.IsSame(GetFloat64TDR()));
    }
}

TEST(TDFixedPointTest, FormatsThatCannotBeHoldNoValue) {
    const TDWFixedPoint type = MakeFixedPointTD();
    // Word lengths of 0 and 65 bits and integer word lengths far out of range make the type
    // invalid. Loading still succeeds and writes 0, which is why word starts at 5.
    for (const auto& [wordLength, integerWordLength] : {std::pair{0, 3}, {65, 3}, {8, 5000}, {8, INT32_MIN}}) {
        type->SetRange(wordLength, integerWordLength, FXP(), FXP(), FXP());
        EXPECT_FALSE(type.IsValid());
        int64_t word = 5;
        EXPECT_EQ(0, Load(type, "\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF"s, &word));
        EXPECT_EQ(0, word);
    }
}

TEST(TDFixedPointTest, FindsTheFormatForARange) {
    const TDWFixedPoint type = MakeFixedPointTD();
    // A step of zero cannot define a format.
    EXPECT_FALSE(type->FitRange(FXP::FromDouble(0), FXP::FromDouble(1), FXP::Zero(), nullptr, 0));
    // The upper end, 10 / 0.25 = 40 steps, needs 6 bits and the sign one more, which makes 7. Two
    // of them are fraction bits, leaving 5 integer bits.
    EXPECT_TRUE(type->FitRange(FXP::FromDouble(-3), FXP::FromDouble(10), FXP::FromDouble(0.25), nullptr, 0));
    EXPECT_TRUE(type.IsSigned());
    EXPECT_EQ(7u, type.NumBits());
    EXPECT_EQ(5, type.IntegerWordLength());
    const uint16_t value = 300;
    EXPECT_TRUE(type->AdaptToValue(nullptr, GetUInt16TDR(), &value));
    // Adapting to a single value replaces the former range, so both ends are now 300.
    EXPECT_EQ(300, type.RangeMin().ToDouble());
    EXPECT_EQ(300, type.RangeMax().ToDouble());
}

// The same range may be given in different formats.
TEST(TDFixedPointTest, EqualRangesMakeOneType) {
    StartTypes types;
    const int32_t six = 6;
    const TDWFixedPoint type = MakeFixedPointTD();
    EXPECT_TRUE(type->AdaptToValue(nullptr, GetInt32TDR(), &six));
    // The reloaded type must find the same canonical type, so the range has to compare by its
    // numbers.
    EXPECT_TRUE(LoadType(SavedType(type)).IsSame(type.Canonical()));
}

TEST(TDFixedPointTest, ConvertsBetweenFormatsAndIntegers) {
    const TDImpPtr wide = Format(false, 16, 16, true), narrow = Format(true, 8, 8, true);
    const uint16_t number = 300;
    Value value(wide), small(narrow), again(wide);
    ASSERT_EQ(0, GetUInt16TDR().CopyDataConvert(wide, &number, value.Data()));
    uint8_t byte = 0;
    // 300 is beyond all 8-bit targets: it saturates at 255 unsigned and at 127 signed, and the
    // signed fixed-point value also records the overflow.
    EXPECT_EQ(0, wide.CopyDataConvert(GetUInt8TDR(), value.Data(), &byte));
    EXPECT_EQ(255, byte);
    EXPECT_EQ(0, wide.CopyDataConvert(narrow, value.Data(), small.Data()));
    EXPECT_EQ(127, small.As<int64_t>());
    EXPECT_TRUE(GetFixedPointOverflow(narrow, small.Data()));
    EXPECT_EQ(0, narrow.CopyDataConvert(wide, small.Data(), again.Data()));
    EXPECT_TRUE(GetFixedPointOverflow(wide, again.Data()));  // it follows the value
    // Option 8 leaves the overflow status clear although 300 still does not fit. The status was
    // set by the earlier copy, so it must be cleared, not just left alone.
    EXPECT_EQ(0, wide.CopyDataConvert(narrow, value.Data(), small.Data(), 8));
    EXPECT_FALSE(GetFixedPointOverflow(narrow, small.Data()));

    // Both parts start at 7, so the imaginary part must be written as 0 and not merely skipped.
    double complex[] = {7, 7};
    EXPECT_EQ(0, wide.CopyDataConvert(GetComplex128TDR(), value.Data(), complex));
    EXPECT_EQ(300, complex[0]);
    EXPECT_EQ(0, complex[1]);
    const double before[] = {7, 7};
    Value longest(GetComplexExtTDR());
    // Fills the extended number with 7 in both parts first, for the same check on a wider target.
    EXPECT_EQ(0, GetComplex128TDR().CopyDataConvert(longest.Type(), before, longest.Data()));
    EXPECT_EQ(0, wide.CopyDataConvert(longest.Type(), value.Data(), longest.Data()));
    EXPECT_EQ(0, longest.Type().CopyDataConvert(GetComplex128TDR(), longest.Data(), complex));
    EXPECT_EQ(300, complex[0]);
    EXPECT_EQ(0, complex[1]);
    DebugCapture capture;
    LStrHandle text = nullptr;
    // Text is no numeric target: the copy gives error 1 and a warning with both type codes.
    EXPECT_EQ(1, wide.CopyDataConvert(GetStringTDR(), value.Data(), &text));
    EXPECT_TRUE(capture.Has(kDWarn, "CopyDataConvert (from FXPDT) tcDst=0x0030, tcSrc=0x005f"));
}

TEST(TDFixedPointTest, ComparesFormats) {
    const TDImpPtr type = Format(true, 16, 8), finer = Format(true, 17, 8), larger = Format(true, 17, 9),
                   status = Format(true, 16, 8, true);
    // With option 0x2000 the order counts: 17 bits with 9 integer bits against 16 with 8 gives 0,
    // as it holds every value of the smaller format, while the reverse gives 0x80010. Option 0x80
    // ignores the difference in format.
    const struct {
        TDImpPtr a, b;
        uint32_t options, result;
    } cases[] = {
        {type, Format(true, 16, 8), 0, 0},   {type, finer, 0, 0x10},          {type, finer, 0x80, 0},
        {larger, type, 0x2000, 0},           {type, larger, 0x2000, 0x80010}, {type, finer, 0x2000, 0x80010},
        {type, status, 0x2000, 0x80010},     {type, GetInt8TDR(), 0, 0x10},   {type, GetInt8TDR(), 0x2000, 0x80010},
        {type, GetComplex64TDR(), 0, 0x100}, {GetInt8TDR(), type, 0, 0x10}};
    for (const auto& c : cases) EXPECT_EQ(c.result, c.a.CmpTD(c.b, c.options)) << &c - cases;

    const TDWFixedPoint like = MakeFixedPointTD();
    // A float gives no format of its own, so 64 signed bits with 32 integer bits are taken. An
    // integer gives its own sign and width, with no fraction.
    like->CopyAttributesFrom(GetFloat64TDR(), 4);
    EXPECT_TRUE(like.IsSigned() && like.NumBits() == 64 && like.IntegerWordLength() == 32);
    like->CopyAttributesFrom(GetUInt16TDR(), 4);
    EXPECT_TRUE(!like.IsSigned() && like.NumBits() == 16 && like.IntegerWordLength() == 16);
}

TEST(TDFixedPointTest, DamagedFormatsAreNotRead) {
    StartTypes types;
    const TDWFixedPoint type = MakeFixedPointTD();
    // This integer word length has an uncommon byte pattern, so it can be found in the record.
    type->SetEncoding(true, 16, 0x123);
    std::string saved = SavedType(type);
    const size_t at = saved.find(std::string("\0\0\1\x23", 4));
    ASSERT_NE(std::string::npos, at);
    // The record must load before it is damaged; otherwise the refusal below would prove nothing.
    EXPECT_TRUE(LoadType(saved));
    saved[at] = '\x80';  // near the least 32-bit number
    EXPECT_FALSE(LoadType(saved));
}

TEST(TDFixedPointTest, NumbersBeyondDoublesAndRangesBetweenSteps) {
    // The step here is 2^1092, beyond the largest double, yet zero must stay 0 and not become NaN
    // through zero times infinity. Below, the step of 2^-1084 is smaller than any double, but the
    // whole number still rounds to 2^-1020.
    EXPECT_EQ(0, FXP(0, 8, 1100, true).ToDouble());
    EXPECT_EQ(std::ldexp(1, -1020), FXP(~uint64_t{0}, 64, -1020, false).ToDouble());
    const TDWFixedPoint type = MakeFixedPointTD();
    type->SetEncoding(true, 8, 7);
    // Steps are 0.5, so neither end of the range can be held. Saturation must stop at the last
    // step inside it: -1 for -1.3 and 2.5 for 2.6.
    type->SetRange(8, 7, FXP::FromDouble(-1.3), FXP::FromDouble(2.6), FXP::FromDouble(0.5));
    Value value(type.Canonical());
    for (const auto& [number, held] : {std::pair{-5.0, -1.0}, std::pair{5.0, 2.5}}) {
        ASSERT_EQ(0, GetFloat64TDR().CopyDataConvert(value.Type(), &number, value.Data()));
        // One fraction bit, so the stored integer is twice the number.
        EXPECT_EQ(held, value.As<int64_t>() / 2.0);
    }
    // Extended numbers have room for all 64 bits.
    type->SetEncoding(true, 64, 32);
    // The first two need 63 significant bits, more than the 53 of a double, so a detour through
    // one would change them.
    for (const int64_t word : {(int64_t{1} << 62) + 1, -(int64_t{1} << 62) - 1, INT64_MAX, INT64_MIN}) {
        long double real = 0;
        int64_t back = 0;
        ASSERT_EQ(0, type.CopyDataConvert(GetFloatExtTDR(), &word, &real));
        ASSERT_EQ(0, GetFloatExtTDR().CopyDataConvert(type, &real, &back));
        EXPECT_EQ(word, back);
    }
}

TEST(TDFixedPointTest, FormatsStayWithinWhatATargetAllows) {
    struct : IFixedPointLimits {
        int32_t MaxWordLength(int32_t, int32_t) const override { return 16; }
    } target;
    const TDWFixedPoint type = MakeFixedPointTD();
    const uint32_t number = 0x12348000;  // half way between two steps of 2^16
    EXPECT_TRUE(type->AdaptToValue(&target, GetUInt32TDR(), &number));
    EXPECT_EQ(16u, type.NumBits());
    EXPECT_EQ(32, type.IntegerWordLength());
    // With 16 of 32 integer bits a step is 65536. The tie goes to the even step, 0x1234, and the
    // range takes the rounded number.
    EXPECT_EQ(0x12340000, type.RangeMin().ToDouble());
    EXPECT_EQ(0x12340000, type.RangeMax().ToDouble());
    EXPECT_EQ(65536, type.RangeDelta().ToDouble());

    const FXP least = FXP::FromDouble(-1.3), most = FXP::FromDouble(2.6), step = FXP::FromDouble(0.5);
    // Rounding outward moves both ends to steps that enclose the range: -1.3 to -1.5 and 2.6 to 3.
    EXPECT_TRUE(type->FitRange(least, most, step, nullptr, TDFixedPointImp::kQuiet | TDFixedPointImp::kRoundOutward));
    EXPECT_EQ(-1.5, type.RangeMin().ToDouble());
    EXPECT_EQ(3, type.RangeMax().ToDouble());
    // 2.125 is no multiple of 0.5, so the step is refined to 0.125, of which it is 17.
    EXPECT_TRUE(type->FitRange(FXP::Zero(), FXP::FromDouble(2.125), step, nullptr, TDFixedPointImp::kRefineDelta));
    EXPECT_EQ(0.125, type.RangeDelta().ToDouble());
    EXPECT_TRUE(
        type->FitRange(FXP::Zero(), FXP::FromDouble(1e9), FXP::FromDouble(0.001), &target, TDFixedPointImp::kQuiet));
    // 1e9 in steps of 0.001 would take about 40 bits; the target's limit wins.
    EXPECT_EQ(16u, type.NumBits());
}

}  // namespace
