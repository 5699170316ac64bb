// From the value of a graph to what its plot areas show. Charts show what they keep of earlier values: see Charts.h.
#include "graphs/GraphDrawing.h"

#include <algorithm>
#include <optional>

#include "QXManager/Colors.h"
#include "QXManager/DrawProcs.h"
#include "QXManager/Images.h"
#include "QXManager/PostScript.h"
#include "graphs/ChartScales.h"
#include "graphs/Charts.h"
#include "graphs/Graph.h"
#include "graphs/GraphAttributes.h"
#include "graphs/GraphBuses.h"
#include "graphs/GraphMarks.h"
#include "graphs/GraphScales.h"
#include "graphs/GraphSupport.h"
#include "graphs/PlotAreas.h"
#include "graphs/PlotDrawing.h"
#include "graphs/PlotKinds.h"
#include "graphs/PlotPoints.h"
#include "graphs/Scale.h"
#include "graphs/ScaleAttributes.h"
#include "heapobjs/Blinking.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/Cosmetic.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/Invalidation.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/ObjectState.h"
#include "mgcore/DebugStream.h"
#include "mgcore/Settings.h"
#include "windows/ClipScope.h"

namespace {

// LookAtPlotAreas fills this in. For DrawGraphData any bit in drawing means that new plots can't
// simply be painted over the old ones, and that no pixmap is used. DrawPlots takes its own copy,
// because it adds further bits for DrawPlotAreas.
struct PlotAreaLook {
    Rect all, inner;
    uint32_t drawing = 0;  // kAreaIsTransparent and kAreaIsCovered
};
// True when other parts cover a plot area. Saved panels have a flag for this, but programs and users may have moved
// legends, scales and other controls since.
bool AreAreasCovered(StdGraph* graph, const Rect& inner) {
    bool isBehind = false, isCovered = false;
    graph->ForEachPart([&](BasicObject* object) {  // begins with the frontmost part
        // Once a plot area has been met, the remaining parts lie behind it and can't cover it.
        // Later calls of the callback then return at once.
        if (isBehind || isCovered || !object->IsKindOf(kPartClass)) return;
        const auto* const part = static_cast<const Part*>(object);
        isBehind = part->partID == kContentPart;
        if (isBehind || part->IsHidden() || part->partID == kViewportPart || part->partID == kPlotSplitBarPart ||
            part->partID == kFramePart)
            return;
        // Without a rectangle for the result, the call just tells whether the two overlap.
        isCovered = DSectRect(&part->bounds, &inner, nullptr);
    });
    return isCovered || IsCovered(graph, inner);
}
PlotAreaLook LookAtPlotAreas(StdGraph* graph) {
    constexpr uint32_t kIsCovered = 0x4;  // a flag of objects
    PlotAreaLook look;
    const int32_t areas = GetPlotAreaBounds(graph, &look.all);
    graph->ForEachPart([&](BasicObject* object) {
        if (!object->IsKindOf(kCosmeticClass)) return;
        const auto* const part = static_cast<const Cosmetic*>(object);
        const bool isArea = part->partID == kContentPart;
        if (isArea && part->objFlags & kIsCovered) look.drawing |= kAreaIsCovered;
        // The frame's colour counts only when there are several plot areas, since the rectangle
        // around them then takes in what lies between them.
        if ((isArea || (part->partID == kFramePart && areas > 1)) && part->bgColor == kNoColor)
            look.drawing |= kAreaIsTransparent;
    });
    // Plot areas may reach beyond the viewport. What is drawn is clipped to it, so the rectangle
    // ends there too.
    if (const Part* const viewport = graph->graphType == kMixedSignalGraph ? FindPart(graph, kViewportPart) : nullptr) {
        look.all.top = viewport->bounds.top;
        look.all.bottom = viewport->bounds.bottom;
    }
    look.inner = InsetRect(look.all, 1);
    // The flag of a plot area settles the matter by itself; the search through the parts is made
    // only when it isn't set.
    if (!(look.drawing & kAreaIsCovered) && AreAreasCovered(graph, look.inner)) look.drawing |= kAreaIsCovered;
    return look;
}

bool WantsPixmap(const StdGraph* graph) {
    return GetSetting("honorOffScreenSettings") &&
           (GetSetting("drawGraphsOffScreen") || graph->objFlags & kGraphOffScreen);
}

// Fits the scales of the given axes, if they are set to fit.
MgErr FitScales(StdGraph* graph, GraphTypeObject& plots, uint32_t axes, bool* changed) {
    // A scale is fitted when its axis is in the mask and ScaleFitIsOn agrees for its own number.
    // The numbers run from 0 up to the first for which FindScale finds nothing. An error ends the
    // work at once, and scales fitted before it keep their new ranges.
    constexpr struct {
        uint32_t flag;
        int32_t scaleKind;
    } kAxes[] = {{kGraphFitX, kXScalePart}, {kGraphFitY, kYScalePart}, {kGraphFitZ, kZScalePart}};
    ScalesFitTogether fit(graph);
    for (const auto& axis : kAxes) {
        if (!(axes & axis.flag)) continue;
        Scale* scale;
        for (int32_t i = 0; (scale = FindScale(graph, axis.scaleKind, i)); i++) {
            if (!ScaleFitIsOn(graph, axis.scaleKind, i)) continue;
            fit.Next();
            if (MgErr err = AutoscaleScale(scale, axis.scaleKind, plots, changed)) return err;
            ScaleAttrEntry* entry;
            FindPlotAttrEntry(graph, axis.scaleKind, i, &entry);
            // A digital Y scale shows plot names, so its size depends on them, and the layouts are
            // brought up to date after it.
            if (axis.scaleKind == kYScalePart && entry && entry->scaleFlavor == ScaleAttrEntry::kDigital) {
                FitScaleToPlotNames(scale);
                UpdateScaleLayouts(graph);
            }
            if (axis.scaleKind == kZScalePart) oUpdate(scale, 0);
        }
    }
    return kErrNone;
}

void EmptyPlotsFrom(StdGraph* graph, int32_t first) {
    const GraphList<PlotData> plots = graph->graphData->plots;
    // The records themselves stay, and only lose their points. With 5 records and first = 3,
    // records 4 and 3 are emptied; a negative first counts as 0.
    for (int32_t i = ItemCount(plots); i-- > std::max(first, 0);) SetPointCount(&(*plots)->items[i], 0);
}

uint32_t InvalidateGraph(StdGraph* graph, const Rect& r) {
    // The flag makes the next drawing fit the scales first, though by then the data count as shown
    // already.
    graph->objFlags |= kGraphDisplayPending;
    InvalObj(graph->heap, &r);
    if (Part* const bar = FindPart(graph, kHorizontalBarPart)) oUpdate(bar, 0);
    return kReplyRedrawn;
}

// Call it after the number of plots has been brought up to date.
void SetBlinkingPlot(const StdGraph* graph, int32_t blink) {
    // This points into the plot records, which may move when their number changes. DrawGraphData
    // sets it back to null after the drawing.
    gBlinkingPlot = blink == kDrawBlinkOn ? ItemAt(graph->graphData->plots, graph->activePlot) : nullptr;
}

// Brings the groups of digital plots up to date, and notes which plots have rows.
MgErr SyncDigitalPlots(StdGraph* graph, GraphTypeObject& plots) {
    const bool hasRows = graph->graphType == kDigitalGraph || graph->graphType == kMixedSignalGraph;
    if (!hasRows || !plots.HasData()) return kErrNone;
    if (const MgErr err = SyncPlotGroups(graph, plots)) return err;
    if (UpdateDigitalPlotFlags(graph, plots)) ScalesShowPlotNames(graph);
    return kErrNone;
}

// The order matters: the records must match the number of plots before attributes are applied to
// them, and the scales must be fitted before points are mapped to pixels with them. The steps up
// to the fit are much the same in FitGraphToData.
uint32_t DrawPlots(StdGraph* graph, const void* value, bool redraw, int32_t blink, uint32_t options,
                   PlotAreaLook look) {
    TDImpPtr plotted = ObjGetTDR(graph);
    const QXDataPtr data = {plotted, const_cast<void*>(value)};
    // This is read before ClassifyPlotData, which gets plotted by address.
    const bool isDynamic = plotted.IsExpressDynamic() && !(options & kIgnoreDynamicData);
    const int32_t kind = ClassifyPlotData(graph->graphType, &plotted);
    const AutoPlotTypes plots = New_GraphTypeObject(graph, data, 0, kind, 0);
    if (!plots) {
        DbgMsg(kDWarn) << "Unable to allocate objects for drawing graph";
        return 0;
    }
    const int32_t count = plots->PlotCount();
    // With no plots the number of records stays as it is, and EmptyPlotsFrom later takes the
    // points of all of them.
    if (count && SetNumPlots(graph, count, graph->graphData->minPlots)) return kReplyFailed;
    // This comes before the mapping, because plots to which others are filled must keep all of
    // their points.
    MarkReferencedPlots(graph->graphData);
    const bool hasData = plots->HasData();
    if (SyncDigitalPlots(graph, *plots)) return kReplyFailed;

    // A printed page is drawn only once: there the drawing goes on with the new attributes.
    if (ApplyWaveformAttributes(graph, *plots) && DDrawsPixels()) return InvalidateGraph(graph, graph->bounds);

    // New data are fitted, and so are shown data whose fit was put off. A plain redraw without the
    // pending flag leaves the ranges as they are, so a range set by the user survives uncovering
    // the window.
    const uint32_t wasPending = graph->objFlags & kGraphDisplayPending;
    const bool mayFit = (!redraw || wasPending) && options & kMayFitScales;
    bool rescaled = false;
    if (mayFit && FitScales(graph, *plots, graph->objFlags & kGraphFitAll, &rescaled)) return kReplyFailed;
    if (!isDynamic || hasData) plots->MapToPixels();
    EmptyPlotsFrom(graph, count);
    RefreshMarks(graph, plots.get());

    look.drawing |= (redraw ? kAreaIsRedrawn : 0u) | (plots->NeedsBackground() ? kAreaNeedsBackground : 0u) |
                    (count > 0 || isDynamic || hasData ? kHasPlots : 0u);
    SetBlinkingPlot(graph, blink);
    uint32_t reply = DrawPlotAreas(graph, look.inner, look.drawing, plots.get());
    // If DrawPlotAreas answers new data with kReplyRedrawn, a drawing is still to come and the
    // flag is set for it. In a redraw the flag is cleared whatever the reply, or the scales would
    // be fitted again each time.
    const bool isPending = !redraw && reply & kReplyRedrawn;
    graph->objFlags = isPending ? graph->objFlags | kGraphDisplayPending : graph->objFlags & ~kGraphDisplayPending;
    // The points have been mapped for a page here, so the next drawing in a window has to start
    // afresh.
    if (!DDrawsPixels()) graph->objFlags |= kGraphRedrawAll;
    return rescaled ? reply | kReplyRedrawn : reply;
}

// Pages have many more pixels than windows. This class limits the number of pixels along the scales while a graph is
// printed, so that the places of points stay within the range that can be drawn.
class PrintScaleLimit {
public:
    explicit PrintScaleLimit(const StdGraph* graph) {
        const Part* const area = DrawingToPrinter() ? FindPart(graph, kContentPart) : nullptr;
        int32_t h, v, screenH, screenV;
        if (!area) return;
        PSGetPrinterResolution(&h, &v);
        IGetResolution(&screenV, &screenH, kScreenResolution);
        const Rect& r = area->bounds;
        // Finds the highest resolution at which the farthest edge stays within kPixelLimit. With a
        // screen resolution of 96 and an edge at 960, that is a tenth of kPixelLimit. The product
        // is formed in 64 bits so that it can't overflow, and the 1 in farthest prevents a
        // division by zero.
        const auto most = [](int32_t now, int32_t screen, int32_t one, int32_t other) {
            const int32_t farthest = std::max({std::abs(one), std::abs(other), 1});
            return std::min(now, int32_t(int64_t{kPixelLimit} * std::max(screen, 1) / farthest));
        };
        // Both directions get the same value, the smaller one. A printer with 600 by 1200 is thus
        // set to 600 by 600 at most, even where the limit isn't reached.
        const int32_t allowed =
            std::max(std::min(most(h, screenH, r.left, r.right), most(v, screenV, r.top, r.bottom)), 1);
        if (h <= 0 || v <= 0 || allowed >= std::max(h, v)) return;
        m_h = h;
        m_v = v;
        PSSetPrinterResolution(allowed, allowed);
    }
    ~PrintScaleLimit() {
        if (m_h) PSSetPrinterResolution(m_h, m_v);
    }
    // A copy would set the printer's resolution back a second time, and too early.
    PrintScaleLimit(const PrintScaleLimit&) = delete;
    PrintScaleLimit& operator=(const PrintScaleLimit&) = delete;

private:
    int32_t m_h = 0, m_v = 0;  // the printer's resolution before; 0: it wasn't changed
};

}  // namespace

