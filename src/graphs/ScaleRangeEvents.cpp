/*
 * Finds out which scales of a graph have changed their range and sends programs an event for
 * those. The constructor stores the ranges, but only if a program has registered for the event;
 * Raise reads them again after the change and compares them row by row. The two lists match by
 * index, so a scale has to keep its row in between. Handlers may close the panel, so the graph is
 * looked at anew for every event.
 */
#include "graphs/ScaleRangeEvents.h"

#include "graphs/Graph.h"
#include "graphs/PlotTypes.h"
#include "graphs/Scale.h"
#include "graphs/ScaleAttributes.h"
#include "heapobjs/OHExtension.h"
#include "panel/PanelEvents.h"
#include "qxrt/ObjectReferences.h"
#include "typedesc/ObjectClasses.h"

void RaiseScaleRange(const Scale* scale, uint32_t type) {
    BasicObject* const graph = scale->owner;
    if (!FPHeapHasEventHandling(scale->heap) || !IsEventRegistered(EventsOfControl(graph), type)) return;
    uint32_t ref = 0;
    if (scale->uid) QXObjUIDGetImplicitControlRef(HeapGetVI(scale->heap), scale->uid, kGraphScaleRefClass, -1, 0, &ref);
    const ScaleMap& map = scale->map;
    FireScaleRangeChangeEvent(
        EventsOfControl(graph), type, int16_t(ScaleKindIndex(scale->partID)), uint32_t(scale->partOrder), ref,
        {map.minimum, map.maximum, map.increment, map.minorIncrement, map.start}, map.multiplier, map.offset);
}

ScaleRangeEvents::ScaleRangeEvents(StdGraph* graph) : m_graph(graph), m_lives(graph) {
    if (FPHeapHasEventHandling(graph->heap) && IsEventRegistered(EventsOfControl(graph), kScaleRangeChangeEvent))
        m_before = Ranges();
}
std::vector<ScaleRange> ScaleRangeEvents::Ranges() const {
    std::vector<ScaleRange> ranges;
    const GraphList<ScaleAttrEntry> rows = m_graph->graphData ? m_graph->graphData->scales : nullptr;
    for (int32_t i = 0; i < ItemCount(rows); i++) {
        const Scale* const scale = FindScale(m_graph, (*rows)->items[i].partID, (*rows)->items[i].partOrder);
        // A row without a scale gets the values of an empty map, which keeps the indexes in step
        // with the rows.
        const ScaleMap map = scale ? scale->map : ScaleMap();
        ranges.push_back({map.minimum, map.maximum, map.increment, map.minorIncrement, map.start});
    }
    return ranges;
}
void ScaleRangeEvents::Raise() {
    if (m_before.empty() || !m_lives) return;
    const std::vector<ScaleRange> now = Ranges();
    for (size_t i = 0; i < now.size() && i < m_before.size(); i++) {
        const ScaleRange &a = m_before[i], &b = now[i];
        // A change of only the start or the minor increment sends no event.
        if (a.minimum == b.minimum && a.maximum == b.maximum && a.increment == b.increment) continue;
        // An earlier event in this loop may have ended the graph, so m_lives is tested before
        // m_graph is used, and row and scale are looked up again.
        const ScaleAttrEntry* const row = m_lives ? ItemAt(m_graph->graphData->scales, int64_t(i)) : nullptr;
        const Scale* const scale = row ? FindScale(m_graph, row->partID, row->partOrder) : nullptr;
        if (!scale) return;
        RaiseScaleRange(scale, kScaleRangeChangeEvent);
    }
}
