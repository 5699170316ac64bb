/*
 * Measures two jobs on a panel of a thousand numbers: opening, drawing and closing its window, and
 * handling mouse moves over it. FullVI loads the panel, and a PanelApp must exist before it; when
 * that tests false, the benchmark returns without measuring. The first comparisons leave out parts
 * of the opening, so that the difference shows what those parts cost.
 */
#include "panel/PanelOpening.h"

#include <gtest/gtest.h>

#include "../../tests/panel/PanelOfVI.h"
#include "Bench.h"
#include "PanelApp.h"
#include "actions/MouseDispatch.h"
#include "mgcore/ServiceRegistry.h"
#include "panel/PanelWindow.h"
#include "tdcore/SharedTDs.h"
#include "vi/VIKinds.h"
#include "windows/EventQueue.h"
#include "windows/MainLoop.h"
#include "windows/WindowManager.h"
#include "windows/Windows.h"

namespace {

constexpr int32_t kControls = 1000;

struct FullVI {
    FullVI() {
        uint32_t index = 0;
        gTypeManager->NewInstrTypeRec(vi.Settings());
        for (int i = 0; i < kControls; i++) gTypeManager->AddType(vi.Settings(), GetInt32TDR(), &index);
        ObjectHeap* const heap = NewObjHeap(kPanelHeap, kExtensionClass, 0);
        vi.SetFPHeap(heap);
        const std::string bytes = StreamOfPanel(kControls);
        LoadHeap(heap, kBinary2, bytes.data(), bytes.size(), 0x22308000, nullptr);
        // The order is top, left, bottom, right: 700 high and 200 wide.
        HeapExtension(heap)->pBounds = {0, 0, 700, 200};
    }
    void Draw() {
        WInvalRect(HeapGetWindow(vi.GetFPHeap()), nullptr);
        // The loop turns at least once even if no event waits, and then until none is left, so
        // that drawing which causes further events is finished too.
        do WMainLoop(false);
        while (WEventAvail());
    }
    StandardVI vi{LinkIdentity()};
};

}  // namespace

BENCH(OpenPanel, "opens a loaded panel of a thousand numbers, and closes it") {
    const PanelApp desktop;
    if (!desktop) return;
    // One VI is opened and closed again in each round, which works because its heap stays loaded
    // between rounds. The other stays open for the comparisons.
    FullVI opened, open;
    OpenFrontPanel(&open.vi, true);
    bench.Ours([&] {
        OpenFrontPanel(&opened.vi, true);
        opened.Draw();
        ClosePanel(opened.vi.GetFPHeap());
    });
    bench.Against("drawing it in an open window", [&] { open.Draw(); });
    // Ours waits for X several times: for the owner of the keyboard and of the clipboard, for the place of the window,
    // and for its largest size.
    bench.Against("that, and an empty window", [&] {
        // As large as the panel: 800 - 100 = 700 high and 500 - 300 = 200 wide.
        const Rect place = {100, 300, 800, 500};
        const WindHandle window = WCreateEx(kCloseBoxStyle, nullptr, nullptr, &place, 0, 1, 0, 0);
        open.Draw();
        WDestroy(window);
    });
}

BENCH(WindowMouseMoves, "a thousand moves of the mouse over a panel of a thousand numbers") {
    const PanelApp desktop;
    if (!desktop) return;
    FullVI open;
    OpenFrontPanel(&open.vi, true);
    open.Draw();
    ObjectHeap* const heap = open.vi.GetFPHeap();
    WEvent move = {};
    move.what = weMouseMove;
    move.window = move.input.target = HeapGetWindow(heap);
    const auto moveAll = [&](const auto& give) {
        for (int i = 0; i < 1000; i++) {
            // Each call gets a fresh copy, since the handlers take a pointer through which they
            // could change the event.
            WEvent event = move;
            // Spreads the moves over the panel, vertical coordinate first: move 100 is at 3700 %
            // 700 = 200 and 5900 % 200 = 100. As 37 has no factor in common with 700, a row comes
            // again only after 700 moves.
            event.input.where = {int16_t(i * 37 % 700), int16_t(i * 59 % 200)};
            give(&event);
        }
    };
    bench.Ours([&] {
        moveAll([&](WEvent* event) { PanelWindowProc(event, reinterpret_cast<uint64_t>(heap), *event->window); });
    });
    bench.Against("DoMouse for each", [&] { moveAll([&](WEvent* event) { DoMouse(event, heap, false); }); });
}
