/*
 * Checks the ring buffers behind charts: single elements, waveforms and whole rows are appended,
 * and the oldest give way once the ring is full. A ring keeps three counters beside its buffer:
 * how many were appended since it last started anew, how many it holds, and the slot that is
 * written next. The tests compare these and the slots themselves. A ring starts anew when the
 * total would overflow, when the row length changes, or when waveforms go back in time, except for
 * rows of dynamic data.
 */
#include "data/ChartHistory.h"

#include <cmath>
#include <numeric>

#include "Arrays.h"
#include "DebugCapture.h"
#include "data/StartWaveforms.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDDataType.h"
#include "tdcore/TDMeasureData.h"
#include "tdcore/Values.h"

namespace {

// The members are made in this order before a test and destroyed in reverse, so the references go
// first.
class ChartHistoryTest : public testing::Test {
protected:
    StartTypes m_started;
    StartWaveforms m_waveforms;
    const ChartReferences m_references;
};

// A ring of numbers, or of rows of them.
class Ring {
public:
    explicit Ring(int32_t capacity) : m_slots({capacity}, std::vector<int32_t>(capacity)) {
        // The ring and m_slots share one handle, and m_slots frees it. A resize that keeps the
        // handle is therefore seen through both.
        m_ring.buffer = m_slots.Get();
    }
    Ring(int32_t capacity, int32_t rowLength)
        : m_slots({capacity, rowLength}, std::vector<int32_t>(size_t(capacity) * rowLength)) {
        m_ring.buffer = m_slots.Get();
    }
    ChartHistoryRing* operator->() { return &m_ring; }
    ChartHistoryRing* Get() { return &m_ring; }
    std::vector<int32_t> Slots() const { return m_slots.Elements(); }
    std::vector<int32_t> Counters() const { return {m_ring.total, m_ring.held, m_ring.position}; }

private:
    PlainArray<int32_t> m_slots;
    ChartHistoryRing m_ring{};
};
using Numbers = std::vector<int32_t>;

TEST_F(ChartHistoryTest, KeepsTheLastElements) {
    const struct {
        Numbers start;  // total, held, position
        int32_t count;
        Numbers slots, counters;
    } cases[] = {
        {{0, 0, 0}, 6, {5, 6, 3, 4}, {6, 4, 2}}, {{3, 3, 3}, 2, {2, 0, 0, 1}, {5, 4, 1}},
        {{3, 3, 3}, 1, {0, 0, 0, 1}, {4, 4, 0}}, {{2, 2, 2}, 0, {0, 0, 0, 0}, {2, 2, 2}},
        {{0, 0, 0}, 4, {1, 2, 3, 4}, {4, 4, 0}}, {{9, 4, 1}, 9, {8, 9, 6, 7}, {18, 4, 2}},
    };
    const Numbers source{1, 2, 3, 4, 5, 6, 7, 8, 9};
    for (const auto& c : cases) {
        Ring ring(4);
        ring->total = c.start[0];
        ring->held = c.start[1];
        ring->position = c.start[2];
        EXPECT_EQ(0, AppendChartHistory(4, 4, source.data(), c.count, ring.Get(), m_references));
        EXPECT_EQ(c.slots, ring.Slots());
        EXPECT_EQ(c.counters, ring.Counters());
    }
    // A ring without slots takes nothing, and even the total stays 0.
    Ring none(0);
    EXPECT_EQ(0, AppendChartHistory(4, 4, source.data(), 3, none.Get(), m_references));
    EXPECT_EQ((Numbers{0, 0, 0}), none.Counters());
}

TEST_F(ChartHistoryTest, StartsAnewBeforeTheTotalOverflows) {
    Ring ring(4);
    ring->total = INT32_MAX;
    ring->held = 4;
    ring->position = 2;
    const int32_t number = 7;
    EXPECT_EQ(0, AppendChartHistory(4, 4, &number, 1, ring.Get(), m_references));
    // INT32_MAX + 1 doesn't fit, so the ring drops what it held and the 7 becomes element 1 in
    // slot 0.
    EXPECT_EQ((Numbers{1, 1, 1}), ring.Counters());
    EXPECT_EQ((Numbers{7, 0, 0, 0}), ring.Slots());
}

// Waveforms of ones with this start, in seconds, and number of samples, one per second.
class Waveforms {
public:
    Waveforms(const std::vector<std::pair<double, int32_t>>& all) : m_element(MakeFloat64WaveformTD().Canonical()) {
        EXPECT_EQ(0, SetArraySize(m_element, &m_array, static_cast<int32_t>(all.size())));
        for (size_t i = 0; i < all.size(); i++) {
            WaveformRec& waveform = At(i);
            // The time is split into a fraction in units of 2^-64 seconds and whole seconds:
            // 11.999 gives 11 and 0.999 * 2^64.
            waveform.t0 = {static_cast<uint64_t>((all[i].first - std::floor(all[i].first)) * 0x1p64),
                           static_cast<int64_t>(std::floor(all[i].first))};
            waveform.dt = 1;
            if (all[i].second)
                waveform.y = PlainArray<double>({all[i].second}, std::vector<double>(all[i].second, 1)).Take();
        }
    }
    // Frees the sample arrays along with the block, so a ring must hold copies of its own.
    ~Waveforms() { MakeArrayTD(1, m_element).DeflateDataEx(&m_array, true); }
    WaveformRec& At(size_t i) { return reinterpret_cast<WaveformRec*>(*m_array + Header())[i]; }
    int32_t Header() const { return static_cast<int32_t>(m_element.AlignOffset(4)); }
    const TDImpPtr& Element() const { return m_element; }
    UHandle* Var() { return &m_array; }
    UHandle Get() const { return m_array; }

private:
    const TDImpPtr m_element;
    UHandle m_array = nullptr;
};

TEST_F(ChartHistoryTest, WaveformsThatGoBackInTimeStartAnew) {
    // The samples of the first one lie at 10, 11 and 12 s, so a start at 12 may follow. 11.999
    // lies before that and starts the ring anew; the 1 s behind it goes back again but is
    // appended, which leaves both in the ring.
    Waveforms slots({{0, 0}, {0, 0}, {0, 0}}), source({{10, 3}, {0, 0}, {12, 1}, {11.999, 2}, {1, 1}});
    const auto each = static_cast<int32_t>(slots.Element().DataSize());
    ChartHistoryRing ring{0, 0, 0, slots.Get()};
    const auto append = [&](size_t i, int32_t count) {
        EXPECT_EQ(0, AppendWaveformChartHistory(each, slots.Header(), &source.At(i), count, &ring, slots.Element(),
                                                m_references));
        return Numbers{ring.total, ring.held, ring.position};
    };
    EXPECT_EQ((Numbers{2, 2, 2}),
              append(0, 3));  // the last one starts where the first ends; the empty one doesn't count
    EXPECT_EQ(12, slots.At(1).t0.seconds);
    EXPECT_NE(source.At(2).y, slots.At(1).y);
    EXPECT_EQ((Numbers{2, 2, 2}), append(3, 2));  // once in a call
    EXPECT_EQ(11, slots.At(0).t0.seconds);
    EXPECT_EQ(1, slots.At(1).t0.seconds);
}

TEST_F(ChartHistoryTest, FindsTheTypeOfElements) {
    const TDImpPtr history = MakeArrayTD(1, GetFloat64TDR());
    const TDImpPtr record = (MakeClusterTD() << GetInt32TDR() << GetInt32TDR() << GetInt32TDR() << history).Canonical();
    DSTM types;
    // The record is wrapped in one more cluster, and the element type of the array inside it has
    // to be found. The last call shows that missing types and a missing result are accepted.
    const uint32_t index = AddType(types, (MakeClusterTD() << record).Canonical());
    TDImpPtr element;
    GetChartHistoryEltTDR(nullptr, nullptr, &types, index, &element);
    EXPECT_TRUE(element.IsSame(GetFloat64TDR()));
    GetChartHistoryEltTDR(nullptr, nullptr, nullptr, index, nullptr);
}

TEST_F(ChartHistoryTest, KeepsTheLastRows) {
    Ring ring(4, 3);
    PlainArray<int32_t> matrix({5, 3}, Numbers(15));
    std::iota(matrix.Elts(), matrix.Elts() + 15, 1);
    EXPECT_EQ(0, SpectroAccum(4, 8, {matrix.Get()}, ring.Get(), m_references));
    EXPECT_EQ((Numbers{5, 4, 1}), ring.Counters());
    // The fifth row wraps around to slot 0, where it replaces 1, 2, 3.
    EXPECT_EQ((Numbers{13, 14, 15, 4, 5, 6, 7, 8, 9, 10, 11, 12}), ring.Slots());
    PlainArray<int32_t> empty({0, 3}, {});
    EXPECT_EQ(0, SpectroAccum(4, 8, {empty.Get()}, ring.Get(), m_references));
    EXPECT_EQ(0, SpectroAccum(4, 8, {}, ring.Get(), m_references));
    EXPECT_EQ((Numbers{5, 4, 1}), ring.Counters());
    Ring none(0, 3);
    EXPECT_EQ(0, SpectroAccum(4, 8, {matrix.Get()}, none.Get(), m_references));
    EXPECT_EQ((Numbers{0, 0, 0}), none.Counters());
}

TEST_F(ChartHistoryTest, ColumnsAsRowsAndOtherLengths) {
    Ring ring(8, 3);
    PlainArray<int32_t> matrix({3, 5}, Numbers(15)), longer({4, 5}, Numbers(20));
    std::iota(matrix.Elts(), matrix.Elts() + 15, 1);
    std::iota(longer.Elts(), longer.Elts() + 20, 1);
    SpectroInput input{matrix.Get()};
    // Takes columns as rows: the 3 by 5 matrix gives five rows of 3, the first being 1, 6, 11.
    input.transposed = true;
    EXPECT_EQ(0, SpectroAccum(4, 8, input, ring.Get(), m_references));
    EXPECT_EQ((Numbers{5, 5, 5}), ring.Counters());
    EXPECT_EQ((Numbers{1, 6, 11, 2, 7, 12, 3, 8, 13, 4, 9, 14, 5, 10, 15, 0, 0, 0, 0, 0, 0, 0, 0, 0}), ring.Slots());
    input.array = longer.Get();
    EXPECT_EQ(0, SpectroAccum(4, 8, input, ring.Get(), m_references));
    // Columns of 4 don't fit rows of 3, so the ring starts anew with a total of 5 instead of 10.
    // Its 8 slots remain, now with room for 4 numbers each.
    EXPECT_EQ((Numbers{5, 5, 5}), ring.Counters());
    EXPECT_EQ(8 + 8 * 4 * 4, DSGetHandleSize(ring->buffer));
    const Numbers slots = ring.Slots();
    EXPECT_EQ((Numbers{1, 6, 11, 16, 2}), Numbers(slots.begin(), slots.begin() + 5));
}

// A ring of rows of waveforms.
struct WaveformRows {
    WaveformRows(int32_t capacity) : type(MakeArrayTD(2, MakeFloat64WaveformTD().Canonical())) {
        // Just the two sizes, both 0 at first: the row length stays 0 until the first row that is
        // appended sets it.
        ring.buffer = DSNewHClr(8);
        ArraySizes(ring.buffer)[0] = capacity;
    }
    ~WaveformRows() { type.DeflateDataEx(&ring.buffer, true); }
    std::string Samples() const {  // of each waveform, a bar behind each row
        std::string text;
        const auto* slots = reinterpret_cast<const WaveformRec*>(ArrayElts(type, ring.buffer));
        for (int32_t i = 0; i < ArraySizes(ring.buffer)[0]; i++, text += "|")
            for (int32_t k = 0; k < ArraySizes(ring.buffer)[1]; k++, slots++)
                text += std::to_string(slots->y ? *ArraySizes(slots->y) : 0);
        return text;
    }
    Numbers Counters() const { return {ring.total, ring.held, ring.position}; }

