// What the user and programs do with arrays. The element does most of it, in the cell that is meant.
#include <algorithm>
#include <climits>
#include <utility>

#include "QXManager/Fonts.h"
#include "QXManager/ScrollBars.h"
#include "QXManager/TextRecord.h"
#include "actions/Tracking.h"
#include "controls/Array.h"
#include "controls/ArrayView.h"
#include "controls/TextBoxes.h"
#include "heapobjs/Above.h"
#include "heapobjs/Cluster.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/EventContexts.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/Label.h"
#include "heapobjs/LabelEditing.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjRecipe.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectProperties.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/ObjectState.h"
#include "heapobjs/PartProperties.h"
#include "heapobjs/ResizeParts.h"
#include "heapobjs/Selection.h"
#include "panel/KeyFocus.h"
#include "qxrt/Errors.h"
#include "tables/Listbox.h"
#include "tdcore/TDArray.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"

// An index display that has the keys doesn't count: it is a part of the array but doesn't lie in
// the element. So callers that end an edit on the strength of this leave an edit of the indices
// alone.
bool IndexArray::HasFocusIn() const {
    const OHExtension* const extension = HeapExtension(heap);
    const BasicObject* const focus = extension ? extension->keyFocus : nullptr;
    return focus && element && (focus == element || IsOwnerOf(element, focus));
}
// Keys and Shift go on from what is selected, and not from what was clicked in another element.
static void ForgetClickedRows(BasicObject* control) {
    while (BasicObject* const wrapped = GetWrappedDDO(control)) control = wrapped;
    // Lists may lie at any depth in clusters, so each field is searched in the same way, through
    // its own wrappers. Fields that are null are passed over.
    if (ObjClassId(control) == kClusterClass) {
        const auto* const cluster = static_cast<const StdCluster*>(control);
        for (int32_t i = 0; i < cluster->ElementCount(); i++)
            if (DDO* const field = cluster->ElementAt(i)) ForgetClickedRows(field);
    }
    if (!ObjIsKindOf(control, kBaseListboxClass)) return;
    auto* const list = static_cast<BaseListbox*>(control);
    const std::vector<int32_t> selected = list->SelectedRows();
    // With no row in focus, the first selected row becomes the one to go on from. If rows 4 and 6
    // are selected, lastSelRow is 4; with nothing selected it is -1.
    list->focusRow = -1;
    list->lastSelRow = selected.empty() ? -1 : selected[0];
}
// Call it when the element has begun to stand for another one, whose text shows from its beginning.
static void BeginElement(IndexArray* array) {
    // A damaged panel can lack the element, and then there are no lists or texts to set back.
    if (!array->Element()) return;
    ForgetClickedRows(array->Element());
    ForEachScrolledText(array->Element(), [array](Label* text) {
        // One element draws all cells, so an offset left from the last cell would also shift the
        // text of the new one.
        TScrollToOffset(text->textRec, 0, false);
        oUpdate(array, 0);
    });
}
// Gives the element the value that belongs to its present cell. Call it after GoToCell, since
// DataPtr finds the value by the place of the element. Without a value, or when the element
// doesn't show, it keeps what it had.
static void ShowElement(IndexArray* array) {
    DDO* const its = array->Element();
    const void* const value = its ? array->DataPtr(its, kDataShown) : nullptr;
    if (value && ObjIsShown(its)) its->DisplayVal(nullptr, value, 0);
}
// All cells around an array within an element were drawn with this array: its element may have the text of another one.
void IndexArray::ShowInnerElement() {
    // Only an array within another one needs this. While the user types in its element, the
    // element is left alone, as a refresh would replace the unfinished text.
    if (FindOwningArray(this) && !HasFocusIn()) ShowElement(this);
}
// The order matters: the edit ends while the element still stands for the old cell, so that the
// typed text is stored there. Only then does the element move, forget its scrolling and clicked
// rows, and take the new value. Ending an edit may delete the array, hence the watcher.
bool IndexArray::EnterCell(Point to) {
    if (to.v == cell.v && to.h == cell.h) return true;
    const ObjWatcher self(this);
    if (HasFocusIn()) FinishKeyFocusEdit(heap);
    if (!self) return false;
    GoToCell(to);
    BeginElement(this);
    ShowElement(this);
    return bool(self);
}

// True when a click is for the array's own menu: its element has none. Elements have theirs, but not the rows of a
// legend, and not the members of a set or map.
bool IndexArray::MenuIsItsOwn(DoitStep clicked, uint32_t action) const {
    while (clicked.Peek() && clicked.Peek()->kind) clicked = clicked.Peek();
    // The loop above has gone to the innermost step of the path, which names the object that was
    // really clicked. Only a click on the element's main control counts as one on a member, not a
    // click on something deeper.
    const bool isMember = partID == kElementPart && GetMainDDO(clicked->object) == element;
    return action == kSwallowedAction || IsArrayLegend(this) || isMember;
}

