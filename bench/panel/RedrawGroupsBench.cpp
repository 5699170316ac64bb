/*
 * Measures the drawing of a panel whose thousand controls lie in ten groups, once as a whole and
 * once clipped to a single control. FullVI builds the objects in memory, and each benchmark opens
 * the panel and gives up if that fails. All drawing goes through FullVI::Time, which sets up the
 * port and waits for the X server. The comparisons replay a recorded picture, or draw the one
 * control without its surroundings.
 */
#include "panel/PanelOpening.h"

#include <memory>

#include "../../tests/TestApp.h"
#include "Bench.h"
#include "QXManager/Images.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/Cosmetic.h"
#include "heapobjs/DDO.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/PanelImages.h"
#include "mgcore/ServiceRegistry.h"
#include "panes/Pane.h"
#include "vi/VIKinds.h"
#include "windows/Display.h"
#include "windows/MainLoop.h"
#include "windows/WindowManager.h"
#include "windows/Windows.h"
#include "windows/X11.h"

namespace {

constexpr int32_t kSquareButton = 51;

// Owns the services, the VI and a panel made by hand: a pane holds ten groups, each group a
// hundred controls, and each control one image. The bounds at all levels are in the coordinates of
// the panel, not relative to the owner.
struct FullVI {
    FullVI() {
        GetMainLoopService()->Acquire();
        GetWindowManagerService()->Acquire();
        ObjectHeap* const heap = NewObjHeap(kPanelHeap, kExtensionClass, 0);
        vi.SetFPHeap(heap);
        auto* const pane = static_cast<Pane*>(NewObject(heap, 0, kPaneClass));
        pane->zPlaneList = NewObjList(heap, 0);
        pane->bounds = HeapExtension(heap)->pBounds = {0, 0, 600, 1000};
        HeapExtension(heap)->root = pane;
        Grouper* group = nullptr;
        for (int i = 0; i < 1000; i++) {
            // Forty controls to a row, in steps of 24 down and 25 across. Control 500 is in row 12
            // and column 20, so top is 288 and left is 500. The last, 999, ends at 596 and 997,
            // just within the pane of 600 by 1000.
            const auto top = int16_t(i / 40 * 24), left = int16_t(i % 40 * 25);
            if (i % 100 == 0) {
                group = static_cast<Grouper*>(NewObject(heap, 0, kGrouperClass));
                group->owner = pane;
                // A hundred controls take two and a half rows, which touch three: 2 * 24 + 20 =
                // 68. Group 1 starts with control 100 in row 2, so it reaches from 48 to 116 and
                // overlaps group 0, which ends at 68.
                group->bounds = {top, 0, int16_t(top + 68), 1000};
                group->partsList = NewObjList(heap, 0);
                ObjListInsert(&pane->zPlaneList, group, ObjList::kAtEnd);
            }
            auto* const control = static_cast<DDO*>(NewObject(heap, 0, kDDOClass));
            control->owner = group;
            control->bounds = {top, left, int16_t(top + 20), int16_t(left + 22)};
            control->partsList = NewObjList(heap, 0);
            auto* const face = static_cast<Cosmetic*>(NewObject(heap, 0, kCosmeticClass));
            face->owner = control;
            face->bounds = control->bounds;
            face->image = GetPanelImage(kSquareButton);
            ObjListInsert(&control->partsList, face, ObjList::kAtEnd);
            ObjListInsert(&group->partsList, control, ObjList::kAtEnd);
            if (i == 500) oneOfThem = control;
        }
    }
    ~FullVI() {
        // The members are destroyed after this body, so the heap is taken from the VI while both
        // services are still held. They are then released in the reverse order of their
        // acquisition.
        vi.SetFPHeap(nullptr);
        GetWindowManagerService()->Release();
        GetMainLoopService()->Release();
    }
    template <class Function>
    void Time(const Function& draw) {  // measures until the server has drawn everything; the window's port is set up
        const ObjCoordSystemScope port(HeapExtension(vi.GetFPHeap())->root);
        draw();
        XSync(gDisplay, 0);
    }
    // Declared before vi, so it is constructed first and destroyed last.
    const TestApp app;
    StandardVI vi{LinkIdentity()};
    DDO* oneOfThem = nullptr;
};

}  // namespace

BENCH(RedrawGroups, "a thousand controls in ten groups are drawn") {
    // Shared, because the functions below capture it by value and each copy must keep the VI
    // alive.
    const auto open = std::make_shared<FullVI>();
    if (!OpenFrontPanel(&open->vi, true)) return;
    BasicObject* const root = HeapExtension(open->vi.GetFPHeap())->root;
    constexpr Rect kAll = {0, 0, 600, 1000};
    int32_t picture = 0;
    // Draws the panel once into a picture instead of the window. Replaying it later repeats the
    // drawing without going through the objects.
    open->Time([&] {
        IPortSave save;
        ICreatePict(nullptr, &kAll, 0, nullptr, 0, &picture);
        IOpen(picture, &save);
        root->Draw(nullptr, kDrawAll);
        IClose(picture, &save);
    });
    bench.Ours([=] { open->Time([=] { root->Draw(nullptr, kDrawAll); }); });
    bench.Against("the same calls, recorded", [=] { open->Time([=] { IDrawPicture(picture, nullptr, &kAll); }); });
    // The picture must last until the comparison has replayed it for the last time.
    IRelease(picture);
}

BENCH(RedrawInGroup, "one of a thousand controls in ten groups is drawn") {
    const auto open = std::make_shared<FullVI>();
    if (!OpenFrontPanel(&open->vi, true)) return;
    BasicObject* const root = HeapExtension(open->vi.GetFPHeap())->root;
    const auto clipped = [=](BasicObject* object) {
        open->Time([=] {
            WClipSave clip;
            // Only the rectangle of control 500 may change, whichever object is told to draw. The
            // root thus has to find what meets the clip, while the control itself has nothing to
            // search. The old clip is restored before the port is given back.
            WLimitClipRect(&open->oneOfThem->bounds, &clip);
            object->Draw(nullptr, kDrawAll);
            WRestoreClip(&clip);
        });
    };
    bench.Ours([=] { clipped(root); });
    // Ours also draws objects within 12 pixels, which the frame of the keyboard focus could touch.
    bench.Against("its own drawing", [=] { clipped(open->oneOfThem); });
}
