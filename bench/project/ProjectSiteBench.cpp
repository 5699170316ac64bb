// Services for modules: the attributes of types, callbacks, and finding the items of files.
#include <cstdlib>
#include <mutex>
#include <thread>
#include <unordered_map>
#include <utility>
#include <vector>

#include "Bench.h"
#include "mgcore/ServiceRegistry.h"
#include "project/ItemTypes.h"
#include "project/Project.h"
#include "project/ProjectModel.h"
#include "project/ProjectServerSite.h"
#include "windows/MainLoop.h"

namespace {

struct HashOfGuid {
    size_t operator()(const QXGuidType& guid) const { return guid.data1 ^ guid.data2; }
};
struct SameGuid {
    bool operator()(const QXGuidType& a, const QXGuidType& b) const { return QXGuidEqual(a, b); }
};

struct Callback final : IqxProjectCallback {
    HResult QueryInterface(const InterfaceId&, void**) override { return kHResultNoInterface; }
    uint32_t AddRef() override { return 1; }
    uint32_t Release() override { return 1; }
    HResult Call(uint64_t value) override {
        Keep(value);
        return kHResultOK;
    }
};

template <class Work>
void OnEightThreads(const Work& work) {
    std::vector<std::thread> threads;
    for (int32_t i = 0; i < 8; i++) threads.emplace_back(work);
    for (std::thread& thread : threads) thread.join();
}

}  // namespace

BENCH(ItemTypeHas, "10 million questions what types of items can do") {
    constexpr int32_t kQuestions = 10'000'000;
    constexpr QXGuidType kTypes[] = {kItemTypeVI, kItemTypeFolder, kItemTypeLibrary, kItemTypeDocument};
    bench.Ours([&] {
        uint32_t yes = 0;
        for (int32_t i = 0; i < kQuestions; i++) yes += CTypeAttributes::Has(kTypes[i & 3], kTypeShowsChildren);
        Keep(yes);
    });
    std::unordered_map<QXGuidType, uint32_t, HashOfGuid, SameGuid> bits;
    for (const QXGuidType& type : kTypes) bits[type] = CTypeAttributes::Has(type, kTypeShowsChildren) ? 2 : 4;
    bench.Against("std::unordered_map from GUID to bits", [&] {
        uint32_t yes = 0;
        for (int32_t i = 0; i < kQuestions; i++) {
            const auto found = bits.find(kTypes[i & 3]);
            yes += found != bits.end() && (found->second & 2);
        }
        Keep(yes);
    });
}

BENCH(SiteNotifications, "a million notifications from 8 threads") {
    constexpr int32_t kEach = 125'000;
    GetMainLoopService()->Acquire();
    Callback callback;
    CProjectServerSite* const site = CProjectServerSite::New();
    bench.Ours([&] {
        OnEightThreads([&] {
            for (int32_t i = 0; i < kEach; i++) site->QueueNotification(&callback, static_cast<uint64_t>(i), 0);
        });
        DeliverWhatIsPosted();
    });
    std::mutex mutex;
    std::vector<std::pair<IqxProjectCallback*, uint64_t>> list;
    // Ours is slower: it holds the lock longer, to check whether a delivery has been posted, and counts references to
    // each callback.
    bench.Against("a std::vector under a std::mutex", [&] {
        OnEightThreads([&] {
            for (int32_t i = 0; i < kEach; i++) {
                const std::lock_guard hold(mutex);
                list.emplace_back(&callback, i);
            }
        });
        for (const auto& [one, value] : std::exchange(list, {})) one->Call(value);
    });
    site->Release();
    GetMainLoopService()->Release();
}

BENCH(FindItemsByPath, "10000 paths among 50000 items of a project") {
    constexpr int32_t kItems = 50'000, kPaths = 10'000;
    std::string text = "<Project Type=\"Project\" QXVersion=\"22308000\">";
    for (int32_t i = 0; i < kItems; i++) {
        const std::string name = std::to_string(i) + ".vi";
        text += "<Item Name=\"" + name + "\" Type=\"VI\" URL=\"/t/" + name + "\"/>";
    }
    CProject* const project = new CProject;
    project->InitCProject();
    std::shared_ptr<CProjectData> document;
    LoadDomFromBuffer(PathRef(), text + "</Project>", &document);
    project->AttachDocument(document);
    CProjectItem::BuildItemTree(*project);
    CProjectServerSite* const site = CProjectServerSite::New();
    site->AttachProject(project);

    std::vector<std::wstring> texts;
    std::vector<const wchar_t*> paths;
    std::unordered_multimap<std::string, int32_t> plain;
    for (int32_t i = 0; i < kPaths; i++) texts.push_back(L"/t/" + std::to_wstring(i * 5) + L".vi");
    for (const std::wstring& one : texts) paths.push_back(one.c_str());
    for (int32_t i = 0; i < kItems; i++) plain.emplace("/t/" + std::to_string(i) + ".vi", i);
    bench.Ours([&] {
        uint32_t count = 0;
        FoundItemRecord* found = nullptr;
        site->FindItemsByPath(paths.data(), kPaths, &count, &found);
        for (uint32_t i = 0; i < count; i++) found[i].item->Release();
        std::free(found);
    });
    // Ours is slower: it first converts the URL of each item to a path, which may begin with a symbolic folder.
    bench.Against("a std::unordered_multimap that is built anew", [&] {
        std::unordered_multimap<std::string, int32_t> items;
        for (const auto& [path, item] : plain) items.emplace(path, item);
        int32_t count = 0;
        for (const std::wstring& one : texts) count += items.contains(std::string(one.begin(), one.end()));
        Keep(count);
    });
    site->Release();
    project->RemoveProject();
}
