// The bytes of every kind of value in saved data, files and protocols, which never change.
#include "Texts.h"
#include "Values.h"
#include "data/StartWaveforms.h"
#include "tdcore/GCollection.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/QxVariant.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDCollection.h"
#include "tdcore/TDFixedPoint.h"
#include "tdcore/TDMeasureData.h"
#include "tdcore/TDNumeric.h"
#include "tdcore/TDOther.h"
#include "tdcore/TDSubString.h"

using namespace std::string_literals;

namespace {

// Cases with this version pin the current form, and those with a hexadecimal number pin what is
// written for an earlier version.
constexpr uint32_t kNow = kRunningVersion;

class FlattenedDataTest : public testing::Test {
protected:
    StartTypes m_types;
    StartWaveforms m_waveforms;
};

// Writes one byte straight into the value, so it suits only a type whose data is a single byte.
void SetTrue(QXDataPtr value) { *static_cast<uint8_t*>(value.data) = 1; }
void SetAbc(QXDataPtr value) { EXPECT_EQ(0, value.SetString("abc")); }
void SetFive(QXDataPtr value) { value.SetDouble(5); }
void SetOneAndAHalf(QXDataPtr value) { value.SetDouble(1.5); }
void SetOneTwo(QXDataPtr value) {
    const int32_t numbers[] = {1, 2};
    EXPECT_EQ(0, value.SetNumericArray(kTCInt32, numbers, 2));
}
void SetFlags(QXDataPtr value) {  // two rows of three
    EXPECT_EQ(0, value.SetArraySize2D(2, 3));
    // Elements are numbered along the rows, so 0, 2 and 4 make the rows 1 0 1 and 0 1 0. The
    // packed form gives each row 16 bits, filled from the top, hence A0 00 and 40 00.
    for (const int32_t i : {0, 2, 4}) SetTrue(value.Element(i));
}
void SetPair(QXDataPtr value) {
    SetFive(value.Element(0));
    SetFive(value.Element(1));
}
void LeaveDefault(QXDataPtr) {}

// Gives a 16-bit fixed-point type with 8 bits before the point, so 1.5 is kept as 1.5 * 256 = 384,
// the 01 80 at the end of the eight bytes expected below.
TDImpPtr Fixed(bool withOverflow) {
    const TDWFixedPoint type = MakeFixedPointTD();
    type->SetEncoding(true, 16, 8);
    // The flag joins those already set. The status then takes one more byte after the eight of the
    // number, and is dropped for version 0x08400000.
    if (withOverflow) type->SetEncodingFlags(type->EncodingFlags() | TDFixedPointImp::kIncludeOverflow);
    return type.Canonical();
}

// Saves each value, compares bytes and size, then loads the bytes into a second value and saves
// that one again. The second save shows that reading lost nothing, without a comparison for every
// kind of value.
TEST_F(FlattenedDataTest, EveryKindHasItsBytes) {
    const TDImpPtr units = MakeNumericTDWithCode(GetFloat64TDR(), kTCUnitFloat64);
    const struct {
        const char* what;
        TDImpPtr type;
        void (*set)(QXDataPtr value);
        uint32_t version;
        // Numbers stand with the high byte first. The s suffix keeps the zero bytes inside a
        // literal, which would otherwise end at the first of them.
        std::string bytes;
    } cases[] = {
        {"I8", GetInt8TDR(), SetFive, kNow, "\5"s},
        {"U16", GetUInt16TDR(), SetFive, kNow, "\0\5"s},
        {"I32", GetInt32TDR(), SetFive, kNow, "\0\0\0\5"s},
        {"U64", GetUInt64TDR(), SetFive, kNow, "\0\0\0\0\0\0\0\5"s},
        {"SGL", GetFloat32TDR(), SetOneAndAHalf, kNow, "\x3F\xC0\0\0"s},
        {"DBL", GetFloat64TDR(), SetOneAndAHalf, kNow, "\x3F\xF8\0\0\0\0\0\0"s},
        {"EXT", GetFloatExtTDR(), SetOneAndAHalf, kNow, "\x3F\xFF\x80\0\0\0\0\0\0\0\0\0\0\0\0\0"s},
        {"CSG", GetComplex64TDR(), SetOneAndAHalf, kNow, "\x3F\xC0\0\0\0\0\0\0"s},
        {"Boolean", GetBooleanTDR(), SetTrue, kNow, "\1"s},
        {"old Boolean", GetBooleanTDR(), SetTrue, 0x04502003, "\x80\0"s},
        {"fixed point", Fixed(false), SetOneAndAHalf, kNow, "\0\0\0\0\0\0\1\x80"s},
        {"fixed point as a double", Fixed(false), SetOneAndAHalf, 0x08208002, "\x3F\xF8\0\0\0\0\0\0"s},
        {"with overflow status", Fixed(true), SetOneAndAHalf, kNow, "\0\0\0\0\0\0\1\x80\0"s},
        {"without it", Fixed(true), SetOneAndAHalf, 0x08400000, "\0\0\0\0\0\0\1\x80"s},
        {"string", GetStringTDR(), SetAbc, kNow, "\0\0\0\3abc"s},
        {"null string", GetStringTDR(), LeaveDefault, kNow, "\0\0\0\0"s},
        {"array", MakeArrayTD(1, GetInt16TDR()), SetOneTwo, kNow, "\0\0\0\2\0\1\0\2"s},
        {"null array", MakeArrayTD(2, GetInt16TDR()), LeaveDefault, kNow, "\0\0\0\0\0\0\0\0"s},
        {"packed Booleans", MakeArrayTD(2, GetBooleanTDR()), SetFlags, 0x04502003, "\0\0\0\2\0\0\0\3\xA0\0\x40\0"s},
        {"cluster", (MakeClusterTD() << GetUInt8TDR() << GetInt32TDR()).Canonical(), SetPair, kNow, "\5\0\0\0\5"s},
        {"time stamp", GetTimestampTDR(), SetOneAndAHalf, kNow, "\0\0\0\0\0\0\0\1\x80\0\0\0\0\0\0\0"s},
        {"variant", GetVariantTDR(), LeaveDefault, kNow, "\x22\x30\x80\0\0\0\0\1\0\4\0\0\0\1\0\0\0\0\0\0"s},
        {"variant without contents", GetVariantTDR(), LeaveDefault, 0x06002054, std::string(16, '\0')},
        {"null set", MakeSetTD(GetInt32TDR()), LeaveDefault, kNow, "\0\0\0\0"s},
        {"null map", MakeMapTD(GetInt32TDR(), GetInt32TDR()), LeaveDefault, kNow, "\0\0\0\0"s},
        {"address", MakePtrTD().Canonical(), LeaveDefault, kNow, ""s},
        {"old address", MakePtrTD().Canonical(), LeaveDefault, 0x08600000, "\0\0\0\0"s},
        {"path", GetPathTDR(), LeaveDefault, kNow, "PTH0\0\0\0\4\0\0\0\0"s},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        Value value(c.type), read(c.type);
        c.set({c.type, value.Data()});
        EXPECT_EQ(c.bytes, Saved(c.type, value.Data(), 1, c.version));
        EXPECT_EQ(c.bytes.size(), FlatSize(c.type, value.Data(), c.version));
        // Fixed-point types are not loaded for the older versions, where 1.5 may stand as a plain
        // double, 3F F8 and zeros.
        if (c.type.IsFixedPoint() && c.version != kNow) continue;  // whose types are saved as others, too
        EXPECT_EQ(0, Load(c.type, c.bytes, read.Data(), 1, c.version));
        EXPECT_EQ(c.bytes, Saved(c.type, read.Data(), 1, c.version));
    }
}

// A plain 4 is an upper bound, and abcdef is cut to abcd without an error. With INT32_MIN added
// the length is fixed, and ab is filled up with two zero bytes.
TEST_F(FlattenedDataTest, StringsKeepToTheirBounds) {
    const struct {
        TDImpPtr type;
        std::string bytes, expected;
    } cases[] = {
        {MakeStringTD(nullptr, 4), "\0\0\0\6abcdef"s, "abcd"},
        {MakeStringTD(nullptr, INT32_MIN | 4), "\0\0\0\2ab"s, "ab\0\0"s},
    };
    for (const auto& c : cases) {
        Value value(c.type);
        EXPECT_EQ(0, Load(c.type, c.bytes, value.Data()));
        EXPECT_EQ(c.expected, StrOf(value.As<LStrHandle>()));
    }
    Value text(GetStringTDR());
    // The length claims 0x00300000 = 3145728 bytes where three follow, and the next one claims
    // 0x00100000 = 1048576. Both fail, but with different errors.
    EXPECT_EQ(116, Load(text.Type(), "\0\x30\0\0abc"s, text.Data()));
    EXPECT_EQ(74, Load(text.Type(), "\0\x10\0\0abc"s, text.Data()));
}

}  // namespace
