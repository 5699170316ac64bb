#include "mgcore/FileLocksPriv.h"

#include <pthread.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <limits>
#include <mutex>
#include <utility>

namespace {

std::mutex gMutex;  // guards the list of all; nothing else is locked, and no disk asked, under it

struct flock Whole(short type) {
    struct flock range {};
    range.l_type = type;
    range.l_whence = SEEK_SET;
    return range;
}
constexpr off_t kForEver = std::numeric_limits<off_t>::max();  // also behind the file's end
off_t EndOf(const struct flock& range) {
    return range.l_len ? range.l_start + range.l_len : kForEver;
}
struct flock Between(struct flock range, off_t begin, off_t end) {
    range.l_start = begin;
    range.l_len = end == kForEver ? 0 : end - begin;
    return range;
}
int Strictness(short type) {
    return type == F_WRLCK ? 2 : type == F_RDLCK;
}
// On what open() has made: it lasts until that is closed. Some systems that run Linux programs have no such locks.
int Set(int fd, struct flock range) {
    if (!fcntl(fd, F_OFD_SETLK, &range)) return 0;
    if (errno != EINVAL) return errno;
    return fcntl(fd, F_SETLK, &range) ? errno : 0;
}

}  // namespace

struct FileLock::LockedFile {
    const dev_t device;
    const ino_t number;
    const pid_t process;       // another one: it is forked, and has the descriptors, but none of the locks
    std::mutex mutex = {};     // guards what follows; comes before gMutex. A dead server lets its own files wait alone
    bool isOver = false;       // nobody may join any more
    int holder = -1;           // has the locks of all
    bool isDuplicate = false;  // of one that was closed before others
    short type = F_UNLCK;      // of the whole file
    std::vector<FileLock*> users = {};

    int SetAll() const {
        const int error = Set(holder, Whole(type));
        for (const FileLock* const user : users)
            for (const struct flock& range : user->m_ranges) Set(holder, range);
        return error;
    }
    void MoveTo(int fd) {  // of a user
        Set(holder, Whole(F_UNLCK));
        if (std::exchange(isDuplicate, false)) close(holder);
        holder = fd;
        SetAll();
    }
    int Lock(const struct flock& range, int other) {  // the holder may be open for reading alone
        const int error = Set(holder, range);
        if (error != EBADF || other == holder) return error;
        Set(holder, Whole(F_UNLCK));
        if (const int refused = Set(other, range)) {
            SetAll();
            return refused;
        }
        MoveTo(other);
        return Set(holder, range);
    }
};

std::vector<std::shared_ptr<FileLock::LockedFile>>& FileLock::All() {
    static auto& all = *new std::vector<std::shared_ptr<LockedFile>>;
    return all;
}

// Without a lock for devices and pipes.
std::unique_lock<std::mutex> FileLock::Join() {
    static const int atFork = pthread_atfork([] { gMutex.lock(); }, [] { gMutex.unlock(); }, [] { gMutex.unlock(); });
    (void)atFork;
    const pid_t process = getpid();
    if (m_file && m_file->process == process) return std::unique_lock(m_file->mutex);
    struct stat status;
    m_file.reset();
    m_type = F_UNLCK;
    m_ranges.clear();
    if (fstat(m_fd, &status) || !S_ISREG(status.st_mode)) return {};
    const auto isIt = [&](const std::shared_ptr<LockedFile>& one) {
        return one->number == status.st_ino && one->device == status.st_dev && one->process == process;
    };
    for (;;) {
        std::shared_ptr<LockedFile> file;
        {
            const std::lock_guard hold(gMutex);
            const auto found = std::ranges::find_if(All(), isIt);
            file = found != All().end() ? *found
                                        : All().emplace_back(new LockedFile{status.st_dev, status.st_ino, process});
        }
        std::unique_lock hold(file->mutex);
        if (file->isOver) continue;
        file->users.push_back(this);
        if (file->users.size() == 1) file->holder = m_fd;
        m_file = std::move(file);
        return hold;
    }
}

int FileLock::LockWhole(short type) {
    const struct flock whole = Whole(type);
    const std::unique_lock hold = Join();
    if (!hold) return fcntl(m_fd, F_SETLK, &whole) ? errno : 0;
    if (Strictness(type) > Strictness(m_file->type)) {
        if (const int error = m_file->Lock(whole, m_fd)) return error;
        m_file->type = type;
    }
    m_type = type;
    return 0;
}

int FileLock::LockRange(const struct flock& range) {
    struct stat status;
    const std::unique_lock hold = Join();
    if (!hold) return fcntl(m_fd, F_SETLK, &range) ? errno : 0;
    struct flock place = range;
    if (place.l_whence == SEEK_END && !fstat(m_fd, &status)) {
        place.l_whence = SEEK_SET;
        place.l_start += status.st_size;
    }
    if (const int error = m_file->Lock(place, m_fd)) return error;
    if (place.l_len < 0) {
        place.l_start += place.l_len;
        place.l_len = -place.l_len;
    }
    std::vector<struct flock> all;  // none on another: what was locked in parts may be unlocked as a whole
    for (const struct flock& one : m_ranges) {
        if (one.l_start < place.l_start) all.push_back(Between(one, one.l_start, std::min(EndOf(one), place.l_start)));
        if (EndOf(one) > EndOf(place)) all.push_back(Between(one, std::max(one.l_start, EndOf(place)), EndOf(one)));
    }
    if (place.l_type != F_UNLCK || m_file->type != F_UNLCK) all.push_back(place);  // a hole in the lock of the whole
    m_ranges = std::move(all);
    return 0;
}

void FileLock::Release() {
    const std::shared_ptr<LockedFile> file = std::exchange(m_file, nullptr);
    if (!file || file->process != getpid()) return;
    const std::lock_guard hold(file->mutex);
    std::erase(file->users, this);
    if (file->users.empty()) {
        Set(file->holder, Whole(F_UNLCK));  // a forked process may have the descriptor longer
        if (file->isDuplicate) close(file->holder);
        file->isOver = true;
        const std::lock_guard list(gMutex);
        std::erase(All(), file);
        return;
    }
    if (file->holder == m_fd) {
        const int duplicate = fcntl(m_fd, F_DUPFD_CLOEXEC, 0);
        file->isDuplicate = duplicate >= 0;
        if (file->isDuplicate)
            file->holder = duplicate;
        else
            file->MoveTo(file->users.front()->m_fd);
    }
    short left = F_UNLCK;
    for (const FileLock* const user : file->users)
        if (Strictness(user->m_type) > Strictness(left)) left = user->m_type;
    const std::vector<struct flock> ranges = std::move(m_ranges);
    if (std::exchange(file->type, left) == left && ranges.empty()) return;
    for (struct flock range : ranges) {
        range.l_type = F_UNLCK;
        Set(file->holder, range);
    }
    if (file->SetAll() != EBADF) return;
    const auto reads =
        std::ranges::find(file->users, left, &FileLock::m_type);  // what only writes can't let others read
    if (reads != file->users.end()) file->MoveTo((*reads)->m_fd);
}
