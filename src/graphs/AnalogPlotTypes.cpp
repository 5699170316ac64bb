// Turns the data of each kind of plot into series, draws these, finds their ranges and maps them to pixels. Searches
// are in AnalogPlotSearch.cpp.
#include "graphs/AnalogPlotTypes.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "QXManager/Fades.h"
#include "QXManager/Pens.h"
#include "graphs/Graph.h"
#include "graphs/PlotDrawing.h"
#include "graphs/PlotKinds.h"
#include "graphs/PlotLines.h"
#include "graphs/PlotTypesPriv.h"
#include "graphs/Scale.h"
#include "mgcore/DebugStream.h"
#include "qxrt/MemoryManager.h"
#include "windows/ClipScope.h"

namespace {

// The defaults of PlotSeries stay, so value i lies at x = i. The series points into the array and
// copies nothing, so it is good only as long as the array's data.
PlotSeries EvenSeries(const PlotArray& values) {
    PlotSeries series;
    series.y = values.Run();
    series.count = values.Count();
    return series;
}
PlotSeries SteppedSeries(const PlotValue& record, const PlotArray& values) {  // the record begins with x0 and dx
    PlotSeries series = EvenSeries(values);
    series.x0 = record.Element(0).Number();
    series.dx = record.Element(1).Number();
    return series;
}
// Takes one row or one column of an array with two dimensions as the values of a series.
PlotSeries RowSeries(PlotSeries series, const PlotArray& values, int32_t plot, bool isColumn) {
    // Distances are in bytes. For 3 rows of 4 values with 8 bytes each, rowSize is 32: row 2
    // begins at byte 64 and goes on in steps of 8, while column 2 begins at byte 16 and goes on in
    // steps of 32. The caller's x0 and dx pass through unchanged.
    const ptrdiff_t rowSize = static_cast<ptrdiff_t>(values.size) * values.sizes[1];
    series.count = isColumn ? values.sizes[0] : values.sizes[1];
    series.y.first = values.first + plot * (isColumn ? ptrdiff_t{values.size} : rowSize);
    if (isColumn) series.y.stride = rowSize;
    return series;
}
PlotSeries NoPoints() {
    PlotSeries series;
    series.isEven = false;
    return series;
}
// Makes a series from an array of clusters, of which two elements are x and y.
PlotSeries PointSeries(const PlotArray& points, uint32_t yElement) {
    PlotSeries series = NoPoints();
    series.count = points.Count();
    // Must come before At(0), since an empty array has no first cluster to take addresses from.
    if (!series.count) return series;
    const PlotValue first = points.At(0);
    const auto run = [&](uint32_t index) {
        const PlotValue element = first.Element(index);
        // The stride is the size of the whole cluster, so the run steps from an element to the
        // same element of the next cluster.
        return ValueRun{element.data, static_cast<ptrdiff_t>(points.size), PlotTypeCode(element.type)};
    };
    series.x = run(0);
    series.y = run(yElement);
    return series;
}
PlotSeries PairSeries(const PlotArray& x, const PlotArray& y) {
    PlotSeries series = EvenSeries(y);
    series.isEven = false;
    series.x = x.Run();
    // A point needs both numbers, so the shorter array decides: 5 values of x and 3 of y make 3
    // points.
    series.count = std::min(x.Count(), y.Count());
    return series;
}
// Makes a series whose x and y are the real and the imaginary parts of complex numbers.
PlotSeries ComplexSeries(const PlotArray& numbers) {
    constexpr int32_t kPartOf = 3;  // the distance from the type code of a complex number to that of its parts
    PlotSeries series = NoPoints();
    const int32_t code = numbers.type->BasicNumericCode();
    // A code of 3 or less would leave no valid code for the parts after the subtraction below.
    if (!numbers.type->IsComplex() || code <= kPartOf) {
        DbgMsg(kDWarnInternal) << "New_GraphTypeObject : kComplexXYPlot - Unhandled type";
        return series;
    }
    const auto stride = static_cast<ptrdiff_t>(numbers.size);
    series.count = numbers.Count();
    series.x = {numbers.first, stride, code - kPartOf};
    // The imaginary part fills the second half of the number: with 16 bytes for each number it
    // begins at byte 8, and both runs step by 16.
    series.y = {numbers.first + stride / 2, stride, code - kPartOf};
    return series;
}

}  // namespace

