#include "mgcore/FileStreamPriv.h"

#include <fcntl.h>
#include <poll.h>
#include <pthread.h>
#include <semaphore.h>
#include <sys/eventfd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <new>
#include <utility>

#include "mgcore/AwaitMemory.h"
#include "mgcore/FileManager.h"
#include "mgcore/SystemWait.h"
#include "mgcore/Time.h"

namespace {

// One for several files, so that a reader may now and then read again what has not changed.
constexpr size_t kCounters = 256;
std::atomic<uint32_t> gChanges[kCounters];
std::atomic<uint32_t>* ChangesOf(const struct stat& file) {
    return &gChanges[(file.st_ino ^ file.st_dev) % kCounters];
}

std::mutex gListMutex;  // before that of a file
FileStream* gOpenFiles;
bool gIsForked;  // what other sources guard may be locked by threads that this process doesn't have

// A process may be killed at any time. So what waits to be written reaches the system soon, by a thread that starts
// with the first small write and sleeps while nothing waits.
constexpr long kSoonNs = 100'000'000;
constexpr int32_t kMostMsToWrite = 12000;  // at the end: a disk that stands still needs ten seconds to start
// In this order before that of the list; the second is held while the thread writes.
std::mutex gThreadMutex, gPassMutex;
pthread_t gThread;
sem_t gWakeThread;
std::atomic<bool> gHasThread, gThreadEnds, gSomethingWaits;
std::atomic<int64_t> gWritesSinceMs;  // the thread; 0: it doesn't
std::atomic<uint32_t> gTurnsBegun, gTurnsDone;  // of the thread
bool gHoldsPass;                                // the second, while a process forks
std::atomic<bool> gProcessEnds;       // nothing waits any more: nobody would write it

void* WriteSoon(void*) {
    pthread_setname_np(pthread_self(), "FileWriter");
    while (!gThreadEnds) {
        if (sem_wait(&gWakeThread)) continue;
        timespec soon;
        clock_gettime(CLOCK_MONOTONIC, &soon);
        soon.tv_nsec += kSoonNs;
        if (soon.tv_nsec >= 1'000'000'000) soon = {soon.tv_sec + 1, soon.tv_nsec - 1'000'000'000};
        if (!gThreadEnds) sem_clockwait(&gWakeThread, CLOCK_MONOTONIC, &soon);  // only the end comes earlier
        const uint32_t turn = ++gTurnsBegun;
        gWritesSinceMs = MonotonicMs();
        gSomethingWaits = false;
        if (!gThreadEnds) FileStream::WriteWaiting();
        gWritesSinceMs = 0;
        gTurnsDone = turn;
    }
    return nullptr;
}

[[gnu::destructor]] void EndWaitingOfFiles();

void StartThread() {
    const std::lock_guard<std::mutex> lock(gThreadMutex);
    if (gHasThread) return;
    [[maybe_unused]] static const int atEnd = atexit(EndWaitingOfFiles);  // before threads meet what is gone, and crash
    sem_init(&gWakeThread, 0, 0);
    sigset_t all, before;  // signals are for the program's threads
    sigfillset(&all);
    pthread_sigmask(SIG_SETMASK, &all, &before);
    gHasThread = !pthread_create(&gThread, nullptr, WriteSoon, nullptr);
    pthread_sigmask(SIG_SETMASK, &before, nullptr);
}

void EndThread() {
    const std::lock_guard<std::mutex> lock(gThreadMutex);
    if (!gHasThread) return;
    gThreadEnds = true;
    sem_post(&gWakeThread);
    bool hasEnded = !pthread_tryjoin_np(gThread, nullptr);
    for (int32_t i = 0; !hasEnded && i < kMostMsToWrite; i++) {
        usleep(1000);
        hasEnded = !pthread_tryjoin_np(gThread, nullptr);
    }
    if (!hasEnded) {  // its disk doesn't answer
        StayInMemory();
        pthread_detach(gThread);
    }
    gHasThread = gThreadEnds = gSomethingWaits = false;
}

bool IsThreadKept() {  // by a disk that doesn't answer
    constexpr int64_t kLongMs = 1000;
    const int64_t since = gWritesSinceMs;
    return since && MonotonicMs() - since > kLongMs;
}

// False while the system has no thread to give, or that is kept.
bool SayThatSomethingWaits() {
    if (IsThreadKept()) return false;
    if (gSomethingWaits || gSomethingWaits.exchange(true)) return true;
    if (!gHasThread) StartThread();
    if (!gHasThread) return gSomethingWaits = false;
    sem_post(&gWakeThread);
    return true;
}

}  // namespace

