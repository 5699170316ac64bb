/*
 * Checks the menus of the application: the texts in its bar, keys from the configuration, the
 * images behind the items, the parsing of item texts, the numbers of menus and the building of
 * object menus. The tests reach menus by number through MenuMgrGetMenu and compare them as
 * strings. ShutDownQXMenuMgr drops all that is built, so the next request builds the menus anew;
 * tests that change the configuration or the display depend on that.
 */
#include "panelmenus/AppMenus.h"

#include <gtest/gtest.h>

#include "../ConfigFixture.h"
#include "../Texts.h"
#include "QXManager/Images.h"
#include "editor/MenuTexts.h"
#include "menus/BaseMenu.h"
#include "mgcore/StringUtils.h"
#include "panelmenus/MenuItemText.h"

namespace {

class AppMenusTest : public MenuTextsTest {
protected:
    // Positions in a menu count from 1, hence the loop up to and including the count. An item
    // without a name shows as "-", just like a separator.
    static std::string Names(const BaseMenu* menu) {
        std::string names;
        for (int32_t i = 1; i <= MenuCountItems(menu); i++) {
            const ConstPStr name = menu->At(i)->GetName();
            names += (i > 1 ? "," : "") + (menu->At(i)->IsSeparator() || !name ? "-" : PStrToStdString(name));
        }
        return names;
    }
    // Since positions begin at 1, a 0 from the search means that there is no such item, and the
    // result is null. It is also null for an item without a menu below it.
    static BaseMenu* SubMenuAt(const BaseMenu* menu, const char* name) {
        const int32_t position = FindMenuItemByName(menu, ShortText(name), false);
        return position ? menu->At(position)->GetSubMenu() : nullptr;
    }
};

TEST_F(AppMenusTest, TheBarShowsWhatRunningProgramsOffer) {
    const BaseMenu* const bar = MenuMgrGetMenu(kDefaultMenuBar);
    ASSERT_TRUE(bar);
    EXPECT_EQ("File,Edit,Operate,Tools,Window,Help", Names(bar));
    EXPECT_EQ(
        "Open...,Close,Close All,-,Page Setup...,Print Window...,-,VI Properties,-,Recent Projects,Recent Files,-,Exit",
        Names(SubMenuAt(bar, "File")));
    EXPECT_EQ("Cut,Copy,Paste,Delete,Reset Values to Default", Names(SubMenuAt(bar, "Edit")));
    EXPECT_EQ("Run,Stop,-,Print at Completion,Log at Completion,Data Logging,-,Connect to Remote Panel...",
              Names(SubMenuAt(bar, "Operate")));
    // Bars share their pull-downs.
    EXPECT_EQ(SubMenuAt(bar, "Help"), SubMenuAt(MenuMgrGetMenu(10), "Help"));
    EXPECT_EQ(MenuMgrGetMenu(267), SubMenuAt(MenuMgrGetMenu(10), "Operate"));
    BaseMenu* menu = nullptr;
    // menu receives the menu that holds the item, and the position counts in that menu, not in the
    // bar.
    const int32_t quit = MenuFindItemByID(MenuMgrGetMenu(kDefaultMenuBar), 649, true, &menu);
    ASSERT_TRUE(quit);
    EXPECT_EQ('Q', menu->At(quit)->GetShortcut()->character);
}

using MenuKeysTest = ConfigTest;

TEST_F(MenuKeysTest, KeysOfTheUserTakeThePlaceOfTheFirstOnes) {
    constexpr uint64_t kClose = 635, kCloseAll = 636;
    const AppTexts texts;
    // Entries are parted by colons and have a tag and a key. Close gets E, and its old W goes to
    // Close All. Exit has nothing behind its comma, which takes its key away, so Q finds nothing
    // below.
    Put("[testRT]\nmenuShortcuts=\"APP_CLOSE,Ctrl+E:APP_CLOSE_ALL,Ctrl+W:APP_EXIT,\"\n");
    // Keys are given to the items when the menus are built. Without this, menus that exist already
    // would keep their first keys.
    ShutDownQXMenuMgr();
    const auto itemOf = [](char key) {
        MenuShortcut shortcut;
        MakeShortcut(&shortcut, vkAscii, uint32_t(key), kMenuModifier);
        // Stays 0 when no item has the key, which is what the check for Q needs.
        uint64_t item = 0;
        MenuKey(MenuMgrGetMenu(kDefaultMenuBar), &shortcut, true, &item, nullptr, nullptr);
        return item;
    };
    EXPECT_EQ(kClose, itemOf('E'));
    EXPECT_EQ(kCloseAll, itemOf('W'));
    EXPECT_EQ(0u, itemOf('Q'));
    // The next test must not find menus with these keys.
    ShutDownQXMenuMgr();
}

// The images of a display end with it, and the next one has the same numbers.
TEST_F(AppMenusTest, PicturesOfMenusGoWithTheirDisplay) {
    ASSERT_TRUE(MenuMgrGetMenu(kDefaultMenuBar));
    WindowsFixture::TearDown();
    WindowsFixture::SetUp();
    ASSERT_TRUE(WStartUserInterface());
    // The new display hands out image numbers that the menus had on the old one. If the shutdown
    // still released the old numbers, some of these 200 images would be gone afterwards.
    std::vector<int32_t> others(200);
    for (int32_t& image : others) ASSERT_EQ(0, ICreateWindowImage(&image, nullptr));
    ShutDownQXMenuMgr();
    for (const int32_t image : others) EXPECT_TRUE(IIsImageInUse(image)) << image;
}

TEST_F(AppMenusTest, TextsOfItemsNameTagAndKey) {
    // The form is name:tag:key, and the later parts may be missing. A bare letter gets the menu
    // modifier, a key with "Ctrl+" gets the control modifier in the last field instead, and
    // letters become capitals. In "Ctrl++" the second plus is the key itself.
    struct {
        const char *text, *name, *tag;
        MenuShortcut key;
    } static constexpr kCases[] = {
        {"Open:O_TAG:Ctrl+o", "Open", "O_TAG", {vkAscii, 'O', 0, kControlModifier}},
        {"Save:T:s", "Save", "T", {vkAscii, 'S', kMenuModifier, 0}},
        {"Help:T:vkF1*", "Help", "T", {vkF1, 0, 0, 0}},
        {"Zoom::Ctrl++", "Zoom", "", {vkAscii, '+', 0, kControlModifier}},
        {"Plain", "Plain", "", {}},
    };
    for (const auto& c : kCases) {
        uint8_t name[256], tag[256];
        MenuShortcut key;
        EXPECT_TRUE(ParseMenuItemText(ShortText(c.text), name, tag, &key)) << c.text;
        EXPECT_EQ(c.name, PStrToStdString(name));
        EXPECT_EQ(c.tag, PStrToStdString(tag));
        // otherModifiers is compared on its own too, so that a lost Ctrl fails here whatever
        // ShortcutsEqual looks at.
        EXPECT_TRUE(ShortcutsEqual(&c.key, &key) && c.key.otherModifiers == key.otherModifiers) << c.text;
    }
    // A modifier that is not known makes the whole text fail.
    EXPECT_FALSE(ParseMenuItemText(ShortText("Odd:T:Hyper+x"), nullptr, nullptr, nullptr));
}

TEST_F(AppMenusTest, MenusThatComeAndGoHaveNumbersOfTheirOwn) {
    const int32_t first = AllocMenuID(kDynamicMenu), size = MenuMgrCountMenus();
    EXPECT_EQ(kFirstDynamicMenu, first);
    // Takes every number up to the end of the list, so that the next request has to make it
    // longer. Numbers begin at 0, so the first new one equals the old size, and 500 places are
    // added at once.
    for (int32_t id = first + 1; id < size; id++) ASSERT_EQ(id, AllocMenuID(kDynamicMenu));
    EXPECT_EQ(size, AllocMenuID(kDynamicMenu));  // the list grows
    EXPECT_EQ(size + 500, MenuMgrCountMenus());
    // Only 400 becomes free and is handed out next. 200 keeps its type, although it was given to
    // FreeMenuID as well.
    FreeMenuID(400);
    FreeMenuID(200);  // is the application's
    EXPECT_EQ(400, AllocMenuID(kDynamicMenu));
    EXPECT_EQ(uint32_t{kDynamicMenu}, GetMenuIDType(200));
}

TEST_F(AppMenusTest, ObjectsBuildTheirMenusInSections) {
    BaseMenu* const menu = MenuMgrGetMenu(kObjectMenu);
    // Without a last argument an item goes to the end. With 0 it goes before the others, so 1186
    // stands ahead of 1185. Item 0 is a separator, and a number without an item adds nothing and
    // returns 0.
    EXPECT_EQ(1, InsertAppMenuItem(7, menu, 1185));
    EXPECT_EQ(1, InsertAppMenuItem(8, menu, 1186, 0));
    EXPECT_EQ(3, InsertAppMenuItem(8, menu, 0));
    EXPECT_EQ(0, InsertAppMenuItem(8, menu, 5));  // there is none
    AppMenuItem own;
    own.section = 9;
    ShortText name("a_b");
    own.name = name;
    EXPECT_EQ(4, AddAppMenuItem(menu, own));
    EXPECT_EQ("Close All,Open All,-,a_b", Names(menu));
    // The second place for a menu gets a copy, whose choices are known by the menu's own number.
    BaseMenu* const exports = MenuMgrGetMenu(kExportMenu);
    EXPECT_EQ(exports, AddObjHMenu(exports, menu, 1));
    BaseMenu* const copy = AddObjHMenu(exports, menu, 4);
    ASSERT_NE(exports, copy);
    // GetMenuItemCommand writes to both arguments: the number of the copy becomes that of the
    // export menu, while position 2 stays.
    int32_t menuID = MenuGetID(copy), position = 2;
    EXPECT_EQ(9, GetMenuItemCommand(&menuID, &position));
    EXPECT_EQ(kExportMenu, menuID);
    EXPECT_EQ(2, position);
    EXPECT_EQ(nullptr, AddObjHMenu(exports, menu, 0));
    // The number is read now because the copy does not outlive the reset. The reset also empties
    // the object menu, but leaves the export menu itself in place.
    const int32_t id = MenuGetID(copy);
    ResetAllMenuBounds();
    EXPECT_EQ(nullptr, MenuMgrGetMenu(id));
    EXPECT_EQ(0, MenuCountItems(menu));
    EXPECT_EQ(exports, MenuMgrGetMenu(kExportMenu));
}

}  // namespace
