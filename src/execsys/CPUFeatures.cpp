#include "execsys/CPUFeatures.h"

#include <algorithm>

#include "kernels/CPUExtFlags.h"
#include "mgcore/CPUInformation.h"
#include "mgcore/CPULibrary.h"
#include "mgcore/DebugStream.h"
#include "mgcore/Settings.h"

static uint64_t ProcessorFeatures() {
    const CPUMachineDescription* machine = GetCPUInfo()->GetMachineDescription();
    const CPUFeatureLeaf* processor = machine ? machine->GetLeaf(kCPUTopologyLeaf) : nullptr;
    const uint64_t* word = processor ? processor->FeatureWord() : nullptr;
    return word ? *word : 0;
}

uint32_t SIMDFeatureMaskOf(uint64_t features) {
    // The processor's features, by the bits of the mask; compiled code knows their order. Bit 12 is never set.
    static constexpr uint64_t kFlags[] = {
        CPUExtFlagBit5().bits,
        CPUExtFlagBit6().bits,
        CPUExtFlagBit31().bits,
        CPUExtFlagBit32().bits,
        CPUExtFlagBit33().bits,
        CPUExtFlagBit34().bits,
        CPUExtFlagBit35().bits,
        CPUExtFlagBit36().bits,
        CPUExtFlagBit37().bits,
        CPUExtFlagBit38().bits,
        CPUExtFlagBit40().bits,
        CPUExtFlagBit41().bits,
        0,
        CPUExtFlagBit42().bits,
        CPUExtFlagBit39().bits,
        CPUExtFlagBit43().bits,
    };
    uint32_t mask = 0, bit = 1;
    for (const uint64_t flag : kFlags) {
        if (features & flag) mask |= bit;
        bit <<= 1;
    }
    return mask;
}

int32_t CpuExtOf(uint64_t features, int32_t setting) {
    if (setting >= 0) return std::min(setting, MaxCpuExt());  // variants are looked for at each level up to the answer
    static constexpr struct {
        uint64_t flag;
        int32_t level;
    } kLevels[] = {{CPUExtFlagBit56().bits, 7}, {CPUExtFlagBit55().bits, 6}, {CPUExtFlagBit43().bits, 5},
                   {CPUExtFlagBit32().bits, 3}, {CPUExtFlagBit31().bits, 2}, {CPUExtFlagBit25().bits, 1}};
    for (const auto& row : kLevels)
        if (features & row.flag) return row.level;
    return 0;
}

uint32_t SIMDFeatureMask() {
    static const uint32_t mask = GetSetting("EnableSSEOptimization") ? SIMDFeatureMaskOf(ProcessorFeatures()) : 0;
    return mask;
}

int32_t HostCpuExt() {
    static const int32_t level = [] {
        const int32_t used = CpuExtOf(ProcessorFeatures(), GetSetting("SIMDExtLimit"));
        DbgMsg(kDPrintf) << " HOST cpuExt=" << used;
        return used;
    }();
    return level;
}
