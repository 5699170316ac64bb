// Extensions of the instruction set. Each is a bit of the word that the library which knows the processors reports;
// whoever wants to know ANDs the two.
#pragma once
#include <cstdint>

struct CPUExtFlags {
    uint64_t bits;
};

#define CPU_EXT_FLAG(bit)                                                    \
    inline constexpr CPUExtFlags kCPUExtFlagBit##bit = {uint64_t{1} << bit}; \
    constexpr const CPUExtFlags& CPUExtFlagBit##bit() {                      \
        return kCPUExtFlagBit##bit;                                          \
    }
CPU_EXT_FLAG(5)   // SSE
CPU_EXT_FLAG(6)   // SSE2
CPU_EXT_FLAG(25)  // 64-bit mode
CPU_EXT_FLAG(31)  // SSE3
CPU_EXT_FLAG(32)  // SSSE3
CPU_EXT_FLAG(33)  // SSE4.1
CPU_EXT_FLAG(34)  // SSE4.2
CPU_EXT_FLAG(35)  // POPCNT
CPU_EXT_FLAG(36)  // AES
CPU_EXT_FLAG(37)  // PCLMULQDQ
CPU_EXT_FLAG(38)  // MOVBE
CPU_EXT_FLAG(39)  // F16C
CPU_EXT_FLAG(40)  // FMA
CPU_EXT_FLAG(41)  // BMI1
CPU_EXT_FLAG(42)  // BMI2
CPU_EXT_FLAG(43)  // AVX
CPU_EXT_FLAG(55)  // AVX2
CPU_EXT_FLAG(56)  // AVX-512F
#undef CPU_EXT_FLAG
