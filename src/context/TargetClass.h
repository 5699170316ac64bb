// A class of machines that programs run on, and the folders that it has on this disk:
//
//     its own folder -> the one that its TargetInfo.ini names as parent -> ... -> the root
//
// Each has libraries and settings, and what lies nearer comes first. A class that is read again gets a new chain; who
// uses the old one holds it.
#pragma once
#include <memory>
#include <string>
#include <vector>

#include "context/Bindings.h"
#include "mgcore/PathRef.h"

using LibraryDirectoryList = std::vector<PathRef>;  // in order of priority

struct TargetFolder {
    PathRef directory;
    LibraryDirectoryList libraries;
    SettingsPtr settings;  // of its TargetInfo.ini; may be null
};
class TargetClassConfiguration {
public:
    TargetClassConfiguration(std::string itsClass, std::vector<TargetFolder> itsFolders);
    const std::string className;
    const std::vector<TargetFolder> folders;
    const LibraryDirectoryList libraries;  // of all of them
    // The answer of the first folder whose settings have it; 20: none has. found may be null.
    MgErr QueryChainCfgAccess(uint32_t type, const char* name, void* value, const TargetFolder** found = nullptr) const;
    // A folder in the libraries by its number, as FGetSpecialDir has them; those that exist. 53: there is no such.
    MgErr GetChainSpecialDirPaths(int32_t selector, std::vector<PathRef>* paths) const;
};
using TargetClassPtr = std::shared_ptr<const TargetClassConfiguration>;

// From a folder up to its root. Null when there is no such folder. With directories these are the whole chain, and
// libraries as well.
TargetClassPtr BuildTargetClassConfiguration(const std::string& className, const PathRef& leaf,
                                             const std::vector<PathRef>& directories = {});

// Of a library folder: when it is that of the application, with what the class and add-ons add to it.
LibraryDirectoryList GetLibraryDirectoriesFor(const PathRef& library, const std::string& className);
PathRef GetApplicationLibrary();

// ---- The known classes. Any thread may ask.
constexpr char kLocalHostClass[] = "LocalHost";
struct TargetClassSource {
    PathRef directory, leaf, root;     // the last two, where they exist, lengthen the chain at its ends
    std::vector<PathRef> directories;  // in place of them
    uint32_t kind = 0;
};
// 1415: a class of this name has another directory. The first registration stays.
MgErr RegisterTargetClass(const std::string& className, const TargetClassSource& source);
TargetClassPtr GetTargetClassConfiguration(const std::string& className);  // built when it is first asked for
void AddTargetClassUse(const std::string& className);
void ReleaseTargetClassUse(const std::string& className);  // the last one may remove the class
MgErr RemoveTargetClass(const std::string& className);     // 1417: there is none; 42: it is in use
void RefreshTargetClassConfiguration(const std::string& className);
void DisposeTargetClasses();

// Where the programs of a context find their libraries. Never null; empty when nobody knows.
std::shared_ptr<const LibraryDirectoryList> GetLibraryDirectories(uint64_t context);
void SetContextClass(uint64_t context, const std::string& className);  // empty: that of this machine
