// The header and the index of data logs, and how records are appended.
#include <algorithm>
#include <cstring>

#include "execsupp/DatalogPriv.h"
#include "mgcore/Endianizer.h"
#include "mgcore/FileBuffers.h"
#include "qxrt/Errors.h"
#include "tdcore/QXData.h"

namespace {

constexpr uint32_t kSlots = 128;
constexpr char kTag[] = {'D', 'T', 'L', 'G'};

// Takes the 7 bits of the record number that belong to the level. Record 300 is 2 * 128 + 44, so
// its slot is 44 at level 0 and 2 at level 1.
uint32_t SlotOf(uint64_t record, uint32_t level) {
    return record >> 7 * level & (kSlots - 1);
}

MgErr ReadWords(File file, uint64_t offset, uint32_t* words, size_t count) {
    size_t got;
    if (const MgErr err = FMSeek64(file, static_cast<int64_t>(offset), kFromStart)) return err;
    if (const MgErr err = ReadFromFile(file, words, count * 4, &got)) return err;
    GetSwappingEndianizer()->CopyRun(words, words, count, 4);
    return kErrNone;
}

// Swaps into a buffer of its own, so the caller's words stay as they are. count must not exceed
// kSlots, the size of that buffer.
MgErr WriteWords(File file, uint64_t offset, const uint32_t* words, size_t count) {
    uint32_t stored[kSlots];
    GetSwappingEndianizer()->CopyRun(words, stored, count, 4);
    if (const MgErr err = FMSeek64(file, static_cast<int64_t>(offset), kFromStart)) return err;
    return WriteToFile(file, stored, count * 4);
}

// Offsets in the index have 32 bits, so nothing that needs one may begin beyond UINT32_MAX. The
// position is left at the end, ready for the write that follows.
MgErr SeekEnd(File file, uint32_t* offset) {
    uint64_t end;
    if (const MgErr err = FGetEOF64(file, &end)) return err;
    if (end > UINT32_MAX) return kErrDatalogFull;
    *offset = static_cast<uint32_t>(end);
    return FMSeek64(file, static_cast<int64_t>(end), kFromStart);
}

// Records whose offsets stand in one index block of level 0.
struct Chunk {
    const uint8_t* bytes;
    size_t size;
    const uint32_t* sizes;
    uint32_t count;
};

// Appends the records and enters them into the tree below *block. A new block is made, and stored there, when the first
// record needs one.
MgErr WriteDatalogIndexLevel(File file, uint32_t level, uint32_t record, const Chunk& chunk, uint32_t* block,
                             bool* isNew) {
    // inBlock is how many records a block of this level covers, firstAtLevel the first record for
    // which the level exists: 16384 and 128 at level 1. At level 4 inBlock is 2^35, hence the 64
    // bits. Newness follows from the record number, not from what a slot holds, so a slot left
    // over from a failed write does not matter.
    const uint64_t inBlock = uint64_t{kSlots} << 7 * level, firstAtLevel = level ? inBlock >> 7 : 0;
    *isNew = record == firstAtLevel || record % inBlock == 0;
    if (*isNew) {
        const uint32_t empty[kSlots] = {};
        if (const MgErr err = SeekEnd(file, block)) return err;
        if (const MgErr err = WriteToFile(file, empty, sizeof empty)) return err;
    }
    if (level) {
        const uint64_t slot = uint64_t{*block} + 4 * SlotOf(record, level);
        uint32_t child;
        bool childIsNew;
        if (const MgErr err = ReadWords(file, slot, &child, 1)) return err;
        if (const MgErr err = WriteDatalogIndexLevel(file, level - 1, record, chunk, &child, &childIsNew)) return err;
        return childIsNew ? WriteWords(file, slot, &child, 1) : kErrNone;
    }
    uint32_t offsets[kSlots];
    if (const MgErr err = SeekEnd(file, &offsets[0])) return err;
    // Sizes 10, 20 and 5 at offset 1000 give 1000, 1010 and 1030. The last size is not added: the
    // last record may reach past the 32-bit limit, but must begin within it.
    for (uint32_t i = 1; i < chunk.count; i++)
        if (__builtin_add_overflow(offsets[i - 1], chunk.sizes[i - 1], &offsets[i])) return kErrDatalogFull;
    if (const MgErr err = WriteToFile(file, chunk.bytes, chunk.size)) return err;
    return WriteWords(file, uint64_t{*block} + 4 * SlotOf(record, 0), offsets, chunk.count);
}

// The level is worked out with the first new record included, so the tree grows just when that
// record no longer fits: record 128 is the first to need level 1. Only the header in memory
// changes here.
MgErr AppendChunk(File file, DatalogHeader* header, const Chunk& chunk) {
    uint32_t block = header->root;
    bool isNew;
    const uint32_t first = header->count, level = DatalogIndexLevels(first + 1);
    if (const MgErr err = WriteDatalogIndexLevel(file, level, first, chunk, &block, &isNew)) return err;
    if (isNew) {
        if (first)  // the old root becomes the first block below the new one
            if (const MgErr err = WriteWords(file, block, &header->root, 1)) return err;
        header->root = block;
    }
    header->count += chunk.count;
    return kErrNone;
}

}  // namespace

