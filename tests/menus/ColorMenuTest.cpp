#include "menus/ColorMenu.h"

#include <X11/keysym.h>

#include "MenusFixture.h"

namespace {

struct ColorMenuTest : MenusFixture {
    // A place in the menu, from its corner; where there is none the menu closes.
    bool Choose(Point place, bool offersTransparent, uint32_t* color) {
        Wait(300);  // a shorter click only opens the menu
        Do([=] {
            Rect menu;
            WGetContentRect(WFirstWindow(), &menu);
            Click({int16_t(menu.top + place.v), int16_t(menu.left + place.h)});
        });
        Begin();
        const Rect box = {20, 20, 30, 40};
        return PopUpColorMenu(box, offersTransparent, color);
    }
};

TEST_F(ColorMenuTest, WhatLiesUnderTheMouseIsChosen) {
    constexpr uint32_t kOld = 0x123456, kTransparent = 0x1000000;
    const struct {
        Point place;
        bool offersTransparent;
        uint32_t expected;
    } cases[] = {
        {{14, 268}, false, 0xFFFFFF},  // the greys end with white
        {{14, 9}, false, 0},           // and begin with black
        {{72, 9}, false, 0xFF0400},    // red, in the middle of the full hues
        {{98, 12}, false, 0xFF0400},   // chosen last
        {{14, 284}, true, kTransparent},
    };
    for (const auto& one : cases) {
        uint32_t color = kOld;
        EXPECT_TRUE(Choose(one.place, one.offersTransparent, &color));
        EXPECT_EQ(one.expected, color) << one.place.h;
    }
    uint32_t color = kOld;
    Do([this] { Key(XK_Escape); });
    Begin();
    const Rect box = {20, 20, 30, 40};
    EXPECT_FALSE(PopUpColorMenu(box, false, &color));
    EXPECT_EQ(kOld, color);
}

}  // namespace
