// Text that the user drags out of a string, and into one. He drags what he has selected in an edited text: its plain
// bytes, as in the value, even where the text shows with backslash codes.
#include <algorithm>

#include "QXManager/TextRecord.h"
#include "actions/DragManager.h"
#include "controls/String.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/KeptObjects.h"
#include "heapobjs/LabelEditing.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjRecipe.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/ObjectState.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"

namespace {

struct DraggedText {  // the text's place when the drag began
    KeptObject control;
    ObjRecipe place;  // in an array, one control stands for all elements
    // Counted in plain bytes of the value and not in shown characters, so it still holds if the
    // label shows codes.
    int32_t start = 0;
    std::string text;
    bool isMoved = false;  // the drop was in the same control, and has moved it already
};
// One record serves all strings, as there is one drag at a time: MakeDragData fills it, DropText
// marks it as moved, and EndTextDrag empties it.
DraggedText& Dragged() {
    static auto& dragged = *new DraggedText;  // panels may go after static objects
    return dragged;
}
ObjRecipe PlaceOf(BasicObject* control) {
    ObjRecipe place;
    control->owner->BuildRecipe(control, place);
    return place;
}
// The same control isn't enough: in an array it stands for every element, so the indices must
// match too.
bool IsWhereDragBegan(BasicObject* control) {
    return Dragged().control.Is(control) && PlaceOf(control).indices == Dragged().place.indices;
}
bool DragsOwnText(BasicObject* control) {
    return DragsOwnData(control) && IsWhereDragBegan(control);
}
// Returns a copy in plain bytes, which stays good when the label's text is replaced afterwards.
std::string TextOf(const Label* label) {
    const LStr& text = **label->GetText();
    if (label->objFlags & kBackslashCodes) return TextWithoutCodes(text);
    return {reinterpret_cast<const char*>(text.str), size_t(text.cnt)};
}
// With codes, a place inside a code counts as behind it. In a\nb the shown places 2 and 3 both
// give 2, provided the code stands for one byte.
size_t PlainOffset(const Label* label, int32_t shown) {
    const LStr& text = **label->GetText();
    shown = std::clamp(shown, 0, text.cnt);
    return label->objFlags & kBackslashCodes ? TextWithoutCodes(text, shown).size() : size_t(shown);
}
// The way back from PlainOffset, by halving: it finds the last shown place whose plain offset
// isn't beyond the one wanted. This works because PlainOffset never falls as the place grows. For
// plain offset 2 in a\nb it tries 2, 3 and 4 and answers 3, just behind the code.
int32_t ShownOffset(const Label* label, size_t plain) {
    int32_t low = 0, high = (*label->GetText())->cnt;
    while (low < high) {
        // Rounded up, because low = middle wouldn't get any further with low 3 and high 4 if
        // middle came out as 3.
        const int32_t middle = high - (high - low) / 2;
        if (PlainOffset(label, middle) <= plain)
            low = middle;
        else
            high = middle - 1;
    }
    return low;
}
void SelectPlain(Label* label, size_t start, size_t end) {
    SelectTextRange(label, ShownOffset(label, start), ShownOffset(label, end));
}
void Replace(Label* label, const std::string& text) {
    InterpretLabel(label, text);
}
// Where the dragged text lies now; npos when somebody has changed it.
size_t PlaceOfDragged(const std::string& text) {
    // The start is capped at the text's length, since compare throws for a place beyond the end. A
    // text that has become shorter then simply doesn't match.
    const DraggedText& dragged = Dragged();
    return text.compare(std::min(size_t(dragged.start), text.size()), dragged.text.size(), dragged.text)
               ? std::string::npos
               : size_t(dragged.start);
}

}  // namespace

