/*
 * Times two lookups in the engine's lists of objects: whether an address belongs to an object,
 * asked by several threads at once, and which object has a given name. The counterpart is a
 * std::set with the same keys, under a shared_mutex where threads compete.
 */
#include <set>
#include <shared_mutex>
#include <thread>
#include <vector>

#include "../tdcore/Types.h"
#include "Bench.h"
#include "execsupp/RefObjList.h"
#include "execsupp/RefObjectPtrValidityChecker.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/Strings.h"
#include "tdcore/TDRefnumImp.h"

namespace {

constexpr int kThreads = 4, kLookups = 200000, kObjects = 2000;

// Returns only after all threads are joined, so they can hold look by reference. They call it at
// the same time, so it has to bear that.
template <class Look>
void OnEveryThread(Look look) {
    std::vector<std::thread> threads;
    for (int t = 0; t < kThreads; ++t)
        threads.emplace_back([&look] {
            // 7919 and 2000 have no common factor, so the indices jump about (0, 1919, 1838) but
            // reach each object once in 2000 steps, 100 times per thread.
            for (size_t i = 0; i < kLookups; ++i) look(i * 7919 % kObjects);
        });
    for (std::thread& thread : threads) thread.join();
}

}  // namespace

BENCH(RefObjectIsAlive, "4 threads ask 200000 times each whether an address is one of 2000") {
    // Only the addresses of the elements matter. The vector must keep its size while both sets
    // point into it.
    std::vector<uint64_t> objects(kObjects);
    RefObjectPtrValidityChecker checker;
    std::set<const void*> set;
    std::shared_mutex mutex;
    RefObjPtrSetInit(&checker);
    for (const uint64_t& object : objects) {
        RefObjPtrSetInsert(&checker, &object);
        set.insert(&object);
    }
    bench.Ours([&] { OnEveryThread([&](size_t i) { Keep(checker.ValidateRefObjectPtr(&objects[i])); }); });
    bench.Against("set under shared_mutex", [&] {
        OnEveryThread([&](size_t i) {
            const std::shared_lock hold(mutex);
            Keep(set.count(&objects[i]));
        });
    });
    for (const uint64_t& object : objects) RefObjPtrSetRemove(&checker, &object);
    RefObjPtrSetUninit(&checker);
}

BENCH(FindRefObj, "finds 2000 instruments by their names") {
    const Types types;
    InitRefObjList(false);
    const TDImpPtr type = NewRefnumTDOfKind(kRefnumVisa);
    std::vector<LStrHandle> names(kObjects);
    std::set<std::string> set;
    for (int i = 0; i < kObjects; i++) {
        // 10007 is a prime above kObjects, so the numbers 0, 7919, 5831 and so on are all
        // different, and so are the names.
        const std::string name = "TCPIP0::instrument" + std::to_string(i * 7919 % 10007) + "::INSTR";
        CToLHStr(name.c_str(), &names[static_cast<size_t>(i)]);
        set.insert(name);
    }
    bench.Ours([&] {
        for (LStrHandle name : names) {
            RefObject* object;
            FindRefObjTDR(*name, &object, type, kDefaultRefObjOwner);
            Keep(object);
        }
    });
    // Half of our time goes into comparing names without regard to case.
    bench.Against("set of strings, case-sensitive and without a lock", [&] {
        for (LStrHandle name : names)
            Keep(set.count(std::string(reinterpret_cast<char*>((*name)->str), static_cast<size_t>((*name)->cnt))));
    });
    for (LStrHandle name : names) DSDisposeHandle(reinterpret_cast<UHandle>(name));
    UnInitRefObjList();
}
