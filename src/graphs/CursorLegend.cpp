/*
 * Keeps the cursor legend of a graph, a tree of rows, in step with the graph's cursors, and
 * carries what the user does in the tree back to them. RowsOfCursor works out the rows of one
 * cursor; RebuildCursorLegend sets those of all cursors, while UpdateCursorLegend writes only
 * texts as long as the rows still fit. Tags tie the two sides together: CURSOR_3 is a cursor's own
 * row, CRSR_3_PLOT_1 a plot's row below it. OperateCursorLegend lets the tree handle an event
 * first, then takes over typed text, selection and open or closed rows.
 */
#include "graphs/CursorLegend.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <string>
#include <utility>
#include <vector>

#include "execsupp/TextResults.h"
#include "graphs/DigitalTexts.h"
#include "graphs/Graph.h"
#include "graphs/GraphMarks.h"
#include "graphs/LegendRows.h"
#include "graphs/MarkTracking.h"
#include "graphs/PlotTypesPriv.h"
#include "graphs/Scale.h"
#include "graphs/ScaleAttributes.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/DisplayText.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/ObjWatcher.h"
#include "mgcore/DebugStream.h"
#include "mgcore/ResourceManager.h"
#include "qxrt/MemoryManager.h"
#include "tables/Grid.h"
#include "tables/Tree.h"
#include "tdcore/SharedTDs.h"
#include "windows/ClipScope.h"
#include "windows/EventQueue.h"

