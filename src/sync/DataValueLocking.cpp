// Locks the references that a structure of a program works on. All programs lock in the same order, by kind and refnum,
// so that two of them never wait for each other. A reference that occurs more than once is locked once; its other
// elements get a copy of the value.
#include <algorithm>

#include "execsys/DSHeader.h"
#include "mgcore/DebugStream.h"
#include "sync/DataValueStores.h"
#include "tdcore/TDImpPtr.h"

namespace {

using Element = DVRLockElement;

// A refnum of 0 equals nothing, not even another 0, so such elements are never chained.
bool IsSameReference(const Element& a, const Element& b) {
    return a.refnum && a.refnum == b.refnum && a.referenceType == b.referenceType;
}

// Locks the last one of equal references, and chains the others to it.
void Prepare(DVRLockRecord& record) {
    Element* const elements = record.elements;
    const auto comesFirst = [](const Element& a, const Element& b) {
        return a.referenceType != b.referenceType ? a.referenceType < b.referenceType : a.refnum < b.refnum;
    };
    // A simple sort: there are few elements, mostly in order, and it needs no memory.
    for (int32_t i = 1; i < record.count; i++)
        for (int32_t j = i; j > 0 && comesFirst(elements[j], elements[j - 1]); j--)
            std::swap(elements[j], elements[j - 1]);
    // Equal references are neighbours now. Refnums 7, 3, 7 of one kind have become 3, 7, 7:
    // element 1 is the duplicate, and element 2 is to be locked and has next 1. Three equal ones
    // at 0 to 2 form the chain 2, 1, 0.
    for (int32_t i = 1; i < record.count; i++) {
        if (!IsSameReference(elements[i], elements[i - 1])) continue;
        elements[i - 1].isDuplicate = 1;
        elements[i].hasNext = 1;
        elements[i].next = static_cast<uint32_t>(i - 1);
        record.hasDuplicates = 1;
    }
    // Keeps a clump that comes back after a wait from sorting and chaining again.
    record.isPrepared = 1;
}

struct Locker {
    DVRLockRecord& record;
    QE* clump;
    uint32_t trace;
    // Initialized from clump, so it must be declared after it.
    DSHeader* dataSpace = clump->owner;

    const TDImpPtr& TypeOf(const Element& element) const { return TypeOfDataSpace(dataSpace, element.type); }

    void SetError(const Element& element, MgErr code, bool replaces) const {
        constexpr uint32_t kFirstMode = 1u << 29, kSecondMode = 1u << 30;
        // Without replaces an earlier error stays, so the first cause is the one reported.
        if (!element.error || (!replaces && element.error->code)) return;
        const uint32_t flags = element.state & (kFirstMode | kSecondMode);
        // Each special mode needs exactly one of the flags; with both or none the mode is 1.
        const uint32_t mode = flags == kFirstMode ? 0x20001 : flags == kSecondMode ? 0x10001 : 1;
        SetErrorIOClustFromRsrc(element.error, mode, code, static_cast<int32_t>(record.source), dataSpace, trace);
    }
    // Copies the value of the first element to the others with the same reference.
    void CopyToDuplicates(const Element& element) const {
        // After a lock this is the address of the stored value, after Fail that of ownData. So the
        // duplicates get what the first element got.
        const void* const value = element.output ? *element.output : nullptr;
        for (const Element* one = &element; one->hasNext;) {
            one = &record.elements[one->next];
            if (!one->output) continue;
            *one->output = one->ownData;
            if (!one->ownData) continue;
            if (value)
                TypeOf(element).CopyData(value, one->ownData);
            else
                TypeOf(*one).ResetToDefaultData(one->ownData);
        }
    }
    void Fail(const Element& element, MgErr code, bool replaces) const {
        SetError(element, code, replaces);
        // Has to precede CopyToDuplicates, which reads the value through output. The program then
        // works on default data, not at an address from an earlier run.
        if (element.output) *element.output = element.ownData;
        if (element.ownData) TypeOf(element).ResetToDefaultData(element.ownData);
        CopyToDuplicates(element);
    }

    static void* Address(QxVariant* value) { return QxVariantGetDataPtr(value); }
    static void* Address(ExternalDataValueReferenceData& value) { return &value.data; }

