/*
 * Times the reading, writing and bulk copying of big-endian values against plain loops with memcpy
 * and byte swaps. A buffer holds the bytes, while a reader or writer with the swapping endianizer
 * turns each value around; CopyRun does this for a whole array at once.
 */
#include "mgcore/BinData.h"

#include <bit>
#include <cstring>
#include <string>
#include <vector>

#include "Bench.h"
#include "mgcore/MemoryManager.h"

namespace {
constexpr size_t kMillion = 1000000;
}

// Ours is slower: the position in the buffer is stored in memory, where other readers of the buffer find it, so that
// each value waits for the one before (1 ns).
BENCH(BinDataRead, "a million big-endian int32, one by one") {
    // Each element is swapped to 0x04030201 when read; the unsigned sums wrap, which is well
    // defined.
    const std::vector<uint32_t> bytes(kMillion, 0x01020304);
    bench.Ours([&] {
        MemInputBuf buffer(bytes.data(), kMillion * 4);
        BinDataReader in(&buffer, GetSwappingEndianizer());
        uint32_t sum = 0;
        for (size_t i = 0; i < kMillion; i++) sum += in.Read<uint32_t>();
        Keep(sum);
    });
    bench.Against("memcpy and swap with a check", [&] {
        const char* next = reinterpret_cast<const char*>(bytes.data());
        const char* end = next + kMillion * 4;
        uint32_t sum = 0;
        for (size_t i = 0; i < kMillion && end - next >= 4; i++, next += 4) {
            uint32_t value;
            std::memcpy(&value, next, 4);
            sum += __builtin_bswap32(value);
            // Hands over the sum in every round, where our loop does so once at the end.
            Keep(sum);
        }
    });
}

BENCH(BinDataWrite, "ten million big-endian int32 into a growing handle") {
    bench.Ours([] {
        HandleOutputBuf buffer(0);
        BinDataWriter out(&buffer, GetSwappingEndianizer());
        // Writes 40 MB in all, starting from a buffer of size 0, so its growth is part of the
        // time.
        for (size_t i = 0; i < 10 * kMillion; i++) out.Write(static_cast<uint32_t>(i));
        AutoDSHandle<> handle(buffer.ReleaseHandle(true));
        Keep(*handle);
    });
    bench.Against("std::string::append", [] {
        std::string out;
        for (size_t i = 0; i < 10 * kMillion; i++) {
            const uint32_t value = __builtin_bswap32(static_cast<uint32_t>(i));
            out.append(reinterpret_cast<const char*>(&value), 4);
        }
        Keep(out);
    });
}

BENCH(EndianizerRun, "a million doubles into big-endian order") {
    const std::vector<double> values(kMillion, 1.5);
    // All three loops write to this one array, allocated before the timing.
    std::vector<double> stored(kMillion);
    bench.Ours([&] {
        GetSwappingEndianizer()->CopyRun(values.data(), stored.data(), kMillion, 8);
        Keep(stored);
    });
    bench.Against("a loop that swaps", [&] {
        // Swaps the bits as an integer, with no numeric conversion: 1.5 is 0x3FF8000000000000 and
        // becomes 0x000000000000F83F.
        for (size_t i = 0; i < kMillion; i++)
            stored[i] = std::bit_cast<double>(__builtin_bswap64(std::bit_cast<uint64_t>(values[i])));
        Keep(stored);
    });
    bench.Against("std::memcpy, which swaps nothing", [&] {
        std::memcpy(stored.data(), values.data(), kMillion * 8);
        Keep(stored);
    });
}