// Decides who gets the mouse: a part that lies over the cells, the element in the cell that was
// hit, or the array itself. The element is moved to the hit cell before it is asked, since it can
// only judge the point from there. The path then records the number of that cell, by which
// DoitInCell finds it again.
uint32_t IndexArray::Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) {
    constexpr int32_t kCellsPerNotch = 1;
    if (!at || IsHidden()) return 0;
    // Each object that is asked may write into the record, even if it then declines. The next one
    // must start from this copy and not from the leavings.
    const ActionRecord before = record;
    const auto askItself = [&] {
        record = before;
        const uint32_t action = DDO::Mouse(tool, at, record);
        if (action != kWheelAction) return action;
        // A wheel turn that nobody inside wanted becomes scrolling of the array. The vertical sign
        // is turned round: a turn of 1 becomes -1 and so goes back by one row, while a horizontal
        // turn keeps its sign.
        record.scroll = {-record.scroll.vertical * kCellsPerNotch, record.scroll.horizontal};
        EndAtControl(at, this);
        return uint32_t{kScrollAction};
    };
    // Without an element, or with a hidden one, no cell can take the mouse, and null here sends
    // everything to the array itself.
    const Part* const content = Element() && !element->IsHidden() ? FindPart(this, kContentPart) : nullptr;
    const bool isOver = content && DPtInRect(PackPoint(tool.where), &content->bounds);
    const bool isIdle = tool.kind & 1;
    // DDO::Mouse also notes that the mouse moves here, on which the wheel depends.
    const auto askParts = [&] { return isIdle ? DDO::Mouse(tool, at, record) : Grouper::Mouse(tool, at, record); };
    // A scroll bar, for example, may lie over the last cells. If a part other than the content
    // answers, the press is for that part, although the point lies within the content.
    if (!isOver || (askParts() && record.partID != kContentPart)) return askItself();
    const Point size = CellSize(), own = cell;
    // With cells 20 pixels high, a point 45 pixels below the top gives 45 / 20 = 2, the third row.
    // A strip left over beyond the last full cell counts as part of the last row or column, so the
    // result can't go past lastCell.
    const Point hit = {int16_t(std::min((tool.where.v - content->bounds.top) / size.v, int32_t{lastCell.v})),
                       int16_t(std::min((tool.where.h - content->bounds.left) / size.h, int32_t{lastCell.h}))};
    // A press or a shortcut menu makes the cell the one that the user works in, so EnterCell ends
    // the old edit and loads the value. Other tools, such as an idle move or the wheel, only
    // borrow the element: it goes to the hit cell with plain GoToCell and then back to its own,
    // and an edit in progress goes on.
    const bool stays = tool.kind == kPressTool || tool.kind == kPopUpTool;
    const ObjWatcher self(this);
    if (!stays)
        GoToCell(hit);
    else if (!EnterCell(hit))
        return kSwallowedAction;
    else
        ShowInnerElement();
    // askParts has written into the record, and the element must see it as it came in.
    record = before;
    const uint32_t action = element->Mouse(tool, at.Next(), record);
    // The element's answer may have come with the end of the array. From here on no member may be
    // touched unless the watcher still holds.
    if (!self) return kSwallowedAction;
    if (!stays) GoToCell(own);
    // A wheel turn that the element merely swallowed would be lost, so the array scrolls with it
    // instead. Any other swallowed action stays with the element, apart from the menus below.
    if (!action || (tool.kind == kWheelTool && action == kSwallowedAction)) return askItself();
    if (tool.kind == kPopUpTool && !(objFlags & kObjNoPopUp) && MenuIsItsOwn(at.Peek(), action)) return askItself();
    *at = {this, kDDOKind, kInnerElement, NumberOfCell(hit)};
    // A disabled array must not let its cells be operated. The path is cut back to the array and
    // the press is swallowed, so that it doesn't fall through to what lies behind. Idle moves
    // still pass, and so does everything where the heap takes all input.
    if (isIdle || HeapTakesAllInput(heap) || !ObjIsDisabled(this, true)) return action;
    EndAtControl(at, this);
    return kSwallowedAction;
}

// Call it after the element has changed: all cells look as it does, and are as large.
static uint32_t FollowElement(IndexArray* array, uint32_t reply) {
    // The element's new size says nothing yet about the size of the array. The resized bit is
    // therefore taken out, and it comes back only if ArraySizeContentToElement reports it for the
    // array.
    if (reply & kReplyLookChanged) oUpdate(array, 0);
    if (!(reply & kReplyResized)) return reply;
    return (reply & ~uint32_t{kReplyResized}) | kReplyLookChanged | ArraySizeContentToElement(array);
}
// True for actions that change all cells at once: lists, tables and graphs in them scroll, sort and zoom together.
static bool ChangesAllCells(DoitStep path, uint32_t action, const ActionRecord& record) {
    // Writing a property of the element changes the one control that draws all cells, so all need
    // a redraw. Reading one changes nothing.
    if (action == kPropertyAction) return record.property && !record.property->IsRead();
    // Otherwise each move of the mouse over a table would redraw the whole array.
    if (record.event.what == weMouseIdle) return false;
    // Any step of the path counts, not just the last one: a list in a cluster in a cell also
    // scrolls in all cells.
    for (; path && path->kind; path = path.Peek())
        for (const int32_t classId : {kBaseTableClass, kGraphClass, kArrayClass})
            if (ObjIsKindOf(path->object, classId)) return true;
    return false;
}

