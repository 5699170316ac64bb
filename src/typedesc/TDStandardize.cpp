// Converts old type records between native and standard order. Some parts of stored records have the opposite order,
// and keep it: the range of fixed-point numbers, and the element types of data value references and FIFOs.
#include <algorithm>

#include "qxrt/TypeRecords.h"
#include "tdcore/QXData.h"
#include "typedesc/OldTD.h"
#include "typedesc/OldTDWalker.h"

namespace {

OldTDWalker::Order OrderFor(int32_t direction) {
    return direction == kOldTDToNative ? OldTDWalker::kToNative : OldTDWalker::kToStandard;
}

}  // namespace

MgErr StandardizeOldTD(void* record, int32_t direction, uint32_t version, size_t available) {
    if (!record) return kErrBadArg;
    auto* start = static_cast<uint8_t*>(record);
    const uint8_t* limit = start + std::min(available, kLargestOldTD);
    const OldTDWalker::Order order = OrderFor(direction);
    if (!OldTDWalker(version, order, true).Walk(start, limit)) return kErrBadFlattened;
    return OldTDWalker(version, order).Walk(start, limit) ? kErrNone : kErrBadFlattened;
}

MgErr StandardizeOldOMId(void* id, size_t available, int32_t direction, uint32_t version) {
    if (!id) return kErrBadArg;
    auto* start = static_cast<uint8_t*>(id);
    const OldTDWalker::Order order = OrderFor(direction);
    size_t size;
    if (!OldTDWalker(version, order, true).WalkOMId(start, start + available, &size)) return kErrBadFlattened;
    return OldTDWalker(version, order).WalkOMId(start, start + available, &size) ? kErrNone : kErrBadFlattened;
}

size_t OldOMIdSize(const void* id, size_t available, uint32_t version) {
    const auto* start = static_cast<const uint8_t*>(id);
    size_t size = 0;
    return id && OldTDWalker(version).WalkOMId(start, start + available, &size) ? size : 0;
}

extern "C" MgErr TDStandardize(void* td, int32_t direction) {
    return StandardizeOldTD(td, direction, kRunningVersion);
}
