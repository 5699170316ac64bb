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
        {"oooooo", 1, vkRight, 2}, {"oooooo", 3, vkRight, 1}, {"oooooo", 1, vkLeft, 3}, {"oooooo", 5, vkDown, 2},
        {"o-oooo", 1, vkRight, 3}, {"ooo-oo", 1, vkDown, 1},  {"o  o  ", 4, vkDown, 1}, {"------", 2, vkUp, 2},
        {"-o--o-", 1, vkDown, 2},  {"---oo-", 2, vkRight, 5}, {"o--oo-", 3, vkUp, 1},   {"-oooo-", 3, vkHome, 2},
        {"-oooo-", 3, vkEnd, 5},
    };
    for (const auto& c : kCases)
        EXPECT_EQ(c.to, Grid(3, c.cells)->NextItemPosFromKey(c.from, c.key)) << c.cells << " " << c.key;
}

// The cells, row by row.
std::string Cells(const IconMenu& menu) {
    std::string cells;
    for (int32_t i = 1; i <= menu.Count(); i++) {
        if (i > 1 && (i - 1) % menu.Columns() == 0) cells += '/';
        cells += menu.IsCellEmpty(i) ? ' ' : char('a' + menu.At(i)->GetItemID());
    }
    return cells;
}

TEST_F(IconMenuTest, TypedLettersMayBeOfAnyScript) {
    IconMenu* const menu = Grid(3, "oo");
    BaseMenuItem* item = nullptr;
    ASSERT_EQ(0, NewIconMenuItem(&item, ShortText("Österreich"), 0, 0));
    ASSERT_EQ(0, MenuInsertItem(menu, item, kLastMenuItem));
    WEvent key = {};
    key.what = weMenuKey;
    MenuEventOf(key).virtualKey = vk2ByteChar;
    MenuEventOf(key).character = 0x96C3;  // Ö, its first byte lowest
    menu->HandleWindowEvent(&key);
    EXPECT_EQ(3u, MenuEventOf(key).item);
}

TEST_F(IconMenuTest, ItemsMakeRoomForNewOnes) {
    const struct {
        int32_t columns;
        const char* cells;
        int32_t row, column;
        const char* result;
    } kCases[] = {
        {3, "ooo", 2, 5, "bbb  /    a"}, {3, "o o", 1, 1, "abb"}, {3, "oooooo", 1, 2, "babb/bbb"},
        {3, "oooo", 2, 2, "bbb/ba"},     {1, "", 1, 1, "a"},      {2, "oo", 3, 1, "bb/  /a"},
        {2, "oooo", 2, 3, "bb /bba"},
    };
    for (const auto& c : kCases) {
        IconMenu* const menu = Grid(c.columns, c.cells);
        for (int32_t i = 1; i <= menu->Count(); i++) menu->At(i)->SetItemID(1);
        BaseMenuItem* item = nullptr;
        ASSERT_EQ(0, NewIconMenuItem(&item, ShortText("new"), 0, 0));
        EXPECT_EQ(0, MenuInsertItem(menu, item, {c.row, c.column}));
        EXPECT_EQ(c.result, Cells(*menu)) << c.cells << " " << c.row << " " << c.column;
    }
    for (const MenuItemRef bad : {MenuItemRef(0, 1), MenuItemRef(1, -1), MenuItemRef(100000, 100000)}) {
        BaseMenuItem* item = nullptr;
        ASSERT_EQ(0, NewIconMenuItem(&item, ShortText("new"), 0, 0));
        EXPECT_EQ(42, MenuInsertItem(Grid(2, "oo"), item, bad));
    }
}

TEST_F(IconMenuTest, CellsRowsAndColumnsGo) {
    IconMenu* const menu = Grid(3, "oooooo");
    for (int32_t i = 1; i <= menu->Count(); i++) menu->At(i)->SetItemID(uint64_t(i) - 1);
    menu->DeleteCell({1, 2}, true);
    EXPECT_EQ("ac /def", Cells(*menu));
    menu->DeleteCell(4, false);
    EXPECT_EQ("ac / ef", Cells(*menu));
    EXPECT_EQ(0, menu->InsertRow(2));
    EXPECT_EQ("ac /   / ef", Cells(*menu));
    EXPECT_EQ(0, menu->InsertRow(4));
    EXPECT_EQ(0, menu->RemoveRow(1));
    EXPECT_EQ("ac /   / ef", Cells(*menu)) << "not empty";
    EXPECT_EQ(0, menu->RemoveRow(2));
    EXPECT_EQ("ac / ef", Cells(*menu));
    menu->DeleteCell({2, 2}, false);
    menu->DeleteCell({1, 2}, false);
    EXPECT_EQ(0, menu->RemoveColumn(2));
    EXPECT_EQ("a / f", Cells(*menu));
    EXPECT_NE(0, menu->RemoveColumn(3));
    menu->DeleteCell(4, false);
    menu->TrimEmptyCells();
    EXPECT_EQ("a", Cells(*menu));
}

