/*
 * Checks how charts keep, scale and draw what their programs write. A test usually makes a chart,
 * writes entries into its record, opens the panel, and compares ranges, pixels or a history read
 * back with numbers that follow from the count of entries. Samples count from 0, so after n of
 * them the newest is number n - 1. New entries reach the chart's side when it is displayed or its
 * history is asked for. Several tests compare a picture built up step by step with one drawn
 * afresh.
 */
#include "graphs/Charts.h"

#include <array>
#include <atomic>
#include <bit>
#include <cmath>
#include <cstring>
#include <random>
#include <thread>

#include "TempFolder.h"
#include "controls/Array.h"
#include "controls/DefinedControl.h"
#include "controls/Numeric.h"
#include "graphs/ChartHistories.h"
#include "graphs/ChartOnPanel.h"
#include "graphs/ChartScales.h"
#include "graphs/DigitalDisplays.h"
#include "graphs/GraphActions.h"
#include "graphs/GraphClearing.h"
#include "graphs/GraphExport.h"
#include "graphs/GraphProperties.h"
#include "graphs/GraphZoom.h"
#include "graphs/PlotDrawing.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/PropCallHelper.h"
#include "panel/VIPrinting.h"
#include "panel/WindowPicture.h"
#include "tdcore/QxVariant.h"
#include "tdcore/TDMeasureData.h"
#include "tdcore/TDMeasureDataImp.h"
#include "windows/EventQueue.h"

namespace {

// Adds writers for rows and waveforms, and a way to read the digital displays. WriteRows needs a
// chart made by AddChartOfRows, and WriteWaveform one whose type is a waveform, since both take
// the type of what they write from the graph.
class ChartsThreadTest : public ChartOnPanelTest {
protected:
    // A chart whose entries are rows, which may have any length.
    void AddChartOfRows() {
        AddChart(kStripChart, MakeArrayTD(2, GetFloat64TDR()));
        // The ring holds the bare numbers of the rows, 8 bytes each, and not array handles. They
        // own no memory, and how many there are depends on the length of the rows, so elements is
        // 0 and TearDown has nothing to deflate.
        record->elementSize = 8;
        record->dataOffset = 8;
        element = GetFloat64TDR();
        elements = 0;
    }
    // All rows get the same numbers: 2 rows of {1, 2} become the block 1, 2, 1, 2. The two eights
    // given to SpectroAccum are the element size and data offset that AddChartOfRows has put into
    // the record.
    void WriteRows(int32_t rows, const std::vector<double>& row) const {
        const auto plots = int32_t(row.size());
        QXLocalValue block(ObjGetTDR(graph));
        ASSERT_EQ(0, block.SetArraySize2D(rows, plots));
        for (int32_t i = 0; i < rows; i++)
            std::copy(row.begin(), row.end(), static_cast<double*>(block.ArrayElementPtr().data) + i * plots);
        SpectroInput input;
        input.array = block.GetHandle();
        EXPECT_EQ(0, SpectroAccum(8, 8, input, &record->added, {}));
    }
    // Ten samples from a start of 40 lie at 40 to 49, as the interval is 1. The inner type of the
    // waveform is paired with the same data, so that its parts can be set by index.
    void WriteWaveform(double start, const std::vector<double>& samples) const {  // with a sample each second
        const TDImpPtr type = ObjGetTDR(graph);
        QXLocalValue waveform(type);
        const QXDataPtr fields = {MeasureElementTD(type), waveform.data};
        fields.Element(0).SetDouble(start);
        fields.Element(1).SetDouble(1);
        fields.Element(2).SetNumericArray(kTCFloat64, samples.data(), int32_t(samples.size()));
        EXPECT_EQ(0, WriteNonFlatVectStripChartHistoryData(Header(), waveform.data, 1, offset, &type, nullptr, 0, 0));
    }

    // Puts one display on the graph and leaves it to ShowChartDisplays to add those of further
    // plots.
    void ShowDisplays(const TDImpPtr& type) {
        graph->objFlags |= kObjIndicator;
        auto* const first = AddPart<StdNumeric>(graph, kNumericClass, kValueDisplayPart, {10, 255, 20, 270});
        first->typeDesc = AddTypeToVI(graph->heap, type);
        OpenChart();
        ShowChartDisplays(graph, true);
    }
    // Goes through the displays until FindPart has no more. One without data gives -1, which makes
    // a comparison fail instead of reading through a null pointer.
    std::vector<double> Displayed() const {
        std::vector<double> values;
        for (int32_t i = 0; Part* const display = FindPart(graph, kValueDisplayPart, i); i++) {
            const QXDataPtr value = {ObjGetTDR(display), graph->DataPtr(display, kDataShown)};
            values.push_back(value.data ? value.GetDouble() : -1);
        }
        return values;
    }

