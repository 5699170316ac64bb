/*
 * Times updates of a strip chart, and the rendering of an intensity image, against bare X11 calls
 * or a plain loop. ShownChart turns a test fixture into an object with an open window and a full
 * history. CompareChart gives one such object to both sides, so they draw in the same window and
 * go on with the same sine wave, whose position is kept in m_count. Both ways of drawing end with
 * XSync, so the time includes the work of the X server. The image needs no window: it is rendered
 * from a static array into a bitmap handle.
 */
#include <cmath>
#include <memory>

#include "Bench.h"
#include "graphs/ChartOnPanel.h"
#include "graphs/IntensityImages.h"

namespace {

// No test runner drives this object: the constructor calls SetUp, the destructor calls TearDown,
// and TestBody is there because the class would otherwise be abstract. WithoutServices comes first
// among the bases, so it is constructed before the fixture and destroyed after it.
class ShownChart : WithoutServices, public ChartOnPanelTest {
public:
    static constexpr int32_t kHistory = 100'000;
    explicit ShownChart(int32_t plots) : m_plots(plots) {
        SetUp();
        auto values = MakeClusterTD();
        for (int32_t i = 0; i < plots; i++) values << GetFloat64TDR();
        // One plot takes a bare double as its type, several take a cluster with one double for
        // each plot.
        AddChart(kStripChart, plots == 1 ? GetFloat64TDR() : values.Canonical(), kHistory);
        x->map.maximum = 198;  // one pixel for each value
        x->objFlags |= kObjHidden;
        y->map.minimum = -1;
        y->map.maximum = 1;
        graph->objFlags &= ~uint32_t{kGraphFitY};
        Add(kHistory);
        OpenChart();
        // This needs the window, so it follows OpenChart. XCopyArea demands equal depths, hence
        // the default depth of the display.
        m_pixmap = XCreatePixmap(gDisplay, WGetXWindow(window), 198, 98, unsigned(DefaultDepth(gDisplay, 0)));
        m_context = XCreateGC(gDisplay, WGetXWindow(window), 0, nullptr);
    }
    ~ShownChart() override {
        XFreeGC(gDisplay, m_context);
        XFreePixmap(gDisplay, m_pixmap);
        TearDown();
    }
    void TestBody() override {}

    void Add(int32_t count) { Write(NextValues(count), m_plots); }
    void AddAndShow(int32_t count) {
        Add(count);
        {
            const ObjCoordSystemScope port(graph);
            oDisplayVal(graph, nullptr, Value().data, 0);
        }
        XSync(gDisplay, 0);
    }
    // Draws lines as long as those of the chart: that is most of the display's work.
    void CopyAndDraw(int32_t points) {
        XCopyArea(gDisplay, m_pixmap, WGetXWindow(window), m_context, 0, 0, 198, 98, 51, 11);
        // One point more than asked for, because n segments need n + 1 ends: 1 point gives a line
        // from 2 values.
        const std::vector<double> values = NextValues(points + 1);
        std::vector<XPoint> line(size_t(points) + 1);
        for (int32_t plot = 0; plot < m_plots; plot++) {
            // Values of the plots alternate: with 8 plots, point 2 of plot 3 is values[19]. A sine
            // of 1 lands on row 11 and -1 on row 109, the top and bottom of the area copied above.
            for (size_t i = 0; i < line.size(); i++)
                line[i] = {short(51 + i), short(60 - 49 * values[i * size_t(m_plots) + size_t(plot)])};
            XDrawLines(gDisplay, WGetXWindow(window), m_context, line.data(), int(line.size()), CoordModeOrigin);
        }
        XSync(gDisplay, 0);
    }

private:
    std::vector<double> NextValues(int32_t count) {
        std::vector<double> values(size_t(count * m_plots));
        // The count goes on from call to call, so new values continue the wave instead of
        // repeating its start.
        for (double& value : values) value = std::sin(0.1 * double(m_count++));
        return values;
    }

    const int32_t m_plots;
    int64_t m_count = 0;
    Pixmap m_pixmap = 0;
    GC m_context = nullptr;
};

constexpr int32_t kRounds = 200;

void CompareChart(Bench& bench, int32_t plots, int32_t points) {
    const auto chart = std::make_shared<ShownChart>(plots);
    bench.Ours([=] {
        for (int32_t i = 0; i < kRounds; i++) chart->AddAndShow(points);
    });
    bench.Against("XCopyArea and XDrawLines", [=] {
        for (int32_t i = 0; i < kRounds; i++) chart->CopyAndDraw(points);
    });
}

}  // namespace

BENCH(ChartPoint, "a point comes to a strip chart that has kept 100,000") {
    CompareChart(bench, 1, 1);
}
BENCH(ChartPlots, "100 points for each of 8 plots of a strip chart") {
    CompareChart(bench, 8, 100);
}

BENCH(ChartIntensity, "4000 by 4000 doubles as an image of 1000 by 1000") {
    constexpr int32_t kCells = 4000;
    constexpr int16_t kPixels = 1000;
    // Static, so that the second closure can read it without a capture.
    static std::vector<double> cells(size_t{kCells} * kCells);
    for (size_t i = 0; i < cells.size(); i++) cells[i] = double(i % 1000);
    ObjectHeap* const heap = NewObjHeap(kPanelHeap, kExtensionClass, 0);
    auto* const z = static_cast<Scale*>(NewObject(heap, 0, kScaleClass));
    z->map = ScaleMap();
    z->map.maximum = 1000;
    static UHandle bitmap = nullptr;
    bench.Ours([=] {
        PlotArray values;
        values.type = &GetFloat64TDR();
        values.first = reinterpret_cast<const uint8_t*>(cells.data());
        values.size = sizeof(double);
        values.sizes[0] = values.sizes[1] = kCells;
        // The last cell is inclusive, the pixel end is not: 4000 cells on 1000 pixels make 16
        // cells for one pixel of the image.
        const IntensityCells all = {0, kCells - 1, 0, kPixels};
        Keep(RenderIntensityBitmap(*z, values, all, all, false, {0, 0, kPixels, kPixels}, &bitmap));
    });
    bench.Against("a loop that reads each value once", [] {
        double most = 0;
        for (const double cell : cells) most = cell > most ? cell : most;
        Keep(most);
    });
}
