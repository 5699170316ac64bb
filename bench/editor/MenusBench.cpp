// Menus of running programs, and menus of documents in folders.
#include <dirent.h>
#include <sys/stat.h>

#include <filesystem>
#include <fstream>
#include <memory>
#include <mutex>
#include <string>
#include <unordered_map>

#include "Bench.h"
#include "editor/DirectoryMenus.h"
#include "menus/MenuItems.h"
#include "panelmenus/AppMenus.h"
#include "panelmenus/MenuTrees.h"
#include "panelmenus/RunTimeMenus.h"

namespace {

ProgramMenu MakeItems(bool sameTag) {
    constexpr int32_t kItems = 2000, kInMenu = 20;
    ProgramMenu items(1);
    for (int32_t i = 0; i < kItems; i++) {
        ProgramMenuItem item;
        item.level = i % kInMenu ? 2 : 1;
        item.name = "Item " + std::to_string(i);
        item.tag = sameTag ? "TAG" : "TAG" + std::to_string(i);
        item.flags = kItemEnabled;
        items.push_back(item);
    }
    return items;
}
void MakeTree(Bench& bench, bool sameTag) {
    const auto items = std::make_shared<ProgramMenu>(MakeItems(sameTag));
    MenuMgrGetMenuList();
    bench.Ours([=] {
        BaseMenu* bar = nullptr;
        BuildRunTimeMenu(*items, "bar", &bar);
        DisposeRunTimeMenu(bar);
    });
    // Ours makes an object with a name and a tag for each item. Finding unused tags takes a third of the time.
    bench.Against("tags into a map", [=] {
        std::unordered_map<std::string, size_t> tags;
        for (size_t i = 0; i < items->size(); i++) tags.emplace((*items)[i].tag + std::to_string(sameTag * i), i);
        Keep(tags);
    });
}

}  // namespace

BENCH(MenuTree, "a program's menu of 2000 items") {
    MakeTree(bench, false);
}
BENCH(MenuTreeOfOneTag, "the same, when all of them have one tag") {
    MakeTree(bench, true);
}

BENCH(MenuSelectionPoll, "a program asks a million times for the user's choice, and there is none") {
    constexpr int32_t kCalls = 1000000;
    static uint32_t menu;
    if (!menu) NewPopUpMenuRef(MenuMgrGetMenu(kObjectMenu), 1, nullptr, nullptr, &menu);
    bench.Ours([] {
        uint8_t timedOut = 0;
        for (int32_t i = 0; i < kCalls; i++) RTMGetMenuSelection(menu, nullptr, nullptr, 0, &timedOut);
        Keep(timedOut);
    });
    // Ours also looks up the menu by its number while it holds the lock: 10 ns.
    bench.Against("a mutex", [] {
        static std::mutex mutex;
        for (int32_t i = 0; i < kCalls; i++) {
            const std::lock_guard lock(mutex);
            Keep(i);
        }
    });
}

BENCH(DocumentMenu, "a menu of a folder with 2000 documents") {
    const std::string folder = std::filesystem::temp_directory_path() / "documents.bench";
    std::filesystem::create_directories(folder);
    for (int32_t i = 0; i < 2000; i++) std::ofstream(folder + "/Document " + std::to_string(i) + ".chm");
    const PathRef path(folder, PathRefFormatUnix());
    bench.Ours([=] {
        BaseMenu* menu = nullptr;
        DocumentMenuOptions options;
        options.helpDocuments = true;
        NewListMenu(&menu, nullptr, 0);
        InsertDocuments(path, menu, 0, options);
        DisposeMenu(menu);
    });
    bench.Against("readdir and stat", [=] {
        DIR* const directory = opendir(folder.c_str());
        while (const dirent* const entry = readdir(directory)) {
            struct stat info;
            stat((folder + "/" + entry->d_name).c_str(), &info);
            Keep(info);
        }
        closedir(directory);
    });
}
