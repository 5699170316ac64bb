// A chart on a panel that shows, with the record of what its program has written, which lies in the place of a second
// terminal.
#pragma once
#include "data/ChartHistory.h"
#include "graphs/Charts.h"
#include "graphs/GraphOnPanel.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/ObjectDrawing.h"
#include "qxrt/Charts.h"

// Builds a program with two terminals, one for the chart's value and one whose bytes serve as the
// record, and links a chart to it, so that tests can write entries as a program does and look at
// the pixels. AddChart has to come first, then OpenChart for what reads pixels. Write puts entries
// into the record, and Display brings them to the screen. TearDown frees what the two rings hold,
// going by element, elements and the record's elementSize, so a test that stores other entries
// must change these as well.
class ChartOnPanelTest : public GraphOnPanelTest {
protected:
    void AddChart(int16_t chartType, const TDImpPtr& type, int32_t capacity = 100) {
        elements = capacity;
        program = std::make_unique<LoadedVI>(
            nullptr, std::vector<Terminal>{{type, true}, {MakeAlignedBlockTD(sizeof(StripChartRec), 8), true}});
        program->Init();
        panel = MakeFullPanel(program->vi, {0, 0, 160, 280});
        AddGraph(chartType, type);
        uint8_t* const place = Header()->dataSpace->Value(GetFPDCOInfo(Header(), 1)->dataItem);
        offset = int32_t(place - reinterpret_cast<uint8_t*>(Header()));
        graph->histTDOffset = int32_t(GetFPDCOInfo(Header(), 1)->dataItem);
        element = type;
        record = reinterpret_cast<StripChartRec*>(place);
        *record = {{}, int32_t(type.DataSize()), 1, 8, nullptr, {}};
        // The capacity stands in the first four bytes and the entries start at byte 8, so 100
        // doubles take 8 + 800 bytes. They are cleared because TearDown goes over all entries,
        // written or not.
        record->added.buffer = DSNewHClr(8 + size_t(capacity) * type.DataSize());
        **reinterpret_cast<int32_t**>(record->added.buffer) = capacity;
        ASSERT_EQ(0, InitDisposeProtectedStripChartRec(Header(), offset, 1));
        x->map.maximum = 50;
        graph->objFlags &= ~uint32_t{kGraphFitX};
    }
    void TearDown() override {
        for (ChartHistoryRing* const ring : {&record->shown, &record->added}) {
            for (int32_t i = 0; ring->buffer && i < elements; i++)
                element.DeflateDataEx(*ring->buffer + 8 + i * record->elementSize, true);
            DSDisposeHandle(ring->buffer);
        }
        EXPECT_EQ(0, InitDisposeProtectedStripChartRec(Header(), offset, 0));
        *record = {};
        GraphOnPanelTest::TearDown();
    }
    void OpenChart() {
        ASSERT_TRUE(OpenFrontPanel(&program->vi, true));
        WindowsFixture::Pump();
        window = HeapGetWindow(program->vi.GetFPHeap());
    }
    void Display() const {
        const ObjCoordSystemScope port(graph);
        oDisplayVal(graph, nullptr, Value().data, 0);
        WindowsFixture::Pump();
    }
    // The values come entry by entry: {1, 2, 3, 4} with 2 plots are two entries, (1, 2) and (3,
    // 4).
    void Write(const std::vector<double>& values, int32_t plots = 1) const {
        EXPECT_EQ(0, WriteVectStripChartHistoryDataUID(Header(), values.data(), int32_t(values.size()) / plots, offset,
                                                       0, nullptr, 0, 0));
    }
    // How many pixels change when all of the chart is drawn again. What was added to it lacks nothing.
    size_t PixelsOffWhole() const {
        const std::vector<uint32_t> before = Picture();
        // Without its kept picture the chart has to draw everything, so what is added after this
        // check starts from a whole picture too.
        ForgetChartPicture(graph);
        Display();
        const std::vector<uint32_t> after = Picture();
        size_t different = 0;
        for (size_t i = 0; i < before.size(); i++) different += before[i] != after[i];
        return different;
    }
    DSHeader* Header() const { return program->Get(); }
    bool HasPlot(int32_t h) const {  // in that column of pixels
        for (int32_t v = 12; v < 108; v++)
            if (ColorAt(h, v) == kWhite) return true;
        return false;
    }
    int32_t offset = 0, elements = 100;
    TDImpPtr element;  // of the history
    StripChartRec* record = nullptr;
};
