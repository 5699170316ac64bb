/*
 * Draws charts so that new values cost only the columns they touch. DrawChart lets the scales
 * follow the history, compares the result with the ChartPicture of the last drawing, and has
 * ChartPainter paint everything or just the new columns, in the chart's pixmap if it can be used
 * and otherwise in the current port. The picture's fields must describe what was really drawn;
 * ForgetChartPicture marks them as out of date after other changes. A finished drawing also marks
 * the history as shown. ChartScalesFollow moves the scales without drawing.
 */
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
#include "graphs/ChartPoints.h"
#include "graphs/ChartScales.h"
#include "graphs/DigitalDisplays.h"
#include "graphs/Graph.h"
#include "graphs/GraphActions.h"
#include "graphs/GraphAttributes.h"
#include "graphs/GraphDrawing.h"
#include "graphs/IntensityCharts.h"
#include "graphs/IntensityColors.h"
#include "graphs/PlotAreas.h"
#include "graphs/PlotDrawing.h"
#include "graphs/PlotLegend.h"
#include "graphs/PlotLines.h"
#include "graphs/Scale.h"
#include "graphs/ScaleAttributes.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/Cosmetic.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjectDrawing.h"
#include "mgcore/Settings.h"
#include "qxrt/MemoryManager.h"
#include "windows/ClipScope.h"
#include "windows/Scrolling.h"

// The pixmap of a strip chart is twice as wide as its visible part, which begins at column `offset`. So scrolling draws
// only the new columns. At the end of the pixmap the visible part is copied back to the beginning.
struct ChartPicture {
    // False makes the next drawing paint everything, whatever the other fields hold.
    bool isValid = false;
    uint64_t look = 0;  // a fingerprint of all settings that it was drawn with, but for the range of the x scale
    // The exact ends of the x scale, before RangeOnPixels shifts them. Other ends at the next
    // drawing mean that something else has set the range.
    double minimum = 0, maximum = 0;
    double newest = 0;  // the x of the last sample in the picture
    int64_t end = 0;    // the number of entries when it was drawn
    // The pixmap that holds the picture; a new one has none of its columns.
    uint32_t pixmap = 0;
    int32_t offset = 0;
    bool isInPart = false;  // an exposed part of the window was drawn while there were new entries
};

namespace {

bool ScrollsInWindow() {
    return GetSetting("scrollChartsDirectly");
}

// Mixes values into one number in which their order counts. Two looks are taken as equal when
// their numbers are.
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
        // Starting from 0 gives the bytes beyond a short value a fixed content. Types with padding
        // don't belong here, as its bytes could make equal values differ.
        uint64_t bits = 0;
        static_assert(sizeof value <= sizeof bits);
        std::memcpy(&bits, &value, sizeof value);
        m_value = (m_value ^ bits) * 0x9E3779B97F4A7C15;
        m_value ^= m_value >> 32;
    }
    uint64_t m_value = 0;
};
// Whatever changes the look of columns already drawn must be added here, or DrawChart would keep
// them next to new ones that look different.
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
            // The x range is left out because it changes as the chart scrolls; ChartMove and the
            // ends kept in the picture take care of it.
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

// While this object lives, the plots have other points: those for a part of the picture.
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
            // Frees the points of the part and puts the kept ones back by index, so the number of
            // plots must stay the same meanwhile.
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

