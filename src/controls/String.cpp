/*
 * Shows a text value in a label and writes back what the user makes of it. Every change made
 * through the label, whether typed, pasted or dropped, ends in CommitStringText, which decodes
 * backslash codes, stores the plain bytes through StoreTyped and displays the stored value again.
 * On the way in, Mouse turns a press into an action and Doit carries it out, sometimes only after
 * the base class has run code that can delete the control; hence the ObjWatcher tests before
 * members are touched again. The display style isn't kept in a field of its own but is read from
 * flags of the label and its text record.
 */
#include "controls/String.h"

#include <algorithm>
#include <string>

#include "QXManager/Fonts.h"
#include "QXManager/TextRecord.h"
#include "controls/TextBoxes.h"
#include "heapobjs/Above.h"
#include "heapobjs/Annex.h"
#include "heapobjs/Blinking.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/EventContexts.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/GrowRecord.h"
#include "heapobjs/LabelEditing.h"
#include "heapobjs/MultiCosmetic.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/ObjectState.h"
#include "heapobjs/OwnerReplies.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/ResizeParts.h"
#include "heapobjs/SelectionLabels.h"
#include "heapobjs/SystemControls.h"
#include "heapobjs/TrackedObject.h"
#include "mgcore/Formatter.h"
#include "panel/KeyFocus.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDString.h"
#include "tdcore/TDStringBaseImp.h"
#include "undo/Backups.h"
#include "vi/FPDCODataInterface.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"

static HeapClassRegistration<StdString> gClass(kStringClass, "String", kDDOClass, "DDO ");

Label* StdString::TextPart() const {
    return TextOfBox(this);
}

// Answers null when the base class fails or the type can't be set; the steps after that are
// optional and are skipped when the annex or the text is missing.
BasicObject* StdString::Init(Point place, int16_t templateId) {
    if (!DDO::Init(place, templateId) || UseType(GetStringTDR())) return nullptr;
    Annex* const annex = FindAnnex(this);
    // Only a plain string that is a control starts with the option to take dropped text. Derived
    // classes have another class number and keep what their annex already says.
    if (annex && ObjClassId(this) == kStringClass && !(objFlags & kObjIndicator))
        annex->annexDDOFlag |= Annex::kDropText;
    if (Label* text = TextPart()) SetTextOverflowGradient(text, true);
    return this;
}

// An indicator loses the option to take dropped text. Turning back into a control doesn't set it
// again, since the annex is looked up only for indicators.
uint32_t StdString::SetIndicator(bool indicator) {
    constexpr int32_t kControlColor = 5, kIndicatorColor = 4;  // numbers of the engine's own colours
    uint32_t changed = DDO::SetIndicator(indicator);
    Annex* const annex = indicator ? FindAnnex(this) : nullptr;
    if (annex) annex->annexDDOFlag &= ~uint32_t{Annex::kDropText};
    if (partsList) changed |= SwapControlIndicatorColors(this, indicator, kTextPart, kControlColor, kIndicatorColor);
    if (changed) oUpdate(this, 0);
    return changed;
}

// FitToText counts on this: it resizes the label itself and then calls Size with no rectangle and
// kTextPart, so that the rest of the control follows.
uint32_t StdString::Size(const Rect* r, int32_t changedPart) {
    return DDO::Size(r, AdjustMaster(this, changedPart));
}
// The text needs room for one letter, within its frame and with its scroll bars.
uint32_t StdString::GrowLimits(uint32_t options, GrowRecord& grow, bool passUp) {
    // The base class sets its limits first; the code below can only raise them, never lower them.
    const uint32_t reply = DDO::GrowLimits(options, grow, passUp);
    Label* const text = TextPart();
    Part* const frame = FindPart(this, kFramePart);
    // The room for a letter matters only while the frame itself is being dragged in a panel.
    // Everything else keeps the limits of the base class.
    if (reply == 1 || !text || !frame || grow.growPart != frame || heap->kind != kPanelHeap) return reply;
    Point bars = {};
    TGetScrollBarRoom(text->textRec, &bars);
    Point32 letter;
    TMeasureText(reinterpret_cast<const uint8_t*>("v"), 1, TGetFont(text->textRec), &letter);
    // The border between frame and text is added to what the text needs. With a letter 13 high, a
    // bar of 15, a frame of 24 and a text of 20, the least height is 13 + 15 + 24 - 20 = 32.
    const int32_t height = letter.v + bars.v + RectHeight(&frame->bounds) - RectHeight(&text->bounds);
    const int32_t width = letter.h + bars.h + RectWidth(&frame->bounds) - RectWidth(&text->bounds);
    // Capped before it is narrowed: 40000 would otherwise become -25536 as an int16_t and lose
    // against the old limit.
    grow.minHeight = std::max(grow.minHeight, int16_t(std::min(height, int32_t{INT16_MAX})));
    grow.minWidth = std::max(grow.minWidth, int16_t(std::min(width, int32_t{INT16_MAX})));
    return reply;
}

