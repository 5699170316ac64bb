// What programs can ask of strings and change in them, and the menu by which users choose how a text shows.
#include <algorithm>
#include <string>

#include "QXManager/TextRecord.h"
#include "controls/String.h"
#include "controls/TextBoxes.h"
#include "heapobjs/Annex.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/EventContexts.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/LabelEditing.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectProperties.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/PartProperties.h"
#include "qxrt/Errors.h"
#include "tdcore/TDString.h"
#include "tdcore/TDStringBaseImp.h"
#include "undo/Backups.h"

static constexpr uint32_t kShownAnew = kReplyRedrawn | kReplyLookChanged;

uint32_t StdString::DisplayProperty(PropCall& call) {
    const Label* const text = TextPart();
    if (!text) return call.Fail(kErrNoPart);
    if (call.IsRead()) return call.Give(int32_t(GetStringDisplayStyle()));
    const int32_t wanted = call.TakeInt32();
    // Tested before the number is turned into a StringDisplay, so that only the four known styles
    // get through.
    if (wanted < 0 || wanted > int32_t(StringDisplay::kHex)) return call.Fail(kErrBadValue);
    // Comes before the test for editing: setting the style that is already there succeeds even
    // while the user types.
    if (StringDisplay(wanted) == GetStringDisplayStyle()) return 0;
    // SetStringDisplayStyle would end the user's edit. A program isn't allowed to do that and gets
    // an error instead.
    if (LabelIsEdited(text)) return call.Fail(kErrIsBeingEdited);
    SetStringDisplayStyle(StringDisplay(wanted));
    return kShownAnew;
}

// Whether the value follows each key. Digits and codes are no text while they are being typed, so their style is given
// up.
uint32_t StdString::UpdatesAtOnceProperty(PropCall& call) {
    Label* const text = TextPart();
    if (!text) return call.Fail(kErrNoPart);
    if (call.IsRead()) return call.Give((text->objFlags & kUpdatesAtOnce) != 0);
    if (call.TakeBool() == bool(text->objFlags & kUpdatesAtOnce)) return 0;
    const StringDisplay display = GetStringDisplayStyle();
    // The style is given up first, and if that fails the flag stays as it was. Passwords may be
    // updated at once and keep their style.
    if (call.TakeBool() && (display == StringDisplay::kCodes || display == StringDisplay::kHex) &&
        SetStringDisplayStyle(StringDisplay::kNormal) & kReplyFailed)
        return kReplyFailed;
    // Flipping is enough, since a wish equal to the present state has already returned. Going back
    // to the normal style doesn't touch this flag.
    text->objFlags ^= kUpdatesAtOnce;
    return kReplyLookChanged;
}

uint32_t StdString::WrapProperty(PropCall& call) {
    Label* const text = TextPart();
    // Reading works without a text and answers false; only writing fails then.
    const uint32_t flags = text ? TGetFlags(text->textRec) : 0;
    const bool wraps = text && (flags & kTextLayout) != kUnwrapped;
    if (call.IsRead()) return call.Give(wraps);
    // The other styles have a wrapping of their own, set by SetStringDisplayStyle, so only a plain
    // string in the normal style can choose.
    if (!text || ObjClassId(this) != kStringClass || GetStringDisplayStyle() != StringDisplay::kNormal)
        return call.Fail(kErrNotInThisLook);
    if (call.TakeBool() == wraps) return 0;
    // The bar goes in both directions: wrapped text has no use for it, and unwrapped text starts
    // without it.
    const uint32_t others = flags & ~uint32_t{kTextLayout | kHorizontalBar};
    TSetFlags(text->textRec, wraps ? others | kUnwrapped : others | kWrapWords, false);
    oUpdate(text, 0);
    SetHeapDocMod(heap, kLooksChanged);
    return kShownAnew;
}

// Whether the glyph shows, which tells how to read the text and lets users choose it.
uint32_t StdString::GlyphProperty(PropCall& call) {
    Part* const glyph = FindPart(this, kFormatPart);
    if (!glyph) return call.Fail(kErrNoPart);
    if (call.IsRead()) return call.Give(!glyph->IsHidden());
    // The wish is to show, the state is whether it is hidden, so different values mean that
    // nothing needs doing: wanted true and hidden false is a glyph that shows already.
    if (call.TakeBool() != glyph->IsHidden()) return 0;
    // Called while the glyph still has its old state, before the loop flips it.
    ShiftTextForRadix(this, glyph, kTextPart);
    // The companion is optional. Both are flipped rather than set, so they must have been in the
    // same state before.
    for (Part* const part : {glyph, FindPart(this, kGlyphCompanionPart)}) {
        if (!part) continue;
        part->objFlags ^= kObjHidden;
        oUpdate(part, 0);
    }
    SetHeapDocMod(heap, kPartRestyled);
    call.partID = call.partOrder = 0;
    return kReplyLookChanged;
}

