/*
 * Shows a text whose frame is stored apart from the label's bounds, so moving and sizing must
 * change both. Size either takes a given rectangle or fits the label to its text through
 * RoomForLetter and NaturalFrame. New values go from DisplayVal to ShowText, which skips equal
 * texts, and then to ReplaceText or, when the shown form differs from the value, to SetText. The
 * text record belongs to the label: Dispose frees it, CompleteCopy duplicates it, and the code
 * allows for a label without one.
 */
#include "heapobjs/Label.h"

#include <algorithm>
#include <climits>
#include <cstring>
#include <string>

#include "QXManager/Colors.h"
#include "QXManager/Fonts.h"
#include "QXManager/TextRecord.h"
#include "execsupp/TextResults.h"
#include "heapobjs/Above.h"
#include "heapobjs/Blinking.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/HeapLoad.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/LabelEditing.h"
#include "heapobjs/LabelLinks.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/PartProperties.h"
#include "heapobjs/ResizeParts.h"
#include "heapobjs/SavedText.h"

static HeapClassRegistration<Label> gClass(kLabelClass, "Label", kCosmeticClass, "COSM");

static const SaveField kFields[] = {SavedByClass("textRec"), Saved<&Label::attachment>("attachment", kSaveOwnObject)};
const HeapObjSaveTable& Label::Table() {
    static const HeapObjSaveTable table(kFields, &Cosmetic::Table());
    return table;
}

SaveLoadErr Label::LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) {
    if (tag.id != SaveTag("textRec")) return Cosmetic::LoadObjectData(load, tag, field);
    // A reused object may have a text already. The member is null before the new text is read, so
    // that a failure can't leave a pointer to the disposed one.
    if (textRec) TDispose(std::exchange(textRec, nullptr));
    return LoadTextField(load, &textRec);
}
MgErr Label::EndLoadData(HeapLoad& load) {
    // A file can name any object as the attachment, so its class is tested before the label
    // becomes its owner.
    if (attachment && attachment->IsKindOf(kAttachmentClass) && !IsOwnerOf(attachment, this)) attachment->owner = this;
    return Cosmetic::EndLoadData(load);
}

// Moves the text to the label's corner.
void Label::CoordinatesAreAbsolute(bool isOld) {
    if (!textRec || isOld) return;
    Rect frame;
    TGetOuterRect(textRec, &frame);
    // With bounds.left at 20 and the frame's left at 5, the frame moves right by 15. The inset
    // then leaves one unit between the label's edge and the text.
    DOffsetRect(&frame, bounds.left - frame.left, bounds.top - frame.top);
    DInsetRect(&frame, 1, 1);
    TSetRect(textRec, &frame);
}

uint32_t Label::OffsetBy(Point offset) {
    // The text's frame isn't relative to the bounds: without this step, the text would stay behind
    // when the label moves.
    if (textRec) TOffset(textRec, offset);
    return Cosmetic::OffsetBy(offset);
}

// Sets the text's frame. The label's edges keep their distance from it.
void Label::SetTextRect(const Rect& frame) {
    Rect old;
    TGetOuterRect(textRec, &old);
    // Each edge moves as far as the same edge of the frame. If the frame's left goes from 12 to
    // 20, a left bound of 10 becomes 18. The old frame must be read before TSetRect replaces it.
    bounds = {int16_t(bounds.top + frame.top - old.top), int16_t(bounds.left + frame.left - old.left),
              int16_t(bounds.bottom + frame.bottom - old.bottom), int16_t(bounds.right + frame.right - old.right)};
    TSetRect(textRec, &frame);
}

// Enlarges the frame to the size of a letter, since programs and other machines may use larger fonts.
static Rect RoomForLetter(TextRecord* text, Rect frame) {
    const uint32_t flags = TGetFlags(text);
    const int32_t font = TGetFont(text);
    Point letter;
    TTextSize(reinterpret_cast<const uint8_t*>("v"), 1, font, &letter);
    if (!(flags & kAlignCenter)) letter.v = PinnedAdd16(letter.v, TFontMarks(font));
    // Rotated text runs along the vertical axis, so the letter's height and width change places.
    if (flags & kRotatedText) std::swap(letter.v, letter.h);
    frame.bottom = std::max(frame.bottom, PinnedAdd16(frame.top, letter.v));
    // The missing width is added on the side where the text has room to grow. For a frame 4 wide
    // and a letter 10 wide, 6 are missing: the left edge moves by 6 for right alignment, by 3 for
    // centred text and not at all otherwise. The right edge then follows at left + 10.
    const int32_t missing = letter.h - RectWidth(&frame);
    if (missing <= 0) return frame;
    const int32_t toLeft = flags & kAlignRight ? missing : flags & kAlignCenter ? missing / 2 : 0;
    frame.left = PinnedAdd16(frame.left, -toLeft);
    frame.right = PinnedAdd16(frame.left, letter.h);
    return frame;
}

