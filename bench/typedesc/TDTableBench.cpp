/*
 * Compares looking up fixed types by index with finding them in a hash map under a shared lock, on
 * one thread and on eight. The first benchmark to run sets up the application and the services and
 * fills the map; the next finds the map filled and skips this. After that the map is only read.
 */
#include "typedesc/TDTable.h"

#include <filesystem>
#include <mutex>
#include <shared_mutex>
#include <thread>
#include <unordered_map>
#include <vector>

#include "Bench.h"
#include "appcore/QXMGAppInterface.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/PathManager.h"
#include "mgcore/ServiceRegistry.h"
#include "tdcore/TypeManager.h"

namespace {

constexpr int32_t kFirst = 9, kEntries = 64;  // all these entries exist
constexpr int kCalls = 1000000;

// Takes a plain function pointer, so the work can't capture and uses only globals and constants.
void OnThreads(int threads, void (*work)()) {
    std::vector<std::thread> all;
    for (int i = 0; i < threads; i++) all.emplace_back(work);
    for (std::thread& thread : all) thread.join();
}

std::shared_mutex gMutex;
std::unordered_map<int32_t, TDImpPtr> gMap;

void FixedTypes(Bench& bench, int threads) {
    if (gMap.empty()) {
        // Two levels above the program: from /b/bench/run this gives /b/standins/qxrt.
        const auto folder =
            std::filesystem::read_symlink("/proc/self/exe").parent_path().parent_path() / "standins/qxrt";
        MGSetApp(GetQXMGAppInterface());
        MGSetAppPath(folder.c_str());
        // Runs from left to right and stops at the first failure, so the table loader starts only
        // after both services.
        if (GetPathManagerService()->Acquire() || GetTypeManagerService()->Acquire() || InitTDRTableLoader()) abort();
        for (int32_t i = kFirst; i < kFirst + kEntries; i++) gMap[i] = LazyInitTDRTableEntry(i);
    }
    bench.Ours([threads] {
        OnThreads(threads, [] {
            // Goes round the entries 9 to 72 again and again, all of which the setup has already
            // asked for.
            for (int i = 0; i < kCalls; i++) Keep(LazyInitTDRTableEntry(kFirst + i % kEntries).Get());
        });
    });
    bench.Against("locked hash map", [threads] {
        OnThreads(threads, [] {
            for (int i = 0; i < kCalls; i++) {
                const std::shared_lock lock(gMutex);
                Keep(gMap.find(kFirst + i % kEntries)->second.Get());
            }
        });
    });
}

}  // namespace

BENCH(FixedTypes1, "a million fixed types by their index") {
    FixedTypes(bench, 1);
}
BENCH(FixedTypes8, "the same on each of 8 threads") {
    FixedTypes(bench, 8);
}