namespace {

// While one lives, the array knows which element is being operated, by its full indices and not by
// its cell. The previous place is kept and put back, so that scopes can nest when an action sets
// off another one in the same array.
class ElementScope {
public:
    explicit ElementScope(IndexArray* array)
        : m_array(array),
          m_lives(array),
          m_outer(std::exchange(array->View().actionPlace, array->PlaceInCell(array->cell))) {}
    // If the action has deleted the array, its view has gone too, and there is nowhere to put the
    // place back.
    ~ElementScope() {
        if (m_lives) m_array->View().actionPlace = std::move(m_outer);
    }
    // A copy would put the outer place back a second time, and too early.
    ElementScope(const ElementScope&) = delete;
    ElementScope& operator=(const ElementScope&) = delete;

private:
    IndexArray* const m_array;
    const ObjWatcher m_lives;
    std::vector<int64_t> m_outer;
};

}  // namespace

// Runs an action on the element in the cell that the path names. The keys that the array wants
// come first, then the element, and then whatever follows from its reply: redraw, change of focus,
// menu items and new size. Each of these steps can end the array, so the watcher is asked again in
// between.
uint32_t IndexArray::DoitInCell(DoitStep at, uint32_t action, ActionRecord& record) {
    // Cells are counted row by row. With 3 columns, number 7 is row 7 / 3 = 2 and column 7 % 3 =
    // 1. The path may be older than the present number of cells, so the number is checked against
    // it below.
    const int64_t columns = lastCell.h + 1, number = at->index;
    const DoitStep next = at.Peek();
    if (!Element() || !next || next->object != element || number < 0 || number >= columns * (lastCell.v + 1)) {
        DbgMsg(kDWarn) << "an action is for cell " << number << " of an array, which it doesn't have";
        return 0;
    }
    const ObjWatcher self(this);
    if (!EnterCell({int16_t(number / columns), int16_t(number % columns)})) return kReplyFailed;
    if (action == kEventAction && IsKey(record.event)) ShowInnerElement();  // the caret comes back after a menu
    if (action == kEventAction && TakesKey(at, record)) {
        bool isDone = false;
        // DoKey may look at a key and not finish with it. Then isDone stays false and the element
        // gets the key as usual.
        const uint32_t done = DoKey(record, &isDone);
        if (isDone) return done;
    }
    // Both are asked before the action. Afterwards the element may exist because of it, and the
    // comparison below would no longer show that it is new.
    const bool wasThere = DataPtr(element, kDataIfThere), changesAll = ChangesAllCells(next, action, record);
    uint32_t reply;
    {
        // The scope ends before the focus moves or the menu items are handled, as those steps may
        // lead to another cell and must not find this place still set.
        const ElementScope place(this);
        reply = element->Doit(next, action, record);
    }
    // After a failure, or without the array, nothing more is done: the reply goes back as the
    // element gave it.
    if (!self || reply & kReplyFailed) return reply;
    const bool isNew = !wasThere && DataPtr(element, kDataIfThere);
    if (isNew) reply |= kReplyValueChanged;  // even if the user has chosen the usual value of new elements
    // Elements that have become part of the array are no longer grey.
    if (changesAll || isNew || (!wasThere && record.event.what == weMouseDown)) oUpdate(this, 0);
    // A key such as Tab that the element hands back moves the focus to the next place within the
    // array, or out of it if there is none.
    if (action == kEventAction && reply & kReplyNotTaken) reply = MoveFocusOn(reply, kInElement, 0, record);
    if (action == kPopUpAction && self) reply |= DoElementItem(record);
    return self ? FollowElement(this, reply) : reply;
}

// A text that a program writes into the element becomes the value of the cell that the user works in, as if it were
// written by a reference to the element.
uint32_t IndexArray::WriteThroughElement(PropCall& call) {
    const PropCall before = call;
    call.level++;
    call.objRef = nullptr;
    call.classId = call.nextClassId = 0;
    NewDoEventContext way;
    // The path is made by hand, with two steps: the array with the number of the present cell,
    // then the element. With 3 columns, row 1 and column 2 give 1 * 3 + 2 = 5, which DoitInCell
    // divides up again into the same cell.
    InitDoitRec(way.First(), this, kDDOKind, kInnerElement, int64_t{cell.v} * (lastCell.h + 1) + cell.h);
    EndAtControl(way.First().Next(), element);
    ActionRecord record;
    record.heap = heap;
    record.property = &call;
    const uint32_t reply = DoitInCell(way.First(), kPropertyAction, record);
    call.level = before.level;
    call.objRef = before.objRef;
    call.classId = before.classId;
    return reply;
}

