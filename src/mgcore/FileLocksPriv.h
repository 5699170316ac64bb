// Locks of open files. They keep other processes out; within this one, the openings of a file don't exclude each other,
// and together they have the strictest of their locks.
//
// The system's usual locks (F_SETLK) have that meaning, too, but end when the process closes any descriptor of the
// file: whoever only copied it, or looked at its size, would open it to others.
#pragma once
#include <fcntl.h>

#include <memory>
#include <mutex>
#include <vector>

class FileLock {  // of one opening
public:
    explicit FileLock(int fd) : m_fd(fd), m_access(fcntl(fd, F_GETFL) & O_ACCMODE) {}  // borrowed
    ~FileLock() { Release(); }
    FileLock(const FileLock&) = delete;
    FileLock& operator=(const FileLock&) = delete;

    // Errors of the system, 0 for none.
    int LockWhole(short type);  // F_RDLCK or F_WRLCK, once
    bool IsWhole() const { return m_type != F_UNLCK; }
    int LockRange(const struct flock& range);
    void Release();  // before the descriptor is closed

private:
    struct LockedFile;
    static std::vector<std::shared_ptr<LockedFile>>& All();
    std::unique_lock<std::mutex> Join();

    const int m_fd, m_access;
    std::shared_ptr<LockedFile> m_file;
    short m_type = F_UNLCK;              // of the whole file
    std::vector<struct flock> m_ranges;  // beside that
};
