#include "qxrt/PackedBits.h"

#include <cstring>
#include <random>

#include "ConfigFixture.h"
#include "DebugCapture.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/QxVariant.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDFixedPoint.h"
#include "tdcore/Values.h"

namespace {

TDImpPtr Fixed(int32_t bits, bool isSigned, bool hasOverflow) {
    const TDWFixedPoint type = MakeFixedPointTD();
    type->SetEncoding(isSigned, bits, bits);
    type->SetEncodingFlags(static_cast<uint16_t>(hasOverflow
                                                     ? type->EncodingFlags() | TDFixedPointImp::kIncludeOverflow
                                                     : type->EncodingFlags() & ~TDFixedPointImp::kIncludeOverflow));
    return type.Canonical();
}
template <class... Elements>
TDImpPtr Cluster(const Elements&... elements) {
    TDWMultiContainer cluster = MakeClusterTD();
    (cluster << ... << elements);
    return cluster.Canonical();
}
TDImpPtr FixedArray(const TDImpPtr& element, int32_t size) {
    const TDImpPtr type = MakeArrayTDWithDims(1, element);
    EXPECT_EQ(0, type.SetDimSize(0, TDArrayBaseImp::Fixed(size)));
    return type.Canonical();
}

class BitwiseOpsTest : public ConfigTest {
protected:
    using Words = std::vector<uint32_t>;
    ~BitwiseOpsTest() override { DSDisposeHandleVar(&words); }

