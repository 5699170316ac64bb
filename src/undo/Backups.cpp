#include "undo/Backups.h"

#include <algorithm>
#include <new>
#include <utility>

#include "data/DataManager.h"
#include "events/PanelEvents.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/EventContexts.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/GiveToProgram.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/Part.h"
#include "heapobjs/PartIds.h"
#include "mgcore/DebugStream.h"
#include "tdcore/TDDataType.h"
#include "undo/History.h"
#include "undo/StateBackup.h"
#include "undo/Transactions.h"
#include "vi/FPDCODataInterface.h"
#include "vi/VI.h"

void ValueBackup::Deleter::operator()(QXDataPtr* value) const {
    value->Dispose();
    delete value;
}
MgErr ValueBackup::Take(const QXDataPtr& value) {
    m_value.reset(new (std::nothrow) QXDataPtr{value.type, nullptr});
    if (!m_value || m_value->Allocate()) return kErrNoMemory;
    constexpr size_t kHandleBytes = 64;  // beside its contents: a table of short texts is mostly that
    const ValueStats owned = CalcDataSpaceStats(value.data, uint32_t(value.type.DataSize()), value.type);
    m_bytes = owned.bytes + kHandleBytes * owned.handles;
    return m_value->CopyFrom(value);
}
bool ValueBackup::IsOf(const FPDCO* controller, int32_t which) const {
    return m_which == which && controller && m_uid == controller->uid && m_heap->Get() == controller->heap;
}
BasicObject* ValueBackup::Controller() const {
    const ObjectHeap* const heap = m_heap->Get();
    return heap ? HeapUIDToObj(heap, m_uid) : nullptr;
}

// Both values stay where they are, and only what they own changes places.
MgErr ValueBackup::Exchange(bool tellsProgram) {
    auto* const controller = static_cast<FPDCO*>(Controller());
    if (!controller || !controller->ddo || !controller->data) return kErrNone;  // it has gone since
    QXDataPtr& live = m_which ? controller->data->defaultValue : controller->data->operate;
    if (live.type.CmpTD(m_value->type, 0)) {
        DbgMsg(kDWarnInternal) << "backup data type mismatch";
        return kErrNone;
    }
    const bool tells = tellsProgram && !m_which && FPHeapHasEventHandling(controller->heap) &&
                       IsValueChangeRegistered(controller->ddo);
    if (tells) controller->data->hasOld = !controller->data->old.CopyFrom(live);
    auto* const a = static_cast<uint8_t*>(live.data);
    std::swap_ranges(a, a + live.type.DataSize(), static_cast<uint8_t*>(m_value->data));
    if (m_which) return kErrNone;
    DisplayObjNow(controller->ddo, nullptr, live.data, 0);
    BasicObject* const again = Controller();
    if (!again) return kErrNone;
    GiveToProgram(static_cast<FPDCO*>(again));
    if (tells) RaiseValueChange(static_cast<FPDCO*>(again)->ddo);
    return kErrNone;
}

static FPDCO* ControllerOf(BasicObject* object) {
    const bool hasOwnValue = ObjIsKindOf(object, kPartClass) && static_cast<Part*>(object)->partID == kBrowsePart;
    if (hasOwnValue) return nullptr;  // a button, and the control's value is another one
    BasicObject* const controller = object ? FindDCOOwner(object) : nullptr;
    return ObjIsKindOf(controller, kFPDCOClass) ? static_cast<FPDCO*>(controller) : nullptr;
}

static UndoHistory* HistoryForBackups(const VirtualInstrument* vi) {  // null when none are kept now
    UndoHistory* const history = vi ? HistoryOf(vi) : nullptr;
    const bool keeps = history && history->open && !(vi->flags7 & vi7ObjOperation);
    return keeps ? history : nullptr;
}
void BkUpOther(const VirtualInstrument* vi, std::function<void()> exchange, size_t bytes) {
    UndoHistory* const history = HistoryForBackups(vi);
    if (!history) return;
    history->open->others.push_back(std::move(exchange));
    history->open->otherBytes += bytes;
}

static MgErr BackUp(FPDCO* controller, int32_t data) {
    UndoHistory* const history = HistoryForBackups(HeapGetVI(controller->heap));
    if (!history) return kErrNone;
    std::vector<ValueBackup>& backups = history->open->backups;
    for (const ValueBackup& one : backups)
        if (one.IsOf(controller, data)) return kErrNone;  // the first one is from before the transaction
    if (!history->heap || history->heap->Get() != controller->heap)
        history->heap = std::make_shared<const KeptHeap>(controller->heap);
    ValueBackup backup(history->heap, controller, data);
    if (MgErr err = backup.Take(data ? controller->data->defaultValue : controller->data->operate)) return err;
    backups.push_back(std::move(backup));
    constexpr int32_t kTyping = 11, kDataChange = 12;
    if (history->open->action == kTyping) history->open->action = kDataChange;
    return kErrNone;
}

static const FPDCOData* gGrown;  // only compared; whose next change is the reason for its growth

// Programs are told of the change with the value before it.
MgErr BkUpDSObject(ObjectHeap*, BasicObject* object, int32_t data, int32_t) {
    FPDCO* const controller = ControllerOf(object);
    if (!controller || !controller->ddo || !controller->data) return kErrNone;
    if (MgErr err = BackUp(controller, data)) return err;
    if (std::exchange(gGrown, nullptr) == controller->data && controller->data->hasOld) return kErrNone;
    if (data || !FPHeapHasEventHandling(controller->heap) || !IsValueChangeRegistered(controller->ddo)) return kErrNone;
    const MgErr err = controller->data->old.CopyFrom(controller->data->operate);
    controller->data->hasOld = !err;
    return err;
}

MgErr BkUpBeforeGrowth(BasicObject* array) {
    const MgErr err = BkUpDSObject(array->heap, array, 0);
    const FPDCO* const controller = ControllerOf(array);
    gGrown = controller ? controller->data : nullptr;
    return err;
}

MgErr GetBkUpData(ObjectHeap* heap, BasicObject* object, QXDataPtr* out) {
    const FPDCO* const controller = ControllerOf(object);
    const UndoHistory* const history = controller && HeapGetVI(heap) ? HistoryOf(HeapGetVI(heap)) : nullptr;
    if (!history) return kErrBadArg;
    const Transaction* const last = history->open && !history->open->backups.empty() ? &*history->open
                                    : history->done.empty()                          ? nullptr
                                                                                     : &history->done.back();
    if (!last) return kErrBadArg;
    for (auto one = last->backups.rbegin(); one != last->backups.rend(); ++one) {
        if (!one->IsOf(controller, 0)) continue;
        *out = {one->Value().type, nullptr};
        const MgErr err = out->Allocate();
        return err ? err : out->CopyFrom(one->Value());
    }
    return kErrBadArg;
}