// Ignores the number of the menu, as a string has only this one. Controls that use DoitWithList
// also get calls with kItemsMenu and need an override to tell the two apart.
uint32_t StdString::OpenMenu(int32_t, Point where) {
    constexpr int32_t kNames = 34181, kCount = 4;
    const ObjWatcher self(this);
    // Entries count from 1, because 0 means that nothing was chosen: hexadecimal, style 3, is
    // entry 4. The control may be gone by the time the menu closes.
    const int32_t chosen = ChooseText(this, where, kNames, kCount, int32_t(GetStringDisplayStyle()) + 1);
    return self && chosen ? SetStringDisplayStyle(StringDisplay(chosen - 1)) : 0;
}

// Methods. They use the text and the size of the value, whether or not the panel has shown it yet.

uint32_t StdString::Method(MethodCall& call) {
    // These three methods measure or read the text in the label, so it is first brought up to the
    // current value. AppendText has the next number and is left out, since it works on the value
    // itself.
    constexpr uint32_t kFirstOfShown = 0x6345400, kLastOfShown = 0x6345402;
    if (call.id < kFirstOfShown || call.id > kLastOfShown) return DDO::Method(call);
    Label* const text = TextPart();
    // Tested here for all three, which use the text without testing it again.
    if (!text) return call.Fail(kErrNoPart);
    const PanelStateScope everything(gPanelState.drawEverything, true);
    text->ShowText(NameOfValue(ShownValue(ShownValueOf(this))));
    return DDO::Method(call);
}

static uint32_t OffsetAtPoint(StdString* control, MethodCall& call) {
    // The point is the second parameter, and the first receives the answer. Only the point is
    // required; without room for the answer nothing is written.
    if (call.count < 2 || !call.parameters[1].data) return call.Fail(kErrBadArg);
    const QXDataPtr point{call.parameters[1].type, call.parameters[1].data};
    if (!point.type.IsCluster() || point.ArrayElementCount() != 2) return call.Fail(kErrBadArg);
    const Point where = {int16_t(point.Element(0).GetInt32()), int16_t(point.Element(1).GetInt32())};
    const int32_t offset = TPointToOffset(control->TextPart()->textRec, where);
    if (call.parameters[0].data) QXDataPtr{call.parameters[0].type, call.parameters[0].data}.SetInt32(offset);
    return 0;
}

uint32_t StdString::FitToText(MethodCall& call) {
    constexpr int32_t kHighest = 16000;
    Label* const text = TextPart();
    Rect outer, content;
    TGetTextBounds(text->textRec, &outer, &content);
    // What lies around the text's own area is kept: with a label 30 high, an area of 26 and a
    // content of 58 the new height is 30 + 58 - 26 = 62. The text shrinks as well as grows, up to
    // the highest value.
    const int32_t height =
        std::clamp(RectHeight(&text->bounds) + RectHeight(&content) - RectHeight(&outer), 0, kHighest);
    if (height == RectHeight(&text->bounds)) return 0;
    Rect place = text->bounds;
    // Coordinates have 16 bits, so a text far down the panel is cut off at the largest one instead
    // of wrapping round to a negative number.
    place.bottom = int16_t(std::min(place.top + height, int32_t{INT16_MAX}));
    // Called before and after the change, so that both the old and the new area are drawn again.
    oUpdate(this, 0);
    // The label gets its new size first; the control's own Size then fits the rest around it.
    if (text->Size(&place, 0) || Size(nullptr, kTextPart)) return call.Fail(kErrNoMemory);
    oUpdate(this, 0);
    return kReplyResized;
}

