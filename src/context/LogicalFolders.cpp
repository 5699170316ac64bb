/*
 * Merges the folders of several libraries into one tree that is read on demand.
 * LibraryDirectoriesNavigator turns a symbolic folder into the distinct real folders that the
 * libraries give for it, and hands these in library order to a root LogicalDirectory. Populate
 * reads them once and makes a single child for each subfolder name, with the real paths behind it;
 * a deeper level is read when that child is asked for its contents. ResolvePseudoPath doesn't use
 * the tree: it tries the libraries one after another for a single path.
 */
#include "context/LogicalFolders.h"

#include <dirent.h>
#include <sys/stat.h>

#include <algorithm>

#include "archives/ArchiveDirectory.h"
#include "archives/OpenArchives.h"
#include "archives/PseudoPaths.h"
#include "mgcore/PathExtensions.h"
#include "mgcore/QXExcept.h"
#include "qxrt/Archives.h"

FolderNames ReadFolder(const PathRef& folder) {
    FolderNames names;
    const std::unique_ptr<DIR, int (*)(DIR*)> stream(opendir(folder.ToString(PathRefFormatUnix()).c_str()), closedir);
    while (const dirent* const entry = stream ? readdir(stream.get()) : nullptr) {
        const char* const name = entry->d_name;
        if (name[0] == '.' && (!name[1] || (name[1] == '.' && !name[2]))) continue;
        bool isFolder = entry->d_type == DT_DIR;
        // Links, and entries for which the file system reports no type, need a stat that follows
        // links: a link to a folder counts as a folder, a broken link as a file.
        if (entry->d_type == DT_LNK || entry->d_type == DT_UNKNOWN) {
            struct stat info;
            isFolder = !fstatat(dirfd(stream.get()), name, &info, 0) && S_ISDIR(info.st_mode);
        }
        (isFolder ? names.folders : names.files).emplace_back(name);
    }
    return names;
}

// The names in a VI archive; none for other files.
static std::vector<std::string> NamesInArchive(const PathRef& archive) {
    std::vector<std::string> names;
    const AutoPath path(archive);
    const OpenedArchive opened(path, kOpenArchiveToRead);
    if (opened.Error()) return names;
    const ArchiveDirectory directory(opened.RefNum());
    if (directory.Error()) return names;
    // Names are Pascal strings: byte 0 holds the length and the text starts at byte 1.
    for (ArchiveEntry entry = directory.First(); entry; entry = directory.Next(entry))
        names.emplace_back(reinterpret_cast<const char*>(entry.Name() + 1), entry.Name()[0]);
    return names;
}

// Remembers the last extension, since most files of a folder have the same one.
static bool IsArchiveName(const std::string& name) {
    static thread_local std::string last;
    static thread_local bool isArchive;
    const size_t dot = name.rfind('.');
    if (dot == name.npos) return false;
    // The first name with a dot always gets in here, since last is still empty while the compared
    // part holds at least the dot.
    if (name.compare(dot, name.npos, last)) {
        last = name.substr(dot);
        isArchive = PathStringTypeFromExtension(last) == kArchiveType;
    }
    return isArchive;
}

void LogicalDirectory::Populate() {
    if (m_isPopulated) return;
    m_isPopulated = true;
    std::unordered_map<std::string, Ptr> folders;
    for (uint32_t i = 0; i < m_paths.size(); i++) {
        FolderNames names = ReadFolder(m_paths[i]);
        // A VI archive can't be opened as a folder, so an empty result may mean that the path is
        // one.
        if (names.folders.empty() && names.files.empty()) names.files = NamesInArchive(m_paths[i]);
        m_files.reserve(m_files.size() + names.files.size());
        for (std::string& name : names.files) {
            // Other files keep the first index they get: with x.vi under paths 0 and 2, m_files
            // holds 0 for it.
            if (IsArchiveName(name))
                names.folders.push_back(std::move(name));
            else
                m_files.try_emplace(std::move(name), i);
        }
        std::sort(names.folders.begin(), names.folders.end());
        for (const std::string& name : names.folders) {
            // A name found in several libraries shares one child, which collects its paths in
            // library order. The child's own Populate depends on that order.
            Ptr& folder = folders[name];
            if (!folder) {
                folder = std::make_shared<LogicalDirectory>(name);
                m_folders.push_back(folder);
            }
            folder->m_paths.push_back(PathRef(m_paths[i]).Append(name));
        }
    }
}

