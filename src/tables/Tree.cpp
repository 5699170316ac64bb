/*
 * Shows a list of items as an outline that can be opened and closed, and lets users and programs
 * change, move, sort and select them. The items lie in one flat list, each parent directly in
 * front of what it contains, and a level tells the depth; texts and looks use the same item
 * numbers. Rows count only the items that can be seen, so methods translate with ItemInRow and
 * RowOf, and a row is outdated once something opens, closes or moves. Such changes run while a
 * KeepPlaces exists, which adjusts focus, scrolling and editor at its end. The selection is stored
 * as tags in the value of the control.
 */
#include "tables/Tree.h"

#include <strings.h>
#include <algorithm>
#include <climits>
#include <numeric>
#include <utility>

#include "QXManager/Colors.h"
#include "QXManager/Pens.h"
#include "execsupp/TextResults.h"
#include "heapobjs/Above.h"
#include "heapobjs/Actions.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/HeapLoad.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/LabelEditing.h"
#include "heapobjs/ObjRecipe.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/PanelImages.h"
#include "heapobjs/ResizeParts.h"
#include "heapobjs/Templates.h"
#include "panel/PanelEvents.h"
#include "panelmenus/ShortcutMenus.h"
#include "qxrt/Drawing.h"
#include "qxrt/Errors.h"
#include "qxrt/Images.h"
#include "tables/Grid.h"
#include "tables/ListStyles.h"
#include "tables/TableUndo.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/SharedTDs.h"
#include "undo/Backups.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"

static HeapClassRegistration<Tree> gClass(kTreeClass, "Tree Control", kBaseListboxClass, "DDO ");
static constexpr uint32_t kItemsChanged = 0x80000800;

// The items themselves are left to LoadObjectData, which knows them by the same name; the two
// names have to stay equal.
static const SaveField kFields[] = {
    Saved<&Tree::treeFlags>("treeFlags", kSaveInt32),
    Saved<&Tree::hierarchyColor>("hierarchyColor", kSaveColor),
    SavedByClass("treeNodeArray"),
};
const HeapObjSaveTable& Tree::SaveTable() const {
    static const HeapObjSaveTable table(kFields, &BaseListbox::Table());
    return table;
}
// The items are made on first use, so the pointer may still be null where it is used directly.
TreeItems& Tree::Items() {
    if (!items) items = new TreeItems;
    return *items;
}
SaveLoadErr Tree::LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) {
    if (tag.id != SaveTag("treeNodeArray")) return BaseListbox::LoadObjectData(load, tag, field);
    return Items().Load(load.reader, 0);
}
MgErr Tree::EndLoadData(HeapLoad& load) {  // makes as many items as there are texts
    // Items and texts have to be equal in number, since both are reached by item number. With 3
    // items and 5 rows of texts, 2 items are added; with 5 items and 3 rows, the texts grow to 5.
    const int32_t count = std::max(Items().Count(), Data().texts.Rows());
    if (!Data().texts.Resize(count, Data().texts.Columns())) return kErrNoMemory;
    Items().Insert(Items().Count(), count - Items().Count());
    return BaseListbox::EndLoadData(load);
}
MgErr Tree::Dispose(int32_t mode) {
    delete std::exchange(items, nullptr);
    return BaseListbox::Dispose(mode);
}
MgErr Tree::CompleteCopy(BasicObject* source, int32_t mode) {
    // At this point the pointer is still that of the source. It is cleared before the base class
    // can fail, or disposing of the unfinished copy would delete the items of the source.
    const TreeItems* const its = std::exchange(items, nullptr);
    if (const MgErr err = BaseListbox::CompleteCopy(source, mode)) return err;
    if (its) items = new TreeItems(*its);
    return kErrNone;
}
BasicObject* Tree::Init(Point place, int16_t templateId) {
    if (!BaseListbox::Init(place, templateId)) return nullptr;
    ObjTemplate from(FourCC("Tree"), templateId);
    if (!from) return nullptr;
    // The reads follow the layout of the template: first the flags, then the color.
    treeFlags = from.Data().ReadUInt32();
    hierarchyColor = from.ReadColor();
    listboxFlags |= kShowsSymbols;
    // A new tree has a string as its value and so selects one item at most; UseType answers with
    // an error or 0.
    return UseType(GetStringTDR()) ? nullptr : this;
}

// Items.

std::string Tree::CellText(CellIndex cell) const {
    // Texts and row headers are stored by item, column headers by column; only the row has to be
    // translated.
    const int32_t item = Items().ItemInRow(cell.row);
    if (cell.row >= 0 && cell.col >= 0) return Data().texts.Has(item, cell.col) ? Data().texts.At(item, cell.col) : "";
    const std::vector<std::string>& headers = cell.row < 0 ? Cells().columnHeaders : Cells().rowHeaders;
    const int32_t index = cell.row < 0 ? cell.col : item;
    return index >= 0 && size_t(index) < headers.size() ? headers[size_t(index)] : std::string();
}
// Null if the row shows no item. The pointer doesn't outlast a change of the texts.
const std::string* Tree::ItemText(int32_t row) const {
    const int32_t item = Items().ItemInRow(row);
    return Data().texts.Has(item, 0) ? &Data().texts.At(item, 0) : nullptr;
}
bool Tree::IsChildOnly(int32_t item) const {
    return treeFlags & kAllChildOnly || Items().At(item).flags & TreeItem::kChildOnly;
}
// The order of the tests matters: a separator can't be selected even if kAllSelectable is set,
// while that flag does override disabled and hidden items. Without it, an item must be child-only
// unless parents may be selected, too.
bool Tree::IsItemSelectable(int32_t item) const {
    if (!Items().Has(item) || Cells().looks.At({item, 0}).glyph == kSeparator) return false;
    if (treeFlags & kAllSelectable) return true;
    const uint32_t flags = Items().At(item).flags;
    return !(flags & (TreeItem::kDisabled | TreeItem::kHidden)) &&
           (flags & TreeItem::kChildOnly || treeFlags & kParentsSelectable);
}

