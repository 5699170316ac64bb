// Arranges plot areas and scales when a graph, or a part of it, gets another size.
#include <algorithm>
#include <vector>

#include "controls/Array.h"
#include "graphs/Graph.h"
#include "graphs/GraphDrawing.h"
#include "graphs/GraphScales.h"
#include "graphs/GraphSupport.h"
#include "graphs/PlotAreas.h"
#include "graphs/Scale.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/GrowRecord.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/ResizeParts.h"
#include "mgcore/DebugStream.h"
#include "qxrt/Errors.h"

namespace {

// Moves the edges of r as those of `from` have moved to `to`.
Rect Moved(const Rect& r, const Rect& from, const Rect& to) {
    return {PinnedAdd16(r.top, to.top - from.top), PinnedAdd16(r.left, to.left - from.left),
            PinnedAdd16(r.bottom, to.bottom - from.bottom), PinnedAdd16(r.right, to.right - from.right)};
}

int32_t gSizedArea = -1;  // the plot area whose size a program sets; -1: it sizes the graph

// Plot areas that lie one below the other share a change of the height, unless a program sizes one of them. Scales stay
// beside their plot areas.
struct StackedAreas {
    explicit StackedAreas(StdGraph* graph) : m_graph(graph) {
        const int32_t count = GetPlotAreaBounds(graph, &m_all);
        for (int32_t i = 0; (count > 1 || gSizedArea >= 0) && i < count; i++) {
            if (const Part* const area = FindPart(graph, kContentPart, i)) m_areas.push_back({i, area->bounds});
        }
        if (m_areas.empty()) return;
        graph->ForEachPart([&](BasicObject* part) {
            if (part->IsKindOf(kScaleClass))
                m_scales.push_back({static_cast<Scale*>(part), static_cast<Scale*>(part)->bounds});
        });
    }
    bool Any() const { return !m_areas.empty(); }
    void FollowFrame(const Rect& from, const Rect& to) {
        constexpr int32_t kLeastHeight = 5;
        const Rect all = Moved(m_all, from, to);
        int32_t change = RectHeight(&all) - RectHeight(&m_all), heights = 0, offset = all.top - m_all.top;
        for (const auto& area : m_areas) heights += RectHeight(&area.place);
        for (const auto& area : m_areas) {
            const int32_t old = RectHeight(&area.place);
            const int32_t share = gSizedArea >= 0 ? (area.number == gSizedArea ? change : 0)
                                  : heights > 0   ? change * old / heights
                                                  : 0;
            const int32_t height = std::max(old + share, kLeastHeight);
            const int16_t top = PinnedAdd16(area.place.top, offset);
            const Rect place = {top, all.left, PinnedAdd16(top, height), all.right};
            if (Part* const part = FindPart(m_graph, kContentPart, area.number)) part->Size(&place, 0);
            change -= height - old;
            heights -= old;
            offset += height - old;
        }
        for (const auto& [scale, old] : m_scales) {
            const bool atEnd = scale->IsHorizontal() ? old.top >= m_all.bottom : old.left >= m_all.right;
            const Rect& now = scale->bounds;  // its texts may be longer now: the edge beside the plots counts
            Point by = {};
            if (scale->IsHorizontal())
                by.v = int16_t(atEnd ? all.bottom - m_all.bottom - (now.top - old.top)
                                     : all.top - m_all.top - (now.bottom - old.bottom));
            else
                by.h = int16_t(atEnd ? all.right - m_all.right - (now.left - old.left)
                                     : all.left - m_all.left - (now.right - old.right));
            if (by.v || by.h) scale->OffsetBy(by);
        }
    }

private:
    struct Area {
        int32_t number;
        Rect place;
    };
    struct ScalePlace {
        Scale* scale;
        Rect old;
    };
    StdGraph* const m_graph;
    Rect m_all;
    std::vector<Area> m_areas;
    std::vector<ScalePlace> m_scales;
};

}  // namespace

