/*
 * Keeps the values that controls had before a change and exchanges them with the live ones, so
 * that the same backup serves in both directions. BkUpDSObject and BkUpBeforeGrowth run before a
 * change and add backups to the open transaction through BackUp. Transaction::ExchangeValues later
 * swaps them in, redraws the controls and can tell the program. GetBkUpData runs the backups on a
 * copy to answer an earlier value. Apart from undo, the functions that back up also note the old
 * value for value change events, even when no transaction is open.
 */
#include "undo/Backups.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <utility>

#include "data/DataManager.h"
#include "events/EventRecords.h"
#include "heapobjs/Above.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/EventContexts.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/GiveToProgram.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjectData.h"
#include "heapobjs/Part.h"
#include "heapobjs/PartIds.h"
#include "mgcore/DebugStream.h"
#include "tdcore/TDDataType.h"
#include "undo/History.h"
#include "undo/StateBackup.h"
#include "undo/Transactions.h"
#include "vi/FPDCODataInterface.h"
#include "vi/VI.h"

// An array's handle starts with one int32_t for each dimension, so 3 rows of 4 give {3, 4}. A null
// handle is an empty array and gives zeros.
static std::vector<int32_t> SizesOf(const QXDataPtr& array) {
    const UHandle value = array.GetHandle();
    std::vector<int32_t> sizes(array.type.NumDims());
    if (value) std::memcpy(sizes.data(), *value, sizes.size() * sizeof(int32_t));
    return sizes;
}

void ValueBackup::Deleter::operator()(QXDataPtr* value) const {
    // Dispose must come first: it needs the type and the pointer that the delete takes away.
    value->Dispose();
    delete value;
}
MgErr ValueBackup::Take(const QXDataPtr& value) {
    // Allocated without exceptions, so that lack of memory comes back as an error code like the
    // other failures here.
    m_value.reset(new (std::nothrow) QXDataPtr{value.type, nullptr});
    if (!m_value || m_value->Allocate()) return kErrNoMemory;
    constexpr size_t kHandleBytes = 64;  // an estimate of what a handle takes beside its contents
    const ValueStats owned = CalcDataSpaceStats(value.data, uint32_t(value.type.DataSize()), value.type);
    // For contents of 100 bytes in 2 handles this counts 100 + 64 * 2 = 228.
    m_bytes = owned.bytes + kHandleBytes * owned.handles;
    return m_value->CopyFrom(value);
}
MgErr ValueBackup::TakeGrowth(const QXDataPtr& array, const std::vector<int32_t>& more, const QXDataPtr& added) {
    // Runs before the array grows but notes the sizes it will have. An array of 3 that gets 1 more
    // gives m_sizes {4} and m_back {-1}, the step that takes the growth back. more must not have
    // more entries than the array has dimensions.
    m_sizes = SizesOf(array);
    for (size_t i = 0; i < more.size(); i++) {
        m_sizes[i] += more[i];
        m_back.push_back(-more[i]);
    }
    return Take(added);
}
bool ValueBackup::IsOf(const FPDCO* controller, int32_t which) const {
    // Compares the heap and the uid instead of a pointer to the controller, which may no longer
    // exist.
    return m_which == which && controller && m_uid == controller->uid && m_heap->Get() == controller->heap;
}
FPDCO* ValueBackup::Controller() const {
    // Looked up anew at each call, since the panel or the control can go away between two uses.
    // Null also when the controller lacks its ddo or its data, so callers can use both without a
    // check.
    const ObjectHeap* const heap = m_heap->Get();
    auto* const controller = static_cast<FPDCO*>(heap ? HeapUIDToObj(heap, m_uid) : nullptr);
    return controller && controller->ddo && controller->data ? controller : nullptr;
}

