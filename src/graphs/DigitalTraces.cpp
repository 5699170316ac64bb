// The work grows with the width of the plot area, not with the number of samples: changes within the same column of
// pixels are skipped.
#include "graphs/DigitalTraces.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <vector>

#include "QXManager/DrawProcs.h"
#include "QXManager/Fades.h"
#include "QXManager/Fonts.h"
#include "QXManager/Pens.h"
#include "QXManager/TextRecord.h"
#include "graphs/DigitalTexts.h"
#include "graphs/Graph.h"
#include "graphs/PlotLines.h"
#include "graphs/PlotTypesPriv.h"
#include "graphs/Scale.h"
#include "graphs/ScaleAttributes.h"
#include "qxrt/Numerics.h"
#include "windows/ClipScope.h"

// Collects the states as a set of bits, so their order and number don't matter. Low, tested with a
// mask, may be a mixture of L, T and V; the other plain levels need one state throughout. H with L
// gives Bus, H with Z gives Mixed. Values above kStateV count as kStateV, which also keeps the
// shift in range.
DigitalLevel ClassifyDigitalLevel(const uint8_t* states, int32_t count) {
    uint32_t seen = 0;
    for (int32_t i = 0; i < count; i++) seen |= 1u << std::min<uint32_t>(states[i], kStateV);
    constexpr uint32_t kLow = 1 << kStateL | 1 << kStateT | 1 << kStateV;
    // Must come before the test for Low, which an empty set would pass as well. Without states the
    // level is Bus.
    if (!seen) return DigitalLevel::Bus;
    if (!(seen & ~kLow)) return DigitalLevel::Low;
    if (seen == 1 << kStateH) return DigitalLevel::High;
    if (seen == 1 << kStateZ) return DigitalLevel::Floating;
    if (seen == 1 << kStateX) return DigitalLevel::Unknown;
    if (seen == 1 << kState0) return DigitalLevel::Zero;
    if (seen == 1 << kState1) return DigitalLevel::One;
    return seen & (1 << kState0 | 1 << kState1 | 1 << kStateZ) ? DigitalLevel::Mixed : DigitalLevel::Bus;
}

// Packed samples hold just zeros and ones, so comparing the whole value with 0 and with AllHigh is
// enough. Others are classified state by state.
DigitalLevel ClassifyDigitalLevel(const DigitalSamples& samples, int32_t sample) {
    if (!samples.isPacked) return ClassifyDigitalLevel(samples.first + sample * samples.stride, samples.lines);
    const uint32_t value = samples.ValueAt(sample);
    return !value ? DigitalLevel::Low : value == samples.AllHigh() ? DigitalLevel::High : DigitalLevel::Bus;
}

// Pixels for one unit of the y scale: 300 pixels for a range of 10 give 30. A scale whose minimum
// equals its maximum yields infinity or NaN here, which becomes 0.
double DigitalRowHeight(const ScaleMap& yScale) {
    const double height = std::fabs((double(yScale.pixelStart) - yScale.pixelEnd) / (yScale.maximum - yScale.minimum));
    return std::isfinite(height) ? height : 0;
}

Point32 DigitSize() {
    Point32 size;
    TMeasureText(reinterpret_cast<const uint8_t*>("0"), 1, gStandardFonts.application, &size);
    return size;
}

namespace {

constexpr int32_t kSlant = 3;  // pixels from the foot of an edge to its top

// Draws the trace of a plot from left to right. Where time runs the other way, the whole trace is mirrored.
class Trace {
public:
    Trace(int32_t top, int32_t bottom, bool slanted, const PlotData& plot, const DigitalFormat& format, bool highlight)
        : m_top(top),
          m_bottom(bottom),
          m_middle(top + static_cast<int32_t>((bottom - top + 0.5) * 0.5)),
          m_slant(slanted ? kSlant : 0),
          m_color(plot.color),
          m_trace(DigitalLook(plot).trace),
          m_highlight(highlight),
          m_format(format) {
        // m_digit is set by its initializer before this body runs. Text is given up for the whole
        // trace when the row isn't higher than a digit.
        m_hasText = format.code && bottom - top > m_digit.v;
        SelectPen(m_color);
    }
    // The collected lines have to be drawn here: this body runs before the members m_run and m_pen
    // are destroyed.
    ~Trace() { DrawRun(); }
    Trace(const Trace&) = delete;
    Trace& operator=(const Trace&) = delete;

