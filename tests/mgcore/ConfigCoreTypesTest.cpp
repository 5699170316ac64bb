/*
 * Turns setting texts into values and back through the type codes, and checks the text that comes
 * out, the state of the target after a failure and the handling of separators and quotes. Most
 * tests go through Again, which parses a text into a value and formats that value. The list tests
 * reuse one target on purpose, since a parse may replace, extend or empty what is there. The last
 * test repeats the round trip with random texts.
 */
#include "mgcore/ConfigCoreTypes.h"

#include <clocale>
#include <cstring>
#include <list>

#include "ConfigFixture.h"
#include "FuzzTexts.h"
#include "Texts.h"
#include "mgcore/ConfigTypeRegistry.h"
#include "mgcore/PathRef.h"

namespace {

using Texts = std::vector<std::string>;

class ConfigCoreTypesTest : public ConfigTest {
protected:
    // The text of the value that another text gives, or the error.
    template <class T>
    std::string Again(const char* type, const std::string& text, T* value, const void* written = nullptr) {
        // The four letters copied in memory order give the same number as FourCC, which the fuzz
        // test relies on when it compares the two.
        uint32_t code;
        std::memcpy(&code, type, 4);
        // An error comes back as its decimal number, so an expected "21" stands for a text that
        // was refused.
        if (MgErr err = Config().ParseValue(code, text, value)) return std::to_string(err);
        std::string result;
        EXPECT_EQ(0, Config().FormatValue(code, written ? written : value, &result));
        return result;
    }
};

}  // namespace

TEST_F(ConfigCoreTypesTest, PlainValuesReadAndWriteTheirTexts) {
    // A number may have other characters after it ("12abc" gives 12), but it must fit: 4294967296
    // is 2 to the 32nd and is refused.
    const struct {
        const char* type;
        const char* text;
        const char* written;
    } cases[] = {
        {"Bool", "YES", "True"},      {"Bool", "On", "True"},           {"Bool", "false", "False"},
        {"Bool", "1", "21"},          {"I32 ", "12abc", "12"},          {"I32 ", " -7", "-7"},
        {"I32 ", "abc", "21"},        {"I32 ", "4294967296", "21"},     {"F32 ", " +1.5x", "1.500000"},
        {"F32 ", "2,25", "2.250000"}, {"F32 ", "-1e3", "-1000.000000"}, {"F32 ", "x", "21"},
    };
    // A German locale has a decimal comma, yet the written text must keep its point. If the locale
    // isn't installed, setlocale changes nothing and the second round repeats the first.
    for (const char* locale : {"C", "de_DE.UTF-8"}) {
        setlocale(LC_ALL, locale);
        for (const auto& c : cases) {
            int32_t value = 0;
            EXPECT_EQ(c.written, Again(c.type, c.text, &value)) << c.type << " " << c.text;
        }
    }
    // The locale belongs to the whole process, so later tests would inherit it.
    setlocale(LC_ALL, "C");
}

TEST_F(ConfigCoreTypesTest, StringsOfEveryKindGetQuotes) {
    // One more than the 255 characters that the length byte of a PStr can count.
    const std::string tooLong(256, 'x');
    std::string text;
    EXPECT_EQ("\"a b\"", Again("NStr", "\"a b\"", &text));

    // One zero byte is an empty PStr. The parse resizes the handle to 4 bytes, the length and "a
    // b", and the refused text further down leaves that value alone.
    AutoDSHandle<PStr*> shortText(reinterpret_cast<PStr*>(DSNewHClr(1)));
    EXPECT_EQ("\"a b\"", Again("PStr", "'a b'", shortText.Get()));
    EXPECT_EQ(4, DSGetHandleSize(*shortText.UVar()));
    EXPECT_EQ("21", Again("PStr", tooLong, shortText.Get()));
    EXPECT_EQ("a b", StrOf(*shortText));

    ShortText buffer;
    // P255 takes the address of a pointer to a fixed buffer, where PStr takes a handle.
    PStr pointer = buffer;
    EXPECT_EQ("\"\"", Again("P255", "\"", &pointer));
    EXPECT_EQ("21", Again("P255", tooLong, &pointer));

    LongText longText;
    // LStr is parsed through the address of the handle but formatted from the handle itself.
    EXPECT_EQ(0, Config().ParseValue(FourCC("LStr"), tooLong, longText.Var()));
    EXPECT_EQ(tooLong, longText.Str());
    EXPECT_EQ(0, Config().FormatValue(FourCC("LStr"), longText.Get(), &text));
    EXPECT_EQ("\"" + tooLong + "\"", text);
}

