// Moving the mouse over a panel with many controls.
#include <memory>
#include <vector>

#include "Bench.h"
#include "heapobjs/Cosmetic.h"
#include "heapobjs/DDO.h"
#include "heapobjs/EventContexts.h"
#include "heapobjs/OHExtension.h"
#include "panes/Pane.h"

namespace {

// Times how a pane handles mouse moves over a thousand controls, against a bare search through
// their rectangles. FullPane builds the pane in a heap of its own and keeps the same rectangles in
// a vector in the same order, so both sides work on one layout. Next supplies the same points to
// both.
struct FullPane {
    FullPane() {
        pane->zPlaneList = NewObjList(heap, 0);
        pane->bounds = {0, 0, 1000, 1000};
        HeapExtension(heap)->root = pane;
        for (int i = 0; i < 1000; i++) {
            // Makes 40 rows of 25 controls that fill the pane, with gaps of 5 between them:
            // control 30 gets top 25 and left 200.
            const auto top = int16_t(i / 25 * 25), left = int16_t(i % 25 * 40);
            places.push_back({top, left, int16_t(top + 20), int16_t(left + 35)});
            auto* const control = static_cast<DDO*>(NewObject(heap, 0, kDDOClass));
            control->owner = pane;
            control->bounds = places.back();
            control->partsList = NewObjList(heap, 0);
            auto* const face = static_cast<Cosmetic*>(NewObject(heap, 0, kCosmeticClass));
            face->owner = control;
            face->bounds = places.back();
            ObjListInsert(&control->partsList, face, ObjList::kAtEnd);
            ObjListInsert(&pane->zPlaneList, control, ObjList::kAtEnd);
        }
    }
    ~FullPane() { DisposeHeapWithData(heap); }
    ObjectHeap* const heap = NewObjHeap(kPanelHeap, kExtensionClass, 0);
    // Needs the heap, so it has to be declared after it. Both exist before the constructor's body
    // runs.
    Pane* const pane = static_cast<Pane*>(NewObject(heap, 0, kPaneClass));
    std::vector<Rect> places;
};
Point Next(int i) {
    // Neither 37 nor 59 shares a factor with 1000, so in a thousand moves each coordinate takes
    // each value from 0 to 999 once.
    return {int16_t(i * 37 % 1000), int16_t(i * 59 % 1000)};
}

}  // namespace

BENCH(MouseMoves, "a thousand moves over a thousand controls") {
    const auto panel = std::make_shared<FullPane>();
    bench.Ours([=] {
        for (int i = 0; i < 1000; i++) {
            NewDoEventContext context;
            ActionRecord record;
            Keep(panel->pane->Mouse({kOtherTool, Next(i), 0}, context.First(), record));
        }
    });
    // Ours tells every control about the move: a control that the mouse isn't over must no longer take the wheel.
    bench.Against("a loop over their rectangles", [=] {
        for (int i = 0; i < 1000; i++) {
            const PackedPoint p = PackPoint(Next(i));
            // Ends as the index of the control that was hit, or as 1000 for a point in a gap.
            int32_t found = 0;
            for (const Rect& place : panel->places) {
                if (DPtInRect(p, &place)) break;
                found++;
            }
            Keep(found);
        }
    });
}
