/*
 * Adds up the bytes of a data space by walking both tables of its type map and sorting each entry
 * into a column by its flags.
 */
#include "execsys/ProgramMemory.h"

#include "execsys/Above.h"
#include "execsys/DataSpace.h"
#include "typedesc/DSTM.h"

static uint64_t& ColumnOf(uint32_t flags, ProgramMemory* stats) {
    switch (flags & 0xE0000) {
        case 0:
            return stats->stateful;
        case 0x20000:
            return stats->invariant;
        case 0x80000:
        case 0xA0000:
            return stats->padding;
        // Flags of 0x4C000 land here and count as unstructured; 0x44000 has just one of the two
        // lower bits and counts as structured.
        default:
            return (flags & 0xC000) == 0xC000 ? stats->unstructured : stats->structured;
    }
}

ProgramMemory GetProgramMemory(const DataSpace& space, bool isDeep) {
    ProgramMemory stats;
    const DSTM& types = *space.Header()->typeMap;
    stats.blocks = 1;
    stats.stateful = sizeof(DSHeader);
    const auto add = [&](uint32_t index) {
        const DSTMEntry& entry = types.Get(index);
        const uint8_t* const value = entry.flags & DSTMEntry::kTakesNoSpace ? nullptr : space.Value(index);
        if (!entry.type || !value) return;
        uint32_t blocks = 0;
        // A shallow count takes the size of the type alone and leaves blocks at 0.
        ColumnOf(entry.flags, &stats) += isDeep ? MemoryOfValue(entry.type, value, &blocks) : entry.type.DataSize();
        stats.blocks += blocks;
    };
    for (uint32_t i = 1; i < types.Count(); i++) add(i);  // entry 0 is the header
    // A clone that shares its invariant values leaves them out, so they aren't counted again for
    // it.
    const bool ownsShared = !space.IsClone() || !space.Header()->sharesInvariant;
    for (uint32_t i = 0; ownsShared && i < types.SecondCount(); i++) add(i | DSTM::kSecondTable);
    return stats;
}
