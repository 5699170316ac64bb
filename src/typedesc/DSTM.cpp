/*
 * Keeps two lists of typed values and computes where each value lies, in this process and on one
 * target platform at a time. An offset follows from the entry before it, so entries are laid out
 * in ascending order, either as they are appended or all together when a question names another
 * platform. Such a question therefore changes the map, while one without a layout reads the native
 * offsets, which are kept beside the others.
 */
#include "typedesc/DSTM.h"

#include <algorithm>
#include <new>

#include "mgcore/DebugStream.h"
#include "tdcore/ITargetPlatformAlignment.h"
#include "tdcore/TDContainer.h"

MgErr DSTM::Reserve(uint32_t count, bool second) {
    try {
        // A count beyond what a vector can hold throws length_error, not bad_alloc, and is
        // reported as lack of memory too.
        m_tables[second].entries.reserve(count);
    } catch (const std::exception&) {
        return kErrNoMemory;
    }
    return kErrNone;
}

MgErr DSTM::Append(uint32_t table, const TDImpPtr& type, uint32_t flags, uint32_t* index,
                   const ITargetPlatformAlignment* layout) {
    std::vector<DSTMEntry>& entries = m_tables[table].entries;
    if (index) *index = 0;
    try {
        // type may refer to an entry of this same table, as when an entry is copied within a map.
        // Growing the vector would leave that reference dangling, so the code below reads
        // entries.back().type.
        entries.push_back({type, 0, flags, 0});
    } catch (const std::bad_alloc&) {
        return kErrNoMemory;
    }
    const auto position = static_cast<uint32_t>(entries.size() - 1);
    LayoutEntry(table, position, layout);
    const uint64_t end =
        uint64_t{entries.back().offset} + (flags & DSTMEntry::kTakesNoSpace ? 0 : entries.back().type.DataSize());
    if (end > kMostValueSize) {  // further offsets would overflow, and their values overlap others
        entries.pop_back();
        return kErrNoMemory;
    }
    if (index) *index = position | (table ? kSecondTable : 0);
    return kErrNone;
}
MgErr DSTM::AddTD(const TDImpPtr& type, uint32_t flags, uint32_t* index, const ITargetPlatformAlignment* layout) {
    return Append(0, type, flags, index, layout);
}
MgErr DSTM::AddSecondTD(const TDImpPtr& type, uint32_t flags, uint32_t* index, const ITargetPlatformAlignment* layout) {
    return Append(1, type, flags, index, layout);
}

void DSTM::Compact() {
    for (Table& table : m_tables) table.entries.shrink_to_fit();
}

const DSTMEntry& DSTM::Invalid(uint32_t index) const {
    static const DSTMEntry invalid;
    // kNoValue has bit 30 set and so arrives here through the second table. It is a legitimate way
    // to say "none", and gets the entry without a type but no message.
    if (index == kNoValue) return invalid;
    if (m_tables[index & kSecondTable ? 1 : 0].entries.empty())
        DbgMsg(kDWarn) << "The DSTM failed to initialize properly!";
    else
        DbgMsg(kDWarn) << "Invalid index accessing DSTM! pos = " << (index & ~kSecondTable) << " m_size = " << Count();
    return invalid;
}
// The pointer is good only until the next entry is appended. Changing the type through it moves no
// offsets; that takes a Relayout.
DSTMEntry* DSTM::GetForChange(uint32_t index) {
    std::vector<DSTMEntry>& entries = m_tables[index & kSecondTable ? 1 : 0].entries;
    const uint32_t position = index & ~kSecondTable;
    return index != kNoValue && position < entries.size() ? &entries[position] : nullptr;
}

uint32_t DSTM::IndexAt(uint32_t offset) const {
    const std::vector<DSTMEntry>& entries = m_tables[0].entries;
    // The binary search needs offsets that never fall, which LayoutEntry provides by starting from
    // the previous one.
    const auto next = std::upper_bound(entries.begin(), entries.end(), offset,
                                       [](uint32_t wanted, const DSTMEntry& entry) { return wanted < entry.offset; });
    // Entries that take no space have the same offset as the next one.
    for (auto entry = next; entry != entries.begin();) {
        --entry;
        if (entry->flags & DSTMEntry::kTakesNoSpace || !entry->type) continue;
        // The last value that starts at or before the offset decides. If a value of 1 byte lies at
        // 792 and the next one at 800, then 792 finds the first, and 793 to 799 are padding and
        // give kNoValue.
        return offset - entry->offset < entry->type.DataSize() ? static_cast<uint32_t>(entry - entries.begin())
                                                               : kNoValue;
    }
    return kNoValue;
}

void DSTM::LayoutEntry(uint32_t table, uint32_t position, const ITargetPlatformAlignment* layout) {
    DSTMEntry& entry = m_tables[table].entries[position];
    const bool native = m_platform == kNativePlatform;
    uint32_t offset = 0, target = 0;
    if (position) {
        const DSTMEntry& previous = m_tables[table].entries[position - 1];
        offset = previous.offset;
        target = previous.targetOffset;
        if (!(previous.flags & DSTMEntry::kTakesNoSpace)) {
            offset += position == 1 && !table ? kHeaderSize : previous.type.DataSize();
            if (!native) target += previous.type.DataSize(layout);
        }
        // An entry that takes no space is not aligned: after a value of 1 byte at 792 it gets 793.
        // A value aligned to 8 that follows it still goes to 800.
        if (!(entry.flags & DSTMEntry::kTakesNoSpace)) {
            offset = entry.type.AlignOffset(offset);
            if (!native) target = entry.type.AlignOffset(target, layout);
        }
    }
    entry.offset = offset;
    entry.targetOffset = native ? offset : target;
}

void DSTM::Relayout(const ITargetPlatformAlignment* layout) {
    m_platform = layout->GetPlatformCode();
    for (uint32_t table = 0; table < 2; table++)
        for (uint32_t i = 0; i < m_tables[table].entries.size(); i++) LayoutEntry(table, i, layout);
}
void DSTM::Adapt(const ITargetPlatformAlignment* layout) {
    if (layout && layout->GetPlatformCode() != m_platform) Relayout(layout);
}

uint32_t DSTM::Offset(uint32_t index, const ITargetPlatformAlignment* layout) {
    // Get comes first so that a bad index is reported. The reference survives Adapt, which
    // rewrites the entries in place, and then shows the new offsets.
    const DSTMEntry& entry = Get(index);
    if (!GetForChange(index)) return kNoValue;
    Adapt(layout);
    return layout ? entry.targetOffset : entry.offset;
}

uint32_t DSTM::EndOf(uint32_t table, const ITargetPlatformAlignment* layout) {
    Adapt(layout);
    if (m_tables[table].entries.empty()) return 0;
    const DSTMEntry& last = m_tables[table].entries.back();
    return (layout ? last.targetOffset : last.offset) +
           (last.flags & DSTMEntry::kTakesNoSpace ? 0 : last.type.DataSize(layout));
}
uint32_t DSTM::DataSize(const ITargetPlatformAlignment* layout) {
    return EndOf(0, layout);
}
uint32_t DSTM::SecondDataSize(const ITargetPlatformAlignment* layout) {
    return EndOf(1, layout);
}
