// Packed libraries: built libraries in one file, whose items have paths as if that were a folder. Questions about items
// are put to the library in memory, or else to the image in its file; whoever asks more than one thing holds a
// BIMGLoaderManagerUser meanwhile. Results, unless it is said otherwise: 1 for a path that leads into no packed
// library, 7 for an item that is not there, 74 and 1571 for files that are damaged or older.
#pragma once
#include <map>
#include <memory>

#include "archives/ArchiveDirectory.h"
#include "mgcore/PathRef.h"
#include "qxrt/Archives.h"

class BIMGLoader;
class LinkIdentity;
class QXLibrary;
class TMTypeList;
class VirtualInstrument;

// ---- Paths
bool QXLibpIsPackedLibraryName(const std::string& name);
bool QXLibpPathNameIsPackedLibrary(const PathRef& path);
bool QXLibpPathInQXLibp(const PathRef& path);  // the file itself lies in none
// Into the library's file and what lies in it, relative to that; each may be null. Of the file itself that is empty.
MgErr QXLibpDivideQXLibpPath(const PathRef& path, PathRef* library, PathRef* inner);
MgErr QXLibpAppendEmbeddedLibraryName(PathRef* path);  // that of the description of the library itself
MgErr QXLibpQualifyIdentity(LinkIdentity* identity);   // the first name becomes that of its packed library

// ---- In memory; null when it isn't there
QXLibrary* QXLibpFindLinkObjByName(const std::string& name, uint64_t context);
QXLibrary* QXLibpGetPackedLibraryOfIdentity(const LinkIdentity& identity);
QXLibrary* QXLibpGetOwningPackedLibraryOfVI(const VirtualInstrument& vi);
bool QXLibpDoesCallerAdapt(const VirtualInstrument& caller, const VirtualInstrument& callee);  // from outside
bool QXLibpIdentityIsNotExported(const LinkIdentity& identity);
bool QXLibpVIIsNotExported(const VirtualInstrument& vi);
// How users see it: of what a library keeps for itself they see the library's name. isExported may be null.
std::string QXLibpGetItemDisplayName(const LinkIdentity& identity, bool* isExported);

// ---- Items
// The image of the packed library that a path leads into, or names, with the things that the goal stands for.
MgErr QXLibpOpenImage(const PathRef& path, uint64_t context, std::shared_ptr<BIMGLoader>* image, uint32_t goal = 1);
MgErr QXLibpFGetInfo(const PathRef& path, ArchivedFileInfo* info, uint64_t context = 0);
// Each output may be null; the caller closes the file.
MgErr QXLibpOpenItemResFile(const PathRef& path, uint64_t context, uint32_t* file, uint32_t* type);
MgErr QXLibpExtractItemToHandle(const PathRef& path, uint64_t context, UHandle* bytes);
MgErr QXLibpGetConsolidatedTypes(const LinkIdentity& identity, std::shared_ptr<TMTypeList>* types);
// Also of the library's file itself.
MgErr QXLibpGetSavedVersion(const PathRef& path, uint32_t* version);
MgErr QXLibpGetLoadInCompatibleVersion(const PathRef& path, bool* loads);

// ---- The whole library, by the path of its file
using QXLibpExports = std::map<std::string, std::string>;  // qualified name, path inside
MgErr QXLibpGetExportMap(const PathRef& library, uint64_t context, QXLibpExports* exports);
// kErrNotFound: nothing of that name is exported.
MgErr QXLibpFindItemPath(const PathRef& library, const std::string& qualifiedName, PathRef* item, uint64_t context);
MgErr QXLibpOpenResFile(const PathRef& library, uint32_t* file);  // of an older one
// Whether a reference leads to another packed library than the one in memory.
bool QXLibpCheckCrossLink(const LinkIdentity& referenced, const LinkIdentity& refer);