namespace {

// These index the texts of a LegendRow as well as the tree's columns. The last one has a text only
// when ShowsZ is true; otherwise a row has three texts.
constexpr int32_t kNameColumn = 0, kXColumn = 1, kYColumn = 2, kZColumn = 3;

bool ShowsZ(const StdGraph* graph) {
    return graph->graphType == kIntensityGraph || graph->graphType == kTransposedIntensityGraph;
}
// Null when the part is not a tree; callers treat that as a graph without a legend.
Tree* LegendOf(const StdGraph* graph) {
    Part* const part = FindPart(graph, kCursorLegendPart);
    return ObjIsKindOf(part, kTreeClass) ? static_cast<Tree*>(part) : nullptr;
}
std::string TagOfCursor(int32_t cursor) {
    return "CURSOR_" + std::to_string(cursor);
}
// The number after the prefix; -1 when the tag begins otherwise.
int32_t NumberIn(std::string_view tag, std::string_view prefix) {
    if (!tag.starts_with(prefix)) return -1;
    tag.remove_prefix(prefix.size());
    int32_t number = -1;
    const auto [end, error] = std::from_chars(tag.data(), tag.data() + tag.size(), number);
    // The digits must reach the end of the tag: CRSR_3_PLOT_1 after the prefix CRSR_3_PLOT_ gives
    // 1, while CURSOR_, CURSOR_3x and CURSOR_-1 give -1, as does a number too large for int32_t.
    return error == std::errc() && end == tag.data() + tag.size() && number >= 0 ? number : -1;
}

std::string NumberText(const Scale* scale, double value) {
    std::string text;
    if (scale) FormatDataForDisplay(scale->Format(), GetFloat64TDR(), &value, scale, &text);
    return text;
}
std::string NameOfPlot(const StdGraph* graph, int32_t plot) {
    const GraphPrivateData& data = *graph->graphData;
    // Plot numbers from -2 downwards stand for buses: -2 is bus 0, -3 is bus 1.
    const BusRecord* const bus = plot <= -2 ? ItemAt(data.buses, -2 - int64_t{plot}) : nullptr;
    const PlotData* const record = bus ? &bus->pData : ItemAt(data.plots, plot);
    // A plot without a name gives an empty text; the text from the resource is for a number that
    // has no plot or bus.
    if (record) return record->plotName ? std::string(TextOf(record->plotName)) : std::string();
    constexpr int32_t kLegendTexts = 10018, kNoPlotText = 6;
    return GetAppIndString(kLegendTexts, kNoPlotText);
}
// Disposes of the handle after copying it, so the caller must not use it again. Null gives an
// empty string.
std::string TakeText(LStrHandle text) {
    std::string out = text ? std::string(TextOf(text)) : std::string();
    DSDisposeHandle(reinterpret_cast<UHandle>(text));
    return out;
}

// Makes the rows of one cursor: its own at level 0, and those of its plots at level 1. The cursor
// must exist, and its list must not be resized while this object is in use, because m_mark refers
// to the record inside the list.
class RowsOfCursor {
public:
    RowsOfCursor(StdGraph* graph, GraphTypeObject* plots, int32_t cursor)
        : m_graph(graph), m_plots(plots), m_cursor(cursor), m_mark(*ItemAt(graph->graphData->cursors, cursor)) {}
    std::vector<LegendRow> Make() {
        m_rows.push_back({TagOfCursor(m_cursor), 0, {m_mark.name ? std::string(TextOf(m_mark.name)) : std::string()}});
        // FillValues and the code below write to the columns by index, so each needs its text
        // beforehand.
        m_rows[0].texts.resize(ShowsZ(m_graph) ? 4 : 3);
        const MarkScales own = ScalesOfMark(m_graph, m_mark);
        const bool isOpen = m_mark.flags & CursorData::kIsOpen;
        // Snapping is tested first, so a cursor with both flags gets the single row of its own
        // plot.
        if (m_mark.flags & CursorData::kSnaps) {
            m_rows[0].isClosed = !isOpen;
            LegendRow child = {"CRSR_" + std::to_string(m_cursor) + "_VAL", 1, {NameOfPlot(m_graph, m_mark.plot)}};
            child.texts.resize(m_rows[0].texts.size());
            m_rows.push_back(std::move(child));
            // The values go where the user can see them: into row 1, the plot's, when the cursor
            // is open, and into row 0, its own, when it is closed.
            FillValues(m_rows[isOpen], own);
        } else if (m_mark.flags & CursorData::kOfSeveralPlots && !ShowsZ(m_graph)) {
            m_rows[0].isClosed = !isOpen;
            // Here the plots share one x, shown in the cursor's own row; AddPlot leaves it out of
            // the rows below.
            if (m_graph->graphType == kMixedSignalGraph) m_rows[0].texts[kXColumn] = NumberText(own.x, m_mark.x);
            for (const int32_t plot : WatchedPlots(m_graph, m_mark)) AddPlot(plot);
        } else {
            FillValues(m_rows[0], own);
        }
        // This gives the rows away, so Make is for one call per object.
        return std::move(m_rows);
    }

private:
    void FillValues(LegendRow& row, const MarkScales& own) {
        row.texts[kXColumn] = NumberText(own.x, m_mark.x);
        row.texts[kYColumn] = TextOfY(own.y);
        if (ShowsZ(m_graph)) row.texts[kZColumn] = NumberText(FindScale(m_graph, kZScalePart), m_mark.z);
    }
    // The caller's object if there is one, otherwise one made at the first need and kept for the
    // other rows. A free cursor doesn't ask for it, and so doesn't pay for it.
    GraphTypeObject* Plots() {
        if (!m_plots && !m_own) m_own = GraphTypeObjectForGraph(m_graph);
        return m_plots ? m_plots : m_own.get();
    }
    std::string TextOfY(const Scale* y) {
        const GraphPrivateData& data = *m_graph->graphData;
        // What stands for y depends on where the cursor sits: a free one shows its number, one on
        // a bus the bus text, one on a plot with kShowsValues that plot's value text, and one on
        // another plot the number again.
        if (!(m_mark.flags & CursorData::kSnaps)) return NumberText(y, m_mark.y);
        if (const BusRecord* const bus = m_mark.plot <= -2 ? ItemAt(data.buses, -2 - int64_t{m_mark.plot}) : nullptr) {
            GraphTypeObject* const plots = Plots();
            return plots ? TakeText(
                               GetDigitalBusStr(m_graph, int32_t(m_mark.index), -2 - m_mark.plot, bus->pData, *plots))
                         : std::string();
        }
        const PlotData* const plot = ItemAt(data.plots, m_mark.plot);
        if (plot && plot->mBits & PlotData::kShowsValues) return DigitalText(m_mark.plot, *plot, int32_t(m_mark.index));
        return NumberText(y, m_mark.y);
    }
    std::string DigitalText(int32_t plot, const PlotData& record, int32_t position) {
        GraphTypeObject* const plots = Plots();
        return plots && plots->OwnsPlot(plot) ? TakeText(plots->GetPointValueString(position, plot, record))
                                              : std::string();
    }
    // The position of x on another plot. The cursor's index holds only for its own plot: others may begin at another
    // time, and have other steps.
    int32_t PositionOn(int32_t plot, double x) {
        GraphTypeObject* const plots = Plots();
        // Without a plot types object the position stays -1; DigitalText then returns an empty
        // text without using it.
        int32_t found = plot, position = -1;
        if (plots) {
            const double at = ValueOnScale(plots->GetPlotScale(kXScalePart, plot), x);
            plots->FindPointAtValue({at, 0, kHorizontalDistance, -1}, &found, &position, nullptr);
        }
        return position;
    }
    // The row is added even when the plot has no value at this x. Its cells then stay empty, so
    // the set of rows depends on the watched plots and not on their data.
    void AddPlot(int32_t plot) {
        const PlotData& record = *ItemAt(m_graph->graphData->plots, plot);
        LegendRow row = {"CRSR_" + std::to_string(m_cursor) + "_PLOT_" + std::to_string(plot),
                         1,
                         {NameOfPlot(m_graph, plot), {}, {}}};
        // Marks the plot on which a locked cursor sits, among the others it watches.
        row.symbol = m_mark.flags & CursorData::kLocked && m_mark.plot == plot;
        const double x = XOfCursorOnPlot(m_graph, Plots(), m_mark, plot);
        double y = 0;
        bool between = false;
        // An x that is not a number means there is no place to look up on this plot, so the search
        // is skipped.
        const PointStatus status =
            std::isnan(x) ? kNothingInReach : PlotValueAt(m_graph, Plots(), plot, x, &y, &between);
        if (status == kPointFound || status == kPointPinned) {
            if (m_graph->graphType != kMixedSignalGraph)
                row.texts[kXColumn] = NumberText(FindScale(m_graph, kXScalePart, record.xScale), x);
            const std::string value = record.mBits & PlotData::kShowsValues
                                          ? DigitalText(plot, record, PositionOn(plot, x))
                                          : NumberText(FindScale(m_graph, kYScalePart, record.yScale), y);
            // Brackets tell a value between two points from one of a point itself: (3.5) as
            // against 3.5.
            row.texts[kYColumn] = between ? "(" + value + ")" : value;
        }
        m_rows.push_back(std::move(row));
    }

