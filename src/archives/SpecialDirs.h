// The folders of the installation and of its user. The functions change the path.
#pragma once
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

MgErr GetInstanceCacheDir(Path path);  // compiled instances of VIs
MgErr GetExtraVILibDir(Path path);     // the user's own additions to this release
