// The values of a dialog's items, and their look.
#include <algorithm>
#include <climits>
#include <cstring>

#include "QXManager/TextRecord.h"
#include "controls/Ring.h"
#include "controls/TextBoxes.h"
#include "dialogs/Dialogs.h"
#include "execsupp/TextResults.h"
#include "heapobjs/Above.h"
#include "heapobjs/EventContexts.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/LabelEditing.h"
#include "heapobjs/MultiLabel.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/SuperCluster.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/PathRef.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/StringUtils.h"
#include "mgcore/Strings.h"
#include "panel/KeyFocus.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDDataType.h"
#include "windows/Windows.h"

// Points into the owner's data, not to a copy: writing through it changes the value but draws
// nothing, which is why the setters call Show afterwards.
static QXDataPtr ValueOf(DDO* control) {  // the value of a tag is a text
    const TDImpPtr& type = ObjGetTDR(control);
    return {type.IsTag() ? GetStringTDR() : type, control->owner->DataPtr(control, kDataWritten)};
}
// Null for all but strings and tags, so callers can use it as a test of the kind too.
static Label* TypedTextOf(DDO* control) {
    return ObjIsKindOf(control, kStringClass) || ObjIsKindOf(control, kTagClass) ? TextOfBox(control) : nullptr;
}

// Includes text that the user is just typing.
std::string DlgGetCtrlValText(ObjectHeap* dialog, int32_t item) {
    DDO* const control = DialogItem(dialog, item);
    if (!control) return {};
    const Label* const box = TypedTextOf(control);
    // While the user types, the text is in the label and the control's data may still be older.
    if (box && LabelIsEdited(box)) return std::string(TextOf(box->GetText()));
    const QXDataPtr value = ValueOf(control);
    std::string text;
    // Without data, or when the value can't be turned into text, the result is empty and no error
    // is reported.
    if (!value.type.IsPath()) return value.data && !value.GetString(&text) ? text : std::string();
    return PathRef(*static_cast<const Path*>(value.data)).ToString();
}
void DlgGetCtrlValText(ObjectHeap* dialog, int32_t item, std::string* text) {
    *text = DlgGetCtrlValText(dialog, item);
}
MgErr DlgSetCtrlValText(ObjectHeap* dialog, int32_t item, const std::string& text) {
    // Passed as a C string, so the text ends at its first zero byte.
    return DlgSetCtrlVal(dialog, item, kCTextValue, text.c_str());
}

static MgErr Show(DDO* control) {
    const QXDataPtr value = ValueOf(control);
    const WSetupScope port(HeapGetWindow(control->heap));
    // Groups as window && (reply & kReplyFailed). A dialog without a window isn't drawn, which
    // counts as success, so values can be set before there is one.
    return HeapGetWindow(control->heap) && DisplayObjNow(control, nullptr, value.data, 0) & kReplyFailed
               ? MgErr{kErrGeneric}
               : MgErr{kErrNone};
}
// Gives the type of the data behind the caller's pointer. A code without a type gives a null one,
// which the callers turn into an error.
static TDImpPtr TypeOfCode(uint32_t code) {
    switch (code) {
        case kBooleanValue:
            return GetBooleanTDR();
        case kStringValue:
        case kStringByAddressValue:
        case kTagValue:
            return GetStringTDR();
        case kPathValue:
            return GetPathTDR();
        case kRowsValue:
            return MakeArrayTD(1, GetInt32TDR());
        default:
            // Codes that differ only in bit 0x10 get the same type here.
            return code < kPathValue ? GetScalarTDRByTypeCode(uint16_t(code & ~0x10u)) : TDImpPtr();
    }
}

