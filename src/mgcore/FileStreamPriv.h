// An open file: a descriptor, a position and a buffer. What was read ahead counts until the program seeks, takes a
// lock, or writes to the same file through any of its open files; what was written waits for 4 KB, or until the file is
// flushed or closed, or the process ends.
//
// System errors are answered as such, 0 for none.
#pragma once
#include <sys/types.h>

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>

#include "qxrt/Files.h"

struct flock;
struct stat;

// type: F_RDLCK, F_WRLCK or F_UNLCK. Nobody is waited for.
int LockWholeFile(int fd, short type);
// To the system, before a file is copied, or moved to another disk; null for all files.
void FlushOpenFiles(const struct stat* one);

struct FileStream {
public:
    FileStream(int fd, uint32_t openMode);  // takes the descriptor over
    ~FileStream();
    FileStream(const FileStream&) = delete;
    FileStream& operator=(const FileStream&) = delete;

    int Descriptor() const { return m_fd; }
    int Read(void* to, size_t count, size_t* got);  // fewer only at the end
    int ReadLine(std::string* line, size_t most, bool* ended);
    int Write(const void* from, size_t count, size_t* done);
    int Flush();  // to the system
    void DropWritten();
    // Of a write that has failed: the next one comes in its place. Until then the file keeps the part that it got.
    void TakeBack(uint64_t start);
    int Close();
    int Tell(uint64_t* position);
    int Seek(uint64_t position);
    int GetSize(uint64_t* size);
    int SetSize(uint64_t size);
    int Lock(const struct flock& range);
    // Whoever waits for a pipe or a device, or would have to, gets ECANCELED from now on.
    void EndWaiting();

private:
    friend void FlushOpenFiles(const struct stat* one);
    static constexpr size_t kLeastBuffer = 4096, kMostBuffer = 65536;

    // These expect the mutex held.
    uint64_t PositionLocked() const { return m_at + m_next; }
    int PrepareToReadLocked();
    ssize_t ReadSomeLocked(void* to, size_t count);  // behind the buffer, which is used up
    ssize_t FillLocked();
    int WriteOutLocked(const uint8_t* from, size_t count, size_t* done);
    int FlushLocked();
    void ForgetLocked();  // what was read ahead
    void DropLocked();    // what waits to be written
    uint64_t EndLocked() const;
    void CutPartLocked(size_t count);  // before so many bytes are written
    bool WaitLocked(short events);

    std::mutex m_mutex;
    const int m_fd;
    int m_wake = -1;  // readable once nobody shall wait; only of what may let wait
    const bool m_canRead, m_canWrite, m_isSynchronous;
    bool m_canSeek, m_isRegular = false;
    std::atomic<uint32_t>* m_changes;  // counts what this process has written to the file
    uint32_t m_seenChanges = 0;

    uint64_t m_at = 0;                            // where the buffer's first byte lies in the file
    size_t m_next = 0, m_used = 0;                // in the buffer; they are the same for bytes that wait to be written
    bool m_isDirty = false, m_hasFailed = false;  // a failed write is tried again before the next one
    uint64_t m_grownFrom = 0, m_grownTo = 0;      // by the last writes that followed each other
    uint64_t m_lastStart = 0;                     // of the last small write
    uint64_t m_partStart = 0, m_partEnd = 0;      // by what a failed write has left; no end: nothing
    size_t m_step = kLeastBuffer;                 // to read next; it grows with each one that follows another
    std::unique_ptr<uint8_t[]> m_large;
    uint8_t m_small[kLeastBuffer];
    uint8_t* m_buffer = m_small;

    FileStream *m_before = nullptr, *m_after = nullptr;  // all that are open
};
