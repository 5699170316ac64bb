// What tests of files need besides a folder: locks of another process, and a disk that is soon full.
#pragma once
#include <fcntl.h>
#include <sys/mount.h>
#include <sys/wait.h>
#include <unistd.h>

#include <string>

#include "TempFolder.h"
#include "mgcore/FileManager.h"
#include "mgcore/PathTexts.h"

// Another process that holds a lock on the whole file for as long as this lives.
class ForeignLock {
public:
    explicit ForeignLock(const std::string& name) {
        int ready[2], end[2];
        if (pipe(ready) || pipe(end)) abort();
        m_child = fork();
        if (!m_child) {
            close(end[1]);
            struct flock whole {};
            whole.l_type = F_WRLCK;
            char c = fcntl(open(name.c_str(), O_RDWR), F_SETLK, &whole) ? 'x' : 'l';
            if (write(ready[1], &c, 1) != 1) _exit(1);
            _exit(static_cast<int>(read(end[0], &c, 1)));  // until the other end is closed
        }
        char c = 0;
        EXPECT_EQ(1, read(ready[0], &c, 1));
        EXPECT_EQ('l', c);
        for (int fd : {ready[0], ready[1], end[0]}) close(fd);
        m_end = end[1];
    }
    ~ForeignLock() {
        close(m_end);
        waitpid(m_child, nullptr, 0);
    }
    ForeignLock(const ForeignLock&) = delete;
    ForeignLock& operator=(const ForeignLock&) = delete;

private:
    pid_t m_child;
    int m_end;
};

// A file system of 64 KB. Only root can make one.
class SmallDisk {
public:
    explicit SmallDisk(const std::string& folder) : m_folder(folder) {
        mkdir(folder.c_str(), 0700);
        m_mounted = !mount("tmpfs", folder.c_str(), "tmpfs", 0, "size=64k");
    }
    ~SmallDisk() {
        if (m_mounted) umount2(m_folder.c_str(), MNT_DETACH);
    }
    SmallDisk(const SmallDisk&) = delete;
    SmallDisk& operator=(const SmallDisk&) = delete;
    bool IsMounted() const { return m_mounted; }

private:
    const std::string m_folder;
    bool m_mounted;
};

// What another process may do with a part of the file: 'w'rite, 'r'ead, or nothing. Length 0: to the end.
inline char MayOthers(const std::string& name, off_t start = 0, off_t length = 0) {
    const pid_t child = fork();
    if (!child) {
        const int fd = open(name.c_str(), O_RDWR);
        struct flock part {};
        part.l_start = start;
        part.l_len = length;
        part.l_type = F_WRLCK;
        if (!fcntl(fd, F_SETLK, &part)) _exit('w');
        part.l_type = F_RDLCK;
        _exit(fcntl(fd, F_SETLK, &part) ? '-' : 'r');
    }
    int status;
    waitpid(child, &status, 0);
    return static_cast<char>(WEXITSTATUS(status));
}
