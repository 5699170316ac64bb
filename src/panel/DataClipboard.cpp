#include "panel/DataClipboard.h"

#include <memory>

#include "UDClass/ClassDataVisitor.h"
#include "heapobjs/DDO.h"
#include "tdcore/QXDataPtr.h"
#include "windows/Selections.h"

static std::unique_ptr<QXLocalValue>& Copied() {  // null: nothing yet
    static auto& copied = *new std::unique_ptr<QXLocalValue>;
    return copied;
}

MgErr CopyDataOf(const DDO* control) {
    auto* const self = const_cast<DDO*>(control);
    const void* const value = self->owner ? self->owner->DataPtr(self, 0) : nullptr;
    const TDImpPtr type = ObjGetTDR(control);
    if (!value || !type || ContainsPlaceholderData(type, value)) return kErrBadArg;
    return CopyDataValue({type, const_cast<void*>(value)});
}
MgErr CopyDataValue(const QXDataPtr& value) {
    MgErr err = kErrNone;
    auto copy = std::make_unique<QXLocalValue>(value.type, &err);
    if (!err) err = copy->CopyFrom(value);
    if (err) return err;
    if (value.type.IsString()) TSetClipboard(*static_cast<LStrHandle*>(copy->data));
    Copied() = std::move(copy);
    return kErrNone;
}
QXDataPtr CopiedDataValue() {
    return Copied() ? QXDataPtr{Copied()->type, Copied()->data} : QXDataPtr();
}
bool CanPasteDataInto(DDO* control) {
    return Copied() && control->IsTypeCompatible(Copied()->type);
}
uint32_t PasteDataInto(DDO* control) {
    return CanPasteDataInto(control) ? control->TakeValue(Copied()->type, Copied()->data) : 0;
}
