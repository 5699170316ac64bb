// A class of machines for running programs, and its folders on this disk, which form a chain:
//
//     its own folder -> the one that its TargetInfo.ini names as parent -> ... -> the root
//
// Each folder has libraries and settings. Those of earlier folders take precedence. When a class is read again, it gets
// a new chain; users of the old one keep that alive.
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
    SettingsPtr settings;  // from its TargetInfo.ini; may be null
};
class TargetClassConfiguration {
public:
    TargetClassConfiguration(std::string itsClass, std::vector<TargetFolder> itsFolders);
    const std::string className;
    const std::vector<TargetFolder> folders;
    const LibraryDirectoryList libraries;  // the libraries of all folders
    // Reads a setting from the first folder that has it; kErrNoSetting: none has. found may be null.
    MgErr QueryChainCfgAccess(uint32_t type, const char* name, void* value, const TargetFolder** found = nullptr) const;
    // Finds a special folder in all libraries, by its number for FGetSpecialDir. Answers only existing ones.
    // kErrNotSupported: unknown number.
    MgErr GetChainSpecialDirPaths(int32_t selector, std::vector<PathRef>* paths) const;
};
using TargetClassPtr = std::shared_ptr<const TargetClassConfiguration>;

// Builds the chain from a folder up to its root. Null when the folder doesn't exist. directories: if given, they are
// the whole chain, and the libraries as well.
TargetClassPtr BuildTargetClassConfiguration(const std::string& className, const PathRef& leaf,
                                             const std::vector<PathRef>& directories = {});

// A library folder as a list. For the application's library, the list also has those of the class and of add-ons.
LibraryDirectoryList GetLibraryDirectoriesFor(const PathRef& library, const std::string& className);
PathRef GetApplicationLibrary();

// ---- The known classes. For any thread.
constexpr char kLocalHostClass[] = "LocalHost";
struct TargetClassSource {
    PathRef directory, leaf, root;     // leaf and root, if they exist, are added at the ends of the chain
    std::vector<PathRef> directories;  // if given, replaces the three above
    uint32_t kind = 0;
};
// kErrOtherFolder: a class with this name is registered with another folder, and stays so.
MgErr RegisterTargetClass(const std::string& className, const TargetClassSource& source);
TargetClassPtr GetTargetClassConfiguration(const std::string& className);  // the chain is built at the first call
void AddTargetClassUse(const std::string& className);
void ReleaseTargetClassUse(const std::string& className);  // releasing the last use may remove the class
// kErrNoSuchTargetClass: there is no such class; kErrGeneric: it is in use.
MgErr RemoveTargetClass(const std::string& className);
void RefreshTargetClassConfiguration(const std::string& className);
void DisposeTargetClasses();

// The libraries for the programs of a context. Never null; empty when they are unknown.
std::shared_ptr<const LibraryDirectoryList> GetLibraryDirectories(uint64_t context);
void SetContextClass(uint64_t context, const std::string& className);  // empty: the class of this machine
