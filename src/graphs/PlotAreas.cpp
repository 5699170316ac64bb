/*
 * Draws the plot areas in layers: background and pictures with the grids between them, then plots,
 * marks and front pictures. DrawPlotAreas directs a whole pass and chooses whether the layers go
 * straight to the current port or into the pixmap in graph->cachedImage, which is then copied to
 * the window. CreateGraphPixmap and ReleaseGraphPixmap own that image and are the places where
 * cachedImage changes here. Plot areas are visited from back to front and the plots in them from
 * last to first, so plot 0 ends up in front. Clip scopes keep what is drawn inside the border of
 * each area.
 */
#include "graphs/PlotAreas.h"

#include <algorithm>
#include <optional>

#include "QXManager/Colors.h"
#include "QXManager/DrawProcs.h"
#include "QXManager/ImagePort.h"
#include "QXManager/Images.h"
#include "QXManager/Pens.h"
#include "graphs/DigitalTraces.h"
#include "graphs/Graph.h"
#include "graphs/GraphActions.h"
#include "graphs/GraphDrawing.h"
#include "graphs/GraphMarks.h"
#include "graphs/PlotBuses.h"
#include "graphs/PlotDrawing.h"
#include "graphs/PlotLines.h"
#include "graphs/PlotTypesPriv.h"
#include "graphs/Scale.h"
#include "graphs/ScaleAttributes.h"
#include "graphs/SpecialGrids.h"
#include "heapobjs/Cosmetic.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ResizeParts.h"
#include "mgcore/DebugStream.h"
#include "qxrt/MemoryManager.h"
#include "windows/ClipScope.h"

