// What the file operations share.
#pragma once
#include <sys/stat.h>

#include <string>

#include "mgcore/AutoDescriptor.h"
#include "mgcore/FileManager.h"

constexpr uint32_t kPermissionBits = 0777;
constexpr size_t kMostPathText = 4094;  // bytes

// The text by which the system calls know a path.
class FileName {
public:
    explicit FileName(Path path, bool changes = false);  // changes: forgets what was remembered of the file
    // 1 for a path that is not absolute and for a name with a zero byte, which would mean another file. A path that is
    // too long or lies on the network has an empty text, so that the system finds nothing.
    MgErr Error() const { return m_error; }
    operator const char*() const { return m_text.c_str(); }
    const std::string& Text() const { return m_text; }

private:
    MgErr m_error = kErrNone;
    std::string m_text;
};

// Of a failed write: a full disk is told apart.
MgErr WriteErrorOf(int32_t error, MgErr otherwise);
// 7 when nothing is there.
MgErr GetStatus(const char* name, bool followLinks, struct stat* status);
// Resolves links and what else the system resolves in the part that exists.
void CanonicalizePathText(std::string* text);
MgErr SetRights(const char* name, ConstPStr owner, ConstPStr group, const uint32_t* permissions);

// From the positions of both. The name is for messages.
MgErr CopyData(int source, int destination, const char* name, int64_t* copied);
bool IsThere(const char* name);  // a link counts, whatever it leads to
