#include "mgcore/FileLocksPriv.h"

#include <pthread.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <mutex>
#include <utility>

namespace {

std::mutex gMutex;  // guards all here; nothing else is locked under it

struct flock Whole(short type) {
    struct flock range {};
    range.l_type = type;
    range.l_whence = SEEK_SET;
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
    int holder;                // has the locks of all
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
        MoveTo(other);
        return Set(holder, range);
    }
};

std::vector<std::unique_ptr<FileLock::LockedFile>>& FileLock::All() {
    static auto& all = *new std::vector<std::unique_ptr<LockedFile>>;
    return all;
}

// False for devices and pipes.
bool FileLock::JoinLocked() {
    static const int atFork = pthread_atfork([] { gMutex.lock(); }, [] { gMutex.unlock(); }, [] { gMutex.unlock(); });
    (void)atFork;
    const pid_t process = getpid();
    if (m_file && m_file->process == process) return true;
    struct stat status;
    m_file = nullptr;
    m_type = F_UNLCK;
    m_ranges.clear();
    if (fstat(m_fd, &status) || !S_ISREG(status.st_mode)) return false;
    const auto isIt = [&](const std::unique_ptr<LockedFile>& one) {
        return one->number == status.st_ino && one->device == status.st_dev && one->process == process;
    };
    const auto found = std::ranges::find_if(All(), isIt);
    m_file = found != All().end()
                 ? found->get()
                 : All().emplace_back(new LockedFile{status.st_dev, status.st_ino, process, m_fd}).get();
    m_file->users.push_back(this);
    return true;
}

int FileLock::LockWhole(short type) {
    const std::lock_guard hold(gMutex);
    const struct flock whole = Whole(type);
    if (!JoinLocked()) return fcntl(m_fd, F_SETLK, &whole) ? errno : 0;
    if (Strictness(type) > Strictness(m_file->type)) {
        if (const int error = m_file->Lock(whole, m_fd)) return error;
        m_file->type = type;
    }
    m_type = type;
    return 0;
}

int FileLock::LockRange(const struct flock& range) {
    const std::lock_guard hold(gMutex);
    struct stat status;
    if (!JoinLocked()) return fcntl(m_fd, F_SETLK, &range) ? errno : 0;
    struct flock place = range;
    if (place.l_whence == SEEK_END && !fstat(m_fd, &status)) {
        place.l_whence = SEEK_SET;
        place.l_start += status.st_size;
    }
    if (const int error = m_file->Lock(place, m_fd)) return error;
    const auto isSame = [&](const struct flock& one) {
        return one.l_start == place.l_start && one.l_len == place.l_len;
    };
    const size_t before = std::erase_if(m_ranges, isSame);
    if (place.l_type != F_UNLCK || !before) m_ranges.push_back(place);  // a part of one may be unlocked
    return 0;
}

void FileLock::Release() {
    const std::lock_guard hold(gMutex);
    LockedFile* const file = std::exchange(m_file, nullptr);
    if (!file || file->process != getpid()) return;
    std::erase(file->users, this);
    if (file->users.empty()) {
        Set(file->holder, Whole(F_UNLCK));  // a forked process may have the descriptor longer
        if (file->isDuplicate) close(file->holder);
        std::erase_if(All(), [file](const std::unique_ptr<LockedFile>& one) { return one.get() == file; });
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