    StdGraph* const m_graph;
    // Belongs to the caller and may be null; m_own holds the object made here instead.
    GraphTypeObject* const m_plots;
    const int32_t m_cursor;
    const CursorData& m_mark;
    AutoPlotTypes m_own;
    std::vector<LegendRow> m_rows;
};

}  // namespace

void RebuildCursorLegend(StdGraph* graph) {
    Tree* const legend = LegendOf(graph);
    if (!legend || !graph->graphData) return;
    // One object serves all cursors, so that it isn't made again for each of them.
    const AutoPlotTypes plots = GraphTypeObjectForGraph(graph);
    std::vector<std::vector<LegendRow>> blocks;
    for (int32_t i = 0; i < ItemCount(graph->graphData->cursors); i++)
        blocks.push_back(RowsOfCursor(graph, plots.get(), i).Make());
    SetLegendRows(legend, blocks);
    // The rows of a cursor's plots have the cursor's font.
    for (int32_t item = 0; item < legend->Items().Count(); item++) {
        const int32_t cursor = legend->Items().ParentOf(item);
        if (cursor >= 0) legend->Cells().looks.ShareFont({cursor, kNameColumn}, {item, kNameColumn});
    }
    // Rows may have moved, so the selection is worked out anew from the cursors' active flags
    // before the legend is drawn.
    ShowSelectedCursors(graph);
    oUpdate(legend, 0);
}

