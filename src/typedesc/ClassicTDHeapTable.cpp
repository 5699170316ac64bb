#include "typedesc/ClassicTDHeapTable.h"

#include <algorithm>

#include "mgcore/Endianizer.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/QXExcept.h"
#include "typedesc/OldTD.h"

ClassicTDHeapTable::ClassicTDHeapTable(UHandle block, uint32_t version) {
    const size_t size = block ? DSGetHandleSize(block) : 0;
    const auto take = [&](uint64_t offset) {  // reads a word, and converts it to native order in place
        if (offset + 4 > size) ThrowMgErr(kErrPastEnd, "an old table of types");
        const uint32_t value = GetSwappingEndianizer()->Get32(*block + offset);
        __builtin_memcpy(*block + offset, &value, sizeof value);
        return value;
    };
    const uint64_t header = take(8), table = take(header + 104);
    const uint32_t count = take(table);
    if (count > (size - table - 4) / 4) ThrowMgErr(kErrPastEnd, "an old table of types");
    std::vector<uint32_t> offsets(count);
    for (uint32_t i = 0; i < count; i++) offsets[i] = take(table + 4 + uint64_t{4} * i);

    std::vector<uint32_t> records = offsets;  // each record once, in the order of the block
    std::sort(records.begin(), records.end());
    records.erase(std::unique(records.begin(), records.end()), records.end());
    for (size_t i = 0; i < records.size(); i++) {
        // A record must not reach into the next one, which would be converted twice.
        const size_t end = i + 1 < records.size() ? records[i + 1] : size;
        if (end > size || records[i] > end ||
            StandardizeOldTD(*block + records[i], kOldTDToNative, version, end - records[i]))
            ThrowMgErr(kErrPastEnd, "an old type in a table");
    }
    m_types.reserve(count);
    for (const uint32_t offset : offsets) m_types.push_back(*block + offset);
}
