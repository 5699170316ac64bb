// A waveform of ten million values is read once, at the speed of memory. The first sample of each column of pixels is
// computed, not searched. Within a column, vector instructions find the extremes and which of them came first.
#include "graphs/PlotMapping.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>
#include <vector>

#include "QXManager/Images.h"
#include "QXManager/PostScript.h"
#include "graphs/PlotDrawing.h"
#include "mgcore/ATime128.h"
#include "mgcore/DebugStream.h"
#include "mgcore/Numerics.h"
#include "qxrt/Errors.h"
#include "tdcore/TDKinds.h"

// Time stamps are told apart before the numeric code is looked at. Numeric codes above
// kNumExtended become 0, so callers needn't know which of them lie beyond the plottable ones.
int32_t PlotTypeCode(const TDImpPtr& type) {
    if (type.IsTimestamp()) return kTimeStampCode;
    return type.BasicNumericCode() <= kNumExtended ? type.BasicNumericCode() : 0;
}

namespace {

// These two structs hold no data. As template argument T they name a format in memory, and
// NumberOf gives the type in which values of that format are compared.
struct Extended {};  // numbers of type extended, which are compared as doubles
struct Time {};      // time stamps, which are compared as numbers of 128 bits
template <class T>
struct NumberOf {
    using Type = T;
};
template <>
struct NumberOf<Extended> {
    using Type = double;
};
template <>
struct NumberOf<Time> {
    using Type = __int128;
};

// Copying the bytes instead of casting the pointer lets plain numbers and time stamps lie at any
// address, aligned or not.
template <class T>
typename NumberOf<T>::Type Load(const uint8_t* at) {
    typename NumberOf<T>::Type value;
    if constexpr (std::is_same_v<T, Extended>) {
        ConvertNum(kNumExtended, at, kNumDouble, &value);
    } else if constexpr (std::is_same_v<T, Time>) {
        ATime128 time;
        std::memcpy(&time, at, sizeof time);
        // The seconds form the upper 64 bits and the fraction the lower, so comparing the numbers
        // compares the times. Half a second before zero has seconds -1 and fraction 2^63, which
        // gives -2^64 + 2^63 = -2^63; times 2^-64 that is -0.5.
        value = static_cast<__int128>(static_cast<unsigned __int128>(static_cast<uint64_t>(time.seconds)) << 64 |
                                      time.fraction);
    } else {
        std::memcpy(&value, at, sizeof value);
    }
    return value;
}

template <class T>
constexpr bool IsReal = std::is_floating_point_v<T>;

// A comparison with NaN is false and infinity exceeds max(), so one test turns down both.
// Integers, those of 128 bits included, always count.
template <class T>
bool Counts(T value) {
    if constexpr (IsReal<T>) return std::fabs(value) <= std::numeric_limits<T>::max();
    return true;
}

// Calls function with a null pointer of the values' type. False for a type that can't be plotted.
template <class Function>
bool WithValueType(int32_t code, const Function& function) {
    // The pointer just carries the type into a generic lambda, which names it as T. The comma
    // drops the lambda's own result, so true means no more than that the code was known.
    switch (code) {
        case kNumI8:
            return function(static_cast<int8_t*>(nullptr)), true;
        case kNumI16:
            return function(static_cast<int16_t*>(nullptr)), true;
        case kNumI32:
            return function(static_cast<int32_t*>(nullptr)), true;
        case kNumI64:
            return function(static_cast<int64_t*>(nullptr)), true;
        case kNumU8:
            return function(static_cast<uint8_t*>(nullptr)), true;
        case kNumU16:
            return function(static_cast<uint16_t*>(nullptr)), true;
        case kNumU32:
            return function(static_cast<uint32_t*>(nullptr)), true;
        case kNumU64:
            return function(static_cast<uint64_t*>(nullptr)), true;
        case kNumSingle:
            return function(static_cast<float*>(nullptr)), true;
        case kNumDouble:
            return function(static_cast<double*>(nullptr)), true;
        case kNumExtended:
            return function(static_cast<Extended*>(nullptr)), true;
        case kTimeStampCode:
            return function(static_cast<Time*>(nullptr)), true;
    }
    return false;
}

}  // namespace