void UpdateCursorLegend(StdGraph* graph, int32_t cursor, GraphTypeObject* plots) {
    Tree* const legend = LegendOf(graph);
    // RowsOfCursor doesn't check the cursor's number, so this must come first.
    if (!legend || !graph->graphData || !ItemAt(graph->graphData->cursors, cursor)) return;
    const std::vector<LegendRow> rows = RowsOfCursor(graph, plots, cursor).Make();
    const int32_t at = legend->Items().Find(TagOfCursor(cursor));
    // Only texts can be changed in place. When the cursor has no row yet, or its rows differ from
    // those in the tree, for example because it watches another plot now, the whole legend is made
    // again.
    if (at < 0 || !HasLegendRows(*legend, at, rows)) return RebuildCursorLegend(graph);
    if (SetLegendTexts(legend, at, rows)) oUpdate(legend, 0);
}
void UpdateCursorPlotName(StdGraph* graph, int32_t cursor) {
    UpdateCursorLegend(graph, cursor);
}
void CursorLegendPlotNameChanged(StdGraph* graph, int32_t plot) {
    const GraphList<CursorData> cursors = MarksOf(graph, kCursorMarks);
    if (!LegendOf(graph)) return;
    for (int32_t i = 0; i < ItemCount(cursors); i++) {
        const CursorData& cursor = (*cursors)->items[i];
        // A cursor of several plots may have a row for this plot without sitting on it, so it is
        // updated whatever its own plot is.
        if (cursor.plot == plot || cursor.flags & CursorData::kOfSeveralPlots) UpdateCursorLegend(graph, i);
    }
}

int32_t FontOfCursorRow(const StdGraph* graph, int32_t cursor) {
    const Tree* const legend = LegendOf(graph);
    const int32_t item = legend ? legend->Items().Find(TagOfCursor(cursor)) : -1;
    return item < 0 ? -1 : legend->Cells().looks.At({item, kNameColumn}).font;
}
// The cursor to which a row belongs, be it the cursor's own row or one below it. -1 also when the
// tag's number has no cursor in the graph.
int32_t CursorOfLegendRow(const StdGraph* graph, int32_t row) {
    const Tree* const legend = LegendOf(graph);
    const int32_t item = legend ? legend->Items().ItemInRow(row) : -1;
    if (item < 0 || !legend->Items().Has(item)) return -1;
    const int32_t parent = legend->Items().ParentOf(item);
    const int32_t cursor = NumberIn(legend->Items().At(parent < 0 ? item : parent).tag, "CURSOR_");
    return ItemAt(MarksOf(graph, kCursorMarks), cursor) ? cursor : -1;
}
int32_t PlotOfLegendRow(const StdGraph* graph, int32_t row) {
    const Tree* const legend = LegendOf(graph);
    const int32_t item = legend ? legend->Items().ItemInRow(row) : -1, cursor = CursorOfLegendRow(graph, row);
    if (cursor < 0) return -1;
    // The cursor's own row and a _VAL row lack this prefix and give -1. A cursor was found above,
    // so the item is known to exist.
    return NumberIn(legend->Items().At(item).tag, "CRSR_" + std::to_string(cursor) + "_PLOT_");
}

// The selected cursors.

void ShowSelectedCursors(StdGraph* graph) {
    // The cursors' active flags decide and the tree's selection follows them. TakeSelection goes
    // the other way.
    Tree* const legend = LegendOf(graph);
    const GraphList<CursorData> cursors = MarksOf(graph, kCursorMarks);
    if (!legend) return;
    const std::vector<int32_t> selected = legend->SelectedRows();
    std::vector<int32_t> rows;
    for (int32_t i = 0; i < ItemCount(cursors); i++) {
        if (!(*cursors)->items[i].active) continue;
        // A row below the cursor's own stays selected: another click opens its editor.
        const auto its = std::ranges::find(selected, i, [graph](int32_t row) { return CursorOfLegendRow(graph, row); });
        const int32_t item = legend->Items().Find(TagOfCursor(i));
        if (its != selected.end())
            rows.push_back(*its);
        else if (item >= 0)
            rows.push_back(legend->Items().RowOf(item));
    }
    // Storing only a different selection leaves the tree alone when nothing has changed.
    if (selected != rows) legend->StoreSelection(rows);
}
void SelectOnlyCursor(StdGraph* graph, int32_t cursor) {
    const GraphList<CursorData> cursors = MarksOf(graph, kCursorMarks);
    // A number without a cursor, such as -1, leaves all of them inactive.
    for (int32_t i = 0; i < ItemCount(cursors); i++) (*cursors)->items[i].active = i == cursor;
    if (graph->graphData) graph->graphData->activeCursor = cursor;
    ShowSelectedCursors(graph);
}

// What the user does in the legend.

