#include "graphs/Charts.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <vector>

#include "data/ChartHistory.h"
#include "editor/osupport.h"
#include "execsys/CodeProcs.h"
#include "execsys/DSHeader.h"
#include "execsys/DataSpace.h"
#include "execsys/VIExecution.h"
#include "graphs/Graph.h"
#include "graphs/GraphDrawing.h"
#include "graphs/PlotKinds.h"
#include "graphs/PlotMapping.h"
#include "graphs/Scale.h"
#include "graphs/ScaleAttributes.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/OHExtension.h"
#include "qxrt/MemoryManager.h"
#include "tdcore/TDContainer.h"
#include "typedesc/DSTM.h"
#include "vi/VI.h"

namespace {

DSHeader* ProgramOf(const StdGraph* chart) {
    VirtualInstrument* const vi = HeapGetVI(chart->heap);
    DataSpace* const space = vi ? vi->Execution().DataBlock() : nullptr;
    return space ? space->Header() : nullptr;
}

int32_t CapacityOf(const ChartHistoryRing& ring) {
    if (!ring.buffer || DSGetHandleSize(ring.buffer) < int64_t{sizeof(int32_t)}) return 0;
    return std::max(*reinterpret_cast<const int32_t*>(*ring.buffer), 0);
}

// The entries that a chart still has, each with a number for each plot. Entry i stands at x = i.
class ChartHistory {
public:
    ChartHistory(const StripChartRec& record, int32_t kind, const TDImpPtr& element) : m_ring(record.shown) {
        const uint32_t plots = element.IsCluster() ? element.NumElts() : 1;
        for (uint32_t i = 0; i < plots; i++) {
            const TDImpPtr& type = element.IsCluster() ? GetEltTDR(element, i) : element;
            m_plots.push_back({PlotTypeCode(type), element.IsCluster() ? element.EltOffset(i) : 0});
        }
        m_stride = std::max(record.elementSize, 0);
        m_capacity = CapacityOf(m_ring);
        if (kind == kChartRows && m_capacity) {  // the length of the rows stands behind the capacity
            const int32_t rows = std::clamp(reinterpret_cast<const int32_t*>(*m_ring.buffer)[1], 0, 1 << 16);
            const PlotPlace first = m_plots[0];
            m_plots.clear();
            for (int32_t i = 0; i < rows; i++) m_plots.push_back({first.typeCode, uint32_t(i * m_stride)});
            m_stride *= rows;
        }
        const int64_t size = record.dataOffset + int64_t{m_capacity} * m_stride;
        const bool fits =
            m_stride > 0 && record.dataOffset >= 0 && m_capacity && size <= DSGetHandleSize(m_ring.buffer);
        const auto isOutside = [&](const PlotPlace& plot) {
            return int64_t{plot.offset} >= m_stride || !plot.typeCode;
        };
        if (!fits || std::any_of(m_plots.begin(), m_plots.end(), isOutside)) m_capacity = 0;
        m_slots = m_capacity ? *m_ring.buffer + record.dataOffset : nullptr;
    }
    int32_t PlotCount() const { return m_capacity ? int32_t(m_plots.size()) : 0; }
    int32_t End() const { return m_ring.total; }
    int32_t First() const { return std::max(m_ring.total - m_capacity, 0); }
    double At(int32_t plot, int64_t entry) const {  // no number where there is none
        if (entry < First() || entry >= End()) return std::numeric_limits<double>::quiet_NaN();
        const int64_t back = End() - entry;  // the ring's position is the slot that comes next
        const int64_t slot = ((m_ring.position - back) % m_capacity + m_capacity) % m_capacity;
        const PlotPlace& place = m_plots[size_t(plot)];
        return ValueRun{m_slots + slot * m_stride + place.offset, m_stride, place.typeCode}.Value(0);
    }

private:
    struct PlotPlace {
        int32_t typeCode;
        uint32_t offset;
    };
    const ChartHistoryRing& m_ring;
    std::vector<PlotPlace> m_plots;
    int32_t m_stride, m_capacity;
    const uint8_t* m_slots;
};

// What the program has added comes to what is shown, which is the UI thread's. Whether there was anything.
bool TakeAdded(StripChartRec* record, bool hasRows) {
    const ThMutexScope hold(record->mutex);
    ChartHistoryRing& added = record->added;
    const int32_t rowLength = !hasRows ? 1 : CapacityOf(added) ? reinterpret_cast<int32_t*>(*added.buffer)[1] : 0;
    const int32_t capacity = CapacityOf(added);
    const int32_t count = std::min(added.held, capacity), size = record->elementSize * rowLength;
    if (count < 1 || size < 1 || record->dataOffset + int64_t{capacity} * size > DSGetHandleSize(added.buffer))
        return false;
    ChartHistoryRing& shown = record->shown;
    const bool hasOtherRows = hasRows && CapacityOf(shown) && reinterpret_cast<int32_t*>(*shown.buffer)[1] != rowLength;
    if (!CapacityOf(shown) || hasOtherRows) {
        if (DSCopyHandle(&shown.buffer, added.buffer)) return false;
        shown.total = shown.held = shown.position = 0;
    }
    const int32_t lost = std::max(added.total - count, 0);  // they were too many for the ring
    if (lost <= INT32_MAX - count - shown.total) shown.total += lost;
    const int32_t first = ((added.position - count) % capacity + capacity) % capacity;
    const int32_t untilEnd = std::min(count, capacity - first);
    const uint8_t* const slots = *added.buffer + record->dataOffset;
    AppendChartHistory(size, record->dataOffset, slots + int64_t{first} * size, untilEnd, &shown, {});
    AppendChartHistory(size, record->dataOffset, slots, count - untilEnd, &shown, {});
    added.held = added.total = 0;
    return true;
}

// The values that the chart shows of one plot, from the left end of its x scale on.
std::vector<double> VisibleValues(const StdGraph& chart, const ChartHistory& history, int32_t plot, double lower,
                                  double upper) {
    const auto first = int64_t(std::ceil(lower)), span = int64_t(std::floor(upper)) - first;
    std::vector<double> values;
    for (int64_t i = 0; i <= span && i <= history.End() - first + span; i++) {
        const int64_t entry = first + i;
        const bool isOld = chart.graphType == kSweepChart && entry > history.End();  // of the sweep before
        values.push_back(history.At(plot, isOld ? entry - span : entry));
    }
    return values;
}

void FollowNewEntries(const StdGraph& chart, Scale* x, int32_t end) {
    const double lower = x->map.LowerEnd(), upper = x->map.UpperEnd(), span = std::max(upper - lower, 1.0);
    const double last = std::max(end - 1, 0);
    if (last >= lower && last <= upper) return;
    const double start = chart.graphType == kStripChart ? std::max(last - span, 0.0) : std::floor(last / span) * span;
    SetScaleRange(x, kExactRange, start, start + span);
}

}  // namespace

