// The standard folders of the system.
#pragma once
#include "mgcore/Path.h"

enum SystemDirKind : int32_t {
    kHomeDir = 0,
    kDesktopDir = 1,
    kDocumentsDir = 2,
    kHomeDir3 = 3,  // the home folder, which other platforms divide
    kHomeDir4 = 4,
    kTempDir = 5,
    kLocalDir6 = 6,
    kLocalDir = 7,  // for programs that aren't part of the system
    kEtcDir = 8,
    kLibDir = 9,
    kLocalLibDir = 10,
    kLocalDir11 = 11,
    kRootDir = 12,
    kCacheDir = 13,
};

// Stores the folder in *out, and makes a Path there when it is null. create: makes a missing folder with its parents.
// Without a home folder, the kinds that lie there answer 0 and leave *out alone. kErrBadArg for unknown kinds.
MgErr GetSystemDir(int32_t kind, bool create, Path* out);
PathRef GetSystemDirRef(int32_t kind, bool create = false);  // not-a-path for none
