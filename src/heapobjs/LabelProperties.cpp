// The properties of labels.
#include <algorithm>
#include <string>

#include "QXManager/Fonts.h"
#include "QXManager/TextRecord.h"
#include "events/Above.h"
#include "execsupp/TextResults.h"
#include "heapobjs/Above.h"
#include "heapobjs/Attachment.h"
#include "heapobjs/DDO.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/LabelEditing.h"
#include "heapobjs/LabelLinks.h"
#include "heapobjs/MultiLabel.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectProperties.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/TextProperties.h"
#include "qxrt/Errors.h"
#include "vi/VI.h"

namespace {

constexpr uint32_t kNameMark = 0x800000;  // set for names and captions

// A label whose heap has no VI counts as not running; otherwise any state bit besides kVIIsIdle
// makes it running.
bool IsRunning(const Label* label) {
    const VirtualInstrument* const vi = HeapGetVI(label->heap);
    return vi && vi->GetExecState() & ~uint32_t{kVIIsIdle};
}
bool IsName(const Label* label) {
    return label->partID == kLabelPart || label->partID == kCaptionPart;
}
// A visible label is updated here and answers kReplyRedrawn; a hidden one, or a call with
// suppressDraw, only reports kReplyLookChanged.
uint32_t Redrawn(Label* label, const PropCall& call, uint32_t reply) {
    if (label->IsHidden() || call.suppressDraw) return reply | kReplyLookChanged;
    oUpdate(label, 0);
    return reply | kReplyRedrawn;
}

// Makes a label show its control's current value, even if the panel wasn't drawn since that was set. False when the
// label was deleted meanwhile.
bool BringUpToDate(Label* label) {
    // Relies on the part IDs from kNumberTextPart to kRingTextPart being consecutive. A label
    // being edited counts as up to date, since showing the value would overwrite what the user has
    // typed.
    const bool showsValue = label->partID >= kNumberTextPart && label->partID <= kRingTextPart;
    BasicObject* const control = label->owner;
    if (!showsValue || LabelIsEdited(label) || !ObjIsKindOf(control, kDDOClass) || !control->owner) return true;
    // ShowNewestValue and DisplayVal may both delete the label, so the watcher is asked after each
    // of them.
    const ObjWatcher lives(label);
    ShowNewestValue(control);
    if (!lives) return false;
    const PanelStateScope anyway(gPanelState.displayHidden, true);
    if (const void* value = control->owner->DataPtr(control, kDataShown)) control->DisplayVal(nullptr, value, 0);
    return bool(lives);
}

bool NamesValueOfEnum(const Label* label) {
    return label->partID == kRingTextPart && ObjIsKindOf(label->owner, kRingClass) && ObjGetTDR(label->owner).HasEnum();
}
// Answers 0 when the text is already there. The text of a kLabelPart is never written: the
// conditions only choose the error, a running VI before a type definition. Captions aren't refused
// there.
uint32_t WriteText(Label* label, PropCall& call) {
    if (label->partID == kLabelPart)
        return call.Fail(IsRunning(label)                  ? kErrNotWhileRunning
                         : FindOwningTypeDef(label->owner) ? kErrNameOfTypeDef
                                                           : kErrNotByPrograms);
    if (IsRunning(label) && NamesValueOfEnum(label)) return call.Fail(kErrNotWhileRunning);
    std::string text;
    if (call.prop->data)
        if (MgErr err = call.Value().GetString(&text)) return call.Fail(err);
    auto* const several = label->IsKindOf(kMultiLabelClass) ? static_cast<MultiLabel*>(label) : nullptr;
    // A MultiLabel can show an entry other than that of its value. Equal text doesn't mean that
    // there is nothing to do then, so the early return below is skipped.
    const bool isOther = several && several->EntryOfValue() != several->index;  // shows meanwhile
    if (!isOther && TextOf(label->GetText()) == text) return 0;
    // Comes before the change, while the label still has its old bounds; Redrawn updates a visible
    // label again with the new ones.
    oUpdate(label, 0);
    if (several) {
        if (MgErr err = several->Rename(text)) return call.Fail(err);
        several->ReplaceText(several->index);
    } else if (MgErr err =
                   TSetText(label->textRec, reinterpret_cast<const uint8_t*>(text.data()), int32_t(text.size()))) {
        return call.Fail(err);
    }
    label->Size(nullptr, 0);
    SetHeapDocMod(label->heap, kPartRestyled);
    // Replies as if the text had been typed: the control takes its value, or its unit, from it.
    return Redrawn(label, call, kReplyLookChanged | kReplyResized | kReplyTextEdited);
}

// The start and end of the selection. A negative number is the end of the text.
uint32_t Selection(Label* label, PropPair which, PropCall& call) {
    int32_t start, end;
    TGetSelection(label->textRec, &start, &end);
    if (call.IsRead()) return GivePair(call, which, start, end);
    // Starting from the current selection lets a call that writes one end keep the other.
    int32_t newStart = start, newEnd = end;
    TakePair(call, which, &newStart, &newEnd);
    const int32_t length = (*label->GetText())->cnt;
    newStart = newStart < 0 ? length : newStart;
    newEnd = newEnd < 0 ? length : newEnd;
    // The end never lies before the start: with 2 to 4 selected, writing 7 as the start asks for 7
    // to 7. In a text of 10 characters, 3 and -1 ask for 3 to 10.
    TSetSelection(label->textRec, newStart, std::max(newStart, newEnd));
    TGetSelection(label->textRec, &newStart, &newEnd);
    return newStart == start && newEnd == end ? 0 : Redrawn(label, call, 0);
}
uint32_t FirstLine(Label* label, PropCall& call) {
    if (call.IsRead()) {
        int32_t line = 0;
        TGetTopLine(label->textRec, &line);
        return call.Give(line);
    }
    const int32_t line = call.TakeInt32(), last = TGetLineCount(label->textRec) - 1;
    return TScrollToLine(label->textRec, line < 0 ? last : line, kLineToTop, false, 0) ? Redrawn(label, call, 0) : 0;
}
uint32_t FitsText(Label* label, PropCall& call) {
    constexpr uint32_t kBoth = kFitsWidth | kFitsHeight;
    // True only with both bits. A label that fits in one direction reads as false, and writing
    // false to it returns at the comparison below, leaving that bit set.
    const bool fits = (label->objFlags & kBoth) == kBoth;
    if (call.IsRead()) return call.Give(fits);
    // Other parts, such as the text of a number, can be read here but not changed; labels with
    // part ID 0 pass.
    if (label->partID && !IsName(label) && label->partID != kUnitLabelPart) return call.Fail(kErrReadOnly);
    if (call.TakeBool() == fits) return 0;
    if (!fits) return SetSizeToText(label, true);
    ClearSizeToText(label);
    return Redrawn(label, call, 0);  // the lines may break at other places now
}
uint32_t IsUTF16(Label* label, PropCall& call) {
    const int32_t font = TGetFont(label->textRec);
    if (call.IsRead()) return call.Give(TIsUTF16Font(font));
    if (call.TakeBool() == TIsUTF16Font(font)) return 0;
    // Both branches must yield a reference of their own, because TDisposeFont below gives one
    // back; hence TRetainFont for the shared application font. Writing false takes that font, not
    // the one the text had before.
    const int32_t wanted = call.TakeBool() ? TGetUnicodeFont(font) : TRetainFont(gStandardFonts.application);
    TSetRangeFont(label->textRec, wanted, 0, INT32_MAX, kChangeAll, false);
    TDisposeFont(wanted);
    return Redrawn(label, call, 0);
}
uint32_t Justification(Label* label, PropCall& call) {
    const uint32_t flags = TGetFlags(label->textRec);
    if (call.IsRead()) return call.Give(JustifyModeToDiagVal(flags));
    const int32_t bits = DiagValToJustifyMode(call.TakeInt32());
    if (bits < 0) return call.Fail(kErrBadValue);
    // Both alignment bits are cleared first, or a change from right to center would leave the two
    // set together.
    TSetFlags(label->textRec, (flags & ~uint32_t{kAlignRight | kAlignCenter}) | uint32_t(bits), false);
    oUpdate(label, 0);
    SetHeapDocMod(label->heap, kLabelFitted);
    return kReplyLookChanged;
}
uint32_t Orientation(Label* label, PropCall& call) {
    const uint32_t flags = TGetFlags(label->textRec);
    const int32_t now = flags & kRotatedText1                                  ? 2
                        : flags & kRotatedText2                                ? 3
                        : (flags & kTextLayout) == uint32_t{kUnwrappedLimited} ? 1
                                                                               : 0;
    if (call.IsRead()) return call.Give(now);
    if (label->partID && !IsName(label)) return call.Fail(kErrCannotBeTurned);
    bool changed;
    const uint32_t reply = SetTextOrientationMode(label, call.TakeInt32(), &changed);
    return reply & kReplyFailed ? call.Fail(kErrBadValue) : reply;
}
// The object to which a comment's arrow points.
uint32_t PointsAt(const Label* label, PropCall& call) {
    // Labels without an arrow answer 0 to reading and writing alike, without an error.
    Attachment* const arrow =
        ObjIsKindOf(label->attachment, kAttachmentClass) ? static_cast<Attachment*>(label->attachment) : nullptr;
    uint32_t* const refnum = arrow ? call.Refnum() : nullptr;
    if (!refnum) return 0;
    if (call.IsRead()) {
        BasicObject* const target = AttachmentGetHost(arrow);
        *refnum = 0;
        const MgErr err = target ? GetObjRefnum(target, 0, -1, 0, call.objRef, refnum) : MgErr{kErrNone};
        return err ? call.Fail(err) : 0;
    }
    VirtualInstrument* vi = nullptr;
    uint32_t uid = 0;
    const bool isFound = FindPanelObject(*refnum, &vi, &uid);
    // The UID is looked up in the label's own heap, so the panels must be the same first. A refnum
    // that finds nothing leaves the target null, and the arrow gets that as its host.
    if (isFound && vi->GetFPHeap() != label->heap) return call.Fail(kErrBadValue);  // the object lies on another panel
    BasicObject* const target = isFound ? HeapUIDToObj(label->heap, uid) : nullptr;
    if (target == label || target == arrow) return call.Fail(kErrBadValue);
    AttachmentSetHost(arrow, target);
    return 0;
}
uint32_t HasLinks(Label* label, PropCall& call) {
    if (!TakesLinks(label)) return call.Fail(kErrBadValue);
    if (call.IsRead()) return call.Give((label->objFlags & kOpensLinks) != 0);
    label->objFlags = call.TakeBool() ? label->objFlags | kOpensLinks : label->objFlags & ~uint32_t{kOpensLinks};
    return Redrawn(label, call, kReplyLookChanged);
}
uint32_t ShowsOverflow(Label* label, PropCall& call) {
    const bool shows = TGetFlags(label->textRec) & kOverflowMarks;
    if (!IsMainTextPart(label)) return call.Fail(kErrNotServed);
    if (call.IsRead()) return call.Give(shows);
    // The function called here only toggles, so equal values must return first; otherwise writing
    // true twice would turn the marks off again.
    return call.TakeBool() == shows ? 0 : ToggleTextOverflowGradient(label);
}

uint32_t Text(Label* label, PropCall& call) {
    return call.IsRead() ? call.Fail(call.Give(*label->GetText())) : WriteText(label, call);
}
// `place` is added to kFontName, so the IDs of this row must keep the order of the properties that
// TextFontProperty takes.
uint32_t FontItem(Label* label, int32_t place, PropCall& call) {
    return TextFontProperty(label, kFontName + place, call);
}
uint32_t SizeOfText(Label* label, PropPair which, PropCall& call) {
    Rect content;
    TGetTextBounds(label->textRec, nullptr, &content);
    // The width is that of the longest line; only the height comes from the bounds.
    return GivePair(call, which, TGetMaxLineWidth(label->textRec), RectHeight(&content));
}
uint32_t NameFlag(Label* label, PropCall& call) {
    if (!IsName(label)) return call.Fail(kErrReadOnly);
    if (call.IsRead()) return call.Give((label->objFlags & kNameMark) != 0);
    label->objFlags = call.TakeBool() ? label->objFlags | kNameMark : label->objFlags & ~kNameMark;
    return 0;
}
uint32_t FontOfWholeText(Label* label, PropCall& call) {
    if (call.IsRead()) return call.Fail(kErrNoObjectProperty);
    TSetRangeFont(label->textRec, call.TakeInt32(), 0, INT32_MAX, kChangeAll, false);
    return Redrawn(label, call, 0);
}
uint32_t Visible(Label* label, PropCall& call) {
    if (!call.IsRead() && label->owner && label->partID) {  // the owner may refuse, or do more than that
        ActionRecord record;
        int32_t status = 0;
        const int32_t wanted = call.TakeBool() ? kShowHideShown : kShowHideHidden;
        const uint32_t reply = label->owner->ShowHide(label->partID, wanted, record, &status);
        // Status 0 leaves the change to the general property below. With kShowHideNothing there is
        // nothing to report, and with other values except 1 the owner's reply stands for the
        // change.
        if (status == 1) return call.Fail(kErrPartStays);
        if (status) return status == kShowHideNothing ? 0 : reply | kReplyLookChanged;
    }
    return CosmeticVisibleProperty(label, call);
}

// The last ID for which Label::Property demands a text record and shows the newest value first.
// Handlers in that range use textRec unchecked, so a text property added behind this one must move
// the bound.
constexpr uint32_t kLastOfText = 0x632D81B;
constexpr PropRow kRows[] = {
    {kTextOfLabel, By<Text>, kPropString},
    {kFontOfText, By<TextFontProperty, kWholeFont>},
    {kSelection, kSelectionEnd, By<Selection>, kPropAnyType, kPropStateFlags},
    {0x632D805, By<FirstLine>, kPropAnyType, kPropStateFlags},
    {0x632D806, By<FitsText>},
    {0x632D807, kColorOfText, By<FontItem>},
    {0x632D80E, 0x632D810, By<TextColorsProperty>},
    {0x632D811, By<IsUTF16>},
    {0x632D812, 0x632D814, By<SizeOfText>, kPropAnyType, kPropLookFlags | kPropReadOnlyFlag},
    {0x632D815, By<Justification>},
    {0x632D816, By<Orientation>},
    {0x632D817, By<NameFlag>},
    {0x632D818, By<FontOfWholeText>},
    {0x632D819, By<PointsAt>},
    {0x632D81A, By<HasLinks>},
    {kLastOfText, By<ShowsOverflow>},
    {0x632CC06, By<Visible>, kPropBool, kPropStateFlags},
};
const PropRows gProperties(kTextRefClass, kRows);

}  // namespace

// When BringUpToDate fails, the label no longer exists, so only `call` may be touched before
// returning. IDs outside the text range skip both steps and work without a text record.
uint32_t Label::Property(PropCall& call) {
    if (call.Id() >= kTextOfLabel && call.Id() <= kLastOfText) {
        if (!textRec) return call.Fail(kErrNoText);
        if (!BringUpToDate(this)) return call.Fail(kErrNoObject);
    }
    return Cosmetic::Property(call);
}