namespace {

// Moves the cursor along one axis to a typed value, and onto its plot if it has one.
void MoveToTyped(StdGraph* graph, int32_t index, bool alongX, const std::string& typed) {
    CursorData* const cursor = ItemAt(MarksOf(graph, kCursorMarks), index);
    const MarkScales scales = ScalesOfMark(graph, *cursor);
    const Scale* const scale = alongX ? scales.x : scales.y;
    const double old = alongX ? cursor->x : cursor->y;
    double value = old;
    // Nothing happens without a scale, when the text can't be read as a number, or when the value
    // stays the same.
    if (!scale || ScanDataFromDisplay(scale->Format(), typed, GetFloat64TDR(), &old, &value, scale) || value == old)
        return;
    // Needed to the end: for the place to erase, for the flag to restore, and to see whether the
    // cursor has moved.
    const CursorData before = *cursor;
    MarkRedraw places(graph);
    places.Add(before);
    (alongX ? cursor->x : cursor->y) = value;
    const uint32_t keeps = alongX ? CursorData::kKeepsY : CursorData::kKeepsX;
    // The flag of the other axis is set only while the cursor is being placed, and is taken away
    // below unless the cursor had it before.
    cursor->flags |= keeps;
    UpdateMarkPixels(graph, cursor);
    if (FollowsData(*cursor) || ShowsZ(graph)) {
        const AutoPlotTypes plots = GraphTypeObjectForGraph(graph);
        // Placing the cursor on its data may change its values, and then the pixels worked out
        // above no longer hold.
        if (PlaceMarkAtValues(graph, plots.get(), cursor).changed) UpdateMarkPixels(graph, cursor);
    }
    if (!(before.flags & keeps)) cursor->flags &= ~keeps;
    KeepNameInPlace(graph, cursor, before);
    places.Add(*cursor);
    places.Draw();
    // Compares pixels, not values: a new value that falls on the same pixel raises no event.
    if (cursor->loc32.h != before.loc32.h || cursor->loc32.v != before.loc32.v) RaiseCursorMove(graph, index);
}
void Rename(StdGraph* graph, int32_t index, const std::string& name) {
    CursorData* const cursor = ItemAt(MarksOf(graph, kCursorMarks), index);
    MarkRedraw places(graph);
    // The label's area is added before and after measuring, so that a long name is erased
    // completely when a shorter one replaces it.
    places.Add(*cursor);
    LStrFromPtr(&cursor->name, int32_t(name.size()), name.data());
    MeasureMarkLabel(graph, kCursorMarks, index);
    places.Add(*cursor);
    places.Draw();
}

}  // namespace

// The item under a point; -1: there is none.
static int32_t ItemUnder(const Tree& legend, Point where, CellIndex* cell, CellZone* zone) {
    Grid* const grid = legend.GetGrid();
    if (!grid || !grid->CellAt(where, cell, zone)) return -1;
    *cell = legend.FromGrid(*cell);
    // The cell now counts in the tree's rows and columns, no longer in the grid's, so callers can
    // compare its column with the constants above.
    const int32_t item = legend.Items().ItemInRow(cell->row);
    return legend.Items().Has(item) ? item : -1;
}
// The cursor whose symbol lies under a point; -1: there is none.
static int32_t CursorOfSymbol(const Tree& legend, Point where) {
    CellIndex cell;
    CellZone zone;
    const int32_t item = ItemUnder(legend, where, &cell, &zone);
    // On a row without children the expander's place counts as part of the symbol; with children
    // it has to open and close the row.
    if (item < 0 || !(zone == kOnSymbol || (zone == kOnExpander && !legend.Items().HasChildren(item)))) return -1;
    // Rows below a cursor have another prefix and give -1, so a press on their symbols toggles
    // nothing.
    return NumberIn(legend.Items().At(item).tag, "CURSOR_");
}
// True for names and values, except for those in the plot's row of a snapping cursor.
static bool MayEditCell(const StdGraph* graph, const Tree& legend, Point where) {
    CellIndex cell;
    CellZone zone;
    const int32_t item = ItemUnder(legend, where, &cell, &zone);
    if (item < 0) return false;
    const std::string& tag = legend.Items().At(item).tag;
    const bool isPlace = cell.col == kXColumn || cell.col == kYColumn;
    const CursorData* const cursor = ItemAt(MarksOf(graph, kCursorMarks), NumberIn(tag, "CURSOR_"));
    // Among the rows below a cursor, only the _VAL row of a snapping one can be edited, and there
    // x and y but not the plot's name.
    if (!cursor) return tag.ends_with("_VAL") && isPlace;
    if (cell.col == kNameColumn) return true;
    // The plots share the cursor's x, but each has a y of its own, so only x can be typed here.
    if (cursor->flags & CursorData::kOfSeveralPlots) return cell.col == kXColumn;
    return !(cursor->flags & CursorData::kSnaps) && isPlace;
}