// While items change their rows, this keeps the focus, the scroll position and the cell being edited with their items.
class Tree::KeepPlaces {
public:
    // Has to be made before the first change, while the rows still lead to the right items. From
    // here on the places are item numbers, which Move and Reorder adjust.
    explicit KeepPlaces(Tree* tree)
        : m_tree(tree),
          m_rows(tree->Items().RowCount()),
          m_focus(tree->Items().ItemInRow(tree->focusRow)),
          m_last(tree->Items().ItemInRow(tree->lastSelRow)),
          m_clicked(tree->Data().doubleClickedRow),
          m_edited(tree->IsCellEdited() ? tree->Items().ItemInRow(tree->EditedCell().row) : kHeaderIndex) {}
    // Runs when the items have their final order and levels, and turns the item numbers back into
    // rows. The editor comes first, as it may still store a text. If the last items were removed,
    // focus and last selected row fall back to the item that is last now.
    ~KeepPlaces() {
        const TreeItems& items = m_tree->Items();
        if (m_edited != kHeaderIndex) KeepEditor();
        m_tree->focusRow = items.RowOf(std::min(m_focus, items.Count() - 1));
        m_tree->lastSelRow = items.RowOf(std::min(m_last, items.Count() - 1));
        m_tree->Data().doubleClickedRow = m_clicked;
        if (items.RowCount() < m_rows || m_tree->indexPosRow >= items.RowCount()) m_tree->ScrollBackToRows();
        m_tree->EndOldTip();
        SetHeapDocMod(m_tree->heap, kItemsChanged);
        oUpdate(m_tree, 0);
    }
    KeepPlaces(const KeepPlaces&) = delete;
    KeepPlaces& operator=(const KeepPlaces&) = delete;

    // To be called after the items have changed; a negative count means that items were removed. A
    // place that was removed itself gets a value for "none", which differs: the edited item gets
    // kNoIndex, by which KeepEditor knows that it has to end the edit.
    void Move(CellIndex at, int32_t count) {
        for (int32_t* const item : {&m_focus, &m_last, &m_clicked, &m_edited}) {
            CellIndex place = {*item, 0};
            const int32_t none = item == &m_edited ? kNoIndex : item == &m_clicked ? kEveryIndex : -1;
            *item = MoveCellIndex(&place, {at.row, 0}, count, 0) ? place.row : none;
        }
        // The numbers of items that are being dragged would otherwise point to their neighbors.
        if (std::vector<int32_t>* const dragged = m_tree->ItemsThatGo()) MoveRows(dragged, at.row, count);
        m_tree->Cells().looks.Move(at, count, 0);
        if (!MoveCellIndex(&m_tree->activeCell, at, count, 0)) m_tree->activeCell.row = kNoIndex;
    }
    void Reorder(int32_t first, const std::vector<int32_t>& order) {
        std::vector<int32_t> places(order.size());
        // Here order tells which old item comes to a place, and places the reverse, where an old
        // item goes. With first 2 and order 4, 2, 3, item 4 goes to 2, item 2 to 3 and item 3 to
        // 4. Numbers outside this range stay as they are.
        for (size_t i = 0; i < order.size(); i++) places[size_t(order[i] - first)] = first + int32_t(i);
        const auto move = [&](int32_t* item) {
            if (*item >= first && size_t(*item - first) < places.size()) *item = places[size_t(*item - first)];
        };
        move(&m_focus);
        move(&m_last);
        move(&m_clicked);
        move(&m_edited);
        move(&m_tree->activeCell.row);
        if (std::vector<int32_t>* const dragged = m_tree->ItemsThatGo()) {
            for (int32_t& item : *dragged) move(&item);
            // Moving each number by itself may have broken the ascending order.
            std::sort(dragged->begin(), dragged->end());
        }
        m_tree->Cells().looks.Reorder(first, places);
    }

private:
    void KeepEditor() {
        Grid* const grid = m_tree->GetGrid();
        const TreeItems& items = m_tree->Items();
        if (m_edited == kNoIndex) return grid->EndEdit();
        // The editor moves along with its item. An item number that doesn't exist belongs to the
        // empty row behind the last item, where typing makes a new one.
        if (!items.Has(m_edited) || items.IsShown(m_edited)) {
            grid->labelPosRow = m_tree->ToGrid({items.RowOf(m_edited), 0}).row;
            return grid->FitEditor();
        }
        if (!(grid->Editor()->objFlags & kTextHasChanged)) return grid->EndEdit();
        const int32_t column = m_tree->EditedCell().col;  // the cell is in an item that was closed
        // The text is copied before the edit ends, because it is read from the editor.
        const std::string typed(TextOf(grid->Editor()->GetText()));
        grid->EndEdit();
        m_tree->SetItemText(m_edited, column, typed, false);
    }
    Tree* const m_tree;
    const int32_t m_rows;                // how many there were
    int32_t m_focus, m_last, m_clicked;  // numbers of items
    int32_t m_edited;                    // an item, too; kHeaderIndex for none, kNoIndex when it has gone
};

