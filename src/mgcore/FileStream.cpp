#include "mgcore/FileStreamPriv.h"

#include <fcntl.h>
#include <poll.h>
#include <pthread.h>
#include <sched.h>
#include <sys/eventfd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <climits>
#include <condition_variable>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <new>
#include <thread>
#include <utility>

#include "mgcore/FileLocksPriv.h"
#include "mgcore/FileManager.h"

namespace {

// Each may serve several files: then a reader reads unchanged data again, and small writes don't wait in a buffer.
constexpr size_t kCounters = 1 << 16;
std::atomic<uint32_t> gChanges[kCounters], gOpenings[kCounters];

std::mutex gListMutex;  // lock it before the mutex of a file
FileStream* gOpenFiles;
std::condition_variable& gUserLeft = *new std::condition_variable;  // files are also closed while the process ends

// The thread that writes buffers out.
pthread_t gWriter;
std::atomic<bool> gHasWriter;     // without it data are written at once, since nobody would write them later
std::atomic<uint32_t> gIsWanted;  // a buffer may wait for it
std::atomic<bool> gIsBusy;        // with a disk that may be silent: meanwhile data for others are written at once
std::mutex gWriting;              // held while it writes; lock it before the list's mutex
void WakeWriter() {
    if (!gIsWanted.exchange(true)) gIsWanted.notify_one();
}

// The calling thread gets the priority and the processors of the process's first one. A thread inherits them from the
// one that starts it, which may be a time-critical part of a program.
void RunAsTheProcessDoes() {
    const pid_t process = getpid();
    sched_param priority{};
    cpu_set_t processors;
    if (!sched_getparam(process, &priority)) sched_setscheduler(0, sched_getscheduler(process), &priority);
    if (!sched_getaffinity(process, sizeof processors, &processors))
        sched_setaffinity(0, sizeof processors, &processors);
}

}  // namespace

// Others see what a program writes, and a signal that ends the process finds it in the file. The first piece goes there
// at once; those of a quick series are collected while the thread rests, or the series would take three times as long.
void* FileStream::WriteBuffersOut(void*) {
    constexpr std::chrono::milliseconds kRest(1);
    RunAsTheProcessDoes();
    pthread_setname_np(pthread_self(), "QX_Files");
    for (;; std::this_thread::sleep_for(kRest)) {
        gIsWanted.wait(false);
        gIsWanted = false;
        if (!gHasWriter) return nullptr;
        const std::lock_guard<std::mutex> lock(gWriting);
        WriteAllOut();
    }
}

// Call it with gWriting.
void FileStream::WriteAllOut() {
    static uint32_t round = 0;
    round++;
    while (WriteOneOut(round)) {
    }
}

// False when each buffer that waited has had its turn in this round.
bool FileStream::WriteOneOut(uint32_t round) {
    std::unique_lock<std::mutex> list(gListMutex);
    for (FileStream* file = gOpenFiles; file; file = file->m_after) {
        const std::unique_lock<std::mutex> lock(file->m_mutex, std::try_to_lock);
        if (!lock) WakeWriter();  // somebody works with the file: it is looked at again
        if (!lock || !file->m_isDirty || file->m_hasFailed || file->m_lastRound == round) continue;
        file->m_lastRound = round;
        list.unlock();  // the disk may be slow, and other files are opened meanwhile
        gIsBusy = true;
        file->FlushLocked();
        gIsBusy = false;
        return true;
    }
    return false;
}

bool FileStream::StartWriter() {
    // A host may end without closing its files, while its other threads still write.
    atexit([] {
        if (!gHasWriter.exchange(false)) return;
        WakeWriter();
        pthread_join(gWriter, nullptr);
        FlushOpenFiles(nullptr);
    });
    // A child has no such thread, but the mutex of each file as it was. What waits is written before, or both processes
    // would write it.
    pthread_atfork(
        [] {
            gWriting.lock();
            if (gHasWriter) WriteAllOut();  // not in a child, where others may have left the list locked
        },
        [] { gWriting.unlock(); },
        [] {
            gHasWriter = false;
            gWriting.unlock();
        });
    sigset_t all, before;
    sigfillset(&all);
    pthread_sigmask(SIG_SETMASK, &all, &before);  // signals are for the host's threads
    gHasWriter = true;
    if (pthread_create(&gWriter, nullptr, WriteBuffersOut, nullptr)) gHasWriter = false;
    pthread_sigmask(SIG_SETMASK, &before, nullptr);
    return gHasWriter;
}

