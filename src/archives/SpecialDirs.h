// The folders of the installation and of its user. The functions change the path.
#pragma once
#include <string>

#include "mgcore/Path.h"
#include "qxrt/Files.h"

enum SpecialDir : int32_t {
    kSpecialDirVILib = 1,
    kSpecialDirProject = 4,
    kSpecialDirTopVI = 6,  // the path of the program that runs
    kSpecialDirUserLib = 8,
    kSpecialDirErrors = 15,  // error documents that several products share
    kSpecialDirUserData = 21,
    kSpecialDirShared = 26  // what several products share
};

MgErr GetInstanceCacheDir(Path path);  // compiled instances of VIs; whoever writes there makes it
bool UsesPublicInstanceCache();        // of all users, not of this one alone
MgErr GetExtraVILibDir(Path path);     // the user's own additions to this release

// The named places of paths: "qx_resource", "qx_main_vilib", "qx_temp", "os_temp" and "os_app". While the engine
// starts.
MgErr RegisterNamedFolders();
// Whether the entry of a folder is a link to it, or to one of those around it: who walks through folders stays out.
bool IsLinkToAncestor(const PathRef& folder, const std::string& name);
// A path as it stands in links. Without one, that of a file with the name beside the refer. ResolveRelPathForLinker
// stands in the public header.
MgErr ResolveRelPathForLinkerRelOrEmpty(Path relative, Path reference, ConstPStr name, Path* result);
// The VI of a dialog that ships with the engine, in the language of the user where there is one. kErrNotFound: there is
// none.
MgErr GetRunTimeDialogVIPath(const std::string& name, PathRef* path);