// The frame that the text needs; for an empty text, the size of one letter.
Rect Label::NaturalFrame(const Rect& frame) {
    constexpr int32_t kLargest = 16000;
    const uint32_t flags = TGetFlags(textRec);
    const bool isEmpty = !(*GetText())->cnt;
    // An empty text borrows one letter for the measurement; it is emptied again below, before the
    // frame is restored.
    if (isEmpty) TSetText(textRec, reinterpret_cast<const uint8_t*>("v"), 1);
    const uint32_t layout = (flags & kTextLayout) == kUnwrappedLimited ? kFitToTextLimited : kFitToText;
    Rect natural, own;
    TGetOuterRect(textRec, &own);
    TSetFlags(textRec, (flags & ~uint32_t{kTextLayout}) | layout, false);
    TGetTextBounds(textRec, &natural, nullptr);
    TSetFlags(textRec, flags, false);
    if (isEmpty) TSetText(textRec, nullptr, 0);
    TSetRect(textRec, &own);  // measuring has changed the frame to the text's size
    Rect out = frame;
    // A direction without its flag keeps the edges of the given frame.
    if (objFlags & kFitsWidth) {
        out.left = natural.left;
        out.right = int16_t(std::min<int32_t>(natural.right, natural.left + kLargest));
    }
    if (!(objFlags & kFitsHeight)) return out;
    out.top = natural.top;
    out.bottom = int16_t(std::min<int32_t>(natural.bottom, natural.top + kLargest));
    if (partID == kOtherLabelPart) out.bottom = std::max(out.bottom, frame.bottom);
    // The height is capped at kLargest above, so reaching it means that the text is at least that
    // tall. For a part, fitting is then switched off for good and a scrollbar takes over; a label
    // without a partID keeps fitting, cut at the limit.
    if (RectHeight(&out) < kLargest || !partID) return out;
    objFlags &= ~uint32_t{kFitsWidth | kFitsHeight};  // the text is too large to be shown as a whole
    TSetFlags(textRec, (flags & ~uint32_t{kTextLayout}) | kWrapWords | kVerticalBar | kSmallBars, false);
    return out;
}

uint32_t Label::Size(const Rect* r, int32_t changedPart) {
    constexpr uint16_t kInTheMiddle = kMoveWithLeft | kMoveWithRight | kMoveWithTop | kMoveWithBottom;
    if (!textRec) return Cosmetic::Size(r, changedPart);
    const Rect old = bounds;
    Rect frame;
    TGetOuterRect(textRec, &frame);
    // Kept from before RoomForLetter, so that centring below starts from the place the text had.
    const Rect present = frame;
    if (r) {
        frame = {int16_t(frame.top + r->top - bounds.top), int16_t(frame.left + r->left - bounds.left),
                 int16_t(frame.bottom + r->bottom - bounds.bottom), int16_t(frame.right + r->right - bounds.right)};
    } else {
        frame = RoomForLetter(textRec, frame);
    }
    if (!r && objFlags & (kFitsWidth | kFitsHeight)) {
        const Rect natural = NaturalFrame(frame);
        // A part that moves with all four edges grows evenly around its middle. The offsets lead
        // from the measured frame to the centred start: if that is 90 and natural.left is 100, the
        // frame moves by -10.
        const bool staysCentred = masterPart && (howGrow & 0xF) == kInTheMiddle;
        const int32_t right =
            staysCentred ? CentredStart(present.left, present.right, RectWidth(&natural)) - natural.left : 0;
        const int32_t down =
            staysCentred ? CentredStart(present.top, present.bottom, RectHeight(&natural)) - natural.top : 0;
        frame = natural;
        DOffsetRect(&frame, right, down);
    }
    SetTextRect(frame);
    if (r) bounds = *r;
    gPanelState.lastRect = old;
    objFlags |= kObjMoved;
    // Keeps a label that has grown from covering its control.
    if (!r && partID && ObjIsKindOf(owner, kGrouperClass)) AdjustKeepAway(static_cast<Grouper*>(owner), this);
    return 0;
}