bool FlushOpenFiles(const struct stat* one) {
    bool isOpen = false;
    std::unique_lock<std::mutex> list(gListMutex);
    for (FileStream* file = gOpenFiles; file; file = file->m_after) {
        if (one && (file->m_disk != one->st_dev || file->m_number != one->st_ino)) continue;
        isOpen = true;
        if (!file->m_isDirty) continue;
        file->m_users++;  // it stays in the list
        list.unlock();
        file->Flush();
        list.lock();
        if (!--file->m_users) gUserLeft.notify_all();
    }
    return isOpen;
}

FileStream::FileStream(int fd, uint32_t openMode)
    : m_fd(fd),
      m_canRead(openMode % 4 <= kOpenReadOnly),
      m_canWrite(openMode % 4 != kOpenReadOnly),
      m_isSynchronous(openMode & kOpenSynchronous),
      m_canSeek(lseek(fd, 0, SEEK_CUR) >= 0),
      m_changes(gChanges),
      m_openings(gOpenings) {
    struct stat status;
    if (!fstat(fd, &status)) {
        m_isRegular = S_ISREG(status.st_mode);
        const size_t counter = (status.st_ino ^ status.st_dev) % kCounters;
        m_changes = &gChanges[counter];
        m_openings = &gOpenings[counter];
        m_disk = status.st_dev;
        m_number = status.st_ino;
        if (!m_isRegular && !S_ISBLK(status.st_mode)) m_wake = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
    }
    ++*m_openings;
    if (m_isRegular) FlushOpenFiles(&status);  // who opens a file finds what this process has written to it
    if (!IsListed()) return;
    [[maybe_unused]] static const bool hasStarted = StartWriter();
    const std::lock_guard<std::mutex> lock(gListMutex);
    m_after = gOpenFiles;
    if (m_after) m_after->m_before = this;
    gOpenFiles = this;
}

FileStream::~FileStream() {
    if (IsListed()) {
        std::unique_lock<std::mutex> list(gListMutex);
        gUserLeft.wait(list, [this] { return !m_users; });
        (m_before ? m_before->m_after : gOpenFiles) = m_after;
        if (m_after) m_after->m_before = m_before;
    }
    if (m_wake >= 0) close(m_wake);
    --*m_openings;
}

int FileStream::Close() {
    const std::lock_guard<std::mutex> lock(m_mutex);
    const int written = FlushLocked();
    EndLocks(m_fd);
    const int closed = close(m_fd) ? errno : 0;
    m_isDirty = false;
    return written ? written : closed;
}

// ---- The system's part

bool FileStream::WaitLocked(short events) {
    if (m_wake < 0) return true;
    pollfd both[] = {{m_fd, events, 0}, {m_wake, POLLIN, 0}};
    while (poll(both, 2, -1) < 0)
        if (errno != EINTR) return true;  // an error will show in the transfer itself
    if (both[0].revents) return true;
    errno = ECANCELED;
    return false;
}

void FileStream::AllowWaiting(bool allow) {
    eventfd_t unused;
    if (m_wake >= 0) allow ? eventfd_read(m_wake, &unused) : eventfd_write(m_wake, 1);
}

ssize_t FileStream::ReadSomeLocked(void* to, size_t count) {
    m_at += m_used;
    m_next = m_used = 0;
    m_seenChanges = *m_changes;
    for (;;) {
        if (!WaitLocked(POLLIN)) return -1;
        const ssize_t got = m_canSeek ? pread(m_fd, to, count, static_cast<off_t>(m_at)) : read(m_fd, to, count);
        if (got >= 0 || errno != EINTR) return got;
    }
}

ssize_t FileStream::FillLocked() {
    if (m_step > kLeastBuffer && !m_large) {
        m_large.reset(new (std::nothrow) uint8_t[kMostBuffer]);
        if (!m_large) m_step = kLeastBuffer;
    }
    m_buffer = m_large ? m_large.get() : m_small;
    const ssize_t got = ReadSomeLocked(m_buffer, m_step);
    if (got <= 0) return got;
    m_used = static_cast<size_t>(got);
    if (m_used == m_step) m_step = std::min(2 * m_step, kMostBuffer);
    return got;
}

