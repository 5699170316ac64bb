#include "mgcore/WholeFile.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>

#include "mgcore/FileManager.h"
#include "mgcore/QXGuid.h"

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

// Some file systems keep no rights, and only a privileged process can give a file away: no reason to fail.
void TakeRights(int file, const struct stat& former) {
    static_cast<void>(fchown(file, former.st_uid, former.st_gid) &&
                      fchown(file, static_cast<uid_t>(-1), former.st_gid));
    static_cast<void>(!fchmod(file, former.st_mode & 0777));
}

}  // namespace

MgErr WriteWholeFile(const std::string& name, std::string_view bytes) {
    char* const real = realpath(name.c_str(), nullptr);
    const std::string target = real ? real : name;
    std::free(real);
    struct stat former;
    const bool exists = !stat(target.c_str(), &former);
    if (!exists && !lstat(target.c_str(), &former)) return kErrNotFound;  // a link that leads nowhere
    if (exists && !S_ISREG(former.st_mode)) return kErrIO;
    if (exists && faccessat(AT_FDCWD, target.c_str(), W_OK, AT_EACCESS)) return ErrnoToMgErr(-1);

    QXGuidType unique;
    char text[kGuidTextSize];
    QXGuidGenerate(&unique);
    QXGuidToString(unique, text);
    const std::string folder = target.substr(0, target.rfind('/') + 1);
    const std::string temporary = folder + "qxp" + text + ".tmp";
    const int file = open(temporary.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, exists ? 0600 : 0666);
    if (file < 0) return ErrnoToMgErr(-1);
    if (exists) TakeRights(file, former);
    MgErr err = kErrNone;
    if (!WriteAll(file, bytes) || fsync(file)) err = ErrnoToMgErr(-1);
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
