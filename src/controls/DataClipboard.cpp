#include "controls/DataClipboard.h"

#include <memory>
#include <string>

#include "QXManager/TextRecord.h"
#include "UDClass/ClassDataVisitor.h"
#include "controls/Array.h"
#include "controls/NumberEditing.h"
#include "controls/TextBoxes.h"
#include "controls/TypeDef.h"
#include "execsupp/TextResults.h"
#include "heapobjs/Cluster.h"
#include "heapobjs/DisplayText.h"
#include "heapobjs/Label.h"
#include "heapobjs/ObjectQueries.h"
#include "mgcore/MemoryManager.h"
#include "panel/Above.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/SharedTDs.h"
#include "windows/Selections.h"

namespace {

struct CopiedData {
    std::unique_ptr<QXLocalValue> value;  // null: nothing yet
    std::string text;                     // that other programs got at that time
};
CopiedData& gCopied = *new CopiedData;  // types may go before the process ends

std::string TextOnClipboard() {
    const AutoDSHandle<LStrHandle> text(reinterpret_cast<LStrHandle>(DSNewHClr(sizeof(int32_t))));
    return text && !TGetClipboard(text.Get()) ? std::string(TextOf(text.Get())) : std::string();
}
// A text that was copied later, here or in another program, counts before the value.
bool IsLatest(const std::string& text) {
    return gCopied.value && gCopied.text == text;
}

bool HoldsPassword(const BasicObject* control) {
    if (ObjIsKindOf(control, kTypeDefClass)) return HoldsPassword(static_cast<const TypeDef*>(control)->Inner());
    if (ObjIsKindOf(control, kArrayClass)) return HoldsPassword(static_cast<const IndexArray*>(control)->Element());
    if (ObjIsKindOf(control, kStringClass)) {
        const Label* const text = TextOfBox(static_cast<const DDO*>(control));
        return text && TGetFlags(text->textRec) & kPasswordText;
    }
    const auto* const cluster = ObjIsKindOf(control, kClusterClass) ? static_cast<const StdCluster*>(control) : nullptr;
    for (int32_t i = 0; cluster && i < cluster->ElementCount(); i++)
        if (HoldsPassword(cluster->ElementAt(i))) return true;
    return false;
}
MgErr Keep(std::unique_ptr<QXLocalValue> copy) {
    if (copy->type.IsString()) TSetClipboard(*static_cast<LStrHandle*>(copy->data));
    gCopied.text = TextOnClipboard();
    gCopied.value = std::move(copy);
    return kErrNone;
}
MgErr Copy(const QXDataPtr& value, std::unique_ptr<QXLocalValue>* copy) {
    MgErr err = kErrNone;
    *copy = std::make_unique<QXLocalValue>(value.type, &err);
    return err ? err : (*copy)->CopyFrom(value);
}

// What the text is as a value of the control; false: none.
bool ReadText(const std::string& text, DDO* control, QXLocalValue* value) {
    if (text.empty()) return false;
    if (ObjIsKindOf(control, kStringClass)) return value->type.IsString() && !value->SetString(text);
    const NumericLabel* const shown = ObjIsKindOf(control, kNumericClass) ? NumberTextOf(control) : nullptr;
    return shown && value->type.IsNumeric() &&
           !ScanDataFromDisplay(NumberFormatOf(shown), text, value->type, ShownNumber(control), value->data, control);
}

}  // namespace

void RemovePasswords(const BasicObject* control, QXDataPtr value) {
    if (!value.data || !HoldsPassword(control)) return;
    if (ObjIsKindOf(control, kTypeDefClass))
        return RemovePasswords(static_cast<const TypeDef*>(control)->Inner(), value);
    if (ObjIsKindOf(control, kArrayClass)) {
        const DDO* const element = static_cast<const IndexArray*>(control)->Element();
        QXArrayDataPtr one = value.ArrayElementPtr();
        for (int64_t left = one.data ? value.ArrayElementCount() : 0; left > 0; left--) {
            RemovePasswords(element, one);
            one.data = static_cast<uint8_t*>(one.data) + one.stride;
        }
        return;
    }
    if (!ObjIsKindOf(control, kClusterClass)) {
        value.Deflate();
        value.Clear();
        return;
    }
    const auto* const cluster = static_cast<const StdCluster*>(control);
    for (int32_t i = 0; i < cluster->ElementCount(); i++) RemovePasswords(cluster->ElementAt(i), value.Element(i));
}

MgErr CopyDataOf(const DDO* control) {
    auto* const self = const_cast<DDO*>(control);
    void* const value = self->owner ? self->owner->DataPtr(self, 0) : nullptr;
    const TDImpPtr type = ObjGetTDR(control);
    if (!value || !type || ContainsPlaceholderData(type, value)) return kErrBadArg;
    std::unique_ptr<QXLocalValue> copy;
    if (const MgErr err = Copy({type, value}, &copy)) return err;
    RemovePasswords(control, *copy);
    return Keep(std::move(copy));
}
MgErr CopyDataValue(const QXDataPtr& value) {
    std::unique_ptr<QXLocalValue> copy;
    const MgErr err = Copy(value, &copy);
    return err ? err : Keep(std::move(copy));
}
QXDataPtr CopiedDataValue() {
    return IsLatest(TextOnClipboard()) ? QXDataPtr{gCopied.value->type, gCopied.value->data} : QXDataPtr();
}
void ForgetCopiedData() {
    gCopied = {};
}
bool CanPasteDataInto(DDO* control) {
    if (FindOwningCollection(control)) return false;
    const std::string text = TextOnClipboard();
    if (IsLatest(text)) return control->IsTypeCompatible(gCopied.value->type);
    QXLocalValue value(ObjGetTDR(control));
    return ReadText(text, control, &value);
}
uint32_t PasteDataInto(DDO* control) {
    if (FindOwningCollection(control)) return 0;
    const std::string text = TextOnClipboard();
    if (IsLatest(text))
        return control->IsTypeCompatible(gCopied.value->type)
                   ? control->TakeValue(gCopied.value->type, gCopied.value->data)
                   : 0;
    QXLocalValue value(ObjGetTDR(control));
    return ReadText(text, control, &value) ? control->TakeValue(value.type, value.data) : 0;
}
