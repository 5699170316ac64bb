/*
 * Measures the basic operations on type descriptors: interning, counting references, asking for
 * sizes and offsets, reading a saved list of types and looking up entries of a map. Each is set
 * against a plain structure such as a vector, a shared_ptr or a set behind a mutex, or against the
 * same call on new types. A Types object is declared first in each benchmark, directly or through
 * Interning, so that the type manager is still held when the references declared after it are
 * released.
 */
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <unordered_set>
#include <vector>

#include "Bench.h"
#include "Types.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/ServiceRegistry.h"
#include "tdcore/TD80ReadWrite.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDUtility.h"
#include "tdcore/TypeManager.h"
#include "typedesc/DSTM.h"

namespace {

// Adding a million gives numbers below 10,000 seven digits that begin with 100: "cluster" and 5
// make "cluster1000005". TypeListRead depends on this when it renames the types.
std::string Name(const char* what, int number) {
    return what + std::to_string(1000000 + number);
}

TDImpPtr Point(int number) {
    return MakeClusterTD(Name("point", number).c_str())
           << GetFloat64TDR() << MakeNumericTD(kTCInt32, "x") << MakeStringTD("label");
}

// Divides the work among so many threads.
template <class Work>
void Spread(int threads, Work work) {
    std::vector<std::thread> all;
    // The million is divided, not repeated: 8 threads do 125,000 each. A remainder is dropped, so
    // 3 threads would do 999,999 in all. Each thread has its own copy of work.
    for (int i = 0; i < threads; i++) all.emplace_back([work, threads] { work(1000000 / threads); });
    for (std::thread& thread : all) thread.join();
}

// Interning with classes of the standard library.
struct LockedSet {
    // Hash and Equal look at the content of the types, not at their addresses, so a type built
    // separately finds its equal in the set.
    struct Hash {
        size_t operator()(const TDImpPtr& type) const { return type->Hash(); }
    };
    struct Equal {
        bool operator()(const TDImpPtr& a, const TDImpPtr& b) const { return a->IsEqual(*b); }
    };
    TDImpPtr Find(const TDImpPtr& type) {
        const std::lock_guard lock(mutex);
        // The type must be in the set, as the result of find isn't compared with end. The
        // reference is copied while the lock is held.
        return *types.find(type);
    }
    std::mutex mutex;
    std::unordered_set<TDImpPtr, Hash, Equal> types;
};

void Interning(Bench& bench, int threads) {
    const Types running;
    std::vector<TDImpPtr> types, held;
    LockedSet set;
    for (int i = 0; i < 10000; i++) {
        types.push_back(Point(i));
        // The canonical types are held during the measurement, so the look-ups find them instead
        // of making new ones.
        held.push_back(types.back().Canonical());
        set.types.insert(held.back());
    }
    bench.Ours([&] {
        Spread(threads, [&](int count) {
            // All threads start at type 0 and go through the types in the same order, so they
            // often ask for the same ones at about the same time.
            for (int i = 0; i < count; i++) Keep(types[i % types.size()].Canonical().Get());
        });
    });
    bench.Against("unordered_set and mutex", [&] {
        Spread(threads, [&](int count) {
            for (int i = 0; i < count; i++) Keep(set.Find(types[i % types.size()]).Get());
        });
    });
}

}  // namespace

BENCH(TypeInterning1, "a million look-ups among 10000 types") {
    Interning(bench, 1);
}
BENCH(TypeInterning8, "the same from 8 threads") {
    Interning(bench, 8);
}

BENCH(TypeReference, "a million copies of a reference, and their release") {
    const Types running;
    std::thread([] {}).join();  // otherwise the process has only one thread, and counts without atomic operations
    const TDImpPtr type = GetInt32TDR();
    const std::shared_ptr<int> other = std::make_shared<int>(1);
    bench.Ours([&] {
        // The temporary reference lives until the end of the statement, so each turn makes one
        // copy and releases it.
        for (int i = 0; i < 1000000; i++) Keep(TDImpPtr(type).Get());
    });
    bench.Against("shared_ptr", [&] {
        for (int i = 0; i < 1000000; i++) Keep(std::shared_ptr<int>(other).get());
    });
}

