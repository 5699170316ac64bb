/*
 * Saves, loads, converts and compares numbers, enums, complex and fixed-point values, and asks
 * types about their range and representation. Expected bytes are written out by hand, so the
 * stream's byte order is tested independently of the loading code. The enum tests build their item
 * lists with Items, and most single conversions go through Converted, which wraps a value in its
 * type, converts it and reads the result back.
 */
#include "tdcore/TDNumeric.h"

#include <cmath>
#include <limits>

#include "FixedPoint/FXP.h"
#include "Values.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDFixedPoint.h"

using namespace std::string_literals;

namespace {

// An item's value is its position in the list, so "red" in {"red", "green", "blue"} is 0. An empty
// list makes an enum without items.
TDEnumImpPtr Items(const std::vector<const char*>& names) {
    TDWEnum items{TDEnumImpPtr(new TDEnumImp)};
    for (const char* name : names) items << name;
    return items.Get();
}

// From and To must be the C++ types that match the two descriptors, because the result is read as
// raw data. A failed conversion is reported but still returns what the result holds, as ASSERT_EQ
// cannot be used in a function that returns a value.
template <class To, class From>
To Converted(const TDImpPtr& from, From value, const TDImpPtr& to) {
    Value source(from, value), result(to);
    EXPECT_EQ(0, from.CopyDataConvert(to, source.Data(), result.Data()));
    return result.As<To>();
}

TEST(TDNumericTest, ValuesAreSavedInTheStreamsOrder) {
    const int32_t numbers[] = {1, -2};
    EXPECT_EQ("\0\0\0\1\xFF\xFF\xFF\xFE"s, Saved(GetInt32TDR(), numbers, 2));
    // The two doubles are one complex value, real part first. They differ in the sign bit alone,
    // which turns 3F into BF.
    const double half[] = {0.5, -0.5};
    EXPECT_EQ("\x3F\xE0\0\0\0\0\0\0\xBF\xE0\0\0\0\0\0\0"s, Saved(GetComplex128TDR(), half));

    uint8_t extended[10], back[10] = {};
    // One third fills every bit of the mantissa, so a detour through a double would lose some and
    // show in the comparison.
    const long double third = 1 / 3.0L;
    // The value has ten bytes in memory; the rest of a long double is padding and must not be
    // compared. The stream uses 16.
    std::memcpy(extended, &third, 10);
    const std::string saved = Saved(GetFloatExtTDR(), extended);
    EXPECT_EQ(16u, saved.size());
    EXPECT_EQ(0, Load(GetFloatExtTDR(), saved, back));
    EXPECT_EQ(0, std::memcmp(extended, back, 10));

    int32_t read[2] = {7, 7};
    // Five bytes are too few for two numbers. The first could have been read, yet it must be 0
    // afterwards, neither 1 nor the old 7.
    EXPECT_NE(0, Load(GetInt32TDR(), "\0\0\0\1\0"s, read, 2));
    EXPECT_EQ(0, read[0]);
    // 2^62 numbers of 4 bytes make 2^64, which wraps to 0 in 64 bits, so a length check on the
    // bare product would pass.
    EXPECT_NE(0, Load(GetInt32TDR(), "\0\0\0\1"s, read, size_t{1} << 62));
}

TEST(TDNumericTest, EnumValuesStayWithinTheirItems) {
    const TDImpPtr colors = MakeEnumTD(kTCUInt16, Items({"red", "green", "blue"})).Canonical();
    const TDImpPtr sorted = MakeEnumTD(kTCUInt8, Items({"blue", "green", "red", "white"})).Canonical();
    uint16_t value = 0;
    EXPECT_EQ(0, Load(colors, "\0\x09"s, &value));
    EXPECT_EQ(2, value);
    EXPECT_EQ(0, (Converted<uint8_t>(colors, uint16_t{2}, sorted)));  // by name
    // The limit must be applied before the value is narrowed: the low 16 bits of 65536 are 0, and
    // 40000 would be negative as an int16.
    for (const int32_t beyond : {77, 40000, 65536}) EXPECT_EQ(2, (Converted<uint16_t>(GetInt32TDR(), beyond, colors)));
    const TDWFixedPoint number = MakeFixedPointTD();
    number->SetEncoding(false, 8, 8);
    EXPECT_EQ(2, (Converted<uint16_t>(number.Canonical(), uint64_t{9}, colors)));
    EXPECT_EQ(0, (Converted<uint16_t>(GetInt32TDR(), -1, colors)));
    // Without items there is no last one to stop at, and the value becomes 0.
    EXPECT_EQ(0, (Converted<uint16_t>(GetInt32TDR(), 3, MakeEnumTD(kTCUInt16, Items({})))));
}

TEST(TDNumericTest, ConversionsSaturateAndRoundToEven) {
    EXPECT_EQ(2, (Converted<int32_t>(GetFloat64TDR(), 2.5, GetInt32TDR())));
    EXPECT_EQ(4, (Converted<int32_t>(GetFloat64TDR(), 3.5, GetInt32TDR())));
    EXPECT_EQ(INT32_MAX, (Converted<int32_t>(GetFloat64TDR(), 1e99, GetInt32TDR())));
    // 16777217 is 2^24 + 1, the first whole number that a float cannot hold; it lies halfway and
    // goes to the even neighbour.
    EXPECT_EQ(16777216.0f, (Converted<float>(GetInt64TDR(), int64_t{16777217}, GetFloat32TDR())));
    const TDImpPtr kinds[] = {GetInt8TDR(), GetUInt8TDR(), GetInt64TDR(), GetUInt64TDR(), GetFloat32TDR(),
                              GetFloat64TDR(), GetFloatExtTDR(), GetComplex64TDR(), GetComplexExtTDR()};
    for (const TDImpPtr& from : kinds)  // a small number survives every pair
        for (const TDImpPtr& to : kinds) {
            Value source(from), middle(to);
            // 100 fits int8, the narrowest kind here, so no pair may saturate or round it.
            const int32_t number = 100;
            ASSERT_EQ(0, GetInt32TDR().CopyDataConvert(from, &number, source.Data()));
            ASSERT_EQ(0, from.CopyDataConvert(to, source.Data(), middle.Data()));
            int32_t result = 0;
            ASSERT_EQ(0, to.CopyDataConvert(GetInt32TDR(), middle.Data(), &result));
            EXPECT_EQ(100, result) << from.TypeCode() << " " << to.TypeCode();
        }
}

TEST(TDNumericTest, ComparesTypesAndTellsLosses) {
    constexpr uint32_t kSignDiffers = 1, kConverts = 0x10, kItemsDiffer = 0x80, kLoses = 0x80000, kTellLosses = 0x2000;
    const TDImpPtr few = MakeEnumTD(kTCUInt16, Items({"a", "b"})), other = MakeEnumTD(kTCUInt16, Items({"a", "c"})),
                   many = MakeEnumTD(kTCUInt16, Items({"a", "b", "c"}));
    // Int32 fits the 53 bits of a double and int64 does not, hence the loss. Option 0x100 lets an
    // enum count as its plain number, but just when the number is the receiving side.
    const struct {
        TDImpPtr a, b;
        uint32_t options, result;
    } cases[] = {
        {GetInt32TDR(), GetInt32TDR(), 0, 0},
        {GetInt32TDR(), GetUInt32TDR(), 0, kSignDiffers},
        {GetFloat64TDR(), GetInt32TDR(), kTellLosses, kConverts},  // b's values to a
        {GetInt32TDR(), GetFloat64TDR(), kTellLosses, kConverts | kLoses},
        {GetFloat64TDR(), GetInt64TDR(), kTellLosses, kConverts | kLoses},
        {GetFloat32TDR(), GetFloat64TDR(), kTellLosses, kConverts | kLoses},
        {GetInt32TDR(), GetStringTDR(), 0, kTDDifferent},
        {few, other, 0, kItemsDiffer},
        {few, many, 0, kConverts},
        {few, GetUInt16TDR(), 0, kConverts},
        {few, GetUInt16TDR(), 0x100, kConverts},
        {GetUInt16TDR(), few, 0, kConverts},
        {GetUInt16TDR(), few, 0x100, 0},
    };
    for (const auto& c : cases)
        EXPECT_EQ(c.result, c.a.CmpTD(c.b, c.options)) << c.a.TypeCode() << " " << c.b.TypeCode() << " " << c.options;
    EXPECT_TRUE(GetFloat64TDR()->IsCoercibleTo(*GetFloatExtTDR()));
}

TEST(TDNumericTest, KnowsItsRange) {
    EXPECT_TRUE(GetUInt8TDR()->IsInteger());
    EXPECT_EQ(255, GetUInt8TDR().RangeMax().ToDouble());
    EXPECT_EQ(-128, GetInt8TDR().RangeMin().ToDouble());
    EXPECT_EQ(63, GetInt64TDR().MsbExponent());
    double least = 0, most = 0;
    GetUInt64TDR().GetRange(&least, &most);
    EXPECT_EQ(0, least);
    // The largest uint64 is 2^64 - 1, which a double cannot hold, so the limit is rounded up to
    // 2^64.
    EXPECT_EQ(std::ldexp(1, 64), most);
    const double nan = std::nan(""), one = 1;
    // NaN is ordered above numbers and equal to itself. Plain floating-point comparison would give
    // no order at all.
    EXPECT_GT(GetFloat64TDR().CompareValues(&nan, &one), 0);
    EXPECT_EQ(0, GetFloat64TDR().CompareValues(&nan, &nan));
}

TEST(TDNumericTest, MakesTypesOfOtherRepresentations) {
    const TDUnitsImpPtr units(new TDUnitsImp);
    const TDImpPtr length = MakeNumericTD(kTCFloat32, "length");
    // Setting units changes the type's own code, from the plain float to the one with units.
    length.SetUnits(units);
    EXPECT_EQ(kTCUnitFloat32, length.TypeCode());
    const struct {
        uint16_t code, result;
    } cases[] = {
        {kTCUnitFloat64, kTCUnitFloat64}, {kTCFloat64, kTCFloat64}, {kTCInt32, kTCInt32}, {kTCString, kTCNull}};
    for (const auto& c : cases) {
        const TDImpPtr type = NumericTDWithCode(length, c.code);
        EXPECT_EQ(c.result, type.TypeCode());
        // The first byte of a name is its length: 6 for "length", which the new type must keep,
        // and 0 for the null type made from a string code.
        EXPECT_EQ(type ? 6 : 0, type.GetName()[0]);
    }
    EXPECT_EQ(1, NumericRepresentation(NumericTDWithCode(length, kTCUnitFloat64)));
    EXPECT_EQ(12, NumericRepresentation(GetInt64TDR()));
    EXPECT_EQ(14, NumericRepresentation(GetFixedPointTDR()));
    EXPECT_EQ(-1, NumericRepresentation(GetStringTDR()));
    uint8_t item = 0;
    WriteNumericRepresentation(GetInt64TDR(), GetUInt8TDR(), &item);
    EXPECT_EQ(12, item);
}

}  // namespace