namespace {

Cosmetic* AsCosmetic(BasicObject* part) {
    return ObjIsKindOf(part, kCosmeticClass) ? static_cast<Cosmetic*>(part) : nullptr;
}
uint32_t ColorOfArea(const StdGraph* graph, int32_t plotArea) {
    const Cosmetic* const area = AsCosmetic(FindPart(graph, kContentPart, plotArea));
    return area ? area->bgColor : kNoColor;
}

Rect InnerRect(const Part& area, int32_t shift) {  // shift: for a pixmap that has more columns than the window
    // Leaves out the border, which is one pixel wide.
    Rect r = InsetRect(area.bounds, 1);
    r.left = PinnedAdd16(r.left, shift);
    r.right = PinnedAdd16(r.right, shift);
    return r;
}

// Calls function(area) for the visible plot areas, from back to front. It must not make or remove parts.
template <class Function>
void ForEachPlotArea(const StdGraph* graph, const Function& function) {
    graph->ForEachPartFromBack([&](BasicObject* object) {
        if (!object->IsKindOf(kPartClass) || static_cast<Part*>(object)->partID != kContentPart) return;
        if (!object->IsHidden()) function(static_cast<Part*>(object));
    });
}

enum class GridLines { Minor, Major };
void DrawScaleGrid(StdGraph* graph, GridLines which, const Part& area, const Rect* clip, int32_t scaleKind,
                   int32_t offset) {
    Rect place = InnerRect(area, offset);
    // clip is compared with the shifted rectangle, so it has to be given in shifted coordinates as
    // well.
    if (clip && !DSectRect(&place, clip, &place)) return;
    const ClipScope clipped(place);
    Rect seen;  // the visible part: plot areas may be far larger than their window
    DGetClip(&seen);
    if (!DSectRect(&seen, &place, &seen)) return;
    // Not shifted, unlike place: offset is handed to DrawGridLineAtMarker separately.
    const Rect whole = InsetRect(area.bounds, 1);
    const GraphList<ScaleAttrEntry> scales = graph->graphData->scales;
    for (int32_t i = 0; i < ItemCount(scales); i++) {
        // A copy, so that the drawing below does not depend on where the list lies in memory.
        const ScaleAttrEntry entry = (*scales)->items[i];
        // An x scale has grid lines in all plot areas, a y scale just in the area that its port
        // names.
        if (entry.partID != scaleKind || (scaleKind == kYScalePart && entry.port != area.partOrder)) continue;
        const bool isMajor = which == GridLines::Major;
        // Major lines without a colour of their own borrow the minor one. If that is kNoPlotColor
        // too, the scale has no major lines.
        const uint32_t color = isMajor && entry.gridMaxColor != kNoPlotColor ? entry.gridMaxColor : entry.gridMinColor;
        if (color == kNoPlotColor) continue;
        // Lines in the colour of the background could not be seen and are left out. Graphs of an
        // intensity type do not take this short cut.
        if (color == ColorOfArea(graph, area.partOrder) && !IsIntensityType(graph->graphType)) continue;
        Scale* const scale = FindScale(graph, scaleKind, entry.partOrder);
        if (!scale) {
            DbgMsg(kDWarn) << "no y scale";
            continue;
        }
        const PenScope pen;
        SelectPlotPen(color, 0, isMajor ? entry.gridMaxLineStyle : entry.gridMinLineStyle);
        const uint32_t ticks = kWithEndTicks | (isMajor ? kWithInnerTicks : kWithMinorTicks);
        int32_t last = INT32_MIN;  // grid lines on the same pixel are drawn once
        ForEachMarker(scale, kOnlyValues | ticks, [&](const ScaleMarkerRecord& marker) {
            // Compares with the marker just before: positions 40, 40, 41 give two lines. INT32_MIN
            // as the start lets the first marker through.
            if (marker.position != last) DrawGridLineAtMarker(scale, marker, whole, seen, offset);
            last = marker.position;
            return true;
        });
    }
}

// Draws the special grid of an XY graph, if it shows one.
void DrawSpecialGridOf(const StdGraph* graph, const Part& area) {
    const uint32_t flags = graph->graphData->flags;
    if (!IsSpecialXYType(graph->graphType) || !(flags & GraphPrivateData::kShowsSpecialGrid)) return;
    const Scale* const x = FindScale(graph, kXScalePart);
    const Scale* y = nullptr;
    ScaleAttrEntry *ofX, *ofY;
    // Looks for the first y scale that belongs to this plot area. Setting y back to null keeps the
    // loop going past a scale of another area; a scale without an attribute entry is accepted. The
    // search ends when FindScale finds no further scale.
    for (int32_t i = 0; !y && (y = FindScale(graph, kYScalePart, i)); i++) {
        FindPlotAttrEntry(graph, kYScalePart, i, &ofY);
        if (ofY && ofY->port != area.partOrder) y = nullptr;
    }
    FindPlotAttrEntry(graph, kXScalePart, 0, &ofX);
    if (x && y && ofX)
        DrawSpecialGrid(InsetRect(area.bounds, 1), x->map, y->map, graph->graphType, ofX->gridMaxColor,
                        flags & GraphPrivateData::kSpecialGridLabels);
}

void DrawBusesOf(StdGraph* graph, const Part& area, GraphTypeObject& plots) {
    // In a mixed-signal graph, buses are drawn just in the plot areas whose y scale is digital.
    if (!GraphListsBuses(graph) || (graph->graphType != kDigitalGraph && !IsDigitalPlotArea(graph, area.partOrder)))
        return;
    const ClipScope clipped(InsetRect(area.bounds, 1));
    const GraphList<BusRecord> buses = graph->graphData->buses;
    for (int32_t i = 0; i < ItemCount(buses); i++) {
        const BusRecord& bus = (*buses)->items[i];
        // The other records hold single plots, which DrawPlotsOf draws.
        if (bus.isBus && PlotAreaOfBus(graph, bus) == area.partOrder) RenderDigitalBus(graph, i, plots);
    }
}

// Draws the plots of one plot area, from the last to the first.
void DrawPlotsOf(StdGraph* graph, const Part& area, GraphTypeObject* types, int32_t shift = 0) {
    const ClipScope clipped(InnerRect(area, shift));
    const GraphPrivateData* const data = graph->graphData;
    // Counts down, so that a plot with a lower number covers those with higher ones.
    for (int32_t i = ItemCount(data->plots); i-- > 0;) {
        PlotData* const plot = ItemAt(data->plots, i);
        if (!plot || PlotAreaOfPlot(graph, *plot) != area.partOrder) continue;
        // With a types object, it draws the plots that it owns and the others are skipped. Without
        // one, the plots are drawn from their own data below.
        if (types) {
            if (types->OwnsPlot(i)) types->Render(i);
            continue;
        }
        const PrinterResolution resolution;
        // The fill comes first, or it would cover the line of its own plot.
        DrawFillPlot(plot, nullptr, nullptr, graph, i);
        DrawPlot(plot);
    }
}
void DrawAllPlots(StdGraph* graph, GraphTypeObject* types) {
    // An image covers the whole area, whatever plots were saved with the graph.
    const bool isImage = types && IsIntensityType(graph->graphType);
    // Without plots and without an image nothing is drawn, neither buses nor a special grid.
    if (isImage || !ItemCount(graph->graphData->plots)) {
        Rect all;
        GetPlotAreaBounds(graph, &all);
        // An image is left out as well when the first plot area has no colour.
        if (!isImage || ColorOfArea(graph, 0) == kNoColor) return;
        const ClipScope clipped(InsetRect(all, 1));
        // The image is drawn once, as plot 0, and clipped to the rectangle around all plot areas
        // instead of a single one.
        types->Render(0);
        return;
    }
    ForEachPlotArea(graph, [&](Part* area) {
        DrawSpecialGridOf(graph, *area);
        if (types) DrawBusesOf(graph, *area, *types);
        DrawPlotsOf(graph, *area, types);
    });
}

}  // namespace

