/*
 * Loads and saves a small group of typed settings through a configuration file and compares the
 * file text, the values and the registry count after each step. The fixture's group, ScaleData,
 * has a number and a string with a null entry between them. A group is registered by a successful
 * load and leaves the registry when it is unloaded. The last test skips the group and loads single
 * settings under each policy, with a validator that records the status it was given.
 */
#include "mgcore/CfgSettings.h"

#include "ConfigFixture.h"

namespace {

struct ScaleData final : CfgSettingsData {
    int32_t Count() const override { return 3; }
    // There is no range check, so id must be 0 to 2, and id 1 gives null. SaveItem(3) has to be
    // refused before it gets here.
    CfgData* GetCfgData(int32_t id) override {
        CfgData* const data[] = {&scale, nullptr, &command};
        return data[id];
    }
    CfgData_T<int32_t, FourCC("I32 ")> scale{"scale", 4};
    CfgData_T<std::string, FourCC("NStr")> command{"command", "lpr"};
};

class CfgSettingsTest : public ConfigTest {
protected:
    ScaleData& Data() { return *settings.Data(); }
    CfgSettings_T<ScaleData> settings{"Scale"};
};

// Replaces what is below 0; the policy is the test's.
struct NotNegative final : CfgDataValidator {
    int32_t GetPolicy(int32_t) const override { return policy; }
    // A result of 1 makes the load fall back to the default: a stored -1 ends as 4 under
    // kCfgValidateAlways.
    int32_t Validate(CfgData& data, MgErr status, int32_t, int32_t, CfgSettings*) override {
        lastStatus = status;
        return *static_cast<int32_t*>(data.ValuePtr()) < 0;
    }
    int32_t policy = 0;
    MgErr lastStatus = -2;  // not asked
};

}  // namespace

TEST_F(CfgSettingsTest, AGroupLoadsSavesAndIsListed) {
    Put("[testRT]\nscale=7\n");
    const uint32_t before = CfgSettingsRegistry::Instance().Count();
    EXPECT_EQ(0, settings.Load(nullptr, nullptr, 0));
    EXPECT_EQ(before + 1, CfgSettingsRegistry::Instance().Count());
    EXPECT_EQ(7, Data().scale.Value());
    EXPECT_EQ("lpr", Data().command.Value());

    const std::string other = "lp";
    // Back at its default of 4, scale loses its line in the save below, while command differs from
    // "lpr" and is written.
    Data().scale.ResetToDefault();
    Data().command.SetValue(&other);
    EXPECT_EQ(0, settings.Save(nullptr, kCfgSaveUnlessDefault));
    EXPECT_EQ("[testRT]\ncommand=\"lp\"\n", Text());
    EXPECT_EQ(0, settings.SaveItem(0, nullptr, kCfgSaveAlways));
    EXPECT_EQ("[testRT]\ncommand=\"lp\"\nscale=4\n", Text());
    EXPECT_EQ(kErrBadArg, settings.SaveItem(3, nullptr, kCfgSaveAlways));
    // kCfgSaveNothing also takes the lines of the group out of the file; only the header stays.
    EXPECT_EQ(0, settings.Unload(kCfgSaveNothing, nullptr));
    EXPECT_EQ("[testRT]\n", Text());
    EXPECT_EQ(before, CfgSettingsRegistry::Instance().Count());
}

TEST_F(CfgSettingsTest, ABadTextIsReportedAndTheDefaultTaken) {
    Put("[testRT]\nscale=big\n");
    // A load that fails must not leave the group registered.
    const uint32_t before = CfgSettingsRegistry::Instance().Count();
    EXPECT_EQ(kErrBadSettingText, settings.Load(nullptr, nullptr, 0));
    EXPECT_EQ(4, Data().scale.Value());
    EXPECT_EQ(before, CfgSettingsRegistry::Instance().Count());
}

TEST_F(CfgSettingsTest, ThePolicySaysWhatIsReadAndValidated) {
    // A status of -2 means that the validator wasn't called, as for "x" under
    // kCfgValidateWhatWasRead.
    const struct {
        const char* text;
        int32_t policy;
        int32_t value;
        MgErr status;
    } cases[] = {
        {"-1", kCfgValidateAfterFailure, -1, -2}, {"x", kCfgValidateAfterFailure, 4, 21},
        {"-1", kCfgValidateAlways, 4, 0},         {"x", kCfgValidateAlways, 4, 21},
        {"-1", kCfgValidateWhatWasRead, 4, 0},    {"x", kCfgValidateWhatWasRead, 4, -2},
        {"7", kCfgAlwaysUseDefault, 4, 20},       {"-1", kCfgNeverValidate, -1, -2},
    };
    for (const auto& c : cases) {
        std::string stored = c.text;
        Config().Write(FourCC("NStr"), std::string("scale"), &stored, false);
        CfgData_T<int32_t, FourCC("I32 ")> scale("scale", 4);
        NotNegative validator;
        validator.policy = c.policy;
        scale.Load(nullptr, &validator, 0, 0, nullptr);
        EXPECT_EQ(c.value, scale.Value()) << c.text << " " << c.policy;
        EXPECT_EQ(c.status, validator.lastStatus) << c.text << " " << c.policy;
    }
}
