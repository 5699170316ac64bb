/*
 * Manages the marks of a graph: cursors and annotations, two lists of the same record type. ListOf
 * picks the list, ResizeMarks changes its length and RemoveMark builds on that. The other
 * functions work on single marks: the plots they watch, the numbers of their styles, their scales
 * and plot area, and the size and color of what is drawn. They change marks in place inside the
 * list's memory, so a pointer to a mark must not be used after the list was resized.
 */
#include "graphs/GraphMarks.h"

#include <algorithm>

#include "QXManager/Fonts.h"
#include "execsupp/TextResults.h"
#include "graphs/CursorLegend.h"
#include "graphs/Graph.h"
#include "graphs/PlotTypesPriv.h"
#include "graphs/Scale.h"
#include "graphs/ScaleAttributes.h"
#include "heapobjs/FindPart.h"
#include "mgcore/DebugStream.h"
#include "qxrt/MemoryManager.h"
#include "tables/Cell.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDDataType.h"
#include "typedesc/TDTable.h"

// Returns the address of the graph's own field, so that ResizeMarks can replace the handle in it.
// Every type other than kCursorMarks selects the annotations.
static GraphList<CursorData>* ListOf(const StdGraph* graph, MarkType type) {
    if (!graph->graphData) return nullptr;
    return type == kCursorMarks ? &graph->graphData->cursors : &graph->graphData->annotations;
}
// Gives the handle itself, or null for a graph without data. Get it again after ResizeMarks, which
// may replace or dispose it.
GraphList<CursorData> MarksOf(const StdGraph* graph, MarkType type) {
    const GraphList<CursorData>* const list = ListOf(graph, type);
    return list ? *list : nullptr;
}
MgErr ResizeMarks(StdGraph* graph, MarkType type, int32_t count) {
    constexpr int32_t kGraphDataType = 452, kCursorsElement = 3, kAnnotationsElement = 7;
    GraphList<CursorData>* const list = ListOf(graph, type);
    if (!list || count < 0) return kErrBadArg;
    auto* const handle = reinterpret_cast<UHandle*>(list);
    const uint32_t element = type == kCursorMarks ? kCursorsElement : kAnnotationsElement;
    const TDImpPtr& mark = GetEltTDRFromContainer(GetEltTDR(LazyInitTDRTableEntry(kGraphDataType), element));
    // The list is resized by the type descriptor but indexed as CursorData. If the two sizes
    // differed, each mark after the first would be read from the wrong place.
    if (mark.DataSize() != sizeof(CursorData)) return kErrBadArg;
    if (MgErr err = SetArraySize(mark, handle, count)) return err;
    // An empty list is kept as a null handle. It is disposed only after SetArraySize has brought
    // the count to 0 and so released what the marks own.
    if (!count && *list) {
        DSDisposeHandle(*handle);
        *list = nullptr;
    }
    return kErrNone;
}
void RemoveMark(StdGraph* graph, MarkType type, int32_t index) {
    const GraphList<CursorData> marks = MarksOf(graph, type);
    const int32_t count = ItemCount(marks);
    if (index < 0 || index >= count) return;
    // The other marks keep their order, but those behind the removed one move down by one:
    // removing index 1 from a, b, c, d first gives a, c, d, b and then drops b.
    CursorData* const first = (*marks)->items;
    // Moves it to the end, where ResizeMarks disposes what it owns.
    std::rotate(first + index, first + index + 1, first + count);
    if (ResizeMarks(graph, type, count - 1)) DbgMsg(kDWarn) << "the list of marks keeps its size";
}

// The plots that a cursor watches.

