/*
 * Checks the menu data model without opening a menu: names and their marks, separators, positions,
 * groups, submenu links, user data and shortcuts. List() builds a menu from a comma list, the
 * Menu... calls change it, and Names() turns it back into such a list for comparison. Positions
 * start at 1, and an insertion at 0 goes in front of the first item. The menu settings and the
 * menu manager are globals, so a case that changes them puts them back before it ends.
 */
#include "menus/MenuItems.h"

#include <gtest/gtest.h>

#include "../DebugCapture.h"
#include "../LocaleFolder.h"
#include "../Texts.h"
#include "menus/BaseMenu.h"
#include "menus/MenuManager.h"
#include "menus/MenusPriv.h"
#include "mgcore/DebugStream.h"
#include "windows/Input.h"

namespace {

struct MenuItemsTest : testing::Test {
    // Items are separated by commas. One that starts with "~" is rarely used.
    static std::unique_ptr<BaseMenu> List(const std::string& names, int32_t id = 1) {
        std::unique_ptr<BaseMenu> menu(new ListMenu(ShortText("list"), id, 0));
        for (size_t at = 0; at < names.size();) {
            // Behind the last comma find() gives npos, which min() turns into the end of the
            // string. "A,B" gives the pieces [0,1) and [2,3), then at = 4 ends the loop. An empty
            // string gives a menu without items.
            const size_t end = std::min(names.find(',', at), names.size());
            const std::string name = names.substr(at, end - at);
            // Count() is read before the insertion, so the item IDs are 101, 102 and so on. Other
            // cases count on that, for instance on 102 for the second item.
            auto* const item = new ListMenuItem(ShortText(name), static_cast<uint64_t>(menu->Count()) + 101, nullptr);
            // The "~" stays part of the name. With an empty name, name[0] is the terminating zero,
            // which std::string allows to be read.
            item->SetRarelyUsed(name[0] == '~');
            EXPECT_EQ(0, MenuInsertItem(menu.get(), item, kLastMenuItem));
            at = end + 1;
        }
        return menu;
    }
    static std::string Names(const BaseMenu& menu) {
        std::string names;
        for (int32_t i = 1; i <= menu.Count(); i++) names += (i > 1 ? "," : "") + StrOf(menu.At(i)->GetName());
        return names;
    }
    static std::string Names(const std::unique_ptr<BaseMenu>& menu) { return Names(*menu); }
};

TEST_F(MenuItemsTest, MarksInNames) {
    // The mnemonic is the 1-based place of the marked letter in the shown text: in "Paste(P)" the
    // second P is the seventh character. Only the first "_" marks a letter, later ones are shown.
    // A doubled one in front means no mnemonic, and a mark with nothing behind it is dropped.
    const struct {
        const char *name, *shown;
        int32_t mnemonic;
        const char* plain;  // without marks
    } cases[] = {{"__Word_", "Word_", 0, "Word_"}, {"_Open", "Open", 1, "Open"},
                 {"Pa_ste", "Paste", 3, "Paste"},  {"Paste@P", "Paste(P)", 7, "Paste"},
                 {"a_b_c", "ab_c", 2, "ab_c"},     {"end_", "end", 0, "end"},
                 {"end@", "end", 0, "end"},        {"", "", 0, ""}};
    for (const auto& c : cases) {
        uint8_t shown[256];
        EXPECT_EQ(c.mnemonic, MenuItemDisplayName(ShortText(c.name), shown, true, -1)) << c.name;
        EXPECT_EQ(c.shown, StrOf(shown));
        // Without mnemonics the result is 0 and the part that "@" would add in brackets is left
        // out as well.
        EXPECT_EQ(0, MenuItemDisplayName(ShortText(c.name), shown, false, -1));
        EXPECT_EQ(c.plain, StrOf(shown));
    }
    uint8_t shown[256];
    // 255 characters are the most that the length byte of a ShortText can count. The trailing "@"
    // goes, which leaves 254.
    MenuItemDisplayName(ShortText(std::string(254, 'x') + "@"), shown, true, -1);
    EXPECT_EQ(254, shown[0]);
}

TEST_F(MenuItemsTest, SeparatorsAreItemsOfTheirOwn) {
    // The name "-" and the tag are each enough to make a separator. In both cases the item ends up
    // with the same name and tag, so "x" is lost.
    for (const bool byTag : {false, true}) {
        ShortText tag("APP_SEPARATOR");
        ListMenuItem item(ShortText(byTag ? "x" : "-"), 0, byTag ? PStr(tag) : nullptr);
        EXPECT_TRUE(item.IsSeparator());
        EXPECT_FALSE(item.IsEnabled());
        EXPECT_EQ("-", StrOf(item.GetName()));
        EXPECT_EQ("APP_SEPARATOR", StrOf(item.GetTag()));
        // A separator ignores both setters, so code that enables a range of items needn't leave
        // separators out.
        item.SetChecked(true);
        item.SetEnabled(true);
        EXPECT_FALSE(item.IsChecked() || item.IsEnabled());
    }
    const auto menu = List("-,A,-,-,B,-");
    // Separators at either end go and neighbours shrink to one, so three of the six items are
    // left.
    MenuCleanUpSeparators(menu.get(), false);
    EXPECT_EQ("A,-,B", Names(menu));

    // Both the setting and the current state have to be on here, and both are reset below because
    // they outlast this case.
    gMenuSettings.abbreviates = gMenusAbbreviated = true;
    // One digit per item, 1 for hidden. A separator is hidden when no visible item is left between
    // it and the start or the previous visible separator. In "A,-,~C,-,B" the first one goes with
    // C and the second still parts A from B, hence 01100.
    const struct {
        const char *names, *hidden;
    } cases[] = {{"~A,-,B", "110"}, {"A,-,B", "000"}, {"A,-,~C,-,B", "01100"}, {"A,-,~B,C", "0010"}};
    for (const auto& c : cases) {
        const auto list = List(c.names);
        MenuUpdateAdvancedSeparators(list.get());
        std::string hidden;
        for (const auto& item : list->items) hidden += item->GetFlag(kItemRarelyUsed) ? '1' : '0';
        EXPECT_EQ(c.hidden, hidden) << c.names;
    }
    gMenuSettings = {};
    gMenusAbbreviated = false;
}

TEST_F(MenuItemsTest, ItemsComeAndGo) {
    const DebugCapture reports;
    const auto menu = List("A,B,C,D,E");
    // The target is the item behind which the moved one lands, counted before the move. B goes
    // behind the fourth, D; then from 4 it goes behind the first, A, which restores the order.
    MenuMoveItem(menu.get(), 2, 4);
    EXPECT_EQ("A,C,D,B,E", Names(menu));
    MenuMoveItem(menu.get(), 4, 1);
    EXPECT_EQ("A,B,C,D,E", Names(menu));
    MenuDeleteItem(menu.get(), kLastMenuItem);
    // Position 0 names no item, so this deletes nothing. Position 9 is beyond the four that are
    // left, which is reported as well.
    MenuDeleteItem(menu.get(), 0);
    MenuDeleteItem(menu.get(), 9);
    EXPECT_EQ("A,B,C,D", Names(menu));
    EXPECT_TRUE(reports.Has(kDWarn, "ItemPos 9 out of range [1..4]"));
    // The result 1 doesn't mean that the item was refused: 7 is beyond the four items, so it is
    // appended instead. A replacement at a position that doesn't exist, as below, changes nothing.
    EXPECT_EQ(1, MenuInsertItem(menu.get(), new ListMenuItem(ShortText("last"), 0, nullptr), 7)) << "but it is there";
    EXPECT_EQ(0, MenuInsertItem(menu.get(), new ListMenuItem(ShortText("first"), 0, nullptr), 0));
    EXPECT_EQ("first,A,B,C,D,last", Names(menu));
    EXPECT_EQ(0, MenuReplaceItem(menu.get(), 2, new ListMenuItem(ShortText("a"), 0, nullptr)));
    EXPECT_EQ(1, MenuReplaceItem(menu.get(), 7, new ListMenuItem(ShortText("b"), 0, nullptr)));
    EXPECT_EQ("first,a,B,C,D,last", Names(menu));

    // The range starts behind item 1 and covers the rest, so "z" stays in front although it sorts
    // last. Count() is read anew each time because the range grows with each insertion.
    const auto sorted = List("z,b,d,f");
    MenuItemRef at = 0;
    for (const char* name : {"e", "__c", "g", "b"})
        EXPECT_EQ(0, MenuInsertSortedItem(sorted.get(), new ListMenuItem(ShortText(name), 0, nullptr), 1,
                                          sorted->Count() - 1, true, &at));
    EXPECT_EQ("z,b,b,c,d,e,f,g", Names(sorted));
    // The reference is of the last insertion. The second "b" went in front of the equal one, to
    // position 2, and the value reported is one less.
    EXPECT_EQ(1, at.position);
    EXPECT_EQ(1, MenuInsertItem(nullptr, new ListMenuItem(ShortText("x"), 0, nullptr), 0));
    EXPECT_EQ("Title", StrOf(MenuGetTitle(nullptr)));
    EXPECT_EQ(-1, MenuGetID(nullptr));
}

TEST_F(MenuItemsTest, GroupsCountAsOne) {
    // Three items from position 2 become a group with its head at 2. A, the group and B make three
    // entries, and item 4 is two behind the head, hence -2.
    const auto menu = List("A,f1,f2,f3,B");
    EXPECT_EQ(0, MenuGroupItems(menu.get(), 2, 3, ShortText("FILES")));
    EXPECT_EQ(3, MenuCountEntries(menu.get()));
    EXPECT_EQ("FILES", StrOf(menu->At(4)->GetTag())) << "from the head";
    EXPECT_EQ(-2, MenuGetGroupOffset(menu.get(), 4));

    // Of another menu, as a group that stands for the first.
    const auto other = List("X,Y", 2);
    // The arguments name the group in the source by position 2 and take two of its members, f1 and
    // f2. They go behind X.
    EXPECT_EQ(0, MenuInsertGroup(other.get(), ShortText("FILES"), 1, 0, menu.get(), 2, 2));
    EXPECT_EQ("X,f1,f2,Y", Names(other));
    BaseMenu* found;
    int32_t position;
    // The item at 3 is the second member here, so it leads to the second member in the source: 2 +
    // 1 = 3.
    EXPECT_TRUE(MenuResolveLinkedItem(other.get(), 3, &found, &position));
    EXPECT_EQ(menu.get(), found);
    EXPECT_EQ(3, position);

    // Unlike a single item, a group isn't appended when the position is out of range; the menu
    // stays as it was.
    EXPECT_EQ(1, MenuInsertGroup(other.get(), ShortText("FILES"), 9, 0, menu.get(), 2, 2));
    EXPECT_EQ("X,f1,f2,Y", Names(other));
    EXPECT_EQ(0, MenuInsertGroup(menu.get(), ShortText("FILES"), 0, 0, menu.get(), 2, 2)) << "within one menu";
    EXPECT_EQ("f1,f2,A,f1,f2,f3,B", Names(menu));
    // Position 2 is the second member of the new group, so a member is enough to name the whole
    // group. The older group moves back to 2 to 4.
    EXPECT_EQ(0, MenuDeleteGroup(menu.get(), 2));

    // This deletes the head of the group. f2 and f3 then count singly, so A, f2, f3 and B are four
    // entries.
    MenuDeleteItem(menu.get(), 2);  // the members are left alone
    EXPECT_EQ(4, MenuCountEntries(menu.get()));
    EXPECT_EQ(0, MenuGroupItems(menu.get(), 1, 1, ShortText("ONE")));
    EXPECT_EQ(42, MenuDeleteGroup(menu.get(), 2)) << "what stands in front is another group";
    EXPECT_EQ(nullptr, menu->At(2)->GetTag());
    EXPECT_EQ(0, MenuUngroupItems(menu.get(), 1));
    EXPECT_EQ(42, MenuDeleteGroup(menu.get(), 1));
    EXPECT_EQ(0, MenuDeleteGroup(other.get(), 3));
    EXPECT_EQ("X,Y", Names(other));
}

TEST_F(MenuItemsTest, SearchesGoThroughSubMenus) {
    const DebugCapture reports;
    // The chain is menu, then sub from its first item, then deep from the second item of sub. The
    // searches below differ in how far down they go.
    const auto menu = List("File,Edit"), sub = List("Open,Save", 2), deep = List("Now", 3);
    sub->At(1)->SetTag(ShortText("APP_OPEN"));
    deep->At(1)->SetItemID(7);
    MenuSetItemSubMenu(menu.get(), 1, sub.get());
    MenuSetItemSubMenu(sub.get(), 2, deep.get());
    BaseMenu* found = nullptr;
    // Tags match whatever the case, but the item is one level down, so the search has to be told
    // to enter submenus. It then also says in which menu the position counts.
    EXPECT_EQ(0, MenuFindItemByTag(menu.get(), ShortText("app_open"), false, &found));
    EXPECT_EQ(1, MenuFindItemByTag(menu.get(), ShortText("app_open"), true, &found));
    EXPECT_EQ(sub.get(), found);
    EXPECT_EQ(1, MenuFindItemByID(menu.get(), 7, true, &found));
    EXPECT_EQ(deep.get(), found);
    EXPECT_EQ(0, MenuFindItemByName(menu.get(), ShortText("Save"), true)) << "it has a submenu";
    EXPECT_EQ(2, MenuFindItemByName(menu.get(), ShortText("Save"), true, &found, true));
    EXPECT_EQ(deep.get(), MenuFindSubMenuByID(menu.get(), 3, true));
    // This takes a menu ID and a position: menu 3, item 1. The count below adds 2 + 2 + 1 items
    // over the three levels.
    EXPECT_EQ(7u, MenuGetItemIDAt(menu.get(), 3, 1));
    EXPECT_EQ(5, MenuCountItems(menu.get(), true));
    uint64_t itemID;
    // The search goes up from a submenu to the menu that opens it, and itemID is that of the
    // opening item, "Save". No menu in the chain is a MenuBar, so the other one finds none.
    EXPECT_EQ(sub.get(), MenuFindParentMenuByClassID<ListMenu>(deep.get(), &itemID));
    EXPECT_EQ(102u, itemID);
    EXPECT_EQ(nullptr, MenuFindParentMenuByClassID<MenuBar>(deep.get(), &itemID));
    EXPECT_EQ(2, MenuFindItemPos(sub.get(), sub->At(2)));
    EXPECT_EQ(-1, MenuFindItemPos(menu.get(), sub->At(2)));
    // With just the name compared, the differing item IDs, 1 and 7, don't matter.
    BaseMenuItem::MatchBy name;
    name.name = true;
    const ListMenuItem now(ShortText("Now"), 1, nullptr);
    EXPECT_TRUE(MenuContainsMatchingItem(menu.get(), now, true, name));
    EXPECT_FALSE(MenuContainsMatchingItem(menu.get(), now, false, name));
    menu->Dump(DbgMsg(kDDump) << "");
    EXPECT_TRUE(reports.Has(kDDump, "Menu title: list, numItems: 2"));

    // deep is reached from menu, so this link would close a circle and the recursive searches
    // would run forever. It is refused with a warning.
    MenuSetItemSubMenu(deep.get(), 1, menu.get());
    EXPECT_EQ(nullptr, deep->At(1)->GetSubMenu()) << "which would never end";
    EXPECT_TRUE(reports.Has(kDWarn, "A menu cannot open from itself."));
}

TEST_F(MenuItemsTest, NobodyPointsToAMenuThatIsGone) {
    gMenuManager.DisposeAllMenus();
    gMenuManager.Init(nullptr, 10);
    const auto menu = List("File"), clone = std::unique_ptr<BaseMenu>(menu->Clone(5));
    auto sub = List("Open", 2);
    // The number 2 now leads to menu and not to sub, so whoever finds sub by its ID gets the wrong
    // one. Links have to hold for the object itself.
    gMenuManager.StoreMenu(2, menu.get());  // somebody else has the number
    for (BaseMenu* parent : {menu.get(), clone.get()}) MenuSetItemSubMenu(parent, 1, sub.get());
    // This clone is made after the link was set, so it takes the link over without a
    // MenuSetItemSubMenu() of its own and has to lose it too.
    const std::unique_ptr<BaseMenu> copy(clone->Clone(6));
    sub.reset();
    for (const BaseMenu* parent : {menu.get(), clone.get(), copy.get()})
        EXPECT_EQ(nullptr, parent->At(1)->GetSubMenu());
    // The end of sub must not clear an entry that merely has the same number.
    EXPECT_EQ(menu.get(), gMenuManager.GetMenu(2));
    // menu belongs to the unique_ptr here, so its entry is emptied before the manager disposes of
    // what it holds.
    gMenuManager.StoreMenu(2, nullptr);
    gMenuManager.DisposeAllMenus();
}

TEST_F(MenuItemsTest, ItemsKeepTheDataOfTheirOwners) {
    // Static, as a lambda that captures nothing is needed for the function pointer. It is set in a
    // statement of its own so that a repeated run starts from 1 again.
    static int32_t copies;
    copies = 1;
    // Request 0 asks for a copy, others give one up. Cloning turns 5 into 6 and the count into 2;
    // the ends of both items bring it to 0.
    const MenuUserDataProc count = [](int32_t request, uint64_t data, uint64_t* copy) {
        copies += request ? -1 : 1;
        if (!request) *copy = data + 1;
    };
    {
        ListMenuItem item(ShortText("x"), 0, nullptr);
        item.SetUserData(5, count);
        const std::unique_ptr<BaseMenuItem> copy(item.Clone());
        EXPECT_EQ(6u, copy->GetUserData());
        EXPECT_EQ(2, copies);
    }
    EXPECT_EQ(0, copies);

    const auto menu = List("x");
    const uint32_t key[] = {vkAscii, '+', kMenuModifier, 0};
    menu->At(1)->SetData(key, 1, FourCC("MKey"));
    uint32_t read[5] = {1, 1, 1, 1, 1};
    // Four 32-bit values are 16 bytes. The buffer has room for 20, and the rest is cleared, so
    // read[4] turns from 1 into 0.
    EXPECT_EQ(16, MenuGetItemData(menu.get(), 1, read, sizeof read, FourCC("MKey")));
    EXPECT_EQ('+', read[1]);
    EXPECT_EQ(0u, read[4]);
    EXPECT_EQ(0, MenuGetItemData(menu.get(), 1, read, sizeof read, FourCC("else")));
}

MenuShortcut Shortcut(int16_t key, uint32_t character, uint32_t modifiers) {
    MenuShortcut shortcut;
    MakeShortcut(&shortcut, key, character, modifiers);
    return shortcut;
}

TEST(MenuShortcutsTest, KeysForMenus) {
    const struct {
        MenuShortcut shortcut;
        bool valid, usable;
        const char* text;
    } cases[] = {{Shortcut(vkAscii, 's', kMenuModifier | kShiftModifier), true, true, "Ctrl+Shift+S"},
                 {Shortcut(vkAscii, 's', 0), true, false, "S"},
                 {Shortcut(vkAscii, 8, kMenuModifier), true, false, "Ctrl+\b"},
                 {Shortcut(vkAscii, ' ', kMenuModifier), true, true, "Ctrl+Space"},
                 {Shortcut(vkF5, 0, 0), true, true, "F5"},
                 {Shortcut(vkPageUp, 0, kMenuModifier), true, true, "Ctrl+Page Up"},
                 {Shortcut(vkHelp, 0, kMenuModifier), false, false, "Ctrl+Help"},
                 {Shortcut(vkMute, 0, kMenuModifier), false, false, "Ctrl+"}};  // keyboards don't have it
    for (const auto& c : cases) {
        uint8_t text[256];
        ShortcutText(&c.shortcut, text, true);
        EXPECT_EQ(c.text, StrOf(text));
        EXPECT_EQ(c.valid, IsValidShortcut(&c.shortcut)) << c.text;
        EXPECT_EQ(c.usable, ShortcutIsUsable(&c.shortcut)) << c.text;
    }
    constexpr uint32_t kMenuShift = kMenuModifier | kShiftModifier;
    const struct {
        MenuShortcut a, b;
        // Shift is ignored for "1", as some layouts need it to type a digit, but it counts for
        // letters. The case of a letter doesn't count, nor does the character of a key that isn't
        // vkAscii.
        bool match;
    } pairs[] = {{Shortcut(vkAscii, '1', kMenuShift), Shortcut(vkAscii, '1', kMenuModifier), true},
                 {Shortcut(vkAscii, 'A', kMenuShift), Shortcut(vkAscii, 'A', kMenuModifier), false},
                 {Shortcut(vkAscii, 'a', kMenuModifier), Shortcut(vkAscii, 'A', kMenuModifier), true},
                 {Shortcut(vkF5, 1, 0), Shortcut(vkF5, 2, 0), true},
                 {Shortcut(vkF5, 0, 0), Shortcut(vkF6, 0, 0), false}};
    for (const auto& pair : pairs) EXPECT_EQ(pair.match, ShortcutsMatch(&pair.a, &pair.b)) << &pair - pairs;
}
TEST(MenuShortcutsTest, CtrlIWorksOnTurkishDesktops) {
    // In this locale the capital of "i" is a dotted letter and not "I", so a comparison through
    // the locale's own case rules would miss this shortcut.
    LocaleFolder locales(LC_CTYPE);
    if (!locales.Use("tr_TR", "ISO-8859-9")) GTEST_SKIP() << "needs localedef and its sources";
    const MenuShortcut pressed = Shortcut(vkAscii, 'i', kMenuModifier), wanted = Shortcut(vkAscii, 'I', kMenuModifier);
    EXPECT_TRUE(ShortcutsMatch(&pressed, &wanted));
}

}  // namespace
