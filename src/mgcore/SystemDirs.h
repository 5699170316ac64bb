// The standard folders of the system.
#pragma once
#include "mgcore/Path.h"

enum SystemDirKind : int32_t {
    kHomeDir = 0,
    kDesktopDir = 1,
    kDocumentsDir = 2,
    kHomeDir3 = 3,  // the home folder again, for what lies in folders of their own elsewhere
    kHomeDir4 = 4,
    kTempDir = 5,
    kLocalDir6 = 6,
    kLocalDir = 7,  // programs that are no part of the system
    kEtcDir = 8,
    kLibDir = 9,
    kLocalLibDir = 10,
    kLocalDir11 = 11,
    kRootDir = 12,
    kCacheDir = 13,
};

// Stores the folder into *out, making a Path when it holds null; create makes a missing one with its parents. Without a
// home folder the kinds that lie there answer 0 and leave *out alone. 1 for other kinds.
MgErr GetSystemDir(int32_t kind, bool create, Path* out);
PathRef GetSystemDirRef(int32_t kind, bool create = false);  // not-a-path when there is none
