/*
 * Checks how booleans, pointers, C and Pascal strings and polymorphic VI types are saved, loaded,
 * copied and compared. Saved turns values into bytes for a given version and Load turns bytes back
 * into values, with 0 for success, so most tests pin the bytes first and then the way back.
 * DebugCapture collects the warnings that refused operations leave.
 */
#include "tdcore/TDOther.h"

#include "DebugCapture.h"
#include "Values.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDDataType.h"

using namespace std::string_literals;

namespace {

TEST(TDOtherTest, BooleansOfOldDataTake16Bits) {
    const uint8_t on = 5;
    // From this version on the byte is written as it is, 5 included. One version earlier, whatever
    // is not zero becomes the word 0x8000.
    EXPECT_EQ("\5"s, Saved(GetBooleanTDR(), &on, 1, 0x04502004));
    EXPECT_EQ("\x80\0"s, Saved(GetBooleanTDR(), &on, 1, 0x04502003));
    EXPECT_EQ(2u, FlatSize(GetBooleanTDR(), &on, 0x04502003));
    uint8_t read = 7;
    // Only the top bit of the word decides: 0x7FFF has all the others and reads as false, 0x8001
    // reads as true.
    EXPECT_EQ(0, Load(GetBooleanTDR(), "\x7F\xFF"s, &read, 1, 0x04502003));
    EXPECT_EQ(0, read);
    EXPECT_EQ(0, Load(GetBooleanTDR(), "\x80\1"s, &read, 1, 0x04502003));
    EXPECT_EQ(1, read);

    // Arrays of clusters don't pack them.
    const uint8_t clusters[] = {1, 0, 1};
    uint8_t back[3] = {};
    const TDImpPtr cluster = (MakeClusterTD() << GetBooleanTDR()).Canonical();
    // Each cluster gets a whole word for its boolean, so three values take six bytes.
    EXPECT_EQ("\x80\0\0\0\x80\0"s, Saved(cluster, clusters, 3, 0x04502003));
    EXPECT_EQ(0, Load(cluster, "\x80\0\0\0\x80\0"s, back, 3, 0x04502003));
    EXPECT_EQ(0, std::memcmp(clusters, back, 3));
}

TEST(TDOtherTest, BooleansBecomeThoseOfOldProgramsAndBack) {
    const uint8_t on = 5;
    uint16_t old = 0;
    uint8_t back = 0;
    // With 1 as third argument the copy writes 16 bits, so the destination must have room for two
    // bytes.
    EXPECT_EQ(0, GetBooleanTDR().CopyData(&on, &old, 1));
    EXPECT_EQ(0x8000, old);
    EXPECT_EQ(0, MakeBooleanU16TD().CopyData(&old, &back));
    EXPECT_EQ(1, back);

    TDImpPtr type = MakeArrayTDWithDims(1, MakeBooleanTD("flag"));
    // The array already has the new style, so there is nothing to change and the answer is false.
    EXPECT_FALSE(ConvertBooleanStyleInPlace(type, false));
    EXPECT_TRUE(ConvertBooleanStyleInPlace(type, true));
    EXPECT_TRUE(GetEltTDRFromContainer(type).IsBooleanU16());
    // The name survives the change; its first byte is the length of "flag".
    EXPECT_EQ(4, GetEltTDRFromContainer(type).GetName()[0]);
    DebugCapture capture;
    TDImpPtr shared = GetBooleanTDR();
    EXPECT_FALSE(ConvertBooleanStyleInPlace(shared, true));
    EXPECT_TRUE(capture.Has(kDWarn, "What are you doing?  This TDImpPtr is readonly!"));
}

TEST(TDOtherTest, OtherTypesAreNoBooleans) {
    const uint8_t on = 1;
    int32_t number = 7;
    DebugCapture capture;
    // The destination's type comes first, the source is the type that is called. A refused
    // conversion leaves the destination as it was.
    EXPECT_EQ(1, GetBooleanTDR().CopyDataConvert(GetInt32TDR(), &on, &number));
    EXPECT_EQ(7, number);
    EXPECT_TRUE(capture.Has(kDWarn, "CopyDataConvert tcDst=0x0003, tcSrc=0x0021"));
}

TEST(TDOtherTest, AddressesNeverLeaveTheProcess) {
    const TDImpPtr cString(new TDCStrImp), shortString(new TDPStrImp);
    const struct {
        TDImpPtr type;
        uint32_t version;
        size_t bytes;  // for two values
    } cases[] = {{MakePtrTD(), kRunningVersion, 0}, {MakePtrTD(), 0x08502000, 8}, {GetPtrToTDR(), kRunningVersion, 16},
                 {cString, kRunningVersion, 16},    {shortString, 0x08502000, 16}};
    for (const auto& c : cases) {
        // Real addresses go in, so zeros in the output show that they were not written. On the way
        // back the bytes are all x, and still the pointers become null.
        const void* values[] = {&c, &c};
        EXPECT_EQ(std::string(c.bytes, '\0'), Saved(c.type, values, 2, c.version)) << c.type.TypeCode();
        EXPECT_EQ(0, Load(c.type, std::string(c.bytes, 'x'), values, 2, c.version)) << c.type.TypeCode();
        EXPECT_TRUE(!values[0] && !values[1]) << c.type.TypeCode();
    }
}

TEST(TDOtherTest, PolymorphicVIsAreToldApartByTheirTime) {
    StartTypes types;
    const TDImpPtr seven = MakePolyVITD(7), nine = MakePolyVITD(9);
    EXPECT_EQ(1u, seven.CmpTD(nine));
    EXPECT_EQ(-1, seven.Compare(nine));
    EXPECT_TRUE(LoadType(SavedType(nine)).IsSame(nine));
    DebugCapture capture;
    int32_t nothing;
    // There are no values of this type to load, and the variable stays unset.
    EXPECT_EQ(1, Load(seven, "", &nothing));
}

}  // namespace
