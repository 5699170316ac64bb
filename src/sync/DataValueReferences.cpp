// Makes and deletes references for programs and external code.
#include "sync/DataValueReferences.h"

#include <algorithm>
#include <iterator>

#include "context/ContextIds.h"
#include "execsys/DSHeader.h"
#include "execsys/EContext.h"
#include "mgcore/DebugStream.h"
#include "sync/DataValueStores.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDUDClassInst.h"
#include "typedesc/DSTM.h"

// External code writes through the pointer that EDVR_CreateReference hands out, so these offsets
// are a binary contract and mustn't move.
static_assert(offsetof(ExternalDataValueReferenceData, data) == 16 &&
              offsetof(ExternalDataValueReferenceData, release) == 104 &&
              offsetof(ExternalDataValueReferenceData, noLock) == 128 && sizeof(ExternalDataValueReferenceData) == 136);

namespace {

using ExternalStore = DVRStore<ExternalDataValueReferenceData>;

// The type of an object is the class as which it was made, not that of the wire.
TDImpPtr ExactType(const TDImpPtr& type, const void* data) {
    // An object value is a pointer to an instance, so data is followed once to reach the class. A
    // null object, or one without a class, keeps the type of the wire.
    const UDClassInst* const object =
        data && type.IsUDClassInst() ? *static_cast<UDClassInst* const*>(data) : nullptr;
    return object && object->udClass ? object->udClass->InstanceTD() : type;
}

// Moves a value out of its variant. A program may have confused the types: then it must not free something that is no
// address, even if types aren't checked.
MgErr MoveOut(QxVariant* value, const TDImpPtr& expected, void* output) {
    const TDImpPtr& type = *QxVariantGetType(value);
    // HasDVRType accepts everything while type checking is off, so size and shape are compared in
    // any case. Otherwise swapping a 4-byte number with an 8-byte handle would make part of a
    // number pass for an address.
    if (!HasDVRType(value, expected) || type.DataSize() != expected.DataSize() ||
        type.ShapeCode() != expected.ShapeCode())
        return kErrReferenceType;
    auto *const from = static_cast<uint8_t*>(QxVariantGetDataPtr(value)), *const to = static_cast<uint8_t*>(output);
    // The swap leaves each value with one owner: the output's old bytes go into the variant and
    // are freed with it. So the output must hold a valid value of its type before the call.
    if (from) std::swap_ranges(from, from + type.DataSize(), to);
    return kErrNone;
}

MgErr CopyOut(const ExternalDataValueReferenceData& value, const TDImpPtr& expected, void* output) {
    // HasDVRType skips its own rank test while type checking is off, so this one keeps the view
    // within the dims that the record has room for.
    if (!HasDVRType(value, expected) || !expected.IsArrayBase() ||
        static_cast<size_t>(ArrayNumDims(expected)) > std::size(value.dims))
        return kErrReferenceType;
    // The record from data on is read as a view, and its elements are copied into an ordinary
    // array. The external memory itself is given up later, through release.
    return MakeSubArrayTDFromArrayBase(expected).CopyDataConvert(MakeArrayTDFromArrayBase(expected), &value.data,
                                                                 output);
}

}  // namespace

MgErr NewDataValueReference(DSHeader* dataSpace, uint32_t* refnum, void* data, uint32_t typeIndex) {
    if (!refnum || !dataSpace) return kErrNone;
    *refnum = 0;
    DVRStores* const stores = GetDVRStoresOf(dataSpace);
    if (!stores) return kErrNoMemory;
    // The type must be found before the swap below, which takes the object out of data.
    const TDImpPtr type = ExactType(TypeOfDataSpace(dataSpace, typeIndex), data);
    QxVariant* value = nullptr;
    DVRStoreValue<QxVariant*>* entry;
    MgErr err = QxVariantSwapContents(&value, data, &type);
    // If the store can't take the value, a second swap puts it back into data, so the caller still
    // owns it. The variant then holds just the substitute and can be destroyed.
    if (!err && (err = stores->internal.New(value, &entry)) && data) QxVariantSwapContents(&value, data, &type);
    if (err) {
        if (value) QxVariantDestroy(value);
        return err;
    }
    *refnum = entry->Refnum();
    return kErrNone;
}

