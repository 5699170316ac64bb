#include "extcode/ExternalCode.h"

#include <gtest/gtest.h>
#include <libintl.h>

#include <cerrno>
#include <clocale>
#include <cstdlib>
#include <cstring>

#include "CompiledLibrary.h"
#include "DebugCapture.h"
#include "TestApp.h"
#include "Texts.h"
#include "qxrt/Errors.h"

namespace {

TEST(ExternalCodeTest, FindsLibrariesUnderOtherNames) {
    const TestApp app;
    const TempFolder folder;
    Compile(folder, "libtwice.so",
            "extern \"C\" int twice(int x) { return 2 * x; } int baz(int) { return 1; } int baz(char) { return 2; } "
            "namespace n { int inner() { return 3; } }");
    ShortText error;
    for (const char* name : {"libtwice.so", "twice.so", "twice.dll"}) {
        ExtLib_t* library = nullptr;
        ASSERT_EQ(0, LoadExternalLib((folder / name).c_str(), &library, error)) << error.Str();
        ExtProc function = nullptr;
        ASSERT_EQ(0, LoadExternalFunc("_twice@4", library, &function));
        EXPECT_EQ(42, reinterpret_cast<int (*)(int)>(function)(21));
        EXPECT_EQ(kErrNotInFile, LoadExternalFunc("QXDLLStatus", library, &function));
        EXPECT_EQ(nullptr, function);
        UnloadExternalLib(library);
    }
    ExtLib_t* const empty = reinterpret_cast<ExtLib_t*>(1);  // a host has no functions there
    ExtProc none;
    EXPECT_EQ(kErrNotInFile, LoadExternalFunc("twice", empty, &none));
    UnloadExternalLib(empty);

    CPStrHandle names = nullptr;
    LStrArrayHandle symbols = nullptr;
    ASSERT_EQ(0, ListExternalLibFunctions((folder / "libtwice.so").c_str(), &names, &symbols));
    std::string all;
    for (int32_t i = 0; i < (*names)->cnt; i++)
        all += StrOf(CPStrIndex(names, i)) + "=" + StrOf((*symbols)->elt[i]) + " ";
    EXPECT_NE(std::string::npos, all.find("baz=_Z3bazc baz-2=_Z3bazi ")) << all;
    EXPECT_NE(std::string::npos, all.find("twice=twice ")) << all;
    EXPECT_EQ(std::string::npos, all.find("inner")) << all;
    DSDisposeHandle(reinterpret_cast<UHandle>(names));
    LStrArraySetSize(&symbols, 0);
}

// The system's texts in the language "de", with a single one that is translated.
class OtherLanguage {
public:
    explicit OtherLanguage(const TempFolder& folder) : m_folder(bindtextdomain("libc", nullptr)) {
        const std::string text = "No such file or directory", other = "nicht gefunden";
        const auto words = [](std::initializer_list<uint32_t> all) {
            return std::string(reinterpret_cast<const char*>(all.begin()), 4 * all.size());
        };
        std::filesystem::create_directories(folder / "de/LC_MESSAGES");
        const auto size = static_cast<uint32_t>(text.size()), otherSize = static_cast<uint32_t>(other.size());
        folder.Write("de/LC_MESSAGES/libc.mo", words({0x950412DE, 0, 1, 28, 36, 0, 0, size, 44, otherSize, 45 + size}) +
                                                   text + '\0' + other + '\0');
        setenv("LANGUAGE", "de", 1);
        bindtextdomain("libc", folder.Path().c_str());
        setlocale(LC_MESSAGES, "C.UTF-8");
        EXPECT_STREQ(other.c_str(), std::strerror(ENOENT));
    }
    ~OtherLanguage() {
        unsetenv("LANGUAGE");
        bindtextdomain("libc", m_folder.c_str());
        setlocale(LC_MESSAGES, "C");
    }
    OtherLanguage(const OtherLanguage&) = delete;
    OtherLanguage& operator=(const OtherLanguage&) = delete;

private:
    const std::string m_folder;
};

// The system's loader ends the process when it reads behind the end of a file.
TEST(ExternalCodeTest, HalfACopyOfALibraryIsRefused) {
    const TestApp app;
    const TempFolder folder;
    Compile(folder, "libwhole.so", "int table[100000] = {1}; extern \"C\" int sum() { return table[0]; }");
    const std::string whole = folder.Read("libwhole.so");
    for (const size_t size : {size_t{0}, size_t{10}, size_t{100}, size_t{5000}, whole.size() / 2}) {
        ExtLib_t* library;
        ShortText error;
        folder.Write("libhalf.so", whole.substr(0, size));
        EXPECT_EQ(kErrWrongFileType, LoadExternalLib((folder / "half.dll").c_str(), &library, error)) << size;
        EXPECT_EQ(folder / "libhalf.so: only a part of the file is there", error.Str());
    }
    // Something else of its name doesn't hide the whole one.
    folder.Write("libhalf.so", whole);
    for (const char* const text : {"", "INPUT(libhalf.so)"}) {
        ExtLib_t* library;
        folder.Write("half.so", text);
        EXPECT_EQ(0, LoadExternalLib((folder / "half.dll").c_str(), &library, nullptr)) << text;
        UnloadExternalLib(library);
    }
}

TEST(ExternalCodeTest, SaysWhyALibraryDoesNotLoad) {
    const TestApp app;
    const TempFolder folder;
    folder.Write("text.so", "this is no library, though it is long enough to have a header of one");
    Compile(folder, "libneeded.so", "extern \"C\" void needed() {}");
    Compile(folder, "libneeds.so", "extern \"C\" void needed(); extern \"C\" void needs() { needed(); }",
            "-L'" + (folder / "") + "' -lneeded");
    std::remove((folder / "libneeded.so").c_str());
    DebugCapture capture;
    const struct {
        const char* name;
        MgErr err;
        const char* text;
    } cases[] = {{"none.so", kErrNotFound, "none.so"},
                 {"text.so", kErrNotFound, "text.so"},
                 {"libneeds.so", kErrWrongFileType, "libneeded.so"}};
    const auto check = [&] {
        for (const auto& c : cases) {
            ExtLib_t* library;
            ShortText error;
            EXPECT_EQ(c.err, LoadExternalLib((folder / c.name).c_str(), &library, error)) << c.name;
            EXPECT_EQ(nullptr, library);
            EXPECT_NE(std::string::npos, error.Str().find(c.text)) << error.Str();
        }
    };
    check();
    {
        const OtherLanguage german(folder);
        check();
    }
    CPStrHandle names = nullptr;
    LStrArrayHandle symbols = nullptr;
    EXPECT_EQ(53, ListExternalLibFunctions((folder / "text.so").c_str(), &names, &symbols));
    EXPECT_EQ(kErrNotFound, FindExternalLibFile("libnobodyhasthis.so"));
    EXPECT_EQ(0, FindExternalLibFile("ld-linux-x86-64.so.2") && FindExternalLibFile("x86_64-linux-gnu/libc.so.6"));
}

}  // namespace