// Finds the data, converts the value into it and redraws. Any failure gives kItemRefuses, whatever
// the cause, and then nothing is drawn.
MgErr DlgSetCtrlVal(ObjectHeap* dialog, int32_t item, uint32_t code, const void* value) {
    DDO* const control = DialogItem(dialog, item);
    if (!control || !value) return kItemRefuses;
    // Text that is being typed is dropped. A switch keeps the key focus, since a key may just have operated it.
    if (!ObjIsKindOf(control, kBooleanClass) && DlgGetKbdFocus(dialog) == item) ClearKeyFocus(dialog);
    // Fetched only after the key focus is cleared, so that the end of an edit can't come between
    // this and the new value.
    const QXDataPtr to = ValueOf(control);
    if (!to.data) return kItemRefuses;
    if (code != kCTextValue && code != kPStrValue) {
        const TDImpPtr type = TypeOfCode(code);
        return !type || type.CopyDataConvert(to.type, value, to.data) ? kItemRefuses : Show(control);
    }
    const auto* const bytes = static_cast<const char*>(value);
    // A PStr has its length in the first byte: 3, a, b, c gives abc.
    const std::string text =
        code == kCTextValue ? std::string(bytes) : std::string(bytes + 1, static_cast<const uint8_t*>(value)[0]);
    // Stays a refusal when the item is neither a path nor a string.
    MgErr err = kItemRefuses;
    if (to.type.IsPath()) {
        // The text is read as a Unix path on each platform.
        err = PathRef(text, PathRefFormatUnix()).CopyToPath(static_cast<Path*>(to.data));
    } else if (to.type.IsString()) {
        err = QXDataPtr(to).SetString(text);
    } else {
        DbgMsg(kDWarnInternal) << "Non string and non tag in string code";
    }
    return err ? kItemRefuses : Show(control);
}

MgErr DlgGetCtrlVal(ObjectHeap* dialog, int32_t item, uint32_t code, void* value) {
    DDO* const control = DialogItem(dialog, item);
    const QXDataPtr from = control ? ValueOf(control) : QXDataPtr();
    if (!from.data || !value) return kErrBadArg;
    // A string asked for as a string takes the way through the text below instead of a plain
    // conversion, so that it includes what is just being typed.
    const bool isTyped = code == kStringValue && from.type.IsString();
    if (code != kCTextValue && code != kPStrValue && code != kStringByAddressValue && !isTyped) {
        const TDImpPtr type = TypeOfCode(code);
        return type ? from.type.CopyDataConvert(type, from.data, value) : MgErr{kErrBadArg};
    }
    // For an array, value isn't a character buffer but an array of strings with the same number of
    // dimensions.
    if (code == kCTextValue && from.type.IsArray())
        return from.type.CopyDataConvert(MakeArrayTD(from.type.NumDims(), GetStringTDR()), from.data, value);
    if (!from.type.IsPath() && !from.type.IsString()) {
        DbgMsg(kDWarn) << "Non string and non tag in string code";
        return kErrBadArg;
    }
    // Read again through DlgGetCtrlValText, which prefers text under edit to the stored data.
    const std::string text = DlgGetCtrlValText(dialog, item);
    if (code == kStringByAddressValue || isTyped) return SetText(static_cast<LStrHandle*>(value), text);
    // The caller's buffer must have room for the text and its closing zero: 5 bytes for Open. The
    // length isn't passed in, so it can't be checked here.
    if (code == kCTextValue)
        std::memcpy(value, text.c_str(), text.size() + 1);
    else
        StdStringToPStr(text, static_cast<PStr>(value));
    return kErrNone;
}

void DlgSetBoolText(ObjectHeap* dialog, int32_t item, ConstPStr text) {
    DDO* const control = DialogItem(dialog, item);
    Part* const part = control ? FindPart(control, kButtonTextPart) : nullptr;
    if (!ObjIsKindOf(part, kMultiLabelClass)) return;
    auto* const label = static_cast<MultiLabel*>(part);
    const std::string_view wanted(reinterpret_cast<const char*>(text + 1), text[0]);
    // A button has a text for each of its states; all get the same one, so that it doesn't change
    // when the button is pressed.
    for (int32_t i = 0; i < label->TextCount(); i++) label->SetEntry(i, wanted);
    // The index can be negative when no entry is chosen; the first is then shown.
    label->ReplaceText(std::max(label->index, 0));
    UpdateAndInvalObj(control);
}
void DlgSetBoolTextStd(ObjectHeap* dialog, int32_t item, const std::string& text) {
    DlgSetBoolText(dialog, item, AsPStr(text));
}
// Sets each item of the range, the chosen one on and the others off, so exactly one is on
// afterwards. A choice outside the range changes nothing, as it would turn all of them off.
void DlgSetRadioGroup(ObjectHeap* dialog, int32_t first, int32_t last, int32_t chosen) {
    if (chosen < first || chosen > last) return void(DbgMsg(kDWarnInternal) << "Master out of range");
    for (int32_t item = first; item <= last; item++) {
        const uint8_t on = item == chosen;
        DlgSetCtrlVal(dialog, item, kBooleanValue, &on);
    }
}