// Actions for a cell go straight to DoitInCell. For the rest the base class acts first, and the
// array then adds what its bars, its index displays and scrolling need.
uint32_t IndexArray::Doit(DoitStep at, uint32_t action, ActionRecord& record) {
    if (!at) return 0;
    const ObjWatcher self(this);
    if (at->part == kInnerElement)
        return CanOperateForAction(this, action, record) ? DoitInCell(at, action, record) : 0;
    // The part is looked up before the base class acts, because the action might remove it or
    // change the list. Only the two numbers are used afterwards, not the pointer. An index outside
    // the list gives 0 for both, which leads to none of the cases for parts.
    const bool isPart = at->part == kPartByIndex;
    BasicObject* const object = isPart && partsList && at->index >= 0 && at->index < partsList->count
                                    ? partsList->At(int32_t(at->index))
                                    : nullptr;
    const Part* const part = ObjIsKindOf(object, kPartClass) ? static_cast<Part*>(object) : nullptr;
    const int32_t id = part ? part->partID : 0, order = part ? part->partOrder : 0;
    uint32_t reply = DDO::Doit(at, action, record);
    if (!self || reply & kReplyFailed) return reply;
    if (action == kTrackAction && (id == kVerticalBarPart || id == kHorizontalBarPart))
        return TrackScrollBar(id == kVerticalBarPart, record);
    // Another index shows other elements but leaves the value of the array as it was. Without this
    // exchange of bits, callers would take scrolling for a change of the data.
    if (id == kIndexDisplayPart && reply & kReplyValueChanged)
        reply = (reply & ~uint32_t{kReplyValueChanged}) | IndicesHaveChanged();
    if (!self) return reply;
    if (id == kIndexDisplayPart && action == kEventAction && reply & kReplyNotTaken)
        return MoveFocusOn(reply, kInDisplay, order, record);
    // The focus comes into the array from outside. It is turned into a step forward without Shift,
    // so that the search begins at the first place inside, even if the user has come here
    // backwards.
    if (at->part == kObjectItself && action == kEventAction && record.event.input.virtualKey == vkFocusInto &&
        CanOperateForAction(this, action, record)) {
        record.event.input.virtualKey = vkFocusForward;
        record.event.input.modifiers &= ~kShiftModifier;
        return MoveFocusInside(kOutside, 0, record);
    }
    if (at->part != kObjectItself || action != kScrollAction) return reply;
    for (const bool vertical : {true, false}) {
        if (!self) break;  // scrolling ends an edit, and programs that hear of it may delete the array
        const int32_t by = vertical ? record.scroll.vertical : record.scroll.horizontal;
        // The state is read afresh for each direction. With one dimension both directions move the
        // same index, so the second must go on from where the first has stopped.
        const BarState bar = StateOfBar(vertical);
        // The sum is made in 64 bits, so that a large step from a large index can't wrap round
        // before it is pinned to the bar's range.
        if (by) Scroll(vertical, PinBarValue(int64_t{bar.value} + by, bar));
    }
    return reply | kReplyRedrawn;
}

// Scrolling.

static int32_t DimensionOfBar(const IndexArray* array, bool vertical) {
    // The last two dimensions are the rows and columns that show. With three, the vertical bar
    // moves dimension 1 and the horizontal one dimension 2; with one, both move dimension 0; with
    // none the result is -1, which callers must catch.
    const int32_t last = array->Dimensions() - 1;
    return last > 0 && vertical ? last - 1 : last;
}
// While the user holds its thumb, a bar keeps at least the range that it had when he took it.
static struct {
    // This is only compared with an address and never followed, so it may outlive the array.
    const IndexArray* array;
    bool vertical;
    // Without it, the range would shrink during a drag back from beyond the end, and the thumb
    // would jump away from the mouse.
    int32_t total;
} gHeldBar;