    void Within(int32_t left, int32_t right) {  // texts stay between left and right
        m_left = left;
        m_right = right;
    }
    void Mirror(int32_t sum) {  // sum: of any x and its mirrored x
        m_sum = sum;
        m_isMirrored = true;
    }
    // Sets the state that the first DrawSegment takes its opening edge from. With the same level
    // there is no edge at x, except for a bus, which gets one for every segment.
    void Start(int32_t x, DigitalLevel level) {
        m_x = x;
        m_halfEdge = 0;
        m_level = level;
    }
    // Draws the value up to x, where it ends. A value without text has no states.
    void DrawSegment(int32_t x, DigitalLevel level, const uint8_t* states, int32_t count, bool isLast) {
        // A slanted edge reaches 1 pixel to each side of x (3 / 2). A segment shorter than 6
        // pixels ends in an upright edge instead, unless it is the last. Without a slant this is 0
        // in both cases.
        const int32_t half = !isLast && x - m_x < 2 * m_slant ? 0 : m_slant / 2;
        if (m_highlight) SelectPen(ColorOf(level));
        // The edge at the start of this segment is drawn only now, since its shape depends on the
        // levels on both sides. It uses m_x, m_halfEdge and m_level of the previous segment, so
        // these are updated at the very end.
        DrawEdge(level);
        // From x 10 to 30 with slanted edges on both sides, the level runs from 11 to 29, and the
        // next edge from 29 to 31. The maximum keeps a very short segment from running backwards.
        const int32_t from = m_x + m_halfEdge, to = std::max(x - half, from);
        ForEachLine(level, [&](int32_t y) { DrawLevel(y, from, to); });
        if (m_hasText && states) DrawText(x, states, count);
        m_x = x;
        m_halfEdge = half;
        m_level = level;
    }

private:
    static bool IsBus(DigitalLevel level) { return level == DigitalLevel::Bus || level == DigitalLevel::Mixed; }
    int32_t LineOf(DigitalLevel level) const {  // the upper one for a bus
        if (IsLowLevel(level)) return m_bottom;
        return level == DigitalLevel::Floating || level == DigitalLevel::Unknown ? m_middle : m_top;
    }
    // Calls the function once for a plain level and twice for a bus, first with the upper line and
    // then with the lower one.
    template <class Function>
    void ForEachLine(DigitalLevel level, const Function& function) const {
        function(LineOf(level));
        if (IsBus(level)) function(m_bottom);
    }
    bool IsThick() const { return m_trace == 3 && !m_slant; }

    bool IsDashed() const { return m_trace == 3 && m_slant; }
    // Lines collected so far belong to the old pen, so they are drawn before it changes.
    void SelectPen(uint32_t color) {
        constexpr int32_t kDashed = 2;
        DrawRun();
        SelectPlotPen(color, 0, IsDashed() ? kDashed : 0);
    }
    // Relies on the order of DigitalLevel: Zero, One and Mixed come last and keep the plot's
    // colour, as Floating does.
    uint32_t ColorOf(DigitalLevel level) const {  // low, high, unknown and bus levels are darker
        const bool isPlain = level == DigitalLevel::Floating || level >= DigitalLevel::Zero;
        uint32_t light, dark = m_color;
        if (!isPlain) DGetHilites(m_color, &light, &dark, 0.5, 0.5);
        return dark;
    }

