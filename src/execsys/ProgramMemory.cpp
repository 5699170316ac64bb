#include "execsys/ProgramMemory.h"

#include "execsys/DataSpace.h"
#include "mgcore/MemoryManager.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDKinds.h"
#include "typedesc/DSTM.h"

static void Add(MemorySize* to, const MemorySize& more) {
    to->bytes += more.bytes;
    to->blocks += more.blocks;
}
// What a value owns beyond its own bytes.
static MemorySize OwnedBy(const TDImpPtr& type, const void* data, int32_t depth) {
    constexpr int32_t kDeepest = 64;
    MemorySize owned;
    if (!type || !data || depth > kDeepest || type.IsFixedSize()) return owned;
    if (type.IsCluster()) {
        const QXDataPtr cluster{type, const_cast<void*>(data)};
        for (int32_t i = 0; i < int32_t(type.NumElts()); i++) {
            const QXDataPtr element = cluster.Element(i);
            Add(&owned, OwnedBy(element.type, element.data, depth + 1));
        }
    } else if (type.IsArray() || type.IsString()) {
        const UHandle handle = *static_cast<const UHandle*>(data);
        if (!handle) return owned;
        owned = {uint64_t(DSGetHandleSize(handle)), 1};
        if (!type.IsArray() || GetEltTDRFromContainer(type).IsFixedSize()) return owned;
        const QXDataPtr array{type, const_cast<void*>(data)};
        for (int32_t i = 0, count = array.ArrayElementCount(); i < count; i++) {
            const QXDataPtr element = array.Element(i);
            Add(&owned, OwnedBy(element.type, element.data, depth + 1));
        }
    }
    return owned;
}
MemorySize DeepSizeOf(const TDImpPtr& type, const void* data) {
    MemorySize all = OwnedBy(type, data, 0);
    Add(&all, {type ? type.DataSize() : 0, 1});
    return all;
}

ProgramMemory GetProgramMemory(const DataSpace& space, bool isDeep) {
    ProgramMemory stats;
    const DSTM& types = *space.Header()->typeMap;
    uint64_t placed = sizeof(DSHeader);
    stats.blocks = 1;
    const auto visit = [&](uint32_t index, bool isShared) {
        const DSTMEntry& entry = types.Get(index);
        const uint8_t* const value = entry.flags & DSTMEntry::kTakesNoSpace ? nullptr : space.Value(index);
        if (!entry.type || !value) return;
        const MemorySize size = isDeep ? DeepSizeOf(entry.type, value) : MemorySize{entry.type.DataSize(), 1};
        stats.blocks += size.blocks - 1;
        if (!isShared) placed += entry.type.DataSize();
        const uint16_t code = entry.type.TypeCode();
        const bool isRoom = code == kTCBlock || code == kTCVoidBlock || code == kTCAlignedBlock;
        uint64_t& total = isShared               ? stats.invariant
                          : isRoom               ? stats.unstructured
                          : code == kTCTypeBlock ? stats.structured
                                                 : stats.stateful;
        total += size.bytes;
    };
    for (uint32_t i = 0; i < types.Count(); i++) visit(i, false);
    const bool ownsShared = !space.IsClone() || !space.Header()->sharesInvariant;
    for (uint32_t i = 0; ownsShared && i < types.SecondCount(); i++) visit(i | DSTM::kSecondTable, true);
    stats.stateful += sizeof(DSHeader);
    stats.padding = space.Size() > placed ? space.Size() - placed : 0;
    return stats;
}
