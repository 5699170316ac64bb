// What the histories of charts need from panels.
#include "data/Above.h"
#include "graphs/Charts.h"
#include "graphs/Graph.h"
#include "heapobjs/OHExtension.h"
#include "windows/EventQueue.h"

namespace {

StdGraph* AsChart(BasicObject* object) {
    auto* const graph = ObjIsKindOf(object, kGraphClass) ? static_cast<StdGraph*>(object) : nullptr;
    return graph && graph->IsChart() ? graph : nullptr;
}

}  // namespace

// Called by a program's thread, with the history locked. The panel brings its own ring up to date when it takes new
// values, so only the chart must be drawn again.
void DrawResetChart(BasicObject* chart) {
    if (!AsChart(chart)) return;
    const UserProc draw = [](uint64_t heapAddress, uint64_t uid, uint64_t, uint64_t) {
        auto* const heap = reinterpret_cast<ObjectHeap*>(heapAddress);
        StdGraph* const graph = IsValidObjHeap(heap) ? AsChart(HeapUIDToObj(heap, uint32_t(uid))) : nullptr;
        if (!graph) return;
        ForgetChartPicture(graph);
        oUpdate(graph, 1);
    };
    PostUserProcEvent(draw, reinterpret_cast<uintptr_t>(chart->heap), chart->uid, 0, 0, true);
}
uint32_t ChartHistoryTypeIndex(BasicObject* object) {
    const StdGraph* const chart = AsChart(object);
    return chart && chart->histTDOffset > 0 ? uint32_t(chart->histTDOffset) : 0;
}