// Parameters: the line's number; for the answer its text, its start and its end.
uint32_t StdString::GetLine(MethodCall& call) {
    Label* const text = TextPart();
    // Five parameters must be there because the last index used is 4. Only the line's number needs
    // data; each of the three answers is left out if it has none.
    if (call.count < 5 || !call.parameters[1].data) return call.Fail(kErrBadArg);
    const auto value = [&](int32_t i) { return QXDataPtr{call.parameters[i].type, call.parameters[i].data}; };
    const int32_t line = value(1).GetInt32();
    int32_t start, end;
    // Lines count from 0. The range is asked for last, only for a line that exists, and start and
    // end are used only if that succeeds.
    if (line < 0 || line >= TGetLineCount(text->textRec) || !TGetLineRange(text->textRec, line, &start, &end))
        return call.Fail(kErrBadMethodArg);
    // Start and end count bytes of the text as it shows, so with backslash codes the line contains
    // the codes and not what they stand for.
    const LStr& all = **text->GetText();
    const std::string shown(reinterpret_cast<const char*>(all.str) + start, size_t(end - start));
    if (call.parameters[2].data)
        if (MgErr err = value(2).SetString(shown)) return call.Fail(err);
    if (call.parameters[3].data) value(3).SetInt32(start);
    if (call.parameters[4].data) value(4).SetInt32(end);
    return 0;
}

// Adds only the new end of the value to a long text that shows. Whether the rest is still the same is checked once,
// when the text is drawn, however much has been added until then.
static bool ContinueText(const Label* text, const LStr& value, int32_t before) {
    // Shorter texts are cheap enough to display as a whole. Texts with codes are excluded because
    // the label's bytes differ from those of the value.
    constexpr int32_t kLong = 4096;
    if (!text || !text->textRec || before < kLong || text->objFlags & (kBackslashCodes | kInAngleBrackets))
        return false;
    TextRecord* const record = text->textRec;
    // A text that is being edited, is active or has runs of its own isn't touched, since an
    // insertion at the end could disturb them.
    if (LabelIsEdited(text) || TIsActive(record) || TGetRunCount(record)) return false;
    // In UTF-8 the bytes 0x80 to 0xBF continue a character. If é, which is C3 A9, is split between
    // two calls, the new part begins with A9, and A9 & C0 is 80; the whole text is then displayed
    // instead. The byte at before exists because the caller never appends an empty text.
    const bool isPieceOfCharacter = (value.str[before] & 0xC0) == 0x80;
    if ((*TGetText(record))->cnt != before || isPieceOfCharacter) return false;
    int32_t start, end;
    TGetSelection(record, &start, &end);
    // The text record inserts at its selection, so this is moved to the end for a moment and then
    // put back.
    TSetSelection(record, before, before);
    TInsert(record, value.str + before, value.cnt - before);
    TSetSelection(record, start, end);
    // A false answer here comes after the insertion, but does no harm: the caller then displays
    // the complete value.
    return (*TGetText(record))->cnt == value.cnt;  // a byte order mark isn't inserted
}

uint32_t StdString::AppendText(MethodCall& call) {
    const PropEntry* const given = call.count > 1 ? &call.parameters[1] : nullptr;
    const LStrHandle more =
        given && given->data && given->type.IsString() ? *static_cast<LStrHandle*>(given->data) : nullptr;
    // Nothing to add means no backup and no report of a change.
    if (!more || !(*more)->cnt) return 0;
    const TDImpPtr type = ObjGetTDR(this);
    // Appending needs a value that can grow, so tags and the other kinds of string are refused,
    // and combo boxes as well.
    if (!type.IsString() || StringKind(type) != TDStringBaseImp::kVariable || ObjClassId(this) == kComboBoxClass)
        return call.Fail(kErrNotServed);
    auto* const value =
        HasTextValue() && owner ? static_cast<LStrHandle*>(owner->DataPtr(this, kDataWritten)) : nullptr;
    if (!value) return call.Fail(kErrNoMemory);
    // Has to come before the append, which changes the value in place.
    if (MgErr err = BkUpDSObject(heap, this, 0)) return call.Fail(err);
    // Taken before the append, as ContinueText needs to know where the new bytes begin. A null
    // handle is an empty string with length 0, and is given a new one below.
    const int32_t before = *value ? (**value)->cnt : 0;
    const MgErr err = *value ? LHStrAppendLStrEfficient(*value, *more) : LStrFromPtr(value, (*more)->cnt, (*more)->str);
    if (err) return call.Fail(err);
    // The value is read again through its pointer, because appending may have moved the string.
    if (ObjIsShown(this) && ContinueText(TextPart(), ***value, before)) {
        oUpdate(TextPart(), 0);
        return kReplyValueChanged | kReplyRedrawn;
    }
    // The slower way, for a control that isn't shown or when the text couldn't simply be
    // continued.
    return kReplyValueChanged | DisplayObjNow(this, nullptr, value, 0);
}