    // Everything else in this class reckons from left to right. Mirroring happens only here, when
    // points are handed on for drawing.
    int32_t Place(int32_t x) const { return m_isMirrored ? m_sum - x : x; }
    // Adjoining lines are collected and drawn at once, since a trace has thousands of them.
    void Line(int32_t fromX, int32_t fromY, int32_t toX, int32_t toY) {
        const Point32 from = {fromY, Place(fromX)};
        // A line joins the run when it starts exactly where the last one ended. With a dashed pen
        // each line is a run of its own.
        const bool goesOn = !m_run.empty() && m_run.back().h == from.h && m_run.back().v == from.v && !IsDashed();
        if (!goesOn) {
            DrawRun();
            m_run.push_back(from);
        }
        m_run.push_back({toY, Place(toX)});
    }
    void DrawRun() {
        // Line adds a start and an end, so a run that isn't empty has at least two points. The
        // count passed is that of the lines: 3 points make 2 lines.
        if (!m_run.empty()) DPolyLine32(m_run.data(), static_cast<int32_t>(m_run.size()) - 1);
        m_run.clear();
    }
    void Fill(int32_t left, int32_t top, int32_t right, int32_t bottom) const {
        // The right side of a rectangle is exclusive, hence the + 1 on both sides. With a sum of
        // 100, the columns 10 and 11 (left 10, right 12) become 89 and 90, which is left 89, right
        // 91.
        if (m_isMirrored) {
            const int32_t other = Place(left) + 1;
            left = Place(right) + 1;
            right = other;
        }
        const Rect r = {static_cast<int16_t>(top), static_cast<int16_t>(left), static_cast<int16_t>(bottom),
                        static_cast<int16_t>(right)};
        DPaintRect(&r);
    }
    void DrawLevel(int32_t y, int32_t from, int32_t to) {
        const bool isThick = IsThick() || (y == m_bottom && m_trace == 1) || (y == m_top && m_trace == 2);
        if (!isThick) return Line(from, y, to, y);
        // A thick line is two pixels high. At the top it grows downwards and elsewhere upwards, so
        // it stays within the row.
        const int32_t upper = y == m_top ? y : y - 1;
        Fill(from, upper, to, upper + 2);
    }
    void DrawEdge(DigitalLevel level) {
        const int32_t from = LineOf(m_level), to = LineOf(level);
        // Low and Zero, for example, lie at the same height, so a change between them would be
        // invisible. A short upright tick of two pixels to either side marks it.
        if (level != m_level && from == to && !IsBus(level) && !IsBus(m_level)) {  // another state at the same height
            return Line(m_x, to - 2, m_x, to + 2);
        }
        // An equal level needs no edge on a single line. For a bus it does: DrawSegment is called
        // when the states change, and another value can have the same level.
        if (level == m_level && !IsBus(level)) return;
        // Thick edges are upright bars two pixels wide. Next to a bus the bar covers the full
        // height, otherwise just the way between the two levels; lower + 1 includes the lowest
        // pixel.
        if (IsThick()) {
            const int32_t upper = IsBus(level) || IsBus(m_level) ? m_top : std::min(from, to);
            const int32_t lower = IsBus(level) || IsBus(m_level) ? m_bottom : std::max(from, to);
            return Fill(m_x + m_halfEdge - 1, upper, m_x + m_halfEdge + 1, lower + 1);
        }
        const auto stroke = [&](int32_t fromY, int32_t toY) { Line(m_x - m_halfEdge, fromY, m_x + m_halfEdge, toY); };
        // When m_halfEdge is 0 both strokes fall onto the same column, and the cross becomes an
        // upright line.
        if (IsBus(level) && IsBus(m_level)) {  // the lines of the bus cross
            stroke(m_top, m_bottom);
            return stroke(m_bottom, m_top);
        }
        // Joins each line on the left with each one on the right. From Low to Bus that is two
        // strokes, both from the bottom: one to the top and one along the bottom. Between two
        // single lines it is one stroke.
        ForEachLine(m_level, [&](int32_t fromY) { ForEachLine(level, [&](int32_t toY) { stroke(fromY, toY); }); });
    }
    void DrawText(int32_t x, const uint8_t* states, int32_t count) const {
        if (x - m_x <= 2 * m_digit.h) return;  // no room even for one digit
        // Mirroring swaps the ends, so they are put in order again. Cutting them to the visible
        // area centres the text in the part of the segment that can be seen.
        const auto [first, last] = std::minmax({Place(m_x), Place(x)});
        const int32_t left = std::max(first, m_left), right = std::min(last, m_right);
        const std::string text = FormatDigitalStates(states, count, m_format);
        // One digit's width is kept as a margin: with digits 7 pixels wide, a text of two needs
        // more than 21 pixels. A text that doesn't fit is left out, not shortened.
        if (text.empty() || (static_cast<int64_t>(text.size()) + 1) * m_digit.h >= right - left) return;
        const int32_t top = m_top + (m_bottom - m_top - m_digit.v) / 2;
        const Rect r = {static_cast<int16_t>(top), static_cast<int16_t>(left), static_cast<int16_t>(top + m_digit.v),
                        static_cast<int16_t>(right)};
        DDrawTextInRect(&r, kAlignCenter, reinterpret_cast<const uint8_t*>(text.data()),
                        static_cast<int32_t>(text.size()), gStandardFonts.application,
                        m_color | uint64_t{kNoPlotColor} << 32);
    }

