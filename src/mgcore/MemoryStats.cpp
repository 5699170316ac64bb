// The system's figures about memory, and operations on plain bytes.
#include <unistd.h>

#include <cstdio>
#include <cstring>

#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManagerPriv.h"

namespace {

// Taken when the library is loaded; the heap grows from here.
const char* const gFirstBreak = static_cast<const char*>(sbrk(0));

// Reads numbers from a file with lines "Name: number kB". Missing ones keep their values. False without the file.
struct Figure {
    // A sscanf pattern with a single %llu. Its blank matches any run of spaces, so "MemTotal:
    // %llu" reads 16384 from "MemTotal:       16384 kB".
    const char* format;
    // sscanf writes here only when the whole pattern matches, so the caller's starting value
    // serves as the default.
    unsigned long long* value;
};
template <size_t kCount>
bool ReadFigures(const char* path, const Figure (&figures)[kCount]) {
    std::FILE* file = std::fopen(path, "re");
    if (!file) return false;
    char line[256];
    // A line of more than 255 characters arrives in pieces, and each piece is matched as if it
    // were a line.
    while (std::fgets(line, sizeof line, file)) {
        for (const Figure& figure : figures)
            if (std::sscanf(line, figure.format, figure.value) == 1) break;
    }
    std::fclose(file);
    return true;
}

// True means only that the status file could be opened. A caller that needs the figure must also
// check whether its value has changed.
bool ReadOwnStatus(const Figure& figure) {
    char path[32];
    std::snprintf(path, sizeof path, "/proc/%d/status", getpid());
    return ReadFigures(path, {figure});
}

}  // namespace

// All results are in kB. The first two pointers must be valid, the last two may be null. On an
// error total is 0 and the other results aren't written.
MgErr ReadProcMemInfo(double* total, double* available, double* commitLimit, double* commitHeadroom) {
    *total = 0;
    unsigned long long memTotal = 0, limit = 0, committed = 0, memAvailable = 0, vmSize = 0;
    if (!ReadFigures("/proc/meminfo", {{"MemTotal: %llu", &memTotal},
                                       {"CommitLimit: %llu", &limit},
                                       {"Committed_AS: %llu", &committed},
                                       {"MemAvailable: %llu", &memAvailable}}) ||
        !memTotal || !ReadOwnStatus({"VmSize: %llu", &vmSize}))
        return kErrBadArg;
    *total = static_cast<double>(memTotal);
    if (memAvailable) {
        *available = static_cast<double>(memAvailable);
    } else {  // for old kernels
        // The constant 31.0 makes this floating-point arithmetic, so a negative result stays
        // negative and becomes 0 below instead of wrapping. With limit 3200, vmSize 320 and
        // committed 1000 it gives 98880 / 32 - 1000 = 2090.
        const double estimate = (31.0 * limit - vmSize) / 32 - committed;
        *available = estimate > 0 ? estimate : 0;
    }
    if (commitLimit) *commitLimit = static_cast<double>(limit);
    // Both figures are unsigned and the committed memory can exceed the limit, so they are
    // compared before they are subtracted.
    if (commitHeadroom) *commitHeadroom = limit > committed ? static_cast<double>(limit - committed) : 0;
    return kErrNone;
}

// Converts the kB to bytes. When the figures can't be read, both results keep their old values.
MgErr GetLinuxMemoryInfo(uint64_t* total, uint64_t* available) {
    if (!total || !available) return kErrNoMemory;
    double totalKb, availableKb;
    if (const MgErr err = ReadProcMemInfo(&totalKb, &availableKb, nullptr, nullptr)) return err;
    *total = static_cast<uint64_t>(totalKb * 1024);
    *available = static_cast<uint64_t>(availableKb * 1024);
    return kErrNone;
}

