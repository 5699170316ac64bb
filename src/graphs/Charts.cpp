#include "graphs/Charts.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>
#include <optional>
#include <utility>

#include "QXManager/DrawProcs.h"
#include "QXManager/ImagePort.h"
#include "QXManager/Images.h"
#include "QXManager/Pens.h"
#include "QXManager/Port.h"
#include "graphs/ChartHistories.h"
#include "graphs/Graph.h"
#include "graphs/GraphActions.h"
#include "graphs/GraphAttributes.h"
#include "graphs/GraphDrawing.h"
#include "graphs/GraphScales.h"
#include "graphs/IntensityCharts.h"
#include "graphs/IntensityColors.h"
#include "graphs/PlotAreas.h"
#include "graphs/PlotDrawing.h"
#include "graphs/PlotLegend.h"
#include "graphs/PlotLines.h"
#include "graphs/PlotPoints.h"
#include "graphs/Scale.h"
#include "graphs/ScaleAttributes.h"
#include "graphs/ScaleIncrements.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/Cosmetic.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/Invalidation.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjectDrawing.h"
#include "mgcore/Settings.h"
#include "qxrt/MemoryManager.h"
#include "windows/ClipScope.h"
#include "windows/Scrolling.h"

// The pixmap of a strip chart is twice as wide as what shows, which begins at column `offset`. So scrolling draws only
// what comes in; at the pixmap's end what remains is copied back to its beginning.
struct ChartPicture {
    bool isValid = false;
    uint64_t look = 0;  // of all that it was drawn with, but the range of the x scale
    double minimum = 0, maximum = 0;
    double newest = 0;  // the x of the last sample in it
    int64_t end = 0;    // entries that were there
    uint32_t pixmap = 0;
    int32_t offset = 0;
    bool isInPart = false;  // the window had only a part of it drawn while there were new entries
};

