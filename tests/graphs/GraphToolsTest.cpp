/*
 * Drives the mouse tools of a waveform graph on a panel and reads the results from its axis maps,
 * part bounds and window pixels. The fixture shows the data 0, 5, 5, 10, so x fits to 0..3 and y
 * to 0..10, and tests start from there. Points are given as {vertical, horizontal}, whereas
 * ColorAt takes the horizontal coordinate first. Another group of tests turns on room for long
 * scale labels and checks how scales, plot area and frame move against each other.
 */
#include <array>
#include <cmath>

#include "graphs/GraphOnPanel.h"
#include "graphs/GraphSupport.h"
#include "graphs/GraphZoom.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/PropCallHelper.h"
#include "panel/WindowPicture.h"
#include "tdcore/TDArray.h"

namespace {

using Ranges = std::array<double, 4>;

class GraphToolsThreadTest : public GraphOnPanelTest {
protected:
    void SetUp() override {
        ASSERT_NO_FATAL_FAILURE(GraphOnPanelTest::SetUp());
        AddGraph(kWaveformGraph, MakeArrayTD(1, GetFloat64TDR()));
        const double values[] = {0, 5, 5, 10};
        ASSERT_EQ(0, Value().SetNumericArray(kTCFloat64, values, 4));
        Show();
        ASSERT_EQ((Ranges{0, 3, 0, 10}), Shown());
    }
    // Pixels seldom map to round numbers, so exact comparisons with the expected ranges need this
    // rounding.
    Ranges Shown() const {  // rounded to tenths
        const auto round = [](double value) { return std::round(value * 10) / 10; };
        return {round(x->map.minimum), round(x->map.maximum), round(y->map.minimum), round(y->map.maximum)};
    }
};

TEST_F(GraphToolsThreadTest, ADragZoomsPansOrDoesNothing) {
    struct Case {
        int32_t tool;
        Ranges after;
    };
    // The drag covers 50 pixels across and 25 upward, about 0.8 on x and 2.6 on y. A rectangle
    // therefore gives 1.5..2.3 and 4.9..7.5, and a tool for one axis leaves the other at its full
    // range.
    for (const Case& one :
         {Case{kOperateTool, {0, 3, 0, 10}}, Case{kZoomToRectTool, {1.5, 2.3, 4.9, 7.5}},
          Case{kZoomXTool, {1.5, 2.3, 0, 10}}, Case{kZoomYTool, {0, 3, 4.9, 7.5}}, Case{kPanTool, {0, 3, 0, 10}}}) {
        // The turns share one graph, so the zoom of the turn before has to be undone first.
        SetGraphTool(graph, kFitTool);
        ASSERT_EQ((Ranges{0, 3, 0, 10}), Shown());
        graph->graphCursor = int16_t(one.tool);
        Drag({{60, 150}, {50, 170}, {35, 200}});
        // Panning keeps the spans of 3 and 10. The content follows the pointer right and up, so
        // the ranges shift down by 0.8 and 2.6.
        if (one.tool == kPanTool) {
            EXPECT_EQ((Ranges{-0.8, 2.2, -2.6, 7.4}), Shown());
            continue;
        }
        EXPECT_EQ(one.after, Shown()) << one.tool;
    }
}

// There the window draws the plots, after what lies behind them. The scales fit new data.
TEST_F(GraphToolsThreadTest, AZoomStaysOnATransparentPlotArea) {
    static_cast<Cosmetic*>(FindPart(graph, kContentPart))->bgColor = kNoPlotColor;
    graph->graphCursor = kZoomToRectTool;
    Drag({{60, 150}, {50, 170}, {35, 200}});
    EXPECT_EQ((Ranges{1.5, 2.3, 4.9, 7.5}), Shown());
    // Scale 0 is x: it returns to 0..3 at once, while y keeps its zoom until data are displayed
    // again below.
    SetScaleFit(graph, 0, ScaleFit::On);
    WindowsFixture::Pump();
    EXPECT_EQ((Ranges{0, 3, 4.9, 7.5}), Shown());
    graph->DisplayVal(nullptr, Value().data, 0);
    WindowsFixture::Pump();
    EXPECT_EQ((Ranges{0, 3, 0, 10}), Shown());
}

TEST_F(GraphToolsThreadTest, LongerLabelsHaveRoomAfterAZoom) {
    graph->objFlags |= kGraphFitScaleLabels;
    const Part* const frame = FindPart(graph, kFramePart);
    graph->graphCursor = kZoomYTool;
    // The pointer stays on row 60, so the chosen y range is tiny and its labels need more digits.
    Drag({{60, 150}, {61, 150}, {62, 150}});
    EXPECT_EQ(0, frame->bounds.left) << "the panel ends there";
    EXPECT_LT(0, y->bounds.left);
    EXPECT_LE(y->bounds.right, FindPart(graph, kContentPart)->bounds.left);
    EXPECT_LT(kPlotArea.left, FindPart(graph, kContentPart)->bounds.left) << "the labels have more digits";

    // The part changes in place, so its old edge must be copied before the next drag.
    const int16_t right = frame->bounds.right;
    graph->graphCursor = kZoomXTool;
    Drag({{60, 150}, {60, 151}, {60, 152}});
    ASSERT_GT(x->bounds.right, right) << "half of the last label lies beside the plot area";
    EXPECT_GT(frame->bounds.right, x->bounds.right);
}

TEST_F(GraphToolsThreadTest, LongerLabelsHaveRoomWithAnotherMultiplier) {
    graph->objFlags |= kGraphFitScaleLabels;
    PropRequest multiplier(GetFloat64TDR());
    multiplier.value.SetDouble(1e6);
    multiplier.Write(graph, {0x6341C0C, 0x6330803});
    EXPECT_LE(0, y->bounds.left);
    EXPECT_LT(kPlotArea.left, FindPart(graph, kContentPart)->bounds.left);
    EXPECT_EQ(0u, PixelsLeftBehind(window));
}

TEST_F(GraphToolsThreadTest, LabelsThatOtherFontsCutOffGetRoom) {
    graph->objFlags |= kGraphFitScaleLabels;
    const Part *const frame = FindPart(graph, kFramePart), *const area = FindPart(graph, kContentPart);
    const Rect frameBefore = frame->bounds, areaBefore = area->bounds;
    ObjMessage message{};
    oMessage(panel, kFontsMessage, message);
    EXPECT_TRUE(DEqualRect(&frameBefore, &frame->bounds) && DEqualRect(&areaBefore, &area->bounds)) << "they fit";

    TextRecord* const text = static_cast<Label*>(FindPart(y, kScaleLabelPart))->textRec;
    const int32_t large = TModifyFont(TGetFont(text), nullptr, 50, 0, 0, kChangeSize);
    TSetFont(text, large, kChangeSize, false);
    TDisposeFont(large);
    oMessage(panel, kFontsMessage, message);
    EXPECT_LE(frame->bounds.left, y->bounds.left);
    EXPECT_LT(areaBefore.left, area->bounds.left) << "the panel ends beside them";
}

TEST_F(GraphToolsThreadTest, LongerLabelsDoNotRunIntoTheNextScale) {
    graph->objFlags |= kGraphFitScaleLabels;
    Scale* const outer = AddScale(graph, {0, -45, 120, 0}, kScaleFlags, kYScalePart);
    outer->partOrder = 1;
    ASSERT_EQ(3, SyncScaleTables(graph));
    // Two scales now share kYScalePart. The table entry takes the same order as the new scale,
    // which tells the two apart.
    ItemAt(graph->graphData->scales, 2)->partID = kYScalePart;
    ItemAt(graph->graphData->scales, 2)->partOrder = 1;
    // The outer scale begins at -45; moving the graph by 60 brings it inside the panel.
    graph->OffsetBy({0, 60});
    ASSERT_EQ(0, PlaceGraphScales(graph));
    const int32_t right = outer->bounds.right;
    // Labels from 5 to 5.00001 need five decimals to differ, which widens y into the place where
    // the outer scale was.
    ASSERT_EQ(0, SetScaleRange(y, kExactRange | kAutoscale, 5, 5.00001));
    EXPECT_GT(right, y->bounds.left) << "it needs more room";
    EXPECT_LE(outer->bounds.right, y->bounds.left);
    EXPECT_LE(FindPart(graph, kFramePart)->bounds.left, outer->bounds.left);
}

// A format that nobody can read in a graph of this size, and that its user takes back.
TEST_F(GraphToolsThreadTest, TextsTakeNoMoreThanHalfOfThePlots) {
    graph->objFlags |= kGraphFitScaleLabels;
    const Rect before = FindPart(graph, kContentPart)->bounds;
    PropRequest format(GetStringTDR());
    // Even a 5 becomes 42 characters long. The write succeeds and the plot area stays, so the
    // scale reaches beyond the left end instead.
    ASSERT_EQ(0, format.value.SetString("%.40f"));
    format.Write(graph, {0x6341C0C, 0x632F016});
    EXPECT_EQ(0, format.error);
    EXPECT_GT(0, y->bounds.left);
    EXPECT_TRUE(DEqualRect(&before, &FindPart(graph, kContentPart)->bounds));
}

// Each has given its long texts room in the graph.
TEST_F(GraphToolsThreadTest, AFormatTakesNoRoomFromOtherScales) {
    graph->objFlags |= kGraphFitScaleLabels;
    Scale* const atRight = AddScale(graph, {0, int16_t(kPlotArea.right + 2), 120, int16_t(kPlotArea.right + 40)},
                                    kScaleFlags, kYScalePart);
    atRight->partOrder = 1;
    const Part* const area = FindPart(graph, kContentPart);
    ASSERT_EQ(0, SetScaleRange(y, kExactRange | kAutoscale, 5, 5.00001));
    ASSERT_LT(kPlotArea.left, area->bounds.left);
    // A short format here must not take back the room that the long labels of y still need.
    SetScaleFormatString(atRight, "%.1f");
    EXPECT_LE(0, y->bounds.left);
    SetScaleFormatString(y, "%.1f");
    EXPECT_EQ(kPlotArea.left, area->bounds.left);
}

// The rectangle shows while it is drawn out, and new data don't wipe it away.
TEST_F(GraphToolsThreadTest, ARectangleShows) {
    graph->graphCursor = kZoomToRectTool;
    const std::vector<uint32_t> before = Picture();
    Hold(weMouseDown, {20, 60});
    Hold(weMouseMove, {90, 240});
    const std::vector<uint32_t> shown = Picture();
    EXPECT_NE(before, shown);
    {
        const ObjCoordSystemScope port(graph);
        oDisplayVal(graph, nullptr, Value().data, 0);
    }
    WindowsFixture::Pump();
    EXPECT_EQ(shown, Picture());
    // Back at its start the rectangle has no extent, so the release zooms nothing and the first
    // picture returns.
    Hold(weMouseMove, {20, 60});
    Hold(weMouseUp, {20, 60});
    EXPECT_EQ(before, Picture());
}

// The plot areas of mixed-signal graphs reach beyond what shows of them.
TEST_F(GraphToolsThreadTest, ItShowsInTheViewportAlone) {
    AddPart<Cosmetic>(graph, kCosmeticClass, kViewportPart, {10, 50, 60, 250});
    graph->graphType = kMixedSignalGraph;
    graph->graphCursor = kZoomXTool;
    // The viewport ends at row 60, so row 40 lies inside and row 90 below. A zoom along x marks
    // the height of the plot area and would change both rows if it weren't clipped.
    const uint32_t within = ColorAt(150, 40), below = ColorAt(150, 90);
    Hold(weMouseDown, {30, 100});
    Hold(weMouseMove, {30, 151});  // its right edge is the pixel before
    EXPECT_NE(within, ColorAt(150, 40));
    EXPECT_EQ(below, ColorAt(150, 90));
    Hold(weMouseMove, {30, 100});
    Hold(weMouseUp, {30, 100});
}

// A path isn't cleared before objects are asked: what lies behind its end names nothing that lives.
TEST_F(GraphToolsThreadTest, AnswersWithoutAPartThatWasHit) {
    // The path gets the address of the third word, so reads there give zeros and the word before
    // is all ones. Finishing the loops without a crash is the check.
    static const uintptr_t kGone[] = {0, ~uintptr_t{}, 0, 0};
    for (int16_t v = 0; v < 150; v += 5)
        for (int16_t h = 0; h < 270; h += 5)
            for (const int32_t kind : {int32_t{kPressTool}, int32_t{kPopUpTool}, int32_t{kOtherTool}}) {
                DoitPath path;
                path.First().Peek()->object = reinterpret_cast<BasicObject*>(const_cast<uintptr_t*>(kGone + 2));
                ActionRecord record;
                graph->Mouse({kind, {v, h}, 0}, path.First(), record);
            }
}

}  // namespace