// A pipe that reports room takes this many bytes without waiting.
int FileStream::WriteOutLocked(const uint8_t* from, size_t count, size_t* done) {
    int error = 0;
    if (m_isRegular)
        if (const uint64_t end = EndLocked(); end != m_at || end != m_grownTo || end < m_grownFrom) m_grownFrom = end;
    while (*done < count && !error) {
        if (!WaitLocked(POLLOUT)) return errno;
        const uint8_t* const next = from + *done;
        const size_t step = std::min(count - *done, m_wake < 0 ? size_t{SSIZE_MAX} : size_t{PIPE_BUF});
        const ssize_t put =
            m_canSeek ? pwrite(m_fd, next, step, static_cast<off_t>(m_at + *done)) : write(m_fd, next, step);
        if (put > 0)
            *done += static_cast<size_t>(put);
        else if (!put || errno != EINTR)
            error = put ? errno : EIO;
    }
    m_grownTo = m_at + *done;
    ++*m_changes;
    return error;
}

// ---- The buffer

void FileStream::ForgetLocked() {
    if (m_isDirty || !m_canSeek) return;  // bytes from a pipe can't be read again
    m_at += m_next;
    m_next = m_used = 0;
}

int FileStream::FlushLocked() {
    if (!m_isDirty) return 0;
    size_t done = 0;
    const int error = WriteOutLocked(m_buffer, m_used, &done);
    m_at += done;
    if (error) {  // a write of which only a part is in the file is tried again as a whole
        size_t part = 0;
        while (!m_starts[done - part]) part++;
        CutGrownLocked(m_at - part);
        m_at -= part;
        done -= part;
        m_starts >>= done;
        std::memmove(m_buffer, m_buffer + done, m_used - done);
    }
    m_used -= done;
    m_next = m_used;
    m_isDirty = m_hasFailed = error != 0;
    return error;
}

int FileStream::PrepareToReadLocked() {
    if (!m_canRead) return EBADF;
    if (*m_changes != m_seenChanges) ForgetLocked();
    return FlushLocked();
}

int FileStream::Read(void* to, size_t count, size_t* got) {
    const std::lock_guard<std::mutex> lock(m_mutex);
    if (const int error = PrepareToReadLocked()) return error;
    for (auto* next = static_cast<uint8_t*>(to); *got < count;) {
        const size_t left = count - *got;
        if (m_next == m_used && left < kMostBuffer) {
            const ssize_t filled = FillLocked();
            if (filled <= 0) return filled ? errno : 0;
        }
        size_t taken = std::min(left, m_used - m_next);
        if (taken) {
            std::memcpy(next, m_buffer + m_next, taken);
            m_next += taken;
        } else {
            const ssize_t read = ReadSomeLocked(next, left);
            if (read <= 0) return read ? errno : 0;
            taken = static_cast<size_t>(read);
            m_at += taken;
        }
        next += taken;
        *got += taken;
    }
    return 0;
}

int FileStream::ReadLine(std::string* line, size_t most, bool* ended) {
    const std::lock_guard<std::mutex> lock(m_mutex);
    if (const int error = PrepareToReadLocked()) return error;
    for (bool afterReturn = false; line->size() < most;) {
        if (m_next == m_used) {
            const ssize_t filled = FillLocked();
            *ended = !filled && !afterReturn;
            if (filled <= 0) return filled ? errno : 0;
        }
        const auto* const from = reinterpret_cast<const char*>(m_buffer + m_next);
        if (afterReturn) {
            if (*from != '\n') return 0;
            line->push_back('\n');
            m_next++;
            return 0;
        }
        size_t length = std::min(m_used - m_next, most - line->size());
        const void* end = std::memchr(from, '\n', length);
        if (end) length = static_cast<size_t>(static_cast<const char*>(end) - from) + 1;
        if (const void* const other = std::memchr(from, '\r', length)) {
            length = static_cast<size_t>(static_cast<const char*>(other) - from) + 1;
            end = nullptr;
            afterReturn = true;
        }
        line->append(from, length);
        m_next += length;
        if (end) return 0;
    }
    return 0;
}

