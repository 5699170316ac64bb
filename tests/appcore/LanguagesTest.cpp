#include "appcore/Languages.h"

#include "ConfigFixture.h"
#include "mgcore/ApplicationLanguage.h"
#include "mgcore/PathTexts.h"

namespace {

class LanguagesTest : public ConfigTest {
protected:
    ~LanguagesTest() override {
        ClearCommandLine();
        ApplicationLanguageCode = kLanguageEnglish;
    }
};

TEST_F(LanguagesTest, TheChosenOneNeedsTextsOfItsOwn) {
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
        SetCommandLine(c.word ? 3 : 1, words);
        EXPECT_EQ(c.file, ChooseLanguage(P(folder / ""), "texts", name).ToString(PathRefFormatUnix()));
        EXPECT_STREQ(c.name, name);
        EXPECT_EQ(c.code, ApplicationLanguageCode);
        ClearCommandLine();
    }
}

}  // namespace