    static constexpr size_t kColumns = 2 * 98;  // lines of the grid that have come to the edges
};

TEST_F(ChartsThreadTest, ARecordLiesWithinTheValuesOfItsProgram) {
    AddChart(kStripChart, GetFloat64TDR());
    // Here the record is found by histTDOffset, which AddChart has set. The next check finds it by
    // histDSOffset, which counts bytes from the header.
    EXPECT_EQ(record, FindChartRecord(graph));
    graph->histDSOffset = uint32_t(offset);
    EXPECT_EQ(record, FindChartRecord(graph));
    const auto end = uint32_t(Header()->dataSpace->Size());
    // No record can lie at these: 8 is too near the start, offset + 1 is not aligned, the two made
    // from end leave too little room, and 0xFFFFFFF8 wraps around in 32 bits once the size of a
    // record is added. The histTDOffset is still right, but it must not make up for a wrong
    // histDSOffset.
    for (const uint32_t wrong : {8u, uint32_t(offset) + 1, end - 8, end & ~7u, 0xFFFFFFF8u}) {
        graph->histDSOffset = wrong;
        EXPECT_EQ(nullptr, FindChartRecord(graph)) << wrong;
    }
}

TEST_F(ChartsThreadTest, AChartThatItsProgramDoesNotKnowKeepsItsOwnHistory) {
    AddChart(kStripChart, GetFloat64TDR());
    // With 0 the graph has no link to the program's record, so it needs one of its own before
    // values can be added.
    graph->histTDOffset = 0;
    EXPECT_EQ(nullptr, FindChartRecord(graph));
    ASSERT_EQ(0, MakeOwnChartRecord(graph));  // as when it is loaded
    for (const double value : {3.0, 5.0}) EXPECT_EQ(0, AddToChartHistory(graph, &value));
    const QXLocalValue kept(MakeArrayTD(1, GetFloat64TDR()));
    EXPECT_EQ(0, ReadChartHistory(graph, kept));
    ASSERT_EQ(2, kept.ArrayElementCount());
    EXPECT_EQ(5, kept.Element(1).GetDouble());
    // Once the link is back, the program's record goes before the graph's own.
    graph->histTDOffset = int32_t(GetFPDCOInfo(Header(), 1)->dataItem);
    EXPECT_EQ(record, FindChartRecord(graph));
}
ALSO_WITH_TYPE_DEFS(ChartsThreadTest, AChartThatItsProgramDoesNotKnowKeepsItsOwnHistory);

TEST_F(ChartsThreadTest, AnotherTakesOverItsPlotsAndItsHistory) {
    AddChart(kStripChart, GetFloat64TDR());
    StdGraph* const old = graph;
    // Both charts get a record of their own. If they shared the program's, the second would find
    // the values there even if CopyPrivateData copied nothing.
    const auto makeOwn = [](StdGraph* chart) {
        chart->histTDOffset = 0;
        EXPECT_EQ(0, MakeOwnChartRecord(chart));
    };
    makeOwn(old);
    old->graphData->minPlots = 3;
    for (const double value : {3.0, 5.0}) EXPECT_EQ(0, AddToChartHistory(old, &value));
    AddGraph(kStripChart, GetFloat64TDR());
    ASSERT_NE(old, graph);
    makeOwn(graph);
    EXPECT_EQ(0, graph->CopyPrivateData(old));
    EXPECT_EQ(3, graph->graphData->minPlots);
    const QXLocalValue kept(MakeArrayTD(1, GetFloat64TDR()));
    EXPECT_EQ(0, ReadChartHistory(graph, kept));
    ASSERT_EQ(2, kept.ArrayElementCount());
    EXPECT_EQ(5, kept.Element(1).GetDouble());
}

TEST_F(ChartsThreadTest, TheLastNumbersShow) {
    AddChart(kStripChart, GetFloat64TDR());
    const auto write = [&](const std::vector<double>& values) {
        EXPECT_EQ(0, WriteVectStripChartHistoryDataUID(Header(), values.data(), int32_t(values.size()), offset, 0,
                                                       nullptr, 0, 0));
    };
    // Samples 0 to 19 on a range of 50 fill less than two fifths of the width, so column 100 has
    // some of the plot and column 200 none.
    write(std::vector<double>(20, 5));
    OpenChart();
    EXPECT_EQ(50, x->map.maximum);
    EXPECT_TRUE(HasPlot(100));
    EXPECT_FALSE(HasPlot(200));

    std::vector<double> ramp(250);
    for (size_t i = 0; i < ramp.size(); i++) ramp[i] = double(i);
    write(ramp);  // of which the ring keeps 100
    Display();
    // 270 values have come, so the newest is number 269 and the range of 50 begins at 219. The
    // ramp started at sample 20, so the samples in this range have the values 199 to 249, to which
    // the y scale is fitted.
    EXPECT_EQ(std::pair(219.0, 269.0), std::pair(x->map.minimum, x->map.maximum));
    EXPECT_EQ(std::pair(199.0, 249.0), std::pair(y->map.minimum, y->map.maximum));
    EXPECT_TRUE(HasPlot(200));
    ClearChart(graph);
    WindowsFixture::Pump();
    // Clearing starts the count at 0 again, and the range goes back there with its length kept.
    EXPECT_EQ(std::pair(0.0, 50.0), std::pair(x->map.minimum, x->map.maximum));
    EXPECT_FALSE(HasPlot(200));
}

TEST_F(ChartsThreadTest, TheLastNumbersShowWhenTheScaleIsLongerThanTheHistory) {
    AddChart(kStripChart, GetFloat64TDR());
    x->map.maximum = 200;
    OpenChart();
    Write(std::vector<double>(250, 5));
    Display();
    // The ring keeps samples 150 to 249. A range of 200 would be half empty, so it shrinks to the
    // 100 samples that are there.
    EXPECT_EQ(std::pair(150.0, 249.0), std::pair(x->map.minimum, x->map.maximum));
    EXPECT_TRUE(HasPlot(200));
}

TEST_F(ChartsThreadTest, ItMakesRoomForTheNumbersOfNewValues) {
    constexpr int32_t kTotal = 1000000000;
    AddChart(kStripChart, GetFloat64TDR());
    graph->objFlags |= kGraphFitScaleLabels;
    Part* const frame = FindPart(graph, kFramePart);
    Write(std::vector<double>(10, 5));
    OpenChart();
    // Setting the total by hand saves writing a billion values. The two new ones get the numbers
    // 1000000000 and 1000000001. From 0 the range has to jump there, from 999999950 it moves on by
    // one. In both cases the labels need more than the 10 pixels that the frame has left beside
    // the plot area, so the frame must grow.
    for (const double first : {0, kTotal - 50}) {  // the range begins anew, or moves on
        frame->bounds.right = kPlotArea.right + 10;
        x->map.minimum = first;
        x->map.maximum = first + 50;
        record->shown.total = kTotal;
        Write({5, 5});
        Display();
        EXPECT_EQ(kTotal + 1, x->map.maximum);
        EXPECT_GT(frame->bounds.right, x->bounds.right) << first;
    }
}

// After 25 days with a thousand values each second.
TEST_F(ChartsThreadTest, ValuesBeyondTheLargestNumberShow) {
    AddChart(kStripChart, GetFloat64TDR());
    Write(std::vector<double>(100, 5));
    OpenChart();
    // The next two values get the numbers INT32_MAX - 3 and INT32_MAX - 2. Forty more would go
    // past what an int32_t holds, so the numbering has to begin anew, and the range goes back to 0
    // to 50.
    record->shown.total = INT32_MAX - 3;
    Write({5, 5});
    Display();
    EXPECT_EQ(INT32_MAX - 2, x->map.maximum);
    Write(std::vector<double>(40, 5));
    Display();
    EXPECT_EQ(std::pair(0.0, 50.0), std::pair(x->map.minimum, x->map.maximum));
    EXPECT_TRUE(HasPlot(100));
}

TEST_F(ChartsThreadTest, ProgramsFitItsScales) {
    constexpr uint32_t kFit = 0x6330800, kMaximum = 0x632F006;
    AddChart(kStripChart, GetFloat64TDR());
    Write({1, 2, 3, 9});
    OpenChart();
    PropRequest number(GetFloat64TDR());
    const auto write = [&](Scale* scale, uint32_t id, double value) {
        number.value.SetDouble(value);
        number.Write(scale, {id});
        EXPECT_EQ(0, number.error);
        WindowsFixture::Pump();
    };
    // A fit of 0 is off, 1 fits once and 2 goes on fitting. It is turned off first so that the
    // maximum of 100 can stay. The second round does the same with a hidden graph, where the
    // ranges have to come right without any drawing.
    for (const bool isHidden : {false, true}) {
        graph->objFlags = isHidden ? graph->objFlags | kObjHidden : graph->objFlags & ~uint32_t{kObjHidden};
        write(y, kFit, 0);
        write(y, kMaximum, 100);
        EXPECT_EQ(100, y->map.maximum) << isHidden;
        write(y, kFit, 1);
        EXPECT_EQ(std::pair(1.0, 9.0), std::pair(y->map.minimum, y->map.maximum)) << isHidden;
        write(y, kMaximum, 100);
        write(y, kFit, 2);
        EXPECT_EQ(std::pair(1.0, 9.0), std::pair(y->map.minimum, y->map.maximum)) << isHidden;
        write(x, kFit, 1);
        EXPECT_EQ(std::pair(0.0, 3.0), std::pair(x->map.minimum, x->map.maximum)) << isHidden;
        write(x, kMaximum, 50);
    }
    // The y scale was left at 2 and takes in the 20. The x scale was fitted once and then set to
    // 50, so the new sample, number 4, doesn't change it.
    Write({20});
    graph->objFlags &= ~uint32_t{kObjHidden};
    Display();
    EXPECT_EQ(20, y->map.maximum);
    EXPECT_EQ(50, x->map.maximum);
}

TEST_F(ChartsThreadTest, PointsOfAProgramOnAnotherMachineShowHere) {
    AddChart(kStripChart, GetFloat64TDR());
    OpenChart();
    // A message has the total and the number of its values as big-endian 32-bit integers, then the
    // values as big-endian doubles. The total includes the values that come with it. The last
    // argument cuts bytes off the end.
    const auto send = [&](uint32_t total, const std::vector<double>& values, size_t lost = 0) {
        std::vector<uint8_t> bytes(8 + 8 * values.size());
        const uint32_t numbers[] = {__builtin_bswap32(total), __builtin_bswap32(uint32_t(values.size()))};
        std::memcpy(bytes.data(), numbers, sizeof numbers);
        for (size_t i = 0; i < values.size(); i++) {
            const uint64_t number = __builtin_bswap64(std::bit_cast<uint64_t>(values[i]));
            std::memcpy(&bytes[8 + 8 * i], &number, sizeof number);
        }
        return AddSentPoints(graph, bytes.data(), bytes.size() - lost);
    };
    const auto points = [&] {
        QXLocalValue all(MakeArrayTD(1, GetFloat64TDR()));
        EXPECT_EQ(0, ReadChartHistory(graph, all));
        const int32_t count = int32_t(all.ArrayElementCount());
        const auto* const first = static_cast<const double*>(all.ArrayElementPtr().data);
        return count ? std::vector<double>(first, first + count) : std::vector<double>();
    };
    EXPECT_EQ(0, send(3, {1, 2, 3}));
    EXPECT_EQ((std::vector<double>{1, 2, 3}), points());
    // A total of 5 with two values means that three came before. That is just what is here, so the
    // two are added.
    EXPECT_EQ(0, send(5, {4, 5}));
    EXPECT_EQ((std::vector<double>{1, 2, 3, 4, 5}), points());
    // This message should have 24 bytes and comes with 21, so its last value is incomplete. The
    // total of 0x80000000 below is negative as an int32_t. Neither may change the five points.
    EXPECT_NE(0, send(7, {6, 7}, 3)) << "damaged";
    EXPECT_NE(0, send(0x80000000, {}));
    EXPECT_EQ(5u, points().size());
    // A total of 1 is less than the 5 counted so far, so the old points have to go.
    EXPECT_EQ(0, send(1, {9}));  // it was cleared there
    EXPECT_EQ(std::vector<double>{9}, points());
    // Of 250 values 100 come along. The gap can't be filled, but the count goes on at 250, so that
    // the samples keep the numbers they have in the program.
    EXPECT_EQ(0, send(250, std::vector<double>(100, 5)));  // others are lost
    EXPECT_EQ(100u, points().size());
    EXPECT_EQ(250, ChartHistory(graph).End());
    graph->objFlags &= ~uint32_t{kGraphFitY};
    // The second message has the same total as the first, so the total alone doesn't tell that
    // something changed. As all three values come along, they replace the old ones, also on the
    // screen. The y scale is not fitted, or both levels could look alike.
    for (const double level : {2, 8}) {  // cleared and written anew between two looks
        EXPECT_EQ(0, send(3, {level, level, level}));
        Display();
        EXPECT_EQ(0u, PixelsOffWhole()) << level;
    }
    // This frees both rings and the mutex. AddSentPoints then has to set the record up by itself.
    // The second DropChartRecord frees that again, so TearDown finds empty rings.
    DropChartRecord(graph);
    EXPECT_FALSE(record->shown.buffer || record->added.buffer || record->mutex);
    EXPECT_EQ(0, send(1, {9}));  // with a record that no program has set up
    EXPECT_EQ(std::vector<double>{9}, points());
    DropChartRecord(graph);
}

TEST_F(ChartsThreadTest, NewValuesLeaveAChartWhereTheUserPansIt) {
    AddChart(kStripChart, GetFloat64TDR());
    Write(std::vector<double>(100, 5));
    OpenChart();
    graph->graphCursor = kPanTool;
    ActionRecord record = {};
    const auto track = [&](uint32_t what, int16_t h) {
        record.event.what = what;
        record.where = {60, h};
        TrackGraphTool(graph, 0, record);
    };
    // The button is down until the last of these calls, and until then new values must not move
    // the range. The first ones after it is released bring the range to the newest sample again,
    // which is number 103.
    track(weMouseDown, 100);
    track(weMouseMove, 140);
    const double minimum = x->map.minimum;
    Write({5, 5});
    Display();
    EXPECT_EQ(minimum, x->map.minimum);
    track(weMouseUp, 140);
    Write({5, 5});
    Display();
    EXPECT_LT(minimum, x->map.minimum) << "it follows them again";
}

// As on a closed panel, where programs ask for the range.
TEST_F(ChartsThreadTest, ScalesFollowValuesThatAreNotDrawn) {
    AddChart(kStripChart, GetFloat64TDR());
    OpenChart();
    graph->objFlags |= kObjHidden;
    Write(std::vector<double>(300, 5));
    // A hidden graph isn't drawn, so TakeNewestValue has to bring the scales up to date. The
    // newest sample is number 299, hence 249 to 299. The values are all 5, and the y range must
    // still have some height around them.
    Display();
    EXPECT_TRUE(TakeNewestValue(graph));
    EXPECT_EQ(std::pair(249.0, 299.0), std::pair(x->map.minimum, x->map.maximum));
    EXPECT_TRUE(y->map.minimum < 5 && y->map.maximum > 5) << y->map.minimum << " to " << y->map.maximum;
    // Without new values a range that was set stays as it is. One more value, number 300, makes
    // the scale follow again.
    SetScaleRange(x, kExactRange, 220, 260);
    EXPECT_TRUE(TakeNewestValue(graph));
    EXPECT_EQ(260, x->map.maximum) << "a program has set it";
    Write({5});
    EXPECT_TRUE(TakeNewestValue(graph));
    EXPECT_EQ(300, x->map.maximum);
}

TEST_F(ChartsThreadTest, ItsFitToolShowsAllThatItHas) {
    AddChart(kStripChart, GetFloat64TDR());
    for (int32_t i = 0; i < 2; i++) ItemAt(graph->graphData->scales, i)->flags = 0;
    Write({2, 1, 3, 7});
    OpenChart();
    // Choosing the tool fits both scales at once, to samples 0 to 3 and values 1 to 7. On the
    // range of 50 the four samples would end far to the left of column 200.
    SetGraphTool(graph, kFitTool);
    WindowsFixture::Pump();
    EXPECT_EQ(std::pair(0.0, 3.0), std::pair(x->map.minimum, x->map.maximum));
    EXPECT_EQ(std::pair(1.0, 7.0), std::pair(y->map.minimum, y->map.maximum));
    EXPECT_TRUE(HasPlot(200));
}

TEST_F(ChartsThreadTest, ItsScrollBarFollowsAScaleThatIsFitted) {
    AddChart(kStripChart, GetFloat64TDR());
    Part* const bar = AddPart<Cosmetic>(graph, kCosmeticClass, kHorizontalBarPart, {140, 50, 150, 250});
    // AddPart has already put the bar into the list. It has to come out before it goes in at the
    // front, or the list would have it twice.
    ObjListRemove(graph->partsList, bar);
    ASSERT_EQ(0, ObjListInsert(&graph->partsList, bar, 0));  // in front of the frame
    Write(std::vector<double>(90, 5));
    OpenChart();
    // Ninety values put the range at 39 to 89, and fitting brings its start to 0. The bar lies in
    // front of the frame, so it has to follow without leaving old pixels behind.
    ASSERT_EQ(39, x->map.minimum);
    SetScaleFit(graph, 0, ScaleFit::LockOn);
    EXPECT_EQ(0, x->map.minimum);
    EXPECT_EQ(0u, PixelsLeftBehind(window));
}

// A scope shows only its newest page, a sweep also what is left of the one before.
TEST_F(ChartsThreadTest, ItsScaleFitsWhatAnotherUpdateModeShows) {
    AddChart(kScopeChart, GetFloat64TDR());
    Write(std::vector<double>(50, 2));
    OpenChart();
    // The first page of 50 is full, so 8 and 9 begin a new one. The scope shows just these two,
    // and 8 is the least. The sweep still has twos of the old page beside them.
    Write({8, 9});
    Display();
    ASSERT_EQ(8, y->map.minimum);
    SetChartUpdateMode(graph, kSweepMode);
    EXPECT_EQ(2, y->map.minimum);
}

TEST_F(ChartsThreadTest, WaveformsShowAtTheirTimes) {
    AddChart(kStripChart, MakeFloat64WaveformTD());
    const std::vector<double> samples = {1, 2, 1, 2, 1, 2, 1, 2, 1, 3};
    // The samples lie at 0 to 9, 10 to 19 and 40 to 49. Time 10 comes one interval after 9, so a
    // line joins them at 9.5, while nothing is drawn in the gap around 30.
    for (const double start : {0, 10, 40}) WriteWaveform(start, samples);
    OpenChart();
    const auto column = [&](double time) {
        int32_t h;
        ScaleMapValuesToPixels32(x->map, kTCFloat64, &time, 0, 1, &h, 4);
        return h;
    };
    EXPECT_EQ(std::pair(1.0, 3.0), std::pair(y->map.minimum, y->map.maximum));
    EXPECT_TRUE(HasPlot(column(9.5)));  // they follow each other
    EXPECT_FALSE(HasPlot(column(30)));
    EXPECT_TRUE(HasPlot(column(45)));
    WriteWaveform(100, samples);
    Display();
    // The last sample is at 109, and the range keeps its length of 50.
    EXPECT_EQ(std::pair(59.0, 109.0), std::pair(x->map.minimum, x->map.maximum));
}

// As simulated signals do, which all begin at 0.
TEST_F(ChartsThreadTest, AWaveformThatBeginsBeforeTheLastSampleReplacesWhatShows) {
    const TDImpPtr type = MakeFloat64WaveformTD();
    AddChart(kStripChart, type);
    graph->objFlags &= ~uint32_t{kGraphFitY};
    y->map.maximum = 10;
    OpenChart();
    // Each waveform has samples at 0 to 39, so the next one begins before the last sample and
    // takes its place. The levels differ and the y scale is fixed, so any rest of the old plot
    // would show as different pixels.
    for (const double level : {2, 8, 5}) {
        WriteWaveform(0, std::vector<double>(40, level));
        if (level == 5) {  // a program reads it before it is drawn
            // Reading already takes over the new waveform. The Display that follows must still
            // find out that the plot on the screen is an old one.
            PropRequest history(MakeArrayTD(1, type));
            history.Read(graph, {0x6342808});
            EXPECT_EQ(1, history.value.ArrayElementCount());
        }
        Display();
        EXPECT_EQ(0u, PixelsOffWhole()) << level;
    }
}

TEST_F(ChartsThreadTest, RowsOfAnotherLengthReplaceWhatShows) {
    AddChartOfRows();
    graph->objFlags &= ~uint32_t{kGraphFitY};
    y->map.maximum = 10;
    // Three plots stay listed even while the rows have two numbers, so the change has to be
    // noticed from the rows themselves. Their values are 6, 4 and 6, which puts each block at
    // another height than the one before it.
    graph->graphData->minPlots = 3;
    OpenChart();
    for (const int32_t plots : {3, 2, 3}) {
        WriteRows(40, std::vector<double>(size_t(plots), plots * 2));
        Display();
        EXPECT_EQ(0u, PixelsOffWhole()) << plots;
    }
}

// Many values come between two updates of the panel.
TEST_F(ChartsThreadTest, WaveformsThatTheProgramHasReplacedDoNotStay) {
    AddChart(kStripChart, MakeFloat64WaveformTD(), 4);
    // Asking for the range also takes over what the program has written, so each call counts as
    // one look at the history.
    const auto times = [&] {
        std::pair<double, double> range;
        EXPECT_TRUE(GetChartXRange(graph, &range.first, &range.second));
        return range;
    };
    const std::vector<double> samples(10, 1);
    // Each has ten samples, one second apart. The one at 5 begins before 9, and the one at 10
    // before 14, so each replaces its predecessor, and 10 to 19 is left.
    for (const double start : {0, 5, 10}) WriteWaveform(start, samples);
    EXPECT_EQ(std::pair(10.0, 19.0), times());
    for (const double start : {15, 20}) WriteWaveform(start, samples);
    EXPECT_EQ(std::pair(20.0, 29.0), times()) << "the first one was shown";
    // Now each begins right after the end of the last, and the capacity of 4 decides what stays.
    // For i = 5 the last four begin at 40, 50, 60 and 70, so the range is 40 to 79.
    for (int32_t i = 1; i < 12; i++) {
        WriteWaveform(20 + 10 * i, samples);
        EXPECT_EQ(std::pair(20.0 + 10 * std::max(i - 3, 0), 29.0 + 10 * i), times()) << "these follow each other";
    }
    // The waveform at 0 makes the history begin anew, but with room for four it is overwritten by
    // the one at 40 before anybody looks. The older ones have to be dropped all the same.
    for (int32_t i = 0; i < 5; i++) WriteWaveform(10 * i, samples);
    EXPECT_EQ(std::pair(10.0, 49.0), times());
}
TEST_F(ChartsThreadTest, RowsThatTheProgramHasReplacedDoNotStay) {
    AddChartOfRows();
    WriteRows(3, {1, 2});
    EXPECT_EQ(3, ChartHistory(graph).End());
    // The length of the rows changes twice between two looks and ends at 2, as it was. The three
    // old rows still must not join the new one, so the end is 1 and not 4. The next five rows have
    // the same length and are added, which makes 6.
    WriteRows(4, {1, 2, 3});
    WriteRows(1, {1, 2});
    EXPECT_EQ(1, ChartHistory(graph).End());
    WriteRows(5, {1, 2});
    EXPECT_EQ(6, ChartHistory(graph).End());
}

TEST_F(ChartsThreadTest, AHistoryStaysWhileItIsRead) {
    AddChartOfRows();
    WriteRows(3, {1, 2});
    {
        // While this object lives, the history it reads must not be replaced, although longer rows
        // are waiting in the record. The braces end its life, and after them the same question
        // finds four plots.
        const ChartHistory history(graph);
        WriteRows(5, {3, 4, 5, 6});  // by the program's thread
        EXPECT_EQ(2, PlotsOfChart(graph)) << "as it has to be drawn";
        ChartSamples samples;
        // Plot 1 has the second number of each row, so the three rows give three twos.
        history.Read(1, 0, 10, 0, &samples);
        EXPECT_EQ(std::vector<double>(3, 2), samples.y);
    }
    EXPECT_EQ(4, PlotsOfChart(graph));
}

TEST_F(ChartsThreadTest, WaveformsNameTheirPlots) {
    const TDImpPtr type = MakeFloat64WaveformTD();
    AddChart(kStripChart, type);
    graph->objFlags |= kGraphUsesAttributes;
    QXLocalValue waveform(type);
    const TDImpPtr fields = MeasureElementTD(type);
    // The fields are reached by type and offset: 0 is the start, 1 the interval, 2 the samples and
    // 4 the attributes. A start of 3.8e9 seconds lies far outside the range of 0 to 50, so the
    // scale has to move there.
    auto* const place = static_cast<uint8_t*>(waveform.data);
    const std::array<double, 3> samples = {1, 2, 1};
    QXDataPtr{GetEltTDR(fields, 0), place}.SetDouble(3.8e9);
    QXDataPtr{GetEltTDR(fields, 1), place + fields.EltOffset(1)}.SetDouble(1);
    QXDataPtr{GetEltTDR(fields, 2), place + fields.EltOffset(2)}.SetNumericArray(kTCFloat64, samples.data(), 3);
    auto** const attributes = reinterpret_cast<QxVariant**>(place + fields.EltOffset(4));
    for (const auto& [name, text] : {std::pair("ZD_ChannelName", "pressure"), {"ZD_ExpXDimension", "t"}}) {
        QXLocalValue value(GetStringTDR());
        value.SetString(text);
        ASSERT_EQ(0, QxVariant::SetAttributeInHolder(attributes, name, value.data, value.type));
    }
    const uint8_t isRelative = 0;
    ASSERT_EQ(0, QxVariant::SetAttributeInHolder(attributes, "ZD_ExpIsRelativeTime", &isRelative, GetBooleanTDR()));
    EXPECT_EQ(0, WriteNonFlatVectStripChartHistoryData(Header(), waveform.data, 1, offset, &type, nullptr, 0, 0));
    OpenChart();
    EXPECT_EQ("pressure", StrOf(ItemAt(graph->graphData->plots, 0)->plotName));
    EXPECT_TRUE(x->Format().ends_with(">T")) << x->Format();
    EXPECT_EQ(std::string_view::npos, x->Format().find("-1")) << x->Format();
    // The three samples span 2 seconds of a range of 50 that ends with them, so the plot is found
    // just inside the right edge.
    EXPECT_TRUE(HasPlot(kPlotArea.right - 4));
}

// Also those that there are no values for yet have their looks.
TEST_F(ChartsThreadTest, PlotsStayAsLongAsTheLegendListsThem) {
    AddChart(kStripChart, GetFloat64TDR());
    auto* const legend = AddPart<IndexArray>(graph, kArrayClass, kPlotLegendPart, {141, 60, 159, 140});
    legend->objFlags |= kObjHidden;
    // The last cell is number 2, so the legend lists three plots, while the values written below
    // make one. The colour given to the third tells whether its entry outlives the opening of the
    // panel.
    legend->lastCell = {2, 0};
    ASSERT_EQ(0, SetNumPlots(graph, 3));
    (*graph->graphData->plots)->items[2].color = 0x123456;
    Write({1, 2});
    OpenChart();
    ASSERT_EQ(3, ItemCount(graph->graphData->plots));
    EXPECT_EQ(0x123456u, (*graph->graphData->plots)->items[2].color);
}

TEST_F(ChartsThreadTest, APageShowsItsPlots) {
    AddChart(kStripChart, GetFloat64TDR());
    Write({1, 2, 3});
    OpenChart();
    const TempFolder folder;
    const AutoPath file(PathRef((folder / "chart.ps").c_str(), PathRefFormatUnix()));
    ASSERT_EQ(0, PrintPanelToPostScriptFile(&program->vi, true, file, false));
    const std::string text = folder.Read("chart.ps");
    // The search goes back from the first line drawn, so a resolution that is set only after it
    // doesn't count.
    const size_t line = text.find(" polyLine"), resolution = text.rfind("% set res", line);
    ASSERT_NE(text.npos, line);
    EXPECT_NE(text.npos, resolution) << "of the printer, whose pixels the points are";
}

TEST_F(ChartsThreadTest, ScalesMayBeFarWiderThanTheHistory) {
    AddChart(kStripChart, GetFloat64TDR());
    const std::vector<double> values(20, 5);
    OpenChart();
    for (const int16_t kind : {kStripChart, kSweepChart, kScopeChart}) {
        graph->graphType = kind;
        // Ends that are huge, infinite, not a number, equal or reversed can't simply be turned
        // into sample numbers. The count of points has to follow the 100 samples in the ring and
        // not the width of the range.
        for (const auto& [low, high] : {std::pair(0.0, 1e12),
                                        {-1e9, 50.0},
                                        {std::nan(""), 50.0},
                                        {0.0, HUGE_VAL},
                                        {-1e300, 1e300},
                                        {5.0, 5.0},
                                        {50.0, 0.0}}) {
            x->map.minimum = low;
            x->map.maximum = high;
            EXPECT_EQ(0, WriteVectStripChartHistoryDataUID(Header(), values.data(), 20, offset, 0, nullptr, 0, 0));
            Display();
            EXPECT_LE(ItemAt(graph->graphData->plots, 0)->cnt, 101)
                << low << " " << high;  // those that it still has, and a gap
        }
    }
}

// New values are drawn beside what shows already; the picture is the same as if all of it were drawn.
TEST_F(ChartsThreadTest, WhatIsAddedLooksLikeTheWhole) {
    AddChart(kStripChart, (MakeClusterTD() << GetFloat64TDR() << GetFloat64TDR()).Canonical());
    OpenChart();
    // The fixed seed gives the same values in each run. The condition of the innermost loop draws
    // a number before each pass, so a round adds one to five points, and a change to that loop
    // changes all that comes after it.
    std::mt19937 random(7);
    double at = 0;
    for (const int16_t kind : {kStripChart, kScopeChart, kSweepChart}) {
        SCOPED_TRACE(kind);
        ClearChart(graph);
        graph->graphType = kind;
        y->map.minimum = -1.2;
        y->map.maximum = 1.2;
        graph->objFlags &= ~uint32_t{kGraphFitY};
        for (int32_t round = 0; round < 60; round++) {
            std::vector<double> values;
            for (uint32_t i = 0; i < 1 + random() % 5; i++) {
                at += 0.3;
                values.push_back(std::sin(at));
                values.push_back(std::cos(at * 0.7));
            }
            Write(values, 2);
            Display();
            // PixelsOffWhole draws the chart afresh and so wipes out errors that have built up.
            // With a check in each sixth round, those of six additions can add up before they are
            // counted.
            if (round % 6 == 5) {
                EXPECT_LE(PixelsOffWhole(), kColumns + 20) << round;
            }
        }
        // The range began as 0 to 50, so it has moved on by at least 100, and scope and sweep have
        // gone through new pages as well.
        EXPECT_GE(x->map.UpperEnd(), 150);
    }
}

// Values come just when the window has some of itself drawn again, as below a menu that closes.
TEST_F(ChartsThreadTest, UpdatesOfAPartLoseNoNewValues) {
    AddChart(kScopeChart, GetFloat64TDR());
    graph->objFlags &= ~uint32_t{kGraphFitY};
    OpenChart();
    for (const int16_t kind : {kScopeChart, kSweepChart}) {
        ClearChart(graph);
        graph->graphType = kind;
        for (const Rect& part : {Rect{112, 60, 120, 80}, Rect{20, 230, 40, 245}}) {  // of a scale, and of the plots
            Write({1, 9, 1, 9, 1, 9});
            Display();
            // These six are in the record but not on the screen when WUpdate draws the part. If
            // that drawing counted them as shown, Display would leave them out everywhere else in
            // the chart.
            Write({1, 9, 1, 9, 1, 9});
            InvalObj(graph->heap, &part);
            WUpdate(window);
            Display();
            EXPECT_EQ(0u, PixelsOffWhole()) << kind << ", " << part.top;
        }
    }
}

// Each plot has an area of its own. Between them the panel shows.
TEST_F(ChartsThreadTest, SweepsLeaveNothingBetweenPlotAreas) {
    AddChart(kSweepChart, (MakeClusterTD() << GetFloat64TDR() << GetFloat64TDR()).Canonical());
    // The graph's own plot area is cut off at row 60, and a second one, with partOrder 1, takes
    // the rows from 60 to 110.
    FindPart(graph, kContentPart)->bounds.bottom = 60;
    AddPart<Cosmetic>(graph, kCosmeticClass, kContentPart, {60, 50, 110, 250})->partOrder = 1;
    OpenChart();
    for (int32_t i = 0; i < 20; i++) {
        Write({5, 5}, 2);
        Display();
    }
    EXPECT_EQ(0u, PixelsLeftBehind(window));
}

// A new sweep begins at another value, where the marks needn't come to the same places.
TEST_F(ChartsThreadTest, GridLinesOfNewSweepsLieAtTheirMarks) {
    AddChart(kSweepChart, GetFloat64TDR());
    graph->objFlags &= ~uint32_t{kGraphFitY};
    x->map.maximum = 47;
    x->map.start = 0;
    x->map.increment = 10;
    OpenChart();
    // Marks lie at multiples of 10. In the sweep from 0 to 47 their lines are 0, 10 and 20 from
    // the left edge. Sample 47 begins the next sweep, whose first mark is 50, just 3 from the
    // edge. The lines therefore have to be drawn at new places instead of being kept.
    Write(std::vector<double>(45, 5));
    Display();
    for (int32_t i = 0; i < 4; i++) {
        Write({5, 5});
        Display();
    }
    EXPECT_EQ(47, x->map.LowerEnd());
    EXPECT_EQ(0u, PixelsOffWhole());
}

// Values come while the user draws out a rectangle. It stays, and leaves nothing behind.
TEST_F(ChartsThreadTest, ARectangleStaysWhileValuesCome) {
    AddChart(kStripChart, GetFloat64TDR());
    graph->objFlags &= ~uint32_t{kGraphFitY};
    OpenChart();
    for (const int16_t kind : {kStripChart, kScopeChart, kSweepChart}) {
        SCOPED_TRACE(kind);
        graph->graphType = kind;
        graph->graphCursor = kZoomToRectTool;
        Write(std::vector<double>(60, 5));
        Display();
        Hold(weMouseDown, {20, 60});
        Hold(weMouseMove, {90, 240});
        // The rectangle goes from row 20 to row 90, so row 89 has its lower edge. Red in a pixel
        // there means that the outline lies over it.
        const auto isInverted = [this](int32_t h) { return (ColorAt(h, 89) & 0xFF0000) != 0; };
        for (int32_t i = 0; i < 5; i++) {
            EXPECT_TRUE(isInverted(70) && isInverted(230)) << i;
            Write({5, 5, 5});
            Display();
        }
        // Back at its first corner the rectangle is empty, so the outline has to go, and the
        // button comes up with no area chosen.
        Hold(weMouseMove, {20, 60});
        EXPECT_FALSE(isInverted(70) || isInverted(230));
        Hold(weMouseUp, {20, 60});
    }
}

TEST_F(ChartsThreadTest, SeveralWaveformsHaveAPlotEach) {
    const TDImpPtr waveform = MakeFloat64WaveformTD();
    AddChart(kStripChart, MakeArrayTD(1, waveform));
    // The ring holds the waveforms themselves and not the array handles that AddChart has reckoned
    // with, so size, type and count have to change together. 100 rows of two waveforms make 200
    // elements for TearDown. The new buffer has room for nothing but its first 8 bytes, and
    // SpectroAccum has to enlarge it.
    record->elementSize = int32_t(waveform.DataSize());
    element = waveform;
    elements = 200;
    DSDisposeHandle(record->added.buffer);
    record->added.buffer = DSNewHClr(8);
    **reinterpret_cast<int32_t**>(record->added.buffer) = 100;
    const auto write = [&](double start) {
        QXLocalValue row(ObjGetTDR(graph));
        ASSERT_EQ(0, row.SetArraySize(2));
        for (int32_t i = 0; i < 2; i++) {
            const QXDataPtr one = {MeasureElementTD(waveform), row.Element(i).data};
            // The second waveform lies one higher than the first: 1, 2, 3, 2, 1 and 2, 3, 4, 3, 2.
            // Together they give the y range of 1 to 4.
            const std::array<double, 5> samples = {1.0 + i, 2.0 + i, 3.0 + i, 2.0 + i, 1.0 + i};
            one.Element(0).SetDouble(start);
            one.Element(1).SetDouble(1);
            one.Element(2).SetNumericArray(kTCFloat64, samples.data(), 5);
        }
        SpectroInput input;
        input.array = row.GetHandle();
        input.element = waveform;
        input.oneRow = true;
        EXPECT_EQ(0, SpectroAccum(record->elementSize, record->dataOffset, input, &record->added, {}));
    };
    write(0);
    write(5);
    OpenChart();
    EXPECT_EQ(2, ItemCount(graph->graphData->plots));
    EXPECT_EQ(std::pair(1.0, 4.0), std::pair(y->map.minimum, y->map.maximum));
    write(45);
    write(50);
    Display();
    // The waveforms at 50 end at 54, so the range of 50 begins at 4.
    EXPECT_EQ(std::pair(4.0, 54.0), std::pair(x->map.minimum, x->map.maximum));
    EXPECT_LE(PixelsOffWhole(), kColumns + 4);
    write(3);  // before the end of the last one: they begin anew
    Display();
    double first = 0, last = 0;
    EXPECT_TRUE(GetChartXRange(graph, &first, &last));
    // A start of 3 lies before 54, so one row is left, with samples at 3 to 7.
    EXPECT_EQ(std::pair(3.0, 7.0), std::pair(first, last));

    graph->graphData->flags ^= GraphPrivateData::kTransposed;  // that is for numbers
    PropRequest history(MakeArrayTD(2, waveform));
    // The sizes have to be 1 row and 2 waveforms although the flag for transposing is set. The
    // second round reads what the first has written back, so dimensions that were swapped on the
    // way in would show up then.
    for (int32_t i = 0; i < 2; i++) {  // what a program has read it may write
        history.Read(graph, {0x6342808});
        const UHandle rows = history.value.GetHandle();
        ASSERT_TRUE(rows);
        const auto* const sizes = reinterpret_cast<const int32_t*>(*rows);
        EXPECT_EQ(std::pair(1, 2), std::pair(sizes[0], sizes[1]));
        history.Write(graph, {0x6342808});
        EXPECT_EQ(0, history.error);
    }
}

TEST_F(ChartsThreadTest, ItIsDrawnAgainWhenItsHistoryBeginsAnew) {
    AddChart(kStripChart, GetFloat64TDR());
    Write(std::vector<double>(20, 5));
    OpenChart();
    // Setting the field directly draws nothing, so the old picture stays. Twenty samples on a
    // range of 500 would end far to the left of column 100, so that column empties as soon as the
    // chart is drawn again. No Display follows ResetChartHistory, which has to bring the drawing
    // about by itself.
    x->map.maximum = 500;  // of which nobody hears
    WindowsFixture::Pump();
    EXPECT_TRUE(HasPlot(100));
    chart::ResetChartHistory(&record->added, {&program->vi, graph});
    WindowsFixture::Pump();
    EXPECT_FALSE(HasPlot(100));
    EXPECT_EQ(0, record->added.total);
    TDImpPtr its = GetFloat64TDR();
    GetChartHistoryEltTDR(&program->vi, graph, nullptr, 0, &its);
    EXPECT_FALSE(its) << "the record's type here is no cluster";
}

TEST_F(ChartsThreadTest, ProgramsWriteWhileItDraws) {
    AddChart(kStripChart, GetFloat64TDR());
    OpenChart();
    constexpr int32_t kValues = 20000;
    std::atomic<bool> isDone = false;
    std::thread program([&] {
        // Each value is the number of its own sample, so one that was lost or counted twice would
        // shift the last 100 that are compared below.
        for (int32_t i = 0; i < kValues; i++) {
            const double value = i;
            WriteVectStripChartHistoryDataUID(Header(), &value, 1, offset, 0, nullptr, 0, 0);
        }
        isDone = true;
    });
    while (!isDone) Display();
    // The last values may come after the loop's final look, so one more Display is needed when the
    // thread has ended.
    program.join();
    Display();
    double first = 0, last = 0;
    EXPECT_TRUE(GetChartXRange(graph, &first, &last));
    EXPECT_EQ(std::pair(kValues - 100.0, kValues - 1.0), std::pair(first, last));  // none was counted twice, or lost
    PropRequest history(MakeArrayTD(1, GetFloat64TDR()));
    history.Read(graph, {0x6342808});
    ASSERT_EQ(100, history.value.ArrayElementCount());
    for (int32_t i = 0; i < 100; i++) EXPECT_EQ(kValues - 100 + i, history.value.Element(i).GetDouble());
}

// What lies behind a transparent plot area is drawn by the window, and with it the chart.
TEST_F(ChartsThreadTest, TransparentOnesScroll) {
    AddChart(kStripChart, GetFloat64TDR());
    // What shows through the plot area doesn't move with the plot, so a kept picture can't be
    // scrolled, and cachedImage has to stay 0. Eighty values put the range at 29 to 79.
    static_cast<Cosmetic*>(FindPart(graph, kContentPart))->bgColor = kNoPlotColor;
    OpenChart();
    for (int32_t i = 0; i < 40; i++) {
        Write({1, 2});
        Display();
    }
    EXPECT_EQ(std::pair(29.0, 79.0), std::pair(x->map.minimum, x->map.maximum));
    EXPECT_TRUE(HasPlot(60));
    EXPECT_TRUE(HasPlot(240));
    EXPECT_EQ(0u, graph->cachedImage);
}

// The data of some programs say nothing of it.
TEST_F(ChartsThreadTest, AHistoryHasTheUsualLengthUnlessItHasAnother) {
    AddChart(kStripChart, GetFloat64TDR());
    // This leaves a record with neither a buffer nor sizes. A value written before the panel opens
    // has no place to go and isn't counted either, so the numbering below begins at 0.
    DSDisposeHandle(record->added.buffer);
    record->added.buffer = nullptr;
    record->elementSize = record->dataOffset = 0;
    Write({1});  // lost
    OpenChart();
    Write(std::vector<double>(2000, 5));
    Display();
    double first = 0, last = 0;
    EXPECT_TRUE(GetChartXRange(graph, &first, &last));
    // The usual length is 1024 entries: of samples 0 to 1999 those from 976 on are left.
    EXPECT_EQ(std::pair(976.0, 1999.0), std::pair(first, last));
}

// Programs read and write what a chart has kept, and how it goes on.
TEST_F(ChartsThreadTest, ProgramsHaveItsHistory) {
    AddChart(kStripChart, GetFloat64TDR());
    Write(std::vector<double>(250, 1));
    Write({2, 3});
    OpenChart();
    constexpr uint32_t kHistory = 0x6342808, kUpdateMode = 0x6342806, kCurrentPlot = 0x6342804;
    PropRequest history(MakeArrayTD(1, GetFloat64TDR()));
    history.Read(graph, {kHistory});
    EXPECT_EQ(0, history.error);
    ASSERT_EQ(100, history.value.ArrayElementCount());
    // Of the 252 values the last 100 are 98 ones, then 2 and 3.
    EXPECT_EQ(std::pair(1.0, 3.0),
              std::pair(history.value.Element(0).GetDouble(), history.value.Element(99).GetDouble()));

    const std::array<double, 3> values = {7, 8, 9};
    ASSERT_EQ(0, history.value.SetNumericArray(kTCFloat64, values.data(), 3));
    history.Write(graph, {kHistory});
    EXPECT_EQ(0, history.error);
    WindowsFixture::Pump();
    // Writing the history replaces it. With three samples the range begins at 0 again.
    EXPECT_EQ(std::pair(0.0, 50.0), std::pair(x->map.minimum, x->map.maximum));
    PropRequest integers(MakeArrayTD(1, GetInt32TDR()));
    integers.Read(graph, {kHistory});
    ASSERT_EQ(3, integers.value.ArrayElementCount());
    EXPECT_EQ(9, integers.value.Element(2).GetInt32());
    // The integers go back into a chart of doubles and are then read as doubles, so the numbers
    // are converted in both directions.
    integers.Write(graph, {kHistory});
    history.Read(graph, {kHistory});
    ASSERT_EQ(3, history.value.ArrayElementCount());
    EXPECT_EQ(8, history.value.Element(1).GetDouble());

    constexpr uint32_t kValue = 0x6332012;  // one more point
    PropRequest value(GetFloat64TDR());
    value.value.SetDouble(10);
    // Unlike the history, the value is added to what is there, so three points become five.
    for (int32_t i = 0; i < 2; i++) {
        value.Write(graph, {kValue});
        EXPECT_EQ(0, value.error);
    }
    history.Read(graph, {kHistory});
    ASSERT_EQ(5, history.value.ArrayElementCount());
    EXPECT_EQ(10, history.value.Element(4).GetDouble());

    graph->objFlags |= kGraphFitScaleLabels;
    Part* const frame = FindPart(graph, kFramePart);
    // The frame has 4 pixels left beside the plot area, too few for the labels of a range that
    // follows 100 samples.
    frame->bounds.right = kPlotArea.right + 4;
    ASSERT_EQ(0, history.value.SetArraySize(100));
    history.Write(graph, {kHistory});
    EXPECT_GT(frame->bounds.right, x->bounds.right) << "its scale has longer numbers";

    PropRequest number(GetInt32TDR());
    for (const auto& [mode, type] : {std::pair(2, kSweepChart), {1, kScopeChart}, {0, kStripChart}}) {
        number.value.SetInt32(mode);
        number.Write(graph, {kUpdateMode});
        EXPECT_EQ(type, graph->graphType);
        number.Read(graph, {kUpdateMode});
        EXPECT_EQ(mode, number.value.GetInt32());
    }
    // The chart has one plot, number 0, so 1 is refused.
    number.value.SetInt32(1);
    number.Write(graph, {kCurrentPlot});
    EXPECT_EQ(kErrBadValue, number.error);
}

// Programs keep the history of a chart of dynamic data and give it back later.
TEST_F(ChartsThreadTest, TakesBackAHistoryOfDynamicData) {
    const TDImpPtr type = MakeExpressDynamicTD().Canonical(), waveform = MakeFloat64WaveformTD();
    AddChart(kStripChart, type);
    // Dynamic data is here a cluster around an array of waveforms, and the ring holds these one by
    // one. 100 entries of two signals make 200 elements for TearDown.
    record->elementSize = int32_t(waveform.DataSize());
    element = waveform;
    elements = 200;
    DSDisposeHandle(record->added.buffer);
    record->added.buffer = DSNewHClr(8);
    **reinterpret_cast<int32_t**>(record->added.buffer) = 100;
    OpenChart();
    for (const double start : {0, 5, 10}) {
        QXLocalValue value(type);
        QXDataPtr signals = value.Element(0);
        ASSERT_EQ(0, signals.SetArraySize(2));
        for (int32_t i = 0; i < 2; i++) {
            const QXDataPtr one = {MeasureElementTD(waveform), signals.Element(i).data};
            // The first sample is the start plus the number of the signal, so the second signal of
            // the last entry can be told by its start of 10 and first sample of 11.
            const std::array<double, 5> samples = {start + i, 2, 3, 2, 1};
            one.Element(0).SetDouble(start);
            one.Element(1).SetDouble(1);
            one.Element(2).SetNumericArray(kTCFloat64, samples.data(), 5);
        }
        // Write2DStripChartHistoryData gets just the array of signals, AddToChartHistory the whole
        // cluster. What comes in either way has to end up in one history, in the order in which it
        // was written.
        if (start == 5) {  // as compiled code writes
            EXPECT_EQ(0, Write2DStripChartHistoryData(Header(), signals.GetHandle(), offset, 0, Header()->typeMap,
                                                      GetFPDCOInfo(Header(), 0)->dataItem, 1, nullptr, 0, 0));
        } else {
            EXPECT_EQ(0, AddToChartHistory(graph, value.data));
        }
    }
    constexpr uint32_t kHistory = 0x6342808;
    PropRequest kept(MakeArrayTD(1, type)), again(MakeArrayTD(1, type)), nothing(MakeArrayTD(1, type));
    kept.Read(graph, {kHistory});
    ASSERT_EQ(3, kept.value.ArrayElementCount());
    // An empty array is a valid history and clears the chart. What was read before is a copy that
    // this doesn't touch, so it can be written back below.
    nothing.Write(graph, {kHistory});
    EXPECT_EQ(0, nothing.error);
    again.Read(graph, {kHistory});
    EXPECT_EQ(0, again.value.ArrayElementCount());
    kept.Write(graph, {kHistory});
    EXPECT_EQ(0, kept.error);
    again.Read(graph, {kHistory});
    ASSERT_EQ(3, again.value.ArrayElementCount());
    const QXDataPtr last = again.value.Element(2).Element(0);
    ASSERT_EQ(2, last.ArrayElementCount());
    const QXDataPtr second = {MeasureElementTD(waveform), last.Element(1).data};
    EXPECT_EQ(std::pair(10.0, 11.0),
              std::pair(second.Element(0).GetDouble(), second.Element(2).Element(0).GetDouble()));

    PropRequest one(type);
    // A single value, not put into an array, is taken as a history of one entry.
    ASSERT_EQ(0, one.value.CopyFrom(again.value.Element(2)));
    one.Write(graph, {kHistory});
    EXPECT_EQ(0, one.error);
    again.Read(graph, {kHistory});
    EXPECT_EQ(1, again.value.ArrayElementCount());
}

// Rows of values become columns of colours, which move as the samples of other charts do.
TEST_F(ChartsThreadTest, IntensityChartsShowRowsAsColumns) {
    AddChart(kStripChart, MakeArrayTD(2, GetFloat64TDR()));
    graph->graphType = kIntensityStripChart;
    // As in AddChartOfRows the ring holds bare doubles. Each row written below has four of them,
    // which fill the y range of 0 to 4 as one column of cells.
    record->elementSize = 8;
    record->dataOffset = 8;
    element = GetFloat64TDR();
    elements = 0;
    Scale* const z = AddScale(graph, {0, 251, 120, 268}, kScaleFlags | Scale::kColorScale, kZScalePart);
    // The values 20 and -1 lie outside of 0 to 10 on either side, so they get the two colours
    // given here for above and below.
    z->map.minimum = 0;
    z->map.maximum = 10;
    z->map.belowColour = 0x0000FF;
    z->map.aboveColour = 0xFF0000;
    ASSERT_EQ(3, SyncScaleTables(graph));
    *ItemAt(graph->graphData->scales, 2) = {int16_t(kZScalePart), 0, 0, kNoPlotColor, kNoPlotColor, 0, 0, {}, 0, 0};
    y->map.minimum = 0;
    y->map.maximum = 4;
    const auto write = [&](int32_t rows, double value) {
        QXLocalValue block(ObjGetTDR(graph));
        ASSERT_EQ(0, block.SetArraySize2D(rows, 4));
        for (int32_t i = 0; i < rows * 4; i++) static_cast<double*>(block.ArrayElementPtr().data)[i] = value;
        SpectroInput input;
        input.array = block.GetHandle();
        EXPECT_EQ(0, SpectroAccum(8, 8, input, &record->added, {}));
    };
    // Twenty rows on a range of 50 reach two fifths of the way across, so column 70 has a cell and
    // column 200 is still black.
    write(20, 20);
    OpenChart();
    EXPECT_EQ(0xFF0000u, ColorAt(70, 60));
    EXPECT_EQ(kBlack, ColorAt(200, 60));
    for (const int16_t kind : {kIntensityStripChart, kIntensityScopeChart, kIntensitySweepChart}) {
        SCOPED_TRACE(kind);
        graph->graphType = kind;
        // Blocks have one to four rows and change colour each time, so a column that was moved to
        // the wrong place shows up.
        for (int32_t round = 0; round < 30; round++) {
            write(1 + round % 4, round % 2 ? 20 : -1);
            Display();
            if (round % 5 == 4) {
                EXPECT_LE(PixelsOffWhole(), 5 * kColumns) << round;  // edges of cells are rounded
            }
        }
    }
    // As text they are what the scales show.
    EmptyChartHistory(graph);
    for (const double value : {1, 2, 3}) write(1, value);
    // The x range from 1 leaves out the first row, and the y range from 0 to 1 keeps two of the
    // four numbers of a row. Each row that is left becomes a line of text.
    SetScaleRange(x, kExactRange, 1, 50);
    SetScaleRange(y, kExactRange, 0, 1);
    EXPECT_EQ("2\t2\t\n3\t3\t\n", GraphDataAsText(graph));

    constexpr uint32_t kHistory = 0x6344006, kUpdateMode = 0x6344005;
    PropRequest history(MakeArrayTD(2, GetFloat64TDR())), mode(GetInt32TDR());
    history.Read(graph, {kHistory});
    ASSERT_EQ(12, history.value.ArrayElementCount());
    // The three rows of four lie one after the other, so index 4 is the first number of the second
    // row.
    EXPECT_EQ(2, static_cast<double*>(history.value.ArrayElementPtr().data)[4]);
    ASSERT_EQ(0, history.value.SetArraySize2D(2, 3));
    for (int32_t i = 0; i < 6; i++) static_cast<double*>(history.value.ArrayElementPtr().data)[i] = i;
    history.Write(graph, {kHistory});
    EXPECT_EQ(0, history.error);
    SetScaleRange(x, kExactRange, 0, 50);
    // The rows are now 0, 1, 2 and 3, 4, 5, and the y range still shows the first two numbers of
    // each.
    EXPECT_EQ("0\t1\t\n3\t4\t\n", GraphDataAsText(graph));
    mode.value.SetInt32(1);
    mode.Write(graph, {kUpdateMode});
    EXPECT_EQ(kIntensityScopeChart, graph->graphType);
}

// Also when there are so many samples that other plots are thinned out.
TEST_F(ChartsThreadTest, TheFillBetweenTwoPlotsStaysBetweenThem) {
    constexpr uint32_t kFill = 0x00FF00;
    constexpr int32_t kSamples = 4000;
    AddChart(kStripChart, (MakeClusterTD() << GetFloat64TDR() << GetFloat64TDR()).Canonical(), kSamples);
    x->map.maximum = kSamples;
    graph->objFlags &= ~uint32_t{kGraphFitY};
    y->map.minimum = 0;
    y->map.maximum = 10;
    std::vector<double> values;
    for (int32_t i = 0; i < kSamples; i++) {
        // In the first half the lower plot runs between 0.4 and 1 and the upper one between 3 and
        // 3.4. In the second they run between 6.4 and 7 and between 9 and 9.4. The small steps
        // give the many samples in one column of pixels different values.
        const double middle = i < kSamples / 2 ? 2 : 8;
        values.insert(values.end(), {middle - 1 - i % 7 * 0.1, middle + 1 + i % 5 * 0.1});
    }
    Write(values, 2);
    ASSERT_EQ(0, SetNumPlots(graph, 2));
    PlotData* const lower = ItemAt(graph->graphData->plots, 0);
    // This fills from plot 0 to plot 1, in the colour of pointColor. SetNumPlots comes first
    // because the entries of both plots have to be there.
    lower->fillStyle = uint16_t(kFillToPlot + 1);
    lower->pointColor = kFill;
    OpenChart();
    const auto filled = [&](int32_t h, int32_t top, int32_t bottom) {
        int32_t rows = 0;
        for (int32_t v = top; v < bottom; v++) rows += ColorAt(h, v) == kFill;
        return rows;
    };
    // The jump is in the middle, near column 150. To the left of it the fill belongs in the lower
    // rows, to the right in the upper ones. Fill in the other half means that it went beyond the
    // two plots.
    for (const int32_t h : {60, 90, 130, 170, 200, 240}) {  // in the upper half of the plot area, and in the lower one
        const int32_t above = filled(h, 12, 60), below = filled(h, 60, 108);
        EXPECT_EQ(0, h < 150 ? above : below) << h;
        EXPECT_LT(10, h < 150 ? below : above) << h;
    }
}

// Of many samples in a column of pixels only some are drawn.
TEST_F(ChartsThreadTest, SpikesBesideGapsShow) {
    AddChart(kSweepChart, GetFloat64TDR(), 20000);
    x->map.maximum = 15000;
    graph->objFlags &= ~uint32_t{kGraphFitY};
    y->map.minimum = 0;
    y->map.maximum = 10;
    std::vector<double> values(14000, 1);
    // A column of pixels stands for about 75 samples. The spike at 7006 falls into the same column
    // as the gap at 7001, where thinning out could lose it, while the one at 3006 has nothing but
    // ones around it.
    values[7001] = std::numeric_limits<double>::quiet_NaN();
    values[3006] = values[7006] = 9;
    Write(values);
    OpenChart();
    int32_t spikes = 0;
    // Row 40 lies between the heights of 1 and 9, so just the spikes cross it, each in one column.
    for (int32_t h = 52; h < 248; h++) spikes += ColorAt(h, 40) == kWhite;
    EXPECT_EQ(2, spikes);
}

TEST_F(ChartsThreadTest, HistoriesOfOtherTypesAreRefused) {
    AddChart(kStripChart, GetFloat64TDR());
    Write({1, 2, 3});
    OpenChart();
    constexpr uint32_t kHistory = 0x6342808;
    // Strings can't become numbers, and the table has one dimension too many. The waveforms below
    // are refused as well, since the entries here are single numbers. After all three the samples
    // 0 to 2 must still be there.
    PropRequest texts(MakeArrayTD(1, GetStringTDR())), table(MakeArrayTD(2, GetFloat64TDR()));
    for (PropRequest* const other : {&texts, &table}) {
        other->Write(graph, {kHistory});
        EXPECT_EQ(kErrBadArg, other->error);
    }
    PropRequest waveforms(MakeArrayTD(1, MakeFloat64WaveformTD()));
    waveforms.Write(graph, {kHistory});
    EXPECT_EQ(kErrBadArg, waveforms.error);
    double first = 0, last = 0;
    EXPECT_TRUE(GetChartXRange(graph, &first, &last)) << "it keeps what it has";
    EXPECT_EQ(2, last);
    record->elementSize = 1;  // out of a damaged program
    EXPECT_FALSE(GetChartXRange(graph, &first, &last));
    // TearDown steps through the rings by this size, so it has to be right again.
    record->elementSize = sizeof(double);
}

TEST_F(ChartsThreadTest, AHistoryOfRowsHasTwoDimensions) {
    AddChartOfRows();
    // A history of rows is a table, one dimension for the rows and one for the plots, so arrays
    // with one or three dimensions can't be taken.
    for (const uint32_t dimensions : {1, 3}) {
        PropRequest history(MakeArrayTD(dimensions, GetFloat64TDR()));
        history.Write(graph, {0x6342808});
        EXPECT_EQ(kErrBadArg, history.error) << dimensions;
    }
}
TEST_F(ChartsThreadTest, AHistoryOfLongNumbersIsNoneOfPairs) {
    // Two 32-bit integers take 8 bytes, as one double does. By size alone this history would fit,
    // so the types themselves have to be compared.
    AddChart(kStripChart, (MakeClusterTD() << GetInt32TDR() << GetInt32TDR()).Canonical());
    PropRequest history(MakeArrayTD(1, GetFloat64TDR()));
    ASSERT_EQ(0, history.value.SetArraySize(1));
    history.Write(graph, {0x6342808});
    EXPECT_EQ(kErrBadArg, history.error);
}
TEST_F(ChartsThreadTest, HistoriesOfOtherNumbersAreConverted) {
    constexpr uint32_t kHistory = 0x6342808;
    AddChart(kStripChart, (MakeClusterTD() << GetFloat64TDR() << GetFloat64TDR()).Canonical());
    OpenChart();
    // Pairs of 64-bit integers take the same 16 bytes as pairs of doubles, so copying them would
    // fit by size and still give wrong numbers. Pairs of 32-bit integers take half as much.
    for (const TDImpPtr& number : {GetInt64TDR(), GetInt32TDR()}) {
        PropRequest history(MakeArrayTD(1, (MakeClusterTD() << number << number).Canonical()));
        ASSERT_EQ(0, history.value.SetArraySize(2));
        history.value.Element(1).Element(0).SetInt32(3);
        history.value.Element(1).Element(1).SetInt32(-4);
        history.Write(graph, {kHistory});
        EXPECT_EQ(0, history.error);
        PropRequest now(MakeArrayTD(1, ObjGetTDR(graph)));
        now.Read(graph, {kHistory});
        ASSERT_EQ(2, now.value.ArrayElementCount());
        const QXDataPtr last = now.value.Element(1);
        EXPECT_EQ(std::pair(3.0, -4.0), std::pair(last.Element(0).GetDouble(), last.Element(1).GetDouble()));
    }
}

TEST_F(ChartsThreadTest, EachPlotHasADigitalDisplay) {
    AddChart(kStripChart, (MakeClusterTD() << GetFloat64TDR() << GetFloat64TDR() << GetFloat64TDR()).Canonical());
    Part* const first = AddPart<Cosmetic>(graph, kCosmeticClass, kValueDisplayPart, {10, 255, 20, 270});
    first->objFlags |= kObjHidden;
    OpenChart();
    // The result is nonzero when something has changed, so hiding the displays a second time gives
    // 0. The one hidden display is shown, and two more are made for the other plots.
    EXPECT_NE(0u, ShowChartDisplays(graph, true));
    for (int32_t i = 0; i < 3; i++) {
        const Part* const display = FindPart(graph, kValueDisplayPart, i);
        ASSERT_TRUE(display) << i;
        EXPECT_FALSE(display->IsHidden());
        // The first is 10 rows high and 2 rows are left free below it, so the tops are 10, 22 and
        // 34.
        EXPECT_EQ(10 + 12 * i, display->bounds.top);
    }
    EXPECT_EQ(nullptr, FindPart(graph, kValueDisplayPart, 3));
    EXPECT_NE(0u, ShowChartDisplays(graph, false));
    EXPECT_EQ(0u, ShowChartDisplays(graph, false));
}

TEST_F(ChartsThreadTest, DisplaysShowTheNewestValueOfTheirPlot) {
    AddChartOfRows();
    WriteRows(3, {1, 2});
    ShowDisplays(GetFloat64TDR());
    EXPECT_EQ((std::vector<double>{1, 2}), Displayed());
    // This points to the data of the second display. It has to stay valid and keep its 2 when
    // longer rows replace the history, so a display needs a copy of its value and can't point into
    // the ring.
    const void* const shown = graph->DataPtr(FindPart(graph, kValueDisplayPart, 1), kDataShown);
    WriteRows(1, {3, 4, 5});
    EXPECT_EQ(3, PlotsOfChart(graph));
    EXPECT_EQ(2, *static_cast<const double*>(shown)) << "its history has gone";
    WriteRows(1, {5, 6});
    EXPECT_EQ((std::vector<double>{5, 6}), Displayed());
    PropRequest history(ObjGetTDR(graph));
    ASSERT_EQ(0, history.value.SetArraySize2D(1, 2));
    // The first number of the new row stays 0, so the displays have to show 0 and 7.
    static_cast<double*>(history.value.ArrayElementPtr().data)[1] = 7;
    history.Write(graph, {0x6342808});
    EXPECT_EQ((std::vector<double>{0, 7}), Displayed());
    ClearChart(graph);
    EXPECT_EQ((std::vector<double>{0, 0}), Displayed());
}
TEST_F(ChartsThreadTest, ADisplayShowsTheLastSampleOfAWaveform) {
    AddChart(kStripChart, MakeFloat64WaveformTD());
    WriteWaveform(0, {1, 2, 3});
    ShowDisplays(GetFloat64TDR());
    EXPECT_EQ(std::vector<double>{3}, Displayed());
}

TEST_F(ChartsThreadTest, DisplaysHaveTheTypesOfTheirPlots) {
    AddChart(kStripChart, (MakeClusterTD() << GetFloat64TDR() << GetInt32TDR() << GetFloat32TDR()).Canonical());
    QXLocalValue point(ObjGetTDR(graph));
    point.Element(0).SetDouble(1.5);
    point.Element(1).SetInt32(-2);
    point.Element(2).SetFloat32(2.5);
    EXPECT_EQ(0, AddToChartHistory(graph, point.data));
    ShowDisplays(GetFloat64TDR());
    // Each value is read by the type of its own display. Bytes of the integer or of the 32-bit
    // number that were read as a double would not give -2 and 2.5.
    EXPECT_EQ((std::vector<double>{1.5, -2, 2.5}), Displayed());
}

TEST_F(ChartsThreadTest, DisplaysGoWithTheirPlots) {
    AddChartOfRows();
    AddPart<Cosmetic>(graph, kCosmeticClass, kValueDisplayPart, {10, 255, 20, 270});
    OpenChart();
    const auto write = [&](int32_t plots) {
        WriteRows(2, std::vector<double>(size_t(plots), 0));
        Display();
    };
    // Gives one character for each display that there is, 1 if it shows. So 100 stands for three
    // displays of which the last two are hidden.
    const auto shown = [&] {
        std::string all;
        for (int32_t i = 0; const Part* const display = FindPart(graph, kValueDisplayPart, i); i++)
            all += display->IsHidden() ? "0" : "1";
        return all;
    };
    write(3);
    // Three plots don't bring further displays by themselves. Those are made when
    // ShowChartDisplays is called.
    EXPECT_EQ("1", shown());
    EXPECT_NE(0u, ShowChartDisplays(graph, true));
    EXPECT_EQ("111", shown());
    write(1);
    // Displays whose plots have gone are hidden but stay in the graph, and they show again when
    // the plots come back.
    EXPECT_EQ("100", shown());
    EXPECT_EQ(0u, ShowChartDisplays(graph, true)) << "the others have no plot";
    ClearChart(graph);
    write(3);
    EXPECT_EQ("111", shown());
    // Hiding one this way has to be told apart from hiding it for want of a plot, so new values
    // with three plots must not bring it back.
    ShowHidePart(graph, kValueDisplayPart, false, 1);  // by a program
    write(3);
    EXPECT_EQ("101", shown());
    // With the displays turned off, plots that go and come back leave all of them hidden.
    ShowChartDisplays(graph, false);
    write(1);
    write(3);
    EXPECT_EQ("000", shown());
}

}  // namespace
