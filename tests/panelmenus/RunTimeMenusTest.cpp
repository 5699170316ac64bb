/*
 * Checks the menus that programs bring along: how they are stored, built, copied, changed and
 * used. The first tests work on data alone: a ProgramMenu is a flat list with levels, which is
 * flattened to bytes, read back and built into a tree of BaseMenus. The others run a program whose
 * menu comes from a file written in SetUp. There Choose or real keys and clicks stand for the
 * user, Next asks as the program does, and ref is the number by which the program names its menu.
 * Asking and choosing also open and block the bar, so their order matters.
 */
#include "panelmenus/RunTimeMenus.h"

#include <clocale>
#include <fstream>

#include "../Texts.h"
#include "Fuzz.h"
#include "controls/String.h"
#include "debugger/ErrorTools.h"
#include "editor/Above.h"
#include "editor/MenuTexts.h"
#include "editor/RecentFiles.h"
#include "execsys/Reservations.h"
#include "help/ContextHelp.h"
#include "linker/LinkIds.h"
#include "menus/BaseMenu.h"
#include "mgcore/ResFiles.h"
#include "mgcore/StringUtils.h"
#include "panel/EventPanel.h"
#include "panel/KeyFocus.h"
#include "panel/PanelEvents.h"
#include "panel/PanelKeys.h"
#include "panel/TextOnPanel.h"
#include "panel/WindowAreas.h"
#include "panelmenus/Above.h"
#include "panelmenus/MenuPrimitives.h"
#include "panelmenus/MenuRefs.h"
#include "panelmenus/MenuTrees.h"
#include "panelmenus/WindowMenus.h"
#include "vi/Above.h"

