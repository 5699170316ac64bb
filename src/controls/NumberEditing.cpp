/*
 * Turns typed text, keys, clicks, the wheel and held arrows into new values of a numeric control,
 * and shows them. NumberMouse prepares the action record; NumberDoit then passes it to one step,
 * to the held arrow or to the text, and a text that comes back as edited ends in CommitNumberText.
 * That one reads the text into its own buffer, copies the result into the owner's data and shows
 * it. What happened travels back as reply bits. The control may be gone after a step or a display,
 * so an ObjWatcher made before tells whether it can still be used.
 */
#include "controls/NumberEditing.h"

#include <algorithm>
#include <cctype>
#include <climits>
#include <string>

#include "QXManager/Images.h"
#include "QXManager/TextRecord.h"
#include "controls/DataRanges.h"
#include "controls/DisplayFields.h"
#include "controls/IncDec.h"
#include "controls/Numeric.h"
#include "controls/Ring.h"
#include "controls/TextBoxes.h"
#include "execsupp/TextResults.h"
#include "heapobjs/Above.h"
#include "heapobjs/DisplayText.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/EventContexts.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/GiveToProgram.h"
#include "heapobjs/LabelEditing.h"
#include "heapobjs/MultiCosmetic.h"
#include "heapobjs/MultiLabel.h"
#include "heapobjs/NumericChars.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/ObjectState.h"
#include "heapobjs/OwnerReplies.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/PropCall.h"
#include "heapobjs/ResizeParts.h"
#include "heapobjs/SelectionLabels.h"
#include "heapobjs/SystemControls.h"
#include "heapobjs/TrackedObject.h"
#include "panel/KeyFocus.h"
#include "qxrt/Errors.h"
#include "undo/Backups.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"

static constexpr uint32_t kStaysEmpty = 0x10000000;  // the text's flag: it stays empty until there is a new value

NumericLabel* NumberTextOf(const DDO* control) {
    Part* const part = control->partsList ? FindPart(control, kNumberTextPart) : nullptr;
    auto* const text = ObjIsKindOf(part, kNumericLabelClass) ? static_cast<NumericLabel*>(part) : nullptr;
    // A label without a text record counts as none, so callers may use textRec once they have the
    // label.
    return text && text->textRec ? text : nullptr;
}
bool TakeOverTypedNumber(DDO* control) {
    const NumericLabel* const text = NumberTextOf(control);
    const ObjWatcher lives(control);
    if (text && LabelIsEdited(text) && text->objFlags & kTextHasChanged) FinishKeyFocusEdit(control->heap);
    return bool(lives);
}
bool ShowsValueOf(const DDO* control, const BasicObject* part) {
    return ObjIsKindOf(part, kNumericLabelClass) || (ObjIsKindOf(part, kDDOClass) && MayShareValue(control, part));
}
std::string_view NumberFormatOf(const NumericLabel* text) {
    return text && text->format ? TextOf(text->format) : "%0.2f";
}
const void* ShownNumber(const DDO* control) {
    return control->owner ? control->owner->DataPtr(const_cast<DDO*>(control), kDataShown) : nullptr;
}

// New values.

uint32_t ShowNewNumber(DDO* control) {
    void* const data = control->owner ? control->owner->DataPtr(control, kDataWritten) : nullptr;
    if (!data) return kReplyFailed;
    uint32_t reply = kReplyValueChanged;
    // The range is dealt with before the display, so that the text shows what is stored in the
    // end. A value display brings its number into range; other controls with range bits just
    // report in the reply how the value stands to the range.
    if (control->partID == kValueDisplayPart)
        CoerceDigitalDisplay(control);
    else if (control->dsw & DDO::kRangeBits)
        reply |= RangeStatusFlag(control, data);
    // Stays set until the display in the return expression is done. A refused text comes here with
    // the old value, which must replace what was typed although the value itself is the same.
    const PanelStateScope again(gPanelState.displayUnchanged, true);
    return reply | DisplayObjNow(control, nullptr, data, 0);
}

uint32_t ShowEnteredNumber(DDO* control) {
    // Has to come before the display: while the flag stands, the text would stay empty.
    if (NumericLabel* const text = NumberTextOf(control)) text->objFlags &= ~kStaysEmpty;
    return ShowNewNumber(control);
}

