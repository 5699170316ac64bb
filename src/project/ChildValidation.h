// Checks where items may stand in a project, and with which names and files, before the tree changes. Users are told
// the reason of a refusal.
#pragma once
#include <string>

#include "mgcore/PathRef.h"
#include "mgcore/QXGuid.h"

class CProjectItem;
class QXLibrary;

enum ChildRefusal : uint32_t {
    kChildAllowed = 0,
    kChildRefused = 1,  // refused for a reason without a text of its own
    kChildOfOtherStatechart = 56000,
    kChildExists = 56001,
    kChildFileIsUsed = 56002,  // an item in the same target has the file, or it is the project's own
    kChildIsInLibrary = 56003,
    kChildWithoutFile = 56004,  // the item has no file, and nothing in memory has its name
    kChildVariablesRefused = 56005,
    kPackedLibraryInLibrary = 56006,
    kLibraryInClass = 56007,
    kChildIsClassData = 56008,
};

enum ChildMoveFlags : uint32_t { kChildIsPlaced = 1, kChildIsCopied = 2 };

bool IsChildPlacementRefused(CProjectItem& parent, const QXGuidType& type);
bool IsTargetFolderMisplaced(const QXGuidType& type, CProjectItem& parent);
ChildRefusal ValidateNewChild(CProjectItem& parent, const QXGuidType& type, const std::string& name,
                              const PathRef& path);
// Whether libraries list items of this type, or this library has the item already.
bool CanProjectItemJoinLibrary(const QXLibrary& library, CProjectItem& item);
// Whether the item can't have the name there: a project with such an item can't be opened.
bool IsNameRefused(CProjectItem& parent, const CProjectItem& item, const std::string& name, bool isCopied);
ChildRefusal ValidateChild(CProjectItem& parent, CProjectItem& item, uint32_t flags);