void ValueBackup::Exchange(const QXDataPtr& whole) {
    // An exchange that couldn't be done makes the next one do nothing as well. Without this, undo
    // could fail to take the old value in and redo would then put that old value into the control.
    if (std::exchange(m_isSkipped, false)) return;
    const QXDataPtr live = RecipeDataPtr(m_place, whole);
    // m_back is filled only by TakeGrowth, so an empty one means that the value itself is
    // exchanged and not the size of an array.
    m_isSkipped = !live.data || !(m_back.empty() ? ExchangeWith(live) : Resize(live));
}
// Exchanges what the two values own; the values themselves stay in their places.
bool ValueBackup::ExchangeWith(const QXDataPtr& live) {
    // Both sides must have the same type, as the swap below takes the number of bytes from the
    // live one.
    if (live.type.CmpTD(m_value->type, 0)) {
        DbgMsg(kDWarnInternal) << "backup data type mismatch";
        return false;
    }
    auto* const bytes = static_cast<uint8_t*>(live.data);
    // Handles within the values change owners along with the bytes. Nothing is copied or
    // allocated, so this step can't run out of memory.
    std::swap_ranges(bytes, bytes + live.type.DataSize(), static_cast<uint8_t*>(m_value->data));
    return true;
}
bool ValueBackup::Resize(const QXDataPtr& array) {
    // If the array's size has changed in some other way, the noted positions no longer fit, and
    // the array is left alone.
    if (!array.type.IsArray() || SizesOf(array) != m_sizes) return false;
    std::vector<int32_t> positions = m_sizes, deltas = m_back;
    // Removal starts at the first element to go, insertion at the present end. Sizes {4} and a
    // step of {-1} give position 3; on the way back, {3} and {1} give 3 again.
    for (size_t i = 0; i < positions.size(); i++) positions[i] += std::min(deltas[i], 0);
    auto* const handle = static_cast<UHandle*>(array.data);
    if (AdjustArray(array.type, handle, positions.data(), deltas.data(), m_value->data)) return false;
    m_sizes = SizesOf(array);
    // Turned round together with the new sizes above, so that the next call does the opposite.
    for (int32_t& delta : m_back) delta = -delta;
    return true;
}

// Programs get one event for each control, when its whole value is in place.
void Transaction::ExchangeValues(bool fromLast, bool tellsProgram) {
    // Holds one backup for each control whose operate value changes. Backups are kept instead of
    // controllers because they can find the controller again, or find that it is gone. They point
    // into the vector of backups, which must not grow meanwhile.
    std::vector<const ValueBackup*> shown;
    const auto isShown = [&](const FPDCO* controller) {
        return std::any_of(shown.begin(), shown.end(),
                           [&](const ValueBackup* one) { return one->IsOf(controller, 0); });
    };
    for (size_t i = 0; i < backups.size(); i++) {
        // Direction matters when backups build on each other. For a grown array, the one for the
        // array stands before the one for its element: backwards, the element is exchanged while
        // it still exists and then removed; forwards, it is added before its value is put in.
        ValueBackup& backup = backups[fromLast ? backups.size() - 1 - i : i];
        const FPDCO* const controller = backup.Controller();
        if (!controller) continue;
        FPDCOData& data = *controller->data;
        // Default values have a nonzero Which(). They are exchanged as well, but are neither
        // redrawn nor reported.
        if (!backup.Which() && !isShown(controller)) {
            shown.push_back(&backup);
            const bool tells =
                tellsProgram && FPHeapHasEventHandling(controller->heap) && IsValueChangeRegistered(controller->ddo);
            // The old value must be copied before the control's first exchange, since later
            // backups may belong to the same control.
            if (tells) data.hasOld = !data.old.CopyFrom(data.operate);
            data.changedPlace.clear();
        }
        // An array that grew for a new element has a backup for itself and one for that.
        if (const auto& place = backup.Place().indices; !backup.Which() && place.size() > data.changedPlace.size())
            data.changedPlace = place;
        backup.Exchange(backup.Which() ? data.defaultValue : data.operate);
    }
    // Starts after all the exchanges, so a program that reads other controls finds their new
    // values too. The controller is looked up again before each step.
    for (const ValueBackup* const one : shown) {  // a program may close the panel in answer to any of them
        if (const FPDCO* const controller = one->Controller())
            DisplayObjNow(controller->ddo, nullptr, controller->data->operate.data, 0);
        if (FPDCO* const controller = one->Controller()) GiveToProgram(controller);
        if (const FPDCO* const controller = tellsProgram ? one->Controller() : nullptr)
            RaiseValueChange(controller->ddo);
    }
}

