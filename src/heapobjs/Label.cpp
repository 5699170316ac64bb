#include "heapobjs/Label.h"

#include <algorithm>
#include <cstring>
#include <string>

#include "QXManager/Colors.h"
#include "QXManager/Fonts.h"
#include "QXManager/TextRecord.h"
#include "editor/osupport.h"
#include "panel/HeapObjSaveTable.h"
#include "panel/SavedText.h"
#include "panel/loaddata.h"

static HeapClassRegistration<Label> gClass(kLabelClass, "Label", kCosmeticClass, "COSM");

static const SaveField kFields[] = {SavedByClass("textRec"), Saved<&Label::attachment>("attachment", kSaveOwnObject)};
const HeapObjSaveTable& Label::Table() {
    static const HeapObjSaveTable table(kFields, &Cosmetic::Table());
    return table;
}

SaveLoadErr Label::LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) {
    if (tag.id != SaveTag("textRec")) return Cosmetic::LoadObjectData(load, tag, field);
    if (textRec) TDispose(std::exchange(textRec, nullptr));
    return LoadTextField(load, &textRec);
}
MgErr Label::EndLoadData(HeapLoad& load) {
    if (attachment && attachment->IsKindOf(kAttachmentClass)) attachment->owner = this;
    return Cosmetic::EndLoadData(load);
}

// The text begins in the label's corner.
void Label::CoordinatesAreAbsolute(bool isOld) {
    if (!textRec || isOld) return;
    Rect frame;
    TGetOuterRect(textRec, &frame);
    DOffsetRect(&frame, bounds.left - frame.left, bounds.top - frame.top);
    DInsetRect(&frame, 1, 1);
    TSetRect(textRec, &frame);
}

uint32_t Label::OffsetBy(Point offset) {
    if (textRec) TOffset(textRec, offset);
    return Cosmetic::OffsetBy(offset);
}

// The text's frame keeps its distance from the label's edges.
void Label::SetTextRect(const Rect& frame) {
    Rect old;
    TGetOuterRect(textRec, &old);
    bounds = {int16_t(bounds.top + frame.top - old.top), int16_t(bounds.left + frame.left - old.left),
              int16_t(bounds.bottom + frame.bottom - old.bottom), int16_t(bounds.right + frame.right - old.right)};
    TSetRect(textRec, &frame);
}

uint32_t Label::Size(const Rect* r, int32_t changedPart) {
    constexpr int32_t kLargest = 16000;
    if (!textRec) return Cosmetic::Size(r, changedPart);
    Rect frame;
    TGetOuterRect(textRec, &frame);
    if (r) {
        frame = {int16_t(frame.top + r->top - bounds.top), int16_t(frame.left + r->left - bounds.left),
                 int16_t(frame.bottom + r->bottom - bounds.bottom), int16_t(frame.right + r->right - bounds.right)};
    } else if (objFlags & (kFitsWidth | kFitsHeight)) {
        const uint32_t flags = TGetFlags(textRec);
        Rect natural;
        TSetFlags(textRec, (flags & ~uint32_t{kTextLayout}) | kFitToText, false);
        TGetTextBounds(textRec, &natural, nullptr);
        TSetFlags(textRec, flags, false);
        TSetRect(textRec, &frame);  // it has become as large as its text
        if (objFlags & kFitsWidth) {
            frame.left = natural.left;
            frame.right = int16_t(std::min<int32_t>(natural.right, natural.left + kLargest));
        }
        if (objFlags & kFitsHeight) {
            frame.top = natural.top;
            frame.bottom = int16_t(std::min<int32_t>(natural.bottom, natural.top + kLargest));
        }
    }
    SetTextRect(frame);
    if (r) bounds = *r;
    objFlags |= kObjMoved;
    return 0;
}

uint32_t Label::SetColors(int32_t part, int32_t order, uint32_t fore, uint32_t back, uint32_t mask) {
    constexpr int16_t kFixedColors = 81;
    constexpr uint32_t kBack = 0x200;
    if (partID == kFixedColors) return 0;
    if (textRec && mask & kBack) TSetFontAndColor(textRec, nullptr, &back, false);
    return Cosmetic::SetColors(part, order, fore, back, mask);
}

MgErr Label::Dispose(int32_t mode) {
    if (textRec) TDispose(std::exchange(textRec, nullptr));
    return Cosmetic::Dispose(mode);
}
MgErr Label::CompleteCopy(BasicObject* source, int32_t mode) {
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
    if (textRec) DDrawTextRec(textRec, 0);
}

uint32_t Label::DisplayVal(const void*, const void* value, int32_t) {
    static constexpr LStr kNoText = {};
    const LStr& text = value ? *static_cast<const LStr*>(value) : kNoText;
    const LStrHandle old = GetText();
    if (old && (*old)->cnt == text.cnt && !std::memcmp((*old)->str, text.str, size_t(text.cnt))) return 0;
    if (SetText(text.str, text.cnt)) return kReplyFailed;
    if (IsHidden()) return 0;
    oUpdate(this, 0);
    return kReplyRedrawn;
}

MgErr Label::SetText(const uint8_t* text, int32_t length) {
    if (!textRec) return kErrNotSupported;
    if (objFlags & kBackslashCodes) return TSetTextAsCodes(text, length, textRec);
    if (!(objFlags & kInAngleBrackets)) return TSetText(textRec, text, length);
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
    text[0] = uint8_t(std::min((*own)->cnt, 255));
    std::memcpy(text + 1, (*own)->str, text[0]);
    return true;
}

uint32_t Label::ShowHide(int32_t, int32_t mode, ActionRecord&, int32_t* status) {
    if (status) *status = kShowHideNothing;
    const bool hides = mode == kShowHideHidden || mode == 1;
    if (hides == IsHidden()) return 0;
    oUpdate(this, 0);
    objFlags ^= kObjHidden;
    oUpdate(this, 0);
    if (status) *status = hides ? kShowHideHidden : kShowHideShown;
    return kReplyRedrawn;
}
