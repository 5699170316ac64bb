// Keys in arrays. Tab goes from cell to cell, and through the index displays. With Control the keys that move by pages
// bring other elements into the cells, and elements come and go.
#include <algorithm>
#include <climits>

#include "controls/Array.h"
#include "controls/ArrayView.h"
#include "heapobjs/Above.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/EventContexts.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/GiveToProgram.h"
#include "heapobjs/LabelEditing.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectQueries.h"
#include "panel/KeyFocus.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/TDArray.h"
#include "undo/Backups.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"

static DDO* IndexDisplay(const IndexArray* array, int32_t dimension) {
    Part* const part = FindPart(array, kIndexDisplayPart, dimension);
    return ObjIsKindOf(part, kDDOClass) && !part->IsHidden() ? static_cast<DDO*>(static_cast<BasicObject*>(part))
                                                             : nullptr;
}

uint32_t IndexArray::FocusCell(Point to, ActionRecord& record) {
    record.event.input.virtualKey = vkFocusForward;
    return EnterCell(to) ? OfferKeyFocus(element, record) : 0;
}
uint32_t IndexArray::MoveFocusInside(FocusPlace place, int32_t display, ActionRecord& record) {
    const bool isBackward =
        record.event.input.virtualKey == vkFocusBackward || record.event.input.modifiers & kShiftModifier;
    const int32_t step = isBackward ? -1 : 1, columns = lastCell.h + 1, cells = columns * (lastCell.v + 1);
    const int32_t displays = IndexDisplay(this, 0) ? Dimensions() : 0;
    // The focus goes round in one row: first the index displays, then the cells.
    const int32_t all = displays + cells;
    const int32_t from = place == kInDisplay ? display : place == kInElement ? displays + NumberOfCell(cell) : -1;
    const ObjWatcher self(this);
    uint32_t reply = kReplyNotTaken;
    for (int32_t i = 1; self && i <= all && reply & kReplyNotTaken; i++) {
        const int32_t to = ((from + i * step) % all + all) % all, number = to - displays;
        if (number >= 0 && (!element || element->IsHidden())) continue;
        if (number >= 0) return FocusCell({int16_t(number / columns), int16_t(number % columns)}, record);
        FinishKeyFocusEdit(heap);
        if (!self) return 0;
        if (DDO* const next = IndexDisplay(this, to)) reply = OfferKeyFocus(next, record);
    }
    return reply;
}

// Moves the focus on inside the array, unless the object inside it has used the key.
uint32_t IndexArray::MoveFocusOn(uint32_t reply, FocusPlace place, int32_t display, ActionRecord& record) {
    const uint16_t key = record.event.input.virtualKey;
    const bool isForOne = key == vkHotKeyFocus || key == vkAttrFocus;  // no other element gets the focus instead
    if (isForOne || !IsKey(record.event)) return reply;
    if (reply & kReplyKeyUsed) return TakeFocusFromInside(this, reply);
    const ObjWatcher self(this);
    if (reply & kReplyValueChanged)
        if (BasicObject* const controller = FindDCOOwner(this)) DCOCheckReply(controller, reply);
    return self ? MoveFocusInside(place, display, record) : 0;
}

// Whether this is the innermost array on the path: the key is for that one.
static bool IsForInnermost(DoitStep at) {
    for (at = at.Peek(); at && at->kind; at = at.Peek())
        if (ObjIsKindOf(at->object, kArrayClass)) return false;
    return true;
}
bool IndexArray::TakesKey(DoitStep at, const ActionRecord& record) const {
    constexpr uint32_t kCounts = kControlModifier | kAltModifier;
    const InputEvent& key = record.event.input;
    if (!IsKey(record.event)) return false;
    return (key.modifiers & kCounts) == kControlModifier && Dimensions() == 1 && IsForInnermost(at);
}

// Moves the focus to the cell where the user works now, with all of its text selected. The key has been used.
uint32_t IndexArray::KeepFocusIn(Point to, ActionRecord& record) {
    const ObjWatcher self(this);
    oUpdate(this, 0);
    record.event.input.modifiers &= ~(kShiftModifier | kOptionModifier | kControlModifier);
    const uint32_t reply = FocusCell(to, record);
    return self ? reply & ~uint32_t{kReplyNotTaken} : 0;
}