static FPDCO* ControllerOf(BasicObject* object) {
    const bool hasOwnValue = ObjIsKindOf(object, kPartClass) && static_cast<Part*>(object)->partID == kBrowsePart;
    if (hasOwnValue) return nullptr;  // a button of a radio cluster: the control's value is the cluster's
    BasicObject* const controller = object ? FindDCOOwner(object) : nullptr;
    return ObjIsKindOf(controller, kFPDCOClass) ? static_cast<FPDCO*>(controller) : nullptr;
}

// Backups need an open transaction, and none are taken while the VI has the flag vi7ObjOperation.
static UndoHistory* HistoryForBackups(const VirtualInstrument* vi) {  // null when no backups are kept now
    UndoHistory* const history = vi ? HistoryOf(vi) : nullptr;
    const bool keeps = history && history->open && !(vi->flags7 & vi7ObjOperation);
    return keeps ? history : nullptr;
}
void BkUpOther(const VirtualInstrument* vi, std::function<void()> exchange, size_t bytes) {
    UndoHistory* const history = HistoryForBackups(vi);
    // Without an open transaction the function is dropped without being called.
    if (!history) return;
    history->open->others.push_back(std::move(exchange));
    history->open->otherBytes += bytes;
}

// Finds the place and the value that are about to change: those of the object, or of the nearest object around it with
// a value inside the control's. Buttons of a radio cluster have their value beside it.
static ObjRecipe PlaceOf(const FPDCO* controller, BasicObject* object, QXDataPtr* value) {
    const QXDataPtr& whole = controller->data->operate;
    // Goes outward from the object. An owner that can't build a recipe is passed over, and so is a
    // recipe that leads to other memory than the owner names for the object.
    for (; object != controller && object != controller->ddo; object = object->owner) {
        ObjRecipe place;
        if (object->owner->BuildRecipe(object, place)) continue;
        *value = RecipeDataPtr(place, whole);
        // The data may be null on both sides, so a place can come back without a value.
        // BkUpDSObject checks for that.
        if (value->type && value->data == object->owner->DataPtr(object, kDataIfThere)) return place;
    }
    *value = whole;
    return {};
}

// Backs up that place of a controller's value. take fills in the backup.
template <class Take>
static MgErr BackUp(FPDCO* controller, int32_t which, const ObjRecipe& place, const Take& take) {
    UndoHistory* const history = HistoryForBackups(HeapGetVI(controller->heap));
    if (!history) return kErrNone;
    std::vector<ValueBackup>& backups = history->open->backups;
    for (const ValueBackup& one : backups)
        // That one is from before the transaction.
        if (one.IsOf(controller, which) && one.Covers(place)) return kErrNone;
    // Backups of one heap share a KeptHeap. A new one is made only when the controller lives in
    // another heap than the last one kept.
    if (!history->heap || history->heap->Get() != controller->heap)
        history->heap = std::make_shared<const KeptHeap>(controller->heap);
    ValueBackup backup(history->heap, controller, which, place);
    // Filled before it is added, so a failed copy leaves no half-made backup in the transaction.
    if (MgErr err = take(backup)) return err;
    backups.push_back(std::move(backup));
    constexpr int32_t kTyping = 11, kDataChange = 12;
    // Typing that changes a control's value counts as a change of data from its first backup on.
    if (history->open->action == kTyping) history->open->action = kDataChange;
    return kErrNone;
}

// Set by BkUpBeforeGrowth and cleared by the next BkUpDSObject that gets as far as its check. It
// is not dereferenced, so it does no harm if the data is gone by then.
static const FPDCOData* gGrown;  // only compared: its next change is the reason for its growth

// Programs get the old value with the event of the change.
static MgErr NoteOldValue(const FPDCO* controller, const ObjRecipe& place) {
    if (!FPHeapHasEventHandling(controller->heap) || !IsValueChangeRegistered(controller->ddo)) return kErrNone;
    const MgErr err = controller->data->old.CopyFrom(controller->data->operate);
    // After a failed copy the old value isn't usable, and the flag says so.
    controller->data->hasOld = !err;
    controller->data->changedPlace = place.indices;
    return err;
}