// What waits now, and not what others write meanwhile.
void FLetWaitingBeWritten() {
    constexpr int64_t kMostMs = 200;
    if (!gHasThread || IsThreadKept()) return;
    const uint32_t begun = gTurnsBegun;
    const int64_t start = MonotonicMs();
    for (bool isAwake = false; gSomethingWaits || gWritesSinceMs; isAwake = true) {
        if (!isAwake) sem_post(&gWakeThread);
        if (static_cast<int32_t>(gTurnsDone - begun) > 0 || MonotonicMs() - start > kMostMs) return;
        usleep(100);
    }
}

static int NewWake() {
    return eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
}

FileStream::FileStream(int fd, uint32_t openMode)
    : m_fd(fd),
      m_canRead(openMode % 4 <= kOpenReadOnly),
      m_canWrite(openMode % 4 != kOpenReadOnly),
      m_isSynchronous(openMode & kOpenSynchronous),
      m_canSeek(lseek(fd, 0, SEEK_CUR) >= 0),
      m_changes(gChanges) {
    struct stat status;
    if (!fstat(fd, &status)) {
        m_isRegular = S_ISREG(status.st_mode);
        m_changes = ChangesOf(status);
        if (!m_isRegular && !S_ISBLK(status.st_mode)) m_wake = NewWake();
    }
    const std::lock_guard<std::mutex> lock(gListMutex);
    m_after = gOpenFiles;
    if (m_after) m_after->m_before = this;
    gOpenFiles = this;
}

FileStream::~FileStream() {
    {
        const std::lock_guard<std::mutex> lock(gListMutex);
        (m_before ? m_before->m_after : gOpenFiles) = m_after;
        if (m_after) m_after->m_before = m_before;
    }
    if (m_wake >= 0) close(m_wake);
}

int FileStream::Close() {
    const std::lock_guard<std::mutex> lock(m_mutex);
    const int written = FlushLocked();
    // Whoever is told that closing failed opens the file anew, and adds once more what he wrote last. Half of that is
    // in nobody's way then.
    if (const uint64_t start = std::max(m_lastStart, m_grownFrom);
        written && m_isRegular && m_at > start && EndLocked() == m_at)
        if (!ftruncate(m_fd, static_cast<off_t>(start))) ++*m_changes;
    m_lock.reset();
    const int closed = close(m_fd) ? errno : 0;
    m_isDirty = false;
    return written ? written : closed;
}

// A host may end without closing its files. What it has written must not be lost by that, even if other threads write
// on.
void FlushOpenFiles() {
    static int patienceMs = 2000;  // for each file that a thread holds; at the process's end once
    constexpr int32_t kMostMsForOthers = 50;
    int32_t flushMs = kMostMsToWrite;
    EndThread();
    const std::lock_guard<std::mutex> lock(gListMutex);
    for (FileStream* file = gOpenFiles; file; file = file->m_after) {
        file->EndWaiting();
        bool isOurs = file->m_mutex.try_lock();
        for (int i = 0; !isOurs && i < patienceMs; i++) {
            usleep(1000);
            isOurs = file->m_mutex.try_lock();
        }
        if (!isOurs) continue;
        const auto flush = [file] { file->FlushLocked(); };
        if (gIsForked) {
            flush();
        } else if (file->m_isDirty && !EndsWithin(flushMs, flush)) {  // its disk doesn't answer: it stays locked
            flushMs = kMostMsForOthers;
            continue;
        }
        file->m_mutex.unlock();
    }
    if (gProcessEnds) patienceMs = 0;
}

namespace {
void EndWaitingOfFiles() {
    gProcessEnds = true;
    FlushOpenFiles();
}
}  // namespace

