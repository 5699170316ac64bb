/*
 * Reads colors, rectangles and fonts from configuration texts and writes them back, comparing the
 * written form, which may differ from the one read. The fixture acquires the service for these
 * types before a test and releases it afterwards. Values are passed by address together with a
 * type code, so the variable's type must match the code.
 */
#include "QXManager/ConfigUITypes.h"

#include "ConfigFixture.h"
#include "QXManager/Fonts.h"
#include "QXManager/TextRecord.h"
#include "mgcore/ConfigTypeRegistry.h"
#include "mgcore/ServiceRegistry.h"
#include "qxrt/Rectangles.h"

namespace {

struct ConfigUITypesTest : ConfigTest {
    ConfigUITypesTest() { EXPECT_EQ(0, GetConfigUITypesService()->Acquire()); }
    ~ConfigUITypesTest() override { GetConfigUITypesService()->Release(); }
};

TEST_F(ConfigUITypesTest, ColorsAndRectanglesAreTexts) {
    Put("[testRT]\nRed=ff0000\nNone=Transparent\nSystem=100002b\nBad=2ff0000\nPlace=100x50+10+20\nHalf=100x50\n");
    const struct {
        const char *name, *stored;
        MgErr result;
        uint32_t color;
    } colors[] = {{"Red", "00ff0000", 0, 0xFF0000},
                  {"None", "transparent", 0, 0x01000000},
                  {"System", "0100002b", 0, 0x0100002B},
                  {"Bad", "00000007", kErrBadArg, 7}};
    for (const auto& c : colors) {
        // A refused text must leave the caller's value alone: Bad has a top byte of 2, so the 7
        // stays and is what gets formatted.
        uint32_t color = 7;
        EXPECT_EQ(c.result, CfgGetDefault(FourCC("Colr"), c.name, &color)) << c.name;
        EXPECT_EQ(c.color, color) << c.name;
        std::string text;
        EXPECT_EQ(0, CfgFormatValue(FourCC("Colr"), &color, &text));
        EXPECT_EQ(c.stored, text);
    }
    Rect r = {};
    EXPECT_EQ(kErrBadSettingText, CfgGetDefault(FourCC("Rect"), "Half", &r));
    EXPECT_EQ(0, CfgGetDefault(FourCC("Rect"), "Place", &r));
    // The text gives width, height, left and top; a Rect holds top, left, bottom and right. So
    // bottom is 20 + 50 and right is 10 + 100.
    const Rect expected = {20, 10, 70, 110};
    EXPECT_TRUE(DEqualRect(&expected, &r));
    std::string text;
    EXPECT_EQ(0, CfgFormatValue(FourCC("Rect"), &r, &text));
    EXPECT_EQ("100x50+10+20", text);
}

TEST_F(ConfigUITypesTest, FontsAreTexts) {
    TMgrInit();
    const struct {
        const char *text, *stored;
    } cases[] = {{"\"Courier\" 12 bi", "\"Courier\" 12 BI"},
                 {"\"Some Font\" 9", "\"Some Font\" 9"},
                 {"\"Courier\" 12 OUS", "\"Courier\" 12 SUO"},
                 {"Courier 12", nullptr},
                 {"\"Courier\"", nullptr},
                 {"\"\" 12", nullptr},
                 {"\"Courier\" 0", nullptr}};
    for (const auto& c : cases) {
        int32_t font = -1;
        EXPECT_EQ(c.stored ? 0 : kErrBadSettingText, CfgParseValue(FourCC("Font"), c.text, &font)) << c.text;
        // A refused text gave no font, so there is nothing to write or dispose.
        if (!c.stored) continue;
        std::string text;
        EXPECT_EQ(0, CfgFormatValue(FourCC("Font"), &font, &text));
        EXPECT_EQ(c.stored, text);
        TDisposeFont(font);
    }
    TMgrFinish();
}

}  // namespace
