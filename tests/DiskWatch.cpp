/*
 * Stands in for fsync, rename and fstatfs in the whole test program, so that a test learns which
 * content had been synced before a file replaced another. The functions still make the system
 * call, unless syncing is refused. While gWatches is set, fsync stores the content per device and
 * inode in gOnDisk, and rename compares the source file with it. DiskWatch resets and reads these
 * globals; RemoteDisk only switches what fstatfs reports.
 */
#include "DiskWatch.h"

#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <fstream>
#include <iterator>
#include <map>
#include <mutex>
#include <optional>
#include <utility>

namespace {

std::atomic<bool> gWatches, gCanSync = true, gIsRemote;
std::mutex gGuard;  // guards what follows
std::map<std::pair<dev_t, ino_t>, std::string> gOnDisk;
std::vector<std::string> gSynced, gReplaced;

struct Content {
    std::pair<dev_t, ino_t> file;
    std::string bytes;
};
std::optional<Content> ContentOf(const std::string& name) {
    struct stat status;
    if (stat(name.c_str(), &status) || !S_ISREG(status.st_mode)) return {};
    std::ifstream in(name, std::ios::binary);
    return Content{{status.st_dev, status.st_ino}, {std::istreambuf_iterator<char>(in), {}}};
}

}  // namespace

// The library of std::filesystem calls them, too.
#pragma GCC visibility push(default)
extern "C" int fsync(int fd) {
    if (!gCanSync) {
        errno = EINVAL;
        return -1;
    }
    const int result = static_cast<int>(syscall(SYS_fsync, fd));
    if (result || !gWatches) return result;
    if (std::optional<Content> now = ContentOf("/proc/self/fd/" + std::to_string(fd))) {
        const std::lock_guard lock(gGuard);
        // Copies the bytes for the list first, since the next line moves them away.
        gSynced.push_back(now->bytes);
        gOnDisk[now->file] = std::move(now->bytes);
    }
    return result;
}

extern "C" int rename(const char* from, const char* to) noexcept {
    // Looks for the target before the system call, because a successful rename makes it exist in
    // either case. A rename to a new name isn't recorded.
    if (gWatches && !access(to, F_OK)) {
        if (const std::optional<Content> now = ContentOf(from)) {
            const std::lock_guard lock(gGuard);
            const auto known = gOnDisk.find(now->file);
            // The inode stays the same through a rename, so it is the key: a file synced as "ab"
            // and then grown to "abc" is noted with "!", as is one not synced at all.
            const bool isWhole = known != gOnDisk.end() && known->second == now->bytes;
            gReplaced.push_back((isWhole ? "" : "!") + std::string(to).substr(std::string(to).rfind('/') + 1));
        }
    }
    return static_cast<int>(syscall(SYS_rename, from, to));
}

extern "C" int fstatfs(int fd, struct statfs* disk) noexcept {
    constexpr int kNFS = 0x6969;
    const int result = static_cast<int>(syscall(SYS_fstatfs, fd, disk));
    if (!result && gIsRemote) disk->f_type = kNFS;
    return result;
}
#pragma GCC visibility pop

DiskWatch::DiskWatch(bool canSync) {
    const std::lock_guard lock(gGuard);
    gOnDisk.clear();
    gSynced.clear();
    gReplaced.clear();
    gCanSync = canSync;
    gWatches = true;
}
DiskWatch::~DiskWatch() {
    gWatches = false;
    gCanSync = true;
}
std::vector<std::string> DiskWatch::Synced() const {
    const std::lock_guard lock(gGuard);
    return gSynced;
}
std::vector<std::string> DiskWatch::Replaced() const {
    const std::lock_guard lock(gGuard);
    return gReplaced;
}

RemoteDisk::RemoteDisk(bool isRemote) {
    gIsRemote = isRemote;
}
RemoteDisk::~RemoteDisk() {
    gIsRemote = false;
}