void FillMemStats(MemStatsRecord* record) {
    *record = {};
    // A fallback: how far the program break has moved since gFirstBreak was taken. The resident
    // size replaces it if the status file has one.
    record->totAllocSize = static_cast<uint64_t>(static_cast<const char*>(sbrk(0)) - gFirstBreak);
    unsigned long long residentKb = 0;
    ReadOwnStatus({"VmRSS: %llu", &residentKb});
    if (residentKb) record->totAllocSize = residentKb * 1024;
    if (const MgErr err = GetLinuxMemoryInfo(&record->totPhysSize, &record->totFreeSize))
        DbgMsg(kDWarnInternal) << "GetLinuxMemoryInfo() failed with error : " << (err == 1 ? 2 : 42);
}

// The figures are filled in whatever the check of the chains answers; its result is only passed
// on.
MgErr DSMemStats(MemStatsRecord* record) {
    const MgErr err = MemCheck();
    FillMemStats(record);
    return err;
}
MgErr AZMemStats(MemStatsRecord* record) {
    return DSMemStats(record);
}

// Lets callers pass null for figures they don't want. The cast cuts the value to the width of the
// target.
template <class To, class From>
static void StoreIf(To* to, From value) {
    if (to) *to = static_cast<To>(value);
}

MgErr DSMemStats2(uint64_t* totFreeSize, uint64_t* maxFreeSize, int64_t* freeBlocks, uint64_t* totAllocSize,
                  uint64_t* maxAllocSize, int64_t* count1, int64_t* count2, int64_t* count3, uint32_t* physHigh,
                  uint32_t* physLow, uint32_t* reserved1, uint32_t* reserved2) {
    MemStatsRecord stats;
    const MgErr err = DSMemStats(&stats);
    StoreIf(totFreeSize, stats.totFreeSize);
    StoreIf(maxFreeSize, stats.maxFreeSize);
    StoreIf(freeBlocks, stats.freeBlocks);
    StoreIf(totAllocSize, stats.totAllocSize);
    StoreIf(maxAllocSize, stats.maxAllocSize);
    StoreIf(count1, stats.counts[0]);
    StoreIf(count2, stats.counts[1]);
    StoreIf(count3, stats.counts[2]);
    // The size is split into two halves of 32 bits. 5 GB, which is 0x140000000, gives 1 here and
    // 0x40000000 in physLow, where the cast drops the upper half.
    StoreIf(physHigh, stats.totPhysSize >> 32);
    StoreIf(physLow, stats.totPhysSize);
    StoreIf(reserved1, stats.reserved[0]);
    StoreIf(reserved2, stats.reserved[1]);
    return err;
}

MgErr DSMemStatsSlow(uint64_t out[3]) {
    out[0] = out[1] = out[2] = 0;
    return kErrNone;
}
int64_t DSMaxMem() {
    return 0;
}
int64_t AZMaxMem() {
    return 0;
}

// With a size of 0 the pointer isn't used, so it may then be null. The same holds for the next two
// functions.
void ClearMem(void* p, size_t size) {
    if (size) std::memset(p, 0, size);
}
// The source comes first, in contrast to memmove. The two ranges may overlap.
void MoveBlock(const void* src, void* dst, size_t size) {
    if (size) std::memmove(dst, src, size);
}
int32_t BlockCmp(const void* a, const void* b, size_t size) {
    return size ? std::memcmp(a, b, size) : 0;
}

// In parts of 64 bytes, which fit into registers.
void SwapBlock(void* a, void* b, size_t size) {
    auto *first = static_cast<uint8_t*>(a), *second = static_cast<uint8_t*>(b);
    uint8_t part[64], other[64];
    for (; size >= sizeof part; size -= sizeof part, first += sizeof part, second += sizeof part) {
        std::memcpy(part, first, sizeof part);
        std::memcpy(other, second, sizeof part);
        std::memcpy(first, other, sizeof part);
        std::memcpy(second, part, sizeof part);
    }
    // The last 0 to 63 bytes need only one buffer. Of 150 bytes, two rounds of the loop swap 128,
    // and 22 are left for here.
    std::memcpy(part, first, size);
    std::memcpy(first, second, size);
    std::memcpy(second, part, size);
}
