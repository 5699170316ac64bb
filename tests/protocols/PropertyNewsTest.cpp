// What a program has changed on its panel shows on those of its viewers, whenever they have come.
#include "QXManager/Fonts.h"
#include "XServer.h"
#include "controls/ArrayOnPanel.h"
#include "controls/Boolean.h"
#include "controls/Numeric.h"
#include "controls/Ring.h"
#include "controls/TabPages.h"
#include "graphs/Graph.h"
#include "graphs/GraphInMemory.h"
#include "heapobjs/Above.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/MultiLabel.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/PropCallHelper.h"
#include "heapobjs/RectText.h"
#include "mgcore/StringUtils.h"
#include "panel/PanelLoading.h"
#include "panel/TextOnPanel.h"
#include "protocols/PropertyNews.h"
#include "protocols/ServedPanels.h"
#include "server/Above.h"
#include "server/MethodCalls.h"
#include "tables/Listbox.h"
#include "tables/TableControl.h"
#include "tables/Tree.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDNumeric.h"
#include "translation/ObjectStringsImport.h"
#include "typedesc/Table.h"
#include "vi/Above.h"
#include "windows/Windows.h"

namespace {

// Plays both sides with two VIs: vi is the program's, and copy stands for the panel on the
// viewer's screen. A test adds the same control to both, writes properties to the one on vi, lets
// a viewer come, and runs the calls he receives on copy. Then the copy must look like the
// original, or show what the test expects.
class PropertyNewsThreadTest : public ServedPanelsThreadTest {
protected:
    PropertyNewsThreadTest() {
        EXPECT_TRUE(StartXServer());
        EXPECT_TRUE(WStartUserInterface());
        copyRef = Open("copy.vi");
        copy = ResolveVIRef(copyRef)->VI();
        for (VirtualInstrument* const one : {vi, copy}) EXPECT_EQ(0, LoadPanelHeap(*one));
    }
    ~PropertyNewsThreadTest() override { EXPECT_EQ(0, VIRefRelease(copyRef)); }

    template <class T>
    struct Both {
        T *here, *there;  // on the program's panel, and on the viewer's
    };
    static SuperCluster* PanelOf(const VirtualInstrument& its) {
        return static_cast<SuperCluster*>(HeapExtension(its.GetFPHeap())->root);
    }
    template <class T>
    Both<T> Add(int32_t classId, const TDImpPtr& type) {
        const auto add = [&](const VirtualInstrument& to) {
            return AddControl<T>(PanelOf(to), classId, type, {10, 10, 90, 190});
        };
        const Both<T> made = {add(*vi), add(*copy)};
        // A call names its object by uid, so both panels must have given out the same one. That
        // holds as long as a test adds the same objects to both in the same order.
        EXPECT_EQ(made.here->uid, made.there->uid);
        return made;
    }
    static Held<QXObjRef> RefOf(BasicObject* object) {
        uint32_t made = 0;
        EXPECT_EQ(0, GetObjRefnum(object, 0, -1, 0, nullptr, &made));
        return ResolveQXObjRef(made);
    }
    // As a node of the program: all in one request. A path leads through the first id to the second one.
    struct Written {
        // One id is a property of the object itself; with two, the first leads to a part and the
        // second is that part's property.
        std::vector<uint32_t> ids;
        QXDataPtr value;
    };
    static void Write(BasicObject* object, const std::vector<Written>& all) {
        std::vector<PropEntry> entries(all.size());
        std::vector<std::vector<uint32_t>> paths(all.size());
        for (size_t i = 0; i < all.size(); i++) {
            const std::vector<uint32_t>& ids = all[i].ids;
            // A path is its length and then its ids: {kPlot, kColor} becomes 2, kPlot, kColor. The
            // entries keep bare pointers into paths and into the callers' values, so both must
            // stay unchanged until the request has returned.
            paths[i] = {uint32_t(ids.size())};
            paths[i].insert(paths[i].end(), ids.begin(), ids.end());
            entries[i].flags = ids.size() > 1 ? uint32_t{PropEntry::kHasPath} : 0;
            entries[i].id = ids.size() > 1 ? UINT32_MAX : ids[0];  // it means nothing beside a path
            entries[i].path = reinterpret_cast<PropPath*>(paths[i].data());
            entries[i].type = all[i].value.type;
            entries[i].data = all[i].value.data;
        }
        VectorRequest request;
        request.entries = entries.data();
        request.count = int32_t(entries.size());
        const Held<QXObjRef> ref = RefOf(object);
        EXPECT_EQ(0, ref->owner->ObjAttrVector(*ref, request)) << request.errorIndex;
    }
    // Points at the caller's variable instead of copying it, so the variable must outlive the
    // Write. Entries that share one variable would share its last value too.
    static QXDataPtr Number(int32_t& value) { return {GetInt32TDR(), &value}; }
    static void Set(BasicObject* object, const std::vector<uint32_t>& ids, double value) {
        Write(object, {{ids, {GetFloat64TDR(), &value}}});
    }
    static void Set(BasicObject* object, const std::vector<uint32_t>& ids, const std::string& text) {
        // value owns the text and lives until Write has returned.
        QXLocalValue value(GetStringTDR());
        EXPECT_EQ(0, value.SetString(text));
        Write(object, {{ids, value}});
    }
    static double Get(BasicObject* object, const std::vector<uint32_t>& ids) {
        PropRequest request(GetFloat64TDR());
        request.Read(object, ids);
        EXPECT_EQ(0, request.error);
        return request.value.GetDouble();
    }
    // Puts a space after each text, the last one included, which is why the expected strings end
    // in one.
    static std::string TextsOf(BasicObject* object, uint32_t id) {
        PropRequest request(MakeArrayTD(1, GetStringTDR()));
        request.Read(object, {id});
        std::string all, one;
        for (int32_t i = 0; i < request.value.ArrayElementCount(); i++) {
            EXPECT_EQ(0, request.value.Element(i).GetString(&one));
            all += one + " ";
        }
        return all;
    }

