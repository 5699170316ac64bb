/*
 * Checks the color menu from its opener's side: which colors and flags the callback receives while
 * the pointer moves, when a color is chosen and when none is. A session goes from ColorMenuSetup,
 * through MenuPopUp if the menu is shown, to ColorMenuFinish, which hands back the callback's
 * result. The other tests cover the lists of colors: the recent ones, the user's standard colors
 * from the configuration, and a history with a fixed size.
 */
#include "controls/ColorMenu.h"

#include "../ConfigFixture.h"
#include "../menus/MenusFixture.h"
#include "QXManager/ConfigUITypes.h"
#include "controls/ColorPanel.h"
#include "panelmenus/MenuDefinitions.h"

namespace {

// Note ignores its context pointer and records into the static s_calls, so SetUp has to empty that
// for each test. m_menu comes from the menu manager and isn't freed here.
struct ColorMenuTest : MenusFixture {
    void SetUp() override {
        MenusFixture::SetUp();
        ShutDownQXMenuMgr();
        s_calls.clear();
        GetColorPick().recent.Clear();
        m_menu = static_cast<ColorPanel*>(MenuMgrGetMenu(kColorMenu));
    }
    void TearDown() override {
        ColorMenuShutdown();
        ShutDownQXMenuMgr();
        MenusFixture::TearDown();
    }
    // The 5 is there to be recognized: ColorMenuFinish has to hand it on, and gives 0 once the
    // session is over.
    static int32_t Note(uint32_t fore, uint32_t back, uint32_t flags, void*) {
        s_calls.push_back({fore, back, flags});
        return 5;
    }
    void Setup(uint32_t flags) { ColorMenuSetup(0x111111, 0x222222, flags, Note, nullptr); }
    // Takes h before v, but a Point holds v first. The window's place is read at the moment of the
    // call, so the tests call this inside Do, when the menu is up.
    Point Over(int32_t part, int16_t h, int16_t v) const {
        Rect r = {}, window = {};
        m_menu->GetItemRect(part, &r);
        WGetContentRect(m_menu->window, &window);
        return {int16_t(window.top + r.top + v), int16_t(window.left + r.left + h)};
    }
    struct Call {
        uint32_t fore, back, flags;
    };
    static inline std::vector<Call> s_calls;
    ColorPanel* m_menu = nullptr;
    TestApp m_app;
};

TEST_F(ColorMenuTest, WhoOpensItHearsOfColorsAndOfTheChoice) {
    Setup(kPicksForeground);
    Do([&] { Move(Over(kFullSpectrum, 141, 12)); });
    Until([] { return s_calls.size() == 1; });
    Do([&] { Move(Over(kGrayRamp, 2, 3)); });
    Wait(300);  // else the button only opens the menu
    Do([&] { Click(Over(kFullSpectrum, 141, 12)); });
    int32_t menuID = 0, item = 0;
    Begin();
    EXPECT_TRUE(MenuPopUp(m_menu, {20, 20}, &menuID, &item));
    EXPECT_EQ(kColorMenu, menuID);
    EXPECT_EQ(kFullSpectrum, item);
    ASSERT_GE(s_calls.size(), 3u);
    EXPECT_EQ(0x00DAFFu, s_calls[0].fore);
    EXPECT_EQ(0x222222u, s_calls[0].back) << "isn't picked";
    EXPECT_EQ(uint32_t{kColorFirst | kColorWasShown | kPicksForeground}, s_calls[0].flags);
    EXPECT_EQ(0u, s_calls[1].fore);
    s_calls.clear();
    EXPECT_EQ(5, ColorMenuFinish(menuID, item));
    ASSERT_EQ(1u, s_calls.size());
    EXPECT_EQ(0x00DAFFu, s_calls[0].fore);
    EXPECT_EQ(uint32_t{kColorFinal | kColorWasShown | kPicksForeground}, s_calls[0].flags);
    EXPECT_EQ(0x00DAFFu, GetColorPick().recent.Get(0).color);
    EXPECT_EQ(0, ColorMenuFinish(menuID, item)) << "it is over";
}

TEST_F(ColorMenuTest, AllOfItIsOnTheScreen) {
    Setup(kPicksForeground);
    Rect place = {};
    Do([&] { WGetContentRect(m_menu->window, &place); });
    Do([&] { Key(XK_Escape); });
    int32_t menuID = 0, item = 0;
    Begin();
    // The point is v 200, h 10. A menu more than 150 high would reach past 350 from there, so it
    // has to move up to end within 240.
    EXPECT_FALSE(MenuPopUp(m_menu, {200, 10}, &menuID, &item));
    EXPECT_GT(RectHeight(&place), 150);
    EXPECT_LE(place.bottom, 240);
    ColorMenuFinish(menuID, item);
}

TEST_F(ColorMenuTest, WithoutAChoiceTheOldColorsReturn) {
    const auto before = GetColorPick().recent.Count();
    Setup(kPicksBoth);
    EXPECT_EQ(5, ColorMenuFinish(0, 0));
    EXPECT_EQ(uint32_t{kColorFinal | kColorFirst}, s_calls[0].flags);
    Setup(kPicksBoth);
    // Set by hand as if a color had been shown. The final call then comes without kColorFirst and
    // brings back the old 0x111111.
    GetColorPick().flags |= kColorWasShown;
    ColorMenuFinish(0, 0);
    EXPECT_EQ(uint32_t{kColorFinal | kColorWasShown}, s_calls[1].flags);
    EXPECT_EQ(0x111111u, s_calls[1].fore);
    EXPECT_EQ(before, GetColorPick().recent.Count());
}

struct LastColorsTest : ConfigTest {
    LastColorsTest() { EXPECT_EQ(0, GetConfigUITypesService()->Acquire()); }
    ~LastColorsTest() override { GetConfigUITypesService()->Release(); }
};
TEST_F(LastColorsTest, TheyStayWhenNobodyNeedsMenus) {
    const uint32_t color = 0x123456;
    // The color is in the configuration, but this test asks for no menu. Shutting down must not
    // write an empty history over it.
    ASSERT_EQ(0, CfgWrite(FourCC("Colr"), ShortText("colorHistoryItemA"), &color));
    const std::string before = Text();
    EXPECT_NE(before.npos, before.find("123456")) << before;
    ShutDownQXMenuMgr();
    ColorMenuShutdown();
    EXPECT_EQ(before, Text());
}

TEST_F(LastColorsTest, TheStandardColorsMayBeTheUsersOwn) {
    // Colons separate the entries, each a name and a value. Spaces around a number don't matter,
    // Transparent becomes 1000000, and Not and Nor are dropped because their values aren't
    // accepted.
    Put("[testRT]\ncolorUserItem=\"Red=0xFF0000:Window= 1000006 :Not=a color:Nor=1000002:Clear=Transparent\"\n");
    ShutDownQXMenuMgr();
    GetColorPick().standard.Clear();
    ASSERT_TRUE(MenuMgrGetMenu(kColorMenu));
    const ColorHistory& colors = GetColorPick().standard;
    std::string all;
    for (size_t i = 0; i < colors.Count(); i++) {
        char text[20];
        snprintf(text, sizeof text, "=%X ", colors.Get(i).color);
        all += colors.Get(i).name + text;
    }
    EXPECT_EQ("Red=FF0000 Window=1000006 Clear=1000000 ", all);
    ColorMenuShutdown();
    ShutDownQXMenuMgr();
}

TEST(ColorHistoryTest, AFullListLosesItsOldest) {
    ColorHistory colors(3, true);
    // After 1, 2, 3 the list is full, 4 pushes out 1, and the second 3 moves to the end: 2, 4, 3.
    // The last two values aren't taken in.
    for (const uint32_t color : {1u, 2u, 3u, 4u, 3u, 0x1000000u, ColorHistory::kUnused}) colors.Push(color);
    ASSERT_EQ(3u, colors.Count());
    EXPECT_EQ(2u, colors.Get(0).color);
    EXPECT_EQ(4u, colors.Get(1).color);
    EXPECT_EQ(3u, colors.Get(2).color);
}

}  // namespace
