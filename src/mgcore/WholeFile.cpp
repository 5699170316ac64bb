#include "mgcore/WholeFile.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>

#include "mgcore/FileManager.h"

namespace {

bool WriteAll(int file, std::string_view bytes) {
    while (!bytes.empty()) {
        const ssize_t count = write(file, bytes.data(), bytes.size());
        if (count < 0 && errno == EINTR) continue;
        if (count <= 0) return false;
        bytes.remove_prefix(static_cast<size_t>(count));
    }
    return true;
}

// Only a privileged process can give a file away; then the group alone may still work.
bool TakeRights(int file, const struct stat& former) {
    static_cast<void>(fchown(file, former.st_uid, former.st_gid) &&
                      fchown(file, static_cast<uid_t>(-1), former.st_gid));
    return !fchmod(file, former.st_mode & 07777);
}

}  // namespace

MgErr WriteWholeFile(const std::string& name, std::string_view bytes) {
    char* const real = realpath(name.c_str(), nullptr);
    const std::string target = real ? real : name;
    std::free(real);
    struct stat former;
    const bool exists = !stat(target.c_str(), &former);
    if (exists && !S_ISREG(former.st_mode)) return kErrIO;
    if (exists && faccessat(AT_FDCWD, target.c_str(), W_OK, AT_EACCESS)) return ErrnoToMgErr(-1);

    const std::string folder = target.substr(0, target.rfind('/') + 1);
    std::string temporary = folder + "qxpXXXXXX.tmp";
    const int file = mkostemps(temporary.data(), 4, O_CLOEXEC);
    if (file < 0) return ErrnoToMgErr(-1);
    if (!exists) {
        const mode_t mask = umask(0);
        umask(mask);
        former.st_mode = 0666 & ~mask;
        former.st_uid = static_cast<uid_t>(-1);
        former.st_gid = static_cast<gid_t>(-1);
    }
    MgErr err = kErrNone;
    if (!WriteAll(file, bytes) || !TakeRights(file, former) || fsync(file)) err = ErrnoToMgErr(-1);
    if (close(file) && !err) err = ErrnoToMgErr(-1);
    if (!err && rename(temporary.c_str(), target.c_str())) err = ErrnoToMgErr(-1);
    if (err) {
        unlink(temporary.c_str());
        return err;
    }
    const int directory = open(folder.empty() ? "." : folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (directory >= 0) {
        fsync(directory);
        close(directory);
    }
    return kErrNone;
}
