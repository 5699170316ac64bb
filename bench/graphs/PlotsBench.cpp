/*
 * Times the way from values to plots: mapping to pixels, extremes, the search for a nearest point,
 * and digital plots. Samples supplies one shared array of noisy doubles with some NaNs, and
 * GraphForBench supplies a graph with two scales and plot records but no panel. Most benches make
 * a type object for graph and value with New_GraphTypeObject and call it; two call the mapping and
 * the search for extremes directly. The baselines are plain loops, allocations, or the same
 * drawing with less data. The two drawing benches need a PixmapPort and end early without a
 * display.
 */
#include <algorithm>
#include <cfloat>
#include <cmath>
#include <memory>
#include <vector>

#include "../../tests/TestApp.h"
#include "Bench.h"
#include "QXManager/Images.h"
#include "graphs/DigitalPlotTypes.h"
#include "graphs/Graph.h"
#include "graphs/PixmapPort.h"
#include "graphs/PlotKinds.h"
#include "graphs/PlotMapping.h"
#include "graphs/PlotTypes.h"
#include "graphs/Scale.h"
#include "mgcore/ServiceRegistry.h"
#include "qxrt/MemoryManager.h"
#include "qxrt/Numerics.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDMeasureData.h"
#include "windows/MainLoop.h"
#include "windows/WindowManager.h"
#include "windows/Windows.h"

namespace {

constexpr int32_t kPixels = 1000;

// Built on the first call and shared afterwards, so the benches must not change it; NearestXYPoint
// works on copies.
const std::vector<double>& Samples() {
    static const std::vector<double> samples = [] {
        std::vector<double> made(10'000'000);
        uint32_t noise = 1;
        for (size_t i = 0; i < made.size(); i++) {
            // The unsigned product wraps at 32 bits, which is well defined, so each run gets the
            // same noise.
            noise = noise * 1664525 + 1013904223;
            // Noise adds at most about 0.43 to the sine, so values lie between -1 and 1.43.
            made[i] = std::sin(static_cast<double>(i) * 1e-6) + noise * 1e-10;
        }
        // Puts in 1000 NaNs, at 0, 10007, 20014 and so on. The step differs from the 10,000
        // samples of a column, so their place within the column shifts.
        for (size_t i = 0; i < made.size(); i += 10007) made[i] = std::nan("");
        return made;
    }();
    return samples;
}
// Borrows the values without copying them: the vector must outlive the run.
ValueRun Run(const std::vector<double>& values) {
    return {reinterpret_cast<const uint8_t*>(values.data()), sizeof(double), kNumDouble};
}
// A start above the end turns the scale round, as y needs it, because pixel rows count downwards.
ScaleMap Scaled(double maximum, int32_t start, int32_t end) {
    ScaleMap map;
    map.maximum = maximum;
    map.pixelStart = start;
    map.pixelEnd = end;
    return map;
}

// The simplest solution, for comparison.
void ExtremesOfColumns(const std::vector<double>& values) {
    // Ten million samples make columns of 10,000. A NaN fails both comparisons below and so drops
    // out without a test of its own.
    const size_t width = values.size() / kPixels;
    for (size_t column = 0; column < kPixels; column++) {
        double least = DBL_MAX, most = -DBL_MAX;
        for (size_t i = column * width; i < (column + 1) * width; i++) {
            if (values[i] < least) least = values[i];
            if (values[i] > most) most = values[i];
        }
        Keep(least);
        Keep(most);
    }
}

// A graph with its own data, which is on no panel.
struct GraphForBench {
    // The graph points to the data member of this very object, so a copy or a moved object would
    // refer to the old one. Scales are added x first, then y; Map relies on that order.
    GraphForBench(int16_t graphType, int32_t plots) : heap(NewObjHeap(kPanelHeap, 0, 0)) {
        graph = static_cast<StdGraph*>(NewObject(heap, 0, kGraphClass));
        graph->graphType = graphType;
        graph->partsList = NewObjList(heap, 0);
        graph->graphData = &data;
        AddScale(kXScalePart, 0, kPixels);
        AddScale(kYScalePart, kPixels, 0);
        Resize(&data.plots, plots);
        for (int32_t i = 0; i < plots; i++) {
            PlotData& plot = (*data.plots)->items[i];
            plot = {};
            plot.interp = 2;
            plot.mBits = PlotData::kShowsValues;
        }
    }
    // Sets the length of a list whose items follow a header: bytes are the offset of the items
    // plus count times the item size. The count must be written as well, since readers go by it
    // and not by the size of the handle.
    template <class T>
    static void Resize(GraphList<T>* list, int32_t count) {
        DSSetHSzOrNewHClr(reinterpret_cast<UHandle*>(list),
                          offsetof(GraphArray<T>, items) + static_cast<size_t>(count) * sizeof(T));
        (**list)->count = count;
    }
    void AddScale(int16_t partID, int32_t start, int32_t end) {
        auto* const scale = static_cast<Scale*>(NewObject(heap, 0, kScaleClass));
        scale->owner = graph;
        scale->partID = partID;
        // A maximum of 10 over 1000 pixels; benches with other ranges change it through Map.
        scale->map = Scaled(10, start, end);
        ObjListInsert(&graph->partsList, scale, ObjList::kAtEnd);
        // The old count is the index of the new row: the x scale gets row 0, the y scale row 1.
        const int32_t row = ItemCount(data.scales);
        Resize(&data.scales, row + 1);
        (*data.scales)->items[row] = {};
        (*data.scales)->items[row].partID = partID;
        (*data.scales)->items[row].flags = ScaleAttrEntry::kLinesApart;
    }
    // Index 0 is the x scale and 1 the y scale. The reference leads to the scale itself, so a
    // change counts for the next drawing.
    ScaleMap& Map(int32_t index) const { return static_cast<Scale*>(graph->partsList->At(index))->map; }

