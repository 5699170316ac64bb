/*
 * Checks strings, substrings, paths and the helpers that copy flat arrays. A string value is a
 * handle to a four-byte length and its characters, and its type may leave the length open, bound
 * it or fix it; reading and converting apply that limit. A substring is a view into a text that
 * someone else owns, so it can be saved and converted but not loaded. Handles that the tests get
 * from a copy or a load are theirs to free, which Take and Value do.
 */
#include "tdcore/TDString.h"

#include "DebugCapture.h"
#include "Texts.h"
#include "Values.h"
#include "qxrt/Paths.h"
#include "tdcore/TDDataManager.h"
#include "tdcore/TDPath.h"
#include "tdcore/TDSubString.h"

using namespace std::string_literals;

namespace {

// Takes over a handle that a value got.
std::string Take(LStrHandle text) {
    // Frees the handle on return, after the result has been copied out of it.
    AutoDSHandle<LStrHandle> owner(text);
    return StrOf(text);
}

TEST(TDStringTest, SavesItsBytesWithALength) {
    LongText text("abc");
    LStrHandle value = text.Get();
    EXPECT_EQ("\0\0\0\3abc"s, Saved(GetStringTDR(), &value));
    EXPECT_EQ(7u, FlatSize(GetStringTDR(), &value));
    const LStrHandle null = nullptr;
    // A null handle is saved like an empty text.
    EXPECT_EQ("\0\0\0\0"s, Saved(GetStringTDR(), &null));

    Value read(GetStringTDR());
    EXPECT_EQ(0, Load(GetStringTDR(), "\0\0\0\2xy"s, read.Data()));
    EXPECT_EQ("xy", StrOf(read.As<LStrHandle>()));
    // The lengths are one more than the bytes present, the largest positive number, and -1; the
    // last input ends inside the length itself.
    for (const std::string& bad : {"\0\0\0\3xy"s, "\x7F\xFF\xFF\xFFxy"s, "\xFF\xFF\xFF\xFFxy"s, "\0\0"s})
        EXPECT_NE(0, Load(GetStringTDR(), bad, read.Data())) << bad.size();
}

TEST(TDStringTest, BoundedAndFixedStringsKeepTheirLength) {
    LongText longer("abcdef"), shorter("ab");
    // The high bit marks a fixed length, so 0x80000004 means exactly four characters and 4 means
    // at most four. Both cut abcdef to abcd, but only the fixed type fills ab up with two zeros.
    const TDImpPtr bounded = MakeStringTD(nullptr, 4), fixed = MakeStringTD(nullptr, static_cast<int32_t>(0x80000004));
    for (const auto& [type, source, expected] :
         {std::tuple{bounded, longer.Get(), "abcd"s}, {bounded, shorter.Get(), "ab"s}, {fixed, longer.Get(), "abcd"s},
          {fixed, shorter.Get(), "ab\0\0"s}}) {
        Value value(type);
        EXPECT_EQ(0, GetStringTDR().CopyDataConvert(type, &source, value.Data()));
        EXPECT_EQ(expected, StrOf(value.As<LStrHandle>())) << StringKind(type);
    }
}

// Each value of such a type would take all memory that there is.
TEST(TDStringTest, ADamagedLengthGetsNoRoom) {
    // -2 is 0xFFFFFFFE, a fixed length of 0x7FFFFFFE; the other is a bound just as hopeless. The
    // handle must stay null when the call fails.
    for (const int32_t length : {0x7FFFFFF0, -2}) {
        LStrHandle text = nullptr;
        EXPECT_EQ(2, MakeStringTD(nullptr, length).InflateDefData(&text, false, true));
        EXPECT_EQ(nullptr, text);
    }
}

TEST(TDStringTest, CopiesReplaceWhatWasThere) {
    LongText source("new text");
    LStrHandle from = source.Get(), to = nullptr;
    EXPECT_EQ(0, GetStringTDR().CopyData(&from, &to));
    // The second copy finds a handle already in place, unlike the first, which starts from null.
    EXPECT_EQ(0, GetStringTDR().CopyData(&from, &to));
    EXPECT_EQ("new text", Take(to));
}

// What reading makes of a text that is longer or shorter than the type's limit.
TEST(TDStringTest, ReadingKeepsToTheLengthClass) {
    constexpr int32_t kFixed5 = static_cast<int32_t>(0x80000005);
    // The literals are split after \x08 because a hex escape takes in all hex digits that follow,
    // and a to f are such digits.
    const struct {
        int32_t strlen;
        std::string saved, text;
    } cases[] = {{5, "\0\0\0\3abc"s, "abc"},        {kFixed5, "\0\0\0\3abc"s, "abc\0\0"s},
                 {5, "\0\0\0\x08" "abcdefgh"s, "abcde"}, {kFixed5, "\0\0\0\x08" "abcdefgh"s, "abcde"}};
    for (const auto& c : cases) {
        const TDImpPtr type = MakeStringTD(nullptr, c.strlen);
        LStrHandle read[2] = {};
        // The second value shows that the surplus was skipped: if reading stopped after abcde, the
        // next length would begin at fgh.
        EXPECT_EQ(0, Load(type, c.saved + "\0\0\0\1z"s, read, 2));
        EXPECT_EQ(c.text, StrOf(read[0]));
        // The room is that of the full limit, 4 + 5 bytes, even where a bounded text has only
        // three characters.
        EXPECT_EQ(9, DSGetHandleSize(reinterpret_cast<UHandle>(read[0])));
        // Only the first character is compared, as the fixed type fills z up to five.
        EXPECT_EQ("z", StrOf(read[1]).substr(0, 1));
        Take(read[0]), Take(read[1]);
    }
    LStrHandle none = nullptr;
    EXPECT_EQ(0, Load(GetStringTDR(), "\0\0\0\0"s, &none));
    // The length claims 0x00200001 characters, 2097153, of which 100 are there. The load fails and
    // leaves the handle null.
    EXPECT_EQ(116, Load(GetStringTDR(), "\0\x20\0\1"s.append(100, 'x'), &none));
    EXPECT_EQ(nullptr, none);
}

TEST(TDStringTest, GivesMemoryBack) {
    const TDImpPtr& type = GetStringTDR();
    LStrHandle text = LongText("0123456789").Release();
    // The results are the bytes given back: first the ten characters while the handle stays, then
    // with true the four bytes of the length and the handle itself.
    EXPECT_EQ(10, type.DeflateDataEx(&text, false));
    EXPECT_EQ("", StrOf(text));
    EXPECT_EQ(0, type.ShrinkData(&text, &text + 1, false));
    EXPECT_NE(nullptr, text);
    EXPECT_EQ(4, type.DeflateDataEx(&text, true));
    EXPECT_EQ(nullptr, text);
    text = LongText("0123456789").Release();
    // With true the text is kept and nothing is freed; with false all 4 + 10 bytes go.
    EXPECT_EQ(0, type.ShrinkData(&text, &text + 1, true));
    EXPECT_EQ(14, type.ShrinkData(&text, &text + 1, false));
    EXPECT_EQ(nullptr, text);
}

TEST(TDStringTest, ComparesLengthClasses) {
    const auto text = [](uint32_t strlen) { return MakeStringTD(nullptr, static_cast<int32_t>(strlen)); };
    const TDImpPtr five = text(0x80000005), nine = text(0x80000009), bounded = text(5);
    // Results are bits that add up: a substring against a tag gives 8 for the length class and 2
    // for the tag. Option 0x2000 adds 0x80000 for fixed 5 against fixed 9, but not for 9 against
    // 5. Option 0x10 lets a bounded string pass for an open one, while a bounded picture still
    // gives 8.
    const struct {
        TDImpPtr a, b;
        uint32_t options, expected;
    } cases[] = {{five, nine, 0, 8},
                 {five, nine, 0x2000, 0x80008},
                 {nine, five, 0x2000, 8},
                 {five, nine, 0x2010, 8},
                 {five, bounded, 0x2000, 0x80008},
                 {bounded, GetStringTDR(), 0x10, 0},
                 {GetStringTDR(), GetSubStringTDR(), 0, 8},
                 {GetStringTDR(), GetSubStringTDR(), 0x10, 0},
                 {GetStringTDR(), GetTagTDR(), 0, 2},
                 {GetSubStringTDR(), GetTagTDR(), 0, 10},
                 {GetStringTDR(), GetInt32TDR(), 0, 0x100},
                 {GetPictTDR(), GetPathTDR(), 0, 0x100},
                 {MakePictTD(nullptr, 5), GetPictTDR(), 0x10, 8}};
    for (const auto& c : cases) EXPECT_EQ(c.expected, c.a.CmpTD(c.b, c.options)) << &c - cases;
}

TEST(TDSubStringTest, ViewsStayInsideTheirText) {
    const LongText text("abc");
    const LStrHandle source = text.Get();
    const TDImpPtr five = MakeSubStringTDWithName(nullptr, static_cast<int32_t>(0x80000005)),
                   two = MakeSubStringTDWithName(nullptr, 2);
    SubStringRec view, cut;
    EXPECT_EQ(0, GetStringTDR().CopyDataConvert(five, &source, &view));
    // A view cannot be filled up, so the fixed length of five leaves it at the three characters
    // that exist.
    EXPECT_EQ(3, view.length);
    EXPECT_EQ(0, five.CopyDataConvert(two, &view, &cut));
    EXPECT_EQ(2, cut.length);
    EXPECT_EQ("\0\0\0\2ab"s, Saved(two, &cut));
    LStrHandle copy = nullptr;
    // The copy is a handle of its own and no longer depends on the text.
    EXPECT_EQ(0, two.CopyDataConvert(GetStringTDR(), &cut, &copy));
    EXPECT_EQ("ab", Take(copy));

    DebugCapture capture;
    cut = {(*source)->str, 2, 2};  // every other byte
    EXPECT_EQ("\0\0\0\2ac"s, Saved(two, &cut));
    EXPECT_TRUE(capture.Has(kDWarn, "QXDataWriter::WriteData : substring stride == 2?"));
    // The error is handed out through the last argument, as this save is meant to fail.
    cut.length = -1;
    MgErr err = kErrNone;
    Saved(two, &cut, 1, kRunningVersion, &err);
    EXPECT_EQ(1, err);
    // Even an empty text cannot be loaded into a view.
    EXPECT_EQ(1, Load(two, "\0\0\0\0"s, &cut));
}

TEST(TDPathTest, PathsAreSavedCopiedAndConverted) {
    Path path = nullptr;
    ASSERT_EQ(0, FTextToPath("/tmp/a", 6, &path));
    const std::string saved = Saved(GetPathTDR(), &path);
    EXPECT_EQ(saved.size(), FlatSize(GetPathTDR(), &path));
    Value read(GetPathTDR()), copy(GetPathTDR());
    // A new path value holds an empty path, which is not the same as the null that is loaded
    // below.
    EXPECT_TRUE(FIsEmptyPath(read.As<Path>()));
    EXPECT_EQ(0, Load(GetPathTDR(), saved, read.Data()));
    EXPECT_EQ(0, GetPathTDR().CopyData(read.Data(), copy.Data()));
    EXPECT_TRUE(FPathsEqual(path, copy.As<Path>()));
    EXPECT_NE(0, Load(GetPathTDR(), saved.substr(0, saved.size() - 1), read.Data()));
    EXPECT_EQ(1, GetPathTDR().CopyDataConvert(GetStringTDR(), &path, copy.Data()));
    // A length in the type says nothing of how long paths are.
    const TDImpPtr fixed = MakePathTD(nullptr, static_cast<int32_t>(0x80000004));
    EXPECT_FALSE(fixed.IsFixedSize());
    FDestroyPath(&path);
    // With the path destroyed, the save writes a record of 12 bytes that stands for no path.
    const std::string none = Saved(GetPathTDR(), &path);
    EXPECT_EQ(12u, none.size());
    EXPECT_EQ(0, Load(GetPathTDR(), none, read.Data()));  // in place of the path that is there
    EXPECT_EQ(nullptr, read.As<Path>());
    // The size is given because the text holds zero bytes and would otherwise end after PTH0.
    const std::string noShare("PTH0\0\0\0\4\0\3\0\0", 12);
    EXPECT_EQ(0, Load(GetPathTDR(), noShare, read.Data()));
    EXPECT_EQ(0u, GetPathTDR().VerifyData(read.Data())) << "it leads nowhere, but is sound";
}

TEST(DataCopyTest, ArraySizesThatCannotBeAreRefused) {
    // The product is 2 to the 90th, far beyond 32 bits; one dimension alone still fits.
    const int32_t sizes[] = {1 << 30, 1 << 30, 1 << 30};
    int32_t overflow = 0;
    NArrayElts(3, sizes, &overflow);
    EXPECT_TRUE(overflow);
    EXPECT_EQ(1 << 30, NArrayElts(1, sizes, &overflow));

    // Four bytes for the count and eight for the single element, which is the size that the copy
    // must have too.
    AutoDSHandle<> source(DSNewHClr(4 + 8));
    const int32_t count = 1;
    std::memcpy(*source, &count, 4);
    UHandle copy = nullptr;
    EXPECT_EQ(0, CopyFlatArray(4, source.Get(), &copy, 1, 8));
    EXPECT_EQ(12, DSGetHandleSize(copy));
    // A null source replaces the earlier copy by null.
    EXPECT_EQ(0, CopyFlatArray(4, nullptr, &copy, 1, 8));
    EXPECT_EQ(nullptr, copy);
}

}  // namespace
