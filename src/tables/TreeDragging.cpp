// Items that the user drags within a tree, from one tree to another, and texts that become items. Items take their
// children along. Programs are asked before an item moves within its tree.
#include <algorithm>

#include "actions/DragManager.h"
#include "actions/Grabbing.h"
#include "heapobjs/KeptObjects.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/StringUtils.h"
#include "panel/PanelEvents.h"
#include "tables/Grid.h"
#include "tables/TableUndo.h"
#include "tables/Tree.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/TDContainer.h"
#include "undo/Backups.h"

static EventText TextOf(const std::string& text) {
    return {text.data(), text.size()};
}

// Each dragged item and everything beneath it becomes one array element with its texts, glyph and
// depth. The list must be in ascending order: for {4, 5, 9} with items 5 and 6 inside 4, end
// becomes 7, so 5 is passed over and 9 starts a new top.
MgErr Tree::DescribeDragged(const std::vector<int32_t>& dragged, DragData& data) const {
    if (dragged.size() == 1) {  // a single item also has its tag in the data
        const AutoDSHandle<LStrHandle> tag(StdStringToLStrHandle(Items().At(dragged[0]).tag));
        const LStrHandle handle = tag.Get();
        if (MgErr err = handle ? data.Add(kDragTreeTag, &handle) : MgErr{kErrNoMemory}) return err;
    }
    QXLocalValue all(TypeOfDragKind(kDragTreeItems));
    const QXLocalValue one(GetEltTDRFromContainer(all.type));
    int32_t end = 0;
    for (const int32_t top : dragged) {
        if (top < end) continue;  // its parent takes it along
        end = Items().EndOf(top);
        for (int32_t item = top; item < end; item++) {
            // A cell without a text still adds an empty one, so that the position of a text tells
            // its column.
            std::vector<std::string> texts;
            for (int32_t column = 0; column < Data().texts.Columns(); column++)
                texts.push_back(Data().texts.Has(item, column) ? Data().texts.At(item, column) : "");
            if (MgErr err = TextsToArray(texts, one.Element(0))) return err;
            one.Element(1).SetInt32(Cells().looks.At({item, 0}).glyph);
            // Levels count from the dragged top: an item at level 3 and its child at level 4 give
            // 0 and 1. TakeDrop adds the level of its target to them.
            one.Element(2).SetInt32(Items().At(item).level - Items().At(top).level);
            if (MgErr err = all.InsertElement(one, -1)) return err;
        }
    }
    return data.Add(kDragTreeItems, all.data);
}

// Over an item that can have children the drop goes into that item. With kDropsBetween this is so only near the middle
// of the item.
DragPlace Tree::PlaceForDrop(Point where) const {
    const DragPlace between = BaseListbox::PlaceForDrop(where);
    CellIndex cell;
    CellZone zone;
    Rect bounds = {};
    if (!between || !GetGrid()->CellAt(where, &cell, &zone, &bounds)) return between;
    const int32_t row = FromGrid(cell).row, item = Items().ItemInRow(row);
    // Has must come before IsChildOnly, as a place without an item has no index to ask about.
    if (row < 0 || !Items().Has(item) || IsChildOnly(item)) return between;
    const int32_t height = RectHeight(&bounds), v = where.v - bounds.top;
    // In an item 20 high, offsets 5 to 9 go into the item; 0 to 4 and 10 to 19 keep the place
    // between rows.
    if (treeFlags & kDropsBetween && (v < height / 4 || v >= height / 2)) return between;
    return {-1, row};
}

