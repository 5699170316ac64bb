// The cost of mouse events for which no program has registered.
#include <gtest/gtest.h>

#include "../../tests/actions/PanelClick.h"
#include "Bench.h"
#include "PanelApp.h"
#include "heapobjs/EventContexts.h"
#include "panel/PanelEvents.h"
#include "tdcore/SharedTDs.h"
#include "vi/VIKinds.h"

// Both bodies go through moveAll with the same hit test, so the difference between the two times
// is the cost of raising the events.
BENCH(MouseEventsUnheard, "a thousand moves over a running panel of a hundred controls") {
    const PanelApp app;
    if (!app) return;
    StandardVI vi{LinkIdentity()};
    SuperCluster* const panel = MakeFullPanel(vi, {0, 0, 500, 500});
    for (int i = 0; i < 100; i++) {
        // Ten rows of ten cells, each 50 by 50, fill the panel: control 37 has its top at 150 and
        // its left at 350. Controls are 30 high and 40 wide, so some moves land in the gaps.
        const auto top = int16_t(i / 10 * 50), left = int16_t(i % 10 * 50);
        AddControl<DDO>(panel, kDDOClass, GetInt32TDR(), {top, left, int16_t(top + 30), int16_t(left + 40)});
    }
    vi.Execution().SetVIRunning();
    const auto moveAll = [&](const auto& tell) {
        for (int i = 0; i < 1000; i++) {
            WEvent event = {};
            event.what = weMouseMove;
            event.input.where = {int16_t(i * 37 % 500), int16_t(i * 59 % 500)};
            // Made anew for each move and handed to the hit test first; only then does tell get
            // the path, which is thus that of this move.
            NewDoEventContext context;
            ActionRecord record;
            Keep(panel->Mouse({kOtherTool, event.input.where, 0}, context.First(), record));
            tell(context.First(), event);
        }
    };
    bench.Ours([&] {
        moveAll([&](DoitStep path, const WEvent& event) {
            Keep(RaisePanelMouseEvents(panel->heap, event));
            Keep(RaiseControlMouseEvents(panel->heap, path, event));
        });
    });
    bench.Against("the hit test alone", [&] { moveAll([](DoitStep, const WEvent&) {}); });
    vi.Execution().SetExecState(1);
}