std::vector<int32_t> WatchedPlots(const StdGraph* graph, const CursorData& mark) {
    std::vector<int32_t> plots;
    const GraphList<PlotData> all = graph->graphData ? graph->graphData->plots : nullptr;
    // Without this flag the mark watches nothing here, even if watchPlots still holds numbers.
    if (!(mark.flags & CursorData::kOfSeveralPlots)) return plots;
    if (mark.flags & CursorData::kWatchesAll) {
        for (int32_t i = 0; i < ItemCount(all); i++) plots.push_back(i);
        return plots;
    }
    for (int32_t i = 0; i < ItemCount(mark.watchPlots); i++) {
        const int32_t plot = (*mark.watchPlots)->items[i];
        // The stored numbers may be older than the present list of plots, so those without a plot
        // are left out.
        if (ItemAt(all, plot)) plots.push_back(plot);
    }
    return plots;
}
// Doesn't check that the plots exist, so it can be true while WatchedPlots returns an empty list,
// for example for a cursor that watches all plots of a graph without any.
bool WatchesPlots(const CursorData& mark) {
    return mark.flags & CursorData::kOfSeveralPlots &&
           (mark.flags & CursorData::kWatchesAll || ItemCount(mark.watchPlots));
}
MgErr SetWatchedPlots(const StdGraph* graph, CursorData* mark, const int32_t* plots, int32_t count) {
    const int32_t known = graph->graphData ? ItemCount(graph->graphData->plots) : 0;
    // All numbers are checked before anything is stored, so a single bad one leaves the mark as it
    // was. The flags aren't touched here: the list counts only once kOfSeveralPlots is set.
    if (std::any_of(plots, plots + count, [&](int32_t plot) { return plot < 0 || plot >= known; })) return kErrBadArg;
    if (!count && !mark->watchPlots) return kErrNone;
    const size_t size = offsetof(GraphArray<int32_t>, items) + size_t(count) * sizeof(int32_t);
    if (DSSetHSzOrNewHClr(reinterpret_cast<UHandle*>(&mark->watchPlots), size)) {
        DbgMsg(kDWarn) << "Unable to Allocate Cursor Data";
        return kErrNoMemory;
    }
    (*mark->watchPlots)->count = count;
    std::copy_n(plots, count, (*mark->watchPlots)->items);
    return kErrNone;
}

// Numbers of styles: in each direction a mark has nothing, ticks or a line.

bool LinesOfStyle(uint32_t style, uint32_t* flags) {
    // Styles 0 to 8 are two digits of base 3, one for each direction, and the flags hold each
    // digit in two bits. Style 7 is 2 and 1, which gives 4 * 2 + 1 = 9.
    if (style > 8) return false;
    *flags = 4 * (style / 3) + style % 3;
    return true;
}
uint32_t StyleOfLines(uint32_t flags) {
    const uint32_t lines = flags & CursorData::kLines;
    // The way back takes off the upper digit once, since 4a + b must become 3a + b: flags 9 give 9
    // - 2 = 7, and flags 5 give 5 - 1 = 4.
    return lines & CursorData::kFullHorizontal ? lines - 2 : lines - (lines >> 2 & 1);
}
bool GlyphOfPointStyle(uint32_t style, int16_t* glyph) {
    // Style 0 is glyph 0, and styles 1 to 16 are glyphs 4 to 19. Glyphs 1 to 3 have no style, so
    // PointStyleOfGlyph turns them into 0.
    if (style > 16) return false;
    *glyph = int16_t(style ? style + 3 : 0);
    return true;
}
uint32_t PointStyleOfGlyph(int16_t glyph) {
    return glyph > 3 ? uint32_t(glyph - 3) : 0;
}

// The scales of marks.

