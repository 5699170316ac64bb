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
    int access = O_RDWR;       // of that
    bool isDuplicate = false;  // of one that was closed before others
    std::vector<FileLock*> users = {};

    // What the openings want there together.
    short WantedAt(off_t place) const {
        short strictest = F_UNLCK;
        for (const FileLock* const user : users) {
            short its = user->m_type;
            for (const struct flock& range : user->m_ranges)
                if (range.l_start <= place && place < EndOf(range)) its = range.l_type;
            if (Strictness(its) > Strictness(strictest)) strictest = its;
        }
        return strictest;
    }

    // Another opening has all of it locked as strictly: nothing has to be asked.
    bool IsCovered(const FileLock* one, short type) const {
        return std::ranges::any_of(users, [&](const FileLock* user) {
            return user != one && user->m_ranges.empty() && Strictness(user->m_type) >= Strictness(type);
        });
    }

    // Brings the system's locks to that. What stays locked is free at no time: others try again and again.
    int Apply(off_t begin, off_t end) const {
        std::vector<off_t> bounds = {begin, end};
        for (const FileLock* const user : users)
            for (const struct flock& range : user->m_ranges)
                for (const off_t bound : {range.l_start, EndOf(range)})
                    if (bound > begin && bound < end) bounds.push_back(bound);
        std::ranges::sort(bounds);
        for (size_t i = 0; i + 1 < bounds.size();) {
            const off_t from = bounds[i];
            const short wanted = WantedAt(from),
                        type = wanted == F_RDLCK && access == O_WRONLY ? short{F_WRLCK} : wanted;
            for (i++; i + 1 < bounds.size() && WantedAt(bounds[i]) == wanted;) i++;
            if (const int error = Set(holder, Between(Whole(type), from, bounds[i]))) return error;
        }
        return 0;
    }

    // Locks for writing need a descriptor that writes, those for reading one that reads. Null: the holder is as good.
    const FileLock* FindBetterHolder() const {
        bool reads = false, writes = false;
        for (const FileLock* const user : users) {
            reads |= user->m_type == F_RDLCK;
            writes |= user->m_type == F_WRLCK;
            for (const struct flock& range : user->m_ranges) writes |= range.l_type == F_WRLCK;
        }
        const auto serves = [&](int by) { return 2 * (!writes || by != O_RDONLY) + (!reads || by != O_WRONLY); };
        const FileLock* best = nullptr;
        for (const FileLock* const user : users)
            if (serves(user->m_access) > serves(best ? best->m_access : access)) best = user;
        return best;
    }

    int Update(off_t begin, off_t end) {
        const FileLock* const next = FindBetterHolder();
        if (!next) return Apply(begin, end);
        struct flock others = Between(Whole(F_WRLCK), begin, end);  // in whose favour nothing is let go
        if (access == O_RDONLY && !fcntl(holder, F_OFD_GETLK, &others) && others.l_type != F_UNLCK) return EAGAIN;
        Set(holder, Whole(F_UNLCK));
        if (std::exchange(isDuplicate, false)) close(holder);
        holder = next->m_fd;
        access = next->m_access;
        return Apply(0, kForEver);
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
        if (file->users.size() == 1) {
            file->holder = m_fd;
            file->access = m_access;
        }
        m_file = std::move(file);
        return hold;
    }
}

int FileLock::LockWhole(short type) {
    const struct flock whole = Whole(type);
    const std::unique_lock hold = Join();
    if (!hold) return fcntl(m_fd, F_SETLK, &whole) ? errno : 0;
    const short before = std::exchange(m_type, type);
    const int error = m_file->IsCovered(this, type) ? 0 : m_file->Update(0, kForEver);
    if (!error) return 0;
    m_type = before;
    m_file->Update(0, kForEver);
    return error;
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
    if (place.l_len < 0) {
        place.l_start += place.l_len;
        place.l_len = -place.l_len;
    }
    if (place.l_start < 0) return EINVAL;
    std::vector<struct flock> all;  // none on another: what was locked in parts may be unlocked as a whole
    for (const struct flock& one : m_ranges) {
        if (one.l_start < place.l_start) all.push_back(Between(one, one.l_start, std::min(EndOf(one), place.l_start)));
        if (EndOf(one) > EndOf(place)) all.push_back(Between(one, std::max(one.l_start, EndOf(place)), EndOf(one)));
    }
    if (place.l_type != F_UNLCK || m_type != F_UNLCK) all.push_back(place);  // a hole in the lock of the whole
    std::swap(m_ranges, all);
    const int error = m_file->Update(place.l_start, EndOf(place));
    if (!error) return 0;
    std::swap(m_ranges, all);
    m_file->Update(place.l_start, EndOf(place));
    return error;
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
        file->holder = duplicate;
        if (!file->isDuplicate) {  // no descriptor is left
            Set(m_fd, Whole(F_UNLCK));
            file->holder = file->users.front()->m_fd;
            file->access = file->users.front()->m_access;
            file->Update(0, kForEver);
        }
    }
    if (file->IsCovered(this, m_ranges.empty() ? m_type : short{F_WRLCK})) return;
    if (m_type != F_UNLCK) {
        file->Update(0, kForEver);
        return;
    }
    for (const struct flock& range : m_ranges) file->Update(range.l_start, EndOf(range));
}