uint32_t Label::SetColors(int32_t part, int32_t order, uint32_t fore, uint32_t back, uint32_t mask) {
    constexpr int16_t kFixedColors = 81;
    constexpr uint32_t kBack = 0x200;
    if (partID == kFixedColors) return 0;
    if (textRec && mask & kBack) {
        TSetFontAndColor(textRec, nullptr, &back, false);
        // The margin is taken off first, so that changing to kNoColor removes it and another
        // colour doesn't need to know the former state.
        const uint32_t flags = TGetFlags(textRec) & ~uint32_t{kExtraMargin};
        const bool standsAlone = !partID || partID == kLabelPart;  // labels with a background have a margin
        if (standsAlone) TSetFlags(textRec, back == kNoColor ? flags : flags | kExtraMargin, false);
    }
    return Cosmetic::SetColors(part, order, fore, back, mask);
}

MgErr Label::Dispose(int32_t mode) {
    // The edit is given up while its text still exists.
    ForgetEdit();
    if (textRec) TDispose(std::exchange(textRec, nullptr));
    return Cosmetic::Dispose(mode);
}
MgErr Label::CompleteCopy(BasicObject* source, int32_t mode) {
    // Until now the copy shares the source's text record. Clearing the member first means that a
    // failure leaves the copy without a text, instead of with one that both labels would dispose
    // of.
    TextRecord* const text = std::exchange(textRec, nullptr);
    if (MgErr err = Cosmetic::CompleteCopy(source, mode)) return err;
    if (!text) return kErrNone;
    textRec = TDuplicate(text, false);
    return textRec ? kErrNone : MgErr{kErrNoMemory};
}
void Label::RedirectToScratch() {
    attachment = oGetScratch(attachment);
    Cosmetic::RedirectToScratch();
}

void Label::Draw(void* data, int32_t mode) {
    if (IsHidden()) return;
    Cosmetic::Draw(data, mode);
    if (!textRec) return;
    if (LabelIsEdited(this)) PutEditAside();  // other cells of an array show no caret
    if (objFlags & kShowsLetter) HighlightLetters(textRec, objFlags & kShowsLetterB ? 'b' : 'a');
    // Blinking colours go into a copy, so that the label's own text keeps its colours. If no copy
    // can be made, the text is drawn as it is.
    TextRecord* copy = HyperlinkLabelCopy(this);
    if (mode == kDrawBlinkOn && !LabelIsEdited(this)) {
        const BlinkColors colors = GetBlinkColors();
        if (!copy) copy = TDuplicate(textRec, true);
        if (copy) SetWholeTextColors(copy, &colors.fore, &colors.back);
    }
    DDrawTextRec(copy ? copy : textRec, 0);
    if (copy) TDispose(copy);
}

// The length of the common beginning of two texts. Logs grow at their end, and only the new text must be laid out.

static int32_t CommonBeginning(const uint8_t* a, const uint8_t* b, int32_t length) {
    // Whole blocks are compared first, and single bytes then find the exact place. If C3 A9 and C3
    // A8 differ in their second byte, the result steps back to C3, so that no UTF-8 character is
    // split.
    constexpr int32_t kBlock = 4096;
    int32_t same = 0;
    while (length - same >= kBlock && !std::memcmp(a + same, b + same, kBlock)) same += kBlock;
    while (same < length && a[same] == b[same]) same++;
    while (same > 0 && same < length && (a[same] & 0xC0) == 0x80) same--;  // back to the beginning of a character
    return same;
}
static MgErr ReplaceText(TextRecord* text, const LStr& now) {
    constexpr int32_t kLong = 4096;
    const LStr& old = **TGetText(text);
    // Short texts, texts being edited and texts with runs of their own style are set as a whole.
    if (old.cnt < kLong || now.cnt < kLong || TIsActive(text) || TGetRunCount(text))
        return TSetText(text, now.str, now.cnt);
    // If 10,000 bytes grow to 10,050 with the same beginning, the selection is empty at 10,000 and
    // just 50 bytes are inserted. A shorter text selects the surplus and replaces it. The old
    // count must be read before TInsert changes the text.
    const int32_t same = CommonBeginning(old.str, now.str, std::min(old.cnt, now.cnt));
    int32_t start, end;
    TGetSelection(text, &start, &end);
    TSetSelection(text, same, old.cnt);
    TInsert(text, now.str + same, now.cnt - same);
    TSetSelection(text, start, end);
    // Insertion drops a byte order mark, which belongs to the value when it isn't at the text's beginning.
    return (*TGetText(text))->cnt == now.cnt ? MgErr{kErrNone} : TSetText(text, now.str, now.cnt);
}

