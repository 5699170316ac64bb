/*
 * Tests graphs with several plot areas and digital lines, and the trees beside them that list
 * areas, buses and plots. The helpers build a graph, put values straight into its data and display
 * them. The tests then compare three views of the same state: the rows of the tree, the records in
 * the graph's data, and the places and pixels in the window. Changes by a user go through Operate
 * or the mouse, changes by a program through PropRequest, and each has to reach the scales and
 * legends at once.
 */
#include "graphs/TreeLegend.h"

#include <array>
#include <cmath>

#include "actions/DragMouse.h"
#include "graphs/CursorLegend.h"
#include "graphs/GraphClearing.h"
#include "graphs/GraphInMemory.h"
#include "graphs/GraphOnPanel.h"
#include "graphs/GraphSplitBar.h"
#include "graphs/GraphViewport.h"
#include "graphs/PlotAreaPlaces.h"
#include "graphs/PlotBuses.h"
#include "graphs/PlotLegend.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/ObjList.h"
#include "heapobjs/ObjectData.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/PropCallHelper.h"
#include "panel/WindowPicture.h"
#include "tables/TableOnPanel.h"
#include "tables/Tree.h"
#include "tdcore/QxVariant.h"
#include "tdcore/TDMeasureData.h"

namespace {

// AddDigitalGraph gives one plot area of digital lines with a tree, and AddMixedGraph a second
// area below the first and leaves data and tree to the test. Both build on AddGraph, which has to
// come first because the parts and the scale table belong to its graph.
class TreeLegendThreadTest : public GraphOnPanelTest {
protected:
    // Waveforms of two lines, 0 1 and 1 0 in turns, and a tree that lists them.
    void AddDigitalGraph(int32_t waveforms, uint32_t legend = kGraphTreeLegend) {
        AddGraph(kDigitalGraph, MakeArrayTD(1, MakeDigitalWaveformTD()));
        graph->objFlags |= legend | kGraphShowsBuses;
        Entry(1)->flags |= ScaleAttrEntry::kLinesApart;
        Entry(1)->scaleFlavor = ScaleAttrEntry::kDigital;
        tree = AddPart<Tree>(graph, kTreeClass, kTreeLegendPart, {150, 0, 155, 100});
        // The data are set before the window shows, so the first display already fills the tree.
        SetWaveforms(waveforms);
        Show();
    }
    // Each row of the table is one sample and each column one line, so the eight values are four
    // samples of two lines, or eight samples of one.
    void SetWaveforms(int32_t count, int32_t lines = 2) {
        ASSERT_EQ(0, Value().SetArraySize(count));
        for (int32_t i = 0; i < count; i++) {
            const QXDataPtr table = GraphInMemoryTest::Element(Value().Element(i), 2);
            GraphInMemoryTest::SetRows<uint8_t>(GraphInMemoryTest::Element(table, 1), lines, {0, 1, 1, 0, 0, 1, 1, 0});
        }
    }
    // With a second plot area, for lines.
    void AddMixedGraph(const TDImpPtr& type) {
        AddGraph(kMixedSignalGraph, type);
        AddPart<Cosmetic>(graph, kCosmeticClass, kContentPart, {115, 50, 145, 250})->partOrder = 1;
        AddScale(graph, {115, 5, 145, 49}, kScaleFlags, kYScalePart)->partOrder = 1;
        // The table needs a row for the new scale before it can be filled in: row 0 is the x
        // scale, row 1 the first y scale, row 2 the one added here.
        ASSERT_EQ(3, SyncScaleTables(graph));
        constexpr uint32_t kFlags =
            ScaleAttrEntry::kFits | ScaleAttrEntry::kLockedDigital | ScaleAttrEntry::kLinesApart;
        *Entry(2) = {kYScalePart, 1, kFlags, kGrid, kNoPlotColor, 0, 0, {}, 1, 0};
    }
    ScaleAttrEntry* Entry(int32_t row) const { return ItemAt(graph->graphData->scales, row); }
    void Display() const {
        {
            // The scope ends before the events are handled, so its coordinates apply to the
            // display of the value alone.
            const ObjCoordSystemScope port(graph);
            oDisplayVal(graph, nullptr, Value().data, 0);
        }
        WindowsFixture::Pump();
    }
    std::string Tags() const {
        // Each row is written as its level and its tag, so "0BUS_0 1PLOT_0" is a bus with a plot
        // under it.
        std::string all;
        for (int32_t i = 0; i < tree->Items().Count(); i++)
            all += std::to_string(tree->Items().At(i).level) + tree->Items().At(i).tag + " ";
        return all;
    }
    std::vector<int32_t> Rows() const {  // of the buses, then of the plots
        const AutoPlotTypes plots = GraphTypeObjectForGraph(graph);
        std::vector<int32_t> rows;
        for (int32_t i = 0; i < ItemCount(graph->graphData->buses); i++)
            rows.push_back(plots->RowOfDigitalPlot(-2 - i));
        for (int32_t i = 0; i < plots->PlotCount(); i++) rows.push_back(plots->RowOfDigitalPlot(i));
        return rows;
    }
    // As the user changes it.
    template <class Change>
    uint32_t Operate(Change change) {
        // The change runs inside OperateTreeLegend, which carries it over to the graph afterwards.
        // Calling the tree alone would leave the graph's records and scales as they were. The
        // result is not zero if something changed.
        return OperateTreeLegend(graph, tree->partOrder, [&] {
            change();
            return 0;
        });
    }
    Tree* tree = nullptr;
};

TEST_F(TreeLegendThreadTest, ClosedBusesHideTheirPlotsAndTheScaleFollows) {
    AddDigitalGraph(2);
    ASSERT_EQ("0BUS_0 1PLOT_0 1PLOT_1 0BUS_1 1PLOT_2 1PLOT_3 ", Tags());
    // Rows count from the bottom, so the first bus of six rows is at 6, its plots at 5 and 4, and
    // the second bus at 3.
    EXPECT_EQ((std::vector<int32_t>{6, 3, 5, 4, 2, 1}), Rows());
    const double upper = y->map.maximum;
    EXPECT_NE(0u, Operate([&] { tree->SetOpen(0, false); }));
    // Two plots are hidden and get row 0. The rest close up: the first bus goes from 6 to 4, and
    // the upper end of the scale falls by the same 2.
    EXPECT_EQ((std::vector<int32_t>{4, 3, 0, 0, 2, 1}), Rows());
    EXPECT_EQ(upper - 2, y->map.maximum);
    EXPECT_EQ(std::ceil(y->map.LowerEnd()), y->map.start) << "names show from there on";
    const Rect sample = static_cast<const ListboxCell*>(tree->GetCellInfo(0, 0))->SymbolRect();
    EXPECT_EQ(29, RectWidth(&sample)) << "a line of a plot needs more room than a symbol";
}

TEST_F(TreeLegendThreadTest, ItScrollsWhenItsRowsDoNotFit) {
    AddDigitalGraph(1);
    const Rect place = {10, 0, 80, 100};
    AddTableParts(tree, place, false);
    Part* const bar = FindPart(tree, kVerticalBarPart);
    // The bar is hidden at first, so that its appearance with the 15 rows of five waveforms is the
    // work of the display.
    bar->objFlags |= kObjHidden;
    SetWaveforms(5);
    Display();
    EXPECT_FALSE(bar->IsHidden());
    // The tree is scrolled to row 9 and then has three rows left. It has to go back to the top, or
    // it would show nothing.
    tree->indexPosRow = 9;
    SetWaveforms(1);
    Display();
    EXPECT_TRUE(bar->IsHidden());
    EXPECT_EQ(0, tree->indexPosRow);
    SetWaveforms(2);
    Display();
    for (const bool isOpen : {false, true}) {
        Operate([&] {
            // Closed items keep their index, so the second bus is item 3 in both passes.
            for (const int32_t bus : {0, 3}) tree->SetOpen(bus, isOpen);
        });
        EXPECT_EQ(!isOpen, bar->IsHidden()) << "the rows of closed buses need no room";
    }
}

TEST_F(TreeLegendThreadTest, BusesAreDrawnWithThePlainLegendToo) {
    AddDigitalGraph(1, 0);
    // No tree is shown here, yet the bus has a row above its two lines.
    EXPECT_EQ((std::vector<int32_t>{3, 2, 1}), Rows());
    SetWaveforms(2);
    Display();
    EXPECT_EQ((std::vector<int32_t>{6, 3, 5, 4, 2, 1}), Rows());
}

TEST_F(TreeLegendThreadTest, AClosedPlotAreaShowsNoneOfItsPlots) {
    AddMixedGraph((MakeClusterTD() << MakeArrayTD(1, GetFloat64TDR())).Canonical());
    tree = AddPart<Tree>(graph, kTreeClass, kTreeLegendPart, {150, 0, 155, 100});
    Show();
    for (const bool isOpen : {true, false}) {
        tree->SetOpen(0, isOpen);
        // A closed area is left with the row of its own name.
        EXPECT_EQ(isOpen ? 2u : 1u, RowsOfPlotArea(graph, 0, true).size());
    }
}

TEST_F(TreeLegendThreadTest, ClearedLinesLeaveNoNamesBehind) {
    AddMixedGraph((MakeClusterTD() << MakeArrayTD(1, GetFloat64TDR()) << MakeDigitalWaveformTD()).Canonical());
    const QXDataPtr table = GraphInMemoryTest::Element(Value().Element(1), 2);
    GraphInMemoryTest::SetRows<uint8_t>(GraphInMemoryTest::Element(table, 1), 2, {0, 1, 1, 0});
    Show();
    // The names at the scale come from the data, so clearing has to redraw the strip where they
    // stood too.
    EXPECT_EQ(0, ClearGraphData(graph, Value().data));
    WindowsFixture::Pump();
    EXPECT_EQ(0u, PixelsLeftBehind(window));
}

TEST_F(TreeLegendThreadTest, RowsThatAreDroppedElsewhereMovePlotsBetweenBuses) {
    AddDigitalGraph(2);
    // The numbers are the item to move, the index to insert before, and the new level. Six is the
    // number of items and so means the end.
    Operate([&] { EXPECT_TRUE(tree->MoveItems({1}, 6, 1)); });  // to the end of the other bus
    EXPECT_EQ("0BUS_0 1PLOT_1 0BUS_1 1PLOT_2 1PLOT_3 1PLOT_0 ", Tags());
    // PLOT_1 was the last plot of its bus. At level 0 it stands alone, and the empty bus goes with
    // the move.
    Operate([&] { EXPECT_TRUE(tree->MoveItems({1}, 0, 0)); });  // out of all: its bus has no plots left
    EXPECT_EQ("0PLOT_1 0BUS_1 1PLOT_2 1PLOT_3 1PLOT_0 ", Tags());
    Display();
    EXPECT_EQ("0PLOT_1 0BUS_1 1PLOT_2 1PLOT_3 1PLOT_0 ", Tags()) << "new data of the same kind keep the user's order";
    // Row 0 is PLOT_1 after the moves, so its text has to reach record 1 and not record 0.
    Operate([&] { tree->Data().texts.At(0, 0) = "clock"; });
    EXPECT_EQ("clock", StrOf(ItemAt(graph->graphData->plots, 1)->plotName));
}

TEST_F(TreeLegendThreadTest, UsersDragLinesAndBuses) {
    const auto makeDraggable = [](Tree* its, Rect place) {
        AddTableParts(its, place, false);
        its->tableFlags = BaseTable::kNoRowLines | BaseTable::kNoColumnLines;
        its->treeFlags = Tree::kLines | Tree::kParentsSelectable | 1;
        its->listboxFlags = BaseListbox::kShowsSymbols | BaseListbox::kDragsItems | BaseListbox::kTakesDrops;
    };
    constexpr Rect kLegend = {10, 4, 110, 160}, kBeside = {10, 165, 110, 240};
    AddDigitalGraph(2);
    // The legend must be in front, or the clicks would reach another part of the graph at that
    // place.
    ObjListBringToFront(graph->partsList, tree);
    tree->bounds = kLegend;
    tree->typeDesc = AddTypeToVI(graph->heap, GetStringTDR());
    makeDraggable(tree, kLegend);
    // Rows are 16 pixels high from 10 on, so row 1 has its middle at 34.
    const auto row = [](int which) { return Point{int16_t(10 + which * 16 + 8), 120}; };
    ::Drag(window, row(1), row(5));
    EXPECT_EQ("0BUS_0 1PLOT_1 0BUS_1 1PLOT_2 1PLOT_3 1PLOT_0 ", Tags());
    ::Drag(window, row(0), row(2));
    // The first bus has moved with its plots, but tags go by position: what is now BUS_0 has the
    // three plots that BUS_1 had.
    EXPECT_EQ("0BUS_0 1PLOT_2 1PLOT_3 1PLOT_0 0BUS_1 1PLOT_1 ", Tags());

    auto* const other = AddControl<Tree>(panel, kTreeClass, GetStringTDR(), kBeside);
    makeDraggable(other, kBeside);
    // The second tree belongs to a control of its own, which has to be in front for the drop to
    // find it.
    ObjListBringToFront(panel->GetPane()->zPlaneList, other->owner);
    ::Drag(window, row(1), {60, 180});
    EXPECT_EQ(1, other->Items().Count());
    EXPECT_EQ("0BUS_0 1PLOT_2 1PLOT_3 1PLOT_0 0BUS_1 1PLOT_1 ", Tags()) << "plots stay in their graph";
    ::Drag(window, {18, 200}, row(2));
    EXPECT_EQ(1, other->Items().Count());
    EXPECT_EQ("0BUS_0 1PLOT_2 1PLOT_3 1PLOT_0 0BUS_1 1PLOT_1 ", Tags()) << "nothing else comes in";
}
TEST_F(TreeLegendThreadTest, ABusThatIsDroppedIntoAnotherTakesNoneOfItsLines) {
    AddDigitalGraph(2);
    // Index 2 lies between the two lines of the first bus and level 1 would make the bus a child.
    // Buses do not nest, so the second one stays whole and behind it.
    Operate([&] { EXPECT_TRUE(tree->MoveItems({3}, 2, 1)); });
    EXPECT_EQ("0BUS_0 1PLOT_0 1PLOT_1 0BUS_1 1PLOT_2 1PLOT_3 ", Tags());
}

TEST_F(TreeLegendThreadTest, NamesCanBeTakenAway) {
    AddDigitalGraph(1);
    for (const char* name : {"clock", ""}) {
        Operate([&] { tree->Data().texts.At(1, 0) = name; });
        // A name that is taken away may leave no handle at all, so null has to count as an empty
        // text.
        const LStrHandle now = ItemAt(graph->graphData->plots, 0)->plotName;
        EXPECT_EQ(name, now ? StrOf(now) : "");
    }
}

TEST_F(TreeLegendThreadTest, ScalesFollowTheNamesThatTheyShow) {
    constexpr uint32_t kName = 0x632B400, kUsesBuses = 0x1EE9D008, kOpens = 0x1EE9D00B;
    AddDigitalGraph(1);
    PropRequest name(GetStringTDR()), flag(GetBooleanTDR());
    // The names get shorter from one to the next. The scale shrinks with them and must clear the
    // strip that it no longer covers.
    for (const char* text : {"a very long name", "clock", "x"}) {
        EXPECT_EQ(0, name.value.SetString(text));
        name.Write(graph, {kName});
        EXPECT_EQ(text, tree->Data().texts.At(1, 0));
        EXPECT_EQ(0u, PixelsLeftBehind(window)) << text;
    }
    // Closing a bus removes names and opening it brings them back, so both directions are tried.
    for (const bool opens : {false, true}) {
        *static_cast<uint8_t*>(flag.value.data) = opens;
        flag.Write(graph, {kOpens});
        EXPECT_EQ(0u, PixelsLeftBehind(window)) << opens;
    }
    *static_cast<uint8_t*>(flag.value.data) = 0;
    flag.Write(graph, {kUsesBuses});
    EXPECT_EQ(0u, PixelsLeftBehind(window)) << "without buses there are fewer names";
    ASSERT_EQ(0, Value().SetArraySize(0));
    Display();
    EXPECT_EQ(0u, PixelsLeftBehind(window)) << "and without data none";
}

TEST_F(TreeLegendThreadTest, DataNameLinesOnTheScaleAtOnce) {
    AddDigitalGraph(1);
    // Fitting of the y scale is off, so nothing but the new names can cause it to be measured
    // again.
    graph->objFlags = (graph->objFlags | kGraphUsesAttributes) & ~uint32_t{kGraphFitY};
    auto* const place = static_cast<uint8_t*>(Value().Element(0).data);
    auto** const attributes =
        reinterpret_cast<QxVariant**>(place + MeasureElementTD(Value().Element(0).type).EltOffset(4));
    QXLocalValue names(GetStringTDR());
    // One text holds the names of both lines, parted by a comma.
    names.SetString("a very long name,x");
    ASSERT_EQ(0, QxVariant::SetAttributeInHolder(attributes, "ZD_LineNames", names.data, names.type));
    const int32_t before = y->bounds.left;
    Display();
    // The right edge stays beside the plots, so longer names move the left one outwards.
    EXPECT_LT(y->bounds.left, before);
    EXPECT_EQ(0u, PixelsLeftBehind(window));
}

TEST_F(TreeLegendThreadTest, PlotAreasLeaveNothingWhereTheyHaveBeen) {
    constexpr uint32_t kHeight = 0x6341C02;
    AddMixedGraph((MakeClusterTD() << MakeDigitalWaveformTD()).Canonical());
    Show();
    PropRequest height(GetUInt32TDR());
    // Very high and very low areas follow one another, so each step uncovers or covers much of
    // what was drawn.
    for (const int32_t pixels : {40, 16000, 5, 90}) {
        height.value.SetInt32(pixels);
        height.Write(graph, {kHeight});
        EXPECT_EQ(0, height.error);
        EXPECT_EQ(0u, PixelsLeftBehind(window)) << pixels;
    }
}

// Rows come out of files, before there are data.
TEST_F(TreeLegendThreadTest, RowsOfNothingChangeNothing) {
    AddDigitalGraph(1);
    // The buses are taken out and put back at the end, so that the graph owns them again when it
    // is disposed of.
    const auto buses = std::exchange(graph->graphData->buses, nullptr);
    Operate([&] {
        // The tags are overwritten with one that stands for neither a bus nor a plot. Applying
        // such rows must not make new buses.
        for (int32_t i = 0; i < tree->Items().Count(); i++) const_cast<TreeItem&>(tree->Items().At(i)).tag = "AREA";
    });
    EXPECT_EQ(0, ItemCount(graph->graphData->buses));
    graph->graphData->buses = buses;
}

// Time may run to the left.
TEST_F(TreeLegendThreadTest, DigitalPlotsAreMirroredOnAnInvertedScale) {
    AddDigitalGraph(1);
    // Fitting would put the minimum and maximum back in order and undo the inversion.
    graph->objFlags &= ~uint32_t{kGraphFitX | kGraphFitY};
    // Texts of values are switched off, since they read from left to right on either scale and
    // would spoil the comparison.
    const auto writeNothing = [](PlotData& plot) { plot.mBits &= ~PlotData::kValueFormat; };
    for (int32_t i = 0; i < 2; i++) writeNothing(*ItemAt(graph->graphData->plots, i));
    writeNothing(ItemAt(graph->graphData->buses, 0)->pData);
    // The width of the picture in pixels, which turns an index into a row and a column.
    constexpr size_t kWidth = 198;
    const auto draw = [&](double from, double to) {
        x->map.minimum = from;
        x->map.maximum = to;
        graph->objFlags |= kGraphRedrawAll;
        Display();
        return Picture();
    };
    const std::vector<uint32_t> forward = draw(0, 4), backward = draw(4, 0);
    int32_t drawn = 0, different = 0;
    for (size_t i = 0; i < forward.size(); i++) {
        const size_t row = i / kWidth, column = i % kWidth;
        const auto isDrawn = [](uint32_t color) { return (color & 0xFFFF00) != 0; };
        // Column 0 is compared with column 197 of the same row, and so on inwards.
        const bool mirrored = isDrawn(backward[row * kWidth + kWidth - 1 - column]);
        drawn += isDrawn(forward[i]);
        different += isDrawn(forward[i]) != mirrored;
    }
    // Two empty pictures would match as well, so something has to be drawn first.
    EXPECT_GT(drawn, 300);
    EXPECT_LT(different, drawn / 10);  // edges may lie a pixel beside
}

TEST_F(TreeLegendThreadTest, AViewportScrollsWhatDoesNotFit) {
    AddGraph(kMixedSignalGraph,
             (MakeClusterTD() << MakeArrayTD(1, MakeFloat64WaveformTD()) << MakeDigitalWaveformTD()).Canonical());
    AddPart<Cosmetic>(graph, kCosmeticClass, kViewportPart, {4, 40, 117, 262});
    Part* const second = AddPart<Cosmetic>(graph, kCosmeticClass, kContentPart, {116, 50, 176, 250});
    // The order ties the part to its row in the scale table; the bar below refers to the areas by
    // the same numbers.
    second->partOrder = 1;
    auto* const bar = AddPart<GraphSplitBar>(graph, kGraphSplitBarClass, kPlotSplitBarPart, {110, 50, 116, 250});
    bar->cRectAbove = 0;
    bar->cRectBelow = 1;
    Show();
    const BarState at = StateOfViewport(graph);
    EXPECT_EQ(0, at.value);
    EXPECT_EQ(166, at.total);
    // Far more than there is to scroll, so the position stops where the end of the content meets
    // the end of the viewport.
    ScrollViewport(graph, 1000);
    EXPECT_EQ(at.total - at.visible, StateOfViewport(graph).value);
    // The parts themselves move: the second area goes up from 116 by the distance scrolled, and
    // the bar stays on its upper edge.
    EXPECT_EQ(116 - (at.total - at.visible), second->bounds.top);
    EXPECT_EQ(second->bounds.top, bar->bounds.bottom);
    PropRequest height(GetUInt32TDR());
    // At 300 everything fits and the position returns to 0. Back at 113 it must stay there and not
    // jump to the old position.
    for (const int32_t pixels : {300, 113}) {
        height.value.SetInt32(pixels);
        height.Write(graph, {0x393E8C15});
        EXPECT_EQ(116, second->bounds.top) << "there is room for all of them, or has been";
        EXPECT_EQ(0, StateOfViewport(graph).value);
    }
    ScrollViewport(graph, -5);
    EXPECT_EQ(116, second->bounds.top);

    // However high they are, the graph stays where places can be told.
    for (const int32_t height : {16000, 60})
        for (const int32_t area : {0, 1}) SizeStackedPlotArea(graph, area, 200, height);
    EXPECT_EQ(60, RectHeight(&second->bounds));
    EXPECT_EQ(0, graph->bounds.top);
}

TEST_F(TreeLegendThreadTest, EachPlotAreaHasAPictureOverItsPlots) {
    constexpr uint32_t kPictureInFront = 0x393E8C0F;
    AddMixedGraph((MakeClusterTD() << MakeArrayTD(1, MakeFloat64WaveformTD()) << MakeDigitalWaveformTD()).Canonical());
    Show();
    // The length is given because the drawing contains zero bytes, at which a plain C string would
    // end.
    const std::string drawing(
        "\0\1\0\0\0\x8\0\xFF\0\0\0\0\0\0"          // red
        "\0\xA\0\0\0\x8\0\x1A\0\x1E\0\x1D\0\x32",  // a rectangle: 26, 30, 29, 50, below the x scale
        28);
    PropRequest picture(GetStringTDR());
    // The property belongs to one plot area, and this picks the second.
    graph->graphData->activePort = 1;
    picture.value.SetString(drawing);
    picture.Write(graph, {kPictureInFront});
    EXPECT_EQ(0, picture.error);
    WindowsFixture::Pump();
    // The second area begins at 115 and 50, so the rectangle covers 141 to 144 down and 80 to 100
    // across, and the point lies inside. The next one is above that area, where nothing red may
    // appear.
    EXPECT_EQ(0xFF0000u, ColorAt(90, 142));
    EXPECT_NE(0xFF0000u, ColorAt(90, 37));
}

TEST_F(TreeLegendThreadTest, TheBarBetweenPlotAreasFollowsTheMouse) {
    AddMixedGraph((MakeClusterTD() << MakeArrayTD(1, MakeFloat64WaveformTD()) << MakeDigitalWaveformTD()).Canonical());
    AddPart<Cosmetic>(graph, kCosmeticClass, kViewportPart, {4, 40, 150, 262});
    auto* const bar = AddPart<GraphSplitBar>(graph, kGraphSplitBarClass, kPlotSplitBarPart, {110, 50, 115, 250});
    bar->cRectBelow = 1;
    // The bar overlaps other parts and has to be in front to get the click.
    ObjListBringToFront(graph->partsList, bar);
    graph->objFlags |= kObjIndicator;
    Show();
    const Part *const upper = FindPart(graph, kContentPart), *const lower = FindPart(graph, kContentPart, 1);
    // The mouse goes up by 20, and so do the edge at 110 and the bar. The lower area keeps its
    // bottom at 145 and grows from 30 to 50 pixels.
    Drag({{112, 150}, {102, 150}, {92, 150}});
    EXPECT_EQ(90, upper->bounds.bottom);
    EXPECT_EQ(95, lower->bounds.top);
    EXPECT_EQ(145, lower->bounds.bottom) << "it takes the room";
    EXPECT_EQ(90, bar->bounds.top);
    // Downwards the lower area is pushed along instead: it keeps its 50 pixels and ends at 175,
    // beyond the viewport's 150.
    Drag({{92, 150}, {122, 150}});
    EXPECT_EQ(120, upper->bounds.bottom);
    EXPECT_EQ(125, lower->bounds.top);
    EXPECT_EQ(175, lower->bounds.bottom) << "which can be scrolled to";

    const Part* const viewport = FindPart(graph, kViewportPart);
    // The bar goes beyond the viewport and back in one drag, so the x scale is placed several
    // times over.
    Drag({{122, 150}, {142, 150}, {152, 150}, {142, 150}});
    EXPECT_EQ(viewport->bounds.bottom, x->bounds.top) << "the x scale stays in sight";
    for (const int32_t height : {300, 60}) {
        SizeStackedPlotArea(graph, 0, 200, height);
        EXPECT_EQ(viewport->bounds.bottom, x->bounds.top) << height;
    }
}

TEST_F(TreeLegendThreadTest, TheEdgeOfATreeBesideDigitalPlotsFollowsTheMouse) {
    AddDigitalGraph(1);
    graph->objFlags |= kObjIndicator;
    Part *const area = FindPart(graph, kContentPart),
                *const frame = AddPart<Cosmetic>(graph, kCosmeticClass, kLegendFramePart, {0, 0, 120, 70}),
                *const legend = AddPart<Cosmetic>(graph, kCosmeticClass, kLegendAreaPart, {10, 10, 110, 60});
    // The plots and their scale make room for the legend, 80 pixels to the right of where the
    // fixture puts them.
    area->bounds.left = 130;
    y->OffsetBy({0, 80});
    PlaceGraphScales(graph);
    const int32_t scale = y->bounds.left;
    // The drag begins at 65, between the legend's edge at 60 and the frame's at 70. All that
    // stands to the right of it, and both edges, move by the same 20.
    Drag({{50, 65}, {50, 75}, {50, 85}});
    EXPECT_EQ(90, frame->bounds.right);
    EXPECT_EQ(80, legend->bounds.right);
    EXPECT_EQ(150, area->bounds.left);
    EXPECT_EQ(scale + 20, y->bounds.left);
}

TEST_F(TreeLegendThreadTest, PlotAreasTakeTheRoomOfAHiddenLegend) {
    constexpr uint32_t kLegendShows = 0x393E8C00;
    AddMixedGraph((MakeClusterTD() << MakeDigitalWaveformTD()).Canonical());
    const Part* const viewport = AddPart<Cosmetic>(graph, kCosmeticClass, kViewportPart, {4, 90, 150, 262});
    AddPart<Cosmetic>(graph, kCosmeticClass, kLegendAreaPart, {4, 10, 150, 89});
    const Part* const areas[] = {FindPart(graph, kContentPart), FindPart(graph, kContentPart, 1)};
    // Areas and scales start 100 further right than usual, which leaves room for a legend from 10
    // to 89.
    for (const Part* const area : areas) const_cast<Part*>(area)->bounds.left += 100;
    for (int32_t i = 0; i < 2; i++) FindScale(graph, kYScalePart, i)->OffsetBy({0, 100});
    PlaceGraphScales(graph);
    Show();
    const int32_t scale = y->bounds.left;
    PropRequest shows(GetBooleanTDR());
    for (const bool isFramed : {false, true}) {
        if (isFramed) AddPart<Cosmetic>(graph, kCosmeticClass, kLegendFramePart, {0, 10, 150, 89});
        // Hiding twice in a row must not move the parts twice, and showing must bring back the
        // first places exactly.
        for (const bool isShown : {true, false, false, true}) {
            *static_cast<uint8_t*>(shows.value.data) = isShown;
            shows.Write(graph, {kLegendShows});
            // The viewport takes the legend's left edge, from 90 to 10. Left edges of the areas go
            // with it and right edges stay, so the plots get 80 pixels wider.
            const int32_t by = isShown ? 0 : -80;
            EXPECT_EQ(90 + by, viewport->bounds.left);
            for (const Part* const area : areas) {
                EXPECT_EQ(150 + by, area->bounds.left);
                EXPECT_EQ(250, area->bounds.right);
            }
            EXPECT_EQ(scale + by, y->bounds.left);
            EXPECT_EQ(0u, PixelsLeftBehind(window)) << isShown;
            // A part that does not exist counts as hidden, which covers the pass without a frame.
            EXPECT_EQ(!(isFramed && isShown), PartIsHidden(graph, kLegendFramePart));
        }
    }
}

TEST_F(TreeLegendThreadTest, YScalesStayBesideThePlots) {
    constexpr uint32_t kWidth = 0x6341C01;
    AddMixedGraph((MakeClusterTD() << MakeDigitalWaveformTD()).Canonical());
    AddPart<Cosmetic>(graph, kCosmeticClass, kViewportPart, {4, 40, 150, 262});
    AddPart<Cosmetic>(graph, kCosmeticClass, kLegendAreaPart, {4, 0, 150, 39});
    Scale* const atRight = FindScale(graph, kYScalePart, 1);
    // One scale is at each side, so a change of width has to move the right one and leave the gap
    // at the left.
    atRight->OffsetBy({0, int16_t(251 - atRight->bounds.left)});
    Show();
    const auto gaps = [&] {
        const Rect& plots = FindPart(graph, kContentPart)->bounds;
        return std::pair(plots.left - y->bounds.left, atRight->bounds.left - plots.right);
    };
    // The first layout may move parts that were placed by hand, so the gaps are measured after it.
    SettlePlotAreas(graph);
    const std::pair<int, int> before = gaps();
    PropRequest width(GetUInt32TDR());
    for (const int32_t pixels : {260, 120}) {
        width.value.SetInt32(pixels);
        width.Write(graph, {kWidth});
        EXPECT_EQ(before, gaps()) << pixels;
    }
    MoveLegendEdge(graph, 20);  // by the user
    EXPECT_EQ(before, gaps());
}

TEST_F(TreeLegendThreadTest, AScrollBarTakesTheRoomOfTheOther) {
    constexpr uint32_t kLevelBarShows = 0x6341C14;
    AddMixedGraph((MakeClusterTD() << MakeDigitalWaveformTD()).Canonical());
    AddPart<Cosmetic>(graph, kCosmeticClass, kViewportPart, {4, 40, 150, 262});
    const Part* const upright = AddPart<Cosmetic>(graph, kCosmeticClass, kLegendVerticalBarPart, {4, 250, 138, 262});
    const Part* const level = AddPart<Cosmetic>(graph, kCosmeticClass, kHorizontalBarPart, {138, 40, 150, 250});
    const Part* const corner = AddPart<Cosmetic>(graph, kCosmeticClass, kInnerFramePart, {138, 250, 150, 262});
    const Part* const legendBar = AddPart<Cosmetic>(graph, kCosmeticClass, kLegendHorizontalBarPart, {138, 0, 150, 30});
    Show();
    // The last number is 1 while the corner between both bars shows.
    const auto places = [&] {  // where both bars and the plots end
        return std::array<int, 4>{upright->bounds.bottom, level->bounds.right,
                                  FindPart(graph, kContentPart)->bounds.right, !corner->IsHidden()};
    };
    PropRequest shows(GetBooleanTDR());
    const auto showLevelBar = [&](bool show) {
        *static_cast<uint8_t*>(shows.value.data) = show;
        shows.Write(graph, {kLevelBarShows});
        return places();
    };
    using Places = std::array<int, 4>;
    // The upright bar grows from 138 to 150 where the level one was, and the corner is gone.
    // Hiding it a second time must not let it grow again.
    EXPECT_EQ((Places{150, 250, 250, 0}), showLevelBar(false));
    EXPECT_EQ((Places{150, 250, 250, 0}), showLevelBar(false));
    EXPECT_EQ((Places{138, 250, 250, 1}), showLevelBar(true));
    ShowViewportBar(graph, kLegendVerticalBarPart, false);
    // Without the upright bar, the level one and the plots reach the viewport's right edge at 262.
    EXPECT_EQ((Places{138, 262, 262, 0}), places());
    ShowViewportBar(graph, kLegendVerticalBarPart, true);
    // This flips the legend's bar to its other state, whichever it has, and the places of the
    // viewport's bars must not react.
    ShowViewportBar(graph, kLegendHorizontalBarPart, legendBar->IsHidden());
    EXPECT_EQ((Places{138, 250, 250, 1}), places()) << "that of the legend is none of them";
}

TEST_F(TreeLegendThreadTest, TheScrollBarOfTheLegendCoversNoRows) {
    AddMixedGraph((MakeClusterTD() << MakeDigitalWaveformTD()).Canonical());
    tree = AddPart<Tree>(graph, kTreeClass, kTreeLegendPart, {10, 4, 110, 35});
    AddPart<Cosmetic>(graph, kCosmeticClass, kLegendAreaPart, {4, 0, 110, 39});
    AddPart<Cosmetic>(graph, kCosmeticClass, kLegendHorizontalBarPart, {94, 4, 106, 35});
    Show();
    const int32_t bottom = FindPart(graph, kContentPart)->bounds.bottom;
    for (const bool shows : {false, true, false}) {
        ShowViewportBar(graph, kLegendHorizontalBarPart, shows);
        // The tree ends where the bar begins, at 94, and without the bar it reaches down to the
        // bottom of the plot area again.
        EXPECT_EQ(shows ? 94 : bottom, tree->bounds.bottom);
    }
}
TEST_F(TreeLegendThreadTest, NamesBehindTheScrollBarOfTheLegendComeBack) {
    AddMixedGraph((MakeClusterTD() << MakeDigitalWaveformTD()).Canonical());
    tree = AddPart<Tree>(graph, kTreeClass, kTreeLegendPart, {10, 4, 110, 35});
    auto* const lower = AddPart<Tree>(graph, kTreeClass, kTreeLegendPart, {115, 4, 145, 35});
    lower->partOrder = 1;
    const Rect cells = {117, 6, 143, 33};
    Part* const content = AddPart<Cosmetic>(lower, kCosmeticClass, kContentPart, cells);
    // The content follows its tree on four sides, so each change of the tree's size reaches the
    // cells.
    content->howGrow = kStretchLeft | kStretchRight | kStretchTop | kStretchBottom;
    AddPart<Cosmetic>(graph, kCosmeticClass, kLegendAreaPart, {4, 0, 110, 39});
    AddPart<Cosmetic>(graph, kCosmeticClass, kLegendHorizontalBarPart, {94, 4, 106, 35});
    Show();
    // The second tree begins at 115, below the bar's top at 94, so the bar leaves no room for it.
    // Its content must not lose its margins then, or its rows would not return with the tree.
    for (const bool shows : {false, true, false}) ShowViewportBar(graph, kLegendHorizontalBarPart, shows);
    EXPECT_TRUE(DEqualRect(&cells, &content->bounds)) << content->bounds.top << " to " << content->bounds.bottom;
}

TEST_F(TreeLegendThreadTest, PlotMenusOfferPlotAreasOfTheirKindAndFreeOnes) {
    constexpr int32_t kYScaleMenu = 163;
    AddMixedGraph((MakeClusterTD() << MakeDigitalWaveformTD()).Canonical());
    Entry(1)->flags |= ScaleAttrEntry::kLinesApart;
    tree = AddPart<Tree>(graph, kTreeClass, kTreeLegendPart, {10, 0, 110, 40});
    const QXDataPtr table = GraphInMemoryTest::Element(Value().Element(0), 2);
    GraphInMemoryTest::SetRows<uint8_t>(GraphInMemoryTest::Element(table, 1), 2, {0, 1, 1, 0});
    Show();
    ASSERT_EQ("0AREA 1BUS_0 2PLOT_0 2PLOT_1 ", Tags());
    const auto moveBusToSecond = [&](ScaleAttrEntry::Flavor flavor) {
        Entry(2)->scaleFlavor = flavor;
        // Plot -2 is the first bus, and item 2 of the menu is the second plot area.
        ShowPlotMenu(graph, -2, {}, {kYScaleMenu, 2, {}, {}});
        return Tags();
    };
    // An area of curves takes no digital lines, so the choice has no effect there.
    EXPECT_EQ("0AREA 1BUS_0 2PLOT_0 2PLOT_1 ", moveBusToSecond(ScaleAttrEntry::kAnalog));
    // This tree lists the first area, so a bus that moves away leaves the row of the area alone.
    // The undecided area becomes digital through its first bus.
    EXPECT_EQ("0AREA ", moveBusToSecond(ScaleAttrEntry::kUndecided));
    EXPECT_EQ(ScaleAttrEntry::kDigital, Entry(2)->scaleFlavor);
    const uint32_t shown = FindScale(graph, kYScalePart, 1)->objFlags;
    EXPECT_EQ(uint32_t{Scale::kInnerLabels}, shown & (Scale::kInnerLabels | Scale::kAnyTicks)) << "names without ticks";
}

// The plots before the lines become fewer, so that these get records of curves.
TEST_F(TreeLegendThreadTest, NewDataShowAtOnceInScalesAndLegends) {
    AddMixedGraph((MakeClusterTD() << MakeArrayTD(2, GetFloat64TDR()) << MakeDigitalWaveformTD()
                                   << MakeArrayTD(1, GetFloat64TDR()))
                      .Canonical());
    const Scale* const ofLines = FindScale(graph, kYScalePart, 1);
    tree = AddPart<Tree>(graph, kTreeClass, kCursorLegendPart, {150, 0, 155, 100});
    const QXDataPtr curves = Value().Element(0),
                    states = GraphInMemoryTest::Element(GraphInMemoryTest::Element(Value().Element(1), 2), 1);
    // Here a row is a curve: 1, 2 and 3, 4 are two curves of two points. In the table of states a
    // column is a line.
    GraphInMemoryTest::SetRows<double>(curves, 2, {1, 2, 3, 4});
    GraphInMemoryTest::SetRows<uint8_t>(states, 2, {0, 1, 1, 0});
    Show();
    ASSERT_NE(nullptr, AddGraphCursor(graph, NewCursor::OfSeveralPlots));
    ItemAt(graph->graphData->cursors, 0)->flags |= CursorData::kWatchesAll;
    Display();
    // Two lines take rows 1 and 2, and half a row stays free above them.
    EXPECT_EQ(2.5, ofLines->map.UpperEnd());
    const auto values = [&] {
        std::string all;
        // Row 0 is the cursor itself, and the watched plots follow it.
        for (int32_t i = 1; i < tree->Items().Count(); i++) {
            const std::string& name = tree->Data().texts.At(i, 0);  // Bus 1->Line 0
            // Names without an arrow stay whole: find gives npos, and one more than that is 0.
            all += name.substr(name.find('>') + 1) + "=" + tree->Data().texts.At(i, 2) + " ";
        }
        return all;
    };
    EXPECT_EQ("Plot 0=1 Plot 1=3 Line 0=1 Line 1=0 Plot 0= ", values());
    GraphInMemoryTest::SetRows<double>(curves, 2, {1, 2});
    GraphInMemoryTest::SetRows<uint8_t>(states, 2, {1, 0, 0, 1});
    Display();
    EXPECT_EQ(2.5, ofLines->map.UpperEnd());
    // With one curve less, the lines move from records 2 and 3 to 1 and 2. Names and values have
    // to follow in the same display.
    EXPECT_EQ("Plot 0=1 Line 0=0 Line 1=1 Plot 0= ", values()) << "the cursor itself has stayed";
}

TEST_F(TreeLegendThreadTest, CurvesThatHaveGoneHaveNoRows) {
    AddMixedGraph((MakeClusterTD() << MakeDigitalWaveformTD() << MakeArrayTD(2, GetFloat64TDR())).Canonical());
    // The first area is made one for curves, so the digital line, PLOT_0, is not in its tree.
    Entry(1)->scaleFlavor = ScaleAttrEntry::kAnalog;
    tree = AddPart<Tree>(graph, kTreeClass, kTreeLegendPart, {10, 0, 110, 40});
    const QXDataPtr lines = GraphInMemoryTest::Element(GraphInMemoryTest::Element(Value().Element(0), 2), 1);
    GraphInMemoryTest::SetRows<uint8_t>(lines, 1, {0, 1});
    GraphInMemoryTest::SetRows<double>(Value().Element(1), 2, {1, 2, 3, 4});
    Show();
    EXPECT_EQ("0AREA 1PLOT_1 1PLOT_2 ", Tags());
    // The table now has one row, so PLOT_2 has no curve behind it and its row has to go.
    GraphInMemoryTest::SetRows<double>(Value().Element(1), 2, {1, 2});
    Display();
    EXPECT_EQ("0AREA 1PLOT_1 ", Tags());
}

TEST_F(TreeLegendThreadTest, LinesAreNamedByTheirWaveform) {
    AddMixedGraph((MakeClusterTD() << MakeArrayTD(1, MakeDigitalWaveformTD())).Canonical());
    Entry(1)->flags |= ScaleAttrEntry::kLinesApart;
    Show();
    for (const std::vector<int32_t>& lines : {std::vector{1, 1}, {2, 1}, {1, 1, 1, 1}}) {
        QXDataPtr waveforms = Value().Element(0);
        ASSERT_EQ(0, waveforms.SetArraySize(int32_t(lines.size())));
        std::string expected, names;
        for (int32_t i = 0; i < int32_t(lines.size()); i++) {
            const QXDataPtr table = GraphInMemoryTest::Element(waveforms.Element(i), 2);
            const int32_t count = lines[size_t(i)];
            // One sample for each waveform is enough, since only the number of columns matters for
            // the names.
            GraphInMemoryTest::SetRows<uint8_t>(GraphInMemoryTest::Element(table, 1), count,
                                                std::vector<uint8_t>(size_t(count)));
            for (int32_t k = 0; k < count; k++)
                expected += "Bus " + std::to_string(i) + "->Line " + std::to_string(k) + " ";
        }
        Display();
        for (int32_t i = 0; i < ItemCount(graph->graphData->plots); i++)
            names += StrOf(ItemAt(graph->graphData->plots, i)->plotName) + " ";
        EXPECT_EQ(expected, names);
    }
}

TEST_F(TreeLegendThreadTest, WaveformsThatGetMoreLinesBecomeBusesWithNamesOfTheirOwn) {
    AddDigitalGraph(0);
    // With one line a waveform needs no bus. The second pass makes three buses at once, and each
    // must get a name of its own and not that of a line.
    for (const int32_t lines : {1, 2}) {
        SetWaveforms(3, lines);
        Display();
    }
    std::string names;
    for (int32_t i = 0; i < ItemCount(graph->graphData->buses); i++)
        names += StrOf(ItemAt(graph->graphData->buses, i)->pData.plotName) + " ";
    EXPECT_EQ("Bus 0 Bus 1 Bus 2 ", names);
}

TEST_F(TreeLegendThreadTest, ADigitalGraphHasOneOfTwoLegends) {
    constexpr uint32_t kUsesTree = 0x1EE9D007, kRows = 0x634340F, kWidth = 0x634340D, kShows = 0x6343401;
    AddDigitalGraph(1);
    Part* const frame = AddPart<Cosmetic>(graph, kCosmeticClass, kLegendFramePart, {20, 0, 100, 40});
    Part* const legend = AddPart<Cosmetic>(graph, kCosmeticClass, kPlotLegendPart, {5, 10, 45, 40});
    // The tree is the legend in use at first, so the plain one starts hidden.
    legend->objFlags |= kObjHidden;
    PropRequest number(GetInt32TDR()), flag(GetBooleanTDR());
    number.Read(graph, {kRows});
    EXPECT_EQ(1526, number.error) << "a tree has no rows that could be counted";
    number.value.SetInt32(60);
    number.Write(graph, {kWidth});
    EXPECT_EQ(0, number.error);
    // The width applies to the frame of the legend that shows, which goes from 40 to 60.
    EXPECT_EQ(60, frame->bounds.right - frame->bounds.left);
    flag.Write(graph, {kUsesTree});
    // Without the tree the plain legend appears at the frame's top, 20, where it had been at 5.
    EXPECT_EQ(20, legend->bounds.top) << "it takes the other one's place";
    EXPECT_TRUE(frame->IsHidden());
    EXPECT_FALSE(legend->IsHidden());
    // The property asks about the legend in use, so it stays true across the change.
    flag.Read(graph, {kShows});
    EXPECT_TRUE(*static_cast<uint8_t*>(flag.value.data));
}

}  // namespace