    int32_t m_top, m_bottom, m_middle, m_slant;
    uint32_t m_color;
    int32_t m_trace;
    bool m_highlight, m_hasText;
    DigitalFormat m_format;
    // Declared before m_pen and used by the constructor's body, so the font is measured once for
    // each trace and not for each text.
    const Point32 m_digit = DigitSize();
    const PenScope m_pen;
    bool m_isMirrored = false;
    int32_t m_sum = 0, m_left = 0, m_right = 0;
    int32_t m_x = 0, m_halfEdge = 0;  // where the last segment ended, and half the width of the edge there
    DigitalLevel m_level = DigitalLevel::Low;
    std::vector<Point32> m_run;  // adjoining lines that aren't drawn yet
};

// The places of samples along the x scale, from left to right in the order of time.
struct Columns {
    double width = 0, first = 0;  // the width of a sample; the pixel of position 0
    int32_t left = 0, right = 0;
    bool isMirrored = false;

    // Mirrored means that later samples lie further left on the screen, through a negative Dx or a
    // reversed scale. Width and first are then turned round about left + right, the same sum that
    // DrawTrace gives to Trace::Mirror, so both undo each other.
    Columns(const ScaleMap& scale, const DigitalBaseType& plots, int32_t alignment) {
        const double perUnit = (double(scale.pixelEnd) - scale.pixelStart) / (scale.maximum - scale.minimum);
        const auto [one, other] = std::minmax({scale.pixelStart, scale.pixelEnd});
        left = std::clamp(one, -kPixelLimit, kPixelLimit);
        right = std::clamp(other, -kPixelLimit, kPixelLimit);
        width = perUnit * plots.Dx();
        first = (plots.X0() - scale.minimum) * perUnit + scale.pixelStart;
        if (width < 0) {
            isMirrored = true;
            width = -width;
            first = left + right - first;
        }
        // The 0.5 makes the later cast to an integer round to the nearest pixel. The shift for the
        // alignment is in whole pixels: a width of 10.7 shifts by 10 or by 5. It follows the
        // mirroring, so that it always goes towards earlier time.
        first += 0.5 - (alignment == 0 ? std::trunc(width) : alignment == 1 ? std::trunc(width * 0.5) : 0);
    }
    // Must hold before XOf or PositionAt is used. A scale without a range gives infinite or
    // undefined values, and a width of 0 would make PositionAt divide by zero.
    bool IsSound() const { return std::isfinite(first) && std::isfinite(width) && width > 0 && left < right; }
    double XOf(int64_t position) const { return static_cast<double>(position) * width + first; }
    double PositionAt(int32_t x) const { return (x - first) / width; }
};

// The next sample between from and end whose states differ from those of the reference; end when there is none.
int32_t NextChange(const DigitalSamples& samples, int32_t reference, int32_t from, int32_t end) {
    if (samples.isPacked) {
        const uint32_t value = samples.ValueAt(reference);
        while (from < end && samples.ValueAt(from) == value) from++;
        return from;
    }
    const auto size = static_cast<size_t>(samples.lines);
    const uint8_t* const states = samples.first + reference * samples.stride;
    // A single line is by far the cheapest case: one byte is compared for each sample.
    if (size == 1) {
        const uint8_t state = *states;
        const uint8_t* at = samples.first + from * samples.stride;
        for (; from < end && *at == state; at += samples.stride) from++;
        return from;
    }
    // The number of samples that are compared at once.
    constexpr int32_t kRun = 4096;
    const auto rowAt = [&](int32_t sample) { return samples.first + sample * samples.stride; };
    while (from < end && !std::memcmp(rowAt(from), states, size)) {
        // Compares the rows with themselves, moved by one row. If from is 100 and end 105, rows
        // 100 to 103 are compared with 101 to 104; when they match, every row equals its neighbour
        // and so the reference, and from moves to 105. This needs rows without gaps, hence the
        // test of the stride.
        const int32_t run = std::min(kRun, end - from - 1);
        const bool isSame = run > 0 && samples.stride == static_cast<ptrdiff_t>(size) &&
                            !std::memcmp(rowAt(from), rowAt(from + 1), size * static_cast<size_t>(run));
        from += isSame ? run + 1 : 1;
        if (isSame || run <= 0) continue;
        // The block holds a difference, or its rows have gaps, so it is searched row by row. When
        // all its rows match after all, the outer loop goes on with the next block.
        for (const int32_t stop = from + run; from < stop && !std::memcmp(rowAt(from), states, size);) from++;
    }
    return from;
}

// Draws the trace of a plot or a bus. The source knows the states, and where they change.
template <class Source>
void DrawTrace(Trace& trace, const Columns& columns, const DigitalBaseType& plots, int32_t slant,
               const Source& source) {
    // The limits and the mirroring must be set before the first segment is drawn. The range of
    // columns must be sound, which the callers check.
    trace.Within(columns.left, columns.right);
    if (columns.isMirrored) trace.Mirror(columns.left + columns.right);
    const auto xOf = [&](int32_t sample) { return columns.XOf(plots.PositionOfSample(sample)); };
    const int32_t count = plots.SampleCount();
    // Begins with the last sample before the area.
    int32_t shown = std::max(plots.NextSampleAt(columns.PositionAt(columns.left), -1) - 1, 0);
    // Kept as a double until it is compared with the area, since a sample far outside may have an
    // x that no int32_t can hold.
    const double firstX = xOf(shown);
    if (firstX >= columns.right + 1.0) return;
    // A trace that begins left of the area starts a little further out, so that the opening edge,
    // which a bus gets even here, stays out of sight.
    trace.Start(firstX < columns.left ? columns.left - slant - 2 : static_cast<int32_t>(firstX), source.LevelOf(shown));
    // Samples from here on lie beyond the right side, so changes among them aren't looked for.
    const int32_t end = plots.NextSampleAt(columns.PositionAt(columns.right + 1), shown);
    // Each round finds where the shown states end, draws them up to there, and then makes the new
    // ones the shown states. The part after the last change is drawn below the loop.
    for (int32_t next = shown + 1; (next = source.NextChange(shown, next, end)) < end;) {
        const auto x = static_cast<int32_t>(std::min(xOf(next), double(columns.right)));
        source.Draw(trace, x, shown, false);
        shown = next;
        // The last change in a column of pixels must be drawn: its state may last for long.
        next = std::max(std::min(plots.NextSampleAt(columns.PositionAt(x + 1), next), end) - 1, next + 1);
    }
    // With more samples to the right, the last value fills the area to its side. Otherwise it ends
    // one sample width after the start of the last sample.
    const double last = end < count ? columns.right : std::min(xOf(count - 1) + columns.width, double(columns.right));
    if (last >= columns.left) source.Draw(trace, static_cast<int32_t>(last), shown, true);
}

// One of the two sources for DrawTrace, which expects LevelOf, NextChange and Draw from both. It
// refers to samples of the caller, which must outlive it.
struct PlotSource {
    const DigitalSamples& samples;

