// The cost of a property node, compared with just switching to the UI thread and back.
#include <memory>
#include <semaphore>
#include <thread>

#include "../../tests/actions/PanelClick.h"
#include "../../tests/context/Contexts.h"
#include "../../tests/execsys/LoadedVI.h"
#include "../execsys/ExecServices.h"
#include "Bench.h"
#include "controls/Boolean.h"
#include "qxrt/PropertyNodes.h"
#include "typedesc/ObjectClasses.h"
#include "typedesc/Table.h"
#include "vi/VIDisposal.h"
#include "windows/MainLoop.h"

namespace {

constexpr int32_t kWrites = 20000;

void Turn(bool sleeps) {  // runs the main loop once; sleeps: waits if there is nothing to do
    WMainLoop(false);
    if (sleeps) WaitForWork(1);
}

// A program that hides and shows its only control.
struct Hider {
    // The steps build on each other: the program is made in the context, and the control on the
    // panel of the program. The destructor undoes them in reverse order.
    Hider() {
        GetMainLoopService()->Acquire();
        NewTypeManager();
        table = std::make_unique<OpenTable>();
        GetObjInfoTableIdx();
        context = std::make_unique<TestContext>();
        program = std::make_unique<LoadedVI>(Diagram, std::vector<Terminal>{{GetBooleanTDR(), false}},
                                             std::vector<LoadedVI*>{}, VIFlags{}, "Hider.vi", *context);
        program->Init();
        SetPurgeability(program->vi, false);  // owned by this object
        const auto* const control =
            AddControl<StdBool>(MakeFullPanel(program->vi), kBooleanClass, GetBooleanTDR(), {5, 10, 25, 60});
        property.id = 0x6332000;  // the property "visible"
        std::memcpy(&property.type, &GetBooleanTDR(), sizeof property.type);
        property.data = &shows;
        // When a write is done, the occurrence runs the handler, which puts the caller's element
        // back on the run queue, and the diagram continues from there.
        PostedProcBlock& posted = gNode.call.node.posted;
        posted.caller = &program->Get()->entryQE;
        posted.done = AllocOccur();
        posted.waitHandler = AllocOccurHdlr(
            posted.done, [](void* element) { EnQRunQ(static_cast<QE*>(element)); }, posted.caller);
        // Describes a node with one property, for the control with this uid.
        gNode.classId = 6;
        gNode.program = program->Get();
        gNode.refnum = kImplicitRefnum;
        gNode.uid = control->uid;
        gNode.count = 1;
        gNode.properties = &property;
    }
    ~Hider() {
        // The handler goes before the occurrence to which it belongs.
        DeallocOccurHdlr(gNode.call.node.posted.waitHandler);
        DeallocOccur(gNode.call.node.posted.done);
        program.reset();
        context.reset();
        DisposeObjInfoTableIdx();
        table.reset();
        DisposeTypeManager();
        GetMainLoopService()->Release();
    }
    // Starts the program and turns the main loop on this thread until the program is idle, since
    // the posted writes need that loop. The count starts from 0 so that each run makes the same
    // number of writes.
    void Run(bool sleeps = false) {
        gWritten = 0;
        EXPECT_EQ(0, program->vi.Execution().Go());
        while (program->vi.GetExecState() != kVIIsIdle) Turn(sleeps);
        EXPECT_EQ(0, gNode.call.node.code);
    }
    // A loop in two states. The first entry posts a write without counting; each later one, with
    // kWhenDone, counts the write that has ended and posts another, until the 20000th ends the
    // diagram. After a post that returns nonzero, the result 0 gives up the thread until the
    // handler queues the element; otherwise the diagram goes straight on with kWhenDone.
    static int64_t Diagram(DSHeader* header, QE* element, int64_t state) {
        constexpr int64_t kWhenDone = kDiagram + 1;
        if (state == kWhenDone && ++gWritten == kWrites) return kEndOfDiagram;
        // Set before the post, because the handler can queue the element before the post returns.
        element->resumeState = kWhenDone;
        return ExecPostedProcRecPost(header, &gNode.call.node.posted, kPropertyNodeProc, 0) ? 0 : kWhenDone;
    }
    // Static, because Diagram has no Hider to refer to; so there can be one Hider at a time.
    inline static PropertyNode gNode;
    inline static int32_t gWritten;

    const ExecServices services;
    std::unique_ptr<OpenTable> table;
    std::unique_ptr<TestContext> context;
    std::unique_ptr<LoadedVI> program;
    NodeParameter property = {};
    uint8_t shows = 0;
};

}  // namespace

static void Compare(Bench& bench, bool sleeps) {
    Hider hider;
    bench.Ours([&] { hider.Run(sleeps); });
    // The alternative's thread waits for the answer. A program gives up its thread while it waits, and continues on one
    // of several.
    bench.Against("empty procedures posted there", [&] {
        std::atomic<bool> hasEnded{false};
        std::thread caller([&] {
            std::binary_semaphore done(0);
            for (int32_t i = 0; i < kWrites; i++) {
                // The lambda captures nothing, and gets the address of the semaphore as its first
                // argument. The address stays valid because the caller waits for each release
                // before it goes on.
                PostUserProcEvent([](uint64_t waits, uint64_t, uint64_t,
                                     uint64_t) { reinterpret_cast<std::binary_semaphore*>(waits)->release(); },
                                  reinterpret_cast<uintptr_t>(&done), 0, 0, 0);
                done.acquire();
            }
            // Set before the signal, so that a main loop that is woken by it sees the end.
            hasEnded = true;
            SignalBGTask();
        });
        while (!hasEnded) Turn(sleeps);
        caller.join();
    });
}
BENCH(PropertyNode, "a program writes a property 20000 times") {
    Compare(bench, false);
}
BENCH(PropertyNodeToIdleUI, "the same while the user interface has nothing else to do") {
    Compare(bench, true);
}
