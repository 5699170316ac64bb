#include "menus/IconMenu.h"

#include "menus/MenusFixture.h"

namespace {

struct IconMenuTest : MenusFixture {
    // "o" is a picture, "-" a disabled one, " " an empty place.
    IconMenu* Grid(int32_t columns, const std::string& cells) {
        BaseMenu* menu = nullptr;
        EXPECT_EQ(0, NewIconMenu(&menu, ShortText("grid"), 40, columns));
        m_menus.push_back(menu);
        for (const char cell : cells) {
            BaseMenuItem* item = nullptr;
            EXPECT_EQ(0, NewIconMenuItem(&item, ShortText(cell == ' ' ? "" : "Name"), 0, 0));
            item->SetEnabled(cell != '-');
            EXPECT_EQ(0, MenuInsertItem(menu, item, kLastMenuItem));
        }
        return static_cast<IconMenu*>(menu);
    }
};

TEST_F(IconMenuTest, ItemsLieInRowsAndColumns) {
    IconMenu* const menu = Grid(3, "ooo o");
    menu->CalcMenuDimensions(nullptr);
    EXPECT_EQ(2, menu->Rows());
    EXPECT_EQ(5, menu->ItemRefToPos({2, 2}));
    Rect second = {};
    menu->GetItemRect(5, &second);
    EXPECT_EQ(5, menu->PosAtPoint({int16_t(second.top + 1), int16_t(second.left + 1)}));
    menu->GetItemRect(4, &second);
    EXPECT_EQ(0, menu->PosAtPoint({int16_t(second.top + 1), int16_t(second.left + 1)})) << "an empty place";
    EXPECT_EQ(2, Grid(6, "oo")->Columns());
    BaseMenuItem* row = nullptr;
    ASSERT_EQ(0, NewListMenuItem(&row, ShortText("text")));
    EXPECT_NE(0, MenuInsertItem(menu, row, kLastMenuItem));
}

TEST_F(IconMenuTest, KeysGoRoundAndLeaveOutWhatCannotBeChosen) {
    const struct {
        const char* cells;
        int32_t from;
        uint16_t key;
        int32_t to;
    } kCases[] = {
        {"oooooo", 1, vkRight, 2}, {"oooooo", 3, vkRight, 4}, {"oooooo", 1, vkLeft, 6}, {"oooooo", 5, vkDown, 3},
        {"o-oooo", 1, vkRight, 3}, {"ooo-oo", 1, vkDown, 2},  {"o  o  ", 4, vkDown, 1}, {"------", 2, vkUp, 2},
        {"-oooo-", 3, vkHome, 2},  {"-oooo-", 3, vkEnd, 5},
    };
    for (const auto& c : kCases)
        EXPECT_EQ(c.to, Grid(3, c.cells)->NextItemPosFromKey(c.from, c.key)) << c.cells << " " << c.key;
}

TEST_F(IconMenuTest, TheUserPicksAPicture) {
    IconMenu* const menu = Grid(3, "oooooo");
    Do([&] { Move(Over(menu, 5)); });
    Wait(300);
    Do([&] { Click(Over(menu, 5)); });
    Begin();
    int32_t id = 0, item = 0;
    EXPECT_TRUE(MenuPopUp(menu, {10, 10}, &id, &item));
    EXPECT_EQ(40, id);
    EXPECT_EQ(5, item);
}

}  // namespace