// Waveforms

static constexpr PlotManner kWaveformManner = {
    .nameText = kWaveformNameText, .nameFormat = "Wvfm %d", .widensForLog = true, .mayLackPoints = true};

// Settles the number of plots, over which the loops of the base class run. The data kind decides
// where the plots are: in one array, in a list with an element for each plot, or in the rows or
// columns of a table.
WaveformPlotType::WaveformPlotType(StdGraph* graph, const QXDataPtr& data, int32_t firstPlot, int32_t dataKind,
                                   int32_t element)
    : AnalogBaseType(kWaveformManner, graph, data, firstPlot, dataKind, element),
      m_isTransposed(graph->graphType == kTransposedWaveformGraph) {
    switch (dataKind) {
        case kValueArray:
        case kSteppedArray:
        case kWaveform:
            m_plotCount = 1;
            break;
        case kValueArrays:
        case kSteppedArrays:
        case kWaveforms:
            m_plotCount = Value().Array().Count();
            break;
        case kSteppedValueArrays:
            m_plotCount = Value().Element(2).Array().Count();
            break;
        case kValueRows:
            // The flag serves as the index: false takes sizes[0], the rows, and true takes
            // sizes[1], the columns. A table of 3 rows and 4 columns thus gives 3 plots, or 4 when
            // transposed.
            m_plotCount = Value().Array().sizes[m_isTransposed];
            break;
        case kSteppedRows:
            m_plotCount = Value().Element(2).Array().sizes[m_isTransposed];
            break;
    }
}

// Expects a plot from 0 to m_plotCount - 1 and doesn't check it. The series that it returns points
// into the graph's data.
PlotSeries WaveformPlotType::GetPlotData(int32_t plot) const {
    const PlotValue value = Value();
    // A function rather than a value, because only the lists have an array at the top. For the
    // other kinds the value may be a cluster, where this access would be wrong.
    const auto element = [&] { return value.Array().At(plot); };
    PlotSeries series;
    switch (m_dataKind) {
        case kValueArray:
            series = EvenSeries(value.Array());
            break;
        case kValueArrays:
            series = EvenSeries(element().Element(0).Array());
            break;
        case kValueRows:
            series = RowSeries(EvenSeries(value.Array()), value.Array(), plot, m_isTransposed);
            break;
        case kSteppedArray:
        case kWaveform:
            series = SteppedSeries(value, value.Element(2).Array());
            break;
        case kSteppedArrays:
        case kWaveforms:
            series = SteppedSeries(element(), element().Element(2).Array());
            break;
        case kSteppedValueArrays:
            // Here one x0 and dx at the top serve all plots, while the values of each plot are
            // wrapped in a cluster of their own.
            series = SteppedSeries(value, value.Element(2).Array().At(plot).Element(0).Array());
            break;
        case kSteppedRows: {
            const PlotArray values = value.Element(2).Array();
            series = RowSeries(SteppedSeries(value, values), values, plot, m_isTransposed);
            break;
        }
    }
    if (m_graph->objFlags & kGraphIgnoresX0) series.x0 = 0;
    // With a step of 0 all points would share one x. A step of 1 keeps them apart: x0 = 5 gives 5,
    // 6, 7 and so on.
    if (series.dx == 0) series.dx = 1;
    return series;
}

// The plot is counted within the whole graph here, unlike in GetPlotData, so m_firstPlot is
// subtracted before the list is read. Kinds other than waveforms have no attributes and give null.
const QxVariant* WaveformPlotType::GetPlotAttributes(int32_t plot) {
    if (!OwnsPlot(plot) || (m_dataKind != kWaveform && m_dataKind != kWaveforms)) return nullptr;
    const PlotValue waveform = m_dataKind == kWaveform ? Value() : Value().Array().At(plot - m_firstPlot);
    const PlotValue attributes = waveform.Element(4);
    const QxVariant* variant = nullptr;
    // The waveform stores a pointer to the variant. Its bytes are copied, so the place needn't be
    // aligned, and the variant itself stays where it is.
    if (attributes.type.IsVariant() && attributes.data) std::memcpy(&variant, attributes.data, sizeof variant);
    return variant;
}

