/*
 * Maps an operating system and processor pair to a four-character code and describes a platform,
 * either the running machine's or one read from class settings. Both ways of filling a
 * TargetPlatform store the same type numbers, from which the code and the 64-bit test are worked
 * out on demand.
 */
#include "context/TargetPlatform.h"

#include "context/TargetClass.h"
#include "mgcore/CPUInformation.h"
#include "mgcore/DebugStream.h"
#include "mgcore/OpSystemInfo.h"

static constexpr uint32_t kOSTypes = 21, kCPUTypes = 10;

uint32_t PlatformCodeFor(uint32_t osType, uint32_t cpuType) {
    static constexpr struct {
        uint8_t cpuType, osType;
        char code[5];
    } kCodes[] = {{2, 8, "PLIN"},  {2, 14, "POWE"}, {2, 16, "POWX"}, {3, 3, "i386"}, {3, 8, "ux86"}, {3, 15, "i386"},
                  {3, 16, "m386"}, {3, 18, "wx64"}, {3, 19, "ux86"}, {4, 4, "sprc"}, {4, 5, "sprc"}, {8, 8, "ARM "},
                  {9, 8, "ux64"},  {9, 18, "wx64"}, {9, 19, "ux64"}, {9, 20, "mx64"}};
    // The first row that matches both numbers wins. Processor 9 with system 8 gives "ux64";
    // processor 9 with system 15 has no row and gives 0.
    for (const auto& row : kCodes)
        if (row.cpuType == cpuType && row.osType == osType) return FourCC(row.code);
    return 0;
}
uint32_t TargetPlatform::GetCode() const {
    return PlatformCodeFor(osType, cpuType);
}
bool TargetPlatform::Is64Bit() const {
    const uint32_t code = GetCode();
    return code == FourCC("ux64") || code == FourCC("wx64") || code == FourCC("mx64");
}

TargetPlatform GetOwnPlatform() {
    const OpSystemInfo& system = *GetOpSystemInfo();
    const CPUInformation& processors = *GetCPUInfo();
    return {static_cast<uint32_t>(system.GetOSType()),
            system.GetOSName(),
            system.GetOSVersion(),
            processors.GetCPUType(),
            processors.GetCPUArchName(),
            processors.GetNumLogicalCPUs()};
}

TargetPlatform ReadTargetPlatform(const TargetClassConfiguration* target, uint32_t osType, uint32_t cpuType) {
    TargetPlatform found;
    found.osType = osType;
    found.cpuType = cpuType;
    // The bound is checked first, so that a number of 21 or more never reaches the name lookup.
    found.osName = osType < kOSTypes ? GetOSTargetName(static_cast<int32_t>(osType)) : "Custom";
    found.osVersion = "Custom";
    if (target) {
        const auto number = [&](const char* name, uint32_t* value) {
            int32_t read;
            // A nonzero result leaves the value as it was, so the argument stays in force and the
            // unset local is not read.
            if (!target->QueryChainCfgAccess(FourCC("I32 "), name, &read)) *value = static_cast<uint32_t>(read);
        };
        number("OS", &found.osType);
        number("CPU", &found.cpuType);
        target->QueryChainCfgAccess(FourCC("NStr"), "OSName", &found.osName);
        target->QueryChainCfgAccess(FourCC("NStr"), "OSVersion", &found.osVersion);
    } else {
        DbgMsg(kDWarn) << "Invalid directory chain for info request.";
    }
    // Looked up last, because the settings may have replaced the processor number that came as an
    // argument.
    found.cpuArchName = found.cpuType < kCPUTypes ? GetCPUArchName(found.cpuType) : "Custom";
    return found;
}
