// What kind of machine programs run on.
#pragma once
#include <string>

class TargetClassConfiguration;

struct TargetPlatform {
    uint32_t osType = 0;  // as GetOSTargetName has them
    std::string osName, osVersion;
    uint32_t cpuType = 0;  // as GetCPUArchName
    std::string cpuArchName;
    uint32_t numLogicalCPUs = 1;
    uint32_t GetCode() const;  // as PlatformCodeFor
    bool Is64Bit() const;
};
// What compiled code is marked with: four characters, "ux64" on this machine. 0 for what is none.
uint32_t PlatformCodeFor(uint32_t osType, uint32_t cpuType);
TargetPlatform GetOwnPlatform();
// As the settings of a class say: "OS", "OSName", "OSVersion" and "CPU". What they lack is as given, or "Custom".
TargetPlatform ReadTargetPlatform(const TargetClassConfiguration* target, uint32_t osType, uint32_t cpuType);
