/*
 * Tells whether a disk still answers, without tying the caller to a call that may hang. Paths that
 * lie wholly on local disks are accepted at once; for others a Question makes the file calls under
 * a time limit through EndsWithin. A question that runs out of time goes into a shared list, and
 * until its answer comes, whatever it covers is refused without asking again.
 */
#include "mgcore/DiskAnswers.h"

#include <dirent.h>
#include <fcntl.h>
#include <poll.h>
#include <sys/stat.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <memory>
#include <mutex>
#include <sstream>
#include <string>
#include <string_view>
#include <vector>

#include "mgcore/PathRef.h"
#include "mgcore/SystemWait.h"

namespace {

// Shared by the work and the list of open questions, so it lives until both have let go of it.
struct Question {
    const std::string path;
    const bool isOfEntries;
    uint32_t asked = 0;       // entries
    bool isAnswered = false;  // both by atomic operations

    // The results of the calls don't matter: an error is an answer as well. What counts is that
    // the calls return.
    void Ask() {
        struct stat status;
        stat(path.c_str(), &status);
        AskForRoom();
        if (DIR* const folder = opendir(path.c_str())) {
            while (const dirent* const entry = readdir(folder)) {
                // Without isOfEntries, one read of the folder is enough. Otherwise the loop
                // follows each link, and each entry of unknown kind, to its target.
                if (!isOfEntries) break;
                const bool leadsAway = entry->d_type == DT_LNK || entry->d_type == DT_UNKNOWN;
                if (leadsAway) fstatat(dirfd(folder), entry->d_name, &status, 0);
                __atomic_add_fetch(&asked, 1, __ATOMIC_RELAXED);
            }
            closedir(folder);
        }
        // Pairs with the acquiring load in IsAnswered.
        __atomic_store_n(&isAnswered, true, __ATOMIC_RELEASE);
    }
    void AskForRoom() const {  // attributes may be known from before; this the server is always asked
        struct statfs disk;
        std::string there = path;
        // Climbs to the nearest folder that exists: "/mnt/a", "/mnt", then "/". The lower bound of
        // 1 keeps the root's slash, and the size test ends the loop there.
        while (statfs(there.c_str(), &disk) && errno == ENOENT && there.size() > 1)
            there.resize(std::max(there.rfind('/'), size_t{1}));
    }
    // A plain question covers its path and what lies below: "/mnt/a" covers "/mnt/a/x" but not
    // "/mnt/ab". One of entries covers only the same question.
    bool Covers(const Question& other) const {
        if (isOfEntries) return other.isOfEntries && other.path == path;
        return other.path.starts_with(path) && (other.path.size() == path.size() || other.path[path.size()] == '/');
    }
};

// Mount points of disks that may be elsewhere. Asked of the kernel alone, which answers at once.
class ForeignDisks {
public:
    // Whether all folders on the way lie in this machine. No link is followed.
    bool MayHold(const std::string& path) {
        // True means that the path may lead to a foreign disk. Relative paths and those with "/.."
        // can't be compared with mount points by their text, so they count as such.
        if (!path.starts_with('/') || path.find("/..") != path.npos) return true;
        const std::lock_guard hold(m_mutex);
        // Stays open between calls, because poll reports a change of the mount table on this
        // descriptor. If it can't be opened, m_isRead stays false and the answer is true.
        if (m_list < 0) m_list = open("/proc/self/mountinfo", O_RDONLY | O_CLOEXEC);
        pollfd changes = {m_list, POLLPRI, 0};
        if (!m_isRead || poll(&changes, 1, 0)) Read();
        // Looks at each folder from the root down: "/mnt/a" is tried as "/", "/mnt" and "/mnt/a".
        for (size_t end = 1; m_isRead; end = path.find('/', end + 1)) {
            const std::string at = path.substr(0, end);
            struct stat status;
            // Must come before lstat, which could itself hang on a foreign mount point.
            if (std::ranges::find(m_points, at) != m_points.end()) return true;
            if (lstat(at.c_str(), &status)) return false;  // nothing lies there
            if (S_ISLNK(status.st_mode)) return true;
            if (end >= path.size()) return false;
        }
        return true;
    }

private:
    // "36 35 98:0 / /mnt/a\040disk rw,noatime master:1 - ext3 /dev/root rw"
    void Read() {
        // File systems taken as local. One that is not named here only costs its paths a timed
        // question.
        static constexpr std::string_view kHere[] = {
            "ext2",  "ext3",  "ext4", "xfs", "btrfs", "f2fs",  "overlay", "tmpfs",    "ramfs", "vfat",
            "exfat", "ntfs3", "zfs",  "jfs", "proc",  "sysfs", "iso9660", "squashfs", "udf",   "devtmpfs"};
        std::string text;
        char part[4096];
        lseek(m_list, 0, SEEK_SET);
        for (ssize_t count; (count = read(m_list, part, sizeof part)) > 0;) text.append(part, size_t(count));
        m_points.clear();
        std::istringstream lines(text);
        for (std::string line; std::getline(lines, line);) {
            std::istringstream words(line);
            std::string point, word;
            // The fifth word is the mount point. The number of optional words after it varies, so
            // the type is found as the word behind "-".
            for (int32_t i = 0; i < 5; i++) words >> point;
            while (words >> word && word != "-") continue;
            words >> word;
            if (std::ranges::find(kHere, word) != std::end(kHere)) continue;
            // Spaces and the like are written as a backslash and three octal digits: "\040" is 32,
            // a blank. The search goes on behind the decoded character, so a decoded backslash
            // isn't taken for a new escape.
            for (size_t i = 0; (i = point.find('\\', i)) != point.npos && i + 4 <= point.size(); i++)
                point.replace(i, 4, 1, char(std::stoi(point.substr(i + 1, 3), nullptr, 8)));
            m_points.push_back(point);
        }
        m_isRead = !text.empty();
    }