MgErr DeleteDataValueReference(DSHeader* dataSpace, uint32_t refnum, void* output, uint32_t typeIndex,
                               uint8_t referenceType) {
    const TDImpPtr& expected = TypeOfDataSpace(dataSpace, typeIndex);
    // Refnum 0 or a referenceType above 1 gives no store: the result is kErrReferenceInvalid, and
    // the output still gets its default value.
    DVRStores* const stores = refnum && referenceType <= kExternalReference ? GetDVRStoresOf(dataSpace) : nullptr;
    MgErr err = kErrReferenceInvalid;
    if (stores && referenceType == kInternalReference)
        err = stores->internal.Delete(refnum, output != nullptr, [&](QxVariant* value) {
            return output ? MoveOut(value, expected, output) : MgErr{kErrNone};
        });
    else if (stores)
        err = stores->external.Delete(refnum, false, [&](const ExternalDataValueReferenceData& value) {
            return output ? CopyOut(value, expected, output) : MgErr{kErrNone};
        });
    if (!err || !output) return err;
    // The output for a view of external memory is an array.
    if (expected.IsSubArray())
        MakeArrayTDFromArrayBase(expected).ResetToDefaultData(output);
    else
        expected.ResetToDefaultData(output);
    return err;
}

MgErr DataValueReferenceCheckValidityOfDowncast(DSHeader* dataSpace, const uint32_t* refnum, uint32_t typeIndex) {
    if (!refnum || !*refnum) return kErrReferenceInvalid;
    DVRStores* const stores = GetDVRStoresOf(dataSpace);
    if (!stores) return kErrNoMemory;
    // The added reference keeps another thread from destroying the entry while its type is read.
    // The type is copied, so it outlives the Release.
    auto* const entry = stores->internal.AddRef(*refnum);
    if (!entry) return kErrBadArg;
    const TDImpPtr type = *QxVariantGetType(entry->value);
    stores->internal.Release(entry);

    const TDImpPtr& target = TypeOfDataSpace(dataSpace, typeIndex);
    if (!type.IsUDClassInst() || !target.IsUDClassInst()) return kErrNotOfClass;
    const TDUDClassInstOMIdRef typeId(GetOMIdPtr(type)), targetId(GetOMIdPtr(target));
    UDClassPtr itsClass, wanted;
    // Find returns 0 on success, so a class that isn't loaded counts as a mismatch. With B derived
    // from A, a reference to a B passes for target A, but a reference to an A fails for target B.
    const bool isOfClass = typeId && targetId && !typeId->Find(IUDClassMgr::kLoaded, &itsClass) &&
                           !targetId->Find(IUDClassMgr::kLoaded, &wanted) &&
                           (itsClass.Get() == wanted.Get() || wanted->IsAncestorOf(*itsClass));
    return isOfClass ? kErrNone : MgErr{kErrNotOfClass};
}

// External code.

namespace {

ExternalStore* CurrentStore() {
    // The store follows from the clump that runs on this thread. Threads without one must use the
    // functions that take a context id.
    const QE* const clump = GetCurrentQE();
    DVRStores* const stores = clump ? GetDVRStoresOf(clump->owner) : nullptr;
    return stores ? &stores->external : nullptr;
}
ExternalStore* StoreOfContext(uint32_t id) {
    const uint64_t context = QXContextFromId(id);
    // Id 0 is let through, but a nonzero id for which the lookup gives 0 is unknown. Otherwise
    // such an id would silently reach the store of context 0.
    DVRStores* const stores = context || !id ? GetDVRStores(context) : nullptr;
    return stores ? &stores->external : nullptr;
}
bool IsThere(const ExternalStore* store) {
    if (!store)
        DbgMsg(kDWarn) << "Couldn't get EDVRStore. Perhaps we were called outside of a VI's execution context.";
    return store != nullptr;
}

MgErr Create(uint32_t* refnum, ExternalDataValueReferenceData** record, bool noLock) {
    if (!refnum || !record) return kErrBadArg;
    *refnum = 0;
    *record = nullptr;
    ExternalStore* const store = CurrentStore();
    if (!IsThere(store)) return kErrBadArg;
    ExternalDataValueReferenceData value = {};
    // noLock must be set before New, which looks at it to decide whether the value goes into the
    // cache.
    value.noLock = noLock;
    ExternalStore::Entry* entry;
    // The record handed out is the entry's own value, not a copy. It may be used only while a
    // reference is held, since entries are reused.
    if (const MgErr err = store->New(value, &entry)) return err;
    *refnum = entry->Refnum();
    *record = &entry->value;
    return kErrNone;
}
MgErr AddRef(ExternalStore* store, uint32_t refnum, ExternalDataValueReferenceData** record) {
    if (record) *record = nullptr;
    ExternalStore::Entry* const entry = IsThere(store) ? store->AddRef(refnum) : nullptr;
    if (!entry) return kErrBadArg;
    if (record) *record = &entry->value;
    return kErrNone;
}
MgErr Release(ExternalStore* store, uint32_t refnum) {
    if (!IsThere(store)) return kErrBadArg;
    // The entry may be destroyed and reused after Find, so Release gets the refnum again and does
    // nothing if the entry carries another. An unknown refnum isn't an error.
    if (ExternalStore::Entry* const entry = store->Find(refnum)) store->Release(entry, refnum);
    return kErrNone;
}

}  // namespace