StripChartRec* FindChartRecord(const StdGraph* chart) {
    constexpr uint32_t kExtraControls = 15, kExtraItem = 17;
    DSHeader* const program = ProgramOf(chart);
    if (!program || !program->isInitialised) return nullptr;
    if (chart->histDSOffset)
        return reinterpret_cast<StripChartRec*>(reinterpret_cast<uint8_t*>(program) + chart->histDSOffset);
    const uint32_t* const info = GetDSCodeInfo(program);
    if (!info || !info[kExtraControls] || ObjClassId(chart->owner) != kFPDCOClass) return nullptr;
    const int32_t control = static_cast<const FPDCO*>(chart->owner)->GetDCOIndex();
    const uint32_t list = DSItemOffset(program, info[kExtraItem], info[kExtraControls] * uint64_t{4});
    if (!list) return nullptr;
    // For each control: its index, how many histories it has, and for each of them type, offset and a spare word.
    const auto* at = reinterpret_cast<const uint16_t*>(program->viInvariantDataSpacePtr + list);
    const auto* const end = at + program->typeMap->Get(info[kExtraItem]).type.DataSize() / sizeof *at;
    for (uint32_t i = 0; i < info[kExtraControls] && end - at >= 2; i++) {
        const uint16_t index = at[0], histories = at[1];
        at += 2;
        if (end - at < 6 * histories) return nullptr;
        if (index == control && histories) {
            uint32_t offset;
            std::copy_n(reinterpret_cast<const uint8_t*>(at + 2), sizeof offset, reinterpret_cast<uint8_t*>(&offset));
            return reinterpret_cast<StripChartRec*>(reinterpret_cast<uint8_t*>(program) + offset);
        }
        at += 6 * histories;
    }
    return nullptr;
}