void Tree::InsertItem(int32_t at, const NewItem& item) {
    KeepPlaces places(this);
    // A place out of range is allowed: -1 inserts at the beginning, a number beyond the end
    // appends.
    at = std::clamp(at, 0, Items().Count());
    ItemTexts& texts = Data().texts;
    if (int32_t(item.texts.size()) > texts.Columns()) texts.Resize(texts.Rows(), int32_t(item.texts.size()));
    texts.InsertRows(at, 1);
    Items().Insert(at, 1);
    // An appended item moves no other: with 4 items before, at is 4 and the count is now 5.
    if (at < Items().Count() - 1) places.Move({at, kEveryIndex}, 1);
    for (size_t column = 0; column < item.texts.size(); column++)
        if (texts.Has(at, int32_t(column))) texts.At(at, int32_t(column)) = item.texts[column];
    // Without a tag of its own, the item is named after its first text that isn't empty; if there
    // is none, the tag is empty.
    const auto named =
        std::find_if(item.texts.begin(), item.texts.end(), [](const std::string& text) { return !text.empty(); });
    Items().SetTag(at, !item.tag.empty() ? item.tag : named == item.texts.end() ? std::string() : *named);
    Items().SetLevel(at, item.level);
    if (item.isChildOnly) Items().SetFlags(at, TreeItem::kChildOnly);
    if (!item.symbol) return;
    CellLook look;
    // The look of a separator applies to the whole row, that of a symbol only to the first column.
    // IsItemSelectable finds the separator there in either case.
    look.cells = {at, item.symbol == kSeparator ? kEveryIndex : 0};
    look.attributes = kCellGlyph;
    look.glyph = item.symbol;
    Cells().looks.Set(look);
}
// Removes the items from first up to, but not including, end. If the content stays, what lies
// behind end within the first item moves up one level: without item 3 at level 1, its children 4
// and 5 go from level 2 to 1. This has to happen while the old numbers are still good.
void Tree::RemoveItems(int32_t first, int32_t end, bool contentStays) {
    KeepPlaces places(this);
    const int32_t last = contentStays ? Items().EndOf(first) : end;
    for (int32_t i = end; i < last; i++) Items().SetLevel(i, Items().At(i).level - 1);
    Data().texts.RemoveRows(first, end - first);
    Items().Remove(first, end - first);
    places.Move({first, kEveryIndex}, first - end);
}
// Texts, items and places must all get the same order, or texts would end up with other items. The
// caller makes the KeepPlaces, since it may change levels before this.
void Tree::ReorderItems(int32_t first, const std::vector<int32_t>& order, KeepPlaces& places) {
    Data().texts.Reorder(first, order);
    Items().Reorder(first, order);
    places.Reorder(first, order);
}

// The items have to be given in ascending order; they go in front of the item that has the number
// to before the move. Without their content, what they contain stays behind and moves up one
// level.
bool Tree::MoveItems(const std::vector<int32_t>& which, int32_t to, int32_t level, bool withContent) {
    TreeItems& its = Items();
    // An item can't go into itself. If item 2 contains 3 and 4, place 5 at a deeper level would
    // still lie within it and is refused; place 5 at its own level is just behind it and is
    // allowed.
    for (const int32_t item : which)
        if (to > item && level > its.At(item).level && to <= its.EndOf(item)) return false;
    KeepPlaces places(this);
    std::vector<bool> moves(size_t(its.Count()));
    int32_t first = to, last = to, end = 0;
    for (const int32_t item : which) {
        if (item < end) continue;  // its parent takes it along
        // The end is found before the levels change, because it depends on them.
        end = its.EndOf(item);
        first = std::min(first, item);
        last = std::max(last, end);
        const int32_t deeper = withContent ? level - its.At(item).level : -1;
        for (int32_t i = item + 1; i < end; i++) {
            its.SetLevel(i, its.At(i).level + deeper);
            moves[size_t(i)] = withContent;
        }
        its.SetLevel(item, level);
        moves[size_t(item)] = true;
    }
    // Only the range between the outermost items concerned and the target is put in order;
    // everything outside it keeps its number.
    std::vector<int32_t> order(size_t(last - first));
    std::iota(order.begin(), order.end(), first);
    const auto between = order.begin() + (to - first);
    // Moving items gather on both sides of the target, and each group keeps its order. If 1 and 4
    // go to 3, the range 1, 2, 3, 4 is split in front of 3; the halves become 2, 1 and 4, 3, so
    // the result is 2, 1, 4, 3.
    std::stable_partition(order.begin(), between, [&](int32_t item) { return !moves[size_t(item)]; });
    std::stable_partition(between, order.end(), [&](int32_t item) { return moves[size_t(item)]; });
    ReorderItems(first, order, places);
    return true;
}

// Sorts the children of an item, which take along what they contain. The levels still to be sorted wait in a list
// instead of a recursion: a tree may be as deep as it is long.
void Tree::Sort(int32_t parent, int32_t column, bool anyCase, bool deep, bool descending) {
    struct Range {
        int32_t first, end;
    };
    const TreeItems& its = Items();
    const ItemTexts& texts = Data().texts;
    const Range whole = parent < 0 ? Range{0, its.Count()} : Range{parent + 1, its.EndOf(parent)};
    const auto compare = [&](int32_t a, int32_t b, int32_t in) {
        const std::string &x = texts.At(a, in), &y = texts.At(b, in);
        return anyCase ? strcasecmp(x.c_str(), y.c_str()) : x.compare(y);
    };
    // Equal texts in the chosen column are decided by the columns from the first on. Items that
    // are equal throughout keep their order, since the sort is stable.
    const auto isBefore = [&](const Range& a, const Range& b) {
        int32_t result = compare(a.first, b.first, column);
        for (int32_t i = 0; i < texts.Columns() && !result; i++) result = compare(a.first, b.first, i);
        return descending ? result > 0 : result < 0;
    };
    std::vector<int32_t> order;
    order.reserve(size_t(whole.end - whole.first));
    std::vector<Range> waiting;  // the next one last; the children of a single item, or everything in it
    std::vector<Range> children;
    // Cuts a range into children, each with all that it contains, by jumping from the end of one
    // to the next. They are pushed in reverse, so that the first one is taken from the back first.
    const auto sortInto = [&](const Range& range) {
        children.clear();
        for (int32_t i = range.first; i < range.end; i = children.back().end)
            children.push_back({i, std::min(its.EndOf(i), range.end)});
        std::stable_sort(children.begin(), children.end(), isBefore);
        waiting.insert(waiting.end(), children.rbegin(), children.rend());
    };
    if (whole.first < whole.end) sortInto(whole);
    // Sorted children land on top of the waiting ranges and so follow their parent at once. Take B
    // (0) with children z (1) and a (2), then A (3): a deep sort yields 3, 0, 2, 1. Without deep,
    // the content of B follows unsorted as 3, 0, 1, 2. Nothing moves until the order is complete,
    // so the ranges stay valid.
    while (!waiting.empty()) {
        const Range next = waiting.back();
        waiting.pop_back();
        order.push_back(next.first);
        if (deep && next.end - next.first > 1)
            sortInto({next.first + 1, next.end});
        else
            for (int32_t i = next.first + 1; i < next.end; i++) order.push_back(i);
    }
    KeepPlaces places(this);
    ReorderItems(whole.first, order, places);
}

