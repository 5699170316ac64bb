// What a program has changed on its panel shows on those of its viewers, whenever they have come.
#include "QXManager/Fonts.h"
#include "XServer.h"
#include "graphs/Graph.h"
#include "graphs/GraphInMemory.h"
#include "heapobjs/Above.h"
#include "heapobjs/OHExtension.h"
#include "panel/PanelLoading.h"
#include "protocols/PropertyNews.h"
#include "protocols/ServedPanels.h"
#include "server/Above.h"
#include "server/MethodCalls.h"
#include "tables/TableControl.h"
#include "tables/Tree.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDCluster.h"
#include "typedesc/Table.h"
#include "vi/Above.h"
#include "windows/Windows.h"

namespace {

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
    template <class T>
    Both<T> Add(int32_t classId, const TDImpPtr& type) {
        const auto add = [&](const VirtualInstrument& to) {
            auto* const panel = static_cast<SuperCluster*>(HeapExtension(to.GetFPHeap())->root);
            return AddControl<T>(panel, classId, type, {10, 10, 90, 190});
        };
        const Both<T> made = {add(*vi), add(*copy)};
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
        std::vector<uint32_t> ids;
        QXDataPtr value;
    };
    static void Write(BasicObject* object, const std::vector<Written>& all) {
        std::vector<PropEntry> entries(all.size());
        std::vector<std::vector<uint32_t>> paths(all.size());
        for (size_t i = 0; i < all.size(); i++) {
            const std::vector<uint32_t>& ids = all[i].ids;
            paths[i] = {uint32_t(ids.size())};
            paths[i].insert(paths[i].end(), ids.begin(), ids.end());
            entries[i].flags = ids.size() > 1 ? uint32_t{PropEntry::kHasPath} : 0;
            entries[i].id = ids[0];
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
    static QXDataPtr Number(int32_t& value) { return {GetInt32TDR(), &value}; }

    // Somebody comes, and all that he is told is done on the copy. hasValues is called when the values come.
    void Visit(const std::function<void()>& hasValues = [] {}) {
        PanelViewer viewer(PumpFor);
        viewer.Greet();
        viewer.Send(kFPClientRequestVI, 0, std::make_shared<FPName>("loop.vi"));
        viewer.Send(kFPClientDownloadVIAck, viewer.ReadUntil(kFPDownloadVI).viKey);
        for (;;) {
            const FPMsgInfo message = viewer.Read();
            if (message.number % 5 == 0) viewer.Send(kFPReceivedMsgSeqNoAck, 0, nullptr, message.number);
            if (message.opCode == kFPServerSetVIState || message.opCode == kFPOpCodes) break;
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
    setPlots(graph.there, 1);
    int32_t plots[] = {0, 1, 2, 1}, colors[] = {0xFF0000, 0x00FF00, 0x0000FF};
    std::vector<Written> all;
    for (int i = 0; i < 3; i++) {
        all.push_back({{kActivePlot}, Number(plots[i])});
        all.push_back({{kPlot, kColor}, Number(colors[i])});
    }
    all.push_back({{kActivePlot}, Number(plots[3])});
    Write(graph.here, all);
    Visit([&] { setPlots(graph.there, 3); });
    for (int i = 0; i < 3; i++) EXPECT_EQ(uint32_t(colors[i]), ItemAt(graph.there->graphData->plots, i)->color) << i;
    for (const StdGraph* const one : {graph.here, graph.there}) EXPECT_EQ(1, one->activePlot);
}

TEST_F(PropertyNewsThreadTest, WhoComesLaterSeesTheCellsOfATableAsTheyAre) {
    constexpr uint32_t kActiveCell = 0x633800F, kTextColor = 0x6338010, kBackColor = 0x6338011, kIsBold = 0x6338029;
    const auto its = Add<TableControl>(kTableControlClass, MakeArrayTD(2, GetStringTDR()));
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
        Write(its.here, {{{kActiveCell}, place}, {{property}, Number(value)}});
    };
    write({kEveryIndex, kEveryIndex}, kBackColor, 0xFFFFFF);
    write({kEveryIndex, 2}, kTextColor, 0x0000FF);
    write({1, kEveryIndex}, kBackColor, 0xFF0000);
    write({1, 1}, kBackColor, 0xFFFFFF);
    write({3, 1}, kIsBold, 1);
    its.here->Cells().looks.Move({0, 0}, 1, 0);  // a row comes in front of them
    Visit();
    const struct {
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
    EXPECT_LT(weight({3, 1}), weight({4, 1}));
    for (const TableControl* const one : {its.here, its.there}) EXPECT_EQ((CellIndex{3, 1}), one->activeCell);
}

TEST_F(PropertyNewsThreadTest, WhoComesLaterSeesTheItemsOfATree) {
    constexpr uint32_t kRemove = 0x756A3803, kAppend = 0x756A3805, kOpen = 0x756A3806;
    constexpr uint32_t kActiveTag = 0x756A3C0D, kBackColor = 0x756A3C14, kIsDisabled = 0x756A3C0F;
    const auto its = Add<Tree>(kTreeClass, GetStringTDR());
    for (Tree* const one : {its.here, its.there}) one->InsertItem(0, {{"old"}, "", 0, 0, false});
    const auto call = [&](uint32_t method, const std::string& text, int32_t value) {
        QXLocalValue tag(GetStringTDR());
        EXPECT_EQ(0, tag.SetString(text));
        std::vector<MethodParameter> parameters = {{}, {tag.type, tag.data}};
        if (method == kAppend) parameters.resize(4);
        parameters.push_back({GetInt32TDR(), &value});
        CalledMethod request(method, parameters);
        const Held<QXObjRef> ref = RefOf(its.here);
        EXPECT_EQ(0, ref->owner->ObjDoMethod(*ref, request));
    };
    call(kRemove, "", 1);
    call(kAppend, "fruit", 0);
    call(kAppend, "apple", 1);
    call(kAppend, "corn", 0);
    call(kOpen, "fruit", 0);
    QXLocalValue tag(GetStringTDR());
    EXPECT_EQ(0, tag.SetString("apple"));
    int32_t red = 0xFF0000;
    uint8_t yes = 1;
    Write(its.here, {{{kActiveTag}, tag}, {{kBackColor}, Number(red)}, {{kIsDisabled}, {GetBooleanTDR(), &yes}}});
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
    EXPECT_EQ(its.here->uid, call.id[2]);
    EXPECT_EQ(0, RunPropertyCall(*copy, call));
    for (uint32_t i = 0; i < 30; i++)
        EXPECT_EQ(0, viewer.connection->PostMessage(kFPServerSetControlTime, 0, std::make_shared<FPNumber>(i)));
    const uint32_t waiting = viewer.connection->CountMessages();
    EXPECT_LT(0u, waiting);
    for (int i = 0; i < 20; i++) reveal();
    EXPECT_EQ(waiting + 1, viewer.connection->CountMessages()) << "he would see nothing else";
    viewer.ReadUntil(kFPServerSetControlTime);
    EXPECT_EQ(its.here->uid, Next<FPPropertyCall>(viewer, kFPServerDoDDOAttrCall).id[2]);
}

TEST_F(PropertyNewsThreadTest, WhoAnswersNothingIsGivenUpWhateverAProgramColors) {
    constexpr uint32_t kColor = 0x6338011;
    constexpr int32_t kWithinTheWindow = 400;
    const auto its = Add<TableControl>(kTableControlClass, MakeArrayTD(2, GetStringTDR()));
    PanelViewer viewer(PumpFor);
    Attach(viewer);
    const uint32_t usual = std::exchange(GetFPProtocolGlobals().giveUpSeconds, 1);
    int32_t colors = 0;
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
    for (int32_t i = 0; i < int32_t(kCount); i++) Write(its.here, {{{kColor}, Number(i)}});
    EXPECT_TRUE(PumpFor([&] { return viewer.connection->CountMessages() < kCount - 400; })) << "before he answers";
    uint32_t told = 0;
    while (told < kCount && viewer.ReadUntil(kFPServerDoDDOAttrCall).opCode == kFPServerDoDDOAttrCall) told++;
    EXPECT_EQ(kCount, told);

    QXLocalValue text(GetStringTDR());  // but they must not fill the memory
    EXPECT_EQ(0, text.SetString(std::string(1 << 16, 'x')));
    const Held<QXObjRef> ref = RefOf(its.here);
    PropEntry entry;
    entry.flags = 0;
    entry.id = kColor;
    entry.type = text.type;
    entry.data = text.data;
    for (uint32_t i = 0; i < kCount; i++) TellViewersOfProperties(*ref, &entry, 1);
    EXPECT_GT(1000u, viewer.connection->CountMessages());
}

}  // namespace