    // False: the clump waits. The record then belongs to its next run, which may have begun.
    template <class T>
    bool Lock(DVRStore<T>* store, Element& element, MgErr* error) const {
        DVRStoreValue<T>* entry = nullptr;
        // The clump has waited and runs again, so the store is asked for the result and not for
        // another lock. No entry is handled as an invalid reference.
        if (element.State() == Element::kWaiting) {
            if (store) entry = store->LockedAfterWait(element.refnum, clump);
        } else if (store) {
            // Set before the call, because the next run may begin before Lock returns, and it goes
            // by this state. After kWaits nothing in the record may be touched here.
            element.SetState(Element::kWaiting);
            if (store->Lock(element.refnum, clump, element.state & Element::kReadOnly, &entry) == DVRStore<T>::kWaits)
                return false;
        }
        element.SetState(entry ? Element::kLocked : Element::kNotLocked);
        element.isLocked = 0;
        if (!entry) {
            Fail(element, *error = kErrReferenceInvalid, true);
        } else if (element.output && GetDataValueReferenceTypeCheckingEnabled() &&
                   !HasDVRType(entry->value, TypeOf(element))) {
            // The state stays kLocked although the element fails, so that the lock is given back
            // later.
            Fail(element, *error = kErrReferenceType, true);
        } else {
            if (element.output) *element.output = Address(entry->value);
            element.isLocked = element.output != nullptr;
            if (element.error) {
                // Clears an error left from an earlier run. The text is emptied through its length
                // alone.
                element.error->status = 0;
                element.error->code = 0;
                if (element.error->source) (*element.error->source)->cnt = 0;
            }
            CopyToDuplicates(element);
        }
        return true;
    }

    // Visits the references whose external code is told.
    template <class Visit>
    void ForEachWritten(int32_t first, int32_t step, Visit visit) const {
        DVRStores* const stores = GetDVRStoresOf(dataSpace);
        if (!stores || !stores->external.HasCallbacks()) return;
        for (int32_t i = first; i >= 0 && i < record.count; i += step) {
            const Element& element = record.elements[i];
            // Only the locked element of a chain passes, so a reference that occurs twice gets one
            // call.
            if (element.isDuplicate || element.State() != Element::kLocked || element.state & Element::kReadOnly ||
                element.referenceType != kExternalReference)
                continue;
            // The extra reference holds the entry while external code runs. If there is no entry,
            // visit gets null and reports kErrBadArg.
            auto* const entry = stores->external.AddRef(element.refnum);
            visit(element, entry ? &entry->value : nullptr);
            if (entry) stores->external.Release(entry);
        }
    }
};

bool IsReferenceType(const Element& element, const char* complaint) {
    if (element.referenceType <= kExternalReference) return true;
    DbgMsg(kDWarn) << complaint;
    return false;
}

template <class T>
void Unlock(DVRStore<T>& store, const Element& element, const QE* clump) {
    if (element.State() == Element::kLocked || element.State() == Element::kWaiting)
        store.Unlock(element.refnum, clump, element.State() == Element::kWaiting);
}

}  // namespace

// Locks the elements from record->next on. 0 means that the clump waits and has to call again with
// the same record; 1 means that all elements are handled, even if some failed. If the second of
// three waits, next stays 1, and the following call goes on there without asking for the first
// again.
uint32_t DataValueReferenceLock(DVRLockRecord* record, QE* clump, uint32_t* errorOut, uint32_t trace) {
    if (errorOut) *errorOut = 0;
    if (!record->isPrepared && record->count > 1) Prepare(*record);
    const Locker locker{*record, clump, trace};
    DVRStores* const stores = GetDVRStoresOf(clump->owner);
    MgErr error = kErrNone;
    for (; record->next < record->count; record->next++) {
        Element& element = record->elements[record->next];
        // Duplicates come before the element that is locked for them, which fills in their values
        // through CopyToDuplicates later.
        if (element.isDuplicate) {
            element.SetState(Element::kNotLocked);
            locker.SetError(element, kErrReferenceRepeated, true);
        } else if (!IsReferenceType(element, "Invalid erftype in LockRefForRefType")) {
            element.SetState(Element::kNotLocked);
            locker.Fail(element, error = kErrReferenceInvalid, true);
        } else if (element.referenceType == kExternalReference) {
            if (!locker.Lock(stores ? &stores->external : nullptr, element, &error)) return 0;
        } else if (!locker.Lock(stores ? &stores->internal : nullptr, element, &error)) {
            return 0;
        }
    }
    // With more than one element, errors are found only in the elements, and this stays 0.
    if (errorOut && record->count == 1) *errorOut = static_cast<uint32_t>(error);
    return 1;
}