bool IsDrawnNow(const StdGraph* graph) {
    return ObjIsShown(graph) && !PanelDrawingSuspended(graph->heap);
}
// Called with redraw from StdGraph::Draw, and without it for new values and changed scales. It
// decides whether to paint now or leave it to the window, readies the pixmap, and hands over to
// DrawChart or DrawPlots.
uint32_t DrawGraphData(StdGraph* graph, const void* data, bool redraw, int32_t blink, uint32_t options) {
    if (!data || ObjIsHidden(graph, true)) return 0;
    if (!graph->graphData) {
        DbgMsg(kDWarn) << "graph private data not allocated for draw";
        return 0;
    }
    const Part* const viewport = graph->graphType == kMixedSignalGraph ? FindPart(graph, kViewportPart) : nullptr;
    std::optional<ClipScope> inView;
    if (viewport) inView.emplace(viewport->bounds);
    // emplace ends the viewport's clip before it sets the empty one, so the two are never nested.
    if (!redraw && !IsDrawnNow(graph)) inView.emplace(Rect{});  // scales and marks follow the data all the same
    const PlotAreaLook look = LookAtPlotAreas(graph);
    // The limit must be in place before points are mapped, and lasts until the function returns.
    const PrintScaleLimit limit(graph);
    const bool isChart = graph->IsChart();
    const bool isOpen = HeapGetWindow(graph->heap) != nullptr;
    // Painting over a transparent or covered area would leave old plots visible or paint over
    // other parts. The window therefore draws everything from back to front, which comes here
    // again with redraw set.
    if (!redraw && isOpen && look.drawing) return InvalidateGraph(graph, look.inner);
    Rect pixmap = look.all;
    const bool wantsPixmap =
        isChart ? (WantsPixmap(graph) || ScrollsThroughPixmap(graph)) && PlaceChartPixmap(graph, &pixmap)
                : WantsPixmap(graph);
    if (DDrawsPixels() && isOpen && !look.drawing && wantsPixmap) {
        // If the handle comes back as zero, or there was none, a new pixmap is made. The check for
        // a lost one is made only in redraws.
        auto kept = int32_t(graph->cachedImage);
        if (redraw) IReleaseLost(&kept);
        if (!(graph->cachedImage = uint32_t(kept))) CreateGraphPixmap(graph, &pixmap);
    } else {
        ReleaseGraphPixmap(graph);
    }
    uint32_t reply;
    if (isChart) {
        // DrawPlots needs the old flag to decide about fitting and clears it itself; for charts it
        // is cleared here.
        graph->objFlags &= ~uint32_t{kGraphDisplayPending};
        SetBlinkingPlot(graph, blink);
        reply = DrawChart(graph, {look.all, look.inner, look.drawing, redraw, (options & kMayFitScales) != 0});
    } else {
        reply = DrawPlots(graph, data, redraw, blink, options, look);
    }
    gBlinkingPlot = nullptr;
    SyncScaleAttrRects(graph);
    // The plots were drawn without the paler look of disabled graphs.
    if (!redraw && isOpen && ObjOrOwnerIsGreyed(graph, true)) oUpdate(graph, 0);
    return reply;
}