// Changes the frame or the given part first. Then the object gets its new size, and the other parts follow.
uint32_t StdGraph::Size(const Rect* r, int32_t changedPart) {
    const Part* const frame = FindPart(this, kFramePart);
    if (!frame) DbgMsg(kDWarnInternal) << "Frame Missing on Graph";
    if (r) return DDO::Size(r, changedPart);
    const Rect oldFrame = gPanelState.lastRect;
    StackedAreas stacked(this);
    if (const uint32_t err = DDO::Size(nullptr, changedPart)) return err;
    const Rect last = gPanelState.lastRect;
    const bool movesPlots = changedPart == kFramePart || changedPart == kContentPart || changedPart == kViewportPart ||
                            changedPart == kLegendFramePart;
    if (movesPlots) {
        if (frame && changedPart == kFramePart && stacked.Any()) stacked.FollowFrame(oldFrame, frame->bounds);
        if (MgErr err = PlaceGraphScales(this)) return uint32_t(err);
        ReleaseGraphPixmap(this);
        GraphBoundsFromParts(this);
    }
    gPanelState.lastRect = last;
    objFlags |= kGraphRedrawAll;
    return 0;
}

// Makes room for texts of scales that other fonts would cut off. Scales that fit stay as they were saved.
uint32_t StdGraph::Message(int32_t code, ObjMessage& message) {
    const uint32_t reply = DDO::Message(code, message);
    const bool makesRoom = code == kFontsMessage && objFlags & kGraphFitScaleLabels && !(reply & kReplyEndsMessage);
    const Part* const frame = makesRoom ? FindPart(this, kFramePart) : nullptr;
    if (!frame) return reply;
    ForEachPart([&](BasicObject* part) {
        if (!part->IsKindOf(kScaleClass)) return;
        auto* const scale = static_cast<Scale*>(part);
        const Rect before = scale->bounds;
        ScaleCalcBounds(scale);
        Rect seen;
        if (DSectRect(&scale->bounds, &frame->bounds, &seen) && !DEqualRect(&scale->bounds, &seen))
            AdjustGraphForScale(this, scale->partID, scale->partOrder, 3, &before);
    });
    return reply;
}

MgErr SizeGraphByPlotArea(StdGraph* graph, int32_t plotArea, int32_t width, int32_t height) {
    const Part* const area = FindPart(graph, kContentPart, plotArea);
    Part* const frame = FindPart(graph, kFramePart);
    if (!area || !frame) return kErrNoPart;
    Rect r = frame->bounds;
    r.right = PinnedAdd16(r.right, width - RectWidth(&area->bounds));
    r.bottom = PinnedAdd16(r.bottom, height - RectHeight(&area->bounds));
    const PanelStateScope only(gSizedArea, plotArea);
    return frame->Size(&r, 0) || graph->Size(nullptr, kFramePart) ? kErrNoMemory : kErrNone;
}

// Legends grow by whole rows, and plot areas stay within the graph.
uint32_t StdGraph::GrowLimits(uint32_t options, GrowRecord& grow, bool passUp) {
    constexpr int16_t kMargin = 2;
    const uint32_t reply = DDO::GrowLimits(options, grow, passUp);
    const auto* const part = ObjIsKindOf(grow.growPart, kPartClass) && grow.growPart->owner == this
                                 ? static_cast<const Part*>(grow.growPart)
                                 : nullptr;
    if (!part) return reply;
    if (part->partID == kPlotLegendPart && part->IsKindOf(kArrayClass)) {
        const int16_t height = static_cast<const IndexArray*>(part)->CellSize().v;
        if (height <= 0) return reply;
        grow.verticalStep = grow.minHeight = height;
        grow.modifiers |= GrowRecord::kDiscreteVertical;
    } else if (part->partID == kContentPart) {
        grow.maxHeight = std::min<int16_t>(grow.maxHeight, int16_t(RectHeight(&bounds) - 2 * kMargin - 1));
        grow.maxWidth = std::min<int16_t>(grow.maxWidth, int16_t(RectWidth(&bounds) - 2 * kMargin - 1));
    }
    return reply;
}
