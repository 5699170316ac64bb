// What the shortcut menu of an array offers besides its data: elements come and go where it was opened.
#include <algorithm>
#include <utility>
#include <vector>

#include "QXManager/Rectangles.h"
#include "controls/Array.h"
#include "controls/ArrayView.h"
#include "controls/DataClipboard.h"
#include "heapobjs/Cluster.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/EventContexts.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/ObjectData.h"
#include "heapobjs/OwnerReplies.h"
#include "menus/Menus.h"
#include "panelmenus/Above.h"
#include "panelmenus/AppMenus.h"
#include "panelmenus/ShortcutMenus.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/TDArray.h"
#include "undo/Backups.h"

enum ArrayItem : int32_t {
    kShowLast = 24,
    kEmpty = 25,
    kCheckBoxes = 127,
    kGoToStart = 129,
    kGoToEnd = 130,
    kShowSelection = 160,
    kVerticalBar = 165,
    kHorizontalBar = 166,
    kVisibleItems = 191,
    kSelectAll = 219,
    kDeleteElement = 376,
    kInsertElement = 377,
    // The four items from here to kDeleteColumn must stay consecutive: IsForTable tests them as a
    // range, and OfferElementItems counts through them.
    kInsertRow = 378,
    kInsertColumn = 379,
    kDeleteRow = 380,
    kDeleteColumn = 381,
    kToClipboard = 1501,
};

// The data is null for an array without an owner, so callers test it first. Those that change the
// value ask with kDataWritten.
static QXDataPtr ValueOf(IndexArray* array, DataMode mode = kDataShown) {
    return {ObjGetTDR(array), array->owner ? array->owner->DataPtr(array, mode) : nullptr};
}

// Scrolls so that the last element comes into the last cell. The last dimension runs along the
// columns and the one before it along the rows; any other shows a single index. With 100 rows and
// lastCell.v of 9, the first row becomes 100 - 1 - 9 = 90. An array without a handle goes to index
// 0.
void IndexArray::ShowLastElement() {
    const QXDataPtr value = ValueOf(this);
    const UHandle array = value.data && value.type.IsArray() ? value.GetHandle() : nullptr;
    std::vector<int32_t> first(size_t(std::max(Dimensions(), 0)));
    for (size_t i = 0; array && i < first.size(); i++) {
        const int32_t shown = i + 1 == first.size() ? lastCell.h : i + 2 == first.size() ? lastCell.v : 0;
        first[i] = std::max(reinterpret_cast<const int32_t*>(*array)[i] - 1 - shown, 0);
    }
    // The loop has taken the only dimension as columns. Here it runs downwards instead: 20
    // elements with lastCell.v of 4 start at 15.
    if (first.size() == 1 && !lastCell.h)  // the array shows as a column
        first[0] = array ? std::max(*reinterpret_cast<const int32_t*>(*array) - 1 - lastCell.v, 0) : 0;
    SetFirstIndices(first);
}

// Sets the selection without touching kShowsSelection, so it may be set while it does not show.
// The end is exclusive: it equals the size, and is 0 for an empty array.
void IndexArray::SelectAll() {
    const QXDataPtr value = ValueOf(this);
    const UHandle array = value.data && value.type.IsArray() ? value.GetHandle() : nullptr;
    ArrayView& its = View();
    for (size_t i = 0; i < its.first.size(); i++) {
        its.selectionStart[i] = 0;
        its.selectionEnd[i] = array ? std::max(reinterpret_cast<const int32_t*>(*array)[i], 0) : 0;
    }
    oUpdate(this, 0);
}