// One plot with a point is enough. An object without plots has none.
bool AnalogBaseType::HasPoints() const {
    for (int32_t i = 0; i < m_plotCount; i++) {
        if (GetPlotData(i).count > 0) return true;
    }
    return false;
}

// Points

static constexpr PlotManner kXYManner = {.nameText = 0, .nameFormat = "XY %d", .takesLastPlot = true};

XYPlotType::XYPlotType(StdGraph* graph, const QXDataPtr& data, int32_t firstPlot, int32_t dataKind, int32_t element)
    : AnalogBaseType(kXYManner, graph, data, firstPlot, dataKind, element) {
    // Lists have a plot for each element, which may be none at all. The other kinds are one plot,
    // even when it has no points.
    const bool isList = dataKind == kXYPointArrays || dataKind == kXYArrayPairs || dataKind == kMultiComplexXYPlot;
    m_plotCount = isList ? Value().Array().Count() : 1;
}

PlotSeries XYPlotType::GetPlotData(int32_t plot) const {
    // An empty list has no last plot to fall back on: the correction below would give -1.
    if (!m_plotCount) return NoPoints();
    if (plot < 0 || plot >= m_plotCount) {
        DbgMsg(kDWarn) << "bad plot index";
        // Numbers below 0 also end at the last plot. GetPointValue relies on this, since kXYManner
        // lets it pass plots that this object doesn't own.
        plot = m_plotCount - 1;
    }
    const PlotValue value = Value();
    const auto element = [&] { return value.Array().At(plot); };
    switch (m_dataKind) {
        case kXYPoints:
            return PointSeries(value.Array(), 1);
        case kXYPointArrays:
            return PointSeries(element().Element(0).Array(), 1);
        case kXYArrays:
            return PairSeries(value.Element(0).Array(), value.Element(1).Array());
        case kXYArrayPairs:
            return PairSeries(element().Element(0).Array(), element().Element(1).Array());
        case kComplexXYPlot:
            return ComplexSeries(value.Array());
        // Serves kMultiComplexXYPlot, a list whose clusters each hold an array of complex numbers.
        default:
            return ComplexSeries(element().Element(0).Array());
    }
}

// Magnitudes and phases

static constexpr PlotManner kMagPhaseManner = {.nameText = 0, .nameFormat = "Cmplx %d", .onlyVertical = true};

MagPhasePlotType::MagPhasePlotType(StdGraph* graph, const QXDataPtr& data, int32_t firstPlot, int32_t dataKind,
                                   int32_t element)
    : AnalogBaseType(kMagPhaseManner, graph, data, firstPlot, dataKind, element) {
    const bool isList = dataKind == kMagPhases || dataKind == kMagPhasePointArrays;
    // Each element of a list gives two plots. The product is made with 64 bits and limited, so
    // that a huge list can't turn the count negative.
    m_plotCount = isList ? static_cast<int32_t>(std::min(int64_t{2} * Value().Array().Count(), int64_t{INT32_MAX})) : 2;
}

PlotSeries MagPhasePlotType::GetPlotData(int32_t plot) const {
    // Even plots are magnitudes and odd ones phases: plot 5 is the phase of element 2, and plot 4
    // its magnitude.
    const bool isPhase = plot % 2;
    const bool isList = m_dataKind == kMagPhases || m_dataKind == kMagPhasePointArrays;
    const PlotValue value = isList ? Value().Array().At(plot / 2) : Value();
    // In these clusters element 0 is x, 1 the magnitude and 2 the phase, so adding isPhase selects
    // the right one.
    if (m_dataKind == kMagPhasePoints) return PointSeries(value.Array(), 1 + isPhase);
    if (m_dataKind == kMagPhasePointArrays) return PointSeries(value.Element(0).Array(), 1 + isPhase);
    const PlotArray magnitudes = value.Element(2).Array();
    PlotSeries series = SteppedSeries(value, isPhase ? value.Element(3).Array() : magnitudes);
    // Phases without a magnitude are left out: 10 magnitudes and 12 phases give 10 phases. With
    // only 8 phases, 8 remain.
    series.count = std::min(series.count, magnitudes.Count());
    return series;
}

