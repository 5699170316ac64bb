// Makes the records of a graph's plots: as many as its data have.
#include <algorithm>

#include "graphs/Graph.h"
#include "graphs/GraphDrawing.h"
#include "graphs/GraphSupport.h"
#include "graphs/PlotDrawing.h"
#include "graphs/PlotLines.h"
#include "graphs/PlotPoints.h"
#include "graphs/PlotTypesPriv.h"
#include "heapobjs/Cosmetic.h"
#include "heapobjs/FindPart.h"
#include "mgcore/DebugStream.h"
#include "qxrt/MemoryManager.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDDataType.h"
#include "typedesc/TDTable.h"

constexpr int32_t kGraphDataType = 452, kPlotsElement = 0, kPlotLegendElement = 11;

// Looks up the type of one record in a list of the graph's private data: the list's field in the
// type table entry first, then the element type of that array. The same type serves to resize a
// list and to reset a single record.
static const TDImpPtr& ElementOfList(uint32_t list) {
    return GetEltTDRFromContainer(GetEltTDR(LazyInitTDRTableEntry(kGraphDataType), list));
}

// Sets the format in which a digital plot shows its values at first.
static void InitDigitalFormat(PlotData* plot) {
    plot->mBits = 3232;
    plot->fxpWordLen = 32;
    plot->fxpIntegerLen = 16;
    plot->fxpIsSigned = 0;
    plot->fxpFracDigits = 6;
    plot->fxpStyle = 0;
}

// The colors repeat after ten plots: index 12 gives 12 % 10 = 2, which is 0x0EFF00. The unsigned
// cast keeps a negative index inside the table.
static uint32_t DefaultPlotColor(int32_t index) {
    constexpr uint32_t kColors[] = {0xFFFFFF, 0xFF4242, 0x0EFF00, 0x42C2FF, 0xD2FF71,
                                    0xCD59FF, 0xFFB312, 0x4245FF, 0xFF42B6, 0x59FFF4};
    return kColors[uint32_t(index) % std::size(kColors)];
}

// Fills one plot record and, if row isn't null, the name and visibility of its legend row. A
// colorIndex of 0 means that index picks the color as well as the number in the name.
MgErr InitPlotDefaults(StdGraph* graph, PlotData* plot, PlotLegendRow* row, int32_t index, bool digital,
                       int32_t colorIndex) {
    constexpr uint32_t kLightPlotArea = 0x1000009;
    // The reset has to come first, since it writes the whole record and would undo the settings
    // below.
    if (MgErr err = ElementOfList(kPlotsElement).ResetToDefaultData(plot)) return err;
    plot->color = DefaultPlotColor(colorIndex ? colorIndex : index);
    const Part* const area = FindPart(graph, kContentPart);
    const bool isLight =
        ObjIsKindOf(area, kCosmeticClass) && static_cast<const Cosmetic*>(area)->bgColor == kLightPlotArea;
    // White is the first color of the table, so plot 0 gets it. On a light plot area it would be
    // hard to see, and only this color is replaced.
    if (isLight && plot->color == 0xFFFFFF) plot->color = 0x0760A3;
    // Copied after the replacement above, so that points and line have the same color.
    plot->pointColor = plot->color;
    plot->interp = kStraight;
    plot->gtoIndex = -1;
    InitDigitalFormat(plot);
    const LStrHandle name =
        NewPlotText(digital ? kLineNameText : kPlotNameText, digital ? "Line %d" : "Plot %d", index);
    if (!name) return kErrNoMemory;
    // The record and the legend row each get their own copy, because this function disposes of
    // name before it returns, after a failed copy too.
    MgErr err = DSCopyHandle(reinterpret_cast<UHandle*>(&plot->plotName), reinterpret_cast<UHandle>(name));
    if (!err && row) err = DSCopyHandle(reinterpret_cast<UHandle*>(&row->name), reinterpret_cast<UHandle>(name));
    if (row) row->visBool = 1;
    DSDisposeHandle(reinterpret_cast<UHandle>(name));
    return err;
}

