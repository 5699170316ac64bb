/*
 * Drives graphs on a panel through clicks, keys, property requests and new data, and checks that
 * the scales, their markers, the grid and the plots stay in step. A typical test adds a graph,
 * gives it data, calls Show, changes something and then looks at a scale's map or at the pixels.
 * Several tests pump the window's events after a property write before they look at the result.
 * Some clear kGraphFitX and kGraphFitY, so that fitting to the data leaves their range alone.
 */
#include <array>
#include <cmath>

#include "execsupp/TextResults.h"
#include "graphs/ColorMarkers.h"
#include "graphs/CursorLegend.h"
#include "graphs/GraphInMemory.h"
#include "graphs/GraphOnPanel.h"
#include "graphs/GraphScales.h"
#include "graphs/GraphSupport.h"
#include "graphs/GraphUnits.h"
#include "graphs/GraphZoom.h"
#include "graphs/ScaleSettings.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/PropCallHelper.h"
#include "panel/PanelEvents.h"
#include "panel/TextOnPanel.h"
#include "panel/WindowPicture.h"
#include "qxrt/ObjectReferences.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDMeasureData.h"
#include "tdutils/Units.h"

namespace {

class ScaleOfGraphThreadTest : public GraphOnPanelTest {};

// Menus and exported data have the names from there.
TEST_F(ScaleOfGraphThreadTest, ItsLegendShowsTheNameThatAProgramGivesAScale) {
    constexpr uint32_t kName = 0x6330806, kText = 0x632D800;
    AddGraph(kWaveformGraph, MakeArrayTD(1, GetFloat64TDR()));
    AddText(y, kTextRingPart, {10, 5, 30, 25});
    Show();
    ASSERT_EQ(2, SyncScaleTables(graph));
    const auto shown = [&] { return std::string(TextOf(ItemAt(graph->graphData->scaleLegend, 1)->name)); };
    PropRequest name(GetStringTDR());
    // Two texts in turn, as a legend that took the name just once would pass with the first.
    for (const std::string text : {"Volts", "Ampere"}) {
        ASSERT_EQ(0, name.value.SetString(text));
        name.Write(y, {kName, kText});
        EXPECT_EQ(0, name.error);
        EXPECT_EQ(text, shown());
    }
}

// After a peak the data are as large as before.
TEST_F(ScaleOfGraphThreadTest, ALooseRangeFollowsDataThatGetMuchSmaller) {
    AddGraph(kWaveformGraph, MakeArrayTD(1, GetFloat64TDR()));
    y->objFlags |= Scale::kLooseFit;
    const auto show = [&](const std::vector<double>& values) {
        ASSERT_EQ(0, Value().SetNumericArray(kTCFloat64, values.data(), int32_t(values.size())));
        graph->lastAutoScale = 0;  // long ago
        const ObjCoordSystemScope port(graph);
        oDisplayVal(graph, nullptr, Value().data, 0);
    };
    Show();
    show({0, 890000});
    // Loose ends are rounded outwards to a whole step, 890000 up to 1e6. The next data need a new
    // step as well: with one meant for the wide range, 0.9 would be rounded far beyond 1.
    EXPECT_EQ(std::pair(0.0, 1e6), std::pair(y->map.minimum, y->map.maximum));
    show({-0.9, 0.9});
    EXPECT_EQ(std::pair(-1.0, 1.0), std::pair(y->map.minimum, y->map.maximum));
    graph->lastAutoScale = 0;
    show({-0.8, 0.9});
    EXPECT_EQ(std::pair(-1.0, 1.0), std::pair(y->map.minimum, y->map.maximum));
}

// Whether a scale ends with a whole step is seen at once, not with the next data.
TEST_F(ScaleOfGraphThreadTest, ALooseFitShowsWhenItIsChosen) {
    AddGraph(kWaveformGraph, MakeArrayTD(1, GetFloat64TDR()));
    const double values[] = {0, 5, 9.3};
    ASSERT_EQ(0, Value().SetNumericArray(kTCFloat64, values, 3));
    Show();
    EXPECT_EQ(9.3, y->map.maximum);
    // No new data and no pumping come between the toggle and the check, so the toggle itself has
    // to fit again: 9.3 goes up to 10 and back.
    ToggleScaleLooseFit(y);
    EXPECT_EQ(10, y->map.maximum);
    ToggleScaleLooseFit(y);
    EXPECT_EQ(9.3, y->map.maximum);
}

TEST_F(ScaleOfGraphThreadTest, GridLinesFollowTheMarkersThatAProgramWrites) {
    constexpr uint32_t kMarkers = 0x6330805;
    AddGraph(kWaveformGraph, MakeArrayTD(1, GetFloat64TDR()));
    const double values[] = {0, 5, 10}, markers[] = {0, 3.7, 10};
    ASSERT_EQ(0, Value().SetNumericArray(kTCFloat64, values, 3));
    Show();
    PropRequest list(MakeArrayTD(1, GetFloat64TDR()));
    ASSERT_EQ(0, list.value.SetNumericArray(kTCFloat64, markers, 3));
    list.Write(y, {kMarkers});
    WindowsFixture::Pump();
    int32_t lines = 0;
    // Walks down ten rows at column 200, where the line of the marker 3.7 is expected. Exactly one
    // row may have the grid's colour, so a second line fails as much as none.
    for (int32_t v = 68; v < 78; v++) lines += ColorAt(200, v) == kGrid;
    EXPECT_EQ(1, lines);
}

TEST_F(ScaleOfGraphThreadTest, WithoutTimesWaveformsStayInSight) {
    AddGraph(kWaveformGraph, MakeFloat64WaveformTD());
    // Element 0 is the start, element 1 the distance of the samples and element 2 the samples
    // themselves. Three samples from 100 on in steps of 1 end at 102; without the start they run
    // from 0 to 2.
    Value().Element(0).SetDouble(100);
    Value().Element(1).SetDouble(1);
    const double values[] = {0, 5, 9};
    ASSERT_EQ(0, Value().Element(2).SetNumericArray(kTCFloat64, values, 3));
    Show();
    EXPECT_EQ(std::pair(100.0, 102.0), std::pair(x->map.minimum, x->map.maximum));
    SetGraphIgnoresX0(graph, true);
    EXPECT_EQ(std::pair(0.0, 2.0), std::pair(x->map.minimum, x->map.maximum));
    SetGraphIgnoresX0(graph, false);
    EXPECT_EQ(std::pair(100.0, 102.0), std::pair(x->map.minimum, x->map.maximum));
}

TEST_F(ScaleOfGraphThreadTest, ItFitsRowsAndColumnsThatAreExchanged) {
    AddGraph(kWaveformGraph, MakeArrayTD(2, GetFloat64TDR()));
    ASSERT_EQ(0, Value().SetArraySize2D(2, 5));
    Show();
    PropRequest transposed(GetBooleanTDR());
    // Two rows of five samples reach x = 4; exchanged they are five rows of two and reach 1.
    // Writing 0 last shows that the way back is fitted as well.
    for (const uint8_t on : {1, 0}) {
        *static_cast<uint8_t*>(transposed.value.data) = on;
        transposed.Write(graph, {0x6341C04});
        WindowsFixture::Pump();
        EXPECT_EQ(on ? 1 : 4, x->map.maximum);
    }
}

// Not only with the next data.
TEST_F(ScaleOfGraphThreadTest, ItFitsAgainWhenItsPlotsShowSomethingElse) {
    constexpr uint32_t kMapping = 0x632F00B, kPlotShows = 0x632B40B;
    AddGraph(kWaveformGraph, MakeArrayTD(2, GetFloat64TDR()));
    graph->autoScaleDelay = 1000;  // only for new data
    // Two plots of three samples: 100, 200, 40 and -4, 6, 1. Together they need -4 to 200; hiding
    // the first leaves -4 to 6, and a logarithmic scale begins at 1, the smallest value above
    // zero.
    GraphInMemoryTest::SetRows<double>(Value(), 3, {100, 200, 40, -4, 6, 1});
    Show();
    const struct {
        const char* what;
        BasicObject* object;
        uint32_t property;
        double value, minimum, maximum;
    } cases[] = {{"logarithmic", y, kMapping, 1, 1, 200},
                 {"linear", y, kMapping, 0, -4, 200},
                 {"hidden", graph, kPlotShows, 0, -4, 6},
                 {"shown", graph, kPlotShows, 1, -4, 200}};
    // The cases build on each other: the second undoes the first and the fourth the third, so
    // their order matters.
    for (const auto& c : cases) {
        PropRequest request(c.property == kPlotShows ? GetBooleanTDR() : GetFloat64TDR());
        if (c.property == kPlotShows)
            *static_cast<uint8_t*>(request.value.data) = c.value != 0;
        else
            request.value.SetDouble(c.value);
        request.Write(c.object, {c.property});
        WindowsFixture::Pump();
        EXPECT_EQ(std::pair(c.minimum, c.maximum), std::pair(y->map.minimum, y->map.maximum)) << c.what;
    }
}

TEST_F(ScaleOfGraphThreadTest, ItFitsTheLinesOfDigitalDataOrTheirBus) {
    constexpr uint32_t kApart = 0x633080B;
    AddGraph(kDigitalGraph, MakeDigitalTableTD());
    ScaleAttrEntry* const entry = ItemAt(graph->graphData->scales, 1);
    entry->scaleFlavor = ScaleAttrEntry::kDigital;
    entry->flags |= ScaleAttrEntry::kLockedDigital;
    // Two samples of five lines each. Apart, the lines need a range up to 5.5; as one bus they
    // share a single row that ends at 1.5.
    GraphInMemoryTest::SetRows<uint8_t>(Value().Element(1), 5, {1, 0, 4, 3, 2, 0, 0, 0, 0, 1});
    Show();
    PropRequest apart(GetBooleanTDR());
    for (const uint8_t on : {1, 0}) {
        *static_cast<uint8_t*>(apart.value.data) = on;
        apart.Write(y, {kApart});
        WindowsFixture::Pump();
        EXPECT_EQ(on ? 5.5 : 1.5, y->map.maximum);
    }
}
TEST_F(ScaleOfGraphThreadTest, DigitalRowsHaveTheirOwnHeightWhenItNoLongerFitsThem) {
    constexpr uint32_t kFit = 0x6330800;
    AddGraph(kDigitalGraph, MakeDigitalTableTD());
    ItemAt(graph->graphData->scales, 1)->scaleFlavor = ScaleAttrEntry::kDigital;
    GraphInMemoryTest::SetRows<uint8_t>(Value().Element(1), 2, {1, 0, 4, 3});
    Show();
    PropRequest mode(GetInt32TDR());
    // With 2 the scale fits the bus, a row one unit high around 1, from 0.5 to 1.5. With 0 the
    // upper end stays, but the lower end goes below 0, so the range no longer matches the row.
    for (const int32_t fits : {2, 0}) {
        mode.value.SetInt32(fits);
        mode.Write(y, {kFit});
        WindowsFixture::Pump();
        EXPECT_EQ(1.5, y->map.maximum);
        if (fits)
            EXPECT_EQ(0.5, y->map.minimum);
        else
            EXPECT_GT(0, y->map.minimum);
        EXPECT_EQ(0u, PixelsLeftBehind(window)) << fits;
    }
}
// Also when its range doesn't fit them.
TEST_F(ScaleOfGraphThreadTest, NamesOfDigitalPlotsComeAndGoWithTheData) {
    AddGraph(kDigitalGraph, MakeArrayTD(1, MakeDigitalTableTD()));
    ScaleAttrEntry* const entry = ItemAt(graph->graphData->scales, 1);
    entry->scaleFlavor = ScaleAttrEntry::kDigital;
    // An assignment, not an added flag: whatever else was set is gone, and the data can't replace
    // the range of 0.5 to 2.5 that is set below.
    entry->flags = ScaleAttrEntry::kLinesApart;
    graph->objFlags &= ~uint32_t{kGraphFitY};
    EXPECT_EQ(0, SetScaleRange(y, kExactRange, 0.5, 2.5));
    Show();
    for (const bool hasData : {true, false, true}) {
        ASSERT_EQ(0, Value().SetArraySize(hasData));
        if (hasData) GraphInMemoryTest::SetRows<uint8_t>(Value().Element(0).Element(1), 2, {1, 0, 0, 1});
        {
            const ObjCoordSystemScope port(graph);
            oDisplayVal(graph, nullptr, Value().data, 0);
        }
        EXPECT_EQ(0u, PixelsLeftBehind(window)) << hasData;
        EXPECT_EQ(hasData, Labels(y).find("Line 1") != std::string::npos);
        EXPECT_EQ(hasData, RectWidth(&y->bounds) > 20) << "it has room for them";
    }
}

TEST_F(ScaleOfGraphThreadTest, ProgramsChangeNothingWithABadValueAmongItsSettings) {
    constexpr uint32_t kWhole = 0x6341C0E;
    AddGraph(kWaveformGraph, MakeArrayTD(1, GetFloat64TDR()));
    Show();
    const TDImpPtr number = GetFloat64TDR(), whole = GetInt32TDR(), flag = GetBooleanTDR();
    const TDImpPtr two = (MakeClusterTD() << whole << whole).Canonical(),
                   range = (MakeClusterTD() << number << number << number).Canonical(),
                   unit = (MakeClusterTD() << number << number).Canonical(),
                   scale = (MakeClusterTD() << whole << two << range << flag << whole << flag).Canonical();
    // The cluster holds the fit mode, a pair whose second element is the multiplier, and the scale
    // itself, whose element 2 is the range and element 4 the mapping. It is read first, so that
    // the elements not set below hold valid values.
    PropRequest all((MakeClusterTD() << whole << unit << scale).Canonical());
    all.Read(graph, {kWhole});
    ASSERT_EQ(0, all.error);
    QXDataPtr fit = all.value.Element(0), factor = all.value.Element(1).Element(1),
              mapping = all.value.Element(2).Element(4);
    fit.SetInt32(2);
    factor.SetDouble(3);
    // 2 is refused as a mapping. It comes after the fit mode and the multiplier in the cluster, so
    // the settings have to be checked together before the first is applied; otherwise the
    // multiplier would be 3 already when the error is found.
    mapping.SetInt32(2);
    all.Write(graph, {kWhole});
    EXPECT_EQ(kErrBadValue, all.error);
    EXPECT_EQ(1, y->map.multiplier);
    EXPECT_FALSE(ItemAt(graph->graphData->scales, 1)->flags & ScaleAttrEntry::kLocked);
    mapping.SetInt32(0);
    all.Write(graph, {kWhole});
    EXPECT_EQ(0, all.error);
    EXPECT_EQ(3, y->map.multiplier);

    all.value.Element(2).Element(2).Element(1).SetDouble(1e6);  // the upper end
    all.Write(graph, {kWhole});
    // The program gives the end as it is shown, with the multiplier of 3 applied, so the map's own
    // end is a different number and is compared by way of Shown.
    EXPECT_EQ(1e6, y->map.Shown(y->map.UpperEnd()));
    EXPECT_EQ(0u, PixelsLeftBehind(window)) << "the plots and grid lines follow";
}

// What the user or the program says of a scale, the plots follow.
TEST_F(ScaleOfGraphThreadTest, PlotsFollowTheirScale) {
    AddGraph(kWaveformGraph, MakeArrayTD(1, GetFloat64TDR()));
    // Flat over the first three samples, so that the plot has the value 5 at column 70, where
    // isDrawnAt looks.
    const std::vector<double> values = {5, 5, 5, 10};
    ASSERT_EQ(0, Value().SetNumericArray(kTCFloat64, values.data(), 4));
    Show();
    ItemAt(graph->graphData->scales, 1)->flags = 0;  // the y scale keeps its range
    graph->objFlags &= ~uint32_t{kGraphFitY};
    graph->objFlags |= kObjIndicator;  // its scales are the user's nevertheless
    // Uses the map as it is at the time of the call, so after a change of range isDrawnAt looks
    // where 5 belongs now and not where it was drawn before.
    const auto pixelAt = [&](double v) {
        int32_t pixel;
        ScaleMapValuesToPixels32(y->map, kTCFloat64, &v, 0, 1, &pixel, 0);
        return pixel;
    };
    const auto isDrawnAt = [&](double v) { return ColorAt(70, pixelAt(v)) == kWhite; };
    EXPECT_TRUE(isDrawnAt(5));

    Rect label = {};
    ForEachMarker(y, 0, [&](const ScaleMarkerRecord& marker) {
        label = marker.label->bounds;
        return false;  // the first one is the upper end
    });
    // The click makes the marker active and opens its text in the scale's first part, on which the
    // selection below relies.
    ClickAt((label.left + label.right) / 2, (label.top + label.bottom) / 2);
    ASSERT_EQ(kUpperMarker, y->activeMarker);
    // Its program hears of it.
    vi->SetExecState(kVIRuns);
    uint32_t queue;
    ASSERT_EQ(0, AllocEventQueue(0, &queue));
    const EventRegistration change{queue, InterfaceEvent(EventsOfControl(graph), kScaleRangeChangeEvent), true};
    ASSERT_EQ(0, ChangeEventRegistrations({&change, 1}));
    // Selects up to position 100, beyond the end of the text, so that what is typed replaces it
    // entirely.
    TSetSelection(static_cast<Label*>(y->partsList->At(0))->textRec, 0, 100);
    Type("20");
    Key(XK_KP_Enter);
    EXPECT_EQ(20, y->map.UpperEnd());
    const auto* const event = static_cast<const GraphScaleRngChgD*>(FindEventQueue(queue)->Look(false).data);
    ASSERT_NE(nullptr, event);
    EXPECT_EQ(20, event->range.maximum);
    uint32_t uid = 0;
    EXPECT_EQ(0, ObjRefToUid(&event->scaleRef, &uid));
    EXPECT_EQ(y->uid, uid);
    DestroyEventQueue(queue);
    vi->SetExecState(kVIIsIdle);
    EXPECT_TRUE(isDrawnAt(5));

    constexpr uint32_t kMaximum = 0x632F006, kFit = 0x6330800;
    PropRequest number(GetFloat64TDR());
    number.value.SetDouble(40);
    number.Write(y, {kMaximum});
    EXPECT_EQ(0, number.error);
    WindowsFixture::Pump();
    EXPECT_EQ(40, y->map.UpperEnd());
    EXPECT_TRUE(isDrawnAt(5));

    // The mode is an integer elsewhere and a floating-point number here; 2 lets the scale fit its
    // data again, whose largest value is 10.
    number.value.SetDouble(2);
    number.Write(y, {kFit});
    EXPECT_EQ(0, number.error);
    WindowsFixture::Pump();
    EXPECT_EQ(10, y->map.UpperEnd());
    for (const auto flavor : {ScaleAttrEntry::kAnalog, ScaleAttrEntry::kDigital}) {
        ItemAt(graph->graphData->scales, 1)->scaleFlavor = flavor;
        for (const double mode : {2, 0}) {
            number.value.SetDouble(mode);
            number.Write(y, {kFit});
            number.Read(y, {kFit});
            EXPECT_EQ(mode, number.value.GetDouble()) << flavor;
        }
    }
}

// Also of graphs that can't be drawn at once.
TEST_F(ScaleOfGraphThreadTest, ItFitsItsDataOnceWhenAsked) {
    constexpr uint32_t kFit = 0x6330800;
    AddGraph(kWaveformGraph, MakeArrayTD(1, GetFloat64TDR()));
    Show();
    ScaleAttrEntry* const entry = ItemAt(graph->graphData->scales, 1);
    auto* const area = static_cast<Cosmetic*>(FindPart(graph, kContentPart));
    PropRequest mode(GetInt32TDR());
    // Returns what the property reads after the write. Mode 1 fits once and then reads as 0, while
    // 0 and 2 are kept.
    const auto write = [&](int32_t value) {
        mode.value.SetInt32(value);
        mode.Write(y, {kFit});
        WindowsFixture::Pump();
        mode.Read(y, {kFit});
        return mode.value.GetInt32();
    };
    // Fitting is switched off first; otherwise the new data alone could move the range, and the
    // request to fit once would prove nothing.
    EXPECT_EQ(0, write(0));
    double most = 10;
    for (const bool isHidden : {false, true}) {
        for (const uint32_t color : {kBlack, kNoPlotColor}) {
            graph->objFlags = isHidden ? graph->objFlags | kObjHidden : graph->objFlags & ~uint32_t{kObjHidden};
            area->bgColor = color;
            // The upper value grows by 10 each time, 20, 30, 40 and 50, so a range left from the
            // round before can't pass for a new fit.
            const std::array<double, 2> values = {0, most += 10};
            ASSERT_EQ(0, Value().SetNumericArray(kTCFloat64, values.data(), 2));
            EXPECT_EQ(0, write(1));
            EXPECT_EQ(most, y->map.UpperEnd()) << isHidden << color;
            EXPECT_EQ(0, ItemAt(graph->graphData->scaleLegend, 1)->fitMirror) << "its button isn't pressed";
        }
    }
    entry->scaleFlavor = ScaleAttrEntry::kDigital;
    EXPECT_EQ(2, write(2));
    EXPECT_EQ(0, write(0));
}

TEST_F(ScaleOfGraphThreadTest, AUsersRangeOutlastsThatItsGraphIsHidden) {
    constexpr uint32_t kVisible = 0x6332000;
    AddGraph(kWaveformGraph, MakeArrayTD(1, GetFloat64TDR()));
    const auto setMost = [&](double most) {
        const std::array<double, 2> values = {0, most};
        ASSERT_EQ(0, Value().SetNumericArray(kTCFloat64, values.data(), 2));
    };
    setMost(10);
    Show();
    ASSERT_EQ(0, SetScaleRange(y, kExactRange, 2, 3));
    PropRequest shows(GetBooleanTDR());
    auto* const area = static_cast<Cosmetic*>(FindPart(graph, kContentPart));
    for (const uint32_t color : {kBlack, kNoPlotColor, kBlack}) {
        // Taken before the colour is set, because it compares with the colour of the round before.
        // In the last round, from kNoPlotColor back to black, data up to 20 arrive while the graph
        // is hidden; these, and not the mere showing, end the user's range of 2 to 3.
        const bool hasNews = color == kBlack && area->bgColor != kBlack;
        area->bgColor = color;
        for (const uint8_t visible : {0, 1}) {
            *static_cast<uint8_t*>(shows.value.data) = visible;
            shows.Write(graph, {kVisible});
            WindowsFixture::Pump();
            if (visible || !hasNews) continue;
            setMost(20);
            graph->DisplayVal(nullptr, Value().data, 0);
        }
        EXPECT_EQ(hasNews ? 20 : 3, y->map.UpperEnd()) << std::hex << color;
    }
}

TEST_F(ScaleOfGraphThreadTest, ItFitsAgainWhenItIsToldToOnceMore) {
    constexpr uint32_t kMaximum = 0x632F006, kFit = 0x6330800;
    AddGraph(kWaveformGraph, MakeArrayTD(1, GetFloat64TDR()));
    const std::array<double, 2> values = {0, 10};
    ASSERT_EQ(0, Value().SetNumericArray(kTCFloat64, values.data(), 2));
    Show();
    PropRequest number(GetFloat64TDR());
    // Mode 2 is written twice, with a maximum of 40 in between. The second write gives the same
    // mode as the first, yet has to bring the range back to 10, so it can't be passed over as no
    // change.
    for (const auto& [property, value, upper] : {std::tuple{kFit, 2, 10}, {kMaximum, 40, 40}, {kFit, 2, 10}}) {
        number.value.SetDouble(value);
        number.Write(y, {property});
        WindowsFixture::Pump();
        EXPECT_EQ(upper, y->map.UpperEnd());
    }
}

// The lines of the grid stand at its markers, which depend on the texts, too.
TEST_F(ScaleOfGraphThreadTest, ItsGraphShowsWhatProgramsChangeInIt) {
    constexpr uint32_t kStyle = 0x632F000, kPrecision = 0x632F003, kOffset = 0x6330802, kMultiplier = 0x6330803,
                       kTop = 0x632A802;
    AddGraph(kWaveformGraph, MakeArrayTD(1, GetFloat64TDR()));
    const std::array<double, 3> values = {1, 8, 3};
    ASSERT_EQ(0, Value().SetNumericArray(kTCFloat64, values.data(), 3));
    Show();
    UseScaleFormat(x, "%.1f", false);
    const int32_t start = x->map.pixelStart;
    const struct {
        Scale* scale;
        uint32_t property;
        double value;
    } cases[] = {{x, kStyle, 8},    {x, kStyle, 0},       {x, kPrecision, 6}, {x, kPrecision, 0},
                 {y, kOffset, 1e5}, {y, kMultiplier, -1}, {y, kOffset, 0},    {y, kTop, 8}};
    // State carries over from case to case: the multiplier -1 is written while the offset 1e5 is
    // in force, and it stays when the offset goes back to 0.
    for (const auto& [scale, property, value] : cases) {
        PropRequest number(GetFloat64TDR());
        number.value.SetDouble(value);
        number.Write(scale, {property});
        EXPECT_EQ(0, number.error);
        EXPECT_EQ(0u, PixelsLeftBehind(window)) << std::hex << property << " " << value;
        EXPECT_EQ(start, x->map.pixelStart) << std::hex << property;
    }
    graph->objFlags |= kObjGreyed;
    // The count is dropped here: the flag was set by hand, and what that leaves on the screen is
    // not to be counted against the writes that follow.
    PixelsLeftBehind(window);
    PropRequest number(GetFloat64TDR());
    number.value.SetDouble(7);
    number.Write(y, {kOffset});
    EXPECT_EQ(0u, PixelsLeftBehind(window)) << "it stays pale";
    PropRequest once(GetInt32TDR());
    once.value.SetInt32(1);
    once.Write(y, {0x6330800});
    EXPECT_EQ(0u, PixelsLeftBehind(window)) << "also when the scale is to fit its data";
}

TEST_F(ScaleOfGraphThreadTest, FurtherLinesOfItsTextsDontCoverThePlotsBelow) {
    AddGraph(kWaveformGraph, MakeArrayTD(1, GetFloat64TDR()));
    Part *const text = FindPart(x, kScaleLabelPart), *const tick = FindPart(x, kMajorTicksPart);
    // Moves the text up until its bottom is 2 pixels above the ticks; with ticks at 100 and a
    // bottom at 115 that is -17, giving 98. Further lines then have to be added upwards, with the
    // lowest line staying in place.
    text->OffsetBy({int16_t(tick->bounds.top - text->bounds.bottom - 2), 0});
    ScaleCalcBounds(x);
    const Rect line = ScaleMarkerBounds(x, true, false);
    UseScaleFormat(x, "%<%H:%M\n%d.%m.>T", false);
    const Rect two = ScaleMarkerBounds(x, true, false);
    EXPECT_EQ(line.bottom, two.bottom);
    EXPECT_LT(two.top, line.top);
    UseScaleFormat(x, "%.0f", false);
    EXPECT_EQ(line.top, ScaleMarkerBounds(x, true, false).top);
}

// While it waits before it shrinks, it grows nevertheless.
TEST_F(ScaleOfGraphThreadTest, ItShrinksNoEarlierThanItsProgramSays) {
    constexpr uint32_t kDelay = 0x6341C1A;
    AddGraph(kWaveformGraph, MakeArrayTD(1, GetFloat64TDR()));
    Show();
    PropRequest seconds(GetFloat32TDR());
    seconds.value.SetFloat32(1000);
    seconds.Write(graph, {kDelay});
    const auto show = [&](double most) {
        const std::array<double, 2> values = {0, most};
        EXPECT_EQ(0, Value().SetNumericArray(kTCFloat64, values.data(), 2));
        const ObjCoordSystemScope port(graph);
        oDisplayVal(graph, nullptr, Value().data, 0);
        return y->map.UpperEnd();
    };
    EXPECT_EQ(100, show(100));
    // 50 has to wait for 1000 seconds after the last fit, whereas 200 is taken at once, as it
    // would lie outside the range.
    EXPECT_EQ(100, show(50));
    EXPECT_EQ(200, show(200));
    // With -1 and with NaN shrinking doesn't wait, but they read back differently: only NaN comes
    // back as NaN. The value is set to 0 before the read, so that what is compared really comes
    // from the property.
    for (const double none : {-1.0, std::nan("")}) {
        seconds.value.SetDouble(none);
        seconds.Write(graph, {kDelay});
        seconds.value.SetDouble(0);
        seconds.Read(graph, {kDelay});
        EXPECT_EQ(std::isnan(none), std::isnan(seconds.value.GetDouble()));
        EXPECT_EQ(50, show(50));
        EXPECT_EQ(200, show(200));
    }
    EXPECT_EQ(50, show(50));
    graph->autoScaleDelay = 1000;
    EXPECT_EQ(50, show(20));
    // 30 days are 2,592,000,000 ms, more than 2^31 and less than 2^32. The time since the last fit
    // has to be taken as unsigned; as a signed 32-bit number it would be negative and the scale
    // would stay at 50.
    graph->lastAutoScale = MilliSecs() - 30u * 86400 * 1000;  // after a month that needed no other range
    EXPECT_EQ(20, show(20));
    // Three values instead of two change the x range, too. The fit just before has started the
    // delay of 1000 anew, and the request has to get past it.
    const std::array<double, 3> more = {0, 5, 5};
    EXPECT_EQ(0, Value().SetNumericArray(kTCFloat64, more.data(), 3));
    FitGraphScales(graph, true);
    EXPECT_EQ(5, y->map.UpperEnd()) << "at once when asked, also when the x scale has just changed";
}

TEST_F(ScaleOfGraphThreadTest, ATimeMayBeTypedWithoutItsDate) {
    AddGraph(kWaveformGraph, MakeArrayTD(1, GetFloat64TDR()));
    graph->objFlags &= ~uint32_t{kGraphFitX | kGraphFitY};
    Show();
    constexpr double kHour = 3600, kStart = 1e6 * kHour;
    UseScaleFormat(y, "%^<%H.%M>T", false);
    ASSERT_EQ(0, SetScaleRange(y, kExactRange, kStart, kStart + kHour));
    WindowsFixture::Pump();
    Rect label = {};
    std::string text;
    ForEachMarker(y, 0, [&](const ScaleMarkerRecord& marker) {
        label = marker.label->bounds;
        text = StrOf(marker.label->GetText());
        return false;  // the first one is the upper end
    });
    ClickAt((label.left + label.right) / 2, (label.top + label.bottom) / 2);
    TSetSelection(static_cast<Label*>(y->partsList->At(0))->textRec, 0, 100);
    // Keeps the hour and the separator of the upper end and replaces the minutes, so 30 means half
    // past that hour: kStart + 1 h + 30 min. The date isn't in the text and has to come from the
    // value before.
    Type(text.substr(0, 3) + "30");
    Key(XK_KP_Enter);
    EXPECT_EQ(kStart + 1.5 * kHour, y->map.UpperEnd());
}

// Some have no room for their texts.
TEST_F(ScaleOfGraphThreadTest, TheMarkersBesideTheOneThatIsEditedStayAsTheyAre) {
    AddGraph(kWaveformGraph, MakeArrayTD(1, GetFloat64TDR()));
    graph->objFlags &= ~uint32_t{kGraphFitX | kGraphFitY};
    x->map.maximum = 50;
    x->map.increment = 2;
    Show();
    const std::string before = Labels(x);
    Point inner = {};
    ForEachMarker(x, 0, [&](const ScaleMarkerRecord& marker) {
        const Rect& r = marker.label->bounds;
        if (marker.value == 24) inner = {int16_t((r.top + r.bottom) / 2), int16_t((r.left + r.right) / 2)};
        return true;
    });
    ClickAt(inner.h, inner.v);
    ASSERT_NE(Scale::kNoMarker, x->activeMarker);
    // The caret of the opened text may differ, by up to 40 pixels; neighbours that changed would
    // add to that.
    constexpr size_t kCaret = 40;
    EXPECT_GE(kCaret, PixelsLeftBehind(window));
    EXPECT_EQ(before, Labels(x));
}

TEST_F(ScaleOfGraphThreadTest, ItShowsValuesInTheUnitThatTheUserNames) {
    AddGraph(kWaveformGraph, MakeArrayTD(1, GetFloat64TDR()));
    Label* const unit = AddText(graph, kYUnitLabelPart, {125, 100, 145, 160}, kEditable);
    ASSERT_EQ(0, unit->SetText(reinterpret_cast<const uint8_t*>("m"), 1));
    ObjListBringToFront(graph->partsList, unit);
    Show();
    ASSERT_NE(nullptr, AddGraphCursor(graph, NewCursor::Free));
    const CursorData& cursor = *ItemAt(graph->graphData->cursors, 0);
    // Set before a unit is typed, while the label says m. Afterwards cursor.y holds the value as
    // shown, 500 for cm and 0.005 for km, so it has to be converted along with the multiplier.
    ItemAt(graph->graphData->cursors, 0)->y = 5;
    const struct {
        const char *typed, *unit;
        double multiplier;
    } cases[] = {{"cm", "cm", 100}, {"kg", "cm", 100}, {"km", "km", 0.001}};
    // kg doesn't measure a length, so the label goes back to cm and the multiplier stays 100.
    for (const auto& c : cases) {
        ClickAt(105, 135);
        TSetSelection(unit->textRec, 0, 100);
        Type(c.typed);
        Key(XK_KP_Enter);
        EXPECT_EQ(c.unit, StrOf(unit->GetText())) << c.typed;
        EXPECT_DOUBLE_EQ(c.multiplier, y->map.multiplier) << c.typed;
        EXPECT_DOUBLE_EQ(5 * c.multiplier, cursor.y) << c.typed;
    }
    ClickAt(105, 135);
    Type("cm");
    Key(XK_Escape);
    EXPECT_EQ("km", StrOf(unit->GetText()));
}

TEST_F(ScaleOfGraphThreadTest, LabelsOfUnitsFollowTheTypeOfTheData) {
    const TDImpPtr metres = MakeNumericTD(kTCFloat64);
    const TDUnitsImpPtr units(new TDUnitsImp);
    units->SetUnit(3, 1);
    metres.SetUnits(units);
    const std::string own = UnitsToText(metres.GetUnits()->Units());
    AddGraph(kWaveformGraph, MakeArrayTD(1, metres.Canonical()));
    Label* const unit = AddText(graph, kYUnitLabelPart, {125, 100, 145, 160});
    unit->objFlags |= kFitsWidth;
    const struct {
        std::string before, after;
        double multiplier;
    } cases[] = {{"km", "km", 0.001}, {"kg", own, 1}, {"", own, 1}};
    for (const auto& c : cases) {
        ASSERT_EQ(0, unit->SetText(reinterpret_cast<const uint8_t*>(c.before.data()), int32_t(c.before.size())));
        // Set to 0.001 each time, so that a multiplier of 1 can only come from the call and not
        // from the case before.
        y->map.multiplier = 0.001;
        EXPECT_EQ(0u, SyncGraphUnitLabels(graph) & kReplyFailed);
        EXPECT_EQ(c.after, StrOf(unit->GetText())) << c.before;
        EXPECT_DOUBLE_EQ(c.multiplier, y->map.multiplier) << c.before;
    }
    EXPECT_GT(30, RectWidth(&unit->bounds)) << "no wider than its text";
    y->map.multiplier = 0.001;
    // For data without units the label gets two spaces, and the multiplier has to return to 1, or
    // values would stay converted to a unit that is no longer shown.
    SyncUnitLabels(graph, GetFloat64TDR(), kYUnitLabelPart);
    EXPECT_EQ("  ", StrOf(unit->GetText())) << "data without units";
    EXPECT_DOUBLE_EQ(1, y->map.multiplier);
}

TEST_F(ScaleOfGraphThreadTest, ADraggedTickSetsTheDistanceOfMarkers) {
    AddGraph(kWaveformGraph, MakeArrayTD(1, GetFloat64TDR()));
    graph->objFlags &= ~uint32_t{kGraphFitX | kGraphFitY};
    Show();
    ASSERT_EQ(10, y->map.UpperEnd());
    Point tick = {};
    const auto pixelAt = [&](double v) {
        int32_t pixel;
        ScaleMapValuesToPixels32(y->map, kTCFloat64, &v, 0, 1, &pixel, 0);
        return int16_t(pixel);
    };
    ForEachMarker(y, 0, [&](const ScaleMarkerRecord& marker) {
        if (marker.index == kFirstInnerMarker)
            tick = {pixelAt(marker.value),
                    int16_t((marker.majorTick->bounds.left + marker.majorTick->bounds.right) / 2)};
        return true;
    });
    ASSERT_NE(0, tick.h);
    const double before = y->map.increment;
    const auto track = [&](int32_t event, int32_t v) {
        const ObjCoordSystemScope port(graph);
        ActionRecord record;
        record.event.what = event;
        record.where = {int16_t(v), tick.h};
        NewDoEventContext context;
        InitDoitRec(context.First(), y, FourCC("DDO "), kObjectItself, 0);
        y->Doit(context.First(), kTrackAction, record);
        WindowsFixture::Pump();
    };
    // The press is one pixel beside the tick. Taking the mouse position as the new place of the
    // marker at once would change the increment by that pixel.
    for (const int32_t event : {weMouseDown, weMouseIdle, weMouseUp}) track(event, tick.v - 1);
    EXPECT_EQ(before, y->map.increment) << "a click moves nothing";
    track(weMouseDown, tick.v);
    track(weMouseMove, pixelAt(5));
    EXPECT_NE(before, y->map.increment);
    // Three pixels below the lower end the distance would be negative, which is no increment, so
    // the one from before the drag has to return.
    track(weMouseMove, pixelAt(0) + 3);  // no distance between markers
    track(weMouseUp, pixelAt(0) + 3);
    EXPECT_EQ(before, y->map.increment);
    EXPECT_EQ(0u, PixelsLeftBehind(window)) << "of the grid";
    // Dragged to 5, the first inner marker is 5 away from the lower end, and that becomes the
    // increment; the tolerance of 0.2 allows for whole pixels. The upper end keeps its value.
    Drag({tick, {pixelAt(4), tick.h}, {pixelAt(5), tick.h}});
    EXPECT_NEAR(5, y->map.increment, 0.2);
    EXPECT_EQ(10, y->map.UpperEnd());
}

TEST_F(ScaleOfGraphThreadTest, APressOnAnEndMakesAMarkerThere) {
    AddGraph(kWaveformGraph, MakeArrayTD(1, GetFloat64TDR()));
    graph->objFlags &= ~uint32_t{kGraphFitX | kGraphFitY};
    y->objFlags |= Scale::kHasMarkers;
    Show();
    std::vector<Point> ends;
    ForEachMarker(y, 0, [&](const ScaleMarkerRecord& marker) {
        const Rect& tick = marker.majorTick->bounds;
        if (marker.index < kFirstInnerMarker) ends.push_back({tick.top, int16_t((tick.left + tick.right) / 2)});
        return true;
    });
    for (const Point end : ends) Drag({end});
    ASSERT_EQ(2, ScaleMarkerCount(y));
    // The upper end was pressed first, yet 0 stands before 10, so the markers are in the order of
    // their values and not of their arrival.
    EXPECT_EQ(0, *ScaleMarkerValuePtr(y, kFirstInnerMarker));
    EXPECT_EQ(10, *ScaleMarkerValuePtr(y, kFirstInnerMarker + 1));
}

TEST_F(ScaleOfGraphThreadTest, ItStandsBesideThePlotsInAnyStyle) {
    constexpr uint32_t kStyle = 0x632F000;
    constexpr int32_t kAll = 0, kHidden = 5, kWithoutTicks = 3;
    AddGraph(kWaveformGraph, MakeArrayTD(1, GetFloat64TDR()));
    Show();
    PropRequest request(GetInt32TDR());
    // The order enters and leaves the hidden style twice, as coming back from it must put the
    // scale where it was, with its right edge at 49.
    for (const int32_t style : {kWithoutTicks, kHidden, kAll, kHidden, kWithoutTicks}) {
        request.value.SetInt32(style);
        request.Write(y, {kStyle});
        EXPECT_EQ(49, y->bounds.right) << style;
    }
}

// Programs reach the text of the markers through the graph, or have a reference to it.
TEST_F(ScaleOfGraphThreadTest, ItGrowsWithItsText) {
    constexpr uint32_t kXScale = 0x6341C0B, kText = 0x632F015, kFontSize = 0x632D808;
    AddGraph(kWaveformGraph, MakeArrayTD(1, GetFloat64TDR()));
    Show();
    const auto height = [&] { return RectHeight(&x->bounds); };
    const int32_t first = height();
    PropRequest number(GetInt32TDR());
    number.value.SetInt32(20);
    // The path runs from the graph over its x scale to the text; the scale has to get taller
    // although the request was made to the graph.
    number.Write(graph, {kXScale, kText, kFontSize});
    const int32_t second = height();
    EXPECT_GT(second, first);
    EXPECT_EQ(0u, PixelsLeftBehind(window));

    int32_t size = 30;
    // Written straight to the part, with neither graph nor scale on the way, and the scale has to
    // grow nevertheless.
    EXPECT_EQ(0, WriteProperty(FindPart(x, kScaleLabelPart), kFontSize, {GetInt32TDR(), &size}));
    EXPECT_GT(height(), second);
    EXPECT_EQ(0u, PixelsLeftBehind(window));
}

}  // namespace
