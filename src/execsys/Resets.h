// Programs that are being aborted. An abort marks all elements of a program (rAction), which makes their code end; the
// data space stays on a list until each element has acknowledged that. The user interface's thread looks after the
// list.
#pragma once
#include "mgcore/MgTypes.h"

struct DSHeader;

bool ProcessResetList();  // lets aborted elements go on that wait in calls; true when the list is empty. UI thread
bool IsResetPending();
void ResetDSRemove(const DSHeader* header);
int32_t ClearResetMarks(DSHeader* header);  // clears the marks of all clumps, and answers how many there were
// Also aborts all programs that this one has called. UI thread; the end of the run is told as always.
void AbortRun(DSHeader* program);
