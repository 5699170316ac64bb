/*
 * Opens graphs in a window and checks what the user sees, by the colors of single pixels and by
 * the ranges in the maps of the scales. A test usually adds a graph, fills its value, calls Show,
 * then changes something and looks again. SetValue just stores the numbers, and Display or a fit
 * of the scales has to follow before they show. Points and rectangles give the vertical coordinate
 * first, whereas ColorAt takes the horizontal one first. In the usual graph the middle of the plot
 * area is at 150 across and 60 down, and many checks look there.
 */
#include "graphs/CursorLegend.h"
#include "graphs/GraphDrawing.h"

#include <array>
#include <atomic>
#include <cmath>
#include <random>

#include "AppTexts.h"
#include "controls/Array.h"
#include "controls/String.h"
#include "controls/TabPages.h"
#include "graphs/DigitalTraces.h"
#include "graphs/GraphAttributes.h"
#include "graphs/GraphInMemory.h"
#include "graphs/GraphOnPanel.h"
#include "graphs/GraphRecords.h"
#include "graphs/GraphSupport.h"
#include "graphs/GraphZoom.h"
#include "graphs/PlotLegend.h"
#include "heapobjs/Blinking.h"
#include "heapobjs/ClusterPane.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/Invalidation.h"
#include "heapobjs/ObjectData.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/PropCallHelper.h"
#include "panel/WindowPicture.h"
#include "panelmenus/ShortcutMenus.h"
#include "tables/Tree.h"
#include "tdcore/QxVariant.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDDataType.h"
#include "tdcore/TDMeasureData.h"
#include "tdcore/TDMeasureDataImp.h"