namespace {

struct EditedCell {
    std::string tag, text;  // tag: of the cell's row; empty when no cell is being edited
    int32_t column = 0;
};
// Called before the tree handles an event, to keep the text that TakeTypedText compares with
// later. The row is noted by its tag because its number may change when rows open or close.
EditedCell FindEditedCell(const Tree& legend) {
    if (!legend.IsCellEdited()) return {};
    const CellIndex cell = legend.EditedCell();
    const int32_t item = legend.Items().ItemInRow(cell.row);
    if (!legend.Items().Has(item)) return {};
    return {legend.Items().At(item).tag, legend.CellText(cell), cell.col};
}
void TakeTypedText(StdGraph* graph, Tree* legend, const EditedCell& cell) {
    // While a cell is still being edited its text isn't final, so nothing is taken over yet.
    const int32_t item = cell.tag.empty() || legend->IsCellEdited() ? -1 : legend->Items().Find(cell.tag);
    if (item < 0 || !legend->Data().texts.Has(item, cell.column)) return;
    const std::string typed = legend->Data().texts.At(item, cell.column);
    // For a row below a cursor this is the parent's number: a value typed in CRSR_3_VAL moves
    // cursor 3.
    const int32_t cursor = CursorOfLegendRow(graph, legend->Items().RowOf(item));
    if (typed == cell.text || cursor < 0) return;
    // Level 0 is the cursor's own row; the names below it are those of plots.
    if (cell.column == kNameColumn && legend->Items().At(item).level == 0) Rename(graph, cursor, typed);
    if (cell.column == kXColumn || cell.column == kYColumn) MoveToTyped(graph, cursor, cell.column == kXColumn, typed);
}
void TakeSelection(StdGraph* graph, const Tree& legend) {  // also notes which cursors show their plots
    const std::vector<std::string> selected = legend.SelectedTags();
    for (int32_t i = 0; i < ItemCount(graph->graphData->cursors); i++) {
        CursorData& cursor = (*graph->graphData->cursors)->items[i];
        const int32_t item = legend.Items().Find(TagOfCursor(i));
        // A cursor without a row keeps its state, as the tree says nothing about it.
        if (item < 0) continue;
        cursor.active = std::any_of(selected.begin(), selected.end(), [&](const std::string& tag) {
            // A selected row of a plot makes its cursor active too. The underscore at the end
            // keeps cursor 1 from matching CRSR_12_VAL.
            return tag == TagOfCursor(i) || tag.starts_with("CRSR_" + std::to_string(i) + "_");
        });
        // With several selected cursors the last one wins; with none, the old number stays.
        if (cursor.active) graph->graphData->activeCursor = i;
        // Without rows below it a cursor can't be open or closed in the tree, so its flag is left
        // as it is.
        if (!legend.Items().HasChildren(item)) continue;
        const bool isClosed = legend.Items().At(item).flags & TreeItem::kClosed;
        cursor.flags = isClosed ? cursor.flags & ~uint32_t{CursorData::kIsOpen} : cursor.flags | CursorData::kIsOpen;
    }
}

}  // namespace