    std::mutex m_mutex;  // guards the others
    int m_list = -1;
    bool m_isRead = false;
    std::vector<std::string> m_points;
};

std::mutex gMutex;  // guards the list
// Never destroyed, so that it can still be used while the process ends.
std::vector<std::shared_ptr<Question>>& Open() {
    static auto& open = *new std::vector<std::shared_ptr<Question>>;
    return open;
}

bool IsAnswered(const std::string& path, bool isOfEntries, int32_t mostMs) {
    const auto question = std::make_shared<Question>(path, isOfEntries);
    {
        const std::lock_guard hold(gMutex);
        // Answered questions go first; otherwise a disk that has come back would still be refused.
        std::erase_if(Open(), [](const auto& one) { return __atomic_load_n(&one->isAnswered, __ATOMIC_ACQUIRE); });
        if (std::ranges::any_of(Open(), [&](const auto& one) { return one->Covers(*question); })) return false;
    }
    // The work holds its own reference to the question, which therefore outlives this call when
    // the time runs out. The mutex is free during the wait, so other callers aren't held up.
    if (EndsWithin(
            mostMs, [question] { question->Ask(); }, &question->asked))
        return true;
    const std::lock_guard hold(gMutex);
    Open().push_back(question);
    return false;
}
constexpr int32_t kMostMs = 1000, kMostMsForFoldersAbove = 100;

}  // namespace

bool DiskAnswers(const PathRef& path) {
    static ForeignDisks& foreign = *new ForeignDisks;
    std::string name = path.ToString(PathRefFormatUnix());
    if (!foreign.MayHold(name)) return true;  // by far the most; a thread costs more than a file
    if (IsAnswered(name, false, kMostMs)) return true;
    // What else lies on it isn't asked for in vain.
    for (size_t end = name.rfind('/'); end && end != name.npos; end = name.rfind('/')) {
        name.resize(end);
        if (IsAnswered(name, false, kMostMsForFoldersAbove)) break;
    }
    return false;
}
// Doesn't consult ForeignDisks, which looks at the way to the folder and not at its entries: a
// link in a local folder may lead to a foreign disk.
bool LinksAnswer(const PathRef& folder) {
    return IsAnswered(folder.ToString(PathRefFormatUnix()), true, kMostMs);
}
