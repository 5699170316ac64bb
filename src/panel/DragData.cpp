#include "panel/DragData.h"

#include <iterator>

#include "events/EventRecords.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/StringUtils.h"
#include "qxrt/Errors.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/QxVariant.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDImp.h"
#include "typedesc/TDTable.h"

namespace {

struct Item {  // an element of the array, as its type says
    LStrHandle name;
    QxVariant* data;
};
struct Items {
    int32_t count;
    Item items[1];
};
int32_t CountOf(UHandle array) {
    return array ? (*reinterpret_cast<Items**>(array))->count : 0;
}
Item& ItemOf(UHandle array, int32_t index) {
    return (*reinterpret_cast<Items**>(array))->items[index];
}
std::string NameOf(const Item& item) {
    return LStrHandleToStdString(item.name);
}
TDImpPtr TypeOf(const Item& item) {
    if (!item.data) return nullptr;
    return item.data->Type() ? item.data->Type() : GetVoidTDR();
}
bool IsSame(const TDImpPtr& a, const TDImpPtr& b) {
    return a && b && !a.CmpTD(b, kCmpTypedefAloneIsFine);
}

}  // namespace

static constexpr const char* kNames[] = {"QX_TEXT",    "QX_TREE_TAG",      "QX_PATH",
                                         "QX_LISTBOX", "QX_LISTBOX_ITEMS", "QX_TREE_ITEMS"};
const char* NameOfDragKind(DragKind kind) {
    return kNames[kind];
}
const TDImpPtr& TypeOfDragKind(DragKind kind) {
    constexpr int32_t kListRow = 435;
    switch (kind) {
        case kDragText:
        case kDragTreeTag:
            return GetStringTDR();
        case kDragPath:
            return GetPathTDR();
        case kDragListRow:
        case kDragListRows:
        case kDragTreeItems:
            break;
    }
    return LazyInitTDRTableEntry(kListRow + kind - kDragListRow);
}
static bool IsReserved(const std::string& name, const TDImpPtr& type) {
    for (size_t i = 0; i < std::size(kNames); i++)
        if (name == kNames[i]) return !type || type.CmpTD(TypeOfDragKind(DragKind(i)), 0);
    return name.starts_with("QX_");
}

MgErr ValidateDragDataArray(UHandle array) {
    if (CountOf(array) <= 0) return kErrDragDataMissing;
    for (int32_t i = 0; i < CountOf(array); i++) {
        const Item& item = ItemOf(array, i);
        const std::string name = NameOf(item);
        if (name.empty()) return kErrDragDataMissing;
        if (IsReserved(name, TypeOf(item))) return kErrDragDataReserved;
        if (!item.data) return kErrDragDataMissing;
    }
    return kErrNone;
}

void DragData::Clear() {
    if (m_array) TypeOfDragData().DeflateDataEx(&m_array, true);
    m_array = nullptr;
    operations = DragOperations::kCopyOrMove;
    staysInSource = false;
}
int32_t DragData::Count() const {
    return CountOf(m_array);
}
int32_t DragData::Find(By by, const std::string& name, const TDImpPtr& type) const {
    for (int32_t i = 0; i < Count(); i++) {
        const Item& item = ItemOf(m_array, i);
        if (NameOf(item) == name && (by == By::kName || IsSame(TypeOf(item), type))) return i;
    }
    return -1;
}

MgErr DragData::Add(const std::string& name, const TDImpPtr& type, const void* value) {
    if (!type) {
        DbgMsg(kDWarnInternal) << "Should never get here without a type";
        return kErrBadArg;
    }
    if (IsReserved(name, type)) return kErrDragDataReserved;
    if (Find(By::kName, name, type) >= 0) return kErrDragDataTwice;
    const TDImpPtr& arrayType = TypeOfDragData();
    QxVariant data;
    const AutoDSHandle<LStrHandle> itsName(StdStringToLStrHandle(name));
    if (!itsName.Get() || data.SetContents(value, type)) return kErrNoMemory;
    Item item = {itsName.Get(), &data};
    return QXDataPtr{arrayType, &m_array}.InsertElement({GetEltTDRFromContainer(arrayType), &item}, -1);
}
MgErr DragData::AddText(const std::string& text) {
    const AutoDSHandle<LStrHandle> copy(StdStringToLStrHandle(text));
    const LStrHandle handle = copy.Get();
    return handle ? Add(kDragText, &handle) : MgErr{kErrNoMemory};
}
MgErr DragData::SetFromArray(UHandle array) {
    Clear();
    if (CountOf(array) <= 0) return kErrBadArg;
    for (int32_t i = 0; i < CountOf(array); i++) {
        const Item& item = ItemOf(array, i);
        const std::string name = NameOf(item);
        if (name.empty() || !item.data) return kErrBadArg;
        if (MgErr err = Add(name, TypeOf(item), item.data->Data())) return err;
    }
    return kErrNone;
}

bool DragData::Has(const std::string& name, const TDImpPtr& type) const {
    return Find(By::kNameAndType, name, type) >= 0;
}
MgErr DragData::Get(const std::string& name, const TDImpPtr& type, void* value) const {
    const int32_t found = Find(By::kName, name, type);
    return found < 0 ? kErrDragDataNotThere : ItemOf(m_array, found).data->GetContents(value, type);
}
MgErr DragData::Get(DragKind kind, void* value) const {
    return Has(kind) ? Get(NameOfDragKind(kind), TypeOfDragKind(kind), value) : MgErr{kErrBadArg};
}
bool DragData::GetText(std::string* text) const {
    AutoDSHandle<LStrHandle> copy;
    if (Get(kDragText, copy.Var())) return false;
    *text = LStrHandleToStdString(copy.Get());
    return true;
}
bool DragData::HasOtherTexts() const {
    const QXLocalValue row(TypeOfDragKind(kDragListRow));
    if (Get(kDragListRow, row.data)) return false;
    const QXDataPtr texts = row.Element(0);
    for (int32_t i = 1; i < texts.ArrayElementCount(); i++) {
        const LStrHandle text = *static_cast<const LStrHandle*>(texts.Element(i).data);
        if (text && (*text)->cnt) return true;
    }
    return false;
}
MgErr DragData::GetNames(UHandle* names) const {
    *names = nullptr;
    const QXDataPtr out{TypeOfTexts(), names};
    for (int32_t i = 0; i < Count(); i++) {
        if (MgErr err = QXDataPtr(out).InsertElement({GetStringTDR(), &ItemOf(m_array, i).name}, -1)) {
            TypeOfTexts().DeflateDataEx(names, true);
            *names = nullptr;
            return err;
        }
    }
    return kErrNone;
}
