// References to projects, their items and their properties, as programs have them.
#pragma once
#include <cstdint>
#include <vector>

#include "mgcore/MgTypes.h"
#include "typedesc/ObjectClasses.h"

class AppRefCore;
class CProjectItem;
class PathRef;
struct QXDataPtr;

// Null gives 0, and so does a lack of memory.
uint32_t NewItemRefnum(AppRefCore& application, CProjectItem* item, int32_t classId = kItemRefClass);
uint32_t NewTagSetRefnum(AppRefCore& application, CProjectItem* item);
// A page of the settings that the module of a machine keeps; without one its own properties, which have them all.
uint32_t NewSettingsRefnum(AppRefCore& application, CProjectItem& target, uint32_t page);
MgErr OpenProjectRefnum(AppRefCore& application, const PathRef& file, bool isSilent, uint32_t* refnum);
// To a library, from its file; on the UI thread. It stays open until the reference is released.
MgErr OpenLibraryRefnum(AppRefCore& application, const PathRef& path, int32_t classId, uint32_t* refnum);
CProjectItem* GetItemOfRefnum(uint32_t refnum);  // null for what is no item, or has none any more
// An array of references that the program closes. When it can't take them, they are released here.
MgErr GiveRefnums(const QXDataPtr& array, const std::vector<uint32_t>& refnums);