// The selected block, whether or not it shows. Without a selection it is the whole array, or with orPlace an empty
// block at the selection's place.
ArrayBlock IndexArray::SelectedBlock(const QXDataPtr& array, bool orPlace) const {
    const std::vector<int32_t> sizes = ArraySizes(array);
    // Begins as the whole array. The loop narrows just those dimensions that have a selection, so
    // selected rows without selected columns mean whole rows.
    ArrayBlock block = {std::vector<int32_t>(sizes.size()), sizes};
    if (!view) return block;
    for (size_t i = 0; i < sizes.size(); i++) {
        // The selection is kept apart from the value and may reach beyond it: 3 to 9 in a
        // dimension of 5 becomes 3 to 5, a count of 2. An edge that the view lacks counts as 0.
        const auto edge = [&](const std::vector<int32_t>& edges) {
            return i < edges.size() ? std::clamp(edges[i], 0, sizes[i]) : 0;
        };
        // The edges may be stored in either order. The braces matter: this form of minmax returns
        // values, while the one with two arguments would return references to temporaries.
        const auto [first, end] = std::minmax({edge(view->selectionStart), edge(view->selectionEnd)});
        if (first == end && !orPlace) continue;
        block.start[i] = first;
        block.count[i] = end - first;
    }
    return block;
}
// Cuts down the value that is passed in, using this array's selection. A value that is no array
// stays as it is and counts as success.
MgErr IndexArray::KeepSelected(const QXDataPtr& copy) const {
    return copy.type.IsArray() ? KeepArrayBlock(copy, SelectedBlock(copy)) : MgErr{kErrNone};
}
// Runs a change between backup and redrawing. The order of the tests matters: `change` is not
// called unless there is an array to write to and its backup has succeeded.
uint32_t IndexArray::ChangeBlock(const std::function<MgErr(const QXDataPtr& value)>& change) {
    const QXDataPtr value = ValueOf(this, kDataWritten);
    if (!value.data || !value.type.IsArray() || BkUpDSObject(heap, this, 0) || change(value)) return kReplyFailed;
    return kReplyValueChanged | DisplayObjNow(this, nullptr, value.data, 0);
}
uint32_t IndexArray::CutSelected() {
    return ChangeBlock([this](const QXDataPtr& value) {
        const MgErr err = RemoveArrayBlock(value, SelectedBlock(value));
        // After the removal the selection shrinks to an empty one at its start. It must not do so
        // earlier, as SelectedBlock reads it for the removal.
        if (!err) View().selectionEnd = View().selectionStart;
        return err;
    });
}
uint32_t IndexArray::PasteOverSelected(const QXDataPtr& pasted) {
    const bool isSelected = objFlags & kShowsSelection || View().selectionStart != View().selectionEnd;
    // Without a selection, or when the size is fixed, the pasted value goes to TakeValue as a
    // whole. An empty selection counts as one while selections are shown: it is a place to insert
    // at.
    if (!isSelected || HasFixedSize() || !ObjGetTDR(this).IsArray()) return TakeValue(pasted.type, pasted.data);
    // ReplaceArrayBlock needs an array of the same type, so the pasted value is first copied into
    // one. If that fails, neither backup nor change has begun.
    const QXLocalValue own(ObjGetTDR(this));
    if (QXDataPtr(own).CopyFrom(pasted)) return kReplyFailed;
    return ChangeBlock([&](const QXDataPtr& value) {
        // With orPlace an empty selection stays empty, so the paste inserts there instead of
        // replacing the whole dimension.
        const ArrayBlock block = SelectedBlock(value, true);
        const std::vector<int32_t> sizes = ArraySizes(own);
        const MgErr err = ReplaceArrayBlock(value, block, own);
        // The new elements become the selection: five pasted over two at index 3 give 3 to 8.
        // After an error the selection stays.
        for (size_t i = 0; !err && i < sizes.size(); i++) {
            View().selectionStart[i] = block.start[i];
            View().selectionEnd[i] = block.start[i] + sizes[i];
        }
        return err;
    });
}

// Items for arrays of two dimensions.
static constexpr bool IsForRows(int32_t item) {
    return item == kInsertRow || item == kDeleteRow;
}
static constexpr bool IsForTable(int32_t item) {
    return item >= kInsertRow && item <= kDeleteColumn;
}
static bool CanChangeTable(const IndexArray* array, const QXDataPtr& value, const std::vector<int64_t>& place,
                           int32_t item) {
    // Rows are dimension 0, columns dimension 1. The dimension must be of variable size. Inserting
    // needs an array that already has elements; deleting needs an element at the place itself.
    const int32_t dimension = IsForRows(item) ? 0 : 1;
    const bool inserts = item == kInsertRow || item == kInsertColumn;  // behind the last ones at the end
    return place.size() == 2 && value.type.DimSize(uint32_t(dimension)) == TDArrayBaseImp::kVariable &&
           (inserts ? value.ArrayElementCount() > 0 : array->ElementAt(value.data, place) != nullptr);
}
static uint32_t ChangeTable(IndexArray* array, const QXDataPtr& value, const std::vector<int64_t>& place,
                            int32_t item) {
    // Tested again here, since the value may have changed after the menu was built. It also
    // ensures that `place` has the two entries read below.
    if (!CanChangeTable(array, value, place, item)) return 0;
    if (BkUpDSObject(array->heap, array, 0)) return kReplyFailed;
    const int32_t count = item == kInsertRow || item == kInsertColumn ? 1 : -1;
    int32_t places[] = {int32_t(place[0]), int32_t(place[1])};
    // One dimension changes and the other gets 0: inserting a row at {2, 5} gives the counts {1,
    // 0}, deleting a column there {0, -1}.
    int32_t counts[] = {IsForRows(item) ? count : 0, IsForRows(item) ? 0 : count};
    if (AdjustArray(value.type, static_cast<UHandle*>(value.data), places, counts, array->DefaultElement()))
        return kReplyFailed;
    return kReplyValueChanged | DisplayObjNow(array, nullptr, value.data, 0);
}

