/*
 * Checks how arrays of signals are merged and split, and when arithmetic on them accepts their
 * rates. The helper stores each interval twice, in the signal and as the one sample in the
 * signal's own nested array, so reading the intervals back also shows that samples stayed with
 * their signal. Tests open the type table before they build a Signals, because its type comes from
 * a table entry.
 */
#include <cmath>

#include "data/Arrays.h"
#include "qxrt/Time.h"
#include "qxrt/TypedData.h"
#include "tdcore/TDArray.h"
#include "typedesc/Table.h"

namespace {

// Signals that are told apart by their time interval, each with samples of its own.
class Signals : public Value {
public:
    explicit Signals(const std::vector<double>& intervals) : Value(LazyInitTDRTableEntry(914)) {
        if (intervals.empty()) return;
        const auto count = static_cast<int32_t>(intervals.size());
        // The room is made first, because the count on the next line is written through the handle
        // that this call fills.
        EXPECT_EQ(0, SetArraySizeFromTDPtr(Type(), Var(), count));
        *ArraySizes(*Var()) = count;
        for (int32_t i = 0; i < count; i++) {
            // An element begins with an ATime128, followed by the interval and then the handle of
            // the samples.
            std::memcpy(At(i) + sizeof(ATime128), &intervals[i], sizeof(double));
            // The temporary PlainArray ends with this statement, so Take has to leave the handle
            // alive for the element that receives its bits below.
            UHandle samples = PlainArray<double>({1}, {intervals[i]}).Take();
            std::memcpy(At(i) + sizeof(ATime128) + sizeof(double), &samples, sizeof samples);
        }
    }
    UHandle* Var() { return static_cast<UHandle*>(Data()); }
    std::vector<double> Intervals() {
        std::vector<double> intervals;
        // A null handle means no signals; it is tested before ArraySizes would read through it.
        for (int32_t i = 0; *Var() && i < *ArraySizes(*Var()); i++) {
            double interval, *samples;
            std::memcpy(&interval, At(i) + sizeof(ATime128), sizeof interval);
            const UHandle array = *reinterpret_cast<UHandle*>(At(i) + sizeof(ATime128) + sizeof(double));
            // The doubles begin 8 bytes into the array, behind the size.
            samples = reinterpret_cast<double*>(*array + 8);
            EXPECT_EQ(interval, *samples);
            intervals.push_back(interval);
        }
        return intervals;
    }

private:
    uint8_t* At(int32_t i) { return ArrayElts(Type(), *Var()) + i * LazyInitTDRTableEntry(913).DataSize(); }
};
using List = std::vector<double>;

TEST(Signals, Merge) {
    const OpenTable table;
    // With replace 0 the source is appended, so {1, 2} into {3, 4, 5} gives five signals; with 1
    // only {1, 2} remain.
    const struct { List source, destination; int32_t replace; List expected; } cases[] = {
        {{1, 2}, {3, 4, 5}, 0, {3, 4, 5, 1, 2}},
        {{1, 2}, {3, 4, 5}, 1, {1, 2}},
        {{1, 2}, {}, 0, {1, 2}},
        {{}, {3}, 0, {3}},
        {{}, {}, 0, {}},
    };
    for (const auto& c : cases) {
        Signals source(c.source), destination(c.destination);
        EXPECT_EQ(0, MergeSignalsRT(source.Var(), destination.Var(), c.replace));
        EXPECT_EQ(c.expected, destination.Intervals());
        EXPECT_EQ(c.source, source.Intervals());
    }
    Signals own({1, 2});
    // Both arguments are the same handle: replacing must not empty it before reading, and
    // appending doubles it.
    EXPECT_EQ(0, MergeSignalsRT(own.Var(), own.Var(), 1));
    EXPECT_EQ((List{1, 2}), own.Intervals());
    EXPECT_EQ(0, MergeSignalsRT(own.Var(), own.Var(), 0));
    EXPECT_EQ((List{1, 2, 1, 2}), own.Intervals());
}

TEST(Signals, Split) {
    const OpenTable table;
    // An index outside 0 to 1 is no error but gives an empty result.
    const struct { int32_t index; List expected; } cases[] = {{1, {8}}, {0, {7}}, {2, {}}, {-1, {}}};
    for (const auto& c : cases) {
        Signals source({7, 8}), destination({1, 2, 3});
        EXPECT_EQ(0, SplitSignalsRT(source.Var(), destination.Var(), c.index));
        EXPECT_EQ(c.expected, destination.Intervals()) << c.index;
        // The source still has to be {7, 8} here, so the split above must not have used it up.
        EXPECT_EQ(0, SplitSignalsRT(source.Var(), source.Var(), c.index));
        EXPECT_EQ(c.expected, source.Intervals()) << c.index << " in place";
    }
}

TEST(Signals, MustHaveTheSameRateInArithmetic) {
    const OpenTable table;
    const double nan = std::nan(""), infinite = INFINITY;
    // A difference of 1e-7 passes and 1e-5 fails, even next to 0, so the tolerance is not purely
    // relative. NaN does not match itself, but infinity does. A single signal is held against each
    // one of the other side, as {1, 1, 2} with {1} shows; otherwise they go in pairs, and the
    // third of {1, 2, 3} has no partner.
    const struct { List a, b; MgErr expected; } cases[] = {
        {{1}, {1.0000001}, 0},      {{1}, {1.00001}, -1802},      {{0}, {1e-7}, 0},
        {{0}, {1e-5}, -1802},       {{nan}, {nan}, -1802},        {{infinite}, {infinite}, 0},
        {{1, 1, 1}, {1}, 0},        {{1, 1, 2}, {1}, -1802},      {{1, 2, 3}, {1, 2}, 0},
        {{}, {1}, 0},
    };
    for (const auto& c : cases) {
        Signals a(c.a), b(c.b);
        EXPECT_EQ(c.expected,
                  PrimitiveDDTFixup(a.Var(), b.Var(), nullptr, kDDTFirstIsArray | kDDTSecondIsArray | kDDTCheckRates));
    }
    // Without the rate check 1 and 2 may meet. The result keeps its two signals and takes their
    // intervals from the operand with many, not from the single one.
    Signals one({1}), many({2, 3, 4}), result({0, 0});
    EXPECT_EQ(0, PrimitiveDDTFixup(one.Var(), many.Var(), result.Var(), kDDTFirstIsArray | kDDTSecondIsArray));
    EXPECT_EQ((List{2, 3}), result.Intervals());
}

}  // namespace