// Finds the place for a drop. Between two rows the item becomes a sibling of the upper one, or its first child when
// that is open.
Tree::DropTarget Tree::TargetOf(DragPlace place) const {
    // The result is the index at which to insert, with the level there; callers take a negative
    // index as no place. With A open at level 0, its child B and then C at level 0, row 1 gives
    // {1, 1}, row 2 {2, 1} and row 3 {3, 0}.
    const TreeItems& its = Items();
    if (place.into >= 0) {
        const int32_t item = its.ItemInRow(place.into);
        return its.Has(item) && !IsChildOnly(item) ? DropTarget{item + 1, its.At(item).level + 1} : DropTarget();
    }
    if (place.row < 0) return {};
    if (!place.row) return {0, 0};
    // A place below the last row counts as one directly behind that row. Without rows this asks
    // for row -1, which has no item, and the drop goes to the top.
    const int32_t above = its.ItemInRow(std::min(place.row, its.RowCount()) - 1);
    if (!its.Has(above)) return {0, 0};
    const bool isOpen = !(its.At(above).flags & TreeItem::kClosed) && its.HasShownChild(above);
    if (isOpen) return {above + 1, its.At(above).level + 1};
    // EndOf also passes children that aren't shown: below a closed item 0 with one child the place
    // is {2, 0}, not between the two.
    return {its.EndOf(above), its.At(above).level};
}

// An item that is dragged from a panel being edited may go into the tree of a dialog.
uint32_t Tree::Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) {
    const uint32_t action = BaseListbox::Mouse(tool, at, record);
    if (!action || tool.kind != kDragTool || !GrabRuns() || !PanelFocusOnClick(heap)) return action;
    // AcceptsDrag asks for this tree again when its drag record has no data.
    SetTreeDragTarget(this);
    return kDragOverAction;
}

bool Tree::AcceptsDrag(const DragRecord& drag, DragPlace place) const {
    const DropTarget target = TargetOf(place);
    if (target.item < 0) return false;
    if (!drag.data) return IsTreeDragTarget(this);
    // A copying drag is treated like one from elsewhere, even when it started in this tree, so the
    // check against dropping an item into itself applies to moves alone.
    const std::vector<int32_t>* const own = drag.copies ? nullptr : OwnDraggedItems();
    if (own && own->empty()) return false;  // a program has removed the items
    if (!own && partID == kTreeLegendPart) return false;  // it only lists the plots of its graph
    // For an item at level 1 with index 2 and EndOf 5, the target {5, 2} would be inside it and is
    // refused, while {5, 1} directly behind it is allowed.
    if (own)
        for (const int32_t item : *own)
            if (!Items().Has(item) ||
                (target.item > item && target.item <= Items().EndOf(item) && target.level > Items().At(item).level))
                return false;  // an item can't go into itself
    return drag.data->Has(kDragTreeTag) || drag.data->Has(kDragTreeItems) || drag.data->Has(kDragText);
}

// Tags are looked up anew because indexes shift when items move. Items that are gone or inside a
// closed one are left out, and when none remains the selection stays as it is.
uint32_t Tree::SelectItems(const std::vector<std::string>& tags) {
    std::vector<int32_t> rows;
    for (const std::string& tag : tags)
        if (const int32_t item = Items().Find(tag); item >= 0 && Items().IsShown(item))
            rows.push_back(Items().RowOf(item));
    if (rows.empty()) return 0;
    focusRow = lastSelRow = rows[0];
    return Select(std::move(rows));
}

uint32_t Tree::MoveDragged(const std::vector<std::string>& tags, DropTarget target) {
    // Going back to the nearest item with a lower level finds the future parent: with levels 0, 1,
    // 1 and the target {3, 1} it is item 0. For level 0 it ends at -1.
    int32_t into = target.item - 1;
    while (into >= 0 && Items().At(into).level >= target.level) into--;
    // This has to be known before the move, after which the parent has children in any case.
    const bool wasEmpty = into >= 0 && !Items().HasChildren(into);
    std::vector<int32_t> items;
    for (const std::string& tag : tags)
        if (const int32_t item = Items().Find(tag); item >= 0) items.push_back(item);
    std::sort(items.begin(), items.end());  // a program that was asked may have sorted them
    if (!MoveItems(items, target.item, target.level)) return kReplyFailed;
    // The move has changed the indexes, so the first item is found by its tag again.
    const int32_t first = tags.empty() ? -1 : Items().Find(tags[0]);
    const int32_t parent = first < 0 ? -1 : Items().ParentOf(first);
    if (parent >= 0 && wasEmpty) SetOpen(parent, true);  // else it stays as the user has left it
    return kReplyLookChanged | kReplyRedrawn | SelectItems(tags);
}