bool ReadNumberText(const DDO* control, std::string_view text, void* value) {
    const std::string_view format = NumberFormatOf(NumberTextOf(control));
    // The scan returns an error code, so zero is success. A ring can still refuse a number that
    // was read well; the value is filled by then, so callers must drop it when the answer is
    // false.
    return !ScanDataFromDisplay(format, text, SingleNumberType(control), ShownNumber(control), value, control) &&
           (!control->IsKindOf(kRingClass) || static_cast<const StdRing*>(control)->MayBeTyped(value));
}
uint32_t CommitNumberText(DDO* control) {
    NumericLabel* const text = NumberTextOf(control);
    const TDImpPtr type = SingleNumberType(control);
    const void* const shown = ShownNumber(control);
    if (!text || !type || !shown) return kReplyFailed;
    // The number is read into a buffer first, so that a refused text leaves the stored value
    // alone. Types of more than 32 bytes don't fit and fail.
    alignas(16) uint8_t typed[32] = {};
    if (type.DataSize() > sizeof typed) return kReplyFailed;
    if (!ReadNumberText(control, TextOf(text->GetText()), typed)) {
        // Puts the old value back in place of the refused text. The value-changed bit is taken
        // out, since nothing new was stored.
        return control->owner->DataPtr(control, kDataIfThere) ? ShowNewNumber(control) & ~uint32_t{kReplyValueChanged}
                                                              : DisplayObjNow(control, nullptr, shown, 0);
    }
    // The backup comes before the data is written, or undo would get the new value. If it fails,
    // nothing is stored. The index display of an array takes no backup.
    if (control->partID != kIndexDisplayPart && BkUpDSObject(control->heap, control, 0)) return kReplyFailed;
    void* const data = control->owner->DataPtr(control, kDataWritten);
    if (!data || type.CopyData(typed, data)) return kReplyFailed;
    return ShowEnteredNumber(control);
}

// The selection in a text that is edited.

static bool HasKeys(const DDO* control, const NumericLabel* text) {
    const OHExtension* const extension = HeapExtension(control->heap);
    return extension && extension->keyFocus && (extension->keyFocus == control || extension->keyFocus == text);
}
static void NoteSelection(const DDO* control, StepRecord& step) {
    NumericLabel* const text = NumberTextOf(control);
    step.start = step.end = -1;
    if (text && HasKeys(control, text) && LabelIsEdited(text)) TGetSelection(text->textRec, &step.start, &step.end);
}
static int32_t LengthOf(const NumericLabel* text) {
    return (*text->GetText())->cnt;
}
// While the user types, fields may be shorter or longer than in the value's text. The same sign still follows each.
static std::vector<DisplayField> FieldsOf(const DDO* control, const NumericLabel* text) {
    const void* const value = ShownNumber(control);
    if (!value) return {};
    const std::string_view format = NumberFormatOf(text), typed = TextOf(text->GetText());
    const TDImpPtr type = SingleNumberType(control);
    std::vector<DisplayField> fields = GetDisplayFields(format, type, value, control);
    std::string shown;
    if (FormatDataForDisplay(format, type, value, control, &shown) || shown.size() == typed.size()) return fields;
    // The shift found at the end of one field moves the start of the next. With 9:05:00 shown and
    // 10:05:00 typed, the first colon is found at 2 instead of 1, so the shift is 1: the hour ends
    // at 2, the minutes go from 2-4 to 3-5 and the seconds from 5-7 to 6-8.
    int32_t longer = 0;
    for (DisplayField& field : fields) {
        field.start += longer;
        const auto end = size_t(field.end);
        size_t found = typed.size();
        if (end < shown.size())  // a digit there is the next field's, and tells nothing
            found = std::isdigit(uint8_t(shown[end])) ? typed.npos : typed.find(shown[end], size_t(field.start));
        // npos is larger than any size, so a digit, or a sign that isn't found, keeps the shift of
        // the field before.
        if (found <= typed.size()) longer = int32_t(found) - field.end;
        field.end += longer;
    }
    return fields;
}
static void SelectField(NumericLabel* text, const DisplayField& field, StepRecord& step) {
    step.start = field.start;
    step.end = field.end;
    SelectChosenText(text, step.start, step.end);
}