// Moves the key focus to the first item, if the given one has it and can't keep it.
static void LeaveItem(ObjectHeap* dialog, int32_t item) {
    if (DlgGetKbdFocus(dialog) != item) return;
    // Ends the edit while the item can still take the text. The first item has nowhere to pass the
    // focus, so it only ends the edit.
    FinishKeyFocusEdit(dialog);
    if (item != 1) DlgSetKbdFocus(dialog, 1, 0, INT_MAX);
}
void DlgShowControl(ObjectHeap* dialog, int32_t item) {
    DDO* const control = DialogItem(dialog, item);
    // An item that shows already isn't drawn again.
    if (!control || !(control->objFlags & kObjHidden)) return;
    control->objFlags &= ~uint32_t{kObjHidden};
    UpdateAndInvalObj(control);
}
void DlgHideControl(ObjectHeap* dialog, int32_t item) {
    DDO* const control = DialogItem(dialog, item);
    if (!control || control->objFlags & kObjHidden) return;
    // The focus leaves and the place is updated while the item still counts as visible; the flag
    // comes last. DlgShowControl goes the other way round and clears the flag first.
    LeaveItem(dialog, item);
    oUpdate(control, 0);
    control->objFlags |= kObjHidden;
}
// State 0 is normal, 1 disabled, 2 disabled and gray. Only these two bits change: flags 0x281 with
// state 1 become 0x201. The result lets callers skip the redraw when nothing has changed, and is
// false too for a null control or an unknown state.
static bool SetGray(BasicObject* control, int32_t state) {  // false: it was in that state already
    constexpr uint32_t kGray = 0x80, kDisabled = 0x200, kStates[] = {0, kDisabled, kDisabled | kGray};
    if (!control || state < 0 || state > 2 || (control->objFlags & kStates[2]) == kStates[state]) return false;
    control->objFlags = (control->objFlags & ~kStates[2]) | kStates[state];
    return true;
}
void DlgGrayControl(ObjectHeap* dialog, int32_t item, int32_t state) {
    DDO* const control = DialogItem(dialog, item);
    if (!SetGray(control, state)) return;
    // Only a disabled item has to give up the key focus; state 0 leaves it alone.
    if (state) LeaveItem(dialog, item);
    UpdateAndInvalObj(control);
}
void DlgGrayControlElement(ObjectHeap* dialog, int32_t item, int32_t button, int32_t state) {
    DDO* const control = DialogItem(dialog, item);
    if (!ObjIsKindOf(control, kRadioButtonsClass)) return;
    const ObjList* const buttons = static_cast<StdCluster*>(control)->ddoList;
    // Buttons count from 0, unlike the items of a dialog, whose first is 1. SetGray comes last
    // because it already changes the button.
    if (!buttons || button < 0 || button >= buttons->count || !SetGray(buttons->At(button), state)) return;
    UpdateAndInvalObj(control);
}
void DlgRefresh(ObjectHeap* dialog, int32_t item) {
    if (DDO* const control = DialogItem(dialog, item)) UpdateAndInvalObj(control);
}
static void DisableSelection(const Label* text, bool disable) {
    if (!text || !text->textRec) return;
    const uint32_t flags = TGetFlags(text->textRec);
    // Disabling clears the bits of kAnySelection, enabling sets those of kEditable; the other
    // flags stay.
    TSetFlags(text->textRec, disable ? flags & ~uint32_t{kAnySelection} : flags | kEditable, false);
}
void DlgDisableTextSelection(ObjectHeap* dialog, int32_t item, uint32_t disable) {
    DDO* const control = DialogItem(dialog, item);
    DisableSelection(TypedTextOf(control), disable);
}
// The two arguments tell which scrollbars to adjust, not whether they show; that follows from the
// sizes. Text 120 high in a view of 80 gets a vertical one, text 60 high loses it.
void DlgSetTextScrollbars(ObjectHeap* dialog, int32_t item, uint32_t vertical, uint32_t horizontal) {
    DDO* const control = DialogItem(dialog, item);
    Label* const text = TypedTextOf(control);
    if (!text || !text->textRec) {
        DbgMsg(kDWarnInternal) << "Not a tag or a string";
        return;
    }
    Rect content;
    TGetTextBounds(text->textRec, nullptr, &content);
    const Rect& view = text->bounds;
    const bool isTaller = RectHeight(&content) > RectHeight(&view), isWider = RectWidth(&content) > RectWidth(&view);
    if (vertical) SetTextVScrollbar(text, isTaller);
    if (horizontal) SetTextHScrollbar(text, isWider);
}
void DlgSetTextVScrollbar(ObjectHeap* dialog, int32_t item) {
    DlgSetTextScrollbars(dialog, item, 1, 0);
}
void DlgDisableNumericSelection(ObjectHeap* dialog, int32_t item, uint32_t disable) {
    const DDO* const control = DialogItem(dialog, item);
    // The digits are a part of the numeric control, so the flags are set on that label and not on
    // the control.
    Part* const text = ObjIsKindOf(control, kNumericClass) ? FindPart(control, kNumberTextPart) : nullptr;
    if (ObjIsKindOf(text, kLabelClass)) DisableSelection(static_cast<Label*>(text), disable);
}