    // Somebody comes, and all that he is told is done on the copy. hasValues is called when the values come.
    void Visit(const std::function<void()>& hasValues = [] {}) {
        PanelViewer viewer(PumpFor);
        viewer.Greet();
        viewer.Send(kFPClientRequestVI, 0, std::make_shared<FPName>("loop.vi"));
        viewer.Send(kFPClientDownloadVIAck, viewer.ReadUntil(kFPDownloadVI).viKey);
        for (;;) {
            // Reads message by message, unlike ReadUntil, because the calls on the way must be run
            // in the order they come. So the acknowledgements have to be sent here as well. The
            // VI's state ends the round, and so does a closed connection.
            const FPMsgInfo message = viewer.Read();
            if (message.number % 5 == 0) viewer.Send(kFPReceivedMsgSeqNoAck, 0, nullptr, message.number);
            if (message.opCode == kFPServerSetVIState || message.opCode == kFPOpCodes) break;
            // A test can use this moment to let the copy grow as arriving values would make it
            // grow.
            if (message.opCode == kFPServerScheduleUpdateDCODisplay) hasValues();
            if (message.opCode == kFPServerDoDDOAttrCall) {
                EXPECT_EQ(0, RunPropertyCall(*copy, message.As<FPPropertyCall>()));
            }
        }
    }

