// Digital plots don't lie at their values: each has a row, and the y scale counts the rows.
#include <algorithm>
#include <cmath>

#include "graphs/DigitalPlotTypes.h"
#include "graphs/DigitalTexts.h"
#include "graphs/DigitalTraces.h"
#include "graphs/Graph.h"
#include "graphs/PlotTypesPriv.h"
#include "graphs/Scale.h"
#include "graphs/ScaleAttributes.h"
#include "qxrt/Numerics.h"

namespace {

constexpr int32_t kWholeSamples = 2;  // an alignment of plots, in which the last sample has a width, too

// The first candidate is taken at whatever distance; a later one must be strictly nearer. On a tie
// the earlier one stays, so a line wins over its bus, which the searches add last.
struct Nearest {
    int32_t plot = kNoPlot;
    double distance = 0;

    void Add(int32_t candidate, double itsDistance) {
        if (plot != kNoPlot && !(itsDistance < distance)) return;
        plot = candidate;
        distance = itsDistance;
    }
};

}  // namespace

bool DigitalBaseType::IsInPlotArea(int32_t plot, int32_t plotArea) const {
    ScaleAttrEntry* entry = nullptr;
    FindPlotAttrEntry(m_graph, kYScalePart, PlotScaleIndex(*this, kYScalePart, plot), &entry);
    return entry && entry->port == plotArea;
}

// The bus that stands for this data element in the graph's list of buses; kNoPlot without one.
int32_t DigitalBaseType::ItsBus() const {
    // Buses share the number space of plots: bus 0 is -2 and bus 3 is -5. GetPointValue turns them
    // back with the same formula.
    const int32_t bus = GraphListsBuses(m_graph) ? NthBus(m_graphData, m_elementNumber) : -1;
    return bus < 0 ? kNoPlot : -2 - bus;
}

int64_t DigitalBaseType::PositionOf(double x, PointStatus* status) const {
    const int64_t last = LastPosition();
    // Rounds to the nearest step: with x0 10 and dx 0.5, x 11.3 gives 2.6 + 0.5, cut to 3. A NaN
    // fails the comparisons below, so it ends at 0 without being cast. Without samples the result
    // is 0 as well, with kNothingInReach.
    const double position = std::trunc((x - m_x0) / m_dx + 0.5);
    *status = last < 0 ? kNothingInReach : position >= 0 && position <= last ? kPointFound : kPointPinned;
    return position > 0 ? static_cast<int64_t>(std::min(position, static_cast<double>(std::max(last, int64_t{0})))) : 0;
}

void DigitalBaseType::GetDataRange(PlotDataRange& range) {
    if (!m_plotCount) return;
    // The range may already hold other data that share the scale, so widen extends it once found
    // is set.
    const auto widen = [&](double low, double high, bool force) {
        range.minimum = range.found ? std::min(low, range.minimum) : low;
        range.maximum = range.found ? std::max(high, range.maximum) : high;
        range.found = range.noLooseFit = true;
        range.force = force;
    };
    if (range.scaleKind == kXScalePart) {
        if (m_sampleCount < 1 || GetPlotScale(kXScalePart, m_firstPlot) != range.scale) return;
        // Eight samples with x0 0 and dx 1 span 0 to 7. One plot with whole samples is enough to
        // add a step, which moves the end to 8.
        double end = m_x0 + static_cast<double>(LastPosition()) * m_dx;
        for (int32_t i = m_firstPlot + m_plotCount; i-- > m_firstPlot;) {
            const PlotData* const record = PlotPrivateData(*this, i);
            if (!record || DigitalLook(*record).alignment != kWholeSamples) continue;
            end += m_dx;
            break;
        }
        return widen(m_x0, end, false);
    }
    if (range.scaleKind != kYScalePart || !range.scale) return;
    const int32_t scaleNumber = range.scale->partOrder;
    int32_t count = 0;
    for (int32_t i = 0; i < m_plotCount; i++)
        count += PlotScaleIndex(*this, kYScalePart, m_firstPlot + i) == scaleNumber;
    if (!count) return;
    ScaleAttrEntry* entry = nullptr;
    FindPlotAttrEntry(m_graph, kYScalePart, scaleNumber, &entry);
    // Rows lie at whole numbers, so the edge is half a row further: 3 plots give a top of 3.5.
    // Without a list of buses the plots of the next object stack on top, and 2 more raise it to
    // 5.5.
    const double top = GraphListsBuses(m_graph) ? CountDigitalRows(scaleNumber) + 0.5
                       : range.found            ? count + range.maximum
                                                : count + 0.5;
    if (entry && entry->flags & ScaleAttrEntry::kLockedDigital) {  // a locked scale shows all rows
        range.maximum = top;
        if (range.found) return;
        range.minimum = 0.5;
        range.found = range.noLooseFit = range.force = true;
        return;
    }
    // An unlocked scale shows as many rows as fit, counted down from the top. If a digit is 12
    // pixels high, a row takes 21, so a scale of 210 pixels with 20 rows runs from 10.5 to 20.5.
    // The lower bound of 1 keeps the divisor from being 0.
    const double rowHeight = std::max(std::trunc(1.75 * DigitSize().v), 1.0),
                 bottom = top - range.pixelLength / rowHeight;
    range.maximum = range.found ? std::max(top, range.maximum) : top;
    range.minimum = range.found ? std::max(bottom, range.minimum) : bottom;
    range.found = range.noLooseFit = range.force = true;
}