    DigitalLevel LevelOf(int32_t sample) const { return ClassifyDigitalLevel(samples, sample); }
    int32_t NextChange(int32_t reference, int32_t from, int32_t end) const {
        return ::NextChange(samples, reference, from, end);
    }
    void Draw(Trace& trace, int32_t x, int32_t sample, bool isLast) const {
        uint8_t buffer[DigitalSamples::kMostPackedLines];
        trace.DrawSegment(x, LevelOf(sample), samples.StatesAt(sample, buffer), samples.lines, isLast);
    }
};

// Treats the first lines of several plots as one value. Beyond the shortest plot the bus has no
// states, and so is drawn as a bus without text.
struct BusSource {
    const BusRecord& bus;
    GraphTypeObject& plots;
    std::vector<DigitalSamples> lines;
    int32_t sampleCount = INT32_MAX;  // the number of samples that all plots of the bus have

    BusSource(const BusRecord& record, GraphTypeObject& all) : bus(record), plots(all) {
        for (int32_t i = 0; i < ItemCount(bus.plotIndexes); i++) {
            const int32_t plot = (*bus.plotIndexes)->items[i];
            const DigitalBaseType* const owner = plots.DigitalPlots(plot);
            // A plot without an owner or samples makes the count 0, which leaves the entire bus
            // without states, as GetBusStates does.
            sampleCount = owner ? std::min(sampleCount, owner->SampleCount()) : 0;
            if (!sampleCount) return;
            lines.push_back(owner->GetPlotSamples(plot - owner->FirstPlot()));
            // Matches GetBusStates, which reads one state of each plot. Otherwise changes in
            // further lines would be drawn as changes of the bus.
            lines.back().lines = std::min(lines.back().lines, 1);  // only the first line of each plot counts
        }
    }
    std::vector<uint8_t> StatesOf(int32_t sample) const { return GetBusStates(bus, plots, sample); }
    DigitalLevel LevelOf(int32_t sample) const {
        const std::vector<uint8_t> states = StatesOf(sample);
        return ClassifyDigitalLevel(states.data(), static_cast<int32_t>(states.size()));
    }
    int32_t NextChange(int32_t reference, int32_t from, int32_t end) const {
        // Past the shortest plot there are no states left to change. If just from lies past it,
        // that is itself a change, from a value to none.
        if (reference >= sampleCount) return end;
        if (from >= sampleCount) return from;
        end = std::min(end, sampleCount);
        // Each line searches only up to the earliest change found so far: with changes at 70, 55
        // and 90, end becomes 70, then 55, and stays there. Without a change the result is the
        // smaller of end and sampleCount, where the value may stop.
        for (const DigitalSamples& line : lines) end = ::NextChange(line, reference, from, end);
        return end;
    }
    void Draw(Trace& trace, int32_t x, int32_t sample, bool isLast) const {
        const std::vector<uint8_t> states = StatesOf(sample);
        const auto count = static_cast<int32_t>(states.size());
        trace.DrawSegment(x, ClassifyDigitalLevel(states.data(), count), states.data(), count, isLast);
    }
};

// Finds the highest and the lowest pixel of a row. False when the row has no height.
bool PlaceRow(const ScaleMap& scale, int32_t row, int32_t* top, int32_t* bottom) {
    const double height = DigitalRowHeight(scale), value = row;
    if (!(height > 0)) return false;
    int32_t middle;
    ScaleMapValuesToPixels32(scale, kNumDouble, &value, 0, 1, &middle, 0);
    if (std::abs(middle) >= kPixelLimit) return false;
    // Leaves 3 pixels free above and below: a row 30 pixels high reaches 12 pixels to either side
    // of its middle. In very low rows half is 0, and both lines coincide.
    const auto half = static_cast<int32_t>(std::clamp(height * 0.5 - 3, 0.0, double(kPixelLimit)));
    *top = middle - half;
    *bottom = middle + half;
    return true;
}

}  // namespace