// The value.

bool StdString::HasTextValue() const {
    // Tags count as text because their data is read through a string handle too. When the owner is
    // an FPDCO, the type comes from the owner's data, and without data the answer is false.
    const auto isText = [](const TDImpPtr& type) { return type.IsString() || type.IsTag(); };
    if (!ObjIsKindOf(owner, kFPDCOClass)) return isText(ObjGetTDR(this));
    const FPDCOData* const data = static_cast<const FPDCO*>(owner)->data;
    return data && isText(data->Type());
}
// The type is tested before the pointer is read as a string handle, since other data would be
// followed as if it were one. A null pointer, a null handle and a wrong type all give the same
// empty string, which is static so that the reference outlives the call. Otherwise the reference
// points into the value itself and is good only until that is resized or freed.
const LStr& StdString::ShownValue(const void* value) const {
    static constexpr LStr kNone = {};
    const LStrHandle text = value && HasTextValue() ? *static_cast<const LStrHandle*>(value) : nullptr;
    return text ? **text : kNone;
}

uint32_t StdString::DisplayVal(const void* old, const void* value, int32_t) {
    if (!value) {
        DbgMsg(kDWarn) << "StdString::DisplayVal: no execute data";
        return kReplyFailed;
    }
    Label* const text = TextPart();
    if (!text || !ObjIsShown(this)) return 0;
    const LStr& now = ShownValue(value);
    // Compares the values and not their names, and leaves early when nothing has changed, unless
    // displayUnchanged asks for drawing anyway.
    if (old && !gPanelState.displayUnchanged && !LStrCmp(&ShownValue(old), &now)) return 0;
    // A greyed state that is already set by the caller stays set; this control or its owner can
    // only add to it.
    const PanelStateScope greyed(gPanelState.displayToGreyed,
                                 gPanelState.displayToGreyed || ObjOrOwnerIsGreyed(this, true));
    return text->DisplayVal(nullptr, &NameOfValue(now), 0);
}

MgErr StdString::StoreText(const uint8_t* text, int32_t length) {
    // The type is checked before the data is asked for, so everything below may rely on a string
    // or a tag with an owner.
    void* const value = owner && HasTextValue() ? owner->DataPtr(this, kDataWritten) : nullptr;
    if (!value) return kErrBadArg;
    // The backup must come before the write, as it has to hold the old value. If it fails, the
    // value is left as it was.
    if (MgErr err = BkUpDSObject(heap, this, 0)) return err;
    const TDImpPtr type = ObjGetTDR(this);
    // A tag has no string kind and is treated as variable, so its handle is resized to the new
    // length. The other kinds go through SetString, which gets the type along with the data.
    const int32_t kind = type.IsString() ? StringKind(type) : int32_t{TDStringBaseImp::kVariable};
    if (kind == TDStringBaseImp::kVariable) return LStrFromPtr(static_cast<LStrHandle*>(value), length, text);
    return QXDataPtr{type, value}.SetString(std::string(reinterpret_cast<const char*>(text), size_t(length)));
}

