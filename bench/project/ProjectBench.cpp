#include "project/Project.h"

#include <cstring>
#include <unordered_map>

#include "Bench.h"
#include "appcore/QXMGAppInterface.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/PathManager.h"
#include "mgcore/ServiceRegistry.h"

namespace {

void Start() {
    MGSetApp(GetQXMGAppInterface());
    Keep(GetPathManagerService()->Acquire());
}

// So many VIs in a folder, and the others in folders of a hundred.
std::string MakeProject(int inOneFolder, int others) {
    std::string text = "<Project Type=\"Project\" QXVersion=\"22308000\">";
    const auto addFolder = [&text](int number, int count) {
        text += "<Item Name=\"Folder " + std::to_string(number) + "\" Type=\"Folder\">";
        for (int i = 0; i < count; i++)
            text += "<Item Name=\"Measure " + std::to_string(number) + "-" + std::to_string(i) + ".vi\" Type=\"VI\"/>";
        text += "</Item>";
    };
    addFolder(0, inOneFolder);
    for (int i = 0; i < others / 100; i++) addFolder(i + 1, 100);
    return text + "</Project>";
}

std::shared_ptr<CProjectData> Read(const std::string& text) {
    std::shared_ptr<CProjectData> document;
    LoadDomFromBuffer(PathRef("/home/lab/rig.qxproj", PathRefFormatUnix()), text, &document);
    return document;
}
CProject* Open(const std::string& text) {
    auto* const project = new CProject;
    project->InitCProject();
    project->AttachDocument(Read(text));
    CProjectItem::BuildItemTree(*project, nullptr, true, true);
    project->CallAllCreationComplete();
    return project;
}

}  // namespace

BENCH(ProjectItems, "a project of 50000 items is built, completed and deleted") {
    Start();
    static const std::string text = MakeProject(10000, 40000);
    bench.Ours([] { Open(text)->RemoveProject(); });
    bench.Against("its document read and freed", [] { Keep(Read(text).get()); });
}

BENCH(ProjectItemByGUID, "items of ten projects found by their GUIDs") {
    Start();
    struct Hash {
        size_t operator()(const QXGuidType& id) const {
            uint64_t half;
            memcpy(&half, &id, sizeof half);
            return half;
        }
    };
    struct Equal {
        bool operator()(const QXGuidType& a, const QXGuidType& b) const { return QXGuidEqual(a, b); }
    };
    static std::vector<QXGuidType> ids;
    static std::unordered_map<QXGuidType, CProjectItem*, Hash, Equal> map;
    const std::string text = MakeProject(0, 10000);
    for (int i = 0; i < 10; i++)
        for (CProjectItem* const item : Open(text)->GetItemsByGUID()) {
            ids.push_back(item->GetGUID());
            map.emplace(item->GetGUID(), item);
        }
    bench.Ours([] {
        for (const QXGuidType& id : ids) Keep(FindProjectItemByGUID(id));
    });
    bench.Against("one std::unordered_map", [] {
        for (const QXGuidType& id : ids) Keep(map.find(id)->second);
    });
    for (CProject* const project : std::vector<CProject*>(CProject::All())) project->RemoveProject();
}

BENCH(ProjectItemMove, "moves among 10000 siblings") {
    Start();
    static CProject* const project = Open(MakeProject(10000, 0));
    static std::vector<CProjectItem*> items;
    for (ProjectItemIterator all(project->GetFirstChild()); CProjectItem* const item = all.Next();)
        items.push_back(item);
    static std::vector<std::shared_ptr<int>> list(10000, std::make_shared<int>());
    bench.Ours([] {
        for (size_t i = 0; i < 100; i++) items[i * 97]->MoveItem(InsertAt::kBefore, items[9999 - i * 89]);
    });
    bench.Against("std::vector, erase and insert", [] {
        for (size_t i = 0; i < 100; i++) {
            const std::shared_ptr<int> one = list[i * 97];
            list.erase(list.begin() + static_cast<ptrdiff_t>(i * 97));
            list.insert(list.begin() + static_cast<ptrdiff_t>(9999 - i * 89), one);
        }
    });
}
