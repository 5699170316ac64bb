/*
 * Asks the kernel once, through uname, for its name and release, and keeps the answers as texts
 * and numbers. The type of the system and the name that belongs to it come from a constant
 * instead, whatever uname says. Both accessors return the address of a static object that is built
 * at the first call, so the caller owns nothing. The platform object holds no data and forwards to
 * global functions.
 */
#include "mgcore/OpSystemInfo.h"

#include <sys/utsname.h>

#include <cstdlib>
#include <cstring>
#include <iterator>
#include <string>

#include "mgcore/CPUInformation.h"
#include "mgcore/PlatformInformation.h"

const char* GetOSTargetName(int32_t code) {
    static constexpr const char* kNames[] = {
        "invalid OS target", "Mac OS",  "Windows 3.1", "Windows 95/NT", "Solaris 1",   "Solaris 2", "HP-UX",
        "PowerMAX",          "Linux",   "Irix",        "Rhapsody",      "BeOS",        "AIX",       "OSF1",
        "VxWorks",           "PharLap", "Carbon",      "RTX",           "Windows x64", "Linux x64", "Mac OS X x64",
    };
    return code >= 0 && code < static_cast<int32_t>(std::size(kNames)) ? kNames[code] : "<unknown value>";
}

bool ParseOSRelease(const char* release, OSVersionNumbers* out) {
    *out = {};
    const char* first = std::strchr(release, '.');
    const char* second = first ? std::strchr(first + 1, '.') : nullptr;
    if (!second) return false;
    // strtol stops at the first character that is no digit, so 5.10.0-23-amd64 gives 5, 10 and 0.
    // The version number is then 5 * 65536 + 10 * 256 + 0 = 330240.
    const auto number = [](const char* text) { return static_cast<uint32_t>(std::strtol(text, nullptr, 10)); };
    *out = {number(release), number(first + 1), number(second + 1)};
    return true;
}

namespace {

class DefOpSystemInfo final : public OpSystemInfo {
public:
    DefOpSystemInfo() {
        utsname system;
        // When uname fails, the release stays "unknown", the numbers stay 0, and the system's name
        // and the version number stay empty.
        if (uname(&system)) return;
        m_systemName = system.sysname;
        m_release = system.release;
        if (ParseOSRelease(system.release, &m_version))
            m_versionNumber = std::to_string(m_version.major * 65536 + m_version.minor * 256 + m_version.patch);
    }
    int32_t GetOSType() const override { return kOSTypeLinuxX64; }
    const char* GetOSName() const override { return GetOSTargetName(kOSTypeLinuxX64); }
    const char* GetSystemName() const override { return m_systemName.c_str(); }
    const char* GetOSVersion() const override { return m_release.c_str(); }
    const char* GetVersionNumber() const override { return m_versionNumber.c_str(); }
    uint32_t GetMajor() const override { return m_version.major; }
    uint32_t GetMinor() const override { return m_version.minor; }
    uint32_t GetPatch() const override { return m_version.patch; }
    uint16_t GetReserved1() const override { return 0; }
    uint16_t GetReserved2() const override { return 0; }

private:
    std::string m_systemName, m_release = "unknown", m_versionNumber;
    OSVersionNumbers m_version = {};
};

class DefPlatformInfo final : public PlatformInformation {
    const OpSystemInfo* GetOpSystemInfo() const override { return ::GetOpSystemInfo(); }
    const CPUInformation* GetCPUInfo() const override { return ::GetCPUInfo(); }
};

}  // namespace

const OpSystemInfo* GetOpSystemInfo() {
    static const DefOpSystemInfo info;
    return &info;
}

const PlatformInformation* GetPlatformInformation() {
    static const DefPlatformInfo info;
    return &info;
}