MarkScales ScalesOfMark(const StdGraph* graph, const CursorData& mark) {
    const auto find = [&](int32_t kind, int32_t number) {
        Scale* const scale = FindScale(graph, kind, number);
        // If the mark's own scale is gone, any scale of that kind that FindScale gives without a
        // number stands in. The result is null only if that finds none either.
        return scale ? scale : FindScale(graph, kind);
    };
    return {find(kXScalePart, mark.xScale), find(kYScalePart, mark.yScale)};
}
int32_t PlotAreaOfYScale(const StdGraph* graph, int32_t yScale) {
    ScaleAttrEntry* entry;
    FindPlotAttrEntry(graph, kYScalePart, yScale, &entry);
    return entry ? entry->port : 0;
}
int32_t PlotOrFirstOfBus(const StdGraph* graph, int32_t plot) {
    // Numbers below kNoPlot stand for buses: -2 is bus 0 and -5 is bus 3. A bus that is unknown or
    // has no plots gives kNoPlot.
    if (plot >= kNoPlot) return plot;
    const BusRecord* const bus =
        graph->graphData && GraphListsBuses(graph) ? ItemAt(graph->graphData->buses, -2 - int64_t{plot}) : nullptr;
    const int32_t* const first = bus ? ItemAt(bus->plotIndexes, 0) : nullptr;
    return first ? *first : kNoPlot;
}
void TakeScalesOfPlot(const StdGraph* graph, CursorData* mark) {
    // A mark that neither snaps nor belongs to several plots keeps the scales it has.
    if (!(mark->flags & (CursorData::kSnaps | CursorData::kOfSeveralPlots))) return;
    const PlotData* const plot =
        graph->graphData ? ItemAt(graph->graphData->plots, PlotOrFirstOfBus(graph, mark->plot)) : nullptr;
    if (!plot) return;
    mark->xScale = plot->xScale;
    mark->yScale = plot->yScale;
    // The plot area follows from the y scale, so both must change together.
    mark->port = PlotAreaOfYScale(graph, plot->yScale);
}
// The reverse of TakeScalesOfPlot: the plot area stays and the y scale gives way. A scale that
// already lies in the area is kept, otherwise the first listed one there is taken. If the area has
// none, the mark doesn't change.
void MatchYScaleToPlotArea(const StdGraph* graph, CursorData* mark) {
    const GraphList<ScaleAttrEntry> scales = graph->graphData ? graph->graphData->scales : nullptr;
    int32_t first = -1;
    for (int32_t i = 0; i < ItemCount(scales); i++) {
        const ScaleAttrEntry& entry = (*scales)->items[i];
        if (entry.partID != kYScalePart || entry.port != mark->port) continue;
        if (entry.partOrder == mark->yScale) return;
        if (first < 0) first = entry.partOrder;
    }
    if (first >= 0) mark->yScale = uint16_t(first);
}

// The names of marks.

int32_t LabelFontOfCursor(const StdGraph* graph, int32_t cursor) {
    const int32_t font = cursor < 0 ? -1 : FontOfCursorRow(graph, cursor);
    return font < 0 ? gStandardFonts.application : font;
}
bool MeasureMarkLabel(const StdGraph* graph, MarkType type, int32_t index) {
    CursorData* const mark = ItemAt(MarksOf(graph, type), index);
    if (!mark) return false;
    constexpr int32_t kMost = 8000;
    const std::string_view name = mark->name ? TextOf(mark->name) : std::string_view();
    const Point32 size = MeasureCellText(reinterpret_cast<const uint8_t*>(name.data()), int32_t(name.size()),
                                         LabelFontOfCursor(graph, type == kCursorMarks ? index : -1));
    // Limited before the cast, because a very long name could be wider than an int16_t can hold:
    // 40000 would turn negative.
    const Point now = {int16_t(std::min(size.v, kMost)), int16_t(std::min(size.h, kMost))};
    const bool changed = now.v != mark->txSize.v || now.h != mark->txSize.h;
    mark->txSize = now;
    // The new size is stored in any case, but true is returned only if the name is shown, as
    // otherwise nothing visible has changed.
    return changed && mark->flags & CursorData::kShowsName;
}

void SetMarkColor(StdGraph* graph, MarkType type, int32_t index, uint32_t color, bool redraw) {
    CursorData* const mark = ItemAt(MarksOf(graph, type), index);
    if (!mark) {
        DbgMsg(kDWarn) << "no cursPtr";
        return;
    }
    mark->color = color;
    // Without redraw the color is only stored, and drawing is left to the caller.
    if (!redraw) return;
    MarkRedraw places(graph);
    places.Add(*mark);
    places.Draw();
}