uint32_t OperateCursorLegend(StdGraph* graph, const ActionRecord& record, const std::function<uint32_t()>& operate) {
    Tree* legend = LegendOf(graph);
    if (!legend) return operate();
    // Operating the legend and moving a cursor may run code that deletes the graph, so this is
    // asked before the graph is used again.
    const ObjWatcher lives(graph);
    legend->treeFlags |= Tree::kParentsSelectable;  // so that rows with plots below them can be selected, too
    const EditedCell cell = FindEditedCell(*legend);
    const bool isRefused = record.event.what == weMouseDown && legend->listboxFlags & BaseListbox::kEditsItems &&
                           !MayEditCell(graph, *legend, record.where);
    // The tree would open an editor on this press; the flag is put back once the press is handled.
    if (isRefused) legend->listboxFlags &= ~uint32_t{BaseListbox::kEditsItems};
    // A press on a cursor's symbol selects or releases that cursor, and leaves the others alone.
    const bool isPressed = record.event.what == weMouseDown && PartIsOperable(legend);
    const int32_t toggled = isPressed ? CursorOfSymbol(*legend, record.where) : -1;

    // A press on a symbol doesn't reach the tree, which would replace the selection; only an open
    // cell editor is ended.
    const uint32_t reply = toggled < 0 ? operate() : legend->EndCellEdit();
    // Looked up again, because the old pointer may no longer hold after the event.
    legend = lives ? LegendOf(graph) : nullptr;
    if (!legend) return reply;
    if (isRefused) legend->listboxFlags |= BaseListbox::kEditsItems;
    if (reply & kReplyFailed || !graph->graphData) return reply;
    TakeTypedText(graph, legend, cell);
    if (!lives) return reply;
    // toggled is -1 for other events, and then there is no such cursor.
    if (CursorData* const cursor = ItemAt(MarksOf(graph, kCursorMarks), toggled)) {
        cursor->active = !cursor->active;
        // The tree must show the new state before TakeSelection reads it, or the old selection
        // would undo the toggle.
        ShowSelectedCursors(graph);
    }
    TakeSelection(graph, *legend);
    // An open editor belongs to a row of the tree, so the rows aren't replaced under it.
    if (!legend->IsCellEdited()) RebuildCursorLegend(graph);
    return reply;
}

void DrawCursorLegendSamples(StdGraph* graph, BasicObject* object) {
    auto* const legend = static_cast<Tree*>(object);
    const Grid* const grid = legend->GetGrid();
    const GraphList<CursorData> cursors = MarksOf(graph, kCursorMarks);
    if (!grid || !ItemCount(cursors)) return;
    const int32_t column = ShowsZ(graph) ? kZColumn + 1 : kZColumn;  // the column after the values
    const int32_t rows = legend->Items().RowCount();
    for (int32_t row = legend->FirstInView(true); row < rows; row++) {
        Rect bounds, visible;
        // Rows are visited from the top, so the first one without a place ends the visible part.
        if (!grid->PlaceOf(legend->ToGrid({row, column}), &bounds, &visible)) break;
        // Rows of plots give -1 here and get no sample.
        const int32_t cursor = NumberIn(legend->Items().At(legend->Items().ItemInRow(row)).tag, "CURSOR_");
        const CursorData* const mark = ItemAt(cursors, cursor);
        const ClipScope clipped(visible);
        if (mark) DrawMarkSample(*mark, InsetRect(bounds, 1));
    }
}

// Making and deleting cursors.

void InitCursorRecord(StdGraph* graph, CursorData* cursor, int32_t index) {
    constexpr int32_t kCursorName = 1, kNameAbove = -20;
    // A name that is already there is kept.
    if (TextOf(cursor->name).empty()) {
        const LStrHandle name = NewPlotText(kCursorName, "Cursor %d", index);
        // The new name is made first, so that without memory the record still has its old one.
        if (name) DSDisposeHandle(reinterpret_cast<UHandle>(std::exchange(cursor->name, name)));
    }
    cursor->plot = cursor->port = 0;
    cursor->index = 0;
    cursor->xScale = cursor->yScale = 0;
    cursor->lineStyle = 0;
    cursor->lineWidth = 1;
    cursor->glyph = 16;
    cursor->color = 0xFFFF00;
    cursor->mode = 32;
    cursor->txOffsetX = cursor->txOffsetY = 0;
    UpdateMarkPixels(graph, cursor);
    // The label is placed from the cursor's pixels, so these must be worked out first: a cursor at
    // v 150 gets its label at 130.
    SetMarkLabelPoint(graph, cursor, {cursor->loc32.v + kNameAbove, cursor->loc32.h});
}

