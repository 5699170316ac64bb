// Reads and writes the files that control the kernel's tracer.
#pragma once
#include <string>

#include "mgcore/MgTypes.h"

namespace LinuxTracing {

// Replaces the root of the file system by a folder; empty: the real root.
void SetTraceRoot(const char* folder);
std::string TracePath(const std::string& name);  // name begins with "/tracing/"

MgErr WriteTraceFile(const std::string& name, const char* text);  // 0, or kErrBadArg when the file can't be written
// Finds the first line that begins with prefix, and answers it without its end. False without such a file or line.
bool FindTraceLine(const std::string& name, const char* prefix, std::string* line);

}  // namespace LinuxTracing