uint32_t Tree::CopyDragged(const Tree& source, int32_t item, DropTarget target) {
    std::vector<NewItem> copies;  // complete before any is inserted, as source and target may be one tree
    // Taking this level off keeps the shape of the branch: levels 3 and 4 dropped at level 1
    // become 1 and 2.
    const int32_t top = source.Items().At(item).level;
    for (int32_t i = item; i < source.Items().EndOf(item); i++) {
        NewItem copy;
        for (int32_t column = 0; column < source.Data().texts.Columns(); column++)
            copy.texts.push_back(source.Data().texts.Has(i, column) ? source.Data().texts.At(i, column) : "");
        copy.tag = source.Items().At(i).tag;
        copy.level = target.level + source.Items().At(i).level - top;
        copy.symbol = source.Cells().looks.At({i, 0}).glyph;
        copy.isChildOnly = source.Items().At(i).flags & TreeItem::kChildOnly;
        copies.push_back(std::move(copy));
    }
    // Copies go in parent first, at consecutive indexes, so each child lands behind its parent.
    for (size_t i = 0; i < copies.size(); i++) InsertItem(target.item + int32_t(i), copies[i]);
    // The tag is read back from the tree, so that the selection goes by the one which the new item
    // really has.
    return kReplyLookChanged | kReplyRedrawn | SelectItems({Items().At(target.item).tag});
}

// The tag of the item at a place; between two rows that of the upper one.
std::string Tree::TagAt(DragPlace place) const {
    // Row 0 has no upper item and gives the name of the headers. SetTag puts an underscore before
    // tags that start with TREE_, unless told to take them exactly, which keeps such names apart
    // from those of items.
    const int32_t item = Items().ItemInRow(place.into >= 0 ? place.into : place.row - 1);
    return Items().Has(item) ? Items().At(item).tag : "TREE_COLUMN_HEADERS";
}

// A place under the mouse that waits for a program's answer. It is marked when the answer comes,
// and the event follows then.
class Tree::HeldPlace final : public FilterEventData {
public:
    HeldPlace(Tree* tree, DragPlace place) : m_tree(tree), m_place(place) {}
    void CarryOut(EventD& answer) override {
        auto* const tree = static_cast<Tree*>(m_tree.Get());
        // While the program was deciding, the tree may have gone or the drag may have ended; then
        // nothing is left to show.
        if (!tree || !DragRuns()) return;
        tree->ShowDropPlace(m_place);
        const auto& drag = static_cast<const TreeDragD&>(answer);
        tree->Data().isDropUnmarked = !drag.isDrag;
        const auto textOf = [](const EventText& text) { return EventText(text.Get()); };
        RaiseEvent<TreeDragD>(EventsOfControl(tree), kTreeDragEvent, textOf(drag.tag), textOf(drag.parentTag),
                              drag.option, drag.keys.Modifiers());
    }

private:
    const KeptObject m_tree;
    const DragPlace m_place;
};
// Returns true while a question is under way; HeldPlace then does the rest. Otherwise the event is
// raised at once, and false tells the caller that there is nothing to wait for.
bool Tree::AsksAboutPlace(DragPlace place, uint32_t modifiers) {
    const std::vector<int32_t>* const own = OwnDraggedItems();
    if (!own || own->empty() || !FPHeapHasEventHandling(heap)) return false;
    const std::string tag = Items().At((*own)[0]).tag, parent = TagAt(place);
    // This is 1 for a drop into an item, whereas the drop events in TakeDrop pass 1 for a place
    // between rows.
    const uint8_t goesInto = place.into >= 0;
    const EventSource source = EventsOfControl(this);
    const auto hold = [&] { return std::make_unique<HeldPlace>(this, place); };
    if (RaiseQuestion<TreeDragD>(source, kTreeDragQuestion, hold, TextOf(tag), TextOf(parent), goesInto, modifiers))
        return true;
    RaiseEvent<TreeDragD>(source, kTreeDragEvent, TextOf(tag), TextOf(parent), goesInto, modifiers);
    return false;
}