// Without values, or with an unknown type, out is filled with zeros, so callers get defined
// numbers in any case. Time stamps are multiplied by 2^-64 to become seconds. Integers beyond 2^53
// may be rounded to what a double can hold.
void ValueRun::Read(int64_t index, int32_t count, double* out) const {
    const bool known = first && WithValueType(typeCode, [&]<class T>(T*) {
                           constexpr double kUnit = std::is_same_v<T, Time> ? 0x1p-64 : 1;
                           for (int32_t i = 0; i < count; i++)
                               out[i] = static_cast<double>(Load<T>(At(index + i))) * kUnit;
                       });
    if (!known) std::fill_n(out, count, 0);
}

namespace {

// The least and the largest value. least > most: no value counts.
template <class T>
struct Extremes {
    T least, most;

    // Starts as an inverted range, with least at the top of the type and most at the bottom, so
    // the first value added sets both without a special case. For __int128 the ends are built by
    // hand, since numeric_limits need not support it: 1 << 127 is the lowest value and its
    // complement the highest.
    constexpr Extremes() {
        if constexpr (IsReal<T>) {
            least = std::numeric_limits<T>::infinity();
            most = -least;
        } else if constexpr (std::is_same_v<T, __int128>) {
            most = static_cast<T>(static_cast<unsigned __int128>(1) << 127);
            least = ~most;
        } else {
            least = std::numeric_limits<T>::max();
            most = std::numeric_limits<T>::min();
        }
    }
    void Add(T value) {
        least = value < least ? value : least;
        most = value > most ? value : most;
    }
    bool IsEmpty() const { return least > most; }
};

// The slow way, one value at a time. It serves any stride and any of the types, and its test can
// leave out single values, which the vector code below can't do.
template <class T, class Test>
Extremes<typename NumberOf<T>::Type> ExtremesOfEach(const ValueRun& values, int64_t begin, int64_t end, Test test) {
    Extremes<typename NumberOf<T>::Type> found;
    for (int64_t i = begin; i < end; i++) {
        const auto value = Load<T>(values.At(i));
        if (test(value)) found.Add(value);
    }
    return found;
}

// Finds the extremes of adjacent values. Comparisons with NaN are false, so NaN never becomes an extreme; infinite
// values do.
template <class T>
Extremes<T> ExtremesOfVectors(const uint8_t* at, int64_t count) {
    typedef T Vector __attribute__((vector_size(16)));
    // A round takes four vectors of 16 bytes: 16 floats, or 64 numbers of 8 bits. A chain depends
    // only on its own earlier results, so the processor can work on the four side by side.
    constexpr int64_t kLanes = 16 / sizeof(T), kChains = 4;
    Extremes<T> found;
    Vector least[kChains], most[kChains];
    for (int64_t chain = 0; chain < kChains; chain++) {
        // Subtracting a zero vector spreads the single start value over the lanes.
        least[chain] = found.least - Vector{};
        most[chain] = found.most - Vector{};
    }
    int64_t i = 0;
    for (; i + kChains * kLanes <= count; i += kChains * kLanes) {
        for (int64_t chain = 0; chain < kChains; chain++) {
            Vector value;
            std::memcpy(&value, at + (i + chain * kLanes) * static_cast<int64_t>(sizeof(T)), sizeof value);
            // Comparison and choice work lane by lane. The old extreme must stay in the branch for
            // false, since that is where a NaN ends up.
            least[chain] = value < least[chain] ? value : least[chain];
            most[chain] = value > most[chain] ? value : most[chain];
        }
    }
    for (int64_t chain = 0; chain < kChains; chain++) {
        for (int64_t lane = 0; lane < kLanes; lane++) {
            found.least = std::min(found.least, least[chain][lane]);
            found.most = std::max(found.most, most[chain][lane]);
        }
    }
    // Less than a round is left over, at most 15 floats, and is added singly. If there was no full
    // round, the vectors still held their start values, which change nothing when merged.
    for (; i < count; i++) found.Add(Load<T>(at + i * static_cast<int64_t>(sizeof(T))));
    return found;
}

// Plain numbers that lie side by side take the quick way, and are read again singly if an infinite
// value turned up. For 1, 2, infinity the first pass finds 1 and infinity, the second 1 and 2. A
// block with nothing but NaN stays empty and needs no second pass.
template <class T>
Extremes<typename NumberOf<T>::Type> ExtremesOf(const ValueRun& values, int64_t begin, int64_t end) {
    const auto all = [&] { return ExtremesOfEach<T>(values, begin, end, [](auto value) { return Counts(value); }); };
    if constexpr (std::is_arithmetic_v<T>) {
        if (values.stride != sizeof(T)) return all();
        const auto found = ExtremesOfVectors<T>(values.At(begin), end - begin);
        if (found.IsEmpty() || (Counts(found.least) && Counts(found.most))) return found;
    }
    return all();
}

// What is drawn of the samples in a column of pixels.
template <class Number>
struct Column {
    bool isEmpty = true;
    Number first{}, second{};  // the extremes in the order of the samples; if they are equal, one point is drawn
};

// Remembers in which block each extreme first appeared, instead of a position for every value. The
// order of the two blocks then gives the order of the extremes, and a closer look is needed only
// when both come from one block. There must be at least one sample; end is exclusive.
template <class T>
Column<typename NumberOf<T>::Type> ReadColumn(const ValueRun& values, int64_t begin, int64_t end) {
    using Number = typename NumberOf<T>::Type;
    constexpr int64_t kBlock = 512;
    Extremes<Number> range;
    int64_t leastBlock = begin, mostBlock = begin;
    for (int64_t block = begin; block < end; block += kBlock) {
        const Extremes<Number> found = ExtremesOf<T>(values, block, std::min(block + kBlock, end));
        if (found.IsEmpty()) continue;
        // The strict comparison keeps the earliest block, so a later equal value doesn't move it.
        // Both tests must come before range.Add, which replaces the extremes they compare with.
        if (range.IsEmpty() || found.least < range.least) leastBlock = block;
        if (range.IsEmpty() || found.most > range.most) mostBlock = block;
        range.Add(found.least);
        range.Add(found.most);
    }
    // An infinite value counts only at the beginning of a column.
    if constexpr (IsReal<Number>) {
        // Leading NaN are passed over to find the value the column opens with. If there is nothing
        // else, the column is empty.
        int64_t opening = begin;
        while (opening < end && std::isnan(Load<T>(values.At(opening)))) opening++;
        if (opening == end) return {};
        const Number value = Load<T>(values.At(opening));
        // The infinite value is paired with the extreme farthest from it: infinity, 3, 7 gives
        // infinity and 3. Without a finite value it is paired with itself, so one point is drawn.
        if (!Counts(value)) return {false, value, range.IsEmpty() ? value : value > 0 ? range.least : range.most};
    }
    // The range isn't empty here: integers all count, and a column of real numbers that opens with
    // an infinite value or holds only NaN has returned already.
    bool mostIsFirst = mostBlock < leastBlock;
    if (mostBlock == leastBlock) {
        // The first sample equal to either extreme decides, and it lies within this block. For 5,
        // 9, 1, 9 the loop stops at the first 9, so the order is 9, 1.
        for (int64_t i = leastBlock; i < end; i++) {
            const Number value = Load<T>(values.At(i));
            mostIsFirst = value == range.most;
            if (mostIsFirst || value == range.least) break;
        }
    }
    if (mostIsFirst) return {false, range.most, range.least};
    return {false, range.least, range.most};
}

// Computes the column of pixels of each sample in a waveform.
class Columns {
public:
    // Turns the scale into a straight line over the sample number. A scale from 0 to 100 on pixels
    // 50 to 250 has the factor 2, so with origin 10 and step 0.5, sample 0 lies at 70 and each
    // further one a pixel on. m_step is negative when just one of the scale and the series runs
    // backwards.
    Columns(const ScaleMap& scale, double origin, double step, int64_t count) : m_count(count) {
        const double factor =
            (static_cast<double>(scale.pixelEnd) - scale.pixelStart) / (scale.maximum - scale.minimum);
        m_first = (origin - scale.minimum) * factor + scale.pixelStart;
        m_step = step * factor;
    }
    int32_t Of(int64_t sample) const {
        const double position = m_first + static_cast<double>(sample) * m_step;
        // NaN is caught first because clamp would let it through. The limit then keeps the cast
        // within int32_t.
        if (std::isnan(position)) return gapMarker;
        return static_cast<int32_t>(std::round(std::clamp<double>(position, -kPixelLimit, kPixelLimit)));
    }
    int64_t EndOf(int64_t sample) const {  // the next sample in another column
        const int32_t column = Of(sample);
        if (Of(m_count - 1) == column) return m_count;  // the columns only ever ascend, or only ever descend
        // The border is the half pixel behind this column, turned back into a sample number. With
        // m_first 70 and m_step 0.3, column 70 ends at 0.5 / 0.3 = 1.67. The cast makes that 1,
        // and the last loop moves on to 2, because sample 1 at 70.3 still rounds to 70 and sample
        // 2 at 70.6 to 71.
        const double border = (column + std::copysign(0.5, m_step) - m_first) / m_step;
        int64_t end = border < static_cast<double>(m_count) ? static_cast<int64_t>(std::max(border, 0.0)) : m_count;
        // At least one sample is taken, so the loop in DecimatePlot moves forward whatever the
        // rounding did.
        end = std::clamp(end, sample + 1, m_count);
        // Rounding errors may put the computed end a little too far.
        while (end > sample + 1 && Of(end - 1) != column) end--;
        while (end < m_count && Of(end) == column) end++;
        return end;
    }

private:
    int64_t m_count;
    // The unrounded pixel of sample 0, and the distance in pixels from one sample to the next.
    double m_first, m_step;
};

template <class Number>
int32_t PixelOf(const ScaleMap& scale, Number value) {
    int32_t pixel = gapMarker;
    if constexpr (std::is_same_v<Number, __int128>) {
        // The number of 128 bits serves for comparing; for the scale it is turned back into
        // seconds.
        const auto seconds = static_cast<double>(value) * 0x1p-64;
        ScaleMapValuesToPixels32(scale, kNumDouble, &seconds, 0, 1, &pixel, 0);
    } else {
        // The code is computed from sign and size: uint16_t gives 5 + 1 = 6, int64_t gives 1 + 3 =
        // 4. This rests on the integer codes running from 1 to 4 for signed and from 5 to 8 for
        // unsigned types, in order of size. Extended values arrive here as doubles and are mapped
        // as such.
        constexpr int32_t kCode = IsReal<Number> ? (sizeof(Number) == 4 ? kNumSingle : kNumDouble)
                                                 : (std::is_signed_v<Number> ? 1 : 5) + __builtin_ctz(sizeof(Number));
        ScaleMapValuesToPixels32(scale, kCode, &value, 0, 1, &pixel, 0);
    }
    return pixel;
}

}  // namespace

