#include "graphs/GraphSupport.h"

#include "editor/osupport.h"
#include "graphs/Graph.h"
#include "graphs/Scale.h"
#include "graphs/ScaleAttributes.h"
#include "mgcore/DebugStream.h"
#include "qxrt/MemoryManager.h"

uint32_t AdjustGraphForScale(StdGraph*, int32_t, int32_t, int32_t, const Rect*) {
    return 0;
}

uint32_t UpdateScaleLayouts(StdGraph* graph, uint32_t reply) {
    const GraphList<ScaleAttrEntry> scales = graph->graphData ? graph->graphData->scales : nullptr;
    for (int32_t i = 0; i < ItemCount(scales); i++) {
        const ScaleAttrEntry entry = (*scales)->items[i];
        Scale* const scale = FindScale(graph, entry.partID, entry.partOrder);
        if (!scale || DEqualRect(&entry.scaleRect, &scale->bounds)) continue;
        reply |= AdjustGraphForScale(graph, entry.partID, entry.partOrder, 3, &entry.scaleRect);
        (*scales)->items[i].scaleRect = scale->bounds;
    }
    return reply;
}

void SetScaleFormatString(Scale* scale, std::string_view format) {
    ScaleCalcBounds(scale);
    const Rect before = scale->bounds;
    if (LStrFromPtr(&scale->format, int32_t(format.size()), format.data())) return;
    ScaleCalcBounds(scale);
    (void)before;
}