namespace {

bool IsSweep(const StdGraph* chart) {
    return chart->graphType == kSweepChart || chart->graphType == kIntensitySweepChart;
}
bool IsStrip(const StdGraph* chart) {
    return chart->graphType == kStripChart || chart->graphType == kIntensityStripChart;
}
bool ScrollsInWindow() {
    return GetSetting("scrollChartsDirectly");
}

class Fingerprint {
public:
    template <class... T>
    void Add(const T&... values) {
        (AddOne(values), ...);
    }
    uint64_t Value() const { return m_value; }

private:
    template <class T>
    void AddOne(const T& value) {
        uint64_t bits = 0;
        static_assert(sizeof value <= sizeof bits);
        std::memcpy(&bits, &value, sizeof value);
        m_value = (m_value ^ bits) * 0x9E3779B97F4A7C15;
        m_value ^= m_value >> 32;
    }
    uint64_t m_value = 0;
};
uint64_t LookOf(const StdGraph* chart) {
    Fingerprint look;
    const GraphPrivateData& data = *chart->graphData;
    look.Add(chart->graphType, ItemCount(data.plots));
    for (int32_t i = 0; i < ItemCount(data.plots); i++) {
        const PlotData& plot = (*data.plots)->items[i];
        look.Add(plot.color, plot.flags, plot.interp, plot.lineStyle, plot.pointStyle, plot.fillStyle, plot.width,
                 plot.pointColor, plot.fillColor, plot.xScale, plot.yScale);
    }
    for (int32_t i = 0; i < ItemCount(data.scales); i++) {
        const ScaleAttrEntry& entry = (*data.scales)->items[i];
        look.Add(entry.gridMaxColor, entry.gridMinColor, entry.gridMaxLineStyle, entry.gridMinLineStyle, entry.port);
    }
    chart->ForEachPart([&](const BasicObject* object) {
        if (object->IsKindOf(kScaleClass)) {
            const ScaleMap& map = static_cast<const Scale*>(object)->map;
            const bool moves = static_cast<const Part*>(object)->partID == kXScalePart;
            look.Add(map.pixelStart, map.pixelEnd, map.mappingMode, map.increment, map.minorIncrement);
            if (!moves) look.Add(map.minimum, map.maximum, map.start);
        } else if (object->IsKindOf(kCosmeticClass) && static_cast<const Part*>(object)->partID == kContentPart) {
            const auto* const area = static_cast<const Cosmetic*>(object);
            look.Add(area->bounds, area->bgColor, area->IsHidden());
        }
    });
    const uint32_t* const colors = IsIntensityType(chart->graphType) ? ColorTableOf(chart) : nullptr;
    for (int32_t i = 0; colors && i < kIntensityColors; i++) look.Add(colors[i]);
    return look.Value();
}

int32_t PixelAt(const ScaleMap& map, double value) {
    int32_t pixel = 0;
    ScaleMapValuesToPixels32(map, kNumDouble, &value, 0, 1, &pixel, 0);
    return pixel;
}
double ValueAt(const ScaleMap& map, int32_t pixel) {
    double value = 0;
    ScaleMapPixels32ToValues(map, kNumDouble, &pixel, 0, 1, &value, 0);
    return value;
}

// What the x scale shows, in ascending order.
struct XRange {
    explicit XRange(const Scale* x) : lower(x->map.LowerEnd()), upper(x->map.UpperEnd()) {}
    double Width() const { return upper - lower; }
    bool IsGood() const { return Width() > 0 && std::isfinite(Width()); }
    double lower, upper;
};

// The picture of a strip chart moves by whole pixels, its range by whole values. So that samples stay where they were
// drawn, everything is drawn where the range would begin on a pixel; that is less than a pixel away.
double PixelsPerValue(const ScaleMap& map) {
    return (double(map.pixelEnd) - map.pixelStart) / (map.maximum - map.minimum);
}
constexpr double kMostPixels = 1e15;  // beyond it they can't be told apart
double FirstPixel(const ScaleMap& map, double by = 0) {
    constexpr double kAlwaysUp = 1e-6;  // halves are rounded alike, however they were computed
    return std::round((map.minimum + by) * PixelsPerValue(map) + kAlwaysUp);
}
class RangeOnPixels {  // as long as it lives
public:
    RangeOnPixels(const StdGraph* chart, Scale* x)
        : m_map(x->map), m_minimum(m_map.minimum), m_maximum(m_map.maximum), m_start(m_map.start) {
        const double first = FirstPixel(m_map);
        if (!IsStrip(chart) || m_map.mappingMode == kLogarithmicMapping || !(std::fabs(first) < kMostPixels)) return;
        const double by = first / PixelsPerValue(m_map) - m_map.minimum;
        m_map.minimum += by;
        m_map.maximum += by;
        if (m_map.start < m_map.LowerEnd()) m_map.start += m_map.increment;
    }
    ~RangeOnPixels() {
        m_map.minimum = m_minimum;
        m_map.maximum = m_maximum;
        m_map.start = m_start;
    }
    RangeOnPixels(const RangeOnPixels&) = delete;
    RangeOnPixels& operator=(const RangeOnPixels&) = delete;

private:
    ScaleMap& m_map;
    const double m_minimum, m_maximum, m_start;
};

struct Move {
    bool isNewRange = false;  // nothing of the picture is where it was
    int32_t pixels = 0;       // else it has moved to the left by so many
};

void ShiftRange(Scale* x, double by) {
    ScaleMap& map = x->map;
    map.minimum += by;
    map.maximum += by;
    if (map.increment > 0) {  // the first marker of the range, whole increments away
        map.start += std::ceil((map.LowerEnd() - map.start) / map.increment) * map.increment;
        if (!std::isfinite(map.start)) map.start = map.LowerEnd();
    }
    if (x->IsHidden()) return;
    oUpdate(x, 0);
    ScaleCalcBounds(x);
    oUpdate(x, 0);
}

Move SetRange(Scale* x, double lower, double upper) {
    bool changed = false;
    SetScaleRange(x, kExactRange, lower, upper, &changed);
    return {changed};
}

// The range that the x scale gets when it fits, or when it is longer than the history can be.
bool XScaleFits(const StdGraph* chart) {
    return chart->objFlags & kGraphFitX && ScaleFitIsOn(chart, kXScalePart, 0);
}
Move FitXScale(const StdGraph* chart, Scale* x, const ChartHistory& history, const ChartHistory::Span& span) {
    const XRange range(x);
    const double longest = std::max(history.Capacity() - 1, 1);
    if (XScaleFits(chart) && span.last > span.first && !NearlyEqual(span.last - span.first, range.Width()))
        return SetRange(x, span.first, span.last);
    if (!history.IsTimed() && range.Width() > longest && std::isfinite(range.lower))
        return SetRange(x, std::floor(range.lower), std::floor(range.lower) + longest);
    return {};
}

// A chart that has just been loaded or copied shows the newest entries, as far as there are any.
void ResetChartScales(StdGraph* chart, Scale* x, const ChartHistory& history) {
    if (!(chart->objFlags & kGraphIsChart)) return;
    chart->objFlags &= ~uint32_t{kGraphIsChart};
    const XRange range(x);
    if (!range.IsGood() || (history.IsTimed() && history.End())) return;
    const auto end = double(history.End());
    const double start = std::max(end - range.Width() - 1, 0.0);
    SetRange(x, start, start + range.Width());
}

Move FollowNewest(const StdGraph* chart, Scale* x, bool isTimed, double newest) {
    const XRange range(x);
    if (!range.IsGood() || !std::isfinite(newest)) return {};
    if (!NearlyGreater(newest, range.upper) && !NearlyGreater(range.lower, newest)) return {};
    const double width = range.Width(), start = newest - width;
    // Numbers begin at 0.
    if (start > range.upper || newest < range.lower) {
        const double first = isTimed ? start : std::max(start, 0.0);
        return SetRange(x, first, first + width);
    }
    const ScaleMap& map = x->map;
    if (!IsStrip(chart)) {
        const double by = std::ceil((newest - range.upper) / width) * width;
        ShiftRange(x, by);
        return {true};  // the marks and their grid lines needn't come where they were
    }
    const double by = newest - range.upper, old = FirstPixel(map), next = FirstPixel(map, by);
    if (map.mappingMode == kLogarithmicMapping || !(std::fabs(old) < kMostPixels && std::fabs(next) < kMostPixels))
        return SetRange(x, start, newest);
    const auto pixels = int32_t(next - old);
    if (pixels) ShiftRange(x, by);
    return {false, pixels};
}

// The samples of one plot that show between two values of the x scale, and the next ones beyond.
void ReadVisible(const StdGraph* chart, const ChartHistory& history, const XRange& range, int32_t plot, double from,
                 double to, ChartSamples* out) {
    history.Read(plot, std::max(from, range.lower), std::min(to, range.upper), 0, out);
    if (!IsSweep(chart)) return;
    const double newest = history.XSpan().last;
    if (newest < range.lower || newest >= range.upper || to <= newest) return;
    // Behind the line are those of the sweep before.
    ChartSamples before;
    history.Read(plot, std::max(from, newest) - range.Width(), std::min(to, range.upper) - range.Width(), range.Width(),
                 &before);
    const double gap = std::numeric_limits<double>::quiet_NaN();
    if (!out->x.empty()) out->Add(out->x.back(), gap);
    for (size_t i = 0; i < before.x.size(); i++)
        if (before.x[i] > newest) out->Add(before.x[i], before.y[i]);
}

// Of many samples in a column of pixels the first, the last and the extremes draw the same.
void ThinOut(const ScaleMap& map, ChartSamples* samples) {
    const size_t count = samples->x.size();
    if (count < 8 * size_t(std::abs(map.pixelEnd - map.pixelStart)) + 100) return;
    std::vector<int32_t> columns(count);
    ScaleMapValuesToPixels32(map, kNumDouble, samples->x.data(), sizeof(double), count, columns.data(),
                             sizeof(int32_t));
    size_t kept = 0;
    for (size_t first = 0, end; first < count; first = end) {
        size_t least = first, most = first;
        const auto goesOn = [&](size_t i) {  // a gap is a run of its own
            return i < count && columns[i] == columns[first] && !std::isnan(samples->y[i - 1] + samples->y[i]);
        };
        for (end = first + 1; goesOn(end); end++) {
            if (samples->y[end] < samples->y[least]) least = end;
            if (samples->y[end] > samples->y[most]) most = end;
        }
        const auto [low, high] = std::minmax(least, most);
        const double x[] = {samples->x[first], samples->x[low], samples->x[high], samples->x[end - 1]},
                     y[] = {samples->y[first], samples->y[low], samples->y[high], samples->y[end - 1]};
        const size_t at[] = {first, low, high, end - 1};
        for (size_t i = 0; i < 4; i++) {
            if (i && at[i] == at[i - 1]) continue;
            samples->x[kept] = x[i];
            samples->y[kept++] = y[i];
        }
    }
    samples->x.resize(kept);
    samples->y.resize(kept);
}

// The points of all plots between two values of the x scale, moved so many pixels to the right.
MgErr MapPlots(StdGraph* chart, const ChartHistory& history, double from, double to, int32_t shift) {
    const Scale* const x = FindScale(chart, kXScalePart);
    const XRange range(x);
    ScaleMap map = x->map;
    map.pixelStart += shift;
    map.pixelEnd += shift;
    MarkReferencedPlots(chart->graphData);
    ChartSamples samples;  // its room serves all plots
    for (int32_t i = 0; i < ItemCount(chart->graphData->plots); i++) {
        PlotData* const plot = ItemAt(chart->graphData->plots, i);
        const Scale* const y = FindScale(chart, kYScalePart, plot->yScale);
        samples.x.clear();
        samples.y.clear();
        if (y && i < history.PlotCount()) ReadVisible(chart, history, range, i, from, to, &samples);
        if (samples.x.empty()) {
            SetPointCount(plot, 0);
            continue;
        }
        if (!plot->pointStyle && !(plot->fillStyle & kBarWidth) && plot->fillStyle < kFillToPlot)
            ThinOut(map, &samples);
        const auto run = [](const std::vector<double>& values) {
            return ValueRun{reinterpret_cast<const uint8_t*>(values.data()), sizeof(double), kNumDouble};
        };
        if (const MgErr err = MapXYPlot(map, y->map, plot, run(samples.x), run(samples.y), int32_t(samples.x.size())))
            return err;
    }
    return kErrNone;
}

// While it lives the plots have points of their own for a part of the picture.
class PartialPoints {
public:
    explicit PartialPoints(GraphList<PlotData> plots) : m_plots(plots) {
        for (int32_t i = 0; i < ItemCount(plots); i++) {
            PlotData& plot = (*plots)->items[i];
            m_kept.push_back({std::exchange(plot.mapped, nullptr), std::exchange(plot.cnt, 0)});
        }
    }
    ~PartialPoints() {
        for (size_t i = 0; i < m_kept.size(); i++) {
            PlotData& plot = (*m_plots)->items[i];
            DSDisposeHandle(reinterpret_cast<UHandle>(plot.mapped));
            plot.mapped = m_kept[i].points;
            plot.cnt = m_kept[i].count;
        }
    }
    PartialPoints(const PartialPoints&) = delete;
    PartialPoints& operator=(const PartialPoints&) = delete;

private:
    struct Kept {
        GraphList<MappedPoint> points;
        int32_t count;
    };
    const GraphList<PlotData> m_plots;
    std::vector<Kept> m_kept;
};

// How far the drawing of a sample reaches to its sides.
int32_t ReachOfSamples(const StdGraph* chart, const ChartHistory& history, const ScaleMap& map) {
    int32_t reach = 2;
    for (int32_t i = 0; i < ItemCount(chart->graphData->plots); i++) {
        const PlotData& plot = (*chart->graphData->plots)->items[i];
        const int32_t width = std::clamp<int32_t>(plot.width, 0, 5);
        reach = std::max(reach, plot.pointStyle ? 2 + 2 * std::max(width, 2) : 2 + width / 2);
        const bool hasSteps = HasSteps(plot.interp);
        if ((plot.fillStyle < kFillToPlot && plot.fillStyle & (kBars | kBarWidth)) || hasSteps) {
            const double step = history.IsTimed() ? 0 : 1;  // bars are as wide as their distance
            reach = std::max(reach, 2 + std::abs(PixelAt(map, map.minimum + 2 * step) - map.pixelStart));
        }
    }
    return reach;
}

// A line where the next value of a sweep chart comes.
void DrawSweepLine(const Scale* x, const Rect& inner, double at) {
    const int32_t h = PixelAt(x->map, at);
    if (h <= inner.left || h >= inner.right - 1) return;
    const PenScope pen;
    DSelectNormPen(0xFF0000, 0);
    DMoveTo(h, inner.top);
    DLineTo(h, inner.bottom - 1);
}

class ChartPainter {
public:
    ChartPainter(StdGraph* chart, const ChartHistory& history, const Rect& inner, ChartPicture* picture, bool inPixmap)
        : m_chart(chart),
          m_history(history),
          m_inner(inner),
          m_picture(*picture),
          m_x(FindScale(chart, kXScalePart)),
          m_pixmap(inPixmap ? int32_t(chart->cachedImage) : 0) {}

