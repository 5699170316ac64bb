// Keeps folders of projects in step with those on disk. A thread reads the disk again when somebody asks for it; what
// it finds is given to the items on the UI thread, where all of these are called.
#pragma once
#include "mgcore/QXGuid.h"
#include "server/Above.h"  // delays them

class CProject;
class PathRef;

// The item shows the folder from now on, and what lies in it is there when this returns. False: the user has stopped
// the reading, or the folder cannot be read and may not be away.
bool AddMonitoredItem(const PathRef& folder, const QXGuidType& item, bool mayBeAway);
void RemoveMonitoredItem(const QXGuidType& item);

void RequestRescan(CProject* project);          // of all projects for null; returns at once
void QueueProjectRescan(CProject& project);     // a little later, however often it is asked for meanwhile
void ProcessDiskChangesNow(CProject* project);  // reads the disk, and is done when it returns
