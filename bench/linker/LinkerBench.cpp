/*
 * Times the linking of items by name and the search for files on disk, each beside a plain
 * container or directory walk that does a similar job. LinkItems serves the three linking
 * benchmarks: it interns the names first, outside the timed lambdas, and both lambdas then draw
 * the same calls from them. The two file benchmarks first write a tree under the temporary
 * directory, whose root is static so that the lambdas can use it without capturing it.
 */
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <map>
#include <string>
#include <unordered_map>

#include "Bench.h"
#include "linker/FileLocator.h"
#include "linker/LinkRef.h"
#include "linker/SearchIndex.h"
#include "mgcore/PathManager.h"
#include "tdcore/QualifiedName.h"

namespace {

namespace fs = std::filesystem;

// Puts the length in front of the text as one byte, so "item0.vi" becomes 8 and its eight
// characters; names must stay within 255 characters. The temporary string lives until Intern has
// returned.
LinkIdentity Named(const std::string& name) {
    return LinkIdentity::Intern(QualifiedName(reinterpret_cast<ConstPStr>((char(name.size()) + name).c_str())), 1,
                                nullptr);
}

class Item final : public LinkObj {
public:
    explicit Item(const LinkIdentity& identity, bool isBroken) : LinkObj(identity), m_isBroken(isBroken) {}
    uint32_t GetType() const override { return FourCC("item"); }

private:
    // Reports the flag given at construction, which is how LinkBrokenProgram makes every item
    // broken.
    bool FindOwnErrors() override { return m_isBroken; }
    const bool m_isBroken;
};
class Call final : public LinkRef {
public:
    using LinkRef::LinkRef;
    uint32_t GetType() const override { return FourCC("call"); }
    uint32_t GetRefeeType() const override { return FourCC("item"); }
};

constexpr int32_t kCalls = 8;

void LinkItems(Bench& bench, int32_t kItems, bool areBroken = false) {
    // Shared by the linking benchmarks and only ever grown: after a run with 3000 items, one with
    // 64000 adds 61000 names.
    static std::vector<LinkIdentity> names;
    for (int32_t i = static_cast<int32_t>(names.size()); i < kItems; i++)
        names.push_back(Named("item" + std::to_string(i) + ".vi"));
    // Spreads the calls over the items: with 3000 items, item 0 calls 1, 132, 263 and so on, and
    // the last call of item 2999 goes to 21911 % 3000 = 911. The callees of item 0 are all made
    // after it, so its references are loaded before their targets exist.
    const auto calleeOf = [kItems](int32_t i, int32_t call) { return (i * 7 + call * 131 + 1) % kItems; };
    bench.Ours([=] {
        std::vector<LinkObj*> items;
        for (int32_t i = 0; i < kItems; i++) {
            items.push_back(new Item(names[i], areBroken));
            items[i]->Complete();
            for (int32_t call = 0; call < kCalls; call++)
                (new Call(names[calleeOf(i, call)], *items[i]))->Load(nullptr);
        }
        for (LinkObj* item : items) item->Remove();
    });
    // With many VIs ours is slower: each reference is in three lists, and is removed from them one by one.
    bench.Against("a map", [=] {
        struct Node {
            std::vector<Node**> waiting;
            std::vector<Node*> calls;
        };
        // A std::map never moves its nodes, so the reference node and the addresses in waiting
        // stay valid while further names are inserted. For the same reason calls gets its full
        // size before an address in it is taken.
        std::map<std::string, Node> nodes;
        for (int32_t i = 0; i < kItems; i++) {
            Node& node = nodes[names[i].GetDisplayString()];
            node.calls.resize(kCalls);
            for (int32_t call = 0; call < kCalls; call++)
                nodes[names[calleeOf(i, call)].GetDisplayString()].waiting.push_back(&node.calls[call]);
        }
        for (auto& [name, node] : nodes)
            for (Node** call : node.waiting) *call = &node;
        Keep(nodes);
    });
}

}  // namespace

BENCH(LinkProgram, "3000 items with 8 references each, callers first, against a map of names") {
    LinkItems(bench, 3000);
}
BENCH(LinkLargeProgram, "the same with 64000 items") {
    LinkItems(bench, 64000);
}
BENCH(LinkBrokenProgram, "3000 items that are all broken, as when a common one is missing") {
    LinkItems(bench, 3000, true);
}

BENCH(FindMovedFiles, "100 moved files in a tree of 3000, against a walk for each") {
    static const fs::path root = fs::temp_directory_path() / ("qxrt-bench-" + std::to_string(getpid()));
    for (int32_t folder = 0; folder < 100; folder++) {
        // Folder 37 becomes root/7/37 and holds 1110.vi to 1139.vi, so every number from 0 to 2999
        // occurs once.
        const fs::path path = root / std::to_string(folder % 10) / std::to_string(folder);
        fs::create_directories(path);
        for (int32_t i = 0; i < 30; i++) std::ofstream(path / (std::to_string(folder * 30 + i) + ".vi"));
    }
    // Steps of 29 reach 2871 at most, so each name exists in the tree.
    const auto nameOf = [](int32_t i) { return std::to_string(i * 29) + ".vi"; };
    bench.Ours([=] {
        LoadState load(Named("top"));
        for (int32_t i = 0; i < 100; i++)
            for (const std::string& path :
                 load.GetSearchIndexes().At(root, [](const std::string&) { return true; })->Find(nameOf(i)))
                Keep(path);
    });
    bench.Against("walks", [=] {
        for (int32_t i = 0; i < 100; i++)
            for (const fs::directory_entry& entry : fs::recursive_directory_iterator(root))
                if (entry.path().filename() == nameOf(i)) {
                    Keep(entry);
                    break;
                }
    });
}

BENCH(MissingFiles, "1000 files that are nowhere in a tree of 10000 with 20 archives, against a walk into a map") {
    static const fs::path root = fs::temp_directory_path() / ("qxrt-bench-missing-" + std::to_string(getpid()));
    for (int32_t i = 0; i < 10000; i++) {
        const fs::path path = root / std::to_string(i % 10) / std::to_string(i % 100);
        // The first 100 numbers cover all the folders, since i % 100 also fixes i % 10.
        if (i < 100) fs::create_directories(path);
        // Every 500th file, 20 in all, gets the archive ending; as multiples of 100 they all land
        // in root/0/0.
        std::ofstream(path / (std::to_string(i) + (i % 500 ? ".vi" : ".vpk")));
    }
    bench.Ours([] {
        LoadState load(Named("top"), kLoadWithoutProgress | kLoadQuietly);
        load.SetSearchPaths({PathRef((root / "*").string(), PathRefFormatUnix())});
        for (int32_t i = 0; i < 1000; i++) {
            const PathRef path("/nowhere/missing" + std::to_string(i) + ".vi", PathRefFormatUnix());
            FileLocator locator(LinkIdentity::InitFromPath(AutoPath(path), 1), load);
            Keep(locator.Locate());
        }
    });
    // Ours is slower: it also looks for each file in its expected place. That may be within an archive, so that the
    // disk is asked eight times.
    bench.Against("a map", [] {
        std::unordered_map<std::string, std::string> files;
        for (const fs::directory_entry& entry : fs::recursive_directory_iterator(root))
            if (!entry.is_directory()) files.emplace(entry.path().filename(), entry.path().parent_path());
        // The files in the tree have only numbers as names, so each search gives end(), which is
        // kept but not dereferenced.
        for (int32_t i = 0; i < 1000; i++) Keep(files.find("missing" + std::to_string(i) + ".vi"));
    });
}