TEST_F(ConfigCoreTypesTest, ListsKeepTheirItems) {
    AutoDSHandle<CPStrHandle> list;
    CPStrSetEmptyCount(list.Var(), 0);
    EXPECT_EQ(R"("a::b")", Again("CPSt", R"("a::b")", list.Get()));
    EXPECT_EQ(3, (*list)->cnt);
    EXPECT_EQ(R"("a\:b\\:")", Again("ECPS", R"("\a\:b\\:")", list.Get()));
    EXPECT_EQ(2, (*list)->cnt);
    EXPECT_EQ("a:b\\", StrOf(CPStrIndex(list.Get(), 0)));
    EXPECT_EQ("21", Again("CPSt", "a:" + std::string(256, 'x'), list.Get()));
    EXPECT_EQ(2, (*list)->cnt);

    Texts texts = {"old"};
    EXPECT_EQ("\"\"", Again("NStV", "\"\"", &texts));
    EXPECT_EQ(Texts{""}, texts);
    EXPECT_EQ(R"(":a\:")", Again("ENSV", R"(a\:)", &texts));  // adds

    // Four zero bytes are a list with a count of 0.
    AutoDSHandle<int32_t**> numbers(reinterpret_cast<int32_t**>(DSNewHClr(4)));
    // Blanks separate numbers as colons do, and empty places are skipped.
    EXPECT_EQ("1:-2:3", Again("I32L", " 1: :-2 3:", numbers.Get()));
    EXPECT_EQ("", Again("I32L", "", numbers.Get()));
    // Gives the list an item, so that the count of 0 below shows that a refused text empties it. A
    // CPSt list keeps its old items in that case.
    Again("I32L", "5", numbers.Get());
    EXPECT_EQ("21", Again("I32L", "1:x", numbers.Get()));
    EXPECT_EQ(0, (*numbers)[0]);
}

TEST_F(ConfigCoreTypesTest, PathsAndTheirLists) {
    PathRef path;
    for (const char* text : {"/a/b", "\"/a/b \"", "a b"}) EXPECT_EQ(text, Again("Path", text, &path));
    Path made = nullptr;
    EXPECT_EQ("/a/b", Again("Pthp", "/a/b", &made));
    FDestroyPath(&made);

    AutoDSHandle<PathListHandle> list(reinterpret_cast<PathListHandle>(DSNewHClr(8)));
    // Blanks before a path and empty places are dropped, which leaves "/a b" and "/c".
    EXPECT_EQ("\"/a b:/c\"", Again("PLst", "\": /a b:: /c:\"", list.Get()));
    EXPECT_EQ(2, (*list)->cnt);
    EXPECT_EQ("\"\"", Again("PLst", "\"\"", list.Get()));

    std::list<PathRef> paths(1, PathRef("/x", PathRefFormatUnix()));
    // PRfL adds to the paths that are there, while PLst replaces them.
    EXPECT_EQ("\"/x:/a:/b\"", Again("PRfL", "/a:/b", &paths));
}