// A hidden plot, one without samples, and one whose row is 0 aren't drawn. The x scale is that of
// the first plot of this object, since its plots share their sample positions; the y scale is the
// plot's own.
void DigitalBaseType::Render(int32_t plot) {
    PlotData* const record = OwnsPlot(plot) && m_sampleCount ? PlotPrivateData(*this, plot) : nullptr;
    const int32_t row = record && !(record->flags & PlotData::kHidden) ? RowOfDigitalPlot(plot) : 0;
    if (!row) return;
    const Scale *const xScale = GetPlotScale(kXScalePart, m_firstPlot), *const yScale = GetPlotScale(kYScalePart, plot);
    int32_t top, bottom;
    if (!xScale || !yScale || !PlaceRow(yScale->map, row, &top, &bottom)) return;
    const DigitalLook look(*record);
    const Columns columns(xScale->map, *this, look.alignment);
    if (!columns.IsSound()) return;
    DigitalFormat format = DigitalFormatOf(*record);
    // On the trace a fixed-point value is written as an unsigned integer. TextOfSample still uses
    // the fixed-point format.
    if (format.code == DigitalFormat::kFixedPoint) format.code = DigitalFormat::kUnsigned;
    // Must exist before the trace, which copies the colour of the record in its constructor.
    const PrintPlotColour printed(&record->color);
    const bool slanted = m_showsBus && look.edges;
    Trace trace(top, bottom, slanted, *record, format, m_graph->objFlags & kGraphHighlightStates);
    const DigitalSamples samples = GetPlotSamples(plot - m_firstPlot);
    DrawTrace(trace, columns, *this, slanted ? kSlant : 0, PlotSource{samples});
}