static uint32_t ReturnEndsEntry(StdString* control, PropCall& call) {
    Label* const text = control->TextPart();
    if (!text) return call.Fail(kErrNoPart);
    if (call.IsRead()) return call.Give((text->objFlags & kReturnEnds) != 0);
    if (call.TakeBool() == bool(text->objFlags & kReturnEnds)) return 0;
    text->objFlags ^= kReturnEnds;
    oUpdate(text, 0);
    SetHeapDocMod(control->heap, kLooksChanged);
    return kReplyLookChanged;
}
static uint32_t IsUnicode(StdString* control, PropCall& call) {
    Label* const text = control->TextPart();
    if (!text) return call.Fail(kErrNoPart);
    const uint32_t flags = TGetFlags(text->textRec);
    if (call.IsRead()) return call.Give((flags & kUTF16Text) != 0);
    if (call.TakeBool() == bool(flags & kUTF16Text)) return 0;
    TSetFlags(text->textRec, flags ^ kUTF16Text, false);
    oUpdate(text, 0);
    SetHeapDocMod(control->heap, kLooksChanged);
    return kReplyLookChanged;  // the value keeps its bytes
}
// Answers -1 for a value that isn't a string, such as a tag.
static uint32_t LengthClass(StdString* control, PropCall& call) {
    const TDImpPtr type = ObjGetTDR(control);
    return call.Give(type.IsString() ? StringKind(type) : -1);
}
static uint32_t HorizontalBar(StdString* control, PropCall& call) {
    Label* const text = control->TextPart();
    const uint32_t flags = text ? TGetFlags(text->textRec) : 0;
    if (call.IsRead()) return call.Give((flags & kHorizontalBar) != 0);
    if (!text || ObjClassId(control) != kStringClass) return call.Fail(kErrNoPart);
    if (!(flags & kUnwrapped)) return call.Fail(kErrNotInThisLook);  // wrapped text needs no such bar
    return SetTextHScrollbar(text, call.TakeBool());
}
// Only plain strings have these options; the derived classes answer with an error.
static uint32_t Dragging(StdString* control, uint32_t option, PropCall& call) {
    return ObjClassId(control) == kStringClass ? DragOptionProperty(control, option, call) : call.Fail(kErrBadArg);
}

// A row that starts with two numbers serves the whole range between them, as 0x6345801 to
// 0x6345803 do for the text's size.
static constexpr PropRow kRows[] = {
    {0x6345800, By<PropertyAs, kControlValue>, kPropAnyType, kPropStateFlags},
    {0x6345801, 0x6345803, By<PartSizeProperty, kTextPart, 0>},
    {0x6345804, By<PropertyOfPart, kTextPart, 0u>, kPropTextRef, kPropRefFlags},
    {0x6345805, By<&StdString::DisplayProperty>},
    {0x6345806, By<TextBarProperty>},
    {0x6345807, By<ReturnEndsEntry>},
    {0x6345808, By<&StdString::UpdatesAtOnceProperty>},
    {0x6345809, By<PropertyAs, kControlDefaultValue>, kPropAnyType, kPropStateFlags},
    {0x634580A, By<IsUnicode>},
    {0x634580B, By<LengthClass>, kPropAnyType, kPropLookFlags | kPropOfEditors},
    {0x634580C, By<PropertyAs, kControlSignalValue>, kPropAnyType, kPropStateFlags},
    {0x634580D, 0x634580F, By<PartSizeProperty, kMainPart, 0>},
    {0x6345810, By<TextBarProperty>},
    {0x6345811, By<HorizontalBar>},
    {0x6345812, By<&StdString::WrapProperty>},
    {0x6345813, By<Dragging, Annex::kDragTextOut>},
    {0x6345814, By<Dragging, Annex::kDropText>},
    {0x6345815, By<&StdString::GlyphProperty>},
};
// The first three numbers are also the range that StdString::Method prepares the text for. A new
// method that reads the label must be added to that range, or it may see an outdated text.
static constexpr MethodRow kMethods[] = {
    {0x6345400, By<&StdString::FitToText>, kPropNoData, kPropLookFlags | kMethodForViewers},
    {0x6345401, By<&StdString::GetLine>, kPropNoData},
    {0x6345402, By<OffsetAtPoint>, kPropNoData},
    {0x6345403, By<&StdString::AppendText>, kPropNoData},
};
static const PropRows gProperties(kStringRefClass, kRows);
static const MethodRows gMethods(kStringRefClass, kMethods);
