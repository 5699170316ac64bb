// Controls with their values, and the way of actions to a control.
#include <cstring>
#include <memory>
#include <vector>

#include "Bench.h"
#include "controls/Boolean.h"
#include "heapobjs/EventContexts.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/SuperCluster.h"

namespace {

constexpr int kControls = 1000;

struct Answering final : DDO {  // does nothing else, so that only the way of the action is measured
    // Returns something from the record, so the answer depends on what was passed and Keep has a
    // result to hold.
    uint32_t Doit(DoitStep, uint32_t, ActionRecord& record) override { return uint32_t(record.cursor); }
};
constexpr int32_t kAnsweringClass = 398;
// Registers the class while the program starts, before a bench asks NewObject for it by number.
// That number must not belong to another class.
HeapClassRegistration<Answering> gAnsweringClass(kAnsweringClass, "Answering", kDDOClass, "DDO ");

// A front panel with 1000 controls of one class. Each control has its own controller, linked in
// both directions, and the controller stands in the panel's list and in the pane's list. All three
// sequences have the same order, so index i finds the same control in each; ActionToControl
// depends on this.
struct FullPanel {
    explicit FullPanel(int32_t classId) {
        panel->Create();
        HeapExtension(heap)->root = panel;
        for (int i = 0; i < kControls; i++) {
            auto* const controller = static_cast<FPDCO*>(NewObject(heap, 0, kFPDCOClass));
            auto* const control = static_cast<DDO*>(NewObject(heap, 0, classId));
            control->owner = controller;
            controller->ddo = control;
            controller->owner = panel->GetPane();
            controls.push_back(control);
            ObjListInsert(&panel->ddoList, controller, ObjList::kAtEnd);
            ObjListInsert(&panel->GetPane()->zPlaneList, controller, ObjList::kAtEnd);
        }
    }
    ~FullPanel() { DisposeHeapWithData(heap); }
    // Declared before panel, whose initializer already needs the heap.
    ObjectHeap* const heap = NewObjHeap(kPanelHeap, kExtensionClass, 0);
    SuperCluster* const panel = static_cast<SuperCluster*>(NewObject(heap, 0, kFrontPanelClass));
    std::vector<DDO*> controls;
};

struct Comparing {
    virtual ~Comparing() = default;
    // The attribute keeps GCC from inlining the call or reasoning across it, so the virtual call
    // really takes place.
    [[gnu::noipa]] virtual int Compare(const void* a, const void* b) const { return std::memcmp(a, b, 1); }
};

}  // namespace

BENCH(DisplayUnchanged, "a thousand Booleans get the value that they show") {
    const auto panel = std::make_shared<FullPanel>(kBooleanClass);
    // Old and new value are equal, so this measures how fast a control finds that it has nothing
    // to draw.
    static const uint8_t value = 1, old = 1;
    bench.Ours([=] {
        for (DDO* control : panel->controls) Keep(control->owner->DisplayVal(&old, &value, 0));
    });
    // A separate object for each control, so the baseline also goes from one place in memory to
    // the next.
    const auto others = std::make_shared<std::vector<std::unique_ptr<Comparing>>>();
    for (int i = 0; i < kControls; i++) others->push_back(std::make_unique<Comparing>());
    // Our call goes through the controller, which checks that there is a control, and its class: a nanosecond.
    bench.Against("memcmp behind a virtual call", [=] {
        for (const auto& one : *others) Keep(one->Compare(&old, &value));
    });
}

BENCH(ActionToControl, "an action reaches each of a thousand controls") {
    const auto panel = std::make_shared<FullPanel>(kAnsweringClass);
    bench.Ours([=] {
        for (int i = 0; i < kControls; i++) {
            // Making the context and its steps is part of the measured time, as it is in the
            // baseline, though that has one step instead of four.
            NewDoEventContext context;
            DoitStep at = context.First();
            // The steps describe the way down: from the panel to its pane, from there to element i
            // of the list, which is the controller, then to its part 0, the control, and last the
            // control itself. Each later step is obtained with Next from the one before, so the
            // order of these lines is the order of the way.
            InitDoitRec(at, panel->panel, FourCC("FPSC"), kElementOfList, -1);
            InitDoitRec(at = at.Next(), panel->panel->GetPane(), FourCC("DDO "), kElementOfList, i);
            InitDoitRec(at = at.Next(), panel->controls[size_t(i)]->owner, FourCC("DCO "), kPartByIndex, 0);
            InitDoitRec(at = at.Next(), panel->controls[size_t(i)], FourCC("DDO "), kObjectItself, 0);
            ActionRecord record;
            // The call starts at the panel with the first step; the answer comes back through all
            // levels.
            Keep(panel->panel->Doit(context.First(), kEventAction, record));
        }
    });
    // Our action goes through the panel, the pane and the controller, which convert coordinates in both directions, and
    // check that the panel still exists.
    bench.Against("the control's own answer", [=] {
        for (DDO* control : panel->controls) {
            NewDoEventContext context;
            InitDoitRec(context.First(), control, FourCC("DDO "), kObjectItself, 0);
            ActionRecord record;
            Keep(control->Doit(context.First(), kEventAction, record));
        }
    });
}

BENCH(ClonePanel, "a panel of 10,000 objects is made and copied") {
    constexpr int kObjects = 10000;
    bench.Ours([] {
        ObjectHeap* const heap = NewObjHeap(kPrintHeap, 0, kObjects);
        // Odd numbers become parts and even ones controls, 5000 of each, and sizeOf below repeats
        // this mix.
        for (int i = 0; i < kObjects; i++) NewObject(heap, 0, i & 1 ? kPartClass : kDDOClass);
        ObjectHeap* copy = nullptr;
        // Scratch space is reserved on the source heap before cloning and released once the copy
        // exists.
        ReserveScratch(heap, kCloneScratch);
        CloneObjHeap(heap, &copy);
        ReleaseScratch(heap, kCloneScratch);
        DisposeObjHeap(copy);
        DisposeObjHeap(heap);
    });
    bench.Against("new and memcpy", [] {
        std::vector<uint8_t*> objects, copies;
        const auto sizeOf = [](int i) { return i & 1 ? sizeof(Part) : sizeof(DDO); };
        for (int i = 0; i < kObjects; i++) {
            // The parentheses set the original to zero, like a fresh object. The copy goes
            // without, since memcpy overwrites all of it.
            objects.push_back(new uint8_t[sizeOf(i)]());
            copies.push_back(new uint8_t[sizeOf(i)]);
            std::memcpy(copies.back(), objects.back(), sizeOf(i));
        }
        for (uint8_t* one : objects) delete[] one;
        for (uint8_t* one : copies) delete[] one;
    });
}