// The number of pixels to either side that drawing a sample can change.
int32_t ReachOfSamples(const StdGraph* chart, const ChartHistory& history, const ScaleMap& map) {
    int32_t reach = 2;
    for (int32_t i = 0; i < ItemCount(chart->graphData->plots); i++) {
        const PlotData& plot = (*chart->graphData->plots)->items[i];
        const int32_t width = std::clamp<int32_t>(plot.width, 0, 5);
        // A point style with a line width of 1 reaches 6 pixels; a line of width 5 without points
        // reaches 4.
        reach = std::max(reach, plot.pointStyle ? 2 + 2 * std::max(width, 2) : 2 + width / 2);
        const bool hasSteps = HasSteps(plot.interp);
        if ((plot.fillStyle < kFillToPlot && plot.fillStyle & (kBars | kBarWidth)) || hasSteps) {
            const double step = history.IsTimed() ? 0 : 1;  // bars are as wide as the distance between values
            // Two entries at 10 pixels each give 22. Timed values have no fixed distance, so their
            // step of 0 adds nothing.
            reach = std::max(reach, 2 + std::abs(PixelAt(map, map.minimum + 2 * step) - map.pixelStart));
        }
    }
    return reach;
}

// Draws a line where the next value of a sweep chart comes. It stays within the plot areas, since nothing would erase
// it between them.
void DrawSweepLine(const StdGraph* chart, const Scale* x, double at) {
    const int32_t h = PixelAt(x->map, at);
    const PenScope pen;
    DSelectNormPen(0xFF0000, 0);
    chart->ForEachPart([h](const BasicObject* part) {
        if (!part->IsKindOf(kPartClass) || part->IsHidden()) return;
        const auto* const area = static_cast<const Part*>(part);
        const Rect inner = InsetRect(area->bounds, 1);
        if (area->partID != kContentPart || h <= inner.left || h >= inner.right - 1) return;
        DMoveTo(h, inner.top);
        DLineTo(h, inner.bottom - 1);
    });
}

struct Columns {  // columns of pixels on the screen
    int32_t left, right;
};

// Paints columns of the plot areas and keeps the picture's offset. With a pixmap everything is
// painted there, moved to the right by the offset, and Show brings it to the screen; without one
// it goes straight to the current port, and Show does nothing. The history and the picture must
// outlive the painter, which keeps references to them.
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
        // A fresh picture begins at column 0 of the pixmap. Here the plots keep their new points,
        // which cover the whole visible range.
        m_picture.offset = 0;
        return Paint(m_inner.left, m_inner.right, 0, true);
    }
    MgErr PaintColumns(const Columns& columns) {
        const auto [left, right] = Inside(columns);
        return left < right ? Paint(left, right, m_picture.offset, false) : MgErr{kErrNone};
    }
    void Show(const Columns& columns) const {
        const auto [left, right] = Inside(columns);
        if (m_pixmap && left < right)
            ShowGraphPixmap(m_chart, {m_inner.top, int16_t(left), m_inner.bottom, int16_t(right)}, m_picture.offset);
    }
    // At a width of 300, an offset of 250 and a move by 60 would lead to 310, beyond the last
    // possible start at 300. So columns 310 to 550 are copied to 0 to 240, the offset becomes 0,
    // and the last 60 visible columns are left for PaintColumns. Below 0, as when the scale runs
    // backwards, the picture is copied to the right half instead.
    void Scroll(int32_t pixels) {  // pixels: less than the picture's width
        const int32_t old = m_picture.offset, next = old + pixels;
        m_picture.offset = next < 0 ? Width() : next > Width() ? 0 : next;
        if (m_picture.offset == next) return;
        const auto columns = [&](int32_t from, int32_t to) {
            return Rect{m_inner.top, int16_t(m_inner.left + from), m_inner.bottom, int16_t(m_inner.left + to)};
        };
        // Just the columns that stay visible are copied. They are fewer than the width, while the
        // distance is greater than it, so source and destination don't overlap.
        const int32_t first = std::max(old, next), end = std::min(old, next) + Width(), by = m_picture.offset - next;
        const Rect source = columns(first, end), destination = columns(first + by, end + by);
        const ImagePort port(m_pixmap);
        IDraw(m_pixmap, &source, &destination, 0, 0);
    }
    int32_t Width() const { return std::max(m_inner.right - m_inner.left, 1); }