// Opening and closing.

void Tree::SetOpen(int32_t item, bool open) {
    const KeepPlaces places(this);
    const uint32_t flags = Items().At(item).flags;
    Items().SetFlags(item, open ? flags & ~uint32_t{TreeItem::kClosed} : flags | TreeItem::kClosed);
}
void Tree::SetAllOpen(bool open) {
    // A single KeepPlaces spans all items, so focus, editor and scrolling are adjusted only once.
    // Items without children get the flag, too.
    const KeepPlaces places(this);
    for (int32_t i = 0; i < Items().Count(); i++) {
        const uint32_t flags = Items().At(i).flags;
        Items().SetFlags(i, open ? flags & ~uint32_t{TreeItem::kClosed} : flags | TreeItem::kClosed);
    }
}
void Tree::ShowItem(int32_t item) {
    // Closed parents are opened directly, without events to programs.
    for (int32_t above = Items().ParentOf(item); above >= 0; above = Items().ParentOf(above))
        if (Items().At(above).flags & TreeItem::kClosed) SetOpen(above, true);
    // The row is looked up only now, since opening the parents has moved it.
    const int32_t row = Items().RowOf(item), inView = CountWholeInView(true);
    if (row >= indexPosRow && row <= indexPosRow + inView) return ScrollToCell({row, 0}, true);
    // The row goes to the top, but no further than the last full view: with 100 rows and 10 in
    // view, row 30 comes to the top, while row 95 scrolls to 90.
    SetFirstInView(true, std::min(row, std::max(Items().RowCount() - inView, 0)));  // shows the items behind it, too
}
// Replaces the item number in the recipe by a row, because the base class counts rows. This has to
// follow ShowItem, which can change the rows.
uint32_t Tree::LocateObject(ObjRecipe& place) {
    const int64_t item = place.indices.empty() ? -1 : place.indices[0];
    if (item >= Items().Count()) return 0;
    if (item >= 0) {
        ShowItem(int32_t(item));
        place.indices[0] = Items().RowOf(int32_t(item));
    }
    return BaseListbox::LocateObject(place);
}

namespace {
// Opens or closes an item once the question to programs is answered. By then the items may have
// moved or the tree may be gone, so it looks up the tag again and asks the watcher first.
class HeldOpening final : public FilterEventData {
public:
    HeldOpening(Tree* tree, std::string tag, bool open)
        : m_tree(tree), m_watcher(tree), m_tag(std::move(tag)), m_open(open) {}
    void CarryOut(EventD&) override {
        const int32_t item = m_watcher ? m_tree->Items().Find(m_tag) : -1;
        if (item < 0) return;
        m_tree->SetOpen(item, m_open);
        RaiseEvent<TreeItemOpenCloseD>(EventsOfControl(m_tree), m_open ? kTreeItemOpenEvent : kTreeItemCloseEvent,
                                       EventText(m_tag.data(), m_tag.size()));
    }

private:
    Tree* const m_tree;
    const ObjWatcher m_watcher;
    const std::string m_tag;
    const bool m_open;
};
class HeldTreeText final : public FilterEventData {
public:
    HeldTreeText(Tree* tree, std::string tag, int32_t column)
        : m_tree(tree), m_watcher(tree), m_tag(std::move(tag)), m_column(column) {}
    void CarryOut(EventD& answer) override {
        const int32_t item = m_watcher ? m_tree->Items().Find(m_tag) : -1;
        if (item < 0) return;
        // The text comes from the answer, not from what was typed, so that a change made by the
        // program counts.
        const std::string text(TextOf(static_cast<const TreeCellEditD&>(answer).text.Get()));
        m_tree->SetItemText(item, m_column, text, false);
        RaiseEvent<TreeCellEditD>(EventsOfControl(m_tree), kCellEditEvent, EventText(m_tag.data(), m_tag.size()),
                                  EventText(text.data(), text.size()), m_column);
    }

private:
    Tree* const m_tree;
    const ObjWatcher m_watcher;
    const std::string m_tag;
    const int32_t m_column;
};
}  // namespace

