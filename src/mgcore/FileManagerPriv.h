// Shared by the sources of the file operations.
#pragma once
#include <sys/stat.h>

#include <string>

#include "mgcore/AutoDescriptor.h"
#include "mgcore/FileManager.h"

constexpr uint32_t kPermissionBits = 0777;
constexpr size_t kMostPathText = 4094;  // bytes

// The system's text for a path.
class FileName {
public:
    explicit FileName(Path path, bool changes = false);  // changes: forgets what was remembered of the file
    // kErrBadArg for a relative path, and for a name with a zero byte, which would mean another file. A path that is
    // too long or lies on the network has an empty text, so that the system finds nothing.
    MgErr Error() const { return m_error; }
    operator const char*() const { return m_text.c_str(); }
    const std::string& Text() const { return m_text; }

private:
    MgErr m_error = kErrNone;
    std::string m_text;
};

// The error code of a failed write: a full disk has one of its own.
MgErr WriteErrorOf(int32_t error, MgErr otherwise);
// kErrNotFound when there is no such file.
MgErr GetStatus(const char* name, bool followLinks, struct stat* status);
MgErr SetRights(const char* name, ConstPStr owner, ConstPStr group, const uint32_t* permissions);

// Copies from the position of one file to that of the other. The name is for messages.
MgErr CopyData(int source, int destination, const char* name, int64_t* copied);
bool IsThere(const char* name);  // true for links, even if they lead nowhere