uint32_t IndexArray::GoByKey(uint16_t key, ActionRecord& record) {
    Label* const text = EditedLabel(heap);
    const ObjWatcher self(this);
    if (HasNewText(heap)) FinishKeyFocusEdit(heap);  // a value typed behind the last element becomes one
    if (!self) return 0;
    const void* const value = owner ? owner->DataPtr(this, kDataShown) : nullptr;
    const int64_t count = value ? QXDataPtr{ObjGetTDR(this), const_cast<void*>(value)}.ArrayElementCount() : 0;
    if (!count) return kReplyTrackOn;
    const bool isRow = lastCell.h > lastCell.v;
    const int64_t shown = isRow ? lastCell.h : lastCell.v, first = View().first[0];
    const int64_t target = key == vkHome     ? 0
                           : key == vkEnd    ? count - 1
                           : key == vkPageUp ? std::max<int64_t>(first - shown - 1, 0)
                                             : std::min(first + shown + 1, count - 1);
    int64_t start = first;
    if (key == vkEnd && (target <= first || target > first + shown))
        start = std::max<int64_t>(target - shown, 0);  // the last element fills the last cell
    else if (target < first || target > first + shown)
        start = target;
    SetFirstIndices({int32_t(start)});
    if (!self) return 0;
    const auto at = int16_t(target - start);
    const Point to = isRow ? Point{0, at} : Point{at, 0};
    if (!text || PartIsOperable(this)) return KeepFocusIn(to, record);
    if (!EnterCell(to)) return 0;
    const NewDoEventContext ofCell;     // the current one leads to the old cell
    SelectTextRange(text, 0, INT_MAX);  // indicators refuse the focus that Tab gives
    return kReplyTrackOn;
}

// Enter inserts an element behind the one with the focus, Delete removes that one. With Shift both work on the place in
// front of it.
uint32_t IndexArray::ChangeByKey(bool inserts, ActionRecord& record) {
    const bool isBefore = record.event.input.modifiers & kShiftModifier, isRow = lastCell.h > lastCell.v;
    if (HasFixedSize() || !PartIsOperable(this)) return kReplyTrackOn;
    const ObjWatcher self(this);
    FinishKeyFocusEdit(heap);  // a value that was typed behind the last element has become one
    if (!self) return 0;
    QXDataPtr value{ObjGetTDR(this), owner ? owner->DataPtr(this, kDataWritten) : nullptr};
    if (!value.data) return kReplyFailed;
    const int64_t count = value.ArrayElementCount(), place = IndexInCell(0, cell);
    const int64_t target = inserts ? std::min(place + !isBefore, count) : place - isBefore;
    if (place > count || target < 0 || (!inserts && target >= count)) return KeepFocusIn(cell, record);
    if (BkUpDSObject(heap, this, 0)) return kReplyFailed;
    value.data = owner->DataPtr(this, kDataWritten);
    if (!value.data) return kReplyFailed;
    MgErr err = kErrNone;
    if (inserts) {
        const TDImpPtr elementType = GetEltTDRFromContainer(value.type);
        const QXLocalValue empty(elementType);
        void* const usual = const_cast<void*>(DefaultElement());
        err = value.InsertElement({elementType, usual ? usual : empty.data}, int32_t(target));
    } else {
        err = value.DeleteElement(int32_t(target));
    }
    if (err) return kReplyFailed;
    // Find the cell where the user goes on.
    const int16_t shown = isRow ? lastCell.h : lastCell.v;
    int64_t at = isRow ? cell.h : cell.v, first = View().first[0];
    if (inserts) at += target - place;
    if (!inserts && (isBefore || place == count - 1)) at--;
    if (at > shown) first++, at--;
    if (at < 0) first = std::max<int64_t>(first - 1, 0), at = 0;
    SetFirstIndices({int32_t(first)});
    if (!self) return kReplyValueChanged;
    return kReplyValueChanged | KeepFocusIn(isRow ? Point{0, int16_t(at)} : Point{int16_t(at), 0}, record);
}

uint32_t IndexArray::DoKey(ActionRecord& record, bool* isDone) {
    const InputEvent& key = record.event.input;
    const bool isEnter = key.virtualKey == vkEnter || (key.virtualKey == vkAscii && key.character == '\n');
    const bool isDelete = key.virtualKey == vkDelete || (key.virtualKey == vkAscii && key.character == '\b');
    *isDone = true;
    if (isEnter || isDelete) return ChangeByKey(isEnter, record);
    if (key.virtualKey >= vkHome && key.virtualKey <= vkPageDown) return GoByKey(key.virtualKey, record);
    *isDone = false;
    return 0;
}
