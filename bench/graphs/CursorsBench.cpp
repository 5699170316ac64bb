/*
 * Measures the text export of a graph, the rebuilding of a cursor legend and the drawing of a
 * cursor. GraphOfPoints assembles by hand what these need: a VI with a type table and a panel
 * heap, a controller with its graph, two scales and a value. The benches then add a legend or
 * marks to that graph and call the graph functions directly. They compare with snprintf, with the
 * same work on a smaller legend, and with plain X11 calls. The cursor bench draws into a
 * PixmapPort and ends early if there is no display.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <memory>
#include <string>
#include <vector>

#include "Bench.h"
#include "graphs/CursorLegend.h"
#include "graphs/Graph.h"
#include "graphs/GraphDrawing.h"
#include "graphs/GraphExport.h"
#include "graphs/GraphMarks.h"
#include "graphs/GraphScales.h"
#include "graphs/PixmapPort.h"
#include "graphs/Scale.h"
#include "heapobjs/Cosmetic.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/OHExtension.h"
#include "qxrt/MemoryManager.h"
#include "tables/Tree.h"
#include "tdcore/TDArray.h"
#include "typedesc/InstrTypes.h"
#include "typedesc/Table.h"
#include "vi/VIFactory.h"
#include "vi/VISettings.h"
#include "windows/Display.h"
#include "windows/X11.h"

namespace {

// A waveform graph on a panel without a window.
class GraphOfPoints {
public:
    // The order matters: the type goes into the VI's table first, because graph and controller
    // refer to it by the index that AddType returns. AllocData follows once type and graph are
    // set, and the value is written last, into the data that the controller then has.
    explicit GraphOfPoints(const std::vector<double>& values, int32_t plots = 1) {
        NewTypeManager();
        m_vi.reset(CreateVI(kStandardVI, {}, nullptr));
        ObjectHeap* const heap = NewObjHeap(kPanelHeap, kExtensionClass, 0);
        m_vi->SetFPHeap(heap);
        uint32_t type = 0;
        VISettingsRecord& settings = m_vi->Settings();
        if (!gTypeManager->HasInstrTypeRec(settings)) gTypeManager->NewInstrTypeRec(settings);
        // Several plots are the rows of a 2D array, a single plot is a 1D array.
        gTypeManager->AddType(settings, MakeArrayTD(plots > 1 ? 2 : 1, GetFloat64TDR()), &type);
        auto* const controller = static_cast<FPDCO*>(NewObject(heap, 0, kFPDCOClass));
        HeapExtension(heap)->root = controller;
        graph = static_cast<StdGraph*>(NewObject(heap, 0, kGraphClass));
        graph->owner = controller;
        graph->bounds = {0, 0, 1000, 1000};
        graph->typeDesc = controller->typeDesc = type;
        controller->ddo = graph;
        controller->AllocData();
        graph->graphType = kWaveformGraph;
        EnsureGraphData(graph);
        // Both scales cover 1000 pixels. The maximum of x is the number of points, so a million
        // points put 1000 of them on each pixel; y ends at 1000, just above the largest value of
        // Wave.
        for (const int16_t id : {int16_t(kXScalePart), int16_t(kYScalePart)}) {
            auto* const scale = Add<Scale>(kScaleClass, id);
            scale->map = ScaleMap();
            scale->map.pixelEnd = 1000;
            scale->map.maximum = id == kXScalePart ? double(values.size()) : 1000;
            LStrFromPtr(&scale->format, 3, "%#g");
        }
        Add<Cosmetic>(kCosmeticClass, kContentPart)->bounds = graph->bounds;
        SyncScaleTables(graph);
        // Row 0 of the table belongs to the x scale and row 1 to the y scale, the order in which
        // the scales were added.
        for (int32_t i = 0; i < 2; i++) ItemAt(graph->graphData->scales, i)->partID = i ? kYScalePart : kXScalePart;
        QXDataPtr value = {ObjGetTDR(graph), controller->DataPtr(graph, 0)};
        const auto count = int32_t(values.size());
        if (plots == 1) {
            value.SetNumericArray(kNumDouble, values.data(), count);
        } else {
            // Each plot gets a copy of the same values. Rows lie one behind the other, so with a
            // million points plot 1 starts at element 1,000,000; the product is taken in 64 bits.
            value.SetArraySize2D(plots, count);
            for (int32_t i = 0; i < plots; i++)
                std::copy(values.begin(), values.end(),
                          static_cast<double*>(value.ArrayElementPtr().data) + int64_t{i} * count);
        }
        SetNumPlots(graph, plots);
    }
    // Makes a part of the given class on the graph's heap and appends it to the parts list, which
    // is created for the first part. The heap owns the part; the caller gets a plain pointer.
    template <class T>
    T* Add(int32_t classId, int16_t id) {
        auto* const part = static_cast<T*>(NewObject(graph->heap, 0, classId));
        part->owner = graph;
        part->partID = id;
        if (!graph->partsList) graph->partsList = NewObjList(graph->heap, 0);
        ObjListInsert(&graph->partsList, part, ObjList::kAtEnd);
        return part;
    }
    StdGraph* graph = nullptr;

private:
    // Declared before m_vi, so the table is opened before the VI exists and closed after the VI is
    // gone.
    const OpenTable m_table;
    std::unique_ptr<VirtualInstrument> m_vi;
};

// Values stay between 1 and 999, inside the y scale of GraphOfPoints.
std::vector<double> Wave(size_t count) {
    std::vector<double> values(count);
    for (size_t i = 0; i < count; i++) values[i] = 500 + 499 * std::sin(double(i) * 1e-3);
    return values;
}

}  // namespace

BENCH(GraphText, "text of 2 plots with a million points") {
    const std::vector<double> values = Wave(1'000'000);
    const GraphOfPoints points(values, 2);
    bench.Ours([&] { Keep(GraphDataAsText(points.graph).size()); });
    bench.Against("snprintf", [&] {
        std::string text;
        // Long enough: %g writes at most 13 characters, as in -1.23457e-308, so four columns with
        // their tabs, the line end and the final zero take at most 58.
        char row[100];
        for (size_t i = 0; i < values.size(); i++)
            text.append(row, size_t(snprintf(row, sizeof row, "%g\t%g\t%g\t%g\t\n", double(i), values[i], double(i),
                                             values[i])));
        Keep(text.size());
    });
}

// Both sides build 1000 rows, once in one legend and ten times in a legend of 100. Equal times
// mean that the cost of a row does not grow with the length of the legend.
BENCH(CursorLegend, "the legend of 1000 cursors, rebuilt") {
    GraphOfPoints many(Wave(1000)), few(Wave(1000));
    const auto fill = [](GraphOfPoints& points, int32_t count) {
        points.Add<Tree>(kTreeClass, kCursorLegendPart);
        ResizeMarks(points.graph, kCursorMarks, count);
        for (int32_t i = 0; i < count; i++) {
            CursorData* const cursor = ItemAt(MarksOf(points.graph, kCursorMarks), i);
            InitCursorRecord(points.graph, cursor, i);
            cursor->flags = CursorData::kSnaps;
        }
    };
    fill(many, 1000);
    fill(few, 100);
    const auto rebuild = [](StdGraph* graph) {
        auto* const legend = static_cast<Tree*>(FindPart(graph, kCursorLegendPart));
        // Removes the old rows first, so that every round starts from an empty legend.
        legend->RemoveItems(0, legend->Items().Count());
        RebuildCursorLegend(graph);
    };
    bench.Ours([&] { rebuild(many.graph); });
    bench.Against("ten times that of 100", [&] {
        for (int i = 0; i < 10; i++) rebuild(few.graph);
    });
}

// Ours has a picture of the plots, from which it restores the old place of the cursor.
BENCH(CursorDrag, "a cursor moves over a plot of a million points") {
    const PixmapPort port;
    if (!port) return;
    // These variables are static because the closures below have no captures.
    static GraphOfPoints points(Wave(1'000'000));
    static StdGraph* const graph = points.graph;
    ResizeMarks(graph, kCursorMarks, 1);
    // Taken after ResizeMarks, which gives the list its one entry.
    static CursorData* const cursor = ItemAt(MarksOf(graph, kCursorMarks), 0);
    InitCursorRecord(graph, cursor, 0);
    cursor->flags = CursorData::kFullVertical | CursorData::kFullHorizontal;
    static int32_t picture = 0;
    ICreatePixmap(nullptr, &graph->bounds, -1, &picture, 0);
    // Restores a horizontal and a vertical strip, 3 pixels thick, for each of 100 places. Rect
    // holds top, left, bottom, right: for i = 5 the first strip covers rows 5 to 7 over the full
    // width. The way to restore is passed in, so both sides treat the same areas. A step of 1000
    // in x is one pixel, as a million points lie on 1000 pixels; in y a step of 1 is one pixel.
    static const auto move = [](const auto& restore) {
        for (int32_t i = 0; i < 100; i++) {
            const Rect across = {int16_t(i), 0, int16_t(i + 3), 1000}, upright = {0, int16_t(i), 1000, int16_t(i + 3)};
            restore(across);
            restore(upright);
            cursor->x = i * 1000.0;
            cursor->y = i;
        }
    };
    bench.Ours([] {
        move([](const Rect& r) { IDraw(picture, &r, &r, 0, 0); });
        for (int32_t i = 0; i < 100; i++) {
            UpdateMarkPixels(graph, cursor);
            DrawGraphMarks(graph, nullptr);
        }
        // Xlib buffers requests; waiting here puts their execution into the measured time.
        XSync(gDisplay, 0);
    });
    bench.Against("XCopyArea and XDrawLine", [] {
        static const GC gc = XCreateGC(gDisplay, gPort.drawable, 0, nullptr);
        move([](const Rect& r) {
            // Source and destination are the same place, so the picture stays as it is while the
            // server copies as many pixels as for a real restore.
            XCopyArea(gDisplay, gPort.drawable, gPort.drawable, gc, r.left, r.top, unsigned(r.right - r.left),
                      unsigned(r.bottom - r.top), r.left, r.top);
        });
        for (int i = 0; i < 100; i++) {
            XDrawLine(gDisplay, gPort.drawable, gc, 0, i, 1000, i);
            XDrawLine(gDisplay, gPort.drawable, gc, i, 0, i, 1000);
        }
        XSync(gDisplay, 0);
    });
}
