#include "project/WatchedFolder.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <map>

#include "mgcore/DirectoryIterator.h"
#include "mgcore/PathExtensions.h"

namespace {

constexpr int kDeepest = 64;  // limits the depth: a damaged disk may have circles

bool IsArchive(const std::string& name) {
    return PathStringTypeFromExtension(name) == FourCC("QXAR");
}

struct Found {
    std::string name;
    bool isFolder;
};

// Reads the names in a folder, which is closed before the folders in it are read. *isSame: the names and their order
// haven't changed. False when the folder can't be read completely.
bool ReadNames(int folder, const DiskEntries& before, bool* isSame, std::vector<Found>* names) {
    std::vector<Found>& found = *names;
    size_t next = 0;
    *isSame = before != nullptr;
    DIR* const stream = fdopendir(folder);
    if (!stream) close(folder);
    if (!stream) return false;
    const auto readNext = [stream] {
        errno = 0;
        return readdir(stream);
    };
    while (const dirent* const entry = readNext()) {
        const char* const name = entry->d_name;
        if (name[0] == '.') continue;  // also hidden files, such as those of version control
        bool isFolder = entry->d_type == DT_DIR, isFile = entry->d_type == DT_REG;
        if (entry->d_type == DT_UNKNOWN) {
            struct stat info;
            if (fstatat(dirfd(stream), name, &info, AT_SYMLINK_NOFOLLOW)) continue;
            isFolder = S_ISDIR(info.st_mode);
            isFile = S_ISREG(info.st_mode);
        }
        if (!isFolder && !isFile) continue;
        if (*isSame) {
            const DiskEntry* const old = next < before->size() ? &(*before)[next] : nullptr;
            if (old && old->name == name && (isFolder == (old->entries != nullptr) || (isFile && IsArchive(name)))) {
                next++;
                continue;
            }
            *isSame = false;  // the names before this one haven't changed
            for (size_t i = 0; i < next; i++) found.push_back({(*before)[i].name, (*before)[i].entries != nullptr});
        }
        found.push_back({name, isFolder});
    }
    const bool isWhole = !errno;
    closedir(stream);
    if (*isSame && next != before->size()) {
        *isSame = false;
        for (size_t i = 0; i < next; i++) found.push_back({(*before)[i].name, (*before)[i].entries != nullptr});
    }
    return isWhole;
}

DiskEntries ReadArchive(const std::string& archive, const DiskEntries& before) {
    auto entries = std::make_shared<std::vector<DiskEntry>>();
    const AutoPath path{PathRef(archive, PathRefFormatUnix())};
    std::vector<std::string> names;
    ListDirectoryNames(path, true, nullptr, &names);
    bool isSame = before && before->size() == names.size();
    for (size_t i = 0; i < names.size(); i++) {
        isSame = isSame && (*before)[i].name == names[i];
        entries->push_back({names[i], nullptr});
    }
    return isSame ? before : entries;
}

DiskEntries Read(const std::string& path, const DiskEntries& before, int depth) {
    const int folder = open(path.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC | (depth ? O_NOFOLLOW : 0));
    if (folder < 0) return nullptr;
    bool isSame = false;
    std::vector<Found> names;
    if (!ReadNames(folder, before, &isSame, &names)) return nullptr;
    const auto readBelow = [&](const std::string& name, const DiskEntries& old) -> DiskEntries {
        static const auto& nothing = *new std::shared_ptr(std::make_shared<const std::vector<DiskEntry>>());
        const std::string below = path + "/" + name;
        if (IsArchive(name)) return ReadArchive(below, old);
        const DiskEntries now = depth < kDeepest ? Read(below, old, depth + 1) : nullptr;
        return now ? now : old ? old : nothing;  // keeps the old entries, since a disk may be away for a moment
    };
    std::shared_ptr<std::vector<DiskEntry>> changed;
    if (isSame) {
        for (size_t i = 0; i < before->size(); i++) {
            const DiskEntry& old = (*before)[i];
            const DiskEntries now = old.entries ? readBelow(old.name, old.entries) : nullptr;
            if (now == old.entries) continue;
            if (!changed) changed = std::make_shared<std::vector<DiskEntry>>(*before);
            (*changed)[i].entries = now;
        }
        return changed ? changed : before;
    }
    std::map<std::string_view, DiskEntries> old;
    if (before)
        for (const DiskEntry& one : *before)
            if (one.entries) old.emplace(one.name, one.entries);
    changed = std::make_shared<std::vector<DiskEntry>>();
    for (Found& one : names) {
        const auto known = old.find(one.name);
        const bool hasEntries = one.isFolder || IsArchive(one.name);
        DiskEntries below = hasEntries ? readBelow(one.name, known == old.end() ? nullptr : known->second) : nullptr;
        changed->push_back({std::move(one.name), std::move(below)});
    }
    return changed;
}

}  // namespace

DiskEntries ReadDiskEntries(const PathRef& folder, const DiskEntries& before) {
    return Read(folder.ToString(PathRefFormatUnix()), before, 0);
}
