// An array of clusters with a graph in each: one graph draws all of them.
#include <algorithm>

#include "AppTexts.h"
#include "controls/ArrayOfClusters.h"
#include "graphs/GraphInMemory.h"
#include "graphs/GraphOnPanel.h"
#include "heapobjs/FindPart.h"
#include "panel/WindowPicture.h"
#include "panelmenus/MenuDefinitions.h"

namespace {

// Puts an array of clusters with two visible cells on the panel. One set of graph parts serves
// both cells, so tests reach the values of a cell through Plots() and its pixels by adding
// kCellHeight.
class GraphsInArraysThreadTest : public GraphOnPanelTest {
protected:
    static constexpr int16_t kCellHeight = 70;

    void SetUp() override {
        ASSERT_NO_FATAL_FAILURE(GraphOnPanelTest::SetUp());
        AddGraphs(MakeArrayTD(1, GetFloat64TDR()), 10);
    }
    // After a second call, array and graph name the newer pair, and SetPlots and Plots work on
    // that one.
    void AddGraphs(const TDImpPtr& type, int16_t left) {
        const Rect cell = {10, left, 10 + kCellHeight, int16_t(left + 120)};
        array = AddArrayOfClusters(panel, (MakeClusterTD() << type).Canonical(), cell, 2);
        graph = AddToClusters<StdGraph>(array, kGraphClass, type, {0, 0, 65, 115});
        graph->graphType = kWaveformGraph;
        AddScale(graph, {42, 20, 62, 110}, kScaleFlags | Scale::kHorizontal, kXScalePart);
        AddScale(graph, {0, 0, 46, 30}, kScaleFlags, kYScalePart);
        AddPart<Cosmetic>(graph, kCosmeticClass, kContentPart, {4, 31, 42, 108})->bgColor = kBlack;
        AddPart<Cosmetic>(graph, kCosmeticClass, kFramePart, graph->bounds)->bgColor = kBlack;
        ASSERT_EQ(0, EnsureGraphData(graph));
        ASSERT_EQ(2, SyncScaleTables(graph));
        // The entries follow the order in which the scales were added, x before y. Fitting is set
        // here for each scale and below in the flags of the graph.
        for (int32_t i = 0; i < 2; i++) {
            ScaleAttrEntry* const entry = ItemAt(graph->graphData->scales, i);
            entry->partID = int16_t(i ? kYScalePart : kXScalePart);
            entry->flags = ScaleAttrEntry::kFits;
        }
        graph->objFlags |= kGraphFitX | kGraphFitY | kGraphDisplayPending;
        ASSERT_EQ(0, PlaceGraphScales(graph));
    }
    // The outer array is resized first so that element i exists; the numbers then go into the
    // first element of its cluster.
    void SetPlots(const std::vector<std::vector<double>>& plots) {
        ASSERT_EQ(0, Plots().SetArraySize(int32_t(plots.size())));
        for (int32_t i = 0; i < int32_t(plots.size()); i++) {
            const std::vector<double>& its = plots[size_t(i)];
            ASSERT_EQ(0, Plots().Element(i).Element(0).SetNumericArray(kTCFloat64, its.data(), int32_t(its.size())));
        }
    }
    // The pointer is fetched on each call, so none is kept across a resize or a menu command.
    QXDataPtr Plots() const { return {ObjGetTDR(array), array->owner->DataPtr(array, 0)}; }

