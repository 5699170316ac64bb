/*
 * Copies, cuts and pastes the values of controls, both as typed data and as text. Copying puts the
 * whole value on the clipboard, trims that copy to the selected cells and then adds a text or an
 * image; cutting is a copy followed by removal. Pasting prefers a copied value and falls back on
 * reading the text. Holds and ChangeHeld walk a control and its value side by side, and serve both
 * the removal of passwords and the limits of numbers. CanPasteDataInto and PasteDataInto make
 * their choices in the same order and have to be kept in step.
 */
#include "controls/DataClipboard.h"

#include <algorithm>
#include <memory>
#include <string>

#include "QXManager/TextRecord.h"
#include "UDClass/ClassDataVisitor.h"
#include "controls/Array.h"
#include "controls/DataRanges.h"
#include "controls/IOName.h"
#include "controls/NumberEditing.h"
#include "controls/ObjectImages.h"
#include "controls/Refnum.h"
#include "controls/TextBoxes.h"
#include "controls/TypeDef.h"
#include "execsupp/TextResults.h"
#include "heapobjs/Above.h"
#include "heapobjs/Actions.h"
#include "heapobjs/Cluster.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/Label.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectQueries.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/StringUtils.h"
#include "panel/Above.h"
#include "panel/ObjectClipboard.h"
#include "tables/CellTexts.h"
#include "tables/SelectingTable.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDDataType.h"
#include "vi/NewVI.h"
#include "windows/Selections.h"

namespace {

// Whether a control is of some kind.
using KindTest = bool (*)(const BasicObject* control);

// The mark is on the text record, not in the type, so finding passwords takes the control as well
// as its value.
bool IsPassword(const BasicObject* control) {
    const Label* const text =
        ObjIsKindOf(control, kStringClass) ? TextOfBox(static_cast<const DDO*>(control)) : nullptr;
    return text && TGetFlags(text->textRec) & kPasswordText;
}
bool HasLimits(const BasicObject* control) {
    // The first test also guards the cast to DDO.
    return ValueCanHaveLimits(control) && static_cast<const DDO*>(control)->dsw & DDO::kRangeBits;
}

// Whether the control is of that kind, or one within it.
bool Holds(const BasicObject* control, KindTest isSought) {
    // A type definition or an array is never asked itself, only what is inside it. A cluster's
    // elements are asked first, then the cluster.
    if (ObjIsKindOf(control, kTypeDefClass)) return Holds(static_cast<const TypeDef*>(control)->Inner(), isSought);
    if (ObjIsKindOf(control, kArrayClass)) return Holds(static_cast<const IndexArray*>(control)->Element(), isSought);
    const auto* const cluster = ObjIsKindOf(control, kClusterClass) ? static_cast<const StdCluster*>(control) : nullptr;
    for (int32_t i = 0; cluster && i < cluster->ElementCount(); i++)
        if (Holds(cluster->ElementAt(i), isSought)) return true;
    return isSought(control);
}
// value: the control's; the values of those that are of that kind are changed in it.
void ChangeHeld(const BasicObject* control, QXDataPtr value, KindTest isSought,
                void (*change)(const BasicObject* control, QXDataPtr& value)) {
    // Leaves out branches with nothing sought in them, so that a large array of plain values isn't
    // walked cell by cell.
    if (!value.data || !Holds(control, isSought)) return;
    if (ObjIsKindOf(control, kTypeDefClass))
        return ChangeHeld(static_cast<const TypeDef*>(control)->Inner(), value, isSought, change);
    if (ObjIsKindOf(control, kArrayClass)) {
        const DDO* const element = static_cast<const IndexArray*>(control)->Element();
        // Limits can be applied to an array in one go. When CoerceNumbers answers true the cells
        // are done; otherwise they are visited one at a time below.
        if (isSought == HasLimits && CoerceNumbers(element, value)) return;
        QXArrayDataPtr one = value.ArrayElementPtr();
        for (int64_t left = one.data ? value.ArrayElementCount() : 0; left > 0; left--) {
            ChangeHeld(element, one, isSought, change);
            one.data = static_cast<uint8_t*>(one.data) + one.stride;
        }
        return;
    }
    if (!ObjIsKindOf(control, kClusterClass)) return change(control, value);
    const auto* const cluster = static_cast<const StdCluster*>(control);
    // Elements are paired by index, so the value's type must list them in the order in which the
    // cluster has them.
    for (int32_t i = 0; i < cluster->ElementCount(); i++)
        ChangeHeld(cluster->ElementAt(i), value.Element(i), isSought, change);
}

bool ReadCells(std::string_view text, QXLocalValue* value) {
    constexpr size_t kMostCells = 1 << 26;  // a single long line makes all rows as long
    const std::vector<std::vector<std::string>> rows = CellsByRow(text);
    size_t width = 0;
    for (const std::vector<std::string>& row : rows) width = std::max(width, row.size());
    // Checked before anything is allocated. 10,000 lines of which one has 10,000 cells would make
    // 100,000,000 cells, above the limit of 67,108,864, and are refused.
    if (rows.size() * width > kMostCells || value->SetArraySize2D(int32_t(rows.size()), int32_t(width))) return false;
    QXArrayDataPtr cell = value->ArrayElementPtr();
    for (const std::vector<std::string>& row : rows)
        for (size_t col = 0; col < width; col++) {
            // Short rows are filled up: rows of 3 and 1 cells make a 2 by 3 array, and the last
            // two cells are stepped over without a text being set.
            if (col < row.size() && cell.SetString(row[col])) return false;
            cell.data = static_cast<uint8_t*>(cell.data) + cell.stride;
        }
    return true;
}

// The box into which the user types the value; null for none. The refnum of an instrument has its name there.
StdString* TextBoxIn(DDO* control) {
    const bool isRefnum = ObjIsKindOf(control, kRefNumClass);
    DDO* const box = isRefnum ? static_cast<StdRefNum*>(control)->NamePart() : control;
    return ObjIsKindOf(box, kStringClass) ? static_cast<StdString*>(box) : nullptr;
}
bool TakesText(DDO* control) {
    const TDImpPtr type = ObjGetTDR(control);
    // A text box settles the question by itself: if the value is neither a string nor a tag, the
    // control takes no text, whatever the tests below would say.
    if (TextBoxIn(control)) return type.IsString() || type.IsTag() || type.IsTagRefnum();
    if (ObjIsKindOf(control, kTableControlClass)) return IsArrayOfTexts(type, 2);
    return ObjIsKindOf(control, kNumericClass) && NumberTextOf(control) && type.IsNumeric();
}
// Reads the text as a value of a table or a number. False: it is none.
bool ReadText(const std::string& text, DDO* control, QXLocalValue* value) {
    // Call this only after TakesText has agreed and for controls without a text box, because
    // whatever isn't a table is read as a number here.
    if (ObjIsKindOf(control, kTableControlClass)) return ReadCells(NativeLineEnds(text), value);
    const std::string_view format = NumberFormatOf(NumberTextOf(control));
    std::string plain = text;
    // Works on a copy because NumberTakesText may change the text. A type with units is tried even
    // when the format refuses it.
    return (NumberTakesText(format, value->type, &plain) || value->type.HasUnits()) &&
           ReadNumberText(control, plain, value->data);
}

}  // namespace