// Returns 0 if the item has no child to show or already is as wanted; Doit relies on that to go on
// to a child or the parent.
uint32_t Tree::OpenItem(int32_t item, bool open) {
    if (!Items().Has(item) || !Items().HasShownChild(item)) return 0;
    if (open == !(Items().At(item).flags & TreeItem::kClosed)) return 0;
    const std::string tag = Items().At(item).tag;
    const EventText name(tag.data(), tag.size());
    const EventSource source = EventsOfControl(this);
    const bool tells = FPHeapHasEventHandling(heap);
    const auto hold = [&] { return std::make_unique<HeldOpening>(this, tag, open); };
    // If this returns true, the change is left to the HeldOpening, which also raises the event;
    // doing it here as well would do it twice.
    if (tells &&
        RaiseQuestion<TreeItemOpenCloseD>(source, open ? kTreeItemOpenQuestion : kTreeItemCloseQuestion, hold, name))
        return kReplyRedrawn;
    SetOpen(item, open);
    if (tells) RaiseEvent<TreeItemOpenCloseD>(source, open ? kTreeItemOpenEvent : kTreeItemCloseEvent, name);
    return kReplyLookChanged | kReplyRedrawn;
}

// Texts.

uint32_t Tree::SetItemText(int32_t item, int32_t column, const std::string& text, bool isNamedAfterIt) {
    ItemTexts& texts = Data().texts;
    if (!Items().Has(item) || column < 0 || column >= 1 << 16) return kReplyFailed;
    if (column >= texts.Columns() && !texts.Resize(texts.Rows(), column + 1)) return kReplyFailed;
    // The tag follows the text only if no column in front of it has one. With texts "" and "x",
    // typing in column 1 renames the item, but typing in column 2 doesn't.
    bool isFirst = true;
    for (int32_t i = 0; i < column; i++) isFirst &= texts.At(item, i).empty();
    if (isNamedAfterIt && isFirst) Items().SetTag(item, text);
    texts.At(item, column) = text;
    SetHeapDocMod(heap, kItemsChanged);
    FitRow(Items().RowOf(item));
    oUpdate(this, 0);
    return kReplyLookChanged | kReplyRedrawn;
}
// While the panel is edited, items get tags like their texts, and text typed behind the last item makes a new one.
uint32_t Tree::StoreCellText(CellIndex cell, const std::string& text) {
    // An unchanged text causes neither events nor an undo step.
    if (CellText(cell) == text) return 0;
    // Headers have no tags and raise no events here; the corner can't take a text.
    if (cell.row < 0 || cell.col < 0) return cell.row < 0 && cell.col < 0 ? 0 : StoreHeader(cell, text);
    const int32_t item = Items().ItemInRow(cell.row);
    const bool isEdited = ItemsAreWritten();
    if (isEdited) KeepForUndo(this);  // the tag changes, too
    if (!Items().Has(item)) {
        if (!isEdited) return 0;
        InsertItem(Items().Count(), {});
        return SetItemText(Items().Count() - 1, cell.col, text, true);
    }
    const std::string tag = Items().At(item).tag;
    const EventText name(tag.data(), tag.size()), typed(text.data(), text.size());
    const EventSource source = EventsOfControl(this);
    const bool tells = FPHeapHasEventHandling(heap);
    const auto hold = [&] { return std::make_unique<HeldTreeText>(this, tag, cell.col); };
    // The text isn't lost with this 0: the HeldTreeText stores it after the answer.
    if (tells && RaiseQuestion<TreeCellEditD>(source, kCellEditQuestion, hold, name, typed, cell.col)) return 0;
    // The tag changes only while the panel is edited. Otherwise it stays, so that programs and the
    // selection still find the item.
    const uint32_t reply = SetItemText(item, cell.col, text, isEdited);
    if (tells) RaiseEvent<TreeCellEditD>(source, kCellEditEvent, name, typed, cell.col);
    return reply;
}

// The value.

std::vector<std::string> Tree::SelectedTags() const {
    const QXDataPtr value = {ObjGetTDR(this), owner ? owner->DataPtr(const_cast<Tree*>(this), kDataShown) : nullptr};
    if (!value.data) return {};
    if (value.type.IsArray())
        return IsArrayOfTexts(value.type, 1) ? TextsOfArray(value.GetHandle()) : std::vector<std::string>();
    std::string tag;
    return value.GetString(&tag) || tag.empty() ? std::vector<std::string>() : std::vector{tag};
}
// Tags without an item and items within closed ones are left out. The rows are sorted because
// StoreSeenSelection searches them by halving.
std::vector<int32_t> Tree::SelectedRows() const {
    std::vector<int32_t> rows;
    for (const std::string& tag : SelectedTags())
        if (const int32_t item = Items().Find(tag); item >= 0 && Items().IsShown(item))
            rows.push_back(Items().RowOf(item));
    std::sort(rows.begin(), rows.end());
    return rows;
}
// Replaces the whole selection. If only siblings may be selected together, the first row that has
// an item decides, and rows that don't fit it are dropped.
uint32_t Tree::StoreSelection(const std::vector<int32_t>& rows) {
    std::vector<std::string> tags;
    int32_t first = -1;
    for (const int32_t row : rows) {
        const int32_t item = Items().ItemInRow(row);
        if (!Items().Has(item)) continue;
        if (first < 0) first = item;
        if (!(treeFlags & kOnlySiblings) || Items().AreSiblings(first, item)) tags.push_back(Items().At(item).tag);
    }
    return StoreTags(tags);
}
// Keeps the order in which items were selected. Selected items within closed ones stay selected.
uint32_t Tree::StoreSeenSelection(const std::vector<int32_t>& rows) {
    const std::vector<int32_t> before = SelectedRows();
    const auto has = [](const std::vector<int32_t>& all, int32_t row) {
        return std::binary_search(all.begin(), all.end(), row);
    };
    std::vector<std::string> tags = SelectedTags();
    std::erase_if(tags, [&](const std::string& tag) {
        const int32_t item = Items().Find(tag);
        return Items().IsShown(item) && !has(rows, Items().RowOf(item));
    });
    int32_t first = before.empty() ? -1 : Items().ItemInRow(before[0]);
    for (const int32_t row : rows) {
        const int32_t item = Items().ItemInRow(row);
        if (has(before, row) || !Items().Has(item)) continue;
        if (first < 0) first = item;
        if (!(treeFlags & kOnlySiblings) || Items().AreSiblings(first, item)) tags.push_back(Items().At(item).tag);
    }
    return StoreTags(tags);
}
uint32_t Tree::StoreTags(const std::vector<std::string>& tags) {
    if (tags == SelectedTags()) return 0;
    QXDataPtr value = {ObjGetTDR(this), owner ? owner->DataPtr(this, kDataWritten) : nullptr};
    // The old value is backed up before it is written; if that fails, it stays unchanged.
    if (!value.data || BkUpDSObject(heap, this, 0)) return kReplyFailed;
    const MgErr err =
        value.type.IsArray() ? TextsToArray(tags, value) : value.SetString(tags.empty() ? std::string() : tags[0]);
    oUpdate(this, 0);
    return err ? uint32_t{kReplyFailed} : uint32_t{kReplyValueChanged | kReplyRedrawn};
}