// True when some cursors have rows for plots below them, and others don't.
static bool MixesCursors(const StdGraph* graph) {
    const GraphList<CursorData> cursors = MarksOf(graph, kCursorMarks);
    int32_t withRows = 0;
    for (int32_t i = 0; i < ItemCount(cursors); i++)
        withRows += ((*cursors)->items[i].flags & (CursorData::kSnaps | CursorData::kOfSeveralPlots)) != 0;
    // With three cursors, one or two that can have such rows make this true; none or all three
    // make it false.
    return withRows && withRows < ItemCount(cursors);
}
CursorData* AddGraphCursor(StdGraph* graph, NewCursor kind) {
    // Indexed by the value of NewCursor, so the order must be that of the enumeration.
    constexpr uint32_t kFlags[] = {
        CursorData::kFullVertical | CursorData::kFullHorizontal,
        CursorData::kFullVertical | CursorData::kFullHorizontal | CursorData::kSnaps | CursorData::kIsOpen,
        CursorData::kFullVertical | CursorData::kOfSeveralPlots | CursorData::kKeepsY | CursorData::kIsOpen};
    const int32_t index = ItemCount(MarksOf(graph, kCursorMarks));
    if (ResizeMarks(graph, kCursorMarks, index + 1)) {
        DbgMsg(kDWarn) << "Unable to allocate space for cursors";
        return nullptr;
    }
    // Fetched after resizing, since the items may have moved. The pointer returned holds only
    // until the list is resized again.
    CursorData* const cursor = ItemAt(MarksOf(graph, kCursorMarks), index);
    InitCursorRecord(graph, cursor, index);
    cursor->flags = kFlags[int32_t(kind)];
    if (kind == NewCursor::Free) cursor->port = PlotAreaOfYScale(graph, cursor->yScale);
    // The label can be measured only now that the record has its name.
    MeasureMarkLabel(graph, kCursorMarks, index);
    // The first cursor of a graph becomes the selected one; later ones leave the selection as it
    // is.
    if (!index) SelectOnlyCursor(graph, 0);
    if (Tree* const legend = MixesCursors(graph) ? LegendOf(graph) : nullptr)
        legend->tableFlags |= BaseTable::kRowsFitText;
    RebuildCursorLegend(graph);
    oUpdate(graph, 0);
    return cursor;
}
// Removes the rows of a cursor. The rows of later cursors keep their looks, and get the new numbers of these cursors.
static void RemoveRowsOfCursor(Tree* legend, int32_t cursor) {
    const TreeItems& items = legend->Items();
    const int32_t first = items.Find(TagOfCursor(cursor));
    if (first < 0) return;
    legend->RemoveItems(first, items.EndOf(first));
    // After the removal the next cursor's row stands at first, so every item from here on belongs
    // to a later cursor.
    for (int32_t i = first; i < items.Count(); i++) {
        const std::string tag = items.At(i).tag;  // CURSOR_3, CRSR_3_VAL
        // The number lies between begin and end: 7 and 8 in CURSOR_3, where no second underscore
        // follows, and 5 and 6 in CRSR_3_VAL.
        const size_t begin = tag.find('_') + 1, end = std::min(tag.find('_', begin), tag.size());
        const int32_t number = NumberIn(tag.substr(begin, end - begin), "");
        // CRSR_3_PLOT_1 becomes CRSR_2_PLOT_1: the cursor's number falls by one, the plot's stays.
        if (number > 0)
            legend->Items().SetTag(i, tag.substr(0, begin) + std::to_string(number - 1) + tag.substr(end), true);
    }
}
void DeleteGraphCursor(StdGraph* graph, int32_t cursor) {
    if (!ItemAt(MarksOf(graph, kCursorMarks), cursor)) return;
    // The tags must have their new numbers before the legend is rebuilt, because rows are matched
    // to cursors by them.
    if (Tree* const legend = LegendOf(graph)) RemoveRowsOfCursor(legend, cursor);
    RemoveMark(graph, kCursorMarks, cursor);
    int32_t& active = graph->graphData->activeCursor;
    // Keeps the number on the same cursor: with 3 active, deleting 1 makes it 2. When the active
    // cursor was the last one, the one before it takes over, and an empty list leaves 0.
    if (active > cursor || active >= ItemCount(MarksOf(graph, kCursorMarks))) active = std::max(active - 1, 0);
    RebuildCursorLegend(graph);
    oUpdate(graph, 0);
}