namespace {

class GraphDrawingThreadTest : public GraphOnPanelTest {
protected:
    void SetValue(const std::vector<double>& values) const {
        ASSERT_EQ(0, Value().SetNumericArray(kTCFloat64, values.data(), int32_t(values.size())));
    }
    // Draws within the coordinates of the graph, and then pumps, so that painting that was merely
    // asked for is done before a test reads pixels.
    void Display() const {  // as for a program
        const ObjCoordSystemScope port(graph);
        oDisplayVal(graph->owner, nullptr, Value().data, 0);
        WindowsFixture::Pump();
    }
};

TEST_F(GraphDrawingThreadTest, PlotsMoveWhenTheirStartIsIgnored) {
    constexpr uint32_t kIgnoresStart = 0x6343412;
    const TDImpPtr number = GetFloat64TDR(), rows = MakeArrayTD(2, number);
    AddGraph(kTransposedWaveformGraph, (MakeClusterTD() << number << number << rows).Canonical());
    const QXDataPtr value = Value();
    value.Element(0).SetDouble(1.5);
    value.Element(1).SetDouble(1);
    GraphInMemoryTest::SetRows<double>(value.Element(2), 1, {0, 3, 2, 5});
    Show();
    QXLocalValue isIgnored(GetBooleanTDR());
    // Ignoring the start moves the plot from 1.5 to 0, and turning that off moves it back. Neither
    // may leave pixels at the old place.
    for (const int32_t on : {1, 0}) {
        isIgnored.SetInt32(on);
        EXPECT_EQ(0, WriteProperty(graph, kIgnoresStart, isIgnored));
        EXPECT_EQ(0u, PixelsLeftBehind(window)) << on;
    }
}

// Programs and users move scales, legends and other controls there.
TEST_F(GraphDrawingThreadTest, WhatLiesOverThePlotsStaysWhenNewDataCome) {
    AddGraph(kWaveformGraph, MakeArrayTD(1, GetFloat64TDR()));
    constexpr Rect kBelow = {142, 100, 158, 150};
    auto* const text = AddControl<StdString>(panel, kStringClass, GetStringTDR(), kBelow);
    AddText(text, kTextPart, kBelow);
    ObjListBringToFront(panel->GetPane()->zPlaneList, text->owner);
    SetValue({0, 10, 0, 0});
    Show();
    // Puts the top of the x scale 3 pixels above the bottom of the plot area, so that the two
    // overlap by a narrow strip.
    const auto onEdge = int16_t(FindPart(graph, kContentPart)->bounds.bottom - x->bounds.top - 3);
    for (BasicObject* const moved : {static_cast<BasicObject*>(x), static_cast<BasicObject*>(text)}) {
        // The moves add up: 80 pixels up, 80 down to where it was, and then up by onEdge.
        for (const int16_t by : {int16_t{-80}, int16_t{80}, onEdge}) {
            moved->OffsetBy({by, 0});
            PixelsLeftBehind(window);
            SetValue({0, 10, by < 0 ? 3.0 : 6.0, 0});  // which fit the scales as they are
            Display();
            EXPECT_EQ(0u, PixelsLeftBehind(window)) << by;
            // 40 makes the y scale grow and 10 makes it shrink again, which also gives the next
            // move the range of 0 to 10 that its data fit.
            for (const double most : {40.0, 10.0}) {  // and with which they don't
                SetValue({0, most, 6, 0});
                Display();
                EXPECT_EQ(0u, PixelsLeftBehind(window)) << by << " " << most;
            }
        }
    }
}

TEST_F(GraphDrawingThreadTest, AnArrayShowsWhenItsPanelOpensAndWhenItChanges) {
    AddGraph(kWaveformGraph, MakeArrayTD(1, GetFloat64TDR()));
    SetValue({0, 6, 6, 10});
    Show();
    EXPECT_EQ(std::pair(0.0, 3.0), std::pair(x->map.minimum, x->map.maximum));
    EXPECT_EQ(std::pair(0.0, 10.0), std::pair(y->map.minimum, y->map.maximum));
    const auto at = [&](double h, double v) {
        int32_t p[2];
        ScaleMapValuesToPixels32(x->map, kTCFloat64, &h, 0, 1, p, 4);
        ScaleMapValuesToPixels32(y->map, kTCFloat64, &v, 0, 1, p + 1, 4);
        return ColorAt(p[0], p[1]);
    };
    // The value is 6 from 1 to 2, so 1.4 is on a level piece. The grid line at 1 is checked at
    // 3.3, away from the plot.
    EXPECT_EQ(kWhite, at(1.4, 6));
    EXPECT_EQ(kGrid, at(1, 3.3));
    EXPECT_EQ(kBlack, at(1.4, 3.3));

    SetValue({7, 14, 12, 12});
    Display();
    EXPECT_EQ(std::pair(7.0, 14.0), std::pair(y->map.minimum, y->map.maximum));
    EXPECT_EQ("14 7 10 12 ", Labels(y));
    EXPECT_EQ(kWhite, at(2.4, 12));
    // 11.2 is 0.6 of the way from 7 to 14, as 6 was from 0 to 10, so this is the pixel that was
    // white before.
    EXPECT_EQ(kBlack, at(1.4, 11.2));  // what was there has gone

    SetValue({});
    Display();
    EXPECT_EQ(kBlack, at(2.4, 11.2));
}

// Of a plot area far larger than the window, only what shows is drawn; the dashes stay where they are.
TEST_F(GraphDrawingThreadTest, GridsOfLargePlotAreas) {
    constexpr Rect kLarge = {-3001, -3001, 20000, 20000};
    AddGraph(kWaveformGraph, MakeArrayTD(1, GetFloat64TDR()));
    FindPart(graph, kContentPart)->bounds = kLarge;
    ItemAt(graph->graphData->scales, 0)->gridMaxLineStyle = 1;  // four pixels, and four without
    ItemAt(graph->graphData->scales, 1)->gridMaxColor = kNoPlotColor;
    // The bounds were changed by hand, so the scales have to be laid out again before the graph is
    // shown.
    ASSERT_EQ(0, PlaceGraphScales(graph));
    Show();
    int32_t lines = 0;
    ForEachMarker(x, kOnlyValues | kWithEndTicks | kWithInnerTicks, [&](const ScaleMarkerRecord& marker) {
        if (marker.position < 60 || marker.position > 240) return true;
        lines++;
        // The dashes count from the first row inside the area, -3000: row 20 is 3020 from it, 4
        // beyond a multiple of 8 and thus in a gap, and row 24 begins a dash.
        for (int32_t v = 20; v < 36; v++)
            EXPECT_EQ((v - kLarge.top - 1) % 8 < 4 ? kGrid : kBlack, ColorAt(marker.position, v)) << v;
        return true;
    });
    EXPECT_GT(lines, 0);
}

// With a picture of its own, the graph draws the same.
TEST_F(GraphDrawingThreadTest, GraphsMayDrawOffScreen) {
    AddGraph(kWaveformGraph, MakeArrayTD(1, GetFloat64TDR()));
    graph->objFlags |= kGraphOffScreen;
    SetValue({0, 5, 5, 10});
    Show();
    EXPECT_NE(0u, graph->cachedImage);
    // 5 is half of 0 to 10 and so at 60. Further down, 2 is a fifth of the height, at 89.
    EXPECT_EQ(kWhite, ColorAt(150, 60));
    EXPECT_EQ(kBlack, ColorAt(145, 85));
    SetValue({0, 2, 2, 10});
    Display();
    EXPECT_EQ(kBlack, ColorAt(145, 58));
    EXPECT_EQ(kWhite, ColorAt(150, 89));
    graph->OffsetBy({0, 0});
    EXPECT_EQ(0u, graph->cachedImage);
}

// Scales and cursors follow what the program does, but the user sees it later.
TEST_F(GraphDrawingThreadTest, ShowsNothingNewWhileTheUpdatesOfItsPanelWait) {
    constexpr uint32_t kFit = 0x6330800, kCursor = 0x6343406, kX = 0x632C00A;
    AddGraph(kWaveformGraph, MakeArrayTD(1, GetFloat64TDR()));
    graph->objFlags |= kGraphOffScreen;
    SetValue({0, 5, 5, 10});
    Show();
    ASSERT_NE(nullptr, AddGraphCursor(graph, NewCursor::Free));
    // A range far from that of the data gives the fit below something to change.
    ASSERT_EQ(0, SetScaleRange(y, kExactRange, 0, 100));
    // The picture is taken before the flag is set, so it holds the range of 0 to 100 and the
    // cursor where it was added.
    const std::vector<uint32_t> before = PictureOf(window);
    panel->objFlags |= kPanelDrawingWaits;
    PropRequest fit(GetInt32TDR()), number(GetFloat64TDR());
    fit.value.SetInt32(2);
    fit.Write(y, {kFit});
    EXPECT_EQ(10, y->map.maximum);
    number.value.SetDouble(2);
    number.Write(graph, {kCursor, kX});
    EXPECT_EQ(0, number.error);
    EXPECT_EQ(before, PictureOf(window));
}

// Programs set up graphs that the user can't see yet.
TEST_F(GraphDrawingThreadTest, OnAPageThatIsNotShownItLeavesTheOthersAlone) {
    constexpr uint32_t kFit = 0x6330800, kCursor = 0x6343406, kX = 0x632C00A;
    constexpr Rect kPages = {0, 0, 160, 280};
    AddGraph(kWaveformGraph, MakeArrayTD(1, GetFloat64TDR()));
    graph->objFlags |= kGraphOffScreen;
    SetValue({0, 5, 5, 10});
    TabControl* const tabs = AddTabPages(panel, GetUInt32TDR(), kPages);
    // To move a control to a page, its owner and the list it is in have to agree: out of the
    // panel's list, then into that of page 1.
    ASSERT_TRUE(ObjListRemove(panel->GetPane()->zPlaneList, graph->owner));
    graph->owner->owner = tabs->PageAt(1);
    ASSERT_EQ(0, ObjListInsert(&tabs->PageAt(1)->zPlaneList, graph->owner, ObjList::kAtEnd));
    Show();
    ASSERT_NE(nullptr, AddGraphCursor(graph, NewCursor::Free));

    ASSERT_EQ(0, SetScaleRange(y, kExactRange, 0, 100));
    PropRequest fit(GetInt32TDR()), number(GetFloat64TDR());
    fit.value.SetInt32(2);
    fit.Write(y, {kFit});
    EXPECT_EQ(10, y->map.maximum);
    EXPECT_EQ(0u, PixelsLeftBehind(window));
    number.value.SetDouble(2);
    number.Write(graph, {kCursor, kX});
    EXPECT_EQ(0, number.error);
    EXPECT_EQ(0u, PixelsLeftBehind(window));
    // Now the graph shows for the first time, with the fitted scale and the moved cursor.
    tabs->SelectPage(1);
    EXPECT_EQ(0u, PixelsLeftBehind(window));
}

// The second y scale has a plot area of its own below the first one.
TEST_F(GraphDrawingThreadTest, StackedPlotAreasShareTheHeightOfTheirGraph) {
    AddGraph(kWaveformGraph, MakeArrayTD(2, GetFloat64TDR()));
    Part* const first = FindPart(graph, kContentPart);
    first->bounds.bottom = 60;
    auto* const second = AddPart<Cosmetic>(graph, kCosmeticClass, kContentPart, {60, 50, 110, 250});
    second->partOrder = 1;
    second->bgColor = 0x400000;
    Scale* const lower = AddScale(graph, {55, 5, 115, 49}, kScaleFlags, kYScalePart);
    lower->partOrder = 1;
    second->masterPart = lower->masterPart = kFramePart;
    // There are three scales now: x, y and lower. Their records are in that order, so lower has
    // index 2.
    ASSERT_EQ(3, SyncScaleTables(graph));
    *ItemAt(graph->graphData->scales, 2) = {kYScalePart, 1, ScaleAttrEntry::kFits, kNoPlotColor, kNoPlotColor, 0, 0, {},
                                            1,           0};
    ASSERT_EQ(0, SetNumPlots(graph, 2));
    // yScale counts among the y scales alone, so 1 is the record with index 2.
    ItemAt(graph->graphData->plots, 1)->yScale = 1;
    ASSERT_EQ(0, PlaceGraphScales(graph));
    ASSERT_EQ(0, Value().SetArraySize2D(2, 3));
    const double rows[] = {1, 2, 3, 10, 20, 30};
    std::copy_n(rows, 6, static_cast<double*>(Value().ArrayElementPtr().data));
    Show();
    EXPECT_EQ(std::pair(1.0, 3.0), std::pair(y->map.minimum, y->map.maximum));
    EXPECT_EQ(std::pair(10.0, 30.0), std::pair(lower->map.minimum, lower->map.maximum));
    // The middle values, 2 and 20, are half way up their areas: 35 between 10 and 60, 85 between
    // 60 and 110.
    EXPECT_EQ(kWhite, ColorAt(150, 35));
    EXPECT_EQ(0xFF4242u, ColorAt(150, 85));
    // Fitting one scale must not make the other wait for the delay, so one call brings both down,
    // to 2 and 20.
    graph->autoScaleDelay = 1000;
    const double smaller[] = {1, 2, 2, 10, 20, 20};
    std::copy_n(smaller, 6, static_cast<double*>(Value().ArrayElementPtr().data));
    FitGraphScales(graph, true);
    EXPECT_EQ(std::pair(2.0, 20.0), std::pair(y->map.maximum, lower->map.maximum)) << "neither waits for the other";

    graph->bounds = FindPart(graph, kFramePart)->bounds;
    // The areas get 40 pixels more between them, 20 for each: 10 to 80 and 80 to 150.
    const Rect larger = {0, 0, 190, 270};
    EXPECT_EQ(0u, graph->Size(&larger, 0));
    EXPECT_EQ(10, first->bounds.top);
    EXPECT_EQ(80, first->bounds.bottom);
    EXPECT_EQ(80, second->bounds.top);
    EXPECT_EQ(150, second->bounds.bottom);
    EXPECT_EQ(std::pair(148, 81), std::pair(lower->map.pixelStart, lower->map.pixelEnd));
    EXPECT_EQ(150, x->bounds.top);

    // When a program sizes one of them, the graph grows as much, and the other moves.
    constexpr uint32_t kAreaHeight = 0x6341C02;
    QXLocalValue height(GetInt32TDR());
    // The first area grows from 70 to 100. The second keeps its 70 and moves down by 30, as do the
    // x scale and the lower edge of the frame.
    height.SetInt32(100);
    EXPECT_EQ(0, WriteProperty(graph, kAreaHeight, height));
    EXPECT_EQ(110, first->bounds.bottom);
    EXPECT_EQ(110, second->bounds.top);
    EXPECT_EQ(180, second->bounds.bottom);
    EXPECT_EQ(220, FindPart(graph, kFramePart)->bounds.bottom);
    EXPECT_EQ(180, x->bounds.top);
}

TEST_F(GraphDrawingThreadTest, ToolsChangeTheRangesOfScales) {
    AddGraph(kWaveformGraph, MakeArrayTD(1, GetFloat64TDR()));
    SetValue({0, 5, 5, 10});
    Show();
    const auto ranges = [&] {
        const auto round = [](double value) { return std::round(value * 10) / 10; };
        return std::array{round(x->map.minimum), round(x->map.maximum), round(y->map.minimum), round(y->map.maximum)};
    };
    using Ranges = std::array<double, 4>;
    // At 150 the plot is at 60. One pixel beside it is still a hit, five are not, and a hidden
    // plot is not found at all.
    EXPECT_EQ(0, FindPlotAtPoint(graph, {61, 150}));
    EXPECT_EQ(kNoPlot, FindPlotAtPoint(graph, {65, 150}));
    ItemAt(graph->graphData->plots, 0)->flags ^= PlotData::kHidden;
    EXPECT_EQ(kNoPlot, FindPlotAtPoint(graph, {61, 150}));
    ItemAt(graph->graphData->plots, 0)->flags ^= PlotData::kHidden;
    const Point centre = {60, 150}, corner = {35, 200};
    EXPECT_EQ(0, ZoomGraphToRect(graph, centre, {60, 200}, 0));  // no height
    EXPECT_EQ((Ranges{0, 3, 0, 10}), ranges());
    // The plot area is 198 pixels wide for 3 units, so 50 pixels are about 0.76 and the range ends
    // near 2.26. The two corners need not be top left and bottom right.
    EXPECT_EQ(0, ZoomGraphToRect(graph, corner, centre, 0));
    EXPECT_EQ((Ranges{1.5, 2.3, 4.9, 7.5}), ranges());
    EXPECT_EQ(kBlack, ColorAt(160, 60));
    // The fit needs no click and is done by this call, which gives false; choosing the zoom tool
    // gives true.
    EXPECT_FALSE(SetGraphTool(graph, kFitTool));
    WindowsFixture::Pump();
    EXPECT_EQ((Ranges{0, 3, 0, 10}), ranges());
    EXPECT_TRUE(SetGraphTool(graph, kZoomInTool));
    EXPECT_EQ(0, ZoomGraphAtPoint(graph, centre, 0, 0));
    EXPECT_EQ((Ranges{0.2, 2.8, 0.5, 9.5}), ranges());
    // Zooming out does not quite undo zooming in: y had 0 to 10, got 0.5 to 9.5, and comes back no
    // further than 0.1 to 9.9.
    EXPECT_EQ(0, ZoomGraphAtPoint(graph, centre, 2, 0));
    EXPECT_EQ((Ranges{0, 3, 0.1, 9.9}), ranges());
    // 198 pixels are the whole width, which moves x by its range of 3.
    EXPECT_EQ(0, ShiftGraphScales(graph, 198, 0, 0));
    EXPECT_EQ(std::pair(3.0, 6.0), std::pair(ranges()[0], ranges()[1]));
}

// A row of the legend: the name, the sample, and whether the plot shows. There are two of them.
TEST_F(GraphDrawingThreadTest, ItsLegendHasASampleOfEachPlot) {
    AddGraph(kWaveformGraph, MakeArrayTD(2, GetFloat64TDR()));
    ASSERT_EQ(0, SetNumPlots(graph, 2));
    const TDImpPtr rows = GetEltTDR(LazyInitTDRTableEntry(452), 11), row = GetEltTDRFromContainer(rows);
    auto* const legend = AddPart<IndexArray>(graph, kArrayClass, kPlotLegendPart, {20, 60, 60, 140});
    ObjListBringToFront(graph->partsList, legend);
    legend->typeDesc = AddTypeToVI(legend->heap, rows);
    AddPart<Cosmetic>(legend, kCosmeticClass, kContentPart, legend->bounds)->masterPart = kFramePart;
    AddPart<Cosmetic>(legend, kCosmeticClass, kFramePart, legend->bounds);
    // The last cell in sight is row 1, so two rows of 20 pixels fill the legend.
    legend->lastCell = {1, 0};
    // Makes a control that has an owner but is in no list of it; the caller has to put it into the
    // lists or make it the element.
    const auto make = [&](int32_t classId, BasicObject* owner, const TDImpPtr& type, Rect place) {
        auto* const control = static_cast<DDO*>(NewObject(legend->heap, 0, classId));
        control->owner = owner;
        control->bounds = place;
        control->typeDesc = AddTypeToVI(legend->heap, type);
        return control;
    };
    auto* const cluster = static_cast<StdCluster*>(make(kClusterClass, legend, row, {20, 60, 40, 140}));
    legend->element = cluster;
    AddPart<Cosmetic>(cluster, kCosmeticClass, kFramePart, cluster->bounds);
    Pane* const pane = GivePane(cluster, cluster->bounds);
    // Places count from the left of the pane, 60: the name at 60, the sample at 100, the box at
    // 130, in the order ElementAt goes by.
    for (const int32_t left : {60, 100, 130}) {
        DDO* const control = make(kDDOClass, pane, GetBooleanTDR(), {0, int16_t(left - 60), 20, int16_t(left - 40)});
        AddPart<Cosmetic>(control, kCosmeticClass, kFramePart, control->bounds);
        ObjListInsert(&cluster->ddoList, control, ObjList::kAtEnd);
        ObjListInsert(&pane->zPlaneList, control, ObjList::kAtEnd);
    }
    ASSERT_EQ(0, Value().SetArraySize2D(2, 3));
    Show();
    const auto hasColor = [&](int32_t top, uint32_t color) {
        for (int32_t v = top; v < top + 20; v++)
            if (ColorAt(110, v) == color) return true;
        return false;
    };
    EXPECT_TRUE(hasColor(20, kWhite));
    EXPECT_TRUE(hasColor(40, 0xFF4242));
    EXPECT_FALSE(hasColor(20, 0xFF4242));
    for (int32_t v = 20; v < 40; v++)
        for (const int32_t h : {100, 101, 118, 119}) ASSERT_EQ(kBlack, ColorAt(h, v)) << "it has a margin: " << h;
    EXPECT_EQ(0, PlotSampleAt(graph, legend, {30, 110}));  // a click there opens the menu of its plot
    EXPECT_EQ(1, PlotSampleAt(graph, legend, {50, 110}));
    EXPECT_EQ(-1, PlotSampleAt(graph, legend, {30, 70}));
    // Elsewhere that of the legend, whose rows come and go with the plots.
    ActionRecord record;
    DoitPath path;
    const ToolRecord click = {kPopUpTool, {30, 70}, 0};
    EXPECT_EQ(kPopUpAction, graph->Mouse(click, path.First(), record));
    EXPECT_EQ(legend, path.First().Peek()->object);
    EXPECT_EQ(uint32_t{kObjectItself}, path.First().Peek()->part);
    graph->graphType = kStripChart;  // whose value is no plot
    graph->graphData->minPlots = 2;
    (*graph->graphData->plots)->items[1].color = 0x00FF00;
    oUpdate(graph, 0);
    WindowsFixture::Pump();
    EXPECT_TRUE(hasColor(40, 0x00FF00));

    DDO *const name = cluster->ElementAt(0), *const box = cluster->ElementAt(2);
    auto* const tick = static_cast<Cosmetic*>(FindPart(box, kFramePart));
    tick->image = GetPanelImage(kBarGlyph);
    tick->fgColor = tick->bgColor = kWhite;
    // The image was changed by hand, so the row has to be marked for painting before the pump.
    InvalPlotLegendRow(graph, 1);
    WindowsFixture::Pump();
    EXPECT_EQ(kWhite, ColorAt(135, 50));

    // When it makes room for the longest name, samples and boxes stay in sight.
    AddText(name, kTextPart, name->bounds);
    // The room right of the box has to be the same after the cells grow, which shows that the box
    // has moved along.
    const int32_t before = legend->CellSize().h, room = before - box->bounds.right;
    graph->objFlags |= kGraphLegendFitsNames;
    OperatePlotLegend(graph, [&] {  // its user types
        return LStrFromPtr(&(*graph->graphData->plotLegend)->items[1].name, 14, "the upper weir");
    });
    EXPECT_GT(legend->CellSize().h, before);
    EXPECT_EQ(room, legend->CellSize().h - box->bounds.right);
}

TEST_F(GraphDrawingThreadTest, BarsWithoutGapsEndHalfWayToTheNext) {
    constexpr uint16_t kNoGaps = 0x1B;
    AddGraph(kWaveformGraph, MakeArrayTD(1, GetFloat64TDR()));
    // The first bar alone is high enough to reach row 90, so white there means the first bar and
    // black the next.
    const double values[] = {10, 1, 1, 1, 1, 1, 1, 1, 1};
    ASSERT_EQ(0, Value().SetNumericArray(kTCFloat64, values, 9));
    ASSERT_EQ(0, SetNumPlots(graph, 1));
    (*graph->graphData->plots)->items[0].fillStyle = kNoGaps;
    Show();
    const double places[] = {0, 1};
    int32_t pixels[2];
    ScaleMapValuesToPixels32(x->map, kTCFloat64, places, 8, 2, pixels, 4);
    const int32_t distance = pixels[1] - pixels[0], half = pixels[0] + distance / 2;
    // With an odd distance, such as 25, no pixel is exactly half way, and the bar has to end at 12
    // and not at 13.
    ASSERT_EQ(1, distance % 2);
    EXPECT_EQ(kWhite, ColorAt(half, 90));
    EXPECT_EQ(kBlack, ColorAt(half + 1, 90));
}

// What the user types behind the last plot makes a row in the legend's value, as any array does.
TEST_F(GraphDrawingThreadTest, PlotsAreNamedBeforeThereAreDataForThem) {
    AddGraph(kWaveformGraph, MakeArrayTD(1, GetFloat64TDR()));
    SetValue({1, 2, 3});
    Show();
    GraphPrivateData& data = *graph->graphData;
    ASSERT_EQ(1, ItemCount(data.plots));
    const TDImpPtr row = GetEltTDRFromContainer(GetEltTDR(LazyInitTDRTableEntry(452), 11));
    // The row has to exist before its name is written. Index 1, which is left without a name, gets
    // the name Plot 1 by default.
    EXPECT_NE(0u, OperatePlotLegend(graph, [&] {
                  EXPECT_EQ(0, SetArraySize(row, reinterpret_cast<UHandle*>(&data.plotLegend), 3));
                  return LStrFromPtr(&ItemAt(data.plotLegend, 2)->name, 5, "third");
              }));
    Display();
    ASSERT_EQ(3, ItemCount(data.plots));
    EXPECT_EQ("Plot 1", StrOf(ItemAt(data.plots, 1)->plotName));
    EXPECT_EQ("third", StrOf(ItemAt(data.plots, 2)->plotName));
    EXPECT_TRUE(ItemAt(data.plotLegend, 2)->visBool);
}

// Writes a ramp that gets longer and higher, until it is told to end.
std::atomic<bool> gEnds;
int64_t Ramps(DSHeader* program, QE*, int64_t state) {
    // Kept between calls and set back to 2 by the first call of a run. A ramp of n values goes
    // from 0 to n - 1, so both scales get the same maximum.
    static int32_t count;
    if (state == kDiagram) count = 2;
    std::vector<double> values(static_cast<size_t>(count++));
    for (size_t i = 0; i < values.size(); i++) values[i] = double(i);
    QXLocalArray array(kTCFloat64);
    array.SetNumericArray(kTCFloat64, values.data(), int32_t(values.size()));
    EXPECT_EQ(0, WriteDCOTransferData(program, 0, array.data, kWriteFromDiagram, nullptr, nullptr, false));
    // Asks to be called again with a state other than kDiagram, or count would begin anew. The
    // limit ends the run even if gEnds stays false.
    return gEnds || count > 100'000 ? kEndOfDiagram : -(kDiagram + 1);
}
TEST_F(GraphDrawingThreadTest, ARunningProgramDrawsInIt) {
    const TDImpPtr type = MakeArrayTD(1, GetFloat64TDR());
    program = std::make_unique<LoadedVI>(Ramps, std::vector<Terminal>{{type, true}});
    program->Init();
    panel = MakeFullPanel(program->vi, {0, 0, 160, 280});
    AddGraph(kWaveformGraph, type);
    ASSERT_EQ(0, program->vi.FPData().AddDCO(0, static_cast<FPDCO*>(graph->owner)->data));
    gEnds = false;
    ASSERT_TRUE(OpenFrontPanel(&program->vi, true));
    WindowsFixture::Pump();
    window = HeapGetWindow(program->vi.GetFPHeap());
    ASSERT_EQ(0, program->vi.Execution().Go());
    // Each turn waits for a longer ramp to reach the scale, until its maximum is 20 or more, so
    // the graph is seen to follow a running program.
    for (double before = 0; before < 20; before = x->map.maximum)
        ASSERT_TRUE(WindowsFixture::PumpUntil([&] { return x->map.maximum > before; })) << before;
    gEnds = true;
    // The program has to be idle before the scales are compared, or the next ramp could change
    // them in between.
    ASSERT_TRUE(WindowsFixture::PumpUntil([&] { return program->vi.GetExecState() == kVIIsIdle; }));
    WindowsFixture::Pump();
    EXPECT_EQ(x->map.maximum, y->map.maximum);
    int32_t white = 0;
    for (int32_t v = 55; v < 65; v++) white += ColorAt(150, v) == kWhite;  // in the middle of a ramp
    EXPECT_GE(white, 1);
}

TEST_F(GraphDrawingThreadTest, TheActivePlotBlinks) {
    constexpr uint32_t kActivePlot = 0x6343403;
    AddGraph(kWaveformGraph, MakeArrayTD(2, GetFloat64TDR()));
    GraphInMemoryTest::SetRows<double>(Value(), 3, {0, 0, 0, 5, 5, 5, 10, 10, 10});
    Show();
    // The second plot is level at 5, half way up, so this pixel belongs to the plot that is made
    // active.
    const uint32_t usual = ColorAt(150, 60);
    PropRequest active(GetInt32TDR());
    active.value.SetInt32(1);
    active.Write(graph, {kActivePlot});
    SetObjBlink(graph, true);
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return ColorAt(150, 60) != usual; }));
}