    OpenTable table;
    uint32_t copyRef = 0;
    VirtualInstrument* copy = nullptr;
};

TEST_F(PropertyNewsThreadTest, WhoComesLaterSeesEachPlotInItsColor) {
    constexpr uint32_t kActivePlot = 0x6343403, kPlot = 0x6343404, kColor = 0x632B401;
    const auto graph = Add<StdGraph>(kGraphClass, MakeArrayTD(2, GetFloat64TDR()));
    const auto setPlots = [](StdGraph* of, size_t count) {
        EXPECT_EQ(0, EnsureGraphData(of));
        SetGraphList(&of->graphData->plots, std::vector<PlotData>(count));
    };
    setPlots(graph.here, 3);
    // The copy has a single plot when the viewer comes. Colors for plots 1 and 2 can find their
    // plots only once the values are there, so they must be told after them.
    setPlots(graph.there, 1);
    int32_t plots[] = {0, 1, 2, 1}, colors[] = {0xFF0000, 0x00FF00, 0x0000FF};
    std::vector<Written> all;
    // Each color goes to the plot that was made active just before: red to 0, green to 1, blue to
    // 2. If just the last active plot were remembered, the three colors would all land on plot 1.
    for (int i = 0; i < 3; i++) {
        all.push_back({{kActivePlot}, Number(plots[i])});
        all.push_back({{kPlot, kColor}, Number(colors[i])});
    }
    all.push_back({{kActivePlot}, Number(plots[3])});
    Write(graph.here, all);
    // The copy gets its three plots when the values come, not sooner.
    Visit([&] { setPlots(graph.there, 3); });
    for (int i = 0; i < 3; i++) EXPECT_EQ(uint32_t(colors[i]), ItemAt(graph.there->graphData->plots, i)->color) << i;
    for (const StdGraph* const one : {graph.here, graph.there}) EXPECT_EQ(1, one->activePlot);
}

// Its user has moved the other one, which only he sees.
TEST_F(PropertyNewsThreadTest, WhatAProgramWritesToOneCursorStaysThere) {
    constexpr uint32_t kActiveCursor = 0x6343405, kCursor = 0x6343406, kColor = 0x632C001;
    const auto graph = Add<StdGraph>(kGraphClass, MakeArrayTD(2, GetFloat64TDR()));
    for (StdGraph* const one : {graph.here, graph.there}) {
        EXPECT_EQ(0, EnsureGraphData(one));
        SetGraphList(&one->graphData->cursors, std::vector<CursorData>(3));
    }
    int32_t second = 1, red = 0xFF0000, third = 2;
    Write(graph.here,
          {{{kActiveCursor}, Number(second)}, {{kCursor, kColor}, Number(red)}, {{kActiveCursor}, Number(third)}});
    // These colors are set in the fields, past the properties, so no program has written them. The
    // viewer must not be told of them: his cursors 0 and 2 keep the color 0, and cursor 1 alone
    // turns red.
    ItemAt(graph.here->graphData->cursors, 0)->color = ItemAt(graph.here->graphData->cursors, 2)->color = 0x00FF00;
    Visit();
    for (int i = 0; i < 3; i++)
        EXPECT_EQ(i == 1 ? 0xFF0000u : 0u, ItemAt(graph.there->graphData->cursors, i)->color) << i;
    // The cursor that was made active last is told too, although nothing was written to it
    // afterwards.
    EXPECT_EQ(2, graph.there->graphData->activeCursor);
}

// Limits mean something else in another unit, and items must be there before they can be disabled.
TEST_F(PropertyNewsThreadTest, WhoComesLaterSeesWhatDependsOnOtherProperties) {
    constexpr uint32_t kMinimum = 0x633B005, kMaximum = 0x633B006, kUnit = 0x633B00A, kText = 0x632D800;
    constexpr uint32_t kNames = 0x633C807, kDisabled = 0x633C808, kTextOfItem = 0x633C812;
    constexpr uint32_t kItemsOfList = 0x6337409, kDisabledOfList = 0x633740B;
    constexpr uint32_t kTextOfButton = 0x6333806, kTexts = 0x6333804, kHasSeveralTexts = 0x633380A;
    constexpr uint32_t kYScale = 0x6341C0C, kEnd = 0x632F006, kMultiplier = 0x6330803;
    constexpr uint32_t kXScale = 0x6341C0B, kCursor = 0x6343406, kY = 0x632C00B;
    constexpr Rect kPlace = {10, 10, 30, 90};
    // Whatever the two panels have had from the start is built on both; what the program changes
    // later is written to here alone.
    const auto forBoth = [](const auto& pair, const auto& work) {
        work(pair.here);
        work(pair.there);
    };
    const auto addTexts = [&](const auto& pair, int16_t partID, const std::vector<const char*>& texts) {
        forBoth(pair, [&](Grouper* control) {
            auto* const text = static_cast<MultiLabel*>(AddText(control, partID, kPlace, 0, kMultiLabelClass));
            EXPECT_EQ(0, CPStrSetEmptyCount(&text->buf, int32_t(texts.size())));
            for (int32_t i = 0; i < int32_t(texts.size()); i++) EXPECT_EQ(0, text->SetEntry(i, texts[size_t(i)]));
        });
    };
    const TDImpPtr metres = MakeNumericTD(kTCFloat64);
    const TDUnitsImpPtr units(new TDUnitsImp);
    units->SetUnit(3, 1);
    metres.SetUnits(units);
    const auto length = Add<StdNumeric>(kNumericClass, metres.Canonical());
    forBoth(length, [&](StdNumeric* one) {
        EXPECT_EQ(0, AddText(one, kUnitLabelPart, kPlace)->SetText(reinterpret_cast<const uint8_t*>("m"), 1));
        EXPECT_EQ(0, one->InspectState());
    });
    // The limits 0 and 2 are written while the unit is m, and then the unit becomes mm. Told in
    // this order, the maximum is converted and reads 2000 at the viewer. Told after the unit, the
    // same 2 would mean 2 mm.
    Set(length.here, {kMinimum}, 0);
    Set(length.here, {kMaximum}, 2);
    Set(length.here, {kUnit, kText}, "mm");

    const auto number = Add<StdNumeric>(kNumericClass, GetFloat64TDR());
    forBoth(number, [](StdNumeric* one) {
        EXPECT_EQ(0, one->InspectState());
        // Both sides begin with a maximum of 10, so a minimum of 50 does not fit until the new
        // maximum is there.
        one->GetRangeItem(StdNumeric::kMaximum).SetDouble(10);
    });
    // The last values are a minimum of 50 and a maximum of 100, and each limit is written twice.
    // The viewer must end with this pair, whatever steps led to it.
    const std::pair<uint32_t, double> limits[] = {{kMinimum, 1}, {kMaximum, 5}, {kMaximum, 100}, {kMinimum, 50}};
    for (const auto& [which, limit] : limits) Set(number.here, {which}, limit);

    const auto ring = Add<StdRing>(kRingClass, GetInt32TDR());
    addTexts(ring, kRingTextPart, {"a", "b"});
    const QXLocalValue none(MakeArrayTD(1, GetInt32TDR())), last(none.type), names(MakeArrayTD(1, GetStringTDR()));
    const int32_t items[] = {2, 3};
    EXPECT_EQ(0, QXDataPtr(last).SetNumericArray(kTCInt32, items, 2));
    EXPECT_EQ(0, QXDataPtr(names).SetArraySize(4));
    for (int32_t i = 0; i < 4; i++) EXPECT_EQ(0, names.Element(i).SetString(std::string(1, char('p' + i))));
    // The disabled items are written before the names and again after them. Items 2 and 3 do not
    // exist in a ring of "a" and "b", so the second writing must be told after the four names,
    // even though the property itself was first written before them.
    Write(ring.here, {{{kDisabled}, none}, {{kNames}, names}, {{kDisabled}, last}});
    const auto list = Add<Listbox>(kListboxControlClass, GetInt32TDR());
    // The same order for a listbox, where the items are another property and a disabled item shows
    // as one that cannot be selected.
    Write(list.here, {{{kDisabledOfList}, none}, {{kItemsOfList}, names}, {{kDisabledOfList}, last}});

    const auto renamed = Add<StdRing>(kRingClass, GetInt32TDR());
    addTexts(renamed, kRingTextPart, {"a", "b", "c"});
    EXPECT_EQ(0, renamed.here->InspectState());
    *static_cast<int32_t*>(renamed.here->owner->DataPtr(renamed.here, 0)) = 2;
    // The ring's value picks the item whose text is written, here the third. The value was set on
    // this side alone, so the viewer must be told which item is meant, not just its new text.
    Set(renamed.here, {kTextOfItem, kText}, "third");

    const auto button = Add<StdBool>(kBooleanClass, GetBooleanTDR());
    addTexts(button, kButtonTextPart, {"OFF", "ON", "ON", "OFF"});
    // The first text is shown while the button is off, so "Start" replaces "OFF".
    Set(button.here, {kTextOfButton, kText}, "Start");
    // The value and the index of the shown text are both set by hand, so that the next text goes
    // to the second entry. "Stop" then replaces "ON", and the list begins with "Start Stop".
    static_cast<MultiLabel*>(FindPart(button.here, kButtonTextPart))->index = 1;
    *static_cast<uint8_t*>(button.here->owner->DataPtr(button.here, 0)) = 1;
    Set(FindPart(button.here, kButtonTextPart), {kText}, "Stop");  // by a reference to the text

    const auto plain = Add<StdBool>(kBooleanClass, GetBooleanTDR());
    addTexts(plain, kButtonTextPart, {"Go"});
    uint8_t several = 1;
    const QXLocalValue goOrHalt(names.type);
    EXPECT_EQ(0, QXDataPtr(goOrHalt).SetArraySize(2));
    for (int32_t i = 0; i < 2; i++) EXPECT_EQ(0, goOrHalt.Element(i).SetString(i ? "Halt" : "Go"));
    // The button begins with one text. It must learn that it has several before it gets "Go" and
    // "Halt"; the list then reads as four texts, the pair twice.
    Write(plain.here, {{{kHasSeveralTexts}, {GetBooleanTDR(), &several}}, {{kTexts}, goOrHalt}});

    const auto graph = Add<StdGraph>(kGraphClass, MakeArrayTD(2, GetFloat64TDR()));
    forBoth(graph, [](StdGraph* one) {
        one->graphType = kXYGraph;
        EXPECT_EQ(0, EnsureGraphData(one));
        std::vector<ScaleAttrEntry> rows(2);
        for (const int16_t id : {kXScalePart, kYScalePart}) {
            AddPart<Scale>(one, kScaleClass, id, kPlace)->map = ScaleMap();
            // The comparison gives 0 for the X scale and 1 for the Y scale, so each row is found
            // by its part.
            rows[id == kYScalePart].partID = id;
        }
        SetGraphList(&one->graphData->scales, rows);
        SetGraphList(&one->graphData->cursors, std::vector<CursorData>(1));
    });
    // On the Y scale the end is written before the multiplier, so 5 turns into 5 times 1000, which
    // is 5000. On the X scale the multiplier comes first and the end of 7000 stays as written. One
    // fixed order for both scales would get one of them wrong.
    Set(graph.here, {kYScale, kEnd}, 5);
    Set(graph.here, {kYScale, kMultiplier}, 1000);
    // Written when the multiplier of the Y scale is already 1000, so the viewer must find the
    // cursor at 3000 and not at a multiple of it.
    Set(graph.here, {kCursor, kY}, 3000);
    Set(graph.here, {kXScale, kMultiplier}, 1000);
    Set(FindPart(graph.here, kXScalePart), {kEnd}, 7000);  // by a reference to the scale

    Visit();
    // Read from the copy, which has seen nothing but the calls that came to the viewer.
    EXPECT_DOUBLE_EQ(2000, Get(length.there, {kMaximum}));
    EXPECT_EQ(50, Get(number.there, {kMinimum}));
    EXPECT_EQ(100, Get(number.there, {kMaximum}));
    EXPECT_EQ("p q r s ", TextsOf(ring.there, kNames));
    for (int32_t i = 0; i < 4; i++) {
        EXPECT_EQ(i > 1, ring.there->RingItemDisabled(i)) << i;
        EXPECT_EQ(i < 2, list.there->IsSelectable(i)) << i;
    }
    EXPECT_EQ("a b third ", TextsOf(renamed.there, kNames));
    // The two buttons are compared as a whole first, because texts that nobody wrote to must agree
    // as well.
    EXPECT_EQ(TextsOf(button.here, kTexts), TextsOf(button.there, kTexts));
    EXPECT_EQ(0u, TextsOf(button.there, kTexts).find("Start Stop "));
    EXPECT_EQ("Go Halt Go Halt ", TextsOf(plain.there, kTexts));
    EXPECT_EQ(5000, Get(graph.there, {kYScale, kEnd}));
    EXPECT_EQ(7000, Get(graph.there, {kXScale, kEnd}));
    EXPECT_EQ(3000, Get(graph.there, {kCursor, kY}));
}

// Pages take along what lies on them, and a plot area that grows moves the scales.
TEST_F(PropertyNewsThreadTest, WhoComesLaterSeesWhatWasMovedInItsPlace) {
    constexpr uint32_t kLeft = 0x632A801, kYScale = 0x6341C0C, kPlotWidth = 0x6341C01, kLegendLeft = 0x634280B;
    constexpr Rect kPages = {10, 10, 90, 190}, kPlots = {10, 50, 80, 180}, kScale = {10, 20, 80, 50};
    const Both<TabControl> tabs = {AddTabPages(PanelOf(*vi), GetUInt32TDR(), kPages),
                                   AddTabPages(PanelOf(*copy), GetUInt32TDR(), kPages)};
    const auto number = Add<StdNumeric>(kNumericClass, GetFloat64TDR());
    for (const auto& [its, pages] : {std::pair{number.here, tabs.here}, {number.there, tabs.there}}) {
        AddPart<Cosmetic>(its, kCosmeticClass, kFramePart, its->bounds);
        // Moves the control from the pane to the first page: out of the pane's list, a new owner,
        // into the page's list. Owner and list have to agree, or the page would not take the
        // control along.
        EXPECT_TRUE(ObjListRemove(PanelOf(*HeapGetVI(its->heap))->GetPane()->zPlaneList, its->owner));
        its->owner->owner = pages->PageAt(0);
        EXPECT_EQ(0, ObjListInsert(&pages->PageAt(0)->zPlaneList, its->owner, ObjList::kAtEnd));
    }
    int32_t left = 40, leftOnPage = 70, leftOfScale = 30, width = 200, leftOfLegend = 300;
    // The tabs move first and take the number with them, then the number gets its own place at 70.
    // Told the other way round, the move of the tabs would carry it away from 70 again.
    Write(tabs.here, {{{kLeft}, Number(left)}});
    Write(number.here, {{{kLeft}, Number(leftOnPage)}});

    const auto chart = Add<StdGraph>(kGraphClass, GetFloat64TDR());
    for (StdGraph* const one : {chart.here, chart.there}) {
        constexpr int16_t kWithAllEdges = 0xF0;
        one->graphType = kSweepChart;
        EXPECT_EQ(0, EnsureGraphData(one));
        SetGraphList(&one->graphData->plots, std::vector<PlotData>(1));
        AddPart<Scale>(one, kScaleClass, kYScalePart, kScale)->map = ScaleMap();
        auto* const area = AddPart<Cosmetic>(one, kCosmeticClass, kContentPart, kPlots);
        // The content part follows the frame with its edges, so that a change of size has an
        // effect on the parts around it.
        area->masterPart = kFramePart;
        area->howGrow = kWithAllEdges;
        AddPart<Cosmetic>(one, kCosmeticClass, kFramePart, {10, 10, 90, 190});
        AddPart<IndexArray>(one, kArrayClass, kPlotLegendPart, {10, 200, 30, 260});
        std::vector<ScaleAttrEntry> rows(1);
        rows[0].partID = kYScalePart;
        SetGraphList(&one->graphData->scales, rows);
    }
    // The width of the plot area moves the scale, so the scale's own place of 30 has to be told
    // after the width. The legend's place comes before the width, and what the wider area does to
    // it must happen at the viewer too.
    Write(chart.here, {{{kLeft}, Number(left)},
                       {{kLegendLeft}, Number(leftOfLegend)},
                       {{kPlotWidth}, Number(width)},
                       {{kYScale, kLeft}, Number(leftOfScale)}});

    // A control begins at its name, as long as that shows.
    constexpr uint32_t kName = 0x6332005, kIsVisible = 0x632CC06;
    const Both<StdNumeric> named[] = {Add<StdNumeric>(kNumericClass, GetFloat64TDR()),
                                      Add<StdNumeric>(kNumericClass, GetFloat64TDR())};
    for (StdNumeric* const one : {named[0].here, named[0].there, named[1].here, named[1].there}) {
        AddText(one, kLabelPart, {10, 10, 30, 50});
        AddPart<Cosmetic>(one, kCosmeticClass, kFramePart, {10, 60, 30, 150});
    }
    uint8_t isVisible = 0;
    // The two controls get the same left of 40, but the first is moved while its name still shows
    // and the second after its name is hidden. The left then belongs to the name in one case and
    // to the frame in the other, so the order decides where the frame ends up.
    Write(named[0].here, {{{kLeft}, Number(left)}, {{kName, kIsVisible}, {GetBooleanTDR(), &isVisible}}});
    Write(FindPart(named[1].here, kLabelPart), {{{kIsVisible}, {GetBooleanTDR(), &isVisible}}});  // by a reference
    Write(named[1].here, {{{kLeft}, Number(left)}});

    Visit();
    // Compared as texts, so that a failure prints both rectangles.
    for (const auto& [here, there] : {number, named[0], named[1]})
        EXPECT_EQ(::Text(here->bounds), ::Text(there->bounds));
    for (const int32_t id : {kContentPart, kYScalePart, kPlotLegendPart})
        EXPECT_EQ(::Text(FindPart(chart.here, id)->bounds), ::Text(FindPart(chart.there, id)->bounds)) << id;
}

TEST_F(PropertyNewsThreadTest, WhoComesLaterSeesSingleWordsInTheirColor) {
    constexpr uint32_t kText = 0x6332005, kStart = 0x632D803, kEnd = 0x632D804, kColor = 0x632D80D;
    const auto number = Add<StdNumeric>(kNumericClass, GetFloat64TDR());
    for (StdNumeric* const one : {number.here, number.there})
        EXPECT_EQ(0,
                  AddText(one, kLabelPart, {10, 10, 30, 90})->SetText(reinterpret_cast<const uint8_t*>("not now"), 7));
    // In "not now" the characters from 4 up to 7 are the word "now". The selection is set to them,
    // colored red and then emptied again with 0 and 0.
    int32_t start = 4, end = 7, red = 0xFF0000, none = 0;
    // The color holds for what is selected at that moment. If just the last start and end were
    // told, the color would meet an empty selection and the word would stay black.
    Write(number.here, {{{kText, kStart}, Number(start)},
                        {{kText, kEnd}, Number(end)},
                        {{kText, kColor}, Number(red)},
                        {{kText, kStart}, Number(none)},
                        {{kText, kEnd}, Number(none)}});
    Visit();
    TextRecord* const text = static_cast<Label*>(FindPart(number.there, kLabelPart))->textRec;
    // Two runs: the first four characters in the old color, and red from 4 on.
    ASSERT_EQ(2, TGetRunCount(text));
    for (int32_t i = 0; i < 2; i++) {
        int32_t font, first, last;
        uint32_t color;
        TGetRun(text, i, &font, &color, &first, &last);
        EXPECT_EQ(i ? 0xFF0000u : 0u, color);
        EXPECT_EQ(i ? 4 : 0, first);
    }
    // The selection was a means of the program, and the viewer must not be left with it.
    EXPECT_FALSE(TGetSelection(text, nullptr, nullptr));
}

TEST_F(PropertyNewsThreadTest, WhoComesLaterSeesTheCellsOfATableAsTheyAre) {
    constexpr uint32_t kActiveCell = 0x633800F, kTextColor = 0x6338010, kBackColor = 0x6338011, kIsBold = 0x6338029;
    const auto its = Add<TableControl>(kTableControlClass, MakeArrayTD(2, GetStringTDR()));
    // The yellow first cell is on both sides from the beginning, so the viewer has something that
    // the white of the whole table must cover.
    for (TableControl* const one : {its.here, its.there}) {  // both were saved so
        CellLook yellow;
        yellow.cells = {0, 0};
        yellow.attributes = kCellBackColor;
        yellow.backColor = 0xFFFF00;
        one->Cells().looks.Set(yellow);
    }
    const auto write = [&](CellIndex cells, uint32_t property, int32_t value) {
        const QXLocalValue place((MakeClusterTD() << GetInt32TDR() << GetInt32TDR()).Canonical());
        CellToValue(cells, place);
        // The active cell and the property go in one request, as the property acts on the cell
        // named before it. kEveryIndex stands for a whole row, a whole column or both.
        Write(its.here, {{{kActiveCell}, place}, {{property}, Number(value)}});
    };
    // The later write wins where two overlap: everything is white, column 2 has blue text, row 1
    // is red, and cell 1, 1 is white again.
    write({kEveryIndex, kEveryIndex}, kBackColor, 0xFFFFFF);
    write({kEveryIndex, 2}, kTextColor, 0x0000FF);
    write({1, kEveryIndex}, kBackColor, 0xFF0000);
    write({1, 1}, kBackColor, 0xFFFFFF);
    write({3, 1}, kIsBold, 1);
    // The looks move down by one row after they were written. What was said of row 1 must be seen
    // in row 2 at the viewer, although he is told the old writes only now.
    its.here->Cells().looks.Move({0, 0}, 1, 0);  // a row comes in front of them
    Visit();
    const struct {
        // Cell 2, 2 is where the red row meets the blue column and needs both. Cell 2, 1 is the
        // white exception in that row, and row 0 is the new one.
        CellIndex cell;
        uint32_t back, text;
    } cells[] = {{{0, 0}, 0xFFFFFF, 0}, {{1, 0}, 0xFFFFFF, 0},        {{2, 0}, 0xFF0000, 0},
                 {{2, 1}, 0xFFFFFF, 0}, {{2, 2}, 0xFF0000, 0x0000FF}, {{3, 2}, 0xFFFFFF, 0x0000FF}};
    for (const auto& [cell, back, text] : cells) {
        const CellLook look = its.there->Cells().looks.At(cell);
        EXPECT_EQ(back, look.backColor) << cell.row << ", " << cell.col;
        EXPECT_EQ(text, look.textColor) << cell.row << ", " << cell.col;
    }
    const auto weight = [&](CellIndex cell) {
        int16_t out = 0;
        TGetFontInfo(its.there->Cells().looks.At(cell).font, nullptr, nullptr, nullptr, &out);
        return out;
    };
    // Bold was written to row 3 and has moved to row 4, so the font there must be the heavier one.
    EXPECT_LT(weight({3, 1}), weight({4, 1}));
    // The active cell stays as it was last written; the new row does not move it.
    for (const TableControl* const one : {its.here, its.there}) EXPECT_EQ((CellIndex{3, 1}), one->activeCell);
}

// A program has imported them, in its user's language.
TEST_F(PropertyNewsThreadTest, ViewersSeeTranslatedTexts) {
    constexpr uint32_t kNames = 0x633C807;
    constexpr Rect kPages = {10, 10, 90, 190}, kText = {10, 10, 30, 90};
    const auto ring = Add<StdRing>(kRingClass, GetInt32TDR());
    const Both<TabControl> tabs = {AddTabPages(PanelOf(*vi), GetUInt32TDR(), kPages),
                                   AddTabPages(PanelOf(*copy), GetUInt32TDR(), kPages)};
    Label* captions[2];
    // isThere also serves as the index into captions, 0 for the program's panel and 1 for the
    // viewer's.
    for (const bool isThere : {false, true}) {
        StdRing* const its = isThere ? ring.there : ring.here;
        captions[isThere] = AddText(its, kCaptionPart, kText);
        auto* const items = static_cast<MultiLabel*>(AddText(its, kRingTextPart, kText, 0, kMultiLabelClass));
        EXPECT_EQ(0, CPStrSetEmptyCount(&items->buf, 2));
        for (PageInfo& page : (isThere ? tabs.there : tabs.here)->Pages()) page.flags |= PageInfo::kOwnCaption;
    }
    std::string pages;
    // One caption for each page the tabs have, so the file fits however many AddTabPages makes.
    for (size_t i = 0; i < tabs.here->Pages().size(); i++) pages += "<STRING>Seite</STRING>";
    const VIStringsFile file("<VI name=\"a\"><CONTENT><CONTROL ID=" + std::to_string(kRingClass) +
                             " name=\"\"><PARTS><PART ID=" + std::to_string(kCaptionPart) +
                             "><LABEL><STEXT>Farbe</STEXT></LABEL></PART><PART ID=" + std::to_string(kRingTextPart) +
                             "><MLABEL><STRINGS><STRING>rot</STRING><STRING>blau</STRING></STRINGS></MLABEL></PART>"
                             "</PARTS></CONTROL><CONTROL ID=" +
                             std::to_string(kTabControlClass) + " name=\"\"><PRIV><PAGE_CAPTIONS>" + pages +
                             "</PAGE_CAPTIONS></PRIV></CONTROL></CONTENT></VI>");
    {
        // This viewer is there before the import, so he must be told at once. He hangs up at the
        // end of the block, before the next one comes.
        PanelViewer viewer(PumpFor);
        Attach(viewer);
        EXPECT_TRUE(ImportPanelStrings(vi->GetFPHeap(), *file.Section("a").Child("CONTENT")));
        EXPECT_EQ(0, RunPropertyCall(*copy, Next<FPPropertyCall>(viewer, kFPServerDoDDOAttrCall)));
        EXPECT_EQ("Farbe", LStrHandleToStdString(captions[1]->GetText())) << "he is there already";
    }
    // A later viewer must get the imported texts as well, though no program wrote them as
    // properties.
    Visit();
    EXPECT_EQ("rot blau ", TextsOf(ring.there, kNames));
    EXPECT_EQ("Seite", tabs.there->Pages().back().caption);
}

TEST_F(PropertyNewsThreadTest, WhoComesLaterSeesTheItemsOfATree) {
    constexpr uint32_t kRemove = 0x756A3803, kAppend = 0x756A3805, kOpen = 0x756A3806;
    constexpr uint32_t kActiveTag = 0x756A3C0D, kBackColor = 0x756A3C14, kIsDisabled = 0x756A3C0F;
    const auto its = Add<Tree>(kTreeClass, GetStringTDR());
    for (Tree* const one : {its.here, its.there}) one->InsertItem(0, {{"old"}, "", 0, 0, false});
    const auto call = [&](uint32_t method, const std::string& text, int32_t value) {
        QXLocalValue tag(GetStringTDR());
        EXPECT_EQ(0, tag.SetString(text));
        // The parameters are an empty one, the tag and the value. Appending has two more empty
        // ones between them: after resize(4) the value becomes the fifth, where it is the third
        // for the other methods.
        std::vector<MethodParameter> parameters = {{}, {tag.type, tag.data}};
        if (method == kAppend) parameters.resize(4);
        parameters.push_back({GetInt32TDR(), &value});
        CalledMethod request(method, parameters);
        const Held<QXObjRef> ref = RefOf(its.here);
        EXPECT_EQ(0, ref->owner->ObjDoMethod(*ref, request));
    };
    // After these calls the tree has three items: fruit, apple below it at level 1, and corn.
    // Opening with 0 closes fruit, so its flags become kClosed.
    call(kRemove, "", 1);
    call(kAppend, "fruit", 0);
    call(kAppend, "apple", 1);
    call(kAppend, "corn", 0);
    call(kOpen, "fruit", 0);
    QXLocalValue tag(GetStringTDR());
    EXPECT_EQ(0, tag.SetString("apple"));
    int32_t red = 0xFF0000;
    uint8_t yes = 1;
    // The tag makes apple the active item, and the color and the flag that follow belong to it
    // alone.
    Write(its.here, {{{kActiveTag}, tag}, {{kBackColor}, Number(red)}, {{kIsDisabled}, {GetBooleanTDR(), &yes}}});
    // On the second visit the copy already holds the items. The calls must lead to the same three
    // again, not to six.
    for (int i = 0; i < 2; i++) {  // he may come again
        Visit();
        const TreeItems& items = its.there->Items();
        ASSERT_EQ(3, items.Count());
        const struct {
            const char* tag;
            int32_t level;
            uint32_t flags, back;
        } expected[] = {{"fruit", 0, TreeItem::kClosed, 0xFFFFFF},
                        {"apple", 1, TreeItem::kDisabled, 0xFF0000},
                        {"corn", 0, 0, 0xFFFFFF}};
        for (int32_t item = 0; item < 3; item++) {
            EXPECT_EQ(expected[item].tag, items.At(item).tag);
            EXPECT_EQ(expected[item].tag, its.there->Data().texts.At(item, 0));
            EXPECT_EQ(expected[item].level, items.At(item).level) << item;
            EXPECT_EQ(expected[item].flags, items.At(item).flags) << item;
            // Items that got no color of their own are expected in white.
            EXPECT_EQ(expected[item].back, its.there->Cells().looks.At({item, 0}).backColor) << item;
        }
    }
}

TEST_F(PropertyNewsThreadTest, ViewersSeeWhatAProgramPointsAt) {
    constexpr uint32_t kReveal = 0x632A401;
    const auto its = Add<TableControl>(kTableControlClass, MakeArrayTD(2, GetStringTDR()));
    PanelViewer viewer(PumpFor);
    Attach(viewer);
    const auto reveal = [&] {
        CalledMethod request(kReveal, {{}});
        const Held<QXObjRef> ref = RefOf(its.here);
        EXPECT_EQ(0, ref->owner->ObjDoMethod(*ref, request));
    };
    reveal();
    const auto call = Next<FPPropertyCall>(viewer, kFPServerDoDDOAttrCall);
    // The third number of the call's id is the uid of the object it is meant for.
    EXPECT_EQ(its.here->uid, call.id[2]);
    EXPECT_EQ(0, RunPropertyCall(*copy, call));
    // The viewer reads nothing meanwhile, so messages pile up in the connection. The test needs
    // some of them still waiting, or it could not see whether the next calls are merged.
    for (uint32_t i = 0; i < 30; i++)
        EXPECT_EQ(0, viewer.connection->PostMessage(kFPServerSetControlTime, 0, std::make_shared<FPNumber>(i)));
    const uint32_t waiting = viewer.connection->CountMessages();
    EXPECT_LT(0u, waiting);
    // Twenty calls to reveal may add one message to those waiting, not twenty, since each would
    // undo the view that the one before had brought.
    for (int i = 0; i < 20; i++) reveal();
    EXPECT_EQ(waiting + 1, viewer.connection->CountMessages()) << "he would see nothing else";
    // Reading on shows that the one call left still arrives after the numbers.
    viewer.ReadUntil(kFPServerSetControlTime);
    EXPECT_EQ(its.here->uid, Next<FPPropertyCall>(viewer, kFPServerDoDDOAttrCall).id[2]);
}

TEST_F(PropertyNewsThreadTest, WhoAnswersNothingIsGivenUpWhateverAProgramColors) {
    constexpr uint32_t kColor = 0x6338011;
    constexpr int32_t kWithinTheWindow = 400;
    const auto its = Add<TableControl>(kTableControlClass, MakeArrayTD(2, GetStringTDR()));
    PanelViewer viewer(PumpFor);
    Attach(viewer);
    // The limit lies in globals that outlast the test, so the old value is kept and put back at
    // the end.
    const uint32_t usual = std::exchange(GetFPProtocolGlobals().giveUpSeconds, 1);
    int32_t colors = 0;
    // This viewer neither reads nor acknowledges. New colors keep coming all the while, and they
    // must not count as a sign of life: the connection has to close before 400 of them are
    // written.
    EXPECT_TRUE(PumpFor([&] {
        ThSleep(10);
        Write(its.here, {{{kColor}, Number(++colors)}});
        return viewer.IsClosed();
    }));
    EXPECT_GT(kWithinTheWindow, colors);
    GetFPProtocolGlobals().giveUpSeconds = usual;
}

// The line is slower than any loop.
TEST_F(PropertyNewsThreadTest, ALoopThatColorsATableLosesNoViewer) {
    constexpr uint32_t kColor = 0x6338011, kCount = 3000;
    const auto its = Add<TableControl>(kTableControlClass, MakeArrayTD(2, GetStringTDR()));
    PanelViewer viewer(PumpFor);
    Attach(viewer);
    // The engine is not pumped within this loop, so the messages gather much faster than they can
    // be sent.
    for (int32_t i = 0; i < int32_t(kCount); i++) Write(its.here, {{{kColor}, Number(i)}});
    // More than 400 messages have to leave the queue before the first acknowledgement.
    EXPECT_TRUE(PumpFor([&] { return viewer.connection->CountMessages() < kCount - 400; })) << "before he answers";
    uint32_t told = 0;
    while (told < kCount && viewer.ReadUntil(kFPServerDoDDOAttrCall).opCode == kFPServerDoDDOAttrCall) told++;
    // Each of the 3000 colors arrives; none is lost and the viewer is not given up.
    EXPECT_EQ(kCount, told);

    QXLocalValue text(GetStringTDR());  // but they must not fill the memory
    // 1 << 16 is 65536 letters, so 3000 such messages would take almost 200 million bytes. The
    // connection must stop gathering them long before: fewer than 1000 messages may be left.
    EXPECT_EQ(0, text.SetString(std::string(1 << 16, 'x')));
    const Held<QXObjRef> ref = RefOf(its.here);
    PropEntry entry;
    entry.flags = 0;
    entry.id = kColor;
    entry.type = text.type;
    entry.data = text.data;
    // Tells the viewers directly and leaves the table alone, so the text can stand under the id of
    // a color.
    for (uint32_t i = 0; i < kCount; i++) TellViewersOfProperties(*ref, &entry, 1);
    EXPECT_GT(1000u, viewer.connection->CountMessages());
}

}  // namespace