void FitGraphToData(StdGraph* graph, const void* value) {
    // Clearing the flag first means that a failure further down isn't tried again at the next
    // drawing: the scales just keep their ranges.
    graph->objFlags &= ~uint32_t{kGraphDisplayPending};
    if (graph->IsChart()) return FitChart(graph);
    TDImpPtr plotted = ObjGetTDR(graph);
    const QXDataPtr data = {plotted, const_cast<void*>(value)};
    const int32_t kind = ClassifyPlotData(graph->graphType, &plotted);
    const AutoPlotTypes plots = New_GraphTypeObject(graph, data, 0, kind, 0);
    if (!plots || (plots->PlotCount() && SetNumPlots(graph, plots->PlotCount(), graph->graphData->minPlots))) return;
    if (SyncDigitalPlots(graph, *plots)) return;
    bool changed = false;
    FitScales(graph, *plots, graph->objFlags & kGraphFitAll, &changed);
}

void ScalesFitAgain(StdGraph* graph) {
    // The pending flag makes DrawPlots fit the scales even in a redraw.
    graph->objFlags |= kGraphRedrawAll | kGraphDisplayPending;
    graph->lastAutoScale = 0;  // a user's or program's change is shown without delay
}

// Switches fitting off for the time of the drawing, so that a range just set isn't replaced at
// once by a fitted one. The flags saved in before are put back near the end.
MgErr RedrawGraph(StdGraph* graph, const GraphRedraw& what) {
    constexpr uint32_t kKept = kGraphFitAll | kGraphDisplayPending;
    const uint32_t before = graph->objFlags;
    uint32_t reply = 0;
    if (what.scaleKind && what.oldBounds)
        reply = AdjustGraphForScale(graph, what.scaleKind, what.scaleNumber, what.adjustMode, what.oldBounds);
    const bool isWaveform = graph->graphType == kWaveformGraph || graph->graphType == kTransposedWaveformGraph;
    // For these types a new X range still lets the Y scales fit: only kGraphFitX is cleared. After
    // a change of a Y scale, or in an XY graph, no scale is fitted.
    const bool onlyX =
        (what.scaleKind == kXScalePart || what.scaleKind == kHorizontalBarPart) && (isWaveform || graph->IsChart());
    graph->objFlags &= ~(onlyX ? uint32_t{kGraphFitX} : uint32_t{kGraphFitAll});
    graph->objFlags |= kGraphNewXRange | kGraphRedrawAll;
    if (what.draw) {
        const void* const data = graph->owner ? graph->owner->DataPtr(graph, kDataShown) : nullptr;
        // A graph with a pending display isn't drawn here. The update at the end has it drawn and
        // fitted together with the value that waits.
        if (data && HeapGetWindow(graph->heap) && !(before & kGraphDisplayPending)) {
            const ObjCoordSystemScope port(graph);
            reply |= DrawGraphData(graph, data, false, ObjBlinkDrawState(graph, kDrawAll), kMayFitScales);
            // The window would draw it later, with all scales fitted again: also those that keep their new range.
            if (graph->objFlags & kGraphDisplayPending && !graph->IsChart()) FitGraphToData(graph, data);
        }
        Part* const bar = what.scrollBar ? FindPart(graph, kHorizontalBarPart) : nullptr;
        if (bar && !bar->IsHidden()) oUpdate(bar, 0);
    }
    // The flags are added rather than assigned, so those set in the meantime stay. This must
    // follow the drawing and FitGraphToData, which rely on the cleared fit flags.
    graph->objFlags |= before & kKept;
    if (what.finish) graph->objFlags &= ~uint32_t{kGraphNewXRange};
    InvalScaleLegend(graph);
    if (before & kGraphDisplayPending || reply & kReplyRedrawn) oUpdate(graph, 0);
    return reply & kReplyFailed ? kErrNoMemory : kErrNone;
}
