#include "graphs/Charts.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <vector>

#include "QXManager/Pens.h"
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
#include "graphs/PlotValues.h"
#include "graphs/Scale.h"
#include "graphs/ScaleAttributes.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/OHExtension.h"
#include "qxrt/MemoryManager.h"
#include "tdcore/TDContainer.h"
#include "typedesc/DSTM.h"
#include "typedesc/InstrTypes.h"
#include "vi/VI.h"
#include "vi/VISettings.h"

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
bool TakeAdded(StripChartRec* record, bool hasRows, const TDImpPtr& waveform = nullptr) {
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
        const auto bytes = size_t(DSGetHandleSize(added.buffer)), header = std::min<size_t>(bytes, hasRows ? 8 : 4);
        if (DSSetHSzOrNewHClr(&shown.buffer, bytes)) return false;
        std::copy_n(*added.buffer, header, *shown.buffer);
        shown.total = shown.held = shown.position = 0;
    }
    const int32_t lost = std::max(added.total - count, 0);  // they were too many for the ring
    if (lost <= INT32_MAX - count - shown.total) shown.total += lost;
    const int32_t first = ((added.position - count) % capacity + capacity) % capacity;
    const int32_t untilEnd = std::min(count, capacity - first);
    const uint8_t* const slots = *added.buffer + record->dataOffset;
    const auto append = [&](const uint8_t* from, int32_t entries) {
        if (waveform)
            AppendWaveformChartHistory(size, record->dataOffset, from, entries, &shown, waveform, {});
        else
            AppendChartHistory(size, record->dataOffset, from, entries, &shown, {});
    };
    append(slots + int64_t{first} * size, untilEnd);
    append(slots, count - untilEnd);
    added.held = added.total = 0;
    return true;
}

// The values that the chart shows of one plot: those that it still has, not as many as its x scale has room for.
struct VisibleValues {
    VisibleValues(const StdGraph& chart, const ChartHistory& history, int32_t plot, const ScaleMap& x) {
        constexpr double kFarthest = 1e15;
        constexpr int64_t kLongestGap = 1 << 20;
        if (!(x.LowerEnd() >= -kFarthest && x.UpperEnd() <= kFarthest)) return;
        const auto lower = int64_t(std::ceil(x.LowerEnd())), upper = int64_t(std::floor(x.UpperEnd()));
        const int64_t span = upper - lower, end = history.End();
        first = std::max<int64_t>(lower, history.First());
        for (int64_t entry = first; entry <= std::min(upper, end); entry++) values.push_back(history.At(plot, entry));
        // Behind the line of a sweep chart are those of the sweep before, but for the one that stands at the left end.
        if (chart.graphType != kSweepChart || history.First() + span - end > kLongestGap || first > end) return;
        for (int64_t entry = end + 1; entry < upper; entry++) values.push_back(history.At(plot, entry - span));
    }
    int64_t first = 0;
    std::vector<double> values;
};

void FollowNewEntries(const StdGraph& chart, Scale* x, double last) {
    const double lower = x->map.LowerEnd(), upper = x->map.UpperEnd(), span = upper - lower;
    if (!(span > 0)) return;
    if (last >= lower && last <= upper) return;
    const double start = chart.graphType == kStripChart ? std::max(last - span, 0.0) : std::floor(last / span) * span;
    SetScaleRange(x, kExactRange, start, start + span);
}

void FitYScale(const StdGraph& chart, Scale* y, double least, double most) {
    if (chart.objFlags & kGraphFitY && ScaleFitIsOn(&chart, kYScalePart, y->partOrder))
        SetScaleRange(y, kAutoscale | kMayHoldRange, least, most);
}

// The points of all waveforms that the chart still has, by their time. Where time is missing between two, there is a
// gap.
struct TimedValues {
    std::vector<double> x, y;

    void Add(const PlotValue& waveform) {
        const double start = waveform.Element(0).Number(), step = waveform.Element(1).Number();
        const ArrayView samples = waveform.Element(2).Array();
        const ValueRun run = samples.Run();
        if (samples.Count() < 1 || !run.typeCode) return;
        const double missing = x.empty() ? 0 : start - x.back();
        const bool isSingle = samples.Count() == 1 || lastCount == 1;
        if (!x.empty() && !isSingle && (missing < 0 || missing >= 3 * lastStep)) {
            x.push_back(x.back());
            y.push_back(std::numeric_limits<double>::quiet_NaN());
        }
        for (int32_t i = 0; i < samples.Count(); i++) {
            x.push_back(start + i * step);
            y.push_back(run.Value(i));
        }
        lastStep = step;
        lastCount = samples.Count();
    }
    double lastStep = 0;
    int32_t lastCount = 0;
};

TDImpPtr TypeOfEntries(const StdGraph& chart) {
    VirtualInstrument* const vi = HeapGetVI(chart.heap);
    if (!vi || !chart.histTD) return ObjGetTDR(&chart);
    const TDImpPtr& record = GetTDRFromTypeIndex({&vi->Settings(), chart.heap->kind}, chart.histTD);
    const TDImpPtr element = GetEltTDRFromContainer(GetEltTDR(GetEltTDR(record, 0), 3));
    return element ? element : ObjGetTDR(&chart);
}

