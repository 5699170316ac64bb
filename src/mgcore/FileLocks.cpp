// The system's locks keep out all other openings of a file, also those of the same process. So all locks of a file lie
// on one opening, which stays as long as there are any; each part of the file has the strongest lock that anybody here
// has asked for.
//
//     opening 5, shared      |==========================|
//     opening 7, exclusive             |####|
//     the system's           |=========|####|===========|
#include "mgcore/FileLocksPriv.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <list>
#include <mutex>
#include <new>
#include <string>
#include <vector>

#include "mgcore/AutoDescriptor.h"

int LockForOpening(int fd, const struct flock& range) {
    return fcntl(fd, F_OFD_SETLK, &range) ? errno : 0;
}

namespace {

// Closing isn't enough: other descriptors may stand for the same opening, also in a command that is just starting.
void UnlockAll(int fd) {
    struct flock all {};
    all.l_type = F_UNLCK;
    LockForOpening(fd, all);
}

struct Range {
    int fd;  // of the opening that has asked for it
    short type;
    off_t start, end;  // end: the first byte behind it
};

struct LockedFile {
    LockedFile(const struct stat& file, int opening) : device(file.st_dev), number(file.st_ino), fd(opening) {}
    void Remove(const Range& part);
    int Apply(off_t start, off_t end, short strongest = F_WRLCK) const;
    int MakeWritable(int from);
    int Change(int opening, const Range& wanted);

    const dev_t device;
    const ino_t number;
    AutoDescriptor fd;  // has the locks
    std::vector<Range> ranges;
    std::mutex busy;  // guards the ranges; the mutex of a FileStream comes before it
    int users = 0;    // who has it or waits for it; guarded by gMutex
};
std::mutex gMutex;                // guards the list alone: a silent network mustn't hold up the files of other disks
std::list<LockedFile>& Files() {  // threads may close files while the process ends
    static auto* const files = new std::list<LockedFile>;
    return *files;
}

// Removes what the opening has locked there.
void LockedFile::Remove(const Range& part) {
    std::vector<Range> left;
    for (const Range& one : ranges) {
        const bool isOutside = one.fd != part.fd || one.end <= part.start || part.end <= one.start;
        if (isOutside || one.start < part.start)
            left.push_back({one.fd, one.type, one.start, isOutside ? one.end : part.start});
        if (!isOutside && part.end < one.end) left.push_back({one.fd, one.type, part.end, one.end});
    }
    ranges = std::move(left);
}

int LockedFile::Apply(off_t start, off_t end, short strongest) const {
    while (start < end) {
        struct flock part {};
        part.l_type = F_UNLCK;
        off_t next = end;
        for (const Range& one : ranges) {
            if (one.start <= start && start < one.end && part.l_type != F_WRLCK) part.l_type = one.type;
            for (const off_t edge : {one.start, one.end})
                if (edge > start) next = std::min(next, edge);
        }
        if (part.l_type == F_WRLCK) part.l_type = strongest;
        part.l_start = start;
        part.l_len = next - start;
        int error = LockForOpening(fd, part);
        if (error == EBADF && part.l_type == F_RDLCK) {  // the opening can only write
            part.l_type = F_WRLCK;
            error = LockForOpening(fd, part);
        }
        if (error) return error;
        start = next;
    }
    return 0;
}

// Moves the locks to an opening that can have exclusive ones, too. The file is locked all the time.
int LockedFile::MakeWritable(int from) {
    const std::string name = "/proc/self/fd/" + std::to_string(from);
    AutoDescriptor old(fd.Release());
    fd.Reset(open(name.c_str(), O_RDWR | O_CLOEXEC));
    const int error = fd ? Apply(0, kFarByte, F_RDLCK) : errno;
    error ? fd.Reset(old.Release()) : UnlockAll(old);
    return error;
}

int LockedFile::Change(int opening, const Range& wanted) {
    std::vector<Range> before = ranges;
    Remove(wanted);
    if (wanted.type != F_UNLCK) ranges.push_back(wanted);
    int error = fd ? Apply(wanted.start, wanted.end) : EMFILE;
    if (error == EBADF && (fcntl(opening, F_GETFL) & O_ACCMODE) != O_RDONLY) {  // so far the file was only read
        error = MakeWritable(opening);
        if (!error) error = Apply(wanted.start, wanted.end);
    }
    if (error) {
        ranges = std::move(before);
        Apply(wanted.start, wanted.end);
    }
    return error;
}

// Holds the record of a file, which goes when nobody needs it any more.
class HeldFile {
public:
    // opening: for a new record; -1: null when there is none.
    HeldFile(const struct stat& file, int opening) {
        {
            const std::lock_guard<std::mutex> guard(gMutex);
            m_its = std::find_if(Files().begin(), Files().end(), [&](const LockedFile& one) {
                return one.device == file.st_dev && one.number == file.st_ino;
            });
            if (m_its == Files().end() && opening < 0) return;
            if (m_its == Files().end()) m_its = Files().emplace(m_its, file, fcntl(opening, F_DUPFD_CLOEXEC, 0));
            m_its->users++;
        }
        m_its->busy.lock();
        m_isHeld = true;
    }
    ~HeldFile() {
        if (!m_isHeld) return;
        std::list<LockedFile> last;  // closed when the list is free again
        m_its->busy.unlock();
        const std::lock_guard<std::mutex> guard(gMutex);
        if (!--m_its->users && m_its->ranges.empty()) last.splice(last.end(), Files(), m_its);
    }
    HeldFile(const HeldFile&) = delete;
    HeldFile& operator=(const HeldFile&) = delete;
    explicit operator bool() const { return m_isHeld; }
    LockedFile* operator->() const { return &*m_its; }

private:
    std::list<LockedFile>::iterator m_its;
    bool m_isHeld = false;
};

}  // namespace

int LockRange(int fd, const struct flock& range) {
    struct stat file;
    if (fstat(fd, &file)) return errno;
    if (!S_ISREG(file.st_mode)) return LockForOpening(fd, range);
    const off_t from = range.l_start + (range.l_whence == SEEK_END ? file.st_size : 0);
    Range wanted = {fd, range.l_type, from, range.l_len ? from + range.l_len : kFarByte};
    if (range.l_len < 0) std::swap(wanted.start, wanted.end);  // the bytes before from
    if (wanted.start < 0 || wanted.start >= wanted.end) return EINVAL;
    try {
        const HeldFile its(file, wanted.type == F_UNLCK ? -1 : fd);
        return its ? its->Change(fd, wanted) : 0;
    } catch (const std::bad_alloc&) {
        return ENOMEM;
    }
}

void EndLocks(int fd) {
    struct stat file;
    if (!fstat(fd, &file)) {
        if (const HeldFile its(file, -1); its) {  // this opening may have the locks of others
            std::erase_if(its->ranges, [fd](const Range& range) { return range.fd == fd; });
            its->Apply(0, kFarByte);
            return;
        }
    }
    UnlockAll(fd);
}
