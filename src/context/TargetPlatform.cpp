#include "context/TargetPlatform.h"

#include "context/TargetClass.h"
#include "mgcore/CPUInformation.h"
#include "mgcore/DebugStream.h"
#include "mgcore/OpSystemInfo.h"

static constexpr uint32_t kOSTypes = 21, kCPUTypes = 10;

bool TargetPlatform::Is64Bit() const {
    return osType >= 18 && osType <= 20;  // Windows, Linux and the Mac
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
    found.osName = osType < kOSTypes ? GetOSTargetName(static_cast<int32_t>(osType)) : "Custom";
    found.osVersion = "Custom";
    if (target) {
        const auto number = [&](const char* name, uint32_t* value) {
            int32_t read;
            if (!target->QueryChainCfgAccess(FourCC("I32 "), name, &read)) *value = static_cast<uint32_t>(read);
        };
        number("OS", &found.osType);
        number("CPU", &found.cpuType);
        target->QueryChainCfgAccess(FourCC("NStr"), "OSName", &found.osName);
        target->QueryChainCfgAccess(FourCC("NStr"), "OSVersion", &found.osVersion);
    } else {
        DbgMsg(kDWarn) << "Invalid directory chain for info request.";
    }
    found.cpuArchName = found.cpuType < kCPUTypes ? GetCPUArchName(found.cpuType) : "Custom";
    return found;
}
