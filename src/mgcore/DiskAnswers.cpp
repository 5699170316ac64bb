#include "mgcore/DiskAnswers.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "mgcore/PathRef.h"
#include "mgcore/SystemWait.h"

namespace {

struct Question {
    const std::string path;
    const bool isOfEntries;
    uint32_t asked = 0;       // entries
    bool isAnswered = false;  // both by atomic operations

    void Ask() {
        struct stat status;
        stat(path.c_str(), &status);
        if (DIR* const folder = opendir(path.c_str())) {  // attributes may be known from before
            while (const dirent* const entry = readdir(folder)) {
                if (!isOfEntries) break;
                const bool leadsAway = entry->d_type == DT_LNK || entry->d_type == DT_UNKNOWN;
                if (leadsAway) fstatat(dirfd(folder), entry->d_name, &status, 0);
                __atomic_add_fetch(&asked, 1, __ATOMIC_RELAXED);
            }
            closedir(folder);
        }
        __atomic_store_n(&isAnswered, true, __ATOMIC_RELEASE);
    }
    bool Covers(const Question& other) const {
        if (isOfEntries) return other.isOfEntries && other.path == path;
        return other.path.starts_with(path) && (other.path.size() == path.size() || other.path[path.size()] == '/');
    }
};

std::mutex gMutex;  // guards the list
std::vector<std::shared_ptr<Question>>& Open() {
    static auto& open = *new std::vector<std::shared_ptr<Question>>;
    return open;
}

bool IsAnswered(const std::string& path, bool isOfEntries, int32_t mostMs) {
    const auto question = std::make_shared<Question>(path, isOfEntries);
    {
        const std::lock_guard hold(gMutex);
        std::erase_if(Open(), [](const auto& one) { return __atomic_load_n(&one->isAnswered, __ATOMIC_ACQUIRE); });
        if (std::ranges::any_of(Open(), [&](const auto& one) { return one->Covers(*question); })) return false;
    }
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
    std::string name = path.ToString(PathRefFormatUnix());
    if (IsAnswered(name, false, kMostMs)) return true;
    // What else lies on it isn't asked for in vain.
    for (size_t end = name.rfind('/'); end && end != name.npos; end = name.rfind('/')) {
        name.resize(end);
        if (IsAnswered(name, false, kMostMsForFoldersAbove)) break;
    }
    return false;
}
bool LinksAnswer(const PathRef& folder) {
    return IsAnswered(folder.ToString(PathRefFormatUnix()), true, kMostMs);
}
