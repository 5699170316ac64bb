/*
 * Times the fitting of a scale to its data and the drawing of one long line. The first bench links
 * a graph, a scale and a plot list by hand and needs no display; its baseline is a single pass
 * over the same doubles. The second gives the same curve to DrawPlot and to XDrawLines, both on
 * the pixmap that PixmapPort has made current. Large data is static, so the closures reach it
 * without copying.
 */
#include <algorithm>
#include <cfloat>
#include <cmath>
#include <vector>

#include "Bench.h"
#include "graphs/Graph.h"
#include "graphs/GraphScales.h"
#include "graphs/PixmapPort.h"
#include "graphs/PlotDrawing.h"
#include "graphs/PlotKinds.h"
#include "graphs/PlotTypes.h"
#include "graphs/Scale.h"
#include "heapobjs/OHExtension.h"
#include "qxrt/MemoryManager.h"
#include "qxrt/Numerics.h"
#include "tdcore/TDArray.h"
#include "windows/Display.h"
#include "windows/X11.h"

BENCH(AutoscaleScale, "a scale fits 10 million doubles") {
    static std::vector<double> values(10'000'000);
    for (size_t i = 0; i < values.size(); i++) values[i] = std::sin(static_cast<double>(i) * 1e-3);
    static const TDImpPtr type = MakeArrayTD(1, GetFloat64TDR());
    static UHandle array = nullptr;
    // The value is the address of the handle, not the handle, so the array that SetNumericArray
    // makes is seen through the static variable.
    QXDataPtr value{type, &array};
    value.SetNumericArray(kNumDouble, values.data(), static_cast<int32_t>(values.size()));
    ObjectHeap* const heap = NewObjHeap(kPanelHeap, kExtensionClass, 0);
    auto* const graph = static_cast<StdGraph*>(NewObject(heap, 0, kGraphClass));
    auto* const scale = static_cast<Scale*>(NewObject(heap, 0, kScaleClass));
    static GraphPrivateData data = {};
    // One empty plot. The graph's data expects a pointer to a pointer, which plotsPtr supplies
    // without an allocation.
    static GraphArray<PlotData> plots = {1, {}}, *plotsPtr = &plots;
    data.plots = &plotsPtr;
    graph->graphType = kWaveformGraph;
    graph->graphData = &data;
    graph->partsList = NewObjList(heap, 0);
    scale->owner = graph;
    scale->partID = kYScalePart;
    scale->map = ScaleMap();
    scale->map.pixelEnd = 500;
    // Links the scale to the graph from the other side too: the owner leads up, this list leads
    // down.
    ObjListInsert(&graph->partsList, scale, ObjList::kAtEnd);
    bench.Ours([=] {
        bool changed = false;
        // The type object is made anew in each round, so its cost is part of the result.
        Keep(AutoscaleScale(scale, kYScalePart, *New_GraphTypeObject(graph, value, 0, kValueArray, 0), &changed));
    });
    bench.Against("a loop for minimum and maximum", [] {
        double least = DBL_MAX, most = -DBL_MAX;
        for (const double one : values) {
            if (one < least) least = one;
            if (one > most) most = one;
        }
        Keep(least + most);
    });
}

// Ours is slower: it first converts the points to coordinates of the display.
BENCH(PlotDrawing, "a line of 100,000 points") {
    constexpr int32_t kPoints = 100'000;
    const PixmapPort port;
    if (!port) return;
    static PlotData plot = {};
    plot.interp = 2;
    plot.color = 0xFF0000;
    plot.cnt = kPoints;
    // Room for the header before the items and for all 100,000 points; the count is set separately
    // afterwards.
    DSSetHSzOrNewHClr(reinterpret_cast<UHandle*>(&plot.mapped),
                      offsetof(GraphArray<MappedPoint>, items) + kPoints * sizeof(MappedPoint));
    (*plot.mapped)->count = kPoints;
    static std::vector<XPoint> points(kPoints);
    for (int32_t i = 0; i < kPoints; i++) {
        // A hundred points share each column, so h runs from 0 to 999, and v stays between 100 and
        // 900, within the pixmap. MappedPoint takes v first, XPoint takes h first.
        const int32_t h = i / 100, v = 500 + static_cast<int32_t>(400 * std::sin(i * 0.01));
        (*plot.mapped)->items[i] = {v, h};
        points[static_cast<size_t>(i)] = {static_cast<short>(h), static_cast<short>(v)};
    }
    bench.Ours([] {
        DrawPlot(&plot);
        XSync(gDisplay, 0);
    });
    bench.Against("XDrawLines", [] {
        static const GC gc = XCreateGC(gDisplay, gPort.drawable, 0, nullptr);
        XDrawLines(gDisplay, gPort.drawable, gc, points.data(), kPoints, CoordModeOrigin);
        XSync(gDisplay, 0);
    });
}
