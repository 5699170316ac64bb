// References to projects, their items and their properties, as programs have them.
#pragma once
#include <cstdint>
#include <vector>

#include "mgcore/MgTypes.h"

class AppRefCore;
class CProjectItem;
class PathRef;
struct QXDataPtr;

enum ProjectRefClass : int32_t {  // of typedesc/ObjectClasses.h
    kProjectRefClass = 73,
    kItemRefClass = 74,
    kBuildRefClass = 77,
    kLibraryRefClass = 80,
    kVariableRefClass = 81,
    kTagSetRefClass = 82,
    kClassRefClass = 85,
    kXControlRefClass = 88,
    kDAzavRefClass = 89,
    kProviderRefClass = 93,
    kCopyOperationRefClass = 94,
    kTargetRefClass = 95,
    kItemTypeRefClass = 96,
    kCopyItemRefClass = 97,
    kCopyConflictRefClass = 98,
    kCopyExpertRefClass = 99,
    kXInterfaceRefClass = 103,
    kXPropertyFolderRefClass = 119,
    kPropertyFolderRefClass = 120,
    kLibraryDataRefClass = 125,
    kStatechartRefClass = 126,
    kFilesViewRefClass = 133,
    kPropertyDefinitionRefClass = 134,
};
// Null gives 0, and so does a lack of memory.
uint32_t NewItemRefnum(AppRefCore& application, CProjectItem* item, int32_t classId = kItemRefClass);
uint32_t NewTagSetRefnum(AppRefCore& application, CProjectItem* item);
// A page of the settings that the module of a machine keeps; without one its own properties, which have them all.
uint32_t NewSettingsRefnum(AppRefCore& application, CProjectItem& target, uint32_t page);
// To a library, from its file; on the UI thread. It stays open until the reference is released.
MgErr OpenLibraryRefnum(AppRefCore& application, const PathRef& path, int32_t classId, uint32_t* refnum);
CProjectItem* GetItemOfRefnum(uint32_t refnum);  // null for what is no item, or has none any more
// An array of references that the program closes. When it can't take them, they are released here.
MgErr GiveRefnums(const QXDataPtr& array, const std::vector<uint32_t>& refnums);
