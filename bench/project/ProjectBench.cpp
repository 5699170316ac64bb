/*
 * Measures work on projects of up to about 50000 items: building and deleting them, finding items
 * by GUID or link, moving and renaming them, finding their targets, and saving settings. Most
 * projects come from MakeProject, which writes them as XML; Read parses that into a document, and
 * Open builds the items from it. All benchmarks but that of the settings call Start first. Many
 * keep their data in static variables, so that it is made once, outside the measurement, and the
 * measured functions need no captures.
 */
#include "project/Project.h"

#include <unistd.h>

#include <cstdio>
#include <cstring>
#include <map>
#include <unordered_map>

#include "../../tests/project/SmallProject.h"
#include "Bench.h"
#include "TempFolder.h"
#include "appcore/QXMGAppInterface.h"
#include "linker/LinkIdentity.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/PathManager.h"
#include "mgcore/ServiceRegistry.h"
#include "project/ProjectItemWrapper.h"
#include "project/ProjectLocalSettings.h"
#include "wuq_shared/InterfaceRef.h"

namespace {

// Runs once for each benchmark that calls it. The path manager stays acquired afterwards, so it is
// there for projects that outlive their benchmark.
void Start() {
    MGSetApp(GetQXMGAppInterface());
    Keep(GetPathManagerService()->Acquire());
}

// Makes a project with so many VIs in one folder, and others in folders of a hundred.
std::string MakeProject(int inOneFolder, int others) {
    std::string text = "<Project Type=\"Project\" QXVersion=\"22308000\">";
    const auto addFolder = [&text](int number, int count) {
        text += "<Item Name=\"Folder " + std::to_string(number) + "\" Type=\"Folder\">";
        for (int i = 0; i < count; i++)
            text += "<Item Name=\"Measure " + std::to_string(number) + "-" + std::to_string(i) + ".vi\" Type=\"VI\"/>";
        text += "</Item>";
    };
    addFolder(0, inOneFolder);
    // Rounds down to whole folders: 40000 others make 400 folders, but 250 would make just 2. The
    // numbers start at 1 because folder 0 is the one above, which is there even when it is empty.
    for (int i = 0; i < others / 100; i++) addFolder(i + 1, 100);
    return text + "</Project>";
}

std::shared_ptr<CProjectData> Read(const std::string& text) {
    std::shared_ptr<CProjectData> document;
    LoadDomFromBuffer(PathRef("/home/lab/rig.qxproj", PathRefFormatUnix()), text, &document);
    return document;
}
// The order matters: the items are built from the attached document, and are told that creation is
// complete once the whole tree exists. The caller ends the project with RemoveProject.
CProject* Open(const std::string& text) {
    auto* const project = new CProject;
    project->InitCProject();
    project->AttachDocument(Read(text));
    CProjectItem::BuildItemTree(*project);
    project->CallAllCreationComplete();
    return project;
}

}  // namespace

BENCH(ProjectItems, "a project of 50000 items is built, completed and deleted") {
    Start();
    static const std::string text = MakeProject(10000, 40000);
    bench.Ours([] { Open(text)->RemoveProject(); });
    // Ours is slower: it makes an item for each element, and adds it to the project's indexes and removes it again.
    bench.Against("its document read and freed", [] { Keep(Read(text).get()); });
}

BENCH(ProjectItemByGUID, "items of ten projects found by their GUIDs") {
    Start();
    struct Hash {
        // Takes the first 8 bytes of the GUID as they are. GUIDs that agree in these only share a
        // bucket, and Equal still tells them apart.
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
    // Opens the same text ten times, each time as a project of its own with 100 folders of 100
    // VIs.
    for (int i = 0; i < 10; i++)
        for (CProjectItem* const item : Open(text)->GetItemsByGUID()) {
            ids.push_back(item->GetGUID());
            // Keeps the first item if a GUID comes a second time, so the map has one item for each
            // GUID.
            map.emplace(item->GetGUID(), item);
        }
    bench.Ours([] {
        for (const QXGuidType& id : ids) Keep(FindProjectItemByGUID(id));
    });
    // Ours is slower: it also reads from the item itself whether another project has one with the same ID.
    bench.Against("one std::unordered_map", [] {
        for (const QXGuidType& id : ids) Keep(map.find(id)->second);
    });
    // Goes through a copy of the list, as removing a project may change the list itself.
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
        // The moved items are taken from the front on and their targets from the end back: first 0
        // goes before 9999, and at last 9603 before 1188. No item is its own target, as 186 * i is
        // never 9999.
        for (size_t i = 0; i < 100; i++) items[i * 97]->MoveItem(InsertAt::kBefore, items[9999 - i * 89]);
    });
    bench.Against("std::vector, erase and insert", [] {
        for (size_t i = 0; i < 100; i++) {
            // Copied before the erasure, which destroys the element in the list. After it 9999
            // elements are left, so the first insertion, at 9999, is at the end and still valid.
            const std::shared_ptr<int> one = list[i * 97];
            list.erase(list.begin() + static_cast<ptrdiff_t>(i * 97));
            list.insert(list.begin() + static_cast<ptrdiff_t>(9999 - i * 89), one);
        }
    });
}

