/*
 * Checks how samples become pixel points, how points that add nothing to the picture are dropped,
 * and how value ranges are found and cut. Values go in as a ValueRun, a pointer with a stride and
 * a number code, and ScaleMaps tell how values turn into pixels. The mapped points come back in
 * the plot's handle, which TestPlot reads and frees. For long waveforms the expected points are
 * worked out by a slow reference, EachColumnByHand, which ends with the same CompactPointList. The
 * remaining tests use small tables or extreme numbers.
 */
#include "graphs/PlotMapping.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <numbers>
#include <random>
#include <vector>

#include "DebugCapture.h"
#include "mgcore/MemoryManager.h"
#include "qxrt/Errors.h"
#include "qxrt/Numerics.h"
#include "qxrt/Time.h"

namespace {

constexpr double kNaN = std::numeric_limits<double>::quiet_NaN(), kInfinity = std::numeric_limits<double>::infinity();

// A plot that owns its mapped points and frees them at the end of its scope. Copying is ruled out
// because two plots would then dispose of the same handle. It starts as a line, interp 2, and a
// test that wants something else changes the fields before mapping.
struct TestPlot : PlotData {
    TestPlot() : PlotData{} { interp = 2; }
    ~TestPlot() { DSDisposeHandle(reinterpret_cast<UHandle>(mapped)); }
    TestPlot(const TestPlot&) = delete;
    TestPlot& operator=(const TestPlot&) = delete;

