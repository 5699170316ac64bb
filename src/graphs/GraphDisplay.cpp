// How graphs show themselves, and display new values.
#include <algorithm>
#include <utility>

#include "QXManager/Colors.h"
#include "QXManager/DrawProcs.h"
#include "graphs/CursorLegend.h"
#include "graphs/DigitalDisplays.h"
#include "graphs/Graph.h"
#include "graphs/GraphActions.h"
#include "graphs/GraphDrawing.h"
#include "graphs/GraphViewport.h"
#include "graphs/GraphZoom.h"
#include "graphs/PlotAreas.h"
#include "graphs/PlotLegend.h"
#include "graphs/PlotTypes.h"
#include "graphs/ScaleAttributes.h"
#include "graphs/ScaleLegend.h"
#include "graphs/TreeLegend.h"
#include "heapobjs/Blinking.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/Cosmetic.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/ObjectState.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/TrackedObject.h"
#include "mgcore/DebugStream.h"
#include "windows/ClipScope.h"
#include "windows/Windows.h"

namespace {

// Plots are drawn over all plot areas and the parts behind these.
const BasicObject* FrontmostPlotArea(const StdGraph* graph) {
    // ForEachPart begins with the frontmost part and this callback doesn't end the walk, so the
    // first match is kept and later ones are passed over. The result is null when no plot area is
    // visible, and then Draw draws no plots.
    const BasicObject* area = nullptr;
    graph->ForEachPart([&](const BasicObject* part) {
        const bool isOne = part->IsKindOf(kPartClass) && static_cast<const Part*>(part)->partID == kContentPart;
        if (!area && isOne && !part->IsHidden()) area = part;
    });
    return area;
}

bool IsButtonPressed(const StdGraph* graph, const Part* button) {
    const int32_t tool = graph->graphCursor;
    // DrawPartOfGraph asks this for the three tool buttons, so the default case stands for the
    // zoom button.
    switch (button->partID) {
        case kOperateToolPart:
            return tool == kOperateTool;
        case kPanToolPart:
            return tool == kPanTool;
        default:
            return tool > kPanTool || GetTrackedObj() == button;
    }
}

void DrawPartOfGraph(StdGraph* graph, Part* part, const Rect& inside) {
    switch (part->partID) {
        case kXScalePart:
        case kYScalePart: {
            // In a mixed signal graph Draw passes the viewport's rectangle for Y scales but the
            // frame's for X scales, so a Y scale reaching out of the viewport is cut off there.
            const ClipScope clipped(inside);
            part->Draw(graph->DataPtr(nullptr, kDataShown), kDrawAll);
            return;
        }
        case kContentPart:
        case kPlotSplitBarPart: {
            // No value is passed here: the plots come from DrawGraphData, which Draw calls after
            // the frontmost area.
            const ClipScope clipped(inside);
            part->Draw(nullptr, kDrawAll);
            return;
        }
        case kTreeLegendPart: {
            // The clip still holds while the samples are drawn, since the scope ends after the
            // call in the return statement.
            const ClipScope clipped(TreeLegendArea(graph));
            if (void* const data = graph->DataPtr(part, kDataShown)) part->Draw(data, kDrawAll);
            return DrawTreeLegendSamples(graph, part);
        }
        case kHorizontalBarPart:
            return DrawGraphBar(graph, part);
        case kLegendVerticalBarPart:
        case kLegendHorizontalBarPart:
            return DrawViewportBar(graph, part);
        case kPanToolPart:
        case kZoomToolPart:
        case kOperateToolPart: {
            int16_t face = IsButtonPressed(graph, part);
            part->Draw(ObjIsKindOf(part, kMultiCosmeticClass) ? &face : nullptr, kDrawAll);
            return;
        }
        default: {
            // Parts numbered below kFirstValuePart are drawn with null; the others are left out
            // when no data are found. Legend samples come after the part, so they lie on top of
            // it.
            void* const data = part->partID >= kFirstValuePart ? graph->DataPtr(part, kDataShown) : nullptr;
            if (part->partID < kFirstValuePart || data) part->Draw(data, kDrawAll);
            if (part->partID == kPlotLegendPart && data) DrawPlotLegendSamples(graph, part);
            if (part->partID == kScaleLegendPart && data) DrawScaleLegendImages(graph, part);
            if (part->partID == kCursorLegendPart && data && part->IsKindOf(kTreeClass))
                DrawCursorLegendSamples(graph, part);
        }
    }
}

// The walk starts with the object itself and goes up through its owners. Whichever comes first
// decides: an array means yes, a kFPDCOClass object or the end of the owners means no. Objects of
// other classes in between don't matter.
bool IsArrayElement(const BasicObject* object) {
    while (object && !object->IsKindOf(kArrayClass) && !object->IsKindOf(kFPDCOClass)) object = object->owner;
    return object && object->IsKindOf(kArrayClass);
}
// Fits the scales to the data in one cell of an array. A single graph object stands for all elements, and is fitted
// again whenever a cell is drawn. So this must not cause another drawing.
void FitInCell(StdGraph* graph, const void* data) {
    const WindHandle window = HeapGetWindow(HeapGetTop(graph->heap));
    // The time of the last fit may come from another cell and mustn't delay this one.
    graph->lastAutoScale = 0;
    if (!window) return FitGraphToData(graph, data);
    const Rect collected = (*window)->collectedRect;
    // While this is set, invalidations are collected in collectedRect. Putting the earlier
    // rectangle back afterwards drops what the fit has added and keeps what was collected before.
    const uint32_t collects = std::exchange((*window)->collectsInvalidations, 1);
    FitGraphToData(graph, data);
    (*window)->collectsInvalidations = collects;
    (*window)->collectedRect = collected;
}

}  // namespace