// In the four characters a\nb a limit of 2 falls inside the code. The code begins at 1, so it is
// still decoded as a whole, and the b at 3 is left out. The dragging code relies on this to turn
// places in the shown text into places in the value.
std::string TextWithoutCodes(const LStr& text, int32_t limit) {
    std::string plain;
    // Two ends are needed: the loop stops at last, but a code or character that began before it
    // may be read as far as end.
    const char *at = reinterpret_cast<const char*>(text.str), *const end = at + text.cnt;
    // A negative limit gives an empty text, and one beyond the end the whole text.
    const char* const last = at + std::clamp(limit, 0, text.cnt);
    while (at < last) {
        // Going by characters rather than bytes matters in multi-byte encodings such as Shift-JIS,
        // where the second byte of a character can have the value of a backslash.
        const size_t length = MBCharLength(at, size_t(end - at));
        if (*at == '\\') {
            plain += ParseFormatEscape(&at, end);
        } else {
            plain.append(at, length);
            at += length;
        }
    }
    return plain;
}
// Adds its outcome to the reply bits that the caller has gathered. Without a label it answers them
// unchanged.
uint32_t StdString::CommitStringText(uint32_t reply) {
    Label* const label = TextPart();
    if (!label) return reply;
    const LStr& typed = **label->GetText();
    MgErr err;
    if (label->objFlags & kBackslashCodes) {
        // The label holds the codes as the user sees them, while the value must hold the bytes
        // they stand for.
        const std::string plain = TextWithoutCodes(typed);
        err = StoreTyped(reinterpret_cast<const uint8_t*>(plain.data()), int32_t(plain.size()));
    } else {
        err = StoreTyped(typed.str, typed.cnt);
    }
    // On failure kReplyTextEdited stays set, since the text in the label hasn't become the value.
    if (err) return reply | kReplyFailed;
    // Shows the value as it was stored, which can differ from what was typed. StoreText fails
    // without an owner, so the owner isn't tested again here; an override of StoreTyped has to
    // keep to that.
    reply |= DisplayObjNow(this, nullptr, owner->DataPtr(this, kDataWritten), 0);
    // The edit has been dealt with, so its bit gives way to the one for a changed value.
    return (reply & ~uint32_t{kReplyTextEdited}) | kReplyValueChanged;
}
uint32_t StdString::PasteText(std::string_view text) {
    Label* const label = TextPart();
    const uint32_t reply = label ? DDOCheckReply(this, kTextPart, PasteOverText(label, text)) : uint32_t{kReplyFailed};
    return reply & kReplyFailed ? reply : CommitStringText(reply);
}

// Looks.

StringDisplay StdString::GetStringDisplayStyle() const {
    // Codes are a flag of the label, password and hexadecimal are flags of the text record. The
    // order of the tests decides if several are set: codes first, then password. Without a text
    // the style is normal.
    const Label* const text = TextPart();
    if (!text) return StringDisplay::kNormal;
    if (text->objFlags & kBackslashCodes) return StringDisplay::kCodes;
    const uint32_t flags = TGetFlags(text->textRec);
    return flags & kPasswordText ? StringDisplay::kPassword
           : flags & kHexText    ? StringDisplay::kHex
                                 : StringDisplay::kNormal;
}
uint32_t StdString::SetStringDisplayStyle(StringDisplay display) {
    Label* const text = TextPart();
    if (!text || display == GetStringDisplayStyle()) return 0;
    // Ending the edit can commit the text and so run other code, after which the control may be
    // gone or have another label. Both are checked before the flags are touched.
    const ObjWatcher self(this);
    if (LabelIsEdited(text)) FinishKeyFocusEdit(heap);  // what was typed was meant in the old display style
    if (!self || text != TextPart()) return kReplyFailed;
    const bool hasCodes = display == StringDisplay::kCodes;
    // The counterpart of UpdatesAtOnceProperty, which gives up these two styles when updating at
    // once is switched on. Password and normal leave the flag alone.
    if (hasCodes || display == StringDisplay::kHex) text->objFlags &= ~uint32_t{kUpdatesAtOnce};
    text->objFlags = hasCodes ? text->objFlags | kBackslashCodes : text->objFlags & ~uint32_t{kBackslashCodes};
    uint32_t flags = TGetFlags(text->textRec);
    // The layout is a group of bits, so all of them are cleared before one is set. The horizontal
    // bar goes too, because the text wraps in each of the styles.
    flags &= ~uint32_t{kTextLayout | kPasswordText | kHexText | kHorizontalBar};
    flags |= hasCodes ? kWrapAnywhere : kWrapWords;
    if (display == StringDisplay::kPassword) flags |= kPasswordText;
    if (display == StringDisplay::kHex) flags |= kHexText;
    TSetFlags(text->textRec, flags, false);
    // The label still holds the text of the old style. It is made anew from the value, which
    // doesn't depend on the style.
    const uint32_t reply = InterpretLabel(text, ShownValue(ShownValueOf(this)));
    // The glyph's look is the number of the style, see DrawStringParts, so it has to be drawn
    // again.
    if (Part* glyph = FindPart(this, kFormatPart)) oUpdate(glyph, 0);
    SetHeapDocMod(heap, kLooksChanged);
    return reply | kReplyLookChanged;
}