namespace {

// Level 0 is for the head of the list, 1 for the titles of the bar, and an item with a higher
// level belongs below the nearest one before it that is a level up.
ProgramMenuItem Item(uint32_t level, const char* name, const char* tag = "") {
    ProgramMenuItem item;
    item.level = level;
    item.name = name;
    item.tag = tag;
    item.flags = kItemEnabled;
    return item;
}
// "File(New,-,Exit),Edit"
std::string Shape(const BaseMenu* menu) {
    std::string shape;
    for (int32_t i = 1; i <= MenuCountItems(menu); i++) {
        const BaseMenuItem& item = *menu->At(i);
        shape += (i > 1 ? "," : "") + (item.IsSeparator() ? "-" : PStrToStdString(item.GetName()));
        if (item.GetSubMenu()) shape += "(" + Shape(item.GetSubMenu()) + ")";
    }
    return shape;
}
std::string TagAt(const BaseMenu* menu, int32_t position) {
    // Pascal strings have a length byte and up to 255 characters, so 256 bytes hold any tag.
    uint8_t tag[256];
    MenuGetItemTag(menu, position, tag);
    return PStrToStdString(tag);
}

using MenuTreesTest = MenuTextsTest;

TEST_F(MenuTreesTest, FilesHoldTreesOfItems) {
    ProgramMenu menu = {Item(0, "Menubar"), Item(1, "Plant"), Item(2, "Start", "START"), Item(1, "Help")};
    menu[2].shortcut = {vkF5, 0, kShiftModifier, 0};
    menu[2].flags |= kItemChecked;
    const std::string bytes = FlattenRTMenuData(menu);
    ProgramMenu read;
    ASSERT_EQ(0, UnflattenRTMenuData(bytes, kMenuFormat, &read));
    ASSERT_EQ(4u, read.size());
    EXPECT_EQ("START", read[2].tag);
    EXPECT_EQ(menu[2].flags, read[2].flags);
    EXPECT_TRUE(ShortcutsEqual(&menu[2].shortcut, &read[2].shortcut));
    BaseMenu* bar = nullptr;
    ASSERT_EQ(0, BuildRunTimeMenu(read, "plant", &bar));
    EXPECT_EQ("Plant(Start),Help", Shape(bar));
    // The bytes are good, but this version is not one that can be read, and the version is not
    // guessed from the data.
    EXPECT_EQ(kErrMenuFileVersion, UnflattenRTMenuData(bytes, 0x01000000, &read));
    // Cut anywhere, it is no menu.
    for (size_t size = 0; size < bytes.size(); size++)
        ASSERT_EQ(kErrMenuFileVersion,
                  UnflattenRTMenuData(std::string_view(bytes).substr(0, size), kMenuFormat, &read));
    DisposeRunTimeMenu(bar);
}

TEST_F(MenuTreesTest, DescriptionsOfMenusKeepMarksAndLettersThatLookLikeThem) {
    // A single underscore marks the letter behind it and does not show: "H_alt" reads Halt. Two at
    // the start say that the rest has no mark, so the underscore in "__in_1" is a plain character
    // and the item reads in_1.
    const ProgramMenu menu = {Item(0, "Menubar"), Item(1, "_Plant"), Item(1, "H_alt"), Item(1, "__in_1"),
                              Item(1, "__a@b")};
    BaseMenu* bar = nullptr;
    ASSERT_EQ(0, BuildRunTimeMenu(menu, "", &bar));
    EXPECT_EQ("Plant,Halt,in_1,a@b", Shape(bar));
    const ProgramMenu read = NewRTMenuDataFromMenu(bar, true);
    ASSERT_EQ(menu.size(), read.size());
    // The way back must restore the marks and the doubled underscores. Otherwise in_1 would come
    // back as a name with 1 as its marked letter.
    for (size_t i = 0; i < menu.size(); i++) EXPECT_EQ(menu[i].name, read[i].name);
    DisposeRunTimeMenu(bar);
}

TEST_F(MenuTreesTest, OldFilesNameTheirKeys) {
    // Numbers in these files have four bytes with the highest first: 3 becomes 0, 0, 0, 3. A text
    // is its length in this form and then its characters.
    const auto number = [](uint32_t value) {
        return std::string{char(value >> 24), char(value >> 16), char(value >> 8), char(value)};
    };
    const auto text = [&](const std::string& t) { return number(uint32_t(t.size())) + t; };
    const auto item = [&](uint32_t flags, const char* key) {
        return number(1) + text("Item") + text("T") + number(0) + number(flags) + text(key);
    };
    // The same flags mean different keys in the two versions. With 4 and "q", the older one gives
    // the menu key and Shift, the newer one Shift alone. A function key without flags has no
    // modifier.
    struct {
        uint32_t version, flags;
        const char* key;
        MenuShortcut expected;
    } static constexpr kCases[] = {
        {0x01010000, 4, "q", {vkAscii, 'Q', kMenuModifier | kShiftModifier, 0}},
        {0x01020000, 4, "q", {vkAscii, 'Q', kShiftModifier, 0}},
        {0x01020000, 0, "f7", {vkF7, 0, 0, 0}},
    };
    for (const auto& c : kCases) {
        const std::string bytes = number(0) + number(0) + number(3) + number(1) + number(1) + item(c.flags, c.key);
        ProgramMenu read;
        ASSERT_EQ(0, UnflattenRTMenuData(bytes, c.version, &read));
        EXPECT_TRUE(ShortcutsEqual(&c.expected, &read[0].shortcut)) << c.key;

        // What was read from an old file must survive being written in the old form and read
        // again.
        ProgramMenu again;
        ASSERT_EQ(0, UnflattenRTMenuData(FlattenRTMenuData(read, kMenuFormat12), kMenuFormat12, &again));
        EXPECT_TRUE(ShortcutsEqual(&c.expected, &again[0].shortcut)) << "written in the old form";
    }
    // English ones are understood in all languages, others only in their own.
    ApplicationLanguageCode = kLanguageGerman;
    EXPECT_EQ(uint32_t{vkDelete}, RTMKeyNameToKeyCode("delete", kLanguageEnglish));
    EXPECT_EQ(uint32_t{vkEnter}, RTMKeyNameToKeyCode("Enter", kLanguageEnglish));
    // The application is set to German here, but the language passed in decides, and in English
    // there is no key of this name.
    EXPECT_EQ(0u, RTMKeyNameToKeyCode("Entf", kLanguageEnglish));
    EXPECT_EQ(uint32_t{vkAscii}, RTMKeyNameToKeyCode("q", kLanguageFrench));
    LongText keypad("Keypad Enter");
    MenuShortcut shortcut;
    EXPECT_TRUE(ShortcutFromCluster({0, 1, keypad.Get()}, &shortcut));
    EXPECT_EQ(uint32_t{vkEnter}, shortcut.virtualKey) << "programs give them so, too";
    // The language is global, so the tests that follow need it set back.
    ApplicationLanguageCode = kLanguageEnglish;
}

TEST_F(MenuTreesTest, TagsAreUniqueAndTheApplicationsComeOnce) {
    const std::string longest(255, 'x');
    MenuTags tags;
    // Case does not count. "A" meets "a" and becomes A_1; the next "a" finds a_1 taken as well and
    // becomes a_2.
    EXPECT_EQ("a", tags.MakeUnique("a"));
    EXPECT_EQ("A_1", tags.MakeUnique("A"));
    EXPECT_EQ("a_2", tags.MakeUnique("a"));
    tags.Add(longest);
    // A tag has at most 255 characters, so the longest one is cut to 250 to make room for its
    // number.
    EXPECT_EQ(std::string(250, 'x') + "_1", tags.MakeUnique(longest));
    BaseMenu* bar = nullptr;
    // An item with a tag of the application takes its name from there, so "?" shows as Exit, and
    // the tag may be in small letters. The second "T" is made unique.
    ASSERT_EQ(0, BuildRunTimeMenu({Item(0, ""), Item(1, "File"), Item(2, "?", "app_exit"), Item(2, "", "APP_SEPARATOR"),
                                   Item(2, "One", "T"), Item(2, "Two", "T")},
                                  "bar", &bar));
    EXPECT_EQ("File(Exit,-,One,Two)", Shape(bar));
    BaseMenu* const menu = bar->At(1)->GetSubMenu();
    EXPECT_EQ("T_1", TagAt(menu, 4));
    BaseMenu* appMenu = nullptr;
    int32_t position = 0;
    // The separator has a tag of the application, too, but there is no item of the application
    // behind it.
    EXPECT_FALSE(RTMMapToAppItem(menu, 3, &appMenu, &position));
    ASSERT_TRUE(RTMMapToAppItem(menu, 1, &appMenu, &position));
    EXPECT_EQ(kFileMenu, MenuGetID(appMenu));
    // What the application does to its item shows in the other.
    MenuDisableItem(appMenu, position);
    EXPECT_TRUE(RefreshLinkedRTMItems(bar));
    EXPECT_FALSE(menu->At(1)->IsEnabled());
    // Collects the tags in the bar, so that the insertion below finds APP_EXIT taken. For a tag of
    // the application this is an error; it gets no number as "T" did.
    MenuTags used(bar);
    ProgramMenuItem again = Item(0, "", "APP_EXIT");
    EXPECT_EQ(kErrMenuTagInUse, InsertRTMItem(menu, &used, &again, kLastMenuItem));
    // This tag stands for a whole group of items, and a bar cannot take a group among its titles.
    again.tag = "APP_WINDOWS";
    EXPECT_EQ(kErrGroupInBar, InsertRTMItem(bar, &used, &again, kLastMenuItem));
    again.tag = "APP_SAVE";  // which running programs don't offer
    EXPECT_EQ(kErrNoAppItem, InsertRTMItem(menu, &used, &again, kLastMenuItem));
    DisposeRunTimeMenu(bar);
}

TEST_F(MenuTreesTest, WhatTheApplicationDoesNotOfferIsLeftOut) {
    BaseMenu* bar = nullptr;
    // Items that cannot be had are dropped without an error. APP_SAVE goes together with Below,
    // which hangs under it, the second APP_EXIT goes because the tag is taken, and APP_WINDOWS
    // goes because it is a group in the bar.
    ASSERT_EQ(0, BuildRunTimeMenu({Item(0, ""), Item(1, "File"), Item(2, "", "APP_SAVE"), Item(3, "Below", "BELOW"),
                                   Item(2, "Exit", "APP_EXIT"), Item(2, "Again", "APP_EXIT"),
                                   Item(1, "", "APP_WINDOWS"), Item(1, "Plant"), Item(2, "Halt", "HALT")},
                                  "bar", &bar));
    EXPECT_EQ("File(Exit),Plant(Halt)", Shape(bar));
    DisposeRunTimeMenu(bar);
}

TEST_F(MenuTreesTest, TooManyLevelsGiveNoMenu) {
    // Level 65 is too deep, so the whole list is refused and read stays empty.
    ProgramMenu menu = {Item(0, ""), Item(1, "A"), Item(65, "B")}, read;
    EXPECT_EQ(kErrMenuFileVersion, UnflattenRTMenuData(FlattenRTMenuData(menu), kMenuFormat, &read));
    EXPECT_TRUE(read.empty());
    // Level 64 is accepted, but an item can be only one level below the one before it. Behind the
    // A on level 1 it is therefore read as 2.
    menu[2].level = 64;
    EXPECT_EQ(0, UnflattenRTMenuData(FlattenRTMenuData(menu), kMenuFormat, &read));
    ASSERT_EQ(3u, read.size());
    EXPECT_EQ(2u, read[2].level);
}

// Damaged files give a menu or an error.
TEST_F(MenuTreesTest, FuzzedFilesDoNoHarm) {
    const std::string bytes =
        FlattenRTMenuData({Item(0, "Menubar"), Item(1, "File", "APP_FILE"), Item(2, "", "APP_EXIT"),
                           Item(2, "Start", "START"), Item(3, "Now", "START"), Item(1, "Help")});
    // The current format stands here twice, so about half of the rounds use it and the rest an old
    // one.
    constexpr uint32_t kVersions[] = {kMenuFormat, kMenuFormat, 0x01020000, 0x01010000};
    Fuzz(3000, [&](FuzzRandom& random) {
        ProgramMenu read;
        // Must start as null, because the bar is disposed of even when building it has failed.
        BaseMenu* bar = nullptr;
        if (UnflattenRTMenuData(Damaged(bytes, random), kVersions[random() % 4], &read)) return;
        // Walking through the finished tree touches each item and name, which would bring out a
        // broken link.
        if (!BuildRunTimeMenu(read, "", &bar)) Shape(bar);
        DisposeRunTimeMenu(bar);
    });
}

TEST_F(MenuTreesTest, CopiesOfTheApplicationsBarStandForIt) {
    BaseMenu* const app = MenuMgrGetMenu(kDefaultMenuBar);
    BaseMenu* const copy = CopyMenuAsRunTimeMenu(app);
    ASSERT_TRUE(copy);
    EXPECT_EQ(Shape(app), Shape(copy));
    // A path joins the tags from the title down to the item with colons.
    EXPECT_EQ("APP_FILE:APP_EXIT", GetRTMTagPath(copy, "APP_EXIT"));
    // Read before the copy is gone, to see that its number becomes free with it.
    const int32_t id = MenuGetID(copy);
    DisposeRunTimeMenu(copy);
    EXPECT_EQ(uint32_t{kFreeMenuID}, GetMenuIDType(id));
}

TEST_F(MenuTreesTest, CopiedItemsFindTheirOwnWhenThoseMove) {
    BaseMenu* source = nullptr;
    ASSERT_EQ(0, BuildRunTimeMenu({Item(0, ""), Item(1, "A", "A"), Item(1, "B", "B"), Item(1, "List", "LIST"),
                                   Item(1, "More"), Item(1, "Last", "LAST")},
                                  "bar", &source));
    // Puts two items from position 3, List and More, into one group under the tag of the first.
    ASSERT_EQ(0, MenuGroupItems(source, 3, 2, source->At(3)->GetTag()));
    BaseMenu* const copy = CopyMenuAsRunTimeMenu(source);
    ASSERT_TRUE(copy);
    // Now the first item of the copy has lost its source, and the others have to find theirs one
    // place earlier: 2 leads to 1 and 5 to 4. Positions remembered from the time of copying would
    // be wrong.
    MenuDeleteItem(source, 1);
    BaseMenu* found = nullptr;
    int32_t at = 0;
    EXPECT_FALSE(MenuResolveLinkedItem(copy, 1, &found, &at));
    for (int32_t i = 2; i <= 5; i++) {
        EXPECT_TRUE(MenuResolveLinkedItem(copy, i, &found, &at)) << i;
        EXPECT_EQ(i - 1, at);
    }
    // The copy goes first, while the menu that its items lead to still exists.
    DisposeRunTimeMenu(copy);
    DisposeRunTimeMenu(source);
}

TEST_F(MenuTreesTest, ShortcutsOfProgramsHaveWholeCharacters) {
    // Kept as a string of its own, because a later setlocale call may overwrite the text that the
    // pointer leads to.
    const std::string before = setlocale(LC_CTYPE, nullptr);
    ASSERT_TRUE(setlocale(LC_CTYPE, "C.utf8"));
    LongText key("\u00e9"), text;
    MenuShortcut shortcut, typed;
    EXPECT_TRUE(ShortcutFromCluster({0, 1, key.Get()}, &shortcut));
    WEvent event = {};
    event.input.virtualKey = vk2ByteChar;
    // The letter is C3 A9 in UTF-8, and the event has both bytes in one number with the first byte
    // lowest. Taking one byte for the character would lose the key.
    event.input.character = 0xA9C3;
    event.input.modifiers = kMenuModifier;
    MakeShortcutFromEvent(&typed, &event);
    EXPECT_TRUE(ShortcutIsUsable(&typed));
    EXPECT_TRUE(ShortcutsMatch(&shortcut, &typed));
    // The call writes the name of the key into this handle. Whatever handle is there afterwards
    // goes back to text, which then owns it.
    MenuKeyCluster shown = {0, 0, text.Get()};
    ShortcutToCluster(shortcut, &shown);
    EXPECT_EQ("\u00c9", StrOf(shown.key));
    *text.Var() = shown.key;
    setlocale(LC_CTYPE, before.c_str());
}

TEST_F(MenuTreesTest, ReferencesOutliveShortcutMenus) {
    BaseMenu* menu = nullptr;
    uint32_t ref = 0;
    ASSERT_EQ(0, NewRunTimeMenu("Shortcuts", false, &menu));
    ASSERT_EQ(0, NewPopUpMenuRef(menu, 1000, nullptr, nullptr, &ref));
    LongText name("Pause"), tag("PAUSE");
    InsertMenuItemsBlock insert = {};
    insert.menu = ref;
    // With this kind, names and tags are single texts and not arrays, hence the casts of the
    // handles.
    insert.kind = kOneMenuItem;
    insert.names = reinterpret_cast<UHandle>(name.Get());
    insert.tags = reinterpret_cast<UHandle>(tag.Get());
    insert.after = kAfterMenuPosition;
    InsertMenuItems(&insert);
    EXPECT_EQ(0, insert.err);
    insert.menuTag = tag.Get();  // the item becomes a menu
    LongText below("Long"), belowTag("LONG");
    insert.names = reinterpret_cast<UHandle>(below.Get());
    insert.tags = reinterpret_cast<UHandle>(belowTag.Get());
    InsertMenuItems(&insert);
    EXPECT_EQ(0, insert.err);
    EXPECT_EQ("Pause(Long)", Shape(menu));

    // The menu goes while its reference is still held. The calls below must notice that by the
    // reference and report an error, not touch the menu that is gone.
    DisposeMenu(menu);
    InsertMenuItems(&insert);
    EXPECT_EQ(kErrNoMenu, insert.err);
    DeleteMenuItemsBlock drop = {};
    drop.menu = ref;
    drop.kind = kOneMenuItem;
    drop.items.tag = tag.Get();
    DeleteMenuItems(&drop);
    EXPECT_EQ(kErrNoMenu, drop.err);
    MenuItemInfoBlock info = {};
    info.menu = ref;
    info.tag = tag.Get();
    SetMenuItemInfo(&info);
    EXPECT_NE(0, info.err);
    LongText text;
    EXPECT_EQ(kErrNoMenu, RTMGetMenuItemInfo(ref, tag.Get(), text.Var(), nullptr, nullptr, nullptr, nullptr));
    uint8_t timedOut = 0;
    // Asking for a choice is no error in this state: it returns 0 and says at once that the time
    // is up.
    EXPECT_EQ(0, RTMGetMenuSelection(ref, nullptr, nullptr, 0, &timedOut));
    EXPECT_TRUE(timedOut);
    MenuRefRelease(ref);
    CleanUpRTMenus();
}

// A program that shows a menu of its own, from a file.
class RunTimeMenusThreadTest : public EventPanelTest {
protected:
    void SetUp() override {
        ASSERT_NO_FATAL_FAILURE(EventPanelTest::SetUp());
        m_texts = std::make_unique<AppTexts>();
        // Menus left by earlier tests go now that the texts are there, so that the next ones are
        // built with them.
        ShutDownQXMenuMgr();
        InitRunTimeMenus();
        const std::string file = testing::TempDir() + "/plant.rtm";
        // The file begins with a Pascal string: \15 is octal for 13, the length of "Run-Time
        // Menu". The version follows in four bytes, with their count given because two of them are
        // zero. The stream is a temporary, so the file is written and closed before its path is
        // used.
        std::ofstream(file, std::ios::binary)
            << "\15Run-Time Menu" << std::string("\1\3\0\0", 4)
            << FlattenRTMenuData({Item(0, ""), Item(1, "Plant", "PLANT"), Item(2, "Start", "START"),
                                  Item(2, "Halt", "HALT"), Item(2, "", "APP_EXIT")});
        m_file = PathRef(file, PathRefFormatUnix());
        EXPECT_EQ(0, SetVIRunTimeMenuPath(&program->vi, &m_file));
        EXPECT_EQ(0, RTMGetCurVIsMenu(&program->vi, &ref));
    }
    void TearDown() override {
        // Goes from the users to what they use: the menus of the program, the references, the
        // application's menus and last the texts.
        ForgetProgramMenus(&program->vi);
        CleanUpRTMenus();
        ShutDownQXMenuMgr();
        m_texts.reset();
        EventPanelTest::TearDown();
    }
    // Asks the heap each time, because a change of menu or the end of the program puts another bar
    // there. A pointer from before could be out of date.
    BaseMenu* Bar() { return GetHeapMenuBar(program->vi.GetFPHeap()); }
    // Sends the event that a choice in the menu of the first title would cause, without opening
    // any menu. It therefore gets through even when the bar is blocked for the user. Positions
    // count from 1.
    int32_t Choose(int32_t position) {
        BaseMenu* const menu = Bar()->At(1)->GetSubMenu();
        WEvent event = {};
        event.what = weMenuSelect;
        event.window = window;
        MenuEventOf(event).menuID = MenuGetID(menu);
        MenuEventOf(event).item = position;
        MenuEventOf(event).command = uint32_t(menu->At(position)->GetItemID());
        return WSendEvent(&event);
    }
    std::string Next() {  // what the program gets
        LongText tag, path;
        uint8_t timedOut = 0;
        // The waiting time is 0, so this never waits. A choice reads like "START PLANT:START", the
        // tag and then the path. Asking has an effect besides: it opens the bar, which stays
        // blocked until the program asks again after a choice.
        EXPECT_EQ(0, RTMGetMenuSelection(ref, tag.Var(), path.Var(), 0, &timedOut));
        return timedOut ? "none" : tag.Str() + " " + path.Str();
    }
    uint32_t ref = 0;
    PathRef m_file;

private:
    std::unique_ptr<AppTexts> m_texts;
};

TEST_F(RunTimeMenusThreadTest, EventsKnowTheMenuAlsoWhenNobodyHasAskedForIt) {
    // Drops the reference that SetUp got, so nobody has asked for the menu when the choice comes.
    ForgetProgramMenus(&program->vi);
    EventStructure events(Header(),
                          {{1, 0, kUserMenuSelectionEvent, kOfVI, 0}, {2, 0, kAppMenuSelectionEvent, kOfVI, 0}});
    MenuEvent command = {};
    int32_t position = 0;
    // The search also sets position, which is why the item of the command is filled in only
    // afterwards.
    command.menuID = MenuGetID(FindRTMItem(MenuMgrGetMenu(kDefaultMenuBar), "APP_EXIT", &position));
    command.item = position;
    TellOfAppMenuChoice(&program->vi, command);
    ASSERT_EQ(2, events.Take());
    EXPECT_TRUE(IsMenuRef(events.Event<MenuSelectedD>().menu));
    events.Done();
    ForgetProgramMenus(&program->vi);
    EXPECT_EQ(0, SetVIRunTimeMenuPath(&program->vi, &m_file));
    ASSERT_EQ(1, Choose(2));
    ASSERT_EQ(1, events.Take());
    // Copied out because the event is finished before the comparison. The program must get the
    // same number when it asks for its menu later.
    const uint32_t menu = events.Event<MenuSelectedD>().menu;
    EXPECT_TRUE(IsMenuRef(menu));
    events.Done();
    EXPECT_EQ(0, RTMGetCurVIsMenu(&program->vi, &ref));
    EXPECT_EQ(ref, menu);
    events.Stop();
    EndProgram();
}

TEST_F(RunTimeMenusThreadTest, FilesOfVIsNameTheirMenus) {
    const std::string name = testing::TempDir() + "/menus.vi";
    std::remove(name.c_str());
    PathRef file(name, PathRefFormatUnix()), menu("plant.rtm", PathRefFormatUnix());
    uint32_t resources = 0;
    ASSERT_EQ(0, RCreateFile(&file, 1, FourCC("QRNX"), FourCC("QXIN"), 0600));
    ASSERT_EQ(0, ROpenFile(&file, 0, &resources, nullptr, nullptr));
    // The first call has no place to write to and only gives the size; the second fills the
    // string.
    std::string flat(size_t(FFlattenPath(&menu, nullptr)), '\0');
    FFlattenPath(&menu, reinterpret_cast<uint8_t*>(flat.data()));
    // The VI's file holds a relative path, "plant.rtm". It is found beside the VI, as both files
    // are in the same directory, and so the full path comes out below.
    EXPECT_EQ(0, RAdd(HandleOf(flat), resources, FourCC("RTMP"), 0, nullptr));
    EXPECT_EQ(0, RCloseFile(resources));

    EndProgram();  // VIs get other names only then
    // Put back at the end, because the rest of the fixture goes on using the VI under its old
    // name.
    const LinkIdentity before = program->vi.Identity();
    ForgetProgramMenus(&program->vi);
    program->vi.SetIdentity(LinkId("menus.vi", 1, name.c_str()));
    // The menu of the file is looked up for this run, so the path and the bar can be checked
    // without any call that sets them.
    ASSERT_EQ(0, program->vi.Execution().Go());
    Path path = nullptr;
    EXPECT_EQ(0, GetVIRunTimeMenuPath(&program->vi, &path));
    EXPECT_TRUE(PathRef(path).Compare(m_file, PathRef::kExact)) << PathRef(path).ToString();
    FDestroyPath(&path);
    EXPECT_EQ("Plant(Start,Halt,Exit)", Shape(Bar()));
    EndProgram();
    program->vi.SetIdentity(before);
}

TEST_F(RunTimeMenusThreadTest, ProgramsGetWhatTheUserChooses) {
    EXPECT_EQ("Plant(Start,Halt,Exit)", Shape(Bar()));
    EXPECT_TRUE(IsVIMenuTrackingBlocked(&program->vi)) << "until the program asks";
    EXPECT_EQ("none", Next());
    EXPECT_FALSE(IsVIMenuTrackingBlocked(&program->vi));
    // Each choice blocks the bar until the program asks again. The second one is sent all the same
    // and waits behind the first, so both come out in order before "none".
    EXPECT_EQ(1, Choose(1));
    EXPECT_TRUE(IsVIMenuTrackingBlocked(&program->vi));
    EXPECT_EQ(1, Choose(2));
    EXPECT_EQ("START PLANT:START", Next());
    EXPECT_EQ("HALT PLANT:HALT", Next());
    EXPECT_EQ("none", Next());
    uint8_t timedOut = 0;
    EXPECT_EQ(kErrNoMenu, RTMGetMenuSelection(ref + 1, nullptr, nullptr, 0, &timedOut));
    EndProgram();
    // After the run the panel goes back to the application's bar. The flag for a bar in the frame
    // is set in the same expression, just before Bar() reads.
    EXPECT_EQ(MenuMgrGetMenu(kDefaultMenuBar),
              (HeapExtension(program->vi.GetFPHeap())->winFlags = kFrameMenuBar, Bar()));
}

TEST_F(RunTimeMenusThreadTest, TheSmallestBarIsOpenInEachRun) {
    // This bar opens although the program never asks for a choice. The setting also outlasts a
    // run, so the second round finds the same bar.
    SetSmallestVIRunTimeMenu(&program->vi);
    for (int32_t run = 0; run < 2; run++) {
        EXPECT_EQ("File(Close,Exit),Edit(Cut,Copy,Paste),Help(Show Context Help)", Shape(Bar())) << run;
        EXPECT_FALSE(IsVIMenuTrackingBlocked(&program->vi)) << run;
        EndProgram();
        ASSERT_EQ(0, program->vi.Execution().Go());
    }
    EndProgram();
}

TEST_F(RunTimeMenusThreadTest, ProgramsWaitForWhatTheUserChooses) {
    int32_t woken = 0;
    // Without captures the lambda becomes a plain procedure, and the counter reaches it through
    // the data pointer of the handler.
    const OccurProc wake = [](void* count) { ++*static_cast<int32_t*>(count); };
    const MagicCookie chosen = AllocOccur(), handler = AllocOccurHdlr(chosen, wake, &woken);
    // Handlers run when their thread serves its occurrences, so this does so on each pass until
    // the count is reached or the pumping gives up.
    const auto isWoken = [&](int32_t times) {
        return WindowsFixture::PumpUntil([&] {
            OccServiceCurrentThread();
            return woken == times;
        });
    };
    EXPECT_EQ("none", Next());
    EXPECT_EQ(0, RTMAddMenuSelOccur(ref, chosen, handler, 1, -1, nullptr));
    OccServiceCurrentThread();
    // Nothing has been chosen yet, so registering alone must not wake anyone.
    EXPECT_EQ(0, woken);
    EXPECT_EQ(1, Choose(1));
    EXPECT_TRUE(isWoken(1));
    EXPECT_EQ("START PLANT:START", Next());
    EXPECT_EQ("none", Next());
    EXPECT_EQ(1, Choose(2));
    // The choice was made before anyone waited. Registering has to find it and fire at once, or
    // the program would wait for a choice that is already there.
    EXPECT_EQ(0, RTMAddMenuSelOccur(ref, chosen, handler, 1, -1, nullptr));
    EXPECT_TRUE(isWoken(2)) << "the user was faster";
    EXPECT_EQ(kErrNoMenu, RTMAddMenuSelOccur(ref + 1, chosen, handler, 1, -1, nullptr));
    // The handler belongs to the occurrence, so it goes first.
    DeallocOccurHdlr(handler);
    DeallocOccur(chosen);
}

// A program has menus for operators and for experts, and exchanges them while another of its loops waits for a choice.
TEST_F(RunTimeMenusThreadTest, MenusThatAreExchangedAreAsOpenAsTheOldOnes) {
    const MagicCookie chosen = AllocOccur(), handler = AllocOccurHdlr(
                                                 chosen, [](void*) {}, nullptr);
    // The same file is set again, which still replaces the bar. Reading Bar() is part of the
    // exchange, because the new bar shows only then.
    const auto exchange = [&] {
        EXPECT_EQ(0, SetVIRunTimeMenuPath(&program->vi, &m_file));
        EXPECT_EQ("Plant(Start,Halt,Exit)", Shape(Bar()));
    };
    exchange();
    EXPECT_TRUE(IsVIMenuTrackingBlocked(&program->vi)) << "until the program asks";
    EXPECT_EQ("none", Next());
    // Waiting for the occurrence counts as asking, so the bar that comes next must be open.
    EXPECT_EQ(0, RTMAddMenuSelOccur(ref, chosen, handler, 1, -1, nullptr));
    exchange();
    EXPECT_FALSE(IsVIMenuTrackingBlocked(&program->vi)) << "it has asked";

    SetVIMenuTrackingBlocked(&program->vi, true);  // the program measures
    // Twice, since the state has to pass from one new bar to the next and not just from the first
    // one.
    for (int32_t i = 0; i < 2; i++) exchange();
    EXPECT_TRUE(IsVIMenuTrackingBlocked(&program->vi));
    SetVIMenuTrackingBlocked(&program->vi, false);

    EXPECT_EQ(1, Choose(1));
    EXPECT_EQ("START PLANT:START", Next());
    // This time Bar() is not read in between, so the program asks while the new bar has yet to
    // show. It must open nonetheless.
    EXPECT_EQ(0, SetVIRunTimeMenuPath(&program->vi, &m_file));
    EXPECT_EQ("none", Next());  // it asks before the new bar shows
    EXPECT_EQ(0, RTMAddMenuSelOccur(ref, chosen, handler, 1, -1, nullptr));
    EXPECT_EQ("Plant(Start,Halt,Exit)", Shape(Bar()));
    EXPECT_FALSE(IsVIMenuTrackingBlocked(&program->vi));
    DeallocOccurHdlr(handler);
    DeallocOccur(chosen);
    EndProgram();
}

TEST_F(RunTimeMenusThreadTest, KeysOpenMenus) {
    HeapExtension(program->vi.GetFPHeap())->winFlags = kFrameMenuBar;
    EXPECT_EQ("none", Next());
    // The first key opens the menu, Down moves on and Return chooses. After F10 only the title is
    // selected, so Down reaches Start; a letter with Alt has selected Start already, so Down
    // reaches Halt.
    const auto press = [this](KeySym first, unsigned state) {
        SendKey(window, first, state);
        for (const KeySym key : {XK_Down, XK_Return}) SendKey(window, key);
        WindowsFixture::Pump();
        return Next();
    };
    EXPECT_EQ("START PLANT:START", press(XK_F10, 0));
    Bar()->At(1)->SetName(AsPStr("_Plant"), -1);
    EXPECT_EQ("HALT PLANT:HALT", press(XK_p, Mod1Mask)) << "the first item was chosen already";
    // The marked letter works with Alt only; with Ctrl it opens nothing.
    EXPECT_EQ("none", press(XK_p, ControlMask));
    for (const bool shows : {true, false}) {
        press(XK_h, ControlMask);
        EXPECT_EQ(shows, IsContextHelpShown()) << "though the program's menu has no such item";
    }
    for (const bool shows : {true, false}) {
        // In each round the key press switches the help and the repeat must leave it alone. The
        // first round ends with the help shown, the second with it hidden.
        for (const int32_t what : {weKey, weKeyRepeat}) {
            WEvent help = {};
            help.what = what;
            help.window = window;
            help.input.virtualKey = vkHelp;
            HandleWindowKey(&help, program->vi.GetFPHeap());
            EXPECT_EQ(shows, IsContextHelpShown()) << "a key that is held opens it once";
        }
    }
    {
        // Once an event structure of the program listens for keys, F10 goes to the program and no
        // longer to the bar.
        EventStructure events(Header(), {{1, 0, kKeyDownEvent, kOfVI, 0}});
        EXPECT_EQ("none", press(XK_F10, 0)) << "the program has a use for it";
        events.Stop();
    }
    EndProgram();
}

TEST_F(RunTimeMenusThreadTest, MenusOpenWithoutSeparatorsThatSeparateNothing) {
    HeapExtension(program->vi.GetFPHeap())->winFlags = kFrameMenuBar;
    EXPECT_EQ("none", Next());
    // The separators go in one after the other: two behind Start, one before it and one at the
    // end. That leaves one at each edge and a double one in the middle.
    for (const int32_t behind : {1, 1, 0, int32_t{kLastMenuItem}})
        MenuInsertSeparator(Bar()->At(1)->GetSubMenu(), behind);
    for (const KeySym key : {XK_F10, XK_Down, XK_Return}) SendKey(window, key);
    WindowsFixture::Pump();
    EXPECT_EQ("START PLANT:START", Next());
    EXPECT_EQ("Plant(-,Start,-,-,Halt,Exit,-)", Shape(Bar())) << "programs find items by their positions";
    std::string shown;
    // Useless separators are only hidden when the menu opens. Of the two in the middle one
    // remains, the others become invisible, and no item changes its position.
    for (const auto& item : Bar()->At(1)->GetSubMenu()->items)
        if (item->IsVisible()) shown += PStrToStdString(item->GetName()) + ' ';
    EXPECT_EQ("Start - Halt Exit ", shown);
    EndProgram();
}

TEST_F(RunTimeMenusThreadTest, KeysChooseNothingInDisabledMenus) {
    EXPECT_EQ("none", Next());
    LongText plant("PLANT"), halt("HALT"), letter("k");
    // The second field asks for the menu key, so the letter is typed with Ctrl below.
    const MenuKeyCluster key = {0, 1, letter.Get()};
    MenuItemInfoBlock info = {};
    info.menu = ref;
    info.tag = halt.Get();
    info.key = &key;
    SetMenuItemInfo(&info);
    info.tag = plant.Get();
    // A null field means "leave as it is". Without this, PLANT would be given the key that is
    // meant for HALT.
    info.key = nullptr;
    for (const uint8_t enabled : {1, 0, 1}) {
        // enabled is a new variable in each round, so the pointer has to be set again.
        info.enabled = &enabled;
        SetMenuItemInfo(&info);
        // The key belongs to Halt, but it is the title above that is switched off. The third round
        // shows that the key comes back with it.
        SendKey(window, XK_k, ControlMask);
        WindowsFixture::Pump();
        EXPECT_EQ(enabled ? "HALT PLANT:HALT" : "none", Next());
    }
    EndProgram();
}

TEST_F(RunTimeMenusThreadTest, EventStructuresHearOfChoicesAndAreAskedForTheApplications) {
    constexpr uint32_t kOwn = 0, kApplications = 1;
    EventStructure events(
        Header(), {{kOwn, 0, kUserMenuSelectionEvent, kOfVI, 0}, {kApplications, 0, kMenuSelectionQuestion, kOfVI, 0}});
    EXPECT_FALSE(IsVIMenuTrackingBlocked(&program->vi)) << "nobody will ask";
    EXPECT_EQ(1, Choose(2));
    ASSERT_EQ(int32_t{kOwn}, events.Take());
    EXPECT_EQ("HALT", StrOf(events.Event<MenuSelectedD>().tag.Get()));
    EXPECT_EQ("PLANT:HALT", StrOf(events.Event<MenuSelectedD>().path.Get()));
    EXPECT_EQ(ref, events.Event<MenuSelectedD>().menu);
    events.Done();
    // A choice reaches the program once. After the event structure has had it, a program that asks
    // must not get it again.
    EXPECT_EQ("none", Next()) << "it came as an event";
    EXPECT_FALSE(IsVIMenuTrackingBlocked(&program->vi));
    // The third item is Exit, which the application would carry out itself, so the program is
    // asked first. Halt came as a plain event.
    EXPECT_EQ(1, Choose(3));
    ASSERT_EQ(int32_t{kApplications}, events.Take());
    EXPECT_EQ("APP_EXIT", StrOf(events.Event<MenuSelectedD>().tag.Get()));
    // If this were let through, the application would end in the middle of the test.
    events.Done(true);  // refused
    EndProgram();
}

TEST_F(RunTimeMenusThreadTest, ListsMayChangeWhileAProgramIsAsked) {
    EventStructure events(Header(), {{1, 0, kMenuSelectionQuestion, kOfVI, 0}});
    gDebugSwitches.unattended = 1;
    RecentFileList& files = GetRecentFiles(kRecentFiles);
    // The newest file goes to the front of the list, and the menu is filled again to match.
    const auto add = [&](const char* name) {
        files.Add(PathRef(name, PathRefFormatUnix()));
        UpdateRecentFileMenus();
    };
    files.Clear();
    add("/none/chosen.vi");
    WEvent event = {};
    event.what = weMenuSelect;
    event.window = window;
    MenuEventOf(event).menuID = kRecentFilesMenu;
    // Position 1 is chosen.vi at this moment.
    MenuEventOf(event).item = 1;
    WSendEvent(&event);
    ASSERT_EQ(1, events.Take());
    // Now newer.vi has position 1 while the program is still being asked. If the choice were
    // looked up by its position after the answer, newer.vi would be taken and dropped from the
    // list in place of chosen.vi.
    add("/none/newer.vi");
    events.Done();
    WindowsFixture::Pump();
    ASSERT_EQ(1u, files.Paths().size()) << "there is no such file, so it leaves the list";
    EXPECT_EQ("newer.vi", files.Paths().front().ElementName());
    gDebugSwitches.unattended = 0;
    files.Clear();
    EndProgram();
}

TEST_F(RunTimeMenusThreadTest, EventStructuresAreAskedBeforeMenusOpenAndHearOfCommands) {
    constexpr uint32_t kActivation = 0, kCommand = 1, kLaterClick = 2;
    EventStructure events(Header(), {{kActivation, kLocksPanel, kMenuActivationQuestion, kOfVI, 0},
                                     {kCommand, 0, kAppMenuSelectionEvent, kOfVI, 0},
                                     {kLaterClick, 0, kMouseDownEvent, kOfVI, 0}});
    EXPECT_EQ("none", Next());
    ObjectHeap* const panel = program->vi.GetFPHeap();
    // Gives the panel the application's bar, since Reset Values is in its menus and not in the
    // program's.
    SetHeapMenuBar(panel, MenuMgrGetMenu(kDefaultMenuBar));
    BaseMenu* operate = nullptr;
    constexpr uint64_t kResetValues = 743;
    const int32_t position = MenuFindItemByID(Bar(), kResetValues, true, &operate);
    ASSERT_TRUE(position);
    MenuShortcut shortcut;
    // The item gets a key for this test, so that it can be chosen without opening a menu.
    MakeShortcut(&shortcut, vkAscii, 'j', kMenuModifier);
    MenuSetItemShortcut(operate, position, &shortcut);
    WEvent key = {};
    key.what = weKey;
    key.window = window;
    key.input.virtualKey = vkAscii;
    key.input.character = 'j';
    key.input.modifiers = kMenuModifier;
    // The key and the click are sent before anything is answered. The program must hear first that
    // a menu is about to be used, then of the command and last of the click, because the first
    // case locks the panel.
    WSendEvent(&key);
    Click(window, 5, 5);
    WindowsFixture::Pump();
    ASSERT_EQ(int32_t{kActivation}, events.Take());
    // The question names the program's own menu, though the panel shows another bar.
    EXPECT_EQ(ref, events.Event<MenuActivationD>().menu);
    events.Done();
    WindowsFixture::Pump();
    ASSERT_EQ(int32_t{kCommand}, events.Take());
    EXPECT_EQ("APP_RESET_VALUES", StrOf(events.Event<MenuSelectedD>().tag.Get()));
    events.Done();
    EXPECT_EQ(int32_t{kLaterClick}, events.TakeAndFinish());
    // Takes the application's bar off the panel again before the program ends.
    SetHeapMenuBar(panel, nullptr);
    EndProgram();
}

TEST_F(RunTimeMenusThreadTest, MenusOpenForTheMouseWhenTheProgramLetsThem) {
    EventStructure events(Header(), {{1, 0, kMenuActivationQuestion, kOfVI, 0}});
    EXPECT_EQ("none", Next());
    ObjectHeap* const panel = program->vi.GetFPHeap();
    HeapExtension(panel)->winFlags = kFrameMenuBar;
    Rect bar;
    ASSERT_TRUE(GetMenuBarRect(panel, &bar));
    // A refusal comes first, and no menu may open then. In the second round the same click opens
    // it.
    for (const bool refuses : {true, false}) {
        Click(window, bar.left + 10, bar.top + 8);
        WindowsFixture::Pump();
        ASSERT_EQ(1, events.Take());
        // The window is passed as a number, because a posted procedure gets four numbers and can
        // capture nothing.
        const auto choose = [](uint64_t shown, uint64_t, uint64_t, uint64_t) {
            for (const KeySym key : {XK_Home, XK_Return}) SendKey(reinterpret_cast<WindHandle>(shown), key);
        };
        // Keys are posted only when a menu will open, since they are held back until one is
        // tracked. They must be there before the answer, which lets the menu open.
        if (!refuses)
            PostUserProcEvent(choose, reinterpret_cast<uint64_t>(window), 0, 0, 0, false,
                              [](uint64_t, uint64_t, uint64_t, uint64_t) { return !IsMenuTracked(); });
        events.Done(refuses);
        WindowsFixture::Pump();
        EXPECT_EQ(refuses ? "none" : "START PLANT:START", Next());
    }

    // A title may be a command itself. The button is up when the program answers.
    LongText name("Quick"), tag("QUICK");
    InsertMenuItemsBlock insert = {};
    insert.menu = ref;
    insert.kind = kOneMenuItem;
    insert.names = reinterpret_cast<UHandle>(name.Get());
    insert.tags = reinterpret_cast<UHandle>(tag.Get());
    // Programs count positions from 0, and position is 0 here, so Quick goes behind Plant, the
    // first title. The click below therefore aims further to the right.
    insert.after = kAfterMenuPosition;
    InsertMenuItems(&insert);
    ASSERT_EQ(0, insert.err);
    Click(window, bar.left + 70, bar.top + 8);
    WindowsFixture::Pump();
    ASSERT_EQ(1, events.TakeAndFinish());
    const auto cancel = [](uint64_t shown, uint64_t, uint64_t, uint64_t) {
        SendKey(reinterpret_cast<WindHandle>(shown), XK_Escape);
    };
    // Should the bar still be tracked, Escape ends it, and the check below fails instead of the
    // test waiting for input.
    PostUserProcEvent(cancel, reinterpret_cast<uint64_t>(window), 0, 0, 0);
    WindowsFixture::Pump();
    EXPECT_EQ("QUICK QUICK", Next());
    EndProgram();
}

// Else an order that is typed and entered by "New order" would have the number of the one before.
TEST_F(RunTimeMenusThreadTest, TypedTextsComeBeforeWhatIsChosenInAMenu) {
    EXPECT_EQ("none", Next());
    ObjectHeap* const heap = Panel();
    const Rect place = {40, 20, 60, 120};
    auto* const text = AddControl<StdString>(static_cast<SuperCluster*>(HeapExtension(heap)->root), kStringClass,
                                             GetStringTDR(), place);
    AddText(text, kTextPart, place);
    HeapExtension(heap)->winFlags = kFrameMenuBar;
    Rect bar;
    ASSERT_TRUE(GetMenuBarRect(heap, &bar));
    // Reads the value in the data of the panel, not the text on the screen; the two differ while a
    // text is being typed.
    const auto value = [&] { return LStrHandleToStdString(*static_cast<LStrHandle*>(text->owner->DataPtr(text, 0))); };
    const auto type = [&](KeySym letter) {
        // Taking the focus anew makes the next letter replace the old text: the value goes from
        // "a" to "b", not to "ab".
        SetKeyFocus(heap, text, 0, 0);
        SendKey(window, letter);
        WindowsFixture::Pump();
    };
    type(XK_a);
    // A letter that is typed does not count as the value until the edit is finished.
    EXPECT_EQ("", value());
    Bar()->At(1)->SetName(AsPStr("_Plant"), -1);
    SendKey(window, XK_p, Mod1Mask);
    SendKey(window, XK_Return);
    WindowsFixture::Pump();
    EXPECT_EQ("START PLANT:START", Next());
    // Opening the menu by key has finished the edit, so the program sees the new value when it
    // gets the choice. The same has to hold for the mouse below.
    EXPECT_EQ("a", value());

    type(XK_b);
    const auto choose = [](uint64_t shown, uint64_t, uint64_t, uint64_t) {
        for (const KeySym key : {XK_Home, XK_Return}) SendKey(reinterpret_cast<WindHandle>(shown), key);
    };
    PostUserProcEvent(choose, reinterpret_cast<uint64_t>(window), 0, 0, 0, false,
                      [](uint64_t, uint64_t, uint64_t, uint64_t) { return !IsMenuTracked(); });
    Click(window, bar.left + 10, bar.top + 8);
    WindowsFixture::Pump();
    EXPECT_EQ("START PLANT:START", Next());
    EXPECT_EQ("b", value());

    // Who takes the key of an item goes on where he was.
    MenuShortcut shortcut;
    MakeShortcut(&shortcut, vkAscii, 'k', kMenuModifier);
    MenuSetItemShortcut(Bar()->At(1)->GetSubMenu(), 1, &shortcut);
    type(XK_c);
    // Puts the caret before the "c". The key of the item writes the value but must leave focus and
    // caret alone, so the "d" that follows lands in front and gives "dc".
    SendKey(window, XK_Home);
    SendKey(window, XK_k, ControlMask);
    WindowsFixture::Pump();
    EXPECT_EQ("START PLANT:START", Next());
    EXPECT_EQ("c", value());
    SendKey(window, XK_d);
    WindowsFixture::Pump();
    FinishKeyFocusEdit(heap);
    EXPECT_EQ("dc", value());
    EndProgram();
}

TEST_F(RunTimeMenusThreadTest, ShortcutMenusAreChangedBeforeTheyOpen) {
    BaseMenu* menu = nullptr;
    ASSERT_EQ(0, NewListMenu(&menu, nullptr, kObjectMenu));
    InsertAppMenuItem(3, menu, 1185);
    InsertAppMenuItem(3, menu, 1186);
    uint32_t shortcuts = 0;
    // The 3 is the section under which the object's items were added.
    ASSERT_EQ(0, NewPopUpMenuRef(menu, 3, program->vi.GetFPHeap(), nullptr, &shortcuts));
    const auto insert = [&](const char* name, const char* tag) {
        LongText nameText(name), tagText(tag);
        InsertMenuItemsBlock block = {};
        block.menu = shortcuts;
        block.kind = kOneMenuItem;
        block.names = reinterpret_cast<UHandle>(nameText.Get());
        block.tags = reinterpret_cast<UHandle>(tagText.Get());
        block.after = kAfterMenuPosition;
        // Counts from 0, so the new item goes behind the first one.
        block.place.position = 0;
        InsertMenuItems(&block);
        return block.err;
    };
    EXPECT_EQ(0, insert("Own", "OWN"));
    EXPECT_EQ("Open All,Own,Close All", Shape(menu));
    // Items of the program are marked by this number, which tells them from the object's own.
    EXPECT_EQ(kProgramItems, menu->At(2)->GetMenuID());
    // In a shortcut menu a tag that is taken replaces the item. In a bar the new item would get
    // another tag, such as HALT_1.
    EXPECT_EQ(0, insert("Other", "OWN")) << "it takes the place of the first one";
    EXPECT_EQ("Open All,Other,Close All", Shape(menu));
    EXPECT_EQ("OWN", TagAt(menu, 2));
    // With neither a kind nor items given, everything is deleted.
    DeleteMenuItemsBlock all = {};
    all.menu = shortcuts;
    DeleteMenuItems(&all);
    EXPECT_EQ(0, all.err);
    EXPECT_EQ("", Shape(menu));
    EXPECT_EQ(0, insert("", "APP_SC_OPEN_ALL")) << "the application's can be put back";
    EXPECT_EQ("Open All", Shape(menu));
    // The item has to come back with the command of the object's section, or the object would not
    // know a choice of it as its own.
    EXPECT_EQ(3u, menu->At(1)->GetCommand());
    MenuRefRelease(shortcuts);
    EXPECT_FALSE(IsMenuRef(shortcuts));
    DisposeMenu(menu);
    EndProgram();
}

TEST_F(RunTimeMenusThreadTest, ProgramsChangeTheirMenus) {
    // The spaces in front are dropped, both from the name that shows and from the tag that is
    // looked for.
    LongText menu("PLANT"), name(" Pause"), tag("HALT"), start(" START");
    LongText made;
    InsertMenuItemsBlock insert = {};
    insert.menu = ref;
    insert.kind = kOneMenuItem;
    insert.names = reinterpret_cast<UHandle>(name.Get());
    insert.tags = reinterpret_cast<UHandle>(tag.Get());
    insert.menuTag = menu.Get();
    insert.after = kAfterMenuTag;
    insert.place.tag = start.Get();
    // The tag wanted is taken by Halt, so the item gets HALT_1. The program learns that only from
    // here.
    insert.tagsOut = made.Var();
    InsertMenuItems(&insert);
    EXPECT_EQ(0, insert.err);
    EXPECT_EQ("HALT_1", made.Str());
    EXPECT_EQ("Plant(Start,Pause,Halt,Exit)", Shape(Bar()));

    MenuItemInfoBlock info = {};
    const uint8_t off = 0, on = 1;
    info.menu = ref;
    info.tag = start.Get();
    // These fields are pointers so that null can stand for "no change".
    info.enabled = &off;
    info.checked = &on;
    SetMenuItemInfo(&info);
    EXPECT_EQ(0, info.err);
    uint8_t enabled = 1, checked = 0;
    LongText text;
    EXPECT_EQ(0, RTMGetMenuItemInfo(ref, start.Get(), text.Var(), &enabled, &checked, nullptr, nullptr));
    EXPECT_EQ("Start 0 1", text.Str() + " " + std::to_string(enabled) + " " + std::to_string(checked));
    LongText quit("APP_EXIT");
    info.tag = quit.Get();
    // Start could be changed, but the state of Exit belongs to the application, so the call is
    // refused.
    SetMenuItemInfo(&info);
    EXPECT_EQ(kErrIsAppItem, info.err);

    // The array begins with its count, so four positions need five numbers.
    MenuPositions** positions = reinterpret_cast<MenuPositions**>(DSNewHandle(5 * sizeof(int32_t)));
    // Four positions follow, counted from 0 in Start, Pause, Halt, Exit. Exit (3) and Pause (1)
    // go. The second 3 deletes nothing more, and 9 gives the error without undoing the rest.
    const int32_t wanted[] = {4, 3, 1, 3, 9};
    std::copy_n(wanted, 5, &(*positions)->count);
    DeleteMenuItemsBlock drop = {};
    drop.menu = ref;
    drop.kind = kMenuPositionArray;
    drop.items.positions = positions;
    drop.menuTag = menu.Get();
    DeleteMenuItems(&drop);
    EXPECT_EQ(kErrBadMenuPosition, drop.err) << "of the last one";
    EXPECT_EQ("Plant(Start,Halt)", Shape(Bar()));
    DSDisposeHandle(reinterpret_cast<UHandle>(positions));
    EndProgram();
}

// Programs give null for the constant empty text.
TEST_F(RunTimeMenusThreadTest, AnItemMayLackItsNameOrItsTag) {
    LongText menu("PLANT");
    // Each case adds to the menu of the one before. With neither name nor tag nothing is added,
    // and that is no error. A tag of the application is enough for an item, and so is a name.
    const struct {
        const char *name, *tag, *wanted;
    } cases[] = {{nullptr, nullptr, "Plant(Start,Halt,Exit)"},
                 {nullptr, "APP_SEPARATOR", "Plant(Start,Halt,Exit,-)"},
                 {"Pause", nullptr, "Plant(Start,Halt,Exit,-,Pause)"},
                 {"__in_1", "IN", "Plant(Start,Halt,Exit,-,Pause,in_1)"}};
    for (const auto& item : cases) {
        LongText name(item.name ? item.name : ""), tag(item.tag ? item.tag : "");
        InsertMenuItemsBlock insert = {};
        insert.menu = ref;
        insert.kind = kOneMenuItem;
        // The handle itself is null here, which is not the same as a handle to an empty text.
        insert.names = item.name ? reinterpret_cast<UHandle>(name.Get()) : nullptr;
        insert.tags = item.tag ? reinterpret_cast<UHandle>(tag.Get()) : nullptr;
        insert.menuTag = menu.Get();
        InsertMenuItems(&insert);
        EXPECT_EQ(0, insert.err);
        EXPECT_EQ(item.wanted, Shape(Bar()));
    }

    LongText tag("IN"), name;
    // The name is read with its leading underscores. If they were left out, writing it back would
    // turn the underscore of in_1 into a mark.
    EXPECT_EQ(0, RTMGetMenuItemInfo(ref, tag.Get(), name.Var(), nullptr, nullptr, nullptr, nullptr));
    MenuItemInfoBlock info = {};
    info.menu = ref;
    info.tag = tag.Get();
    info.name = name.Get();
    SetMenuItemInfo(&info);
    EXPECT_EQ(0, info.err);
    EXPECT_EQ("Plant(Start,Halt,Exit,-,Pause,in_1)", Shape(Bar())) << "the name is written back as it was read";
    EndProgram();
}

TEST_F(RunTimeMenusThreadTest, EachRunHasTheMenuOfTheFile) {
    LongText name("Pause"), tag("PAUSE"), plant("PLANT");
    InsertMenuItemsBlock insert = {};
    insert.menu = ref;
    insert.kind = kOneMenuItem;
    insert.names = reinterpret_cast<UHandle>(name.Get());
    insert.tags = reinterpret_cast<UHandle>(tag.Get());
    insert.menuTag = plant.Get();
    insert.place.position = 7;  // unused: behind all
    const auto addsItem = [&] {
        // The number of the menu is asked for again each time, since one from an earlier run no
        // longer serves.
        EXPECT_EQ(0, RTMGetCurVIsMenu(&program->vi, &insert.menu));
        InsertMenuItems(&insert);
        EXPECT_EQ(0, insert.err);
        return Shape(Bar());
    };
    // The item added in the first run must be gone in the second, so both rounds expect the same
    // text.
    for (int32_t run = 0; run < 2; run++) {
        EXPECT_EQ("Plant(Start,Halt,Exit,Pause)", addsItem());
        EndProgram();
        program->vi.Execution().Go();
    }
    EndProgram();
    for (int32_t run = 0; run < 2; run++) {  // of programs that call it twice
        // While its caller keeps the VI reserved, calls share one menu, so the second adds another
        // Pause. Releasing the VI ends that, and the next round begins with the menu of the file
        // again.
        ReserveUnreserveVI(&program->vi, true);
        EXPECT_EQ("Plant(Start,Halt,Exit,Pause)", addsItem());
        EXPECT_EQ("Plant(Start,Halt,Exit,Pause,Pause)", addsItem());
        EXPECT_EQ("none", Next());
        EXPECT_EQ(1, Choose(1)) << "between two calls";
        // Marks the VI as running for this one check, because the bar is asked about between two
        // calls.
        Header()->isBusy = 1;
        EXPECT_FALSE(IsVIMenuTrackingBlocked(&program->vi));
        Header()->isBusy = 0;
        ReserveUnreserveVI(&program->vi, false);
    }
}

// Who only changes the application's menus, and hears of choices as events, never asks for one.
TEST_F(RunTimeMenusThreadTest, TheApplicationsMenusOpenInEachRun) {
    // No path means the application's own menus. They are never blocked, or a program that does
    // not ask could not be operated.
    EXPECT_EQ(0, SetVIRunTimeMenuPath(&program->vi, nullptr));
    for (int32_t run = 0; run < 2; run++) {
        EXPECT_EQ(0, RTMGetCurVIsMenu(&program->vi, &ref));
        EXPECT_FALSE(IsVIMenuTrackingBlocked(&program->vi)) << run;
        EndProgram();
        program->vi.Execution().Go();
    }
    EndProgram();
}

// Items for groups of the application's stay beside them, and nothing gets into menus that are its own.
TEST_F(RunTimeMenusThreadTest, WhatTheApplicationListsStaysTogether) {
    const auto insert = [&](const char* itemTag, const char* menuTag, int32_t position) {
        LongText tag(itemTag), menu(menuTag);
        InsertMenuItemsBlock block = {};
        block.menu = ref;
        block.kind = kOneMenuItem;
        // One handle serves as name and tag. For a tag of the application the name comes from
        // there; NEXT simply shows its tag.
        block.names = block.tags = reinterpret_cast<UHandle>(tag.Get());
        block.menuTag = menu.Get();
        block.after = kAfterMenuPosition;
        block.place.position = position;
        InsertMenuItems(&block);
        return block.err;
    };
    BaseMenu* const windows = MenuMgrGetMenu(kWindowsMenu);
    const AsPStr tag(GetRTMReservedTag(kWindowsTag));
    // The list of windows is replaced by three fixed names, so that the result does not depend on
    // what is open.
    MenuDeleteAllItems(windows);
    for (const char* const name : {"W1", "W2", "W3"}) {
        BaseMenuItem* item = nullptr;
        ASSERT_EQ(0, NewListMenuItem(&item, AsPStr(std::string(name)), 0));
        MenuInsertItem(windows, item, kLastMenuItem);
    }
    ASSERT_EQ(0, MenuGroupItems(windows, 1, 3, tag));
    EXPECT_EQ(0, insert("APP_WINDOWS", "PLANT", 0));
    // Position 1 is W1, inside the group. The group is not split, so the item goes behind W3.
    EXPECT_EQ(0, insert("NEXT", "PLANT", 1));
    EXPECT_EQ("Plant(Start,W1,W2,W3,NEXT,Halt,Exit)", Shape(Bar()));
    BaseMenu* own = nullptr;
    ASSERT_EQ(0, NewListMenu(&own, nullptr, kRecentFilesMenu + 1000));
    int32_t position = 0;
    BaseMenu* const menu = FindRTMItem(Bar(), "APP_EXIT", &position);
    // Exit now has a menu below it that the program did not make, and an insertion there is
    // refused.
    MenuSetItemSubMenu(menu, position, own);
    EXPECT_EQ(kErrIsAppItem, insert("NEXT", "APP_EXIT", 0));
    DisposeMenu(own);
    EndProgram();
}

TEST_F(RunTimeMenusThreadTest, ChangesFromElsewhereAreWholeOrNothing) {
    // A length byte and then the characters, which is enough for the short texts here.
    const auto text = [](const char* t) { return char(std::strlen(t)) + std::string(t); };
    MenuChange insertion{MenuChange::kInsertion, kAfterMenuTag, 0, 2};
    // First come the tag to insert behind and the tag of the menu, then a name and a tag for each
    // of the two items. The first item asks for START, which is taken, so it also passes through
    // the search for a free tag.
    insertion.items = text("START") + text("PLANT") + text("A") + text("START") + text("B") + text("B");
    MenuChange deletion{MenuChange::kDeletion, kMenuPositionArray, 0, 2};
    // Two positions of four bytes each, the highest byte first: 1 and 2, where the insertion has
    // put A and B. The length is given because the text contains zeros.
    deletion.items = text("PLANT") + std::string("\0\0\0\1\0\0\0\2", 8);
    // The order matters: the deletion removes what the whole insertion has added before it.
    for (const MenuChange& whole : {insertion, deletion}) {
        MenuChange cut = whole;
        while (!cut.items.empty()) {
            // Loses one byte each round until nothing is left. A change that ends too early must
            // do nothing at all, not even insert the item that is still complete.
            cut.items.pop_back();
            ApplyMenuChange(program->vi, cut);
            ASSERT_EQ(whole.kind == MenuChange::kInsertion ? "Plant(Start,Halt,Exit)" : "Plant(Start,A,B,Halt,Exit)",
                      Shape(Bar()));
        }
        ApplyMenuChange(program->vi, whole);
    }
    EXPECT_EQ("Plant(Start,Halt,Exit)", Shape(Bar()));
    EndProgram();
}

}  // namespace
