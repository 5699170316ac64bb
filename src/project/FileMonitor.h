// Keeps folders of projects in step with those on disk. A thread reads the disk again when it is asked to; the changes
// are applied to the items on the UI thread, where all these functions are called.
#pragma once
#include "mgcore/QXGuid.h"
#include "server/Above.h"  // DelayMonitorNotifications

class CProject;
class PathRef;

// Lets an item follow a folder; the files and folders in it have become items when this returns. False when the user
// has stopped the reading, or when the folder can't be read and mayBeAway is false.
bool AddMonitoredItem(const PathRef& folder, const QXGuidType& item, bool mayBeAway);
void RemoveMonitoredItem(const QXGuidType& item);

void RequestRescan(CProject* project);          // null: all projects; returns at once
void QueueProjectRescan(CProject& project);     // reads a little later, once for several calls
void ProcessDiskChangesNow(CProject* project);  // reads the disk, and returns when all changes are applied