uint32_t DatalogIndexLevels(uint32_t count) {
    uint32_t levels = 0;
    // The last record's number decides, not the count: 128 records end at 127 and need no upper
    // level, 129 need one and 16385 two.
    for (uint32_t last = count - 1; last >= kSlots; last >>= 7) levels++;
    return levels;
}

MgErr WriteDatalogHeader(File file, const DatalogHeader& header) {
    uint8_t bytes[kDatalogHeaderSize];
    const uint32_t words[] = {header.format, header.count, header.root};
    std::memcpy(bytes, kTag, sizeof kTag);
    GetSwappingEndianizer()->CopyRun(words, bytes + sizeof kTag, 3, 4);
    if (const MgErr err = FMSeek64(file, 0, kFromStart)) return err;
    return WriteToFile(file, bytes, sizeof bytes);
}

MgErr ReadDatalogHeader(File file, DatalogHeader* header) {
    uint8_t bytes[kDatalogHeaderSize];
    size_t got;
    if (const MgErr err = FMSeek64(file, 0, kFromStart)) return err;
    if (const MgErr err = ReadFromFile(file, bytes, sizeof bytes, &got)) return err;
    if (std::memcmp(bytes, kTag, sizeof kTag)) return kErrNotADatalog;
    const Endianizer* const order = GetSwappingEndianizer();
    *header = {order->Get32(bytes + 4), order->Get32(bytes + 8), order->Get32(bytes + 12)};
    // The fields are filled in before the format is judged, so a caller can still see the format
    // of a log refused as too old or too new.
    if (header->format < 2) return kErrOlderFile;
    return header->format > GetRunningVersion() ? kErrNewerFile : MgErr{kErrNone};
}

// The header comes last: a log whose writing was cut short has all earlier records and none of the new ones, which a
// program writes once more.
MgErr AppendFixedRecords(File file, DatalogHeader* header, uint64_t dataStart, const uint8_t* bytes, size_t size,
                         uint32_t count) {
    // count must be at least 1, as size is divided by it to get the size of one record. After
    // three records of 8 bytes the next goes to dataStart + 24.
    if (count > UINT32_MAX - header->count) return kErrDatalogFull;
    // What a failed write has left behind the last record is written over.
    if (const MgErr err =
            FMSeek64(file, static_cast<int64_t>(dataStart + header->count * uint64_t{size / count}), kFromStart))
        return err;
    if (const MgErr err = WriteToFile(file, bytes, size)) return err;
    header->count += count;
    return WriteDatalogHeader(file, *header);
}

MgErr AppendDatalogRecords(File file, DatalogHeader* header, const uint8_t* bytes, uint32_t count,
                           const std::vector<uint32_t>& sizes) {
    if (count > UINT32_MAX - header->count) return kErrDatalogFull;
    const uint32_t root = header->root;
    for (uint32_t done = 0; done < count;) {
        // A chunk must not cross into another block of level 0, since its offsets are written in
        // one run. With 120 records in the log, 20 more go as 8 and 12, the second chunk with a
        // new block.
        Chunk chunk{bytes, 0, &sizes[done], std::min(count - done, kSlots - header->count % kSlots)};
        for (uint32_t i = 0; i < chunk.count; i++) chunk.size += chunk.sizes[i];
        if (const MgErr err = AppendChunk(file, header, chunk)) return err;
        bytes += chunk.size;
        done += chunk.count;
    }
    // All older records are found through the new root, so it must reach the disk before the header does.
    if (root != header->root && header->count > kSlots)
        if (const MgErr err = FFlush(file)) return err;
    return WriteDatalogHeader(file, *header);
}

MgErr FindIndexedRecord(File file, const DatalogHeader& header, uint32_t record, uint64_t* offset) {
    uint32_t at = header.root;
    // Each word read is the offset of the next block, and the last one that of the record. In a
    // log of 1000 records, record 300 takes slot 2 of the root, then slot 44. The log must not be
    // empty.
    for (uint32_t level = DatalogIndexLevels(header.count) + 1; level-- > 0;)
        if (const MgErr err = ReadWords(file, uint64_t{at} + 4 * SlotOf(record, level), &at, 1)) return err;
    *offset = at;
    return kErrNone;
}

MgErr ShrinkDatalogIndex(File file, DatalogHeader* header, uint32_t count) {
    const bool isIndexed = header->root && count;  // records of one size have no root
    uint32_t levels = isIndexed ? DatalogIndexLevels(header->count) : 0;
    // The records that stay all lie below slot 0 of each level that goes, so the root's first word
    // is the new root. Cutting 20000 records to 100 goes down two levels.
    for (const uint32_t wanted = count ? DatalogIndexLevels(count) : 0; levels > wanted; levels--)
        if (const MgErr err = ReadWords(file, header->root, &header->root, 1)) return err;
    if (!count) header->root = 0;
    header->count = count;
    return kErrNone;
}