void RemovePasswords(const BasicObject* control, QXDataPtr value) {
    // Changes the value in place, so a caller that still needs the passwords has to pass a copy.
    ChangeHeld(control, value, IsPassword, [](const BasicObject*, QXDataPtr& password) {
        password.Deflate();
        password.Clear();
    });
}

// In tables, as in arrays, the user can select cells: then only those are copied.
static bool CanSelectCells(const DDO* control) {
    return ObjIsKindOf(control, kTableControlClass) || ObjIsKindOf(control, kDigitalTableClass);
}
static MgErr KeepSelected(const DDO* control, const QXDataPtr& copy, std::string* text) {
    // Trims the copy, not the control's own value. An array leaves the text empty, which makes
    // CopyDataOf add an image.
    if (ObjIsKindOf(control, kArrayClass)) return static_cast<const IndexArray*>(control)->KeepSelected(copy);
    if (CanSelectCells(control)) return static_cast<const SelectingTable*>(control)->KeepSelected(copy, text);
    return copy.type.IsString() ? copy.GetString(text) : MgErr{kErrNone};
}
uint32_t CutSelectedData(BasicObject* control) {
    if (ObjIsKindOf(control, kArrayClass)) return static_cast<IndexArray*>(control)->CutSelected();
    // The class is tested before the cast, as the object passed in need not be a DDO.
    const bool isTable = ObjIsKindOf(control, kDDOClass) && CanSelectCells(static_cast<const DDO*>(control));
    return isTable ? static_cast<SelectingTable*>(control)->CutSelected() : 0;
}
static uint32_t PasteOverSelected(DDO* control, const QXDataPtr& value) {
    if (ObjIsKindOf(control, kArrayClass)) return static_cast<IndexArray*>(control)->PasteOverSelected(value);
    return CanSelectCells(control) ? static_cast<SelectingTable*>(control)->PasteOverSelected(value)
                                   : control->TakeValue(value.type, value.data);
}
// The numbers in arrays and clusters keep the limits of their controls, as when they are typed there.
static uint32_t PasteWithinLimits(DDO* control, const QXDataPtr& value) {
    const bool isContainer = ObjIsKindOf(control, kArrayClass) || ObjIsKindOf(control, kClusterClass);
    if (!isContainer || !Holds(control, HasLimits)) return PasteOverSelected(control, value);
    // The value is first converted to the control's own type, so that it can be walked along with
    // the control's elements. Limits are applied to this local value; the control gets it only
    // when it is finished, and nothing if the conversion fails.
    const QXLocalValue own(ObjGetTDR(control));
    if (QXDataPtr(own).CopyFrom(value)) return kReplyFailed;
    ChangeHeld(control, own, HasLimits, [](const BasicObject* number, QXDataPtr& its) {
        // CoerceWhole gets a bare pointer and no type, so the data must be laid out as the
        // number's own type.
        if (HasSameLayout(its.type, ObjGetTDR(number))) CoerceWhole(static_cast<const DDO*>(number), its.data);
    });
    return PasteOverSelected(control, own);
}