// Resizes the plot list and the legend list together. A negative argument makes no demand, but at
// least one has to be 0 or more. The largest demand wins, with minPlots as the lower limit:
// minPlots 1, wanted 3 and alsoWanted -1 make 3 plots.
MgErr SetNumPlots(StdGraph* graph, int32_t wanted, int32_t alsoWanted) {
    GraphPrivateData* const data = graph->graphData;
    if (!data) {
        DbgMsg(kDWarn) << "graph private data not allocated";
        return kErrBadArg;
    }
    if (wanted < 0 && alsoWanted < 0) {
        DbgMsg(kDWarn) << "bad param for SetNumPlots";
        return kErrBadArg;
    }
    const int32_t count = std::max({data->minPlots, wanted, alsoWanted}), before = ItemCount(data->plots);
    if (count == before) return kErrNone;
    auto* const plots = reinterpret_cast<UHandle*>(&data->plots);
    if (MgErr err = SetArraySize(ElementOfList(kPlotsElement), plots, count)) return err;
    auto* const legend = reinterpret_cast<UHandle*>(&data->plotLegend);
    MgErr err = SetArraySize(ElementOfList(kPlotLegendElement), legend, count);
    // Only added records get defaults, and the others keep what the user has set. Going from 2 to
    // 4 fills records 2 and 3; when the list shrinks, the loop doesn't run.
    for (int32_t i = before; i < count && !err; i++) {
        PlotLegendRow* const row = ItemAt(data->plotLegend, i);
        err = InitPlotDefaults(graph, ItemAt(data->plots, i), row, i, graph->graphType == kDigitalGraph, 0);
    }
    // A list without plots is stored as a null handle. The field is cleared right after the
    // disposal so that nothing follows the old handle.
    if (!count && data->plots) {
        DSDisposeHandle(*plots);
        data->plots = nullptr;
    }
    Part* const part = FindPart(graph, kPlotLegendPart);
    // The legend is fitted even if err is set, since the lists may have changed their size by
    // then.
    if (part && !FitPlotLegend(graph)) oUpdate(part, 0);
    return err;
}

// Joins the bounds of the plot areas that are shown. The result is the highest partOrder plus one,
// not the number of areas found: with orders 0 and 2 it is 3. Without such an area it is 0.
int32_t GetPlotAreaBounds(const StdGraph* graph, Rect* bounds) {
    int32_t count = 0;
    Rect all = {};
    graph->ForEachPart([&](BasicObject* object) {
        if (!object->IsKindOf(kPartClass) || object->IsHidden()) return;
        const auto* const part = static_cast<const Part*>(object);
        if (part->partID != kContentPart || part->partOrder < 0) return;
        DUnionRect(&part->bounds, &all);
        count = std::max(count, part->partOrder + 1);
    });
    if (bounds) *bounds = all;
    return count;
}

// Frees the mapped points but keeps the plot records. Pointer and count are cleared together, so
// that no count is left for points that are gone.
void ReleasePixelPoints(GraphPrivateData* data) {
    for (int32_t i = 0; i < ItemCount(data->plots); i++) {
        PlotData& plot = (*data->plots)->items[i];
        DSDisposeHandle(reinterpret_cast<UHandle>(plot.mapped));
        plot.mapped = nullptr;
        plot.cnt = 0;
    }
}
// Marks the plots that others fill to. All marks are cleared in a pass of their own, because a
// plot may point to a later or an earlier one, and clearing in the second loop could wipe out a
// fresh mark.
void MarkReferencedPlots(GraphPrivateData* data) {
    for (int32_t i = 0; i < ItemCount(data->plots); i++)
        (*data->plots)->items[i].plotFlags &= uint16_t(~PlotData::kReferenced);
    for (int32_t i = 0; i < ItemCount(data->plots); i++) {
        // Values from kFillToPlot up hold a plot number: kFillToPlot + 2 marks plot 2. A number
        // beyond the list is ignored.
        const uint16_t target = (*data->plots)->items[i].fillStyle;
        if (target < kFillToPlot) continue;
        if (PlotData* const plot = ItemAt(data->plots, target - kFillToPlot)) plot->plotFlags |= PlotData::kReferenced;
    }
}
