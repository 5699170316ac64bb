#include "graphs/ScaleAttributes.h"

#include <vector>

#include "editor/DocMods.h"
#include "editor/osupport.h"
#include "graphs/Graph.h"
#include "graphs/GraphDrawing.h"
#include "graphs/Scale.h"
#include "mgcore/DebugStream.h"

int32_t FindPlotAttrEntry(const StdGraph* graph, int32_t scaleKind, int32_t number, ScaleAttrEntry** entry,
                          ScaleLegendRow** row) {
    if (entry) *entry = nullptr;
    if (row) *row = nullptr;
    if (!graph->graphData) return -1;
    const GraphList<ScaleAttrEntry> scales = graph->graphData->scales;
    for (int32_t i = 0; i < ItemCount(scales); i++) {
        ScaleAttrEntry* const one = &(*scales)->items[i];
        if (one->partID != scaleKind || one->partOrder != number) continue;
        if (entry) *entry = one;
        if (row) *row = ItemAt(graph->graphData->scaleLegend, i);
        return i;
    }
    return -1;
}
Scale* FindScale(const StdGraph* graph, int32_t scaleKind, int32_t number) {
    Part* const part = FindPart(graph, scaleKind, number);
    return ObjIsKindOf(part, kScaleClass) ? static_cast<Scale*>(part) : nullptr;
}

template <class Function>
static void ForEachScaleOf(const StdGraph* graph, int32_t scaleKind, const Function& function) {
    const GraphList<ScaleAttrEntry> scales = graph->graphData ? graph->graphData->scales : nullptr;
    for (int32_t i = 0; i < ItemCount(scales); i++) {
        ScaleAttrEntry& entry = (*scales)->items[i];
        if (entry.partID == scaleKind) function(entry);
    }
}
bool GraphHasGridOnAxis(const StdGraph* graph, int32_t scaleKind, bool* minor) {
    if (minor) *minor = false;
    if (!graph->graphData) return false;
    if (!(graph->graphData->flags & GraphPrivateData::kMark30) && IsSpecialXYType(graph->graphType)) return false;
    bool any = false;
    ForEachScaleOf(graph, scaleKind, [&](const ScaleAttrEntry& entry) {
        any |= entry.gridMaxColor != kNoPlotColor || entry.gridMinColor != kNoPlotColor;
        if (minor) *minor |= entry.gridMinColor != kNoPlotColor;
    });
    return any;
}
bool ScaleFitIsOn(const StdGraph* graph, int32_t scaleKind, int32_t number) {
    bool fits = false;
    ForEachScaleOf(graph, scaleKind, [&](const ScaleAttrEntry& entry) {
        fits |= (number == -1 || entry.partOrder == number) && entry.flags & ScaleAttrEntry::kFits;
    });
    return fits;
}

uint32_t ToggleScaleNameLabel(Scale* scale, bool* changed) {
    uint32_t reply = 0;
    if (FindPart(scale, kTextRingPart) && ShowHidePart(scale, kTextRingPart, PartIsHidden(scale, kTextRingPart))) {
        if (changed) *changed = true;
        reply = kReplyResized;
        ScaleCalcBounds(scale);
    }
    SetHeapDocMod(scale->heap, 0x80000100);
    return reply;
}
void InvalScaleLegend(const StdGraph* graph) {
    if (Part* const legend = FindPart(graph, kScaleLegendPart)) oUpdate(legend, 0);
}
bool SyncScaleAttrRects(StdGraph* graph, const Scale* scale) {
    const GraphList<ScaleAttrEntry> scales = graph->graphData ? graph->graphData->scales : nullptr;
    bool any = false;
    for (int32_t i = 0; i < ItemCount(scales); i++) {
        ScaleAttrEntry& entry = (*scales)->items[i];
        Scale* const one = FindScale(graph, entry.partID, entry.partOrder);
        if (!one) DbgMsg(kDWarn) << "missing scale";
        if (!one || (scale && one != scale)) continue;
        one->GetRect(&entry.scaleRect, 0);
        any = true;
    }
    return any;
}