// Attributes of waveforms name their plot, and say whether the x scale shows the time of day.
TEST_F(GraphDrawingThreadTest, WaveformsNameTheirPlots) {
    const AppTexts texts;
    AddGraph(kWaveformGraph, MakeFloat64WaveformTD());
    // Five pixels wide at first, so that the check on its width below shows that it has grown to
    // fit the text.
    Label* const nameOfX = AddText(x, kTextRingPart, {130, 150, 140, 155});
    nameOfX->objFlags |= kFitsWidth | kFitsHeight;
    const TDImpPtr record = MeasureElementTD(Value().type);
    auto* const place = static_cast<uint8_t*>(Value().data);
    const std::array<double, 3> values = {1, 2, 3};
    // Points into the waveform itself, where element 2 holds the samples and element 4 the
    // attributes.
    QXDataPtr samples = {GetEltTDR(record, 2), place + record.EltOffset(2)};
    ASSERT_EQ(0, samples.SetNumericArray(kTCFloat64, values.data(), 3));
    auto** const attributes = reinterpret_cast<QxVariant**>(place + record.EltOffset(4));
    const auto set = [&](const char* name, const std::string& text) {
        QXLocalValue value(GetStringTDR());
        value.SetString(text);
        ASSERT_EQ(0, QxVariant::SetAttributeInHolder(attributes, name, value.data, value.type));
    };
    set("ZD_ChannelName", "pressure");
    set("ZD_ExpXDimension", "t");
    // False here makes the x scale show the time of day, so its format ends in T.
    const uint8_t isRelative = 0;
    ASSERT_EQ(0, QxVariant::SetAttributeInHolder(attributes, "ZD_ExpIsRelativeTime", &isRelative, GetBooleanTDR()));
    const auto* const cursors = AddPart<Tree>(graph, kTreeClass, kCursorLegendPart, {150, 0, 155, 100});
    Show();
    ASSERT_NE(nullptr, AddGraphCursor(graph, NewCursor::OnPlot));
    // The name in the attributes is not used until the menu item is chosen, and then plot, legend
    // and cursor legend change together.
    EXPECT_EQ("Plot 0", cursors->Data().texts.At(1, 0));
    EXPECT_NE("pressure", StrOf(ItemAt(graph->graphData->plots, 0)->plotName));
    ActionRecord usesThem;  // the choice in the menu shows at once
    usesThem.popUp.section = -1;
    usesThem.popUp.phase = kItemChosen;
    usesThem.popUp.itemID = 536;
    graph->InternalPopUp(usesThem);
    WindowsFixture::Pump();
    EXPECT_EQ("pressure", StrOf(ItemAt(graph->graphData->plots, 0)->plotName));
    EXPECT_EQ("pressure", StrOf(ItemAt(graph->graphData->plotLegend, 0)->name));
    EXPECT_EQ("pressure", cursors->Data().texts.At(1, 0));
    EXPECT_TRUE(WaveformHasChannelName(graph, 0));
    EXPECT_FALSE(WaveformHasChannelName(graph, 1));
    EXPECT_EQ("T", std::string(x->Format()).substr(x->Format().size() - 1));
    EXPECT_EQ("Time", StrOf(nameOfX->GetText()));
    EXPECT_LT(20, RectWidth(&nameOfX->bounds));
    EXPECT_EQ(kWhite, ColorAt(150, 60));
}

