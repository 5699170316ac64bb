// The cost of references to projects, and of reading properties through them.
#include <semaphore>
#include <thread>
#include <unordered_map>

#include "../../tests/context/Contexts.h"
#include "Bench.h"
#include "heapobjs/PropCall.h"
#include "project/Project.h"
#include "project/ProjectRefs.h"
#include "qxrt/References.h"
#include "server/ProjectRefs.h"
#include "tdcore/SharedTDs.h"
#include "typedesc/ObjectClasses.h"
#include "typedesc/Table.h"
#include "windows/EventQueue.h"
#include "windows/MainLoop.h"

namespace {

struct OpenedProject {
    explicit OpenedProject(int items) : project(new CProject) {
        GetMainLoopService()->Acquire();
        GetObjInfoTableIdx();
        project->InitCProject();
        std::string text = "<Project Type=\"Project\" QXVersion=\"22308000\">";
        for (int i = 0; i < items; i++) text += "<Item Name=\"" + std::to_string(i) + "\" Type=\"Folder\"/>";
        std::shared_ptr<CProjectData> document;
        LoadDomFromBuffer(PathRef(), text + "</Project>", &document);
        project->AttachDocument(document);
        CProjectItem::BuildItemTree(*project);
        application = ApplicationOf(context);
    }
    ~OpenedProject() {
        project->RemoveProject();
        DisposeObjInfoTableIdx();
        GetMainLoopService()->Release();
    }
    const OpenTable table;
    const TestContext context;
    CProject* const project;
    Held<AppRefCore> application;
};

// Calls the function on a thread of its own, one call after the other; each waits for the answer.
void PostEach(int32_t count, void (*work)(const void* argument), const void* argument) {
    struct Call {
        void (*work)(const void* argument);
        const void* argument;
        std::binary_semaphore done{0};
    } call{work, argument};
    std::atomic<bool> hasEnded{false};
    std::thread caller([&] {
        for (int32_t i = 0; i < count; i++) {
            PostUserProcEvent(
                [](uint64_t address, uint64_t, uint64_t, uint64_t) {
                    auto& its = *reinterpret_cast<Call*>(address);
                    its.work(its.argument);
                    its.done.release();
                },
                reinterpret_cast<uintptr_t>(&call), 0, 0, 0);
            call.done.acquire();
        }
        hasEnded = true;
        SignalBGTask();
    });
    while (!hasEnded) WMainLoop(false);
    caller.join();
}

}  // namespace

BENCH(ProjectItemRefnums, "references to 50000 items, and their end") {
    const OpenedProject opened(50'000);
    const std::vector<CProjectItem*> items = opened.project->GetItemsByGUID();
    bench.Ours([&] {
        std::vector<uint32_t> refnums;
        for (CProjectItem* const item : items) refnums.push_back(NewItemRefnum(*opened.application, item));
        for (const uint32_t refnum : refnums) ProjRefRelease(refnum);
        DeliverWhatIsPosted();  // ends the references
    });
    // Ours is slower: each release posts the end of the reference to the UI thread, which removes it from its item.
    bench.Against("std::unordered_map", [&] {
        std::unordered_map<uint32_t, CProjectItem*> map;
        for (CProjectItem* const item : items) map.emplace(static_cast<uint32_t>(map.size()) * 7919, item);
        Keep(map.size());
    });
}

BENCH(ProjectNameByProgram, "a program reads a project's name 20000 times") {
    constexpr int32_t kReads = 20'000;
    struct Reader {
        const OpenedProject opened{10};
        const uint32_t refnum = NewItemRefnum(*opened.application, opened.project, kProjectRefClass);
        void Read() const {
            constexpr uint32_t kName = 0x27109401;
            LStrHandle text = nullptr;
            PropEntry entry;
            entry.id = kName;
            entry.type = GetStringTDR();
            entry.data = &text;
            VectorRequest request;
            request.entries = &entry;
            request.count = 1;
            opened.application->ProjAttrVector(refnum, request);
            DSDisposeHandle(reinterpret_cast<UHandle>(text));
        }
    } const reader;
    bench.Ours([&] {
        PostEach(
            kReads, [](const void* its) { static_cast<const Reader*>(its)->Read(); }, &reader);
    });
    bench.Against("empty procedures posted there", [&] {
        PostEach(
            kReads, [](const void*) {}, nullptr);
    });
    ProjRefRelease(reader.refnum);
}
