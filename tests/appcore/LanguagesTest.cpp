/*
 * Checks which language ChooseLanguage settles on when the command line, the settings and the
 * application's own file have different wishes. A language counts as installed when its folder
 * holds the file of texts; English has its texts in the main folder. Both tests write the wish,
 * call ChooseLanguage and compare the name it fills in. The command line and the language code
 * belong to the whole process, so the fixture puts them back.
 */
#include "appcore/Languages.h"

#include "ConfigFixture.h"
#include "mgcore/ApplicationLanguage.h"
#include "mgcore/PathTexts.h"
#include "mgcore/ProcessLocations.h"
#include "mgcore/ResourceManager.h"

using namespace std::string_literals;

namespace {

class LanguagesTest : public ConfigTest {
protected:
    // A failed ASSERT leaves a test early; the destructor still runs and cleans up for the next
    // one.
    ~LanguagesTest() override {
        ClearCommandLine();
        ApplicationLanguageCode = kLanguageEnglish;
    }
};

TEST_F(LanguagesTest, TheChosenOneNeedsTextsOfItsOwn) {
    // Both folders exist, but only German gets texts, so asking for Klingon falls back to the
    // language in the settings.
    for (const char* const language : {"German", "Klingon"}) std::filesystem::create_directory(folder / language);
    folder.Write("German/texts", "");
    Put("[testRT]\nAppLanguage=\"german\"\n");
    char name[32];
    const struct {
        const char* word;
        const char* name;
        uint32_t code;
        std::string file;
    } kCases[] = {{nullptr, "German", kLanguageGerman, folder / "German/texts"},
                  {"English", "English", kLanguageEnglish, folder / "texts"},
                  {"French", "German", kLanguageGerman, folder / "German/texts"},
                  {"Klingon", "German", kLanguageGerman, folder / "German/texts"}};
    for (const auto& c : kCases) {
        char app[] = "app", option[] = "-lang";
        char* words[] = {app, option, const_cast<char*>(c.word), nullptr};
        // Without a word the count is 1, so "-lang" is not seen. The words are local to this turn,
        // which is why the command line is cleared before it ends.
        SetCommandLine(c.word ? 3 : 1, words);
        EXPECT_EQ(c.file, ChooseLanguage(P(folder / ""), "texts", name).ToString(PathRefFormatUnix()));
        EXPECT_STREQ(c.name, name);
        EXPECT_EQ(c.code, ApplicationLanguageCode);
        ClearCommandLine();
    }
}

// Its usual language, and then those that it names, as far as they are installed.
TEST_F(LanguagesTest, ABuiltApplicationNamesItsLanguages) {
    for (const char* const language : {"German", "French"}) {
        std::filesystem::create_directory(folder / language);
        folder.Write(language + std::string("/texts"), "");
    }
    char name[32];
    // The data begins with a count in two bytes, followed by names that each have their length in
    // front. In "\0\3\6German\6German\7English" the first is the usual language, and the other two
    // are those it names. The zero byte at the start is why these are strings with a length.
    const struct {
        std::string own;
        const char* wanted;
        const char* name;
    } kCases[] = {{"\0\1\6German"s, nullptr, "German"},
                  {"\0\1\6German"s, "French", "French"},  // it names no others: all that are there
                  {"\0\3\6German\6German\7English"s, "French", "German"},
                  {"\0\3\6German\6German\7English"s, "english", "English"},
                  {"\0\2\6Korean\6French"s, nullptr, "French"},
                  {"\0\3\6Korean\6Korean\6French"s, nullptr, "English"}};
    EXPECT_EQ(0, GetResourceManagerService()->Acquire());
    // Tells the process which file is the application, so that its languages are looked for there.
    SetProgramFile((folder / "app").c_str());
    for (const auto& c : kCases) {
        const AutoPath path(P(folder / "app"));
        uint32_t file = 0;
        ASSERT_EQ(0, RCreateFile(path, 1, 0, 0, 0644));
        ASSERT_EQ(0, ROpenFile(path, 0, &file, nullptr, nullptr));
        EXPECT_EQ(0, RFReadWrite(file).AddFromPtr(c.own.data(), uint32_t(c.own.size()), FourCC("LANG"), 0, nullptr));
        // The file is closed before the choice, so that it is complete when it is read.
        ASSERT_EQ(0, RCloseFile(file));
        char app[] = "app", option[] = "-lang";
        char* words[] = {app, option, const_cast<char*>(c.wanted), nullptr};
        SetCommandLine(c.wanted ? 3 : 1, words);
        ChooseLanguage(P(folder / ""), "texts", name);
        EXPECT_STREQ(c.name, name) << c.own;
        ClearCommandLine();
    }
    SetProgramFile(nullptr);
    EXPECT_EQ(0, GetResourceManagerService()->Release());
}

}  // namespace