// Charts

static constexpr PlotManner kChartManner = {.nameText = 0, .nameFormat = "%d"};

ChartPlotType::ChartPlotType(StdGraph* graph, const QXDataPtr& data, int32_t firstPlot, int32_t dataKind,
                             int32_t element)
    : AnalogBaseType(kChartManner, graph, data, firstPlot, dataKind, element) {}

LStrHandle ChartPlotType::GetGTOTypeName(int32_t) {
    return nullptr;
}

// All kinds of analog plots

LStrHandle AnalogBaseType::GetGTOTypeName(int32_t) {
    return NewPlotText(m_manner.nameText, m_manner.nameFormat, m_elementNumber);
}

// Draws the pixels that MapToPixels has stored in the plot's record. The fill comes first, so that
// the line is drawn over it.
void AnalogBaseType::Render(int32_t plot) {
    PlotData* const record = PlotPrivateData(*this, plot);
    if (!record) return;
    const PrinterResolution resolution;
    DrawFillPlot(record, nullptr, nullptr, m_graph, plot);
    DrawPlot(record);
}

// Draws a line that goes up and down.
void AnalogBaseType::DrawLegendSample(int32_t plot, const Rect& r) {
    PlotData* const record = PlotPrivateData(*this, plot);
    if (!record) return;
    // Wide lines get wider zigzags: a width of 1 gives steps of 10 pixels, so a rectangle 40
    // pixels wide gets 40 / 10 + 2 = 6 points. The points past the right edge are clipped. At
    // least 2 are needed for a line.
    const int32_t step = std::max(2 * record->width + 8, 1), count = std::max((r.right - r.left) / step + 2, 2);
    PlotData sample{};
    if (SetPointCount(&sample, count)) return;

    Rect area = InsetRect(r, 2);
    {
        const ClipScope clipped(area);
        area.right -= 2;
        area.bottom -= 3;
        // Even points lie at bottom - 1 and odd ones at top + 1 of the reduced area, which leaves
        // a pixel free at both ends.
        const int32_t height = area.bottom - area.top - 2;
        for (int32_t i = 0; i < count; i++) {
            (*sample.mapped)->items[i] = {area.bottom - (i % 2) * height - 1, step * i + area.left};
        }
        const int16_t style = record->lineStyle;
        // The record belongs to the real plot, so this change for thin lines must be undone after
        // drawing, or the plot itself would take the sample's style.
        if (record->width <= 1 && style == 1) record->lineStyle = 2;
        DrawFillPlot(record, sample.mapped, &area, m_graph, plot);
        DrawPlot(record, sample.mapped);
        record->lineStyle = style;
    }
    if (record->flags & PlotData::kHidden) DGrayOutRect(&r, 0xE2E2E2);
    // The sample's points belong to this method alone. The paths that return earlier have not
    // allocated any.
    DSDisposeHandle(reinterpret_cast<UHandle>(sample.mapped));
}

void AnalogBaseType::SkipToVisibleX(int32_t plot, PlotSeries* series) {
    const Scale* const scale = GetPlotScale(kXScalePart, plot);
    // Without a scale the visible part isn't known, and the series stays whole.
    if (!scale || !series->count) return;
    const int32_t skipped =
        ClipSampledSeries(scale->map.minimum, scale->map.maximum, &series->x0, &series->count, series->dx);
    // The values must move along with x0, or value k would no longer belong to x0 + k * dx.
    // Skipping 100 values with a stride of 8 moves the start by 800 bytes.
    series->y.first += skipped * series->y.stride;
}

