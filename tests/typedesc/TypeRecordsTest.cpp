/*
 * Checks functions that read type records as raw bytes and handle the values they describe. A
 * record starts with its own length and a type code, two bytes each with the low byte first, and
 * the records of its elements lie inside it. The fixture joins small records into one cluster,
 * whose byte offsets return in several tests. From there the tests go through alignment, copying,
 * comparing, finding elements, resizing and changing the byte order.
 */
#include "qxrt/TypeRecords.h"

#include "../tdcore/Values.h"
#include "DebugCapture.h"
#include "Texts.h"
#include "mgcore/PathRef.h"

using namespace std::string_literals;

namespace {

class TypeRecordsTest : public testing::Test {
protected:
    const std::string m_double = "\4\0\x0A\0"s, m_int16 = "\4\0\2\0"s, m_string = "\x08\0\x30\0\xFF\xFF\xFF\xFF"s,
                      m_boolean = "\4\0\x21\0"s;
    // Its length 14 is 10 bytes of its own plus the 4 of the element record. The cluster after it
    // adds up likewise: 6 + 14 + 8 + 4 = 32, or 0x20. Members are initialized in the order of
    // declaration, so these must stay ahead of m_cluster, which copies them.
    const std::string m_numbers = "\x0E\0\x40\0\1\0\xFF\xFF\xFF\xFF\4\0\3\0"s;
    // numbers, a string, a Boolean
    const std::string m_cluster = "\x20\0\x50\0\3\0"s.append(m_numbers).append(m_string).append(m_boolean);
    StartTypes m_types;
};

TEST_F(TypeRecordsTest, SizesAndPlaces) {
    EXPECT_EQ(8, DataSize(m_double.data()));
    EXPECT_EQ(0, DataSize(nullptr));
    EXPECT_EQ(8, AlignDatum(m_double.data(), 5));
    EXPECT_EQ(4, AlignDatum(m_int16.data(), 3));
    // Aligning 20 to 16 would give 32, and the limit of 8 gives 24.
    EXPECT_EQ(24, AlignDatum("\x0A\0\x63\0\1\0\0\0\x10", 20));  // asks for 16, the most is 8
    EXPECT_EQ(5, AlignDatum(nullptr, 5));
}

TEST_F(TypeRecordsTest, ValuesAreCopiedSavedAndFreed) {
    const LongText text("abc");
    LStrHandle source = text.Get(), copy = nullptr;
    EXPECT_EQ(0, CopyData(m_string.data(), &source, &copy));
    EXPECT_EQ("abc", StrOf(copy));
    EXPECT_EQ(7, FlatSize(m_string.data(), &copy));
    char flat[8] = {};
    // The result points just past the last byte written: four for the length and three for the
    // text.
    EXPECT_EQ(flat + 7, FlattenData(flat, m_string.data(), &copy));
    EXPECT_EQ("\0\0\0\3abc"s, std::string(flat, 7));
    DeflateSubData(m_string.data(), &copy, &copy + 1);
    EXPECT_EQ("", StrOf(copy));
    DeflateData(m_string.data(), &copy, &copy + 1);
    EXPECT_EQ(nullptr, copy);
    EXPECT_EQ(kErrBadArg, CopyData(nullptr, nullptr, &copy));
    // With no type, the error depends on the source: kErrBadArg above, where it is null too, and
    // kErrGeneric here.
    EXPECT_EQ(kErrGeneric, CopyData(nullptr, &source, &copy));
    EXPECT_EQ(kErrGeneric, ResetToDefaultData(nullptr, &copy));
}

TEST_F(TypeRecordsTest, TypesCompare) {
    const std::string wrapped = "\x10\0\x50\0\1\0\x0A\0\x50\0\1\0"s + m_double,
                      pair = "\x0E\0\x50\0\2\0"s + m_double + m_double;
    EXPECT_EQ(0, CompareTD(nullptr, nullptr));
    EXPECT_EQ(256, CompareTD(nullptr, m_double.data()));
    EXPECT_EQ(0, CompareTD(m_double.data(), m_double.data()));
    EXPECT_NE(0, CompareTD(wrapped.data(), m_double.data()));
    // For copying, clusters of one element do not count, however deep, as their value lies like
    // the element itself. Two elements already make a difference.
    EXPECT_EQ(0, CompareTDForCopy(wrapped.data(), m_double.data()));
    EXPECT_NE(0, CompareTDForCopy(pair.data(), m_double.data()));
    // A type definition does not change how values lie.
    const std::string defined = "\x0E\0\xF1\0\7\0\0\0\1T"s + m_double,
                      ofDefined = "\x14\0\x50\0\1\0\x0E\0\xF1\0\7\0\0\0\1T"s + m_double;
    EXPECT_NE(0, CompareTD(defined.data(), m_double.data()));
    EXPECT_EQ(0, CompareTDForCopy(defined.data(), m_double.data()));
    EXPECT_EQ(0, CompareTDForCopy(m_double.data(), ofDefined.data()));
}

TEST_F(TypeRecordsTest, ElementsAreFound) {
    const char* cluster = m_cluster.data();
    EXPECT_EQ(cluster + 6, NthTDPtr(cluster, 0));
    EXPECT_EQ(cluster + 28, NthTDPtr(cluster, 2));
    // The elements start at 6, 6 + 14 = 20 and 20 + 8 = 28. The index one past the last is allowed
    // and gives the end of the cluster, 28 + 4 = 32.
    EXPECT_EQ(cluster + 32, NthTDPtr(cluster, 3));
    DebugCapture capture;
    EXPECT_EQ(nullptr, NthTDPtr(cluster, 4));
    EXPECT_EQ(nullptr, NthTDPtr(cluster, -1));
    EXPECT_EQ(nullptr, NthTDPtr(m_double.data(), 0));
    EXPECT_TRUE(capture.Has(kDWarn, "index out of range"));
    EXPECT_TRUE(capture.Has(kDWarn, "bad type code"));
}

TEST_F(TypeRecordsTest, ArraysChangeTheirSize) {
    AutoDSHandle<> types(DSNewHandle(m_cluster.size())), numbers;
    std::memcpy(*types, m_cluster.data(), m_cluster.size());
    // The numbers start at 6 and their element record 10 bytes later, hence 16. Two dimensions
    // take 8 bytes, followed by six elements of 4.
    EXPECT_EQ(0, SetArraySize(types.Get(), 16, 2, numbers.Var(), 6));  // the numbers' own record
    EXPECT_EQ(8 + 6 * 4, DSGetHandleSize(numbers.Get()));
    EXPECT_EQ(kErrBadArg, SetArraySize(types.Get(), 1000, 2, numbers.Var(), 6));
    EXPECT_EQ(kErrBadArg, SetArraySize(types.Get(), -2, 2, numbers.Var(), 6));

    AutoDSHandle<> like(DSNewHandle(4)), vector;
    std::memcpy(*like, "\5\0\0\0", 4);
    EXPECT_EQ(0, VectorResize(m_double.data(), vector.Var(), like.Get()));
    // The count takes 4 bytes but doubles start at a multiple of 8, so 4 bytes of padding come
    // before the five elements. The count itself is read from the start of like.
    EXPECT_EQ(8 + 5 * 8, DSGetHandleSize(vector.Get()));
    EXPECT_EQ(5, **vector);
    EXPECT_EQ(0, VectorResize(m_double.data(), vector.Var(), nullptr));
    EXPECT_EQ(0, **vector);

    AutoDSHandle<> array(DSNewHClr(4)), string(DSNewHClr(4));
    EXPECT_EQ(0, CINSetArraySize(array.Get(), m_cluster.data(), 0, 3));
    EXPECT_EQ(4 + 3 * 4, DSGetHandleSize(array.Get()));
    EXPECT_EQ(0, CINSetArraySize(string.Get(), m_cluster.data(), 1, 3));
    // Characters take one byte each, so 4 + 3, where the numbers above needed 4 + 3 * 4.
    EXPECT_EQ(7, DSGetHandleSize(string.Get()));
    DebugCapture capture;
    EXPECT_EQ(kErrBadArg, CINSetArraySize(string.Get(), m_cluster.data(), 2, 3));
    EXPECT_EQ(kErrBadArg, CINSetArraySize(string.Get(), m_cluster.data(), 3, 3));
    EXPECT_TRUE(capture.Has(kDWarnInternal, "CINSetArraySize: non-array detected, type=0x0021"));
    const AutoPath path(FEmptyPath(nullptr));
    EXPECT_EQ(kErrBadArg, CINSetArraySize(reinterpret_cast<UHandle>(path.Get()),
                                          "\x0E\0\x50\0\1\0\x08\0\x32\0\xFF\xFF\xFF\xFF", 0, 3));
    EXPECT_TRUE(capture.Has(kDWarnInternal, "CINSetArraySize: elmtNum 3 out of range 0 <= elmtNum < 3"));
}

TEST_F(TypeRecordsTest, StoredOrder) {
    std::string record = m_cluster;
    EXPECT_EQ(0, TDStandardize(record.data(), 1));
    // Each two-byte field is swapped to high byte first, in the nested records too, and a 0 as the
    // last argument swaps them back.
    EXPECT_EQ("\0\x20\0\x50\0\3\0\x0E\0\x40\0\1\xFF\xFF\xFF\xFF\0\4\0\3\0\x08\0\x30\xFF\xFF\xFF\xFF\0\4\0\x21"s,
              record);
    EXPECT_EQ(0, TDStandardize(record.data(), 0));
    EXPECT_EQ(m_cluster, record);
    // The cluster is 10 bytes long with 4 left for its element, but that element claims 6. The
    // record is refused and its bytes stay as they were.
    record = "\x0A\0\x50\0\1\0\6\0\3\0"s;
    EXPECT_EQ(kErrBadFlattened, TDStandardize(record.data(), 1));
    EXPECT_EQ("\x0A\0\x50\0\1\0\6\0\3\0"s, record);
}

}  // namespace
