// An open file: a descriptor, a position and a buffer. What was read ahead counts until the program seeks, takes a
// lock, or writes to the same file through any of its open files; what was written waits for 4 KB, or until a thread
// that serves all files comes to it, which takes a millisecond at most if the disk isn't busy. While the process has
// the file open twice nothing waits: who reads it, or adds to it, must find all.
//
// System errors are answered as such, 0 for none.
#pragma once
#include <sys/types.h>

#include <atomic>
#include <bitset>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>

#include "qxrt/Files.h"

struct flock;
struct stat;

// Writes buffered data to the system, before a file is read, measured or copied. null: of all files. False when
// the process doesn't have it open for writing.
bool FlushOpenFiles(const struct stat* one);

struct FileStream {
public:
    FileStream(int fd, uint32_t openMode);  // takes the descriptor over
    ~FileStream();
    FileStream(const FileStream&) = delete;
    FileStream& operator=(const FileStream&) = delete;

    int Descriptor() const { return m_fd; }
    int Read(void* to, size_t count, size_t* got);  // reads less only at the end
    int ReadLine(std::string* line, size_t most, bool* ended);
    int Write(const void* from, size_t count, size_t* done);
    int Flush();  // writes buffered data to the system
    void DropWritten();
    void TakeBack(uint64_t start);  // takes back a failed write that began at start
    int Close();
    int Tell(uint64_t* position);
    int Seek(uint64_t position);
    int GetSize(uint64_t* size);
    int SetSize(uint64_t size);
    int Lock(const struct flock& range, int (*lock)(int fd, const struct flock& range));  // see FileLocksPriv.h
    void AllowWaiting(bool allow);  // after false, who waits for a pipe or a device, or would have to, gets ECANCELED
    bool CanWait() const { return m_wake >= 0; }

private:
    friend bool FlushOpenFiles(const struct stat* one);
    static bool StartWriter();
    static void* WriteBuffersOut(void*);
    static void WriteAllOut();
    static bool WriteOneOut(uint32_t round);
    static constexpr size_t kLeastBuffer = 4096, kMostBuffer = 65536;

    // Call these with the mutex.
    uint64_t PositionLocked() const { return m_at + m_next; }
    int PrepareToReadLocked();
    ssize_t ReadSomeLocked(void* to, size_t count);  // reads past the buffer, which must be used up
    ssize_t FillLocked();
    int WriteOutLocked(const uint8_t* from, size_t count, size_t* done);
    int FlushLocked();
    void ForgetLocked();  // drops data that were read ahead
    void DropLocked();    // drops data that aren't written yet
    uint64_t EndLocked() const;
    void CutGrownLocked(uint64_t start);
    bool WaitLocked(short events);

    std::mutex m_mutex;
    const int m_fd;
    int m_wake = -1;  // readable while nobody may wait; only for pipes and devices
    const bool m_canRead, m_canWrite, m_isSynchronous;
    bool m_canSeek, m_isRegular = false;
    dev_t m_disk = 0;
    ino_t m_number = 0;                 // on the disk
    std::atomic<uint32_t>* m_changes;   // counts the writes of this process to the file
    std::atomic<uint32_t>* m_openings;  // how often this process has the file open
    uint32_t m_seenChanges = 0;

    uint64_t m_at = 0;              // the position of the buffer's first byte in the file
    size_t m_next = 0, m_used = 0;  // positions in the buffer; equal while it holds written data
    std::atomic<bool> m_isDirty = false;
    bool m_hasFailed = false;  // a failed write is tried again before the next one
    // The range by which the last consecutive writes have lengthened the file.
    uint64_t m_grownFrom = 0, m_grownTo = 0;
    std::bitset<kLeastBuffer> m_starts;  // where the writes begin whose data wait in the buffer
    uint32_t m_lastRound = 0;      // in which the thread for all files has written the buffer out
    size_t m_step = kLeastBuffer;  // the size of the next read; grows with each consecutive one
    std::unique_ptr<uint8_t[]> m_large;
    uint8_t m_small[kLeastBuffer];
    uint8_t* m_buffer = m_small;

    // A list of the files whose data may wait in a buffer. Programs have hundreds of others open.
    bool IsListed() const { return m_canWrite && m_isRegular; }
    FileStream *m_before = nullptr, *m_after = nullptr;
    int m_users = 0;  // who flush it without having locked the list, which guards this
};