    ObjectHeap* heap;
    StdGraph* graph;
    GraphPrivateData data = {};
};

}  // namespace

BENCH(WaveformToPoints, "10 million doubles to points on 1000 pixels") {
    const std::vector<double>& values = Samples();
    static PlotData plot = {};
    plot.interp = 2;
    bench.Ours([&] {
        const auto count = static_cast<int32_t>(values.size());
        Keep(MapWaveformPlot(Scaled(count, 0, kPixels), Scaled(2, 500, 0), &plot, Run(values), count, 0, 1));
    });
    bench.Against("least and largest of columns", [&] { ExtremesOfColumns(values); });
}

BENCH(WaveformMapToPixels, "the same of a graph's value") {
    const std::vector<double>& values = Samples();
    static const TDImpPtr type = MakeArrayTD(1, GetFloat64TDR());
    static UHandle array = nullptr;
    const QXDataPtr value{type, &array};
    // Writing needs a QXDataPtr that is not const, so a temporary copy does it; both point to the
    // same static handle.
    QXDataPtr(value).SetNumericArray(kNumDouble, values.data(), static_cast<int32_t>(values.size()));
    static GraphForBench made(kWaveformGraph, 1);
    // Stretches the x scale over all samples, so that 10,000 of them fall on one pixel, as in the
    // baseline.
    made.Map(0).maximum = static_cast<double>(values.size());
    bench.Ours([=] { Keep(New_GraphTypeObject(made.graph, value, 0, kValueArray, 0)->MapToPixels()); });
    bench.Against("least and largest of columns", [&] { ExtremesOfColumns(values); });
}

BENCH(FindMinMax, "least and largest of 10 million doubles, some not numbers") {
    const std::vector<double>& values = Samples();
    bench.Ours([&] {
        double least = 0, most = 0;
        bool found = false;
        FindMinMax(Run(values), static_cast<int64_t>(values.size()), &least, &most, &found);
        Keep(least + most);
    });
    bench.Against("a loop with the same test", [&] {
        double least = DBL_MAX, most = -DBL_MAX;
        for (const double value : values) {
            // Leaves out infinities as well as NaNs.
            if (!std::isfinite(value)) continue;
            if (value < least) least = value;
            if (value > most) most = value;
        }
        Keep(least + most);
    });
}

BENCH(NearestXYPoint, "the point under the mouse, of 1 million") {
    constexpr int32_t kPoints = 1'000'000;
    static const TDImpPtr array = MakeArrayTD(1, GetFloat64TDR());
    static const TDImpPtr type = (MakeClusterTD() << array << array).Canonical();
    // Two handles side by side are the memory of a cluster of two arrays, so the address of the
    // first serves as the address of the whole value.
    static UHandle arrays[2] = {};
    static std::vector<double> x(Samples().begin(), Samples().begin() + kPoints),
        y(Samples().begin() + kPoints, Samples().begin() + 2 * kPoints);
    for (int32_t i = 0; i < kPoints; i++) {
        // Moves x to between 5 and about 10.1, near the right half of the scale, while y keeps
        // just a fraction from 0 up to 1. NaNs become 0, so the baseline needs no test for them.
        x[i] = std::isnan(x[i]) ? 0 : 5 + 4 * x[i];
        y[i] = std::isnan(y[i]) ? 0 : 10 * y[i] - std::floor(10 * y[i]);
    }
    QXDataPtr{array, &arrays[0]}.SetNumericArray(kNumDouble, x.data(), kPoints);
    QXDataPtr{array, &arrays[1]}.SetNumericArray(kNumDouble, y.data(), kPoints);
    static GraphForBench made(kXYGraph, 1);
    bench.Ours([=] {
        int32_t plot = kNoPlot, index = 0;
        PixelSearch search;
        // Vertical first: row 300, column 700, the same point that the baseline subtracts.
        search.point = {300, 700};
        search.tolerance = -1;
        Keep(New_GraphTypeObject(made.graph, {type, arrays}, 0, kXYArrays, 0)
                 ->FindNearestPoint(search, &plot, &index, nullptr));
        Keep(index);
    });
    bench.Against("multiply both, distance", [=] {
        double best = DBL_MAX;
        int32_t index = -1;
        for (int32_t i = 0; i < kPoints; i++) {
            // Does the scales' arithmetic by hand: 100 pixels for a unit, with y counted from the
            // bottom. A point at x = 7, y = 0.5 gives dx = 0 and dy = 1000 - 50 - 300 = 650.
            // Squared distances suffice, because the root would not change their order.
            const double dx = x[i] * 100 - 700, dy = 1000 - y[i] * 100 - 300, distance = dx * dx + dy * dy;
            // Of equally near points the first one stays.
            if (distance >= best) continue;
            best = distance;
            index = i;
        }
        Keep(index);
    });
}