// The list is free while a file is written: a slow disk holds up nobody who opens another one. The file stays, because
// whoever closes it needs its mutex first.
void FileStream::WriteWaiting() {
    static uint32_t pass;
    const std::lock_guard<std::mutex> lock(gPassMutex);
    pass++;
    const auto takeNext = []() -> FileStream* {
        const std::lock_guard<std::mutex> list(gListMutex);
        for (FileStream* file = gOpenFiles; file; file = file->m_after) {
            if (file->m_pass == pass || !file->m_isRegular) continue;
            file->m_pass = pass;
            if (!file->m_mutex.try_lock()) {  // in use: it is looked at again soon
                if (!gSomethingWaits.exchange(true)) sem_post(&gWakeThread);
                continue;
            }
            if (file->m_isDirty && !file->m_hasFailed) return file;  // the program itself tries again, and is told
            if (file->m_hasChangeLock && !file->m_isChanged) return file;
            file->m_mutex.unlock();
        }
        return nullptr;
    };
    while (FileStream* const file = takeNext()) {
        if (file->m_isDirty && !file->m_hasFailed) file->FlushLocked();
        if (file->m_hasChangeLock && !file->m_isChanged) file->SetChangeLockLocked(F_UNLCK);
        file->m_mutex.unlock();
    }
}

void FileStream::WriteWaitingTo(const struct stat& status) {
    constexpr int kMostOpen = 16;  // who writes without a rest must not keep others here
    const auto isSame = [&status](int fd) {
        struct stat own;
        return !fstat(fd, &own) && own.st_ino == status.st_ino && own.st_dev == status.st_dev;
    };
    const auto takeNext = [&]() -> FileStream* {
        const std::lock_guard<std::mutex> list(gListMutex);
        for (FileStream* file = gOpenFiles; file; file = file->m_after) {
            if (!file->m_isRegular || file->m_changes != ChangesOf(status) || !file->m_mutex.try_lock()) continue;
            if (file->m_isDirty && !file->m_hasFailed && isSame(file->m_fd)) return file;
            file->m_mutex.unlock();
        }
        return nullptr;
    };
    for (int i = 0; i < kMostOpen; i++) {
        FileStream* const file = takeNext();
        if (!file) return;
        file->FlushLocked();
        file->m_mutex.unlock();
    }
}

// What waits to be written is the parent's: from the child it would come a second time, or over what is newer. It
// reaches the system before, as the child may add something at the file's end. Only the thread writes here, and isn't
// waited for long: a disk that doesn't answer would keep the host from forking.
//
// No file is locked: its thread may have a lock of the host's, which that takes for the fork, too. For the same reason
// this is registered when the library is loaded: what is registered later comes before it.
const int FileStream::s_atFork = pthread_atfork(HoldForFork, LetGoAfterFork, GoOnAfterFork);
void FileStream::HoldForFork() {
    gThreadMutex.lock();
    FLetWaitingBeWritten();
    gHoldsPass = gPassMutex.try_lock();
    gListMutex.lock();
}
void FileStream::GoOnAfterFork() {
    gIsForked = true;
    gHasThread = gThreadEnds = gSomethingWaits = false;
    gWritesSinceMs = 0;
    if (!gHoldsPass) new (&gPassMutex) std::mutex;  // the thread had it
    gTurnsDone = gTurnsBegun.load();
    for (FileStream* file = gOpenFiles; file; file = file->m_after) {
        file->m_hasChangeLock = false;  // it is the parent's
        if (file->m_wake >= 0) {        // it is the parent's, whose threads may wait
            close(file->m_wake);
            file->m_wake = NewWake();
        }
        if (file->m_mutex.try_lock()) {
            if (file->m_isDirty) file->m_at += file->m_used;
        } else {  // the thread that had it has stayed behind, in the middle of something
            new (&file->m_mutex) std::mutex;
            file->m_mutex.lock();
            file->m_at = file->m_goesTo;
            file->m_next = file->m_used = 0;
            file->m_partEnd = 0;
        }
        file->DropLocked();
        file->m_mutex.unlock();
    }
    LetGoAfterFork();
}
void FileStream::LetGoAfterFork() {
    gListMutex.unlock();
    if (std::exchange(gHoldsPass, false)) gPassMutex.unlock();
    gThreadMutex.unlock();
}