    MgErr PaintAll() {
        m_picture.offset = 0;
        return Paint(m_inner.left, m_inner.right, 0, true);
    }
    // The columns from left to right, as they show.
    MgErr PaintColumns(int32_t left, int32_t right) {
        left = std::max<int32_t>(left, m_inner.left);
        right = std::min<int32_t>(right, m_inner.right);
        return left < right ? Paint(left, right, m_picture.offset, false) : MgErr{kErrNone};
    }
    void Show(int32_t left, int32_t right) const {
        if (!m_pixmap) return;
        left = std::max<int32_t>(left, m_inner.left);
        right = std::min<int32_t>(right, m_inner.right);
        if (left < right)
            ShowGraphPixmap(m_chart, {m_inner.top, int16_t(left), m_inner.bottom, int16_t(right)}, m_picture.offset);
    }
    void Scroll(int32_t pixels) {  // by less than its width
        const int32_t old = m_picture.offset, next = old + pixels;
        m_picture.offset = next < 0 ? Width() : next > Width() ? 0 : next;
        if (m_picture.offset == next) return;
        const auto columns = [&](int32_t from, int32_t to) {
            return Rect{m_inner.top, int16_t(m_inner.left + from), m_inner.bottom, int16_t(m_inner.left + to)};
        };
        const int32_t first = std::max(old, next), end = std::min(old, next) + Width(), by = m_picture.offset - next;
        const Rect source = columns(first, end), destination = columns(first + by, end + by);
        const ImagePort port(m_pixmap);
        IDraw(m_pixmap, &source, &destination, 0, 0);
    }
    int32_t Width() const { return std::max(m_inner.right - m_inner.left, 1); }

private:
    MgErr Paint(int32_t left, int32_t right, int32_t shift, bool keepsPoints) {
        const int32_t reach = ReachOfSamples(m_chart, m_history, m_x->map);
        const double one = ValueAt(m_x->map, left - reach), other = ValueAt(m_x->map, right + reach);
        const Rect r = {m_inner.top, int16_t(left + shift), m_inner.bottom, int16_t(right + shift)};
        std::optional<ImagePort> port;
        if (m_pixmap) port.emplace(m_pixmap);
        MgErr err = kErrNone;
        {
            const ClipScope clipped(r);
            if (IsIntensityType(m_chart->graphType)) {
                PaintPlotAreaBackgrounds(m_chart, &r, false, shift);
                err = DrawIntensityColumns(m_chart, m_history, std::min(one, other), std::max(one, other), shift, r);
            } else if (keepsPoints) {
                err = PaintPlots(r, std::min(one, other), std::max(one, other), shift);
            } else {
                const PartialPoints partial(m_chart->graphData->plots);
                err = PaintPlots(r, std::min(one, other), std::max(one, other), shift);
            }
            if (IsSweep(m_chart) && m_history.End()) {
                const double at = m_history.IsTimed() ? m_history.XSpan().last : double(m_history.End());
                DrawSweepLine(m_x, m_inner, at);
            }
        }
        return err;
    }
    MgErr PaintPlots(const Rect& r, double from, double to, int32_t shift) {
        PaintPlotAreaBackgrounds(m_chart, &r, false, shift);
        if (!m_history.PlotCount()) return kErrNone;
        if (const MgErr err = MapPlots(m_chart, m_history, from, to, shift)) return err;
        DrawPlotsOfAllAreas(m_chart, shift);
        return kErrNone;
    }