bool StdString::IsOnDraggableText(const ToolRecord& press) const {
    // Double clicks, triple clicks and Shift change the selection, so they are left to the text.
    // Passwords are excluded because a drag would hand out their plain bytes.
    constexpr uint32_t kSelectsMore = kDoubleClick | kTripleClick | kShiftModifier;
    const Label* const label = TextPart();
    return label && !(press.modifiers & kSelectsMore) && AnnexOption0(this) && LabelIsEdited(label) &&
           TPtInSelection(label->textRec, press.where) && GetStringDisplayStyle() != StringDisplay::kPassword;
}

// Follows a press on selected text: as long as the mouse stays there it may be a click.
uint32_t StdString::TrackText(ActionRecord& record) {
    Label* const label = TextPart();
    switch (record.event.what) {
        case weMouseDown:
            return kReplyTrackOn;
        case weMouseMove:
        case weMouseIdle:
            // The press is judged by how far and how long the mouse has moved from where it began;
            // until that is a drag, tracking goes on.
            return IsDragGesture(record.track.where, record.where, record.track.startMs) ? uint32_t{kReplyStartDrag}
                                                                                         : uint32_t{kReplyTrackOn};
        case weMouseUp:
            if (label) {
                // It was only a click after all. Mouse kept the press from the text, so the caret
                // is placed here.
                const int32_t offset = TPointToOffset(label->textRec, record.where);
                SelectTextRange(label, offset, offset);
            }
            return 0;
        default:
            return 0;
    }
}

MgErr StdString::MakeDragData(DragData& data) {
    Label* const label = TextPart();
    int32_t start = 0, end = 0;
    if (!label || !TGetSelection(label->textRec, &start, &end)) return kErrBadArg;
    // A selection may run backwards, and the offsets below need the smaller one first.
    if (start > end) std::swap(start, end);
    // Both ends are converted before cutting, because the text is cut in plain bytes while the
    // selection counts shown ones.
    const size_t from = PlainOffset(label, start);
    const std::string text = TextOf(label).substr(from, PlainOffset(label, end) - from);
    if (MgErr err = data.AddText(text)) return err;
    // Remembered only once the data has taken the text, so a failure leaves the old record alone.
    Dragged() = {KeptObject(this), PlaceOf(this), int32_t(from), text};
    // A control that can't be operated may give its text away but not lose it, so moving isn't
    // offered.
    data.operations = PartIsOperable(this) ? DragOperations::kCopyOrMove : DragOperations::kCopy;
    return kErrNone;
}

// Controls with a list of texts take a dropped text in place of their whole text.
static bool TakesWholeTexts(const Label* label) {
    return label->IsKindOf(kSelectLabelClass);
}
// Decides whether the text may be dropped here. The tests run from left to right: the text is
// fetched only when all before it have passed, and TakesDropped needs that text. Replacing a whole
// text with a piece of itself is refused.
uint32_t StdString::MouseWhileDragged(const ToolRecord& tool, DoitStep at) {
    const Label* const label = TextPart();
    std::string text;
    const bool takes =
        gDragRecord && gDragRecord->data && gDragRecord->data->Has(kDragText) && label && AnnexOption1(this) &&
        PartIsOperable(this) && !ObjIsDisabled(this, true) && DPtInRect(PackPoint(tool.where), &label->bounds) &&
        !(TakesWholeTexts(label) && DragsOwnText(this)) && gDragRecord->data->GetText(&text) && TakesDropped(text);
    EndAtControl(at, this);
    if (!takes) return kSwallowedAction;
    gDragRecord->target = this;
    return kDragOverAction;
}
uint32_t StdString::ShowDropCaret(const ActionRecord& record) {
    const ObjWatcher self(this);  // the library of another control may close the panel while that is drawn
    if (const WindHandle window = HeapGetWindow(heap)) WUpdate(window);  // else it would be drawn over the caret
    // Looked up only after the window has been updated, as the control may not have survived that.
    Label* const label = self ? TextPart() : nullptr;
    if (!label || !gDragRecord) return 0;
    const ObjCoordSystemScope port(label);
    // When the mouse has gone, the caret is taken away and the control is no longer the target.
    if (gDragRecord->leaves || !DPtInRect(PackPoint(record.where), &label->bounds)) {
        TDropCaretEnd();
        gDragRecord->target = nullptr;
        return 0;
    }
    TDropCaretBegin(label->textRec, record.where, 0);
    TDropCaretMove(label->textRec, record.where);
    return 1;
}