const std::vector<LogicalDirectory::Ptr>& LogicalDirectory::GetSubdirectories() {
    Populate();
    return m_folders;
}
LogicalDirectory::Ptr LogicalDirectory::GetSubdirectory(const std::string& name) {
    Populate();
    for (const Ptr& folder : m_folders)
        if (folder->m_name == name) return folder;
    return nullptr;
}
// The extension is given without its dot, and case matters. Only the part after the last dot
// counts: "a.b.vi" matches "vi".
std::vector<PathRef> LogicalDirectory::GetFilesWithExtension(const std::string& extension) {
    Populate();
    std::vector<std::pair<uint32_t, const std::string*>> found;
    for (const auto& [name, folder] : m_files) {
        const size_t dot = name.rfind('.');
        if (dot != name.npos && !name.compare(dot + 1, name.npos, extension)) found.emplace_back(folder, &name);
    }
    // The library's index comes first and the name second, which also removes the random order of
    // the hash map: (0, "b.vi") precedes (1, "a.vi").
    std::sort(found.begin(), found.end(), [](const auto& a, const auto& b) {
        return a.first != b.first ? a.first < b.first : *a.second < *b.second;
    });
    std::vector<PathRef> files;
    for (const auto& [folder, name] : found) files.push_back(PathRef(m_paths[folder]).Append(*name));
    return files;
}

LogicalDirectory::Ptr LogicalDirectory::Find(const PathRef& relative) {
    // An empty path is refused too, because the code below needs item 0.
    if (!relative.IsOfRootKind(PathRef::kRelative) || !relative.Depth() || relative.HasUpDirs()) return nullptr;
    Ptr found = GetSubdirectory(relative.ItemAt(0));
    for (uint32_t i = 1; found && i < relative.Depth(); i++)
        found = found->GetSubdirectory(relative.ItemAt(static_cast<int32_t>(i)));
    return found;
}

MgErr LibraryDirectoriesNavigator::GetRootLogicalDirectory(int32_t type, LogicalDirectory::Ptr* root) const {
    if (type < 0 || type > kPseudoFoundVI) return kErrBadArg;
    return TryMgErr([&] {
        const PathRef symbolic = CreatePseudoPath(static_cast<PseudoPathType>(type));
        std::vector<PathRef> folders;
        for (const PathRef& library : m_libraries) {
            PathRef folder = symbolic;
            const auto isIt = [&](const PathRef& one) { return one.Compare(folder, PathRef::kExact); };
            // Libraries may give the same folder for a symbol; it is kept once, at its first
            // place.
            if (PseudoPathToPathIn(&folder, library) && folder.IsAPath() &&
                std::none_of(folders.begin(), folders.end(), isIt))
                folders.push_back(folder);
        }
        *root = std::make_shared<LogicalDirectory>(symbolic.ItemAt(0), std::move(folders));
    });
}

MgErr LibraryDirectoriesNavigator::FindLogicalDirectory(const PathRef& path, LogicalDirectory::Ptr* found) const {
    const int32_t type = GetPseudoPathType(path);
    LogicalDirectory::Ptr root;
    if (const MgErr err = GetRootLogicalDirectory(type, &root)) return err;
    return TryMgErr([&] {
        PathRef relative(PathRef::kRelative);
        // Item 0 is the symbol itself. "<vilib>/u" leaves "u" for Find; "<vilib>" alone leaves
        // nothing and gives the root.
        for (uint32_t i = 1; i < path.Depth(); i++) relative.Append(path.ItemAt(static_cast<int32_t>(i)));
        *found = relative.Depth() ? root->Find(relative) : root;
    });
}

// path and *real may be the same object, so *real is written only when path is no longer needed.
MgErr LibraryDirectoriesNavigator::ResolvePseudoPath(const PathRef& path, PathRef* real) const {
    if (!PathIsPseudoPath(const_cast<PathRef*>(&path), 0)) {
        *real = path;
        return kErrNone;
    }
    return TryMgErr([&] {
        const PathRef own = GetApplicationLibrary();
        PathRef ownPlace, last;
        for (const PathRef& library : m_libraries) {
            PathRef place = path;
            if (!PseudoPathToPathIn(&place, library)) return kErrNone;  // the symbol is unknown
            last = place;
            // With a single library the test for existence is skipped, since the fallback below
            // gives the same place anyway.
            if (m_libraries.size() != 1 && place.IsAPath() && FExistsUseContainer(AutoPath(place), nullptr, 0)) {
                *real = place;
                return kErrNone;
            }
            if (library.Compare(own, PathRef::kExact)) ownPlace = place;
        }
        // Nothing exists in any library. Without libraries, *real stays as it was.
        if (!m_libraries.empty()) *real = ownPlace.IsAPath() ? ownPlace : last;
        return kErrNone;
    });
}
