/*
 * Indexes the files below a folder by name, so that one walk of the disk answers many lookups. The
 * constructor goes depth first and gives each folder or archive a number, its position in
 * m_places; m_files maps a file name to such numbers. As the numbers grow in search order, Find
 * only has to sort by them. Packed libraries are noted during the walk, but read in the first Find
 * that needs them. SearchIndexes keeps complete indexes by folder and lists of names by place.
 */
#include "linker/SearchIndex.h"

#include <dirent.h>
#include <sys/stat.h>

#include <algorithm>
#include <cstring>
#include <set>

#include "archives/ArchiveReading.h"
#include "archives/QXLibp.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathExtensions.h"
#include "mgcore/PathRef.h"
#include "mgcore/Settings.h"
#include "qxrt/Files.h"
#include "tdcore/QualifiedName.h"

static constexpr uint32_t kPackedLibrary = FourCC("LIBP");

std::vector<std::string> ListNamesIn(const std::string& place) {
    std::vector<std::string> found;
    // The list starts as a bare count of 0, so that the count read below is defined even when
    // nothing gets added.
    AutoDSHandle<> names(DSNewHandle(sizeof(int32_t)));
    if (!names) return found;
    std::memset(*names.Get(), 0, sizeof(int32_t));
    const AutoPath path(PathRef(place, PathRefFormatUnix()));
    if (FExists(path) == 1) {
        AutoDSHandle<> entries(DSNewHandle(0));
        if (!entries || ArchiveListEntriesByPath(path, names.Get(), entries.Get(), kAsStored, 0, nullptr)) return found;
    } else if (FListDir(path, names.Get(), nullptr)) {
        return found;
    }
    int32_t count;
    std::memcpy(&count, *names.Get(), sizeof count);
    const uint8_t* one = *names.Get() + sizeof count;
    // A name is a length byte and then its characters, without a terminator: after the bytes 3,
    // 'a', 'b', 'c' the step is 4.
    for (; count > 0; count--, one += 1 + one[0]) found.emplace_back(reinterpret_cast<const char*>(one + 1), one[0]);
    return found;
}

namespace {

struct Place {
    std::string path;
    uint32_t archive;  // the archive's type; 0 for a folder
};

// Links may lead anywhere, even in circles: each real folder is searched once, on the first way that leads to it. Those
// above the search are left out: a link to one would lead through the whole disk.
class SeenFolders {
public:
    explicit SeenFolders(const std::string& start) {
        // Climbs until Add refuses a folder, since ".." of the root is the root again. From /a/b
        // it adds /a/b, /a and /, and the next step ends the loop.
        for (std::string above = start; Add(above); above += "/..") continue;
    }
    bool Enter(const std::string& folder) {
        if (Add(folder)) return true;
        DbgMsg(kDPrintf) << "not following ancestor dir link " << folder.c_str();
        return false;
    }

private:
    bool Add(const std::string& folder) {
        struct stat info;
        // stat follows links, so two ways to one folder give the same device and inode. A folder
        // for which stat fails is refused like one seen before.
        return !stat(folder.c_str(), &info) && m_seen.emplace(info.st_dev, info.st_ino).second;
    }
    std::set<std::pair<dev_t, ino_t>> m_seen;
};

}  // namespace

