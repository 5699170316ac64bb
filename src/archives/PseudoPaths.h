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
// The symbolic folder that holds an absolute path, and the real one.
bool AbsPathIsInPseudoPathDir(const PathRef& path, uint32_t mask, PathRef* symbolic, PathRef* folder);
bool PathsEqualAfterPseudoLookup(const PathRef& a, const PathRef& b);
bool ConvertLegacyResourcePseudoPath(PathRef* path);  // "<resource>" as "<libdir>/resource"; false for an empty path

// Parts of symbolic folders may lie elsewhere. A file tells so in lines such as "<vilib>/KEY/==>/folder"; the setting
// PseudoPathRemapFile names it, and it is read while the service starts.
MgErr ReadPseudoPathRemapFile(const PathRef& file);
void ClearPseudoPathCaches();
IServiceObject* GetPseudoPathsService();
