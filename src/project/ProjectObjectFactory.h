// What an item for a file or for something in memory is: its type, its name, and what the linker has of it.
#pragma once
#include "mgcore/PathRef.h"
#include "mgcore/QXGuid.h"

class CProjectItem;
class LinkObj;
class LoadState;
class QXLibrary;

// By its extension; a file without a known one is looked into. A document for all that programs don't use.
QXGuidType GetItemTypeForPath(const PathRef& path);
QXGuidType GetItemTypeForLinkObj(const LinkObj& object);

// Of an item that is to stand below the parent. A relative path may name something in memory that has no file, with the
// libraries around it: "Tools.qxlib:New.vi". The path is empty then. 1: the name is empty, or not that of an item.
struct ItemDescription {
    QXGuidType type;
    std::string name;
    const LinkObj* object;  // null when it wasn't looked up, or isn't there
};
MgErr GetItemNameAndType(const CProjectItem& parent, PathRef* path, ItemDescription* item);

// Before a file that the user has chosen gets an item below the parent. When it belongs to a library that isn't around
// the parent, he is asked whether he wants it all the same; 43: he doesn't. A library comes into memory with those in
// it, which the caller's close operation keeps until the project has them. 1043: it is there already.
MgErr ResolveItemLinkObj(CProjectItem& parent, const PathRef& path, const QXGuidType& type);
// The libraries that one lists, with all in them. A load that may ask lets the user say where a missing one is. 7: one
// stays missing; 43: the user gave up.
MgErr LoadLibraryMembers(QXLibrary& library, LoadState& load);