// Where the user may write, the bar has room for one more element, and its arrows go on beyond the end.
BarState IndexArray::StateOfBar(bool vertical) {
    const int32_t dimension = DimensionOfBar(this, vertical);
    if (dimension < 0) return {};
    const bool isSingle = Dimensions() == 1;
    // One dimension may run across or down, and the longer side tells how many elements show. The
    // shorter side is 0 there.
    const int32_t visible = 1 + (isSingle ? std::max(lastCell.v, lastCell.h) : vertical ? lastCell.v : lastCell.h);
    const int32_t first = View().first[size_t(dimension)];
    const void* const value = owner ? owner->DataPtr(this, kDataShown) : nullptr;
    // An array's handle begins with the sizes of its dimensions, one int32 for each. A null handle
    // is an empty array, so its size counts as 0.
    const UHandle array = value && ObjGetTDR(this).IsArray() ? *static_cast<const UHandle*>(value) : nullptr;
    const int64_t size = array ? reinterpret_cast<const int32_t*>(*array)[dimension] : 0;
    // An indicator or an array with a fixed size can't get new elements by writing, so its bar
    // ends with the last element.
    const bool grows = !(objFlags & kObjIndicator) && !HasFixedSize();
    const bool isHeld = SBarIsThumbTracking() && gHeldBar.array == this && gHeldBar.vertical == vertical;
    // With 10 elements, 4 cells and room to grow, the range is max(1 + 4, 10 + 1) = 11. Scrolled
    // to index 20 it is 24, so that the thumb stays within it. An empty array that can grow gets 1
    // + 4 = 5, one more than shows, so that its bar can still move.
    const int64_t total = std::max(
        {int64_t{std::max<int32_t>(first, grows)} + visible, size + grows, int64_t{isHeld ? gHeldBar.total : 0}});
    return {first, visible, int32_t(std::min<int64_t>(total, INT_MAX)), grows};
}
// Ends what the user does in the cell, as the element will stand for another one. False: the array is gone.
bool IndexArray::LetGoOfElement() {
    // Tracking ends first, then the edit. Either may run code that deletes the array, so the
    // watcher is asked before the focus is looked up and again for the result.
    const ObjWatcher self(this);
    if (element) EndTrackingIn(element);
    if (self && HasFocusIn()) FinishKeyFocusEdit(heap);
    return bool(self);
}
// The edit must end before the indices change, or the typed text would be stored in the element
// that scrolls into the cell. Negative indices become 0, those beyond the number of dimensions are
// ignored, and dimensions for which none is given stay where they are.
void IndexArray::SetFirstIndices(const std::vector<int32_t>& indices) {
    if (!LetGoOfElement()) return;
    std::vector<int32_t>& first = View().first;
    for (size_t i = 0; i < std::min(indices.size(), first.size()); i++) first[i] = std::max(indices[i], 0);
    BeginElement(this);
    oUpdate(this, 0);
}
// Scrolls no further than needed to show an element. Where there is no such element, the first one shows.
uint32_t IndexArray::LocateObject(ObjRecipe& place) {
    const size_t dimensions = View().first.size();
    if (!Element() || place.indices.size() < dimensions) return 0;
    // The leading indices belong to this array. They are taken out of the recipe, so that those
    // which remain are for arrays further inside.
    const auto end = place.indices.begin() + ptrdiff_t(dimensions);
    std::vector<int64_t> wanted(place.indices.begin(), end);
    place.indices.erase(place.indices.begin(), end);
    if (!ElementAt(owner ? owner->DataPtr(this, kDataIfThere) : nullptr, wanted)) wanted.assign(dimensions, 0);
    std::vector<int32_t> first = view->first;
    // Pins the first index so that the wanted one is in view, and gives its cell. With 4 cells
    // from index 2, last is 3: wanting 4 leaves 2 and gives cell 2; wanting 9 moves the first
    // index to 6 and gives cell 3; wanting 1 moves it to 1 and gives cell 0.
    const auto cellFor = [&](size_t dimension, int32_t last) {
        int32_t& its = first[dimension];
        its = int32_t(std::clamp<int64_t>(its, std::max<int64_t>(wanted[dimension] - last, 0), wanted[dimension]));
        return int16_t(wanted[dimension] - its);
    };
    Point to = {};
    // Only the last two dimensions spread over cells. For all others one index shows at a time, so
    // with last 0 the first index becomes exactly the wanted one.
    for (size_t i = 0; i + 2 < dimensions; i++) cellFor(i, 0);
    if (dimensions > 1) to.v = cellFor(dimensions - 2, lastCell.v);
    // A single dimension that shows one column runs downwards, so its index picks the row. A
    // single cell also comes here, and as lastCell.v is 0 too, the result is the same either way.
    const bool isColumn = dimensions == 1 && !lastCell.h;
    (isColumn ? to.v : to.h) = cellFor(dimensions - 1, isColumn ? lastCell.v : lastCell.h);
    const ObjWatcher self(this);
    // Setting the same indices again would end an edit for nothing. If they do change, programs
    // may hear of the end of the edit and delete the array, so the watcher is asked before the
    // cell is entered.
    if (first != view->first) SetFirstIndices(first);
    return self && EnterCell(to);
}
void IndexArray::Scroll(bool vertical, int32_t first) {
    std::vector<int32_t> indices = View().first;
    int32_t& index = indices[size_t(std::max(DimensionOfBar(this, vertical), 0))];
    // Nothing happens if the index is already there, so that a thumb which is held still neither
    // ends edits nor causes redraws.
    if (std::exchange(index, first) != first) SetFirstIndices(indices);
}
uint32_t IndexArray::TrackScrollBar(bool vertical, const ActionRecord& record) {
    Part* const bar = FindPart(this, vertical ? kVerticalBarPart : kHorizontalBarPart);
    const BarState at = StateOfBar(vertical);
    // The range is noted at the press only. During the drag, StateOfBar uses it as the least
    // range.
    if (record.event.what == weMouseDown) gHeldBar = {this, vertical, at.total};
    int32_t wanted;
    // The bar moves by 1 with its arrows and by the number of elements in view with its page
    // areas. When the tracking is over, the bar is redrawn with its true range, which may be
    // smaller than the held one.
    if (!bar || !FollowScrollBar(bar, at, vertical, 1, at.visible, record, &wanted)) {
        if (bar) oUpdate(bar, 0);
        return 0;
    }
    Scroll(vertical, wanted);
    return kReplyTrackOn;
}
uint32_t IndexArray::IndicesHaveChanged() {  // the index displays have stored the new ones already
    const std::vector<int32_t> indices = View().first;
    SetFirstIndices(indices);
    return kReplyLookChanged;
}

