// Opening and closing of measurement files, for all kinds of them.
#pragma once
#include <atomic>
#include <string>

#include "kvrf/KvsNode.h"
#include "qxrt/Execution.h"
#include "qxrt/Paths.h"

// Call this after the library has opened a file: it makes the refnum, and has the file closed with the program. When
// that fails the file is closed. root: makes the file's own object when it is missing.
void AdoptKVRFFile(qxKvsFileLock& lock, uint64_t file, uint32_t* refnum, CleanupProc close, bool root);
// Call this after the library has closed a file. close: null when that function itself calls.
void ReleaseKVRFFile(qxKvsFileLock& lock, uint32_t refnum, CleanupProc close);

inline void* CleanupArgument(uint32_t refnum) {
    return reinterpret_cast<void*>(uintptr_t{refnum});
}
inline uint32_t RefnumOfCleanup(const void* argument) {
    return static_cast<uint32_t>(reinterpret_cast<uintptr_t>(argument));
}

// Closes a file that its program has left open, whatever fails.
void CloseKVRFFileAtEnd(void* refnum);
void CloseKVRFFileInMemoryAtEnd(void* refnum);
void CloseAdvancedKVRFFileAtEnd(void* refnum);

struct KvsDump {
    Path path;
    bool option;
};
// atEnd: the program has ended, and the file is closed whatever fails. In-memory files are first written to a file, if
// dump names one.
MgErr KVSFileCloseWorker(uint32_t refnum, bool inMemory, const KvsDump& dump, bool atEnd);

// A file for the library to work with, in a folder that nobody else can enter. It is removed only after success, since
// it may hold data that the library could not write back.
class KvsWorkFile {
public:
    // Made: counts the files of a kind; the number begins their names.
    explicit KvsWorkFile(std::atomic<uint32_t>* made);
    const char* Text() const { return m_path.c_str(); }  // the file's path; empty when none can be made
    void Remove();

private:
    std::string m_folder, m_path;
};
