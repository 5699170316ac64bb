/*
 * Builds small heap streams in memory, runs the loaders for typed values on them and checks both
 * the status and the data that was stored. Read opens a stream, steps into its tag 5 and only then
 * hands the reader to the test's function, which calls one loader. Arrays are looked at through a
 * QXDataPtr, which needs the type that matches the loaded handle.
 */
#include "heapobjs/TypedValues.h"

#include <gtest/gtest.h>

#include <memory>

#include "DebugCapture.h"
#include "Texts.h"
#include "data/DataManager.h"
#include "heapobjs/HeapLoad.h"
#include "saveload/HeapStream.h"
#include "saveload/LoadContext.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDKinds.h"

namespace {

const SLTag kField[] = {{5, "field"}, kEndOfTags};

// Reads one element of tag 5.
template <class Function>
SaveLoadErr Read(const HeapStream& stream, const Function& function) {
    const std::string bytes = stream.Bytes();
    LoadContext context(bytes.data(), bytes.size());
    const std::unique_ptr<LoadFormat> reader(MakeHeapLoader(kBinary2, 0, context));
    const SLTag* tag;
    // This is an EXPECT because an ASSERT can't be used in a function that returns a value; after
    // a failure, function still runs.
    EXPECT_EQ(kSLDone, reader->BeginObjectInTable(kField, &tag));
    return function(*reader);
}
// The high half goes first: 1.5 has the bits 0x3FF8000000000000, so 0x3FF80000 is written before
// 0.
std::string Double(double value) {
    const uint64_t bits = __builtin_bit_cast(uint64_t, value);
    return HeapStream::Number(int32_t(bits >> 32)) + HeapStream::Number(int32_t(bits));
}

TEST(TypedValuesTest, SingleValuesAreReadByTheirType) {
    const auto read = [](uint16_t code, const HeapStream& stream, void* data) {
        return Read(stream, [&](LoadFormat& reader) { return ReadItemOfType(reader, MakeNumericTD(code), data); });
    };
    int16_t number = 0;
    // One byte fills an int16_t here, so the loader must extend its sign: 0xFF becomes -1, not
    // 255.
    EXPECT_EQ(kSLDone, read(kTCInt16, HeapStream().Value(5, "\xFF"), &number));
    EXPECT_EQ(-1, number);
    double parts[2] = {};
    HeapStream complex;
    complex.Open(5, {{kClassAttribute, 550}}).Value(0, Double(1.5)).Value(1, Double(-2)).Close(5);
    EXPECT_EQ(kSLDone, read(kTCComplex128, complex, parts));
    EXPECT_EQ(1.5, parts[0]);
    EXPECT_EQ(-2, parts[1]);
    DebugCapture messages;
    // An array type is no single value. The refusal must come before anything is stored, because
    // data is null.
    EXPECT_EQ(kSLDamaged, Read(HeapStream().Int(5, 1), [](LoadFormat& reader) {
                  return ReadItemOfType(reader, MakeArrayTD(1, MakeNumericTD(kTCInt32)), nullptr);
              }));
}

TEST(TypedValuesTest, ArraysOfValues) {
    UHandle array = nullptr;
    const TDImpPtr element = MakeNumericTD(kTCInt32);
    EXPECT_EQ(kSLDone, Read(HeapStream().Array(5, 2).Int(kArrayElementTag, 7).Int(kArrayElementTag, 8).Close(5),
                            [&](LoadFormat& reader) { return Load1DArray(reader, element, &array); }));
    QXDataPtr value{MakeArrayTD(1, element), &array};
    ASSERT_EQ(2, value.ArrayElementCount());
    EXPECT_EQ(8, value.Element(1).GetInt32());
    value.Deflate();
    array = nullptr;

    HeapStream table;
    // Child 0 holds the two dimensions and child 1 the 2 * 2 = 4 elements in one run, so
    // Element(3) is the last of them.
    table.Open(5, {{kClassAttribute, 0}}).Array(0, 2).Int(kArrayElementTag, 2).Int(kArrayElementTag, 2).Close(0);
    table.Array(1, 4);
    for (int32_t i = 0; i < 4; i++) table.Int(kArrayElementTag, i);
    table.Close(1).Close(5);
    EXPECT_EQ(kSLDone, Read(table, [&](LoadFormat& reader) { return Load2DArray(reader, element, &array); }));
    value.type = MakeArrayTD(2, element);
    EXPECT_EQ(4, value.ArrayElementCount());
    EXPECT_EQ(3, value.Element(3).GetInt32());
    value.Deflate();
}

TEST(TypedValuesTest, FlattenedValuesOfAnyType) {
    const TDImpPtr type = MakeArrayTD(1, MakeNumericTD(kTCInt32));
    QXLocalValue value(type), read(type);
    EXPECT_EQ(0, value.SetArraySize(3));
    value.Element(2).SetInt32(55);
    LongText flat;
    ASSERT_EQ(0, FlattenToLStrHandle(flat.Var(), type, value.data));
    const auto load = [&](const std::string& bytes) {
        return Read(HeapStream().Value(5, bytes), [&](LoadFormat& reader) {
            HeapLoad context(reader, nullptr, 0x22308000, nullptr);
            return LoadFlatDataInto(context, type, read.data);
        });
    };
    EXPECT_EQ(kSLDone, load(flat.Str()));
    ASSERT_EQ(3, read.ArrayElementCount());
    EXPECT_EQ(55, read.Element(2).GetInt32());
    // Read with the high byte first, these four bytes announce 2147483647 elements, and none
    // follow.
    EXPECT_EQ(kSLDamaged, load("\x7F\xFF\xFF\xFF"));
}

}  // namespace