bool CanCopyDataOf(DDO* control) {
    void* const value = control->owner ? control->owner->DataPtr(control, kDataShown) : nullptr;
    const TDImpPtr type = ObjGetTDR(control);
    return value && type && !ContainsPlaceholderData(type, value);
}
uint32_t CopyDataOf(DDO* control) {
    if (!CanCopyDataOf(control) || CopyValueToClipboard(control)) return kReplyFailed;
    std::string text;
    // Needs the value copied just above, since it is that copy which is trimmed. The text has to
    // be filled here before it is put on the clipboard.
    if (KeepSelected(control, LastCopiedValue(), &text)) return kReplyFailed;
    CopyTextToClipboard(text);
    if (text.empty()) CopyImageToClipboard(control);  // other programs would take the image, and not the text
    SetClipboardKind(kValuesCopied);                  // the text on the clipboard comes from here
    return 0;
}
uint32_t CutDataOf(DDO* control) {
    // Copying may end the control's life. Then its reply is returned and the control isn't touched
    // again; after a failed copy nothing is removed either.
    const ObjWatcher lives(control);
    const uint32_t reply = PartIsOperable(control) ? CopyDataOf(control) : uint32_t{kReplyFailed};
    return reply || !lives ? reply : CutSelectedData(control);
}
bool CanCutDataOf(const DDO* control) {
    // Cutting takes cells out, which an array of fixed size can't allow. Controls that are neither
    // arrays nor tables have no cells to cut.
    return ObjIsKindOf(control, kArrayClass) ? !static_cast<const IndexArray*>(control)->HasFixedSize()
                                             : CanSelectCells(control);
}
// An array takes the samples of a copied waveform.
static QXDataPtr CopiedFor(const DDO* control, const QXDataPtr& value) {
    constexpr int32_t kSamples = 2;
    return ObjIsKindOf(control, kArrayClass) && value.type.IsAnalogWaveform() ? value.Element(kSamples) : value;
}
// Whether the control takes the copied value, as TakeValue does.
static bool Converts(const QXDataPtr& copied, const DDO* control) {
    if (copied.type.IsArrayBase() && ObjGetTDR(control).IsAnalogWaveform()) return false;  // samples alone are none
    // Losses are accepted: of all that the comparison tells, only the unconvertible bit refuses
    // the value.
    return !(ObjGetTDR(control).CmpTD(copied.type, kCmpTellLosses) & kTDUnconvertible);
}
bool CanPasteDataInto(DDO* control) {
    if (FindOwningCollection(control)) return false;
    // Here the answer is only a likelihood: the text isn't read, so PasteDataInto may still find
    // that it doesn't fit.
    if (!OwnsClipboard()) {  // a text of other programs is fetched only when it is pasted, as that may take long
        const QXDataPtr copied = CopiedFor(control, LastCopiedValue());
        return ((copied.data && Converts(copied, control)) || TakesText(control)) && OthersOfferText();
    }
    const std::string text = TextOnClipboard();
    // A copied value decides alone. If it doesn't convert, the text isn't tried, even where the
    // control takes text.
    if (const QXDataPtr copied = CopiedFor(control, ValueOnClipboard(text)); copied.data)
        return Converts(copied, control);
    if (text.empty() || !TakesText(control)) return false;
    QXLocalValue value(ObjGetTDR(control));
    // A text box needs no trial. For tables and numbers the text is read into a value that is then
    // thrown away, so asking changes nothing in the control.
    return TextBoxIn(control) || ReadText(text, control, &value);
}
uint32_t PasteDataInto(DDO* control) {
    if (FindOwningCollection(control) || !PartIsOperable(control)) return 0;
    const std::string text = TextOnClipboard();
    // Answers 0, not a failure, when the value doesn't convert. Only this path applies the limits
    // inside arrays and clusters.
    if (const QXDataPtr copied = CopiedFor(control, ValueOnClipboard(text)); copied.data)
        return Converts(copied, control) ? PasteWithinLimits(control, copied) : 0;
    if (text.empty() || !TakesText(control)) return 0;
    if (StdString* const box = TextBoxIn(control)) return box->PasteText(text);
    QXLocalValue value(ObjGetTDR(control));
    return ReadText(text, control, &value) ? PasteOverSelected(control, value) : 0;
}
void ForgetCopiedData() {
    DisposeClipboardVI();
}
uint32_t EditDataOf(DDO* control, int32_t command) {
    // Every command other than cut and copy pastes, so callers must pass no others than these
    // three.
    return command == kCutCommand    ? CutDataOf(control)
           : command == kCopyCommand ? CopyDataOf(control)
                                     : PasteDataInto(control);
}
