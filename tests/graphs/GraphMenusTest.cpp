#include <X11/keysym.h>

#include <functional>
#include <vector>

#include "AppTexts.h"
#include "TempFolder.h"
#include "controls/ColorBox.h"
#include "controls/ColorMenu.h"
#include "controls/ColorPanel.h"
#include "controls/Ring.h"
#include "controls/String.h"
#include "dialogs/DialogUser.h"
#include "dialogs/Dialogs.h"
#include "execsupp/TextResults.h"
#include "graphs/Annotations.h"
#include "graphs/ColorMarkers.h"
#include "graphs/CursorLegend.h"
#include "graphs/GraphDrawing.h"
#include "graphs/GraphOnPanel.h"
#include "graphs/GraphSupport.h"
#include "graphs/IntensityColors.h"
#include "graphs/MarkMenus.h"
#include "graphs/PlotLegend.h"
#include "graphs/ScaleLegend.h"
#include "graphs/ScaleMenus.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/EventContexts.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/PropCallHelper.h"
#include "menus/MenuItems.h"
#include "menus/MenuManager.h"
#include "panel/VIWindows.h"
#include "panel/WhileMenuIsOpen.h"
#include "panel/WindowPicture.h"
#include "panelmenus/AppMenus.h"
#include "panelmenus/MenuDefinitions.h"
#include "panelmenus/ShortcutMenus.h"
#include "server/VIFlagWords.h"
#include "tables/Tree.h"
#include "windows/EventQueue.h"