// Goes from column to column and collects at most two points for each. They are gathered in a
// vector first, because their number is known only at the end; CompactPointList then thins them
// further.
MgErr DecimatePlot(const ScaleMap& xScale, const ScaleMap& yScale, PlotData* plot, const ValueRun& values,
                   int32_t count, double origin, double step) {
    if (count < 1) {
        DbgMsg(kDWarnInternal) << "decimating empty plot";
        return kErrNone;
    }
    if (!values.first) return kErrUnusable;
    std::vector<Point32> points;
    const Columns columns(xScale, origin, step, count);
    const bool known = WithValueType(values.typeCode, [&]<class T>(T*) {
        for (int64_t begin = 0, end; begin < count; begin = end) {
            end = columns.EndOf(begin);
            const int32_t column = columns.Of(begin);
            const auto shown = ReadColumn<T>(values, begin, end);
            if (shown.isEmpty) {
                // A column without values breaks the line with one gap point. None is added at the
                // start of the plot or right after another gap, where there is no line to break.
                if (!points.empty() && points.back().v != gapMarker) points.push_back({gapMarker, column});
                continue;
            }
            const int32_t first = PixelOf(yScale, shown.first), second = PixelOf(yScale, shown.second);
            points.push_back({first, column});
            if (second != first) points.push_back({second, column});
        }
    });
    if (!known) DbgMsg(kDWarn) << "bad typecode";
    if (const MgErr err = SetPointCount(plot, static_cast<int32_t>(points.size()))) return err;
    std::copy(points.begin(), points.end(), (*plot->mapped)->items);
    return CompactPointList(plot);
}