// Changes by the user while the panel is edited.

bool Tree::IsItemDisabled(int32_t row) const {
    return Items().At(Items().ItemInRow(row)).flags & TreeItem::kDisabled;
}
uint32_t Tree::DisableItem(int32_t row, bool disable) {
    const int32_t item = Items().ItemInRow(row);
    const uint32_t flags = Items().At(item).flags;
    Items().SetFlags(item, disable ? flags | TreeItem::kDisabled : flags & ~uint32_t{TreeItem::kDisabled});
    // A disabled item loses its selection, while the others keep theirs.
    std::vector<std::string> tags = SelectedTags();
    if (disable) std::erase(tags, Items().At(item).tag);
    return kReplyLookChanged | StoreTags(tags);
}
// Inserts an item. Behind an open item it becomes the first child of that one.
uint32_t Tree::InsertRow(int32_t row, bool behind) {
    const int32_t item = Items().ItemInRow(row);
    const bool isThere = Items().Has(item);
    const bool goesInside =
        isThere && behind && Items().HasShownChild(item) && !(Items().At(item).flags & TreeItem::kClosed);
    NewItem made;
    if (isThere) made.level = Items().At(item).level + goesInside;
    // In front of an item, the new one takes its number. Behind an open parent it goes to the next
    // number, one level deeper; behind any other item it goes after everything that this contains,
    // at the same level. Without an item in the row, InsertItem limits the place.
    InsertItem(!isThere || !behind ? item : goesInside ? item + 1 : Items().EndOf(item), made);
    return kReplyLookChanged;
}
uint32_t Tree::RemoveRow(int32_t row) {
    const int32_t item = Items().ItemInRow(row);
    std::vector<std::string> tags = SelectedTags();
    // The tag has to be taken out of the list before the item is removed, as the number belongs to
    // another item afterwards.
    std::erase(tags, Items().At(item).tag);
    RemoveItems(item, item + 1, true);
    return kReplyLookChanged | StoreTags(tags);
}
// Moves an item with its content one level deeper or up, without changing the order. Returns 0 if
// the outline doesn't allow it.
uint32_t Tree::Indent(int32_t item, bool deeper) {
    TreeItems& its = Items();
    const int32_t end = its.EndOf(item), level = its.At(item).level;
    if (deeper) {
        if (!item || its.At(item - 1).level < level) return 0;  // it is the first child of its parent
        // The item in front would become the parent, which a child-only item can't be.
        if (its.At(item - 1).level == level && IsChildOnly(item - 1)) return 0;
    } else if (level <= 0 || (item + 1 < its.Count() && IsChildOnly(item) && its.At(item + 1).level == level)) {
        return 0;
    }
    KeepForUndo(this);
    const KeepPlaces places(this);
    for (int32_t i = item; i < end; i++) its.SetLevel(i, its.At(i).level + (deeper ? 1 : -1));
    return kReplyLookChanged | kReplyRedrawn;
}

// Cells.

Rect TreeCell::ExpanderZone() const {
    if (level < 0) return {};
    const Rect room = SymbolRect();
    return {room.top, int16_t(room.left - kStep), room.bottom, room.left};
}
CellZone TreeCell::HitTestContent(Point p) const {
    const Rect zone = ExpanderZone();
    // The zone counts even if no expander is drawn there; TrackCells and ClickCode check for
    // children themselves.
    return DPtInRect(PackPoint(p), &zone) ? kOnExpander : ListboxCell::HitTestContent(p);
}
// Draws the lines of the outline and the expander. The lines of a level lie in the middle of its expanders.
void TreeCell::DrawText() const {
    constexpr int32_t kMiddle = 10, kMostLevels = 32, kSize = 10;
    const Rect room = SymbolRect();
    const int32_t middle = (room.top + room.bottom) / 2, left = bounds.left + kMiddle;
    if (hasLines && level >= 0) {
        const PenScope pen;
        PenState color = {};
        color.fore = lineColor;
        const int32_t dots = DNewPen(gGrayPen, kPenFore, &color);
        DSetPenTransparent(dots);
        DSelectPen(dots, 0, 0xFFFFFF);
        const auto upright = [&](int32_t at, int32_t from, int32_t to) {
            if (at >= bounds.right || from >= to) return;
            DMoveTo(at, from);
            DLineTo(at, to);
        };
        // A set bit in ends means that no further item of that level follows, so its line isn't
        // drawn here. There are 32 bits, hence the limit.
        for (int32_t i = 0; i < std::min(level, kMostLevels); i++)
            if (!(ends >> i & 1)) upright(left + i * kStep, bounds.top, bounds.bottom);
        const int32_t own = left + level * kStep;
        const bool goesOn = level < kMostLevels && !(ends >> level & 1);
        // The line of the item's own level starts in the middle for the very first item, as
        // nothing lies above it, and ends there for the last of its siblings.
        upright(own, isFirst ? middle : bounds.top, goesOn ? int32_t{bounds.bottom} : middle);
        if (own < bounds.right) {
            DMoveTo(own, middle);
            DLineTo(symbol ? room.left - 1 : own + kStep, middle);
        }
        if (linesToChildren) upright(own + kStep, symbol ? int32_t{room.bottom} : middle, bounds.bottom);
        // The dotted pen must no longer be selected when it is destroyed.
        DSelectNormPen(0, 0);
        DDestroyPen(dots);
    }
    if (expander) {
        const Rect zone = ExpanderZone();
        const int32_t top = (zone.top + zone.bottom - kSize) / 2, side = (zone.left + zone.right - kSize) / 2;
        const Rect place = {int16_t(top), int16_t(side), int16_t(top + kSize), int16_t(side + kSize)};
        const ColorPair colors = lineColor | uint64_t{backColor} << 32;
        IDraw(expander, nullptr, &place, colors, colors);
    }
    ListboxCell::DrawText();
}