    std::vector<std::pair<int32_t, int32_t>> Points() const {  // x, y
        std::vector<std::pair<int32_t, int32_t>> points;
        // The count in the plot and the size of the handle have to agree, so code that shortens
        // the list must change both.
        EXPECT_EQ(cnt, ItemCount(mapped));
        // Point32 holds v before h, and the pairs turn that round: items[i] = {9, 3} reads as x 3,
        // y 9.
        for (int32_t i = 0; i < cnt; i++) points.emplace_back((*mapped)->items[i].h, (*mapped)->items[i].v);
        return points;
    }
};
using Points = std::vector<std::pair<int32_t, int32_t>>;

ScaleMap Scale(double minimum, double maximum, int32_t pixelStart, int32_t pixelEnd) {
    ScaleMap map;
    map.minimum = minimum;
    map.maximum = maximum;
    map.pixelStart = pixelStart;
    map.pixelEnd = pixelEnd;
    return map;
}
template <class T>
ValueRun RunOf(const std::vector<T>& values, int32_t code) {
    // The run only points into the vector, which must therefore outlive it and not be resized
    // meanwhile.
    return {reinterpret_cast<const uint8_t*>(values.data()), sizeof(T), code};
}
ValueRun RunOf(const std::vector<double>& values) {
    return RunOf(values, kNumDouble);
}

// Sample by sample, as one would do it by hand.
Points EachColumnByHand(const ScaleMap& x, const ScaleMap& y, const std::vector<double>& values, double origin,
                        double step) {
    TestPlot all, thinned;
    const auto count = static_cast<int32_t>(values.size());
    // Pixels per unit, negative when the scale runs backwards.
    const double factor = (x.pixelEnd - x.pixelStart) / (x.maximum - x.minimum);
    const auto column = [&](int32_t i) {
        // With 3000 samples on Scale(0, 3000, 20, 220) and origin 0.5, sample 6 falls at 20.43 and
        // so in column 20, sample 8 at 20.57 and so in column 21.
        return static_cast<int32_t>(std::round((origin - x.minimum) * factor + x.pixelStart + i * (step * factor)));
    };
    const auto row = [&](double value) {
        int32_t pixel;
        // Rows come from the library's own mapping, so what is worked out independently here is
        // the choice of samples in a column.
        ScaleMapValuesToPixels32(y, kNumDouble, &value, 0, 1, &pixel, 0);
        return pixel;
    };
    std::vector<Point32> points;
    for (int32_t i = 0; i < count;) {
        // These are indexes, with -1 for none yet. The first sample that isn't NaN becomes both,
        // even if it is infinite; later ones count only when finite. For {infinity, 4, 2} least
        // ends at the 2 and most stays at the infinity.
        int32_t least = -1, most = -1, first = i;
        for (; i < count && column(i) == column(first); i++) {
            const double value = values[i];
            if (std::isnan(value)) continue;
            if (least < 0)
                least = most = i;
            else if (std::isfinite(value) && value < values[least])
                least = i;
            else if (std::isfinite(value) && value > values[most])
                most = i;
        }
        if (least < 0) {
            // A column of nothing but NaN breaks the line with one marker. At the very start, or
            // right after another marker, there is no line to break and nothing is added.
            if (!points.empty() && points.back().v != gapMarker) points.push_back({gapMarker, column(first)});
            continue;
        }
        // The extreme that comes first in the data is drawn first, so the line enters and leaves
        // the column in the order of the samples. One point is enough if both fall on the same
        // row.
        const int32_t one = row(values[std::min(least, most)]), other = row(values[std::max(least, most)]);
        points.push_back({one, column(first)});
        if (other != one) points.push_back({other, column(first)});
    }
    EXPECT_EQ(0, SetPointCount(&thinned, static_cast<int32_t>(points.size())));
    std::copy(points.begin(), points.end(), (*thinned.mapped)->items);
    // The mapper also drops what lies within straight runs, so the reference has to do so before
    // the two can be equal.
    EXPECT_EQ(0, CompactPointList(&thinned));
    return thinned.Points();
}

TEST(PlotMapping, LongWaveformsKeepTheExtremesOfEachColumn) {
    // The fixed seed gives the same samples on each run.
    std::mt19937 random(1);
    // Larger values lie higher up, at smaller pixels: -2 at 300, 0 at 200 and 2 at 100.
    const ScaleMap y = Scale(-2, 2, 300, 100);
    for (const int32_t size : {3000, 20000, 300000}) {
        std::vector<double> values(size);
        for (int32_t i = 0; i < size; i++) {
            values[i] = std::sin(i * 7.0 / size) + 0.1 * std::normal_distribution<double>()(random);
            if (random() % 1000 == 0) values[i] = kNaN;
            if (random() % 1000 == 0) values[i] = random() % 2 ? kInfinity : -kInfinity;
        }
        // On the full scale a column takes size / 200 samples, so this stretch is four columns
        // long.
        std::fill(values.begin() + size / 2, values.begin() + size / 2 + size / 50, kNaN);  // whole columns
        values[0] = kNaN;
        // The second scale runs backwards. The third shows only a quarter of the data, yet points
        // outside the picture are expected too: 3000 samples reach from column -180 to column 620.
        for (const ScaleMap& x :
             {Scale(0, size, 20, 220), Scale(size, 0, 20, 220), Scale(size / 4.0, size / 2.0, 20, 220)}) {
            TestPlot plot;
            ASSERT_EQ(0, MapWaveformPlot(x, y, &plot, RunOf(values), size, 0.5, 1));
            EXPECT_EQ(EachColumnByHand(x, y, values, 0.5, 1), plot.Points()) << size;
        }
    }
}

TEST(PlotMapping, NumbersOfEveryTypeAndEveryStrideAreRead) {
    // The hundred samples end at x 0.099, and the whole x scale is one pixel wide, so all fall
    // into column 0. Only the extremes 90 and 3 are left, in the order of their samples, 30 and
    // 40.
    const ScaleMap x = Scale(0, 100, 0, 1), y = Scale(0, 100, 0, 100);
    const auto check = [&]<class T>(int32_t code, T) {
        // The extra bytes make the stride larger than the value, for instance 4 for an int8_t. A
        // reader that steps by the size of the number would hit the padding.
        struct Padded {
            T value;
            char rest[3];
        };
        std::vector<T> plain(100, T(50));
        std::vector<Padded> padded(100, {T(50), {}});
        plain[30] = padded[30].value = T(90);
        plain[40] = padded[40].value = T(3);
        for (const ValueRun& run :
             {RunOf(plain, code), ValueRun{reinterpret_cast<const uint8_t*>(padded.data()), sizeof(Padded), code}}) {
            TestPlot plot;
            ASSERT_EQ(0, MapWaveformPlot(x, y, &plot, run, 100, 0, 0.001));
            EXPECT_EQ((Points{{0, 90}, {0, 3}}), plot.Points()) << code;
        }
    };
    check(kNumI8, int8_t{});
    check(kNumI16, int16_t{});
    check(kNumI32, int32_t{});
    check(kNumI64, int64_t{});
    check(kNumU8, uint8_t{});
    check(kNumU16, uint16_t{});
    check(kNumU32, uint32_t{});
    check(kNumU64, uint64_t{});
    check(kNumSingle, float{});
    check(kNumDouble, double{});
    check(kNumExtended, static_cast<long double>(0));
}

TEST(PlotMapping, PointsAreLeftOutOnlyWhereThePictureStaysTheSame) {
    const ScaleMap x = Scale(0, 100, 0, 100), y = Scale(0, 100, 0, 100);
    // The second point repeats the first, and the third lies within a horizontal run. A line can
    // do without both, but markers need the third, which has a pixel of its own.
    const std::vector<double> xs = {1, 1, 2, 3, 3, 1}, ys = {5, 5, 5, 5, 9, 5};
    const auto mapped = [&](uint8_t interp, int16_t pointStyle, uint16_t fillStyle, uint16_t flags = 0) {
        TestPlot plot;
        plot.interp = interp;
        plot.pointStyle = pointStyle;
        plot.fillStyle = fillStyle;
        plot.plotFlags = flags;
        EXPECT_EQ(0, MapXYPlot(x, y, &plot, RunOf(xs), RunOf(ys), 6));
        return plot.Points();
    };
    const Points all = {{1, 5}, {1, 5}, {2, 5}, {3, 5}, {3, 9}, {1, 5}};
    EXPECT_EQ((Points{{1, 5}, {3, 5}, {3, 9}, {1, 5}}), mapped(2, 0, 0));          // a line
    EXPECT_EQ((Points{{1, 5}, {2, 5}, {3, 5}, {3, 9}, {1, 5}}), mapped(2, 1, 0));  // with markers
    EXPECT_EQ(all, mapped(2, 0, 255));                                             // filled up to another plot
    EXPECT_EQ(all, mapped(2, 0, 0, PlotData::kReferenced));

    // Markers without lines: one for each pixel, however many there are.
    std::vector<double> many(5000), same(5000, 7);
    // The x values repeat every 50 samples at the same height, so 5000 samples cover 50 pixels.
    for (size_t i = 0; i < many.size(); i++) many[i] = static_cast<double>(i % 50);
    TestPlot dots;
    dots.interp = 0;
    dots.pointStyle = 1;
    ASSERT_EQ(0, MapXYPlot(x, y, &dots, RunOf(many), RunOf(same), 5000));
    EXPECT_EQ(50, dots.cnt);
    // Scales of any length may come out of a file.
    ASSERT_EQ(0, MapXYPlot(Scale(0, 1, INT32_MIN, INT32_MAX), Scale(0, 1, INT32_MAX, INT32_MIN), &dots, RunOf(many),
                           RunOf(same), 5000));
    EXPECT_EQ(1, MapXYPlot(x, y, &dots, {}, RunOf(ys), 6) == kErrUnusable);
}

TEST(PlotMapping, StraightRunsLoseWhatLiesWithin) {
    struct {
        const char* what;
        // Runs along an axis shrink to their two ends, and a diagonal of five keeps every second
        // point. A turn must stay: without {0, 5} the line would no longer reach from 2 up to 5.
        Points given, left;
    } const cases[] = {
        {"horizontal", {{0, 0}, {1, 0}, {2, 0}, {3, 0}}, {{0, 0}, {3, 0}}},
        {"with a gap",
         {{0, 0}, {1, 0}, {2, 0}, {2, gapMarker}, {4, 0}, {5, 0}},
         {{0, 0}, {2, 0}, {2, gapMarker}, {4, 0}, {5, 0}}},
        {"vertical before a gap", {{0, 0}, {0, 1}, {0, 2}, {0, gapMarker}}, {{0, 0}, {0, 2}, {0, gapMarker}}},
        {"diagonal", {{0, 0}, {1, 1}, {2, 2}, {3, 3}, {4, 4}}, {{0, 0}, {2, 2}, {4, 4}}},
        {"back and forth", {{0, 0}, {0, 5}, {0, 2}}, {{0, 0}, {0, 5}, {0, 2}}},
    };
    for (const auto& one : cases) {
        TestPlot plot;
        // This has to come first, since it makes room for the items written below.
        ASSERT_EQ(0, SetPointCount(&plot, static_cast<int32_t>(one.given.size())));
        for (size_t i = 0; i < one.given.size(); i++)
            (*plot.mapped)->items[i] = {one.given[i].second, one.given[i].first};
        ASSERT_EQ(0, CompactPointList(&plot));
        EXPECT_EQ(one.left, plot.Points()) << one.what;
    }
}

TEST(PlotMapping, OddScalesAndStepsEndAndStayInBounds) {
    const std::vector<double> values(5000, 1);
    // Each value meets each other one as minimum, maximum and step, 216 cases in all, with the
    // maximum also used as origin. Among them are scales without length, and spans of 1e-300 whose
    // factor of 1e301 overflows when multiplied by a step of -1e300.
    const double odd[] = {0, 1e-300, -1e300, kNaN, kInfinity, -kInfinity};
    for (const double a : odd) {
        for (const double b : odd) {
            for (const double step : odd) {
                TestPlot plot;
                EXPECT_EQ(0,
                          MapWaveformPlot(Scale(a, b, 0, 10), Scale(a, b, 0, 10), &plot, RunOf(values), 5000, b, step));
                EXPECT_GE(5000, plot.cnt);
            }
        }
    }
}

TEST(PlotMapping, FindMinMaxSkipsWhatIsNotFinite) {
    struct {
        std::vector<double> values;
        // With wasFound the range passed in, 5 to 6, is widened: the 4 gives 4 to 6. Without it
        // the first usable value starts a new range, and if there is none, 5 and 6 stay untouched.
        bool positiveOnly, wasFound, found;
        double minimum, maximum;
    } const cases[] = {
        {{3, kNaN, -2, 7}, false, false, true, -2, 7}, {{3, kNaN, -2, 7}, true, false, true, 3, 7},
        {{0, -1}, true, false, false, 5, 6},           {{kInfinity, 4, -kInfinity}, false, true, true, 4, 6},
        {{kNaN}, false, false, false, 5, 6},           {{}, false, false, false, 5, 6},
    };
    for (const auto& one : cases) {
        double minimum = 5, maximum = 6;
        bool found = one.wasFound;
        FindMinMax(RunOf(one.values), static_cast<int64_t>(one.values.size()), &minimum, &maximum, &found,
                   one.positiveOnly);
        EXPECT_EQ(std::tie(one.found, one.minimum, one.maximum), std::tie(found, minimum, maximum));
    }
    std::vector<double> many(1001, 1);
    // An infinity must not end the search or become the minimum, or the -8 behind it would be
    // missed.
    many[500] = -kInfinity;
    many[700] = -8;
    double minimum = 0, maximum = 0;
    bool found = false;
    FindMinMax(RunOf(many), 1001, &minimum, &maximum, &found);
    EXPECT_EQ(-8, minimum);

    // The first number counts fractions of 2^64 and the second whole seconds, so 2^63 and 10 make
    // 10.5.
    const std::vector<ATime128> times = {{uint64_t{1} << 63, 10}, {0, -3}};
    found = false;
    FindMinMax(RunOf(times, kTimeStampCode), 2, &minimum, &maximum, &found);
    EXPECT_EQ(std::pair(-3.0, 10.5), std::pair(minimum, maximum));
}

// One sample beyond each end is kept, so that the line runs on to the edge of the picture. From
// -5.5 in steps of 1 on a scale of 0 to 10, five samples are skipped and twelve are left, -0.5 to
// 10.5. Samples exactly on the ends need no neighbour: from 0 there are eleven. A series wholly
// outside comes back with start and count 0.
TEST(PlotMapping, SeriesAreCutToTheScaleAndTheNextSamplesBeyond) {
    struct {
        double first, last, start;
        int32_t count;
        double increment;
        int32_t skipped;
        double newStart;
        int32_t newCount;
    } const cases[] = {
        {0, 10, 0, 101, 1, 0, 0, 11},        {0, 10, -5.5, 101, 1, 5, -0.5, 12}, {10, 0, -5.5, 101, 1, 5, -0.5, 12},
        {0, 10, 15.5, 101, -1, 5, 10.5, 12}, {0, 10, 11, 5, 1, 0, 0, 0},         {0, 10, -9, 5, 1, 0, 0, 0},
        {0, 10, 3, 4, 1, 0, 3, 4},           {0, 10, 3, 4, kNaN, 0, 3, 4},       {0, 10, -1e300, 4, 1, 0, 0, 0},
    };
    for (const auto& one : cases) {
        double start = one.start;
        int32_t count = one.count;
        EXPECT_EQ(one.skipped, ClipSampledSeries(one.first, one.last, &start, &count, one.increment)) << one.start;
        EXPECT_EQ(std::pair(one.newStart, one.newCount), std::pair(start, count)) << one.start;
    }
    DebugCapture capture;
    double start = 1;
    int32_t count = 5;
    // A scale without length or a step of 0 gives nothing to cut by, so the series keeps its
    // count.
    EXPECT_EQ(0, ClipSampledSeries(2, 2, &start, &count, 1));
    EXPECT_EQ(0, ClipSampledSeries(0, 2, &start, &count, 0));
    EXPECT_EQ(5, count);
}

}  // namespace