// Makes one step and keeps the selection on the same digits or field. The order matters: first the
// typed number or the newest value gets into the text, then the selection and fields of that text
// are noted, then the value is stepped, and last the selection is set for the new text, whose
// length may differ.
static uint32_t StepNow(DDO* control, ActionRecord& record) {
    NumericLabel* const text = NumberTextOf(control);
    StepRecord& step = record.step;
    const ObjWatcher lives(control);
    uint32_t typed = 0;
    if (text && text->objFlags & kTextHasChanged) {  // the user steps from the number that he has typed
        // Complex ones have no steps, and stay as they are being typed.
        if (!GetIncDecHandler(SingleNumberType(control))) return 0;
        SetTextHasChanged(text, false);
        // The reply of the commit is kept and or'ed into the step's, as both may have changed the
        // value.
        typed = CommitNumberText(control);
        // Programs hear of that one, too, but not of an array's index.
        if (lives && control->partID != kIndexDisplayPart) DCOCheckReply(FindDCOOwner(control), typed);
        if (!lives) return kReplyFailed;
    } else if (!ShowNewestValue(control)) {  // or else from the one that the program has written last
        return kReplyFailed;
    }
    NoteSelection(control, step);  // in the text of that value
    const bool isSelected = text && step.end >= 0;
    const int32_t length = isSelected ? LengthOf(text) : 0;
    const std::vector<DisplayField> fields = isSelected ? FieldsOf(control, text) : std::vector<DisplayField>();
    const DisplayField* const field = FieldAt(fields, step.end);
    const uint32_t reply = IncDecUpdateSNum(control, record);
    if (!lives || !(reply & kReplyValueChanged) || !isSelected) return reply | typed;
    if (field && field->timeCode) {
        const std::vector<DisplayField> now = FieldsOf(control, text);
        const auto index = size_t(field - fields.data());
        // The field is found again by its index, since offsets move: when 9:59 steps to 10:00 in
        // the minutes, they start at 3 instead of 2. The new text may have fewer fields, hence the
        // test.
        if (index < now.size()) SelectField(text, now[index], step);
        return reply | typed;
    }
    const int32_t newLength = LengthOf(text), longer = newLength - length;
    if (step.start == 0 && step.end == length) {
        step.end = newLength;
    } else if (step.end > 0) {
        // Both ends move by the growth in length, which keeps their distance from the end of the
        // text. With the caret at 2 in 99.5, a step to 100.5 puts it at 3, still behind the ones.
        // A caret at the very start stays there.
        step.start = std::clamp(step.start + longer, 0, newLength);
        step.end = std::clamp(step.end + longer, 0, newLength);
    }
    SelectChosenText(text, step.start, step.end);
    return reply | typed;
}

// Arrows that are held.

static void ShowArrow(BasicObject* arrow, bool isPressed) {
    const int16_t face = isPressed;
    if (ObjIsKindOf(arrow, kCosmeticClass)) DisplayObjNow(arrow, nullptr, &face, 0);
}
bool MayBeStepped(const DDO* control) {
    return PartIsOperable(control) && !ObjIsHidden(control, true) &&
           (!ObjIsDisabled(control, true) || HeapTakesAllInput(control->heap)) && ObjOnEnabledTabPages(control);
}
// Gets the events of a press on an arrow until the button is released or the tracking aborted.
// kReplyTrackOn in the reply keeps the tracking going, and leaving it out ends it.
static uint32_t HoldArrow(DDO* control, ActionRecord& record, uint32_t reply) {
    StepRecord& step = record.step;
    if (record.event.what == weAbortTrack || record.event.what == weMouseUp) {
        const ObjWatcher lives(control);
        BasicObject* const arrow = GetTrackedObj();
        SetTrackedObj(nullptr);
        ShowArrow(arrow, false);
        step.state = kNoStep;
        // Just a real release gives the control the focus; an aborted press doesn't.
        if (lives && record.event.what == weMouseUp) control->TakeFocusAfterClick();
        return reply & ~uint32_t{kReplyTrackOn};
    }
    if (!MayBeStepped(control)) return reply;  // a program may disable it for a moment, to work with each value
    const bool isFirst = step.state == kStepUp || step.state == kStepDown;
    if (isFirst) ShowArrow(GetTrackedObj(), true);
    const ObjWatcher lives(control);
    const uint32_t stepped = StepNow(control, record);
    if (!lives || stepped & kReplyFailed) return kReplyFailed;
    // The state moves on after the step, so that the first step still runs with kStepUp or
    // kStepDown and later ones with the repeating states.
    if (isFirst) step.state = step.state == kStepUp ? kStepUpAgain : kStepDownAgain;
    return reply | stepped | kReplyTrackOn;
}

