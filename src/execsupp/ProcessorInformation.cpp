/*
 * Answers how many packages, cores, threads and cache levels the machine has and how large the
 * caches are. Cores, threads and caches are read from the topology leaf of one processor, which
 * FirstProcessor fetches. Without that leaf, the counts of cores and threads fall back to one and
 * that of the cache levels to zero.
 */
#include "mgcore/CPUInformation.h"
#include "mgcore/CPULibrary.h"
#include "mgcore/DebugStream.h"
#include "qxrt/Processors.h"

static constexpr uint32_t kMostLevels = 8;

// The facts about the first processor, which stand for all. The first call reports it when others differ.
static const CPUFeatureLeaf* FirstProcessor(const char* complaint) {
    const CPUMachineDescription* machine = GetCPUInfo()->GetMachineDescription();
    if (!machine) return nullptr;
    static bool checked;
    // The exchange lets a single thread do the check. A call that finds no machine description
    // returns earlier and does not use it up.
    if (!__atomic_exchange_n(&checked, true, __ATOMIC_RELAXED) && !machine->IsSymmetric())
        DbgMsg(kDWarnInternal) << complaint;
    return machine->GetLeaf(kCPUTopologyLeaf);
}

static void Give(uint32_t* out, uint32_t value) {
    if (out) *out = value;
}

void QXProcessorHierarchy(uint32_t* total, uint32_t* packages, uint32_t* cores, uint32_t* threads) {
    const CPUFeatureLeaf* processor = FirstProcessor("QXProcessorHierarchy: CPUs are not symmetric");
    const uint32_t outer = GetCPUInfo()->GetNumPackages();
    const uint32_t middle = processor ? processor->CoresPerPackage() & 0xFF : 1;
    const uint32_t inner = processor ? processor->ThreadsPerCore() & 0xFF : 1;
    // With 2 packages of 8 cores and 2 threads per core the total is 32.
    Give(total, processor ? outer * middle * inner : 1);
    Give(packages, outer);
    Give(cores, middle);
    Give(threads, inner);
}

uint32_t QXCurrProcessorID() {
    return GetCurrentProcessorID(0) & 0xFF;
}

uint32_t QXNumCacheLevels() {
    const CPUFeatureLeaf* processor = FirstProcessor("CPUs are not symmetric");
    uint32_t levels = 0;
    // Levels count from 1; a missing cache or one of size 0 ends the count.
    if (processor)
        for (const CPUCacheDescription* cache; (cache = processor->GetCache(levels + 1)) && cache->SizeBytes();)
            levels++;
    return levels;
}

void QXDataCacheSizesForLevel(uint32_t level, uint32_t* sizeBytes, uint32_t* lineBytes) {
    const CPUFeatureLeaf* processor = FirstProcessor("CPUs are not symmetric");
    // Without a processor the outputs stay as they were for a level below 8; from 8 on they become
    // zero.
    if (!processor && level < kMostLevels) return;
    const CPUCacheDescription* cache = level < kMostLevels ? processor->GetCache(level) : nullptr;
    Give(sizeBytes, cache ? cache->SizeBytes() : 0);
    Give(lineBytes, cache ? cache->LineBytes() : 0);
}
