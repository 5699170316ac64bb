// The map of a data space: which type each value has, and where it lies. Values are addressed by a type index: a
// position in the first table, or in the second, which describes another area, with bit 30 set. All ones: no value.
//
// Who owns a map fills it in order of the indices and serialises its use: a question about another target platform than
// the last one lays the map out anew.
#pragma once
#include <vector>

#include "tdcore/TDImpPtr.h"

struct DSTMEntry {
    static constexpr uint32_t kTakesNoSpace = 8;  // the only flag that the map itself reads

    TDImpPtr type;  // must come first: the address of an entry is also used as that of a type reference
    uint32_t offset = 0;
    uint32_t flags = 0;
    uint32_t targetOffset = 0;
};

class DSTM {
public:
    static constexpr uint32_t kNoValue = 0xFFFFFFFF, kSecondTable = 0x40000000;
    // The size of the data space's header, its first value, whatever its type says.
    static constexpr uint32_t kHeaderSize = 792;

    MgErr Reserve(uint32_t count, bool second = false);
    // Appends an entry and gives it an offset. kErrNoMemory without memory, or when the area would become too large.
    MgErr AddTD(const TDImpPtr& type, uint32_t flags, uint32_t* index,
                const ITargetPlatformAlignment* layout = nullptr);
    MgErr AddSecondTD(const TDImpPtr& type, uint32_t flags, uint32_t* index,
                      const ITargetPlatformAlignment* layout = nullptr);
    // Appends an entry with the type and flags of another one, from this map or another.
    MgErr AddEntryCopy(const DSTMEntry& entry, uint32_t* index, const ITargetPlatformAlignment* layout = nullptr) {
        return AddTD(entry.type, entry.flags, index, layout);
    }
    MgErr AddSecondEntryCopy(const DSTMEntry& entry, uint32_t* index,
                             const ITargetPlatformAlignment* layout = nullptr) {
        return AddSecondTD(entry.type, entry.flags, index, layout);
    }
    void Compact();  // frees the room for further entries

    uint32_t Count() const { return static_cast<uint32_t>(m_tables[0].entries.size()); }
    uint32_t SecondCount() const { return static_cast<uint32_t>(m_tables[1].entries.size()); }
    uint32_t SummaryFlags() const { return m_tables[0].summary; }
    uint32_t SecondSummaryFlags() const { return m_tables[1].summary; }
    void SetSummaryFlags(uint32_t flags) { m_tables[0].summary = flags; }
    void AddSecondSummaryFlags(uint32_t flags) { m_tables[1].summary |= flags; }

    // An index out of range is reported, and gets an entry without a type.
    const DSTMEntry& Get(uint32_t index) const {
        const std::vector<DSTMEntry>& entries = m_tables[index & kSecondTable ? 1 : 0].entries;
        const uint32_t position = index & ~kSecondTable;
        return position < entries.size() ? entries[position] : Invalid(index);
    }
    DSTMEntry* GetForChange(uint32_t index);  // null for an index out of range
    // The index of the value at the offset, in the first table; kNoValue: none.
    uint32_t IndexAt(uint32_t offset) const;
    // The offset of a value; all ones when there is none. layout null: that of this process.
    uint32_t Offset(uint32_t index, const ITargetPlatformAlignment* layout = nullptr);
    uint32_t DataSize(const ITargetPlatformAlignment* layout = nullptr);  // the end of the last value
    uint32_t SecondDataSize(const ITargetPlatformAlignment* layout = nullptr);
    void Relayout(const ITargetPlatformAlignment* layout);

private:
    const DSTMEntry& Invalid(uint32_t index) const;
    struct Table {
        uint32_t summary = 0;  // unused here; the owner keeps flags in it
        std::vector<DSTMEntry> entries;
    };
    MgErr Append(uint32_t table, const TDImpPtr& type, uint32_t flags, uint32_t* index,
                 const ITargetPlatformAlignment* layout);
    void LayoutEntry(uint32_t table, uint32_t position, const ITargetPlatformAlignment* layout);
    void Adapt(const ITargetPlatformAlignment* layout);  // computes all offsets again, if the platform is another one
    uint32_t EndOf(uint32_t table, const ITargetPlatformAlignment* layout);

    Table m_tables[2];
    uint32_t m_platform = kNativePlatform;
    static constexpr uint32_t kNativePlatform = 'u' | 'x' << 8 | '6' << 16 | '4' << 24;
};

// The entry at an index, never null. For code that uses its address as that of a type reference.
inline const DSTMEntry* DSTMGetTD(const DSTM& map, uint32_t index) {
    return &map.Get(index);
}
// The type at an index. The null type without a map, and for kNoValue.
inline const TDImpPtr& TypeAt(const DSTM* types, uint32_t index) {
    return types && index != DSTM::kNoValue ? types->Get(index).type : GetNullTDR();
}