static uint32_t StepOnce(DDO* control, ActionRecord& record, bool up) {
    if (!MayBeStepped(control)) return 0;
    const uint16_t mode = record.step.mode;
    // Selection and state of an earlier step are cleared; the mode alone is carried over.
    record.step = {};
    record.step.mode = mode;
    record.step.state = up ? kStepUp : kStepDown;
    return StepNow(control, record);
}

// Keys.

// Moves the selection to the next or previous field of a time. False: the text is no time.
static bool GoToField(const DDO* control, NumericLabel* text, bool forward) {
    const std::vector<DisplayField> fields = FieldsOf(control, text);
    // The first field decides. For a number the answer is false, and the arrow key goes on to the
    // label like other keys.
    if (fields.empty() || fields[0].format.display.conversion != 'T') return false;
    StepRecord selection;
    TGetSelection(text->textRec, &selection.start, &selection.end);
    const auto at = std::find_if(fields.begin(), fields.end(), [&](const DisplayField& field) {
        return RangesOverlap(field.start, field.end, selection.start, selection.end);
    });
    if (at == fields.end()) return true;
    // Stops at the ends instead of going round: from the last field, at + 1 is the end, and the
    // smaller of that and end - 1 is the last field again.
    const auto next = forward ? std::min(at + 1, fields.end() - 1) : at == fields.begin() ? at : at - 1;
    SelectField(text, *next, selection);
    return true;
}

static bool TakesKey(std::string_view format, const TDImpPtr& type, InputEvent* key, std::string* pasted) {
    const std::vector<FormatSegment> parts = ParseFormatText(format);
    std::string shown;
    for (const FormatSegment& part : parts) {
        shown += part.isText ? part.text : part.display.timeFormat;  // "hours" may stand within a time, too
    }
    for (const FormatSegment& part : parts) {
        if (part.isText || part.error || part.display.conversion == '.') continue;
        MakeKeyPlain(key, part, shown);
        *pasted = WithPlainForms(*pasted, shown);
        // Bits are copied in groups, such as "1010 0101", of which only the first would count.
        if (shown.find(' ') == std::string::npos &&
            std::string_view("xob").find(part.display.conversion) != std::string_view::npos)
            std::erase(*pasted, ' ');
        // The first real conversion decides for the whole format, as the loop returns here. A
        // format without one takes any key.
        return NumericKeyAllowed(*key, type, part.display, shown, *pasted);
    }
    return true;
}
bool NumberTakesKey(std::string_view format, const TDImpPtr& type, ActionRecord& record) {
    InputEvent& key = record.event.input;
    if (!IsKey(record.event) || (key.virtualKey >= vkFocusForward && key.virtualKey <= vkAttrFocus)) return true;
    const bool isPaste = key.virtualKey == vkPaste && record.text.record;
    const std::string text(isPaste ? WithoutLineEnd(TextOf(TGetText(record.text.record))) : "");
    std::string plain = text;
    const bool takes = TakesKey(format, type, &key, &plain);
    if (plain != text)
        TSetText(record.text.record, reinterpret_cast<const uint8_t*>(plain.data()), int32_t(plain.size()));
    return takes;
}
bool NumberTakesText(std::string_view format, const TDImpPtr& type, std::string* text) {
    InputEvent paste = {};
    paste.virtualKey = vkPaste;
    *text = WithoutLineEnd(*text);
    return TakesKey(format, type, &paste, text);
}

static bool IsAccepted(const DDO* control, const NumericLabel* text, ActionRecord& record) {
    const TDImpPtr type = SingleNumberType(control);
    // The key test comes before the one for units, as it makes the key plain even where any key is
    // taken in the end.
    return !type || NumberTakesKey(NumberFormatOf(text), type, record) ||
           type.HasUnits();  // the user may type the name of a unit, too
}