int32_t PlotAreaOfPlot(const StdGraph* graph, const PlotData& plot) {
    // A plot has no plot area of its own; its y scale decides. If scale 2 has port 1, its plots
    // lie in area 1. A scale without an entry puts them in area 0.
    ScaleAttrEntry* entry;
    FindPlotAttrEntry(graph, kYScalePart, plot.yScale, &entry);
    return entry ? entry->port : 0;
}

void DrawGraphGrids(StdGraph* graph, const Rect* clip, int32_t plotArea, int32_t offset) {
    if (!GraphHasGridOnAxis(graph, kXScalePart) && !GraphHasGridOnAxis(graph, kYScalePart)) return;
    // The kind of line is the outer loop, so that the major lines of both axes lie over the minor
    // ones.
    for (const GridLines lines : {GridLines::Minor, GridLines::Major}) {
        for (const int32_t scaleKind : {kXScalePart, kYScalePart}) {
            ForEachPlotArea(graph, [&](Part* area) {
                if (plotArea == kEveryPlotArea || area->partOrder == plotArea)
                    DrawScaleGrid(graph, lines, *area, clip, scaleKind, offset);
            });
        }
    }
}

// Draws a recorded picture. Its origin is the upper left corner of the plot area.
static void DrawPlotAreaPicture(const StdGraph* graph, int32_t plotArea, LStrHandle picture) {
    const Part* const area = FindPart(graph, kContentPart, plotArea);
    if (!area || !picture || (*picture)->cnt <= 0) return;
    // As large as the plot area, so the picture keeps its scale: an area 200 high and 300 wide
    // gives {0, 0, 200, 300}.
    const Rect source = {0, 0, int16_t(RectHeight(&area->bounds)), int16_t(RectWidth(&area->bounds))};
    constexpr int32_t kSharedStream = 0x10;
    int32_t image = 0;
    // A nonzero answer is an error, and then there is no image to draw or release.
    if (ICreatePict(nullptr, &source, 0, reinterpret_cast<UHandle>(picture), kSharedStream, &image)) return;
    const ClipScope clipped(area->bounds);
    IDrawPicture(image, &source, &area->bounds);
    IRelease(image);
}

void DrawFrontPictures(const StdGraph* graph) {
    const GraphList<PlotImages> images = graph->graphData->images;
    // The index of an entry is also the number of its plot area.
    for (int32_t i = 0; i < ItemCount(images); i++) DrawPlotAreaPicture(graph, i, (*images)->items[i].plotPicFg);
}

void PaintPlotAreaBackgrounds(StdGraph* graph, const Rect* clip, bool asParts, int32_t shift) {
    // An empty clip means nothing to paint, while a null one means no limit.
    if (clip && DEmptyRect(clip)) return;
    const auto paint = [&](const Cosmetic& part) {
        Rect r = InnerRect(part, shift);
        if (clip && !DSectRect(&r, clip, &r)) return;
        const PenScope pen;
        DSelectNormPen(part.bgColor, 0xFFFFFF);
        // An area with kNoColor is transparent: what lies behind it stays visible.
        if (part.bgColor != kNoColor) DPaintRect(&r);
    };
    graph->ForEachPartFromBack([&](BasicObject* object) {
        Cosmetic* const part = AsCosmetic(object);
        if (!part || part->IsHidden()) return;
        if (part->partID == kFramePart && asParts) paint(*part);
        if (part->partID != kContentPart) return;
        asParts ? part->Draw(nullptr, 4) : paint(*part);
        // A graph may have fewer entries here than plot areas, or no data at all; such an area
        // gets its colour and grids without pictures.
        const PlotImages* const images = graph->graphData ? ItemAt(graph->graphData->images, part->partOrder) : nullptr;
        // The order makes the layers: the back picture lies under the grid lines, the middle one
        // over them.
        if (images) DrawPlotAreaPicture(graph, part->partOrder, images->plotPicBg);
        DrawGraphGrids(graph, clip, part->partOrder, shift);
        if (images) DrawPlotAreaPicture(graph, part->partOrder, images->plotPicMg);
    });
}

