/*
 * Checks how QXDataPtr reaches, converts and changes values through a type and a pointer, and how
 * slices view the elements of an array in place. The first two tests work on QXLocalArray and
 * QXLocalValue, the others on a QXDataPtr set up by hand. The slice test lets MakeSliceFromHandle
 * fill one local record and then narrows that same view step by step, so its checks depend on
 * their order.
 */
#include "tdcore/QXDataPtr.h"

#include "Texts.h"
#include "Values.h"
#include "tdcore/QxVariant.h"
#include "tdcore/Slices.h"
#include "tdcore/TDArray.h"

namespace {

TEST(QXDataPtrTest, ElementsAreInsertedAndDeleted) {
    QXLocalArray texts(kTCString);
    QXLocalValue text(GetStringTDR());
    for (const char* word : {"b", "c", "a"}) {
        ASSERT_EQ(0, text.SetString(word));
        // b and c go to the end by -1 and a goes to the front, which gives a, b, c.
        ASSERT_EQ(0, texts.InsertElement(text, *word == 'a' ? 0 : -1));
    }
    EXPECT_EQ(1, texts.InsertElement(text, 4));
    EXPECT_EQ(1, texts.InsertElement(QXLocalValue(GetInt32TDR()), 0));
    ASSERT_EQ(3, texts.ArrayElementCount());
    ASSERT_EQ(0, texts.DeleteElement(1));
    std::string all, word;
    for (int32_t i = 0; i < 2; i++) {
        EXPECT_EQ(0, texts.Element(i).GetString(&word));
        all += word;
    }
    EXPECT_EQ("ac", all);
    // The source lies in the array that is being changed, so its text must not be lost when the
    // elements move. The result is c, a, c.
    ASSERT_EQ(0, texts.InsertElement(texts.Element(1), 0));  // a copy of one of its own
    EXPECT_EQ(0, texts.Element(0).GetString(&word));
    EXPECT_EQ("c", word);
    // Deletes from the back, so that the remaining indexes stay valid. With the last element the
    // handle goes, too.
    for (const int32_t index : {2, 1, 0}) EXPECT_EQ(0, texts.DeleteElement(index));
    EXPECT_EQ(nullptr, texts.GetHandle());
    EXPECT_EQ(1, texts.GetString(&word));
}

TEST(QXDataPtrTest, NumbersComeInAnyType) {
    QXLocalArray integers(kTCInt16);
    const int16_t source[] = {1, 2, 3};
    ASSERT_EQ(0, integers.SetNumericArray(kTCInt16, source, 3));
    // Filled with 9 to show that the room behind the three numbers is set to 0 and not left alone.
    double reals[5] = {9, 9, 9, 9, 9};
    int32_t count;
    integers.GetNumericArray(kTCFloat64, reals, 5, &count);
    EXPECT_EQ(3, count);
    EXPECT_EQ(3, reals[2]);
    EXPECT_EQ(0, reals[4]);
    QXLocalValue truth(GetBooleanTDR());
    // The low byte of 256 is 0, so a plain cut to one byte would make this false.
    truth.SetInt32(256);
    EXPECT_EQ(1, *static_cast<uint8_t*>(truth.data));
    EXPECT_EQ(1, truth.GetInt32());
    truth.SetDouble(0);
    EXPECT_EQ(0, truth.GetInt32());
    QXLocalValue time(GetTimestampTDR());
    time.SetDouble(1.5);
    EXPECT_EQ(1.5, time.GetDouble());
    ATime128 stamp;
    time.GetTimestamp(&stamp);
    EXPECT_EQ(1, stamp.seconds);
    QXLocalValue isTrue(GetBooleanTDR());
    isTrue.SetInt32(256);
    EXPECT_EQ(1, *static_cast<uint8_t*>(isTrue.data));
    isTrue.SetDouble(0);
    EXPECT_EQ(0, isTrue.GetInt32());
}

TEST(QXDataPtrTest, LooksThroughVariants) {
    QxVariant* variant = nullptr;
    const int32_t number = 5;
    QxVariantSetContents(&variant, &number, &GetInt32TDR());
    QxVariantSetVariant(&variant, variant);
    EXPECT_EQ(5, (QXDataPtr{GetVariantTDR(), &variant}.LookThroughVariants().GetInt32()));
    QxVariantDestroy(variant);
    variant = nullptr;
    EXPECT_TRUE((QXDataPtr{GetVariantTDR(), &variant}.LookThroughVariants().type.IsVoid()));
}

TEST(SlicesTest, ViewsOfArraysAreWalkedAndFilled) {
    QXDataPtr table{MakeArrayTD(2, GetInt32TDR())};
    ASSERT_EQ(0, table.Allocate());
    ASSERT_EQ(0, table.SetArraySize2D(2, 3));
    struct {
        uint8_t* data;
        SubArrayDim dims[2];
    } view;
    auto& slice = reinterpret_cast<SliceRec&>(view);
    MakeSliceFromHandle(table.type, &slice, table.GetHandle());
    // A row is three numbers of 4 bytes, so the next one starts 12 bytes on.
    EXPECT_EQ(12, view.dims[0].stride);
    EXPECT_EQ(3, view.dims[1].size);
    struct Numbering final : SliceIterationFunctor {
        int32_t operator()(void* element) override { return *static_cast<int32_t*>(element) = next++; }
        int32_t next = 0;
    } numbering;
    EXPECT_EQ(0, ForEachSliceElement(table.type, slice, numbering));
    EXPECT_EQ(6, numbering.next);
    EXPECT_EQ(5, table.Element(5).GetInt32());

    // The second column.
    view.data += 4;
    // The stride between rows stays 12, so the two elements seen are number 1 and number 1 + 3 =
    // 4.
    view.dims[1].size = 1;
    const QXDataPtr column{GetSliceTDR(table.type), &view};
    int32_t numbers[3], count;
    column.GetNumericArray(kTCInt32, numbers, 3, &count);
    EXPECT_EQ(2, count);
    EXPECT_TRUE(numbers[0] == 1 && numbers[1] == 4 && !numbers[2]);

    view.dims[0].size = 1;
    // The view is down to one element while the table has 2 * 3, and the copy is refused rather
    // than cut.
    EXPECT_EQ(1, CopyArrayToSlice(table.type, slice, table.GetHandle()));
    LongText text("abc");
    MakeSliceFromHandle(GetStringTDR(), &slice, reinterpret_cast<UHandle>(text.Get()));
    EXPECT_EQ(3, view.dims[0].size);
    EXPECT_EQ('a', *view.data);
    EXPECT_TRUE(GetSliceTDR(GetStringTDR()).IsSubString());
    EXPECT_EQ(0, table.Reset());
    EXPECT_EQ(0, table.ArrayElementCount());
    table.Dispose();
}

}  // namespace
