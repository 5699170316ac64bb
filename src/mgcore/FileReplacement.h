// Replaces a file in one step, when the new one is whole: who reads it finds the old content or the new one, also after
// a power failure, and who has the old file open keeps that. Without Finish everything stays as it was, and a process
// that is killed leaves nothing behind.
//
// Links stay; what they lead to is replaced. The new file gets the rights of the former one. Some files have to keep
// their place and get the new content there, once it is whole: those with several names, those whose folder takes no
// new file, and those of another user who would lose a right, because only a privileged process can give files away. A
// process that ends while it writes over one leaves the new content in a file "qxrt$$.TMP..." beside it, where the
// folder takes one.
#pragma once
#include <ctime>
#include <string>

#include "mgcore/AutoDescriptor.h"
#include "mgcore/MgTypes.h"
#include "mgcore/Path.h"
#include "qxrt/Files.h"

struct stat;

// Waits for other processes that have locked the open file likewise. 5 when somebody keeps it for long. Disks of other
// machines have no such locks.
MgErr LockWhole(int fd);
void UnlockWhole(int fd);
bool IsOnNetworkDisk(int fd);
// The same for who changes a file again and again, and has asked that once. On disks of other machines it keeps out all
// machines that take it, and makes their changes seen here.
MgErr LockForChange(File file, bool isOnNetworkDisk);
void UnlockAfterChange(File file, bool isOnNetworkDisk);

// Keeps other processes, and other threads, that take it from replacing files of one folder. It leaves no file behind.
class FolderLock {
public:
    FolderLock() : m_folder(-1) {}
    // 5 when somebody keeps it for long. Where the system has no such locks there is none, and no error.
    MgErr Take(const std::string& fileName);

private:
    AutoDescriptor m_folder;
};

// Makes sure that the file can take so many bytes; answers the system's error, or 0. Signals don't end it half-way.
int ReserveSpace(int fd, int64_t size);

// Brings the content of a file, or the names in a folder, to the disk. What takes the place of another file could else
// be empty after a power failure. What can't be opened is left alone.
MgErr SyncToDisk(const std::string& name);

// What tells that others have changed an open file.
struct FileState {
    bool hasName = false;
    int64_t size = 0;
    timespec modified{};
    static FileState Of(int fd);
    static FileState Of(const std::string& name);
    bool IsOtherThan(const FileState& before) const;  // by size or date
};

// Whether the name still leads to the open file. Others may have moved that away, and put another one there.
bool IsFileCalled(int fd, const std::string& name);

// As FCopyThenRemove, but 5 for a destination that others have changed since it was in this state. null: for any.
MgErr FCopyThenRemoveUnlessChanged(Path source, Path destination, const FileState* known);

class FileReplacement {
public:
    FileReplacement() : m_new(-1) {}
    ~FileReplacement();
    // Starts with an empty file. permissions: of one that replaces none. 7 for a link that leads nowhere, 6 for what is
    // no file of data.
    MgErr Begin(const std::string& name, uint32_t permissions);
    // Starts with a copy of an open file, which was in this state when its owner read it. 5 when somebody has replaced
    // or changed it since, 7 when it has been deleted.
    MgErr BeginWithCopy(int former, const FileState& known);
    // Before Finish, when the new content is there: whoever begins with a copy waits from now on. 5 when the file has
    // changed since it was in this state; then it is somebody else's.
    MgErr LockUnlessChanged(const FileState& known);
    int Descriptor() const { return m_new; }  // of the new file; another one, which knows its name, after Finish
    void SetPermissions(uint32_t permissions);
    // The content is always on the disk before anybody sees it. synced: its name is, too, and no power failure brings
    // the old file back. isLocked: the caller has locked what is replaced, by LockWhole.
    MgErr Finish(bool synced = true, bool isLocked = false);
    bool KeepsPlace() const { return m_keepsPlace; }

private:
    MgErr MakeNew(const struct stat* former, uint32_t permissions);
    void CopyRights(const struct stat& former);
    MgErr GiveName();
    MgErr CopyToName();
    MgErr WriteOver(bool isLocked);

    FolderLock m_lock;
    AutoDescriptor m_new;
    int m_former = -1;                     // borrowed
    std::string m_target, m_temporary;     // the second one empty while the new file has no name
    bool m_keepsPlace = false;
};
