// Libraries within projects.
#include "Bench.h"
#include "libraries/ProjectData.h"
#include "libraries/QXLibrary.h"
#include "linker/LinkIdentity.h"
#include "mgcore/PathRef.h"
#include "project/LibraryProjectItem.h"
#include "project/Project.h"

// None of the members has an item in the project yet, so the target is searched for each.
static void ShowMembers(uint32_t count) {
    const PathRef folder("/nowhere/lib", PathRefFormatUnix());
    const auto file = [&](const std::string& name) {
        return LinkIdentity::InitFromPath(AutoPath(PathRef(folder).Append(name)), 1);
    };
    auto* const library = new QXLibrary(file("Many.qxlib"), 0x22308000);
    for (uint32_t i = 0; i < count; i++) {
        LibraryItem* member = nullptr;
        const std::string name = std::to_string(i) + ".vi";
        library->AddItem(library->root, kItemTypeVI, name, file(name), &member);
    }
    library->Complete();
    library->SetPurgeability(false);  // keeps it when the project is closed
    auto* const project = new CProject;
    project->InitCProject();
    std::shared_ptr<CProjectData> document;
    LoadDomFromBuffer(PathRef(),
                      "<Project Type=\"Project\" QXVersion=\"22308000\"><Item Name=\"Many.qxlib\" Type=\"Library\"/>"
                      "</Project>",
                      &document);
    project->AttachDocument(document);
    CProjectItem::BuildItemTree(*project);
    SynchronizeWithLibrary(*AsLibraryItem(project->FindDescendantByName("Many.qxlib")), *library);
    Keep(project->CountItems());
    project->RemoveProject();
    library->Remove();
}

// Ideally, four times as many members take four times as long.
BENCH(ShowLibraryMembers, "10000 new members of a library in a project") {
    bench.Ours([] { ShowMembers(10'000); });
    bench.Against("2500 of them", [] { ShowMembers(2'500); });
}
