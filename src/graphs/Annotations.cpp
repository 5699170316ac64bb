/*
 * Adds marks with a name to a graph and removes them, and runs the dialog in which a user
 * describes a new one. The dialog collects its answers in a NewAnnotation, which then takes the
 * same path as one made by a program: AddAnnotation grows the graph's list of marks, fills the
 * last one, places it and measures its label. Marks are known by their index in that list. The
 * functions that change the list end by asking for the graph to be drawn again.
 */
#include "graphs/Annotations.h"

#include <climits>

#include "dialogs/Dialogs.h"
#include "execsupp/TextResults.h"
#include "graphs/Graph.h"
#include "graphs/GraphDrawing.h"
#include "graphs/Scale.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/ObjWatcher.h"
#include "mgcore/DebugStream.h"
#include "mgcore/StringUtils.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"

// Takes the first visible plot area that contains the point. A point outside of them gets area 0,
// so that a mark has an area in any case.
static int32_t PlotAreaAt(const StdGraph* graph, Point where) {
    for (int32_t i = 0; const Part* const area = FindPart(graph, kContentPart, i); i++)
        if (!area->IsHidden() && DPtInRect(PackPoint(where), &area->bounds)) return i;
    return 0;
}

MgErr AddAnnotation(StdGraph* graph, const NewAnnotation& annotation) {
    constexpr int32_t kNameAbove = -20;
    // The count before the list grows is also the index of the new mark.
    const int32_t index = ItemCount(MarksOf(graph, kAnnotationMarks));
    if (MgErr err = ResizeMarks(graph, kAnnotationMarks, index + 1)) {
        DbgMsg(kDWarn) << "Annotation array size could not be increased";
        return err;
    }
    CursorData* const mark = ItemAt(MarksOf(graph, kAnnotationMarks), index);
    *mark = {};
    mark->flags = CursorData::kIsAnnotation | CursorData::kShowsName | CursorData::kShortVertical |
                  CursorData::kShortHorizontal | (annotation.hasArrow ? uint32_t{CursorData::kHasArrow} : 0) |
                  (annotation.nameStays ? uint32_t{CursorData::kNameStays} : 0);
    if (MgErr err = LStrFromPtr(&mark->name, int32_t(annotation.name.size()), annotation.name.data())) {
        // The list has already grown, so the unfinished mark is taken out again before the error
        // is returned.
        RemoveMark(graph, kAnnotationMarks, index);
        return err;
    }
    // No plot. This stays so unless the annotation is locked to one plot.
    mark->plot = -1;
    mark->glyph = 16;
    mark->lineWidth = 1;
    mark->color = 0xFFFF00;
    mark->mode = 32;
    // The plot area and its y scale are chosen before the pixels are turned into values, because
    // the values depend on the scales.
    mark->port = PlotAreaAt(graph, annotation.where);
    MatchYScaleToPlotArea(graph, mark);
    mark->loc32 = {annotation.where.v, annotation.where.h};
    UpdateMarkValues(graph, mark);
    // Pixels grow downwards: a mark at v = 100 gets its label at v = 80.
    SetMarkLabelPoint(graph, mark, {mark->loc32.v + kNameAbove, mark->loc32.h});
    if (annotation.lock != NewAnnotation::kFree) {
        const bool isOnePlot = annotation.lock == NewAnnotation::kToOnePlot;
        // Both locks let the mark snap to points, but only kToOnePlot binds it to a plot. That
        // plot's scales must be taken before the search for a point below.
        mark->flags |= CursorData::kSnaps | (isOnePlot ? uint32_t{CursorData::kLocked} : 0);
        if (isOnePlot) {
            mark->plot = annotation.plot;
            TakeScalesOfPlot(graph, mark);
        }
        const AutoPlotTypes plots = GraphTypeObjectForGraph(graph);
        if (PlaceMarkAtPixel(graph, plots.get(), mark, mark->loc32).changed) UpdateMarkPixels(graph, mark);
    }
    // The label is measured after the name and the position are settled.
    MeasureMarkLabel(graph, kAnnotationMarks, index);
    oUpdate(graph, 0);
    return kErrNone;
}
void DeleteAnnotation(StdGraph* graph, int32_t annotation) {
    RemoveMark(graph, kAnnotationMarks, annotation);
    oUpdate(graph, 0);
}
void DeleteAllAnnotations(StdGraph* graph) {
    ResizeMarks(graph, kAnnotationMarks, 0);
    oUpdate(graph, 0);
}

