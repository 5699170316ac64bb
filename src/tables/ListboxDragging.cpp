// Items that the user drags out of list boxes and trees, and into them. While something is dragged over a list, a line
// shows between which rows it would go.
#include <algorithm>
#include <numeric>
#include <utility>

#include "actions/DragManager.h"
#include "actions/Grabbing.h"
#include "heapobjs/Annex.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/KeptObjects.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjectState.h"
#include "tables/Grid.h"
#include "tables/Listbox.h"
#include "tables/TableUndo.h"
#include "tdcore/QXDataPtr.h"
#include "undo/Backups.h"
#include "vi/VI.h"

namespace {

// The state of one drag, shared by all list boxes. MakeDragData fills it in the control where the
// drag begins, DragOver and the drop read and change it, and kDragEndedAction empties it.
struct DraggedItems {
    KeptObject control;
    // Row numbers at the current state of the list, so they go stale when its rows change.
    // FindDraggedIn brings them up to date when new texts come.
    std::vector<int32_t> items;
    bool isMoved = false;     // the items were moved within the control, and the drop has done that already
    DragPlace lastPlace;      // the last place under the mouse
    bool isAsked = false;     // a program decides about places
    uint32_t nearEdgeMs = 0;  // see ScrollNearEdge: items can be dropped near an edge before the list scrolls
};
DraggedItems& Dragged() {
    static auto& dragged = *new DraggedItems;  // never destroyed: panels may go after static objects
    return dragged;
}
// Without an annex there are no options, so a copy and a move are both allowed and other controls
// may drop here.
uint32_t DragOptions(const BasicObject* control) {
    const Annex* const annex = FindAnnex(control);
    return annex ? annex->annexDDOFlag : 0;
}
constexpr uint32_t kStaysInSource = 0x10, kOnlyOwn = 0x20;  // bits of DragOptions

}  // namespace

MgErr BaseListbox::MakeDragData(DragData& data) {
    std::vector<int32_t> dragged;
    int32_t last = -1;  // a program may have selected a row twice, or rows that aren't there
    for (const int32_t row : SelectedRows())
        if (row > last && row < ItemCount()) dragged.push_back(ItemOfCell({last = row, 0}).row);
    if (dragged.empty()) return kErrBadArg;
    // Describing comes before Dragged() is touched, so an error here leaves the state as it was.
    if (MgErr err = DescribeDragged(dragged, data)) return err;
    const uint32_t options = DragOptions(this);
    data.operations = options & Annex::kDragModeOn    ? DragOperations::kCopy
                      : options & Annex::kDragModeOff ? DragOperations::kMove
                                                      : DragOperations::kCopyOrMove;
    data.staysInSource = options & kStaysInSource;
    // Starts from an empty state, since isMoved or isAsked from an earlier drag would change how
    // this one ends.
    Dragged() = {};
    Dragged().control = KeptObject(this);
    Dragged().items = std::move(dragged);
    return kErrNone;
}
// Null unless the drag began in this very control. The pointer leads into Dragged(), so it shows
// every later change there.
std::vector<int32_t>* BaseListbox::ItemsThatGo() const {
    return Dragged().control.Is(this) ? &Dragged().items : nullptr;
}
const std::vector<int32_t>* BaseListbox::OwnDraggedItems() const {
    return DragsOwnData(this) ? ItemsThatGo() : nullptr;
}
// Tells kDragEndedAction that the drop has put the items in their new places. Without it a drag
// that ends as a move would remove them afterwards.
void BaseListbox::KeepDraggedItems() const {
    Dragged().isMoved = true;
}

DragPlace BaseListbox::PlaceForDrop(Point where) const {
    const Grid* const grid = GetGrid();
    CellIndex cell;
    CellZone zone;
    Rect bounds = {};
    if (!grid || !const_cast<Grid*>(grid)->CellAt(where, &cell, &zone, &bounds)) return {};
    // The lower half of a row means the place behind it. With row 3 from 40 to 56 the middle is
    // 48, so 47 gives place 3 and 48 gives place 4. The clamp lets the place be ItemCount() at
    // most, which is behind the last row.
    const int32_t row = FromGrid(cell).row, middle = (bounds.top + bounds.bottom) / 2;
    return {std::clamp(row + (where.v >= middle), 0, ItemCount())};
}