// Must run again after the data or the scales have changed, since drawing uses the stored pixels.
// Errors are combined, so one plot that fails doesn't keep the next ones from being mapped, and a
// result other than 0 says only that something failed.
MgErr AnalogBaseType::MapToPixels() {
    MgErr result = kErrNone;
    for (int32_t i = 0; i < m_plotCount; i++) {
        const int32_t plot = m_firstPlot + i;
        PlotData* const record = PlotPrivateData(*this, plot);
        const Scale *const x = GetPlotScale(kXScalePart, plot), *const y = GetPlotScale(kYScalePart, plot);
        if (!record) break;  // the plots after this one have no record either
        if (!x || !y) {
            // Takes away pixels from an earlier mapping, which would otherwise still be drawn.
            result |= SetPointCount(record, 0);
            continue;
        }
        PlotSeries series = GetPlotData(i);
        if (series.isEven) {
            // Only even distances allow the visible part to be calculated. Points may have their x
            // in any order, so they are mapped in full.
            SkipToVisibleX(plot, &series);
            result |= MapWaveformPlot(x->map, y->map, record, series.y, series.count, series.x0, series.dx);
        } else {
            result |= MapXYPlot(x->map, y->map, record, series.x, series.y, series.count);
        }
    }
    return result;
}

// The least x that a logarithmic scale can show: the first one above 0.
static double LeastForLog(double minimum, double maximum, double dx) {
    // Written with negations so that NaN, too, ends here and leaves the minimum as it is.
    if (!(dx > 0) || !(minimum <= 0)) return minimum;
    // From -2.5 with a step of 1 this gives -2.5 + 3 = 0.5. From -3 it gives 1, not 0, because 0
    // has no logarithm.
    double least = minimum + (std::floor(-minimum / dx) + 1) * dx;
    if (least <= 0) least += dx;  // a rounding error can leave it at 0
    // When no x of the series lies above 0 and within the maximum, the old minimum stays.
    return least > 0 && least <= maximum ? least : minimum;
}

// Widens the range by what it finds and leaves it alone otherwise, so one range can collect
// several objects. While range.found is false, minimum and maximum have no meaning yet.
void AnalogBaseType::GetDataRange(PlotDataRange& range) {
    if (range.scaleKind != kXScalePart && range.scaleKind != kYScalePart) return;
    for (int32_t i = 0; i < m_plotCount; i++) {
        const int32_t plot = m_firstPlot + i;
        const PlotData* const record = PlotPrivateData(*this, plot);
        if (!record) break;
        if (record->flags & PlotData::kHidden || GetPlotScale(range.scaleKind, plot) != range.scale) continue;
        PlotSeries series = GetPlotData(i);
        if (!series.count) continue;
        // The two ends are enough for the x of an even series, so its values needn't be read.
        if (range.scaleKind == kXScalePart && series.isEven) {
            const auto [least, most] =
                std::minmax({series.x0, series.XAt(series.count - 1)});  // the step may be below 0
            range.minimum = range.found ? std::min(least, range.minimum) : least;
            range.maximum = range.found ? std::max(most, range.maximum) : most;
            range.found = true;
            if (range.logarithmic && m_manner.widensForLog) {
                // Works on the range collected so far, with the step of this plot.
                range.minimum = LeastForLog(range.minimum, range.maximum, series.dx);
            }
            continue;
        }
        // The range of y counts only values within the visible part of x. For points, all values
        // count.
        if (series.isEven) SkipToVisibleX(plot, &series);
        FindMinMax(range.scaleKind == kXScalePart ? series.x : series.y, series.count, &range.minimum, &range.maximum,
                   &range.found, range.logarithmic);
    }
}

// Plots count within the whole graph. An index outside the series gives the nearest end: index 12
// of 10 points answers with point 9 and kPointPinned. An empty series leaves its x0 in x, and 0 in
// y and z.
PointStatus AnalogBaseType::GetPointValue(int32_t plot, int32_t index, double* x, double* y, double* z) {
    if (plot == kNoPlot) return kNoPlotGiven;
    if (!OwnsPlot(plot) && !m_manner.takesLastPlot) return kNotItsPlot;
    const PlotSeries series = GetPlotData(plot - m_firstPlot);
    *x = series.isEven ? series.x0 : 0;
    *y = *z = 0;
    if (!series.count) return kNothingInReach;
    const int32_t pinned = std::clamp(index, 0, series.count - 1);
    *x = series.XAt(pinned);
    *y = series.y.Value(pinned);
    return pinned == index ? kPointFound : kPointPinned;
}
