// Opening and closing of measurement files, for all kinds of them.
#pragma once
#include <atomic>
#include <string>

#include "kvrf/KvsNode.h"
#include "qxrt/Execution.h"
#include "qxrt/Paths.h"

// After the library has opened a file: makes the refnum, and sees to it that the file is closed with the program. The
// file is closed when that fails. root: the file's own object is made when there is none.
void AdoptKVRFFile(qxKvsFileLock& lock, uint64_t file, uint32_t* refnum, CleanupProc close, bool root);
// After the library has closed it. close: null when it is being called.
void ReleaseKVRFFile(qxKvsFileLock& lock, uint32_t refnum, CleanupProc close);

inline void* CleanupArgument(uint32_t refnum) {
    return reinterpret_cast<void*>(uintptr_t{refnum});
}
inline uint32_t RefnumOfCleanup(const void* argument) {
    return static_cast<uint32_t>(reinterpret_cast<uintptr_t>(argument));
}

// How files are closed that their programs have left open: whatever fails, they are closed.
void CloseKVRFFileAtEnd(void* refnum);
void CloseKVRFFileInMemoryAtEnd(void* refnum);
void CloseAdvancedKVRFFileAtEnd(void* refnum);

struct KvsDump {
    Path path;
    bool option;
};
// atEnd: as above. In-memory files are written to a file before, when there is one to dump to.
MgErr KVSFileCloseWorker(uint32_t refnum, bool inMemory, const KvsDump& dump, bool atEnd);

// A file that the library may work with, in a folder that nobody else can enter. It is removed after success only,
// since it may hold what the library did not get to write back.
class KvsWorkFile {
public:
    explicit KvsWorkFile(std::atomic<uint32_t>* made);   // the number of files of its kind, which begins its name
    const char* Text() const { return m_path.c_str(); }  // its path; empty when none can be made
    void Remove();

private:
    std::string m_folder, m_path;
};
