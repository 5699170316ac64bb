// Measurement files in memory, with the stand-in library of the tests.
#include <gtest/gtest.h>

#include <dlfcn.h>

#include <thread>
#include <unordered_map>

#include "Bench.h"
#include "data/Arrays.h"
#include "kvrf/KVRFService.h"
#include "kvrf/KvsNode.h"
#include "kvrf/Nodes.h"
#include "kvrf/Waveforms.h"
#include "qxrt/Arrays.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDMeasureData.h"
#include "typedesc/Table.h"

namespace {

struct Files {
    void* const library = dlopen((BuiltFolder() + "../tests/libkvrf.so").c_str(), RTLD_NOW);
    const OpenTable table;
    const MgErr started = StartService(GetKVSFileAPIService());
    DSTM types;
    LongText group{"group"};
    const int32_t strings = Index(MakeArrayTD(1, GetStringTDR()));

    int32_t Index(const TDImpPtr& type) { return static_cast<int32_t>(AddType(types, type)); }
    uint32_t Open() const {
        uint32_t refnum = 0;
        KVSFileOpenInMem(nullptr, 0, &refnum);
        return refnum;
    }
    void Write(uint32_t file, int32_t type, const void* value) {
        if (KVSFileWrite(file, value, &types, type, nullptr, nullptr, strings, group.Var(), 0)) abort();
    }
    void Read(uint32_t file, int32_t type, void* value) {
        if (KVSFileRead(file, value, &types, type, group.Var(), nullptr, nullptr, nullptr, strings, 0, nullptr, nullptr,
                        nullptr, 0))
            abort();
    }
};
Files& All() {
    static auto* const files = new Files;
    return *files;
}

}  // namespace

BENCH(KvrfWrite, "64 MB of doubles as a channel") {
    static const auto* const numbers = new PlainArray<double>({8 << 20}, std::vector<double>(8 << 20, 1.5));
    bench.Ours([] {
        static const int32_t type = All().Index(GetFloat64ArrayTDR());
        const uint32_t file = All().Open();
        All().Write(file, type, const_cast<PlainArray<double>*>(numbers)->Var());
        KVSFileCloseInMem(file, nullptr, 0);
    });
    bench.Against("the library alone", [] {
        const uint32_t file = All().Open();
        uint64_t channel;
        const uint64_t id = KVRFRefnumToFileId(file);
        KvsObjCreateOrGetExA("/'group'/'channel'", 2, id, &channel);
        KvsObjRawSet(10, 8 << 20, numbers->Elts(), id, channel);
        KvsFileBufFlush(0, id);
        KVSFileCloseInMem(file, nullptr, 0);
    });
}

BENCH(KvrfReadConverted, "10 million int16 as doubles") {
    static uint32_t file;
    static const int32_t shorts = All().Index(GetInt16ArrayTDR()), doubles = All().Index(GetFloat64ArrayTDR());
    PlainArray<int16_t> numbers({10000000}, std::vector<int16_t>(10000000, 7));
    file = All().Open();
    All().Write(file, shorts, numbers.Var());
    bench.Ours([] {
        PlainArray<double> read;
        All().Read(file, doubles, read.Var());
    });
    bench.Against("the same read, then a plain loop", [] {
        PlainArray<int16_t> read;
        All().Read(file, shorts, read.Var());
        PlainArray<double> converted;
        NumericArrayResizeNoInit(kTCFloat64, 1, converted.Var(), 10000000);
        for (size_t i = 0; i < 10000000; i++) converted.Elts()[i] = read.Elts()[i];
        Keep(converted.Elts());
    });
}

BENCH(KvrfReadDigital, "a million samples of 64 lines") {
    static uint32_t file;
    static const int32_t table = All().Index(MakeDigitalTableTD()), rows = All().Index(MakeArrayTD(2, GetUInt8TDR()));
    PlainArray<uint8_t> states({64, 1000000}, std::vector<uint8_t>(64000000, 1));
    file = All().Open();
    All().Write(file, rows, states.Var());
    bench.Ours([] {
        KvsDigitalTable read = {};
        All().Read(file, table, &read);
        DSDisposeHandle(read.data);
    });
    bench.Against("the same read as rows, then a transposition in blocks", [] {
        PlainArray<uint8_t> read(2);
        All().Read(file, rows, read.Var());
        std::vector<uint8_t> turned(64000000);
        for (size_t first = 0; first < 1000000; first += 64)
            for (size_t line = 0; line < 64; line++)
                for (size_t i = first; i < first + 64; i++) turned[i * 64 + line] = read.Elts()[line * 1000000 + i];
        Keep(turned.data());
    });
}

namespace {
constexpr int kNodes = 100000;
void EmptyNodes(uint32_t file) {
    for (int i = 0; i < kNodes; i++) RunKvsNode(kLeaveKvsBuffer, [&](qxKvsFileLock& lock) { lock.LockRefnum(file); });
}
struct PlainLocks {
    std::mutex mutex;
    std::unordered_map<uint32_t, std::mutex> files;
    void Use(uint32_t file) {
        for (int i = 0; i < kNodes; i++) {
            std::mutex* found;
            {
                const std::lock_guard hold(mutex);
                found = &files[file];
            }
            const std::lock_guard hold(*found);
            Keep(found);
        }
    }
} gPlain;
template <class Work>
void OnEightThreads(Work work) {
    std::vector<std::thread> threads;
    for (uint32_t i = 0; i < 8; i++) threads.emplace_back([=] { work(i); });
    for (std::thread& thread : threads) thread.join();
}
}  // namespace

// Ours is slower: it counts the users of the library and of a file's lock, so that neither disappears during a call.
// This takes the lock of the look-up twice, which matters with eight threads.
BENCH(KvrfNode, "100,000 nodes that do nothing with one file") {
    static const uint32_t file = All().Open();
    bench.Ours([] { EmptyNodes(file); });
    bench.Against("a look-up and a lock", [] { gPlain.Use(1); });
}
BENCH(KvrfNodes, "the same on 8 files from 8 threads") {
    static uint32_t files[8];
    for (uint32_t& file : files) file = All().Open();
    bench.Ours([] { OnEightThreads([](uint32_t i) { EmptyNodes(files[i]); }); });
    bench.Against("a look-up and a lock", [] { OnEightThreads([](uint32_t i) { gPlain.Use(i); }); });
}
