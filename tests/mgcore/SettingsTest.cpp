/*
 * Checks the standard values of the settings, what a file changes in them, what is saved and which
 * names can be found as switches. Load puts the text under the section [testRT] and reads the
 * settings again, so a test that calls it starts from its own file. The settings outlive a single
 * test, which is why the suite loads them once more at its end.
 */
#include "mgcore/Settings.h"

#include "ConfigFixture.h"

namespace {

class SettingsTest : public ConfigTest {
protected:
    static void TearDownTestSuite() { LoadSettings(); }  // without a file: the standard values
    void Load(const std::string& text) {
        Put("[testRT]\n" + text);
        LoadSettings();
    }
};

TEST_F(SettingsTest, HaveStandardValues) {
    Load("");
    EXPECT_EQ(1, GetSetting("doObjPathChecking"));
    EXPECT_EQ(0, GetSetting("LoadBinaryCompatibleCodeWithoutRecompile"));
    EXPECT_EQ(0x842AFF, GetSetting("#524"));
    EXPECT_EQ(65536, GetSetting("SelectiveDeallocation.LargeBufferThreshold"));
    EXPECT_EQ(16000, GetSetting(kHelpTextLimit));
    EXPECT_EQ(1, GetSetting("asynchWiresEnabled"));
    EXPECT_TRUE(IsSkippedFolderName(".svn"));
}

TEST_F(SettingsTest, TheFileReplacesThemWithinLimits) {
    Load(
        "token480=10\ntoken167=500\ntoken284=5\nhonorOffScreenSettings=False\ntoken29=True\nPlotHitThreshold=7\n"
        "asynchWiresEnabled=False\nsourceOnlyTransactionFrequency=3\nskipSCCFolders=\".hg\"\n");
    // Values beyond a limit are moved to it: 10 becomes 50, 500 becomes 99, 5 becomes 10 and,
    // below, 3 becomes 1.
    EXPECT_EQ(50, GetSetting(kHelpTextLimit));
    EXPECT_EQ(99, GetSetting("#167"));
    EXPECT_EQ(10, GetSetting("#284"));
    EXPECT_EQ(0, GetSetting(kDrawOffScreen));
    EXPECT_EQ(7, GetSetting("PlotHitThreshold"));
    EXPECT_EQ(0, GetSetting("asynchWiresEnabled")) << "once it was a switch";
    EXPECT_EQ(1, GetSetting("sourceOnlyTransactionFrequency"));
    // The list in the file replaces the standard one instead of adding to it.
    EXPECT_FALSE(IsSkippedFolderName(".svn"));
    EXPECT_TRUE(IsSkippedFolderName(".hg"));
}

TEST_F(SettingsTest, OnlyWhatTheUserChangedIsSaved) {
    Load("token328=False\nother=1\n");
    SetSetting("#328", 1);  // the standard value
    SetSetting("#348", 1);
    SaveSettings();
    const auto has = [this](const char* text) { return Text().find(text) != std::string::npos; };
    // Back at its standard value, the setting loses its line in the file. A line with an unknown
    // name stays.
    EXPECT_FALSE(has("token328"));
    EXPECT_TRUE(has("token348="));
    EXPECT_TRUE(has("other=1"));
    EXPECT_FALSE(has("token434"));
}

TEST_F(SettingsTest, ProgramsFindNoSwitchThatIsSaved) {
    EXPECT_EQ(Setting("suppressPopups").index, FindSwitch("suppressPopups").index);
    EXPECT_EQ(Setting("#331").index, FindSwitch("token331").index);
    // An index of -1 means that no switch was found.
    EXPECT_EQ(-1, FindSwitch("token328").index);
    EXPECT_EQ(-1, FindSwitch("PlotHitThreshold").index) << "a number";
}

}  // namespace