private:
    Columns Inside(const Columns& columns) const {
        return {std::max<int32_t>(columns.left, m_inner.left), std::min<int32_t>(columns.right, m_inner.right)};
    }
    MgErr Paint(int32_t left, int32_t right, int32_t shift, bool keepsPoints) {
        // Samples outside the columns can reach into them, so the range of values is widened on
        // both sides; the clip keeps the painting inside. On a scale that runs backwards one is
        // greater than other, hence the minimum and maximum below.
        const int32_t reach = ReachOfSamples(m_chart, m_history, m_x->map);
        const double one = ValueAt(m_x->map, left - reach), other = ValueAt(m_x->map, right + reach);
        const Rect r = {m_inner.top, int16_t(left + shift), m_inner.bottom, int16_t(right + shift)};
        std::optional<ImagePort> port;
        // The port is set before the clip and, through the inner block, released after it.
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
                // End() is one past the newest entry, as entries count from 0. With timed values
                // the next place isn't known, so the line stands at the newest. It gets no shift,
                // because sweep charts don't scroll and their offset stays 0.
                const double at = m_history.IsTimed() ? m_history.XSpan().last : double(m_history.End());
                DrawSweepLine(m_chart, m_x, at);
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

ChartPicture* PictureOf(StdGraph* chart) {
    if (!chart->picture) chart->picture = new ChartPicture;
    return chart->picture;
}

bool HasPictures(const StdGraph* chart) {  // pictures by the panel's author, behind or over the plots
    for (int32_t i = 0; i < ItemCount(chart->graphData->images); i++) {
        const PlotImages& images = (*chart->graphData->images)->items[i];
        if (images.plotPicBg || images.plotPicMg || images.plotPicFg) return true;
    }
    return false;
}

bool PlotAreasNeedDraw(const StdGraph* chart, const Rect& inner) {
    // Only a scale beside the plot areas is drawn.
    if (DDrawsPixels() && !WNeedsDraw(&inner)) return false;
    bool any = false;
    chart->ForEachPart([&](BasicObject* part) {
        const bool isArea = part->IsKindOf(kPartClass) && static_cast<const Part*>(part)->partID == kContentPart;
        any |= isArea && ObjNeedsDraw(part);
    });
    return any;
}

// The rectangle that the user draws over the plots inverts their pixels. It is removed while some of them are painted,
// and drawn again afterwards.
class WithoutToolFeedback {
public:
    explicit WithoutToolFeedback(const StdGraph* chart) : m_chart(DDrawsPixels() ? chart : nullptr) { Invert(); }
    ~WithoutToolFeedback() { Invert(); }
    WithoutToolFeedback(const WithoutToolFeedback&) = delete;
    WithoutToolFeedback& operator=(const WithoutToolFeedback&) = delete;

private:
    // Inverting twice restores the pixels, so the same call removes the rectangle and draws it
    // again.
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

// Brings the number of plots and their attributes up to date with the newest values.
uint32_t PlotsFollow(StdGraph* chart, const ChartHistory& history) {
    const int32_t kept = std::max(PlotLegendRowCount(chart), GetPlotAreaBounds(chart));
    if (SetNumPlots(chart, history.PlotCount(), kept)) return kReplyFailed;
    DisplaysFollowPlots(chart);
    // If attributes have changed on the screen, the present drawing is given up and the whole
    // chart is invalidated, to be drawn again with them. Without pixels no such update would
    // follow, so drawing goes on.
    if (!ApplyWaveformAttributes(chart, history) || !DDrawsPixels()) return 0;
    ForgetChartPicture(chart);
    InvalObj(chart->heap, &chart->bounds);
    return kReplyRedrawn;
}

// True when new values can be added to the present picture.
bool CanGoOn(const ChartPicture& picture, const StdGraph* chart, const ChartHistory& history, const ScaleMap& x) {
    return picture.isValid && !(chart->objFlags & kGraphRedrawAll) && DDrawsPixels() && !gBlinkingPlot &&
           history.End() >= picture.end && picture.pixmap == chart->cachedImage && !HasPictures(chart) &&
           x.minimum == picture.minimum && x.maximum == picture.maximum;
}

// Finds the columns to draw: those of the values between shown and newest, and those that became empty when the picture
// moved to the left.
Columns FindNewColumns(const StdGraph* chart, const ChartHistory& history, const ScaleMap& x, double shown,
                       double newest, int32_t moved, const Rect& inner) {
    // Begins at the last sample drawn, since the line to the next one starts there. Without times
    // it goes on by one entry, to where the next value will stand.
    int32_t from = PixelAt(x, shown), to = PixelAt(x, newest + (history.IsTimed() ? 0 : 1));
    if (IsIntensityType(chart->graphType)) to = std::max(to, PixelAt(x, double(history.End())));
    if (from > to) std::swap(from, to);
    const int32_t reach = ReachOfSamples(chart, history, x);
    from -= reach;
    to += reach + 1;
    // With the right end at 300 and a move by 5, columns 295 to 300 are empty; a from of 290
    // widens that to 290 to 300.
    if (moved > 0) return {std::min(from, inner.right - moved), inner.right};
    if (moved < 0) return {inner.left, std::max(to, inner.left - moved)};
    return {from, to};
}

}  // namespace

bool ScrollsThroughPixmap(const StdGraph* chart) {
    return IsStrip(chart) && !ScrollsInWindow();
}
bool PlaceChartPixmap(const StdGraph* chart, Rect* bounds) {
    // Bounds from 10 to 310 become 10 to 610, twice the width. The sum is done in 32 bits, as it
    // may not fit the 16 bits of a coordinate; false tells the caller that the bounds were cut
    // off.
    const int32_t right = IsStrip(chart) ? 2 * bounds->right - bounds->left : bounds->right;
    bounds->right = int16_t(std::min<int32_t>(right, INT16_MAX));
    return right <= INT16_MAX;
}

uint32_t DrawChart(StdGraph* chart, const ChartDrawing& how) {
    Scale* const x = FindScale(chart, kXScalePart);
    if (!x || how.inner.left >= how.inner.right) return 0;
    const ChartHistory history(chart);
    const bool hasPlots = history.PlotCount() && history.End();
    if (hasPlots && !IsIntensityType(chart->graphType))
        if (const uint32_t reply = PlotsFollow(chart, history)) return reply;
    // May move the range, so it must come before CanGoOn compares it.
    ResetChartScales(chart, x, history);

    ChartPicture* const picture = PictureOf(chart);
    bool isWhole = !CanGoOn(*picture, chart, history, x->map);
    const bool isNew = history.IsNew();
    // A redrawn scale doesn't show new values: they are drawn when they are displayed.
    if (!isWhole && how.isRedrawn && !PlotAreasNeedDraw(chart, how.inner)) return 0;
    const ChartHistory::Span span = history.XSpan();
    ChartMove move;
    if (hasPlots && span.first <= span.last && (isWhole || isNew || !how.isRedrawn)) {
        move = XScaleFollows(chart, x, history, span, isWhole || how.mayFitScales, isNew);
        if (how.mayFitScales && FitYAndZScales(chart, history, XRange(x))) return kReplyFailed;
    }

    // Taken after the fits, so that a new y range changes the look and leads to a whole drawing.
    const uint64_t look = LookOf(chart);
    // Kept apart because RangeOnPixels changes the map until this function returns.
    const double minimum = x->map.minimum, maximum = x->map.maximum;
    const RangeOnPixels onPixels(chart, x);
    const bool hasPixmap = chart->cachedImage && DDrawsPixels() && !gBlinkingPlot;
    const WithoutToolFeedback plotsAlone(chart);
    ChartPainter painter(chart, history, how.inner, picture, hasPixmap);
    // Nothing of the old picture is of use when it moves by its width or more, or when the newest
    // value has advanced by a whole range.
    isWhole |= move.isNewRange || look != picture->look || std::abs(move.pixels) >= painter.Width() ||
               span.last - picture->newest >= XRange(x).Width();
    if (!hasPixmap) {  // without a pixmap the window is scrolled; exposed parts of it are lost
        if (!isWhole && move.pixels) isWhole = !ScrollWindow(chart, how.inner, move.pixels);
        isWhole |= how.isRedrawn || picture->isInPart;
    }

    MgErr err = kErrNone;
    Columns changed = {how.inner.left, how.inner.right};
    if (isWhole) {
        err = painter.PaintAll();
    } else if (isNew) {
        const Columns news = FindNewColumns(chart, history, x->map, picture->newest, span.last, move.pixels, how.inner);
        // PaintColumns uses the offset, so the picture must be scrolled first.
        if (hasPixmap) painter.Scroll(move.pixels);
        err = painter.PaintColumns(news);
        // Only if nothing has moved or been exposed does the rest of the screen already match the
        // pixmap.
        if (!move.pixels && !how.isRedrawn && !picture->isInPart) changed = news;
    }
    painter.Show(changed);
    DrawFrontPictures(chart);

    *picture = {.isValid = !err && DDrawsPixels() && !gBlinkingPlot,
                .look = look,
                .minimum = minimum,
                .maximum = maximum,
                .newest = hasPlots ? span.last : 0,
                .end = history.End(),
                .pixmap = chart->cachedImage,
                .offset = picture->offset,
                .isInPart = how.isRedrawn && (isNew || move.isNewRange || move.pixels)};
    history.SetShown();
    // After a drawing that isn't made of pixels the flag is set, so that the next one on the
    // screen is whole.
    chart->objFlags = DDrawsPixels() ? chart->objFlags & ~kGraphRedrawAll : chart->objFlags | kGraphRedrawAll;
    return err ? uint32_t{kReplyFailed} : 0;
}

void ChartScalesFollow(StdGraph* chart) {
    Scale* const x = FindScale(chart, kXScalePart);
    const ChartHistory history(chart);
    const ChartHistory::Span span = history.XSpan();
    if (!x || !history.IsNew() || !history.PlotCount() || span.first > span.last) return;
    if (!IsIntensityType(chart->graphType) && PlotsFollow(chart, history) & kReplyFailed) return;
    ResetChartScales(chart, x, history);
    XScaleFollows(chart, x, history, span, true, true);
    FitYAndZScales(chart, history, XRange(x));
    history.SetShown();  // so that a range that a program sets now stays until more entries come
    // The new values count as shown though none was painted. With a valid picture DrawChart would
    // go on from it and leave them out.
    ForgetChartPicture(chart);
}

void ForgetChartPicture(const StdGraph* chart) {
    if (chart->picture) chart->picture->isValid = false;
}
void DisposeChartPicture(StdGraph* chart) {
    delete std::exchange(chart->picture, nullptr);
}

QXDataPtr LastValueOfPlot(StdGraph* graph, int32_t plot) {
    // The displays of a control show its own value, which its user types there.
    if (graph->objFlags & kObjIndicator && !IsIntensityType(graph->graphType))
        if (const QXDataPtr newest = ChartHistory(graph).NewestValue(plot); newest.data) return newest;
    QXDataPtr value = {ObjGetTDR(graph), graph->owner ? graph->owner->DataPtr(graph, kDataShown) : nullptr};
    if (!value.data) return {};
    if (value.type.IsArray()) {
        // The last element of an array counts as the newest: of 50 clusters with 3 elements, plot
        // 2 gets element 2 of cluster 49. An empty array gives an empty result.
        if (value.type.NumDims() != 1 || value.ArrayElementCount() < 1) return {};
        value = value.Element(int32_t(value.ArrayElementCount()) - 1);
    }
    // A single value belongs to plot 0; other plots get an empty result.
    if (!value.type.IsCluster()) return plot == 0 ? value : QXDataPtr();
    return plot >= 0 && uint32_t(plot) < value.type.NumElts() ? value.Element(plot) : QXDataPtr();
}
