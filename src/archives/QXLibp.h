// Packed libraries, whose files have paths as if the library were a folder.
#pragma once
#include "archives/ArchiveDirectory.h"
#include "mgcore/PathRef.h"

inline bool QXLibpIsPackedLibraryName(const std::string& name) {
    return name.ends_with(".qxlibp");
}
bool QXLibpPathInQXLibp(const PathRef& path);
MgErr QXLibpFGetInfo(const PathRef& path, ArchivedFileInfo* info);
