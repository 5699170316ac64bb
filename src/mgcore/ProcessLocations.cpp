#include "mgcore/ProcessLocations.h"

#include <dlfcn.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <string>
#include <string_view>

#include "mgcore/ConfigManager.h"
#include "mgcore/FileManager.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/PathRef.h"

static_assert(kProcessPathSize >= PATH_MAX);

// Asks the system for the file of a library. The process may have left the folder from which the library was loaded by
// a relative name, as services do.
static std::string FindMappedFile(const void* address) {
    const auto place = reinterpret_cast<uintptr_t>(address);
    std::ifstream mappings("/proc/self/maps");
    for (std::string line; std::getline(mappings, line);) {
        unsigned long begin, end;
        if (sscanf(line.c_str(), "%lx-%lx", &begin, &end) != 2 || place < begin || place >= end) continue;
        if (constexpr std::string_view kReplaced = " (deleted)"; line.ends_with(kReplaced))
            line.resize(line.size() - kReplaced.size());
        const size_t name = line.find('/');
        return name == line.npos ? std::string() : line.substr(name);
    }
    return {};
}

int32_t GetSharedLibPath(char* out, const void* address) {
    Dl_info info;
    if (!dladdr(address, &info) || !info.dli_fname) return 0;
    std::string file;
    if (info.dli_fname[0] != '/') file = FindMappedFile(address);
    if (file.empty()) file = info.dli_fname;
    if (realpath(file.c_str(), out)) return 1;
    const size_t length = std::min(file.size(), kProcessPathSize - 1);
    memcpy(out, file.data(), length);
    out[length] = 0;
    return 1;
}

MgErr FAppCStr(char* buffer, int32_t size) {
    if (!buffer || size <= 0) return kErrBadArg;
    const MGAppInterface* app = MGApp();
    if (app && app->IsRealTime() && app->UsesConfiguredAppPath()) {
        std::string configured;
        AutoPath path;
        if (!CfgGetDefault(FourCC("NStr"), "RTTarget.ApplicationPath", &configured) &&
            !FFileSystemCStrToPath(configured.c_str(), path.Var()) && FExists(path.Get()) == 1) {
            const std::string& text = path.Get()->ToString();
            if (text.size() >= static_cast<size_t>(size)) return kErrBadArg;
            memcpy(buffer, text.c_str(), text.size() + 1);
            return kErrNone;
        }
    }
    const ssize_t length = readlink("/proc/self/exe", buffer, static_cast<size_t>(size) - 1);
    if (length >= 0) {
        buffer[length] = 0;
        return kErrNone;
    }
    const size_t nameLength = strlen(program_invocation_name);
    if (nameLength >= static_cast<size_t>(size)) return kErrBadArg;
    memcpy(buffer, program_invocation_name, nameLength + 1);
    return kErrNone;
}

MgErr FAppExePath(Path path) {
    struct Program {
        char text[kProcessPathSize] = "";
        const MgErr err = FAppCStr(text, sizeof text);
    };
    static const Program program;  // found out only once, since the file may be replaced while it runs
    if (!path) return kErrBadArg;
    return program.err ? program.err : FFileSystemCStrToPath(program.text, &path);
}

static char gProgramFile[kProcessPathSize];
void SetProgramFile(const char* path) {
    const size_t length = path ? strnlen(path, sizeof gProgramFile - 1) : 0;
    if (length) memcpy(gProgramFile, path, length);
    gProgramFile[length] = 0;
}
const char* GetProgramFile() {
    return *gProgramFile ? gProgramFile : MGGetAppPath();
}

MgErr FAppPath(Path path) {
    const MgErr err = FAppExePath(path);
    return err ? err : FDirName(path, path);
}

MgErr FResDir(Path path) {
    if (!path) return kErrBadArg;
    if (MGGetIsRunTime(nullptr) || MGGetIsFullFeatureRunTime(nullptr)) {
        if (!*MGGetAppPath()) return FEmptyPath(path) ? kErrNone : kErrNoMemory;
        const MgErr err = FFileSystemCStrToPath(MGGetAppPath(), &path);
        return err ? err : FDirName(path, path);
    }
    const MgErr err = FAppPath(path);
    return err ? err : path->AppendName("resource");
}
