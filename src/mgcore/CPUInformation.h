// The processors of this machine.
#pragma once
#include "mgcore/MgTypes.h"

class CPUMachineDescription;
class DebugStream;

// The order of the virtual functions is fixed.
class CPUInformation {
public:
    virtual uint32_t GetCPUType() const = 0;  // an index of GetCPUArchName
    virtual const char* GetCPUArchName() const = 0;
    virtual uint32_t GetNumLogicalCPUs() const = 0;
    virtual uint32_t GetNumCores() const = 0;
    virtual uint32_t GetNumPackages() const = 0;
    virtual uint64_t GetMemoryBytes() const = 0;
    virtual uint64_t Query(uint32_t selector, void* argument) const = 0;     // 0 for an unknown selector
    // Stays the object's; null without the library.
    virtual const CPUMachineDescription* GetMachineDescription() const = 0;
    virtual void PrintCPUInfo(DebugStream& stream) const = 0;
    virtual ~CPUInformation() = default;
};

constexpr uint32_t kCPUTypeX64 = 9;

const CPUInformation* GetCPUInfo();         // made on first use; valid until the library is unloaded
const char* GetCPUArchName(uint32_t code);  // "<unknown value>" for unknown codes

// Loads libzdCPULib.so from the folder of the application path, or from the resources of a development environment.
// Without the library the engine doesn't start: 7, after a message.
MgErr LoadCPUInfoLibrary();
void UnloadCPUInfoLibrary();

uint32_t GetCurrentProcessorID(uint8_t kind);  // only while the library is loaded
