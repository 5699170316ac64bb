// A graph with scales and plots on a panel that no window shows.
#pragma once
#include <vector>

#include "actions/PanelClick.h"
#include "graphs/Graph.h"
#include "graphs/PlotTypes.h"
#include "graphs/Scale.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDMeasureDataImp.h"
#include "typedesc/Table.h"
#include "vi/VIFactory.h"

template <class T>
void SetGraphList(GraphList<T>* list, const std::vector<T>& items) {
    ASSERT_EQ(0, DSSetHSzOrNewHClr(reinterpret_cast<UHandle*>(list),
                                   offsetof(GraphArray<T>, items) + items.size() * sizeof(T)));
    (**list)->count = static_cast<int32_t>(items.size());
    std::copy(items.begin(), items.end(), (**list)->items);
}

class GraphInMemoryTest : public testing::Test {
public:
    void SetUp() override {
        ASSERT_EQ(0, table.Error());
        ASSERT_EQ(0, NewTypeManager());
        vi.reset(CreateVI(kStandardVI, {}, nullptr));
        panel = MakeFullPanel(*vi);
    }
    void TearDown() override {
        vi.reset();
        DisposeTypeManager();
    }

    // Pixels 0 to 100 on both scales are 0 to 10; y grows upwards.
    StdGraph* MakeGraph(int16_t graphType, const TDImpPtr& type, int32_t plots) {
        graph = AddControl<StdGraph>(panel, kGraphClass, type, {0, 0, 100, 100});
        graph->graphType = graphType;
        EXPECT_EQ(0, EnsureGraphData(graph));
        AddScale(kXScalePart, 0, 0, 100);
        AddScale(kYScalePart, 0, 100, 0);
        PlotData plot = {};
        plot.interp = 2;
        plot.mBits = PlotData::kShowsValues;
        plot.color = 0xFF0000;
        SetGraphList(&graph->graphData->plots, std::vector<PlotData>(static_cast<size_t>(plots), plot));
        return graph;
    }
    Scale* AddScale(int16_t partID, int16_t number, int32_t start, int32_t end) {
        auto* const scale = AddPart<Scale>(graph, kScaleClass, partID, {});
        scale->partOrder = number;
        scale->map = ScaleMap();
        scale->map.pixelStart = start;
        scale->map.pixelEnd = end;
        ScaleAttrEntry entry = {};
        entry.partID = partID;
        entry.partOrder = number;
        std::vector<ScaleAttrEntry> entries;
        for (int32_t i = 0; i < ItemCount(graph->graphData->scales); i++)
            entries.push_back((*graph->graphData->scales)->items[i]);
        entries.push_back(entry);
        SetGraphList(&graph->graphData->scales, entries);
        return scale;
    }
    ScaleAttrEntry& ScaleRow(int32_t index) const { return *ItemAt(graph->graphData->scales, index); }
    PlotData& Plot(int32_t index) const { return *ItemAt(graph->graphData->plots, index); }
    QXDataPtr Value() const { return {ObjGetTDR(graph), graph->owner->DataPtr(graph, 0)}; }

    // Of a cluster, or of the record that measurement data are.
    static QXDataPtr Element(const QXDataPtr& value, uint32_t index) {
        const TDImpPtr record = value.type.IsMeasureData() ? MeasureElementTD(value.type) : value.type;
        return {GetEltTDR(record, index), static_cast<uint8_t*>(value.data) + record.EltOffset(index)};
    }
    template <class T = double>
    static void SetNumbers(QXDataPtr array, const std::vector<T>& values) {
        constexpr uint16_t kCode = std::is_same_v<T, double>     ? kTCFloat64
                                   : std::is_same_v<T, int32_t>  ? kTCInt32
                                   : std::is_same_v<T, uint32_t> ? kTCUInt32
                                                                 : kTCUInt8;
        ASSERT_EQ(0, array.SetNumericArray(kCode, values.data(), static_cast<int32_t>(values.size())));
    }
    template <class T>
    static void SetRows(QXDataPtr array, int32_t columns, const std::vector<T>& values) {
        ASSERT_EQ(0, array.SetArraySize2D(static_cast<int32_t>(values.size()) / columns, columns));
        std::copy(values.begin(), values.end(), static_cast<T*>(array.ArrayElementPtr().data));
    }

    OpenTable table;
    std::unique_ptr<VirtualInstrument> vi;
    SuperCluster* panel = nullptr;
    StdGraph* graph = nullptr;
};