bool Label::ShowText(const LStr& text) {
    if (!textRec) return false;
    // If the edit can't be put aside and the user has changed the text, the new value must not
    // overwrite it.
    if (LabelIsEdited(this) && !PutEditAside() && objFlags & kTextHasChanged) return false;
    const LStr* const old = *GetText();
    if (!(objFlags & (kBackslashCodes | kInAngleBrackets))) {
        if (old->cnt == text.cnt && !std::memcmp(old->str, text.str, size_t(text.cnt))) return false;
        return !::ReplaceText(textRec, text);
    }
    // With codes or brackets the shown text differs from the value, so the two can't be compared
    // directly. The old text is copied, since SetText replaces it, and compared with the result.
    const std::string before(reinterpret_cast<const char*>(old->str), size_t(old->cnt));
    return !SetText(text.str, text.cnt) && TextOf(GetText()) != before;
}
uint32_t Label::DisplayVal(const void*, const void* value, int32_t) {
    static constexpr LStr kNoText = {};
    const bool isNew = ShowText(value ? *static_cast<const LStr*>(value) : kNoText);
    // The text is already updated at this point, even for a hidden label, so it is right when the
    // label appears.
    if ((!isNew && !gPanelState.displayUnchanged) || !ObjIsShown(this)) return 0;
    if (isNew && LabelIsEdited(this) && PanelFocusOnClick(heap)) TSetSelection(textRec, 0, INT_MAX);
    oUpdate(this, 0);
    return kReplyRedrawn;
}

MgErr Label::SetText(const uint8_t* text, int32_t length) {
    if (!textRec) return kErrNotSupported;
    if (objFlags & kBackslashCodes) return TSetTextAsCodes(text, length, textRec);
    if (!(objFlags & kInAngleBrackets)) return TSetText(textRec, text, length);
    // The brackets add two bytes: "abc" with length 3 is stored as "<abc>" with length 5.
    // Backslash codes take precedence when both flags are set.
    const std::string shown = "<" + std::string(reinterpret_cast<const char*>(text), size_t(length)) + ">";
    return TSetText(textRec, reinterpret_cast<const uint8_t*>(shown.data()), length + 2);
}
LStrHandle Label::GetText() const {
    return textRec ? TGetText(textRec) : nullptr;
}

bool ObjGetLabelText(const BasicObject* object, PStr text) {
    text[0] = 0;
    if (ObjIsKindOf(object, kGrouperClass)) object = FindPart(object, kLabelPart);
    const LStrHandle own = ObjIsKindOf(object, kLabelClass) ? static_cast<const Label*>(object)->GetText() : nullptr;
    if (!own) return false;
    // The first byte holds the length, so a longer text is cut to 255 bytes, and the buffer needs
    // room for 256. Without a label the result is false and an empty string; an empty label gives
    // true.
    text[0] = uint8_t(std::min((*own)->cnt, 255));
    std::memcpy(text + 1, (*own)->str, text[0]);
    return true;
}

uint32_t Label::ShowHide(int32_t, int32_t mode, ActionRecord&, int32_t* status) {
    if (status) *status = kShowHideNothing;
    const bool hides = mode == kShowHideHidden || mode == 1;
    // Leaving here when nothing changes is what makes the toggle below correct.
    if (hides == IsHidden()) return 0;
    // The update runs on both sides of the toggle, so that it meets the label once in its old
    // state and once in its new one.
    oUpdate(this, 0);
    objFlags ^= kObjHidden;
    oUpdate(this, 0);
    if (status) *status = hides ? kShowHideHidden : kShowHideShown;
    return kReplyRedrawn;
}

int32_t Label::RefClass() const {
    constexpr int32_t kNumericText = 39;
    return partID == kNumberTextPart ? kNumericText : 0;
}
