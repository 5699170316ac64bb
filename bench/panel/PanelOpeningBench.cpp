// Needs a display: xvfb-run -a build/release/bench/qxrt_bench OpenPanel
#include "panel/PanelOpening.h"

#include <memory>

#include "../../tests/TestApp.h"
#include "Bench.h"
#include "heapobjs/Cosmetic.h"
#include "heapobjs/DDO.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/Pane.h"
#include "mgcore/ServiceRegistry.h"
#include "vi/VIKinds.h"
#include "windows/MainLoop.h"
#include "windows/WindowManager.h"
#include "windows/Windows.h"

namespace {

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
        for (int i = 0; i < 1000; i++) {
            const auto top = int16_t(i / 40 * 24), left = int16_t(i % 40 * 25);
            auto* const control = static_cast<DDO*>(NewObject(heap, 0, kDDOClass));
            control->owner = pane;
            control->bounds = {top, left, int16_t(top + 20), int16_t(left + 22)};
            control->partsList = NewObjList(heap, 0);
            auto* const face = static_cast<Cosmetic*>(NewObject(heap, 0, kCosmeticClass));
            face->owner = control;
            face->bounds = control->bounds;
            ObjListInsert(&control->partsList, face, ObjList::kAtEnd);
            ObjListInsert(&pane->zPlaneList, control, ObjList::kAtEnd);
        }
    }
    ~FullVI() {
        vi.SetFPHeap(nullptr);
        GetWindowManagerService()->Release();
        GetMainLoopService()->Release();
    }
    void Draw() {
        const WindHandle window = HeapGetWindow(vi.GetFPHeap());
        WInvalRect(window, nullptr);
        WUpdate(window);
    }
    const TestApp app;
    StandardVI vi{LinkIdentity()};
};

}  // namespace

BENCH(OpenPanel, "opens a loaded panel of a thousand controls, and closes it") {
    const auto opened = std::make_shared<FullVI>(), open = std::make_shared<FullVI>();
    if (!OpenFrontPanel(&open->vi, true)) return;
    bench.Ours([=] {
        OpenFrontPanel(&opened->vi, true);
        opened->Draw();
        ClosePanel(opened->vi.GetFPHeap());
    });
    bench.Against("drawing it in an open window", [=] { open->Draw(); });
}
