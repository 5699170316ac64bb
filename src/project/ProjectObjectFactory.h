// Determines the type and name of the item for a file, or for something in memory.
#pragma once
#include "mgcore/PathRef.h"
#include "mgcore/QXGuid.h"

class CProjectItem;
class LinkObj;
class LoadState;
class QXLibrary;

// The type of item for a file. The extension counts; files without a known one are examined. Files that programs can't
// use are documents.
QXGuidType GetItemTypeForPath(const PathRef& path);
QXGuidType GetItemTypeForLinkObj(const LinkObj& object);

// Determines type and name for a new item below the parent. A relative path may name something in memory that has no
// file, together with its libraries: "Tools.qxlib:New.vi"; the path is then cleared. 1 when there is no usable name.
struct ItemDescription {
    QXGuidType type;
    std::string name;
    const LinkObj* object;  // null when it wasn't looked up or isn't in memory
};
MgErr GetItemNameAndType(const CProjectItem& parent, PathRef* path, ItemDescription* item);

// Prepares a file that the user has chosen for a new item below the parent. If the file belongs to a library other than
// those around the parent, asks the user whether to add it all the same; kErrCancelled when he doesn't want that. A
// library is loaded together with the libraries in it; the caller's close operation keeps them until the project holds
// them. kErrNotServed: the library is in memory already.
MgErr ResolveItemLinkObj(CProjectItem& parent, const PathRef& path, const QXGuidType& type);
// Loads the libraries that are members of this one, with their own members. Unless the load is quiet, the user may look
// for missing files. kErrNotFound: a library is missing; kErrCancelled: cancelled by the user.
MgErr LoadLibraryMembers(QXLibrary& library, LoadState& load);