// The first plot stands for the bus: it supplies both scales and the positions of the samples.
// Colour, look and format come from the bus's own record.
void RenderDigitalBus(StdGraph* graph, int32_t bus, GraphTypeObject& plots) {
    BusRecord* const record = graph->graphData ? ItemAt(graph->graphData->buses, bus) : nullptr;
    const int32_t* const first = record ? ItemAt(record->plotIndexes, 0) : nullptr;
    if (!first || record->pData.flags & PlotData::kHidden) return;
    GraphTypeObject& all = plots.Outermost();
    const DigitalBaseType* const owner = all.DigitalPlots(*first);
    // Buses are numbered downwards from -2, below the numbers of plots: bus 0 is -2 and bus 3 is
    // -5. DrawLegendSample turns this round.
    const int32_t row = all.RowOfDigitalPlot(-2 - bus);
    if (!owner || !owner->IsPerLine() || !owner->SampleCount() || !row) return;
    const Scale *const xScale = all.GetPlotScale(kXScalePart, *first), *const yScale =
                                                                           all.GetPlotScale(kYScalePart, *first);
    int32_t top, bottom;
    if (!xScale || !yScale || !PlaceRow(yScale->map, row, &top, &bottom)) return;
    const DigitalLook look(record->pData);
    const Columns columns(xScale->map, *owner, look.alignment);
    if (!columns.IsSound()) return;
    const PrintPlotColour printed(&record->pData.color);
    Trace trace(top, bottom, look.edges, record->pData, DigitalFormatOf(record->pData),
                graph->objFlags & kGraphHighlightStates);
    DrawTrace(trace, columns, *owner, look.edges ? kSlant : 0, BusSource(*record, all));
}

// Draws a square wave.
void DigitalBaseType::DrawLegendSample(int32_t plot, const Rect& r) {
    constexpr int32_t kStep = 8;
    if (!m_graphData || !m_graphData->plots) return;
    BusRecord* const bus = plot < kNoPlot ? ItemAt(m_graphData->buses, -2 - int64_t{plot}) : nullptr;
    PlotData* record = bus ? &bus->pData : ItemAt(m_graphData->plots, plot);
    // A graph that doesn't list buses draws the sample in the look of the bus's first plot, unless
    // the last y scale shows the lines apart. A missing entry counts as not apart.
    if (bus && !GraphListsBuses(m_graph)) {
        int32_t yScales = 0;
        CountScalesByKind(m_graph, nullptr, &yScales, nullptr);
        ScaleAttrEntry* entry = nullptr;
        FindPlotAttrEntry(m_graph, kYScalePart, yScales - 1, &entry);
        const int32_t* const first = ItemAt(bus->plotIndexes, 0);
        if (first && !(entry && entry->flags & ScaleAttrEntry::kLinesApart))
            record = ItemAt(m_graphData->plots, *first);
    }
    if (!record) return;
    const Rect area = InsetRect(r, 2);
    {
        const ClipScope clipped(area);
        const DigitalLook look(*record);
        const PrintPlotColour printed(&record->color);
        Trace trace(area.top + 2, area.bottom - 3, m_showsBus && look.edges, *record, {}, false);
        // Shows the alignment too: with the area's left at 10, the wave begins at 2, 6 or 10.
        int32_t x = area.left - (look.alignment == 0 ? kStep : look.alignment == 1 ? kStep / 2 : 0);
        trace.Start(x, DigitalLevel::Low);
        // Goes on for up to one step past the right side, so that the wave fills the area. The
        // clipping cuts off the rest.
        for (bool isHigh = false; (x += kStep) < area.right + kStep; isHigh = !isHigh) {
            trace.DrawSegment(x, isHigh ? DigitalLevel::High : DigitalLevel::Low, nullptr, 0, false);
        }
    }
    // Comes after the block, where the clipping has ended, because it covers the whole of r and
    // not just the inset area.
    if (record->flags & PlotData::kHidden) DGrayOutRect(&r, 0xE2E2E2);
}
