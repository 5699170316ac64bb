/*
 * Writes small error text documents to a temporary folder, loads them into an ErrorCodeCache and
 * checks what can be looked up by code and by family. Loading adds to what the cache holds, so
 * texts for one code pile up across documents until Clear is called. The fixture starts the core
 * services for each test and stops them at its end.
 */
#include "execsupp/ErrorCodeCache.h"

#include "FuzzTexts.h"
#include "TempFolder.h"
#include "TestApp.h"
#include "Texts.h"
#include "mgcore/CoreServices.h"
#include "mgcore/ResFiles.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/ServiceRegistry.h"

namespace {

class ErrorCodeCacheTest : public testing::Test {
protected:
    ErrorCodeCacheTest() { EXPECT_EQ(0, StartCoreServices()); }
    ~ErrorCodeCacheTest() override {
        // Members are destroyed only after this body, so the cache has to drop its contents here,
        // while the services still run.
        cache.Clear();
        StopCoreServices();
    }
    int32_t Load(std::initializer_list<std::string> documents) {
        ErrorCodeCache::PathVec paths;
        for (const std::string& text : documents) {
            const std::string name = std::to_string(m_files++);
            // The text "missing" writes no file but still passes its path on, which tests a file
            // that can't be opened. The counter gives each document a new name, so a second Load
            // never overwrites an earlier file.
            if (text != "missing") folder.Write(name, text);
            paths.emplace_back(folder / name, PathRefFormatUnix());
        }
        return cache.LoadFiles(paths);
    }
    static std::string Document(const std::string& body) {
        // Mixes the line ends \r\n, \r and \n, so each of them must be recognised. The line behind
        // the closing tag must not count as a stray one.
        return "<?xml version=\"1.0\" encoding=\"x\"?>\r\n<zddocument>\r" + body + "</zddocument>\nrest\n";
    }
    static std::string Family(const std::string& name, const std::string& displayName) {
        return "<zdcomment>\nabout\n<zdfamily familyname=\"" + name + "\" displayname = \"" + displayName +
               "\"/>\n</zdcomment>\n";
    }
    static std::string Entry(const std::string& code, const std::string& text) {
        return "<zderror code=\"" + code + "\">\n" + text + "\n</zderror>\n";
    }

    TempFolder folder;
    // The arguments are the family for documents that name none, the separator between texts of
    // one code, and the one between display names of one family.
    ErrorCodeCache cache{"Other", "\n==\n", ", "};

private:
    int m_files = 0;
};

}  // namespace

TEST_F(ErrorCodeCacheTest, DocumentsAddToEachOther) {
    EXPECT_EQ(0, Load({Document(Entry("7", "no family") + Family("M", "Motors") + Entry(" -5", "\na\n\nb  ")),
                       Document(Family("M", "Engines") + Entry("-5", "c")),
                       Document(Family("A", "All") + Entry("-5", "d"))}));
    // Family A comes first although it was loaded last; within M the texts keep their load order.
    // Outer blanks and newlines are trimmed from "\na\n\nb  ", but the empty line inside stays.
    EXPECT_EQ("d\n==\na\n\nb\n==\nc", cache.GetErrorText(-5));
    EXPECT_EQ("no family", cache.GetErrorText(7));
    EXPECT_EQ("???", cache.GetErrorText(8));
    EXPECT_EQ(nullptr, cache.GetErrorTextHandle(8));
    EXPECT_EQ(LongText(cache.GetErrorText(-5)).Str(), LongText(cache.GetErrorText(-5)).Str());

    std::vector<std::string> names;
    cache.GetFamilyDisplayNames(&names);
    EXPECT_EQ((std::vector<std::string>{"All", "Motors, Engines", "Other"}), names);
    EXPECT_EQ("M", cache.GetFamilyName("Motors, Engines"));
    EXPECT_EQ(2, cache.CountFamiliesWithCode(-5));
    ErrorCodeCache::CodeTexts codes;
    EXPECT_EQ(2, cache.GetCodesInFamily("M", &codes));
    // Only the texts of M are joined here, without the "d" that family A adds above.
    EXPECT_EQ("a\n\nb\n==\nc", codes[1].second);
    // Family names are matched by case.
    EXPECT_EQ(0, cache.GetNumCodesInFamily("m"));
}