    StdGraph* const m_chart;
    const ChartHistory& m_history;
    const Rect m_inner;
    ChartPicture& m_picture;
    const Scale* const m_x;
    const int32_t m_pixmap;
};

// Each scale that fits, but the x scale, to what that shows.
MgErr FitYAndZScales(StdGraph* chart, const ChartHistory& history, const XRange& range) {
    if (IsIntensityType(chart->graphType)) return FitIntensityChart(chart, history);
    if (!(chart->objFlags & kGraphFitY)) return kErrNone;
    const double newest = history.XSpan().last, width = range.Width();
    ScalesFitTogether fit(chart);
    Scale* y;
    for (int32_t number = 0; (y = FindScale(chart, kYScalePart, number)); number++) {
        if (!ScaleFitIsOn(chart, kYScalePart, number)) continue;
        double least = 0, most = 0;
        bool found = false, changed = false;
        const bool positiveOnly = y->map.mappingMode == kLogarithmicMapping;
        for (int32_t i = 0; i < history.PlotCount(); i++) {
            const PlotData* const plot = ItemAt(chart->graphData->plots, i);
            if (!plot || plot->yScale != number || plot->flags & PlotData::kHidden) continue;
            history.FindExtremes(i, range.lower, range.upper, positiveOnly, &least, &most, &found);
            if (IsSweep(chart) && newest < range.upper)
                history.FindExtremes(i, newest - width, range.lower, positiveOnly, &least, &most, &found);
        }
        if (!found) continue;
        fit.Next();
        if (const MgErr err = FitScaleToRange(y, kMayHoldRange, least, most, &changed)) return err;
    }
    return kErrNone;
}

ChartPicture* PictureOf(StdGraph* chart) {
    if (!chart->picture) chart->picture = new ChartPicture;
    return chart->picture;
}

bool HasPictures(const StdGraph* chart) {  // of the panel's author, behind or over the plots
    for (int32_t i = 0; i < ItemCount(chart->graphData->images); i++) {
        const PlotImages& images = (*chart->graphData->images)->items[i];
        if (images.plotPicBg || images.plotPicMg || images.plotPicFg) return true;
    }
    return false;
}

bool PlotAreasNeedDraw(const StdGraph* chart, const Rect& inner) {
    if (gPort.kind == kWindowImage && DDrawsPixels() && !WNeedsDraw(&inner)) return false;  // but a scale beside them
    bool any = false;
    chart->ForEachPart([&](BasicObject* part) {
        const bool isArea = part->IsKindOf(kPartClass) && static_cast<const Part*>(part)->partID == kContentPart;
        any |= isArea && ObjNeedsDraw(part);
    });
    return any;
}

// What the user draws out over the plots inverts them: it goes before some of them are painted, and comes back.
class WithoutToolFeedback {
public:
    explicit WithoutToolFeedback(const StdGraph* chart) : m_chart(DDrawsPixels() ? chart : nullptr) { Invert(); }
    ~WithoutToolFeedback() { Invert(); }
    WithoutToolFeedback(const WithoutToolFeedback&) = delete;
    WithoutToolFeedback& operator=(const WithoutToolFeedback&) = delete;

private:
    void Invert() const {
        if (m_chart) DrawToolFeedback(m_chart);
    }
    const StdGraph* const m_chart;
};

bool ScrollWindow(const StdGraph* chart, const Rect& inner, int32_t pixels) {
    Rect r = inner;
    ObjLocalToGlobalRect(const_cast<StdGraph*>(chart), &r);
    return WScrollRect(HeapGetWindow(chart->heap), r, 0, pixels);
}

}  // namespace