// A hidden bar may lie over the last cells. When it is shown, it moves beside them, and the frame grows around it.
uint32_t ShowArrayBar(IndexArray* array, bool vertical, bool show) {
    Part* const bar = FindPart(array, vertical ? kVerticalBarPart : kHorizontalBarPart);
    Part *const content = FindPart(array, kContentPart), *const frame = FindPart(array, kFramePart);
    // The two are equal exactly when something is to change: a hidden bar that shall show, or a
    // visible one that shall hide. A missing bar is no error here.
    if (!bar || bar->IsHidden() != show) return 0;
    // The old area is marked before anything moves, so that what a shrinking frame leaves behind
    // is redrawn as well.
    oUpdate(array, 0);
    if (content && frame) {
        const Rect from = bar->bounds, cells = content->bounds, around = frame->bounds;
        const int32_t start = vertical ? from.left : from.top, end = vertical ? from.right : from.bottom;
        const int32_t size = end - start, side = vertical ? around.right : around.bottom;
        // A bar that already stands clear of the cells and within the frame has its room: showing
        // it moves nothing, and hiding it gives the room back. A bar that stands outside the frame
        // changes the frame in neither case.
        const bool isCovering = start < (vertical ? cells.right : cells.bottom), hasRoom = !isCovering && end <= side;
        const int32_t growth = show ? (isCovering ? size : 0) : hasRoom ? -size : 0;
        const int32_t move = !show ? growth : hasRoom ? 0 : side - start;
        // The bar also takes the length of the cells, as their number may have changed while it
        // was hidden.
        Rect place = vertical ? Rect{cells.top, from.left, cells.bottom, from.right}
                              : Rect{from.top, cells.left, from.bottom, cells.right};
        DOffsetRect(&place, vertical ? move : 0, vertical ? 0 : move);
        Rect wanted = around;
        (vertical ? wanted.right : wanted.bottom) = PinnedAdd16(side, growth);
        if (growth) frame->Size(&wanted, 0);
        if (!DEqualRect(&place, &from)) bar->Size(&place, 0);
        Part* const corner = FindPart(array, kInnerFramePart);
        // The corner lies where the two bars meet, so it moves along with either of them, in that
        // bar's direction.
        if (corner && move) corner->OffsetBy({int16_t(vertical ? 0 : move), int16_t(vertical ? move : 0)});
    }
    bar->objFlags ^= kObjHidden;
    if (Part* const corner = FindPart(array, kInnerFramePart)) {
        const Part* const other = FindPart(array, vertical ? kHorizontalBarPart : kVerticalBarPart);
        // The corner fills the gap between two visible bars. With one bar there is no gap, and it
        // is hidden.
        const bool hasBoth = show && other && !other->IsHidden();
        corner->objFlags = hasBoth ? corner->objFlags & ~uint32_t{kObjHidden} : corner->objFlags | kObjHidden;
    }
    array->bounds = UnionOfPartRects(array);
    oUpdate(array, 0);
    return kReplyLookChanged | kReplyRedrawn | kReplyResized;
}
// A single row scrolls sideways, a single column up and down.
static uint32_t ShowCells(IndexArray* array, int32_t rows, int32_t columns) {
    const bool isColumn = rows > 1;
    const Part *const wrong = FindPart(array, isColumn ? kHorizontalBarPart : kVerticalBarPart),
                      *const right = FindPart(array, isColumn ? kVerticalBarPart : kHorizontalBarPart);
    // The bars are exchanged only if the one for the other direction is visible. An array whose
    // bars are both hidden doesn't get one because its shape changes.
    const bool turns = array->Dimensions() == 1 && wrong && right && !wrong->IsHidden();
    // The wrong bar goes before the cells change, and the right one comes after them, so that it
    // is placed and sized by the new cells.
    uint32_t reply = turns ? ShowArrayBar(array, !isColumn, false) : 0;
    reply |= SetArrayVisibleSize(array, rows, columns);
    return turns ? reply | ShowArrayBar(array, isColumn, true) : reply;
}

// Messages.

// The element gets the message once for each value in the array, whether or not that shows, and for the value of new
// elements.
void IndexArray::TellElementsOfValues(ObjMessage& message) {
    auto& values = static_cast<ValuesMessage&>(message);
    // The one message is used again for each value, so what the caller gave is kept here and put
    // back at the end. Others who get the message after this array see it unchanged.
    const ValuesMessage whole = values;
    const TDImpPtr type = ObjGetTDR(this);
    if (!type.IsArray() || !Element()->typeDesc) return;
    const ObjWatcher self(this);
    const size_t width = GetEltTDRFromContainer(type).DataSize();
    for (void* const array : {whole.operate, whole.defaultValue}) {
        // The count covers all dimensions: 2 rows of 3 give 6 messages. The elements lie one after
        // the other, so number i begins at i times the width.
        const int64_t count = array ? QXDataPtr{type, array}.ArrayElementCount() : 0;
        for (int64_t i = 0; self && i < count; i++) {
            const UHandle value = *static_cast<const UHandle*>(array);
            values.operate = ArrayElts(type, value) + size_t(i) * width;
            values.defaultValue = nullptr;
            oMessage(element, kValuesMessage, values);
        }
    }
    // The value of new elements goes into defaultValue with operate null, by which the element can
    // tell it from values that are in the array.
    if (self) {
        values.operate = nullptr;
        values.defaultValue = const_cast<void*>(DefaultElement());
        oMessage(element, kValuesMessage, values);
    }
    values = whole;
}
static Label* TextOfIndex(const BasicObject* display) {
    Part* const text = FindPart(display, kNumberTextPart);
    return ObjIsKindOf(text, kLabelClass) && static_cast<Label*>(text)->textRec ? static_cast<Label*>(text) : nullptr;
}
// The displays are gone through from the top, and each one is moved to where the one above it now
// ends, since a larger font makes them higher. Then the area around them grows or shrinks to fit,
// and the array after it.
uint32_t ArrayCopyIndexTexts(IndexArray* array, DDO* from) {
    const Label* const look = TextOfIndex(from);
    if (!look) return 0;
    uint32_t color, background;
    TGetFontAndColor(look->textRec, &color, &background);
    DDO* above = nullptr;  // the displays stand one below the other
    for (int32_t i = 0; i < array->Dimensions(); i++) {
        auto* const display = static_cast<DDO*>(FindPart(array, kIndexDisplayPart, i));
        Label* const text = ObjIsKindOf(display, kDDOClass) ? TextOfIndex(display) : nullptr;
        if (!text) continue;
        // The text that serves as the pattern has the look already. Its display still takes part
        // in the moves below, as one above it may have grown.
        if (text != look) {
            TSetFont(text->textRec, TGetFont(look->textRec), kChangeAll, false);
            TSetFontAndColor(text->textRec, &color, &background, false);
            if (text->Size(nullptr, 0) & kReplyFailed || display->Size(nullptr, kNumberTextPart) & kReplyFailed)
                return kReplyFailed;
        }
        if (above) display->OffsetBy({int16_t(above->bounds.bottom - display->bounds.top), 0});
        above = display;
    }
    Part* const area = FindPart(array, kIndexAreaPart);
    if (!area || !above) return 0;
    Rect r = area->bounds;
    r.bottom = int16_t(above->bounds.bottom + 2);
    const uint32_t reply = area->Size(&r, 0) | array->Size(nullptr, kIndexAreaPart);
    oUpdate(array, 0);
    return reply & kReplyFailed ? uint32_t{kReplyFailed} : kReplyResized;
}
// The index display that the user has selected, or types in; null: none.
static DDO* ChosenIndexDisplay(const IndexArray* array) {
    // The displays are asked in the order of the dimensions, so with several selected the first
    // one gives the look for all.
    const OHExtension* const extension = HeapExtension(array->heap);
    for (int32_t i = 0; extension && i < array->Dimensions(); i++) {
        Part* const display = FindPart(array, kIndexDisplayPart, i);
        const bool isChosen =
            display && (HeapSelectionContains(array->heap, display) || extension->keyFocus == display);
        if (isChosen && display->IsKindOf(kDDOClass)) return static_cast<DDO*>(display);
    }
    return nullptr;
}
uint32_t IndexArray::Message(int32_t code, ObjMessage& message) {
    // Values go to the element one at a time, each with its own pointer. The usual way below would
    // hand it the value of the whole array, so this message doesn't get there.
    if (code == kValuesMessage) {
        if (Element()) TellElementsOfValues(message);
        return 0;
    }
    const ObjWatcher self(this);
    const uint32_t reply = DDO::Message(code, message);
    if (!self || reply & kReplyEndsMessage) return reply;
    // When the font of one chosen display has changed its size, the others follow it, so that all
    // stay alike. With kFontsMessage no single display is taken as the pattern.
    DDO* const display = reply & kReplyResized && code != kFontsMessage ? ChosenIndexDisplay(this) : nullptr;
    if (display) ArrayCopyIndexTexts(this, display);
    if (!Element()) return reply;
    const uint32_t inside = oMessage(element, code, message);
    if (!self) return reply | inside;
    // The element has had the same message and may have left its own numbers in it. The caller
    // finds those of the array again.
    message.partID = partID;
    message.partOrder = partOrder;
    return reply | (inside & ~uint32_t{kReplyResized}) | (inside & kReplyResized ? ArraySizeContentToElement(this) : 0);
}