BENCH(ItemTarget, "the target of an item that lies 1000 folders deep, 10000 times") {
    Start();
    // Allocated and never deleted, so the project stays usable for all rounds and isn't destroyed
    // at exit.
    static const auto& project = *new SmallProject(R"(<Item Name="My Computer" Type="My Computer"/>)");
    static CProjectItem* deepest = project.Find("My Computer");
    // Each call stores the new folder in deepest, and the next one adds below it, so the chain
    // grows by one level each time.
    for (int i = 0; i < 1000; i++) deepest->AddItem(kItemTypeFolder, "Deeper", PathRef(), &deepest);
    bench.Ours([] {
        for (int i = 0; i < 10'000; i++) Keep(deepest->GetTarget());
    });
    bench.Against("the way up each time", [] {
        for (int i = 0; i < 10'000; i++) {
            // Climbs more than a thousand levels each time, to the item that has no parent.
            const CProjectItem* item = deepest;
            while (item->GetParent()) item = item->GetParent();
            Keep(item);
        }
    });
}

BENCH(DeferredRenames, "100000 new names, told together") {
    // Receives the changes and only uses their number, so that the measurement contains the
    // telling but no work of an observer.
    class Listener : public OneFace<IqxProjectItemObserver, kIqxProjectItemObserverId> {
        HResult OnItemsChanged(uint32_t, IqxProjectItem* const*, uint32_t, IqxProjectItem* const*, uint32_t count,
                               IqxProjectItemChange* const*) override {
            Keep(count);
            return kHResultOK;
        }
    };
    Start();
    static CProject* const project = Open(MakeProject(1000, 0));
    static std::vector<CProjectItem*> items;
    for (ProjectItemIterator all(project->GetFirstChild()); CProjectItem* const item = all.Next();)
        items.push_back(item);
    static const InterfaceRef<IqxProjectItemObserver> listener(NewComObject<Listener>());
    project->AddObserver(listener.Get());
    // Goes on counting through all rounds and both measurements, so that a name never comes again
    // and each SetName is a real change.
    static int round = 0;
    bench.Ours([] {
        // Changes are gathered from here to EndDeferNotify, so the observer is told after the last
        // of the 100 names, not after each.
        project->DeferNotify();
        for (int i = 0; i < 100; i++, round++)
            for (CProjectItem* const item : items) item->SetName("A name that is new " + std::to_string(round));
        project->EndDeferNotify();
    });
    // Ours is slower: each item moves to another place in two indexes of names, that of the document and that of the
    // project.
    bench.Against("both names pushed to a std::vector", [] {
        std::vector<std::pair<std::string, std::string>> names;
        for (int i = 0; i < 100; i++, round++)
            for (size_t k = 0; k < items.size(); k++)
                names.emplace_back("A name that is new " + std::to_string(round - 1),
                                   "A name that is new " + std::to_string(round));
        Keep(names.size());
    });
}

BENCH(LinkNameIndex, "an index of 50000 items by their links, and each found in it") {
    Start();
    static CProject* const project = Open(MakeProject(10000, 40000));
    static std::vector<std::pair<LinkIdentity, CProjectItem*>> items;
    for (CProjectItem* const item : project->GetItemsByGUID()) items.emplace_back(item->GetLinkIdentity(), item);
    bench.Ours([] {
        // The index must exist before the searches. It is cleared at the end of the round, so that
        // the next one builds it anew.
        project->BuildLinkNameIndex();
        for (const auto& [identity, item] : items) Keep(project->FindItemByLinkName(identity));
        project->ClearLinkNameIndex();
    });
    bench.Against("std::multimap with the same keys", [] {
        // Built in each round, like ours. Items may have equal links, which a multimap keeps side
        // by side; find then returns one of them.
        const std::multimap<LinkIdentity, CProjectItem*> map(items.begin(), items.end());
        for (const auto& [identity, item] : items) Keep(map.find(identity)->second);
    });
}

BENCH(LocalSettings, "10000 settings of a project made and saved") {
    static const TempFolder folder;
    bench.Ours([] {
        const PathRef file(folder / "rig.qxlps", PathRefFormatUnix());
        // Starts empty in each round, so that all 10000 settings are new. They are spread over ten
        // sections: setting 1234 goes to section 4.
        ProjectLocalSettings settings{PathRef()};
        for (int i = 0; i < 10'000; i++)
            settings.SetInteger("Section " + std::to_string(i % 10), "Setting " + std::to_string(i), i);
        settings.Save(file);
        remove((folder / "rig.qxlps").c_str());
    });
    // Ours is slower: a new setting replaces those with the same name and another type, which takes three searches.
    bench.Against("as many bytes written and synchronised", [] {
        const std::string path = folder / "bytes";
        FILE* const file = fopen(path.c_str(), "w");
        for (int i = 0; i < 10'000; i++) fprintf(file, "Setting %d[Integer] = %d\n", i, i);
        // Order matters: fflush hands the buffer of the C library to the system, and fsync writes
        // to disk only what the system already has.
        fflush(file);
        fsync(fileno(file));
        fclose(file);
        remove(path.c_str());
    });
}
