// The files by which the kernel's tracer is read and controlled.
#pragma once
#include <string>

#include "mgcore/MgTypes.h"

namespace LinuxTracing {

// A folder to stand for the root of the file system; empty for the real one.
void SetTraceRoot(const char* folder);
std::string TracePath(const std::string& name);  // name begins with "/tracing/"

MgErr WriteTraceFile(const std::string& name, const char* text);  // 0, or 1 when it cannot be written
// The first line that begins with prefix, without its end; false without such a file or line.
bool FindTraceLine(const std::string& name, const char* prefix, std::string* line);

}  // namespace LinuxTracing