SearchIndex::SearchIndex(const std::string& folder, const GoesOn& goesOn) {
    SeenFolders seen(folder);
    std::vector<Place> open{{folder, 0}}, next;
    while (!open.empty()) {
        const Place place = std::move(open.back());
        open.pop_back();
        // The start folder skips the check: the constructor of seen has added it already, and
        // Enter would refuse it.
        if (!place.archive && !m_places.empty() && !seen.Enter(place.path)) continue;
        if (!place.archive && !goesOn(place.path)) {
            m_isComplete = false;
            return;
        }
        const auto number = static_cast<uint32_t>(m_places.size());
        m_places.push_back(place.path);
        if (place.archive == kPackedLibrary) {
            m_libraries.push_back({number});
            continue;
        }
        if (place.archive) {
            for (const std::string& name : ListNamesIn(place.path)) m_files[name].push_back(number);
            continue;
        }
        DIR* const directory = opendir(place.path.c_str());
        // A folder that can't be opened counts as empty, but keeps its number.
        while (const dirent* const entry = directory ? readdir(directory) : nullptr) {
            const std::string name = entry->d_name;
            if (name == "." || name == "..") continue;
            const std::string path = place.path + "/" + name;
            struct stat info;
            // Only links, and entries whose type the file system doesn't tell, cost a stat.
            const bool isFolder =
                entry->d_type == DT_DIR || ((entry->d_type == DT_LNK || entry->d_type == DT_UNKNOWN) &&
                                            !stat(path.c_str(), &info) && S_ISDIR(info.st_mode));
            // Archives and packed libraries are files as well: they are found by their own names,
            // besides being queued for a look inside.
            if (!isFolder) m_files[name].push_back(number);
            const uint32_t type = isFolder                          ? 0
                                  : QXLibpIsPackedLibraryName(name) ? kPackedLibrary
                                                                    : PathStringTypeFromExtension(name);
            if (isFolder ? !IsSkippedFolderName(name) : type == FourCC("QXAR") || type == kPackedLibrary)
                next.push_back({path, type});
        }
        if (directory) closedir(directory);
        // The order is descending because open is a stack: c, b, a are pushed, then a is popped,
        // and everything below a is done before b.
        std::sort(next.begin(), next.end(), [](const Place& a, const Place& b) { return a.path > b.path; });
        std::move(next.begin(), next.end(), std::back_inserter(open));  // the first name comes to the top
        next.clear();
    }
}

std::vector<std::string> SearchIndex::Find(const std::string& name, const LinkIdentity& item) const {
    std::vector<std::pair<uint32_t, std::string>> found;
    if (const auto files = m_files.find(name); files != m_files.end())
        for (const uint32_t place : files->second) found.emplace_back(place, m_places[place] + "/" + name);
    const QualifiedName& names = item.GetQualifiedName();
    const bool isPacked = names.Size() > 1 && QXLibpIsPackedLibraryName(names[0]);
    for (PackedLibrary& library : m_libraries) {
        if (!isPacked) break;  // for most items no library needs to be read
        const PathRef path(m_places[library.place], PathRefFormatUnix());
        // The mark is set before the read, so a library is read at most once, even if the read
        // fails.
        if (!std::exchange(library.isRead, true)) QXLibpGetExportMap(path, item.GetContext(), &library.items);
        const auto its = library.items.find(item.GetDisplayString());
        if (its == library.items.end()) continue;
        const PathRef inner(its->second, PathRefFormatPlatformIndependent());
        found.emplace_back(library.place, PathRef(path).Append(inner).ToString(PathRefFormatUnix()));
    }
    // Plain files and library items were collected one after the other; sorting by place merges
    // them into search order. With hits at places 2 and 7 and a library at 4, the result is 2, 4,
    // 7.
    std::ranges::stable_sort(found, {}, &std::pair<uint32_t, std::string>::first);
    std::vector<std::string> paths;
    for (auto& [place, path] : found) paths.push_back(std::move(path));
    return paths;
}

const SearchIndex* SearchIndexes::At(const std::string& folder, const SearchIndex::GoesOn& goesOn) {
    // The walk happens inside try_emplace, and only when the folder has no index yet. The first
    // argument is the key, the others go to the constructor of SearchIndex.
    const auto index = m_indexes.try_emplace(folder, folder, goesOn).first;
    if (index->second.IsComplete()) return &index->second;
    // A stopped index isn't kept, so the next call for this folder searches anew.
    m_indexes.erase(index);
    return nullptr;
}

// The reference stays good while other places are added, as a map doesn't move its elements;
// ForgetNames ends it.
const std::vector<std::string>& SearchIndexes::NamesIn(const std::string& place) {
    const auto known = m_names.find(place);
    return known == m_names.end() ? m_names.emplace(place, ListNamesIn(place)).first->second : known->second;
}
