/*
 * Measures how fast new values appear on an open panel of a thousand numbers. One control gets 200
 * values in turn, and each is drawn before the next is written. Ours takes the way through
 * oDisplayVal and a window update, while the comparison paints the control directly. Both write to
 * the same data of the control, so the panel is closed only after both.
 */
#include <gtest/gtest.h>

#include "../../tests/panel/PanelOfVI.h"
#include "Bench.h"
#include "PanelApp.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/ObjectDrawing.h"
#include "panel/PanelOpening.h"
#include "tdcore/SharedTDs.h"
#include "vi/VIKinds.h"
#include "windows/Windows.h"

constexpr int32_t kControls = 1000, kValues = 200;

BENCH(Redraw, "a new value on a panel of a thousand numbers") {
    const PanelApp app;
    if (!app) return;
    StandardVI vi{LinkIdentity()};
    SetPanelTypes(vi, std::vector<TDImpPtr>(kControls, GetInt32TDR()));
    ObjectHeap* const heap = LoadPanelOf(vi, kControls);
    HeapExtension(heap)->pBounds = {0, 0, 700, 200};
    // The events of the opening are handled before the measurement, so that the first drawing of
    // the whole panel doesn't count.
    OpenFrontPanel(&vi, true);
    while (WEventAvail()) WMainLoop(false);
    const WindHandle window = HeapGetWindow(heap);
    BasicObject* const control = HeapUIDToObj(heap, 11);
    void* const value = control->owner->DataPtr(control, 0);
    bench.Ours([=] {
        for (int32_t i = 0; i < kValues; i++) {
            *static_cast<int32_t*>(value) = i;
            oDisplayVal(control->owner, nullptr, value, 0);  // like the values of programs
            // Updates the window for each value, so that 200 values aren't gathered into one
            // drawing of the last.
            WUpdate(window);
        }
    });
    // Ours first converts the value to text, and sets up the port twice: for the panel and for the control.
    bench.Against("drawing that number", [=] {
        for (int32_t i = 0; i < kValues; i++) {
            *static_cast<int32_t*>(value) = i;
            const ObjCoordSystemScope port(control);
            Rect r;
            control->GetRect(&r, 0);
            // Clears the place first, since otherwise the digits of the previous value would stay
            // visible under the new ones, such as 9 under 10.
            control->PaintBackground(r, 0x1000000, false);
            control->Draw(value, 4);
        }
    });
    ClosePanel(heap);
}