static uint32_t TakeTextEvent(DDO* control, ActionRecord& record, uint32_t reply) {
    NumericLabel* const text = NumberTextOf(control);
    if (!text) return reply;
    InputEvent& key = record.event.input;
    const bool isKey = IsKey(record.event), isOperable = PartIsOperable(control);
    if (isKey && IsReturnKey(record.event)) key.virtualKey = vkEnter;
    // Other bits in the reply mean that the event has been answered already, so it must not step
    // or move as well.
    if (isKey && HasKeys(control, text) && !(reply & ~uint32_t{kReplyTrackOn})) {
        if ((key.virtualKey == vkUp || key.virtualKey == vkDown) && isOperable) {
            const ObjWatcher lives(control);
            const uint32_t stepped = StepOnce(control, record, key.virtualKey == vkUp);
            return lives ? reply | stepped | kReplyTrackOn : stepped;
        }
        if ((key.virtualKey == vkLeft || key.virtualKey == vkRight) && LabelIsEdited(text) &&
            GoToField(control, text, key.virtualKey == vkRight))
            return reply | kReplyTrackOn;
    }
    constexpr uint32_t kClicks = kDoubleClick | kTripleClick;
    // Both click flags are compared, so that a triple click, which may carry the double one too,
    // doesn't count.
    if (record.event.what == weMouseDown && (key.modifiers & kClicks) == kDoubleClick) {  // selects a part of a time
        const std::vector<DisplayField> fields = FieldsOf(control, text);
        Point where = record.event.input.where;
        text->GlobalToLocal(&where);
        const DisplayField* const field = FieldAt(fields, TPointToOffset(text->textRec, where));
        if (field && field->format.display.conversion == 'T') {
            record.text.start = field->start;
            record.text.end = field->end;
            record.text.flags &= ~kSelectsByMouse;  // else the release would select the whole date
        }
    }
    // A refused key ends here and never reaches the label. kReplyTrackOn marks it as used.
    if (!IsAccepted(control, text, record)) return kReplyTrackOn;
    const ObjWatcher lives(control);
    reply = LabelPartDoit(control, text, kNumberTextPart, record, reply);
    if (!lives) return reply;
    // NumberDoit commits the text only if partID names it, so the part is noted here.
    if (reply & (kReplyTextEdited | kReplyResized)) record.partID = kNumberTextPart;
    return DDOCheckReply(control, kNumberTextPart, reply);
}

uint32_t NumberMouse(DDO* control, DoitStep at, ActionRecord& record, uint32_t action) {
    if (action == kTrackAction && IsStepArrow(record.partID)) {
        record.step = {};
        record.step.state =
            record.partID == kIncrementPart || record.partID == kSlideIncrementPart ? kStepUp : kStepDown;
        const bool isSlides = record.partID == kSlideIncrementPart || record.partID == kSlideDecrementPart;
        if (isSlides && control->IsKindOf(kSlideClass)) record.step.mode = kSlideStep;
    } else if (action == kEventAction && record.partID == kNumberTextPart) {
        PutTextEventTarget(control, at, record);
    } else if (action == kWheelAction && !record.scroll.vertical) {
        // A sideways turn has a vertical part of 0, which NumberDoit would take for a step down.
        return kSwallowedAction;
    }
    return action;
}

uint32_t NumberDoit(DDO* control, DoitStep at, uint32_t action, ActionRecord& record, uint32_t reply) {
    const bool isForItself = IsForItself(at);
    const ObjWatcher lives(control);
    switch (action) {
        case kWheelAction:
            if (record.partID == kValueDisplayPart) return reply;  // a slide's display has stepped its value already
            return reply | StepOnce(control, record, record.scroll.vertical > 0);
        case kStepUpAction:
        case kStepDownAction:
            return reply | StepOnce(control, record, action == kStepUpAction);
        case kTrackAction:
            if (record.step.state && IsStepArrow(record.partID)) return HoldArrow(control, record, reply);
            if (reply & kReplyTrackOn && (record.event.what == weMouseUp || record.event.what == weAbortTrack)) {
                SetTrackedObj(nullptr);
                control->TakeFocusAfterClick();
                return reply & ~uint32_t{kReplyTrackOn};
            }
            return reply;
        case kEventAction:
            if (isForItself) reply = TakeTextEvent(control, record, reply);
            break;
        default:
            break;
    }
    if (!lives || reply & kReplyFailed || !(reply & kReplyTextEdited) || record.partID != kNumberTextPart) return reply;
    // The edited bit is used up here: the caller gets the result of the commit instead.
    return (reply & ~uint32_t{kReplyTextEdited}) | CommitNumberText(control);
}

// The arrows.

MgErr StdNumIsIncDecVisible(const DDO* control, bool* visible) {
    const Part *const up = FindPart(control, kIncrementPart), *const down = FindPart(control, kDecrementPart);
    *visible = up && down && !up->IsHidden();
    // The answer is already false when an arrow is missing, so it is defined even with the error.
    // When the two arrows differ, the increment arrow decides, with a warning.
    if (!up || !down) return kErrNoPart;
    if (up->IsHidden() != down->IsHidden())
        DbgMsg(kDWarnInternal) << "StdNumIsIncDecVisible: inc and dec hidden flags don't match";
    return kErrNone;
}
uint32_t SetNumIncDecVisible(DDO* control, bool visible) {
    if (control->objFlags & kObjIndicator) return kReplyFailed;
    ShowHidePart(control, kIncrementPart, visible);
    ShowHidePart(control, kDecrementPart, visible);
    SetHeapDocMod(control->heap, kPartRestyled);
    return kReplyLookChanged | kReplyResized;
}