bool ScrollsThroughPixmap(const StdGraph* chart) {
    return IsStrip(chart) && !ScrollsInWindow();
}
bool PlaceChartPixmap(const StdGraph* chart, Rect* bounds) {
    const int32_t right = IsStrip(chart) ? 2 * bounds->right - bounds->left : bounds->right;
    bounds->right = int16_t(std::min<int32_t>(right, INT16_MAX));
    return right <= INT16_MAX;
}

uint32_t DrawChart(StdGraph* chart, const ChartDrawing& how) {
    Scale* const x = FindScale(chart, kXScalePart);
    if (!x || how.inner.left >= how.inner.right) return 0;
    const ChartHistory history(chart);
    ChartPicture* const picture = PictureOf(chart);
    const bool isIntensity = IsIntensityType(chart->graphType), hasPlots = history.PlotCount() && history.End();
    if (hasPlots && !isIntensity) {
        const int32_t kept = std::max(PlotLegendRowCount(chart), GetPlotAreaBounds(chart));
        if (SetNumPlots(chart, history.PlotCount(), kept)) return kReplyFailed;
        if (ApplyWaveformAttributes(chart, history) && DDrawsPixels()) {
            ForgetChartPicture(chart);
            InvalObj(chart->heap, &chart->bounds);
            return kReplyRedrawn;
        }
    }

    ResetChartScales(chart, x, history);
    const ScaleMap& map = x->map;
    bool isWhole = !picture->isValid || chart->objFlags & kGraphRedrawAll || !DDrawsPixels() || gBlinkingPlot ||
                   history.End() < picture->end || picture->pixmap != chart->cachedImage || HasPictures(chart) ||
                   map.minimum != picture->minimum || map.maximum != picture->maximum;
    const bool isNew = history.IsNew() || history.End() != picture->end;  // others may have taken them over
    const bool isKnown = !isWhole && how.isRedrawn && !isNew;
    // Only a scale is drawn again; new values are drawn when they are displayed.
    if (!isWhole && how.isRedrawn && !PlotAreasNeedDraw(chart, how.inner)) return 0;
    Move move;
    const ChartHistory::Span span = history.XSpan();
    if (hasPlots && span.first <= span.last && !isKnown) {
        const bool userScrolls = chart->objFlags & kGraphNewXRange;
        if (how.mayFitScales || isWhole) move = FitXScale(chart, x, history, span);
        if (isNew && !userScrolls && !move.isNewRange) move = FollowNewest(chart, x, history.IsTimed(), span.last);
        if (how.mayFitScales && FitYAndZScales(chart, history, XRange(x))) return kReplyFailed;
    }
    const uint64_t look = LookOf(chart);
    const double minimum = map.minimum, maximum = map.maximum;
    const RangeOnPixels onPixels(chart, x);
    const int32_t width = how.inner.right - how.inner.left;
    isWhole |= move.isNewRange || look != picture->look || std::abs(move.pixels) >= width ||
               span.last - picture->newest >= XRange(x).Width();

    const bool hasPixmap = chart->cachedImage && DDrawsPixels() && !gBlinkingPlot;
    const WithoutToolFeedback plotsAlone(chart);
    ChartPainter painter(chart, history, how.inner, picture, hasPixmap);
    if (!isWhole && move.pixels && !hasPixmap) isWhole = !ScrollWindow(chart, how.inner, move.pixels);
    // Without a pixmap the window has lost what it wants to be drawn.
    isWhole |= (how.isRedrawn || picture->isInPart) && !hasPixmap;

    MgErr err = kErrNone;
    int32_t left = how.inner.left, right = how.inner.right;
    if (isWhole) {
        err = painter.PaintAll();
    } else if (isNew) {
        const int32_t reach = ReachOfSamples(chart, history, map);
        int32_t from = PixelAt(map, picture->newest), to = PixelAt(map, span.last + (history.IsTimed() ? 0 : 1));
        if (isIntensity) to = std::max(to, PixelAt(map, double(history.End())));
        if (hasPixmap) painter.Scroll(move.pixels);
        if (from > to) std::swap(from, to);
        from -= reach;
        to += reach + 1;
        if (move.pixels > 0) to = right, from = std::min(from, right - move.pixels);
        if (move.pixels < 0) from = left, to = std::max(to, left - move.pixels);
        err = painter.PaintColumns(from, to);
        if (!move.pixels && !how.isRedrawn && !picture->isInPart) left = from, right = to;
    }
    painter.Show(left, right);
    DrawFrontPictures(chart);

    *picture = {!err && DDrawsPixels() && !gBlinkingPlot,
                look,
                minimum,
                maximum,
                hasPlots ? span.last : 0,
                history.End(),
                chart->cachedImage,
                picture->offset,
                how.isRedrawn && (isNew || move.isNewRange || move.pixels)};
    chart->objFlags = DDrawsPixels() ? chart->objFlags & ~kGraphRedrawAll : chart->objFlags | kGraphRedrawAll;
    return err ? uint32_t{kReplyFailed} : 0;
}

