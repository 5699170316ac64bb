// Takes the place of the closed library that describes the processors; asks the system instead.
#include <sched.h>
#include <unistd.h>

#include "kernels/CPUExtFlags.h"
#include "mgcore/CPULibrary.h"

namespace {

uint32_t Processors() {
    const long count = sysconf(_SC_NPROCESSORS_ONLN);
    return count > 0 ? static_cast<uint32_t>(count) : 1;
}

uint64_t Features() {
    __builtin_cpu_init();
    uint64_t word = CPUExtFlagBit25().bits;
    const auto add = [&word](const CPUExtFlags& flag, int present) { word |= present ? flag.bits : 0; };
    add(CPUExtFlagBit5(), __builtin_cpu_supports("sse"));
    add(CPUExtFlagBit6(), __builtin_cpu_supports("sse2"));
    add(CPUExtFlagBit31(), __builtin_cpu_supports("sse3"));
    add(CPUExtFlagBit32(), __builtin_cpu_supports("ssse3"));
    add(CPUExtFlagBit33(), __builtin_cpu_supports("sse4.1"));
    add(CPUExtFlagBit34(), __builtin_cpu_supports("sse4.2"));
    add(CPUExtFlagBit35(), __builtin_cpu_supports("popcnt"));
    add(CPUExtFlagBit36(), __builtin_cpu_supports("aes"));
    add(CPUExtFlagBit37(), __builtin_cpu_supports("pclmul"));
    add(CPUExtFlagBit38(), __builtin_cpu_supports("movbe"));
    add(CPUExtFlagBit39(), __builtin_cpu_supports("f16c"));
    add(CPUExtFlagBit40(), __builtin_cpu_supports("fma"));
    add(CPUExtFlagBit41(), __builtin_cpu_supports("bmi"));
    add(CPUExtFlagBit42(), __builtin_cpu_supports("bmi2"));
    add(CPUExtFlagBit43(), __builtin_cpu_supports("avx"));
    add(CPUExtFlagBit55(), __builtin_cpu_supports("avx2"));
    add(CPUExtFlagBit56(), __builtin_cpu_supports("avx512f"));
    return word;
}

class Cache final : public CPUCacheDescription {
public:
    constexpr Cache(int size, int line) : m_size(size), m_line(line) {}
    uint32_t SizeBytes() const override { return Ask(m_size); }
    uint32_t LineBytes() const override { return Ask(m_line); }

private:
    static uint32_t Ask(int name) {
        const long bytes = sysconf(name);
        return bytes > 0 ? static_cast<uint32_t>(bytes) : 0;
    }
    int m_size, m_line;
};
constexpr Cache kCaches[] = {{_SC_LEVEL1_DCACHE_SIZE, _SC_LEVEL1_DCACHE_LINESIZE},
                             {_SC_LEVEL2_CACHE_SIZE, _SC_LEVEL2_CACHE_LINESIZE},
                             {_SC_LEVEL3_CACHE_SIZE, _SC_LEVEL3_CACHE_LINESIZE},
                             {_SC_LEVEL4_CACHE_SIZE, _SC_LEVEL4_CACHE_LINESIZE}};

// The system call knows no packages: all processors count as the cores of one.
class Topology final : public CPUFeatureLeaf {
public:
    uint32_t Selector() const override { return kCPUTopologyLeaf; }
    const uint64_t* FeatureWord() const override {
        static uint64_t word;  // always the same; an initialiser would need the C++ run time
        __atomic_store_n(&word, Features(), __ATOMIC_RELAXED);
        return &word;
    }
    uint32_t ThreadsPerCore() const override { return 1; }
    const CPUCacheDescription* GetCache(uint32_t level) const override {
        return level - 1 < sizeof kCaches / sizeof *kCaches ? &kCaches[level - 1] : nullptr;
    }
    uint32_t Reserved5() const override { return 0; }
    uint32_t Reserved6() const override { return 0; }
    uint32_t CoresPerPackage() const override { return Processors() < 255 ? Processors() : 255; }
};

class Machine final : public CPUMachineDescription {
public:
    void Release() override {}  // static: without the heap no C++ run time comes along, which would leak its pool
    uint32_t NumLogicalProcessors() const override { return Processors(); }
    uint64_t Query(uint32_t, void*) override { return 0; }
    uint32_t NumPackages() const override { return 1; }
    uint64_t MemoryBytes() const override {
        return static_cast<uint64_t>(sysconf(_SC_PHYS_PAGES)) * static_cast<uint64_t>(sysconf(_SC_PAGESIZE));
    }
    uint32_t IsSymmetric() const override { return 1; }
    uint32_t Reserved7() const override { return 0; }
    const CPUFeatureLeaf* GetLeaf(uint32_t selector) const override {
        return selector == kCPUTopologyLeaf ? &m_topology : nullptr;
    }

private:
    Topology m_topology;
};

}  // namespace

QX_EXPORT uint32_t CurrProcessorID(uint8_t) {
    const int id = sched_getcpu();
    return id < 0 ? 0 : static_cast<uint32_t>(id);
}

QX_EXPORT CPUMachineDescription* GetMachineDescription() {
    static Machine machine;
    return &machine;
}

QX_EXPORT uint32_t NumLogicalProcessors() {
    return Processors();
}

// Nothing here can fail, so nothing is ever reported.
QX_EXPORT void SetCPUInfoErrorReportCallback(CPUErrorReportProc) {}
QX_EXPORT void SetCPUInfoDetailedErrorReportCallback(CPUDetailedErrorReportProc) {}
