// The operating system of this machine.
#pragma once
#include "mgcore/MgTypes.h"

// The order of the virtual functions is fixed.
class OpSystemInfo {
public:
    virtual ~OpSystemInfo() = default;
    virtual int32_t GetOSType() const = 0;  // an index of GetOSTargetName
    virtual const char* GetOSName() const = 0;
    virtual const char* GetSystemName() const = 0;     // the system's own name
    virtual const char* GetOSVersion() const = 0;      // the text of its release
    virtual const char* GetVersionNumber() const = 0;  // major * 65536 + minor * 256 + patch, in decimal; may be empty
    virtual uint32_t GetMajor() const = 0;
    virtual uint32_t GetMinor() const = 0;
    virtual uint32_t GetPatch() const = 0;
    virtual uint16_t GetReserved1() const = 0;
    virtual uint16_t GetReserved2() const = 0;
};

constexpr int32_t kOSTypeLinuxX64 = 19;

const OpSystemInfo* GetOpSystemInfo();
const char* GetOSTargetName(int32_t code);  // "<unknown value>" for unknown codes

// The numbers in a release text like "5.10.0-23-amd64". False, with zeros, for fewer than three numbers.
struct OSVersionNumbers {
    uint32_t major, minor, patch;
};
bool ParseOSRelease(const char* release, OSVersionNumbers* out);