// Draws the text and the parts beside it, some of which have several looks.
void StdString::DrawStringParts(const void* value, int32_t state) {
    if (Label* text = TextPart()) text->ShowText(NameOfValue(ShownValue(value)));
    // Drawn from back to front, so that parts in front cover those behind them.
    ForEachPartFromBack([&](BasicObject* object) {
        if (object->IsHidden() && !gPanelState.drawEverything) return;
        // Only three parts have looks: the validity part differs for indicators, the drop-down
        // part while it is being tracked, and the format part by display style. DrawPart gets the
        // look only if the object is also of a class with several pictures, otherwise null.
        int16_t look = 0;
        const int32_t id = object->IsKindOf(kPartClass) ? static_cast<const Part*>(object)->partID : 0;
        if (id == kPathValidityPart) look = objFlags & kObjIndicator ? 1 : 0;
        if (id == kDropDownPart) look = GetTrackedObj() == object;
        if (id == kFormatPart) look = int16_t(GetStringDisplayStyle());
        const bool hasLooks = (id == kPathValidityPart || id == kDropDownPart || id == kFormatPart) &&
                              (object->IsKindOf(kMultiCosmeticClass) || object->IsKindOf(kBigMultiCosmeticClass));
        DrawPart(this, hasLooks ? &look : nullptr, object, state);
    });
}
void StdString::Draw(void* data, int32_t mode) {
    if (ObjIsHidden(this, true) && !gPanelState.drawEverything) return;
    // Callers without data get the control's current value drawn.
    const void* const value = data ? data : ShownValueOf(this);
    DrawStringParts(value, ObjBlinkDrawState(this, CheckDrawState(heap, mode)));
    DrawMarks();
}

// The mouse and the keys.

uint32_t StdString::Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) {
    // The base class finds the part and a first action, which the rest only refines. Hit tests
    // keep that answer, and a drag over the control goes its own way through MouseWhileDragged.
    const uint32_t action = DDO::Mouse(tool, at, record);
    if (tool.kind == kHitTestTool) return action;
    if (tool.kind == kDragTool) return action ? MouseWhileDragged(tool, at) : 0;
    // A press on selected text mustn't reach the text as an event, since it may be the start of a
    // drag. It becomes a tracked action, and TrackText decides later whether it was a click.
    if (action == kEventAction && tool.kind == kPressTool && record.partID == kTextPart && IsOnDraggableText(tool)) {
        EndAtControl(at, this);
        record.track = {heap, this, tool.where, 0};
        return kTrackAction;
    }
    if (action == kTrackAction && (record.partID == kFormatPart || record.partID == kGlyphCompanionPart)) {
        if (IsFlaggedTypeDefContent(this)) return kSwallowedAction;  // the type definition decides how it looks
        EndAtControl(at, this);
        record.popUp.menuID = kDisplayMenu;
        return kPopUpClickAction;
    }
    if (action == kTrackAction && record.partID == kPathValidityPart) return kSwallowedAction;
    // Controls with a list keep the wheel action for DoitWithList, which steps through the list,
    // instead of scrolling the text.
    const bool hasItems = ObjClassId(this) == kComboBoxClass || ObjClassId(this) == kTagClass;
    if (action == kWheelAction && !hasItems) return TextBoxWheelAction(this, at, record);
    if (action == kEventAction && record.partID == kTextPart) PutTextEventTarget(this, at, record);
    return action;
}