// ---- The system's part

bool FileStream::WaitLocked(short events) {
    if (m_wake < 0) return true;
    pollfd both[] = {{m_fd, events, 0}, {m_wake, POLLIN, 0}};
    while (poll(both, 2, -1) < 0)
        if (errno != EINTR) return true;  // the transfer itself will tell
    if (both[0].revents) return true;
    errno = ECANCELED;
    return false;
}

void FileStream::EndWaiting() {
    if (m_wake >= 0) eventfd_write(m_wake, 1);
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

// A pipe takes so many bytes without waiting once it says that it takes any.
int FileStream::WriteOutLocked(const uint8_t* from, size_t count, size_t* done) {
    int error = 0;
    if (m_emptiesNext && (count > kLeastBuffer || EndLocked() != count) && ftruncate(m_fd, 0)) return errno;
    m_emptiesNext = false;
    if (m_isRegular)
        if (const uint64_t end = EndLocked(); end != m_at || end != m_grownTo) m_grownFrom = end;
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
    if (m_isDirty || !m_canSeek) return;  // what a pipe has delivered comes only once
    m_at += m_next;
    m_next = m_used = 0;
}

int FileStream::FlushLocked() {
    if (!m_isDirty) return 0;
    NoteLocked(PositionLocked());
    size_t done = 0;
    const int error = WriteOutLocked(m_buffer, m_used, &done);
    m_at += done;
    m_used -= done;
    m_next = m_used;
    m_isDirty = m_hasFailed = error != 0;
    if (error) std::memmove(m_buffer, m_buffer + done, m_used);
    return error;
}

int FileStream::PrepareToReadLocked() {
    if (!m_canRead) return EBADF;
    if (*m_changes != m_seenChanges) ForgetLocked();
    return FlushLocked();
}

int FileStream::Read(void* to, size_t count, size_t* got) {
    const Use use(*this);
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
    const Use use(*this);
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
    const Use use(*this);
    if (!m_canWrite) return EBADF;
    ForgetLocked();
    if (m_partEnd) CutPartLocked(count);
    // A device that answers gets everything at once, and its answers stay in the buffer.
    const bool waits = count < kLeastBuffer && !m_isSynchronous && !gProcessEnds && (m_canSeek || !m_canRead);
    if (!waits || m_hasFailed || (m_isDirty && m_used + count > kLeastBuffer))
        if (const int error = FlushLocked()) return error;
    NoteLocked(PositionLocked() + count);
    if (!waits) {
        const int error = WriteOutLocked(static_cast<const uint8_t*>(from), count, done);
        m_at += *done;
        return error;
    }
    if (!m_isDirty) m_buffer = m_small;
    m_lastStart = m_at + m_used;
    std::memcpy(m_buffer + m_used, from, count);
    m_next = m_used += count;
    m_isDirty = true;
    if (m_isRegular && !SayThatSomethingWaits()) FlushLocked();  // an error is told by the next call, as always
    *done = count;
    return 0;
}

int FileStream::Flush() {
    const Use use(*this);
    return FlushLocked();
}

void FileStream::DropLocked() {
    if (m_isDirty) m_next = m_used = 0;
    m_isDirty = m_hasFailed = m_emptiesNext = false;
}

void FileStream::DropWritten() {
    const Use use(*this);
    DropLocked();
    m_partEnd = 0;
}

void FileStream::EmptyWithNextWrite() {
    const Use use(*this);
    m_emptiesNext = m_isRegular;
}

void FileStream::TakeBack(uint64_t start) {
    const Use use(*this);
    if (!m_isRegular || PositionLocked() <= start) return;
    if (m_isDirty && start >= m_at) {  // what was written before it is tried again
        m_next = m_used = start - m_at;
        m_isDirty = m_used;
        m_hasFailed = m_hasFailed && m_isDirty;
        return;
    }
    DropLocked();
    m_partStart = std::max(start, m_grownFrom);  // what was there before stays as long as it was
    m_partEnd = m_at > m_partStart ? m_at : 0;
    m_at = start;
}

// Asks for no other attributes: on network disks that would wait for all that was written.
uint64_t FileStream::EndLocked() const {
    return static_cast<uint64_t>(lseek(m_fd, 0, SEEK_END));
}

// For a write that replaces the part or comes behind it, unless somebody else has written there. What changes only the
// file before it, as a header, leaves it.
void FileStream::CutPartLocked(size_t count) {
    const uint64_t at = PositionLocked();
    if (at < m_partStart && count <= m_partStart - at) return;
    const uint64_t end = std::exchange(m_partEnd, 0);
    if ((at > m_partStart && at != end) || EndLocked() != end) return;
    if (ftruncate(m_fd, static_cast<off_t>(m_partStart))) return;
    ++*m_changes;
    if (at == end) m_at = m_partStart;
}

// ---- Positions

int FileStream::Tell(uint64_t* position) {
    const Use use(*this);
    if (!m_canSeek) return ESPIPE;
    *position = PositionLocked();
    return 0;
}

int FileStream::Seek(uint64_t position) {
    const Use use(*this);
    if (!m_canSeek) return ESPIPE;
    if (const int error = FlushLocked()) return error;
    ForgetLocked();
    // Where programs go to add something.
    if (m_partEnd && position == m_partEnd && EndLocked() == m_partEnd) position = m_partStart;
    if (m_at != position) m_step = kLeastBuffer;
    m_at = position;
    return 0;
}

int FileStream::GetSize(uint64_t* size) {
    const Use use(*this);
    if (!m_canSeek) return ESPIPE;
    struct stat status;
    const off_t end = !m_isRegular ? lseek(m_fd, 0, SEEK_END) : fstat(m_fd, &status) ? -1 : status.st_size;
    if (end < 0) return errno;
    *size = m_isDirty ? std::max(static_cast<uint64_t>(end), PositionLocked()) : static_cast<uint64_t>(end);
    return 0;
}

int FileStream::SetSize(uint64_t size) {
    const Use use(*this);
    if (const int error = FlushLocked()) return error;
    ForgetLocked();
    if (ftruncate(m_fd, static_cast<off_t>(size))) return errno;
    m_emptiesNext = false;
    m_partEnd = 0;
    ++*m_changes;
    m_at = std::min(m_at, size);
    return 0;
}

// What is written under a lock reaches the file before the lock ends, and what was read before it is read again.
int FileStream::Lock(const struct flock& range) {
    const Use use(*this);
    const int written = FlushLocked();
    if (written && range.l_type != F_UNLCK) return written;
    if (!m_lock) m_lock = std::make_unique<FileLock>(m_fd);
    if (const int error = m_lock->LockRange(range)) return error;
    ForgetLocked();
    return written;
}

// Of a byte far behind all data, which nobody reads: shares of some kinds keep readers from what is locked.
int FileStream::SetChangeLockLocked(short type) {
    struct flock byte {};
    byte.l_type = type;
    byte.l_whence = SEEK_SET;
    byte.l_start = off_t{1} << 62;
    byte.l_len = 1;
    int error = type == F_UNLCK && m_isDirty ? FlushLocked() : 0;  // the program is told by its next write
    AwaitMemory([&] {
        if (!m_lock) m_lock = std::make_unique<FileLock>(m_fd);
        error = m_lock->LockRange(byte);
    });
    m_hasChangeLock = !error && type != F_UNLCK;
    return error;
}
int FileStream::LockForChange() {
    const std::lock_guard<std::mutex> lock(m_mutex);
    if (IsLocked()) return 0;  // by its deny mode, which has that byte, too
    if (!m_hasChangeLock) {
        if (const int error = FlushLocked()) return error;
        if (const int error = SetChangeLockLocked(F_WRLCK)) return error;
        ForgetLocked();
        m_changeLockMs = MonotonicMs();
    }
    m_isChanged = true;
    return 0;
}
bool FileStream::EndChange() {
    constexpr int64_t kMostMs = 100;
    const std::lock_guard<std::mutex> lock(m_mutex);
    m_isChanged = false;
    if (!m_hasChangeLock) return false;
    const bool isLong = MonotonicMs() - m_changeLockMs >= kMostMs;
    if (isLong || !SayThatSomethingWaits()) SetChangeLockLocked(F_UNLCK);
    return isLong;
}
