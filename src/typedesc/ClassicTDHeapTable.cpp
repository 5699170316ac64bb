#include "typedesc/ClassicTDHeapTable.h"

#include <unordered_set>

#include "mgcore/Endianizer.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/QXExcept.h"
#include "typedesc/OldTD.h"

ClassicTDHeapTable::ClassicTDHeapTable(UHandle block, uint32_t version) {
    const size_t size = block ? DSGetHandleSize(block) : 0;
    const auto take = [&](uint64_t offset) {  // a word, which is native from then on
        if (offset + 4 > size) ThrowMgErr(kErrPastEnd, "an old table of types");
        const uint32_t value = GetSwappingEndianizer()->Get32(*block + offset);
        __builtin_memcpy(*block + offset, &value, sizeof value);
        return value;
    };
    const uint64_t header = take(8), table = take(header + 104);
    const uint32_t count = take(table);
    if (count > (size - table - 4) / 4) ThrowMgErr(kErrPastEnd, "an old table of types");
    m_types.reserve(count);
    std::unordered_set<uint32_t> converted;
    for (uint32_t i = 0; i < count; i++) {
        const uint32_t offset = take(table + 4 + uint64_t{4} * i);
        if (uint64_t{offset} + 4 > size) ThrowMgErr(kErrPastEnd, "an old table of types");
        uint8_t* record = *block + offset;
        if (converted.insert(offset).second && StandardizeOldTD(record, kOldTDToNative, version, size - offset))
            ThrowMgErr(kErrPastEnd, "an old type in a table");
        m_types.push_back(record);
    }
}