void DrawPlotsOfAllAreas(StdGraph* graph, int32_t shift) {
    // Without a types object, DrawPlotsOf takes its second path, which draws the fill and the line
    // of each plot.
    ForEachPlotArea(graph, [&](Part* area) { DrawPlotsOf(graph, *area, nullptr, shift); });
}

void ShowGraphPixmap(const StdGraph* graph, const Rect& r, int32_t shift) {
    ForEachPlotArea(graph, [&](Part* area) {
        Rect shown = InsetRect(area->bounds, 1);
        if (!DSectRect(&shown, &r, &shown)) return;
        // A rectangle that begins at 100 in the window is taken from 130 in the pixmap when shift
        // is 30.
        const Rect source = {shown.top, int16_t(shown.left + shift), shown.bottom, int16_t(shown.right + shift)};
        IDraw(int32_t(graph->cachedImage), &source, &shown, 0, 0);
    });
}

int32_t CreateGraphPixmap(StdGraph* graph, const Rect* bounds) {
    Rect all;
    GetPlotAreaBounds(graph, &all);
    if (!bounds) bounds = &all;
    // The old image must go before cachedImage gets the new one, or nothing would hold it any
    // longer. If no new one can be made, cachedImage stays 0 and drawing goes straight to the
    // port.
    ReleaseGraphPixmap(graph);
    int32_t image = 0;
    if (!DEmptyRect(bounds) && !ICreatePixmap(HeapGetWindow(graph->heap), bounds, 0, &image, 0)) IReleaseLost(&image);
    if (!image) {
        DbgMsg(kDPrintf) << "couldn't create pixmap of bnds " << bounds->top << " " << bounds->left << " "
                         << bounds->bottom << " " << bounds->right;
        return 0;
    }
    graph->cachedImage = uint32_t(image);
    const int16_t type = graph->graphType;
    // These types get their backgrounds at once, together with the frame. For the others, the
    // pixmap is filled when the graph is drawn.
    if (IsIntensityType(type) || type == kStripChart) {
        const ImagePort port(image);
        PaintPlotAreaBackgrounds(graph, nullptr, true);
    }
    return image;
}
void ReleaseGraphPixmap(StdGraph* graph) {
    if (graph->cachedImage) IRelease(int32_t(graph->cachedImage));
    // Zero marks that there is no pixmap, so a second call releases nothing.
    graph->cachedImage = 0;
}

uint32_t DrawPlotAreas(StdGraph* graph, const Rect& changed, uint32_t drawing, GraphTypeObject* plots) {
    const bool isOpaque = !(drawing & (kAreaIsTransparent | kAreaIsCovered)), isRedrawn = drawing & kAreaIsRedrawn;
    // The background of such an area cannot be painted alone, since other objects show through it
    // or lie over it. Nothing is drawn now: the rectangle is invalidated, and the window draws all
    // objects in their order. During that redraw, kAreaIsRedrawn lets the call pass.
    if (drawing & kAreaNeedsBackground && !isOpaque && !isRedrawn) {
        InvalObj(graph->heap, &changed);
        return kReplyRedrawn;
    }
    // The pixmap serves just for ports that draw pixels. While a plot blinks, drawing also goes
    // straight to the port.
    const int32_t pixmap = DDrawsPixels() && !gBlinkingPlot ? int32_t(graph->cachedImage) : 0;
    // Drawing goes into the pixmap as long as port holds a value.
    std::optional<ImagePort> port;
    if (pixmap) port.emplace(pixmap);
    if (drawing & kAreaNeedsBackground)
        PaintPlotAreaBackgrounds(graph, nullptr, false);
    else if (isRedrawn)
        DrawGraphGrids(graph, &changed, kEveryPlotArea);
    if (drawing & kHasPlots) DrawAllPlots(graph, plots);
    const bool isLayered = FixedMarksLieBehind();
    // Fixed marks go below the front pictures here, and with a pixmap they become part of it. The
    // movable ones follow after the copy.
    if (isLayered) DrawGraphMarks(graph, plots, MarkPass::Fixed);
    DrawFrontPictures(graph);
    if (pixmap) {
        // Must come before the copy, or the pixmap would be copied into itself instead of the
        // window.
        port.reset();
        Rect all;
        GetPlotAreaBounds(graph, &all);
        ShowGraphPixmap(graph, all, 0);
    }
    DrawGraphMarks(graph, plots, isLayered ? MarkPass::Movable : MarkPass::All);
    if (DDrawsPixels()) DrawToolFeedback(graph);
    return 0;
}