TEST_F(ErrorCodeCacheTest, BadPiecesAreLeftOut) {
    const std::string good = Entry("1", "one");
    const struct {
        const char* what;
        std::string document;
        int32_t status;
        // A bad piece gives status 4 but doesn't stop the entries behind it from loading. A file
        // that doesn't open with the two expected lines is passed over with status 0. The cut at
        // 70 characters falls inside "one", after "on", so that entry is never closed and is
        // dropped.
        size_t entries;
    } cases[] = {
        {"missing", "missing", 3, 0},
        {"nothing: an editor has marked it as UTF-8", "\xEF\xBB\xBF" + Document(good), 0, 1},
        {"no first line", "<zddocument>\n" + good, 0, 0},
        {"a second line too many", "<?xml version=\"1.0\"?>\n\n<zddocument>\n" + good, 0, 0},
        {"no number", Document(Entry("x", "text") + good), 4, 1},
        {"too large a number", Document(Entry("99999999999", "text") + good), 4, 1},
        {"a stray line", Document("stray\n" + good), 4, 1},
        {"cut off", Document(good).substr(0, 70), 4, 0},
        {"a family after it", Document("stray\n" + Family("M", "M") + good), 0, 1},
        {"an empty file", "", 0, 0},
    };
    for (const auto& c : cases) {
        cache.Clear();
        EXPECT_EQ(c.status, Load({c.document})) << c.what;
        EXPECT_EQ(c.entries, cache.GetNumEntries()) << c.what;
    }
}

TEST_F(ErrorCodeCacheTest, TheApplicationNamesTheFamilyOfTheRest) {
    TestApp app;
    ASSERT_EQ(0, GetResourceManagerService()->Acquire());
    ASSERT_EQ(0, RCreateMemFile(&app.resFile, 0, 0));
    // The text is a Pascal string whose first byte is its length, 6. It changes only the display
    // name: looking up "Andere" still leads to the family name "Other".
    EXPECT_EQ(0, RAdd(HandleOf("\6Andere"), app.resFile, FourCC("STR "), 1500, nullptr));
    Load({Document(Entry("1", "one"))});
    EXPECT_EQ("Other", cache.GetFamilyName("Andere"));
    RCloseFile(app.resFile);
    GetResourceManagerService()->Release();
}

TEST_F(ErrorCodeCacheTest, TextsThatAreSetAreFound) {
    Load({Document(Family("M", "M") + Entry("1", "one"))});
    // Returns 1 when the code was already there and 0 when it is new; a new code goes to the
    // family "Other".
    EXPECT_EQ(1, cache.SetErrorText(1, "uno"));
    EXPECT_EQ(0, cache.SetErrorText(2, "due"));
    EXPECT_EQ("uno", cache.GetErrorText(1));
    EXPECT_EQ("due", cache.GetErrorText(2));
    EXPECT_EQ(1, cache.GetNumCodesInFamily("Other"));
}

TEST_F(ErrorCodeCacheTest, FuzzedDocumentsDoNoHarm) {
    const std::string sound = Document(Entry("7", "no family") + Family("M", "Motors") + Entry(" -5", "\na\n\nb  ") +
                                       Family("A", "All") + Entry("-5", "d"));
    const PathRef own(folder.Write("sound", sound), PathRefFormatUnix());
    Fuzz(2000, [&](FuzzRandom& random) {
        cache.Clear();
        const std::string text = Rearranged(sound, "\n<\"", random);
        std::filesystem::remove(folder / "fuzzed");  // to cut a file takes longer
        // The sound file is loaded second, so code 7 must be found whatever the damaged one has
        // left in the cache. The check searches for the text instead of comparing it, as the
        // damaged file may add more to the same code.
        cache.LoadFiles({PathRef(folder.Write("fuzzed", text), PathRefFormatUnix()), own});
        EXPECT_TRUE(cache.GetErrorText(7).find("no family") != std::string::npos) << text;
        std::vector<std::string> names;
        cache.GetFamilyDisplayNames(&names);
        // The results aren't compared; the lookups only have to get through whatever families the
        // damaged file has produced.
        for (const std::string& name : names) {
            ErrorCodeCache::CodeTexts codes;
            cache.GetCodesInFamily(cache.GetFamilyName(name), &codes);
        }
    });
}