TEST_F(ConfigCoreTypesTest, PathsInListsMayHoldColonsAndBackslashes) {
    std::list<PathRef> paths = {PathRef("/a\nb", PathRefFormatUnix()), PathRef("/10:30/a", PathRefFormatUnix()),
                                PathRef("/b\\", PathRefFormatUnix()), PathRef("/c\\:d\\e", PathRefFormatUnix())};
    std::string text;
    // Succeeds although one path has a line break; that one is left out, and three are read back.
    ASSERT_EQ(0, Config().FormatValue(FourCC("PRfL"), &paths, &text));
    std::list<PathRef> unkept;
    unkept.splice(unkept.end(), paths, paths.begin());  // no line of a file can hold it
    std::string nothing;
    EXPECT_EQ(0, Config().FormatValue(FourCC("PRfL"), &unkept, &nothing));
    EXPECT_EQ("", nothing) << "which removes the setting";
    std::list<PathRef> read;
    ASSERT_EQ(0, Config().ParseValue(FourCC("PRfL"), text, &read)) << text;
    ASSERT_EQ(3u, read.size()) << text;
    for (auto path = paths.begin(), again = read.begin(); path != paths.end(); ++path, ++again)
        EXPECT_EQ(path->ToString(), again->ToString()) << text;

    AutoDSHandle<PathListHandle> list(reinterpret_cast<PathListHandle>(DSNewHClr(8)));
    // Both list types use the same escapes, so a text written by one is read by the other.
    EXPECT_EQ(text, Again("PLst", text, list.Get()));
    EXPECT_EQ(3, (*list)->cnt);
    Again("PLst", "", list.Get());
}

TEST_F(ConfigCoreTypesTest, TheFirstRegistrationOfATypeStays) {
    const auto refuse = [](const std::string&, void*) -> MgErr { return 99; };
    EXPECT_EQ(kErrGeneric, CfgRegisterType(FourCC("Bool"), refuse, nullptr));
    int32_t value = 0;
    // Still reads "on", so the refused registration above has not replaced the parser.
    EXPECT_EQ(0, CfgParseValue(3, "on", &value));  // another code of the same type
    EXPECT_EQ(0, CfgRegisterType(FourCC("Mine"), refuse, nullptr));
    EXPECT_EQ(99, CfgParseValue(FourCC("Mine"), "", &value));
    EXPECT_EQ(0, CfgUnregisterType(FourCC("Mine")));
    EXPECT_EQ(kErrUnknownSettingType, CfgParseValue(FourCC("Mine"), "", &value));
}

// What a text gives, whoever wrote it, reads as the same again once it is written.
TEST_F(ConfigCoreTypesTest, FuzzedTextsMakeValuesThatStay) {
    // Holds separators, quotes and numbers at the edge: 2147483648 is one too many for an int32_t.
    constexpr std::string_view kPieces[] = {"1",  "-2",  "2147483648", "True", ":",        "\\",
                                            "\"", "'",   "/",          "/a",   "..",       " ",
                                            "\t", ",",   ".",          "e9",   "\xC3\xA9", "abcdefghijklmnopqrstuvwxyz",
                                            "~",  "PTH0"};
    Fuzz(4000, [&](FuzzRandom& random) {
        const std::string text = AnyText(kPieces, 16, random);
        for (const char* type : {"CPSt", "ECPS", "LStr", "PStr", "PLst", "Pthp", "I32L"}) {
            uint32_t code;
            std::memcpy(&code, type, 4);
            const bool isPath = code == FourCC("Pthp");
            Path path = nullptr;
            AutoDSHandle<> value(DSNewHClr(16));
            // The types want different targets: Pthp the address of a Path, LStr the address of a
            // handle, the rest the handle itself.
            void* const target = isPath                   ? static_cast<void*>(&path)
                                 : code == FourCC("LStr") ? static_cast<void*>(value.Var())
                                                          : value.Get();
            const auto format = [&](std::string* to) {
                return Config().FormatValue(code, code == FourCC("LStr") ? value.Get() : target, to);
            };
            std::string once, twice;
            // Compares the two written texts and not the first with its source, because writing
            // tidies: " 1: :-2 3:" becomes "1:-2:3".
            if (!Config().ParseValue(code, text, target)) {
                EXPECT_EQ(0, format(&once)) << type;
                EXPECT_EQ(0, Config().ParseValue(code, once, target)) << type << ' ' << text;
                EXPECT_EQ(0, format(&twice));
                EXPECT_EQ(once, twice) << type << " of " << text;
            }
            FDestroyPath(&path);
            // The paths in a PLst have to be destroyed one by one. The count goes down with each,
            // so the list doesn't name a destroyed path.
            if (code != FourCC("PLst")) continue;
            auto& list = *reinterpret_cast<PathList*>(*value.Get());
            while (list.cnt > 0) FDestroyPath(&list.elt[--list.cnt]);
        }
    });
}
