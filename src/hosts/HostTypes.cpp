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
    bool isKept = false;  // given out by itself: a host may use it longer than its VI lives
    int32_t wanted = 0;   // so many times a host has asked for it
};
struct HostTypes {
    std::mutex mutex;  // guards the rest
    std::map<const TDImp*, KeptType> handles;
    std::map<const TDImp*, std::vector<uint8_t>> records;
};
HostTypes& TheTypes() {
    static HostTypes& types = *new HostTypes;  // threads of a host may still run while the process ends
    return types;
}

}  // namespace

TDImpPtr TypeOfHost(HostTypeForm form, const void* type) {
    if (!type) return {};
    if (form == HostTypeForm::kRecord) return ConvertOldTDToTDR(type, 0, kHostRecordVersion);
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
    if (record.empty() && WriteOldTDRecord(shared, kHostRecordVersion, 0, &record)) record.clear();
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
