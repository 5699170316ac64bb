// The folders of several libraries as one: what a symbolic folder such as "<vilib>" holds may lie in any of them. What
// lies in the first one hides what has the same name in others.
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
FolderNames ReadFolder(const PathRef& folder);  // in any order; nothing when it cannot be read

class LogicalDirectory {
public:
    using Ptr = std::shared_ptr<LogicalDirectory>;
    explicit LogicalDirectory(std::string name, std::vector<PathRef> paths = {})
        : m_name(std::move(name)), m_paths(std::move(paths)) {}

    const std::string& GetName() const { return m_name; }
    const std::vector<PathRef>& GetPaths() const { return m_paths; }  // the real folders
    // These read the folders when it is first needed, and never again. VI archives are folders here. By name.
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
    std::unordered_map<std::string, uint32_t> m_files;  // the number of the folder that each lies in
};

class LibraryDirectoriesNavigator {
public:
    explicit LibraryDirectoriesNavigator(const LibraryDirectoryList& libraries) : m_libraries(libraries) {}
    MgErr GetRootLogicalDirectory(int32_t type, LogicalDirectory::Ptr* root) const;  // see PseudoPathType
    // 1: the path begins with no symbolic folder. Null, and 0, for a folder that is nowhere.
    MgErr FindLogicalDirectory(const PathRef& path, LogicalDirectory::Ptr* found) const;
    // To the first place where there is something, else to that in the application's own library, else to the last.
    // Other paths stay.
    MgErr ResolvePseudoPath(const PathRef& path, PathRef* real) const;

private:
    const LibraryDirectoryList& m_libraries;  // borrowed
};
