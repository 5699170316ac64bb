// Folders of projects that follow a folder on disk: they have its name, and an item for each file and folder in it. For
// the UI thread.
#pragma once
#include "mgcore/PathRef.h"
#include "project/WatchedFolder.h"

class CProjectItem;

// Lets an item follow a folder on disk, or ends that, and keeps its items. Has no effect when the folder is missing,
// when another item of the target follows it already, or when a neighbouring item has its name.
void SetAutoPopulating(CProjectItem& item, bool on, const PathRef& folder = PathRef());
// Lets the item follow its folder if the project's file says so. When the folder's disk is missing, the item is empty
// until the disk is read again.
void RestoreAutoPopulating(CProjectItem& item);

// Brings the items of a folder in step with the disk. False when the user stops it; the item then no longer follows the
// disk.
bool ApplyDiskEntries(CProjectItem& folder, const PathRef& path, const DiskEntries& entries);