BENCH(DigitalWaveformTypes, "plot types of 10,000 digital waveforms") {
    constexpr int32_t kWaveforms = 10'000;
    static const TDImpPtr type = MakeArrayTD(1, MakeDigitalWaveformTD());
    static UHandle array = nullptr;
    QXDataPtr value{type, &array};
    value.SetArraySize(kWaveforms);
    static GraphForBench made(kDigitalGraph, kWaveforms);
    bench.Ours([=] { Keep(New_GraphTypeObject(made.graph, value, 0, kDigitalWaveforms, 0).get()); });
    // Half of our time goes into reading start, step and size of each waveform from its cluster.
    bench.Against("new of as many objects", [] {
        struct Object {
            virtual ~Object() = default;
            // Together with the hidden pointer to the virtual table this brings Object to the size
            // of DigitalTableType, so both sides allocate blocks of like size.
            char fields[sizeof(DigitalTableType) - sizeof(void*)];
        };
        std::vector<std::unique_ptr<Object>> objects(kWaveforms);
        for (auto& object : objects) object = std::make_unique<Object>();
        Keep(objects.data());
    });
}

namespace {

// Includes the making of the type object, then renders plot after plot, and flushes once at the
// end.
void DrawDigital(const GraphForBench& made, const QXDataPtr& value) {
    const AutoPlotTypes plots = New_GraphTypeObject(made.graph, value, 0, kDigitalTable, 0);
    for (int32_t i = 0; i < plots->PlotCount(); i++) plots->Render(i);
    DFlush();
}
// Fills the states of a digital table whose memory is the caller's array of handles. The result
// points into that array, which must therefore live as long as the value is used.
QXDataPtr ChangingStates(UHandle* handles, int32_t samples, int32_t lines) {
    const QXDataPtr value{MakeDigitalTableTD(), handles};
    const TDImpPtr record = MeasureElementTD(value.type);
    // Element 1 of the record holds the states; its offset is added to the start of the same
    // memory.
    QXDataPtr states{GetEltTDR(record, 1), reinterpret_cast<uint8_t*>(handles) + record.EltOffset(1)};
    states.SetArraySize2D(samples, lines);
    auto* const bytes = static_cast<uint8_t*>(states.ArrayElementPtr().data);
    // Here i / lines is the number of the sample, so its lowest bit changes all lines together:
    // with 8 lines, bytes 0 to 7 are 0, bytes 8 to 15 are 1. One byte for each state makes 800
    // million bytes for the large table.
    for (int64_t i = 0; i < int64_t{samples} * lines; i++) bytes[i] = i / lines & 1;
    return value;
}

}  // namespace

BENCH(DigitalDrawing, "8 lines, 100 million samples that change all the time") {
    const PixmapPort port;
    if (!port) return;
    static UHandle many[4] = {}, few[4] = {};
    static GraphForBench made(kDigitalGraph, 8);
    const QXDataPtr large = ChangingStates(many, 100'000'000, 8), small = ChangingStates(few, 1'000'000, 8);
    bench.Ours([=] {
        // Both sides share one graph, so each sets its own range before drawing; otherwise it
        // would draw with the range of the other. A hundred times the samples then fall on the
        // same 1000 pixels, and equal times would show that their number hardly matters.
        made.Map(0).maximum = 1e8;
        DrawDigital(made, large);
    });
    bench.Against("1 million samples", [=] {
        made.Map(0).maximum = 1e6;
        DrawDigital(made, small);
    });
}

BENCH(DigitalDrawingRows, "1000 digital plots on one scale") {
    const PixmapPort port;
    if (!port) return;
    static UHandle many[4] = {}, few[4] = {};
    static GraphForBench large(kDigitalGraph, 1000), small(kDigitalGraph, 100);
    // The y scale gets the same range in both graphs, and x keeps its 10 for the 10 samples.
    large.Map(1).maximum = small.Map(1).maximum = 100;
    const QXDataPtr all = ChangingStates(many, 10, 1000), some = ChangingStates(few, 10, 100);
    bench.Ours([=] { DrawDigital(large, all); });
    bench.Against("ten times 100", [=] {
        // Ten rounds of 100 plots equal the 1000 of the other side, so a difference shows costs
        // that grow faster than the number of plots.
        for (int i = 0; i < 10; i++) DrawDigital(small, some);
    });
}