uint32_t StdString::DropText(const ActionRecord& record) {
    Label* const label = TextPart();
    std::string dropped;
    if (!label || !gDragRecord || !gDragRecord->data || !gDragRecord->data->GetText(&dropped)) return kReplyFailed;
    {
        // The scope ends right after the caret is removed, so the code below runs without the
        // label's coordinates set.
        const ObjCoordSystemScope port(label);
        TDropCaretEnd();
    }
    std::string text = TextOf(label);
    // Converted to plain bytes, since the new text is put together from those.
    size_t place = PlainOffset(label, TPointToOffset(label->textRec, record.where));
    if (TakesWholeTexts(label)) {
        text.clear();
        place = 0;
    } else if (DragsOwnText(this) && !gDragRecord->copies) {
        // Moving within one text: cut first, then insert. If bc is dragged in abcdef from 1 to 5,
        // cutting leaves adef, the place moves from 5 to 3, and the result is adebcf. A drop
        // anywhere from 1 to 3 would change nothing and is refused.
        const size_t from = PlaceOfDragged(text), length = Dragged().text.size();
        // The text was dropped onto itself.
        if (from != std::string::npos && place >= from && place <= from + length) return kReplyFailed;
        // If the dragged text is no longer where it was, nothing is cut and the drop only inserts.
        if (from != std::string::npos) {
            text.erase(from, length);
            if (place > from) place -= length;
        }
        // Tells EndTextDrag that the old place has been dealt with, so that it doesn't cut a
        // second time.
        Dragged().isMoved = true;
    }
    if (gDragRecord->data->HasOtherTexts()) gDragRecord->copies = true;
    text.insert(place, dropped);
    // The plain text goes back through the label, so that CommitStringText stores it just like
    // typed text.
    Replace(label, text);
    const ObjWatcher self(this);
    const uint32_t reply = CommitStringText(0);
    // Selected only after the commit, which displays the text anew. The offsets are plain and are
    // converted to the text as it shows by then.
    if (self && TextPart() && LabelIsEdited(TextPart())) SelectPlain(TextPart(), place, place + dropped.size());
    return reply;
}

uint32_t StdString::EndTextDrag() {
    Label* const label = TextPart();
    // The source loses its text only after a real move to another place: not for a copy, not when
    // DropText has moved it already, and not in another element of the array.
    const bool leaves = gDragRecord && gDragRecord->result == DragResult::kMoved && IsWhereDragBegan(this) &&
                        !Dragged().isMoved && PartIsOperable(this);
    std::string text = label ? TextOf(label) : std::string();
    // The place is worked out before the record is emptied below. A text that has changed
    // meanwhile gives npos and stays whole.
    const size_t from = label && leaves ? PlaceOfDragged(text) : std::string::npos;
    const size_t length = Dragged().text.size();
    Dragged() = {};
    if (from == std::string::npos) return 0;
    text.erase(from, length);
    Replace(label, text);
    const ObjWatcher self(this);
    const uint32_t reply = CommitStringText(0);
    // Leaves the caret where the text was cut out.
    if (self && TextPart() && LabelIsEdited(TextPart())) SelectPlain(TextPart(), from, from);
    return reply;
}

uint32_t StdString::DoDragAction(uint32_t action, ActionRecord& record) {
    switch (action) {
        case kTrackAction:
            return TrackText(record);
        case kDragOverAction:
            return ShowDropCaret(record);
        case kGrabAction:
            return DropText(record);
        case kDragEndedAction:
            return EndTextDrag();
        default:
            return 0;
    }
}
