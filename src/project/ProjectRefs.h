// The references that programs have to projects, their items and the properties of these.
#pragma once
#include <cstdint>
#include <vector>

#include "mgcore/MgTypes.h"
#include "typedesc/ObjectClasses.h"

class AppRefCore;
class CProjectItem;
class PathRef;
struct QXDataPtr;

// 0 for a null item, and when memory runs out.
uint32_t NewItemRefnum(AppRefCore& application, CProjectItem* item, int32_t classId = kItemRefClass);
uint32_t NewTagSetRefnum(AppRefCore& application, CProjectItem* item);
// One page of the settings that the machine's module keeps. If the item has no such module, its own properties, which
// contain all settings.
uint32_t NewSettingsRefnum(AppRefCore& application, CProjectItem& target, uint32_t page);
MgErr OpenProjectRefnum(AppRefCore& application, const PathRef& file, bool isSilent, uint32_t* refnum);
// Opens a library from its file; the reference keeps it open. For the UI thread.
MgErr OpenLibraryRefnum(AppRefCore& application, const PathRef& path, int32_t classId, uint32_t* refnum);
CProjectItem* GetItemOfRefnum(uint32_t refnum);  // null for other references, and when the item has been removed
// Gives the program an array of references, which it must close. If it can't take them, they are released here.
MgErr GiveRefnums(const QXDataPtr& array, const std::vector<uint32_t>& refnums);