BENCH(TypeDataSize, "a million times the size of a cluster of 50 elements") {
    const Types running;
    TDWMultiContainer cluster = MakeClusterTD();
    // Bytes and doubles alternate, beginning with a byte, so the size isn't just a multiple of one
    // element's size.
    for (int i = 0; i < 50; i++) cluster << (i % 2 ? GetFloat64TDR() : GetUInt8TDR());
    const TDImpPtr type = cluster.Canonical();
    const std::vector<uint32_t> sizes(50, 8);
    bench.Ours([&] {
        for (int i = 0; i < 1000000; i++) Keep(type.DataSize());
    });
    bench.Against("a vector's element", [&] {
        for (int i = 0; i < 1000000; i++) Keep(sizes[i % 50]);
    });
}

// Ours is slower: it is a call that checks whether the type is a cluster, and whether its offsets are known.
BENCH(TypeOffset, "a million offsets in a cluster of 50 elements") {
    const Types running;
    TDWMultiContainer cluster = MakeClusterTD();
    for (int i = 0; i < 50; i++) cluster << (i % 2 ? GetFloat64TDR() : GetUInt8TDR());
    const TDImpPtr type = cluster.Canonical();
    const std::vector<uint32_t> offsets(50, 8);
    bench.Ours([&] {
        // Goes through the elements 0 to 49 again and again.
        for (int i = 0; i < 1000000; i++) Keep(type.EltOffset(i % 50));
    });
    bench.Against("a vector's element", [&] {
        for (int i = 0; i < 1000000; i++) Keep(offsets[i % 50]);
    });
}

// 2500 clusters, each with a different number, and two types that all of them use.
BENCH(TypeListRead, "5000 types that were read before") {
    const Types running;
    PersistTDData persist(GetRunningVersion());
    TMTypeList list;
    for (int i = 0; i < 2500; i++)
        list.Append(MakeClusterTD(Name("cluster", i).c_str())
                    << MakeNumericTD(kTCInt32, Name("field", i).c_str()) << GetStringTDR() << GetFloat64TDR());
    AutoDSHandle<> flat;
    FlattenListOfTypes(persist, list, nullptr, flat.Var(), false);
    const std::string known(reinterpret_cast<char*>(*flat), DSGetHandleSize(flat.Get()));
    const auto read = [&](const std::string& bytes) {
        TMTypeList types;
        // A failed read would end early and look fast, so it stops the program instead.
        if (UnFlattenListOfTypesFromBuffer(persist, bytes.data(), bytes.size(), types, nullptr, false)) std::abort();
        Keep(types.Count());
        return types;
    };
    // Keeps the types of the list alive, so each measured read meets types that are already known.
    const TMTypeList held = read(known);
    bench.Ours([&] { read(known); });
    int turn = 0;
    bench.Against("types never seen before", [&] {
        std::string fresh = known;
        // The replacement must be as long as "100", since the lengths of the names in the record
        // aren't changed; this holds for the first 899 runs. In the first run "cluster1000005"
        // becomes "cluster1010005", and the next run uses 102.
        const std::string names = std::to_string(++turn + 100);  // in place of "100"
        for (size_t at = 0; (at = fresh.find("100", at)) != std::string::npos; at += 3) fresh.replace(at, 3, names);
        read(fresh);
    });
}

// Ours is slower: it determines which of two tables contains the entry, and checks that it exists.
BENCH(TypeMapLookup, "a million entries of a data space map") {
    const Types running;
    DSTM map;
    uint32_t index;
    // The same type is added a thousand times, and index is overwritten each time; the loop below
    // counts through the entries itself.
    for (int i = 0; i < 1000; i++) map.AddTD(GetInt32TDR(), 0, &index);
    const std::vector<DSTMEntry> entries(1000);
    bench.Ours([&] {
        for (uint32_t i = 0; i < 1000000; i++) Keep(DSTMGetTD(map, i % 1000)->offset);
    });
    bench.Against("a vector's element", [&] {
        for (uint32_t i = 0; i < 1000000; i++) Keep(entries[i % 1000].offset);
    });
}
