// An open file: a descriptor, a position and a buffer. What was read ahead counts until the program seeks, takes a lock,
// or writes to the same file through any of its open files; what was written waits for 4 KB, or
// for a tenth of a second.
//
// System errors are answered as such, 0 for none.
#pragma once
#include <sys/types.h>

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>

#include "mgcore/FileLocksPriv.h"
#include "qxrt/Files.h"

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
    // The next write, at the start, empties the file before. One of up to 4 KB that has just the file's length goes
    // over what is there instead: nobody finds anything but the former content or the new one.
    void EmptyWithNextWrite();
    // Of a write that has failed: the next one comes in its place. Until then the file keeps the part that it got.
    void TakeBack(uint64_t start);
    int Close();
    int Tell(uint64_t* position);
    int Seek(uint64_t position);
    int GetSize(uint64_t* size);
    int SetSize(uint64_t size);
    int Lock(const struct flock& range);
    // For who changes the file again and again while other machines do, too. Each turn at the lock costs some questions
    // to the server, and brings all to its disk: so it is kept for a tenth of a second, over many changes.
    int LockForChange();
    bool EndChange();  // true: it was kept so long that others should have their turn now
    void KeepLock(std::unique_ptr<FileLock> lock) { m_lock = std::move(lock); }  // of the same descriptor
    bool IsLocked() const { return m_lock && m_lock->IsWhole(); }
    // Whoever waits for a pipe or a device, or would have to, gets ECANCELED from now on.
    void EndWaiting();
    static void WriteWaiting();  // of all open files
    static void WriteWaitingTo(const struct stat& status);  // of those that are open to this file

private:
    friend void FlushOpenFiles();
    static void HoldForFork();
    static void GoOnAfterFork();
    static void LetGoAfterFork();
    static const int s_atFork;
    static constexpr size_t kLeastBuffer = 4096, kMostBuffer = 65536;

    class Use {
    public:
        explicit Use(FileStream& file) : m_lock(file.m_mutex) { file.NoteLocked(file.PositionLocked()); }

    private:
        const std::lock_guard<std::mutex> m_lock;
    };

    // These expect the mutex held.
    void NoteLocked(uint64_t position) {
        m_goesTo = position;
        std::atomic_signal_fence(std::memory_order_seq_cst);  // the compiler changes nothing else before
    }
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
    int SetChangeLockLocked(short type);

    std::mutex m_mutex;
    const int m_fd;
    std::unique_ptr<FileLock> m_lock;  // null for none
    int m_wake = -1;  // readable once nobody shall wait; only of what may let wait
    const bool m_canRead, m_canWrite, m_isSynchronous;
    bool m_canSeek, m_isRegular = false;
    std::atomic<uint32_t>* m_changes;  // counts what this process has written to the file
    uint32_t m_seenChanges = 0;

    uint64_t m_at = 0;                  // where the buffer's first byte lies in the file
    size_t m_next = 0, m_used = 0;      // in the buffer; they are the same for bytes that wait to be written
    uint64_t m_goesTo = 0;              // the position for a child that is forked while a thread uses the file
    bool m_isDirty = false, m_hasFailed = false;  // a failed write is tried again before the next one
    uint64_t m_grownFrom = 0, m_grownTo = 0;      // by the last writes that followed each other
    uint64_t m_lastStart = 0;                     // of the last small write
    bool m_emptiesNext = false;                   // what is written next does
    uint64_t m_partStart = 0, m_partEnd = 0;      // by what a failed write has left; no end: nothing
    size_t m_step = kLeastBuffer;       // to read next; it grows with each one that follows another
    std::unique_ptr<uint8_t[]> m_large;
    uint8_t m_small[kLeastBuffer];
    uint8_t* m_buffer = m_small;

    bool m_hasChangeLock = false, m_isChanged = false;  // the second one: somebody needs that lock now
    int64_t m_changeLockMs = 0;                         // when it was taken

    uint32_t m_pass = 0;                                 // the last one in which WriteWaiting looked at it
    FileStream *m_before = nullptr, *m_after = nullptr;  // all that are open
};