MgErr EDVR_GetCurrentContext(uint32_t* contextId) {
    const QE* const clump = GetCurrentQE();
    if (!contextId || !clump) return kErrBadArg;
    *contextId = QXContextGetId(DataSpaceContext(clump->owner));
    return kErrNone;
}
MgErr EDVR_CreateReference(uint32_t* refnum, ExternalDataValueReferenceData** record) {
    return Create(refnum, record, false);
}
MgErr EDVR_CreateReferenceNoLock(uint32_t* refnum, ExternalDataValueReferenceData** record) {
    return Create(refnum, record, true);
}
MgErr EDVR_AddRef(uint32_t refnum, ExternalDataValueReferenceData** record) {
    return AddRef(CurrentStore(), refnum, record);
}
MgErr EDVR_AddRefWithContext(uint32_t refnum, uint32_t contextId, ExternalDataValueReferenceData** record) {
    return AddRef(StoreOfContext(contextId), refnum, record);
}
MgErr EDVR_ReleaseRef(uint32_t refnum) {
    return Release(CurrentStore(), refnum);
}
MgErr EDVR_ReleaseRefWithContext(uint32_t refnum, uint32_t contextId) {
    return Release(StoreOfContext(contextId), refnum);
}
MgErr EDVR_UnlockRefWithContext(uint32_t refnum, uint32_t contextId) {
    ExternalStore* const store = StoreOfContext(contextId);
    ExternalStore::Entry* const entry = store ? store->AddRef(refnum) : nullptr;
    if (!entry) return kErrBadArg;
    // The callback comes before the unlock, so that it still works on a locked value. Its error is
    // returned, but doesn't stop the unlock.
    const MgErr err = entry->value.preUnlock ? entry->value.preUnlock(&entry->value) : MgErr{kErrNone};
    store->Unlock(refnum, nullptr, false);
    store->Release(entry);
    return err;
}

// Reads a dimension's size from a value: arrays have it in front of their elements, views beside their address.
static int64_t DimSize(const TDImpPtr& type, const void* value, int32_t dimension) {
    if (!value) return 0;
    if (type.IsSubArray()) return static_cast<const SliceRec*>(value)->dims[dimension].size;
    const UHandle array = *static_cast<const UHandle*>(value);
    return array ? reinterpret_cast<const int32_t*>(*array)[dimension] : 0;
}

MgErr ExternalDataValueReferenceWriteCopyHelper(const DSTM* types, uint32_t destinationType, void* destination,
                                                uint32_t sourceType, const void* source, ErrorCluster* error,
                                                uint32_t errorSource, DSHeader* dataSpace, uint32_t trace) {
    if (!types) return kErrBadArg;
    const TDImpPtr &to = types->Get(destinationType).type, &from = types->Get(sourceType).type;
    // The destination must be a view, because external memory can't be resized. If both types are
    // wrong, the destination is reported.
    if (!to.IsSubArray() || !from.IsArrayOrSubArray()) {
        const bool wrongTo = !to.IsSubArray();
        DbgMsg(kDWarnInternal) << "ExternalDataValueReferenceWriteCopyHelper: "
                               << (wrongTo ? "Destination must be subarray" : "Source must be array")
                               << ". Got = " << DbgFmtNum("0x%04x", (wrongTo ? to : from).TypeCode());
        return kErrBadArg;
    }
    if (const MgErr err = CopyArrayFixedSize(from, to, destination, source)) return err;
    if (!error || error->code) return kErrNone;
    // The copy is done by now, so a difference in size goes to the cluster only and the result
    // stays kErrNone. For a 3x4 destination and a 3x5 source, dimension 0 agrees and dimension 1
    // sets kErrExternalSize.
    for (int32_t i = 0; i < ArrayNumDims(to); i++)
        if (DimSize(to, destination, i) != DimSize(from, source, i))
            return SetErrorIOClustFromRsrc(error, 1, kErrExternalSize, static_cast<int32_t>(errorSource), dataSpace,
                                           trace),
                   kErrNone;
    return kErrNone;
}
