/*
 * Times three lookups, each against a plainer way to the same answer: a setting sought along a
 * chain of folders, a name sought in a library folder that lies in three places, and contexts
 * found by number from eight threads. The folders, files and maps are built before the timed
 * lambdas, so a run pays for the lookups and what they need, not for the data. The MustBe checks
 * inside the runs make a wrong result count as a failure rather than as a fast time.
 */
#include <dirent.h>
#include <gtest/gtest.h>

#include <shared_mutex>
#include <thread>
#include <unordered_map>

#include "Bench.h"
#include "ConfigFixture.h"
#include "context/Contexts.h"
#include "context/LogicalFolders.h"
#include "execsys/ExecServices.h"
#include "execsys/LoadedVI.h"

namespace {

struct Settings final : WithoutServices, ConfigTest {  // makes a settings file, and starts the services that read it
    using ConfigTest::folder;
    // testing::Test leaves TestBody pure virtual; the empty body lets a benchmark create the
    // fixture as a plain local object.
    void TestBody() override {}
};
PathRef P(const std::string& text) {
    return PathRef(text, PathRefFormatUnix());
}

}  // namespace

BENCH(TargetSetting, "100000 settings that only the last of 3 folders has, against three reads of ConfigManager") {
    Settings test;
    std::vector<SettingsPtr> files;
    for (const char* const name : {"a", "b", "c"}) {
        // Each folder names the next one as its parent: for "a", 'a' + 1 gives "ParentDir=../b".
        // The last one, "c", has no parent and holds the only Found.
        const std::string up = *name == 'c' ? "" : std::string("ParentDir=../") + char(*name + 1) + "\n";
        std::filesystem::create_directory(test.folder / name);
        std::ofstream(test.folder / name + "/TargetInfo.ini") << "[Qarnix]\n"
                                                              << up << (*name == 'c' ? "Found=7\n" : "");
    }
    const TargetClassPtr target = BuildTargetClassConfiguration("", P(test.folder / "a"));
    MustBe(target && target->folders.size() == 3);
    for (const TargetFolder& folder : target->folders) files.push_back(folder.settings);
    bench.Ours([&] {
        int64_t sum = 0;
        for (int i = 0; i < 100000; i++) {
            int32_t value = 0;
            target->QueryChainCfgAccess(FourCC("I32 "), "Found", &value);
            sum += value;
        }
        // 100000 reads of 7 give 700000, so a single missed read would show.
        MustBe(sum == 700000);
    });
    bench.Against("ConfigManager", [&] {
        int64_t sum = 0;
        for (int i = 0; i < 100000; i++) {
            int32_t value = 0;
            const std::string name("Found");
            // The files are read in the order of the chain, so "c", the only one with the key,
            // comes last and its 7 remains.
            for (const SettingsPtr& file : files) file->Read(FourCC("I32 "), name, &value);
            sum += value;
        }
        MustBe(sum == 700000);
    });
}

BENCH(LibraryFolder, "the first look into a folder of 3 libraries with 10000 files each, against readdir into a map") {
    Settings test;
    LibraryDirectoryList libraries;
    for (const char* const name : {"a", "b", "c"}) {
        libraries.push_back(P(test.folder / name));
        const std::string folder = test.folder / name + "/vi.lib/";
        std::filesystem::create_directories(folder);
        // The temporary stream creates an empty file and closes it at once. The folder's letter
        // starts the name, so the 30000 names stay distinct when the three folders are merged.
        for (int i = 0; i < 10000; i++) std::ofstream(folder + name + std::to_string(i) + ".vi");
    }
    bench.Ours([&] {
        LogicalDirectory::Ptr root;
        // The navigator is a temporary made anew in each run, which keeps this a first look.
        MustBe(!LibraryDirectoriesNavigator(libraries).FindLogicalDirectory(P("/<vilib>"), &root));
        // No library has this name, so no early hit can end the search.
        MustBe(!root->GetSubdirectory("none"));
    });
    bench.Against("readdir", [&] {
        // emplace keeps the first folder for a repeated name: "." and ".." occur in all three
        // folders but count once, which makes 30002 entries.
        std::unordered_map<std::string, std::string> files;
        for (const PathRef& library : libraries) {
            const std::string folder = PathRef(library).Append("vi.lib").ToString(PathRefFormatUnix());
            DIR* const stream = opendir(folder.c_str());
            while (const dirent* const entry = readdir(stream)) files.emplace(entry->d_name, folder);
            closedir(stream);
        }
        Keep(files.size());
    });
}

// Ours is slower: a number is a cookie, whose record is copied under the lock.
BENCH(ContextFind, "contexts by their numbers on 8 threads, against unordered_map under shared_mutex") {
    constexpr int kThreads = 8, kLookups = 100000;
    const ExecServices services;
    const TestContext one, other;
    const uint64_t numbers[] = {one, other};
    std::shared_mutex mutex;
    std::unordered_map<uint64_t, QXContext*> map;
    // The map is complete before a thread starts and is only read afterwards, so shared locks are
    // enough.
    for (const uint64_t number : numbers) map[number] = QXContext::Find(number);
    // Starting and joining the threads is part of the time on both sides, spread over 8 * 100000
    // lookups.
    const auto onAll = [&](auto find) {
        std::vector<std::thread> threads;
        for (int t = 0; t < kThreads; t++)
            threads.emplace_back([&] {
                for (int i = 0; i < kLookups; i++) MustBe(find(numbers[i & 1]));
            });
        for (std::thread& thread : threads) thread.join();
    };
    bench.Ours([&] { onAll([](uint64_t number) { return QXContext::Find(number); }); });
    bench.Against("unordered_map", [&] {
        onAll([&](uint64_t number) {
            // The lock lasts until the return, because the found entry is still read after the
            // search.
            const std::shared_lock hold(mutex);
            const auto found = map.find(number);
            return found == map.end() ? nullptr : found->second;
        });
    });
}