// A nonzero data selects the default value, which is backed up whole. Otherwise it is the operate
// value, narrowed to the object's place. Objects without a controller, or with an incomplete one,
// give no error, so the change can go ahead.
MgErr BkUpDSObject(ObjectHeap*, BasicObject* object, int32_t data, int32_t) {
    FPDCO* const controller = ControllerOf(object);
    if (!controller || !controller->ddo || !controller->data) return kErrNone;
    QXDataPtr value = controller->data->defaultValue;
    const ObjRecipe place = data ? ObjRecipe() : PlaceOf(controller, object, &value);
    const auto take = [&](ValueBackup& backup) { return backup.Take(value); };
    // without data: an element of an array that is about to grow, or has no value
    if (MgErr err = value.data ? BackUp(controller, data, place, take) : MgErr{kErrNone}) return err;
    // After a growth, the old value was noted before the array grew. Copying again now would
    // replace it with one that already has the new element, so just the place is updated.
    const bool isNoted = std::exchange(gGrown, nullptr) == controller->data && controller->data->hasOld;
    if (isNoted && !data) controller->data->changedPlace = place.indices;
    return data || isNoted ? MgErr{kErrNone} : NoteOldValue(controller, place);
}

MgErr BkUpBeforeGrowth(BasicObject* element, const std::vector<int32_t>& more, const void* newElement) {
    BasicObject* const array = element->owner;
    FPDCO* const controller = ControllerOf(array);
    if (!controller || !controller->ddo || !controller->data) return kErrNone;
    ObjRecipe place, ofElement;
    // The array's place comes from its owner, the element's from the array. Without either there
    // is nothing to back up.
    if (array->owner->BuildRecipe(array, place) || array->BuildRecipe(element, ofElement)) return kErrNone;
    const QXDataPtr value = RecipeDataPtr(place, controller->data->operate);
    if (!value.data || !value.type.IsArray()) return kErrNone;
    // Points to the caller's memory, which is only read: Take and TakeGrowth make copies.
    const QXDataPtr added = {GetEltTDRFromContainer(value.type), const_cast<void*>(newElement)};
    MgErr err =
        BackUp(controller, 0, place, [&](ValueBackup& backup) { return backup.TakeGrowth(value, more, added); });
    // Must follow the backup of the array, as ExchangeValues relies on this order in both
    // directions.
    if (!err) err = BackUp(controller, 0, ofElement, [&](ValueBackup& backup) { return backup.Take(added); });
    if (!err) err = NoteOldValue(controller, ofElement);
    gGrown = controller->data;
    return err;
}

MgErr GetBkUpData(ObjectHeap* heap, BasicObject* object, QXDataPtr* out) {
    const FPDCO* const controller = ControllerOf(object);
    UndoHistory* const history = controller && HeapGetVI(heap) ? HistoryOf(HeapGetVI(heap)) : nullptr;
    if (!history || !controller->data) return kErrBadArg;
    // An open transaction counts only if it has backups; otherwise the latest finished one is
    // used, if there is one.
    Transaction* const last = history->open && !history->open->backups.empty() ? &*history->open
                              : history->done.empty()                          ? nullptr
                                                                               : &history->done.back();
    const auto isOfIt = [&](const ValueBackup& one) { return one.IsOf(controller, 0); };
    if (!last || std::none_of(last->backups.begin(), last->backups.end(), isOfIt)) return kErrBadArg;
    // The backups are run on a copy, so the control keeps its value. If it is 5 now and the backup
    // holds 3, the first loop makes the copy 3 and the backup 5, and the last loop turns both
    // back.
    QXLocalValue whole(controller->data->Type());
    if (const MgErr err = whole.CopyFrom(controller->data->operate)) return err;
    for (auto one = last->backups.rbegin(); one != last->backups.rend(); ++one)
        if (isOfIt(*one)) one->Exchange(whole);
    QXDataPtr value;
    // PlaceOf works on the live value, but only its recipe is used here: the same place is then
    // looked up in the older copy.
    value = RecipeDataPtr(PlaceOf(controller, object, &value), whole);
    *out = {value.type, nullptr};
    MgErr err = value.data ? out->Allocate() : MgErr{kErrBadArg};
    // Has to happen before the loop below, which moves the older contents from the copy back into
    // the backups.
    if (!err) err = out->CopyFrom(value);
    // Runs forwards because the first loop ran backwards, so each step is undone in turn. This
    // also runs after an error, or the transaction would be left with the wrong values.
    for (ValueBackup& one : last->backups)
        if (isOfIt(one)) one.Exchange(whole);  // puts back both values
    return err;
}
