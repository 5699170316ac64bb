/*
 * Builds small graphs in memory, gives them bus records and checks how plots are listed by row and
 * moved. Rows() turns the rows of a plot area into a short text, so a move is checked by comparing
 * that text before and after. The last test needs no graph: it sets fill codes on a bare PlotData
 * and reads them back.
 */
#include "graphs/PlotBuses.h"

#include "DebugCapture.h"
#include "Texts.h"
#include "graphs/GraphInMemory.h"
#include "graphs/GraphSupport.h"
#include "graphs/PlotDrawing.h"

namespace {

class PlotBusesTest : public GraphInMemoryTest {
protected:
    static BusRecord Bus(bool isBus, const std::vector<int32_t>& plots) {
        BusRecord bus = {};
        // The rest of the record stays zero, so a bus belongs to y scale 0 until a test sets
        // pData.yScale.
        bus.isBus = isBus;
        SetGraphList(&bus.plotIndexes, plots);
        return bus;
    }
    std::string Rows(int32_t plotArea) const {  // "b0" a bus, "2" a plot, "-" the plot area
        std::string text;
        // The plot is asked before the bus, so a row carrying both prints as its plot.
        for (const BusRow& row : RowsOfPlotArea(graph, plotArea, false))
            text += (row.plot >= 0  ? std::to_string(row.plot)
                     : row.bus >= 0 ? "b" + std::to_string(row.bus)
                                    : "-") +
                    " ";
        return text;
    }
};

TEST_F(PlotBusesTest, PlotsAreListedWithTheirBuses) {
    MakeGraph(kDigitalGraph, MakeArrayTD(1, GetFloat64TDR()), 5);
    SetGraphList(&graph->graphData->buses, {Bus(true, {0, 1}), Bus(false, {2}), Bus(true, {4, 3})});
    EXPECT_EQ("b0 0 1 2 b2 4 3 ", Rows(0));
    EXPECT_EQ(4, RowOfBus(graph, 2, false));
    EXPECT_EQ(-1, RowOfBus(graph, 1, false));
    EXPECT_EQ(6, RowOfPlot(graph, 3, false));
    EXPECT_EQ(-1, PlotAtRow(graph, 0, 99, false).plot);

    EXPECT_EQ(0, MovePlotToBus(graph, 2, 0, 99));
    // Plot 4 leaves {4, 3} before position 1 is counted in the remaining {3}, which gives {3, 4}.
    EXPECT_EQ(0, MovePlotToBus(graph, 4, 2, 1));
    EXPECT_EQ("b0 0 1 2 b2 3 4 ", Rows(0));
    EXPECT_EQ(std::tuple(2, 1, 2),
              std::tuple(CountBuses(graph->graphData->buses), NthBusRecord(graph->graphData->buses, 0, false) + 1,
                         NthBusRecord(graph->graphData->buses, 1, false)));
    DebugCapture messages;
    for (const int32_t bus : {-1, 3}) EXPECT_NE(0, MovePlotToBus(graph, 2, bus, 0));
    EXPECT_EQ("b0 0 1 2 b2 3 4 ", Rows(0));
    EXPECT_TRUE(messages.Has(kDWarn, "Tried to insert plot into a non-existant bus"));
}

TEST_F(PlotBusesTest, PlotAreasOfMixedGraphsListTheirOwn) {
    MakeGraph(kMixedSignalGraph, MakeArrayTD(1, GetFloat64TDR()), 4);
    AddScale(kYScalePart, 1, 100, 0);
    ScaleRow(2).port = 1;
    ScaleRow(2).scaleFlavor = ScaleAttrEntry::kDigital;
    for (const int32_t plot : {1, 3}) Plot(plot).yScale = 1;
    BusRecord bus = Bus(true, {3, 1});
    bus.pData.yScale = 1;
    SetGraphList(&graph->graphData->buses, {bus});
    EXPECT_EQ("- 0 2 ", Rows(0));
    EXPECT_EQ("- b0 3 1 ", Rows(1));

    EXPECT_EQ(0, MovePlotToYScale(graph, 2, 1));
    EXPECT_EQ("- 0 ", Rows(0));
    // A negative number names a bus: -2 is bus 0, whose plot 3 goes along to y scale 0, while -3
    // would be bus 1, which doesn't exist.
    EXPECT_EQ(0, MovePlotToYScale(graph, -2, 0));
    EXPECT_EQ(0, Plot(3).yScale);
    EXPECT_NE(0, MovePlotToYScale(graph, -3, 0));
    EXPECT_NE(0, MovePlotToYScale(graph, 0, 2));
}

TEST(PlotFillsTest, MenusAndPropertiesNameTheSameFills) {
    for (int32_t item = 1; item <= 5; item++) EXPECT_EQ(item, InterpToMenuIndex(MenuIndexToInterp(item)));
    PlotData plot = {};
    for (int32_t mask = 0; mask <= 10; mask++) {
        SetFillCode(&plot, FillMaskCode(mask), FillCode::Bars);
        EXPECT_EQ(mask, GetFillCode(plot.fillStyle, FillCode::Bars));
    }
    SetFillCode(&plot, FillMaskCode(7), FillCode::Bars);
    EXPECT_EQ(0x9A, plot.fillStyle);
    // The low digit A of 0x9A outlives the change of the target. Code 5 then replaces the whole
    // value with 256, so code 1 afterwards gives 0x10 and not 0x1A.
    SetFillCode(&plot, 2, FillCode::Target);
    EXPECT_EQ(0xCA, plot.fillStyle);
    SetFillCode(&plot, 5, FillCode::Target);
    EXPECT_EQ(256, plot.fillStyle);
    EXPECT_EQ(5, GetFillCode(plot.fillStyle, FillCode::Target));
    SetFillCode(&plot, 1, FillCode::Target);
    EXPECT_EQ(0x10, plot.fillStyle);
}

}  // namespace