// Where the arrows are hidden, the text takes their room, on the side where they were.

static int32_t LookOf(const Part* part) {
    return ObjIsKindOf(part, kCosmeticClass) ? int32_t(IQueryProcImage(static_cast<const Cosmetic*>(part)->image)) : 0;
}
static void MoveLeftEdge(Part* part, int32_t by) {
    Rect place = part->bounds;
    place.left = PinnedAdd16(place.left, by);
    part->Size(&place, 0);
}
static void LayOutBesideArrow(DDO* control, bool indicator) {
    constexpr int32_t kArrowsLeft = 4, kArrowsOutside = 5;
    Part *const frame = FindPart(control, kFramePart), *const arrow = FindPart(control, kIncrementPart);
    Part* const ring = FindPart(control, kRingTextPart);
    Part* const text = ring ? ring : FindPart(control, kNumberTextPart);
    const int32_t look = LookOf(frame);
    if (!frame || !arrow || !text || FindPart(control, kRingPicturePart) ||
        (look != kArrowsLeft && look != kArrowsOutside))
        return;
    const Rect a = arrow->bounds, old = text->bounds;
    Part* const radix = FindPart(control, kFormatPart);
    // A visible radix stands between the edge and the text, so its width is added wherever the
    // left edge is set.
    const int32_t radixWidth = radix && !radix->IsHidden() ? RectWidth(&radix->bounds) : 0;
    Rect place = old;
    if (look == kArrowsLeft) {
        if (a.left >= old.left) return;
        // For an indicator the text begins 2 inside the arrow's left edge. With the arrow from 10
        // to 20 and a radix of 8, that is 20; a control's text begins at 33, beyond the arrow.
        place.left = int16_t((indicator ? a.left + 2 : a.right + 5) + radixWidth);
    } else if (a.bottom <= old.top || a.top >= old.bottom || (a.left >= old.left && a.right <= old.right)) {
        return;
    } else if (old.left < a.left) {
        // Arrows on the right: an indicator's text grows to 1 before their right edge, and the
        // frame by as much. With an arrow from 50 to 60 and a text ending at 47, both grow by 12.
        place.right = int16_t(indicator ? a.right - 1 : a.left - 3);
        Rect around = frame->bounds;
        around.right = PinnedAdd16(around.right, place.right - old.right);
        frame->Size(&around, 0);
    } else {
        place.left = int16_t((indicator ? a.left + 2 : a.right + 4) + radixWidth);
        MoveLeftEdge(frame, place.left - old.left);
    }
    // Stays 0 when the right edge was moved, so the radix and the companion parts follow just a
    // moved left edge.
    const int32_t moved = place.left - old.left;
    text->Size(&place, 0);
    if (radix && moved) radix->OffsetBy({0, int16_t(moved)});
    const int32_t companion = look == kArrowsLeft ? kTextCompanionPart : kGlyphCompanionPart;
    control->ForEachPart([&](BasicObject* part) {
        if (part->IsKindOf(kPartClass) && static_cast<Part*>(part)->partID == companion && moved)
            MoveLeftEdge(static_cast<Part*>(part), moved);
    });
}

uint32_t LayOutAsIndicator(DDO* control, bool indicator) {
    uint32_t changed = 0;
    NumericLabel* const text = NumberTextOf(control);
    if (indicator && text && LabelIsEdited(text)) ClearKeyFocus(control->heap);  // nobody can type into an indicator
    if (indicator && !(control->objFlags & StdNumeric::kKeepsArrows)) {
        changed |= ShowHidePart(control, kIncrementPart, false);
        changed |= ShowHidePart(control, kDecrementPart, false);
        control->ResetPartSize();
        // The hidden arrow still has its bounds, from which the layout works out the room for the
        // text.
        LayOutBesideArrow(control, true);
    }
    constexpr int32_t kControlColor = 5, kIndicatorColor = 4;
    for (const int32_t part : {kNumberTextPart, kRingTextPart, kContentPart, kFramePart}) {
        if (FindPart(control, part))
            changed |= SwapControlIndicatorColors(control, indicator, part, kControlColor, kIndicatorColor);
    }
    return changed;
}
