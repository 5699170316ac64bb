// Finding the places of objects on the screen, through panes within panes.
#include <memory>

#include "Bench.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/OHExtension.h"
#include "panes/Pane.h"

namespace {

constexpr int kPanes = 10, kPoints = 1000000;

struct NestedPanes {
    NestedPanes() {
        BasicObject* owner = nullptr;
        for (int i = 0; i < kPanes; i++) {
            auto* const pane = static_cast<Pane*>(NewObject(heap, 0, kPaneClass));
            pane->owner = owner;
            pane->origin = offsets[i] = {int16_t(i), int16_t(2 * i)};
            pane->partsList = NewObjList(heap, 0);
            for (const int16_t id : {kLabelPart, kContentPart, kHorizontalBarPart, kVerticalBarPart}) {
                auto* const part = static_cast<Part*>(NewObject(heap, 0, kPartClass));
                part->owner = pane;
                part->partID = id;
                ObjListInsert(&pane->partsList, part, ObjList::kAtEnd);
            }
            owner = pane;
        }
        inner = static_cast<Part*>(NewObject(heap, 0, kPartClass));
        inner->owner = owner;
    }
    ~NestedPanes() { DisposeHeapWithData(heap); }
    ObjectHeap* const heap = NewObjHeap(kPanelHeap, kExtensionClass, 0);
    Part* inner;
    Point offsets[kPanes];
};

}  // namespace

BENCH(CoordSystems, "a million points from ten panes deep to the window") {
    const auto panes = std::make_shared<NestedPanes>();
    bench.Ours([=] {
        const ObjPlace place(panes->inner);
        for (int i = 0; i < kPoints; i++) Keep(place.ToGlobal({int16_t(i), 0}));
    });
    bench.Against("adding ten offsets", [=] {
        for (int i = 0; i < kPoints; i++) {
            Point point = {int16_t(i), 0};
            for (const Point& by : panes->offsets) point = {int16_t(point.v + by.v), int16_t(point.h + by.h)};
            Keep(point);
        }
    });
    bench.Against("the same, with the way walked for each", [=] {
        for (int i = 0; i < kPoints; i++) {
            Point point = {int16_t(i), 0};
            panes->inner->LocalToGlobal(&point);
            Keep(point);
        }
    });
}