// Rows have the heights of the items that they show.
GridAxis Tree::Axis(bool rows) const {
    if (!rows) return BaseListbox::Axis(false);
    // Heights are stored by item but the grid wants rows. If item 1 is closed and contains 2 and
    // 3, the height of item 5 goes to row 3. Heights of items that can't be seen are left out.
    std::vector<CellLook> looks;
    for (const CellLook& look : Cells().looks.List()) {
        if (!(look.attributes & kCellHeight) || (look.cells.row >= 0 && !Items().IsShown(look.cells.row))) continue;
        looks.push_back(look);
        looks.back().cells.row = Items().RowOf(look.cells.row);
    }
    return {looks, true, HasHeader(false)};
}

// Finds the levels whose lines end at this item; a set bit stands for such a level. Each later
// item clears the bit of its level, and after that only lower levels matter. With levels 0, 1, 2,
// 1, 0 and item 2, bits 1 and 0 are cleared and bit 2 stays set. Levels from 32 on have no bit and
// must not be shifted.
static uint32_t LevelsThatEnd(const TreeItems& items, int32_t item) {
    uint32_t ends = UINT32_MAX;
    int32_t level = items.At(item).level;
    for (int32_t i = item + 1; i < items.Count() && level >= 0; i++) {
        const TreeItem& next = items.At(i);
        if (next.flags & TreeItem::kHidden || next.level > level) continue;
        if (next.level < 32) ends &= ~(1u << next.level);
        level = next.level - 1;
    }
    return ends;
}

BasicCell* Tree::GetCellInfo(int32_t row, int32_t col) {
    constexpr int32_t kClosedImages[] = {0, 662, 660};  // each is followed by the image of the open expander
    // The cell and its text are used again for each call, so the result is good only until the
    // next one.
    static TreeCell& cell = *new TreeCell;
    static std::string text;
    const CellIndex index = FromGrid({row, col});
    const int32_t item = Items().ItemInRow(index.row);
    const bool isItem = Items().Has(item), isInOutline = isItem && !index.col;
    const bool isHit = isItem && (!index.col || listboxFlags & kHighlightsRow) && IsSelected(index.row);
    const bool isDropped = isItem && !index.col && index.row == Data().drop.into && !Data().isDropUnmarked;
    FillCell(cell, index, {isHit || isDropped, isItem && Items().At(item).flags & TreeItem::kDisabled});
    cell.index = {row, col};
    text = CellText(index);
    cell.text = reinterpret_cast<const uint8_t*>(text.data());
    cell.textLength = int32_t(text.size());
    // Without the top indent each level counts one less: top items get level -1 and so have no
    // lines, expander or indent. The bits in ends are shifted by the same number to fit the
    // levels.
    const int32_t top = treeFlags & kNoTopIndent ? 1 : 0;
    cell.level = isInOutline ? Items().At(item).level - top : -1;
    cell.indent = index.row >= 0 && !index.col ? (cell.level + 1) * TreeCell::kStep : 0;
    cell.keepsSymbolRoom |= isInOutline;
    cell.hasLines = isInOutline && ShowsLines() && hierarchyColor != kNoColor;
    cell.ends = cell.hasLines ? LevelsThatEnd(Items(), item) >> top : 0;
    cell.isFirst = !item;
    cell.lineColor = hierarchyColor;
    const bool isParent = isInOutline && Items().HasShownChild(item);
    const bool isOpen = isParent && !(Items().At(item).flags & TreeItem::kClosed);
    cell.linesToChildren = isOpen;
    const uint32_t style = ((treeFlags & kExpanders) + 1) / 2;
    cell.expander = isParent && style < 3 && style ? GetPanelImage(int16_t(kClosedImages[style] + isOpen)) : 0;
    return &cell;
}

// The mouse and the keys.

