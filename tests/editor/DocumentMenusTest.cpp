#include "editor/DirectoryMenus.h"

#include <filesystem>
#include <fstream>

#include "../AppTexts.h"
#include "../Texts.h"
#include "../mgcore/ResFiles.h"
#include "../windows/WindowsFixture.h"
#include "archives/ArchiveDirectory.h"
#include "archives/ArchiveEditing.h"
#include "archives/OpenArchives.h"
#include "editor/RecentFiles.h"
#include "menus/BaseMenu.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathExtensions.h"
#include "mgcore/StringUtils.h"
#include "panelmenus/MenuDefinitions.h"

namespace {

class DocumentMenusTest : public WindowsFixture {
protected:
    void SetUp() override {
        WindowsFixture::SetUp();
        ASSERT_TRUE(WStartUserInterface());
        ShutDownQXMenuMgr();
        std::filesystem::remove_all(m_folder);
        std::filesystem::create_directories(m_folder + "/docs/Sub");
    }
    void TearDown() override {
        ShutDownQXMenuMgr();
        WindowsFixture::TearDown();
    }
    void Write(const std::string& name, const std::string& text = "x") const {
        std::ofstream(m_folder + "/" + name) << text;
    }
    std::string List(bool help) {
        BaseMenu* const menu = MenuMgrGetMenu(60);
        MenuDeleteAllItems(menu);
        DocumentMenuOptions options;
        options.helpDocuments = help;
        options.excluded = {"*.old.chm"};
        const int32_t count = InsertDocuments(PathRef(m_folder + "/docs", PathRefFormatUnix()), menu, 0, options);
        EXPECT_EQ(count, MenuCountItems(menu));
        return Names(menu);
    }
    static std::string Names(const BaseMenu* menu) {
        std::string names;
        for (int32_t i = 1; i <= MenuCountItems(menu); i++) {
            const BaseMenuItem& item = *menu->At(i);
            names += (i > 1 ? "," : "") + (item.IsSeparator() ? "-" : PStrToStdString(item.GetName()));
            if (item.GetSubMenu()) names += "(" + Names(item.GetSubMenu()) + ")";
        }
        return names;
    }
    const std::string m_folder = testing::TempDir() + "/documents";
    TestApp m_app;
    AppTexts m_texts;
};

TEST_F(DocumentMenusTest, FoldersBecomeMenus) {
    Write("docs/guide.chm");
    Write("docs/a.old.chm");
    Write("docs/_hidden.chm");
    Write("docs/plan.pdf");
    Write("docs/plan.txt", "The _Plan\n");
    Write("docs/Sub/more.hlp");
    // Links lead round in circles.
    std::filesystem::create_directory_symlink(m_folder + "/docs", m_folder + "/docs/Sub/again");
    EXPECT_EQ("guide...,Sub(more...),The _Plan...", List(true));
    EXPECT_EQ("", List(false));
    for (const std::string mark : {"", "\xEF\xBB\xBF"}) {  // an editor may mark texts as UTF-8
        Write("docs/plan.txt", mark + "The _Plan\n");
        Write("docs.txt", mark + "plan\n-\nguide\n");
        EXPECT_EQ("The _Plan...,-,guide...,Sub(more...)", List(true));
    }
    EXPECT_EQ("guide.chm", MenuItemPath(MenuMgrGetMenu(60), 3).ElementName());
    EXPECT_FALSE(MenuItemPath(MenuMgrGetMenu(60), 2).IsAPath());
}

TEST_F(DocumentMenusTest, ArchivesShowTheirPrograms) {
    const AutoPath path(PathRef(m_folder + "/docs/tools.vpk", PathRefFormatUnix()));
    SetExtensionLists(HandleOf(std::string("\1\0\0\0QXARvpk\0\0\0\0\0", 16)), nullptr);
    uint32_t archive = 0;
    ASSERT_EQ(0, CreateArchive(path, false));
    ASSERT_EQ(0, OpenArchive(path, &archive, kOpenArchiveToWrite));
    for (const char* const name : {"Show.vi", "Part.vi"}) {
        const std::string vi = name;
        EXPECT_EQ(0, ArchiveAddMemoryFile(archive, DSNewHClr(4), 5, 4, AsPStr(vi), FourCC("QXIN"), 0x22308000, nullptr,
                                          0, 0));
    }
    const std::string shown = "Show.vi";
    EXPECT_EQ(0, SetADEntryFlags(archive, AsPStr(shown), kShownFlag, 0));
    EXPECT_EQ(0, CloseArchive(archive, 0));
    EXPECT_EQ("Show...", List(false));
    EXPECT_EQ("Show.vi", MenuItemPath(MenuMgrGetMenu(60), 1).ElementName());
    DisposeExtensionLists();
}

TEST_F(DocumentMenusTest, PagesThatBelongTogetherAreNotListed) {
    Write("docs/page.hlp");
    std::filesystem::create_directories(m_folder + "/docs/guide.help");
    Write("docs/guide.help/first.hlp");
    EXPECT_EQ("guide.help(first...),page...", List(true));
    Write("docs/guide_attributes.xml");
    EXPECT_EQ("page...", List(true));
}

TEST_F(DocumentMenusTest, FoldersThatLinkToEachOtherAreListedOnce) {
    const std::string names = "abcdefghijkl";
    for (const char name : names) {
        std::filesystem::create_directory(m_folder + "/docs/" + name);
        Write(std::string("docs/") + name + "/" + name + ".chm");
        for (const char other : names)
            std::filesystem::create_directory_symlink(m_folder + "/docs/" + other,
                                                      m_folder + "/docs/" + name + "/to" + other);
    }
    const std::string list = List(true);
    for (const char name : names) {
        const std::string document = name + std::string("...");
        const size_t first = list.find(document);
        EXPECT_NE(list.npos, first) << list;
        EXPECT_EQ(list.npos, list.find(document, first + 1)) << list;
    }
}

TEST(RecentFileListTest, TheLastOneComesFirstAndOnce) {
    RecentFileList list;
    const auto path = [](const char* text) { return PathRef(text, PathRefFormatUnix()); };
    const auto names = [&] {
        std::vector<std::string> shown;
        EXPECT_EQ(0, list.GetDisplayNames(&shown));
        std::string all;
        for (const std::string& name : shown) all += name + " ";
        return all;
    };
    list.SetMaxLength(3);
    for (const char* const file : {"/x/a.vi", "/x/b.vi", "/x/c.vi", "/x/a.vi", "/x/d.vi"}) list.Add(path(file));
    EXPECT_EQ("d.vi a.vi c.vi ", names());
    list.Remove(path("/x/a.vi"));
    EXPECT_EQ("d.vi c.vi ", names());
    list.SetMaxLength(5000);
    EXPECT_EQ(1024u, list.GetMaxLength());
    list.SetMaxLength(0);
    EXPECT_EQ("", names());
}

}  // namespace
