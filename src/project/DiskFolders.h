// Folders of projects that show a folder on disk: they have its name, and an item for each file and folder in it. For
// the UI thread.
#pragma once
#include "mgcore/PathRef.h"
#include "project/WatchedFolder.h"

class CProjectItem;

// It stays off when the folder is missing, another item of the target shows it already, or an item beside it has its
// name. Off, the items stay, and the folder is no longer on disk.
void SetAutoPopulating(CProjectItem& item, bool on, const PathRef& folder = PathRef());
// As the project's file says. A folder whose disk is away is empty until somebody reads the disk again.
void RestoreAutoPopulating(CProjectItem& item);

// Brings the items of a folder in step with the disk. False: the user has stopped it, and it is off.
bool ApplyDiskEntries(CProjectItem& folder, const PathRef& path, const DiskEntries& entries);