bool MapChart(StdGraph* chart, bool mayFitScales) {
    StripChartRec* const record = FindChartRecord(chart);
    Scale* const x = FindScale(chart, kXScalePart);
    TDImpPtr element = ObjGetTDR(chart);
    const int32_t kind = ClassifyPlotData(chart->graphType, &element);
    const bool isNumbers = kind == kChartValue || kind == kChartValues || kind == kChartArray ||
                           kind == kChartClusters || kind == kChartRows;
    if (!record || !x || !isNumbers) return false;
    const bool isNew = TakeAdded(record, kind == kChartRows);
    const ChartHistory history(*record, kind, element);
    if (!history.PlotCount() || SetNumPlots(chart, history.PlotCount())) return false;
    if (isNew && !(chart->objFlags & kGraphNewXRange)) FollowNewEntries(*chart, x, history.End());
    record->shown.held = 0;

    std::vector<std::vector<double>> values;
    for (int32_t i = 0; i < history.PlotCount(); i++)
        values.push_back(VisibleValues(*chart, history, i, x->map.LowerEnd(), x->map.UpperEnd()));
    const auto runOf = [&](int32_t plot) {
        return ValueRun{reinterpret_cast<const uint8_t*>(values[size_t(plot)].data()), sizeof(double), kNumDouble};
    };
    Scale* y;
    for (int32_t number = 0; (y = FindScale(chart, kYScalePart, number)); number++) {
        double least = 0, most = 0;
        bool found = false;
        for (int32_t i = 0; i < history.PlotCount(); i++) {
            if (ItemAt(chart->graphData->plots, i)->yScale == number)
                FindMinMax(runOf(i), int64_t(values[size_t(i)].size()), &least, &most, &found,
                           y->map.mappingMode == kLogarithmicMapping);
        }
        if (found && mayFitScales && chart->objFlags & kGraphFitY && ScaleFitIsOn(chart, kYScalePart, number))
            SetScaleRange(y, kAutoscale | kMayHoldRange, least, most);
    }
    for (int32_t i = 0; i < history.PlotCount(); i++) {
        PlotData* const plot = ItemAt(chart->graphData->plots, i);
        const Scale* const scale = FindScale(chart, kYScalePart, plot->yScale);
        if (scale)
            MapWaveformPlot(x->map, scale->map, plot, runOf(i), int32_t(values[size_t(i)].size()),
                            std::ceil(x->map.LowerEnd()), 1);
    }
    return true;
}

void ClearChart(StdGraph* chart) {
    if (StripChartRec* const record = FindChartRecord(chart)) {
        const ThMutexScope hold(record->mutex);
        for (ChartHistoryRing* const ring : {&record->shown, &record->added})
            ring->total = ring->held = ring->position = 0;
    }
    if (Scale* const x = FindScale(chart, kXScalePart))
        SetScaleRange(x, kExactRange, 0, x->map.UpperEnd() - x->map.LowerEnd());
    oUpdate(chart, 0);
}
