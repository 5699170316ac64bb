// What the file operations share.
#pragma once
#include <sys/stat.h>

#include <string>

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

// Closes at the end of the scope.
class AutoDescriptor {
public:
    explicit AutoDescriptor(int fd) : m_fd(fd) {}
    ~AutoDescriptor() { Close(); }
    AutoDescriptor(const AutoDescriptor&) = delete;
    AutoDescriptor& operator=(const AutoDescriptor&) = delete;
    explicit operator bool() const { return m_fd >= 0; }
    operator int() const { return m_fd; }
    int Release();
    bool Close();  // whether that went well
    void Reset(int fd) {
        Close();
        m_fd = fd;
    }

private:
    int m_fd;
};

// Keeps other processes, and other threads, that take it from replacing files of one folder. It leaves no file behind.
class FolderLock {
public:
    FolderLock() : m_folder(-1) {}
    // 5 when somebody keeps it for long. Where the system has no such locks there is none, and no error.
    MgErr Take(const std::string& fileName);

private:
    AutoDescriptor m_folder;
};

// A copy of an open file that takes its place in one step, when it is whole. Who has the former file open keeps it.
class FileReplacement {
public:
    FileReplacement() : m_copy(-1) {}
    ~FileReplacement();
    // 5 when somebody has replaced the file since it was opened.
    MgErr Begin(int former);
    // Null when the file has to be changed in place: it has other names or none, or its folder takes no new file.
    File TakeFile();
    MgErr Finish();  // what was written to the file has been flushed

private:
    FolderLock m_lock;
    AutoDescriptor m_copy;
    std::string m_target, m_temporary;  // the second one empty when there is none
};