// Properties.

uint32_t IndexArray::IndicesProperty(uint32_t which, PropCall& call) {
    enum Which { kFirst, kSelectionStart, kSelectionSize };
    ArrayView& its = View();
    std::vector<int32_t> sizes(its.first.size());
    // The selection is held as start and end, but programs see start and size. An end before the
    // start counts as size 0.
    for (size_t i = 0; i < sizes.size(); i++) sizes[i] = std::max(its.selectionEnd[i] - its.selectionStart[i], 0);
    std::vector<int32_t> now = which == kFirst ? its.first : which == kSelectionStart ? its.selectionStart : sizes;
    if (call.IsRead()) {
        const MgErr err = call.Value().SetNumericArray(kTCInt32, now.data(), int32_t(now.size()));
        return err ? call.Fail(err) : 0;
    }
    std::vector<int32_t> given(now.size());
    int32_t count = 0;
    call.Value().GetNumericArray(kTCInt32, given.data(), int32_t(given.size()), &count);
    // Programs may give fewer numbers than there are dimensions, and the rest then keep their
    // values. Negative numbers become 0, and surplus ones are ignored.
    for (size_t i = 0; i < std::min(now.size(), size_t(std::max(count, 0))); i++) now[i] = std::max(given[i], 0);
    if (which == kFirst) {
        if (now == its.first) return 0;  // else this would end what the user is typing
        SetFirstIndices(now);
        return kReplyLookChanged | kReplyRedrawn;
    }
    if (which == kSelectionStart)
        its.selectionStart = now;
    else
        sizes = now;
    // The end is always worked out again from start and size, so a new start moves the selection
    // and keeps its size. From 2 to 5 the size is 3; with a new start of 10 the end is 13. The sum
    // is made in 64 bits and stops at the largest int32.
    for (size_t i = 0; i < now.size(); i++)
        its.selectionEnd[i] = int32_t(std::min(int64_t{its.selectionStart[i]} + sizes[i], int64_t{INT32_MAX}));
    oUpdate(this, 0);
    return kReplyLookChanged | kReplyRedrawn;
}
uint32_t IndexArray::ElementProperty(PropCall& call) {
    // Only a write that goes on to a property of the element takes the way through the cell, so
    // that the value is stored in the array. Reads, and calls that end at the element, need no
    // cell.
    return call.IsRead() || !call.GoesOn() || !element ? PropertyOfSubObject(element, 0, call)
                                                       : WriteThroughElement(call);
}
static uint32_t CellsInView(IndexArray* array, bool rows, PropCall& call) {
    const Point last = array->lastCell;
    if (call.IsRead()) return call.Give((rows ? last.v : last.h) + 1);
    constexpr int32_t kAsItIs = -1;
    const int32_t count = call.TakeInt32();
    // One dimension grows only in the direction that it shows; a single cell can grow either way.
    const bool isAcross = array->Dimensions() == 1 && (rows ? last.h > last.v : last.v > last.h);
    // For an array of one dimension with 5 columns, last.h is 4 and last.v is 0, so setting the
    // rows is ignored: a second row would have no elements to show.
    if (count == kAsItIs || isAcross) return 0;
    // The number that isn't meant is passed on as it is now, since ShowCells sets both.
    return ShowCells(array, rows ? count : last.v + 1, rows ? last.h + 1 : count);
}
static uint32_t ShowsIndices(IndexArray* array, PropCall& call) {
    const Part* const display = FindPart(array, kIndexDisplayPart);
    if (!display) return call.Fail(kErrNoPart);
    if (call.IsRead()) return call.Give(!display->IsHidden());
    const ObjWatcher lives(array);
    const OHExtension* const extension = HeapExtension(array->heap);
    // The focus may be on something deep within a display. The loop below climbs to the object
    // that the array owns directly, which tells whether it is an index display; it ends with null
    // if the focus is outside the array.
    const BasicObject* withKeys = extension ? extension->keyFocus : nullptr;
    while (withKeys && withKeys->owner != array) withKeys = withKeys->owner;
    const bool isTypedInto =
        ObjIsKindOf(withKeys, kPartClass) && static_cast<const Part*>(withKeys)->partID == kIndexDisplayPart;
    // An edit in a display that is about to vanish must end first, or the keys would go on to
    // something that nobody can see.
    if (isTypedInto && !call.TakeBool()) FinishKeyFocusEdit(array->heap);
    if (!lives) return 0;
    bool changes = false;
    array->ForEachPart([&](BasicObject* object) {
        const int32_t itsId = object->IsKindOf(kPartClass) ? static_cast<Part*>(object)->partID : 0;
        if (itsId != kIndexAreaPart && itsId != kIndexDisplayPart) return;
        // Parts that are already as wanted are left alone, because the flag is flipped below and
        // not set.
        if (object->IsHidden() != call.TakeBool()) return;
        oUpdate(object, 0);
        object->objFlags ^= kObjHidden;
        changes = true;
    });
    if (!changes) return 0;
    // The bounds are made from the parts, so they have to be worked out again after the displays
    // have come or gone.
    array->bounds = UnionOfPartRects(array);
    oUpdate(array, 0);
    return kReplyLookChanged | kReplyRedrawn | kReplyResized;
}
static uint32_t DimensionsOf(IndexArray* array, PropCall& call) {
    return call.Give(array->Dimensions());
}
static uint32_t DeclaredSizes(IndexArray* array, PropCall& call) {  // below 0 for a dimension without a fixed size
    std::vector<int32_t> sizes;
    for (int32_t i = 0; i < array->Dimensions(); i++) sizes.push_back(ObjGetTDR(array).DimSize(uint32_t(i)));
    return call.Fail(call.Value().SetNumericArray(kTCInt32, sizes.data(), int32_t(sizes.size())));
}
static uint32_t BarShows(IndexArray* array, bool vertical, PropCall& call) {
    const Part* const bar = FindPart(array, vertical ? kVerticalBarPart : kHorizontalBarPart);
    if (!bar) return call.Fail(kErrNoPart);
    return call.IsRead() ? call.Give(!bar->IsHidden()) : ShowArrayBar(array, vertical, call.TakeBool());
}
static uint32_t IndexPlace(IndexArray* array, PropCall& call) {
    const Part* const area = FindPart(array, kIndexAreaPart);
    if (!area) return call.Fail(kErrNoPart);
    // A copy is converted, so the part itself stays in its own coordinates. The pair is given with
    // left before top.
    Rect place = area->bounds;
    ObjRectToOutermostPane(array, &place);
    return GivePair(call, kWholePair, place.left, place.top);
}
static uint32_t BarsByArray(IndexArray* array, PropCall& call) {
    constexpr uint32_t kHides = IndexArray::kHidesBarsItself;
    if (call.IsRead()) return call.Give(!(array->objFlags & kHides));
    // The flag has the opposite sense of the property: true clears it and false sets it. No bar is
    // shown or hidden here.
    array->objFlags = call.TakeBool() ? array->objFlags & ~kHides : array->objFlags | kHides;
    return 0;
}

// A row with two codes stands for all codes from the first to the second. The three from 0x6338C04
// go with the enum in IndicesProperty, so its order and these codes must be changed together.
static constexpr PropRow kRows[] = {
    {0x6338C01, 0x6338C02, By<CellsInView>},
    {0x6338C03, By<ShowsIndices>},
    {0x6338C04, 0x6338C06, By<&IndexArray::IndicesProperty>, kPropAnyType, kPropStateFlags},
    {0x6338C07, By<&IndexArray::ElementProperty>, kPropControlRef, kPropRefFlags},
    {0x6338C08, By<DimensionsOf>, kPropAnyType, kPropLookFlags | kPropOfEditors},
    {0x6338C09, By<DeclaredSizes>, kPropAnyType, kPropLookFlags | kPropOfEditors},
    {0x6338C0A, By<BarShows, true>},
    {0x6338C0B, By<BarShows, false>},
    {0x6338C0C, By<IndexPlace>, kPropAnyType, kPropLookFlags | kPropReadOnlyFlag},
    {0x6338C0D, By<BarsByArray>},
};
static const PropRows gProperties(kArrayRefClass, kRows);
