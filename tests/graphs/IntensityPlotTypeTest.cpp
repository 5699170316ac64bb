/*
 * Checks on a live panel how an intensity graph colours its cells from the markers of its z scale,
 * and how typing, properties, fitting and new data change both. AddImage builds the graph as a
 * waveform graph, switches its type, adds the z scale and ties it to the third entry of the scale
 * table. Tests then set values, call Show, and compare pixels or the scale's map. Rows of the data
 * run along x and columns along y, so the second number is the upper cell at the left. Where
 * changes are drawn later, the events must be pumped before pixels are read.
 */
#include "graphs/IntensityPlotType.h"

#include <algorithm>

#include "graphs/ColorMarkers.h"
#include "graphs/CursorLegend.h"
#include "graphs/GraphInMemory.h"
#include "graphs/GraphMarks.h"
#include "graphs/GraphOnPanel.h"
#include "graphs/IntensityColors.h"
#include "graphs/ScaleSettings.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/ObjRecipe.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/PropCallHelper.h"
#include "mgcore/Settings.h"
#include "panel/WindowDrawing.h"
#include "panel/WindowPicture.h"

namespace {

class IntensityPlotTypeThreadTest : public GraphOnPanelTest {
protected:
    Scale* AddImage() {  // from blue at 0 to red at 2, and green above
        // The x and y scales of the waveform graph are kept and take the first two table entries,
        // which makes z the third.
        AddGraph(kWaveformGraph, MakeArrayTD(2, GetFloat64TDR()));
        graph->graphType = kIntensityGraph;
        Scale* const z =
            AddScale(graph, {0, 255, 120, 270}, kScaleFlags | Scale::kColorScale | Scale::kHasMarkers, kZScalePart);
        z->map.minimum = 0;
        z->map.maximum = 2;
        EXPECT_EQ(0, ScaleMarkerArrayResize(z->map, 2));
        (*z->map.markers)->markers[0] = {0, 0x0000FF};
        (*z->map.markers)->markers[1] = {2, 0xFF0000};
        z->map.aboveColour = 0x00FF00;
        EXPECT_EQ(3, SyncScaleTables(graph));
        // The entry must name the z part to belong to that scale.
        ItemAt(graph->graphData->scales, 2)->partID = kZScalePart;
        return z;
    }
};

TEST_F(IntensityPlotTypeThreadTest, CellsHaveTheColoursOfTheZScale) {
    Scale* const z = AddImage();
    // As (x, y) cells: (0, 0) is 0, (0, 1) is 3, (1, 0) is 2 and (1, 1) is 0. The 3 lies above the
    // range and is therefore green.
    GraphInMemoryTest::SetRows<double>(Value(), 2, {0, 3, 2, 0});
    ASSERT_EQ(0, SetNumPlots(graph, 2));  // as some were saved
    Show();
    // Goes through the maps of the scales instead of fixed pixels, so it finds a cell after the
    // ranges have changed too.
    const auto at = [&](double h, double v) {
        int32_t p[2];
        ScaleMapValuesToPixels32(x->map, kTCFloat64, &h, 0, 1, p, 4);
        ScaleMapValuesToPixels32(y->map, kTCFloat64, &v, 0, 1, p + 1, 4);
        return ColorAt(p[0], p[1]);
    };
    EXPECT_EQ(0x0000FFu, at(0.3, 0.3));
    EXPECT_EQ(0x00FF00u, at(0.3, 1.7));
    // The shift leaves the red byte, and setting its lowest bit accepts both 0xFC and 0xFD.
    EXPECT_EQ(0xFDu, at(1.7, 0.3) >> 16 | 1);  // the last colour within the range lies a step below its end
    EXPECT_EQ(0x0000FFu, at(1.7, 1.7));

    // What was above the range is within it.
    PropRequest maximum(GetFloat64TDR());
    maximum.value.SetDouble(3.1);
    maximum.Write(z, {0x632F006});
    WindowsFixture::Pump();
    // With an upper end of 3.1 the 3 is 97% of the way to red, about 0xF6, and the 2 is 65%, about
    // 0xA4.
    EXPECT_GT(at(0.3, 1.7) >> 16, 0xF0u);
    EXPECT_LT(at(1.7, 0.3) >> 16, 0xC0u);

    // Where the scales show no cell, nothing of the old image stays.
    graph->objFlags &= ~uint32_t{kGraphFitAll};
    ASSERT_EQ(0, SetScaleRange(x, kExactRange, 100, 200));
    RedrawGraph(graph);
    WindowsFixture::Pump();
    EXPECT_EQ(kBlack, at(130, 0.3));
    EXPECT_EQ(kBlack, at(170, 1.7));
}

TEST_F(IntensityPlotTypeThreadTest, CellsFollowWhatIsTypedOnTheColorScale) {
    Scale* const z = AddImage();
    // The middle marker is blue like the lowest one, so the 1 starts out blue and turns purple
    // when that marker moves down.
    ASSERT_EQ(0, ScaleMarkerArrayResize(z->map, 3));
    (*z->map.markers)->markers[1] = {1, 0x0000FF};
    (*z->map.markers)->markers[2] = {2, 0xFF0000};
    GraphInMemoryTest::SetRows<double>(Value(), 2, {0, 1, 2, 0});
    Show();
    // The 9 is held at the upper end, 2, and the 0 then puts the marker on the lower end. The
    // colours now run from blue at 0 to red at 2, which puts the 1 at half red.
    for (const char* const typed : {"9", "0"}) {  // nothing goes beyond the ends
        ObjRecipe middleMarker = {{kFirstInnerMarker + 1}};
        ASSERT_EQ(2u, z->LocateObject(middleMarker)) << "its text is edited";
        Type(typed);
        Key(XK_KP_Enter);
    }
    const double h = 0.3, v = 1.7;  // in the cell of the 1
    int32_t p[2];
    ScaleMapValuesToPixels32(x->map, kTCFloat64, &h, 0, 1, p, 4);
    ScaleMapValuesToPixels32(y->map, kTCFloat64, &v, 0, 1, p + 1, 4);
    EXPECT_NEAR(0x80, ColorAt(p[0], p[1]) >> 16, 8) << "half of the way to red";
}

TEST_F(IntensityPlotTypeThreadTest, NumbersBetweenTheEndsOfANewRangeCanBeClicked) {
    Scale* const z = AddImage();
    ASSERT_EQ(0, ScaleMarkerArrayResize(z->map, 3));
    (*z->map.markers)->markers[1] = {1, 0x00FF00};
    (*z->map.markers)->markers[2] = {2, 0xFF0000};
    Show();
    PropRequest maximum(GetFloat64TDR());
    maximum.value.SetDouble(7.77);
    maximum.Write(z, {0x632F006});
    // A label that began left of the scale's bounds would be out of reach for clicks on the scale.
    // Returning true goes on to the next marker.
    ForEachMarker(z, 0, [z](const ScaleMarkerRecord& marker) {
        EXPECT_LE(z->bounds.left, marker.label->bounds.left) << marker.value;
        return true;
    });
}

TEST_F(IntensityPlotTypeThreadTest, NewColorsWaitWithTheUpdatesOfItsPanel) {
    constexpr uint32_t kHighColor = 0x6331407;
    SetSetting("keepIntensityBitmaps", 1);
    Scale* const z = AddImage();
    // All values lie above the range, so the cells consist of the high colour alone and a change
    // of it is easy to find in the picture.
    GraphInMemoryTest::SetRows<double>(Value(), 2, {3, 3, 3, 3});
    Show();
    const auto shows = [this](int32_t color) { return std::ranges::count(Picture(), uint32_t(color)) > 0; };
    PropRequest color(GetUInt32TDR());
    // Yellow is written while drawing is allowed and must show at once. Cyan is written while the
    // panel defers its drawing: it must be absent until deferral ends, and present right after.
    for (const int32_t wanted : {0xFFFF00, 0x00FFFF}) {
        const bool waits = wanted == 0x00FFFF;
        if (waits) DeferPanelDrawing(panel->heap, true);
        color.value.SetInt32(wanted);
        color.Write(z, {kHighColor});
        EXPECT_EQ(0, color.error);
        EXPECT_EQ(!waits, shows(wanted));
        if (waits) DeferPanelDrawing(panel->heap, false);
        EXPECT_TRUE(shows(wanted));
    }
    // Settings outlive the test, so the value is put back for those that follow.
    SetSetting("keepIntensityBitmaps", 0);
}

// Behind the colours come the settings that all scales of graphs have.
TEST_F(IntensityPlotTypeThreadTest, ProgramsHaveAllSettingsOfTheZScaleInOneCluster) {
    AddGraph(kWaveformGraph, MakeArrayTD(2, GetFloat64TDR()));
    graph->graphType = kIntensityGraph;
    Scale* const z = AddScale(graph, {0, 255, 120, 270}, kScaleFlags | Scale::kColorScale, kZScalePart);
    ASSERT_EQ(0, ScaleMarkerArrayResize(z->map, 2));
    (*z->map.markers)->markers[1] = {10, 0xFF0000};
    ASSERT_EQ(3, SyncScaleTables(graph));
    ItemAt(graph->graphData->scales, 2)->partID = kZScalePart;
    Show();
    const TDImpPtr number = GetFloat64TDR(), whole = GetInt32TDR(), flag = GetBooleanTDR();
    const auto cluster = [](std::initializer_list<TDImpPtr> elements) {
        auto builder = MakeClusterTD();
        for (const TDImpPtr& element : elements) builder << element;
        return builder.Canonical();
    };
    // The order of the elements is what the property expects. The maximum is the second number in
    // the third element of this cluster, which in turn is the third element of the settings read
    // below.
    const TDImpPtr scale =
        cluster({whole, cluster({whole, whole}), cluster({number, number, number}), flag, whole, flag});
    PropRequest all(cluster({flag, whole, whole, MakeArrayTD(1, cluster({number, whole})),
                             cluster({whole, cluster({number, number}), scale})}));
    constexpr uint32_t kWhole = 0x6344C09;
    all.Read(graph, {kWhole});
    ASSERT_EQ(0, all.error);
    // These refer to places inside all.value, so setting them changes what the next Write sends.
    QXDataPtr settings = all.value.Element(4), fit = settings.Element(0), factor = settings.Element(1).Element(1),
              maximum = settings.Element(2).Element(2).Element(1);
    EXPECT_EQ(1, factor.GetDouble());
    EXPECT_EQ(10, maximum.GetDouble());
    fit.SetInt32(2);
    factor.SetDouble(3);
    all.Write(graph, {kWhole});
    EXPECT_EQ(0, all.error);
    EXPECT_EQ(3, z->map.multiplier);
    // A fit of 2 shows up as the locked flag in the table entry, not in the scale.
    EXPECT_TRUE(ItemAt(graph->graphData->scales, 2)->flags & ScaleAttrEntry::kLocked);

    // A good colour goes along with a fit that is out of range. The colour comes earlier in the
    // cluster, so this would catch a write that stores elements before it has checked the rest.
    all.value.Element(1).SetInt32(0x123456);
    fit.SetInt32(3);
    all.Write(graph, {kWhole});
    EXPECT_EQ(kErrBadValue, all.error);
    EXPECT_EQ(0u, z->map.belowColour) << "a bad value among them changes nothing";
}

TEST_F(IntensityPlotTypeThreadTest, ColorsSpreadOverTheRangeThatFitsTheData) {
    constexpr uint32_t kFit = 0x6331400;
    Scale* const z = AddImage();
    // The range still ends at 2, so the 100 in the upper left cell would be green until the scale
    // fits.
    GraphInMemoryTest::SetRows<double>(Value(), 2, {0, 100, 50, 0});
    Show();
    PropRequest mode(GetInt32TDR());
    // Modes 1 and 2 must each bring the end to 100, and mode 0 must then leave it there.
    for (const int32_t fit : {1, 2, 0}) {
        mode.value.SetInt32(fit);
        mode.Write(z, {kFit});
        EXPECT_EQ(0, mode.error);
        WindowsFixture::Pump();
        EXPECT_EQ(100, z->map.UpperEnd()) << fit;
        EXPECT_EQ(100, (*z->map.markers)->markers[1].value) << fit;
        // Index 254 is the last colour within the range; 255 is kept for values above it.
        EXPECT_EQ(0xFDu, ColorTableOf(graph)[254] >> 16 | 1) << fit;
        EXPECT_NE(0x00FF00u, ColorAt(95, 15)) << fit;
        EXPECT_EQ(0u, PixelsLeftBehind(window)) << fit;
        // Puts the narrow range back, or mode 2 would find the scale fitted already and prove
        // nothing.
        if (fit == 1) SetScaleRange(z, kExactRange, 0, 2);
    }
}

TEST_F(IntensityPlotTypeThreadTest, ColorsSpreadOverTheRangeThatTheUserTypes) {
    Scale* const z = AddImage();
    GraphInMemoryTest::SetRows<double>(Value(), 2, {0, 100, 50, 0});
    Show();
    ObjRecipe upperEnd = {{kUpperMarker}};
    ASSERT_EQ(2u, z->LocateObject(upperEnd)) << "its text is edited";
    Type("100");
    Key(XK_KP_Enter);
    EXPECT_EQ(100, z->map.UpperEnd());
    // The upper colour marker has to move with the end. If it stayed at 2, nearly the whole range
    // would be red.
    EXPECT_EQ(100, (*z->map.markers)->markers[1].value);
    EXPECT_NE(0x00FF00u, ColorAt(95, 15));
    EXPECT_EQ(0u, PixelsLeftBehind(window));
}

// The first and last colours of a table serve values below and above the range. Writing the high
// colour must replace the last one and not rebuild the table from the markers, which would lose
// the first.
TEST_F(IntensityPlotTypeThreadTest, TheEndsOfAColorTableStayWhenOneOfThemChanges) {
    AddGraph(kWaveformGraph, MakeArrayTD(2, GetFloat64TDR()));
    graph->graphType = kIntensityGraph;
    Scale* const z = AddScale(graph, {0, 255, 120, 270}, kScaleFlags | Scale::kColorScale, kZScalePart);
    std::vector<uint32_t> colors(kIntensityColors, 0x808080);
    colors.front() = 0x123456;
    ASSERT_TRUE(SetColorTable(graph, colors.data(), kIntensityColors));
    const int32_t high = 0x654321;
    MgErr err = kErrNone;
    SetColorScaleAttr(z, int32_t(ColorScaleAttr::HighColor), {GetInt32TDR(), const_cast<int32_t*>(&high)}, true, &err);
    EXPECT_EQ(0, err);
    EXPECT_EQ(0x123456u, ColorTableOf(graph)[0]);
    EXPECT_EQ(0x654321u, ColorTableOf(graph)[kIntensityColors - 1]);
}

// Several cells may share a pixel.
TEST_F(IntensityPlotTypeThreadTest, CursorsReadTheCellThatAProgramWants) {
    constexpr uint32_t kCursor = 0x6344C06, kX = 0x632C00A, kY = 0x632C00B;
    AddGraph(kWaveformGraph, MakeArrayTD(2, GetFloat64TDR()));
    graph->graphType = kIntensityGraph;
    AddScale(graph, {0, 255, 120, 270}, kScaleFlags | Scale::kColorScale, kZScalePart);
    ASSERT_EQ(3, SyncScaleTables(graph));
    ItemAt(graph->graphData->scales, 2)->partID = kZScalePart;
    std::vector<double> values(7000);  // a thousand columns of seven cells
    // Each value is its own position, so z tells which cell was read: column x and cell y give 7x
    // + y.
    for (size_t i = 0; i < values.size(); i++) values[i] = double(i);
    GraphInMemoryTest::SetRows<double>(Value(), 7, values);
    Show();
    PropRequest number(GetFloat64TDR());
    for (const NewCursor kind : {NewCursor::OnPlot, NewCursor::Free}) {
        // Removing the cursors first makes index 0 the new one on both turns. The reference to it
        // is taken after adding, when the table has its final size.
        ASSERT_EQ(0, ResizeMarks(graph, kCursorMarks, 0));
        ASSERT_NE(nullptr, AddGraphCursor(graph, kind));
        const CursorData& cursor = *ItemAt(MarksOf(graph, kCursorMarks), 0);
        // A thousand columns share fewer than 280 pixels. Going by way of pixels could land on a
        // neighbour of 123 or 788, so the wanted number must come back exactly.
        for (const auto& [id, wanted] : {std::pair{kX, 123}, {kY, 5}, {kX, 788}}) {
            number.value.SetDouble(wanted);
            number.Write(graph, {kCursor, id});
            EXPECT_EQ(0, number.error);
            EXPECT_EQ(wanted, id == kX ? cursor.x : cursor.y);
        }
        // This is 5521.
        EXPECT_EQ(788 * 7 + 5, cursor.z);
        // The cursor stays where it is while the value under it changes, and displaying the data
        // must refresh its z. The old value is put back below for the next kind of cursor.
        Value().Element(788 * 7 + 5).SetDouble(-1);
        {
            const ObjCoordSystemScope port(graph);
            oDisplayVal(graph, nullptr, Value().data, 0);
        }
        WindowsFixture::Pump();
        EXPECT_EQ(-1, cursor.z);
        Value().Element(788 * 7 + 5).SetDouble(788 * 7 + 5);
    }
}

TEST_F(IntensityPlotTypeThreadTest, ColoursSpreadOverAFittedRange) {
    AddGraph(kWaveformGraph, MakeArrayTD(2, GetFloat64TDR()));
    graph->graphType = kIntensityGraph;
    Scale* const z =
        AddScale(graph, {0, 255, 120, 270}, kScaleFlags | Scale::kColorScale | Scale::kHasMarkers, kZScalePart);
    ASSERT_EQ(0, ScaleMarkerArrayResize(z->map, 2));
    (*z->map.markers)->markers[0] = {0, 0x0000FF};
    (*z->map.markers)->markers[1] = {10, 0xFF0000};
    ASSERT_EQ(3, SyncScaleTables(graph));
    ScaleAttrEntry* const entry = ItemAt(graph->graphData->scales, 2);
    entry->partID = kZScalePart;
    // Fitting is set in the table entry as well as in the flags of the graph.
    entry->flags = ScaleAttrEntry::kFits;
    graph->objFlags |= kGraphFitZ;
    GraphInMemoryTest::SetRows<double>(Value(), 2, {100, 100, 200, 200});
    Show();
    // The markers stood at 0 and 10; they must move to the ends of the data, or both values would
    // lie above the last colour.
    EXPECT_EQ(std::pair(100.0, 200.0),
              std::pair((*z->map.markers)->markers[0].value, (*z->map.markers)->markers[1].value));
    EXPECT_EQ(0x0000FFu, ColorAt(80, 70));
    EXPECT_EQ(0xFDu, ColorAt(220, 70) >> 16 | 1);

    // So do the cells when rows and columns are exchanged.
    GraphInMemoryTest::SetRows<double>(Value(), 4, {100, 100, 200, 200, 100, 100, 200, 200});
    PropRequest transposed(GetBooleanTDR());
    *static_cast<uint8_t*>(transposed.value.data) = 1;
    transposed.Write(graph, {0x6341C04});
    WindowsFixture::Pump();
    EXPECT_EQ(std::pair(4.0, 2.0), std::pair(x->map.maximum, y->map.maximum));
}

}  // namespace
