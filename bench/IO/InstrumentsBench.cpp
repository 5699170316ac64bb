/*
 * Times calls to instruments, and the lists of their names, against the driver's own functions or
 * standard containers. In the VISA benchmarks a Laboratory supplies the instrument: our side goes
 * through its refnum, while the other uses the session behind it or a plain map. Setting up, such
 * as opening, mapping a window or a first write, happens before the timed lambdas, which rely on
 * it.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <shared_mutex>
#include <thread>
#include <unordered_map>

#include "Bench.h"
#include "IO/GpibLibrary.h"
#include "IO/Instruments.h"
#include "IO/TagList.h"

namespace {
// Lets a test fixture be used as an ordinary local object. The empty TestBody makes the class
// concrete, as googletest declares it pure virtual, and the using declarations make members of the
// fixture public.
struct Laboratory : InstrumentTest {
    void TestBody() override {}
    using InstrumentTest::Instrument;
    using InstrumentTest::m_visa;
    using InstrumentTest::types;
    // Opens the instrument and then asks its refnum for the session, which the direct calls need.
    // The result is 0 if no session was written.
    ViSession Open(RefObject* refnum) {
        RefObject* out = nullptr;
        uint32_t session = 0;
        VisaOpen(refnum, 0, 0, &types, 0, &out, false);
        VCookieToSesn(refnum, &session);
        return session;
    }
};

// Calls work with 0 to 7, each on a thread of its own, and returns after all have ended. Work may
// therefore capture locals of the caller by reference.
void InThreads(const std::function<void(int)>& work) {
    std::vector<std::thread> threads;
    for (int i = 0; i < 8; i++) threads.emplace_back(work, i);
    for (std::thread& thread : threads) thread.join();
}
}  // namespace

BENCH(VisaSessions, "8 threads look up the session of an instrument each, 200,000 times") {
    constexpr int kTimes = 200000;
    Laboratory lab;
    std::vector<RefObject*> refnums;
    std::unordered_map<const RefObject*, ViSession> sessions;
    std::shared_mutex mutex;
    for (int i = 0; i < 8; i++) {
        RefObject* refnum = nullptr;
        // Instrument i gets session 1000 + i, and thread i asks for that one alone. The threads
        // thus share the table and its lock, but not an entry.
        VNewSesnCore(*LongText("instrument " + std::to_string(i)), ViSession(1000 + i), &refnum, lab.m_visa);
        refnums.push_back(refnum);
        sessions[refnum] = ViSession(1000 + i);
    }
    bench.Ours([&] {
        InThreads([&](int i) {
            for (int n = 0; n < kTimes; n++) {
                ViSession session;
                VRefnumToSesn(refnums[size_t(i)], lab.m_visa, &session);
                Keep(session);
            }
        });
    });
    bench.Against("unordered_map under a shared_mutex", [&] {
        InThreads([&](int i) {
            for (int n = 0; n < kTimes; n++) {
                // The map isn't changed after the setup, so readers never wait for a writer; what
                // they share is the lock's own counter.
                const std::shared_lock hold(mutex);
                Keep(sessions.find(refnums[size_t(i)])->second);
            }
        });
    });
}

// Reads the same number of bytes from one instrument on both sides: into a string through the
// refnum, and into a plain buffer through the session. The string and the buffer are kept from one
// read to the next.
static void BenchReads(Bench& bench, uint32_t size, int times) {
    Laboratory lab;
    RefObject* const refnum = lab.Instrument("TCPIP0::zeros::INSTR");
    const ViSession session = lab.Open(refnum);
    LongText data;
    std::vector<uint8_t> buffer(size);
    bench.Ours([&] {
        for (int i = 0; i < times; i++) {
            VisaAsyncRecord record{};
            uint32_t count = 0;
            VisaRead(refnum, data.Var(), size, &count, &record, &lab.types, 0);
            Keep(count);
        }
    });
    bench.Against("viRead", [&] {
        for (int i = 0; i < times; i++) {
            uint32_t count = 0;
            Visa().viRead(session, buffer.data(), size, &count);
            Keep(count);
        }
    });
}
BENCH(VisaLongReads, "reads of 64 MB") {
    // 64 << 20 is 67,108,864 bytes, so a turn moves 256 MB on each side.
    BenchReads(bench, 64 << 20, 4);
}
// Ours is slower by 40 ns: it looks up the refnum, keeps it alive, and resizes the string.
BENCH(VisaShortReads, "a million reads of 16 bytes") {
    BenchReads(bench, 16, 1000000);
}

BENCH(VisaPeeks, "10 million peeks into a window") {
    constexpr int kTimes = 10000000;
    Laboratory lab;
    RefObject* const refnum = lab.Instrument("PXI0::1::INSTR");
    const ViSession session = lab.Open(refnum);
    // The peeks below need this window, so it is mapped before anything is timed.
    VisaMapAddress(refnum, 1, 0, 16, 0, nullptr, &lab.types, 0);
    // The driver's function takes an address rather than an offset. It reads at byte 4 as ours
    // does, and the alignment makes that a proper address for 32 bits.
    alignas(8) uint8_t memory[16] = {};
    bench.Ours([&] {
        for (int i = 0; i < kTimes; i++) {
            uint32_t value;
            VisaPeekXX(refnum, 4, &value, 7);
            Keep(value);
        }
    });
    // Ours also checks that the window is still mapped and contains the address: 3 ns.
    bench.Against("viPeek32", [&] {
        for (int i = 0; i < kTimes; i++) {
            uint32_t value;
            Visa().viPeek32(session, memory + 4, &value);
            Keep(value);
        }
    });
}

// Ours is slower by 55 ns: it looks up the board, and compares the device's settings with those of this write. On a bus
// a kilobyte takes thousands of times as long.
BENCH(GpibWrites, "100,000 writes of 1 KB to a device") {
    constexpr int kTimes = 100000;
    LoadTestLibrary("libzd4882.so");
    const LongText text(std::string(1024, 'x'));
    GPIBNodeRecord record{};
    // A first write outside the timing, so that the timed ones find the device already in use.
    TradGPIBWrite(0, 5, text.Get(), -1, 0, nullptr, &record);
    // A library that is already in the process isn't loaded again by dlopen, so the call reaches
    // the copy in use.
    reinterpret_cast<void (*)()>(dlsym(dlopen("libzd4882.so", RTLD_NOW), "GpibStopLog"))();
    bench.Ours([&] {
        for (int i = 0; i < kTimes; i++) TradGPIBWrite(0, 5, text.Get(), -1, 0, nullptr, &record);
    });
    bench.Against("ibwrt", [&] {
        for (int i = 0; i < kTimes; i++) Gpib().ibwrt(100, (*text)->str, 1024);
    });
}

BENCH(TagNames, "filtering and sorting 10,000 names") {
    std::vector<std::string> names;
    // The product wraps at 32 bits before the remainder is taken, which scatters the names: 0, 1
    // and 2 give device0, device35761 and device4226. Names in rising order would make sorting too
    // easy.
    for (uint32_t i = 0; i < 10000; i++) names.push_back("device" + std::to_string(i * 2654435761u % 100000));
    // Held to the end of the benchmark, and so during all timed runs, which take place inside
    // Against.
    const TagListLock hold;
    const TagListFilter filter{kTagFirstPlivex, -1, 0x3000};
    TagList* const list = FindOrMakeTagList(filter, "bench", true);
    bench.Ours([&] {
        // Filled again in each turn; otherwise every turn but the first would sort a list that is
        // already in order.
        list->entries.clear();
        for (const std::string& name : names) list->entries.push_back({name, -1, 0x1001});
        list->Sort();
        list->ApplyFilter(false, filter);
        Keep(list->Visible().size());
    });
    // Ours compares names without regard to case, and filters them.
    bench.Against("std::sort", [&] {
        // A copy, so that names stays unsorted for the next turn and for our side.
        std::vector<std::string> copy = names;
        std::sort(copy.begin(), copy.end());
        Keep(copy.front());
    });
}