void FitChart(StdGraph* chart) {
    Scale* const x = FindScale(chart, kXScalePart);
    const ChartHistory history(chart);
    const ChartHistory::Span span = history.XSpan();
    if (!x || !history.PlotCount() || span.first > span.last) return;
    if (XScaleFits(chart)) SetRange(x, span.first, span.last);
    FitYAndZScales(chart, history, XRange(x));
}

bool GetChartXRange(const StdGraph* chart, double* first, double* last) {
    const ChartHistory::Span span = ChartHistory(chart).XSpan();
    if (span.first > span.last) return false;
    *first = span.first;
    *last = span.last;
    return true;
}

void ForgetChartPicture(StdGraph* chart) {
    if (chart->picture) chart->picture->isValid = false;
}
void DisposeChartPicture(StdGraph* chart) {
    delete std::exchange(chart->picture, nullptr);
}

void MapChart(StdGraph* chart) {
    const Scale* const x = FindScale(chart, kXScalePart);
    if (!x || !chart->graphData || IsIntensityType(chart->graphType)) return;
    const ChartHistory history(chart);
    const XRange range(x);
    MapPlots(chart, history, range.lower, range.upper, 0);
}

QXDataPtr LastValueOfPlot(StdGraph* graph, int32_t plot) {
    QXDataPtr value = {ObjGetTDR(graph), graph->owner ? graph->owner->DataPtr(graph, kDataShown) : nullptr};
    if (!value.data) return {};
    if (value.type.IsArray()) {
        if (value.type.NumDims() != 1 || value.ArrayElementCount() < 1) return {};
        value = value.Element(int32_t(value.ArrayElementCount()) - 1);
    }
    if (!value.type.IsCluster()) return plot == 0 ? value : QXDataPtr();
    return plot >= 0 && uint32_t(plot) < value.type.NumElts() ? value.Element(plot) : QXDataPtr();
}