// Handles only the drag tool itself; whatever the base class decides for other tools stays. A
// swallowed action means that nothing can be dropped here, while kDragOverAction leads to DragOver
// by way of DoDragAction.
uint32_t BaseListbox::Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) {
    const uint32_t action = BaseTable::Mouse(tool, at, record);
    if (!action || tool.kind != kDragTool) return action;
    EndAtControl(at, this);
    const bool takes = gDragRecord && gDragRecord->data && listboxFlags & kTakesDrops && PartIsOperable(this) &&
                       !ObjIsDisabled(this, true) && !(DragOptions(this) & kOnlyOwn && gDragRecord->source != this);
    // A long press begins a drag, too. While the mouse rests, nothing scrolls, and the items stay where they are.
    const DragPlace place = takes && !IsDraggedFrom(tool.where) ? PlaceForDrop(tool.where) : DragPlace();
    // Own items go on to DragOver even at a place that doesn't accept them, because the list must
    // still scroll there to reach places that do.
    if (!place || (!AcceptsDrag(*gDragRecord, place) && !OwnDraggedItems())) return kSwallowedAction;
    gDragRecord->target = this;
    return kDragOverAction;
}

// Redraws only when the place differs from the one shown, as this is called again and again while
// the mouse moves. An empty place hides the line.
void BaseListbox::ShowDropPlace(DragPlace place) {
    if (place == Data().drop) return;
    Data().drop = place;
    Data().isDropUnmarked = false;
    oUpdate(this, 0);
}
uint32_t BaseListbox::DragOver(ActionRecord& record) {
    // Leaving the control counts as having no place, so the branch below takes back the target and
    // hides the line.
    const DragPlace place = gDragRecord->leaves ? DragPlace() : PlaceForDrop(record.where);
    if (!place || !AcceptsDrag(*gDragRecord, place)) {
        gDragRecord->target = nullptr;
        ShowDropPlace({});
        if (place && OwnDraggedItems())  // an item may go to places behind its own children
            ScrollNearEdge(record.where, true, &Dragged().nearEdgeMs);
        else
            Dragged().nearEdgeMs = 0;
        return 0;
    }
    // A program is asked only when the place has changed, not at each movement of the mouse within
    // the same place.
    const bool isNew = !(place == Dragged().lastPlace);
    Dragged().lastPlace = place;
    if (isNew && AsksAboutPlace(place, record.event.input.modifiers)) {
        Dragged().isAsked = true;
        // From here on isAsked keeps DragOver from showing places by itself, so the line stays
        // hidden until something else sets the place.
        ShowDropPlace({});
    } else if (!Dragged().isAsked) {
        ShowDropPlace(place);
    }
    ScrollNearEdge(record.where, true, &Dragged().nearEdgeMs);
    return 1;
}

uint32_t BaseListbox::DoDragAction(uint32_t action, ActionRecord& record) {
    const DragRecord& drag = *gDragRecord;
    switch (action) {
        case kDragOverAction:
            return DragOver(record);
        case kGrabAction: {
            // The shown place has to be read before ShowDropPlace empties it, as the comparison
            // below needs it.
            const DragPlace place = PlaceForDrop(record.where), shown = Data().drop;
            Dragged().nearEdgeMs = 0;
            ShowDropPlace({});
            if (IsTreeDragTarget(this)) return 0;  // the tree's dialog does the rest
            // Once a program has been asked, own items go only to the place that the list showed
            // at the moment of the drop.
            if (OwnDraggedItems() && Dragged().isAsked && !(place == shown)) return kReplyFailed;
            // Checks again what Mouse has checked, because the control may have changed since the
            // last movement. The data must come before AcceptsDrag, which reads it.
            if (!place || !drag.data || !PartIsOperable(this) || !AcceptsDrag(drag, place)) return kReplyFailed;
            return TakeDrop(drag, place, record.event.input.modifiers);
        }
        case kDragEndedAction: {
            // Takes the state out and empties it in one step, so it is gone even if nothing has to
            // be removed.
            const DraggedItems dragged = std::exchange(Dragged(), {});
            // Rows are removed only if the drag ended as a move, the drop hasn't reordered them
            // here already, and this is the control they came from.
            const bool haveGone = drag.result == DragResult::kMoved && !dragged.isMoved && dragged.control.Is(this);
            return haveGone ? RemoveDragged(dragged.items) : 0;
        }
        default:
            return 0;
    }
}

// List boxes.