// Carries out an item that changes elements. It returns 0 when the item does not apply and
// kReplyFailed when the backup or the change fails.
uint32_t IndexArray::ChangeElements(int32_t item) {
    QXDataPtr value = ValueOf(this, kDataWritten);
    if (!value.data || !value.type.IsArray() || !PartIsOperable(this)) return 0;
    // The program may have scrolled while the menu was open.
    std::vector<int64_t> its = std::exchange(View().menuPlace, {});
    // The place noted by the menu is used once, as the exchange empties it. If its length does not
    // match the dimensions, the current cell counts.
    if (its.size() != size_t(std::max(Dimensions(), 0))) its = PlaceInCell(cell);
    if (IsForTable(item)) return ChangeTable(this, value, its, item);
    if (HasFixedSize() || its.empty()) return 0;
    const int64_t count = item == kEmpty ? 0 : value.ArrayElementCount();
    // With 3 elements and place 7, inserting moves to 3 and appends, while deleting keeps 7 and is
    // refused by the next test. Emptying needs no place.
    const int64_t place = item == kInsertElement ? std::min(its[0], count) : its[0];  // behind the last one at the end
    if (item != kEmpty && (place < 0 || place >= count + (item == kInsertElement))) return 0;
    if (BkUpDSObject(heap, this, 0)) return kReplyFailed;
    MgErr err = kErrNone;
    if (item == kEmpty) {
        value.Deflate();
        err = value.InitDefault();
    } else if (item == kDeleteElement) {
        err = value.DeleteElement(int32_t(place));
    } else {
        const TDImpPtr& type = value.ArrayElementPtr().type;
        // Stands in when the array has no default element. It must live until InsertElement has
        // returned, since its data is passed there.
        const QXLocalValue empty(type);
        const void* const usual = DefaultElement();
        err = value.InsertElement({type, usual ? const_cast<void*>(usual) : empty.data}, int32_t(place));
    }
    if (err) return kReplyFailed;
    // The old first indices belonged to elements that are gone. The vector keeps its length, one
    // entry for each dimension.
    if (item == kEmpty) View().first.assign(View().first.size(), 0);
    return kReplyValueChanged | DisplayObjNow(this, nullptr, value.data, 0);
}

// Adds the items that insert and delete elements where the menu is opened. The menu of an object inside a cell gets
// them, too.
void IndexArray::OfferElementItems(ActionRecord& record, bool isOnCell) {
    // Noted even when no item is added below, because ChangeElements takes the place from here.
    const std::vector<int64_t> its = View().menuPlace = PlaceInCell(cell);
    if (!PartIsOperable(this)) return;
    const QXDataPtr value = ValueOf(this);
    // Items that do not apply are still added, along with the result of the test.
    for (int32_t change = kInsertRow; change <= kDeleteColumn && Dimensions() == 2; change++)
        AddShortcutItem(record, change, isOnCell && value.data && CanChangeTable(this, value, its, change));
    if (Dimensions() != 1) return;
    const int64_t place = its.empty() ? -1 : its[0];
    // Inserting is offered behind the last element too, as ChangeElements moves the place to the
    // end. Deleting needs an existing element.
    const bool isPlace = isOnCell && value.data && value.type.IsArray() && place >= 0 && !HasFixedSize();
    AddShortcutItem(record, kInsertElement, isPlace);
    AddShortcutItem(record, kDeleteElement, isPlace && place < value.ArrayElementCount());
}
// Of several arrays around the clicked object only the innermost one offers its items. Each array has a section in the
// menu, as in DoElementItem.
void OfferItemsOfArrays(DoitStep path, ActionRecord& record) {
    if (!path || !path->kind) return;
    // The rest of the path comes first, so the innermost array adds its items before the outer
    // ones look for them in the menu.
    OfferItemsOfArrays(path.Peek(), record);
    if (path->part != kInnerElement || !ObjIsKindOf(path->object, kArrayClass)) return;
    auto* const array = static_cast<IndexArray*>(path->object);
    // Counted before the test below, so that an array that offers nothing still has its section
    // number.
    record.popUp.section++;
    const BaseMenu* const menu = record.popUp.menus[0];
    // Two items to look for, because arrays of one dimension add kInsertElement and those of two
    // add kInsertRow.
    const bool isOffered = MenuFindItem(menu, kInsertElement) || MenuFindItem(menu, kInsertRow);
    if (isOffered || array->objFlags & kObjNoPopUp || array->partID == kElementPart || IsArrayLegend(array)) return;
    AddShortcutSeparator(record);
    array->OfferElementItems(record);
}
// The section must advance here just as in OfferItemsOfArrays, or a choice would be matched with
// the wrong array.
uint32_t IndexArray::DoElementItem(ActionRecord& record) {
    record.popUp.section++;
    const int32_t item = ChosenShortcutItem(record);
    return item ? DDOCheckReply(this, 0, ChangeElements(item)) : 0;
}
void OfferArrayBars(IndexArray* array, ActionRecord& record) {
    for (const bool isVertical : {true, false}) {
        const int32_t bar = isVertical ? kVerticalBarPart : kHorizontalBarPart;
        // A bar that shows can be switched off in any case. A hidden one is offered just for the
        // direction in which the array scrolls: vertical when there is more than one row of cells,
        // otherwise horizontal.
        const bool isShown = !PartIsHidden(array, bar), scrolls = (array->lastCell.v > 0) == isVertical;
        AddShortcutItem(record, isVertical ? kVerticalBar : kHorizontalBar,
                        FindPart(array, bar) && (isShown || scrolls), isShown);
    }
}
// Passes on whether the bar is hidden now as whether to show it, which reverses its state. Other
// items give 0.
uint32_t ToggleArrayBar(IndexArray* array, int32_t item) {
    const bool isVertical = item == kVerticalBar;
    return isVertical || item == kHorizontalBar
               ? ShowArrayBar(array, isVertical,
                              PartIsHidden(array, isVertical ? kVerticalBarPart : kHorizontalBarPart))
               : 0;
}
// The check box in each row of a plot legend, which shows or hides the plot. Null when there is none.
BasicObject* IndexArray::LegendCheckBox() const {
    constexpr int32_t kCheckBoxElement = 2;
    const auto* const row = ObjIsKindOf(element, kClusterClass) ? static_cast<const StdCluster*>(element) : nullptr;
    // The index counts from 0, so a row needs at least three elements to have the box.
    return row && row->ElementCount() > kCheckBoxElement ? row->ElementAt(kCheckBoxElement) : nullptr;
}
void IndexArray::OfferLegendItems(ActionRecord& record) {
    if (partID != kPlotLegendPart) return;
    AddShortcutSeparator(record);
    const ShortcutSubmenu parts(record, kVisibleItems, kVisibleItemsMenu);
    OfferArrayBars(this, record);
    if (const BasicObject* const box = LegendCheckBox())
        AddShortcutItem(record, kCheckBoxes, true, !(box->objFlags & kObjHidden));
}
uint32_t IndexArray::ToggleCheckBoxes() {
    BasicObject* const box = LegendCheckBox();
    if (!box) return 0;
    // Flips the same bit from which OfferLegendItems derives the check mark. The plots' data stay
    // as they are, so the reply reports a new look and no new value.
    box->objFlags ^= kObjHidden;
    oUpdate(this, 0);
    return kReplyLookChanged;
}