int FileStream::Write(const void* from, size_t count, size_t* done) {
    const std::lock_guard<std::mutex> lock(m_mutex);
    if (!m_canWrite) return EBADF;
    ForgetLocked();
    // Pipes and devices get their data at once, and their answers stay in the buffer.
    const bool waits =
        count < kLeastBuffer && m_isRegular && !m_isSynchronous && *m_openings == 1 && gHasWriter && !gIsBusy;
    if (!waits || m_hasFailed || (m_isDirty && m_used + count > kLeastBuffer))
        if (const int error = FlushLocked()) return error;
    if (!waits) {
        const int error = WriteOutLocked(static_cast<const uint8_t*>(from), count, done);
        m_at += *done;
        return error;
    }
    const bool isFirst = !m_isDirty;
    if (isFirst) {
        m_buffer = m_small;
        m_starts.reset();
    }
    m_starts[m_used] = true;
    std::memcpy(m_buffer + m_used, from, count);
    m_next = m_used += count;
    *done = count;
    if (!isFirst) return 0;
    m_isDirty = true;
    if (*m_openings != 1) FlushLocked();  // who has just opened the file may have found nothing to write out
    WakeWriter();
    return 0;
}

int FileStream::Flush() {
    const std::lock_guard<std::mutex> lock(m_mutex);
    return FlushLocked();
}

void FileStream::DropLocked() {
    if (m_isDirty) m_next = m_used = 0;
    m_isDirty = m_hasFailed = false;
}

void FileStream::DropWritten() {
    const std::lock_guard<std::mutex> lock(m_mutex);
    DropLocked();
}

void FileStream::TakeBack(uint64_t start) {
    const std::lock_guard<std::mutex> lock(m_mutex);
    if (!m_isRegular || PositionLocked() <= start) return;
    if (m_isDirty && start >= m_at) {  // earlier data are still to be written
        while (m_used > start - m_at) m_starts[--m_used] = false;
        m_next = m_used;
        m_isDirty = m_used;
        m_hasFailed = m_hasFailed && m_isDirty;
        return;
    }
    DropLocked();
    CutGrownLocked(start);
    m_at = start;
}

// Asks for no other attributes: on network disks that would wait for all pending writes.
uint64_t FileStream::EndLocked() const {
    return static_cast<uint64_t>(lseek(m_fd, 0, SEEK_END));
}

// Removes what the last writes have added from start on, unless others have written behind it. Half a value would shift
// all that follow, also those of the next run.
void FileStream::CutGrownLocked(uint64_t start) {
    start = std::max(start, m_grownFrom);
    if (!m_isRegular || m_at <= start || EndLocked() != m_at || ftruncate(m_fd, static_cast<off_t>(start))) return;
    m_grownTo = start;
    ++*m_changes;
}

// ---- Positions

int FileStream::Tell(uint64_t* position) {
    const std::lock_guard<std::mutex> lock(m_mutex);
    if (!m_canSeek) return ESPIPE;
    *position = PositionLocked();
    return 0;
}

int FileStream::Seek(uint64_t position) {
    const std::lock_guard<std::mutex> lock(m_mutex);
    if (!m_canSeek) return ESPIPE;
    if (const int error = FlushLocked()) return error;
    ForgetLocked();
    if (m_at != position) m_step = kLeastBuffer;
    m_at = position;
    return 0;
}

int FileStream::GetSize(uint64_t* size) {
    const std::lock_guard<std::mutex> lock(m_mutex);
    if (!m_canSeek) return ESPIPE;
    struct stat status;
    const off_t end = !m_isRegular ? lseek(m_fd, 0, SEEK_END) : fstat(m_fd, &status) ? -1 : status.st_size;
    if (end < 0) return errno;
    *size = m_isDirty ? std::max(static_cast<uint64_t>(end), PositionLocked()) : static_cast<uint64_t>(end);
    return 0;
}

int FileStream::SetSize(uint64_t size) {
    const std::lock_guard<std::mutex> lock(m_mutex);
    if (const int error = FlushLocked()) return error;
    ForgetLocked();
    if (ftruncate(m_fd, static_cast<off_t>(size))) return errno;
    ++*m_changes;
    m_at = std::min(m_at, size);
    return 0;
}

// Data written under a lock are in the file before the lock ends. Data that were read before it are read again.
int FileStream::Lock(const struct flock& range, int (*lock)(int fd, const struct flock& range)) {
    const std::lock_guard<std::mutex> guard(m_mutex);
    const int written = FlushLocked();
    if (written && range.l_type != F_UNLCK) return written;
    if (const int error = lock(m_fd, range)) return error;
    ForgetLocked();
    return written;
}