void StdGraph::Draw(void* data, int32_t mode) {
    if (IsHidden() && !gPanelState.drawEverything) return;
    if (!ObjNeedsDraw(this)) return;
    if (!graphData) {
        DbgMsg(kDWarn) << "StdGraph::Draw: bad private data";
        return;
    }
    if (!data) data = DataPtr(nullptr, kDataShown);  // elements beyond the end of an array show the default value
    const Part* const frame = FindPart(this, kFramePart);
    if (!frame) DbgMsg(kDWarn) << "Graph missing frame";
    const Part* const viewport = graphType == kMixedSignalGraph ? FindPart(this, kViewportPart) : nullptr;
    const Rect inFrame = frame ? frame->bounds : bounds, inView = viewport ? viewport->bounds : inFrame;

    // The fit comes before the parts are drawn, so that the scales show the new ranges.
    // FitGraphToData also clears kGraphDisplayPending, which keeps DrawGraphData below from
    // fitting a second time.
    if (data && !IsChart() && IsArrayElement(this))
        FitInCell(this, data);
    else if (objFlags & kGraphDisplayPending && data && !IsChart())
        FitGraphToData(this, data);
    const BasicObject* const lastArea = FrontmostPlotArea(this);
    ForEachPartFromBack([&](BasicObject* object) {
        if (object->IsHidden() && !gPanelState.drawEverything) return;
        if (object->IsKindOf(kPartClass) && ObjNeedsDraw(object)) {
            auto* const part = static_cast<Part*>(object);
            DrawPartOfGraph(this, part, part->partID == kXScalePart ? inFrame : inView);
        }
        // This stands outside the block above, so the plots are drawn even if the plot area itself
        // needs no drawing. Parts further to the front follow later and cover the plots.
        if (object == lastArea && data) DrawGraphData(this, data, true, ObjBlinkDrawState(this, mode), kMayFitScales);
    });
    DrawMarks();
}

// Shows a new value at once where it can. Otherwise it sets kGraphDisplayPending, and a later Draw
// makes up for it.
uint32_t StdGraph::DisplayVal(const void*, const void* value, int32_t) {
    if (!value) {
        DbgMsg(kDWarn) << "StdGraph::DisplayVal: no execute data";
        return kReplyFailed;
    }
    if (!IsDrawnNow(this)) {
        if (!gPanelState.displayUnchanged) objFlags |= kGraphDisplayPending;
        return 0;
    }
    if (gPanelState.displayUnchanged && !(objFlags & kGraphDisplayPending)) {  // the scales stay as the user has them
        oUpdate(this, 0);
        return kReplyRedrawn;
    }
    // Plots drawn directly would lack the paler look of disabled graphs, so the whole graph is
    // updated instead.
    if (gPanelState.displayToGreyed || ObjOrOwnerIsGreyed(this, true)) {
        objFlags |= kGraphDisplayPending;
        oUpdate(this, 0);
        return kReplyRedrawn;
    }
    const Part* const area = FindPart(this, kContentPart);
    if (!area) return 0;
    const uint32_t reply = DrawGraphData(this, value, false, ObjBlinkDrawState(this, kDrawAll), kMayFitScales);
    if (IsChart()) DisplaysShowNewest(this);
    Part* const bar = FindPart(this, kHorizontalBarPart);
    // When InvalidateGraph has put the drawing off, it has updated the bar already.
    if (bar && !bar->IsHidden() && !(objFlags & kGraphDisplayPending)) oUpdate(bar, 0);
    return reply;
}
