/*
 * Names a chart by its control and its place among that control's charts, and uses this pair to
 * clear charts, to add points that were sent, and to reset what is recorded as shown to viewers.
 * ChartsOfControl is the base of it all: it walks the panel anew at each call, so a place holds
 * only as long as the panel stays as it is. For a reset, the count of shown points in each
 * viewer's record is set to 0; nothing is sent from here.
 */
#include "protocols/PanelCharts.h"

#include <algorithm>
#include <vector>

#include "data/Above.h"
#include "data/PanelBytes.h"
#include "execsys/DataSpace.h"
#include "graphs/Above.h"
#include "graphs/ChartHistories.h"
#include "graphs/Graph.h"
#include "graphs/GraphClearing.h"
#include "heapobjs/Cluster.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjectHeap.h"
#include "heapobjs/ObjectQueries.h"
#include "mgcore/DebugStream.h"
#include "protocols/FPObserver.h"
#include "protocols/ServedVIs.h"
#include "undo/Transactions.h"
#include "vi/VISet.h"
#include "windows/PostWork.h"

// The charts of a control in the order in which they lie on the panel: viewers have no code that numbers them.
static std::vector<StdGraph*> ChartsOfControl(const VirtualInstrument& vi, int32_t control) {
    std::vector<StdGraph*> charts;
    if (!vi.GetFPHeap()) return charts;
    // The order of this walk is the numbering. A filter or an order that differed between the two
    // machines would give the points to the wrong charts.
    BroadcastCall(vi.GetFPHeap(), [&](BasicObject* object) {
        auto* const graph = ObjIsKindOf(object, kGraphClass) ? static_cast<StdGraph*>(object) : nullptr;
        const BasicObject* const controller = graph && graph->IsChart() ? GetOwningFPDCO(graph) : nullptr;
        if (controller && static_cast<const FPDCO*>(controller)->GetDCOIndex() == control) charts.push_back(graph);
    });
    return charts;
}
StdGraph* FindChartOfControl(const VirtualInstrument& vi, int32_t control, uint32_t chart) {
    const std::vector<StdGraph*> charts = ChartsOfControl(vi, control);
    return chart < charts.size() ? charts[chart] : nullptr;
}
void TakeOverChartPoints(const VirtualInstrument& vi, int32_t control) {
    // Each object is made and dropped at once, just for what its constructor does. The loop ends
    // at the first place without a chart.
    for (uint32_t place = 0; const StdGraph* const chart = FindChartOfControl(vi, control, place); place++)
        ChartHistory{chart};
}
// The results count only when this returns true: control may already be set, and place may be the
// number of charts, when the chart isn't found.
bool FPGetChartOfDDO(const StdGraph* chart, int32_t* control, uint32_t* place) {
    const VirtualInstrument* const vi = HeapGetVI(chart->heap);
    const BasicObject* const controller = vi ? GetOwningFPDCO(chart) : nullptr;
    if (!controller) return false;
    *control = static_cast<const FPDCO*>(controller)->GetDCOIndex();
    const std::vector<StdGraph*> charts = ChartsOfControl(*vi, *control);
    const auto found = std::find(charts.begin(), charts.end(), chart);
    *place = uint32_t(found - charts.begin());
    return found != charts.end();
}

void FPClearChartHistoryOfDDO(const VirtualInstrument& vi, int32_t control, uint32_t chart) {
    StdGraph* const its = FindChartOfControl(vi, control, chart);
    if (!its) {
        DbgMsg(kDWarnInternal) << "Invalid ddo index received";
        return;
    }
    const ObjOperationScope operation(vi.GetFPHeap());
    // A VI that only shows one running elsewhere has its chart cleared by a different function
    // than one that runs here.
    ShowsAnother(vi) ? ClearChartHere(its) : ClearChart(its);
}
void FPClearRemoteChartHistory(const VirtualInstrument& vi, int32_t control, uint32_t chart) {
    for (const auto& [connection, viKey] : ViewersOf(vi)) {
        FPServerVIRecord* const record = FPFindServerVIRecord(*connection, viKey);
        // Without a record there is no map to search, so the iterator is an empty one of the same
        // type. The next line tests record first and never compares that one.
        const auto points = record ? record->shownPoints.find(control) : decltype(record->shownPoints.find(0)){};
        if (record && points != record->shownPoints.end() && chart < points->second.size()) points->second[chart] = 0;
    }
}

void SendWholeHistory(const StdGraph* chart) {
    const VirtualInstrument* const vi = HeapGetVI(chart->heap);
    int32_t control;
    uint32_t place;
    // The order of the tests matters: HasViewers is false for a null VI, and control and place
    // have values only after FPGetChartOfDDO has succeeded.
    if (HasViewers(vi) && FPGetChartOfDDO(chart, &control, &place)) FPClearRemoteChartHistory(*vi, control, place);
}

void ShowSentPoints(const VirtualInstrument& vi, int32_t control, uint32_t histories, const uint8_t* descriptors,
                    const uint8_t* points, size_t size) {
    if (!histories) return;
    const std::vector<StdGraph*> charts = ChartsOfControl(vi, control);
    constexpr size_t kDescriptorSize = 12;
    // The smaller number limits the loop: histories beyond the charts found here are ignored, and
    // charts beyond the histories get nothing.
    for (uint32_t i = 0; i < std::min<size_t>(histories, charts.size()); i++) {
        uint32_t bytes;
        // Each descriptor begins with the size of its points, highest byte first: 00 00 01 00
        // means 256 bytes. It is copied bytewise because it may not be aligned.
        std::copy_n(descriptors + i * kDescriptorSize, sizeof bytes, reinterpret_cast<uint8_t*>(&bytes));
        bytes = __builtin_bswap32(bytes);
        // A size beyond what is left ends the work. Charts before this one keep the points they
        // got.
        if (bytes > size) return;
        if (const MgErr err = AddSentPoints(charts[i], points, bytes))
            DbgMsg(kDWarnInternal) << "the points of chart " << i << " of control " << control
                                   << " can't be shown: " << err;
        // Also done after a failed chart, so that the next one starts at its own points.
        points += bytes;
        size -= bytes;
    }
}
void DropSentPoints(const VirtualInstrument& vi) {
    if (!vi.GetFPHeap()) return;
    BroadcastCall(vi.GetFPHeap(), [](BasicObject* object) {
        const auto* const graph = ObjIsKindOf(object, kGraphClass) ? static_cast<const StdGraph*>(object) : nullptr;
        if (graph && graph->IsChart()) DropChartRecord(graph);
    });
}

void TellViewersOfChartReset(const void* dataSpace, int32_t terminal, int32_t object) {
    if (!dataSpace || terminal < 0 || object < 0) return;
    // The VI is read from the data space now, not when the work runs, as the data space may have
    // gone by then. The VI may have gone as well, so it is checked before use.
    PostWork([vi = static_cast<const DSHeader*>(dataSpace)->vi, terminal, object] {
        if (IsValidVI(vi)) FPClearRemoteChartHistory(*vi, terminal, uint32_t(object));
    });
}
