// Replaces a file in one step, when the new one is whole: who reads it finds the old content or the new one, also after
// a power failure, and who has the old file open keeps that. Without Finish everything stays as it was, and a process
// that is killed leaves nothing behind.
//
// Links stay; what they lead to is replaced. The new file gets the rights of the former one. Some files have to keep
// their place and get the new content there, once it is whole: those with several names, those whose folder takes no
// new file or doesn't let the old one go, and those of another user who would lose a right, because only a privileged
// process can give files away. A process that ends while it writes over one leaves the new content in a file
// "qxrt$$.TMP..." beside it, where the folder takes one.
#pragma once
#include <ctime>
#include <string>

#include "mgcore/AutoDescriptor.h"
#include "mgcore/MgTypes.h"
#include "mgcore/Path.h"
#include "qxrt/Files.h"

struct stat;

// Locks the open file against other processes that use this function, and waits for them. kErrFileBusy when another
// process keeps the lock for long. Disks of other machines have no such locks.
MgErr LockWhole(int fd);
void UnlockWhole(int fd);
bool IsOnNetworkDisk(int fd);
// The same for a file that is changed again and again; isOnNetworkDisk is asked once, with IsOnNetworkDisk. On network
// disks the lock holds for all machines that use it, and makes their changes visible here.
MgErr LockForChange(File file, bool isOnNetworkDisk);
void UnlockAfterChange(File file, bool isOnNetworkDisk);

// A lock for replacing files of one folder. It holds for all processes and threads that use it, and leaves no file
// behind.
class FolderLock {
public:
    FolderLock() : m_folder(-1) {}
    // kErrFileBusy when another process keeps the lock for long. 0, without a lock, where the system has no such locks.
    MgErr Take(const std::string& fileName);

private:
    AutoDescriptor m_folder;
};

// Makes sure that the file has room for so many bytes. Answers the system's error, or 0. Signals don't interrupt it.
int ReserveSpace(int fd, int64_t size);

// Writes the content of a file, or the names in a folder, to the disk. Otherwise a file that replaces another one could
// be empty after a power failure. Files that can't be opened are skipped.
MgErr SyncToDisk(const std::string& name);

// The size and the date of an open file, which tell whether others have changed it.
struct FileState {
    bool hasName = false;
    int64_t size = 0;
    timespec modified{};
    static FileState Of(int fd);
    static FileState Of(const std::string& name);
    bool IsOtherThan(const FileState& before) const;  // by size or date
};

// Whether the name still leads to the open file. Others may have moved that away, and put another one in its place.
bool IsFileCalled(int fd, const std::string& name);

// The file to which a name leads, whether or not it exists already.
std::string FileBehindLinks(const std::string& name);

// As FCopyThenRemove, but answers kErrFileBusy when others have changed the destination since that state. null:
// whatever its state.
MgErr FCopyThenRemoveUnlessChanged(Path source, Path destination, const FileState* known);

class FileReplacement {
public:
    FileReplacement() : m_new(-1) {}
    ~FileReplacement();
    // Starts with an empty file. permissions: used if no file is replaced. kErrNotFound when its folder is missing,
    // kErrIO for a folder, a pipe and the like.
    MgErr Begin(const std::string& name, uint32_t permissions);
    // Starts with a copy of an open file, whose state was known when its owner read it. kErrFileBusy when the file has
    // been replaced or changed since then, kErrNotFound when it has been deleted.
    MgErr BeginWithCopy(int former, const FileState& known);
    // Call this before Finish, when the new content is complete: others who begin with a copy wait from now on. 5 when
    // the file has changed since that state; then it must not be replaced.
    MgErr LockUnlessChanged(const FileState& known);
    // The new file; after Finish it is another descriptor, which knows the file's name.
    int Descriptor() const { return m_new; }
    void SetPermissions(uint32_t permissions);
    // Gives the new file its place. Its content is always on the disk before anybody sees it. synced: waits until the
    // name is on the disk, too, so that no power failure brings the old file back. isLocked: the caller has locked the
    // old file by LockWhole.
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
    int m_former = -1;                     // belongs to the caller
    FileState m_known;                     // of m_former
    std::string m_target, m_temporary;     // m_temporary is empty while the new file has no name
    bool m_keepsPlace = false;
};
