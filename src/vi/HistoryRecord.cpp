/*
 * Rewrites the head of a revision history in place, from 40 big-endian bytes to a record of 64 in
 * the machine's order. The handle therefore grows by 24 bytes: 100 become 124.
 */
#include "vi/HistoryRecord.h"

#include <cstddef>
#include <cstring>

#include "mgcore/Endianizer.h"
#include "mgcore/MemoryManager.h"

namespace {

// Big-endian:
//   0 u32 version | 4 u32 | 8 u32 revision | 12 unused | 16 u32 | 20 u16 x 4 | 28 unused | 36 u32 | 40
constexpr size_t kSavedSize = 40;

struct HistoryRecord {
    uint32_t version, word, revision, unused;
    uint64_t first;
    uint32_t flags;
    uint16_t words[4];
    uint32_t unused2;
    uint64_t second, third;
    uint32_t last;  // the last word of version 1
    uint32_t unused3;
};
// The record is copied as raw bytes, so its layout has to be exactly this.
static_assert(sizeof(HistoryRecord) == 64 && offsetof(HistoryRecord, words) == 28 &&
              offsetof(HistoryRecord, last) == 56);

template <class T>
T Read(const uint8_t* saved) {
    T value;
    std::memcpy(&value, saved, sizeof value);
    return ReverseBytes(value);
}

}  // namespace

MgErr ConvertHistoryResource(UHandle history) {
    const size_t size = history ? static_cast<size_t>(DSGetHandleSize(history)) : 0;
    if (size < kSavedSize) return kErrBadArg;
    uint8_t saved[kSavedSize];
    // Copied out before the handle is resized, which may move the block, and before its contents
    // are overwritten.
    std::memcpy(saved, *history, kSavedSize);
    if (const MgErr err = DSSetHandleSize(history, size + sizeof(HistoryRecord) - kSavedSize)) return err;
    HistoryRecord record = {};
    record.version = Read<uint32_t>(saved);
    record.word = Read<uint32_t>(saved + 4);
    record.revision = Read<uint32_t>(saved + 8);
    record.flags = Read<uint32_t>(saved + 16);
    for (int i = 0; i < 4; i++) record.words[i] = Read<uint16_t>(saved + 20 + 2 * i);
    // Up to version 1 this word keeps the byte order it was saved in; from version 2 on it is
    // reversed like the others.
    std::memcpy(&record.last, saved + 36, 4);
    if (record.version > 1) record.last = Read<uint32_t>(saved + 36);
    // Clears the whole block, so what followed the saved head isn't kept: behind the record there
    // are zeros.
    std::memset(*history, 0, size + sizeof record - kSavedSize);
    std::memcpy(*history, &record, sizeof record);
    return kErrNone;
}
