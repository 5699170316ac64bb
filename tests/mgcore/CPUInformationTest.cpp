/*
 * Checks what the program reports about processor and system, before and after the library that
 * supplies the processor details is loaded, and how numbers and release texts become names and
 * versions. Loading depends on the application path, so the first test points it at a folder
 * beside the test program, then unloads the library and restores the path.
 */
#include "mgcore/CPUInformation.h"

#include <filesystem>
#include <string>
#include <thread>

#include "DebugCapture.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/OpSystemInfo.h"
#include "mgcore/PlatformInformation.h"

namespace {

TEST(CPUInformationTest, DescribesTheMachineOnceTheLibraryIsLoaded) {
    // These defaults hold only while the library is not loaded, so they must be asked for first.
    EXPECT_EQ(1u, GetCPUInfo()->GetNumLogicalCPUs());
    EXPECT_EQ(nullptr, GetCPUInfo()->GetMachineDescription());
    const std::string before = MGGetAppPath();
    MGSetAppPath((std::filesystem::read_symlink("/proc/self/exe").parent_path() / "standins/").c_str());
    LoadCPUInfoLibrary();
    const CPUInformation* info = GetPlatformInformation()->GetCPUInfo();
    EXPECT_EQ(std::thread::hardware_concurrency(), info->GetNumLogicalCPUs());
    // Allows for at most two logical processors per core.
    EXPECT_LE(info->GetNumLogicalCPUs(), info->GetNumCores() * 2);
    EXPECT_GT(info->GetMemoryBytes(), 1000000u);
    DebugCapture capture;
    {
        // The block ends the stream's life before the capture is searched for its text.
        DebugStream message("test", 1, kDPrintf);
        info->PrintCPUInfo(message);
    }
    EXPECT_TRUE(capture.Has(kDPrintf, "CPUArch: x64, NumLogicalCPUs: " + std::to_string(info->GetNumLogicalCPUs())));
    UnloadCPUInfoLibrary();
    MGSetAppPath(before.c_str());
}

TEST(CPUInformationTest, DevelopmentEnvironmentsHaveTheLibraryInTheirResources) {
    // Without an application the library is looked for in the resource folder beside the running
    // program; the warning names the full path tried.
    MGSetApp(nullptr);
    DebugCapture capture;
    EXPECT_EQ(kErrNotFound, LoadCPUInfoLibrary());
    const std::string folder = std::filesystem::read_symlink("/proc/self/exe").parent_path();
    EXPECT_TRUE(capture.Has(kDWarn, "Unable to load libzdCPULib.so from " + folder + "/resource/libzdCPULib.so"));
}

TEST(CPUInformationTest, NamesWhatItKnows) {
    // 10 and 20 are the last numbers with names; those beyond, and negative ones, must not reach
    // outside the tables.
    EXPECT_STREQ("PIC", GetCPUArchName(10));
    EXPECT_STREQ("<unknown value>", GetCPUArchName(11));
    EXPECT_STREQ("Mac OS X x64", GetOSTargetName(20));
    EXPECT_STREQ("<unknown value>", GetOSTargetName(21));
    EXPECT_STREQ("<unknown value>", GetOSTargetName(-1));
    EXPECT_STREQ("Linux", GetOpSystemInfo()->GetSystemName());
    EXPECT_STREQ("Linux x64", GetOpSystemInfo()->GetOSName());
}

TEST(OpSystemInfoTest, ReadsReleases) {
    const struct {
        const char* release;
        // All three numbers are required: "6.1" leaves zeros, not 6 and 1. Text after the third,
        // as in "5.10.0-23-amd64", is ignored.
        bool complete;
        uint32_t major, minor, patch;
    } cases[] = {{"5.10.0-23-amd64", true, 5, 10, 0},
                 {"4.19.255", true, 4, 19, 255},
                 {"6.1", false, 0, 0, 0},
                 {"", false, 0, 0, 0}};
    for (const auto& c : cases) {
        OSVersionNumbers version;
        EXPECT_EQ(c.complete, ParseOSRelease(c.release, &version)) << c.release;
        EXPECT_EQ(c.major, version.major) << c.release;
        EXPECT_EQ(c.minor, version.minor) << c.release;
        EXPECT_EQ(c.patch, version.patch) << c.release;
    }
}

}  // namespace
