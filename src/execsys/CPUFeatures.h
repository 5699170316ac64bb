// The extensions of this processor that compiled code may use.
#pragma once
#include <cstdint>

// A bit for each extension, as compiled code tests them; 0 when the setting EnableSSEOptimization is off, or for an
// unknown processor. Array kernels are only called on processors with SSE4.1.
uint32_t SIMDFeatureMask();
// The level of the processor, 0 to 7, which the setting SIMDExtLimit replaces. Routines come in forms for levels from
// MinCpuExt to MaxCpuExt.
int32_t HostCpuExt();
constexpr int32_t MinCpuExt() {
    return 4;
}
constexpr int32_t MaxCpuExt() {
    return 8;
}

// The mask and the level for a given word of features.
uint32_t SIMDFeatureMaskOf(uint64_t features);
int32_t CpuExtOf(uint64_t features, int32_t setting = -1);  // -1 for no level
