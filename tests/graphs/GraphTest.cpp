/*
 * Compares the C++ records of graphs with the types that describe them, and checks that a copied
 * graph gets data of its own. The type table has to be open before types are looked up or objects
 * made, so both tests begin with it.
 */
#include "graphs/Graph.h"

#include <gtest/gtest.h>

#include "tdcore/TDContainer.h"
#include "typedesc/TDTable.h"
#include "typedesc/Table.h"

namespace {

TEST(GraphTest, ItsRecordsLieWhereTheirTypesSay) {
    const OpenTable types;
    const TDImpPtr& graph = LazyInitTDRTableEntry(452);
    // In the order of the type's elements. A field added to the record needs its place both here
    // and in the type.
    const size_t graphOffsets[] = {offsetof(GraphPrivateData, plots),        offsetof(GraphPrivateData, activePlot),
                                   offsetof(GraphPrivateData, activeCursor), offsetof(GraphPrivateData, cursors),
                                   offsetof(GraphPrivateData, flags),        offsetof(GraphPrivateData, tree),
                                   offsetof(GraphPrivateData, images),       offsetof(GraphPrivateData, annotations),
                                   offsetof(GraphPrivateData, activePort),   offsetof(GraphPrivateData, cursorButtons),
                                   offsetof(GraphPrivateData, cursorLegend), offsetof(GraphPrivateData, plotLegend),
                                   offsetof(GraphPrivateData, minPlots),     offsetof(GraphPrivateData, buses),
                                   offsetof(GraphPrivateData, scaleLegend),  offsetof(GraphPrivateData, scales)};
    // Fatal, because the loop would otherwise ask for elements that the type doesn't have.
    ASSERT_EQ(std::size(graphOffsets), graph.NumElts());
    for (uint32_t i = 0; i < std::size(graphOffsets); i++) EXPECT_EQ(graphOffsets[i], graph.EltOffset(i)) << i;
    // Catches fields or padding at the end, which the offsets can't show.
    EXPECT_EQ(sizeof(GraphPrivateData), graph.DataSize());
    EXPECT_EQ(sizeof(IntensityData), LazyInitTDRTableEntry(471).DataSize());

    // The first number is the position of the list in graphOffsets, for instance 3 for cursors.
    // Annotations, at 7, use the same record as cursors.
    const struct {
        uint32_t list;
        size_t size;
    } records[] = {{0, sizeof(PlotData)},        {3, sizeof(CursorData)},     {6, sizeof(PlotImages)},
                   {7, sizeof(CursorData)},      {11, sizeof(PlotLegendRow)}, {13, sizeof(BusRecord)},
                   {14, sizeof(ScaleLegendRow)}, {15, sizeof(ScaleAttrEntry)}};
    for (const auto& one : records)
        EXPECT_EQ(one.size, GetEltTDRFromContainer(GetEltTDR(graph, one.list)).DataSize()) << one.list;
}

// A copy has records of its own.
TEST(GraphTest, ACopyHasItsOwnPlots) {
    const OpenTable types;
    ObjectHeap* const heap = NewObjHeap(kPrintHeap, 0, 0);
    auto* const graph = static_cast<StdGraph*>(NewObject(heap, 0, kGraphClass));
    ASSERT_EQ(0, EnsureGraphData(graph));
    // Asking again when the data is already there must succeed too.
    ASSERT_EQ(0, EnsureGraphData(graph));
    auto* const copy = static_cast<StdGraph*>(ObjToObj(heap, graph));
    ASSERT_EQ(0, copy->CompleteCopy(graph, 0));
    EXPECT_NE(nullptr, copy->graphData);
    // With shared data, a change to one graph would show up in the other.
    EXPECT_NE(graph->graphData, copy->graphData);
    DisposeHeapWithData(heap);
}

}  // namespace
