#include "tdcore/TDString.h"

#include "Texts.h"
#include "Values.h"
#include "qxrt/Paths.h"
#include "tdcore/TDVariant.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDDataManager.h"
#include "tdcore/TDDataType.h"
#include "tdcore/TDOther.h"
#include "tdcore/TDUtilityCompare.h"

using namespace std::string_literals;

namespace {

// Takes over a handle that a value got.
std::string Take(LStrHandle text) {
    AutoDSHandle<LStrHandle> owner(text);
    return StrOf(text);
}

TEST(TDStringTest, SavesItsBytesWithALength) {
    LongText text("abc");
    LStrHandle value = text.Get();
    EXPECT_EQ("\0\0\0\3abc"s, Saved(GetStringTDR(), &value));
    EXPECT_EQ(7u, FlatSize(GetStringTDR(), &value));
    const LStrHandle null = nullptr;
    EXPECT_EQ("\0\0\0\0"s, Saved(GetStringTDR(), &null));

    Value read(GetStringTDR());
    EXPECT_EQ(0, Load(GetStringTDR(), "\0\0\0\2xy"s, read.Data()));
    EXPECT_EQ("xy", StrOf(read.As<LStrHandle>()));
    for (const std::string& bad : {"\0\0\0\3xy"s, "\x7F\xFF\xFF\xFFxy"s, "\xFF\xFF\xFF\xFFxy"s, "\0\0"s})
        EXPECT_NE(0, Load(GetStringTDR(), bad, read.Data())) << bad.size();
}

TEST(TDStringTest, BoundedAndFixedStringsKeepTheirLength) {
    LongText longer("abcdef"), shorter("ab");
    const TDImpPtr bounded = MakeStringTD(nullptr, 4), fixed = MakeStringTD(nullptr, static_cast<int32_t>(0x80000004));
    for (const auto& [type, source, expected] :
         {std::tuple{bounded, longer.Get(), "abcd"s}, {bounded, shorter.Get(), "ab"s}, {fixed, longer.Get(), "abcd"s},
          {fixed, shorter.Get(), "ab\0\0"s}}) {
        Value value(type);
        EXPECT_EQ(0, GetStringTDR().CopyDataConvert(type, &source, value.Data()));
        EXPECT_EQ(expected, StrOf(value.As<LStrHandle>())) << StringKind(type);
    }
}

TEST(TDStringTest, CopiesReplaceWhatWasThere) {
    LongText source("new text");
    LStrHandle from = source.Get(), to = nullptr;
    EXPECT_EQ(0, GetStringTDR().CopyData(&from, &to));
    EXPECT_EQ(0, GetStringTDR().CopyData(&from, &to));
    EXPECT_EQ("new text", Take(to));
}

TEST(TDPathTest, PathsAreSavedCopiedAndConverted) {
    Path path = nullptr;
    ASSERT_EQ(0, FTextToPath("/tmp/a", 6, &path));
    const std::string saved = Saved(GetPathTDR(), &path);
    EXPECT_EQ(saved.size(), FlatSize(GetPathTDR(), &path));
    Value read(GetPathTDR()), copy(GetPathTDR());
    EXPECT_TRUE(FIsEmptyPath(read.As<Path>()));
    EXPECT_EQ(0, Load(GetPathTDR(), saved, read.Data()));
    EXPECT_EQ(0, GetPathTDR().CopyData(read.Data(), copy.Data()));
    EXPECT_TRUE(FPathsEqual(path, copy.As<Path>()));
    EXPECT_NE(0, Load(GetPathTDR(), saved.substr(0, saved.size() - 1), read.Data()));
    EXPECT_EQ(1, GetPathTDR().CopyDataConvert(GetStringTDR(), &path, copy.Data()));
    FDestroyPath(&path);
    EXPECT_EQ(12u, Saved(GetPathTDR(), &path).size());
}

TEST(TDOtherTest, BooleansAndPointers) {
    const uint8_t on = 1;
    EXPECT_EQ("\1"s, Saved(GetBooleanTDR(), &on));
    const void* address = &on;
    const std::string saved = Saved(MakePtrTD(), &address);
    EXPECT_EQ(std::string(saved.size(), '\0'), saved);
    EXPECT_EQ(0, Load(MakePtrTD(), saved, &address));
    EXPECT_EQ(nullptr, address);
}

TEST(DataCopyTest, ArraySizesThatCannotBeAreRefused) {
    const int32_t sizes[] = {1 << 30, 1 << 30, 1 << 30};
    int32_t overflow = 0;
    NArrayElts(3, sizes, &overflow);
    EXPECT_TRUE(overflow);
    EXPECT_EQ(1 << 30, NArrayElts(1, sizes, &overflow));

    AutoDSHandle<> source(DSNewHClr(4 + 8));
    const int32_t count = 1;
    std::memcpy(*source, &count, 4);
    UHandle copy = nullptr;
    EXPECT_EQ(0, CopyFlatArray(4, source.Get(), &copy, 1, 8));
    EXPECT_EQ(12, DSGetHandleSize(copy));
    EXPECT_EQ(0, CopyFlatArray(4, nullptr, &copy, 1, 8));
    EXPECT_EQ(nullptr, copy);
}

TEST(CompareDataTest, OrdersTextsAndNumbers) {
    LongText a("Abc"), b("Abd");
    const LStrHandle first = a.Get(), second = b.Get(), null = nullptr;
    EXPECT_LT(CompareDataTDR(GetStringTDR(), &first, &second, 0, 0), 0);
    EXPECT_GT(CompareDataTDR(GetStringTDR(), &second, &null, 0, 0), 0);
    const int32_t minus = -1, one = 1;
    EXPECT_LT(CompareDataTDR(GetInt32TDR(), &minus, &one, 0, 0), 0);
    EXPECT_NE(0, CompareData(GetInt32TDR(), 0, &minus, &one, 0, 0, 1));
}

TEST(CompareDataTest, GapsInAnArraysClustersDoNotCount) {
    const TDImpPtr pair = (MakeClusterTD() << GetUInt8TDR() << GetFloat64TDR()).Canonical();
    Value first(MakeArrayTD(1, pair)), second(first.Type());
    for (const Value* value : {&first, &second}) {
        auto* array = static_cast<UHandle*>(value->Data());
        ASSERT_EQ(0, SetArraySize(pair, array, 2));
        std::memset(**array + 8, value == &first ? 1 : 2, 32);
        for (size_t i : {0, 1}) {
            const double number = static_cast<double>(i);
            (**array)[8 + 16 * i] = 7;
            std::memcpy(**array + 16 + 16 * i, &number, sizeof number);
        }
    }
    for (int32_t flat : {0, 1}) EXPECT_EQ(0, CompareDataTDR(first.Type(), first.Data(), second.Data(), 0, flat)) << flat;
    (*second.As<UHandle>())[24] = 8;
    for (int32_t flat : {0, 1}) EXPECT_LT(CompareDataTDR(first.Type(), first.Data(), second.Data(), 0, flat), 0) << flat;
}

}  // namespace
