// Programs that are being aborted. All their elements are marked (rAction), which makes their code end; a data space
// stays on the list until each of them has acknowledged it. The user interface's thread looks after them.
#pragma once
#include "mgcore/MgTypes.h"

struct DSHeader;

bool ProcessResetList();  // lets those that wait in calls go on; true when no data space is left. UI thread
bool IsResetPending();
void ResetDSRemove(const DSHeader* header);
int32_t ClearResetMarks(DSHeader* header);  // of all clumps; how many there were
void AbortRun(DSHeader* program);           // with all that it has called. UI thread; its end is told as always