// A drop that waits while a program is asked. Tags stand for the items, and for the place: within an item or behind it.
class Tree::HeldDrop final : public FilterEventData {
public:
    HeldDrop(Tree* tree, std::vector<std::string> tags, std::string parent, DropTarget target)
        : m_tree(tree), m_tags(std::move(tags)), m_parent(std::move(parent)) {
        const TreeItems& items = tree->Items();
        // Climbs to the item that the target can be described by. With levels 0, 1, 2 and the
        // target {3, 1} it goes from item 2 to item 1, and the drop is behind that. For {3, 3}
        // item 2 itself has a lower level, and the drop is within it.
        int32_t beside = target.item - 1;
        while (beside >= 0 && items.At(beside).level > target.level) beside = items.ParentOf(beside);
        if (beside < 0) return;
        m_beside = items.At(beside).tag;
        m_isWithin = items.At(beside).level < target.level;
    }
    void CarryOut(EventD& answer) override {
        auto* const tree = static_cast<Tree*>(m_tree.Get());
        if (!tree) return;
        const TreeItems& items = tree->Items();
        DropTarget target = {0, 0};
        if (!m_beside.empty()) {
            // Indexes may have changed during the wait, so the target is worked out from the tag
            // again.
            const int32_t beside = items.Find(m_beside);
            if (beside < 0) return;  // the program has removed the item there
            // Within means the first child, one level deeper; otherwise the place is behind the
            // whole branch, at the same level.
            target = {m_isWithin ? beside + 1 : items.EndOf(beside), items.At(beside).level + m_isWithin};
        }
        const auto& drop = static_cast<const TreeDropD&>(answer);
        if (tree->MoveDragged(m_tags, target) & kReplyFailed) return;
        RaiseEvent<TreeDropD>(EventsOfControl(tree), kTreeDropEvent, TextOf(m_tags[0]), TextOf(m_parent), drop.option,
                              drop.keys.Modifiers());
    }

private:
    const KeptObject m_tree;
    const std::vector<std::string> m_tags;
    const std::string m_parent;
    // Empty when the drop goes to the top of the tree, which has no item before it; CarryOut then
    // uses {0, 0}.
    std::string m_beside;
    bool m_isWithin = false;
};

// Items with all that is in them, as DescribeDragged describes them.
static std::vector<TreeItem> WithContent(const TreeItems& items, const std::vector<int32_t>& dragged) {
    // The order has to match that of DescribeDragged, since TakeDrop pairs the two lists by index.
    // These are copies, so inserting into the same tree doesn't disturb them.
    std::vector<TreeItem> all;
    int32_t end = 0;
    for (const int32_t top : dragged) {
        if (top < end || !items.Has(top)) continue;
        end = items.EndOf(top);
        for (int32_t item = top; item < end; item++) all.push_back(items.At(item));
    }
    return all;
}

