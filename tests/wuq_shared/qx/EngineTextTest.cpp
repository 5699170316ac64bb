/*
 * Converts text and paths between the strings of this library and the engine's handles, in both
 * directions. Bytes outside ASCII show which encoding was used, and the sizes of handles show the
 * layout in memory. Handles are kept in AutoDSHandle and AutoPath, or resized through a pointer to
 * the handle, since a conversion may replace it.
 */
#include "wuq_shared/qx/EngineText.h"

#include <functional>
#include <string>

#include "TempFolder.h"
#include "Texts.h"
#include "mgcore/PathTexts.h"
#include "wuq_shared/Exception.h"

namespace zd::pemso::qx {

// Turns the exception into its code. Exceptions of other types pass through and fail the test.
static MgErr CodeOf(const std::function<void()>& run) {
    try {
        run();
        return kErrNone;
    } catch (const QXErrorException& caught) {
        return caught.GetErrorCode();
    }
}

TEST(EngineTextTest, ReadsLongStringsInTheirEncoding) {
    // The first is one character in UTF-8. The second can never occur in UTF-8, so reading it as
    // such must throw, while the locale takes it byte by byte.
    const LongText accent("\xC3\xA9"), bytes("\xFF\xFE");
    EXPECT_STREQ(L"\u00E9", LStrToWide(accent.Get(), kUtf8Text).CStr());
    EXPECT_THROW(LStrToWide(bytes.Get(), kUtf8Text), exception::InvalidSequence);
    EXPECT_STREQ(L"\u00FF\u00FE", LStrToWide(bytes.Get(), kLocaleText).CStr());  // the tests run in the "C" locale
    // Bytes that are UTF-8 already come out unchanged in either encoding, not encoded twice.
    EXPECT_STREQ("\xC3\xA9", LStrToUtf8(accent.Get(), kLocaleText).CStr());
    EXPECT_STREQ("\xC3\xA9", LStrToUtf8(accent.Get(), kUtf8Text).CStr());
    EXPECT_STREQ("\xC3\xA9", LStrToString(accent.Get()).CStr());
    EXPECT_TRUE(LStrToString(nullptr).IsEmpty());
    EXPECT_EQ(2, IsUtf8Locale(kLocaleText));
}

TEST(EngineTextTest, WritesLongStrings) {
    AutoDSHandle<LStrHandle> text;
    WideToLStr(L"abc", text.Var());
    EXPECT_EQ("abc", StrOf(text.Get()));
    // The length is given because the text has a zero inside. The handle then has 4 bytes for the
    // length and 3 for the text.
    CopyToLStr(NarrowString("a\0b", 3), text.Var());
    EXPECT_EQ(std::string("a\0b", 3), StrOf(text.Get()));
    EXPECT_EQ(7, DSGetHandleSize(reinterpret_cast<UHandle>(text.Get())));
}

TEST(EngineTextTest, ArraysOfStringsBothWays) {
    LStrArrayHandle array = nullptr;
    StringsToLStrArray({}, &array);
    // Even an empty array has a handle of 8 bytes, for the count and its padding.
    EXPECT_EQ(8, DSGetHandleSize(reinterpret_cast<UHandle>(array)));
    Vector<NarrowString> strings;
    for (const char* text : {"a", "", "ccc", "d", "e"}) strings.Append(text);
    StringsToLStrArray(strings, &array);
    // Shrinks the array from five strings to three: 8 + 3 * 8 = 32 bytes, with 8 for each handle.
    strings.Erase(strings.begin() + 3, strings.end());
    StringsToLStrArray(strings, &array);
    EXPECT_EQ(32, DSGetHandleSize(reinterpret_cast<UHandle>(array)));
    // Appends to the three strings that are left, which makes six; a null array adds none.
    LStrArrayToStrings(array, &strings);
    LStrArrayToStrings(nullptr, &strings);
    ASSERT_EQ(6u, strings.Count());
    EXPECT_STREQ("ccc", strings[5].CStr());
    LStrArraySetSize(&array, 0);
}

TEST(EngineTextTest, PathsBothWays) {
    // Both ways to write a path must agree for these.
    for (int32_t mode : {kDisplayPath, kFileSystemPath}) {
        AutoPath path;
        StringToPath("/tmp/a b", path.Var(), mode);
        EXPECT_STREQ("/tmp/a b", PathToString(path, mode).CStr());
        EXPECT_STREQ(L"/tmp/a b", PathToWide(path, kByLocale, mode).CStr());
        WideToPath(L"/tmp/c", path.Var(), mode);
        EXPECT_STREQ("/tmp/c", PathToUtf8(path, kLocaleText, mode).CStr());
        Utf8ToPath(Utf8String("/tmp/\xC3\xA9"), kUtf8Text, path.Var(), mode);
        EXPECT_STREQ(L"/tmp/\u00E9", PathToWide(path, kUtf8Text, mode).CStr());
    }
    EXPECT_EQ(kErrBadArg, CodeOf([] { StringToPath("/tmp", nullptr, kDisplayPath); }));
    EXPECT_EQ(kErrBadArg, CodeOf([] { PathToString(nullptr, kFileSystemPath); }));
}

TEST(EngineTextTest, FindsFiles) {
    const TempFolder folder;
    EXPECT_EQ(1, FileExistsInArchiveOrLibrary(AutoPath(P(folder.Write("a", "")))));
    EXPECT_EQ(0, FileExistsInArchiveOrLibrary(AutoPath(P(folder / "b"))));
    // A null path counts as a missing file here, whereas PathToString refuses it.
    EXPECT_EQ(0, FileExistsInArchiveOrLibrary(nullptr));
}

}  // namespace zd::pemso::qx
