/*
 * Checks how two values of the same type are compared. CompareDataTDR is given the type and the
 * addresses of both values, and its sign tells their order; with a last argument of 1 only
 * equality counts. The tests go from texts and numbers to arrays, to the unused bytes inside
 * elements, and to comparison functions that others register for a type code. Such a registration
 * belongs to the process and is not undone here.
 */
#include "tdcore/TDUtilityCompare.h"

#include "DebugCapture.h"
#include "Texts.h"
#include "Values.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDFixedPoint.h"
#include "tdcore/TDFunction.h"
#include "tdcore/TDNumeric.h"

namespace {

TEST(CompareDataTest, OrdersTextsAndNumbers) {
    LongText a("Abc"), b("Abd");
    const LStrHandle first = a.Get(), second = b.Get(), null = nullptr;
    EXPECT_LT(CompareDataTDR(GetStringTDR(), &first, &second, 0, 0), 0);
    // A null handle is a valid text and comes before "Abd".
    EXPECT_GT(CompareDataTDR(GetStringTDR(), &second, &null, 0, 0), 0);
    const int32_t minus = -1, one = 1;
    // The sign has to be respected: as unsigned numbers, -1 would be the larger one.
    EXPECT_LT(CompareDataTDR(GetInt32TDR(), &minus, &one, 0, 0), 0);
    EXPECT_NE(0, CompareData(GetInt32TDR(), 0, &minus, &one, 0, 0, 1));
}

// Bytes between elements are no part of a value, also not when equality is all that counts.
TEST(CompareDataTest, GapsDoNotCount) {
    const TDImpPtr cluster = (MakeClusterTD() << GetInt8TDR() << GetInt32TDR()).Canonical();
    const TDWFixedPoint number = MakeFixedPointTD();
    // Room for the overflow mark is added to the number, which leaves unused bytes behind the
    // mark.
    number->SetEncodingFlags(number->EncodingFlags() | TDFixedPointImp::kIncludeOverflow);
    for (const TDImpPtr& element : {cluster, number.Canonical()}) {
        const TDImpPtr array = MakeArrayTD(1, element);
        UHandle values[2] = {};
        // An array starts with its count in four bytes. The test writes the 2 itself after making
        // room for two elements.
        for (UHandle& value : values) {
            ASSERT_EQ(0, SetArraySizeFromTDPtr(array, &value, 2, true));
            *reinterpret_cast<int32_t*>(*value) = 2;
        }
        // The first unused byte of an element. In the cluster the int8 is byte 0 and the int32
        // starts at 4, so byte 1 is in the gap; in the fixed point number byte 9 lies behind the
        // value and its overflow mark.
        const size_t gap = element.IsCluster() ? 1 : 9;
        // Changes the second element, not the first, so that the comparison must also step over
        // the gap between elements correctly.
        ArrayElts(array, values[1])[element.DataSize() + gap] = 1;
        EXPECT_EQ(0, CompareDataTDR(array, &values[0], &values[1], 0, 1)) << element.TypeCode();
        EXPECT_EQ(0, CompareDataTDR(element, ArrayElts(array, values[0]) + element.DataSize(),
                                    ArrayElts(array, values[1]) + element.DataSize(), 0, 1));
        // Byte 0 belongs to the value in both types. The difference must now be found, or the
        // checks above would pass for a comparison that sees nothing.
        ArrayElts(array, values[1])[element.DataSize()] = 1;
        EXPECT_NE(0, CompareDataTDR(array, &values[0], &values[1], 0, 1)) << element.TypeCode();
        for (const UHandle value : values) DSDisposeHandle(value);
    }
}

TEST(CompareDataTest, ArraysComeByTheirCountFirst) {
    // No array equals an array with a count of 0. Two nines come before three ones because the
    // counts decide first; the elements matter only for equal counts, as in 1, 3 against 1, 2.
    const struct {
        std::vector<int32_t> a, b;  // a count and the elements; nothing for no array
        int32_t order;
    } cases[] = {
        {{}, {0}, 0}, {{}, {1, -5}, -1}, {{2, 9, 9}, {3, 1, 1, 1}, -1}, {{2, 1, 3}, {2, 1, 2}, 1}, {{1, 4}, {1, 4}, 0}};
    for (const auto& c : cases) {
        UHandle values[2] = {};
        for (int i = 0; i < 2; i++) {
            const std::vector<int32_t>& words = i ? c.b : c.a;
            if (!words.empty()) values[i] = DSNewHandle(words.size() * 4);
            if (!words.empty()) std::memcpy(*values[i], words.data(), words.size() * 4);
        }
        EXPECT_EQ(c.order, CompareDataTDR(GetInt32ArrayTDR(), &values[0], &values[1], 0, 0)) << &c - cases;
        // Exchanging the sides must exactly reverse the answer, so the results here are -1, 0 and
        // 1 and not just some number with the right sign.
        EXPECT_EQ(-c.order, CompareDataTDR(GetInt32ArrayTDR(), &values[1], &values[0], 0, 0)) << &c - cases;
        for (const UHandle value : values) DSDisposeHandle(value);
    }
}

TEST(CompareDataTest, AnotherComponentMayCompareATypesValues) {
    // Static, because the registered function captures nothing and still has to read it. It ends
    // as false, so the function that stays registered declines later comparisons.
    static bool accepts;
    DebugCapture capture;
    EXPECT_EQ(1, RegisterCompareProc(kTCUInt16, nullptr, nullptr));
    EXPECT_TRUE(capture.Has(kDWarn, "Tried to register a NULL comparison proc for type code 0x0006"));
    accepts = true;
    EXPECT_EQ(0, RegisterCompareProc(
                     kTCUInt16, [](const TDImpPtr&) { return accepts; },
                     [](const TDImpPtr&, uint8_t, const void*, const void*, int32_t, int32_t, int32_t) { return 77; }));
    // The function was registered for the plain number but is asked for the enum too, since its
    // values are stored as the same kind of number.
    const TDImpPtr items = MakeEnumTD(kTCEnumUInt16, TDEnumImpPtr(new TDEnumImp));
    const uint16_t a = 1, b = 2;
    EXPECT_EQ(77, CompareDataTDR(items, &a, &b, 0, 0));
    accepts = false;
    // When the registered function declines, the ordinary comparison takes over and puts 1 before
    // 2.
    EXPECT_EQ(-1, CompareDataTDR(GetUInt16TDR(), &a, &b, 0, 0));

    // Values of a function type can't be compared. They count as equal, and a warning tells of it.
    EXPECT_EQ(0, CompareDataTDR(GetEmptyFunctionTDR(), &a, &b, 0, 0));
    EXPECT_TRUE(capture.Has(kDWarn, "CompareData: tc=0x000000f0?"));
}

}  // namespace