// The dialog for a new annotation.

namespace {

constexpr uint32_t kIsWanted = 1;
enum Item : int32_t { kName = 1, kLock, kPlot, kHidesArrow, kNameStays, kOK, kCancel, kHelp };
enum : int32_t { kEnabled = 0, kGrey = 2 };

// Rows count from 0. The 0 set beforehand remains if the dialog gives no value.
int32_t RowOf(ObjectHeap* dialog, int32_t item) {
    int32_t row = 0;
    DlgGetCtrlVal(dialog, item, kRowValue, &row);
    return row;
}
bool IsOn(ObjectHeap* dialog, int32_t item) {
    uint8_t on = 0;
    DlgGetCtrlVal(dialog, item, kBooleanValue, &on);
    return on;
}
int32_t HandleEvent(WEvent* event, ObjectHeap* dialog, void*) {
    // Items count from 1, so 0 matches none of them, and events without a changed item can only
    // cancel.
    const int32_t item = ItemHasChanged(*event) ? ItemEventOf(*event).item : 0;
    if (item == kLock)
        DlgGrayControl(dialog, kPlot, RowOf(dialog, kLock) == NewAnnotation::kToOnePlot ? kEnabled : kGrey);
    else if (item == kOK)
        DlgQuit(dialog, kIsWanted);
    else if (item == kCancel || event->what == weDlgCancel)
        DlgQuit(dialog, 0);
    return 0;
}

}  // namespace

MgErr CreateAnnotationDialog(StdGraph* graph, Point where) {
    ObjectHeap* const dialog = LoadEngineDialog(9750, HandleEvent, nullptr);
    if (!dialog) return kErrNoMemory;
    if (!ItemCount(graph->graphData->plots)) SetNumPlots(graph, 1);  // an intensity graph may have no plot record yet
    const GraphList<PlotData> plots = graph->graphData->plots;
    for (int32_t i = 0; i < ItemCount(plots); i++) {
        // A plot without a name still gets a row, an empty one. Otherwise later rows would shift,
        // and the chosen row would no longer be the plot's number.
        const LStrHandle name = (*plots)->items[i].plotName;
        if (DlgInsertRingItem(dialog, kPlot, AsPStr(name ? std::string(TextOf(name)) : std::string()), nullptr, INT_MAX,
                              false))
            DbgMsg(kDWarnInternal) << "Could not insert plot name into ring";
    }
    constexpr int32_t kLockTexts = 9750;
    DlgSetRingFromStringList(dialog, kLock, kLockTexts);
    // The handler enables the choice of a plot once the lock is set to one plot.
    DlgGrayControl(dialog, kPlot, kGrey);
    SetReturnButton(dialog, kOK);
    DlgSetKbdFocus(dialog, kName, 0, INT_MAX);
    // Other code can run while the dialog is open and may delete the graph. The watcher tells
    // whether the graph still exists before it is used again.
    const ObjWatcher lives(graph);
    MgErr err = kErrNone;
    if (DlgBoxLoop(dialog) == kIsWanted && lives) {
        NewAnnotation annotation;
        annotation.name = DlgGetCtrlValText(dialog, kName);
        annotation.where = where;
        // The row is taken as a NewAnnotation::Lock, so the texts of this ring must keep the order
        // of that enum.
        annotation.lock = RowOf(dialog, kLock);
        annotation.plot = RowOf(dialog, kPlot);
        annotation.hasArrow = !IsOn(dialog, kHidesArrow);
        annotation.nameStays = IsOn(dialog, kNameStays);
        err = AddAnnotation(graph, annotation);
    }
    DlgUnload(dialog);
    return err;
}