// Rings.

static StdRing* RingOf(ObjectHeap* dialog, int32_t item) {
    DDO* const control = DialogItem(dialog, item);
    auto* const ring = ObjIsKindOf(control, kRingClass) ? static_cast<StdRing*>(control) : nullptr;
    // A ring may have texts, pictures or both; one with neither can't take items and is reported
    // like an item that is no ring.
    if (ring && (ring->ItemText() || ring->ItemPictures())) return ring;
    DbgMsg(kDWarnInternal) << "no multilabel in ring";
    return nullptr;
}
MgErr DlgClearRingItems(ObjectHeap* dialog, int32_t item) {
    StdRing* const ring = RingOf(dialog, item);
    return ring ? ring->ClearRingItems() : MgErr{kErrBadArg};
}
MgErr DlgInsertRingItem(ObjectHeap* dialog, int32_t item, ConstPStr text, const DlgRingPicture* picture, int32_t index,
                        uint32_t disabled) {
    StdRing* const ring = RingOf(dialog, item);
    if (!ring) return kErrBadArg;
    // The default picture only fills the names; without a picture, InsertRingItem gets null and
    // not this empty entry.
    const auto [bounds, foreground, background, image] = picture ? *picture : DlgRingPicture{};
    const MultiCosmetic::Entry its = {bounds, foreground, background, image};
    // A failed insertion returns before the refresh, since the items are then not to be shown
    // anew.
    if (const MgErr err = ring->InsertRingItem(text, picture ? &its : nullptr, index, disabled)) return err;
    ring->RefreshItems();
    return kErrNone;
}
// The old items go first, so an error on the way leaves the ring with the texts inserted up to
// then. A list without texts leaves it empty and gives no error.
MgErr DlgSetRingFromStringList(ObjectHeap* dialog, int32_t item, int32_t list) {
    if (const MgErr err = DlgClearRingItems(dialog, item)) return err;
    // Room for the longest PStr: a length byte and 255 characters.
    uint8_t text[256];
    // The texts count from 1. Their number isn't asked for: the first index that can't be read
    // ends the loop.
    for (int32_t i = 1; MGApp() && !RGetIndString(MGApp()->GetAppResFile(), text, list, i); i++)
        if (const MgErr err = DlgInsertRingItem(dialog, item, text, nullptr, INT_MAX, false)) return err;
    return kErrNone;
}
