/*
 * Asks for the processor hierarchy and the cache sizes first without and then with the CPU
 * information library, and compares the answers with those of the system. The library and the
 * application path belong to the whole process, so the test puts the path back and unloads the
 * library at its end.
 */
#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>

#include "kernels/CPUExtFlags.h"
#include "mgcore/CPUInformation.h"
#include "mgcore/CPULibrary.h"
#include "mgcore/MGAppInterface.h"
#include "qxrt/Processors.h"

namespace {

TEST(ProcessorInformationTest, DescribesTheMachine) {
    // No right answer without the library is 7, so a 7 that remains was not written.
    uint32_t total = 7, packages = 7, cores = 7, threads = 7, size = 7, line = 7;
    UnloadCPUInfoLibrary();
    QXProcessorHierarchy(&total, &packages, &cores, &threads);
    EXPECT_EQ(4u, total + packages + cores + threads) << "nobody knows: one of each";
    EXPECT_EQ(0u, QXNumCacheLevels());
    QXDataCacheSizesForLevel(1, &size, &line);
    EXPECT_EQ(7u, size) << "left as it was";
    QXDataCacheSizesForLevel(8, &size, nullptr);
    EXPECT_EQ(0u, size);

    const std::string before = MGGetAppPath();
    // The library is looked for from the application path, so this has to come before loading.
    MGSetAppPath((std::filesystem::read_symlink("/proc/self/exe").parent_path() / "standins/").c_str());
    LoadCPUInfoLibrary();
    QXProcessorHierarchy(&total, &packages, &cores, &threads);
    EXPECT_EQ(GetCPUInfo()->GetNumLogicalCPUs(), total);
    // Cores are counted per package and threads per core, so the product gives all logical
    // processors.
    EXPECT_EQ(total, packages * cores * threads);
    EXPECT_LT(QXCurrProcessorID(), 256u);
    QXDataCacheSizesForLevel(1, &size, &line);
    EXPECT_EQ(sysconf(_SC_LEVEL1_DCACHE_SIZE), static_cast<long>(size));
    EXPECT_EQ(size != 0, QXNumCacheLevels() != 0);
    QXDataCacheSizesForLevel(7, nullptr, &line);
    EXPECT_EQ(0u, line);
    const uint64_t features = *GetCPUInfo()->GetMachineDescription()->GetLeaf(kCPUTopologyLeaf)->FeatureWord();
    EXPECT_TRUE(features & CPUExtFlagBit6().bits) << "every processor that runs this has SSE2";
    UnloadCPUInfoLibrary();
    MGSetAppPath(before.c_str());
}

}  // namespace