namespace {

class GraphMenusThreadTest : public GraphOnPanelTest {
protected:
    void SetUp() override {
        ASSERT_NO_FATAL_FAILURE(GraphOnPanelTest::SetUp());
        ShutDownQXMenuMgr();  // other tests have menus without texts
        AddGraph(kWaveformGraph, MakeArrayTD(1, GetFloat64TDR()));
        const double values[] = {0, 5, 5, 10};
        ASSERT_EQ(0, Value().SetNumericArray(kTCFloat64, values, 4));
        Show();
        XWarpPointer(gDisplay, 0, DefaultRootWindow(gDisplay), 0, 0, 0, 0, 319, 239);  // keys go on from where it is
    }
    void TearDown() override {
        ShutDownQXMenuMgr();
        GraphOnPanelTest::TearDown();
    }
    // In the next one that opens; before that, something may happen.
    void KeysInMenu(std::vector<KeySym> wanted, std::function<void()> first = {}) const {
        static std::vector<KeySym> keys;
        static std::function<void()> before;
        keys = std::move(wanted);
        before = std::move(first);
        const auto press = [](uint64_t shown, uint64_t, uint64_t, uint64_t) {
            if (before) before();
            for (const KeySym key : keys) ::SendKey(reinterpret_cast<WindHandle>(shown), key);
        };
        PostUserProcEvent(press, reinterpret_cast<uint64_t>(window), 0, 0, 0, false,
                          [](uint64_t, uint64_t, uint64_t, uint64_t) { return !IsMenuTracked(); });
    }
    bool Offers(int32_t item, int32_t phase = kBuildMenu, Point where = {}) const {
        BaseMenu* menu = nullptr;
        EXPECT_EQ(0, NewListMenu(&menu, nullptr, 0));
        ActionRecord record;
        record.where = where;
        record.popUp.phase = phase;
        record.popUp.menus[0] = menu;
        graph->InternalPopUp(record);
        const int32_t position = MenuFindItem(menu, uint64_t(item));
        const bool offers = position > 0 && MenuGetItem(menu, position)->IsEnabled();
        DisposeMenu(menu);
        return offers;
    }
    uint32_t Choose(int32_t item, Point where = {}) const {
        ActionRecord record;
        record.where = where;
        record.popUp.section = -1;
        record.popUp.phase = kItemChosen;
        record.popUp.itemID = item;
        return graph->InternalPopUp(record);
    }

private:
    AppTexts m_texts;
};

TEST_F(GraphMenusThreadTest, RecordsOfALogAreNotCleared) {
    constexpr int32_t kClearGraph = 156;
    EXPECT_TRUE(Offers(kClearGraph));
    SetVIFlagWord(*vi, vi->GetInstrState() | viShowsLoggedData, VIWord::kInstrState);
    EXPECT_FALSE(Offers(kClearGraph));
}

// Also away from the scale. Of several scales the user has to click the one that he means.
TEST_F(GraphMenusThreadTest, TheOnlyScaleIsFitted) {
    constexpr int32_t kFitX = 151, kFitY = 152;
    const auto isFitted = [this](int32_t scale) {
        return bool(ItemAt(graph->graphData->scales, scale)->flags & ScaleAttrEntry::kLocked);
    };
    EXPECT_FALSE(isFitted(0) || isFitted(1));
    EXPECT_TRUE(Offers(kFitX) && Offers(kFitY));
    Choose(kFitX);
    EXPECT_TRUE(isFitted(0));
    EXPECT_FALSE(isFitted(1));
    AddScale(graph, {0, 250, 120, 269}, kScaleFlags, kYScalePart)->partOrder = 1;
    EXPECT_TRUE(Offers(kFitX));
    EXPECT_FALSE(Offers(kFitY));
}

TEST_F(GraphMenusThreadTest, AScaleOffersLessWhileTheProgramRuns) {
    constexpr int32_t kFitY = 152, kLooseY = 204;
    constexpr Point kOnY = {60, 20};
    for (const int32_t phase : {kBuildMenu, kBuildMenuForRunning}) {
        EXPECT_TRUE(Offers(kFitY, phase, kOnY)) << phase;
        EXPECT_EQ(phase == kBuildMenu, Offers(kLooseY, phase, kOnY));
    }
}

TEST_F(GraphMenusThreadTest, AnAnnotationIsDeletedInItsMenu) {
    NewAnnotation annotation;
    annotation.where = {60, 150};
    ASSERT_EQ(0, AddAnnotation(graph, annotation));
    WindowsFixture::Pump();
    KeysInMenu({XK_End, XK_Return});
    Click(window, 150, 60, 3);
    WindowsFixture::PumpUntil([&] { return !MarksOf(graph, kAnnotationMarks); });
    EXPECT_EQ(nullptr, MarksOf(graph, kAnnotationMarks));
}

// The first color is that of the points, the second that of the line. The legend shows those that the pointer passes.
TEST_F(GraphMenusThreadTest, PlotsHaveTwoColors) {
    const auto colors = [&] {
        const PlotData& plot = *ItemAt(graph->graphData->plots, 0);
        return std::pair(plot.pointColor, plot.color);
    };
    const std::pair<uint32_t, uint32_t> before = colors(), others = {0x112233, 0x445566};
    std::pair<uint32_t, uint32_t> passed;
    KeysInMenu({XK_Escape}, [&] {
        const ColorPick& pick = GetColorPick();
        pick.callback(others.first, others.second, kColorWasShown, pick.context);
        passed = colors();
    });
    ShowPlotMenu(graph, 0, {50, 100});
    EXPECT_EQ(others, passed);
    EXPECT_EQ(before, colors());
    KeysInMenu({XK_Escape}, [&] { ItemAt(graph->graphData->plots, 0)->color = 0x778899; });
    ShowPlotMenu(graph, 0, {50, 100});
    EXPECT_EQ(0x778899u, colors().second) << "as a program has set it meanwhile";
    ShowPlotMenu(graph, 0, {50, 100}, {kColorMenu, 1, {others.first, others.second}, "APP_SC_PLOT_COLOR"});
    EXPECT_EQ(others, colors());
}

struct User : DialogUserTest {
    using DialogUserTest::AnswerNext;
    using DialogUserTest::Press;
};
TEST_F(GraphMenusThreadTest, ThereIsAlwaysAPlotToLockAnAnnotationTo) {
    ASSERT_EQ(0, SetNumPlots(graph, 0));  // as intensity graphs have it
    constexpr int32_t kPlot = 3;
    int32_t plots = 0;
    User::AnswerNext(window, [&](WindHandle dialog) {
        plots = static_cast<StdRing*>(DialogItem(HeapFromWindow(dialog), kPlot))->RingItemCount();
        User::Press(dialog, vkEscape);
    });
    EXPECT_EQ(0, CreateAnnotationDialog(graph, {60, 150}));
    EXPECT_EQ(1, plots);
}

TEST_F(GraphMenusThreadTest, ACursorMayGoWhileItsMenuIsOpen) {
    AddPart<Tree>(graph, kTreeClass, kCursorLegendPart, {150, 0, 155, 100});
    ASSERT_NE(nullptr, AddGraphCursor(graph, NewCursor::Free));
    CursorData& cursor = *ItemAt(MarksOf(graph, kCursorMarks), 0);
    cursor.x = 100;
    UpdateMarkPixels(graph, &cursor);
    const std::vector<KeySym> showIt = {XK_End, XK_Up, XK_Up, XK_Return};
    ActionRecord record;
    KeysInMenu(showIt);
    ShowCursorMenu(graph, 0, record.where);
    EXPECT_EQ(98.5, x->map.minimum);
    KeysInMenu(showIt, [&] { ResizeMarks(graph, kCursorMarks, 0); });
    ShowCursorMenu(graph, 0, record.where);
    EXPECT_EQ(98.5, x->map.minimum);
}

TEST_F(GraphMenusThreadTest, ANewCursorMayReadSeveralPlots) {
    auto* const legend = AddPart<Tree>(graph, kTreeClass, kCursorLegendPart, {150, 0, 155, 100});
    KeysInMenu({XK_End, XK_Right, XK_End, XK_Return});
    ShowCursorMenu(graph, -1, {});
    ASSERT_EQ(1, ItemCount(MarksOf(graph, kCursorMarks)));
    CursorData& cursor = *ItemAt(MarksOf(graph, kCursorMarks), 0);
    EXPECT_TRUE(cursor.flags & CursorData::kOfSeveralPlots);
    cursor.flags |= CursorData::kWatchesAll;
    cursor.x = 3;
    UpdateCursorLegend(graph, 0);
    ASSERT_EQ(2, legend->Items().Count());
    const auto texts = [legend](int32_t row) {
        return legend->Data().texts.At(row, 1) + "," + legend->Data().texts.At(row, 2);
    };
    EXPECT_EQ(",", texts(0));
    EXPECT_EQ("3,10", texts(1));
}

TEST_F(GraphMenusThreadTest, TheGraphFollowsWhatItsScaleLegendChanges) {
    constexpr int32_t kYRow = 1;
    graph->objFlags &= ~uint32_t{kGraphFitX | kGraphFitY};
    ASSERT_EQ(0, SetScaleRange(y, kExactRange, 1, 100));
    oUpdate(graph, 1);
    WindowsFixture::Pump();
    const std::vector<uint32_t> linear = Picture();
    KeysInMenu({XK_Down, XK_Down, XK_Right, XK_End, XK_Return});
    ShowScaleFormatMenu(graph, kYRow, {});
    EXPECT_EQ(kLogarithmicMapping, y->map.mappingMode);
    EXPECT_NE(linear, Picture());
    EXPECT_EQ(0u, PixelsLeftBehind(window));

    std::vector<KeySym> threeDigits = {XK_Down, XK_Right, XK_End};
    threeDigits.insert(threeDigits.end(), 12, XK_Up);
    threeDigits.push_back(XK_Return);
    EXPECT_EQ("%#g", y->Format());
    KeysInMenu(threeDigits);
    ShowScaleFormatMenu(graph, kYRow, {});
    EXPECT_EQ("%.3g", y->Format());
    EXPECT_TRUE(Labels(y).starts_with("100.000 1.000 ")) << Labels(y);

    std::vector<KeySym> prefixes = {XK_Down, XK_Right, XK_End};
    prefixes.insert(prefixes.end(), 16, XK_Up);
    prefixes.push_back(XK_Return);
    KeysInMenu(prefixes);
    ShowScaleFormatMenu(graph, kYRow, {});
    EXPECT_EQ("%.0p", y->Format());

    SetScaleFormatString(y, "%^<%H:%M:%S>T");
    KeysInMenu(threeDigits);
    ShowScaleFormatMenu(graph, kYRow, {});
    EXPECT_EQ("%^<%H:%M:%S%3u>T", y->Format()) << "still in universal time";
}

// Its buttons and names are values of an array.
TEST_F(GraphMenusThreadTest, ScalesFollowTheirLegend) {
    const auto change = [this](const std::function<void(ScaleLegendRow*)>& rows) {
        OperateScaleLegend(graph, {}, [&] {
            rows((*graph->graphData->scaleLegend)->items);
            return 0;
        });
        WindowsFixture::Pump();
    };
    const auto flags = [this](int32_t scale) { return ItemAt(graph->graphData->scales, scale)->flags; };
    ASSERT_EQ(2, ItemCount(graph->graphData->scaleLegend));
    change([](ScaleLegendRow* rows) { rows[1].lockMirror = 1; });
    EXPECT_TRUE(flags(1) & ScaleAttrEntry::kLocked);
    EXPECT_FALSE(flags(0) & ScaleAttrEntry::kLocked);
    const double values[] = {0, 5, 5, 40};
    ASSERT_EQ(0, Value().SetNumericArray(kTCFloat64, values, 4));
    graph->DisplayVal(nullptr, Value().data, 0);
    WindowsFixture::Pump();
    EXPECT_EQ(40, y->map.maximum);
    change([](ScaleLegendRow* rows) { rows[1].lockMirror = 0; });
    EXPECT_FALSE(flags(1) & ScaleAttrEntry::kLocked);
    SetScaleRange(y, kExactRange, 0, 3);
    change([](ScaleLegendRow* rows) { rows[1].fitMirror = 1; });
    EXPECT_EQ(40, y->map.maximum);
    EXPECT_EQ(0u, PixelsLeftBehind(window));
}
TEST_F(GraphMenusThreadTest, TheScaleLegendShowsWhatProgramsNameAScale) {
    constexpr uint32_t kText = 0x632D800;
    Label* const name = AddText(y, kTextRingPart, {0, 5, 12, 40});
    QXLocalValue volts(GetStringTDR());
    ASSERT_EQ(0, volts.SetString("Volts"));
    EXPECT_EQ(0, WriteProperty(name, kText, volts));
    EXPECT_EQ("Volts", StrOf(ItemAt(graph->graphData->scaleLegend, 1)->name));
}
TEST_F(GraphMenusThreadTest, AScaleHasRoomForTheNameThatIsTypedIntoItsLegend) {
    Label* const name = AddText(y, kTextRingPart, {0, 5, 12, 40});
    name->objFlags |= kFitsWidth | kFitsHeight;
    OperateScaleLegend(graph, {}, [this] {
        return uint32_t(SetText(&ItemAt(graph->graphData->scaleLegend, 1)->name, "Pressure in the tank"));
    });
    EXPECT_EQ("Pressure in the tank", StrOf(name->GetText()));
    EXPECT_LT(100, RectWidth(&name->bounds));
}

TEST_F(GraphMenusThreadTest, ScalesShowTheUnitThatAProgramNames) {
    constexpr uint32_t kText = 0x632D800, kUnitLabel = 0x633080A;
    Label* const unit = AddText(graph, kYUnitLabelPart, {0, 5, 12, 40});
    ASSERT_EQ(0, unit->SetText(reinterpret_cast<const uint8_t*>("m"), 1));
    const double before = y->map.multiplier;
    PropRequest value(GetStringTDR());
    ASSERT_EQ(0, value.value.SetString("mm"));
    EXPECT_EQ(0, WriteProperty(unit, kText, value.value));
    EXPECT_DOUBLE_EQ(1000 * before, y->map.multiplier);
    ASSERT_EQ(0, value.value.SetString("km"));
    value.Write(y, {kUnitLabel, kText});
    EXPECT_EQ(0, value.error);
    EXPECT_DOUBLE_EQ(before / 1000, y->map.multiplier);
    ASSERT_EQ(0, value.value.SetString("kg"));
    value.Write(y, {kUnitLabel, kText});
    EXPECT_EQ(1128, value.error);
    EXPECT_EQ("km", StrOf(unit->GetText()));
}

TEST_F(GraphMenusThreadTest, ACursorGoesToAPlotWhateverThatIsCalled) {
    constexpr int32_t kPlotsMenu = 246, kFirstPlot = 3;  // behind all plots and a line
    AddPart<Tree>(graph, kTreeClass, kCursorLegendPart, {150, 0, 155, 100});
    ASSERT_NE(nullptr, AddGraphCursor(graph, NewCursor::OnPlot));
    for (const std::string name : {"-", "", "--"}) {
        PlotData& plot = *ItemAt(graph->graphData->plots, 0);
        ASSERT_EQ(0, LStrFromPtr(&plot.plotName, int32_t(name.size()), name.data()));
        ItemAt(MarksOf(graph, kCursorMarks), 0)->plot = -1;
        ShowCursorMenu(graph, 0, {}, {kPlotsMenu, kFirstPlot, {}, "APP_SC_CURSOR_SNAPTOPLOT_" + name});
        EXPECT_EQ(0, ItemAt(MarksOf(graph, kCursorMarks), 0)->plot) << name;
    }
}

TEST_F(GraphMenusThreadTest, OfStackedPlotAreasACursorTakesThatWhichIsChosen) {
    constexpr int32_t kPlotsMenu = 246;
    AddPart<Tree>(graph, kTreeClass, kCursorLegendPart, {150, 0, 155, 100});
    AddPart<Cosmetic>(graph, kCosmeticClass, kContentPart, {115, 50, 145, 250})->partOrder = 1;
    AddScale(graph, {115, 5, 145, 49}, kScaleFlags, kYScalePart)->partOrder = 1;
    graph->graphType = kMixedSignalGraph;
    ASSERT_EQ(3, SyncScaleTables(graph));
    *ItemAt(graph->graphData->scales, 2) = {kYScalePart, 1, 0, kGrid, kNoPlotColor, 0, 0, {}, 1, 0};
    ASSERT_NE(nullptr, AddGraphCursor(graph, NewCursor::OnPlot));
    for (const int32_t area : {1, 0}) {
        ShowCursorMenu(graph, 0, {}, {kPlotsMenu, area + 1, {}, "APP_SC_CURSOR_ALL_PLOTS"});
        EXPECT_EQ(area, ItemAt(MarksOf(graph, kCursorMarks), 0)->port);
        EXPECT_EQ(area, ItemAt(MarksOf(graph, kCursorMarks), 0)->yScale);
        CursorData cursor = *ItemAt(MarksOf(graph, kCursorMarks), 0);
        const int32_t drawnAt = cursor.loc32.v;
        UpdateMarkPixels(graph, &cursor);
        EXPECT_EQ(cursor.loc32.v, drawnAt) << "where the scale has its value";
        EXPECT_EQ(cursor.loc32.v - 20, cursor.txOffset32.v) << "its name has come along";
    }
}

TEST_F(GraphMenusThreadTest, ANameThatStaysDoesSoWhenItsPointSnaps) {
    constexpr int32_t kPlotsMenu = 246;
    NewAnnotation annotation;
    annotation.name = "peak";
    annotation.where = {60, 150};
    annotation.nameStays = true;
    ASSERT_EQ(0, AddAnnotation(graph, annotation));
    const CursorData& mark = *ItemAt(MarksOf(graph, kAnnotationMarks), 0);
    const Point32 before = mark.loc32, name = mark.txOffset32;
    ShowAnnotationMenu(graph, 0, {}, {kPlotsMenu, 1, {}, "APP_SC_CURSOR_ALL_PLOTS"});
    EXPECT_NE(before.h, mark.loc32.h);
    EXPECT_EQ(std::pair(name.v, name.h), std::pair(mark.txOffset32.v, mark.txOffset32.h));
}

TEST_F(GraphMenusThreadTest, TheGraphsOwnMenuShowsAndHidesItsParts) {
    constexpr int32_t kXScales = 107, kDeleteAnnotations = 1242, kOffScreen = 159;
    EXPECT_NE(0u, Choose(kXScales));
    EXPECT_TRUE(x->IsHidden());
    Choose(kXScales);
    EXPECT_FALSE(x->IsHidden());
    Choose(kOffScreen);
    EXPECT_TRUE(graph->objFlags & kGraphOffScreen);
    ASSERT_EQ(0, AddAnnotation(graph, {}));
    Choose(kDeleteAnnotations);
    EXPECT_EQ(nullptr, MarksOf(graph, kAnnotationMarks));
}

TEST_F(GraphMenusThreadTest, PlanesOfXYGraphsShowTheirGridsOrNot) {
    constexpr int32_t kNicholsGrid = 1197, kCartesianGrid = 1203, kNichols = 1206;
    graph->graphType = kXYGraph;
    const uint32_t& flags = graph->graphData->flags;
    Choose(kNichols);
    EXPECT_EQ(kFirstSpecialXYGraph + 1, graph->graphType);
    EXPECT_TRUE(flags & GraphPrivateData::kShowsSpecialGrid);
    Choose(kNicholsGrid);
    EXPECT_FALSE(flags & GraphPrivateData::kShowsSpecialGrid);
    EXPECT_TRUE(flags & GraphPrivateData::kSpecialGridLabels);
    const bool before = GraphHasGridOnAxis(graph, kXScalePart, nullptr);
    Choose(kCartesianGrid);
    EXPECT_NE(before, GraphHasGridOnAxis(graph, kXScalePart, nullptr));
}

TEST_F(GraphMenusThreadTest, TheRangeEndsWithTheMarkersWhenTheColorTableGoes) {
    constexpr int32_t kColorTableItem = 210;
    Scale* const z =
        AddScale(graph, {0, 251, 120, 268}, kScaleFlags | Scale::kColorScale | Scale::kHasMarkers, kZScalePart);
    graph->graphType = kIntensityGraph;
    ASSERT_EQ(3, SyncScaleTables(graph));
    ASSERT_EQ(0, EnsureIntensityData(graph));
    ASSERT_EQ(0, ScaleMarkerArrayResize(z->map, 2));
    (*z->map.markers)->markers[0] = {20, 0xFF};
    (*z->map.markers)->markers[1] = {60, 0xFF00};
    Choose(kColorTableItem);
    EXPECT_TRUE(z->objFlags & Scale::kUsesColorTable);
    const std::vector<uint32_t> own(kIntensityColors, 0x123456);
    ASSERT_TRUE(SetColorTable(graph, own.data(), kIntensityColors));
    for (const int16_t box : {kColorAbovePart, kColorBelowPart})
        EXPECT_EQ(0x123456u, *static_cast<uint32_t*>(z->DataPtr(AddPart<Cosmetic>(z, kCosmeticClass, box, {}), 0)));
    auto* const text = AddPart<StdString>(z, kStringClass, kColorAbovePart, {});  // of a damaged panel
    text->typeDesc = AddTypeToVI(text->heap, GetStringTDR());
    EXPECT_EQ(nullptr, z->DataPtr(text, 0));
    z->map.maximum = 500;
    Choose(kColorTableItem);
    EXPECT_FALSE(z->objFlags & Scale::kUsesColorTable);
    EXPECT_EQ(20, z->map.minimum);
    EXPECT_EQ(60, z->map.maximum);
}

TEST_F(GraphMenusThreadTest, ColorsAreInterpolatedWhereverTheMenuIsOpened) {
    constexpr int32_t kInterpolatesItem = 185;
    const Scale* const z =
        AddScale(graph, {0, 251, 120, 268}, kScaleFlags | Scale::kColorScale | Scale::kHasMarkers, kZScalePart);
    graph->graphType = kIntensityGraph;
    ASSERT_EQ(3, SyncScaleTables(graph));
    for (const Point where : {Point{60, 150}, {60, 20}, {60, 260}}) {  // the image, the y scale, the colors
        const uint32_t before = z->objFlags;
        EXPECT_TRUE(Offers(kInterpolatesItem, kBuildMenu, where));
        Choose(kInterpolatesItem, where);
        EXPECT_EQ(uint32_t{Scale::kDiscreteColors}, before ^ z->objFlags) << where.h;
    }
}

TEST_F(GraphMenusThreadTest, TheColorsForAMarkerOpenAtOnce) {
    constexpr int32_t kMarkerColorItem = 265;
    Scale* const z =
        AddScale(graph, {0, 251, 120, 268}, kScaleFlags | Scale::kColorScale | Scale::kHasMarkers, kZScalePart);
    ASSERT_EQ(0, ScaleMarkerArrayResize(z->map, 2));
    ActionRecord record;
    record.where = {int16_t(z->map.pixelEnd), 255};
    const int32_t marker = ScaleHitTest(z, record.where).marker;
    ASSERT_LE(0, marker);
    gMenuSettings.hotMenus = false;  // the button stays down until the pointer is over the color
    KeysInMenu({XK_Escape}, [] {
        const WindHandle colors = MenuGetWindow(MenuMgrGetMenu(kColorMenu));
        if (colors) SendButton(colors, ButtonRelease, 149, 72);
    });
    uint32_t reply = 0;
    EXPECT_TRUE(DoScaleMenuItem(z, kMarkerColorItem, record, &reply));
    EXPECT_EQ(0x00DAFFu, *ScaleMarkerColorPtr(z, marker));
    gMenuSettings = {};
}

// The boxes at the ends of the ramp have the colors of the values beyond.
TEST_F(GraphMenusThreadTest, AColorFromABoxBesideTheRampShowsInTheImage) {
    Scale* const z =
        AddScale(graph, {0, 251, 120, 268}, kScaleFlags | Scale::kColorScale | Scale::kHasMarkers, kZScalePart);
    ASSERT_EQ(3, SyncScaleTables(graph));
    ASSERT_EQ(0, BuildColorTable(graph));
    constexpr Rect kPlace = {100, 252, 110, 266};
    auto* const box = AddPart<StdColor>(z, kColorBoxClass, kColorBelowPart, kPlace);
    box->typeDesc = AddTypeToVI(box->heap, GetUInt32TDR());
    AddPart<Cosmetic>(box, kCosmeticClass, kColorSwatchPart, kPlace);
    gMenuSettings.hotMenus = false;  // the button stays down until the pointer is over the color
    const std::function<void()> pick = [] {
        SendButton(MenuGetWindow(MenuMgrGetMenu(kColorMenu)), ButtonRelease, 149, 72);
    };
    for (const bool ofProgram : {false, true}) {
        if (ofProgram) SetColorTable(graph, std::vector<uint32_t>(kIntensityColors).data(), kIntensityColors);
        WhileMenuIsOpen(pick);
        NewDoEventContext context;
        ActionRecord record;
        ASSERT_TRUE(ObjBuildDoitPath(box, {}));
        EXPECT_FALSE(panel->Doit(context.First(), kPopUpClickAction, record) & kReplyValueChanged) << "of the graph";
        EXPECT_EQ(0x00DAFFu, ColorTableOf(graph)[0]) << ofProgram;
        EXPECT_EQ(0x00DAFFu, z->map.belowColour) << ofProgram;
    }
    gMenuSettings = {};
}

TEST_F(GraphMenusThreadTest, ItsImageIsSavedWhereTheUserSays) {
    constexpr int32_t kImage = 1179;
    const TempFolder folder;
    static std::string file;
    file = folder / "g.bmp";
    const auto answer = [](uint64_t, uint64_t, uint64_t, uint64_t) {
        enum Item : int32_t { kClipboard = 5, kFile, kPath };
        auto* const dialog = reinterpret_cast<ObjectHeap*>(WGetRefCon(WActiveDocWind(0)));
        const AutoPath path(PathRef(file, PathRefFormatUnix()));
        Path its = path;
        DlgSetRadioGroup(dialog, kClipboard, kFile, kFile);
        DlgSetCtrlVal(dialog, kPath, kPathValue, &its);
        ::SendKey(WActiveDocWind(0), XK_Return);
    };
    // The key would press the dialog's usual button if it came before the rest of the answer.
    const auto isNotOpen = [](uint64_t panel, uint64_t, uint64_t, uint64_t) {
        const WindHandle front = WActiveDocWind(0);
        return !front || front == reinterpret_cast<WindHandle>(panel);
    };
    PostUserProcEvent(answer, reinterpret_cast<uint64_t>(window), 0, 0, 0, false, isNotOpen);
    Choose(kImage);
    EXPECT_EQ("BM", folder.Read("g.bmp").substr(0, 2));
}

}  // namespace
