#include "mgcore/linux/tracing/TraceFiles.h"

#include <fcntl.h>
#include <unistd.h>

#include <cstdio>
#include <cstring>

namespace LinuxTracing {

static std::string& Root() {
    static auto* const root = new std::string;
    return *root;
}

void SetTraceRoot(const char* folder) {
    Root() = folder;
}
std::string TracePath(const std::string& name) {
    return Root() + "/sys/kernel/debug" + name;
}

MgErr WriteTraceFile(const std::string& name, const char* text) {
    const int file = open(TracePath(name).c_str(), O_WRONLY | O_TRUNC | O_CLOEXEC);
    if (file < 0) return kErrBadArg;
    const size_t length = std::strlen(text);
    const bool written = write(file, text, length) == static_cast<ssize_t>(length);
    close(file);
    return written ? kErrNone : kErrBadArg;
}

bool FindTraceLine(const std::string& name, const char* prefix, std::string* line) {
    std::FILE* file = std::fopen(TracePath(name).c_str(), "re");
    if (!file) return false;
    char text[256];
    bool found = false;
    while (!found && std::fgets(text, sizeof text, file)) found = !std::strncmp(text, prefix, std::strlen(prefix));
    std::fclose(file);
    if (found) line->assign(text, std::strcspn(text, "\n"));
    return found;
}

}  // namespace LinuxTracing