namespace {

struct Row {
    std::vector<std::string> texts;
    int32_t symbol = 0;
};
// Element 0 gets the texts of all columns and element 1 the symbol. RowOf reads them in the same
// order, so the two must change together.
MgErr Describe(const Row& row, QXDataPtr out) {
    const MgErr err = TextsToArray(row.texts, out.Element(0));
    out.Element(1).SetInt32(row.symbol);
    return err;
}
Row RowOf(const QXDataPtr& value) {
    return {TextsOfArray(value.Element(0).GetHandle()), value.Element(1).GetInt32()};
}
// Takes the richest kind that is there: several rows, then one row, then plain text, which becomes
// a row with a single column and symbol 0. If reading fails the result is empty, and TakeDrop
// refuses the drop.
std::vector<Row> RowsOf(const DragData& data) {
    std::vector<Row> rows;
    if (data.Has(kDragListRows)) {
        const QXLocalValue all(TypeOfDragKind(kDragListRows));
        if (data.Get(kDragListRows, all.data)) return rows;
        for (int32_t i = 0; i < all.ArrayElementCount(); i++) rows.push_back(RowOf(all.Element(i)));
    } else if (data.Has(kDragListRow)) {
        const QXLocalValue one(TypeOfDragKind(kDragListRow));
        if (!data.Get(kDragListRow, one.data)) rows.push_back(RowOf(one));
    } else if (std::string text; data.GetText(&text)) {
        rows.push_back({{text}, 0});
    }
    return rows;
}

}  // namespace

// Adds all rows as one array. A drag of exactly one row also gets the single row and the text of
// its first column, so that targets that know only text can take it.
MgErr Listbox::DescribeDragged(const std::vector<int32_t>& dragged, DragData& data) const {
    const auto rowAt = [&](int32_t row) {
        Row its;
        for (int32_t column = 0; column < Data().texts.Columns(); column++)
            its.texts.push_back(CellText({row, column}));
        its.symbol = SymbolOf({row, 0});
        return its;
    };
    // Used again for each row. After the loop it holds the last one, which is the only one when it
    // is added by itself below.
    const QXLocalValue one(TypeOfDragKind(kDragListRow));
    QXLocalValue all(TypeOfDragKind(kDragListRows));
    for (const int32_t row : dragged) {
        if (MgErr err = Describe(rowAt(row), one)) return err;
        if (MgErr err = all.InsertElement(one, -1)) return err;
    }
    if (MgErr err = data.Add(kDragListRows, all.data)) return err;
    if (dragged.size() != 1) return kErrNone;
    if (MgErr err = data.Add(kDragListRow, one.data)) return err;  // a single row comes by itself, too
    return data.AddText(CellText({dragged[0], 0}));
}
// Programs write all items anew, also while the user drags some of them.
void Listbox::FindDraggedIn(const ItemTexts& now) const {
    // Data().texts must still hold the old texts here, so this has to run before the new ones are
    // stored.
    std::vector<int32_t>* const dragged = ItemsThatGo();
    if (!dragged) return;
    const ItemTexts& before = Data().texts;
    std::vector<int32_t> found;
    for (const int32_t row : *dragged) {
        // FindAgain reads the old row without checking it, so a row that the old texts don't have
        // is dropped first.
        const int32_t place = before.Has(row, 0) ? now.FindAgain(before, row) : -1;
        if (place >= 0) found.push_back(place);
    }
    // TakeDrop searches these rows by halves and takes the last as the largest, so they must be
    // sorted. Two dragged rows can also find the same one: with A, B, B before and B, A now, rows
    // 1 and 2 both lead to row 0, which is kept once.
    std::ranges::sort(found);
    const auto twice = std::ranges::unique(found);
    found.erase(twice.begin(), twice.end());
    *dragged = std::move(found);
}
// A program on another machine knows the rows by their numbers, and doesn't hear when they get other ones here.
static bool MayMoveRows(const Listbox* list) {
    const VirtualInstrument* const vi = HeapGetVI(list->heap);
    return !vi || !(vi->flags7 & vi7ShowsRemoteVI);
}
bool Listbox::AcceptsDrag(const DragRecord& drag, DragPlace) const {
    return MayMoveRows(this) &&
           (drag.data->Has(kDragText) || drag.data->Has(kDragListRows) || drag.data->Has(kDragListRow));
}

