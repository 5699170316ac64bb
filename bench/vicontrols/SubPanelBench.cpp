/*
 * Measures how long a panel of a thousand numbers takes to show new values in a subpanel, against
 * an equal panel in its own window. Each Numbers holds a VI and its loaded panel, and Show writes
 * into the data of one control and redraws it. The services and the type manager start before the
 * first VI is made; the inner block ends the VIs before the type manager is disposed of.
 */
#include <gtest/gtest.h>

#include "../../tests/TestApp.h"
#include "../../tests/actions/PanelClick.h"
#include "../../tests/panel/PanelOfVI.h"
#include "Bench.h"
#include "heapobjs/Cosmetic.h"
#include "heapobjs/ObjectDrawing.h"
#include "mgcore/ServiceRegistry.h"
#include "panel/PanelOpening.h"
#include "tdcore/SharedTDs.h"
#include "vi/VIDisposal.h"
#include "vi/VIKinds.h"
#include "vicontrols/SubPanel.h"
#include "windows/MainLoop.h"
#include "windows/WindowManager.h"

namespace {

constexpr int32_t kControls = 1000, kValues = 200;

struct Numbers {  // a panel with many numbers
    Numbers() {
        SetPanelTypes(vi, std::vector<TDImpPtr>(kControls, GetInt32TDR()));
        heap = LoadPanelOf(vi, kControls);
        HeapExtension(heap)->pBounds = {0, 0, 700, 200};
        SetPurgeability(vi, false);
    }
    void Show() const {
        BasicObject* const control = HeapUIDToObj(heap, 11);
        void* const value = control->owner->DataPtr(control, 0);
        for (int32_t i = 0; i < kValues; i++) {
            *static_cast<int32_t*>(value) = i;
            oDisplayVal(control->owner, nullptr, value, 0);
            // Updating inside the loop gives the window each of the 200 values, not just the last.
            WUpdate(HeapGetWindow(heap));
        }
    }
    StandardVI vi{LinkIdentity()};
    ObjectHeap* heap;
};

}  // namespace

BENCH(SubPanel, "new values on a panel of a thousand numbers that is in a subpanel") {
    const TestApp app;
    GetMainLoopService()->Acquire();
    GetWindowManagerService()->Acquire();
    NewTypeManager();
    if (!WStartUserInterface()) return;
    {
        StandardVI outer{LinkIdentity()};
        SuperCluster* const panel = MakeFullPanel(outer, {0, 0, 720, 220});
        // 710 by 210, which leaves room for the 700 by 200 of the inner panel.
        const Rect place = {5, 5, 715, 215};
        auto* const group = AddToPane<Grouper>(panel->GetPane(), kGrouperClass, place);
        auto* const subPanel = AddPart<StdSubPanel>(group, kSubPanelClass, 0, place);
        AddPart<Cosmetic>(subPanel, kCosmeticClass, kContentPart, place);
        const Numbers inside, alone;
        OpenFrontPanel(&outer, true);
        OpenFrontPanel(const_cast<StandardVI*>(&alone.vi), true);
        subPanel->Insert(const_cast<StandardVI&>(inside.vi));
        while (WEventAvail()) WMainLoop(false);
        // The events that opening the panels caused have been handled by now, so they don't count
        // in the times.
        bench.Ours([&] { inside.Show(); });
        bench.Against("in its own window", [&] { alone.Show(); });
        // inside is declared after outer and so destroyed before it; it has to leave the subpanel
        // first.
        subPanel->Remove();
    }
    DisposeTypeManager();
    GetWindowManagerService()->Release();
    GetMainLoopService()->Release();
}
