// Frequent operations of panels on the parts of their controls.
#include <memory>
#include <vector>

#include "Bench.h"
#include "heapobjs/BasicObject.h"
#include "heapobjs/FindPart.h"

namespace {

constexpr int kParts = 30;

struct Control {
    Control() {
        control->partsList = NewObjList(heap, 0);
        for (int i = 1; i <= kParts; i++) {
            auto* const part = static_cast<Part*>(NewObject(heap, 0, kPartClass));
            part->owner = control;
            part->partID = int16_t(i);
            ObjListInsert(&control->partsList, part, ObjList::kAtEnd);
        }
    }
    ~Control() { DisposeHeapWithData(heap); }
    ObjectHeap* const heap = NewObjHeap(kPanelHeap, kExtensionClass, 0);
    Grouper* const control = static_cast<Grouper*>(NewObject(heap, 0, kGrouperClass));
};

}  // namespace

BENCH(FindPart, "each of 30 parts by its id") {
    const auto panel = std::make_shared<Control>();
    bench.Ours([=] {
        for (int id = 1; id <= kParts; id++) Keep(FindPart(panel->control, id));
    });
    // Ours has to read the IDs from the parts themselves, each of which is elsewhere in memory.
    struct Entry {
        int16_t id, order;
        void* part;
    };
    std::vector<Entry> entries;
    for (int i = 1; i <= kParts; i++) entries.push_back({int16_t(i), 0, nullptr});
    bench.Against("a loop over a vector with the ids", [=] {
        for (int id = 1; id <= kParts; id++) {
            const Entry* found = nullptr;
            for (const Entry& entry : entries) {
                if (entry.id == id && !entry.order) {
                    found = &entry;
                    break;
                }
            }
            Keep(found);
        }
    });
}