// A move of the tree's own items goes by tags and may wait for a program. Anything else inserts
// new items: from the array, by copying from the source tree, or from a single text.
uint32_t Tree::TakeDrop(const DragRecord& drag, DragPlace place, uint32_t modifiers) {
    const DropTarget target = TargetOf(place);
    // The backup comes before any change, and a drop without a target makes none.
    if (target.item < 0 || BkUpDSObject(heap, this, 0)) return kReplyFailed;
    KeepForUndo(this);
    if (const std::vector<int32_t>* const own = drag.copies ? nullptr : OwnDraggedItems()) {
        std::vector<std::string> tags;
        // Tags are collected while the indexes still hold; from here on they stand for the items.
        for (const int32_t item : *own) tags.push_back(Items().At(item).tag);
        KeepDraggedItems();
        const std::string parent = TagAt(place);
        const uint8_t isBetween = place.into < 0;
        const EventSource source = EventsOfControl(this);
        const bool tells = FPHeapHasEventHandling(heap);
        const auto hold = [&] { return std::make_unique<HeldDrop>(this, tags, parent, target); };
        // When a program is asked, nothing has moved yet. HeldDrop makes the move later and raises
        // the event itself.
        if (tells && RaiseQuestion<TreeDropD>(source, kTreeDropQuestion, hold, TextOf(tags[0]), TextOf(parent),
                                              isBetween, modifiers))
            return kReplyRedrawn;
        const uint32_t reply = MoveDragged(tags, target);
        if (tells && !(reply & kReplyFailed))
            RaiseEvent<TreeDropD>(source, kTreeDropEvent, TextOf(tags[0]), TextOf(parent), isBetween, modifiers);
        return reply;
    }
    // The source tree knows more about its items than the data, such as their tags.
    const auto* const source = ObjIsKindOf(drag.source, kTreeClass) ? static_cast<const Tree*>(drag.source) : nullptr;
    const bool isOneOfTree = drag.data->Has(kDragTreeTag) && source;
    if (!isOneOfTree && drag.data->Has(kDragTreeItems)) {
        const QXLocalValue all(TypeOfDragKind(kDragTreeItems));
        if (drag.data->Get(kDragTreeItems, all.data)) return kReplyFailed;
        const std::vector<int32_t>* const dragged = source ? source->OwnDraggedItems() : nullptr;
        const std::vector<TreeItem> theirs = dragged ? WithContent(source->Items(), *dragged) : std::vector<TreeItem>();
        // Tags and flags are taken over if the counts agree; otherwise element i needn't belong to
        // item i.
        const bool areTheirs = int32_t(theirs.size()) == all.ArrayElementCount();  // programs may change the data
        std::vector<std::string> tags;
        int32_t deepest = 0;  // programs make such data, too, with any levels
        for (int32_t i = 0; i < all.ArrayElementCount(); i++) {
            const QXDataPtr one = all.Element(i);
            NewItem item;
            item.texts = TextsOfArray(one.Element(0).GetHandle());
            item.symbol = one.Element(1).GetInt32();
            // Each item may be at most one level deeper than the one before it, and the first must
            // be at 0: levels 0, 3, 1 become 0, 1, 1.
            const int32_t level = std::clamp(one.Element(2).GetInt32(), 0, deepest);
            deepest = level + 1;
            item.level = target.level + level;
            if (areTheirs) {
                item.tag = theirs[size_t(i)].tag;
                item.isChildOnly = theirs[size_t(i)].flags & TreeItem::kChildOnly;
            }
            InsertItem(target.item + i, item);
            tags.push_back(Items().At(target.item + i).tag);
        }
        return kReplyLookChanged | kReplyRedrawn | SelectItems(tags);
    }
    NewItem item;
    item.level = target.level;
    if (drag.data->Has(kDragTreeTag)) {
        AutoDSHandle<LStrHandle> tag;
        if (drag.data->Get(kDragTreeTag, tag.Var())) return kReplyFailed;
        const std::string name = LStrHandleToStdString(tag.Get());
        if (source) {
            const int32_t dragged = source->Items().Find(name);
            return dragged < 0 ? uint32_t{kReplyFailed} : CopyDragged(*source, dragged, target);
        }
        // Without a source tree to copy from, the tag is all that is known and becomes the text of
        // the item.
        item.texts = {name};
    } else {
        item.texts.resize(1);
        if (!drag.data->GetText(&item.texts[0])) return kReplyFailed;
        if (drag.data->HasOtherTexts()) gDragRecord->copies = true;
        const QXLocalValue row(TypeOfDragKind(kDragListRow));
        // The row's symbol is optional; when it can't be read, the item keeps its default one.
        if (!drag.data->Get(kDragListRow, row.data)) item.symbol = row.Element(1).GetInt32();
    }
    InsertItem(target.item, item);
    return kReplyLookChanged | kReplyRedrawn | SelectItems({Items().At(target.item).tag});
}

uint32_t Tree::RemoveDragged(const std::vector<int32_t>& dragged) {
    if (partID == kTreeLegendPart) return 0;  // the plots stay in their graph
    if (BkUpDSObject(heap, this, 0)) return kReplyFailed;
    KeepForUndo(this);
    // Going backwards keeps the earlier indexes valid: with {2, 5}, removing 5 first leaves 2 in
    // place. If a child and its parent are both listed, the child goes first and EndOf then covers
    // what is left.
    for (auto item = dragged.rbegin(); item != dragged.rend(); ++item)
        if (Items().Has(*item)) RemoveItems(*item, Items().EndOf(*item));
    return kReplyLookChanged | kReplyRedrawn;
}