// Serves both to build the menu and to carry out the chosen item. The section advances in both
// cases, so that the numbers agree.
uint32_t IndexArray::InternalPopUp(ActionRecord& record) {
    record.popUp.section++;
    if (BuildsShortcutMenu(record)) {
        if (IsArrayLegend(this)) return OfferLegendItems(record), 0;
        const QXDataPtr value = ValueOf(this);
        const Part* const content = FindPart(this, kContentPart);  // a click beside the cells means no element
        AddShortcutSeparator(record);
        OfferElementItems(record, content && DPtInRect(PackPoint(record.where), &content->bounds));
        if (PartIsOperable(this)) AddShortcutItem(record, kEmpty, value.data && !HasFixedSize());
        AddShortcutItem(record, kShowLast, value.data);
        AddShortcutItem(record, kShowSelection, true, objFlags & kShowsSelection);
        for (const int32_t item : {kGoToStart, kGoToEnd, kSelectAll}) AddShortcutItem(record, item, value.data);
        AddShortcutItem(record, kToClipboard, value.data && CanCopyAsText(this));
        return 0;
    }
    const int32_t item = ChosenShortcutItem(record);
    switch (item) {
        case 0:
            return 0;
        case kShowLast:
            ShowLastElement();
            return kReplyRedrawn;
        case kGoToStart:
        case kGoToEnd:
            // Passes a copy, independent of the view's own vectors. As the selection's end is
            // exclusive, kGoToEnd scrolls to the index just behind the selection.
            SetFirstIndices(std::vector<int32_t>(item == kGoToStart ? View().selectionStart : View().selectionEnd));
            return kReplyRedrawn;
        case kShowSelection:
            objFlags ^= kShowsSelection;
            oUpdate(this, 0);
            return kReplyRedrawn;
        case kSelectAll:
            SelectAll();
            return kReplyRedrawn;
        case kToClipboard:
            return CopyDataAsText() ? uint32_t{kReplyFailed} : 0;
        case kVerticalBar:
        case kHorizontalBar:
            return ToggleArrayBar(this, item);
        case kCheckBoxes:
            return ToggleCheckBoxes();
        default:
            // The items for elements, rows and columns and kEmpty end up here.
            return ChangeElements(item);
    }
}