// Reorders the rows with everything that belongs to them.
uint32_t Listbox::ReorderItems(const std::vector<int32_t>& order) {
    // Turns the order around: order has the old row for each new one, places the new row for each
    // old one. Order 0, 2, 3, 1 gives places 0, 3, 1, 2, so old row 1 is now row 3.
    std::vector<int32_t> places(order.size());
    for (size_t i = 0; i < order.size(); i++) places[size_t(order[i])] = int32_t(i);
    // Translates a list of old rows into sorted new ones and drops rows that don't exist, which
    // would read beyond places.
    const auto moved = [&places](std::vector<int32_t> rows) {
        std::erase_if(rows, [&](int32_t row) { return row < 0 || size_t(row) >= places.size(); });
        for (int32_t& row : rows) row = places[size_t(row)];
        std::sort(rows.begin(), rows.end());
        return rows;
    };
    // The selection is translated while it still has the old numbers, and is stored only after
    // everything has been moved.
    const std::vector<int32_t> selected = moved(SelectedRows());
    Data().texts.Reorder(0, order);
    Data().disabled = moved(Data().disabled);
    Cells().looks.Reorder(0, places);
    for (int32_t* const row : {&activeCell.row, &Data().doubleClickedRow})
        if (*row >= 0 && size_t(*row) < places.size()) *row = places[size_t(*row)];
    SetHeapDocMod(heap, kLooksChanged);
    FitAllRows();
    oUpdate(this, 0);
    return StoreSelection(selected) | kReplyLookChanged | kReplyRedrawn;
}

uint32_t Listbox::TakeDrop(const DragRecord& drag, DragPlace place, uint32_t) {
    // The backup comes before any change; if it fails, the list stays as it is.
    if (BkUpDSObject(heap, this, 0)) return kReplyFailed;
    KeepForUndo(this);
    // Only a move of own rows reorders them. A copy within the same list takes the other way below
    // and inserts new rows.
    const std::vector<int32_t>* const own = drag.copies ? nullptr : OwnDraggedItems();
    const auto selectFrom = [this](int32_t first, size_t count) {
        std::vector<int32_t> rows(count);
        std::iota(rows.begin(), rows.end(), first);
        focusRow = lastSelRow = first;
        return Select(std::move(rows));
    };
    if (own) {
        const std::vector<int32_t> dragged = *own;
        const auto isDragged = [&](int32_t row) { return std::binary_search(dragged.begin(), dragged.end(), row); };
        std::vector<int32_t> order;
        order.resize(size_t(ItemCount()));
        std::iota(order.begin(), order.end(), 0);
        // The program has changed the list meanwhile.
        if (dragged.empty() || dragged.back() >= ItemCount()) return kReplyFailed;
        // Gathers the dragged rows around the place and keeps the order among them and among the
        // others. With rows 0 to 4, dragged 0 and 3 and place 2, the front becomes 1, 0 and the
        // rest 3, 2, 4. The result is 1, 0, 3, 2, 4, and the dragged block starts at 1.
        const auto between = order.begin() + place.row;
        const auto first = std::stable_partition(order.begin(), between, [&](int32_t row) { return !isDragged(row); });
        std::stable_partition(between, order.end(), isDragged);
        KeepDraggedItems();
        const auto start = int32_t(first - order.begin());
        const uint32_t reply = ReorderItems(order);
        return reply | selectFrom(start, dragged.size());
    }
    const std::vector<Row> rows = RowsOf(*drag.data);
    if (rows.empty()) return kReplyFailed;
    const auto count = int32_t(rows.size());
    // A positive count makes room for new rows at the place; RemoveDragged uses -1 to take a row
    // away.
    uint32_t reply = MoveItems(place.row, count);
    // A list without kHasColumns takes only the first text of each row.
    const int32_t columns = listboxFlags & kHasColumns ? std::max(Data().texts.Columns(), 1) : 1;
    for (int32_t i = 0; i < count; i++) {
        const Row& row = rows[size_t(i)];
        for (int32_t column = 0; column < int32_t(row.texts.size()); column++) {
            if (column < columns)
                reply |= SetCellText({place.row + i, column}, row.texts[size_t(column)]);
            else if (!row.texts[size_t(column)].empty())
                gDragRecord->copies = true;  // texts that have no room here stay where they were, with their rows
        }
        if (row.symbol) reply |= SetSymbol({place.row + i, 0}, row.symbol);
    }
    return reply | selectFrom(place.row, rows.size());
}
uint32_t Listbox::RemoveDragged(const std::vector<int32_t>& dragged) {
    if (!MayMoveRows(this)) return 0;
    if (BkUpDSObject(heap, this, 0)) return kReplyFailed;
    KeepForUndo(this);
    uint32_t reply = 0;
    // Goes from the last row to the first, so that removing one doesn't shift those still to come.
    // For rows 1 and 3, removing 1 first would turn 3 into 2.
    for (auto row = dragged.rbegin(); row != dragged.rend(); ++row)
        if (*row < ItemCount()) reply |= MoveItems(*row, -1);
    return reply;
}