MgErr MapWaveformPlot(const ScaleMap& givenX, const ScaleMap& givenY, PlotData* plot, const ValueRun& values,
                      int32_t count, double origin, double step) {
    if (count <= 0) return SetPointCount(plot, 0);
    if (!values.first) return kErrUnusable;
    ScaleMap xScale = givenX, yScale = givenY;
    if (DrawingToPrinter()) ScaleMapsForPrinter(&xScale, &yScale);

    // Widened to 64 bits before subtracting, so that scale ends far apart don't overflow.
    const int64_t width = std::abs(int64_t{xScale.pixelEnd} - xScale.pixelStart);
    // Long means more than ten samples for a pixel: on 200 pixels, 2000 samples are not long and
    // 2001 are.
    const bool isLong = xScale.mappingMode == kLinearMapping && count > 10 * width;
    // A plot that fills to another plot, or is marked kReferenced, keeps one point for each
    // sample, however long it is.
    const bool reduces = isLong && plot->fillStyle < kFillToPlot && !(plot->plotFlags & PlotData::kReferenced);
    // With a point style or bars, the extremes alone won't do. Such a plot has all its samples
    // mapped below and loses only repeated points.
    if (reduces && !plot->pointStyle && !(plot->fillStyle & kBarWidth)) {
        return DecimatePlot(xScale, yScale, plot, values, count, origin, step);
    }
    if (const MgErr err = SetPointCount(plot, count)) return err;
    Point32* const points = (*plot->mapped)->items;
    // Both calls write into the same array, the first the h and the second the v fields, stepping
    // by the size of a point.
    ScaleMapValueRunToPixels(xScale, static_cast<size_t>(count), &points->h, sizeof *points, origin, step);
    ScaleMapValuesToPixels32(yScale, values.typeCode, values.first, values.stride, static_cast<size_t>(count),
                             &points->v, sizeof *points);
    return reduces ? RemoveDuplicatePoints(plot) : MgErr{kErrNone};
}

