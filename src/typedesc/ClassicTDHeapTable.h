// The types of VIs that old versions saved: a block of old type records (OldTD.h) and the table of where they lie.
//
//   8: u32 offset A of the header | A + 104: u32 offset B of the table | B: i32 count, then the records' u32 offsets
#pragma once
#include <vector>

#include "mgcore/MgTypes.h"

class ClassicTDHeapTable {
public:
    // Converts the block to native order in place, so it can only be used once. The caller still owns it. Throws
    // kErrPastEnd for a damaged block.
    ClassicTDHeapTable(UHandle block, uint32_t version);

    int32_t Count() const { return static_cast<int32_t>(m_types.size()); }
    const uint8_t* operator[](int32_t index) const { return m_types[static_cast<size_t>(index)]; }

private:
    std::vector<uint8_t*> m_types;
};
