// Paths that begin with a symbolic folder; see also the public header.
#pragma once
#include "mgcore/PathRef.h"
#include "qxrt/PseudoPaths.h"

class IServiceObject;

enum PseudoPathType : int32_t {
    kPseudoMenus,
    kPseudoVILib,
    kPseudoUserLib,
    kPseudoInstrLib,
    kPseudoHelpDir,
    kPseudoLibDir,
    kPseudoTopVI,
    kPseudoOSDataDir,
    kPseudoZDShared,
    kPseudoInstCacheDir,
    kPseudoResource,
    kPseudoExtraVILib,
    kPseudoFoundVI
};

PathRef CreatePseudoPath(PseudoPathType type, const char* name1 = nullptr, const char* name2 = nullptr,
                         const char* name3 = nullptr);
MgErr GetDialogPseudoPath(PathRef* path);
// Which symbolic folder the path begins with, in any case; -1 when it is none.
int32_t GetPseudoPathType(const PathRef& path);
// As PseudoPathToPath, with the libraries of programs in another folder than that of the application.
bool PseudoPathToPathIn(PathRef* path, const PathRef& library);
// Where the programs of a context have it: see context/LogicalFolders.h. Other paths, and those that begin with an
// unknown symbol, stay. Any thread.
PathRef ResolvePseudoPath(const PathRef& path, uint64_t context);
// The real folders behind one that begins with a symbol: each library may have it. Others are themselves.
std::vector<PathRef> ResolvePseudoFolder(const PathRef& path, uint64_t context);
// Reads a setting with folders, which may begin with a symbol. False when there is no such setting.
bool ReadFolderList(const std::string& setting, std::vector<PathRef>* folders);
// The symbolic folder that holds an absolute path, and the real one, for the programs of a context.
bool AbsPathIsInPseudoPathDir(const PathRef& path, uint32_t mask, PathRef* symbolic, PathRef* folder,
                              uint64_t context = 0);
bool PathsEqualAfterPseudoLookup(const PathRef& a, const PathRef& b, uint64_t context);
bool ConvertLegacyResourcePseudoPath(PathRef* path);  // "<resource>" as "<libdir>/resource"; false for an empty path

// Parts of symbolic folders may lie elsewhere. A file tells so in lines such as "<vilib>/KEY/==>/folder"; the setting
// PseudoPathRemapFile names it, and it is read while the service starts.
MgErr ReadPseudoPathRemapFile(const PathRef& file);
void ClearPseudoPathCaches();
IServiceObject* GetPseudoPathsService();