MgErr MapXYPlot(const ScaleMap& givenX, const ScaleMap& givenY, PlotData* plot, const ValueRun& xValues,
                const ValueRun& yValues, int32_t count) {
    if (count < 0) DbgMsg(kDWarn) << "negative point count";
    if (count <= 0) return SetPointCount(plot, 0);
    if (!xValues.first || !yValues.first) return kErrUnusable;
    if (const MgErr err = SetPointCount(plot, count)) return err;
    ScaleMap xScale = givenX, yScale = givenY;
    if (DrawingToPrinter()) ScaleMapsForPrinter(&xScale, &yScale);
    // Fetched after SetPointCount, since resizing may move the block.
    Point32* const points = (*plot->mapped)->items;
    ScaleMapValuesToPixels32(xScale, xValues.typeCode, xValues.first, xValues.stride, static_cast<size_t>(count),
                             &points->h, sizeof *points);
    ScaleMapValuesToPixels32(yScale, yValues.typeCode, yValues.first, yValues.stride, static_cast<size_t>(count),
                             &points->v, sizeof *points);

    if (plot->fillStyle >= kFillToPlot || plot->plotFlags & PlotData::kReferenced) return kErrNone;
    const int32_t interp = plot->interp;
    // The numbers are those of PlotInterpolation: points only, straight, or a value beyond the
    // known ones, which is treated as having no steps.
    const bool isStraight =
        !plot->pointStyle && !(plot->fillStyle & kBarWidth) && (interp == 0 || interp == 2 || interp > 5);
    if (isStraight && (interp || !(plot->fillStyle & kFillBase))) return CompactPointList(plot);
    // A line depends on the order of its points, so only immediate repeats may go.
    if (!isStraight && interp) return RemoveDuplicatePoints(plot);
    const auto limited = [](int32_t pixel) { return std::clamp(pixel, -kPixelLimit, kPixelLimit); };
    // What is left has interp 0, so no line links the points and one for each pixel is enough. A
    // scale may run either way, hence the sorting. The rectangle excludes its bottom and right,
    // hence the + 1 below: pixels 110 to 10 give 10 and 111.
    const auto [top, bottom] = std::minmax({limited(yScale.pixelStart), limited(yScale.pixelEnd)});
    const auto [left, right] = std::minmax({limited(xScale.pixelStart), limited(xScale.pixelEnd)});
    const Rect32 area = {top, left, bottom + 1, right + 1};
    return RemoveDuplicatePoints(plot, &area);
}

MgErr RemoveDuplicatePoints(PlotData* plot, const Rect32* clip) {
    constexpr int64_t kMostPixels = int64_t{64} << 20;
    const int32_t count = ItemCount(plot->mapped);
    if (count < 2) return kErrNone;
    Point32* const points = (*plot->mapped)->items;
    const int64_t width = clip ? int64_t{clip->right} - clip->left : 0;
    const int64_t height = clip ? int64_t{clip->bottom} - clip->top : 0;
    Point32* end;
    // Dividing avoids an overflow in the test itself. The largest map is that of 8192 by 8192
    // pixels, with a byte for each. Short lists, larger areas and calls without a rectangle
    // compare neighbours only, so repeats farther apart stay.
    if (count > 999 && width > 0 && height > 0 && width <= kMostPixels / height) {
        std::vector<uint8_t> map(static_cast<size_t>(width * height));
        // The first point on a pixel stays and later ones go. Points outside the rectangle stay
        // too, since MarkPixelDrawn answers 0 for them. The marks live in map and not in the
        // predicate, so copies of the predicate share them.
        end = std::remove_if(points, points + count,
                             [&](const Point32& point) { return MarkPixelDrawn(map.data(), point, *clip); });
    } else {
        end = std::unique(points, points + count,
                          [](const Point32& a, const Point32& b) { return a.v == b.v && a.h == b.h; });
    }
    return SetPointCount(plot, static_cast<int32_t>(end - points));
}

