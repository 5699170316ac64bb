// The operating system and the processor of a machine that runs programs.
#pragma once
#include <string>

class TargetClassConfiguration;

struct TargetPlatform {
    uint32_t osType = 0;  // as for GetOSTargetName
    std::string osName, osVersion;
    uint32_t cpuType = 0;  // as for GetCPUArchName
    std::string cpuArchName;
    uint32_t numLogicalCPUs = 1;
    uint32_t GetCode() const;  // see PlatformCodeFor
    bool Is64Bit() const;
};
// The mark of compiled code for a platform: four characters, "ux64" on this machine. 0 for an unknown one.
uint32_t PlatformCodeFor(uint32_t osType, uint32_t cpuType);
TargetPlatform GetOwnPlatform();
// Reads the platform from the settings of a class: "OS", "OSName", "OSVersion" and "CPU". Missing ones are taken from
// the arguments, or are "Custom".
TargetPlatform ReadTargetPlatform(const TargetClassConfiguration* target, uint32_t osType, uint32_t cpuType);
