#include "dialogs/FileDialog.h"

#include "AppTexts.h"
#include "ConfigFixture.h"
#include "TempFolder.h"
#include "dialogs/DialogUser.h"
#include "dialogs/FolderList.h"

namespace {

class FileDialogThreadTest : public DialogUserTest {
protected:
    void SetUp() override {
        ASSERT_NO_FATAL_FAILURE(DialogUserTest::SetUp());
        m_texts = std::make_unique<AppTexts>();
        for (const char* name : {"a.txt", "b.vi", "c.txt", ".hidden"}) folder.Write(name, "x");
        std::filesystem::create_directory(folder / "sub");
        std::ofstream(folder / "sub/inner.txt") << "x";
        request.start = PathRef(folder.Path(), PathRefFormatUnix());
    }
    void TearDown() override {
        m_texts.reset();
        DialogUserTest::TearDown();
    }
    using Keys = std::vector<std::pair<KeySym, unsigned>>;
    static Keys Typed(const std::string& text) {
        Keys keys;
        for (const char c : text) keys.emplace_back(c == '.' ? XK_period : KeySym(c), 0);
        return keys;
    }
    // The folder's own path would be long; the answer is relative to it.
    std::string Choose(Keys keys, MgErr expected = 0) {
        keys.emplace_back(XK_Return, 0);
        Answer([&](WindHandle window) {
            for (const auto& [symbol, state] : keys) {
                SendKey(window, symbol, state);
                Answer([&](WindHandle now) {  // in the loop of an alert
                    if (now == window) return;
                    alerts++;
                    Press(now, vkEscape);
                });
                WindowsFixture::Pump();
            }
            if (!WIsVisible(window)) return;
            Press(window, vkEscape);
        });
        PathRef chosen;
        EXPECT_EQ(expected, FileDialogSinglePath(request, &chosen));
        return chosen.IsAPath() ? std::filesystem::path(chosen.ToString()).lexically_relative(folder.Path()) : "";
    }

    int alerts = 0;
    TempFolder folder;
    FileDialogRequest request;

private:
    std::unique_ptr<AppTexts> m_texts;
};

TEST_F(FileDialogThreadTest, FilesAreChosenByKeys) {
    EXPECT_EQ("b.vi", Choose(Typed("b")));  // the list finds it by its first letter
    EXPECT_EQ("sub/inner.txt", Choose([] {
                  Keys keys = Typed("s");
                  keys.emplace_back(XK_Return, 0);  // opens it
                  keys.emplace_back(XK_i, 0);
                  return keys;
              }()));
    request.options = kChoosesFiles | kChangesFolder | kForSaving;
    EXPECT_EQ("new.txt", Choose(Typed("new.txt")));
    request.pattern = "*.log;*.txt";
    EXPECT_EQ("new.log", Choose(Typed("new")));
    EXPECT_EQ("new.txt", Choose(Typed("new.txt")));
    request.options = kChoosesFolders | kChangesFolder | kMustExist;
    request.pattern.clear();
    EXPECT_EQ(".", Choose({}));
}

TEST_F(FileDialogThreadTest, WhatMayNotBeChosenIsRefused) {
    request.options = kChoosesFiles | kChangesFolder | kMustExist;
    request.name = "missing.txt";
    Choose({{XK_Tab, 0}}, kFileDialogCancelled);  // to the name
    request.options = kChoosesFiles | kForSaving;
    request.start = PathRef(folder / "none", PathRefFormatUnix());
    Choose({}, kFileDialogCancelled);
    EXPECT_FALSE(FileDialogIsOpen());
}

TEST_F(FileDialogThreadTest, APathToElsewhereIsNoNameInThisFolder) {
    request.options = kChoosesFiles | kForSaving;  // the user has to stay
    request.name = "../new.txt";
    Answer([](WindHandle window) {
        Answer([window](WindHandle alert) {
            if (alert && alert != window) Press(alert, vkEscape);
        });
        Press(window, vkReturn, '\r');
        Press(window, vkEscape);
    });
    PathRef chosen;
    EXPECT_EQ(kFileDialogCancelled, FileDialogSinglePath(request, &chosen));
}

TEST_F(FileDialogThreadTest, PatternsStandBetweenSemicolons) {
    EXPECT_TRUE(FitsPatterns("a.txt", "*.log;;*.txt"));
    EXPECT_FALSE(FitsPatterns("a.vi", "*.log;;*.txt"));
    EXPECT_FALSE(FitsPatterns("a.vi", ""));
}

using RecentFoldersTest = ConfigTest;

TEST_F(RecentFoldersTest, SettingsKeepThem) {
    const auto made = [&](const std::string& name) {
        std::filesystem::create_directory(folder / name);
        return PathRef(folder / name, PathRefFormatUnix());
    };
    Put("[testRT]\n");
    RecentFolders folders(92);
    folders.Load();
    for (const char* name : {"old", "a:b", "c", "d", "e", "f", "gone", "new"}) folders.Add(made(name));
    EXPECT_EQ(0, folders.Save());
    std::filesystem::remove(folder / "gone");
    folders.Load();
    ASSERT_EQ(6u, folders.List().size());
    EXPECT_EQ("a:b", folders.List().front().ElementName());
    EXPECT_EQ("new", folders.List().back().ElementName());

    while (!folders.List().empty()) folders.Remove(folders.List().front());
    EXPECT_EQ(0, folders.Save());
    EXPECT_EQ(std::string::npos, Text().find("token92"));
}

}  // namespace
