// Refnums of open files, as the file routines use them; those for programs are in qxrt/FileIO.h.
#pragma once
#include <atomic>
#include <condition_variable>
#include <mutex>

#include "mgcore/Path.h"
#include "qxrt/FileIO.h"
#include "tdcore/TDImpPtr.h"

class Endianizer;
struct QE;

// All that belongs to an open file. Whoever works with it holds it, by an OpenFile.
struct FileRefNumInfo {
    Path path = nullptr;       // owned
    File file = nullptr;       // null once it is closed
    uint32_t record = 0;       // the next record of a data log
    uint32_t dataVersion = 0;  // the version of a data log's records
    uint64_t context = 0;      // the application context with the classes of objects in them
    // Where a converted text ended with a carriage return: a line feed there is the second half of its line end.
    uint64_t afterReturn = 0;
    uint16_t access = 0;
    TDImpPtr logType;  // the type of a data log's records, once somebody has asked for it, and where they begin
    uint64_t logStart = 0;
    std::atomic<bool> disposed = false;  // true: the last one who still uses the record frees it

    // Whose turn it is; others wait for it. The mutex guards the rest, and the file while it is exchanged; nobody waits
    // for a device with it.
    std::atomic<pthread_t> thread{};   // 0: nobody's
    int32_t uses = 0;                  // the OpenFiles of that thread
    std::atomic<int32_t> waiting = 0;  // threads that look whether it is their turn, or their program is being aborted
    std::mutex mutex;
    std::condition_variable turn;
    QE* element = nullptr;  // the clump that works with a pipe or a device there
    bool closes = false;    // nobody may wait for the pipe or the device any more
};

// Holds an open file, so that no other thread uses or closes it: one routine's reads and writes stay together. An abort
// of the program ends its wait for a pipe or a device, or for its turn there, with error kErrBadArg.
class OpenFile {
public:
    explicit OpenFile(MagicCookie refnum, bool closes = false);  // closes: also for a program that is being aborted
    ~OpenFile();
    OpenFile(const OpenFile&) = delete;
    OpenFile& operator=(const OpenFile&) = delete;
    explicit operator bool() const { return m_info != nullptr; }  // false: no such refnum, error kErrBadArg
    FileRefNumInfo* operator->() const { return m_info; }
    File Get() const { return m_info->file; }
    File Exchange(File file) const;  // answers the former file
    MgErr Written() const;           // after writing: brings all to the disk for a file without buffers
    // The same after writing a value from start on. When the value didn't get to the file whole it is taken back, as it
    // would shift all that follow.
    MgErr Written(MgErr err, uint64_t start) const;
    uint64_t Position() const;  // UINT64_MAX for files that have none

private:
    FileRefNumInfo* m_info;
    const MagicCookie m_refnum;
};

MgErr InitFileIO();
void UninitFileIO();
class IServiceObject;
IServiceObject* GetFileIOService();

MgErr NewFileRefNum(Path path, File file, MagicCookie* refnum, uint16_t access, uint32_t dataVersion);
MgErr DisposeFileRefNum(MagicCookie refnum);  // the file stays open
MgErr CloseFileRefNum(MagicCookie refnum);
void FileRefnumCleanupProc(void* refnum);  // closes what a program has left open

// How CreateFileForRefnum makes a file. Its record is the type of a data log's records; null for a file of bytes.
struct FileCreation {
    bool replace;
    uint16_t access, deny;
    ConstPStr group = nullptr;
    const uint32_t* permissions = nullptr;  // null: those that the file has, or that new files get
};
MgErr CreateFileForRefnum(Path path, const FileCreation& how, const TDImpPtr& record, MagicCookie* refnum);

// Tells what an error of a file without buffers means: kErrNotWholeSectors and kErrNotAligned for bytes that don't fit
// the disk's sectors.
MgErr UnbufferedIOError(MgErr err, MagicCookie refnum, int64_t byteCount, bool transfer);

// The file of a routine that takes a path or a refnum. It closes the file only if it has opened it, and reports errors
// of closing.
class FileArgument {
public:
    FileArgument(uint64_t file, int32_t isPath, uint16_t operation, uint16_t access, MagicCookie* refnum);
    MgErr Error() const { return m_error; }
    MagicCookie Refnum() const { return m_refnum; }
    MgErr Finish(MgErr err);  // call it at the end; answers the first error

private:
    MagicCookie m_refnum = 0;
    MgErr m_error = kErrNone;
    bool m_closes = false;
};
