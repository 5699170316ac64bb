/*
 * Reads the whole listing of a folder or archive in the constructor and then serves it from
 * memory, so later changes on disk don't show. Next and GetName advance the same position, so an
 * entry taken by one is skipped by the other, while GetType only looks. The two free functions run
 * through such a listing to sort names into folders and files, or to build paths of subfolders.
 */
#include "mgcore/DirectoryIterator.h"

#include <cstring>
#include <tuple>

#include "mgcore/Above.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/QXExcept.h"
#include "qxrt/Files.h"
#include "qxrt/Strings.h"

constexpr uint32_t kArchiveFile = FourCC("QXAR");

static bool IsArchive(Path path, bool* isFolder) {
    FInfoRec info;
    *isFolder = !FGetInfo(path, &info) && info.folder;
    return !*isFolder && info.type == kArchiveFile;
}

DirectoryIterator::DirectoryIterator(Path directory, Mode mode) {
    bool isFolder = mode == kAsFolder;
    // Only kAny looks at the path; the other modes take the caller's word. What is neither archive
    // nor folder leaves the iterator empty.
    if (mode == kAny && !IsArchive(directory, &isFolder) && !isFolder) return;
    AutoDSHandle<> names(DSNewHClr(sizeof(int32_t))), entries(DSNewHandle(0));
    if (!names || !entries) return;
    // Both functions fill the handles in the same layout. On an error even a partial list is
    // dropped.
    if ((isFolder ? FListDir : ListVIArchive)(directory, names.Get(), entries.Get())) return;
    TryMgErr([&] {
        int32_t count;
        std::memcpy(&count, *names, sizeof count);
        const uint8_t* name = *names + sizeof count;
        std::vector<std::pair<std::string, Kind>> found;
        // A name takes its length byte plus its text, so "ab" moves the pointer by 3. Skipped
        // names still advance i, which keeps the records in step.
        for (int32_t i = 0; i < count; i++, name += 1 + *name) {
            uint32_t entry[2];  // flags and type
            std::memcpy(entry, *entries + i * int32_t{sizeof entry}, sizeof entry);
            // Folders are known by the absence of a flag, so a link that leads to a folder is a
            // kFolder too.
            const Kind kind = !(entry[0] & kDirEntryNoFolder) ? kFolder : entry[1] == kArchiveFile ? kArchive : kFile;
            std::string text(reinterpret_cast<const char*>(name + 1), *name);
            // Skips names that would lead out of the archive.
            if (text.empty() || text == "." || text == ".." || text.find('/') != std::string::npos) continue;
            found.emplace_back(std::move(text), kind);
        }
        // Assigned only after all entries are read, so an exception on the way leaves the iterator
        // empty rather than half filled.
        m_directory = PathRef(directory);
        m_entries = std::move(found);
    });
}

bool DirectoryIterator::Next(PathRef* path) {
    *path = PathRef();
    if (m_position >= m_entries.size()) return false;
    PathRef next = m_directory;
    // The position moves only after the name was appended. On failure the same entry stays
    // current, and GetName can still fetch it.
    if (next.AppendName(m_entries[m_position].first)) return false;
    m_position++;
    *path = std::move(next);
    return true;
}

bool DirectoryIterator::GetName(std::string* name, Kind* kind) {
    // At the end name and kind keep their former values.
    if (m_position >= m_entries.size()) return false;
    std::tie(*name, *kind) = m_entries[m_position++];
    return true;
}

DirectoryIterator::Kind DirectoryIterator::GetType() const {
    if (m_position < m_entries.size()) return m_entries[m_position].second;
    DbgMsg(kDWarnInternal) << "GetType cannot be called when we've iterated past the end.";
    return kNone;
}

// Appends to the vectors without clearing them. An archive goes to files unless archivesAreFolders
// is set, and names whose vector is null are dropped.
void ListDirectoryNames(Path directory, bool archivesAreFolders, std::vector<std::string>* folders,
                        std::vector<std::string>* files) {
    DirectoryIterator all(directory);
    std::string name;
    DirectoryIterator::Kind kind;
    while (all.GetName(&name, &kind)) {
        const bool isFolder =
            kind == DirectoryIterator::kFolder || (archivesAreFolders && kind == DirectoryIterator::kArchive);
        if (std::vector<std::string>* const list = isFolder ? folders : files) list->push_back(name);
    }
}

// Adds to what paths already holds. A name that can't be appended to the directory is left out.
void ListSubdirectoryPaths(std::vector<PathRef>* paths, Path directory, bool archivesAreFolders) {
    std::vector<std::string> names;
    ListDirectoryNames(directory, archivesAreFolders, &names, nullptr);
    for (const std::string& name : names) {
        PathRef path(directory);
        if (!path.AppendName(name)) paths->push_back(std::move(path));
    }
}
