// Combines the folders of several libraries. The files of a symbolic folder such as "<vilib>" may lie in any of them. A
// file in one library hides those with the same name in later ones.
//
//     PathRef path("/<vilib>/u/b.vi", PathRefFormatUnix());
//     LibraryDirectoriesNavigator(libraries).ResolvePseudoPath(path, &path);
#pragma once
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "context/TargetClass.h"

struct FolderNames {
    std::vector<std::string> folders, files;
};
FolderNames ReadFolder(const PathRef& folder);  // unsorted; empty when the folder can't be read

class LogicalDirectory {
public:
    using Ptr = std::shared_ptr<LogicalDirectory>;
    explicit LogicalDirectory(std::string name, std::vector<PathRef> paths = {})
        : m_name(std::move(name)), m_paths(std::move(paths)) {}

    const std::string& GetName() const { return m_name; }
    const std::vector<PathRef>& GetPaths() const { return m_paths; }  // the real folders
    // Answer the contents, sorted by name. The folders are read at the first call only. VI archives count as folders.
    const std::vector<Ptr>& GetSubdirectories();
    Ptr GetSubdirectory(const std::string& name);  // null when there is none
    std::vector<PathRef> GetFilesWithExtension(const std::string& extension);
    Ptr Find(const PathRef& relative);

private:
    void Populate();

    const std::string m_name;
    std::vector<PathRef> m_paths;
    bool m_isPopulated = false;
    std::vector<Ptr> m_folders;
    std::unordered_map<std::string, uint32_t> m_files;  // the index of the file's folder in m_paths
};

class LibraryDirectoriesNavigator {
public:
    explicit LibraryDirectoriesNavigator(const LibraryDirectoryList& libraries) : m_libraries(libraries) {}
    MgErr GetRootLogicalDirectory(int32_t type, LogicalDirectory::Ptr* root) const;  // see PseudoPathType
    // kErrBadArg: the path doesn't begin with a symbolic folder. *found is null, with 0, when no library has the
    // folder.
    MgErr FindLogicalDirectory(const PathRef& path, LogicalDirectory::Ptr* found) const;
    // Converts a symbolic path to that of the first existing file or folder; without any, to the place in the
    // application's own library, or else in the last library. Other paths stay the same.
    MgErr ResolvePseudoPath(const PathRef& path, PathRef* real) const;

private:
    const LibraryDirectoryList& m_libraries;  // borrowed
};