TEST_F(IconMenuTest, MenusOpenAboveTheirRingWhereThereIsNoRoomBelow) {
    IconMenu* const menu = Grid(2, "oooo");
    const Rect screen = {0, 0, 400, 500};
    const struct {
        int16_t ring, top;
    } kCases[] = {{100, 100}, {350, -1}, {-20, 0}};  // -1: its lower edge is at the ring
    for (const auto& [ring, top] : kCases) {
        Rect place = {};
        menu->PlaceMenu({ring, 50, int16_t(ring + 40), 90}, kMenuAtCorner, screen, &place, 2, false);
        EXPECT_EQ(top < 0 ? ring - RectHeight(&place) : top, place.top) << ring;
    }
}

TEST_F(IconMenuTest, TallMenusScroll) {
    IconMenu* const menu = Grid(2, std::string(20, 'o'));
    Rect place = {};
    menu->PlaceMenu({5, 5, 5, 5}, kMenuAtCorner, {0, 0, 300, 500}, &place, 0, false);
    EXPECT_GE(300, place.bottom);
    EXPECT_LE(0, place.top);
    EXPECT_TRUE(menu->NeedsScrollBar());
    const int32_t rows = menu->scMaxItem / 2;
    EXPECT_EQ(5, rows);
    menu->scTopItem = 5;  // the third row
    Rect cell = {};
    menu->GetItemRect(5, &cell);
    EXPECT_EQ(5, menu->PosAtPoint({int16_t(cell.top + 1), int16_t(cell.left + 1)}));
    menu->GetItemRect(5 + 2 * rows, &cell);
    EXPECT_EQ(0, menu->PosAtPoint({int16_t(cell.top + 1), int16_t(cell.left + 1)})) << "below the menu";
    menu->PlaceMenu({5, 5, 5, 5}, kMenuAtCorner, {0, 0, 1000, 500}, &place, 0, false);
    EXPECT_FALSE(menu->NeedsScrollBar());
    IconMenu* const tall = Grid(1, std::string(900, 'o'));  // more than coordinates reach
    tall->PlaceMenu({5, 5, 5, 5}, kMenuAtCorner, {0, 0, 1000, 500}, &place, 0, false);
    EXPECT_TRUE(tall->NeedsScrollBar());
    EXPECT_GE(1000, place.bottom);
    BaseMenuItem* far = nullptr;
    ASSERT_EQ(0, NewIconMenuItem(&far, ShortText("far"), 0, 0));
    EXPECT_NE(0, tall->PutItem(std::unique_ptr<BaseMenuItem>(far), 1, 10000)) << "every row would become as long";
    EXPECT_EQ(900, tall->Count());
}

// Cells are 48 pixels wide, and only what has a picture gets one.
TEST_F(IconMenuTest, CallersGiveAMenuItsPlace) {
    IconMenu* const menu = Grid(3, "ooo o  oo");
    for (const int32_t i : {1, 3, 5, 8, 9}) menu->At(i)->SetMark(1);
    menu->SetResized(true);
    Rect place = {10, 20, 400, 20 + 14 + 2 * 48 + 10}, size = {}, cell = {};
    menu->FitResizedHeight(place, &size);
    EXPECT_EQ(size.bottom, menu->Height());
    EXPECT_FALSE(menu->NeedsScrollBar());
    EXPECT_TRUE(menu->ResizeChangesColumns({0, 0, 400, 200}));
    EXPECT_FALSE(menu->ResizeChangesColumns({0, 0, 400, 140}));
    menu->GetItemRect(8, &cell);
    EXPECT_EQ(20 + 6 + 48, cell.left) << "the second in the second row";
    EXPECT_EQ(8, menu->PosAtPoint({int16_t(cell.top + 1), int16_t(cell.left + 1)}));
    EXPECT_EQ(3, menu->NextItemPosFromKey(1, vkRight));
    EXPECT_EQ(9, menu->NextItemPosFromKey(5, vkDown));

    place.bottom = int16_t(place.top + size.bottom - 1);  // a bar, and room for one column beside it
    menu->ResizeTo(place);
    EXPECT_TRUE(menu->NeedsScrollBar());
    EXPECT_EQ(1, menu->ItemsPerRow());
    constexpr int32_t kPageUp = 6, kPageDown = 7;
    EXPECT_FALSE(menu->ScrollBy(kPageUp));
    EXPECT_TRUE(menu->ScrollBy(kPageDown));
    EXPECT_EQ(5, menu->PosAtPoint({int16_t(cell.top - 48), int16_t(place.left + 10)}));
    menu->SetResized(false);
    EXPECT_EQ(3, menu->ItemsPerRow());
    EXPECT_FALSE(menu->NeedsScrollBar());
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
