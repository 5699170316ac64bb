#include "hosts/HostTypes.h"

#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <vector>

#include "typedesc/OldTD.h"
#include "typedesc/OldTDWalker.h"

namespace {

struct KeptType {
    TDImpPtr type;
    bool isKept = false;  // true: a host has the type by itself, and may use it longer than its VI exists
    int32_t wanted = 0;   // how many times a host has asked for it
};
struct HostTypes {
    std::mutex mutex;  // guards the other members
    std::map<const TDImp*, KeptType> handles;
    std::map<const TDImp*, std::vector<uint8_t>> records;
};
HostTypes& TheTypes() {
    // Never destroyed, since threads of a host may run while the process ends.
    static HostTypes& types = *new HostTypes;
    return types;
}

// The number of bytes from this place to the end of its record, if it is in one of ours. Hosts may step beyond the last
// type of a cluster.
size_t RoomAt(const void* place) {
    HostTypes& its = TheTypes();
    const std::lock_guard lock(its.mutex);
    const auto at = reinterpret_cast<uintptr_t>(place);
    for (const auto& one : its.records) {
        const auto start = reinterpret_cast<uintptr_t>(one.second.data());
        if (at >= start && at < start + one.second.size()) return start + one.second.size() - at;
    }
    return SIZE_MAX;
}

}  // namespace

TDImpPtr TypeOfHost(HostTypeForm form, const void* type) {
    if (!type) return {};
    if (form == HostTypeForm::kRecord) return ConvertOldTDToTDR(type, 0, kHostRecordVersion, RoomAt(type));
    return TDImpPtr(static_cast<TDImp*>(const_cast<void*>(type)));
}

const void* TypeForHost(HostTypeForm form, const TDImpPtr& type) {
    const TDImpPtr shared = type ? type.Canonical() : TDImpPtr();
    if (!shared) return nullptr;
    HostTypes& its = TheTypes();
    const std::lock_guard lock(its.mutex);
    KeptType& handle = its.handles[shared.Get()];
    handle.type = shared;
    handle.isKept = true;
    if (form == HostTypeForm::kHandle) return shared.Get();
    std::vector<uint8_t>& record = its.records[shared.Get()];
    if (record.empty()) {
        if (WriteOldTDRecord(shared, kHostRecordVersion, 0, &record)) record.clear();
        // Ends with an empty record, for hosts that step beyond the last one.
        if (!record.empty()) record.insert(record.end(), 2, 0);
    }
    return record.empty() ? nullptr : record.data();
}

const void* NewTypeHandle(const TDImpPtr& type) {
    const TDImpPtr shared = type ? type.Canonical() : TDImpPtr();
    if (!shared) return nullptr;
    HostTypes& its = TheTypes();
    const std::lock_guard lock(its.mutex);
    KeptType& handle = its.handles[shared.Get()];
    handle.type = shared;
    handle.wanted++;
    return shared.Get();
}
MgErr ReleaseTypeHandle(const void* type) {
    HostTypes& its = TheTypes();
    const std::lock_guard lock(its.mutex);
    const auto found = its.handles.find(static_cast<const TDImp*>(type));
    if (found == its.handles.end() || !found->second.wanted) return kErrBadArg;
    if (!--found->second.wanted && !found->second.isKept) its.handles.erase(found);
    return kErrNone;
}

void ForgetHostTypes() {
    HostTypes& its = TheTypes();
    const std::lock_guard lock(its.mutex);
    its.handles.clear();
    its.records.clear();
}
