// Resources that one element uses at a time, or several that only look. An element that can't have the resource waits
// in the scheduler; no thread stands still for it.
#include "execsys/UnitAccess.h"

#include <algorithm>
#include <new>
#include <vector>

#include "execsys/DSHeader.h"
#include "execsys/ExecSystem.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QuietLock.h"

struct alignas(64) UnitAccessRecord {  // threads that use different records don't share a cache line
    static constexpr uint32_t kActive = FourCC("UACC"), kInactive = FourCC("UANA");

    std::atomic<uint32_t> tag{kActive};  // tells a record from other memory; read without the mutex
    bool isShared = false;
    ThMutex mutex = nullptr;
    QE* owner = nullptr;       // the element that has the resource; when it is shared, one of them
    std::vector<QE*> sharers;  // the other elements that share the resource
    ExecQ waiting;
    bool counts = false;
    // An element that has the resource, for each further time that it asked; only used with counts.
    std::vector<const QE*> repeats;

    bool IsOf(const QE* element) const {
        return element && (owner == element || std::find(sharers.begin(), sharers.end(), element) != sharers.end());
    }
};

namespace {

enum Answer : int32_t { kGranted = 0, kWaits = 1, kNotDone = 3, kCancelled = 4 };
constexpr uint8_t kWantsShared = 0x80;  // a bit in the call state of a waiting element

bool IsRecord(const UnitAccessRecord* record) {
    if (record && (record->tag == UnitAccessRecord::kActive || record->tag == UnitAccessRecord::kInactive)) return true;
    DbgMsg(kDWarn) << "bad Unit Access Record pointer " << (record ? record->tag.load() : 0) << " ("
                   << DbgFmtPtr(record) << ")";
    return false;
}

// Gives the resource to the elements at the front of the queue that only want to share it. True when the given element
// was among them. Elements for which there is no memory go on waiting.
bool LetSharersIn(UnitAccessRecord& record, const QE* element) {
    bool isIn = false;
    while (record.waiting.Count()) {
        try {
            record.sharers.push_back(nullptr);
        } catch (const std::bad_alloc&) {
            break;
        }
        record.sharers.pop_back();
        QE* const next = record.waiting.DeqUnprotected(kWantsShared);
        if (!next) break;
        next->callState &= static_cast<uint8_t>(~kWantsShared);
        record.sharers.push_back(next);
        if (next == element)
            isIn = true;
        else
            EnQRunQ(next);
    }
    return isIn;
}

void HandOver(UnitAccessRecord& record) {
    QE* const next = record.waiting.DeqUnprotected();
    record.owner = next;
    record.isShared = next && next->callState & kWantsShared;
    if (!next) return;
    next->callState &= static_cast<uint8_t>(~kWantsShared);
    EnQRunQ(next);
    if (record.isShared) LetSharersIn(record, nullptr);
}

Answer Acquire(UnitAccessRecord& record, QE* element, bool shared) {
    const bool isAborted = element->rAction;  // the program of an aborted element runs on to its end
    if (record.IsOf(element)) {
        if (!shared && record.isShared && !isAborted) {
            // The element would wait for itself.
            if (record.owner != element || !record.sharers.empty()) return kNotDone;
            record.isShared = false;
        }
        if (record.counts) record.repeats.push_back(element);
        return kGranted;
    }
    if (isAborted) return kGranted;
    if (!record.owner) {
        record.owner = element;
        record.isShared = shared;
        return kGranted;
    }
    if (shared) element->callState |= kWantsShared;
    record.waiting.EnQUnprotected(element);
    return shared && record.isShared && LetSharersIn(record, element) ? kGranted : kWaits;
}

bool Release(UnitAccessRecord& record, const QE* element) {
    if (!element && !record.isShared) element = record.owner;
    if (!record.IsOf(element)) return false;
    const auto repeat = std::find(record.repeats.begin(), record.repeats.end(), element);
    if (repeat != record.repeats.end()) {
        record.repeats.erase(repeat);
    } else if (record.owner != element) {
        std::erase(record.sharers, element);
    } else if (!record.sharers.empty()) {
        record.owner = record.sharers.back();
        record.sharers.pop_back();
    } else {
        HandOver(record);
    }
    return true;
}

Answer Cancel(UnitAccessRecord& record, QE* element) {
    if (!element || !record.waiting.RemQUnprotected(element)) return kNotDone;
    element->callState &= static_cast<uint8_t>(~kWantsShared);
    EnQRunQ(element);
    if (record.isShared) LetSharersIn(record, nullptr);
    return kCancelled;
}

void WakeAll(UnitAccessRecord& record) {
    while (QE* const element = record.waiting.DeqUnprotected()) {
        element->callState &= static_cast<uint8_t>(~kWantsShared);
        EnQRunQ(element);
    }
}

}  // namespace

UnitAccessRecord* NewUnitAccessRecord() {
    auto* record = new (std::nothrow) UnitAccessRecord;
    if (record && !ThMutexCreate(&record->mutex, "UnitRights")) return record;
    delete record;
    return nullptr;
}
UnitAccessRecord* NewCountingUnitAccessRecord() {
    UnitAccessRecord* const record = NewUnitAccessRecord();
    if (record) record->counts = true;
    return record;
}
void DisposeUnitAccessRecord(UnitAccessRecord* record) {
    if (!IsRecord(record)) return;
    ThMutexDestroy(record->mutex);
    record->tag = 0;
    delete record;
}

void SetUnitAccessActive(UnitAccessRecord* record, int32_t on) {
    if (!IsRecord(record)) return;
    const ThMutexScope lock(record->mutex);
    record->tag = on ? UnitAccessRecord::kActive : UnitAccessRecord::kInactive;
    WakeAll(*record);
    record->owner = nullptr;
    record->sharers.clear();
    record->repeats.clear();
    record->isShared = false;
}

UnitTrial TryUnit(UnitAccessRecord* record, QE* element) {
    const ThMutexScope lock(record->mutex);
    if (record->owner) return record->owner == element && record->sharers.empty() ? kUnitHadIt : kUnitOfOthers;
    record->owner = element;
    record->isShared = false;
    return element ? kUnitNowHasIt : kUnitHadIt;
}
bool HasUnit(UnitAccessRecord* record, const QE* element) {
    const ThMutexScope lock(record->mutex);
    return record->IsOf(element);
}
bool ReleaseUnit(UnitAccessRecord* record, const QE* element) {
    const ThMutexScope lock(record->mutex);
    return Release(*record, element);
}

int32_t UnitAccess(UnitAccessRecord* record, QE* element, int32_t function) {
    if (!IsRecord(record)) return kNotDone;
    const QuietLock lock(record->mutex);
    if (record->tag != UnitAccessRecord::kActive) return kNotDone;
    switch (function) {
        case kUnitCancel:
            return Cancel(*record, element);
        case kUnitAcquire:
        case kUnitAcquireShared:
            return Acquire(*record, element, function == kUnitAcquireShared);
        case kUnitRelease:
            Release(*record, element);
            return kNotDone;
        default:
            DbgMsg(kDWarn) << "bad fn in UnitAccess";
            return kNotDone;
    }
}