    IndexArray* array = nullptr;
};

TEST_F(GraphsInArraysThreadTest, EmptyCellsAddNoElements) {
    SetPlots({{1, 2, 3}});
    Open();
    // Two cells are drawn for one element, and drawing the second must not enlarge the array.
    PixelsLeftBehind(window);
    EXPECT_EQ(1, Plots().ArrayElementCount());
}

TEST_F(GraphsInArraysThreadTest, EmptyCellsHaveAPlotArea) {
    static_cast<Cosmetic*>(FindPart(graph, kContentPart))->bgColor = kWhite;
    SetPlots({{1, 2, 3}});
    Open();
    constexpr int32_t kTop = 10 + kCellHeight;
    // The first pixel lies on the frame of the second cell, the other in its plot area, which
    // spans 41 to 108 + 10 across and 4 to 42 down from the top of the cell.
    EXPECT_NE(ColorAt(14, kTop + 60), ColorAt(100, kTop + 30)) << "the frame has the colour of the graph";
}

// The array adds what it has for elements.
TEST_F(GraphsInArraysThreadTest, AGraphHasItsOwnMenuThere) {
    const AppTexts texts;
    ShutDownQXMenuMgr();  // other tests have menus without texts
    SetPlots({{1, 2, 3}, {4, 5}, {6}});
    Open();
    const auto sizes = [this] {
        std::vector<int64_t> all;
        for (int64_t i = 0; i < Plots().ArrayElementCount(); i++)
            all.push_back(Plots().Element(i).Element(0).ArrayElementCount());
        return all;
    };
    constexpr int kX = 70, kY = 10 + kCellHeight + 20;
    constexpr KeySym kReinitialize[] = {XK_Home, XK_Return}, kDeleteElement[] = {XK_End, XK_Return};
    // Both menus open over the second cell. Home leads to an item of the graph, which empties the
    // plot of two values; End leads to one of the array, which removes the element.
    ChooseInMenu(kReinitialize, kX, kY, 3);
    EXPECT_EQ((std::vector<int64_t>{3, 0, 1}), sizes());
    ChooseInMenu(kDeleteElement, kX, kY, 3);
    EXPECT_EQ((std::vector<int64_t>{3, 1}), sizes());
    ShutDownQXMenuMgr();
}

TEST_F(GraphsInArraysThreadTest, ScalesFitTheDataOfTheirCell) {
    SetPlots({{0, 10, 0}, {0, 90, 0}});
    Open();
    EXPECT_EQ(0u, PixelsLeftBehind(window));
    const std::vector<uint32_t> picture = PictureOf(window);
    const auto plot = [&](int cell) {  // what is drawn in the plot area
        std::vector<uint32_t> pixels;
        // This is the plot area without a border of one pixel. It starts at 10 + 4 + 1 down and 10
        // + 31 + 1 across, and 38 by 77 leaves 36 by 75. A row of the window has 280 pixels.
        for (int v = 0; v < 36; v++)
            for (int h = 0; h < 75; h++)
                pixels.push_back(picture[size_t((15 + cell * kCellHeight + v) * 280 + 42 + h)]);
        return pixels;
    };
    const std::vector<uint32_t> upper = plot(0);
    // Two blank areas would be equal as well, so a plot must be there before the cells are
    // compared.
    EXPECT_LT(50, std::count(upper.begin(), upper.end(), kWhite));
    EXPECT_EQ(upper, plot(1));
}

// The one legend follows the number of plots in each cell.
TEST_F(GraphsInArraysThreadTest, DifferentNumbersOfPlotsAreDrawnOnce) {
    AddGraphs(MakeArrayTD(2, GetFloat64TDR()), 140);
    AddPart<Cosmetic>(graph, kCosmeticClass, kPlotLegendPart, {42, 0, 62, 20});
    graph->objFlags &= ~uint32_t{kGraphFitX | kGraphFitY};
    Open();
    ASSERT_EQ(0, Plots().SetArraySize(2));
    // Two columns make three plots in the first cell and one in the second. If adapting the legend
    // asked for another redraw each time, the events would never run out and the wait below would
    // fail.
    GraphInMemoryTest::SetRows<double>(Plots().Element(0).Element(0), 2, {1, 2, 3, 4, 5, 6});
    GraphInMemoryTest::SetRows<double>(Plots().Element(1).Element(0), 2, {1, 2});
    WInvalRect(window, nullptr);
    EXPECT_TRUE(WindowsFixture::PumpUntil([] { return !WEventAvail(); }));
}

TEST_F(GraphsInArraysThreadTest, WhatIsTypedOverAMarkerStaysWhenTheArrayIsDrawn) {
    SetPlots({{0, 10}, {0, 10}});
    // Otherwise the scale would fit the data again and the typed end would be lost.
    graph->objFlags &= ~uint32_t{kGraphFitY};
    Open();
    Scale* const scale = FindScale(graph, kYScalePart);
    Rect end = {};
    ForEachMarker(scale, 0, [&](const ScaleMarkerRecord& marker) {
        end = marker.label->bounds;
        // Returning false ends the walk, so the bounds of the upper marker's label are what
        // remains.
        return marker.index != kUpperMarker;
    });
    ObjLocalToGlobalRect(scale, &end);
    const auto second = [&] {
        std::vector<uint32_t> pixels = PictureOf(window);
        return std::vector<uint32_t>(pixels.begin() + ptrdiff_t(pixels.size() / 2), pixels.end());
    };
    ClickAt((end.left + end.right) / 2, (end.top + end.bottom) / 2);
    ASSERT_EQ(kUpperMarker, scale->activeMarker);
    SelectTextRange(EditedLabel(panel->heap), 0, INT_MAX);
    const std::vector<uint32_t> before = second();
    Type("25");
    // The redraw passes through both cells with the same scale: the text being edited has to
    // survive it, and the lower half of the window must look as before.
    WInvalRect(window, nullptr);
    EXPECT_TRUE(before == second()) << "the other graph shows its own end";
    EXPECT_EQ("25", StrOf(EditedLabel(panel->heap)->GetText()));
    Key(XK_Return);
    EXPECT_EQ(25, scale->map.maximum);
}

}  // namespace