void DataValueReferenceCancelLock(DVRLockRecord* record, QE* clump) {
    DVRStores* const stores = GetDVRStoresOf(clump->owner);
    // Goes over the elements whatever their state, and leaves the record as it is;
    // DataValueReferenceUnlock resets it.
    for (int32_t i = 0; stores && i < record->count; i++) {
        const Element& element = record->elements[i];
        if (element.refnum && IsReferenceType(element, "Invalid reftype in CancelLockRefForRefType"))
            stores->With(element.referenceType, [&](auto& store) { store.CancelLock(element.refnum, clump); });
    }
}

void DataValueReferenceUnlock(DVRLockRecord* record, QE* clump) {
    DVRStores* const stores = GetDVRStoresOf(clump->owner);
    // Runs against the order of locking. With three elements of which the second waits, next is 1:
    // elements 1 and 0 are given back, and 2 is only reset.
    for (int32_t i = record->count; i-- > 0;) {
        Element& element = record->elements[i];
        // References behind the one that it waits for haven't been asked for, whatever their state says.
        const bool wasAsked = i < record->next || (i == record->next && element.State() == Element::kWaiting);
        if (stores && wasAsked && IsReferenceType(element, "Invalid reftype in UnlockRefForRefType"))
            stores->With(element.referenceType, [&](auto& store) { Unlock(store, element, clump); });
        element.next = 0;
        element.isLocked = element.hasNext = element.isDuplicate = 0;
        element.SetState(Element::kNotLocked);
    }
    record->next = 0;
    // The refnums may differ in the next run, so it has to sort and chain again.
    record->isPrepared = record->hasDuplicates = 0;
}

void DataValueReferencePostLock(DVRLockRecord* record, QE* clump, uint32_t trace) {
    const Locker locker{*record, clump, trace};
    locker.ForEachWritten(0, 1, [&](const Element& element, ExternalDataValueReferenceData* value) {
        const MgErr err = !value ? MgErr{kErrBadArg} : value->postLock ? value->postLock(value) : MgErr{kErrNone};
        // Fail leaves the state at kLocked, so the reference still gets its preUnlock and is
        // unlocked in the end.
        if (err) locker.Fail(element, err, false);
    });
}

// Has to be called before DataValueReferenceUnlock, which resets the states that ForEachWritten
// goes by. It runs backwards, so the reference whose postLock came last has its preUnlock first.
void DataValueReferencePreUnlock(DVRLockRecord* record, QE* clump, uint32_t trace) {
    const Locker locker{*record, clump, trace};
    locker.ForEachWritten(record->count - 1, -1, [&](const Element& element, ExternalDataValueReferenceData* value) {
        const MgErr err = !value ? MgErr{kErrBadArg} : value->preUnlock ? value->preUnlock(value) : MgErr{kErrNone};
        if (err) locker.SetError(element, err, false);
    });
}

// Handles element 0 alone, without sorting or next. As in DataValueReferenceLock, 0 means that the
// clump waits and calls again.
uint32_t SingleExternalDataValueReferenceLock(DVRLockRecord* record, QE* clump, uint32_t* errorOut, uint32_t trace) {
    if (errorOut) *errorOut = 0;
    DVRStores* const stores = GetDVRStoresOf(clump->owner);
    MgErr error = stores ? kErrNone : MgErr{kErrBadArg};
    if (stores && !Locker{*record, clump, trace}.Lock(&stores->external, record->elements[0], &error)) return 0;
    if (errorOut) *errorOut = static_cast<uint32_t>(error);
    return 1;
}

void SingleExternalDataValueReferenceUnlock(DVRLockRecord* record, QE* clump) {
    if (DVRStores* const stores = GetDVRStoresOf(clump->owner)) Unlock(stores->external, record->elements[0], clump);
    // A state left at kWaiting would make the next Lock ask for the result of a wait instead of
    // locking.
    record->elements[0].SetState(Element::kNotLocked);
}
