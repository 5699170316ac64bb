// Paths, files, settings, and libraries that are loaded from them.
#include "wuq_shared/osdep/Files.h"

#include <unistd.h>

#include <cstring>
#include <string>

#include "TempFolder.h"
#include "wuq_shared/Exception.h"
#include "wuq_shared/LoadTime.h"
#include "wuq_shared/osdep/Clock.h"
#include "wuq_shared/osdep/IniSettings.h"
#include "wuq_shared/osdep/SharedLibrary.h"
#include "wuq_shared/osdep/WideStr.h"

namespace zd::pemso::osdep {

TEST(SharedFilesTest, TakesPathsApart) {
    const struct {
        const wchar_t *path, *folder, *name;
    } cases[] = {
        {L"/usr/lib/x", L"/usr/lib", L"x"},
        {L"a//b", L"a", L"b"},
        {L"/a/", L"/a", L""},
        {L"/x", L"/", L"x"},
        {L"x", L"", L"x"},
        {L"//", L"//", L""},
        {L"", L"", L""},
        {L"//x", L"//", L"x"},
    };
    for (const auto& c : cases) {
        EXPECT_STREQ(c.folder, DirectoryName(WideString(c.path)).CStr()) << c.path;
        EXPECT_STREQ(c.name, FileName(WideString(c.path)).CStr()) << c.path;
    }
    const struct {
        const char *folder, *path, *joined;
    } joins[] = {{"/a", "b", "/a/b"}, {"/a/", "b", "/a/b"}, {"/a", "/b", "/b"}, {"", "b", "b"}, {"a", "", "a/"}};
    for (const auto& j : joins) EXPECT_STREQ(j.joined, JoinPath(NarrowString(j.folder), NarrowString(j.path)).CStr());
    EXPECT_STREQ(L"/tmp", AbsolutePath(L"/tmp").CStr());
    EXPECT_STREQ(GetCurrentDirectory().CStr(), AbsolutePath(L".").CStr());
    WideString empty;
    EXPECT_THROW(EnsureTrailingSeparator(&empty), exception::InvalidArgument);
}

TEST(SharedFilesTest, FindsTheProgram) {
    const WideString program = GetExePath();
    EXPECT_TRUE(IsRegularFile(program));
    EXPECT_STREQ(program.CStr(), (GetExeDirectory() + FileName(program)).CStr());
}

TEST(SharedFilesTest, TestsAndDeletesFiles) {
    const TempFolder folder;
    const WideString file(folder.Write("a", "1").c_str()), missing((folder / "b").c_str());
    EXPECT_TRUE(IsRegularFile(file));
    EXPECT_FALSE(IsRegularFile(missing));
    EXPECT_FALSE(IsRegularFile(WideString(folder.Path().c_str())));
    EXPECT_THROW(IsRegularFile(L"a"), exception::InvalidArgument);
    EXPECT_THROW(IsRegularFile(file + WideString(L"/x")), PosixError);
    EXPECT_TRUE(ReadRealTimeFlag((folder / "a").c_str()));

    DeleteFile(file, false);
    EXPECT_FALSE(IsRegularFile(file));
    DeleteFile(file, true);
    EXPECT_THROW(DeleteFile(file, false), PosixError);
    EXPECT_THROW(DeleteFile(L"a", false), exception::InvalidArgument);
}

TEST(IniSettingsTest, ReadsTypedValues) {
    const TempFolder folder;
    const std::string file = folder.Write("a.ini", "[Shared]\nSeconds=3\nOn=True\nOff=false\n[Zuldan]\nDefault=7\n");
    const IniSettings settings(file.c_str());
    uint32_t number = 1;
    bool flag = false;
    EXPECT_TRUE(settings.GetInt("Shared", "Seconds", &number));
    EXPECT_EQ(3u, number);
    EXPECT_TRUE(settings.GetInt("", "", &number));
    EXPECT_EQ(7u, number);
    EXPECT_TRUE(settings.GetBool("Shared", "On", &flag));
    EXPECT_TRUE(flag);
    EXPECT_FALSE(settings.GetInt("Shared", "On", &number));
    EXPECT_FALSE(settings.GetBool("Shared", "Seconds", &flag));
    EXPECT_FALSE(IniSettings("/no/such/file").GetBool("Shared", "On", &flag));
    EXPECT_TRUE(flag);

    EXPECT_TRUE(ReadShowReleaseAsserts(folder.Write("b.ini", "[NVE]\nShowReleaseAsserts=True\n").c_str()));
    EXPECT_FALSE(ReadShowReleaseAsserts(folder.Write("c.ini", "[NVE]\nShowReleaseAsserts=1\n").c_str()));
}

TEST(SharedLibraryTest, FindsSymbols) {
    EXPECT_STREQ(L"/opt/x/libfoo.so", NormalizeLibraryName(L"/opt/x/foo").CStr());
    EXPECT_STREQ(L"libfoo.so.13", NormalizeLibraryName(L"libfoo.so.13").CStr());
    EXPECT_STREQ(L"", NormalizeLibraryName(L"").CStr());

    const SharedLibrary library(L"libc.so.6", true);
    EXPECT_TRUE(library.IsLoaded());
    EXPECT_NE(nullptr, library.GetSymbol("strlen", false));
    EXPECT_EQ(nullptr, library.GetSymbol(WideString(L"no_such_symbol"), true));
    const SharedLibrary missing(L"no-such-library", true);
    EXPECT_FALSE(missing.IsLoaded());
    for (const SharedLibrary* where : {&library, &missing}) {
        try {
            where->GetSymbol("no_such_symbol", false);
            FAIL();
        } catch (const PosixError& caught) {
            EXPECT_EQ(0, caught.GetErrorCode());
            EXPECT_STRNE("", caught.what());
        }
    }
}

TEST(WideStrTest, CarriesItsLength) {
    WideStr text = WideStrAlloc(L"abc");
    EXPECT_EQ(3u, WideStrLength(text));
    EXPECT_STREQ(L"abc", text);
    WideStrHolder copy, taken;
    copy.Attach(text, false);
    taken.Attach(text, true);
    EXPECT_NE(text, copy.Get());
    EXPECT_EQ(text, taken.Get());
    taken.Clear();
    EXPECT_EQ(0u, taken.Length());
    EXPECT_STREQ(L"abc", copy.ToString().CStr());
    EXPECT_STREQ("abc", copy.ToNarrow().CStr());

    EXPECT_EQ(nullptr, WideStrAlloc(nullptr));
    WideStrFree(nullptr);
    EXPECT_EQ(nullptr, WideStrAllocLen(nullptr, 0x3FFFFFFF));
    WideStr unset = WideStrAllocLen(nullptr, 3);
    EXPECT_EQ(3u, WideStrLength(unset));
    EXPECT_EQ(0, unset[3]);
    WideStrFree(unset);
    EXPECT_LT(CompareWide(nullptr, L"a"), 0);
    EXPECT_EQ(0, WideStrCompareNoCase(L"aB", L"Ab"));
}

}  // namespace zd::pemso::osdep
