/*
 * Decides from packed version numbers whether saved code can run here, and otherwise whether it
 * counts as older or newer. Equal versions always pass; for others an atomic switch, filled from
 * the settings at its first use and changeable afterwards, or the caller's force opens the way to
 * the checks of the major version.
 */
#include "saveload/VersionCompatibility.h"

#include <atomic>

#include "mgcore/Settings.h"
#include "tdcore/QXData.h"

namespace {

constexpr uint32_t kFirstCompatible = 17, kLastKnown = 22, kOnRequest = 16;  // major versions

std::atomic<bool>& LoadsEarlierVersions() {
    static std::atomic<bool> on = GetSetting("LoadBinaryCompatibleCodeWithoutRecompile");
    return on;
}
uint32_t Major(uint32_t version) {
    // The top two hex digits are read as decimal ones: 0x17008000 gives 1 * 10 + 7 = 17.
    return (version >> 28) * 10 + (version >> 24 & 15);
}

}  // namespace

void EnableBackwardCompatibleLoad(int32_t on) {
    // Only the low byte counts, so 0x100 switches it off.
    LoadsEarlierVersions() = on & 0xFF;
}
int32_t IsBackwardCompatibleLoadEnabled() {
    return LoadsEarlierVersions();
}

bool IsVersionLoadable(uint32_t saved, uint32_t running, bool force) {
    if (saved == running) return true;
    if (!force && !LoadsEarlierVersions()) return false;
    // This major version depends on its own setting, even with force, and is not compared with the
    // running one.
    if (Major(saved) == kOnRequest) return GetSetting("Treat2016AsBinaryCompatible");
    return Major(saved) >= kFirstCompatible && Major(saved) <= Major(running) && Major(running) <= kLastKnown;
}

LoadCode SavedVersionLoadCode(uint32_t saved) {
    if (IsVersionLoadable(saved, kRunningVersion)) return kLoadOk;
    return GetBranchCompatibleVersion(saved) < kRunningVersion ? kLoadOlderVersion : kLoadNewerVersion;
}
