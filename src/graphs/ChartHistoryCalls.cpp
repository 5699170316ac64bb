// What the histories of charts ask of panels.
#include "data/Above.h"
#include "data/QXEditor.h"
#include "execsys/DSHeader.h"
#include "execsys/DataSpace.h"
#include "execsys/VIExecution.h"
#include "graphs/Charts.h"
#include "graphs/Graph.h"
#include "heapobjs/OHExtension.h"
#include "vi/VI.h"
#include "windows/EventQueue.h"

namespace {

StdGraph* AsChart(BasicObject* object) {
    auto* const graph = ObjIsKindOf(object, kGraphClass) ? static_cast<StdGraph*>(object) : nullptr;
    return graph && graph->IsChart() ? graph : nullptr;
}

class PanelCharts final : public QXEditor {
public:
    // A program's thread calls this with the history locked. The panel's own ring follows from the values that come; so
    // all that is left is to draw the chart again.
    void ClearChartHistory(VirtualInstrument*, BasicObject* chart) override {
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
    uint32_t ObjectTypeIndex(BasicObject* object) override {
        const StdGraph* const chart = AsChart(object);
        return chart && chart->histTDOffset > 0 ? uint32_t(chart->histTDOffset) : 0;
    }
    const DSTM* VITypeMap(VirtualInstrument* vi) override {
        DataSpace* const space = vi ? vi->Execution().DataBlock() : nullptr;
        const DSHeader* const program = space ? space->Header() : nullptr;
        return program ? program->typeMap : nullptr;
    }
};

}  // namespace

QXEditor* GetQXEditor() {
    static PanelCharts charts;
    return &charts;
}
