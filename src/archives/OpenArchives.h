// Open VI archives. One that is opened for writing is worked on as a temporary copy, which replaces its bytes when the
// last user has closed it. While a program switches caching on, archives stay open for the next user.
#pragma once
#include "mgcore/PathRef.h"
#include "qxrt/Archives.h"

class IServiceObject;

constexpr uint32_t kArchiveType = FourCC("QXAR"), kArchiveCreator = FourCC("QRNX");
enum : uint32_t { kOpenArchiveToWrite = 0, kOpenArchiveToRead = 1 };

// Archives are used by one thread at a time. Everything that handles their data holds this; it may be held twice.
class ArchiveLock {
public:
    ArchiveLock();
    ~ArchiveLock();
    ArchiveLock(const ArchiveLock&) = delete;
    ArchiveLock& operator=(const ArchiveLock&) = delete;
};

// An archive that is open for the length of a scope.
class OpenedArchive {
public:
    OpenedArchive(Path path, uint32_t mode) : m_error(OpenArchive(path, &m_refNum, mode)) {}
    ~OpenedArchive() { Close(); }
    OpenedArchive(const OpenedArchive&) = delete;
    OpenedArchive& operator=(const OpenedArchive&) = delete;
    MgErr Error() const { return m_error; }
    uint32_t RefNum() const { return m_refNum; }
    MgErr Close();  // tells whether changes have been written

private:
    ArchiveLock m_lock;
    uint32_t m_refNum = 0;
    MgErr m_error;
};

// Writes back and closes what leads to the path. kErrFileBusy when somebody uses it.
MgErr FlushArchivePath(Path path);
MgErr WriteArchiveNow(Path path);  // the same, but what others still change is written when they close it
MgErr FlushArchiveCache();         // everything that nobody uses; the caching itself goes on
void BeginArchiveCaching();
void EndArchiveCaching();
bool IsArchiveCaching();

uint32_t DateOfOpenArchive(uint32_t archive, bool creation);  // of its file; 0 when it is not one of the open ones

// How often writing back is tried, and the time between the attempts.
struct ArchiveWriteBack {
    int32_t attempts, pauseMs;
};
extern ArchiveWriteBack gArchiveWriteBack;

IServiceObject* GetArchiveService();