void Tree::RaiseDoubleClick(int32_t row, const ActionRecord& record) {
    const int32_t item = Items().ItemInRow(row);
    if (!Items().Has(item) || !FPHeapHasEventHandling(heap)) return;
    const std::string& tag = Items().At(item).tag;
    CellIndex cell;
    CellZone zone = kNotInCell;
    if (Grid* const grid = GetGrid()) grid->CellAt(record.where, &cell, &zone);
    const EventSource source = EventsOfControl(this);
    RaiseEvent<TreeDblClkD>(source, kTreeDoubleClickEvent, PointForSource(source, record.event.input.where),
                            record.event.input.modifiers, EventText(tag.data(), tag.size()), ClickCode(item, zone));
}
// The code by which programs know what lies under the mouse.
uint32_t Tree::ClickCode(int32_t item, CellZone zone) const {
    // The position of each name is the number that programs get, so the order must not change.
    enum Code : uint32_t { kText, kBeside, kSymbol, kExpander, kLine, kRightEdge, kBottomEdge, kEdgeCorner, kNothing };
    const uint32_t beside = ShowsLines() ? kLine : kBeside;
    switch (zone) {
        case kInContent:
            return kText;
        case kOnSymbol:
            // Room kept for a symbol that the item doesn't have counts as the space beside the
            // text.
            return Cells().looks.At({item, 0}).glyph ? kSymbol : beside;
        case kOnExpander:
            return Items().HasShownChild(item) ? kExpander : beside;
        case kBesideContent:
            return beside;
        case kOnRightLine:
            return kRightEdge;
        case kOnBottomLine:
            return kBottomEdge;
        case kOnCorner:
            return kEdgeCorner;
        case kNotInCell:
            return kNothing;
    }
    return kNothing;
}
uint32_t Tree::TrackCells(ActionRecord& record) {
    Grid* const grid = GetGrid();
    if (record.event.what != weMouseDown || !grid) return BaseListbox::TrackCells(record);
    CellIndex cell;
    CellZone zone;
    grid->CellAt(record.where, &cell, &zone);
    const int32_t item = Items().ItemInRow(FromGrid(cell).row);
    const bool isDouble = record.event.input.modifiers & kDoubleClick;
    // Only a press on the expander or a double click on an item with children is handled here; the
    // base class does the rest.
    if (!Items().Has(item) || !(zone == kOnExpander || isDouble) || !Items().HasShownChild(item))
        return BaseListbox::TrackCells(record);
    const ObjWatcher self(this);
    const uint32_t stored = TakeFocusByPress();
    if (self && isDouble) {
        Data().doubleClickedRow = item;
        RaiseDoubleClick(FromGrid(cell).row, record);
    }
    // Taking the focus and the double-click event can run other code, after which the tree or the
    // item may be gone.
    if (!self || !Items().Has(item)) return stored;
    // The flag of the closed state is passed as the wish to open, which reverses the state.
    return stored | OpenItem(item, Items().At(item).flags & TreeItem::kClosed);
}
// The right and left arrows open and close an item, or go on to its children or its parent. While the panel is edited,
// "." and "," change its level.
uint32_t Tree::Doit(DoitStep at, uint32_t action, ActionRecord& record) {
    const InputEvent& key = record.event.input;
    const bool isKey = IsKey(record.event);
    const bool isForItself = IsForItself(at);
    const bool opens = key.virtualKey == vkRight || (key.virtualKey == vkAscii && key.character == '+');
    const bool closes = key.virtualKey == vkLeft || (key.virtualKey == vkAscii && key.character == '-');
    const bool isForItems = isForItself && action == kEventAction && isKey && !IsCellEdited();
    const bool indents = key.virtualKey == vkAscii && (key.character == '.' || key.character == ',');
    if (isForItems && indents && HeapTakesAllInput(heap)) {
        const int32_t item = Items().ItemInRow(FocusRow());
        return kReplyTrackOn | (Items().Has(item) && PartIsOperable(this) ? Indent(item, key.character == '.') : 0);
    }
    if (!isForItems || !(opens || closes)) return BaseListbox::Doit(at, action, record);
    if (TheListStyle() == ListStyle::kWithoutFocus) {  // opens or closes all selected items
        const ObjWatcher self(this);
        uint32_t reply = kReplyTrackOn;
        // The loop runs over a copy of the tags, and opening may raise events, so the watcher is
        // asked before each item. Tags without an item do nothing in OpenItem.
        for (const std::string& tag : SelectedTags())
            if (self) reply |= OpenItem(Items().Find(tag), opens);
        return reply;
    }
    const int32_t item = Items().ItemInRow(FocusRow());
    if (!Items().Has(item)) return BaseListbox::Doit(at, action, record);
    // A change of state uses up the key. If there was none, an arrow goes on, while "+" and "-"
    // stop at the next line.
    if (const uint32_t reply = OpenItem(item, opens)) return reply | kReplyTrackOn;
    if (key.virtualKey == vkAscii) return kReplyTrackOn;
    const int32_t row = Items().RowOf(item);
    // An item with children that didn't need opening is open already, so its first child is in the
    // next row.
    const int32_t next = opens ? Items().HasShownChild(item) ? row + 1 : -1 : Items().RowOf(Items().ParentOf(item));
    if (next < 0 || !PartIsOperable(this)) return kReplyTrackOn;
    focusRow = lastSelRow = next;
    ScrollToCell({focusRow, 0}, true);
    oUpdate(this, 0);
    return Select({focusRow}) | kReplyTrackOn;
}

uint32_t Tree::InternalPopUp(ActionRecord& record) {
    enum : int32_t { kOpenAll = 1185, kCloseAll = 1186 };
    if (const uint32_t reply = BaseListbox::InternalPopUp(record)) return reply;
    record.popUp.section++;
    if (BuildsShortcutMenu(record)) {
        AddShortcutSeparator(record);
        // Both items can be chosen only if the tree has items.
        for (const int32_t item : {kOpenAll, kCloseAll}) AddShortcutItem(record, item, Items().Count());
        return 0;
    }
    const int32_t item = ChosenShortcutItem(record);
    if (item != kOpenAll && item != kCloseAll) return 0;
    SetAllOpen(item == kOpenAll);
    return kReplyLookChanged | kReplyRedrawn;
}

// The object has to be a tree, since the cast doesn't check it.
bool IsSystemTree(const BasicObject* tree) {
    return static_cast<const Tree*>(tree)->treeFlags & Tree::kFixedExpanders;
}