    TDImpPtr type;
    ChartHistoryRing ring{};
};

TEST_F(ChartHistoryTest, AnArrayOfWaveformsIsOneRow) {
    WaveformRows rows(3);
    Waveforms first({{10, 2}, {10, 3}}), next({{11, 4}, {11.5, 5}}), none({{0, 0}, {0, 0}});
    const auto each = static_cast<int32_t>(first.Element().DataSize());
    SpectroInput input{first.Get()};
    input.oneRow = true;
    const DebugCapture capture;
    // One row made of waveforms can't be handled without the element type; the call fails and the
    // ring stays empty.
    EXPECT_EQ(1, SpectroAccum(each, 8, input, &rows.ring, m_references));
    EXPECT_TRUE(capture.Has(kDWarn, "SpectroAccum: need tdr"));
    input.element = first.Element();
    EXPECT_EQ(0, SpectroAccum(each, 8, input, &rows.ring, m_references));
    // A row whose waveforms have no samples isn't appended, so the counters stay at 1.
    input.array = none.Get();
    EXPECT_EQ(0, SpectroAccum(each, 8, input, &rows.ring, m_references));
    EXPECT_EQ((Numbers{1, 1, 1}), rows.Counters());
    EXPECT_EQ("23|00|00|", rows.Samples());
    input.array = next.Get();  // its second waveform starts before the end of the one before
    // Each waveform is compared with the one in its column: 11 s may follow 10 s with two samples,
    // but 11.5 s lies before 12 s, the last of three samples. One such column is enough to start
    // the whole ring anew.
    EXPECT_EQ(0, SpectroAccum(each, 8, input, &rows.ring, m_references));
    EXPECT_EQ((Numbers{1, 1, 1}), rows.Counters());
    EXPECT_EQ("45|00|00|", rows.Samples());
}

TEST_F(ChartHistoryTest, EachDynamicValueIsARow) {
    const TDImpPtr dynamic = MakeMeasureDataTD(kMDTExpressDynamic).Canonical();
    WaveformRows rows(4);
    Waveforms longest({{0, 1}, {0, 2}, {0, 3}}), shorter({{0, 4}}), tooLong({{0, 5}, {0, 6}, {0, 7}, {0, 8}});
    const auto each = static_cast<int32_t>(longest.Element().DataSize());
    EXPECT_EQ(sizeof(UHandle), dynamic.DataSize());
    // These arrays just borrow the handles: their destructors free the outer block, and the
    // Waveforms objects free what is inside.
    PlainArray<UHandle> two({2}, {longest.Get(), longest.Get()}),
        three({3}, {longest.Get(), shorter.Get(), tooLong.Get()});
    SpectroInput input{two.Get(), longest.Element()};
    input.dynamicData = dynamic;
    EXPECT_EQ(0, SpectroAccum(each, 8, input, &rows.ring, m_references));
    EXPECT_EQ("123|123|000|000|", rows.Samples());
    input.array = three.Get();
    EXPECT_EQ(0, SpectroAccum(each, 8, input, &rows.ring, m_references));
    // Rows stay 3 long, so the shorter value is filled up with empty waveforms and the fourth
    // waveform of tooLong is dropped when it wraps into slot 0. Everything starts at 0 s, yet the
    // total goes on to 5: going back in time doesn't matter for dynamic values.
    EXPECT_EQ("567|123|123|400|", rows.Samples());
    EXPECT_EQ((Numbers{5, 4, 1}), rows.Counters());
    PlainArray<UHandle> gone({2}, {longest.Get(), nullptr});
    input.array = gone.Get();
    EXPECT_EQ(0, SpectroAccum(each, 8, input, &rows.ring, m_references));
    // Writing goes on at slot 1. The null value still takes a row, and slot 2 loses the waveforms
    // it had.
    EXPECT_EQ("567|123|000|400|", rows.Samples());
}

}  // namespace