PointStatus DigitalBaseType::FindNearestPoint(const PixelSearch& search, int32_t* plot, int32_t* index,
                                              double* distance) {
    if (!m_plotCount) return kPointFound;
    PointStatus status = kPointFound;
    if (index) {
        const Scale* const scale = GetPlotScale(kXScalePart, m_firstPlot);
        const double x = scale ? search.XOn(*scale) : 0;
        *index = static_cast<int32_t>(std::min(PositionOf(x, &status), int64_t{INT32_MAX}));
    }
    // Without allPlots the search ends with the index, and *plot stays as the caller set it.
    if (!search.allPlots) return status;
    Nearest nearest;
    const auto add = [&](int32_t candidate, const Scale* scale) {
        // The distance is vertical and in pixels, so candidates on different scales can be
        // compared.
        const double row = RowOfDigitalPlot(candidate);
        if (!scale || !row) return;  // the plot is in a bus that the user has closed
        int32_t pixel;
        ScaleMapValuesToPixels32(scale->map, kNumDouble, &row, 0, 1, &pixel, 0);
        nearest.Add(candidate, std::fabs(double(pixel) - search.point.v));
    };
    for (int32_t i = m_firstPlot; i < m_firstPlot + m_plotCount; i++) {
        if (search.plotArea == -1 || IsInPlotArea(i, search.plotArea)) add(i, GetPlotScale(kYScalePart, i));
    }
    const int32_t bus = ItsBus();
    if (bus != kNoPlot && (search.plotArea == -1 || IsInPlotArea(m_firstPlot, search.plotArea)))
        add(bus, GetPlotScale(kYScalePart, m_firstPlot));
    if (nearest.plot == kNoPlot) return kNoPlotData;
    *plot = nearest.plot;
    if (distance) *distance = nearest.distance;
    return status;
}

PointStatus DigitalBaseType::FindPointAtValue(const ValueSearch& search, int32_t* plot, int32_t* index,
                                              double* distance) {
    PointStatus status = kPointFound;
    if (index) *index = static_cast<int32_t>(std::min(PositionOf(search.x, &status), int64_t{INT32_MAX}));
    // Here -1 means that no plot is looked for, unlike in FindNearestPoint, where it lifts the
    // limit to one plot area. Distances are in rows, not pixels.
    if (search.plotArea == -1) return status;
    Nearest nearest;
    const auto add = [&](int32_t candidate) {
        if (const int32_t row = RowOfDigitalPlot(candidate)) nearest.Add(candidate, std::fabs(row - search.y));
    };
    for (int32_t i = m_firstPlot; i < m_firstPlot + m_plotCount; i++) {
        if (IsInPlotArea(i, search.plotArea)) add(i);
    }
    if (const int32_t bus = ItsBus(); bus != kNoPlot) add(bus);
    if (nearest.plot == kNoPlot) return kNoPlotData;
    *plot = nearest.plot;
    if (distance) *distance = nearest.distance;
    return status;
}

PointStatus DigitalBaseType::GetPointValue(int32_t plot, int32_t index, double* x, double* y, double* z) {
    const GraphList<BusRecord> buses = m_graphData && GraphListsBuses(m_graph) ? m_graphData->buses : nullptr;
    const bool isBus = plot < 0;
    // Numbers below kNoPlot name buses; kNoPlot itself finds none and is answered with
    // kNoPlotGiven.
    const BusRecord* const bus = plot < kNoPlot ? ItemAt(buses, -2 - int64_t{plot}) : nullptr;
    if (isBus && !bus) return kNoPlotGiven;
    if (!isBus && !OwnsPlot(plot)) return kNotItsPlot;
    // The index is a position along x, so with time stamps it is a time, and SampleAt finds the
    // sample that holds then. The outputs are filled even when the status says that the position
    // was pinned or that nothing is in reach.
    const int64_t last = LastPosition(), position = std::clamp<int64_t>(index, 0, std::max(last, int64_t{0}));
    *x = static_cast<double>(position) * m_dx + m_x0;
    *y = RowOfDigitalPlot(plot);
    *z = 0;

    // The answer is the height of the plot's line, not the middle of its row.
    const int32_t sample = SampleAt(position);
    // The first member of a bus lends its scale for the row height. A bus without members has no
    // row height, and y stays at the middle of its row.
    const int32_t* const member = bus ? ItemAt(bus->plotIndexes, 0) : nullptr;
    const Scale* const scale = !isBus || member ? GetPlotScale(kYScalePart, isBus ? *member : plot) : nullptr;
    const double rowHeight = scale ? DigitalRowHeight(scale->map) : 0;
    if (sample >= 0 && rowHeight > 0) {
        DigitalLevel level;
        if (isBus) {
            const std::vector<uint8_t> states = GetBusStates(*bus, *this, sample);
            level = ClassifyDigitalLevel(states.data(), static_cast<int32_t>(states.size()));
        } else {
            level = ClassifyDigitalLevel(GetPlotSamples(plot - m_firstPlot), sample);
        }
        // With rows 20 pixels high, a low line in row 3 answers 3 - 0.5 + 0.2 = 2.7, and a high
        // one 3 + 0.5 - 0.15 = 3.35.
        if (IsLowLevel(level)) *y += -0.5 + 4 / rowHeight;
        if (IsHighLevel(level)) *y += 0.5 - 3 / rowHeight;
    }
    if (last < 0) return kNothingInReach;
    return position == index ? kPointFound : kPointPinned;
}