void FindMinMax(const ValueRun& values, int64_t count, double* minimum, double* maximum, bool* found,
                bool positiveOnly) {
    if (count < 1) return;
    double least = 0, most = 0;
    bool isEmpty = true;
    const bool known = WithValueType(values.typeCode, [&]<class T>(T*) {
        const auto range = positiveOnly ? ExtremesOfEach<T>(values, 0, count, [](auto v) { return Counts(v) && v > 0; })
                                        : ExtremesOf<T>(values, 0, count);
        constexpr double kUnit = std::is_same_v<T, Time> ? 0x1p-64 : 1;
        isEmpty = range.IsEmpty();
        least = static_cast<double>(range.least) * kUnit;
        most = static_cast<double>(range.most) * kUnit;
    });
    if (!known) DbgMsg(kDWarn) << "bad typecode";
    // No value counted, so the caller's range and *found stay as they were. The numbers taken from
    // the empty range are not used.
    if (isEmpty) return;
    *minimum = *found ? std::min(*minimum, least) : least;
    *maximum = *found ? std::max(*maximum, most) : most;
    // The extremes found here are finite, so a bad value can only come from the range that was
    // handed in.
    if (!std::isfinite(*minimum) || !std::isfinite(*maximum)) DbgMsg(kDWarn) << "Bad value in FindMinMax";
    *found = true;
}

// With start 0, increment 1 and 100 samples, ends at 10.5 and 20.5 keep samples 10 to 21: the
// answer is 10, *start becomes 10 and *count 12. If the series lies wholly outside, both become 0.
int32_t ClipSampledSeries(double firstEnd, double lastEnd, double* start, int32_t* count, double increment) {
    if (*count <= 0) return 0;
    if (firstEnd == lastEnd || increment == 0) {
        DbgMsg(kDWarn) << (increment == 0 ? "bad parameters: inc is zero" : "bad parameters: firstVal == lastVal");
        return 0;
    }
    // The ends as positions in the series; the series may ascend or descend.
    double low = (firstEnd - *start) / increment, high = (lastEnd - *start) / increment;
    if (low > high) std::swap(low, high);
    if (std::isnan(low) || std::isnan(high)) return 0;
    const double last = *count - 1;
    if (high < 0 || low > last) {
        *count = 0;
        *start = 0;
        return 0;
    }
    const auto end = static_cast<int32_t>(std::min(std::ceil(high), last));
    // Up to position 1 nothing is skipped, which also covers a scale that begins before the
    // series, where low is negative. Limiting to last comes before the cast, so the number fits.
    const auto skipped = static_cast<int32_t>(low > 1 ? std::min(std::floor(low), last) : 0);
    *start += skipped * increment;
    *count = std::max(end - skipped, 0) + 1;
    return skipped;
}

void ScaleMapsForPrinter(ScaleMap* xScale, ScaleMap* yScale, bool isSet) {
    int32_t horizontal = 0, vertical = 0, drawnHorizontal = 0, drawnVertical = 0;
    PSGetPrinterResolution(&horizontal, &vertical);
    if (horizontal > 1000 || vertical > 1000) DbgMsg(kDWarn) << "bad printer resolution";
    // With isSet, the scales' pixels still belong to the resolution that was in force before the
    // printer's, so that one is the base.
    IGetResolution(&drawnVertical, &drawnHorizontal, isSet ? kPreviousResolution : kPresentResolution);
    const auto rescale = [](ScaleMap* scale, int32_t printed, int32_t drawn) {
        // From 100 on the screen to 600 on the printer the factor is 6, and pixel 50 becomes 300.
        // A drawn resolution of 0 or below leaves the pixels as they are.
        const double factor = drawn > 0 ? static_cast<double>(std::clamp(printed, 1, 1000)) / drawn : 1;
        for (int32_t* pixel : {&scale->pixelStart, &scale->pixelEnd}) {
            *pixel = static_cast<int32_t>(std::clamp(*pixel * factor, -2e9, 2e9));
        }
    };
    rescale(xScale, horizontal, drawnHorizontal);
    rescale(yScale, vertical, drawnVertical);
}