bool MapWaveformChart(StdGraph* chart, StripChartRec* record, Scale* x, bool mayFitScales) {
    const TDImpPtr type = TypeOfEntries(*chart);
    if (record->elementSize != int32_t(type.DataSize())) return false;
    const bool isNew = TakeAdded(record, false, type);
    const ChartHistoryRing& ring = record->shown;
    const int32_t capacity = CapacityOf(ring), count = std::min(ring.total, capacity);
    if (record->dataOffset + int64_t{capacity} * record->elementSize > DSGetHandleSize(ring.buffer)) return false;
    TimedValues points;
    for (int32_t i = count; i > 0; i--) {
        const int32_t slot = ((ring.position - i) % capacity + capacity) % capacity;
        points.Add({type, *ring.buffer + record->dataOffset + int64_t{slot} * record->elementSize});
    }
    if (SetNumPlots(chart, 1) || points.x.empty()) return false;
    if (isNew && !(chart->objFlags & kGraphNewXRange)) FollowNewEntries(*chart, x, points.x.back());
    record->shown.held = 0;
    PlotData* const plot = ItemAt(chart->graphData->plots, 0);
    Scale* const y = FindScale(chart, kYScalePart, plot->yScale);
    if (!y) return false;

    double least = std::numeric_limits<double>::infinity(), most = -least;
    for (size_t i = 0; i < points.x.size(); i++) {
        if (points.x[i] < x->map.LowerEnd() || points.x[i] > x->map.UpperEnd() || !std::isfinite(points.y[i])) continue;
        least = std::min(least, points.y[i]);
        most = std::max(most, points.y[i]);
    }
    if (mayFitScales && least <= most) FitYScale(*chart, y, least, most);
    const auto run = [](const std::vector<double>& values) {
        return ValueRun{reinterpret_cast<const uint8_t*>(values.data()), sizeof(double), kNumDouble};
    };
    return !MapXYPlot(x->map, y->map, plot, run(points.x), run(points.y), int32_t(points.x.size()));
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
    if (record && x && kind == kChartWaveform) return MapWaveformChart(chart, record, x, mayFitScales);
    if (!record || !x || !isNumbers) return false;
    const bool isNew = TakeAdded(record, kind == kChartRows);
    const ChartHistory history(*record, kind, element);
    if (!history.PlotCount() || SetNumPlots(chart, history.PlotCount())) return false;
    if (isNew && !(chart->objFlags & kGraphNewXRange)) FollowNewEntries(*chart, x, std::max(history.End() - 1, 0));
    record->shown.held = 0;

    std::vector<VisibleValues> visible;
    for (int32_t i = 0; i < history.PlotCount(); i++) visible.emplace_back(*chart, history, i, x->map);
    const auto runOf = [&](int32_t plot) {
        return ValueRun{reinterpret_cast<const uint8_t*>(visible[size_t(plot)].values.data()), sizeof(double),
                        kNumDouble};
    };
    Scale* y;
    for (int32_t number = 0; (y = FindScale(chart, kYScalePart, number)); number++) {
        double least = 0, most = 0;
        bool found = false;
        for (int32_t i = 0; i < history.PlotCount(); i++) {
            if (ItemAt(chart->graphData->plots, i)->yScale == number)
                FindMinMax(runOf(i), int64_t(visible[size_t(i)].values.size()), &least, &most, &found,
                           y->map.mappingMode == kLogarithmicMapping);
        }
        if (found && mayFitScales) FitYScale(*chart, y, least, most);
    }
    for (int32_t i = 0; i < history.PlotCount(); i++) {
        PlotData* const plot = ItemAt(chart->graphData->plots, i);
        const Scale* const scale = FindScale(chart, kYScalePart, plot->yScale);
        if (scale)
            MapWaveformPlot(x->map, scale->map, plot, runOf(i), int32_t(visible[size_t(i)].values.size()),
                            double(visible[size_t(i)].first), 1);
    }
    return true;
}

void DrawSweepLine(const StdGraph* chart) {
    const StripChartRec* const record = chart->graphType == kSweepChart ? FindChartRecord(chart) : nullptr;
    const Scale* const x = FindScale(chart, kXScalePart);
    if (!record || !x || !record->shown.total) return;
    const double end = record->shown.total;
    int32_t h;
    ScaleMapValuesToPixels32(x->map, kNumDouble, &end, 0, 1, &h, sizeof h);
    const PenScope pen;
    DSelectNormPen(0xFF0000, 0);
    for (int32_t i = 0; const Part* const area = FindPart(chart, kContentPart, i); i++) {
        const Rect& r = area->bounds;
        if (h <= r.left || h >= r.right - 1) continue;
        DMoveTo(h, r.top + 1);
        DLineTo(h, r.bottom - 2);
    }
}

QXDataPtr LastValueOfPlot(StdGraph* graph, int32_t plot) {
    QXDataPtr value = {ObjGetTDR(graph), graph->owner ? graph->owner->DataPtr(graph, 0) : nullptr};
    if (!value.data) return {};
    if (value.type.IsArray()) {
        if (value.type.NumDims() != 1 || value.ArrayElementCount() < 1) return {};
        value = value.Element(int32_t(value.ArrayElementCount()) - 1);
    }
    if (!value.type.IsCluster()) return plot == 0 ? value : QXDataPtr();
    return plot >= 0 && uint32_t(plot) < value.type.NumElts() ? value.Element(plot) : QXDataPtr();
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