    static Words Content(UHandle handle) {
        const auto* const numbers = reinterpret_cast<const int32_t*>(*handle);
        return Words(numbers + 1, numbers + 1 + *numbers);
    }
    // Packs the value, and reads it back.
    Words Pack(const QXDataPtr& value) {
        QxVariant* variant = nullptr;
        EXPECT_EQ(0, QxVariantSetContents(&variant, value.data, &value.type));
        EXPECT_EQ(0, BitwiseFlattenTDR(0, &variant, &words));
        QxVariant* back = nullptr;
        EXPECT_EQ(0, BitwiseUnflattenTDR(0, &words, &variant, &back));
        EXPECT_EQ(0, QxVariantCompare(variant, back));
        delete variant;
        delete back;
        return Content(words);
    }
    StartTypes types;
    UHandle words = nullptr;
};

TEST_F(BitwiseOpsTest, ValuesHaveNoGaps) {
    QXLocalValue nine(Cluster(GetBooleanTDR(), GetUInt8TDR()));
    nine.Element(0).SetInt32(1);
    *static_cast<uint8_t*>(nine.data) = 1;
    nine.Element(1).SetInt32(129);
    EXPECT_EQ(Words{385}, Pack(nine));

    QXLocalValue halves(Cluster(GetUInt16TDR(), GetUInt16TDR()));
    halves.Element(0).SetInt32(3);
    halves.Element(1).SetInt32(5);
    EXPECT_EQ(Words{3 * 65536 + 5}, Pack(halves));

    QXLocalValue wide(Cluster(GetBooleanTDR(), GetUInt64TDR(), GetInt8TDR()));  // over three words
    *static_cast<uint8_t*>(wide.data) = 1;
    *static_cast<uint64_t*>(wide.Element(1).data) = 0x8000000000000003;
    wide.Element(2).SetInt32(-1);
    EXPECT_EQ((Words{0xC0000000, 1, 0xFF800000}), Pack(wide));

    QXLocalValue fixed(Fixed(12, false, true));
    *static_cast<uint64_t*>(fixed.data) = 0xABC;
    SetFixedPointOverflow(fixed.type, fixed.data, true);
    EXPECT_EQ(Words{0x1ABC}, Pack(fixed));

    QXLocalValue negative(FixedArray(Fixed(5, true, false), 3));
    ASSERT_EQ(0, negative.InitDefault());
    *static_cast<int64_t*>(negative.Element(1).data) = -2;
    EXPECT_EQ(Words{0x1E << 5}, Pack(negative));
}

TEST_F(BitwiseOpsTest, ArraysGoLikeTheirElements) {
    const TDImpPtr element =
        Cluster(GetBooleanTDR(), GetUInt8TDR(), Fixed(37, true, true), Cluster(GetInt16TDR(), GetFloat64TDR()));
    const TDImpPtr array = FixedArray(element, 3), behindABit = Cluster(GetBooleanTDR(), array);
    QXLocalValue value(behindABit), one(Cluster(GetBooleanTDR(), element, element, element));
    ASSERT_EQ(0, value.InitDefault());
    std::mt19937 random(1);
    for (int32_t i = 0; i < 3; i++) {
        const QXDataPtr in = value.Element(1).Element(i), alone = one.Element(i + 1);
        *static_cast<uint8_t*>(in.data) = 1;
        in.Element(1).SetInt32(static_cast<int32_t>(random() % 256));
        *static_cast<int64_t*>(in.Element(2).data) = -static_cast<int64_t>(random());
        SetFixedPointOverflow(in.Element(2).type, in.Element(2).data, i == 1);
        in.Element(3).Element(0).SetInt32(static_cast<int32_t>(random() % 30000));
        *static_cast<double*>(in.Element(3).Element(1).data) = 1.0 / random();
        std::memcpy(alone.data, in.data, element.DataSize());
    }
    EXPECT_EQ(Pack(one), Pack(value));
}

TEST_F(BitwiseOpsTest, OnlyTheEngineKnowsSomeTypes) {
    QXLocalValue mixed(Cluster(GetStringTDR(), MakeArrayTD(1, GetInt32TDR()), GetInt8TDR()));
    EXPECT_EQ(0, mixed.Element(0).SetString("text"));
    mixed.Element(2).SetInt32(7);
    QxVariant* variant = nullptr;
    EXPECT_EQ(0, QxVariantSetContents(&variant, mixed.data, &mixed.type));
    EXPECT_EQ(0, BitwiseFlattenTDR(0, &variant, &words));
    EXPECT_EQ(Words{7}, Content(words));

    const long double number = -1.5L;
    EXPECT_EQ(0, QxVariantSetContents(&variant, &number, &GetFloatExtTDR()));
    EXPECT_EQ(0, BitwiseFlattenTDR(0, &variant, &words));
    EXPECT_EQ((Words{0xBFFF8000, 0, 0, 0}), Content(words)) << "without the leading 1";
    const DebugCapture messages;
    QxVariant* back = nullptr;
    EXPECT_EQ(1, BitwiseUnflattenTDR(0, &words, &variant, &back));
    EXPECT_TRUE(messages.Has(kDWarnInternal, "Invalid Type for BitwiseOps::UnflattenData"));
    EXPECT_EQ(nullptr, back);

    const uint64_t longNumber[2] = {};
    const TDImpPtr tooLong = Fixed(1000, false, false);
    EXPECT_EQ(0, QxVariantSetContents(&variant, longNumber, &tooLong));
    EXPECT_EQ(1, BitwiseFlattenTDR(0, &variant, &words));
    delete variant;
}

TEST_F(BitwiseOpsTest, MemoryOfCallersIsNeverOverrun) {
    QxVariant* type = nullptr;
    const TDImpPtr array = FixedArray(GetUInt32TDR(), 4);
    EXPECT_EQ(0, QxVariantSetContents(&type, nullptr, &array));
    // Room for the elements, but not for their number.
    UHandle elements = DSNewHClr(16);
    EXPECT_EQ(0, BitwiseFlattenTDR(0, &type, &words));
    EXPECT_EQ(1, BitwiseUnflattenRTTDR(0, &words, &type, &elements));
    EXPECT_EQ(0, DSSetHSzClr(elements, 20));
    *reinterpret_cast<int32_t*>(*elements) = 4;
    EXPECT_EQ(0, BitwiseUnflattenRTTDR(0, &words, &type, &elements));

    // A handle of the caller's is filled as it is.
    EXPECT_EQ(0, DSSetHandleSize(words, 12));
    const auto* const block = *words;
    EXPECT_EQ(1, BitwiseFlattenRTTDR(0, &type, &elements, &words));
    EXPECT_EQ(block, *words);
    EXPECT_EQ(2, *reinterpret_cast<int32_t*>(*words));
    *reinterpret_cast<int32_t*>(*words) = 100;  // more than there are
    EXPECT_EQ(1, BitwiseUnflattenRTTDR(0, &words, &type, &elements));
    EXPECT_EQ(1, BitwiseUnflattenRTTDR(0, nullptr, &type, &elements));
    DSDisposeHandle(elements);
    delete type;
}

TEST_F(BitwiseOpsTest, SignsAreExtended) {
    uint32_t word = 0xFFF;
    int64_t number = 0;
    U32UnflattenToSignedFXP(&word, 12, &number);
    EXPECT_EQ(-1, number);
    EXPECT_EQ(0xFFFFFFFF, word);
    word = 0x7FF;
    U32UnflattenToSignedFXP(&word, 12, &number);
    EXPECT_EQ(0x7FF, number);
}

}  // namespace