// Control characters and 127, the delete character, don't count, so backspace, which has the code
// 8, isn't taken for typing.
static bool IsTypedCharacter(const WEvent& event) {
    const InputEvent& key = event.input;
    if (!IsKey(event)) return false;
    if (key.virtualKey == vkAscii) return key.character >= ' ' && key.character != 127;
    return key.virtualKey >= vkUnicodeChar && key.virtualKey <= vk4ByteChar;
}
uint32_t StdString::Doit(DoitStep at, uint32_t action, ActionRecord& record) {
    // Both are found out before the base class runs, so that they describe the event as it came
    // in.
    const bool isForItself = IsForItself(at);
    const bool isCharacter = action == kEventAction && IsTypedCharacter(record.event);
    const ObjWatcher self(this);
    uint32_t reply = DDO::Doit(at, action, record);
    if (!self || reply & kReplyFailed) return reply;
    if (isForItself && action == kEventAction) {
        reply = LabelPartDoit(this, nullptr, kTextPart, record, reply);
        // Completing only after a character lets the user delete: otherwise the text just removed
        // would be put back at once.
        if (self && isCharacter && reply & kReplyTyped && TextPart()) CompleteTyped();
        if (!self) return reply;
        // The test further down commits an edit only if the record names the text part.
        if (reply & (kReplyTextEdited | kReplyResized)) record.partID = kTextPart;
        reply = DDOCheckReply(this, kTextPart, reply);
    } else if (isForItself && action == kScrollAction) {
        reply |= ScrollTextBox(this, record);
    } else if (isForItself && action == kPopUpClickAction) {
        reply |= OpenMenu(record.popUp.menuID, record.where);
    } else if (isForItself) {
        reply |= DoDragAction(action, record);
    }
    if (!self || reply & kReplyFailed) return reply;
    if (reply & kReplyTextEdited && record.partID == kTextPart) return CommitStringText(reply);
    return reply & kReplyResized ? reply | RemoveUselessBar(this) : reply;
}
uint32_t StdString::DoitWithList(DoitStep at, uint32_t action, ActionRecord& record) {
    const bool isForItself = IsForItself(at);
    const bool isKey = action == kEventAction && IsKey(record.event);
    const uint16_t key = record.event.input.virtualKey;
    // An inoperable control skips the list, and the event takes the usual way through Doit.
    if (isForItself && PartIsOperable(this)) {
        // A positive wheel movement steps back in the list, just as the up key does with -1.
        if (action == kWheelAction) return record.scroll.vertical ? Step(-record.scroll.vertical) : 0;
        if (isKey && (key == vkUp || key == vkDown)) return kReplyTrackOn | Step(key == vkUp ? -1 : 1);
        const bool opens = key == vkFocusInto || (key == vkAscii && record.event.input.character == ' ');
        if (isKey && opens && TextPart() && TextPart()->objFlags & kNoTextEdit)  // the user can't type there
            return kReplyTrackOn | OpenMenu(kItemsMenu, record.where);
    }
    const ObjWatcher self(this);
    // The class is named on purpose: a virtual call would land in the derived Doit, which may be
    // the very caller of this method, and never end.
    const uint32_t reply = StdString::Doit(at, action, record);
    if (self && action == kEventAction && TextPart() && !TIsActive(TextPart()->textRec)) ForgetCompletedText();
    return reply;
}

uint32_t StdString::Message(int32_t code, ObjMessage& message) {
    const ObjWatcher self(this);
    const uint32_t reply = DDO::Message(code, message);
    if (!self || reply & kReplyEndsMessage || code != kValuesMessage) return reply;
    if (!TextPart()) {
        DbgMsg(kDWarn) << "String has no string text label";
        return kReplyFailed;
    }
    // The type matters here as well, because the values are cleared through string handles below.
    if (GetStringDisplayStyle() != StringDisplay::kPassword || !HasTextValue()) return reply;
    const auto& values = static_cast<const ValuesMessage&>(message);  // the value of a password isn't given away
    for (void* const value : {values.operate, values.defaultValue})
        if (value) LStrFromPtr(static_cast<LStrHandle*>(value), 0, nullptr);
    return reply;
}
