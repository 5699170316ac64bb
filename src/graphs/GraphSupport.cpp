#include "graphs/GraphSupport.h"

#include <algorithm>

#include "editor/osupport.h"
#include "graphs/Graph.h"
#include "graphs/Scale.h"
#include "graphs/ScaleAttributes.h"
#include "heapobjs/ResizeParts.h"
#include "mgcore/DebugStream.h"
#include "mgcore/LazyConfigValue.h"
#include "panel/PanelState.h"

// The frame grows where the texts of a scale reach beyond it. Everything else stays where the user has put it.
static bool MakeRoomInFrame(StdGraph* graph, const Scale& scale) {
    constexpr int32_t kMargin = 4, kExtra = 5;
    Part *const frame = FindPart(graph, kFramePart), *const area = FindPart(graph, kContentPart);
    if (!frame || !area || scale.IsHidden() || DEmptyRect(&scale.bounds)) return false;
    Rect room = frame->bounds;
    const auto reach = [](int16_t* edge, int32_t wanted, int32_t direction) {
        if ((wanted - *edge) * direction > 0)
            *edge = int16_t(std::clamp(wanted + direction * kExtra, -kPixelLimit, kPixelLimit));
    };
    if (scale.IsHorizontal()) {
        const bool isAbove = scale.bounds.bottom <= area->bounds.top;
        isAbove ? reach(&room.top, scale.bounds.top - kMargin, -1)
                : reach(&room.bottom, scale.bounds.bottom + kMargin, 1);
    } else {
        const bool isRight = scale.bounds.left >= area->bounds.right;
        isRight ? reach(&room.right, scale.bounds.right + kMargin, 1)
                : reach(&room.left, scale.bounds.left - kMargin, -1);
    }
    if (DEqualRect(&room, &frame->bounds)) return false;
    oUpdate(frame, 0);
    frame->Size(&room, 0);
    GraphBoundsFromParts(graph);
    oUpdate(graph, 0);
    return true;
}

uint32_t AdjustGraphForScale(StdGraph* graph, int32_t scaleKind, int32_t number, int32_t mode, const Rect* oldBounds) {
    static LazyConfigValue_Bool32 enabled("enableAutoScales", 1, 1);
    static bool isRunning;  // the layout has scales computed again
    if (!enabled.Get() || !(graph->objFlags & kGraphFitScaleLabels) || isRunning) return 0;
    if (mode == 3 && !oldBounds) {
        DbgMsg(kDWarnInternal) << "Invalid parameter to AdjustGraphForScale";
        return 0;
    }
    const PanelStateScope guard(isRunning, true);
    const Scale* const scale = FindScale(graph, scaleKind, number);
    return scale && MakeRoomInFrame(graph, *scale) ? uint32_t{kReplyRedrawn} : 0;
}

void GraphBoundsFromParts(StdGraph* graph) {
    graph->bounds = UnionOfPartRects(graph);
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