// Users type them, and panels may be damaged.
// Whatever their records say, once they have been loaded.
TEST_F(GraphDrawingThreadTest, DamagedRecordsAreDrawnWithoutHarm) {
    const TDImpPtr waveforms = MakeArrayTD(1, MakeFloat64WaveformTD());
    // Two analog waveforms and a table of three lines make plots 0 and 1, and 2 to 4.
    AddGraph(kMixedSignalGraph, (MakeClusterTD() << waveforms << MakeDigitalWaveformTD()).Canonical());
    QXDataPtr analog = GraphInMemoryTest::Element(Value(), 0);
    ASSERT_EQ(0, analog.SetArraySize(2));
    for (int32_t i = 0; i < 2; i++)
        GraphInMemoryTest::SetNumbers<double>(GraphInMemoryTest::Element(analog.Element(i), 2),
                                              {1, 5, std::nan(""), 2, 8});
    const QXDataPtr table = GraphInMemoryTest::Element(GraphInMemoryTest::Element(Value(), 1), 2);
    GraphInMemoryTest::SetRows<uint8_t>(GraphInMemoryTest::Element(table, 1), 3,
                                        {0, 1, 2, 9, 1, 0, 3, 4, 5, 255, 0, 1});
    Show();
    // A fixed seed, so a failure comes again at the same turn.
    std::mt19937 random(1);
    // Six times in nine it gives a number from the list, else one from 0 to usual - 1. The usual
    // number must not be 0, as it divides.
    const auto odd = [&](int32_t usual) {
        const int32_t values[] = {INT32_MAX, INT32_MIN, -1, int32_t(random()), 0, int32_t(random() % 300)};
        const uint32_t which = random() % 9;
        return which < 6 ? values[which] : int32_t(random() % uint32_t(usual));
    };
    const auto damage = [&](PlotData& plot) {
        plot.interp = uint8_t(odd(6));
        plot.pointStyle = int16_t(odd(40));
        plot.fillStyle = uint16_t(odd(400));
        plot.width = int16_t(odd(6));
        plot.plotFlags = uint16_t(odd(4));
        plot.xScale = plot.yScale = uint16_t(odd(2));
        plot.mBits = odd(65536);
        plot.gtoIndex = odd(5);
        plot.fxpWordLen = odd(70);
        plot.fxpIntegerLen = odd(70);
        plot.fxpFracDigits = odd(20);
    };
    BusRecord bus = {};
    bus.isBus = 1;
    // Plot 2 is in the bus twice, and each turn changes one of the four members.
    SetGraphList(&bus.plotIndexes, std::vector<int32_t>{2, 3, 2, 4});
    SetGraphList(&graph->graphData->buses, std::vector<BusRecord>{bus});
    for (int32_t turn = 0; turn < 60; turn++) {
        const GraphPrivateData& data = *graph->graphData;
        for (int32_t i = 0; i < ItemCount(data.plots); i++) damage((*data.plots)->items[i]);
        BusRecord& first = (*data.buses)->items[0];
        damage(first.pData);
        if (int32_t* const member = ItemAt(first.plotIndexes, turn % 4)) *member = odd(5);
        for (int32_t i = 0; i < ItemCount(data.scales); i++) {
            ScaleAttrEntry& entry = (*data.scales)->items[i];
            entry.flags = uint32_t(odd(16));
            entry.port = int16_t(odd(2));
            entry.scaleFlavor = int16_t(odd(3));
        }
        graph->objFlags ^= random() % 2 ? kGraphShowsBuses : kGraphHighlightStates;
        // The damage comes before this call, as it does when a panel is loaded, and drawing comes
        // after it.
        PinGraphRecords(graph);
        Display();
        const ObjCoordSystemScope port(graph);
        const AutoPlotTypes plots = GraphTypeObjectForGraph(graph);
        ASSERT_TRUE(plots);
        // Goes from -3 to 5 to take in buses and plots that do not exist. Results are not
        // compared: the test is that the calls return.
        for (int32_t i = -3; i < 6; i++) {
            double x, y, z;
            plots->GetPointValue(i, odd(5), &x, &y, &z);
            plots->DrawLegendSample(i, {0, 0, 20, 40});
            RenderDigitalBus(graph, i, *plots);
            const AutoDSHandle<LStrHandle> text(plots->GetPointValueString(odd(5), i, (*data.plots)->items[0]));
        }
    }
}

}  // namespace
