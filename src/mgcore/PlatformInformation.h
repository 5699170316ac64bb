// The machine that the engine runs on.
#pragma once

class CPUInformation;
class OpSystemInfo;

// The order of the virtual functions is fixed.
class PlatformInformation {
public:
    virtual const OpSystemInfo* GetOpSystemInfo() const = 0;
    virtual const CPUInformation* GetCPUInfo() const = 0;

protected:
    ~PlatformInformation() = default;
};

const PlatformInformation* GetPlatformInformation();
